// The limiter's Butterworth sections. At 32 kHz twelve bits meet the corners only roughly, and the
// high-passes at 80 and 120 Hz let most of the bass through.
#include "algo/chain_fixed/level/limiter.h"

// The feedback weights, with 4096 standing for one: the first belongs to the output two samples
// back, the second to the output one sample back, and both are to be added. The rows have their
// corners at 80, 120, 150, 200, 300 and 500 Hz in turn.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_HPF_COEFA_8K = {{{-3748, 7828, 0, 0},
                                                                  {-3585, 7647, 0, 0},
                                                                  {-3467, 7511, 0, 0},
                                                                  {-3280, 7285, 0, 0},
                                                                  {-2935, 6837, 0, 0},
                                                                  {-2351, 5957, 0, 0}}};
// The middle weight is minus the sum of the outer two, so a constant offset cancels: 3918 + 3918 -
// 7836 = 0. At half the sample rate the gain is one, since 4 * 3918 = 15672 and the matching
// feedback row gives 4096 + 7828 + 3748 = 15672. A row here therefore fits only the same row of
// the feedback table.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_HPF_COEFB_8K = {{{3918, 0, 3918, -7836},
                                                                  {3832, 0, 3832, -7664},
                                                                  {3769, 0, 3769, -7538},
                                                                  {3665, 0, 3665, -7330},
                                                                  {3467, 0, 3467, -6934},
                                                                  {3101, 0, 3101, -6202}}};

// The corners in hertz stay, so as fractions of the rate they are halved. That is why the 300 Hz
// row here equals the 150 Hz row at 8 kHz.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_HPF_COEFA_16K = {{{-3918, 8010, 0, 0},
                                                                   {-3832, 7919, 0, 0},
                                                                   {-3769, 7851, 0, 0},
                                                                   {-3665, 7737, 0, 0},
                                                                   {-3467, 7511, 0, 0},
                                                                   {-3103, 7061, 0, 0}}};
// The sum of a row has to be exactly zero. The first feedback row leaves just 4096 - 8010 + 3918 =
// 4 as divisor at zero frequency, so a sum of one would already let a quarter of a constant offset
// through.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_HPF_COEFB_16K = {{{4006, 0, 4006, -8012},
                                                                   {3962, 0, 3962, -7924},
                                                                   {3929, 0, 3929, -7858},
                                                                   {3875, 0, 3875, -7750},
                                                                   {3769, 0, 3769, -7538},
                                                                   {3565, 0, 3565, -7130}}};

// In the first row only 4096 - 8100 + 4005 = 1 remains at zero frequency. Raising either weight by
// one would make that zero and put a pole on the unit circle, where the filter no longer settles.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_HPF_COEFA_32K = {{{-4005, 8100, 0, 0},
                                                                   {-3960, 8054, 0, 0},
                                                                   {-3927, 8020, 0, 0},
                                                                   {-3873, 7962, 0, 0},
                                                                   {-3765, 7848, 0, 0},
                                                                   {-3560, 7619, 0, 0}}};
// Rounding leaves some sums at plus or minus one. The first row gives 4050 + 4050 - 8101 = -1 over
// a divisor of 1, so a constant offset passes whole with its sign turned; the second gives 1 over
// 2, which is half. The third sums to zero.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_HPF_COEFB_32K = {{{4050, 0, 4050, -8101},
                                                                   {4028, 0, 4028, -8055},
                                                                   {4011, 0, 4011, -8022},
                                                                   {3983, 0, 3983, -7965},
                                                                   {3927, 0, 3927, -7855},
                                                                   {3819, 0, 3819, -7638}}};

// These are high-passes mirrored about a quarter of the rate, by turning the sign of the second
// weight: the first row is the 200 Hz high-pass at 16 kHz. Row n, counted from 1, has its corner n
// eightieths of the rate below half the rate, here 3900 down to 3400 Hz.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_LPF_COEFA_8K = {{{-3665, -7737, 0, 0},
                                                                  {-3280, -7285, 0, 0},
                                                                  {-2935, -6837, 0, 0},
                                                                  {-2627, -6394, 0, 0},
                                                                  {-2351, -5957, 0, 0},
                                                                  {-2105, -5525, 0, 0}}};
// Now the weights cancel at half the rate, 3875 + 3875 - 7750 = 0, and the gain is about one at
// zero frequency, 15500 over 15498.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_LPF_COEFB_8K = {{{3875, 0, 3875, 7750},
                                                                  {3665, 0, 3665, 7330},
                                                                  {3467, 0, 3467, 6934},
                                                                  {3279, 0, 3279, 6558},
                                                                  {3101, 0, 3101, 6202},
                                                                  {2932, 0, 2932, 5864}}};

// The corners are fractions of the rate, so the same numbers serve here and give 7800 down to 6800
// Hz.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_LPF_COEFA_16K = G_AUDIO_COMMON_LPF_COEFA_8K;
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_LPF_COEFB_16K = G_AUDIO_COMMON_LPF_COEFB_8K;

// The fractions are nearly those of the lower rates, with corners from about 15600 down to 13600
// Hz, but the weights differ by a few units, so this table can't be an alias too.
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_LPF_COEFA_32K = {{{-3661, -7733, 0, 0},
                                                                   {-3273, -7278, 0, 0},
                                                                   {-2925, -6827, 0, 0},
                                                                   {-2615, -6382, 0, 0},
                                                                   {-2337, -5944, 0, 0},
                                                                   {-2090, -5512, 0, 0}}};
constexpr AudioLimiterFilterTable G_AUDIO_COMMON_LPF_COEFB_32K = {{{3873, 0, 3873, 7745},
                                                                   {3662, 0, 3662, 7323},
                                                                   {3462, 0, 3462, 6924},
                                                                   {3273, 0, 3273, 6547},
                                                                   {3094, 0, 3094, 6189},
                                                                   {2924, 0, 2924, 5849}}};

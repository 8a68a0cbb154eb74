// Follows the level of the hands-free microphone from frame to frame: a floor, a
// long-term level, and a lower and an upper one between which the noise reducer
// places speech. All are dB in Q15.
#include "algo/common/mmhf/mmhf.h"
#include "algo/common/mmhf/mmhf_core.h"

using namespace fix;

namespace {

constexpr int32_t kDecibelQ15 = 32768;

// Smoothing factors in Q31: what is kept of the old level in each frame.
constexpr int32_t kKeep90 = 0x73333333;
constexpr int32_t kKeep98 = 0x7D70A3D7;
constexpr int32_t kKeep99 = 0x7EB851EC;
constexpr int32_t kKeep999 = 0x7FDF3B64;
constexpr int32_t kKeepAll = kMax32;

constexpr int kQuietFrames = 16;
constexpr int kStartFrames = 20;
constexpr int kLongestJumpFrames = 10;  // a jump that lasts longer pulls the upper level down to the lower
// Since the last harmonics: a word may go on, the pause is likely, the pause is sure.
constexpr int kInWordFrames = 10;
constexpr int kLikelyPauseFrames = 20;
constexpr int kSurePauseFrames = 30;

int32_t smoothed(int32_t level, int32_t target, int32_t keep_q31)
{
    return add32(mul_round_q31(keep_q31, level), mul_round_q31(kMax32 - keep_q31, target));
}

int32_t q15_from_q8(int16_t db_q8)
{
    return db_q8 * 128;
}

int16_t frame_level_db_q8(const int64_t* powers)
{
    constexpr int kBins = 128;
    constexpr int kDivisor = 120;  // not the number of bins: the levels were tuned with it
    int64_t sum = 0;
    for (int k = 0; k < kBins; ++k) {
        sum = add64(sum, powers[k] >> 7);
    }
    const auto [mantissa, norm] = normalise(quotient(normalise(sum), normalise(kDivisor), 0));
    return level_db_q8(mantissa, 47 - norm);
}

// Counts frames in which the microphone stays a decibel or more below the
// long-term level; enough of them in a row set the flag.
void count_quiet(MmhfLevels& s, int32_t mic_q15)
{
    if (mic_q15 > s.longTermDbQ15) {
        s.quietFrames = 0;
    } else if (mic_q15 > sub32(s.longTermDbQ15, kDecibelQ15)) {
        s.quietFrames = std::max<int16_t>(s.quietFrames - 1, 0);
    } else if (++s.quietFrames >= kQuietFrames) {
        s.quietFrames = kQuietFrames - 1;
        s.quiet = 1;
    }
    if (s.hold == 1 || s.voicing[s.oldestVoicing & 15] == 1) {
        s.quietFrames = 0;
    }
    if (s.quietFrames == 0) {
        s.quiet = 0;
    }
}

void track_range(MmhfLevels& s, int32_t frame_q15, int32_t mic_q15)
{
    int32_t keep_lower = kKeep98, keep_upper = kKeep99;
    const bool uncertain = s.framesSinceHarmonics <= kLikelyPauseFrames || add32(frame_q15, 3 * kDecibelQ15) <= mic_q15;
    if (uncertain && s.lowerDbQ15 <= std::min(frame_q15, mic_q15)) {
        keep_lower = keep_upper = s.framesSinceHarmonics > 0 ? kKeep999 : kKeepAll;
    }
    if (s.framesSinceHarmonics <= kInWordFrames || s.frames <= kStartFrames || s.jumpFrames != 0) {
        keep_upper = s.framesSinceHarmonics > kSurePauseFrames ? keep_lower : kKeepAll;
    }

    s.lowerDbQ15 = smoothed(s.lowerDbQ15, std::min(frame_q15, mic_q15), keep_lower);
    const int32_t upper = smoothed(s.upperDbQ15, mic_q15, keep_upper);
    s.upperDbQ15 = s.frames >= kStartFrames && s.jumpFrames <= kLongestJumpFrames ? upper : s.lowerDbQ15;

    // Until the microphone's activity is known, it sets both.
    if (s.frames < kStartFrames && (s.speechFrames == 0 || s.framesSinceHarmonics > kInWordFrames)) {
        s.lowerDbQ15 = s.upperDbQ15 = mic_q15;
    }
}

}  // namespace

void Zelvo_MMHF_CalcSpecDb(MmhfLevels* levels, const int64_t* powers)
{
    constexpr int16_t kFullScaleQ8 = 21545;  // 84.16 dB
    constexpr int16_t kOffsetQ8 = 6 * 256;
    MmhfLevels& s = *levels;
    const int32_t frame_q15 = q15_from_q8(add16(sub16(frame_level_db_q8(powers), kFullScaleQ8), kOffsetQ8));
    const int32_t mic_q15 = q15_from_q8(s.micLevelDbQ8);
    const int32_t lower = std::min(frame_q15, q15_from_q8(add16(s.micLevelDbQ8, kOffsetQ8)));

    if (s.frames == 1) {
        s.floorDbQ15 = lower;
        s.longTermDbQ15 = frame_q15;
    }
    if (s.hold == 0) {
        s.floorDbQ15 = smoothed(s.floorDbQ15, lower, kKeep98);
        const int32_t keep = frame_q15 >= s.longTermDbQ15 ? kKeep99 : kKeep90;  // falls faster than it rises
        s.longTermDbQ15 = smoothed(s.longTermDbQ15, frame_q15, keep);
    }
    count_quiet(s, mic_q15);
    track_range(s, frame_q15 - 6 * kDecibelQ15, mic_q15);
}

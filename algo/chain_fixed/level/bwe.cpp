/*
 * Doubles the rate of the equaliser's block from 8 to 16 kHz by way of its spectrum. AudioBweApply
 * decides from the near end's noise and the volume's boost whether the mirror image stays, spreads
 * the block with zeros, transforms it, then either shapes the image or takes it out. The inverse
 * transform feeds first the level prediction and then the overlap-add, whose histories stay in the
 * state between frames. AudioBweSetParams, AudioBweGetParams and AudioBweApply refuse a state that
 * AudioBweInit hasn't marked.
 */
#include <algorithm>

#include "algo/chain_fixed/level/bwe_state.h"
#include "algo/common/bit_fields.h"
#include "algo/common/fft/fft.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/level_words.h"
#include "algo/fixed_frame/table_tools.h"

using namespace fix;

namespace {

constexpr int kNarrowFrame = 80;
constexpr int kWideFrame = 2 * kNarrowFrame;
constexpr int32_t kWideRateHz = 16000;
constexpr int kFft = 512;
constexpr int kBins = kFft / 2 + 1;
constexpr int kMirrorBin = 128;  // 4 kHz
constexpr int kFirstEdgeBin = 122;
// This is 1/128 in Q14 and 1/256 in Q15. The low curve starts at a half and the high one at 1, so
// both begin at (slope * class + offset) / 256.
constexpr int32_t kGainUnit = 128;  // of slopes and offsets, in the gains' formats

constexpr int kPresenceBand = 3;             // of the noise-adaptive volume: 2 to 4 kHz
constexpr int32_t kLeastBoostDbQ15 = 65534;  // 2 dB

// 128 + 96 is bin 224, the last that a curve scales. With 98, bin 225 would pass at full strength.
constexpr int kHighestCutoffBins = 96;  // 7 kHz, where the curves end
constexpr int kSteepestGainSlope = 11;
constexpr int kHighestClass = 23;
constexpr int kCheckedUnused = 3;  // nothing reads this entry of `unused`, but a set is refused for it
constexpr int kLargestCheckedUnused = 238;

// Up to 5750 Hz, with next to no gain.
constexpr AudioBweParams kDefaults = {.cutoffBins = 56,
                                      .lowGainSlope = 0,
                                      .lowGainOffset = 0,
                                      .highGainSlope = 0,
                                      .highGainOffset = 1,
                                      .unused = {38, 24, 18, 68, 128, 136},
                                      .alwaysExtend = 0,
                                      .fallbackClass = 1,
                                      .minClassBits = bwe_min_classes(3, 0),
                                      .minTiltQ10 = 0,
                                      .minPresenceBoostDb = 0};
// In Q20, and finer than a record can ask for: one step of minTiltQ10 is 1024 here.
constexpr int32_t kDefaultMinTiltQ20 = 10;

// 514 words hold 257 bins as pairs of real and imaginary part.
struct Scratch {
    int32_t block[kFft + 2];  // samples, then their spectrum, then samples again
    int32_t work[kFft + 2];
};
static_assert(sizeof(Scratch) + 8 <= kAudioBweScratchBytes);

// The low four bits of minClassBits go with the A-weighted class, the high four with the
// high-frequency one: 104 asks for 8 and 6. A minPresenceBoostDb of 1 needs 32768 + 65534 = 98302,
// or 3 dB less two steps of Q15.
bool noise_asks_for_extension(const AudioBweState& state, const AudioCommonBweWords& near_end,
                              const AudioCommonSubbandRmsState& volume)
{
    const AudioBweParams& p = state.params;
    return near_end.aWeightClass >= bit_field::get(p.minClassBits, 0, 4) &&
           near_end.highFreqClass >= bit_field::get(p.minClassBits, 4, 4) && near_end.tiltQ20 >= state.minTiltQ20 &&
           volume.bandGainDbQ15[kPresenceBand] >= p.minPresenceBoostDb * kOneQ15 + kLeastBoostDbQ15;
}

// The class has 64 bits, so a large sum is clamped rather than wrapped. Slope 8, class 10 and
// offset 48 give 128 * 128 = 16384, which is 1 in Q14. The clamp leaves the low gain just under 2,
// and its curve starts at a half, so the image isn't amplified.
void choose_gains(AudioBweState& state, int64_t noise_class)
{
    const AudioBweParams& p = state.params;
    state.lowGainQ14 = sat16(kGainUnit * (p.lowGainSlope * noise_class + p.lowGainOffset));
    state.highGainQ15 = sat16(kGainUnit * (p.highGainSlope * noise_class + p.highGainOffset));
}

// The zeros halve the level; one fraction bit is kept to make up for it.
void double_rate(const int32_t* block, const AudioCommonEqBweWords& format, int32_t* wide)
{
    // The block must hold 256 samples with an extension, and 160 without. They go to the even
    // places; the fill below supplies the odd ones and the tail.
    const int length = format.extension != 0 ? kFft / 2 : 2 * kNarrowFrame;
    std::fill_n(wide, kFft + 2, 0);
    for (int i = 0; i < length; ++i) {
        wide[2 * i] = shr32(block[i], format.fractionBits - 1);
    }
}

// Unlike the helpers of idioms.h it neither rounds nor clamps: the gains are 1 at most.
void scale_bin(int32_t* spectrum, int bin, int32_t gain, int q)
{
    spectrum[2 * bin] = mul_shift(spectrum[2 * bin], gain, q);
    spectrum[2 * bin + 1] = mul_shift(spectrum[2 * bin + 1], gain, q);
}

void clear_from(int32_t* spectrum, int bin)
{
    std::fill(spectrum + 2 * std::min(bin, kBins), spectrum + 2 * kBins, 0);
}

// Scales bins 128 to 177 by the first curve and 178 to 224 by the second, with `bin` running on
// between the loops. What lies below 4 kHz stays as it is.
void shape_image(const AudioBweState& state, int32_t* spectrum)
{
    int bin = kMirrorBin;
    for (const int16_t curve_q15 : Zelvo_BWE_coef) {
        // Q15 times Q14 is Q29, and the shift leaves Q24. The second curve's product is Q30, hence
        // its shift of 6.
        scale_bin(spectrum, bin++, curve_q15 * state.lowGainQ14 >> 5, 24);
    }
    for (const int16_t curve_q15 : Zelvo_BWE_coef2) {
        scale_bin(spectrum, bin++, curve_q15 * state.highGainQ15 >> 6, 24);
    }
    // The cut-off is at most 96, so this also clears everything above the curves. 56 ends the
    // image at bin 184, 5750 Hz.
    clear_from(spectrum, kMirrorBin + state.params.cutoffBins);
}

// Fades bins 122 to 130 and clears from 131 on. A sharp step instead would ring longer in time.
void remove_image(int32_t* spectrum)
{
    int bin = kFirstEdgeBin;
    for (const int16_t edge_q15 : Zelvo_BWE_upSample) {
        scale_bin(spectrum, bin++, edge_q15, 15);
    }
    clear_from(spectrum, bin);
}

// For the limiter, in place of the equaliser's prediction at 8 kHz.
void predict_level(AudioCommonState& common, const int32_t* block, int32_t extension, int32_t* work)
{
    AudioCommonFrameLevel& next = speakers_next_level(common);
    const bool with_envelope = speakers_peak_detect(common) != 0;
    AudioCommonNextFrmLvl(&common, block + kWideFrame - extension, kBlockFractionBits, extension, 1, kWideRateHz,
                          with_envelope ? &next.envelope : nullptr, &next.level, work, 1);
}

void overlap_add(AudioBweState& state, const int32_t* block, int32_t extension, int32_t* out)
{
    const AudioCommonOverlapContext overlap = {kBlockFractionBits, extension,         kWideFrame, kFft,
                                               state.newerOverlap, state.olderOverlap};
    AudioCommonOverlap2frame(block, out, &overlap);

    // The extension comes and goes with the equaliser. What a longer one left behind the histories'
    // ends would be played as a click when it returns.
    const int reach = extension + kFft / 2 - kWideFrame;
    // The extension may be 96 at most: reach is then 192 and both fills are empty. At 0, reach is
    // 96, and the histories are cleared from 256 and from 96.
    std::fill(state.newerOverlap + kWideFrame + reach, std::end(state.newerOverlap), 0);
    std::fill(state.olderOverlap + reach, std::end(state.olderOverlap), 0);
}

int16_t check_arguments(const AudioBweState* state, const void* params)
{
    if (state == nullptr) {
        return kAudioBweNoState;
    }
    if (params == nullptr) {
        return kAudioBweBadParams;
    }
    return state->initialised == 1 ? kAudioBweOk : kAudioBweNotInitialised;
}

int16_t check_frame(const AudioBweState* state, const AudioCommonState* common, const int32_t* frame,
                    const int32_t* block, const int32_t* out, const void* scratch)
{
    // Kept apart from the list below: all its conditions are evaluated before one is picked, and
    // two of them read the state.
    if (state == nullptr || common == nullptr) {
        return kAudioBweNoState;
    }
    return static_cast<int16_t>(first_failure({
        {frame == nullptr || block == nullptr, kAudioBweNoInput},
        {out == nullptr, kAudioBweNoOutput},
        {scratch == nullptr, kAudioBweNoScratch},
        {Zelvo_BWE_CheckMem(state) != kAudioBweOk, kAudioBweGuardBroken},
        {state->initialised != 1, kAudioBweNotInitialised},
    }));
}

}  // namespace

// The fields left out, such as the offsets, may take any value of a byte.
int16_t bwe_check_params(const AudioBweParams& p)
{
    const bool valid = p.cutoffBins <= kHighestCutoffBins &&
                       std::max(p.lowGainSlope, p.highGainSlope) <= kSteepestGainSlope && p.alwaysExtend <= 1 &&
                       p.fallbackClass <= kHighestClass && p.unused[kCheckedUnused] <= kLargestCheckedUnused;
    return valid ? kAudioBweOk : kAudioBweBadParams;
}

extern "C" {

// 16384 - 580 i / 3, rounded down.
constinit const std::array<int16_t, 50> Zelvo_BWE_coef =
    fixed_frame::rounded_table<int16_t, 50>([](int i) { return (3 * 16384 - 580 * i) / 3; });
constinit const std::array<int16_t, 47> Zelvo_BWE_coef2 = {
    32767, 27120, 24782, 22991, 21485, 20162, 18970, 17878, 16868, 15925, 15038, 14202, 13409, 12656, 11939, 11254,
    10600, 9974,  9375,  8801,  8250,  7722,  7216,  6731,  6266,  5820,  5394,  4985,  4595,  4223,  3867,  3529,
    3207,  2902,  2612,  2339,  2081,  1839,  1613,  1402,  1205,  1024,  858,   707,   570,   449,   342};
constinit const std::array<int16_t, 9> Zelvo_BWE_upSample = {32679, 31627, 27903, 20682, 11819, 4694, 1077, 79, 2};

// The guards come after the histories and the flag, so a write running on past newerOverlap
// reaches them.
int16_t Zelvo_BWE_CheckMem(const AudioBweState* state)
{
    return state->guards[0] == kGuardWord && state->guards[1] == kGuardWord ? kAudioBweOk : kAudioBweGuardBroken;
}

int16_t AudioBweInit(AudioBweState* state)
{
    if (state == nullptr) {
        return kAudioBweNoState;
    }
    const uint8_t kept_db = state->params.minPresenceBoostDb;
    state->params = kDefaults;
    state->params.minPresenceBoostDb = kept_db;
    state->minTiltQ20 = kDefaultMinTiltQ20;
    // These zeros are never applied: shape_image runs only after choose_gains has set both in the
    // same frame.
    state->lowGainQ14 = state->highGainQ15 = 0;
    state->initialised = 1;
    std::ranges::fill(state->guards, kGuardWord);
    return kAudioBweOk;
}

int16_t AudioBweSetParams(AudioBweState* state, const AudioBweParams* params)
{
    // Both checks come before the first write, so a refused record leaves the old one in force.
    if (const int16_t code = check_arguments(state, params); code != kAudioBweOk) {
        return code;
    }
    if (const int16_t code = bwe_check_params(*params); code != kAudioBweOk) {
        return code;
    }
    state->params = *params;
    state->minTiltQ20 = params->minTiltQ10 << 10;
    return kAudioBweOk;
}

int16_t AudioBweGetParams(const AudioBweState* state, AudioBweParams* params)
{
    const int16_t code = check_arguments(state, params);
    if (code == kAudioBweOk) {
        *params = state->params;
    }
    return code;
}

int16_t AudioBweApply(AudioBweState* state, AudioCommonState* common, const int32_t* frame, const int32_t* block,
                      int32_t* out, int32_t enable, void* scratch)
{
    if (const int16_t code = check_frame(state, common, frame, block, out, scratch); code != kAudioBweOk) {
        return code;
    }
    Scratch& s = *aligned_work<Scratch>(scratch);
    const int speaker = speaker_of(*common);
    AudioCommonBweWords& words = common->bweWords[speaker];
    const int32_t extension = 2 * common->eqBweWords.extension;

    const bool noisy = noise_asks_for_extension(*state, words, common->subbandRms[speaker]);
    const bool allowed = noisy || state->params.alwaysExtend == 1;
    // In quiet, alwaysExtend brings the fallback class in place of the measured one. The gains are
    // updated even if `enable` then keeps the image out.
    if (allowed) {
        choose_gains(*state, noisy ? words.highFreqClass : state->params.fallbackClass);
    }
    words.extended = enable == 1 && allowed ? 1 : 0;

    double_rate(block, common->eqBweWords, s.block);
    // The inverse transform gets this exponent back to undo the scaling; the gains applied in
    // between don't alter it.
    const int32_t exponent = AudioCommonFftPro(s.block, s.block, kFft, s.work);
    if (words.extended == 1) {
        shape_image(*state, s.block);
    } else {
        remove_image(s.block);
    }
    AudioCommonIfftPro(s.block, s.block, kFft, exponent, s.work);

    predict_level(*common, s.block, extension, s.work);
    overlap_add(*state, s.block, extension, out);
    // Looks again once the histories are written, so an error may come back although `out` already
    // holds the frame.
    return Zelvo_BWE_CheckMem(state);
}

}  // extern "C"

// The noise estimate. Each band follows the smoothed magnitude: quickly in a pause,
// and otherwise the less, the more likely speech is in that band. What the gain rule
// gets, the delivered noise, is that estimate smoothed across the bands.
#include <algorithm>

#include "algo/common/counters.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;
using per_bin::times_share;

// The long-term ceiling's two slopes, at 250 Hz and at 2 kHz; Q15.
extern "C" TALKWELL_API const std::array<int16_t, 8> zelvo_anr_coefNoiseLongTime;
constexpr std::array<int16_t, 8> zelvo_anr_coefNoiseLongTime = {31903, 29200, 25523, 22820, 21063, 18278, 14490, 11705};

namespace {

constexpr int kNoiseMeasureBits = 18;
constexpr int32_t kNoiseMeasureKeepQ15 = q15(0.99);

constexpr int32_t kMagnitudeTakeQ15 = q15(0.875);
constexpr int32_t kLoudMagnitudeTakeQ15 = q15(0.99);

constexpr int32_t kFastLearningFrames = 4;
constexpr int16_t kShapeOnlyKeepQ15 = 29490;                 // 0.9: only the second detector finds a pause
constexpr int32_t kRiseMargins[] = {655360, 163840, 32768};  // band magnitudes: up to 1.5 kHz, up to 3 kHz, above
constexpr int kSoundingFramesToForgetSilence = 100;
constexpr int32_t kCappedAboveLevelQ16 = anr_level_q16(35.0);
constexpr int32_t kCeilingStep = 32768;
constexpr int32_t kFloorStep = 512;

// Between the harmonics of a voice, up to 1 kHz.
constexpr int kHarmonicBands = 32;
constexpr int32_t kPeakShareQ15 = q15(0.1);
// Under a fundamental from 125 to 310 Hz the noise is at least that of the bands around.
constexpr int kLowestMendedPitchBand = 4;
constexpr int kHighestMendedPitchBand = 10;

constexpr int kMusicGroupBands = 5;
constexpr int32_t kMusicTakeQ15 = q15(0.2);

// The downlink's long-term noise.
constexpr int32_t kLongTermCeilingQ15 = qn(15, 15);
constexpr int32_t kLongTermFallQ31 = q31(1.0 / 1024);
constexpr int32_t kLongTermRiseQ31 = 0x1480000;  // 0.01

// The published levels stand still when more than half the bands up to 4 kHz hold speech.
constexpr int kMostSpeechBands = 40;
constexpr int16_t kPublishedKeepQ15 = q15(0.98);

// Rounds once; the comfort noise rounds each half.
int32_t halfway(int32_t a, int32_t b)
{
    return smooth_q15(a, b, q15(0.5));
}

// How far the estimate may rise in a frame that only has the shape of noise.
int32_t rise_margin(int band)
{
    return kRiseMargins[band < kAnrFirstPairBand ? 0 : band < kAnrFirstQuadBand ? 1 : 2];
}

// 1.0 up to 250 Hz, two thirds up to 2 kHz, and a third above, with a slope after each of the first two.
constexpr std::array<int16_t, kAnrMaxBands> long_term_shape()
{
    constexpr int kSlopeBands = zelvo_anr_coefNoiseLongTime.size() / 2;
    constexpr int kLowSlopeBand = 8;
    constexpr int kHighSlopeBand = 56;
    std::array<int16_t, kAnrMaxBands> shape_q15{};
    shape_q15.fill(q15(1.0 / 3));
    std::fill_n(shape_q15.begin(), kHighSlopeBand, q15(2.0 / 3));
    std::fill_n(shape_q15.begin(), kLowSlopeBand, kMax16);
    std::copy_n(zelvo_anr_coefNoiseLongTime.begin(), kSlopeBands, shape_q15.begin() + kLowSlopeBand);
    std::copy_n(zelvo_anr_coefNoiseLongTime.begin() + kSlopeBands, kSlopeBands, shape_q15.begin() + kHighSlopeBand);
    return shape_q15;
}
constexpr std::array<int16_t, kAnrMaxBands> kLongTermShapeQ15 = long_term_shape();

void choose_keep_weights(const AudioAnrState& state, bool vad1, bool vad2, bool smoothed, int16_t* keep_q15)
{
    const int n = state.bandCount;
    if (smoothed && state.frames <= kFastLearningFrames) {
        std::fill_n(keep_q15, n, anr::kFastNoiseKeepQ15);
    } else if ((vad1 || vad2) && !anr_voiced(state)) {
        std::fill_n(keep_q15, n, vad1 ? state.tuning.noiseSmoothCoef : kShapeOnlyKeepQ15);
    } else {
        std::transform(state.vad.presenceQ15, state.vad.presenceQ15 + n, keep_q15, anr::noise_keep_q15);
    }
}

bool is_dropout(AudioAnrState& state)
{
    AnrMode& mode = state.mode;
    if (state.level.currentQ16 >= kAnrSilenceLevelQ16) {
        count_up(mode.soundingFrames);
    } else {
        count_up(mode.silentFrames);
        if (mode.silentFrames < kAnrIgnoredSilentFrames) {
            mode.soundingFrames = 0;
            return true;
        }
    }
    if (mode.soundingFrames > kSoundingFramesToForgetSilence) {
        mode.silentFrames = 0;
    }
    return false;
}

// Quiet mode with music protection, or a tone: what plays must not become the noise.
void learn_with_care(AudioAnrState& state, bool pauses_only, bool vad1, const int16_t* keep_q15)
{
    const int n = state.bandCount;
    if (!pauses_only) {
        AudioCommonVecSmoothByFrm(state.noise, state.smoothed, keep_q15, n);
    } else if (vad1) {
        for (int b = 0; b < n; ++b) {
            state.noise[b] = smooth_q15(state.noise[b], state.smoothed[b], anr::kFastNoiseKeepQ15);
        }
    }
    std::copy_n(state.noise, n, state.deliveredNoise);
    if (anr_tone_plays(state) && state.tuning.noiseCeil != 0) {
        Zelvo_ANR_vecSmaller(state.deliveredNoise, n, state.tuning.noiseCeil * kCeilingStep);
    }
}

// The smoothed magnitudes with each harmonic cut down to the valleys beside it.
void cut_harmonics(const AudioAnrState& state, int first_band, int32_t* valleys)
{
    const int32_t* const u = state.magnitude;
    std::copy_n(state.smoothed, kHarmonicBands + 2, valleys);
    for (int b = first_band; b < kHarmonicBands; ++b) {
        const auto [lowest, highest] = std::minmax({u[b - 2], u[b - 1], u[b + 1], u[b + 2]});
        if (u[b] > highest) {
            std::fill_n(valleys + b - 2, 5, smooth_q15(u[b], lowest, kPeakShareQ15));
        }
    }
}

// A vowel in noise: what lies below its fundamental and between its harmonics is noise, too.
void learn_under_voice(AudioAnrState& state, const int16_t* keep_q15)
{
    const int n = state.bandCount;
    const int pitch = state.pitch.band;
    const int split = anr_first_voice_band(state);
    int32_t* const noise = state.noise;
    int32_t valleys[kHarmonicBands + 2];
    cut_harmonics(state, split - 1, valleys);
    if (pitch >= kLowestMendedPitchBand && pitch <= kHighestMendedPitchBand) {
        const int32_t around = *std::min_element(noise + std::max(pitch - 3, kAnrLowestPitchBand), noise + pitch + 2);
        noise[pitch - 1] = std::max(state.deliveredNoise[pitch - 1], around);
    }
    std::transform(noise, noise + kHarmonicBands, valleys, state.deliveredNoise, halfway);
    std::transform(noise, noise + split, state.smoothed, noise, halfway);
    AudioCommonVecSmoothByFrm(noise + split, state.smoothed + split, keep_q15 + split, n - split);
    std::copy(noise + kHarmonicBands, noise + n, state.deliveredNoise + kHarmonicBands);
}

void learn(AudioAnrState& state, bool shape_only, const int16_t* keep_q15)
{
    const int n = state.bandCount;
    int32_t target[kAnrMaxBands];
    std::copy_n(state.smoothed, n, target);
    if (shape_only) {
        for (int b = 0; b < n; ++b) {
            target[b] = std::min(target[b], add32(state.noise[b], rise_margin(b)));
        }
    }
    AudioCommonVecSmoothByFrm(state.noise, target, keep_q15, n);
    std::copy_n(state.noise, n, state.deliveredNoise);
}

// Towards the music with its peaks halved; never down.
void rise_to_music(AudioAnrState& state)
{
    const int n = state.bandCount;
    const int last_group = ((n - 1) / kMusicGroupBands - 1) * kMusicGroupBands;
    for (int b = 0; b < n; ++b) {
        const int32_t* const group = state.smoothed + std::min(b - b % kMusicGroupBands, last_group);
        const int32_t flattened = (*std::min_element(group, group + kMusicGroupBands) >> 1) + (state.smoothed[b] >> 1);
        state.noise[b] = std::max(state.noise[b], smooth_q15(flattened, state.noise[b], kMusicTakeQ15));
    }
}

void deliver(AudioAnrState& state, bool downlink)
{
    const int n = state.bandCount;
    int32_t* const delivered = state.deliveredNoise;
    if (downlink) {
        Zelvo_ANR_ModifyNoiseLevel(&state, kLongTermCeilingQ15, nullptr);
    }
    int32_t rough[kAnrMaxBands];
    std::copy_n(delivered, n, rough);
    AudioCommonVecSmooth5Point(rough, n, delivered);
    // The far end's own reducer makes its noise come and go; this keeps the gains from following.
    if (downlink && state.pitch.voicedCount == 0) {
        Zelvo_ANR_SetMinVecInt(delivered + 2, n - 4, state.longTermNoise + 2);
    }
    Zelvo_ANR_SetMinInt(delivered, n, state.tuning.noiseFloor * kFloorStep);
    if (state.tuning.noiseCeil2 > 0) {
        Zelvo_ANR_vecSmaller(delivered, n, state.tuning.noiseCeil2 * kCeilingStep);
    }
}

}  // namespace

int16_t Zelvo_ANR_CalcNoiseLevel(AudioAnrState* state, const int32_t* noise_summaries)
{
    int32_t& measure_q16 = state->mode.noiseMeasureQ16;
    if (state->pitch.band == 0) {
        const int64_t sum = Zelvo_ANR_vecSum64Int32(noise_summaries, kAnrSummaries);
        measure_q16 = smooth_q15(measure_q16, anr_level_of_sum(sum, kNoiseMeasureBits), kNoiseMeasureKeepQ15);
    }
    return measure_q16 >= state->tuning.speechLevelThr * kAnrHalfLevelUnitQ16 ? 1 : 0;
}

void Zelvo_ANR_InterFrameSmooth(const AudioAnrState* state, void* /*work*/, const int32_t* fresh, int32_t* memory,
                                int16_t n, int16_t* smoothed_flag)
{
    if (state->frames > 1 && anr_between_words(*state)) {
        anr::smooth_over_time_and_bands(memory, fresh, n,
                                        state->mode.mode == kAnrModeLoud ? kLoudMagnitudeTakeQ15 : kMagnitudeTakeQ15);
        *smoothed_flag = 1;
    } else {
        std::copy_n(fresh, n, memory);
    }
}

void Zelvo_ANR_ModifyNoiseLevel(AudioAnrState* state, int32_t ceiling_q15, void* /*work*/)
{
    for (int b = 0; b < state->bandCount; ++b) {
        const int32_t level = state->longTermNoise[b];
        const int32_t difference = sub32(state->deliveredNoise[b], level);
        const int32_t moved = level + times_share(difference, difference < 0 ? kLongTermFallQ31 : kLongTermRiseQ31);
        state->longTermNoise[b] = std::min(moved, scale_q15(kLongTermShapeQ15[b], ceiling_q15));
    }
}

void Zelvo_ANR_EstimateNoiseLevel(AudioAnrState* state, int16_t vad1, int16_t vad2, const int32_t* /*power*/,
                                  int16_t /*bins*/, int16_t /*power_exponent*/, int16_t noisy, int8_t downlink,
                                  void* /*work*/)
{
    const int16_t n = state->bandCount;
    const AnrTuning& tuning = state->tuning;
    int16_t smoothed = 0;
    Zelvo_ANR_InterFrameSmooth(state, nullptr, state->magnitude, state->smoothed, n, &smoothed);
    if (is_dropout(*state)) {
        return;
    }
    int16_t keep_q15[kAnrMaxBands];
    choose_keep_weights(*state, vad1 != 0, vad2 != 0, smoothed != 0, keep_q15);
    if (state->micChanged != 0) {
        std::transform(state->noise, state->noise + n, state->micRatioQ15, state->noise, scale_q15);
    }

    const bool quiet = state->mode.mode == kAnrModeQuiet;
    const bool pauses_only = quiet && tuning.musicProtectOn != 0;
    if (pauses_only || anr_tone_plays(*state)) {
        learn_with_care(*state, pauses_only, vad1 != 0, keep_q15);
    } else if (anr_voiced(*state) && downlink == 0 && noisy != 0 && state->mode.mode == kAnrModeNormal) {
        learn_under_voice(*state, keep_q15);
    } else {
        if (quiet && state->level.slowQ16 > kCappedAboveLevelQ16 && tuning.smoothMagCeil > 0) {
            Zelvo_ANR_vecSmaller(state->smoothed, n, tuning.smoothMagCeil);
        }
        learn(*state, vad2 != 0 && vad1 == 0, keep_q15);
    }
    if (downlink == 0 && vad1 == 0 && vad2 == 0 && state->music.music != 0 && !anr_tone_plays(*state)) {
        rise_to_music(*state);
    }
    deliver(*state, downlink != 0);
}

void Zelvo_ANR_CalcModeMsg(AudioAnrState* state, int16_t vad1, int16_t vad2, int16_t pre_shift)
{
    const int16_t* const presence_q15 = state->vad.presenceQ15;
    const auto speech_bands =
        std::count_if(presence_q15, presence_q15 + kAnrNarrowBands, [](int16_t p) { return p > q15(0.5); });
    if (vad1 == 0 && vad2 == 0 && speech_bands > kMostSpeechBands) {
        return;
    }
    int32_t now_db_q15[2];
    Zelvo_ANR_CalcSpecDb(state, state->deliveredNoise, pre_shift, &now_db_q15[0], &now_db_q15[1], nullptr);
    ANR_Smooth_AEint32(state->noiseDbQ15, now_db_q15, kPublishedKeepQ15);
}

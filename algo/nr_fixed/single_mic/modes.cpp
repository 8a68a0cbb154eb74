// The noise mode, from the long-term levels of noise and speech, and what it chooses.
#include <algorithm>

#include "algo/common/counters.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Decides between quiet, normal and loud surroundings and turns the decision into weights, a
// presence threshold and gain floors. Zelvo_ANR_ModeAdapt follows the levels of noise and speech,
// lets each frame vote for one mode and switches only when a vote count passes its limit.
// Zelvo_ANR_ModeParaAdjust then reads that mode, so it has to run second, and before the noise
// estimate and the gains that use its results. The counts, levels and chosen values live in
// AnrMode and last from frame to frame.
constexpr int kMinGains = 30;

// -(k + 1) dB
constexpr std::array<int16_t, kMinGains> min_gain_table()
{
    // 10^(-1/20). The running gain stays unrounded, so errors do not add up: index 0 gives 29204,
    // and index 12, at -13 dB, gives 7336.
    constexpr double kOneDbDown = 0.89125093813374556;
    std::array<int16_t, kMinGains> table{};
    double gain = 32767;
    for (int16_t& entry : table) {
        gain *= kOneDbDown;
        entry = sat16(constmath::round(gain));
    }
    return table;
}

}  // namespace

// A const object at namespace scope is local to its file unless it was first declared extern, so
// these declarations must stay ahead of the definitions.
extern "C" TALKWELL_API const std::array<int16_t, kMinGains> zelvo_anr_minGainTab;
extern "C" TALKWELL_API const std::array<int16_t, 4> zelvo_anr_sil_cnt;
constexpr std::array<int16_t, kMinGains> zelvo_anr_minGainTab = min_gain_table();
const std::array<int16_t, 4> zelvo_anr_sil_cnt = {2000, 1500, 1000, 500};  // frames
// Weights of the posterior SNR, 0.2 to 1.0 in Q15.
const std::array<int16_t, 16> zelvo_anr_overEst_Coef = {6554,  6881,  7537,  8192,  9503,  10815, 12124, 13435,
                                                        14746, 16384, 18735, 22446, 24576, 27306, 29491, 32767};

namespace {

// The two levels.
constexpr int kPauseFramesForNoiseLevel = 10;
// The share of the fresh level: the noise level moves 2.5 % of the distance in a frame, the speech
// level 5 %.
constexpr int32_t kNoiseLevelTakeQ15 = q15(0.025);
constexpr int32_t kSpeechLevelTakeQ15 = q15(0.05);
constexpr int kSpeechFramesToKnowItsLevel = 21;
constexpr int32_t kLoudWithoutSpeechQ16 = anr_level_q16(85.0);
constexpr int32_t kLoudSpeechQ16 = anr_level_q16(75.0);
constexpr int32_t kClearSpeechMarginQ16 = anr_level_q16(15.0);
constexpr int32_t kDrownedSpeechMarginQ16 = anr_level_q16(10.0);

// Frames of evidence that change the mode.
constexpr int kFramesForLoud = 400;
constexpr int kFramesForNormal[3] = {300, 400, 600};  // by the mode that it leaves

// Weights of the posterior SNR and thresholds of the presence.
constexpr int16_t kUsualWeightQ15 = q15(0.685);
constexpr int16_t kUnderVoiceWeightQ15 = q15(0.25);
constexpr int16_t kLoudUnderVoiceWeightQ15 = q15(0.5);
constexpr int16_t kQuietThresholdQ15 = q15(0.1);
constexpr int16_t kLoudThresholdQ15 = q15(0.2);
constexpr int kLessDepthInWeakNoise = 3;  // dB

// A loudspeaker makes even a weak, steady hiss heard, so there it goes altogether.
constexpr int32_t kSteadyDeviationQ15 = qn(10, 15);
constexpr int32_t kWeakHissLevelQ16 = anr_level_q16(45.0);
constexpr int16_t kHissWeightQ15 = q15(0.2);
constexpr int kHissMinGainIdx = 26;

void follow_levels(AudioAnrState& state, bool noise_frame)
{
    AnrMode& mode = state.mode;
    // Counts pause frames in a row; a voiced frame or one that is not noise starts again at 0. The
    // noise level therefore moves from the eleventh frame on, and never in the same frame as the
    // speech level.
    mode.pauseFrames = noise_frame && !anr_voiced(state) ? add16(mode.pauseFrames, 1) : int16_t{0};
    if (anr_between_words(state) && mode.pauseFrames > kPauseFramesForNoiseLevel) {
        mode.noiseLevelQ16 = smooth_q15(state.level.previousQ16, mode.noiseLevelQ16, kNoiseLevelTakeQ15);
    }
    if (anr_voiced(state)) {
        mode.speechLevelQ16 = smooth_q15(state.level.currentQ16, mode.speechLevelQ16, kSpeechLevelTakeQ15);
        count_up(mode.speechFrames);
    }
}

// One more frame for one mode; a sure one takes all evidence from the other two.
void vote(AnrMode& mode, int16_t AnrMode::*frames, bool sure = true)
{
    // Taken before the reset, which clears this counter along with the other two.
    const int16_t count = add16(mode.*frames, 1);
    if (sure) {
        mode.quietFrames = mode.normalFrames = mode.loudFrames = 0;
    }
    mode.*frames = count;
}

void collect_evidence(AnrMode& mode, const AnrTuning& tuning)
{
    const int32_t noise = mode.noiseLevelQ16;
    const int32_t quiet = tuning.quietNoiseLevel * kAnrHalfLevelUnitQ16;
    const int32_t loud = tuning.loudNoiseLevel * kAnrHalfLevelUnitQ16;
    const int32_t margin = sub32(mode.speechLevelQ16, noise);
    // Until 21 voiced frames have been heard the speech level means little, so the noise alone
    // decides, and every vote is a sure one.
    if (mode.speechFrames < kSpeechFramesToKnowItsLevel) {
        vote(mode, noise < quiet                   ? &AnrMode::quietFrames
                   : noise > kLoudWithoutSpeechQ16 ? &AnrMode::loudFrames
                                                   : &AnrMode::normalFrames);
    } else if (noise < quiet && margin > kClearSpeechMarginQ16) {
        vote(mode, &AnrMode::quietFrames);
    } else if (mode.speechLevelQ16 < kLoudSpeechQ16 && noise > loud && margin < kDrownedSpeechMarginQ16) {
        vote(mode, &AnrMode::loudFrames);
    } else {
        // An unsure vote leaves the other counts alone. With noise between the two limits and a
        // margin of 12, normalFrames gains one while a loudFrames of 390 stays at 390.
        vote(mode, &AnrMode::normalFrames,
             (noise > quiet && margin > kClearSpeechMarginQ16) || (noise > loud && margin > kDrownedSpeechMarginQ16));
    }
}

// The louder a band's noise, the deeper: 13 dB (downlink 16) to 26 dB (23), in three straight pieces.
int min_gain_index_for(int32_t noise, bool downlink)
{
    constexpr int64_t kWeak = 32768;
    constexpr int64_t kMiddling = 103547;
    constexpr int64_t kStrong = 327680;
    constexpr int64_t kLoud = 3276800;
    const int least = downlink ? 15 : 12;
    const int most = downlink ? 22 : 25;
    if (noise <= kWeak) {
        return least;
    }
    if (noise >= kLoud) {
        return most;
    }
    // The index is the depth in dB less one, and the slopes are scaled by 2^30. Noise of 65536
    // gives 12 + 2 = 14 on the uplink, or -15 dB, and 15 + 1 = 16 on the downlink, or -17 dB. Both
    // directions share the middle piece from 18 to 20. The 64-bit limits make the products 64-bit,
    // which the last piece needs.
    const int64_t index = noise <= kMiddling ? least + (((noise - kWeak) * (downlink ? 45511 : 91022)) >> 30)
                          : noise <= kStrong ? 18 + (((noise - kMiddling) * 9581) >> 30)
                                             : 20 + (((noise - kStrong) * (downlink ? 728 : 1820)) >> 30);
    return std::min(static_cast<int>(index), most);
}

// A positive index gives all bands one floor, at most 30 dB deep. Zero or less means that each
// band's own noise chooses, and minGainQ15 then holds only the table's first entry, -1 dB.
void set_min_gains(AudioAnrState& state, int index, bool downlink)
{
    state.mode.minGainQ15 = zelvo_anr_minGainTab[std::clamp(index, 0, kMinGains - 1)];
    if (index > 0) {
        std::fill_n(state.minGainsQ15, state.bandCount, state.mode.minGainQ15);
        return;
    }
    for (int b = 0; b < state.bandCount; ++b) {
        // Uses the estimate itself, not the delivered noise that is smoothed across bands.
        state.minGainsQ15[b] = zelvo_anr_minGainTab[min_gain_index_for(state.noise[b], downlink)];
    }
}

bool only_hiss_on_loudspeaker(const AudioAnrState& state, bool downlink)
{
    return downlink && state.deviceMode == kVoiceHandsFree && state.vad.heldDeviationQ15 < kSteadyDeviationQ15 &&
           state.level.slowQ16 < kWeakHissLevelQ16 && state.pitch.voicedCount == 0;
}

}  // namespace

void Zelvo_ANR_ModeAdapt(AudioAnrState* state, int16_t vad3)
{
    AnrMode& mode = state->mode;
    follow_levels(*state, vad3 != 0);
    collect_evidence(mode, state->tuning);

    // The first limit that is passed wins, and if none is, the mode stays. An index past the table
    // takes its last entry, 500 frames.
    if (mode.quietFrames > zelvo_anr_sil_cnt[std::min<size_t>(state->tuning.silCntIdx, zelvo_anr_sil_cnt.size() - 1)]) {
        mode.mode = kAnrModeQuiet;
    } else if (mode.loudFrames > kFramesForLoud) {
        mode.mode = kAnrModeLoud;
        // Unsure votes for normal do not clear loudFrames, so without this they would pile up
        // behind a loud mode that still holds. Only a sure vote for another mode clears loudFrames
        // and lets the count for normal begin.
        mode.normalFrames = 0;
    } else if (mode.normalFrames > kFramesForNormal[mode.confirmed]) {
        mode.mode = kAnrModeNormal;
    }
    mode.confirmed = mode.mode;
}

// Also edits the detectors' verdicts in place; the caller's later steps see the cleared values.
void Zelvo_ANR_ModeParaAdjust(AudioAnrState* state, int16_t* vad1, int16_t* vad2, int16_t noisy, int8_t downlink)
{
    AnrMode& mode = state->mode;
    const AnrTuning& tuning = state->tuning;
    const bool voiced = anr_voiced(*state);
    // Table entries below 0.685 have no effect, so indices 0 to 11 all give the same weight. The
    // index is not limited here and must be 0 to 15.
    mode.highWeightQ15 = std::max(kUsualWeightQ15, zelvo_anr_overEst_Coef[tuning.overEstIdx]);
    int index = 0;
    // A tone borrows the quiet settings in any mode, without changing the mode itself.
    if (mode.mode == kAnrModeQuiet || anr_tone_plays(*state)) {
        // With music protection in quiet mode the noise estimate learns only while vad1 is set, so
        // clearing it here would stop the learning altogether. A tone clears it regardless.
        if (tuning.musicProtectOn == 0 || mode.tooQuietForMusic != 0 || anr_tone_plays(*state)) {
            *vad1 = 0;
        }
        *vad2 = 0;
        mode.presenceThresholdQ15 = kQuietThresholdQ15;
        mode.lowWeightQ15 = mode.highWeightQ15 = kMax16;
        index = tuning.minGainIdxQuiet;
    } else if (mode.mode == kAnrModeLoud) {
        mode.presenceThresholdQ15 = kLoudThresholdQ15;
        // In loud mode a frame with a pitch band gets 0.9 in all bands from the gain rule instead
        // of these weights.
        mode.lowWeightQ15 = voiced ? kLoudUnderVoiceWeightQ15 : kUsualWeightQ15;
        index = tuning.minGainIdxLoud;
    } else {
        // Despite its name this setting serves as the presence threshold, in Q15.
        mode.presenceThresholdQ15 = tuning.normalSmoothCoef;
        mode.lowWeightQ15 = voiced ? kUnderVoiceWeightQ15 : kUsualWeightQ15;
        // An index of 20 becomes 17 in weak noise, or -18 dB instead of -21. One of 3 or less
        // drops to 0 or below, and the floors then follow each band's noise.
        index = tuning.minGainIdxNormal - (noisy != 0 ? 0 : kLessDepthInWeakNoise);
        // Comes last, because it replaces the weights and the index chosen above; index 26 means
        // -27 dB in all bands.
        if (only_hiss_on_loudspeaker(*state, downlink != 0)) {
            mode.lowWeightQ15 = mode.highWeightQ15 = kHissWeightQ15;
            index = kHissMinGainIdx;
        }
    }
    set_min_gains(*state, index, downlink != 0);
}

// The dynamic EQ learns a voice's balance over the octaves, and corrects it in the next pause. The whisper
// EQ flattens and tilts a whisper. Both use the same response, so only one of them runs.
#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <span>

#include "algo/chain_fixed/eq/eq_state.h"
#include "algo/chain_fixed/eq/fir_design.h"
#include "algo/common/counters.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/level_words.h"

using namespace fix;
using namespace fixed_eq;

constexpr std::array<int32_t, 5> Zelvo_DEQ_BAND_Freq_8K = {353, 707, 1414, 2828, 4000};
// Each start and length add up to the next start, so the octaves leave no gap. The last ends with
// bin 128, which is 4 kHz.
constexpr std::array<int16_t, 5> Zelvo_DEQ_BAND_START_8k = {0, 11, 24, 46, 91};
constexpr std::array<int16_t, 5> Zelvo_DEQ_BAND_LEN_8K = {11, 13, 22, 45, 38};
constexpr std::array<int32_t, 6> Zelvo_DEQ_BAND_Freq_16K = {353, 707, 1414, 2828, 5656, 8000};
constexpr std::array<int16_t, 6> Zelvo_DEQ_BAND_START_16K = {0, 11, 24, 46, 91, 182};
constexpr std::array<int16_t, 6> Zelvo_DEQ_BAND_LEN_16K = {11, 13, 22, 45, 91, 75};

namespace {

constexpr int kLargestDeviationDb = 24;
constexpr int kLargestTapShift = 2;

// The response changes in a pause, after enough voice to learn from.
constexpr int kPauseFrames = 40;
constexpr int kLearningFrames = 100;

// Somebody else is talking when the pitch stays this far from the one that was learnt.
constexpr int kOtherPitchBins = 4;
constexpr int kOtherPitchFrames = 10;
// Bins of 31.25 Hz in Q5: the pitch is kept between 62.5 and 750 Hz, and a new voice starts from
// 6.25 bins, about 195 Hz.
constexpr int32_t kLowestPitchBinsQ5 = 2 * 32;
constexpr int32_t kHighestPitchBinsQ5 = 24 * 32;
constexpr int32_t kFirstPitchBinsQ5 = 200;

// Weights of a new frame.
constexpr int kFlatteningSmoothingQ10 = 102;
constexpr int kTiltSmoothingQ10 = 7;
constexpr int kTiltCornerBin = 16;  // 500 Hz
constexpr int kQuietestFlattenedExponent = 18;

constexpr int32_t kOneDbQ11 = 2048;
constexpr int32_t kEighthDbQ11 = 256;

struct Octaves {
    std::span<const int32_t> edgesHz;
    std::span<const int16_t> firstBins;
    std::span<const int16_t> binCounts;
};

// Each rate other than 8 kHz gets the tables of 16 kHz, even 32 kHz, so callers have to rule that
// one out themselves.
Octaves octaves_of(const AudioEqFirState& s)
{
    if (s.rateIndex == kRateIndex8k) {
        return {Zelvo_DEQ_BAND_Freq_8K, Zelvo_DEQ_BAND_START_8k, Zelvo_DEQ_BAND_LEN_8K};
    }
    return {Zelvo_DEQ_BAND_Freq_16K, Zelvo_DEQ_BAND_START_16K, Zelvo_DEQ_BAND_LEN_16K};
}

void design_from(AudioEqFirState& s, int32_t* work)
{
    // The gains stand in the first kGainWords words of work, and the design calculates in the
    // words behind them. Whoever fills in gains must stay within the first part.
    Zelvo_DEQ_Init_Coe_FFT_common(arrays_of(s).adaptiveResponseQ13, work, s.rateHz, kAdaptiveQ,
                                  s.dynamic.tuning.tapShift, work + kGainWords);
}

void apply_response(int32_t* spectrum, int32_t* exponent, AudioEqFirState& s)
{
    Zelvo_DEQ_FIR_Filter(spectrum, arrays_of(s).adaptiveResponseQ13, s.bins);
    *exponent += kAdaptiveQ - 15;
}

// ---- Dynamic EQ ----

void forget_levels(DynamicEq& d)
{
    for (int i = 0; i < kAudioEqTargets; ++i) {
        // A level that equals its target lacks nothing, so an octave not learnt yet asks for no
        // new correction.
        d.levelsDbQ11[i] = d.tuning.targetsEighthDb[i] * kEighthDbQ11;
    }
}

void accept_voice(DynamicEq& d)
{
    d.voicedFrames = d.unvoicedFrames = 0;
    // From now on this voice, in whole bins, is the one that others are compared with.
    d.referencePitchBins = shr_round32(d.pitchBinsQ5, 5);
}

void trace_pause(DynamicEq& d)
{
    count_up(d.unvoicedFrames);
    // Pause frames count only in a row, since a voiced frame clears them, while voiced frames add
    // up across short gaps. accept_voice clears both counts, so the flag stands for one frame and
    // the next needs another 100 voiced frames.
    d.redesign = d.unvoicedFrames >= kPauseFrames && d.voicedFrames >= kLearningFrames;
    if (d.redesign) {
        accept_voice(d);
        d.otherPitchFrames = 0;
    }
}

void trace_voice(DynamicEq& d, int32_t pitch_bins_q5)
{
    count_up(d.voicedFrames);
    d.unvoicedFrames = 0;
    d.redesign = false;
    // A running mean: frame n weighs 1/n in Q15. Counting comes first, so n isn't 0 after a reset.
    // With n = 4, a mean of 200 and a new pitch of 264 give 215, not 216, since the old mean is
    // scaled by 32767 / 32768.
    const int32_t weight_q15 = divide_q(1, d.voicedFrames, 31) >> 16;
    d.pitchBinsQ5 = (d.pitchBinsQ5 * 32767 + (pitch_bins_q5 - d.pitchBinsQ5) * weight_q15) >> 15;

    // While no voice has been accepted the reference is 0, and nobody counts as another talker.
    // This frame's pitch is compared, not the mean, and 4 bins are 125 Hz.
    const bool other =
        d.referencePitchBins != 0 && std::abs((pitch_bins_q5 >> 5) - d.referencePitchBins) >= kOtherPitchBins;
    d.otherPitchFrames = other ? add32(d.otherPitchFrames, 1) : 0;
    // Once only, so that the new voice can be learnt.
    if (d.otherPitchFrames == kOtherPitchFrames) {
        forget_levels(d);
        d.pitchBinsQ5 = kFirstPitchBinsQ5;
        // Puts the next redesign off until the new voice has been heard for 100 frames. The
        // corrections and the reference pitch stay as they were until then.
        d.voicedFrames = 0;
    }
}

void learn_levels(AudioEqFirState& s, const int32_t* spectrum, int32_t exponent)
{
    DynamicEq& d = s.dynamic;
    const Octaves octaves = octaves_of(s);
    int32_t levels_db_q11[kOctaves] = {};
    for (int i = 0; i < d.octaves; ++i) {
        // Each bin takes two words in the spectrum, hence twice the first bin.
        const int32_t power_q24 = Zelvo_EQ_FIR_get_POWER(spectrum + 2 * octaves.firstBins[i], exponent, s.fftLen,
                                                         octaves.binCounts[i], s.blockLen, &s);
        levels_db_q11[i] = 10 * AudioCommonLlog10(power_q24, 24);
    }
    // Taking off the mean leaves the balance between the octaves, so talking louder changes
    // nothing.
    const int32_t mean_db_q11 = std::accumulate(levels_db_q11, levels_db_q11 + d.octaves, 0) / d.octaves;
    const int64_t weight_q15 = d.tuning.smoothingQ9 * 64;
    for (int i = 0; i < d.octaves; ++i) {
        const int32_t level_db_q11 =
            sat32(d.levelsDbQ11[i] + (((levels_db_q11[i] - mean_db_q11 - d.levelsDbQ11[i]) * weight_q15) >> 15));
        // An octave that would stray too far from its target keeps its old level, and so do the
        // octaves after it in this frame.
        if (std::abs(d.tuning.targetsEighthDb[i] * kEighthDbQ11 - level_db_q11) > d.tuning.maxDeviationDb * kOneDbQ11) {
            return;
        }
        d.levelsDbQ11[i] = level_db_q11;
    }
}

// Each pause goes half the way.
int8_t next_gain_db(DynamicEq& d, int octave)
{
    const int32_t lack_db_q11 = d.tuning.targetsEighthDb[octave] * kEighthDbQ11 - d.levelsDbQ11[octave];
    // The levels are measured before the response is applied, so the lack doesn't shrink as the
    // correction grows, and the correction closes in on it: a lack of 8 dB gives 4, 6, then 7 dB.
    // It saturates at about 16 dB.
    const int32_t correction_db_q11 = d.correctionsDbQ11[octave] =
        sat16(shr_round32(lack_db_q11 + d.correctionsDbQ11[octave], 1));
    const int32_t dead_db_q11 = d.tuning.deadZoneDb * kOneDbQ11;
    const int32_t limit_db_q11 = d.tuning.limitDb * kOneDbQ11;
    // Only what goes beyond the dead zone is used: 6 dB with a dead zone of 2 leaves 4, and a
    // limit of 3 makes that 3. Dead zone and limit shape the gain alone; the stored correction
    // keeps its full value.
    const int32_t beyond_db_q11 = correction_db_q11 - std::clamp(correction_db_q11, -dead_db_q11, dead_db_q11);
    return static_cast<int8_t>(shr_round32(std::clamp(beyond_db_q11, -limit_db_q11, limit_db_q11), 11));
}

void redesign(AudioEqFirState& s, int32_t* work)
{
    DynamicEq& d = s.dynamic;
    accept_voice(d);
    int8_t gains_db[kOctaves] = {};
    for (int i = 0; i < d.octaves; ++i) {
        gains_db[i] = next_gain_db(d, i);
    }
    Zelvo_DEQ_FreqPnt_Gain_Sqrt(work, gains_db, octaves_of(s).edgesHz.data(), d.octaves, 0, 0, 0);
    design_from(s, work);
    // The response now holds no tilt. 0 differs from any tilt in use, so the whisper EQ would
    // design its own before filtering.
    s.whisper.designedTiltQ12 = 0;
}

// ---- Whisper EQ. Its gains go into the design as roots, so they act twice. ----

// Brings the bins above the mean magnitude down to it, and all bins up by what that took.
void flatten(WhisperEq& whisper, const int32_t* spectrum, int32_t exponent, int bins, int32_t* gains_q24)
{
    // Magnitudes, cuts and gains share the same words. It works because each loop reads entry k
    // before it writes it.
    int32_t* const magnitudes = gains_q24;
    AudioCommonQuickAmplitude(spectrum, static_cast<uint32_t>(bins), neg32(exponent), magnitudes);
    const int32_t mean = AudioCommonSum32Vec(magnitudes, bins) / bins;
    int32_t* const cuts_q12 = gains_q24;
    for (int k = 0; k < bins; ++k) {
        // A bin at four times the mean gets 1024, a quarter. In silence mean and magnitudes are 0,
        // which takes the unity branch and avoids dividing by 0.
        cuts_q12[k] = magnitudes[k] > mean ? divide_q(mean, magnitudes[k], 12) : kUnityQ12;
    }
    // Brings the average gain back to one: three bins at unity and one at a quarter give 16384 /
    // 13312, or 1.23.
    const int32_t makeup_q10 = divide_q(bins * kUnityQ12, AudioCommonSum32Vec(cuts_q12, bins), 10);
    for (int k = 0; k < bins; ++k) {
        const int64_t wanted_q12 = (int64_t{makeup_q10} * cuts_q12[k]) >> 10;
        int16_t& gain_q12 = whisper.flatteningQ12[k];
        // Moves about a tenth of the way in each frame. The gains stay in the state, so a later
        // whisper goes on from where the last one ended.
        gain_q12 = sat16(gain_q12 + (((wanted_q12 - gain_q12) * kFlatteningSmoothingQ10) >> 10));
        gains_q24[k] = gain_q12 * kUnityQ12;
    }
}

int32_t wanted_tilt_q12(const AudioWhisperEqTuning& tuning, bool soft_talker)
{
    if (tuning.tiltDb == 0 || !soft_talker) {
        return kUnityQ12;
    }
    // 6 dB gives a factor of about 2. With cutLows its reciprocal, about a half, is used on the
    // low bins, so the tilt is the same without raising anything.
    const int32_t lift_q15 = exp10_q15(tuning.tiltDb * q15(0.1) / 2);
    return tuning.cutLows ? divide_q(kOneQ15, lift_q15, 12) : lift_q15 >> 3;
}

}  // namespace

int32_t fixed_eq::check_dynamic_eq(const AudioDynamicEqTuning& tuning)
{
    return first_failure({
        {tuning.maxDeviationDb > kLargestDeviationDb, kAudioEqDeviationTooLarge},
        {tuning.tapShift > kLargestTapShift, kAudioEqTapShiftTooLarge},
        {tuning.deadZoneDb > tuning.limitDb, kAudioEqDeadZoneAboveLimit},
    });
}

int32_t Zelvo_DEQ_SetParams(AudioEqFirState* state, const AudioEqFirParams* params)
{
    const AudioEqFirTuning tuning = unpack_eq_params(*params);
    // Checked before anything is written, so a refused record leaves the old tuning at work.
    if (const int32_t code = check_dynamic_eq(tuning.dynamic); code != kAudioEqOk) {
        return code;
    }
    DynamicEq& d = state->dynamic;
    WhisperEq& whisper = state->whisper;
    d.octaves = static_cast<int16_t>(octaves_of(*state).edgesHz.size());
    d.tuning = tuning.dynamic;
    // Reads the targets, so the tuning has to be in place by now.
    forget_levels(d);
    std::ranges::fill(d.correctionsDbQ11, 0);
    whisper.tuning = tuning.whisper;
    whisper.tiltQ12 = kUnityQ12;
    // Differs from the unity tilt above, so the first whisper frame designs a response even when
    // no tilt is wanted.
    whisper.designedTiltQ12 = 0;
    std::ranges::fill(whisper.flatteningQ12, kUnityQ12);
    return kAudioEqOk;
}

int32_t Zelvo_DEQ_GetParams(const AudioEqFirState* state, AudioEqFirParams* params)
{
    AudioEqFirTuning tuning{};
    tuning.compensationFir = state->compensationFir;
    tuning.compensationBiquads = state->compensationBiquads;
    tuning.whisper = state->whisper.tuning;
    tuning.dynamic = state->dynamic.tuning;
    const AudioEqFirParams packed = pack_eq_params(tuning);
    // Only these two fields are written; anything else in the caller's record stays as it was.
    params->compensationBits = packed.compensationBits;
    params->dynamic = packed.dynamic;
    return kAudioEqOk;
}

// The pitch is the downlink's in both directions.
int32_t Zelvo_DEQ_Pitch_Trace(AudioEqFirState* state, const AudioCommonState* common)
{
    // Without the common state the flags of the last frame remain, and Zelvo_DEQ_Apply acts on
    // them again.
    if (common == nullptr) {
        return kAudioEqOk;
    }
    DynamicEq& d = state->dynamic;
    d.voiced = common->dnPitch.smoothPeak > kVoicedPeakQ15;
    if (d.voiced) {
        // The lag is in samples, so FFT length over lag is the pitch in bins: 512 / 80 is 6.4
        // bins, or 200 Hz at 16 kHz.
        const int32_t pitch_bins_q5 = divide_q(state->fftLen, common->dnPitch.smoothLag, 5);
        trace_voice(d, std::clamp(pitch_bins_q5, kLowestPitchBinsQ5, kHighestPitchBinsQ5));
    } else {
        trace_pause(d);
    }
    return kAudioEqOk;
}

int32_t Zelvo_DEQ_Apply(int32_t* spectrum, int32_t* exponent, AudioEqFirState* state, const AudioCommonState* common,
                        int32_t* work)
{
    AudioEqFirState& s = *state;
    // Has to come first: it sets the two flags that decide below whether this frame is learnt from
    // or brings a new response. They are not both set by the same trace.
    Zelvo_DEQ_Pitch_Trace(state, common);
    // The octave count comes from SetParams. If the rate has changed since, 5 octaves may meet
    // tables of 6; the spectrum is then left as it is.
    if (s.rateIndex == kRateIndex32k || s.dynamic.octaves != std::ssize(octaves_of(s).edgesHz)) {
        return kAudioEqOctavesOfOtherRate;
    }
    if (s.dynamic.voiced) {
        learn_levels(s, spectrum, *exponent);
    }
    if (s.dynamic.redesign) {
        redesign(s, work);
    }
    apply_response(spectrum, exponent, s);
    return kAudioEqOk;
}

void Zelvo_DEQwisper_Apply(int32_t* spectrum, int32_t* exponent, AudioEqFirState* state, const AudioCommonState* common,
                           int32_t* work)
{
    AudioEqFirState& s = *state;
    if (s.bins > kWhisperBins) {
        return;
    }
    WhisperEq& whisper = s.whisper;
    // Unlike in Zelvo_DEQ_Apply, the common state must not be null here.
    const int32_t talker = talker_kind(*common);
    const bool flattening =
        whisper.tuning.flatten && talker == kTalkerWhispers && *exponent <= kQuietestFlattenedExponent;
    const int32_t wanted_q12 = wanted_tilt_q12(whisper.tuning, talker != kTalkerNormal);
    whisper.tiltQ12 += ((wanted_q12 - whisper.tiltQ12) * kTiltSmoothingQ10) >> 10;

    // The design is redone only for flattening or a changed tilt. Once the tilt's steps have
    // become 0, the response is simply used again.
    if (flattening || whisper.tiltQ12 != whisper.designedTiltQ12) {
        int32_t* const gains_q24 = work;
        if (flattening) {
            flatten(whisper, spectrum, *exponent, s.bins, gains_q24);
        } else {
            std::fill_n(gains_q24, s.bins, kUnityQ24);
        }
        // Either the bins below 500 Hz are lowered or those from there up are raised, never both.
        const int end = whisper.tuning.cutLows ? kTiltCornerBin : s.bins;
        for (int k = whisper.tuning.cutLows ? 0 : kTiltCornerBin; k < end; ++k) {
            // Shifting to Q12 first keeps the product in Q24 and within 32 bits.
            gains_q24[k] = whisper.tiltQ12 * (gains_q24[k] >> 12);
        }
        design_from(s, work);
        // After flattening, 0 forces one more design when the whisper ends; otherwise the last
        // flattened response would stay in use.
        whisper.designedTiltQ12 = flattening ? 0 : whisper.tiltQ12;
    }
    apply_response(spectrum, exponent, s);
}

// ---- For hosts: nothing in the library calls these ----

int32_t Zelvo_DEQ_Dynanic_BandRange(AudioEqFirState* state)
{
    constexpr int kLargestOctaveShiftBins = 19;
    DynamicEq& d = state->dynamic;
    if (state->rateIndex != kRateIndex32k) {
        const Octaves octaves = octaves_of(*state);
        // Starts again from the tables, so that at 8 and 16 kHz repeated calls don't add up their
        // shifts.
        std::ranges::copy(octaves.firstBins, d.firstBins);
        std::ranges::copy(octaves.binCounts, d.binCounts);
        std::ranges::copy(octaves.edgesHz, d.edgesHz);
    }
    // Puts the start of the second octave at twice the pitch: a reference of 8 bins gives 16 - 11
    // = 5, so it starts at bin 16. From 15 bins up the shift stays at 19.
    const int16_t shift = sat16(std::min(2 * d.referencePitchBins - d.firstBins[1], kLargestOctaveShiftBins));
    for (int i = 1; i < d.octaves; ++i) {
        d.firstBins[i] = add16(d.firstBins[i], shift);
        // The upper edge of an octave is where the next one starts: bin 16 gives 500 Hz.
        d.edgesHz[i - 1] = (d.firstBins[i] * 125) >> 2;  // 31.25 Hz each
    }
    if (d.octaves > 0) {
        // The octaves in between move without changing their size. The first one takes up the
        // shift and the last gives it back, so the total number of bins stays the same.
        d.binCounts[0] = add16(d.binCounts[0], shift);
        d.binCounts[d.octaves - 1] = sub16(d.binCounts[d.octaves - 1], shift);
    }
    return kAudioEqOk;
}

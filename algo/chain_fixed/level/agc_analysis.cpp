// What the AGC hears before its gain: how loud the frame is, whether it is a tone, and whether it is speech.
#include <algorithm>
#include <numeric>

#include "algo/chain_fixed/level/agc_state.h"
#include "algo/chain_fixed/level/level_math.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_agc;

namespace {

constexpr int kPeakRiseForMeanRise = 15;  // dB that the peak may rise for each dB of the mean

constexpr int kToneMarginBins = 3;  // kept free at both ends of the spectrum
constexpr int kFirstSlopeBin = 3;

// Weights of a new frame.
constexpr int32_t kCorrelationSmoothingQ15 = q15(0.2);
constexpr int32_t kLongTermCorrelationSmoothingQ31 = 21474836;  // 0.01
constexpr int32_t kSlowLevelSmoothingQ31 = 4294967;             // 0.002
constexpr int32_t kTwoMicSmoothingQ31 = 107374182;              // 0.05
constexpr int32_t kFallingOutputSmoothingQ10 = 716;             // 0.7

constexpr int32_t kPitchThresholdsQ15[] = {11468, 9830, 7865, 5898};  // 0.35, 0.30, 0.24, 0.18
// What the two-microphone reducer reports of a talker at the mouth, at least.
constexpr int32_t kMouthGainSumQ15 = 15 * kOneQ15;
constexpr int32_t kMouthLevelRatioQ15 = 39321;  // 1.2

constexpr int32_t kFirstSpeechAboveDbQ10 = db_q10(-40);
constexpr int8_t kVoicedRunFrames = 3;
constexpr int32_t kNoSpeechToFloor = 1 << 30;  // the downlink has no such measure: always clear speech

// ---- Level ----

int32_t level_or_silence_db_q10(int32_t amplitude, int16_t full_scale_bits)
{
    return amplitude > 0 ? amplitude_db_q10(amplitude, full_scale_bits) : kSilenceDbQ10;
}

// The block's first frame becomes the frame as it came in.
void add_overlap(AudioAgcState& s, int32_t* block)
{
    const int kept = s.windowLen - s.frameLen;
    for (int i = 0; i < kept; ++i) {
        block[i] = add32(block[i], s.overlap[i]);
    }
    std::copy_n(block + s.frameLen, kept, s.overlap);
}

// The larger of the means of the positive and of the negative samples.
int32_t larger_half_mean_q15(const int32_t* frame, int count)
{
    int64_t positive_sum = 0;
    int64_t negative_sum = 0;
    int negatives = 0;
    for (int i = 0; i < count; ++i) {
        positive_sum += std::max(frame[i], 0);
        negative_sum -= std::min(frame[i], 0);
        negatives += frame[i] < 0 ? 1 : 0;
    }
    const auto mean_q15 = [](int64_t sum, int samples) { return samples > 0 ? divide_q(sat32(sum), samples, 15) : 0; };
    return std::max(mean_q15(positive_sum, count - negatives), mean_q15(negative_sum, negatives));
}

// A peak that leaps while the mean doesn't is a click, and is only partly believed.
int32_t believed_peak_db_q10(int32_t peak_db_q10, int32_t last_peak_db_q10, int32_t mean_rise_db_q10)
{
    const int32_t rise_db_q10 = peak_db_q10 - last_peak_db_q10;
    if (mean_rise_db_q10 > 0) {
        return last_peak_db_q10 + std::min(rise_db_q10, kPeakRiseForMeanRise * mean_rise_db_q10);
    }
    return rise_db_q10 > kOneDbQ10 ? last_peak_db_q10 + (rise_db_q10 >> 1) : peak_db_q10;
}

// ---- Spectrum ----

// Up to 32767, which a loud tone reaches in several bins.
void measure_magnitudes(const int32_t* spectrum, int bins, int exponent, int32_t* magnitudes)
{
    constexpr int32_t kHalfRootQ15 = 23171;
    AudioCommonQuickAmplitude(spectrum, static_cast<uint32_t>(bins), 0, magnitudes);
    for (int k = 0; k < bins; ++k) {
        magnitudes[k] = std::min(shr_round32(magnitudes[k], 16), 32767) * kHalfRootQ15;
    }
    AudioFftVecShift32x32(magnitudes, magnitudes, -(exponent + 2), bins);
    for (int k = 0; k < bins; ++k) {
        magnitudes[k] = std::min(magnitudes[k], 32767);
    }
}

// The middle of five bins around the largest one, if they hold more than their share.
int16_t tone_bin(const int32_t* magnitudes, int bins, int share_q7)
{
    int32_t largest = 0;
    for (int k = kToneMarginBins; k < bins - kToneMarginBins; ++k) {
        largest = std::max(largest, magnitudes[k]);
    }
    if (largest == 0) {
        return kNoTone;
    }
    const auto peak =
        static_cast<int>(std::find(magnitudes + kToneMarginBins, magnitudes + bins, largest) - magnitudes);
    const auto five_around = [magnitudes](int k) { return std::accumulate(magnitudes + k - 2, magnitudes + k + 3, 0); };
    const int32_t below = five_around(peak - 1);
    const int32_t centred = five_around(peak);
    const int32_t above = five_around(peak + 1);
    const int32_t best = std::max({below, centred, above});
    if (best <= mul_shift(std::accumulate(magnitudes, magnitudes + bins, 0), share_q7, 7)) {
        return kNoTone;
    }
    return static_cast<int16_t>(best == centred ? peak : best == below ? peak - 1 : peak + 1);
}

// A tone is reported for one frame beyond its end.
void find_tone(AudioAgcState& s, const int32_t* magnitudes, int bins)
{
    if (s.tuning.toneShareQ7 < 1) {
        s.toneBin = kNoTone;
        return;
    }
    const int16_t bin = tone_bin(magnitudes, bins, s.tuning.toneShareQ7);
    s.toneBin = bin != kNoTone ? bin : s.lastToneBin;
    s.lastToneBin = bin;
}

// ---- Speech ----

// Near the top of the last 200 ms, but one or two loud frames don't count.
int32_t recent_peak_db_q10(AudioAgcState& s)
{
    std::shift_left(std::begin(s.levelHistoryDbQ10), std::end(s.levelHistoryDbQ10), 1);
    s.levelHistoryDbQ10[kLevelHistoryFrames - 1] = s.levelDbQ10;
    int32_t first = kSilenceDbQ10;
    int32_t second = kSilenceDbQ10;
    int32_t third = kSilenceDbQ10;
    for (int i = 0; i < kLevelHistoryFrames - 1; ++i) {
        const int32_t level_db_q10 = s.levelHistoryDbQ10[i];
        third = std::max(third, std::min(second, level_db_q10));
        second = std::max(second, std::min(first, level_db_q10));
        first = std::max(first, level_db_q10);
    }
    return std::max(third, std::min(s.levelDbQ10, second));
}

void estimate_output(AudioAgcState& s)
{
    int32_t output_db_q10 = add32(recent_peak_db_q10(s), s.mainGainDbQ10);
    const int64_t last_db_q10 = s.outputDbQ10 != 0 ? s.outputDbQ10 : s.levelDbQ10;
    if (output_db_q10 < last_db_q10) {
        output_db_q10 = sat32(last_db_q10 + (((output_db_q10 - last_db_q10) * kFallingOutputSmoothingQ10) >> 10));
    }
    // A frame that is itself not too loud doesn't turn the gain down.
    s.outputDbQ10 = add32(s.levelDbQ10, s.mainGainDbQ10) <= target_db_q10(s) ? std::min(output_db_q10, target_db_q10(s))
                                                                             : output_db_q10;
}

bool is_pitched(const AudioAgcState& s, const AudioCommonState& common)
{
    return (s.downlink ? common.dnPitch : common.upPitch).rawPeak > kPitchThresholdsQ15[s.tuning.pitchLeniency];
}

bool comes_from_mouth(const AudioAgcState& s)
{
    return s.twoMicGainSumQ15 >= kMouthGainSumQ15 && s.twoMicLevelRatioQ15 >= kMouthLevelRatioQ15;
}

bool behind_two_mic_reducer(const AudioAgcState& s, const AudioCommonState& common)
{
    return !s.downlink && common.tmnrRan == 1;
}

void note_first_speech(AudioAgcState& s, const AudioCommonState& common)
{
    if (s.firstSpeech == kAwaited && comes_from_mouth(s) && s.outputDbQ10 > kFirstSpeechAboveDbQ10 &&
        is_pitched(s, common)) {
        s.firstSpeech = kHeard;
        s.slowLevelDbQ10 = std::min(s.slowLevelDbQ10, s.levelDbQ10);
    }
}

bool sounds_like_speech(const AudioAgcState& s, const AudioCommonState& common)
{
    if (s.mode != kAudioAgcAdaptive) {
        return s.mode != kAudioAgcNeverSpeech;
    }
    const bool echo = !s.downlink && common.aecDt != 0;
    if (echo || s.outputDbQ10 < s.tuning.speechThresholdDb * kOneDbQ10) {
        return false;
    }
    if (behind_two_mic_reducer(s, common)) {
        return s.levelDbQ10 > s.slowLevelDbQ10 + kOneDbQ10 && comes_from_mouth(s) && common.tmnrOut.friction <= 0;
    }
    return is_pitched(s, common);
}

void decide_on_voice(AudioAgcState& s, const AudioCommonState& common)
{
    s.slowLevelDbQ10 = blend_q31(s.levelDbQ10, s.slowLevelDbQ10, kSlowLevelSmoothingQ31);
    s.twoMicGainSumQ15 = blend_q31(common.tmnrOut.gainSumQ15, s.twoMicGainSumQ15, kTwoMicSmoothingQ31);
    s.twoMicLevelRatioQ15 = blend_q31(common.tmnrOut.levelRatioQ15, s.twoMicLevelRatioQ15, kTwoMicSmoothingQ31);
    if (s.mode == kAudioAgcAdaptive && behind_two_mic_reducer(s, common)) {
        note_first_speech(s, common);
    }
    s.voicedRun = sounds_like_speech(s, common) ? std::min<int8_t>(s.voicedRun + 1, kVoicedRunFrames) : 0;
    s.voice = s.voicedRun == kVoicedRunFrames;
}

}  // namespace

void ZelvoAgcPreProc(AudioAgcState* state, int32_t* spectrum, int32_t* block, int32_t* work)
{
    AudioAgcState& s = *state;
    AudioCommonIfftPro(spectrum, block, s.fftLen, s.exponent + kBlockFractionBits, work);
    ZelvoAgcPostProc(state, block);
    AudioCommonRecoveryFromAddWin32(block + s.frameLen, work, s.reciprocalWindowQ7, s.lookAheadLen);
    s.clicks.nextPeak = sat16(AudioCommonMaxAbs32Vec(work, s.lookAheadLen));

    add_overlap(s, block);
    s.clicks.lastPeak = s.clicks.peak;
    s.clicks.peak = AudioCommonMaxAbs32Vec(block, s.frameLen);
    const int32_t mean_db_q10 = level_or_silence_db_q10(larger_half_mean_q15(block, s.frameLen), 30);
    s.levelDbQ10 =
        believed_peak_db_q10(level_or_silence_db_q10(s.clicks.peak, 15), s.levelDbQ10, mean_db_q10 - s.meanDbQ10);
    s.meanDbQ10 = mean_db_q10;

    if (s.leveller.ruleEnabled == 1) {  // else its gain stays as it is, and nobody reads its meter
        ZelvoAgcVolApply(&s.leveller, block, work);
    }
}

// Harmonics keep their places from one frame to the next, and noise doesn't.
void Zelvo_AGC_GetXcorrCoe(AudioAgcState* state, const int32_t* magnitudes)
{
    AudioAgcState& s = *state;
    const auto quarter = [magnitudes](int j) { return magnitudes[kFirstSlopeBin + j] >> 2; };
    const int32_t mean = (quarter(kSlopes) - quarter(0)) / (kSlopes + 1);  // the slopes' sum over the bins
    int64_t energy = 0;
    int64_t product = 0;
    for (int j = 0; j < kSlopes; ++j) {
        const int32_t slope = quarter(j + 1) - quarter(j) - mean;
        energy += slope * slope;
        product += slope * s.slopes[j];
        s.slopes[j] = static_cast<int16_t>(slope);
    }
    const int32_t root = sqrt64(int64_t{sat32(energy)} * s.slopeEnergy);
    s.slopeEnergy = sat32(energy);

    const int64_t now_q15 = root != 0 ? abs32(divide_q(sat32(product), root, 15)) : 0;
    s.correlationQ15 =
        sat32(s.correlationQ15 + shr_round64(kCorrelationSmoothingQ15 * (now_q15 - s.correlationQ15), 15));
    if (s.voice) {
        s.longTermCorrelationQ15 =
            blend_q31(s.correlationQ15, s.longTermCorrelationQ15, kLongTermCorrelationSmoothingQ31);
    }
}

void AudioAgcVoiceParaCalc(AudioAgcState* state, const AudioCommonState* common, const int32_t* spectrum, int32_t* work)
{
    AudioAgcState& s = *state;
    const int bins = s.tuning.toneShareQ7 >= 1 ? s.fftLen / 2 : kFirstSlopeBin + kSlopes + 1;
    int32_t* const magnitudes = work;
    measure_magnitudes(spectrum, bins, s.exponent, magnitudes);
    find_tone(s, magnitudes, bins);
    Zelvo_AGC_GetXcorrCoe(state, magnitudes);
    s.speechToFloorDbQ11 = s.downlink ? kNoSpeechToFloor : common->fmpWords.speechToFloorQ11;

    estimate_output(s);
    decide_on_voice(s, *common);
    follow_noise(s, *common);
    find_click(s.clicks);
}

// ---- For hosts: nothing in the library calls these ----

constexpr std::array<int16_t, 5> g_ZelvoAgcSubBandFreqPoint = {48, 80, 128, 256, 512};
constexpr std::array<int16_t, 5> g_ZelvoAgcSubBandStep = {1, 2, 4, 4, 8};
constexpr std::array<int16_t, 5> g_ZelvoAgcSubBandNumInZone = {48, 16, 12, 32, 32};

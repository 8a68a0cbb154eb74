// One frame of MMHES, and what it first measures of the microphones.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"
#include "algo/nr_fixed/shared/coherence.h"

using namespace fix;
using namespace mmhes;

namespace {

constexpr int kLowBandWords = 2 * (kMmhesMaxBins + 1);
constexpr int kWordsAt32k = 2 * (2 * kMmhesMaxBins + 1);

// The frame's level.
constexpr int kLevelExponent = 7;
constexpr int32_t kDbPerOctaveQ8 = 771;                 // 3.01
constexpr int16_t kLevelOffsetDbQ8[] = {26868, 27638};  // 105 and 108, by rate flag

// The voice detector.
constexpr int16_t kVoiceHoldFrames = 20;
constexpr int kSlowLevelBins = 128;
constexpr int32_t kSlowLevelOffsetQ16 = qn(0.25, 16);
constexpr int32_t kSpeechLevelKeepQ31 = q31(0.98);
constexpr int32_t kPauseLevelKeepQ31 = q31(0.9);
constexpr int32_t kVoicingKeepQ31 = q31(0.85);
constexpr int kRecentFrames = 8;

struct Scratch {
    int32_t work[kMmhesWorkWords];
    int16_t harmonics[kMmhesMaxBins + 4];
    int16_t gains_q15[kMmhesMaxBins + 4];
    int32_t second_magnitude[kMmhesMaxBins + 2];
    int32_t noisy[kLowBandWords + 2];  // the spectrum that the gains are for
    int32_t noisy_magnitude[kMmhesMaxBins + 2];
    union {  // one after the other
        int32_t third_magnitude[kMmhesMaxBins + 2];
        struct {
            int32_t spectrum[kLowBandWords + 2];
            int32_t magnitude[kMmhesMaxBins];
        } reference;
        struct {
            int32_t prior_q15[kMmhesMaxBins];
            int32_t posterior_q15[kMmhesMaxBins];
        } snr;
    };
};
static_assert(sizeof(Scratch) <= kAudioMmhesScratchBytes);
static_assert(kHarmonicsScratchWords <= kMmhesWorkWords && kSppScratchWords <= kMmhesWorkWords);

void change_exponent(const int32_t* in, int words, int from, int to, int32_t* out)
{
    AudioCommonShr32Vec(in, words, sat16(from - to), out);
}

// The bins' mean power in dB.
int16_t frame_level_db_q8(const AudioMmhesState& state, const int32_t* spectrum, int exponent, int32_t* work)
{
    const int count = state.bins + 1;
    const int count_bits = 30 - headroom32(count);
    change_exponent(spectrum, 2 * count, exponent, kLevelExponent, work);
    int64_t sum = 0;
    for (int k = 0; k < count; ++k) {
        sum = add64(sum, power64(work[2 * k], work[2 * k + 1]) >> count_bits);
    }
    int16_t level_q8 = 0;
    if (sum > 0) {
        const int norm = headroom64(sum);
        const int32_t mean = divide_q(high32(sum << norm), count, count_bits);  // times 2^(32 - norm)
        const int32_t octaves_q15 = (log2_q25(mean) >> 10) + (15 + 32 - norm - (2 * kLevelExponent - 1)) * kOneQ15;
        level_q8 = sat16(scale_q15(kDbPerOctaveQ8, octaves_q15));
    }
    return sub16(level_q8, kLevelOffsetDbQ8[state.rate_flag]);
}

void calibrate(AudioMmhesState* state, int32_t* second, Scratch& s)
{
    if (!state->settings.calibration_on) {
        AudioMmhesMicCalibrationOffline(state, s.second_magnitude, second);
        return;
    }
    AudioMmhesNoiseSegDet(state, state->main_magnitude, s.second_magnitude, s.work);
    AudioMmhesFloorTracking(state, state->main_magnitude, s.second_magnitude);
    AudioMmhesMicCalibration(state, s.harmonics, state->main_magnitude, s.second_magnitude, second, s.work);
}

void estimate_noise(AudioMmhesState* state, const int32_t* main, const int32_t* second, Scratch& s)
{
    // Both ways write `bins` bins; those who come later read one more, or all of 16 kHz.
    std::fill(s.noisy + 2 * state->bins, std::end(s.noisy), 0);
    s.noisy_magnitude[state->bins] = 0;
    if (state->choice.single_handover_frames > 0 || state->choice.method == kMmhesSingle) {
        AudioMmhesSingleChanNoiseEstimation(state, main, s.harmonics, s.noisy, s.noisy_magnitude, s.work);
    } else {
        AudioMmhesDualChanNoiseEstimation(state, main, second, s.harmonics, s.noisy, s.noisy_magnitude,
                                          s.reference.spectrum, s.reference.magnitude, s.work);
    }
}

void make_gains(AudioMmhesState* state, AudioCommonState* common, Scratch& s)
{
    MmhesGains& gains = state->gains;
    const MmhesSettings& settings = state->settings;
    const int16_t pause = AudioCommonSpp(gains.pause_noise, gains.pause_peaks, gains.pause_counters, state->frames,
                                         s.noisy_magnitude, gains.noise, s.work);
    common->exchangeWords.noiseFlag = pause;
    AudioMmhesDda(state, s.noisy_magnitude, gains.noise, s.snr.prior_q15, s.snr.posterior_q15, s.snr.posterior_q15,
                  s.gains_q15, pause, s.work);
    AudioCommonTcs(common, state->bins, 0, settings.pitch_peak_q16, 0, 0, gains.removed, nullptr, nullptr,
                   gains.cepstra_q16, settings.rule_weight_q15, settings.gain_floor_q15, s.noisy_magnitude, gains.noise,
                   s.snr.prior_q15, s.snr.posterior_q15, s.gains_q15, s.work, 1);
    AudioMmhesGainReCalc(state, s.noisy_magnitude, s.gains_q15, s.work);
}

// A canceller that has gone wrong must not add anything.
void limit_to_main(int32_t* noisy, const int32_t* main, int bins)
{
    for (int i = 0; i < 2 * bins; i += 2) {
        const bool louder = larger_part(noisy + i) > larger_part(main + i);
        noisy[i] = louder ? main[i] : noisy[i];
        noisy[i + 1] = louder ? main[i + 1] : noisy[i + 1];
    }
}

void apply_gains(AudioMmhesState* state, AudioCommonState* common, int32_t* spectrum, const Scratch& s)
{
    AudioCommonCalcNrSpec(state->settings.gain_floor_q15, state->gains.removed, 0, state->voice.voicing_q15,
                          &state->upper.allowed_level, spectrum, spectrum, s.noisy_magnitude,
                          state->gains.previous_speech, nullptr, nullptr, s.gains_q15, state->bins, common->rateIndex,
                          1);
    std::copy_n(spectrum, kLowBandWords, common->nrOut);
    common->nrOutExp = kMmhesExponent;
}

}  // namespace

namespace mmhes {

int16_t track_harmonics(AudioMmhesState& state, bool main, const int32_t* magnitude, int16_t* harmonics, int32_t* work)
{
    MmhesVoice& voice = state.voice;
    return AudioCommonHarmonicsTracking(
        state.bins, 0, &voice.voicing_q15, &voice.peak_q15, state.settings.voicing_threshold_q15,
        state.settings.harmonic_contrast_q8, &voice.upper_flagged, &state.rate_flag,
        main ? voice.evidence_q31 : state.wind.second_evidence_q31, nullptr, magnitude, harmonics, main ? 1 : 0, work);
}

int16_t note_voiced(MmhesVoice& voice, bool voiced)
{
    voice.voiced_ring[voice.ring_index] = voiced ? 1 : 0;
    int sum = 0;
    for (int age = 0; age < kRecentFrames; ++age) {
        sum += voice.voiced_ring[(voice.ring_index + kMmhesVoicedRing - age) % kMmhesVoicedRing];
    }
    voice.ring_index = static_cast<int16_t>((voice.ring_index + 1) % kMmhesVoicedRing);
    return static_cast<int16_t>(sum);
}

}  // namespace mmhes

void AudioMmhesGetMicData(AudioMmhesState* state, AudioCommonState* common, int32_t* main, int32_t* second,
                          int32_t* third, int32_t* main_magnitude, int32_t* second_magnitude, int32_t* third_magnitude,
                          int32_t* work)
{
    AudioCommonMicSlot* const mic = common->mic;
    state->voice.previous_level_db_q8 = state->voice.level_db_q8;
    state->voice.level_db_q8 = frame_level_db_q8(*state, main, mic[0].exponent, work);

    const int count = state->bins + 1;
    const int words = common->rateIndex == kRateIndex32k ? kWordsAt32k : 2 * count;
    change_exponent(main, words, mic[0].exponent, kMmhesExponent, main);
    change_exponent(second, words, mic[1].exponent, kMmhesExponent, second);
    AudioCommonQuickAmplitude(main, count, 0, main_magnitude);
    AudioCommonQuickAmplitude(second, count, 0, second_magnitude);
    if (state->settings.third_slot_on) {
        change_exponent(third, 2 * count, mic[2].exponent, kMmhesExponent, third);
        AudioCommonQuickAmplitude(third, count, 0, third_magnitude);
    } else {
        std::copy_n(main, 2 * count, third);
    }
    mic[0].exponent = mic[1].exponent = mic[2].exponent = kMmhesExponent;
}

int16_t AudioMmhesFrameVad(AudioMmhesState* state, const int16_t* harmonics, const int32_t* magnitude)
{
    MmhesVoice& voice = state->voice;
    const int16_t harmonic_bins = state->frames > 1 ? flagged(harmonics, state->bins) : int16_t{0};
    const bool voiced = harmonic_bins > 0 || voice.voicing_q15 > kMmhesVoicedQ15;
    count_by(voice.hold_frames, voiced ? kVoiceHoldFrames : -1, kVoiceHoldFrames);

    const int32_t decades_q11 = AudioCommonLlog10(sum32(magnitude, 1, kSlowLevelBins), kMmhesExponent);
    voice.slow_level_q16 = blend_q31(voice.slow_level_q16, decades_q11 * qn(10, 5) + kSlowLevelOffsetQ16,
                                     voice.hold_frames > 0 ? kSpeechLevelKeepQ31 : kPauseLevelKeepQ31);
    voice.slow_voicing_q15 = blend_q31(voice.slow_voicing_q15, voice.voicing_q15, kVoicingKeepQ31);
    return harmonic_bins;
}

void AudioMmhesSingleChanNoiseEstimation(AudioMmhesState* state, const int32_t* main, const int16_t* harmonics,
                                         int32_t* noisy, int32_t* noisy_magnitude, int32_t* work)
{
    AudioMmhesHendrixNoiseEst(state, state->main_magnitude, harmonics, 1, state->frames, work);
    std::copy_n(state->estimator.noise, state->bins, state->gains.noise);
    std::copy_n(state->main_magnitude, state->bins, noisy_magnitude);
    std::copy_n(main, 2 * state->bins, noisy);
    AudioMmhesHsnr(state, noisy_magnitude, work);
}

void AudioMmhesDualChanNoiseEstimation(AudioMmhesState* state, const int32_t* main, const int32_t* second,
                                       const int16_t* harmonics, int32_t* noisy, int32_t* noisy_magnitude,
                                       int32_t* reference, int32_t* reference_magnitude, int32_t* work)
{
    AudioMmhesFbss(state, main, second, nullptr, nullptr, nullptr, noisy, reference, noisy_magnitude,
                   reference_magnitude, harmonics, harmonics, 0, 0, 1, work);
    AudioMmhesHendrixNoiseEst(state, noisy_magnitude, harmonics, 0, state->frames, work);
    AudioMmhesZSpecCompensation(state, harmonics, state->main_magnitude, state->estimator.noise, reference_magnitude,
                                work);
    AudioMmhesBias(state, noisy_magnitude, reference_magnitude, state->estimator.gain_q15, harmonics, work);
    AudioMmhesHsnr(state, noisy_magnitude, work);
}

void AudioMmhesProcess(AudioMmhesState* state, AudioCommonState* common, AudioMaintainTrace* /*trace*/, void* scratch)
{
    Scratch& s = *static_cast<Scratch*>(scratch);
    MmhesWind& wind = state->wind;
    int32_t* const main = common->mic[0].spectrum;
    int32_t* const second = common->mic[1].spectrum;
    int32_t* const main_magnitude = state->main_magnitude;
    const bool with_wind = state->settings.wind_on && state->modes.mode != kMmhesQuiet;

    state->frames = add32(state->frames, 1);
    AudioMmhesGetMicData(state, common, main, second, common->mic[2].spectrum, main_magnitude, s.second_magnitude,
                         s.third_magnitude, s.work);
    AudioTmnrCalcCoherence(main, second, wind.main_power, wind.second_power, wind.cross_power, wind.coherence_q15,
                           kWindBins);
    if (with_wind) {
        int16_t pitch;
        AudioMmhesWnrDet(state, common, main, second, main_magnitude, s.second_magnitude, s.harmonics, &pitch, 0,
                         s.work);
    } else {
        track_harmonics(*state, true, main_magnitude, s.harmonics, s.work);
    }
    state->voice.harmonic_bins = AudioMmhesFrameVad(state, s.harmonics, main_magnitude);
    calibrate(state, second, s);
    if (with_wind) {
        AudioMmhesWnrPro(state, common, main, second, main_magnitude, s.second_magnitude, s.harmonics, 0, s.work);
    }

    AudioMmhesNsMethodChg(state, s.harmonics, main_magnitude, s.second_magnitude);
    estimate_noise(state, main, second, s);  // also chooses the mode
    make_gains(state, common, s);

    const bool quiet = state->modes.mode == kMmhesQuiet;
    limit_to_main(s.noisy, main, state->bins);
    apply_gains(state, common, quiet ? main : s.noisy, s);
    if (common->rateIndex == kRateIndex32k) {
        AudioMmhesNoiseReduceHighBand(state, common, s.gains_q15, s.work);
    }
    common->fmpWork.singleMicMode = quiet ? 1 : 0;
}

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
// Room for the real and imaginary parts of twice the bins and the one at the top.
constexpr int kWordsAt32k = 2 * (2 * kMmhesMaxBins + 1);

// The frame's level.
constexpr int kLevelExponent = 7;
constexpr int32_t kDbPerOctaveQ8 = 771;  // 3.01

// The voice detector.
constexpr int16_t kVoiceHoldFrames = 20;
constexpr int32_t kSlowLevelOffsetQ16 = qn(0.25, 16);
constexpr int32_t kSpeechLevelKeepQ31 = q31(0.98);
constexpr int32_t kPauseLevelKeepQ31 = q31(0.9);
constexpr int32_t kVoicingKeepQ31 = q31(0.85);

// Working memory for one frame, laid over the caller's buffer. The members of the union share
// their words: the reference spectrum is lost as soon as the prior and posterior ratios are
// written.
struct Scratch {
    int32_t work[kMmhesWorkWords];
    int16_t harmonics[kMmhesMaxBins + 4];
    int16_t gainsQ15[kMmhesMaxBins + 4];
    int32_t secondMagnitude[kMmhesMaxBins + 2];
    int32_t noisy[kLowBandWords + 2];  // the spectrum that the gains are for
    int32_t noisyMagnitude[kMmhesMaxBins + 2];
    union {  // one after the other
        int32_t thirdMagnitude[kMmhesMaxBins + 2];
        struct {
            int32_t spectrum[kLowBandWords + 2];
            int32_t magnitude[kMmhesMaxBins];
        } reference;
        struct {
            int32_t priorQ15[kMmhesMaxBins];
            int32_t posteriorQ15[kMmhesMaxBins];
        } snr;
    };
};
// The buffer arrives as a bare pointer, so its size is held against the published constant here.
static_assert(sizeof(Scratch) <= kAudioMmhesScratchBytes);
static_assert(kHarmonicsScratchWords <= kMmhesWorkWords && kSppScratchWords <= kMmhesWorkWords);

// A negative difference asks for a shift the other way. Input and output may be the same array, as
// they are for the microphones' spectra.
void change_exponent(const int32_t* in, int words, int from, int to, int32_t* out)
{
    AudioCommonShr32Vec(in, words, sat16(from - to), out);
}

// The bins' mean power in dB.
int16_t frame_level_db_q8(const AudioMmhesState& state, const int32_t* spectrum, int exponent, int32_t* work)
{
    const int count = state.bins + 1;
    // The whole part of log2 of the count, 7 for 129. Taking that many bits off each power keeps
    // the sum about as large as one power.
    const int count_bits = 30 - headroom32(count);
    change_exponent(spectrum, 2 * count, exponent, kLevelExponent, work);
    int64_t sum = 0;
    for (int k = 0; k < count; ++k) {
        sum = add64(sum, power64(work[2 * k], work[2 * k + 1]) >> count_bits);
    }
    int16_t level_q8 = 0;
    // Zero has no logarithm, so for silence the level stays 0 until the full scale is taken off.
    if (sum > 0) {
        const int norm = headroom64(sum);
        // The division makes up for the shift having been a power of two: for 129 bins it removes
        // the remaining factor of 129/128.
        const int32_t mean = divide_q(high32(sum << norm), count, count_bits);  // times 2^(32 - norm)
        const int32_t octaves_q15 = (log2_q25(mean) >> 10) + (15 + 32 - norm - (2 * kLevelExponent - 1)) * kOneQ15;
        // Each doubling of the power adds 3.01 dB, so ten octaves come to 7710 in Q8, or about
        // 30.1 dB.
        level_q8 = sat16(scale_q15(kDbPerOctaveQ8, octaves_q15));
    }
    return sub16(level_q8, full_scale_db_q8(state.rateFlag == 1));
}

// The detector and the floors come before the calibration, which reads their results and then
// scales the second magnitude in place. With calibration off the stored gains are applied and
// nothing is learned.
void calibrate(AudioMmhesState* state, int32_t* second, Scratch& s)
{
    if (!state->settings.calibrationOn) {
        AudioMmhesMicCalibrationOffline(state, s.secondMagnitude, second);
        return;
    }
    AudioMmhesNoiseSegDet(state, state->mainMagnitude, s.secondMagnitude, s.work);
    AudioMmhesFloorTracking(state, state->mainMagnitude, s.secondMagnitude);
    AudioMmhesMicCalibration(state, s.harmonics, state->mainMagnitude, s.secondMagnitude, second, s.work);
}

void estimate_noise(AudioMmhesState* state, const int32_t* main, const int32_t* second, Scratch& s)
{
    // Both ways write `bins` bins; those who come later read one more, or all of 16 kHz.
    std::fill(s.noisy + 2 * state->bins, std::end(s.noisy), 0);
    s.noisyMagnitude[state->bins] = 0;
    // During a handover the single way is taken whatever the method says, and the second
    // microphone isn't passed on.
    if (state->choice.singleHandoverFrames > 0 || state->choice.method == kMmhesSingle) {
        AudioMmhesSingleChanNoiseEstimation(state, main, s.harmonics, s.noisy, s.noisyMagnitude, s.work);
    } else {
        AudioMmhesDualChanNoiseEstimation(state, main, second, s.harmonics, s.noisy, s.noisyMagnitude,
                                          s.reference.spectrum, s.reference.magnitude, s.work);
    }
}

// Finds the pause flag, the first gains, their cepstral smoothing and the final levelling, in that
// order, each step working on what the one before it left.
void make_gains(AudioMmhesState* state, AudioCommonState* common, Scratch& s)
{
    MmhesGains& gains = state->gains;
    const MmhesSettings& settings = state->settings;
    const int16_t pause = AudioCommonSpp(gains.pauseNoise, gains.pausePeaks, gains.pauseCounters, state->frames,
                                         s.noisyMagnitude, gains.noise, s.work);
    common->exchangeWords.noiseFlag = pause;
    // Ratio and posterior share one array. That works because the ratios are squared bin by bin
    // after the division and aren't read again.
    AudioMmhesDda(state, s.noisyMagnitude, gains.noise, s.snr.priorQ15, s.snr.posteriorQ15, s.snr.posteriorQ15,
                  s.gainsQ15, pause, s.work);
    AudioCommonTcs(common, state->bins, /*scratch_offset=*/0, settings.pitchPeakQ16, /*judge_on=*/0, /*snr_class=*/0,
                   gains.removed, nullptr, nullptr, gains.cepstraQ16, settings.ruleWeightQ15, settings.gainFloorQ15,
                   s.noisyMagnitude, gains.noise, s.snr.priorQ15, s.snr.posteriorQ15, s.gainsQ15, s.work,
                   /*full_band_only=*/1);
    AudioMmhesGainReCalc(state, s.noisyMagnitude, s.gainsQ15, s.work);
}

// A canceller that has gone wrong must not add anything.
void limit_to_main(int32_t* noisy, const int32_t* main, int bins)
{
    // The larger of the two parts stands for the size of a bin. When the main one is smaller, both
    // of its parts are taken, so that the bin keeps a phase that belongs to it.
    for (int i = 0; i < 2 * bins; i += 2) {
        const bool louder = larger_part(noisy + i) > larger_part(main + i);
        noisy[i] = louder ? main[i] : noisy[i];
        noisy[i + 1] = louder ? main[i + 1] : noisy[i + 1];
    }
}

void apply_gains(AudioMmhesState* state, AudioCommonState* common, int32_t* spectrum, const Scratch& s)
{
    AudioCommonCalcNrSpec(state->settings.gainFloorQ15, state->gains.removed, /*features=*/0, state->voice.voicingQ15,
                          &state->upper.allowedLevel, spectrum, spectrum, s.noisyMagnitude, state->gains.previousSpeech,
                          nullptr, nullptr, s.gainsQ15, state->bins, common->rateIndex, /*plain=*/1);
    // The full low band is copied at either rate, so the spectrum must be filled to kLowBandWords.
    // That is why the noisy one is cleared beyond its last bin.
    std::copy_n(spectrum, kLowBandWords, common->nrOut);
    common->nrOutExp = kMmhesExponent;
}

}  // namespace

namespace mmhes {

// Each microphone has evidence of its own, so that following the second doesn't disturb what was
// gathered for the main one. The voicing and peak fields handed over are the same for both.
int16_t track_harmonics(AudioMmhesState& state, bool main, const int32_t* magnitude, int16_t* harmonics, int32_t* work)
{
    MmhesVoice& voice = state.voice;
    return AudioCommonHarmonicsTracking(
        state.bins, /*scratch_offset=*/0, &voice.voicingQ15, &voice.peakQ15, state.settings.voicingThresholdQ15,
        state.settings.harmonicContrastQ8, &voice.upperFlagged, &state.rateFlag,
        main ? voice.evidenceQ31 : state.wind.secondEvidenceQ31, nullptr, magnitude, harmonics, main ? 1 : 0, work);
}

}  // namespace mmhes

void AudioMmhesGetMicData(AudioMmhesState* state, AudioCommonState* common, int32_t* main, int32_t* second,
                          int32_t* third, int32_t* main_magnitude, int32_t* second_magnitude, int32_t* third_magnitude,
                          int32_t* work)
{
    AudioCommonMicSlot* const mic = common->mic;
    // The old level has to be saved before the next line replaces it.
    state->voice.previousLevelDbQ8 = state->voice.levelDbQ8;
    // Measured while the spectrum still has the exponent it came with, since the slot's exponent
    // is what the level is worked out from.
    state->voice.levelDbQ8 = frame_level_db_q8(*state, main, mic[0].exponent, work);

    const int count = state->bins + 1;
    // A slot has one exponent for its whole spectrum, so at 32 kHz the upper half must be shifted
    // along with the lower.
    const int words = common->rateIndex == kRateIndex32k ? kWordsAt32k : 2 * count;
    change_exponent(main, words, mic[0].exponent, kMmhesExponent, main);
    change_exponent(second, words, mic[1].exponent, kMmhesExponent, second);
    AudioCommonQuickAmplitude(main, count, 0, main_magnitude);
    AudioCommonQuickAmplitude(second, count, 0, second_magnitude);
    if (state->settings.thirdSlotOn) {
        change_exponent(third, 2 * count, mic[2].exponent, kMmhesExponent, third);
        AudioCommonQuickAmplitude(third, count, 0, third_magnitude);
    } else {
        // Without a third slot its spectrum becomes a copy of the main one, already at the common
        // exponent, and third_magnitude isn't written.
        std::copy_n(main, 2 * count, third);
    }
    mic[0].exponent = mic[1].exponent = mic[2].exponent = kMmhesExponent;
}

int16_t AudioMmhesFrameVad(AudioMmhesState* state, const int16_t* harmonics, const int32_t* magnitude)
{
    MmhesVoice& voice = state->voice;
    // In the first frame the flags are not counted, so voice can then be found by the voicing
    // value alone.
    const int16_t harmonic_bins = state->frames > 1 ? count_flags(harmonics, 0, state->bins) : int16_t{0};
    const bool voiced = harmonic_bins > 0 || voice.voicingQ15 > kMmhesVoicedQ15;
    // A voiced frame fills the hold to 20, and each unvoiced one takes one away, which bridges
    // short gaps between voiced sounds.
    count_by(voice.holdFrames, voiced ? kVoiceHoldFrames : -1, kVoiceHoldFrames);

    const int32_t decades_q11 = AudioCommonLlog10(sum32(magnitude, 1, kBinAt4kHz), kMmhesExponent);
    // Q11 times 10 in Q5 gives Q16: three decades are 6144, times 320 is 1966080, or 30.0. The
    // level moves more slowly while the hold lasts.
    voice.slowLevelQ16 = blend_q31(voice.slowLevelQ16, decades_q11 * qn(10, 5) + kSlowLevelOffsetQ16,
                                   voice.holdFrames > 0 ? kSpeechLevelKeepQ31 : kPauseLevelKeepQ31);
    voice.slowVoicingQ15 = blend_q31(voice.slowVoicingQ15, voice.voicingQ15, kVoicingKeepQ31);
    return harmonic_bins;
}

// The main microphone itself serves as the noisy signal, and the noise estimated from it goes
// straight to the gains.
void AudioMmhesSingleChanNoiseEstimation(AudioMmhesState* state, const int32_t* main, const int16_t* harmonics,
                                         int32_t* noisy, int32_t* noisy_magnitude, int32_t* work)
{
    AudioMmhesHendrixNoiseEst(state, state->mainMagnitude, harmonics, /*single=*/1, state->frames, work);
    std::copy_n(state->estimator.noise, state->bins, state->gains.noise);
    std::copy_n(state->mainMagnitude, state->bins, noisy_magnitude);
    std::copy_n(main, 2 * state->bins, noisy);
    AudioMmhesHsnr(state, noisy_magnitude, work);
}

void AudioMmhesDualChanNoiseEstimation(AudioMmhesState* state, const int32_t* main, const int32_t* second,
                                       const int16_t* harmonics, int32_t* noisy, int32_t* noisy_magnitude,
                                       int32_t* reference, int32_t* reference_magnitude, int32_t* work)
{
    // This has to come first: the noisy and reference magnitudes that the following steps work
    // from are filled here.
    AudioMmhesFbss(state, main, second, nullptr, nullptr, nullptr, noisy, reference, noisy_magnitude,
                   reference_magnitude, harmonics, harmonics, 0, 0, 1, work);
    AudioMmhesHendrixNoiseEst(state, noisy_magnitude, harmonics, /*single=*/0, state->frames, work);
    AudioMmhesZSpecCompensation(state, harmonics, state->mainMagnitude, state->estimator.noise, reference_magnitude,
                                work);
    AudioMmhesBias(state, noisy_magnitude, reference_magnitude, state->estimator.gainQ15, harmonics, work);
    AudioMmhesHsnr(state, noisy_magnitude, work);
}

// Runs the frame from the microphones' spectra to the reduced one in nrOut. The scratch must be
// aligned for 32-bit words and hold at least kAudioMmhesScratchBytes.
void AudioMmhesProcess(AudioMmhesState* state, AudioCommonState* common, AudioMaintainTrace* /*trace*/, void* scratch)
{
    Scratch& s = *static_cast<Scratch*>(scratch);
    MmhesWind& wind = state->wind;
    int32_t* const main = common->mic[0].spectrum;
    int32_t* const second = common->mic[1].spectrum;
    int32_t* const main_magnitude = state->mainMagnitude;
    // Taken from the mode left by the frame before and kept, so that wind detection and wind
    // processing run both or not at all, even though the mode may change further down.
    const bool with_wind = state->settings.windOn && state->modes.mode != kMmhesQuiet;

    // Counted before anything else, because the start-up branches look for a count of 1.
    count_up(state->frames);
    AudioMmhesGetMicData(state, common, main, second, common->mic[2].spectrum, main_magnitude, s.secondMagnitude,
                         s.thirdMagnitude, s.work);
    AudioTmnrCalcCoherence(main, second, wind.mainPower, wind.secondPower, wind.crossPower, wind.coherenceQ15,
                           kWindBins);
    if (with_wind) {
        int16_t pitch;
        AudioMmhesWnrDet(state, common, main, second, main_magnitude, s.secondMagnitude, s.harmonics, &pitch, 0,
                         s.work);
    } else {
        track_harmonics(*state, /*main=*/true, main_magnitude, s.harmonics, s.work);
    }
    // The calibration below reads the harmonic count and the slow voicing, so they must be this
    // frame's by then.
    state->voice.harmonicBins = AudioMmhesFrameVad(state, s.harmonics, main_magnitude);
    calibrate(state, second, s);
    if (with_wind) {
        // Runs on the second microphone after it has been levelled, unlike the detection above.
        AudioMmhesWnrPro(state, common, main, second, main_magnitude, s.secondMagnitude, s.harmonics, 0, s.work);
    }

    AudioMmhesNsMethodChg(state, s.harmonics, main_magnitude, s.secondMagnitude);
    estimate_noise(state, main, second, s);  // also chooses the mode
    make_gains(state, common, s);

    // The mode is read again here, since the noise estimation may have changed it.
    const bool quiet = state->modes.mode == kMmhesQuiet;
    limit_to_main(s.noisy, main, state->bins);
    // In the quiet mode the gains go onto the main spectrum itself and the canceller's output is
    // left aside.
    apply_gains(state, common, quiet ? main : s.noisy, s);
    if (common->rateIndex == kRateIndex32k) {
        // Follows the low band because it takes that band's finished gains.
        AudioMmhesNoiseReduceHighBand(state, common, s.gainsQ15, s.work);
    }
    common->fmpWork.singleMicMode = quiet ? 1 : 0;
}

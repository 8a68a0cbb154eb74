// One frame of TMNR: compare the microphones, find the talker's bins, cancel, estimate
// the noise that is left, choose the gains, apply them. Several stages read what the last
// frame left, so their order is part of the sound.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

constexpr int16_t kSceneNearQ15 = 11468;  // 6.3 dB
constexpr int kSubbandExponent = 5;       // one less than the magnitudes': the high-pass has halved them

// The sum runs over this fixed number of bins at either rate. With gains of at most 32767 it stays
// below four million, far inside a word.
constexpr int kGainSumBins = 120;  // up to 3.75 kHz
constexpr int kFirstMeanGainBin = 3;
constexpr int32_t kLowGainFrames = 50;
constexpr int kFirstClosedNarrowBin = 10;  // 310 Hz
constexpr int kFirstClosedWideBin = 20;    // 620 Hz
// The smallest gain above zero, about -90 dB.
constexpr int16_t kBurstGainQ15 = 1;

// The smallest scratch that the chain may give has no room for these beside the stages' work.
struct Frame {
    // One frame's view of the state and the stages' results. The arrays start from zero on each
    // frame, so a stage that is skipped leaves zeros, not the last frame's values.
    AudioTmnrState& state;
    AudioCommonState& common;
    int32_t* work;
    int32_t* main;
    int32_t* second;
    int32_t* third;

    bool dual = false;  // both microphones are of use
    int16_t sineQ15 = 0;
    int16_t pitch = 0;

    int32_t mainMagnitudes[kTmnrBinWords] = {};
    int32_t secondMagnitudes[kTmnrBinWords] = {};
    int16_t harmonics[kTmnrBinWords] = {};
    int16_t near[kTmnrBinWords] = {};
    int16_t speech[kTmnrBinWords] = {};
    int16_t replaced[kWindBins] = {};

    int32_t spectrum[kTmnrSpectrumWords] = {};  // what the gains are applied to
    int32_t magnitudes[kTmnrBinWords] = {};
    int32_t referenceMagnitudes[kTmnrBinWords] = {};
    int32_t ratioQ15[kTmnrBinWords] = {};  // magnitude over noise
    int16_t gainsQ15[kTmnrBinWords] = {};

    bool has(AudioTmnrFeatureFlags feature) const { return tmnr_has(state, feature); }
    // False until compare_microphones has set `dual`. The wind flag is read anew at each call, so
    // the answer may differ before and after the wind stage.
    bool filters_run() const { return dual && state.wind.active == 0; }
};

// Works on a copy of the settings, so a feature that is off for this frame comes back by itself
// once its reason is gone.
uint16_t features_of_frame(const AudioTmnrState& state, const AudioCommonState& common)
{
    uint16_t off = 0;
    // The SNR class is still the last frame's here, as TMNR_SNRJudge runs later in the frame.
    if (state.judge.snrClass > kTmnrSnrHigh) {
        off |= kTmnrFullReference;
    }
    if (common.param.micNum < 3) {  // nobody has filled its spectrum
        off |= kTmnrThirdMic;
    }
    return static_cast<uint16_t>(state.settings.features & ~off);
}

// ---- Comparing the microphones ----

bool two_microphones_work(const Frame& f)
{
    const AudioCommonState& common = f.common;
    // A third microphone that is free by both tests makes up for a blocked one among the first
    // two. Of those, only the first test is asked.
    const bool third_helps = f.has(kTmnrThirdMic) && common.micBlockedA[2] == 0 && common.micBlockedB[2] == 0;
    return (common.micBlockedA[0] == 0 && common.micBlockedA[1] == 0) || third_helps;
}

void compare_microphones(Frame& f)
{
    AudioTmnrState& state = f.state;
    if (f.has(kTmnrBeam)) {
        f.sineQ15 = TMNR_CalITD(&state, &f.common, state.direction.binSinesQ15, f.work);
    }
    int32_t third_magnitudes[kTmnrBinWords];
    // Brings the spectra to one scale, so the level differences and the coherence below have to
    // come after it.
    TMNR_GetMicData(&state, &f.common, f.main, f.second, f.third, f.mainMagnitudes, f.secondMagnitudes,
                    third_magnitudes, f.work);
    TMNR_CalcMagILD(&state, &f.common, nullptr, nullptr, nullptr, f.mainMagnitudes, f.secondMagnitudes,
                    third_magnitudes, state.perBin.differenceQ15, f.work);
    // Must be set before filters_run is asked.
    f.dual = two_microphones_work(f);
    // On frames where the filters stand still, the reliability keeps its last value.
    if (f.filters_run()) {
        TMNR_CalcILDReliability(&state, f.mainMagnitudes, f.secondMagnitudes);
    }
    AudioTmnrCalcCoherence(f.main, f.second, state.perBin.mainPower, state.perBin.secondPower, state.perBin.crossPower,
                           state.perBin.coherenceQ15, state.bins);
}

// ---- Finding the talker ----

void find_harmonics_and_wind(Frame& f)
{
    AudioTmnrState& state = f.state;
    // Without two useful microphones there is nothing to tell wind by, so the main microphone's
    // pitch is tracked alone and `replaced` stays zero.
    if (f.has(kTmnrWind) && state.level.bypass == 0 && f.dual) {
        int16_t second_harmonics[kTmnrBinWords];
        TMNR_WNR_Process(&state, &f.common, f.main, f.second, f.mainMagnitudes, f.secondMagnitudes, f.harmonics,
                         &f.pitch, f.replaced, state.perBin.burst, second_harmonics, f.work);
    } else {
        f.pitch = tmnr_track_pitch(state, 0, f.mainMagnitudes, f.harmonics, f.work);
    }
    if (f.has(kTmnrFriction)) {
        TMNR_DetMicFriction(&state, f.mainMagnitudes, f.secondMagnitudes, f.harmonics, f.common.refActive);
    }
}

void find_talker_bins(Frame& f)
{
    AudioTmnrState& state = f.state;
    const int16_t* const difference_q15 = state.perBin.differenceQ15;
    AudioTmnrCalcIldVad(&state, difference_q15, f.near, nullptr);
    // In this scene nearness alone decides: the tracked harmonics are overwritten by the near
    // flags, reduced to 0 or 1.
    if (f.has(kTmnrSceneRules) && state.sceneClass == kTmnrClass1) {
        std::transform(f.near, f.near + state.bins, f.harmonics, [](int16_t near) { return near != 0; });
    }
    // Made before the beam is asked, so `speech` still holds bins that the beam then takes out of
    // `harmonics`.
    TMNR_CombineIldHar(&state, f.near, f.harmonics, difference_q15, f.speech);

    if (f.has(kTmnrBeam)) {
        const int16_t in_beam = TMNR_BFVad(&state, nullptr, nullptr, f.sineQ15, state.direction.inBeam);
        f.common.fmpWork.beamVad = static_cast<int8_t>(in_beam);
        TMNR_VADCombine(&state, &f.common, f.harmonics, state.direction.inBeam, difference_q15, f.near, in_beam);
    }
    // Comes last because it replaces all that was found above, the beam's decision in `harmonics`
    // included. The beam's flag for the frame has been passed on all the same.
    if (tmnr_goes_by_level(state)) {
        std::transform(difference_q15, difference_q15 + state.bins, f.harmonics,
                       [](int16_t difference) { return difference > kSceneNearQ15; });
    }
}

// ---- Noise ----

void cancel_noise(Frame& f)
{
    AudioTmnrState& state = f.state;
    // With the filters at rest the main spectrum goes on unchanged, and the second microphone's
    // magnitudes stand in for the reference.
    if (!f.filters_run()) {
        std::copy_n(f.main, state.fftLength + 2, f.spectrum);
        std::ranges::copy(f.mainMagnitudes, f.magnitudes);
        std::ranges::copy(f.secondMagnitudes, f.referenceMagnitudes);
        return;
    }
    int32_t reference[kTmnrSpectrumWords];
    TMNR_FBSS(&state, f.main, f.second, f.third, nullptr, f.secondMagnitudes, f.spectrum, reference, f.magnitudes,
              f.referenceMagnitudes, f.harmonics, f.speech, f.pitch, state.level.ratioQ15, f.common.refActive, f.work);
    if (f.has(kTmnrReferenceEchoFilter)) {
        TMNR_SecMicEcKlmProc(&state, reference, f.common.farSpec, f.work);
        // The magnitudes from TMNR_FBSS belong to the reference before the echo filter, so they
        // are measured again. The bin after the last keeps the zero that TMNR_FBSS gave it.
        AudioCommonQuickAmplitude(reference, static_cast<uint32_t>(state.bins), 0, f.referenceMagnitudes);
    }
}

// Wind at the second microphone alone is no noise of the main one's, and the filter has only brought it in.
void discount_wind_in_reference(Frame& f)
{
    const AudioTmnrState& state = f.state;
    for (int k = 0; k < kWindBins; ++k) {
        // Goes on only where there is wind at the second microphone and not at the main one, and
        // the two are hardly coherent. In other bins the reference still tells something about the
        // noise.
        if (state.wind.main.bins[k] != 0 || state.wind.second.bins[k] == 0 ||
            state.perBin.coherenceQ15[k] >= kLeastCoherentQ15) {
            continue;
        }
        // The slow estimate takes the place of the one made with the reference. This runs after
        // TMNR_Bias, so it is what the gain stages read.
        state.perBin.noise[k] = state.perBin.slowNoise[k];
        // Where filtering has made the bin larger, the main microphone's own real and imaginary
        // parts are put back.
        if (f.mainMagnitudes[k] < f.magnitudes[k]) {
            std::copy_n(f.main + 2 * k, 2, f.spectrum + 2 * k);
        }
    }
}

void estimate_noise(Frame& f)
{
    AudioTmnrState& state = f.state;
    if (f.has(kTmnrLowHarmonics)) {
        TMNR_BGNC(&state, f.referenceMagnitudes);
    }
    TMNR_HendrixNoiseEst(&state, f.magnitudes, f.harmonics, f.replaced, state.noise.lowLevelHalfDb, state.frames,
                         f.work);
    if (!f.filters_run()) {
        // A right shift by -1 doubles: without a usable reference, the noise is taken as twice the
        // slow estimate.
        AudioCommonShr32Vec(state.perBin.slowNoise, state.bins, -1, state.perBin.noise);
        return;
    }
    TMNR_Bias(&state, nullptr, f.referenceMagnitudes, state.perBin.differenceQ15, f.near, f.work);
    if (state.pitch.voicingQ15 > kTmnrVoicedQ15) {
        discount_wind_in_reference(f);
    }
}

// For the AGC, for each speaker's noise-adaptive volume, and for the SNR class.
void measure_noise(Frame& f)
{
    AudioTmnrState& state = f.state;
    AudioCommonCalcSpecDb(&state.noise.levelDbQ15, state.frames, state.perBin.noise, 1);
    // Both speakers get their levels from the same residual, for it is the same noise around the
    // listener.
    const int speakers = f.common.param.stereoEnable == 1 ? 2 : 1;
    for (int speaker = 0; speaker < speakers; ++speaker) {
        AudioCommonSubbandRms(state.perBin.residual, f.common.rateIndex, kSubbandNoiseBins, kSubbandExponent,
                              &f.common.subbandRms[speaker], f.work);
    }
    if (f.has(kTmnrSnrJudge)) {
        // The first frame has no earlier residual to judge by, so the noise estimate serves. The
        // subband levels above have been taken before that.
        if (state.frames == 1) {
            std::copy_n(state.perBin.noise, kTmnrNarrowBins, state.perBin.residual);
        }
        // The class found here steers this frame's AudioCommonTcs, but the features and the beam
        // decision only in the next frame.
        TMNR_SNRJudge(&state, &f.common, f.magnitudes, state.perBin.residual, f.harmonics, state.perBin.differenceQ15);
    }
}

// ---- Gains ----

void choose_gains(Frame& f)
{
    AudioTmnrState& state = f.state;
    TmnrGainState& gain = state.gain;
    const TmnrSettings& settings = state.settings;
    const int16_t pause = AudioCommonSpp(gain.smoothedNoise, gain.heldMagnitudes, gain.pauseCounters, state.frames,
                                         f.magnitudes, state.perBin.noise, f.work);
    f.common.exchangeWords.noiseFlag = pause;

    int32_t prior_q15[kTmnrBinWords];
    int32_t posterior_q15[kTmnrBinWords];
    // Gives the first gains, with the ratios that the later stages reuse. The calls below work on
    // the same `gainsQ15`, so their order decides the result.
    TMNR_DDA(&state, f.magnitudes, state.perBin.noise, prior_q15, f.ratioQ15, posterior_q15, f.gainsQ15, pause, f.work);
    if (f.has(kTmnrEnhanceHarmonics) && state.sceneClass != kTmnrClass1) {
        TMNR_HEM(&state, f.spectrum, state.perBin.noise, prior_q15, posterior_q15, f.gainsQ15, f.work);
    }
    if (f.has(kTmnrLowHarmonics) && state.noise.steadyRumble != 0) {
        TMNR_SLE(&state, f.magnitudes, f.gainsQ15, f.pitch, f.work);
    }
    // Taken before AudioCommonTcs gets the gains, so the sum doesn't contain what that stage does
    // to them.
    gain.sumQ15 = TMNR_CalGainSum(f.gainsQ15, state.perBin.differenceQ15);

    AudioCommonTcs(&f.common, state.bins, state.fftLength, settings.pitchPeakQ16, f.has(kTmnrSnrJudge),
                   state.judge.snrClass, state.perBin.residual, &gain.noiseType, gain.lowCepstrumQ16, gain.cepstrumQ16,
                   settings.ruleWeightQ15, settings.scene.gainFloorQ15, f.magnitudes, state.perBin.noise, prior_q15,
                   posterior_q15, f.gainsQ15, f.work, 0);
    // The stages work on `bins` bins, while the spectrum has one more. It takes its neighbour's
    // gain, after the last stage that might change that.
    f.gainsQ15[state.bins] = f.gainsQ15[state.bins - 1];
}

void silence_noise_frames_and_bursts(Frame& f)
{
    AudioTmnrState& state = f.state;
    if (f.has(kTmnrFrameGain) && state.sceneClass != kTmnrClass1) {
        TMNR_CalcGainRatio(&state, f.gainsQ15);
        TMNR_CalcFrmGainSm(&state, f.spectrum, f.gainsQ15, f.work);
    }
    // After the frame gains, so that nothing raises a burst's bins again. The loop includes the
    // extra bin at the end.
    if (f.has(kTmnrBurst)) {
        for (int k = 0; k <= state.bins; ++k) {
            f.gainsQ15[k] = state.perBin.burst[k] != 0 ? kBurstGainQ15 : f.gainsQ15[k];
        }
    }
}

void apply_gains(Frame& f)
{
    AudioTmnrState& state = f.state;
    state.upper.lowBandEnergy = AudioCommonCalcNrSpec(
        state.settings.scene.gainFloorQ15, state.perBin.residual, state.settings.features, state.pitch.voicingQ15,
        &state.upper.allowedLevel, f.spectrum, f.spectrum, f.magnitudes, state.perBin.speech, f.ratioQ15,
        state.perBin.weightedSnrQ15, f.gainsQ15, state.bins, f.common.rateIndex, 0);
    const auto energy = [&](const int32_t* bins) {
        return AudioTmnrSumPower64BitFp(bins, kTmnrEnergyShift, state.bins + 1);
    };
    // Output energy over main energy, across the same bins and with the same shift, so the scale
    // cancels out.
    f.common.fmpWork.energyRatioQ15 = std::max(AudioTmnrDiv64BitQ15(energy(f.spectrum), energy(f.main)), 0);
    std::copy_n(f.gainsQ15, state.bins + 1, g_stAudioNrGain.gainsQ15);

    // The chain lays `nrOut` over the third microphone's spectrum, which isn't needed any more.
    f.common.nrOutExp = kTmnrExponent;
    // In bypass the main spectrum is put out, but the stages have all run, so their state is up to
    // date when bypass ends. The copy has to stay behind the last use of `f.third`.
    std::copy_n(state.level.bypass == 1 ? f.main : f.spectrum, state.fftLength + 2, f.common.nrOut);
}

}  // namespace

static_assert((2 * kTmnrWideBins + std::max(kTcsScratchWords, kHarmonicsScratchWords)) * sizeof(int32_t) <=
              kTmnrScratchBytes);

int16_t tmnr_track_pitch(AudioTmnrState& state, int mic, const int32_t* magnitudes, int16_t* harmonics, int32_t* work)
{
    TmnrPitch& pitch = state.pitch;
    // Each microphone has its own history, but voicing and peak are shared, so calls for different
    // microphones work on the same two values.
    return AudioCommonHarmonicsTracking(state.bins, state.fftLength, &pitch.voicingQ15, &pitch.peakQ15,
                                        state.settings.harmonicThresholdQ15, state.settings.harmonicFactorQ8,
                                        &pitch.upperFlagged, &state.rateFlag, pitch.historyQ31[mic], nullptr,
                                        magnitudes, harmonics, mic == 0, work);
}

void TMNR_CombineIldHar(const AudioTmnrState* state, const int16_t* near, const int16_t* harmonics,
                        const int16_t* difference_q15, int16_t* speech)
{
    const int bins = state->bins;
    // In scene class 2 a bin must also be louder at the main microphone by more than the near
    // threshold; the 1 turns `>=` into `>`. Otherwise the least 16-bit value lets each bin pass.
    const int32_t least_q15 = state->sceneClass == kTmnrClass2 ? kTmnrNearQ15 + 1 : kMin16;
    for (int k = 0; k < bins; ++k) {
        const auto either = static_cast<int16_t>(near[k] | harmonics[k]);
        speech[k] = difference_q15[k] >= least_q15 ? either : int16_t{0};
    }
}

int32_t TMNR_CalGainSum(const int16_t* gains_q15, const int16_t* difference_q15)
{
    int32_t sum_q15 = 0;
    for (int k = 0; k < kGainSumBins; ++k) {
        const int16_t gain_q15 = gains_q15[k];
        // Only near bins count, so the sum tells how far the gains are open for the talker, not
        // for the noise.
        sum_q15 += difference_q15[k] > kTmnrNearQ15 ? gain_q15 : 0;
    }
    return sum_q15;
}

void TMNR_CalcGainRatio(AudioTmnrState* state, int16_t* gains_q15)
{
    const int bins = state->bins;
    const int16_t floor_q15 = state->settings.scene.gainFloorQ15;
    // The largest gain is left out of the mean, so that one lone open bin cannot keep the frame
    // from being seen as noise.
    const int16_t largest_q15 = *std::max_element(gains_q15 + kFirstMeanGainBin, gains_q15 + bins + 1);
    const int32_t half_mean_q15 =
        mul_round_q31(tmnr_sum(gains_q15, {kFirstMeanGainBin, bins}) - largest_q15, state->gain.meanScaleQ31);

    int32_t& frames = state->gain.lowGainFrames;
    // Counts frames in a row: one frame at or above the floor starts again from 0. The count stops
    // at 50, so the bins stay closed from the fiftieth low frame until the first that isn't.
    frames = half_mean_q15 < floor_q15 ? std::min(frames + 1, kLowGainFrames) : 0;
    if (frames == kLowGainFrames) {
        const int first_bin = bins == kTmnrWideBins ? kFirstClosedWideBin : kFirstClosedNarrowBin;
        // Closed means at the floor, not at zero, and gains below the floor are raised to it. The
        // bins under `first_bin` and the extra one at the end keep their gains.
        std::fill(gains_q15 + first_bin, gains_q15 + bins, floor_q15);
    }
}

void TMNR_MMNR(AudioTmnrState* state, AudioCommonState* common, AudioMaintainTrace* /*trace*/, void* work)
{
    // First of all, since the stages ask tmnr_has for their features.
    state->features = features_of_frame(*state, *common);
    Frame f = {*state,
               *common,
               aligned_work<int32_t>(work),
               common->mic[0].spectrum,
               common->mic[1].spectrum,
               common->mic[2].spectrum};

    // These three work on what the last frame left: its noise, its SNR class and its spectra are
    // replaced further down.
    compare_microphones(f);
    find_harmonics_and_wind(f);
    find_talker_bins(f);

    cancel_noise(f);
    estimate_noise(f);
    measure_noise(f);

    choose_gains(f);
    silence_noise_frames_and_bursts(f);
    apply_gains(f);
    // Last, because the upper band needs the low band's final gains.
    if (common->rateIndex == kRateIndex32k) {
        TMNR_NoiseReduce_HighBand(state, common, f.gainsQ15, f.work);
    }
}

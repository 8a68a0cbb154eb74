// The reducer's operations: checks, initial values, parameters, and the way from a
// band's gains into the chain's spectra.
#include "algo/multimic_float/reducer/multimic_nr.h"

#include <cstddef>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/rules.h"
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// A band has 16 kHz of sample rate, so 48000 Hz makes three bands.
constexpr int32_t kBandRate = 16000;
constexpr float kNoiseTiltDb = 30.0f;  // from 0 to 8 kHz
constexpr int kBinAt3kHz = 96;

// What the stages believe before the first frame.
constexpr float kFirstNoiseDbfs = -40.0f;
constexpr float kFirstSpeechDbfs = -30.0f;
constexpr float kFirstNoiseFloorDbfs = -70.0f;
constexpr float kFirstVariability = 1250.0f;  // far above any that is measured
constexpr float kFirstPresence = 0.75f;
constexpr float kFirstGainFloor = 0.1f;
constexpr float kFirstFilterVariance = 0.1f;
constexpr float kFirstProcessNoise = 1.0e-4f;

constexpr int16_t kVadPowerRatio = 6;  // 8 dB over the noise
constexpr int16_t kVadCounterLimit = 2;

// A floor above 1 would only amplify the noise, and far above it is no number.
float attenuation(int decibels_down)
{
    // 20 dB down give 0.1; a negative number is taken as 0 and gives 1.
    return power_of_ten(static_cast<float>(std::max(decibels_down, 0)) / -20.0f);
}

// Turns the parameters into the units the stages work with. The ranges must have been checked by
// ZelvoMmhfCheckParams. The microphone count given here replaces the one from AudioVoiceMmhfInit.
void store_params(MmhfFloatBandState& band, const MmhfFloatParams& params, bool neural_nr)
{
    band.params = params;
    band.micCount = params.micNum;
    Tuning& tuning = band.tuning;
    tuning.blockingFilter = params.adaptiveFilterMode == 1;
    tuning.gainMap = params.gainMapEnable == 1;
    tuning.neuralNr = neural_nr;
    tuning.levelRefDb = params.levelRefDb;
    // Runs to kBins inclusive, so the table needs kBins + 1 entries. With a noiseRefDb of 60 it
    // falls from 60 at 0 Hz over 45 at 4 kHz to 30 at 8 kHz.
    for (int k = 0; k <= kBins; ++k) {
        tuning.allowedNoiseDb[k] = params.noiseRefDb - kNoiseTiltDb * static_cast<float>(k) / (kBins - 1);
    }
    tuning.gainMapDepth = attenuation(params.gainMapDepthDb);
    tuning.maskThreshold = params.nnMaskThreshPct / 100.0f;
    tuning.snrFloor = attenuation(params.snrFloorDb);
    // The permitted 5000 to 10000 become a memory of 0.5 to 1.
    tuning.snrMemory = params.spectralSmoothQ4 / 10000.0f;
    tuning.gainFloor = attenuation(params.mmGainFloorDb);
    tuning.firstPassFloor = attenuation(params.preNrGainFloorDb);
    tuning.musicHoldFrames = params.musicHoldFrames;
    tuning.musicNoiseLevel = params.musicNoiseLevel;
    tuning.musicProbability = params.musicProbPct / 100.0f;
}

// The pointer comes first because the tag is read through it. A band that has been initialised but
// has no parameters yet is refused, and the guard words are compared last.
int32_t check_band(const MmhfFloatBandState* band)
{
    if (const int32_t error = pointer_code(band, kMmhfFloatApplyNoState, kMmhfFloatBandMisaligned); error != 0) {
        return error;
    }
    return band->tag != kReady ? kMmhfFloatApplyWithoutParams : AudioVoiceMmhfApplyProtectCheck(band);
}

// Over both parts of the bins from 3 to 4 kHz.
void lower_high_bin_minimum(VqeSharedFloatArea& shared, const float* spectrum)
{
    // Spectra hold real and imaginary parts in turn, hence the factor of two. The minimum can just
    // fall here, so its starting value has to come from elsewhere.
    for (int i = 2 * kBinAt3kHz; i < 2 * kLowBins; ++i) {
        shared.highBinMinimum = at_most(approx::abs(spectrum[i]), shared.highBinMinimum);
    }
}

// Runs one band: checks, then the pointers and reference the stages read, then one set of gains,
// then the scaling of the spectra in place. An error before the gains are computed leaves the
// spectra untouched.
int32_t apply_band(MmhfFloatState& state, int index, VqeSharedFloatArea& shared, VqeFreqData& data, uint16_t channels,
                   float* scratch)
{
    MmhfFloatBandState* const band = state.bands[index];
    if (const int32_t error = check_band(band); error != 0) {
        return error;
    }
    // Counted before the spectra are checked, so a frame refused by those checks still counts.
    float_frame::count_frame(band->frame);

    float* const main = data.spectrum(shared.useSetB, 0, index);
    float* const second = data.spectrum(shared.useSetB, 1, index);
    if (const int32_t error = AudioVoiceMmhfApplyDataCheck(band, main, second); error != 0) {
        return error;
    }
    if (const int32_t error = AudioVoiceMmhfApplyOutCheck(band, &data, shared.useSetB, channels); error != 0) {
        return error;
    }
    // The reference is optional; without one the band keeps the samples it copied last.
    if (data.referenceFrame != nullptr) {
        std::copy_n(data.referenceFrame, kReferenceSamples, band->levels.reference);
    }
    shared.bandIndex = static_cast<uint32_t>(index);
    // The band keeps pointers into the caller's data, not copies, so they are good for this frame
    // and are set anew in each.
    band->mainSpectrum = main;
    band->secondSpectrum = second;

    // The scratch begins with the gains; the stages work in the floats behind them, so neither may
    // run into the other.
    float* const gain = scratch;
    AudioVoiceMmhfFnrApply(band, &shared, gain, data.gains[index], scratch + kGainFloats);
    AudioVoiceMmhfGainApply(band, &shared, main, shared.useDereverb, gain);
    // Both microphones get the same gains, which keeps the ratio between their spectra when each
    // is scaled from its own.
    if (band->micCount == 2) {
        AudioVoiceMmhfGainApply(band, &shared, second, shared.useDereverb, gain);
    }
    // Comes after the gains, so the minimum is that of the reduced spectrum, and applies to rates
    // with further bands above the lowest.
    if (index == 0 && state.rate > kBandRate) {
        lower_high_bin_minimum(shared, main);
    }
    // The second look at the guard words reports damage done during this very frame; by then the
    // spectra are already written.
    return AudioVoiceMmhfApplyProtectCheck(band);
}

// `source` may be `spectrum`.
template <int kFloatsPerGain>
void scale_bins(const float* source, const float* gain, int gains, float* spectrum)
{
    // With four floats per gain, gain k covers floats 4 * k to 4 * k + 3, two complex bins. Each
    // float is read before it is written and not again, so working in place is possible.
    for (int k = 0; k < gains; ++k) {
        for (int i = kFloatsPerGain * k; i < kFloatsPerGain * (k + 1); ++i) {
            spectrum[i] = gain[k] * source[i];
        }
    }
}

}  // namespace

extern "C" {

// The size is a constant that depends on neither rate nor microphones, so it can be asked for
// before there is a state.
int32_t AudioVoiceMmhfGetSize(uint32_t* size)
{
    if (const int32_t error = pointer_code(size, kMmhfFloatNoSize, kMmhfFloatSizeMisaligned, 4); error != 0) {
        return error;
    }
    *size = kMmhfFloatStateBytes;
    return 0;
}

void AudioVoiceMmhfSvadInit(MmhfSimpleVad* vad)
{
    *vad = {.counter = 0,
            .decision = 0,
            .firstBin = 1,
            .lastBin = kBins - 1,
            .powerRatio = kVadPowerRatio,
            .upperLimit = kVadCounterLimit,
            .lowerLimit = kVadCounterLimit};
}

void AudioVoiceMmhfTcsInit(MmhfFloatBandState* band)
{
    float* const memory = band->smoother.memory;
    // Fills with the table's last value first and lays the table over the start, so entries past
    // the table's end carry on with that value. The other order would wipe out the table.
    std::fill_n(memory, kLowBins, g_AUDIO_MMHF_CEP.back());
    std::copy(g_AUDIO_MMHF_CEP.begin(), g_AUDIO_MMHF_CEP.end(), memory);
}

// Sets just the single values that must not start at zero; the rest relies on the memset in
// AudioVoiceMmhfInit, which therefore has to come first. AudioVoiceMmhfInitSetValSub does the same
// for the arrays.
void AudioVoiceMmhfInitSetVal(MmhfFloatBandState* band)
{
    band->levels.echoFreeWeight = kLeastEchoFreeWeight;
    band->coherence.pauseTrack = 1.0f;
    band->coherence.fastTrack = 1.0f;
    band->coherence.talkerShare = 1.0f;
    band->features.variability = kFirstVariability;
    band->features.type = kUndecided;
    band->scene.noiseDbfs = kFirstNoiseDbfs;
    band->scene.speechDbfs = kFirstSpeechDbfs;
    band->floors.lowerDbfs = kFirstNoiseFloorDbfs;
    band->floors.upperDbfs = kFirstNoiseFloorDbfs;
}

void AudioVoiceMmhfInitSetValSub(MmhfFloatBandState* band)
{
    std::ranges::fill(band->noise.localSnr, 1.0f);
    std::ranges::fill(band->noise.globalSnr, 1.0f);
    std::ranges::fill(band->noise.presence, kFirstPresence);
    std::ranges::fill(band->finalPass.noise, 1.0f);
    std::ranges::fill(band->limits.floor, kFirstGainFloor);
    std::ranges::fill(band->blocking.variance, kFirstFilterVariance);
    std::ranges::fill(band->blocking.processNoise, kFirstProcessNoise);
    std::ranges::fill(band->high.previousSnr, 1.0f);
}

// AudioVoiceMmhfApplyProtectCheck looks for this word in all nine places before and after each
// frame. It has to be written after the memset, or the first frame would be refused.
void AudioVoiceMmhfInitSetProtectVal(MmhfFloatBandState* band)
{
    band->guard1 = band->guard2 = band->guard3 = kGuardWord;
    band->guard4 = band->guard5 = band->guard6 = kGuardWord;
    band->guard7 = band->guard8 = band->guard9 = kGuardWord;
}

// Prepares one instance per 16 kHz of rate. The arguments are checked before anything is written,
// so a refused call leaves the state as it was. AudioVoiceMmhfSetParams must follow before a frame
// can be processed.
int32_t AudioVoiceMmhfInit(MmhfFloatState* state, uint8_t mic_count, int32_t rate, int32_t fft_length,
                           uint16_t window_length)
{
    if (const int32_t error = pointer_code(state, kMmhfFloatInitNoState, kMmhfFloatInitStateMisaligned); error != 0) {
        return error;
    }
    if (!known_rate(rate)) {
        return kMmhfFloatUnknownRate;
    }
    if (outside(mic_count, 1, 2)) {
        return kMmhfFloatInitBadMicCount;
    }
    if (!known_fft_length(fft_length)) {
        return kMmhfFloatUnknownFftLength;
    }
    const int bands = rate / kBandRate;
    // Clears the head of the state and the bands in use; instances beyond them keep whatever the
    // memory held and must not be read.
    std::memset(state, 0, offsetof(MmhfFloatState, instances) + bands * sizeof(MmhfFloatBandState));
    state->rate = rate;
    for (int index = 0; index < bands; ++index) {
        MmhfFloatBandState* const band = state->bands[index] = &state->instances[index];
        // The tag changes to kInitialised after the initial values are in place, so a
        // half-prepared band is refused by AudioVoiceMmhfSetParams.
        band->tag = kInitialising;
        band->index = index;
        band->rate = static_cast<uint16_t>(rate);
        band->windowLength = window_length;
        band->fftLength = static_cast<int16_t>(fft_length);
        band->micCount = mic_count;
        // The trackers work on the 8 kHz wide gain bins, so they get 512 here, and thus 128
        // flagged bins, whatever the length of the transform.
        AudioVoiceMmhfHarmInit(&band->wienerTracker, 2 * (kBins - 1));
        AudioVoiceMmhfHarmInit(&band->maskedTracker, 2 * (kBins - 1));
        AudioVoiceMmhfSvadInit(&band->vad);
        AudioVoiceMmhfTcsInit(band);
        AudioVoiceMmhfInitSetVal(band);
        AudioVoiceMmhfInitSetValSub(band);
        band->tag = kInitialised;
        AudioVoiceMmhfInitSetProtectVal(band);
    }
    return 0;
}

int32_t ZelvoMmhfCheckParams(const MmhfFloatParams* params)
{
    if (params == nullptr) {
        return kMmhfFloatSetNoParams;
    }
    const MmhfFloatParams& p = *params;
    // All conditions are evaluated before one is chosen, so none may depend on an earlier one
    // having passed. The noise reference must lie below the level reference: a levelRefDb of 60
    // admits 0 to 59, and one of 0 admits nothing.
    return first_failure({
        {p.snrFloorDb <= 0, kMmhfFloatSnrFloorOutOfRange},
        {outside(p.spectralSmoothQ4, 5000, 10000), kMmhfFloatSmoothingOutOfRange},
        {outside(p.micNum, 1, 2), kMmhfFloatMicCountOutOfRange},
        {p.adaptiveFilterMode > 1 || p.gainMapEnable > 1, kMmhfFloatSwitchOutOfRange},
        {p.levelRefDb > 150, kMmhfFloatLevelRefOutOfRange},
        {outside(p.noiseRefDb, 0, p.levelRefDb - 1), kMmhfFloatNoiseRefOutOfRange},
        {p.gainMapDepthDb > 50, kMmhfFloatMapDepthOutOfRange},
        {p.nnMaskThreshPct > 100, kMmhfFloatMaskThresholdOutOfRange},
        {p.musicHoldFrames > 150, kMmhfFloatMusicHoldOutOfRange},
        {p.musicNoiseLevel != 0 && outside(p.musicNoiseLevel, 100, 8000), kMmhfFloatMusicNoiseOutOfRange},
        {p.musicProbPct > 100, kMmhfFloatMusicProbabilityOutOfRange},
    });
}

// Can be called again while frames are running, since ready bands are accepted too: noise
// estimates, trackers and frame count carry on, and just the parameters change.
int32_t AudioVoiceMmhfSetParams(MmhfFloatState* state, const MmhfFloatParams* params, uint32_t neural_nr)
{
    if (const int32_t error = pointer_code(state, kMmhfFloatSetNoState, kMmhfFloatSetStateMisaligned); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kMmhfFloatSetNoParams, kMmhfFloatSetParamsMisaligned); error != 0) {
        return error;
    }
    if (const int32_t error = ZelvoMmhfCheckParams(params); error != 0) {
        return error;
    }
    // The rate sets the number of bands visited below, so it is checked before the loop relies on
    // it.
    if (!known_rate(state->rate)) {
        return kMmhfFloatNotInitialised;
    }
    for (int index = 0; index < state->rate / kBandRate; ++index) {
        MmhfFloatBandState& band = state->instances[index];
        if (band.tag != kInitialised && band.tag != kReady) {
            return kMmhfFloatBandNotInitialised;
        }
        band.tag = kReady;
        store_params(band, *params, neural_nr != 0);
    }
    return 0;
}

int32_t AudioVoiceMmhfGetParams(const MmhfFloatState* state, MmhfFloatParams* params)
{
    if (const int32_t error = pointer_code(state, kMmhfFloatGetNoState, kMmhfFloatGetStateMisaligned); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kMmhfFloatGetNoParams, kMmhfFloatGetParamsMisaligned); error != 0) {
        return error;
    }
    // Band 0 answers for all, as AudioVoiceMmhfSetParams stores the same parameters in each band.
    if (state->instances[0].tag != kReady) {
        return kMmhfFloatGetWithoutParams;
    }
    *params = state->instances[0].params;
    return 0;
}

// Checks what is common to all bands, once a frame; the spectra are checked band by band in
// apply_band. Pointers come before the fields read through them. Of the gains, just those of the
// lowest band are looked at.
int32_t AudioVoiceMmhfApplyPreCheck(const MmhfFloatState* state, const VqeSharedFloatArea* shared,
                                    const VqeFreqData* data, uint16_t channels, const float* scratch)
{
    if (state == nullptr || misaligned(state, 8)) {
        return kMmhfFloatApplyNoState;
    }
    if (shared == nullptr || shared->useSetB > 1) {
        return kMmhfFloatBadSharedArea;
    }
    if (const int32_t error = pointer_code(data, kMmhfFloatNoFreqData, kMmhfFloatFreqDataMisaligned); error != 0) {
        return error;
    }
    if (data->echoFlag > 1) {
        return kMmhfFloatBadEchoFlag;
    }
    if (data->bandMode > 1) {
        return kMmhfFloatBadBandMode;
    }
    if (const int32_t error = pointer_code(data->gains[0], kMmhfFloatNoSpeechMask, kMmhfFloatSpeechMaskMisaligned);
        error != 0) {
        return error;
    }
    if (bad_channel_count(channels)) {
        return kMmhfFloatBadChannelCount;
    }
    return pointer_code(scratch, kMmhfFloatNoScratch, kMmhfFloatScratchMisaligned);
}

int32_t AudioVoiceMmhfApplyProtectCheck(const MmhfFloatBandState* band)
{
    for (const uint32_t guard : {band->guard1, band->guard2, band->guard3, band->guard4, band->guard5, band->guard6,
                                 band->guard7, band->guard8, band->guard9}) {
        if (guard != kGuardWord) {
            return kMmhfFloatGuardBroken;
        }
    }
    return 0;
}

int32_t AudioVoiceMmhfApplyDataCheck(const MmhfFloatBandState* band, const float* main, const float* second)
{
    if (const int32_t error = pointer_code(main, kMmhfFloatNoMainSpectrum, kMmhfFloatMainSpectrumMisaligned);
        error != 0) {
        return error;
    }
    // With one microphone the second spectrum may be absent, but if one is given its alignment is
    // still checked.
    if (second == nullptr && band->micCount == 1) {
        return 0;
    }
    return pointer_code(second, kMmhfFloatNoSecondSpectrum, kMmhfFloatSecondSpectrumMisaligned);
}

int32_t AudioVoiceMmhfApplyOutCheck(const MmhfFloatBandState* band, const VqeFreqData* data, uint32_t use_set_b,
                                    uint16_t channels)
{
    // The microphones' own spectra have passed AudioVoiceMmhfApplyDataCheck, so this starts behind
    // them: two microphones and four channels check channels 2 and 3. With no further channels it
    // checks nothing.
    for (int channel = band->micCount; channel < channels; ++channel) {
        if (const int32_t error = pointer_code(data->spectrum(use_set_b, channel, band->index),
                                               kMmhfFloatNoFurtherSpectrum, kMmhfFloatFurtherSpectrumMisaligned);
            error != 0) {
            return error;
        }
    }
    return 0;
}

void AudioVoiceMmhfGainApply(const MmhfFloatBandState* band, const VqeSharedFloatArea* shared, float* spectrum,
                             uint32_t use_dereverb, const float* gain)
{
    const bool lowest = band->index == 0;
    // With dereverberation the lowest band reads the shared spectrum and overwrites the channel's
    // own, so two microphones end up with the same result there.
    const float* const source = lowest && use_dereverb == 1 ? shared->dereverbSpectrum : spectrum;
    // At this length the lowest band has twice as many bins as gains, so each gain serves two: 256
    // gains cover 1024 floats. Otherwise there is one gain per bin. Either way the very last bin,
    // at half the sampling rate, is left unscaled.
    if (lowest && band->fftLength == 1024) {
        scale_bins<4>(source, gain, kBins - 1, spectrum);
    } else {
        scale_bins<2>(source, gain, band->fftLength / 2, spectrum);
    }
}

int32_t AudioVoiceMmhfApply(MmhfFloatState* state, VqeSharedFloatArea* shared, VqeFreqData* data, uint16_t channels,
                            float* scratch)
{
    if (const int32_t error = AudioVoiceMmhfApplyPreCheck(state, shared, data, channels, scratch); error != 0) {
        return error;
    }
    std::fill_n(scratch, kGainFloats, 0.0f);
    // The lowest band goes first, since the higher ones read what it leaves in the shared area,
    // such as noHarmonics. An error ends the frame at once, with the spectra of earlier bands
    // already scaled.
    for (int index = 0; index < data->bands(); ++index) {
        if (const int32_t error = apply_band(*state, index, *shared, *data, channels, scratch); error != 0) {
            return error;
        }
    }
    return 0;
}

}  // extern "C"

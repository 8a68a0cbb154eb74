// The reducer's operations: checks, initial values, parameters, and the way from a
// band's gains into the chain's spectra.
#include "algo/multimic_float/reducer/multimic_nr.h"

#include <cstddef>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

constexpr int32_t kBandRate = 16000;
constexpr float kNoiseTiltDb = 30.0f;  // from 0 to 8 kHz
constexpr int32_t kLastFrame = 0x7FFFFFFE;
constexpr int32_t kFrameAfterStartUp = 1000;

// A floor above 1 would only amplify the noise, and far above it is no number.
float attenuation(int decibels_down)
{
    return power_of_ten(static_cast<float>(std::max(decibels_down, 0)) / -20.0f);
}

void store_params(MmhfFloatBandState& band, const MmhfFloatParams& params, bool neural_nr)
{
    band.params = params;
    band.micCount = params.micNum;
    Tuning& tuning = band.tuning;
    tuning.blockingFilter = params.adaptiveFilterMode == 1;
    tuning.gainMap = params.gainMapEnable == 1;
    tuning.neuralNr = neural_nr;
    tuning.levelRefDb = params.levelRefDb;
    for (int k = 0; k <= kBins; ++k) {
        tuning.allowedNoiseDb[k] = params.noiseRefDb - kNoiseTiltDb * static_cast<float>(k) / (kBins - 1);
    }
    tuning.gainMapDepth = attenuation(params.gainMapDepthDb);
    tuning.maskThreshold = params.nnMaskThreshPct / 100.0f;
    tuning.snrFloor = attenuation(params.snrFloorDb);
    tuning.snrMemory = params.spectralSmoothQ4 / 10000.0f;
    tuning.gainFloor = attenuation(params.mmGainFloorDb);
    tuning.firstPassFloor = attenuation(params.preNrGainFloorDb);
    tuning.musicHoldFrames = params.musicHoldFrames;
    tuning.musicNoiseLevel = params.musicNoiseLevel;
    tuning.musicProbability = params.musicProbPct / 100.0f;
}

int32_t check_band(const MmhfFloatBandState* band)
{
    if (const int32_t error = pointer_code(band, kMmhfFloatApplyNoState, kMmhfFloatBandMisaligned)) {
        return error;
    }
    return band->tag != kReady ? kMmhfFloatApplyWithoutParams : AudioVoiceMmhfApplyProtectCheck(band);
}

float* spectrum_of(const VqeFreqData& data, uint32_t use_set_b, int channel, int band_index)
{
    return data.entries[(use_set_b == 1 ? kSetB : kSetA) + channel][band_index];
}

// Over both parts of the bins 96 to 127.
void lower_high_bin_minimum(VqeSharedFloatArea& shared, const float* spectrum)
{
    for (int i = 2 * 96; i < 2 * 128; ++i) {
        shared.highBinMinimum = at_most(approx::abs(spectrum[i]), shared.highBinMinimum);
    }
}

int32_t apply_band(MmhfFloatState& state, int index, VqeSharedFloatArea& shared, VqeFreqData& data, uint16_t channels,
                   float* scratch)
{
    MmhfFloatBandState* const band = state.bands[index];
    if (const int32_t error = check_band(band)) {
        return error;
    }
    band->frame = band->frame < kLastFrame ? band->frame + 1 : kFrameAfterStartUp;

    float* const main = spectrum_of(data, shared.useSetB, 0, index);
    float* const second = spectrum_of(data, shared.useSetB, 1, index);
    if (const int32_t error = AudioVoiceMmhfApplyDataCheck(band, main, second)) {
        return error;
    }
    if (const int32_t error = AudioVoiceMmhfApplyOutCheck(band, &data, shared.useSetB, channels)) {
        return error;
    }
    if (data.referenceFrame != nullptr) {
        std::copy_n(data.referenceFrame, kReferenceSamples, band->levels.reference);
    }
    shared.bandIndex = static_cast<uint32_t>(index);
    band->mainSpectrum = main;
    band->secondSpectrum = second;

    float* const gain = scratch;
    AudioVoiceMmhfFnrApply(band, &shared, gain, data.gains[index], scratch + kGainFloats);
    AudioVoiceMmhfGainApply(band, &shared, main, shared.useDereverb, gain);
    if (band->micCount == 2) {
        AudioVoiceMmhfGainApply(band, &shared, second, shared.useDereverb, gain);
    }
    if (index == 0 && state.rate > kBandRate) {
        lower_high_bin_minimum(shared, main);
    }
    return AudioVoiceMmhfApplyProtectCheck(band);
}

// `source` may be `spectrum`.
template <int kFloatsPerGain>
void scale_bins(const float* source, const float* gain, int gains, float* spectrum)
{
    for (int k = 0; k < gains; ++k) {
        for (int i = kFloatsPerGain * k; i < kFloatsPerGain * (k + 1); ++i) {
            spectrum[i] = gain[k] * source[i];
        }
    }
}

}  // namespace

extern "C" {

int32_t AudioVoiceMmhfGetSize(uint32_t* size)
{
    if (const int32_t error = pointer_code(size, kMmhfFloatNoSize, kMmhfFloatSizeMisaligned, 4)) {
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
            .powerRatio = 6,
            .upperLimit = 2,
            .lowerLimit = 2};
}

void AudioVoiceMmhfTcsInit(MmhfFloatBandState* band)
{
    float* const memory = band->smoother.memory;
    std::fill_n(memory, kLowBins, g_AUDIO_MMHF_CEP.back());
    std::copy(g_AUDIO_MMHF_CEP.begin(), g_AUDIO_MMHF_CEP.end(), memory);
}

void AudioVoiceMmhfInitSetVal(MmhfFloatBandState* band)
{
    band->levels.echoFreeWeight = 0.01f;
    band->coherence.pauseTrack = 1.0f;
    band->coherence.fastTrack = 1.0f;
    band->coherence.talkerShare = 1.0f;
    band->features.variability = 1250.0f;
    band->features.type = kUndecided;
    band->scene.noiseDbfs = -40.0f;
    band->scene.speechDbfs = -30.0f;
    band->floors.lowerDbfs = -70.0f;
    band->floors.upperDbfs = -70.0f;
}

void AudioVoiceMmhfInitSetValSub(MmhfFloatBandState* band)
{
    std::ranges::fill(band->noise.localSnr, 1.0f);
    std::ranges::fill(band->noise.globalSnr, 1.0f);
    std::ranges::fill(band->noise.presence, 0.75f);
    std::ranges::fill(band->finalPass.noise, 1.0f);
    std::ranges::fill(band->limits.floor, 0.1f);
    std::ranges::fill(band->blocking.variance, 0.1f);
    std::ranges::fill(band->blocking.processNoise, 1.0e-4f);
    std::ranges::fill(band->high.previousSnr, 1.0f);
}

void AudioVoiceMmhfInitSetProtectVal(MmhfFloatBandState* band)
{
    band->guard1 = band->guard2 = band->guard3 = kGuardWord;
    band->guard4 = band->guard5 = band->guard6 = kGuardWord;
    band->guard7 = band->guard8 = band->guard9 = kGuardWord;
}

int32_t AudioVoiceMmhfInit(MmhfFloatState* state, uint8_t mic_count, int32_t rate, int32_t fft_length,
                           uint16_t window_length)
{
    if (const int32_t error = pointer_code(state, kMmhfFloatInitNoState, kMmhfFloatInitStateMisaligned)) {
        return error;
    }
    if (!known_rate(rate)) {
        return kMmhfFloatUnknownRate;
    }
    if (mic_count != 1 && mic_count != 2) {
        return kMmhfFloatInitBadMicCount;
    }
    if (fft_length != 512 && fft_length != 1024) {
        return kMmhfFloatUnknownFftLength;
    }
    const int bands = rate / kBandRate;
    std::memset(state, 0, offsetof(MmhfFloatState, instances) + bands * sizeof(MmhfFloatBandState));
    state->rate = rate;
    for (int index = 0; index < bands; ++index) {
        MmhfFloatBandState* const band = state->bands[index] = &state->instances[index];
        band->tag = kInitialising;
        band->index = index;
        band->rate = static_cast<uint16_t>(rate);
        band->windowLength = window_length;
        band->fftLength = static_cast<int16_t>(fft_length);
        band->micCount = mic_count;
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
    const struct {
        bool broken;
        MmhfFloatCode code;
    } rules[] = {
        {p.snrFloorDb <= 0, kMmhfFloatSnrFloorOutOfRange},
        {p.spectralSmoothQ4 < 5000 || p.spectralSmoothQ4 > 10000, kMmhfFloatSmoothingOutOfRange},
        {p.micNum != 1 && p.micNum != 2, kMmhfFloatMicCountOutOfRange},
        {p.adaptiveFilterMode > 1 || p.gainMapEnable > 1, kMmhfFloatSwitchOutOfRange},
        {p.levelRefDb > 150, kMmhfFloatLevelRefOutOfRange},
        {p.noiseRefDb < 0 || p.noiseRefDb >= p.levelRefDb, kMmhfFloatNoiseRefOutOfRange},
        {p.gainMapDepthDb > 50, kMmhfFloatMapDepthOutOfRange},
        {p.nnMaskThreshPct > 100, kMmhfFloatMaskThresholdOutOfRange},
        {p.musicHoldFrames > 150, kMmhfFloatMusicHoldOutOfRange},
        {p.musicNoiseLevel != 0 && (p.musicNoiseLevel < 100 || p.musicNoiseLevel > 8000),
         kMmhfFloatMusicNoiseOutOfRange},
        {p.musicProbPct > 100, kMmhfFloatMusicProbabilityOutOfRange},
    };
    for (const auto& rule : rules) {
        if (rule.broken) {
            return rule.code;
        }
    }
    return 0;
}

int32_t AudioVoiceMmhfSetParams(MmhfFloatState* state, const MmhfFloatParams* params, uint32_t neural_nr)
{
    if (const int32_t error = pointer_code(state, kMmhfFloatSetNoState, kMmhfFloatSetStateMisaligned)) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kMmhfFloatSetNoParams, kMmhfFloatSetParamsMisaligned)) {
        return error;
    }
    if (const int32_t error = ZelvoMmhfCheckParams(params)) {
        return error;
    }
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
    if (const int32_t error = pointer_code(state, kMmhfFloatGetNoState, kMmhfFloatGetStateMisaligned)) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kMmhfFloatGetNoParams, kMmhfFloatGetParamsMisaligned)) {
        return error;
    }
    if (state->instances[0].tag != kReady) {
        return kMmhfFloatGetWithoutParams;
    }
    *params = state->instances[0].params;
    return 0;
}

int32_t AudioVoiceMmhfApplyPreCheck(const MmhfFloatState* state, const VqeSharedFloatArea* shared,
                                    const VqeFreqData* data, uint16_t channels, const float* scratch)
{
    if (state == nullptr || misaligned(state, 8)) {
        return kMmhfFloatApplyNoState;
    }
    if (shared == nullptr || shared->useSetB > 1) {
        return kMmhfFloatBadSharedArea;
    }
    if (const int32_t error = pointer_code(data, kMmhfFloatNoFreqData, kMmhfFloatFreqDataMisaligned)) {
        return error;
    }
    if (data->echoFlag > 1) {
        return kMmhfFloatBadEchoFlag;
    }
    if (data->bandMode > 1) {
        return kMmhfFloatBadBandMode;
    }
    if (const int32_t error = pointer_code(data->gains[0], kMmhfFloatNoSpeechMask, kMmhfFloatSpeechMaskMisaligned)) {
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
    if (const int32_t error = pointer_code(main, kMmhfFloatNoMainSpectrum, kMmhfFloatMainSpectrumMisaligned)) {
        return error;
    }
    if (second == nullptr && band->micCount == 1) {
        return 0;
    }
    return pointer_code(second, kMmhfFloatNoSecondSpectrum, kMmhfFloatSecondSpectrumMisaligned);
}

int32_t AudioVoiceMmhfApplyOutCheck(const MmhfFloatBandState* band, const VqeFreqData* data, uint32_t use_set_b,
                                    uint16_t channels)
{
    for (int channel = band->micCount; channel < channels; ++channel) {
        if (const int32_t error = pointer_code(spectrum_of(*data, use_set_b, channel, band->index),
                                               kMmhfFloatNoFurtherSpectrum, kMmhfFloatFurtherSpectrumMisaligned)) {
            return error;
        }
    }
    return 0;
}

void AudioVoiceMmhfGainApply(const MmhfFloatBandState* band, const VqeSharedFloatArea* shared, float* spectrum,
                             uint32_t use_dereverb, const float* gain)
{
    const bool lowest = band->index == 0;
    const float* const source = lowest && use_dereverb == 1 ? shared->dereverbSpectrum : spectrum;
    if (lowest && band->fftLength == 1024) {
        scale_bins<4>(source, gain, kBins - 1, spectrum);
    } else {
        scale_bins<2>(source, gain, band->fftLength / 2, spectrum);
    }
}

int32_t AudioVoiceMmhfApply(MmhfFloatState* state, VqeSharedFloatArea* shared, VqeFreqData* data, uint16_t channels,
                            float* scratch)
{
    if (const int32_t error = AudioVoiceMmhfApplyPreCheck(state, shared, data, channels, scratch)) {
        return error;
    }
    std::fill_n(scratch, kGainFloats, 0.0f);
    for (int index = 0; index < (data->bandMode == 1 ? kMaxBands : 1); ++index) {
        if (const int32_t error = apply_band(*state, index, *shared, *data, channels, scratch)) {
            return error;
        }
    }
    return 0;
}

}  // extern "C"

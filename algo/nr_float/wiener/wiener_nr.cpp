// The reducer's operations: checks, set-up, and the way through the bands.
#include "algo/nr_float/wiener/wiener_nr.h"

#include <algorithm>
#include <cstring>

#include "algo/common/carver.h"
#include "algo/common/checks.h"
#include "algo/common/rules.h"
#include "algo/float_frame/idioms.h"
#include "algo/nr_float/wiener/wiener_band.h"

namespace {

constexpr float kCepKeepThreshold = 0.16f;
constexpr float kCepBoost = 1.1f;
constexpr float kFirstPower = 1e-10f;        // of the frame before the first
constexpr float kFirstMinimum48k = 5000.0f;  // power
constexpr int kUnitGains = 514;              // floats at the start of the scratch

// The field is a pointer to member, so that one loop can test every row against its own limits and
// answer with its own code.
struct Range {
    int16_t PmwfParams::*field;
    int16_t least;
    int16_t most;
    PmwfCode code;
};

// The rows are tested from the top, so their order decides which code is returned when several
// values are wrong. attenuationGainPerMille has no row; a negative one is raised to 0 when the
// parameters are copied.
constexpr Range kRanges[] = {
    {&PmwfParams::priorSnrFloorQ15, 1, 32767, kPmwfPriorSnrFloorOutOfRange},
    {&PmwfParams::gainFloorQ15, 1, 32767, kPmwfGainFloorOutOfRange},
    {&PmwfParams::unusedRatio, 0, 80, kPmwfUnusedRatioOutOfRange},
    {&PmwfParams::harmonicRatioPercent, 100, 1100, kPmwfHarmonicRatioOutOfRange},
    {&PmwfParams::unusedMode, 0, 2, kPmwfUnusedModeOutOfRange},
    {&PmwfParams::presenceFrameThreshold, 1, 60, kPmwfFrameThresholdOutOfRange},
    {&PmwfParams::presenceTraceThreshold, 2, 100, kPmwfTraceThresholdOutOfRange},
    {&PmwfParams::speechSnrDb, 0, 20, kPmwfSpeechSnrOutOfRange},
    {&PmwfParams::snrSmoothing, 5000, 10000, kPmwfSnrSmoothingOutOfRange},
    {&PmwfParams::presenceSmoothing, 5000, 10000, kPmwfPresenceSmoothingOutOfRange},
    {&PmwfParams::noiseSmoothing, 5000, 10000, kPmwfNoiseSmoothingOutOfRange},
    {&PmwfParams::holdSmoothing, 5000, 10000, kPmwfHoldSmoothingOutOfRange},
    {&PmwfParams::micsUsed, 1, 2, kPmwfMicsOutOfRange},
};

// Init and SetParams both count the bands with this, so that SetParams visits just the bands that
// Init has set up. The frame's own count comes from data->bands().
int bands_of_rate(int32_t rate)
{
    return rate == 48000 ? kMaxBands : 1;
}

int32_t check_frame(const VqeFreqData* data)
{
    if (const int32_t code = pointer_code(data, kPmwfNoFrame, kPmwfFrameMisaligned); code != 0) {
        return code;
    }
    if (data->echoFlag > 1) {
        return kPmwfEchoFlagOutOfRange;
    }
    // The flags are checked before data->bands() is first asked for a count.
    if (data->bandMode > 1) {
        return kPmwfBandModeOutOfRange;
    }
    for (int b = 0; b < data->bands(); ++b) {
        if (const int32_t code = pointer_code(data->gains[b], kPmwfNoIndicator, kPmwfIndicatorMisaligned); code != 0) {
            return code;
        }
    }
    return 0;
}

int32_t check_call(const PmwfState* state, const VqeFreqData* data, uint16_t channels, uint16_t spectrum_set)
{
    if (const int32_t code = pointer_code(state, kPmwfNoState, kPmwfStateMisaligned); code != 0) {
        return code;
    }
    if (spectrum_set > 1) {
        return kPmwfUnknownSpectrumSet;
    }
    if (const int32_t code = check_frame(data); code != 0) {
        return code;
    }
    if (bad_channel_count(channels)) {
        return kPmwfChannelsOutOfRange;
    }
    // The frame may ask for more bands than the state has. A state set up at 16 kHz has null
    // entries behind the first, so a frame with several bands ends here, before any band is
    // touched.
    return std::count(state->bandTable, state->bandTable + data->bands(), nullptr) > 0 ? kPmwfBandMissing : 0;
}

int32_t check_band(const PmwfBandState* band)
{
    if (misaligned(band, 8)) {
        return kPmwfStateMisaligned;
    }
    // The set-up leaves kInitialised, and AudioVoicePmwfSetParams alone turns it into kReady. A
    // band without parameters would run with floors and thresholds of 0.
    if (band->tag != pmwf::kReady) {
        return kPmwfApplyWithoutParams;
    }
    // The guard words stand between the groups of fields, so a write past the end of a group is
    // likely to change one of them.
    for (const uint32_t guard : {band->guard1, band->guard2, band->guard3, band->guard4, band->guard5, band->guard6,
                                 band->guard7, band->guard8}) {
        if (guard != kGuardWord) {
            return kPmwfGuardBroken;
        }
    }
    return 0;
}

int32_t check_microphones(const PmwfBandState& band, const PmwfBandFrame& frame)
{
    const int32_t code = pointer_code(frame.mic0, kPmwfNoMic0, kPmwfMic0Misaligned);
    // mic1 is tested only if mic0 passed and the band uses both microphones. With one microphone
    // it may be null, since it is not read.
    return code != 0 || band.micsUsed < 2 ? code : pointer_code(frame.mic1, kPmwfNoMic1, kPmwfMic1Misaligned);
}

}  // namespace

extern "C" {

int32_t AudioVoicePmwfGetSize(uint32_t* size)
{
    if (const int32_t code = pointer_code(size, kPmwfNoSize, kPmwfSizeMisaligned, 4); code != 0) {
        return code;
    }
    *size = sizeof(PmwfState);
    return 0;
}

int32_t AudioVoicePmwfInit(PmwfState* state, uint8_t channels, uint32_t rate, int16_t fft_length)
{
    if (const int32_t code = pointer_code(state, kPmwfInitNoState, kPmwfInitStateMisaligned); code != 0) {
        return code;
    }
    if (!known_rate(rate)) {
        return kPmwfUnknownRate;
    }
    if (outside(channels, 1, 2)) {
        return kPmwfInitChannelsOutOfRange;
    }
    if (!known_fft_length(fft_length)) {
        return kPmwfUnknownFftLength;
    }
    // All checks come before this, so a refused call leaves the state as it was. The zeros are
    // needed: they empty the rings and counters, and leave the table null for bands that are not
    // set up.
    std::memset(state, 0, sizeof(*state));
    state->sampleRate = static_cast<int32_t>(rate);
    for (int b = 0; b < bands_of_rate(state->sampleRate); ++b) {
        // The table points into the state itself. A state copied or moved to another address would
        // still refer to the old one, and needs a new Init.
        state->bandTable[b] = &state->bands[b];
        AudioVoicePmwfSubBandInit(state->bandTable[b], b, channels, fft_length, rate);
    }
    return 0;
}

void AudioVoicePmwfSubBandInit(PmwfBandState* band, int32_t band_index, uint8_t channels, int16_t fft_length,
                               uint32_t rate)
{
    // This holds until the parameters are set, which replace it with their own micsUsed.
    band->micsUsed = channels;
    band->bandIndex = band_index;
    band->fftLength = static_cast<uint16_t>(fft_length);
    band->sampleRate = static_cast<uint16_t>(rate);
    // The FFT length and the rate must be stored by now, because the window sizes and first values
    // are derived from them.
    AudioVoicePmwfSubBandInitPara(band);
    AudioVoiceHarmInit(&band->harmMic0, band->fftLength);
    AudioVoiceHarmInit(&band->harmTcs, band->fftLength);
    AudioVqeVoiceFloatFftInitFloat32(band->fftLength / 2, &band->halfFft, band->halfFftTables);
    AudioVqeVoiceFloatFftInitFloat32(band->fftLength, &band->fft, band->fftTables);
    band->guard1 = band->guard2 = band->guard3 = band->guard4 = kGuardWord;
    band->guard5 = band->guard6 = band->guard7 = band->guard8 = kGuardWord;
    band->tag = pmwf::kInitialised;
}

void AudioVoicePmwfSubBandInitPara(PmwfBandState* band)
{
    band->tag = pmwf::kSettingUp;
    band->cepMinLag = kHarmMinLag;
    band->cepMaxLag = kHarmMaxLag;
    band->cepKeepThreshold = kCepKeepThreshold;
    band->cepBoost = kCepBoost;
    // 31 Hz and 250 Hz to each side
    band->shortHalf = band->fftLength == 1024 ? 2 : 1;
    // With 1024 points the long window has 2 · 16 + 1 = 33 bins, with 512 it has 17. The windows
    // are odd so that each has a middle bin.
    band->longHalf = band->fftLength == 1024 ? 16 : 8;
    band->shortWindow = static_cast<int16_t>(2 * band->shortHalf + 1);
    band->longWindow = static_cast<int16_t>(2 * band->longHalf + 1);
    // A quarter of the FFT length is half of the bins: 256 of 512 with 1024 points.
    band->ddaBins = band->cepBins = static_cast<int16_t>(band->fftLength / 4);

    const int bins = band->bins();
    // Together with the zeroed elements 01 this is the identity matrix, which can be inverted
    // before any noise has been seen.
    std::fill_n(band->noiseCov[pmwf::k00], bins, 1.0f);
    std::fill_n(band->noiseCov[pmwf::k11], bins, 1.0f);
    std::fill_n(band->enhPow, bins, kFirstPower);
    std::fill_n(band->noisePrev, bins, kFirstPower);
    // At other rates minPow keeps the 0 of the cleared state.
    if (band->sampleRate == 48000) {
        std::fill_n(band->minPow, bins, kFirstMinimum48k);
    }
}

int32_t ZelvoPmwfCheckParams(const PmwfParams* params)
{
    for (const Range& range : kRanges) {
        if (outside(params->*range.field, range.least, range.most)) {
            return range.code;
        }
    }
    return 0;
}

void AudioVoicePmwfParamSetCopy(PmwfBandState* band, const PmwfParams* params)
{
    band->params = *params;
    // Q15 has 32768 for 1, so 16384 becomes 0.5. The accepted range starts at 1, which keeps both
    // floors above 0.
    band->gainFloor = params->gainFloorQ15 / 32768.0f;
    band->xiFloor = params->priorSnrFloorQ15 / 32768.0f;
    band->harmThreshold = params->harmonicRatioPercent / 100.0f;
    band->sapPsiThreshold = params->presenceFrameThreshold;
    band->sapXiThreshold = params->presenceTraceThreshold;
    band->attenGain = std::max<int>(params->attenuationGainPerMille, 0) / 1000.0f;
    band->micsUsed = params->micsUsed;
}

int32_t AudioVoicePmwfSetParams(PmwfState* state, const PmwfParams* params)
{
    if (const int32_t code = pointer_code(state, kPmwfSetNoState, kPmwfSetStateMisaligned); code != 0) {
        return code;
    }
    if (const int32_t code = pointer_code(params, kPmwfSetNoParams, kPmwfSetParamsMisaligned); code != 0) {
        return code;
    }
    // The parameters are checked as a whole before the first band takes them, so a value out of
    // range changes nothing.
    if (const int32_t code = ZelvoPmwfCheckParams(params); code != 0) {
        return code;
    }
    if (!known_rate(state->sampleRate)) {
        return kPmwfStoredRateUnknown;
    }
    for (int b = 0; b < bands_of_rate(state->sampleRate); ++b) {
        PmwfBandState* const band = state->bandTable[b];
        // kReady is accepted too, so parameters can be changed between frames. The copy leaves the
        // rings and the noise estimates alone.
        if (band == nullptr || (band->tag != pmwf::kInitialised && band->tag != pmwf::kReady)) {
            return kPmwfNotInitialised;
        }
        AudioVoicePmwfParamSetCopy(band, params);
        band->tag = pmwf::kReady;
    }
    return 0;
}

int32_t AudioVoicePmwfDataOutCheck(const VqeFreqData* data, int32_t band, int32_t first_channel, int32_t channels)
{
    // The caller starts behind the microphones in use, which check_microphones has tested. With
    // one microphone used and two channels, channel 1 is tested here, because it gets the gains as
    // well. If first_channel equals channels, there is nothing to test.
    for (int channel = first_channel; channel < channels; ++channel) {
        for (const int set : {kSetB, kSetA}) {
            const float* const spectrum = data->entries[set + channel][band];
            if (const int32_t code = pointer_code(spectrum, kPmwfNoChannel, kPmwfChannelMisaligned); code != 0) {
                return code;
            }
        }
    }
    return 0;
}

void AudioVoicePMWFGainMultiplyFreqData(VqeFreqData* data, uint16_t spectrum_set, int32_t band, int32_t half_length,
                                        int32_t channels, const float* gains)
{
    // The channels share one set of gains, so the level and phase between them stay as they were.
    for (int channel = 0; channel < channels; ++channel) {
        float* const spectrum = data->spectrum(spectrum_set, channel, band);
        float_frame::apply_gains(spectrum, gains, spectrum, half_length);
    }
}

int32_t AudioVoicePmwfApply(PmwfState* state, const void*, VqeFreqData* data, uint16_t channels, uint16_t spectrum_set,
                            void* scratch)
{
    if (scratch == nullptr) {
        return kPmwfNoScratch;
    }
    float* const unit_gains = static_cast<float*>(scratch);
    // This is written before the other arguments are checked, so even a refused call changes the
    // start of the scratch.
    std::fill_n(unit_gains, kUnitGains, 1.0f);
    if (const int32_t code = check_call(state, data, channels, spectrum_set); code != 0) {
        return code;
    }

    Carver memory = carve(unit_gains + kUnitGains, kPmwfScratchBytes - kUnitGains * sizeof(float));
    for (int b = 0; b < data->bands(); ++b) {
        PmwfBandState* const band = state->bandTable[b];
        if (const int32_t code = check_band(band); code != 0) {
            return code;
        }
        // Band 0 has to run first: it starts with the flag cleared, may set it during its frame,
        // and the higher bands then take over the result.
        band->attenFlag = b == 0 ? int16_t{0} : state->bandTable[0]->attenFlag;
        float_frame::count_frame(band->frameCount);

        const PmwfBandFrame frame = {.mic0 = data->spectrum(spectrum_set, 0, b),
                                     .mic1 = data->spectrum(spectrum_set, 1, b),
                                     .gains = memory.take<float>(band->bins() * sizeof(float)),
                                     .indicator = data->gains[b]};
        if (const int32_t code = check_microphones(*band, frame); code != 0) {
            return code;
        }
        // A band's pointers are checked just before its turn. If a later band is refused, the
        // earlier ones already have their gains applied.
        if (const int32_t code = AudioVoicePmwfDataOutCheck(data, b, band->micsUsed, channels); code != 0) {
            return code;
        }
        band->noiseHold = data->echoFlag;
        // The gains must be complete before they are applied, because frame.mic0 is the very
        // spectrum that the next call overwrites.
        AudioVoicePMWFWfnrApply(band, &frame, band->bins(), memory.rest<void>());
        AudioVoicePMWFGainMultiplyFreqData(data, spectrum_set, b, band->bins(), channels, frame.gains);
    }
    return 0;
}

}  // extern "C"

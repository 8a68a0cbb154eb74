// The beamformer's operations: checks, parameters, and the outputs of a frame.
#include "algo/multimic_float/beamformer/beamformer.h"

#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/rules.h"
#include "algo/multimic_float/beamformer/state.h"

using namespace mic_array;

namespace {

// Guards and drives the beamformer, whose sound processing lies in the Zelvo functions.
// AudioBeamformInit clears the state, AudioBeamformSetParams makes it ready, and only then does
// AudioBeamformApply accept frames; `phase` records how far a state has come. The checks run
// before the work and return the code of the first failure, or 0. In a frame, the scratch memory
// carries the three beams from Zelvo_BF_Process through the optional canceller to write_outputs.
constexpr int kWidestSpacingMm = 200;
constexpr float kFirstUncertainty = 0.1f;
constexpr int16_t kDirectionMode = 1;  // the finder has no other

// Init sets the five words and nothing here changes them again, so a different value means that
// something has written over the state. Apply then refuses frames until Init is called again.
bool guards_hold(const BeamformState& state)
{
    return state.guard1 == kGuard && state.guard2 == kGuard && state.guard3 == kGuard && state.guard4 == kGuard &&
           state.guard5 == kGuard;
}

// Before the parameters are set micCount is 0, so no single spectrum is looked at; check_frame
// then ends at the phase.
int32_t check_spectra(const BeamformState& state, float* const* spectra)
{
    int32_t error = pointer_code(spectra, kBeamformNoSpectra, kBeamformSpectraMisaligned, 4);
    for (int mic = 0; mic < state.micCount && error == 0; ++mic) {
        error = pointer_code(spectra[mic], kBeamformNoSpectrum, kBeamformSpectrumMisaligned);
    }
    return error;
}

// The order decides which code a call with several faults gets, and the state comes first because
// the later checks read it. The phase is last: a null weight pointer is reported even if the
// parameters are missing too.
int32_t check_frame(const BeamformState* state, float* const* spectra, const float* weights, int32_t output_mode,
                    const float* scratch)
{
    if (const int32_t error = pointer_code(state, kBeamformApplyNoState, kBeamformApplyStateMisaligned); error != 0) {
        return error;
    }
    if (!guards_hold(*state)) {
        return kBeamformGuardBroken;
    }
    if (const int32_t error = check_spectra(*state, spectra); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(weights, kBeamformNoWeights, kBeamformWeightsMisaligned); error != 0) {
        return error;
    }
    if (output_mode < kBeamformCentre || output_mode > kBeamformAllBeams) {
        return kBeamformUnknownOutput;
    }
    if (const int32_t error = pointer_code(scratch, kBeamformNoScratch, kBeamformScratchMisaligned); error != 0) {
        return error;
    }
    return state->phase == kReady ? 0 : kBeamformApplyWithoutParams;
}

// A shorter transform has every second bin of the table's.
void copy_steering(BeamformState& state, const float* steering)
{
    const int stride = kSteeringBins / state.bins;
    for (int i = 0; i < 2 * kBeams * state.micCount * state.bins; ++i) {
        // One stride serves the whole table because its rows shrink in the same proportion as the
        // bins. With 256 bins, i = 259 is bin 3 of row 1 and reads entry 518, which is bin 6 of
        // row 1 in rows of 512.
        state.steering[i] = steering[stride * i];
    }
}

// Reads the beams from the work space, not from the spectra, so writing one output can't spoil the
// next. Three beams fit since there are at least 4 microphones. Spectra beyond the chosen outputs
// aren't written here.
void write_outputs(const Spectrum* beams, int floats, int32_t output_mode, float* const* spectra)
{
    if (output_mode == kBeamformCentre) {
        std::copy_n(beams[kCentre], floats, spectra[0]);
    } else if (output_mode == kBeamformStereo) {
        for (int i = 0; i < floats; ++i) {
            spectra[0][i] = 0.5f * (beams[kFirstSide][i] + beams[kCentre][i]);
            spectra[1][i] = 0.5f * (beams[kSecondSide][i] + beams[kCentre][i]);
        }
    } else {
        for (int beam = 0; beam < kBeams; ++beam) {
            std::copy_n(beams[beam], floats, spectra[beam]);
        }
    }
}

}  // namespace

extern "C" {

int32_t AudioBeamformGetSize(uint32_t* size)
{
    if (const int32_t error = pointer_code(size, kBeamformNoSize, kBeamformSizeMisaligned, 4); error != 0) {
        return error;
    }
    *size = kBeamformStateBytes;
    return 0;
}

int32_t AudioBeamformInit(BeamformState* state, int32_t fft_length)
{
    if (const int32_t error = pointer_code(state, kBeamformInitNoState, kBeamformInitStateMisaligned); error != 0) {
        return error;
    }
    if (!known_fft_length(fft_length)) {
        return kBeamformUnknownFftLength;
    }
    std::memset(state, 0, sizeof(*state));
    state->bins = static_cast<int16_t>(fft_length / 2);
    state->fftLength = static_cast<int16_t>(fft_length);
    // With sectorFromDeg at 0 after the clearing, the sector spans the whole range from 0 to 180
    // degrees.
    state->sectorToDeg = 2 * kBroadside;
    for (int side = 0; side < 2; ++side) {
        std::ranges::fill(state->blocking[side].uncertainty, kFirstUncertainty);
        std::ranges::fill(state->cancelling[side].uncertainty, kFirstUncertainty);
    }
    AudioVoiceHarmInit(&state->harmonics, static_cast<uint16_t>(fft_length));
    state->phase = kInitialised;
    state->guard1 = state->guard2 = state->guard3 = state->guard4 = state->guard5 = kGuard;
    return 0;
}

int32_t AudioBeamformCheckParams(const BeamformParams* params)
{
    if (params == nullptr) {
        return kBeamformSetNoParams;
    }
    // The first entry that is true gives the code, so 5 microphones spaced at 201 mm are reported
    // as a bad count. The order of the entries is thus part of the interface.
    return first_failure({{!known_mic_count(params->micCount), kBeamformBadMicCount},
                          {params->spacingMm > kWidestSpacingMm, kBeamformSpacingOutOfRange},
                          {params->sectorBelowDeg > kBroadside, kBeamformSectorBelowOutOfRange},
                          {params->sectorAboveDeg > kBroadside, kBeamformSectorAboveOutOfRange},
                          {params->sidelobeCanceller > 1, kBeamformSwitchOutOfRange}});
}

int32_t AudioBeamformSetParams(BeamformState* state, const BeamformParams* params, const float* steering)
{
    for (const int32_t error : {pointer_code(state, kBeamformSetNoState, kBeamformSetStateMisaligned),
                                pointer_code(params, kBeamformSetNoParams, kBeamformSetParamsMisaligned),
                                pointer_code(steering, kBeamformNoSteering, kBeamformSteeringMisaligned)}) {
        if (error != 0) {
            return error;
        }
    }
    // Also catches memory that was merely zeroed, as 0 is neither of the two phases. A state that
    // is ready may be given new parameters without another Init.
    if (state->phase != kInitialised && state->phase != kReady) {
        return kBeamformNotInitialised;
    }
    // The last check before the first write: parameters refused up to here leave the earlier ones
    // in force.
    if (const int32_t error = AudioBeamformCheckParams(params); error != 0) {
        return error;
    }
    state->micCount = static_cast<int16_t>(params->micCount);
    state->spacingM = params->spacingMm / 1000.0f;
    // 30 degrees below and 45 above broadside give a sector from 60 to 135.
    state->sectorFromDeg = static_cast<float>(kBroadside - params->sectorBelowDeg);
    state->sectorToDeg = static_cast<float>(kBroadside + params->sectorAboveDeg);
    state->cancellerOn = params->sidelobeCanceller;
    // Needs the new micCount, which sets how much of the table is read.
    copy_steering(*state, steering);
    if (const int32_t error = Zelvo_QEL_TV_DOA_Init(&state->direction, state->micCount, kDirectionMode,
                                                    state->fftLength, state->spacingM);
        error != 0) {
        return error;
    }
    state->phase = kReady;
    return 0;
}

int32_t AudioBeamformGetParams(const BeamformState* state, BeamformParams* params)
{
    if (const int32_t error = pointer_code(state, kBeamformGetNoState, kBeamformGetStateMisaligned); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kBeamformGetNoParams, kBeamformGetParamsMisaligned); error != 0) {
        return error;
    }
    if (state->phase != kReady) {
        return kBeamformGetWithoutParams;
    }
    params->micCount = static_cast<uint16_t>(state->micCount);
    // The spacing went through a division by 1000 in float, so the product may miss the whole
    // number slightly; each value from 0 to 200 has to come back as it was given.
    params->spacingMm = static_cast<uint16_t>(fix::to_int32(state->spacingM * 1000.0f));
    params->sectorBelowDeg = static_cast<uint16_t>(fix::to_int32(kBroadside - state->sectorFromDeg));
    params->sectorAboveDeg = static_cast<uint16_t>(fix::to_int32(state->sectorToDeg - kBroadside));
    return 0;
}

int32_t AudioBeamformApply(BeamformState* state, float* const* spectra, float* weights, int32_t output_mode,
                           float* scratch)
{
    if (const int32_t error = check_frame(state, spectra, weights, output_mode, scratch); error != 0) {
        return error;
    }
    BeamformWork& work = *reinterpret_cast<BeamformWork*>(scratch);
    const float angle = Zelvo_BF_Process(state, spectra, &work);
    if (state->cancellerOn == 1) {
        // Both limits are exclusive: in a sector from 60 to 120, a source found at exactly 60
        // counts as outside.
        const bool in_sector = state->sectorFromDeg < angle && angle < state->sectorToDeg;
        Zelvo_BF_GSC(state, work.beams, weights, in_sector, &work.canceller);
        // Takes the place of the centre beam, so the stereo output mixes the cancelled centre with
        // side beams that are as they were.
        std::copy_n(state->cancelled, state->fftLength, work.beams[kCentre]);
    }
    write_outputs(work.beams, state->fftLength, output_mode, spectra);
    return 0;
}

}  // extern "C"

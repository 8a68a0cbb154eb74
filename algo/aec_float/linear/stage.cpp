// One linear stage: both filters on the same input, and the better of them in each bin.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr int8_t kNoFlags[kMaxBins + 1] = {};

// The echo and error come from the coefficients as they were before this frame; the update then
// changes the coefficients but leaves both outputs as they are.
void step_nlms(AecNlmsRecord& nlms, const float* input, float* echo, float* error)
{
    PerBin error_power;
    AudioVqeAecFilter(&nlms, input, echo, error, nlms.binCount);
    AudioVqeAecPowerFloat(error, error_power.data(), nlms.binCount);
    AudioVqeAecFilterUpdateNlms(&nlms, error, error_power.data(), nlms.binCount);
}

// A tie goes to the Kalman filter.
void take_smaller(const Spectrum& nlms_error, const Spectrum& kalman_error, float* out, int bins)
{
    for (int k = 0; k < bins; ++k) {
        const Bin nlms = bin_at(nlms_error.data(), k);
        const Bin kalman = bin_at(kalman_error.data(), k);
        // The choice is made anew in each bin, with real and imaginary part from the same filter.
        // Error powers of 4 for Kalman and 1 for NLMS take the NLMS bin.
        const bool nlms_wins = power_of(kalman) > power_of(nlms);
        set_bin(out, k, {nlms_wins ? nlms.re : kalman.re, nlms_wins ? nlms.im : kalman.im});
    }
}

}  // namespace

// Both filters run and adapt in every call, whichever wins, so each is ready to take over. The
// input is scaled in place, and inputGain must not be 0, since the outputs are divided by it at
// the end.
void AudioVqeAecTwoAdaptiveFilter(const AudioVqeAecState* state, AecStageBlock* block, float* input, float* a_priori,
                                  float* main, float* nlms_echo)
{
    AecNlmsRecord& nlms = *block->nlms;
    AecKalmanRecord& kalman = *block->kalman;
    const int16_t bins = state->binCount;
    // The pointers must be current before either filter runs, since prediction and update both
    // read the reference through them.
    find_partition_spectra(*state, nlms);
    find_partition_spectra(*state, kalman);
    scale_bins(input, 0, bins + 1, block->inputGain);

    Spectrum nlms_error;
    Spectrum kalman_error;
    step_nlms(nlms, input, nlms_echo, nlms_error.data());
    AudioVqeAecKalmanFilter(&kalman, input, kalman_error.data(), kNoFlags, bins, state->ringLen);
    take_smaller(nlms_error, kalman_error, a_priori, bins);

    // Both filters have adapted by now, so a second pass over the same input gives the error that
    // the new coefficients leave. Its echo goes to a local array, and nlms_echo keeps the first
    // estimate. Without this pass, main repeats a_priori.
    if (block->aPosteriori == 1) {
        Spectrum echo;
        AudioVqeAecFilter(&nlms, input, echo.data(), nlms_error.data(), bins);
        AudioVqeAecFilter2(&kalman, input, echo.data(), kalman_error.data(), kalman.coef, bins);
        take_smaller(nlms_error, kalman_error, main, bins);
    } else {
        std::copy_n(a_priori, 2 * bins, main);
    }

    for (float* spectrum : {input, a_priori, main}) {
        scale_bins(spectrum, 0, bins, 1.0f / block->inputGain);
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioVqeAecNlmsAdaptiveFilter(const AudioVqeAecState* state, AecStageBlock* block, const float* input,
                                   float* error)
{
    Spectrum echo;
    find_partition_spectra(*state, *block->nlms);
    step_nlms(*block->nlms, input, echo.data(), error);
    // Overwrites the first error with that of the updated coefficients.
    if (block->aPosteriori == 1) {
        AudioVqeAecFilter(block->nlms, input, echo.data(), error, state->binCount);
    }
}

void AudioVqeAecKalmanAdaptiveFilter(const AudioVqeAecState* state, AecStageBlock* block, const float* input,
                                     float* error)
{
    AecKalmanRecord& kalman = *block->kalman;
    find_partition_spectra(*state, kalman);
    AudioVqeAecKalmanFilter(&kalman, input, error, kNoFlags, state->binCount, state->ringLen);
    if (block->aPosteriori == 1) {
        Spectrum echo;
        AudioVqeAecFilter2(&kalman, input, echo.data(), error, kalman.coef, state->binCount);
    } else {
        // Without a second pass, the first error is scaled by the Kalman record's factor for each
        // bin instead. Unlike in the stage with two filters, inputGain plays no part here.
        apply_gains(error, kalman.posteriorFactor.data(), error, state->binCount + 1);
    }
}

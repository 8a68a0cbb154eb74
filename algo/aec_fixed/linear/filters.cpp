// Both filters of one reference, and the choice between their errors.
#include "algo/aec_fixed/state.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/kalman.h"

using namespace aec_fixed;

namespace {

// Runs an NLMS filter and, where the mode or tuning asks for it, a Kalman filter on the same
// input, and keeps the quieter error in each bin. The result is then held against the input's
// power and weighted by the Kalman gain. The work area's errorPower follows frame.error through
// these steps and has to be brought up to date whenever that error changes. Each pass leaves its
// results in frame.error and frame.weighted, and a second pass takes the weighted one as its
// input.
constexpr int32_t kMicPowerKeepQ31 = q31(0.9);
constexpr int32_t kLeastWeightQ31 = q31(0.5);
constexpr int kAmplitudeBits = 6;  // of the shared record's micAmplitude

struct Work {
    int64_t errorPower[kMaxBins];
    int32_t kalmanError[kSpectrumWords];
    int32_t kalmanGainQ31[kMaxBins];
};
static_assert(sizeof(Work) <= kWorkBytes);

void export_error_ratio(const AudioAecState& state, AudioCommonState& common, int32_t* amplitudes)
{
    const int bins = state.binCount + 1;
    // The shift gives the amplitudes 6 fraction bits like micAmplitude, so their quotient is a
    // plain ratio: an error a quarter of the microphone gives 8192 in Q15.
    AudioCommonQuickAmplitude(state.frame.error, static_cast<uint32_t>(bins), kAmplitudeBits - state.specExp,
                              amplitudes);
    AudioCommonVecvec2sLdivideQ(amplitudes, common.micAmplitude, 15, bins, common.upExport);
}

void measure_error(const AudioAecState& state, AecFilterChannel& channel, Work& work)
{
    AecAutoCorrelationB(state.frame.error, work.errorPower, channel.errPowFast, channel.errPowSlow, state.binCount);
}

void run_kalman(const AudioAecState& state, AecFilterChannel& channel, Work& work)
{
    constexpr int32_t kAdaptEveryBin = 1;
    // The Kalman update learns from the error its old weights make, so this must run first.
    AecFilter(&state, &channel, state.frame.input, work.kalmanError, channel.kalmanWeights);
    AudioCommonFilterKalman(channel.kalmanWeights, channel.kalmanCov, channel.kalmanAux, channel.partCount,
                            spectra_by_age(state, channel).data(), work.kalmanError, work.kalmanGainQ31, nullptr,
                            kAdaptEveryBin, state.binCount);
    if (state.tuning.nlmsRefilter == 1) {
        AecFilter(&state, &channel, state.frame.input, work.kalmanError, channel.kalmanWeights);
    }
}

void take_smaller_error(AudioAecState& state, Work& work)
{
    const int bins = state.binCount;
    int32_t* const error = state.frame.error;
    for (int k = 0; k < bins; ++k) {
        const int64_t power = state.linear.kalmanPower[k] = power_at(work.kalmanError, k);
        // Decided bin by bin, and a tie stays with the NLMS filter: powers of 90 against 100 take
        // the Kalman error, 100 against 100 don't.
        const int32_t* const better = power < work.errorPower[k] ? work.kalmanError : error;
        error[2 * k] = better[2 * k];
        error[2 * k + 1] = better[2 * k + 1];
        // Keeps the power matched to the error just chosen, as limit_to_input relies on it.
        work.errorPower[k] = std::min(power, work.errorPower[k]);
    }
}

// A filter that is wrong must not make a bin louder than it came.
void limit_to_input(AudioAecState& state, const Work& work, bool input_is_microphone)
{
    // The Kalman error's power has served its purpose by now, so its array is reused for the
    // input's.
    int64_t* const input_power = state.linear.kalmanPower;
    for (int k = 0; k < state.binCount; ++k) {
        input_power[k] = power_at(state.frame.input, k);
    }
    // In the second pass the input is what the first one left, which would falsify the
    // microphone's smoothed power and nearDb.
    if (input_is_microphone) {
        AecSmooth2(input_power, state.stats.micPowSmooth, kMicPowerKeepQ31, state.binCount);
        state.nearDb = band_level(state, input_power, kSpeechBand);
    }
    AecAdjustSignal(&state, state.frame.error, state.frame.error, work.errorPower, input_power);
}

void weigh_error(const AudioAecState& state, const int32_t* gain_q31)
{
    const int bins = state.binCount;
    for (int k = 0; k < bins; ++k) {
        // A bin loses at most half its amplitude here: a gain of 0.3 is raised to 0.5, one of 0.8
        // stays.
        const int32_t weight_q31 = std::max(gain_q31[k], kLeastWeightQ31);
        state.frame.weighted[2 * k] = mul_round_q31(state.frame.error[2 * k], weight_q31);
        state.frame.weighted[2 * k + 1] = mul_round_q31(state.frame.error[2 * k + 1], weight_q31);
    }
}

}  // namespace

void AecFilter(const AudioAecState* state, const AecFilterChannel* channel, const int32_t* input, int32_t* error,
               const int32_t* weights_q28)
{
    AudioCommonFiltering(input, spectra_by_age(*state, *channel).data(), weights_q28, error, channel->partCount,
                         state->binCount);
}

void AecTwoAdaptiveFilter(AudioAecState* state, AudioCommonState* common, AecFilterChannel* channel, void* work_area,
                          int16_t pass)
{
    Work& work = *static_cast<Work*>(work_area);
    const AecFrame& frame = state->frame;

    AecFilter(state, channel, frame.input, frame.error, channel->nlmsWeights);
    // True in the last pass: 1 with one reference, 2 with two. kalmanError can be lent for the
    // amplitudes because the Kalman filter hasn't written it yet.
    if (pass == state->secondRefOn + 1) {
        export_error_ratio(*state, *common, work.kalmanError);
    }
    measure_error(*state, *channel, work);
    AecFilterUpdateNlms(state, channel, frame.error, work.errorPower);
    if (state->tuning.nlmsRefilter == 1) {
        AecFilter(state, channel, frame.input, frame.error, channel->nlmsWeights);
        // The new weights changed the error, and the Kalman error must be compared with the power
        // of this one.
        measure_error(*state, *channel, work);
    }

    if (state->devMode != kVoiceHandset || state->tuning.kalmanAlways == 1) {
        run_kalman(*state, *channel, work);
        take_smaller_error(*state, work);
    } else {
        // Stands for a gain of just under 1, so the weighted error is practically the NLMS error
        // itself.
        std::fill_n(work.kalmanGainQ31, state->binCount, kMax32);
    }
    // Must precede weigh_error: in the second pass input and weighted are the same buffer, and
    // weighing would overwrite the input this step measures.
    limit_to_input(*state, work, pass == 1);
    weigh_error(*state, work.kalmanGainQ31);
}

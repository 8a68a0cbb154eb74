#include "algo/aec_car/linear/linear_stage.h"

#include <algorithm>

#include "algo/aec_car/bins.h"
#include "algo/aec_car/linear/spectrum_math.h"
#include "algo/aec_car/tables.h"

using namespace car_aec;

namespace {

constexpr int32_t kLastFrameCount = INT32_MAX - 10;

constexpr float kReferencePowerKeep = 0.9f;
constexpr float kReferencePowerTake = 0.1f;
constexpr int kExchangedFloats = 25;  // bins 0 to 11 and the real part of bin 12

constexpr float kCoherenceWeight = 1.0f / 8;
constexpr int32_t kFramesBeforeGain = 200;  // 1.6 s
constexpr float kMicCoherenceBoost = 1.5f;
constexpr int kHighCoherenceFirstBin = 96;  // 3 kHz
constexpr float kMaxLowCoherence = 0.95f;
constexpr float kMaxHighCoherence = 0.98f;
constexpr float kMinGain = 0.05f;

constexpr int kRatioFirstBin = 160;  // 5 kHz
constexpr int kRatioBins = 64;       // to 7 kHz
constexpr float kRatioPowerFloor = 1e-7f;

int reference_count(const SreCarAecState& state)
{
    return state.two_references == 1 ? 2 : 1;
}

// The window's last 32 values are left out and the frame begins the buffer, so the
// reference leads the microphones by 2 ms: an echo without delay is still causal.
void analyse_reference(SreCarAecState& state, SreCarAecCommon& common, CarAecWork& work, int reference)
{
    const int length = state.window_length;
    const int start = (state.ring_position + state.hop - length + kRingSamples) % kRingSamples;
    const int before_wrap = std::min(length, kRingSamples - start);
    const int16_t* const ring = state.reference_ring[reference];
    const int16_t* const window_q15 = Zelvo_srecar_common_addWinTab30ms_16K.data();
    for (int i = 0; i < before_wrap; ++i) {
        work.frame[i] = static_cast<float>(ring[start + i] * window_q15[i]);
    }
    for (int i = before_wrap; i < length; ++i) {
        work.frame[i] = static_cast<float>(ring[i - before_wrap] * window_q15[i]);
    }
    std::fill(work.frame + length, std::end(work.frame), 0.0f);
    AudioCommonFftProFloat(kFftLength, work.frame, state.reference_history[reference][state.newest_slot], 15, &common,
                           work.filters.kalman.reference_power);
}

void smooth_reference_power(SreCarAecState& state, int reference)
{
    const float* const newest = state.reference_history[reference][state.newest_slot];
    float* const power = state.reference_power[reference];
    for (int k = 0; k < kBins; ++k) {
        power[k] = faded(kReferencePowerKeep * power[k] + kReferencePowerTake * power_of(bin_at(newest, k)));
    }
}

void measure_coherence(SreCarAecState& state, SreCarAecCoherenceStats& stats, const CarAecWork& work)
{
    ZelvoSreCarAecNlpCoherence(&state, &stats, work.mic, state.reference_history[0][state.delay_slot], work.error);
    ZelvoSreCarAecCrossCoh(stats.reference_by_error, stats.error_power, stats.reference_power,
                           state.suppression.error_coherence, kBins);
    ZelvoSreCarAecCrossCoh(stats.reference_by_mic, stats.mic_power, stats.reference_power,
                           state.suppression.mic_coherence, kBins);
}

// The error's coherence counts for more where the microphone was mostly echo.
void suppress_coherent_rest(const SreCarAecSuppressionGains& coherence, float* error)
{
    for (int k = 0; k < kBins; ++k) {
        const float own = coherence.error_coherence[k];
        const float boosted = own * (1.0f + kMicCoherenceBoost * (coherence.mic_coherence[k] - own));
        const float limit = k < kHighCoherenceFirstBin ? kMaxLowCoherence : kMaxHighCoherence;
        const float echo_share = std::min(std::max(own, boosted), limit);
        set_bin(error, k, std::max(1.0f - echo_share, kMinGain) * bin_at(error, k));
    }
}

float high_band_ratio(const CarAecWork& work)
{
    float sum = 0.0f;
    for (int k = kRatioFirstBin; k < kRatioFirstBin + kRatioBins; ++k) {
        const float left = power_of(bin_at(work.error, k)) / std::max(power_of(bin_at(work.mic, k)), kRatioPowerFloor);
        sum += std::min(1.0f, std::sqrt(left));
    }
    return sum / kRatioBins;
}

void clean_microphone(SreCarAecState& state, SreCarAecCommon& common, CarAecWork& work, int mic)
{
    std::copy_n(common.channels[mic].spectrum, 2 * kBins, work.mic);
    set_bin(work.mic, kBins, {});
    ZelvoSreCarAecTwoAdaptivefilterHybird(&state, &state.filters[2 * mic], &state.filters[2 * mic + 1], &work.filters,
                                          work.mic, work.error, work.second_out, work.frame);
    if (mic == 0) {
        ZelvoSreCarAecFilterDelayEstimate(&state);
    }
    std::ranges::copy(work.error, common.linear_error[mic]);
    if (state.coherence_on == 1) {
        measure_coherence(state, state.coherence[mic], work);
        if (state.frame_count > kFramesBeforeGain) {
            suppress_coherent_rest(state.suppression, work.error);
        }
    }
    std::ranges::copy(work.error, common.output_spectrum[mic]);
    common.high_band_ratio[mic] = high_band_ratio(work);
}

}  // namespace

extern "C" {

void ZelvoSreCarAecProcess(SreCarAecState* state, SreCarAecCommon* common, CarAecWork* work, const int16_t* ref0,
                           const int16_t* ref1, int32_t microphones)
{
    state->frame_count = std::min(state->frame_count, kLastFrameCount - 1) + 1;
    ZelvoSreCarAecRefbufferRefresh(state, ref0, ref1);
    ZelvoSreCarAecAddWin(state, common, work);
    for (int mic = 0; mic < std::min(microphones, kMaxMicrophones); ++mic) {
        clean_microphone(*state, *common, *work, mic);
    }
}

void ZelvoSreCarAecRefbufferRefresh(SreCarAecState* state, const int16_t* ref0, const int16_t* ref1)
{
    state->ring_position = static_cast<int16_t>((state->ring_position + state->hop) % kRingSamples);
    const int before_wrap = std::min<int>(state->hop, kRingSamples - state->ring_position);
    for (int reference = 0; reference < reference_count(*state); ++reference) {
        const int16_t* const samples = reference == 0 ? ref0 : ref1;
        int16_t* const ring = state->reference_ring[reference];
        std::copy_n(samples, before_wrap, ring + state->ring_position);
        std::copy(samples + before_wrap, samples + state->hop, ring);
    }
}

void ZelvoSreCarAecAddWin(SreCarAecState* state, SreCarAecCommon* common, CarAecWork* work)
{
    state->newest_slot = static_cast<int16_t>((state->newest_slot + kPartitions - 1) % kPartitions);
    const int references = reference_count(*state);
    for (int reference = 0; reference < references; ++reference) {
        analyse_reference(*state, *common, *work, reference);
    }
    if (references == 2 && state->keep_low_bands == 0) {
        float* const first = state->reference_history[0][state->newest_slot];
        std::swap_ranges(first, first + kExchangedFloats, state->reference_history[1][state->newest_slot]);
    }
    for (int reference = 0; reference < references; ++reference) {
        smooth_reference_power(*state, reference);
    }
}

void ZelvoSreCarAecFilterDelayEstimate(SreCarAecState* state)
{
    int peak = 0;
    float peak_energy = 0.0f;
    for (int j = 0; j < state->delay_partitions; ++j) {
        float energy = 0.0f;
        for (int k = state->delay_first_bin; k <= state->delay_last_bin; ++k) {
            energy += power_of(bin_at(state->filters[0].nlms_weights[j], k));
        }
        if (energy > peak_energy) {
            peak_energy = energy;
            peak = j;
        }
    }
    state->delay_slot = static_cast<int16_t>((state->newest_slot + peak) % kPartitions);
}

void ZelvoSreCarAecNlpCoherence(const SreCarAecState* state, SreCarAecCoherenceStats* stats, const float* mic,
                                const float* reference, const float* error)
{
    const int bins = state->bin_count;
    ZelvoSreCarAecAutoCorrelationA(kCoherenceWeight, error, stats->error_power, bins);
    ZelvoSreCarAecAutoCorrelationA(kCoherenceWeight, mic, stats->mic_power, bins);
    ZelvoSreCarAecAutoCorrelationA(kCoherenceWeight, reference, stats->reference_power, bins);
    ZelvoSreCarAecCrossCorrelationA(kCoherenceWeight, reference, mic, stats->reference_by_mic, bins);
    ZelvoSreCarAecCrossCorrelationA(kCoherenceWeight, reference, error, stats->reference_by_error, bins);
}

}  // extern "C"

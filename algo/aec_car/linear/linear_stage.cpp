/*
 * Turns one hop of reference samples and the microphones' spectra into spectra with the echo taken
 * out. ZelvoSreCarAecProcess puts the samples into the ring, transforms the latest window into the
 * newest history slot, and only then cleans the microphones in turn. Microphone 0 must go first,
 * because its NLMS weights set delaySlot, which the coherence of every microphone uses in the same
 * frame. The work area and the coherences in state.suppression are overwritten for each
 * microphone, so they describe the one cleaned last.
 */
#include "algo/aec_car/linear/linear_stage.h"

#include <algorithm>

#include "algo/aec_car/bins.h"
#include "algo/aec_car/linear/spectrum_math.h"
#include "algo/aec_car/tables.h"
#include "algo/common/counters.h"

using namespace car_aec;

namespace {

constexpr int32_t kLastFrameCount = INT32_MAX - 10;

constexpr int kWindowFractionBits = 15;
constexpr float kReferencePowerMemory = 0.9f;
constexpr float kReferencePowerRate = 0.1f;
constexpr int kExchangedFloats = 25;  // bins 0 to 11 and the real part of bin 12

constexpr float kCoherenceWeight = 1.0f / 8;
// It counts frames, so with the 10 ms hop it is 2 s.
constexpr int32_t kFramesBeforeGain = 200;  // 1.6 s
constexpr float kMicCoherenceBoost = 1.5f;
constexpr int kHighCoherenceFirstBin = 96;  // 3 kHz
constexpr float kMaxLowCoherence = 0.95f;
constexpr float kMaxHighCoherence = 0.98f;
// From 3 kHz up a coherence of 0.98 would leave 0.02, so this floor decides; below, 0.95 already
// leaves 0.05.
constexpr float kMinGain = 0.05f;

constexpr int kRatioFirstBin = 160;  // 5 kHz
constexpr int kRatioBins = 64;       // to 7 kHz
constexpr float kRatioPowerFloor = 1e-7f;

int reference_count(const SreCarAecState& state)
{
    return state.twoReferences == 1 ? 2 : 1;
}

// The window's last 32 values are left out and the frame begins the buffer, so the
// reference leads the microphones by 2 ms: an echo without delay is still causal.
void analyse_reference(SreCarAecState& state, SreCarAecCommon& common, CarAecWork& work, int reference)
{
    const int length = state.windowLen;
    // The window ends with the newest hop. With ringPosition 128, hop 128 and a length of 480 it
    // starts at 128 + 128 - 480 + 1440 = 1216: 224 samples to the ring's end, then 256 from its
    // beginning. Adding kRingSamples keeps the remainder from being negative.
    const int start = (state.ringPosition + state.hop - length + kRingSamples) % kRingSamples;
    const int before_wrap = std::min(length, kRingSamples - start);
    const int16_t* const ring = state.referenceRing[reference];
    const int16_t* const window_q15 = Zelvo_srecar_common_addWinTab30ms_16K.data();
    for (int i = 0; i < before_wrap; ++i) {
        work.frame[i] = static_cast<float>(ring[start + i] * window_q15[i]);
    }
    for (int i = before_wrap; i < length; ++i) {
        work.frame[i] = static_cast<float>(ring[i - before_wrap] * window_q15[i]);
    }
    // frame may still hold an echo estimate or the other reference, which must not reach the
    // transform behind the window.
    std::fill(work.frame + length, std::end(work.frame), 0.0f);
    AudioCommonFftProFloat(kFftLength, work.frame, state.referenceHistory[reference][state.newestSlot],
                           kWindowFractionBits, &common, work.filters.kalman.referencePower);
}

void smooth_reference_power(SreCarAecState& state, int reference)
{
    const float* const newest = state.referenceHistory[reference][state.newestSlot];
    float* const power = state.referencePower[reference];
    for (int k = 0; k < kBins; ++k) {
        power[k] = faded(kReferencePowerMemory * power[k] + kReferencePowerRate * power_of(bin_at(newest, k)));
    }
}

void measure_coherence(SreCarAecState& state, SreCarAecCoherenceStats& stats, const CarAecWork& work)
{
    // Every microphone is compared with reference 0, in the spectrum as old as the strongest echo.
    ZelvoSreCarAecNlpCoherence(&state, &stats, work.mic, state.referenceHistory[0][state.delaySlot], work.error);
    ZelvoSreCarAecCrossCoh(stats.referenceByError, stats.errorPower, stats.referencePower,
                           state.suppression.errorCoherence, kBins);
    ZelvoSreCarAecCrossCoh(stats.referenceByMic, stats.micPower, stats.referencePower, state.suppression.micCoherence,
                           kBins);
}

// The error's coherence counts for more where the microphone was mostly echo.
void suppress_coherent_rest(const SreCarAecSuppressionGains& coherence, float* error)
{
    for (int k = 0; k < kBins; ++k) {
        const float own = coherence.errorCoherence[k];
        // A coherence of 0.4 with the microphone's at 0.8 gives 0.4 x (1 + 1.5 x 0.4) = 0.64, a
        // gain of 0.36 instead of 0.6. Where the microphone's is lower the product falls below
        // own, and own is used.
        const float boosted = own * (1.0f + kMicCoherenceBoost * (coherence.micCoherence[k] - own));
        const float limit = k < kHighCoherenceFirstBin ? kMaxLowCoherence : kMaxHighCoherence;
        const float echo_share = std::min(std::max(own, boosted), limit);
        set_bin(error, k, std::max(1.0f - echo_share, kMinGain) * bin_at(error, k));
    }
}

float high_band_ratio(const CarAecWork& work)
{
    float sum = 0.0f;
    for (int k = kRatioFirstBin; k < kRatioFirstBin + kRatioBins; ++k) {
        // Each bin adds at most 1, so the mean stays between 0 and 1: half the bins at half
        // amplitude and half untouched give 0.75. The floor keeps a silent microphone from
        // dividing by zero.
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
                                          work.mic, work.error, work.secondOut, work.frame);
    if (mic == 0) {
        ZelvoSreCarAecFilterDelayEstimate(&state);
    }
    // Copied before the suppression, so linearError stays the filters' own result.
    std::ranges::copy(work.error, common.linearError[mic]);
    if (state.coherenceOn == 1) {
        measure_coherence(state, state.coherence[mic], work);
        if (state.frameCount > kFramesBeforeGain) {
            suppress_coherent_rest(state.suppression, work.error);
        }
    }
    std::ranges::copy(work.error, common.outputSpectrum[mic]);
    common.highBandRatio[mic] = high_band_ratio(work);
}

}  // namespace

extern "C" {

void ZelvoSreCarAecProcess(SreCarAecState* state, SreCarAecCommon* common, CarAecWork* work, const int16_t* ref0,
                           const int16_t* ref1, int32_t microphones)
{
    count_up(state->frameCount, kLastFrameCount);
    ZelvoSreCarAecRefbufferRefresh(state, ref0, ref1);
    ZelvoSreCarAecAddWin(state, common, work);
    for (int mic = 0; mic < std::min(microphones, kMaxMicrophones); ++mic) {
        clean_microphone(*state, *common, *work, mic);
    }
}

void ZelvoSreCarAecRefbufferRefresh(SreCarAecState* state, const int16_t* ref0, const int16_t* ref1)
{
    // Moves first, so that ringPosition is the start of the newest hop, as analyse_reference
    // expects. From 1280 it goes to 1408: 32 of 128 samples fit, 96 go to the ring's beginning,
    // and the next hop starts at 96.
    state->ringPosition = static_cast<int16_t>((state->ringPosition + state->hop) % kRingSamples);
    const int before_wrap = std::min<int>(state->hop, kRingSamples - state->ringPosition);
    for (int reference = 0; reference < reference_count(*state); ++reference) {
        const int16_t* const samples = reference == 0 ? ref0 : ref1;
        int16_t* const ring = state->referenceRing[reference];
        std::copy_n(samples, before_wrap, ring + state->ringPosition);
        std::copy(samples + before_wrap, samples + state->hop, ring);
    }
}

void ZelvoSreCarAecAddWin(SreCarAecState* state, SreCarAecCommon* common, CarAecWork* work)
{
    // One slot back without a negative remainder; the oldest spectrum is the one overwritten.
    state->newestSlot = static_cast<int16_t>((state->newestSlot + kPartitions - 1) % kPartitions);
    const int references = reference_count(*state);
    for (int reference = 0; reference < references; ++reference) {
        analyse_reference(*state, *common, *work, reference);
    }
    if (references == 2 && state->keepLowBands == 0) {
        float* const first = state->referenceHistory[0][state->newestSlot];
        std::swap_ranges(first, first + kExchangedFloats, state->referenceHistory[1][state->newestSlot]);
    }
    // Comes after the exchange, so that each average describes the spectrum that the filters will
    // see.
    for (int reference = 0; reference < references; ++reference) {
        smooth_reference_power(*state, reference);
    }
}

// Takes the partition whose weights have the most power between two bins, both included. All-zero
// weights leave the peak at 0, and a tie goes to the earlier partition.
void ZelvoSreCarAecFilterDelayEstimate(SreCarAecState* state)
{
    int peak = 0;
    float peak_energy = 0.0f;
    for (int j = 0; j < state->delayPartitions; ++j) {
        float energy = 0.0f;
        for (int k = state->delayFirstBin; k <= state->delayLastBin; ++k) {
            energy += power_of(bin_at(state->filters[0].nlmsWeights[j], k));
        }
        if (energy > peak_energy) {
            peak_energy = energy;
            peak = j;
        }
    }
    // A place in the ring and not an age, so it must be found again once newestSlot moves: newest
    // slot 11 and peak 5 give slot 4.
    state->delaySlot = static_cast<int16_t>((state->newestSlot + peak) % kPartitions);
}

// Only updates the running averages; measure_coherence makes the coherences from them.
void ZelvoSreCarAecNlpCoherence(const SreCarAecState* state, SreCarAecCoherenceStats* stats, const float* mic,
                                const float* reference, const float* error)
{
    const int bins = state->binCount;
    ZelvoSreCarAecAutoCorrelationA(kCoherenceWeight, error, stats->errorPower, bins);
    ZelvoSreCarAecAutoCorrelationA(kCoherenceWeight, mic, stats->micPower, bins);
    ZelvoSreCarAecAutoCorrelationA(kCoherenceWeight, reference, stats->referencePower, bins);
    ZelvoSreCarAecCrossCorrelationA(kCoherenceWeight, reference, mic, stats->referenceByMic, bins);
    ZelvoSreCarAecCrossCorrelationA(kCoherenceWeight, reference, error, stats->referenceByError, bins);
}

}  // extern "C"

// From the parameters to stages, partitions and their rows.
//
// Both microphones are always set up, since the chain may count the second one only
// after SetParams. Stage 1 has its rows in the second half of each pool, so that what
// it has learnt stays its own when the length of stage 0 changes; a single stage may
// use both halves.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr float kNlmsStep = 0.1f;
// The largest magnitude of the normalised error in a bin; find_steps scales larger ones down to it
// and keeps their phase. With kNlmsStep of 0.1, a step is then at most 0.0002.
constexpr float kNlmsClamp = 0.002f;
constexpr float kErrorPsdRate = 0.15f;  // of a frame
constexpr float kFirstCovariance = 1.0f;
constexpr float kFirstProcessNoise = 0.0001f;
constexpr float kDefaultCovFloor = 0.01f;

// Appends behind the partitions already laid, with delays that start from 0 again for each
// reference. Once kMaxPartitions is reached the rest is dropped silently, so the references laid
// first take precedence.
void append_partitions(Partitions& partitions, int reference, int count)
{
    for (int delay = 0; delay < count && partitions.partCount < kMaxPartitions; ++delay) {
        partitions.partChan[partitions.partCount] = static_cast<int16_t>(reference);
        partitions.partDelay[partitions.partCount] = static_cast<int16_t>(delay);
        ++partitions.partCount;
    }
}

// With several references each one gets the same number of partitions. A single stage takes both
// entries of the parameters: counts {4, 3} give delays 0 to 3 of the first reference, then 0 to 2
// of the second. With more stages, each takes only its own entry.
void lay_partitions(const AudioVqeAecState& state, int stage, const uint8_t (&counts)[kMaxStages],
                    const uint8_t (&references)[kMaxStages], Partitions& partitions)
{
    if (state.params.multiRefMode == 1) {
        for (int reference = 0; reference < state.refCount; ++reference) {
            append_partitions(partitions, reference, state.params.partsPerRef);
        }
    } else if (state.params.stageCount == 1) {
        append_partitions(partitions, references[0], counts[0]);
        append_partitions(partitions, references[1], counts[1]);
    } else {
        append_partitions(partitions, references[stage], counts[stage]);
    }
}

void set_stage(AudioVqeAecState& state, int mic, int stage)
{
    const AudioVqeAecParams& params = state.params;

    AecNlmsRecord& nlms = state.nlmsRecords[mic][stage];
    // The count of 0 matters: lay_partitions appends, so a second setup would otherwise add to the
    // partitions of the first.
    AudioVqeAecNlmsInit(&state, &nlms, 0);
    lay_partitions(state, stage, params.nlmsParts, params.nlmsRef, nlms);
    // The power belongs to the stage, so the records of both microphones read the same array.
    nlms.normPower = state.refPower[stage].data();

    AecKalmanRecord& kalman = state.klmRecords[mic][stage];
    AudioVqeAecKalmanInit(&state, &kalman, 0);
    lay_partitions(state, stage, params.klmParts, params.klmRef, kalman);
    // These replace the defaults from AudioVqeAecKalmanInit and so must come after it. The factor
    // floors are in percent, the covariance floors in ten-thousandths: 100 gives 0.01.
    kalman.factorFloorLo = params.klmFactorFloorLoPct[stage] / 100.0f;
    kalman.factorFloorHi = params.klmFactorFloorHiPct[stage] / 100.0f;
    kalman.covFloorLo = params.klmCovFloorLo[stage] / 10000.0f;
    kalman.covFloorHi = params.klmCovFloorHi[stage] / 10000.0f;
    kalman.splitBin = bin_of(state, params.klmSplitHz);

    // The block points at records inside the same state, so a state copied elsewhere would still
    // refer to the old one.
    state.stageBlocks[mic][stage] = {.aPosteriori = params.dualOutput[stage],
                                     .inputGain = params.stageGainPct[stage] / 100.0f,
                                     .nlms = &nlms,
                                     .kalman = &kalman};
}

}  // namespace

// Sets neither the coefficients nor the reference power nor the error averages;
// AudioVqeAecFilterInit and set_stage attach the first two.
void AudioVqeAecNlmsInit(const AudioVqeAecState* state, AecNlmsRecord* nlms, int16_t partitions)
{
    nlms->binCount = state->binCount;
    nlms->partCount = partitions;
    nlms->fixedDelay = state->refDelayFrames;
    nlms->mu = kNlmsStep;
    nlms->clamp = kNlmsClamp;
}

void AudioVqeAecKalmanInit(const AudioVqeAecState* state, AecKalmanRecord* kalman, int16_t partitions)
{
    kalman->binCount = state->binCount;
    kalman->partCount = partitions;
    kalman->fixedDelay = state->refDelayFrames;
    kalman->mode = kAllBinsAdapt;
    // Both strides are in floats and match the row length by which AudioVqeAecFilterInit divides
    // the pools.
    kalman->coefStride = kalman->covStride = spectrum_floats(*state);
    kalman->smoothA = kErrorPsdRate;
    kalman->alpha = 1.0f;
    kalman->factorFloorLo = kalman->factorFloorHi = 1.0f;
    kalman->covFloorLo = kalman->covFloorHi = kDefaultCovFloor;
    kalman->splitBin = bin_of(*state, kFirstSplitHz);
}

// With several references the stage count is forced to 1 in the parameters themselves, so later
// readers of the state see it too. The stages are set before the pools are attached.
int32_t AudioVqeAecFilterSet(AudioVqeAecState* state)
{
    if (state->params.multiRefMode == 1) {
        state->params.stageCount = 1;
    }
    for (int mic = 0; mic < kMaxMicrophones; ++mic) {
        for (int stage = 0; stage < state->params.stageCount; ++stage) {
            set_stage(*state, mic, stage);
        }
    }
    return AudioVqeAecFilterInit(state);
}

int32_t AudioVqeAecFilterInit(AudioVqeAecState* state)
{
    for (int mic = 0; mic < kMaxMicrophones; ++mic) {
        CoefficientPools& pools = state->pools[mic];
        for (int stage = 0; stage < kMaxStages; ++stage) {
            // Stage 1 begins kMaxStagePartitions rows into the pool, whatever length stage 0 has.
            const int first = stage * kMaxStagePartitions * spectrum_floats(*state);
            state->nlmsRecords[mic][stage].coef = pools.nlmsCoef + first;
            AecKalmanRecord& kalman = state->klmRecords[mic][stage];
            kalman.coef = pools.klmCoef + first;
            kalman.cov = pools.klmCov + first;
            kalman.procNoise = pools.klmProcNoise + first;
        }
        // Covariance and process noise start afresh in the whole pool, for both stages, while the
        // coefficients keep their values. A new setup therefore keeps the learnt echo path but not
        // the filter's confidence in it.
        std::ranges::fill(pools.klmCov, kFirstCovariance);
        std::ranges::fill(pools.klmProcNoise, kFirstProcessNoise);
    }
    return 0;
}

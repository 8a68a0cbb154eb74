// The canceller's state: its start and its parameters.
#include "algo/aec_car/car_echo_canceller.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "algo/aec_car/bins.h"
#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_car/framing.h"
#include "algo/aec_car/linear/linear_stage.h"
#include "algo/aec_car/nonlinear/nonlinear_stage.h"

using namespace car_aec;

namespace {

constexpr int kMaxReservedLevel = 200;
constexpr int kMaxStepValue = 1024;

constexpr float kNlmsStep = 0.1f;
constexpr float kCovarianceMin = 1e-5f;
constexpr float kCovarianceMax = 0.99f;
constexpr float kFirstCovariance = 1.0f;
constexpr float kFirstProcessNoise = 1e-4f;

// A bin is 16000 / 512 = 31.25 Hz wide, so bin 4 is at 125 Hz and bin 113 at 3531 Hz. The delay
// estimate includes both.
constexpr int16_t kDelayFirstBin = 4;   // 125 Hz
constexpr int16_t kDelayLastBin = 113;  // 3.5 kHz

// Init and SetParams share this. It leaves weights, covariance and process noise alone, so a
// change of parameters doesn't throw away what the filters have learnt.
void set_block_params(SreCarAecFilterBlock& block, uint16_t step_value)
{
    block.stepValue = step_value;
    block.covarianceMin = kCovarianceMin;
    block.covarianceMax = kCovarianceMax;
}

// Expects a block that is already zero: the weights and the error powers aren't written here. The
// three pointers lead into the arrays of the same state, so both references' history is stored
// once and read by the blocks of every microphone.
void prepare_block(SreCarAecFilterBlock& block, const SreCarAecState& state, int reference)
{
    set_block_params(block, 0);
    block.nlmsStep = kNlmsStep;
    block.partitions = kPartitions;
    block.referenceRing = state.referenceRing[reference];
    block.referenceHistory = state.referenceHistory[reference];
    block.referencePower = state.referencePower[reference];
    for (int j = 0; j < kPartitions; ++j) {
        std::ranges::fill(block.kalmanCovariance[j], kFirstCovariance);
        std::ranges::fill(block.kalmanProcessNoise[j], kFirstProcessNoise);
    }
}

}  // namespace

extern "C" {

uint32_t ZelvoSreCarAECGetSize()
{
    return sizeof(SreCarAecState);
}

uint32_t ZelvoSreCarAECCommonGetSize()
{
    return sizeof(SreCarAecCommon);
}

int32_t ZelvoSreCarAECInit(SreCarAecState* state)
{
    if (state == nullptr) {
        return kCarAecNoBlock;
    }
    // Has to come before everything else, as it would wipe the pointers that prepare_block()
    // stores. The fields not named below start from this 0: keepLowBands, outputGainOn,
    // recomputeError, the selector, the histories and the weights.
    std::memset(state, 0, sizeof(*state));
    state->twoReferences = 1;
    state->kalmanOn = 1;
    state->coherenceOn = 1;
    state->delayPartitions = kPartitions;
    state->rateHz = kRateHz;
    state->micCount = kMaxMicrophones;
    state->fftLen = kFftLength;
    state->hop = kHop10ms;
    state->windowLen = kWindow10ms;
    // The bit width less one is the logarithm rounded down: 160 needs 8 bits and gives 7, 512
    // needs 10 and gives 9.
    state->hopLog2 = std::bit_width(unsigned{kHop10ms}) - 1;
    state->fftLog2 = std::bit_width(unsigned{kFftLength}) - 1;
    state->binCount = kBins;
    state->pitchThreshold = kPitchPeak;
    state->reservedConfig = 4;
    state->delayFirstBin = kDelayFirstBin;
    state->delayLastBin = kDelayLastBin;
    // Blocks alternate between the references: block 5 is microphone 2 with reference 1, since 5 =
    // 2 * 2 + 1.
    for (int block = 0; block < kMaxMicrophones * kReferences; ++block) {
        prepare_block(state->filters[block], *state, block % kReferences);
    }
    std::ranges::fill(state->reservedGainsQ15, INT16_MAX);
    start_nonlinear_stage(state->nonlinear);
    return kCarAecOk;
}

// All checks stand before the first store, so a refused call leaves the old parameters whole. Init
// must have run, because micCount bounds the loop over the blocks.
int32_t ZelvoSreCarAECSetParams(SreCarAecState* state, const SreCarAecParams* params)
{
    if (state == nullptr) {
        return kCarAecNoBlock;
    }
    if (params == nullptr) {
        return kCarAecNoParams;
    }
    if (params->reservedLevel > kMaxReservedLevel) {
        return kCarAecLevelOutOfRange;
    }
    if (params->stepValue > kMaxStepValue) {
        return kCarAecStepOutOfRange;
    }
    // The comparisons store exactly 0 or 1. GetParams multiplies these fields by their switch
    // bits, and Apply compares twoReferences with 1. Bits outside the three switches are dropped:
    // 0xFA leaves only the coherence gain.
    state->twoReferences = (params->switches & kCarAecTwoReferences) != 0;
    state->coherenceOn = (params->switches & kCarAecCoherenceGain) != 0;
    state->kalmanOn = (params->switches & kCarAecKalman) != 0;
    state->keepLowBands = params->keepLowBands;
    state->outputGainOn = params->outputGainOn;
    state->recomputeError = params->aPrioriError == 0;
    state->reservedLevel = 0;
    state->ringWriteOffset = 0;
    for (int block = 0; block < state->micCount * kReferences; ++block) {
        set_block_params(state->filters[block], params->stepValue);
    }
    return kCarAecOk;
}

int32_t ZelvoSreCarAECGetParams(const SreCarAecState* state, SreCarAecParams* params)
{
    if (state == nullptr) {
        return kCarAecNoBlock;
    }
    if (params == nullptr) {
        return kCarAecNoParams;
    }
    // Works because each field is 0 or 1: with two references, the coherence gain and no Kalman
    // filter it gives 1 * 1 | 1 * 2 | 0 * 4 = 3.
    params->switches =
        static_cast<uint8_t>(state->twoReferences * kCarAecTwoReferences | state->coherenceOn * kCarAecCoherenceGain |
                             state->kalmanOn * kCarAecKalman);
    params->reservedLevel = static_cast<uint8_t>(state->reservedLevel);
    // Block 0 can answer for the others, as SetParams gives them the same value.
    params->stepValue = state->filters[0].stepValue;
    params->keepLowBands = static_cast<uint8_t>(state->keepLowBands);
    params->outputGainOn = static_cast<uint8_t>(state->outputGainOn);
    params->aPrioriError = static_cast<uint8_t>(state->recomputeError);
    return kCarAecOk;
}

// The selector keeps only its low 8 bits, so 0x102 is stored as 2. The factors become fractions
// without a range check: -50 turns into -0.5.
int32_t CarAecNLPSetParams(SreCarAecState* state, const CarAecNlpParams* params, int32_t selector)
{
    if (state == nullptr) {
        return kCarAecNoBlock;
    }
    if (params == nullptr) {
        return kCarAecNoParams;
    }
    SreCarAecSuppressionGains& suppression = state->suppression;
    suppression.nlpOn = params->on;
    suppression.selector = static_cast<uint8_t>(selector);
    std::ranges::transform(params->factorsPct, suppression.factors,
                           [](int16_t hundredths) { return static_cast<float>(hundredths) / 100.0f; });
    return kCarAecOk;
}

int32_t ZelvoSreCarAECApply(SreCarAecState* state, SreCarAecCommon* common, void* work, const int16_t* ref0,
                            const int16_t* ref1, int32_t microphones, float frame_value)
{
    if (state == nullptr || common == nullptr) {
        return kCarAecNoBlock;
    }
    // These two are stored before the remaining checks, so a call refused for its work area or a
    // reference has already changed them. The frame length is taken anew each time because a
    // driver may have changed it in the common block.
    common->frameValue = frame_value;
    state->hop = common->hop;
    if (work == nullptr) {
        return kCarAecNoWorkArea;
    }
    if (ref0 == nullptr) {
        return kCarAecNoReference0;
    }
    // With the second reference switched off, a null ref1 is accepted and handed on as it is. The
    // number of microphones is handed on unchecked too.
    if (ref1 == nullptr && state->twoReferences == 1) {
        return kCarAecNoReference1;
    }
    ZelvoSreCarAecProcess(state, common, static_cast<CarAecWork*>(work), ref0, ref1, microphones);
    return kCarAecOk;
}

}  // extern "C"

// The index isn't checked; the caller keeps it within the microphones of the common block.
float car_high_band_ratio(const SreCarAecCommon* common, int microphone)
{
    return common->highBandRatio[microphone];
}

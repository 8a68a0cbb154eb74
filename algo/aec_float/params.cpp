// The parameter record: its defaults, its check, and what the state derives from it.
#include <algorithm>

#include "algo/aec_float/state.h"
#include "algo/common/alias.h"
#include "algo/common/rules.h"

using namespace aec_float;

namespace {

// Supplies the default record, checks a caller's record field by field, and spreads a record over
// the canceller's state as bins, frames and plain factors. take_params does no checking of its
// own, so a caller's record belongs in AudioVqeAecCheck first. take_first_params builds a starting
// record from the defaults and sends it down the same path, so both routes fill the same derived
// fields.
constexpr int kHighestHz = kRateHz / 2;
constexpr int kLargestFactor = 10000;  // of all fields in hundredths, thousandths and ten-thousandths
constexpr int kReportedFirstSplitHz = 1200;

// Remembers the code of the latest test that failed.
struct Tests {
    // Stays 0 when no test fails, which makes 0 the result for a good record.
    int32_t code = 0;

    void range(int value, int lowest, int highest, AudioVqeAecCode fault)
    {
        if (outside(value, lowest, highest)) {
            code = fault;
        }
    }

    template <typename T>
    void range(const T (&pair)[kMaxStages], int lowest, int highest, AudioVqeAecCode fault_of_stage_0)
    {
        range(pair[0], lowest, highest, fault_of_stage_0);
        // Stage 1 reports the code one below that of stage 0, so the two codes of each such field
        // must stay neighbours in the enum.
        range(pair[1], lowest, highest, static_cast<AudioVqeAecCode>(fault_of_stage_0 - 1));
    }
};

void derive_post_filter_values(AudioVqeAecState& state)
{
    const AudioVqeAecParams& params = state.params;
    // Clamped to the last bin, because these edges later index arrays that hold one value per bin.
    const auto band_edge = [&](int hz) { return std::min<int16_t>(bin_of(state, hz), state.binCount - 1); };
    state.features.noiseBandLo = band_edge(params.noiseBandLoHz);
    state.features.noiseBandHi = band_edge(params.noiseBandHiHz);
    state.reverb.reverbMinLen = static_cast<int16_t>(params.reverbMinLen);
    state.verdicts.echoThr = params.echoThrDb;
    state.residual.erlCoefA = params.erlCoefA / 1000.0f;
    state.residual.erlCoefB = params.erlCoefB / 1000.0f;
    // In hundredths, unlike its two neighbours: the default 500 becomes 5.0, while 5 in erlCoefA
    // becomes 0.005.
    state.residual.erlCoefC = params.erlCoefC / 100.0f;
    state.residual.resCoef = params.resCoef / 1000.0f;
    state.gains.cepScale = params.cepScaleTenths / 10.0f;
}

}  // namespace

// Pairs hold one value for each stage. The second stage uses reference 1, so this table passes the
// check only with two or more references: with one, the highest index allowed is 0.
constinit const AudioVqeAecParams AUDIO_VQE_AEC_CFG_TAB = {
    .nlpOn = 1,
    .stageCount = 2,
    .multiRefMode = 0,
    .refMixMode = 0,
    .refMixGainPct = 100,
    .refDelayMs = 0,
    .klmFactorFloorLoPct = {50, 50},
    .klmFactorFloorHiPct = {50, 50},
    .klmCovFloorLo = {100, 100},
    .klmCovFloorHi = {100, 100},
    .klmSplitHz = 900,
    .stageGainPct = {100, 500},
    .dualOutput = {1, 1},
    .nlmsParts = {30, 0},
    .klmParts = {12, 20},
    .nlmsRef = {0, 1},
    .klmRef = {0, 1},
    .echoThrDb = 72,
    .reverbMinLen = 7,
    .noiseBandLoHz = 100,
    .noiseBandHiHz = 180,
    .gateDb = 10,
    .pfSwitch = 0,
    .erlCoefA = 5,
    .erlCoefB = 5,
    .erlCoefC = 500,
    .partsPerRef = 12,
    .cepScaleTenths = 50,
    .resCoef = 200,
    .resSwitch = 1,
    .nlpSourceStage = 0,
    .reserved = 0,
};

// All tests run even after a failure, and a later failure replaces an earlier code. A record with
// both stageCount 0 and cepScaleTenths 60 therefore reports kVqeAecBadCepScale. Moving a test
// changes which fault the caller sees.
int32_t AudioVqeAecCheck(const AudioVqeAecParams* params, int16_t ref_count)
{
    if (params == nullptr) {
        return kVqeAecCheckNoParams;
    }
    Tests tests;
    tests.range(params->nlpOn, 0, 1, kVqeAecBadNlpOn);
    tests.range(params->stageCount, 1, kMaxStages, kVqeAecBadStageCount);
    tests.range(params->multiRefMode, 0, 1, kVqeAecBadMultiRefMode);
    tests.range(params->refMixMode, 0, 2, kVqeAecBadRefMixMode);
    tests.range(params->refMixGainPct, 0, kLargestFactor, kVqeAecBadRefMixGain);
    tests.range(params->refDelayMs, 0, kMaxDelayMs, kVqeAecBadRefDelay);
    tests.range(params->klmFactorFloorLoPct, 1, 100, kVqeAecBadFactorFloorLo);
    tests.range(params->klmFactorFloorHiPct, 1, 100, kVqeAecBadFactorFloorHi);
    tests.range(params->klmCovFloorLo, 1, kLargestFactor, kVqeAecBadCovFloorLo);
    tests.range(params->klmCovFloorHi, 1, kLargestFactor, kVqeAecBadCovFloorHi);
    tests.range(params->klmSplitHz, 0, kHighestHz, kVqeAecBadSplit);
    tests.range(params->stageGainPct, 1, kLargestFactor, kVqeAecBadStageGain);
    tests.range(params->dualOutput, 0, 1, kVqeAecBadDualOutput);
    tests.range(params->nlmsParts, 0, kMaxStagePartitions, kVqeAecBadNlmsParts);
    tests.range(params->klmParts, 0, kMaxStagePartitions, kVqeAecBadKlmParts);
    tests.range(params->nlmsRef, 0, ref_count - 1, kVqeAecBadNlmsRef);
    tests.range(params->klmRef, 0, ref_count - 1, kVqeAecBadKlmRef);
    // The upper edge serves as the limit here and is itself tested on the next line, so together
    // they demand 0 <= low <= high <= kHighestHz.
    tests.range(params->noiseBandLoHz, 0, params->noiseBandHiHz, kVqeAecNoiseBandReversed);
    tests.range(params->noiseBandHiHz, 0, kHighestHz, kVqeAecNoiseBandTooHigh);
    tests.range(params->pfSwitch, 0, 1, kVqeAecBadPfSwitch);
    tests.range(params->erlCoefA, 1, kLargestFactor, kVqeAecBadErlCoefA);
    tests.range(params->erlCoefB, 1, kLargestFactor, kVqeAecBadErlCoefB);
    tests.range(params->erlCoefC, 1, kLargestFactor, kVqeAecBadErlCoefC);
    // The limit applies to the partitions of all references together: 12 for each of 2 references
    // count as 24.
    tests.range(params->partsPerRef * ref_count, 0, kMaxPartitions, kVqeAecTooManyPartsPerRef);
    tests.range(params->resCoef, 1, kLargestFactor, kVqeAecBadResCoef);
    tests.range(params->resSwitch, 0, 1, kVqeAecBadResSwitch);
    tests.range(params->cepScaleTenths, 10, 50, kVqeAecBadCepScale);
    return tests.code;
}

void AudioVqeAecFreqDictInit(AudioVqeAecState* state)
{
    const auto bin = [state](int hz) { return bin_of(*state, hz); };
    // The list is positional, so its order must match the order of the members in FreqDict.
    state->freqDict = {bin(100),  bin(250),  bin(300),  bin(400),  bin(450),  bin(600),
                       bin(800),  bin(1200), bin(1500), bin(2000), bin(2400), bin(3000),
                       bin(3600), bin(3800), bin(4000), bin(5000), bin(6800)};
}
TALKWELL_ALIAS(AudioVqeAecFreqDictSet, AudioVqeAecFreqDictInit);

void aec_float::take_params(AudioVqeAecState& state, const AudioVqeAecParams& params)
{
    // Stored first, because the steps below receive only the state and derive_post_filter_values
    // reads the record from there.
    state.params = params;
    // A part of a frame is dropped: 25 ms at 10 ms a frame gives 2 frames.
    state.refDelayFrames = static_cast<int16_t>(params.refDelayMs / state.frameMs);
    state.splitBin = bin_of(state, params.klmSplitHz);
    state.refMixGain = params.refMixGainPct / 100.0f;
    AudioVqeAecFilterSet(&state);
    derive_post_filter_values(state);
    AudioVqeAecFreqDictSet(&state);
}

void aec_float::take_first_params(AudioVqeAecState& state)
{
    AudioVqeAecParams params = AUDIO_VQE_AEC_CFG_TAB;
    for (int stage = 0; stage < kMaxStages; ++stage) {
        params.stageGainPct[stage] = 1;
        params.nlmsParts[stage] = params.klmParts[stage] = 12;
        // Reference 0 for both stages, so that this record also suits a canceller with a single
        // reference.
        params.nlmsRef[stage] = params.klmRef[stage] = 0;
    }
    params.klmSplitHz = kFirstSplitHz;
    params.erlCoefA = params.erlCoefB = 50;
    // Below the 1 that AudioVqeAecCheck demands, so a host that reads this record back and submits
    // it unchanged gets an error code.
    params.resCoef = 0;
    params.resSwitch = 0;
    take_params(state, params);
    // For GetParams only: the filters keep their split until SetParams.
    state.params.klmSplitHz = kReportedFirstSplitHz;
}

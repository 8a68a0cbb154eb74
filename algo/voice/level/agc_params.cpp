// The AGC's parameters between their packed and their named form, and their limits.
#include "algo/common/bit_fields.h"
#include "algo/voice/level/agc.h"

using bit_field::flag;
using bit_field::get;
using bit_field::put;

namespace {

// These limits mix two units. The target and the maximum gain count quarters of a dB, so 120 lets
// the target go 30 dB either side of zero and 240 is a gain of 60 dB, while the speech threshold
// is in whole dB.
constexpr int kTargetLimitQuarterDb = 120;
constexpr int kHighestSpeechThresholdDb = -20;
constexpr int kHighestMaxGainQuarterDb = 240;

}  // namespace

// The inverse of unpack_agc_params; the places and widths given to put here must match those given
// to get and flag there. Nothing is clamped, so a value has to fit its field: 0 to 15 for the gain
// step, 0 to 3 for pitchLeniency.
AudioAgcParams pack_agc_params(const AudioAgcTuning& t)
{
    // For stepBits, a gain step of 5 with cutDistortingTones on, cutLoudTones off and a
    // pitchLeniency of 2 gives 5 + 16 + 0 + 128 = 149. C++ wants the designated initialisers in
    // the order in which the struct declares its fields.
    return {
        .targetQuarterDb = t.targetQuarterDb,
        .speechThresholdDb = t.speechThresholdDb,
        .maxGainQuarterDb = t.maxGainQuarterDb,
        .unusedQuarterDb = t.unusedQuarterDb,
        .quietTalkerDb = t.quietTalkerDb,
        .maxBoostQuarterDb = t.maxBoostQuarterDb,
        .stepBits = static_cast<uint8_t>(put(t.gainStepCentiDb, 0, 4) | put(t.cutDistortingTones, 4, 1) |
                                         put(t.cutLoudTones, 5, 1) | put(t.pitchLeniency, 6, 2)),
        .toneShareQ7 = t.toneShareQ7,
        .toneCeilingDb = t.toneCeilingDb,
        .loudToneCeilingDb = t.loudToneCeilingDb,
        .lowerNoiseKneeDb = t.lowerNoiseKneeDb,
        .upperNoiseKneeDb = t.upperNoiseKneeDb,
        .talkerLevelSmoothingQ10 = t.talkerLevelSmoothingQ10,
        .boostSmoothingQ10 = t.boostSmoothingQ10,
        .switchBits =
            static_cast<uint8_t>(put(t.fullGainWhenTwoMicBypassed, 0, 1) | put(t.noiseFromPauses, 1, 1) |
                                 put(t.maxGainFollowsNoise, 2, 1) | put(t.boostFollowsNoise, 3, 1) |
                                 put(t.whisperEase, 4, 2) | put(t.unusedFlag, 6, 1) | put(t.levellerGain, 7, 1)),
        .compensationBits = static_cast<uint8_t>(put(t.volumeCompensation, 0, 1) | put(t.compensationCeiling, 1, 3) |
                                                 put(t.compensationBelowDb, 4, 4)),
    };
}

// Carries the unused fields along too, so that unpacking a set and packing it again keeps them.
AudioAgcTuning unpack_agc_params(const AudioAgcParams& p)
{
    // A compensationBits of 91 reads as volumeCompensation on, a compensationCeiling of 5 (91 >> 1
    // is 45, its low three bits are 5) and a compensationBelowDb of 5.
    return {
        .targetQuarterDb = p.targetQuarterDb,
        .speechThresholdDb = p.speechThresholdDb,
        .maxGainQuarterDb = p.maxGainQuarterDb,
        .unusedQuarterDb = p.unusedQuarterDb,
        .quietTalkerDb = p.quietTalkerDb,
        .maxBoostQuarterDb = p.maxBoostQuarterDb,
        .gainStepCentiDb = get(p.stepBits, 0, 4),
        .cutDistortingTones = flag(p.stepBits, 4),
        .cutLoudTones = flag(p.stepBits, 5),
        .pitchLeniency = get(p.stepBits, 6, 2),
        .toneShareQ7 = p.toneShareQ7,
        .toneCeilingDb = p.toneCeilingDb,
        .loudToneCeilingDb = p.loudToneCeilingDb,
        .lowerNoiseKneeDb = p.lowerNoiseKneeDb,
        .upperNoiseKneeDb = p.upperNoiseKneeDb,
        .talkerLevelSmoothingQ10 = p.talkerLevelSmoothingQ10,
        .boostSmoothingQ10 = p.boostSmoothingQ10,
        .fullGainWhenTwoMicBypassed = flag(p.switchBits, 0),
        .noiseFromPauses = flag(p.switchBits, 1),
        .maxGainFollowsNoise = flag(p.switchBits, 2),
        .boostFollowsNoise = flag(p.switchBits, 3),
        .whisperEase = get(p.switchBits, 4, 2),
        .unusedFlag = flag(p.switchBits, 6),
        .levellerGain = flag(p.switchBits, 7),
        .volumeCompensation = flag(p.compensationBits, 0),
        .compensationCeiling = get(p.compensationBits, 1, 3),
        .compensationBelowDb = get(p.compensationBits, 4, 4),
    };
}

// Judges the packed form and changes nothing. The first limit that is broken decides the code, so
// a set with several bad values reports only one of them.
int32_t Zelvo_AGC_CheckParams(const AudioAgcParams* params)
{
    if (params == nullptr) {
        return kAudioAgcNoParams;
    }
    // The only limit with two sides; both ends, -120 and 120, are still accepted.
    if (params->targetQuarterDb < -kTargetLimitQuarterDb || params->targetQuarterDb > kTargetLimitQuarterDb) {
        return kAudioAgcTargetOutOfRange;
    }
    if (params->speechThresholdDb > kHighestSpeechThresholdDb) {
        return kAudioAgcSpeechThresholdTooHigh;
    }
    if (params->maxGainQuarterDb > kHighestMaxGainQuarterDb) {
        return kAudioAgcMaxGainTooHigh;
    }
    if (params->lowerNoiseKneeDb > 0) {
        return kAudioAgcLowerKneeAboveZero;
    }
    return params->upperNoiseKneeDb > 0 ? kAudioAgcUpperKneeAboveZero : kAudioAgcOk;
}

// The AGC's parameters between their packed and their named form, and their limits.
#include "algo/chain_fixed/level/agc_state.h"
#include "algo/common/bit_fields.h"
#include "algo/common/rules.h"

using bit_field::Place;

namespace {

// In quarter dB, so the target may lie within 30 dB of zero on either side, and the 240 below
// stands for 60 dB.
constexpr int kTargetLimitQuarterDb = 120;
constexpr int kHighestSpeechThresholdDb = -20;
constexpr int kHighestMaxGainQuarterDb = 240;

// The record's layout, for both directions: calls visit(field, place) for each field.
template <typename Tuning, typename Visit>
void for_each_field(Tuning& t, Visit visit)
{
    // A place is the byte, its lowest bit and the width. Byte 6 = 0x9A therefore holds a gain step
    // of 10, then the flags 1 and 0, then a leniency of 2.
    visit(t.targetQuarterDb, {0, 0, 8});
    visit(t.speechThresholdDb, {1, 0, 8});
    visit(t.maxGainQuarterDb, {2, 0, 8});
    // The unused fields are visited too: together the places cover all 16 bytes, so unpacking and
    // packing again loses no bit.
    visit(t.unusedQuarterDb, {3, 0, 8});
    visit(t.quietTalkerDb, {4, 0, 8});
    visit(t.maxBoostQuarterDb, {5, 0, 8});
    visit(t.gainStepCentiDb, {6, 0, 4});
    visit(t.cutDistortingTones, {6, 4, 1});
    visit(t.cutLoudTones, {6, 5, 1});
    visit(t.pitchLeniency, {6, 6, 2});
    visit(t.toneShareQ7, {7, 0, 8});
    visit(t.toneCeilingDb, {8, 0, 8});
    visit(t.loudToneCeilingDb, {9, 0, 8});
    visit(t.lowerNoiseKneeDb, {10, 0, 8});
    visit(t.upperNoiseKneeDb, {11, 0, 8});
    visit(t.talkerLevelSmoothingQ10, {12, 0, 8});
    visit(t.boostSmoothingQ10, {13, 0, 8});
    visit(t.fullGainWhenTwoMicBypassed, {14, 0, 1});
    visit(t.noiseFromPauses, {14, 1, 1});
    visit(t.maxGainFollowsNoise, {14, 2, 1});
    visit(t.boostFollowsNoise, {14, 3, 1});
    visit(t.whisperEase, {14, 4, 2});
    visit(t.unusedFlag, {14, 6, 1});
    visit(t.levellerGain, {14, 7, 1});
    visit(t.volumeCompensation, {15, 0, 1});
    visit(t.compensationCeiling, {15, 1, 3});
    visit(t.compensationBelowDb, {15, 4, 4});
}

// The three fields of the volume compensation, read as one.
constexpr Place kBoostAimDb = {15, 0, 8};

}  // namespace

AudioAgcParams pack_agc_params(const AudioAgcTuning& tuning)
{
    AudioAgcParams params{};
    for_each_field(tuning, [&](int field, Place place) { bit_field::write(params.packed, place, field); });
    return params;
}

AudioAgcTuning unpack_agc_params(const AudioAgcParams& params)
{
    AudioAgcTuning tuning{};
    // Each field is read as its own type, which gives signed fields their sign: 0xC0 in a knee
    // becomes -64.
    for_each_field(tuning, [&]<typename Field>(Field& field, Place place) {
        field = bit_field::read<Field>(params.packed, place);
    });
    return tuning;
}

int32_t fixed_agc::boost_aim_db_q10(const AudioAgcParams& params)
{
    // The whole byte is read as signed, so 0xE7 means -25 dB and gives -25600. Only a zero byte
    // leaves the aim to quietTalkerDb; setting any of the compensation fields therefore changes
    // the aim as well.
    const auto own_db = bit_field::read<int8_t>(params.packed, kBoostAimDb);
    return (own_db != 0 ? own_db : unpack_agc_params(params).quietTalkerDb) * kOneDbQ10;
}

int32_t Zelvo_AGC_CheckParams(const AudioAgcParams* params)
{
    if (params == nullptr) {
        return kAudioAgcNoParams;
    }
    const AudioAgcTuning t = unpack_agc_params(*params);
    // The order decides which code is returned when several rules fail: with both knees above
    // zero, the lower one is reported. The bounds themselves are allowed, so a target of 120
    // passes and 121 does not.
    return first_failure({
        {outside(t.targetQuarterDb, -kTargetLimitQuarterDb, kTargetLimitQuarterDb), kAudioAgcTargetOutOfRange},
        {t.speechThresholdDb > kHighestSpeechThresholdDb, kAudioAgcSpeechThresholdTooHigh},
        {t.maxGainQuarterDb > kHighestMaxGainQuarterDb, kAudioAgcMaxGainTooHigh},
        {t.lowerNoiseKneeDb > 0, kAudioAgcLowerKneeAboveZero},
        {t.upperNoiseKneeDb > 0, kAudioAgcUpperKneeAboveZero},
    });
}

// The parameter record: its bits, its ranges, and its way into the state and back.
#include <initializer_list>

#include "algo/aec_fixed/state.h"
#include "algo/common/bit_fields.h"
#include "algo/common/rules.h"

using namespace aec_fixed;

// Q15 levels that a 4-bit field selects. There are 15 of them, so the highest index is 14, and the
// field's value 15 must be refused before a lookup.
constinit const int16_t G_AUDIO_AEC_Q15_STEP0P1[15] = {3277,  6554,  8192,  9830,  11469, 13107, 14745, 16384,
                                                       18021, 19660, 21299, 22937, 26214, 29490, 32767};

namespace {

constexpr int kLongestDelayMs = 60;
constexpr int kHighestDtdPeakMin = 21;
constexpr int kHighestDtdFarLevel = 127;
constexpr int kLastStep = 14;
constexpr int kHighestPostByteC = 128;
constexpr int kHighestPostByteD = 14;
constexpr int kHighestResMode = 6;

// One field of a packed word: where its value lives in the tuning, and how many bits it takes.
struct BitField {
    int16_t* value;
    int bits;
};

// Calls visit(a word of the record, its fields from the lowest bit up), and stores what that returns.
template <typename Visit>
void for_each_bit_word(AudioAecParams& p, AudioAecTuning& t, Visit visit)
{
    // This table is the only description of the bit layout, and both packing and unpacking run
    // through it, so they cannot drift apart. The order of the fields is their position: in
    // lowHnlmBits the flag is bit 0 and the exponents start at bits 1, 6 and 11. The widths in a
    // word must not add up to more than 16.
    int16_t* const up = t.hnlmUpExp;
    p.lowHnlmBits = visit(p.lowHnlmBits, {{&t.hnlmFlagA, 1}, {&up[0], 5}, {&up[1], 5}, {&up[2], 5}});
    p.highHnlmBits = visit(p.highHnlmBits, {{&t.hnlmFlagB, 1}, {&up[3], 5}, {&up[4], 5}, {&up[5], 5}});
    // The two erl words use 12 bits; the upper four belong to no field and are not kept in the
    // tuning.
    p.lowErlBits = visit(p.lowErlBits, {{&t.erlThA, 6}, {&t.erlThB, 6}});
    p.highErlBits = visit(p.highErlBits, {{&t.erlThC, 6}, {&t.erlThD, 6}});
    p.quietBits = visit(p.quietBits, {{&t.postA, 6}, {&t.postB, 6}, {&t.postStepA, 4}});
    p.muteBits = visit(p.muteBits, {{&t.postC, 6}, {&t.refSwap, 6}, {&t.postStepB, 4}});
    p.residualBits = visit(p.residualBits, {{&t.resMode, 3}, {&t.resLevel, 8}, {&t.postByteE, 5}});
    p.filterBits = visit(p.filterBits, {{&t.postStepC, 4},
                                        {&t.postStepD, 4},
                                        {&t.partitionsExtra, 2},
                                        {&t.postFlagF, 1},
                                        {&t.kalmanAlways, 1},
                                        {&t.nlmsRefilter, 1},
                                        {&t.nlmsStepMode, 2},
                                        {&t.resFlag, 1}});
}

// Turns checked settings into the units the stages compare with. The four step fields index a
// table of 15 entries without a test here, so AudioAecCheckParams has to pass first.
void derive_thresholds(const AudioAecTuning& tuning, AecThresholds& thresholds)
{
    // A shift by 6 into Q8 means steps of a quarter of a dB: 40 gives 2560, or 10 dB.
    thresholds.tonePulseDbQ8 = shl16(tuning.dtdMicLevel, 6);
    // 0 means no choice and leaves the level already in the state. The highest accepted value,
    // 127, gives 32512 and still fits in 16 bits.
    if (const int16_t far_level_db = tuning.dtdFarLevel & 0xFF; far_level_db != 0) {
        thresholds.toneFarEndDbQ8 = shl16(far_level_db, 8);
    }
    thresholds.quietSmoothedDbQ8 = shl16(tuning.postA, 8);
    thresholds.quietFrameDbQ8 = shl16(tuning.postB, 8);
    thresholds.muteRemovedDbQ8 = shl16(tuning.postC, 8);
    thresholds.spareErrMicPeakQ15 = G_AUDIO_AEC_Q15_STEP0P1[tuning.postStepA];
    thresholds.spareFarMicQ15 = G_AUDIO_AEC_Q15_STEP0P1[tuning.postStepB];
    thresholds.nearTalkFarMicQ15 = G_AUDIO_AEC_Q15_STEP0P1[tuning.postStepC];
    thresholds.nearTalkErrMicQ15 = G_AUDIO_AEC_Q15_STEP0P1[tuning.postStepD];
    // From 8 bits to Q15: 128 gives 16384, or 0.5, and 255 gives 32640.
    thresholds.nearPresentQ15 = shl16(tuning.resLevel, 7);
}

}  // namespace

AudioAecTuning aec_unpack_params(const AudioAecParams& params)
{
    AudioAecTuning tuning{};
    tuning.refDelayMs = params.refDelayMs;
    // Read as unsigned, so a stored -56 becomes 200; aec_pack_params narrows it back to the same
    // byte.
    tuning.postGainA = static_cast<uint8_t>(params.postGainA);
    tuning.resEstLevel = params.resEstLevel;
    tuning.dtdPeakMin = params.dtdPeakMin;
    tuning.dtdMicLevel = params.dtdMicLevel;
    tuning.dtdFarLevel = params.dtdFarLevel;
    tuning.postByteC = params.postByteC;
    tuning.postByteD = params.postByteD;
    // The walk stores each word it visits, so it works on a copy. The visitor returns the word as
    // it came and writes only to the tuning.
    AudioAecParams words = params;
    for_each_bit_word(words, tuning, [](uint16_t word, std::initializer_list<BitField> fields) {
        int at = 0;
        // The position of a field is the sum of the widths before it.
        for (const auto [value, bits] : fields) {
            *value = bit_field::get(word, at, bits);
            at += bits;
        }
        return word;
    });
    return tuning;
}

AudioAecParams aec_pack_params(const AudioAecTuning& tuning)
{
    // The words start at 0 because the visitor below only adds bits to them.
    AudioAecParams params{};
    params.refDelayMs = static_cast<int8_t>(tuning.refDelayMs);
    params.postGainA = static_cast<int8_t>(tuning.postGainA);
    params.resEstLevel = tuning.resEstLevel;
    params.dtdPeakMin = static_cast<uint8_t>(tuning.dtdPeakMin);
    params.dtdMicLevel = static_cast<uint8_t>(tuning.dtdMicLevel);
    params.dtdFarLevel = tuning.dtdFarLevel;
    params.postByteC = static_cast<uint8_t>(tuning.postByteC);
    params.postByteD = static_cast<uint8_t>(tuning.postByteD);
    // A copy again, since the fields point to mutable values, although packing only reads them.
    AudioAecTuning values = tuning;
    for_each_bit_word(params, values, [](uint16_t word, std::initializer_list<BitField> fields) {
        int at = 0;
        for (const auto [value, bits] : fields) {
            word |= static_cast<uint16_t>(bit_field::put(*value, at, bits));
            at += bits;
        }
        return word;
    });
    return params;
}

int32_t AecChekErl(int16_t value)
{
    return (value & 0xFF) > kAudioAecMaxBandLimit ? kAecHnlmUpExpOutOfRange : kAecOk;
}

int32_t AudioAecCheckReservePartOne(const AudioAecParams* params)
{
    const AudioAecTuning t = aec_unpack_params(*params);
    // Testing the largest of the six exponents covers them all. A negative delay passes;
    // AudioAecSetParams takes it as 0.
    return t.refDelayMs > kLongestDelayMs ? kAecRefDelayOutOfRange : AecChekErl(std::ranges::max(t.hnlmUpExp));
}

int32_t AudioAecCheckReservePartTwo(const AudioAecParams* params)
{
    return params->resEstLevel < 0 ? kAecResEstLevelOutOfRange : kAecOk;
}

int32_t AudioAecCheckReservePartThree(const AudioAecParams* params)
{
    // The mask reads the level as an unsigned byte, so a negative one counts as 128 or more and is
    // refused.
    return first_failure({{params->dtdPeakMin > kHighestDtdPeakMin, kAecDtdPeakMinOutOfRange},
                          {(params->dtdFarLevel & 0xFF) > kHighestDtdFarLevel, kAecDtdFarLevelOutOfRange}});
}

int32_t AudioAecCheckReservePartFour(const AudioAecParams* params)
{
    const AudioAecTuning t = aec_unpack_params(*params);
    // Several fields can hold more than is allowed: 4 bits reach 15 but the step table ends at 14,
    // 3 bits reach 7 but the highest mode is 6, and refSwap has 6 bits for 0 or 1. The partitions
    // must fit in the ring, as each needs a spectrum of its own.
    return first_failure({{t.postStepA > kLastStep, kAecPostStepAOutOfRange},
                          {t.refSwap > 1, kAecRefSwapOutOfRange},
                          {t.postStepB > kLastStep, kAecPostStepBOutOfRange},
                          {t.postByteC > kHighestPostByteC, kAecPostByteCOutOfRange},
                          {t.postByteD > kHighestPostByteD, kAecPostByteDOutOfRange},
                          {t.resMode > kHighestResMode, kAecResModeOutOfRange},
                          {t.postStepC > kLastStep, kAecPostStepCOutOfRange},
                          {t.postStepD > kLastStep, kAecPostStepDOutOfRange},
                          {kAecLeastPartitions + t.partitionsExtra > kAecRingSlots, kAecPartitionsOutOfRange}});
}

int32_t AudioAecCheckParams(const AudioAecParams* params)
{
    // The checks run in order and the first failure ends the loop, so a record with several bad
    // values reports only the earliest.
    for (const auto check : {AudioAecCheckReservePartOne, AudioAecCheckReservePartTwo, AudioAecCheckReservePartThree,
                             AudioAecCheckReservePartFour}) {
        if (const int32_t code = check(params); code != kAecOk) {
            return code;
        }
    }
    return kAecOk;
}

int32_t AudioAecSetParams(AudioAecState* state, const AudioAecParams* params)
{
    // The tag is read before the guards, so a block that was not initialised gets that code and
    // not the one for damage.
    if (state == nullptr || params == nullptr ||
        (state->tag != kAecTagInitialised && state->tag != kAecTagConfigured)) {
        return kAecNotInitialised;
    }
    if (!AudioAecCheckMem(state)) {
        return kAecGuardDamaged;
    }
    // Nothing in the state has changed up to here, so a refused record leaves the earlier settings
    // in force.
    if (const int32_t code = AudioAecCheckParams(params); code != kAecOk) {
        return code;
    }
    const AudioAecTuning& tuning = state->tuning = aec_unpack_params(*params);
    derive_thresholds(tuning, state->thresholds);
    // From milliseconds to samples, multiplying first so that the division loses nothing early: 25
    // ms with 80 samples in 10 ms gives 200. read_delayed goes back by this much.
    state->refDelay = static_cast<int16_t>(std::max<int>(tuning.refDelayMs, 0) * state->frameLen / state->frameMs);
    // Both channels get the same partition count, even if the second is off; the count lies in the
    // state and needs none of the second channel's arrays.
    for (AecFilterChannel& channel : state->linear.channel) {
        channel.partCount = add16(kAecLeastPartitions, tuning.partitionsExtra);
    }
    // Set last, once tuning, thresholds and delay are in place, as AudioAecGetParams takes this
    // tag as the sign that there are settings to return.
    state->tag = kAecTagConfigured;
    return kAecOk;
}

int32_t AudioAecGetParams(const AudioAecState* state, AudioAecParams* params)
{
    if (state == nullptr || params == nullptr) {
        return kAecNotConfigured;
    }
    // Here the guards come before the tag, so damage is reported even if no settings were ever
    // made.
    if (!AudioAecCheckMem(state)) {
        return kAecGuardDamaged;
    }
    if (state->tag != kAecTagConfigured) {
        return kAecNotConfigured;
    }
    *params = aec_pack_params(state->tuning);
    return kAecOk;
}

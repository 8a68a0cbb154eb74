/*
 * Translates the parameters between a struct and a 36-byte packed block, and checks their ranges.
 * One field list serves both directions, so reading and writing can't drift apart; the two
 * comfort-noise levels that are stored in coarser steps are converted beside it. Packing and
 * unpacking check nothing: the range check is a separate call on the unpacked struct and returns
 * the code of the first failure it meets.
 */
#include "algo/fixed_frame/common_param.h"

#include "algo/common/bit_fields.h"

using bit_field::Place;

namespace {

constexpr int kLargestGainDb = 20;
constexpr int kLongestMicDelay = 10;
constexpr int kHighPassChoices = 7;
constexpr int kLongestChannelDelay = 32;
constexpr int kLowestNoiseTypeThr = 17;
constexpr int kHighestNoiseTypeThr = 131;
constexpr int kHighestAecBandMode = 15;
constexpr int kQuietestComfortDb = -92;

// The layout of the packed block: calls visit(field, place) for each field that is stored as it is.
template <typename Param, typename Visit>
void for_each_field(Param& p, Visit visit)
{
    // A place is a byte, the first bit counted from there and a width, and may cross bytes:
    // micGainIdx[3] is {4, 21, 6}, bits 21 to 26, right before hsBlockCount at 27. Before giving
    // bits to a new field, look at the two comfort-noise places below as well; they lie between
    // the fields listed at byte 16.
    visit(p.micNum, {0, 0, 4});
    visit(p.hfBlockTestEnable, {0, 4, 1});
    visit(p.secondRefEnable, {1, 0, 1});
    visit(p.noiseTypeEnable, {1, 1, 1});
    visit(p.mmhfSwitch, {1, 2, 1});
    visit(p.dynSwitchEnable, {1, 3, 1});
    visit(p.dnnEnable, {1, 4, 1});
    visit(p.soundFieldEnable, {1, 5, 1});
    visit(p.soundFieldMode, {1, 6, 1});
    visit(p.hsBlockTestEnable, {1, 7, 1});
    for (int k = 0; k < kCommonMaxMics; ++k) {
        visit(p.slotOrder[k], {2, 3 * k, 3});
        visit(p.micGainIdx[k], {4, 3 + 6 * k, 6});
        visit(p.slotInput[k], {12, 3 * k, 3});
        visit(p.micDelay[k], {22, 4 * k, 4});
    }
    visit(p.bypassMic, {4, 0, 3});
    visit(p.hsBlockCount, {4, 27, 3});
    visit(p.hsBlockMargin, {4, 30, 2});
    visit(p.upOutGainIdx, {8, 0, 6});
    visit(p.dnInGainIdx, {8, 6, 6});
    visit(p.dnOutGainIdx, {8, 12, 6});
    visit(p.refGainIdx, {8, 18, 6});
    visit(p.hpfUpSel, {8, 24, 3});
    visit(p.hpfDnSel, {8, 27, 3});
    visit(p.aecBandMode, {14, 0, 4});
    for (int k = 0; k < 3; ++k) {
        visit(p.aecBandOffset[k], {14, 4 + 3 * k, 3});
    }
    visit(p.hfnrSwapEnable, {14, 13, 1});
    visit(p.cnLevelMax, {16, 4, 6});
    visit(p.cnStepIdx, {16, 14, 2});
    visit(p.cnBandGainIdx, {18, 0, 16});
    visit(p.toneCfg, {20, 0, 8});
    visit(p.noiseTypeThr, {21, 0, 8});
    visit(p.stereoEnable, {24, 0, 4});
    visit(p.xoverTypeMain, {24, 4, 2});
    visit(p.xoverTypeSecond, {24, 6, 2});
    visit(p.xoverFreq, {24, 8, 16});
    visit(p.secondGainIdx, {24, 24, 6});
    visit(p.channelDelay, {28, 0, 8});
    visit(p.stereoAttenEnable, {29, 0, 1});
    visit(p.mainAtten, {29, 1, 3});
    visit(p.secondAtten, {29, 4, 3});
    visit(p.dnnFeatCfg, {30, 0, 8});
    visit(p.micLevelThrLow, {31, 0, 8});
    visit(p.micLevelThrHigh, {32, 0, 8});
    visit(p.micLevelDiffThr, {33, 0, 8});
    visit(p.micBlockCount, {34, 0, 16});
}

// These two are stored in steps of 2 dB.
constexpr Place kComfortLevel = {16, 0, 4};
constexpr Place kComfortOffset = {16, 10, 4};

// The limit also bounds table lookups: the second speaker's gain, for one, is added to the index
// of the 0 dB entry.
bool bad_gain(int8_t db)
{
    return db < -kLargestGainDb || db > kLargestGainDb;
}

// The first slot whose value fails, or -1.
template <typename Value, typename Test>
int first_bad_slot(const Value (&values)[kCommonMaxMics], Test bad)
{
    for (int k = 0; k < kCommonMaxMics; ++k) {
        if (bad(values[k])) {
            return k;
        }
    }
    return -1;
}

// A microphone's code counts down with its slot: a bad gain in slot 2 gives -6 - 2 = -8.
int32_t check_gains(const AudioCommonParam& p)
{
    if (const int slot = first_bad_slot(p.micGainIdx, bad_gain); slot >= 0) {
        return kCommonBadMicGain - slot;
    }
    if (bad_gain(p.refGainIdx)) {
        return kCommonBadRefGain;
    }
    if (bad_gain(p.upOutGainIdx)) {
        return kCommonBadUplinkOutputGain;
    }
    if (bad_gain(p.dnInGainIdx)) {
        return kCommonBadDownlinkInputGain;
    }
    return bad_gain(p.dnOutGainIdx) || bad_gain(p.secondGainIdx) ? kCommonBadSpeakerGain : kCommonOk;
}

// Needs a micNum that has passed its own check. With one microphone bypassMic must be 0, with two
// it may be 0 or 1, with three or four 0 to 4.
int32_t check_routing(const AudioCommonParam& p)
{
    if (p.bypassMic > kCommonMaxMics || (p.micNum < 3 && p.bypassMic >= p.micNum)) {
        return kCommonBadBypassMic;
    }
    if (const int slot = first_bad_slot(p.slotOrder, [](uint8_t place) { return place >= kCommonMaxMics; });
        slot >= 0) {
        return kCommonBadSlotOrder - slot;
    }
    // All four slots are tested whatever the microphone count: with micNum 1 each of them must
    // name input 0.
    if (const int slot = first_bad_slot(p.slotInput, [&](uint8_t input) { return input >= p.micNum; }); slot >= 0) {
        return kCommonBadSlotInput - slot;
    }
    return kCommonOk;
}

}  // namespace

AudioCommonParam unpack_common_param(const AudioCommonPackedParam& packed)
{
    AudioCommonParam param = {};
    // The field's own type goes to the read, so signed and unsigned fields can share one list.
    for_each_field(
        param, [&]<typename Field>(Field& field, Place place) { field = bit_field::read<Field>(packed.bytes, place); });
    // Code 0 is -92 dB and code 15 is -62; code 5 gives -92 + 10 = -82.
    param.cnLevelDb =
        static_cast<int8_t>(kQuietestComfortDb + 2 * bit_field::read<uint8_t>(packed.bytes, kComfortLevel));
    param.cnOffsetDb = static_cast<int8_t>(2 * bit_field::read<int8_t>(packed.bytes, kComfortOffset));
    return param;
}

AudioCommonPackedParam pack_common_param(const AudioCommonParam& param)
{
    AudioCommonPackedParam packed = {};
    for_each_field(param, [&](int field, Place place) { bit_field::write(packed.bytes, place, field); });
    // Reverses the unpacking: -82 gives 10 >> 1 = 5. An odd level rounds down, so -81 also gives 5
    // and comes back as -82.
    bit_field::write(packed.bytes, kComfortLevel, (param.cnLevelDb - kQuietestComfortDb) >> 1);
    bit_field::write(packed.bytes, kComfortOffset, param.cnOffsetDb >> 1);
    return packed;
}

extern "C" int32_t AudioCommonCheckParam(const AudioCommonParam* param)
{
    if (param == nullptr) {
        return kCommonNullParams;
    }
    const AudioCommonParam& p = *param;
    // Must precede the routing check, which compares inputs and bypass with micNum.
    if (p.micNum < 1 || p.micNum > kCommonMaxMics) {
        return kCommonBadMicCount;
    }
    if (first_bad_slot(p.micDelay, [](uint8_t delay) { return delay > kLongestMicDelay; }) >= 0) {
        return kCommonBadMicDelay;
    }
    if (const int32_t code = check_gains(p); code != kCommonOk) {
        return code;
    }
    if (p.hpfUpSel > kHighPassChoices) {
        return kCommonBadUplinkHighPass;
    }
    if (p.hpfDnSel > kHighPassChoices) {
        return kCommonBadDownlinkHighPass;
    }
    if (const int32_t code = check_routing(p); code != kCommonOk) {
        return code;
    }
    // A threshold of 131 lies in the int8_t as -125; without the cast, values above 127 would look
    // too low.
    if (const auto threshold = static_cast<uint8_t>(p.noiseTypeThr);
        threshold < kLowestNoiseTypeThr || threshold > kHighestNoiseTypeThr) {
        return kCommonBadNoiseTypeThreshold;
    }
    // Four packed bits can't exceed 15, so this can only catch a struct that was filled in
    // directly.
    if (p.aecBandMode > kHighestAecBandMode) {
        return kCommonBadAecBandMode;
    }
    if (p.channelDelay < -kLongestChannelDelay || p.channelDelay > kLongestChannelDelay) {
        return kCommonBadChannelDelay;
    }
    return kCommonOk;
}

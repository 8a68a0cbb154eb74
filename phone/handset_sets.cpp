// The sets of the fixed-point chain. It runs at 16 kHz whatever the call's rate, so both rates share them.
#include <utility>

#include "phone/sets.h"

namespace example_phone {
namespace {

AudioCommonParam handset_common()
{
    AudioCommonParam common{};
    // The main microphone is at the mouth, the second on top.
    common.micNum = 2;
    common.slotInput[1] = 1;
    for (uint8_t slot = 0; slot < kCommonMaxMics; ++slot) {
        common.slotOrder[slot] = slot;
    }
    common.hpfUpSel = 2;  // 80 Hz: handling noise and breath lie below, a deep voice above
    common.hpfDnSel = 2;  // an earpiece can't play less, and would only distort
    // Not in use, but checked.
    common.cnLevelDb = -92;
    common.noiseTypeThr = 64;
    common.xoverFreq = 1000;
    return common;
}

}  // namespace

AudioVoiceParams handset(int32_t)
{
    AudioVoiceParams set{};
    set.enables = {kVoiceUpEq, kVoiceDnEq};
    set.common = pack_common_param(handset_common());
    return set;
}

// The second microphone alone; both are still watched, so that the first can come back.
AudioVoiceParams handset_with_faulty_microphone(int32_t rate)
{
    AudioVoiceParams set = handset(rate);
    AudioCommonParam common = unpack_common_param(set.common);
    std::swap(common.slotInput[0], common.slotInput[1]);
    std::swap(common.slotOrder[0], common.slotOrder[1]);
    set.common = pack_common_param(common);
    if ((set.enables.up & kVoiceUpTmnr) != 0) {
        set.enables.up ^= kVoiceUpTmnr | kVoiceUpAnr;
    }
    return set;
}

}  // namespace example_phone

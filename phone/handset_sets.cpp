// The sets of the fixed-point chain. It runs at 16 kHz whatever the call's rate, so both rates share them.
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
    common.cnLevelDb = -92;
    common.noiseTypeThr = 64;
    common.xoverFreq = 1000;
    return common;
}

}  // namespace

AudioVoiceParams handset(int32_t)
{
    AudioVoiceParams set{};
    set.common = pack_common_param(handset_common());
    return set;
}

AudioVoiceParams handset_with_faulty_microphone(int32_t rate)
{
    return handset(rate);
}

}  // namespace example_phone

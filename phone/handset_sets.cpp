// The sets of the fixed-point chain.
#include "phone/sets.h"

namespace example_phone {

VqeVoiceParams handset(int32_t)
{
    VqeVoiceParams set{};
    set.bytes[432] = 2;
    set.bytes[453] = 0x11;
    set.bytes[457] = 0xE8;
    set.bytes[458] = 3;
    return set;
}

VqeVoiceParams handset_with_faulty_microphone(int32_t rate)
{
    return handset(rate);
}

}  // namespace example_phone

// Passes the sound until the range control stands.
#include "algo/vqe/level/drc.h"

extern "C" {

int32_t AudioVqeDrcGetSize(int32_t channels, uint32_t* size)
{
    *size = static_cast<uint32_t>(channels * sizeof(VqeDrcChannel) + sizeof(VqeDrcState));
    return 0;
}

int32_t AudioVqeDrcInit(VqeDrcState*, int32_t, int32_t, int32_t)
{
    return 0;
}
int32_t AudioVqeDrcSetParams(VqeDrcState*, const VqeDrcParams*)
{
    return 0;
}
int32_t AudioVqeVoiceDrcApply(VqeDrcState*, int32_t* const*, int32_t*)
{
    return 0;
}

}  // extern "C"

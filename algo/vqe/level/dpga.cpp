// Passes the sound until the pre-gain stands.
#include "algo/vqe/level/dpga.h"

extern "C" {

int32_t AudioGpgaGetSize(uint32_t* size)
{
    *size = sizeof(VqeDpgaState);
    return 0;
}

int32_t AudioDpgaInit(VqeDpgaState*, int32_t, int32_t)
{
    return 0;
}
int32_t AudioDpgaSetParams(VqeDpgaState*, const VqeDpgaParams*)
{
    return 0;
}
int32_t AudioDpgaApply(VqeDpgaState*, int16_t* const*, int32_t, int32_t, uint32_t)
{
    return 0;
}

}  // extern "C"

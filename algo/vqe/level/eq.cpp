// Passes the sound until the equaliser stands.
#include "algo/vqe/level/eq.h"

extern "C" {

int32_t AudioVqeEqGetSize(uint32_t* size)
{
    *size = kEqStateBytes;
    return 0;
}

int32_t AudioVqeEqFirInit(VqeEqState*, int32_t, int32_t, int32_t, int32_t)
{
    return 0;
}
int32_t AudioVqeEqFirSetParams(VqeEqState*, const VqeEqParams*)
{
    return 0;
}
int32_t AudioVqeVoiceEqApply(VqeEqState*, VqeFreqData*, float*)
{
    return 0;
}

}  // extern "C"

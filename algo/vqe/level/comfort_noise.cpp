// Passes the sound until the comfort noise stands.
#include "algo/vqe/level/comfort_noise.h"

extern "C" {

int32_t AudioVqeFmpGetSize(uint32_t* size, int32_t)
{
    *size = sizeof(VqeFmpState);
    return 0;
}

int32_t AudioVqeFmpInit(VqeFmpState*, int32_t, int32_t, int32_t)
{
    return 0;
}
int32_t AudioVqeFmpSetParams(VqeFmpState*, const VqeFmpParams*)
{
    return 0;
}

int32_t AudioVqeVoiceFmpApply(VqeFmpState* const*, VqeFreqData*, int32_t, int32_t, int32_t, VqeMaintainTrace*, float*,
                              int32_t, int32_t)
{
    return 0;
}

}  // extern "C"

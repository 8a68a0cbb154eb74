// Leaves the spectra as they are until the noise reducer stands.
#include "algo/multimic_float/multimic_nr.h"

namespace {

constexpr uint32_t kStateBytes = 222112;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

int32_t AudioVoiceMmhfGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -8;
    }
    *size = kStateBytes;
    return 0;
}

int32_t AudioVoiceMmhfInit(MmhfFloatState* state, uint8_t, int32_t, int32_t, uint16_t)
{
    return state == nullptr ? -1 : 0;
}

int32_t AudioVoiceMmhfSetParams(MmhfFloatState* state, const MmhfFloatParams* params, uint32_t)
{
    if (state == nullptr) {
        return -60;
    }
    return params == nullptr ? -61 : 0;
}

int32_t AudioVoiceMmhfApply(MmhfFloatState*, VqeSharedFloatArea*, VqeFreqData*, uint16_t, float*)
{
    return 0;
}

}  // extern "C"

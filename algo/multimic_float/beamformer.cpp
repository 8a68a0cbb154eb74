// Leaves the spectra as they are until the beamformer stands.
#include "algo/multimic_float/beamformer.h"

namespace {

constexpr uint32_t kStateBytes = 295088;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

int32_t AudioBeamformGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -5;
    }
    *size = kStateBytes;
    return 0;
}

int32_t AudioBeamformInit(BeamformState* state, int32_t)
{
    return state == nullptr ? -1 : 0;
}

int32_t AudioBeamformSetParams(BeamformState* state, const BeamformParams* params, const float* steering)
{
    if (state == nullptr) {
        return -10;
    }
    if (params == nullptr) {
        return -12;
    }
    return steering == nullptr ? -14 : 0;
}

int32_t AudioBeamformApply(BeamformState*, float* const*, float*, int32_t, float*)
{
    return 0;
}

}  // extern "C"

// Leaves the spectra as they are until the noise reducer stands.
#include "algo/nr_float/wiener_nr.h"

extern "C" {

int32_t AudioVoicePmwfGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -8;
    }
    *size = 808744;
    return 0;
}

int32_t AudioVoicePmwfInit(PmwfState* state, uint8_t channels, uint32_t, int16_t)
{
    if (state == nullptr) {
        return -1;
    }
    if (reinterpret_cast<uintptr_t>(state) % 8 != 0) {
        return -2;
    }
    return channels < 1 || channels > 2 ? -4 : 0;
}

int32_t AudioVoicePmwfSetParams(PmwfState* state, const PmwfParams* params)
{
    if (state == nullptr) {
        return -60;
    }
    return params == nullptr ? -61 : 0;
}

int32_t AudioVoicePmwfApply(PmwfState*, const void*, VqeFreqData*, uint16_t, uint16_t, void*)
{
    return 0;
}

}  // extern "C"

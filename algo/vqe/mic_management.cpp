// Finds every microphone healthy until the judgements stand.
#include "algo/vqe/mic_management.h"

extern "C" {

// A null size returns -15 and nothing is written.
int32_t AudioMcGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -15;
    }
    *size = kMcStateBytes;
    return 0;
}

int32_t AudioVqeMcInit(AudioVqeMcState*, int32_t, int32_t, int32_t, int32_t, uint32_t)
{
    return 0;
}
int32_t AudioVqeMcSetParams(AudioVqeMcState*, const AudioVqeMcParams*, int32_t)
{
    return 0;
}

// The stats stay as the caller passed them, so flags read as none only if the caller zeroed them
// before.
int32_t AudioVqeMcApply(AudioVqeMcState*, const VqeFreqData*, const VqeFreqData*, const int16_t* const*, VqeFrameStats*,
                        void*)
{
    return 0;
}

}  // extern "C"

// The start of a direction's handle memory when the float chains run; their
// instances follow it.
#pragma once

#include "algo/float_frame/shared_area.h"
#include "algo/vqe/vqe.h"

struct VqeUpInstance;
struct VqeDownInstance;

struct VqeVoiceHandle {
    VqeUpInstance* up;
    VqeDownInstance* down[2];
    uint32_t stereo;  // 1: the second downlink channel runs
    VqeSharedFloatArea shared;
    VqeBinParams bin;
    uint8_t reserved[24];
};
static_assert(sizeof(VqeVoiceHandle) == 12464);
static_assert(offsetof(VqeVoiceHandle, shared) == 28);

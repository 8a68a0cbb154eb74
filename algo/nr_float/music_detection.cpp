// Never hears music until the detector stands.
#include "algo/nr_float/music_detection.h"

#include "algo/common/checks.h"

// Lies at the start of the caller's memory and uses only its first bytes, although Create demands
// the full size.
struct MusicDetectionState {
    int32_t mode;
};

namespace {

constexpr uint32_t kStateBytes = 98680;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

uint32_t AudioVqeMusicDetectionSize()
{
    return kStateBytes;
}

// Alignment is tested before size, so memory that fails both gives -4. The memory stays the
// caller's, and the handle is written only on success.
int32_t AudioVqeMusicDetectionCreate(MusicDetectionState** handle, void* memory, uint32_t size)
{
    if (handle == nullptr) {
        return -1;
    }
    if (memory == nullptr) {
        return -2;
    }
    if (misaligned(memory, 8)) {
        return -4;
    }
    if (size < AudioVqeMusicDetectionSize()) {
        return -3;
    }
    *handle = static_cast<MusicDetectionState*>(memory);
    return 0;
}

// Accepts windows of 1 to 31 frames. Null and alignment are tested before the window is read.
int16_t AudioVqeMusicDetectionCheck(const MusicDetectionParams* params)
{
    if (params == nullptr) {
        return -30;
    }
    if (misaligned(params, 8)) {
        return -32;
    }
    return params->window < 1 || params->window > 31 ? -31 : 0;
}

int16_t AudioVqeMusicDetectionInit(MusicDetectionState* state)
{
    return state == nullptr ? -52 : 0;
}

int16_t AudioVqeMusicDetectionSetParams(MusicDetectionState* state, const MusicDetectionParams* params,
                                        const float* weights)
{
    if (state == nullptr) {
        return -12;
    }
    if (params == nullptr) {
        return -13;
    }
    if (weights == nullptr) {
        return -14;
    }
    // Checked before the mode is stored, so a refused call leaves the earlier mode in force.
    if (const int16_t error = AudioVqeMusicDetectionCheck(params); error != 0) {
        return error;
    }
    state->mode = params->mode;
    return 0;
}

// Does not write the probability, so the caller's own starting value stands.
int16_t AudioVqeMusicDetectionProcess(MusicDetectionState*, const float*, float*)
{
    return 0;
}

}  // extern "C"

// Needs a state that is not null and has been through a successful SetParams, the only place that
// sets the mode.
int32_t music_detection_mode(const MusicDetectionState* state)
{
    return state->mode;
}

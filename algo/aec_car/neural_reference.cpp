// Passes the far end through until the network stands.
#include "algo/aec_car/neural_reference.h"

#include <cstring>

namespace {

constexpr uint32_t kStateBytes = 60648;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

uint32_t AudioAecNNRefGetSize()
{
    return kStateBytes;
}
void AudioAecNNRefInit(AudioAecNNRefState*) {}

void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState*, void*)
{
    std::memmove(out, in, 256 * sizeof(int16_t));
}

}  // extern "C"

// Passes the far end through until the network stands.
#include "algo/aec_car/neural_reference.h"

#include <cstring>

extern "C" {

uint32_t AudioAecNNRefGetSize()
{
    return 60648;
}
void AudioAecNNRefInit(AudioAecNNRefState*) {}

void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState*, void*)
{
    std::memmove(out, in, 256 * sizeof(int16_t));
}

}  // extern "C"

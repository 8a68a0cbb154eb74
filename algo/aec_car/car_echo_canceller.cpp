// Passes the microphones through until the canceller stands.
#include "algo/aec_car/car_echo_canceller.h"

#include <cstring>

namespace {

// Of the finished module, so that chains lay out their memory for it.
constexpr uint32_t kStateBytes = 1995720;
constexpr uint32_t kCommonBytes = 629832;

int32_t pass(const int16_t* mic0, const int16_t* mic1, int16_t* out, int32_t channels, size_t length)
{
    for (int32_t channel = 0; channel < channels; ++channel) {
        std::memcpy(out + channel * length, channel % 2 == 0 ? mic0 : mic1, length * sizeof(int16_t));
    }
    return 0;
}

}  // namespace

extern "C" {

uint32_t ZelvoSreCarAECGetSize()
{
    return kStateBytes;
}
uint32_t ZelvoSreCarAECCommonGetSize()
{
    return kCommonBytes;
}
int32_t ZelvoSreCarAECInit(SreCarAecState* state)
{
    return state == nullptr ? -1 : 0;
}
int32_t AudioSrecarCommonInit(SreCarAecCommon*, int32_t)
{
    return 0;
}

int32_t CarAecNLPSetParams(SreCarAecState* state, const CarAecNlpParams* params, int32_t)
{
    if (state == nullptr) {
        return -1;
    }
    return params == nullptr ? -3 : 0;
}

int32_t TKV_AEC_Process_16ms(SreCarAecState*, SreCarAecCommon*, const int16_t* mic0, const int16_t* mic1,
                             const int16_t*, const int16_t*, void*, int16_t* out, int32_t channels)
{
    return pass(mic0, mic1, out, channels, 256);
}

int32_t TKV_AEC_Process_16ms_48k(SreCarAecState*, SreCarAecCommon*, const int16_t* mic0, const int16_t* mic1,
                                 const int16_t*, const int16_t*, void*, int16_t* out, int32_t channels)
{
    return pass(mic0, mic1, out, channels, 768);
}

}  // extern "C"

float car_high_band_ratio(const SreCarAecCommon*, int)
{
    return 1.0f;
}

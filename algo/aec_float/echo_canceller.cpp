// Passes the microphones through until the canceller stands.
#include "algo/aec_float/echo_canceller.h"

#include <cstring>
#include <initializer_list>

struct AudioVqeAecState {
    int32_t spectrumLength;
};

namespace {

constexpr uint32_t kStateBytes = 2568184;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

uint32_t AudioVqeAecGetSize()
{
    return kStateBytes;
}

int32_t AudioVqeAecInit(AudioVqeAecState* state, uint16_t ref_count, uint16_t mic_count, uint8_t, int16_t fft_length,
                        int16_t)
{
    if (state == nullptr) {
        return -2;
    }
    if (ref_count > 2) {
        return -7;
    }
    if (mic_count < 1 || mic_count > 2) {
        return -8;
    }
    state->spectrumLength = fft_length + 2;
    return 0;
}

int32_t AudioVqeAecSetParams(AudioVqeAecState* state, const AudioVqeAecParams* params)
{
    if (state == nullptr) {
        return -70;
    }
    if (params == nullptr) {
        return -71;
    }
    return params->cepScaleTenths < 10 || params->cepScaleTenths > 50 ? -65 : 0;
}

int32_t AudioVqeAecApply(AudioVqeAecState* state, VqeFreqData* mics, VqeFreqData*, VqeFreqData* out, float*)
{
    const size_t bytes = static_cast<size_t>(state->spectrumLength) * sizeof(float);
    for (int mic = 0; mic < kSetB; ++mic) {
        for (int band = 0; band < kMaxBands; ++band) {
            for (const int set : {kSetA, kSetB}) {
                if (mics->entries[mic][band] != nullptr && out->entries[set + mic][band] != nullptr) {
                    std::memcpy(out->entries[set + mic][band], mics->entries[mic][band], bytes);
                }
            }
        }
    }
    return 0;
}

int32_t AudioVqeAecRefAddWinApply(AudioVqeAecState*, VqeFreqData*, VqeFreqData*, VqeFreqData*, float*)
{
    return 0;
}

}  // extern "C"

void aec_set_counts(AudioVqeAecState*, int, int, int) {}
void aec_set_zero_crossing_rate(AudioVqeAecState*, float) {}

/*
 * Replaces the car echo canceller and its neural reference, so that a test can follow a frame by
 * tone and level. Both sample rates go through one helper, which writes lowered copies of the
 * microphones and records what it heard. The sizes and set-up calls succeed without a record, and
 * the states are never read.
 */
#include <algorithm>

#include "algo/aec_car/car_echo_canceller.h"
#include "algo/aec_car/neural_reference/neural_reference.h"
#include "algo/vqe/fake_modules/fake_modules.h"

namespace {

// Writes four blocks one after another: both microphones halved, then both quartered. At 16 kHz a
// block is 16 * 16 = 256 samples, at 48 kHz 768, so `out` must hold 1024 or 3072.
int32_t cancel_car_echo(const int16_t* mic0, const int16_t* mic1, const int16_t* ref0, const int16_t* ref1,
                        int16_t* out, int rate)
{
    const int length = rate / 1000 * 16;
    for (int i = 0; i < length; ++i) {
        out[i] = static_cast<int16_t>(mic0[i] / 2);
        out[length + i] = static_cast<int16_t>(mic1[i] / 2);
        out[2 * length + i] = static_cast<int16_t>(mic0[i] / 4);
        out[3 * length + i] = static_cast<int16_t>(mic1[i] / 4);
    }
    // The inputs are heard after `out` is written, so they must not overlap it, or the record
    // would show lowered levels.
    return answer("car echo canceller", hear(mic0, length, rate), " ", hear(mic1, length, rate), " against ",
                  hear(ref0, length, rate), " ", hear(ref1, length, rate));
}

}  // namespace

extern "C" {

uint32_t ZelvoSreCarAECGetSize()
{
    return kFakeStateBytes;
}
uint32_t ZelvoSreCarAECCommonGetSize()
{
    return kFakeStateBytes;
}
int32_t ZelvoSreCarAECInit(SreCarAecState*)
{
    return 0;
}
int32_t AudioSrecarCommonInit(SreCarAecCommon*, int32_t)
{
    return 0;
}
int32_t CarAecNLPSetParams(SreCarAecState*, const CarAecNlpParams*, int32_t)
{
    return 0;
}
int32_t TKV_AEC_Process_16ms(SreCarAecState*, SreCarAecCommon*, const int16_t* mic0, const int16_t* mic1,
                             const int16_t* ref0, const int16_t* ref1, void*, int16_t* out, int32_t)
{
    return cancel_car_echo(mic0, mic1, ref0, ref1, out, 16000);
}
int32_t TKV_AEC_Process_16ms_48k(SreCarAecState*, SreCarAecCommon*, const int16_t* mic0, const int16_t* mic1,
                                 const int16_t* ref0, const int16_t* ref1, void*, int16_t* out, int32_t)
{
    return cancel_car_echo(mic0, mic1, ref0, ref1, out, 48000);
}

uint32_t AudioAecNNRefGetSize()
{
    return kFakeStateBytes;
}
void AudioAecNNRefInit(AudioAecNNRefState*) {}
void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState*, void*)
{
    // Takes 256 samples, 16 ms at 16 kHz. Halving makes "ref0" read "ref0-6".
    std::transform(in, in + 256, out, [](int16_t x) { return static_cast<int16_t>(x / 2); });
}

}  // extern "C"

float car_high_band_ratio(const SreCarAecCommon*, int microphone)
{
    // Only microphones 0 and 1 have a ratio; the default of 1 means that the high band was kept
    // whole.
    return fake.high_band_ratios[microphone];
}

/*
 * Adds a frame of shaped noise to the signal. Each call moves an amplitude one step towards what
 * the measured line noise asks for, then draws random samples, shapes them by band, scales them
 * and mixes them in. The state must persist between frames, as it carries the ramp, the random
 * seed and the filter histories.
 */
#include "algo/fixed_frame/comfort_noise.h"

#include <algorithm>
#include <cstring>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

constexpr int16_t kRampStepsQ8[] = {5, 8, 14, 46};  // amplitude for each frame
constexpr uint32_t kRandomFactor = 16807;

// The power of ten takes no negative exponent, so 4.7 is added first and divided out again.
constexpr int32_t kLiftQ15 = qn(4.7, 15);
constexpr int32_t kTenToTheLiftQ15 = 1642290327;

// In samples; 0 below -90 dB.
int32_t amplitude_of(int32_t level_db_q11)
{
    // -60 dB gives -3 + 4.7 = 1.7, and 10^1.7 / 10^4.7 is 0.001 of full scale, about 32 in
    // samples. The floor at 0 keeps the exponent legal below -94 dB.
    const int32_t exponent_q15 = std::max(add32(divide_q(level_db_q11, 20, 4), kLiftQ15), 0);
    return divide_q(exp10_q15(exponent_q15), kTenToTheLiftQ15, 15);
}

int32_t wanted_amplitude(const AudioCommonCnState& state)
{
    if (state.noisePow <= state.cnLevelDb * 2048) {
        return 0;
    }
    if (state.cnOffsetDb == 0) {
        return state.cnLevelMax;
    }
    return std::min<int32_t>(amplitude_of(add32(state.noisePow, state.cnOffsetDb * 2048)), state.cnLevelMax);
}

// Limits the change per frame. From level 0, a wanted amplitude of 2 is 512 in Q8; with step 46,
// eleven frames reach 506 and the twelfth lands on 512.
void ramp_level(AudioCommonCnState& state)
{
    const int16_t step_q8 = kRampStepsQ8[state.cnStepIdx & 3];
    state.level =
        std::clamp(sat16(wanted_amplitude(state) * 256), sub16(state.level, step_q8), add16(state.level, step_q8));
}

void clear_filters(AudioCommonCnState& state)
{
    for (AudioCommonCrossoverGroup& group : state.groups) {
        std::memset(group.highState, 0, sizeof group.highState);
        std::memset(group.lowState, 0, sizeof group.lowState);
    }
    std::memset(state.lowPassState, 0, sizeof state.lowPassState);
}

}  // namespace

extern "C" {

void AudioCommonCN(const AudioCommonState* common, AudioCommonCnState* state, const int16_t* in, int16_t* out,
                   int32_t n, void* scratch)
{
    if (state->enable != 1) {
        // Clears the histories once, on the first frame after switching off, so that a later start
        // doesn't replay old contents.
        if (state->active == 1) {
            clear_filters(*state);
            state->active = 0;
        }
        if (in != out) {
            std::copy_n(in, n, out);
        }
        return;
    }
    state->active = 1;
    ramp_level(*state);

    auto* const noise = aligned_work<int16_t>(scratch);
    state->seed = AudioCommonRand(state->seed, n, noise);
    AudioCommonMultiBandGain(noise, noise, state->groups, state->bandGainQ10, state->bandCount, n, noise + n);
    AudioCommonMult16VecScl(noise, static_cast<int16_t>(state->level >> 8), static_cast<int16_t>(n), noise);
    if (common->rateIndex == kRateIndex8k) {
        AudioCommonFilt16Order2(noise, noise, G_AUDIO_COMMON_CNNOISE_LPFCOEFA_16K.data(),
                                G_AUDIO_COMMON_CNNOISE_LPFCOEFB_16K.data(), &state->lowPassState[kHistoryIn],
                                &state->lowPassState[kHistoryOut], n);
    }
    AudioCommonAdd16Vec(in, noise, static_cast<int16_t>(n), out);
}

int16_t AudioCommonRand(int16_t seed, int32_t n, int16_t* out)
{
    // 0 would stay 0 for ever. The low 16 bits of a product depend only on the low 16 bits before
    // it, so the returned seed resumes the sequence exactly: 1 gives 16807, then 15089.
    uint32_t value = seed == 0 ? 1 : static_cast<uint32_t>(seed);
    for (int32_t i = 0; i < n; ++i) {
        value *= kRandomFactor;
        out[i] = static_cast<int16_t>(value);
    }
    return static_cast<int16_t>(value);
}

}  // extern "C"

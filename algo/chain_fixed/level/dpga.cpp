/*
 * Applies a digital gain to up to four channels of 16-bit samples and lowers it where the result
 * would pass a limit. AudioDpgaInit2 sets the frame length, AudioDpgaSetParams2 derives gain,
 * limit and coefficients, and AudioDpgaApply2 then runs once a frame. AudioDpgaCalcGain2 measures
 * a frame and picks newGainQ10 without touching the samples; apply_ramp leads them there from
 * gainQ10, which takes over the new value last. Channels either go their own way or all follow the
 * loudest, which keeps their balance.
 */
#include "algo/chain_fixed/level/dpga.h"

#include <algorithm>

#include "algo/chain_fixed/level/level_math.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;

namespace {

constexpr uint8_t kLargestGainDb = 29;
// One more would overflow 32 bits when AudioDpgaCalcGain2 shifts the weight left by 16 into Q31.
constexpr int32_t kLargestCoefQ15 = 32767;

uint16_t limit_amplitude(int8_t limit_db)
{
    // Below 1 the power is taken of the negated value and then inverted, so the exponent is never
    // negative. A limit of 0 gives 32768.
    const int32_t amplitude = limit_db >= 1 ? exp10_q15(divide_q(limit_db, 20, 14))
                                            : divide_q(kOneQ15, exp10_q15(divide_q(-limit_db, 20, 13)), 15);
    return static_cast<uint16_t>(std::min<int32_t>(amplitude, UINT16_MAX));
}

int32_t coefficient_q15(int32_t given)
{
    return std::clamp(given, 0, kLargestCoefQ15);
}

// The weight of the wanted gain: large when the gain must fall, and growing while it may rise.
int32_t next_coefficient_q15(const AudioDpgaState2& state, AudioDpgaChannel2& channel, bool falling)
{
    if (falling) {
        channel.riseFrames = 0;
        return coefficient_q15(state.params.fallCoef);
    }
    // An unchanged gain counts as rising too. From 1000 to 3000 with rampFrames 10 the step is
    // 100: the weight is 1100 in the first frame and 3000 from the 20th on, until a fall restarts
    // the count.
    const int32_t frames = channel.riseFrames + 1;
    if (frames < 2 * state.params.rampFrames) {
        channel.riseFrames = frames;
    }
    // The end may lie below the start; the step is then negative and the bounds swap.
    const auto [least, most] = std::minmax({state.riseBase, coefficient_q15(state.params.riseCoefEnd)});
    return std::clamp(state.riseBase + state.riseStep * frames, least, most);
}

// A small coefficient's steps round to nothing, and would leave the talker too soft for good.
int32_t keep_rising_q10(int32_t gain_q10, int32_t from_q10, int32_t wanted_q10)
{
    const int32_t inaudible_q10 = wanted_q10 / 64;  // 0.1 dB
    return wanted_q10 - from_q10 > inaudible_q10 ? std::max(gain_q10, from_q10 + 1) : gain_q10;
}

// In equal whole steps; what they don't cover is a jump at their end.
void apply_ramp(int16_t* samples, int32_t n, int32_t from_q10, int32_t to_q10)
{
    // A small difference has no ramp: 50 over 160 samples makes the step 0, and the first sample
    // already gets the new gain.
    const int32_t step = divide_q(to_q10 - from_q10, n, 0);
    const int32_t ramp = step != 0 ? std::clamp(divide_q(to_q10 - from_q10, step, 0), 0, n) : 0;
    for (int32_t i = 0; i < n; ++i) {
        const int32_t gain_q10 = i < ramp ? from_q10 + step * (i + 1) : to_q10;
        // Adding 512 rounds the Q10 product. Even at 29 dB, a factor of about 28.2, it stays below
        // 2^30.
        samples[i] = sat16((samples[i] * gain_q10 + 512) >> 10);
    }
}

void apply_independent(AudioDpgaState2& state, int16_t* const* samples, int count)
{
    for (int k = 0; k < count; ++k) {
        AudioDpgaChannel2& channel = state.channels[k];
        AudioDpgaCalcGain2(&state, samples[k], k);
        apply_ramp(samples[k], state.frameLen, channel.gainQ10, channel.newGainQ10);
        channel.gainQ10 = channel.newGainQ10;
    }
}

void apply_linked(AudioDpgaState2& state, int16_t* const* samples, int count)
{
    // Channel 0 leads when no measured envelope is above 0. Disabled channels have no say in the
    // gain but still receive it.
    int loudest = 0;
    int32_t largest_envelope = 0;
    for (int k = 0; k < count; ++k) {
        if (state.channels[k].enabled != 0) {
            AudioDpgaCalcGain2(&state, samples[k], k);
            if (state.channels[k].envelope > largest_envelope) {
                largest_envelope = state.channels[k].envelope;
                loudest = k;
            }
        }
    }
    const AudioDpgaChannel2 leader = state.channels[loudest];
    for (int k = 0; k < count; ++k) {
        apply_ramp(samples[k], state.frameLen, leader.gainQ10, leader.newGainQ10);
    }
    // Includes disabled channels and those beyond `count`, so that a new leader starts its ramp
    // where the last one ended.
    for (AudioDpgaChannel2& channel : state.channels) {
        channel.gainQ10 = leader.newGainQ10;
    }
}

}  // namespace

extern "C" {

int32_t AudioDpgaInit2(AudioDpgaState2* state, uint16_t rate_index)
{
    if (state == nullptr) {
        return kAudioDpgaNoState;
    }
    *state = {};
    // The state is already cleared, so a refused rate leaves it with a frame length of 0.
    if (rate_index > kRateIndex32k) {
        return kAudioDpgaBadRate;
    }
    state->frameLen = fixed_frame::geometry(rate_index).frameLen;
    return kAudioDpgaOk;
}

int32_t AudioDpgaSetParams2(AudioDpgaState2* state, const AudioDpgaParams2* params)
{
    if (state == nullptr) {
        return kAudioDpgaNoState;
    }
    if (params == nullptr) {
        return kAudioDpgaNoParams;
    }
    if (params->gainDb > kLargestGainDb) {
        return kAudioDpgaGainTooHigh;
    }
    if (params->rampFrames == 0) {
        return kAudioDpgaNoRamp;
    }
    state->params = *params;  // with a bad mask too: Apply then refuses as well
    if (params->chanMask > kAudioDpgaIndependent) {
        return kAudioDpgaBadChannelMask;
    }
    state->limitAmp = limit_amplitude(params->limitDb);
    state->riseBase = coefficient_q15(params->riseCoefStart);
    const int32_t rise = coefficient_q15(params->riseCoefEnd) - state->riseBase;
    state->riseStep = divide_q(rise, 2 * params->rampFrames, 0);
    // A small rise over many frames would otherwise never get going; the clamp in
    // next_coefficient_q15 stops it at the end value.
    if (rise > 0 && state->riseStep == 0) {
        state->riseStep = 1;
    }
    state->gainQ10 = shr_round32(exp10_q15(divide_q(params->gainDb, 20, 15)), 5);
    state->attackAlpha = kEnvelopeAttackQ8;
    state->releaseAlpha = kEnvelopeReleaseQ8;
    // Channels start afresh at the full gain, so new parameters take effect without a ramp.
    for (int k = 0; k < kAudioDpgaChannels; ++k) {
        AudioDpgaChannel2& channel = state->channels[k] = {};
        channel.gainQ10 = channel.newGainQ10 = state->gainQ10;
        channel.enabled = params->chanMask == kAudioDpgaIndependent ? 1 : (params->chanMask >> k) & 1;
    }
    return kAudioDpgaOk;
}

int32_t AudioDpgaGetParams2(const AudioDpgaState2* state, AudioDpgaParams2* params)
{
    if (state == nullptr) {
        return kAudioDpgaNoState;
    }
    if (params == nullptr) {
        return kAudioDpgaNoParams;
    }
    *params = state->params;
    return kAudioDpgaOk;
}

void AudioDpgaCalcGain2(AudioDpgaState2* state, const int16_t* samples, int32_t channel_index)
{
    AudioDpgaChannel2& channel = state->channels[channel_index];
    int32_t peak = 0;
    int32_t envelope = channel.envelope;
    int32_t envelope_peak = 0;
    for (int32_t i = 0; i < state->frameLen; ++i) {
        const int32_t magnitude = abs16(samples[i]);
        envelope = next_envelope(envelope, magnitude, state->attackAlpha, state->releaseAlpha);
        peak = std::max(peak, magnitude);
        envelope_peak = std::max(envelope_peak, envelope);
    }
    channel.envelope = envelope;
    channel.gainedEnvelope = scale_q(envelope_peak, state->gainQ10, 10);
    channel.gainedPeak = scale_q(peak, state->gainQ10, 10);

    const int32_t limit = state->limitAmp;
    // With gain 2048, envelope peak 16384 and limit 16384, the gained envelope is 32768, the ratio
    // 512 and the wanted gain 1024.
    const int32_t wanted_q10 = channel.gainedEnvelope > limit
                                   ? scale_q(divide_q(limit, channel.gainedEnvelope, 10), state->gainQ10, 10)
                                   : state->gainQ10;
    const int32_t weight_q15 = next_coefficient_q15(*state, channel, wanted_q10 < channel.gainQ10);
    int32_t smoothed_q10 = blend_q31(wanted_q10, channel.gainQ10, weight_q15 << 16);
    // A weight of 0 holds the gain, so it mustn't get the least step either.
    if (weight_q15 != 0) {
        smoothed_q10 = keep_rising_q10(smoothed_q10, channel.gainQ10, wanted_q10);
    }
    // Smoothing may be too slow for this frame's peak: 16384 at gain 1500 would give 24000, so a
    // limit of 16384 forces 1024. A peak of 0 never reaches the division.
    channel.newGainQ10 = scale_q(peak, smoothed_q10, 10) > limit ? divide_q(limit, peak, 10) : smoothed_q10;
}

int32_t AudioDpgaApply2(AudioDpgaState2* state, int16_t* channel0, int16_t* channel1, int16_t* channel2,
                        int16_t* channel3, int32_t count)
{
    if (state == nullptr) {
        return kAudioDpgaNoState;
    }
    int16_t* const samples[kAudioDpgaChannels] = {channel0, channel1, channel2, channel3};
    // The clamp keeps the search within the four pointers whatever `count` is; a null channel is
    // thus reported ahead of a bad count.
    if (std::count(samples, samples + std::clamp(count, 1, kAudioDpgaChannels), nullptr) > 0) {
        return kAudioDpgaNoChannel;
    }
    if (count < 1 || count > kAudioDpgaChannels) {
        return kAudioDpgaBadChannelCount;
    }
    if (state->params.chanMask > kAudioDpgaIndependent) {
        return kAudioDpgaBadChannelMask;
    }
    if (state->params.chanMask == kAudioDpgaIndependent) {
        apply_independent(*state, samples, count);
    } else {
        apply_linked(*state, samples, count);
    }
    return kAudioDpgaOk;
}

}  // extern "C"

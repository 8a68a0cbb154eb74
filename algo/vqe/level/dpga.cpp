/*
 * Finds a gain for each channel from its envelope and peak, then applies the loudest channel's
 * gain to all of them as a ramp over the frame. Init clears the state and leaves the gain at 0, so
 * Apply gives silence until SetParams has run. In each frame every channel is measured before a
 * sample is changed, since the choice of the loudest needs all envelopes. The gain reached at the
 * frame's end is stored in each channel used and is where the next ramp starts.
 */
#include "algo/vqe/level/dpga.h"

#include <algorithm>
#include <cmath>

#include "algo/common/checks.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/vqe/level/envelope.h"

namespace {

constexpr float kFullScale = 32768.0f;
// After Init the gain is 0. With less, the talker would be muted for longer than 400 frames, or for good.
constexpr float kLeastReleaseShare = 100 / kFullScale;

// 16384 gives 0.5. Values above 32768 are held at 1, as a larger share would carry the gain past
// its target.
float share_of(uint16_t q15)
{
    return std::min(q15 / kFullScale, 1.0f);
}

// Follows the channel's samples and finds the gain that it wants at the frame's end.
void follow(const VqeDpgaState& state, const int16_t* samples, VqeDpgaChannel& channel)
{
    FloatX4 envelope = splat4(channel.envelope);
    FloatX4 highest = {};
    int peak = 0;
    for (int i = 0; i < state.frameLength; ++i) {
        // Taken as an int, so that -32768 becomes 32768 without overflow.
        const int level = std::abs(samples[i]);
        envelope = next_envelope(envelope, static_cast<float>(level), state.envelopeRise, state.envelopeFall);
        highest = max4(envelope, highest);
        peak = std::max(peak, level);
    }
    const float gained = state.gain * highest[0];
    // Above the ceiling this comes down to ceiling / envelope: a gain of 1.995 on an envelope of
    // 20000 gives 39905, so 1.638 is wanted under a ceiling of 32768.
    const float wanted = gained > state.ceiling ? state.gain * (state.ceiling / gained) : state.gain;

    float share = state.attack;
    if (wanted < channel.gain) {
        channel.releaseFrames = 0;
    } else {
        // The count stops at 2 * rampFrames - 1, so the share ends exactly at rampEnd. With
        // rampFrames 1 and a ramp from 0 to 0.5 the shares are 0.25, 0.5, 0.5 and so on.
        share = std::max(state.rampBase + static_cast<float>(channel.releaseFrames + 1) * state.rampStep,
                         kLeastReleaseShare);
        if (channel.releaseFrames + 1 < 2 * state.rampFrames) {
            ++channel.releaseFrames;
        }
    }
    const float smoothed = share * wanted + (1.0f - share) * channel.gain;
    const auto top = static_cast<float>(peak);
    // The envelope can lag behind a sudden peak, and smoothing can lag behind the wanted gain, so
    // the peak itself has the last word. A silent frame never gets to the division, as 0 is not
    // above the ceiling.
    channel.endGain = top * smoothed > state.ceiling ? state.ceiling / top : smoothed;
    channel.envelope = envelope[0];
    channel.gainedEnvelope = gained;
    channel.gainedPeak = state.gain * top;
}

void scale(int16_t* samples, int length, float from, float to)
{
    constexpr int16_t kLowest = -32767;
    const float step = (to - from) / static_cast<float>(length);
    // Equal gains give a step of 0, which must not be divided by. Otherwise the quotient is the
    // length but for rounding; samples that it leaves out get the final gain.
    const int ramp = step == 0.0f ? 0 : std::min(static_cast<int>((to - from) / step), length);
    for (int i = 0; i < length; ++i) {
        const float gain = i < ramp ? from + static_cast<float>(i + 1) * step : to;
        // Keeps the range symmetric, so that a later negation or absolute value fits into 16 bits.
        samples[i] = std::max(fix::to_int16(static_cast<float>(samples[i]) * gain), kLowest);
    }
}

}  // namespace

extern "C" {

int32_t AudioGpgaGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return kVqeDpgaNullSize;
    }
    *size = sizeof(VqeDpgaState);
    return 0;
}

int32_t AudioDpgaInit(VqeDpgaState* state, int32_t rate, int32_t frame_length)
{
    *state = {};
    state->frameLength = frame_length;
    if (!known_rate(rate)) {
        return kVqeDpgaBadRate;
    }
    state->envelopeRise = kEnvelopeRiseKept;
    state->envelopeFall = kEnvelopeFallKept;
    return 0;
}

// Checks each field before it writes one, so a refused set leaves the old one in force. rampFrames
// must not be 0 because the ramp's step is divided by it.
int32_t AudioDpgaSetParams(VqeDpgaState* state, const VqeDpgaParams* params)
{
    constexpr int kMostGainDb = 29;
    if (state == nullptr) {
        return kVqeDpgaNullState;
    }
    if (params == nullptr) {
        return kVqeDpgaNullParams;
    }
    if (params->gainDb > kMostGainDb) {
        return kVqeDpgaBadGain;
    }
    if (params->rampFrames == 0) {
        return kVqeDpgaBadRamp;
    }
    if (params->ceilingDb > 0) {
        return kVqeDpgaBadCeiling;
    }
    state->params = *params;
    state->ceilingDb = params->ceilingDb;
    state->rampFrames = params->rampFrames;
    state->rampStart = share_of(params->rampStartQ15);
    state->rampEnd = share_of(params->rampEndQ15);
    state->attack = share_of(params->attackQ15);
    state->gainDb = params->gainDb;
    // A ceiling of -3 dB becomes an amplitude of about 23198.
    state->ceiling = static_cast<float>(std::pow(10.0, params->ceilingDb / 20.0) * kFullScale);
    state->gain = static_cast<float>(std::pow(10.0, params->gainDb / 20.0));
    state->rampStep = (state->rampEnd - state->rampStart) / static_cast<float>(2 * params->rampFrames);
    state->rampBase = state->rampStart;
    // A release that is under way must not go on beyond the end of a shorter ramp.
    for (VqeDpgaChannel& channel : state->channels) {
        channel.releaseFrames = std::min(channel.releaseFrames, 2 * params->rampFrames - 1);
    }
    return 0;
}

int32_t AudioDpgaGetParams(const VqeDpgaState* state, VqeDpgaParams* params)
{
    if (state == nullptr) {
        return kVqeDpgaNullState;
    }
    if (params == nullptr) {
        return kVqeDpgaNullParams;
    }
    *params = state->params;
    return 0;
}

int32_t AudioDpgaApply(VqeDpgaState* state, int16_t* const* channels, int32_t count, int32_t base, uint32_t map)
{
    if (state == nullptr) {
        return kVqeDpgaNullState;
    }
    if (channels == nullptr) {
        return kVqeDpgaNullChannel;
    }
    if (count < 1 || count > kDpgaChannels) {
        return kVqeDpgaBadChannels;
    }
    int16_t* frames[kDpgaChannels];
    for (int i = 0; i < count; ++i) {
        // A map of 0x10 with base 0 takes entry 0 for channel 0 and entry 1 for channel 1. The
        // pointers are all looked up first, so a null one is refused before any state changes.
        frames[i] = channels[base + (map >> (4 * i) & 15)];
        if (frames[i] == nullptr) {
            return kVqeDpgaNullChannel;
        }
    }
    const VqeDpgaChannel* loudest = state->channels;
    for (int i = 0; i < count; ++i) {
        follow(*state, frames[i], state->channels[i]);
        // Channels with equal envelopes leave the choice with the lower index.
        if (state->channels[i].envelope > loudest->envelope) {
            loudest = &state->channels[i];
        }
    }
    // Copied out first, because the loop below overwrites the loudest channel's gain while later
    // channels still need the old one.
    const float from = loudest->gain;
    const float to = loudest->endGain;
    for (int i = 0; i < count; ++i) {
        scale(frames[i], state->frameLength, from, to);
        state->channels[i].gain = to;
    }
    return 0;
}

}  // extern "C"

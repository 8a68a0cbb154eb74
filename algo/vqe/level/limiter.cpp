/*
 * Scales int32 frames towards a ceiling and narrows them to int16, one channel after another. For
 * each frame AudioVqeLimiterGainApply measures peak and mean, AudioVqeLimiterGainCalc turns them
 * into a target gain, and AudioVqeLimiterTimeGainCtrl moves the previous gain there sample by
 * sample. Gain and envelope carry over between frames in the channel's record. The order of calls
 * is GetSize, Init, SetParams, then Apply for each frame.
 */
#include "algo/vqe/level/limiter.h"

#include <algorithm>

#include "algo/common/checks.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/float.h"
#include "algo/common/rules.h"
#include "algo/vqe/level/envelope.h"

namespace {

constexpr float kFullScale = 32768.0f;
constexpr float kFirstEnvelope = kFullScale / 2;
constexpr float kQuietStepDb = -5.0f;

// Goes on from the previous frame's envelope and returns the highest value it reaches in this one.
// From 16384, a sample of 32768 lifts it to 0.3 * 16384 + 0.7 * 32768 = 27853, so a single peak
// counts for less than its height.
int32_t follow_envelope(VqeLimiterChannel& channel, const int32_t* in)
{
    FloatX4 envelope = splat4(channel.envelope);
    FloatX4 highest = {};
    for (int i = 0; i < channel.frameLength; ++i) {
        const auto level = static_cast<float>(fix::abs32(in[i]));
        envelope = next_envelope(envelope, level, channel.envelopeRise, channel.envelopeFall);
        highest = max4(envelope, highest);
    }
    channel.envelope = envelope[0];
    return fix::to_int32(highest[0]);
}

float mean_level(const int32_t* in, int length)
{
    // 64 bits, since two samples near the int32 limit would already overflow 32.
    int64_t sum = 0;
    for (int i = 0; i < length; ++i) {
        sum += fix::abs32(in[i]);
    }
    return static_cast<float>(sum) / static_cast<float>(length);
}

}  // namespace

extern "C" {

// The channel records lie behind the state in one block of 80 + 72 * channels bytes, 224 for two
// channels.
int32_t AudioVqeLimiterGetSize(int32_t channels, uint32_t* size)
{
    if (bad_channel_count(channels)) {
        return kVqeLimiterSizeBadChannels;
    }
    if (const int32_t error = pointer_code(size, kVqeLimiterNullSize, kVqeLimiterMisalignedSize, 4); error != 0) {
        return error;
    }
    *size = static_cast<uint32_t>(channels * sizeof(VqeLimiterChannel) + sizeof(VqeLimiterState));
    return 0;
}

int32_t AudioVqeLimiterInit(VqeLimiterState* state, int32_t rate, int32_t channels, int32_t frame_length)
{
    if (const int32_t error = pointer_code(state, kVqeLimiterInitNullState, kVqeLimiterInitMisalignedState);
        error != 0) {
        return error;
    }
    if (!known_rate(rate)) {
        return kVqeLimiterBadRate;
    }
    if (bad_channel_count(channels)) {
        return kVqeLimiterInitBadChannels;
    }
    *state = {};
    state->channelCount = static_cast<int16_t>(channels);
    auto* const records = reinterpret_cast<VqeLimiterChannel*>(state + 1);
    for (int i = 0; i < channels; ++i) {
        // The state points into its own block, so it must not be moved or copied elsewhere after
        // this.
        state->channels[i] = &records[i];
        VqeLimiterChannel& channel = records[i];
        // The ceiling, the quiet level and the envelope's shares are not set here; SetParams must
        // supply them before the first Apply.
        channel.guard1 = channel.guard2 = kGuardWord;
        channel.rate = rate;
        // Must be above 0: the mean and the ramp divide by it.
        channel.frameLength = frame_length;
        channel.envelope = kFirstEnvelope;
        channel.gain = channel.targetGain = 1.0f;
        channel.meanLevel = 0.0f;
    }
    return 0;
}

int32_t AudioVqeLimiterSetParamsCheckInput(const VqeLimiterState* state, const VqeLimiterParams* params)
{
    const int32_t error = pointer_code(state, kVqeLimiterSetNullState, kVqeLimiterSetMisalignedState);
    return error != 0 ? error : pointer_code(params, kVqeLimiterNullParams, kVqeLimiterMisalignedParams);
}

int32_t AudioVqeLimiterCheckMem(const VqeLimiterChannel* channel)
{
    // The guards are the first and last words of a record, so a write running over from a
    // neighbouring record meets one of them first.
    return channel->guard1 == kGuardWord && channel->guard2 == kGuardWord ? 0 : kVqeLimiterGuardBroken;
}

int32_t AudioVqeLimiterSetParams(VqeLimiterState* state, const VqeLimiterParams* params)
{
    if (const int32_t error = AudioVqeLimiterSetParamsCheckInput(state, params); error != 0) {
        return error;
    }
    if (bad_channel_count(state->channelCount)) {
        return kVqeLimiterSetBadChannels;
    }
    if (params->ceilingHalfDb > 0) {
        return kVqeLimiterBadCeiling;
    }
    if (params->quietDb < -100 || params->quietDb > 0) {
        return kVqeLimiterBadQuietLevel;
    }
    if (params->lowerQuiet > 1) {
        return kVqeLimiterBadLowerQuiet;
    }
    // A channel that fails ends the loop with the channels before it already changed. Gain and
    // envelope are not reset, so new values in mid-stream are ramped in like any other change.
    for (int i = 0; i < state->channelCount; ++i) {
        VqeLimiterChannel* const channel = state->channels[i];
        if (const int32_t error = pointer_code(channel, kVqeLimiterSetNullChannel, kVqeLimiterSetMisalignedChannel);
            error != 0) {
            return error;
        }
        channel->ceilingHalfDb = params->ceilingHalfDb;
        channel->useEnvelope = params->useEnvelope;
        channel->quietDb = params->quietDb;
        channel->lowerQuiet = params->lowerQuiet;
        channel->envelopeRise = kEnvelopeRiseKept;
        channel->envelopeFall = kEnvelopeFallKept;
        // Half dB over 40 is the same as dB over 20: -12 means -6 dB, or 0.501 * 32768 = 16423.
        channel->ceiling = AudioVqeVoicePowFloat(10.0f, static_cast<float>(params->ceilingHalfDb) / 40.0f) * kFullScale;
        if (const int32_t error = AudioVqeLimiterCheckMem(channel); error != 0) {
            return error;
        }
    }
    return 0;
}

int32_t AudioVqeVoiceLimiterApplyCheckInput(const VqeLimiterState* state, int32_t* const* in, int16_t* const* out,
                                            const int32_t* scratch)
{
    return first_failure({{state == nullptr, kVqeLimiterApplyNullState},
                          {misaligned(state, 8), kVqeLimiterApplyMisalignedState},
                          {in == nullptr, kVqeLimiterNullInputs},
                          {out == nullptr, kVqeLimiterNullOutputs},
                          {scratch == nullptr, kVqeLimiterNullScratch},
                          {misaligned(scratch, 8), kVqeLimiterMisalignedScratch}});
}

int32_t AudioVqeLimiteMaxAbs32Vec(const int32_t* x, int32_t count)
{
    int32_t largest = 0;
    for (int32_t i = 0; i < count; ++i) {
        largest = std::max(largest, fix::abs32(x[i]));
    }
    return largest;
}

// `peak` must be above 0 for the logarithm. Apply passes at least 32767, so a frame that is not
// quiet but peaks at 8000 gets the gain of one at full scale: about 0.5 for a ceiling of -6 dB.
void AudioVqeLimiterGainCalc(VqeLimiterChannel* channel, int32_t peak)
{
    const auto top = static_cast<float>(peak);
    const float ceiling_db = static_cast<float>(channel->ceilingHalfDb) / 2.0f;
    const float quiet = AudioVqeVoicePowFloat(10.0f, static_cast<float>(channel->quietDb) / 20.0f) * kFullScale;
    float gain_db = 0.0f;
    if (channel->meanLevel < quiet) {
        gain_db = channel->lowerQuiet != 0 ? kQuietStepDb : 0.0f;
    } else if (const float level_db = 20.0f * AudioVqeVoiceLog10Float(top / kFullScale); level_db >= ceiling_db) {
        gain_db = ceiling_db - level_db;
    }
    float gain = AudioVqeVoicePowFloat(10.0f, gain_db / 20.0f);
    // Holds the ceiling for quiet frames too. With the 5 dB step and a peak of 32767 the gain is
    // 0.562 and the result 18426; for a ceiling of 16423 the gain drops to 0.501.
    if (channel->ceiling < gain * top) {
        gain = channel->ceiling / (top + 1e-6f);
    }
    channel->targetGain = gain;
}

void AudioVqeLimiterTimeGainCtrl(const int32_t* in, int32_t* out, float* gain, int32_t count, float target)
{
    const float change = target - *gain;
    const float step = change / static_cast<float>(count);
    // Without a change the division would be 0 / 0. Otherwise the quotient is about count, give or
    // take rounding: the minimum keeps the ramp inside the frame, and the second loop covers a
    // sample left over.
    const int ramp = change == 0.0f ? 0 : std::min(fix::to_int32(change / step), count);
    float now = *gain;
    int i = 0;
    for (; i < ramp; ++i) {
        // Stepping before use brings the last sample to the target: from 1 to 0.5 over 256
        // samples, the first gets 0.998 and the last 0.5.
        now += step;
        out[i] = fix::to_int32(now * static_cast<float>(in[i]));
    }
    for (; i < count; ++i) {
        out[i] = fix::to_int32(now * static_cast<float>(in[i]));
    }
    *gain = now;
}

void AudioVqeLimiterGainApply(VqeLimiterChannel* channel, const int32_t* in, int16_t* out, int32_t least_peak,
                              int32_t* work)
{
    const int32_t length = channel->frameLength;
    const int32_t peak =
        channel->useEnvelope != 0 ? follow_envelope(*channel, in) : AudioVqeLimiteMaxAbs32Vec(in, length);
    // Must come before AudioVqeLimiterGainCalc, which reads meanLevel from the channel.
    channel->meanLevel = mean_level(in, length);
    AudioVqeLimiterGainCalc(channel, std::max(peak, least_peak));
    AudioVqeLimiterTimeGainCtrl(in, work, &channel->gain, length, channel->targetGain);
    AudioVqeVoiceCommonVecCopyInt32toInt16(work, length, out);
}

int32_t AudioVqeVoiceLimiterApply(VqeLimiterState* state, int32_t* const* in, int16_t* const* out, int32_t* scratch)
{
    constexpr int32_t kLeastPeak = 32767;
    if (const int32_t error = AudioVqeVoiceLimiterApplyCheckInput(state, in, out, scratch); error != 0) {
        return error;
    }
    if (bad_channel_count(state->channelCount)) {
        return kVqeLimiterApplyBadChannels;
    }
    for (int i = 0; i < state->channelCount; ++i) {
        if (misaligned(in[i], 8)) {
            return kVqeLimiterMisalignedInput;
        }
        if (misaligned(out[i], 8)) {
            return kVqeLimiterMisalignedOutput;
        }
        VqeLimiterChannel* const channel = state->channels[i];
        if (const int32_t error = pointer_code(channel, kVqeLimiterApplyNullChannel, kVqeLimiterApplyMisalignedChannel);
            error != 0) {
            return error;
        }
        if (const int32_t error = AudioVqeLimiterCheckMem(channel); error != 0) {
            return error;
        }
        // One scratch serves all channels, since each is narrowed into its output before the next
        // begins.
        AudioVqeLimiterGainApply(channel, in[i], out[i], kLeastPeak, scratch);
        // A failure here comes after this channel's output is written; the channels after it are
        // not processed.
        if (const int32_t error = AudioVqeLimiterCheckMem(channel); error != 0) {
            return error;
        }
    }
    return 0;
}

}  // extern "C"

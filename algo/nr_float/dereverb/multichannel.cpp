/*
 * Predicts each bin of a microphone from that microphone's own earlier frames and subtracts the
 * prediction where this lowers the power. Init lays one record per channel behind the state and
 * marks it ready, which SetParams, GetParams and Apply insist on. Apply finishes all checks before
 * it changes a spectrum, then hands the channels one by one to AudioVqeDeReverbProcess, which
 * stores the frame, looks up the past ones and lets predict_and_adapt work through four bins at a
 * time. The channels share nothing but the weights, so one that rests clears them for those after
 * it as well.
 */
#include "algo/nr_float/dereverb/multichannel.h"

#include <algorithm>

#include "algo/nr_float/dereverb/multichannel_state.h"

using namespace dereverb;

namespace {

// In force from Init until SetParams is called.
constexpr uint16_t kDefaultDelayFrames = 15;
constexpr uint16_t kDefaultOrderFrames = 5;

// Of a tap's coefficient: the larger, the faster it adapts.
constexpr float kFirstVariance = 1.0f;
// The floor keeps a settled tap able to follow a change in the room.
constexpr float kLeastVariance = 0.03f;
// Lies below kFirstVariance, so the first processed frame already cuts the variance to 0.99.
constexpr float kMostVariance = 0.99f;
// What the variance grows by in a frame: the smoothed power of the tap's steps.
constexpr float kFirstProcessNoise = 0.0001f;
// The two shares add up to 1, a mean over roughly the last 50 frames.
constexpr float kOldNoiseShare = 0.98f;
constexpr float kNewNoiseShare = 0.02f;

constexpr float kSpeechShare = 0.99f;  // of the input's power is taken as not predictable
// Keeps the reciprocal of the innovation finite when the bin and its past are silent.
constexpr float kLeastSpeechPower = 1e-6f;

// Whether the adaptation rests in this frame.
bool warming_up(DereverbChannel& channel, bool restart, int history_frames)
{
    // Must run once per frame, as it counts down. Delay 2 and order 1 give 4 at a restart: this
    // frame and the next three rest. Without a restart it stays at the 0 from Init.
    channel.warmupCount = restart ? history_frames + 1 : std::max(channel.warmupCount - 1, 0);
    return channel.warmupCount != 0;
}

// Adapts the taps of four bins, and returns what their prediction leaves of `now`.
inline ComplexX4 predict_and_adapt(DereverbChannel& channel, const Quad* const* past_frames, int order, int k,
                                   ComplexX4 now, FloatX4 weight)
{
    const int group = k / 4;
    // The error uses the taps as the last frame left them. The innovation adds to the input's
    // share what each tap's uncertainty contributes. Both must be complete before the second loop,
    // which overwrites filters and variances.
    ComplexX4 error = now;
    FloatX4 innovation = max4(kSpeechShare * power(now), splat4(kLeastSpeechPower));
    for (int tap = 0; tap < order; ++tap) {
        const ComplexX4 past = past_frames[tap][group].load();
        error = less_product(error, channel.tapFilter[tap][group].load(), past);
        innovation += load4(channel.tapVar[tap] + k) * power(past);
    }

    const FloatX4 inverse = reciprocal4(innovation);
    ComplexX4 result = now;
    for (int tap = 0; tap < order; ++tap) {
        const ComplexX4 past = past_frames[tap][group].load();
        const FloatX4 variance = load4(channel.tapVar[tap] + k);
        const FloatX4 noise = load4(channel.tapNoise[tap] + k);
        const FloatX4 gain = variance * inverse;
        // The weighted gain times the conjugate of the past frame times the error. At weight 0 the
        // step is zero and the filter stands still.
        const ComplexX4 step = times({weight * gain * past.re, weight * gain * -past.im}, error);
        const ComplexX4 before = channel.tapFilter[tap][group].load();
        const ComplexX4 after = {before.re + step.re, before.im + step.im};
        channel.tapFilter[tap][group].store(after);

        // The gain lowers the variance and the noise raises it. With a variance of 0.99 and gain ·
        // power at 0.5, about 0.495 is left. At weight 0 only the limits act on it.
        const FloatX4 next_variance = variance + weight * (noise - gain * power(past) * variance);
        store4(channel.tapVar[tap] + k, min4(max4(next_variance, splat4(kLeastVariance)), splat4(kMostVariance)));
        // Not weighted: the noise fades by 2 % a frame even while the adaptation rests.
        store4(channel.tapNoise[tap] + k, kOldNoiseShare * noise + kNewNoiseShare * power(step));
        // Subtracts with the coefficient just adapted, not the one the error was formed with, and
        // weights it again.
        result = less_product(result, {weight * after.re, weight * after.im}, past);
    }
    return result;
}

}  // namespace

extern "C" {

int32_t AudioVqeDereverbGetSize(uint32_t* size, int32_t channels)
{
    if (const int32_t code = check_size(size, channels, kMaxChannels); code != 0) {
        return code;
    }
    *size = static_cast<uint32_t>(sizeof(DereverbState) + channels * sizeof(DereverbChannel));
    return 0;
}

int32_t AudioVqeDereverbInit(DereverbState* state, int32_t channels, int32_t fft_length)
{
    if (const int32_t code = check_init(state, channels, kMaxChannels, fft_length); code != 0) {
        return code;
    }
    state->channels = channels;
    for (int c = 0; c < channels; ++c) {
        // The records follow each other directly behind the state, in the memory GetSize asked
        // for.
        state->records[c] = reinterpret_cast<DereverbChannel*>(state + 1) + c;
        DereverbChannel& channel = *state->records[c];
        channel.predDelay = kDefaultDelayFrames;
        channel.predOrder = kDefaultOrderFrames;
        // All taps, not just those of the default order, so that SetParams can raise the order
        // later. Filters and history are not written and count on zeroed memory.
        for (int tap = 0; tap < kMaxOrder; ++tap) {
            std::ranges::fill(channel.tapVar[tap], kFirstVariance);
            std::ranges::fill(channel.tapNoise[tap], kFirstProcessNoise);
        }
        channel.warmupCount = 0;
        mark_initialised(channel, fft_length);
    }
    return 0;
}

int32_t AudioVqeDereverbSetParams(DereverbState* state, const DereverbParams* params)
{
    if (const int32_t code = check_set(state, params, kMaxDelay, kMaxOrder); code != 0) {
        return code;
    }
    // Has to come before the loop, which indexes the records by this count.
    if (bad_channel_count(state->channels)) {
        return kDereverbMicsOutOfRange;
    }
    for (int c = 0; c < state->channels; ++c) {
        if (const int32_t code = check_core(state->records[c], kSetCodes); code != 0) {
            return code;
        }
        state->records[c]->predDelay = params->predDelay;
        state->records[c]->predOrder = params->predOrder;
    }
    return 0;
}

int32_t AudioVqeDereverbGetParams(const DereverbState* state, DereverbParams* params)
{
    if (const int32_t code = check_get(state, params); code != 0) {
        return code;
    }
    if (bad_channel_count(state->channels)) {
        return kDereverbMicsOutOfRange;
    }
    // SetParams gives all channels the same values, so the first one answers for them.
    if (const int32_t code = check_core(state->records[0], kGetCodes); code != 0) {
        return code;
    }
    *params = {state->records[0]->predDelay, state->records[0]->predOrder};
    return 0;
}

int32_t AudioVqeVoiceDereverbApply(DereverbState* state, VqeFreqData* data, int32_t channels, uint32_t spectrum_set,
                                   float* scratch)
{
    if (const int32_t code = pointer_code(state, kDereverbNoState, kDereverbStateMisaligned); code != 0) {
        return code;
    }
    if (channels != state->channels || bad_channel_count(channels)) {
        return kDereverbOtherMicCount;
    }
    if (const int32_t code = check_frame(data, spectrum_set, scratch); code != 0) {
        return code;
    }
    if (const int32_t code = pointer_code(data->gains[0], kDereverbNoWeights, kDereverbWeightsMisaligned); code != 0) {
        return code;
    }
    float* spectra[kMaxChannels] = {};
    if (const int32_t code = take_spectra(*data, spectrum_set, channels, spectra); code != 0) {
        return code;
    }
    // A loop of its own, so that a broken record is found before any spectrum has been altered.
    for (int c = 0; c < channels; ++c) {
        if (const int32_t code = check_running_core(state->records[c]); code != 0) {
            return code;
        }
    }
    for (int c = 0; c < channels; ++c) {
        AudioVqeDeReverbProcess(state->records[c], spectra[c], data->gains[0], data->bandMode, scratch);
    }
    return 0;
}

void AudioVqeDeReverbProcess(DereverbChannel* channel, float* spectrum, float* weights, uint16_t restart, float*)
{
    // A delay of 0 would predict the frame from itself and cancel the speech; SetParams lets it
    // pass, so it is raised here.
    const int delay = std::clamp<int>(channel->predDelay, 1, kMaxDelay);
    const int order = std::min<int>(channel->predOrder, kMaxOrder);
    const int bins = channel->halfFft;
    if (warming_up(*channel, restart == 1, delay + order)) {
        // With zero weights the output equals the input, while the history goes on filling.
        std::fill_n(weights, bins, 0.0f);
    }
    // Before the spectrum is overwritten, so that later predictions rest on the input and not on
    // the output.
    channel->history.push(spectrum, bins);

    const Quad* past_frames[kMaxOrder] = {};
    for (int tap = 0; tap < order; ++tap) {
        // The oldest age is 30 + 9 = 39, just within the ring of 40 frames.
        past_frames[tap] = channel->history.before(static_cast<uint32_t>(delay + tap));
    }
    for (int k = 0; k < bins; k += 4) {
        const ComplexX4 now = load_complex4(spectrum + 2 * k);
        const ComplexX4 result = predict_and_adapt(*channel, past_frames, order, k, now, load4(weights + k));
        // A strict comparison: on a tie, or if the result is NaN, the input is kept.
        const IntX4 quieter = power(result) < power(now);
        store_complex4(spectrum + 2 * k, {select4(quieter, result.re, now.re), select4(quieter, result.im, now.im)});
    }
}

}  // extern "C"

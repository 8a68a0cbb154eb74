/*
 * Takes late reverberation out of one frame at a time, behind checked C entry points. Apply checks
 * its arguments and hands over to Process, which pushes the spectra into the histories, predicts
 * the present frame from older ones four bins at a time, and writes the quieter of input and
 * result. The filters, their variances and the smoothed power live in the core and carry over to
 * the next frame, so frames must come in order. Init has to run first, as it sets the pointer to
 * the core that the other calls follow.
 */
#include "algo/nr_float/dereverb/wpe.h"

#include <algorithm>

#include "algo/float_frame/idioms.h"
#include "algo/nr_float/dereverb/wpe_state.h"
#include "algo/nr_float/double_lanes.h"

using namespace dereverb;

namespace {

// Together the two defaults predict from the frames 6 to 15 back.
constexpr uint16_t kDefaultDelayFrames = 6;
constexpr uint16_t kDefaultOrderFrames = 10;
constexpr float kFirstVariance = 1e-5f;
constexpr float kLeastProcessNoise = 4e-5f;  // variance for each frame: how fast the room may change
// The speech's power is taken from this frame's error and from the results so far.
constexpr float kNewPowerShare = 0.6f;
constexpr float kOldPowerShare = 0.4f;
// Keeps the division finite in silence, when the other parts of the denominator are 0.
constexpr double kLeastInnovation = 1e-6;  // power

bool bad_mic_count(int32_t mics)
{
    return outside(mics, 1, kWpeMaxMics);
}

// The past frames that the prediction is made of.
struct Stack {
    const Quad* frames[kWpeMaxMics * kWpeMaxOrder];
    int count;
};

// A position in the stack is also the last index of predFilter. With an order of 10, microphone 0
// fills 0 to 9 and microphone 1 fills 10 to 19. An order of 0 leaves the count at 0.
Stack stack_of(const WpeDrbCore& core, int mics)
{
    Stack stack = {};
    for (int mic = 0; mic < mics; ++mic) {
        for (uint32_t tap = 0; tap < core.predOrder; ++tap) {
            stack.frames[stack.count++] = core.history[mic].before(core.predDelay + tap);
        }
    }
    return stack;
}

// Four bins of all microphones.
template <int kMics>
struct Bins {
    ComplexX4 mic[kMics];

    // Index kMics - 1 stays within the array for one microphone too, where the second arm is
    // compiled but not taken.
    FloatX4 total_power() const { return kMics == 1 ? power(mic[0]) : power(mic[0]) + power(mic[kMics - 1]); }
};

// The denominator of the Kalman gain: the power that the error is expected to have.
struct Innovation {
    // No addend is negative, so the sum is at least 1e-6 and the inverse at most 1e6. It is taken
    // once and then multiplied onto each numerator.
    Innovation(FloatX4 variance, FloatX4 past_power, FloatX4 speech_power)
        : inverse(1.0 / (widen(variance) * widen(past_power) + widen(speech_power) + kLeastInnovation))
    {
    }
    FloatX4 divide(FloatX4 value) const { return narrow(widen(value) * inverse); }

    DoubleX4 inverse;
};

// Adapts the filters of four bins by the error of their prediction, and returns what
// the new filters leave of `now`.
template <int kMics>
inline Bins<kMics> predict_and_adapt(WpeDrbCore& core, const Stack& stack, int group, const Bins<kMics>& now)
{
    auto& filter = core.predFilter[group];
    const int k = 4 * group;

    // The first pass: the error of the filters as the last frame left them. The gain needs the
    // whole error and the whole past power, so no filter can change before this loop ends.
    Bins<kMics> error = now;
    FloatX4 past_power = {};
    for (int i = 0; i < stack.count; ++i) {
        const ComplexX4 past = stack.frames[i][group].load();
        past_power += power(past);
        for (int c = 0; c < kMics; ++c) {
            error.mic[c] = less_product(error.mic[c], filter[c][i].load(), past);
        }
    }

    const FloatX4 variance = load4(core.varPost + k) + load4(core.varProc + k);
    // The smoothed power is still that of the frame before; dereverberate renews it only after
    // this function returns.
    const FloatX4 speech_power = kNewPowerShare * error.total_power() + kOldPowerShare * load4(core.derevPowSmooth + k);
    const Innovation innovation(variance, past_power, speech_power);
    // The second pass starts from `now` again, since the changed filters replace the old
    // prediction rather than add to it.
    Bins<kMics> result = now;
    FloatX4 gain_power = {};
    for (int i = 0; i < stack.count; ++i) {
        const ComplexX4 past = stack.frames[i][group].load();
        // The variance times the conjugate of the past value, over the innovation; both
        // microphones share it. With one past value of 2, a present bin of 1, a filter of 0, a
        // variance of 2e-5 and an old power of 1, the gain is about 4e-5 and the result about
        // 0.99992.
        const ComplexX4 gain = {innovation.divide(variance * past.re), innovation.divide(variance * -past.im)};
        gain_power += power(gain);
        for (int c = 0; c < kMics; ++c) {
            const ComplexX4 step = times(gain, error.mic[c]);
            const ComplexX4 before = filter[c][i].load();
            const ComplexX4 after = {before.re + step.re, before.im + step.im};
            filter[c][i].store(after);
            result.mic[c] = less_product(result.mic[c], after, past);
        }
    }

    // The filter is as unsteady as its steps were large, and surer by what it has learnt.
    const auto taps = static_cast<float>(stack.count);
    // The numerator is one addend of the denominator, so this lies between 0 and 1. With 20 taps
    // the variance is therefore multiplied by something from 0.95 to 1.
    const FloatX4 learnt = innovation.divide(variance * past_power);
    // The product of the two powers is the sum of all squared steps; the division makes it the
    // mean for one weight. The constant keeps the variance above 0, so that the filter can go on
    // adapting.
    store4(core.varProc + k, gain_power * error.total_power() / (taps * kMics) + kLeastProcessNoise);
    store4(core.varPost + k, variance * (taps - learnt) / taps);
    return result;
}

template <int kMics>
void dereverberate(WpeDrbCore& core, float* result)
{
    // The present frame must already be in the histories, where it is before(0).
    const Stack stack = stack_of(core, kMics);
    for (int group = 0; group < core.halfFft / 4; ++group) {
        Bins<kMics> bins;
        for (int c = 0; c < kMics; ++c) {
            bins.mic[c] = core.history[c].before(0)[group].load();
        }
        // With an order of 0 the frame passes unchanged; this also keeps the division by the
        // number of taps away from 0.
        if (stack.count > 0) {
            bins = predict_and_adapt(core, stack, group, bins);
        }
        float* const smoothed = core.derevPowSmooth + 4 * group;
        store4(smoothed, kOldPowerShare * load4(smoothed) + kNewPowerShare * bins.total_power());
        store_complex4(result + 8 * group, bins.mic[0]);
    }
    // The groups end at bin FFT/2 - 1. For 1024 points these are floats 1024 and 1025, the last of
    // the scratch.
    result[core.fftLen] = result[core.fftLen + 1] = 0.0f;
}

// Where one of the two is no number, `out` stays as it is.
void write_quieter(const float* input, const float* result, float* out, int bins)
{
    using namespace float_frame;
    for (int k = 0; k < bins; ++k) {
        const float before = bin_power(input, k);
        const float after = bin_power(result, k);
        const Bin candidates[] = {bin_at(out, k), bin_at(result, k), bin_at(input, k)};
        // At most one comparison holds: 1 takes the result, also when both are equal, and 2 takes
        // the input. With NaN neither holds, and index 0 puts back what was there.
        set_bin(out, k, candidates[(before >= after ? 1 : 0) + (before < after ? 2 : 0)]);
    }
}

}  // namespace

extern "C" {

// The size is the same for one microphone and two; the count is only checked.
int32_t AudioVqeWpeDrbGetSize(uint32_t* size, int32_t mic_count)
{
    if (const int32_t code = check_size(size, mic_count, kWpeMaxMics); code != 0) {
        return code;
    }
    *size = sizeof(WpeDrbState);
    return 0;
}

int32_t AudioVqeWpeDrbInitCheck(const WpeDrbState* state, int32_t mic_count, int32_t fft_length)
{
    return check_init(state, mic_count, kWpeMaxMics, fft_length);
}

int32_t AudioVqeWpeDrbInit(WpeDrbState* state, int32_t mic_count, int32_t fft_length, int32_t rate)
{
    if (const int32_t code = AudioVqeWpeDrbInitCheck(state, mic_count, fft_length); code != 0) {
        return code;
    }
    state->channels = mic_count;
    state->core = &state->ownCore;
    state->core->sampleRate = rate;
    state->core->predDelay = kDefaultDelayFrames;
    state->core->predOrder = kDefaultOrderFrames;
    mark_initialised(*state->core, fft_length);
    return 0;
}

int32_t AudioVqeWpeDrbSetParams(WpeDrbState* state, const WpeDrbParams* params, int32_t mic_count)
{
    if (const int32_t code = check_set(state, params, kWpeMaxDelay, kWpeMaxOrder); code != 0) {
        return code;
    }
    if (bad_mic_count(mic_count)) {
        return kDereverbMicsOutOfRange;
    }
    if (const int32_t code = check_core(state->core, kSetCodes); code != 0) {
        return code;
    }
    // Nothing is written before all checks have passed, so a refused call leaves the old settings
    // in force.
    state->channels = mic_count;
    state->core->predDelay = params->predDelay;
    state->core->predOrder = params->predOrder;
    std::ranges::fill(state->core->varPost, kFirstVariance);
    std::ranges::fill(state->core->varProc, kFirstVariance);
    return 0;
}

int32_t AudioVqeWpeDrbGetParams(const WpeDrbState* state, WpeDrbParams* params)
{
    if (const int32_t code = check_get(state, params); code != 0) {
        return code;
    }
    if (bad_mic_count(state->channels)) {
        return kDereverbMicsOutOfRange;
    }
    if (const int32_t code = check_core(state->core, kGetCodes); code != 0) {
        return code;
    }
    *params = {state->core->predDelay, state->core->predOrder};
    return 0;
}

int32_t AudioVqeWpeDrbApplyCheck(const WpeDrbState* state, const VqeFreqData* data, int32_t, uint32_t spectrum_set,
                                 const float* scratch)
{
    const int32_t code = pointer_code(state, kDereverbNoState, kDereverbStateMisaligned);
    return code != 0 ? code : check_frame(data, spectrum_set, scratch);
}

int32_t AudioVqeVoiceWpeDrbApply(WpeDrbState* state, const VqeFreqData* data, int32_t mic_count, uint32_t spectrum_set,
                                 float* out, int32_t bins, float* scratch)
{
    if (const int32_t code = AudioVqeWpeDrbApplyCheck(state, data, mic_count, spectrum_set, scratch); code != 0) {
        return code;
    }
    // The count must be the one that Init or SetParams stored. The second test keeps `spectra`
    // within its bounds.
    if (mic_count != state->channels || mic_count > kWpeMaxMics) {
        return kDereverbOtherMicCount;
    }
    float* spectra[kWpeMaxMics] = {};
    if (const int32_t code = take_spectra(*data, spectrum_set, mic_count, spectra); code != 0) {
        return code;
    }
    if (const int32_t code = check_running_core(state->core); code != 0) {
        return code;
    }
    AudioVqeWpeDrbProcess(state->core, spectra, mic_count, data->bandMode, out, bins, scratch);
    return 0;
}

void AudioVqeWpeDrbProcess(WpeDrbCore* core, const float* const* spectra, int32_t mic_count, uint16_t, float* out,
                           int32_t bins, float* scratch)
{
    // Every microphone is pushed before any prediction, because the filters of one read the past
    // of both.
    for (int mic = 0; mic < mic_count; ++mic) {
        core->history[mic].push(spectra[mic], core->halfFft);
    }
    if (mic_count == 1) {
        dereverberate<1>(*core, scratch);
    } else {
        dereverberate<2>(*core, scratch);
    }
    // Scratch holds no more than halfFft + 1 bins: with a halfFft of 512, a request for 600 writes
    // 513, and a negative one writes none.
    write_quieter(spectra[0], scratch, out, std::clamp(bins, 0, core->halfFft + 1));
}

}  // extern "C"

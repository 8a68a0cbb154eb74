/*
 * Drives both dereverberation modules through their public calls and checks sound, arithmetic and
 * refusals. Call owns the memory, spectra and weights a module is given; Wpe and Multichannel add
 * their own Init, parameters and Apply under the same names, so that run and expect_refusals can
 * take either. run loads a frame, applies the module and copies the result, and the module's state
 * carries over from frame to frame. The expected values come from a synthetic reverberant room,
 * from steps worked by hand and from a plain double-precision model of the filter.
 */
#include <gtest/gtest.h>

#include <complex>
#include <functional>

#include "algo/common/test_tools.h"
#include "algo/float_frame/test_frames.h"
#include "algo/nr_float/dereverb/multichannel_state.h"
#include "algo/nr_float/dereverb/wpe_state.h"

namespace {

using namespace float_test;
using Complex = std::complex<double>;

// What both modules are called with.
struct Call {
    // One spectrum per microphone, and a weight of 1 for each bin below FFT/2, so a module adapts
    // fully unless a test changes the weights.
    Call(size_t state_bytes, int fft_length, int mic_count)
        : memory(Block::state(state_bytes)),
          mics(mic_count),
          spectra(mic_count, flat_spectrum(fft_length, 1000)),
          weights(fft_length / 2, 1)
    {
        // `data` points into these vectors from here on, so none of them may be resized later.
        data.gains[0] = weights.data();
        for (int mic = 0; mic < mics; ++mic) {
            // Only set B is filled in. Choosing set 0 therefore finds no spectrum, which one of
            // the refusals relies on.
            data.entries[kSetB + mic][0] = spectra[mic].data();
        }
    }

    void load(const std::vector<Frames>& microphones, size_t frame)
    {
        for (int mic = 0; mic < mics; ++mic) {
            // Copies into the buffers that `data` already points at. This also replaces what a
            // module working in place left there.
            std::ranges::copy(microphones[mic][frame], spectra[mic].begin());
        }
    }

    Block memory;
    Block scratch = Block::scratch(kWpeScratchBytes);
    // Has to stay behind `scratch`, because members are initialised in the order they are
    // declared.
    float* work = scratch.as<float>();
    int mics;
    uint32_t set = 1;
    Frames spectra;
    std::vector<float> weights;
    VqeFreqData data = {};
};

struct Wpe : Call {
    // `out` holds FFT/2 + 1 complex bins, 514 floats for 512 points.
    Wpe(int fft_length, int mic_count, WpeDrbParams wanted)
        : Call(kWpeStateBytes, fft_length, mic_count), params(wanted), out(fft_length + 2)
    {
        EXPECT_EQ(AudioVqeWpeDrbInit(state, mics, fft_length, kRate), 0);
        EXPECT_EQ(set_params(), 0);
    }
    int32_t set_params() { return AudioVqeWpeDrbSetParams(state, &params, mics); }
    int32_t get_params() { return AudioVqeWpeDrbGetParams(state, &params); }
    // Asks for more bins than there are.
    int32_t apply() { return AudioVqeVoiceWpeDrbApply(state, &data, mics, set, out.data(), 9999, work); }
    const Spectrum& result() const { return out; }
    // A reference to the pointer itself, so that a test can set it to null.
    WpeDrbCore*& core() { return state->core; }

    WpeDrbState* state = memory.as<WpeDrbState>();
    // Two 16-bit fields would by themselves be aligned to 2 bytes only, and the parameter check
    // would refuse them.
    alignas(8) WpeDrbParams params;
    Spectrum out;
};

struct Multichannel : Call {
    // The state's 80 bytes and one record of 246456 for each microphone, written out so that a
    // change of layout shows up here.
    Multichannel(int fft_length, int mic_count, DereverbParams wanted)
        : Call(80 + 246456 * static_cast<size_t>(mic_count), fft_length, mic_count), params(wanted)
    {
        EXPECT_EQ(AudioVqeDereverbInit(state, mics, fft_length), 0);
        EXPECT_EQ(set_params(), 0);
    }
    int32_t set_params() { return AudioVqeDereverbSetParams(state, &params); }
    int32_t get_params() { return AudioVqeDereverbGetParams(state, &params); }
    int32_t apply() { return AudioVqeVoiceDereverbApply(state, &data, mics, set, work); }
    // The module works in place, so the result is read from the input buffers: that of the last
    // microphone, the second of two.
    const Spectrum& result() const { return spectra.back(); }
    DereverbChannel*& core() { return state->records[0]; }

    DereverbState* state = memory.as<DereverbState>();
    alignas(8) DereverbParams params;
};

// Takes the module by reference, so a test may go on with its state afterwards. The first
// microphone sets the number of frames; the others need at least as many.
Frames run(auto&& module, const std::vector<Frames>& microphones)
{
    Frames out;
    for (size_t frame = 0; frame < microphones[0].size(); ++frame) {
        module.load(microphones, frame);
        EXPECT_EQ(module.apply(), 0);
        out.push_back(module.result());
    }
    return out;
}

// A talker in a room that rings for 0.8 s.
struct Hall {
    explicit Hall(int fft_length)
    {
        const signals::Signal talker = signals::speech(kRate, kSeconds, 3, -26);
        dry = frames_of(talker, fft_length);
        // The same talker heard twice; only the seed differs between the microphones.
        for (const uint32_t seed : {1, 2}) {
            microphones.push_back(frames_of(signals::heard_in({seed, 0, 0.8, 0}, talker, kRate), fft_length));
        }
    }

    // In the second half: frames of nothing but reverberation, and frames with speech.
    void expect_drier(int mic, const Frames& out, double tail_db, double speech_db) const
    {
        const Frames& in = microphones[mic];
        // A frame is tail when the dry signal is exactly zero throughout, so all that the
        // microphones hold there is reverberation.
        const auto is_tail = [&](size_t frame) { return std::ranges::count(dry[frame], 0.0f) == std::ssize(dry[0]); };
        // The first half is left out because the filters start without knowledge of the room and
        // need time to adapt.
        const double tail = gain_db(in, out, [&](size_t frame) { return frame > in.size() / 2 && is_tail(frame); });
        const double speech = gain_db(in, out, [&](size_t frame) { return frame > in.size() / 2 && !is_tail(frame); });
        EXPECT_LT(tail, tail_db);
        EXPECT_GT(speech, speech_db);
        size_t louder_bins = 0;
        for (size_t frame = 0; frame < in.size(); ++frame) {
            for (size_t bin = 0; bin < in[0].size() / 2; ++bin) {
                // No bin may come out louder than it went in, save for rounding. A NaN in the
                // output fails the comparison too and is counted.
                louder_bins += power_of(out[frame], bin) <= power_of(in[frame], bin) * 1.000001 ? 0 : 1;
            }
        }
        EXPECT_EQ(louder_bins, 0u);
    }

    static constexpr double kSeconds = 10;
    Frames dry;
    std::vector<Frames> microphones;
};

TEST(Dereverb, BothLowerTheTailAndKeepTheSpeechWithTheSameBitsEverywhere)
{
    // Takes in the last frame of each run, which depends on all earlier ones through the adapted
    // filters. The order of the runs counts as well, and any change to the arithmetic calls for a
    // new value below.
    Crc32 checksum;
    for (const int fft : {512, 1024}) {
        const Hall hall(fft);
        for (const int mics : {1, 2}) {
            SCOPED_TRACE(testing::Message() << fft << " points, " << mics << " microphones");
            const Frames out = run(Wpe(fft, mics, {6, 10}), hall.microphones);
            // With two microphones the prediction draws on the past of both, so more of the tail
            // has to go.
            hall.expect_drier(0, out, mics == 1 ? -6 : -10, -1);
            std::ranges::for_each(out.back(), [&](float value) { checksum.add(value); });
        }
        const Frames out = run(Multichannel(fft, 2, {15, 5}), hall.microphones);
        // Compared with microphone 1, since result() gives the last one.
        hall.expect_drier(1, out, -3, -1);
        std::ranges::for_each(out.back(), [&](float value) { checksum.add(value); });
    }
    EXPECT_EQ(checksum.value(), 505816192u);
}

TEST(Wpe, GivesItsWorkedValues)
{
    const Frames out = run(Wpe(512, 1, {1, 1}), {Frames(100, flat_spectrum(512, 1000))});
    // Frames are counted from 1. By the rule in the next test, frame 1 has no past and passes
    // unchanged, but raises the variance from 2e-5 to 6e-5 and the smoothed power to 6e5. In frame
    // 2 the scale is 60 + 6e5 + 2.4e5 and the step 60 / 840060, about 7.14e-5, which takes 0.071
    // off 1000.
    for (const auto& [frame, value] : {std::pair{1, 1000.0}, {2, 999.929}, {3, 999.822}, {10, 997.994}}) {
        EXPECT_NEAR(out[frame - 1][2 * 40], value, 0.001);
    }
    EXPECT_NEAR(out[49][2 * 40], 948.83, 0.01);
    EXPECT_NEAR(out[99][2 * 40], 776.5, 0.1);
}

TEST(Wpe, AdaptsTwoMicrophonesByItsKalmanRule)
{
    constexpr int kDelay = 2, kOrder = 3, kTaps = 2 * kOrder, kBin = 77;
    std::vector<Frames> in(2);
    for (uint32_t frame = 0; frame < 60; ++frame) {  // loud and soft in turn, which makes for large steps
        in[0].push_back(random_floats(514, frame, frame % 4 == 0 ? 3000 : 10));
        in[1].push_back(random_floats(514, 100 + frame, frame % 4 == 0 ? 3000 : 10));
    }
    const Frames out = run(Wpe(512, 2, {kDelay, kOrder}), in);

    const auto x = [&](int mic, int frame) {
        // Before the first frame the past is silence, as in a zeroed state.
        return frame < 0 ? 0 : Complex(in[mic][frame][2 * kBin], in[mic][frame][2 * kBin + 1]);
    };
    Complex filter[2][kTaps] = {};
    double variance = 2e-5, smoothed = 0;
    for (int frame = 0; frame < 60; ++frame) {
        // Taps 0 to 2 reach into microphone 0, taps 3 to 5 into microphone 1. Tap 4, for example,
        // is microphone 1 three frames ago.
        const auto past = [&](int i) { return x(i / kOrder, frame - kDelay - i % kOrder); };
        const auto error = [&](int mic) {
            Complex rest = x(mic, frame);
            for (int i = 0; i < kTaps; ++i) {
                rest -= filter[mic][i] * past(i);
            }
            return rest;
        };
        // Both errors are taken before the filters move, as every step of this frame is computed
        // from them.
        const Complex prior[] = {error(0), error(1)};
        double power = 0, steps = 0;
        for (int i = 0; i < kTaps; ++i) {
            power += norm(past(i));
        }
        // The expected power of the error: the filter's uncertainty times the past power, plus the
        // smoothed power of what is left. The last term keeps the divisor above zero in silence.
        const double scale = variance * power + 0.6 * (norm(prior[0]) + norm(prior[1])) + 0.4 * smoothed + 1e-6;
        // Walks all twelve coefficients: i / 2 is the tap and i % 2 the microphone being
        // predicted, so i = 7 is tap 3 of microphone 1.
        for (int i = 0; i < 2 * kTaps; ++i) {
            const Complex step = variance * conj(past(i / 2)) / scale * prior[i % 2];
            filter[i % 2][i / 2] += step;
            steps += norm(step);
        }
        // One variance serves all taps of the bin. It shrinks by the gain averaged over the taps
        // and grows by the mean power of the steps and a constant.
        variance = variance * (1 - variance * power / scale / kTaps) + steps / (2 * kTaps) + 4e-5;
        // error() now sees the adapted filters, so this smooths what is left after the update, not
        // `prior`.
        smoothed = 0.4 * smoothed + 0.6 * (norm(error(0)) + norm(error(1)));
        // Where the prediction would make the bin louder, the input stands. Only microphone 0 is
        // compared, the one the module writes out.
        const Complex wanted = norm(error(0)) <= norm(x(0, frame)) ? error(0) : x(0, frame);
        ASSERT_LT(abs(wanted - Complex(out[frame][2 * kBin], out[frame][2 * kBin + 1])), 2e-3) << frame;
    }
}

TEST(Wpe, WithoutAnOrderOnlyRemovesTheTopBinAndWritesNoNaN)
{
    Spectrum in = random_floats(1026, 1, 1000);
    in[10] = NAN;
    Wpe module(1024, 1, {0, 0});
    // Whatever the module doesn't write stays 7 and can be told apart below.
    std::ranges::fill(module.out, 7.0f);
    const Frames out = run(module, {{in}});
    // Bin 5 has a NaN for its real part, so the module leaves both of its floats as they were. The
    // other three bins of the same group of four still have to come through.
    in[10] = in[11] = 7;
    // Bin 512, the one at FFT/2, is written as zero.
    in[1024] = in[1025] = 0;
    EXPECT_EQ(out[0], in);
}

TEST(MultichannelDereverb, AdaptsByItsWeightsAndRestsAfterARestart)
{
    Multichannel module(512, 1, {2, 1});
    const std::vector<Frames> in = {{flat_spectrum(512, 1000)}};
    for (int frame = 0; frame <= 4; ++frame) {
        // The restart in frame 0 sets the count to delay + order + 1 = 4, so frames 0 to 3 rest
        // and frame 4 is the first to adapt.
        module.data.bandMode = frame == 0 ? 1 : 0;
        // Refilled for each frame, because a resting module clears the weights in place.
        std::ranges::fill(module.weights, 1);
        module.weights[1] = 0.5;
        module.weights[2] = 0;
        const Spectrum out = run(module, in)[0];
        if (frame < 4) {
            EXPECT_EQ(out, in[0][0]);
            EXPECT_EQ(module.weights[0], 0);
        } else {  // with a variance of 0.99 the first step goes half way
            // Past and present power are both 1e6, so the gain is 0.99 / (0.99e6 + 0.99e6) = 5e-7
            // and the coefficient becomes 0.5. At weight 0.5 it becomes 0.25 and is weighted once
            // more when subtracted: 1000 − 0.5 · 0.25 · 1000 = 875.
            EXPECT_NEAR(out[2 * 0], 500, 0.01);
            EXPECT_NEAR(out[2 * 1], 875, 0.01);
            EXPECT_EQ(out[2 * 2], 1000);
            // Bin FFT/2 is not processed and keeps its value.
            EXPECT_EQ(out[2 * 256], 1000);
        }
    }
}

template <typename Module>
void expect_refusals(uint16_t most_delay, uint16_t most_order)
{
    // Each case spoils one thing and then makes the call that should notice it. The limits come in
    // as arguments, so that the first value beyond them is tried for either module.
    const std::pair<DereverbCode, std::function<int32_t(Module&)>> cases[] = {
        {kDereverbDelayOutOfRange, [=](Module& m) { return m.params.predDelay = most_delay + 1, m.set_params(); }},
        {kDereverbOrderOutOfRange, [=](Module& m) { return m.params.predOrder = most_order + 1, m.set_params(); }},
        {kDereverbSetNoCore, [](Module& m) { return m.core() = nullptr, m.set_params(); }},
        {kDereverbGetNotInitialised, [](Module& m) { return m.core()->readyFlag = 0, m.get_params(); }},
        {kDereverbMicsOutOfRange, [](Module& m) { return m.state->channels = 9, m.get_params(); }},
        {kDereverbNoState, [](Module& m) { return m.state = nullptr, m.apply(); }},
        {kDereverbUnknownSpectrumSet, [](Module& m) { return m.set = 2, m.apply(); }},
        {kDereverbScratchMisaligned, [](Module& m) { return m.work++, m.apply(); }},
        {kDereverbBandModeOutOfRange, [](Module& m) { return m.data.bandMode = 2, m.apply(); }},
        {kDereverbOtherMicCount, [](Module& m) { return m.mics = 1, m.apply(); }},
        {kDereverbNoSpectrum, [](Module& m) { return m.set = 0, m.apply(); }},
        {kDereverbSpectrumMisaligned, [](Module& m) { return m.data.entries[kSetB + 1][0]++, m.apply(); }},
        {kDereverbNotInitialised, [](Module& m) { return m.core()->readyFlag = 0, m.apply(); }},
        {kDereverbGuardBroken, [](Module& m) { return m.core()->backGuards[1] = 0, m.apply(); }}};
    for (const auto& [code, call] : cases) {
        // A new module each time, as the case before has damaged its own. Two microphones are
        // needed for the cases of a differing count and of the second spectrum.
        Module module(512, 2, {most_delay, most_order});
        EXPECT_EQ(call(module), code);
    }
    Module module(1024, 2, {most_delay, most_order});
    // Cleared so that the values checked below can only come from the module; this also shows that
    // the limits themselves are accepted.
    module.params = {};
    EXPECT_EQ(module.apply(), 0);
    EXPECT_EQ(module.get_params(), 0);
    EXPECT_EQ(module.params.predDelay, most_delay);
    EXPECT_EQ(module.params.predOrder, most_order);
}

TEST(Dereverb, BothRefuseWhatTheyCannotUse)
{
    expect_refusals<Wpe>(6, 20);
    expect_refusals<Multichannel>(30, 10);

    uint32_t size = 0;
    EXPECT_EQ(AudioVqeWpeDrbGetSize(&size, 3), kDereverbSizeMicsOutOfRange);
    EXPECT_EQ(AudioVqeDereverbGetSize(&size, 8), 0);
    // 80 + 8 · 246456.
    EXPECT_EQ(size, 1971728u);
    Multichannel module(512, 1, {1, 1});
    // Both arguments are wrong here, and the microphones are reported first.
    EXPECT_EQ(AudioVqeDereverbInit(module.state, 9, 256), kDereverbInitMicsOutOfRange);
    EXPECT_EQ(AudioVqeDereverbInit(module.state, 1, 256), kDereverbUnknownFftLength);
    // The refused Inits returned before writing anything, so the state from the constructor still
    // works and only the weights are at fault.
    module.data.gains[0] = nullptr;
    EXPECT_EQ(module.apply(), kDereverbNoWeights);
}

}  // namespace

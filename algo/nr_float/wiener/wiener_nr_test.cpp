/*
 * Drives the noise reducer through its C interface, and some of its inner stages by themselves,
 * and compares the results with worked numbers, formulas and level limits. The Reducer fixture
 * owns state, scratch and spectra; its clean methods copy frames in, let the reducer change them
 * in place and hand back microphone 0 of the lowest band. What the reducer learns stays in the
 * state from frame to frame, so the order of the calls counts and an independent case builds a
 * Reducer of its own.
 */
#include "algo/nr_float/wiener/wiener_nr.h"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>

#include "algo/common/test_tools.h"
#include "algo/float_frame/test_frames.h"
#include "algo/nr_float/wiener/two_mic.h"

namespace {

using namespace float_test;
using signals::Signal;

// A hard setting, whose worked values are known, and one that spares the voice.
constexpr PmwfParams kHard = {3277, 33, 0, 200, 0, 30, 30, 15, 9000, 9000, 9000, 9990, 1, 0, 0, 0};
// The gain may fall to 2000 / 32768, about -24 dB, against -20 dB for kHard, but the prior SNR
// floor is higher: 800 / 32768 is -16 dB where 33 / 32768 is -30 dB.
constexpr PmwfParams kGentle = {2000, 800, 0, 100, 0, 5, 30, 6, 9000, 5000, 9950, 9990, 1, 0, 0, 0};

// The pointers in `data` lead into this object's own vectors, so a copy would go on working on the
// spectra of the first. Tests change the public members between construction and apply() to set up
// a case.
struct Reducer {
    Reducer(int fft_length, int16_t mics, PmwfParams wanted = kGentle, uint32_t rate = 16000)
        : params(wanted), channels(mics)
    {
        // Overrides the field in `wanted`, so the microphone count of kHard and kGentle never
        // reaches the reducer. Init is given two channels even when one microphone is used.
        params.micsUsed = mics;
        EXPECT_EQ(AudioVoicePmwfInit(state, 2, rate, static_cast<int16_t>(fft_length)), 0);
        EXPECT_EQ(AudioVoicePmwfSetParams(state, &params), 0);
        data.bandMode = rate == 48000 ? 1 : 0;
        for (int band = 0; band < kMaxBands; ++band) {
            indicator[band].resize(fft_length / 2);
            data.gains[band] = indicator[band].data();
            // Three channels get spectra, and sets A and B share one buffer for each. A fourth
            // channel keeps the null entry from `data = {}`, which a refusal test counts on.
            for (int channel = 0; channel < 3; ++channel) {
                spectra[channel][band] = flat_spectrum(fft_length, 1000);
                data.entries[kSetA + channel][band] = data.entries[kSetB + channel][band] =
                    spectra[channel][band].data();
            }
        }
    }

    int32_t apply() { return AudioVoicePmwfApply(state, nullptr, &data, channels, set, work); }

    // The same frame in all bands; returns microphone 0 of the lowest.
    const Spectrum& clean(const Spectrum& mic0, const Spectrum& mic1)
    {
        // The last call left cleaned values in these buffers, so both microphones are written
        // afresh for each frame.
        for (int band = 0; band < kMaxBands; ++band) {
            std::ranges::copy(mic0, spectra[0][band].begin());
            std::ranges::copy(mic1, spectra[1][band].begin());
        }
        EXPECT_EQ(apply(), 0);
        // A reference into the fixture: the next call overwrites it, and it dies with the Reducer.
        // Copy it to keep it.
        return spectra[0][0];
    }

    // Runs the frames in order through one state. push_back copies each result before the next
    // frame replaces it; `mic1` must have at least as many frames as `mic0`.
    Frames clean(const Frames& mic0, const Frames& mic1)
    {
        Frames out;
        for (size_t frame = 0; frame < mic0.size(); ++frame) {
            out.push_back(clean(mic0[frame], mic1[frame]));
        }
        return out;
    }

    // `state` and `work` are taken from these two blocks, so the blocks must be declared first:
    // members are initialised in order of declaration.
    Block memory = Block::state(kPmwfStateBytes);
    Block scratch = Block::scratch(kPmwfScratchBytes);
    PmwfState* state = memory.as<PmwfState>();
    void* work = scratch.as<void>();
    alignas(8) PmwfParams params;
    uint16_t channels;
    uint16_t set = 0;
    VqeFreqData data = {};
    Spectrum spectra[3][kMaxBands];
    std::vector<float> indicator[kMaxBands];
};

// Three seconds alone, then under a talker for two.
Signal noisy_talker(uint32_t noise_seed, size_t delay)
{
    // Only the talker is delayed. The noise has its own seed for each microphone, so the talker is
    // what the two signals have in common.
    const Signal talker = signals::followed_by(signals::silence(kRate, 3), signals::speech(kRate, 2, 1, -26));
    return signals::mix(signals::delayed(talker, delay), signals::noise(kRate, 5, noise_seed, -44, 0.5));
}

// Bin k starts at index 2k of a spectrum, but at index k of the indicator. Bins 2 and 3 come out
// at the gain floor: 1000 * 3277 / 32768 = 100.006.
TEST(WienerNr, GivesItsWorkedValues)
{
    Reducer reducer(512, 1, kHard);
    const Spectrum flat = flat_spectrum(512, 1000);
    const Spectrum first = reducer.clean(flat, flat);
    EXPECT_LT(first[2 * 0] + first[2 * 1], 0.001);
    EXPECT_NEAR(first[2 * 2], 100.006, 0.005);
    EXPECT_NEAR(first[2 * 3], 100.006, 0.005);
    EXPECT_NEAR(first[2 * 64], 987.3, 1);
    EXPECT_NEAR(first[2 * 200], 237.68, 0.2);
    EXPECT_EQ(first[2 * 256], 1000);
    EXPECT_EQ(reducer.indicator[0][200], 1);
    // The second and third frames of the same input. Bin 200 rises from 237.68 to 665.8 and 916.5
    // because the state carries over, so these two calls can't be swapped or dropped.
    EXPECT_NEAR(reducer.clean(flat, flat)[2 * 200], 665.8, 0.5);
    EXPECT_NEAR(reducer.clean(flat, flat)[2 * 200], 916.5, 0.5);
}

// One checksum runs over all four cases, so the order of the loops and of the two frames added is
// part of the expected number. A change that alters even the last bit of an output needs a new
// one.
TEST(WienerNr, TakesNoiseOutAndKeepsTheTalkerWithTheSameBitsEverywhere)
{
    Crc32 checksum;
    for (const int fft : {512, 1024}) {
        const Frames mic0 = frames_of(noisy_talker(1, 0), fft);
        const Frames mic1 = frames_of(noisy_talker(2, 3), fft);
        for (const int16_t mics : {1, 2}) {
            SCOPED_TRACE(testing::Message() << fft << " points, " << mics << " microphones");
            const Frames out = Reducer(fft, mics).clean(mic0, mic1);
            // From 2 s to 2.9 s there is noise alone, after two seconds to learn it; the talker
            // starts at 3 s.
            EXPECT_LT(gain_db(mic0, out, 2, 2.9), mics == 1 ? -15 : -10);
            EXPECT_GT(gain_db(mic0, out, 3, 5), -0.5);
            std::ranges::for_each(out.back(), [&](float value) { checksum.add(value); });
            // Three quarters of five seconds is 3.75 s, so this frame too lies under the talker.
            std::ranges::for_each(out[out.size() * 3 / 4], [&](float value) { checksum.add(value); });
        }
    }
    EXPECT_EQ(checksum.value(), 2017773852u);
}

// The noise steps up by 20 dB after one second and is measured five seconds later. In kHard the
// old noise keeps a share of 0.9 in each frame, but 0.999 during echo: after 100 frames that
// leaves about 0.00003 of it against 0.90.
TEST(WienerNr, CatchesUpWithLouderNoiseButNotDuringEcho)
{
    const Frames in =
        frames_of(signals::followed_by(signals::noise(kRate, 1, 1, -60), signals::noise(kRate, 6, 2, -40)), 512);
    for (const bool echo : {false, true}) {
        Reducer reducer(512, 1, kHard);
        reducer.data.echoFlag = echo ? 1 : 0;
        const double gain = gain_db(in, reducer.clean(in, in), 6, 7);
        EXPECT_TRUE(echo ? gain > -2 : gain < -10) << gain;
    }
}

TEST(WienerNr, PassesASignalThatIsTheSameOnBothMicrophones)
{
    // The two-microphone stage is called directly, without AudioVoicePmwfApply, so the test sets
    // the frame count itself. The stage writes to `out` and passes 0.95 of the input, a loss of
    // about 0.45 dB.
    Reducer reducer(512, 2, kHard);
    PmwfBandState& band = reducer.state->bands[0];
    band.frameCount = 1;
    const Spectrum loud = flat_spectrum(512, 100000);
    Spectrum out(512);
    AudioVoicePmwfDualMicProcess(&band, loud.data(), loud.data(), out.data(), reducer.work);
    for (int k = 0; k < 256; ++k) {
        ASSERT_NEAR(out[2 * k], 95000, 5);
    }
}

TEST(WienerNr, StillPassesSpeechAfterExtremes)
{
    Signal square = signals::tone(kRate, 1, 500, 0);
    // Turns the tone into a square wave between the two ends of the 16-bit range.
    std::ranges::for_each(square, [](float& sample) { sample = sample < 0 ? -32768.0f : 32767.0f; });
    const struct {
        const char* name;
        Signal before;
        double mic1_gain_db;
    } cases[] = {{"silence", signals::silence(kRate, 1), -3},
                 {"full scale", signals::followed_by(signals::noise(kRate, 0.6, 1, -60), square), -3},
                 {"the same on both", signals::noise(kRate, 1, 1, -50), 0},
                 {"second one dead", signals::noise(kRate, 1, 1, -50), -1000}};
    // A gain of -1000 dB is a factor of 1e-50, below the smallest float, so the second microphone
    // is in effect silent.
    for (const auto& one : cases) {
        const Signal signal = signals::followed_by(one.before, signals::speech(kRate, 1.5, 2, -22));
        const double start_s = static_cast<double>(one.before.size()) / kRate;
        for (const int fft : {512, 1024}) {
            const Frames mic0 = frames_of(signal, fft);
            const Frames mic1 = frames_of(signals::scaled(signal, one.mic1_gain_db), fft);
            for (const uint32_t rate : {16000, 48000}) {
                SCOPED_TRACE(testing::Message() << one.name << ", " << fft << " points, " << rate << " Hz");
                const Frames out = Reducer(fft, 2, kGentle, rate).clean(mic0, mic1);
                // A comparison with NaN is false, so one NaN in the output fails this line. The
                // end at 9 s lies beyond the longest signal, which lasts 3.1 s.
                EXPECT_LT(gain_db(mic0, out, 0, 9), 0.001);  // and so finite
                // The reducer gets 0.2 s from the start of the speech to recover from what came
                // before.
                EXPECT_GT(gain_db(mic0, out, start_s + 0.2, 9), -3);
            }
        }
    }
}

// At 512 points a bin is 31.25 Hz wide. Bin 192 is 6000 Hz, and its power of 1e10 outweighs the
// bins up to 2 kHz, at 1e6 each. The cutoff of 4000 Hz is bin 128, which still passes; bin 129 is
// the first to be limited.
TEST(WienerNr, LimitsTheHighsOfAHissingFrameInAllBandsAndChannels)
{
    PmwfParams params = kHard;
    // A floor of nearly 1 keeps the noise reduction itself from lowering anything, so what falls
    // here is the limiter's work.
    params.gainFloorQ15 = 32767;
    params.attenuationCutoffHz = 4000;
    const Spectrum flat = flat_spectrum(512, 1000);
    Spectrum hiss = flat;
    hiss[2 * 192] = 100000;
    const struct {
        int16_t on, gain_per_mille;
        float expected;
    } cases[] = {{0, 100, 1000}, {1, 100, 100}, {1, -32768, 0}};
    for (const auto& test : cases) {
        params.attenuationOn = test.on;
        params.attenuationGainPerMille = test.gain_per_mille;
        Reducer reducer(512, 1, params, 48000);
        // Sends a second channel through although one microphone is used, to show that the gains
        // reach it too.
        reducer.channels = 2;
        reducer.clean(hiss, flat);
        const auto& second = reducer.spectra[1];
        EXPECT_NEAR(second[0][2 * 128], 1000, 1);
        for (const float value : {second[0][2 * 129], second[1][2 * 5], second[2][2 * 5]}) {
            EXPECT_NEAR(value, test.expected, 1);
        }
        // Bin 10 is 312.5 Hz. Its power of 4e10 now exceeds the 1e10 at 6000 Hz, so the limit must
        // be gone in this very frame.
        hiss[2 * 10] = 200000;
        reducer.clean(hiss, flat);
        EXPECT_NEAR(second[1][2 * 5], 1000, 1);
        // `hiss` is shared by the cases, so the low tone has to come out again before the next
        // one.
        hiss[2 * 10] = 1000;
    }
}

// The noise is a power: amplitudes 10 and 100 give their squares, 100 and 10000. Amplitude 1000
// would give 1e6, but the cap holds it at 5000.
TEST(WienerNr, TakesTheMinimumForTheNoiseAt48kHz)
{
    for (const auto& [amplitude, noise] : {std::pair{10.0f, 100.0f}, {100.0f, 10000.0f}, {1000.0f, 5000.0f}}) {
        Reducer reducer(512, 1, kHard, 48000);
        const Frames in(70, flat_spectrum(512, amplitude));
        const Frames out = reducer.clean(in, in);
        if (amplitude > 10) {  // the first minimum includes a frame that was never heard: the noise is 0
            EXPECT_NEAR(out[55][2 * 40], amplitude, amplitude / 1000);
        }
        EXPECT_EQ(reducer.state->bands[2].noisePsd[40], noise);
    }
}

// Slot 0 is the one cleaned; slots 7 to 4 hold the presence around bins 100 and 60. Bins 15 and
// 160 keep their 1 with no such support while 16 and 159 lose it, which pins the cleaned range to
// 16 .. 159. What is removed becomes the gain floor, not 0.
TEST(WienerNr, RemovesPresenceThatStandsAlone)
{
    Reducer reducer(512, 2, kHard);
    PmwfBandState& band = reducer.state->bands[0];
    for (const int bin : {15, 16, 60, 100, 159, 160}) {
        band.sppRingWf[0][bin] = 1;
    }
    band.sppRingWf[7][102] = band.sppRingWf[6][95] = band.sppRingWf[5][100] = band.sppRingWf[4][104] = 1;
    band.sppRingWf[7][61] = band.sppRingWf[6][55] = band.sppRingWf[5][60] = band.sppRingWf[4][64] = 1;
    AudioVoicePmwfMCSPPClean(&band);
    for (const int bin : {15, 100, 160}) {
        EXPECT_EQ(band.sppRingWf[0][bin], 1) << bin;
    }
    for (const int bin : {16, 60, 159}) {
        EXPECT_EQ(band.sppRingWf[0][bin], band.gainFloor) << bin;
    }
}

// The first gain is (3 + 3.464) / 8 = 0.808. With 0 in place of the 3 the floor of 0.1 is
// returned.
TEST(WienerNr, ItsScalarAndLaneFunctionsAgreeWithTheirFormulas)
{
    EXPECT_NEAR(AudioPmwfGainCalc(1, 3, 4, 0.1f), (3 + std::sqrt(9 + 3.0)) / 8, 1e-4);
    EXPECT_EQ(AudioPmwfGainCalc(1, 0, 4, 0.1f), 0.1f);
    // Exponents are held within -87 .. 87, since e to the 89th no longer fits a float. The lanes
    // must equal approx::exp exactly, not just nearly.
    const FloatX4 powers = ZelvoPmwfExpF32q(FloatX4{-1000, -3, 5, 1000});
    EXPECT_EQ(powers[0], approx::exp(-87));
    EXPECT_EQ(powers[1], approx::exp(-3));
    EXPECT_NEAR(ZelvoPmwfLogF32q(powers)[2], 5, 1e-4);
    EXPECT_EQ(powers[3], approx::exp(87));
    EXPECT_FLOAT_EQ(ZelvoPmwfInverse32F32q(FloatX4{1, 2, 3, 4})[3], 0.25f);
    EXPECT_FLOAT_EQ(ZelvoPmwfInSqrt32F32q(FloatX4{1, 2, 3, 4})[3], 0.5f);
}

// The frame takes other ways to the same values.
TEST(WienerNr, ItsSingleStagesAgreeWithTheirFormulas)
{
    Reducer reducer(512, 1, kHard);
    PmwfBandState& band = reducer.state->bands[0];
    // Power 400 over noise 100 is a posterior SNR of 4. With a prior SNR of 3 the gain is 0.808
    // again, and the clean power 400 * 0.653 = 261.2.
    std::fill_n(band.enhPowIn, 256, 400.0f);
    const std::vector<float> noise(256, 100), prior_snr(256, 3);
    std::vector<float> post_snr(256), clean_power(256);
    AudioVoiceNRoutBeforeTCS(&band, noise.data(), post_snr.data(), prior_snr.data(), clean_power.data());
    EXPECT_NEAR(post_snr[255], 4, 1e-5);
    EXPECT_EQ(band.noisePrev[255], 100);
    EXPECT_NEAR(clean_power[255], 400 * std::pow((3 + std::sqrt(9 + 3.0)) / 8, 2), 1e-3);

    pmwf::Presence pass = {};
    pass.absence[7] = 0.75f;
    pass.priorSnr[7] = 1;
    pass.exponent[7] = 4;
    ZelvoSppCal(&pass, 4);
    // The odds of absence are 0.75 / 0.25 = 3, so the result is 1 / (1 + 6 * 0.1353) = 0.552.
    EXPECT_NEAR(pass.probability[7], 1 / (1 + 3 * 2 * std::exp(-2.0)), 1e-6);
    // With its zero inputs the formula would give 1 for bin 8, so the 0 shows that the call didn't
    // reach it.
    EXPECT_EQ(pass.probability[8], 0);
}

// The rows run from the check made last to the one made first. Earlier fields stay wrong, so each
// expected code also proves its place in the order; moving a row breaks the test.
TEST(WienerNr, RefusesParametersOutOfRangeAndKeepsItsOwn)
{
    const struct {
        int16_t PmwfParams::*field;
        std::vector<int16_t> refused;
        PmwfCode code;
    } cases[] = {{&PmwfParams::micsUsed, {0, 3}, kPmwfMicsOutOfRange},
                 {&PmwfParams::holdSmoothing, {4999, 10001}, kPmwfHoldSmoothingOutOfRange},
                 {&PmwfParams::noiseSmoothing, {4999, 10001}, kPmwfNoiseSmoothingOutOfRange},
                 {&PmwfParams::presenceSmoothing, {4999, 10001}, kPmwfPresenceSmoothingOutOfRange},
                 {&PmwfParams::snrSmoothing, {4999, 10001}, kPmwfSnrSmoothingOutOfRange},
                 {&PmwfParams::speechSnrDb, {-1, 21}, kPmwfSpeechSnrOutOfRange},
                 {&PmwfParams::presenceTraceThreshold, {1, 101}, kPmwfTraceThresholdOutOfRange},
                 {&PmwfParams::presenceFrameThreshold, {0, 61}, kPmwfFrameThresholdOutOfRange},
                 {&PmwfParams::unusedMode, {-1, 3}, kPmwfUnusedModeOutOfRange},
                 {&PmwfParams::harmonicRatioPercent, {99, 1101}, kPmwfHarmonicRatioOutOfRange},
                 {&PmwfParams::unusedRatio, {-1, 81}, kPmwfUnusedRatioOutOfRange},
                 {&PmwfParams::gainFloorQ15, {0}, kPmwfGainFloorOutOfRange},
                 {&PmwfParams::priorSnrFloorQ15, {0}, kPmwfPriorSnrFloorOutOfRange}};
    Reducer reducer(512, 1);
    for (const auto& one : cases) {  // faults add up, and each comes before those so far
        for (const int16_t value : one.refused) {
            reducer.params.*one.field = value;
            EXPECT_EQ(AudioVoicePmwfSetParams(reducer.state, &reducer.params), one.code);
        }
    }
    // Compares whole structs, which works because kGentle already has the one microphone that the
    // fixture sets.
    EXPECT_EQ(std::memcmp(&reducer.state->bands[0].params, &kGentle, sizeof(kGentle)), 0);
}

// Several calls carry two faults to fix which is reported: the rate before the channels, the
// channels before the FFT length. No Init succeeds here, so valid parameters still meet a state
// without a known rate.
TEST(WienerNr, RefusesWhatItCannotSetUp)
{
    Block memory = Block::state(kPmwfStateBytes);
    auto* const state = memory.as<PmwfState>();
    alignas(8) const PmwfParams params = kHard;
    EXPECT_EQ(AudioVoicePmwfGetSize(nullptr), kPmwfNoSize);
    EXPECT_EQ(AudioVoicePmwfGetSize(memory.as<uint32_t>(1)), kPmwfSizeMisaligned);
    EXPECT_EQ(AudioVoicePmwfInit(memory.as<PmwfState>(4), 1, 16000, 512), kPmwfInitStateMisaligned);
    EXPECT_EQ(AudioVoicePmwfInit(state, 0, 44100, 512), kPmwfUnknownRate);
    EXPECT_EQ(AudioVoicePmwfInit(state, 3, 16000, 256), kPmwfInitChannelsOutOfRange);
    EXPECT_EQ(AudioVoicePmwfInit(state, 1, 16000, 256), kPmwfUnknownFftLength);
    EXPECT_EQ(AudioVoicePmwfSetParams(state, nullptr), kPmwfSetNoParams);
    EXPECT_EQ(AudioVoicePmwfSetParams(state, &params), kPmwfStoredRateUnknown);
}

TEST(WienerNr, RefusesAFrameWithoutTouchingIt)
{
    // Each entry spoils one thing in a working reducer for 48 kHz and two microphones. Stepping a
    // float pointer by one moves it 4 bytes, enough to break its alignment.
    const std::pair<PmwfCode, std::function<void(Reducer&)>> cases[] = {
        {kPmwfNoScratch, [](Reducer& r) { r.work = nullptr; }},
        {kPmwfNoState, [](Reducer& r) { r.state = nullptr; }},
        {kPmwfUnknownSpectrumSet, [](Reducer& r) { r.set = 2; }},
        {kPmwfEchoFlagOutOfRange, [](Reducer& r) { r.data.echoFlag = 2; }},
        {kPmwfBandModeOutOfRange, [](Reducer& r) { r.data.bandMode = 2; }},
        {kPmwfNoIndicator, [](Reducer& r) { r.data.gains[2] = nullptr; }},
        {kPmwfIndicatorMisaligned, [](Reducer& r) { r.data.gains[1]++; }},
        {kPmwfChannelsOutOfRange, [](Reducer& r) { r.channels = 9; }},
        {kPmwfBandMissing, [](Reducer& r) { AudioVoicePmwfInit(r.state, 2, 16000, 512); }},
        {kPmwfApplyWithoutParams, [](Reducer& r) { AudioVoicePmwfInit(r.state, 2, 48000, 512); }},
        {kPmwfGuardBroken, [](Reducer& r) { r.state->bands[0].guard8 = 0; }},
        {kPmwfMic0Misaligned, [](Reducer& r) { r.data.entries[kSetA][0]++; }},
        {kPmwfNoMic1, [](Reducer& r) { r.data.entries[kSetA + 1][0] = nullptr; }},
        {kPmwfNoChannel, [](Reducer& r) { r.channels = 4; }}};
    for (const auto& [code, spoil] : cases) {
        Reducer reducer(512, 2, kHard, 48000);
        spoil(reducer);
        EXPECT_EQ(reducer.apply(), code);
        EXPECT_EQ(reducer.spectra[0][0], flat_spectrum(512, 1000)) << code;
    }
}

// Slot 3 holds each bin's own number, so the sum shows which bins were taken: 10 + 11 + 12 = 33. A
// -1 in place of the first 3 gives 0.
TEST(WienerPresence, IsSummedOverARangeOfOneSlot)
{
    const auto band = std::make_unique<PmwfBandState>();
    std::iota(std::begin(band->sppRingWf[3]), std::end(band->sppRingWf[3]), 0.0f);
    EXPECT_EQ(AudioVoicePmwfmcSPPSum(band.get(), 10, 3, 3), 10 + 11 + 12);
    EXPECT_EQ(AudioVoicePmwfmcSPPSum(band.get(), 10, -1, 3), 0);
}

}  // namespace

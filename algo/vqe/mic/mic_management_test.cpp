/*
 * Checks the microphone management from single measurements up to whole frames. The lower
 * functions get hand-made samples, levels or a bare AudioVqeMcState, whose layout the tests can
 * see. The frame tests go through Watch, which sets up the state, then the parameters, and sends
 * the same buffers through AudioVqeMcApply again and again. Judgements need many frames, so a test
 * first sets spectra, voice and far end and then runs long enough for a flag to rise or fall.
 */
#include "algo/vqe/mic/mic_management.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cmath>
#include <string>
#include <vector>

#include "algo/common/test_tools.h"
#include "algo/vqe/mic/mic_state.h"

namespace {

// Gives two frames of 256 samples. Tests that repeat the first frame use a period of 64: four
// whole waves fit, so the copies join without a break.
std::vector<int16_t> square_wave(int period)
{
    std::vector<int16_t> samples(512);
    for (size_t i = 0; i < samples.size(); ++i) {
        samples[i] = static_cast<int>(i) % period < period / 2 ? 8000 : -8000;
    }
    return samples;
}

TEST(MicPeriodicity, FindsTheLagOfAPeriodicVoice)
{
    // A shift by half a period turns this wave into its negative, so a period of 80 is found at
    // lag 40. The full score of 32767 there shows that a reversed match counts as much as a
    // straight one.
    for (const auto& [period, expected_lag] : {std::pair{80, 40}, {120, 60}}) {
        int32_t work[256];
        int32_t lag = 0;
        EXPECT_EQ(AudioVqeMcCalcCxx(square_wave(period).data(), 256, 0, &lag, 200, 0, work), 32767);
        EXPECT_EQ(lag, expected_lag);
    }
    int32_t work[256];
    int32_t lag = 0;
    EXPECT_EQ(AudioVqeMcCalcCxx(std::vector<int16_t>(512).data(), 256, 0, &lag, 200, 0, work), 0);
    EXPECT_EQ(lag, 1);

    // A voice that sets in is looked for backwards from its loud half, if that's wanted.
    std::vector<int16_t> onset = square_wave(90);
    // The earlier frame falls from 8000 to 2000. The lag is again half the period, 45 for 90, but
    // halves of different level keep the score below 32767.
    std::transform(onset.begin(), onset.begin() + 256, onset.begin(), [](int16_t x) { return x / 4; });
    EXPECT_NEAR(AudioVqeMcCalcCxx(onset.data(), 256, 0, &lag, 200, 1, work), 25000, 5000);
    EXPECT_EQ(lag, 45);
    const std::vector<int16_t> voice = square_wave(90);
    std::copy_n(voice.begin(), 256, onset.begin());
    std::fill_n(onset.begin() + 256, 256, int16_t{0});
    EXPECT_GT(AudioVqeMcCalcCxx(onset.data(), 256, 0, &lag, 200, 0, work), 0);
    constexpr int32_t kAlmostAll = 2 * 120 * 125 * 125;
    EXPECT_EQ(AudioVqeMcCalcCxx(onset.data(), 256, 0, &lag, kAlmostAll, 0, work), 0) << "the later part is too quiet";
}

TEST(MicLevels, AreDecibelsBelowFullScale)
{
    const std::vector<float> silence(256), voice(256, 1000.0f);
    // Levels count in steps of 1/32768 dB and end at -90 dB, so silence has a finite level instead
    // of the logarithm of 0.
    EXPECT_EQ(AudioVqeMcCalcRMS(256, silence.data()), -90 * 32768);
    EXPECT_EQ(AudioVqeMcCalcEnergy(1, voice.data()), -90 * 32768);
    // 1000 is 60 dB and 32768 is 90.309 dB, which leaves -30.309 dB.
    EXPECT_NEAR(AudioVqeMcCalcRMS(256, voice.data()) / 32768, -30.309, 0.001);
    EXPECT_NEAR(AudioVqeMcCalcEnergy(2, voice.data()) / 32768, 60 + 9.031 - 20.792 - 90.309, 0.001);
}

constexpr int kFft = 1024;

// A set that AudioVqeMcSetParams must accept; tests change single fields of it. Some values sit on
// their limit: a disabledHold of 19 or a blockedQuietDb of -49 is refused.
AudioVqeMcParams watchful()
{
    AudioVqeMcParams params{};
    params.enable = 0xFF;
    params.disabledHold = params.blockedHold = 20;
    params.disabledDeltaDb = 20;
    params.disabledLoudDb = -50;
    params.disabledQuietDb = -60;
    params.blockedQuietDb = -50;
    std::fill_n(params.blockedDeltaDb, 3, uint8_t{10});
    return params;
}

// Owns the state and the buffers for AudioVqeMcApply. The pointer tables aim into the vectors, so
// tests must fill voice, far and spectra in place: a reallocation would leave a stale pointer
// behind. The microphones share one voice frame and differ by their spectra alone.
struct Watch {
    explicit Watch(int mics, uint32_t map = 0x76543210) : count(mics)
    {
        AudioVqeMcInit(state(), 16000, mics, 1, kFft, map);
        const AudioVqeMcParams params = watchful();
        EXPECT_EQ(AudioVqeMcSetParams(state(), &params, 0), 0);
        far.assign(256, 0.0f);
        refs.entries[0][0] = far.data();
        for (int mic = 0; mic < mics; ++mic) {
            spectra[mic].assign(kFft + 2, 0.0f);
            data.entries[mic][0] = spectra[mic].data();
            frames[mic] = voice.data();
        }
    }

    AudioVqeMcState* state() { return reinterpret_cast<AudioVqeMcState*>(memory.data()); }

    // Gives each listed microphone a flat spectrum, then applies the same frame the given number
    // of times. An empty list keeps the spectra as the test filled them. A failing ASSERT_EQ
    // leaves only this function, so the test itself goes on.
    void run(int times, std::initializer_list<float> bins)
    {
        int mic = 0;
        for (const float bin : bins) {
            std::fill(spectra[mic].begin(), spectra[mic].end(), bin);
            ++mic;
        }
        std::vector<uint64_t> scratch(4096);
        for (int i = 0; i < times; ++i) {
            ASSERT_EQ(AudioVqeMcApply(state(), &data, &refs, frames, &stats, scratch.data()), 0);
        }
    }

    int count;
    std::vector<uint64_t> memory = std::vector<uint64_t>(kMcStateBytes / 8);
    std::vector<int16_t> voice = std::vector<int16_t>(256);
    std::vector<float> far;
    std::vector<float> spectra[8];
    const int16_t* frames[8] = {};
    VqeFreqData data{};
    VqeFreqData refs{};
    VqeFrameStats stats{};
};

TEST(MicManagement, RaisesAndReleasesTheFlagOfACoveredMicrophone)
{
    Watch watch(2);
    const std::vector<int16_t> tone = square_wave(64);
    std::copy_n(tone.begin(), 256, watch.voice.begin());
    watch.run(60, {20000.0f, 20000.0f});
    EXPECT_EQ(watch.stats.micBlocked | watch.stats.micDisabled, 0);
    // 10 lies 66 dB below 20000, far beyond the 10 and 20 dB that watchful() asks for. The masks
    // read 2 because bit 1 belongs to the second slot.
    watch.run(60, {20000.0f, 10.0f});
    EXPECT_EQ(watch.stats.micBlocked, 2);
    EXPECT_EQ(watch.stats.micDisabled, 2);
    EXPECT_EQ(watch.stats.mcStatus[0], 1);
    EXPECT_NEAR(watch.stats.mcTime, 120 * 0.016f, 1e-4);
    watch.run(150, {20000.0f, 20000.0f});
    EXPECT_EQ(watch.stats.micBlocked | watch.stats.micDisabled, 0);
}

TEST(MicManagement, WaitsWhileTheFarEndTalks)
{
    Watch watch(2);
    const std::vector<int16_t> tone = square_wave(64);
    std::copy_n(tone.begin(), 256, watch.voice.begin());
    std::fill(watch.far.begin(), watch.far.end(), 3000.0f);
    // In the test above, 60 frames of these spectra raise both flags; here the far end alone holds
    // the judgement back.
    watch.run(100, {20000.0f, 10.0f});
    EXPECT_EQ(watch.stats.micBlocked | watch.stats.micDisabled, 0);
    EXPECT_EQ(watch.stats.mcStatus[1], 1);
}

TEST(MicManagement, IgnoresSlotsThatNameNoMicrophone)
{
    // Each hex digit names the microphone of one slot, the lowest digit that of slot 0. Slot 0
    // thus asks for microphone 15 of two.
    Watch watch(2, 0x0000000F);
    watch.run(60, {20000.0f, 10.0f});
    EXPECT_EQ(watch.stats.micBlocked | watch.stats.micDisabled, 0);
}

TEST(MicManagement, MeasuresBeforeAnyFrameWasCounted)
{
    Watch watch(2);
    std::vector<uint64_t> scratch(4096);
    EXPECT_EQ(AudioVqeVoiceMcFeature(watch.state(), &watch.data, &watch.refs, watch.frames, 0, 2, 0, scratch.data()),
              0);
}

// Thresholds of 10 dB where the pair is alike, else 20 dB for the outer and 30 dB
// for the inner slots. Levels are those of each input in its lower and upper half.
TEST(MicManagement, EachPairHasItsThreshold)
{
    struct Level {
        // The expected flags fit a mean in dB over the split: -40 and -70 make -55, 15 dB below
        // kLoud and short of the 20 dB threshold, while -40 and -90 make -65, which is 25 dB below
        // and blocked.
        double low_db, high_db;  // 0 .. 3 kHz and from there on
    };
    // The number in the other names is the distance below kLoud. In the second slot k25 passes the
    // 20 dB of disabledDeltaDb but not the 30 dB of its blocked threshold, so only disabled
    // becomes 2; k35 passes both.
    constexpr Level kLoud = {-40, -40};
    constexpr Level k15 = {-55, -55};
    constexpr Level k25 = {-65, -65};
    constexpr Level k35 = {-75, -75};
    const struct {
        std::vector<Level> levels;
        // One bit for each slot, not for each microphone: with the map 0x01 slot 0 watches
        // microphone 1, so a quiet second microphone gives 1 instead of 2.
        int blocked, disabled;
        uint32_t map = 0x76543210;
        uint8_t margin = 0;  // of the lowest band, in steps of 2 dB
    } cases[] = {
        {{k15, kLoud}, 0, 0},
        {{k25, kLoud}, 1, 1},
        {{kLoud, k25}, 0, 2},
        {{kLoud, k35}, 2, 2},
        {{kLoud, k35}, 1, 1, 0x01},
        {{k15, k35}, 0, 0},  // both too quiet to tell
        {{{-40, -70}, kLoud}, 0, 0},
        {{{-40, -90}, kLoud}, 1, 0},
        {{k15, kLoud, kLoud}, 0, 0},
        {{kLoud, k15, kLoud}, 2, 0},
        {{kLoud, kLoud, k15}, 4, 0},
        {{k15, kLoud, kLoud, kLoud}, 1, 0},
        {{kLoud, kLoud, kLoud, k15}, 8, 0},
        {{kLoud, kLoud, k35, kLoud}, 0, 0},  // nobody watches it
        {{kLoud, kLoud, kLoud, k25}, 8, 8},
        // Wind over the second microphone: its lowest band is 6 dB louder than the others.
        {{{-70, -70}, {-30, -30}}, 0, 0, 0x10, 15},
        {{{-70, -70}, {-30, -30}}, 1, 1, 0x10, 25},
        {{{-70, -70}, {-36.5, -36.5}}, 1, 1, 0x10, 15},
    };
    for (const auto& test : cases) {
        const auto mics = static_cast<int>(test.levels.size());
        Watch watch(mics, test.map);
        AudioVqeMcParams params = watchful();
        params.blockedDeltaDb[1] = 20;
        params.blockedDeltaDb[2] = 30;
        params.lowBandMargin = test.margin;
        ASSERT_EQ(AudioVqeMcSetParams(watch.state(), &params, 0), 0);
        const std::vector<int16_t> tone = square_wave(64);
        std::copy_n(tone.begin(), 256, watch.voice.begin());
        for (int mic = 0; mic < mics; ++mic) {
            // A band of equal values has a level 108.1 dB below theirs.
            const auto bin = [](double db) { return static_cast<float>(std::pow(10, (db + 108.1) / 20)); };
            // With two floats a bin these are bins 0 to 202, each 15.625 Hz wide. A level of -40
            // dB takes values of 10^(68.1 / 20), about 2541.
            std::fill_n(watch.spectra[mic].begin(), 406, bin(test.levels[mic].low_db));
            std::fill(watch.spectra[mic].begin() + 406, watch.spectra[mic].end(), bin(test.levels[mic].high_db));
        }
        watch.run(80, {});
        EXPECT_EQ(watch.stats.micBlocked, test.blocked) << "case " << &test - cases;
        EXPECT_EQ(watch.stats.micDisabled, test.disabled) << "case " << &test - cases;
    }
}

// A long call in which levels, voice and far end change all the time.
TEST(MicManagement, TellsTheSameOnEveryProcessor)
{
    // Each checksum pins 1500 frames. The input is drawn in a fixed order from seed 1, so a call
    // of next that is added, dropped or moved changes everything after it and with it the
    // checksum.
    const struct {
        int mics;
        uint8_t adaptive, force, margin, options;
        uint32_t checksum;
    } calls[] = {{2, 0, 0, 0, 0, 3471904221}, {3, 1, 0, 5, 0x10, 30423723}, {4, 1, 1, 3, 0, 1244544203}};
    for (const auto& call : calls) {
        Watch watch(call.mics);
        AudioVqeMcParams params = watchful();
        params.adaptive = call.adaptive;
        params.slopeA = 20;
        params.slopeB = -30;
        params.force = call.force;
        params.blockedDeltaDb[1] = 12;
        params.blockedDeltaDb[2] = 15;
        params.lowBandMargin = call.margin;
        params.options = call.options;
        ASSERT_EQ(AudioVqeMcSetParams(watch.state(), &params, 0), 0);
        uint32_t seed = 1;
        // Wrapping at 32 bits gives the same numbers with any standard library. The upper half is
        // used because the low bits of such a sequence repeat quickly.
        const auto next = [&seed](uint32_t limit) {
            seed = seed * 1664525 + 1013904223;
            return (seed >> 16) % limit;
        };
        Crc32 checksum;
        for (int scene = 0; scene < 60; ++scene) {
            const std::vector<int16_t> tone = square_wave(static_cast<int>(40 + 2 * next(60)));
            std::copy_n(tone.begin(), 256, watch.voice.begin());
            std::fill(watch.far.begin(), watch.far.end(), next(4) == 0 ? 1000.0f : 1.0f);
            for (int mic = 0; mic < call.mics; ++mic) {
                const float level = std::to_array({3000.0f, 3000.0f, 3000.0f, 600.0f, 420.0f, 200.0f, 30.0f})[next(7)];
                for (float& value : watch.spectra[mic]) {
                    value = level * static_cast<float>(next(64)) / 64;
                }
            }
            for (int frame = 0; frame < 25; ++frame) {
                watch.run(1, {});
                const VqeFrameStats& stats = watch.stats;
                for (const int32_t value :
                     {int32_t{stats.micBlocked}, int32_t{stats.micDisabled}, int32_t{stats.mcStatus[0]},
                      int32_t{stats.mcStatus[1]}, int32_t{stats.mcValue[0]}, int32_t{stats.mcValue[1]},
                      static_cast<int32_t>(stats.mcLevel[0] * 32768), static_cast<int32_t>(stats.mcLevel[1] * 32768)}) {
                    checksum.add(value);
                }
            }
        }
        EXPECT_EQ(checksum.value(), call.checksum) << call.mics;
    }
}

TEST(MicSwitches, NeedSeveralFramesEachWay)
{
    AudioVqeMcState state{};
    // One letter a frame: about to switch, the pulse that switches, switched.
    const auto echo = [&state](int frames, int32_t difference_db) {
        std::string outputs;
        state.rawLevels[0][0] = 2 * q15_db(difference_db);
        for (int i = 0; i < frames; ++i) {
            AudioVqeVoiceMcCheckEchoSwitch(&state, 0, 1, 5);
            outputs += state.switchActive == 1 ? 'a' : state.switchPulse == 1 ? 'p' : state.echoSwitch == 1 ? 's' : '-';
        }
        return outputs;
    };
    state.farActive = 1;
    state.farLevel = q15_db(-30);
    // 6 dB exceeds the 5 passed in: three frames announce the switch, the sixth carries the pulse
    // and the seventh is switched. At 4 dB the switch still holds for six frames.
    EXPECT_EQ(echo(8, 6), "--aaapss");
    EXPECT_EQ(echo(8, 4), "ssssss--");
    state.farLevel = q15_db(-45);
    EXPECT_EQ(echo(8, 6), "--------") << "the far end is too quiet";

    const auto quiet = [&state](int frames, int current_db, int candidate_db) {
        std::string outputs;
        for (int band = 0; band < 2; ++band) {
            state.levels[0][band] = q15_db(current_db);
            state.levels[1][band] = q15_db(candidate_db);
            state.slowLevels[0][band] = state.slowLevels[1][band] = q15_db(-70);
        }
        for (int i = 0; i < frames; ++i) {
            AudioVqeVoiceMcCheckNoEchoMicSwitch(&state, 0, 1, 5);
            outputs += state.quietSwitch == 1 ? 's' : '-';
        }
        return outputs;
    };
    state.periodicities[0] = state.periodicities[1] = 1;
    // -34 is 6 dB above -40, more than the 5 passed in, yet ten frames go by before the switch. At
    // 2 dB below, it is released after seven more.
    EXPECT_EQ(quiet(12, -40, -34), "----------ss");
    EXPECT_EQ(quiet(9, -40, -36), "sssssssss") << "not loud enough for a switch, too loud against it";
    EXPECT_EQ(quiet(9, -40, -42), "sssssss--");
}

TEST(MicSwitches, LevelDifferenceIsLearntBeforeItCounts)
{
    AudioVqeMcState state{};
    // Counts the calls until the flag changes. The limit of 5000 turns a flag that stays away into
    // a failed comparison instead of an endless loop.
    const auto frames_until = [&state](int16_t flag, float level_b_db) {
        int frames = 0;
        while (state.deltaFlag != flag && frames < 5000) {
            AudioVqeVoiceMcGetMicDelta(&state, 6, 0, 1, -30.0f, level_b_db);
            ++frames;
        }
        return frames;
    };
    AudioVqeVoiceMcGetMicDelta(&state, 6, 0, 0, -30.0f, -20.0f);
    EXPECT_EQ(frames_until(1, -20.0f), 200 + 21);
    EXPECT_EQ(frames_until(0, -30.0f), 523 + 20) << "10 dB have fallen to 6, then it holds";
}

TEST(MicManagement, ChecksItsParameters)
{
    Watch watch(2);
    const struct {
        size_t byte;
        int value, result;
    } cases[] = {{offsetof(AudioVqeMcParams, spare), 51, kVqeMcBadSpare},
                 {offsetof(AudioVqeMcParams, quietSwitch), 0x0A, kVqeMcSwitchToItself},
                 {offsetof(AudioVqeMcParams, quietSwitch), 0x02, 0},
                 {offsetof(AudioVqeMcParams, echoSwitch), 0x1E, kVqeMcSwitchToItself},
                 {offsetof(AudioVqeMcParams, disabledHold), 19, kVqeMcBadHold},
                 {offsetof(AudioVqeMcParams, disabledHold), 251, kVqeMcBadHold},
                 {offsetof(AudioVqeMcParams, disabledDeltaDb), 0, kVqeMcBadDisabledDelta},
                 {offsetof(AudioVqeMcParams, disabledDeltaDb), 61, kVqeMcBadDisabledDelta},
                 {offsetof(AudioVqeMcParams, disabledLoudDb), -61, kVqeMcBadDisabledLoud},
                 {offsetof(AudioVqeMcParams, disabledLoudDb), -19, kVqeMcBadDisabledLoud},
                 {offsetof(AudioVqeMcParams, disabledQuietDb), -86, kVqeMcBadDisabledQuiet},
                 {offsetof(AudioVqeMcParams, disabledQuietDb), -44, kVqeMcBadDisabledQuiet},
                 {offsetof(AudioVqeMcParams, blockedHold), 251, kVqeMcBadHold},
                 {offsetof(AudioVqeMcParams, blockedQuietDb), -91, kVqeMcBadBlockedQuiet},
                 {offsetof(AudioVqeMcParams, blockedQuietDb), -49, kVqeMcBadBlockedQuiet},
                 {offsetof(AudioVqeMcParams, blockedDeltaDb[0]), 61, kVqeMcBadDeltaAlike},
                 {offsetof(AudioVqeMcParams, blockedDeltaDb[1]), 0, kVqeMcBadDeltaSlot0Or3},
                 {offsetof(AudioVqeMcParams, blockedDeltaDb[2]), 61, kVqeMcBadDeltaSlot1Or2}};
    for (const auto& test : cases) {
        AudioVqeMcParams params = watchful();
        // Reaches the field by its offset, which suits fields of one byte. A value of -61 is
        // stored as 195, which a signed byte reads as -61 again.
        reinterpret_cast<uint8_t*>(&params)[test.byte] = static_cast<uint8_t>(test.value);
        EXPECT_EQ(AudioVqeMcSetParams(watch.state(), &params, 0), test.result) << test.byte << ": " << test.value;
    }
}

TEST(MicManagementParams, ComeBackAsTheyWereSet)
{
    Watch watch(2);
    AudioVqeMcParams back{};
    EXPECT_EQ(AudioVqeMcGetParams(nullptr, &back), kVqeMcNullState);
    EXPECT_EQ(AudioVqeMcGetParams(watch.state(), nullptr), kVqeMcNullParams);
    ASSERT_EQ(AudioVqeMcGetParams(watch.state(), &back), 0);
    using Bytes = std::array<uint8_t, sizeof(back)>;
    EXPECT_EQ(std::bit_cast<Bytes>(back), std::bit_cast<Bytes>(watchful()));
}

TEST(MicManagementHelpers, Clamp)
{
    // 40000 and -40000 are held at the ends of int16_t. The 64-bit shift rounds down, -2.5 to -3,
    // and a negative count shifts left, held at INT64_MAX.
    EXPECT_EQ(AudioVqeVoiceMcAdd(30000, 10000), 32767);
    EXPECT_EQ(AudioVqeVoiceMcSub(-30000, 10000), -32768);
    EXPECT_EQ(AudioVqeVoiceMcCommonNeonShr64s(-5, 1), -3);
    EXPECT_EQ(AudioVqeVoiceMcCommonNeonShr64s(5, -100), INT64_MAX);
}

}  // namespace

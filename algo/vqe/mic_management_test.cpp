/*
 * Drives the microphone management through its public header alone. One test scores the
 * periodicity of hand-made samples; the others build a Watch, which prepares state, parameters and
 * buffers in that order. They then change spectra, voice, far end or parameters and look at the
 * return codes and at the stats that the last frame left. The flags build up over many frames, so
 * the phases of a test depend on the ones before.
 */
#include "algo/vqe/mic_management.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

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
    // The lag found is half the period, 40 for 80, since there each sample meets its exact
    // negative.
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
}

constexpr int kFft = 1024;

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

// The tables hold raw pointers into the vectors, so contents may change between runs but sizes may
// not. One voice frame serves all the microphones.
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

    // 64-bit words as storage give the state the alignment it needs.
    AudioVqeMcState* state() { return reinterpret_cast<AudioVqeMcState*>(memory.data()); }

    // Spectra stay in place between calls, so a later run with other bins goes on from the same
    // state, as in a continuing call.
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
    // The second microphone drops by 66 dB while the first stays, so bit 1, value 2, must rise in
    // both masks.
    watch.run(60, {20000.0f, 10.0f});
    EXPECT_EQ(watch.stats.micBlocked, 2);
    EXPECT_EQ(watch.stats.micDisabled, 2);
    EXPECT_EQ(watch.stats.mcStatus[0], 1);
    // The 120 frames of both runs last 16 ms each, 256 samples at 16 kHz, which makes 1.92 s.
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
    watch.run(100, {20000.0f, 10.0f});
    EXPECT_EQ(watch.stats.micBlocked | watch.stats.micDisabled, 0);
    EXPECT_EQ(watch.stats.mcStatus[1], 1);
}

TEST(MicManagement, IgnoresSlotsThatNameNoMicrophone)
{
    // The lowest hex digit belongs to slot 0 and names microphone 15, though only 0 and 1 exist.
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

TEST(MicManagement, ChecksItsParameters)
{
    Watch watch(2);
    // Starts from a fresh valid set each time, so a refusal can only come from the one field that
    // the change touched.
    const auto result = [&watch](auto change) {
        AudioVqeMcParams params = watchful();
        change(params);
        return AudioVqeMcSetParams(watch.state(), &params, 0);
    };
    EXPECT_EQ(result([](AudioVqeMcParams& p) { p.disabledHold = 19; }), -5);
    EXPECT_EQ(result([](AudioVqeMcParams& p) { p.disabledLoudDb = -61; }), -4);
    EXPECT_EQ(result([](AudioVqeMcParams& p) { p.blockedDeltaDb[2] = 0; }), -13);
    EXPECT_EQ(result([](AudioVqeMcParams& p) { p.quietSwitch = 0x0A; }), -8);
    EXPECT_EQ(result([](AudioVqeMcParams& p) { p.quietSwitch = 0x02; }), 0);
}

}  // namespace

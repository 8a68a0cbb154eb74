/*
 * Checks the rate converter by what its filters do to tones, impulses, constants and full-scale
 * squares. Streams run through Apply frame by frame with one state, while the filter stages are
 * called directly on buffers with enough margin. Comparisons skip the start, where the cleared
 * history still shows.
 */
#include "algo/vqe/fixed_path/rate_converter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace {

std::vector<int16_t> tone(double hz, int rate, size_t count)
{
    std::vector<int16_t> samples(count);
    for (size_t i = 0; i < count; ++i) {
        samples[i] = static_cast<int16_t>(
            std::lrint(10000 * std::sin(2 * std::numbers::pi * hz * static_cast<double>(i) / rate)));
    }
    return samples;
}

// One state serves all frames, so the borders between them are tested too. Samples beyond the last
// whole frame are dropped.
template <typename State>
std::vector<int16_t> convert(const std::vector<int16_t>& in, int32_t mode)
{
    const size_t from = mode == kIsrc48To16 ? 480 : 160;
    const size_t to = mode == kIsrc48To16 ? 160 : 480;
    State state{};
    std::vector<int16_t> out(in.size() / from * to);
    for (size_t frame = 0; frame < in.size() / from; ++frame) {
        EXPECT_EQ(Zelvo_ISRC_Apply(&state, in.data() + frame * from, out.data() + frame * to, mode), 0);
    }
    return out;
}

// Skips the samples before `from`, which would otherwise bring the filter's start into the level.
double rms(const std::vector<int16_t>& samples, size_t from)
{
    double power = 0;
    for (size_t i = from; i < samples.size(); ++i) {
        power += static_cast<double>(samples[i]) * samples[i];
    }
    return std::sqrt(power / static_cast<double>(samples.size() - from));
}

TEST(RateConverter, ToneComesBack92SamplesLater)
{
    const std::vector<int16_t> in = tone(1000, 16000, 1600);
    const std::vector<int16_t> out = convert<VqeIsrcDownState>(convert<VqeIsrcUpState>(in, kIsrc16To48), kIsrc48To16);
    for (size_t i = 400; i < out.size(); ++i) {
        // 92 is the sum of both delays: 46 samples at 16 kHz on the way up, and 138 at 48 kHz on
        // the way down.
        ASSERT_NEAR(out[i], in[i - 92], 5) << i;
    }
}

TEST(RateConverter, PassesSpeechAndStopsWhatWouldFold)
{
    const double level = 10000 / std::numbers::sqrt2;
    EXPECT_NEAR(rms(convert<VqeIsrcDownState>(tone(7000, 48000, 4800), kIsrc48To16), 300), level, 100);
    // At 16 kHz, 8100 Hz would fold to 7900 Hz and 15,000 Hz to 1000 Hz. The limit is about 1.4
    // units, or 74 dB below the tone.
    EXPECT_LT(rms(convert<VqeIsrcDownState>(tone(8100, 48000, 4800), kIsrc48To16), 300), level * 2e-4);
    EXPECT_LT(rms(convert<VqeIsrcDownState>(tone(15000, 48000, 4800), kIsrc48To16), 300), level * 2e-4);
}

// A full-scale impulse shows the filters' taps, 65536 of them to one.
TEST(RateConverter, FiltersHaveTheirTaps)
{
    const int32_t by_3[] = {676758579, 571384642, 313312811, 38812646, -124395365, -132227131, -38044891};
    const int32_t by_2[] = {1015140646, 680762839, 58219141, -219502249, -57067488};
    std::vector<int16_t> out(160);
    for (int distance = 0; distance < 7; ++distance) {
        std::vector<int16_t> impulse(1100);
        // An impulse behind the first output's centre picks out the tap at that distance. The
        // middle tap should give 676758579 / 65536, about 10,326.
        impulse[400 + distance] = 32767;
        Zelvo_ISRC_DownReSampleBy3(impulse.data() + 400, out.data());
        EXPECT_NEAR(out[0], by_3[distance] / 65536.0, 1);
        Zelvo_ISRC_HalfSample(impulse.data() + 400, out.data());
        if (distance < 5) {
            EXPECT_NEAR(out[0], by_2[distance] / 65536.0, 1);
        }
    }
}

TEST(RateConverter, HalvesAndDoublesToo)
{
    const std::vector<int16_t> wide = tone(1000, 16000, 400);
    const std::vector<int16_t> narrow = tone(1000, 8000, 200);
    std::vector<int16_t> halved(80), doubled(160);
    // Sample 100 at 16 kHz and sample 50 at 8 kHz are the same instant. Called directly, the
    // filters are centred on their input and add no delay.
    Zelvo_ISRC_HalfSample(wide.data() + 100, halved.data());
    Zelvo_ISRC_DoubleSample(narrow.data() + 50, doubled.data());
    for (int i = 0; i < 160; ++i) {
        ASSERT_NEAR(halved[i / 2], narrow[50 + i / 2], 5) << i;
        ASSERT_NEAR(doubled[i], wide[100 + i], 5) << i;
    }
}

TEST(RateConverter, KeepsConstantsAndHoldsFullScale)
{
    const std::vector<int16_t> constant(1440, 1000);
    EXPECT_EQ(convert<VqeIsrcDownState>(constant, kIsrc48To16).back(), 1000);
    // Going up yields multiples of 3, so 1000 can't be hit exactly; 999 and 1002 are within the
    // limit.
    EXPECT_NEAR(convert<VqeIsrcUpState>(constant, kIsrc16To48).back(), 1000, 2);
    // The filter overshoots at the edges of a full-scale square, so the result has to be clamped.
    // Without that it would wrap, and neighbours would lie nearly 65,536 apart.
    std::vector<int16_t> square(1600);
    for (size_t i = 0; i < square.size(); ++i) {
        square[i] = i / 20 % 2 == 0 ? 32767 : -32768;
    }
    const std::vector<int16_t> up = convert<VqeIsrcUpState>(square, kIsrc16To48);
    EXPECT_EQ(*std::max_element(up.begin(), up.end()), 32767);
    for (size_t i = 600; i < up.size(); ++i) {
        ASSERT_LT(std::abs(up[i] - up[i - 1]), 40000) << "wrapped at " << i;
    }
}

TEST(RateConverterHelpers, NameTheVersionCopyWholeSamplesAndMultiply)
{
    const VqeIsrcVersion* version = nullptr;
    EXPECT_EQ(Zelvo_ISRC_GetVersion(nullptr), kIsrcNullVersion);
    EXPECT_EQ(Zelvo_ISRC_GetVersion(&version), 0);
    EXPECT_NE(version, nullptr);

    const int16_t from[] = {-300, 400, 500};
    std::vector<int16_t> to(3);
    // A negative count must leave the target alone; the next call copies two values, and the third
    // stays 0.
    Zelvo_ISRC_Memcopy(to.data(), from, -1);
    Zelvo_ISRC_Memcopy(to.data(), from, 2);
    EXPECT_EQ(to, (std::vector<int16_t>{-300, 400, 0}));
    // The product doesn't fit into 32 bits.
    EXPECT_EQ(Mpy_16X32_64(-32768, 100000), -3276800000);
}

}  // namespace

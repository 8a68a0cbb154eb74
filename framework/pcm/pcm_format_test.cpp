/*
 * Runs the sample conversions on small inputs and compares the output with results worked out by
 * hand. The two `run` helpers wrap vectors as byte buffers, fill the destination with 99 so that
 * an unwritten sample shows, and return what the conversion left there. The round trip, refusal
 * and gain tests need other set-ups and make some or all of their calls directly.
 */
#include "framework/pcm/pcm_format.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <numeric>
#include <vector>

#include "platform/host/test_phone.h"

using testing::ElementsAre;

namespace {

// Only points at the vector's storage, so the vector must outlive the result and not grow
// meanwhile.
template <typename Sample>
byte_buffer_t buffer(std::vector<Sample>& samples)
{
    return {samples.size() * sizeof(Sample), samples.data()};
}

template <typename To, typename From, typename Transform>
std::vector<To> run(Transform transform, std::vector<From> from)
{
    // Parentheses matter: braces would make a vector of two elements, the size and 99.
    std::vector<To> to(from.size(), 99);
    const byte_buffer_t dst = buffer(to), src = buffer(from);
    transform(&dst, &src, from.size());
    return to;
}

// The source must hold whole frames of at least one channel: 4 samples in 2 channels make 2
// frames, and 3 destination channels then need 6 samples.
template <typename To, typename From, typename Convert>
std::vector<To> run(Convert convert, size_t dst_channels, std::vector<From> from, size_t src_channels)
{
    const size_t frames = from.size() / src_channels;
    std::vector<To> to(frames * dst_channels, 99);
    const byte_buffer_t dst = buffer(to), src = buffer(from);
    EXPECT_EQ(convert(&dst, dst_channels, &src, src_channels, frames), 0);
    return to;
}

}  // namespace

TEST(PcmFormat, NarrowingDropsLowBitsAndWideningKeepsTheSign)
{
    using S16 = std::vector<int16_t>;
    using S32 = std::vector<int32_t>;
    EXPECT_EQ((run<int16_t, int32_t>(transform_32bit_to_16bit, {INT32_MAX, -1, 65535})), (S16{32767, -1, 0}));
    // The container's top byte doesn't count.
    EXPECT_EQ((run<int16_t, int32_t>(transform_24bit_to_16bit, {300, -8388608, 0x7F800000})), (S16{1, -32768, -32768}));
    EXPECT_EQ((run<int32_t, int16_t>(transform_16bit_to_24bit, {-1, 32767})), (S32{-256, 8388352}));
    EXPECT_EQ((run<int32_t, int16_t>(transform_16bit_to_32bit, {1, -32768})), (S32{65536, INT32_MIN}));
    EXPECT_EQ((run<int32_t, int32_t>(interleave_32bit_to_24bit, 1, {300, INT32_MIN}, 1)), (S32{1, -8388608}));
    EXPECT_EQ((run<int32_t, int32_t>(deinterleave_24bit_to_32bit, 1, {-1, 0x7F000001}, 1)), (S32{-256, 256}));
}

TEST(PcmFormat, ChannelsThatOneSideLacks)
{
    EXPECT_THAT((run<int16_t, int16_t>(deinterleave_16bit, 3, {1, 2, 3, 4}, 2)), ElementsAre(1, 3, 2, 4, 0, 0));
    EXPECT_THAT((run<int16_t, int16_t>(deinterleave_16bit, 1, {1, 2, 3, 4}, 2)), ElementsAre(1, 3));
    EXPECT_THAT((run<int16_t, int16_t>(interleave_16bit, 2, {5, 6}, 1)), ElementsAre(5, 5, 6, 6));
    EXPECT_THAT((run<int16_t, int16_t>(interleave_16bit, 3, {1, 2, 3, 4}, 2)), ElementsAre(1, 3, 3, 2, 4, 4));
    EXPECT_THAT((run<int16_t, int16_t>(interleave_16bit, 1, {1, 2, 3, 4}, 2)), ElementsAre(1, 2));
    // The same for the other widths.
    EXPECT_THAT((run<int32_t, int32_t>(deinterleave_32bit, 1, {70000, 2, -5, 4}, 2)), ElementsAre(70000, -5));
    EXPECT_THAT((run<int32_t, int16_t>(deinterleave_16bit_to_32bit, 1, {1, 2, -3, 4}, 2)), ElementsAre(65536, -196608));
    EXPECT_THAT((run<int32_t, int32_t>(interleave_32bit, 2, {70000, -5}, 1)), ElementsAre(70000, 70000, -5, -5));
    // -65537 / 65536 is just below -1, and the shift goes down to -2 rather than toward zero.
    EXPECT_THAT((run<int16_t, int32_t>(interleave_32bit_to_16bit, 2, {65535, -65537}, 1)), ElementsAre(0, 0, -2, -2));
}

// Every channel count takes the same way, whether or not the compiler knows it.
TEST(PcmFormat, PlanesComeBackAsTheyWere)
{
    for (size_t channels = 1; channels <= 6; ++channels) {
        SCOPED_TRACE(channels);
        std::vector<int16_t> samples(channels * 37);
        std::iota(samples.begin(), samples.end(), int16_t{-50});
        const auto planes = run<int16_t>(deinterleave_16bit, channels, samples, channels);
        // Channel 0 of the last frame, sample 36 * channels, must end the first plane; with one
        // channel the line compares sample 0.
        EXPECT_EQ(planes[36 * (channels > 1)], samples[channels > 1 ? 36 * channels : 0]);
        EXPECT_EQ(run<int16_t>(interleave_16bit, channels, planes, channels), samples);
        std::vector<int16_t> interlaced(samples.size());
        interlace_16bit(interlaced.data(), planes.data(), 37, static_cast<uint32_t>(channels));
        EXPECT_EQ(interlaced, samples);
        const auto wide = run<int32_t>(interleave_16bit_to_24bit, channels, planes, channels);
        EXPECT_EQ(run<int16_t>(deinterleave_24bit_to_16bit, channels, wide, channels), planes);
    }
}

TEST(PcmFormat, RefusesWhatDoesNotFitAndWritesNothing)
{
    phone::TestPhone phone;
    std::vector<int16_t> to(4, 99), from(4, 1);
    const byte_buffer_t src = buffer(from), small = {7, to.data()}, dst = buffer(to), none = {8, nullptr};
    EXPECT_EQ(deinterleave_16bit(&small, 2, &src, 2, 2), -22);
    EXPECT_TRUE(phone.logged("size err: buf,proc bytes dst/src: 7,8/8,8"));
    EXPECT_TRUE(phone.logged("[deinterleave_16bit:"));
    EXPECT_EQ(interleave_16bit(&dst, 2, &src, 0, 2), -22);
    // At 4 bytes a frame the wrapped 8 would fit both buffers, so the refusal can't rest on
    // comparing the product alone.
    EXPECT_EQ(interleave_16bit(&dst, 2, &src, 2, SIZE_MAX / 4 + 3), -22);  // the bytes wrap to 8
    EXPECT_EQ(interleave_16bit(&dst, 2, &none, 2, 2), -22);
    EXPECT_EQ(interleave_16bit(nullptr, 2, &src, 2, 2), -22);
    // Three 32-bit samples need 12 bytes and `dst` has 8. This call returns nothing, so only the
    // untouched samples show the refusal.
    transform_16bit_to_32bit(&dst, &src, 3);
    EXPECT_THAT(to, ElementsAre(99, 99, 99, 99));
}

TEST(PcmFormat, GainTruncatesAndLimits)
{
    // 6 dB is a factor of about 1.995, so 20000 would be 39905 and is limited. -3 at -6 dB is
    // about -1.504, truncated to -1. At 32767 dB the factor is beyond a double, yet a zero sample
    // must stay zero.
    const struct {
        int16_t gain_db, sample, expected;
    } kCases[] = {{6, 20000, 32767}, {6, -20000, -32768}, {-6, -3, -1},      {0, -12345, -12345},
                  {32767, 0, 0},     {32767, -1, -32768}, {-32768, 32767, 0}};
    for (const auto& c : kCases) {
        int16_t sample = c.sample;
        pcm_16bit_add_db(&sample, &sample, 1, c.gain_db);
        EXPECT_EQ(sample, c.expected) << c.sample << " at " << c.gain_db << " dB";
    }
}

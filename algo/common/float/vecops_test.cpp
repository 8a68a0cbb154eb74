/*
 * Checks the vector helpers on short arrays: fills, copies, number conversions, convolution,
 * smoothing, sorting, gain and frame level. Outputs are mostly larger than the count passed in and
 * hold a marker such as 9 or 77, so a write past the end shows up as a changed marker. Several
 * tests call a function twice on the same array, and there the second expectation depends on what
 * the first call left behind.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "algo/common/fixed/fixed.h"
#include "algo/common/float/float.h"
#include "algo/common/test_tools.h"

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

std::vector<int16_t> samples16(int32_t n, int32_t divisor)
{
    std::vector<int16_t> samples;
    for (const int32_t s : test_signal(n)) {
        // The division cuts towards zero, and the quotient must fit 16 bits because the cast would
        // wrap.
        samples.push_back(static_cast<int16_t>(s / divisor));
    }
    return samples;
}

TEST(VectorOps, WriteExactlyTheirCount)
{
    std::vector<float> floats(6, 9.0f);
    AudioVqeVoiceCommonVecSetFloat(floats.data(), 3, 1.5f);
    // A negative count must write nothing, neither forwards nor backwards from the pointer.
    AudioVqeVoiceCommonVecSetFloat(floats.data() + 4, -1, 0.0f);
    EXPECT_THAT(floats, ElementsAre(1.5f, 1.5f, 1.5f, 9, 9, 9));

    int8_t bytes[] = {1, 1, 1};
    AudioVqeVoiceCommonVecSetInt8(bytes, 2, -5);
    EXPECT_THAT(bytes, ElementsAre(-5, -5, 1));
    int16_t shorts[] = {1, 1, 1};
    AudioVqeVoiceCommonVecSetInt16(shorts, 2, -300);
    EXPECT_THAT(shorts, ElementsAre(-300, -300, 1));

    int32_t words[2] = {-1, -1};
    AudioAecVecSetInt8(words, 5, 0x102);  // only the low byte counts
    EXPECT_EQ(words[0], 0x02020202);
    // Five bytes fill the first word and the lowest byte of the second, as memory is
    // little-endian; the other three keep their 0xFF.
    EXPECT_EQ(words[1], static_cast<int32_t>(0xFFFFFF02));

    std::vector<int32_t> integers(12, 77);
    // 3e9 and -3e9 lie outside the 32-bit range and NaN has no integer value, so these entries
    // test the limits and the 0 for NaN.
    const std::vector<float> odd_count = {1.9f, -1.9f, 3e9f, -3e9f, std::nanf(""), 0, 7, 8, 9, 10};
    AudioVqeVoiceCommonVecCopyFloattoInt32(odd_count.data(), 10, integers.data());
    EXPECT_THAT(integers, ElementsAre(1, -1, INT32_MAX, INT32_MIN, 0, 0, 7, 8, 9, 10, 77, 77));
}

// Histories move within one buffer, either way.
TEST(VectorOps, CopiesMayOverlap)
{
    std::vector<float> history = {1, 2, 3, 4, 5, 6};
    AudioVqeVoiceCommonVecCopyFloattoFloat(history.data() + 1, 5, history.data());
    EXPECT_THAT(history, ElementsAre(2, 3, 4, 5, 6, 6));
    // Moving towards higher addresses is the case that a simple forward loop gets wrong: it would
    // spread the first 2 over the whole buffer.
    AudioVqeVoiceCommonVecCopyFloattoFloat(history.data(), 5, history.data() + 1);
    EXPECT_THAT(history, ElementsAre(2, 2, 3, 4, 5, 6));
}

// Converts all of `in` but its last element; what lies behind stays as it was.
template <typename From, typename To, typename Count>
std::vector<To> convert(void (*function)(const From*, Count, To*), const std::vector<From>& in)
{
    // The braced inputs of the callers take no part in deduction; the element and count types come
    // from the function pointer alone.
    std::vector<To> out(in.size(), To{77});
    // The input needs at least one element, since size() - 1 would wrap for an empty vector.
    function(in.data(), static_cast<Count>(in.size() - 1), out.data());
    return out;
}

TEST(VectorOps, ConversionsCutAndClamp)
{
    // -32768.9 is cut to -32768, which still fits, while -40000 has to be clamped to the same
    // value.
    EXPECT_THAT(convert(AudioVqeVoiceCommonVecCopyFloattoInt16, {40000.7f, -1.9f, -40000.0f, 0.99f, -32768.9f, 1.0f}),
                ElementsAre(32767, -1, -32768, 0, -32768, 77));
    EXPECT_EQ(CommonFloattoInt16(-40000.0f), -32768);
    EXPECT_EQ(CommonFloattoInt16(-1.9f), -1);
    EXPECT_THAT(convert(AudioVqeVoiceCommonVecCopyInt32toInt16, {70000, -70000, 5, 6}),
                ElementsAre(32767, -32768, 5, 77));
    EXPECT_THAT(convert(AudioVqeVoiceCommonVecCopyInt16toFloat, {-32768, 3, 4}), ElementsAre(-32768, 3, 77));
    EXPECT_THAT(convert(AudioVqeVoiceCommonVecCopyInt32toFloat, {-70000, 3, 4}), ElementsAre(-70000, 3, 77));
    EXPECT_THAT(convert(AudioVqeVoiceCommonVecCopyInt8toInt8, {-128, 3, 4}), ElementsAre(-128, 3, 77));
    EXPECT_THAT(convert(AudioVqeVoiceCommonVecCopyInt16toInt16, {-300, 3, 4}), ElementsAre(-300, 3, 77));
    EXPECT_THAT(convert(AudioVqeVoiceCommonVecCopyInt32toInt32, {-70000, 3, 4}), ElementsAre(-70000, 3, 77));

    // More elements than a 16-bit index reaches.
    const std::vector<int32_t> many(40000, -3);
    std::vector<float> converted(many.size());
    AudioVqeVoiceCommonVecCopyInt32toFloat(many.data(), 40000, converted.data());
    EXPECT_EQ(converted.back(), -3.0f);

    const int32_t three[] = {3, 9, -4};
    // A true minimum would be -4 here. The second call covers a single element, as the end index
    // is excluded.
    EXPECT_EQ(AudioCommonMin32Vec(three, 0, 3), 9);
    EXPECT_EQ(AudioCommonMin32Vec(three, 2, 3), -4);
}

TEST(VectorOps, ConvolutionIsFull)
{
    const float x[] = {1, 2};
    const float h[] = {1, 1, 1};
    float y[5] = {8, 8, 8, 8, 8};
    int32_t ny = 0;
    AudioVqeVoiceCommonVecConvFLOAT(x, 2, h, 3, y, &ny);
    // 2 + 3 - 1 values; the fifth element must keep its 8.
    EXPECT_EQ(ny, 4);
    EXPECT_THAT(y, ElementsAre(1, 3, 3, 2, 8));
}

TEST(VectorOps, SmoothingWeighsTheNeighbours)
{
    const float x[] = {100, 1, 2, 4, 8, 16};
    float y[6] = {4, 4, 4, 4, 4, 4};
    AudioVqeVoiceCommonVecTimeSmoothFLOAT(x, 2, y, 0.75f);
    // alpha weighs the old output: 0.75 * 4 + 0.25 * 100 = 28.
    EXPECT_THAT(y, ElementsAre(28, 3.25f, 4, 4, 4, 4));
    AudioVqeVoiceCommonVecFreqSmoothFLOAT(x, 6, y, 0.5f);
    // Bin 0 is copied and kept out of its neighbour's average: bin 1 stands in for it, giving 0.5
    // * 1 + 0.25 * (1 + 2) = 1.25. The last bin likewise replaces its missing neighbour by itself:
    // 0.5 * 16 + 0.25 * (8 + 16) = 14.
    EXPECT_THAT(y, ElementsAre(100, 1.25f, 2.25f, 4.5f, 9, 14));
    AudioVqeVoiceCommonVecFreqSmoothFLOAT(x, 3, y, 0.5f);
    // With n = 3, bin 2 is the last one and must not look at x[3]: 0.5 * 2 + 0.25 * (1 + 2) =
    // 1.75.
    EXPECT_THAT(y, ElementsAre(100, 1.25f, 1.75f, 4.5f, 9, 14));
    AudioVqeVoiceCommonVecFreqSmoothFLOAT(x, 6, y, 1.0f);
    EXPECT_THAT(y, ElementsAreArray(x));
}

TEST(VectorOps, SortingTakesTheIndicesAlong)
{
    float x[] = {3, 1, 2, 1};
    int16_t index[] = {0, 1, 2, 3};
    AudioVqeVoiceCommonVecQsort(x, 4, index, 0);
    EXPECT_THAT(x, ElementsAre(1, 1, 2, 3));
    EXPECT_THAT(index, ElementsAre(1, 3, 2, 0));
    // Starts from the sorted arrays, so the indices still name positions in the original input.
    AudioVqeVoiceCommonVecQsort(x, 4, index, 1);
    EXPECT_THAT(x, ElementsAre(3, 2, 1, 1));
    EXPECT_THAT(index, ElementsAre(0, 2, 1, 3));
}

TEST(VectorOps, GainOnA16BitSpectrumClamps)
{
    int16_t x[] = {1000, 20000, -32768};
    AudioVqeVoiceCommonDpgaOnFft(x, 2, 1);
    // 2 * 32768 * 32768 is 2^31, one more than 32 bits with sign can hold, so the product must not
    // wrap before it is clamped.
    AudioVqeVoiceCommonDpgaOnFft(x + 2, 1, -32768);
    EXPECT_THAT(x, ElementsAre(2000, 32767, 32767));
}

TEST(VectorOps, FrameLevelIsRoundedDown)
{
    const auto level = [](const std::vector<int16_t>& x) {
        return AudioVqeVoiceCommonCalcRMS(static_cast<int32_t>(x.size()), x.data());
    };
    std::vector<int16_t> lone_click(160, 0);
    // Silence has no logarithm and gets the fixed level -110.
    EXPECT_EQ(level(lone_click), -110);
    lone_click[80] = 1;
    // A mean power of 1 / 160 is about -112.35 dB, rounded down to -113, so a nearly silent frame
    // can lie below the level of silence.
    EXPECT_EQ(level(lone_click), -113);
    EXPECT_EQ(level(std::vector<int16_t>(160, 1000)), -31);
    // Just below full scale is a tiny negative level, which rounding down takes to -1; only -32768
    // reaches 0.
    EXPECT_EQ(level(std::vector<int16_t>(160, 32767)), -1);
    EXPECT_EQ(level(std::vector<int16_t>(160, -32768)), 0);
    EXPECT_EQ(level(std::vector<int16_t>(160, -100)), -51);
    EXPECT_EQ(level(samples16(160, 1)), -16);
    EXPECT_EQ(level(samples16(480, 8)), -34);
}

}  // namespace

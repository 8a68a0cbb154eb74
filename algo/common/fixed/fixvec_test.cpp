/*
 * Checks the vector helpers and the level functions through their exported names. Most cases use
 * tiny arrays with a value at the edge of its type, to show clamping, rounding and the handling of
 * the count. Several outputs are longer than the count passed, and the spare element must keep its
 * old value. Some calls also write onto their own input, since in-place use has to work.
 */
#include <gtest/gtest.h>

#include <vector>

#include "algo/common/fixed/fixed.h"

namespace {

constexpr int32_t kMax32 = INT32_MAX;
constexpr int32_t kMin32 = INT32_MIN;

TEST(FixVec, Products)
{
    // The shift rounds down, so 15 / 2 gives 7 but -15 / 2 gives -8. The third product, 2^32,
    // wraps to 0.
    EXPECT_EQ(AudioCommonMul(3, 5, 1), 7);
    EXPECT_EQ(AudioCommonMul(-3, 5, 1), -8);
    EXPECT_EQ(AudioCommonMul(1 << 30, 4, 0), 0);
    // In Q31 this is 0.5 * 0.5 = 0.25; the product of the two lowest values would be +1.0 and
    // clamps.
    EXPECT_EQ(AudioMpyLlr(1 << 30, 1 << 30), 1 << 29);
    EXPECT_EQ(AudioMpyLlr(kMin32, kMin32), kMax32);
}

TEST(FixVec, FillsAndCopiesKeepToTheirCount)
{
    std::vector<int32_t> x = {1, 2, 3, 4, 5};
    // A negative count must write nothing; the comparison after the copy would show a stray 9.
    AudioCommonVecSetInt32(x.data(), -1, 9);
    AudioCommonVecCopyInt32(x.data() + 1, 4, x.data());  // a history moves down within one buffer
    EXPECT_EQ(x, (std::vector<int32_t>{2, 3, 4, 5, 5}));
    AudioCommonVecSetInt32(x.data() + 1, 3, 9);
    EXPECT_EQ(x, (std::vector<int32_t>{2, 9, 9, 9, 5}));
}

TEST(FixVec, LargestValuesAndSums)
{
    const int32_t x[] = {5, 9, 9, 2, 30};
    int32_t max = 0;
    EXPECT_EQ(AudioCommonMaxId32Vec(x, 0, 3, &max), 1);
    EXPECT_EQ(max, 9);
    EXPECT_EQ(AudioCommonMaxId32Vec(x, 0, 4, &max), 4);  // the last index belongs to the range
    // With last below first, the answer is the first element itself.
    EXPECT_EQ(AudioCommonMaxId32Vec(x, 3, 1, &max), 3);
    EXPECT_EQ(max, 2);

    const int16_t loudest[] = {-32768, 5};
    // A count of 0 still yields the magnitude of the first element, here clamped from 32768.
    EXPECT_EQ(AudioCommonMaxAbs16Vec(loudest, 0), 32767);
    const int32_t wide[] = {7, kMin32};
    EXPECT_EQ(AudioCommonMaxAbs32Vec(wide, 1), 7);
    EXPECT_EQ(AudioCommonMaxAbs32Vec(wide, 2), kMax32);

    // 70000 is more than a 16-bit count can hold, and 70000 * 32767 is more than 2^31, so both the
    // counter and the sum are put to the test.
    const std::vector<int16_t> many(70000, 32767);
    EXPECT_EQ(AudioCommonSum16Vec(many.data(), 70000), kMax32);
    EXPECT_EQ(AudioCommonSum16Vec(loudest, 2), -32763);
    EXPECT_EQ(AudioCommonSum32Vec(x, 4), 25);
    // Each addition clamps, so the order counts.
    const int32_t peaks[] = {kMax32, kMax32, -5};
    EXPECT_EQ(TMNR_SumAmplitude(peaks, 3), kMax32 - 5);
}

TEST(FixVec, ElementByElement)
{
    int32_t x[] = {7, -7, 0};
    int32_t out[3];
    AudioCommonShr32Vec(x, 3, 40, out);
    EXPECT_EQ(std::vector<int32_t>(out, out + 3), (std::vector<int32_t>{0, -1, 0}));
    // Counts of 40 are beyond the width of the type in both directions. This call works in place,
    // and zero must stay zero while the others go to the limits.
    AudioCommonShr32Vec(x, 3, -40, x);
    EXPECT_EQ(std::vector<int32_t>(x, x + 3), (std::vector<int32_t>{kMax32, kMin32, 0}));

    const int32_t wide[] = {70000, -70000, 5};
    int16_t halves[] = {1, 2, 3};
    AudioCommonExtractHVec(wide, halves, 2);
    EXPECT_EQ(std::vector<int16_t>(halves, halves + 3), (std::vector<int16_t>{1, -2, 3}));
    AudioCommonSaturate16Vec(wide, halves, 2);
    EXPECT_EQ(std::vector<int16_t>(halves, halves + 3), (std::vector<int16_t>{32767, -32768, 3}));
    out[2] = 77;
    // 70000 * 3 = 210000, and one shift right makes it 105000. The 77 lies beyond the count.
    AudioCommonVecMul(out, wide, 3, 1, 2);
    EXPECT_EQ(std::vector<int32_t>(out, out + 3), (std::vector<int32_t>{105000, -105000, 77}));
    const int32_t others[] = {-80000, -60000, 6};
    AudioCommonVecBiggerInt32(wide, others, 2, out);
    EXPECT_EQ(std::vector<int32_t>(out, out + 3), (std::vector<int32_t>{70000, -60000, 77}));

    const int32_t old[] = {1000000, kMax32, -3};
    const int32_t now[] = {-77, kMin32, 3};
    // With alpha = 0 the new values must come back exactly, even for the second pair, whose
    // difference is clamped.
    AudioCommonSmoothAmplitude(out, old, now, 0, 3);
    EXPECT_EQ(std::vector<int32_t>(out, out + 3), std::vector<int32_t>(now, now + 3));
    AudioCommonSmoothAmplitude(out, old, now, 16384, 1);
    EXPECT_EQ(out[0], 499962);  // halfway, halves up

    int16_t samples[] = {-32768, 1000, 30000};
    // The gain is -1.0, so -32768 would become 32768 and clamps to 32767. The doubling that
    // follows clamps -60000 in the same way.
    AudioCommonMult16VecScl(samples, -32768, 3, samples);
    EXPECT_EQ(std::vector<int16_t>(samples, samples + 3), (std::vector<int16_t>{32767, -1000, -30000}));
    AudioCommonAdd16Vec(samples, samples, 3, samples);
    EXPECT_EQ(std::vector<int16_t>(samples, samples + 3), (std::vector<int16_t>{32767, -2000, -32768}));
}

TEST(FixLevels, DecibelsAndAmplitudes)
{
    // 0 dB gives 32888 and not 32768: the expected numbers include the error of the approximated
    // power. Its reciprocal is accordingly a little under 1.0.
    EXPECT_EQ(AudioCommonDb2Amp(0, 0), 32888);
    EXPECT_EQ(AudioCommonDb2Amp(0, 1), 32648);
    EXPECT_EQ(AudioCommonDb2Amp(6, 0), 65244);
    EXPECT_EQ(AudioCommonDb2Amp(6, 1), 16457);
    EXPECT_EQ(AudioCommonDb2Amp(20, 0), 327040);
    EXPECT_EQ(AudioCommonDb2Amp(20, 1), 3283);
    EXPECT_EQ(AudioCommonDb2Amp(96, 0), 2064080000);
    EXPECT_EQ(AudioCommonAmp2Db(0, 0), -200);
    // 1000 / 1024 is about -0.2 dB, which rounds to 0. The next case is 10.0 in Q15, exactly 20
    // dB.
    EXPECT_EQ(AudioCommonAmp2Db(1000, 10), 0);
    EXPECT_EQ(AudioCommonAmp2Db(327680, 15), 20);
}

TEST(FixLevels, LevelOfAFrame)
{
    const std::vector<int16_t> silence(160, 0);
    const std::vector<int16_t> loud(160, 32767);
    const std::vector<int16_t> speech(160, 1000);
    // Silence is -90 dB in Q15, and an empty frame counts as silence even though its samples are
    // loud.
    EXPECT_EQ(AudioCommonCalcRms(160, silence.data()), -2949120);
    EXPECT_EQ(AudioCommonCalcRms(0, loud.data()), -2949120);
    EXPECT_EQ(AudioCommonCalcRms(160, loud.data()), -72);
    EXPECT_NEAR(AudioCommonCalcRms(160, speech.data()) / 32768.0, -30.31, 0.01);
}

TEST(FixLevels, SpectralGains)
{
    const int32_t xi[] = {32768, 3276800, 100, 0, 32768};
    const int32_t gamma[] = {65536, 32768, 50, 32768, 65536};
    int16_t gain[5];
    int32_t work[20];
    AudioCommonMapGain(gain, xi, gamma, 5, 16384, 1000, work);
    // First case: xi = 1, gamma = 2 and alpha = 0.5 give (0.5 + 0.707) / 2 = 0.6036, or about
    // 19777 in Q15. The second comes to about 1.2 and clamps; the fourth is 0 and is lifted to the
    // floor of 1000.
    const int expected[] = {19776, 32767, 23186, 1000, 19776};
    for (size_t i = 0; i < 5; ++i) {
        EXPECT_NEAR(gain[i], expected[i], 2) << i;
    }
}

}  // namespace

/*
 * Checks the framing, the far-end judges and their helper routines against numbers that can be
 * worked out by hand. Tests that need the shared block take it from a fresh TestCar, so no history
 * leaks from one to another. Synthetic tones, noise and constant values go in, and levels,
 * verdicts or exact integers are compared; many cases sit on a boundary such as a clamp, a wrap or
 * the last frame of a hold.
 */
#include "algo/aec_car/framing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/aec_car/shared_routines.h"
#include "algo/aec_car/tables.h"
#include "algo/aec_car/test_car.h"
#include "algo/aec_car/vectors.h"

namespace {

using namespace signals;
using testing::ElementsAre;

TEST(CarFraming, TablesHaveTheirKnownValues)
{
    EXPECT_EQ(Zelvo_srecar_common_addWinTab30ms_16K[256], 32760);
    EXPECT_EQ(Zelvo_srecar_common_addWinTab30ms_16K[511], 1);
    EXPECT_NEAR(testfilter1[1], 0.000646333385, 1e-9);
    EXPECT_NEAR(testfilter1[511], 0.000318178587, 1e-9);
    EXPECT_NEAR(Zelvo_srecar_common_delWinTab30ms_float_16k[2], 0.0087263966, 1e-9);
    const auto& gains = Zelvo_srecar_common_gainTab;
    // The index is the gain plus 20, in Q10: -20 dB is 102 (1024 / 10, cut off), 0 dB is 1024, 20
    // dB is 10240 and 30 dB is 32381.
    EXPECT_THAT((std::array{gains[0], gains[20], gains[40], gains[50]}), ElementsAre(102, 1024, 10240, 32381));
}

TEST(CarFraming, GainScalesTheSpectrumWithinItsTable)
{
    const auto bin_db = [](int16_t gain_db) {
        TestCar car;
        const TestCar::Samples samples = to_int16(tone(16000, 0.01, 1000, -20));
        const int16_t* const mics[] = {samples.data()};
        std::vector<float> scratch(7264 / sizeof(float));
        AudioSrecarVoipCommonPreProc(car.common.get(), scratch.data(), mics, 1, gain_db, nullptr);
        return level_db(std::span(car.common->channels[0].spectrum));
    };
    // Measuring against 0 dB cancels the tone's and the window's own level. It also compares the
    // table's multiplication with the plain shift used at 0 dB. The last two pairs show the clamp.
    for (const auto& [asked, got] : {std::pair(6, 6), {-20, -20}, {30, 30}, {99, 30}, {-99, -20}}) {
        EXPECT_NEAR(bin_db(static_cast<int16_t>(asked)) - bin_db(0), got, 0.05);
    }
}

TEST(CarFraming, TransformsComeBackAndRefuseOtherLengths)
{
    TestCar car;
    for (const int n : {256, 512, 1024}) {
        const Signal in = noise(n + 2, 1, 1, -20);
        Signal spectrum(in.size()), back(in.size()), work(2 * n + 24);
        ASSERT_EQ(AudioCommonFftProFloat(n, in.data(), spectrum.data(), 3, car.common.get(), work.data()), 0);
        ASSERT_EQ(CarCommonIfftPro(spectrum.data(), back.data(), n, car.common.get(), work.data()), 0);
        for (int i = 0; i < n; ++i) {
            // A shift of 3 divides the input by 8, and the inverse adds no scale of its own.
            ASSERT_NEAR(back[i], in[i] / 8, 0.01);
        }
    }
    // The null pointers show that an unknown length is refused before any buffer is touched.
    EXPECT_EQ(AudioCommonFftProFloat(128, nullptr, nullptr, 0, car.common.get(), nullptr), kCarAecUnknownFftLength);
    EXPECT_EQ(CarCommonIfftPro(nullptr, nullptr, 2048, car.common.get(), nullptr), kCarAecUnknownFftLength);
}

TEST(CarFraming, JudgesHoldTheirYes)
{
    TestCar car;
    SreCarAecCommon* const common = car.common.get();
    float spectrum[514] = {};
    for (int k = 0; k <= 256; ++k) {
        spectrum[2 * k] = 10000;
    }
    std::vector<int32_t> verdicts = {AudioSrecarCommonFrqEchojudge(common, spectrum)};
    EXPECT_NEAR(common->farEndLevelDb, -35.44, 0.01);
    std::ranges::fill(spectrum, 0.0f);
    for (int frame = 0; frame < 6; ++frame) {
        verdicts.push_back(AudioSrecarCommonFrqEchojudge(common, spectrum));
    }
    // One loud frame and then six silent ones: the verdict holds for four silent frames before it
    // falls.
    EXPECT_THAT(verdicts, ElementsAre(1, 1, 1, 1, 1, 0, 0));
    // The last frames were all zero, whose level must not become minus infinity.
    EXPECT_TRUE(std::isfinite(common->farEndLevelDb));

    // One frame of magnitude 3000 against a threshold of 65: 120 falls by 4 % a frame and
    // 900 by 30 %, and then each count runs down.
    common->quickThresholdDb = -54;
    TestCar::Samples samples(160, 3000);
    int slow_frames = 0;
    int quick_frames = 0;
    for (int frame = 0; frame < 40; ++frame) {
        slow_frames += ZelvoSreCarAecIsEcho(common, samples.data());
        quick_frames += ZelvoSreCarAecIsEchoLessSm(common, samples.data());
        std::ranges::fill(samples, 0);
    }
    // 120 * 0.96^14 is 67.8, still above the threshold, and the next value is 65.05, just below
    // 65.4, so 15 frames count; the hold adds 9. For the quick judge 900 * 0.7^7 is 74 and the
    // next is 52: 8 frames, then 4.
    EXPECT_EQ(slow_frames, 15 + 9);
    EXPECT_EQ(quick_frames, 8 + 4);
}

TEST(CarVectors, RoundWrapAndClampAsPromised)
{
    // -15 / 2 is rounded down, not towards zero.
    EXPECT_EQ(AudioSrecarCommonMul(-3, 5, 1), -8);
    // The negative shift goes left, and the product of about 2^62 times 16 is held at the 64-bit
    // limit.
    EXPECT_EQ(AudioSrecarCommonMul(INT32_MAX, INT32_MAX, -4), INT64_MAX);
    // The low 16 bits of 0x1FFFF read as -1.
    EXPECT_EQ(AudioSrecarCommonMul16x16(0x1FFFF, 7), -7);
    EXPECT_EQ(CommonFloattoInt32(1e20f), INT32_MAX);
    EXPECT_EQ(CommonFloattoInt32(NAN), 0);
    EXPECT_EQ(AudioQelSedAlign32Num(514), 520);

    const int32_t words[] = {99, 5, 9, 9, INT32_MIN};
    int32_t largest = 0;
    // The 99 lies before the start index and is passed over; 2 is the place of the first 9 in the
    // whole array.
    EXPECT_EQ(AudioSrecarCommonMaxId32Vec(words, 1, 3, &largest), 2);
    EXPECT_EQ(largest, 9);
    // The magnitude of INT32_MIN does not fit in 32 bits, so the largest value stands for it.
    EXPECT_EQ(AudioSrecarCommonMaxAbs32Vec(words, 5), INT32_MAX);

    const int16_t samples[] = {-7, 30000, INT16_MIN};
    EXPECT_EQ(AudioSrecarCommonMaxAbs16Vec(samples, 3), INT16_MAX);
    int16_t out[3] = {};
    Zelvo_srecar_common_vecCopyVoipOut(samples, 2, out, 0);
    // Each sample is multiplied by 1.25. -8.75 becomes -8 here and -9 with a last argument of 1,
    // while 37500 wraps instead of clamping. The third place stays 0 because the count is 2.
    EXPECT_THAT(out, ElementsAre(-8, 37500 - 65536, 0));
    Zelvo_srecar_common_vecCopyVoipOut(samples, 1, out, 1);
    EXPECT_EQ(out[0], -9);
}

TEST(CarSharedRoutines, HighBandIsCutOnlyAboveAShutVoiceBand)
{
    const auto last_open_bin = [](int first_shut, int last_shut) {
        std::vector<float> gains(256, 1.0f);
        std::fill(&gains[first_shut], &gains[last_shut + 1], 0.04f);
        CarAecHighFreqProc(gains.data(), 256);
        // If no gain is 0, the search ends at 256 and the result is 255, meaning nothing was cut.
        return std::ranges::find(gains, 0.0f) - gains.begin() - 1;
    };
    EXPECT_EQ(last_open_bin(19, 76), 75);
    // Shutting bins 19 to 57 is just enough; stopping at 56 leaves the high band open. The cut
    // starts at bin 76 in both cases that trigger it.
    EXPECT_EQ(last_open_bin(19, 57), 75);
    EXPECT_EQ(last_open_bin(19, 56), 255);
}

TEST(CarVectors, CopiesAndFillsCountValuesNotBytes)
{
    const auto check = []<typename T>(void (*set)(T*, int32_t, T), void (*copy)(const T*, int32_t, T*)) {
        T from[4] = {}, to[4] = {9, 9, 9, 9};
        set(from, 2, -7);
        // A negative count must copy nothing. The next call copies three values, so the untouched
        // 9 and the 0 after two fills show that counts are in elements for each type.
        copy(from, -1, to);
        copy(from, 3, to);
        EXPECT_THAT(to, ElementsAre(-7, -7, 0, 9)) << sizeof(T);
    };
    check(AudioSrecarCommonVecSetInt8, Zelvo_srecar_common_vecCopyInt8);
    check(AudioSrecarCommonVecSetInt16, Zelvo_srecar_common_vecCopyInt16);
    check(Zelvo_srecar_common_vecSetInt32, AudioSrecarCommonVecCopyInt32toInt32);
    check(Zelvo_srecar_common_vecSetFLOAT, Zelvo_srecar_common_vecCopyFLOAT);

    const float values[] = {1, 2, 3, 4, 5};
    float out[5] = {};
    // Asking for one value copies four, so buffers for this routine need room for a full group.
    Zelvo_srecar_common_vecCopyNeonFloat(values, 1, out);
    EXPECT_THAT(out, ElementsAre(1, 2, 3, 4, 0)) << "in groups of four";
    Zelvo_srecar_common_vecMultFLOAT(values, out, 3, -0.5f);
    EXPECT_THAT(out, ElementsAre(-0.5f, -1, -1.5f, 4, 0));

    const int16_t narrow[] = {-32768, 5, 6};
    int32_t wide[3] = {};
    AudioSrecarCommonVecCopyInt16toInt32(narrow, 2, wide);
    EXPECT_THAT(wide, ElementsAre(-32768, 5, 0));
    // The low half of 0x1FFFE is -2.
    EXPECT_EQ(AudioSrecarCommonMul16x16Float(0x1FFFE, 3), -6) << "of the low halves";
}

}  // namespace

// The hands-free noise reducer's kernels and its level tracking, by worked values.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <vector>

#include "algo/common/mmhf/mmhf.h"
#include "algo/common/test_tools.h"

namespace {

using testing::ElementsAre;
using Words = std::vector<int32_t>;

TEST(MmhfKernels, Sigmoid)
{
    // The result is 1 / (1 + e^x) in Q31, so it falls as x rises: 65536 is 1.0 in Q16 and gives
    // 0.2689 * 2^31, about 577.5 million.
    const Words x = {0, 65536, -65536, 20 * 65536, -40 * 65536, 40 * 65536, 0};
    // The kernel rounds n down to an even count, so the seventh value keeps its -7.
    Words out(7, -7);
    Zelvo_MMHF_Sigmoid_HIFI(out.data(), x.data(), 7);
    EXPECT_THAT(out, ElementsAre(1073773540, 577558389, 1569947328, 4, INT32_MAX, 0, -7));
    for (int32_t v = -0x3FFFFF; v < 0x400000; v += 4099) {
        const int32_t pair[2] = {v, v};
        Zelvo_MMHF_Sigmoid_HIFI(out.data(), pair, 2);
        ASSERT_NEAR(out[0] / 2147483648.0, 1 / (1 + std::exp(v / 65536.0)), 1e-4) << v;
    }
}

TEST(MmhfKernels, Levels)
{
    int16_t db[5];
    const int64_t values[] = {1, 1 << 20, 0, -5, INT64_MAX};
    Zelvo_MMHF_10Log10_HIFI(values, 0, db, 5);
    // An octave counts 771, so 2^20 gives 20 * 771 = 15420. Zero and negative powers read 0, just
    // as a power of 1 does; 62 octaves exceed 16 bits and saturate.
    EXPECT_THAT(db, ElementsAre(0, 15420, 0, 0, 32767));
    const int64_t scaled[] = {1000, 123456789012};
    Zelvo_MMHF_10Log10_HIFI(scaled, 3, db, 2);
    EXPECT_EQ(db[0], 5371);
    EXPECT_EQ(db[1], 26095);

    // Each power is shifted before the sum: 1000 >> 8 is 3, and 256 of them make 768, not 1000.
    // The level is relative to 2^14, hence (log2(768) - 14) * 771 = -3404.
    EXPECT_EQ(Zelvo_MMHF_Power_opt(std::vector<int64_t>(256, 1000).data(), 256), -3404);
    EXPECT_EQ(Zelvo_MMHF_Power_opt(std::vector<int64_t>(512, 1 << 20).data(), 512), 4626);
    EXPECT_EQ(Zelvo_MMHF_Power_opt(std::vector<int64_t>(256).data(), 256), 0);
    EXPECT_EQ(Zelvo_MMHF_Power_opt(nullptr, 0), 0);
    Words bins(128);
    for (size_t i = 0; i < 128; ++i) {
        bins[i] = i % 2 == 0 ? 1000 : -1000;
    }
    EXPECT_EQ(Zelvo_MMHF_Power_HIFI(bins.data(), 64), 5344);
    // Two squares of INT32_MIN add up to 2^63, one more than int64_t holds, so the sum must
    // saturate and not wrap to a negative value.
    EXPECT_EQ(Zelvo_MMHF_Power_HIFI(Words(4, INT32_MIN).data(), 2),
              Zelvo_MMHF_Power_HIFI(Words(4, INT32_MAX).data(), 2));
}

TEST(MmhfKernels, LogarithmOfPowers)
{
    const Words bins = {1000, 0, 3, 4, 1, 0, 0, 0};
    Words out(8, 9);
    // The largest logarithm sets the format of all: ln(10^6) = 13.8 leaves 27 fraction bits. In
    // that format ln(25) = 3.219 is 432030542, and an empty bin counts as a power of 1, whose
    // logarithm is 0.
    EXPECT_EQ(Zelvo_MMHF_VecPowLn_Q_HIFI(out.data(), bins.data(), 0, 4), 27);
    EXPECT_THAT(out, ElementsAre(1854284624, 0, 432030542, 0, 0, 0, 0, 0));
    // A format of q = 3 takes 6 octaves, or 4.159, off each logarithm, which turns 3.219 into
    // -0.94.
    EXPECT_EQ(Zelvo_MMHF_VecPowLn_Q_HIFI(out.data(), bins.data(), 3, 3), 27);
    EXPECT_THAT(Words(out.begin(), out.begin() + 5), ElementsAre(1296088786, 0, -126165297, 0, 0));
    out.assign(8, 9);
    EXPECT_EQ(Zelvo_MMHF_VecPowLn_Q_HIFI(out.data(), bins.data(), 0, 1), 78);
    EXPECT_EQ(out, Words(8, 9));

    // More bins than any module has today.
    Words many(2 * 4096, 1000), logs(2 * 4096);
    EXPECT_EQ(Zelvo_MMHF_VecPowLn_Q_HIFI(logs.data(), many.data(), 0, 4096), 27);
    EXPECT_EQ(logs[2 * 4095], logs[0]);
}

TEST(MmhfKernels, PowersAndQuotients)
{
    const Words x = {0, 32768, -32768, 65536, 157810, INT32_MIN};
    int16_t power[6];
    Zelvo_MMHF_L_exp10_i_vec(x.data(), power, 6);
    // The sign of x is dropped and its size capped at 157810, so even INT32_MIN gives 1 and not 0.
    EXPECT_THAT(power, ElementsAre(32648, 3265, 3265, 326, 1, 1));

    const int64_t num[] = {3, 7, -1000000, 0, INT64_MAX, INT64_MIN}, den[] = {2, 0, 1000, 5, -3, 1};
    Words out(6);
    Zelvo_MMHF_L64_divide_vec(num, den, out.data(), 1, 6);
    // With q = 1 the quotients are doubled. Denominators below 1 count as 1: 7 / 0 gives 14, and
    // -3 doesn't turn the sign of INT64_MAX.
    EXPECT_THAT(out, ElementsAre(3, 14, -2000, 0, INT32_MAX, INT32_MIN));

    // Only the even words are read. The result is e^x / noise in Q(q + 15), here 2^25 / 1000 for
    // the first bin.
    const int32_t logs[] = {0, 5, 65536, 5};
    const int64_t noise[] = {1000, 0};
    Zelvo_MMHF_PrioriSNRCep_HIFI(logs, 2, 10, noise, out.data());
    EXPECT_EQ(out[0], 33552);
    EXPECT_NEAR(out[1], std::exp(1.0) * (1 << 25), 10000);
}

TEST(MmhfKernels, Transforms)
{
    for (const int32_t n : {256, 512}) {
        const Words samples = test_signal(n);
        Words x = samples;
        x.resize(n + 2);
        MMHF_Realfft(x.data(), n, 0);
        EXPECT_NEAR(x[0], std::accumulate(samples.begin(), samples.end(), 0), 64);
        // The inverse overwrites its input, so the second variant needs a copy of the spectrum
        // taken beforehand.
        Words exponent_form = x;
        MMHF_Realifft(x.data(), n, 0);
        const int shift = MMHF_Realifft_opt(exponent_form.data(), n);
        for (int32_t i = 0; i < n; ++i) {
            ASSERT_NEAR(x[i], samples[i], 4) << n << " " << i;
            // This variant leaves its last scaling to the caller: a sample is the output times
            // 2^-shift.
            ASSERT_NEAR(std::ldexp(exponent_form[i], -shift), samples[i], 4) << n << " " << i;
        }
        EXPECT_EQ(x[n], 0);
        // A format of its own on the way there, its opposite on the way back.
        x = samples;
        x.resize(n + 2);
        MMHF_Realfft(x.data(), n, 3);
        EXPECT_NEAR(x[0], 8 * std::accumulate(samples.begin(), samples.end(), 0), 512);
        MMHF_Realifft(x.data(), n, -3);
        EXPECT_NEAR(x[7], samples[7], 4);
    }
    // 1024 is above the size limit and 300 has no transform; both must leave the buffer as it was.
    for (const int32_t n : {1024, 300}) {
        Words x = test_signal(n + 2);
        MMHF_Realfft(x.data(), n, 0);
        MMHF_Realifft(x.data(), n, 0);
        EXPECT_EQ(MMHF_Realifft_opt(x.data(), n), 0);
        EXPECT_EQ(x, test_signal(n + 2));
    }
}

// A ramp over the 128 bins that the level sums up. A temporary is enough, since the tracker keeps
// no pointer to it.
struct Powers {
    explicit Powers(int64_t scale)
    {
        for (int i = 0; i < 128; ++i) {
            bins[i] = scale * (i + 1);
        }
    }
    int64_t bins[128];
};

TEST(MmhfLevels, FollowARisingVoice)
{
    MmhfLevels s{};
    s.micLevelDbQ8 = -7680;
    s.speechFrames = 1;
    s.lowerDbQ15 = s.upperDbQ15 = -2293760;
    for (int16_t k = 1; k <= 30; ++k) {
        s.frames = k;
        s.framesSinceHarmonics = k;
        Zelvo_MMHF_CalcSpecDb(&s, Powers((1000 + 37 * k) * 1000).bins);
    }
    EXPECT_EQ(s.floorDbQ15, -2129774);
    EXPECT_EQ(s.longTermDbQ15, -2142374);
    // Frames 11 to 19 set both levels to the microphone's -30 dB. From frame 20 the upper one
    // stays there, while the lower one sinks towards the quieter frame level, to -37.8 dB.
    EXPECT_EQ(s.lowerDbQ15, -1238682);
    EXPECT_EQ(s.upperDbQ15, -983040);
}

// Every count and flag that the reducer may set, in all combinations.
TEST(MmhfLevels, KeepTheirBits)
{
    uint32_t seed = 1;
    // The order of the draws decides the checksum, so a draw that is added or moved changes it.
    const auto next = [&seed](uint32_t limit) {
        seed = seed * 1664525 + 1013904223;
        return static_cast<int16_t>((seed >> 16) % limit);
    };
    MmhfLevels s{};
    Crc32 checksum;
    for (int frame = 0; frame < 4000; ++frame) {
        // The settings last 20 frames, so that a run of 16 quiet ones can complete.
        if (frame % 20 == 0) {
            s.framesSinceHarmonics = next(3) == 0 ? 0 : next(40);
            s.frames = next(3) == 0 ? 1 : next(40);
            s.jumpFrames = next(2) == 0 ? 0 : next(14);
            s.hold = next(4) == 0 ? next(3) : int16_t{0};
            s.voicing[0] = next(8) == 0 ? 1 : 0;
            s.speechFrames = next(2);
        }
        s.micLevelDbQ8 = static_cast<int16_t>(-5000 - next(12000));
        Zelvo_MMHF_CalcSpecDb(&s, Powers(int64_t{1} << next(32)).bins);
        for (const int32_t value :
             {s.floorDbQ15, s.longTermDbQ15, s.lowerDbQ15, s.upperDbQ15, int32_t{s.quiet}, int32_t{s.quietFrames}}) {
            checksum.add(value);
        }
    }
    EXPECT_EQ(checksum.value(), 19042077u);
}

TEST(MmhfLevels, StartWithTheFirstFrameAndTheMicrophone)
{
    MmhfLevels s{};
    s.frames = 1;
    s.micLevelDbQ8 = -20000;
    Zelvo_MMHF_CalcSpecDb(&s, Powers(0).bins);
    // Silence reads 0, so the frame level is (-21545 + 6 * 256) * 128 = -2561152. Smoothing still
    // runs in the first frame and may round by one.
    EXPECT_NEAR(s.longTermDbQ15, -2561152, 1);
    EXPECT_NEAR(s.floorDbQ15, -2561152, 1);
    EXPECT_EQ(s.lowerDbQ15, -20000 * 128);
    EXPECT_EQ(s.upperDbQ15, -20000 * 128);
}

TEST(MmhfLevels, QuietFlagNeedsSixteenFrames)
{
    MmhfLevels s{};
    s.micLevelDbQ8 = -25600;  // 100 dB below full scale
    for (s.frames = 1; s.frames <= 15; ++s.frames) {
        Zelvo_MMHF_CalcSpecDb(&s, Powers(1000000).bins);
    }
    EXPECT_EQ(s.quiet, 0);
    // The sixteenth quiet frame sets the flag, and the count is put back to 15.
    Zelvo_MMHF_CalcSpecDb(&s, Powers(1000000).bins);
    EXPECT_EQ(s.quiet, 1);
    EXPECT_EQ(s.quietFrames, 15);

    const int32_t floor = s.floorDbQ15, long_term = s.longTermDbQ15;
    s.hold = 2;  // holds the levels and goes on counting
    Zelvo_MMHF_CalcSpecDb(&s, Powers(5000000).bins);
    EXPECT_EQ(s.floorDbQ15, floor);
    EXPECT_EQ(s.longTermDbQ15, long_term);
    EXPECT_EQ(s.quiet, 1);
    s.hold = 0;
    s.oldestVoicing = 3;
    s.voicing[3] = 1;
    // A voiced entry at the oldest position clears the count and the flag at once, however quiet
    // the microphone is.
    Zelvo_MMHF_CalcSpecDb(&s, Powers(1000000).bins);
    EXPECT_EQ(s.quiet, 0);
    EXPECT_EQ(s.quietFrames, 0);
}

}  // namespace

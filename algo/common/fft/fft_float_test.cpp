// The float FFTs against the plain sum in double precision, and against their own
// bits, which are the same on every processor.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <cstring>
#include <numbers>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/common/test_tools.h"

namespace {

using Bins = std::vector<std::complex<double>>;

// Only the inverse test uses this, to scale its tolerance: 1e-6 * 10005 lets a sample be off by
// about 0.01.
constexpr float kPeak = 10005;

// The tests rely on equal counts giving equal samples: one of them calls this again to check that
// a kernel left its input alone.
std::vector<float> signal(int count)
{
    const std::vector<int32_t> x = test_signal(count);
    return {x.begin(), x.end()};
}

// sum of x[j] exp(sign * 2 pi i j k / n)
Bins plain_dft(const Bins& x, int sign)
{
    const size_t n = x.size();
    Bins bins(n);
    for (size_t k = 0; k < n; ++k) {
        for (size_t j = 0; j < n; ++j) {
            // Reducing j * k modulo n drops whole turns, which don't change the factor, and keeps
            // the angle small enough to stay accurate in double. With n = 256 and j = k = 255, the
            // product 65025 becomes 1.
            bins[k] += x[j] * std::polar(1.0, sign * 2 * std::numbers::pi * static_cast<double>(j * k % n) / n);
        }
    }
    return bins;
}

// The largest distance between both, as a part of the largest value.
double distance(const Bins& expected, const float* got, size_t count)
{
    // Errors are measured against the largest bin, not each against its own, so a bin that should
    // be almost zero can't fail on rounding noise. If every expected bin were 0, the quotient
    // would be NaN or infinite and EXPECT_LT would fail.
    double worst = 0, largest = 0;
    for (size_t k = 0; k < count; ++k) {
        worst = std::max(worst, std::abs(expected[k] - std::complex<double>(got[2 * k], got[2 * k + 1])));
        largest = std::max(largest, std::abs(expected[k]));
    }
    return worst / largest;
}

// Works on the bit pattern of each float, so a difference in the last place, or between 0 and -0,
// changes the sum, while a comparison with == would miss the latter.
uint32_t checksum(const float* data, int count)
{
    Crc32 crc;
    for (int i = 0; i < count; ++i) {
        crc.add(std::bit_cast<int32_t>(data[i]));
    }
    return crc.value();
}

// Keeps a configuration together with the buffer its table pointers lead into. A copy of this
// struct would still point into the buffer of the original, so each test builds its own.
struct RealFft {
    // The size is in bytes. For n = 512 the tables are 512 + 256 floats, or 3072 bytes, which is 6
    // * n; the other 128 leave room for the odd start and for moving up to a 64-byte boundary.
    explicit RealFft(uint32_t n) : tables(6 * n + 128)
    {
        AudioVqeVoiceFloatFftInitFloat32(n, &cfg, tables.data() + 1);  // misaligned on purpose
    }

    std::vector<char> tables;
    AudioVqeVoiceFloatFftCfg cfg;
};

class RealFftOf : public testing::TestWithParam<int> {};
// Half of each length is the size of a complex kernel, 128 to 1024 points, because the real
// transform treats its samples as pairs.
INSTANTIATE_TEST_SUITE_P(, RealFftOf, testing::Values(256, 512, 1024, 2048));

TEST_P(RealFftOf, AgreesWithThePlainSum)
{
    const int n = GetParam();
    RealFft fft(n);
    const std::vector<float> x = signal(n);
    // A spectrum has n / 2 + 1 bins of two floats, two more than there are samples: 258 floats for
    // n = 256.
    std::vector<float> in = x, out(n + 2);
    AudioVqeVoiceFloatFftR2cFloat32Neon(out.data(), in.data(), &fft.cfg, nullptr);
    EXPECT_LT(distance(plain_dft(Bins(x.begin(), x.end()), -1), out.data(), n / 2 + 1), 3e-6);
    EXPECT_EQ(in, x);
    // For real samples bins 0 and n / 2 are real, and their imaginary parts must be exactly 0, not
    // just small.
    EXPECT_EQ(out[1], 0);
    EXPECT_EQ(out[n + 1], 0);

    // In place, the buffer must have room for the two extra floats before the call. The samples
    // stay in front, and the result must equal the one from separate buffers.
    in.resize(n + 2);
    AudioVqeVoiceFloatFftR2cFloat32Neon(in.data(), in.data(), &fft.cfg, nullptr);
    EXPECT_EQ(in, out);
}

TEST_P(RealFftOf, InverseReturnsTheSamplesTimesN)
{
    const int n = GetParam();
    RealFft fft(n);
    const std::vector<float> x = signal(n);
    std::vector<float> bins(n + 2), out(n), work(n + 16);
    AudioVqeVoiceFloatFftR2cFloat32Neon(bins.data(), x.data(), &fft.cfg, work.data());
    // These large values would spoil the samples far beyond the tolerance if the inverse read
    // them.
    bins[1] = 1e6F;  // the outer bins have no imaginary part
    bins[n + 1] = -1e6F;
    const std::vector<float> kept = bins;
    CarAudioVqeVoiceFloatFftC2rFloat32Neon(out.data(), bins.data(), &fft.cfg, work.data());
    EXPECT_EQ(bins, kept);
    for (int i = 0; i < n; ++i) {
        // Neither direction scales, so a round trip multiplies by n and the division belongs to
        // the caller.
        ASSERT_NEAR(out[i] / static_cast<float>(n), x[i], 1e-6F * kPeak) << i;
    }

    // In place, the n samples replace n + 2 floats of spectrum. The last two aren't samples and
    // are cut off before the comparison.
    CarAudioVqeVoiceFloatFftC2rFloat32Neon(bins.data(), bins.data(), &fft.cfg, work.data());
    bins.resize(n);
    EXPECT_EQ(bins, out);
}

TEST(RealFft, IsAComplexTransformOfThePairsAndASplit)
{
    RealFft fft(256);
    const std::vector<float> x = signal(256);
    std::vector<float> bins(258), expected(258), scratch(258);
    AudioVqeVoiceFloatFftR2cFloat32Neon(expected.data(), x.data(), &fft.cfg, nullptr);
    // The kernel reads the 256 real samples as 128 complex ones, x[2j] + i x[2j + 1]. The split
    // then separates the spectra of even and odd samples and joins them into 129 bins.
    OpenfftC2cLen128Kernel1dForwardFloat32(bins.data(), x.data(), R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32.data(),
                                           scratch.data());
    OpenfftR2cSplit1dFloat32(bins.data(), bins.data(), fft.cfg.super_twiddles, 128);
    EXPECT_EQ(bins, expected);

    std::vector<float> pairs(256), out(256), samples(256), work(256 + 16);
    CarAudioVqeVoiceFloatFftC2rFloat32Neon(samples.data(), bins.data(), &fft.cfg, work.data());
    // The way back runs in the opposite order: first the bins are merged into 128 pairs, then the
    // backward kernel turns these into samples. Both directions use the same super twiddles.
    OpenfftC2rSplit1dFloat32(pairs.data(), bins.data(), fft.cfg.super_twiddles, 128);
    OpenfftC2cLen128Kernel1dBackwardFloat32(out.data(), pairs.data(), R16X8_LEN_128_BACKWARD_TWIDDLES_FLOAT32.data(),
                                            scratch.data());
    EXPECT_EQ(out, samples);
}

TEST(RealFft, HasTheSameBitsOnEveryProcessor)
{
    // The sums pin the exact arithmetic, so reordering operations or replacing a fused
    // multiply-add by two roundings can change them even where the accuracy tests still pass.
    const struct {
        int n;
        uint32_t forward, inverse;
    } cases[] = {{256, 0xE4BE508C, 0xFB29C331},
                 {512, 0x34D49AAB, 0x6D8B737C},
                 {1024, 0x4F761614, 0xD79E5534},
                 {2048, 0x071FCE36, 0x13A853C9}};
    for (const auto& [n, forward, inverse] : cases) {
        RealFft fft(n);
        std::vector<float> data = signal(n), work(n + 16);
        data.resize(n + 2);
        AudioVqeVoiceFloatFftR2cFloat32Neon(data.data(), data.data(), &fft.cfg, work.data());
        EXPECT_EQ(checksum(data.data(), n + 2), forward) << n;
        // The inverse starts from the forward result, so a wrong forward transform usually upsets
        // both sums. Only n floats are summed here, since the last two hold no samples.
        CarAudioVqeVoiceFloatFftC2rFloat32Neon(data.data(), data.data(), &fft.cfg, work.data());
        EXPECT_EQ(checksum(data.data(), n), inverse) << n;
    }
}

TEST(RealFft, KeepsItsTablesInTheCallersBuffer)
{
    RealFft fft(512);
    const char* end = fft.tables.data() + fft.tables.size();
    // The buffer was handed over one byte past its start, so the alignment must come from the
    // initialisation itself.
    EXPECT_EQ(reinterpret_cast<uintptr_t>(fft.cfg.twiddles) % 64, 0U);
    EXPECT_EQ(fft.cfg.super_twiddles, fft.cfg.twiddles + 512);
    EXPECT_LE(reinterpret_cast<const char*>(fft.cfg.super_twiddles + 256), end);
    // The angles are formed in single precision, so the last cosine isn't 0.
    const auto bits = [&](int i) { return std::bit_cast<uint32_t>(fft.cfg.super_twiddles[i]); };
    EXPECT_EQ(bits(0), 0x3F7FFB11U);
    EXPECT_EQ(bits(1), 0xBC490E90U);
    EXPECT_EQ(bits(254), 0xB33BBD2EU);
    EXPECT_EQ(bits(255), 0xBF800000U);
}

TEST(RealFft, RefusesOtherLengths)
{
    // The list has lengths below and above the supported range, and odd ones within and beyond it.
    for (const uint32_t n : {0U, 128U, 513U, 4096U, 65535U}) {
        std::vector<char> tables(256, 'x');
        // Left uninitialised on purpose of the check below: the refusal itself must write n = 0,
        // which then makes both transforms return without touching their data.
        AudioVqeVoiceFloatFftCfg cfg;
        AudioVqeVoiceFloatFftInitFloat32(n, &cfg, tables.data());
        EXPECT_EQ(cfg.n, 0U);
        EXPECT_EQ(tables, std::vector<char>(256, 'x'));
        float data[4] = {1, 2, 3, 4}, work[32];
        AudioVqeVoiceFloatFftR2cFloat32Neon(data, data, &cfg, work);
        CarAudioVqeVoiceFloatFftC2rFloat32Neon(data, data, &cfg, work);
        EXPECT_THAT(data, testing::ElementsAre(1, 2, 3, 4));
    }
}

TEST(ComplexFft, AgreesWithThePlainSum)
{
    const struct {
        int points;
        decltype(OpenfftC2cLen128Kernel1dForwardFloat32)* kernel;
        const float* twiddles;
        int sign;
    } cases[] = {{128, OpenfftC2cLen128Kernel1dForwardFloat32, R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32.data(), -1},
                 {128, OpenfftC2cLen128Kernel1dBackwardFloat32, R16X8_LEN_128_BACKWARD_TWIDDLES_FLOAT32.data(), 1},
                 {256, OpenfftC2cLen256Kernel1dForwardFloat32, RADIX16_LEN256_FORWARD_TWIDDLES_FLOAT32.data(), -1},
                 {256, OpenfftC2cLen256Kernel1dBackwardFloat32, RADIX16_LEN256_BACKWARD_TWIDDLES_FLOAT32.data(), 1},
                 {512, OpenfftC2cLen512Kernel1dForwardFloat32, RADIX8_LEN512_FORWARD_TWIDDLES_FLOAT32.data(), -1},
                 {512, OpenfftC2cLen512Kernel1dBackwardFloat32, RADIX8_LEN512_BACKWARD_TWIDDLES_FLOAT32.data(), 1},
                 {1024, OpenfftC2cLen1024Kernel1dForwardFloat32, RADIX8_LEN1024_FORWARD_TWIDDLES_FLOAT32.data(), -1},
                 {1024, OpenfftC2cLen1024Kernel1dBackwardFloat32, RADIX8_LEN1024_BACKWARD_TWIDDLES_FLOAT32.data(), 1}};
    for (const auto& c : cases) {
        const std::vector<float> x = signal(2 * c.points);
        Bins values(c.points);
        for (int i = 0; i < c.points; ++i) {
            values[i] = {x[2 * i], x[2 * i + 1]};
        }
        std::vector<float> out(x.size()), scratch(x.size());
        c.kernel(out.data(), x.data(), c.twiddles, scratch.data());
        EXPECT_LT(distance(plain_dft(values, c.sign), out.data(), c.points), 1e-6) << c.points << " " << c.sign;
        EXPECT_EQ(x, signal(2 * c.points));
        // With two factors, 16 * 8 or 16 * 16, the first stage may write straight to the output
        // and the second work there in place. The three-stage lengths need a scratch apart from
        // the output, so they aren't tried this way.
        if (c.points <= 256) {
            std::vector<float> in_out(x.size());
            c.kernel(in_out.data(), x.data(), c.twiddles, in_out.data());
            EXPECT_EQ(in_out, out);
        }
    }
}

// Callers may run a stage in pieces of four butterflies, and keep its rows apart.
TEST(ComplexFft, StagesMakeTheTransform)
{
    const struct {
        int radix;  // of the second stage
        decltype(OpenfftR8OtherStagesKernelComputeFloat32)* second_stage;
        decltype(OpenfftC2cLen128Kernel1dForwardFloat32)* kernel;
        const float* twiddles;
        // Here 0 is forward and 1 backward, unlike the sign of the exponent in the other tables.
        int direction;
    } cases[] = {{8, OpenfftR8OtherStagesKernelComputeFloat32, OpenfftC2cLen128Kernel1dForwardFloat32,
                  R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32.data(), 0},
                 {8, OpenfftR8OtherStagesKernelComputeFloat32, OpenfftC2cLen128Kernel1dBackwardFloat32,
                  R16X8_LEN_128_BACKWARD_TWIDDLES_FLOAT32.data(), 1},
                 {16, OpenfftR16OtherStageKernelComputeFloat32, OpenfftC2cLen256Kernel1dForwardFloat32,
                  RADIX16_LEN256_FORWARD_TWIDDLES_FLOAT32.data(), 0},
                 {16, OpenfftR16OtherStageKernelComputeFloat32, OpenfftC2cLen256Kernel1dBackwardFloat32,
                  RADIX16_LEN256_BACKWARD_TWIDDLES_FLOAT32.data(), 1}};
    for (const auto& c : cases) {
        const std::vector<float> x = signal(32 * c.radix);
        // Each row has 16 complex values, 32 floats, but `rows` places them 40 floats apart to
        // test an input stride that differs from the output stride.
        std::vector<float> whole(x.size()), scratch(x.size()), rows(40 * c.radix), out(x.size());
        c.kernel(whole.data(), x.data(), c.twiddles, scratch.data());
        // Butterfly j starts at sample j, takes every c.radix-th value and fills row j with 16
        // bins. For radix 8 the two calls cover j = 0 to 3 and 4 to 7.
        for (int j = 0; j < c.radix; j += 4) {
            OpenfftR16FirstStageKernelComputeFloat32(&scratch[32 * j], &x[2 * j], c.radix, 4, nullptr, nullptr, nullptr,
                                                     c.direction);
        }
        for (int j = 0; j < c.radix; ++j) {
            std::copy_n(&scratch[32 * j], 32, &rows[40 * j]);
        }
        // The 16 butterflies run as 12 and 4. Output, rows and twiddles must all advance by the
        // same complex offset, hence 2 * begin floats; the strides 20 and 16 count complex values
        // and stay the same for both pieces.
        for (const auto& [begin, count] : {std::pair{0, 12}, std::pair{12, 4}}) {
            c.second_stage(&out[2 * begin], &rows[2 * begin], c.twiddles + 2 * begin, 20, 16, count, nullptr, nullptr,
                           nullptr, c.direction);
        }
        EXPECT_EQ(out, whole) << c.radix << " " << c.direction;
    }
}

TEST(ComplexFft, ButterfliesAreSmallTransforms)
{
    // Enough for 16 complex points; the radix 8 kernels use the first half.
    const std::vector<float> x = signal(32);
    const struct {
        int points;
        decltype(OpenfftR8KernelForwardFloat32)* kernel;
        int sign;
    } cases[] = {{8, OpenfftR8KernelForwardFloat32, -1},
                 {8, OpenfftR8KernelBackwardFloat32, 1},
                 {16, OpenfftR16KernelForwardFloat32, -1},
                 {16, OpenfftR16KernelBackwardFloat32, 1}};
    for (const auto& c : cases) {
        Bins values(c.points);
        for (int i = 0; i < c.points; ++i) {
            values[i] = {x[2 * i], x[2 * i + 1]};
        }
        float out[32];
        c.kernel(out, x.data());
        EXPECT_LT(distance(plain_dft(values, c.sign), out, c.points), 1e-6) << c.points << " " << c.sign;
    }
}

TEST(ComplexFft, GeneratesTheTwiddlesOfAnyPlan)
{
    // The plan 16 * 8 in the form of a factor list: radix, multiplier, stride.
    const uint32_t plan[12] = {2, 0, 0, 0, 16, 0, 0, 0, 8, static_cast<uint32_t>(-1), 16, 0};
    // Only the second factor needs twiddles: 7 for each of the 16 bins, two floats each, gives
    // 224.
    float table[224];
    // The return value is the end of what was written, so it also shows how many floats the plan
    // needed.
    EXPECT_EQ(OpenfftGenerateTwiddlesFloat32(table, plan, 128), table + 224);
    for (int i = 0; i < 224; ++i) {
        EXPECT_NEAR(table[i], R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32[i], 1e-6F) << i;
    }
    const uint32_t empty[4] = {};
    // Without factors nothing is written and the end is the start.
    EXPECT_EQ(OpenfftGenerateTwiddlesFloat32(table, empty, 128), table);
}

}  // namespace

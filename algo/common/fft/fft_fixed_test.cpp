// The fixed-point FFTs bit by bit, and what their block exponents mean.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/common/fft/fft_fixed_lanes.h"
#include "algo/common/test_tools.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

using Words = std::vector<int32_t>;

// One number stands for all words in their order. A mismatch tells that some bit changed, but not
// which.
uint32_t checksum(const Words& words)
{
    Crc32 crc;
    crc.add(words);
    return crc.value();
}

// `exponent` is expected from both directions; `forward` is the checksum of the bins and `inverse`
// that of the samples made from them.
struct Case {
    int32_t n, exponent;
    uint32_t forward, inverse;
};

// The samples come by value because the inverse writes its result over them. n samples give n / 2
// + 1 complex bins, hence n + 2 words.
void expect_bits(const Case& c, Words samples)
{
    Words bins(c.n + 2);
    EXPECT_EQ(AudioFftReal32x16(bins.data(), samples.data(), c.n), c.exponent);
    EXPECT_EQ(checksum(bins), c.forward) << c.n;
    EXPECT_EQ(AudioIfftReal32x16(samples.data(), bins.data(), c.n), c.exponent);
    EXPECT_EQ(checksum(samples), c.inverse) << c.n;
    // This reads the input of the inverse after the call: the real part of the last bin must be
    // left at 0.
    EXPECT_EQ(bins[c.n], 0);
}

TEST(FixedFft, KeepsItsBits)
{
    // The exponent is the base-2 logarithm of the length, 7 for 128 up to 10 for 1024, whatever
    // the samples are.
    for (const Case& c : {Case{128, 7, 0x8A4EDC9F, 0xC6313BBC}, Case{256, 8, 0xDB1762CA, 0x15FBFD6B},
                          Case{512, 9, 0x8C91B9F9, 0x9FD8B33D}, Case{1024, 10, 0x8A334BDB, 0x30AD9F1A}}) {
        expect_bits(c, test_signal(c.n, 1000));
    }
}

// Samples and bins that use all 32 bits: the way back has to clamp.
TEST(FixedFft, ClampsFullScale)
{
    // Only the first pair names its type; the braces behind it take the type deduced from that
    // one.
    for (const auto& [n, expected] :
         {std::pair{128, 2978667525U}, {256, 4010323052U}, {512, 3327456752U}, {1024, 4053812990U}}) {
        Words bins(n + 2), samples(n);
        // The loop also fills the imaginary parts of the first and the last bin, which are zero in
        // the spectrum of real samples, so the checksums cover how the inverse treats them.
        for (int32_t i = 0; i < n + 2; ++i) {
            bins[i] = spread32(i) < 0 ? INT32_MIN : INT32_MAX;
        }
        AudioIfftReal32x16(samples.data(), bins.data(), n);
        EXPECT_EQ(checksum(samples), expected) << n;
    }
}

// Each processor has its own way to these; the definition is in 64 bits, one lane after the other.
TEST(FixedFft, LanesRoundAndClampLikeWholeProducts)
{
    using Lanes = fft::IntWide;
    // A generator made without a seed starts from the standard's fixed one, so a failing round
    // comes back on the next run.
    std::mt19937 random;
    const auto any_value = [&] {
        // The ends test the clamps; -1 and 0x7FFF have all of their lower 15 bits set, the part
        // that some processors multiply apart.
        constexpr int32_t kEnds[] = {INT32_MIN, INT32_MAX, -1, 0x7FFF};
        const uint32_t choice = random();
        // One draw in four takes an end, and the others are shifted right by 0 to 30 bits, so that
        // small values turn up as often as large ones. A choice of 8 picks kEnds[2], which is -1;
        // a choice of 5 shifts a fresh value by 1.
        return choice % 4 == 0 ? kEnds[choice / 4 % 4] : static_cast<int32_t>(random()) >> choice / 4 % 31;
    };
    const auto any_lanes = [](auto value) {
        Lanes lanes;
        for (int i = 0; i < fft::kLanes<Lanes>; ++i) {
            lanes[i] = value();
        }
        return lanes;
    };
    // Halves go up, also below zero: a product of 0x4000 becomes 1 and one of -0x4000 becomes 0.
    // The sums stay near 2^47, far inside 64 bits, so only the final step clamps.
    const auto rounded = [](int64_t product_q15) { return fix::sat32((product_q15 + 0x4000) >> 15); };
    for (int round = 0; round < 20000; ++round) {
        const fft::Complex<Lanes> z = {any_lanes(any_value), any_lanes(any_value)};
        // The mask keeps c and s within 0 to 32767, as turn_clamped demands.
        const Lanes c = any_lanes([&] { return any_value() & 0x7FFF; });
        const Lanes s = any_lanes([&] { return any_value() & 0x7FFF; });
        const Lanes sum = fft::add_clamped(z.re, z.im), difference = fft::subtract_clamped(z.re, z.im);
        const fft::Complex<Lanes> any_turned = turn_clamped(z, c, s);
        // turn needs a result that fits. After the shift by 2 both parts are at most 2^29 in size,
        // so a rotated part stays within 2^30. -c - 1 runs from -1 to -32768 and so covers the
        // negative factors, down to the lowest.
        const fft::Complex<Lanes> small = {z.re >> 2, z.im >> 2}, turned = turn(small, -c - 1, s);
        for (int i = 0; i < fft::kLanes<Lanes>; ++i) {
            const int64_t re = z.re[i], im = z.im[i], small_re = small.re[i], small_im = small.im[i];
            ASSERT_EQ(sum[i], fix::sat32(re + im));
            ASSERT_EQ(difference[i], fix::sat32(re - im));
            ASSERT_EQ(any_turned.re[i], rounded(re * c[i] - im * s[i])) << re << " " << im;
            ASSERT_EQ(any_turned.im[i], rounded(re * s[i] + im * c[i])) << re << " " << im;
            ASSERT_EQ(turned.re[i], rounded(small_re * (-c[i] - 1) - small_im * s[i])) << re << " " << im;
            ASSERT_EQ(turned.im[i], rounded(small_re * s[i] + small_im * (-c[i] - 1))) << re << " " << im;
        }
    }
}

// The sum n * 2^20 is scaled down by 2^exponent, which is n, and gives 2^20 again. The other bins
// must be exactly 0, with no rounding left over.
TEST(FixedFft, ConstantGivesOnlyTheFirstBin)
{
    for (const int32_t n : {128, 256, 512, 1024}) {
        Words samples(n, 1 << 20), bins(n + 2);
        AudioFftReal32x16(bins.data(), samples.data(), n);
        EXPECT_EQ(bins[0], 1 << 20);
        bins[0] = 0;
        EXPECT_THAT(bins, Each(0));
    }
}

TEST(FixedFft, RefusesSmallerSizesAndCutsLargerOnes)
{
    // 300 and 1023 are refused, not cut to the next smaller size; cutting starts above 1024. The
    // buffers hold three words, and must come back unchanged.
    for (const int32_t n : {-1, 0, 64, 300, 1023}) {
        Words in = {1, 2, 3}, out = {4, 5, 6};
        EXPECT_EQ(AudioFftReal32x16(out.data(), in.data(), n), 0);
        EXPECT_EQ(AudioIfftReal32x16(out.data(), in.data(), n), 0);
        EXPECT_THAT(in, ElementsAre(1, 2, 3));
        EXPECT_THAT(out, ElementsAre(4, 5, 6));
    }
    Words silence(3), untouched(3, 7);  // the search for a loud value must not run on behind a length below 0
    EXPECT_EQ(AudioCommonIfft(-5, silence.data(), untouched.data(), nullptr), 0);
    EXPECT_THAT(untouched, Each(7));
    // A length of 2048 with room for 1024 samples and their bins: the exponent and checksum must
    // be those of the 1024-point case.
    Words in = test_signal(1024, 1000), out(1026);
    EXPECT_EQ(AudioFftReal32x16(out.data(), in.data(), 2048), 10);
    EXPECT_EQ(checksum(out), 0x8A334BDBU);
}

TEST(FixedFft, BlockExponentsKeepTheScale)
{
    // Without a work area the transform uses its input as one. That is why the samples must
    // survive exactly when `with_work` is true.
    for (const bool with_work : {true, false}) {
        Words samples = test_signal(256), bins(258), work(258), back(256);
        const int32_t exponent = AudioCommonFftPro(samples.data(), bins.data(), 256, with_work ? work.data() : nullptr);
        EXPECT_EQ(exponent, 9);
        EXPECT_EQ(checksum(bins), 0x40DBED82U);
        EXPECT_EQ(samples == test_signal(256), with_work);
        // The copy is taken before the inverse, which may overwrite its bins when it has no work
        // area; the last call needs them as they were.
        Words same_bins = bins;
        EXPECT_EQ(AudioCommonIfftPro(bins.data(), back.data(), 256, exponent, with_work ? work.data() : nullptr), 4);
        EXPECT_THAT(std::vector(back.begin(), back.begin() + 3), ElementsAre(-320131, -66749, 186655));  // times 32
        EXPECT_EQ(checksum(back), 0x9A6A033AU);
        EXPECT_EQ(AudioCommonIfft(256, same_bins.data(), back.data(), work.data()), 1);
    }
    // The output starts as ones, so the zeros prove that silence is written out and not skipped.
    // The inverse answers silence with 0, the same value as for a refused length.
    Words silence(258), out(258, 1);
    EXPECT_EQ(AudioCommonFft(256, silence.data(), out.data(), nullptr), -8);
    EXPECT_THAT(out, Each(0));
    EXPECT_EQ(AudioCommonIfft(256, silence.data(), out.data(), nullptr), 0);
}

TEST(FixedFft, InPlaceFormsReturnTheSamples)
{
    for (const int32_t n : {128, 256, 512, 1024}) {
        const Words samples = test_signal(n);
        // The bins need two words more than the samples, so the buffer grows after the copy. The
        // work area has room for two such spectra.
        Words buf = samples, work(2 * n + 4);
        buf.resize(n + 2);
        AudioCommonRealfft(buf.data(), n, work.data());
        const int64_t sum = std::accumulate(samples.begin(), samples.end(), int64_t{0});
        // Here the forward result isn't scaled down: the first bin is the plain sum, which is
        // added up in 64 bits. The tolerance grows with the length, from 8 at 128 to 64 at 1024.
        EXPECT_NEAR(buf[0], sum, n / 16) << n;
        AudioCommonRealIfft(buf.data(), n, work.data());
        for (int32_t i = 0; i < n; ++i) {
            // The way back takes out the factor n by itself, and the whole round trip may cost 4
            // units.
            ASSERT_NEAR(buf[i], samples[i], 4) << n << " " << i;
        }
    }
}

TEST(FixedFft, NormAndShift)
{
    EXPECT_EQ(AudioCommonFftNorm(Words{0, 0}.data(), 2), 0);
    // The result is the left shift that the largest magnitude can bear: 2^20 << 10 is 2^30. It
    // goes by magnitude, as -2^20 alone would bear 11. Zeros and INT32_MIN both give 0.
    EXPECT_EQ(AudioCommonFftNorm(Words{3, -(1 << 20)}.data(), 2), 10);
    EXPECT_EQ(AudioCommonFftNorm(Words{5, INT32_MIN}.data(), 2), 0);
    Words x = {0, 1, -1, 1 << 29, -(1 << 29)}, out(5);
    // 2^29 << 2 is 2^31, one too many, and clamps; -2^29 << 2 is INT32_MIN and just fits.
    AudioFftVecShift32x32(out.data(), x.data(), 2, 5);
    EXPECT_THAT(out, ElementsAre(0, 4, -4, INT32_MAX, INT32_MIN));
    // C++ doesn't define shifts of 32 bits or more on these words, so counts of 40 and -40 need
    // handling of their own: left clamps all but zero, right leaves 0 or, for negative values, -1.
    AudioFftVecShift32x32(out.data(), x.data(), 40, 5);
    EXPECT_THAT(out, ElementsAre(0, INT32_MAX, INT32_MIN, INT32_MAX, INT32_MIN));
    AudioFftVecShift32x32(x.data(), x.data(), -40, 5);
    EXPECT_THAT(x, ElementsAre(0, 0, -1, 0, -1));
}

TEST(FixedFft, TablesByName)
{
    // Butterfly 0 has three factors of 1; butterfly 1 has an eighth, a quarter and three eighths
    // of a turn.
    EXPECT_THAT(G_AUDIO_COMMON_FFT_TWD_R8,
                ElementsAre(32767, 0, 32767, 0, 32767, 0, 23170, -23170, 0, -32768, -23170, -23170));
    EXPECT_THAT(G_AUDIO_COMMON_FFT_INC128, ElementsAre(2, 50, 2, 50, 2, 50, 2, -206));
    // Blocks of 64 take steps to 4, 8 and 12, then 2 * (64 - 12) - 6 = 98 to the next block. The
    // second pass has blocks of 16 with one step each, 2 * 16 - 6 = 26. Both end with the way back
    // to the start.
    std::vector<int> increments = {2, 2, 2, 98, 2, 2, 2, 98, 2, 2, 2, 98, 2, 2, 2, -414};
    increments.insert(increments.end(), 15, 26);
    increments.push_back(-486);
    EXPECT_THAT(G_AUDIO_COMMON_FFT_INC256, ElementsAreArray(increments));
    EXPECT_EQ(G_AUDIO_COMMON_RIFFT16_1024.N, 512);
    // The pointers are compared, so the plan must refer to the named table itself and not to a
    // copy.
    EXPECT_EQ(G_AUDIO_COMMON_RIFFT16_1024.stages[1], G_AUDIO_COMMON_IFFT_TWD128.data());
}

}  // namespace

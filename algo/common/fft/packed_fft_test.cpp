/*
 * Compares the transforms with sums written out from their definitions in double precision, then
 * runs the wrappers forward and back. Inputs come from signal, and the expected values from matrix
 * or from loops inside a test. expect_near then judges a whole result at once, relative to its
 * largest expected value. The transforms keep their tables in a Tables object, which starts as
 * zeros, is filled by the first call that needs it and can serve later calls.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <functional>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/common/test_tools.h"

namespace {

using testing::ElementsAre;

constexpr double kPi = 3.14159265358979323846;
// The tables are off by up to 1.7e-4 by their nature.
constexpr double kTolerance = 5e-4;

std::vector<float> signal(int32_t n)
{
    std::vector<float> x;
    for (const int32_t s : test_signal(n)) {
        x.push_back(static_cast<float>(s) / 10000.0f);
    }
    return x;
}

// sum over j of x[j]·kernel(j, k), for each k.
std::vector<double> matrix(const std::vector<float>& x, size_t outputs, const std::function<double(int, int)>& kernel)
{
    // The kernel is called as (j, k), sample first and output second. The number of outputs is
    // free of the number of samples.
    std::vector<double> y(outputs, 0.0);
    for (size_t k = 0; k < outputs; k++) {
        for (size_t j = 0; j < x.size(); j++) {
            y[k] += x[j] * kernel(static_cast<int>(j), static_cast<int>(k));
        }
    }
    return y;
}

// The bound is relative to the largest expected magnitude, not to each value, since a bin that
// should be 0 still carries rounding from the large ones. With a largest value of 20 and a
// tolerance of 5e-4, each value may be off by 0.01. Only as many values as expected holds are
// compared, so actual may be longer but not shorter.
void expect_near(const std::vector<float>& actual, const std::vector<double>& expected, double tolerance,
                 const std::string& what)
{
    double largest = 0;
    double worst = 0;
    for (size_t i = 0; i < expected.size(); i++) {
        largest = std::max(largest, std::abs(expected[i]));
        worst = std::max(worst, std::abs(actual[i] - expected[i]));
    }
    EXPECT_LE(worst, tolerance * largest) << what;
}

// The zeros in ip matter: a transform builds its tables when n > 4·ip[0], so garbage there could
// make it read tables that were not built. For n = 256 this reserves 20 integers and 322 floats,
// of which CommonRdft fills 128 floats, 64 for each table.
struct Tables {
    explicit Tables(int32_t n) : ip(static_cast<size_t>(4 + std::sqrt(n)), 0), w(static_cast<size_t>(5 * n / 4 + 2)) {}
    std::vector<int32_t> ip;
    std::vector<float> w;
};

TEST(PackedTransforms, ComplexTransformOfEverySizeAndSign)
{
    // The length counts floats, so this runs from 1 to 1024 complex points.
    for (int32_t floats = 2; floats <= 2048; floats *= 2) {
        const int32_t n = floats / 2;
        for (const int32_t sign : {1, -1}) {
            std::vector<float> a = signal(floats);
            std::vector<double> expected(a.size(), 0.0);
            for (int32_t k = 0; k < n; k++) {
                std::complex<double> sum = 0;
                for (int32_t j = 0; j < n; j++) {
                    // Taking j·k modulo n keeps the angle below one full turn, so the reference
                    // loses no precision at large indices.
                    sum += std::complex<double>(a[2 * j], a[2 * j + 1]) *
                           std::polar(1.0, sign * 2 * kPi * (j * k % n) / n);
                }
                expected[2 * k] = sum.real();
                expected[2 * k + 1] = sum.imag();
            }
            Tables tables(floats);
            CommonCdft(floats, sign, a.data(), tables.ip.data(), tables.w.data());
            expect_near(a, expected, kTolerance, std::to_string(n) + " points, sign " + std::to_string(sign));
        }
    }
}

TEST(PackedTransforms, CosineAndSineTransforms)
{
    // All six transforms of one length share these tables, so whatever one call leaves in them
    // must suit the next.
    for (int32_t n = 2; n <= 512; n *= 2) {
        const std::string size = std::to_string(n);
        const double angle = kPi / n;
        Tables tables(n);
        int32_t* ip = tables.ip.data();
        float* w = tables.w.data();
        const std::vector<float> x = signal(n);

        std::vector<float> a = x;
        // Sign -1 puts the half step on the sample index and sign 1 on the output index, which
        // makes the two matrices transposes of each other.
        CommonDdft(n, -1, a.data(), ip, w);
        expect_near(a, matrix(x, x.size(), [=](int j, int k) { return std::cos(angle * (j + 0.5) * k); }), kTolerance,
                    "cosine " + size);
        a = x;
        CommonDdft(n, 1, a.data(), ip, w);
        expect_near(a, matrix(x, x.size(), [=](int j, int k) { return std::cos(angle * j * (k + 0.5)); }), kTolerance,
                    "cosine, transposed " + size);
        // Value n of a sine transform lives in place 0.
        a = x;
        CommonDdst(n, -1, a.data(), ip, w);
        // Output 0 of a sine sum would vanish, so its place is free for output n, where the kernel
        // is sin(π·(j + 1/2)), that is +1 and −1 in turn.
        expect_near(a,
                    matrix(x, x.size(), [=](int j, int k) { return std::sin(angle * (j + 0.5) * (k == 0 ? n : k)); }),
                    kTolerance, "sine " + size);
        a = x;
        CommonDdst(n, 1, a.data(), ip, w);
        expect_near(a,
                    matrix(x, x.size(), [=](int j, int k) { return std::sin(angle * (j == 0 ? n : j) * (k + 0.5)); }),
                    kTolerance, "sine, transposed " + size);

        std::vector<float> t(static_cast<size_t>(n / 2 + 1));
        // The symmetric transform takes n + 1 values, both ends included, and each end enters with
        // full weight. It also needs t, a buffer of n/2 + 1 floats.
        const std::vector<float> both_ends = signal(n + 1);
        a = both_ends;
        CommonDfct(n, a.data(), t.data(), ip, w);
        expect_near(a, matrix(both_ends, both_ends.size(), [=](int j, int k) { return std::cos(angle * j * k); }),
                    kTolerance, "symmetric " + size);
        a = x;
        CommonDfst(n, a.data(), t.data(), ip, w);
        // The kernel is 0 for j = 0 and for k = 0, so the first sample has no influence and place
        // 0 must come out as 0.
        expect_near(a, matrix(x, x.size(), [=](int j, int k) { return std::sin(angle * j * k); }), kTolerance,
                    "antisymmetric " + size);
    }
}

TEST(PackedTransforms, SpectraOfTheWrappersAndBack)
{
    for (int32_t n = 2; n <= 2048; n *= 2) {
        const std::vector<float> x = signal(n);
        std::vector<double> expected(static_cast<size_t>(n + 2), 0.0);
        for (int32_t k = 0; k <= n / 2; k++) {
            for (int32_t j = 0; j < n; j++) {
                // Bins follow e^(−2πijk/n), hence the minus in the sine sum, although the packed
                // transform underneath sums with the other sign.
                expected[2 * k] += x[j] * std::cos(2 * kPi * (j * k % n) / n);
                expected[2 * k + 1] -= x[j] * std::sin(2 * kPi * (j * k % n) / n);
            }
        }
        // The sums leave tiny residues here, as the sine of a rounded π is not quite 0.
        expected[1] = expected[n + 1] = 0;

        std::vector<float> bins = x;
        // A spectrum needs two floats more than the samples. The 77s would show up in the bins if
        // the transform took them for samples.
        bins.resize(static_cast<size_t>(n + 2), 77.0f);
        std::vector<float> padded = bins;
        AudioVqeVoiceCommonFFTFloatQ0(static_cast<int16_t>(n), bins.data(), bins.data(), nullptr);
        expect_near(bins, expected, kTolerance, std::to_string(n));
        EXPECT_EQ(bins[1], 0.0f);
        EXPECT_EQ(bins[n + 1], 0.0f);

        std::vector<float> eighths(padded.size());
        std::vector<float> work(padded.size());
        AudioVqeVoiceCommonFFTFloat(static_cast<int16_t>(n), padded.data(), eighths.data(), 3, work.data());
        for (size_t i = 0; i < bins.size(); i++) {
            // Exact equality is fair: dividing by 2^3 changes only the exponents, and the
            // transform is linear, so both runs round alike.
            EXPECT_EQ(eighths[i] * 8.0f, bins[i]);
        }

        bins[1] = 5.0f;  // without effect
        bins[n + 1] = -5.0f;
        // Input and output may be one buffer because the spectrum is copied to work first. Only n
        // floats are written back.
        AudioVqeVoiceCommonIFFTFloat(bins.data(), bins.data(), n, work.data());
        expect_near(bins, std::vector<double>(x.begin(), x.end()), 1e-3, "back from " + std::to_string(n));
    }
}

TEST(PackedTransforms, PackedInverseReturnsHalfTheLengthTimesTheSamples)
{
    std::vector<float> a = signal(64);
    const std::vector<float> x = a;
    CommonFFT(64, a.data());
    CommonIFFT(64, a.data());
    std::vector<double> expected;
    for (const float sample : x) {
        // Neither packed direction scales its result, so the round trip multiplies by n/2 = 32.
        expected.push_back(32.0 * sample);
    }
    expect_near(a, expected, 1e-3, "64");
}

TEST(PackedTransforms, LengthsThatAreNoneLeaveTheBuffersAlone)
{
    // The three lengths fail for different reasons: no power of two, above 2048, negative.
    float a[] = {1, 2, 3};
    CommonFFT(3, a);
    CommonFFT(4096, a);
    CommonFFT(-2, a);
    EXPECT_THAT(a, ElementsAre(1, 2, 3));
}

TEST(PackedTransforms, LongerTablesServeShorterTransforms)
{
    Tables tables(256);
    std::vector<float> longer = signal(256);
    CommonRdft(256, 1, longer.data(), tables.ip.data(), tables.w.data());
    // 256 / 4 = 64 entries for each table; the call with 32 floats finds 32 ≤ 4·64 and keeps them.
    EXPECT_EQ(tables.ip[0], 64);
    EXPECT_EQ(tables.ip[1], 64);
    std::vector<float> a = signal(32);
    std::vector<float> b = a;
    CommonRdft(32, 1, a.data(), tables.ip.data(), tables.w.data());
    EXPECT_EQ(tables.ip[0], 64);
    CommonFFT(32, b.data());
    // Bit-identical results are expected, since the long turn table begins with the short one and
    // the cosine table is read at a wider stride.
    EXPECT_EQ(a, b);
}

}  // namespace

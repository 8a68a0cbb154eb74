/*
 * Pins the arithmetic of the network kernels: matrix products, activations, a dense layer, a
 * transposed convolution and the 8-bit product. Small cases carry results that can be worked out
 * by hand, while larger ones take repeatable input from signal and compare with a plain sum in
 * double precision. Some results are also held to their exact bits, so a rewrite that merely
 * reorders additions or swaps an approximation fails here. Each test builds its own buffers, and
 * nothing carries over to the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <vector>

#include "algo/common/float/float.h"
#include "algo/common/test_tools.h"

namespace {

using testing::ElementsAre;
using testing::FloatEq;

std::vector<float> signal(int32_t n, int32_t from)
{
    std::vector<float> x;
    for (int32_t i = from; i < from + n; i++) {
        // For i >= 0 the remainder lies in 0 ... 20010, so values stay within -1.0005 ... 1.0005;
        // i = 1 gives (7919 - 10005) / 10000 = -0.2086. The product must fit 32 bits, which holds
        // up to i of about 271000.
        x.push_back(static_cast<float>(7919 * i % 20011 - 10005) / 10000.0f);
    }
    return x;
}

TEST(NetworkKernels, ProductsAddToTheirOutput)
{
    float x[] = {1, 2, 3};
    float w[] = {1, 0, 0, 0, 1, 1};
    float y[] = {10, 20};
    const AudioVqeVoiceMatrix in = {x, 1, 3};
    const AudioVqeVoiceMatrix weights = {w, 2, 3};
    AudioVqeVoiceMatrix out = {y, 1, 2};
    // A transposed x is not supported, so this call must leave y alone.
    AudioVqeVoiceGemmB(1, &in, 1, &weights, &out);
    EXPECT_THAT(y, ElementsAre(10, 20));
    // The rows of w pick 1 and 2 + 3 = 5, which are added to the 10 and 20 already there.
    AudioVqeVoiceGemmB(0, &in, 1, &weights, &out);
    EXPECT_THAT(y, ElementsAre(11, 25));
    // With no columns the sums are empty, so y keeps its values instead of being cleared.
    const AudioVqeVoiceMatrix empty = {x, 1, 0};
    AudioVqeVoiceGemmNt(&empty, &weights, &out);
    EXPECT_THAT(y, ElementsAre(11, 25));
}

// Sizes with rests in every direction, strides wider than the rows.
TEST(NetworkKernels, RecordFormHonoursItsStridesAndSumsInOneOrder)
{
    constexpr int32_t kRows = 3, kInner = 61, kOutputs = 23, kStride = 64;
    const std::vector<float> a = signal(kRows * kStride, 1);
    const std::vector<float> b = signal(kOutputs * kStride, 5000);
    std::vector<float> c(kRows * kStride, 0.5f);
    AudioVqeVoiceGemmParams p = {};
    p.a = a.data();
    p.b = b.data();
    p.c = c.data();
    p.m = kRows;
    p.n = kOutputs;
    p.k = kInner;
    p.lda = p.ldb = p.ldc = kStride;
    AudioVqeVoiceMatrixMul(p);
    Crc32 checksum;
    for (int32_t i = 0; i < kRows; i++) {
        for (int32_t j = 0; j < kOutputs; j++) {
            double exact = 0.5;
            for (int32_t t = 0; t < kInner; t++) {
                exact += static_cast<double>(a[i * kStride + t]) * b[j * kStride + t];
            }
            EXPECT_NEAR(c[i * kStride + j], exact, 1e-5) << i << ", " << j;
            // The tolerance above would accept any order of summation. Float addition is not
            // associative, so the checksum over the raw bits is what fixes the order.
            checksum.add(std::bit_cast<int32_t>(c[i * kStride + j]));
        }
        // The first value behind the outputs of a row belongs to the stride's padding and must
        // survive.
        EXPECT_EQ(c[i * kStride + kOutputs], 0.5f);
    }
    EXPECT_EQ(checksum.value(), 0xCCB25DD0u);
}

TEST(NetworkKernels, Activations)
{
    const auto activate = [](int32_t kind, float x) {
        // Source and destination are the same float, so this also covers work in place. The 0.01
        // is the slope of kind 3: -3 becomes -0.03.
        AudioVqeActivation(&x, kind, 1, &x, 0.01f);
        return x;
    };
    EXPECT_EQ(std::bit_cast<uint32_t>(activate(0, -1.5f)), 0x3E3ACDC2u);
    EXPECT_EQ(std::bit_cast<uint32_t>(activate(4, 0.25f)), 0x3E7ACBF8u);
    EXPECT_GT(activate(0, -20.0f), 0.0f);
    // e^-20.5 is still representable as a float, so an exact 0 shows a cut-off between -20 and
    // -20.5.
    EXPECT_EQ(activate(0, -20.5f), 0.0f);
    EXPECT_EQ(activate(0, 25.0f), 1.0f);
    EXPECT_EQ(activate(0, 0.0f), 0.5f);
    EXPECT_EQ(activate(4, 10.5f), 1.0f);
    // The result is -0.0, which compares equal to 0, so only the sign bit can tell the two apart.
    EXPECT_TRUE(std::signbit(activate(1, -3.0f)));
    EXPECT_EQ(activate(1, -3.0f), 0.0f);
    EXPECT_EQ(activate(1, 3.0f), 3.0f);
    EXPECT_NEAR(activate(2, 0.5f), 0.46211716, 1e-7);
    EXPECT_EQ(activate(3, -3.0f), -0.03f);
    EXPECT_EQ(activate(7, -3.0f), -3.0f);
    EXPECT_EQ(activate(-1, -3.0f), -3.0f);
}

TEST(NetworkKernels, DenseLayerSwapsItsBuffers)
{
    const float weights[] = {2, 3, -1, -1};
    const float bias[] = {1, 0.5f};
    float first[] = {1, 1, 2, 0};
    float second[4] = {};
    const AudioVqeVoiceFcLayer layer = {weights, bias, 2, 2, 1};
    AudioVqeVoiceFcBuffers buffers = {first, second};
    AudioVqeVoiceGemmParams work = {};
    AudioVqeVoiceFcForward(&work, &layer, &buffers, 2, 0.01f);
    // First row: 2 + 3 + 1 = 6 and -1 - 1 + 0.5 = -1.5, which ReLU turns into 0. Second row: 4 + 0
    // + 1 = 5, and again -1.5 becomes 0.
    EXPECT_THAT(second, ElementsAre(6, 0, 5, 0));
    // After the swap the result is the next layer's input, so callers must read it through
    // buffers.input.
    EXPECT_EQ(buffers.input, second);
    EXPECT_EQ(buffers.output, first);
}

// Two input columns with stride 2, kernel 2 by 3, padding 1: three output columns.
TEST(NetworkKernels, TransposedConvolutionSkipsWhatFallsOutside)
{
    AudioVqeVoiceCol2imGeometry geometry = {};
    geometry.row_stride = geometry.row_dilation = geometry.col_dilation = 1;
    geometry.col_stride = 2;
    geometry.in_rows = 1;
    geometry.in_cols = 2;
    geometry.col_padding = 1;
    geometry.kernel_rows = 2;
    geometry.kernel_cols = 3;
    float column[] = {1, 2, 3, 4, 5, 6};
    float out[9] = {};  // one row more than there is
    float* cursor = column;
    AudioVqeVoiceCol2imInnerLoop(&cursor, &geometry, out, 0, 0);
    EXPECT_EQ(cursor, column + 6);
    // Cell (0, 0) starts at column 0 * 2 - 1 = -1, so 1 and 4 fall off the left edge.
    EXPECT_THAT(out, ElementsAre(2, 3, 0, 5, 6, 0, 0, 0, 0));
    cursor = column;
    AudioVqeVoiceCol2imInnerLoop(&cursor, &geometry, out, 1, 1);  // the second kernel row lies below
    // The cursor passes skipped values too; otherwise the next cell would read from the wrong
    // place.
    EXPECT_EQ(cursor, column + 6);
    // Cell (1, 1) starts at column 1 * 2 - 1 = 1: 1 adds to the 6, 2 lands beside it, and 3 falls
    // off the right edge.
    EXPECT_THAT(out, ElementsAre(2, 3, 0, 5, 7, 2, 0, 0, 0));
}

TEST(NetworkKernels, QuantisedProduct)
{
    int8_t q[9];
    const float pair[] = {0.5f, -1.27f};
    // The step is 1.77 / 127, about 0.01394, so 0.5 becomes 35.9 and -1.27 becomes -91.1 before
    // rounding.
    EXPECT_FLOAT_EQ(AudioVqeVoiceDataQuant2Int8(pair, q, 2), (0.5f + 1.27f) / 127.0f);
    EXPECT_EQ(q[0], 36);
    EXPECT_EQ(q[1], -91);
    const float nothing[9] = {};
    // A range of zero would give a step of zero; the fallback 0.1 keeps later divisions by the
    // step finite.
    EXPECT_EQ(AudioVqeVoiceDataQuant2Int8(nothing, q, 9), 0.1f);
    EXPECT_THAT(q, testing::Each(0));
    const IntX4 rounded = AudioVqeVoiceQuantGetRound(FloatX4{0.5f, -0.5f, 2.4f, -3e9f});
    EXPECT_THAT((std::vector<int32_t>{rounded[0], rounded[1], rounded[2], rounded[3]}),
                ElementsAre(1, -1, 2, INT32_MIN));

    constexpr int32_t kInner = 19, kOutputs = 9;
    const std::vector<float> a = signal(kInner, 1);
    std::vector<int8_t> weights;
    for (int32_t i = 0; i < kInner * kOutputs; i++) {
        // The cast wraps modulo 256, which spreads the weights over both signs: i = 4 gives 148,
        // stored as -108.
        weights.push_back(static_cast<int8_t>(i * 37));
    }
    std::vector<float> c(kOutputs, 1.0f);
    // One 32-bit word for each input and each output, the 4k + 4n bytes that the kernel asks for.
    std::vector<int32_t> scratch(kInner + kOutputs);
    AudioVqeVoiceGemmParams p = {};
    p.a = a.data();
    p.bq = weights.data();
    p.c = c.data();
    p.k = p.ldb = kInner;
    p.n = kOutputs;
    p.bscale = 0.01f;
    AudioVqeVoiceMatrixMulQuantization(&p, scratch.data());
    for (int32_t i = 0; i < kOutputs; i++) {
        double exact = 1.0;
        double weight_sum = 0.0;
        for (int32_t t = 0; t < kInner; t++) {
            exact += 0.01 * a[t] * weights[i * kInner + t];
            weight_sum += 0.01 * std::abs(weights[i * kInner + t]);
        }
        // These inputs span about 1.71, so the 2.0 is an upper bound for their range.
        EXPECT_NEAR(c[i], exact, weight_sum * 0.5 * 2.0 / 127) << i;  // half a step for each input
    }
}

}  // namespace

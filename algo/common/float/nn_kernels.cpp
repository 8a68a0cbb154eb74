// The layers of the small networks that run on the processor: products of a layer's
// input with weights that are stored one row for each output, activations, and a
// product in 8 bits.
//
// The sums are long, so their order decides their last digits. It is the same
// on every processor.
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>

#include "algo/common/alias.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/float.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"

namespace {

// Adds to y[0] ... y[kRows - 1] the products of x with as many rows of weights.
// Lane i of a sum gathers elements 2i and 2i + 1 of each block of eight. Several
// sums at once hide how long one addition takes.
template <int kRows>
void add_products_together(const float* x, const float* w, int32_t stride, int32_t k, float* y)
{
    const float* rows[kRows];
    for (int j = 0; j < kRows; j++) {
        // Widened before the multiplication, so that the offset of a late row cannot overflow 32
        // bits.
        rows[j] = w + ptrdiff_t{j} * stride;
    }
    FloatX4 sums[kRows] = {};
    int32_t t = 0;
    for (; t + 8 <= k; t += 8) {
        const ComplexX4 in = load_complex4(x + t);
        for (int j = 0; j < kRows; j++) {
            const ComplexX4 weights = load_complex4(rows[j] + t);
            // The even element is added before the odd one, each with a single rounding; swapping
            // the two changes last digits. With weights of 1 and x = 1 to 8, the lanes hold 3, 7,
            // 11 and 15.
            sums[j] = fma4(in.im, weights.im, fma4(in.re, weights.re, sums[j]));
        }
    }
    for (int j = 0; j < kRows; j++) {
        // The old y joins only after the lanes are summed, and the elements behind the last block
        // of eight follow one by one. For k = 10 these are elements 8 and 9.
        float sum = y[j] + sum_lanes(sums[j]);
        for (int32_t rest = t; rest < k; rest++) {
            sum = std::fma(x[rest], rows[j][rest], sum);
        }
        y[j] = sum;
    }
}

// One row alone, in blocks of four: lane i gathers elements i, i + 4, i + 8 and so on. This
// grouping differs from that of add_products_together, so the same row can end in other last
// digits here.
float added_product(const float* x, const float* w, int32_t k, float y)
{
    FloatX4 sums = {};
    int32_t t = 0;
    for (; t + 4 <= k; t += 4) {
        sums = fma4(load4(x + t), load4(w + t), sums);
    }
    float sum = y + sum_lanes(sums);
    for (; t < k; t++) {
        sum = std::fma(x[t], w[t], sum);
    }
    return sum;
}

// y[j] += x · row j of the weights, for n rows of k values.
void add_products(const float* x, const float* w, int32_t stride, int32_t k, float* y, int32_t n)
{
    // With no inputs y keeps what it holds, for instance the bias.
    if (k <= 0) {
        return;
    }
    int32_t j = 0;
    for (; j + 8 <= n; j += 8) {
        add_products_together<8>(x, w + ptrdiff_t{j} * stride, stride, k, y + j);
    }
    // Fewer than eight rows are left, so one group of four at most. For n = 15, rows 0 to 7 and 8
    // to 11 go together and 12 to 14 singly. The split decides how a row is summed, so changing it
    // changes results.
    if (j + 4 <= n) {
        add_products_together<4>(x, w + ptrdiff_t{j} * stride, stride, k, y + j);
        j += 4;
    }
    for (; j < n; j++) {
        y[j] = added_product(x, w + ptrdiff_t{j} * stride, k, y[j]);
    }
}

inline float sigmoid(float x)
{
    constexpr float kFlat = 20.0f;
    const float curve = 1.0f / (approx::exp(-x) + 1.0f);
    // Strictly beyond 20 on either side the result is exactly 0 or 1. A NaN fails both comparisons
    // and takes the curve.
    return x < -kFlat ? 0.0f : x > kFlat ? 1.0f : curve;
}

}  // namespace

extern "C" {

// Adds to row `row` of y, which must therefore hold its starting values. The number of outputs
// comes from y->cols and the length of a product from x->cols; w->rows is not read, so w needs at
// least y->cols rows.
void AudioVqeVoiceMatrixVecMultV2(int32_t row, const AudioVqeVoiceMatrix* x, const AudioVqeVoiceMatrix* w,
                                  AudioVqeVoiceMatrix* y)
{
    add_products(x->data + ptrdiff_t{row} * x->cols, w->data, w->cols, x->cols, y->data + ptrdiff_t{row} * y->cols,
                 y->cols);
}

void AudioVqeVoiceGemmNt(const AudioVqeVoiceMatrix* x, const AudioVqeVoiceMatrix* w, AudioVqeVoiceMatrix* y)
{
    for (int32_t row = 0; row < y->rows; row++) {
        AudioVqeVoiceMatrixVecMultV2(row, x, w, y);
    }
}

void AudioVqeVoiceGemmB(int32_t trans_a, const AudioVqeVoiceMatrix* x, int32_t trans_b, const AudioVqeVoiceMatrix* w,
                        AudioVqeVoiceMatrix* y)
{
    // Weights stored one row for each output are the second factor transposed, hence this pair of
    // flags. With other flags y stays as it is.
    if (trans_a == 0 && trans_b == 1) {
        AudioVqeVoiceGemmNt(x, w, y);
    }
}

void AudioVqeVoiceFcInitBias(float* dst, const float* bias, int32_t n, int32_t rows)
{
    // Gives each row of outputs its own copy of the bias, onto which the products are then added.
    for (int32_t row = 0; row < rows && n > 0; row++) {
        std::copy_n(bias, n, dst + ptrdiff_t{row} * n);
    }
}
TALKWELL_ALIAS(AudioVqeDnnCopy, AudioVqeVoiceFcInitBias);

void AudioVqDnrFloatAudioVqeVoiceMatrixVecMult(AudioVqeVoiceGemmParams p, int32_t row)
{
    // Unlike the matrix form, the distance between rows is given apart from their length, so rows
    // may be longer than the part that is used.
    add_products(p.a + ptrdiff_t{row} * p.lda, p.b, p.ldb, p.k, p.c + ptrdiff_t{row} * p.ldc, p.n);
}

void AudioVqeVoiceMatrixMul(AudioVqeVoiceGemmParams p)
{
    for (int32_t row = 0; row < p.m; row++) {
        AudioVqDnrFloatAudioVqeVoiceMatrixVecMult(p, row);
    }
}

void AudioVqeActivation(const float* src, int32_t kind, int32_t count, float* dst, float alpha)
{
    const auto apply = [=](auto function) {
        // Each element is read before its place is written, so src and dst may be the same array,
        // as in AudioVqeVoiceFcForward.
        for (int32_t i = 0; i < count; i++) {
            dst[i] = function(src[i]);
        }
    };
    const auto leaky = [](float slope) {
        return [slope](float x) {
            // The larger of x and x · slope. With slope 0.1, -2 gives -0.2 and 3 stays 3; slope 0
            // cuts negative values to zero. A NaN fails the comparison and is passed on.
            const float leak = x * slope;
            return leak > x ? leak : x;
        };
    };
    switch (kind) {
        case 0:
            return apply([](float x) { return sigmoid(x); });
        case 1:
            return apply(leaky(0.0f));
        case 2:
            return apply([](float x) { return std::tanh(x); });
        case 3:
            return apply(leaky(alpha));
        case 4:
            // 2 · sigmoid(2x) - 1 equals tanh(x), but here it goes through the approximate
            // exponential, so its digits differ from case 2. It is flat from |x| > 10, where 2x
            // passes the limit of sigmoid.
            return apply([](float x) { return std::fma(2.0f, sigmoid(2.0f * x), -1.0f); });
        default:
            AudioVqeVoiceCommonVecCopyFloattoFloat(src, count, dst);
    }
}

void AudioVqeVoiceFcForward(AudioVqeVoiceGemmParams* work, const AudioVqeVoiceFcLayer* layer,
                            AudioVqeVoiceFcBuffers* buffers, int32_t rows, float alpha)
{
    // The bias must be in place before the product, which adds to the output, and the activation
    // must come after both.
    AudioVqeVoiceFcInitBias(buffers->output, layer->bias, layer->out, rows);
    work->a = buffers->input;
    work->b = layer->weights;
    work->c = buffers->output;
    work->m = rows;
    work->rows = rows;
    work->k = layer->in;
    work->lda = layer->in;
    work->ldb = layer->in;
    work->n = layer->out;
    work->ldc = layer->out;
    AudioVqeVoiceMatrixMul(*work);
    AudioVqeActivation(buffers->output, layer->activation, rows * layer->out, buffers->output, alpha);
    // The result is now in buffers->input, ready for the next layer; a caller reads it there after
    // the last one. Both buffers change roles, so each must be large enough for the inputs and
    // outputs of the layers that use it.
    std::swap(buffers->input, buffers->output);
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

// Halves go away from zero.
int8_t rounded8(float x)
{
    return static_cast<int8_t>(fix::to_int32(x + std::copysign(0.5f, x)));
}

}  // namespace

extern "C" {

// Adds the kernel that one input position spreads over the output of a transposed
// convolution. What falls outside the output is skipped.
void AudioVqeVoiceCol2imInnerLoop(float** cursor, const AudioVqeVoiceCol2imGeometry* g, float* out, int32_t row0,
                                  int32_t col0)
{
    // For 3 input rows, stride 2, a kernel of 3, dilation 1 and padding 1 this is 4 + 2 - 2 + 1 =
    // 5 rows.
    const int32_t out_rows =
        g->row_stride * (g->in_rows - 1) + g->row_dilation * (g->kernel_rows - 1) - 2 * g->row_padding + 1;
    const int32_t out_cols =
        g->col_stride * (g->in_cols - 1) + g->col_dilation * (g->kernel_cols - 1) - 2 * g->col_padding + 1;
    for (int32_t r = 0; r < g->kernel_rows; r++) {
        const int32_t row = row0 + r * g->row_dilation;
        for (int32_t q = 0; q < g->kernel_cols; q++) {
            // col0 counts input columns and is turned into an output column here, whereas row0
            // already counts output rows. With stride 2 and padding 1, col0 = 0 starts at column
            // -1, which is skipped.
            const int32_t col = col0 * g->col_stride - g->col_padding + q * g->col_dilation;
            // The cursor moves on for skipped values too, so it ends behind the whole kernel and
            // stands ready for the next position.
            const float value = *(*cursor)++;
            if (row >= 0 && row < out_rows && col >= 0 && col < out_cols) {
                out[ptrdiff_t{row} * out_cols + col] += value;
            }
        }
    }
}

IntX4 AudioVqeVoiceQuantGetRound(FloatX4 x)
{
    // Half with the sign of x, so that truncation rounds to nearest with halves away from zero:
    // -2.5 becomes -3.
    const FloatX4 half = floats4((bits4(x) & INT32_MIN) | bits4(splat4(0.5f)));
    return truncate4(x + half);
}

// So that the whole range of x, with 0 in it, spans 127 steps.
float AudioVqeVoiceQuantGetScale(const float* x, int32_t n)
{
    constexpr float kSmallest = 0x1p-52f;
    // Starting both at 0 keeps 0 in the range. Values from -1 to 1.54 give 2.54 / 127 = 0.02, so
    // they become -50 to 77 and fit in 8 bits without a clamp.
    float high = 0.0f;
    float low = 0.0f;
    for (int32_t i = 0; i < n; i++) {
        high = std::max(high, x[i]);
        low = std::min(low, x[i]);
    }
    const float scale = (high - low) / 127.0f;
    // Silent or empty input has no range; 0.1 avoids a division by 0.
    return scale < kSmallest ? 0.1f : scale;
}

float AudioVqeVoiceDataQuant2Int8(const float* x, int8_t* q, int32_t n)
{
    const float scale = AudioVqeVoiceQuantGetScale(x, n);
    const float inverse = 1.0f / scale;
    const int32_t in_eights = n - n % 8;
    int32_t i = 0;
    for (; i < in_eights; i++) {
        q[i] = rounded8(x[i] * inverse);
    }
    // The rest divides where the eights multiply by the inverse. The quotients can differ in the
    // last bit and so tip a half the other way, which is why the loops are not one.
    for (; i < n; i++) {
        q[i] = rounded8(x[i] / scale);
    }
    return scale;
}

void AudioVqeVoiceMatrixMulInt8Neon(AudioVqeVoiceGemmParams* p)
{
    for (int32_t i = 0; i < p->n; i++) {
        const int8_t* weights = p->bq + ptrdiff_t{i} * p->ldb;
        // A product is at most 2^14 in magnitude, so 32 bits hold the sum for k below 2^17. acc is
        // overwritten, not added to.
        int32_t sum = 0;
        for (int32_t t = 0; t < p->k; t++) {
            sum += p->aq[t] * weights[t];
        }
        p->acc[i] = sum;
    }
}

void AudioVqeVoiceMatrixMulQuantization(AudioVqeVoiceGemmParams* p, void* scratch)
{
    p->aq = static_cast<int8_t*>(scratch);
    // The 8-bit input lies at the front of scratch, and the sums begin k whole int32 further on.
    // So scratch must be aligned for int32 and hold 4 · (k + n) bytes: 56 for k = 10 and n = 4.
    p->acc = static_cast<int32_t*>(scratch) + p->k;
    const float scale = AudioVqeVoiceDataQuant2Int8(p->a, p->aq, p->k);
    AudioVqeVoiceMatrixMulInt8Neon(p);
    const int32_t in_eights = p->n - p->n % 8;
    int32_t i = 0;
    for (; i < in_eights; i++) {
        p->c[i] = std::fma(scale * p->bscale, static_cast<float>(p->acc[i]), p->c[i]);
    }
    for (; i < p->n; i++) {
        // Here the sum is scaled first and bscale comes last, while the eights multiply both
        // scales beforehand. The roundings differ, so the order belongs to the result.
        p->c[i] = std::fma(scale * static_cast<float>(p->acc[i]), p->bscale, p->c[i]);
    }
}

}  // extern "C"

// The engine's activations and vector operations.
#include <algorithm>

#include "algo/chain_fixed/scene/dnn.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/mmhf/mmhf.h"

using namespace fix;

namespace {

// Beyond 10 the sigmoid is within e^-10, about 0.000045, of 0 or 1. That is some 1.5 steps of Q15,
// so the ends can be given as constants.
constexpr int32_t kSigmoidFlatFrom = 10;
constexpr int32_t kHardSigmoidSlopeQ15 = 6553;  // 0.2
constexpr int32_t kLongestHardSigmoid = 1024;

// A negative n counts as 0; without that the end would lie before the start and the loop would run
// away. `out` may be `in` itself.
template <typename Function>
void for_all(const int32_t* in, int32_t n, int32_t* out, Function function)
{
    std::transform(in, in + std::max(n, 0), out, function);
}

// The sum is in a's format: b is shifted by the difference of the two. With a in Q15 and b in Q12
// the shift is 3. A null pointer leaves `out` as it was.
template <typename Value>
void add_aligned(const int32_t* a, const Value* b, int32_t shift_left, int32_t n, int32_t* out)
{
    if (a == nullptr || b == nullptr || out == nullptr) {
        return;
    }
    for (int32_t i = 0; i < n; ++i) {
        out[i] = add32(a[i], shl32(b[i], shift_left));
    }
}

}  // namespace

extern "C" {

// x has q fraction bits and the result is Q15: 0 gives about 16384. The negated input makes up for
// the kernel's e^x, where the sigmoid has e^-x.
int32_t zelvo_dnn_sigmoid(int32_t x, int32_t q)
{
    const int32_t limit = shl32(kSigmoidFlatFrom, q);
    if (x > limit || x < -limit) {
        return x > 0 ? kMax16 : 0;
    }
    // The kernel works on pairs, and gives 1 / (1 + e^x).
    const int32_t negated_q16 = neg32(shl32(x, 16 - q));
    const int32_t pair[2] = {negated_q16, negated_q16};
    int32_t results_q31[2];
    Zelvo_MMHF_Sigmoid_HIFI(results_q31, pair, 2);
    return results_q31[0] >> 16;
}

int32_t zelvo_dnn_tanh(int32_t x, int32_t q)
{
    // 2 * sigmoid(x) - 1 is tanh(x / 2), not tanh(x). The difference is Q15, and the shift brings
    // it to q; it needs q to be 15 at most.
    return shr32(2 * zelvo_dnn_sigmoid(x, q) - 32768, 15 - q);
}

void zelvo_dnn_vec_sigmoid(const int32_t* in, int32_t q, int32_t n, int32_t* out)
{
    for_all(in, n, out, [q](int32_t x) { return zelvo_dnn_sigmoid(x, q); });
}

void zelvo_dnn_vec_tanh(const int32_t* in, int32_t q, int32_t n, int32_t* out)
{
    for_all(in, n, out, [q](int32_t x) { return zelvo_dnn_tanh(x, q); });
}

void zelvo_dnn_vec_relu(const int32_t* in, int32_t n, int32_t* out)
{
    for_all(in, n, out, [](int32_t x) { return std::max(x, 0); });
}

void zelvo_dnn_vec_hard_sigmoid(const int32_t* in, int32_t q, int32_t n, int32_t* out)
{
    // 0.2 * x + 0.5, held between 0 and 1. In Q15 an x of 32768 gives 6553 + 16384 = 22937, about
    // 0.7.
    const int32_t one = shl32(1, q);
    // A vector of more than 1024 values is not shortened: nothing is written at all.
    for_all(in, n <= kLongestHardSigmoid ? n : 0, out,
            [one](int32_t x) { return std::clamp(mul_shift(x, kHardSigmoidSlopeQ15, 15) + one / 2, 0, one); });
}

void zelvo_dnn_activation(const int32_t* in, int32_t code, int32_t q, int32_t n, int32_t* out)
{
    switch (code) {
        case kDnnSigmoid:
            zelvo_dnn_vec_sigmoid(in, q, n, out);
            break;
        case kDnnLinear:
            // Nothing is written here, so `out` holds the result only if the caller works in
            // place. The default case does copy.
            break;
        case kDnnHalfTanh:
            zelvo_dnn_vec_tanh(in, q, n, out);
            break;
        case kDnnRelu:
            zelvo_dnn_vec_relu(in, n, out);
            break;
        case kDnnHardSigmoid:
            zelvo_dnn_vec_hard_sigmoid(in, q, n, out);
            break;
        default:
            for_all(in, n, out, [](int32_t x) { return x; });
    }
}

void zelvo_dnn_cmv_Hifi(int32_t* x, int32_t q, const int32_t* mean_q15, const int16_t* inverse_deviation_q15, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        // The mean is brought from Q15 to q before the subtraction, and the Q15 factor leaves the
        // result in q. x is overwritten, so a second call would normalise it twice.
        x[i] = mul_shift(sub32(x[i], shl32(mean_q15[i], q - 15)), inverse_deviation_q15[i], 15);
    }
}

void zelvo_dnn_mul(const int32_t* a, const int32_t* b, int32_t q, int32_t n, int32_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        // Two factors in q give a product with 2q fraction bits; the shift by q brings it back. In
        // Q15, 16384 * 16384 becomes 8192.
        out[i] = mul_shift(a[i], b[i], q);
    }
}

void zelvo_dnn_apl_int16_add_int16_int16(const int32_t* a, const int16_t* b, int32_t a_q, int32_t b_q, int32_t n,
                                         int32_t* out)
{
    add_aligned(a, b, a_q - b_q, n, out);
}

void zelvo_dnn_add32(const int32_t* a, const int32_t* b, int32_t a_q, int32_t b_q, int32_t n, int32_t* out)
{
    add_aligned(a, b, a_q - b_q, n, out);
}

}  // extern "C"

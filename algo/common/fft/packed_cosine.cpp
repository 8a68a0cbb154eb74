// Cosine and sine transforms of any power of two, in place, by way of the real
// Fourier transform of the same length. For hosts: nothing in the library calls these.
//
// For the cosine transform the samples are folded: those with even numbers in
// front, the odd ones behind them backwards. Its value k is then the real part
// of bin k, turned by πk/2n, and its value n − k the imaginary part. A sine
// transform is a cosine transform of samples with alternating signs, read
// backwards. The directions are each other's transpose: the same steps in reverse.
#include <algorithm>
#include <utility>

#include "algo/common/alias.h"
#include "algo/common/fft/fft.h"

namespace {

// Bit-reversed order of n single values. Done to the whole and then to each half,
// it brings those with even numbers to the front.
void reverse_order(int32_t n, float* a)
{
    int32_t reversed = 0;
    for (int32_t j = 1; j < n; j++) {
        int32_t bit = n / 2;
        for (; (reversed & bit) != 0; bit >>= 1) {
            reversed ^= bit;
        }
        reversed |= bit;
        if (j < reversed) {
            std::swap(a[j], a[reversed]);
        }
    }
}

// 0 1 2 3 4 5 6 7  →  0 2 4 6 7 5 3 1
void fold(int32_t n, float* a)
{
    reverse_order(n, a);
    reverse_order(n / 2, a);
    reverse_order(n / 2, a + n / 2);
    std::reverse(a + n / 2, a + n);
}

void unfold(int32_t n, float* a)
{
    std::reverse(a + n / 2, a + n);
    reverse_order(n / 2, a + n / 2);
    reverse_order(n / 2, a);
    reverse_order(n, a);
}

void build_tables(int32_t n, int32_t* ip, float* w)
{
    if (n > 4 * ip[0]) {
        CommonMakewt(n / 4, ip, w);
    }
    if (n > ip[1]) {
        CommonMakect(n, ip, w + ip[0]);
    }
}

// Samples to the real parts of bins 0 ... n/2, then the imaginary parts (of the
// usual sign) of bins n/2 − 1 ... 1.
void samples_to_parts(int32_t n, float* a, int32_t* ip, float* w)
{
    fold(n, a);
    CommonRdft(n, 1, a, ip, w);
    for (int32_t k = 3; k < n; k += 2) {
        a[k] = -a[k];
    }
    fold(n, a);
    std::rotate(a + n / 2, a + n - 1, a + n);  // bin n/2 lies packed behind bin 0
}

void parts_to_samples(int32_t n, float* a, int32_t* ip, float* w)
{
    std::rotate(a + n / 2, a + n / 2 + 1, a + n);
    unfold(n, a);
    for (int32_t k = 3; k < n; k += 2) {
        a[k] = -a[k];
    }
    a[0] *= 2.0f;  // the backward transform counts both half
    a[1] *= 2.0f;
    CommonRdft(n, -1, a, ip, w);
    unfold(n, a);
}

void alternate_signs(int32_t n, float* a)
{
    for (int32_t j = 1; j < n; j += 2) {
        a[j] = -a[j];
    }
}

}  // namespace

extern "C" {

// Turns the parts of each bin by its angle, and mirrors them: the step undoes itself.
void CommonDctSub(int32_t n, float* a, int32_t nc, float* c)
{
    const int32_t step = nc / n;
    for (int32_t k = 1; k < n / 2; k++) {
        const float cosine = 2.0f * c[k * step];  // the table holds halves
        const float sine = 2.0f * c[nc - k * step];
        const float re = a[k];
        const float im = a[n - k];
        a[k] = cosine * re + sine * im;
        a[n - k] = sine * re - cosine * im;
    }
    a[n / 2] *= c[0];
}
TALKWELL_ALIAS(CarCommonDctSub, CommonDctSub);

void CommonDstSub(int32_t n, float* a, int32_t nc, float* c)
{
    CommonDctSub(n, a, nc, c);
    std::reverse(a + 1, a + n);
}
TALKWELL_ALIAS(CarCommonDstSub, CommonDstSub);

void CommonDdft(int32_t n, int32_t sign, float* a, int32_t* ip, float* w)
{
    if (n < 2) {
        return;
    }
    build_tables(n, ip, w);
    if (sign >= 0) {
        CommonDctSub(n, a, ip[1], w + ip[0]);
        parts_to_samples(n, a, ip, w);
    } else {
        samples_to_parts(n, a, ip, w);
        CommonDctSub(n, a, ip[1], w + ip[0]);
    }
}
TALKWELL_ALIAS(CarCommonDdft, CommonDdft);

void CommonDdst(int32_t n, int32_t sign, float* a, int32_t* ip, float* w)
{
    if (n < 2) {
        return;
    }
    build_tables(n, ip, w);
    if (sign >= 0) {
        std::reverse(a + 1, a + n);
        CommonDctSub(n, a, ip[1], w + ip[0]);
        parts_to_samples(n, a, ip, w);
        alternate_signs(n, a);
    } else {
        alternate_signs(n, a);
        samples_to_parts(n, a, ip, w);
        CommonDstSub(n, a, ip[1], w + ip[0]);
    }
}
TALKWELL_ALIAS(CarCommonDdst, CommonDdst);

// Values with even numbers come from the sums of mirrored samples, by the same
// transform of half the length; those with odd numbers from the differences, by
// the cosine transform above.
void CommonDfct(int32_t n, float* a, float* t, int32_t* ip, float* w)
{
    if (n < 2) {
        const float first = a[0];
        a[0] = first + a[1];
        a[1] = first - a[1];
        return;
    }
    const int32_t half = n / 2;
    for (int32_t j = 0; j < half; j++) {
        t[j] = a[j] + a[n - j];
        a[j] -= a[n - j];
    }
    t[half] = a[half];
    CommonDdft(half, 1, a, ip, w);
    CommonDfct(half, t, a + half, ip, w);
    for (int32_t k = half - 1; k >= 0; k--) {
        a[2 * k + 1] = a[k];
    }
    for (int32_t k = 0; k <= half; k++) {
        a[2 * k] = t[k];
    }
}
TALKWELL_ALIAS(CarCommonDfct, CommonDfct);

// As above with sums and differences exchanged.
void CommonDfst(int32_t n, float* a, float* t, int32_t* ip, float* w)
{
    if (n < 2) {
        a[0] = 0.0f;
        return;
    }
    const int32_t half = n / 2;
    for (int32_t j = 1; j < half; j++) {
        t[j] = a[j] - a[n - j];
        a[j] += a[n - j];
    }
    a[0] = a[half];
    CommonDdst(half, 1, a, ip, w);
    CommonDfst(half, t, a + half, ip, w);
    for (int32_t k = half - 1; k >= 0; k--) {
        a[2 * k + 1] = a[k];
    }
    for (int32_t k = 0; k < half; k++) {
        a[2 * k] = t[k];
    }
}
TALKWELL_ALIAS(CarCommonDfst, CommonDfst);

}  // extern "C"

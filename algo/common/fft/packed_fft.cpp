// Complex and real Fourier transforms of any power of two, in place over tables
// that the caller keeps, and the wrappers that speak the float modules' spectra.
//
// All lengths count floats, and a complex value takes two. Sums run over
// e^(+2πijk/n); the other sign conjugates before and after.
//
// A transform first puts its values into bit-reversed order. From then on each
// butterfly takes four values that lie l floats apart,
//
//      a0 ─┐   ┌─  a0 + a1 +   (a2 + a3)           The sums over every second
//      a1 ─┼───┼─ (a0 − a1 + i·(a2 − a3))·t        value come out in natural
//      a2 ─┼───┼─ (a0 + a1 −   (a2 + a3))·t²       order, and all butterflies
//      a3 ─┘   └─ (a0 − a1 − i·(a2 − a3))·t³       of one block share t.
//
// with l = 2, 8, 32, ..., and a last pass over two halves where the length asks
// for it. Block b turns by t = e^(iπ/2·v), v being the bits of b written backwards
// behind the point: so a longer table begins with the shorter ones.
#include <bit>
#include <utility>

#include "algo/common/alias.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/float.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"

namespace {

// Stands for π/4 in all tables: the fast arctangent of 1.
constexpr float kEighthTurn = 0.7852316f;
constexpr int32_t kLongest = 2048;

// Products round twice here; those of fft_lanes.h are fused.
template <typename T>
struct Complex {
    T re, im;
};

template <typename T>
Complex<T> operator+(Complex<T> a, Complex<T> b)
{
    return {a.re + b.re, a.im + b.im};
}

template <typename T>
Complex<T> operator-(Complex<T> a, Complex<T> b)
{
    return {a.re - b.re, a.im - b.im};
}

template <typename T>
Complex<T> operator*(Complex<T> a, Complex<float> factor)
{
    return {a.re * factor.re - a.im * factor.im, a.re * factor.im + a.im * factor.re};
}

template <typename T>
Complex<T> times_i(Complex<T> a)
{
    return {-a.im, a.re};
}

// One value, or four that follow each other.
void load(const float* p, Complex<float>& v)
{
    v = {p[0], p[1]};
}

void load(const float* p, Complex<FloatX4>& v)
{
    const ComplexX4 four = load_complex4(p);
    v = {four.re, four.im};
}

void store(float* p, Complex<float> v)
{
    p[0] = v.re;
    p[1] = v.im;
}

void store(float* p, Complex<FloatX4> v)
{
    store_complex4(p, {v.re, v.im});
}

// The butterflies of one block. The first block has no factors.
template <typename T>
void combine_block(int32_t l, float* a, bool turn, Complex<float> t, Complex<float> t2)
{
    const Complex<float> t3 = t * t2;
    constexpr int32_t kStep = sizeof(Complex<T>) / sizeof(float);
    for (int32_t j = 0; j < l; j += kStep) {
        Complex<T> a0, a1, a2, a3;
        load(a + j, a0);
        load(a + j + l, a1);
        load(a + j + 2 * l, a2);
        load(a + j + 3 * l, a3);
        const Complex<T> even = a0 + a1;
        const Complex<T> odd = a0 - a1;
        const Complex<T> even_rest = a2 + a3;
        const Complex<T> odd_rest = times_i(a2 - a3);
        store(a + j, even + even_rest);
        store(a + j + l, turn ? (odd + odd_rest) * t : odd + odd_rest);
        store(a + j + 2 * l, turn ? (even - even_rest) * t2 : even - even_rest);
        store(a + j + 3 * l, turn ? (odd - odd_rest) * t3 : odd - odd_rest);
    }
}

// t² is a quarter turn more than the t of half the block's number where that is odd.
// This keeps the tables' error of an angle from growing with it.
template <typename T>
void combine_fours(int32_t n, int32_t l, float* a, const float* w)
{
    constexpr Complex<float> kOne = {1.0f, 0.0f};
    combine_block<T>(l, a, false, kOne, kOne);
    for (int32_t b = 1; 4 * l * b < n; b++) {
        const Complex<float> t = {w[2 * b], w[2 * b + 1]};
        const Complex<float> half = {w[b & ~1], w[b | 1]};
        combine_block<T>(l, a + 4 * l * b, true, t, b % 2 != 0 ? times_i(half) : half);
    }
}

void conjugate(int32_t n, float* a)
{
    for (int32_t j = 1; j < n; j += 2) {
        a[j] = -a[j];
    }
}

// Both real steps work on bins k and n/2 − k together: half their sum belongs to the
// even samples, half their difference to the odd ones, which lag by one sample.
// The cosine table holds the halves that this needs.
template <typename Combine>
void for_bin_pairs(int32_t n, float* a, int32_t nc, const float* c, Combine combine)
{
    const int32_t step = 4 * nc / n;
    for (int32_t k = 2; k < n / 2; k += 2) {
        const int32_t angle = k / 2 * step;
        float* low = a + k;
        float* high = a + n - k;
        const Complex<float> half_turn = {c[angle], c[nc - angle]};
        const Complex<float> sum = {0.5f * (low[0] + high[0]), 0.5f * (low[1] - high[1])};
        const Complex<float> difference = {low[0] - high[0], low[1] + high[1]};
        const Complex<float> turned = combine(difference, half_turn);
        store(low, sum + turned);
        store(high, Complex<float>{sum.re - turned.re, turned.im - sum.im});
    }
}

// The wrappers' tables live as long as one call.
void transform(int32_t n, int32_t sign, float* a)
{
    int32_t ip[2] = {0, 0};
    float w[kLongest / 2];
    CommonRdft(n, sign, a, ip, w);
}

bool is_length(int32_t n)
{
    return n >= 2 && n <= kLongest && std::has_single_bit(static_cast<uint32_t>(n));
}

// The packed transform as n/2 + 1 bins with the usual sign.
void unpack(int32_t n, const float* packed, float* out)
{
    const float last = packed[1];
    out[0] = packed[0];
    out[1] = 0.0f;
    for (int32_t k = 2; k < n; k += 2) {
        out[k] = packed[k];
        out[k + 1] = -packed[k + 1];
    }
    out[n] = last;
    out[n + 1] = 0.0f;
}

}  // namespace

extern "C" {

// ---- Tables ----

void CommonMakewt(int32_t nw, int32_t* ip, float* w)
{
    ip[0] = nw;
    ip[1] = 1;
    if (nw <= 2) {
        return;
    }
    const int32_t half = nw / 2;
    const float step = kEighthTurn / static_cast<float>(half);
    w[0] = 1.0f;
    w[1] = 0.0f;
    w[half] = w[half + 1] = approx::cos(step * static_cast<float>(half));
    for (int32_t j = 2; j < half; j += 2) {
        const float angle = step * static_cast<float>(j);
        w[j] = w[nw - j + 1] = approx::cos(angle);
        w[j + 1] = w[nw - j] = approx::sin(angle);
    }
    CommonBitrv2(nw, ip + 2, w);
}
TALKWELL_ALIAS(CarCommonMakewt, CommonMakewt);

void CommonMakect(int32_t nc, int32_t* ip, float* c)
{
    ip[1] = nc;
    if (nc <= 1) {
        return;
    }
    const int32_t half = nc / 2;
    const float step = kEighthTurn / static_cast<float>(half);
    c[0] = approx::cos(step * static_cast<float>(half));
    c[half] = 0.5f * c[0];
    for (int32_t j = 1; j < half; j++) {
        c[j] = 0.5f * approx::cos(step * static_cast<float>(j));
    }
    for (int32_t j = 1; j < half; j++) {
        c[nc - j] = 0.5f * approx::sin(step * static_cast<float>(j));
    }
}
TALKWELL_ALIAS(CarCommonMakect, CommonMakect);

// ---- Steps ----

void CommonBitrv2(int32_t n, int32_t* /* scratch */, float* a)
{
    const int32_t top = n / 2;
    int32_t reversed = 0;
    for (int32_t j = 2; j < n; j += 2) {
        int32_t bit = top;
        for (; (reversed & bit) != 0; bit >>= 1) {
            reversed ^= bit;
        }
        reversed |= bit;
        if (j < reversed) {
            std::swap(a[j], a[reversed]);
            std::swap(a[j + 1], a[reversed + 1]);
        }
    }
}
TALKWELL_ALIAS(CarCommonBitrv2, CommonBitrv2);

void CommonBitrv2Conj(int32_t n, int32_t* scratch, float* a)
{
    CommonBitrv2(n, scratch, a);
    conjugate(n, a);
}
TALKWELL_ALIAS(CarCommonBitrv2Conj, CommonBitrv2Conj);

void CommonCft1st(int32_t n, float* a, float* w)
{
    combine_fours<float>(n, 2, a, w);
}
TALKWELL_ALIAS(CarCommonCft1st, CommonCft1st);

void CommonCftmdl(int32_t n, int32_t l, float* a, float* w)
{
    combine_fours<FloatX4>(n, l, a, w);
}
TALKWELL_ALIAS(CarCommonCftmdl, CommonCftmdl);

void CommonCftfSub(int32_t n, float* a, float* w)
{
    int32_t l = 2;
    if (4 * l <= n) {
        CommonCft1st(n, a, w);
        l = 8;
    }
    for (; 4 * l <= n; l *= 4) {
        CommonCftmdl(n, l, a, w);
    }
    if (l < n) {
        for (int32_t j = 0; j < l; j++) {
            const float first = a[j];
            a[j] = first + a[j + l];
            a[j + l] = first - a[j + l];
        }
    }
}
TALKWELL_ALIAS(CarCommonCftfSub, CommonCftfSub);

void CommonCftbSub(int32_t n, float* a, float* w)
{
    CommonCftfSub(n, a, w);
    conjugate(n, a);
}
TALKWELL_ALIAS(CarCommonCftbSub, CommonCftbSub);

// From the transform of n/2 pairs of samples to that of n samples, without bin 0.
void CommonRftfSub(int32_t n, float* a, int32_t nc, float* c)
{
    for_bin_pairs(n, a, nc, c, [](Complex<float> difference, Complex<float> half_turn) {
        return times_i(difference * Complex<float>{-half_turn.re, -half_turn.im});
    });
}
TALKWELL_ALIAS(CarCommonRftfSub, CommonRftfSub);

// And back.
void CommonRftbSub(int32_t n, float* a, int32_t nc, float* c)
{
    for_bin_pairs(n, a, nc, c, [](Complex<float> difference, Complex<float> half_turn) {
        return times_i(difference * Complex<float>{half_turn.re, -half_turn.im});
    });
}
TALKWELL_ALIAS(CarCommonRftbSub, CommonRftbSub);

// ---- Transforms ----

void CommonCdft(int32_t n, int32_t sign, float* a, int32_t* ip, float* w)
{
    if (n > 4 * ip[0]) {
        CommonMakewt(n / 4, ip, w);
    }
    if (sign >= 0) {
        CommonBitrv2(n, ip + 2, a);
        CommonCftfSub(n, a, w);
    } else {
        CommonBitrv2Conj(n, ip + 2, a);
        CommonCftbSub(n, a, w);
    }
}
TALKWELL_ALIAS(CarCommonCdft, CommonCdft);

void CommonRdft(int32_t n, int32_t sign, float* a, int32_t* ip, float* w)
{
    if (n > 4 * ip[0]) {
        CommonMakewt(n / 4, ip, w);
    }
    if (n > 4 * ip[1]) {
        CommonMakect(n / 4, ip, w + ip[0]);
    }
    if (sign >= 0) {
        CommonCdft(n, 1, a, ip, w);
        CommonRftfSub(n, a, ip[1], w + ip[0]);
        const float difference = a[0] - a[1];
        a[0] += a[1];
        a[1] = difference;
    } else {
        const float half_difference = 0.5f * (a[0] - a[1]);
        a[0] = 0.5f * (a[0] + a[1]);
        a[1] = half_difference;
        CommonRftbSub(n, a, ip[1], w + ip[0]);
        CommonCdft(n, -1, a, ip, w);
    }
}
TALKWELL_ALIAS(CarCommonRdft, CommonRdft);

// ---- Wrappers. Any other length than a power of two up to 2048 is left alone. ----

int32_t AudioVqeVoiceCommonFFTFloatQ0(int16_t n, float* data, float* out, float* /* work */)
{
    if (is_length(n)) {
        transform(n, 1, data);
        unpack(n, data, out);
    }
    return 0;
}
TALKWELL_ALIAS(CarAudioVqeVoiceCommonFFTFloatQ0, AudioVqeVoiceCommonFFTFloatQ0);

int32_t AudioVqeVoiceCommonIFFTFloat(const float* in, float* out, int32_t n, float* work)
{
    if (is_length(n)) {
        for (int32_t k = 0; k < n; k += 2) {
            work[k] = in[k];
            work[k + 1] = -in[k + 1];
        }
        work[1] = in[n];
        transform(n, -1, work);
        const float scale = 1.0f / static_cast<float>(n / 2);
        for (int32_t i = 0; i < n; i++) {
            out[i] = work[i] * scale;
        }
    }
    return 0;
}
TALKWELL_ALIAS(CarAudioVqeVoiceCommonIFFTFloat, AudioVqeVoiceCommonIFFTFloat);

// ---- For hosts: nothing in the library calls these ----

void CommonFFT(int16_t n, float* a)
{
    if (is_length(n)) {
        transform(n, 1, a);
    }
}
TALKWELL_ALIAS(CarCommonFFT, CommonFFT);

void CommonIFFT(int16_t n, float* a)
{
    if (is_length(n)) {
        transform(n, -1, a);
    }
}
TALKWELL_ALIAS(CarCommonIFFT, CommonIFFT);

int32_t AudioVqeVoiceCommonFFTFloat(int16_t n, const float* in, float* out, int32_t q, float* work)
{
    if (is_length(n)) {
        const float scale = static_cast<float>(fix::shl32(1, q));
        for (int32_t i = 0; i < n + 2; i++) {
            work[i] = in[i] / scale;
        }
        transform(n, 1, work);
        unpack(n, work, out);
    }
    return 0;
}
TALKWELL_ALIAS(CarAudioVqeVoiceCommonFFTFloat, AudioVqeVoiceCommonFFTFloat);

}  // extern "C"

// Real fixed-point FFTs of 128 to 1024 points with 16-bit twiddles. n real samples,
// taken in pairs, are N = n/2 complex ones.
//
//   forward   N complex points -> part the spectra of even and odd samples
//   inverse   join them again  -> N complex points
//
// The complex transform takes values apart in fours (decimation in frequency). The
// early stages run over long blocks in memory, the last ones over short blocks in
// registers:
//
//   N = 64     64               then blocks of 16
//   N = 128    128, 32          then blocks of 8
//   N = 256    256, 64          then blocks of 16
//   N = 512    512, 128, 32     then blocks of 8
//
// Every size has its fixed shifts, log2(n) in all, so the exponent never depends
// on the sound. They also keep every value of the complex transform below
// sqrt(2) * 2^30: nothing in it can overflow, and it needs no clamping.
#include "algo/common/fft/fft.h"
#include "algo/common/fft/fft_fixed_lanes.h"
#include "algo/common/fft/fft_fixed_twiddles.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/float.h"

namespace {

using fft::add_clamped;
using fft::Complex;
using fft::kLanes;
using fft::subtract_clamped;
using Narrow = int32_t __attribute__((vector_size(16)));
using Wide = fft::IntWide;
using Source = fft::Interleaved<const int32_t>;
using Target = fft::Interleaved<int32_t>;
using Between = fft::Planar<int32_t>;

constexpr int kMaxPoints = 512;  // complex

// Room for two complex vectors.
struct Stack {
    alignas(64) int32_t first[2 * kMaxPoints + 16];
    alignas(64) int32_t second[2 * kMaxPoints + 16];

    static Between halves(int32_t* area) { return {area, area + kMaxPoints + 16}; }
};

// ---- Arithmetic of lanes ----

template <class V>
FFT_INLINE V splat(int32_t x)
{
    return V{} + x;
}

template <int kShift, class V>
FFT_INLINE Complex<V> shifted(Complex<V> z)
{
    return {z.re >> kShift, z.im >> kShift};
}

// The bins 4q + r of four values go on as separate transforms x[r].
template <bool kInverse, class V>
FFT_INLINE void butterfly4(Complex<V>* x)
{
    const Complex<V> p = x[0] + x[2], q = x[1] + x[3], r = x[0] - x[2], s = x[1] - x[3];
    const Complex<V> quarter = kInverse ? Complex<V>{-s.im, s.re} : Complex<V>{s.im, -s.re};
    x[0] = p + q;
    x[1] = r + quarter;
    x[2] = p - q;
    x[3] = r - quarter;
}

// ---- Complex transform ----

// The twiddles of a stage on blocks of kPoints: for the powers 1 to 3 real and
// imaginary parts, one for each butterfly. Q15, but as wide as the lanes that load them.
template <int kPoints, bool kInverse>
struct Twiddles {
    alignas(32) int32_t re[3][kPoints / 4], im[3][kPoints / 4];

    constexpr Twiddles() : re{}, im{}
    {
        for (int power = 0; power < 3; ++power) {
            for (int k = 0; k < kPoints / 4; ++k) {
                const auto [c, s] = fft::twiddle_q15((power + 1) * k, kPoints, kInverse);
                re[power][k] = c;
                im[power][k] = s;
            }
        }
    }
};

template <int kPoints, bool kInverse>
constexpr Twiddles<kPoints, kInverse> kTwiddles;

// One stage over blocks of kBlock; the first one reads the input and makes room by
// three bits.
template <int kBlock, bool kInverse, bool kFirst, class In>
FFT_INLINE void stage(Between data, In in, int points)
{
    constexpr int kQuarter = kBlock / 4;
    constexpr const Twiddles<kBlock, kInverse>& kTable = kTwiddles<kBlock, kInverse>;
    for (int block = 0; block < points; block += kBlock) {
        for (int m = 0; m < kQuarter; m += kLanes<Wide>) {
            Complex<Wide> x[4];
            for (int i = 0; i < 4; ++i) {
                x[i] = shifted < kFirst ? 3 : 0 > (in.template load<Wide>(block + m + kQuarter * i));
            }
            butterfly4<kInverse>(x);
            data.store(block + m, shifted<2>(x[0]));
            for (int i = 1; i < 4; ++i) {
                const Complex<Wide> y =
                    turn(x[i], fft::load<Wide>(kTable.re[i - 1] + m), fft::load<Wide>(kTable.im[i - 1] + m));
                data.store(block + m + kQuarter * i, shifted<2>(y));
            }
        }
    }
}

// A whole block of 16 or 8 points in registers, results in natural order. Blocks of
// 8 keep one bit more, for the sums of two that end them.
template <int kBlock, bool kInverse, class V>
FFT_INLINE void last_butterfly(Complex<V>* x)
{
    constexpr int kQuarter = kBlock / 4;
    constexpr const Twiddles<kBlock, kInverse>& kTable = kTwiddles<kBlock, kInverse>;
    constexpr int kShift = kBlock == 16 ? 2 : 1;
    Complex<V> y[kBlock];
    for (int m = 0; m < kQuarter; ++m) {
        Complex<V> z[4] = {x[m], x[m + kQuarter], x[m + 2 * kQuarter], x[m + 3 * kQuarter]};
        butterfly4<kInverse>(z);
        y[m] = shifted<kShift>(z[0]);
        for (int i = 1; i < 4; ++i) {
            y[kQuarter * i + m] =
                shifted<kShift>(turn(z[i], splat<V>(kTable.re[i - 1][m]), splat<V>(kTable.im[i - 1][m])));
        }
    }
    for (int i = 0; i < 4; ++i) {
        Complex<V>* z = y + kQuarter * i;
        if constexpr (kBlock == 16) {
            butterfly4<kInverse>(z);
            for (int q = 0; q < 4; ++q) {
                x[4 * q + i] = z[q];
            }
        } else {
            x[i] = z[0] + z[1];
            x[4 + i] = z[0] - z[1];
        }
    }
}

// The last blocks, as many at a time as there are lanes. Block b holds the bins
// b + blocks * k; it lies where the stages before have put it, lowest digit first.
template <int kPoints, int kBlock, bool kInverse, class V, class Out>
FFT_INLINE void last_blocks(Out out, Between data)
{
    constexpr int kBlocks = kPoints / kBlock;
    const auto position = [](int b) {
        int at = 0;
        for (int quarter = kPoints / 4; quarter >= kBlock; quarter /= 4, b /= 4) {
            at += quarter * (b % 4);
        }
        return at;
    };
    for (int b = 0; b < kBlocks; b += kLanes<V>) {
        Complex<V> x[kBlock];
        for (int part = 0; part < kBlock; part += kLanes<V>) {
            V re[kLanes<V>], im[kLanes<V>];
            for (int i = 0; i < kLanes<V>; ++i) {
                const int at = position(b + i) + part;
                re[i] = fft::load<V>(data.re + at);
                im[i] = fft::load<V>(data.im + at);
            }
            fft::transpose(re);
            fft::transpose(im);
            for (int i = 0; i < kLanes<V>; ++i) {
                x[part + i] = {re[i], im[i]};
            }
        }
        last_butterfly<kBlock, kInverse>(x);
        for (int k = 0; k < kBlock; ++k) {
            out.store(b + kBlocks * k, x[k]);
        }
    }
}

template <int kPoints, bool kInverse, class Out, class In>
void transform(Out out, In in, Between scratch)
{
    stage<kPoints, kInverse, true>(scratch, in, kPoints);
    if constexpr (kPoints >= 128) {
        stage<kPoints / 4, kInverse, false>(scratch, scratch, kPoints);
    }
    if constexpr (kPoints == 512) {
        stage<kPoints / 16, kInverse, false>(scratch, scratch, kPoints);
    }
    using V = std::conditional_t<kPoints == 64, Narrow, Wide>;  // 64 points have only four last blocks
    last_blocks<kPoints, kPoints == 64 || kPoints == 256 ? 16 : 8, kInverse, V>(out, scratch);
}

// ---- Between the spectra of sample pairs and of samples ----

// sin and cos of pi k / points, for k from 1.
template <int kPoints>
struct SplitTable {
    alignas(32) int32_t sine[kPoints / 2], cosine[kPoints / 2];

    constexpr SplitTable() : sine{}, cosine{}
    {
        for (int k = 1; k <= kPoints / 2; ++k) {
            sine[k - 1] = fft::round_q15(constmath::sin_turn(k, 2 * kPoints));
            cosine[k - 1] = fft::round_q15(constmath::cos_turn(k, 2 * kPoints));
        }
    }
};

template <int kPoints>
constexpr SplitTable<kPoints> kSplit;

// Neither half can overflow: each is the spectrum of N real samples.
template <int kPoints>
void part_spectra(Target out, Between z)
{
    for (int k = 1; k <= kPoints / 2; k += kLanes<Wide>) {
        const int mirrored = kPoints - k - (kLanes<Wide> - 1);
        const Complex<Wide> a = z.load<Wide>(k), b = reversed(z.load<Wide>(mirrored));
        const Complex<Wide> even = {(a.re + b.re + 1) >> 1, (a.im - b.im + 1) >> 1};
        const Complex<Wide> turned =
            turn(Complex<Wide>{a.re - b.re, a.im + b.im}, fft::load<Wide>(kSplit<kPoints>.sine + k - 1),
                 fft::load<Wide>(kSplit<kPoints>.cosine + k - 1));
        const Complex<Wide> odd = {(turned.re + 1) >> 1, (turned.im + 1) >> 1};
        out.store(k, even - odd);
        out.store(mirrored, reversed(Complex<Wide>{even.re + odd.re, -(even.im + odd.im)}));
    }
    out.store(0, Complex<int32_t>{fix::add32(z.re[0], z.im[0]), 0});
    out.store(kPoints, Complex<int32_t>{fix::sub32(z.re[0], z.im[0]), 0});
    out.store(kPoints / 2, Complex<int32_t>{z.re[kPoints / 2], -z.im[kPoints / 2]});
}

// A spectrum from outside may use all 32 bits, so the way back clamps.

// (1 - x) >> 1
FFT_INLINE Wide minus_half(Wide x)
{
    const Wide negative = subtract_clamped(Wide{}, x);
    return (negative >> 1) + (negative & 1);
}

template <int kPoints>
void join_spectra(Between z, Source in)
{
    for (int k = 1; k <= kPoints / 2; k += kLanes<Wide>) {
        const int mirrored = kPoints - k - (kLanes<Wide> - 1);
        const Complex<Wide> a = in.load<Wide>(k), b = reversed(in.load<Wide>(mirrored));
        const Complex<Wide> even = {(a.re >> 1) + (b.re >> 1) + ((a.re | b.re) & 1),
                                    add_clamped((a.im >> 1) - (b.im >> 1), a.im & ~b.im & 1)};
        const Wide re = add_clamped(a.im, b.im), im = subtract_clamped(a.re, b.re);
        const Wide s = fft::load<Wide>(kSplit<kPoints>.sine + k - 1),
                   c = fft::load<Wide>(kSplit<kPoints>.cosine + k - 1);
        const Complex<Wide> turned = turn_clamped(Complex<Wide>{re, im}, s, c);
        const Complex<Wide> odd = {minus_half(turned.im), minus_half(turned.re)};
        z.store(k, Complex<Wide>{add_clamped(even.re, odd.re), add_clamped(even.im, odd.im)});
        z.store(mirrored, reversed(Complex<Wide>{subtract_clamped(even.re, odd.re),
                                                 subtract_clamped(Wide{}, subtract_clamped(even.im, odd.im))}));
    }
    const int64_t first = in.data[0], last = in.data[2 * kPoints];
    z.store(0, Complex<int32_t>{fix::sat32((first + last + 1) >> 1), fix::sat32((first - last + 1) >> 1)});
    z.store(kPoints / 2, Complex<int32_t>{in.data[kPoints], fix::neg32(in.data[kPoints + 1])});
}

template <int kPoints>
int32_t forward(int32_t* out, const int32_t* in)
{
    Stack stack;
    const Between first = Stack::halves(stack.first), second = Stack::halves(stack.second);
    transform<kPoints, false>(second, Source{in}, first);
    part_spectra<kPoints>(Target{out}, second);
    return std::countr_zero(2U * kPoints);
}

template <int kPoints>
int32_t inverse(int32_t* out, int32_t* in)
{
    Stack stack;
    const Between first = Stack::halves(stack.first), second = Stack::halves(stack.second);
    join_spectra<kPoints>(first, Source{in});
    in[2 * kPoints] = in[2 * kPoints + 1] = 0;
    transform<kPoints, true>(Target{out}, first, second);
    return std::countr_zero(2U * kPoints);
}

}  // namespace

int32_t AudioFftReal32x16(int32_t* out, int32_t* in, int32_t n)
{
    switch (n) {
        case 128:
            return forward<64>(out, in);
        case 256:
            return forward<128>(out, in);
        case 512:
            return forward<256>(out, in);
        default:
            return n >= 1024 ? forward<512>(out, in) : 0;
    }
}

int32_t AudioIfftReal32x16(int32_t* out, int32_t* in, int32_t n)
{
    switch (n) {
        case 128:
            return inverse<64>(out, in);
        case 256:
            return inverse<128>(out, in);
        case 512:
            return inverse<256>(out, in);
        default:
            return n >= 1024 ? inverse<512>(out, in) : 0;
    }
}

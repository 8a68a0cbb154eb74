// Real float FFTs of 256 to 2048 points. n real samples, taken in pairs, are n/2
// complex ones: a complex transform and a step that parts the spectra of the even
// and the odd samples, which the inverse takes in the opposite order.
//
// Between the stages the data lie on the stack, real and imaginary parts apart.
#include <cmath>
#include <cstdint>
#include <cstring>

#include "algo/common/fft/fft.h"
#include "algo/common/fft/fft_float_stages.h"

namespace {

using fft::Complex;
using fft::kLanes;
using Source = fft::Interleaved<const float>;
using Target = fft::Interleaved<float>;
using Between = fft::Planar<float>;

// This sizes both stack areas, and so bounds the lengths that the setup below may accept: 2048
// real samples are 1024 points. A longer transform needs a larger value here first.
constexpr int kMaxPoints = 1024;  // complex

// Room for two complex vectors. The imaginary parts keep off the cache sets of
// the real ones.
struct Stack {
    // Real parts, a gap of 16 floats and imaginary parts fill the array exactly at 1024 points.
    // The gap is 64 bytes, so the imaginary parts keep the alignment of the real ones.
    alignas(64) float first[2 * kMaxPoints + 16];
    alignas(64) float second[2 * kMaxPoints + 16];

    // The gap follows the actual length, not the maximum: with 128 points the imaginary parts
    // start at float 144.
    static Between halves(float* area, int points) { return {area, area + points + 16}; }
};

// With a = Z[k] and b = Z[points - k], a + conj(b) is twice the even samples' spectrum, and (a -
// conj(b)) / i twice that of the odd ones. The odd one is turned by w; the sum gives bin k, and
// the conjugate of the difference gives bin points - k. So one step finishes two bins, and k needs
// to run only to the middle.
template <class V, class Out, class In>
FFT_INLINE void part_spectra_step(Out out, In in, Source turns, int points, int k)
{
    // The start of the vector that ends at points - k. With 128 points, 4 lanes and k = 1 it loads
    // 124 to 127 and reverses them, so that 127 meets 1.
    const int mirrored = points - k - (kLanes<V> - 1);
    const Complex<V> a = in.template load<V>(k), b = reversed(in.template load<V>(mirrored));
    // The table starts with the factor for k = 1, hence the shift by one.
    const Complex<V> w = turns.load<V>(k - 1);
    const V sum_re = a.re + b.re, dif_im = a.im - b.im, dif_re = a.re - b.re, sum_im = a.im + b.im;
    const V odd_re = w.re * sum_im + w.im * dif_re, odd_im = w.im * sum_im - w.re * dif_re;
    const V half = V{} + 0.5f;
    // Both loads are done before the first store, so a step may write over its own input. In the
    // middle k and its mirror are the same bin, and both stores put the same value there.
    out.store(k, Complex<V>{(sum_re + odd_re) * half, (dif_im + odd_im) * half});
    out.store(mirrored, reversed(Complex<V>{(sum_re - odd_re) * half, (odd_im - dif_im) * half}));
}

// Complex bins of the sample pairs to points + 1 bins of the samples.
template <class Out, class In>
FFT_INLINE void part_spectra(Out out, In in, const float* super_twiddles, int points)
{
    // The sums of the even and the odd samples sit in the two parts of bin 0. Added they give the
    // first bin, subtracted the last, both real: 3 + 1i becomes 4 and 2.
    const Complex<float> z0 = in.template load<float>(0);
    out.store(0, Complex<float>{z0.re + z0.im, 0});
    out.store(points, Complex<float>{z0.re - z0.im, 0});
    int k = 1;
    // A vector may reach the middle bin but not pass it, or it would load bins that its mirror has
    // yet to write or has written already.
    for (; k + kLanes<fft::Wide> <= points / 2 + 1; k += kLanes<fft::Wide>) {
        part_spectra_step<fft::Wide>(out, in, Source{super_twiddles}, points, k);
    }
    for (; k <= points / 2; ++k) {
        part_spectra_step<float>(out, in, Source{super_twiddles}, points, k);
    }
}

// Undoes part_spectra_step with the same table: the signs at w.im multiply by the conjugate factor
// instead. Without the halves, each result is twice the bin of the sample pairs.
template <class V, class Out, class In>
FFT_INLINE void join_spectra_step(Out out, In in, Source turns, int points, int k)
{
    const int mirrored = points - k - (kLanes<V> - 1);
    const Complex<V> a = in.template load<V>(k), b = reversed(in.template load<V>(mirrored));
    const Complex<V> w = turns.load<V>(k - 1);
    const V dif_re = a.re - b.re, sum_im = a.im + b.im, sum_re = a.re + b.re, dif_im = a.im - b.im;
    const V odd_re = w.re * sum_im - w.im * dif_re, odd_im = w.re * dif_re + w.im * sum_im;
    out.store(k, Complex<V>{sum_re - odd_re, dif_im + odd_im});
    out.store(mirrored, reversed(Complex<V>{sum_re + odd_re, odd_im - dif_im}));
}

// The way back, times 2.
template <class Out, class In>
FFT_INLINE void join_spectra(Out out, In in, const float* super_twiddles, int points)
{
    // Only the real parts of the first and last bin count; their imaginary parts are ignored. Bins
    // 4 and 2 give 6 + 2i, twice the 3 + 1i they came from.
    const float first = in.template load<float>(0).re, last = in.template load<float>(points).re;
    out.store(0, Complex<float>{first + last, first - last});
    int k = 1;
    for (; k + kLanes<fft::Wide> <= points / 2 + 1; k += kLanes<fft::Wide>) {
        join_spectra_step<fft::Wide>(out, in, Source{super_twiddles}, points, k);
    }
    for (; k <= points / 2; ++k) {
        join_spectra_step<float>(out, in, Source{super_twiddles}, points, k);
    }
}

// Rounds up to the next multiple of 64 bytes, 100 to 128, and leaves a multiple as it is. Up to 63
// bytes at the front are lost, which the caller's buffer must have to spare.
template <class T>
T* align64(T* p)
{
    return reinterpret_cast<T*>((reinterpret_cast<uintptr_t>(p) + 63) & ~uintptr_t{63});
}

// The complex transform. `scratch` differs from all others; `scratch2` may be `in`
// or `out`.
template <bool kBackward, class Out, class In>
FFT_INLINE void transform(Out out, In in, Between scratch, Between scratch2, int points)
{
    // The table and the stage templates take their direction from the same kBackward, so the two
    // can't disagree.
    const auto pick = [](const auto& forward, const auto& backward) {
        return Source{kBackward ? backward.data() : forward.data()};
    };
    // Any other length falls through and leaves `out` as it was; the setup admits only sizes whose
    // half is listed here.
    switch (points) {
        case 128:
            return fft::two_stages<16, 8, kBackward>(
                out, in, scratch,
                pick(R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32, R16X8_LEN_128_BACKWARD_TWIDDLES_FLOAT32));
        case 256:
            return fft::two_stages<16, 16, kBackward>(
                out, in, scratch,
                pick(RADIX16_LEN256_FORWARD_TWIDDLES_FLOAT32, RADIX16_LEN256_BACKWARD_TWIDDLES_FLOAT32));
        case 512:
            return fft::three_stages<8, kBackward>(
                out, in, scratch, scratch2,
                pick(RADIX8_LEN512_FORWARD_TWIDDLES_FLOAT32, RADIX8_LEN512_BACKWARD_TWIDDLES_FLOAT32));
        case 1024:
            return fft::three_stages<16, kBackward>(
                out, in, scratch, scratch2,
                pick(RADIX8_LEN1024_FORWARD_TWIDDLES_FLOAT32, RADIX8_LEN1024_BACKWARD_TWIDDLES_FLOAT32));
    }
}

}  // namespace

// n counts complex points. The factors are exp(-pi i k / n) for k = 1 to n / 2, so the table takes
// n floats if n is even. The angle is rounded to float before the cosine and sine in double;
// another order of these steps would change the last bits.
void OpenfftGenerateSuperTwiddlesFloat32(float* table, int32_t n)
{
    for (int32_t k = 1; k <= n / 2; ++k) {
        const float angle = static_cast<float>(k) / static_cast<float>(n) * -3.1415927f;
        table[2 * k - 2] = static_cast<float>(std::cos(static_cast<double>(angle)));
        table[2 * k - 1] = static_cast<float>(std::sin(static_cast<double>(angle)));
    }
}

void AudioVqeVoiceFloatFftInitFloat32(uint32_t n, AudioVqeVoiceFloatFftCfg* cfg, void* buffer)
{
    *cfg = {};
    // A refused size leaves the struct zeroed, and n = 0 makes both transforms return without
    // output.
    if (n != 256 && n != 512 && n != 1024 && n != 2048) {
        return;
    }
    cfg->n = n;
    // Both areas lie in the caller's buffer, which must live as long as the struct. For n = 256
    // they take 1024 and 512 bytes, plus the room for alignment.
    cfg->twiddles = align64(static_cast<float*>(buffer));
    cfg->super_twiddles = align64(cfg->twiddles + n);
    // This area is only cleared: the transforms here take their stage factors from the constant
    // tables.
    std::memset(cfg->twiddles, 0, n * sizeof(float));
    OpenfftGenerateSuperTwiddlesFloat32(cfg->super_twiddles, static_cast<int32_t>(n / 2));
}

void AudioVqeVoiceFloatFftR2cFloat32Neon(float* out, const float* in, AudioVqeVoiceFloatFftCfg* cfg, float* work)
{
    cfg->input = in;
    cfg->output = out;
    cfg->work = align64(work);
    const int points = static_cast<int>(cfg->n / 2);
    // An n of 0 or 1 ends here, with the pointers already noted in the struct but `out` untouched.
    if (points == 0) {
        return;
    }
    Stack stack;
    const Between first = Stack::halves(stack.first, points), second = Stack::halves(stack.second, points);
    // The input is read completely before `out` is written, as everything between lies on the
    // stack, so both may be the same array. `second` is the target and also the second scratch
    // area. The output takes points + 1 bins, n + 2 floats.
    transform<false>(second, Source{in}, first, second, points);
    part_spectra(Target{out}, second, cfg->super_twiddles, points);
}

void CarAudioVqeVoiceFloatFftC2rFloat32Neon(float* out, const float* in, AudioVqeVoiceFloatFftCfg* cfg, float* work)
{
    cfg->input = in;
    cfg->output = out;
    cfg->work = align64(work);
    const int points = static_cast<int>(cfg->n / 2);
    if (points == 0) {
        return;
    }
    Stack stack;
    const Between first = Stack::halves(stack.first, points), second = Stack::halves(stack.second, points);
    // The order is the reverse of the forward call: the spectra are joined on the stack, then
    // transformed into `out`. `first` is the input and serves again as the second scratch area, so
    // its contents are lost.
    join_spectra(first, Source{in}, cfg->super_twiddles, points);
    transform<true>(Target{out}, first, second, first, points);
}

// ---- For hosts: nothing in the library calls these ----

float* OpenfftGenerateTwiddlesFloat32(float* table, const uint32_t* factors, int32_t n)
{
    // Four words for each stage behind the stage count: radix, angle multiplier,
    // stride, unused. The first stage has no twiddles.
    const auto stage_count = static_cast<int32_t>(factors[0]);
    for (int32_t stage = 2; stage <= stage_count; ++stage) {
        // Entry 1 begins at word 4, so stage 2 reads words 8 to 10; words 1 to 3 are not read at
        // all.
        const uint32_t* entry = factors + 4 * stage;
        const auto radix = static_cast<int32_t>(entry[0]);
        // The cast lets a negative multiplier, stored as a wrapped unsigned value, turn the
        // factors the other way.
        const auto multiplier = static_cast<int32_t>(entry[1]);
        const auto stride = static_cast<int32_t>(entry[2]);
        // A stage that fails this writes nothing and doesn't move `table`, so the next one follows
        // without a gap.
        if (radix < 2 || stride < 1) {
            continue;
        }
        for (int32_t k = 1; k < radix; ++k) {
            for (int32_t j = 0; j < stride; ++j, table += 2) {
                // Angle and division are computed in float, and only the result is widened for the
                // cosine and sine. Each stage adds (radix - 1) * stride pairs, row by row.
                const float turns = static_cast<float>(multiplier) * static_cast<float>(k) * static_cast<float>(j);
                const double angle = 6.2831855f * turns / static_cast<float>(n);
                table[0] = static_cast<float>(std::cos(angle));
                table[1] = static_cast<float>(std::sin(angle));
            }
        }
    }
    // The position behind the last factor, where a caller can go on writing.
    return table;
}

// n is the number of complex points, as in OpenfftGenerateSuperTwiddlesFloat32, and not that of
// the real samples. `out` needs room for n + 1 bins.
void OpenfftR2cSplit1dFloat32(float* out, const float* in, const float* super_twiddles, int32_t n)
{
    part_spectra(Target{out}, Source{in}, super_twiddles, n);
}

// Takes n + 1 bins and gives n complex values, doubled; the same table serves as for the split.
void OpenfftC2rSplit1dFloat32(float* out, const float* in, const float* super_twiddles, int32_t n)
{
    join_spectra(Target{out}, Source{in}, super_twiddles, n);
}

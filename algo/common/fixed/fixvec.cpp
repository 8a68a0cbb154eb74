// Vectors of integers, and levels: decibels to amplitudes and back, the level of
// a frame, and the spectral gain rule of the noise reducers.
#include "algo/common/alias.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

namespace {

// out[i] = f(x[i]). In place the loop names one vector only: with two that may overlap, the
// compiler leaves its vector code.
template <typename Function>
void map(const int32_t* x, int32_t n, int32_t* out, Function f)
{
    // In-place use must be exact: a partial overlap goes to the second loop, which may then read
    // values it has already written.
    if (x == out) {
        for (int32_t i = 0; i < n; ++i) {
            out[i] = f(out[i]);
        }
    } else {
        for (int32_t i = 0; i < n; ++i) {
            out[i] = f(x[i]);
        }
    }
}

}  // namespace

// ---- Largest values and sums ----

int16_t AudioCommonMaxAbs16Vec(const int16_t* x, int32_t n)
{
    // The first sample is read before n is looked at, so x must hold at least one; n = 0 returns
    // its magnitude. -32768 counts as 32767.
    int16_t largest = abs16(x[0]);
    for (int32_t i = 1; i < n; ++i) {
        largest = std::max(largest, abs16(x[i]));
    }
    return largest;
}

int32_t AudioCommonMaxAbs32Vec(const int32_t* x, int32_t n)
{
    int32_t largest = abs32(x[0]);
    for (int32_t i = 1; i < n; ++i) {
        largest = std::max(largest, abs32(x[i]));
    }
    return largest;
}

// The range includes last. Only a strictly larger value moves the index, so the first of equal
// values wins. If last is below first, the loop doesn't run and first is returned. The int32_t
// counter lets last be 32767 without wrapping.
int16_t AudioCommonMaxId32Vec(const int32_t* x, int16_t first, int16_t last, int32_t* max)
{
    int32_t index = first;
    for (int32_t i = first + 1; i <= last; ++i) {
        if (x[i] > x[index]) {
            index = i;
        }
    }
    *max = x[index];
    return static_cast<int16_t>(index);
}

void AudioCommonVecBiggerInt32(const int32_t* a, const int32_t* b, int32_t n, int32_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = std::max(a[i], b[i]);
    }
}

int32_t AudioCommonSum16Vec(const int16_t* x, int32_t n)
{
    int32_t sum = 0;
    for (int32_t i = 0; i < n; ++i) {
        // Clamps at every step, not at the end, so the order of the values matters: once at
        // kMax32, a later -5 still brings the sum down to kMax32 - 5.
        sum = add32(sum, x[i]);
    }
    return sum;
}

int32_t AudioCommonSum32Vec(const int32_t* x, int32_t n)
{
    int32_t sum = 0;
    for (int32_t i = 0; i < n; ++i) {
        sum = add32(sum, x[i]);
    }
    return sum;
}
TALKWELL_ALIAS(TMNR_SumAmplitude, AudioCommonSum32Vec);

// ---- Element by element ----

void AudioCommonAdd16Vec(const int16_t* a, const int16_t* b, int16_t n, int16_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = add16(a[i], b[i]);
    }
}

void AudioCommonMult16VecScl(const int16_t* x, int16_t gain_q15, int16_t n, int16_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = mul_q15(x[i], gain_q15);
    }
}

void AudioCommonExtractHVec(const int32_t* x, int16_t* out, int16_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        // The shift rounds down, so -70000 gives -2, not -1.
        out[i] = static_cast<int16_t>(x[i] >> 16);
    }
}

void AudioCommonSaturate16Vec(const int32_t* x, int16_t* out, int16_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = sat16(x[i]);
    }
}

void AudioCommonShr32Vec(const int32_t* x, int32_t n, int16_t shift_right, int32_t* out)
{
    if (shift_right >= 0) {
        // Shifting an int by 32 or more is undefined. 31 gives the same result as any larger count
        // would: 0, or -1 for negative values.
        const int right = std::min<int>(shift_right, 31);
        map(x, n, out, [right](int32_t value) { return value >> right; });
        return;
    }
    // Clamped before the shift, so that vector code stays in lanes of 32 bits.
    const int left = std::min(-shift_right, 31);
    // Values beyond the limit shifted right would overflow, so they are replaced first. At left =
    // 31 the limits are 0 and -1: 7 becomes kMax32, -7 is raised to -1 and shifted to kMin32, and
    // 0 stays 0.
    map(x, n, out,
        [left](int32_t value) { return value > kMax32 >> left ? kMax32 : std::max(value, kMin32 >> left) << left; });
}

void AudioCommonVecMul(int32_t* out, const int32_t* x, int32_t gain, int32_t q, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        // Keeps the low 32 bits without clamping, so gain and q must be chosen to keep the results
        // in range.
        out[i] = mul_shift(x[i], gain, q);
    }
}

void AudioCommonSmoothAmplitude(int32_t* out, const int32_t* a, const int32_t* b, int16_t alpha_q15, int32_t n)
{
    const int32_t alpha_q31 = alpha_q15 * 65536;
    for (int32_t i = 0; i < n; ++i) {
        // alpha is the weight of a: 0 returns b exactly, and larger values hold on to more of a.
        // With a = 1000000, b = -77 and alpha = 16384, half the difference rounds to 500039 and
        // the result is 499962. The difference itself clamps when a and b are far apart.
        out[i] = add32(b[i], mul_round_q31(sub32(a[i], b[i]), alpha_q31));
    }
}

// ---- Levels ----

int32_t AudioCommonDb2Amp(int16_t db, int16_t invert)
{
    // 32768 / 20 rounded down: an amplitude is 10^(db / 20), and the product with db is that
    // exponent in Q15. 20 dB gives 32760, slightly under 1.0, so amplitudes come out a little low
    // there.
    constexpr int32_t kTwentiethQ15 = 1638;
    const int32_t amplitude_q15 = AudioCommonLexp10i(db * kTwentiethQ15);
    // 32768 is 1.0 in Q15, so this is the reciprocal: 65244 for 6 dB turns into 16457. Any value
    // of invert other than 1 leaves the amplitude as it is.
    return invert == 1 ? divide_q(32768, amplitude_q15, 15) : amplitude_q15;
}
TALKWELL_ALIAS(Zelvo_HHMF_DB2Amp, AudioCommonDb2Amp);

int32_t AudioCommonCalcRms(int32_t n, const int16_t* samples)
{
    constexpr int32_t kSilence = -90 * 32768;
    int64_t energy = 0;
    for (int32_t i = 0; i < n; ++i) {
        // One square is at most 2^30 and fits in int; the sum needs the 64 bits.
        energy += samples[i] * samples[i];
    }
    // Zero has no logarithm. An empty frame also ends here, before the logarithm of n is taken.
    if (energy == 0) {
        return kSilence;
    }
    // The root brings the energy into 32 bits, and doubling its decibels makes up for that.
    // Subtracting the decibels of n then turns the sum into a mean, and the last term makes a
    // full-scale frame come out near 0 dB.
    const int32_t sum_db = 2 * AudioCommon10xlog10Sq(sqrt64(energy), 0);
    return sum_db - AudioCommon10xlog10Sq(n, 0) - kLargestSampleDbQ15;
}

// gain = ((1 - alpha) xi + alpha sqrt(xi^2 + (xi + 1) xi / gamma)) / (xi + 1)
void AudioCommonMapGain(int16_t* gain, const int32_t* xi, const int32_t* gamma, int32_t n, int16_t alpha_q15,
                        int16_t floor_q15, int32_t* work)
{
    if (n < 1) {
        return;
    }
    // The work area needs 2n values. The ratio, the root and the weighted sum take turns in the
    // first n, which works because each loop reads element i before it overwrites it. The second
    // half keeps xi + 1 until the final division.
    int32_t* const ratio_q15 = work;
    int32_t* const xi_plus_1_q15 = work + n;
    int32_t* const weighted_q15 = work;  // takes the place of the ratio
    AudioCommonVecvec2iLdivideQ(xi, gamma, 15, n, ratio_q15);

    // The roots have a loop of their own, so that the processor overlaps them and the rest becomes vector code.
    int32_t* const root_q15 = work;
    for (int32_t i = 0; i < n; ++i) {
        xi_plus_1_q15[i] = add32(xi[i], 32768);
    }
    for (int32_t i = 0; i < n; ++i) {
        // Both products are Q15 times Q15, hence Q30, and the root is back in Q15. For xi = 1.0
        // and gamma = 2.0 this is 2 * 0.5 + 1 = 2, with the root 1.414.
        const int64_t square_q30 = int64_t{xi_plus_1_q15[i]} * ratio_q15[i] + int64_t{xi[i]} * xi[i];
        // Capping at kMax64 / 2 keeps the root below 2^31, so it fits in int32_t.
        root_q15[i] = sqrt64(std::min(square_q30, kMax64 / 2));
    }
    const int32_t alpha_q31 = alpha_q15 * 65536;
    // 32767 stands for 1.0. The clamp matters for a negative alpha, where the difference would
    // exceed 16 bits and the product 32.
    const int32_t rest_q31 = sat16(32767 - alpha_q15) * 65536;
    for (int32_t i = 0; i < n; ++i) {
        weighted_q15[i] = add32(mul_round_q31(xi[i], rest_q31), mul_round_q31(root_q15[i], alpha_q31));
    }
    AudioCommonVecvec2sLdivideQ(weighted_q15, xi_plus_1_q15, 15, n, gain);
    for (int32_t i = 0; i < n; ++i) {
        // The floor comes last, so it also lifts the gain of 0 that xi = 0 produces.
        gain[i] = std::max(gain[i], floor_q15);
    }
}

// ---- For hosts: nothing in the library calls these ----

int32_t AudioCommonMul(int32_t a, int32_t b, int32_t q)
{
    return mul_shift(a, b, q);
}

int32_t AudioMpyLlr(int32_t a, int32_t b)
{
    return mul_round_q31(a, b);
}

// Returns the largest value, whatever the name suggests. Here end is excluded, unlike last in
// AudioCommonMaxId32Vec, and x[first] is read even if the range is empty.
int32_t AudioCommonMin32Vec(const int32_t* x, int16_t first, int16_t end)
{
    int32_t largest = x[first];
    for (int32_t i = first + 1; i < end; ++i) {
        largest = std::max(largest, x[i]);
    }
    return largest;
}
TALKWELL_ALIAS(AudioSrecarCommonMin32Vec, AudioCommonMin32Vec);

int16_t AudioCommonAmp2Db(int32_t x, int16_t q)
{
    // Adding 1024, half a unit in Q11, before the shift rounds to the nearest whole decibel.
    const int32_t db_q11 = 20 * AudioCommonLlog10(x, q);
    return static_cast<int16_t>((db_q11 + 1024) >> 11);
}

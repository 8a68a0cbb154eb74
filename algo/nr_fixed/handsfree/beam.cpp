// The minimum-variance beam: in each bin the weights w = R^-1 a / (a^H R^-1 a) pass the
// steering direction a unchanged and as little as can be of the noise, whose covariance is R.
//
// Every bin has an exponent of its own: a noise falls by some 50 dB towards 8 kHz, and the
// inversion needs all the bits of a word.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/table_tools.h"
#include "algo/nr_fixed/handsfree/hfnr_state.h"

using namespace fix;
using namespace hfnr;

namespace {

// The share of a new frame in the noise covariance, Q20.
constexpr int32_t kOneQ20 = 1 << 20;
// A share of 0.3 lets the estimate settle within a few noise frames; 0.05 then averages over some
// twenty.
constexpr int32_t kFirstShareQ20 = qn(0.3, 20);
constexpr int32_t kLaterShareQ20 = qn(0.05, 20);
constexpr int kFirstUpdates = 16;
constexpr int kMostUpdates = 32760;

// One percent on top of the diagonal. A single frame gives a covariance of rank one, which has no
// inverse: with all entries 1 the determinant is 0, with 1.01 on the diagonal it is 0.000301.
constexpr int32_t kDiagonalLoadQ20 = qn(1.01, 20);
constexpr int kSilentExponent = 100;  // what a covariance fades to
// The beam may thus reach four times the full scale of the microphones' coarsest exponent.
constexpr int kBeamHeadroom = 2;      // bits; a beam above the microphone gives a gain of 1 anyway

constexpr uint32_t kHalfTurnsToTheDegreeQ25 = 186414;  // 2^30 / (180 * 32)
constexpr int32_t kOneOverPiQ31 = 683565287;

struct Complex64 {
    int64_t re, im;
};

Complex64 operator+(Complex64 a, Complex64 b)
{
    return {a.re + b.re, a.im + b.im};
}
Complex64 operator-(Complex64 a, Complex64 b)
{
    return {a.re - b.re, a.im - b.im};
}
// Both operands are widened first, so that nothing is lost before the sums are shifted back to 32
// bits.
Complex64 operator*(Complex32 a, Complex32 b)
{
    return {int64_t{a.re} * b.re - int64_t{a.im} * b.im, int64_t{a.re} * b.im + int64_t{a.im} * b.re};
}
Complex64 operator*(int32_t a, Complex32 b)
{
    return {int64_t{a} * b.re, int64_t{a} * b.im};
}
// The imaginary part must not be -2^31, whose negative does not fit. Normalised mantissas and the
// steering vectors keep to this.
Complex32 conj(Complex32 a)
{
    return {a.re, -a.im};
}
int64_t power(Complex32 a)
{
    return (a * conj(a)).re;
}
// Not the magnitude, but a word with the same top bit as the larger part, which is all that the
// headroom depends on: 5 and 3 give 7.
int64_t size_of(Complex64 a)
{
    return std::abs(a.re) | std::abs(a.im);
}
Complex32 shifted(Complex64 a, int right)
{
    return {static_cast<int32_t>(shr64(a.re, right)), static_cast<int32_t>(shr64(a.im, right))};
}

// Mantissas are kept below 2^29: then no sum of three complex products overflows.
int shift_for(int64_t size)
{
    // A size with 10 bits of headroom is below 2^53, and a shift of 24 brings it below 2^29. For
    // small sizes the result is negative, which means a shift to the left.
    return 34 - headroom64(size);
}

// The matrix is Hermitian: its diagonal is real and the upper triangle is the conjugate of the
// lower, so only the lower is kept.
struct WideCovariance {
    int64_t r11, r22, r33;
    Complex64 r21, r31, r32;
};

// All entries get the same shift, which keeps their ratios. The exponent counts fraction bits and
// drops by what is shifted out.
Covariance normalised(const WideCovariance& r, int exponent)
{
    const int64_t size =
        std::abs(r.r11) | std::abs(r.r22) | std::abs(r.r33) | size_of(r.r21) | size_of(r.r31) | size_of(r.r32);
    if (size == 0) {
        return {0, 0, 0, {}, {}, {}, kSilentExponent};
    }
    // The second term holds the exponent at 100 or below. A fading covariance then loses its
    // mantissa bits until it is zero, instead of being scaled up for ever.
    const int shift = std::max(shift_for(size), exponent - kSilentExponent);
    const auto word = [shift](int64_t x) { return static_cast<int32_t>(shr64(x, shift)); };
    return {word(r.r11),           word(r.r22),           word(r.r33),     shifted(r.r21, shift),
            shifted(r.r31, shift), shifted(r.r32, shift), exponent - shift};
}

// One bin of the three microphones.
struct Bin {
    Complex32 x[kMics];
    int exponent;
};

Bin bin_of(const Spectrum* spectra, int bin)
{
    // The microphones are aligned to the largest exponent, by shifts to the left in 64 bits, so no
    // bits are lost. Exponents 10, 12 and 11 give shifts of 2, 0 and 1. One common shift
    // afterwards keeps the ratios between microphones, on which the beam rests.
    const int finest = std::max({spectra[kMic1].exponent, spectra[kMic2].exponent, spectra[kMic3].exponent});
    Complex64 wide[kMics];
    int64_t size = 0;
    for (int mic = 0; mic < kMics; ++mic) {
        const int left = finest - spectra[mic].exponent;  // below 31
        wide[mic] = {shl64(spectra[mic][bin].re, left), shl64(spectra[mic][bin].im, left)};
        size |= size_of(wide[mic]);
    }
    const int shift = shift_for(size);
    return {{shifted(wide[kMic1], shift), shifted(wide[kMic2], shift), shifted(wide[kMic3], shift)}, finest - shift};
}

Covariance covariance_of(const Bin& bin)
{
    const auto& [x1, x2, x3] = bin.x;
    return normalised({power(x1), power(x2), power(x3), x2 * conj(x1), x3 * conj(x1), x3 * conj(x2)}, 2 * bin.exponent);
}

Covariance blended(const Covariance& old, const Covariance& fresh, int32_t fresh_share_q20)
{
    // The sum is formed at the smaller exponent, since the other operand can only be shifted down
    // to it. With 30 and 26 the old one moves 4 to the right, and the Q20 share makes the exponent
    // of the sum 46. A silent side, at 100, leaves the scale to the other.
    const int exponent = std::min(old.exponent, fresh.exponent);
    const auto real = [&](int32_t of_old, int32_t of_fresh) {
        return shr64(int64_t{kOneQ20 - fresh_share_q20} * of_old, old.exponent - exponent) +
               shr64(int64_t{fresh_share_q20} * of_fresh, fresh.exponent - exponent);
    };
    const auto complex = [&](Complex32 a, Complex32 b) { return Complex64{real(a.re, b.re), real(a.im, b.im)}; };
    return normalised({real(old.r11, fresh.r11), real(old.r22, fresh.r22), real(old.r33, fresh.r33),
                       complex(old.r21, fresh.r21), complex(old.r31, fresh.r31), complex(old.r32, fresh.r32)},
                      exponent + 20);
}

// Works on a copy: loading the stored covariance would add another percent with every frame.
Covariance loaded(Covariance r)
{
    for (int32_t* const diagonal : {&r.r11, &r.r22, &r.r33}) {
        *diagonal = mul_shift(*diagonal, kDiagonalLoadQ20, 20);
    }
    return r;
}

// The inverse but for its scale, which cancels in the weights.
Covariance adjugate_of(const Covariance& r)
{
    // Cofactors, again the lower triangle only. The exponent 0 is arbitrary, as the scale is
    // dropped.
    return normalised({int64_t{r.r22} * r.r33 - power(r.r32), int64_t{r.r11} * r.r33 - power(r.r31),
                       int64_t{r.r11} * r.r22 - power(r.r21), conj(r.r32) * r.r31 - r.r33 * r.r21,
                       r.r21 * r.r32 - r.r22 * r.r31, r.r31 * conj(r.r21) - r.r11 * r.r32},
                      0);
}

// Before the first noise, and with a microphone that is exactly silent, there is no inverse.
bool is_singular(const Covariance& r, const Covariance& adjugate)
{
    // Expanded along the first column. The adjugate has been rescaled, so only the sign of the
    // result has a meaning.
    const int64_t determinant =
        int64_t{r.r11} * adjugate.r11 + (conj(r.r21) * adjugate.r21).re + (conj(r.r31) * adjugate.r31).re;
    return determinant <= 0;
}

// w^H x, times 2^(exponent - bin.exponent). Microphone 1 itself where there are no weights.
Complex32 steer(const Covariance& noise, const Complex32* steering_q31, const Bin& bin, int exponent)
{
    // Solves for b = R^-1 a up to a factor, then divides b^H x by a^H b. The factor is in both and
    // cancels.
    const Covariance r = loaded(noise);
    const Covariance m = adjugate_of(r);
    const Complex32 a1 = steering_q31[kMic1];
    const Complex32 a2 = steering_q31[kMic2];
    // Microphone 3 is the phase reference; the steering table holds the other two relative to it.
    const Complex32 a3 = {kMax32, 0};
    const Complex32 b1 = shifted(m.r11 * a1 + conj(m.r21) * a2 + conj(m.r31) * a3, 32);
    const Complex32 b2 = shifted(m.r21 * a1 + m.r22 * a2 + conj(m.r32) * a3, 32);
    const Complex32 b3 = shifted(m.r31 * a1 + m.r32 * a2 + m.r33 * a3, 32);
    // Real but for rounding, because the matrix is Hermitian, so the imaginary part is dropped.
    const int64_t passed_q31 = (conj(a1) * b1 + conj(a2) * b2 + conj(a3) * b3).re;
    const int left = exponent - bin.exponent;
    if (is_singular(r, m) || passed_q31 <= 0) {
        return {shl32(bin.x[kMic1].re, left), shl32(bin.x[kMic1].im, left)};
    }

    const Complex64 sum = conj(b1) * bin.x[kMic1] + conj(b2) * bin.x[kMic2] + conj(b3) * bin.x[kMic3];
    const int sum_shift = shift_for(size_of(sum));
    const int passed_shift = shift_for(passed_q31);
    const Complex32 numerator = shifted(sum, sum_shift);
    const Recip passed = make_recip(static_cast<int32_t>(shr64(passed_q31, passed_shift)));
    // Undoes both normalising shifts, makes up for the Q31 of the divisor and moves from the bin's
    // exponent to the beam's. With left -2 and shifts of 30 and 32, q is 27.
    const int q = left + 31 + sum_shift - passed_shift;
    return {divide_by(numerator.re, 1, passed, q), divide_by(numerator.im, 1, passed, q)};
}

// 2^32 is a full turn.
int32_t turn_of(int32_t degrees_q5)
{
    // Unsigned arithmetic wraps modulo a full turn, so negative angles work too: 90 degrees are
    // 2880 and give about 2^30, and -90 gives about -2^30.
    return static_cast<int32_t>(2 * kHalfTurnsToTheDegreeQ25 * static_cast<uint32_t>(degrees_q5));
}

void find_steering(AudioHfnrState& state)
{
    const int32_t against_pair_q5 = state.steeringDegreesQ5 - state.params.angleOffsetDegreesQ5;
    const int32_t cosines_q31[kPairs] = {
        AudioCommonCos(turn_of(against_pair_q5 >= 0 ? against_pair_q5 : 360 * kDegreeQ5 - against_pair_q5)),
        AudioCommonSin(turn_of(state.steeringDegreesQ5))};
    const int32_t spacings_q15[kPairs] = {state.params.spacing13MetresQ15, state.params.spacing23MetresQ15};
    for (int bin = 0; bin < state.bins; ++bin) {
        for (int pair = 0; pair < kPairs; ++pair) {
            // Q7 radians per metre times Q15 metres make Q22. The product must fit 32 bits, which
            // at bin 256 holds for spacings below about 3.5 m.
            const int32_t lead_radians_q22 =
                mul_round_q31(zelvo_hfnr_phasic_diff[bin] * spacings_q15[pair], cosines_q31[pair]);
            const int32_t lead = mul_shift(lead_radians_q22, kOneOverPiQ31, 22);  // wraps at a full turn
            // -1.0 would have no conjugate.
            state.steeringQ31[bin][pair] = {AudioCommonCos(lead), std::max(AudioCommonSin(lead), -kMax32)};
        }
    }
}

}  // namespace

extern "C" {

// Rounded radians per metre in Q7. The last bin gives 18703, which fits 16 bits.
constinit const std::array<int16_t, 257> zelvo_hfnr_phasic_diff =
    fixed_frame::rounded_table<int16_t, 257>([](int bin) { return 128 * 2 * constmath::kPi * 31.25 * bin / 344; });

void Zelvo_Hfnr_Mvdr(AudioHfnrState* state, const Spectrum* spectra)
{
    find_directions(*state);
    // The steering vectors are computed in the first frame only; a later change of angle or
    // spacing does not reach them.
    if (state->frameCount == 1) {
        find_steering(*state);
    }
    const int32_t share_q20 = state->updateCount < kFirstUpdates ? kFirstShareQ20 : kLaterShareQ20;
    Spectrum& beam = state->beam;
    beam.exponent =
        std::min({spectra[kMic1].exponent, spectra[kMic2].exponent, spectra[kMic3].exponent}) - kBeamHeadroom;
    for (int k = 0; k < state->bins; ++k) {
        const Bin bin = bin_of(spectra, k);
        Covariance& noise = state->noise[k];
        // The first noise frame sets every bin outright, whatever its own flag says, as there is
        // nothing yet to blend with.
        if (state->noiseFrame && state->updateCount == 0) {
            noise = covariance_of(bin);
        } else if (state->noiseBins[k]) {
            noise = blended(noise, covariance_of(bin), share_q20);
        }
        // Comes after the update, so noise in this very frame already shapes the weights applied
        // to it.
        const Complex32 y = steer(noise, state->steeringQ31[k], bin, beam.exponent);
        beam.words[2 * k] = y.re;
        beam.words[2 * k + 1] = y.im;
    }
    // Counted after the loop, so that all bins of the first noise frame still see 0. The count
    // stops at its limit, far above the 16 that matter for the share.
    if (state->noiseFrame && state->updateCount < kMostUpdates) {
        ++state->updateCount;
    }
}

}  // extern "C"

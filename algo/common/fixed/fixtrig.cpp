// Sines, the arc tangent, a second-order filter section and the design of a
// crossover.
#include "algo/common/fixed/fixblocks.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

namespace {

// The nearest of the table's 512 angles, and the way from there in Q31 radians,
// once halved and once whole.
struct TableAngle {
    int32_t sine;
    int32_t cosine;
    int32_t half_rest;
    int32_t rest;
};

TableAngle nearest_table_angle(int32_t angle)
{
    // The clamped sum leaves the last half step below half a turn at entry 255.
    const uint32_t k = (static_cast<uint32_t>(add32(angle, 1 << 22)) >> 23) & 511;
    const auto offset = static_cast<int32_t>(static_cast<uint32_t>(angle) - (k << 23));
    constexpr int32_t kRadiansQ31 = 13176832;  // pi * 2^22
    const auto rest_q22 = static_cast<uint32_t>(mul_round_q31(offset, kRadiansQ31));
    return {G_AUDIO_COMMON_SINTAB32[k], G_AUDIO_COMMON_SINTAB32[(k + 128) & 511], static_cast<int32_t>(rest_q22 << 8),
            static_cast<int32_t>(rest_q22 << 9)};
}

}  // namespace

// s + d c - d^2 s / 2
int32_t AudioCommonSin(int32_t angle)
{
    const TableAngle t = nearest_table_angle(angle);
    const int32_t slope = sub32(t.cosine, mul_round_q31(t.sine, t.half_rest));
    return add32(t.sine, mul_round_q31(slope, t.rest));
}

// c - d s - d^2 c / 2
int32_t AudioCommonCos(int32_t angle)
{
    const TableAngle t = nearest_table_angle(angle);
    const int32_t slope = add32(t.sine, mul_round_q31(t.cosine, t.half_rest));
    return sub32(t.cosine, mul_round_q31(slope, t.rest));
}

// CORDIC: turns a vector of the right length by ever smaller known angles until
// the wanted one is reached.
int32_t AudioCommonSincos(uint32_t angle, int32_t* cosine)
{
    constexpr uint32_t kQuarterTurn = (1u << 30) - 1;
    constexpr int32_t kStartLength = 1304065735;  // 0.607253 in Q31 undoes the growth of all steps
    uint32_t z = 0;
    int32_t x = kStartLength;
    int32_t y = 0;
    if (angle < kQuarterTurn) {
        z = angle + kQuarterTurn;
    } else if (angle < 3 * kQuarterTurn) {
        z = angle - kQuarterTurn;
        x = -kStartLength;
    } else {
        z = angle + (1u << 30) + 3;
    }
    for (int i = 0; i <= 30; ++i) {
        const int32_t dx = y >> i;
        const int32_t dy = x >> i;
        const auto step = static_cast<uint32_t>(G_AUDIO_COMMON_ATAN_TABLE[i]);
        if (z < kQuarterTurn) {
            x = wrap_add32(x, dx);
            y = wrap_sub32(y, dy);
            z += step;
        } else {
            x = wrap_sub32(x, dx);
            y = wrap_add32(y, dy);
            z -= step;
        }
    }
    if (cosine != nullptr) {
        *cosine = x;
    }
    return y;
}

// CORDIC the other way round: turns the vector onto the x axis and adds up the
// angles. Large vectors near the diagonal outgrow 32 bits and lose accuracy.
void fix::angles_of_q25(const int32_t* pairs, int32_t n, int32_t* angles_q25)
{
    constexpr int32_t kPiQ25 = 105414357;
    uint32_t along[kBlockValues];
    int32_t across[kBlockValues];
    int32_t turned_q25[kBlockValues];
    for (int32_t k = 0; k < n; ++k) {
        const int norm = std::min(norm32(pairs[2 * k]), norm32(pairs[2 * k + 1]));
        along[k] = static_cast<uint32_t>(shl32(abs32(pairs[2 * k]), norm) >> 1);
        across[k] = shl32(abs32(pairs[2 * k + 1]), norm) >> 1;
        turned_q25[k] = 0;
    }
    for (int i = 0; i <= 24; ++i) {
        const int32_t step_q25 = G_AUDIO_COMMON_ATAN2TAB[i];
        for (int32_t k = 0; k < n; ++k) {
            // A factor, not a branch: which way the next turn goes can't be predicted.
            const int32_t way = (across[k] >> 31) | 1;
            const auto along_part = static_cast<uint32_t>(way * (across[k] >> i));
            across[k] -= way * static_cast<int32_t>(along[k] >> i);  // towards 0 by less than 2^31
            along[k] = std::min<uint32_t>(along[k] + along_part, kMax32);
            turned_q25[k] += way * step_q25;
        }
    }
    for (int32_t k = 0; k < n; ++k) {
        const int32_t x = pairs[2 * k];
        const int32_t y = pairs[2 * k + 1];
        const int32_t upper_q25 = x < 0 ? kPiQ25 - turned_q25[k] : y == 0 ? 0 : turned_q25[k];
        angles_q25[k] = y < 0 ? -upper_q25 : upper_q25;
    }
}

[[gnu::flatten]] int32_t AudioCommonAtan2(int32_t x, int32_t y)
{
    const int32_t pair[2] = {x, y};
    int32_t angle_q25 = 0;
    angles_of_q25(pair, 1, &angle_q25);
    return angle_q25;
}

namespace {

// y = b0 x + s1;  s1 = b1 x - a1 y + s2;  s2 = b2 x - a2 y
[[gnu::always_inline]] inline void run_section(const int32_t* b, const int32_t* a, const int32_t* in, int32_t* out,
                                               int64_t* state, int32_t n, int state_shift, int output_shift,
                                               int feedback_shift)
{
    const int32_t b0 = b[0], b1 = b[1], b2 = b[2], a1 = a[1], a2 = a[2];
    int64_t s1 = state[0];
    int64_t s2 = state[1];
    for (int32_t i = 0; i < n; ++i) {
        const int32_t x = in[i];
        const int32_t y = round_high32(shl64(add64(s1, shl64(mul2_32(b0, x), state_shift)), output_shift));
        s1 = sub64(add64(s2, shl64(mul2_32(b1, x), state_shift)), shl64(mul2_32(a1, y), feedback_shift));
        s2 = sub64(shl64(mul2_32(b2, x), state_shift), shl64(mul2_32(a2, y), feedback_shift));
        out[i] = y;
    }
    state[0] = s1;
    state[1] = s2;
}

}  // namespace

void AudioCommonFilter(const int32_t* b, const int32_t* a, const int32_t* in, int32_t* out, int64_t* state,
                       int32_t /*ignored*/, const AudioCommonFilterFormat* format, int32_t /*ignored2*/, int32_t n)
{
    // From the format of the products, Q(bQ + inQ + 1), to that of the output above 32 bits.
    const int to_output = format->outQ - format->inQ - format->bQ + 31;
    const bool states_as_products = format->mode == 0 || format->mode == 1;
    const int state_shift = states_as_products ? 0 : to_output;
    const int output_shift = states_as_products ? to_output : 0;
    const int feedback_shift = format->mode == 0   ? 0
                               : format->mode == 1 ? format->bQ + format->inQ - format->aQ - format->outQ
                                                   : 31 - format->aQ;
    if (format->mode == 0) {  // the usual one: with two shifts known, the loop is half as long
        run_section(b, a, in, out, state, n, 0, output_shift, 0);
    } else {
        run_section(b, a, in, out, state, n, state_shift, output_shift, feedback_shift);
    }
}

void AudioCommonCrossOverFilterCoefs(int32_t rate, int32_t corner_hz, int32_t* low, int32_t* high, int32_t* den,
                                     int16_t q)
{
    // 2^32 / rate; any other rate gives a corner at 0 Hz.
    const uint32_t turns_per_hz = rate == 8000 ? 536871 : rate == 16000 ? 268435 : rate == 32000 ? 134218 : 0;
    int32_t cosine = 0;
    const int32_t sine = AudioCommonSincos(static_cast<uint32_t>(corner_hz) * turns_per_hz, &cosine);

    constexpr int32_t kOne = 1 << 30;
    const int32_t cos_q30 = cosine >> 1;
    const int32_t alpha_q30 = round_high32(int64_t{sine} * kHalfRootQ31);  // sin / (2 Q) with Q = 1 / sqrt(2)
    const int32_t a0_q30 = add32(alpha_q30, kOne);

    low[1] = divide_q(sub32(kOne, cos_q30), a0_q30, q);
    low[0] = low[1] >> 1;
    high[1] = divide_q(sub32(-cos_q30, kOne), a0_q30, q);
    high[0] = neg32(high[1]) >> 1;
    den[0] = divide_q(cos_q30, a0_q30, q + 1);
    den[1] = neg32(divide_q(sub32(kOne, alpha_q30), a0_q30, q));
}

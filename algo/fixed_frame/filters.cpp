/*
 * Runs 16-bit and 32-bit frames through integer recursive filters. A section loads its history
 * from the caller's state, works on local copies and stores them at the end, so a signal may be
 * cut into consecutive calls. The band split sends even and odd samples through two all-pass
 * chains and takes their sum and difference. The multi-band gain peels off the lowest band with
 * one crossover after another, and a crossover runs the 16-bit section twice for its low path and
 * twice for its high path.
 */
#include "algo/fixed_frame/filters.h"

#include <algorithm>

#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// The two branches of the half-band filter: in phase below a quarter of the rate, opposed above.
constexpr int32_t kOddBranchQ16[] = {6418, 36982, 57261};
constexpr int32_t kEvenBranchQ16[] = {21333, 49062, 63010};
// Samples of at most 2^15 become 2^25 with these bits, which leaves six bits of headroom in the
// all-passes.
constexpr int kBranchFractionBits = 10;

struct History {
    int32_t older;
    int32_t newer;
};

History unpack(int64_t word)
{
    return {static_cast<int32_t>(word), high32(word)};
}

int64_t pack(History history)
{
    // The older value is added unsigned so that a negative one borrows nothing from the upper
    // half: {older -1, newer 2} gives 2 * 2^32 + 0xFFFFFFFF, which unpacks to the same pair.
    return int64_t{history.newer} * (int64_t{1} << 32) + static_cast<uint32_t>(history.older);
}

// Squares the response of one section. The second pass works in place on the first one's output
// and needs a history of its own.
void filter_twice(const int16_t* in, int16_t* out, const int32_t* feedback_q20, const int32_t* numerator_q20,
                  int64_t (&state)[2][2], int32_t n)
{
    AudioCommonFilt16Order2(in, out, feedback_q20, numerator_q20, &state[0][kHistoryIn], &state[0][kHistoryOut], n);
    AudioCommonFilt16Order2(out, out, feedback_q20, numerator_q20, &state[1][kHistoryIn], &state[1][kHistoryOut], n);
}

void add_band(int16_t* sum, const int16_t* band, int16_t gain_q10, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        // Gains are Q10, so 1024 is unity. The running sum is clamped after each band, not just at
        // the end.
        sum[i] = add16(sum[i], sat16(shr_round32(band[i] * gain_q10, 10)));
    }
}

}  // namespace

extern "C" {

void AudioCommonFilt16Order2(const int16_t* in, int16_t* out, const int32_t* feedback_q20, const int32_t* numerator_q20,
                             int64_t* state_x, int64_t* state_y, int32_t n)
{
    const int64_t c1 = feedback_q20[0];
    const int64_t c2 = feedback_q20[1];
    const int64_t b0 = numerator_q20[0];
    const int64_t b1 = numerator_q20[1];
    History x = unpack(*state_x);
    History y = unpack(*state_y);
    for (int32_t i = 0; i < n; ++i) {
        // Q15 samples times Q20 coefficients give the Q35 sums below; shifting by 20 returns to
        // Q15.
        const int32_t in_q15 = in[i] * 32768;
        // The latest output comes last: it is what each sample has to wait for.
        const int64_t known_q35 = add64(add64(b0 * (int64_t{in_q15} + x.older), b1 * x.newer), c2 * y.older);
        const int64_t sum_q35 = add64(known_q35, c1 * y.newer);
        x = {x.newer, in_q15};
        y = {y.newer, sat32(sum_q35 >> 20)};
        // Only the output is rounded and clamped to 16 bits. The recursion goes on from the Q15
        // value, which has room for twice the 16-bit range.
        out[i] = sat16(shr_round32(y.newer, 15));
    }
    *state_x = pack(x);
    *state_y = pack(y);
}

void AudioCommonFiltOrder2(const int32_t* in, int32_t* out, const int16_t* feedback_q12, const int16_t* numerator_q12,
                           int32_t* state_x, int32_t* state_y, int32_t n)
{
    const int64_t a2 = feedback_q12[0];
    const int64_t a1 = feedback_q12[1];
    const int64_t b0 = numerator_q12[0];
    const int64_t b2 = numerator_q12[2];
    const int64_t b1 = numerator_q12[3];
    History x = {state_x[1], state_x[0]};
    History y = {state_y[1], state_y[0]};
    for (int32_t i = 0; i < n; ++i) {
        // The factor 64 lifts the Q12 input terms to Q18, where Q12 feedback times Q6 outputs
        // already lies.
        const int64_t sum_q18 = 64 * (b0 * in[i] + b1 * x.newer + b2 * x.older) + a2 * y.older + a1 * y.newer;
        x = {x.newer, in[i]};
        // Towards zero, so that the filter comes to rest in silence.
        y = {y.newer, sat32((sum_q18 >> 12) + (sum_q18 < 0 ? 1 : 0))};
        out[i] = shr_round32(y.newer, 6);
    }
    state_x[0] = x.newer;
    state_x[1] = x.older;
    state_y[0] = y.newer;
    state_y[1] = y.older;
}

void AudioCommonApFilter(int32_t* in, int32_t n, int32_t* out, const int32_t* coefs_q16, AudioCommonApState* state)
{
    // All three sections in one pass: their recursions then overlap in the processor.
    AudioCommonApState sections = *state;
    for (int32_t i = 0; i < n; ++i) {
        int32_t value = in[i];
        for (int k = 0; k < 3; ++k) {
            auto& last = sections.last[k];
            // The right side is complete before `last` changes, so it still reads the previous
            // input and output: y = x1 + c (x - y1).
            last = {value, sat32(last.in + ((int64_t{coefs_q16[k]} * sub32(value, last.out)) >> 16))};
            value = last.out;
        }
        // `in` receives the second section's output before `out` is written; with one buffer for
        // both, the final value must come last.
        in[i] = sections.last[1].out;
        out[i] = value;
    }
    *state = sections;
}

void AudioCommonAnalysisQmf(const int16_t* in, int32_t n, int16_t* low, int16_t* high, AudioCommonApState* odd_state,
                            AudioCommonApState* even_state, int32_t* work)
{
    const int32_t half = n / 2;
    int32_t* const odd = work;
    int32_t* const even = work + half;
    // Both branches are copied out before a band is written, which is what lets `low` share the
    // input's memory.
    for (int32_t i = 0; i < half; ++i) {
        even[i] = in[2 * i] * (1 << kBranchFractionBits);
        odd[i] = in[2 * i + 1] * (1 << kBranchFractionBits);
    }
    AudioCommonApFilter(odd, half, odd, kOddBranchQ16, odd_state);
    AudioCommonApFilter(even, half, even, kEvenBranchQ16, even_state);
    for (int32_t i = 0; i < half; ++i) {
        // One bit more than the branches carry halves the sum: two branches at 10000 give 10000
        // again.
        low[i] = sat16(shr_round32(add32(odd[i], even[i]), kBranchFractionBits + 1));
        high[i] = sat16(shr_round32(sub32(odd[i], even[i]), kBranchFractionBits + 1));
    }
}

void AudioCommonCrossover(const int16_t* in, int16_t* low, int16_t* high, int32_t n, AudioCommonCrossoverGroup* group)
{
    // The low path has to come first: `high` may be the input buffer, and the second call then
    // overwrites it.
    filter_twice(in, low, group->feedbackQ20, group->lowPassQ20, group->lowState, n);
    filter_twice(in, high, group->feedbackQ20, group->highPassQ20, group->highState, n);
}

void AudioCommonMultiBandGain(const int16_t* in, int16_t* out, AudioCommonCrossoverGroup* groups,
                              const int16_t* gains_q10, int32_t crossovers, int32_t n, int16_t* work)
{
    int16_t* const band = work;
    int16_t* const above = work + n;
    // The input is saved before `out` is cleared, so the two may be the same buffer.
    std::copy_n(in, n, above);
    std::fill_n(out, n, 0);
    for (int32_t j = 0; j < crossovers; ++j) {
        // `above` is both input and high output: it shrinks to what lies over this crossover and
        // feeds the next one.
        AudioCommonCrossover(above, band, above, n, &groups[j]);
        add_band(out, band, gains_q10[j], n);
    }
    // What remains above the last crossover is the top band, hence one gain more than crossovers.
    add_band(out, above, gains_q10[crossovers], n);
}

}  // extern "C"

// The uplink's overlap-add, and the histories of both directions.
//
//   this block      G |   L   |   L   |   L   | G       A filtered block rings G samples beyond both its
//   history1   -------+-------+-------+ G               ends; what rings before it lies at the end of the
//   history2   -------+-------+ G                       transform. The frame that comes out begins G
//   history3   -------+ G                               samples before the block.
//                   [  out  )
#include <algorithm>

#include "algo/chain_fixed/eq/eq_state.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_eq;

void fixed_eq::adapt_histories(AudioEqFirState& s, int fraction_bits, int extension, bool downlink)
{
    const Arrays arrays = arrays_of(s);
    int32_t* const end = arrays.history1 + history_words(s.frameLen);
    if (fraction_bits != s.historyFractionBits) {
        AudioCommonShr32Vec(arrays.history1, history_words(s.frameLen), sat16(s.historyFractionBits - fraction_bits),
                            arrays.history1);
        s.historyFractionBits = fraction_bits;
    }
    if (extension > s.historyExtension) {
        // What the shorter extension didn't write is left from long ago.
        const int third = downlink ? 0 : 2 * s.historyExtension;
        const int second = downlink ? s.historyExtension + s.fftLen / 2 - s.frameLen : third + s.frameLen;
        std::fill(arrays.history1 + second + s.frameLen, arrays.history2, 0);
        std::fill(arrays.history2 + second, arrays.history3, 0);
        std::fill(arrays.history3 + third, end, 0);
    }
    s.historyExtension = extension;
}

void Zelvo_EQ_FIR_Win_3Frame(const int32_t* block, int32_t* out, int32_t fraction_bits, int32_t extension,
                             AudioEqFirState* state)
{
    const Arrays arrays = arrays_of(*state);
    const int frame_len = state->frameLen;
    const int edges = 2 * extension;
    for (int k = 0; k < edges; ++k) {
        const int32_t older = add32(add32(arrays.history1[k], arrays.history2[k]), arrays.history3[k]);
        const int32_t sample = block[k < extension ? state->fftLen - extension + k : k - extension];
        out[k] = shr_round32(add32(older, sample), fraction_bits);
    }
    for (int k = edges; k < frame_len; ++k) {
        const int32_t older = add32(arrays.history1[k], arrays.history2[k]);
        out[k] = shr_round32(add32(older, block[k - extension]), fraction_bits);
    }
    std::copy_n(arrays.history2 + frame_len, edges, arrays.history3);
    std::copy_n(arrays.history1 + frame_len, frame_len + edges, arrays.history2);
    std::copy_n(block + frame_len - extension, 2 * frame_len + edges, arrays.history1);
}

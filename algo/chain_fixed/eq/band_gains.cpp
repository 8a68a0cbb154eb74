// The downlink's gains that others ask for: the noise-adaptive volume's bands, and the de-esser's.
#include <algorithm>
#include <span>

#include "algo/chain_fixed/eq/deesser_state.h"
#include "algo/chain_fixed/eq/eq_state.h"
#include "algo/chain_fixed/eq/fir_design.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;
using namespace fixed_eq;

namespace {

constexpr int kMostBands = kSubbandRmsBands + 1;
constexpr int kHighestEdgeBin = 1024;
// 10^(80/40) = 100, and 100 * 2^24 is about 1.68e9, below 2^31.
constexpr int32_t kLargestGainDbQ15 = 80 * 32768;  // its root still fits Q24

struct Segment {
    int32_t lastBin;
    int32_t gainDbQ15;
};

struct Curve {
    Segment segments[kMostBands + 2];  // the de-esser's edges may cut two bands in two
    int count = 0;

    void add(int32_t last_bin, int32_t gain_db_q15) { segments[count++] = {last_bin, gain_db_q15}; }
    std::span<Segment> all() { return {segments, static_cast<size_t>(count)}; }
};

Curve volume_curve(const AudioCommonSubbandRmsState& subbands, int top_bin)
{
    Curve curve;
    // One flat segment at 0 dB, so that the de-esser has a curve to cut.
    if (subbands.active == 0) {
        curve.add(top_bin, 0);
        return curve;
    }
    const int bands = std::clamp(subbands.bandCount, 1, kMostBands);
    for (int band = 0; band < bands; ++band) {
        // The last band runs to the top bin, and no edge is read for it.
        curve.add(band + 1 < bands ? subbands.bandEdges[band] : top_bin, subbands.bandGainDbQ15[band]);
    }
    return curve;
}

// The segments from `first` to before `end` lie in the de-esser's band.
struct CutCurve {
    Curve curve;
    int first = 0;
    int end = 0;
};

CutCurve cut_at_edges(Curve volume, const AudioDeesserState& deesser)
{
    CutCurve cut;
    for (const Segment& band : volume.all()) {
        // 0 means not cut yet, which works because count is at least 1 after an add. With bands
        // ending at 40 and 128 and the de-esser at 60 and 100, the segments end at 40, 60, 100 and
        // 128, first is 2 and end is 3: bins 61 to 100 are de-essed.
        if (cut.first == 0 && deesser.lowerBin <= band.lastBin) {
            cut.curve.add(deesser.lowerBin, band.gainDbQ15);
            cut.first = cut.curve.count;
        }
        if (cut.end == 0 && deesser.upperBin <= band.lastBin) {
            cut.curve.add(deesser.upperBin, band.gainDbQ15);
            cut.end = cut.curve.count;
        }
        cut.curve.add(band.lastBin, band.gainDbQ15);
    }
    return cut;
}

int32_t format_for(std::span<const Segment> segments)
{
    // The loudest gain, rounded down to whole dB and not below 0, picks the format: 6.9 dB counts
    // as 6, and a curve of nothing but cuts as 0.
    return Zelvo_EQ_GetQ_Coe(std::max(std::ranges::max(segments, {}, &Segment::gainDbQ15).gainDbQ15 >> 15, 0));
}

int32_t root_gain_q24(int32_t gain_db_q15)
{
    constexpr int32_t kSmallestGainDbQ15 = -320 * 32768;  // its root is 0 in Q24
    // Dividing by 40 instead of 20 gives the square root of the amplitude gain: 20 dB becomes
    // 3.16, not 10. The 9 further bits turn Q15 dB into a Q24 exponent.
    return AudioCommonExp10(divide_q(std::clamp(gain_db_q15, kSmallestGainDbQ15, kLargestGainDbQ15), 40, 9), 24);
}

}  // namespace

int32_t Zelvo_EQ_Gain_Apply(int32_t* spectrum, int32_t* exponent, AudioEqFirState* state,
                            const AudioCommonSubbandRmsState* subbands, const AudioDeesserState* deesser, int32_t* work)
{
    const bool deessing = deesser != nullptr && deesser->gainDbQ15 != 0;
    if (subbands->active == 0 && !deessing) {
        return kAudioEqOk;
    }
    const int top_bin = state->bins - 1;
    const Curve volume = volume_curve(*subbands, top_bin);
    CutCurve cut = deessing ? cut_at_edges(volume, *deesser) : CutCurve{volume};
    // Only as many segments as there were bands decide the format: a louder one above them clamps.
    const int32_t q = format_for(cut.curve.all().first(volume.count));
    for (int i = cut.first; i < cut.end; ++i) {
        cut.curve.segments[i].gainDbQ15 = add32(cut.curve.segments[i].gainDbQ15, deesser->gainDbQ15);
    }

    int first_bin = 0;
    for (const Segment& segment : cut.curve.all()) {
        // Leaves before the filter, with the spectrum and its exponent as they were.
        if (segment.lastBin > kHighestEdgeBin) {
            return kAudioEqSegmentBeyondSpectrum;
        }
        first_bin = lay_step(work, first_bin, std::min(segment.lastBin, top_bin), root_gain_q24(segment.gainDbQ15));
    }
    auto* const response = reinterpret_cast<int16_t*>(work);
    // Gains, response and the design's working space share one buffer, so the gains can no longer
    // be read after this call.
    Zelvo_DEQ_Init_Coe_FFT_common(response, work, state->rateHz, q, 0, work);
    // The filter is not told q, so the exponent takes up the difference from Q15: with q = 13 it
    // goes down by 2.
    Zelvo_DEQ_FIR_Filter(spectrum, response, state->bins);
    *exponent += q - 15;
    return kAudioEqOk;
}

// The beam as one real gain for each bin, lowered further where noise is heard.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/handsfree/hfnr_state.h"

using namespace fix;
using namespace hfnr;

namespace {

// Depth, smoothing factor and mean gain keep 0.9 of themselves in a frame.
constexpr int16_t kKeepQ15 = q15(0.9);
constexpr int16_t kTakeQ15 = q15(0.1);
constexpr int16_t kTowardsSlowQ15 = q15(0.095);  // the factor goes to 0.95 in noise
constexpr int16_t kTowardsQuickQ15 = q15(0.07);  // and to 0.7 in speech

constexpr int kMagnitudeBits = 8;    // of fraction; one more where the high-pass has halved the signal
constexpr int kFirstSteeredBin = 3;  // below 100 Hz the microphones hear the same

void find_beam_gains(const AudioHfnrState& state, Frame& frame, Microphone reference)
{
    const int fraction_bits = (state.params.switches & kHfnrHighPass) != 0 ? kMagnitudeBits + 1 : kMagnitudeBits;
    Zelvo_Hfnr_CalcSpec(&frame.spectra[reference], state.bins, fraction_bits, frame.reference);
    Zelvo_Hfnr_CalcSpec(&state.beam, state.bins, fraction_bits, frame.beam);
    AudioCommonVecvec2sLdivideQ(frame.beam, frame.reference, 15, state.bins, frame.beamGainsQ15);
}

void follow_frame_class(AudioHfnrState& state)
{
    const auto deepest_q15 = static_cast<int16_t>(state.noiseFrame ? state.params.floorDepthQ8 * 128 : 0);
    state.depthQ15 = add16(mul_q15(state.depthQ15, kKeepQ15), mul_q15(deepest_q15, kTakeQ15));
    state.keepQ15 = add16(mul_q15(state.keepQ15, kKeepQ15), state.noiseFrame ? kTowardsSlowQ15 : kTowardsQuickQ15);
}

// Returns the mean of the gains.
int16_t lower_further(AudioHfnrState& state, const int16_t* beam_gains_q15, int16_t* gains_q15)
{
    const auto floor_q15 = static_cast<int16_t>(state.params.gainFloorQ8 * 128);
    const auto half_ceiling_q15 = [&](int bin) { return (state.noiseBins[bin] ? floor_q15 : kMax16) >> 1; };
    int32_t sum = 0;
    state.furtherGainsQ15[0] = beam_gains_q15[0];
    for (int bin = 1; bin < state.bins; ++bin) {
        // 1.25 G^2 depth + 1 - depth
        const int16_t square_q15 = mul_q15(beam_gains_q15[bin], beam_gains_q15[bin]);
        int16_t wanted_q15 =
            add16(mul_q15(add16(square_q15, square_q15 / 4), state.depthQ15), sub16(kMax16, state.depthQ15));
        wanted_q15 = std::max(wanted_q15, floor_q15);
        wanted_q15 = std::min(wanted_q15, sat16(half_ceiling_q15(bin) + half_ceiling_q15(bin - 1)));

        int16_t& further_q15 = state.furtherGainsQ15[bin];
        further_q15 = add16(mul_q15(state.keepQ15, further_q15), mul_q15(sub16(kMax16, state.keepQ15), wanted_q15));
        gains_q15[bin] = mul_q15(beam_gains_q15[bin], further_q15);
        sum += gains_q15[bin];
    }
    return sat16(sum >> state.meanShift);
}

// The spectrum carries the noise reducer's gains already: the lower of both is to be the whole.
void take_out_earlier_gains(const AudioHfnrState& state, const int32_t* earlier_q15, int16_t* gains_q15)
{
    for (int bin = kFirstSteeredBin; bin < state.bins; ++bin) {
        gains_q15[bin] = sat16(divide_q(std::min<int32_t>(earlier_q15[bin], gains_q15[bin]), earlier_q15[bin], 15));
    }
    std::fill_n(gains_q15, kFirstSteeredBin, gains_q15[kFirstSteeredBin]);
}

}  // namespace

int16_t hfnr::find_gains(AudioHfnrState& state, Frame& frame, int16_t* gains_q15)
{
    Zelvo_HFNR_vecCopyINT16ToINT32(gains_q15, state.bins, frame.limitsQ15);
    find_beam_gains(state, frame, gains_q15[kHfnrSwap] == 1 ? kMic3 : kMic1);
    follow_frame_class(state);
    const int16_t mean_q15 = lower_further(state, frame.beamGainsQ15, gains_q15);
    state.meanGainQ15 = add16(mul_q15(state.meanGainQ15, kKeepQ15), mul_q15(mean_q15, kTakeQ15));
    take_out_earlier_gains(state, frame.limitsQ15, gains_q15);
    return mean_q15;
}

extern "C" void Zelvo_HFNR_vecCopyINT16ToINT32(const int16_t* from, int32_t count, int32_t* to)
{
    std::copy_n(from, std::max(count, 0), to);
}

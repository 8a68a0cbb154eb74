// Where a frame's sound comes from, and each bin's: the delays of the two microphone pairs,
// from the spectra of three short blocks that overlap by half.
#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/delay.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/table_tools.h"
#include "algo/fixed_frame/tables.h"
#include "algo/nr_fixed/handsfree/hfnr_state.h"
#include "algo/nr_fixed/shared/hann_window.h"

using namespace fix;
using namespace hfnr;

namespace {

// Sound travels 344 m/s. By band.
constexpr int32_t kSamplesToTheMetreQ9[] = {11907, 23814};
// 344 / 8000 and 344 / 16000 metres: 0.043 * 32768 = 1409 at 8 kHz, half of that at 16 kHz.
constexpr int32_t kMetresToTheSampleQ15[] = {1409, 705};

// The phases of the cross-spectra are unwrapped in Q25, so half a turn and a whole one are needed
// in the same unit.
constexpr int32_t kPiQ25 = 105414357;
constexpr int32_t kTurnQ25 = 210828710;

// The right shift that leaves a word of `size`. It is even, so that a root halves an exponent exactly.
int even_shift_for(int64_t size)
{
    // Clearing the lowest bit rounds down for negative shifts too, so the result never outgrows
    // the word. For 2^62 the headroom is 0, 33 becomes 32 and 2^30 is left. A negative shift moves
    // a small value up.
    return (33 - headroom64(size)) & ~1;
}

// Needs the windows that Zelvo_Hfnr_PreProcess has filled. It borrows buffers[0], which
// Zelvo_Hfnr_Gcc_Angle uses for its phases, so all blocks have to be done before the first angle
// is sought.
void transform_blocks(AudioHfnrState& state)
{
    const int length = state.shortFftLength;
    const int16_t* const window_q15 =
        state.band == kRateIndex16k ? zelvo_hfnr_mvdrWinCoef_16k.data() : zelvo_hfnr_mvdrWinCoef_8k.data();
    int32_t* const windowed = state.direction.buffers[0];
    for (int mic = 0; mic < kMics; ++mic) {
        for (int block = 0; block < kShortBlocks; ++block) {
            ShortSpectrum& spectrum = state.direction.blocks[mic][block];
            // At 16 kHz the blocks start at 0, 128 and 256 and reach to 512, so the last one runs
            // past the 480 samples into the zeros behind them.
            AudioCommonWindowPre(state.windows[mic] + block * length / 2, window_q15, length, length, windowed);
            // Each block gets an exponent of its own; sum_products has to level them before it can
            // add.
            spectrum.exponent = Zelvo_hfnr_FFT(length, windowed, spectrum.words);
        }
    }
}

// The sum of x conj(y) over the blocks; of a power only the real part.
template <int kParts>
void sum_products(const ShortSpectrum* x, const ShortSpectrum* y, int bins, ScaledBins<kParts>& sums)
{
    // Six products of up to 2^62 go into one sum. Shifted down by at least 2 they come to 6 * 2^60
    // at most, which stays below 2^63.
    constexpr int kRoomForTheSum = 2;  // bits
    int exponents[kShortBlocks];
    for (int block = 0; block < kShortBlocks; ++block) {
        exponents[block] = x[block].exponent + y[block].exponent;
    }
    // The smallest exponent belongs to the coarsest block, and the others are brought down to it.
    // Exponents 10, 12 and 40 give 8, and shifts of 2, 4 and 32.
    const int exponent = std::ranges::min(exponents) - kRoomForTheSum;
    for (int bin = 0; bin < bins; ++bin) {
        int64_t parts[2] = {};
        for (int block = 0; block < kShortBlocks; ++block) {
            const Complex32 a = x[block][bin];
            const Complex32 b = y[block][bin];
            // Shifting a 64-bit value by 64 or more is undefined, so a block that is far weaker
            // stops at 63 and practically drops out.
            const int shift = std::min(exponents[block] - exponent, 63);
            parts[0] += (int64_t{a.re} * b.re >> shift) + (int64_t{a.im} * b.im >> shift);
            // Where x and y are the same spectrum the two products are equal and this part is
            // exactly 0, so it doesn't disturb the shift of a power.
            parts[1] += (int64_t{a.im} * b.re >> shift) - (int64_t{a.re} * b.im >> shift);
        }
        // The OR has the top bit of the larger part, so one shift fits both and their ratio, the
        // phase, is kept.
        const int shift = even_shift_for(std::abs(parts[0]) | std::abs(parts[1]));
        for (int part = 0; part < kParts; ++part) {
            sums.mantissas[kParts * bin + part] = static_cast<int32_t>(shr64(parts[part], shift));
        }
        sums.exponents[bin] = static_cast<int8_t>(exponent - shift);
    }
}

// Both sides are Q30, and twice 32768 * 16384 still fits in 32 bits. With a ratio of 0.5 a sound
// from 0 degrees gives -2^30 < 0, noise; one from 90 degrees gives 0 < -2^29, which is false. A
// tie counts as the talker.
bool comes_from_elsewhere(int16_t cos13_q15, int16_t cos23_q15, int32_t ratio_q14)
{
    return cos13_q15 * 32768 < 2 * cos23_q15 * ratio_q14;
}

}  // namespace

// The powers of all three microphones come before the pairs, because each pair's angle is
// normalised by its own microphone's power and by that of microphone 3.
void hfnr::find_directions(AudioHfnrState& state)
{
    DirectionWork& work = state.direction;
    const int short_bins = state.shortFftLength / 2 + 1;
    transform_blocks(state);
    for (int mic = 0; mic < kMics; ++mic) {
        sum_products(work.blocks[mic], work.blocks[mic], short_bins, work.powers[mic]);
    }
    const int32_t spacings_q15[kPairs] = {state.params.spacing13MetresQ15, state.params.spacing23MetresQ15};
    int16_t cosines_q15[kPairs];
    for (int pair = 0; pair < kPairs; ++pair) {
        // Microphone 3 comes first in the product, so its lead gives a positive phase and with it
        // a positive cosine.
        sum_products(work.blocks[kMic3], work.blocks[pair], short_bins, work.crosses[pair]);
        cosines_q15[pair] = Zelvo_Hfnr_Gcc_Angle(&state, pair, spacings_q15[pair]);
        zelvo_Hfnr_PhaseUnwrapScale(work.crosses[pair].mantissas, short_bins, spacings_q15[pair],
                                    work.cosinesQ15[pair]);
    }
    const int32_t ratio_q14 = state.params.directionRatioQ14;
    state.noiseFrame = comes_from_elsewhere(cosines_q15[kMic1], cosines_q15[kMic2], ratio_q14);
    for (int bin = 0; bin < state.bins; ++bin) {
        // A bin is judged on its own only within a noise frame; in the talker's frame every flag
        // is cleared.
        state.noiseBins[bin] = state.noiseFrame && comes_from_elsewhere(work.cosinesQ15[kMic1][bin],
                                                                        work.cosinesQ15[kMic2][bin], ratio_q14);
    }
}

extern "C" {

constinit const std::array<int16_t, 256> zelvo_hfnr_mvdrWinCoef_16k = hann_window<256>();
constinit const std::array<int16_t, 128> zelvo_hfnr_mvdrWinCoef_8k = hann_window<128>();
// The bins are 31.25 Hz apart at both rates: 344 / (2 pi * 31.25) = 1.752 m, or 28704 in Q14,
// divided by the bin. Bin 0 takes the value of bin 1 to avoid a division by zero.
constinit const std::array<int16_t, 257> zelvo_hfnr_phasic_diff_reciprocal =
    fixed_frame::rounded_table<int16_t, 257>([](int bin) { return 28704.0 / std::max(bin, 1); });

// Turns the normalised cross-spectrum back into a correlation over time, whose peak gives the
// delay, and the delay over the spacing gives the cosine. It reads the powers and crosses that
// find_directions left and changes only the two buffers.
int16_t Zelvo_Hfnr_Gcc_Angle(AudioHfnrState* state, int pair, int32_t spacing_metres_q15)
{
    DirectionWork& work = state->direction;
    const int16_t length = state->shortFftLength;
    int32_t* const phases = work.buffers[0];
    int32_t* const correlation = work.buffers[1];
    // The correlation's buffer serves as work space here, before the inverse FFT fills it.
    zelvo_Hfnr_Gcc_Cxy(work.powers[kMic3].mantissas, work.powers[pair].mantissas, work.crosses[pair].mantissas,
                       work.powers[kMic3].exponents, work.powers[pair].exponents, work.crosses[pair].exponents, phases,
                       length / 2 + 1, correlation);
    Zelvo_hfnr_IFFT(length, phases, correlation);
    int32_t peak_index = 0;
    const int32_t peak = zelvo_Hfnr_VecMaxItemInt32(correlation, length, &peak_index);
    const int32_t delay_q10 =
        sub32((length / 2 + 1) * 1024, AudioCommonGccInterpTde(correlation, peak_index, peak, length / 2, length, 1));

    // A delay longer than the way between the microphones is taken as sound along their axis. At
    // 16 kHz 2818 (0.086 m) allows 2 * 23814 * 2818 >> 15 = 4095, just under four samples.
    if (abs32(delay_q10) > 2 * kSamplesToTheMetreQ9[state->band] * spacing_metres_q15 >> 15) {
        return delay_q10 < 1 ? kMin16 : kMax16;
    }
    // Q10 times Q15, doubled and shifted by 11, is Q15 again. Two samples at 16 kHz are 2048 * 2 *
    // 705 >> 11 = 1410, half of a spacing of 2818.
    const int32_t way_metres_q15 = 2 * delay_q10 * kMetresToTheSampleQ15[state->band] >> 11;
    return sat16(divide_q(way_metres_q15, spacing_metres_q15, 15));
}

// Fills 2 * short_bins - 1 cosines, one for each bin of the frame. The bins must be taken in
// rising order, as each phase is unwrapped against the one before.
void zelvo_Hfnr_PhaseUnwrapScale(const int32_t* cross, int32_t short_bins, int32_t spacing_metres_q15,
                                 int16_t* cosines_q15)
{
    // Below 1.6 cm it doesn't fit, and must not turn negative.
    const int32_t per_metre_q9 = sat16(divide_q(kMax16, spacing_metres_q15, 9));
    const auto store = [&](int bin, int32_t phase_q23) {
        // Metres to the radian (Q14) times spacings to the metre (Q9), doubled, is Q24. For bin 32
        // and a spacing of 2818 this is 2 * 897 * 5953, or 0.64 to the radian, so a quarter turn
        // comes out as a cosine of 1.
        const int32_t per_radian_q24 = sat32(int64_t{2} * zelvo_hfnr_phasic_diff_reciprocal[bin] * per_metre_q9);
        cosines_q15[bin] = sat16(high32(int64_t{phase_q23} * per_radian_q24));
    };
    int32_t before_q25 = AudioCommonAtan2(cross[0], cross[1]);
    int32_t turns_q25 = 0;
    store(0, before_q25);
    for (int bin = 1; bin < short_bins; ++bin) {
        const int32_t phase_q25 = AudioCommonAtan2(cross[2 * bin], cross[2 * bin + 1]);
        const int32_t jump_q25 = phase_q25 - before_q25;
        // A step of more than half a turn is taken as a wrap. From 3.0 to -3.0 radians the step is
        // -6.0, so a turn is added and the phase goes on at 3.28.
        turns_q25 = add32(turns_q25, jump_q25 > kPiQ25 ? -kTurnQ25 : jump_q25 < -kPiQ25 ? kTurnQ25 : 0);
        before_q25 = phase_q25;
        // A short bin is as wide as two of the frame's.
        const int32_t unwrapped_q23 = add32(phase_q25, turns_q25) >> 2;
        // Short bin 128 fills bins 255 and 256, so 129 short bins cover all 257.
        store(2 * bin - 1, unwrapped_q23);
        store(2 * bin, unwrapped_q23);
    }
}

// Needs at least one value, since values[*index] is read in any case.
int32_t zelvo_Hfnr_VecMaxItemInt32(const int32_t* values, int32_t count, int32_t* index)
{
    *index = static_cast<int32_t>(std::max_element(values, values + count) - values);
    return values[*index];
}

void zelvo_Hfnr_Gcc_Cxy(const int32_t* auto_a, const int32_t* auto_b, const int32_t* cross, const int8_t* exponents_a,
                        const int8_t* exponents_b, const int8_t* cross_exponents, int32_t* out_q16, int32_t bins,
                        int32_t* work)
{
    AudioCommonGccCxy(auto_a, auto_b, cross, out_q16, bins, work);
    for (int word = 0; word < 2 * bins; ++word) {
        const int bin = word / 2;
        // The call above saw mantissas only. The root halves the sum of the two powers' exponents,
        // which are even, so nothing is lost: 20, 24 and a cross exponent of 21 give a shift of 1
        // to the left.
        out_q16[word] = shl32(out_q16[word], (exponents_a[bin] + exponents_b[bin]) / 2 - cross_exponents[bin]);
    }
}

// ---- For hosts: nothing in the library calls these ----

void zelvo_Hfnr_Complex_Conj_MultSelf(const int32_t* spectrum, int32_t bins, int32_t spectrum_exponent,
                                      int32_t* mantissas, int8_t* exponents)
{
    for (int bin = 0; bin < bins; ++bin) {
        const int64_t power = power64(spectrum[2 * bin], spectrum[2 * bin + 1]);
        const int shift = even_shift_for(power);
        mantissas[bin] = static_cast<int32_t>(shr64(power, shift));
        // For 3 - 4i with exponent 1 the power 25 is shifted up by 26 and gets exponent 28: 25 *
        // 2^26 / 2^28 = 6.25.
        exponents[bin] = static_cast<int8_t>(2 * spectrum_exponent - shift);
    }
}

}  // extern "C"

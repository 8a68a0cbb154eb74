/*
 * Designs the equaliser's frequency responses from gains in dB and applies them to spectra. Gains
 * are laid over the bins as square roots in Q24, turned into an impulse response, cut short by a
 * window and transformed back. The squared magnitude of the result is the gain of each bin, which
 * is why the roots go in. The response is stored in 16 bits with a Q chosen from the largest gain,
 * and the filter needs that same Q to undo the scaling.
 */
#include "algo/chain_fixed/eq/fir_design.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "algo/chain_fixed/eq/bins.h"
#include "algo/common/constmath.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/table_tools.h"

using namespace fix;
using namespace fixed_eq;

namespace {

// A larger beta lowers the window's side lobes but smears the response over more bins.
constexpr double kKaiserBeta = 8;

template <int kTaps>
constexpr std::array<int16_t, kTaps> rising_window_q14()
{
    // The argument runs from -1 at the first entry to 0 at the last, so this is the rising half,
    // ending on the peak of 16384, which is 1.0 in Q14.
    return fixed_frame::rounded_table<int16_t, kTaps>(
        [](int i) { return 16384 * constmath::kaiser(kKaiserBeta, i / (kTaps - 1.0) - 1); });
}

}  // namespace

// Each table spans 5 ms at its rate: 40 samples at 8 kHz, 80 at 16 kHz, 160 at 32 kHz.
constexpr std::array<int16_t, 40> Zelvo_EQ_FIR_swin_8k = rising_window_q14<40>();
constexpr std::array<int16_t, 80> Zelvo_EQ_FIR_swin_16k = rising_window_q14<80>();
constexpr std::array<int16_t, 160> Zelvo_EQ_FIR_swin_32k = rising_window_q14<160>();

namespace {

struct Design {
    int16_t fftLen;
    std::span<const int16_t> windowQ14;
};

// A rate other than 8000 or 16000 gets the 32 kHz design. The FFT length grows with the rate, so a
// bin is 31.25 Hz wide in all three.
Design design_at(int32_t rate)
{
    if (rate == 8000) {
        return {256, Zelvo_EQ_FIR_swin_8k};
    }
    return rate == 16000 ? Design{512, Zelvo_EQ_FIR_swin_16k} : Design{1024, Zelvo_EQ_FIR_swin_32k};
}

// Alternating signs put the impulse response's peak in the middle of the block. From the top down, so
// that the spectrum may lie over the gains.
void centred_spectrum(const int32_t* gains_q24, int top_bin, int32_t* spectrum)
{
    for (int k = top_bin; k >= 0; --k) {
        const int32_t gain_q24 = gains_q24[k];
        spectrum[2 * k] = k % 2 == 0 ? gain_q24 : neg32(gain_q24);
        // Real gains without an imaginary part give an impulse response that is symmetric about
        // its peak.
        spectrum[2 * k + 1] = 0;
    }
}

// Q24 in, Q16 out, and exactly symmetric about `middle`.
void window_taps(int32_t* taps, int middle, std::span<const int16_t> window_q14, int tap_shift)
{
    // Each step of the shift halves the window: 40, 20, 10. A shift out of range leaves no taps,
    // and the response becomes 0 throughout.
    const int half = tap_shift >= 0 && tap_shift <= 30 ? static_cast<int>(window_q14.size()) >> tap_shift : 0;
    const int first = middle - half + 1;
    std::fill(taps, taps + first, 0);
    for (int i = 0; i < half; ++i) {
        // Q24 times Q14, shifted by 22, is Q16. The index always ends on the window's last entry,
        // so the peak keeps its weight: with a shift of 1 at 8 kHz, i = 19 reads entry 39 for tap
        // 128.
        taps[first + i] = mul_shift(taps[first + i], window_q14[((i + 1) << tap_shift) - 1], 22);
    }
    // Tap 0 has no mirror image; it was cleared above.
    std::reverse_copy(taps + 1, taps + middle, taps + middle + 1);
}

}  // namespace

int32_t Zelvo_DEQ_Init_Coe_FFT_common(int16_t* out, const int32_t* gains_q24, int32_t rate, int32_t q,
                                      int16_t tap_shift, int32_t* work)
{
    const Design design = design_at(rate);
    const int top_bin = design.fftLen / 2;
    // The spectrum takes fftLen / 2 + 1 complex bins, hence fftLen + 2 words; the scratch area
    // starts behind it.
    int32_t* const fft_work = work + design.fftLen + 2;

    centred_spectrum(gains_q24, top_bin, work);
    AudioCommonIfftPro(work, work, design.fftLen, 5, fft_work);
    window_taps(work, top_bin, design.windowQ14, tap_shift);
    const int32_t exponent = AudioCommonFftPro(work, work, design.fftLen, fft_work);

    // The powers are in Q32 times 4^exponent. They wait behind the spectrum, and are copied as bytes:
    // `out` may lie over it.
    const int shift = sat16(32 + 2 * int64_t{exponent} - q);
    for (int k = 0; k <= top_bin; ++k) {
        // Squaring removes the alternating signs and leaves a real gain. With exponent 0 and q =
        // 14 the shift is 18, so a power of 2^32 becomes 16384, or 1.0.
        fft_work[k] = sat16(shr64(power64(work[2 * k], work[2 * k + 1]), shift));
    }
    for (int k = 0; k <= top_bin; ++k) {
        const auto gain = static_cast<int16_t>(fft_work[k]);
        std::memcpy(out + k, &gain, sizeof(gain));
    }
    return 0;
}

// Picks the finest Q in which the largest gain still fits 16 bits: 6 dB is 1.995, or about 32690
// in Q14. Even 0 dB would overflow Q15, so that is kept for negative gains.
int32_t Zelvo_EQ_GetQ_Coe(int32_t largest_gain_db)
{
    if (largest_gain_db < 0) {
        return 15;
    }
    return largest_gain_db <= 6 ? 14 : largest_gain_db <= 12 ? 13 : largest_gain_db <= 18 ? 12 : 10;
}

// Dividing by 40 instead of 20 yields the root of the amplitude gain: 20 dB becomes half a decade,
// 3.16, and its square is 10.
int32_t Zelvo_EQ_FIR_get_gain(int32_t value, int32_t q)
{
    // Beyond these the result is 0 or the largest there is, and far beyond them the power would wrap.
    constexpr int32_t kLimitQ12 = 5 * 4096;
    const int32_t decades_q12 = std::clamp(divide_q(shl32(value, sub32(12, q)), 40, 0), -kLimitQ12, kLimitQ12);
    return shl32(AudioCommonExp10(decades_q12, 12), 12);
}

void Zelvo_DEQ_FreqPnt_Gain_Sqrt(int32_t* out_q24, const int8_t* gains_db, const int32_t* edges_hz, int32_t bands,
                                 int32_t range_low_hz, int32_t range_high_hz, int32_t range_gain_db)
{
    int first_bin = 0;
    for (int band = 0; band < bands; ++band) {
        // The returned bin is where the next band starts, so the edges have to be in rising order.
        first_bin = lay_step(out_q24, first_bin, bin_of(edges_hz[band]), Zelvo_EQ_FIR_get_gain(gains_db[band], 0));
    }
    const auto range_db = static_cast<int8_t>(range_gain_db);
    if (range_db != 0 && bands > 0) {
        const int32_t range_q24 = Zelvo_EQ_FIR_get_gain(range_db, 0);
        // Stops at the last band's edge, since bins above it were not laid.
        const int last_bin = bin_of(std::min(range_high_hz, edges_hz[bands - 1]));
        for (int k = bin_of(std::max(range_low_hz, 0)); k <= last_bin; ++k) {
            // Multiplying roots adds the decibels: 6 dB in a band and 6 dB for the range make 12
            // dB once squared.
            out_q24[k] = sat32((int64_t{out_q24[k]} * range_q24) >> 24);
        }
    }
}

void Zelvo_DEQ_FIR_Filter(int32_t* spectrum, const int16_t* response, int32_t bins)
{
    Zelvo_DEQ_FIR_Filter_Q(spectrum, response, 15, bins);
}

void Zelvo_DEQ_FIR_Filter_Q(int32_t* spectrum, const int16_t* response, int32_t q, int32_t bins)
{
    // Shifting a 64-bit value by a negative count or by 64 and more is undefined.
    const int shift = std::clamp(q, 0, 63);
    for (int k = 0; k < bins; ++k) {
        // Both parts get the same real gain, so the phase stays as it was.
        spectrum[2 * k] = sat32((int64_t{spectrum[2 * k]} * response[k]) >> shift);
        spectrum[2 * k + 1] = sat32((int64_t{spectrum[2 * k + 1]} * response[k]) >> shift);
    }
}

int32_t Zelvo_EQ_FIR_get_POWER(const int32_t* spectrum, int32_t exponent, int32_t fft_length, int32_t bins,
                               int32_t samples, const void* /*unused*/)
{
    // By Parseval's theorem a spectrum's energy grows with the FFT length, so each doubling takes
    // one bit off the scale.
    const int scale_bits = fft_length <= 256 ? 19 : fft_length <= 512 ? 18 : 17;
    const int64_t energy = energy2_64(spectrum, 2 * bins);
    // A step of the exponent is a factor of 4 in energy, hence two bits: at length 256 an exponent
    // of 3 leaves 19 - 6 = 13.
    return divide_q(high32(shl64(energy, sat16(scale_bits - 2 * int64_t{exponent}))), samples, 0);
}

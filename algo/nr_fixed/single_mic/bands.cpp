// From bins to ANR's bands and back, and the levels of bands.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

// A raised cosine whose sum is 1.0 in Q15.
const std::array<int16_t, 31> zelvo_anr_xi_win_global = {
    20,   79,   174,  301,  455,  632,  826,  1026, 1222, 1416, 1593, 1747, 1874, 1969, 2028, 2048,
    2028, 1969, 1874, 1747, 1593, 1416, 1222, 1026, 826,  632,  455,  301,  174,  79,   20};

namespace {

// Levels here are 5 ln(power), not decibels: a doubling of the power adds 3.47 and not 3.01.
// Compare them only with thresholds on the same scale.
constexpr int32_t kLevelPerOctaveQ16 = 227130;  // 5 ln 2
constexpr int32_t kSixDbQ15 = db_q15(6.0);
constexpr int32_t kFullScaleDbQ15 = db_q15(90.3);
// The first 80 bands end at bin 128 with either band index, so that levels from both are
// comparable.
constexpr int kLevelBands = 80;
constexpr int kFirstUpperLevelBand = 10;

// Calls visit(band, first bin, width) for every band, and returns their number. The
// widths are constants in each loop, so that the loops unroll.
template <typename Visit>
int for_each_band(int band_index, Visit visit)
{
    // Both counters run on from one width to the next. Index 0 gives 48 + 24 + 8 + 1 = 81 bands,
    // any other 48 + 24 + 24 + 8 + 1 = 105.
    int band = 0;
    int bin = 0;
    const auto up_to = [&](int end_bin, auto width) {
        for (; bin < end_bin; bin += width) {
            visit(band++, bin, width);
        }
    };
    up_to(48, std::integral_constant<int, 1>{});
    up_to(96, std::integral_constant<int, 2>{});
    up_to(band_index == 0 ? 128 : 192, std::integral_constant<int, 4>{});
    // For index 0 this adds nothing, as `bin` has already reached 128.
    up_to(band_index == 0 ? 128 : 256, std::integral_constant<int, 8>{});
    // The bin at half the sampling rate is a band of its own.
    visit(band++, bin, 1);
    return band;
}

// Every bin of a band gets the same value, without interpolation; 129 or 257 values are written.
template <typename T>
void spread_over_bins(const T* band_values, int band_index, T* bin_values)
{
    for_each_band(band_index,
                  [=](int band, int bin, int width) { std::fill_n(bin_values + bin, width, band_values[band]); });
}

// 2 sum(v^2) of values with `fraction_bits`, in dB re full scale. Ends at about -85 dB.
int32_t energy_db_q15(int64_t energy, int fraction_bits)
{
    // Shifted up before the top word is taken, so that weak energies keep their precision. The
    // exponent undoes this: with 15 fraction bits and a headroom of 20 it is 24 - 12 = 12.
    const int headroom = headroom64(energy >> 8);
    const int exponent = (2 * fraction_bits - 6) - (32 - headroom);
    const int32_t scale = exponent < 0 ? 0 : shl32(1, exponent);
    return AudioCommon10log10(high32(shl64(energy >> 8, headroom))) - AudioCommon10log10(scale) - kFullScaleDbQ15 +
           kSixDbQ15;
}

}  // namespace

// Powers are added before the root, so a band's magnitude grows with its width: four equal bins
// give twice the magnitude of one.
void Zelvo_ANR_BinToBand(const int32_t* power, int32_t* magnitude, int16_t band_index, int16_t power_exponent,
                         void* /*work*/)
{
    int32_t sums[kAnrMaxBands];
    const int bands =
        for_each_band(band_index, [&](int band, int bin, int width) { sums[band] = sum32(power + bin, 0, width); });
    anr::magnitudes_of_powers(sums, bands, power_exponent, magnitude);
}

// Raises the caller's band gains to the least gains in place before spreading them. Gains of 0
// therefore come out as the floor itself.
void Zelvo_ANR_BandToBin(const AudioAnrState* state, int16_t* band_gains_q15, int32_t /*unused*/,
                         int16_t* bin_gains_q15)
{
    Zelvo_ANR_SetMinVecShort(band_gains_q15, state->bandCount, state->minGainsQ15);
    spread_over_bins(band_gains_q15, state->bandIndex, bin_gains_q15);
}

void Zelvo_ANR_BandToBin_INT(const int32_t* band_values, int16_t band_index, int32_t* bin_values)
{
    spread_over_bins(band_values, band_index, bin_values);
}

// Means of four bands from band 1 on, and of two above 3 kHz.
void Zelvo_ANR_DecSubbands(const int32_t* magnitude, int32_t* summaries)
{
    constexpr int kOfFour = 18;
    const int32_t* band = magnitude + 1;
    for (int i = 0; i < kOfFour; ++i, band += 4) {
        // Each term is shifted before adding, so that four large bands cannot overflow. The price
        // is truncation: four bands of 3 give 0.
        summaries[i] = (band[0] >> 2) + (band[1] >> 2) + (band[2] >> 2) + (band[3] >> 2);
    }
    for (int i = kOfFour; i < kAnrSummaries; ++i, band += 2) {
        summaries[i] = (band[0] >> 1) + (band[1] >> 1);
    }
}

// `work` needs n + 30 words. The input is copied there first, so `out` may be `in`. Zeros beyond
// both ends pull the edges down: with the window above, a constant 1000 gives about 531 at the
// first point.
void Zelvo_ANR_Smooth31Point(const int32_t* in, const int16_t* window_q15, int32_t n, int32_t* out, int32_t* work)
{
    constexpr int kReach = 15;
    std::fill_n(work, kReach, 0);
    std::copy_n(in, n, work + kReach);
    std::fill_n(work + kReach + n, kReach, 0);

    // Tap by tap over a block of outputs, which makes vector code.
    constexpr int kBlock = 128;
    for (int32_t first = 0; first < n; first += kBlock) {
        const int count = std::min(kBlock, n - first);
        // 31 products of 32 by 16 bits stay below 2^52.
        int64_t sums[kBlock] = {};
        for (int tap = 0; tap <= 2 * kReach; ++tap) {
            const int32_t weight_q15 = window_q15[tap];
            for (int i = 0; i < count; ++i) {
                sums[i] += int64_t{work[first + tap + i]} * weight_q15;
            }
        }
        for (int i = 0; i < count; ++i) {
            out[first + i] = sat32(sums[i] >> 15);
        }
    }
}

// 5 ln(x / 2^e) in Q16. x = 1024 gives 34.7 with e = 0 and 20.8 with e = 4. An x of 1 or less
// gives 0 whatever e is, but a large e can still make the result negative, so callers that need a
// floor must set it.
int32_t zelvo_anr_10log_sq(int32_t x, int16_t e)
{
    const int32_t level_q16 = scale_round_q15(AudioCommonLog2(x), kLevelPerOctaveQ16);
    return level_q16 > 0 ? sat32(level_q16 - int64_t{e} * kLevelPerOctaveQ16) : 0;
}

// Taking the top word divides by 2^(32 - headroom), which the exponent makes good. A sum of 2^40
// has a headroom of 22, leaves 2^30 and passes on e - 10, and 30 + 10 is 40 again.
int32_t anr_level_of_sum(int64_t sum, int e)
{
    const int headroom = headroom64(sum);
    return zelvo_anr_10log_sq(high32(shl64(sum, headroom)), sat16(e + headroom - 32));
}

void Zelvo_ANR_CalcSpecDb(const AudioAnrState* /*unused*/, const int32_t* bands, int16_t shift, int32_t* full_db_q15,
                          int32_t* upper_db_q15, void* /*work*/)
{
    // Four spare bits leave room for the sum of the squares.
    const int32_t largest = *std::max_element(bands, bands + kLevelBands);
    // Values below 2^27 have squares below 2^54; 80 of these, doubled, stay below 2^62.
    const int down = std::max(4 - norm32(largest), 0);
    int32_t values[kLevelBands];
    AudioCommonShr32Vec(bands, kLevelBands, static_cast<int16_t>(down), values);

    // Each bit of a positive `shift` takes 6 dB off, so 3 takes 18 dB; a negative one counts as 0.
    const auto level_from = [&](int first) {
        return sub32(energy_db_q15(energy2_64(values + first, kLevelBands - first), 15 - down),
                     sat32(int64_t{std::max<int>(shift, 0)} * kSixDbQ15));
    };
    *full_db_q15 = level_from(0);
    *upper_db_q15 = level_from(kFirstUpperLevelBand);
}

// Smoothed levels in six bands, of the near end's noise and of the far end's speech.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/levels.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;

namespace {

constexpr int32_t kFollowQ31 = q31(0.05);  // weight of each frame: 200 ms
// Half a spectrum holds half of the power, and a squared sine window averages one half. Together
// that is a quarter, which 6 dB make up for.
constexpr int32_t kOffsetDb = 6;
constexpr int32_t kRaisedOffsetDb = 11;
constexpr int32_t kQuietestTiltDb = -39;

// 500, 1000, 2000, 4000, 6000 and 8000 Hz, counted in bins and in the bands of ANR.
constexpr int16_t kBinEdges[kSubbandRmsBands] = {16, 32, 64, 128, 192, 256};
// Both tables give the end of each band, exclusive; a band starts where the one before ends, and
// the first at 0.
constexpr int16_t kAnrBandEdges[kSubbandRmsBands] = {16, 48, 72, 80, 92, 104};
constexpr int32_t kNarrowBands = 4;
constexpr int32_t kWideBins = 257;

// energy / normaliser / 4^exponent; never 0, so that it has a logarithm.
int32_t mean_power(int64_t energy, int32_t normaliser, int32_t exponent)
{
    // Shifting the energy up before taking its high word keeps 31 significant bits, and the
    // quotient's shift undoes this. An energy of 2^40 has 22 bits of headroom and becomes 2^30;
    // with exponent 0 the shift is 32 - 22 = 10, which gives 2^40 / normaliser again.
    const int headroom = headroom64(energy);
    const int32_t power = divide_q(high32(shl64(energy, headroom)), normaliser, 32 - headroom - 2 * exponent);
    return power == 0 ? 1 : power;
}

// Full scale, 32768 squared or 2^30, is 0 dB, and the smallest power, 1, is -90 dB. The result is
// rounded to whole decibels.
int32_t power_db(int32_t power_q30)
{
    return shr_round32(10 * AudioCommonLlog10(power_q30, 30), 11);
}

// What the ear hears in each band: its own power and some of the others'.
void spread_to_db(const int32_t* powers, int32_t bands, int32_t offset_db, int32_t* levels_db)
{
    for (int32_t i = 0; i < bands; ++i) {
        const auto& shares_q15 = G_AUDIO_COMMON_SUBBANDRMSCOEF[static_cast<size_t>(i)];
        // A share in Q15 times a 31-bit power needs up to 46 bits, so the sum is kept in 64 and
        // limited only after the shift.
        int64_t sum_q15 = 0;
        for (int32_t k = 0; k < bands; ++k) {
            sum_q15 += int64_t{shares_q15[static_cast<size_t>(k)]} * powers[k];
        }
        levels_db[i] = offset_db + power_db(sat32(sum_q15 >> 15));
    }
}

// All bands are divided by the same normaliser, not by their own width, so the results are each
// band's part of the total power. `values` must reach up to the last edge, and `powers` holds the
// smoothed values from frame to frame.
void follow_bands(const int32_t* values, const int16_t* edges, int32_t bands, int32_t normaliser, int32_t exponent,
                  int32_t alpha_q31, int32_t* powers)
{
    int32_t first = 0;
    for (int32_t i = 0; i < bands; ++i) {
        AudioCommonCalcRmsQ(values + first, edges[i] - first, normaliser, exponent, alpha_q31, &powers[i]);
        first = edges[i];
    }
}

void measure_far_end(AudioCommonSubbandRmsState& state, const int32_t* spectrum, int32_t exponent,
                     const fixed_frame::Geometry& geometry, int32_t bands, int32_t* amplitudes)
{
    const int32_t half = geometry.fftLen / 2;
    const int32_t normaliser = geometry.win20Len * geometry.fftLen;
    // The shift by -exponent turns the amplitudes into whole sample units, so that exponent 0 is
    // right for the sums below. This writes half + 1 values to scratch, though the total leaves
    // out the last one.
    AudioCommonQuickAmplitude(spectrum, static_cast<uint32_t>(half + 1), -exponent, amplitudes);
    follow_bands(amplitudes, kBinEdges, bands, normaliser, 0, kFollowQ31, state.bandPowA);
    std::copy_n(state.bandPowA, bands, state.bandPowCopy);
    spread_to_db(state.bandPowA, bands, kOffsetDb, state.bandDbA);
    state.totalDbA =
        kOffsetDb + power_db(AudioCommonCalcRmsQ(amplitudes, half, normaliser, 0, kFollowQ31, &state.totalPowA));
}

}  // namespace

extern "C" {

void AudioCommonSubbandRms(const int32_t* values, int32_t rate, int32_t type, int32_t exponent,
                           AudioCommonSubbandRmsState* state, void* scratch)
{
    const int32_t rate_index = AudioCommonNormalizeSampleRate(rate);
    // An unknown rate leaves the state as it was.
    if (rate_index < 0) {
        return;
    }
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(rate_index);
    // At 8 kHz the spectrum ends at 4000 Hz, the end of the fourth band; the levels of the upper
    // two aren't updated then.
    const int32_t bands = rate_index == kRateIndex8k ? kNarrowBands : kSubbandRmsBands;

    switch (type) {
        case kSubbandFarEndSpectrum:
            measure_far_end(*state, values, exponent, geometry, bands, aligned_work<int32_t>(scratch));
            break;
        case kSubbandNoiseBins:
        case kSubbandNoiseBinsRaised:
            // Noise per bin and noise per band go through the same calculation and share the
            // state's smoothed powers; only edges, normaliser and offset differ.
            AudioCommonCalcSubbandRms(state, values, kBinEdges[bands - 1], bands, exponent, kFollowQ31,
                                      geometry.win30Len * (rate_index == kRateIndex32k ? kWideBins : geometry.fftLen),
                                      kBinEdges, type == kSubbandNoiseBins ? kOffsetDb : kRaisedOffsetDb);
            break;
        case kSubbandNoiseBands:
            AudioCommonCalcSubbandRms(state, values, kAnrBandEdges[bands - 1], bands, exponent, kFollowQ31,
                                      geometry.win30Len * geometry.fftLen, kAnrBandEdges, kOffsetDb);
            break;
        default:
            // Other types put the levels back to their start value. The smoothed powers stay, so
            // the next measurement continues from them.
            std::fill_n(state->bandDb, kSubbandRmsBands, kSubbandStartDb);
            state->totalDb = kSubbandStartDb;
    }
}

void AudioCommonCalcSubbandRms(AudioCommonSubbandRmsState* state, const int32_t* values, int32_t count, int32_t bands,
                               int32_t exponent, int32_t alpha_q31, int32_t normaliser, const int16_t* edges,
                               int32_t offset_db)
{
    // The state has room for six bands.
    bands = std::min(bands, kSubbandRmsBands);
    follow_bands(values, edges, bands, normaliser, exponent, alpha_q31, state->bandPow);
    spread_to_db(state->bandPow, bands, offset_db, state->bandDb);
    state->band3Db = offset_db + power_db(state->bandPow[3]);
    state->aDb =
        offset_db + power_db(AudioCommonAweightRms(values, count, normaliser, exponent, alpha_q31, &state->aPow));
    state->totalDb =
        offset_db + power_db(AudioCommonCalcRmsQ(values, count, normaliser, exponent, alpha_q31, &state->totalPow));
    // The ratio of 2000 to 4000 Hz against 0 to 500 Hz, with 20 fractional bits: equal powers give
    // 1048576. Below -39 dB in total the tilt is 0 instead of a ratio of two tiny powers.
    state->tiltQ20 = state->totalDb < kQuietestTiltDb ? 0 : divide_q(state->bandPow[3], state->bandPow[0], 20);
}

// The result is a smoothed mean square; no root is taken. With a weight of 0.05, a steady power of
// 1000000 after a start at 0 gives 50000, then 97500. `power` is both the old value and the new,
// so a call counts as one frame and needs its own variable per level.
int32_t AudioCommonCalcRmsQ(const int32_t* x, int32_t n, int32_t normaliser, int32_t exponent, int32_t alpha_q31,
                            int32_t* power)
{
    *power = blend_q31(mean_power(energy2_64(x, n), normaliser, exponent), *power, alpha_q31);
    return *power;
}

int32_t AudioCommonAweightRms(const int32_t* x, int32_t n, int32_t normaliser, int32_t exponent, int32_t alpha_q31,
                              int32_t* power)
{
    constexpr auto kMostBins = static_cast<int32_t>(G_AUDIO_COMMON_AWEIGHTSQRTCOEF.size());
    int32_t weighted[kMostBins];
    // Values beyond the table have no weight and are left out of the sum.
    n = std::min(n, kMostBins);
    for (int32_t k = 0; k < n; ++k) {
        // The weights apply to amplitudes, before squaring, and 4096 stands for 1. Larger weights
        // amplify, hence the limit to 32 bits.
        weighted[k] = sat32((int64_t{G_AUDIO_COMMON_AWEIGHTSQRTCOEF[static_cast<size_t>(k)]} * x[k]) >> 12);
    }
    return AudioCommonCalcRmsQ(weighted, n, normaliser, exponent, alpha_q31, power);
}

int32_t AudioCommonNormalizeSampleRate(int32_t rate)
{
    for (const int32_t index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        // Takes an index as well as a rate in Hz, so a value that has been through here comes out
        // unchanged.
        if (rate == index || rate == fixed_frame::geometry(index).rateHz) {
            return index;
        }
    }
    return -1;
}

}  // extern "C"

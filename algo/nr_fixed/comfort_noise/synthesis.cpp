// Makes the comfort noise: the floor's magnitude with a phase from a table, into which
// every frame enters at another place.
#include <algorithm>

#include "algo/common/constmath.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/comfort_noise/fmp_state.h"
#include "algo/nr_fixed/shared/bin_math.h"

using namespace fix;
using namespace per_bin;

namespace {

// After three given phases, the 65536th parts of a turn that AudioCommonRand gives for the seed 1.
constexpr std::array<int16_t, kFmpPhases> phase_table(bool cosines)
{
    constexpr int16_t kFirst[3][2] = {{-25931, 20032}, {-22015, 24270}, {32666, -2575}};
    std::array<int16_t, kFmpPhases> table{};
    uint16_t angle = 1;
    for (size_t i = 0; i < table.size(); ++i) {
        if (i < std::size(kFirst)) {
            table[i] = kFirst[i][cosines ? 0 : 1];
        } else {
            angle = static_cast<uint16_t>(angle * 16807);
            const double part = cosines ? constmath::cos_turn(angle, 65536) : constmath::sin_turn(angle, 65536);
            table[i] = static_cast<int16_t>(constmath::round(32767 * part));
        }
    }
    return table;
}

// This frame's place in the table, 0...127.
int next_phase_offset(AudioFmpState& state)
{
    state.seed = static_cast<uint16_t>(state.seed * 31821u + 13849u);
    return state.seed & 127;
}

// Adds noise of the given magnitudes to `bins` bins of a spectrum with the given exponent.
void add_noise(const int32_t* magnitudes, int bins, int phase_offset, int exponent, int32_t* spectrum)
{
    int32_t noise[2 * kFmpBinWords];
    const int16_t* const cosines_q15 = G_AUDIO_COMMON_PHASEPOSITIONCOSTAB.data() + phase_offset;
    const int16_t* const sines_q15 = G_AUDIO_COMMON_PHASEPOSITIONSINTAB.data() + phase_offset;
    for (int k = 0; k < bins; ++k) {
        Bin{times_gain(magnitudes[k], cosines_q15[k]), times_gain(magnitudes[k], sines_q15[k])}.store(noise, k);
    }
    AudioCommonShr32Vec(noise, 2 * bins, sat16(kFmpMagnitudeBits - exponent), noise);
    std::transform(spectrum, spectrum + 2 * bins, noise, spectrum, add32);
}

// What bin k may be filled with: never more than it held.
int32_t comfort_magnitude(const AudioFmpState& state, const AudioFmpStruPara& para, int k)
{
    const int64_t wanted = int64_t{para.comfortLevel[k] >> 1} * (state.comfortLevel + 1);
    return static_cast<int32_t>(std::min<int64_t>(wanted, para.referenceMagnitude[k]));
}

// Adds to each bin of the reducer's spectrum the given share of its comfort noise.
void fill(const AudioFmpState& state, AudioFmpStruPara& para, const int16_t* shares_q15, int phase_offset, int exponent)
{
    const int bins = fmp_bins(state);
    int32_t magnitudes[kFmpBinWords];
    for (int k = 0; k < bins; ++k) {
        magnitudes[k] = times_gain(comfort_magnitude(state, para, k), shares_q15[k]);
    }
    add_noise(magnitudes, bins, phase_offset, exponent, para.nrSpectrum);
}

// Behind ANR: noise into the bins of which the canceller left less than half.
void choose_emptied_bins(const AudioFmpStruPara& para, int bins, int16_t* shares_q15)
{
    for (int k = 0; k < bins; ++k) {
        shares_q15[k] = fmp_halved(para.aecMagnitude[k], para.referenceMagnitude[k]) ? kMax16 : int16_t{0};
    }
}

// Behind the reducers that work on the microphones themselves, echo and all: no bin
// stays above the canceller's. Leaves the share that each has lost, for which noise stands in.
void limit_to_canceller(AudioFmpStruPara& para, int bins, int16_t* shares_q15)
{
    auto& list = *static_cast<FmpScratch*>(para.scratchBase);
    int count = 0;
    for (int k = 0; k < bins; ++k) {
        list.numerators[count] = para.aecMagnitude[k];
        list.denominators[count] = para.nrMagnitude[k];
        list.bins[count] = static_cast<int16_t>(k);
        count += para.aecMagnitude[k] <= para.nrMagnitude[k];
    }
    AudioCommonVecvec2sLdivideQ(list.numerators, list.denominators, 15, count, list.ratiosQ15);

    int32_t gains_q15[kFmpBinWords];
    std::fill_n(gains_q15, bins, kOneQ15);
    for (int i = 0; i < count; ++i) {
        gains_q15[list.bins[i]] = list.ratiosQ15[i];
    }
    for (int k = 0; k < bins; ++k) {
        times_gain(Bin::of(para.nrSpectrum, k), gains_q15[k]).store(para.nrSpectrum, k);
        shares_q15[k] = static_cast<int16_t>(std::max(kMax16 - gains_q15[k], 0));
    }
}

}  // namespace

constexpr std::array<int16_t, kFmpPhases> G_AUDIO_COMMON_PHASEPOSITIONCOSTAB = phase_table(true);
constexpr std::array<int16_t, kFmpPhases> G_AUDIO_COMMON_PHASEPOSITIONSINTAB = phase_table(false);

void AudioFmpComfortNoise(AudioFmpState* state, const AudioCommonState* common, AudioFmpStruPara* para)
{
    const int phase_offset = next_phase_offset(*state);
    const bool behind_anr = state->anrOn != 0;
    if ((behind_anr ? common->aecState : common->refQuiet) == 1) {
        return;
    }
    int16_t shares_q15[kFmpBinWords];
    if (behind_anr) {
        choose_emptied_bins(*para, fmp_bins(*state), shares_q15);
    } else {
        limit_to_canceller(*para, fmp_bins(*state), shares_q15);
    }
    if (state->comfortNoiseOn == 1) {
        fill(*state, *para, shares_q15, phase_offset, common->nrOutExp);
    }
}

void fmp_fill_upper_band(AudioFmpState& state, int16_t exponent, int32_t* upper)
{
    const int phase_offset = next_phase_offset(state);
    // The last bin, which has no floor, is cleared too: it holds the microphone's echo.
    constexpr int kFilledBins = kFmpUpperGroups * kFmpUpperGroupBins;
    std::fill_n(upper, 2 * (kFilledBins + 1), 0);
    for (int group = 0; group < kFmpUpperGroups; ++group) {
        int32_t magnitudes[kFmpUpperGroupBins];
        std::ranges::fill(magnitudes, fmp_wide_tracks(state).upperFloor[group]);
        add_noise(magnitudes, kFmpUpperGroupBins, phase_offset, exponent, upper + 2 * group * kFmpUpperGroupBins);
    }
}

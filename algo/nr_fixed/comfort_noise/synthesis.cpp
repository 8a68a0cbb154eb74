// Makes the comfort noise: the floor's magnitude with a phase from a table, into which
// every frame enters at another place.
#include <algorithm>

#include "algo/common/constmath.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/comfort_noise/fmp_state.h"

using namespace fix;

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

// Adds a magnitude with the given phase to a bin of a spectrum with the given exponent.
void add_noise(int32_t* bin, int32_t magnitude, int phase, int exponent)
{
    const int shift = exponent - kFmpMagnitudeBits;
    bin[0] = add32(bin[0], shl32(scale_round_q15(magnitude, G_AUDIO_COMMON_PHASEPOSITIONCOSTAB[phase]), shift));
    bin[1] = add32(bin[1], shl32(scale_round_q15(magnitude, G_AUDIO_COMMON_PHASEPOSITIONSINTAB[phase]), shift));
}

// What bin k is filled with: never more than it held.
int32_t comfort_magnitude(const AudioFmpState& state, const AudioFmpStruPara& para, int k)
{
    const int64_t wanted = int64_t{para.comfortLevel[k] >> 1} * (state.comfortLevel + 1);
    return static_cast<int32_t>(std::min<int64_t>(wanted, para.referenceMagnitude[k]));
}

// Behind ANR: noise into the bins of which the canceller left less than half.
void fill_emptied_bins(const AudioFmpState& state, AudioFmpStruPara& para, int phase_offset, int exponent)
{
    for (int k = 0; k <= state.fftLength / 2; ++k) {
        if (para.referenceMagnitude[k] > shl32(para.aecMagnitude[k], 1)) {
            const int32_t magnitude = scale_round_q15(comfort_magnitude(state, para, k), kMax16);
            add_noise(para.nrSpectrum + 2 * k, magnitude, phase_offset + k, exponent);
        }
    }
}

// Behind the reducers that work on the microphones themselves, echo and all: no bin
// stays above the canceller's, and noise stands in for what it loses.
void limit_to_canceller(const AudioFmpState& state, AudioFmpStruPara& para, int phase_offset, int exponent)
{
    auto& list = *static_cast<FmpScratch*>(para.scratchBase);
    int count = 0;
    for (int k = 0; k <= state.fftLength / 2; ++k) {
        list.numerators[count] = para.aecMagnitude[k];
        list.denominators[count] = para.nrMagnitude[k];
        list.bins[count] = static_cast<int16_t>(k);
        count += para.aecMagnitude[k] <= para.nrMagnitude[k];
    }
    AudioCommonVecvec2sLdivideQ(list.numerators, list.denominators, 15, count, list.ratiosQ15);

    for (int i = 0; i < count; ++i) {
        const int k = list.bins[i];
        int32_t* const bin = para.nrSpectrum + 2 * k;
        bin[0] = scale_round_q15(bin[0], list.ratiosQ15[i]);
        bin[1] = scale_round_q15(bin[1], list.ratiosQ15[i]);
        if (state.comfortNoiseOn == 1) {
            const int32_t magnitude = scale_round_q15(comfort_magnitude(state, para, k), kMax16 - list.ratiosQ15[i]);
            add_noise(bin, magnitude, phase_offset + k, exponent);
        }
    }
}

}  // namespace

constexpr std::array<int16_t, kFmpPhases> G_AUDIO_COMMON_PHASEPOSITIONCOSTAB = phase_table(true);
constexpr std::array<int16_t, kFmpPhases> G_AUDIO_COMMON_PHASEPOSITIONSINTAB = phase_table(false);

void AudioFmpComfortNoise(AudioFmpState* state, const AudioCommonState* common, AudioFmpStruPara* para)
{
    const int phase_offset = next_phase_offset(*state);
    if (state->anrOn != 0) {
        if (common->aecState != 1 && state->comfortNoiseOn == 1) {
            fill_emptied_bins(*state, *para, phase_offset, common->nrOutExp);
        }
    } else if (common->refQuiet != 1) {
        limit_to_canceller(*state, *para, phase_offset, common->nrOutExp);
    }
}

void fmp_fill_upper_band(AudioFmpState& state, int16_t exponent, int32_t* upper)
{
    const int phase_offset = next_phase_offset(state);
    // The last bin, which has no floor, is cleared too: it holds the microphone's echo.
    constexpr int kFilledBins = kFmpUpperGroups * kFmpUpperGroupBins;
    std::fill_n(upper, 2 * (kFilledBins + 1), 0);
    for (int k = 0; k < kFilledBins; ++k) {
        add_noise(upper + 2 * k, fmp_wide_tracks(state).upperFloor[k / kFmpUpperGroupBins],
                  phase_offset + k % kFmpUpperGroupBins, exponent);
    }
}

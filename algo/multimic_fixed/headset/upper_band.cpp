// MMHES at 32 kHz: steers the shared reducer of 8 to 16 kHz, which hears the main microphone alone.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"
#include "algo/nr_fixed/shared/coherence.h"

using namespace fix;
using namespace mmhes;

namespace {

constexpr int kWords = 2 * kHighBandBins;
constexpr int16_t kMinimaRiseQ15 = q15(0.025);
constexpr int16_t kNoiseOverMinimumQ7 = qn(2.4, 7);
constexpr int16_t kLeastBandGainQ15 = 1304;  // -28 dB, unless the low band's level asks for less:
constexpr int16_t kLeastGainQ15 = 104;       // -50 dB
constexpr int16_t kEnergyShift = 5;          // as in the allowed level

void write_owner_words(AnrHighBandState& band, const MmhesSettings& settings)
{
    band.averagingOn = band.presenceGate = 0;
    band.vadThresholdDb = settings.upper_rise_db;
    band.gainFloorOffsetQ15 = settings.upper_floor_offset_q15;
    band.weightAddendQ15 = settings.upper_weight_addend_q15;
}

// Returns 1 for a frame of noise.
int32_t listen(AudioMmhesState& state, int16_t* samples, int32_t* work)
{
    AnrHighBandState& band = state.upper.reducer;
    // The mode's choice has taken this frame into the ring already: here it holds half as long a time.
    const bool voiced = state.voice.voicing_q15 > kMmhesVoicedQ15;
    const int16_t recently_voiced = note_voiced(state.voice, voiced);

    int32_t energies[4];
    zelvo_ANR_HmPreProcess(&state.upper.splitter, samples, energies, work_as<int16_t[kAnrSplitWorkSamples]>(work),
                           kAnrSplitHighBand, kCommonBandFrame);
    const int32_t noise_frame = Zelvo_ANR_VAD1_Frame_HighBand(&band, energies, 0, state.frames, 1);
    Zelvo_ANR_VAD3_HighSubband(&band, state.frames, g_stAudioNrGain.downlinkFrames, nullptr, 0, kMinimaRiseQ15, 0,
                               voiced, voiced, recently_voiced, 0, kNoiseOverMinimumQ7, 0, 1);
    return noise_frame;
}

}  // namespace

void AudioMmhesGainAdjustHighBin(AudioMmhesState* state, const int32_t* spectrum, int16_t* band_gains_q15,
                                 int16_t shift, int32_t* work)
{
    const int32_t allowed = state->upper.allowed_level;
    AudioCommonShr32Vec(spectrum + kHighBandFirstWord, kWords, shift, work);
    for (int b = 0; b < kHighBands - 1; ++b) {
        const int32_t level =
            sqrt64(AudioTmnrSumPower64BitFp(work + 2 * kHighBandWidth * b, kEnergyShift, kHighBandWidth));
        const int16_t limit_q15 = sat16(divide_q(allowed, std::max(add32(allowed, 1), level), 15));
        band_gains_q15[b] = std::min(limit_q15, std::max(band_gains_q15[b], kLeastBandGainQ15));
    }
}

void AudioMmhesNoiseReduceHighBand(AudioMmhesState* state, AudioCommonState* common, const int16_t* low_gains_q15,
                                   int32_t* work)
{
    AnrHighBandState& band = state->upper.reducer;
    AudioCommonMicSlot& main = common->mic[0];
    const int32_t* const in = main.spectrum + kHighBandFirstWord;
    int32_t* const out = common->nrOut + kHighBandFirstWord;
    write_owner_words(band, state->settings);

    const int16_t power_exponent =
        zelvo_anr_CalcNoisyPow(in, work, kHighBandBins, sat16(2 * main.exponent + 12), nullptr);
    Zelvo_ANR_HighBinToBand(work, &band, power_exponent, 0, nullptr);
    const int32_t noise_frame = listen(*state, main.highBand, work);
    const AnrHighBandNoiseParams params = high_band_default_params(band);
    Zelvo_ANR_EstimateNoiseLevel_HighBand(&band, &params, noise_frame, kHighBandBins - 1, power_exponent, 0, 0,
                                          state->frames, nullptr);

    int16_t band_gains_q15[kHighBandGains] = {low_gains_q15[state->bins - 1]};
    const int16_t shift = sub16(main.exponent, common->nrOutExp);
    Zelvo_ANR_CalcGain_HighBand(&band, &params, band_gains_q15, 1, nullptr, nullptr, 0, state->frames, 1, nullptr);
    AudioMmhesGainAdjustHighBin(state, main.spectrum, band_gains_q15, shift, work);

    auto& gains_q15 = work_as<int16_t[kHighBandBins]>(work);
    Zelvo_ANR_BandToHighBin(band_gains_q15, kLeastGainQ15, gains_q15);
    zelvo_anr_GetNrSpec(2 * (kHighBandBins - 1), gains_q15, in, out);
    AudioCommonShr32Vec(out, kWords, shift, out);
}

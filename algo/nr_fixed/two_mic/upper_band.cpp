// TMNR at 32 kHz: steers the shared reducer of 8 to 16 kHz, which hears the main microphone only.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

constexpr int kCountedFrames = 8;
constexpr int16_t kMinimumRiseQ15 = q15(0.025);
constexpr int16_t kNoiseOverMinimumQ7 = 307;  // 2.4
constexpr int16_t kTrackedKeepQ15 = 0;        // the minima are sought in the magnitudes as they come
constexpr int16_t kPresenceTable = 1;

constexpr int kLimitedBands = kHighBands - 1;
constexpr int kFirstAveragedGain = 6;
constexpr int16_t kEnergyShift = 5;
constexpr int16_t kLeastBandGainQ15 = 1304;  // -28 dB, before the limit
constexpr int16_t kLeastGainQ15 = 104;       // -50 dB, after it

int16_t count_voiced_frames(AudioTmnrState& state)
{
    TmnrUpperBand& upper = state.upper;
    constexpr int kRing = sizeof(upper.voicedRing) / sizeof(int16_t);
    const int16_t voiced = state.pitch.voicingQ15 > kTmnrVoicedQ15 ? 1 : 0;
    upper.voicedRing[upper.voicedIndex] = voiced;
    upper.voicedCount = 0;
    for (int age = 0; age < kCountedFrames; ++age) {
        upper.voicedCount = add16(upper.voicedCount, upper.voicedRing[(upper.voicedIndex + kRing - age) % kRing]);
    }
    upper.voicedIndex = static_cast<int16_t>((upper.voicedIndex + 1) % kRing);
    return voiced;
}

void write_owner_words(AnrHighBandState& band, const TmnrSettings& settings)
{
    band.averagingOn = band.presenceGate = 0;
    band.vadThresholdDb = settings.highBandRiseDb;
    band.gainFloorOffsetQ15 = settings.highBandFloorOffsetQ15;
    band.weightAddendQ15 = settings.highBandWeightAddendQ15;
}

// Returns 1 for a frame of noise.
int32_t listen(AudioTmnrState& state, int16_t* samples)
{
    TmnrUpperBand& upper = state.upper;
    const int16_t voiced = count_voiced_frames(state);
    int32_t energies[anr::kOctaves];
    int16_t work[kAnrSplitWorkSamples];
    zelvo_ANR_HmPreProcess(&upper.splitter, samples, energies, work, kAnrSplitHighBand, kCommonBandFrame);
    const int32_t noise_frame = Zelvo_ANR_VAD1_Frame_HighBand(&upper.band, energies, 0, state.frames, 1);
    Zelvo_ANR_VAD3_HighSubband(&upper.band, state.frames, g_stAudioNrGain.downlinkFrames, nullptr, 0, kMinimumRiseQ15,
                               0, voiced, voiced, upper.voicedCount, kAnrModeNormal, kNoiseOverMinimumQ7,
                               kTrackedKeepQ15, kPresenceTable);
    return noise_frame;
}

}  // namespace

int32_t TMNR_GainAdjust_HighBin(const AudioTmnrState* state, const int32_t* spectrum, int16_t* gains_q15,
                                int16_t exponent_difference, int32_t* work)
{
    AudioCommonShr32Vec(spectrum + kHighBandFirstWord, 2 * kHighBandBins, exponent_difference, work);
    const int32_t allowed = state->upper.allowedLevel;
    int32_t limit_q15 = 0;
    for (int b = 0; b < kLimitedBands; ++b) {
        const int32_t level =
            sqrt64(AudioTmnrSumPower64BitFp(work + 2 * b * kHighBandWidth, kEnergyShift, kHighBandWidth));
        limit_q15 = divide_q(allowed, std::max(level, add32(allowed, 1)), 15);
        gains_q15[b] = std::min(sat16(limit_q15), std::max(gains_q15[b], kLeastBandGainQ15));
    }
    if (state->upper.band.averagingOn == 1) {
        const int16_t mean_q15 = sat16(tmnr_sum(gains_q15, {0, kLimitedBands - 1}) / kLimitedBands);
        for (int b = kFirstAveragedGain; b < kHighBands; ++b) {
            gains_q15[b] = std::min(gains_q15[b], mean_q15);
        }
    }
    return limit_q15;
}

void TMNR_NoiseReduce_HighBand(AudioTmnrState* state, AudioCommonState* common, const int16_t* low_gains_q15,
                               int32_t* work)
{
    AnrHighBandState& band = state->upper.band;
    const int32_t* const in = common->mic[0].spectrum + kHighBandFirstWord;
    int32_t* const out = common->nrOut + kHighBandFirstWord;
    write_owner_words(band, state->settings);

    const int16_t power_exponent =
        zelvo_anr_CalcNoisyPow(in, work, kHighBandBins, anr::power_exponent_of(common->mic[0].exponent), nullptr);
    Zelvo_ANR_HighBinToBand(work, &band, power_exponent, 0, nullptr);
    const int32_t noise_frame = listen(*state, common->mic[0].highBand);
    const AnrHighBandNoiseParams params = high_band_default_params(band);
    Zelvo_ANR_EstimateNoiseLevel_HighBand(&band, &params, noise_frame, kHighBandBins - 1, power_exponent, 0, 0,
                                          state->frames, nullptr);

    int16_t gains_q15[kHighBandGains] = {low_gains_q15[kTmnrWideBins - 1]};
    Zelvo_ANR_CalcGain_HighBand(&band, &params, gains_q15, 1, nullptr, nullptr, 0, state->frames, 1, nullptr);
    const int16_t exponent_difference = sub16(common->mic[0].exponent, common->nrOutExp);
    TMNR_GainAdjust_HighBin(state, common->mic[0].spectrum, gains_q15, exponent_difference, work);
    if (state->level.bypass == 1) {
        std::fill_n(gains_q15, kHighBands, kMax16);
    }

    int16_t bin_gains_q15[kHighBandBins];
    Zelvo_ANR_BandToHighBin(gains_q15, kLeastGainQ15, bin_gains_q15);
    zelvo_anr_GetNrSpec(2 * (kHighBandBins - 1), bin_gains_q15, in, out);
    AudioCommonShr32Vec(out, 2 * kHighBandBins, exponent_difference, out);
}

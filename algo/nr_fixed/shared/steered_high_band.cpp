/*
 * Runs the upper-band reducer for one microphone and writes its result into the common output. The
 * owner's settings go into the band state first, then the powers, the detectors, the noise
 * estimate and the gains follow in that order. Limiting is a separate step, so that the owner can
 * hold each band's level to what it allows before the gains reach the bins.
 */
#include "algo/nr_fixed/shared/steered_high_band.h"

#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/coherence.h"

using namespace fix;

namespace {

constexpr int16_t kMinimumRiseQ15 = q15(0.025);
constexpr int16_t kNoiseOverMinimumQ7 = qn(2.4, 7);
constexpr int16_t kTrackedKeepQ15 = 0;  // the minima are sought in the magnitudes as they come
constexpr int16_t kPresenceTable = 1;

constexpr int16_t kEnergyShift = 5;          // as in the allowed level
constexpr int16_t kLeastBandGainQ15 = 1304;  // -28 dB, before the limit
constexpr int16_t kLeastGainQ15 = 104;       // -50 dB, after it

void write_owner_words(AnrHighBandState& band, const HighBandSteering& steering)
{
    // With the presence gate at 0, each voiced frame freezes the minima, so that speech isn't
    // taken for noise.
    band.averagingOn = band.presenceGate = 0;
    band.vadThresholdDb = steering.vadThresholdDb;
    band.gainFloorOffsetQ15 = steering.gainFloorOffsetQ15;
    band.weightAddendQ15 = steering.weightAddendQ15;
}

// Returns 1 for a frame of noise.
int32_t listen(AnrHighBandState& band, AnrSplitterState& splitter, int16_t* samples, const HighBandSteering& steering)
{
    int32_t energies[anr::kOctaves];
    int16_t work[kAnrSplitWorkSamples];
    zelvo_ANR_HmPreProcess(&splitter, samples, energies, work, kAnrSplitHighBand, kCommonBandFrame);
    const int32_t noise_frame = Zelvo_ANR_VAD1_Frame_HighBand(&band, energies, 0, steering.frames, /*follow_loud=*/1);
    // The voiced flag is passed twice: once to freeze the minima, once to help choose the presence
    // rule.
    Zelvo_ANR_VAD3_HighSubband(&band, steering.frames, g_stAudioNrGain.downlinkFrames, nullptr, /*tonal=*/0,
                               kMinimumRiseQ15, /*downlink=*/0, steering.voiced, steering.voiced,
                               steering.recentlyVoicedFrames, kAnrModeNormal, kNoiseOverMinimumQ7, kTrackedKeepQ15,
                               kPresenceTable);
    return noise_frame;
}

}  // namespace

HighBandGains find_high_band_gains(AnrHighBandState& band, AnrSplitterState& splitter, AudioCommonMicSlot& main,
                                   const HighBandSteering& steering, int32_t* work)
{
    write_owner_words(band, steering);
    const int16_t power_exponent = zelvo_anr_CalcNoisyPow(main.spectrum + kHighBandFirstWord, work, kHighBandBins,
                                                          anr::power_exponent_of(main.exponent), nullptr);
    Zelvo_ANR_HighBinToBand(work, &band, power_exponent, 0, nullptr);
    const int32_t noise_frame = listen(band, splitter, main.highBand, steering);
    // Must come after write_owner_words, as the band weight is made from the owner's addend.
    const AnrHighBandNoiseParams params = high_band_default_params(band);
    Zelvo_ANR_EstimateNoiseLevel_HighBand(&band, &params, noise_frame, kHighBandBins - 1, power_exponent, 0, 0,
                                          steering.frames, nullptr);

    // Entry 0 is the left neighbour that the gain smoothing needs; the call below fills the
    // others.
    HighBandGains gains_q15 = {steering.lastLowGainQ15};
    Zelvo_ANR_CalcGain_HighBand(&band, &params, gains_q15.data(), /*noisy=*/1, nullptr, nullptr, /*downlink=*/0,
                                steering.frames, /*use_estimator_magnitude=*/1, nullptr);
    return gains_q15;
}

int32_t limit_high_band_gain(int16_t& gain_q15, int32_t level, int32_t allowed)
{
    // The divisor is at least allowed + 1, which rules out a division by 0 for an `allowed` of 0
    // and keeps the limit from passing 1.0. An `allowed` of 1000 and a level of 4000 give 8192, a
    // gain of 0.25.
    const int32_t limit_q15 = divide_q(allowed, std::max(level, add32(allowed, 1)), 15);
    // The limit wins over the least gain: with a limit of 8192 a gain of 500 becomes 1304, but
    // with a limit of 600 it becomes 600.
    gain_q15 = std::min(sat16(limit_q15), std::max(gain_q15, kLeastBandGainQ15));
    return limit_q15;
}

int32_t limit_high_band_gains(int16_t* gains_q15, const int32_t* spectrum, int16_t shift, int32_t allowed,
                              int32_t* work)
{
    AudioCommonShr32Vec(spectrum + kHighBandFirstWord, 2 * kHighBandBins, shift, work);
    int32_t last_limit_q15 = 0;
    for (int band = 0; band < kLimitedHighBands; ++band) {
        const int64_t energy = AudioTmnrSumPower64BitFp(work + 2 * kHighBandWidth * band, kEnergyShift, kHighBandWidth);
        // Entry k of the array passed in is held to the level of the 32 bins from 256 + 32 k.
        last_limit_q15 = limit_high_band_gain(gains_q15[band], sqrt64(energy), allowed);
    }
    // The limit of the last measured band, bins 480 to 511; bin 512 is left out.
    return last_limit_q15;
}

void apply_high_band_gains(HighBandGains gains_q15, AudioCommonState& common)
{
    const AudioCommonMicSlot& main = common.mic[0];
    int32_t* const out = common.nrOut + kHighBandFirstWord;
    int16_t bin_gains_q15[kHighBandBins];
    // This floor comes after the limit, so a gain limited to less than 104 is raised to it again,
    // except in the last entry. The array was taken by value because it is changed here.
    Zelvo_ANR_BandToHighBin(gains_q15.data(), kLeastGainQ15, bin_gains_q15);
    zelvo_anr_GetNrSpec(2 * (kHighBandBins - 1), bin_gains_q15, main.spectrum + kHighBandFirstWord, out);
    // The product still has the microphone's exponent, so it is shifted in place to that of the
    // output.
    AudioCommonShr32Vec(out, 2 * kHighBandBins, sub16(main.exponent, common.nrOutExp), out);
}

// At 32 kHz: steers the shared reducer of 8 to 16 kHz from the low band's verdicts, and lets no
// kHz of it come out louder than the top of the low band.
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int16_t kMinimumRiseQ15 = q15(0.025);
constexpr int16_t kNoiseOverMinimumQ7 = 307;  // 2.4
constexpr int16_t kPresenceRule = 1;
constexpr int16_t kLeastRuleGainQ15 = 1304;  // -28 dB; only the limit on the level goes lower,
constexpr int16_t kLeastGainQ15 = 104;       // down to -50 dB

// As sqrt64, with a second Newton step.
int32_t fine_root(int64_t x)
{
    const int half_norm = headroom64(x) / 2;
    const int64_t m = x << (2 * half_norm);
    SqrtEntry entry = G_AUDIO_COMMON_SQRT_32_TAB[static_cast<size_t>(m >> 56)];
    for (int step = 0; step < 2; ++step) {
        entry.root_q31 = refine_root(entry, high32(sub64(m, mul2_32(entry.root_q31, entry.root_q31))));
    }
    const int32_t half_root = shr_round32(entry.root_q31, half_norm);
    return sat32(shr_round64(mul2_32(half_root, kHalfRootQ31), 31));
}

void write_owner_words(AnrHighBandState& bands, const AudioMmhfParams& params)
{
    bands.gainFloorOffsetQ15 = params.highBandFloorOffset;
    bands.weightAddendQ15 = params.highBandWeightAdd;
    bands.vadThresholdDb = static_cast<int8_t>(params.highBandVadDb);
    bands.averagingOn = bands.presenceGate = 0;
}

// Returns 1 for a frame of noise.
int32_t listen(AudioMmhfState& state, int16_t* samples, int16_t voiced, UpperBandWork& work)
{
    UpperBand& upper = state.upper_band;
    int32_t energies[4];
    zelvo_ANR_HmPreProcess(&upper.splitter, samples, energies, work.splitter, kAnrSplitHighBand, kCommonBandFrame);
    const int32_t noise_frame = Zelvo_ANR_VAD1_Frame_HighBand(&upper.bands, energies, 0, state.frame, 1);
    Zelvo_ANR_VAD3_HighSubband(&upper.bands, state.frame, g_stAudioNrGain.downlinkFrames, nullptr, /*tonal=*/0,
                               kMinimumRiseQ15, /*downlink=*/0, voiced, voiced, state.scene.voiced_count,
                               kAnrModeNormal, kNoiseOverMinimumQ7, /*keep_q15=*/0, kPresenceRule);
    return noise_frame;
}

}  // namespace

int32_t mmhf_fixed::magnitude_of_khz(const int32_t* spectrum, int first_bin, int exponent)
{
    int64_t energy = 0;
    for (int k = first_bin; k < first_bin + kHighBandWidth; ++k) {
        energy = add64(energy, power64(spectrum[2 * k], spectrum[2 * k + 1]));
    }
    return shr32(fine_root(energy), exponent);
}

extern "C" {

void Zelvo_MMHF_GainAdjust_HighBin(const AudioMmhfState* state, const int32_t* spectrum, int16_t* band_gains_q15,
                                   int16_t exponent)
{
    const int32_t allowed = state->upper_band.allowed_magnitude;
    for (int band = 0; band < kHighBands - 1; ++band) {
        const int32_t magnitude = magnitude_of_khz(spectrum, kWideBins + band * kHighBandWidth, exponent);
        const int16_t limit_q15 = sat16(divide_q(allowed, std::max(magnitude, add32(allowed, 1)), 15));
        band_gains_q15[band] = std::min(limit_q15, std::max(band_gains_q15[band], kLeastRuleGainQ15));
    }
}

void Zelvo_MMHF_NoiseReduce_HighBand(AudioMmhfState* state, AudioCommonState* common, const int16_t* low_gains_q15,
                                     int16_t voiced, UpperBandWork* work)
{
    AnrHighBandState& bands = state->upper_band.bands;
    AudioCommonMicSlot& main = common->mic[0];
    const int32_t* const in = main.spectrum + kHighBandFirstWord;
    int32_t* const out = common->nrOut + kHighBandFirstWord;
    write_owner_words(bands, state->params);

    const int16_t power_exponent =
        zelvo_anr_CalcNoisyPow(in, work->power, kHighBandBins, sat16(2 * main.exponent + 12), nullptr);
    Zelvo_ANR_HighBinToBand(work->power, &bands, power_exponent, 0, nullptr);
    const int32_t noise_frame = listen(*state, main.highBand, voiced, *work);
    const AnrHighBandNoiseParams params = high_band_default_params(bands);
    Zelvo_ANR_EstimateNoiseLevel_HighBand(&bands, &params, noise_frame, kHighBandBins - 1, power_exponent, 0, 0,
                                          state->frame, nullptr);

    int16_t gains_q15[kHighBandGains] = {low_gains_q15[kWideBins - 1]};
    Zelvo_ANR_CalcGain_HighBand(&bands, &params, gains_q15, /*noisy=*/1, nullptr, nullptr, /*downlink=*/0, state->frame,
                                /*use_estimator_magnitude=*/1, nullptr);
    Zelvo_MMHF_GainAdjust_HighBin(state, main.spectrum, gains_q15, main.exponent);
    Zelvo_ANR_BandToHighBin(gains_q15, kLeastGainQ15, work->bin_gains_q15);
    zelvo_anr_GetNrSpec(2 * (kHighBandBins - 1), work->bin_gains_q15, in, out);
    AudioCommonShr32Vec(out, 2 * kHighBandBins, sat16(main.exponent - common->nrOutExp), out);
}

}  // extern "C"

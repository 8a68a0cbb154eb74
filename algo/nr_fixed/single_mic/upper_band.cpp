// ANR at 32 kHz: steers the shared reducer of 8 to 16 kHz from the low band's verdicts.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Runs once a frame after the low band has its gains and verdicts. It measures the upper band's
// power, decides whether the frame is noise, updates the noise estimate, and computes gains from
// it, in that order, because each step reads what the one before left in AnrHighBandState. The low
// band has a say throughout: its verdicts feed the detectors and can replace them, and its level
// at 6 to 8 kHz limits the gains.
constexpr int kSixKhzBin = 192;
constexpr int kLastLowBin = 255;
constexpr int kTopGains = 64;
constexpr int16_t kLeastGainQ15 = q15(0.01);
constexpr int kAveragedGains = 6;

// Copied again for each frame before anything reads them, so a change of tuning takes effect with
// the next frame.
void write_owner_words(AnrHighBandState& band, const AnrTuning& tuning)
{
    band.gainFloorOffsetQ15 = tuning.hbParamB;
    band.vadThresholdDb = static_cast<int8_t>(tuning.hbParamA);
    band.presenceGate = static_cast<int8_t>(tuning.hbFlagA);
    band.averagingOn = static_cast<int8_t>(tuning.hbFlagB);
}

// Returns 1 for a frame of noise.
int16_t listen(AudioAnrState& state, const AnrVerdicts& verdicts, int16_t* samples)
{
    const AnrTuning& tuning = state.tuning;
    int32_t energies[anr::kOctaves];
    int16_t work[kAnrSplitWorkSamples];
    // Splits the samples first, because the octave energies that it fills are the detector's input
    // in the next call.
    zelvo_ANR_HmPreProcess(&state.vad.splitter, samples, energies, work, kAnrSplitHighBand, kCommonBandFrame);
    const int32_t noise_frame = Zelvo_ANR_VAD1_Frame_HighBand(&state.highBand, energies, 0, state.frames, 0);
    // These minima aren't carried over a restart, so they start as in a new call.
    constexpr int16_t kDownlinkFrames = 0;
    Zelvo_ANR_VAD3_HighSubband(&state.highBand, state.frames, kDownlinkFrames, nullptr, verdicts.tonal, tuning.vad3ThrA,
                               state.downlink, verdicts.pitched, anr_voiced(state), verdicts.voicedCount,
                               state.mode.mode, tuning.vad3ThrB, state.vad.trackedKeepQ15, tuning.vad3Mode);
    return static_cast<int16_t>(noise_frame);
}

// Only ever lowers gains; those under the limit stay as they are.
void limit_gains(int16_t* gains_q15, int first, int32_t limit_q15)
{
    for (int k = first; k < kHighBands; ++k) {
        gains_q15[k] = static_cast<int16_t>(std::min<int32_t>(gains_q15[k], limit_q15));
    }
}

}  // namespace

// Scales the level by the mean of 64 Q15 gains: when all are 16384, a level of 1000 becomes 500.
// The sum is at most 64 * 32767, far from overflow.
int32_t Zelvo_ANR_sumEnergy68k(const int16_t* gains_q15, int32_t level)
{
    return scale_round_q15(level, Zelvo_ANR_vecSum32Int16(gains_q15, kTopGains) / kTopGains);
}

// Collects what the noise estimator and the gain rule need from the low band's state, so both work
// with the same values for a frame.
void Zelvo_ANR_ModeParaAdjust_HighBand(const AudioAnrState* state, AnrHighBandNoiseParams* params, int16_t vad1,
                                       int16_t* noise_frame)
{
    const AnrTuning& tuning = state->tuning;
    *params = {.frameLevelQ16 = state->level.currentQ16,
               .slowLevelQ16 = state->level.slowQ16,
               .silentFrames = state->mode.silentFrames,
               .updateMode = state->mode.mode,
               .speechCount = state->mode.toneCountdown,
               .presenceThresholdQ15 = state->mode.presenceThresholdQ15,
               .bandWeightQ15 = zelvo_anr_overEst_Coef[tuning.hbOverEstIdx],
               .pauseKeepQ15 = tuning.noiseSmoothCoef,
               .floorShift = static_cast<int8_t>(tuning.noiseFloor),
               .ceiling = 0,
               .gate = static_cast<int8_t>(tuning.musicProtectOn)};
    // In the quiet mode or under a tone, the upper band's own verdict is dropped for the low
    // band's, and the weight goes to its Q15 maximum.
    if (state->mode.mode == kAnrModeQuiet || anr_tone_plays(*state)) {
        params->bandWeightQ15 = kMax16;
        *noise_frame = vad1;
    }
}

// No kHz of the upper band comes out louder than the top of the low band.
void Zelvo_ANR_GainModify_HighBand(const AudioAnrState* state, int16_t* gains_q15)
{
    // The added 1 keeps the divisor above zero in silence. Taking the larger value as divisor
    // holds the quotient at 1 or below: an allowed 1000 against a magnitude of 4000 gives 8192, or
    // 0.25, while a magnitude under 1000 gives 32767 and no limit.
    const int32_t allowed = add32(state->guardMagnitude, 1);
    for (int k = 0; k < kHighBands; ++k) {
        const int16_t limit_q15 = sat16(divide_q(allowed, std::max(allowed, state->highBand.magnitude[k]), 15));
        gains_q15[k] = std::min(gains_q15[k], limit_q15);
    }
    if (state->tuning.hbFlagB != 0) {
        // The mean of the first six gains caps the ones above them. It's taken after the loop, so
        // it already reflects the limits set there.
        limit_gains(gains_q15, kAveragedGains, Zelvo_ANR_vecSum32Int16(gains_q15, kAveragedGains) / kAveragedGains);
    }
}

void anr_reduce_upper_band(AudioAnrState& state, const AnrVerdicts& verdicts, const int16_t* low_gains_q15,
                           int16_t* samples, const int32_t* in, int exponent, int32_t* out, AnrCepstrumWork& work)
{
    AnrHighBandState& band = state.highBand;
    // Turns the low band's magnitude before reduction into the one after it, in place. It must run
    // exactly once a frame, before Zelvo_ANR_GainModify_HighBand compares against it.
    state.guardMagnitude = Zelvo_ANR_sumEnergy68k(low_gains_q15 + kSixKhzBin, state.guardMagnitude);
    write_owner_words(band, state.tuning);

    // Borrows the low band's work buffer, so whatever work.speech held is lost from here on.
    int32_t* const power = work.speech;
    const int16_t power_exponent = zelvo_anr_CalcNoisyPow(in + kHighBandFirstWord, power, kHighBandBins,
                                                          anr::power_exponent_of(exponent), nullptr);
    Zelvo_ANR_HighBinToBand(power, &band, power_exponent, 0, nullptr);
    // Not final yet: Zelvo_ANR_ModeParaAdjust_HighBand may overwrite it, which is why the noise
    // estimate waits until after that call.
    int16_t noise_frame = listen(state, verdicts, samples);

    AnrHighBandNoiseParams params;
    Zelvo_ANR_ModeParaAdjust_HighBand(&state, &params, verdicts.vad1, &noise_frame);
    Zelvo_ANR_EstimateNoiseLevel_HighBand(&band, &params, noise_frame, kHighBandBins - 1, power_exponent, 0, 0,
                                          state.frames, nullptr);

    // The first element starts with the gain of the low band's last bin, the neighbour just below
    // the upper band; the others start at 0.
    int16_t gains_q15[kHighBandGains] = {low_gains_q15[kLastLowBin]};
    Zelvo_ANR_CalcGain_HighBand(&band, &params, gains_q15, verdicts.noisy, nullptr, nullptr, state.downlink,
                                state.frames, 0, nullptr);
    Zelvo_ANR_GainModify_HighBand(&state, gains_q15);
    // Comes after the other limits and can only tighten them.
    if (anr_caps_hiss(state)) {
        limit_gains(gains_q15, 0, state.tuning.gainCap);
    }
    int16_t bin_gains_q15[kHighBandBins];
    Zelvo_ANR_BandToHighBin(gains_q15, kLeastGainQ15, bin_gains_q15);
    // Reads and writes from kHighBandFirstWord on, so this call leaves the low band's words in
    // `out` alone.
    zelvo_anr_GetNrSpec(2 * (kHighBandBins - 1), bin_gains_q15, in + kHighBandFirstWord, out + kHighBandFirstWord);
}

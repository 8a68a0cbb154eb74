// The AGC's operations, and its way from the spectrum to the block.
#include <algorithm>
#include <bit>
#include <cstring>

#include "algo/chain_fixed/level/agc_state.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_agc;

namespace {

constexpr int16_t kRestoreAfterFrames = 150;
constexpr int32_t kFirstPauseOutputDbQ10 = db_q10(-40);
constexpr int32_t kFirstNoiseDbQ10 = db_q10(-80);
constexpr int32_t kFirstLongTermCorrelationQ15 = 19660;  // 0.6
constexpr int32_t kSpeechCorrelationQ15 = q15(0.5);
constexpr int kCompensationTopDb = -15;

constexpr int kScratchBlockWords = 1026;
constexpr int kMaxHfnrBins = 256;
enum HfnrPlace : int16_t { kHfnrAfterAnalysis = 0, kHfnrBeforeAnalysis = 1 };

NoiseLine make_noise_line(const AudioAgcTuning& tuning, int32_t top_quarter_db)
{
    const int32_t width_db = tuning.lowerNoiseKneeDb - tuning.upperNoiseKneeDb;
    // Quarters of a dB over whole dB in Q8 make dB per dB in Q10. A top of 40 quarters over knees
    // at -70 and -50 dB gives 40 / -20 = -2, or -512, which is half a dB less gain for each dB of
    // noise. Knees that coincide or are swapped get a flat line and no division by zero.
    return {.noiseDbQ10 = kFirstNoiseDbQ10, .slopeDbQ10 = width_db < 0 ? divide_q(top_quarter_db, width_db, 8) : 0};
}

void restart_counters(AudioAgcState& s)
{
    s.talkerFastFrames = 0;
    s.firstSpeech = kAwaited;
    s.speechHangFrames = 0;
    s.lowLevelFrames = 0;
    s.toneFrames = 0;
    s.toneHoldFrames = 0;
    s.restoreFrames = kNoRestore;
    s.clicks.quietFrames = 0;
}

void apply_hfnr_gains_at(HfnrPlace place, const AudioAgcState& s, const int16_t* gains_q15, int32_t* spectrum)
{
    // The word behind the gains names the one place where they apply, so of the two calls in a
    // frame at most one changes the spectrum.
    if (gains_q15 != nullptr && gains_q15[kHfnrWord] == place) {
        Zelvo_AGC_GetHFNRGain(gains_q15, s.fftLen, spectrum);
    }
}

// A quarter of what the loudspeaker's peaks lack, in whole dB.
int32_t volume_compensation_db_q10(const AudioAgcState& s, const AudioCommonState& common)
{
    if (!s.downlink || !s.tuning.volumeCompensation) {
        return 0;
    }
    const int32_t lack_db_q8 = (kCompensationTopDb - s.tuning.compensationBelowDb) * 256 - common.dnPeakSmooth;
    // The shift by 10 drops the 8 fraction bits and divides by 4. If the peaks lack 10 dB, 2560 >>
    // 10 gives 2 dB. Peaks that are loud enough give a negative lack, which is clamped to 0.
    return std::clamp(lack_db_q8 >> 10, 0, 2 * s.tuning.compensationCeiling + 1) * kOneDbQ10;
}

int32_t linear_gain_q10(int32_t gain_db_q10)
{
    // 819 / 512 takes dB in Q10 to twentieths in Q15.
    const int32_t decades_q15 = sat32((int64_t{abs32(gain_db_q10)} * 819) >> 9);
    const int32_t amplitude_q15 = exp10_q15(decades_q15);
    // The power is taken of the absolute value, and a cut is its reciprocal. 20 dB is one decade
    // and gives about 10 * 1024; -20 dB gives about 102.
    return gain_db_q10 >= 0 ? shr_round32(amplitude_q15, 5) : divide_q(kOneQ15, amplitude_q15, 10);
}

void publish(const AudioAgcState& s, AudioCommonState& common)
{
    common.agcByte = s.tuning.volumeCompensation;
    common.agcWord = {s.correlationQ15, s.longTermCorrelationQ15};
    const bool speech = s.voice && s.correlationQ15 >= kSpeechCorrelationQ15;
    // The volume compensation isn't part of this sum. With the gain switched off, the values are
    // those left by earlier frames.
    const int32_t gain_db_q10 = add32(add32(s.mainGainDbQ10, s.toneCutDbQ10), s.boostDbQ10);
    if (s.downlink) {
        common.dnWords = {.speech = speech, .toneBin = s.toneBin};
        common.eqBweWords.agcGainDbQ10 = gain_db_q10;
    } else {
        common.aecBsdWord = speech;
        common.eqWord = gain_db_q10;
    }
}

}  // namespace

int32_t agc_main_gain_db_q10(const AudioAgcState* state)
{
    return state->mainGainDbQ10;
}

int32_t agc_applied_gain_q10(const AudioAgcState* state)
{
    return state->lastGainQ10;
}

int32_t AudioAgcInit(AudioAgcState* state, uint16_t rate_index, int32_t start_gain_db_q10, uint16_t direction)
{
    if (rate_index > kRateIndex32k) {
        return kAudioAgcBadRate;
    }
    // The rate is checked first, so a refused call leaves the state alone. After this everything
    // is zero, and the lines below set just what must start otherwise.
    std::memset(state, 0, sizeof(*state));
    AudioAgcState& s = *state;
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(rate_index);
    s.downlink = direction != 0;
    s.fftLen = geometry.fftLen;
    s.frameLen = geometry.frameLen;
    s.windowLen = s.downlink ? geometry.win20Len : geometry.win30Len;
    s.windowQ15 = s.downlink ? geometry.sqrtHann20Q15 : geometry.synthesis30Q15;
    s.reciprocalWindowQ7 = s.downlink ? geometry.reciprocal20Q7 : geometry.reciprocal30Q7;
    // The last fifth of the downlink's window is too low to be undone.
    s.lookAheadLen = static_cast<int16_t>(s.downlink ? s.frameLen * 4 / 5 : s.frameLen);

    std::ranges::fill(s.levelHistoryDbQ10, kSilenceDbQ10);
    s.pauseOutputDbQ10 = kFirstPauseOutputDbQ10;
    // The first frame's ramp starts from here, at a gain of 1.
    s.lastGainQ10 = kUnityGainQ10;
    s.startGainDbQ10 = start_gain_db_q10;
    s.headGuard = s.historyGuard = s.overlapGuard = kGuardWord;
    std::ranges::fill(s.tailGuards, kGuardWord);

    s.leveller.rateIndex = rate_index;
    ZelvoAgcVolEbuInit(&s.leveller);
    ZelvoAgcVolInit(&s.leveller);
    return kAudioAgcOk;
}

int32_t AudioAgcSetParams(AudioAgcState* state, int32_t keep_gain, const AudioAgcParams* params)
{
    if (const int32_t code = Zelvo_AGC_CheckParams(params); code != kAudioAgcOk) {
        return code;
    }
    AudioAgcState& s = *state;
    s.tuning = unpack_agc_params(*params);
    s.boostAimDbQ10 = boost_aim_db_q10(*params);
    restart_counters(s);
    s.maxGainLine = make_noise_line(s.tuning, s.tuning.maxGainQuarterDb);
    s.maxBoostLine = make_noise_line(s.tuning, s.tuning.maxBoostQuarterDb);
    s.maxGainDbQ10 = s.tuning.maxGainQuarterDb * kQuarterDbQ10;
    s.maxBoostDbQ10 = s.tuning.maxBoostQuarterDb * kQuarterDbQ10;
    s.talkerDbQ10 = (s.tuning.quietTalkerDb + 1) * kOneDbQ10;
    s.longTermCorrelationQ15 = kFirstLongTermCorrelationQ15;

    if (keep_gain == 0) {
        s.mainGainDbQ10 = start_gain_db_q10(s.tuning);
    }
    // A start gain can only lower the main gain, and the restore count is started along with it.
    // It serves once: the line after this block clears it, so later sets don't see it.
    if (s.startGainDbQ10 != kAudioAgcNoStartGain && s.startGainDbQ10 < s.mainGainDbQ10) {
        s.mainGainDbQ10 = s.startGainDbQ10;
        s.restoreFrames = kRestoreAfterFrames;
    }
    s.startGainDbQ10 = kAudioAgcNoStartGain;
    return kAudioAgcOk;
}

int32_t AudioAgcGetParams(const AudioAgcState* state, AudioAgcParams* params)
{
    *params = pack_agc_params(state->tuning);
    return kAudioAgcOk;
}

// The guard words lie between the state's buffers, so a write past the end of one shows up as a
// changed word. AudioAgcApply asks both before its work and after it.
int32_t Zelvo_AGC_CheckMem(const AudioAgcState* state)
{
    const auto intact = [](uint32_t guard) { return guard == kGuardWord; };
    return intact(state->headGuard) && intact(state->historyGuard) && intact(state->overlapGuard) &&
                   std::ranges::all_of(state->tailGuards, intact)
               ? kAudioAgcOk
               : kAudioAgcGuardBroken;
}

void Zelvo_AGC_GetHFNRGain(const int16_t* gains_q15, int32_t fft_length, int32_t* spectrum)
{
    // Bins from 256 up, and the one at half the rate, pass unscaled. Real and imaginary parts
    // share a gain, which keeps the phase.
    const int bins = std::min(fft_length / 2, kMaxHfnrBins);
    for (int k = 0; k < bins; ++k) {
        spectrum[2 * k] = scale_q15(spectrum[2 * k], gains_q15[k]);
        spectrum[2 * k + 1] = scale_q15(spectrum[2 * k + 1], gains_q15[k]);
    }
}

void ZelvoAgcAddWin32(int32_t* block, const int16_t* window_q15, int32_t count)
{
    // In two halves, which 32-bit lanes hold; a window is never negative, so nothing can overflow.
    for (int i = 0; i < count; ++i) {
        // 100000 splits into 3 * 32768 + 1696. With a window of 16384 the halves give 49152 and
        // 848, together 50000. The shift rounds down and the mask is never negative, so negative
        // samples add up as well.
        block[i] = (block[i] >> 15) * window_q15[i] + (((block[i] & 0x7FFF) * window_q15[i] + 0x4000) >> 15);
    }
}

void ZelvoAgcPostProc(const AudioAgcState* state, int32_t* block)
{
    ZelvoAgcAddWin32(block, state->windowQ15, state->windowLen);
}

void Zelvo_AGC_TimeGainControl(AudioAgcState* state, int32_t* block, int16_t* gain_bits, int32_t extra_db_q10)
{
    AudioAgcState& s = *state;
    // One of the two gains is used, never their sum; the tone cut, the boost and the caller's
    // extra gain are added to either.
    const int32_t main_db_q10 = s.tuning.levellerGain ? s.leveller.gainDbQ10 : s.mainGainDbQ10;
    const int32_t gain_q10 =
        linear_gain_q10(sat32(int64_t{extra_db_q10} + main_db_q10 + s.toneCutDbQ10 + s.boostDbQ10));
    if (gain_bits != nullptr) {
        *gain_bits = static_cast<int16_t>(std::bit_width(static_cast<uint32_t>(gain_q10 / kUnityGainQ10)));
    }

    // Gains in Q10 shifted by 15 also take the block's fraction bits away.
    const int frame_len = s.frameLen;
    const int32_t from_q10 = s.lastGainQ10;
    // The step has 5 more fraction bits than the gain, or slow ramps would round to nothing. From
    // 1024 to 1664 over 160 samples it is 128, which adds 4 at each sample. Muting ramps down to 0
    // in the same way, without a jump.
    const int64_t step_q15 = divide_q(sub32(s.mute ? 0 : gain_q10, from_q10), frame_len, 5);
    const auto gain_after_q10 = [&](int steps) { return static_cast<int32_t>(from_q10 + ((steps * step_q15) >> 5)); };
    for (int i = 0; i < frame_len; ++i) {
        block[i] = scale_q15(block[i], gain_after_q10(i + 1));
    }
    // The gain that the rounded steps really reached, not the wanted one. The rest of the block
    // uses it, and the next frame's ramp starts from it, so the gain has no jump between frames.
    const int32_t reached_q10 = gain_after_q10(frame_len);
    for (int i = frame_len; i < s.fftLen; ++i) {
        block[i] = scale_q15(block[i], reached_q10);
    }
    s.lastGainQ10 = reached_q10;

    // Comes on top of the ramp and isn't stored in the last gain, so it doesn't carry over into
    // the next frame. Samples after the frame are left out.
    if (!s.voice && s.clicks.active) {
        AudioCommonVecMul(block, block, s.clicks.factorQ15, 15, frame_len);
    }
}

int32_t AudioAgcApply(AudioAgcState* state, AudioCommonState* common, int32_t* spectrum, int16_t exponent, int32_t* out,
                      uint16_t mode, int32_t gain_on, const int16_t* hfnr_gains, AudioMaintainTrace* /*trace*/,
                      void* scratch)
{
    if (const int32_t code = Zelvo_AGC_CheckMem(state); code != kAudioAgcOk) {
        return code;
    }
    if (spectrum == nullptr) {
        return kAudioAgcNoSpectrum;
    }
    if (out == nullptr) {
        return kAudioAgcNoOutput;
    }
    if (mode > kAudioAgcNeverSpeech) {
        return kAudioAgcBadMode;
    }
    AudioAgcState& s = *state;
    int32_t* const block = aligned_work<int32_t>(scratch);
    // The block has the first 1026 words of the scratch and the transforms work in what follows,
    // so a longer block would run into the work area.
    int32_t* const work = block + kScratchBlockWords;
    s.exponent = exponent;
    s.mode = std::max<uint16_t>(mode, kAudioAgcAdaptive);

    apply_hfnr_gains_at(kHfnrBeforeAnalysis, s, hfnr_gains, spectrum);
    // The analysis needs the spectrum before the transform, and the gain it finds is applied to
    // the block after it. With the gain off, the spectrum is only transformed and windowed, and
    // the last gain waits unchanged for the next ramp.
    if (gain_on != 0) {
        ZelvoAgcPreProc(state, spectrum, block, work);
        AudioAgcVoiceParaCalc(state, common, spectrum, work);
        Zelvo_AGC_GainCalc(state, common);
    }
    apply_hfnr_gains_at(kHfnrAfterAnalysis, s, hfnr_gains, spectrum);

    // Without a gain to take them away, the block must not get its fraction bits.
    const int32_t block_exponent = exponent + (gain_on != 0 ? 0 : kBlockFractionBits);
    // From here on the state holds the block's exponent instead of the spectrum's.
    s.exponent = sat16(AudioCommonIfftPro(spectrum, block, s.fftLen, block_exponent, work));
    ZelvoAgcPostProc(state, block);
    if (gain_on != 0) {
        // Only the uplink reports how many bits its gain needs above 1; a gain of 5.3 reports 3.
        Zelvo_AGC_TimeGainControl(state, block, s.downlink ? nullptr : &common->dnnWord,
                                  volume_compensation_db_q10(s, *common));
    }
    std::copy_n(block, s.fftLen, out);
    publish(s, *common);
    // The output is already written at this point, so an error here means that this very call
    // damaged a guard word.
    return Zelvo_AGC_CheckMem(state);
}

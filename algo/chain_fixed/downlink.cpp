// One downlink frame; voice.h has the picture. A second loudspeaker branches off behind the
// DRC and has its own modules from the equaliser to the limiter.
#include "algo/chain_fixed/chain.h"
#include "algo/chain_fixed/pre/pre.h"
#include "algo/common/carver.h"
#include "algo/common/counters.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"

namespace {

// The volume table's first entry stands for this level, so a level's index is its dB plus 40.
constexpr int kLowestVolumeDb = -40;
constexpr int32_t kUnityQ10 = 1024;
constexpr int kBellFractionBits = 10;  // their feedback works on the rounded output
constexpr int32_t kSpeechCorrelationQ15 = fix::q15(0.5);
// While the frame count is 4 or less, the noise reducer is told of a tone bin if it is 1 or more;
// after that it gets 0 as well.
constexpr uint32_t kFramesBeforeAnyToneBin = 4;

// At 8 kHz the equaliser leaves its block at the start of its scratch for the bandwidth extension.
constexpr uint32_t kNarrowBlockBytes = 256 * sizeof(int32_t);

constexpr int32_t kFullScalePeakDbQ10 = 92467;  // 90.3 dB
// 10 log10 of a full-scale frame's AudioCommonSpeechEner in Q11, by rate index.
constexpr int32_t kFullScaleEnergyDbQ11[] = {174589, 180754, 186938};
constexpr int kLineNoiseSmoothingShift = 7;  // 1.3 s

// begin_turn stores the turn as it is, and one higher in `bqSet`, where 0 is what begin_frame sets
// before either loudspeaker has had its turn.
enum SpeakerTurn : int32_t { kMainSpeaker = 0, kSecondSpeaker = 1 };

// What the stages of one frame share. It refers to the caller's scratch and must not outlive the
// call. The lengths differ at 8 kHz, where the output is a 16 kHz frame.
struct DownlinkFrame {
    AudioVoiceState& state;
    AudioCommonState& common;
    AudioMaintainTrace* trace;
    int inLength;
    int outLength;
    AudioVoiceMemBlock& scratch;

    bool two_speakers() const { return common.param.stereoEnable == 1; }
};

uint32_t check_arguments(const AudioVoiceIo* io, const int16_t* in, const int16_t* out)
{
    if (io == nullptr) {
        return kVoiceNullIo;
    }
    // A failed check keeps the later ones from running, so the state is known to be there when
    // check_voice_frame dereferences it. The order also settles which code a caller with several
    // mistakes gets.
    VoiceSteps checks{check_voice_state(io->state)};
    checks.run([&] { return in != nullptr ? kVoiceOk : kVoiceNullFarEnd; });
    checks.run([&] { return out != nullptr ? kVoiceOk : kVoiceNullDownlinkOutput; });
    checks.run([&] { return check_voice_frame(*io->state, io->scratch, kVoiceDownlink); });
    return checks.code;
}

DownlinkFrame begin_frame(AudioVoiceState& state, AudioVoiceMemBlock& scratch, AudioMaintainTrace* trace)
{
    AudioCommonState& common = *state.common;
    count_up(g_stAudioNrGain.downlinkFrames);
    // Takes the switch from the dynamic parameters, so these must have been set for this frame
    // already.
    common.bqEnable = state.dyn.compensationOn;
    common.bqSet = 0;
    // The chain behind the equaliser runs at 16 kHz at least; for an 8 kHz call the bandwidth
    // extension or the rate converter gets it there.
    common.dnChainWords.rateIndex = std::max<int16_t>(common.rateIndex, kRateIndex16k);
    common.dnChainWords.frameLen = fixed_frame::geometry(common.dnChainWords.rateIndex).frameLen;
    return {
        state,  common, begin_voice_frame(state, trace, kVoiceDownlink), common.frameLen, common.dnChainWords.frameLen,
        scratch};
}

// ---- Volume and levels ----

bool volume_is_overridden()
{
    return g_volume_gainset_en == 1;
}

int16_t volume_q10(const AudioCommonState& common)
{
    // The override must lie between -40 and 0 to stay inside the table: -40 dB reads entry 0,
    // which is 10, and -6 dB reads entry 34, which is 513, about half of unity.
    return volume_is_overridden()
               ? static_cast<int16_t>(G_AUDIO_COMMON_GAINTAB_VOLUME[g_volume_spkout_gain - kLowestVolumeDb])
               : G_AUDIO_COMMON_GAINTAB[kGainTabZeroDb + common.param.dnOutGainIdx];
}

// A turn of the volume control is spread over the frame.
void apply_volume(AudioCommonState& common, int16_t* out, int n)
{
    const int16_t gain_q10 = volume_q10(common);
    // The ramp runs from the last frame's gain to the new one, and only for an overridden volume.
    // A gain from the parameters holds from the first sample, and unity leaves the samples alone.
    if (volume_is_overridden() && gain_q10 != common.dnWord2) {
        AudioSimpleFadin(out, common.dnWord2, gain_q10, 10, n);
    } else if (gain_q10 != kUnityQ10) {
        AudioCommonGain(out, out, gain_q10, 10, n);
    }
    // Kept whichever branch ran, so that an override that has just begun ramps from the gain that
    // was in force.
    common.dnWord2 = gain_q10;
}

// The peak in dB, Q10: it rises at once, and falls a quarter of the way in each frame.
int32_t AudioVoiceDnLevelTrack(const int16_t* samples, int32_t old_db_q10, int n)
{
    // At least 1, so that silence has a logarithm. As an example of the fall, from -8 dB with a
    // new peak of -40 dB the level goes to -6 - 10 = -16 dB.
    const int32_t peak = std::max<int32_t>(AudioCommonMaxAbs16Vec(samples, n), 1);
    const int32_t peak_db_q10 = (AudioCommon10log10(peak << 15) >> 4) - kFullScalePeakDbQ10;
    return peak_db_q10 >= old_db_q10 ? peak_db_q10 : fix::add32(old_db_q10 - (old_db_q10 >> 2), peak_db_q10 >> 2);
}

// For the AGC's volume compensation.
void follow_speech_peak(AudioCommonState& common, const int16_t* samples, int n)
{
    const int32_t peak = AudioCommonMaxAbs16Vec(samples, n);
    // The square of a 16-bit peak is at most 2^30 and fits. Seven eighths of the old value stay,
    // so 800 becomes 700 plus the new eighth; dividing before multiplying keeps the product small.
    const int32_t eighth_db_q8 = AudioCommon10log10((peak * peak) >> 15) >> 10;
    common.dnPeakSmooth = static_cast<int16_t>((common.dnPeakSmooth >> 3) * 7 + eighth_db_q8);
}

// The level of the far end's pauses, for the comfort noise.
void AudioVoiceDnCnNoisePow(AudioCommonState& common, const int32_t* samples, int n, void* scratch)
{
    // Unless `dnVad` is 1 the estimate stands still.
    if (common.dnVad != 1) {
        return;
    }
    // The energy function takes 16-bit samples, so a clamped copy goes to the scratch and the
    // block itself keeps its full range for the bells and the limiter.
    auto* const clamped = static_cast<int16_t*>(scratch);
    AudioCommonSaturate16Vec(samples, clamped, n);
    const int32_t energy = std::max(AudioCommonSpeechEner(clamped, n), 1);
    const int32_t level_db_q11 =
        10 * AudioCommonLlog10(energy, 0) - kFullScaleEnergyDbQ11[common.dnChainWords.rateIndex];
    // A 128th of the difference is taken in each such frame: from 0 towards -60 dB, which is
    // -122880, the first step is -960, or about half a dB. The estimate is process-wide, and the
    // object gets a copy.
    g_cnNoisePow = fix::add32(g_cnNoisePow, fix::sub32(level_db_q11, g_cnNoisePow) >> kLineNoiseSmoothingShift);
    common.cn.noisePow = g_cnNoisePow;
}

// ---- What both loudspeakers do ----

void begin_turn(AudioCommonState& common, SpeakerTurn turn, const AudioVoiceSpeaker& speaker)
{
    common.dnGainWord = turn;
    common.bqSet = static_cast<uint8_t>(turn + 1);
    // Has to be set anew for each loudspeaker, since AudioVoiceDnBiquadEq looks at this flag and
    // not at the equaliser.
    common.bqFlag = eq_compensation_biquads(speaker.eq);
}

// From a windowed block to a frame at the output's rate, in place. `out` is only lent to the adaptive volume.
uint32_t equalise(const DownlinkFrame& frame, const AudioVoiceSpeaker& speaker, const AudioVoiceSpeakerEnables& en,
                  int32_t* block, int16_t* out, Carver scratch)
{
    AudioCommonState* const common = &frame.common;
    const bool narrow = common->rateIndex == kRateIndex8k;
    // These first 1024 bytes stay reserved while the adaptive volume uses the rest, so the
    // equaliser's block is still whole when the bandwidth extension reads it. The carver came by
    // value, so the caller's own is not used up.
    auto* const equalised = scratch.take<int32_t>(narrow ? kNarrowBlockBytes : 0);
    if (!en.ave) {
        withdraw_ave_gains(*common);
    }

    VoiceSteps steps;
    // Runs with the equaliser off too and is told so by `en.eq`, because the block still has to
    // become a frame. The de-esser has a switch of its own, while a null pointer turns the
    // compressor off.
    steps.run(kVoiceEqDnBase, [&] {
        return AudioEqFirApply(speaker.eq, common, speaker.deesser, en.ddrc ? speaker.ddrc : nullptr, block, block,
                               en.eq, en.deesser, /*ignored=*/-1, kVoiceDownlink, frame.trace, equalised);
    });
    steps.run_if(en.ave, kVoiceAveBase,
                 [&] { return AudioAveApply(speaker.ave, common, block, out, frame.trace, scratch.rest<void>()); });
    // Called at 8 kHz even if `en.bwe` is off, since the frame must reach the output's rate either
    // way.
    steps.run_if(narrow, kVoiceBweBase, [&] {
        return AudioBweApply(speaker.bwe, common, block, equalised, block, en.bwe, scratch.rest<void>());
    });
    return steps.code;
}

// The compensation's bells: the loudspeaker's, or the earpiece's.
void AudioVoiceDnBiquadEq(AudioCommonState& common, bool loudspeaker, int32_t* samples, int n)
{
    if (common.bqFlag != 1 || common.bqEnable == 0) {
        return;
    }
    AudioBiquadState* const bells = loudspeaker ? common.spkBq : common.recvBq;
    const int16_t* const skip = loudspeaker ? common.spkBqSkip : common.recvBqSkip;
    const int32_t count = loudspeaker ? common.spkBqCount : common.recvBqCount;
    // The negative count shifts left: a sample of 3 becomes 3072 and is rounded in much finer
    // steps. That leaves room up to 2^21, 64 times the 16-bit full scale.
    AudioCommonShr32Vec(samples, n, -kBellFractionBits, samples);
    for (int k = 0; k < count; ++k) {
        if (skip[k] != 1) {
            AudioBiquadProcess(&bells[k], samples, n);
        }
    }
    AudioCommonShr32Vec(samples, n, kBellFractionBits, samples);
}

uint32_t limit(const DownlinkFrame& frame, const AudioVoiceSpeaker& speaker, const AudioVoiceSpeakerEnables& en,
               int32_t* samples, int16_t* out)
{
    VoiceSteps steps;
    // The limiter works on the wide samples, ahead of the clamp to 16 bits, so it can bring down
    // peaks that would otherwise be cut off. If it fails, `out` is not written.
    steps.run_if(en.limiter, kVoiceLimiterDnBase,
                 [&] { return AudioLimiterApply(speaker.limiter, &frame.common, samples, samples, frame.trace); });
    if (steps.code == kVoiceOk) {
        AudioCommonSaturate16Vec(samples, out, frame.outLength);
    }
    return steps.code;
}

// ---- The main loudspeaker ----

int32_t reduce_noise(const DownlinkFrame& frame, int32_t* spectrum, int16_t& exponent, void* scratch)
{
    const AudioVoiceState& state = frame.state;
    AudioCommonState& common = frame.common;
    // With the reducer off, the pre-processed spectrum and its exponent are handed on unchanged.
    // The fftLen + 2 words are fftLen / 2 + 1 complex bins.
    if (!state.en.anrDn) {
        std::copy_n(common.dn.spectrum, common.fftLen + 2, spectrum);
        exponent = common.dn.exponent;
        return 0;
    }
    anr_set_frame_switches(state.dn.anr, static_cast<int8_t>(state.dyn.music), state.dyn.bypassDownlinkNr);
    return AudioAnrApply(state.dn.anr, &common, nullptr, spectrum, &exponent, /*one=*/1, kVoiceDownlink, nullptr,
                         /*hfnr_on=*/0, frame.trace, scratch);
}

int32_t run_agc(const DownlinkFrame& frame, int32_t* block, int16_t exponent, void* scratch)
{
    const AudioVoiceState& state = frame.state;
    AudioCommonState& common = frame.common;
    if (common.hpfDnSel != 0) {
        exponent = fix::sub16(exponent, 1);  // the high-pass has halved the frame
    }
    // Called whatever `agcDn` says, which it gets as a switch: the stages behind need the windowed
    // block, and the one before leaves a spectrum.
    const int32_t code = AudioAgcApply(state.dn.agc, &common, block, exponent, block, kAudioAgcAdaptive, state.en.agcDn,
                                       nullptr, frame.trace, scratch);
    // The noise reducer has already run for this frame, so the bin takes effect in the next one.
    if (state.en.anrDn && (state.dnFrames > kFramesBeforeAnyToneBin || common.dnWords.toneBin >= 1)) {
        anr_set_tonal_peak_bin(state.dn.anr, common.dnWords.toneBin);
    }
    return code;
}

// From the far end's samples to the windowed block that both loudspeakers start from.
uint32_t clean_and_level(const DownlinkFrame& frame, const int16_t* in, int32_t* block, void* scratch)
{
    const AudioVoiceState& state = frame.state;
    AudioCommonState* const common = &frame.common;
    // Set by the noise stage and read by the AGC stage; the two must run in this order.
    int16_t exponent = 0;

    VoiceSteps steps;
    steps.run(kVoiceCommonBase, [&] { return AudioCommonPreProcDn(common, in, frame.trace, scratch); });
    steps.run(kVoiceAnrDnBase, [&] { return reduce_noise(frame, block, exponent, scratch); });
    steps.run(kVoiceAgcDnBase, [&] { return run_agc(frame, block, exponent, scratch); });
    steps.run_if(state.en.drcDn, kVoiceDrcDnBase,
                 [&] { return AudioDrcApply(state.dn.drc, common, block, block, scratch); });
    return steps.code;
}

uint32_t AudioVoiceApplyDownMain(const DownlinkFrame& frame, const int16_t* in, int16_t* out)
{
    AudioVoiceState& state = frame.state;
    AudioCommonState& common = frame.common;
    const AudioVoiceSpeaker speaker = main_speaker(state);
    const int n = frame.outLength;

    Carver scratch = carve(frame.scratch.memory, frame.scratch.size);
    // Half of the work area is two spectra: the block, and behind it the pre-processed spectrum. A
    // large scratch holds them itself, otherwise the object's own buffer does.
    int32_t* const block =
        frame.scratch.size >= kVoiceLargeScratchBytes ? scratch.take<int32_t>(kVoiceWorkBytes / 2) : state.workBuf;
    // Set in each frame, because it may point into the caller's scratch, which can be another one
    // next time.
    common.dn.spectrum = block + kCommonSpectrumWords;
    begin_turn(common, kMainSpeaker, speaker);

    VoiceSteps steps{clean_and_level(frame, in, block, scratch.rest<void>())};
    // The copy must be taken here, as the equaliser is about to overwrite the block in place with
    // the main loudspeaker's sound.
    if (frame.two_speakers()) {
        std::copy_n(block, common.fftLen, common.secondBlock);
    }
    steps.run([&] { return equalise(frame, speaker, state.en.speaker, block, out, scratch); });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    // Measured ahead of the bells, the limiter and the volume, so none of them shifts the noise
    // estimate.
    AudioVoiceDnCnNoisePow(common, block, n, scratch.rest<void>());
    AudioVoiceDnBiquadEq(common, state.deviceMode == kVoiceHandsFree, block, n);
    if (const uint32_t code = limit(frame, speaker, state.en.speaker, block, out); code != kVoiceOk) {
        return code;
    }
    // Behind the limiter but ahead of the volume, so the comfort noise gets louder and softer with
    // the speech. The level tracked below includes both.
    AudioCommonCN(&common, &common.cn, out, out, n, scratch.rest<void>());
    apply_volume(common, out, n);
    common.dnPeakLvl = AudioVoiceDnLevelTrack(out, common.dnPeakLvl, n);
    AudioVoiceDnBsd(&state, in, out, n, &common);
    return kVoiceOk;
}

// ---- The second loudspeaker: the earpiece, with a gain of its own in place of the volume ----

uint32_t AudioVoiceApplyDownSecond(const DownlinkFrame& frame, int16_t* out)
{
    const AudioVoiceState& state = frame.state;
    AudioCommonState& common = frame.common;
    int32_t* const block = common.secondBlock;
    begin_turn(common, kSecondSpeaker, state.second);

    // Scales the whole windowed block and not just a frame's length, since the equaliser has yet
    // to turn it into a frame. A gain of 512 halves it.
    if (common.secondGainQ10 != kUnityQ10) {
        AudioCommonVecMul(block, block, common.secondGainQ10, 10, common.fftLen);
    }
    // Carved from the start again: the main loudspeaker's block may lie there, but its finished
    // frame is in the output by now.
    const Carver scratch = carve(frame.scratch.memory, frame.scratch.size);
    if (const uint32_t code = equalise(frame, state.second, state.en2, block, out, scratch); code != kVoiceOk) {
        return code;
    }
    if (common.recvBqCount >= 1) {
        AudioVoiceDnBiquadEq(common, /*loudspeaker=*/false, block, frame.outLength);
    }
    return limit(frame, state.second, state.en2, block, out);
}

// ---- The two ways of a frame ----

// De-esser and compressor don't count: they work inside the equaliser.
bool passes_through(const AudioVoiceModuleEnChar& en)
{
    // If nothing but the de-esser or the compressor is on, the frame still passes through, and
    // they have no effect.
    const AudioVoiceSpeakerEnables& speaker = en.speaker;
    return !(en.anrDn || en.agcDn || en.drcDn || speaker.eq || speaker.ave || speaker.bwe || speaker.limiter);
}

// It has nothing to settle and so no fade-in, but a parked reset still needs its fade-out.
uint32_t pass_through(const DownlinkFrame& frame, const int16_t* in, int16_t* out)
{
    AudioVoiceState& state = frame.state;
    AudioCommonState& common = frame.common;
    AudioCommonGain(in, out, volume_q10(common), 10, frame.inLength);
    common.dnPeakLvl = AudioVoiceDnLevelTrack(out, common.dnPeakLvl, frame.inLength);
    // The converter works in place and lengthens the frame, so `out` must have room for outLength
    // samples although fewer were written so far.
    if (common.rateIndex == kRateIndex8k) {
        if (const int32_t code = AudioVoiceSrcApply(&state.dnSrc, out, out); code != 0) {
            return voice_code(kVoiceSrcBase, code);
        }
    }
    // The second loudspeaker's frame follows directly on the main one's, so with two loudspeakers
    // the caller's buffer must hold twice outLength.
    int16_t* const second = frame.two_speakers() ? out + frame.outLength : nullptr;
    if (second != nullptr) {
        std::copy_n(out, frame.outLength, second);
        mute_speakers(state, out, second, frame.outLength);
    }
    return is_fading_out(state.dnFade) ? AudioVoiceDnFade(&state, &common, out, second, &frame.scratch) : kVoiceOk;
}

uint32_t enhance(const DownlinkFrame& frame, const int16_t* in, int16_t* out)
{
    AudioVoiceState& state = frame.state;
    AudioCommonState& common = frame.common;
    const int n = frame.outLength;
    if (const uint32_t code = AudioVoiceApplyDownMain(frame, in, out); code != kVoiceOk) {
        return code;
    }
    // Either sign is enough: the speech flag, or a correlation above 16384, which is 0.5. It needs
    // the main loudspeaker's stages to have run and decides below whether the peak is followed.
    state.dnMsg = common.dnWords.speech != 0 || common.agcWord.correlationQ15 > kSpeechCorrelationQ15;

    int16_t* const second = frame.two_speakers() ? out + n : nullptr;
    if (second != nullptr) {
        if (const uint32_t code = AudioVoiceApplyDownSecond(frame, second); code != kVoiceOk) {
            return code;
        }
        finish_two_speakers(state, out, second, n);
    } else {
        attenuate_main_speaker(state, out, n);
    }
    // Behind the attenuations but ahead of the fade, so a fade doesn't pass for quieter speech.
    if (state.dnMsg == 1 && common.agcByte == 1) {
        follow_speech_peak(common, out, n);
    }
    return AudioVoiceDnFade(&state, &common, out, second, &frame.scratch);
}

}  // namespace

extern "C" {

// 1024 * 10^(dB / 20), but for -39, -37 and -23 dB, which are a unit higher.
constinit const std::array<uint16_t, 41> G_AUDIO_COMMON_GAINTAB_VOLUME = {
    10,  12,  13,  15,  16,  18,  20,  23,  26,  29,  32,  36,  41,  46,  51,  58,  65,  73,  81,  91,  102,
    115, 129, 145, 162, 182, 204, 229, 257, 289, 324, 363, 408, 457, 513, 576, 646, 725, 813, 913, 1024};

// Shared by all objects in the process. The noise level starts at 0, which stands for full scale,
// and works its way down from there.
int32_t g_cnNoisePow;
int8_t g_volume_gainset_en;
int8_t g_volume_spkout_gain;

uint32_t AudioVoiceApplyDown(AudioVoiceIo* io, const int16_t* in, int16_t* out, AudioMaintainTrace* trace,
                             AudioVoiceDynParams* dynamic)
{
    VoiceSteps steps{check_arguments(io, in, out)};
    // Ahead of begin_frame, which copies the compensation switch from these parameters. The early
    // return below also means that a refused frame is neither counted nor traced by it.
    steps.run([&] { return AudioVoiceSetDynamicParams(io->state, dynamic, io->state->common); });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    AudioVoiceState& state = *io->state;
    const DownlinkFrame frame = begin_frame(state, *io->scratch, trace);
    // Follows the scene before the modules run, so a change counts for this frame already.
    steps.run([&] { return AudioVoiceDnSfCh(&state, state.common, io->scratch); });
    steps.run([&] { return passes_through(state.en) ? pass_through(frame, in, out) : enhance(frame, in, out); });
    return steps.code;
}

// ---- For hosts: nothing in the library calls these ----

void AudioVoiceDnGainControl(AudioVoiceIo* io, int8_t delta_db)
{
    // Starts from the parameters' gain and not from an earlier override: with -10 dB there, a
    // delta of -3 gives -13 however often it is called, and +20 stops at 0. The result applies to
    // every object in the process.
    g_volume_spkout_gain =
        static_cast<int8_t>(std::clamp(io->state->common->param.dnOutGainIdx + delta_db, kLowestVolumeDb, 0));
    g_volume_gainset_en = 1;
}

}  // extern "C"

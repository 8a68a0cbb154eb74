// One frame of ANR: measure, listen, estimate the noise, choose the gains, apply them.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Turns one frame's spectrum into its noise-reduced form and hands gains, pauses and noise levels
// to the neighbouring stages. Zelvo_ANR_Process gathers the inputs in a Frame, and the steps pass
// their results on through it, the scratch memory and the lasting state. Their order matters:
// verdicts on voice and tones steer the mode, the mode and verdicts steer the noise estimate, and
// the gains need that estimate. Uplink and downlink share the steps but differ in their inputs, in
// what they publish and in the last changes to the gains.
constexpr int kPreShiftFromAgc = 7;
constexpr int kLargestAgcShift = 21;
constexpr int32_t kSlowLevelTakeQ15 = q15(0.1);
// 150000 / 32768 is 4.58, the largest factor one change of microphone may apply.
constexpr int32_t kLargestMicRatioQ15 = 150000;  // 13 dB
constexpr int32_t kLeastLevelForMusicQ16 = anr_level_q16(5.0);

// Ringing tones and waiting music come at the start of a call.
constexpr int kToneSearchFrames = 6000;
// 3 s, against 0.3 s where the line test is on.
constexpr int16_t kToneHoldFrames = 300;
constexpr int16_t kToneHoldFramesWithLineTest = 30;
// This many frames of a signalling tone count as a voice.
constexpr int kToneFramesAsVoice = 8;
constexpr int16_t kVoicedCountOfTone = 3;

// At 16 kHz these bins span 125 to 469 Hz.
constexpr int kLowestPitchedBin = 4;
constexpr int kHighestPitchedBin = 15;

// Laid over the caller's untyped memory, with undefined contents at the start of a frame. `work`
// is lent to several steps in turn, so nothing may be left in it for a later one without checking
// those between.
struct Scratch {
    int32_t spectrum[kAnrSpectrumWords];
    int32_t power[kAnrBinWords];
    int32_t binMagnitudes[kAnrBinWords];
    int16_t binGainsQ15[kAnrBinWords];
    int16_t cepstralGainsQ15[kAnrBinWords];
    int16_t samples[kAnrSplitWorkSamples];
    AnrCepstrumWork work;
};
// The cast from void* cannot check the size, so this does.
static_assert(sizeof(Scratch) <= kAnrScratchBytes);

// Filled by position in frame_of; a change to the order of these members needs the same change
// there.
struct Frame {
    AudioAnrState& state;
    AudioCommonState& common;
    Scratch& scratch;
    int8_t downlink;
    AudioCommonMicSlot& channel;
    const int32_t* input;
    int16_t preShift;
    int16_t exponent;  // less the pre-shift: all magnitudes are that much larger
    int16_t noiseClass;
    int16_t powerExponent = 0;
    AnrVerdicts verdicts = {};
};

// The tuned value is used directly, except 7, which takes the AGC's word. A word of 2 gives 2,
// while 300 or -1 gives 0.
int16_t pre_shift_of(const AnrTuning& tuning, const AudioCommonState& common)
{
    if (tuning.preShiftOn == 0) {
        return 0;
    }
    if (tuning.preShift != kPreShiftFromAgc) {
        return tuning.preShift;
    }
    // Until the AGC has run, its word holds a gain and no shift.
    return common.dnnWord >= 0 && common.dnnWord <= kLargestAgcShift ? common.dnnWord : int16_t{0};
}

// The uplink's spectrum comes from the echo canceller, but its time signal and upper band from the
// first microphone. The downlink has neither a pre-shift nor a noise class.
Frame frame_of(AudioAnrState& state, AudioCommonState& common, Scratch& scratch, int8_t downlink)
{
    if (downlink != 0) {
        return {state, common, scratch, downlink, common.dn, common.dn.spectrum, 0, common.dn.exponent, kAnrNoClass};
    }
    const int16_t pre_shift = pre_shift_of(state.tuning, common);
    // Lowering the exponent shifts without touching the data: with a pre-shift of 3 an exponent of
    // 5 becomes 2, and the same words count as eight times as large.
    return {state,          common,        scratch,   downlink,
            common.mic[0],  common.aecOut, pre_shift, sub16(common.aecOutExp, pre_shift),
            common.dnnClass};
}

// ---- Measuring ----

void measure_spectrum(Frame& f)
{
    AudioAnrState& state = f.state;
    const int bins = anr_bins(state);
    // A working copy, as the input is needed again unchanged for the upper band.
    std::copy_n(f.input, 2 * bins, f.scratch.spectrum);
    if (f.downlink != 0) {
        // The downlink's powers are already in the common block and need only be gathered into
        // bands.
        std::copy_n(f.common.dnPower, bins, f.scratch.power);
        f.powerExponent = f.common.dnPowerExp;
        Zelvo_ANR_BinToBand(f.scratch.power, state.magnitude, state.bandIndex, f.powerExponent, nullptr);
    } else {
        f.powerExponent = anr_measure_bands(state, f.scratch.spectrum, f.exponent, f.scratch.power, state.magnitude);
    }

    AnrLevels& level = state.level;
    const int64_t sum = Zelvo_ANR_vecSum64Int32(f.scratch.power, bins);
    level.previousQ16 = level.currentQ16;
    // The level is that of the signal before the pre-shift. Powers carry the shift twice, so twice
    // its value goes back into the exponent.
    level.currentQ16 = std::max(anr_level_of_sum(sum, f.powerExponent + 2 * f.preShift), 0);
    // The new level comes first and gets the weight 0.1: from 20, a level of 40 moves the slow one
    // to 22.
    level.slowQ16 = smooth_q15(level.currentQ16, level.slowQ16, kSlowLevelTakeQ15);
}

// What the noise estimate must be multiplied by, should the microphones change places.
void compare_microphones(Frame& f)
{
    AudioAnrState& state = f.state;
    const AudioCommonMicSlot& second = f.downlink != 0 ? f.common.dn : f.common.mic[1];
    int32_t magnitude[kAnrMaxBands];
    // The second microphone gets the same pre-shift, so that it cancels in the ratio. The powers
    // are of no further use and go to borrowed scratch memory.
    anr_measure_bands(state, second.spectrum, second.exponent - f.preShift, f.scratch.work.speech, magnitude);
    AudioCommonVecvec2iLdivideQ(magnitude, state.magnitude, 15, state.bandCount, state.micRatioQ15);
    Zelvo_ANR_vecSmaller(state.micRatioQ15, state.bandCount, kLargestMicRatioQ15);
}

// ---- Listening ----

void find_pitch(Frame& f)
{
    // The spectral search comes first, because the search in the time signal starts from its
    // smoothed peak.
    AnrPitch& pitch = f.state.pitch;
    Zelvo_ANR_DetectPitch(&f.state, f.downlink != 0 ? &f.common.dnPitch : &f.common.upPitch, &pitch.strengthQ15,
                          &pitch.smoothPeakQ15, f.noiseClass, f.scratch.power);
    pitch.periodicityQ15 = Zelvo_ANR_TimePitchPro(&f.state, &f.common, f.downlink, &f.channel, f.scratch.samples,
                                                  pitch.smoothPeakQ15, nullptr);
    if (f.downlink == 0) {
        f.common.exchangeWords.voicedCount = pitch.voicedCount;
    }
    // binIndex names this frame's slot until Zelvo_ANR_UpdataIdx moves it at the end of the frame.
    const int bin = pitch.binRing[pitch.binIndex];
    f.verdicts.pitched = bin >= kLowestPitchedBin && bin <= kHighestPitchedBin ? 1 : 0;
    f.verdicts.voicedCount = f.downlink != 0 && f.common.tone.count >= kToneFramesAsVoice
                                 ? kVoicedCountOfTone
                                 : sat16(Zelvo_ANR_vecSum32Int16(pitch.voicedRing, kAnrVoicedRing));
}

void find_tones(Frame& f)
{
    AudioAnrState& state = f.state;
    bool lines = false;
    // The count is the global one of the downlink, which a restart of this state need not reset.
    // The uplink is not searched, so its countdown is never reloaded here.
    if (f.downlink != 0 && g_stAudioNrGain.downlinkFrames <= kToneSearchFrames) {
        f.verdicts.tonal = Zelvo_ANR_TonalStabDet(&state.tonal, state.magnitude, state.bandIndex, nullptr);
        lines = state.tuning.specVarCheckOn != 0 && Zelvo_ANR_MusicCheck(&state) != 0;
        if (state.callerPlaysMusic == 1 && f.common.param.dynSwitchEnable == 1) {
            f.verdicts.tonal = 1;
        }
    }
    // A detection in any frame starts the full hold again. Otherwise the count goes down by one,
    // and on below zero.
    int16_t& countdown = state.mode.toneCountdown;
    if (lines || f.verdicts.tonal != 0) {
        countdown = state.tuning.specVarCheckOn != 0 ? kToneHoldFramesWithLineTest : kToneHoldFrames;
    } else {
        countdown = sub16(countdown, 1);
    }
}

void detect_pauses(Frame& f, const int32_t* octave_energies)
{
    AudioAnrState& state = f.state;
    const AnrTuning& tuning = state.tuning;
    AnrVerdicts& v = f.verdicts;
    v.vad1 = Zelvo_ANR_VAD1_Frame(&state.vad, octave_energies, anr_voiced(state), tuning.vad1Param, f.downlink,
                                  state.frames, &v.earlyNoise, f.noiseClass, tuning.vad1Flag);

    // A state that carried nothing over passes 0, so that its minima start from its own first
    // frames even late in a call.
    const int16_t downlink_frames = state.carriedOver != 0 ? g_stAudioNrGain.downlinkFrames : int16_t{0};
    v.vad3 =
        Zelvo_ANR_VAD3_Subband(&state.vad, state.magnitude, state.deliveredNoise, state.bandCount, state.frames,
                               downlink_frames, nullptr, v.tonal, tuning.vad3ThrA, f.downlink, v.pitched,
                               anr_voiced(state), v.voicedCount, state.mode.mode, tuning.vad3ThrB, tuning.vad3Mode);

    // The noise level must be taken from these before VAD2 runs, as VAD2 overwrites both arrays
    // with their weighted forms.
    int32_t frame_summaries[kAnrSummaries];
    int32_t noise_summaries[kAnrSummaries];
    Zelvo_ANR_DecSubbands(state.magnitude, frame_summaries);
    Zelvo_ANR_DecSubbands(state.deliveredNoise, noise_summaries);
    v.noisy = Zelvo_ANR_CalcNoiseLevel(&state, noise_summaries);
    v.vad2 = Zelvo_ANR_VAD2_Frame(&state.vad, state.frames, frame_summaries, noise_summaries, v.noisy, state.pitch.band,
                                  state.pitch.voicedCount);

    if (f.downlink != 0) {
        f.common.dnVad = v.vad1;
    } else {
        // The early flag answers sooner than VAD1 but counts only if the tuning allows it.
        const bool early = tuning.vadOrOn != 0 && v.earlyNoise != 0;
        f.common.anrWord = v.vad1;
        // One detector is enough for the shared flag, while anrWord carries VAD1 alone. Both are
        // written before the mode step, which gets access to the verdicts, so neighbours see what
        // the detectors said.
        f.common.exchangeWords.noiseFlag = v.vad1 != 0 || v.vad2 != 0 || v.vad3 != 0 || early ? 1 : 0;
    }
}

void choose_mode(Frame& f)
{
    AnrMode& mode = f.state.mode;
    // Looks at the mode of the previous frame, since the adaptation follows.
    mode.tooQuietForMusic = mode.mode == kAnrModeQuiet && mode.noiseLevelQ16 < kLeastLevelForMusicQ16 ? 1 : 0;
    Zelvo_ANR_ModeAdapt(&f.state, f.verdicts.vad3);
    // Gets the verdicts by address: later steps use what this leaves in them.
    Zelvo_ANR_ModeParaAdjust(&f.state, &f.verdicts.vad1, &f.verdicts.vad2, f.verdicts.noisy, f.downlink);
}

// ---- Noise ----

void estimate_noise(Frame& f)
{
    if (f.downlink != 0) {
        f.state.music.music = 0;
    } else {
        anr_listen_for_music(f.state);
    }
    // Must follow the choice of mode and the music decision, and precede the gains, which compare
    // the signal with this estimate.
    Zelvo_ANR_EstimateNoiseLevel(&f.state, f.verdicts.vad1, f.verdicts.vad2, f.scratch.power,
                                 static_cast<int16_t>(anr_bins(f.state)), f.powerExponent, f.verdicts.noisy, f.downlink,
                                 nullptr);
}

// The near end's noise: for each speaker's noise-adaptive volume, and for the hands-free AGC.
void publish_noise(Frame& f)
{
    const int speakers = f.common.param.stereoEnable == 1 ? 2 : 1;
    // Both speakers get levels of the same noise, as there is one near end. These levels still
    // contain the pre-shift; the hands-free message is given it as well, to report the level of
    // the room.
    for (int speaker = 0; speaker < speakers; ++speaker) {
        AudioCommonSubbandRms(f.state.noise, f.state.rateIndex, kSubbandNoiseBands, kAnrMagnitudeBits,
                              &f.common.subbandRms[speaker], f.scratch.work.speech);
    }
    if (f.state.deviceMode == kVoiceHandsFree) {
        Zelvo_ANR_CalcModeMsg(&f.state, f.verdicts.vad1, f.verdicts.vad2, f.preShift);
    }
}

// ---- Gains ----

void choose_gains(Frame& f)
{
    AudioAnrState& state = f.state;
    Scratch& scratch = f.scratch;
    const int bins = anr_bins(state);
    // Takes both exponents by address and may change them with the spectrum, so the magnitudes
    // below must be computed after it with the new exponent.
    Zelvo_ANR_PrepareSpectrum(&state, &f.common, state.magnitude, &f.exponent, &f.powerExponent, f.powerExponent,
                              scratch.power, scratch.spectrum, f.preShift, state.fftLength, static_cast<int16_t>(bins),
                              f.downlink);
    // The bin magnitudes stay undefined if no mode uses cepstral gains.
    if (state.tuning.tcsGainModes != 0) {
        AudioCommonQuickAmplitude(scratch.spectrum, static_cast<uint32_t>(bins), kAnrMagnitudeBits - f.exponent,
                                  scratch.binMagnitudes);
    }

    int16_t gains_q15[kAnrMaxBands];
    int16_t wiener_q15[kAnrMaxBands];
    int32_t posterior_q15[kAnrMaxBands];
    Zelvo_ANR_CalcGain(&state, &f.common, gains_q15, f.verdicts.noisy, wiener_q15, posterior_q15, f.downlink,
                       f.preShift, scratch.binMagnitudes, &scratch.work, scratch.cepstralGainsQ15, scratch.power,
                       f.noiseClass, nullptr);
    // A headset in wind keeps its gains unmodified until the report on that wind has arrived.
    const bool wind_awaited = f.downlink == 0 && state.deviceMode == kVoiceHeadset && f.common.windActive != 0 &&
                              !anr_wind_reported(f.common);
    if (!wind_awaited) {
        Zelvo_ANR_UseGainModify(&state, gains_q15);
    }

    // Has to be called in every frame because it counts; moved behind the test of the mode it
    // would miss frames.
    const bool unpitched = anr_count_unpitched(state, f.noiseClass);
    // One bit for each mode: 5, binary 101, allows the cepstral gains in modes 0 and 2.
    if (unpitched && ((state.tuning.tcsGainModes >> state.mode.mode) & 1) != 0) {
        std::ranges::fill(gains_q15, int16_t{0});  // which leaves the least gains
        Zelvo_ANR_BandToBin(&state, gains_q15, 0, scratch.binGainsQ15);
        // The result for a bin is the larger of its least gain and its cepstral gain.
        Zelvo_ANR_SetMinVecShort(scratch.binGainsQ15, bins, scratch.cepstralGainsQ15);
    } else {
        Zelvo_ANR_BandToBin(&state, gains_q15, 0, scratch.binGainsQ15);
    }
    // Comes after the floor, which would otherwise raise these bins again.
    Zelvo_ANR_InitShortArray(scratch.binGainsQ15, state.tuning.lowBinsMuted);
}

// hfnr_gains_q15 may be null.
void exchange_uplink_gains(Frame& f, int16_t* hfnr_gains_q15)
{
    // The blend comes first, so that the published gains include the hand-over. The deepening of
    // low bins follows later and is not part of them.
    const int bins = anr_bins(f.state);
    if (f.state.handOverOn != 0) {
        anr_blend_from_two_mic_gains(f.scratch.binGainsQ15, bins);
    }
    std::copy_n(f.scratch.binGainsQ15, bins, f.common.fmpWork.nrGainQ15);
    if (hfnr_gains_q15 != nullptr) {
        std::copy_n(f.scratch.binGainsQ15, bins, hfnr_gains_q15);
    }
}

void override_downlink_gains(Frame& f)
{
    const AudioAnrState& state = f.state;
    int16_t* const gains_q15 = f.scratch.binGainsQ15;
    // Full gain is 32767, a hair below one.
    if (state.bypass == 1) {
        std::fill_n(gains_q15, anr_bins(state), kMax16);
    }
    // The cap follows the bypass and therefore limits it too.
    if (state.rateIndex == kRateIndex32k && anr_caps_hiss(state)) {
        for (int k = state.tuning.gainCapBin; k < state.fftLength / 2; ++k) {
            gains_q15[k] = static_cast<int16_t>(std::min<int>(gains_q15[k], state.tuning.gainCap));
        }
    }
}

}  // namespace

// Call once a frame, after the last use of the rings. Both indices wrap to 0 at the end of their
// ring.
void Zelvo_ANR_UpdataIdx(AudioAnrState* state)
{
    AnrPitch& pitch = state->pitch;
    pitch.voicedIndex = static_cast<int16_t>((pitch.voicedIndex + 1) % kAnrVoicedRing);
    pitch.binIndex = static_cast<int16_t>((pitch.binIndex + 1) % kAnrPitchRing);
}

// `scratch` must hold kAnrScratchBytes. The input spectrum is read again after spectrum_out has
// been written, if there are two bands. hfnr_gains_q15 is written only for the uplink and with
// hfnr_on at 1.
void Zelvo_ANR_Process(AudioAnrState* state, AudioCommonState* common, int16_t* /*time_out*/, int32_t* spectrum_out,
                       int16_t* exponent_out, int16_t /*one*/, int8_t downlink, int16_t couple_mics, int16_t* mode_out,
                       int16_t* hfnr_gains_q15, int8_t hfnr_on, AudioMaintainTrace* /*trace*/, void* scratch)
{
    Frame f = frame_of(*state, *common, *static_cast<Scratch*>(scratch), downlink);
    // Read anew in each frame, before anything depends on it.
    state->rateIndex = common->rateIndex;
    const bool two_bands = state->rateIndex == kRateIndex32k;

    int32_t octave_energies[anr::kOctaves];
    // With two bands the splitter gets the lower one, so the octaves keep their place in
    // frequency.
    zelvo_ANR_HmPreProcess(&state->vad.splitter, two_bands ? f.channel.lowBand : f.channel.frame, octave_energies,
                           f.scratch.samples, kAnrSplitLowBand, state->frameLength);
    measure_spectrum(f);
    Zelvo_ANR_WnrMagToAnrMag(state, common, downlink, &f.scratch.work);
    // Needs the frame's own band magnitudes, which the steps above have just set. No ratio is
    // taken in a frame that already has a change marked.
    if (couple_mics == 1 && state->tuning.mcCouplingOn != 0 && state->micChanged == 0) {
        compare_microphones(f);
    }

    find_pitch(f);
    find_tones(f);
    detect_pauses(f, octave_energies);
    choose_mode(f);
    estimate_noise(f);

    choose_gains(f);
    if (downlink == 0) {
        publish_noise(f);
        exchange_uplink_gains(f, hfnr_on == 1 ? hfnr_gains_q15 : nullptr);
    }
    if (state->tuning.bandPostGainOn != 0) {
        anr_deepen_low_bins(*state, f.noiseClass, f.scratch.binGainsQ15);
    }
    // Last of the changes to the gains, so that nothing can lower a bypass afterwards except its
    // own cap.
    if (downlink != 0) {
        override_downlink_gains(f);
    }

    // Applies the gains to the prepared working copy, not to the input.
    zelvo_anr_GetNrSpec(state->fftLength, f.scratch.binGainsQ15, f.scratch.spectrum, spectrum_out);
    if (two_bands) {
        anr_reduce_upper_band(*state, f.verdicts, f.scratch.binGainsQ15, f.channel.highBand, f.input, f.exponent,
                              spectrum_out, f.scratch.work);
    }
    *exponent_out = add16(f.exponent, f.preShift);
    *mode_out = state->mode.mode;
    // Every step above uses this frame's slots, so the indices move last.
    Zelvo_ANR_UpdataIdx(state);
}

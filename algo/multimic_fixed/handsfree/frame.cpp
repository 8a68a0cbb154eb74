// One frame:
//
//   main ──┬─► noise estimate ──┬─► first Wiener pass ──► harmonics ─┐ steer all
//          │                    │                                    ┘ that learns
//          │                    ▼
//          ├─► coherence ──► fusion of steady and diffuse noise ──► Wiener pass
//   second ┤                    ▲                                        │
//          └─► blocking filter ─┘ in loud noise               cepstral smoothing
//                                                                        ▼
//              levels of speech and noise ──► floor ───────────────► final gain
//                                                                        ▼
//   aecOut ─────────────────────────────► × dereverberation gain ──────► × ──► nrOut
//
// What learns from two microphones rests while the far end talks.
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

// The count grows to 32761, then swaps between 32760 and 32761. It can neither overflow nor come
// back to 1, which the limits stage takes for the very first frame.
constexpr int16_t kLastFrameCount = 32760;
constexpr int16_t kReplacedHoldFrames = 50;
constexpr int kRumbleBins = 5;  // up to 125 Hz, where noise counts so many times:
constexpr int kRumbleWeight = 10;
constexpr int kActivePowerRatio = 6;  // over the noise
constexpr int kMostVotes = 2;
constexpr int kUndecidedFrames = 100;  // before a known noise type is given up

// Laid over the caller's scratch memory without a constructor, so nothing in it has a value until
// prepare or a stage writes it. The arrays ahead of the union carry results from stage to stage
// within one frame.
struct FrameWork {
    int64_t noise[kBinRoom];
    int64_t diffusePower[kBinRoom];  // behind the final gain: the noise that it was made for
    int16_t trustQ15[kBinRoom];
    int16_t weightQ15[kBinRoom];
    uint8_t flags[kBinRoom];
    // The stages run one after another and share this memory, so a member is good only until the
    // next stage writes its own. Arrays needed in the same call sit in one struct, as the residual
    // and its magnitudes do.
    union {
        struct {
            int32_t presenceQ31[kBinRoom];
            EstimatorWork work;
        } estimator;
        struct {
            int32_t enhanced[2 * kBinRoom];
            FirstPassWork work;
        } firstPass;
        CoherenceWork coherence;
        LimitsWork limits;
        struct {
            int32_t residual[2 * kBinRoom];
            int32_t magnitudes[kBinRoom];
        } blocking;
        FinalWork finalGain;
        struct {
            int16_t gainQ15[kBinRoom];
            ReverbWork work;
        } reverb;
        int32_t noiseMagnitudes[kBinRoom];
        int32_t upperBand[kHighBandBins];
    };
};
static_assert(sizeof(FrameWork) <= kAudioMmhfScratchBytes);

// What holds for the stages that may be skipped: no harmonics, no diffuse noise.
void prepare(FrameWork& work)
{
    std::ranges::fill(work.noise, 0);
    std::ranges::fill(work.diffusePower, 0);
    std::ranges::fill(work.weightQ15, kMax16);
    std::ranges::fill(work.flags, 0);
}

void align_spectra(const AudioMmhfState& state, AudioCommonState& common)
{
    // A slot has a single exponent, so its whole spectrum must be shifted at once. At 32 kHz that
    // includes the upper band, which lies beyond the bins that the main stages work on.
    const int bins = common.rateIndex == kRateIndex32k ? 2 * kWideBins + 1 : state.bins();
    for (AudioCommonMicSlot* const slot : {&common.mic[0], &common.mic[1]}) {
        AudioCommonShr32Vec(slot->spectrum, 2 * bins, sat16(slot->exponent - kExponent), slot->spectrum);
        slot->exponent = kExponent;
    }
}

// Must follow align_spectra: only then do the powers of successive frames share one scale and may
// be smoothed or compared over time.
void measure_power(AudioMmhfState& state, const int32_t* main)
{
    for (int k = 0; k < state.bins(); ++k) {
        state.power[k] = bin_power(main, k);
    }
}

// The pre-processing has then copied the second microphone over the first: the two tell nothing.
bool microphone_is_replaced(Levels& levels, const AudioCommonState& common)
{
    // The result speaks of this frame alone, while the counter goes on for a while after the
    // copying ends. The coherence stage therefore resumes at once, but the second microphone gets
    // no say in the gain until the counter has run out.
    const bool replaced = common.micBlockedA[0] == 1 || common.micBlockedB[0] == 1;
    if (replaced) {
        levels.replacedFrames = kReplacedHoldFrames;
    } else {
        count_down(levels.replacedFrames);
    }
    return replaced;
}

// Returns the pitch period, or kNoPitch.
int16_t estimate_noise(AudioMmhfState& state, const int32_t* main, FrameWork& work)
{
    const int16_t pitch = Zelvo_MMHF_GetNoiseEstimate_HIFI(&state, main, state.power, work.noise, &work.estimator.work,
                                                           work.estimator.presenceQ31);
    // The raised noise also enters the mean in detect_activity, so rumble by itself hardly passes
    // for speech.
    for (int k = 0; k < kRumbleBins; ++k) {
        work.noise[k] = times(work.noise[k], kRumbleWeight);
    }
    return pitch;
}

// The decision turns after four frames that speak against it.
void detect_activity(AudioMmhfState& state, const int64_t* noise, int16_t pitch)
{
    Levels& levels = state.levels;
    // Multiplying the noise instead of dividing by it keeps silence harmless: with zero noise and
    // zero power the frame does not stand out. Six times the power is about 7.8 dB.
    const bool stands_out =
        times(mean_power(noise, 1, state.bins()), kActivePowerRatio) < mean_power(state.power, 1, state.bins());
    // The first contrary frame throws away the votes so far. From 2, quiet frames give 0, -1, -2
    // and -3; the fourth passes the limit and turns the decision, and the count is then held at
    // -2.
    const int votes = stands_out ? std::max(levels.snrVotes + 1, 0) : std::min(levels.snrVotes - 1, 0);
    if (votes > kMostVotes || votes < -kMostVotes) {
        levels.aboveNoise = stands_out;
    }
    levels.snrVotes = static_cast<int16_t>(std::clamp(votes, -kMostVotes, kMostVotes));
    // A pitch makes the frame active at once, without waiting for the votes, so a soft voice
    // counts too.
    levels.active = levels.aboveNoise == 1 || pitch != kNoPitch;
}

void spare_harmonics(FrameWork& work)
{
    // Less noise in a bin means a milder gain there, which keeps the voice's harmonics. A flagged
    // rumble bin, first taken ten times and now a tenth, ends near its original estimate.
    for (int k = 0; k < kBinAt1kHz; ++k) {
        work.noise[k] = work.flags[k] != 0 ? tenth(work.noise[k]) : work.noise[k];
    }
}

void settle_noise_type(Blocking& blocking)
{
    const int16_t verdict = blocking.classifier.noiseTypeOut;
    if (verdict == kNoiseUndecided) {
        count_up(blocking.undecidedFrames);
    } else {
        blocking.undecidedFrames = 0;
    }
    // The last known type stays in force through short doubt. Only the 101st undecided frame in a
    // row replaces it with undecided.
    if (verdict != kNoiseUndecided || blocking.undecidedFrames > kUndecidedFrames) {
        blocking.noiseType = verdict;
    }
}

// Returns true in loud and steady noise, which one microphone measures better than two.
bool block_talker(AudioMmhfState& state, const int32_t* main, const int32_t* second, FrameWork& work)
{
    if (state.params.abfEnable != 1) {
        // Fixed values replace what an earlier frame may have left in the state while the filter
        // was still enabled.
        state.coherence.talkerShareQ31 = kMax32;
        state.blocking.activeQ15 = 0;
        return false;
    }
    auto& [residual, magnitudes] = work.blocking;
    Zelvo_MMHF_Filter(&state, main, second, work.flags, residual);
    // The residual itself must stay intact here, since it is needed again below once the noise
    // type is settled.
    AudioCommonQuickAmplitude(residual, static_cast<uint32_t>(state.bins()), kMagnitudeBits - kExponent, magnitudes);
    Zelvo_MMHF_CalcNoiseType(&state, /*run=*/1, magnitudes, state.bins());
    settle_noise_type(state.blocking);
    Zelvo_MMHF_SR(&state, work.trustQ15, residual, work.diffusePower);
    return state.blocking.noiseType == kNoiseStationary && noise_is_loud(state);
}

void ignore_second_microphone(AudioMmhfState& state, FrameWork& work)
{
    // Has to come after Zelvo_MMHF_NR_Adjust, which sets full trust during start-up and on excess
    // diffuse power; called earlier, this zero would be overwritten.
    std::ranges::fill(work.trustQ15, 0);
    std::ranges::fill(state.coherence.halfDiffuseShareQ31, 0);
}

// After a change of device the gains start from the handset reducer's last ones.
void take_over_gains(AudioMmhfState& state, const AudioCommonState& common)
{
    AudioNrGain& old = g_stAudioNrGain;
    if (old.countdown > 0 && common.param.mmhfSwitch != 0) {
        // The blending weight shrinks by one step per frame and ends with the countdown. With a
        // step of 3276 and 10 frames left it is 32760, then 29484, and so on. The countdown is
        // global and stands still while the switch is 0.
        AudioCommonSmoothByFrmInt16(state.gainQ15, old.gainsQ15, state.gainQ15, sat16(old.countdown * old.stepQ15),
                                    state.bins());
        --old.countdown;
    }
}

void dereverberate(AudioMmhfState& state, const AudioCommonState& common, FrameWork& work)
{
    // Full gain everywhere first, because publish multiplies by these gains even when the
    // dereverberation is skipped.
    std::ranges::fill(work.reverb.gainQ15, kMax16);
    const AudioMmhfParams& params = state.params;
    if (params.reverbEnable == 1 && state.scene.scene != kQuiet && state.reverbLevel >= params.reverbLevelMin) {
        reverberation_gains(state, common.mic[0].spectrum, common.micAmplitude,
                            common.rateIndex == kRateIndex8k ? kLowBins : kReverbBins, work.reverb.gainQ15,
                            work.reverb.work);
    }
}

void publish(const AudioMmhfState& state, AudioCommonState& common, const int16_t* reverb_gain_q15)
{
    const int words = 2 * state.bins();
    int32_t* const out = common.nrOut;
    // The gains were found on the microphone's spectrum but are applied to the echo canceller's
    // output. That has an exponent of its own, which align_spectra did not touch.
    AudioCommonShr32Vec(common.aecOut, words, sat16(common.aecOutExp - kExponent), out);
    for (int i = 0; i < words; ++i) {
        // Real and imaginary parts lie side by side, so i / 2 gives both the same gain and the
        // phase is kept. A value of 1000000 with gain 16384 becomes 500000, and full
        // dereverberation gain, 32767, leaves 499985.
        out[i] = scale_round_q15(scale_round_q15(out[i], state.gainQ15[i / 2]), reverb_gain_q15[i / 2]);
    }
    common.nrOutExp = kExponent;
    std::copy_n(state.gainQ15, state.bins(), common.fmpWork.nrGainQ15);
    common.fmpWork.lowLevel = state.floors.quiet;
    common.nrClass = state.scene.scene;
}

// For the downlink, which raises its volume in noise.
void report_noise(AudioCommonState& common, FrameWork& work)
{
    // The root is taken over the whole array, not just the bins in use; prepare has cleared the
    // rest. This overwrites the dereverberation gains, so publish must be done with them.
    AudioCommonVecSqrti64(work.diffusePower, kBinRoom, 0, work.noiseMagnitudes);
    const int speakers = common.param.stereoEnable == 1 ? 2 : 1;
    for (int speaker = 0; speaker < speakers; ++speaker) {
        AudioCommonSubbandRms(work.noiseMagnitudes, common.rateIndex, kSubbandNoiseBinsRaised, kExponent,
                              &common.subbandRms[speaker], nullptr);
    }
}

void reduce_upper_band(AudioMmhfState& state, AudioCommonState& common, int16_t voiced, FrameWork& work)
{
    // Read from the finished output, hence after publish. Taking the smaller of the two keeps a
    // lone peak near 6 or 7 kHz from raising the limit.
    state.upperBand.allowedMagnitude = std::min(magnitude_of_khz(common.nrOut, kBinAt6kHz, kExponent),
                                                magnitude_of_khz(common.nrOut, kBinAt7kHz, kExponent));
    Zelvo_MMHF_NoiseReduce_HighBand(&state, &common, state.gainQ15, voiced, work.upperBand);
}

}  // namespace

// Spectra come from common and the result goes back there; of the sample pointers only reference
// is used. The microphone spectra are rescaled in place. scratch must hold a FrameWork, and
// nothing in it is kept for the next frame.
extern "C" void Zelvo_MMHF_Process(AudioMmhfState* state, AudioCommonState* common, const int16_t* /*main_mic*/,
                                   const int16_t* /*second_mic*/, const int16_t* reference, int16_t* /*out*/,
                                   void* scratch, AudioMaintainTrace* /*trace*/)
{
    FrameWork& work = *static_cast<FrameWork*>(scratch);
    const int32_t* const main = common->mic[0].spectrum;
    const int32_t* const second = common->mic[1].spectrum;
    state->frames = static_cast<int16_t>(state->frames > kLastFrameCount ? kLastFrameCount : state->frames + 1);
    prepare(work);

    Zelvo_MMHF_EchoDetect_HIFI(state, reference);
    align_spectra(*state, *common);
    Zelvo_MMHF_MicDifLevel_HIFI(state, main, second);
    measure_power(*state, main);
    const bool replaced = microphone_is_replaced(state->levels, *common);

    const int16_t pitch = estimate_noise(*state, main, work);
    common->fmpWork.pitchLag = pitch;
    detect_activity(*state, work.noise, pitch);
    // This lag goes to the final gain, whereas the noise estimator's pitch serves activity, mode
    // and common. The two come from different searches and may differ.
    const int16_t lag = find_harmonics(*state, kLowBins, work.noise, state->power, main, work.flags,
                                       work.firstPass.enhanced, work.firstPass.work);
    // Only now, after activity and harmonics have been judged against the full noise; lowered
    // earlier, it would make voiced frames stand out too easily.
    spare_harmonics(work);

    // A copied microphone would look perfectly coherent and spoil what is learned. When skipped,
    // the zero diffuse power and full weights from prepare stand.
    if (!replaced) {
        Zelvo_MMHF_TraceSpPowerAftPreNR_HIFI(state, work.flags, state->power, work.weightQ15);
        Zelvo_MMHF_CohNR_HIFI(state, main, second, work.flags, state->power, work.diffusePower, &work.coherence);
    }
    // Sets floors and trust from the levels, which the next call may then override, so the two
    // cannot change places.
    Zelvo_MMHF_MultMicPara_HIFI(state, work.noise, state->power, work.trustQ15, &work.limits);
    Zelvo_MMHF_NR_Adjust(state, work.diffusePower, work.noise, work.trustQ15, work.weightQ15);
    const bool steady = block_talker(*state, main, second, work);
    if (steady || state->levels.replacedFrames > 0) {
        ignore_second_microphone(*state, work);
    }

    Zelvo_MMHF_NR_HIFI(state, work.flags, work.diffusePower, work.noise, work.trustQ15, work.weightQ15, main,
                       state->power, lag, state->gainQ15, &work.finalGain);
    take_over_gains(*state, *common);
    dereverberate(*state, *common, work);
    publish(*state, *common, work.reverb.gainQ15);

    // Called at every rate, although the voiced result is used at 32 kHz alone.
    const int16_t voiced = Zelvo_MMHF_ModeAdapt(state, pitch);
    report_noise(*common, work);
    if (common->rateIndex == kRateIndex32k) {
        reduce_upper_band(*state, *common, voiced, work);
    }
}

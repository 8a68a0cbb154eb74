// One uplink frame; voice.h has the picture.
//
// The work area is four buffers. The stages lay their results over spectra that are no longer needed:
//
//   buffer 0   microphone 0, then what the comfort noise hands on, then the time block and the frame
//   buffer 1   microphone 1, then with all behind it the equaliser's scratch
//   buffer 2   microphone 2, then the noise reducer's result
//   buffer 3   microphone 3, then the echo canceller's result
#include "algo/chain_fixed/chain.h"
#include "algo/chain_fixed/pre/pre.h"
#include "algo/common/carver.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"

namespace {

// What the AGC takes for the noise while no reducer measures it, and how much less at 32 kHz.
constexpr int32_t kUnmeasuredNoiseDbQ15 = fix::db_q15(-100);
// run_agc takes this off nrPower whether a reducer has measured it or the default still stands;
// the default goes from -100 dB to -106 dB.
constexpr int32_t kWideSpectrumNoiseDbQ15 = fix::db_q15(6);
constexpr int32_t kUnmeasuredSpeechToFloor = 1 << 30;

constexpr int kReducerSlots = kVoiceReferenceSlot;  // no reducer listens to the fourth microphone

// What the stages of one frame share. They get it const, yet they change the state through its
// references and pointers. Each stage that asks for scratch.rest() gets the same room, so a stage
// can leave nothing there for the next one.
struct UplinkFrame {
    AudioVoiceState& state;
    AudioCommonState& common;
    AudioMaintainTrace* trace;
    int length;
    int32_t* work;  // buffer 0
    void* eqScratch;
    Carver scratch;  // behind the work area
};

// As frames of 16 bits at the chain's rate.
struct Microphones {
    int count;
    int16_t* input[kVoiceMics];  // the caller's frame, or the converted one in its room
    int16_t* room[kVoiceMics];   // in the scratch
    void* scratchBehind;
};

// io is tested on its own because the other checks read through it, and the state comes before the
// scratch, whose check dereferences it. mics must be given even when micNum is 1.
uint32_t check_arguments(const AudioVoiceIo* io, const int16_t* out)
{
    if (io == nullptr) {
        return kVoiceNullIo;
    }
    VoiceSteps checks{check_voice_state(io->state)};
    checks.run([&] { return io->mic0 != nullptr ? kVoiceOk : kVoiceNullMainMic; });
    checks.run([&] { return io->ref != nullptr ? kVoiceOk : kVoiceNullFarEnd; });
    checks.run([&] { return io->mics != nullptr ? kVoiceOk : kVoiceNullFurtherMics; });
    checks.run([&] { return out != nullptr ? kVoiceOk : kVoiceNullUplinkOutput; });
    checks.run([&] { return check_voice_frame(*io->state, io->scratch, kVoiceUplink); });
    return checks.code;
}

UplinkFrame begin_frame(AudioVoiceState& state, const AudioVoiceMemBlock& scratch, AudioMaintainTrace* trace)
{
    Carver memory = carve(scratch.memory, scratch.size);
    // A large scratch holds the work area at its front and the carver goes on behind it. With a
    // smaller one the work area is the state's workBuf, and the whole scratch is left to the
    // stages.
    const bool large = scratch.size >= kVoiceLargeScratchBytes;
    int32_t* const work = large ? memory.take<int32_t>(kVoiceWorkBytes) : state.workBuf;

    AudioCommonState& common = *state.common;
    for (int slot = 0; slot < kVoiceMics; ++slot) {
        common.mic[slot].spectrum = work + slot * kCommonSpectrumWords;
    }
    // These two share memory with the spectra of slots 2 and 3. Whoever writes a result here
    // destroys that microphone's spectrum, so it must have been read by then.
    common.nrOut = common.mic[2].spectrum;
    common.aecOut = common.mic[3].spectrum;

    // The returned pointer replaces the caller's, and the stages that take a trace get this one.
    trace = begin_voice_frame(state, trace, kVoiceUplink);
    trace->mcBlockedBits = trace->mcSwitchBits = 0;
    // In the large case this overlaps buffers 1 to 3, nrOut and aecOut included, so it may be used
    // only once those results have been consumed. Buffer 0, which holds the frame itself, stays
    // clear of it.
    int32_t* const eq_scratch = large ? common.mic[1].spectrum : memory.rest<int32_t>();
    return {state, common, trace, AudioVoiceUpGetFramLap(&state), work, eq_scratch, memory};
}

// ---- The microphones ----

uint32_t take_microphones(const UplinkFrame& frame, const AudioVoiceIo& io, Microphones& mics)
{
    AudioVoiceState& state = frame.state;
    const bool wide = state.bitWidth == 24;
    const bool other_rate = state.inRateIndex != state.rateIndex;
    // io.mics counts in halfwords whatever the sample width. With a frameLen of 160 and 24 bits
    // the stride is 320, so the third microphone (k = 2) begins at io.mics + 320.
    const int halfwords_per_input = fixed_frame::geometry(state.inRateIndex).frameLen * (wide ? 2 : 1);

    // Taken from a copy, so frame.scratch still begins where the rooms do. Later stages write over
    // the rooms, which is why analyse must first point the slots elsewhere.
    Carver memory = frame.scratch;
    mics.count = frame.common.param.micNum;
    // Every input gets a room, even one that needs no conversion: give_each_slot_its_own_frame
    // draws on the rooms that are left over. They are all taken before scratchBehind is set, so
    // that a wide conversion cannot run into them.
    for (int k = 0; k < mics.count; ++k) {
        mics.room[k] = memory.take<int16_t>(frame.length * sizeof(int16_t));
    }
    mics.scratchBehind = memory.rest<void>();

    for (int k = 0; k < mics.count; ++k) {
        int16_t* const given = k == 0 ? io.mic0 : io.mics + (k - 1) * halfwords_per_input;
        const void* at_rate = given;
        if (other_rate) {
            // Converted wide samples take 32 bits and would not fit a room of 16-bit samples. They
            // go behind the rooms and are narrowed in this same pass, before the next microphone
            // overwrites them.
            void* const converted = wide ? mics.scratchBehind : mics.room[k];
            // The converter's memory belongs to the input k, not to the slot that the input is
            // routed to later.
            if (const int32_t code = AudioVoiceSrcApply(&state.micSrc[k], given, converted); code != 0) {
                return voice_code(kVoiceSrcBase, code);
            }
            at_rate = converted;
        }
        if (wide) {
            AudioCommonExtractHVec(static_cast<const int32_t*>(at_rate), mics.room[k], frame.length);
        }
        // With 16 bits at the chain's rate there is no copy: the stages work on the caller's own
        // frame, and the pre-gain changes it there.
        mics.input[k] = wide || other_rate ? mics.room[k] : given;
    }
    return kVoiceOk;
}

// slotInput tells which input feeds a slot, slotOrder which rank the slot has. micOfOrder is the
// inverse of slotOrder: with two microphones and slotOrder {1, 0}, micOfOrder[1] is 0,
// micOfOrder[0] is 1 and the other ranks stay -1.
void route_microphones(const UplinkFrame& frame, const Microphones& mics)
{
    const AudioCommonParam& param = frame.common.param;
    std::ranges::fill(frame.common.micOfOrder, -1);
    for (int slot = 0; slot < mics.count; ++slot) {
        frame.common.micOfOrder[param.slotOrder[slot]] = static_cast<int8_t>(slot);
    }
    // This also sets the slots beyond micNum. An input that does not exist is null here, since the
    // caller zeroes mics.
    for (int slot = 0; slot < kVoiceMics; ++slot) {
        frame.state.frameSlot[slot] = mics.input[param.slotInput[slot]];
    }
}

// The pre-gain works in place: an input that feeds two slots would get it twice. For every slot
// that repeats an input, another input goes unused and leaves its room free.
void give_each_slot_its_own_frame(const UplinkFrame& frame, const Microphones& mics)
{
    int16_t** const slots = frame.state.frameSlot;
    const auto feeds = [&](const int16_t* samples, int slot_count) {
        return std::find(slots, slots + slot_count, samples) != slots + slot_count;
    };
    int spare = 0;
    for (int slot = 1; slot < mics.count; ++slot) {
        // Only earlier slots are searched, so the first user of a frame keeps it and the repeats
        // move away.
        if (feeds(slots[slot], slot)) {
            // With three converted inputs and all slots on input 0, room 0 is in use, so slot 1
            // gets room 1 and slot 2 gets room 2. The search need not go back: a slot that moves
            // leaves a frame that an earlier slot still uses, so no room becomes free behind it.
            while (feeds(mics.room[spare], mics.count)) {
                ++spare;
            }
            std::copy_n(slots[slot], frame.length, mics.room[spare]);
            slots[slot] = mics.room[spare];
        }
    }
}

int32_t apply_pre_gain(const UplinkFrame& frame, const Microphones& mics)
{
    give_each_slot_its_own_frame(frame, mics);
    int16_t* const* const slots = frame.state.frameSlot;
    return AudioDpgaApply2(frame.state.dpga, slots[0], slots[1], slots[2], slots[3], mics.count);
}

// ---- From samples to spectra ----

// The levels include the pre-gain, so the thresholds must too.
void prepare_level_tests(const UplinkFrame& frame)
{
    AudioCommonState& common = frame.common;
    const int32_t pre_gain_db = voice_pre_gain_db(frame.state);
    common.micLvl1 = frame.state.bsd.recent.levels.micDbQ15[0];
    common.micLvl2 = frame.state.bsd.recent.levels.micDbQ15[1];
    // A pre-gain of 6 dB turns a threshold of -50 into -44 dB, held in Q15.
    common.micThrLow = (pre_gain_db + common.param.micLevelThrLow) * fix::db_q15(1);
    common.micThrHigh = (pre_gain_db + common.param.micLevelThrHigh) * fix::db_q15(1);
    // No pre-gain here: the same number of decibels on both levels cancels in their difference.
    common.micDiffThr = common.param.micLevelDiffThr * fix::db_q15(1);
}

int32_t analyse(const UplinkFrame& frame, const Microphones& mics, int16_t* references)
{
    AudioCommonState& common = frame.common;
    int16_t** const slots = frame.state.frameSlot;
    prepare_level_tests(frame);
    // A reducer that is set for more microphones than there are hears silence, not what the scratch held.
    for (int slot = mics.count; slot < kReducerSlots; ++slot) {
        // Two words for each of fftLen / 2 + 1 bins: an fftLen of 256 makes 258 words.
        std::fill_n(common.mic[slot].spectrum, common.fftLen + 2, 0);
    }
    const int32_t code = AudioCommonPreProcUp(&frame.state, slots[0], slots[1], slots[2], slots[3], references,
                                              frame.trace, mics.scratchBehind);
    // From here on the slots name frames kept in the common state, not the rooms in the scratch,
    // which the next stages reuse. At 32 kHz the later stages get the low band alone.
    for (int slot = 0; slot < kReducerSlots; ++slot) {
        slots[slot] = common.rateIndex == kRateIndex32k ? common.mic[slot].lowBand : common.mic[slot].frame;
    }
    // The last slot changes its meaning: until now it held the fourth microphone, from now on the
    // far-end reference.
    slots[kVoiceReferenceSlot] = common.refFrame[0];
    return code;
}

uint32_t classify_noise(const UplinkFrame& frame)
{
    AudioCommonState& common = frame.common;
    VoiceSteps steps;
    if (common.param.noiseTypeEnable != 0 && !frame.state.en.tmnr) {
        steps.code = static_cast<uint32_t>(
            AudioCommonCalcNoiseType(&common, common.anrWord, common.micAmplitude, common.fftLen / 2 + 1));
    }
    if (common.param.dnnEnable != 0 && frame.state.deviceMode == kVoiceHandset) {
        // The scene follower may use the whole scratch because analyse has already moved the slots
        // out of it.
        steps.run([&] { return follow_noise_scene(frame.state, frame.scratch.rest<void>()); });
    }
    return steps.code;
}

// ---- Echo and noise ----

// What the later stages find when the module that would write it is off.
void forget_last_frames_results(AudioCommonState& common)
{
    common.tmnrOut = {};
    common.aecState = common.aecDt = common.tmnrRan = 0;
    common.aecBsdWord = 1;
    common.nrPower = common.nrPower2 = kUnmeasuredNoiseDbQ15;
    common.fmpWords = {0, kUnmeasuredNoiseDbQ15, kUnmeasuredSpeechToFloor};
}

uint32_t remove_echo_and_noise(const UplinkFrame& frame)
{
    AudioVoiceState& state = frame.state;
    // The combined mode counts as hands-free only while MMHF is on; otherwise it falls through to
    // the headset chain, as does any mode that is neither handset nor hands-free.
    const bool hands_free =
        state.deviceMode == kVoiceHandsFree || (state.deviceMode == kVoiceHandsFreeOrHeadset && state.en.mmhf);
    const auto sub_chain = state.deviceMode == kVoiceHandset ? AudioVoiceMicinEcnrHandset
                           : hands_free                      ? AudioVoiceMicinEcnrHandfree
                                                             : AudioVoiceMicinEcnrHeadset;
    // This has to come before the sub-chain, whose modules overwrite the defaults with what they
    // measure.
    forget_last_frames_results(frame.common);
    return sub_chain(&state, frame.work, frame.length, frame.trace, frame.scratch.rest<void>());
}

void fill_export(const AudioCommonState& common, AudioVoiceUpExport& exported)
{
    std::ranges::copy(common.upExport, exported.errorRatioQ15);
    exported.rateIndex = static_cast<uint16_t>(common.rateIndex);
    exported.noiseFlag = static_cast<uint16_t>(common.exchangeWords.noiseFlag);
    exported.exportWord = common.exportWord;
    exported.mainAttenQ15 = common.mainAttenQ15;
    exported.secondAttenQ15 = common.secondAttenQ15;
}

// ---- From the spectrum back to a frame ----

void remember_agc_gain(const AudioVoiceState& state)
{
    // A ring of the latest gains, with a marker for frames in which the AGC was off. It is global,
    // so it lives on from one chain to the next.
    g_audioUpAgcGainBuf[g_audioUpAgcGainBufPos] =
        state.en.agcUp ? agc_main_gain_db_q10(state.up.agc) : kAudioAgcNoStartGain;
    if (++g_audioUpAgcGainBufPos == kVoiceAgcGainFrames) {
        g_audioUpAgcGainBufPos = 0;
        // Set once the last place is filled, and not cleared here when the ring starts over.
        g_audioHifiState = 1;
    }
}

int32_t run_agc(const UplinkFrame& frame)
{
    const AudioVoiceState& state = frame.state;
    AudioCommonState& common = frame.common;
    if (common.hpfUpSel != 0) {
        // This and the noise correction below change the common state, but do not add up over the
        // frames: forget_last_frames_results sets both values afresh each time.
        common.fmpWords.outExp = fix::sub16(common.fmpWords.outExp, 1);  // the high-pass has halved the frame
    }
    if (common.rateIndex == kRateIndex32k) {
        common.nrPower = fix::sub32(common.nrPower, kWideSpectrumNoiseDbQ15);
    }
    // The AGC is called even when it is switched off and gets its switch as an argument, as the
    // equaliser does. The DRC and the limiter are skipped instead.
    const int32_t code =
        AudioAgcApply(state.up.agc, &common, frame.work, common.fmpWords.outExp, frame.work, kAudioAgcAdaptive,
                      state.en.agcUp, state.en.hfnr ? common.hfGain : nullptr, frame.trace, frame.scratch.rest<void>());
    if (code == 0) {
        remember_agc_gain(state);
    }
    return code;
}

// The four modules work in place on buffer 0, one after the other. Each has its own base, so that
// the code returned tells which of them failed.
uint32_t shape_level_and_tone(const UplinkFrame& frame)
{
    const AudioVoiceState& state = frame.state;
    AudioCommonState* const common = &frame.common;
    int32_t* const block = frame.work;

    VoiceSteps steps;
    steps.run(kVoiceAgcUpBase, [&] { return run_agc(frame); });
    steps.run_if(state.en.drcUp, kVoiceDrcUpBase,
                 [&] { return AudioDrcApply(state.up.drc, common, block, block, frame.scratch.rest<void>()); });
    // With a large scratch the equaliser writes over buffers 1 to 3, so no stage from here on may
    // read a spectrum or the results of the echo canceller and the noise reducer.
    steps.run(kVoiceEqUpBase, [&] {
        return AudioEqFirApply(state.up.eq, common, nullptr, nullptr, block, block, state.en.eqUp, /*deesser_on=*/0,
                               /*ignored=*/-1, kVoiceUplink, frame.trace, frame.eqScratch);
    });
    steps.run_if(state.en.limiterUp, kVoiceLimiterUpBase,
                 [&] { return AudioLimiterApply(state.limUp, common, block, block, frame.trace); });
    return steps.code;
}

void apply_output_gain(const UplinkFrame& frame, int16_t* out)
{
    if (const int gain_db = frame.common.param.upOutGainIdx; gain_db != 0) {
        // The table is centred on 0 dB: a gain of -3 reads the third entry below kGainTabZeroDb.
        // The sum must stay inside the table.
        AudioCommonGain(out, out, G_AUDIO_COMMON_GAINTAB[kGainTabZeroDb + gain_db], 10, frame.length);
    }
}

// ---- The two ways of a frame ----

bool passes_through(const AudioVoiceState& state)
{
    // Packing the switches into words lets one comparison cover all uplink modules. The downlink
    // word is filled as well but not used.
    AudioVoiceModuleEnBits on{};
    AudioVoiceModuleEnChar2Bits(&state.en, &on.up, &on.down);
    return state.upRouteSel != 0 || on.up == 0;
}

// It has nothing to settle and so no fade-in, but a parked reset still needs its fade-out.
uint32_t pass_through(const UplinkFrame& frame, int16_t* out, AudioVoiceMemBlock* scratch)
{
    AudioVoiceState& state = frame.state;
    // Routes 1, 2 and so on pick slot 0, 1 and so on. Route 0 gets here when no module is on, and
    // takes slot 0 too. memmove allows out to be the input frame itself.
    std::memmove(out, state.frameSlot[std::max(state.upRouteSel - 1, 0)], frame.length * sizeof(int16_t));
    apply_output_gain(frame, out);
    return is_fading_out(state.upFade) ? AudioVoiceUpFade(&state, frame.length, out, scratch) : kVoiceOk;
}

uint32_t enhance(const UplinkFrame& frame, const Microphones& mics, const AudioVoiceIo& io, int16_t* out,
                 AudioVoiceUpExport* exported)
{
    AudioVoiceState& state = frame.state;
    VoiceSteps steps;
    steps.run_if(state.en.dpga, kVoiceDpgaBase, [&] { return apply_pre_gain(frame, mics); });
    steps.run(kVoiceCommonBase, [&] { return analyse(frame, mics, io.ref); });
    steps.run([&] { return classify_noise(frame); });
    steps.run([&] { return remove_echo_and_noise(frame); });
    // Filled before the level stages, so the caller has it even if one of those fails. A frame
    // that passes through leaves the caller's block as it was.
    if (steps.code == kVoiceOk && exported != nullptr) {
        fill_export(frame.common, *exported);
    }
    steps.run([&] { return shape_level_and_tone(frame); });
    // out is first written below, so a failed stage returns before any result reaches it.
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    AudioCommonSaturate16Vec(frame.work, out, frame.length);
    apply_output_gain(frame, out);
    // The statistics see the frame with its output gain but before the fade, so a fade does not
    // show up in them as a drop in level.
    AudioVoiceUpBsd(&state, &frame.common, out, frame.length, frame.common.refFrame[0]);
    std::ranges::fill(frame.trace->endStamps, 0);
    return AudioVoiceUpFade(&state, frame.length, out, io.scratch);
}

}  // namespace

extern "C" {

int32_t g_audioUpAgcGainBuf[kVoiceAgcGainFrames];
int32_t g_audioUpAgcGainBufPos;

int32_t AudioVoiceUpGetFramLap(const AudioVoiceState* state)
{
    return fixed_frame::geometry(state->rateIndex).frameLen;
}

uint32_t AudioVoiceApplyUp(AudioVoiceIo* io, int16_t* out, AudioMaintainTrace* trace, AudioVoiceDynParams* dynamic,
                           AudioVoiceUpExport* exported)
{
    VoiceSteps checks{check_arguments(io, out)};
    // Only after the arguments have passed, since this reads io->state, and before begin_frame, so
    // that the new values already hold for this frame.
    checks.run([&] { return AudioVoiceSetDynamicParams(io->state, dynamic, io->state->common); });
    if (checks.code != kVoiceOk) {
        return checks.code;
    }
    AudioVoiceState& state = *io->state;
    const UplinkFrame frame = begin_frame(state, *io->scratch, trace);
    Microphones mics{};
    if (const uint32_t code = take_microphones(frame, *io, mics); code != kVoiceOk) {
        return code;
    }
    // Measured by input, before the routing and before the pre-gain can change the samples in
    // place.
    AudioVoiceGetBsdMicRms(&state, mics.input[0], mics.input[1], mics.input[2], frame.length);
    // Needed for both ways: pass_through copies straight from the slots that this fills.
    route_microphones(frame, mics);
    return passes_through(state) ? pass_through(frame, out, io->scratch) : enhance(frame, mics, *io, out, exported);
}

}  // extern "C"

/*
 * Prepares each frame for the modules that follow, with AudioCommonState carrying the results from
 * step to step. The uplink analyses and calibrates the microphones, prepares the references, lets
 * microphone management judge the slots, and finally measures whatever has ended up as the main
 * microphone. The order matters, because management and the beamformer's choice may change what
 * the slots hold. The downlink only checks its memory and analyses its input.
 */
#include "algo/chain_fixed/pre/pre.h"

#include <algorithm>

#include "algo/chain_fixed/pre/calibration.h"
#include "algo/chain_fixed/pre/verdicts.h"
#include "algo/chain_fixed/voice_state.h"
#include "algo/common/counters.h"
#include "algo/fixed_frame/analysis.h"
#include "algo/fixed_frame/idioms.h"

static_assert(kAnalysisScratchBytes <= kPreProcScratchBytes);

namespace {

using fixed_frame::low_band;
using fixed_frame::low_band_len;

void calibrate(AudioCommonState& common)
{
    // Slot 0 is the one the others are matched to, so it has no curve. A slot beyond the
    // microphone count is left alone even if its switch is on.
    if (common.calib.enable1 == 1 && common.param.micNum >= 2) {
        AudioCalibrationApply(&common.calib, 1, common.mic[1].spectrum);
    }
    if (common.calib.enable2 == 1 && common.param.micNum >= 3) {
        AudioCalibrationApply(&common.calib, 2, common.mic[2].spectrum);
    }
}

// The beamformer needs each microphone where it is on the device, whatever happens to the slots.
void keep_frames_for_beamformer(AudioCommonState& common)
{
    // Has to run after the calibration and before any replacement or swap, or the copies would no
    // longer match the device's positions.
    std::copy_n(low_band(common, common.mic[0]), low_band_len(common), common.hfnrMic1);
    if (common.param.micNum >= 2) {
        std::copy_n(low_band(common, common.mic[1]), low_band_len(common), common.hfnrMic2);
    }
}

int32_t manage_microphones(AudioVoiceState& state, AudioMaintainTrace& trace, void* scratch)
{
    AudioCommonState& common = *state.common;
    const int32_t code = AudioMcApply(&state.mc, &common, state.en.hfnr, common.hfGain,
                                      static_cast<int8_t>(g_audioVoiceMcDeviceMode), &trace, scratch);
    if (code != 0) {
        // The base marks the code as coming from the management. The frame ends here, before any
        // verdict is passed on.
        return kPreProcMcBase + code;
    }
    common.refQuiet = common.mcRefQuiet;
    common.mcPulse = state.mc.echoSwitchPulse;
    // In bypass the slots aren't replaced or repaired, but the verdicts are still reported.
    if (state.mc.params.bypass == 0) {
        AudioCommonMicReplace(common, state.mc);
        AudioCommonMicFaultProc(state, common, state.mc);
    }
    report_mic_verdicts(state, trace);
    follow_main_mic_change(common);
    return kCommonOk;
}

void do_without_management(AudioCommonState& common, AudioMaintainTrace& trace)
{
    trace.mcBlockedBits = 0;
    trace.mcSwitchBits = 0;
    common.mcPulse = 0;
    fixed_frame::track_reference_level(common);
}

void count_status_changes(AudioVoiceState& state, const AudioMaintainTrace& trace)
{
    // Both bytes count as signed, yet each pair keeps its own code: switch 1 with blocked 2 gives
    // 258, with blocked 0xFF gives 255. Only a change of code counts, so a lasting fault counts
    // once.
    const int32_t code = static_cast<int8_t>(trace.mcSwitchBits) * 256 + static_cast<int8_t>(trace.mcBlockedBits);
    if (code != state.micStatusCode) {
        state.micStatusCode = code;
        count_up(state.micStatusChanges);
    }
}

// The beamformer's gains fit the second microphone, so that one is heard unless it is of no use.
void choose_mic_for_beamformer(AudioVoiceState& state)
{
    AudioCommonState& common = *state.common;
    const bool wanted = (state.en.mc == 1 && state.mc.farEndActive == 0) || common.param.hfnrSwapEnable == 1;
    // Records the wish, even if a blocked second microphone then prevents the swap.
    common.hfGain[kHfnrSwap] = wanted ? 1 : 0;
    if (wanted && common.micBlockedA[1] == 0 && common.micBlockedB[1] == 0) {
        AudioCommonSwapMicData(common, 0, 1);
    }
}

}  // namespace

extern "C" {

int32_t AudioCommonPreProcUp(AudioVoiceState* state, const int16_t* mic0, const int16_t* mic1, const int16_t* mic2,
                             const int16_t* mic3, int16_t* references, AudioMaintainTrace* trace, void* scratch)
{
    if (state == nullptr) {
        return kCommonNullState;
    }
    if (const int32_t code = AudioCommonCheckMem(state->common); code != kCommonOk) {
        return code;
    }
    AudioCommonState& common = *state->common;

    fixed_frame::analyse_microphones(common, {mic0, mic1, mic2, mic3}, scratch);
    calibrate(common);
    if (state->en.hfnr == 1 && state->deviceMode == kVoiceHandsFree && state->up.anr != nullptr) {
        keep_frames_for_beamformer(common);
    }
    fixed_frame::prepare_references(common, references, scratch);

    // A new parameter set may end the management in mid-call; its last verdicts end with it.
    std::ranges::fill(common.micBlockedA, 0);
    std::ranges::fill(common.micBlockedB, 0);
    if (state->en.mc != 1) {
        do_without_management(common, *trace);
    } else if (const int32_t code = manage_microphones(*state, *trace, scratch); code != kCommonOk) {
        return code;
    }
    count_status_changes(*state, *trace);

    // Comes after the management, which is handed the gains as the last frame left them, and
    // before the choice below, which writes into the same array.
    std::fill_n(common.hfGain, kHfGainBins, fix::kMax16);
    if (state->en.hfnr == 1) {
        choose_mic_for_beamformer(*state);
    }
    // Comes last, so that it measures the microphone a swap has brought into slot 0.
    fixed_frame::measure_main_microphone(common, scratch);
    return kCommonOk;
}

int32_t AudioCommonPreProcDn(AudioCommonState* common, const int16_t* in, AudioMaintainTrace*, void* scratch)
{
    const int32_t code = AudioCommonCheckMem(common);
    if (code == kCommonOk) {
        fixed_frame::analyse_downlink(*common, in, scratch);
    }
    return code;
}

}  // extern "C"

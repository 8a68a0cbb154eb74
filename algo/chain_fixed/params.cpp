// Hands a parameter set to the modules, and collects it from them again.
#include "algo/chain_fixed/chain.h"
#include "algo/chain_fixed/pre/calibration.h"
#include "algo/common/fixed/fixmath.h"

namespace {

// Moves a parameter set between its stored bytes and the modules, in both directions. Setting
// checks the bytes, then either parks them or copies them into a full structure, and passes each
// enabled module its record: first the common parameters and the uplink, then the downlink, then
// the second loudspeaker. That order matters because the common parameters decide which later
// modules run. While a set is going in, the chain is marked as not running, and it stays so if a
// step fails. Reading walks the same modules and overlays their records on what the caller's
// buffer already held.
constexpr int32_t kRestartGain = 0;  // as the AGC's keep_gain
// The parking buffer has to hold a whole set, because its size is what limits the copy in
// AudioVoiceSetParams.
static_assert(sizeof(AudioVoiceParked::params) == sizeof(AudioVoiceParams));

// Shared by setting and reading. The upper length limit is left to the setter, so a set may be
// read into a larger buffer. The reset test comes last because it needs a valid state.
uint32_t check_blob(const AudioVoiceState* state, const void* blob, uint32_t length)
{
    if (const uint32_t code = check_voice_state(state); code != kVoiceOk) {
        return code;
    }
    if (blob == nullptr) {
        return kVoiceNullParams;
    }
    if (length < kVoiceMinParamBytes) {
        return kVoiceBadParamLength;
    }
    return has_been_reset(*state) ? kVoiceOk : kVoiceNotReady;
}

// ---- Setting ----

// What the common parameters mean for the chain itself.
void follow_common_params(AudioVoiceState& state, AudioVoiceModuleEnChar& en)
{
    // AudioCommonSetParam must have filled these parameters already; otherwise the decisions here
    // would follow the previous set.
    AudioCommonParam& param = state.common->param;
    if (param.dnnEnable != 0) {
        // The classifier's records lie on the same bytes as these two modules' records. Left on,
        // the modules would take its data for their own parameters.
        en.speaker.ave = en.speaker.bwe = 0;
    }
    if (state.stereo == 0) {
        // Without a second loudspeaker configured there is no second reference signal to use.
        param.secondRefEnable = 0;
    }
    state.upRouteSel = param.bypassMic;
    state.tmnrGainSel = param.mmhfSwitch;
}

int32_t set_echo_canceller(AudioVoiceState& state, const AudioAecParams& params)
{
    const int32_t code = AudioAecSetParams(state.up.aec, &params);
    // The band limits are shared only after the canceller has accepted its parameters, so a failed
    // set does not publish limits, and only in the two modes named here.
    if (code == 0 && (state.deviceMode == kVoiceHandsFree || state.deviceMode == kVoiceHandsFreeOrHeadset)) {
        std::ranges::copy(aec_band_limits(state.up.aec), state.common->aecBandBase);
    }
    return code;
}

// Every reducer but TMNR starts afresh with each set; TMNR only when ANR has been in its memory.
uint32_t set_noise_reducers(AudioVoiceState& state, const AudioVoiceModuleEnChar& en, const AudioVoiceParams& params)
{
    const AudioVoiceUpHandle& up = state.up;
    const auto band = static_cast<uint16_t>(state.procRateIndex);
    const auto mode = static_cast<int16_t>(state.deviceMode);

    // Each Init stands directly before its SetParams, since initialising afterwards could wipe out
    // the new parameters.
    VoiceSteps steps;
    steps.run_if(en.wnr, kVoiceWnrBase, [&] { return AudioWnrInit(up.wnr, band); });
    steps.run_if(en.wnr, kVoiceWnrBase, [&] { return AudioWnrSetParams(up.wnr, &params.reducer.wnr); });
    steps.run_if(en.hfnr, kVoiceHfnrBase, [&] { return AudioHfnrInit(state.hfnr, band); });
    steps.run_if(en.hfnr, kVoiceHfnrBase, [&] { return AudioHfnrSetParams(state.hfnr, &params.reducer.hfnr); });
    // Clearing is skipped while the memory still belongs to TMNR, so what it has learned survives
    // a new set. With the sets TMNR, TMNR, ANR, TMNR, the second keeps its state and the fourth
    // starts afresh.
    steps.run_if(en.tmnr && !state.tmnrIntact, kVoiceTmnrBase, [&] {
        state.tmnrIntact = true;
        return AudioTmnrInit(up.tmnr, band);
    });
    steps.run_if(en.tmnr, kVoiceTmnrBase, [&] { return AudioTmnrSetParams(up.tmnr, &params.reducer.tmnr); });
    steps.run_if(en.mmhes, kVoiceMmhesBase, [&] { return AudioMmhesInit(state.mmhes, band, mode); });
    steps.run_if(en.mmhes, kVoiceMmhesBase, [&] { return AudioMmhesSetParams(state.mmhes, &params.reducer.mmhes); });
    steps.run_if(en.anrUp, kVoiceAnrUpBase, [&] {
        // ANR is about to overwrite the memory it shares with TMNR, so the next set with TMNR has
        // to initialise it again.
        state.tmnrIntact = false;
        return AudioAnrInit(up.anr, band, kVoiceUplink, mode);
    });
    steps.run_if(en.anrUp, kVoiceAnrUpBase, [&] { return AudioAnrSetParams(up.anr, &params.anrUp, kVoiceUplink); });
    // This call is not a step and returns no code, so it needs its own test that everything before
    // it succeeded. The selection was stored by follow_common_params earlier in the same pass.
    if (en.anrUp && steps.code == kVoiceOk) {
        AudioAnrSetEnTmnrNoiseGain(up.anr, state.tmnrGainSel);
    }
    return steps.code;
}

// Serves the main and the second loudspeaker alike; the caller picks the modules, the enables and
// the records. A loudspeaker without a BWE module is no error, and that step is simply left out.
uint32_t set_speaker(const AudioVoiceSpeaker& speaker, const AudioVoiceSpeakerEnables& en,
                     const AudioVoiceSpeakerParams& params, void* scratch)
{
    VoiceSteps steps;
    steps.run_if(en.ddrc, kVoiceDdrcBase, [&] { return AudioDdrcSetParams(speaker.ddrc, &params.ddrc); });
    steps.run_if(en.eq, kVoiceEqDnBase,
                 [&] { return AudioEqFirSetParams(speaker.eq, &params.eq, kVoiceDownlink, scratch); });
    steps.run_if(en.deesser, kVoiceDeesserBase,
                 [&] { return AudioDeesserSetParams(speaker.deesser, &params.deesser); });
    steps.run_if(en.limiter, kVoiceLimiterDnBase,
                 [&] { return AudioLimiterSetParams(speaker.limiter, &params.limiter); });
    steps.run_if(en.ave, kVoiceAveBase, [&] { return AudioAveSetParams(speaker.ave, &params.ave); });
    steps.run_if(en.bwe && speaker.bwe != nullptr, kVoiceBweBase,
                 [&] { return AudioBweSetParams(speaker.bwe, &params.bwe); });
    return steps.code;
}

uint32_t put_in_force(AudioVoiceState& state, AudioVoiceParams params, const AudioVoiceMemBlock* scratch,
                      uint32_t length)
{
    // The combination of modules is judged before the running mark is touched, so a refused set
    // returns with the mark as it was. AudioVoiceSetUpParams ignores its third argument and works
    // from state.en, which must therefore hold the accepted enables by the time it is called.
    AudioVoiceModuleEnChar wanted{};
    AudioVoiceModuleEnBits2Char(params.enables.up, params.enables.down, &wanted);
    if (const uint32_t code = AudioVoiceEnableCheck(&state, &wanted); code != kVoiceOk) {
        return code;
    }
    // Until the mark is set back at the end, check_voice_frame refuses frames with kVoiceNotReady.
    // A failure in between leaves it that way, and a half-applied set is never run.
    state.magic = kVoiceReset;  // a module that is on now may not have its state yet
    // The uplink goes first because it also loads the common parameters. They can switch off AVE
    // and BWE in state.en, and they decide whether there is a second loudspeaker, which the next
    // two calls rely on.
    VoiceSteps steps{AudioVoiceSetUpParams(&state, &state.en, &wanted, &params, scratch)};
    steps.run([&] { return AudioVoiceSetDnParams(&state, &state.en, &params, scratch); });
    steps.run([&] { return AudioVoiceSetSteroParams(&state, &params, state.common, scratch, length); });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    // This has to wait until the enables of both loudspeakers are settled.
    withdraw_verdicts_of_idle_modules(state);
    // The shared gain starts from the present downlink DRC gain, saturated to 16 bits, with no
    // ramp pending.
    state.common->drcWords = {.frames = 0, .stepQ12 = 0, .gainQ12 = fix::sat16(g_audioDnDrcGain)};
    state.dmdWord = params.dmdWord;
    state.magic = kVoiceRunning;
    return kVoiceOk;
}

// ---- Reading ----

uint32_t get_speaker(const AudioVoiceSpeaker& speaker, const AudioVoiceSpeakerEnables& en,
                     const AudioVoiceSpeakerParams& params)
{
    // The record set is const, but its members refer to the caller's parameters, so the getters
    // still write there.
    VoiceSteps steps;
    steps.run_if(en.eq, kVoiceEqDnBase, [&] { return AudioEqFirGetParams(speaker.eq, &params.eq, kVoiceDownlink); });
    steps.run_if(en.deesser, kVoiceDeesserBase,
                 [&] { return AudioDeesserGetParams(speaker.deesser, &params.deesser); });
    steps.run_if(en.limiter, kVoiceLimiterDnBase,
                 [&] { return AudioLimiterGetParams(speaker.limiter, &params.limiter); });
    steps.run_if(en.ave, kVoiceAveBase, [&] { return AudioAveGetParams(speaker.ave, &params.ave); });
    steps.run_if(en.bwe && speaker.bwe != nullptr, kVoiceBweBase,
                 [&] { return AudioBweGetParams(speaker.bwe, &params.bwe); });
    steps.run_if(en.ddrc, kVoiceDdrcBase, [&] { return AudioDdrcGetParams(speaker.ddrc, &params.ddrc); });
    return steps.code;
}

uint32_t collect(const AudioVoiceState& state, AudioVoiceParams& params, uint32_t length)
{
    // The enables come from the state, not from the set that was sent. AVE and BWE read back as
    // off when the classifier has taken their places.
    AudioVoiceModuleEnChar2Bits(&state.en, &params.enables.up, &params.enables.down);
    VoiceSteps steps{AudioVoiceGetUpParams(&state, &params, &state.en, state.common)};
    steps.run([&] { return AudioVoiceGetDnParams(&state, &params, &state.en); });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    // Cleared here because the structure started out with whatever the caller's buffer contained.
    std::ranges::fill(params.zeroWhenRead, 0);
    params.dmdWord = state.dmdWord;
    // With one loudspeaker, a buffer of 512 bytes is enough and reading ends here. With two, all
    // 650 bytes are required, since the second record starts at byte 512.
    if (!has_second_speaker(state, *state.common)) {
        return kVoiceOk;
    }
    if (length < sizeof(params)) {
        return kVoiceBadParamLength;
    }
    params.second.enables = speaker_bits(state.en2);
    params.second.mutes = state.mutes;
    params.second.stereoWord = state.stereoWord;
    return get_speaker(state.second, state.en2, second_speaker_params(params));
}

}  // namespace

// A module that no longer runs can't refresh the results it left in the common state, and whoever
// reads them would go on acting on the last ones. They are put back to neutral after each new set.
void withdraw_verdicts_of_idle_modules(AudioVoiceState& state)
{
    AudioCommonState& common = *state.common;
    if (!state.en.agcUp) {
        common.agcGainWord = 0;  // no whisper
    }
    // The position in this list is also the index into the common state: 0 is the main
    // loudspeaker, 1 the second.
    const uint8_t adaptive_volume_on[] = {state.en.speaker.ave, state.en2.ave};
    for (int speaker = 0; speaker < std::ssize(adaptive_volume_on); ++speaker) {
        if (!adaptive_volume_on[speaker]) {
            common.subbandRms[speaker].active = 0;
            AudioCommonBweWords& noise = common.bweWords[speaker];
            noise.highFreqClass = noise.aWeightClass = noise.tiltQ20 = 0;
        }
    }
}

extern "C" {

uint32_t AudioVoiceSetUpParams(AudioVoiceState* state, AudioVoiceModuleEnChar* enables, const AudioVoiceModuleEnChar*,
                               const AudioVoiceParams* params, const AudioVoiceMemBlock* scratch)
{
    AudioCommonState& common = *state->common;
    AudioVoiceModuleEnChar& en = *enables;
    const AudioVoiceUpHandle& up = state->up;

    VoiceSteps steps;
    // The common parameters come before everything else, because the steps below ask them about
    // the classifier, the microphone route and the gain selection.
    steps.run(kVoiceCommonBase, [&] { return AudioCommonSetParam(&common, &params->common); });
    steps.run(kVoiceCommonBase,
              [&] { return AudioCalibrationSetParams(&common.calib, &params->calibration, scratch->memory); });
    // The two statements that follow are not steps and would run even after a failure, so the
    // function has to leave here explicitly.
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    follow_common_params(*state, en);
    state->dnn->defaultsSaved = 0;  // the ones of this set count from now on

    steps.run_if(common.param.dnnEnable, kVoiceDnnBase,
                 [&] { return AudioDnnSetParams(state->dnn, &params->dnnSetA, &params->dnnSetB); });
    steps.run_if(en.dpga, kVoiceDpgaBase, [&] { return AudioDpgaSetParams2(state->dpga, &params->dpga); });
    // MMHF is initialised with each set, so it carries nothing over from the last one.
    steps.run_if(en.mmhf, kVoiceMmhfBase, [&] { return AudioMmhfInit(state->mmhf, state->procRateIndex); });
    steps.run_if(en.mmhf, kVoiceMmhfBase, [&] { return AudioMmhfSetParams(state->mmhf, &params->reducer.mmhf); });
    steps.run_if(en.aec, kVoiceAecBase, [&] { return set_echo_canceller(*state, params->aec); });
    steps.run([&] { return set_noise_reducers(*state, en, *params); });
    steps.run_if(en.fmp, kVoiceFmpBase, [&] { return AudioFmpSetParams(up.fmp, &params->fmp); });
    steps.run_if(en.agcUp, kVoiceAgcUpBase, [&] { return AudioAgcSetParams(up.agc, kRestartGain, &params->agcUp); });
    steps.run_if(en.drcUp, kVoiceDrcUpBase, [&] { return AudioDrcSetParams(up.drc, &params->drcUp); });
    steps.run_if(en.eqUp, kVoiceEqUpBase,
                 [&] { return AudioEqFirSetParams(up.eq, &params->eqUp, kVoiceUplink, scratch->memory); });
    steps.run_if(en.limiterUp, kVoiceLimiterUpBase,
                 [&] { return AudioLimiterSetParams(state->limUp, &params->limiterUp); });
    steps.run_if(en.mc, kVoiceMcBase, [&] { return AudioMcSetParams(&state->mc, &params->mc); });
    return steps.code;
}

uint32_t AudioVoiceSetDnParams(AudioVoiceState* state, const AudioVoiceModuleEnChar* enables, AudioVoiceParams* params,
                               const AudioVoiceMemBlock* scratch)
{
    const AudioVoiceModuleEnChar& en = *enables;
    const AudioVoiceDnHandle& dn = state->dn;

    VoiceSteps steps;
    // Unlike the uplink's ANR, this one gets its parameters without being initialised again.
    steps.run_if(en.anrDn, kVoiceAnrDnBase, [&] { return AudioAnrSetParams(dn.anr, &params->anrDn, kVoiceDownlink); });
    steps.run_if(en.agcDn, kVoiceAgcDnBase, [&] { return AudioAgcSetParams(dn.agc, kRestartGain, &params->agcDn); });
    steps.run_if(en.drcDn, kVoiceDrcDnBase, [&] { return AudioDrcSetParams(dn.drc, &params->drcDn); });
    // AVE and BWE are in this group, so follow_common_params must have corrected the enables by
    // now.
    steps.run(
        [&] { return set_speaker(main_speaker(*state), en.speaker, main_speaker_params(*params), scratch->memory); });
    return steps.code;
}

uint32_t AudioVoiceSetSteroParams(AudioVoiceState* state, AudioVoiceParams* params, AudioCommonState* common,
                                  const AudioVoiceMemBlock* scratch, uint32_t length)
{
    // A request for stereo that can't be met is no error. The flag is cleared so that later
    // readers of the common parameters see one loudspeaker.
    if (!has_second_speaker(*state, *common)) {
        common->param.stereoEnable = 0;
        return kVoiceOk;
    }
    // The missing tail of a short set was filled with zeros, so only the original length shows
    // that it was never sent. Without this test a 512-byte set would run the second loudspeaker on
    // zeros.
    if (length < sizeof(*params)) {
        return kVoiceBadParamLength;
    }
    state->en2 = speaker_enables(params->second.enables);
    // The enable is dropped if the module does not exist, so that en2 tells what really runs and
    // reads back that way.
    state->en2.bwe = state->en2.bwe && state->second.bwe != nullptr;
    // Bits other than the two mutes are discarded and do not come back when the set is read.
    state->mutes = params->second.mutes & (kVoiceMuteMain | kVoiceMuteSecond);
    state->stereoWord = params->second.stereoWord;
    return set_speaker(state->second, state->en2, second_speaker_params(*params), scratch->memory);
}

uint32_t AudioVoiceSetParams(AudioVoiceState* state, const void* params, const AudioVoiceMemBlock* scratch,
                             uint32_t length)
{
    // Lengths from 512 to 1024 bytes are accepted. Bytes beyond the 650 of the structure are
    // ignored, and missing ones count as 0. All checks run before the state is changed.
    VoiceSteps checks{check_blob(state, params, length)};
    checks.run([&] { return length <= kVoiceMaxParamBytes ? kVoiceOk : kVoiceBadParamLength; });
    checks.run([&] { return check_voice_scratch(*state, scratch); });
    if (checks.code != kVoiceOk) {
        return checks.code;
    }
    fade_in_if_fresh(*state);
    if (reset_was_just_parked(*state)) {
        // Right after a parked reset the raw bytes are only stored, at most 650 of them. Success
        // then means no more than that: neither the enables nor the module parameters have been
        // examined yet.
        state->parked.paramBytes = std::min<uint32_t>(length, sizeof(state->parked.params));
        std::memcpy(state->parked.params, params, state->parked.paramBytes);
        return kVoiceOk;
    }
    return put_in_force(*state, read_voice_params(params, length), scratch, length);
}

uint32_t AudioVoiceGetUpParams(const AudioVoiceState* state, AudioVoiceParams* params,
                               const AudioVoiceModuleEnChar* enables, const AudioCommonState* common)
{
    const AudioVoiceModuleEnChar& en = *enables;
    const AudioVoiceUpHandle& up = state->up;
    // The reducers share this one block, so if two were on, the later step would overwrite the
    // record of the earlier.
    AudioVoiceReducerParams& reducer = params->reducer;

    VoiceSteps steps;
    steps.run(kVoiceCommonBase, [&] { return AudioCommonGetParam(common, &params->common); });
    steps.run(kVoiceCommonBase, [&] { return AudioCalibrationGetParams(&common->calib, &params->calibration); });
    steps.run_if(en.dpga, kVoiceDpgaBase, [&] { return AudioDpgaGetParams2(state->dpga, &params->dpga); });
    steps.run_if(en.mmhf, kVoiceMmhfBase, [&] { return AudioMmhfGetParams(state->mmhf, &reducer.mmhf); });
    steps.run_if(en.aec, kVoiceAecBase, [&] { return AudioAecGetParams(up.aec, &params->aec); });
    steps.run_if(en.wnr, kVoiceWnrBase, [&] { return AudioWnrGetParams(up.wnr, &reducer.wnr); });
    steps.run_if(en.hfnr, kVoiceHfnrBase, [&] { return AudioHfnrGetParams(state->hfnr, &reducer.hfnr); });
    steps.run_if(en.tmnr, kVoiceTmnrBase, [&] { return AudioTmnrGetParams(up.tmnr, &reducer.tmnr); });
    steps.run_if(en.anrUp, kVoiceAnrUpBase, [&] { return AudioAnrGetParams(up.anr, &params->anrUp); });
    steps.run_if(en.mmhes, kVoiceMmhesBase, [&] { return AudioMmhesGetParams(state->mmhes, &reducer.mmhes); });
    steps.run_if(en.fmp, kVoiceFmpBase, [&] { return AudioFmpGetParams(up.fmp, &params->fmp); });
    steps.run_if(en.agcUp, kVoiceAgcUpBase, [&] { return AudioAgcGetParams(up.agc, &params->agcUp); });
    steps.run_if(en.drcUp, kVoiceDrcUpBase, [&] { return AudioDrcGetParams(up.drc, &params->drcUp); });
    steps.run_if(en.eqUp, kVoiceEqUpBase, [&] { return AudioEqFirGetParams(up.eq, &params->eqUp, kVoiceUplink); });
    steps.run_if(en.limiterUp, kVoiceLimiterUpBase,
                 [&] { return AudioLimiterGetParams(state->limUp, &params->limiterUp); });
    steps.run_if(en.mc, kVoiceMcBase, [&] { return AudioMcGetParams(&state->mc, &params->mc); });
    // The classifier writes where AVE and BWE would. Their enables are off while it is on, so
    // AudioVoiceGetDnParams does not overwrite its records afterwards.
    steps.run_if(common->param.dnnEnable, kVoiceDnnBase,
                 [&] { return AudioDnnGetParams(state->dnn, &params->dnnSetA, &params->dnnSetB); });
    return steps.code;
}

uint32_t AudioVoiceGetDnParams(const AudioVoiceState* state, AudioVoiceParams* params,
                               const AudioVoiceModuleEnChar* enables)
{
    const AudioVoiceModuleEnChar& en = *enables;
    const AudioVoiceDnHandle& dn = state->dn;

    VoiceSteps steps;
    steps.run_if(en.anrDn, kVoiceAnrDnBase, [&] { return AudioAnrGetParams(dn.anr, &params->anrDn); });
    steps.run_if(en.agcDn, kVoiceAgcDnBase, [&] { return AudioAgcGetParams(dn.agc, &params->agcDn); });
    steps.run_if(en.drcDn, kVoiceDrcDnBase, [&] { return AudioDrcGetParams(dn.drc, &params->drcDn); });
    steps.run([&] { return get_speaker(main_speaker(*state), en.speaker, main_speaker_params(*params)); });
    return steps.code;
}

uint32_t AudioVoiceGetParams(const AudioVoiceState* state, void* params, uint32_t length)
{
    if (const uint32_t code = check_blob(state, params, length); code != kVoiceOk) {
        return code;
    }
    // The buffer is input as well as output: records of modules that are off, and bytes nobody
    // reads, go back as they came.
    AudioVoiceParams collected = read_voice_params(params, length);
    const uint32_t code = collect(*state, collected, length);
    // The copy is made even when collecting failed, so on an error the buffer may hold a mixture
    // of new and old records. Bytes past the structure are left alone.
    write_voice_params(collected, params, length);
    return code;
}

}  // extern "C"

// Changes to the downlink's level and tone between two frames, without a fade: a soft update
// from the caller, or the stored set of another sound-field scene.
#include "algo/voice/chain.h"

namespace {

// The blocks that AudioVoiceBakupParams is given.
enum BackupBlock { kFirstVolumeBlock = 0, kFirstCompensationBlock = 4, kBackupBlocks = 12 };
// Of the twelve blocks, 0 to 2 are volume sets and 4 to 11 are compensation tables. Block 3 is
// neither checked nor read.
constexpr int kVolumeSets = 3;
constexpr int kTablesPerScene = 4;

// Places in AudioVoiceBackup.
enum StoredSet { kUsualSet = 0, kAlternativeSet = 1, kVariantVolumeSet = 2 };

// A module that may be switched: it starts afresh when it was off, and is on only once it has its parameters.
template <typename Init, typename Set>
void switch_module(VoiceSteps& steps, uint8_t& on, bool wanted, AudioVoiceModuleBase base, Init init, Set set)
{
    // A module that is already on isn't initialised again, so it keeps its signal history and only
    // takes the new parameters.
    steps.run_if(wanted && !on, base, init);
    steps.run_if(wanted, base, set);
    // The code is shared by all steps of an update, so an earlier module's failure also leaves
    // this flag as it was. Switching off calls nothing in the module; it only clears the flag.
    if (steps.code == kVoiceOk) {
        on = wanted;
    }
}

void update_agc_and_drc(VoiceSteps& steps, AudioVoiceState& state, const AudioVoiceParams& params)
{
    const AudioVoiceDnHandle& dn = state.dn;
    // Tells an AGC that was already running to keep its gain. One that is just being switched on
    // gets false here, and kAudioAgcNoStartGain in its initialisation.
    const bool keep_gain = state.en.agcDn;
    state.common->drcWords.frames = 0;  // the make-up gain ramps on from where it is
    switch_module(
        steps, state.en.agcDn, params.enables.down & kVoiceDnAgc, kVoiceAgcDnBase,
        [&] { return AudioAgcInit(dn.agc, state.rateIndex, kAudioAgcNoStartGain, kVoiceDownlink); },
        [&] { return AudioAgcSetParams(dn.agc, keep_gain, &params.agcDn); });
    switch_module(
        steps, state.en.drcDn, params.enables.down & kVoiceDnDrc, kVoiceDrcDnBase,
        [&] { return AudioDrcInit(dn.drc, state.rateIndex, kVoiceDownlink); },
        [&] { return AudioDrcSetParams(dn.drc, &params.drcDn); });
}

// One loudspeaker's update. Equaliser, compressor and limiter can't be switched without a click:
// they take new parameters only if they are on and stay on.
struct SpeakerUpdate {
    // `on` refers to the live flags in the state, so switch_module changes them directly. `wanted`
    // is a copy that can be masked without touching the caller's enables.
    const AudioVoiceState& state;
    AudioVoiceSpeaker speaker;
    AudioVoiceSpeakerEnables& on;
    AudioVoiceSpeakerEnables wanted;
    AudioVoiceSpeakerParams params;
};

SpeakerUpdate main_speaker_update(AudioVoiceState& state, AudioVoiceParams& params)
{
    SpeakerUpdate update = {state, main_speaker(state), state.en.speaker, speaker_enables(params.enables.down),
                            main_speaker_params(params)};
    // With the masks at 0, update_switchable_modules turns both modules off if they were running,
    // whatever the enable bits ask for.
    if (state.common->param.dnnEnable != 0) {
        update.wanted.ave = update.wanted.bwe = 0;  // their places hold the scene classifier's sets
    }
    return update;
}

// When the equaliser is off, or is to go off, its parameters are passed over without an error and
// its flag stays as it is. A request to switch it off therefore has no effect here.
void update_equaliser(VoiceSteps& steps, const SpeakerUpdate& update, void* scratch)
{
    steps.run_if(update.on.eq && update.wanted.eq, kVoiceEqDnBase,
                 [&] { return AudioEqFirSetParams(update.speaker.eq, &update.params.eq, kVoiceDownlink, scratch); });
}

void update_switchable_modules(VoiceSteps& steps, const SpeakerUpdate& update)
{
    const AudioVoiceSpeaker& speaker = update.speaker;
    const uint16_t rate = update.state.rateIndex;
    switch_module(
        steps, update.on.deesser, update.wanted.deesser, kVoiceDeesserBase,
        [&] { return AudioDeesserInit(speaker.deesser, rate); },
        [&] { return AudioDeesserSetParams(speaker.deesser, &update.params.deesser); });
    // The processing rate's index serves as the band argument, which AudioAveInit accepts only as
    // 0 or 1.
    switch_module(
        steps, update.on.ave, update.wanted.ave, kVoiceAveBase,
        [&] { return AudioAveInit(speaker.ave, rate, static_cast<uint16_t>(update.state.procRateIndex)); },
        [&] { return AudioAveSetParams(speaker.ave, &update.params.ave); });
    // A speaker without memory for the bandwidth extension counts as not wanting it: the flag goes
    // to 0 and the update carries on without an error.
    switch_module(
        steps, update.on.bwe, update.wanted.bwe && speaker.bwe != nullptr, kVoiceBweBase,
        [&] { return AudioBweInit(speaker.bwe); }, [&] { return AudioBweSetParams(speaker.bwe, &update.params.bwe); });
}

void update_limiter(VoiceSteps& steps, const SpeakerUpdate& update)
{
    steps.run_if(update.on.limiter && update.wanted.limiter, kVoiceLimiterDnBase, [&] {
        // Replaces the caller's filter choice by the running one. The write goes through to the
        // parameter struct, so write_voice_params later hands the value in use back to the caller.
        update.params.limiter.filterSel = update.speaker.limiter->filterSel;  // its filters are in mid-signal
        return AudioLimiterSetParams(update.speaker.limiter, &update.params.limiter);
    });
}

// Main loudspeaker first, then the second one, all under one code. Modules updated before a
// failure keep their new parameters; nothing is rolled back.
uint32_t update_downlink(AudioVoiceState& state, AudioVoiceParams& params, const AudioVoiceMemBlock* scratch,
                         uint32_t length)
{
    const SpeakerUpdate update = main_speaker_update(state, params);
    VoiceSteps steps;
    update_agc_and_drc(steps, state, params);
    update_equaliser(steps, update, scratch->memory);
    update_switchable_modules(steps, update);
    update_limiter(steps, update);
    steps.run([&] { return AudioVoiceSoftDivSet(&params, &state, scratch, state.common, length); });
    // Comes after the last switch, when the enable flags are final, and runs even after a failure,
    // because some modules may already have gone off by then.
    withdraw_verdicts_of_idle_modules(state);
    return steps.code;
}

// A soft update doesn't set these properties up again, so they must equal those of the running
// state. The last code tells the word: a difference in the second gives kVoiceOtherReservedWord +
// 1.
uint32_t compare_with_running(const AudioVoiceSysConfig& config, const AudioVoiceState& state)
{
    if (stored_device_mode(config.deviceMode) != state.deviceMode) {
        return kVoiceBadDeviceMode;
    }
    if (config.rateIndex != state.rateIndex || config.inRateIndex != state.inRateIndex) {
        return kVoiceBadRate;
    }
    if (config.bitWidth != state.bitWidth) {
        return kVoiceBadBitWidth;
    }
    for (uint32_t word = 0; word < 2; ++word) {
        if (config.reserved[word] != state.reserved[word]) {
            return kVoiceOtherReservedWord + word;
        }
    }
    return kVoiceOk;
}

}  // namespace

extern "C" {

uint32_t AudioVoiceSoftDivSet(AudioVoiceParams* params, AudioVoiceState* state, const AudioVoiceMemBlock* scratch,
                              AudioCommonState* common, uint32_t length)
{
    // Tested before the length, so a caller with one loudspeaker may pass a parameter block
    // shorter than the full struct.
    if (!has_second_speaker(*state, *common)) {
        common->param.stereoEnable = 0;
        return kVoiceOk;
    }
    if (length < sizeof(*params)) {
        return kVoiceBadParamLength;
    }
    // Takes effect even if a later step fails, unlike stereoWord, which is stored only when all
    // steps went well.
    state->mutes = params->second.mutes & (kVoiceMuteMain | kVoiceMuteSecond);
    const SpeakerUpdate update = {*state, state->second, state->en2, speaker_enables(params->second.enables),
                                  second_speaker_params(*params)};
    VoiceSteps steps;
    steps.run_if(update.on.ddrc && update.wanted.ddrc, kVoiceDdrcBase,
                 [&] { return AudioDdrcSetParams(update.speaker.ddrc, &update.params.ddrc); });
    update_equaliser(steps, update, scratch->memory);
    update_switchable_modules(steps, update);
    update_limiter(steps, update);
    if (steps.code == kVoiceOk) {
        state->stereoWord = params->second.stereoWord;
    }
    return steps.code;
}

// The order matters: later checks dereference the state, the scratch list's owner and the
// configuration, and rely on the steps stopping at the first error.
uint32_t AudioVoiceSoftSetParamsCheck(const AudioVoiceSysConfig* config, const AudioVoiceState* state,
                                      const void* params, const AudioVoiceMemBlock* scratch, uint32_t length)
{
    VoiceSteps checks{check_voice_state(state)};
    checks.run([&] { return config != nullptr ? kVoiceOk : kVoiceNullConfig; });
    checks.run([&] { return check_voice_scratch(*state, scratch); });
    checks.run([&] { return params != nullptr ? kVoiceOk : kVoiceNullParams; });
    checks.run([&] { return length >= kVoiceMinParamBytes ? kVoiceOk : kVoiceBadParamLength; });
    checks.run([&] { return state->magic == kVoiceRunning ? kVoiceOk : kVoiceNotRunning; });
    checks.run([&] { return compare_with_running(*config, *state); });
    return checks.code;
}

// Works on a copy of the parameters. With a non-zero `skip` the block is still checked in full,
// but only dmdWord is taken over from it.
uint32_t AudioVoiceSoftSetParams(AudioVoiceIo* io, void* params, const AudioVoiceMemBlock* scratch, uint32_t length,
                                 int32_t skip)
{
    if (io == nullptr) {
        return kVoiceNullIo;
    }
    VoiceSteps steps{AudioVoiceSoftSetParamsCheck(io->sysConfig, io->state, params, scratch, length)};
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    AudioVoiceParams fields = read_voice_params(params, length);
    if (skip == 0) {
        steps.run([&] { return update_downlink(*io->state, fields, scratch, length); });
        // Done even when the update failed, so the caller's block can change although an error is
        // returned.
        write_voice_params(fields, params, length);
    }
    if (steps.code == kVoiceOk) {
        io->state->dmdWord = fields.dmdWord;
    }
    return steps.code;
}

// The small update: AGC, DRC, equaliser and limiter of the main loudspeaker. De-esser, AVE,
// bandwidth extension and the second loudspeaker stay untouched, whatever the block's enables say.
uint32_t AudioVoiceSoftSetVolumeParams(AudioVoiceState* state, void* params, const AudioVoiceMemBlock* scratch)
{
    VoiceSteps steps{check_voice_state(state)};
    steps.run([&] { return check_voice_scratch(*state, scratch); });
    steps.run([&] { return params != nullptr ? kVoiceOk : kVoiceNullParams; });
    steps.run([&] { return has_been_reset(*state) ? kVoiceOk : kVoiceNotReady; });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    AudioVoiceParams fields = read_voice_params(params, kVoiceMinParamBytes);
    const SpeakerUpdate update = main_speaker_update(*state, fields);
    update_agc_and_drc(steps, *state, fields);
    update_equaliser(steps, update, scratch->memory);
    update_limiter(steps, update);
    // Writes into the block that was passed in. When AudioVoiceDnSfCh is the caller, that is the
    // stored volume set itself, which is why it can't be const.
    write_voice_params(fields, params, kVoiceMinParamBytes);
    return steps.code;
}

// All pointers and the length are checked before the first copy, so a refused call leaves an
// earlier backup whole.
uint32_t AudioVoiceBakupParams(AudioVoiceState* state, const void* const* blocks, uint32_t length)
{
    if (blocks == nullptr) {
        return kVoiceNullBackupList;
    }
    if (const uint32_t code = check_voice_state(state); code != kVoiceOk) {
        return code;
    }
    for (uint32_t i = 0; i < kVolumeSets; ++i) {
        if (blocks[kFirstVolumeBlock + i] == nullptr) {
            return kVoiceNullBackupVolume + i;
        }
    }
    // The code counts from the first compensation block: a null block 6 gives
    // kVoiceNullBackupCompensation + 2.
    for (uint32_t i = 0; i < kBackupBlocks - kFirstCompensationBlock; ++i) {
        if (blocks[kFirstCompensationBlock + i] == nullptr) {
            return kVoiceNullBackupCompensation + i;
        }
    }
    // The length is that of one volume set. The compensation tables have no length of their own to
    // check; they are copied by the size of their destination.
    if (length != kVoiceTableBytes) {
        return kVoiceBadBackupLength;
    }
    AudioVoiceBackup& backup = state->backup;
    for (int i = 0; i < kVolumeSets; ++i) {
        std::memcpy(backup.volume[i], blocks[kFirstVolumeBlock + i], length);
    }
    // Each scene takes four tables in the order receiver FIR, speaker FIR, receiver IIR, speaker
    // IIR: blocks 4 to 7 for the usual set, 8 to 11 for the alternative one.
    const void* const* tables = blocks + kFirstCompensationBlock;
    for (AudioVoiceCompensation& scene : backup.compensation) {
        std::memcpy(&scene.firReceiver, tables[0], sizeof(scene.firReceiver));
        std::memcpy(&scene.firSpeaker, tables[1], sizeof(scene.firSpeaker));
        std::memcpy(&scene.iirReceiver, tables[2], sizeof(scene.iirReceiver));
        std::memcpy(&scene.iirSpeaker, tables[3], sizeof(scene.iirSpeaker));
        tables += kTablesPerScene;
    }
    backup.stored = true;
    return kVoiceOk;
}

// Switches to the stored sets when the sound-field scene has changed. An unknown scene, a disabled
// feature or a missing backup counts as nothing to do, not as an error.
uint32_t AudioVoiceDnSfCh(AudioVoiceState* state, const AudioCommonState* common, AudioVoiceMemBlock* scratch)
{
    const uint8_t scene = state->dyn.soundField;
    AudioVoiceBackup& backup = state->backup;
    if (scene > kSoundFieldVariant || scene == state->soundField || common->param.soundFieldEnable != 1 ||
        !backup.stored) {
        return kVoiceOk;
    }
    // Recorded before the sets are applied, so a change that fails isn't tried again on the next
    // call; it takes another change of scene.
    state->soundField = scene;
    const StoredSet set = scene == kSoundFieldUsual ? kUsualSet : kAlternativeSet;
    // Only the volume has a third set. In mode 1 the variant scene combines volume set 2 with
    // compensation set 1; in other modes it uses set 1 for both.
    const bool own_volume = scene == kSoundFieldVariant && common->param.soundFieldMode == 1;
    uint8_t* const volume = backup.volume[own_volume ? kVariantVolumeSet : set];
    VoiceSteps steps{set_voice_compensation(*state, backup.compensation[set], scratch)};
    steps.run([&] { return AudioVoiceSoftSetVolumeParams(state, volume, scratch); });
    return steps.code;
}

}  // extern "C"

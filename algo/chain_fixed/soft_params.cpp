// Changes to the downlink's level and tone between two frames, without a fade: a soft update
// from the caller, or the stored set of another sound-field scene. Both are for
// hosts: nothing in the library sends an update, or stores a scene's set.
#include "algo/chain_fixed/chain.h"

namespace {

// The blocks that AudioVoiceBakupParams is given.
enum BackupBlock { kFirstVolumeBlock = 0, kFirstCompensationBlock = 4, kBackupBlocks = 12 };
// Blocks 0 to 2 are the volume sets, block 3 isn't read, and blocks 4 to 11 are the compensation
// tables: eight, so four for each of two scenes.
constexpr int kVolumeSets = 3;
constexpr int kTablesPerScene = 4;

// Places in AudioVoiceBackup.
enum StoredSet { kUsualSet = 0, kAlternativeSet = 1, kVariantVolumeSet = 2 };

// Goes over the modules of an update, first only to ask each whether it would take its record.
struct ModuleUpdates {
    // True in the first pass, in which modules only check their records; false in the second, in
    // which they take them.
    bool asking;
    VoiceSteps steps;

    template <typename Check, typename Set>
    void update_if(bool wanted, AudioVoiceModuleBase base, Check check, Set set)
    {
        // Both passes come through here with the same condition, so a module that sets its record
        // has been asked about it before.
        steps.run_if(wanted, base, [&]() -> int32_t { return asking ? check() : set(); });
    }

    // A module that may be switched: it starts afresh when it was off.
    template <typename Check, typename Init, typename Set>
    void switch_to(uint8_t& on, bool wanted, AudioVoiceModuleBase base, Check check, Init init, Set set)
    {
        // Only in the second pass, since starting afresh already changes the sound. It comes
        // before the parameters are set, which it might otherwise undo.
        steps.run_if(!asking && wanted && !on, base, init);
        update_if(wanted, base, check, set);
        // The flag changes last, and only if no step has failed so far. A module that isn't wanted
        // is switched off here without any call to it.
        if (!asking && steps.code == kVoiceOk) {
            on = wanted;
        }
    }
};

// The call goes on when a record is refused, so all of its sound must stay as it was.
template <typename GoOver>
uint32_t update_all_or_none(GoOver go_over_modules)
{
    // Two passes over the same list of modules. The promise holds as far as a module's check
    // refuses all that its set function would refuse: a failure in the second pass comes after
    // earlier modules have already changed.
    ModuleUpdates updates{.asking = true, .steps = {}};
    go_over_modules(updates);
    // steps.code is carried over, so what the caller gets is the first refusal, or a failure of
    // the second pass.
    updates.asking = false;
    if (updates.steps.code == kVoiceOk) {
        go_over_modules(updates);
    }
    return updates.steps.code;
}

void update_agc_and_drc(ModuleUpdates& updates, AudioVoiceState& state, const AudioVoiceParams& params)
{
    const AudioVoiceDnHandle& dn = state.dn;
    // Read before switch_to can turn the flag on. An AGC that was already running keeps its gain,
    // one that starts now has none to keep.
    const bool keep_gain = state.en.agcDn;
    updates.switch_to(
        state.en.agcDn, params.enables.down & kVoiceDnAgc, kVoiceAgcDnBase,
        [&] { return Zelvo_AGC_CheckParams(&params.agcDn); },
        [&] { return AudioAgcInit(dn.agc, state.rateIndex, kAudioAgcNoStartGain, kVoiceDownlink); },
        [&] { return AudioAgcSetParams(dn.agc, keep_gain, &params.agcDn); });
    updates.switch_to(
        state.en.drcDn, params.enables.down & kVoiceDnDrc, kVoiceDrcDnBase,
        [&] { return drc_check_params(params.drcDn); },
        [&] { return AudioDrcInit(dn.drc, state.rateIndex, kVoiceDownlink); },
        [&] {
            state.common->drcWords.frames = 0;  // the make-up gain ramps on from where it is
            return AudioDrcSetParams(dn.drc, &params.drcDn);
        });
}

// One loudspeaker's update. Equaliser, compressor and limiter can't be switched without a click:
// they take new parameters only if they are on and stay on.
struct SpeakerUpdate {
    // `on` refers to the enables in the state, so switch_to changes the running voice through it,
    // though the update is passed as const. The limiter's record is likewise reached through
    // `params`, which lets update_limiter correct the caller's copy. `wanted` is the update's own
    // copy and can be altered freely.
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
    // With both no longer wanted, switch_to turns them off if they were on, and their records are
    // neither checked nor read as parameters.
    if (state.common->param.dnnEnable != 0) {
        update.wanted.ave = update.wanted.bwe = 0;  // their places hold the scene classifier's sets
    }
    return update;
}

void update_equaliser(ModuleUpdates& updates, const SpeakerUpdate& update, void* scratch)
{
    const AudioEqFirParams& params = update.params.eq;
    updates.update_if(
        update.on.eq && update.wanted.eq, kVoiceEqDnBase,
        [&] { return eq_check_params(update.speaker.eq, params, kVoiceDownlink); },
        [&] { return AudioEqFirSetParams(update.speaker.eq, &params, kVoiceDownlink, scratch); });
}

void update_switchable_modules(ModuleUpdates& updates, const SpeakerUpdate& update)
{
    const AudioVoiceSpeaker& speaker = update.speaker;
    const AudioVoiceSpeakerParams& params = update.params;
    const uint16_t rate = update.state.rateIndex;
    updates.switch_to(
        update.on.deesser, update.wanted.deesser, kVoiceDeesserBase,
        [&] { return deesser_check_params(params.deesser); }, [&] { return AudioDeesserInit(speaker.deesser, rate); },
        [&] { return AudioDeesserSetParams(speaker.deesser, &params.deesser); });
    updates.switch_to(
        update.on.ave, update.wanted.ave, kVoiceAveBase, [&] { return ave_check_params(params.ave); },
        [&] { return AudioAveInit(speaker.ave, rate, static_cast<uint16_t>(update.state.procRateIndex)); },
        [&] { return AudioAveSetParams(speaker.ave, &params.ave); });
    // Without memory for this module the request counts as not wanted: it ends up off and the
    // update still succeeds.
    updates.switch_to(
        update.on.bwe, update.wanted.bwe && speaker.bwe != nullptr, kVoiceBweBase,
        [&] { return bwe_check_params(params.bwe); }, [&] { return AudioBweInit(speaker.bwe); },
        [&] { return AudioBweSetParams(speaker.bwe, &params.bwe); });
}

void update_limiter(ModuleUpdates& updates, const SpeakerUpdate& update)
{
    // A copy, so that the first pass checks the record as it will be set, with the running filter
    // choice, while the caller's own stays untouched until the second pass.
    AudioLimiterParams params = update.params.limiter;
    params.filterSel = update.speaker.limiter->filterSel;  // its filters are in mid-signal
    updates.update_if(
        update.on.limiter && update.wanted.limiter, kVoiceLimiterDnBase, [&] { return limiter_check_params(params); },
        [&] {
            update.params.limiter = params;  // the caller is told
            return AudioLimiterSetParams(update.speaker.limiter, &params);
        });
}

void update_second_speaker(ModuleUpdates& updates, AudioVoiceState& state, AudioCommonState& common,
                           AudioVoiceParams& params, void* scratch, uint32_t length)
{
    // No second loudspeaker is no error: the rest of the update goes on, and its record isn't
    // looked at.
    if (!has_second_speaker(state, common)) {
        common.param.stereoEnable = 0;
        return;
    }
    // The second loudspeaker's fields need the full record. A shorter one, which
    // AudioVoiceSoftSetParams accepts for a single loudspeaker, is refused here, and in the first
    // pass, before anything has changed.
    if (length < sizeof(params)) {
        updates.steps.run([] { return kVoiceBadParamLength; });
        return;
    }
    const SpeakerUpdate update = {state, state.second, state.en2, speaker_enables(params.second.enables),
                                  second_speaker_params(params)};
    updates.update_if(
        update.on.ddrc && update.wanted.ddrc, kVoiceDdrcBase, [&] { return ddrc_check_params(update.params.ddrc); },
        [&] { return AudioDdrcSetParams(update.speaker.ddrc, &update.params.ddrc); });
    update_equaliser(updates, update, scratch);
    update_switchable_modules(updates, update);
    update_limiter(updates, update);
    // These two have no check of their own, so they wait until every module before them has taken
    // its record. Other bits than the two mutes are dropped.
    if (!updates.asking && updates.steps.code == kVoiceOk) {
        state.mutes = params.second.mutes & (kVoiceMuteMain | kVoiceMuteSecond);
        state.stereoWord = params.second.stereoWord;
    }
}

uint32_t update_downlink(AudioVoiceState& state, AudioVoiceParams& params, const AudioVoiceMemBlock* scratch,
                         uint32_t length)
{
    // Built once for both passes. Its `on` still shows the old enables in the first pass, because
    // nothing is switched while asking.
    const SpeakerUpdate update = main_speaker_update(state, params);
    const uint32_t code = update_all_or_none([&](ModuleUpdates& updates) {
        update_agc_and_drc(updates, state, params);
        update_equaliser(updates, update, scratch->memory);
        update_switchable_modules(updates, update);
        update_limiter(updates, update);
        // Last, so that the mutes and the stereo word change only after the main loudspeaker's
        // modules have succeeded too.
        update_second_speaker(updates, state, *state.common, params, scratch->memory, length);
    });
    withdraw_verdicts_of_idle_modules(state);
    return code;
}

// An update can't change the device mode, rates, bit width or reserved words of a running voice.
// The first difference gives the code; for the reserved words the code also tells which of the two
// differs.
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
    // Only the second loudspeaker is updated, and nothing of what the caller passed is checked
    // here: the pointers must be valid and the voice set up.
    return update_all_or_none([&](ModuleUpdates& updates) {
        update_second_speaker(updates, *state, *common, *params, scratch->memory, length);
    });
}

uint32_t AudioVoiceSoftSetParamsCheck(const AudioVoiceSysConfig* config, const AudioVoiceState* state,
                                      const void* params, const AudioVoiceMemBlock* scratch, uint32_t length)
{
    // The order protects the later steps, since the first failure ends the row: the state is
    // checked before its magic is read, and the configuration before it is compared.
    VoiceSteps checks{check_voice_state(state)};
    checks.run([&] { return config != nullptr ? kVoiceOk : kVoiceNullConfig; });
    checks.run([&] { return check_voice_scratch(*state, scratch); });
    checks.run([&] { return params != nullptr ? kVoiceOk : kVoiceNullParams; });
    checks.run([&] { return length >= kVoiceMinParamBytes ? kVoiceOk : kVoiceBadParamLength; });
    checks.run([&] { return state->magic == kVoiceRunning ? kVoiceOk : kVoiceNotRunning; });
    checks.run([&] { return compare_with_running(*config, *state); });
    return checks.code;
}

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
    // The modules work on this copy, and the caller's record is only touched by the write-back
    // below.
    AudioVoiceParams fields = read_voice_params(params, length);
    // With a non-zero skip the downlink is left alone and the caller's record isn't written, but
    // dmdWord is still taken over.
    if (skip == 0) {
        steps.run([&] { return update_downlink(*io->state, fields, scratch, length); });
        // Written back even after a refusal. After a success it carries the filter choice that the
        // limiter kept, which may differ from what was sent.
        write_voice_params(fields, params, length);
    }
    if (steps.code == kVoiceOk) {
        io->state->dmdWord = fields.dmdWord;
    }
    return steps.code;
}

uint32_t AudioVoiceSoftSetVolumeParams(AudioVoiceState* state, void* params, const AudioVoiceMemBlock* scratch)
{
    VoiceSteps steps{check_voice_state(state)};
    steps.run([&] { return check_voice_scratch(*state, scratch); });
    steps.run([&] { return params != nullptr ? kVoiceOk : kVoiceNullParams; });
    // Less is asked than in AudioVoiceSoftSetParamsCheck: no configuration is compared, and the
    // state need only have been reset.
    steps.run([&] { return has_been_reset(*state) ? kVoiceOk : kVoiceNotReady; });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    AudioVoiceParams fields = read_voice_params(params, kVoiceMinParamBytes);
    const SpeakerUpdate update = main_speaker_update(*state, fields);
    // AGC, compressor, equaliser and limiter only. The other modules and the second loudspeaker
    // stay as they are, even if the record asks for a change.
    const uint32_t code = update_all_or_none([&](ModuleUpdates& updates) {
        update_agc_and_drc(updates, *state, fields);
        update_equaliser(updates, update, scratch->memory);
        update_limiter(updates, update);
    });
    // `params` must therefore be writable for kVoiceMinParamBytes. When AudioVoiceDnSfCh calls,
    // this is the stored volume set, which then keeps the corrected values.
    write_voice_params(fields, params, kVoiceMinParamBytes);
    return code;
}

uint32_t AudioVoiceBakupParams(AudioVoiceState* state, const void* const* blocks, uint32_t length)
{
    if (blocks == nullptr) {
        return kVoiceNullBackupList;
    }
    if (const uint32_t code = check_voice_state(state); code != kVoiceOk) {
        return code;
    }
    // All pointers and the length are checked before the first copy, so a refused call leaves an
    // earlier backup whole. The code tells which block is missing: for block 6 it is
    // kVoiceNullBackupCompensation + 2.
    for (uint32_t i = 0; i < kVolumeSets; ++i) {
        if (blocks[kFirstVolumeBlock + i] == nullptr) {
            return kVoiceNullBackupVolume + i;
        }
    }
    for (uint32_t i = 0; i < kBackupBlocks - kFirstCompensationBlock; ++i) {
        if (blocks[kFirstCompensationBlock + i] == nullptr) {
            return kVoiceNullBackupCompensation + i;
        }
    }
    // The length is that of a volume set alone. The compensation tables are copied by the sizes of
    // their own fields, so the caller must supply at least that much in each.
    if (length != kVoiceTableBytes) {
        return kVoiceBadBackupLength;
    }
    AudioVoiceBackup& backup = state->backup;
    for (int i = 0; i < kVolumeSets; ++i) {
        std::memcpy(backup.volume[i], blocks[kFirstVolumeBlock + i], length);
    }
    const void* const* tables = blocks + kFirstCompensationBlock;
    // The tables come scene by scene: FIR for receiver and speaker, then IIR for receiver and
    // speaker. Blocks 4 to 7 fill the first scene, and the next starts at block 8.
    for (AudioVoiceCompensation& scene : backup.compensation) {
        std::memcpy(&scene.firReceiver, tables[0], sizeof(scene.firReceiver));
        std::memcpy(&scene.firSpeaker, tables[1], sizeof(scene.firSpeaker));
        std::memcpy(&scene.iirReceiver, tables[2], sizeof(scene.iirReceiver));
        std::memcpy(&scene.iirSpeaker, tables[3], sizeof(scene.iirSpeaker));
        tables += kTablesPerScene;
    }
    // Set last: until then AudioVoiceDnSfCh leaves the sound alone.
    backup.stored = true;
    return kVoiceOk;
}

uint32_t AudioVoiceDnSfCh(AudioVoiceState* state, const AudioCommonState* common, AudioVoiceMemBlock* scratch)
{
    const uint8_t scene = state->dyn.soundField;
    AudioVoiceBackup& backup = state->backup;
    // An unknown scene, the scene already in force, a disabled sound field or a missing backup all
    // count as success and change nothing.
    if (scene > kSoundFieldVariant || scene == state->soundField || common->param.soundFieldEnable != 1 ||
        !backup.stored) {
        return kVoiceOk;
    }
    // Noted before the sets are tried, so a set that is refused isn't tried again at every call,
    // only after the scene has changed once more.
    state->soundField = scene;
    const StoredSet set = scene == kSoundFieldUsual ? kUsualSet : kAlternativeSet;
    // The variant has a volume set of its own, used in mode 1 only. Otherwise it takes the
    // alternative's volume, and in both cases the alternative's compensation.
    const bool own_volume = scene == kSoundFieldVariant && common->param.soundFieldMode == 1;
    uint8_t* const volume = backup.volume[own_volume ? kVariantVolumeSet : set];
    const AudioVoiceCompensation& compensation = backup.compensation[set];
    // The compensation is checked before the volume is set, so bad tables leave the sound as it
    // was. It is set only after the volume has been accepted, which keeps the two from different
    // scenes apart.
    VoiceSteps steps{check_voice_compensation(*state, compensation)};
    steps.run([&] { return AudioVoiceSoftSetVolumeParams(state, volume, scratch); });
    steps.run([&] { return set_voice_compensation(*state, compensation, scratch); });
    return steps.code;
}

}  // extern "C"

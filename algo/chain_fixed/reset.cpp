// A new configuration: every module gets its memory and starts afresh.
#include "algo/chain_fixed/chain.h"
#include "algo/chain_fixed/data_hooks.h"
#include "algo/chain_fixed/pre/calibration.h"
#include "algo/common/checks.h"

namespace {

constexpr uint16_t kLastDeviceMode = 10;
constexpr int16_t kHandOverFrames = 128;  // from the handset reducer's gains to the hands-free one's
// 32768 / 128 = 256, so 128 steps add up to exactly one in Q15.
constexpr int16_t kHandOverStepQ15 = 32768 / kHandOverFrames;
constexpr int kAgcGainAgeFrames = 30;  // older than the fade and than whatever caused the reset
constexpr int32_t kSilentLineDbQ11 = -90 * 2048;
constexpr int32_t kUnityQ12 = 4096;

// ---- Checks ----

uint32_t check_config(const AudioVoiceSysConfig& config)
{
    // The first fault found decides the code, so the order of these checks shows to the caller.
    if (config.deviceMode > kLastDeviceMode) {
        return kVoiceBadDeviceMode;
    }
    // The microphones may differ from the chain's rate only by being at 32 kHz: 32 kHz in with a
    // chain at 8 kHz passes, 8 kHz in with a chain at 16 kHz doesn't.
    if (config.rateIndex > kRateIndex32k ||
        (config.inRateIndex != config.rateIndex && config.inRateIndex != kRateIndex32k)) {
        return kVoiceBadRate;
    }
    if (config.bitWidth != 16 && config.bitWidth != 24) {
        return kVoiceBadBitWidth;
    }
    return config.stereo == 0 || config.stereo == 1 ? kVoiceOk : kVoiceBadStereo;
}

// ---- What outlives an object ----

void prepare_process_once()
{
    // These globals belong to the process, not to one object. Later resets must leave them alone,
    // or the gain history and the last device mode would be lost just when a reset wants them.
    if (g_audioKeepDataSection != 0) {
        return;
    }
    // Until real gains overwrite them, the entries say "no start gain", so an early look back
    // finds nothing misleading.
    std::fill_n(g_audioUpAgcGainBuf, kVoiceAgcGainFrames, kAudioAgcNoStartGain);
    g_stAudioNrGain = {};
    // -1 stands for no mode yet, so the first reset can't pass for a change from the handset.
    g_stAudioNrGain.previousMode = g_stAudioNrGain.currentMode = -1;
    g_stAudioNrGain.stepQ15 = kHandOverStepQ15;
    g_cnNoisePow = kSilentLineDbQ11;
    g_audioDnDrcGain = kUnityQ12;
    g_pDataHook = g_dataHook;
    g_audioKeepDataSection = 1;
}

// Moves the current mode to the previous one, so it must run once for each reset carried out. A
// second reset to hands-free finds hands-free as the previous mode and sets the countdown to 0,
// even if the hand-over was still going on.
void note_device_change(uint16_t mode)
{
    AudioNrGain& gains = g_stAudioNrGain;
    gains.previousMode = gains.currentMode;
    gains.currentMode = static_cast<int16_t>(mode);
    gains.countdown = gains.previousMode == kVoiceHandset && mode == kVoiceHandsFree ? kHandOverFrames : 0;
    // This one mode leaves the global at the last mode that differed from it.
    if (mode != kVoiceHandsFreeOrHeadset) {
        g_audioVoiceMcDeviceMode = static_cast<uint8_t>(mode);
    }
}

int32_t agc_start_gain_db_q10()
{
    if (g_audioHifiState != 1) {
        return kAudioAgcNoStartGain;
    }
    // Adding the ring's length first keeps the index from going negative: at position 10 this
    // reads the entry 20 before the ring's end.
    return g_audioUpAgcGainBuf[(g_audioUpAgcGainBufPos + kVoiceAgcGainFrames - kAgcGainAgeFrames) %
                               kVoiceAgcGainFrames];
}

// ---- The object ----

void store_config(AudioVoiceState& state, const AudioVoiceSysConfig& config)
{
    state.deviceMode = stored_device_mode(config.deviceMode);
    state.rateIndex = config.rateIndex;
    // Some modules run at 16 kHz at most: a 32 kHz chain gets the 16 kHz index here, while 8 and
    // 16 kHz stay as they are.
    state.procRateIndex = std::min<int32_t>(config.rateIndex, kRateIndex16k);
    state.secondMic = config.secondMic;
    state.stereo = config.stereo;
    state.bitWidth = config.bitWidth;
    state.inRateIndex = config.inRateIndex;
    std::copy_n(config.reserved, 2, state.reserved);
    state.soundField = kSoundFieldUsual;
    state.upFrames = state.dnFrames = 0;
}

uint32_t init_converters(AudioVoiceState& state)
{
    const AudioVoiceSrcConfig microphones = {state.inRateIndex, state.rateIndex, state.bitWidth};
    const AudioVoiceSrcConfig downlink = {kRateIndex8k, kRateIndex16k, state.bitWidth};
    // The list starts with the microphones' result, so their code is part of what is returned. The
    // downlink converter is needed only in an 8 kHz chain, to go up to 16 kHz.
    VoiceSteps steps{AudioMicSrcInit(&state, &microphones)};
    steps.run_if(state.rateIndex == kRateIndex8k, kVoiceSrcBase,
                 [&] { return AudioVoiceSrcInit(&state.dnSrc, &downlink); });
    return steps.code;
}

// Serves the main and the second speaker alike, so both get the same modules in the same order.
// `rate` is the chain's own, `band` the one capped at 16 kHz; bandwidth extension is set up only
// at 8 kHz.
uint32_t init_speaker(const AudioVoiceSpeaker& speaker, uint16_t rate, uint16_t band)
{
    VoiceSteps steps;
    steps.run(kVoiceDdrcBase, [&] { return AudioDdrcInit(speaker.ddrc, rate); });
    steps.run(kVoiceEqDnBase, [&] { return AudioEqFirInit(speaker.eq, rate); });
    steps.run(kVoiceDeesserBase, [&] { return AudioDeesserInit(speaker.deesser, rate); });
    steps.run(kVoiceLimiterDnBase, [&] { return AudioLimiterInit(speaker.limiter, rate, kVoiceDownlink); });
    steps.run(kVoiceAveBase, [&] { return AudioAveInit(speaker.ave, rate, band); });
    steps.run_if(rate == kRateIndex8k, kVoiceBweBase, [&] { return init_voice_bwe(speaker.bwe); });
    return steps.code;
}

// They show in GetParams and the log until the first parameter set. The other modules' stay as they were.
void set_default_enables(AudioVoiceState& state)
{
    AudioVoiceModuleEnChar& en = state.en;
    en.aec = en.fmp = en.agcUp = en.eqUp = en.limiterUp = en.dpga = 1;
    // Exactly one of these two is on, matching the choice in `AudioVoiceResetUpInit`: the one that
    // is off hasn't been initialised in this reset.
    en.tmnr = state.deviceMode == kVoiceHandset;
    en.anrUp = state.deviceMode != kVoiceHandset;
    en.hfnr = en.wnr = en.mc = 0;
    en.anrDn = en.agcDn = en.speaker.eq = en.speaker.limiter = 1;
    en.speaker.ave = en.speaker.bwe = en.speaker.deesser = 0;
}

// Does the reset itself, with a config that has passed `AudioVoiceResetCheck`. The config is
// stored and the memory carved before any module is initialised, because the modules live in that
// memory. A failure returns before the default enables are set.
uint32_t reset_now(AudioVoiceState& state, const AudioVoiceSysConfig& config)
{
    // If a first reset fails, the magic stays `kVoiceCreated`, so the next attempt counts as the
    // first again and still initialises `state.mc`.
    const bool first_reset = state.magic == kVoiceCreated;
    if (!first_reset) {
        state.magic = kVoiceReset;  // no frames on half-made states, should a module fail
    }
    note_device_change(config.deviceMode);
    store_config(state, config);
    carve_voice_memory(state, config);

    const auto band = static_cast<uint16_t>(state.procRateIndex);
    VoiceSteps steps{init_converters(state)};
    steps.run([&] { return AudioVoiceResetUpInit(&config, &state, band); });
    steps.run([&] { return AudioVoiceResetDnInit(&config, &state, band); });
    // Without stereo the second speaker's modules aren't initialised at all.
    if (config.stereo != 0) {
        steps.run([&] { return AudioVoiceResetSteroInit(&config, &state, band); });
    }
    // A microphone that was found blocked is still blocked after a change of settings.
    steps.run_if(first_reset, kVoiceMcBase, [&] { return AudioMcInit(&state.mc, config.rateIndex); });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    set_default_enables(state);
    seal_voice_state(state);
    state.bsd.recent = {};
    state.magic = kVoiceReset;
    return kVoiceOk;
}

}  // namespace

int32_t init_voice_bwe(AudioBweState* bwe)
{
    // Clears the full `kAudioBweStateBytes`, so `bwe` must point to at least that much memory.
    std::memset(static_cast<void*>(bwe), 0, kAudioBweStateBytes);
    return AudioBweInit(bwe);
}

extern "C" {

// Zero at program start; `prepare_process_once` sets it to 1 when the globals hold their first
// values.
uint16_t g_audioKeepDataSection;
uint8_t g_audioVoiceMcDeviceMode;

uint32_t AudioMicSrcInit(AudioVoiceState* state, const AudioVoiceSrcConfig* config)
{
    VoiceSteps steps;
    for (AudioVoiceSrcState& converter : state->micSrc) {
        // At equal rates the converters are left untouched; `AudioVoiceSrcInit` would refuse such
        // a pair.
        steps.run_if(config->inRateIndex != config->outRateIndex, kVoiceSrcBase,
                     [&] { return AudioVoiceSrcInit(&converter, config); });
    }
    return steps.code;
}

uint32_t AudioVoiceResetUpInit(const AudioVoiceSysConfig* config, AudioVoiceState* state, uint16_t band)
{
    const AudioVoiceUpHandle& up = state->up;
    const uint16_t rate = state->rateIndex;
    const auto mode = static_cast<int16_t>(config->deviceMode);
    // Taken from the stored mode, while the modules are given the mode as configured.
    const bool handset = state->deviceMode == kVoiceHandset;
    state->tmnrIntact = handset;

    VoiceSteps steps;
    steps.run(kVoiceCommonBase, [&] { return AudioCommonInit(state->common, rate, mode); });
    steps.run(kVoiceCommonBase, [&] { return AudioCalibrationInit(&state->common->calib, rate); });
    steps.run(kVoiceDpgaBase, [&] { return AudioDpgaInit2(state->dpga, rate); });
    steps.run(kVoiceAecBase, [&] { return AudioAecInit(up.aec, band, mode, config->stereo); });
    steps.run_if(!handset, kVoiceAnrUpBase, [&] { return AudioAnrInit(up.anr, band, kVoiceUplink, mode); });
    steps.run_if(handset, kVoiceTmnrBase, [&] { return AudioTmnrInit(up.tmnr, band); });
    steps.run(kVoiceFmpBase, [&] { return AudioFmpInit(up.fmp, band, mode); });
    // Only the uplink AGC may pick up an earlier gain; the downlink's is told there is none.
    steps.run(kVoiceAgcUpBase, [&] { return AudioAgcInit(up.agc, rate, agc_start_gain_db_q10(), kVoiceUplink); });
    steps.run(kVoiceDrcUpBase, [&] { return AudioDrcInit(up.drc, rate, kVoiceUplink); });
    steps.run(kVoiceEqUpBase, [&] { return AudioEqFirInit(up.eq, rate); });
    steps.run(kVoiceLimiterUpBase, [&] { return AudioLimiterInit(state->limUp, rate, kVoiceUplink); });
    steps.run(kVoiceDnnBase, [&] { return AudioDnnInit(state->dnn); });
    return steps.code;
}

uint32_t AudioVoiceResetDnInit(const AudioVoiceSysConfig* config, AudioVoiceState* state, uint16_t band)
{
    const AudioVoiceDnHandle& dn = state->dn;
    const uint16_t rate = state->rateIndex;
    const auto mode = static_cast<int16_t>(config->deviceMode);

    VoiceSteps steps;
    steps.run(kVoiceAnrDnBase, [&] { return AudioAnrInit(dn.anr, band, kVoiceDownlink, mode); });
    steps.run(kVoiceAgcDnBase, [&] { return AudioAgcInit(dn.agc, rate, kAudioAgcNoStartGain, kVoiceDownlink); });
    steps.run(kVoiceDrcDnBase, [&] { return AudioDrcInit(dn.drc, rate, kVoiceDownlink); });
    steps.run([&] { return init_speaker(main_speaker(*state), rate, band); });
    return steps.code;
}

// The config is ignored: the rate comes from the state, so `store_config` must have run.
uint32_t AudioVoiceResetSteroInit(const AudioVoiceSysConfig*, AudioVoiceState* state, uint16_t band)
{
    return init_speaker(state->second, state->rateIndex, band);
}

uint32_t AudioVoiceResetCheck(const AudioVoiceSysConfig* config, const AudioVoiceState* state)
{
    // With both pointers null the config is reported, since it is tested first. Everything after
    // the null checks may read both.
    if (misaligned(state, 8)) {
        return kVoiceMisalignedState;
    }
    if (config == nullptr) {
        return kVoiceNullConfig;
    }
    if (state == nullptr) {
        return kVoiceNullState;
    }
    if (const uint32_t code = check_config(*config); code != kVoiceOk) {
        return code;
    }
    if (state->magic != kVoiceCreated && !has_been_reset(*state)) {
        return kVoiceNotCreated;
    }
    if (config->secondMic != 0 && config->secondMic != 1) {
        return kVoiceBadSecondMic;
    }
    // Comes last, when the settings that it is given are known to be valid.
    return voice_memory_suffices(*state, *config) ? kVoiceOk : kVoiceMemoryTooSmall;
}

uint32_t AudioVoiceReset(const AudioVoiceSysConfig* config, AudioVoiceState* state)
{
    if (const uint32_t code = AudioVoiceResetCheck(config, state); code != kVoiceOk) {
        return code;
    }
    prepare_process_once();
    // A parked reset also returns `kVoiceOk`, though nothing has been set up yet. The config has
    // been checked by then, so a bad one is refused to the caller at once.
    if (reset_must_wait(*state)) {
        park_reset(*state, *config);
        return kVoiceOk;
    }
    return reset_now(*state, *config);
}

}  // extern "C"

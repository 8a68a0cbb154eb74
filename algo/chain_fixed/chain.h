// What the files of the fixed-point chain share, and the stages of its functions.
#pragma once

#include <array>
#include <cstdint>

#include "algo/chain_fixed/param_blob.h"
#include "algo/chain_fixed/voice_state.h"
#include "algo/fixed_frame/common_state.h"

// Calls modules in order until one fails.
//
//     VoiceSteps steps;
//     steps.run(kVoiceAgcUpBase, [&] { return a(); });
//     steps.run_if(en.drcUp, kVoiceDrcUpBase, [&] { return b(); });
//     return steps.code;
struct VoiceSteps {
    uint32_t code = kVoiceOk;

    // For a stage that answers one of the chain's own codes.
    template <typename Step>
    void run(Step step)
    {
        if (code == kVoiceOk) {
            code = step();
        }
    }

    template <typename Step>
    void run(AudioVoiceModuleBase base, Step step)
    {
        run([&] { return voice_code(base, step()); });
    }

    template <typename Step>
    void run_if(bool on, AudioVoiceModuleBase base, Step step)
    {
        if (on) {
            run(base, step);
        }
    }
};

// As the modules' functions take it.
enum AudioVoiceDirection : int16_t { kVoiceUplink = 0, kVoiceDownlink = 1 };

// Four spectra: one for each microphone, and the stages' results laid over them.
constexpr uint32_t kVoiceWorkBytes = kVoiceMics * kCommonSpectrumWords * sizeof(int32_t);

constexpr int kVoiceReferenceSlot = 3;  // of `frameSlot`, behind the pre-processing

inline int32_t voice_pre_gain_db(const AudioVoiceState& state)
{
    return state.en.dpga ? state.dpga->params.gainDb : 0;
}

// ---- The object (object.cpp) ----

// Null or misaligned.
uint32_t check_voice_state(const AudioVoiceState* state);
uint32_t check_voice_scratch(const AudioVoiceState& state, const AudioVoiceMemBlock* scratch);
// All that must hold of object and scratch before a frame.
uint32_t check_voice_frame(const AudioVoiceState& state, const AudioVoiceMemBlock* scratch,
                           AudioVoiceDirection direction);
// Writes the guards, and the CRCs of the module tables as they stand.
void seal_voice_state(AudioVoiceState& state);
// Counts the frame, and returns the caller's trace or the process's with its header filled.
AudioMaintainTrace* begin_voice_frame(AudioVoiceState& state, AudioMaintainTrace* trace, AudioVoiceDirection direction);

inline bool has_been_reset(const AudioVoiceState& state)
{
    return state.magic == kVoiceReset || state.magic == kVoiceRunning;
}

// Two device modes act as others; only the modules' Init sees them.
constexpr uint16_t stored_device_mode(uint16_t mode)
{
    constexpr uint16_t kAlsoHeadset = 8;
    constexpr uint16_t kAlsoHandsFreeOrHeadset = 9;
    if (mode == kAlsoHeadset) {
        return kVoiceHeadset;
    }
    return mode == kAlsoHandsFreeOrHeadset ? uint16_t{kVoiceHandsFreeOrHeadset} : mode;
}

// ---- Its memory (memory.cpp) ----

bool voice_memory_suffices(const AudioVoiceState& state, const AudioVoiceSysConfig& config);
// Gives every module its place.
void carve_voice_memory(AudioVoiceState& state, const AudioVoiceSysConfig& config);
bool hfnr_overlaps_mmhf(const AudioVoiceState& state);

// ---- Its parameters (params.cpp) ----

// A module that goes off without a reset would leave its last verdict in force for good.
void withdraw_verdicts_of_idle_modules(AudioVoiceState& state);

// ---- The two loudspeakers ----

inline AudioVoiceSpeaker main_speaker(const AudioVoiceState& state)
{
    return {state.dn.eq, state.dn.ave, state.bwe, state.limDn, state.deesser, state.ddrc};
}

// Whether a parameter set's last part counts.
inline bool has_second_speaker(const AudioVoiceState& state, const AudioCommonState& common)
{
    return state.stereo != 0 && state.deviceMode == kVoiceHandsFree && common.param.stereoEnable != 0;
}

// Where one loudspeaker's records lie in a parameter set.
struct AudioVoiceSpeakerParams {
    AudioEqFirParams& eq;
    AudioAveParams& ave;
    AudioBweParams& bwe;
    AudioLimiterParams& limiter;
    AudioDeesserParams& deesser;
    AudioDdrcParams& ddrc;
};
inline AudioVoiceSpeakerParams main_speaker_params(AudioVoiceParams& params)
{
    return {params.eqDn, params.ave, params.bwe, params.limiterDn, params.deesser, params.ddrc};
}
inline AudioVoiceSpeakerParams second_speaker_params(AudioVoiceParams& params)
{
    AudioVoiceSteroParams& second = params.second;
    return {second.eq, second.ave, second.bwe, second.limiter, second.deesser, second.ddrc};
}

// Clears the state's memory too, which the module's own Init doesn't.
int32_t init_voice_bwe(AudioBweState* bwe);

// What setting them would refuse.
uint32_t check_voice_compensation(const AudioVoiceState& state, const AudioVoiceCompensation& tables);
uint32_t set_voice_compensation(AudioVoiceState& state, const AudioVoiceCompensation& tables,
                                AudioVoiceMemBlock* scratch);

// Crossover, mutes, attenuations and delay, on finished frames of n samples (speakers.cpp).
void mute_speakers(const AudioVoiceState& state, int16_t* main, int16_t* second, int n);
void finish_two_speakers(AudioVoiceState& state, int16_t* main, int16_t* second, int n);
void attenuate_main_speaker(AudioVoiceState& state, int16_t* main, int n);

// ---- Fades (fade.cpp) ----

// A reset that finds frames running, and no fade, waits for one.
bool reset_must_wait(const AudioVoiceState& state);
void park_reset(AudioVoiceState& state, const AudioVoiceSysConfig& config);
// No frame has passed since: parameters and compensation are parked with it.
bool reset_was_just_parked(const AudioVoiceState& state);
bool is_fading_out(const AudioVoiceFade& fade);
// The first frames after a reset begin in silence.
void fade_in_if_fresh(AudioVoiceState& state);

// ---- Noise scenes (scene_tuning.cpp) ----

uint32_t follow_noise_scene(AudioVoiceState& state, void* scratch);

extern "C" {

// ---- Integrity ----

extern TALKWELL_API const std::array<uint16_t, 256> G_AUDIO_VOICE_CRC16TAB;
extern TALKWELL_API const uint16_t G_AUDIO_VOICE_VERSION;
// CRC-16/X.25; 0 for no bytes.
TALKWELL_API uint16_t AudioVoiceGetCrc16(const void* bytes, int32_t count);
TALKWELL_API uint32_t AudioVoiceCheckMem(const AudioVoiceState* state);
// uplink: 1, or anything else for the downlink.
TALKWELL_API uint32_t AudioVoiceCheckHandle(const AudioVoiceState* state, int32_t uplink);
TALKWELL_API uint32_t AudioVoiceCheckUpHandle(const AudioVoiceState* state);
TALKWELL_API uint32_t AudioVoiceCheckDnHandle(const AudioVoiceState* state);

// ---- The stages of Reset; `band` is the echo canceller's and the noise reducers' rate index ----

TALKWELL_API uint32_t AudioMicSrcInit(AudioVoiceState* state, const AudioVoiceSrcConfig* config);
TALKWELL_API uint32_t AudioVoiceResetUpInit(const AudioVoiceSysConfig* config, AudioVoiceState* state, uint16_t band);
TALKWELL_API uint32_t AudioVoiceResetDnInit(const AudioVoiceSysConfig* config, AudioVoiceState* state, uint16_t band);
TALKWELL_API uint32_t AudioVoiceResetSteroInit(const AudioVoiceSysConfig* config, AudioVoiceState* state,
                                               uint16_t band);

// ---- The stages of SetParams and GetParams. `enables` is the object's own. ----

TALKWELL_API uint32_t AudioVoiceSetUpParams(AudioVoiceState* state, AudioVoiceModuleEnChar* enables,
                                            const AudioVoiceModuleEnChar* unread, const AudioVoiceParams* params,
                                            const AudioVoiceMemBlock* scratch);
TALKWELL_API uint32_t AudioVoiceSetDnParams(AudioVoiceState* state, const AudioVoiceModuleEnChar* enables,
                                            AudioVoiceParams* params, const AudioVoiceMemBlock* scratch);
TALKWELL_API uint32_t AudioVoiceSetSteroParams(AudioVoiceState* state, AudioVoiceParams* params,
                                               AudioCommonState* common, const AudioVoiceMemBlock* scratch,
                                               uint32_t length);
TALKWELL_API uint32_t AudioVoiceGetUpParams(const AudioVoiceState* state, AudioVoiceParams* params,
                                            const AudioVoiceModuleEnChar* enables, const AudioCommonState* common);
TALKWELL_API uint32_t AudioVoiceGetDnParams(const AudioVoiceState* state, AudioVoiceParams* params,
                                            const AudioVoiceModuleEnChar* enables);

// ---- The stages of a frame ----

TALKWELL_API uint32_t AudioVoiceSetDynamicParams(AudioVoiceState* state, const AudioVoiceDynParams* dynamic,
                                                 const AudioCommonState* common);
TALKWELL_API int32_t AudioVoiceUpGetFramLap(const AudioVoiceState* state);  // samples in a frame
// Echo canceller, noise reducers and comfort noise of one kind of device; `spectrum` gets the result.
TALKWELL_API uint32_t AudioVoiceMicinEcnrHandset(AudioVoiceState* state, int32_t* spectrum, int32_t frame_length,
                                                 AudioMaintainTrace* trace, void* scratch);
TALKWELL_API uint32_t AudioVoiceMicinEcnrHandfree(AudioVoiceState* state, int32_t* spectrum, int32_t frame_length,
                                                  AudioMaintainTrace* trace, void* scratch);
TALKWELL_API uint32_t AudioVoiceMicinEcnrHeadset(AudioVoiceState* state, int32_t* spectrum, int32_t frame_length,
                                                 AudioMaintainTrace* trace, void* scratch);
// Takes `dnnClass` back to `dnnClassPrev` unless it has disagreed often enough.
TALKWELL_API void AudioDnnSm(AudioCommonState* common, AudioDnnState* dnn);
// Tunes reducer and limiter for a scene, or as the parameters say for a class without one. `tmnr` may be null.
TALKWELL_API int32_t AudioVoiceDnnSetTunerparam(AudioDnnState* dnn, AudioTmnrState* tmnr, AudioLimiterState* limiter,
                                                int32_t scene_class);
// Follows the scene that the caller asks for.
TALKWELL_API uint32_t AudioVoiceDnSfCh(AudioVoiceState* state, const AudioCommonState* common,
                                       AudioVoiceMemBlock* scratch);
// One step of a direction's fade, if it has one; at its bottom the parked reset. `second` may be null.
TALKWELL_API uint32_t AudioVoiceUpFade(AudioVoiceState* state, int32_t n, int16_t* out, AudioVoiceMemBlock* scratch);
TALKWELL_API uint32_t AudioVoiceDnFade(AudioVoiceState* state, const AudioCommonState* common, int16_t* out,
                                       int16_t* second, AudioVoiceMemBlock* scratch);

// -40 ... 0 dB, Q10
extern TALKWELL_API const std::array<uint16_t, 41> G_AUDIO_COMMON_GAINTAB_VOLUME;

// ---- For hosts: nothing in the library calls these ----

// The second loudspeaker's part of a soft update.
TALKWELL_API uint32_t AudioVoiceSoftDivSet(AudioVoiceParams* params, AudioVoiceState* state,
                                           const AudioVoiceMemBlock* scratch, AudioCommonState* common,
                                           uint32_t length);

// A fade's ramp for a caller's own sound. Its counts and gains are process-wide, as in an AudioVoiceFade,
// and that caller's to set and to count down: no object looks at them.
extern TALKWELL_API uint16_t g_audioFadeFrmCntUp, g_audioFadeFrmCntDn;
extern TALKWELL_API int16_t g_audioFadeGainUp, g_audioFadeGainDn;
TALKWELL_API void AudioVoiceFadeInOutProcess(int16_t* first, int16_t* second, uint16_t rate_index, uint16_t n,
                                             int16_t direction);

}  // extern "C"

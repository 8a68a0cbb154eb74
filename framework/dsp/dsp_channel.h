// The way to the audio DSP: messages of one fixed size, each handed over with an
// ioctl on a device that is opened for it. Process-wide state: the enable flags
// and the AI-voice states below, so that later messages know earlier settings.
#pragma once

#include <cstddef>
#include <cstdint>

#include "framework/base/log.h"
#include "talkwell/dsp_channel.h"

constexpr size_t kDspPayloadBytes = 200;

// Little-endian, zeros where nothing is written.
struct dsp_param_msg_t {
    uint32_t message_id;
    uint32_t group;         // a DspGroup
    uint32_t uw_module_id;  // 7 voice, 4 karaoke, 3 multi-band compressor
    uint32_t length;        // always the whole payload
    uint8_t payload[kDspPayloadBytes];
};
static_assert(sizeof(dsp_param_msg_t) == 216);

enum DspGroup : uint32_t { kDspGroupVoice = 0, kDspGroupVoip = 2, kDspGroupPlay = 4 };
constexpr uint32_t kDspModuleVoice = 7;

constexpr const char* kDspLogTag = "DspAudioAlgo";

// "function: text", the form of most lines of the channel.
#define LOG_DSP(level, format, ...) \
    LOG_BARE(level, kDspLogTag, "%{public}s: " format, __func__ __VA_OPT__(, ) __VA_ARGS__)

// An open device for one message or a series, closed with close(); the negative
// errno value when it can't be opened, which is logged under the caller's name.
int open_dsp_device(const char* function);
// The DSP's own answer is logged and changes nothing.
void send_dsp_message(int device, dsp_param_msg_t* message);

dsp_param_msg_t make_dsp_message(DspGroup group, uint32_t module);
// Stores a parameter id and its value at the payload's start.
void set_dsp_parameter(dsp_param_msg_t* message, int32_t id, int32_t value);

// A condition that may switch the DSP's neural network off.
struct ai_voice_name_key_t {
    char name[16];
    char key[16];
    int32_t state_zero;   // state for the value "0"
    int32_t state_other;  // state for any other value
    int32_t switch_bit;
};

constexpr int32_t kAiVoiceOn = 1;
constexpr int32_t kAiVoiceOff = 2;

extern "C" {

extern uint8_t g_dsp_lvm_enable;
extern uint8_t g_dsp_dhf_enable;
extern uint8_t g_dsp_bwe_enable;
extern const ai_voice_name_key_t g_ai_voice_name_key[4];
extern int32_t g_ai_voice_state[4];

// Sends at most 200 bytes to the DSP's part in calls over IP; -22 for more.
TALKWELL_API int set_parameter_to_dsp_voip(const void* payload, size_t length);

TALKWELL_API int set_voip_scene_to_dsp(int scene);
// The word that says which of the two processes each direction.
TALKWELL_API int set_voip_algo_type_to_dsp(int placement);
// The devices whose calls this library may process: their count and codes.
TALKWELL_API int set_voip_ap_supported_devices_to_dsp(const void* devices, size_t length);

}  // extern "C"

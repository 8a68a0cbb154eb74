// Settings of the DSP's voice algorithms.
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <iterator>

#include "framework/dsp/dsp_channel.h"

namespace {

// One accepted text and the number sent for it. Where a setting has a single text, the second
// Word's text is null and word_value skips it.
struct Word {
    const char* text;
    int32_t value;
};

// One setting: the message's parameter id, and the numbers for its texts. Any
// other text is 0.
struct VoiceSetting {
    const char* name;
    const char* key;
    int32_t id;
    Word words[2];
    const char* handler;            // under which it speaks in the log
    uint8_t* enabled = nullptr;     // remembers the value
    // Serves as the format itself, so it must take three strings: handler, key and value.
    const char* unknown = nullptr;  // logged for a text without a number
};

// Searched by name alone, and the first match settles the call. A second row with the same name
// but another key would not be reached; set_voice_setting would treat its key as unknown.
constexpr VoiceSetting kSettings[] = {
    {"DHF", "Enable", 8, {{"true", 1}}, "set_dhf_para", &g_dsp_dhf_enable},
    {"BWE", "Enable", 1, {{"true", 1}}, "set_bwe_para", &g_dsp_bwe_enable},
    {"LVM", "Enable", 2, {{"true", 1}}, "set_lvm_para", &g_dsp_lvm_enable},
    {"BT", "Nrec", 3, {{"on", 1}}, "set_bt_para"},
    {"ALGORESET", "Enable", 4, {{"true", 1}}, "set_algoreset_para"},
    {"VOICEALGOMCPS", "Enable", 5, {{"true", 1}}, "set_3a_print_mcps"},
    {"VOICEALGOBYPASS", "Bypass", 6, {{"true", 1}}, "set_3a_bypass"},
    {"PHONE", "STATUS", 11, {{"HANGUP", 2}, {"PICKUP", 1}}, "set_phone_status"},
    {"HAC", "Enable", 12, {{"true", 1}, {"false", 2}}, "set_hac_para"},
    {"SLIDE",
     "STATUS",
     13,
     {{"open", 1}, {"close", 0}},
     "set_slide_para",
     nullptr,
     "%{public}s:parse SLIDE key: %{public}s value:%{public}s"},
    {"VOIPALGOBYPASS",
     "STATUS",
     14,
     {{"open", 1}, {"close", 2}},
     "set_voip_bypass",
     nullptr,
     "%{public}s:parse BYPASS key: %{public}s value:%{public}s"},
};
constexpr int32_t kDeviceChangeId = 10;
constexpr int32_t kAiVoiceId = 15;

bool equal(const char* a, const char* b)
{
    return std::strcmp(a, b) == 0;
}

// The DSP forgets both with each new device and each call.
void clear_call_flags()
{
    // BWE stays out of this: its switch keeps its value over a new device or call.
    g_dsp_lvm_enable = 0;
    g_dsp_dhf_enable = 0;
}

// Opens the device, lets `fill` write the message, and sends it.
template <typename Fill>
int send_voice_message(Fill fill)
{
    const int device = open_dsp_device("set_parameter_to_voice_algo");
    if (device < 0) {
        return device;
    }
    dsp_param_msg_t message = make_dsp_message(kDspGroupVoice, kDspModuleVoice);
    // Runs only once the device is open. The callers change their remembered state inside it, so
    // without a device that state stays as it was.
    fill(message);
    send_dsp_message(device, &message);
    close(device);
    return 0;
}

int set_algo_common_para(const char* name, const char* key, const char* value)
{
    LOG_DSP(kPhoneLogInfo, "parse DEVICE_CHANGE, key:%{public}s value:%{public}s", name, value);
    // Other keys and values are accepted with 0 but send nothing and leave the flags alone.
    if (!equal(key, "DeviceChange") || !equal(value, "true")) {
        return 0;
    }
    return send_voice_message([](dsp_param_msg_t& message) {
        clear_call_flags();
        set_dsp_parameter(&message, kDeviceChangeId, 1);
    });
}

// The first matching text decides. For SLIDE, "close" gives 0 quietly, while "shut" gives 0 and is
// logged, so the number alone doesn't tell a known text from an unknown one.
int32_t word_value(const VoiceSetting& setting, const char* key, const char* value)
{
    for (const Word& word : setting.words) {
        if (word.text != nullptr && equal(value, word.text)) {
            return word.value;
        }
    }
    if (setting.unknown != nullptr) {
        phone_log(kPhoneLogError, kPhoneLogDomain, kDspLogTag, setting.unknown, setting.handler, key, value);
    }
    return 0;
}

int set_voice_setting(const VoiceSetting& setting, const char* key, const char* value)
{
    const bool hands_free = equal(setting.name, "DHF");
    const bool bandwidth = equal(setting.name, "BWE");
    if (hands_free) {
        LOG_BARE(kPhoneLogInfo, kDspLogTag, "%{public}s: parse DHF enalbe set begin name=%{public}s", setting.handler,
                 setting.name);
    } else if (bandwidth) {
        LOG_BARE(kPhoneLogInfo, kDspLogTag, "%{public}s: parse BWE enalbe set begin name=%{public}s", setting.handler,
                 setting.name);
    }
    const bool known = equal(key, setting.key);
    // For DHF and BWE a wrong key ends here, before the device is opened. Other settings go on and
    // send an empty message.
    if (!known && (hands_free || bandwidth)) {
        return -ENOSYS;
    }
    return send_voice_message([&](dsp_param_msg_t& message) {
        if (!known) {
            return;  // such a message goes out empty
        }
        LOG_BARE(kPhoneLogInfo, kDspLogTag, "%{public}s: key =%{public}s , value = %{public}s", setting.handler, key,
                 value);
        if (hands_free) {
            LOG_BARE(kPhoneLogInfo, kDspLogTag, "%{public}s:parse DHF key: %{public}s", setting.handler, key);
            LOG_BARE(kPhoneLogInfo, kDspLogTag, "%{public}s: set uw_module_id: %{public}d", setting.handler,
                     static_cast<int>(message.uw_module_id));
        }
        const int32_t number = word_value(setting, key, value);
        // An unknown text counts too: "TRUE" gives 0 and so turns the remembered switch off.
        if (setting.enabled != nullptr) {
            *setting.enabled = static_cast<uint8_t>(number);
        }
        // HANGUP gives 2 and PICKUP 1, so either clears the flags; another text gives 0 and leaves
        // them.
        if (equal(setting.name, "PHONE") && number != 0) {
            clear_call_flags();
        }
        set_dsp_parameter(&message, setting.id, number);
    });
}

// Tells the DSP whether its neural network may run, and if not, which conditions forbid it.
int set_ai_voice_param(size_t condition, const char* key, const char* value)
{
    return send_voice_message([&](dsp_param_msg_t& message) {
        const ai_voice_name_key_t& changed = g_ai_voice_name_key[condition];
        // Only "0" selects state_zero; "1" and "true" alike select the other. For LowPower "0"
        // means on, for AiVoice it means off.
        g_ai_voice_state[condition] = equal(value, "0") ? changed.state_zero : changed.state_other;
        int32_t forbidden = 0;
        // Goes over the states of all conditions, not just the changed one, because the message
        // carries the whole set and earlier calls may have left others off.
        for (size_t i = 0; i < std::size(g_ai_voice_name_key); i++) {
            const ai_voice_name_key_t& entry = g_ai_voice_name_key[i];
            LOG_BARE(kPhoneLogInfo, kDspLogTag,
                     "%{public}s cfg name:%{public}s key:%{public}s zero:%{public}d non-zero:%{public}d                "
                     " switch : %{public}d ",
                     "set_ai_voice_param", entry.name, entry.key, entry.state_zero, entry.state_other,
                     g_ai_voice_state[i]);
            if (g_ai_voice_state[i] == kAiVoiceOff) {
                forbidden |= entry.switch_bit;
            }
        }
        // Either plain 1, or 2 with the bit of each condition that is off. LowPower "1" together
        // with AiVoice "0" gives 2 | 0x100 | 0x1000 = 0x1102.
        const int32_t word = forbidden == 0 ? kAiVoiceOn : kAiVoiceOff | forbidden;
        LOG_BARE(kPhoneLogInfo, kDspLogTag,
                 "%{public}s key:%{public}s, value:%{public}s, toDspSwitch:0x%{public}x             "
                 "(1:enable nn, 2:disable nn)",
                 "set_ai_voice_param", key, value, static_cast<unsigned>(word));
        set_dsp_parameter(&message, kAiVoiceId, word);
    });
}

}  // namespace

extern "C" {

uint8_t g_dsp_lvm_enable;
uint8_t g_dsp_dhf_enable;
uint8_t g_dsp_bwe_enable;

// Behind the key come the state for "0", the state for other values, and the condition's bit.
// AiVoice has the two states the other way round. A row's index is also its place in
// g_ai_voice_state, so both arrays need the same length and order.
const ai_voice_name_key_t g_ai_voice_name_key[4] = {
    {"LowPower", "Mode", kAiVoiceOn, kAiVoiceOff, 0x100},
    {"SavePower", "Mode", kAiVoiceOn, kAiVoiceOff, 0x200},
    {"HighTemp", "Mode", kAiVoiceOn, kAiVoiceOff, 0x400},
    {"AiVoice", "Enable", kAiVoiceOff, kAiVoiceOn, 0x1000},
};
int32_t g_ai_voice_state[4] = {kAiVoiceOn, kAiVoiceOn, kAiVoiceOn, kAiVoiceOn};

int set_parameter_to_voice_algo(const char* name, const char* key, const char* value)
{
    if (name == nullptr || key == nullptr || value == nullptr) {
        LOG_DSP(kPhoneLogError, "input args wrong");
        return -ENOSYS;
    }
    if (equal(name, "ALGO")) {
        return set_algo_common_para(name, key, value);
    }
    // A name from this table settles the call, whatever the key. The conditions below need name
    // and key to match, so LowPower with another key falls through to -ENOSYS.
    for (const VoiceSetting& setting : kSettings) {
        if (equal(name, setting.name)) {
            return set_voice_setting(setting, key, value);
        }
    }
    for (size_t i = 0; i < std::size(g_ai_voice_name_key); i++) {
        if (equal(name, g_ai_voice_name_key[i].name) && equal(key, g_ai_voice_name_key[i].key)) {
            return set_ai_voice_param(i, key, value);
        }
    }
    LOG_DSP(kPhoneLogError, "unknowns pairs");
    return -ENOSYS;
}

}  // extern "C"

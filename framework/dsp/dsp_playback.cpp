// Settings of the DSP's playback algorithms: karaoke and the multi-band compressor.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "framework/dsp/dsp_channel.h"
#include "framework/settings/mbdrc_config.h"

namespace {

constexpr uint32_t kModuleMbdrc = 3;
constexpr uint32_t kModuleKaraoke = 4;
// One below the -1 of "Null", so it can't be mistaken for a preset. It goes out to the DSP like
// the others.
constexpr int32_t kUnknownPreset = -2;

// How the text of a value becomes payload. The first four give one word, kList gives up to 49
// words after the id, and kConfigFile a series of messages, which is why set_parameter_to_playalgo
// branches off for it before it fills a message.
enum class Form { kSwitch, kNumber, kReverbPreset, kEqPreset, kList, kConfigFile };

struct PlaySetting {
    const char* key;
    int32_t id;
    Form form;
};

constexpr PlaySetting kKaraokeSettings[] = {
    {"Enable", 0, Form::kSwitch},
    {"ReverbPreset", 1, Form::kReverbPreset},
    {"EQPreset", 2, Form::kEqPreset},
    {"VocalVolume", 3, Form::kNumber},
    {"ReverbEnable", 4, Form::kSwitch},
    {"EQEnable", 5, Form::kSwitch},
    {"ExciterEnable", 6, Form::kSwitch},
    {"HowlingEnable", 7, Form::kSwitch},
    {"ExciterGainMode", 8, Form::kNumber},
    {"ExciterHarmMode", 9, Form::kNumber},
    {"Reverb", 10, Form::kList},
    {"EQ", 11, Form::kList},
    {"PitchShiftEnable", 12, Form::kSwitch},
    {"PitchShift", 13, Form::kNumber},
    {"DebugMode", 14, Form::kNumber},
    {"PrintMcps", 15, Form::kSwitch},
};

constexpr PlaySetting kMbdrcSettings[] = {
    {"Enable", 0, Form::kSwitch},
    {"CFGName", 1, Form::kConfigFile},
    {"TunningMode", 2, Form::kSwitch},
    {"PrintMcps", 3, Form::kSwitch},
};

// Presets count from -1 for "Null".
constexpr const char* kReverbPresets[] = {"Null", "Ktv", "Theater", "Hall", "Concert", "Valley"};
constexpr const char* kEqPresets[] = {"Null", "Full", "Bright", "ForMan", "ForWoman"};

// A configuration goes out in pieces: parameter id, index and length of the piece, then its bytes.
constexpr size_t kChunkBytes = 128;
constexpr useconds_t kChunkPauseUs = 25'000;  // the DSP takes them no faster

template <size_t N>
const PlaySetting* find_setting(const PlaySetting (&settings)[N], const char* key)
{
    const PlaySetting* end = settings + N;
    const PlaySetting* found =
        std::find_if(settings, end, [key](const PlaySetting& s) { return std::strcmp(s.key, key) == 0; });
    return found == end ? nullptr : found;
}

// The place in the list minus 1: "Null" is -1, "Theater" 1, and a text that isn't listed -2. A
// preset inserted in the middle would renumber those behind it.
template <size_t N>
int32_t preset_number(const char* const (&presets)[N], const char* value)
{
    for (size_t i = 0; i < N; i++) {
        if (std::strcmp(presets[i], value) == 0) {
            return static_cast<int32_t>(i) - 1;
        }
    }
    return kUnknownPreset;
}

// strtol stops at the first character that can't belong to the number. set_karaoke_list relies on
// this to read 3 from "3,5"; a text without digits gives 0.
int32_t number(const char* text)
{
    return static_cast<int32_t>(std::strtol(text, nullptr, 10));
}

// "3,5,-1" behind the parameter id. Empty places are skipped.
int set_karaoke_list(const char* handler, int32_t id, const char* value, dsp_param_msg_t* message)
{
    constexpr size_t kRoom = kDspPayloadBytes / sizeof(int32_t);
    // The words not named here are 0, and the whole array is copied at the end, so a short list is
    // followed by zeros in the payload.
    int32_t words[kRoom] = {id};
    size_t count = 1;
    // With ",3,,5" the start skips the first comma, 3 is stored, strcspn moves to the comma behind
    // it, and the step jumps over both commas to 5. A trailing comma therefore adds no value.
    for (const char* at = value + std::strspn(value, ","); *at != '\0'; at += std::strspn(at, ",")) {
        // Checked before storing: 200 bytes are 50 words and the id takes one, so a 50th value
        // refuses the list.
        if (count == kRoom) {
            LOG_BARE(kPhoneLogError, kDspLogTag, "%{public}s: more than %{public}zu values", handler, kRoom - 1);
            return -ENOSYS;
        }
        words[count++] = number(at);
        at += std::strcspn(at, ",");
    }
    if (count == 1) {
        LOG_BARE(kPhoneLogError, kDspLogTag, "%{public}s: parse failed!", handler);
        return -ENOSYS;
    }
    std::memcpy(message->payload, words, sizeof(words));
    return 0;
}

int fill_setting(const PlaySetting& setting, const char* value, dsp_param_msg_t* message)
{
    int32_t word = 0;
    switch (setting.form) {
        case Form::kSwitch:
            word = std::strcmp(value, "true") == 0;
            break;
        case Form::kNumber:
            word = number(value);
            break;
        case Form::kReverbPreset:
            word = preset_number(kReverbPresets, value);
            break;
        case Form::kEqPreset:
            word = preset_number(kEqPresets, value);
            break;
        case Form::kList:
            return set_karaoke_list(std::strcmp(setting.key, "EQ") == 0 ? "set_karaoke_eq" : "set_karaoke_reverb",
                                    setting.id, value, message);
        // set_parameter_to_playalgo sends files through set_mbdrc_cfg_file and doesn't come here
        // with them.
        case Form::kConfigFile:
            break;
    }
    set_dsp_parameter(message, setting.id, word);
    return 0;
}

int set_mbdrc_cfg_file(int32_t id, const char* value)
{
    mbdrc_config_t config;
    const int result = read_mbdrc_config(value, &config);
    // The file is read before the device is opened. A refused file returns its error and one
    // without values returns 0; neither sends anything.
    if (result != 0 || config.bytes == 0) {
        return result;
    }
    const int device = open_dsp_device("set_parameter_to_playalgo");
    if (device < 0) {
        return device;
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(config.values);
    // A full 4096 bytes make 32 pieces with the indexes 0 to 31. With the pause after each piece,
    // the caller is held for about 32 * 25 ms = 0.8 s.
    for (size_t sent = 0; sent < config.bytes; sent += kChunkBytes) {
        const size_t length = std::min(kChunkBytes, config.bytes - sent);
        const uint32_t head[3] = {static_cast<uint32_t>(id), static_cast<uint32_t>(sent / kChunkBytes),
                                  static_cast<uint32_t>(length)};
        // A new message for each piece, so that a shorter last one doesn't carry bytes of the
        // piece before. Head and piece take at most 12 + 128 = 140 of the 200 payload bytes.
        dsp_param_msg_t message = make_dsp_message(kDspGroupPlay, kModuleMbdrc);
        std::memcpy(message.payload, head, sizeof(head));
        std::memcpy(message.payload + sizeof(head), bytes + sent, length);
        send_dsp_message(device, &message);
        usleep(kChunkPauseUs);
    }
    close(device);
    return 0;
}

}  // namespace

extern "C" int set_parameter_to_playalgo(const char* name, const char* key, const char* value)
{
    if (name == nullptr || key == nullptr || value == nullptr) {
        LOG_DSP(kPhoneLogError, "input args wrong");
        return -ENOSYS;
    }
    LOG_DSP(kPhoneLogInfo, "set_parameter_to_playalgo name=%{public}s key=%{public}s value=%{public}s", name, key,
            value);
    const bool karaoke = std::strcmp(name, "KARAOKE") == 0;
    if (!karaoke && std::strcmp(name, "MBDRC") != 0) {
        LOG_DSP(kPhoneLogError, "unknowns pairs");
        return -ENOSYS;
    }
    const PlaySetting* setting = karaoke ? find_setting(kKaraokeSettings, key) : find_setting(kMbdrcSettings, key);
    if (setting != nullptr && setting->form == Form::kConfigFile) {
        return set_mbdrc_cfg_file(setting->id, value);
    }
    // An unknown key goes out as an empty message.
    dsp_param_msg_t message = make_dsp_message(kDspGroupPlay, 0);
    if (setting != nullptr) {
        message.uw_module_id = karaoke ? kModuleKaraoke : kModuleMbdrc;
        // Filled before the device is opened, so a refused list can return without closing
        // anything.
        const int result = fill_setting(*setting, value, &message);
        if (result != 0) {
            return result;
        }
    }
    const int device = open_dsp_device(__func__);
    if (device < 0) {
        return device;
    }
    send_dsp_message(device, &message);
    close(device);
    return 0;
}

#include "framework/dsp/dsp_channel.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "boundscheck/bounded.h"
#include "framework/base/malloc_ptr.h"

namespace {

constexpr const char* kDevice = "/dev/hifi_misc";
constexpr uint32_t kMessageId = 0xDD92;
constexpr unsigned long kSendRequest = 0xC00C4170;  // read-write, type 'A', number 0x70, 12 bytes

// What the request expects: where the message lies and how long it is.
struct MessagePlace {
    uint32_t address_low;
    uint32_t address_high;
    uint32_t bytes;
};
static_assert(sizeof(MessagePlace) == 12);

enum VoipPayload : uint32_t { kVoipScene = 1, kVoipDevices = 2, kVoipPlacement = 3 };

int send_voip_word(VoipPayload kind, int32_t word)
{
    const int32_t payload[2] = {static_cast<int32_t>(kind), word};
    return set_parameter_to_dsp_voip(payload, sizeof(payload));
}

}  // namespace

int open_dsp_device(const char* function)
{
    const int device = phone_open(kDevice, O_RDWR);
    if (device < 0) {
        const int error = errno;
        LOG_BARE(kPhoneLogError, kDspLogTag, "%{public}s: Can't open %{public}s!: fd = %{public}d reason:%{public}s",
                 function, kDevice, device, std::strerror(error));
        return -error;
    }
    return device;
}

void send_dsp_message(int device, dsp_param_msg_t* message)
{
    const auto address = reinterpret_cast<uintptr_t>(message);
    MessagePlace place = {static_cast<uint32_t>(address), static_cast<uint32_t>(uint64_t{address} >> 32),
                          sizeof(*message)};
    if (phone_ioctl(device, kSendRequest, &place) < 0) {
        const int error = errno;
        LOG_DSP(kPhoneLogError, "the DSP refused module %{public}u: %{public}s", message->uw_module_id,
                std::strerror(error));
    }
}

dsp_param_msg_t make_dsp_message(DspGroup group, uint32_t module)
{
    return {kMessageId, group, module, kDspPayloadBytes, {}};
}

void set_dsp_parameter(dsp_param_msg_t* message, int32_t id, int32_t value)
{
    const int32_t parameter[2] = {id, value};
    std::memcpy(message->payload, parameter, sizeof(parameter));
}

extern "C" {

int set_parameter_to_dsp(const char* path, const char* name, const char* key, const char* value)
{
    if (path == nullptr || name == nullptr || key == nullptr || value == nullptr) {
        return -ENOSYS;
    }
    LOG_BARE(kPhoneLogInfo, kDspLogTag, "%{public}s path:%{public}s, name:%{public}s, key:%{public}s, value:%{public}s",
             __func__, path, name, key, value);
    if (std::strcmp(path, "RECORD") == 0) {
        return 0;
    }
    if (std::strcmp(path, "PLAY") == 0) {
        return set_parameter_to_playalgo(name, key, value);
    }
    if (std::strcmp(path, "VOICE") == 0) {
        return set_parameter_to_voice_algo(name, key, value);
    }
    return -ENOSYS;
}

int set_parameter_to_record_algo(const char* name, const char* key, const char* value)
{
    if (name == nullptr || key == nullptr || value == nullptr) {
        LOG_DSP(kPhoneLogError, "input args wrong");
        return -ENOSYS;
    }
    return 0;
}

char* get_parameter_from_dsp(const char* path, const char* name, const char* key)
{
    if (path == nullptr || name == nullptr || key == nullptr) {
        LOG_BARE(kPhoneLogInfo, kDspLogTag,
                 "%{public}s input para null : path = %{public}s, name = %{public}s, key = %{public}s", __func__, path,
                 name, key);
        return nullptr;
    }
    static constexpr uint8_t kNever = 0;  // wind noise reduction isn't switched from here
    static const struct {
        const char* name;
        const uint8_t* enabled;
    } kAnswers[] = {
        {"LVM", &g_dsp_lvm_enable}, {"BWE", &g_dsp_bwe_enable}, {"DHF", &g_dsp_dhf_enable}, {"WNR", &kNever}};
    for (const auto& answer : kAnswers) {
        if (std::strcmp(name, answer.name) == 0 && std::strcmp(key, "Enable") == 0) {
            return strdup(*answer.enabled == 1 ? "true" : "false");
        }
    }
    return nullptr;
}

void dump_dsp_audio_algo(int type)
{
    if (type < 0) {
        LOG_DSP(kPhoneLogError, "input args wrong");
    }
}

int set_parameter_to_dsp_voip(const void* payload, size_t length)
{
    dsp_param_msg_t message = make_dsp_message(kDspGroupVoip, kDspModuleVoice);
    if (memcpy_s(message.payload, sizeof(message.payload), payload, length) != SEC_OK) {
        LOG_DSP(kPhoneLogError, "memcpy_s failed!");
        return -EINVAL;
    }
    const int device = phone_open(kDevice, O_RDWR);
    if (device < 0) {
        const int error = errno;
        LOG_DSP(kPhoneLogError, "Can't open %{public}s!: fd = %{public}d", kDevice, device);
        return -error;
    }
    send_dsp_message(device, &message);
    close(device);
    return 0;
}

int set_voip_scene_to_dsp(int scene)
{
    return send_voip_word(kVoipScene, scene);
}

int set_voip_algo_type_to_dsp(int placement)
{
    return send_voip_word(kVoipPlacement, placement);
}

int set_voip_ap_supported_devices_to_dsp(const void* devices, size_t length)
{
    constexpr uint32_t kHead[2] = {kVoipDevices, 0};
    const size_t bytes = sizeof(kHead) + length;
    const malloc_ptr<uint8_t> payload(static_cast<uint8_t*>(std::malloc(bytes)));
    if (payload == nullptr) {
        LOG_DSP(kPhoneLogError, "malloc failed");
        return -ENOMEM;
    }
    int result = memcpy_s(payload.get(), bytes, kHead, sizeof(kHead));
    if (result != SEC_OK) {
        LOG_DSP(kPhoneLogError, "memcpy_s for para error");
        return result;
    }
    result = memcpy_s(payload.get() + sizeof(kHead), length, devices, length);
    if (result != SEC_OK) {
        LOG_DSP(kPhoneLogError, "memcpy_s for devices error");
        return result;
    }
    return set_parameter_to_dsp_voip(payload.get(), bytes);
}

}  // extern "C"

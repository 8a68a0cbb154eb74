// set_device, and the way from an output device and a call scene to the id of a
// parameter set.
#include "framework/route/device_route.h"

#include <algorithm>

#include "framework/base/log.h"
#include "framework/handle.h"
#include "framework/settings/nv_store.h"
#include "framework/settings/shared_config.h"
#include "talkwell/module.h"

namespace {

constexpr const char* kTag = "talkwell";

// Input devices carry this bit in the list of supported devices.
constexpr uint32_t kInputDeviceBit = 0x80000000;

// The scene's variant of the default scene's base set `nvid`. The last of them, for
// hearing aids, has none in scene 1 and stands for itself.
constexpr int32_t base_set_in_scene(int32_t nvid, int32_t scene)
{
    const int32_t index = nvid - kNvGroups[0].first;
    return index < kNvGroups[scene].count ? kNvGroups[scene].first + index : nvid;
}

// What the voice-quality monitor calls a device.
uint32_t monitor_type(uint32_t device)
{
    switch (device) {
        case kDeviceHandsfree:
            return 1;
        case kDeviceBluetoothScoCar:
            return 2;
        case kDeviceHeadset:
            return 3;
        case kDeviceBluetoothSco:
        case kDeviceBluetoothScoHeadset:
            return 4;
        case kDeviceHeadphones:
            return 6;
        case kDeviceUsbHeadset:
        case kDeviceUsbHeadsetAlias:
            return 7;
        default:
            return 0;
    }
}

}  // namespace

extern "C" {

uint32_t g_device_mode;

int32_t voip_algo_set_device(void* vhandle, uint32_t, uint32_t out_device)
{
    const VoipLock lock;
    if (vhandle == nullptr) {
        LOG_INFO(kTag, "handle is nullptr");
        return 0;
    }
    auto* handle = static_cast<algo_handle_t*>(vhandle);
    const uint32_t old_device = handle->device;
    const uint32_t old_mask = handle->device_mask;
    if (voip_algo_is_device_supported(out_device)) {
        handle->device = out_device;
    } else {
        LOG_INFO(kTag, "device: 0x%{public}x processed according to SCO device", out_device);
        handle->device = kDeviceBluetoothSco;
    }
    handle->device_mask = 0;

    const uintptr_t new_type = monitor_type(handle->device);
    voice_quality_set_device_count(reinterpret_cast<void*>(new_type), get_dev_type_for_dfx());
    g_device_mode = handle->device;

    if (handle->device == old_device && old_mask == 0 && handle->state >= kStateReady) {
        LOG_DEBUG(kTag,
                  "set the same device: 0x%{public}x-0x%{public}x. "
                  "            And handle state(%{public}d) is SET_PARAM or later",
                  old_device, old_mask, handle->state);
        return 0;
    }
    if (handle->state <= kStateCreated) {
        LOG_ERROR(kTag, "state(%{public}d) is not CONFIGED when try to update nv parameters", handle->state);
        return 0;
    }
    LOG_DEBUG(kTag, "device: 0x%{public}x, device_mask: 0x%{public}x", handle->device, handle->device_mask);
    // A hand that was found with the old device, or on this one earlier, may be gone. A dead microphone stays dead.
    handle->frame_stats.micBlocked = handle->frame_stats.micDisabled = 0;
    handle->frame_stats.mcStatus[1] = 0;  // whether the far end talks, which the handset's chain never writes
    std::ranges::copy(handle->mic_check.main_mic_disabled, handle->mic_check.mic_err_nv);
    update_nv_params(handle, true, true);
    return 0;
}

int32_t get_nvid_by_scene(int32_t nvid, int32_t scene_cur, int32_t scene_new)
{
    const auto known = [](int32_t scene) { return scene >= 0 && scene < kVoipSceneCount; };
    if (!known(scene_new) || !known(scene_cur)) {
        LOG_ERROR(kTag, "invalid scene cur/new: %{public}d/%{public}d, when get a nvid", scene_cur, scene_new);
        return nvid;
    }
    if (scene_cur == scene_new) {
        return nvid;
    }
    for (int32_t base = kNvGroups[0].first; base < kNvGroups[0].first_48k; ++base) {
        if (base_set_in_scene(base, scene_cur) == nvid) {
            const int32_t found = base_set_in_scene(base, scene_new);
            LOG_DEBUG(kTag, "map NVID from %{public}d to %{public}d", nvid, found);
            return found;
        }
    }
    LOG_ERROR(kTag, "invalid voip nvid %{public}d, id_cur: %{public}d, id_new: %{public}d, when get nvid for scene!\n",
              nvid, scene_cur, scene_new);
    return nvid;
}

bool voip_algo_is_device_supported(uint32_t device)
{
    uint32_t count = 0;
    const uint32_t* devices = get_ap_algo_supported_devices(&count);
    if (device == 0 || devices == nullptr) {
        LOG_INFO(kTag, "device(0x%{public}x) is none or supported_devices is null", device);
        return false;
    }
    const uint32_t as_input = device | kInputDeviceBit;
    for (uint32_t i = 0; i < count; ++i) {
        if (devices[i] == device || (devices[i] & as_input) == as_input) {
            return true;
        }
    }
    return false;
}

VqeAlgoContext* get_algo_instance_for_dfx()
{
    auto* handle = static_cast<algo_handle_t*>(get_voip_handle());
    handle = handle != nullptr ? handle : g_handle1;
    return handle != nullptr ? &handle->ctx : nullptr;
}

VqeFrameStats* get_algo_info_for_dfx()
{
    auto* handle = static_cast<algo_handle_t*>(get_voip_handle());
    handle = handle != nullptr ? handle : g_handle1;
    return handle != nullptr ? &handle->frame_stats : nullptr;
}

uint32_t get_dev_type_for_dfx()
{
    return monitor_type(g_device_mode);
}

}  // extern "C"

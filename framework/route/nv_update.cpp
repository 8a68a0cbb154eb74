// Puts a parameter set into force: choose it, copy it, size everything on a
// frame's way from it, and hand it to the algorithms.
#include <cerrno>
#include <cstring>

#include "boundscheck/bounded.h"
#include "framework/base/log.h"
#include "framework/handle.h"
#include "framework/route/device_route.h"
#include "framework/settings/nv_store.h"
#include "framework/settings/shared_config.h"
#include "talkwell/module.h"

namespace {

constexpr const char* kTag = "talkwell";
constexpr const char* kUpdate = "update_nv_params_by_nvid";  // in whose name its steps log

constexpr int32_t kNoSet = -1;

constexpr uint32_t kMaxFrameMs = 40;

// By stream type.
constexpr uint16_t kMaxChannels[kStreamTypes] = {6, 4, 2, 1, 2};
constexpr uint16_t kMinChannels[kStreamTypes] = {1, 0, 1, 1, 1};

// ---- Which set ---------------------------------------------------------------

int32_t base_nvid(uint32_t device)
{
    switch (device) {
        case kDeviceHandset:
            return kNvidHandset;
        case kDeviceHandsfree:
            return kNvidHandsfree;
        case kDeviceHandset | kDeviceHandsfree:
            return kNvidHandsetAndHandsfree;
        case kDeviceHeadset:
            return kNvidHeadset;
        case kDeviceHeadphones:
            return kNvidHeadphones;
        case kDeviceBluetoothSco:
        case kDeviceBluetoothScoHeadset:
            return kNvidBluetooth;
        case kDeviceBluetoothScoCar:
            return kNvidBluetoothCar;
        case kDeviceUsbHeadset:
        case kDeviceUsbHeadsetAlias:
            return kNvidUsbHeadset;
        default:
            return kNoSet;
    }
}

int32_t get_nvid_by_device(const algo_handle_t& handle)
{
    const int32_t base = base_nvid(handle.device);
    if (base == kNoSet) {
        return kNoSet;
    }
    if ((base == kNvidBluetooth || base == kNvidBluetoothCar) && handle.resident->bt_nrec != 0) {
        LOG_DEBUG(kTag, "BT device(0x%{public}x) with NREC", handle.device);
        return kNvidBluetoothNrec;
    }
    if (base == kNvidHandset && handle.resident->hac != 0) {
        LOG_DEBUG(kTag, "HAC enabled");
        return kNvidHearingAid;
    }
    const int32_t nvid = mc_try_get_mic_err_nvid(&handle, base);
    LOG_DEBUG(kTag, "nvid: %{public}d", nvid);
    return nvid;
}

int32_t get_nvid(const algo_handle_t& handle)
{
    int32_t nvid = get_nvid_by_scene(get_nvid_by_device(handle), 0, handle.resident->scene);
    LOG_DEBUG(kTag, "before by rate, nvid: %{public}d", nvid);
    if (handle.algo_config.rate > 16000) {
        const uint8_t music[2] = {handle.frame_stats.ulMusic, handle.frame_stats.dlMusic};
        nvid = get_voip_48k_nvid(music, nvid);
    }
    return nvid;
}

// ---- Reading it ----------------------------------------------------------------

struct NvSet {
    const uint16_t* values;
    size_t bytes;
    int32_t nvid;
};

NvSet find_set(int32_t nvid)
{
    size_t bytes = 0;
    const uint16_t* values = get_voip_nv_parameters(static_cast<uint32_t>(nvid), &bytes);
    return {values, bytes, nvid};
}

// The call scene to whose sets this one belongs.
int32_t scene_of_set(int32_t nvid)
{
    for (int32_t scene = 1; scene < kVoipSceneCount; ++scene) {
        if (nvid >= kNvGroups[scene].first && nvid < kNvGroups[scene].end()) {
            return scene;
        }
    }
    return 0;
}

// A set of another call scene is missing: the default scene's may serve.
NvSet get_voip_nv_params_retry(int32_t nvid)
{
    const int32_t scene = scene_of_set(nvid);
    if (scene == 0) {
        return find_set(nvid);
    }
    const int32_t default_nvid = get_nvid_by_scene(nvid, scene, 0);
    LOG_WARN(kTag, "get nv for non-default scene nvid(%{public}d) failed. Try the default scene nvid(%{public}d)", nvid,
             default_nvid);
    return find_set(default_nvid);
}

// A set for music is missing: the one for voice may serve.
NvSet get_default_scene_nv(int32_t nvid)
{
    NvSet set = get_voip_nv_params_retry(nvid);
    if (set.values != nullptr || set.nvid < kNvGroups[0].first_music() || set.nvid >= kNvGroups[0].end()) {
        return set;
    }
    const int32_t voice_nvid = to_non_md_nvid(set.nvid);
    LOG_WARN(kTag, "get nv for md nvid(%{public}d) failed. Try the non-md nvid(%{public}d)", set.nvid, voice_nvid);
    set = find_set(voice_nvid);
    if (set.values == nullptr) {
        LOG_ERROR(kTag, "Try the non-md nvid(%{public}d) failed, too", voice_nvid);
    }
    return set;
}

// `nvid` becomes the id of the set that was found.
int32_t read_nv_param(algo_handle_t& handle, int32_t& nvid)
{
    NvSet set = find_set(nvid);
    if (set.values == nullptr) {
        set = get_default_scene_nv(nvid);
    }
    if (set.values == nullptr) {
        LOG_ERROR(kTag, "get nv parameters error for nvid: %{public}d", nvid);
        return -EINVAL;
    }
    nvid = set.nvid;
    if (memcpy_s(handle.nv_params, handle.nv_bytes, set.values, set.bytes) != 0) {
        LOG_ERROR(kTag, "memcpy_s error");
        return -EINVAL;
    }
    // A short set must not end in what the last one left behind.
    std::memset(static_cast<uint8_t*>(handle.nv_params) + set.bytes, 0, handle.nv_bytes - set.bytes);
    LOG_DEBUG(kTag, "nv_params: nvid: %{public}d", nvid);
    handle.state = kStateNvRead;
    return 0;
}

// ---- Sizing everything from it ---------------------------------------------------

int32_t check_sys_config_channel(const VqeSysConfig& config)
{
    for (size_t type = 0; type < kStreamTypes; ++type) {
        const uint16_t channels = config.channels[type];
        if (channels > kMaxChannels[type]) {
            LOG_ERROR(kTag, "channels[%{public}zu](%{public}u) > max_channels[%{public}zu](%{public}u)", type, channels,
                      type, kMaxChannels[type]);
            return -EINVAL;
        }
        if (channels < kMinChannels[type]) {
            LOG_ERROR(kTag, "channels[%{public}zu](%{public}u) < min_channels[%{public}zu]({public}%u)", type, channels,
                      type, kMinChannels[type]);
            return -EINVAL;
        }
    }
    return 0;
}

int32_t check_algo_sys_config(algo_config_t& algo_config, const VqeSysConfig& config)
{
    // The rate outlives this set, and the next chain would size its frames for another.
    if (config.rate != 16000 && config.rate != 48000) {
        LOG_ERROR(kTag, "invalid rate: %{public}u", config.rate);
        return -EINVAL;
    }
    if (config.rate != algo_config.rate) {
        LOG_ERROR(kTag,
                  "rate(%{public}u) in nv param != algo_config->rate(%{public}u), "
                  "            algo go to use rate: %{public}u",
                  config.rate, algo_config.rate, config.rate);
        algo_config.rate = config.rate;
    }
    if (config.msPerFrame < 1 || config.msPerFrame > kMaxFrameMs) {
        LOG_ERROR(kTag, "invalid msPerFrame: %{public}u", config.msPerFrame);
        return -EINVAL;
    }
    return check_sys_config_channel(config);
}

void set_misc_length(algo_handle_t& handle)
{
    const bool uplink = handle.pcm_config[kUplinkIn].rate != 0;
    const bool downlink = handle.pcm_config[kDownlinkIn].rate != 0;
    if (!uplink && !downlink) {
        LOG_ERROR(kTag, "uplink and downlink are not initialized yet");
        return;
    }
    set_pcm_bpf(&handle, true);
    set_pcm_bpf(&handle, false);
    const int first = uplink ? kUplinkIn : kDownlinkIn;
    const int end = downlink ? kStreamTypes : kDownlinkIn;
    for (int type = first; type < end; ++type) {
        handle.stream_byte_lap[type] = get_byte_lap_by_pcm_config(&handle, &handle.pcm_config[type]);
    }
}

// The adaptor keeps what it holds, but works with the new frame from here on.
int32_t refit_adaptor(algo_handle_t& handle, uint32_t direction)
{
    handle.last_frames[direction] = 0;
    algo_adaptor_t* adaptor = handle.adaptor[direction];
    if (adaptor == nullptr || handle.pcm_config[stream_range(direction == kUplink).first].rate == 0) {
        return 0;
    }
    const algo_adaptor_config_t config = adaptor_config(&handle, direction);
    if (adaptor->in.once_rbytes == config.in_once_rbytes && adaptor->out.once_wbytes == config.out_once_wbytes &&
        adaptor->ref.once_rbytes == config.ref_once_rbytes && adaptor->in.bytes_per_sec == config.bytes_per_sec[0]) {
        return 0;
    }
    if (algo_adaptor_set_config(adaptor, &config) < 0) {
        return -EINVAL;
    }
    if (adaptor->in.once_wbytes == 0) {
        return 0;  // no caller yet; the next one sizes it
    }
    const byte_buffer_t ref = {adaptor->in.once_wbytes, nullptr};
    const int32_t ret = algo_adaptor_resize(adaptor, nullptr, direction == kUplink ? &ref : nullptr);
    return ret < 0 ? ret : 0;
}

int32_t try_create_resampler_both(algo_handle_t& handle)
{
    int32_t ret = try_create_resampler(&handle, kUplink);
    if (ret < 0) {
        LOG_ERROR(kTag, "try_create_resampler for uplink error(%{public}d)", ret);
        return ret;
    }
    ret = try_create_resampler(&handle, kDownlink);
    if (ret < 0) {
        LOG_ERROR(kTag, "try_create_resampler for downlink error(%{public}d)", ret);
        return ret;
    }
    return 0;
}

size_t algo_data_bytes(const algo_config_t& config)
{
    size_t channels = 0;
    for (const uint16_t count : config.channels) {
        channels += count;
    }
    return config.frame_lap * channels * sizeof(int16_t);
}

// One buffer holds all channel blocks, group by group, so that each group is a planar array:
//
//     microphones | uplink outputs | references | downlink input | downlink outputs
int32_t fill_algo_buffer(algo_handle_t& handle)
{
    const algo_config_t& config = handle.algo_config;
    const size_t need = algo_data_bytes(config);
    if (handle.algo_buf_head == nullptr || need > handle.algo_buf_bytes) {
        LOG_ERROR(kTag, "algo_buf_head is null or need bytes(%{public}zu) > algo_buf_bytes(%{public}zu)", need,
                  handle.algo_buf_bytes);
        return -EINVAL;
    }
    auto* block = static_cast<int16_t*>(handle.algo_buf_head);
    const auto cut = [&](int16_t** slots, uint16_t count) {
        for (uint16_t i = 0; i < count; ++i, block += config.frame_lap) {
            slots[i] = block;
        }
    };
    VqeIoChannels& uplink = handle.io_channels[kUplink];
    VqeIoChannels& downlink = handle.io_channels[kDownlink];
    uplink = {};
    downlink = {};
    cut(uplink.slots + config.channels[kEchoRef], config.channels[kUplinkIn]);
    cut(uplink.slots + kVqeOutputSlot, config.channels[kUplinkOut]);
    cut(uplink.slots, config.channels[kEchoRef]);
    cut(downlink.slots, config.channels[kDownlinkIn]);
    cut(downlink.slots + kVqeOutputSlot, config.channels[kDownlinkOut]);
    return 0;
}

int32_t update_config_by_nv(algo_handle_t& handle)
{
    VqeSysConfig config = {};
    int32_t ret = AudioVqeVoiceGetSysConfig(static_cast<const VqeVoiceParams*>(handle.nv_params), &config, &handle.ctx);
    if (ret != 0) {
        LOG_ERROR(kTag, "AudioVqeVoiceGetSysConfig error(%{public}d)", ret);
        return ret < 0 ? ret : -EINVAL;
    }

    handle.geometry_valid = false;
    algo_config_t& algo_config = handle.algo_config;
    ret = check_algo_sys_config(algo_config, config);
    if (ret != 0) {
        return ret;
    }
    handle.sys_config = config;
    open_cta_dump_files(&handle, &config);
    std::memcpy(algo_config.channels, config.channels, sizeof algo_config.channels);
    algo_config.time_lap = config.msPerFrame;
    algo_config.frame_lap = get_frame_lap_by_rate(&handle, algo_config.rate);
    for (int type = 0; type < kStreamTypes; ++type) {
        handle.algo_byte_lap[type] =
            get_byte_lap(&handle, algo_config.rate, sizeof(int16_t), algo_config.channels[type]);
    }
    set_misc_length(handle);
    for (size_t type = 0; type < kStreamTypes; ++type) {
        LOG_DEBUG(kTag, "algo channels[%{public}zu]: %{public}u", type, algo_config.channels[type]);
    }
    LOG_INFO(kTag, "algo sample rate: %{public}u, frame_lap: %{public}zu, time_lap: %{public}zu", algo_config.rate,
             algo_config.frame_lap, algo_config.time_lap);
    rms_init(&handle);

    for (const uint32_t direction : {kUplink, kDownlink}) {
        ret = refit_adaptor(handle, direction);
        if (ret != 0) {
            return ret;
        }
    }
    ret = try_create_resampler_both(handle);
    if (ret != 0) {
        return ret;
    }
    ret = try_alloc_buffer(&handle.algo_buf_head, &handle.algo_buf_bytes, algo_data_bytes(algo_config), "algo data");
    if (ret < 0) {
        LOG_ERROR(kTag, "try_alloc_algo_buffer error(%{public}d)", ret);
        return ret;
    }
    ret = fill_algo_buffer(handle);
    handle.geometry_valid = ret == 0;
    return ret;
}

// ---- Handing it to the algorithms --------------------------------------------------

// The algorithms keep the frame of their last Init; new parameters alone don't change it.
bool needs_init(const algo_handle_t& handle)
{
    const VqeSysConfig& now = handle.sys_config;
    const VqeSysConfig& then = handle.init_config;
    return !handle.algo_initialised || handle.init_fixed_path != handle.ctx.fixedPath || now.rate != then.rate ||
           now.msPerFrame != then.msPerFrame || std::memcmp(now.channels, then.channels, sizeof now.channels) != 0;
}

int32_t init_algorithms(algo_handle_t& handle)
{
    LOG_LINE(kPhoneLogDebug, kTag, kUpdate, "AudioVqeVoiceInit");
    const auto init = handle.is_uplink ? AudioVqeVoiceUpInitUp : AudioVqeVoiceDownInitDown;
    const int32_t ret =
        init(handle.algo_mem, static_cast<uint32_t>(handle.mem_size.chanSize),
             static_cast<const VqeVoiceParams*>(handle.nv_params), static_cast<int16_t*>(handle.scratch),
             static_cast<uint32_t>(handle.mem_size.scratchSize), &handle.bin_params, &handle.ctx);
    handle.algo_initialised = ret == 0;
    handle.init_config = handle.sys_config;
    handle.init_fixed_path = handle.ctx.fixedPath;
    if (ret != 0) {
        LOG_LINE(kPhoneLogError, kTag, kUpdate, "AudioVqeVoiceInit error: %{public}d", ret);
    }
    return ret;
}

int32_t set_algorithm_params(algo_handle_t& handle)
{
    const auto set_param = handle.is_uplink ? AudioVqeVoiceUpSetUpParam : AudioVqeVoiceDownSetDownParam;
    const int32_t ret = set_param(handle.algo_mem, static_cast<const VqeVoiceParams*>(handle.nv_params),
                                  &handle.bin_params, &handle.ctx);
    if (ret != 0) {
        LOG_LINE(kPhoneLogError, kTag, kUpdate, "AudioVqeVoiceSetParam error: %{public}d", ret);
    }
    return ret;
}

int32_t hand_over(algo_handle_t& handle, bool reinit, int32_t nvid)
{
    if (handle.algo_config.rate == 48000) {
        LOG_LINE(kPhoneLogInfo, kTag, kUpdate, "md mode: %{public}d", handle.resident->md_mode);
        // In a set of the fixed-point chain the same bytes belong to the limiter.
        if (handle.ctx.fixedPath == 0) {
            AudioVqeVoiceSetSysConfig(static_cast<VqeVoiceParams*>(handle.nv_params),
                                      static_cast<uint32_t>(handle.resident->md_mode));
        }
    }
    int32_t ret = reinit || needs_init(handle) ? init_algorithms(handle) : 0;
    if (ret == 0) {
        ret = set_algorithm_params(handle);
    }
    if (ret != 0) {
        handle.nvid = -1;
        return ret < 0 ? ret : -EINVAL;  // the fixed-point chain's own codes are positive
    }
    handle.nvid = nvid;
    handle.state = kStateReady;
    return 0;
}

int32_t update_nv_params_by_nvid(algo_handle_t& handle, int32_t nvid, bool reinit)
{
    if (handle.state <= kStateCreated) {
        LOG_ERROR(kTag, "state(%{public}d) is not CONFIGED when try to update nv parameters", handle.state);
        return -EINVAL;
    }
    handle.ctx.fixedPath = handle.device == kDeviceHandset ? 1 : 0;
    handle.ctx.algoRate = handle.algo_config.rate;

    int32_t ret = read_nv_param(handle, nvid);
    if (ret != 0) {
        LOG_ERROR(kTag, "Read nv param for nvid(%{public}d) error", nvid);
        return ret;
    }
    ret = update_config_by_nv(handle);
    if (ret != 0) {
        return ret;
    }
    ret = hand_over(handle, reinit, nvid);
    if (ret != 0) {
        return ret;
    }
    LOG_INFO(kTag, "SUCCESS. devices: 0x%{public}x, scene: %{public}d, nvid: %{public}d", handle.device,
             handle.resident->scene, nvid);
    tuner_info_store(&handle, 0, 0);
    return 0;
}

}  // namespace

extern "C" int32_t update_nv_params(algo_handle_t* handle, bool reinit, bool force)
{
    const bool bluetooth = handle->device == kDeviceBluetoothSco || handle->device == kDeviceBluetoothScoHeadset;
    for (bypass_t& bypass : handle->bypass) {
        if (bluetooth && handle->resident->bt_nrec != 0) {
            bypass.gain_db = 0;
        }
        bypass.bits &= ~static_cast<uint32_t>(kBypassError);
    }

    const int32_t nvid = get_nvid(*handle);
    int32_t ret = 0;
    if (nvid == kNoSet) {
        LOG_ERROR(kTag,
                  "get an invalid nvid by device: 0x%{public}x, device_mask: 0x%{public}x, "
                  "            scene: %{public}u, nrec: %{public}d, hac: %{public}d",
                  handle->device, handle->device_mask, handle->resident->scene, handle->resident->bt_nrec,
                  handle->resident->hac);
        ret = -EINVAL;
    } else if (!force && nvid == handle->nvid && handle->state >= kStateReady && handle->geometry_valid) {
        LOG_DEBUG(kTag, "the same nvid: %{public}d", nvid);
        return 0;
    } else {
        ret = update_nv_params_by_nvid(*handle, nvid, reinit);
        if (ret == 0) {
            return 0;
        }
        tuner_info_store(handle, ret, ret);
        LOG_ERROR(kTag, "update_nv_params_by_nvid error(%{public}d)", ret);
    }
    LOG_INFO(kTag, "err_bypass true");
    for (bypass_t& bypass : handle->bypass) {
        bypass.bits |= kBypassError;
    }
    return ret;
}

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

// Means "this device has no set" as a result and "nothing is in force" in handle.nvid. As a
// negative number it must not be used as an index into unusable_nvids.
constexpr int32_t kNoSet = -1;

constexpr uint32_t kMaxFrameMs = 40;
// From an Init to the algorithms' verdict on a covered microphone, for which they need 2.5 s of speech, and on music.
constexpr size_t kJudgementMs = 4000;

// By stream type.
constexpr uint16_t kMaxChannels[kStreamTypes] = {6, 4, 2, 1, 2};
// The second stream type may have no channels at all, while the other four need at least one. A
// count outside either table makes the whole set unusable.
constexpr uint16_t kMinChannels[kStreamTypes] = {1, 0, 1, 1, 1};

// ---- Which set ---------------------------------------------------------------

// What asks for a special set beside the output device. Where a phone can't use the set for all that holds, the call
// does without some of it; the higher a bit, the longer its cause is heeded.
enum SpecialCause : uint32_t {
    kForMusic = 1u << 0,
    kForScene = 1u << 1,
    kForCondition = 1u << 2,  // a faulty microphone, a hearing aid, a headset that leaves the echo to the phone
    // Comes to 7, the three bits together. find_usable_set counts up to this value, so a new cause
    // needs both its own bit and a wider shift here.
    kEveryCause = (1u << 3) - 1,
};

// Compares the whole device value, not single bits. Handset and handsfree together have a set of
// their own; a value that isn't listed, other combinations included, ends in kNoSet.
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

// The conditions are asked in a fixed order and the first that holds decides. A Bluetooth or
// hearing aid set is therefore returned before the microphones are looked at. With kForCondition
// ignored, the device's plain set comes back at once.
int32_t get_nvid_by_device(const algo_handle_t& handle, uint32_t ignored)
{
    const int32_t base = base_nvid(handle.device);
    if (base == kNoSet || (ignored & kForCondition) != 0) {
        return base;
    }
    // The flag is inverted against the command that sets it: set_voip_bt_nrec_to_ap stores 1 for
    // "off". Nonzero thus means that the headset leaves the echo to the phone.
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

// The set for the call as it is, but for the `ignored` causes. Without any of them it is the device's own.
int32_t get_nvid(const algo_handle_t& handle, uint32_t ignored)
{
    const int32_t scene = (ignored & kForScene) != 0 ? 0 : handle.resident->scene;
    int32_t nvid = get_nvid_by_scene(get_nvid_by_device(handle, ignored), 0, scene);
    LOG_DEBUG(kTag, "before by rate, nvid: %{public}d", nvid);
    // The music variants are asked for only above 16000 Hz. Ignoring music passes zeros for both
    // directions instead of last_music, so the lookup itself still runs.
    if (handle.algo_config.rate > 16000) {
        constexpr uint8_t kNoMusic[kDirections] = {};
        nvid = get_voip_48k_nvid((ignored & kForMusic) != 0 ? kNoMusic : handle.last_music, nvid);
    }
    return nvid;
}

// Ids below the end of the first group count as the default scene. This serves only to choose the
// wording in log_missing_set.
bool is_default_scene(int32_t nvid)
{
    return nvid < kNvGroups[0].end();
}

void log_missing_set(int32_t missing, int32_t substitute)
{
    if (!is_default_scene(missing) && is_default_scene(substitute)) {
        LOG_LINE(kPhoneLogWarn, kTag, "get_voip_nv_params_retry",
                 "get nv for non-default scene nvid(%{public}d) failed. Try the default scene nvid(%{public}d)",
                 missing, substitute);
    } else if (to_non_md_nvid(missing) == substitute) {
        LOG_LINE(kPhoneLogWarn, kTag, "get_default_scene_nv",
                 "get nv for md nvid(%{public}d) failed. Try the non-md nvid(%{public}d)", missing, substitute);
    } else {
        LOG_WARN(kTag, "get nv for nvid(%{public}d) failed. Try nvid(%{public}d)", missing, substitute);
    }
}

// The wanted set or, where the phone lacks it or the algorithms refused it, the nearest one that may do.
int32_t find_usable_set(algo_handle_t& handle, int32_t wanted)
{
    int32_t missing = kNoSet;
    // Counting up drops the causes in the order of their bits: 1 gives up music, 2 the scene, 3
    // both, 4 the condition, and 7 leaves the device's own set. With a scene and music in force,
    // the set for the scene alone is thus tried before the one for music alone.
    for (uint32_t ignored = 0; ignored <= kEveryCause; ++ignored) {
        const int32_t nvid = ignored == 0 ? wanted : get_nvid(handle, ignored);
        // Several masks often lead to the same id, and the mark keeps it from being tried twice.
        // The index must not be negative, which is why update_nv_params turns kNoSet away
        // beforehand.
        if (handle.unusable_nvids[static_cast<size_t>(nvid)]) {
            continue;
        }
        if (missing != kNoSet) {
            log_missing_set(missing, nvid);
        }
        // Only the presence of the set matters here, so no size is asked for. read_nv_param
        // fetches it again for the copy.
        if (get_voip_nv_parameters(static_cast<uint32_t>(nvid), nullptr) != nullptr) {
            return nvid;
        }
        // Here `missing` still names the set before this one. The message is for the case that
        // this set was the non-md replacement and is lacking as well, so the assignment below has
        // to come after it.
        if (missing != kNoSet && to_non_md_nvid(missing) == nvid) {
            LOG_LINE(kPhoneLogError, kTag, "get_default_scene_nv", "Try the non-md nvid(%{public}d) failed, too", nvid);
        }
        handle.unusable_nvids.set(static_cast<size_t>(nvid));
        missing = nvid;
    }
    return kNoSet;
}

// ---- Reading it ----------------------------------------------------------------

int32_t read_nv_param(algo_handle_t& handle, int32_t nvid)
{
    size_t bytes = 0;
    const uint16_t* values = get_voip_nv_parameters(static_cast<uint32_t>(nvid), &bytes);
    // A set larger than the handle's buffer is refused here. Past this check `bytes` is at most
    // nv_bytes, so the subtraction for the zero fill can't wrap around.
    if (memcpy_s(handle.nv_params, handle.nv_bytes, values, bytes) != 0) {
        LOG_ERROR(kTag, "memcpy_s error");
        return -EINVAL;
    }
    // A short set must not end in what the last one left behind.
    std::memset(static_cast<uint8_t*>(handle.nv_params) + bytes, 0, handle.nv_bytes - bytes);
    // fixedPath belongs to the set being read, so use_set must have assigned it before this call.
    if (handle.ctx.fixedPath == 0) {
        drop_stages_without_weights(static_cast<VqeVoiceParams*>(handle.nv_params), &handle.bin_params,
                                    handle.is_uplink != 0);
    }
    LOG_DEBUG(kTag, "nv_params: nvid: %{public}d", nvid);
    // Replaces kStateReady until hand_over sets it again, so a failure in between isn't taken for
    // a set in force. It also ends kStateConfigured, whereby the next update can keep the marks of
    // refused sets.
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

// More than a check: a valid rate in the set replaces the one in algo_config, even if the frame
// length or channels are refused afterwards. give_up_set puts the earlier rate back from
// ctx.algoRate.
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
    // The lower bound matters beyond this function: the value becomes time_lap, by which
    // init_algorithms divides.
    if (config.msPerFrame < 1 || config.msPerFrame > kMaxFrameMs) {
        LOG_ERROR(kTag, "invalid msPerFrame: %{public}u", config.msPerFrame);
        return -EINVAL;
    }
    return check_sys_config_channel(config);
}

void set_misc_length(algo_handle_t& handle)
{
    // A rate of 0 marks a direction whose PCM format hasn't been set yet. With neither direction
    // set, the function leaves the stream sizes as they are and the update goes on.
    const bool uplink = handle.pcm_config[kUplinkIn].rate != 0;
    const bool downlink = handle.pcm_config[kDownlinkIn].rate != 0;
    if (!uplink && !downlink) {
        LOG_ERROR(kTag, "uplink and downlink are not initialized yet");
        return;
    }
    set_pcm_bpf(&handle, true);
    set_pcm_bpf(&handle, false);
    // The stream types lie in one row, the uplink's before the downlink's. With only a downlink
    // the loop starts at kDownlinkIn, with only an uplink it stops just before it, and with both
    // it covers the row.
    const int first = uplink ? kUplinkIn : kDownlinkIn;
    const int end = downlink ? kStreamTypes : kDownlinkIn;
    for (int type = first; type < end; ++type) {
        handle.stream_byte_lap[type] = get_byte_lap_by_pcm_config(&handle, &handle.pcm_config[type]);
    }
}

// The adaptor keeps what it holds, but works with the new frame from here on.
int32_t refit_adaptor(algo_handle_t& handle, uint32_t direction)
{
    // Happens even without an adaptor, because the frame may have changed for this direction
    // either way.
    handle.last_frames[direction] = 0;
    algo_adaptor_t* adaptor = handle.adaptor[direction];
    if (adaptor == nullptr || handle.pcm_config[stream_range(direction == kUplink).first].rate == 0) {
        return 0;
    }
    const algo_adaptor_config_t config = adaptor_config(&handle, direction);
    // An adaptor whose three frame sizes and byte rate already fit is left alone, so a new set of
    // the same geometry doesn't disturb it.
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
    // Carries a size but no data, since the resize is for room and not for a frame. The uplink
    // alone passes it. The new configuration has to be set before, so that the resize reckons with
    // the new frame.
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

// The size covers the channels of both directions. With a frame_lap of 320 and channel counts of
// 2, 1, 1, 1 and 1 it is 320 * 6 * 2 = 3840 bytes.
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
    // `block` moves on across the calls, so their order alone fixes the layout of the buffer. The
    // slots that a group goes to are independent of that order.
    const auto cut = [&](int16_t** slots, uint16_t count) {
        for (uint16_t i = 0; i < count; ++i, block += config.frame_lap) {
            slots[i] = block;
        }
    };
    VqeIoChannels& uplink = handle.io_channels[kUplink];
    VqeIoChannels& downlink = handle.io_channels[kDownlink];
    // Clears what the last set left. Otherwise slots beyond a smaller channel count would keep
    // pointing to blocks that now belong to others, or to a buffer that has moved.
    uplink = {};
    downlink = {};
    // The algorithms find the references in the first slots and the microphones after them,
    // although the microphones come first in the buffer. With frame_lap 320, two microphones, one
    // output and one reference, the microphones start at samples 0 and 320 in slots 1 and 2, the
    // output at 640, and the reference at 960 in slot 0.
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
        // Positive codes become -EINVAL, because the callers return negative numbers as errors.
        return ret < 0 ? ret : -EINVAL;
    }

    // Stays false until the last step below has succeeded. A return in between leaves sizes of two
    // sets mixed, and the flag keeps the next update from taking the "same nvid" shortcut.
    handle.geometry_valid = false;
    algo_config_t& algo_config = handle.algo_config;
    // Comes before sys_config is overwritten, so a refused geometry doesn't get recorded as the
    // handle's own.
    ret = check_algo_sys_config(algo_config, config);
    if (ret != 0) {
        return ret;
    }
    handle.sys_config = config;
    open_cta_dump_files(&handle, &config);
    std::memcpy(algo_config.channels, config.channels, sizeof algo_config.channels);
    // The frame length reaches get_frame_lap_by_rate only through the handle, so it has to be
    // stored first. The byte sizes below and the adaptors build on these values in turn.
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
    // The buffer may move here, so the slots have to be cut after this call and not before.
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
    // Without a successful Init the stored copy proves nothing, hence the first test. After that,
    // a different chain, rate, frame length or channel count asks for a new Init, even where the
    // caller wanted only new parameters.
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
    // A failed Init leaves this false, which makes needs_init ask for another one whatever the
    // stored geometry says.
    handle.algo_initialised = ret == 0;
    handle.init_config = handle.sys_config;
    handle.init_fixed_path = handle.ctx.fixedPath;
    // Turns the time into frames of this set: 4000 / 20 = 200 frames at 20 ms, 400 at 10 ms. Both
    // counters start over with each Init.
    handle.mic_check.unjudged_frames = handle.unjudged_music_frames =
        static_cast<uint32_t>(kJudgementMs / handle.algo_config.time_lap);
    if (ret != 0) {
        LOG_LINE(kPhoneLogError, kTag, kUpdate, "AudioVqeVoiceInit error: %{public}d", ret);
    }
    return ret;
}

// The last Init was for a set that uses fewer of the same inputs.
bool needs_more_channels(int32_t refusal)
{
    return refusal == kVqeBadMicsUsed || refusal == kVqeBadRefsUsed || refusal == kVqeBadAecChannels;
}

// Parameters are handed over after an Init as well, not instead of it. If the Init is refused, its
// code is returned and the parameters aren't tried.
int32_t start_algorithms(algo_handle_t& handle, bool init)
{
    const int32_t refused = init ? init_algorithms(handle) : 0;
    if (refused != 0) {
        return refused;
    }
    const auto set_param = handle.is_uplink ? AudioVqeVoiceUpSetUpParam : AudioVqeVoiceDownSetDownParam;
    const int32_t ret = set_param(handle.algo_mem, static_cast<const VqeVoiceParams*>(handle.nv_params),
                                  &handle.bin_params, &handle.ctx);
    // Calls itself at most once: the second pass has `init` set, so this condition can't hold
    // again.
    if (!init && needs_more_channels(ret)) {
        return start_algorithms(handle, true);
    }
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
            // Changes the handle's copy, so it must come after read_nv_param and before the
            // algorithms get the set. The next read brings the tuned bytes back. A mode of -1
            // arrives as 4294967295.
            AudioVqeVoiceSetSysConfig(static_cast<VqeVoiceParams*>(handle.nv_params),
                                      static_cast<uint32_t>(handle.resident->md_mode));
        }
    }
    const int32_t ret = start_algorithms(handle, reinit || needs_init(handle));
    if (ret != 0) {
        // The algorithms may have taken part of the new set by now, so the former one can't be
        // called in force any more either.
        handle.nvid = kNoSet;
        return ret < 0 ? ret : -EINVAL;  // the fixed-point chain's own codes are positive
    }
    handle.nvid = nvid;
    handle.state = kStateReady;
    return 0;
}

int32_t use_set(algo_handle_t& handle, int32_t nvid, bool reinit)
{
    // Set for the handset alone; handset and handsfree together give 0. The reading, the sizing
    // and the choice of Init all depend on it, so it comes first.
    handle.ctx.fixedPath = handle.device == kDeviceHandset ? 1 : 0;
    // Notes the rate of the call before the set can replace it. give_up_set compares the two to
    // see whether there is something to undo.
    handle.ctx.algoRate = handle.algo_config.rate;

    int32_t ret = read_nv_param(handle, nvid);
    if (ret != 0) {
        LOG_LINE(kPhoneLogError, kTag, kUpdate, "Read nv param for nvid(%{public}d) error", nvid);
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
    LOG_LINE(kPhoneLogInfo, kTag, kUpdate, "SUCCESS. devices: 0x%{public}x, scene: %{public}d, nvid: %{public}d",
             handle.device, handle.resident->scene, nvid);
    tuner_info_store(&handle, 0, 0);
    return 0;
}

void give_up_set(algo_handle_t& handle, int32_t nvid, int32_t reason)
{
    LOG_WARN(kTag, "nvid(%{public}d) can't be used, error(%{public}d)", nvid, reason);
    handle.unusable_nvids.set(static_cast<size_t>(nvid));
    handle.nvid = kNoSet;
    // For example, a call at 48000 takes a set that says 16000 and is then refused: the rate goes
    // back to 48000. The frames were sized for 16000, so the geometry no longer counts.
    if (handle.algo_config.rate != handle.ctx.algoRate) {  // the set had its own
        handle.algo_config.rate = handle.ctx.algoRate;
        handle.geometry_valid = false;
    }
}

int32_t update_nv_params_by_nvid(algo_handle_t& handle, int32_t wanted, bool reinit, bool force)
{
    if (handle.state <= kStateCreated) {
        LOG_ERROR(kTag, "state(%{public}d) is not CONFIGED when try to update nv parameters", handle.state);
        return -EINVAL;
    }
    const bool is_verdict = !reinit && !force;  // of the algorithms, on microphones or music
    // Refusals are forgotten on a fresh configuration or when another set is wanted. A verdict
    // changes the wanted set within the same call, so the marks stay and a refused set isn't tried
    // again for it.
    if (handle.state == kStateConfigured || (wanted != handle.wanted_nvid && !is_verdict)) {
        handle.unusable_nvids.reset();
    }
    handle.wanted_nvid = wanted;
    int32_t nvid = find_usable_set(handle, wanted);
    if (nvid == kNoSet) {
        LOG_LINE(kPhoneLogError, kTag, "read_nv_param", "get nv parameters error for nvid: %{public}d", wanted);
        LOG_ERROR(kTag, "Read nv param for nvid(%{public}d) error", wanted);
        handle.unusable_nvids.reset();
        return -EINVAL;
    }
    int32_t ret = 0;
    // Ends because each failed round marks its set as unusable, and find_usable_set skips marked
    // ones. At the latest the device's own set is refused, and the error of the last try is
    // returned.
    while (nvid != kNoSet) {
        // Holds even with `reinit`: if the selection comes out the same and is in force, the
        // algorithms keep running untouched. Only `force` gets past it.
        if (!force && nvid == handle.nvid && handle.state >= kStateReady && handle.geometry_valid) {
            LOG_LINE(kPhoneLogDebug, kTag, "update_nv_params", "the same nvid: %{public}d", nvid);
            return 0;
        }
        ret = use_set(handle, nvid, reinit);
        if (ret == 0) {
            return 0;
        }
        tuner_info_store(&handle, ret, ret);
        give_up_set(handle, nvid, ret);
        nvid = find_usable_set(handle, wanted);
    }
    handle.unusable_nvids.reset();  // with nothing in force, the next update tries them all again
    return ret;
}

}  // namespace

extern "C" {

int32_t update_nv_params(algo_handle_t* handle, bool reinit, bool force)
{
    const bool bluetooth = handle->device == kDeviceBluetoothSco || handle->device == kDeviceBluetoothScoHeadset;
    // The error bit of an earlier failure is cleared before the new try and set again at the end
    // if this one fails too.
    for (bypass_t& bypass : handle->bypass) {
        // The car kit isn't among these devices, although it selects the same NREC set.
        if (bluetooth && handle->resident->bt_nrec != 0) {
            bypass.gain_db = 0;
        }
        bypass.bits &= ~static_cast<uint32_t>(kBypassError);
    }

    const int32_t nvid = get_nvid(*handle, 0);
    int32_t ret = -EINVAL;
    if (nvid == kNoSet) {
        LOG_ERROR(kTag,
                  "get an invalid nvid by device: 0x%{public}x, device_mask: 0x%{public}x, "
                  "            scene: %{public}u, nrec: %{public}d, hac: %{public}d",
                  handle->device, handle->device_mask, handle->resident->scene, handle->resident->bt_nrec,
                  handle->resident->hac);
    } else {
        ret = update_nv_params_by_nvid(*handle, nvid, reinit, force);
        if (ret == 0) {
            return 0;
        }
        tuner_info_store(handle, ret, ret);
        LOG_ERROR(kTag, "update_nv_params_by_nvid error(%{public}d)", ret);
    }
    LOG_INFO(kTag, "err_bypass true");
    // Marks every bypass of the handle, as no set is in force now. The bit remains until the next
    // update clears it above.
    for (bypass_t& bypass : handle->bypass) {
        bypass.bits |= kBypassError;
    }
    return ret;
}

bool has_special_nv_params(const algo_handle_t* handle)
{
    // Compares what is in force with the device's own set, the one that remains with all causes
    // ignored.
    return handle->nvid != get_nvid(*handle, kEveryCause);
}

void give_up_nv_params(algo_handle_t* handle, int32_t reason)
{
    // Needs a set in force: handle->nvid is the index of the mark and is kNoSet afterwards. The
    // error is recorded here only as that mark; no replacement is started.
    give_up_set(*handle, handle->nvid, reason);
    // The handle is no longer ready, but not freshly configured either. The next update therefore
    // keeps the mark as long as the same set is wanted.
    handle->state = kStateNvRead;
}

}  // extern "C"

/*
 * Follows the microphones through the statistics of each uplink frame and decides when a fault of
 * the main microphone calls for another parameter set. After mc_init, mc_check_mic_state runs once
 * per applied frame, counts faults and returns 1 when the choice of set has to change. The choice
 * is kept per watched device in mic_err_nv, where mc_try_get_mic_err_nvid reads it to swap a
 * normal set for its microphone error set. The counts gathered on the way are turned into rates,
 * logged and sent as an event by mc_show_mic_err_info.
 */
#include "framework/path/mic_check.h"

#include <iterator>

#include "framework/base/log.h"
#include "framework/handle.h"
#include "framework/monitor/monitor_bridge.h"
#include "framework/settings/nv_store.h"
#include "framework/settings/shared_config.h"
#include "talkwell/module.h"

namespace {

constexpr const char* kTag = "talkwell_assist";
constexpr const char* kEventTag = "talkwell";

// Microphones, as bits of the reports and as positions.
enum Mic : int { kTop = 0, kLeft = 1, kRight = 2, kHead = 3, kMics = 4 };
// Four microphones give 0xF; higher bits of the algorithms' masks are ignored.
constexpr uint32_t kMicBits = (1u << kMics) - 1;
// One past the last real position, so it can never be mistaken for a microphone.
constexpr uint8_t kUnknownPosition = kMics;

// Pairs each normal set with the one that replaces it while the main microphone is faulty. A set
// that is not listed has no replacement.
constexpr struct {
    int normal, mic_error;
} kMicErrorSets[] = {{kNvidHandset, kNvidHandsetMicError},
                     {kNvidHandsfree, kNvidHandsfreeMicError},
                     {kNvidHandsetAndHandsfree, kNvidHandsetAndHandsfreeMicError}};

// kMcDevices for a device without watched microphones.
McDevice find_mc_dev(uint32_t device)
{
    // Compares the whole device value, so any additional bit leads to the default. Handset and
    // handsfree together share the state and counts of handsfree.
    switch (device) {
        case kDeviceHandset:
            return kMcHandset;
        case kDeviceHandsfree:
        case kDeviceHandset | kDeviceHandsfree:
            return kMcHandsfree;
        default:
            return kMcDevices;
    }
}

// The logging variant. mc_check_mic_state uses find_mc_dev for its own lookup, which would
// otherwise log on every frame of an unwatched device.
McDevice get_mc_dev(uint32_t device)
{
    const McDevice dev = find_mc_dev(device);
    if (dev == kMcDevices) {
        LOG_INFO(kTag, "invalid device: 0x%{public}x", device);
    }
    return dev;
}

// The two totals count frames on any device, the counts per microphone only frames on a watched
// one. With blocked 3 and disabled 2, both totals rise by one, and so do top and left: a
// microphone that is blocked and disabled counts once.
void dfx_mic_err_statistics(mic_err_stat_t& stat, uint32_t device, uint32_t blocked, uint32_t disabled)
{
    if (blocked != 0) {
        LOG_DEBUG(kTag, "mic err, blocked: 0x%{public}x", blocked);
        ++stat.blocked_frames;
    }
    if (disabled != 0) {
        LOG_DEBUG(kTag, "mic err, disabled: 0x%{public}x", disabled);
        ++stat.disabled_frames;
    }
    const McDevice dev = get_mc_dev(device);
    // kMcDevices means no device and must not be used as an index.
    if (dev == kMcDevices) {
        return;
    }
    const uint32_t faulty = blocked | disabled;
    stat.top_err[dev] += faulty >> kTop & 1;
    stat.left_err[dev] += faulty >> kLeft & 1;
    stat.right_err[dev] += faulty >> kRight & 1;
    stat.head_err[dev] += faulty >> kHead & 1;
}

// The map names the microphone at each position, 4 bits for each.
uint8_t get_main_mic_position(const VqeSysConfig& config)
{
    // The first match wins. With a map of 0x0132 and a main index of 3, position 0 holds 2 and
    // position 1 holds 3, so the result is 1.
    for (uint8_t position = 0; position < kMics; ++position) {
        if ((config.micIndexMap >> (4 * position) & 0xF) == config.mainMicIndex) {
            LOG_INFO(kTag, "main mic pos: %{public}d", position);
            return position;
        }
    }
    LOG_ERROR(kTag, "invalid main mic index: 0x%{public}x or invalid index map: 0x%{public}x", config.mainMicIndex,
              config.micIndexMap);
    return kUnknownPosition;
}

bool mc_need_update_nv(mic_check_state_t& state, McDevice dev, uint32_t blocked, uint32_t disabled,
                       const VqeFrameStats& stats)
{
    // The caller has made sure that the position is known and that the main microphone was not
    // found disabled before.
    const int position = state.main_mic_pos[dev];
    const uint32_t mask = 1u << position;
    mic_err_stat_t& stat = state.stat;
    // Being disabled is final: main_mic_disabled keeps mc_check_mic_state from coming here again
    // for this device until mc_init. That is why it is tested before blocking, which can pass.
    if ((disabled & mask) != 0) {
        LOG_ERROR(kTag, "main mic(%{public}d) disabled, go to use mic err nv", position);
        state.main_mic_disabled[dev] = 1;
        state.mic_err_nv[dev] = 1;
        ++stat.disabled_switches[dev];
        // The levels of this moment are kept for the event, since later frames overwrite the
        // statistics.
        stat.top_rms = stats.micRms[kTop];
        stat.left_rms = stats.micRms[kLeft];
        stat.right_rms = stats.micRms[kRight];
        stat.head_rms = stats.micRms[kHead];
        LOG_WARN(kTag,
                 "main mic err, disabled: 0x%{public}x, rms(top/left/right/head):             "
                 "%{public}d/%{public}d/%{public}d/%{public}d",
                 disabled, stat.top_rms, stat.left_rms, stat.right_rms, stat.head_rms);
        return true;
    }
    // A blocked microphone is believed at once and ends the waiting; a free one is believed only
    // after unjudged_frames has run out. With 2 left and the error set in use, two frames with
    // mcStatus[1] at 0 bring the count to 0, and the third switches back. Frames with another
    // status do not count.
    const bool is_blocked = (blocked & mask) != 0;
    if (is_blocked) {
        state.unjudged_frames = 0;
    } else if (state.unjudged_frames > 0) {
        // While the far end talks, nobody can tell.
        state.unjudged_frames -= stats.mcStatus[1] != 0 ? 0 : 1;
        return false;
    }
    // Only a change matters: blocked with the error set in use, or free with the normal one, needs
    // no update.
    if (is_blocked == (state.mic_err_nv[dev] != 0)) {
        return false;
    }
    if (is_blocked) {
        LOG_WARN(kTag, "main mic(%{public}d) normal -> blocked, go to use mic err nv", position);
    } else {
        LOG_WARN(kTag, "main mic(%{public}d) blocked -> normal, go to use normal nv", position);
    }
    state.mic_err_nv[dev] = is_blocked ? 1 : 0;
    ++stat.blocked_switches[dev];
    return true;
}

// The product needs 64 bits: 50000000 * 100 no longer fits into 32. The result is rounded down, 1
// of 3 giving 33, and whole must not be zero.
uint16_t percent(uint32_t part, uint32_t whole)
{
    return static_cast<uint16_t>(uint64_t{part} * 100 / whole);
}

void mc_cal_mic_err_rate(mic_err_stat_t& stat)
{
    // Keeps percent from dividing by zero; the rates then stay as they were.
    if (stat.checked_frames == 0) {
        LOG_WARN(kTag, "total times is zero");
        return;
    }
    stat.blocked_rate = percent(stat.blocked_frames, stat.checked_frames);
    stat.disabled_rate = percent(stat.disabled_frames, stat.checked_frames);
}

}  // namespace

extern "C" {

// Forgets position and faults of each device, so the next check looks up the main microphone again
// and a disabled one gets a new chance. The statistics are not reset here.
void mc_init(mic_check_state_t* state)
{
    if (state == nullptr) {
        return;
    }
    for (int dev = 0; dev < kMcDevices; ++dev) {
        state->main_mic_pos[dev] = kUnknownPosition;
        state->mic_err_nv[dev] = 0;
        state->main_mic_disabled[dev] = 0;
    }
}

int mc_check_mic_state(algo_handle_t* handle)
{
    if (handle == nullptr || !is_mic_check_enabled()) {
        return 0;
    }
    mic_check_state_t& state = handle->mic_check;
    const uint32_t blocked = handle->frame_stats.micBlocked & kMicBits;
    const uint32_t disabled = handle->frame_stats.micDisabled & kMicBits;
    // Counted before any later return, because this is the base of both rates; frames on unwatched
    // devices are part of it.
    ++state.stat.checked_frames;
    if ((blocked | disabled) != 0) {
        dfx_mic_err_statistics(state.stat, handle->device, blocked, disabled);
    }
    const McDevice dev = find_mc_dev(handle->device);
    if (dev == kMcDevices) {
        return 0;
    }
    // A reference, so a position once found is kept in the state and not searched again. While it
    // is unknown, each frame tries anew.
    uint8_t& position = state.main_mic_pos[dev];
    if (position == kUnknownPosition) {
        position = get_main_mic_position(handle->sys_config);
    }
    // An unknown position would make a mask beyond the four microphone bits, which could match
    // nothing.
    if (position == kUnknownPosition || state.main_mic_disabled[dev] != 0) {
        return 0;
    }
    return mc_need_update_nv(state, dev, blocked, disabled, handle->frame_stats) ? 1 : 0;
}

// Gives the set to use in place of nvid. The device selects the fault flag and nvid the pair: with
// the handsfree flag set, kNvidHandsfree becomes kNvidHandsfreeMicError. Without a fault, or for
// an unlisted set, nvid comes back unchanged.
int mc_try_get_mic_err_nvid(const algo_handle_t* handle, int nvid)
{
    if (handle == nullptr) {
        return nvid;
    }
    const McDevice dev = get_mc_dev(handle->device);
    if (dev == kMcDevices || handle->mic_check.mic_err_nv[dev] == 0) {
        return nvid;
    }
    for (const auto& sets : kMicErrorSets) {
        if (sets.normal == nvid) {
            return sets.mic_error;
        }
    }
    return nvid;
}

int mc_show_mic_err_info(algo_handle_t* handle)
{
    if (handle == nullptr) {
        return 0;
    }
    mic_err_stat_t& stat = handle->mic_check.stat;
    // Must come first, as the log and the event below read the rates it stores.
    mc_cal_mic_err_rate(stat);
    LOG_INFO(kTag,
             "MICERR REPORT: mic_blk_times=%{public}u, mic_dis_times=%{public}u,         mic_blk_rate=%{public}u, "
             "mic_dis_rate=%{public}u",
             stat.blocked_frames, stat.disabled_frames, uint32_t{stat.blocked_rate}, uint32_t{stat.disabled_rate});
    // The values go out as top, right, left, head, which is not the order of the positions, where
    // left comes before right.
    LOG_INFO(kTag,
             "MICERR REPORT: HANDSET mic_err_times: top/right/left/head=         "
             "%{public}u/%{public}u/%{public}u/%{public}u",
             stat.top_err[kMcHandset], stat.right_err[kMcHandset], stat.left_err[kMcHandset],
             stat.head_err[kMcHandset]);
    LOG_INFO(kTag,
             "MICERR REPORT: HANDFREE mic_err_times: top/right/left/head=         "
             "%{public}u/%{public}u/%{public}u/%{public}u",
             stat.top_err[kMcHandsfree], stat.right_err[kMcHandsfree], stat.left_err[kMcHandsfree],
             stat.head_err[kMcHandsfree]);
    LOG_INFO(kTag,
             "MICERR REPORT: switch nv times: HANDSET blk/dis=%{public}u/%{public}u,         HANDFREE "
             "blk/dis=%{public}u/%{public}u",
             stat.blocked_switches[kMcHandset], stat.disabled_switches[kMcHandset], stat.blocked_switches[kMcHandsfree],
             stat.disabled_switches[kMcHandsfree]);
    return hievent_report_mic_err(&stat, g_resident_info.scene);
}

// Sends the event only if at least one frame had a blocked or disabled microphone. A null record
// and a record without faults both return 0 without sending.
int hievent_report_mic_err(const mic_err_stat_t* stat, int scene)
{
    if (stat == nullptr) {
        return 0;
    }
    if (stat->blocked_frames == 0 && stat->disabled_frames == 0) {
        LOG_DEBUG(kEventTag, "no mic err");
        return 0;
    }
    LOG_DEBUG(kEventTag, "report mic err hievent");
    constexpr McDevice kHs = kMcHandset, kHf = kMcHandsfree;
    // Some event names differ from the fields: mic_err_times and mic_err_rate carry the disabled
    // frames, and the counts per microphone named blk include disabled ones too. The four levels
    // are those stored when a main microphone was found disabled.
    const PhoneEventParam params[] = {
        {"mic_blk_times", kPhoneUint32, stat->blocked_frames},
        {"mic_err_times", kPhoneUint32, stat->disabled_frames},
        {"hs_top_mic_blk_times", kPhoneUint32, stat->top_err[kHs]},
        {"hf_top_mic_blk_times", kPhoneUint32, stat->top_err[kHf]},
        {"hs_right_mic_blk_times", kPhoneUint32, stat->right_err[kHs]},
        {"hf_right_mic_blk_times", kPhoneUint32, stat->right_err[kHf]},
        {"hs_left_mic_blk_times", kPhoneUint32, stat->left_err[kHs]},
        {"hf_left_mic_blk_times", kPhoneUint32, stat->left_err[kHf]},
        {"hs_head_mic_blk_times", kPhoneUint32, stat->head_err[kHs]},
        {"hf_head_mic_blk_times", kPhoneUint32, stat->head_err[kHf]},
        {"hs_mic_blk_change_nvid", kPhoneUint32, stat->blocked_switches[kHs]},
        {"hf_mic_blk_change_nvid", kPhoneUint32, stat->blocked_switches[kHf]},
        {"hs_mic_dis_change_nvid", kPhoneUint32, stat->disabled_switches[kHs]},
        {"hf_mic_dis_change_nvid", kPhoneUint32, stat->disabled_switches[kHf]},
        {"top_mic_rms", kPhoneInt16, stat->top_rms},
        {"right_mic_rms", kPhoneInt16, stat->right_rms},
        {"left_mic_rms", kPhoneInt16, stat->left_rms},
        {"head_mic_rms", kPhoneInt16, stat->head_rms},
        {"mic_blk_rate", kPhoneUint16, stat->blocked_rate},
        {"mic_err_rate", kPhoneUint16, stat->disabled_rate},
        {"uplink_algorithm", kPhoneInt32, 1},
        {"uplink_algorithm_scene", kPhoneInt32, scene},
    };
    return phone_write_event("AUDIO", "AUDIO_MIC_ERROR_FAULT", kPhoneEventFault, params, std::size(params));
}

}  // extern "C"

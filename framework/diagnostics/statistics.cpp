#include "framework/diagnostics/statistics.h"

#include <cerrno>

#include "framework/base/log.h"
#include "framework/diagnostics/diagnostics.h"
#include "framework/handle.h"
#include "framework/monitor/monitor_bridge.h"
#include "framework/settings/shared_config.h"

namespace {

constexpr const char* kTag = "talkwell_assist";
constexpr const char* kTimingPath = "/chip_prod/etc/audio/voip/log/process_time.txt";

constexpr uint32_t kShortestIntervalMs = 1000;  // a shorter one is taken for a mistake
constexpr uint32_t kDefaultIntervalMs = 3000;

// Gives the average of `count` values and clears their sum.
int16_t take_average(int32_t& sum, uint32_t count)
{
    const int32_t average = sum / static_cast<int32_t>(count);
    sum = 0;
    return static_cast<int16_t>(average);
}

void rms_clr_and_print(rms_state_t& rms, uint32_t direction)
{
    const uint32_t count = rms.frame_count[direction];
    int16_t* average = rms.average;
    rms.frame_count[direction] = 0;
    if (direction == kUplink) {
        for (int i = 0; i < 4; ++i) {
            average[i] = take_average(rms.mic_sum[i], count);
        }
        average[4] = take_average(rms.out_sum, count);
        average[5] = take_average(rms.ref_sum[0], count);
        average[6] = take_average(rms.ref_sum[1], count);
        LOG_INFO(kTag,
                 "[%{public}s] avg rms mic0/mic1/mic2/mic3/out/ref0/ref1:             "
                 "%{public}d/%{public}d/%{public}d/%{public}d/%{public}d/%{public}d/%{public}d",
                 direction_name(direction), average[0], average[1], average[2], average[3], average[4], average[5],
                 average[6]);
    } else {
        average[7] = take_average(rms.dl_in_sum, count);
        average[8] = take_average(rms.dl_out_sum, count);
        LOG_INFO(kTag, "[%{public}s] avg rms in/out: %{public}d/%{public}d", direction_name(direction), average[7],
                 average[8]);
    }
}

}  // namespace

extern "C" {

void statis_info_init(algo_handle_t* handle)
{
    if ((handle->debug_mask & kDebugTimingFile) == 0) {
        return;
    }
    handle->statis.file = phone_fopen(kTimingPath, "a");
    if (handle->statis.file == nullptr) {
        const int error = errno;
        voice_3a_report_dmd(1, kFaultTimingFile, 0, static_cast<uint32_t>(error), __LINE__);
        LOG_WARN(kTag, "fopen '%{public}s' error: %{public}d", kTimingPath, error);
    }
}

int statis_info_store(algo_handle_t* handle, int64_t proc_ns, int64_t algo_ns, const char* tag, uint32_t direction)
{
    const statis_info_t& info = handle->statis;
    if (info.file == nullptr) {
        return 0;
    }
    return std::fprintf(info.file, "[%s-%d] time consumption(ns) proc/algo: %lld/%lld, frames lost/total: %u/%u\n", tag,
                        static_cast<int>(handle->process_count[direction]), static_cast<long long>(proc_ns),
                        static_cast<long long>(algo_ns), info.lost_frames[direction], info.total_frames[direction]);
}

void statis_info_print(const statis_info_t* info, uint32_t direction)
{
    const uint32_t lost = info->lost_frames[direction];
    const uint32_t total = info->total_frames[direction];
    const double share = total != 0 ? static_cast<double>(lost) / total : 0;
    LOG_INFO(kTag, "[%{public}s]: lost frame statistics: %{public}u/%{public}u = %{public}f",
             direction == kUplink ? "UPLINK" : "DOWNLINK", lost, total, share);
}

void statis_info_deinit(algo_handle_t* handle)
{
    if (handle->statis.file != nullptr) {
        std::fclose(handle->statis.file);
        handle->statis.file = nullptr;
    }
}

void rms_init(algo_handle_t* handle)
{
    if (handle == nullptr) {
        return;
    }
    const size_t frame_ms = handle->algo_config.time_lap;
    if (frame_ms == 0) {
        LOG_WARN(kTag, "algo time lap is 0");
        return;
    }
    uint32_t interval_ms = get_rms_print_interval();
    if (interval_ms != 0 && interval_ms < kShortestIntervalMs) {
        interval_ms = kDefaultIntervalMs;
    }
    const auto frames = static_cast<uint32_t>(interval_ms / frame_ms);
    handle->rms.frames_per_report[kUplink] = handle->rms.frames_per_report[kDownlink] = frames;
    LOG_DEBUG(kTag, "rms print interval: %{public}u ms, count: %{public}u", interval_ms, frames);
}

void rms_count(algo_handle_t* handle, bool is_uplink)
{
    const uint32_t direction = is_uplink ? kUplink : kDownlink;
    if (handle == nullptr || handle->rms.frames_per_report[direction] == 0) {
        return;
    }
    rms_state_t& rms = handle->rms;
    const VqeFrameStats& stats = handle->frame_stats;
    if (is_uplink) {
        for (int i = 0; i < 4; ++i) {
            rms.mic_sum[i] += stats.micRms[i];
        }
        rms.out_sum += stats.outRms[0];
        rms.ref_sum[0] += stats.refRms[0];
        rms.ref_sum[1] += stats.refRms[1];
    } else {
        rms.dl_in_sum += stats.dlInRms;
        rms.dl_out_sum += stats.dlOutRms;
    }
    // Another parameter set may have shortened the interval since the last frame.
    if (++rms.frame_count[direction] >= rms.frames_per_report[direction]) {
        rms_clr_and_print(rms, direction);
    }
}

}  // extern "C"

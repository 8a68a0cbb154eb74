// The monitor's command entry, the callbacks that it installs, and the calls to
// them.
#include <cstring>
#include <iterator>

#include "framework/base/log.h"
#include "framework/monitor/monitor_bridge.h"
#include "framework/route/device_route.h"

namespace {

constexpr const char* kTag = "vqm_algo_dfx";

enum Command : int { kInstall = 0, kReset = 1, kDeviceChange = 2, kHangUp = 3 };

// Takes a record out of a command's data; false, with a log line, when the data are too short.
template <typename Record>
bool read_record(const void* data, uint32_t length, Record& record, const char* refusal)
{
    if (data == nullptr || length < sizeof(Record)) {
        LOG_BARE(kPhoneLogError, kTag, refusal);
        return false;
    }
    std::memcpy(&record, data, sizeof(Record));
    return true;
}

void echodet_set_callback_func(const void* data, uint32_t length)
{
    struct {
        int32_t id;
        uint32_t unused;
        decltype(g_vqm_callbacks.echodet.report) report;
    } slots;
    if (read_record(data, length, slots, "echodet_set_callback_func set args is wrong!")) {
        g_vqm_callbacks.echodet.id = slots.id;
        g_vqm_callbacks.echodet.report = slots.report;
    }
}

void echodet_callback_reset()
{
    g_vqm_callbacks.echodet.report = nullptr;
    g_vqm_callbacks.echodet.id = 0;
}

void micstem_set_callback_func(const void* data, uint32_t length)
{
    static_assert(sizeof(g_vqm_callbacks.micstem) == 24);
    read_record(data, length, g_vqm_callbacks.micstem, "micstem_set_callback_func set args is wrong!");
}

void micstem_callback_reset()
{
    g_vqm_callbacks.micstem = {};
}

void voice_quality_set_callback_func(const void* data, uint32_t length)
{
    static_assert(sizeof(g_vqm_callbacks.quality) == 64);
    read_record(data, length, g_vqm_callbacks.quality, "voice_quality_set_callback_func set args is wrong!");
}

void voice_quality_callback_reset()
{
    g_vqm_callbacks.quality = {};
}

void voice_bigdata_set_callback_func(const void* data, uint32_t length)
{
    struct {
        decltype(g_vqm_callbacks.bigdata.time_count) time_count;
        decltype(g_vqm_callbacks.bigdata.device_change) device_change;
        decltype(g_vqm_callbacks.bigdata.hangup) hangup;
    } slots;
    if (read_record(data, length, slots, "voice_bigdata_set_callback_func set args is wrong!")) {
        g_vqm_callbacks.bigdata.time_count = slots.time_count;
        g_vqm_callbacks.bigdata.device_change = slots.device_change;
        g_vqm_callbacks.bigdata.hangup = slots.hangup;
    }
}

void voice_bigdata_callback_reset()
{
    LOG_BARE(kPhoneLogInfo, kTag, "voice_bigdata_callback_reset called");
    g_vqm_callbacks.bigdata.time_count = nullptr;
    g_vqm_callbacks.bigdata.device_change = nullptr;
    g_vqm_callbacks.bigdata.hangup = nullptr;
}

void voice_dmd_set_callback_func(const void* data, uint32_t length)
{
    static_assert(sizeof(g_vqm_callbacks.dmd) == 16);
    read_record(data, length, g_vqm_callbacks.dmd, "voice_dmd_set_callback_func set args is wrong!");
}

void voice_dmd_callback_reset()
{
    g_vqm_callbacks.dmd = {};
}

// The common settings are checked, but nothing here needs them.
void voice_common_set_callback_func(const void* data, uint32_t length)
{
    uint64_t settings;
    read_record(data, length, settings, "voice_common_set_callback_func set args is wrong!");
}

void vqm_set_tx_micin_callback(const void* data, uint32_t length)
{
    if (read_record(data, length, g_vqm_callbacks.tx_micin, "vqm_set_tx_micin_callback set args is wrong!")) {
        LOG_BARE(kPhoneLogInfo, kTag, "%s, set micin callback", __func__);
    }
}

void vqm_set_tx_micin_callback_reset()
{
    g_vqm_callbacks.tx_micin = {};
    LOG_BARE(kPhoneLogInfo, kTag, "%s, set micin callback reset", __func__);
}

void vqm_set_tx_codecin_callback(const void* data, uint32_t length)
{
    if (read_record(data, length, g_vqm_callbacks.tx_codecin, "vqm_set_tx_codecin_callback set args is wrong!")) {
        LOG_BARE(kPhoneLogInfo, kTag, "%s, set_codecin callback", __func__);
    }
}

void vqm_set_tx_codecin_callback_reset()
{
    g_vqm_callbacks.tx_codecin = {};
    LOG_BARE(kPhoneLogInfo, kTag, "%s", __func__);
}

void vqm_set_rx_codecout_callback(const void* data, uint32_t length)
{
    if (read_record(data, length, g_vqm_callbacks.rx_codecout, "vqm_set_rx_codecout_callback set args is wrong!")) {
        LOG_BARE(kPhoneLogInfo, kTag, "%s", __func__);
    }
}

void vqm_set_rx_codecout_callback_reset()
{
    g_vqm_callbacks.rx_codecout = {};
    LOG_BARE(kPhoneLogInfo, kTag, "%s", __func__);
}

void vqm_set_rx_spkout_callback(const void* data, uint32_t length)
{
    if (read_record(data, length, g_vqm_callbacks.rx_spkout, "vqm_set_rx_spkout_callback set args is wrong!")) {
        LOG_BARE(kPhoneLogInfo, kTag, "%s", __func__);
    }
}

void vqm_set_rx_spkout_callback_reset()
{
    g_vqm_callbacks.rx_spkout = {};
    LOG_BARE(kPhoneLogInfo, kTag, "%s", __func__);
}

constexpr struct {
    void (*install)(const void* data, uint32_t length);
    void (*reset)();
} kModules[] = {
    {echodet_set_callback_func, echodet_callback_reset},
    {micstem_set_callback_func, micstem_callback_reset},
    {voice_quality_set_callback_func, voice_quality_callback_reset},
    {voice_bigdata_set_callback_func, voice_bigdata_callback_reset},
    {voice_dmd_set_callback_func, voice_dmd_callback_reset},
    {voice_common_set_callback_func, nullptr},
    {nullptr, nullptr},  // events
    {vqm_set_tx_micin_callback, vqm_set_tx_micin_callback_reset},
    {vqm_set_tx_codecin_callback, vqm_set_tx_codecin_callback_reset},
    {vqm_set_rx_codecout_callback, vqm_set_rx_codecout_callback_reset},
    {vqm_set_rx_spkout_callback, vqm_set_rx_spkout_callback_reset},
};
constexpr int kEventModule = 6;

// Calls what the monitor installed. Without it the answer is `otherwise`.
template <typename Result, typename... Parameters, typename... Arguments>
Result call_or(Result otherwise, Result (*callback)(Parameters...), Arguments... arguments)
{
    return callback != nullptr ? callback(arguments...) : otherwise;
}

template <typename... Parameters, typename... Arguments>
void call(void (*callback)(Parameters...), Arguments... arguments)
{
    if (callback != nullptr) {
        callback(arguments...);
    }
}

}  // namespace

extern "C" {

vqm_callbacks_t g_vqm_callbacks;

int voice_dfx_cmd_proc(void* data, uint32_t length, int module, int command, ...)
{
    if (module < 0 || module >= static_cast<int>(std::size(kModules))) {
        LOG_BARE(kPhoneLogError, kTag, "%s module %d is not right", __func__, module);
    } else if (module == kEventModule) {
        if (command == kDeviceChange) {
            zelvo_voice_devicechange_updatebigdata(get_dev_type_for_dfx(), get_algo_instance_for_dfx(),
                                                   get_algo_info_for_dfx());
        } else if (command == kHangUp) {
            zelvo_voice_hangup_updatebigdata(get_algo_instance_for_dfx(), get_algo_info_for_dfx());
        }
    } else if (command == kInstall) {
        kModules[module].install(data, length);
    } else if (command == kReset && kModules[module].reset != nullptr) {
        kModules[module].reset();
    }
    return 0;
}

int init_micblk_param()
{
    return call_or(0, g_vqm_callbacks.micstem.init);
}

int micblk_frame_count(int8_t mic_state, uint32_t disabled, uint32_t device_type)
{
    return call_or(int{mic_state}, g_vqm_callbacks.micstem.frame_count, mic_state, disabled, device_type);
}

int micblk_change_nvid_report(uint32_t device_type, const void* record, uint32_t length)
{
    return call_or(static_cast<int>(device_type), g_vqm_callbacks.micstem.change_nvid_report, device_type, record,
                   length);
}

int voice_quality_device_used_count(uint32_t device_type)
{
    return call_or(0, g_vqm_callbacks.quality.device_used_count, device_type);
}

void* voice_quality_set_device_count(void* device_type, uint32_t old_device_type)
{
    return call_or(device_type, g_vqm_callbacks.quality.set_device_count, device_type, old_device_type);
}

void* voice_quality_set_volume(void* info, uint32_t value)
{
    return call_or(info, g_vqm_callbacks.quality.set_volume, info, value);
}

void* voice_quality_set_3a_info(void* info)
{
    return call_or(info, g_vqm_callbacks.quality.set_3a_info, info);
}

void voice_quality_tx_frame_cnt()
{
    call(g_vqm_callbacks.quality.tx_frame_cnt);
}

void voice_quality_rx_frame_cnt()
{
    call(g_vqm_callbacks.quality.rx_frame_cnt);
}

// The framework gives nothing beyond the two named arguments.
int voice_quality_3a_feature_count(uint32_t feature, uint32_t device_type, ...)
{
    const auto callback = g_vqm_callbacks.quality.feature_3a_count;
    return callback != nullptr ? callback(feature, device_type) : static_cast<int>(feature);
}

int voice_quality_complexity_set(uint32_t code, uint32_t microseconds)
{
    return call_or(static_cast<int>(code), g_vqm_callbacks.quality.complexity_set, code, microseconds);
}

int voice_3a_report_dmd(uint32_t one, uint32_t code, uint32_t zero, uint32_t detail, uint32_t line)
{
    return call_or(static_cast<int>(one), g_vqm_callbacks.dmd.report, one, code, zero, detail, line);
}

void dmd_report_reset_var()
{
    call(g_vqm_callbacks.dmd.reset);
}

int diagnose_event_fx(int32_t id, const void* report, uint32_t length)
{
    return call_or(0, g_vqm_callbacks.echodet.report, id, static_cast<const vqm_echodet_report_t*>(report), length);
}

void zelvo_voice_timecount_bigdata()
{
    call(g_vqm_callbacks.bigdata.time_count);
}

// The five operations of one tap.
#define TAP(name, tap)                                                           \
    int name##_set_param(const void* param, uint32_t length)                     \
    {                                                                            \
        return call_or(-1, g_vqm_callbacks.tap.set_param, param, length);        \
    }                                                                            \
    int name##_get_param(void* param, uint32_t length)                           \
    {                                                                            \
        return call_or(-1, g_vqm_callbacks.tap.get_param, param, length);        \
    }                                                                            \
    int name##_process(void* context, const void* data, uint32_t samples)        \
    {                                                                            \
        return call_or(-1, g_vqm_callbacks.tap.process, context, data, samples); \
    }                                                                            \
    int name##_init(void* context)                                               \
    {                                                                            \
        return call_or(-1, g_vqm_callbacks.tap.init, context);                   \
    }                                                                            \
    int name##_deinit(void* context)                                             \
    {                                                                            \
        return call_or(-1, g_vqm_callbacks.tap.deinit, context);                 \
    }

TAP(vqm_tx_mic, tx_micin)
TAP(vqm_tx_codecin, tx_codecin)
TAP(vqm_rx_spkout, rx_spkout)
TAP(vqm_rx_codecout, rx_codecout)

}  // extern "C"

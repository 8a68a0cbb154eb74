// What the monitor learns about the sound: levels of every uplink frame, and a
// record at each change of the device and at the end of a call.

#include "framework/base/log.h"
#include "framework/monitor/monitor_bridge.h"

namespace {

constexpr const char* kTag = "vqm_algo_dfx";

constexpr int kLevels = 8;
constexpr int kLevelShift = 15;  // levels come as dB << 15
constexpr int kStatusValue = 6;  // the one value that is no level

constexpr int kSmartSvmByte = 7;
constexpr int kSmartLvmByte = 9;

}  // namespace

extern "C" {

// Starting values. mc_show_mic_err_info later passes scene on with the microphone error event.
resident_info_t g_resident_info = {.scene = 0,
                                   .ul_bypass = 0,
                                   .dl_bypass = 0,
                                   .bt_nrec = 0,
                                   .hac = 0,
                                   .md_mode = -1,
                                   .reserved_12 = 4,
                                   .dl_nvid = 4,
                                   .reserved_20 = 1};
// Both flags are 16 bits wide, but dfx_voice_get_bigdata puts only their low bytes into a record:
// 0x0102 would arrive as 2.
int16_t g_bigdata_smartlvm_flag;
int16_t g_bigdata_smartsvm_flag;

// Lets the registered getter fill the values, then has echodet_proc_rms scale and report them.
// With no getter the values stay zero and a report of zeros still goes out; only a null context
// stops it.
void echodet_dfx(VqeAlgoContext* context, VqeFrameStats* stats, uint32_t device_type)
{
    if (context == nullptr) {
        LOG_BARE(kPhoneLogError, kTag, "echodet_proc input handle is nul");
        return;
    }
    int32_t values[kLevels] = {};
    if (g_vqm_callbacks.echodet.getter != nullptr) {
        g_vqm_callbacks.echodet.getter(context, values, stats, sizeof(values));
    }
    echodet_proc_rms(values, static_cast<int32_t>(device_type));
}

// Scales the kLevels values in place. The report carries the pointer besides the copied levels, so
// the array, which echodet_dfx keeps on its stack, must stay alive until diagnose_event_fx
// returns.
void echodet_proc_rms(int32_t* values, int32_t first_field)
{
    for (int i = 0; i < kLevels; ++i) {
        if (i != kStatusValue) {
            // The shift rounds down: -655360 gives -20 dB, and -671744, which is -20.5 dB, gives
            // -21.
            values[i] >>= kLevelShift;
        }
    }
    const auto level = [values](int i) { return static_cast<int16_t>(values[i]); };
    const vqm_echodet_report_t report = {
        first_field, {level(2), level(3), level(4)}, 0, level(7), level(0), level(1), level(5), 0, values};
    diagnose_event_fx(g_vqm_callbacks.echodet.id, &report, sizeof(report));
}

void echodet_set_algo_echodet_func(vqm_echodet_getter_t getter, uint32_t)
{
    // A null getter does not unregister; the one set before stays.
    if (getter != nullptr) {
        g_vqm_callbacks.echodet.getter = getter;
    }
}

void voice_bigdata_set_voip_getstatlog_func(vqm_statlog_getter_t getter, uint32_t)
{
    LOG_BARE(kPhoneLogInfo, kTag, "%s\n", __func__);
    if (getter != nullptr) {
        g_vqm_callbacks.bigdata.getter = getter;
    }
}

int dfx_voice_get_bigdata(VqeAlgoContext* context, VqeFrameStats* stats, uint8_t* record)
{
    if (context == nullptr || stats == nullptr || record == nullptr) {
        LOG_BARE(kPhoneLogError, kTag, "dfx_voice_get_bigdata: args wrong");
        return -1;
    }
    // The getter may write the whole record, so the record must have room for a
    // vqm_bigdata_record_t.
    if (g_vqm_callbacks.bigdata.getter != nullptr) {
        g_vqm_callbacks.bigdata.getter(context, record, stats, sizeof(vqm_bigdata_record_t));
    }
    // Written after the getter has run, or its data could cover the two flags.
    record[kSmartSvmByte] = static_cast<uint8_t>(g_bigdata_smartsvm_flag);
    record[kSmartLvmByte] = static_cast<uint8_t>(g_bigdata_smartlvm_flag);
    return 0;
}

void zelvo_voice_devicechange_updatebigdata(uint32_t device_type, VqeAlgoContext* context, VqeFrameStats* stats)
{
    LOG_BARE(kPhoneLogError, kTag, "s_zelvo_voice_devicechange_updatebigdata handle");
    auto& bigdata = g_vqm_callbacks.bigdata;
    // With no listener installed, no record is gathered either.
    if (context != nullptr && stats != nullptr && bigdata.device_change != nullptr) {
        dfx_voice_get_bigdata(context, stats, bigdata.device_change_record);
        bigdata.device_change(device_type, bigdata.device_change_record);
    }
}

void zelvo_voice_hangup_updatebigdata(VqeAlgoContext* context, VqeFrameStats* stats)
{
    LOG_BARE(kPhoneLogInfo, kTag, "s_zelvo_voice_hangup_updatebigdata func handle");
    auto& bigdata = g_vqm_callbacks.bigdata;
    // The hangup has a record of its own, so the one given out at a device change is not
    // overwritten here.
    if (context != nullptr && stats != nullptr && bigdata.hangup != nullptr) {
        dfx_voice_get_bigdata(context, stats, bigdata.hangup_record);
        bigdata.hangup(bigdata.hangup_record);
    }
}

}  // extern "C"

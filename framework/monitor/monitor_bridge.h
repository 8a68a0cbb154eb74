// The road to the phone's voice-quality monitor, a closed library that is
// loaded at run time and may be absent. It gets one command entry, through
// which it installs callbacks for its modules; the framework tells it about
// frames, devices and failures by calling them. Whatever isn't installed is
// skipped.
//
// The monitor changes its callbacks without a lock, and never while a frame is
// being processed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/vqe/vqe.h"
#include "talkwell/export.h"

struct algo_handle_t;

// ---- Records that the monitor reads ----------------------------------------

using vqm_command_entry_t = int (*)(void* data, uint32_t length, int module, int command, ...);
using vqm_echodet_getter_t = decltype(&AudioVqeVoiceGetBsdEchoDet);
using vqm_statlog_getter_t = decltype(&AudioVqeVoiceGetStatLog);

struct vqm_init_t {
    vqm_command_entry_t command_entry;
    vqm_echodet_getter_t get_echodet;
    vqm_statlog_getter_t get_statlog;
    uint32_t uplink_frames;  // that the algorithms processed
};
static_assert(sizeof(vqm_init_t) == 32);

// The settings of the current call. They outlive the handles.
struct resident_info_t {
    int32_t scene;        // VoIP scene 0 to 2
    uint8_t ul_bypass;    // wanted by an application
    uint8_t dl_bypass;    // nothing sets it
    uint8_t bt_nrec;      // 1: the Bluetooth headset's own echo reduction is off
    uint8_t hac;          // hearing-aid coupling
    int32_t md_mode;      // music detection 0, 1, 2 or 9; -1: as tuned
    int32_t reserved_12;  // 4
    int32_t dl_nvid;      // parameter set of the downlink handle
    int32_t reserved_20;  // 1
};
static_assert(sizeof(resident_info_t) == 24);

// ---- What the monitor installs ---------------------------------------------

// An audio tap: it sees the samples at one point of a path.
struct vqm_tap_ops_t {
    int (*set_param)(const void* param, uint32_t length);
    int (*get_param)(void* param, uint32_t length);
    int (*process)(void* context, const void* data, uint32_t samples);
    int (*init)(void* context);
    int (*deinit)(void* context);
};
static_assert(sizeof(vqm_tap_ops_t) == 40);

// Levels of one uplink frame, in dB.
struct vqm_echodet_report_t {
    int32_t device_type;
    int16_t mic_rms[3];
    int16_t reserved_10;
    int16_t out_rms;
    int16_t dl_in_rms;
    int16_t dl_out_rms;
    int16_t ref_rms;
    uint32_t reserved_20;
    const int32_t* values;  // all eight; valid during the callback
};
static_assert(sizeof(vqm_echodet_report_t) == 32);
static_assert(offsetof(vqm_echodet_report_t, values) == 24);

// What the monitor learns about a call at one of its events.
using vqm_bigdata_record_t = uint8_t[16];

struct vqm_callbacks_t {
    struct {
        int (*report)(int32_t id, const vqm_echodet_report_t* report, uint32_t length);
        int32_t id;
        vqm_echodet_getter_t getter;
    } echodet;
    struct {
        int (*init)();
        int (*frame_count)(int8_t mic_state, uint32_t disabled, uint32_t device_type);
        int (*change_nvid_report)(uint32_t device_type, const void* record, uint32_t length);
    } micstem;
    struct {
        int (*device_used_count)(uint32_t device_type);
        void* (*set_device_count)(void* device_type, uint32_t old_device_type);
        void* (*set_volume)(void* info, uint32_t value);
        void* (*set_3a_info)(void* info);
        void (*tx_frame_cnt)();
        void (*rx_frame_cnt)();
        int (*feature_3a_count)(uint32_t feature, uint32_t device_type, ...);
        int (*complexity_set)(uint32_t code, uint32_t microseconds);
    } quality;
    struct {
        void (*time_count)();
        void (*device_change)(uint32_t device_type, const uint8_t* record);
        void (*hangup)(const uint8_t* record);
        vqm_statlog_getter_t getter;
        vqm_bigdata_record_t device_change_record;
        vqm_bigdata_record_t hangup_record;
    } bigdata;
    struct {
        void (*reset)();
        int (*report)(uint32_t, uint32_t code, uint32_t, uint32_t detail, uint32_t line);
    } dmd;
    vqm_tap_ops_t tx_micin, tx_codecin, rx_spkout, rx_codecout;
};

// The loaded library and its entry points; all null while there is none.
struct vqm_lib_info_t {
    void* lib_handle;
    void (*qcom_mvm_cmd_proc)(int direction, int command);
    void (*adsp_voice_dfx_set_callback)(vqm_command_entry_t entry);
    int (*adsp_vqm_common_set_param)();
    intptr_t (*set_timer_for_bigdata)(intptr_t, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t);
    intptr_t (*get_timer_for_bigdata)(intptr_t, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t);
    void (*set_voip_handle)(void* handle);
    void* (*get_voip_handle)();
};

enum FaultCode : uint32_t {
    kFaultNoHandle = 79,
    kFaultMalloc = 80,
    kFaultVersion = 81,
    kFaultFadeMalloc = 87,
    kFaultTunerFile = 88,
    kFaultTimingFile = 89,
    kFaultMemSize = 90,
};

extern "C" {

extern TALKWELL_API vqm_init_t g_vqm_init;
extern TALKWELL_API resident_info_t g_resident_info;
// Low bytes go into the monitor's call records.
extern TALKWELL_API int16_t g_bigdata_smartlvm_flag;
extern TALKWELL_API int16_t g_bigdata_smartsvm_flag;
extern vqm_callbacks_t g_vqm_callbacks;
extern vqm_lib_info_t g_vqminfo;

// ---- The library -------------------------------------------------------------

TALKWELL_API int kyr_openlibrary(const char* path);
TALKWELL_API void kyr_closelibrary();
TALKWELL_API int voice_vqm_first_init(vqm_init_t* record, int size);
TALKWELL_API int voice_vqm_deinit(vqm_init_t* record, int size);
TALKWELL_API int voice_dfx_cmd_proc(void* data, uint32_t length, int module, int command, ...);

// Forwarded to the library; without it nothing happens (0, null or, for the common parameter, -1).
TALKWELL_API void qcom_mvm_cmd_proc(int direction, int command);  // command 0: start, 1: stop
TALKWELL_API void adsp_voice_dfx_set_callback(vqm_command_entry_t entry);
TALKWELL_API int adsp_vqm_common_set_param();
TALKWELL_API intptr_t set_timer_for_bigdata(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e, intptr_t f);
TALKWELL_API intptr_t get_timer_for_bigdata(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e, intptr_t f);
TALKWELL_API void set_voip_handle(void* handle);
TALKWELL_API void* get_voip_handle();

// ---- Forwarded to the installed callbacks -------------------------------------
// Without a callback they answer 0 or their first argument.

TALKWELL_API int init_micblk_param();
TALKWELL_API int micblk_frame_count(int8_t mic_state, uint32_t disabled, uint32_t device_type);
TALKWELL_API int micblk_change_nvid_report(uint32_t device_type, const void* record, uint32_t length);

TALKWELL_API int voice_quality_device_used_count(uint32_t device_type);
// The first argument carries the new device type.
TALKWELL_API void* voice_quality_set_device_count(void* device_type, uint32_t old_device_type);
TALKWELL_API void* voice_quality_set_volume(void* info, uint32_t value);
TALKWELL_API void* voice_quality_set_3a_info(void* info);
TALKWELL_API void voice_quality_tx_frame_cnt();
TALKWELL_API void voice_quality_rx_frame_cnt();
TALKWELL_API int voice_quality_3a_feature_count(uint32_t feature, uint32_t device_type, ...);
// Code 3 is the uplink, 2 the downlink.
TALKWELL_API int voice_quality_complexity_set(uint32_t code, uint32_t microseconds);

// A failure inside the framework: (1, a FaultCode, 0, errno or another detail, source line).
TALKWELL_API int voice_3a_report_dmd(uint32_t one, uint32_t code, uint32_t zero, uint32_t detail, uint32_t line);
TALKWELL_API void dmd_report_reset_var();
TALKWELL_API int diagnose_event_fx(int32_t id, const void* report, uint32_t length);
TALKWELL_API void zelvo_voice_timecount_bigdata();

// Taps answer -1 while they aren't installed.
TALKWELL_API int vqm_tx_mic_set_param(const void* param, uint32_t length);
TALKWELL_API int vqm_tx_mic_get_param(void* param, uint32_t length);
// `data` is an array of two pointers: microphone and reference samples.
TALKWELL_API int vqm_tx_mic_process(void* context, const void* data, uint32_t samples);
TALKWELL_API int vqm_tx_mic_init(void* context);
TALKWELL_API int vqm_tx_mic_deinit(void* context);
TALKWELL_API int vqm_tx_codecin_set_param(const void* param, uint32_t length);
TALKWELL_API int vqm_tx_codecin_get_param(void* param, uint32_t length);
TALKWELL_API int vqm_tx_codecin_process(void* context, const void* data, uint32_t samples);
TALKWELL_API int vqm_tx_codecin_init(void* context);
TALKWELL_API int vqm_tx_codecin_deinit(void* context);
TALKWELL_API int vqm_rx_spkout_set_param(const void* param, uint32_t length);
TALKWELL_API int vqm_rx_spkout_get_param(void* param, uint32_t length);
TALKWELL_API int vqm_rx_spkout_process(void* context, const void* data, uint32_t samples);
TALKWELL_API int vqm_rx_spkout_init(void* context);
TALKWELL_API int vqm_rx_spkout_deinit(void* context);
TALKWELL_API int vqm_rx_codecout_set_param(const void* param, uint32_t length);
TALKWELL_API int vqm_rx_codecout_get_param(void* param, uint32_t length);
TALKWELL_API int vqm_rx_codecout_process(void* context, const void* data, uint32_t samples);
TALKWELL_API int vqm_rx_codecout_init(void* context);
TALKWELL_API int vqm_rx_codecout_deinit(void* context);

// ---- Levels and call records ---------------------------------------------------

TALKWELL_API void echodet_dfx(VqeAlgoContext* context, VqeFrameStats* stats, uint32_t device_type);
TALKWELL_API void echodet_proc_rms(int32_t* values, int32_t first_field);
TALKWELL_API void echodet_set_algo_echodet_func(vqm_echodet_getter_t getter, uint32_t size);
TALKWELL_API void voice_bigdata_set_voip_getstatlog_func(vqm_statlog_getter_t getter, uint32_t size);
TALKWELL_API int dfx_voice_get_bigdata(VqeAlgoContext* context, VqeFrameStats* stats, uint8_t* record);
TALKWELL_API void zelvo_voice_devicechange_updatebigdata(uint32_t device_type, VqeAlgoContext* context,
                                                         VqeFrameStats* stats);
TALKWELL_API void zelvo_voice_hangup_updatebigdata(VqeAlgoContext* context, VqeFrameStats* stats);

}  // extern "C"

// What both directions share: capability flags, the map from application scenes
// to call scenes, the package lists, and the miscellaneous settings of the
// parameter store.
//
// It lives from the first create to the last release. voip_init and voip_deinit
// run under the global lock; the flags and the miscellaneous settings are
// written by voip_init only and may be read without it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/xml_parser.h"
#include "talkwell/export.h"

constexpr int kVoipSceneCount = 3;
constexpr size_t kPkgNameBytes = 128;
constexpr uint32_t kMaxSupportedDevices = 12;

// Bits of the supported algorithm rates; none set means both.
constexpr uint16_t kAlgoRate16k = 1;
constexpr uint16_t kAlgoRate48k = 2;

// One call scene. Texts are owned, or null.
struct voip_appscene_mapping_t {
    int32_t id;        // -1: free entry
    int32_t priority;  // the lowest wins; -1: can't be picked
    char* name;
    char* app_scenes;  // "{call,video}"
};

struct pkg_name_list_t {
    int32_t count;
    char** names;  // count slots, null where the file gave fewer names
};

// Which devices the DSP leaves to this library. The DSP gets this record as it is.
struct voip_supported_devices_t {
    uint32_t count;
    uint32_t devices[kMaxSupportedDevices];
};
static_assert(sizeof(voip_supported_devices_t) == 52);

// The first 40 values of set 0.
struct voip_misc_nv_t {
    int16_t ul_bypass_gain_db;  // of sound that passes by the algorithms
    int16_t dl_bypass_gain_db;
    uint16_t support_rates;  // kAlgoRate16k, kAlgoRate48k
    uint16_t mic_check_enable;
    uint16_t ignore_app_bypass;
    uint16_t md_fade_params;      // fade after a music decision: low byte frames of loudness, high byte frames a step
    uint16_t rms_print_interval;  // ms; 0: never
    uint16_t algo_type_config;    // no effect
    uint16_t reserved[6];
    voip_supported_devices_t supported;
};
static_assert(sizeof(voip_misc_nv_t) == 80);
static_assert(offsetof(voip_misc_nv_t, supported) == 28);

extern "C" {

extern bool g_voip_scene_support;  // the phone knows call scenes
extern bool g_ap_algo_enable;      // this library may process calls
extern voip_appscene_mapping_t g_voip_appscene_mappings[kVoipSceneCount];
extern pkg_name_list_t g_pkg_name_lists[2];  // block list, white list
extern char g_cur_pkg_name[kPkgNameBytes];   // the calling application; outlives the rest
extern voip_misc_nv_t g_voip_misc_nv;

TALKWELL_API void voip_init();
TALKWELL_API void voip_deinit();

// Whether the current package may use the 48 kHz algorithm.
TALKWELL_API bool voip_pkg_is_allow_48k_algo();

// Fills the miscellaneous settings and tells the DSP the supported devices; 0 or -22.
TALKWELL_API int parse_voip_misc_nv();
// Tells the DSP that this library processes no device.
TALKWELL_API void clear_ap_spt_dev_to_dsp();

// {uplink, downlink} in dB; `capacity` is the room of `gains` in values.
TALKWELL_API void get_ap_algo_bypass_gain(int16_t* gains, int capacity);
// The device codes, 12 slots of which `count` are used.
TALKWELL_API const uint32_t* get_ap_algo_supported_devices(uint32_t* count);
TALKWELL_API uint16_t get_ap_algo_support_rates();
TALKWELL_API uint16_t get_md_fade_params();
TALKWELL_API uint16_t get_rms_print_interval();
TALKWELL_API uint16_t get_algo_type_config();
TALKWELL_API bool is_mic_check_enabled();
TALKWELL_API bool ignore_app_bypass();

// The callbacks that read the two XML files. The context of the second is the pair of lists.
int parse_voip_appscene_mapping_xml(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void* context);
int parse_pkg_name_list(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void* lists);

}  // extern "C"

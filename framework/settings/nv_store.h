// The tuned parameter sets of all devices, scenes and rates, read once from the
// product's XML file, and the large weight files of the neural modules.
//
// A set is found by its id. Each call scene has a group of base sets, one for
// each device and condition, and behind them their variants for 48 kHz:
//
//     0            miscellaneous settings (shared_config.h)
//     1 to 18      call scene 0, the default;  for 48 kHz   19 to  90
//    91 to 107     call scene 1;               for 48 kHz  108 to 175
//   176 to 193     call scene 2;               for 48 kHz  194 to 265
//
// The 48 kHz variants of a group come in four blocks of the group's size: no
// music, music in the uplink, in the downlink, in both.
//
// The store changes only in voip_nv_parameters_init and _deinit, which run under
// the global lock while no handle lives.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/vqe/vqe.h"
#include "platform/xml_parser.h"
#include "talkwell/export.h"

constexpr uint32_t NVID_MISC = 0;
constexpr uint32_t NVID_MAX = 266;

// The default scene's base sets. 13 to 17 are never chosen here.
enum BaseNvid : int32_t {
    kNvidHandset = 1,
    kNvidHeadset = 2,
    kNvidHeadphones = 3,
    kNvidHandsfree = 4,
    kNvidUsbHeadset = 5,
    kNvidBluetooth = 6,
    kNvidBluetoothCar = 7,
    kNvidBluetoothNrec = 8,
    kNvidHandsetAndHandsfree = 9,
    kNvidHandsetAndHandsfreeMicError = 10,
    kNvidHandsetMicError = 11,
    kNvidHandsfreeMicError = 12,
    kNvidHearingAid = 18,
};

constexpr int kMusicDecisions = 4;

struct NvGroup {
    int32_t first;
    int32_t count;  // base sets
    int32_t first_48k;

    constexpr int32_t first_music() const { return first_48k + count; }
    constexpr int32_t end() const { return first_48k + kMusicDecisions * count; }
};
constexpr NvGroup kNvGroups[] = {{1, 18, 19}, {91, 17, 108}, {176, 18, 194}};  // by call scene

struct nv_index_t {
    uint32_t nvid;
    uint16_t index;
};

// `count` sets in file order, each of n + 2 values: its id twice (0xFFFF twice
// when its text was bad), then the parameters.
struct nv_param_info_t {
    uint16_t* buffer;
    size_t n;
    uint16_t count;
    nv_index_t* ni_map;  // count entries
};

extern "C" {

extern nv_param_info_t param_info;

// Fills the store; 0 or the error of the last file that was tried.
TALKWELL_API int voip_nv_parameters_init();
TALKWELL_API void voip_nv_parameters_deinit();

// The set's parameters, or null; `bytes` may be null.
TALKWELL_API const uint16_t* get_voip_nv_parameters(uint32_t nvid, size_t* bytes);
// Bytes of one set's parameters, 1024 while the store is empty.
TALKWELL_API size_t get_voip_one_nv_bytes();

// The 48 kHz variant of a base set for the music decisions {uplink, downlink}.
// Ids outside the three groups come back unchanged.
TALKWELL_API int get_voip_48k_nvid(const uint8_t music[2], int nvid);
// The variant without music of a 48 kHz set.
TALKWELL_API int to_non_md_nvid(int nvid);

// Loads the weight files. One that is missing or hasn't its exact size leaves its
// slot null. The steering slot belongs to nobody here.
TALKWELL_API void get_voip_bin_params(VqeBinParams* bin);
TALKWELL_API void free_voip_bin_params(VqeBinParams* bin);
// The float chains refuse a stage without its weights. In this copy of a set the direction's are switched off.
void drop_stages_without_weights(VqeVoiceParams* params, const VqeBinParams* bin, bool is_uplink);

// The callback that reads the parameter file; `info` is an nv_param_info_t.
int parse_nv_parameters(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void* info);

}  // extern "C"

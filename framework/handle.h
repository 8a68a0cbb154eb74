// The processing handle of a direction, and the lock under which everything in
// the framework runs.
//
// Life of a handle: created, configured, parameter set read, ready. Only a
// ready handle runs the algorithms; in any other state frames pass by them.
#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "algo/vqe/vqe.h"
#include "framework/diagnostics/diagnostics.h"
#include "framework/diagnostics/statistics.h"
#include "framework/monitor/monitor_bridge.h"
#include "framework/path/frame_path.h"
#include "framework/path/mic_check.h"
#include "framework/path/music_fade.h"
#include "framework/path/transform.h"
#include "framework/pcm/frame_adaptor.h"
#include "framework/settings/nv_store.h"
#include "framework/stream.h"
#include "talkwell/export.h"

enum HandleState : int32_t {
    kStateNone = 0,        // still being made
    kStateCreated = 1,     // knows nothing of its streams yet
    kStateConfigured = 2,  // set_config placed the direction in this library
    kStateNvRead = 3,      // a parameter set lies in nv_params
    kStateReady = 4,       // the algorithms accepted it
};

// Zero-filled when it is created. Buffers come from malloc and belong to the handle.
struct algo_handle_t {
    void* algo_mem;                  // the entry layer's memory, mem_size.chanSize bytes
    int32_t use_count[kDirections];  // creates not yet released
    uint32_t device;                 // output device
    uint32_t device_mask;
    int32_t nvid;               // parameter set in force; -1 after the algorithms refused one
    const VqeVersion* version;  // null when the query failed
    VqeMemSize mem_size;
    VqeIoChannels io_channels[kDirections];
    int32_t state;      // HandleState
    uint8_t is_uplink;  // made by the uplink's create

    // Every algorithm channel of one frame.
    void* algo_buf_head;
    size_t algo_buf_bytes;
    void* scratch;

    // The host's streams.
    size_t stream_byte_lap[kStreamTypes];  // bytes of one algorithm frame time
    uint32_t pcm_bpf[kStreamTypes];        // bytes of one sample of all channels
    pcm_config_t pcm_config[kStreamTypes];

    // The algorithm side.
    algo_config_t algo_config;
    size_t algo_byte_lap[kStreamTypes];  // bytes of one algorithm frame

    bypass_t bypass[kDirections];
    transform_info_t transform_info;

    void* nv_params;  // the current parameter set, a VqeVoiceParams
    size_t nv_bytes;
    VqeBinParams bin_params;
    VqeAlgoContext ctx;
    resident_info_t* resident;

    algo_adaptor_t* adaptor[kDirections];
    size_t last_frames[kDirections];  // host frame counts of the last process call
    size_t last_ref_frames;

    uint64_t debug_mask;
    dump_state_t dump;
    uint32_t process_count[kDirections];
    tuner_state_t tuner;
    statis_info_t statis;

    VqeFrameStats frame_stats;
    uint8_t last_music[kDirections];  // as last believed: it chooses the set
    uint32_t unjudged_music_frames;   // after an Init: so long may music pass for a voice
    VqeSysConfig sys_config;
    mic_check_state_t mic_check;
    rms_state_t rms;
    md_fade_state_t md_fade[kDirections];

    // The byte laps, resamplers and channel blocks above belong together. While false, the host's input goes
    // straight to its output.
    bool geometry_valid;

    // What the algorithms were last initialised for. A set that differs in it needs another Init.
    bool algo_initialised;
    VqeSysConfig init_config;
    uint32_t init_fixed_path;

    // The set that is meant for the call as it is, and those that proved missing or were refused with this device,
    // scene and settings.
    int32_t wanted_nvid;
    std::bitset<NVID_MAX> unusable_nvids;

    nv_reselect_t nv_reselect;
    uint32_t refused_calls[kDirections];  // process calls that found the handle not ready
    size_t algo_samples[kDirections];     // what get_frame_in found for the last host buffer
};

// Held by every module operation, across all work on a frame. Functions that
// run inside an operation never take it.
extern std::mutex g_voip_lock;
extern "C" TALKWELL_API void voip_lock();
extern "C" TALKWELL_API void voip_unlock();

// Holds it to the end of the scope.
struct VoipLock {
    VoipLock() { voip_lock(); }
    VoipLock(const VoipLock&) = delete;
    ~VoipLock() { voip_unlock(); }
};

extern "C" {

extern algo_handle_t* g_handle;         // created last, of either direction: the parameter setters act on it
extern algo_handle_t* g_handle1;        // created last for a downlink
extern algo_handle_t* g_uplink_handle;  // created last for an uplink
extern uint32_t g_voip_handle_count;    // live handles; the first and the last one own the shared configuration

TALKWELL_API int32_t voip_algo_uplink_create(void** handle);
TALKWELL_API int32_t voip_algo_downlink_create(void** handle);
TALKWELL_API int32_t voip_algo_uplink_release(void* handle);
TALKWELL_API int32_t voip_algo_downlink_release(void* handle);

int32_t algo_create_pre_check(void** handle, uint32_t direction);
int32_t create_handle(void** handle);
int32_t algo_init(algo_handle_t* handle);
int32_t alloc_buffer_for_nv(algo_handle_t* handle);
void algo_init_buf_free(algo_handle_t* handle);
void algo_create_last_init(algo_handle_t* handle, uint32_t direction);
void clear_pcm_config(algo_handle_t* handle, bool is_uplink);
void destroy_adaptor(algo_handle_t* handle, uint32_t direction);

}  // extern "C"

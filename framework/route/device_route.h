// Which parameter set a direction runs with. Output device, VoIP scene,
// Bluetooth, hearing aid, faulty microphones and, at 48000 Hz, music choose its
// id; the set says how many channels the algorithms want and how long their
// frame is, and everything on the way of a frame is sized from that.
#pragma once

#include <cstdint>

#include "algo/vqe/vqe.h"
#include "talkwell/export.h"

struct algo_handle_t;

extern "C" {

// The device of the last set_device of either direction.
extern uint32_t g_device_mode;

TALKWELL_API int32_t voip_algo_set_device(void* handle, uint32_t in_device, uint32_t out_device);

// The caller holds g_voip_lock and has no frame in work: buffers move.
//   reinit   initialise the algorithms anew, not only their parameters
//   force    also when the selected set is the one in force
//
// A special set (for a scene, music, a faulty microphone, a hearing aid, ...) that the phone lacks or the algorithms
// refuse never costs the call its enhancement: the nearest other set goes on, at last the device's own. The next try
// waits for another device, scene or setting: it may take an Init, which costs the canceller what it has learnt.
TALKWELL_API int32_t update_nv_params(algo_handle_t* handle, bool reinit, bool force);

// For a set that the algorithms took, but under which they refuse frames. Only a special one has others that may take
// its place; the next update chooses among them.
bool has_special_nv_params(const algo_handle_t* handle);
void give_up_nv_params(algo_handle_t* handle, int32_t reason);

TALKWELL_API int32_t get_nvid_by_scene(int32_t nvid, int32_t scene_cur, int32_t scene_new);
TALKWELL_API bool voip_algo_is_device_supported(uint32_t device);

// For the monitor: the handle that it holds, or the last downlink handle; null without one.
TALKWELL_API VqeAlgoContext* get_algo_instance_for_dfx();
TALKWELL_API VqeFrameStats* get_algo_info_for_dfx();
TALKWELL_API uint32_t get_dev_type_for_dfx();

}  // extern "C"

// How a phone's audio layer drives Talkwell: it loads libtalkwell.so, looks up
// the two descriptors by name and calls their operations.
//
// Life of a direction: create, set_config, then process for every 20 ms buffer;
// set_device on each change of route; release. The operations may be called
// from different threads. This header is C11 as well as C++.
//
// Once set_config has answered 0, a call doesn't fail for the phone's settings: where
// the parameter set of a device is missing or refused, the sound passes by untreated,
// and only the log tells.
#pragma once

#include <assert.h>
#include <stddef.h>
#include <stdint.h>

#include "talkwell/export.h"

#ifdef __cplusplus
extern "C" {
#endif

// Who processes a direction, by the rate of the algorithms: [0] 16000 Hz, [1] 48000 Hz.
// 0: this library, 1: the audio DSP. Both are 1 until the host writes them, before set_config.
extern TALKWELL_API uint8_t g_algo_place_by_rate[2];

// Output devices. The phone's parameter set 0 lists those that this library processes;
// every other one counts as kDeviceBluetoothSco.
enum voip_device_t {
    kDeviceHandset = 0x1,
    kDeviceHandsfree = 0x2,  // may play together with the handset: 0x3
    kDeviceHeadset = 0x4,
    kDeviceHeadphones = 0x8,  // without a microphone
    kDeviceBluetoothSco = 0x10,
    kDeviceBluetoothScoHeadset = 0x20,
    kDeviceBluetoothScoCar = 0x40,
    kDeviceUsbHeadset = 0x4000000,
    kDeviceUsbHeadsetAlias = 0x20800000,  // treated in the same way
};

// The host's stream format, little-endian. Only these fields are read; a host
// passes the whole record with zeros elsewhere.
typedef struct voip_stream_format_t {
    uint32_t sample_rate;  // Hz; uplink: microphones, downlink: far end
    uint8_t reserved_4[12];
    uint32_t ref_sample_rate;  // echo reference of the uplink: the same
    int16_t ref_channels;
    uint8_t reserved_22[494];
    uint32_t out_sample_rate;  // downlink output: the same as sample_rate, or 0
} voip_stream_format_t;
static_assert(offsetof(voip_stream_format_t, ref_sample_rate) == 16, "the layout that hosts rely on");
static_assert(offsetof(voip_stream_format_t, ref_channels) == 20, "the layout that hosts rely on");
static_assert(offsetof(voip_stream_format_t, out_sample_rate) == 516, "the layout that hosts rely on");

// Writes the value of a key (at most `size` bytes with its terminator); 0 when it did.
typedef int (*voip_para_callback_t)(const char* key, char* value, size_t size);

// All results are 0 or a negative errno value.
typedef struct voip_module_ops_t {
    // `handle` is the address of the host's variable for this direction: null at first, or a live handle.
    // -95: the phone's files leave no device to this library.
    int32_t (*create)(void** handle);
    int32_t (*release)(void* handle);
    // -95: the audio DSP processes this direction, the host has created it twice, the rate is no multiple of
    // 1000 Hz, or the downlink's output has another. At 0 the route is set too; only out_device counts.
    int32_t (*set_config)(void* handle, const voip_stream_format_t* format, uint32_t in_device, uint32_t out_device);
    void* slots_3_4[2];
    int32_t (*set_device)(void* handle, uint32_t in_device, uint32_t out_device);
    void* slot_6;
    // For both directions, whatever the handle. To be said between the first create and set_config:
    //   "VOIP_PKGNAME=com.example.call"  the application. Unless the phone's voip_pkg_list.xml allows it 48 kHz, its
    //                                    uplinks get the parameter sets for 16 kHz.
    //   "VOIP_APPSCENE=voice_call"       the kind of call. Said later, it reaches only the direction that was created
    //                                    last; the other one follows with its next device.
    int (*setParameter)(void* handle, const char* text);
    char* (*getParameter)(void* handle, const char* text);  // the caller frees the answer
    // One buffer of 20 ms for each stream, interleaved 16-bit samples.
    // Uplink: in = {4 microphones, echo reference}, out = {4 channels}. Downlink: in = {far end}, out = {loudspeaker}.
    int32_t (*process)(void* handle, const voip_stream_format_t* format, void** in, void** out);
    int32_t (*process_again)(void* handle, const voip_stream_format_t* format, void** in, void** out);
    void* slots_11_12[2];
    int (*register_para_callback)(voip_para_callback_t callback);
    void* slots_14_15[2];
} voip_module_ops_t;
static_assert(sizeof(voip_module_ops_t) == 16 * sizeof(void*), "the layout that hosts rely on");

typedef struct voip_module_t {
    float version[2];
    uint64_t reserved_8;
    uint32_t code;
    uint32_t reserved_20;
    const voip_module_ops_t* ops;
} voip_module_t;
static_assert(sizeof(voip_module_t) == 32, "the layout that hosts rely on");

extern TALKWELL_API const voip_module_t module_voip_tx;  // uplink: microphones to the far end
extern TALKWELL_API const voip_module_t module_voip_rx;  // downlink: far end to the loudspeaker

#ifdef __cplusplus
}
#endif

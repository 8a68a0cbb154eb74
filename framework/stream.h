// What the host's streams look like, at which rate the algorithms run, and
// where a direction is processed: here or on the audio DSP.
//
// Two byte counts must not be mixed up: those of the host's streams (host rate,
// host channels, host sample format) and those of the algorithm side
// (algorithm rate, algorithm channels, 16-bit samples).
#pragma once

#include <cstddef>
#include <cstdint>

#include "talkwell/export.h"
#include "talkwell/module.h"

struct algo_handle_t;

enum Direction : uint32_t { kUplink = 0, kDownlink = 1, kDirections = 2 };

constexpr const char* direction_name(uint32_t direction)
{
    return direction == kUplink ? "UL" : "DL";
}

// The index of every per-stream array of a handle.
enum StreamType : int {
    kUplinkIn = 0,     // microphones, interleaved
    kUplinkOut = 1,    // to the far end
    kEchoRef = 2,      // what the loudspeaker plays, for the echo cancellers
    kDownlinkIn = 3,   // from the far end
    kDownlinkOut = 4,  // to the loudspeaker
    kStreamTypes = 5,
};

// The stream types of a direction: first <= type < end.
struct StreamRange {
    int first, end;
};
constexpr StreamRange stream_range(bool is_uplink)
{
    return is_uplink ? StreamRange{kUplinkIn, kDownlinkIn} : StreamRange{kDownlinkIn, kStreamTypes};
}

// Input streams go from the host's rate to the algorithm's, output streams back.
constexpr bool is_input_stream(int type)
{
    return type != kUplinkOut && type != kDownlinkOut;
}

enum PcmFormat : uint32_t { kPcm16 = 0, kPcm32 = 1, kPcm24In32 = 3 };

// A stream in the terms of the host's audio layer. Format 1 is 16-bit PCM.
struct audio_config_t {
    uint32_t sample_rate;
    uint32_t channel_mask;
    uint32_t format;
};

// A stream in PCM terms; all zero while it isn't configured.
struct pcm_config_t {
    uint32_t channels;
    uint32_t rate;    // Hz
    uint32_t format;  // PcmFormat
};

// What one set_config call asks for.
struct voip_config_t {
    pcm_config_t pcm;
    audio_config_t audio;
    size_t ec_ref_channels;
    uint32_t direction;
};

// The algorithm side, 16-bit samples.
struct algo_config_t {
    uint16_t channels[kStreamTypes];
    uint32_t rate;     // 16000 or 48000 Hz; 0 until chosen
    size_t frame_lap;  // samples per channel of one algorithm frame
    size_t time_lap;   // milliseconds of one algorithm frame
};

extern "C" {

// What the DSP was last told: low half uplink, high half downlink; 1 in a half
// means that the DSP processes that direction.
extern uint32_t g_voip_algo_type;

TALKWELL_API int32_t voip_algo_uplink_set_config(void* handle, const voip_stream_format_t* format, uint32_t in_device,
                                                 uint32_t out_device);
TALKWELL_API int32_t voip_algo_downlink_set_config(void* handle, const voip_stream_format_t* format, uint32_t in_device,
                                                   uint32_t out_device);

TALKWELL_API int32_t set_config_precheck(const algo_handle_t* handle, const voip_config_t* vconfig);
TALKWELL_API void audio_config2pcm_config(pcm_config_t* pcm, const audio_config_t* audio);
TALKWELL_API uint32_t audio_format2pcm_format(uint32_t audio_format);
TALKWELL_API bool check_pcm_config(const algo_handle_t* handle, bool is_uplink);
// The rate only rises, except that a package on the block list brings an uplink back to 16000 Hz.
TALKWELL_API void set_algo_rate(algo_config_t* config, uint32_t in_rate, bool is_uplink);
TALKWELL_API int32_t choose_algo_type_by_rate(const algo_handle_t* handle, bool is_uplink);
TALKWELL_API void set_pcm_bpf(algo_handle_t* handle, bool is_uplink);

// Samples per channel, and bytes, that one algorithm frame time takes at a rate.
TALKWELL_API uint32_t get_frame_lap_by_rate(const algo_handle_t* handle, uint32_t rate);
TALKWELL_API size_t get_byte_lap(const algo_handle_t* handle, uint32_t rate, uint32_t bytes_per_sample,
                                 uint32_t channels);
TALKWELL_API size_t get_byte_lap_by_pcm_config(const algo_handle_t* handle, const pcm_config_t* pcm);

}  // extern "C"

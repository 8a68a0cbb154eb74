// set_config: the host's stream format becomes the handle's stream configurations,
// the algorithm rate is chosen, and the direction stays here or goes to the DSP.
#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <optional>

#include "framework/base/log.h"
#include "framework/dsp/dsp_channel.h"
#include "framework/handle.h"
#include "framework/route/device_route.h"
#include "framework/settings/shared_config.h"

namespace {

constexpr const char* kTag = "talkwell";

constexpr uint32_t kUplinkChannelMask = 0x8000000F;    // index mask, channels 0 to 3
constexpr uint32_t kDownlinkChannelMask = 0x00000001;  // position mask, one channel
constexpr uint32_t kAudioFormat16 = 1;
constexpr uint32_t kAudioFormat32 = 3;
constexpr uint32_t kAudioFormat24In32 = 4;
constexpr uint32_t kAudioFormatsIn16[] = {0x0D000000, 0x3D000001};  // no plain samples, but in words of 16 bits

// The top two bits of a channel mask say how to read the rest.
constexpr uint32_t kMaskIsIndex = 2;
constexpr uint32_t kMaskIsPosition = 0;
constexpr uint32_t kIndexBits = 0x3FFFFFFF;
// Leaves out bits 24 to 27, so that a position mask such as 0x0F000001 counts as one channel, not
// five.
constexpr uint32_t kPositionBits = 0x30FFFFFF;

// The host decides the rate and the number of reference channels; the other channel counts and the
// sample formats are fixed. Without the test for a positive count, a -1 would turn into a huge
// number that isn't 0 and would get past check_pcm_config.
voip_config_t make_config(const voip_stream_format_t& format, uint32_t direction)
{
    const uint32_t rate = format.sample_rate;
    if (direction == kDownlink) {
        return {{1, rate, kPcm16}, {rate, kDownlinkChannelMask, kAudioFormat16}, 0, kDownlink};
    }
    // No channel, or a negative count, leaves the reference unconfigured, which check_pcm_config refuses.
    const size_t references = format.ref_channels > 0 ? static_cast<size_t>(format.ref_channels) : 0;
    return {{4, rate, kPcm16}, {rate, kUplinkChannelMask, kAudioFormat16}, references, kUplink};
}

// The pcm half describes the side of microphones and loudspeaker, the audio half the side of the
// far end. The echo reference has no format of its own from the host and takes the uplink's rate
// with 16-bit samples. The handle is overwritten before anything is checked, so the caller must
// keep the old values for a refusal.
void store_stream_configs(algo_handle_t& handle, const voip_config_t& vconfig)
{
    if (vconfig.direction == kUplink) {
        handle.pcm_config[kUplinkIn] = vconfig.pcm;
        audio_config2pcm_config(&handle.pcm_config[kUplinkOut], &vconfig.audio);
        handle.pcm_config[kEchoRef] = {static_cast<uint32_t>(vconfig.ec_ref_channels), vconfig.pcm.rate, kPcm16};
    } else {
        handle.pcm_config[kDownlinkOut] = vconfig.pcm;
        audio_config2pcm_config(&handle.pcm_config[kDownlinkIn], &vconfig.audio);
    }
}

// Must follow set_algo_rate: the taps get the rate of the algorithm, which can differ from the
// host's.
void tell_taps_the_rate(uint32_t rate, bool is_uplink)
{
    const uint32_t param[2] = {1, rate};
    if (is_uplink) {
        vqm_tx_mic_set_param(param, sizeof param);
        vqm_tx_codecin_set_param(param, sizeof param);
    } else {
        vqm_rx_codecout_set_param(param, sizeof param);
        vqm_rx_spkout_set_param(param, sizeof param);
    }
}

// Everything of set_config that needs the lock. 0: the direction is processed here.
//   out_rate   what the downlink's output shall have; 0: the input's rate
int32_t configure(algo_handle_t& handle, const voip_config_t& vconfig, uint32_t out_rate)
{
    const bool is_uplink = vconfig.direction == kUplink;
    // The precheck changes nothing in the handle, so its refusal needs no undoing.
    const int32_t refused = set_config_precheck(&handle, &vconfig);
    if (refused != 0) {
        return refused;
    }
    // Copies the old stream configurations and rate at this point, before they are overwritten,
    // and puts them back on refusal. The rate matters as much as the streams: a refused downlink
    // that left 48000 behind would make set_algo_rate take that as decided, and a following 16000
    // Hz downlink would run at 48000.
    const auto refuse = [&handle, streams = std::to_array(handle.pcm_config),
                         algo_rate = handle.algo_config.rate](int32_t result) {
        std::ranges::copy(streams, handle.pcm_config);
        handle.algo_config.rate = algo_rate;
        return result;
    };
    store_stream_configs(handle, vconfig);
    // A rate of 0 gets this far, since 0 is a multiple of 1000, and is refused here.
    if (!check_pcm_config(&handle, is_uplink)) {
        return refuse(-EINVAL);
    }
    set_algo_rate(&handle.algo_config, handle.pcm_config[is_uplink ? kUplinkOut : kDownlinkIn].rate, is_uplink);
    // A result of 1 means that the DSP has already been told, so the refusal below has to be
    // limited to directions processed here. Their output must have the input's rate; on the DSP
    // the two may differ.
    const bool is_for_dsp = choose_algo_type_by_rate(&handle, is_uplink) == 1;
    if (!is_for_dsp && out_rate != 0 && out_rate != vconfig.pcm.rate) {
        LOG_WARN(kTag, "[%{public}s] output rate %{public}u is not the input's, %{public}u",
                 direction_name(vconfig.direction), out_rate, vconfig.pcm.rate);
        return refuse(-EOPNOTSUPP);
    }
    // From here on the new configuration stays, whether the direction runs here or on the DSP, so
    // whatever was derived from the old one no longer holds.
    handle.geometry_valid = false;
    if (is_for_dsp) {
        // Not passed through refuse: the streams and the rate stay stored, but the handle's state
        // doesn't advance. The host gets the same code as for an unsupported format.
        return -EOPNOTSUPP;
    }
    set_pcm_bpf(&handle, is_uplink);
    open_nca_dump_files_direct(&handle, is_uplink);
    handle.state = kStateConfigured;
    tell_taps_the_rate(handle.algo_config.rate, is_uplink);
    return 0;
}

uint32_t bytes_per_sample(uint32_t pcm_format)
{
    return alsa_pcm_format_to_bits(pcm_format) / 8;
}

void log_config(const voip_config_t& vconfig, const char* function)
{
    const pcm_config_t& pcm = vconfig.pcm;
    const audio_config_t& audio = vconfig.audio;
    if (vconfig.direction == kUplink) {
        // The texts of the two directions differ in the padding before [AUDIO], so merging them
        // would change the log.
        LOG_LINE(kPhoneLogInfo, nullptr, function,
                 "[%{public}s] [PCM] channels/rate/format: %{public}u/%{public}u/0x%{public}x; "
                 "        [AUDIO] channel mask/rate/format: 0x%{public}x/%{public}u/0x%{public}x; "
                 "EC ref channels: %{public}zu",
                 "UL", pcm.channels, pcm.rate, pcm.format, audio.channel_mask, audio.sample_rate, audio.format,
                 vconfig.ec_ref_channels);
    } else {
        LOG_LINE(kPhoneLogInfo, nullptr, function,
                 "[%{public}s] [PCM] channels/rate/format: %{public}u/%{public}u/0x%{public}x; "
                 "         [AUDIO] channel mask/rate/format: 0x%{public}x/%{public}u/0x%{public}x; "
                 "EC ref channels: %{public}zu",
                 "DL", pcm.channels, pcm.rate, pcm.format, audio.channel_mask, audio.sample_rate, audio.format,
                 vconfig.ec_ref_channels);
    }
}

// `function` is the operation in whose name the lines are logged.
int32_t set_config(void* vhandle, const voip_stream_format_t* format, uint32_t in_device, uint32_t out_device,
                   uint32_t direction, const char* function)
{
    // Held in an optional so that it can be released before the end of the function; an early
    // return releases it too.
    std::optional<VoipLock> lock(std::in_place);
    if (vhandle == nullptr || format == nullptr) {
        LOG_LINE(kPhoneLogError, nullptr, function, "vhandle or format is nullptr");
        return -EINVAL;
    }
    if (direction == kUplink) {
        LOG_LINE(kPhoneLogInfo, nullptr, function, "in device: 0x%{public}x, out device: 0x%{public}x", in_device,
                 out_device);
    } else {
        LOG_LINE(kPhoneLogInfo, nullptr, function, "in device: %{public}d, out device: %{public}d", in_device,
                 out_device);
    }
    const voip_config_t vconfig = make_config(*format, direction);
    // The uplink passes 0, which switches off the comparison of output and input rate in
    // configure.
    const uint32_t out_rate = direction == kDownlink ? format->out_sample_rate : 0;
    const int32_t ret = configure(*static_cast<algo_handle_t*>(vhandle), vconfig, out_rate);
    lock.reset();  // set_device takes it itself
    if (ret != 0) {
        return ret;
    }
    // Reached for a direction that is processed here; refusals and DSP placement have returned
    // above. The lock is free between configure and this call, so another thread can get in before
    // the devices are set.
    voip_algo_set_device(vhandle, in_device, out_device);
    log_config(vconfig, function);
    return 0;
}

}  // namespace

extern "C" {

// Each direction replaces its own half and leaves the other, so the value must be kept from one
// configuration to the next.
uint32_t g_voip_algo_type;

int32_t voip_algo_uplink_set_config(void* handle, const voip_stream_format_t* format, uint32_t in_device,
                                    uint32_t out_device)
{
    return set_config(handle, format, in_device, out_device, kUplink, __func__);
}

int32_t voip_algo_downlink_set_config(void* handle, const voip_stream_format_t* format, uint32_t in_device,
                                      uint32_t out_device)
{
    return set_config(handle, format, in_device, out_device, kDownlink, __func__);
}

int32_t set_config_precheck(const algo_handle_t* handle, const voip_config_t* vconfig)
{
    if (handle == nullptr || vconfig == nullptr) {
        LOG_ERROR(kTag, "handle or vconfig is nullptr");
        return -EINVAL;
    }
    // Comes before the use count, which is indexed by the direction. The type is unsigned, so one
    // comparison covers the range.
    if (vconfig->direction >= kDirections) {
        LOG_ERROR(kTag, "invalid direct: %{public}d", vconfig->direction);
        return -EINVAL;
    }
    // One use passes, however often it is configured; a second create in the same direction makes
    // the count 2 and blocks it.
    if (handle->use_count[vconfig->direction] >= 2) {
        LOG_WARN(kTag, "[%{public}s] configured yet. Process only ONE stream", direction_name(vconfig->direction));
        return -EOPNOTSUPP;
    }
    // A millisecond must be a whole number of samples, or frames and buffers never meet.
    const uint32_t rate = vconfig->audio.sample_rate;
    // 22050 Hz would be 22.05 samples in a millisecond. A rate of 0 passes here and is left to
    // check_pcm_config.
    if (rate % 1000 != 0) {
        if (rate == 44100) {
            LOG_WARN(kTag, "[%{public}s] rate 441000 is not supported yet", direction_name(vconfig->direction));
        } else {
            LOG_WARN(kTag, "[%{public}s] rate %{public}u is no multiple of 1000", direction_name(vconfig->direction),
                     rate);
        }
        return -EOPNOTSUPP;
    }
    return 0;
}

void audio_config2pcm_config(pcm_config_t* pcm, const audio_config_t* audio)
{
    // 0x8000000F has the kind 2 and four bits set, so four channels. 0x40000001 has the kind 1,
    // which is neither, and gives 0 channels, which check_pcm_config refuses.
    const uint32_t mask_kind = audio->channel_mask >> 30;
    const uint32_t bits = mask_kind == kMaskIsIndex      ? audio->channel_mask & kIndexBits
                          : mask_kind == kMaskIsPosition ? audio->channel_mask & kPositionBits
                                                         : 0;
    *pcm = {static_cast<uint32_t>(std::popcount(bits)), audio->sample_rate, audio_format2pcm_format(audio->format)};
}

// Has no failure result: an unknown format is logged and replaced by a guess at its word size, 16
// bits for the two listed above and 32 for the rest.
uint32_t audio_format2pcm_format(uint32_t audio_format)
{
    switch (audio_format) {
        case kAudioFormat16:
            return kPcm16;
        case kAudioFormat32:
            return kPcm32;
        case kAudioFormat24In32:
            return kPcm24In32;
        default:
            break;
    }
    const bool in_16 = std::find(std::begin(kAudioFormatsIn16), std::end(kAudioFormatsIn16), audio_format) !=
                       std::end(kAudioFormatsIn16);
    const uint32_t pcm_format = in_16 ? kPcm16 : kPcm32;
    LOG_ERROR(kTag, "unsupported audio format(0x%{public}x). Use pcm format '0x%{public}x' instead", audio_format,
              pcm_format);
    return pcm_format;
}

// Covers all streams of one direction, types 0 to 2 for the uplink and 3 to 4 for the downlink,
// and stops at the first bad one. An uplink without reference channels fails at type 2.
bool check_pcm_config(const algo_handle_t* handle, bool is_uplink)
{
    const StreamRange types = stream_range(is_uplink);
    for (int type = types.first; type < types.end; ++type) {
        const pcm_config_t& pcm = handle->pcm_config[type];
        const bool known_format = pcm.format == kPcm16 || pcm.format == kPcm32 || pcm.format == kPcm24In32;
        if (pcm.channels == 0 || pcm.rate == 0 || !known_format) {
            LOG_ERROR(kTag,
                      "invalid pcm config[%{public}d], rate: %{public}u, channels: %{public}u, "
                      "                format: 0x%{public}x",
                      type, pcm.rate, pcm.channels, pcm.format);
            return false;
        }
    }
    return true;
}

void set_algo_rate(algo_config_t* config, uint32_t in_rate, bool is_uplink)
{
    // Any rate that is already set binds the downlink, even one from its own earlier
    // configuration: 16000 first and 48000 later stays at 16000.
    if (!is_uplink && config->rate != 0) {
        LOG_DEBUG(kTag, "uplink has made the decision, in_rate: %{public}u, algo rate: %{public}u", in_rate,
                  config->rate);
        return;
    }
    constexpr uint32_t kBothRates = kAlgoRate16k | kAlgoRate48k;
    // Bits other than the two rates are dropped. If neither is left, both count as supported, so a
    // missing setting doesn't leave the algorithm without a rate.
    uint32_t bits = get_ap_algo_support_rates() & kBothRates;
    if (bits == 0) {
        bits = kBothRates;
    }
    // With both rates supported, 16000 Hz and below run at 16000 and anything above, such as
    // 32000, at 48000. With one supported, that one is taken whatever the stream has.
    const bool use_48k = bits == kAlgoRate48k || (bits == kBothRates && in_rate > 16000);
    const uint32_t rate = use_48k ? 48000 : 16000;
    if (rate > config->rate) {
        config->rate = rate;
    }
    // Tests the stored rate, not the one just computed, so a 48000 left from an earlier
    // configuration is also taken back when the current package may not use it. A later uplink
    // from an allowed package can raise it again.
    if (is_uplink && config->rate == 48000 && !voip_pkg_is_allow_48k_algo()) {
        config->rate = 16000;
    }
    LOG_DEBUG(kTag, "bits: 0x%{public}x, in_rate: %{public}u, algo rate: %{public}u", bits, in_rate, config->rate);
}

int32_t choose_algo_type_by_rate(const algo_handle_t* handle, bool is_uplink)
{
    constexpr const char* kPlacementTag = "talkwell_assist";
    const uint32_t rate = handle->algo_config.rate;
    // Anything but the two known rates stays here, because the table below has an entry for just
    // these two.
    if (rate != 16000 && rate != 48000) {
        LOG_ERROR(kPlacementTag, "invalid algo rate: %{public}u", rate);
        return 0;
    }
    if (g_algo_place_by_rate[rate == 48000 ? 1 : 0] == 0) {
        return 0;
    }
    LOG_INFO(kPlacementTag, "[%{public}s] use algo in '%{public}s' by rate",
             direction_name(is_uplink ? kUplink : kDownlink), "DSP");
    // Example: an uplink turns 0 into 0x00000001, and a downlink after it makes that 0x00010001.
    // The DSP gets the whole word each time, so the other direction's half must be right as well.
    g_voip_algo_type = is_uplink ? (g_voip_algo_type & 0xFFFF0000u) | 1u : (g_voip_algo_type & 0x0000FFFFu) | 1u << 16;
    set_voip_algo_type_to_dsp(static_cast<int>(g_voip_algo_type));
    return 1;
}

// Bytes of one sample across all channels: four channels of 16 bits make 8. Needs stream
// configurations that have passed check_pcm_config.
void set_pcm_bpf(algo_handle_t* handle, bool is_uplink)
{
    const StreamRange types = stream_range(is_uplink);
    for (int type = types.first; type < types.end; ++type) {
        const pcm_config_t& pcm = handle->pcm_config[type];
        handle->pcm_bpf[type] = pcm.channels * bytes_per_sample(pcm.format);
    }
}

uint32_t get_frame_lap_by_rate(const algo_handle_t* handle, uint32_t rate)
{
    constexpr uint32_t kFallbackSamples = 160;
    if (handle == nullptr) {
        // Without a handle the frame time is unknown. The caller still gets a usable length, 160
        // samples whatever the rate, and the fault is reported.
        voice_3a_report_dmd(1, kFaultNoHandle, 0, kFallbackSamples, __LINE__);
        LOG_WARN(kTag, "g_handle is null");
        return kFallbackSamples;
    }
    // Multiplies before dividing, to keep fractions out: 10 ms at 48000 Hz are 480000 / 1000 = 480
    // samples.
    return static_cast<uint32_t>(handle->algo_config.time_lap * rate / 1000);
}

size_t get_byte_lap(const algo_handle_t* handle, uint32_t rate, uint32_t bytes_per_sample_in, uint32_t channels)
{
    // A null handle isn't refused here but counts with the 160 fallback samples. Example: 480
    // samples of 2 bytes in 4 channels are 3840 bytes.
    return size_t{get_frame_lap_by_rate(handle, rate)} * bytes_per_sample_in * channels;
}

size_t get_byte_lap_by_pcm_config(const algo_handle_t* handle, const pcm_config_t* pcm)
{
    // Unlike get_byte_lap, a null handle gives 0 here, so the fallback length isn't reached.
    if (handle == nullptr || pcm == nullptr) {
        LOG_ERROR(kTag, "input is null");
        return 0;
    }
    return size_t{pcm->channels} * bytes_per_sample(pcm->format) * get_frame_lap_by_rate(handle, pcm->rate);
}

}  // extern "C"

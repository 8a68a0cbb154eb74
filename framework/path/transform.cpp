/*
 * Converts one frame time of audio between the host's interleaved samples and the algorithms'
 * 16-bit planes. On the way in, samples are narrowed, resampled while still interleaved, then
 * split into planes; on the way out the steps run in reverse. A stream without a resampler skips
 * both scratch buffers and is converted in one call. try_create_resampler has to run after a
 * change of rate, channels or frame time and before the next frame, because the frame functions
 * use the resampler and buffers as they find them. Streams of one direction share its buffers, so
 * their resampled frames have to be converted in turn.
 */
#include "framework/path/transform.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "framework/base/log.h"
#include "framework/handle.h"
#include "framework/monitor/monitor_bridge.h"
#include "framework/pcm/pcm_format.h"

namespace {

constexpr uint32_t kResamplerQuality = 4;

// Relies on the uplink types being numbered before the downlink ones, so that one comparison is
// enough.
uint32_t direction_of(int type)
{
    return type < stream_range(true).end ? kUplink : kDownlink;
}

// Frames of 16-bit samples that a buffer has room for.
size_t room_in_frames(const byte_buffer_t& buffer, uint32_t channels)
{
    // No channels means no room, which also avoids a division by zero. With 4 channels, 3840 bytes
    // hold 3840 / 8 = 480 frames.
    return channels != 0 ? buffer.bytes / (sizeof(int16_t) * channels) : 0;
}

// `frames` is the room on entry, and what the resampler made on return.
void resample(resampler_itfe* resampler, const byte_buffer_t& from, size_t from_frames, const byte_buffer_t& to,
              size_t& frames)
{
    // The input count is this function's own copy, so what the resampler writes there doesn't
    // reach the caller.
    resampler->resample(resampler, static_cast<int16_t*>(from.data), &from_frames, static_cast<int16_t*>(to.data),
                        &frames);
}

// What a stream's resampler needs of the direction's buffers.
struct BufferNeeds {
    size_t resampler_bytes = 0;
    // Counted in samples, unlike the field above; alloc_buffers turns them into bytes.
    size_t transform_samples = 0;
};

// Remembers what the type's resampler is made for and counts its buffers in.
void record_resampler(algo_handle_t& handle, int type, uint32_t in_rate, uint32_t out_rate, BufferNeeds& largest)
{
    transform_info_t& info = handle.transform_info;
    const uint32_t channels = handle.pcm_config[type].channels;
    info.in_rate[type] = in_rate;
    info.out_rate[type] = out_rate;
    info.channels[type] = channels;
    info.time_lap[type] = static_cast<uint32_t>(handle.algo_config.time_lap);

    // One frame time on each side of the resampler. With 10 ms, 4 channels, the host at 48000 and
    // the algorithms at 16000, an input stream needs 160 * 4 * 2 = 1280 bytes after resampling and
    // 480 * 4 = 1920 samples before it. An output stream needs 3840 bytes after and 640 samples
    // before.
    const size_t resampler_bytes = get_byte_lap(&handle, out_rate, sizeof(int16_t), channels);
    const size_t in_frames =
        is_input_stream(type) ? get_frame_lap_by_rate(&handle, in_rate) : handle.algo_config.frame_lap;
    const size_t transform_samples = in_frames * channels;
    // The streams use the same buffers one after another, so the maximum counts and not the sum.
    largest.resampler_bytes = std::max(largest.resampler_bytes, resampler_bytes);
    largest.transform_samples = std::max(largest.transform_samples, transform_samples);
    LOG_LINE(kPhoneLogDebug, nullptr, "try_create_resampler",
             "created a resampler for TYPE: %{public}d, in/out rate: %{public}u/%{public}u,                 chn: "
             "%{public}u, resampler buf_size: %{public}zu, misc buf size: %{public}zu",
             type, in_rate, out_rate, channels, resampler_bytes, transform_samples);
}

// Gives the type the resampler that its rates ask for, or none. 0 or a negative result.
int32_t fit_resampler(algo_handle_t& handle, int type, BufferNeeds& largest)
{
    transform_info_t& info = handle.transform_info;
    const pcm_config_t& pcm = handle.pcm_config[type];
    const uint32_t in_rate = is_input_stream(type) ? pcm.rate : handle.algo_config.rate;
    const uint32_t out_rate = is_input_stream(type) ? handle.algo_config.rate : pcm.rate;
    resampler_itfe*& resampler = info.resamplers[type];
    // The pointer is part of the test because the recorded rates and channels outlive a released
    // resampler.
    const bool fits = resampler != nullptr && info.in_rate[type] == in_rate && info.out_rate[type] == out_rate &&
                      info.channels[type] == pcm.channels;
    if (resampler != nullptr && !fits) {
        if (in_rate == out_rate) {
            LOG_LINE(kPhoneLogInfo, nullptr, "try_create_resampler",
                     "in & out rate is the same, release resampler[%{public}d]", type);
        }
        release_resampler(resampler);
        resampler = nullptr;
    }
    // Equal rates leave the slot empty, which the frame functions take as the sign to convert
    // directly.
    if (in_rate != out_rate && !fits) {
        const int ret = create_resampler(in_rate, out_rate, pcm.channels, kResamplerQuality, nullptr, &resampler);
        if (ret != 0) {
            resampler = nullptr;
            LOG_LINE(kPhoneLogError, nullptr, "try_create_resampler",
                     "create_resampler for type(%{public}d) error: %{public}d", type, ret);
            // A positive error code becomes -EINVAL, so that a failure is negative whatever
            // create_resampler returned.
            return ret < 0 ? ret : -EINVAL;
        }
    }
    // Longer frames need larger buffers.
    if (resampler != nullptr && (!fits || info.time_lap[type] < handle.algo_config.time_lap)) {
        // A resampler that still fits is kept, and just its needs are counted again. Going from 10
        // to 20 ms gets here; going back to 10 doesn't, since time_lap still says 20 and the
        // buffers are large enough.
        record_resampler(handle, type, in_rate, out_rate, largest);
    }
    return 0;
}

int32_t alloc_buffers(transform_info_t& info, uint32_t direction, const BufferNeeds& largest)
{
    byte_buffer_t& misc = info.transform_buf[direction];
    byte_buffer_t& resampled = info.resampler_buf[direction];
    int32_t ret =
        try_alloc_buffer(&misc.data, &misc.bytes, sizeof(int16_t) * largest.transform_samples, "transform misc");
    if (ret == 0) {
        ret = try_alloc_buffer(&resampled.data, &resampled.bytes, largest.resampler_bytes, "resampler");
        // Taken from the buffer's real size, which can exceed this need after an earlier, larger
        // set-up and is unchanged if the allocation failed.
        info.resampler_capacity[direction] = resampled.bytes / sizeof(int16_t);
    }
    return ret;
}

}  // namespace

extern "C" {

void in_data_transform(algo_handle_t* handle, const byte_buffer_t* dst, const byte_buffer_t* src, int type)
{
    const pcm_config_t& host = handle->pcm_config[type];
    const size_t channels = handle->algo_config.channels[type];
    const size_t frame_lap = handle->algo_config.frame_lap;
    transform_info_t& info = handle->transform_info;
    resampler_itfe* resampler = info.resamplers[type];
    // With equal rates frame_lap holds for both sides, so format and channel layout can change in
    // a single pass.
    if (resampler == nullptr) {
        switch (host.format) {
            case kPcm16:
                deinterleave_16bit(dst, channels, src, host.channels, frame_lap);
                break;
            case kPcm24In32:
                deinterleave_24bit_to_16bit(dst, channels, src, host.channels, frame_lap);
                break;
            case kPcm32:
                deinterleave_32bit_to_16bit(dst, channels, src, host.channels, frame_lap);
                break;
            default:
                LOG_ERROR(nullptr, "src_format(0x%{public}x) is not supported", host.format);
        }
        return;
    }

    const uint32_t direction = direction_of(type);
    const byte_buffer_t& resampled = info.resampler_buf[direction];
    const size_t in_frames = get_frame_lap_by_rate(handle, host.rate);
    // Copies the descriptor, not the samples, so that pointing it at the source below leaves the
    // shared one unchanged.
    byte_buffer_t samples = info.transform_buf[direction];
    switch (host.format) {
        case kPcm16:
            // These samples are 16 bits wide already, so the resampler reads the host's memory
            // directly.
            samples = *src;
            break;
        case kPcm24In32:
            transform_24bit_to_16bit(&samples, src, in_frames * host.channels);
            break;
        case kPcm32:
            transform_32bit_to_16bit(&samples, src, in_frames * host.channels);
            break;
        default:
            LOG_ERROR(nullptr, "unsupported src format(0x%{public}x) for resampler", host.format);
            return;
    }
    // Offers the whole room, not frame_lap. The buffer is sized for the direction's largest
    // stream, so a 4-channel input can see room for 480 frames where 160 are wanted.
    size_t frames = room_in_frames(resampled, host.channels);
    // The smaller count keeps the resampler from reading past a source that is shorter than a
    // frame time.
    resample(resampler, samples, std::min(in_frames, room_in_frames(samples, host.channels)), resampled, frames);
    if (frames != frame_lap) {
        LOG_ERROR(nullptr, "out_len(%{public}zu) of resampler is different from frame_lap(%{public}zu)", frames,
                  frame_lap);
    }
    // The length is frame_lap, not frames: if the resampler made 480 frames, the first 160 are
    // used and dst isn't overrun.
    deinterleave_16bit(dst, channels, &resampled, host.channels, frame_lap);
}

void out_data_transform(algo_handle_t* handle, const byte_buffer_t* dst, const byte_buffer_t* src, int type)
{
    const pcm_config_t& host = handle->pcm_config[type];
    const size_t channels = handle->algo_config.channels[type];
    const size_t frame_lap = handle->algo_config.frame_lap;
    transform_info_t& info = handle->transform_info;
    resampler_itfe* resampler = info.resamplers[type];
    if (resampler == nullptr) {
        switch (host.format) {
            case kPcm16:
                interleave_16bit(dst, host.channels, src, channels, frame_lap);
                break;
            case kPcm24In32:
                interleave_16bit_to_24bit(dst, host.channels, src, channels, frame_lap);
                break;
            case kPcm32:
                interleave_16bit_to_32bit(dst, host.channels, src, channels, frame_lap);
                break;
            default:
                LOG_ERROR(nullptr, "convertion for dst_format(0x%{public}x) is not supported yet", host.format);
        }
        return;
    }

    const uint32_t direction = direction_of(type);
    const byte_buffer_t& samples = info.transform_buf[direction];
    // Channels are spread to the host's count first, because the resampler was created for that
    // count. On failure dst is left as it was.
    if (interleave_16bit(&samples, host.channels, src, channels, frame_lap) != 0) {
        return;
    }
    // A 16-bit host gets the resampler's output straight in dst, so dst->bytes must be its true
    // size: the room is worked out from it. Wider formats need a second pass from the scratch
    // buffer.
    const byte_buffer_t& resampled = host.format == kPcm16 ? *dst : info.resampler_buf[direction];
    size_t frames = room_in_frames(resampled, host.channels);
    resample(resampler, samples, frame_lap, resampled, frames);
    switch (host.format) {
        case kPcm16:
            break;
        case kPcm32:
            // By now frames is what the resampler made, so only new samples are widened.
            transform_16bit_to_32bit(dst, &resampled, frames * host.channels);
            break;
        case kPcm24In32:
            transform_16bit_to_24bit(dst, &resampled, frames * host.channels);
            break;
        default:
            LOG_ERROR(nullptr, "invalid dst_format: 0x%{public}x", host.format);
    }
}

int32_t try_create_resampler(algo_handle_t* handle, uint32_t direction)
{
    const bool is_uplink = direction == kUplink;
    const StreamRange types = stream_range(is_uplink);
    const auto configured = [](const pcm_config_t& pcm) { return pcm.rate != 0; };
    // A rate of 0 marks a stream as not configured. If that holds for the whole direction,
    // existing resamplers and buffers stay as they are.
    if (std::none_of(handle->pcm_config + types.first, handle->pcm_config + types.end, configured)) {
        LOG_DEBUG(nullptr, "[%{public}s] not configured yet", direction_name(direction));
        return 0;
    }
    BufferNeeds largest;
    int32_t ret = 0;
    for (int type = types.first; type < types.end && ret == 0; ++type) {
        ret = fit_resampler(*handle, type, largest);
    }
    if (ret == 0) {
        // Nothing was created and no frame grew, so the running resamplers keep their state
        // instead of being reset in mid-stream.
        if (largest.resampler_bytes == 0 && largest.transform_samples == 0) {
            return 0;
        }
        // Streams that were not counted this time are still covered, because the buffers never
        // shrink.
        ret = alloc_buffers(handle->transform_info, direction, largest);
    }
    // Includes the resamplers that were kept, so the whole direction starts afresh together.
    reset_resamplers(handle, is_uplink);
    if (ret != 0) {
        // A direction ends up complete or without resamplers. The empty slots also make the next
        // call create and count them again; a resampler that still fits would be skipped and its
        // missing buffer not noticed.
        voip_release_resampler(handle, is_uplink);
    }
    return ret;
}

void voip_release_resampler(algo_handle_t* handle, bool is_uplink)
{
    const StreamRange types = stream_range(is_uplink);
    for (int type = types.first; type < types.end; ++type) {
        resampler_itfe*& resampler = handle->transform_info.resamplers[type];
        if (resampler != nullptr) {
            LOG_DEBUG(nullptr, "released resampler[%{public}d]", type);
            release_resampler(resampler);
            // Lets a second call pass over this slot. The buffers stay allocated until
            // transform_info_free.
            resampler = nullptr;
        }
    }
}

void reset_resamplers(algo_handle_t* handle, bool is_uplink)
{
    const StreamRange types = stream_range(is_uplink);
    for (int type = types.first; type < types.end; ++type) {
        resampler_itfe* resampler = handle->transform_info.resamplers[type];
        if (resampler != nullptr) {
            resampler->reset(resampler);
        }
    }
}

int32_t try_alloc_buffer(void** buffer, size_t* bytes, size_t need, const char* name)
{
    if (need == 0) {
        return 0;
    }
    // A buffer that is kept isn't cleared, so it can still hold samples of earlier frames.
    if (*buffer != nullptr && *bytes >= need) {
        LOG_DEBUG(nullptr, "'%{public}s' buffer allocated yet. buffer size: %{public}zu, %{public}zu", name, *bytes,
                  need);
        return 0;
    }
    // New memory is obtained before the old is freed, so a failure leaves pointer and size valid.
    // Old contents are not carried over.
    void* fresh = std::calloc(need, 1);
    if (fresh == nullptr) {
        voice_3a_report_dmd(1, kFaultMalloc, 0, static_cast<uint32_t>(errno), __LINE__);
        LOG_ERROR(nullptr, "malloc for '%{public}s' buffer with size(%{public}zu) failed", name, need);
        return -ENOMEM;
    }
    std::free(*buffer);
    *buffer = fresh;
    *bytes = need;
    LOG_DEBUG(nullptr, "'%{public}s' size: %{public}zu", name, need);
    return 0;
}

void transform_info_free(algo_handle_t* handle)
{
    // Resamplers are left alone here, but have to be released too before the next set-up: one that
    // still fits wouldn't be counted in, and the buffers would stay empty.
    transform_info_t& info = handle->transform_info;
    for (uint32_t direction = 0; direction < kDirections; ++direction) {
        for (byte_buffer_t* buffer : {&info.resampler_buf[direction], &info.transform_buf[direction]}) {
            // The emptied descriptor lets try_alloc_buffer start from null and a repeated call
            // free nothing.
            std::free(buffer->data);
            *buffer = {};
        }
        info.resampler_capacity[direction] = 0;
    }
}

}  // extern "C"

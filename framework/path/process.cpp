// The process operations: one host buffer in, one out.
#include <cerrno>
#include <utility>

#include "framework/base/log.h"
#include "framework/handle.h"
#include "framework/path/frame_path.h"
#include "framework/route/device_route.h"

namespace {

constexpr const char* kTag = "talkwell";

constexpr uint32_t kHostBufferMs = 20;
// The first refused call tries at once, then the 513th, the 1025th and so on.
constexpr uint32_t kRetryInterval = 512;  // refused calls between two tries to get ready

// The memory belongs to the host. `ref` is the echo reference and stays empty for the downlink.
struct HostBuffers {
    audio_buffer_t in, out, ref;
};

// 48000 Hz gives 960 frames and 16000 Hz gives 320; a rate of 0 gives 0. A fraction is dropped.
size_t host_frames(uint32_t rate)
{
    return size_t{rate} * kHostBufferMs / 1000;
}

// Touches only its own bit, so the reasons for a bypass come and go independently of each other.
void set_bypass(bypass_t& bypass, BypassBit bit, bool on)
{
    bypass.bits = on ? bypass.bits | bit : bypass.bits & ~static_cast<uint32_t>(bit);
}

// Sets the bit as well as clearing it, so a change of debug_mask takes effect in both directions
// while a call runs.
void set_debug_bypass(algo_handle_t& handle, uint32_t direction)
{
    const uint64_t mask = direction == kUplink ? kDebugUplinkBypass : kDebugDownlinkBypass;
    set_bypass(handle.bypass[direction], kBypassDebug, (handle.debug_mask & mask) != 0);
}

// Whether `frames` samples last exactly as long as some number of algorithm frames.
bool fits_algorithm_frames(size_t frames, uint32_t rate, size_t time_lap_ms)
{
    // 960 frames at 48000 Hz last exactly 20 ms. 970 frames leave a remainder of 10000 and are
    // refused, since they don't fill whole milliseconds.
    if (rate == 0 || time_lap_ms == 0 || frames * 1000 % rate != 0) {
        return false;
    }
    const size_t ms = frames * 1000 / rate;
    // An empty buffer has to be ruled out by itself, because 0 is a multiple of any lap.
    return ms != 0 && ms % time_lap_ms == 0;
}

// While the buffers don't fit the streams, nothing but the host's own input is sure.
bool must_pass_whole_buffer(const algo_handle_t& handle, uint32_t direction)
{
    // An uplink without output channels has no processed sound to hand back, so it takes the same
    // way even when the geometry is valid.
    return !handle.geometry_valid || (direction == kUplink && handle.algo_config.channels[kUplinkOut] == 0);
}

int32_t pass_whole_buffer(algo_handle_t& handle, const HostBuffers& host, uint32_t direction)
{
    const int in_type = stream_range(direction == kUplink).first;
    const int out_type = direction == kUplink ? kUplinkOut : kDownlinkOut;
    if (handle.pcm_config[in_type].rate == 0) {
        LOG_ERROR(kTag, "pcm_config[%{public}d].rate is 0", in_type);
        return -EINVAL;
    }
    // Takes the sizes straight from the stream configuration, not from the values prepared for the
    // algorithm: 960 frames of two 16-bit channels are 960 * 2 * 2 = 3840 bytes.
    const auto bytes = [&](size_t frames, int type) {
        const pcm_config_t& pcm = handle.pcm_config[type];
        return frames * pcm.channels * (alsa_pcm_format_to_bits(pcm.format) / 8);
    };
    const byte_buffer_t in = {bytes(host.in.frameCount, in_type), host.in.data};
    const byte_buffer_t out = {bytes(host.out.frameCount, out_type), host.out.data};
    // The whole host buffer goes through in one piece. last_frames stays as it was, so the first
    // buffer processed normally is still compared with the last one that was.
    bypass_data(&handle, &in, &out, direction == kUplink ? kDumpHostUplinkOut : kDumpHostDownlinkOut);
    return 0;
}

// Hands the whole host buffer to the adaptor, which was created with the callbacks further down.
// They run the algorithm frame by frame, so the buffer need not hold a whole number of algorithm
// frames.
int32_t process_with_adaptor(algo_handle_t& handle, const HostBuffers& host, uint32_t direction)
{
    // Serves the log only. The decision whether an adaptor is needed has been made in
    // try_create_adaptor.
    const bool changed = host.in.frameCount != handle.last_frames[direction];
    const bool is_log_time = handle.process_count[direction] % kLogInterval == 0;
    const bool is_uplink = direction == kUplink;
    const uint32_t* bpf = handle.pcm_bpf;
    const byte_buffer_t in = {host.in.frameCount * bpf[is_uplink ? kUplinkIn : kDownlinkIn], host.in.data};
    byte_buffer_t out = {host.out.frameCount * bpf[is_uplink ? kUplinkOut : kDownlinkOut], host.out.data};
    const byte_buffer_t ref = {host.ref.frameCount * bpf[kEchoRef], host.ref.data};
    if (is_uplink) {
        if (changed) {
            LOG_INFO(nullptr,
                     "abuf frames in CHANGED cur/last: %{public}zu/%{public}zu, out/ref: "
                     "            %{public}zu/%{public}zu; bytes in/out/ref: %{public}zu/%{public}zu/%{public}zu",
                     host.in.frameCount, handle.last_frames[direction], host.out.frameCount, host.ref.frameCount,
                     in.bytes, out.bytes, ref.bytes);
        }
        if (is_log_time) {
            LOG_INFO(nullptr, "[UL ADP] cnt: %{public}u, bytes in/out/ref: %{public}zu/%{public}zu/%{public}zu",
                     handle.process_count[direction], in.bytes, out.bytes, ref.bytes);
        }
    } else {
        if (changed) {
            LOG_INFO(nullptr,
                     "abuf frames in CHANGED cur/last: %{public}zu/%{public}zu, "
                     "            out: %{public}zu; bytes in/out: %{public}zu/%{public}zu",
                     host.in.frameCount, handle.last_frames[direction], host.out.frameCount, in.bytes, out.bytes);
        }
        if (is_log_time) {
            LOG_INFO(nullptr, "[DL ADP] cnt: %{public}u, bytes in/out: %{public}zu/%{public}zu",
                     handle.process_count[direction], in.bytes, out.bytes);
        }
    }
    const int32_t ret = algo_adaptor_process(handle.adaptor[direction], &in, &out, is_uplink ? &ref : nullptr);
    // Kept even after an error: the size was right for this adaptor, so the next buffer of the
    // same size goes straight to it.
    handle.last_frames[direction] = host.in.frameCount;
    return ret;
}

// The way without an adaptor: the host buffers are cut into algorithm frames in place, which works
// only when they hold a whole number of them. framecount_check makes sure of that before the first
// frame is touched.
int32_t process_directly(algo_handle_t& handle, const HostBuffers& host, uint32_t direction)
{
    const bool is_uplink = direction == kUplink;
    if (framecount_check(&handle, &host.in, is_uplink ? &host.ref : nullptr, direction) < 0) {
        handle.last_frames[direction] = 0;  // the adaptor that it was right for may be gone
        return -EINVAL;
    }
    // 960 host frames at 48000 Hz are 320 samples for an algorithm at 16000 Hz; with a lap of 160
    // that makes two rounds.
    const size_t algo_frames = get_frame_in(&handle, &host.in, direction) / handle.algo_config.frame_lap;
    // Covers one algorithm frame in the format of its own stream. Input, output and reference may
    // differ in bytes per frame, so each advances by its own size.
    const auto span = [&](const audio_buffer_t& buffer, int type) {
        return byte_buffer_t{handle.stream_byte_lap[type], buffer.data};
    };
    const auto advance = [](byte_buffer_t& buffer) { buffer.data = static_cast<uint8_t*>(buffer.data) + buffer.bytes; };
    if (is_uplink) {
        byte_buffer_t in = span(host.in, kUplinkIn);
        byte_buffer_t out = span(host.out, kUplinkOut);
        byte_buffer_t ref = span(host.ref, kEchoRef);
        for (size_t i = 0; i < algo_frames; ++i) {
            uplink_process_once(&handle, &in, &out, &ref, "UL NORMAL");
            advance(in);
            advance(out);
            advance(ref);
        }
        handle.last_ref_frames = host.ref.frameCount;
    } else {
        byte_buffer_t in = span(host.in, kDownlinkIn);
        byte_buffer_t out = span(host.out, kDownlinkOut);
        for (size_t i = 0; i < algo_frames; ++i) {
            downlink_process_once(&handle, &in, &out, "DL NORMAL");
            advance(in);
            advance(out);
        }
    }
    // Has to come after get_frame_in, which recalculates its sample count only while the old size
    // is still stored here.
    handle.last_frames[direction] = host.in.frameCount;
    return 0;
}

// What the frames of this call found out, now that none of them uses the buffers any more.
void run_wanted_update(algo_handle_t& handle)
{
    if (!handle.nv_reselect.wanted) {
        return;
    }
    // Emptied before the update, so the wish can't be carried out a second time by the next call.
    const nv_reselect_t wish = std::exchange(handle.nv_reselect, {});
    // The update may change nvid; the old value tells afterwards whether another set was really
    // selected.
    const int32_t old_nvid = handle.nvid;
    // The refused set has to be given up before the update chooses again.
    if (wish.refusal != 0) {
        give_up_nv_params(&handle, wish.refusal);
    }
    const int32_t ret = update_nv_params(&handle, wish.reinit, false);
    if (wish.mic_changed) {
        if (ret < 0) {
            LOG_ERROR(kTag, "update_nv_params for mic check error: %{public}d", ret);
        } else if (handle.nvid != old_nvid) {  // on a phone without the wanted set it stays
            micblk_change_nvid_report(wish.mic_device_type, wish.mic_levels, sizeof wish.mic_levels);
        }
    }
    // One update may have served both directions, so its error is logged for each that asked.
    if (ret < 0 && wish.music_changed[kUplink]) {
        LOG_ERROR(kTag, "update_nv_params for ul_music(%{public}d) error ret: %{public}d", handle.last_music[kUplink],
                  ret);
    }
    if (ret < 0 && wish.music_changed[kDownlink]) {
        LOG_ERROR(kTag, "update_nv_params for dl_music(%{public}d) error ret: %{public}d", handle.last_music[kDownlink],
                  ret);
    }
}

// The order matters: the arguments are checked first, then buffers that don't fit the streams are
// passed through before any frame size is used, and only then is the adaptor created or destroyed.
// The pointer it leaves decides between the two ways of processing.
int32_t process_buffers(algo_handle_t& handle, const HostBuffers& host, uint32_t direction)
{
    int32_t ret = process_check(&handle, &host.in, &host.out, direction == kUplink ? &host.ref : nullptr, direction);
    if (ret < 0) {
        return ret;
    }
    if (must_pass_whole_buffer(handle, direction)) {
        return pass_whole_buffer(handle, host, direction);
    }
    ret = try_create_adaptor(&handle, &host.in, direction);
    if (ret < 0) {
        return ret;
    }
    ret = handle.adaptor[direction] != nullptr ? process_with_adaptor(handle, host, direction)
                                               : process_directly(handle, host, direction);
    // Also runs when processing failed, since frames before the failure may have left a wish. The
    // returns above come before any algorithm frame has run.
    run_wanted_update(handle);
    return ret;
}

// Counts host frames, not algorithm frames. A failed buffer is counted as lost in full and is part
// of the total too, so lost_frames never grows faster than total_frames.
int32_t process(algo_handle_t& handle, const HostBuffers& host, uint32_t direction)
{
    const int32_t ret = process_buffers(handle, host, direction);
    const auto frames = static_cast<uint32_t>(host.in.frameCount);
    if (ret < 0) {
        handle.statis.lost_frames[direction] += frames;
    }
    handle.statis.total_frames[direction] += frames;
    return ret;
}

// Sound comes without a frame count for the output when the host leaves its rate open.
bool output_too_short(const audio_buffer_t& in, const audio_buffer_t& out)
{
    // An output count of 0 means unknown and passes. Otherwise the counts are compared as they
    // are, without regard to rates: 960 in and 320 out is refused, 320 in and 960 out is not.
    return out.frameCount != 0 && out.frameCount < in.frameCount;
}

bool has_data(const audio_buffer_t* buffer)
{
    return buffer != nullptr && buffer->data != nullptr;
}
bool has_data(const byte_buffer_t* buffer)
{
    return buffer != nullptr && buffer->data != nullptr;
}

// `function` is the operation in whose name the lines are logged.
int32_t check_arguments(const void* vhandle, const voip_stream_format_t* format, void** in, void** out,
                        const char* function)
{
    // A missing handle gives -1, the other missing arguments -EINVAL. The sample pointers inside
    // the arrays are left to process_check.
    if (vhandle == nullptr) {
        LOG_LINE(kPhoneLogError, nullptr, function, "vhandle is nullptr ");
        return -1;
    }
    if (format == nullptr || in == nullptr || out == nullptr) {
        LOG_LINE(kPhoneLogError, nullptr, function, "format, in or out is nullptr");
        return -EINVAL;
    }
    return 0;
}

}  // namespace

extern "C" {

int32_t voip_algo_uplink_process(void* vhandle, const voip_stream_format_t* format, void** in, void** out)
{
    // Lives until the function returns, so a parameter update at the end of the call is still
    // covered by it.
    const VoipLock lock;
    const int32_t refused = check_arguments(vhandle, format, in, out, __func__);
    if (refused != 0) {
        return refused;
    }
    const size_t frames = host_frames(format->sample_rate);
    // in[0] holds the microphones and in[1] the echo reference, so the host must pass two entries.
    // The output is taken to have the rate of the input. The reference has a rate of its own, but
    // process_check demands as many frames as the input has.
    const HostBuffers host = {{frames, in[0]}, {frames, out[0]}, {host_frames(format->ref_sample_rate), in[1]}};
    return process(*static_cast<algo_handle_t*>(vhandle), host, kUplink);
}

int32_t voip_algo_downlink_process(void* vhandle, const voip_stream_format_t* format, void** in, void** out)
{
    const VoipLock lock;
    const int32_t refused = check_arguments(vhandle, format, in, out, __func__);
    if (refused != 0) {
        return refused;
    }
    auto& handle = *static_cast<algo_handle_t*>(vhandle);
    zelvo_voice_timecount_bigdata();
    // Records the set in use before this buffer; an update during the call shows up with the next
    // one.
    g_resident_info.dl_nvid = handle.nvid;
    HostBuffers host = {
        {host_frames(format->sample_rate), in[0]}, {host_frames(format->out_sample_rate), out[0]}, {0, nullptr}};
    // With the output rate left open the input's count is used. A count of 0 would make the output
    // 0 bytes long for the adaptor.
    if (host.out.frameCount == 0) {
        host.out.frameCount = host.in.frameCount;
    }
    return process(handle, host, kDownlink);
}

// Checks one host call and brings the bypass bits up to date. A state that isn't ready is no error
// for the caller: the result is still 0 and the buffer goes on.
int32_t process_check(algo_handle_t* handle, const audio_buffer_t* in, const audio_buffer_t* out,
                      const audio_buffer_t* ref, uint32_t direction)
{
    if (handle == nullptr) {
        LOG_ERROR(kTag, "handle is nullptr");
        return -EINVAL;
    }
    const bool is_uplink = direction == kUplink;
    // `in` is tested before its count is read, because this line runs before the check of `in`
    // itself.
    const bool ref_valid = !is_uplink || (has_data(ref) && in != nullptr && ref->frameCount == in->frameCount);
    // output_too_short reads both buffers, so it has to stay behind the two checks for null.
    if (!has_data(in) || !has_data(out) || !ref_valid || output_too_short(*in, *out)) {
        LOG_ERROR(kTag, "the params is invalid");
        LOG_ERROR(kTag, "or frameCount of abuf_in(%{public}zu), abuf_out(%{public}zu) is different",
                  in != nullptr ? in->frameCount : 0, out != nullptr ? out->frameCount : 0);
        if (is_uplink) {
            LOG_ERROR(kTag, "or ref buffer is invalid, or frameCount of abuf_ref is different");
        }
        return -EINVAL;
    }
    if (is_uplink) {
        // Done before the state is looked at, so a request of the resident side also counts while
        // the algorithms aren't ready.
        set_bypass(handle->bypass[kUplink], kBypassRequested, handle->resident->ul_bypass != 0);
    }
    if (handle->state == kStateReady) {
        set_debug_bypass(*handle, direction);
        return 0;
    }
    ++handle->process_count[direction];
    // The counter grows by one for each refused host call, not for each algorithm frame. Between
    // two tries the error bypass is set instead.
    if (handle->refused_calls[direction]++ % kRetryInterval == 0) {
        LOG_ERROR(kTag, "algo state(%{public}d) is not SET_PARAM when do a process", handle->state);
        // Can be called directly, because no frame of this call has started yet; inside the
        // adaptor the same wish has to be left in nv_reselect.
        update_nv_params(handle, true, false);
    } else {
        handle->bypass[direction].bits |= kBypassError;
    }
    return 0;
}

int32_t framecount_check(const algo_handle_t* handle, const audio_buffer_t* in, const audio_buffer_t* ref,
                         uint32_t direction)
{
    const bool is_uplink = direction == kUplink;
    // A size that went through last time needs no new calculation. For the uplink the reference
    // must be unchanged as well, since its rate is separate.
    if (in->frameCount == handle->last_frames[direction] &&
        (!is_uplink || ref->frameCount == handle->last_ref_frames)) {
        return 0;
    }
    const size_t time_lap = handle->algo_config.time_lap;
    const uint32_t rate = handle->pcm_config[is_uplink ? kUplinkIn : kDownlinkIn].rate;
    // Stricter than try_create_adaptor, which rounds down to whole milliseconds: 970 frames at
    // 48000 Hz count there as 20 ms and need no adaptor for a lap of 10, but are refused here.
    if (fits_algorithm_frames(in->frameCount, rate, time_lap) &&
        (!is_uplink || fits_algorithm_frames(ref->frameCount, handle->pcm_config[kEchoRef].rate, time_lap))) {
        return 0;
    }
    LOG_ERROR(kTag,
              "time consumption of the frame count(%{public}zu, %{public}zu) must be "
              "            times of %{public}zu ms, cnt: %{public}u",
              in->frameCount, is_uplink ? ref->frameCount : 0, time_lap, handle->process_count[direction]);
    return -EINVAL;
}

size_t get_frame_in(algo_handle_t* handle, const audio_buffer_t* in, uint32_t direction)
{
    // A reference into the handle, so the result is kept for later buffers of the same size. The
    // caller must store the new size in last_frames afterwards.
    size_t& algo_samples = handle->algo_samples[direction];
    if (in->frameCount == handle->last_frames[direction]) {
        return algo_samples;
    }
    LOG_INFO(kTag, "direct: %{public}d, abuf frames in/last: %{public}zu/%{public}zu", direction, in->frameCount,
             handle->last_frames[direction]);
    const int type = direction == kUplink ? kUplinkIn : kDownlinkIn;
    const uint32_t rate = handle->pcm_config[type].rate;
    if (rate == 0) {
        LOG_ERROR(kTag, "pcm_config[%{public}d].rate is 0", type);
    } else {
        // Multiplies first, since a division first would lose the fraction: 320 * 48000 / 16000 =
        // 960.
        algo_samples = in->frameCount * handle->algo_config.rate / rate;
    }
    return algo_samples;
}

// Describes the streams by bytes per algorithm frame and bytes per second. Neither depends on the
// size of the host buffer, so an adaptor can stay when one odd size follows another.
algo_adaptor_config_t adaptor_config(algo_handle_t* handle, uint32_t direction)
{
    // A mono 16-bit stream at 48000 Hz has 2 * 48000 = 96000 bytes per second.
    const auto bytes_per_sec = [&](int type) { return handle->pcm_bpf[type] * handle->pcm_config[type].rate; };
    const size_t* lap = handle->stream_byte_lap;
    if (direction == kUplink) {
        return {lap[kUplinkIn],
                lap[kUplinkOut],
                lap[kEchoRef],
                {bytes_per_sec(kUplinkIn), bytes_per_sec(kUplinkOut), bytes_per_sec(kEchoRef)},
                uplink_adaptor_callback,
                handle,
                "UL"};
    }
    return {lap[kDownlinkIn],
            lap[kDownlinkOut],
            0,
            {bytes_per_sec(kDownlinkIn), bytes_per_sec(kDownlinkOut), 0},
            downlink_adaptor_callback,
            handle,
            "DL"};
}

int32_t try_create_adaptor(algo_handle_t* handle, const audio_buffer_t* in, uint32_t direction)
{
    // 0 stands for no buffer yet; an empty one never counts as seen before.
    if (in->frameCount != 0 && in->frameCount == handle->last_frames[direction]) {
        return 0;
    }
    const int type = direction == kUplink ? kUplinkIn : kDownlinkIn;
    const uint32_t rate = handle->pcm_config[type].rate;
    if (rate == 0) {
        LOG_ERROR(kTag, "pcm_config[%{public}d].rate is 0", type);
        return -EINVAL;
    }
    const size_t time_lap = handle->algo_config.time_lap;
    const auto in_frame_time = static_cast<uint32_t>(in->frameCount * 1000 / rate);
    // Buffers under one millisecond also end here: 40 frames at 48000 Hz round down to 0.
    if (in_frame_time == 0 || time_lap == 0) {
        LOG_ERROR(kTag,
                  "in_frame_time(%{public}u) or algo_config.time_lap(%{public}zu) is 0, "
                  "direct: %{public}d",
                  in_frame_time, time_lap, direction);
        return -EINVAL;
    }
    // A reference to the pointer in the handle, so the assignment below stores the new adaptor
    // there.
    algo_adaptor_t*& adaptor = handle->adaptor[direction];
    // A buffer of 20 ms is whole for a lap of 10 ms, but leaves 4 ms over for a lap of 16 ms and
    // then needs an adaptor.
    const bool whole_frames = in_frame_time % time_lap == 0;
    if (adaptor == nullptr && !whole_frames) {
        LOG_DEBUG(kTag, "[%{public}s] need create adaptor, frame time in/algo: %{public}u/%{public}zu ms",
                  direction_name(direction), in_frame_time, time_lap);
        const algo_adaptor_config_t config = adaptor_config(handle, direction);
        adaptor = algo_adaptor_create(&config);
        if (adaptor == nullptr) {
            LOG_ERROR(kTag, "algo_adaptor_create for direct(%{public}d) error", direction);
            // last_frames is left alone, so the next buffer of this size tries again.
            return -EINVAL;
        }
        LOG_DEBUG(kTag, "[%{public}s] adaptor create success", direction_name(direction));
    } else if (adaptor != nullptr && whole_frames) {
        LOG_DEBUG(kTag, "[%{public}s] destroy adaptor, frame time in/algo: %{public}u/%{public}zu ms",
                  direction_name(direction), in_frame_time, time_lap);
        destroy_adaptor(handle, direction);
    }
    return 0;
}

// The counterpart of process_check for a single frame inside the adaptor. The state is looked at
// again, because one host buffer can lead to several frames and an earlier one may have changed
// it.
int32_t adp_callback_check(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out,
                           const byte_buffer_t* ref, uint32_t direction)
{
    if (handle == nullptr) {
        LOG_ERROR(kTag, "handle is nullptr");
        return -EINVAL;
    }
    const bool is_uplink = direction == kUplink;
    if (!has_data(in) || !has_data(out) || (is_uplink && !has_data(ref))) {
        LOG_ERROR(kTag, "the paras is invalid");
        if (is_uplink) {
            LOG_ERROR(kTag, "or ref buffer is null");
        }
        return -EINVAL;
    }
    if (handle->state == kStateReady) {
        set_debug_bypass(*handle, direction);
        return 0;
    }
    LOG_ERROR(kTag, "algo state(%{public}d) is not SET_PARAM when do a process", handle->state);
    // Only reads the counter, which process_check advances once per refused host call. If the
    // state is lost in the middle of a buffer before any call was refused, the counter is 0 and
    // the wish is made at once.
    if (handle->refused_calls[direction] % kRetryInterval == 0) {
        // An update here would run while the adaptor still works on its buffers, so it's left to
        // run_wanted_update.
        handle->nv_reselect.wanted = true;
        handle->nv_reselect.reinit = true;
    }
    handle->bypass[direction].bits |= kBypassError;
    return 0;
}

// `context` is the handle that adaptor_config stored. A negative result goes back to the adaptor
// and the frame isn't processed; a state that isn't ready still leads to processing, with the
// error bypass set.
int32_t uplink_adaptor_callback(void* context, byte_buffer_t* in, byte_buffer_t* out, byte_buffer_t* ref)
{
    auto* handle = static_cast<algo_handle_t*>(context);
    const int32_t ret = adp_callback_check(handle, in, out, ref, kUplink);
    if (ret < 0) {
        return ret;
    }
    uplink_process_once(handle, in, out, ref, "UL ADP");
    return 0;
}

// The last parameter is there because both directions share one callback type; the downlink has no
// echo reference, and its check is given null.
int32_t downlink_adaptor_callback(void* context, byte_buffer_t* in, byte_buffer_t* out, byte_buffer_t*)
{
    auto* handle = static_cast<algo_handle_t*>(context);
    const int32_t ret = adp_callback_check(handle, in, out, nullptr, kDownlink);
    if (ret < 0) {
        return ret;
    }
    downlink_process_once(handle, in, out, "DL ADP");
    return 0;
}

}  // extern "C"

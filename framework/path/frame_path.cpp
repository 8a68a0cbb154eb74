// One algorithm frame: the host's samples into channel blocks, the algorithms or
// a pass-through, and back; and what is written down about it on the way.
#include "framework/path/frame_path.h"

#include <algorithm>

#include "boundscheck/bounded.h"
#include "framework/base/clock.h"
#include "framework/base/log.h"
#include "framework/handle.h"
#include "framework/pcm/pcm_format.h"
#include "framework/route/device_route.h"

namespace {

constexpr const char* kTag = "talkwell";

// Codes of the complexity reports.
constexpr uint32_t kUplinkComplexity = 3;
// The two directions report at different points: the downlink also reports 0 for bypassed frames,
// the uplink reports nothing for them.
constexpr uint32_t kDownlinkComplexity = 2;

// Nanoseconds, used here only for differences between two readings.
int64_t now_ns()
{
    return systemTime(1);
}

// Cuts off the fraction: 1999 ns gives 1 us. The result wraps after about 4294 seconds, far beyond
// one frame.
uint32_t to_us(int64_t ns)
{
    return static_cast<uint32_t>(ns / 1000);
}

// The blocks of a stream type as one planar array.
byte_buffer_t algo_side(const algo_handle_t& handle, int type, int16_t* first_channel)
{
    // Only wraps the memory and copies nothing; the channel blocks of the type must lie one after
    // another from first_channel on.
    return {handle.algo_byte_lap[type], first_channel};
}

// Turns a change between music and voice into a request for another parameter set and the start of
// a fade. A change to music counts at once, a change to voice only when unjudged_music_frames has
// run out. With 2 frames left after music, two voice frames are ignored while the count falls to 1
// and 0, and the third one switches. Both directions share the count, so frames of either run it
// down.
void note_music(algo_handle_t& handle, uint32_t direction, uint8_t music)
{
    const bool is_judged = handle.unjudged_music_frames == 0;
    handle.unjudged_music_frames -= is_judged ? 0 : 1;
    if (music == handle.last_music[direction] || (music == 0 && !is_judged)) {
        return;
    }
    const char* what = music != 0 ? "MUSIC" : "VOICE";
    if (direction == kUplink) {
        LOG_DEBUG(kTag, "[UL-%{public}s] detected", what);
    } else {
        LOG_DEBUG(kTag, "[DL-%{public}s] detected", what);
    }
    handle.last_music[direction] = music;
    // Only a request: the set is not changed here, as the update moves buffers that this frame
    // still uses.
    handle.nv_reselect.wanted = true;
    handle.nv_reselect.music_changed[direction] = true;
    handle.md_fade[direction].start = 1;
}

void note_microphones(algo_handle_t& handle, uint32_t device_type)
{
    const VqeFrameStats& stats = handle.frame_stats;
    // Packs both masks into one byte, blocked microphones in the low four bits and disabled ones
    // in the high four: blocked 1 and disabled 2 give 0x21.
    micblk_frame_count(static_cast<int8_t>(stats.micBlocked | stats.micDisabled << 4), stats.micDisabled, device_type);
    rms_count(&handle, true);
    // Must run for each applied frame, since it counts frames and keeps the state of the main
    // microphone. It returns nonzero only when that state calls for another parameter set.
    if (mc_check_mic_state(&handle) == 0) {
        return;
    }
    handle.nv_reselect.wanted = true;
    handle.nv_reselect.mic_changed = true;
    handle.nv_reselect.mic_device_type = device_type;
    for (int i = 0; i < 2; ++i) {
        // Copied now because the request is served later, when frame_stats may already describe
        // another frame.
        handle.nv_reselect.mic_levels[i] = static_cast<int8_t>(stats.micRms[i]);
    }
}

// Asks for another set only if a special one is in use; otherwise the refusal is just returned to
// the caller.
void note_refusal(algo_handle_t& handle, int32_t code)
{
    if (has_special_nv_params(&handle)) {
        handle.nv_reselect.wanted = true;
        handle.nv_reselect.refusal = code;
    }
}

// Runs the uplink algorithms on the channel blocks and evaluates the statistics they leave. A
// refused frame returns early: its statistics are not evaluated and it is not counted in
// uplink_frames.
int32_t apply_uplink(algo_handle_t& handle, uint32_t device_type)
{
    const int32_t ret =
        AudioVqeVoiceUpApply(handle.algo_mem, &handle.io_channels[kUplink], static_cast<int16_t*>(handle.scratch),
                             static_cast<uint32_t>(handle.mem_size.scratchSize), &handle.frame_stats, &handle.ctx);
    if (ret != 0) {
        tuner_info_store(&handle, ret, 0);
        note_refusal(handle, ret);
        return ret;
    }
    ++g_vqm_init.uplink_frames;
    note_microphones(handle, device_type);
    note_music(handle, kUplink, handle.frame_stats.ulMusic);
    // Comes after note_music, so a fade started by this frame's change is already set when its
    // samples are handled.
    md_fade_data(&handle, &handle.frame_stats, &handle.io_channels[kUplink], kUplink);
    return 0;
}

// The downlink counterpart of apply_uplink. The device and the frame are counted before the
// algorithms run, so refused frames count as well, but bypassed ones do not, as they never get
// here.
int32_t apply_downlink(algo_handle_t& handle)
{
    voice_quality_device_used_count(get_dev_type_for_dfx());
    voice_quality_rx_frame_cnt();
    const int32_t ret =
        AudioVqeVoiceDownApply(handle.algo_mem, &handle.io_channels[kDownlink], static_cast<int16_t*>(handle.scratch),
                               static_cast<uint32_t>(handle.mem_size.scratchSize), &handle.frame_stats, &handle.ctx);
    if (ret != 0) {
        tuner_info_store(&handle, 0, ret);
        note_refusal(handle, ret);
        return ret;
    }
    rms_count(&handle, false);
    note_music(handle, kDownlink, handle.frame_stats.dlMusic);
    md_fade_data(&handle, &handle.frame_stats, &handle.io_channels[kDownlink], kDownlink);
    return 0;
}

// Copies `bytes` of 16-bit samples with the direction's bypass gain.
void copy_with_gain(void* dst, const void* src, size_t bytes, int16_t gain_db)
{
    // The gain path works on whole samples, bytes / 2 of them. Without a gain the bytes are copied
    // unchanged.
    if (gain_db != 0) {
        pcm_16bit_add_db(static_cast<int16_t*>(dst), static_cast<const int16_t*>(src), bytes / sizeof(int16_t),
                         gain_db);
        return;
    }
    // An empty frame counts as copied, so memcpy_s is not asked to handle a size of zero.
    const int ret = bytes != 0 ? memcpy_s(dst, bytes, src, bytes) : 0;
    if (ret != 0) {
        LOG_ERROR(kTag, "memcpy_s error: ret = %{public}d. dst bytes: %{public}zu, src bytes: %{public}zu", ret, bytes,
                  bytes);
    }
}

}  // namespace

extern "C" {

// Takes one frame from the host's layout into the channel blocks, through the algorithms or the
// bypass, and back to the host's layout. The monitor is shown the blocks before and after that
// middle step. If the algorithms refuse the frame, the host's input goes straight to its output
// and the closing steps are skipped.
void uplink_process_once(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out,
                         const byte_buffer_t* ref, const char* tag)
{
    const uint32_t device_type = get_dev_type_for_dfx();
    voice_quality_tx_frame_cnt();
    // Runs before the algorithms, so the statistics it passes on are those left by an earlier
    // frame.
    echodet_dfx(&handle->ctx, &handle->frame_stats, device_type);
    voice_quality_3a_feature_count(1, device_type);

    const int64_t start_ns = now_ns();
    VqeIoChannels& io = handle->io_channels[kUplink];
    const algo_config_t& config = handle->algo_config;
    // The references fill the first slots and the microphones follow: with one reference channel
    // the microphones begin at slot 1.
    const byte_buffer_t mics = algo_side(*handle, kUplinkIn, io.slots[config.channels[kEchoRef]]);
    const byte_buffer_t refs = algo_side(*handle, kEchoRef, io.slots[0]);
    const byte_buffer_t result = algo_side(*handle, kUplinkOut, io.slots[kVqeOutputSlot]);

    dump_data(handle, in, in->bytes, kDumpHostUplinkIn);
    dump_data(handle, ref, ref->bytes, kDumpHostRef);
    // Both conversions must be done before the monitor, the algorithms or the bypass read the
    // slots.
    in_data_transform(handle, &mics, in, kUplinkIn);
    in_data_transform(handle, &refs, ref, kEchoRef);
    dump_data(handle, &mics, mics.bytes, kDumpAlgoUplinkIn);
    dump_data(handle, &refs, refs.bytes, kDumpAlgoRef);

    const auto samples = static_cast<uint32_t>(config.frame_lap);
    const void* const tapped[2] = {mics.data, refs.data};
    vqm_tx_mic_process(nullptr, tapped, samples);

    // Stays 0 for a bypassed frame, and the statistics and the log line then show 0.
    int64_t algo_ns = 0;
    if (handle->bypass[kUplink].bits != 0) {
        algo_process_bypass(handle, &io, kUplink);
    } else {
        const int64_t apply_ns = now_ns();
        const int32_t ret = apply_uplink(*handle, device_type);
        algo_ns = now_ns() - apply_ns;
        // Reported before the result is checked, so the time of a refused frame is included.
        voice_quality_complexity_set(kUplinkComplexity, to_us(algo_ns));
        if (ret != 0) {
            LOG_ERROR(kTag, "[%{public}s] uplink_process_with_dynamic_info error: %{public}d", tag, ret);
            // Replaces everything below: the frame gets no output conversion, no statistics and no
            // step of process_count.
            bypass_data(handle, in, out, kDumpHostUplinkOut);
            return;
        }
    }

    vqm_tx_codecin_process(nullptr, result.data, samples);
    dump_data(handle, &result, result.bytes, kDumpAlgoUplinkOut);
    out_data_transform(handle, out, &result, kUplinkOut);
    // Covers conversions, monitor calls and the dumps so far, but not the dump of the host's
    // output that follows.
    const int64_t proc_ns = now_ns() - start_ns;
    dump_data(handle, out, out->bytes, kDumpHostUplinkOut);
    statis_info_store(handle, proc_ns, algo_ns, tag, kUplink);
    // The count rises after the test, so lines appear for frames 0, 512, 1024 and so on, and the
    // line itself subtracts 1 to show the tested number.
    if (handle->process_count[kUplink]++ % kLogInterval == 0) {
        LOG_INFO(kTag,
                 "[%{public}s] cnt: %{public}u, nvid: %{public}d, bytes in/out/ref: "
                 "            %{public}zu/%{public}zu/%{public}zu, time proc/algo: %{public}lld/%{public}lld ns, "
                 "frames lost/total: %{public}u/%{public}u",
                 tag, handle->process_count[kUplink] - 1, handle->nvid, in->bytes, out->bytes, ref->bytes,
                 static_cast<long long>(proc_ns), static_cast<long long>(algo_ns), handle->statis.lost_frames[kUplink],
                 handle->statis.total_frames[kUplink]);
    }
}

// The same stages as the uplink, with one input and no references. The frame is counted inside
// apply_downlink, not here, so a bypassed frame is missing from that count.
void downlink_process_once(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out, const char* tag)
{
    const int64_t start_ns = now_ns();
    VqeIoChannels& io = handle->io_channels[kDownlink];
    // No references come first in this direction, so the input begins at slot 0.
    const byte_buffer_t far_end = algo_side(*handle, kDownlinkIn, io.slots[0]);
    const byte_buffer_t result = algo_side(*handle, kDownlinkOut, io.slots[kVqeOutputSlot]);

    dump_data(handle, in, in->bytes, kDumpHostDownlinkIn);
    in_data_transform(handle, &far_end, in, kDownlinkIn);
    dump_data(handle, &far_end, far_end.bytes, kDumpAlgoDownlinkIn);
    const auto samples = static_cast<uint32_t>(handle->algo_config.frame_lap);
    vqm_rx_codecout_process(nullptr, far_end.data, samples);

    int64_t algo_ns = 0;
    if (handle->bypass[kDownlink].bits != 0) {
        algo_process_bypass(handle, &io, kDownlink);
    } else {
        const int64_t apply_ns = now_ns();
        const int32_t ret = apply_downlink(*handle);
        algo_ns = now_ns() - apply_ns;
        if (ret != 0) {
            LOG_ERROR(kTag, "[%{public}s] downlink_process_with_dynamic_info error: %{public}d", tag, ret);
            bypass_data(handle, in, out, kDumpHostDownlinkOut);
            return;
        }
    }

    // Reached by bypassed frames too, which report 0; a refused frame has already returned.
    voice_quality_complexity_set(kDownlinkComplexity, to_us(algo_ns));
    vqm_rx_spkout_process(nullptr, result.data, samples);
    dump_data(handle, &result, result.bytes, kDumpAlgoDownlinkOut);
    out_data_transform(handle, out, &result, kDownlinkOut);
    const int64_t proc_ns = now_ns() - start_ns;
    dump_data(handle, out, out->bytes, kDumpHostDownlinkOut);
    statis_info_store(handle, proc_ns, algo_ns, tag, kDownlink);
    if (handle->process_count[kDownlink]++ % kLogInterval == 0) {
        LOG_INFO(kTag,
                 "[%{public}s] cnt: %{public}u, nvid: %{public}d, bytes in/out: %{public}zu/%{public}zu, "
                 "            time proc/algo: %{public}lld/%{public}lld ns, frames lost/tot: %{public}u/%{public}u",
                 tag, handle->process_count[kDownlink] - 1, handle->nvid, in->bytes, out->bytes,
                 static_cast<long long>(proc_ns), static_cast<long long>(algo_ns),
                 handle->statis.lost_frames[kDownlink], handle->statis.total_frames[kDownlink]);
    }
}

// Fills the output slots from the input slots without the algorithms. With one reference, two
// microphones and three outputs, the outputs take slots 1, 2 and 2: the last input serves the
// outputs left over, and surplus inputs are dropped.
void algo_process_bypass(algo_handle_t* handle, VqeIoChannels* io, uint32_t direction)
{
    const uint16_t* channels = handle->algo_config.channels;
    const bool is_uplink = direction == kUplink;
    const size_t in_channels = channels[is_uplink ? kUplinkIn : kDownlinkIn];
    const size_t out_channels = channels[is_uplink ? kUplinkOut : kDownlinkOut];
    const size_t offset = is_uplink ? channels[kEchoRef] : 0;  // microphones follow the references
    // Bytes of one channel's block: a frame_lap of 160 samples makes 320.
    const size_t byte_lap = handle->algo_config.frame_lap * sizeof(int16_t);
    const bypass_t& bypass = handle->bypass[direction];
    // process_count rises only at the end of the frame, so this line appears on the same frames as
    // the one in the process function.
    if (handle->process_count[direction] % kLogInterval == 0) {
        LOG_INFO(kTag,
                 "[%{public}s] cnt: %{public}d, in_chn/out_chn/offset_chn: "
                 "            %{public}zu/%{public}zu/%{public}zu, byte_lap: %{public}zu, gain: %{public}d, "
                 "            nvid: %{public}d, bypass type: 0x%{public}x",
                 direction_name(direction), handle->process_count[direction], in_channels, out_channels, offset,
                 byte_lap, bypass.gain_db, handle->nvid, bypass.bits);
    }
    // Without this, in_channels - 1 would wrap to a huge number and the loop would read slots that
    // hold no input.
    if (in_channels == 0) {
        return;
    }
    for (size_t i = 0; i < out_channels; ++i) {
        const int16_t* source = io->slots[offset + std::min(i, in_channels - 1)];
        copy_with_gain(io->slots[kVqeOutputSlot + i], source, byte_lap, bypass.gain_db);
    }
}

// Copies between the host's own buffers without conversion, up to the size of the smaller one. The
// dump point also selects the direction, and with it the gain: kDumpHostUplinkOut means uplink,
// any other value downlink.
void bypass_data(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out, uint32_t dump_point)
{
    const uint32_t direction = dump_point == kDumpHostUplinkOut ? kUplink : kDownlink;
    copy_with_gain(out->data, in->data, std::min(in->bytes, out->bytes), handle->bypass[direction].gain_db);
    dump_data(handle, in, in->bytes, dump_point);
}

}  // extern "C"

#include "framework/pcm/frame_adaptor.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>

#include "boundscheck/bounded.h"
#include "framework/base/log.h"

namespace {

constexpr const char* kTag = "algo_adaptor";

// `bytes` of the input stream as bytes of another one.
size_t scale(size_t bytes, const algo_adaptor_stream_t& to, const algo_adaptor_stream_t& in)
{
    return static_cast<size_t>(uint64_t{bytes} * to.bytes_per_sec / in.bytes_per_sec);
}

void algo_adaptor_set_name(algo_adaptor_t* adaptor, const char* name)
{
    if (name == nullptr) {
        return;
    }
    const size_t length = std::strlen(name);
    if (length > sizeof(adaptor->name)) {
        LOG_WARN(kTag, "aglo adaptor name '%{public}s' too long, name_size: %{public}u", name,
                 static_cast<uint32_t>(length));
        return;
    }
    if (strcpy_s(adaptor->name, sizeof(adaptor->name), name) != SEC_OK) {
        LOG_ERROR(kTag, "strcpy_s for adaptor '%{public}s' error", name);
        return;
    }
    const struct {
        algo_adaptor_stream_t* stream;
        const char* suffix;
    } kStreams[] = {{&adaptor->in, " IN"}, {&adaptor->out, " OUT"}, {&adaptor->ref, " REF"}};
    for (const auto& [stream, suffix] : kStreams) {
        char text[sizeof(stream->ring.name)];
        if (sprintf_s(text, sizeof(text), "%s%s", name, suffix) < 0) {
            LOG_ERROR(kTag, "sprintf_s for '%{public}s' error", suffix);
            return;
        }
        if (strcpy_s(stream->name, sizeof(stream->name), text) != SEC_OK ||
            strcpy_s(stream->ring.name, sizeof(stream->ring.name), text) != SEC_OK) {
            LOG_ERROR(kTag, "strcpy_s for '%{public}s' error", text);
            return;
        }
    }
}

void free_work(byte_buffer_t& work)
{
    std::free(work.data);
    work = {};
}

// Without rings the caller's byte count is 0, so that the next process call makes new ones.
void destroy_rings(algo_adaptor_t& adaptor, bool with_ref)
{
    ring_buffer_destroy(&adaptor.in.ring);
    ring_buffer_destroy(&adaptor.out.ring);
    if (with_ref) {
        ring_buffer_destroy(&adaptor.ref.ring);
    }
    adaptor.in.once_wbytes = 0;
    adaptor.built_for = {};
}

// A ring can't shrink below what it holds. One that holds too much is made anew, as one without storage is.
int resize_ring(ring_buffer_t& ring, size_t bytes, size_t offset)
{
    if (bytes != 0 && (ring.base == nullptr || ring_buffer_readable(&ring) > bytes)) {
        ring_buffer_destroy(&ring);
        return ring_buffer_create(&ring, bytes, offset);
    }
    return ring_buffer_resize(&ring, bytes, offset);
}

int adaptor_resize_ref(algo_adaptor_t& adaptor, const byte_buffer_t& ref, size_t in_ring_bytes)
{
    algo_adaptor_stream_t& stream = adaptor.ref;
    stream.delay_bytes = scale(adaptor.in.delay_bytes, stream, adaptor.in);
    const size_t ring_bytes = scale(in_ring_bytes, stream, adaptor.in);
    const int ret = resize_ring(stream.ring, ring_bytes, stream.delay_bytes);
    if (ret != 0) {
        LOG_ERROR(kTag, "[%{public}s] ring_buffer_resize for ref ringbuf error: %{public}d", stream.name, ret);
        return ret;
    }
    stream.once_wbytes = scale(adaptor.in.once_wbytes, stream, adaptor.in);
    LOG_DEBUG(kTag,
              "[%{public}s] buf_ref bytes: %{public}zu, ringbuf bytes: %{public}zu,         delay_bytes: %{public}zu, "
              "once_wbytes: %{public}zu",
              stream.name, ref.bytes, ring_bytes, stream.delay_bytes, stream.once_wbytes);
    return 0;
}

// Room for the frames of one call in a row, in each stream.
int alloc_linear_buf(algo_adaptor_t& adaptor, bool with_ref)
{
    const size_t times = (adaptor.in.once_wbytes + adaptor.in.once_rbytes - 1) / adaptor.in.once_rbytes;
    const struct {
        algo_adaptor_stream_t* stream;
        size_t frame_bytes;
    } kStreams[] = {{&adaptor.in, adaptor.in.once_rbytes},
                    {&adaptor.out, adaptor.out.once_wbytes},
                    {&adaptor.ref, adaptor.ref.once_rbytes}};
    for (int i = 0; i < (with_ref ? 3 : 2); ++i) {
        byte_buffer_t& work = kStreams[i].stream->work;
        const size_t bytes = times * kStreams[i].frame_bytes;
        LOG_DEBUG(kTag, "[%{public}s] [%{public}d] linearbuf_bytes: %{public}zu, times: %{public}u", adaptor.name, i,
                  bytes, static_cast<uint32_t>(times));
        free_work(work);
        work.data = bytes != 0 ? std::calloc(bytes, 1) : nullptr;
        if (work.data == nullptr && bytes != 0) {
            LOG_ERROR(kTag, "[%{public}s] malloc for line buffer %{public}d error", adaptor.name, i);
            free_work(adaptor.in.work);
            free_work(adaptor.out.work);
            free_work(adaptor.ref.work);
            return -ENOMEM;
        }
        work.bytes = bytes;
    }
    return 0;
}

algo_adaptor_sizes_t wanted_sizes(const algo_adaptor_t& adaptor, size_t caller_in_bytes, bool with_ref)
{
    return {caller_in_bytes,
            {adaptor.in.once_rbytes, adaptor.out.once_wbytes, adaptor.ref.once_rbytes},
            {adaptor.in.bytes_per_sec, adaptor.out.bytes_per_sec, adaptor.ref.bytes_per_sec},
            with_ref};
}

// Puts the caller's bytes into the ring and takes `frames` algorithm frames out of it.
int exchange(algo_adaptor_stream_t& stream, const byte_buffer_t& caller, size_t frames)
{
    const int ret = ring_buffer_push(&stream.ring, caller.data, caller.bytes);
    return ret != 0 ? ret : ring_buffer_pop(&stream.ring, stream.work.data, frames * stream.once_rbytes);
}

byte_buffer_t frame_at(const byte_buffer_t& work, size_t frame_bytes, size_t index)
{
    return {frame_bytes, static_cast<uint8_t*>(work.data) + index * frame_bytes};
}

// The caller's share of output, made from its input; what the rings hold afterwards is undefined after a failure.
int process(algo_adaptor_t& adaptor, const byte_buffer_t& in, const byte_buffer_t& out, const byte_buffer_t* ref)
{
    const size_t frames = (ring_buffer_readable(&adaptor.in.ring) + in.bytes) / adaptor.in.once_rbytes;
    int ret = exchange(adaptor.in, in, frames);
    if (ret == 0 && ref != nullptr) {
        ret = exchange(adaptor.ref, *ref, frames);
    }
    if (ret != 0) {
        return ret;
    }
    for (size_t i = 0; i < frames; ++i) {
        byte_buffer_t in_frame = frame_at(adaptor.in.work, adaptor.in.once_rbytes, i);
        byte_buffer_t out_frame = frame_at(adaptor.out.work, adaptor.out.once_wbytes, i);
        byte_buffer_t ref_frame = {};
        if (ref != nullptr) {
            ref_frame = frame_at(adaptor.ref.work, adaptor.ref.once_rbytes, i);
        }
        ret = adaptor.process_callback(adaptor.context, &in_frame, &out_frame, &ref_frame);
        if (ret != 0) {
            LOG_LINE(kPhoneLogError, kTag, "algo_adaptor_process", "[%{public}s] process_callback error: %{public}d",
                     adaptor.name, ret);
            return ret;
        }
    }
    ret = ring_buffer_push(&adaptor.out.ring, adaptor.out.work.data, frames * adaptor.out.once_wbytes);
    return ret != 0 ? ret : ring_buffer_pop(&adaptor.out.ring, out.data, adaptor.out.once_rbytes);
}

void restart(algo_adaptor_stream_t& stream)
{
    if (stream.ring.base != nullptr) {
        ring_buffer_init(&stream.ring, stream.ring.base, stream.ring.size, stream.delay_bytes);
    }
}

}  // namespace

extern "C" {

int algo_adaptor_set_config(algo_adaptor_t* adaptor, const algo_adaptor_config_t* config)
{
    if (adaptor == nullptr || config == nullptr) {
        LOG_ERROR(kTag, "the param is null");
        return -EINVAL;
    }
    if (config->in_once_rbytes == 0 || config->out_once_wbytes == 0 || config->process_callback == nullptr) {
        LOG_ERROR(kTag, "in_once_rbytes(%{public}zu) or out_once_wbytes(%{public}zu) is 0, or process_callback is null",
                  config->in_once_rbytes, config->out_once_wbytes);
        return -EINVAL;
    }
    for (int i = 0; i < 2; ++i) {
        if (config->bytes_per_sec[i] == 0) {
            LOG_ERROR(kTag, "bytes_per_sec[%{public}d] is 0", i);
            return -EINVAL;
        }
    }
    LOG_DEBUG(kTag,
              "[%{public}s] once read bytes in/ref: %{public}zu/%{public}zu,         out once write bytes: "
              "%{public}zu, bytes_per_sec in/out/ref: %{public}u/%{public}u/%{public}u",
              config->name, config->in_once_rbytes, config->ref_once_rbytes, config->out_once_wbytes,
              config->bytes_per_sec[0], config->bytes_per_sec[1], config->bytes_per_sec[2]);
    adaptor->in.once_rbytes = config->in_once_rbytes;
    adaptor->out.once_wbytes = config->out_once_wbytes;
    adaptor->ref.once_rbytes = config->ref_once_rbytes;
    adaptor->in.bytes_per_sec = config->bytes_per_sec[0];
    adaptor->out.bytes_per_sec = config->bytes_per_sec[1];
    adaptor->ref.bytes_per_sec = config->bytes_per_sec[2];
    adaptor->process_callback = config->process_callback;
    adaptor->context = config->context;
    algo_adaptor_set_name(adaptor, config->name);
    return 0;
}

algo_adaptor_t* algo_adaptor_create(const algo_adaptor_config_t* config)
{
    if (config == nullptr) {
        LOG_ERROR(kTag, "config is null");
        return nullptr;
    }
    algo_adaptor_t* adaptor = new (std::nothrow) algo_adaptor_t{};
    if (adaptor == nullptr) {
        LOG_ERROR(kTag, "[%{public}s] calloc for algo_adaptor error", config->name);
        return nullptr;
    }
    if (algo_adaptor_set_config(adaptor, config) != 0) {
        delete adaptor;
        return nullptr;
    }
    LOG_DEBUG(kTag, "[%{public}s] SUCCESS", adaptor->name);
    return adaptor;
}

int algo_adaptor_resize(algo_adaptor_t* adaptor, const byte_buffer_t* in, const byte_buffer_t* ref)
{
    if (adaptor == nullptr) {
        LOG_ERROR(kTag, "adaptor is null");
        return -EINVAL;
    }
    const bool with_ref = ref != nullptr;
    const size_t caller = in != nullptr ? in->bytes : adaptor->in.once_wbytes;
    const size_t frame = adaptor->in.once_rbytes;
    const size_t common = gcd(caller, frame);
    const size_t ring_bytes = frame + caller - common;
    const algo_adaptor_sizes_t wanted = wanted_sizes(*adaptor, caller, with_ref);
    if (caller == 0 || wanted == adaptor->built_for) {
        LOG_DEBUG(kTag, "[%{public}s] ring buffer bytes new(%{public}zu) <= old(%{public}zu)", adaptor->in.name,
                  ring_bytes, adaptor->in.ring.size);
        return 0;
    }

    adaptor->in.delay_bytes = frame - common;
    int ret = resize_ring(adaptor->in.ring, ring_bytes, adaptor->in.delay_bytes);
    if (ret != 0) {
        LOG_ERROR(kTag, "[%{public}s] ring_buffer_resize for in ringbuf error: %{public}d", adaptor->in.name, ret);
        destroy_rings(*adaptor, with_ref);
        return ret;
    }
    adaptor->in.once_wbytes = caller;
    adaptor->out.delay_bytes = 0;
    const size_t out_ring_bytes = scale(ring_bytes, adaptor->out, adaptor->in);
    ret = resize_ring(adaptor->out.ring, out_ring_bytes, 0);
    if (ret != 0) {
        LOG_ERROR(kTag, "[%{public}s] ring_buffer_resize for out ringbuf error: %{public}d", adaptor->out.name, ret);
        destroy_rings(*adaptor, with_ref);
        return ret;
    }
    adaptor->out.once_rbytes = scale(caller, adaptor->out, adaptor->in);
    LOG_DEBUG(kTag,
              "[%{public}s] buf_in bytes: %{public}zu; ringbuf bytes in/out: %{public}zu,%{public}zu         in delay: "
              "%{public}zu once_write: %{public}zu; out once_read: %{public}zu",
              adaptor->name, caller, ring_bytes, out_ring_bytes, adaptor->in.delay_bytes, adaptor->in.once_wbytes,
              adaptor->out.once_rbytes);
    ret = with_ref ? adaptor_resize_ref(*adaptor, *ref, ring_bytes) : 0;
    if (ret == 0) {
        ret = alloc_linear_buf(*adaptor, with_ref);
    }
    if (ret != 0) {
        destroy_rings(*adaptor, with_ref);
        return ret;
    }
    adaptor->built_for = wanted;
    LOG_DEBUG(kTag, "[%{public}s] SUCCESS", adaptor->name);
    return 0;
}

int algo_adaptor_process(algo_adaptor_t* adaptor, const byte_buffer_t* in, byte_buffer_t* out, const byte_buffer_t* ref)
{
    const size_t room = out != nullptr ? out->bytes : 0;
    if (out != nullptr) {
        out->bytes = 0;
    }
    if (adaptor == nullptr || in == nullptr || out == nullptr || in->data == nullptr || out->data == nullptr) {
        LOG_ERROR(kTag, "[%{public}s] buffer is null", adaptor != nullptr ? adaptor->name : nullptr);
        return -EINVAL;
    }
    if (in->bytes == 0) {
        return 0;
    }
    if (ref != nullptr && ref->data == nullptr) {
        ref = nullptr;
    }
    if (wanted_sizes(*adaptor, in->bytes, ref != nullptr) != adaptor->built_for) {
        const int ret = algo_adaptor_resize(adaptor, in, ref);
        if (ret != 0) {
            return ret;
        }
    }
    if (room < adaptor->out.once_rbytes) {
        LOG_ERROR(kTag, "[%{public}s] out bytes(%{public}zu) < once read bytes(%{public}zu)", adaptor->name, room,
                  adaptor->out.once_rbytes);
        return -EINVAL;
    }
    const int ret = process(*adaptor, *in, *out, ref);
    if (ret != 0) {
        restart(adaptor->in);
        restart(adaptor->out);
        restart(adaptor->ref);
        return ret;
    }
    out->bytes = adaptor->out.once_rbytes;
    return 0;
}

void algo_adaptor_destroy(algo_adaptor_t* adaptor, bool with_ref)
{
    if (adaptor == nullptr) {
        LOG_ERROR(kTag, "adaptor is null");
        return;
    }
    destroy_rings(*adaptor, with_ref);
    free_work(adaptor->in.work);
    free_work(adaptor->out.work);
    if (with_ref) {
        free_work(adaptor->ref.work);
    }
    delete adaptor;
}

size_t gcd(size_t a, size_t b)
{
    while (b != 0) {
        const size_t rest = a % b;
        a = b;
        b = rest;
    }
    return a;
}

}  // extern "C"

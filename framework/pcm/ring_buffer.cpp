/*
 * Queues bytes in one block of storage, copying in at `write` and out at `read`, and goes on at
 * `base` when a position has reached `end`. Equal positions mean empty or full and `full` tells
 * which, so push and pop must both keep it right. Create allocates and hands over to init, destroy
 * frees and hands over to deinit, and resize pops the old ring into a new one. Nothing here takes
 * a lock, so calls that change a ring must not overlap with others on it.
 */
#include "framework/pcm/ring_buffer.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "boundscheck/bounded.h"
#include "framework/base/log.h"

namespace {

constexpr const char* kTag = "algo_ring_buffer";

// `full` has to come first, since equal positions subtract to 0. Wrapped, with size 10, `read` at
// 7 and `write` at 2, the result is 10 - 5 = 5 bytes. `write` at `end` and `read` at `base` give
// the whole size without the flag.
size_t readable_bytes(const ring_buffer_t& rb)
{
    if (rb.full != 0) {
        return rb.size;
    }
    return rb.write >= rb.read ? rb.write - rb.read : rb.size - (rb.read - rb.write);
}

size_t writable_bytes(const ring_buffer_t& rb)
{
    return rb.size - readable_bytes(rb);
}

}  // namespace

extern "C" {

int ring_buffer_init(ring_buffer_t* rb, void* storage, size_t bytes, size_t offset)
{
    if (rb == nullptr || storage == nullptr || bytes == 0) {
        LOG_ERROR(kTag, "the param is invalid");
        return -EINVAL;
    }
    if (offset > bytes) {
        LOG_WARN(kTag, "[%{public}s] offset(%{public}zu) > bytes(%{public}zu)", rb->name, offset, bytes);
        return -EINVAL;
    }
    rb->base = static_cast<uint8_t*>(storage);
    rb->size = bytes;
    rb->end = rb->base + bytes;
    rb->read = rb->base;
    rb->write = rb->base + offset;
    rb->full = 0;
    if (memset_s(storage, bytes, 0, bytes) != SEC_OK) {
        LOG_ERROR(kTag, "[%{public}s] memset_s error", rb->name);
        return -EINVAL;
    }
    return 0;
}

// Doesn't free what the ring held before, so a ring that owns storage must be destroyed first.
int ring_buffer_create(ring_buffer_t* rb, size_t bytes, size_t offset)
{
    if (rb == nullptr || bytes == 0) {
        LOG_ERROR(kTag, "the param is invalid");
        return -EINVAL;
    }
    void* storage = std::malloc(bytes);
    if (storage == nullptr) {
        LOG_ERROR(kTag, "[%{public}s] malloc error", rb->name);
        return -ENOMEM;
    }
    const int ret = ring_buffer_init(rb, storage, bytes, offset);
    if (ret != 0) {
        // Init refuses a bad offset before it touches the ring, whose fields may still describe
        // earlier storage; clear them only if they point at the block freed here.
        if (rb->base == storage) {
            ring_buffer_deinit(rb);
        }
        std::free(storage);
    }
    return ret;
}

void ring_buffer_deinit(ring_buffer_t* rb)
{
    if (rb != nullptr) {
        rb->base = rb->end = rb->read = rb->write = nullptr;
        rb->size = 0;
        rb->full = 0;
    }
}

// Only for storage from malloc, as create gets it; a ring set up by init on other memory needs
// deinit. A second call does no harm, since `base` is null by then.
void ring_buffer_destroy(ring_buffer_t* rb)
{
    if (rb != nullptr) {
        std::free(rb->base);
        ring_buffer_deinit(rb);
    }
}

size_t ring_buffer_readable(const ring_buffer_t* rb)
{
    if (rb == nullptr || rb->base == nullptr) {
        LOG_ERROR(kTag, "the buffer is invalid!");
        return 0;
    }
    return readable_bytes(*rb);
}

size_t ring_buffer_writable(const ring_buffer_t* rb)
{
    if (rb == nullptr || rb->base == nullptr) {
        LOG_ERROR(kTag, "the buffer is invalid!");
        return 0;
    }
    return writable_bytes(*rb);
}

int ring_buffer_push(ring_buffer_t* rb, const void* data, size_t bytes)
{
    // Must stop here: an empty ring can have equal positions, and the last step would then mark it
    // full.
    if (bytes == 0) {
        return 0;
    }
    if (rb == nullptr || data == nullptr || rb->base == nullptr) {
        LOG_ERROR(kTag, "the param is invalid");
        return -EINVAL;
    }
    const size_t writable = writable_bytes(*rb);
    if (bytes > writable) {
        LOG_ERROR(kTag, "[%{public}s] to write bytes(%{public}zu) > ring_buffer_writable(%{public}zu)", rb->name, bytes,
                  writable);
        return -ENOMEM;
    }
    if (rb->write == rb->end) {
        rb->write = rb->base;
    }
    const size_t room = rb->end - rb->write;
    if (rb->write < rb->read) {
        const int ret = memcpy_s(rb->write, rb->read - rb->write, data, bytes);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 4 memcpy_s error: ret = %{public}d", rb->name, ret);
            return ret;
        }
        rb->write += bytes;
    } else if (bytes <= room) {
        const int ret = memcpy_s(rb->write, room, data, bytes);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 1 memcpy_s error: %{public}d", rb->name, ret);
            return ret;
        }
        rb->write += bytes;
    } else {
        // With size 10, `read` at 5 and `write` at 7, 8 bytes split into 3 up to `end` and 5 from
        // `base`; `write` then meets `read` and the ring is full.
        int ret = memcpy_s(rb->write, room, data, room);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 2 memcpy_s error: ret = %{public}d", rb->name, ret);
            return ret;
        }
        const size_t rest = bytes - room;
        ret = memcpy_s(rb->base, rb->read - rb->base, static_cast<const uint8_t*>(data) + room, rest);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 3 memcpy_s error: ret = %{public}d", rb->name, ret);
            return ret;
        }
        rb->write = rb->base + rest;
    }
    rb->full = rb->write == rb->read ? 1 : 0;
    return 0;
}

int ring_buffer_pop(ring_buffer_t* rb, void* out, size_t bytes)
{
    // Must stop here: on a full ring the last step would clear `full`, and with equal positions
    // the content would count as empty.
    if (bytes == 0) {
        return 0;
    }
    if (rb == nullptr || out == nullptr || rb->base == nullptr) {
        LOG_ERROR(kTag, "the param is invalid");
        return -EINVAL;
    }
    const size_t readable = readable_bytes(*rb);
    if (bytes > readable) {
        LOG_ERROR(kTag, "[%{public}s] to read bytes(%{public}zu) > ring_buffer_readable(%{public}zu)", rb->name, bytes,
                  readable);
        return -EINVAL;
    }
    // Done before the comparison, because `read` at `end` with `write` at 3 would look wrapped
    // with nothing left before the end.
    if (rb->read == rb->end) {
        rb->read = rb->base;
    }
    const size_t until_end = rb->end - rb->read;
    if (rb->write > rb->read) {
        const int ret = memcpy_s(out, bytes, rb->read, bytes);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 1 memcpy_s error: ret = %{public}d", rb->name, ret);
            return ret;
        }
        rb->read += bytes;
    } else if (bytes <= until_end) {
        const int ret = memcpy_s(out, bytes, rb->read, bytes);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 2 memcpy_s error: ret = %{public}d", rb->name, ret);
            return ret;
        }
        rb->read = bytes == until_end ? rb->base : rb->read + bytes;
    } else {
        int ret = memcpy_s(out, bytes, rb->read, until_end);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 3 memcpy_s error: ret = %{public}d", rb->name, ret);
            return ret;
        }
        const size_t rest = bytes - until_end;
        ret = memcpy_s(static_cast<uint8_t*>(out) + until_end, rest, rb->base, rest);
        if (ret != SEC_OK) {
            LOG_ERROR(kTag, "[%{public}s] 4 memcpy_s error: ret = %{public}d", rb->name, ret);
            return ret;
        }
        rb->read = rb->base + rest;
    }
    rb->full = 0;
    return 0;
}

int ring_buffer_resize(ring_buffer_t* rb, size_t new_bytes, size_t offset)
{
    if (rb == nullptr) {
        LOG_ERROR(kTag, "buffer is null");
        return -EINVAL;
    }
    if (new_bytes == 0) {
        LOG_WARN(kTag, "[%{public}s] new_bytes is zero", rb->name);
        return 0;
    }
    const size_t buffered = ring_buffer_readable(rb);
    const size_t length = offset == SIZE_MAX ? buffered : offset;
    if (buffered > new_bytes || length > new_bytes) {
        LOG_ERROR(kTag, "[%{public}s] old_bytes(%{public}zu) or offset(%{public}zu) > new_bytes(%{public}zu)", rb->name,
                  buffered, offset, new_bytes);
        return -EINVAL;
    }
    // The copy keeps `name`, and `rb` stays usable until the new storage is ready.
    ring_buffer_t fresh = *rb;
    int ret = ring_buffer_create(&fresh, new_bytes, length);
    if (ret != 0) {
        LOG_ERROR(kTag, "[%{public}s] ring_buffer_create error ret: %{public}d", rb->name, ret);
        return ret;
    }
    // Create has already put `write` at `length` over zeroed bytes, so the data goes straight to
    // the start: 5 buffered bytes and a length of 8 leave three zeros behind them. A ring without
    // storage has 0 buffered, and popping 0 bytes succeeds.
    ret = ring_buffer_pop(rb, fresh.base, std::min(buffered, length));
    if (ret != 0) {
        ring_buffer_destroy(&fresh);
        return ret;
    }
    // Bytes beyond `length` go with the old block, which must come from malloc.
    std::free(rb->base);
    *rb = fresh;
    return 0;
}

}  // extern "C"

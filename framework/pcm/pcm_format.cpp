#include "framework/pcm/pcm_format.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>

#include "framework/base/log.h"

#define LOG_CHECK_FAILED(function) LOG_LINE(kPhoneLogError, kTag, function, "input check error")

namespace {

constexpr const char* kTag = "algo_utils";

// 24-bit samples lie in the low part of their container; the top byte is only their sign.
template <int kShift>
struct Narrow {
    using From = int32_t;
    using To = int16_t;
    static To convert(From sample) { return static_cast<To>(sample >> kShift); }
};

template <int kShift>
struct Widen {
    using From = int16_t;
    using To = int32_t;
    static To convert(From sample) { return sample * (1 << kShift); }
};

template <typename Sample>
struct Copy {
    using From = Sample;
    using To = Sample;
    static To convert(From sample) { return sample; }
};

// Bytes of a buffer; what no memory could hold stays too large for every buffer.
size_t pcm_bytes(size_t samples, size_t channels, size_t width)
{
    size_t bytes = 0;
    if (__builtin_mul_overflow(samples, channels, &bytes) || __builtin_mul_overflow(bytes, width, &bytes)) {
        return SIZE_MAX;
    }
    return bytes;
}

bool input_buffer_check(const byte_buffer_t* dst, size_t dst_bytes, const byte_buffer_t* src, size_t src_bytes)
{
    if (dst == nullptr || src == nullptr || dst->data == nullptr || src->data == nullptr) {
        LOG_ERROR(kTag, "the dts or src is invalid");
        return false;
    }
    if (dst->bytes < dst_bytes || src->bytes < src_bytes) {
        LOG_ERROR(kTag, "size err: buf,proc bytes dst/src: %{public}zu,%{public}zu/%{public}zu,%{public}zu", dst->bytes,
                  dst_bytes, src->bytes, src_bytes);
        return false;
    }
    return true;
}

template <typename Conversion>
void transform(const char* function, const byte_buffer_t* dst, const byte_buffer_t* src, size_t count)
{
    using From = typename Conversion::From;
    using To = typename Conversion::To;
    if (!input_buffer_check(dst, pcm_bytes(count, 1, sizeof(To)), src, pcm_bytes(count, 1, sizeof(From)))) {
        LOG_CHECK_FAILED(function);
        return;
    }
    const From* __restrict from = static_cast<const From*>(src->data);
    To* __restrict to = static_cast<To*>(dst->data);
    for (size_t i = 0; i < count; ++i) {
        to[i] = Conversion::convert(from[i]);
    }
}

// With the channel count known to the compiler, the loops over frames become vector code.
template <typename Work>
void with_channels(size_t channels, Work work)
{
    switch (channels) {
        case 1:
            return work(std::integral_constant<size_t, 1>());
        case 2:
            return work(std::integral_constant<size_t, 2>());
        case 4:
            return work(std::integral_constant<size_t, 4>());
        default:
            return work(channels);
    }
}

// How many channels are written side by side: all, or one where the compiler
// doesn't know their count.
template <typename Channels>
constexpr size_t kTogether = 1;
template <size_t kChannels>
constexpr size_t kTogether<std::integral_constant<size_t, kChannels>> = kChannels;

template <typename Conversion>
int deinterleave(const char* function, const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                 size_t src_channels, size_t frames)
{
    using From = typename Conversion::From;
    using To = typename Conversion::To;
    if (!input_buffer_check(dst, pcm_bytes(frames, dst_channels, sizeof(To)), src,
                            pcm_bytes(frames, src_channels, sizeof(From)))) {
        LOG_CHECK_FAILED(function);
        return -EINVAL;
    }
    const From* from = static_cast<const From*>(src->data);
    To* to = static_cast<To*>(dst->data);
    const size_t used = std::min(src_channels, dst_channels);
    with_channels(src_channels, [=](auto stride) {
        for (size_t c = 0; c < used; ++c) {
            const From* __restrict channel = from + c;
            To* __restrict plane = to + c * frames;
            for (size_t f = 0; f < frames; ++f) {
                plane[f] = Conversion::convert(channel[f * stride]);
            }
        }
    });
    std::fill(to + used * frames, to + dst_channels * frames, To{0});
    return 0;
}

template <typename Conversion>
int interleave(const char* function, const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
               size_t src_channels, size_t frames)
{
    using From = typename Conversion::From;
    using To = typename Conversion::To;
    if (!input_buffer_check(dst, pcm_bytes(frames, dst_channels, sizeof(To)), src,
                            pcm_bytes(frames, src_channels, sizeof(From))) ||
        src_channels == 0) {
        LOG_CHECK_FAILED(function);
        return -EINVAL;
    }
    const From* from = static_cast<const From*>(src->data);
    To* to = static_cast<To*>(dst->data);
    with_channels(dst_channels, [=](auto stride) {
        constexpr size_t kGroup = kTogether<decltype(stride)>;
        for (size_t first = 0; first < stride; first += kGroup) {
            const From* planes[kGroup];
            for (size_t c = 0; c < kGroup; ++c) {
                planes[c] = from + std::min(first + c, src_channels - 1) * frames;
            }
            To* __restrict channels = to + first;
            for (size_t f = 0; f < frames; ++f) {
                for (size_t c = 0; c < kGroup; ++c) {
                    channels[f * stride + c] = Conversion::convert(planes[c][f]);
                }
            }
        }
    });
    return 0;
}

}  // namespace

extern "C" {

void transform_xbit_to_16bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count, int shift)
{
    shift == 8 ? transform<Narrow<8>>(__func__, dst, src, count) : transform<Narrow<16>>(__func__, dst, src, count);
}

void transform_16bit_to_xbit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count, int shift)
{
    shift == 8 ? transform<Widen<8>>(__func__, dst, src, count) : transform<Widen<16>>(__func__, dst, src, count);
}

void transform_32bit_to_16bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count)
{
    transform_xbit_to_16bit(dst, src, count, 16);
}

void transform_24bit_to_16bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count)
{
    transform_xbit_to_16bit(dst, src, count, 8);
}

void transform_16bit_to_32bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count)
{
    transform_16bit_to_xbit(dst, src, count, 16);
}

void transform_16bit_to_24bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count)
{
    transform_16bit_to_xbit(dst, src, count, 8);
}

int deinterleave_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src, size_t src_channels,
                       size_t frames)
{
    return deinterleave<Copy<int16_t>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int deinterleave_32bit_to_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                size_t src_channels, size_t frames)
{
    return deinterleave<Narrow<16>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int deinterleave_24bit_to_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                size_t src_channels, size_t frames)
{
    return deinterleave<Narrow<8>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int interleave_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src, size_t src_channels,
                     size_t frames)
{
    return interleave<Copy<int16_t>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int interleave_16bit_to_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                              size_t src_channels, size_t frames)
{
    return interleave<Widen<16>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int interleave_16bit_to_24bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                              size_t src_channels, size_t frames)
{
    return interleave<Widen<8>>(__func__, dst, dst_channels, src, src_channels, frames);
}

void pcm_16bit_add_db(int16_t* dst, const int16_t* src, size_t count, int16_t gain_db)
{
    if (dst == nullptr || src == nullptr) {
        return;
    }
    // From 65536 on every sample but 0 is at its limit, and an infinite gain would turn silence into no number.
    const double gain = std::min(std::pow(10.0, gain_db / 20.0), 65536.0);
    for (size_t i = 0; i < count; ++i) {
        const double limited = std::clamp(gain * src[i], -32768.0, 32767.0);
        dst[i] = static_cast<int16_t>(static_cast<int32_t>(limited));
    }
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

struct From24To32 {
    using From = int32_t;
    using To = int32_t;
    static To convert(From sample) { return static_cast<To>(static_cast<uint32_t>(sample) << 8); }
};

struct From32To24 {
    using From = int32_t;
    using To = int32_t;
    static To convert(From sample) { return sample >> 8; }
};

}  // namespace

extern "C" {

int deinterleave_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src, size_t src_channels,
                       size_t frames)
{
    return deinterleave<Copy<int32_t>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int deinterleave_24bit_to_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                size_t src_channels, size_t frames)
{
    return deinterleave<From24To32>(__func__, dst, dst_channels, src, src_channels, frames);
}

int deinterleave_16bit_to_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                size_t src_channels, size_t frames)
{
    return deinterleave<Widen<16>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int interleave_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src, size_t src_channels,
                     size_t frames)
{
    return interleave<Copy<int32_t>>(__func__, dst, dst_channels, src, src_channels, frames);
}

int interleave_32bit_to_24bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                              size_t src_channels, size_t frames)
{
    return interleave<From32To24>(__func__, dst, dst_channels, src, src_channels, frames);
}

int interleave_32bit_to_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                              size_t src_channels, size_t frames)
{
    return interleave<Narrow<16>>(__func__, dst, dst_channels, src, src_channels, frames);
}

void interlace_16bit(int16_t* dst, const int16_t* src, uint32_t frames, uint32_t channels)
{
    if (dst == nullptr || src == nullptr) {
        return;
    }
    for (size_t c = 0; c < channels; ++c) {
        for (size_t f = 0; f < frames; ++f) {
            dst[f * channels + c] = src[c * frames + f];
        }
    }
}

}  // extern "C"

// Cuts the caller's blocks of memory into states and buffers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#if defined(__SANITIZE_ADDRESS__)
#define TALKWELL_FENCES 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define TALKWELL_FENCES 1
#endif
#endif
#ifdef TALKWELL_FENCES
#include <sanitizer/asan_interface.h>
#endif

constexpr uint32_t align8(uint32_t bytes)
{
    return (bytes + 7) & ~7u;
}

// The bytes from an address up to the next multiple of 8.
inline uint32_t padding_to_8(const void* memory)
{
    return static_cast<uint32_t>(-reinterpret_cast<uintptr_t>(memory) % 8);
}

// Between the pieces of a FencedScratch.
#ifdef TALKWELL_FENCES
constexpr uint32_t kFenceBytes = 32;
#else
constexpr uint32_t kFenceBytes = 0;
#endif

// Tells the address sanitizer whether some bytes may be touched.
inline void set_fence([[maybe_unused]] const uint8_t* first, [[maybe_unused]] size_t bytes,
                      [[maybe_unused]] bool closed)
{
#ifdef TALKWELL_FENCES
    (closed ? __asan_poison_memory_region : __asan_unpoison_memory_region)(first, bytes);
#endif
}

// Hands out the pieces of a block in order, each at a multiple of 8 bytes. A piece
// that would pass the block's end is null, and so is every later one: carve all,
// then look at `exhausted` once. A copy hands out the same memory again.
struct Carver {
    uint8_t* next;
    uint8_t* end;
    uint32_t fence_bytes = 0;
    bool exhausted = false;

    size_t bytes_left() const { return static_cast<size_t>(end - next); }

    template <typename T>
    T* take(size_t bytes)
    {
        exhausted = exhausted || bytes > bytes_left() || fence_bytes > bytes_left() - bytes;
        if (exhausted) {
            return nullptr;
        }
        uint8_t* const piece = next;
        const size_t step = ((bytes + 7) & ~size_t{7}) + fence_bytes;
        next += step < bytes_left() ? step : bytes_left();
        if (fence_bytes > 0) {
            set_fence(piece, static_cast<size_t>(next - piece), true);
            set_fence(piece, bytes, false);
        }
        return reinterpret_cast<T*>(piece);
    }

    template <typename T>
    T* zeroed(size_t count)
    {
        T* const piece = take<T>(count * sizeof(T));
        if (piece != nullptr) {
            std::memset(static_cast<void*>(piece), 0, count * sizeof(T));
        }
        return piece;
    }

    // All that is left, for a module to work in. It stays to be carved.
    template <typename T>
    T* rest() const
    {
        if (fence_bytes > 0) {
            set_fence(next, bytes_left(), false);
        }
        return reinterpret_cast<T*>(next);
    }
};

// Begins at the block's first multiple of 8.
inline Carver carve(void* block, size_t bytes)
{
    auto* const first = static_cast<uint8_t*>(block);
    const size_t padding = padding_to_8(block);
    return {first + (padding < bytes ? padding : bytes), first + bytes};
}

// One frame's scratch. Under the address sanitizer a poisoned gap follows each piece,
// so that one buffer can't run into the next unseen; the gaps go with this record.
struct FencedScratch {
    FencedScratch(void* block, size_t bytes) : memory(carve(block, bytes)), whole(memory)
    {
        memory.fence_bytes = kFenceBytes;
    }
    FencedScratch(const FencedScratch&) = delete;
    ~FencedScratch() { set_fence(whole.next, whole.bytes_left(), false); }

    Carver memory;
    const Carver whole;
};

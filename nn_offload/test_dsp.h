// The audio DSP and the host's functions for one service's tests. The functions
// have no argument for a test's own data, and a service keeps its first write
// function for ever, so there is one DSP for each type of block in a process.
#pragma once

#include <dlfcn.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "platform/host/ai_client_hooks.h"
#include "talkwell/nn_offload.h"

// The priorities and cache statuses that the NPU's client was given, in their order.
inline std::vector<int32_t> npu_arguments(const std::string& entry)
{
    std::vector<int32_t> arguments;
    for (const phone::NpuCall& call : phone::npu_calls()) {
        if (call.entry == entry) {
            arguments.push_back(call.argument);
        }
    }
    return arguments;
}

// What a service left behind on the NPU when it unloaded its models.
inline std::string npu_remains()
{
    void* const client = phone_dlopen("/vendor/lib64/libai_client.so", RTLD_LAZY | RTLD_NOLOAD);
    return phone::npu_leftovers() + (client != nullptr ? "the client's library is still open\n" : "");
}

template <typename InputBlock, typename OutputBlock>
struct TestDsp {
    // What the next reads deliver, and what they answer when it isn't the size asked for.
    static inline InputBlock block = {};
    static inline int32_t missing_bytes = 0;

    static int32_t read(void* buffer, size_t size)
    {
        std::memcpy(buffer, &block, sizeof block);
        return static_cast<int32_t>(size) - missing_bytes;
    }

    static void write(void* buffer, size_t size)
    {
        const std::lock_guard guard(lock_);
        const auto* bytes = static_cast<const uint8_t*>(buffer);
        written_.emplace_back(bytes, bytes + size);
        changed_.notify_all();
    }

    static void reset()
    {
        block = {};
        missing_bytes = 0;
        const std::lock_guard guard(lock_);
        written_.clear();
    }

    // All writes since the reset.
    static std::vector<std::vector<uint8_t>> written()
    {
        const std::lock_guard guard(lock_);
        return written_;
    }

    // The result block with this number, the first one is 0; waits up to 10 seconds for it.
    // A block of zeros when it doesn't come.
    static OutputBlock result(size_t number)
    {
        std::unique_lock guard(lock_);
        OutputBlock result = {};
        if (changed_.wait_for(guard, std::chrono::seconds(10), [&] { return written_.size() > number; }) &&
            written_[number].size() == sizeof result) {
            std::memcpy(&result, written_[number].data(), sizeof result);
        }
        return result;
    }

private:
    static inline std::mutex lock_;
    static inline std::condition_variable changed_;
    static inline std::vector<std::vector<uint8_t>> written_;
};

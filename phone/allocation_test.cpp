// Once a call is set up, its audio thread must never wait for the allocator.
// Every call of the phone layer that opens a file builds a path on the heap, so
// the count of allocations covers files too.
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>

#include "phone/test_phone_call.h"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {
std::atomic<int> allocations;
}

extern "C" {

void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);

void* malloc(size_t bytes)
{
    ++allocations;
    return __libc_malloc(bytes);
}

void* calloc(size_t count, size_t bytes)
{
    ++allocations;
    return __libc_calloc(count, bytes);
}

void* realloc(void* old, size_t bytes)
{
    ++allocations;
    return __libc_realloc(old, bytes);
}

}  // extern "C"

namespace {

// At 32 kHz the resamplers work too.
TEST(Allocations, NoneWhileACallRunsOnAnyDevice)
{
    for (const uint32_t device : {kDeviceHandset, kDeviceHeadset, kDeviceHandsfree, kDeviceBluetoothScoCar}) {
        for (const int rate : {16000, 32000, 48000}) {
            example_phone::Call call;
            ASSERT_TRUE(call.dial(device, static_cast<uint32_t>(rate)));
            phone::set_log_hook(nullptr);  // it keeps every line

            constexpr size_t kBuffers = 280;  // past the 512th frame, at which lines are logged
            const size_t frames = static_cast<size_t>(rate) / 50;
            std::vector<int16_t> far_end = signals::to_int16(signals::speech(rate, kBuffers / 50.0, 1, -20));
            std::vector<int16_t> microphones(4 * frames), loudspeaker(frames), sent(4 * frames);
            int failures = 0;
            int before = 0;
            for (size_t buffer = 0; buffer < kBuffers; ++buffer) {
                void* down[] = {&far_end[buffer * frames], loudspeaker.data()};
                failures += call.rx.process(call.downlink, &call.format(), down, down + 1) != 0;
                for (size_t i = 0; i < microphones.size(); ++i) {
                    microphones[i] = static_cast<int16_t>(loudspeaker[i / 4] / 2);
                }
                void* up[] = {microphones.data(), loudspeaker.data(), sent.data()};
                failures += call.tx.process(call.uplink, &call.format(), up, up + 2) != 0;
                if (buffer == 0) {  // it may still fit an adaptor between host and algorithms
                    before = allocations;
                }
            }
            EXPECT_EQ(allocations - before, 0) << "device " << device << " at " << rate;
            EXPECT_EQ(failures, 0);
        }
    }
}

}  // namespace

#endif

// Once a call is set up, its audio thread must never wait for the allocator.
// Every call of the phone layer that opens a file builds a path on the heap, so
// the count of allocations covers files too.
#include <atomic>
#include <cstdlib>

#include "framework/fake_algorithms/fake_algorithms.h"
#include "framework/route/device_route.h"
#include "framework/test_call.h"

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

class Allocations : public TestCall, public testing::WithParamInterface<int> {};

TEST_P(Allocations, NoneWhileACallRuns)
{
    const int frame_ms = GetParam();
    const NvValues values = {{0, 2}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, frame_ms}, {6, 16}};
    fake = {};
    write_sets({{0, misc_values({kDeviceHandsfree})}, {4, values}});
    const voip_stream_format_t format = format_of(48000);
    ASSERT_EQ(tx.create(&uplink), 0);
    ASSERT_EQ(rx.create(&downlink), 0);
    ASSERT_EQ(tx.set_config(uplink, &format, 0, kDeviceHandsfree), 0);
    ASSERT_EQ(rx.set_config(downlink, &format, 0, kDeviceHandsfree), 0);
    phone::set_log_hook(nullptr);  // it keeps every line

    std::vector<int16_t> in(960 * 4), reference(960), out(960 * 4);
    void* in_streams[] = {in.data(), reference.data()};
    void* out_streams[] = {out.data()};
    int failures = 0;
    const auto play = [&](int buffers) {
        for (int i = 0; i < buffers; ++i) {
            failures += tx.process(uplink, &format, in_streams, out_streams) != 0;
            failures += rx.process(downlink, &format, in_streams, out_streams) != 0;
        }
    };
    play(1);  // may still fit an adaptor between host and algorithms
    EXPECT_EQ(at(uplink)->adaptor[kUplink] != nullptr, frame_ms == 16);
    const int before = allocations;
    play(600);
    EXPECT_EQ(allocations - before, 0);
    EXPECT_EQ(failures, 0);
}

INSTANTIATE_TEST_SUITE_P(FrameMs, Allocations, testing::Values(10, 16));

}  // namespace

#endif

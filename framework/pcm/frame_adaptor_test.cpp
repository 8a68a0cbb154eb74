#include "framework/pcm/frame_adaptor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <numeric>
#include <string>
#include <vector>

#include "platform/host/test_phone.h"

namespace {

// An algorithm that keeps every `step`-th sample and adds the reference.
struct Algorithm {
    size_t step = 1;
    int frames = 0;
    int fail_at = -1;
};

int32_t run_frame(void* context, byte_buffer_t* in, byte_buffer_t* out, byte_buffer_t* ref)
{
    Algorithm& algorithm = *static_cast<Algorithm*>(context);
    if (algorithm.frames++ == algorithm.fail_at) {
        return -5;
    }
    const auto* from = static_cast<const int16_t*>(in->data);
    const auto* echo = static_cast<const int16_t*>(ref->data);
    auto* to = static_cast<int16_t*>(out->data);
    EXPECT_EQ(out->bytes * algorithm.step, in->bytes);
    EXPECT_EQ(echo != nullptr, ref->bytes != 0);
    for (size_t i = 0; i < out->bytes / 2; ++i) {
        to[i] = static_cast<int16_t>(from[i * algorithm.step] + (echo != nullptr ? echo[i * algorithm.step] : 0));
    }
    return 0;
}

algo_adaptor_config_t config_for(Algorithm& algorithm, size_t frame_bytes, uint32_t rate = 96000, bool with_ref = false)
{
    const auto step = static_cast<uint32_t>(algorithm.step);
    return {frame_bytes,
            frame_bytes / step,
            with_ref ? frame_bytes : 0,
            {rate, rate / step, with_ref ? rate : 0},
            run_frame,
            &algorithm,
            "UL"};
}

struct Adaptor {
    explicit Adaptor(const algo_adaptor_config_t& config) : self(algo_adaptor_create(&config)) {}
    ~Adaptor() { algo_adaptor_destroy(self, true); }
    Adaptor(const Adaptor&) = delete;
    Adaptor& operator=(const Adaptor&) = delete;
    algo_adaptor_t* operator->() const { return self; }

    // Plays `bytes` of a ramp; the sound comes back, or nothing after a failure.
    std::vector<int16_t> play(size_t bytes, size_t room, int expected = 0, bool with_ref = false)
    {
        std::vector<int16_t> in(bytes / 2), ref(bytes / 2, 1000);
        std::iota(in.begin(), in.end(), next);
        next = static_cast<int16_t>(next + in.size());
        // Its own heap block, so that the address sanitizer sees a write beyond the room.
        std::vector<int16_t> out(room / 2);
        const byte_buffer_t from = {bytes, in.data()}, echo = {bytes, ref.data()};
        byte_buffer_t to = {room, out.data()};
        EXPECT_EQ(algo_adaptor_process(self, &from, &to, with_ref ? &echo : nullptr), expected);
        EXPECT_TRUE(expected == 0 || to.bytes == 0);
        out.resize(to.bytes / 2);
        return out;
    }

    algo_adaptor_t* self;
    int16_t next = 1;
};

}  // namespace

// Whatever the two lengths are, every call gets its share back, late by the silence held back.
TEST(FrameAdaptor, HandsBackEachCallsShare)
{
    const struct {
        size_t caller, frame, step;
        bool with_ref;
        size_t delay, in_ring;
    } kCases[] = {
        {960, 640, 1, false, 320, 1280},     // 2, 1, 2, 1 frames
        {640, 640, 1, false, 0, 640},        // one each
        {7680, 6144, 1, true, 4608, 12288},  // 20 ms calls, 16 ms frames, 4 channels at 48000 Hz
        {1920, 1536, 3, false, 1152, 3072},  // the algorithm's output has a third of the rate
        {480, 1152, 1, true, 1056, 1536},    // frames longer than a call
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.frame);
        Algorithm algorithm = {.step = c.step};
        Adaptor adaptor(config_for(algorithm, c.frame, 96000, c.with_ref));
        std::vector<int16_t> heard;
        for (int call = 0; call < 12; ++call) {
            const auto share = adaptor.play(c.caller, c.caller / c.step, 0, c.with_ref);
            ASSERT_EQ(share.size(), c.caller / c.step / 2);
            heard.insert(heard.end(), share.begin(), share.end());
        }
        EXPECT_EQ(adaptor->in.ring.size, c.in_ring);
        EXPECT_EQ(adaptor->in.delay_bytes, c.delay);
        const size_t late = c.delay / c.step / 2;
        for (size_t i = 0; i < heard.size(); ++i) {
            const size_t expected = i < late ? 0 : 1 + (i - late) * c.step + (c.with_ref ? 1000 : 0);
            ASSERT_EQ(heard[i], static_cast<int16_t>(expected)) << "sample " << i;
        }
    }
}

// The host's rate falls from 48000 to 16000 Hz under a working adaptor, and its buffers get shorter and longer.
TEST(FrameAdaptor, FollowsEverySizeThatChanges)
{
    Algorithm algorithm;
    Adaptor adaptor(config_for(algorithm, 6144, 384000));
    EXPECT_EQ(adaptor.play(7680, 7680).size(), 3840u);
    const algo_adaptor_config_t slow = config_for(algorithm, 2048, 128000);
    ASSERT_EQ(algo_adaptor_set_config(adaptor.self, &slow), 0);
    ASSERT_EQ(algo_adaptor_resize(adaptor.self, nullptr, nullptr), 0);  // still for the old buffers
    for (const size_t bytes : {2560, 2560, 2560, 1280, 3840, 640, 2560}) {
        EXPECT_EQ(adaptor.play(bytes, bytes).size(), bytes / 2);
    }
    // Shorter frames need no larger rings, but other work buffers.
    const algo_adaptor_config_t fine = config_for(algorithm, 1152, 128000);
    ASSERT_EQ(algo_adaptor_set_config(adaptor.self, &fine), 0);
    for (int call = 0; call < 9; ++call) {
        EXPECT_EQ(adaptor.play(2560, 2560).size(), 1280u);
    }
    EXPECT_EQ(adaptor.play(2560, 2558, -22).size(), 0u);
}

TEST(FrameAdaptor, FailedFrameCostsOneCall)
{
    phone::TestPhone phone;
    Algorithm algorithm = {.fail_at = 1};
    Adaptor adaptor(config_for(algorithm, 640));
    EXPECT_EQ(adaptor.play(960, 960, -5).size(), 0u);
    EXPECT_TRUE(phone.logged("[UL] process_callback error: -5"));
    for (int call = 0; call < 5; ++call) {
        EXPECT_EQ(adaptor.play(960, 960).size(), 480u);
    }
}

TEST(FrameAdaptor, ChecksItsConfiguration)
{
    Algorithm algorithm;
    const algo_adaptor_config_t good = config_for(algorithm, 640);
    algo_adaptor_config_t bad[5] = {good, good, good, good, good};
    bad[0].in_once_rbytes = 0;
    bad[1].out_once_wbytes = 0;
    bad[2].process_callback = nullptr;
    bad[3].bytes_per_sec[1] = 0;
    bad[4].bytes_per_sec[0] = 0;
    for (const auto& config : bad) {
        EXPECT_EQ(algo_adaptor_create(&config), nullptr);
    }
    EXPECT_EQ(algo_adaptor_create(nullptr), nullptr);

    const struct {
        const char *name, *adaptor, *ring;
    } kNames[] = {{"UL", "UL", "UL REF"}, {"ABCDE", "ABCDE", "ABCDE REF"}, {"ABCDEF", "", ""}, {"ABCDEFG", "", ""}};
    for (const auto& c : kNames) {
        algo_adaptor_config_t config = good;
        config.name = c.name;
        Adaptor adaptor(config);
        ASSERT_NE(adaptor.self, nullptr);
        EXPECT_STREQ(adaptor->name, c.adaptor);
        EXPECT_STREQ(adaptor->ref.ring.name, c.ring);
    }
    byte_buffer_t none = {};
    EXPECT_EQ(algo_adaptor_process(nullptr, &none, &none, nullptr), -22);
}

TEST(FrameAdaptor, GreatestCommonDivisor)
{
    EXPECT_EQ(gcd(480, 320), 160u);
    EXPECT_EQ(gcd(0, 7), 7u);
    EXPECT_EQ(gcd(7, 0), 7u);
}

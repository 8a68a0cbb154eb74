/*
 * Runs the conversions on a small handle with known channel values and checks where each value
 * lands. The tests set up resamplers through try_create_resampler, pass frames in and back out,
 * and read the handle's transform_info and the captured log. They cover direct conversion, real
 * resampling, a resampler that fills its whole room, failed creation and the growth of buffers.
 */
#include "framework/path/transform.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <vector>

#include "framework/handle.h"
#include "platform/host/test_phone.h"

using testing::Each;
using testing::ElementsAre;

namespace {

constexpr size_t kFrameMs = 10;

// A handle whose host has four microphones, four outputs and one reference; the
// algorithms want two microphones.
struct Handle {
    explicit Handle(uint32_t host_rate, uint32_t algo_rate = 16000, uint32_t format = kPcm16)
        : self(std::make_unique<algo_handle_t>())
    {
        // Channels per stream type, rate, samples per frame and milliseconds per frame. At 16000
        // the frame is 16000 * 10 / 1000 = 160 samples.
        self->algo_config = {{2, 1, 1, 1, 1}, algo_rate, algo_rate * kFrameMs / 1000, kFrameMs};
        const uint32_t channels[kStreamTypes] = {4, 4, 1, 1, 1};
        for (int type = 0; type < kStreamTypes; ++type) {
            self->pcm_config[type] = {channels[type], host_rate, format};
        }
    }
    ~Handle()
    {
        // Both directions are released, then the buffers, since transform_info_free doesn't
        // release resamplers.
        voip_release_resampler(self.get(), true);
        voip_release_resampler(self.get(), false);
        transform_info_free(self.get());
    }
    Handle(const Handle&) = delete;
    Handle& operator=(const Handle&) = delete;
    algo_handle_t* operator->() const { return self.get(); }

    std::unique_ptr<algo_handle_t> self;
};

template <typename Sample>
byte_buffer_t buffer(std::vector<Sample>& samples)
{
    // Only a view: the vector keeps ownership and must neither be resized nor go away while the
    // view is in use.
    return {samples.size() * sizeof(Sample), samples.data()};
}

// Fills all the room that it's offered.
struct GreedyResampler : resampler_itfe {
    // Puts itself in the handle's slot and remembers the real resampler. The member initialisers
    // copy the old pointer before the body overwrites the slot.
    GreedyResampler(resampler_itfe*& place, uint32_t channel_count)
        : resampler_itfe{[](resampler_itfe*) {}, nullptr, fill}, channels(channel_count), replaced(place), kept(place)
    {
        place = this;
    }
    // Puts the real resampler back. It has to be declared after the Handle, so that it is
    // destroyed first and the Handle releases the real one and not this object.
    ~GreedyResampler() { replaced = kept; }
    GreedyResampler(const GreedyResampler&) = delete;
    GreedyResampler& operator=(const GreedyResampler&) = delete;

    static int fill(resampler_itfe* resampler, int16_t*, size_t*, int16_t* out, size_t* out_frames)
    {
        // Leaves *out_frames as it was, which reports the whole room as filled.
        std::fill_n(out, *out_frames * static_cast<GreedyResampler*>(resampler)->channels, int16_t{7});
        return 0;
    }

    uint32_t channels;
    // The slot itself, by reference, so that the destructor can write to it.
    resampler_itfe*& replaced;
    resampler_itfe* kept;
};

}  // namespace

TEST(Transform, EqualRatesNeedNoResampler)
{
    const struct {
        uint32_t format;
        // What a 16-bit sample of 1 becomes in the host's format: 256 with 24 bits in 32, 65536
        // with 32 bits.
        int32_t unit;
    } kCases[] = {{kPcm16, 1}, {kPcm24In32, 1 << 8}, {kPcm32, 1 << 16}};
    for (const auto& c : kCases) {
        phone::TestPhone phone;
        Handle handle(16000, 16000, c.format);
        ASSERT_EQ(try_create_resampler(handle.self.get(), kUplink), 0);
        EXPECT_THAT(handle->transform_info.resamplers, Each(nullptr));
        EXPECT_EQ(handle->transform_info.resampler_buf[kUplink].bytes, 0u);

        std::vector<int32_t> wide(160 * 4);
        // The 99 can't come from the input, whose values are 1 to 4, so a plane that wasn't
        // written would show.
        std::vector<int16_t> narrow(160 * 4), planes(160 * 2, 99);
        for (size_t i = 0; i < wide.size(); ++i) {
            // Each channel carries its own number, 1 to 4, in every frame.
            narrow[i] = static_cast<int16_t>(i % 4 + 1);
            wide[i] = narrow[i] * c.unit;
        }
        const byte_buffer_t host = c.format == kPcm16 ? buffer(narrow) : buffer(wide), algo = buffer(planes);
        in_data_transform(handle.self.get(), &algo, &host, kUplinkIn);
        // The last sample of the first plane and the first of the second: they show that the
        // planes meet at 160 and hold channels 1 and 2.
        EXPECT_EQ(planes[159], 1);
        EXPECT_EQ(planes[160], 2);

        // One processed channel fills all four of the host's.
        out_data_transform(handle.self.get(), &host, &algo, kUplinkOut);
        if (c.format == kPcm16) {
            EXPECT_THAT(narrow, Each(1));
        } else {
            EXPECT_THAT(wide, Each(c.unit));
        }

        // An unknown format must be logged and leave the planes as the earlier call wrote them.
        handle->pcm_config[kUplinkIn].format = 2;
        in_data_transform(handle.self.get(), &algo, &host, kUplinkIn);
        EXPECT_TRUE(phone.logged("src_format(0x2) is not supported"));
        EXPECT_EQ(planes[160], 2);
    }
}

TEST(Transform, ResamplesEachChannelToAndFro)
{
    for (const uint32_t format : {kPcm16, kPcm24In32, kPcm32}) {
        SCOPED_TRACE(format);
        phone::TestPhone phone;
        Handle handle(48000, 16000, format);
        ASSERT_EQ(try_create_resampler(handle.self.get(), kUplink), 0);
        const transform_info_t& info = handle->transform_info;
        // Both come to 480 * 4 * 2 bytes, but from different streams: the output stream writes 480
        // frames after resampling, and the input stream holds 480 frames before it.
        EXPECT_EQ(info.resampler_buf[kUplink].bytes, 3840u);
        EXPECT_EQ(info.transform_buf[kUplink].bytes, 3840u);
        resampler_itfe* const first = info.resamplers[kUplinkIn];
        const void* const memory = info.resampler_buf[kUplink].data;
        // Drops the messages of the first set-up, so that the check below sees just the second
        // call.
        phone.clear_log();
        ASSERT_EQ(try_create_resampler(handle.self.get(), kUplink), 0);
        // A second call with the same settings must keep both the resampler and the memory.
        EXPECT_EQ(info.resamplers[kUplinkIn], first);
        EXPECT_EQ(info.resampler_buf[kUplink].data, memory);
        EXPECT_FALSE(phone.logged("created a resampler"));

        const int32_t unit = format == kPcm32 ? 1 << 16 : 1 << 8;
        std::vector<int16_t> narrow(480 * 4), planes(160 * 2);
        std::vector<int32_t> wide(480 * 4);
        for (size_t i = 0; i < wide.size(); ++i) {
            narrow[i] = static_cast<int16_t>(1000 * (i % 4 + 1));
            wide[i] = narrow[i] * unit;
        }
        const byte_buffer_t host = format == kPcm16 ? buffer(narrow) : buffer(wide), algo = buffer(planes);
        std::vector<int16_t> narrow_out(480 * 4);
        std::vector<int32_t> wide_out(480 * 4);
        const byte_buffer_t back = format == kPcm16 ? buffer(narrow_out) : buffer(wide_out);
        // Several frames in a row let the resamplers' filters settle on the constant input before
        // the values are checked.
        for (int frame = 0; frame < 5; ++frame) {
            in_data_transform(handle.self.get(), &algo, &host, kUplinkIn);
            out_data_transform(handle.self.get(), &back, &algo, kUplinkOut);
        }
        // Samples from the middle of each plane: 80 in the first and 160 + 80 in the second. The
        // tolerance allows for filter ripple and rounding.
        EXPECT_NEAR(planes[80], 1000, 3);
        EXPECT_NEAR(planes[240], 2000, 3);
        // Frame 240, fourth channel. It holds 1000 and not 4000, because the single processed
        // channel, taken from the first plane, is copied to all four.
        EXPECT_NEAR(format == kPcm16 ? narrow_out[4 * 240 + 3] : wide_out[4 * 240 + 3] / unit, 1000, 3);
        EXPECT_FALSE(phone.logged("out_len"));

        // The host comes down to the algorithm's rate.
        for (pcm_config_t& pcm : handle->pcm_config) {
            pcm.rate = 16000;
        }
        ASSERT_EQ(try_create_resampler(handle.self.get(), kUplink), 0);
        // With equal rates the existing resamplers have to be released, not just left unused.
        EXPECT_THAT(info.resamplers, Each(nullptr));
    }
}

TEST(Transform, ResamplerGetsNoMoreRoomThanThereIs)
{
    phone::TestPhone phone;
    Handle handle(48000);
    ASSERT_EQ(try_create_resampler(handle.self.get(), kUplink), 0);
    GreedyResampler in(handle->transform_info.resamplers[kUplinkIn], 4);
    GreedyResampler out(handle->transform_info.resamplers[kUplinkOut], 4);
    // One extra element at each end of the data stays outside the sizes given below and serves as
    // a guard.
    std::vector<int16_t> host(480 * 4 + 1, 99), planes(160 * 2 + 1, 99);
    const byte_buffer_t host_side = {480 * 4 * 2, host.data()}, algo_side = {160 * 2 * 2, planes.data()};
    in_data_transform(handle.self.get(), &algo_side, &host_side, kUplinkIn);
    // The shared buffer has 3840 bytes, room for 480 frames of 4 channels, while the algorithm's
    // frame is 160.
    EXPECT_TRUE(phone.logged("out_len(480) of resampler is different from frame_lap(160)"));
    EXPECT_EQ(planes[319], 7);
    out_data_transform(handle.self.get(), &host_side, &algo_side, kUplinkOut);
    // On the way out the room comes from the host's buffer, which is filled to its last sample.
    EXPECT_EQ(host[480 * 4 - 1], 7);
    // Both guards must still be 99.
    EXPECT_EQ(host.back() + planes.back(), 99 + 99);
}

TEST(Transform, FailedResamplerLeavesNone)
{
    phone::TestPhone phone;
    Handle handle(48000);
    // The two streams before this one get their resamplers first, so the failure has something to
    // clean up.
    handle->pcm_config[kEchoRef].channels = 0;
    EXPECT_LT(try_create_resampler(handle.self.get(), kUplink), 0);
    EXPECT_TRUE(phone.logged("create_resampler for type(2) error"));
    EXPECT_THAT(handle->transform_info.resamplers, Each(nullptr));
    // An unconfigured direction counts as success, since there is nothing to create yet.
    handle->pcm_config[kDownlinkIn].rate = handle->pcm_config[kDownlinkOut].rate = 0;
    EXPECT_EQ(try_create_resampler(handle.self.get(), kDownlink), 0);
    EXPECT_TRUE(phone.logged("[DL] not configured yet"));
}

TEST(Transform, BuffersOnlyGrow)
{
    void* memory = nullptr;
    size_t bytes = 0;
    EXPECT_EQ(try_alloc_buffer(&memory, &bytes, 0, "x"), 0);
    EXPECT_EQ(memory, nullptr);
    EXPECT_EQ(try_alloc_buffer(&memory, &bytes, 8, "x"), 0);
    void* const first = memory;
    // A smaller need keeps the memory and its size of 8.
    EXPECT_EQ(try_alloc_buffer(&memory, &bytes, 4, "x"), 0);
    EXPECT_EQ(memory, first);
    EXPECT_EQ(bytes, 8u);
    EXPECT_EQ(try_alloc_buffer(&memory, &bytes, 16, "x"), 0);
    // The replacement must be zero over its full 16 bytes, not just in the part that was added.
    EXPECT_THAT(std::vector<char>(static_cast<char*>(memory), static_cast<char*>(memory) + bytes), Each(0));
    std::free(memory);
}

/*
 * Feeds constant frames through the uplink fade and checks the exact levels that come out. init()
 * sets the packed parameters and allocates the history, and play() runs one frame over two output
 * channels. A test sets `start` itself, as the frame path would, and the history carries over from
 * one play() to the next.
 */
#include "framework/path/music_fade.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "framework/handle.h"
#include "framework/settings/shared_config.h"
#include "platform/host/test_phone.h"

using testing::ElementsAre;

namespace {

constexpr size_t kFrame = 480;

struct MusicFade : testing::Test {
    MusicFade() { handle.algo_config = {{1, 2, 1, 1, 1}, 48000, kFrame, 10}; }
    ~MusicFade() override
    {
        md_fade_deinit(&fade());
        g_voip_misc_nv = {};
    }
    md_fade_state_t& fade() { return handle.md_fade[kUplink]; }

    void init(uint16_t params)
    {
        g_voip_misc_nv.md_fade_params = params;
        md_fade_init(&fade());
    }

    // A constant frame; the last samples of both output channels come back, which must be equal.
    int play(int16_t sample)
    {
        std::vector<int16_t> planes(2 * kFrame, sample);
        VqeIoChannels io = {};
        io.slots[kVqeOutputSlot] = planes.data();
        io.slots[kVqeOutputSlot + 1] = planes.data() + kFrame;
        md_fade_data(&handle, &handle.frame_stats, &io, kUplink);
        EXPECT_THAT(planes, testing::Each(planes.back()));
        return planes.back();
    }

    std::vector<int> play(int16_t sample, int frames)
    {
        std::vector<int> heard;
        for (int i = 0; i < frames; ++i) {
            heard.push_back(play(sample));
        }
        return heard;
    }

    phone::TestPhone phone;
    algo_handle_t handle = {};
};

}  // namespace

TEST_F(MusicFade, ClimbsFromTheLoudnessBefore)
{
    init(0x0203);  // three frames of history, two for each step
    // Fills the history with 480 * 1000 * 1000 = 480000000 per frame, the mean in the log line
    // below.
    play(1000, 3);
    handle.frame_stats.ulMusic = 1;
    fade().start = 1;
    // Indexes 1 to 8 last two frames each, 16 in all; the last two frames have full level.
    // Fractions are cut off: 0.301 * 4001 gives 1204.
    EXPECT_THAT(play(4001, 18), ElementsAre(1204, 1204, 1908, 1908, 2409, 2409, 2796, 2796, 3113, 3113, 3381, 3381,
                                            3613, 3613, 3817, 3817, 4001, 4001));
    EXPECT_TRUE(phone.logged("[UL-FADEIN] START index: 1, mean: 480000000,"));

    // As loud as before: nothing to fade.
    fade().start = 1;
    EXPECT_EQ(play(4001), 4001);
    // Back to voice.
    handle.frame_stats.ulMusic = 0;
    fade().start = 1;
    EXPECT_EQ(play(30000), 30000);
    EXPECT_TRUE(phone.logged("no fade-out"));
}

TEST_F(MusicFade, VoiceEndsItAtOnceAndTheNextOneHasFullSteps)
{
    init(0x0203);
    const auto start = [this](uint8_t music) {
        handle.frame_stats.ulMusic = music;
        fade().start = 1;
    };
    start(1);
    // The history is still all zero, so the fade starts at the lowest gain, 0.1761.
    EXPECT_EQ(play(10000), 1761);
    start(0);
    EXPECT_EQ(play(10000), 10000);
    start(1);
    // The powers of 1761, 10000 and an empty slot give a ratio of about 0.59, hence 0.6021. Had
    // the frame count of the broken-off fade been kept, 6021 would come only once.
    EXPECT_THAT(play(10000, 4), ElementsAre(6021, 6021, 6989, 6989));
}

TEST_F(MusicFade, StaysOffWhereItCantWork)
{
    handle.frame_stats.ulMusic = 1;
    fade().start = 1;
    init(0x0200);  // no history
    EXPECT_EQ(play(4001), 4001);
    EXPECT_EQ(fade().power_history, nullptr);

    init(0x0003);  // no frames for a step: it never climbs
    handle.algo_config.rate = 16000;
    EXPECT_EQ(play(4001), 4001);
    // At another rate the frame isn't even recorded, and the request to start stays pending.
    EXPECT_EQ(fade().write_index, 0u);
    handle.algo_config.rate = 48000;
    EXPECT_EQ(play(0), 0);  // silence starts no fade
    EXPECT_EQ(fade().coef_index, 9u);
    fade().start = 1;
    // The history holds only silence, so the gain starts at 0.1761, and with 0 frames per step it
    // stays there.
    EXPECT_THAT(play(10000, 12), testing::Each(1761));
}

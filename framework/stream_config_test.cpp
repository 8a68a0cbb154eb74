/*
 * Drives set_config through the uplink and downlink function tables on a simulated phone, and
 * checks return codes, the handle's state and rate, log lines and DSP messages. The fixture writes
 * settings and creates one handle per direction; a test then configures them in an order that
 * matters, as the algorithm rate and the DSP placement carry over from one call to the next. The
 * last test needs no handle and converts formats directly.
 */
#include <cerrno>
#include <cstring>
#include <future>

#include "framework/test_call.h"

namespace {

class StreamConfig : public TestCall {
protected:
    StreamConfig()
    {
        NvValues misc = misc_values({kDeviceHandset, kDeviceHandsfree});
        // Offers both rates, so that stream rate and package decide between them.
        misc[2] = kAlgoRate16k | kAlgoRate48k;
        write_sets({{0, misc}, {1, {}}, {4, {}}, {19, {}}, {22, {}}});
        phone.write("/chip_prod/etc/audio/voip/voip_pkg_list.xml",
                    R"(<L><BLOCK_LIST NUM="1"><PKG NAME="slow"/></BLOCK_LIST></L>)");
        EXPECT_EQ(tx.create(&uplink), 0);
        EXPECT_EQ(rx.create(&downlink), 0);
    }

    // One reference channel by default, because an uplink with none is refused.
    int32_t configure_uplink(uint32_t rate, int16_t references = 1)
    {
        const voip_stream_format_t format = format_of(rate, references);
        return tx.set_config(uplink, &format, 0, kDeviceHandsfree);
    }

    // An out_rate of 0 asks for the input's rate.
    int32_t configure_downlink(uint32_t rate, uint32_t out_rate = 0)
    {
        voip_stream_format_t format = format_of(rate);
        format.out_sample_rate = out_rate;
        return rx.set_config(downlink, &format, 0, kDeviceHandsfree);
    }
};

TEST_F(StreamConfig, TheDspIsToldWhatItProcesses)
{
    // Entry 1 is for 48000 Hz: the downlink at 16000 stays here, while the uplink at 48000 goes to
    // the DSP and so returns an error.
    g_algo_place_by_rate[1] = 1;
    EXPECT_EQ(configure_downlink(16000), 0);
    EXPECT_EQ(configure_uplink(48000), -EOPNOTSUPP);
    g_algo_place_by_rate[0] = 1;
    // Placement and records start afresh, so that exactly the next two calls show up below.
    g_voip_algo_type = 0;
    phone::clear_records();
    EXPECT_EQ(configure_uplink(48000), -EOPNOTSUPP);
    EXPECT_EQ(configure_downlink(16000, 48000), -EOPNOTSUPP);  // it may change the rate
    EXPECT_EQ(at(uplink)->state, kStateCreated);

    const auto messages = phone::dsp_messages();
    ASSERT_EQ(messages.size(), 2u);
    const uint32_t expected[2] = {0x00000001, 0x00010001};
    // The second message carries both halves, as the uplink's is kept while the downlink's is
    // added. The words are copied from offset 16 because a byte buffer promises no alignment for
    // them.
    for (int i = 0; i < 2; ++i) {
        uint32_t placement[2];
        std::memcpy(placement, messages[i].data() + 16, sizeof placement);
        EXPECT_EQ(placement[0], 3u);
        EXPECT_EQ(placement[1], expected[i]);
    }
}

TEST_F(StreamConfig, TheAlgorithmRateRisesWithTheStream)
{
    EXPECT_EQ(configure_uplink(16000), 0);
    EXPECT_EQ(at(uplink)->algo_config.rate, 16000u);
    EXPECT_EQ(configure_uplink(48000), 0);
    EXPECT_EQ(at(uplink)->algo_config.rate, 48000u);
    // A lower stream rate doesn't bring the algorithm down again; the blocked package below does.
    EXPECT_EQ(configure_uplink(16000), 0);
    EXPECT_EQ(at(uplink)->algo_config.rate, 48000u);
    tx.setParameter(uplink, "VOIP_PKGNAME=slow");
    EXPECT_EQ(configure_uplink(48000), 0);
    EXPECT_EQ(at(uplink)->algo_config.rate, 16000u);
    tx.setParameter(uplink, "VOIP_PKGNAME=");

    EXPECT_EQ(configure_downlink(16000), 0);
    // The downlink keeps the rate that it settled on first.
    EXPECT_EQ(configure_downlink(48000), 0);
    EXPECT_EQ(at(downlink)->algo_config.rate, 16000u);
}

TEST_F(StreamConfig, RefusesWhatItCantProcess)
{
    const voip_stream_format_t format = format_of(16000);
    EXPECT_EQ(tx.set_config(nullptr, &format, 0, 1), -EINVAL);
    EXPECT_EQ(tx.set_config(uplink, nullptr, 0, 1), -EINVAL);
    EXPECT_EQ(configure_uplink(16000, 0), -EINVAL);
    EXPECT_EQ(configure_uplink(16000, -1), -EINVAL);
    // Type 2 is the echo reference: both 0 and -1 channels end as an unconfigured stream.
    EXPECT_TRUE(phone.logged("invalid pcm config[2]"));
    for (const auto& [rate, line] : {std::pair{22050u, "rate 22050 is no"}, {44100u, "rate 441000 is not supported"}}) {
        // Checked at the start of each round, so the 22050 round is shown not to log the line for
        // 44100.
        EXPECT_FALSE(phone.logged("rate 441000"));
        EXPECT_EQ(configure_uplink(rate), -EOPNOTSUPP);
        EXPECT_EQ(configure_downlink(rate), -EOPNOTSUPP);
        EXPECT_TRUE(phone.logged(line));
    }
    // 0 is a multiple of 1000 and passes the precheck, hence the different error code.
    EXPECT_EQ(configure_downlink(0), -EINVAL);
    EXPECT_EQ(configure_downlink(48000, 16000), -EOPNOTSUPP);
    EXPECT_TRUE(phone.logged("[DL] output rate 16000 is not the input's, 48000"));
    // The refused call had already chosen a rate; the 0 shows that it was put back.
    EXPECT_EQ(at(downlink)->algo_config.rate, 0u) << "the next configuration chooses";
    // A second create raises the uplink's use count to 2, and the precheck then refuses.
    EXPECT_EQ(tx.create(&uplink), 0);
    EXPECT_EQ(configure_uplink(16000), -EOPNOTSUPP);
    EXPECT_EQ(at(uplink)->state, kStateCreated);
}

TEST_F(StreamConfig, WaitsForWhoeverHoldsTheLock)
{
    voip_lock();
    // launch::async forces a thread of its own; a deferred call would start in get() and never
    // wait for the lock.
    auto answer = std::async(std::launch::async, [this] { return configure_uplink(16000); });
    EXPECT_EQ(answer.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    EXPECT_EQ(at(uplink)->state, kStateCreated);
    // Has to come before get(), which would otherwise block for good.
    voip_unlock();
    EXPECT_EQ(answer.get(), 0);
}

// Covers each kind of mask and format: index and position masks, a kind that is neither and gives
// no channels, position bits that don't count, and an unknown format that falls back to 32 bits.
TEST(AudioConfig, BecomesPcm)
{
    const struct {
        audio_config_t audio;
        pcm_config_t pcm;
    } cases[] = {
        {{48000, 0x8000000F, 1}, {4, 48000, kPcm16}},     {{16000, 0x00000003, 3}, {2, 16000, kPcm32}},
        {{16000, 0x40000001, 4}, {0, 16000, kPcm24In32}}, {{16000, 0x0F000001, 0x0D000000}, {1, 16000, kPcm16}},
        {{16000, 0x80000001, 99}, {1, 16000, kPcm32}},
    };
    for (const auto& c : cases) {
        pcm_config_t pcm = {};
        audio_config2pcm_config(&pcm, &c.audio);
        EXPECT_EQ(pcm.channels, c.pcm.channels) << std::hex << c.audio.channel_mask;
        EXPECT_EQ(pcm.rate, c.pcm.rate);
        EXPECT_EQ(pcm.format, c.pcm.format) << std::hex << c.audio.format;
    }
}

}  // namespace

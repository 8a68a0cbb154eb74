// Whole calls through the module operations, with the algorithms that the phone gets.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "framework/stream.h"
#include "platform/host/monitor_hooks.h"
#include "platform/host/test_phone.h"
#include "talkwell/module.h"

namespace {

constexpr size_t kFrames = 320;  // 20 ms at 16000 Hz

// Sets for handset (fixed-point chain) and hands-free (float chain) in which every module is off.
std::string example_sets()
{
    const std::string zeros(216, ',');
    return "<VOIP><NV_LENGTH VALUE=\"512\"/>"
           "<NV ID=\"0\" PARAM_VALUE=\"[0,0,1,0, 0,0,0,0, 0,0,0,0, 0,0,2,0, 1,0,2,0]\"/>"
           "<NV ID=\"1\" PARAM_VALUE=\"[" +
           zeros +
           "2,,,,,,,,,, 0x1100,, 0xE800,3]\"/>"
           "<NV ID=\"4\" PARAM_VALUE=\"[0,0,0,0, 0x102,0x101,0x100,0, 0x3E80,0,0x3E80,0, 0x200,0x200,0,0, 0,0,0x164,0,"
           " 0x3210,0x7654,0x3210,0x7654, 0xA,0,0x3210,0x7654]\"/></VOIP>";
}

struct Noise {
    std::mt19937 random{1};
    int16_t operator()() { return static_cast<int16_t>(static_cast<int>(random() % 16001) - 8000); }
};

// Two tones that swell, the same in all channels. The float chain drops whatever lies at half the rate, and a sudden
// start would have something there.
struct Tones {
    size_t channels = 1;
    size_t calls = 0;
    int16_t operator()()
    {
        const double seconds = static_cast<double>(calls++ / channels) / 16000;
        const auto tone = [&](double hz) { return std::sin(2 * std::numbers::pi * hz * seconds); };
        return static_cast<int16_t>(std::min(1.0, 2 * seconds) * (9000 * tone(440) + 5000 * tone(3100)));
    }
};

class Call : public testing::Test {
protected:
    Call()
    {
        phone_.add_dsp();
        phone_.write("/proc/device-tree/audio_hw_config/audio_capability/voip_ap_algo_enable", "true");
        phone_.write("/chip_prod/etc/audio/voip/voip_default.xml", example_sets());
        format_.sample_rate = format_.ref_sample_rate = format_.out_sample_rate = 16000;
        format_.ref_channels = 1;
        g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 0;
    }

    ~Call() override
    {
        tx_.release(uplink_);
        rx_.release(downlink_);
        g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 1;
    }

    void start(uint32_t device)
    {
        ASSERT_EQ(tx_.create(&uplink_), 0);
        ASSERT_EQ(rx_.create(&downlink_), 0);
        ASSERT_EQ(tx_.set_config(uplink_, &format_, 0, device), 0);
        ASSERT_EQ(rx_.set_config(downlink_, &format_, 0, device), 0);
    }

    struct Sound {
        std::vector<int16_t> in, out;  // the first microphone or the far end; and every channel of what came of it
    };

    template <typename Source>
    Sound talk(int buffers, Source next_sample) const
    {
        Sound sound;
        std::vector<int16_t> mics(kFrames * 4), reference(kFrames), out(kFrames * 4);
        void* in_streams[] = {mics.data(), reference.data()};
        void* out_streams[] = {out.data()};
        for (int i = 0; i < buffers; ++i) {
            std::generate(mics.begin(), mics.end(), next_sample);
            EXPECT_EQ(tx_.process(uplink_, &format_, in_streams, out_streams), 0);
            for (size_t frame = 0; frame < kFrames; ++frame) {
                sound.in.push_back(mics[frame * 4]);
            }
            sound.out.insert(sound.out.end(), out.begin(), out.end());
        }
        return sound;
    }

    template <typename Source>
    Sound listen(int buffers, Source next_sample) const
    {
        Sound sound;
        std::vector<int16_t> in(kFrames), out(kFrames);
        void* in_streams[] = {in.data()};
        void* out_streams[] = {out.data()};
        for (int i = 0; i < buffers; ++i) {
            std::generate(in.begin(), in.end(), next_sample);
            EXPECT_EQ(rx_.process(downlink_, &format_, in_streams, out_streams), 0);
            sound.in.insert(sound.in.end(), in.begin(), in.end());
            sound.out.insert(sound.out.end(), out.begin(), out.end());
        }
        return sound;
    }

    // The largest difference between what went in and what came out `delay` samples later, in any channel.
    static int difference(const Sound& sound, size_t delay)
    {
        const size_t channels = sound.out.size() / sound.in.size();
        int largest = 0;
        for (size_t i = delay; i < sound.in.size(); ++i) {
            for (size_t channel = 0; channel < channels; ++channel) {
                largest = std::max(largest, std::abs(sound.out[i * channels + channel] - sound.in[i - delay]));
            }
        }
        return largest;
    }

    phone::TestPhone phone_;
    voip_stream_format_t format_ = {};
    const voip_module_ops_t& tx_ = *module_voip_tx.ops;
    const voip_module_ops_t& rx_ = *module_voip_rx.ops;
    void* uplink_ = nullptr;
    void* downlink_ = nullptr;
};

TEST_F(Call, ComesThroughUnchangedWithEveryModuleOff)
{
    start(kDeviceHandset);
    EXPECT_EQ(difference(talk(50, Noise{}), 0), 0);
    char* const rate = tx_.getParameter(uplink_, "VOIP_ALGO_RATE");
    EXPECT_STREQ(rate, "16000");
    std::free(rate);

    // The float chain works on overlapping windows and needs 320 samples for it.
    EXPECT_EQ(tx_.set_device(uplink_, 0, kDeviceHandsfree), 0);
    const Sound sound = talk(50, Tones{4});
    EXPECT_LE(difference(sound, 320), 1);
}

TEST_F(Call, IsLeftToTheDspAsShipped)
{
    EXPECT_EQ(module_voip_tx.code, 0x00010002u) << "by which the host knows the direction";
    EXPECT_EQ(module_voip_rx.code, 0x00010003u);
    EXPECT_EQ(module_voip_tx.version[0] + module_voip_tx.version[1], 2.0f);
    g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 1;
    phone::clear_records();
    ASSERT_EQ(tx_.create(&uplink_), 0);
    EXPECT_EQ(tx_.set_config(uplink_, &format_, 0, kDeviceHandset), -EOPNOTSUPP);

    // Which devices the library serves; then who processes the uplink.
    const std::vector<uint32_t> expected[] = {{0xDD92, 2, 7, 200, 2, 0, 2, 1, 2}, {0xDD92, 2, 7, 200, 3}};
    const auto messages = phone::dsp_messages();
    ASSERT_EQ(messages.size(), 2u);
    for (size_t i = 0; i < 2; ++i) {
        std::vector<uint32_t> words(messages[i].size() / 4);
        std::memcpy(words.data(), messages[i].data(), messages[i].size());
        words.resize(expected[i].size());
        EXPECT_EQ(words, expected[i]);
    }
}

// The monitor's library is closed with the uplink. What it had installed must be gone by then.
TEST_F(Call, TellsTheMonitorAndOutlivesIt)
{
    phone::reset_monitor();
    phone_.add_monitor();
    start(kDeviceHandsfree);
    talk(1, Noise{});
    listen(1, Noise{});
    const std::pair<const char*, int> expected[] = {
        {"micstem init", 1},          {"tx micin init", 1},       {"tx codecin init", 1},
        {"rx codecout init", 1},      {"rx spkout init", 1},      {"tx codecin set_param", 1},
        {"rx codecout set_param", 1}, {"rx spkout set_param", 1}, {"quality set device", 2},
        {"tx micin set_param", 1},    {"quality tx frame", 2},    {"echo report", 2},
        {"quality 3a feature", 2},    {"tx micin process", 2},    {"micstem frame count", 2},
        {"tx codecin process", 2},    {"bigdata time count", 1},  {"rx codecout process", 2},
        {"quality device used", 2},   {"quality rx frame", 2},    {"rx spkout process", 2},
        {"quality complexity", 4},
    };
    for (const auto& [call, count] : expected) {
        EXPECT_EQ(phone::monitor_count(call), count) << call;
    }
    std::vector<int64_t> complexity;
    for (const phone::MonitorCall& call : phone::monitor_calls()) {
        if (call.name.ends_with(" process")) {
            EXPECT_EQ(call.arguments, std::vector<int64_t>{160}) << call.name << ": samples per channel of 10 ms";
        }
        if (call.name == "quality complexity") {
            complexity.push_back(call.arguments[0]);
        }
    }
    EXPECT_EQ(complexity, (std::vector<int64_t>{3, 3, 2, 2})) << "two frames up, two down";
    using Commands = std::vector<std::vector<int64_t>>;
    const auto commands = [] {
        Commands all;
        for (const phone::MonitorCall& call : phone::monitor_calls()) {
            if (call.name == "qcom_mvm_cmd_proc") {
                all.push_back(call.arguments);
            }
        }
        return all;
    };
    EXPECT_EQ(commands(), (Commands{{0, 0}, {1, 0}})) << "both directions start";

    tx_.release(uplink_);
    EXPECT_EQ(commands().back(), (std::vector<int64_t>{0, 1})) << "the uplink stops";
    uplink_ = nullptr;
    listen(1, Noise{});
    EXPECT_EQ(phone::monitor_count("rx spkout process"), 2);
}

// The host drives the directions from two threads and changes routes and settings from a third.
TEST_F(Call, BothDirectionsRunAtOnce)
{
    start(kDeviceHandset);
    std::atomic<bool> running = true;
    std::thread settings([&] {
        for (int i = 0; running; ++i) {
            const uint32_t device = i % 2 == 0 ? kDeviceHandsfree : kDeviceHandset;
            tx_.set_device(uplink_, 0, device);
            rx_.set_device(downlink_, 0, device);
            tx_.setParameter(uplink_, i % 3 == 0 ? "VOIP_VOIPALGOBYPASS_STATUS=open" : "VOIP_MD_MODE=LOW");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));  // the lock is not a fair one
        }
    });
    std::thread far_end([&] { listen(100, Noise{}); });
    talk(100, Noise{});
    far_end.join();
    running = false;
    settings.join();
    tx_.setParameter(uplink_, "VOIP_VOIPALGOBYPASS_STATUS=close");
    tx_.setParameter(uplink_, "VOIP_MD_MODE=ORIGINAL");

    for (const uint32_t device : {kDeviceHandsfree, kDeviceHandset}) {
        EXPECT_EQ(tx_.set_device(uplink_, 0, device), 0);
        EXPECT_EQ(rx_.set_device(downlink_, 0, device), 0);
    }
    EXPECT_EQ(difference(talk(5, Noise{}), 0), 0);
    EXPECT_EQ(difference(listen(5, Noise{}), 0), 0);
}

}  // namespace

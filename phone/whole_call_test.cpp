// Whole calls through the module operations, with the example phone's own sets.
#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "algo/chain_fixed/test_chain.h"
#include "algo/common/test_tools.h"
#include "phone/test_phone_call.h"
#include "phone/test_scene.h"

namespace {

using example_phone::Call, example_phone::Device, example_phone::kDevices, example_phone::Scene;
using signals::Signal;

struct Expected {
    const Device& device;
    int rate;
    double least_echo_reduction_db, least_noise_reduction_db;
    // Of both directions, the same on every processor. It changes with the sound, and so
    // with every tuning: when that is meant, take the new one.
    uint32_t checksum;
};

// Echo counts with the noise that lies in it, and the reducers have had five seconds to learn.
const Expected kCalls[] = {
    {kDevices[0], 16000, 40, 25, 2585379105}, {kDevices[0], 48000, 40, 25, 897225349},
    {kDevices[1], 16000, 18, 6, 1251860606},  {kDevices[1], 48000, 20, 5, 1634612228},
    {kDevices[2], 16000, 40, 10, 3987084667}, {kDevices[2], 48000, 33, 4, 1490160293},
    {kDevices[3], 16000, 38, 18, 1306835773}, {kDevices[3], 48000, 27, 7, 3833495494},
};

void PrintTo(const Expected& call, std::ostream* out)
{
    *out << call.device.name << "_" << call.rate;
}

class PhoneCall : public testing::TestWithParam<Expected> {};

TEST_P(PhoneCall, SendsTheTalkerWithoutEchoAndNoise)
{
    forget_earlier_calls();
    const Expected& expected = GetParam();
    const Scene scene(expected.device, expected.rate);
    Call call;
    ASSERT_TRUE(call.dial(expected.device.code, static_cast<uint32_t>(expected.rate)));
    const Signal played = call.receive(scene.far_end);
    const Signal sent = call.send(scene.microphones, {scene.far_end});

    EXPECT_GT(scene.reduction_db(sent, Scene::kEcho), expected.least_echo_reduction_db);
    EXPECT_GT(scene.reduction_db(sent, Scene::kNoise), expected.least_noise_reduction_db);
    EXPECT_NEAR(scene.level_db(sent, Scene::kTalker), -25, 5);
    EXPECT_NEAR(scene.level_db(played, Scene::kEcho), -24, 5);
    Crc32 checksum;
    for (const float sample : signals::followed_by(played, sent)) {
        checksum.add(sample);
    }
    EXPECT_EQ(checksum.value(), expected.checksum);
}

INSTANTIATE_TEST_SUITE_P(EveryDevice, PhoneCall, testing::ValuesIn(kCalls));

// Or whoever reads the log looks for a fault that isn't there.
TEST(NormalCall, LogsNoErrorOnAnyDevice)
{
    for (const int rate : {16000, 48000}) {
        const Signal talker = signals::speech(rate, 0.1, 1, -26);
        for (const Device& first : kDevices) {
            SCOPED_TRACE(first.name + (" at " + std::to_string(rate)));
            Call call;
            call.files.add_monitor();
            call.files.write("/proc/device-tree/audio_hw_config/product_name", "default");
            std::filesystem::create_directories(call.files.path("/data/vendor/log/audio_logs/audio_hook"));
            ASSERT_TRUE(call.dial(first.code, static_cast<uint32_t>(rate)));
            for (const Device& next : kDevices) {
                for (const Device& device : {next, first}) {
                    ASSERT_TRUE(call.route_to(device.code));
                    call.receive(talker);
                    call.send({talker, talker}, {talker});
                }
            }
            call.hang_up();
            for (const phone::LogLine& line : call.files.log()) {
                EXPECT_LT(line.level, kPhoneLogError) << line.text;
            }
        }
    }
}

// A tone is steady like noise. The first ring counts: whoever calls waits for it.
TEST(RingTone, ReachesTheEar)
{
    constexpr int kRate = 16000;
    constexpr double kPeriod = 5;  // seconds, one of them ringing
    constexpr double kRingDb = -15;
    const Signal ring =
        signals::followed_by(signals::tone(kRate, 1, 425, kRingDb), signals::silence(kRate, kPeriod - 1));
    const Signal line = signals::followed_by(signals::followed_by(ring, ring), ring);
    const Signal far_end = signals::mix(line, signals::noise(kRate, 3 * kPeriod, 1, -74));
    for (const Device& device : kDevices) {
        SCOPED_TRACE(device.name);
        Call call;
        ASSERT_TRUE(call.dial(device.code, kRate));
        const Signal played = call.receive(far_end);
        for (double start = 0; start < 3 * kPeriod; start += kPeriod) {
            EXPECT_GT(signals::level_db(played, kRate, start + 0.2, start + 0.9), kRingDb - 12) << start << " s";
        }
    }
}

constexpr int kLongCallRate = 16000;
constexpr int kRoundsInAMinute = 4;  // each the scene and three seconds of trouble

// What a long call brings between its ordinary stretches.
void play_trouble(Call& call, const Device& device, int round)
{
    const auto both_ways = [&call](const Signal& first, const Signal& second, const Signal& far_end) {
        call.receive(far_end);
        call.send({first, second}, {far_end});
    };
    const auto seed = static_cast<uint32_t>(3 * round);
    const Signal talker = signals::speech(kLongCallRate, 0.5, seed, -26);
    const Signal silence = signals::silence(kLongCallRate, 2);
    const auto blast = [&](uint32_t more) { return signals::noise(kLongCallRate, 1, seed + more, 6); };

    // A change begins the call anew: most rounds have none, so that states grow old.
    if (round % 60 == 0) {
        ASSERT_TRUE(call.route_to(kDevices[(&device - kDevices + 1 + round / 60 % 3) % 4].code));
        both_ways(talker, talker, talker);
        ASSERT_TRUE(call.route_to(device.code));
        for (const char* scene : {"VOIP_APPSCENE=measurement", "VOIP_APPSCENE=voice_call"}) {
            call.tx.setParameter(call.uplink, scene);
            both_ways(talker, talker, talker);
        }
    }
    both_ways(blast(0), blast(1), blast(2));
    both_ways(silence, silence, silence);
}

class LongCall : public testing::TestWithParam<int> {};

// Two minutes; TALKWELL_CALL_MINUTES=60 makes it an hour.
TEST_P(LongCall, EndsAsWellAsItBegan)
{
    const Device& device = kDevices[GetParam()];
    const char* const wanted = std::getenv("TALKWELL_CALL_MINUTES");
    const int minutes = wanted != nullptr ? std::atoi(wanted) : 2;
    const Scene scene(device, kLongCallRate);
    Call call;
    ASSERT_TRUE(call.dial(device.code, kLongCallRate));
    phone::set_log_hook(nullptr);  // it keeps every line

    constexpr Scene::Span kSpans[] = {Scene::kEcho, Scene::kNoise, Scene::kTalker};
    std::vector<std::array<double, std::size(kSpans)>> mean_levels_db(minutes);
    for (int round = 0; round < minutes * kRoundsInAMinute; ++round) {
        call.receive(scene.far_end);
        const Signal sent = call.send(scene.microphones, {scene.far_end});
        for (size_t span = 0; span < std::size(kSpans); ++span) {
            mean_levels_db[round / kRoundsInAMinute][span] += scene.level_db(sent, kSpans[span]) / kRoundsInAMinute;
        }
        ASSERT_NO_FATAL_FAILURE(play_trouble(call, device, round));
    }
    // The first minute has the learning in it: echo and noise may well end lower.
    const auto [first_echo, first_noise, first_talker] = mean_levels_db.front();
    const auto [echo, noise, talker] = mean_levels_db.back();
    EXPECT_LT(echo, first_echo + 3);
    EXPECT_LT(noise, first_noise + 3);
    EXPECT_NEAR(talker, first_talker, 3);
    if (wanted != nullptr) {
        std::printf("echo %+.1f dB, noise %+.1f dB, talker %+.1f dB\n", echo - first_echo, noise - first_noise,
                    talker - first_talker);
    }
}

INSTANTIATE_TEST_SUITE_P(EveryDevice, LongCall, testing::Range(0, 4),
                         [](const auto& test) { return kDevices[test.param].name; });

}  // namespace

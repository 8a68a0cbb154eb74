// What engineers find on the phone after a call with all debug switches on.
#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <numeric>

#include "framework/fake_algorithms/fake_algorithms.h"
#include "framework/test_call.h"

namespace {

// Runs a short two-way call with the debug outputs switched on and compares the files it leaves
// with samples computed from the input. The uplink processes five buffers and the downlink one,
// then each gets one more call with a failing algorithm result. After both have hung up, the
// recordings are gathered by name and compared.
constexpr const char* kRecordings = "/data/vendor/log/audio_logs/audio_hook/voip";
constexpr const char* kTunerFile = "/data/vendor/log/audio_logs/log_tuner_info";
constexpr const char* kTimingFile = "/chip_prod/etc/audio/voip/log/process_time.txt";
// At 16000 Hz a host buffer of 320 samples lasts 20 ms and holds two algorithm frames of 160
// samples, 10 ms each.
constexpr size_t kFrames = 320, kFrame = 160;
constexpr int kEarlyBuffers = 5;

using Samples = std::vector<int16_t>;

}  // namespace

TEST_F(TestCall, LeavesItsRecordings)
{
    fake = {};
    std::filesystem::create_directories(phone.path(kRecordings));
    phone.write(kTimingFile, "");
    // Must be set before create, which copies the property into the handle's debug_mask.
    phone.set_property("voip.algo.debug", "0xC03FF");
    NvValues misc = misc_values({kDeviceHandsfree});
    misc[6] = 1000;  // ms between two reports of the levels
    write_sets({{0, misc}, {4, {}}});
    const voip_stream_format_t format = format_of(16000);
    ASSERT_EQ(tx.create(&uplink), 0);
    ASSERT_EQ(tx.set_config(uplink, &format, 0, kDeviceHandsfree), 0);
    // 1000 ms between reports, divided by 10 ms per frame, gives 100 frames.
    EXPECT_EQ(at(uplink)->rms.frames_per_report[kUplink], 100u);
    // Each stream has samples of its own, and the algorithms change them.
    Samples microphones(4 * kFrames), reference(kFrames), sent(4 * kFrames), far_end(kFrames), played(kFrames);
    // The value ranges don't overlap (1 to 1280, 10000 to 10319, 20000 to 20319), so a recording
    // taken from the wrong stream can't match.
    std::iota(microphones.begin(), microphones.end(), int16_t{1});
    std::iota(reference.begin(), reference.end(), int16_t{10000});
    std::iota(far_end.begin(), far_end.end(), int16_t{20000});
    void* const in[] = {microphones.data(), reference.data()};
    void* streams[] = {in[0], in[1], sent.data(), far_end.data(), played.data()};
    for (int i = 0; i < kEarlyBuffers; ++i) {
        ASSERT_EQ(tx.process(uplink, &format, streams, streams + 2), 0);
    }
    // The other direction begins within the same second: their recordings have the same names.
    ASSERT_EQ(rx.create(&downlink), 0);
    ASSERT_EQ(rx.set_config(downlink, &format, 0, kDeviceHandsfree), 0);
    ASSERT_EQ(rx.process(downlink, &format, streams + 3, streams + 4), 0);
    EXPECT_THAT(phone.read(kTunerFile), testing::StrEq("version: fake, release time: now, nvid: 4, ul/dl err: 0/0.\n"));

    // Levels are counted in algorithm frames, 5 * 2 = 10, while the statistics below count host
    // samples, 5 * 320 = 1600.
    EXPECT_EQ(at(uplink)->rms.frame_count[kUplink], 2u * kEarlyBuffers);
    EXPECT_EQ(at(downlink)->rms.frame_count[kDownlink], 2u);
    EXPECT_EQ(at(uplink)->statis.total_frames[kUplink], kFrames * kEarlyBuffers);

    fake.apply_result = -110;
    // With the masks cleared, the two failing calls leave the recordings as they are, so the
    // comparison below still expects five uplink buffers and one downlink buffer.
    at(uplink)->dump.dump_mask = at(downlink)->dump.dump_mask = 0;
    ASSERT_EQ(tx.process(uplink, &format, streams, streams + 2), 0);
    EXPECT_THAT(phone.read(kTunerFile), testing::HasSubstr("ul/dl err: -110/0."));
    ASSERT_EQ(rx.process(downlink, &format, streams + 3, streams + 4), 0);
    EXPECT_THAT(phone.read(kTunerFile), testing::HasSubstr("ul/dl err: 0/-110."));
    hang_up(uplink, kUplink);
    hang_up(downlink, kDownlink);

    // The algorithms get and give frames of planes.
    Samples planes, first_everywhere;
    for (size_t i = 0; i < 2 * kFrames; ++i) {
        // Two of the four microphones go in, 160 samples of one and then 160 of the other. For i =
        // 500 the frame is 1, the position 20 and the channel 1, which picks microphones[4 * 180 +
        // 1].
        planes.push_back(microphones[4 * (i / (2 * kFrame) * kFrame + i % kFrame) + i / kFrame % 2]);
    }
    Samples first;
    for (size_t i = 0; i < kFrames; ++i) {
        first.push_back(microphones[4 * i]);
        // The uplink's result is the first microphone, and the host gets it on all four channels:
        // sample 1 is 5, so the host's recording holds 5, 5, 5, 5.
        first_everywhere.insert(first_everywhere.end(), 4, microphones[4 * i]);
    }
    const std::map<std::string, Samples> expected = {
        {"0_voip_nca_ui_16000.4ch.16bit.pcm", microphones},
        {"1_voip_nca_uo_16000.4ch.16bit.pcm", first_everywhere},
        {"2_voip_nca_ur_16000.1ch.16bit.pcm", reference},
        {"3_voip_nca_di_16000.1ch.16bit.pcm", far_end},
        {"4_voip_nca_do_16000.1ch.16bit.pcm", far_end},
        {"5_voip_cta_ui_0x2.bin", planes},
        {"6_voip_cta_uo_0x2.bin", first},
        {"7_voip_cta_ur_0x2.bin", reference},
        {"8_voip_cta_di_0x2.bin", far_end},
        {"9_voip_cta_do_0x2.bin", far_end},
    };
    std::map<std::string, Samples> found;
    for (const auto& entry : std::filesystem::directory_iterator(phone.path(kRecordings))) {
        const std::string name = entry.path().filename();
        std::string bytes = phone.read(std::string(kRecordings) + "/" + name);
        if (name.ends_with(".bin")) {
            // The first 20 bytes of a .bin file are not samples.
            bytes.erase(0, 20);
        }
        Samples samples(bytes.size() / 2);
        std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
        // Both handles open the files of the algorithm side; those of the other direction stay empty.
        Samples& all = found[name.substr(name.find('_') + 1)];
        all.insert(all.end(), samples.begin(), samples.end());
    }
    for (const auto& [name, samples] : expected) {
        // Among these names only the uplink's contain a 'u'. The same buffer was sent five times,
        // so its samples are expected five times in a row.
        const size_t buffers = name.find('u') != std::string::npos ? kEarlyBuffers : 1;
        Samples all;
        for (size_t i = 0; i < buffers; ++i) {
            all.insert(all.end(), samples.begin(), samples.end());
        }
        EXPECT_TRUE(found[name] == all) << name;
    }
    // Looking up a missing name above added an empty entry and failed there; an equal size here
    // therefore shows that no unexpected recording exists.
    EXPECT_EQ(found.size(), expected.size());
    EXPECT_THAT(phone.read(kTimingFile),
                testing::MatchesRegex("(\\[UL NORMAL-[0-9]\\] .*\n){10}(\\[DL NORMAL-[01]\\] .*\n){2}"));
    EXPECT_FALSE(phone.exists(kTunerFile));
}

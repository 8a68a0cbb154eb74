// The modules of this folder in calls on the example phone, each with the others off.
#include <gtest/gtest.h>

#include "phone/test_phone_call.h"

namespace {

using example_phone::Call;
using signals::level_db;
using signals::Signal;

constexpr int32_t kLoudspeakerSet = 4;
constexpr int32_t kLoudspeakerSet48k = 22;
constexpr int32_t kSetsBetweenMusicDecisions = 18;

ParamBlob set_with(int32_t rate, int32_t frame_ms, uint16_t uplink, uint16_t downlink = 0, uint8_t mics = 1)
{
    ParamBlob set = example_phone::loudspeaker(rate);
    set.uplinkEnable = uplink;
    set.downlinkEnable[0] = downlink;
    set.frameMs = frame_ms;
    set.uplinkFft = set.downlinkFft = frame_ms == 16 ? 1024 : 512;
    set.micInputs = set.micsUsed = set.aecChannels = mics;
    set.wienerNr.micsUsed = mics;
    set.downlinkWienerNr.gainFloorQ15 = set.wienerNr.gainFloorQ15;  // the phone's own is shallow
    set.dereverb = {6, 10};
    set.music = set.downlinkMusic = AUDIOVQE_MUSICDETECTION_PARAMS_TAB;
    return set;
}

[[nodiscard]] bool dial(Call& call, const ParamBlob& set)
{
    call.replace(set.uplinkRate == 16000 ? kLoudspeakerSet : kLoudspeakerSet48k, set);
    return call.dial(kDeviceHandsfree, static_cast<uint32_t>(set.uplinkRate));
}

TEST(NoiseInACall, FallsInBothDirectionsAndTheTalkerStays)
{
    for (const int32_t rate : {16000, 48000}) {
        // At 48 kHz the noise is taken to be the least power of 20 frames, and a faint hiss at most.
        const double least_reduction_db = rate == 16000 ? 10 : 1;
        const double noise_dbfs = rate == 16000 ? -45 : -72;
        const Signal talker = signals::followed_by(signals::silence(rate, 2), signals::speech(rate, 1, 1, -26));
        const Signal mic0 = signals::mix(talker, signals::noise(rate, 3, 1, noise_dbfs));
        const Signal mic1 = signals::mix(signals::delayed(talker, 2), signals::noise(rate, 3, 2, noise_dbfs));
        for (const auto& [frame_ms, mics] : {std::pair<int32_t, uint8_t>{10, 1}, {10, 2}, {16, 1}, {16, 2}}) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, " << frame_ms << " ms, " << +mics << " microphones");
            Call call;
            ASSERT_TRUE(dial(call, set_with(rate, frame_ms, kUpWienerNr, kDownWienerNr, mics)));
            for (const Signal& out : {call.send({mic0, mic1}), call.receive(mic0)}) {
                EXPECT_LT(level_db(out, rate, 1.5, 2), noise_dbfs - least_reduction_db);
                EXPECT_NEAR(level_db(out, rate, 2, 3), -26, 0.5);
            }
        }
    }
}

// The level where the talker has been silent for 100 ms, in the second half.
double tail_db(const Signal& sound, const Signal& talker)
{
    Signal tail;
    size_t silent = 0;
    for (size_t i = talker.size() / 2; i < talker.size(); ++i) {
        silent = talker[i] == 0 ? silent + 1 : 0;
        if (silent > 1600) {
            tail.push_back(sound[i]);
        }
    }
    return level_db(tail);
}

TEST(ReverberationInACall, FallsThroughTheMultiMicrophoneReducerOnly)
{
    const Signal talker = signals::speech(16000, 8, 3, -26);
    const Signal mic0 = signals::heard_in({1, 0, 0.8, 0}, talker, 16000);
    const Signal mic1 = signals::heard_in({2, 0, 0.8, 0}, talker, 16000);
    const auto send = [&](uint16_t modules, uint8_t mics) {
        ParamBlob set = set_with(16000, 10, modules, 0, mics);
        set.multimicNr.micNum = mics;
        set.multimicNr.gainMapEnable = 1;
        set.multimicNr.gainMapDepthDb = 0;  // all its gains are 1
        Call call;
        EXPECT_TRUE(dial(call, set));
        return call.send({mic0, mic1});
    };
    for (const uint8_t mics : {1, 2}) {
        const Signal wet = send(kUpMultimicNr, mics);
        const Signal dried = send(kUpMultimicNr | kUpDereverb, mics);
        EXPECT_LT(tail_db(dried, talker), tail_db(wet, talker) - 3) << +mics;
        EXPECT_LT(level_db(dried), level_db(wet));
        EXPECT_GT(level_db(dried), level_db(wet) - 3);
    }
    EXPECT_TRUE(send(kUpWienerNr | kUpDereverb, 2) == send(kUpWienerNr, 2));
}

TEST(NetworksInACall, LeaveTheSoundAloneWithTheNeutralWeights)
{
    for (const auto& [rate, frame_ms] : {std::pair{16000, 10}, {16000, 16}, {48000, 16}}) {
        const Signal talker = signals::speech(rate, 0.6, 1, -26);
        Signal sent[2], played[2];
        for (const int on : {0, 1}) {
            Call call;
            ASSERT_TRUE(
                dial(call, set_with(rate, frame_ms, on * (kUpNeuralNr | kUpMusicDetection), on * kDownMusicDetection)));
            sent[on] = call.send({talker});
            played[on] = call.receive(talker);
        }
        EXPECT_GT(level_db(sent[1]), -30);
        for (size_t i = 0; i < sent[0].size(); ++i) {
            ASSERT_NEAR(sent[1][i], sent[0][i], 1);
        }
        EXPECT_EQ(played[1], played[0]);
    }
}

TEST(NetworksInACall, TheMaskReachesTheSound)
{
    std::vector<float> weights = example_phone::neutral_noise_reduction_weights();
    std::ranges::replace(weights, 10.0f, 0.1f);  // -20 dB
    Call call;
    call.write_weights("voip_nnnr.prm", weights);
    ASSERT_TRUE(dial(call, set_with(16000, 10, kUpNeuralNr | kUpDereverb)));
    EXPECT_NEAR(level_db(call.send({signals::noise(16000, 0.6, 1, -26)}), 16000, 0.2, 0.6), -46, 0.5);
}

TEST(NetworksInACall, AShortOrMissingFileCostsOnlyItsNetwork)
{
    const auto sent_with = [](uint16_t network, const std::string& file, size_t floats) {
        Call call;
        call.write_weights(file, std::vector<float>(floats));
        if (floats == 0) {
            std::filesystem::remove(call.files.path(Call::kFolder + file));
        }
        EXPECT_TRUE(dial(call, set_with(16000, 10, network)));
        return call.send({signals::speech(16000, 0.2, 1, -26)});
    };
    for (const auto& [file, network] : {std::pair{"voip_nnnr.prm", kUpNeuralNr}, {"voip_md.prm", kUpMusicDetection}}) {
        for (const size_t floats : {0, 156306}) {
            EXPECT_EQ(sent_with(network, file, floats), sent_with(0, file, floats)) << file;
        }
    }
}

TEST(MusicInACall, BringsInTheSetForMusic)
{
    const Signal hum = signals::tone(48000, 1, 440, -26);
    for (const bool music : {false, true}) {
        Call call;
        call.write_weights("voip_md.prm", example_phone::music_detection_weights(music));
        const ParamBlob for_voice = set_with(48000, 16, kUpMusicDetection, kDownMusicDetection);
        ParamBlob for_music = for_voice;
        for_music.outputGainPercent = 50;
        for (const int decision : {1, 2, 3}) {  // up, down, both
            call.replace(kLoudspeakerSet48k + decision * kSetsBetweenMusicDecisions, for_music);
        }
        ASSERT_TRUE(dial(call, for_voice));

        // Three votes for music in a row decide, half a second apart.
        EXPECT_NEAR(level_db(call.send({hum}), 48000, 0.8, 1), -26, 0.5);
        call.send({hum});
        EXPECT_NEAR(level_db(call.send({hum}), 48000, 0.8, 1), music ? -32 : -26, 0.5);
        EXPECT_EQ(call.up().nvid, kLoudspeakerSet48k + (music ? kSetsBetweenMusicDecisions : 0));
        call.receive(signals::followed_by(hum, hum));
        EXPECT_EQ(call.down().frame_stats.dlMusic, music);
        EXPECT_EQ(call.down().nvid > kLoudspeakerSet48k, music);
    }
}

}  // namespace

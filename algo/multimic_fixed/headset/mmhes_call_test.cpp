// What MMHES does to a headset's sound, in the chain and alone.
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"
#include "algo/common/test_tools.h"
#include "algo/multimic_fixed/headset/test_mmhes.h"

namespace mmhes_test {
namespace {

using namespace signals;

constexpr int kRate = 16000;

struct Call {
    explicit Call(const MmhesTuning& tuning = {}, uint16_t rate_index = kRateIndex16k)
        : chain(params_of(tuning), voice_config(kVoiceHeadset, rate_index))
    {
    }
    static AudioVoiceParams params_of(const MmhesTuning& tuning)
    {
        AudioVoiceParams params = ready_voice_params(kVoiceUpMmhes);
        params.reducer.mmhes = mmhes_pack_params(tuning);
        return params;
    }
    const AudioMmhesState& state() const { return *chain.state->mmhes; }

    TestChain chain;
};

// Noise alone, the talker from 2 to 5 s, and noise again from 5.5 to 7 s.
constexpr double kSeconds = 7;

Signal talker(int rate)
{
    return followed_by(silence(rate, 2), speech(rate, 3, 1, -24));
}

struct Result {
    double less_noise_db;
    double talker_gain_db;
};

Result play(Call& call, const Microphones& noise)
{
    const int rate = call.chain.rate();
    const Signal sent = call.chain.send(with_talker(talker(rate), noise, rate));
    return {level_db(noise[0], rate, 5.5, kSeconds) - level_db(sent, rate, 5.5, kSeconds),
            level_db(sent, rate, 2, 5) - level_db(talker(rate), rate, 2, 5)};
}

// A crowd around the room; each voice reaches the second microphone at another time.
const Microphones& babble()
{
    static const Microphones heard = [] {
        Microphones mics(2);
        for (uint32_t k = 0; k < 24; ++k) {
            const Signal voice = speech(kRate, kSeconds, 20 + k, -52);
            mics[0] = mix(mics[0], delayed(voice, 6));
            mics[1] = mix(mics[1], delayed(voice, k % 13));
        }
        return mics;
    }();
    return heard;
}

TEST(MmhesCall, TakesSteadyNoiseOutAndKeepsTheTalkerAtEveryRate)
{
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        SCOPED_TRACE(rate_index);
        Call call({}, rate_index);
        // White, so that at 32 kHz half of it is the upper band's.
        const Result result = play(call, diffuse_noise(call.chain.rate(), kSeconds, -38, 0));
        EXPECT_GT(result.less_noise_db, 15);
        EXPECT_NEAR(result.talker_gain_db, 0, 3);
    }
}

TEST(MmhesCall, TakesBabbleOutAndKeepsTheTalker)
{
    Call call;
    const Result result = play(call, babble());
    EXPECT_GT(result.less_noise_db, 15);
    EXPECT_NEAR(result.talker_gain_db, 0, 3);
}

// A dead microphone is a reference of nothing, which leaves the estimate from the main one.
TEST(MmhesCall, WorksWithOneMicrophoneWhileTheSecondIsDeadAndWithTwoWhenItIsBack)
{
    Call call;
    const auto less_db = [&](const Microphones& mics) {
        return level_db(mics[0], kRate, 2, kSeconds) - level_db(call.chain.send(mics), kRate, 2, kSeconds);
    };
    const double alive_db = less_db(babble());
    const double dead_db = less_db({babble()[0]});
    const double steady_db = less_db({noise(kRate, kSeconds, 4, -40, 0.7)});
    const Signal voice = mix(speech(kRate, 2, 1, -24), noise(kRate, 2, 4, -40, 0.7));
    EXPECT_NEAR(level_db(call.chain.send({voice})), -24, 3);
    const double back_db = less_db(babble());

    EXPECT_GT(steady_db, 10);
    EXPECT_LT(dead_db, alive_db - 3);
    EXPECT_NEAR(back_db, alive_db, 1.5);
}

TEST(MmhesCall, DoesWithoutTheSecondMicrophoneWhileTheTalkerIsLouderThere)
{
    const Microphones worn = with_talker(speech(kRate, 3, 1, -24), diffuse_noise(kRate, 3, -55), kRate);
    const Microphones reversed = {worn[1], worn[0]};
    Call call;
    call.chain.send(worn);
    EXPECT_EQ(call.state().choice.method, kMmhesDual);

    call.chain.send(reversed);
    EXPECT_EQ(call.state().choice.method, kMmhesSingle);
    EXPECT_NEAR(level_db(call.chain.send(reversed)), level_db(reversed[0]), 1);

    call.chain.send(worn);
    EXPECT_EQ(call.state().choice.method, kMmhesDual);

    // A long pause forgets it too.
    call.chain.send(reversed);
    ASSERT_EQ(call.state().choice.method, kMmhesSingle);
    call.chain.send(diffuse_noise(kRate, 4, -55));
    EXPECT_EQ(call.state().choice.method, kMmhesDual);
}

TEST(MmhesCall, UsesTheMainMicrophoneAloneInAQuietRoomUntilNoiseComes)
{
    const Microphones quiet = diffuse_noise(kRate, 5.5, -80);
    Call call({.quietWait = 0});
    call.chain.send(quiet);
    EXPECT_EQ(call.chain.common().fmpWork.singleMicMode, 1);

    // Not even a talker who is as loud at the second microphone is harmed.
    const Signal voice = mix(speech(kRate, 1, 1, -30), noise(kRate, 1, 4, -80));
    EXPECT_NEAR(level_db(call.chain.send({voice, voice})), level_db(voice), 0.5);

    call.chain.send(diffuse_noise(kRate, 8, -50));
    EXPECT_EQ(call.chain.common().fmpWork.singleMicMode, 0);
}

Signal gusts(int rate, uint32_t seed, double level_dbfs)
{
    Signal rumble = noise(rate, kSeconds, seed, 0, 0.97);
    for (size_t i = 1; i < rumble.size(); ++i) {
        rumble[i] += 0.9f * rumble[i - 1];
    }
    for (size_t i = 0; i < rumble.size(); ++i) {
        rumble[i] *= static_cast<float>(std::max(sine(1.5 * static_cast<double>(i) / rate), 0.0));
    }
    return at_level(rumble, level_dbfs);
}

TEST(MmhesCall, TheWindBranchTakesGustsOutAndSparesTheTalker)
{
    // At the main microphone alone, and at both, where the second has nothing better to give.
    for (const auto& [second_dbfs, more_db] : {std::pair{-60, 12}, {-26, 1}}) {
        SCOPED_TRACE(second_dbfs);
        const Microphones room = diffuse_noise(kRate, kSeconds, -60);
        const Microphones wind = {mix(room[0], gusts(kRate, 5, -28)), mix(room[1], gusts(kRate, 6, second_dbfs))};
        Call without;
        Call with({.windOn = 1});
        const Result result = play(with, wind);
        const Result plain = play(without, wind);
        EXPECT_GT(result.less_noise_db, plain.less_noise_db + more_db);
        EXPECT_NEAR(result.talker_gain_db, 0, 3);
    }
}

TEST(MmhesCall, SurvivesTheExtremesAndThenWorksAsBefore)
{
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        SCOPED_TRACE(rate_index);
        Call call({.gainFloorDb = 24, .thirdSlotOn = 1, .windOn = 1}, rate_index);
        const int rate = call.chain.rate();
        const Signal none = silence(rate, 0.3);
        const Signal clipped = noise(rate, 0.3, 1, 20);
        const Signal square = tone(rate, 0.3, 200, 40);
        const Signal stuck(none.size(), -32768);
        const Microphones extremes[] = {{none, none},     {clipped, clipped}, {square, none}, {none, square},
                                        {square, square}, {stuck, clipped},   {none, clipped}};
        for (const Microphones& mics : extremes) {
            const Signal sent = call.chain.send(mics);
            if (mics[0] == none) {  // a repaired bin may have the comfort noise's level, but not the second's
                EXPECT_LT(level_db(sent, rate, 0.1, 0.3), -60);
            }
        }
        const Result result = play(call, diffuse_noise(rate, kSeconds, -40));
        EXPECT_GT(result.less_noise_db, 10);
        EXPECT_NEAR(result.talker_gain_db, 0, 3);
    }
}

// In gusts at both microphones, and in a quiet room, where the talker begins when the module has noticed
// it. A checksum changes only with the sound: when that is meant, take the new one.
TEST(MmhesSound, GivesTheSameBitsEverywhere)
{
    Crc32 crc;
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const int rate = fixed_frame::geometry(rate_index).rateHz;
        const Microphones room = diffuse_noise(rate, kSeconds, -50);
        const Microphones windy = {mix(room[0], gusts(rate, 5, -28)), mix(room[1], gusts(rate, 6, -26))};
        const Signal late_talker = followed_by(silence(rate, 5.5), speech(rate, 1.5, 1, -24));
        for (const Microphones& mics : {with_talker(talker(rate), windy, rate),
                                        with_talker(late_talker, diffuse_noise(rate, kSeconds, -80), rate)}) {
            Reducer reducer(rate_index);
            ASSERT_EQ(reducer.set(MmhesTuning{.gainFloorDb = 24, .quietWait = 0, .windOn = 1}), kMmhesOk);
            for (const int16_t sample : reducer.run(mics, [&] { ASSERT_EQ(reducer.apply(), kMmhesOk); })) {
                crc.add(int32_t{sample});
            }
        }
    }
    EXPECT_EQ(crc.value(), 763848734u);
}

}  // namespace
}  // namespace mmhes_test

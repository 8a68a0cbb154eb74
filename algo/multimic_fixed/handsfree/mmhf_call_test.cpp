// What the hands-free noise reducer does to sound, in the chain and alone.
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"
#include "algo/common/test_tools.h"
#include "algo/multimic_fixed/handsfree/test_mmhf.h"

namespace {

using namespace mmhf_fixed;
using namespace mmhf_test;
using signals::level_db;

constexpr int kRate = 16000;

// The talker speaks from 3 to 6 s of 7.5.
constexpr double kCallSeconds = 7.5;

// Three seconds of silence first give the reducer time to learn the noise before the voice sets
// in.
Microphones talker(int rate, double level_dbfs = -26)
{
    return near(signals::followed_by(signals::silence(rate, 3), signals::speech(rate, 3, 3, level_dbfs)));
}

// Runs the whole hands-free chain with the reducer's block replaced, so the results include what
// the chain's other modules do.
Signal send(const Microphones& mics, int16_t rate_index, const AudioMmhfParams& params = call_params())
{
    AudioVoiceParams set = ready_voice_params(kVoiceUpMmhf);
    set.reducer.mmhf = params;
    return TestChain(set, voice_config(kVoiceHandsFree, rate_index)).send({mics.main, mics.second});
}

// Negative where the output is quieter. Both signals are measured over the same seconds, which
// works because the reducer adds no delay.
template <typename Out, typename In>
double gain_db(const Out& out, const In& in, int rate, double from_s, double to_s)
{
    return level_db(out, rate, from_s, to_s) - level_db(in, rate, from_s, to_s);
}

TEST(MmhfCall, TakesSteadyNoiseOutAndKeepsTheTalkerAtEveryRate)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const int rate = fixed_frame::geometry(rate_index).rateHz;
        SCOPED_TRACE(rate);
        // At 32 kHz half of white noise lies in the upper band.
        const Microphones noise = steady_noise(rate, kCallSeconds, -42, rate_index == kRateIndex32k ? 0 : 0.7);
        const Microphones voice = talker(rate);
        const Signal sent = send(voice + noise, rate_index);
        // The noise is measured once it has been learnt, and again half a second after the
        // talker's end, where the gain must have come down again.
        EXPECT_LT(gain_db(sent, noise.main, rate, 2, 3), -12);
        EXPECT_LT(gain_db(sent, noise.main, rate, 6.5, kCallSeconds), -12);
        // The noise lies 16 dB below the voice and adds just 0.1 dB to its level, so the 2 dB are
        // left for what the reducer does to the talker.
        EXPECT_NEAR(gain_db(sent, voice.main, rate, 3, 6), 0, 2);
    }
}

TEST(MmhfCall, TakesSomeBabbleOutAndKeepsTheTalker)
{
    const Microphones noise = babble(kRate, kCallSeconds, -42);
    const Microphones voice = talker(kRate);
    const Signal sent = send(voice + noise, kRateIndex16k, plain_params());
    // Asks for far less than with steady noise: babble changes too fast to be learnt between the
    // words.
    EXPECT_LT(gain_db(sent, noise.main, kRate, 6.5, kCallSeconds), -4);
    EXPECT_NEAR(gain_db(sent, voice.main, kRate, 3, 6), 0, 3);
}

// The more it follows, the sooner it learns a noise that has suddenly grown.
TEST(MmhfCall, TheUpperBandFollowsEveryRiseThatItIsAllowed)
{
    constexpr int kWideRate = 32000;
    const auto grown = [](uint32_t seed) {
        // The noise jumps by 20 dB at 2 s. The two seeds make the microphones' noises independent,
        // and the level is taken over the second after the jump.
        return signals::followed_by(signals::noise(kWideRate, 2, seed, -60), signals::noise(kWideRate, 1, seed, -40));
    };
    const auto after = [&](uint8_t rise_db) {
        AudioMmhfParams params = call_params();
        params.highBandVadDb = rise_db;
        return level_db(send({grown(1), grown(2)}, kRateIndex32k, params), kWideRate, 2, 3);
    };
    EXPECT_LT(after(127), after(0));
    // Exactly equal, not just close: a value above 127 must act as 127 does.
    EXPECT_EQ(after(200), after(127));
}

// Too short for the noise estimate: only the coherence can tell it from a hiss of the talker's.
TEST(MmhfCall, TheSecondMicrophoneRevealsABurstOfNoise)
{
    const auto late = [](const Signal& burst) { return signals::followed_by(signals::silence(kRate, 2.5), burst); };
    const Microphones burst = steady_noise(kRate, 0.3, -30, 0);
    const Microphones background = steady_noise(kRate, 3, -60);
    const Signal diffuse = send(background + Microphones{late(burst.main), late(burst.second)}, kRateIndex16k);
    // The main microphone gets the same burst in both runs; only what the second one hears
    // differs. Any gap between the outputs therefore comes from comparing the two.
    const Signal coherent = send(background + near(late(burst.main)), kRateIndex16k);
    EXPECT_NEAR(level_db(coherent, kRate, 2.55, 2.8), -30, 2);
    // The window starts 50 ms into the burst, to leave out its onset, and stops where the burst
    // does.
    EXPECT_LT(gain_db(diffuse, coherent, kRate, 2.55, 2.8), -4);
}

TEST(MmhfSound, FindsHarmonicsInTheVoiceAndNoneInNoise)
{
    Reducer reducer;
    int frame = 0, in_noise = 0, in_speech = 0;
    // The first 300 frames are the talker's 3 s of silence, with noise alone; the rest have the
    // voice. The conditional picks the counter to which the frame's 0 or 1 is added.
    reducer.run(talker(kRate) + steady_noise(kRate, 6, -45), {},
                [&] { (frame++ < 300 ? in_noise : in_speech) += reducer.state()->speech.harmonics > 0; });
    EXPECT_LE(in_noise, 3);
    EXPECT_GT(in_speech, 100);
}

TEST(MmhfSound, ReportsTheNoiseAndFollowsItsRise)
{
    // One reducer hears both levels in turn, so the second round tests that the estimate climbs by
    // 15 dB and not just that it starts well.
    Reducer reducer;
    for (const double level_dbfs : {-55, -40}) {
        reducer.run(steady_noise(kRate, 5, level_dbfs, 0));
        // 6 dB up by its definition, and 6 more without the high-pass.
        EXPECT_NEAR(reducer.common().nrPower / 32768.0, level_dbfs + 12, 1.5);
        EXPECT_NEAR(reducer.common().subbandRms[0].totalDb, level_dbfs + 5, 4);
        // At 16 kHz there is no upper band, so its entry must still hold the start value.
        EXPECT_EQ(reducer.common().subbandRms[1].totalDb, kSubbandStartDb);
    }
}

TEST(MmhfSound, TheFilterBlocksTheTalkerButNotWhileTheFarEndTalks)
{
    const Microphones heard = near(signals::speech(kRate, 4, 3, -20)) + steady_noise(kRate, 4, -50);
    Reducer alone(call_params());
    alone.run(heard);
    // The level is in Q8, so this asks for more than 15 dB of attenuation.
    EXPECT_GT(alone.state()->blocking.meanDbQ8, 15 * 256);

    Reducer with_echo(call_params());
    // The microphones hear the same as before and only the reference differs. Exact zeros show
    // that the filter's mean and the diffuse shares were not updated at all, rather than merely
    // kept small.
    with_echo.run(heard, signals::noise(kRate, 4, 5, -30));
    EXPECT_EQ(with_echo.state()->blocking.meanDbQ8, 0);
    EXPECT_EQ(std::ranges::max(with_echo.state()->coherence.halfDiffuseShareQ31), 0);
}

TEST(MmhfSound, TellsSteadyNoiseFromVoices)
{
    const auto type_of = [](const Microphones& noise) {
        // A fresh reducer for each noise, since the verdict is slow to change and would carry
        // over.
        Reducer reducer(call_params());
        reducer.run(noise);
        return reducer.state()->blocking.noiseType;
    };
    EXPECT_EQ(type_of(steady_noise(kRate, 3, -30)), kNoiseStationary);
    EXPECT_EQ(type_of(babble(kRate, 3, -30)), kNoiseChanging);
}

TEST(MmhfSound, ShortensTheRoomsTailFromTheChosenLevelOn)
{
    const Signal word = signals::followed_by(signals::speech(kRate, 3, 4, -26), signals::noise(kRate, 0.1, 2, -20));
    const Microphones heard =
        near(signals::heard_in({1, 0, 0.8}, signals::followed_by(word, signals::silence(kRate, 0.5)), kRate));
    AudioMmhfParams params = plain_params();
    // Allows the noise reduction no attenuation, so that the difference between the runs is the
    // work of the reverberation stage.
    params.mmGainFloorQdb = 0;
    const fixed_frame::Samples without = Reducer(params).run(heard);
    params.reverbEnable = 1;
    params.reverbLevelMin = 2;
    const auto at_level = [&](uint8_t level) {
        Reducer reducer(params);
        mmhf_set_reverb_level(reducer.state(), level);
        return reducer.run(heard);
    };
    // One level below the least at which it works, the stage must not change a single sample.
    EXPECT_EQ(at_level(1), without);
    const fixed_frame::Samples with = at_level(2);
    // The burst ends at 3.1 s. This window starts 50 ms later and holds the room's tail; the next
    // one covers the burst's first 50 ms.
    EXPECT_LT(gain_db(with, without, kRate, 3.15, 3.35), -2);
    EXPECT_GT(gain_db(with, without, kRate, 3.0, 3.05), -1.5) << "an onset is no reverberation";
}

// For half a second after it, too: the smoothed spectra still hold the copy.
TEST(MmhfSound, AReplacedMicrophoneTellsNothing)
{
    Reducer reducer;
    const Microphones noise = steady_noise(kRate, 0.6, -40);
    reducer.run(noise);
    // Set for a single frame: the callback clears it after the first one, and the weights must
    // still stay at 0 until 50 frames, or half a second, have passed.
    reducer.common().micBlockedB[0] = 1;
    int frame = 0;
    reducer.run(noise, {}, [&] {
        reducer.common().micBlockedB[0] = 0;
        EXPECT_EQ(std::ranges::max(reducer.state()->diffuseWeightQ31) > 0, frame >= 50) << frame;
        ++frame;
    });
}

TEST(MmhfSound, SurvivesExtremesWhateverTheScratchHeld)
{
    AudioMmhfParams params = call_params();
    params.reverbEnable = 1;
    // The thresholds are set so that the branches for loud and for low noise are both reached.
    params.lowCutLevelDb = -100;
    params.lowNoiseBoost = 8;
    params.noiseTypeLevelDb = -100;
    params.lowNoiseDb = 0;
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const int rate = fixed_frame::geometry(rate_index).rateHz;
        SCOPED_TRACE(rate);
        const Signal quiet = signals::silence(rate, 0.3);
        const Signal clipped = signals::noise(rate, 0.3, 1, 10);
        const Signal voice = signals::speech(rate, 0.5, 3, -3);
        // The lowest sample has no positive counterpart in 16 bits, which makes it the hardest
        // case for negation and squaring.
        const Signal rail(quiet.size(), -32768);
        const Microphones parts[] = {{quiet, quiet},   {voice, voice},  {rail, rail}, {clipped, quiet},
                                     {quiet, clipped}, {clipped, rail}, near(voice),  {quiet, quiet}};
        // One reducer plays all parts in a row, so each starts from the state that the previous
        // extreme left behind.
        const auto play = [&](uint8_t spoilt) {
            Reducer reducer(params, rate_index);
            reducer.spoilt = spoilt;
            std::vector<fixed_frame::Samples> out;
            for (const Microphones& part : parts) {
                // Marks the microphone as blocked during the fourth part alone, where the main one
                // clips and the second is silent.
                reducer.common().micBlockedA[0] = out.size() == 3;
                out.push_back(reducer.run(part));
            }
            return out;
        };
        const std::vector<fixed_frame::Samples> out = play(0x7F);
        // The scratch is filled with a different byte in each run; equal output shows that no
        // stage reads it before writing it.
        EXPECT_TRUE(out == play(0));
        EXPECT_EQ(level_db(out.front()), -200);
        // The first 0.1 s is left out, as the tail of the voice before may still sound.
        EXPECT_EQ(level_db(out.back(), rate, 0.1, 0.3), -200);
        EXPECT_LT(level_db(out[1]), level_db(signals::to_int16(voice)) + 0.5);
    }
}

// A checksum changes only with the sound: when that is meant, take the new one.
TEST(MmhfSound, GivesTheSameBitsEverywhere)
{
    AudioMmhfParams params = call_params();
    params.reverbEnable = 1;
    params.lowCutLevelDb = -60;
    params.lowNoiseBoost = 8;
    params.lowNoiseDb = -30;
    Crc32 crc;
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const int rate = fixed_frame::geometry(rate_index).rateHz;
        Reducer reducer(params, rate_index);
        // The far end starts to talk at 3 s, while the talker is still speaking, so the checksum
        // covers the behaviour under echo too.
        const Signal far_end = signals::followed_by(signals::silence(rate, 3), signals::noise(rate, 0.5, 5, -30));
        for (const int16_t sample :
             reducer.run(near(signals::speech(rate, 4, 3, -26)) + steady_noise(rate, 4, -42), far_end)) {
            // One checksum runs over the three rates, so their order counts as well.
            crc.add(int32_t{sample});
        }
    }
    EXPECT_EQ(crc.value(), 1951595205u);
}

}  // namespace

// Both reducers listen to the microphones, which still hold the echo. What the canceller has
// taken out must not come back through them.
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"
#include "algo/multimic_fixed/handsfree/test_mmhf.h"

namespace {

using namespace signals;

// The far end talks for 4 s, and the near end from 4.5 to 6 s.
constexpr double kFarSeconds = 4;
// The echo is judged only from here on, which gives the canceller two seconds of far end to learn
// from.
constexpr double kLearntSeconds = 2;
constexpr double kNearFromSeconds = 4.5;
constexpr double kSeconds = 6;

AudioVoiceParams with_canceller(uint16_t reducer)
{
    AudioAecTuning canceller{};
    canceller.partitionsExtra = 2;
    canceller.nlmsStepMode = 1;
    canceller.resLevel = 100;
    canceller.postByteC = 128;
    canceller.postStepA = canceller.postStepD = 14;
    canceller.dtdMicLevel = 200;

    AudioVoiceParams params = ready_voice_params(kVoiceUpAec | reducer);
    params.aec = aec_pack_params(canceller);
    // Only this reducer gets parameters of its own; the other runs with what ready_voice_params()
    // set.
    if (reducer == kVoiceUpMmhf) {
        params.reducer.mmhf = mmhf_test::call_params();
    }
    return params;
}

TEST(MultimicBehindCanceller, TheEchoStaysOutAndTheTalkerIsHeard)
{
    const struct {
        uint16_t reducer;
        uint16_t device_mode;
    } devices[] = {{kVoiceUpMmhes, kVoiceHeadset}, {kVoiceUpMmhf, kVoiceHandsFree}};

    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const int rate = fixed_frame::geometry(rate_index).rateHz;
        // The silence fills the far end up to 6 s, the same length as the talker's signal.
        const Signal far_end = followed_by(speech(rate, kFarSeconds, 2, -20), silence(rate, kSeconds - kFarSeconds));
        const Signal talker =
            followed_by(silence(rate, kNearFromSeconds), speech(rate, kSeconds - kNearFromSeconds, 1, -24));
        const auto microphone = [&](uint32_t seed, double gain_db) {
            const Signal echo = heard_in({seed, 5, 0.03, -10}, far_end, rate);
            // The gain applies to talker and echo alike but not to the noise, so the second
            // microphone hears both 8 dB more quietly over noise of the same level.
            return mix(scaled(mix(talker, echo), gain_db), noise(rate, kSeconds, seed, -75));
        };
        const std::vector<Signal> mics = {microphone(1, 0), microphone(2, -8)};

        for (const auto& [reducer, device_mode] : devices) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, device mode " << device_mode);
            const Signal sent =
                TestChain(with_canceller(reducer), voice_config(device_mode, rate_index)).send(mics, {far_end});
            // Compares what is sent with the first microphone over the same stretch of time, so
            // the source levels drop out.
            const auto gain_db = [&](double from_s, double to_s) {
                return level_db(sent, rate, from_s, to_s) - level_db(mics[0], rate, from_s, to_s);
            };
            // From 2 to 4 s the microphones hold echo without a talker, and it must fall by more
            // than 25 dB. From 4.5 s the talker speaks alone and must keep the level within 2 dB.
            // The half second between belongs to neither measurement.
            EXPECT_LT(gain_db(kLearntSeconds, kFarSeconds), -25);
            EXPECT_NEAR(gain_db(kNearFromSeconds, kSeconds), 0, 2);
        }
    }
}

}  // namespace

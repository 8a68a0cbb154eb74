// What the canceller does to calls: the echo goes, the near talker stays, and nothing
// that a caller can set or play makes it lose its numbers.
#include <gtest/gtest.h>

#include <complex>

#include "algo/aec_float/test_canceller.h"
#include "algo/common/test_tools.h"
#include "phone/test_phone_call.h"

namespace {

using namespace aec_float;
using namespace signals;

constexpr Room kDesk = {.seed = 1, .delay_ms = 5, .rt60_s = 0.15, .gain_db = -3};
// A second echo path: it serves as the other loudspeaker's, or as one that the filters have learnt
// and must forget.
constexpr Room kDeskMoved = {.seed = 2, .delay_ms = 9, .rt60_s = 0.15, .gain_db = -3};

// The rate must be that of the sound, since it sets how long the noise lasts: 48000 samples at 48
// kHz need one second, but would be taken for three at the default rate.
Signal with_noise(const Signal& sound, int rate = kRateHz)
{
    return mix(sound, noise(rate, static_cast<double>(sound.size()) / rate, 9, -75));
}

// With the post filter off, a measured loss is the work of the linear stages alone.
AudioVqeAecParams linear_only()
{
    AudioVqeAecParams params = defaults_for_one_reference();
    params.nlpOn = 0;
    return params;
}

TEST(FloatAecSound, OneStageLearnsTwoReflections)
{
    AudioVqeAecParams params = linear_only();
    params.stageCount = 1;
    // Twelve partitions of 16 ms span far more than the reflections below, which come after 100
    // and 300 samples, or 6.25 and 18.75 ms. The second reference position gets no partitions, as
    // only one stage runs.
    params.nlmsParts[0] = params.klmParts[0] = 12;
    params.nlmsParts[1] = params.klmParts[1] = 0;
    TestCanceller aec({}, params);
    const Signal far_end = noise(kRateHz, 3.2, 1, -30.3);
    const auto heard =
        aec.play({mix(scaled(delayed(far_end, 100), -6.02), scaled(delayed(far_end, 300), -12.04))}, {far_end});
    // The limits hold on both sides, so a loss that grows unexpectedly fails as well. The first
    // 2.4 seconds are left to the filters for learning.
    EXPECT_NEAR(aec.loss_db(heard.mic, heard.second, 2.4, 3.2), 21, 2);
    EXPECT_NEAR(aec.loss_db(heard.mic, heard.main, 2.4, 3.2), 49, 4);
}

// With 10 ms frames the last partitions lie 59 frames back.
TEST(FloatAecSound, ReachesALateEchoByItsBulkDelay)
{
    const Signal far_end = noise(kRateHz, 3, 1, -26);
    for (const int16_t frame : {160, 256}) {
        // The echo comes 57 frames late at 10 ms and 46 at 16 ms. Thirty partitions alone reach 29
        // frames back; behind a bulk delay of 300 ms, which is 30 or about 19 frames, they reach
        // both.
        const Signal mic = scaled(delayed(far_end, (frame == 160 ? 57 : 46) * frame), -6);
        for (const uint16_t delay_ms : {0, 300}) {
            AudioVqeAecParams params = linear_only();
            params.klmParts[0] = 30;
            params.refDelayMs = delay_ms;
            TestCanceller aec({.frame = frame}, params);
            const auto heard = aec.play({mic}, {far_end});
            // Compares two truths: the echo must go with the bulk delay and must stay without it.
            // Otherwise the test could pass although refDelayMs had no effect.
            EXPECT_EQ(aec.loss_db(heard.mic, heard.second, 2.5, 3) > 15, delay_ms == 300) << frame << " " << delay_ms;
        }
    }
}

TEST(FloatAecSound, CancelsTwoLoudspeakersInAMicrophoneThatIsCountedLate)
{
    const std::vector<Signal> far_ends = {speech(kRateHz, 4, 1, -26), speech(kRateHz, 4, 2, -26)};
    const Signal mic =
        with_noise(mix(heard_in(kDesk, far_ends[0], kRateHz), heard_in(kDeskMoved, far_ends[1], kRateHz)));
    // The table is taken as it stands, because defaults_for_one_reference would point the second
    // stage at the first reference too.
    AudioVqeAecParams params = AUDIO_VQE_AEC_CFG_TAB;
    params.multiRefMode = 1;
    // The shape asks for two microphones so that both have buffers, although the Init that follows
    // sets the state up again for only one.
    TestCanceller aec({.mics = 2, .refs = 2});
    ASSERT_EQ(AudioVqeAecInit(&aec.state, 2, 1, 1, 1024, 256), 0);
    ASSERT_EQ(AudioVqeAecSetParams(&aec.state, &params), 0);
    // Comes after Init and SetParams, so the second microphone joins a state that was laid out
    // without it.
    aec_set_counts(&aec.state, 3, 6, 4);
    // The first microphone hears the same sound 3 dB lower. The losses below are those of the
    // second, since play keeps the energies of the last microphone.
    const auto heard = aec.play({scaled(mic, -3), mic}, far_ends);
    EXPECT_GT(aec.loss_db(heard.mic, heard.second, 3, 4), 12);
    EXPECT_GT(aec.loss_db(heard.mic, heard.main, 3, 4), 70) << "it follows the first microphone's post filter";
}

TEST(FloatAecSound, ThePostFilterStartsProperlyWhenItIsSwitchedOnDuringACall)
{
    // The second of silence lets both cancellers hear the room's noise alone before any echo
    // arrives.
    const Signal far_end = followed_by(silence(kRateHz, 1), speech(kRateHz, 2, 1, -26));
    const Signal mic = with_noise(heard_in(kDesk, far_end, kRateHz));
    const AudioVqeAecParams params = defaults_for_one_reference();
    TestCanceller always({}, params);
    TestCanceller later({}, linear_only());
    // Six whole frames pass with the post filter off, so that it is switched on in a running state
    // and not in a fresh one. The next play counts its frames from 0 again, but the state goes on.
    later.play({silence(kRateHz, 0.1)}, {silence(kRateHz, 0.1)});
    ASSERT_EQ(AudioVqeAecSetParams(&later.state, &params), 0);
    always.play({mic}, {far_end});
    later.play({mic}, {far_end});
    // The canceller that was switched late must arrive at nearly the same noise level as the one
    // whose post filter was on from the start.
    EXPECT_NEAR(later.state.features.noiseDb, always.state.features.noiseDb, 3);
    EXPECT_GE(later.state.residual.erlThr[3], 1.0f);
}

TEST(FloatAecSound, RecoversFromWhateverCameBefore)
{
    const Signal far_end = speech(kRateHz, 4, 1, -26);
    const Signal mic = with_noise(heard_in(kDesk, far_end, kRateHz));
    const Signal quiet = silence(kRateHz, 2);
    const Signal blast = scaled(noise(kRateHz, 2, 3, 0), 3);
    const Signal constant(quiet.size(), 32767.0f);
    const Signal earlier = speech(kRateHz, 2, 2, -26);
    const struct {
        const char* name;
        // The two signals of a past are equally long, two seconds, so that the call behind them
        // keeps its microphone and far end in step.
        Signal mic;
        Signal far_end;
    } pasts[] = {{"silence", quiet, quiet},
                 {"full scale", blast, blast},
                 {"full scale at the microphone only", blast, quiet},
                 {"a constant", constant, constant},
                 {"a muted loudspeaker", quiet, blast},
                 {"another echo path", with_noise(heard_in(kDeskMoved, earlier, kRateHz)), earlier}};
    for (const auto& past : pasts) {
        TestCanceller aec({}, defaults_for_one_reference());
        const auto heard = aec.play({followed_by(past.mic, mic)}, {followed_by(past.far_end, far_end)});
        // One frame without a number spoils the whole sum, so this covers all six seconds, the
        // past included.
        EXPECT_FALSE(std::isnan(aec.loss_db(heard.mic, heard.main, 0, 6))) << past.name;
        // The call proper begins at 2 s, which leaves the canceller 2.5 seconds to recover before
        // the loss counts.
        EXPECT_GT(aec.loss_db(heard.mic, heard.main, 4.5, 6), 35) << past.name;
    }
}

TEST(FloatAecSound, SilenceLeavesNoSubnormalNumbersBehind)
{
    // Eighty seconds are 5000 frames of 16 ms. An average that shrank by a factor of 0.98 in each
    // would fall from 1 to about 1e-44, well into the subnormal range that begins below 1.2e-38.
    const Signal far_end = followed_by(speech(kRateHz, 1, 1, -26), silence(kRateHz, 80));
    AudioVqeAecParams params = defaults_for_one_reference();
    params.nlmsParts[0] = params.klmParts[0] = params.klmParts[1] = 1;
    TestCanceller aec({}, params);
    aec.play({heard_in({.rt60_s = 0.01}, far_end, kRateHz)}, {far_end});
    const AudioVqeAecState& s = aec.state;
    for (const float* average :
         {s.pools[0].klmProcNoise, s.klmRecords[0][0].errPsd.data(), s.nlmsRecords[0][0].errPowFast.data(),
          s.features.crossXD.data(), s.features.noiseMcra.noisePsd.data(), s.residual.resPsdSmooth.data()}) {
        // Zero passes as well as a normal number. One entry stands for the whole of each average.
        EXPECT_NE(std::fpclassify(average[40]), FP_SUBNORMAL);
    }
}

// Every field at either end of its range or somewhere between.
AudioVqeAecParams any_accepted_record(Random& random, int references)
{
    // Fields that are not drawn below stay zero.
    AudioVqeAecParams p = {};
    const auto draw = [&](auto& field, int lowest, int highest) {
        // What is drawn below 0 or above 1 is clamped to an end of the range, so the limits turn
        // up often: for 0 to 300, 1.7 gives 300 and 0.5 gives 150.
        const double value = std::clamp(random.between(-1, 2), 0.0, 1.0) * (highest - lowest) + lowest;
        // No range goes below zero, so adding a half before the cast rounds to the nearest whole
        // number.
        field = static_cast<std::remove_reference_t<decltype(field)>>(value + 0.5);
    };
    for (int stage = 0; stage < 2; ++stage) {
        draw(p.klmFactorFloorLoPct[stage], 1, 100), draw(p.klmFactorFloorHiPct[stage], 1, 100);
        draw(p.klmCovFloorLo[stage], 1, 10000), draw(p.klmCovFloorHi[stage], 1, 10000);
        draw(p.stageGainPct[stage], 1, 10000), draw(p.dualOutput[stage], 0, 1);
        draw(p.nlmsParts[stage], 0, 30), draw(p.nlmsRef[stage], 0, references - 1);
        draw(p.klmParts[stage], 0, 30), draw(p.klmRef[stage], 0, references - 1);
    }
    // Dividing 60 by the references keeps their partitions together within 60: up to 60 for one,
    // 30 each for two.
    draw(p.nlpOn, 0, 1), draw(p.stageCount, 1, 2), draw(p.multiRefMode, 0, 1), draw(p.partsPerRef, 0, 60 / references);
    draw(p.refMixMode, 0, 2), draw(p.refMixGainPct, 0, 10000), draw(p.refDelayMs, 0, 300), draw(p.klmSplitHz, 0, 8000);
    // The upper edge must be drawn before the lower one, whose range ends at it.
    draw(p.noiseBandHiHz, 0, 8000), draw(p.noiseBandLoHz, 0, p.noiseBandHiHz), draw(p.gateDb, 0, 255);
    draw(p.echoThrDb, 0, 65535), draw(p.reverbMinLen, 0, 65535), draw(p.pfSwitch, 0, 1), draw(p.nlpSourceStage, 0, 2);
    draw(p.erlCoefA, 1, 10000), draw(p.erlCoefB, 1, 10000), draw(p.erlCoefC, 1, 10000);
    draw(p.cepScaleTenths, 10, 50), draw(p.resCoef, 1, 10000), draw(p.resSwitch, 0, 1);
    return p;
}

TEST(FloatAecSound, EveryAcceptedRecordGivesNumbers)
{
    // Both signals last 0.8 s, 12800 samples, but change at different times, so that tone, silence
    // and speech meet speech, zeros and a constant at full scale.
    const Signal far_end =
        followed_by(followed_by(tone(kRateHz, 0.3, 1000, -3), silence(kRateHz, 0.1)), speech(kRateHz, 0.4, 1, -10));
    const Signal mic = followed_by(followed_by(speech(kRateHz, 0.2, 2, -10), Signal(3200)), Signal(6400, -32768.0f));
    // The fixed seed gives the same records in each run, so the round in a failure message can be
    // repeated.
    Random random(1);
    for (int round = 0; round < 12; ++round) {
        const auto channels = static_cast<uint8_t>(1 + round % 2);
        TestCanceller aec(
            {.frame = static_cast<int16_t>(round % 4 < 2 ? 256 : 160), .mics = channels, .refs = channels});
        // The same canceller takes three records in a row, so each later one meets filters and
        // averages that were formed under another.
        for (int change = 0; change < 3; ++change) {
            const AudioVqeAecParams params = any_accepted_record(random, channels);
            ASSERT_EQ(AudioVqeAecSetParams(&aec.state, &params), 0);
            const auto heard = aec.play(std::vector(channels, mic), std::vector(channels, far_end));
            EXPECT_TRUE(std::isfinite(aec.loss_db(heard.mic, heard.main, 0, 0.8))) << round;
        }
    }
}

// A checksum changes only with the sound: when that is meant, take the new one.
TEST(FloatAecSound, GivesTheSameBitsEverywhere)
{
    const std::vector<Signal> far_end = {speech(kRateHz, 3, 1, -26)};
    const Signal near_talker = followed_by(silence(kRateHz, 2), speech(kRateHz, 1, 2, -26));
    const std::vector<Signal> mic = {with_noise(mix(heard_in(kDesk, far_end[0], kRateHz), near_talker))};
    AudioVqeAecParams params = defaults_for_one_reference();
    params.pfSwitch = 1;
    // Each frame length has its own checksum, as it changes the window and the transform and with
    // them each output value.
    for (const auto& [frame, checksum] : {std::pair<int16_t, uint32_t>{256, 737861204}, {160, 4218861597}}) {
        TestCanceller aec({.frame = frame}, params);
        Crc32 crc;
        for (size_t i = 0; i < aec.frames_in(3); ++i) {
            aec.step(mic, far_end, i);
            // Takes in the first fft floats of the main output in each frame; the last two of the
            // buffer do not count.
            std::for_each_n(aec.out.entries[kSetA][0], aec.fft, [&](float value) { crc.add(value); });
        }
        EXPECT_EQ(crc.value(), checksum) << frame;
    }
}

// Through the module operations, with the phone's record and no other module. The far
// end talks for four seconds, the near end from the third to the fifth.
TEST(FloatAecSound, LetsBothEndsTalkInEveryLayout)
{
    const struct {
        int rate;
        int frame_ms;
        uint8_t mics;
        uint8_t refs;
    } layouts[] = {{16000, 16, 1, 1}, {16000, 10, 2, 2}, {48000, 16, 2, 2}, {48000, 10, 1, 1}};
    for (const auto& [rate, frame_ms, mics, refs] : layouts) {
        SCOPED_TRACE(std::to_string(rate) + " Hz, " + std::to_string(frame_ms) + " ms");
        ParamBlob set = example_phone::loudspeaker(rate);
        set.uplinkEnable = kUpEchoCanceller;
        set.frameMs = frame_ms;
        set.uplinkFft = set.downlinkFft = frame_ms == 16 ? 1024 : 512;
        set.micInputs = set.micsUsed = set.aecChannels = mics;
        set.refInputs = set.refsUsed = refs;
        // The second stage listens to the last reference: the second if there are two, otherwise
        // the first.
        set.aec.nlmsRef[1] = set.aec.klmRef[1] = refs - 1;
        example_phone::Call call;
        call.replace(rate == 16000 ? 4 : 22, set);
        ASSERT_TRUE(call.dial(kDeviceHandsfree, rate, refs));

        const Signal far_end = followed_by(speech(rate, 4, 1, -26), silence(rate, 1));
        const Signal near_talker = followed_by(silence(rate, 3), speech(rate, 2, 2, -30));
        const Signal mic = with_noise(mix(heard_in(kDesk, far_end, rate), near_talker), rate);
        const Signal sent = call.send(std::vector(mics, mic), std::vector(refs, far_end));
        // From 2 to 3 s only the far end talks, so what is sent is echo and noise, and must lie 25
        // dB below the microphone.
        EXPECT_LT(level_db(sent, rate, 2, 3), level_db(mic, rate, 2, 3) - 25);
        // The sent signal is measured 60 ms later than the talker, to allow for the delay of the
        // path. Both ends talk in this second, hence the wider limit.
        EXPECT_NEAR(level_db(sent, rate, 3.06, 4.06), level_db(near_talker, rate, 3, 4), 3);
        // The far end has stopped at 4 s, so the near talker must now pass almost unchanged.
        EXPECT_NEAR(level_db(sent, rate, 4.36, 4.96), level_db(near_talker, rate, 4.3, 4.9), 1.5);
    }
}

// The band from 8 to 16 kHz lies mirrored between the filter bank's two halves, and the
// canceller must hand it on as it came.
TEST(FloatAecSound, ATalkersHighTonesKeepTheirPitch)
{
    constexpr int kRate = 48000;
    ParamBlob set = example_phone::loudspeaker(kRate);
    set.uplinkEnable = kUpEchoCanceller;
    // With no echo, follow_in_upper_bands still caps the share at 0.9. The middle band is scaled
    // by 0.9 to the fourth, 0.656 or -3.7 dB, and the top one by 0.81 or -1.8 dB.
    for (const auto& [hz, loss_db] : {std::pair{10000, 3.7}, {14500, 3.7}, {20000, 1.8}}) {
        example_phone::Call call;
        call.replace(22, set);
        ASSERT_TRUE(call.dial(kDeviceHandsfree, kRate));
        const Signal mic = with_noise(tone(kRate, 0.5, hz, -26), kRate);
        const Signal sent = call.send({mic, mic});
        // Leaves out the first 0.3 s, in which the path and the canceller settle.
        const size_t first = samples_in(0.3, kRate);
        std::complex<double> sum;
        for (size_t i = first; i < sent.size(); ++i) {
            // Correlates with the one frequency that was played. A tone mirrored within the band,
            // such as 10 kHz turned into 14 kHz, adds up to almost nothing here, where a plain
            // level would not show it.
            sum += std::polar(1.0, 2 * constmath::kPi * hz * static_cast<double>(i) / kRate) * double{sent[i]};
        }
        // A sine of amplitude A over N samples gives a sum of N * A / 2, so the root of 2 times
        // that sum over N is its RMS value, A over the root of 2.
        const double tone_rms = std::sqrt(2.0) * std::abs(sum) / static_cast<double>(sent.size() - first);
        EXPECT_NEAR(20 * std::log10(tone_rms / kFullScale), -26 - loss_db, 1) << hz;
    }
}

}  // namespace

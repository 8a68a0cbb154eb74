// The canceller from samples to samples, and its parameters.
#include "algo/aec_car/car_echo_canceller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/aec_car/linear/linear_stage.h"
#include "algo/aec_car/test_car.h"
#include "algo/common/test_modules.h"
#include "algo/common/test_tools.h"

namespace {

using namespace signals;
using testing::Each;

constexpr int kRate = 16000;
// The 24 ms from input to output: 24 * 16 = 384 samples, or three frames of 128.
constexpr size_t kDelay = 384;
constexpr uint8_t kAllSwitches = kCarAecTwoReferences | kCarAecCoherenceGain | kCarAecKalman;

// Delays the microphone by the canceller's own latency first, so that both levels are taken over
// the same stretch of sound. The times are those of the output.
double reduction_db(const Signal& mic, const TestCar::Samples& out, double from_s, double to_s)
{
    return drop_db(delayed(mic, kDelay), out, kRate, from_s, to_s);
}

// Up to one unit is cut off each of the four overlapping frames, and the Nyquist bin is lost.
void expect_passed(const TestCar::Samples& out, const Signal& mic)
{
    EXPECT_LT(level_db(difference(out, delayed(mic, kDelay))), level_db(mic) - 45);
}

// One canceller goes through the cases in turn, so each refused case must still show what Init
// left: 7 is the three switches together.
TEST(CarAec, ParametersAreCheckedBeforeAnyIsStored)
{
    TestCar car;
    // Reads the packed struct as raw bytes, which also pins its layout: bytes 2 and 3 are the step
    // value, low byte first.
    const auto stored = [&] {
        std::array<uint8_t, 7> bytes{};
        EXPECT_EQ(ZelvoSreCarAECGetParams(car.state.get(), reinterpret_cast<SreCarAecParams*>(bytes.data())), 0);
        return bytes;
    };
    const struct {
        SreCarAecParams params;
        int32_t result;
        // In the first case both level and step are too large, and the level is reported because
        // it is checked first. In the third, 0xFA & 7 leaves 2, the level reads back as 0, 1024 is
        // the bytes 0 and 4, and the last 0 comes back as 1. In the fourth, 5 comes back as 0.
        std::array<uint8_t, 7> then;
    } cases[] = {
        {{0, 201, 1025, 1, 1, 0}, kCarAecLevelOutOfRange, {7, 0, 0, 0, 0, 0, 0}},
        {{0, 200, 1025, 1, 1, 0}, kCarAecStepOutOfRange, {7, 0, 0, 0, 0, 0, 0}},
        {{0xFA, 200, 1024, 3, 9, 0}, kCarAecOk, {2, 0, 0, 4, 3, 9, 1}},
        {{4, 0, 1, 0, 0, 5}, kCarAecOk, {4, 0, 1, 0, 0, 0, 0}},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(ZelvoSreCarAECSetParams(car.state.get(), &test.params), test.result);
        EXPECT_EQ(stored(), test.then);
    }

    CarAecNlpParams nlp = {1, {}, {100}};
    nlp.factorsPct[15] = -50;
    ASSERT_EQ(CarAecNLPSetParams(car.state.get(), &nlp, 0x102), kCarAecOk);
    const SreCarAecSuppressionGains& tail = car.state->suppression;
    EXPECT_EQ(std::tuple(tail.nlpOn, tail.selector, tail.factors[0], tail.factors[15]), std::tuple(1, 2, 1.0f, -0.5f));
}

TEST(CarAec, RefusesMissingArguments)
{
    TestCar car;
    SreCarAecState* const state = car.state.get();
    SreCarAecCommon* const common = car.common.get();
    void* const work = car.scratch.data();
    SreCarAecParams params = {};
    const CarAecNlpParams nlp = {};
    const int16_t ref[160] = {};
    EXPECT_THAT(
        (std::array{ZelvoSreCarAECInit(nullptr), AudioSrecarCommonInit(nullptr, kRate),
                    ZelvoSreCarAECSetParams(nullptr, &params), ZelvoSreCarAECGetParams(nullptr, &params),
                    CarAecNLPSetParams(nullptr, &nlp, 0), ZelvoSreCarAECApply(nullptr, common, work, ref, ref, 1, 0),
                    ZelvoSreCarAECApply(state, nullptr, work, ref, ref, 1, 0)}),
        Each(kCarAecNoBlock));
    EXPECT_THAT((std::array{ZelvoSreCarAECSetParams(state, nullptr), ZelvoSreCarAECGetParams(state, nullptr),
                            CarAecNLPSetParams(state, nullptr, 0)}),
                Each(kCarAecNoParams));
    EXPECT_EQ(ZelvoSreCarAECApply(state, common, nullptr, ref, ref, 1, 0), kCarAecNoWorkArea);
    EXPECT_EQ(ZelvoSreCarAECApply(state, common, work, nullptr, ref, 1, 0), kCarAecNoReference0);
    EXPECT_EQ(ZelvoSreCarAECApply(state, common, work, ref, nullptr, 1, 0), kCarAecNoReference1);
    // Without the switch for two references, the null ref1 that was refused just above is
    // accepted.
    car.set(switched(kCarAecKalman));
    // Twelve microphones are more than have filters.
    EXPECT_EQ(ZelvoSreCarAECApply(state, common, work, ref, nullptr, 12, 0), kCarAecOk);
}

TEST(CarAec, WithoutEchoTheMicrophonesCome24MsLater)
{
    const Signal mics[] = {speech(kRate, 2, 1, -20), tone(kRate, 2, 1000, -13)};
    const Signal quiet = silence(kRate, 2);
    const Signal missing;
    // The last pair plays microphone 0 itself as the only reference. The state still expects two,
    // so nothing may be cancelled; if the filters ran, the speech would be taken out as echo.
    for (const auto& [ref0, ref1] : {std::pair(&quiet, &quiet), {&missing, &missing}, {&mics[0], &missing}}) {
        const TestCar::Outputs outputs = TestCar().run(mics[0], mics[1], *ref0, *ref1);
        for (int channel = 0; channel < 4; ++channel) {
            expect_passed(outputs[channel], mics[channel % 2]);
        }
    }
}

// The echo is the far end at half its amplitude, 200 samples or 12.5 ms late, well inside the 96
// ms that the filters span. Output 2 carries the linear error, so its limit shows that the filters
// reach their depth without the coherence gain.
TEST(CarAec, ConvergesWithinHalfASecond)
{
    const Signal far = noise(kRate, 5, 1, -20.8);
    const Signal mic = scaled(delayed(far, 200), -6.02);
    const TestCar::Outputs outputs = TestCar().run(mic, mic, far, silence(kRate, 5));
    EXPECT_GT(reduction_db(mic, outputs[0], 0.16, 0.48), 20);
    EXPECT_GT(reduction_db(mic, outputs[0], 0.8, 1.56), 31);
    EXPECT_GT(reduction_db(mic, outputs[0], 4, 4.99), 36);
    EXPECT_GT(reduction_db(mic, outputs[2], 4, 4.99), 35);
}

// The talker is silent for 6 s while both loudspeakers play for all 8 s. Seconds 4 to 6 therefore
// measure echo alone, and 6 to 8 measure both sides talking at once.
TEST(CarAec, TakesTwoLoudspeakersOutOfBothMicrophonesAndKeepsTheTalker)
{
    const Signal left = speech(kRate, 8, 1, -22);
    const Signal right = speech(kRate, 8, 2, -22);
    const Signal near = followed_by(silence(kRate, 6), speech(kRate, 2, 3, -24));
    Signal mics[2];
    for (uint32_t i = 0; i < 2; ++i) {
        mics[i] = mix(near, mix(heard_in({1 + i, 4.0 + i, 0.06, -3}, left, kRate),
                                heard_in({3 + i, 7.0 - i, 0.06, -3}, right, kRate)));
    }
    const TestCar::Outputs outputs = TestCar().run(mics[0], mics[1], left, right);
    for (int i = 0; i < 2; ++i) {
        EXPECT_GT(reduction_db(mics[i], outputs[i], 4, 6), 22);
        // Taking the delayed talker out of the linear error leaves the remaining echo and the
        // damage done to the speech. Together they must lie more than 10 dB below the talker.
        const Signal rest = difference(outputs[2 + i], delayed(near, kDelay));
        EXPECT_GT(level_db(near, kRate, 6, 8) - level_db(rest, kRate, 6, 8), 10);
        EXPECT_NEAR(level_db(outputs[i], kRate, 6, 8), level_db(near, kRate, 6, 8), 4);
    }
    // The counter-check: with the right channel withheld from the canceller, its echo must stay.
    // This shows that the reduction above needs both references.
    EXPECT_LT(reduction_db(mics[0], TestCar().run(mics[0], mics[1], left, silence(kRate, 8))[0], 4, 6), 8);

    Crc32 checksum;  // the same on every processor
    for (const TestCar::Samples& output : outputs) {
        for (const int16_t sample : output) {
            checksum.add(sample);
        }
    }
    // Covers every sample of the four outputs, in order. A change to the arithmetic or its
    // rounding shows up here even if the limits above still hold, so a deliberate one needs a new
    // value.
    EXPECT_EQ(checksum.value(), 1047319861u);
}

// Output 1 must still be cancelled while outputs 2 and 3 carry the plain microphones: the selector
// changes only the extra channels.
TEST(CarAec, SelectorPutsTheMicrophonesOnTheExtraChannels)
{
    const Signal far = noise(kRate, 1, 1, -20);
    const Signal mics[] = {delayed(far, 50), delayed(far, 90)};
    TestCar car;
    const CarAecNlpParams nlp = {};
    CarAecNLPSetParams(car.state.get(), &nlp, 1);
    const TestCar::Outputs outputs = car.run(mics[0], mics[1], far, far);
    EXPECT_GT(reduction_db(mics[1], outputs[1], 0.5, 0.99), 20);
    expect_passed(outputs[2], mics[0]);
    expect_passed(outputs[3], mics[1]);
}

TEST(CarAec, SwitchesChooseTheFilters)
{
    const Signal far = noise(kRate, 1, 1, -20);
    const Signal mic = delayed(far, 200);
    // Takes a new canceller for each set of parameters, so nothing learnt in one run helps the
    // next. The window from 0.2 to 0.5 s is early on purpose: it compares how fast the filters
    // learn.
    const auto reduction = [&](const SreCarAecParams& params, const Signal& ref1) {
        TestCar car;
        car.set(params);
        return reduction_db(mic, car.run(mic, mic, far, ref1)[0], 0.2, 0.5);
    };
    const Signal quiet = silence(kRate, 1);
    const double usual = reduction(switched(kAllSwitches), quiet);
    // The second reference is missing here, which is allowed because its switch is off. As it was
    // silent in the usual run, the result should hardly differ.
    EXPECT_NEAR(reduction(switched(kCarAecKalman), {}), usual, 1);
    EXPECT_GT(reduction(switched(kAllSwitches, false), quiet), usual + 1);
    // Kalman filter and coherence gain are both off. The careful filter must have begun to work by
    // then, yet stay at least 10 dB behind.
    const double nlms_alone = reduction(switched(kCarAecTwoReferences), quiet);
    EXPECT_GT(nlms_alone, 1);
    EXPECT_LT(nlms_alone, usual - 10);
}

// Each upset gets its own canceller and three runs on it: 2.56 s to learn the path, the upset, and
// the first echo again. The state carries over between the runs, and the reduction is taken from 2
// to 2.5 s of the third.
TEST(CarAec, IsBackWithinTwoSecondsOfAnyUpset)
{
    const Signal far = noise(kRate, 2.56, 1, -22, 0.7);
    const Signal echo = heard_in({1, 5, 0.06, -3}, far, kRate);
    const Signal quiet = silence(kRate, 1);
    const Signal square = scaled(tone(kRate, 1, 440, 0), 60);
    const Signal roar = noise(kRate, 1, 5, 20);
    const struct {
        const char* name;
        Signal mic;
        Signal reference;
    } upsets[] = {{"silence", quiet, quiet},
                  {"full scale everywhere", square, square},
                  {"full scale in the microphone", roar, far},
                  {"full scale that isn't heard", quiet, roar},
                  {"no reference", echo, {}},
                  {"another path", heard_in({2, 20, 0.06, 0}, far, kRate), far}};
    for (const auto& upset : upsets) {
        TestCar car;
        const Signal second_reference = silence(kRate, 2.56);
        car.run(echo, echo, far, second_reference);
        car.run(upset.mic, upset.mic, upset.reference, second_reference);
        EXPECT_GT(reduction_db(echo, car.run(echo, echo, far, second_reference)[0], 2, 2.5), 20) << upset.name;
    }
}

TEST(CarAec, At48KhzAllBandsArriveTogether)
{
    constexpr int kWide = 48000;
    const Signal quiet = silence(kWide, 0.2);
    // One tone lies in the band below 8 kHz that the canceller works on, the other two in the
    // bands above that wait for it. Equal start times for the three show that the waiting matches.
    for (const double hz : {1000, 12000, 20000}) {
        const Signal mic0 = delayed(tone(kWide, 0.2, hz, -13), 2000);
        const TestCar::Outputs outputs = TestCar(kWide).run(mic0, scaled(mic0, -20), quiet, quiet);
        for (int channel = 0; channel < 4; ++channel) {
            const TestCar::Samples& out = outputs[channel];
            // Channels 1 and 3 carry microphone 1, which is 20 dB weaker: a tenth of the
            // amplitude, hence 500 for 5000 and -33 dB for -13.
            const int half_peak = channel % 2 == 0 ? 5000 : 500;
            const auto start = std::ranges::find_if(out, [=](int x) { return std::abs(x) > half_peak; }) - out.begin();
            // The tone begins at sample 2000 and 24 ms are 3 * 384 = 1152 samples at 48 kHz. With
            // 46 more the start is expected at 3198, give or take 8.
            EXPECT_NEAR(start, 2000 + 3 * kDelay + 46, 8) << hz;
            EXPECT_NEAR(level_db(out, kWide, 0.1, 0.19), channel % 2 == 0 ? -13 : -33, 0.5) << hz;
        }
    }
}

// Microphone 0 hears only the reference, so little of its upper band may be left. Microphone 1
// hears unrelated noise, which must stay. The ratio describes the last frame alone, so the run
// gives the filters a second to learn first.
TEST(CarAec, HighBandRatioTellsEchoFromTalker)
{
    constexpr int kWide = 48000;
    const Signal far = noise(kWide, 1, 1, -20);
    TestCar car(kWide);
    car.run(delayed(far, 300), noise(kWide, 1, 2, -20), far, silence(kWide, 1));
    EXPECT_LT(car_high_band_ratio(car.common.get(), 0), 0.25f);
    EXPECT_GT(car_high_band_ratio(car.common.get(), 1), 0.8f);
}

TEST(CarAec, WritesTheChannelsAskedForAndFourAtMost)
{
    const TestCar::Samples mic = to_int16(noise(kRate, 0.016, 1, -20));
    for (const int channels : {-1, 2, 9}) {
        TestCar car;
        constexpr int16_t kUntouched = 12345;
        TestCar::Samples out(9 * 256, kUntouched);
        TKV_AEC_Process_16ms(car.state.get(), car.common.get(), mic.data(), mic.data(), mic.data(), mic.data(),
                             car.scratch.data(), out.data(), channels);
        // The channels lie one after the other, so the first sample that still has the marker
        // tells how many were written: -1 gives 0, 2 gives 512 and 9 gives 1024. The buffer has
        // room for nine, so writing too many would fail the test and not overrun it.
        EXPECT_EQ(std::ranges::find(out, kUntouched) - out.begin(), std::clamp(channels, 0, 4) * 256);
    }
}

TEST(CarAec, TwentyMsDriverServesFourMicrophones)
{
    const Signal far = noise(kRate, 1.5, 1, -20);
    const TestCar::Samples ref = to_int16(far);
    const TestCar::Samples mics[] = {to_int16(delayed(far, 100)), to_int16(delayed(far, 300)),
                                     to_int16(delayed(far, 500)), to_int16(tone(kRate, 1.5, 1000, -20))};
    TestCar car;
    TestCar::Samples out(4 * 320);
    for (size_t at = 0; at < ref.size(); at += 320) {
        // Asks for seven channels with room for four, so it relies on the driver's limit. Each
        // call overwrites the buffer, and the levels below are those of the last 20 ms.
        TKV_AEC_Process_20ms(car.state.get(), car.common.get(), &mics[0][at], &mics[1][at], &mics[2][at], &mics[3][at],
                             &ref[at], &ref[at], car.scratch.data(), out.data(), 7);
    }
    // The first three channels hold nothing but echo and must fall below -40 dB; the fourth is a
    // tone unrelated to the reference and must keep its level.
    EXPECT_LT(level_db(out, 0, 3 * 320), -40);
    EXPECT_NEAR(level_db(out, 3 * 320), -20, 2);
}

TEST(CarAec, DriversWithoutCancellation)
{
    const Signal talker = speech(kRate, 0.32, 1, -20);
    const TestCar::Samples mic = to_int16(talker);
    const TestCar::Samples quiet(256);
    TestCar car;
    TestCar::Samples third;
    TestCar::Samples out(3 * 256);
    for (size_t at = 0; at < mic.size(); at += 256) {
        // Three channels are asked for, so the fourth microphone may be null. The talker is on the
        // third, whose samples begin at 2 * 256 = 512.
        TKV_Mic_Process_16ms(car.common.get(), quiet.data(), quiet.data(), &mic[at], nullptr, car.scratch.data(),
                             out.data(), 3);
        third.insert(third.end(), out.begin() + 512, out.end());
    }
    expect_passed(third, talker);

    // It plays the output spectrum, whatever the microphones hear: here a constant.
    TestCar again;
    // Index 0 is the real part of bin 0, which has no frequency, so the synthesis yields a
    // constant. Four frames are run because four overlap in each output sample; before that the
    // sum isn't complete.
    again.common->outputSpectrum[0][0] = 512 * 1000;
    for (int frame = 0; frame < 4; ++frame) {
        TKV_AEC_HIGH_Process8ms(again.state.get(), again.common.get(), mic.data(), mic.data(), nullptr, nullptr,
                                again.scratch.data(), out.data(), 1);
    }
    EXPECT_THAT(std::span(out).first(128), Each(testing::AllOf(testing::Gt(1300), testing::Lt(1450))));
}

}  // namespace

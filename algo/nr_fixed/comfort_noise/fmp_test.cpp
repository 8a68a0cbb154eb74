/*
 * Runs FMP behind a real ANR on synthetic signals, and also on spectra filled with constants, to
 * check which spectrum leaves, how the floor moves and when noise is added. The Uplink fixture
 * owns the state and scratch memory and builds a new context for each frame. Its `run` imitates
 * the canceller by shifting `aecOut` down from a given time and setting the matching flags, then
 * applies ANR and FMP in the chain's order. The other tests write the common state themselves and
 * call `apply`, or a single stage, directly.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <span>

#include "algo/nr_fixed/comfort_noise/fmp_state.h"
#include "algo/nr_fixed/single_mic/test_anr.h"

using namespace signals;
using fixed_frame::Samples;
using fixed_frame::Spectrum;
using testing::Each;
using testing::ElementsAreArray;

namespace {

// Level 4 gives noise of (4 + 1) / 2 = 2.5 times the floor's magnitude, and a pull-down of -1
// keeps weaker speech bands from drawing the floor down.
constexpr AudioFmpParams kComfort = {.comfortNoiseOn = 1, .comfortLevel = 4, .skipOn = 0, .pullDown = -1};

// FMP behind an ANR, and in front of both a canceller that can only empty the spectrum.
class Uplink {
public:
    // The state lives in 64-bit words because it must start at a multiple of 8: 1336 bytes make
    // 167 of them, and 1448 make 181.
    explicit Uplink(int16_t rate_index = kRateIndex16k, const AudioFmpParams& params = kComfort)
        : anr(TestAnr::kUp, TestAnr::plain_tuning(), rate_index), memory_(fmp_state_bytes(rate_index) / sizeof(int64_t))
    {
        EXPECT_EQ(AudioFmpInit(&state(), rate_index != kRateIndex8k, kVoiceHandset), kFmpOk);
        EXPECT_EQ(AudioFmpSetParams(&state(), &params), kFmpOk);
    }

    AudioFmpState& state() { return *reinterpret_cast<AudioFmpState*>(memory_.data()); }
    AudioCommonState& common() { return anr.common(); }
    std::span<int32_t> words(int32_t* spectrum) { return {spectrum, static_cast<size_t>(common().fftLen + 2)}; }
    // As in the chain, over the main microphone's spectrum.
    int32_t* out() { return common().mic[0].spectrum; }

    int32_t apply(int8_t aec_on, int8_t nr_on, int8_t anr_on)
    {
        AudioFmpStruPara para;
        AudioFmpStruParaInit(&para, aec_on, nr_on, scratch_.data(), nullptr);
        return AudioFmpApply(&state(), &common(), anr_on, out(), &para);
    }

    // Each spectrum is told apart by its value and exponent.
    void mark_spectra()
    {
        std::ranges::fill(words(common().aecOut), 3000);
        std::ranges::fill(words(common().nrOut), 200);
        common().aecOutExp = 5;
        common().nrOutExp = 4;
    }

    // The canceller takes 60 dB from `emptied_from_s` on.
    Samples run(const Signal& mic, double emptied_from_s, int8_t anr_on = 1)
    {
        int frame = 0;
        return anr.frames.run_uplink({to_int16(mic)}, {}, [&] {
            // There are 100 frames a second, so 5 s empties from frame 500 on. Tests that pass 100
            // s end long before the limit and never have an emptied frame.
            const bool emptied = frame++ >= emptied_from_s * 100;
            anr.frames.skip_echo_canceller();
            common().refQuiet = emptied ? 0 : 1;
            common().aecWord = emptied ? 1 : 0;
            for (int32_t& word : words(common().aecOut)) {
                // Ten bits are a factor of 1024, which is 60.2 dB.
                word >>= emptied ? 10 : 0;
            }
            anr.apply();
            if (anr_on == 0 && emptied) {
                // A reducer that lets the echo back in, and takes it for speech.
                anr.frames.skip_reducer();
                // A flag of 0 makes `decide_hold` hold the floor, so the returned echo must not
                // raise it. It is written after `anr.apply()` and before FMP, which reads it.
                common().exchangeWords.noiseFlag = 0;
            }
            EXPECT_EQ(apply(1, 1, anr_on), kFmpOk);
            return Spectrum{out(), common().fmpWords.outExp};
        });
    }

    TestAnr anr;

private:
    std::vector<int64_t> memory_;
    std::vector<int32_t> scratch_ = std::vector<int32_t>(kFmpScratchBytes / sizeof(int32_t));
};

// The first set breaks all three limits and the second two, so the codes also show the order of
// the checks. After a failure the fixture's own parameters must come back. The accepted set stands
// last because it replaces them; its -7 shows that `skipOn` has no limits.
TEST(Fmp, ChecksItsParametersInOrderAndGivesThemBack)
{
    const struct {
        AudioFmpParams params;
        FmpCode code;
    } cases[] = {{{2, 0, 0, -2}, kFmpSwitchOutOfRange},
                 {{1, 0, 0, -2}, kFmpLevelOutOfRange},
                 {{1, 11, 0, 0}, kFmpLevelOutOfRange},
                 {{1, 10, 0, -2}, kFmpPullDownOutOfRange},
                 {{0, 10, -7, 127}, kFmpOk}};
    Uplink up;
    for (const auto& c : cases) {
        AudioFmpParams stored;
        EXPECT_EQ(AudioFmpSetParams(&up.state(), &c.params), c.code);
        EXPECT_EQ(AudioFmpGetParams(&up.state(), &stored), kFmpOk);
        EXPECT_EQ(std::memcmp(&stored, c.code == kFmpOk ? &c.params : &kComfort, sizeof(stored)), 0);
    }
    EXPECT_EQ(AudioFmpStruParaInit(nullptr, 0, 0, nullptr, nullptr), kFmpNoArgument);
}

// The tail guards lie at different places in the narrow and wide layouts, hence both rates. The
// untouched output is still all zeros, unlike either marked spectrum.
TEST(Fmp, ADamagedGuardLeavesTheOutputAlone)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k}) {
        Uplink up(rate_index);
        up.mark_spectra();
        fmp_tracks(up.state()).tailGuards[1] = 0;
        EXPECT_EQ(up.apply(0, 0, 0), kFmpGuardDamaged);
        EXPECT_THAT(up.words(up.out()), Each(0));
    }
}

// At a common scale the canceller's words are 3000 * 8 = 24000 and the reducer's 200 * 16 = 3200,
// so no bin looks emptied and the reducer's spectrum must leave unchanged even with comfort noise
// on.
TEST(Fmp, HandsOnTheRightSpectrumWithItsExponent)
{
    const struct {
        int8_t aecOn, nrOn, skipOn;
        int16_t aecState;
        int32_t value, exponent;
    } cases[] = {{0, 0, 0, 0, 200, 4}, {0, 1, 0, 0, 200, 4},  {1, 0, 0, 0, 3000, 5},
                 {1, 1, 0, 1, 200, 4}, {1, 1, 1, 1, 3000, 5}, {1, 1, 1, 0, 200, 4}};
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        for (const auto& c : cases) {
            Uplink up(rate_index, {.comfortNoiseOn = 1, .comfortLevel = 1, .skipOn = c.skipOn, .pullDown = 0});
            up.mark_spectra();
            up.common().aecState = c.aecState;
            ASSERT_EQ(up.apply(c.aecOn, c.nrOn, 0), kFmpOk);
            std::vector<int32_t> expected(up.words(up.out()).size(), c.value);
            if (rate_index == kRateIndex32k && c.nrOn == 1) {  // the upper half stays the reducer's
                // When the canceller's low half leaves with exponent 5, the reducer's upper words
                // are doubled from 200 to 400 to match it.
                std::fill(expected.begin() + 512, expected.end(), 200 << (c.exponent - 4));
            }
            EXPECT_THAT(up.words(up.out()), ElementsAreArray(expected));
            EXPECT_EQ(up.common().fmpWords.outExp, c.exponent);
        }
    }
}

// By 5 s the floor has had time to settle, as it may rise only after frame 250. Speech starts just
// when the canceller empties the spectrum, so what is measured from 5.2 s on is mostly the
// filled-in noise, compared with the background before 5 s.
TEST(Fmp, TheBackgroundKeepsItsLevelWhileTheCancellerEmptiesTheSpectrum)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        for (const int8_t anr_on : {1, 0}) {
            SCOPED_TRACE(testing::Message() << "rate index " << rate_index << ", ANR " << int{anr_on});
            Uplink up(rate_index);
            const int rate = up.anr.rate();
            const Signal mic = mix(noise(rate, 7, 1, -42, 0.8), followed_by(silence(rate, 5), speech(rate, 2, 2, -25)));
            const Samples out = up.run(mic, 5, anr_on);
            EXPECT_NEAR(level_db(out, rate, 5.2, 6.9), level_db(out, rate, 4, 4.9), 3);

            Uplink without(rate_index, {.comfortNoiseOn = 0, .comfortLevel = 4, .skipOn = 0, .pullDown = -1});
            if (rate_index != kRateIndex32k) {
                EXPECT_LT(level_db(without.run(mic, 5, anr_on), rate, 5.2, 6.9), level_db(out, rate, 4, 4.9) - 20);
            } else {
                // Words 1024 and 1025 are bin 512, the last of the 32 kHz spectrum.
                EXPECT_THAT(std::span(up.out() + 1024, 2), Each(0)) << "no echo in the last bin";
            }
        }
    }
}

// ANR works behind the canceller, and heeds what that says; the others heed the far end.
TEST(Fmp, EachKindOfReducerHasItsOwnFlagThatLeavesItAlone)
{
    // The two flags are set opposite to each other, so a reducer that heeded the wrong one would
    // fail. The canceller's zeros count as echo, and the start-up guess makes the floor at least
    // 1000 in this first frame, so there is a level to fill with.
    for (const int8_t anr_on : {1, 0}) {
        for (const int16_t canceller_says : {1, 0}) {
            Uplink up;
            up.mark_spectra();
            std::ranges::fill(up.words(up.common().aecOut), 0);
            std::ranges::fill(up.words(up.out()), 3000);
            std::ranges::fill(up.common().fmpWork.nrGainQ15, int16_t{32767});
            up.common().aecState = canceller_says;
            up.common().refQuiet = 1 - canceller_says;
            ASSERT_EQ(up.apply(1, 1, anr_on), kFmpOk);
            // Word 80 is the real part of bin 40. It keeps the reducer's 200 only if no noise was
            // written there.
            EXPECT_EQ(up.out()[80] == 200, anr_on == canceller_says) << +anr_on << " " << canceller_says;
        }
    }
}

TEST(Fmp, TheFloorIgnoresSpeechAndPublishesHowFarItStandsAbove)
{
    constexpr int kRate = 16000;
    Uplink up;
    // All three runs share one state, so the later ones start from the floor that this noise has
    // built.
    up.run(noise(kRate, 4, 1, -50), 100);
    const double floor_db = up.common().fmpWords.comfortDbQ15 / 32768.0;
    EXPECT_NEAR(floor_db, -50 - 15 + 6, 3) << "the reduced noise, with the 6 dB that the chain's high-pass takes";
    EXPECT_LT(up.common().fmpWords.speechToFloorQ11, 4 * 2048);

    up.run(mix(speech(kRate, 2.1, 3, -26), noise(kRate, 2.1, 2, -50)), 100);
    EXPECT_NEAR(up.common().fmpWords.comfortDbQ15 / 32768.0, floor_db, 4);
    up.run(tone(kRate, 0.05, 700, -26), 100);
    // The level is in Q11 dB, so the bound is 30 dB. The run ends inside the tone, which leaves a
    // loud frame as the last one published.
    EXPECT_GT(up.common().fmpWords.speechToFloorQ11, 30 * 2048);
}

// Pull-downs of -1, 63 and 127 weigh the speech by 0, 64 and 128 parts in 128. From a floor of
// 9000 and speech of 1000 this gives 9000, 5000 and 1000. The comfort level is near 1000 in each
// case, because it may not exceed the speech in its bin.
TEST(Fmp, ThePullDownTakesTheFloorToAWeakerBand)
{
    for (const auto& [pull_down, expected] : {std::pair<int8_t, int>{-1, 9000}, {63, 5000}, {127, 1000}}) {
        Uplink up(kRateIndex16k, {.comfortNoiseOn = 1, .comfortLevel = 1, .skipOn = 0, .pullDown = pull_down});
        int32_t* const floor = fmp_tracks(up.state()).floor;
        std::fill_n(floor, kFmpWideBands, 9000);
        const std::vector<int32_t> speech_magnitude(257, 1000);
        std::vector<int32_t> comfort(257);
        AudioFmpInterpolateSpeechMag(&up.state(), &up.common(), speech_magnitude.data(), comfort.data());
        EXPECT_NEAR(floor[7], expected, 1);
        EXPECT_THAT(comfort, Each(testing::AllOf(testing::Ge(999), testing::Le(1000))));
    }
}

TEST(Fmp, EveryFrameEntersThePhasesElsewhereAndEachHasUnitLength)
{
    Uplink up;
    for (const int offset : {25, 30, 31, 108}) {
        up.common().aecState = 1;  // so that no noise is made
        up.apply(1, 1, 1);
        // `skipOn` is 0 here, so the synthesis stage is entered in each frame, and the seed must
        // move on even when no noise is made.
        EXPECT_EQ(up.state().seed & 127, offset);
    }
    for (size_t i = 0; i < kFmpPhases; ++i) {
        ASSERT_NEAR(std::hypot(G_AUDIO_COMMON_PHASEPOSITIONCOSTAB[i], G_AUDIO_COMMON_PHASEPOSITIONSINTAB[i]), 32767, 1);
    }
}

}  // namespace

// The rules that raise and lower the estimate of the residual echo.
#include <gtest/gtest.h>

#include "algo/aec_fixed/test_decisions.h"

namespace {

using namespace aec_fixed;
using Powers = std::vector<int64_t>;

// 1.0 in Q28. An int32_t factor can therefore go up to just under 8.
constexpr int32_t kOneQ28 = 1 << 28;

std::vector<int32_t> factors_of(AudioAecState& state, int32_t base_q15)
{
    // AecResAdjustRatio2 changes factors that are all 1, so this fill is its precondition. The 28
    // passed below has to match kOneQ28.
    std::vector<int32_t> factors(kMaxBins, kOneQ28);
    AecResAdjustRatio2(&state, factors.data(), 28, base_q15);
    return factors;
}

TEST(FixedAecResidual, TheHandsetRaisesToThePredictionWithEchoAloneAndCapsInDoubleTalk)
{
    TestAec aec;
    // The prediction has kAecErlBins entries while the other arrays have kMaxBins, so the
    // adjustment must not read it from bin 128 on.
    const Powers far_power(kMaxBins, 8000000), predicted(kAecErlBins, 1000);
    const auto adjusted = [&](int64_t estimate) {
        // Each call begins with a fresh estimate, but the state carries over from one expectation
        // to the next.
        Powers res_echo(kMaxBins, estimate);
        AecResAdjusts(aec.state(), res_echo.data(), far_power.data(), predicted.data(), 0);
        // Bins 2 and 3 lie on either side of where raising begins, 127 and 128 on either side of
        // where the prediction ends.
        return Powers{res_echo[2], res_echo[3], res_echo[127], res_echo[128]};
    };
    EXPECT_EQ(adjusted(10), (Powers{10, 1000000, 1000000, 1000000}));  // nothing has been learnt

    // 11 is kErlRoughlyKnownFrames. Before that the expected floor was an eighth of the far end's
    // power, 8000000 / 8 = 1000000.
    aec->erl.erlUpdateCount = 11;
    aec->erl.erlGainMax = qn(1.0 / 64, kAecErlBits);
    aec->talk.singleTalk = 1;
    // Up to bin 127 the floor is the prediction raised by two bits, 1000 * 4. At bin 128 it is
    // 250000 = 8000000 / 64 * 2, twice what erlGainMax gives.
    EXPECT_EQ(adjusted(10), (Powers{10, 4000, 4000, 250000}));

    // singleTalk is still 1 from the case above, and the estimate is capped all the same.
    aec->talk.echoScene = kAecDoubleTalk;
    // The cap of 4000 reaches down to bin 2, which the raise left alone. Bin 128 has no prediction
    // and keeps its 80000.
    EXPECT_EQ(adjusted(80000), (Powers{4000, 4000, 4000, 80000}));
    aec->devMode = kVoiceHeadset;
    // The headset differs only above the prediction, where an eighth of the estimate stays: 80000
    // / 8.
    EXPECT_EQ(adjusted(80000), (Powers{4000, 4000, 4000, 10000}));
}

TEST(FixedAecResidual, HandsFreeFactors)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    aec->stats.errOverNoise = 1;
    aec->stats.cohFarMicLow = 21000;
    aec->stats.farMuteHold = 5;
    // The fills overlap and run from the widest to the narrowest, so their order matters. Bins 0
    // to 13 end at 0.01 (2684355 in Q28), 14 to 19 at 1 and the rest at 2.
    std::vector<int32_t> expected(kMaxBins, 2 * kOneQ28);
    std::fill_n(expected.begin(), 20, kOneQ28);
    std::fill_n(expected.begin(), 14, 2684355);
    EXPECT_EQ(factors_of(*aec.state(), 32768), expected);

    // In double talk: what has been learnt, times the band's threshold, times the base.
    aec->stats.errOverNoise = 0;
    aec->talk.echoScene = kAecDoubleTalk;
    aec->erl.erlUpdateCount = 21;
    // With 1/16 learnt in each bin, a factor is easily read in sixteenths: gain 1, times the
    // band's threshold, times the base of 2 passed below.
    std::fill_n(aec->erl.hfErlGain, kMaxBins, qn(1.0 / 16, kAecErlBits));
    std::ranges::copy(std::array{qn(1, 15), qn(2, 15), qn(20, 15), qn(3, 15)}, aec->erl.erlBandThr);
    const std::vector<int32_t> factors = factors_of(*aec.state(), 65536);
    // Bin 9 keeps its 1. Bins 20 and 77 get 1 * 2 sixteenths, 78 gets 2 * 2 and 218 gets 3 * 2. At
    // bin 97 the product is 20 * 2 = 40, which is limited to 16, a factor of 1. Bin 10 gets half
    // of what bin 20 does, and bin 219 four times what 218 does, so there the factor may exceed 1.
    for (const auto& [bin, sixteenths] :
         {std::pair(9, 16), {10, 1}, {20, 2}, {77, 2}, {78, 4}, {97, 16}, {218, 6}, {219, 24}}) {
        EXPECT_EQ(factors[static_cast<size_t>(bin)], kOneQ28 / 16 * sixteenths) << bin;
    }
}

TEST(FixedAecResidual, ABandsThresholdIsItsEchoAboveTheParameterInUnitsOfFiveDb)
{
    AudioAecTuning tuning = TestAec::plain_tuning();
    // The levels below start at 50 dB, 10 dB under this parameter, so the second band should end
    // at the least threshold.
    tuning.erlThB = 60;
    TestAec aec(tuning, kVoiceHandsFree);
    aec->talk.singleTalkStrong = 1;
    aec->stats.farDb = db_q8(70);
    std::ranges::fill(aec->erl.erlBandLevel, db_q8(50));
    AecErlTh2(aec.state(), Powers(kMaxBins).data());
    // 98304 is 3.0 in Q15, three units of 5 dB. The second band shows the floor of 1.0, 32768.
    EXPECT_EQ(aec->erl.erlBandThr[0], 98304);
    EXPECT_EQ(aec->erl.erlBandThr[1], 32768);
}

TEST(FixedAecResidual, NoticesAJumpOfTheResidualUntilItFallsBack)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    aec->stats.farMidDb = db_q8(70);
    // All calls work on one state, so the expectations below form a single timeline and can't be
    // reordered.
    const auto after = [&](int frames, double level_db, int32_t correlation_q31 = q31(0.8)) {
        // The same power in each bin. 480 * 16384 is the power that reads as 0 dB here, so 70 dB
        // is about 7.9e13, well within int64_t.
        const Powers power(kMaxBins, static_cast<int64_t>(std::pow(10, level_db / 10) * 480 * 16384));
        for (int frame = 0; frame < frames; ++frame) {
            AecErlChange(aec.state(), power.data(), correlation_q31);
        }
        return aec->erlChange.erlChangeState;
    };
    EXPECT_EQ(after(500, 45), kAecErlSteady);
    // The same 100 frames at 70 dB as in the next line, but with a correlation just below zero.
    // Only the correlation keeps them from being taken for a jump.
    EXPECT_EQ(after(100, 70, -1), kAecErlSteady);  // hiss doesn't count
    EXPECT_EQ(after(100, 70), kAecErlJumps);
    // If the level stays up, the jump settles into the raised state, which the learning rules
    // treat differently.
    EXPECT_EQ(after(200, 70), kAecErlRaised);
    // 55 dB is enough of a fall, although it is still 10 dB above the level at the start.
    EXPECT_EQ(after(100, 55), kAecErlSteady);
}

// The far end talks alone and at its usual level, and the ERL gain is known.
void echo_alone(AudioAecState& state)
{
    // This is the base from which the rows of the decision table depart. The two far-end levels
    // are equal so that a row can upset "usual level" by changing farDb alone.
    AecStatistics& s = state.stats;
    s.farDb = s.farSpeechDb = db_q8(70);
    s.errNoiseHyst = 1;
    state.talk.singleTalkStrong = 1;
    state.erl.erlUpdateCount = 21;
}

// How much of the ERL gain stays when this frame's is so far from it, and how far the error's own ratio has risen.
template <int kRiseDb, int kErrorRiseDb = 0>
int64_t keep(AudioAecState& state)
{
    // The learnt levels stay at -40 dB and only this frame's move, so keep<4> compares -36 with
    // -40. The rises are template arguments because the table holds plain functions that take just
    // the state.
    return AecErlUpdateAlpha(&state, db_q8(-40 + kRiseDb), db_q8(-40), db_q8(-40 + kErrorRiseDb), db_q8(-40));
}

// Of the estimate at 1.6 kHz.
int64_t factor(AudioAecState& state)
{
    // The order matters: the ratio step needs factors that are all 1, and the second step works on
    // its result. The base of 32768 is 1.0 in Q15 and adds nothing.
    std::vector<int32_t> factors = factors_of(state, 32768);
    AecResAdjustAlfa(&state, factors.data());
    // A bin is 4000 / 128 = 31.25 Hz wide, so bin 51 lies at 1594 Hz.
    return factors[51];
}

int64_t diverged(AudioAecState& state)
{
    AecHfDiverge(&state, Powers(kAecErlBins, int64_t{1} << 40).data());  // 51 dB
    // AecHfDiverge returns nothing, so its verdict is read from the flag, which is also its memory
    // from the frame before.
    return state.erl.filterDiverged;
}

TEST(FixedAecResidual, Decisions)
{
    using State = AudioAecState;
    constexpr int64_t kFrozen = INT32_MAX;
    // Both fields have to change, since echo_alone leaves singleTalkStrong set.
    constexpr auto near_talk = [](State& s) { s.talk.singleTalkStrong = 0, s.talk.echoScene = kAecDoubleTalk; };
    constexpr auto nothing = [](State&) {};
    // A row has a name, the device mode, a change to the base state, the function that is asked
    // and its expected result. Many neighbours differ in one input and so enclose a threshold:
    // hands-free, a rise of 4 keeps 0.9 while 7 freezes.
    const AecDecision decisions[] = {
        // ---- How fast the ERL gain is learnt: handset and headset ----
        {"the first one is taken whole", kVoiceHandset, [](State& s) { s.erl.erlUpdateCount = 0; }, keep<1>, 0},
        {"then it moves", kVoiceHandset, nothing, keep<1>, q31(0.9)},
        {"falls are taken fast", kVoiceHandset, nothing, keep<-1>, q31(0.6)},
        {"a rise is suspect", kVoiceHandset, nothing, keep<4>, q31(0.99)},
        {"unless it surely is echo", kVoiceHandset, [](State& s) { s.stats.cohFarMicMax = q15(0.95); }, keep<4>,
         q31(0.9)},
        {"the far end is not at its usual level", kVoiceHeadset, [](State& s) { s.stats.farDb = db_q8(86); }, keep<1>,
         kFrozen},
        {"the error is no more than noise", kVoiceHandset, [](State& s) { s.stats.errNoiseHyst = 0; }, keep<-1>,
         kFrozen},
        {"the near end talks", kVoiceHandset, near_talk, keep<-1>, kFrozen},
        {"at the ear, what is too weak for a talker is echo", kVoiceHandset,
         [](State& s) { s.talk.singleTalkStrong = 0; }, keep<-1>, q31(0.6)},
        {"and only there", kVoiceHeadset, [](State& s) { s.talk.singleTalkStrong = 0; }, keep<-1>, kFrozen},

        // ---- Hands-free ----
        {"a large rise is a talker", kVoiceHandsFree, nothing, keep<7>, kFrozen},
        {"a smaller one may be", kVoiceHandsFree, nothing, keep<4>, q31(0.9)},
        {"the residual's level has risen with it", kVoiceHandsFree, [](State& s) { s.erlChange.erlSmooth = db_q8(2); },
         keep<7>, q31(0.9)},
        {"the error says so too", kVoiceHandsFree, nothing, keep<1, 4>, q31(0.98)},
        {"loudly", kVoiceHandsFree, nothing, keep<1, 7>, kFrozen},
        {"the volume has been turned up", kVoiceHandsFree, [](State& s) { s.erlChange.erlChangeState = kAecErlRaised; },
         keep<7>, q31(0.6)},

        // ---- The factors of the estimate, hands-free ----
        {"echo alone", kVoiceHandsFree, nothing, factor, kOneQ28},
        {"the far end's first word", kVoiceHandsFree, [](State& s) { s.stats.farMuteHold = 2; }, factor, 2 * kOneQ28},
        {"the volume has been turned up", kVoiceHandsFree,
         [](State& s) { s.talk.echoScene = kAecDoubleTalk, s.erlChange.erlChangeState = kAecErlJumps; }, factor,
         2 * kOneQ28},
        {"the filters have diverged", kVoiceHandsFree, [](State& s) { s.erl.filterDiverged = 1; }, factor, 2 * kOneQ28},
        {"under the near talker", kVoiceHandsFree,
         [](State& s) { s.erl.filterDiverged = 1, s.talk.echoScene = kAecDoubleTalk; }, factor, kOneQ28},
        {"the far end doesn't explain a loud error", kVoiceHandsFree, [](State& s) { s.stats.lowCohErr = 1; }, factor,
         kOneQ28 / 8},

        // ---- Divergence, hands-free ----
        {"little is removed from a loud residual", kVoiceHandsFree,
         [](State& s) { s.residual.resPeakDb = db_q8(71), s.residual.resPeakRatioDb = db_q8(14); }, diverged, 1},
        {"enough is", kVoiceHandsFree,
         [](State& s) { s.residual.resPeakDb = db_q8(71), s.residual.resPeakRatioDb = db_q8(15); }, diverged, 0},
        {"it lasts until the residual is calm", kVoiceHandsFree,
         [](State& s) {
             // The flag is set beforehand to test leaving the diverged state. A peak of 66 dB
             // holds it even with 21 dB removed.
             s.erl.filterDiverged = 1;
             s.residual.resPeakDb = db_q8(66);
             s.residual.resPeakRatioDb = db_q8(21);
         },
         diverged, 1},
        {"and much is removed", kVoiceHandsFree,
         [](State& s) {
             s.erl.filterDiverged = 1;
             // 2 dB less than in the row before clears the flag, so the peak's limit for leaving
             // lies between 64 and 66 dB.
             s.residual.resPeakDb = db_q8(64);
             s.residual.resPeakRatioDb = db_q8(21);
         },
         diverged, 0},
    };
    expect_decisions(echo_alone, decisions);
}

TEST(FixedAecResidual, FiltersThatFindFarLessThanIsPredictedCountAsDiverged)
{
    TestAec aec;
    aec->erl.erlUpdateCount = 11;
    aec->stats.farDb = db_q8(70);
    // The flag stays in the state between calls, which the third expectation relies on.
    const auto diverged = [&](int64_t predicted, int64_t found) {
        AecFilterDiverge(aec.state(), Powers(kAecErlBins, predicted << 20).data(),
                         Powers(kAecErlBins, found << 20).data());
        return aec->erl.filterDiverged;
    };
    // The flag is set between 7 and 9 times as much predicted as found. Once set, equal powers
    // don't clear it; three times as much found as predicted does.
    EXPECT_EQ(diverged(7, 1), 0);
    EXPECT_EQ(diverged(9, 1), 1);
    EXPECT_EQ(diverged(1, 1), 1);
    EXPECT_EQ(diverged(1, 3), 0);
}

}  // namespace

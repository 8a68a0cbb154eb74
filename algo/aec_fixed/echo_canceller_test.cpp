// The canceller's operations: parameters, refusals, guards, and what it tells the chain.
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "algo/aec_fixed/test_canceller.h"

namespace {

using Tuning = AudioAecTuning;

// Drives the canceller's C calls through a TestAec, which owns the state's memory and can run
// whole signals through the chain. The first tests hand over parameter records and look at the
// decoded tuning, the codes of refused calls and the guard words in the raw memory. The later ones
// run frames and read the results from the state and from the common record that the chain shares.
// A state has to be initialised and then given parameters before it can be applied, and the tests
// of refusals break that order on purpose.
TEST(FixedAec, DecodesARecordAndGivesItBack)
{
    constexpr uint8_t kBytes[] = {0x14, 0x03, 0x1b, 0x5b, 0x54, 0x42, 0x00, 0x40, 0xa3, 0x07, 0x19, 0x05, 0x0a,
                                  0x96, 0x3c, 0x00, 0x54, 0x76, 0x4f, 0xe0, 0x60, 0x05, 0x03, 0x12, 0x92, 0x59};
    auto record = std::bit_cast<AudioAecParams>(kBytes);
    TestAec aec;
    // The starting value differs from the 15360 expected below, so that check can't pass on a
    // value left from before.
    EXPECT_EQ(aec->thresholds.toneFarEndDbQ8, 15000);
    ASSERT_EQ(AudioAecSetParams(aec.state(), &record), kAecOk);

    const Tuning& t = aec->tuning;
    // Both references point into the state, so they also show what a later record changes.
    const AecThresholds& h = aec->thresholds;
    using Values = std::vector<int>;
    EXPECT_EQ(Values(t.hnlmUpExp, t.hnlmUpExp + 6), (Values{13, 12, 11, 10, 9, 8}));
    EXPECT_EQ((Values{t.erlThA, t.erlThB, t.erlThC, t.erlThD}), (Values{35, 30, 25, 20}));
    EXPECT_EQ((Values{h.toneFarEndDbQ8, h.quietSmoothedDbQ8, h.quietFrameDbQ8, h.muteRemovedDbQ8, h.nearPresentQ15}),
              (Values{15360, 5120, 6400, 3840, 8192}));
    // Shares in Q15: 16384 is 0.5, 32767 just under 1, 8192 is 0.25 and 19660 is 0.6.
    EXPECT_EQ((Values{h.spareErrMicPeakQ15, h.spareFarMicQ15, h.nearTalkFarMicQ15, h.nearTalkErrMicQ15}),
              (Values{16384, 32767, 8192, 19660}));
    EXPECT_EQ((Values{t.hnlmFlagA, t.refSwap, t.resMode, t.kalmanAlways, t.nlmsRefilter, t.nlmsStepMode}),
              (Values{1, 1, 3, 1, 1, 2}));
    EXPECT_EQ(aec->refDelay, 320);
    EXPECT_EQ(aec->linear.channel[0].partCount, 4);
    // The delay is kept in samples, so the same tuning gives half as many at 8 kHz: 320 at 16 kHz
    // and 160 here are both 20 ms.
    EXPECT_EQ(TestAec(t, kVoiceHandset, kRateIndex8k)->refDelay, 160);

    AudioAecParams back{};
    ASSERT_EQ(AudioAecGetParams(aec.state(), &back), kAecOk);
    // Comparing raw bytes also covers bits that none of the checks above looks at.
    EXPECT_EQ(std::memcmp(&back, kBytes, sizeof(back)), 0);

    record.dtdFarLevel = 0x100;
    ASSERT_EQ(AudioAecSetParams(aec.state(), &record), kAecOk);
    EXPECT_EQ(h.toneFarEndDbQ8, 15360);
}

TEST(FixedAec, RefusesTheFirstFieldOutOfRangeAndStoresNothing)
{
    Tuning t{};
    // The rows run against the order in which the fields are checked, which the second loop relies
    // on. A range need not be a plain upper bound: dtdFarLevel takes 0x17F, which is 383, and
    // refuses the smaller 128.
    const struct {
        int16_t* field;
        int16_t last, refused;
        AudioAecCode code;
    } limits[] = {
        {&t.partitionsExtra, 2, 3, kAecPartitionsOutOfRange},
        {&t.postStepD, 14, 15, kAecPostStepDOutOfRange},
        {&t.postStepC, 14, 15, kAecPostStepCOutOfRange},
        {&t.resMode, 6, 7, kAecResModeOutOfRange},
        {&t.postByteD, 14, 15, kAecPostByteDOutOfRange},
        {&t.postByteC, 128, 129, kAecPostByteCOutOfRange},
        {&t.postStepB, 14, 15, kAecPostStepBOutOfRange},
        {&t.refSwap, 1, 32, kAecRefSwapOutOfRange},
        {&t.postStepA, 14, 15, kAecPostStepAOutOfRange},
        {reinterpret_cast<int16_t*>(&t.dtdFarLevel), 0x17F, 128, kAecDtdFarLevelOutOfRange},
        {&t.dtdPeakMin, 21, 22, kAecDtdPeakMinOutOfRange},
        {&t.resEstLevel, 32767, -1, kAecResEstLevelOutOfRange},
        {&t.hnlmUpExp[5], 23, 24, kAecHnlmUpExpOutOfRange},
        {&t.refDelayMs, 60, 61, kAecRefDelayOutOfRange},
    };
    for (const auto& limit : limits) {
        *limit.field = limit.last;
    }
    TestAec aec(t);
    // Taken after the set with all fields at their limits went in, so any trace of a refused
    // record shows as a difference.
    const std::vector<int64_t> before = aec.memory;
    // From the last field to the first, each spoilt one taking the word from those behind it.
    for (const auto& limit : limits) {
        *limit.field = limit.refused;
        // Fields spoilt earlier stay spoilt. On the third turn partitionsExtra, postStepD and
        // postStepC are all wrong, and postStepC must be the one reported.
        const AudioAecParams record = aec_pack_params(t);
        EXPECT_EQ(AudioAecSetParams(aec.state(), &record), limit.code);
    }
    EXPECT_EQ(aec.memory, before);
}

TEST(FixedAec, AsksForItsOperationsInOrder)
{
    TestAec aec;
    AudioAecParams record{};
    // The memory is made of int64_t words, so 4 bytes further on the address is no longer a
    // multiple of 8.
    auto* const crooked = reinterpret_cast<AudioAecState*>(reinterpret_cast<uint8_t*>(aec.state()) + 4);
    for (AudioAecState* const state : {crooked, static_cast<AudioAecState*>(nullptr)}) {
        EXPECT_EQ(AudioAecInit(state, 1, 0, 0), kAecBadPointer);
        EXPECT_EQ(AecApplyCheck(state), kAecBadPointer);
    }
    EXPECT_EQ(AudioAecSetParams(nullptr, &record), kAecNotInitialised);
    EXPECT_EQ(AudioAecGetParams(nullptr, &record), kAecNotConfigured);
    // The refused calls above must have left this configured state usable.
    EXPECT_EQ(aec.apply(), kAecOk);

    // A fresh start takes the configuration away, so parameters have to be set again before the
    // next frame.
    ASSERT_EQ(AudioAecInit(aec.state(), 1, 0, 0), kAecOk);
    EXPECT_EQ(aec.apply(), kAecNotConfigured);
    EXPECT_EQ(AudioAecGetParams(aec.state(), &record), kAecNotConfigured);

    // Zeroed memory is neither initialised nor configured and has no guards. The three answers
    // differ because the calls test in different orders: GetParams looks at the guards before the
    // configuration, apply the other way round.
    std::ranges::fill(aec.memory, 0);
    EXPECT_EQ(AudioAecSetParams(aec.state(), &record), kAecNotInitialised);
    EXPECT_EQ(AudioAecGetParams(aec.state(), &record), kAecGuardDamaged);
    EXPECT_EQ(aec.apply(), kAecNotConfigured);
}

TEST(FixedAec, NoticesEveryGuardWordUpToTheBlocksLast)
{
    for (const auto& [rate_index, guards] : {std::pair(kRateIndex8k, 20), {kRateIndex16k, 21}}) {
        TestAec aec(TestAec::plain_tuning(), kVoiceHandset, rate_index);
        // Guards are 32-bit words and the memory is counted in 64-bit ones, hence twice the size.
        const std::span words(reinterpret_cast<uint32_t*>(aec.state()), 2 * aec.memory.size());
        EXPECT_EQ(std::ranges::count(words, kGuardWord), guards);
        // With a guard as the last word, a write that runs off the final block meets it before
        // leaving the memory.
        EXPECT_EQ(words.back(), kGuardWord);
        const AudioAecParams record{};
        for (uint32_t& word : words) {
            if (word == kGuardWord) {
                word = 0;
                EXPECT_EQ(aec.apply(), kAecGuardDamaged);
                EXPECT_EQ(AudioAecSetParams(aec.state(), &record), kAecGuardDamaged);
                // Put back before the next turn, or this damage would hide whether the next guard
                // is noticed.
                word = kGuardWord;
            }
        }
    }
}

// Each of these would reach outside the state, for the address sanitizer to see.
TEST(FixedAec, CancelsWithOneReferenceWhateverTheSetSaysOfASecondOrOfDelays)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k}) {
        for (const int16_t delay_ms : {int16_t{-128}, int16_t{60}}) {
            Tuning tuning = TestAec::plain_tuning();
            tuning.refSwap = 1;
            tuning.refDelayMs = delay_ms;
            TestAec aec(tuning, kVoiceHandsFree, rate_index);
            aec.frames.set_param(TestAec::common_param(true));
            const signals::Signal far_end = signals::noise(aec.rate(), 1, 1, -20);
            // The echo comes 20 ms after the configured delay, and a negative delay counts as
            // none: 20 ms for -128 and 80 ms for 60.
            const size_t late = signals::samples_in(0.02 + std::max<int>(delay_ms, 0) / 1000.0, aec.rate());
            aec.run(signals::delayed(signals::scaled(far_end, -6), late), far_end, far_end);
            EXPECT_GT(aec->stats.micErrDiffDb, fix::db_q8(15)) << rate_index << " " << delay_ms;
            // Recovers the partition from its ring slot. Adding 5 keeps the remainder from going
            // negative: peak slot 1 and newest slot 4 give (1 - 4 + 5) % 5 = 2.
            EXPECT_EQ((aec->linear.peakSlot - aec->linear.channel[0].ringSlot + 5) % 5, 2);
        }
    }
}

TEST(FixedAec, HearsFromTheChainOfAChangedAndOfABlockedMicrophone)
{
    TestAec aec;
    AudioCommonState& common = aec.common();
    // One cause at a time on the same canceller, so a flag that sticks is caught: commonPostFlag
    // must be back at 0 on the third turn.
    for (const auto& [changed, blocked, blocked_beyond_levels] :
         {std::tuple(0, 0, 0), {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
        common.mcPulse = changed;
        common.micBlockedA[0] = blocked;
        common.micBlockedB[0] = blocked_beyond_levels;
        ASSERT_EQ(aec.apply(), kAecOk);
        EXPECT_EQ(aec->commonPostFlag, changed);
        EXPECT_EQ(aec->nrNoiseFlag, blocked | blocked_beyond_levels);
    }
}

TEST(FixedAec, TellsTheChainOfTheFarEndAndOfWhatTheFiltersRemoved)
{
    TestAec aec;
    const AudioCommonState& common = aec.common();
    const signals::Signal far_end =
        signals::followed_by(signals::silence(16000, 0.6), signals::noise(16000, 3, 1, -20));
    const signals::Signal room = signals::noise(16000, 3.6, 2, -70);
    std::vector<int> active, ratio_q15;
    aec.after_frame = [&] {
        active.push_back(common.aecDt);
        ratio_q15.push_back(common.upExport[40]);
    };
    aec.run(signals::mix(far_end, room), far_end);
    // If the far end were never reported, find would return the end and the count of frames would
    // fail the comparison.
    EXPECT_EQ(std::ranges::find(active, 1) - active.begin(), 70);
    // Still in the silence, the error is the microphone almost unchanged: 32700 is 0.998 in Q15.
    EXPECT_GT(ratio_q15[50], 32700);
    EXPECT_LT(std::accumulate(ratio_q15.end() - 20, ratio_q15.end(), 0) / 20, fix::q15(0.2));
    // The microphone is the far end itself, and so is the spectrum that is handed on.
    const int32_t mic_word = fix::shr32(common.mic[0].spectrum[80], common.mic[0].exponent - common.aecOutExp);
    // Word 80 opens the pair of bin 40, the bin watched above. The two spectra have different
    // exponents, so the microphone's word is shifted to that of aecOut first.
    EXPECT_NEAR(common.farSpec[80], mic_word, 0.02 * std::abs(mic_word));
}

}  // namespace

// The canceller's operations: what they refuse, what they store, and what they do to
// spectra that need no learning.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "algo/aec_float/test_canceller.h"

namespace {

using namespace aec_float;
using Params = AudioVqeAecParams;

// Each fault is added to all before it, and the latest is the one reported.
TEST(FloatAec, ChecksEveryFieldAndReportsTheLastFault)
{
    // Starts from a valid set for two references. As faults pile up, the calls below must stand in
    // the order in which the check tests the fields, which is not quite that of the codes: the
    // gains (-48) precede dualOutput (-46), and cepScaleTenths (-65) comes last.
    Params p = AUDIO_VQE_AEC_CFG_TAB;
    EXPECT_EQ(AudioVqeAecCheck(nullptr, 2), kVqeAecCheckNoParams);
    EXPECT_EQ(AudioVqeAecCheck(&p, 2), 0);
    // The same set fails with one reference, because klmRef of stage 1 names the second. The minus
    // 1 marks the second value of a pair.
    EXPECT_EQ(AudioVqeAecCheck(&p, 1), kVqeAecBadKlmRef - 1);

    // The value is cast to the field's own type, so it must fit there: 10001 does in 16 bits. The
    // fault is left in place for the calls that follow.
    const auto spoil = [&](auto& field, int value, int32_t code) {
        field = static_cast<std::remove_reference_t<decltype(field)>>(value);
        EXPECT_EQ(AudioVqeAecCheck(&p, 2), code);
    };
    // Both values of a pair are spoilt in turn, often one below the range and one above it, so
    // that both ends are tested.
    const auto spoil_pair = [&](auto& pair, int first, int second, int32_t code) {
        spoil(pair[0], first, code);
        spoil(pair[1], second, code - 1);
    };
    spoil(p.nlpOn, 2, kVqeAecBadNlpOn);
    spoil(p.stageCount, 0, kVqeAecBadStageCount);
    spoil(p.multiRefMode, 2, kVqeAecBadMultiRefMode);
    spoil(p.refMixMode, 3, kVqeAecBadRefMixMode);
    spoil(p.refMixGainPct, 10001, kVqeAecBadRefMixGain);
    spoil(p.refDelayMs, 301, kVqeAecBadRefDelay);
    spoil_pair(p.klmFactorFloorLoPct, 0, 101, kVqeAecBadFactorFloorLo);
    spoil_pair(p.klmFactorFloorHiPct, 0, 101, kVqeAecBadFactorFloorHi);
    spoil_pair(p.klmCovFloorLo, 0, 10001, kVqeAecBadCovFloorLo);
    spoil_pair(p.klmCovFloorHi, 0, 10001, kVqeAecBadCovFloorHi);
    spoil(p.klmSplitHz, 8001, kVqeAecBadSplit);
    spoil_pair(p.stageGainPct, 0, 10001, kVqeAecBadStageGain);
    spoil_pair(p.dualOutput, 2, 2, kVqeAecBadDualOutput);
    spoil_pair(p.nlmsParts, 31, 31, kVqeAecBadNlmsParts);
    spoil_pair(p.klmParts, 31, 31, kVqeAecBadKlmParts);
    spoil_pair(p.nlmsRef, 2, 2, kVqeAecBadNlmsRef);
    spoil_pair(p.klmRef, 2, 2, kVqeAecBadKlmRef);
    // Needs a value above the upper edge in the table. The next line lifts that edge to 8001,
    // which ends the reversal and leaves only the fault of an edge beyond 8000.
    spoil(p.noiseBandLoHz, 181, kVqeAecNoiseBandReversed);
    spoil(p.noiseBandHiHz, 8001, kVqeAecNoiseBandTooHigh);
    spoil(p.pfSwitch, 2, kVqeAecBadPfSwitch);
    spoil(p.erlCoefA, 0, kVqeAecBadErlCoefA);
    spoil(p.erlCoefB, 10001, kVqeAecBadErlCoefB);
    spoil(p.erlCoefC, 0, kVqeAecBadErlCoefC);
    // With two references 31 partitions each make 62, above the 60 allowed in all; 30 each would
    // just fit.
    spoil(p.partsPerRef, 31, kVqeAecTooManyPartsPerRef);
    spoil(p.resCoef, 0, kVqeAecBadResCoef);
    spoil(p.resSwitch, 2, kVqeAecBadResSwitch);
    spoil(p.cepScaleTenths, 9, kVqeAecBadCepScale);
}

TEST(FloatAec, InitRefusesWhatItHasNoRoomFor)
{
    // Init has already run on this state, so the last line can show that it still works after all
    // the refusals. Each call has a single fault, which keeps the expected code independent of the
    // order of checks.
    TestCanceller aec({});
    AudioVqeAecState* const state = &aec.state;
    EXPECT_EQ(AudioVqeAecInit(nullptr, 1, 1, 1, 1024, 256), kVqeAecInitNoState);
    EXPECT_EQ(AudioVqeAecInit(shifted(state, 4), 1, 1, 1, 1024, 256), kVqeAecInitStateMisaligned);
    EXPECT_EQ(AudioVqeAecInit(state, 3, 1, 1, 1024, 256), kVqeAecTooManyReferences);
    EXPECT_EQ(AudioVqeAecInit(state, 1, 0, 0, 1024, 256), kVqeAecBadMicrophoneCount);
    EXPECT_EQ(AudioVqeAecInit(state, 1, 3, 1, 1024, 256), kVqeAecBadMicrophoneCount);
    EXPECT_EQ(AudioVqeAecInit(state, 1, 1, 2, 1024, 256), kVqeAecTooManyOutputs);
    EXPECT_EQ(AudioVqeAecInit(state, 1, 1, 1, 1024, 15), kVqeAecBadFrameLength);
    // One sample more than the longest window. The 15 above is one less than a millisecond.
    EXPECT_EQ(AudioVqeAecInit(state, 1, 1, 1, 1024, 1025), kVqeAecBadFrameLength);
    EXPECT_EQ(AudioVqeAecInit(state, 1, 1, 1, 2048, 256), kVqeAecBadFftLength);
    // A frame of 256 has a window of 1024 samples, which 512 points cannot hold.
    EXPECT_EQ(AudioVqeAecInit(state, 1, 1, 1, 512, 256), kVqeAecBadFftLength);
    EXPECT_EQ(aec.apply(), 0) << "a refused Init leaves the state alone";
}

TEST(FloatAec, HandsBackTheParametersInForce)
{
    TestCanceller aec({.refs = 2});
    Params got = {};
    // A mark in the one byte that GetParams leaves alone.
    got.reserved = 77;
    ASSERT_EQ(AudioVqeAecGetParams(&aec.state, &got), 0);
    EXPECT_EQ(got.reserved, 77);
    EXPECT_EQ(got.klmSplitHz, 1200);
    // Bin 192 of a 1024-point transform at 16 kHz is 192 * 16000 / 1024 = 3000 Hz. This record
    // doesn't follow the 1200 Hz handed back above, which would lie near bin 77.
    EXPECT_EQ(aec.state.klmRecords[0][1].splitBin, 192) << "3000 Hz";
    EXPECT_EQ(aec.state.stageBlocks[0][1].inputGain, 0.01f);

    Params set = AUDIO_VQE_AEC_CFG_TAB;
    set.multiRefMode = 1;
    // Matches the mark that `got` still carries. Without it the comparison of whole structs below
    // would fail on that byte.
    set.reserved = 77;
    ASSERT_EQ(AudioVqeAecSetParams(&aec.state, &set), 0);
    // Differs from `set` in multiRefMode too, so the comparison would also show a refused set that
    // had been stored in part.
    Params bad = AUDIO_VQE_AEC_CFG_TAB;
    bad.resSwitch = 2;
    EXPECT_EQ(AudioVqeAecSetParams(&aec.state, &bad), kVqeAecBadResSwitch);
    ASSERT_EQ(AudioVqeAecGetParams(&aec.state, &got), 0);
    // With multiRefMode a single stage is in force, and GetParams reports that instead of what was
    // handed in.
    set.stageCount = 1;
    EXPECT_EQ(std::memcmp(&got, &set, sizeof(set)), 0);

    EXPECT_EQ(AudioVqeAecSetParams(nullptr, &set), kVqeAecSetNoState);
    // Both arguments are wrong here: the state's fault is reported before that of the parameters.
    EXPECT_EQ(AudioVqeAecSetParams(shifted(&aec.state, 4), nullptr), kVqeAecSetStateMisaligned);
    EXPECT_EQ(AudioVqeAecSetParams(&aec.state, nullptr), kVqeAecSetNoParams);
    EXPECT_EQ(AudioVqeAecSetParams(&aec.state, shifted(&set, 4)), kVqeAecSetParamsMisaligned);
    EXPECT_EQ(AudioVqeAecGetParams(nullptr, &got), kVqeAecGetNoState);
    EXPECT_EQ(AudioVqeAecGetParams(shifted(&aec.state, 4), nullptr), kVqeAecGetStateMisaligned);
    EXPECT_EQ(AudioVqeAecGetParams(&aec.state, nullptr), kVqeAecGetNoParams);
    EXPECT_EQ(AudioVqeAecGetParams(&aec.state, shifted(&got, 4)), kVqeAecGetParamsMisaligned);
    // Comes after the other cases, because from here on the state counts as not initialised.
    aec.state.tag = 0;
    EXPECT_EQ(AudioVqeAecSetParams(&aec.state, &set), kVqeAecNotInitialised);
    EXPECT_EQ(AudioVqeAecGetParams(&aec.state, &got), kVqeAecNotInitialised);

    const AudioVqeAecVersion* version = nullptr;
    EXPECT_EQ(AudioVqeAecGetVersion(nullptr), kVqeAecVersionNoPointer);
    ASSERT_EQ(AudioVqeAecGetVersion(&version), 0);
    EXPECT_EQ(version->number, 40);
}

TEST(FloatAec, RefusesAFrameThatLacksAnyBufferItWouldUse)
{
    TestCanceller aec({.mics = 2, .refs = 2, .bands = 3});
    // Leaves the second microphone without an output, for the case below in which its spectrum is
    // still needed.
    aec_set_counts(&aec.state, 1, 2, 2);
    // Both operations share their checks and must give the same codes, except for the guard words.
    for (const auto operation : {AudioVqeAecApply, AudioVqeAecRefAddWinApply}) {
        float* const scratch = aec.scratch.data();
        EXPECT_EQ(operation(nullptr, &aec.mics, &aec.refs, &aec.out, scratch), kVqeAecApplyNoState);
        EXPECT_EQ(operation(shifted(&aec.state, 4), nullptr, nullptr, nullptr, scratch), kVqeAecApplyStateMisaligned);
        EXPECT_EQ(operation(&aec.state, nullptr, &aec.refs, &aec.out, scratch), kVqeAecNoMicrophoneRecord);
        EXPECT_EQ(operation(&aec.state, &aec.mics, nullptr, &aec.out, scratch), kVqeAecNoReferenceRecord);
        EXPECT_EQ(operation(&aec.state, &aec.mics, &aec.refs, nullptr, scratch), kVqeAecNoOutputRecord);
        EXPECT_EQ(operation(&aec.state, &aec.mics, &aec.refs, &aec.out, nullptr), kVqeAecNoScratch);
        EXPECT_EQ(operation(&aec.state, &aec.mics, &aec.refs, &aec.out, scratch + 1), kVqeAecScratchMisaligned);

        // Swaps one field for its zero value, runs the operation and puts the field back, so that
        // the cases don't affect each other. It serves pointers, the tag and the guard alike.
        const auto without = [&](auto& field) {
            const auto kept = std::exchange(field, {});
            const int32_t result = operation(&aec.state, &aec.mics, &aec.refs, &aec.out, scratch);
            field = kept;
            return result;
        };
        EXPECT_EQ(without(aec.mics.entries[1][2]), kVqeAecNoMicrophoneSpectrum);
        EXPECT_EQ(without(aec.out.entries[kSetA + 1][0]), kVqeAecNoOutputSpectrum) << "cancelled, though no output";
        EXPECT_EQ(without(aec.out.entries[kSetB][2]), kVqeAecNoOutputSpectrum);
        EXPECT_EQ(without(aec.refs.entries[1][0]), kVqeAecNoReferenceBuffer);
        EXPECT_EQ(without(aec.refs.entries[kReferenceSpectra + 1][0]), kVqeAecNoReferenceBuffer);
        EXPECT_EQ(without(aec.state.tag), kVqeAecNotInitialised);
        // Only Apply looks at the guards. The other operation runs to its end here, the one time
        // in this test that a frame is accepted.
        EXPECT_EQ(without(aec.state.guardBehindRing), operation == AudioVqeAecApply ? kVqeAecGuardOverwritten : 0);
    }
    // No Apply got through, and the one accepted frame of references doesn't count as a frame.
    EXPECT_EQ(aec.state.frameCount, 0);
    // The band mode reaches `out` although Apply refused each of its frames.
    EXPECT_EQ(aec.out.bandMode, 1);
}

TEST(FloatAec, WithoutAFarEndPassesTheLowestBandAndTurnsDownAllAbove4875Hz)
{
    Params params = AUDIO_VQE_AEC_CFG_TAB;
    // The post filter would shape the spectrum; without it the output can be compared with the
    // microphone bin by bin.
    params.nlpOn = 0;
    for (const int16_t frame : {160, 256}) {
        TestCanceller aec({.frame = frame, .refs = 2, .bands = 3}, params);
        const int floats = aec.fft + 2;
        for (uint32_t band = 0; band < 3; ++band) {
            // The noise serves directly as the values of a spectrum; no transform is involved.
            std::copy_n(signals::noise(kRateHz, 0.1, band, -20).begin(), floats, aec.mics.entries[0][band]);
        }
        for (const int set : {kSetA, kSetB}) {
            // A bin that the canceller failed to write would stay NaN and fail the comparison
            // below.
            std::fill_n(aec.out.entries[set][0], floats, NAN);
        }
        // Set beforehand, so that a zero afterwards proves that Apply wrote the flag.
        aec.out.echoFlag = 1;
        ASSERT_EQ(aec.apply(), 0);
        ASSERT_EQ(aec.apply(), 0);

        EXPECT_EQ(aec.out.echoFlag, 0);
        EXPECT_TRUE(std::isfinite(aec.state.klmRecords[0][1].errPsd[aec.fft / 2])) << "the caller's top bin";
        const auto& mic = aec.mics.entries[0];
        for (const int set : {kSetA, kSetB}) {
            const auto& out = aec.out.entries[set];
            for (int i = 0; i < aec.fft; ++i) {
                // The whole-number division is meant: real and imaginary part, at 2k and 2k + 1,
                // share bin k. The edge of 4875 Hz is bin 312 of 1024 points and bin 156 of 512.
                const double hz = i / 2 * kRateHz / static_cast<double>(aec.fft);
                ASSERT_NEAR(out[0][i] / mic[0][i], hz < 4875 ? 1.0 : 0.81, 1e-6) << hz;
                // The first upper band is turned down twice, to 0.6561 of the microphone, and the
                // second only once, to 0.81.
                ASSERT_NEAR(out[1][i] / mic[1][i], 0.81 * 0.81, 1e-6) << hz;
                ASSERT_NEAR(out[2][i] / mic[2][i], 0.81, 1e-6) << hz;
            }
            // The bin at half the rate comes out as zero, though the microphone's had noise in it.
            EXPECT_EQ(out[0][aec.fft], 0.0f);
        }
    }
}

TEST(FloatAec, AnalysesTheReferencesAsTheChainDoesTheMicrophonesAlsoWhileItRests)
{
    for (const int16_t frame : {160, 256}) {
        TestCanceller aec({.frame = frame});
        const signals::Signal far_end = signals::noise(kRateHz, 0.2, 1, -20);
        // Six frames fill the window with real samples in both cases: 960 for a window of 480, and
        // 1536 for one of 1024. They also show that past samples are carried from call to call.
        for (size_t i = 0; i < 6; ++i) {
            std::copy_n(&far_end[i * frame], frame, aec.refs.entries[0][0]);
            ASSERT_EQ(AudioVqeAecRefAddWinApply(&aec.state, &aec.mics, &aec.refs, &aec.out, aec.scratch.data()), 0);
        }
        std::vector<float> expected(aec.fft + 2);
        aec.analyse(far_end, 5, expected.data());
        // Exact equality, not closeness: frame 5 is the last one fed, and its spectrum must match
        // the chain's analysis to the bit.
        EXPECT_TRUE(std::equal(expected.begin(), expected.end(), aec.refs.entries[kReferenceSpectra][0]));
        // Resting frames produce spectra but don't move the ring of past ones on.
        EXPECT_EQ(aec.state.refRingPos, 0);
    }
}

TEST(FloatAec, MixesReferencesOnlyWhenThereAreTwo)
{
    const signals::Signal far_end = signals::noise(kRateHz, 0.1, 1, -20);
    const signals::Signal quiet = signals::silence(kRateHz, 0.1);
    // These must be valid for one reference as well, since the same set goes to both cancellers
    // below.
    Params params = defaults_for_one_reference();
    params.refMixGainPct = 50;
    for (const uint8_t mode : {1, 2}) {
        params.refMixMode = mode;
        // Mode 1 adds to reference 0 and mode 2 to reference 1. The one added to is silent, so
        // what it holds afterwards is only the mixed-in share.
        const int into = mode - 1;
        TestCanceller two({.refs = 2}, params);
        two.play({quiet}, {into == 0 ? quiet : far_end, into == 0 ? far_end : quiet});
        const double mixed = two.energy(two.refs.entries[kReferenceSpectra + into][0]);
        // Half the amplitude is a quarter of the energy, hence 0.25 for a gain of 50 percent.
        EXPECT_NEAR(mixed / two.energy(two.refs.entries[kReferenceSpectra + 1 - into][0]), 0.25, 1e-6);
        EXPECT_NEAR(two.state.delayedRefDb, 10 * std::log10(mixed), 0.01);

        TestCanceller one({}, params);
        one.play({quiet}, {far_end});
        // With a single reference nothing is mixed. In mode 1 the far end is measured at its full
        // level, four times the energy of the halved one or 6 dB more; in mode 2 the level is that
        // of silence.
        EXPECT_NEAR(one.state.delayedRefDb, mode == 1 ? 10 * std::log10(4 * mixed) : -156.5, 0.1);
    }
}

}  // namespace

// MMHES's operations, and its stages one by one.
#include <gtest/gtest.h>

#include <memory>
#include <numeric>

#include "algo/multimic_fixed/headset/test_mmhes.h"

namespace mmhes_test {
namespace {

constexpr int kRate = 16000;
using Bins = std::vector<int32_t>;
using Flags = std::vector<int16_t>;

// The cast takes a value as a bit pattern, so the tables below can write a signed byte as -54 and
// a packed one as 0xC7. The other bytes keep the packed default tuning, so a refusal can come only
// from this byte or from its relation to a default.
AudioMmhesParams with_byte(int byte, int value)
{
    AudioMmhesParams params = mmhes_pack_params({});
    params.packed[byte] = static_cast<uint8_t>(value);
    return params;
}

// Goes through the public getter and the unpacker, so a comparison covers the way from the stored
// settings back to a tuning, not just the bytes last handed in.
MmhesTuning read_back(Reducer& reducer)
{
    AudioMmhesParams params;
    EXPECT_EQ(AudioMmhesGetParams(reducer.state(), &params), kMmhesOk);
    return mmhes_unpack_params(params);
}

// The state's vectors lie behind its record, so the size depends on the number of bins. 32 and 48
// kHz get the same size as 8 kHz here.
TEST(Mmhes, OnlySixteenKilohertzGetsTheLargeSize)
{
    EXPECT_EQ(AudioMmhesGetSize(16000), 78120u);
    for (const int rate : {8000, 32000, 48000}) {
        EXPECT_EQ(AudioMmhesGetSize(rate), 46600u);
    }
}

TEST(Mmhes, RefusesBadArgumentsAndDamagedStates)
{
    Reducer reducer;
    AudioMmhesState* const state = reducer.state();
    // Four bytes past a valid state: not null, yet not aligned as the state must be. The refusal
    // has to come before anything is read through it.
    auto* const askew = reinterpret_cast<AudioMmhesState*>(reinterpret_cast<uint8_t*>(state) + 4);
    AudioCommonState* const common = reducer.frames.common();
    AudioMmhesParams params = mmhes_pack_params({});
    int16_t out;
    AudioMaintainTrace trace = {};
    // A value other than 0, so that the reset is visible even though the call itself is refused
    // for its null common state.
    trace.position = 7;

    EXPECT_EQ(AudioMmhesInit(nullptr, 1, 0), kMmhesNullPointer);
    EXPECT_EQ(AudioMmhesInit(askew, 1, 0), kMmhesStateMisaligned);
    EXPECT_EQ(AudioMmhesInit(state, 2, 0), kMmhesBadRateFlag);
    EXPECT_EQ(AudioMmhesSetParams(nullptr, &params), kMmhesNullPointer);
    EXPECT_EQ(AudioMmhesSetParams(state, nullptr), kMmhesNoParams);
    EXPECT_EQ(AudioMmhesGetParams(nullptr, &params), kMmhesNullPointer);
    EXPECT_EQ(AudioMmhesGetParams(state, nullptr), kMmhesNoParams);
    EXPECT_EQ(AudioMmhesApply(state, nullptr, &out, &trace, reducer.scratch()), kMmhesNullPointer);
    EXPECT_EQ(trace.position, 0);
    EXPECT_EQ(AudioMmhesApply(state, common, nullptr, nullptr, reducer.scratch()), kMmhesNullPointer);
    EXPECT_EQ(AudioMmhesApply(askew, common, &out, nullptr, reducer.scratch()), kMmhesStateMisaligned);
    EXPECT_EQ(AudioMmhesApply(state, common, &out, nullptr, reducer.scratch() + 1), kMmhesBadScratch);
    EXPECT_EQ(AudioMmhesApply(state, common, &out, nullptr, nullptr), kMmhesBadScratch);

    // Each guard word is damaged alone, at both ends of the record, and has to stop setting,
    // getting and applying. The decrement repairs it, so that the next round tests one word only.
    for (uint32_t* guard : {state->headGuards, state->headGuards + 1, state->tailGuards, state->tailGuards + 1}) {
        ++*guard;
        EXPECT_EQ(reducer.set(params), kMmhesGuardDamaged);
        EXPECT_EQ(AudioMmhesGetParams(state, &params), kMmhesGuardDamaged);
        EXPECT_EQ(reducer.apply(), kMmhesGuardDamaged);
        --*guard;
    }
    // The frame counter moves only with an accepted frame. If a refused one had counted, the start
    // of the noise estimate would be shortened.
    EXPECT_EQ(state->frames, 0);
    *state = {};
    // A zeroed record has `initialised` at 0, and this is the code that must be reported for it.
    EXPECT_EQ(reducer.set(params), kMmhesNotInitialised);
}

TEST(Mmhes, ChecksItsParametersInOrderAndKeepsTheOldOnes)
{
    // The rows stand in the order in which the parameters are checked. A new row belongs at its
    // place in that order, or the test of precedence below fails.
    const struct {
        int byte;
        std::vector<int> taken, refused;
        MmhesCode code;
    } limits[] = {
        {2, {-53, 127}, {-54}, kMmhesHarmonicContrastOutOfRange},
        {22, {1, -128}, {2}, kMmhesPauseKeepOutOfRange},
        {21, {1, -128}, {2}, kMmhesSpeechKeepOutOfRange},
        {16, {1, -128}, {2}, kMmhesReferenceKeepOutOfRange},
        {25, {62, -35}, {63, -36}, kMmhesPitchPeakOutOfRange},
        {15, {95, -5}, {96, -6}, kMmhesUncertaintyOutOfRange},
        {26, {31}, {32}, kMmhesUpperFloorOutOfRange},
        {5, {0xC7, 0x7C}, {0xB0, 0x0B}, kMmhesWindStepOutOfRange},
        {20, {88}, {87, 89}, kMmhesLevelsNot16DbApart},
        {12, {128}, {129}, kMmhesCalibrationScaleOutOfRange},
        {27, {5, 25, 0x65}, {4, 26, 0x85}, kMmhesQuietSnrOutOfRange},
    };
    Reducer reducer;
    AudioMmhesParams all_wrong = mmhes_pack_params({});
    // Runs from the last check to the first. The unsigned index is compared before it is
    // decremented, so row 0 is still visited and the loop ends without using a wrapped index.
    for (size_t i = std::size(limits); i-- > 0;) {
        const auto& limit = limits[i];
        SCOPED_TRACE(limit.byte);
        for (const int value : limit.taken) {
            EXPECT_EQ(reducer.set(with_byte(limit.byte, value)), kMmhesOk);
        }
        // Holds the last accepted value of this row, which has to survive each refused block that
        // follows.
        const MmhesTuning before = read_back(reducer);
        for (const int value : limit.refused) {
            EXPECT_EQ(reducer.set(with_byte(limit.byte, value)), limit.code);
        }
        // The wrong bytes pile up. In each round the newest one is checked before those already
        // wrong, so its code must win over theirs; at the end every row is wrong and the first
        // row's code is returned.
        all_wrong.packed[limit.byte] = static_cast<uint8_t>(limit.refused[0]);
        EXPECT_EQ(reducer.set(all_wrong), limit.code);
        EXPECT_EQ(read_back(reducer), before);
    }
}

// Pins the byte layout: a block stored earlier must still unpack to the default tuning. Moving a
// field or changing its scale breaks this even if packing and unpacking still agree with each
// other.
TEST(Mmhes, StoredBlocksKeepTheirMeaning)
{
    const AudioMmhesParams stored = {{0x04, 0x12, 0x00, 0x00, 0x00, 0xDE, 0x28, 0x50, 0x56, 0x0A,
                                      0x62, 0x19, 0x46, 0xFE, 0x1E, 0x00, 0xFC, 0xA8, 0x5B, 0x48,
                                      0x58, 0xDB, 0xF2, 0x00, 0x06, 0x00, 0x06, 0x6F}};
    EXPECT_EQ(mmhes_unpack_params(stored), MmhesTuning{});

    Reducer reducer;
    // A reference into the state, so each call of set() below shows here without another look.
    const MmhesSettings& settings = reducer.state()->settings;
    reducer.set(with_byte(16, -128));
    EXPECT_NEAR(settings.referenceKeepQ31 / 0x1p31, 0.4975, 1e-4);
    reducer.set(with_byte(3, 0x0D));  // 12 dB
    // 12 dB is a power ratio of 10^1.2 = 15.85, and its share is ratio / (1 + ratio) = 0.941.
    EXPECT_NEAR(settings.presence.shareQ31 / 0x1p31, 15.85 / 16.85, 1e-3);
    // The rest is 1 - 15.85 / 16.85 = 1 / 16.85, whose natural logarithm is about -2.82.
    EXPECT_NEAR(settings.presence.logRestQ15 / 0x1p15, -std::log(16.85), 0.01);
    reducer.set(with_byte(17, 0xE0));
    // Q1 counts half decibels, so -124 means -62 dB.
    EXPECT_EQ(settings.loudNoiseDbQ1, -124);
}

TEST(Mmhes, ReadsBackEveryValueThatItTakes)
{
    Reducer reducer;
    for (int byte = 0; byte < 28; ++byte) {
        // Three switches; and below -60 dB a gain in Q15 no longer tells each dB from the next.
        const int values = byte == 0 ? 8 : byte == 1 ? 61 : 256;
        for (int value = 0; value < values; ++value) {
            // Values out of range are skipped, as their limits have a test of their own. What is
            // taken must pass through the fixed-point settings and come back as the same tuning.
            const AudioMmhesParams params = with_byte(byte, value);
            if (reducer.set(params) == kMmhesOk) {
                ASSERT_EQ(read_back(reducer), mmhes_unpack_params(params)) << byte << " = " << value;
            }
        }
    }
}

// The margin is read after a frame has run. With the calibration on, the caller's 9 has given way
// to -3, and the getter reports the value in use, not the one that was set.
TEST(Mmhes, TheCalibrationBringsItsOwnMarginForTheMethod)
{
    for (const uint8_t calibration_on : {0, 1}) {
        Reducer reducer;
        reducer.set({.singleMargin = 9, .calibrationOn = calibration_on});
        reducer.frames.analyse_up({});
        reducer.apply();
        EXPECT_EQ(read_back(reducer).singleMargin, calibration_on ? -3 : 9);
    }
}

TEST(Mmhes, MeasuresTheFrameAndLeavesAllAtExponentSix)
{
    // The two levels of silence differ by 770 / 256 = 3 dB, a factor of two in power, as there are
    // twice as many bins at 16 kHz.
    for (const auto& [rate_index, silent_db_q8] : {std::pair{kRateIndex8k, -26868}, {kRateIndex16k, -27638}}) {
        Reducer reducer(rate_index);
        const AudioCommonState& common = *reducer.frames.common();
        reducer.frames.analyse_up({});
        ASSERT_EQ(reducer.apply(), kMmhesOk);
        EXPECT_EQ(reducer.state()->voice.levelDbQ8, silent_db_q8);

        const int rate = fixed_frame::geometry(rate_index).rateHz;
        const Signal tone = signals::tone(rate, 0.1, 1000, -30);
        reducer.run({tone, tone}, [&] { reducer.apply(); });
        // The level is about dBFS + 9, so a tone at -30 dBFS has to read about -21.
        EXPECT_NEAR(reducer.state()->voice.levelDbQ8 / 256.0, -30 + 9, 0.5);
        // The third slot is included although only two signals are given, because it then holds a
        // copy of the main microphone and has to be at the same exponent.
        for (const int exponent :
             {common.mic[0].exponent, common.mic[1].exponent, common.mic[2].exponent, common.nrOutExp}) {
            EXPECT_EQ(exponent, 6);
        }
    }
}

TEST(Mmhes, TheNoiseEstimateStartsFromTheFirstFramesAndEndsAtASteadyLevel)
{
    // Four frames of a steady 10000, with either no bin or every bin flagged as a harmonic.
    // Flagged bins start much lower, since their sound may be speech, and climb; the others start
    // close to the magnitude.
    const struct {
        int16_t flag;
        int32_t noise[4];
    } cases[] = {{0, {9392, 9035, 8819, 8685}}, {1, {3192, 5067, 6200, 6904}}};
    for (const auto& [flag, noise] : cases) {
        Reducer reducer;
        AudioMmhesState* const state = reducer.state();
        const auto estimate = [&](int32_t magnitude, int16_t harmonic) {
            // The stage takes its place in the start-up from the state, not from its `frames`
            // argument, so the test has to count the frames itself. The first one must be 1.
            ++state->frames;
            AudioMmhesHendrixNoiseEst(state, Bins(256, magnitude).data(), Flags(256, harmonic).data(), 1, 0,
                                      reducer.scratch());
            return state->estimator.noise[40];
        };
        for (const int32_t expected : noise) {
            EXPECT_NEAR(estimate(10000, flag), expected, 2);
        }
        // Leaves the kMmhesStartFrames of the start far behind, so that both cases have to settle
        // at the same level.
        while (state->frames < 60) {
            estimate(10000, 0);
        }
        EXPECT_NEAR(estimate(10000, 0), 10000, 10);

        // A syllable 20 dB above it moves nothing; the same for seconds is the new noise.
        while (state->frames < 80) {
            EXPECT_NEAR(estimate(100000, 0), 10000, 200);
        }
        while (state->frames < 400) {
            estimate(100000, 0);
        }
        EXPECT_NEAR(estimate(100000, 0), 100000, 1000);
    }
}

TEST(Mmhes, CalibratesALouderSecondMicrophoneAlsoAfterDigitalSilence)
{
    // The second round puts half a second of exact zeros ahead of the noise. Floors that met zeros
    // first must still lead to the same gain.
    for (const double silent_s : {0.0, 0.5}) {
        Microphones mics = diffuse_noise(kRate, 8, -45, 0);
        for (Signal& mic : mics) {
            mic = signals::followed_by(signals::silence(kRate, silent_s), mic);
        }
        mics[1] = signals::scaled(mics[1], 6);
        Reducer reducer;
        reducer.run(mics, [&] { reducer.apply(); });
        const int32_t* const gains_q20 = reducer.state()->calibration.gainsQ20;
        // A microphone 6 dB too loud needs a gain of about 0.5. The default calibration scale, 70
        // in Q6, raises it by 70 / 64 to 0.547. The gains are in Q20, and their mean over the 256
        // bins is compared.
        EXPECT_NEAR(std::accumulate(gains_q20, gains_q20 + 256, 0.0) / 256 / 0x1p20, 0.5 * 70 / 64, 0.06) << silent_s;
    }
}

TEST(Mmhes, LearnsTheTalkersWayInHarmonicsOnly)
{
    Reducer reducer;
    Bins main(512), second(512), reference(512), transfer_q15(512);
    // A bin holds 400000 - 200000j. Times 0.5j this is 100000 + 200000j, the second microphone's
    // value.
    for (int i = 0; i < 512; i += 2) {  // second = 0.5j main
        main[i] = 400000, main[i + 1] = -200000;
        second[i] = 100000, second[i + 1] = 200000;
    }
    Flags harmonics(256);
    // Bin 5 occupies words 10 and 11 of the spectra and of the transfer.
    harmonics[5] = 1;
    AudioMmhesDMWF(reducer.state(), main.data(), second.data(), harmonics.data(), reference.data(),
                   transfer_q15.data());
    EXPECT_NEAR(transfer_q15[10], 0, 1);
    EXPECT_NEAR(transfer_q15[11], 16384, 1);
    // Once the transfer is known, nearly nothing of the talker is left in the reference, and a
    // single frame is enough to learn it.
    EXPECT_LT(fix::larger_part(&reference[10]), 30);
    // Bin 6 has no flag, so its transfer is still zero and nothing is subtracted from the second
    // microphone.
    EXPECT_EQ(reference[12], second[12]);
}

TEST(Mmhes, CutsAPeakOutOfADeepPauseButNotNearSpeech)
{
    const auto gain_of_peak = [](int16_t gain_q15, int16_t harmonic_bins) {
        Reducer reducer;
        reducer.state()->frames = 1;
        reducer.state()->voice.harmonicBins = harmonic_bins;
        Flags gains_q15(256, gain_q15);
        // Bins 36 to 38 stand out, and the middle one is returned. The magnitudes are equal in all
        // bins, so the gains alone make the peak.
        std::fill_n(&gains_q15[36], 3, fix::q15(0.5));
        AudioMmhesGainReCalc(reducer.state(), Bins(256, 100000).data(), gains_q15.data(), reducer.scratch());
        EXPECT_NEAR(gains_q15[255], gain_q15, 2);
        return gains_q15[37] / 0x1p15;
    };
    // The mean gain of 15 bins, 12 at 0.05 and 3 at 0.5, is 0.14. The peak is cut to 1.4 times
    // that, 0.196.
    EXPECT_NEAR(gain_of_peak(fix::q15(0.05), 0), 1.4 * (12 * 0.05 + 3 * 0.5) / 15, 0.002);
    // One harmonic bin in the frame is enough to leave the gains alone. 0.5 is exact in Q15, so
    // equality demands an untouched value.
    EXPECT_EQ(gain_of_peak(fix::q15(0.05), 1), 0.5);
    // With the other gains at 0.2 the pause is not turned down far enough for the cut.
    EXPECT_EQ(gain_of_peak(fix::q15(0.2), 0), 0.5);
}

TEST(Mmhes, TheUpperBandIsNoLouderThanTheTopOfTheLowOne)
{
    Reducer reducer;
    Bins spectrum(kCommonSpectrumWords);
    // Only the second band has any sound, so only its gain can be limited by the allowed level.
    std::fill_n(&spectrum[kHighBandFirstWord + 2 * kHighBandWidth], 2 * kHighBandWidth, 32000);
    reducer.state()->upper.allowedLevel = 2828;  // a quarter of that band's sqrt(2 * 64) * 1000
    Flags gains_q15 = {30000, 30000, 100, 0, 0, 0, 0, 0, 100, 100};
    AudioMmhesGainAdjustHighBin(reducer.state(), spectrum.data(), gains_q15.data(), 0, reducer.scratch());
    EXPECT_EQ(gains_q15[0], 30000);
    // The band is four times as loud as allowed, so its gain falls from 30000 to a quarter, 8192
    // in Q15.
    EXPECT_NEAR(gains_q15[1], 8192, 4);
    // A gain of 100 is raised to 1304, about -28 dB, while entry 8 below keeps its 100.
    EXPECT_EQ(gains_q15[2], 1304);
    EXPECT_EQ(gains_q15[8], 100);
}

// With one phase for all bins it would be a click.
TEST(Mmhes, ComfortNoiseMakesUpTheLostPowerWithRandomPhases)
{
    Reducer reducer;
    MmhesWind& wind = reducer.state()->wind;
    std::ranges::fill(wind.floor, 10000);
    Bins gains_q15(kWindBins, fix::q15(0.6)), spectrum(2 * kWindBins);
    // Gains of one and above have taken no power, so bins 0 and 1 must get no noise. Without this
    // limit, 1 - gain^2 would be negative under the root for bin 1.
    gains_q15[0] = 32768;
    gains_q15[1] = 100000;
    AudioMmhesWnrComfortNoise(&wind, spectrum.data(), gains_q15.data(), reducer.scratch());
    EXPECT_EQ(Bins(spectrum.begin(), spectrum.begin() + 4), Bins(4));
    double re = 0, im = 0;
    for (int k = 2; k < kWindBins; ++k) {
        // A gain of 0.6 leaves 0.36 of the power. The missing 0.64 is an amplitude of 0.8, which
        // makes 8000 of the floor's 10000.
        EXPECT_NEAR(std::hypot(spectrum[2 * k], spectrum[2 * k + 1]), 8000, 10);
        re += spectrum[2 * k];
        im += spectrum[2 * k + 1];
    }
    // With equal phases the bins would add up to nearly 8000 per bin. Random ones largely cancel,
    // and a quarter of that is the limit.
    EXPECT_LT(std::hypot(re, im) / kWindBins, 8000 * 0.25);
}

TEST(MmhesWindRepair, TheSecondMicrophoneLendsItsLowestKhzWhileItAloneHasTheVoice)
{
    // make_unique zeroes the record, so evidence and hold start at 0. Just the fields set here and
    // the vectors passed in are needed for this repair.
    const auto state = std::make_unique<AudioMmhesState>();
    state->bins = 256;
    state->wind.incoherent = true;
    // The voice is flagged at the second microphone only; the main one's flags stay zero in each
    // frame below.
    std::fill_n(state->wind.secondHarmonics + 100, 4, 1);
    const auto frames_lent = [&](int frames, int16_t windy_bins) {
        int lent = 0;
        while (frames-- > 0) {
            // Fresh vectors for each frame, as the repair works in place. The microphones have
            // opposite signs, so the sign of a word tells where it came from.
            std::vector<int32_t> main(520, 1000), second(520, -1000), work(1024);
            std::vector<int32_t> main_magnitude(260, 1414), second_magnitude(260, 1414);
            const std::vector<int16_t> no_harmonics(260);
            state->wind.main.windyBins = windy_bins;
            AudioMmhesWnrPro(state.get(), nullptr, main.data(), second.data(), main_magnitude.data(),
                             second_magnitude.data(), no_harmonics.data(), 0, work.data());
            // Words 0 to 63 are bins 0 to 31, the band below 1 kHz at 31.25 Hz a bin. Word 64
            // starts bin 32 and must still be the main microphone's.
            lent += main[0] < 0 && main[63] < 0 && main[64] > 0;
        }
        return lent;
    };
    // These three calls share one state, so their order matters. 15 windy bins are too few,
    // however long they last.
    EXPECT_EQ(frames_lent(10, 15), 0);
    // With 16 windy bins the evidence has to build up first: one frame of the six is lent.
    EXPECT_EQ(frames_lent(6, 16), 1);
    // The wind has gone, but the loan is held for 98 more frames before the main microphone gets
    // its band back.
    EXPECT_EQ(frames_lent(120, 0), 98);
}

}  // namespace
}  // namespace mmhes_test

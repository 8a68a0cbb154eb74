// The hands-free noise reducer's operations, and the arithmetic of its stages.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <cstring>
#include <span>

#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/test_mmhf.h"

namespace {

using namespace mmhf_fixed;
using namespace mmhf_test;
using testing::AnyOf;
using testing::Each;
using testing::ElementsAre;

// Each row writes one raw byte into otherwise plain parameters, so the byte numbers follow the
// layout of the parameter struct: moving a field there means renumbering the rows here.
TEST(MmhfOperations, RefusesEachFieldJustBeyondItsRange)
{
    // Byte 1 is tried at both ends, as 0x80 is -128 when signed. Byte 7 shows the order of the
    // checks: 101 is refused for its range, 100 for not being below the level reference. Byte 27
    // holds two fields: the low nibble, signed, goes from -6 (0x0a) to 6, the high one up to 8.
    const struct {
        size_t byte;
        uint8_t accepted, refused;
        AudioMmhfCode code;
    } cases[] = {
        {0, 1, 2, kMmhfAbfEnableOutOfRange},         {1, 3, 4, kMmhfNoiseSmoothOutOfRange},
        {1, 0, 0x80, kMmhfNoiseSmoothOutOfRange},    {2, 204, 205, kMmhfSnrSmoothOutOfRange},
        {3, 100, 101, kMmhfSnrFloorOutOfRange},      {4, 200, 201, kMmhfGainFloorOutOfRange},
        {5, 200, 201, kMmhfPreNrFloorOutOfRange},    {6, 150, 151, kMmhfLevelRefOutOfRange},
        {7, 99, 101, kMmhfNoiseRefOutOfRange},       {7, 99, 100, kMmhfNoiseRefNotBelowLevelRef},
        {8, 200, 201, kMmhfFloorSelOutOfRange},      {9, 50, 51, kMmhfGainScaleOutOfRange},
        {11, 200, 201, kMmhfCepThreshOutOfRange},    {12, 200, 201, kMmhfGainMapFloorOutOfRange},
        {13, 1, 2, kMmhfGainMapEnableOutOfRange},    {27, 0x86, 0x87, kMmhfLowCutGainOutOfRange},
        {27, 0x0a, 0x09, kMmhfLowCutGainOutOfRange}, {27, 0x86, 0x96, kMmhfLowNoiseBoostOutOfRange},
    };
    Reducer reducer;
    for (const auto& [byte, accepted, refused, code] : cases) {
        // Starts afresh for each row; otherwise the refused byte of one row would spoil the
        // accepted value of the next.
        AudioMmhfParams params = plain_params();
        reinterpret_cast<uint8_t*>(&params)[byte] = accepted;
        // The accepted value goes first: it proves that the other fields pass, so the refusal
        // below can come from this byte alone.
        EXPECT_EQ(AudioMmhfSetParams(reducer.state(), &params), kMmhfOk) << byte;
        reinterpret_cast<uint8_t*>(&params)[byte] = refused;
        EXPECT_EQ(AudioMmhfSetParams(reducer.state(), &params), code) << byte;
    }
}

TEST(MmhfOperations, ChecksPointersOrderAndGuards)
{
    Reducer reducer;
    AudioMmhfState* const state = reducer.state();
    AudioMmhfParams params = plain_params();
    int16_t frame[kCommonBandFrame] = {};
    auto* const scratch = static_cast<uint8_t*>(reducer.frames.scratch());
    const auto apply = [&](AudioCommonState* common, void* work) {
        return AudioMmhfApply(state, common, frame, frame, frame, frame, work, nullptr);
    };
    EXPECT_EQ(apply(nullptr, scratch), kMmhfNullPointer);
    EXPECT_EQ(apply(&reducer.common(), nullptr), kMmhfBadScratch);
    // Four bytes past the start breaks the alignment of the work memory, which is refused with the
    // same code as a null pointer.
    EXPECT_EQ(apply(&reducer.common(), scratch + 4), kMmhfBadScratch);
    EXPECT_EQ(AudioMmhfSetParams(state, nullptr), kMmhfNoParams);
    EXPECT_EQ(AudioMmhfGetParams(state, nullptr), kMmhfNoParams);

    // One flipped bit is enough. It is left in place, so the three operations below must each
    // notice it.
    state->guard18 ^= 1;
    EXPECT_EQ(reducer.apply(), kMmhfGuardDamaged);
    EXPECT_EQ(AudioMmhfSetParams(state, &params), kMmhfGuardDamaged);
    EXPECT_EQ(AudioMmhfGetParams(state, &params), kMmhfGuardDamaged);

    EXPECT_EQ(AudioMmhfInit(nullptr, 1), kMmhfNullPointer);
    EXPECT_EQ(AudioMmhfInit(reinterpret_cast<AudioMmhfState*>(scratch + 4), 1), kMmhfStateMisaligned);
    EXPECT_EQ(AudioMmhfInit(state, 2), kMmhfUnknownBand);
    // The checks below need this to have worked. That they report missing parameters, and no
    // damage, shows that Init repairs the guard and leaves the state without parameters.
    ASSERT_EQ(AudioMmhfInit(state, 1), kMmhfOk);
    EXPECT_EQ(reducer.apply(), kMmhfParamsNotSet);
    EXPECT_EQ(AudioMmhfGetParams(state, &params), kMmhfParamsNotSet);

    *state = {};
    // A default state has a code of its own, apart from damage and from missing parameters.
    EXPECT_EQ(AudioMmhfSetParams(state, &params), kMmhfNotInitialised);
}

TEST(MmhfOperations, StoresItsParametersAndReadsAllButTheLowCutBack)
{
    uint8_t bytes[28] = {1,    1, 0x29, 0x3C, 0x74, 0x50, 0x64, 0x3C, 200,  0x1E, 0xD8, 0xA0, 0x64, 0,
                         0x34, 2, 0x78, 6,    0x0A, 0xC4, 0xD8, 0x1E, 0xBF, 0xBA, 0xB5, 0xFD, 0xE0, 6};
    // bit_cast compiles only if the struct has exactly these 28 bytes, so a change of its size
    // stops the build here.
    Reducer reducer(std::bit_cast<AudioMmhfParams>(bytes));
    const Tuning& tuning = reducer.state()->tuning;
    // Byte 4 is 0x74, or 116 quarter decibels: -29 dB as an amplitude is 0.0355, which is 1163 in
    // Q15. Byte 12 gives the map depth in the same way: 100 quarters are -25 dB, or 1842.
    EXPECT_EQ(tuning.gainFloorQ15, 1163);
    EXPECT_EQ(tuning.snrFloorQ15, 1035);
    EXPECT_EQ(tuning.firstPassFloorQ31, 0x0cd30000);
    EXPECT_EQ(tuning.mapDepthQ15, 1842);
    EXPECT_EQ(tuning.lowCutGainQ14, 32622);
    EXPECT_EQ(tuning.leastDiffuseWeightQ31, 1 << 16);
    EXPECT_NEAR(tuning.allowedNoiseDbQ8[256], 30 * 256, 1);
    EXPECT_EQ(reducer.state()->params.reverbLevelMin, 2);

    AudioMmhfParams back;
    // A pattern no field is expected to return, so that bytes which reading leaves alone can be
    // recognised: the last two must still hold it.
    std::memset(&back, 0x55, sizeof(back));
    ASSERT_EQ(AudioMmhfGetParams(reducer.state(), &back), kMmhfOk);
    // 0xFD went in and 5 comes back, which is its low three bits.
    bytes[25] = 5;
    bytes[26] = bytes[27] = 0x55;
    EXPECT_EQ(std::memcmp(&back, bytes, sizeof(back)), 0);
}

// Of a flat spectrum the first frame takes a tenth for noise, and all of it in the lowest bins.
TEST(MmhfFrame, GivesTheFirstFrameItsWorkedGains)
{
    AudioMmhfParams params = plain_params();
    params.adjustCepNoiseDb = -30;
    Reducer reducer(params);
    ASSERT_EQ(reducer.apply_flat(1 << 20), kMmhfOk);
    const AudioCommonState& common = reducer.common();
    EXPECT_EQ(common.nrOutExp, 7);
    // The cepstrum of a flat spectrum has no peak beyond lag zero, hence no pitch.
    EXPECT_EQ(common.fmpWork.pitchLag, kNoPitch);
    for (int k = 0; k <= 256; ++k) {
        EXPECT_NEAR(common.fmpWork.nrGainQ15[k], k < 5 ? 2974 : 16934, 8) << k;
        // The input of 2^20 times a gain over 2^15 is 32 times the Q15 gain: 16934, a factor of
        // 0.517, gives 541888.
        EXPECT_NEAR(common.nrOut[2 * k], 32 * common.fmpWork.nrGainQ15[k], 20) << k;
    }
}

TEST(MmhfFrame, CutsTheLowBinsByHowLoudTheNoiseIs)
{
    // The factors are those of bins 0 and 11, the two ends of the cut. In the last row 6 dB would
    // about double 0.636 to 1.27, yet 1 is expected: the gain can undo the cut but not turn it
    // into a boost.
    const struct {
        int8_t level_db, gain_db;
        double first_bin, last_bin;
    } cases[] = {
        {-34, 0, 1, 1}, {-36, 0, 0.636, 0.918}, {-38, 0, 0.517, 0.746}, {-41, 0, 0.398, 0.574}, {-36, 6, 1, 1}};
    // Hears the same single frame as each reducer below, so that the ratio of the gains shows the
    // low cut alone.
    Reducer uncut;
    uncut.apply_flat(1 << 20);
    for (const auto& [level_db, gain_db, first_bin, last_bin] : cases) {
        AudioMmhfParams params = plain_params();  // the noise starts at -40 dBFS
        params.lowCutLevelDb = level_db;
        params.lowCutGainDb = gain_db;
        Reducer cut(params);
        cut.apply_flat(1 << 20);
        const auto factor = [&](int k) { return 1.0 * cut.state()->gainQ15[k] / uncut.state()->gainQ15[k]; };
        // The plus turns the int8_t into an int; without it a failure would print a character.
        EXPECT_NEAR(factor(0), first_bin, 0.005) << +level_db;
        EXPECT_NEAR(factor(11), last_bin, 0.005) << +level_db;
        EXPECT_EQ(factor(12), 1) << "a boost of 0 must leave the noise as it is";
    }
}

TEST(MmhfFrame, TakesOverTheHandsetReducersGains)
{
    Reducer alone;
    Reducer after_handset;
    // This switch is what sets the two reducers apart. Both hear the same frames, so the other one
    // supplies the new gains at each moment of the fade.
    after_handset.common().param.mmhfSwitch = 1;
    std::ranges::fill(g_stAudioNrGain.gainsQ15, 30000);
    g_stAudioNrGain.countdown = 128;
    // 128 frames of 256 make 32768, the whole of Q15, so the old gains fade out just as the
    // countdown ends.
    g_stAudioNrGain.stepQ15 = 256;
    // Two frames more than the fade lasts, to see that nothing of the old gains remains. Frame 0
    // still has them in full, frame 64 has half of each.
    for (int frame = 0; frame < 130; ++frame) {
        alone.apply_flat(1 << 20);
        after_handset.apply_flat(1 << 20);
        const double old_share = std::max(128 - frame, 0) / 128.0;
        ASSERT_NEAR(after_handset.state()->gainQ15[40],
                    old_share * 30000 + (1 - old_share) * alone.state()->gainQ15[40], 2)
            << frame;
    }
}

TEST(MmhfStages, TablesHaveTheirKnownEntries)
{
    EXPECT_EQ(Zelvo_MMHF_afGLRexpLocal_16k_fix[2], 1052345945);
    // Differences between neighbours from entry 2 on. Two adjacent integers as the only steps mean
    // a straight line, rounded entry by entry.
    const auto steps = [](std::span<const int32_t> table) {
        std::vector<int32_t> differences(table.size() - 3);
        std::transform(table.begin() + 3, table.end(), table.begin() + 2, differences.begin(), std::minus());
        return differences;
    };
    EXPECT_THAT(steps(Zelvo_MMHF_afGLRexpLocal_16k_fix), Each(AnyOf(-3781443, -3781444)));
    EXPECT_THAT(steps(Zelvo_MMHF_afLogGLRFactLocal_16k_fix), Each(AnyOf(7097856, 7097857)));
    EXPECT_THAT(steps(Zelvo_MMHF_afGLRexpLocal_8k_fix), Each(AnyOf(-8103092, -8103093)));
    EXPECT_THAT(steps(Zelvo_MMHF_afLogGLRFactLocal_8k_fix), Each(AnyOf(15209691, 15209692)));
    EXPECT_NEAR(Zelvo_MMHF_Cnn_WB_fix[1] / 2147483648.0, 0.998583, 1e-6);
    EXPECT_NEAR(Zelvo_MMHF_Cnn_NB_fix[1] / 2147483648.0, 0.998572, 1e-6);
    EXPECT_THAT(std::span(Zelvo_MMHF_HARM_CENTER_fix).first(3), ElementsAre(11071, 9736, 10203));
    EXPECT_EQ(Zelvo_MMHF_HARM_CEP_VAR_SQRT_DIS_fix[0], 961425419);
}

// Mixed from a talker on the unit circle and the diffuse field, so the share is known.
TEST(MmhfStages, FindsTheDiffuseShareOfAMixedField)
{
    for (const double diffuse : {0.0, 0.3, 0.8}) {
        int16_t coherence_q15[2 * kWideBins];
        for (size_t k = 0; k < kWideBins; ++k) {
            const std::complex<double> talker = std::polar(1.0, 0.002 * static_cast<double>(k));
            const std::complex<double> mixed =
                diffuse * Zelvo_MMHF_Cnn_WB_fix[k] / 2147483648.0 + (1 - diffuse) * talker;
            // Saturation is needed at the top: without a diffuse part bin 0 is exactly 1, and
            // 32768 does not fit into 16 bits.
            coherence_q15[2 * k] = fix::sat16(constmath::round(32768 * mixed.real()));
            coherence_q15[2 * k + 1] = fix::sat16(constmath::round(32768 * mixed.imag()));
        }
        int32_t share_q31[kWideBins];
        Zelvo_MMHF_CalcNoiseProb_HIFI(coherence_q15, kWideBins, share_q31);
        // In the lowest bins the field is as coherent as the talker, 0.9986 against 1 in bin 1, so
        // no share can be told from them.
        for (int k = 2; k < kWideBins; ++k) {
            // Where the field's coherence is negative the rule knows only the mirror image.
            if (Zelvo_MMHF_Cnn_WB_fix[static_cast<size_t>(k)] > 0) {
                // The result is the square of the mixing factor: 0.3 gives 0.09, and 0.8 gives
                // 0.64.
                ASSERT_NEAR(share_q31[k] / 2147483648.0, diffuse * diffuse, 0.01) << k;
            }
        }
    }
}

TEST(MmhfStages, KeepsOnlyTeethThatHaveAFlaggedNeighbour)
{
    // An empty list makes all bins strong. A strong bin merely equals the noise, which is enough
    // at this call's threshold.
    const auto flagged = [](const std::vector<int>& strong) {
        int64_t signal[kLowBins] = {}, noise[kLowBins];
        std::ranges::fill(noise, 1000);
        for (int k = 0; k < kLowBins; ++k) {
            signal[k] = strong.empty() || std::ranges::count(strong, k) > 0 ? 1000 : 0;
        }
        uint8_t flags[kLowBins], teeth[kLowBins];
        const Pitch pitch = {39, nullptr};
        Zelvo_MMHF_fHarmonicsSelection_HIFI(flags, &pitch, kCombFromLag, signal, noise, 0, teeth);
        std::vector<int> bins;
        for (int k = 0; k < kLowBins; ++k) {
            // Inserts flags[k] copies of k: none for 0, one for 1.
            bins.insert(bins.end(), flags[k], k);
        }
        return bins;
    };
    const std::vector<int> all = flagged({});
    // A lag of 39 puts a tooth at every 256 / 39 = 6.56 bins, and three bins around each are
    // flagged: 5 to 7, then 12 to 14, then from 18.
    ASSERT_EQ(all.size(), 58u);
    EXPECT_THAT(std::span(all).first(7), ElementsAre(5, 6, 7, 12, 13, 14, 18));
    // The teeth at 13 and 26 have the silent one at 19 between them, so each stands alone and is
    // dropped. With 19 strong, as below, both it and 13 stay.
    EXPECT_THAT(flagged({12, 13, 26}), ElementsAre());
    EXPECT_THAT(flagged({12, 13, 19}), ElementsAre(12, 13, 19));
}

TEST(MmhfStages, TheFirstPassLaysAVoicesHarmonicsBare)
{
    constexpr int kPeriod = 40;  // samples at 8 kHz: a tooth at every 6.4 bins
    int32_t spectrum[2 * kBinRoom] = {}, enhanced[2 * kBinRoom];
    int64_t power[kBinRoom] = {}, noise[kBinRoom];
    std::ranges::fill(noise, int64_t{1} << 30);
    for (int k = 0; k <= kWideBins; ++k) {
        // The exponential of a sine gives narrow peaks of about 2 million and valleys of about
        // 5000. The noise, 2^30 in power, lies between them.
        spectrum[2 * k] = static_cast<int32_t>(100000 * std::exp(3 * signals::sine(kPeriod * k / 256.0 + 0.25)));
        power[k] = bin_power(spectrum, k);
    }
    Reducer reducer;
    FirstPassWork work;
    uint8_t flags[kLowBins];
    int16_t lag = 0;
    for (int frame = 0; frame < 10; ++frame) {
        lag = Zelvo_MMHF_PreNR_HIFI(reducer.state(), noise, power, spectrum, flags, enhanced, &work);
    }
    EXPECT_EQ(lag, kPeriod);
    EXPECT_THAT(std::span(flags).subspan(12, 10), ElementsAre(1, 1, 1, 0, 0, 0, 1, 1, 1, 0));
    EXPECT_NEAR(enhanced[2 * 13] / 1.0 / spectrum[2 * 13], 1, 0.01);
    // Bin 16 is two and a half teeth up, in the middle of a valley, and is held at the first
    // pass's floor of 0.1. Bin 13 is next to the tooth at 12.8 and passes whole.
    EXPECT_NEAR(enhanced[2 * 16] / 1.0 / spectrum[2 * 16], 0.1, 0.001);
}

TEST(MmhfStages, MapsTheFloorToTheDepthAndKeepsTheTop)
{
    int16_t gain_q15[] = {328, 3277, 32767, 1036};  // -40, -20, 0 and -30 dB
    const int16_t floor_q15[] = {328, 328, 328, 1036};
    int32_t work[4];
    // Works in place. In decibels a gain is scaled by depth over floor: with a floor of -40 and a
    // depth of -20, -20 becomes -10. In the last entry the gain is at its own floor of -30, and so
    // ends at the depth.
    Zelvo_MMHF_GainMap_HIFI(gain_q15, floor_q15, 3277, 4, work);
    const double expected_db[] = {-20, -10, 0, -20};
    for (int k = 0; k < 4; ++k) {
        EXPECT_NEAR(20 * std::log10(gain_q15[k] / 32768.0), expected_db[k], 0.1) << k;
    }
}

TEST(MmhfStages, ScenesChangeAfterTheirTimes)
{
    Reducer reducer;
    AudioMmhfState& state = *reducer.state();
    // Each call goes on from the scene and counts the one before has left, so the order of the
    // calls below matters.
    const auto hear = [&](int frames, int dbfs, int16_t pitch) {
        state.levels.frameDbfsQ8 = state.levels.previousFrameDbfsQ8 = static_cast<int16_t>(dbfs * 256);
        for (int frame = 0; frame < frames; ++frame) {
            // Cleared within the loop, so that each frame starts without activity whatever the
            // last call made of it.
            state.levels.active = 0;
            EXPECT_EQ(Zelvo_MMHF_ModeAdapt(&state, pitch), pitch != kNoPitch);
        }
        return state.scene.scene;
    };
    hear(10, -60, kNoPitch);
    // The level starts at -40 dBFS and holds for the first ten frames. Then each frame goes a
    // fortieth of the way to -60: 5120 / 40 = 128, then 4992 / 40 = 125.
    for (const int expected_q8 : {-10240, -10368, -10493, -10615}) {
        EXPECT_EQ(state.scene.noiseDbfsQ8, expected_q8);
        hear(1, -60, kNoPitch);
    }
    hear(60, -25, 80);
    // Each change is caught between two calls: quiet comes after 1900 to 2100 frames, loud after
    // 400 to 500, and normal again after 600 to 650.
    EXPECT_EQ(hear(1900, -80, kNoPitch), kNormal);
    EXPECT_EQ(state.scene.lowNoise, 1);
    EXPECT_EQ(hear(200, -80, kNoPitch), kQuiet);
    EXPECT_EQ(state.scene.lowNoise, 0);
    EXPECT_EQ(hear(400, -30, kNoPitch), kQuiet);
    EXPECT_EQ(hear(100, -30, kNoPitch), kLoud);
    EXPECT_EQ(hear(600, -50, kNoPitch), kLoud);
    EXPECT_EQ(hear(50, -50, kNoPitch), kNormal);
}

TEST(MmhfStages, NoUpperBandEndsLouderThanTheLowBandsTop)
{
    Reducer reducer;
    reducer.state()->upperBand.allowedMagnitude = 4000;
    std::vector<int32_t> spectrum(kCommonSpectrumWords);
    spectrum[2 * 260] = 8000 << kExponent;
    // Negative and in the imaginary part, so that neither the sign nor the part may matter for the
    // magnitude.
    spectrum[2 * 300 + 1] = -(16000 << kExponent);
    int16_t gains_q15[kHighBandGains] = {30000, 30000, 30000, 100, 0, 0, 0, 0, 7, 7};
    Zelvo_MMHF_GainAdjust_HighBin(reducer.state(), spectrum.data(), gains_q15, kExponent);
    // 8000 has to come down to the allowed 4000, hence a half, and 16000 a quarter. The third band
    // is silent and keeps its gain; the next five are raised to a floor of 1304, and the last two
    // stay untouched.
    EXPECT_NEAR(gains_q15[0], 16384, 3);
    EXPECT_NEAR(gains_q15[1], 8192, 3);
    EXPECT_THAT(std::span(gains_q15).subspan(2), ElementsAre(30000, 1304, 1304, 1304, 1304, 1304, 7, 7));
}

TEST(MmhfStages, LineOfTheLikelihoodIsCapped)
{
    const int32_t snr_q15[] = {2 << 15, 2 << 15, 100 << 15, 0};
    const int32_t slopes_q20[] = {3 << 20, 1 << 19};
    int32_t log_ratio_q16[4];
    Zelvo_MMHF_SNRPost_Index(snr_q15, log_ratio_q16, 20, 4, slopes_q20, -(2 << 20));
    // In turn 3 * 2 - 2 = 4, 0.5 * 2 - 2 = -1, 298 capped to 20, and the bare offset. The slopes
    // alternate between even and odd entries. The estimator's own line is capped at 10 instead.
    EXPECT_THAT(log_ratio_q16, ElementsAre(4 << 16, -(1 << 16), 20 << 16, -(2 << 16)));
}

// Loud noise, no echo, and a filter that has blocked the talker.
struct MmhfResidual : testing::Test {
    MmhfResidual()
    {
        // Well past the start-up frames.
        state.frames = 100;
        state.params.noiseTypeLevelDb = -40;
        state.floors.lowerDbQ15 = state.floors.upperDbQ15 = db_q15(-30);
        state.levels.echoFreeQ31 = kMax32;
        state.coherence.talker = 0;
        blocking.lastDbQ8 = db_q8(3);
        blocking.classifier.noiseTypeOut = kNoiseStationary + 1;
    }

    // The diffuse power below 500 Hz, below 1 kHz and above, in per cent of the residual's; 0 where it isn't replaced.
    std::vector<int64_t> run(int frames = 1)
    {
        const std::vector<int32_t> residual(2 * state.bins(), 1000);
        std::vector<int16_t> trust_q15(state.bins());
        // Starts at zero, so a bin that the stage does not replace reads as 0 per cent.
        std::vector<int64_t> diffuse(state.bins());
        while (frames-- > 0) {
            Zelvo_MMHF_SR(&state, trust_q15.data(), residual.data(), diffuse.data());
        }
        // The whole is taken as twice the squared magnitude of a residual bin, 4000000, so one per
        // cent is 40000.
        constexpr int64_t kPercent = 2 * (1000 * 1000 + 1000 * 1000) / 100;
        return {diffuse[15] / kPercent, diffuse[31] / kPercent, diffuse[32] / kPercent};
    }

    // Members are initialised in this order, before the constructor's body: each reference needs
    // the member above it.
    Reducer reducer;
    AudioMmhfState& state = *reducer.state();
    Blocking& blocking = state.blocking;
};

TEST_F(MmhfResidual, StandsForTheNoiseFurtherDownTheBetterTheTalkerIsBlocked)
{
    const struct {
        int mean_db, peak_db, babble_frames;
        double talker_share;
        std::vector<int64_t> percent;
    } cases[] = {
        {10, 10, 0, 0.3, {0, 0, 0}}, {10, 11, 0, 0.3, {0, 0, 75}},  {11, 0, 0, 0.3, {0, 50, 100}},
        {11, 11, 0, 0.6, {0, 0, 0}}, {0, 0, 50, 0.6, {0, 50, 100}}, {0, 0, 50, 0.005, {50, 50, 100}},
    };
    for (const auto& c : cases) {
        // The rows share one state, so all four inputs are set for each of them.
        blocking.meanDbQ8 = static_cast<int16_t>(256 * c.mean_db);
        blocking.peakDbQ8 = static_cast<int16_t>(256 * c.peak_db);
        blocking.babbleFrames = c.babble_frames;
        state.coherence.talkerShareQ31 = static_cast<int32_t>(c.talker_share * kMax32);
        EXPECT_EQ(run(), c.percent) << &c - cases;
        // Either full or nothing after a single frame: there is no ramp between the rows.
        EXPECT_EQ(blocking.activeQ15, c.percent[2] != 0 ? kMax16 : 0) << &c - cases;
    }
}

TEST_F(MmhfResidual, HarmonicsInTheTalkersPausesAreBabble)
{
    blocking.meanDbQ8 = db_q8(11);
    blocking.peakDbQ8 = db_q8(13);
    blocking.talkerDbQ8 = full_scale_db_q8(/*wide=*/true) - db_q8(17);  // 13 dB above the noise
    state.coherence.windowMeanQ15 = q15(0.8);
    state.speech.harmonics = 5;
    run(200);
    EXPECT_EQ(blocking.babbleFrames, 0);
    // The count jumps to 100 with the 201st frame; the first 200 leave it at zero.
    run();
    EXPECT_EQ(blocking.babbleFrames, 100);

    // The talker no longer stands clear of it; then the other voices end.
    blocking.talkerDbQ8 -= db_q8(2);
    state.speech.harmonics = 4;
    run(200);
    // The count loses 90 in 200 frames here, but its last ten within ten, so it does not fall at
    // one even rate.
    EXPECT_EQ(blocking.babbleFrames, 10);
    run(10);
    EXPECT_EQ(blocking.babbleFrames, 0);
}

TEST(MmhfNoise, SinksAtTheOnsetOfASuppressedVowelButNotForLong)
{
    Reducer reducer;
    AudioMmhfState& state = *reducer.state();
    state.speech.harmonicsBelow2kHz = 5;
    std::ranges::fill(state.diffuseWeightQ31, q31(0.05));
    // Above the limit of 0.1 for a suppressed bin, so bin 1 must stay as it is between sinking
    // neighbours.
    state.diffuseWeightQ31[1] = q31(0.2);
    for (int frame = 1; frame <= 12; ++frame) {
        // Fresh in each frame, so that the sinking of one frame is seen and does not add up.
        std::vector<int64_t> noise(state.bins(), 32768000);
        std::vector<int32_t> presence_q31(state.bins());
        Zelvo_MMHF_NoiseRecede_HIFI(&state, noise.data(), presence_q31.data());
        // The onset count reaches 3 in the third frame. In the tenth the bin has been suppressed
        // for more than 9 frames, which resets the onset and ends the sinking.
        const bool sinks = frame >= 3 && frame <= 9;
        EXPECT_NEAR(noise[0], sinks ? 32440000 : 32768000, 2) << frame;
        // At bin 63 the factor is 32440 + 149 * 63 / 32 = 32733 in Q15, against 32440 at bin 0;
        // noise of 32768 * 1000 makes these readable.
        EXPECT_NEAR(noise[63], sinks ? 32733000 : 32768000, 2) << frame;
        // 0.999 in Q31. Outside the onset the presence is not written and keeps its zero.
        EXPECT_EQ(presence_q31[0], sinks ? 0x7fdf3b64 : 0) << frame;
        EXPECT_EQ(noise[1], 32768000);
        // Bin 64 is at 2 kHz, the first one beyond the range that may sink.
        EXPECT_EQ(noise[64], 32768000);
    }
}

}  // namespace

/*
 * Checks the compressor from two sides. Some tests play tones through a processing chain with a
 * flat equaliser and compare the level that comes out, and the gate's band state, with the gain
 * expected. Others call the exported steps directly on small arrays, where each result can be
 * worked out by hand. Band 2 of the gate is often the probe, since it holds the 1200 Hz tone.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/eq/compressor_state.h"
#include "algo/chain_fixed/level/test_stages.h"

namespace {

using namespace level_test;
using namespace signals;

constexpr int kRate = 16000;
constexpr double kOneDb = 1 << 19;

struct Compressor : Stages {
    explicit Compressor(AudioDdrcParams params, int16_t rate_index = kRateIndex16k) : Stages(kDown, rate_index)
    {
        use(flat_eq());
        use(params);
    }
    DdrcCompressor& gate() { return ddrc.get()->gate; }
};

TEST(FixedCompressor, RefusesANoiseCeilingOutOfRange)
{
    // The range is tried at its edge: -55 must be accepted, while -56 and 1 lie one step outside.
    // The refused records must leave the stored one as it was.
    const AudioDdrcParams good = {255, 255, -55};
    Compressor compressor(good);
    for (const AudioDdrcParams bad : {AudioDdrcParams{0, 0, 1}, {0, 0, -56}}) {
        EXPECT_EQ(AudioDdrcSetParams(compressor.ddrc.get(), &bad), kAudioDdrcNoiseCeilingOutOfRange);
    }
    AudioDdrcParams stored{};
    AudioDdrcGetParams(compressor.ddrc.get(), &stored);
    EXPECT_EQ(bytes_of(stored), bytes_of(good));
}

TEST(FixedCompressor, LaysItsBandsAndMeasuresFullScaleAtEveryRate)
{
    // A bin is 31.25 Hz wide at each rate, so 400 Hz is 12.8 and rounds to 13. At 8 kHz the
    // spectrum ends at 4000 Hz, below the 5516 Hz edge, which leaves one band fewer.
    const std::vector<int32_t> last_bins[] = {
        {13, 26, 53, 81, 128}, {13, 26, 53, 81, 177, 256}, {13, 26, 53, 81, 177, 512}};
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        Compressor compressor({0, 0, 0}, rate_index);
        std::vector<int32_t> bins;
        for (int i = 0; i < compressor.gate().bandCount; ++i) {
            bins.push_back(compressor.gate().bands[i].lastBin);
        }
        EXPECT_EQ(bins, last_bins[rate_index]);
        EXPECT_NEAR(compressor.tone_gain_db(1200, sine_with_peak(-0.1)), 0, 0.2);
        EXPECT_NEAR(compressor.gate().bands[2].levelDbQ19 / kOneDb, -0.1, 0.1);
    }
}

TEST(FixedCompressor, BothHalvesPullDownABandAboveFullScale)
{
    for (const int excess_db : {3, 12, 14}) {
        Compressor compressor({0, 0, 0});
        compressor.use(steady_agc(20));
        // The steady 20 dB in front lift the tone to excess_db above full scale by the time the
        // compressor sees it.
        const double gain_db = compressor.tone_gain_db(1200, sine_with_peak(excess_db - 20));
        // A Q27 value in 32 bits ends just below 16, which is 12 dB. At 14 dB both halves
        // therefore still see 12, and the gain is 20 - 24 = -4 dB.
        const int measured_db = std::min(excess_db, 12);
        EXPECT_NEAR(compressor.gate().bands[2].levelDbQ19 / kOneDb, measured_db, 0.1);
        EXPECT_NEAR(gain_db, 20 - 2 * measured_db, 0.5);
    }
}

TEST(FixedCompressor, GatesOnlyTheQuietBands)
{
    for (const uint8_t depth_db : {0, 20}) {
        Compressor compressor({depth_db, 0, -55});
        // 2100 Hz is bin 67 and 1000 Hz is bin 32, so they fall into different bands and the loud
        // tone can't keep the quiet one's gate open.
        const Signal quiet = tone(kRate, 0.6, 2100, -70);
        const Signal out = compressor.play(mix(tone(kRate, 0.6, 1000, -30), quiet));
        EXPECT_NEAR(level_of_tone_db(out, kRate, 1000), -30, 0.5);
        EXPECT_NEAR(level_of_tone_db(out, kRate, 2100), -70 - depth_db, 1);
    }
}

TEST(FixedCompressor, LearnsTheNoiseOnlyWithoutVoiceAndUpToItsCeiling)
{
    // Only the first case learns the -38 dB tone as noise: the second counts as voice, and the
    // third has its ceiling below the tone.
    const struct {
        bool voiced;
        int8_t ceilingDb;
        double gainDb;
    } cases[] = {{false, 0, -12}, {true, 0, 0}, {false, -55, 0}};
    for (const auto& [voiced, ceiling_db, gain_db] : cases) {
        Compressor compressor({12, 100, ceiling_db});
        const int32_t peak = voiced ? 10000 : 0;
        compressor.beforeEachFrame = [&] { compressor.common().dnPitch.smoothPeak = peak; };
        EXPECT_NEAR(compressor.tone_gain_db(1200, -38, 1.5), gain_db, 1) << voiced << +ceiling_db;
        // This tone is far above the learned noise and too short for the noise level to climb up
        // to it, so the gate must let it through.
        EXPECT_NEAR(compressor.tone_gain_db(1200, -15, 0.08), 0, 0.3);
    }
}

TEST(FixedCompressor, MovesTheNoiseWithTheGainsBeforeIt)
{
    Compressor compressor({});
    // Band 0 moves by 2 dB of offset and 4 - 1 = 3 dB of level. Band 1 would fall by 40 - 3 = 37
    // dB, but stops at -67.
    const int32_t offsets[kAudioDdrcOffsets] = {2 << 19, -40 * (1 << 19)};
    int32_t last_offsets[kDdrcMaxBands] = {};
    int32_t last_level = 1 << 19;
    // The second frame brings the same offsets and level, so nothing may move again.
    for (int frame = 0; frame < 2; ++frame) {
        Zelvo_D_DRC_agc_noise_gate_adj(&compressor.gate(), 0, offsets, last_offsets, 4 << 19, &last_level);
        EXPECT_EQ(compressor.gate().bands[0].noiseDbQ19 / kOneDb, -50);
        EXPECT_EQ(compressor.gate().bands[1].noiseDbQ19 / kOneDb, -67);
    }
}

TEST(FixedCompressor, CrossFadesItsGainsBinByBin)
{
    std::vector<int32_t> spectrum(130, 10000);
    const int16_t last_bins[] = {10, 14};
    const int32_t gains_q26[] = {0, 1 << 26, 2 << 26};
    Zelvo_D_DRC_apply_gains(spectrum.data(), last_bins, gains_q26, 3, 128);
    // Bin 8 is third in the fade around edge 10, where the weight is 0.25. Bin 14 opens the next
    // fade: 0.97 * 1 + 0.03 * 2 = 1.03.
    for (const auto& [bin, value] :
         {std::pair(5, 0), {6, 301}, {8, 2500}, {13, 9698}, {14, 10301}, {22, 20000}, {64, 20000}}) {
        EXPECT_NEAR(spectrum[2 * bin + 1], value, 1) << bin;
    }
    EXPECT_NEAR(zelvo_common_db2decimal(65, 20, 0, 10), 1778.28 * 1024, 100);
    EXPECT_EQ(zelvo_common_db2decimal(200, 20, 0, 10), INT32_MAX);
}

TEST(FixedCompressor, CanLayItsOwnGainsWithoutADesign)
{
    Compressor compressor({0, 0, 0});
    DdrcCompressor& gate = compressor.gate();
    gate.bands[2].gainQ26 = 1 << 25;  // bins 27 to 53
    for (const int16_t enabled : {0, 1}) {
        gate.enabled = enabled;
        std::vector<int32_t> spectrum(514, 10000);
        Zelvo_D_DRC_compressor_post(spectrum.data(), &gate, 512);
        // The fades cover bins 22 to 29 and 49 to 56. The bins checked lie right beside them,
        // where a single gain applies.
        for (const auto& [bin, value] : {std::pair(21, 10000), {30, 5000}, {48, 5000}, {57, 10000}, {256, 10000}}) {
            EXPECT_EQ(spectrum[2 * bin], enabled != 0 ? value : 10000) << bin;
        }
    }
}

TEST(FixedCompressor, ItsVectorArithmeticClamps)
{
    const int32_t bins[] = {3, -4, INT32_MIN, INT32_MIN};
    std::array<int64_t, 2> powers{};
    Zelvo_D_DRC_int64_vec_power_cplx_int32(powers.data(), bins, 2);
    // The second bin comes to 2 * (2^62 + 2^62) = 2^64, more than a signed 64-bit value holds.
    EXPECT_EQ(powers, (std::array<int64_t, 2>{50, INT64_MAX}));

    const int64_t terms[] = {50, -8, INT64_MAX};
    EXPECT_EQ(Zelvo_D_DRC_int64_vec_sum_int64(terms, 2), 42);
    EXPECT_EQ(Zelvo_D_DRC_int64_vec_sum_int64(terms, 3), INT64_MAX);

    const int32_t values[] = {1000, -3, INT32_MIN};
    const int32_t gains_q26[] = {3 << 26, 1 << 25, 2 << 26};
    std::array<int32_t, 3> products{};
    Zelvo_D_DRC_int32_vec_mult_shl_int32_int32(products.data(), values, gains_q26, 31 - 26, 3);
    EXPECT_EQ(products, (std::array{3000, -2, INT32_MIN}));
}

}  // namespace

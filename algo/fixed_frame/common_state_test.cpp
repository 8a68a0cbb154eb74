/*
 * Checks the shared frame record from its creation to its refusals: what initialisation clears,
 * how damage is found, how a packed parameter block is decoded, stored and packed again, and which
 * values are turned away. The fixture supplies a prepared record and a plain parameter set; a test
 * alters fields of that set and hands it over packed, so such a trial passes through both packing
 * and decoding. The rest runs noise through the crossover coefficients that SetParam derives, and
 * compares entries of the computed tables with known values.
 */
#include "algo/fixed_frame/common_state.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

namespace {

using namespace fixed_frame;
using testing::ElementsAre;
using testing::ElementsAreArray;

class CommonState : public testing::Test {
protected:
    int32_t set()
    {
        const AudioCommonPackedParam packed = pack_common_param(param);
        return AudioCommonSetParam(&state, &packed);
    }
    // `state` refers to the record inside `frames`, so `frames` has to be declared, and thereby
    // built, first.
    TestFrames frames;
    AudioCommonState& state = *frames.common();
    AudioCommonParam param = plain_param();
};

TEST(CommonInit, ClearsItsOwnBytesAndNoMore)
{
    const uint32_t bytes[] = {41088, 42880, 46464};
    for (const int16_t rate : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        // The fill of -1 exposes both a byte left uncleared and one cleared too many. 6000 words
        // are 48,000 bytes, more than the largest record needs, and int64_t gives the memory the
        // alignment of the record's widest members.
        std::vector<int64_t> memory(6000, -1);
        auto* const state = reinterpret_cast<AudioCommonState*>(memory.data());
        ASSERT_EQ(AudioCommonInit(state, rate, kVoiceHandset), kCommonOk);
        // At 8 kHz 41,088 / 8 = 5136, so word 5135 is the last one cleared and word 5136 must
        // still hold -1.
        EXPECT_EQ(memory[bytes[rate] / 8 - 1], 0);
        EXPECT_EQ(memory[bytes[rate] / 8], -1);
        EXPECT_EQ(AudioCommonCheckMem(state), kCommonOk);
        // The speaker's biquads run at the rate of the downlink's output, which is 16 kHz even
        // when the chain works at 8 kHz. The last entry shows that the setup reached the end of
        // the array.
        EXPECT_EQ(state->spkBqNext[11].rate, rate == kRateIndex32k ? 32000 : 16000);
    }
    EXPECT_EQ(AudioCommonInit(nullptr, 0, 0), kCommonNullState);
}

TEST_F(CommonState, DamageIsFound)
{
    // Geometry and guards are damaged one at a time. Flipping the same bit twice restores the
    // field, so each failure belongs to one field alone, and the check after the loop proves that
    // nothing stayed damaged.
    for (void* field : std::initializer_list<void*>{&state.headGuard, &state.rateIndex, &state.frameLen, &state.fftLen,
                                                    &state.win30Len, &state.win20Len, &state.guard16, &state.guard7,
                                                    &state.guardPair[1], &state.mic[3].guard, &state.dn.guard,
                                                    &state.upPitch.guard, &state.guard3}) {
        *static_cast<uint8_t*>(field) ^= 2;
        EXPECT_EQ(AudioCommonCheckMem(&state), kCommonDamagedState);
        *static_cast<uint8_t*>(field) ^= 2;
    }
    EXPECT_EQ(AudioCommonCheckMem(&state), kCommonOk);
}

TEST_F(CommonState, StoredBlockIsDecodedAndComesBack)
{
    const AudioCommonPackedParam block = {{0x13, 0xA5, 0x53, 0x00, 0xFA, 0x29, 0x16, 0xA8, 0x7D, 0xC1, 0x1E, 0x16,
                                           0x42, 0x02, 0x99, 0x2E, 0x15, 0xB6, 0x21, 0xF3, 0xA4, 0x80, 0x1A, 0x50,
                                           0x61, 0xE8, 0x03, 0x3A, 0xE0, 0x75, 0x09, 0xBA, 0xD8, 0x14, 0x2C, 0x01}};
    ASSERT_EQ(AudioCommonSetParam(&state, &block), kCommonOk);
    const AudioCommonParam& p = state.param;
    EXPECT_THAT(
        (std::vector<int>{p.micNum, p.hfBlockTestEnable, p.secondRefEnable, p.noiseTypeEnable, p.mmhfSwitch,
                          p.dynSwitchEnable, p.dnnEnable, p.soundFieldEnable, p.soundFieldMode, p.hsBlockTestEnable}),
        ElementsAre(3, 1, 1, 0, 1, 0, 0, 1, 0, 1));
    EXPECT_THAT(p.slotOrder, ElementsAre(3, 2, 1, 0));
    EXPECT_THAT(p.slotInput, ElementsAre(2, 0, 1, 1));
    EXPECT_THAT(p.micGainIdx, ElementsAre(-1, 20, -20, 0));
    EXPECT_THAT(p.micDelay, ElementsAre(10, 1, 0, 5));
    EXPECT_THAT((std::vector<int>{p.bypassMic, p.hsBlockCount, p.hsBlockMargin, p.upOutGainIdx, p.dnInGainIdx,
                                  p.dnOutGainIdx, p.refGainIdx, p.hpfUpSel, p.hpfDnSel}),
                ElementsAre(2, 5, 2, -3, 5, -20, 7, 6, 2));
    EXPECT_THAT(
        (std::vector<int>{p.aecBandMode, p.aecBandOffset[0], p.aecBandOffset[1], p.aecBandOffset[2], p.hfnrSwapEnable}),
        ElementsAre(9, 1, 5, 3, 1));
    EXPECT_THAT((std::vector<int>{p.cnLevelDb, p.cnLevelMax, p.cnOffsetDb, p.cnStepIdx, p.noiseTypeThr}),
                ElementsAre(-82, 33, -6, 2, -128));
    EXPECT_THAT((std::vector<int>{p.stereoEnable, p.xoverTypeMain, p.xoverTypeSecond, p.xoverFreq, p.secondGainIdx,
                                  p.channelDelay, p.mainAtten, p.secondAtten}),
                ElementsAre(1, 2, 1, 1000, -6, -32, 2, 7));
    EXPECT_THAT(
        (std::vector<int>{p.dnnFeatCfg, p.micLevelThrLow, p.micLevelThrHigh, p.micLevelDiffThr, p.micBlockCount}),
        ElementsAre(9, -70, -40, 20, 300));

    EXPECT_THAT(state.cn.bandGainQ10, ElementsAre(813, 646, 513, 3, 3));
    EXPECT_EQ(state.tone.ratioQ7, 105);
    EXPECT_EQ(state.tone.energyThr, 1 << 14);
    // The index is in dB: -6 gives 1024 * 10^(-6/20) = 513.
    EXPECT_EQ(state.secondGainQ10, 513);
    // The attenuation goes in steps of 2 dB: 2 means -4 dB, 32768 * 10^(-4/20) = 20675, and 7
    // means -14 dB, 6538.
    EXPECT_NEAR(state.mainAttenQ15, 20675, 100);
    EXPECT_NEAR(state.secondAttenQ15, 6538, 30);

    // The bytes can only come back identical because the block has no bit set in the places that
    // the format leaves unused; see UnusedBitsComeBackAsZero.
    AudioCommonPackedParam back;
    ASSERT_EQ(AudioCommonGetParam(&state, &back), kCommonOk);
    EXPECT_THAT(back.bytes, ElementsAreArray(block.bytes));
}

TEST(CommonParam, UnusedBitsComeBackAsZero)
{
    // This goes straight through unpacking and packing, because SetParam would refuse values such
    // as the microphone count that all ones give.
    AudioCommonPackedParam ones;
    std::ranges::fill(ones.bytes, 0xFF);
    AudioCommonPackedParam expected = ones;
    // Each mask holds the bits in use: byte 0 comes back as 0x1F, without its top three.
    for (const auto& [byte, bits] :
         {std::pair{0, 0x1F}, {3, 0x0F}, {11, 0x3F}, {13, 0x0F}, {15, 0x3F}, {27, 0x3F}, {29, 0x7F}}) {
        expected.bytes[byte] = static_cast<uint8_t>(bits);
    }
    EXPECT_THAT(pack_common_param(unpack_common_param(ones)).bytes, ElementsAreArray(expected.bytes));
}

TEST_F(CommonState, RefusalsChangeNothing)
{
    using P = AudioCommonParam;
    // Where a setting exists for each slot, the code is the base minus the slot, so a bad gain in
    // slot 3 gives kCommonBadMicGain - 3. Many values lie one step outside the range: gains of 20
    // and a channel delay of -32 pass in the stored block, 21 and -33 don't. The entry with two
    // bad gains fixes the order of the tests, as the uplink's output gain is reported before the
    // downlink's input gain.
    const struct {
        void (*change)(P&);
        int32_t code;
    } cases[] = {
        {[](P& p) { p.micNum = 0; }, kCommonBadMicCount},
        {[](P& p) { p.micNum = 5; }, kCommonBadMicCount},
        {[](P& p) { p.micDelay[3] = 11; }, kCommonBadMicDelay},
        {[](P& p) { p.micGainIdx[3] = -21; }, kCommonBadMicGain - 3},
        {[](P& p) { p.refGainIdx = 21; }, kCommonBadRefGain},
        {[](P& p) { p.upOutGainIdx = p.dnInGainIdx = 21; }, kCommonBadUplinkOutputGain},
        {[](P& p) { p.dnInGainIdx = 21; }, kCommonBadDownlinkInputGain},
        {[](P& p) { p.dnOutGainIdx = -21; }, kCommonBadSpeakerGain},
        {[](P& p) { p.secondGainIdx = 21; }, kCommonBadSpeakerGain},
        {[](P& p) { p.bypassMic = 2; }, kCommonBadBypassMic},
        {[](P& p) { p.micNum = 4, p.bypassMic = 5; }, kCommonBadBypassMic},
        {[](P& p) { p.slotOrder[1] = 4; }, kCommonBadSlotOrder - 1},
        {[](P& p) { p.slotInput[2] = 2; }, kCommonBadSlotInput - 2},
        {[](P& p) { p.noiseTypeThr = 16; }, kCommonBadNoiseTypeThreshold},
        {[](P& p) { p.noiseTypeThr = -124; }, kCommonBadNoiseTypeThreshold},
        {[](P& p) { p.channelDelay = -33; }, kCommonBadChannelDelay},
    };
    // The snapshot is compared byte by byte, so that a refusal which had already stored some
    // fields would show.
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&state);
    const std::vector<uint8_t> before(bytes, bytes + sizeof state);
    for (const auto& [change, code] : cases) {
        // Starting afresh keeps the previous case's bad value from causing this one's refusal.
        param = plain_param();
        change(param);
        EXPECT_EQ(set(), code);
        EXPECT_EQ(std::memcmp(bytes, before.data(), before.size()), 0) << code;
    }
    EXPECT_EQ(AudioCommonSetParam(&state, nullptr), kCommonNullParams);
    EXPECT_EQ(AudioCommonGetParam(nullptr, nullptr), kCommonNullState);
}

TEST_F(CommonState, EachSpeakerGetsTheCrossoverThatItAsksFor)
{
    // A first-order low-pass adds the previous sample and a high-pass subtracts it, so the sign of
    // the second coefficient tells them apart.
    const auto passes_bass = [](const int32_t* numerator) { return numerator[1] > 0; };
    const struct {
        uint8_t main, second;
        bool main_is_low;
    } cases[] = {{kCrossoverLowPass, kCrossoverHighPass, true},
                 {kCrossoverHighPass, kCrossoverLowPass, false},
                 {kCrossoverNone, kCrossoverHighPass, true},
                 {kCrossoverHighPass, kCrossoverNone, false}};
    // A speaker set to kCrossoverNone still gets a numerator, the complement of the other
    // speaker's: none beside a high-pass gives a low-pass.
    for (const auto& [main, second, main_is_low] : cases) {
        param.xoverTypeMain = main;
        param.xoverTypeSecond = second;
        ASSERT_EQ(set(), kCommonOk);
        EXPECT_EQ(passes_bass(state.xoverB1), main_is_low);
        EXPECT_EQ(passes_bass(state.xoverB2), !main_is_low);
        // Both speakers share one feedback, so it must be the same whichever of them gets the
        // bass.
        EXPECT_NEAR(state.xoverA[0], G_AUDIO_COMMON_CROSSOVER_FILTER_A_16K[1][0], 200);
    }
    // The main speaker is still a high-pass from the last case, and two of the same kind are
    // refused. This code is not among RefusalsChangeNothing, since most of the block has been
    // taken by then.
    param.xoverTypeSecond = kCrossoverHighPass;
    EXPECT_EQ(set(), kCommonBadCrossover);
    param.xoverTypeSecond = 3;
    EXPECT_EQ(set(), kCommonBadCrossover);
}

// A burst of noise through both filters, and then silence.
TEST(Crossover, IsSilentAfterTheSoundWhereverItLies)
{
    for (const auto& [rate_index, highest] : {std::pair{kRateIndex8k, 7840}, {kRateIndex32k, 15680}}) {
        // A first-order section has its pole at 1 for a cutoff of 0 Hz and at -1 for half the
        // sampling rate, and would never fall silent at either. SetParam must accept these
        // extremes and still give filters that decay. `highest` is 0.49 of the output rate: 7840
        // Hz at 16 kHz.
        for (const int hz : {0, 3, 20, highest, highest + 150, 65535}) {
            TestFrames frames(rate_index);
            AudioCommonParam param = plain_param();
            param.xoverTypeMain = kCrossoverHighPass;
            param.xoverFreq = static_cast<uint16_t>(hz);
            const AudioCommonPackedParam packed = pack_common_param(param);
            ASSERT_EQ(AudioCommonSetParam(frames.common(), &packed), kCommonOk) << hz;
            const AudioCommonState& common = *frames.common();
            for (const int32_t* const numerator : {common.xoverB1, common.xoverB2}) {
                Samples samples = signals::to_int16(signals::noise(16000, 3, 1, -10));
                std::fill(samples.begin() + 16000, samples.end(), int16_t{0});
                // Filtering in place makes the second section take the first one's output; each
                // starts with a history of its own.
                for (int section = 0; section < 2; ++section) {
                    int64_t in = 0, out = 0;
                    AudioCommonFilt16Order2(samples.data(), samples.data(), common.xoverA, numerator, &in, &out,
                                            static_cast<int32_t>(samples.size()));
                }
                EXPECT_LE(*std::max_element(samples.end() - 1600, samples.end()), 4) << hz;
            }
        }
    }
}

TEST(CommonTables, FormulasGiveTheKnownEntries)
{
    const auto some = [](const auto& table, std::vector<size_t> places) {
        std::vector<int64_t> entries;
        std::ranges::transform(places, std::back_inserter(entries), [&](size_t i) { return table[i]; });
        return entries;
    };
    EXPECT_THAT(some(G_AUDIO_COMMON_SQRTHANTAB20MS_8K, {0, 1, 2, 159}), ElementsAre(635, 1271, 1905, 635));
    EXPECT_THAT(some(G_AUDIO_COMMON_SQRTHANTAB20MS_16K, {0, 1, 2, 160}), ElementsAre(321, 642, 963, 32767));
    EXPECT_THAT(some(G_AUDIO_COMMON_DELWINTAB30MS_16K, {0, 240}), ElementsAre(0, 21845));
    EXPECT_THAT(some(G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_16K, {0, 80}), ElementsAre(256, 192));
    // One entry for each dB from -20 to 20 in Q10: entry 20 is 1024, or 0 dB, and entry 40 is ten
    // times that.
    EXPECT_THAT(some(G_AUDIO_COMMON_GAINTAB, {0, 1, 2, 20, 39, 40}), ElementsAre(102, 115, 129, 1024, 9126, 10240));
    EXPECT_THAT(some(G_AUDIO_COMMON_SSPECIND, {1, 15, 16, 21}), ElementsAre(3, 45, 50, 75));
    EXPECT_THAT(some(G_AUDIO_COMMON_SLOGSPECH, {0, 1, 100}), ElementsAre(-18863, -11897, -2466));
    for (const auto& [place, value] : {std::pair{0u, 419}, {3u, 1621}, {31u, 4096}, {78u, 4414}, {255u, 3844}}) {
        // The tolerance is relative, about 3 for 419 and 29 for 4096.
        EXPECT_NEAR(G_AUDIO_COMMON_AWEIGHTSQRTCOEF[place], value, 0.007 * value);
    }
}

}  // namespace

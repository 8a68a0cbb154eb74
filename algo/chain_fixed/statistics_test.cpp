/*
 * Checks the statistics through their public getters, and the packing of data hooks. Some tests
 * send tones through a whole chain; others set the shared record by hand and run only the
 * statistics steps, which lets them choose the exact frame on which a second closes or an event is
 * counted. The expected numbers depend on that frame count, so adding or dropping a frame shifts
 * them.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/data_hooks.h"
#include "algo/chain_fixed/test_chain.h"

namespace {

// Tries every refusal before the successful call. The 0x55 fill makes bytes that the getter leaves
// alone recognisable in the result.
template <typename Log>
Log read(uint32_t (*getter)(const AudioVoiceState*, void*, uint32_t), const TestChain& chain)
{
    Log log;
    std::memset(&log, 0x55, sizeof(log));
    EXPECT_EQ(getter(chain.state, &log, sizeof(log) - 1), kVoiceLogTooSmall);
    EXPECT_EQ(getter(chain.state, nullptr, sizeof(log)), kVoiceNullLog);
    EXPECT_EQ(getter(nullptr, &log, sizeof(log)), kVoiceNullState);
    EXPECT_EQ(getter(chain.state, &log, sizeof(log)), kVoiceOk);
    return log;
}

// The uplink's statistics step on frames of one level, with the shared record as the test has set it.
void count_uplink(TestChain& chain, int frames, double level_db)
{
    // 0.01 s at 16 kHz is 160 samples, one frame.
    const std::vector<int16_t> frame = signals::to_int16(signals::tone(16000, 0.01, 1000, level_db));
    for (int i = 0; i < frames; ++i) {
        // The statistics steps don't advance this counter, yet AudioVoiceGetStatLog needs it above
        // 1000 before it reports means.
        ++chain.state->upFrames;
        // The null third microphone is allowed as long as micNum is below 3.
        AudioVoiceGetBsdMicRms(chain.state, frame.data(), frame.data(), nullptr, 160);
        AudioVoiceUpBsd(chain.state, &chain.common(), frame.data(), 160, frame.data());
    }
}

TEST(VoiceStatistics, KnowTheLastFramesLevels)
{
    for (const uint8_t microphones : {1, 3}) {
        AudioVoiceParams params = ready_voice_params(kVoiceUpDpga, kVoiceDnEq);
        params.dpga.gainDb = 6;
        change_common(params, [&](AudioCommonParam& common) {
            common.micNum = microphones;
            common.slotInput[1] = 0;
            common.micGainIdx[1] = 2;
            common.dnOutGainIdx = -5;
        });
        TestChain chain(params, voice_config(kVoiceHandset, kRateIndex8k));
        const auto tone = [](double level_db) { return signals::tone(8000, 0.3, 500, level_db); };
        chain.send({tone(-20), tone(-30), tone(-40)}, {tone(-25)});
        chain.receive(tone(-15));

        const auto levels = read<AudioVoiceEchoDet>(AudioVoiceGetBsdEchoDet, chain);
        // With 6 dB of pre-gain the microphones read -20 + 6 = -14, -30 + 6 + 2 = -22 and -40 + 6
        // = -34; those not in use read -90. The downlink goes from -15 to -20 through its output
        // gain of -5.
        const std::pair<int32_t, int> expected[] = {{levels.downlinkInDbQ15, -15},
                                                    {levels.downlinkOutDbQ15, -20},
                                                    {levels.micDbQ15[0], -14},
                                                    {levels.micDbQ15[1], microphones > 1 ? -22 : -90},
                                                    {levels.micDbQ15[2], microphones > 2 ? -34 : -90},
                                                    {levels.referenceDbQ15, -25},
                                                    {levels.uplinkOutDbQ15, -14}};
        for (const auto& [level_q15, db] : expected) {
            EXPECT_NEAR(level_q15 / 32768.0, db, 0.2);
        }
    }
}

TEST(VoiceStatistics, SumUpEachSecondAndTheWholeCall)
{
    TestChain chain(ready_voice_params());
    AudioCommonState& common = chain.common();
    common.subbandRms[0].totalDb = -60;
    common.aecBsdWord = 1;
    // Seconds close on frames 100, 200 and so on, so nine are closed here. The level is still 0
    // because 999 frames aren't more than 1000.
    count_uplink(chain, 999, -30.5);
    EXPECT_EQ(read<AudioVoiceStatLog>(AudioVoiceGetStatLog, chain).micLevel, 0) << "too early";
    common.aecBsdWord = 0;
    // The first of these is frame 1000, which closes the tenth second; that one holds speech only.
    count_uplink(chain, 70, -10);
    common.aecDt = 1;
    // Frame 1100 closes the eleventh second, which covers frames 1000 to 1099. The far end talks
    // from 1070 on, which gives the 30 frames expected below.
    count_uplink(chain, 31, -10);

    const auto seconds = read<AudioVoiceBsdLog>(AudioVoiceGetBsdLog, chain);
    // Index 9 is the newest second, the one without speech, so index 8 is the last with it.
    EXPECT_EQ(seconds.micDb[8], -31);
    EXPECT_EQ(seconds.uplinkOutDb[8], -31);
    EXPECT_NEAR(seconds.subbandDb[8], -60, 1);
    EXPECT_EQ(seconds.micDb[9], kVoiceSilenceDb);
    EXPECT_EQ(seconds.farEndFrames[9], 30);
    EXPECT_EQ(seconds.unwritten[0], 0x55);

    const auto call = read<AudioVoiceStatLog>(AudioVoiceGetStatLog, chain);
    EXPECT_EQ(call.micLevel, 90 - 31) << "the second without speech doesn't count";
    EXPECT_NEAR(call.subbandLevel, 90 - 60, 1);
    EXPECT_EQ(call.unwritten[0], 0x55);
}

TEST(VoiceStatistics, AWhisperEndsWithTheAgcThatFoundIt)
{
    TestChain chain(ready_voice_params(kVoiceUpAgc));
    // A word that isn't 0 counts as a whisper. If it outlived the change of parameters, the 1000
    // frames below would be just enough to count one.
    chain.common().agcGainWord = 1;
    ASSERT_EQ(chain.set(ready_voice_params(kVoiceUpEq)), kVoiceOk);
    count_uplink(chain, 1000, -30);
    EXPECT_EQ(read<AudioVoiceStatLog>(AudioVoiceGetStatLog, chain).whispers, 0);
}

TEST(VoiceStatistics, TheGainIsTheOneThatIsHeard)
{
    AudioVoiceParams params = ready_voice_params(kVoiceUpAgc);
    // 26 quarters of a dB are 6.5 dB.
    change_agc(params.agcUp, [](AudioAgcTuning& agc) { agc.maxGainQuarterDb = 26; });
    TestChain chain(params);
    const signals::Signal tone = signals::tone(16000, 1, 1000, -50);
    // Adding 50 takes off the input's -50 dB and leaves the gain. The level is taken from sample
    // 8000 on, once the gain has had half a second to rise.
    const double heard_db = signals::level_db(chain.send({tone, tone}, {}), 8000) + 50;
    EXPECT_NEAR(heard_db, 6.5, 0.3);
    // The log holds whole dB rounded down, so 6.5 reads as 6.
    EXPECT_EQ(read<AudioVoiceBsdLog>(AudioVoiceGetBsdLog, chain).uplinkGainDb[9], 6);
}

TEST(VoiceStatistics, CountWhatGoesOnForTenSecondsDespiteShortGaps)
{
    TestChain chain(ready_voice_params());
    const auto whispers_after = [&](int frames, int gap) {
        chain.common().agcGainWord = 2;
        count_uplink(chain, frames, -30);
        chain.common().agcGainWord = 0;
        count_uplink(chain, gap, -30);
        return read<AudioVoiceStatLog>(AudioVoiceGetStatLog, chain).whispers;
    };
    // The run stops one frame short of 1000, and a gap of 20 ends it.
    EXPECT_EQ(whispers_after(999, 20), 0);
    // A gap of 19 leaves the run alive at 999, so the single frame of the next call completes it.
    EXPECT_EQ(whispers_after(999, 19), 0);
    EXPECT_EQ(whispers_after(1, 19), 1);
    // The same run goes on far past 1000 and isn't counted again; the gap of 20 then ends it.
    EXPECT_EQ(whispers_after(2500, 20), 1);
    ASSERT_EQ(AudioVoiceReset(&chain.config, chain.state), kVoiceOk);
    // The total of 2 shows that the reset kept the first whisper.
    EXPECT_EQ(whispers_after(1000, 0), 2);

    const int16_t silence[160] = {};
    chain.common().subbandRms[0].active = 1;
    for (int i = 0; i < 1000; ++i) {
        AudioVoiceDnBsd(chain.state, silence, silence, 160, &chain.common());
    }
    const auto call = read<AudioVoiceStatLog>(AudioVoiceGetStatLog, chain);
    // Adding 0 turns the uint8_t counts into int, so that both pairs have the same type.
    EXPECT_EQ(std::pair(call.volumeBoosts + 0, call.bandwidthExtensions + 0), std::pair(1, 0));
    EXPECT_EQ(read<AudioVoiceBsdLog>(AudioVoiceGetBsdLog, chain).downlinkInDb[9], kVoiceSilenceDb);
}

TEST(VoiceStatistics, NameTheSetInForceAndTheStagesOfItsDevice)
{
    AudioVoiceParams params = ready_voice_params(kVoiceUpAec | kVoiceUpAnr, kVoiceDnDdrc);
    params.dmdWord = 0xBEEF;
    TestChain chain(params, voice_config(8, kRateIndex32k));
    using Bytes = std::array<uint8_t, 14>;
    const auto log = read<AudioVoiceDmdLog>(AudioVoiceGetDmdLog, chain);
    Bytes bytes;
    std::memcpy(bytes.data(), &log, bytes.size());
    // The first four bytes are the untouched head, and each 16-bit field has its low byte first:
    // 0xBEEF appears as 0xEF, 0xBE.
    EXPECT_EQ(bytes, (Bytes{0x55, 0x55, 0x55, 0x55, 2, 3, 0x31, 0, 0, 1, 0, 0, 0xEF, 0xBE}));

    const auto times = read<std::array<int32_t, 32>>(AudioVoiceGetMcps, chain);
    for (size_t word = 0; word < times.size(); ++word) {
        // The words still holding the 0x55 fill are those of stages this mode lacks, and word 24,
        // which no mode has.
        EXPECT_EQ(times[word] != 0, word == 4 || word == 5 || word == 24) << word;
    }
}

TEST(VoiceDataHooks, PackWhatWasNamed)
{
    const int16_t a[] = {1, 2}, b[] = {3, 4}, c[] = {5, 6}, d[] = {7, 8};
    using Words = std::vector<uint16_t>;
    const auto packet = [](int32_t (*copy)(void*)) {
        Words words(200);
        // The copy functions return a length in bytes, and two bytes make a word.
        words.resize(copy(words.data()) / 2);
        return words;
    };
    const auto name_two_frames = [&] {
        AudioVoiceAddDataHook(2, 2, a);
        AudioVoiceAddDataHook(1, 4, b);
        AudioVoiceAddDataHook(2, 2, c);
        AudioVoiceAddDataHook(1, 4, d);
    };
    name_two_frames();
    // After the head and the number of entries, each entry has its two sizes and then its data, in
    // the order of naming.
    EXPECT_EQ(packet(AudioVoiceCopyDataHook10ms),
              (Words{0x1234, 0x5678, 0x9ABC, 0xDEF0, 4, 2, 2, 1, 2, 1, 4, 3, 4, 2, 2, 5, 6, 1, 4, 7, 8}));
    name_two_frames();
    // Here entries of the same shape are joined: `a` and `c` become one entry of 4 items, `b` and
    // `d` one of 2.
    EXPECT_EQ(packet(AudioVoiceCopyDataHook),
              (Words{0x1234, 0x5678, 0x9ABC, 0xDEF0, 2, 4, 2, 1, 2, 5, 6, 2, 4, 3, 4, 7, 8}));
    // Copying empties the list, so a second copy has length 0.
    EXPECT_EQ(packet(AudioVoiceCopyDataHook), Words{});

    // Six rounds name 24 hooks, and the number in the packet stops at kVoiceDataHooks.
    for (int i = 0; i < 6; ++i) {
        name_two_frames();
    }
    EXPECT_EQ(packet(AudioVoiceCopyDataHook10ms)[4], kVoiceDataHooks);
}

TEST(VoiceStatistics, RememberASingleBurst)
{
    TestChain chain(ready_voice_params());
    // The third step has no burst, yet the log must still report the one from the second.
    for (const auto& [burst, heard] : {std::pair(0, 0), {1, 1}, {0, 1}}) {
        chain.common().tmnrBurstFlag = static_cast<int8_t>(burst);
        count_uplink(chain, 1, -30);
        EXPECT_EQ(read<AudioVoiceStatLog>(AudioVoiceGetStatLog, chain).burstHeard, heard);
    }
}

}  // namespace

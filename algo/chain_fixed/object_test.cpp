// The object's life: what it refuses, where it lays its modules, and what it notices of damage.
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"

namespace {

// Exercises the voice object from creation through reset to its frame calls, mostly by spoiling
// one thing at a time and comparing the returned code. Buffers are cut to the exact byte, so both
// the smallest size that works and the one just below it are covered. Other tests write straight
// into the state to imitate damage, and then expect uplink and downlink to report it separately.
// The checksum is held against fixed values, since the damage checks rest on it.
TEST(VoiceObject, CrcIsThatOfX25)
{
    const uint8_t zeros[64] = {};
    EXPECT_EQ(AudioVoiceGetCrc16("123456789", 9), 0x906E);
    EXPECT_EQ(AudioVoiceGetCrc16(zeros, 64), 0xA494);
    // With no bytes the starting value 0xFFFF is merely inverted, which gives 0.
    EXPECT_EQ(AudioVoiceGetCrc16(zeros, 0), 0);
}

TEST(VoiceObject, CreateStaysInsideWhatItIsGiven)
{
    constexpr uint32_t kRecord = kVoiceRecordBytes;
    // Eight spare bytes let the record start at offset 3 and still fit: 3 bytes of offset, 5 of
    // padding and the record itself.
    std::vector<uint8_t> memory(kRecord + 8);
    AudioVoiceState* state = nullptr;
    const auto create = [&](uint32_t offset, uint32_t bytes, const AudioVoiceExtMem* external = nullptr) {
        return AudioVoiceCreate(&state, external, bytes, kVoiceMinScratchBytes, memory.data() + offset);
    };
    EXPECT_EQ(AudioVoiceCreate(nullptr, nullptr, kRecord, kVoiceMinScratchBytes, memory.data()), kVoiceNullState);
    EXPECT_EQ(AudioVoiceCreate(&state, nullptr, kRecord, kVoiceMinScratchBytes, nullptr), kVoiceNullMemory);
    EXPECT_EQ(AudioVoiceCreate(&state, nullptr, kRecord, kVoiceMinScratchBytes - 1, memory.data()),
              kVoiceScratchTooSmall);
    EXPECT_EQ(create(0, 100), kVoiceMemoryTooSmall);
    // At offset 3 the record needs 5 bytes of padding, so 4 extra bytes are one too few. The same
    // offset with 5 succeeds below.
    EXPECT_EQ(create(3, kRecord + 4), kVoiceMemoryTooSmall);

    // Both blocks are under the 8 bytes that alignment costs. They count as empty, and creation
    // still succeeds.
    const AudioVoiceExtMem tiny = {{{memory.data(), 4}, {memory.data(), 7}}};
    ASSERT_EQ(create(3, kRecord + 5, &tiny), kVoiceOk);
    EXPECT_EQ(static_cast<void*>(state), memory.data() + 8);
    const AudioVoiceSysConfig config = voice_config();
    // There is room for the record but none for the modules, and that only comes out at the reset.
    EXPECT_EQ(AudioVoiceReset(&config, state), kVoiceMemoryTooSmall);
}

TEST(VoiceObject, RunsInExactlyTheMemoryItAsksFor)
{
    const AudioVoiceMemoryNeeds handset = voice_memory_needs(voice_config(), kVoiceLargeScratchBytes);
    // The sizes are written out so that growth in any module's state shows up here and has to be
    // accepted on purpose.
    EXPECT_EQ(handset.record, 24128u);
    EXPECT_EQ(handset.uplink, 212592u);
    EXPECT_EQ(handset.downlink, 66584u);

    AudioVoiceSysConfig config = voice_config(kVoiceHandsFree, kRateIndex8k);
    config.stereo = 1;
    const AudioVoiceMemoryNeeds needs = voice_memory_needs(config, kVoiceMinScratchBytes);
    // Bit 0 puts the uplink modules in an external block, bit 1 the downlink ones. Alignment costs
    // 8 bytes, so a block of the needed size plus 8 is just enough and one plus 7 is a byte short.
    // With 0b01 the uplink block is used, while the downlink modules have to go into the object.
    for (const int outside : {0b00, 0b01, 0b10, 0b11}) {
        SCOPED_TRACE(outside);
        // A block that is a byte short counts as none.
        std::vector<uint8_t> uplink(needs.uplink + 7 + (outside & 1)), downlink(needs.downlink + 7 + (outside >> 1));
        const AudioVoiceExtMem external = {{{uplink.data(), static_cast<uint32_t>(uplink.size())},
                                            {downlink.data(), static_cast<uint32_t>(downlink.size())}}};
        // The object has to hold only what was not placed outside, so its exact size differs in
        // each of the four rounds.
        const uint32_t bytes = needs.record + (outside & 1 ? 0 : needs.uplink) + (outside & 2 ? 0 : needs.downlink);
        std::vector<uint8_t> object(bytes);
        AudioVoiceState* state = nullptr;
        // One byte less must be refused, but either call may be the one that notices. The reset
        // runs only if creation went through.
        uint32_t code = AudioVoiceCreate(&state, &external, bytes - 1, kVoiceMinScratchBytes, object.data());
        EXPECT_EQ(code != kVoiceOk ? code : AudioVoiceReset(&config, state), kVoiceMemoryTooSmall);

        ASSERT_EQ(AudioVoiceCreate(&state, &external, bytes, kVoiceMinScratchBytes, object.data()), kVoiceOk);
        ASSERT_EQ(AudioVoiceReset(&config, state), kVoiceOk);
        const auto end_of = [](const void* piece, size_t size) { return static_cast<const uint8_t*>(piece) + size; };
        // The work buffer is the last uplink piece, so its end must meet the end of the external
        // block or of the object.
        EXPECT_EQ(end_of(state->workBuf, kVoiceWorkBytes), outside & 1 ? &uplink[needs.uplink] : object.data() + bytes);
        // The second loudspeaker's DDRC state closes the downlink part. When both parts lie in the
        // object, the work buffer still follows it, hence the subtraction.
        EXPECT_EQ(
            end_of(state->second.ddrc, kAudioDdrcStateBytes),
            outside & 2 ? &downlink[needs.downlink] : object.data() + bytes - (outside & 1 ? 0 : kVoiceWorkBytes));
    }
}

TEST(VoiceObject, ARefusedConfigurationLeavesTheCallRunning)
{
    using Config = AudioVoiceSysConfig;
    // Each entry spoils a fresh copy of a working configuration. The last one is valid in itself,
    // but stereo needs more memory than this chain was given.
    const struct {
        void (*spoil)(Config&);
        uint32_t code;
    } cases[] = {
        {[](Config& c) { c.deviceMode = 11; }, kVoiceBadDeviceMode},
        {[](Config& c) { c.rateIndex = c.inRateIndex = 3; }, kVoiceBadRate},
        {[](Config& c) { c.inRateIndex = kRateIndex8k; }, kVoiceBadRate},
        {[](Config& c) { c.rateIndex = kRateIndex8k; }, kVoiceBadRate},
        {[](Config& c) { c.bitWidth = 32; }, kVoiceBadBitWidth},
        {[](Config& c) { c.stereo = -1; }, kVoiceBadStereo},
        {[](Config& c) { c.secondMic = 2; }, kVoiceBadSecondMic},
        {[](Config& c) { c.stereo = 1; }, kVoiceMemoryTooSmall},
    };
    TestChain chain(ready_voice_params(kVoiceUpEq));
    const signals::Signal tone = signals::tone(16000, 0.3, 500, -20);
    chain.send({tone});
    for (const auto& c : cases) {
        Config config = chain.config;
        c.spoil(config);
        // The check and the reset must agree on the code, so that a host can ask first without
        // touching the call.
        EXPECT_EQ(AudioVoiceResetCheck(&config, chain.state), c.code);
        EXPECT_EQ(AudioVoiceReset(&config, chain.state), c.code);
    }
    // The tone still leaves at its level after all the refusals, so none of them disturbed the
    // modules or their parameters.
    EXPECT_NEAR(signals::level_db(chain.send({tone})), -20, 0.1);

    EXPECT_EQ(AudioVoiceReset(nullptr, chain.state), kVoiceNullConfig);
    EXPECT_EQ(AudioVoiceReset(&chain.config, nullptr), kVoiceNullState);
    // Four bytes past an aligned address can never be a multiple of 8.
    auto* const askew = reinterpret_cast<AudioVoiceState*>(reinterpret_cast<uint8_t*>(chain.state) + 4);
    EXPECT_EQ(AudioVoiceReset(&chain.config, askew), kVoiceMisalignedState);
    chain.state->magic = 0;
    EXPECT_EQ(AudioVoiceReset(&chain.config, chain.state), kVoiceNotCreated);
}

TEST(VoiceObject, FramesAreRefusedForWhatIsMissingOrDamaged)
{
    // A code of kVoiceOk means that the direction does not depend on the spoiled part. Giving the
    // uplink the downlink's AGC leaves a valid pointer, so only the checksum can tell. A reset
    // without a new parameter set takes the chain out of running for both directions.
    const struct {
        void (*spoil)(TestChain&);
        uint32_t up, down;
    } cases[] = {
        {[](TestChain& c) { c.io.state = nullptr; }, kVoiceNullState, kVoiceNullState},
        {[](TestChain& c) { c.io.mic0 = nullptr; }, kVoiceNullMainMic, kVoiceOk},
        {[](TestChain& c) { c.io.ref = nullptr; }, kVoiceNullFarEnd, kVoiceOk},
        {[](TestChain& c) { c.io.mics = nullptr; }, kVoiceNullFurtherMics, kVoiceOk},
        {[](TestChain& c) { c.scratch.memory = nullptr; }, kVoiceNullScratch, kVoiceNullScratch},
        {[](TestChain& c) { --c.scratch.size; }, kVoiceScratchTooSmall, kVoiceScratchTooSmall},
        {[](TestChain& c) { AudioVoiceReset(&c.config, c.state); }, kVoiceNotReady, kVoiceNotReady},
        {[](TestChain& c) { c.state->tailGuard[1] = 0; }, kVoiceGuardBroken, kVoiceGuardBroken},
        {[](TestChain& c) { c.state->up.tmnr = nullptr; }, kVoiceNoTmnr, kVoiceOk},
        {[](TestChain& c) { c.state->dn.drc = nullptr; }, kVoiceOk, kVoiceNoDrc},
        {[](TestChain& c) { c.state->up.agc = c.state->dn.agc; }, kVoiceModuleTableChanged, kVoiceOk},
        {[](TestChain& c) { c.state->dn.unused = &c; }, kVoiceOk, kVoiceModuleTableChanged},
        {[](TestChain& c) { c.common().guard2 = 0; }, voice_code(kVoiceCommonBase, kCommonDamagedState),
         voice_code(kVoiceCommonBase, kCommonDamagedState)},
        {[](TestChain& c) { std::memset(static_cast<void*>(c.state->dn.eq), 0, 4); }, kVoiceOk,
         voice_code(kVoiceEqDnBase, kAudioEqGuardBroken)},
    };
    int16_t in[160] = {};
    int16_t out[160];
    for (const auto& c : cases) {
        // Every case needs its own chain, because the damage stays in the state.
        TestChain chain(ready_voice_params(kVoiceUpEq, kVoiceDnEq));
        chain.io.mic0 = chain.io.mics = chain.io.ref = in;
        c.spoil(chain);
        EXPECT_EQ(AudioVoiceApplyUp(&chain.io, out, nullptr, &chain.dynamic, nullptr), c.up);
        EXPECT_EQ(AudioVoiceApplyDown(&chain.io, in, out, nullptr, &chain.dynamic), c.down);
    }

    TestChain chain(ready_voice_params());
    chain.io.mic0 = chain.io.mics = chain.io.ref = in;
    EXPECT_EQ(AudioVoiceApplyUp(nullptr, out, nullptr, &chain.dynamic, nullptr), kVoiceNullIo);
    EXPECT_EQ(AudioVoiceApplyUp(&chain.io, nullptr, nullptr, &chain.dynamic, nullptr), kVoiceNullUplinkOutput);
    EXPECT_EQ(AudioVoiceApplyUp(&chain.io, out, nullptr, nullptr, nullptr), kVoiceNullDynamicParams);
    EXPECT_EQ(AudioVoiceApplyDown(&chain.io, nullptr, out, nullptr, &chain.dynamic), kVoiceNullFarEnd);
    EXPECT_EQ(AudioVoiceApplyDown(&chain.io, in, nullptr, nullptr, &chain.dynamic), kVoiceNullDownlinkOutput);
}

TEST(VoiceObject, OnlyTheChangeFromHandsetToHandsFreeHandsTheGainsOver)
{
    TestChain chain(voice_config(kVoiceHandsFree));
    EXPECT_EQ(g_stAudioNrGain.countdown, 0);
    const struct {
        uint16_t mode, acts_as;
        int countdown, management_mode;
    } changes[] = {{0, 0, 0, 0}, {1, 1, 128, 1}, {6, 6, 0, 1}, {8, 3, 0, 8}, {9, 6, 0, 9}, {1, 1, 0, 1}};
    // The rows build on one another, since each reset compares with the mode before it. Row two
    // goes from handset to hands-free and starts the countdown at 128. The last row enters
    // hands-free from mode 9, which acts as 6, and gets 0. Modes 8 and 9 act as 3 and 6 inside the
    // chain, while the common state keeps the configured number.
    for (const auto& change : changes) {
        chain.config.deviceMode = change.mode;
        ASSERT_EQ(AudioVoiceReset(&chain.config, chain.state), kVoiceOk);
        EXPECT_EQ(g_stAudioNrGain.countdown, change.countdown);
        EXPECT_EQ(chain.state->deviceMode, change.acts_as);
        EXPECT_EQ(chain.common().deviceMode, change.mode);
        EXPECT_EQ(g_audioVoiceMcDeviceMode, change.management_mode);
    }
}

TEST(VoiceObject, TellsItsVersionAndTheRateOfTheAdaptiveVolume)
{
    // Starting from 9 shows that the zeros were really written, and each call leaves out one
    // pointer to show that null is accepted.
    uint32_t first = 9, second = 9;
    AudioVoiceGetVersion(&first, nullptr);
    AudioVoiceGetVersion(nullptr, &second);
    EXPECT_EQ(std::pair(first, second), std::pair(0u, 0u));

    // A chain at 32 kHz reports 16 kHz for the adaptive volume, and one at 8 kHz reports its own
    // rate.
    for (const auto& [rate, seen] : {std::pair(kRateIndex8k, kRateIndex8k), {kRateIndex32k, kRateIndex16k}}) {
        const TestChain chain(voice_config(kVoiceHandset, rate));
        EXPECT_EQ(AudioAveGetRate(chain.state), seen);
    }
}

}  // namespace

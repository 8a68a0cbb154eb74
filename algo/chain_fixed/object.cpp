// The object's birth, and what guards it against its neighbours in memory.
#include <cstring>

#include "algo/chain_fixed/chain.h"
#include "algo/common/carver.h"
#include "algo/common/checks.h"
#include "algo/common/rules.h"

namespace {

// Creates the voice object inside memory the caller supplies, and detects later damage to it.
// Creation zeroes the memory and lays an aligned record in it. Sealing then writes guard words and
// checksums of the two module tables, which has to happen after the tables are filled and again
// after any change to them. Each frame is let through only if the scratch memory, the running
// mark, the guards and the module table of its direction pass. Frame counters and the trace record
// are kept here too.
constexpr uint32_t kMostFrames = 0x7FFFFFFE;

constexpr std::array<uint16_t, 256> crc16_table()
{
    constexpr unsigned kReflectedPolynomial = 0x8408;
    std::array<uint16_t, 256> table{};
    for (unsigned byte = 0; byte < table.size(); ++byte) {
        unsigned crc = byte;
        for (int bit = 0; bit < 8; ++bit) {
            // One pass per bit, lowest bit first. Byte 1 becomes 0x8408, then 0x4204, 0x2102,
            // 0x1081, 0x8C48, 0x4624, 0x2312 and finally 0x1189, which is entry 1.
            crc = (crc >> 1) ^ ((crc & 1) != 0 ? kReflectedPolynomial : 0);
        }
        table[byte] = static_cast<uint16_t>(crc);
    }
    return table;
}

template <typename Table>
uint16_t crc_of(const Table& table)
{
    // The raw bytes are summed, so exchanging one valid module pointer for another is noticed too.
    return AudioVoiceGetCrc16(&table, sizeof(table));
}

// Aligning costs 8 bytes wherever the block lies, so that its address decides nothing.
AudioVoiceMemBlock usable_part(const AudioVoiceMemBlock& block)
{
    // A 100-byte block that starts 3 bytes past a multiple of 8 is used from its sixth byte on and
    // counts as 92 bytes. Anything under 8 bytes becomes an empty block, which also keeps the
    // unsigned subtraction from wrapping.
    if (block.memory == nullptr || block.size < 8) {
        return {};
    }
    return {static_cast<uint8_t*>(block.memory) + padding_to_8(block.memory), block.size - 8};
}

}  // namespace

uint32_t check_voice_state(const AudioVoiceState* state)
{
    // A null pointer passes the alignment test and gets its own code from the second one.
    if (misaligned(state, 8)) {
        return kVoiceMisalignedState;
    }
    return state == nullptr ? kVoiceNullState : kVoiceOk;
}

uint32_t check_voice_scratch(const AudioVoiceState& state, const AudioVoiceMemBlock* scratch)
{
    if (scratch == nullptr || scratch->memory == nullptr) {
        return kVoiceNullScratch;
    }
    return scratch->size < state.minScratch ? kVoiceScratchTooSmall : kVoiceOk;
}

uint32_t check_voice_frame(const AudioVoiceState& state, const AudioVoiceMemBlock* scratch,
                           AudioVoiceDirection direction)
{
    // The order settles which code the caller sees when several things are wrong. Guards come
    // before the module tables, whose pointers mean little in an overwritten record.
    VoiceSteps checks;
    checks.run([&] { return check_voice_scratch(state, scratch); });
    checks.run([&] { return state.magic == kVoiceRunning ? kVoiceOk : kVoiceNotReady; });
    checks.run([&] { return AudioVoiceCheckMem(&state); });
    checks.run([&] { return AudioVoiceCheckHandle(&state, direction == kVoiceUplink); });
    return checks.code;
}

void seal_voice_state(AudioVoiceState& state)
{
    state.headGuard = state.tailGuard[0] = state.tailGuard[1] = kGuardWord;
    state.guardA = state.guardB = kGuardHalfWord;
    // The checksums describe the tables as they stand now. A pointer changed afterwards makes the
    // frames of that direction fail until the state is sealed again.
    state.upCrc = crc_of(state.up);
    state.dnCrc = crc_of(state.dn);
}

AudioMaintainTrace* begin_voice_frame(AudioVoiceState& state, AudioMaintainTrace* trace, AudioVoiceDirection direction)
{
    uint32_t& frames = direction == kVoiceUplink ? state.upFrames : state.dnFrames;
    // The cap keeps the count positive when it is cast to int32_t for the trace, and keeps it from
    // wrapping to 0.
    frames = std::min(frames + 1, kMostFrames);

    // Without a trace from the caller, both directions write to the one global record.
    trace = AudioMaintainTraceInit(trace != nullptr ? trace : &g_audioVoiceStMaintain);
    trace->frames = static_cast<int32_t>(frames);
    trace->deviceMode = static_cast<int8_t>(state.deviceMode);
    trace->rateIndex = static_cast<int8_t>(state.rateIndex);
    trace->uplink = direction == kVoiceUplink;
    return trace;
}

extern "C" {

// constinit forces the table to be built at compile time, so a checksum is available even during
// static initialisation.
constinit const std::array<uint16_t, 256> G_AUDIO_VOICE_CRC16TAB = crc16_table();
const uint16_t G_AUDIO_VOICE_VERSION = 0;
AudioMaintainTrace g_audioVoiceStMaintain;

uint16_t AudioVoiceGetCrc16(const void* bytes, int32_t count)
{
    // The register starts with all bits set and is inverted at the end, so zero bytes give 0.
    uint16_t crc = 0xFFFF;
    for (int32_t i = 0; i < count; ++i) {
        crc = (crc >> 8) ^ G_AUDIO_VOICE_CRC16TAB[(crc ^ static_cast<const uint8_t*>(bytes)[i]) & 0xFF];
    }
    return static_cast<uint16_t>(~crc);
}

uint32_t AudioVoiceCreate(AudioVoiceState** state, const AudioVoiceExtMem* external, uint32_t memory_bytes,
                          uint32_t min_scratch_bytes, void* memory)
{
    if (state == nullptr) {
        return kVoiceNullState;
    }
    if (memory == nullptr) {
        return kVoiceNullMemory;
    }
    if (min_scratch_bytes < kVoiceMinScratchBytes) {
        return kVoiceScratchTooSmall;
    }
    const uint32_t padding = padding_to_8(memory);
    // Memory 3 bytes past a multiple of 8 needs 5 bytes more than the record. The checks come
    // before the first write, so a refusal leaves the memory and the caller's pointer untouched.
    if (memory_bytes < padding + kVoiceRecordBytes) {
        return kVoiceMemoryTooSmall;
    }
    // This clears everything up to memory_bytes, so a live object in that memory is lost. It also
    // leaves both external blocks empty when none are given.
    std::memset(memory, 0, memory_bytes);
    auto& created = *reinterpret_cast<AudioVoiceState*>(static_cast<uint8_t*>(memory) + padding);
    created.magic = kVoiceCreated;
    created.memLen = memory_bytes - padding;
    created.minScratch = min_scratch_bytes;
    if (external != nullptr) {
        created.ext = {{usable_part(external->blocks[0]), usable_part(external->blocks[1])}};
    }
    *state = &created;
    return kVoiceOk;
}

// The state is read without a null test, so the caller must have checked it.
uint32_t AudioVoiceCheckMem(const AudioVoiceState* state)
{
    const bool intact = state->headGuard == kGuardWord && state->guardA == kGuardHalfWord &&
                        state->guardB == kGuardHalfWord && state->tailGuard[0] == kGuardWord &&
                        state->tailGuard[1] == kGuardWord;
    return intact ? kVoiceOk : kVoiceGuardBroken;
}

uint32_t AudioVoiceCheckUpHandle(const AudioVoiceState* state)
{
    const AudioVoiceUpHandle& up = state->up;
    // A missing pointer also breaks the checksum, so the pointers are tested first to give the
    // more telling code. The handset needs TMNR instead of ANR, while hands-free needs both ANR
    // and HFNR. The HFNR pointer lies outside the table and is not covered by its checksum.
    return first_failure({
        {up.aec == nullptr, kVoiceNoAec},
        {up.fmp == nullptr, kVoiceNoFmp},
        {up.agc == nullptr, kVoiceNoAgc},
        {up.eq == nullptr, kVoiceNoEq},
        {up.drc == nullptr, kVoiceNoDrc},
        {up.anr == nullptr && state->deviceMode != kVoiceHandset, kVoiceNoAnr},
        {state->hfnr == nullptr && state->deviceMode == kVoiceHandsFree, kVoiceNoHfnr},
        {up.tmnr == nullptr && state->deviceMode == kVoiceHandset, kVoiceNoTmnr},
        {crc_of(up) != state->upCrc, kVoiceModuleTableChanged},
    });
}

uint32_t AudioVoiceCheckDnHandle(const AudioVoiceState* state)
{
    const AudioVoiceDnHandle& dn = state->dn;
    return first_failure({
        {dn.anr == nullptr, kVoiceNoAnr},
        {dn.agc == nullptr, kVoiceNoAgc},
        {dn.eq == nullptr, kVoiceNoEq},
        {dn.drc == nullptr, kVoiceNoDrc},
        {crc_of(dn) != state->dnCrc, kVoiceModuleTableChanged},
    });
}

uint32_t AudioVoiceCheckHandle(const AudioVoiceState* state, int32_t uplink)
{
    // The value 1 alone selects the uplink; any other checks the downlink.
    return uplink == 1 ? AudioVoiceCheckUpHandle(state) : AudioVoiceCheckDnHandle(state);
}

uint32_t AudioVoiceSetDynamicParams(AudioVoiceState* state, const AudioVoiceDynParams* dynamic,
                                    const AudioCommonState* common)
{
    if (const uint32_t code = check_voice_state(state); code != kVoiceOk) {
        return code;
    }
    if (dynamic == nullptr) {
        return kVoiceNullDynamicParams;
    }
    state->dyn = *dynamic;
    // The wind mode of the caller survives only when it is at most 1 and dynamic switching is
    // enabled. A requested 0 becomes 1 when dynSwitchEnable is 0. The common state is read without
    // a null test.
    if (dynamic->windMode > 1 || common->param.dynSwitchEnable != 1) {
        state->dyn.windMode = 1;
    }
    return kVoiceOk;
}

void AudioVoiceGetVersion(uint32_t* major, uint32_t* minor)
{
    for (uint32_t* const number : {major, minor}) {
        if (number != nullptr) {
            *number = G_AUDIO_VOICE_VERSION;
        }
    }
}

// ---- For hosts: nothing in the library calls these ----

uint32_t AudioVoiceGetDownMsg(const AudioVoiceState* state, uint8_t* message)
{
    if (state == nullptr) {
        return kVoiceNullState;
    }
    if (message == nullptr) {
        return kVoiceNullMessage;
    }
    *message = state->dnMsg;
    return kVoiceOk;
}

}  // extern "C"

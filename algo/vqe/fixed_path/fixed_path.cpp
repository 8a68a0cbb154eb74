/*
 * Runs the fixed-point voice chain on the memory that a caller hands over. Init places the chain's
 * object at the start of the handle and this layer's records at a fixed offset behind it, then
 * sets the parameters. The apply calls measure a frame, bring it to 16 kHz if needed, run the
 * chain and bring the result back. They find the converters, the trace and the dynamic values
 * through the context, so init has to succeed before them.
 */
#include "algo/vqe/fixed_path/fixed_path.h"

#include <algorithm>
#include <cstring>

#include "algo/chain_fixed/param_blob.h"
#include "algo/chain_fixed/voice.h"
#include "algo/common/float/float.h"
#include "algo/vqe/codes.h"
#include "algo/vqe/fixed_path/rate_converter.h"

namespace {

constexpr uint32_t kObjectBytes = 122880;
constexpr uint32_t kFrameScratchBytes = 61440;  // the module states start behind it
constexpr uint32_t kStateBytes = 300000;
constexpr uint8_t kMicrophones = 2;  // the chain would look for a third behind the second's frame
constexpr int kFrame16 = 160;
constexpr int kFrame48 = 480;

// Both rate indices say 16 kHz whatever the caller's rate is, because convert() bridges the
// difference before and after the chain.
constexpr AudioVoiceSysConfig kHandset = {kVoiceHandset, kRateIndex16k, {}, 16, kRateIndex16k, 0, 0, {}};
constexpr uint8_t kReverbLevel = 10;
constexpr uint8_t kSoundField = 1;  // the one that a reset starts with

// The converter of each stream; [1] and [6] have none.
enum Converter {
    // The number is the place in VqeIsrcTable::states. Places 0 to 2 lead to 16-to-48 states and 3
    // to 7 to 48-to-16 states, so an entry must lie on the side that fits its mode.
    kUplinkOut = 0,
    kDownlinkOut = 2,
    kMic0In = 3,
    kMic1In = 4,
    kReferenceIn = 5,
    kDownlinkIn = 7,
};

struct VqeIsrcTable {
    static constexpr uint32_t kGuard = 0x15151515;
    void* states[8];
    uint32_t guard;
};
// Eight pointers of 8 bytes, the guard and 4 bytes of padding.
static_assert(sizeof(VqeIsrcTable) == 72);

// Handle memory from 245,760 on.
struct FixedPathRecords {
    VqeIsrcTable table;
    VqeIsrcUpState up[3];
    VqeIsrcDownState down[5];
    uint8_t gap0[8];
    AudioMaintainTrace trace;
    uint8_t gap1[8];
    AudioVoiceDynParams dynamic;
    uint8_t gap2[8];
    AudioVoiceUpExport exported;
};
constexpr uint32_t kRecordsAt = 245760;
// The table's 72 bytes, three states of 1664, five of 2400 and the gap of 8 make 17,072, and
// 245,760 + 17,072 = 262,832.
static_assert(offsetof(FixedPathRecords, trace) == 262832 - kRecordsAt);
static_assert(offsetof(FixedPathRecords, dynamic) == 262912 - kRecordsAt);
static_assert(offsetof(FixedPathRecords, exported) == 262952 - kRecordsAt);

AudioVoiceState* voice(const VqeAlgoContext& context)
{
    return static_cast<AudioVoiceState*>(context.voiceState);
}

// The part of the scratch that a call may use up.
AudioVoiceExtMem frame_scratch(const VqeAlgoContext& context)
{
    // The size must stay at 61,440. The chain's own states begin right behind these bytes in the
    // same memory, and a call that clears its scratch would wipe them if it were larger.
    return {{{context.scratchMem, kFrameScratchBytes}, {context.extBlock1, context.extBlock1Size}}};
}

// The guard lies directly behind the eight pointers, so a write that runs over their end changes
// it. A missing table counts as damaged too.
bool converters_intact(const VqeAlgoContext& context)
{
    const auto* const table = static_cast<const VqeIsrcTable*>(context.isrcTable);
    return table != nullptr && table->guard == VqeIsrcTable::kGuard;
}

int frame_length(const VqeAlgoContext& context)
{
    // A rate other than 48000 is treated as 16 kHz, here and in convert().
    return context.algoRate == 48000 ? kFrame48 : kFrame16;
}

// Changes `frame` in place; it has room for 480 samples when the rate is 48 kHz.
void convert(const VqeAlgoContext& context, Converter converter, int32_t mode, int16_t* frame)
{
    if (context.algoRate != 48000) {
        return;
    }
    // Starts as silence: if the converter refuses the call, it writes nothing and the frame
    // becomes zeros.
    int16_t converted[kFrame48] = {};
    Zelvo_ISRC_Apply(static_cast<const VqeIsrcTable*>(context.isrcTable)->states[converter], frame, converted, mode);
    // After a conversion to 16 kHz the samples from 160 on are still the old 48 kHz ones.
    std::copy_n(converted, mode == kIsrc48To16 ? kFrame16 : kFrame48, frame);
}

// A set that was made for three or four microphones gets the second one in the place of those behind it.
AudioCommonPackedParam with_two_microphones(const AudioCommonPackedParam& packed)
{
    AudioCommonParam common = unpack_common_param(packed);
    // Sets for one or two microphones, and counts beyond the maximum, are passed on as they are.
    if (common.micNum <= kMicrophones || common.micNum > kCommonMaxMics) {
        return packed;
    }
    common.micNum = kMicrophones;
    // With four microphones, inputs 0, 1, 2, 3 become 0, 1, 1, 1.
    for (uint8_t& input : common.slotInput) {
        input = std::min<uint8_t>(input, kMicrophones - 1);
    }
    // bypassMic counts from 1. A value of 3 moves the input of the third slot to the first and
    // becomes 1.
    if (common.bypassMic > 1 && common.bypassMic <= kCommonMaxMics) {
        // With two microphones only the first slot may pass by. Nobody reads the others then.
        common.slotInput[0] = common.slotInput[common.bypassMic - 1];
        common.bypassMic = 1;
    }
    return pack_common_param(common);
}

}  // namespace

int32_t fixed_path_init(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params, void* scratch,
                        VqeAlgoContext& context)
{
    // The records end the used part of the handle, so their end is the least size.
    if (handle_bytes < kRecordsAt + sizeof(FixedPathRecords)) {
        return kVqeHandleTooSmall;
    }
    auto* const memory = static_cast<uint8_t*>(handle);
    context.handleMem = handle;
    context.scratchMem = scratch;
    // The module states live in the caller's scratch, behind the part that calls use up. The
    // scratch therefore needs 61,440 + 300,000 bytes and has to keep its contents between calls.
    context.extBlock0 = static_cast<uint8_t*>(scratch) + kFrameScratchBytes;
    context.extBlock1 = nullptr;
    context.extBlock0Size = kStateBytes;
    context.extBlock1Size = 0;

    AudioVoiceState* state = nullptr;
    const AudioVoiceExtMem external = {{{context.extBlock0, kStateBytes}, {nullptr, 0}}};
    if (const uint32_t error = AudioVoiceCreate(&state, &external, kObjectBytes, kFrameScratchBytes, memory);
        error != 0) {
        return static_cast<int32_t>(error);
    }
    context.voiceState = state;

    auto& records = *reinterpret_cast<FixedPathRecords*>(memory + kRecordsAt);
    // Clearing makes the converters start from silence. It has to come before the table is filled
    // in, since the table is part of the records.
    std::memset(&records, 0, sizeof(records));
    for (int i = 0; i < 8; ++i) {
        // Place 2 leads to up[2] and place 7 to down[4].
        records.table.states[i] = i < 3 ? static_cast<void*>(&records.up[i]) : &records.down[i - 3];
    }
    records.table.guard = VqeIsrcTable::kGuard;
    context.isrcTable = &records.table;
    context.traceRec = &records.trace;
    context.dynParamsRec = &records.dynamic;
    context.upExportRec = &records.exported;
    return fixed_path_set_params(params, context);
}

int32_t fixed_path_set_params(const VqeVoiceParams* params, VqeAlgoContext& context)
{
    // Refused before the reset, so the running chain isn't disturbed.
    if (params == nullptr) {
        return kVoiceNullParams;
    }
    // New parameters restart the chain, but the converters keep their histories.
    if (const uint32_t error = AudioVoiceReset(&kHandset, voice(context)); error != 0) {
        return static_cast<int32_t>(error);
    }
    AudioVoiceParams set = read_voice_params(params, kVoiceMinParamBytes);
    set.common = with_two_microphones(set.common);
    const AudioVoiceExtMem scratch = frame_scratch(context);
    return static_cast<int32_t>(AudioVoiceSetParams(voice(context), &set, scratch.blocks, kVoiceMinParamBytes));
}

int32_t fixed_path_apply_up(VqeIoChannels& io, VqeFrameStats& stats, VqeAlgoContext& context)
{
    if (!converters_intact(context)) {
        return kVqeConvertersDamaged;
    }
    int16_t* const reference = io.slots[0];
    int16_t* const mics[] = {io.slots[1], io.slots[2]};
    int16_t* const out = io.slots[kVqeOutputSlot];
    const int length = frame_length(context);
    // The level is taken before the conversion. Afterwards a 48 kHz frame would hold 160 new
    // samples followed by 320 old ones, and the 480 measured would mix both.
    stats.micRms[0] = AudioVqeVoiceCommonCalcRMS(length, mics[0]);
    convert(context, kMic0In, kIsrc48To16, mics[0]);
    stats.micRms[1] = AudioVqeVoiceCommonCalcRMS(length, mics[1]);
    convert(context, kMic1In, kIsrc48To16, mics[1]);
    stats.refRms[0] = AudioVqeVoiceCommonCalcRMS(length, reference);
    convert(context, kReferenceIn, kIsrc48To16, reference);

    AudioVoiceExtMem scratch = frame_scratch(context);
    AudioVoiceIo call = {nullptr,   voice(context), mics[0], mics[1], {io.slots[3], io.slots[4]},
                         reference, scratch.blocks};
    auto& trace = *static_cast<AudioMaintainTrace*>(context.traceRec);
    auto& dynamic = *static_cast<AudioVoiceDynParams*>(context.dynParamsRec);
    dynamic.reverbLevel = kReverbLevel;
    // Cleared so that the bit tested after the call comes from this frame and not from an earlier
    // one.
    trace.mcInfoBits = 0;
    const uint32_t result =
        AudioVoiceApplyUp(&call, out, &trace, &dynamic, static_cast<AudioVoiceUpExport*>(context.upExportRec));
    // Without management nobody has judged them. The last verdicts stand: a set for a covered microphone that doesn't
    // watch would else be given up at once, chosen again in the next frame, and so on.
    if ((trace.mcInfoBits & 1) != 0) {
        stats.micBlocked = trace.mcBlockedBits & 0xF;
        stats.micDisabled = trace.mcBlockedBits >> 4;
    }
    // The output is converted and measured even if the chain returned an error, which goes back to
    // the caller at the end.
    convert(context, kUplinkOut, kIsrc16To48, out);
    stats.outRms[0] = AudioVqeVoiceCommonCalcRMS(length, out);
    return static_cast<int32_t>(result);
}

int32_t fixed_path_apply_down(VqeIoChannels& io, VqeFrameStats& stats, VqeAlgoContext& context)
{
    if (!converters_intact(context)) {
        return kVqeConvertersDamaged;
    }
    auto& dynamic = *static_cast<AudioVoiceDynParams*>(context.dynParamsRec);
    dynamic.compensationOn = 1;
    dynamic.soundField = kSoundField;
    int16_t* const in = io.slots[0];
    int16_t* const out = io.slots[kVqeOutputSlot];
    const int length = frame_length(context);
    stats.dlInRms = AudioVqeVoiceCommonCalcRMS(length, in);
    convert(context, kDownlinkIn, kIsrc48To16, in);

    AudioVoiceExtMem scratch = frame_scratch(context);
    // The downlink has neither microphones nor a reference, so their places stay null.
    AudioVoiceIo call = {nullptr, voice(context), nullptr, nullptr, {}, nullptr, scratch.blocks};
    const uint32_t result =
        AudioVoiceApplyDown(&call, in, out, static_cast<AudioMaintainTrace*>(context.traceRec), &dynamic);
    convert(context, kDownlinkOut, kIsrc16To48, out);
    stats.dlOutRms = AudioVqeVoiceCommonCalcRMS(length, out);
    return static_cast<int32_t>(result);
}

int32_t fixed_path_stat_log(VqeAlgoContext& context, uint8_t* out, int32_t length)
{
    // Needs no look at the converter table, as no samples are converted here.
    return static_cast<int32_t>(AudioVoiceGetStatLog(voice(context), out, static_cast<uint32_t>(length)));
}

int32_t fixed_path_echo_levels(VqeAlgoContext& context, int32_t* out, int32_t length)
{
    return static_cast<int32_t>(AudioVoiceGetBsdEchoDet(voice(context), out, static_cast<uint32_t>(length)));
}

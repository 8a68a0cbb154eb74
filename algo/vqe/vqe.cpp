// The entry layer over the float chains, and what both stacks share.
#include "algo/vqe/vqe.h"

#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/rules.h"
#include "algo/vqe/chain/chain.h"
#include "algo/vqe/downlink/downlink.h"
#include "algo/vqe/fixed_path/fixed_path.h"
#include "algo/vqe/handle.h"
#include "algo/vqe/uplink/uplink.h"

namespace {

// Checks the arguments of the library's calls and hands the work to one of two stacks: the fixed
// path, whose state hangs on the context, or the float instances inside the caller's handle.
// context->fixedPath decides this anew in each call that takes a context, so it must not change
// between init and apply. A caller asks for the sizes, initialises a block of that size, and then
// applies frames, setting new parameters in between as needed. The direction bits tell the shared
// helpers whether the uplink, the downlink or both are meant. The instances of one handle are tied
// together by its shared record and its copy of the binary parameters.
enum Directions { kUplink = 1, kDownlink = 2, kBoth = kUplink | kDownlink };

constexpr uint32_t kHandleSlackBytes = 12704;  // the header and what alignment takes

// The sizes of one uplink and one downlink instance; an unwanted one is 0.
int32_t instance_sizes(int directions, int32_t& up, uint32_t& down)
{
    // Both are cleared first, so the direction that isn't asked for reads 0 and an early error
    // leaves no undefined value behind.
    up = 0;
    down = 0;
    if ((directions & kUplink) != 0) {
        if (const int32_t error = AudioVqeVoiceUpGetSize(&up); error != 0) {
            return error;
        }
    }
    return (directions & kDownlink) != 0 ? AudioVqeVoiceDownGetSize(&down) : 0;
}

int32_t memory_size(int directions, VqeMemSize* size)
{
    if (const int32_t error = pointer_code(size, kVqeNullSize, kVqeMisaligned, 4); error != 0) {
        return error;
    }
    int32_t up = 0;
    uint32_t down = 0;
    if (const int32_t error = instance_sizes(directions, up, down); error != 0) {
        return error;
    }
    // Room for two downlink channels is always counted, because the parameters that ask for stereo
    // aren't known yet.
    const auto both_down = static_cast<int32_t>(2 * down);
    // With 100000 bytes for the uplink and 20000 for one downlink, this is 100000 + 40000 + 12704
    // = 152704, raised to the minimum if that is larger. The slack also has to cover the gaps that
    // place_instances adds.
    const auto needed = static_cast<int32_t>(up + both_down + kHandleSlackBytes);
    *size = {std::max(needed, kVqeMinHandleBytes), up, both_down, static_cast<int32_t>(kVqeScratchBytes)};
    return 0;
}

int32_t check_init(const void* handle, const VqeVoiceParams* params, const void* scratch, uint32_t scratch_bytes,
                   const VqeAlgoContext* context)
{
    // The rows are in order of precedence, so a null handle is reported before a short scratch.
    // All conditions are evaluated before the call, so none may read through a pointer that an
    // earlier row tests. A null bin isn't caught here, because only the float path needs it.
    return first_failure({{handle == nullptr, kVqeNullHandleOrContext},
                          {misaligned(handle, 8), kVqeMisaligned},
                          {params == nullptr, kVqeInitNullParams},
                          {misaligned(params, 8), kVqeInitMisalignedParams},
                          {scratch == nullptr, kVqeNullScratch},
                          {scratch_bytes < kVqeScratchBytes, kVqeScratchTooSmall},
                          {context == nullptr, kVqeNullHandleOrContext}});
}

// Places the wanted instances behind the header, one after the other. False when
// they don't fit.
bool place_instances(void* block, uint32_t bytes, int directions, int32_t up_size, uint32_t down_size)
{
    constexpr uint32_t kGap = 16;
    Carver memory = carve(block, bytes);
    auto* const handle = memory.take<VqeVoiceHandle>(sizeof(VqeVoiceHandle));
    // Tested at once, since the lines below write through it.
    if (handle == nullptr) {
        return false;
    }
    if ((directions & kUplink) != 0) {
        handle->up = memory.take<VqeUpInstance>(static_cast<uint32_t>(up_size) + kGap);
    }
    if ((directions & kDownlink) != 0) {
        // The loop variable is a reference to the pointer, so each turn stores into the handle.
        // Both channels get their place, also for mono.
        for (VqeDownInstance*& down : handle->down) {
            down = memory.take<VqeDownInstance>(down_size + kGap);
        }
    }
    // One test at the end covers all the takes above; until it has passed, the instance pointers
    // mustn't be used.
    return !memory.exhausted;
}

int32_t init_downlink(VqeVoiceHandle& handle, const VqeVoiceParams* params, void* scratch, uint32_t scratch_bytes,
                      int channel)
{
    const int32_t error = AudioVqeVoiceDownInit(&handle, params, scratch, scratch_bytes, channel);
    if (error == 0) {
        // Attached only after a successful init. There is one record per handle, so what the
        // uplink publishes in it, such as the music probability, can be seen by both downlink
        // channels.
        handle.down[channel]->shared = &handle.shared;
    }
    return error;
}

bool wants_stereo(const VqeVoiceParams* params)
{
    // Only the lowest bit counts: 1 and 3 ask for stereo, 0 and 2 don't.
    return (read_param_blob(params).stereo & 1) != 0;
}

int32_t init_float(int directions, void* memory, uint32_t memory_bytes, const VqeVoiceParams* params, void* scratch,
                   uint32_t scratch_bytes, const VqeBinParams* bin)
{
    if (bin == nullptr) {
        return kVqeNullBinParams;
    }
    int32_t up_size = 0;
    uint32_t down_size = 0;
    if (const int32_t error = instance_sizes(directions, up_size, down_size); error != 0) {
        return error;
    }
    // Has to come before the placing, which writes pointers into this block. The zeros also leave
    // handle.up null for a downlink alone, which AudioVqeVoiceUpApply relies on, and stereo at 0.
    // A failed size query returns earlier and leaves the block untouched.
    std::memset(memory, 0, memory_bytes);
    if (!place_instances(memory, memory_bytes, directions, up_size, down_size)) {
        return kVqeHandleTooSmall;
    }
    // The header is the first thing place_instances carves, so it stands at the start of the
    // block, which check_init requires to be aligned to 8 bytes.
    auto& handle = *static_cast<VqeVoiceHandle*>(memory);
    // Stored before the instances are initialised, because their init functions receive the handle
    // and not bin.
    handle.bin = *bin;
    if ((directions & kUplink) != 0) {
        if (const int32_t error = AudioVqeVoiceUpInit(&handle, params, scratch, scratch_bytes); error != 0) {
            return error;
        }
        handle.up->shared = &handle.shared;
    }
    if ((directions & kDownlink) != 0) {
        if (const int32_t error = init_downlink(handle, params, scratch, scratch_bytes, 0); error != 0) {
            return error;
        }
        // The second channel was placed in any case but is initialised only on demand. If that
        // fails, the error goes to the caller and the handle must not be used for frames.
        if (wants_stereo(params)) {
            handle.stereo = 1;
            return init_downlink(handle, params, scratch, scratch_bytes, 1);
        }
    }
    return 0;
}

int32_t init(int directions, void* handle, uint32_t handle_bytes, const VqeVoiceParams* params, int16_t* scratch,
             uint32_t scratch_bytes, const VqeBinParams* bin, VqeAlgoContext* context)
{
    if (const int32_t error = check_init(handle, params, scratch, scratch_bytes, context); error != 0) {
        return error;
    }
    // The fixed path receives neither the directions nor bin, so a null bin is an error on the
    // float path only.
    return context->fixedPath != 0 ? fixed_path_init(handle, handle_bytes, params, scratch, *context)
                                   : init_float(directions, handle, handle_bytes, params, scratch, scratch_bytes, bin);
}

int32_t set_downlink(VqeVoiceHandle& handle, const VqeVoiceParams* params)
{
    // On failure the second channel isn't reached and the stereo flag keeps its value.
    if (const int32_t error = AudioVqeVoiceDownSetParam(handle.down[0], params, 0, &handle.bin); error != 0) {
        return error;
    }
    if (!wants_stereo(params)) {
        // Clearing the flag is enough to silence the second channel: apply_downlink looks at
        // nothing else before it runs that instance.
        handle.stereo = 0;
        return 0;
    }
    const int32_t error = AudioVqeVoiceDownSetParam(handle.down[1], params, 1, &handle.bin);
    // The flag goes up only once the channel has accepted its parameters, so a refused set can't
    // switch stereo on.
    if (error == 0) {
        handle.stereo = 1;
    }
    return error;
}

int32_t set_params(int directions, void* memory, const VqeVoiceParams* params, const VqeBinParams* bin,
                   VqeAlgoContext* context)
{
    if (context == nullptr) {
        return kVqeNullHandleOrContext;
    }
    // The fixed path finds its state through the context, so it is left to it to judge params;
    // memory and bin aren't looked at.
    if (context->fixedPath != 0) {
        return fixed_path_set_params(params, *context);
    }
    if (const int32_t error = pointer_code(memory, kVqeNullInstance, kVqeMisaligned); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kVqeNullParams, kVqeMisalignedParams); error != 0) {
        return error;
    }
    if (bin == nullptr) {
        return kVqeNullBinParams;
    }
    auto& handle = *static_cast<VqeVoiceHandle*>(memory);
    // The instances get the address of this copy, not of the caller's record. It is replaced even
    // if one of the calls below then refuses the parameters.
    handle.bin = *bin;
    if ((directions & kUplink) != 0) {
        if (const int32_t error = AudioVqeVoiceUpSetParam(handle.up, params, &handle.bin); error != 0) {
            return error;
        }
    }
    // An uplink error returns before the downlink is touched. A downlink error, however, leaves
    // the uplink with its new parameters.
    return (directions & kDownlink) != 0 ? set_downlink(handle, params) : 0;
}

int32_t check_apply(const void* handle, const VqeIoChannels* io, const void* scratch, uint32_t scratch_bytes,
                    const VqeAlgoContext* context)
{
    // Covers both stacks, so the fixed path too needs an aligned handle and full scratch. stats
    // isn't among the rows and has to be valid by the caller's care.
    return first_failure({{handle == nullptr, kVqeNullInstance},
                          {misaligned(handle, 8), kVqeMisaligned},
                          {scratch == nullptr, kVqeNullScratch},
                          {scratch_bytes < kVqeScratchBytes, kVqeScratchTooSmall},
                          {io == nullptr, kVqeNullIo},
                          {context == nullptr, kVqeNullHandleOrContext}});
}

int32_t apply_downlink(const VqeVoiceHandle& handle, VqeIoChannels& io, void* scratch, uint32_t scratch_bytes,
                       VqeFrameStats* stats)
{
    int16_t* const second = io.slots[kVqeOutputSlot + 1];
    // The second slot matters in stereo only. It is tested before any processing, so a bad one
    // leaves both channels' state as it was.
    if (handle.stereo == 1 && second == nullptr) {
        return kVqeDownApplyNullOutput;
    }
    if (handle.stereo == 1 && misaligned(second, 8)) {
        return kVqeDownApplyMisalignedOutput;
    }
    const int32_t error = AudioVqeVoiceApplyOnlyDown(handle.down[0], &io, scratch, scratch_bytes, stats);
    if (error != 0 || handle.stereo != 1) {
        return error;
    }
    // The first channel has to be finished by now: its output is copied into the second slot, and
    // the second instance starts from that. Both calls report into the same stats.
    std::copy_n(io.slots[kVqeOutputSlot], handle.down[0]->frameLength, second);
    return AudioVqeVoiceApplyOnlyDownStereo(handle.down[1], &io, scratch, scratch_bytes, stats);
}

}  // namespace

extern "C" {

// Constant-initialised, so it is valid before any start-up code runs. The adjacent literals join
// into one string each, such as date, two blanks and time.
constinit const VqeVersion g_vqeVersion = {"talkwell " TALKWELL_VERSION, __DATE__ "  " __TIME__, 19};

int32_t AudioVqeVoiceUpGetUpSize(VqeMemSize* size)
{
    return memory_size(kUplink, size);
}
int32_t AudioVqeVoiceDownGetDownSize(VqeMemSize* size)
{
    return memory_size(kDownlink, size);
}
int32_t AudioVqeVoiceGetSize(VqeMemSize* size)
{
    return memory_size(kBoth, size);
}

// Hands out the address of the library's own constant, which stays valid while the library is
// loaded and must not be freed.
int32_t AudioVqeVoiceGetVersion(const void** version)
{
    if (version == nullptr) {
        return kVqeNullVersion;
    }
    *version = &g_vqeVersion;
    return 0;
}

int32_t AudioVqeVoiceGetSysConfig(const VqeVoiceParams* params, VqeSysConfig* config, VqeAlgoContext* context)
{
    if (params == nullptr || config == nullptr) {
        return kVqeNullParams;
    }
    if (misaligned(params, 8)) {
        return kVqeMisalignedParams;
    }
    if (context == nullptr) {
        return kVqeNullHandleOrContext;
    }
    // The places are the same as in the float answer below: 2 microphone inputs, 1 output, 1
    // reference and frames of 10 ms. Only the rate comes from the context, and params plays no
    // part beyond the checks.
    if (context->fixedPath != 0) {
        *config = {{2, 1, 1, 1, 1}, 10, context->algoRate, 0, 0x3210};
        return 0;
    }
    const ParamBlob blob = read_param_blob(params);
    const uint16_t downlink_outputs = blob.stereo != 0 ? 2 : 1;
    *config = {{blob.micInputs, blob.outputs, blob.refInputs, 1, downlink_outputs},
               static_cast<uint16_t>(blob.frameMs),
               static_cast<uint32_t>(blob.uplinkRate),
               static_cast<uint8_t>(map_nibble(blob.micMap, 0)),
               static_cast<uint16_t>(blob.micManagementMap)};
    return 0;
}

int32_t AudioVqeVoiceSetSysConfig(VqeVoiceParams* params, uint32_t music_mode)
{
    if (params == nullptr) {
        return kVqeNullParams;
    }
    // Tested before the write, so an unknown mode leaves params unchanged.
    if (music_mode != kMusicBeforeNr && music_mode != kMusicAfterNr && music_mode != kMusicOff) {
        return kVqeUnknownMusicMode;
    }
    // params is a plain array of bytes, so the field is reached by its offset, and memcpy needs no
    // alignment. No instance learns of the change until params goes through an init or set call.
    std::memcpy(params->bytes + offsetof(ParamBlob, music) + offsetof(MusicDetectionParams, mode), &music_mode,
                sizeof(music_mode));
    return 0;
}

int32_t AudioVqeVoiceUpInitUp(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params, int16_t* scratch,
                              uint32_t scratch_bytes, const VqeBinParams* bin, VqeAlgoContext* context)
{
    return init(kUplink, handle, handle_bytes, params, scratch, scratch_bytes, bin, context);
}

int32_t AudioVqeVoiceDownInitDown(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params, int16_t* scratch,
                                  uint32_t scratch_bytes, const VqeBinParams* bin, VqeAlgoContext* context)
{
    return init(kDownlink, handle, handle_bytes, params, scratch, scratch_bytes, bin, context);
}

int32_t AudioVqeVoiceInit(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params, int16_t* scratch,
                          uint32_t scratch_bytes, const VqeBinParams* bin, VqeAlgoContext* context)
{
    return init(kBoth, handle, handle_bytes, params, scratch, scratch_bytes, bin, context);
}

int32_t AudioVqeVoiceUpSetUpParam(void* handle, const VqeVoiceParams* params, const VqeBinParams* bin,
                                  VqeAlgoContext* context)
{
    return set_params(kUplink, handle, params, bin, context);
}

int32_t AudioVqeVoiceDownSetDownParam(void* handle, const VqeVoiceParams* params, const VqeBinParams* bin,
                                      VqeAlgoContext* context)
{
    return set_params(kDownlink, handle, params, bin, context);
}

int32_t AudioVqeVoiceSetParam(void* handle, const VqeVoiceParams* params, const VqeBinParams* bin,
                              VqeAlgoContext* context)
{
    return set_params(kBoth, handle, params, bin, context);
}

int32_t AudioVqeVoiceUpApply(void* handle, VqeIoChannels* io, int16_t* scratch, uint32_t scratch_bytes,
                             VqeFrameStats* stats, VqeAlgoContext* context)
{
    if (const int32_t error = check_apply(handle, io, scratch, scratch_bytes, context); error != 0) {
        return error;
    }
    if (context->fixedPath != 0) {
        return fixed_path_apply_up(*io, *stats, *context);
    }
    VqeUpInstance* const up = static_cast<VqeVoiceHandle*>(handle)->up;
    // Null when the handle was initialised for the downlink alone.
    if (up == nullptr) {
        return kVqeUpApplyNullInstance;
    }
    // Car mode has chains of its own for these two rates. At any other rate, such as 32000, car
    // mode runs the general chain too.
    if (up->carMode == 1 && up->rate == 48000) {
        return AudioVqeVoiceApplyOnlyUp48kSHF(up, io, scratch, scratch_bytes, stats, context);
    }
    if (up->carMode == 1 && up->rate == 16000) {
        return AudioVqeVoiceApplyOnlyUp16k(up, io, scratch, scratch_bytes, stats, context);
    }
    return AudioVqeVoiceApplyOnlyUp(up, io, scratch, scratch_bytes, stats, context);
}

int32_t AudioVqeVoiceDownApply(void* handle, VqeIoChannels* io, int16_t* scratch, uint32_t scratch_bytes,
                               VqeFrameStats* stats, VqeAlgoContext* context)
{
    if (const int32_t error = check_apply(handle, io, scratch, scratch_bytes, context); error != 0) {
        return error;
    }
    // On the fixed path the handle has served for the checks only; the rest is found through the
    // context.
    return context->fixedPath != 0
               ? fixed_path_apply_down(*io, *stats, *context)
               : apply_downlink(*static_cast<VqeVoiceHandle*>(handle), *io, scratch, scratch_bytes, stats);
}

int32_t AudioVqeVoiceGetStatLog(VqeAlgoContext* context, uint8_t* out, VqeFrameStats* stats, int32_t length)
{
    if (context == nullptr) {
        return kVqeNullHandleOrContext;
    }
    if (context->fixedPath != 0) {
        return fixed_path_stat_log(*context, out, length);
    }
    // Levels count from -90 dB, and silence lies below that.
    const auto level = [](int32_t db) { return static_cast<uint8_t>(90 + std::clamp(db, -90, 0)); };
    // out must have room for 16 bytes; length is consulted on the fixed path only. Bytes 3 to 15
    // stay 0.
    std::memset(out, 0, 16);
    // -30 dB gives 60, anything from 0 dB up gives 90, and -120 dB gives 0, so the result always
    // fits a byte.
    out[0] = level(stats->agcLevel[0]);
    out[1] = level(stats->agcLevel[1]);
    out[2] = stats->micBlocked != 0 || stats->micDisabled != 0 ? 1 : 0;
    return 0;
}

int32_t AudioVqeVoiceGetBsdEchoDet(VqeAlgoContext* context, int32_t* out, VqeFrameStats* stats, int32_t length)
{
    if (context == nullptr) {
        return kVqeNullHandleOrContext;
    }
    if (context->fixedPath != 0) {
        return fixed_path_echo_levels(*context, out, length);
    }
    // The order is the layout of the answer, and out must have room for eight values whatever
    // length says on this path.
    const int16_t levels_db[] = {stats->dlInRms,   stats->dlOutRms,  stats->micRms[0],   stats->micRms[1],
                                 stats->micRms[2], stats->refRms[0], stats->mcStatus[1], stats->outRms[0]};
    // Puts the level above 15 fraction bits: -30 dB becomes -983040. Even -32768 gives
    // -1073741824, which an int32_t holds.
    std::transform(std::begin(levels_db), std::end(levels_db), out, [](int16_t db) { return db * 32768; });
    return 0;
}

// Reports success without touching its arguments, so params keeps what the caller had in it. The
// two below behave alike.
int32_t AudioVqeVoiceUpGetParam(void*, VqeVoiceParams*)
{
    return 0;
}
int32_t AudioVqeVoiceDownGetParam(void*, VqeVoiceParams*)
{
    return 0;
}
int32_t AudioVqeVoiceGetParam(void*, VqeVoiceParams*)
{
    return 0;
}

}  // extern "C"

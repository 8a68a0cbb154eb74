// The codes by which the entry layer and the chains name what they can't take.
#include <gtest/gtest.h>

#include "algo/common/test_modules.h"
#include "algo/vqe/call_fixture.h"
#include "algo/vqe/downlink/downlink.h"
#include "algo/vqe/handle.h"
#include "algo/vqe/uplink/uplink.h"

namespace {

// Building a list of these makes the calls in it, from first to last, before the first comparison.
// A row may therefore rely on what an earlier row's call has done.
struct Answer {
    int32_t given;
    int32_t expected;
};

// Uses EXPECT, not ASSERT, so one wrong code doesn't hide the rows behind it.
void expect(const std::vector<Answer>& answers)
{
    for (const Answer& answer : answers) {
        // The reference points into the vector, so the pointer difference is the row's index,
        // counted from 0.
        EXPECT_EQ(answer.given, answer.expected) << "answer " << &answer - answers.data();
    }
}

// The init rows spoil one argument each and keep the others good, so the code can only come from
// the spoilt one. The row with nothing spoilt has to answer 0, which shows that the common
// arguments are good.
TEST(Arguments, OfTheEntryLayer)
{
    Direction up = Direction::uplink();
    const Blob blob = plain_blob();
    const VqeVoiceParams* const params = &blob.params;
    void* const handle = up.handle.data();
    int16_t* const scratch = up.scratch_memory();
    VqeBinParams* const bin = &up.bin;
    VqeAlgoContext* const context = &up.context;
    // Leaves open just the arguments that the rows spoil; the size of the handle is the true one
    // in each call.
    const auto init = [&](void* memory, const VqeVoiceParams* blob_at, int16_t* work, uint32_t bytes,
                          const VqeBinParams* bin_at, VqeAlgoContext* with) {
        return AudioVqeVoiceUpInitUp(memory, up.handle_bytes(), blob_at, work, bytes, bin_at, with);
    };
    // Takes the function as an argument, so that one table can serve both directions. Statistics
    // and context are good in each call.
    const auto apply = [&](auto function, void* memory, VqeIoChannels* io, int16_t* work, uint32_t bytes) {
        return function(memory, io, work, bytes, &up.stats, context);
    };
    VqeMemSize size{};
    VqeSysConfig config{};
    const void* version = nullptr;
    // The order of the rows counts. The version is fetched one row before its address is compared,
    // and the good init follows the refused ones, so the rows after it and the loop below meet an
    // initialised handle.
    expect({{AudioVqeVoiceUpGetUpSize(shifted(&size, 2)), kVqeMisaligned},
            {AudioVqeVoiceGetVersion(nullptr), kVqeNullVersion},
            {AudioVqeVoiceGetVersion(&version), 0},
            {version == &g_vqeVersion ? 0 : 1, 0},
            {init(nullptr, params, scratch, kVqeScratchBytes, bin, context), kVqeNullHandleOrContext},
            {init(shifted(handle, 4), params, scratch, kVqeScratchBytes, bin, context), kVqeMisaligned},
            {init(handle, nullptr, scratch, kVqeScratchBytes, bin, context), kVqeInitNullParams},
            {init(handle, shifted(params, 4), scratch, kVqeScratchBytes, bin, context), kVqeInitMisalignedParams},
            {init(handle, params, nullptr, kVqeScratchBytes, bin, context), kVqeNullScratch},
            {init(handle, params, scratch, kVqeScratchBytes - 1, bin, context), kVqeScratchTooSmall},
            {init(handle, params, scratch, kVqeScratchBytes, nullptr, context), kVqeNullBinParams},
            {init(handle, params, scratch, kVqeScratchBytes, bin, nullptr), kVqeNullHandleOrContext},
            {init(handle, params, scratch, kVqeScratchBytes, bin, context), 0},
            {AudioVqeVoiceUpSetUpParam(nullptr, params, bin, context), kVqeNullInstance},
            {AudioVqeVoiceUpSetUpParam(shifted(handle, 4), params, bin, context), kVqeMisaligned},
            {AudioVqeVoiceUpSetUpParam(handle, nullptr, bin, context), kVqeNullParams},
            {AudioVqeVoiceUpSetUpParam(handle, shifted(params, 4), bin, context), kVqeMisalignedParams},
            {AudioVqeVoiceUpGetParam(nullptr, nullptr), 0},  // these three do nothing
            {AudioVqeVoiceDownGetParam(nullptr, nullptr), 0},
            {AudioVqeVoiceGetParam(nullptr, nullptr), 0},
            {AudioVqeVoiceGetSysConfig(nullptr, &config, context), kVqeNullParams},
            {AudioVqeVoiceGetSysConfig(params, nullptr, context), kVqeNullParams},
            {AudioVqeVoiceGetSysConfig(shifted(params, 4), &config, context), kVqeMisalignedParams},
            {AudioVqeVoiceGetSysConfig(params, &config, nullptr), kVqeNullHandleOrContext},
            {AudioVqeVoiceSetSysConfig(nullptr, 0), kVqeNullParams},
            {AudioVqeVoiceGetStatLog(nullptr, nullptr, &up.stats, 16), kVqeNullHandleOrContext},
            {AudioVqeVoiceGetBsdEchoDet(nullptr, nullptr, &up.stats, 8), kVqeNullHandleOrContext}});
    // Both functions get the uplink's handle. That works because each row is refused for a plain
    // argument, with the same code in both directions.
    for (const auto function : {AudioVqeVoiceUpApply, AudioVqeVoiceDownApply}) {
        expect({{apply(function, nullptr, &up.io, scratch, kVqeScratchBytes), kVqeNullInstance},
                {apply(function, shifted(handle, 4), &up.io, scratch, kVqeScratchBytes), kVqeMisaligned},
                {apply(function, handle, &up.io, nullptr, kVqeScratchBytes), kVqeNullScratch},
                {apply(function, handle, &up.io, scratch, kVqeScratchBytes - 1), kVqeScratchTooSmall},
                {apply(function, handle, nullptr, scratch, kVqeScratchBytes), kVqeNullIo}});
    }
    // Clears the first eight bytes of the initialised handle. The handle itself is still a good
    // pointer, so the answer is now the chain's code for a missing instance and not the
    // kVqeNullInstance of the rows above.
    up.handle[0] = 0;
    expect({{AudioVqeVoiceUpApply(handle, &up.io, scratch, kVqeScratchBytes, &up.stats, context),
             kVqeUpApplyNullInstance}});
}

// Calls the checks of the chains directly, with instances that a real init has made. The damage to
// magic and guard comes last for each instance, because nothing repairs it.
TEST(Arguments, OfTheChains)
{
    Direction direction = Direction::uplink();
    const Blob blob = plain_blob();
    ASSERT_EQ(direction.init_up(blob), 0);
    VqeIoChannels* const io = &direction.io;
    void* const scratch = direction.scratch.data();
    // Fills all twelve slots, so that a slot spoilt later is the only fault. 256 samples are 16 ms
    // at 16 kHz, the defaults of plain_blob.
    for (int slot = 0; slot < 12; ++slot) {
        direction.frame(slot, 256);
    }
    // What `check` answers while a slot holds something else.
    const auto with_slot = [io](int slot, int16_t* place, auto check) {
        // `place` is a copy of the argument, so after this swap it keeps the good pointer, and the
        // second swap puts that back. Without it the next row would meet the spoilt slot as well.
        std::swap(io->slots[slot], place);
        const int32_t answer = check();
        std::swap(io->slots[slot], place);
        return answer;
    };
    // Points into a real frame, so only its alignment is wrong.
    int16_t* const odd = shifted(io->slots[0], 4);

    // Init has stored the instance's address in the handle; the checks want the instance itself.
    VqeUpInstance* const up = reinterpret_cast<VqeVoiceHandle*>(direction.handle.data())->up;
    const auto check_up = [&] { return AudioVqeVoiceApplyCheck(up, io, scratch, kVqeScratchBytes); };
    // The last row spoils nothing. Its 0 shows that the baseline is good and that with_slot has
    // restored the slot.
    expect({{AudioVqeVoiceApplyCheck(nullptr, io, scratch, kVqeScratchBytes), kVqeUpApplyNullInstance},
            {AudioVqeVoiceApplyCheck(up, nullptr, scratch, kVqeScratchBytes), kVqeNullIo},
            {AudioVqeVoiceApplyCheck(up, shifted(io, 2), scratch, kVqeScratchBytes), kVqeUpApplyMisalignedIo},
            {AudioVqeVoiceApplyCheck(up, io, scratch, kVqeScratchBytes - 1), kVqeUpApplyScratchTooSmall},
            {AudioVqeVoiceApplyCheck(up, io, nullptr, kVqeScratchBytes), kVqeUpApplyNullScratch},
            {with_slot(1, odd, check_up), kVqeUpApplyMisalignedInput},
            {check_up(), 0}});
    // The same broken magic has two names: one code from the check before a frame, another from
    // setting parameters.
    up->magic = 0;
    expect({{check_up(), kVqeUpApplyNotInitialised}, {direction.set_up(blob), kVqeNotInitialised}});

    // The downlink has a handle of its own but borrows the slots and the scratch memory of the
    // uplink above, which the cleared magic doesn't touch.
    Direction far = Direction::downlink();
    ASSERT_EQ(far.init_down(blob), 0);
    auto* const handle = reinterpret_cast<VqeVoiceHandle*>(far.handle.data());
    VqeDownInstance* const down = handle->down[0];
    const VqeVoiceParams* const params = &blob.params;
    const auto check_down = [&] { return AudioVqeVoiceDownApplyCheck(down, io, scratch, kVqeScratchBytes); };
    // The init rows go to a handle already in use. They are all refused, and the final 0 shows
    // that the instance has survived them.
    expect({{AudioVqeVoiceDownGetSize(nullptr), kVqeDownNullSize},
            {AudioVqeVoiceDownInit(nullptr, params, scratch, kVqeScratchBytes, 0), kVqeDownNullHandle},
            {AudioVqeVoiceDownInit(handle, nullptr, scratch, kVqeScratchBytes, 0), kVqeDownInitNullParams},
            {AudioVqeVoiceDownInit(handle, shifted(params, 4), scratch, kVqeScratchBytes, 0),
             kVqeDownInitMisalignedParams},
            {AudioVqeVoiceDownInit(handle, params, nullptr, kVqeScratchBytes, 0), kVqeDownNullScratch},
            {AudioVqeVoiceDownInit(handle, params, scratch, kVqeScratchBytes - 1, 0), kVqeDownScratchTooSmall},
            {AudioVqeVoiceDownSetParam(nullptr, params, 0, &far.bin), kVqeDownNullInstance},
            {AudioVqeVoiceDownSetParam(down, nullptr, 0, &far.bin), kVqeDownNullParams},
            {AudioVqeVoiceDownSetParam(down, shifted(params, 4), 0, &far.bin), kVqeDownMisalignedParams},
            {AudioVqeVoiceDownApplyCheck(nullptr, io, scratch, kVqeScratchBytes), kVqeDownApplyNullInstance},
            {AudioVqeVoiceDownApplyCheck(down, nullptr, scratch, kVqeScratchBytes), kVqeDownApplyNullIo},
            {AudioVqeVoiceDownApplyCheck(down, shifted(io, 2), scratch, kVqeScratchBytes), kVqeDownApplyMisalignedIo},
            {with_slot(0, nullptr, check_down), kVqeDownApplyNullInput},
            {with_slot(0, odd, check_down), kVqeDownApplyMisalignedInput},
            {with_slot(10, nullptr, check_down), kVqeDownApplyNullOutput},
            {with_slot(10, odd, check_down), kVqeDownApplyMisalignedOutput},
            {AudioVqeVoiceDownApplyCheck(down, io, scratch, kVqeScratchBytes - 1), kVqeDownApplyScratchTooSmall},
            {AudioVqeVoiceDownApplyCheck(down, io, nullptr, kVqeScratchBytes), kVqeDownApplyNullScratch},
            {check_down(), 0}});
    // The guard is broken while magic is still good; otherwise the guard's code could not appear.
    down->guard4 = 0;
    expect({{check_down(), kVqeDownApplyGuardBroken}, {far.set_down(blob), kVqeDownGuardBroken}});
    // The guard is still broken here, yet the answer is the one for magic, so magic has to be
    // tested before the guard.
    down->magic = 0;
    expect({{check_down(), kVqeDownApplyNotInitialised}, {far.set_down(blob), kVqeDownNotInitialised}});
}

}  // namespace

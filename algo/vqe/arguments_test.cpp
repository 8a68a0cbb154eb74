// The codes by which the entry layer and the chains name what they can't take.
#include <gtest/gtest.h>

#include "algo/vqe/call_fixture.h"
#include "algo/vqe/downlink/downlink.h"
#include "algo/vqe/handle.h"
#include "algo/vqe/uplink/uplink.h"

namespace {

struct Answer {
    int32_t given;
    int32_t expected;
};

void expect(const std::vector<Answer>& answers)
{
    for (const Answer& answer : answers) {
        EXPECT_EQ(answer.given, answer.expected) << "answer " << &answer - answers.data();
    }
}

template <typename T>
T* shifted(T* place, int bytes)
{
    return reinterpret_cast<T*>(reinterpret_cast<uintptr_t>(place) + bytes);
}

TEST(Arguments, OfTheEntryLayer)
{
    Direction up = Direction::uplink();
    const Blob blob = plain_blob();
    const VqeVoiceParams* const params = &blob.params;
    void* const handle = up.handle.data();
    int16_t* const scratch = up.scratch_memory();
    VqeBinParams* const bin = &up.bin;
    VqeAlgoContext* const context = &up.context;
    const auto init = [&](void* memory, const VqeVoiceParams* blob_at, int16_t* work, uint32_t bytes,
                          const VqeBinParams* bin_at, VqeAlgoContext* with) {
        return AudioVqeVoiceUpInitUp(memory, up.handle_bytes(), blob_at, work, bytes, bin_at, with);
    };
    const auto apply = [&](auto function, void* memory, VqeIoChannels* io, int16_t* work, uint32_t bytes) {
        return function(memory, io, work, bytes, &up.stats, context);
    };
    VqeMemSize size{};
    VqeSysConfig config{};
    const void* version = nullptr;
    expect({{AudioVqeVoiceUpGetUpSize(shifted(&size, 2)), -2},
            {AudioVqeVoiceGetVersion(nullptr), -105},
            {AudioVqeVoiceGetVersion(&version), 0},
            {version == &g_vqeVersion ? 0 : 1, 0},
            {init(nullptr, params, scratch, kVqeScratchBytes, bin, context), -4},
            {init(shifted(handle, 4), params, scratch, kVqeScratchBytes, bin, context), -2},
            {init(handle, nullptr, scratch, kVqeScratchBytes, bin, context), -5},
            {init(handle, shifted(params, 4), scratch, kVqeScratchBytes, bin, context), -6},
            {init(handle, params, nullptr, kVqeScratchBytes, bin, context), -7},
            {init(handle, params, scratch, kVqeScratchBytes - 1, bin, context), -8},
            {init(handle, params, scratch, kVqeScratchBytes, nullptr, context), -19},
            {init(handle, params, scratch, kVqeScratchBytes, bin, nullptr), -4},
            {init(handle, params, scratch, kVqeScratchBytes, bin, context), 0},
            {AudioVqeVoiceUpSetUpParam(nullptr, params, bin, context), -9},
            {AudioVqeVoiceUpSetUpParam(shifted(handle, 4), params, bin, context), -2},
            {AudioVqeVoiceUpSetUpParam(handle, nullptr, bin, context), -10},
            {AudioVqeVoiceUpSetUpParam(handle, shifted(params, 4), bin, context), -11},
            {AudioVqeVoiceGetSysConfig(nullptr, &config, context), -10},
            {AudioVqeVoiceGetSysConfig(params, nullptr, context), -10},
            {AudioVqeVoiceGetSysConfig(shifted(params, 4), &config, context), -11},
            {AudioVqeVoiceGetSysConfig(params, &config, nullptr), -4},
            {AudioVqeVoiceSetSysConfig(nullptr, 0), -10},
            {AudioVqeVoiceGetStatLog(nullptr, nullptr, &up.stats, 16), -4},
            {AudioVqeVoiceGetBsdEchoDet(nullptr, nullptr, &up.stats, 8), -4}});
    for (const auto function : {AudioVqeVoiceUpApply, AudioVqeVoiceDownApply}) {
        expect({{apply(function, nullptr, &up.io, scratch, kVqeScratchBytes), -9},
                {apply(function, shifted(handle, 4), &up.io, scratch, kVqeScratchBytes), -2},
                {apply(function, handle, &up.io, nullptr, kVqeScratchBytes), -7},
                {apply(function, handle, &up.io, scratch, kVqeScratchBytes - 1), -8},
                {apply(function, handle, nullptr, scratch, kVqeScratchBytes), -50}});
    }
    up.handle[0] = 0;
    expect({{AudioVqeVoiceUpApply(handle, &up.io, scratch, kVqeScratchBytes, &up.stats, context), -47}});
}

TEST(Arguments, OfTheChains)
{
    Direction direction = Direction::uplink();
    const Blob blob = plain_blob();
    ASSERT_EQ(direction.init_up(blob), 0);
    VqeIoChannels* const io = &direction.io;
    void* const scratch = direction.scratch.data();
    for (int slot = 0; slot < 12; ++slot) {
        direction.frame(slot, 256);
    }
    // What `check` answers while a slot holds something else.
    const auto with_slot = [io](int slot, int16_t* place, auto check) {
        std::swap(io->slots[slot], place);
        const int32_t answer = check();
        std::swap(io->slots[slot], place);
        return answer;
    };
    int16_t* const odd = shifted(io->slots[0], 4);

    VqeUpInstance* const up = reinterpret_cast<VqeVoiceHandle*>(direction.handle.data())->up;
    const auto check_up = [&] { return AudioVqeVoiceApplyCheck(up, io, scratch, kVqeScratchBytes); };
    expect({{AudioVqeVoiceApplyCheck(nullptr, io, scratch, kVqeScratchBytes), -47},
            {AudioVqeVoiceApplyCheck(up, nullptr, scratch, kVqeScratchBytes), -50},
            {AudioVqeVoiceApplyCheck(up, shifted(io, 2), scratch, kVqeScratchBytes), -51},
            {AudioVqeVoiceApplyCheck(up, io, scratch, kVqeScratchBytes - 1), -56},
            {AudioVqeVoiceApplyCheck(up, io, nullptr, kVqeScratchBytes), -57},
            {with_slot(1, odd, check_up), -53},
            {check_up(), 0}});
    up->magic = 0;
    expect({{check_up(), -48}, {direction.set_up(blob), -12}});

    Direction far = Direction::downlink();
    ASSERT_EQ(far.init_down(blob), 0);
    auto* const handle = reinterpret_cast<VqeVoiceHandle*>(far.handle.data());
    VqeDownInstance* const down = handle->down[0];
    const VqeVoiceParams* const params = &blob.params;
    const auto check_down = [&] { return AudioVqeVoiceDownApplyCheck(down, io, scratch, kVqeScratchBytes); };
    expect({{AudioVqeVoiceDownGetSize(nullptr), -63},
            {AudioVqeVoiceDownInit(nullptr, params, scratch, kVqeScratchBytes, 0), -65},
            {AudioVqeVoiceDownInit(handle, nullptr, scratch, kVqeScratchBytes, 0), -69},
            {AudioVqeVoiceDownInit(handle, shifted(params, 4), scratch, kVqeScratchBytes, 0), -70},
            {AudioVqeVoiceDownInit(handle, params, nullptr, kVqeScratchBytes, 0), -71},
            {AudioVqeVoiceDownInit(handle, params, scratch, kVqeScratchBytes - 1, 0), -72},
            {AudioVqeVoiceDownSetParam(nullptr, params, 0, &far.bin), -73},
            {AudioVqeVoiceDownSetParam(down, nullptr, 0, &far.bin), -74},
            {AudioVqeVoiceDownSetParam(down, shifted(params, 4), 0, &far.bin), -75},
            {AudioVqeVoiceDownApplyCheck(nullptr, io, scratch, kVqeScratchBytes), -90},
            {AudioVqeVoiceDownApplyCheck(down, nullptr, scratch, kVqeScratchBytes), -94},
            {AudioVqeVoiceDownApplyCheck(down, shifted(io, 2), scratch, kVqeScratchBytes), -95},
            {with_slot(0, nullptr, check_down), -98},
            {with_slot(0, odd, check_down), -99},
            {with_slot(10, nullptr, check_down), -100},
            {with_slot(10, odd, check_down), -101},
            {AudioVqeVoiceDownApplyCheck(down, io, scratch, kVqeScratchBytes - 1), -102},
            {AudioVqeVoiceDownApplyCheck(down, io, nullptr, kVqeScratchBytes), -103},
            {check_down(), 0}});
    down->guard4 = 0;
    expect({{check_down(), -93}, {far.set_down(blob), -77}});
    down->magic = 0;
    expect({{check_down(), -92}, {far.set_down(blob), -76}});
}

}  // namespace

/*
 * Drives the level limiter through its C calls and checks settled levels, a checksum over a long
 * run, and the codes for bad parameters and a damaged guard. The harness owns the state memory,
 * initialises it, sets the parameters and then passes mono frames of 160 samples through it, in
 * that order. The level and checksum tests build a new harness for each case, so no case starts
 * from the state of another.
 */
#include "algo/vqe/level/limiter.h"

#include <gtest/gtest.h>

#include <vector>

#include "algo/vqe/level/level_call.h"

namespace {

constexpr int kFrame = 160;

struct Limiter {
    explicit Limiter(const VqeLimiterParams& params)
    {
        EXPECT_EQ(AudioVqeLimiterInit(state(), 16000, 1, kFrame), 0);
        alignas(8) const VqeLimiterParams aligned = params;
        EXPECT_EQ(AudioVqeLimiterSetParams(state(), &aligned), 0);
    }

    // The state lives in the vector, so the pointer holds until the vector is resized or
    // destroyed.
    VqeLimiterState* state() { return reinterpret_cast<VqeLimiterState*>(memory.data()); }

    std::vector<int16_t> apply(std::vector<int32_t> samples)
    {
        std::vector<int32_t> scratch(2 * kFrame);
        std::vector<int16_t> result(kFrame);
        int32_t* in = samples.data();
        int16_t* out = result.data();
        EXPECT_EQ(AudioVqeVoiceLimiterApply(state(), &in, &out, scratch.data()), 0);
        return result;
    }

    // The last sample of the second frame of a square wave.
    int settle(int32_t level)
    {
        std::vector<int32_t> in(kFrame);
        for (int i = 0; i < kFrame; ++i) {
            in[i] = i % 2 == 0 ? level : -level;
        }
        apply(in);
        // The frame length is even, so the last index, 159, holds -level. Negating as int lets a
        // sample of -32768 come out as 32768.
        return -apply(in).back();
    }

    std::vector<int64_t> memory = std::vector<int64_t>(32);
};

TEST(Limiter, BringsTheFrameToItsCeiling)
{
    const struct {
        VqeLimiterParams params;
        int32_t in;
        int out;
    } cases[] = {
        {{0, 0, -60, 0, {}}, 1000, 1000},    // nothing to do
        {{0, 0, -60, 0, {}}, 65534, 32768},  // too loud by 6 dB
        {{-2, 0, -60, 0, {}}, 10000, 8913},  // a ceiling of -1 dB takes 1 dB from everything
        {{0, 0, -30, 1, {}}, 1000, 562},     // quiet frames can lose 5 dB
        {{0, 1, -60, 0, {}}, 65534, 32768},
    };
    for (const auto& test : cases) {
        // The loop variable is a reference into the array, so its address minus the array gives
        // the index of the case.
        EXPECT_NEAR(Limiter(test.params).settle(test.in), test.out, 2) << "case " << &test - cases;
    }
}

TEST(Limiter, KeepsItsBits)
{
    const std::pair<VqeLimiterParams, uint32_t> cases[] = {{{-2, 0, -40, 1, {}}, 2700367014},
                                                           {{-6, 1, -60, 0, {}}, 3998116132}};
    for (const auto& [params, expected] : cases) {
        Limiter limiter(params);
        LevelCall call(1);
        Crc32 checksum;
        for (int frame = 0; frame < 640; ++frame) {
            for (const int32_t sample : limiter.apply(call.next(kFrame))) {
                checksum.add(sample);
            }
        }
        EXPECT_EQ(checksum.value(), expected) << int{params.ceilingHalfDb};
    }
}

TEST(Limiter, ChecksParametersAndGuards)
{
    Limiter limiter({0, 0, 0, 0, {}});
    alignas(8) VqeLimiterParams params = {1, 0, 0, 0, {}};
    EXPECT_EQ(AudioVqeLimiterSetParams(limiter.state(), &params), kVqeLimiterBadCeiling);
    params = {0, 0, -101, 0, {}};
    EXPECT_EQ(AudioVqeLimiterSetParams(limiter.state(), &params), kVqeLimiterBadQuietLevel);
    params = {0, 0, 0, 2, {}};
    EXPECT_EQ(AudioVqeLimiterSetParams(limiter.state(), &params), kVqeLimiterBadLowerQuiet);
    params = {0, 0, 0, 0, {}};
    // This comes last because the guard stays broken. The parameters are valid again by now, so
    // the code can't come from them.
    limiter.state()->channels[0]->guard2 = 0;
    EXPECT_EQ(AudioVqeLimiterSetParams(limiter.state(), &params), kVqeLimiterGuardBroken);
}

}  // namespace

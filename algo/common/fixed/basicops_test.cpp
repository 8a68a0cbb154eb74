/*
 * Checks the operators that raise giOverflow and the quiet ones that do not. Most checks go
 * through noted, which clears the flag, calls one operator and returns its result together with
 * the flag, so that both are compared at once. Products, shifts and norms run over every 16-bit
 * value against a reference worked out in wider or simpler arithmetic; the wide operators are
 * probed at their limits.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "algo/common/fixed/fixed.h"

namespace {

constexpr int32_t kMax32 = INT32_MAX;
constexpr int32_t kMin32 = INT32_MIN;

// What the operator returned, and whether it raised the flag.
template <typename Operator, typename... Args>
std::pair<int64_t, int32_t> noted(Operator op, Args... args)
{
    // Must come first, as the operators never lower the flag and an earlier clamp would otherwise
    // be reported again.
    giOverflow = 0;
    // Results of 16, 32 and 64 bits all fit here, which lets one pair type serve every operator.
    const int64_t result = op(args...);
    return {result, giOverflow};
}

using Noted = std::pair<int64_t, int32_t>;

TEST(BasicOps, ClampAndTellSo)
{
    EXPECT_EQ(noted(Add, 32767, 1), Noted(32767, 1));
    // Reaching the limit exactly is not clamping.
    EXPECT_EQ(noted(Add, 16384, 16383), Noted(32767, 0));
    EXPECT_EQ(noted(Sub, -32768, 1), Noted(-32768, 1));
    EXPECT_EQ(noted(Negate, -32768), Noted(32767, 1));
    EXPECT_EQ(noted(Saturate, 40000), Noted(32767, 1));
    EXPECT_EQ(noted(LAbs, kMin32), Noted(kMax32, 1));
    EXPECT_EQ(noted(LNegate, kMin32), Noted(kMax32, 1));
    EXPECT_EQ(noted(LAdd, kMax32, 1), Noted(kMax32, 1));
    EXPECT_EQ(noted(LSub, kMin32, 1), Noted(kMin32, 1));
    EXPECT_EQ(noted(LMult, -32768, -32768), Noted(kMax32, 1));
    EXPECT_EQ(noted(LMult, -32768, 32767), Noted(-2147418112, 0));
    EXPECT_EQ(noted(LMsu, kMin32, 1, 1), Noted(kMin32, 1));
    // The product 2^30 shifted by 15 is 32768, one above the largest value.
    EXPECT_EQ(noted(Mult, -32768, -32768), Noted(32767, 1));
    // Adding 0x8000 gives exactly 0x7FFFFFFF, the last input that rounds without clamping. The
    // next line starts one higher.
    EXPECT_EQ(noted(VadRound, 0x7FFF7FFF), Noted(32767, 0));
    EXPECT_EQ(noted(VadRound, 0x7FFF8000), Noted(32767, 1));
    EXPECT_EQ(noted(VadRound, kMin32), Noted(-32768, 0));

    const int32_t x = 3 * 65536 + 5;
    EXPECT_EQ(ExtractH(x), 3);
    EXPECT_EQ(ExtractL(x), 5);
    EXPECT_EQ(LDepositH(-32768), kMin32);
    EXPECT_EQ(LDepositL(-2), -2);
}

// The float chains' own set clamps alike, but never raises the flag.
TEST(BasicOps, ClampQuietly)
{
    EXPECT_EQ(noted(AudioVqeVoiceAbsInt32, kMin32), Noted(kMax32, 0));
    EXPECT_EQ(noted(AudioVqeVoiceAbsInt16, -32768), Noted(32767, 0));
    EXPECT_EQ(noted(AudioVqeVoiceSaturate, -40000), Noted(-32768, 0));
    EXPECT_EQ(noted(AudioVqeVoiceShrinkInt64toInt32, int64_t{kMin32} - 1), Noted(kMin32, 0));
    EXPECT_EQ(noted(AudioVqeVoiceAddInt64, INT64_MAX, 1), Noted(INT64_MAX, 0));
    EXPECT_EQ(noted(AudioVqeVoiceAddInt32, kMax32, 1), Noted(kMax32, 0));
    EXPECT_EQ(noted(AudioVqeVoiceSubInt32, kMin32, 1), Noted(kMin32, 0));
    EXPECT_EQ(noted(AudioVqeVoiceRound, 0x7FFF8000), Noted(32767, 0));
    EXPECT_EQ(noted(AudioSrecarCommonLMult, -32768, -32768), Noted(kMax32, 0));
    EXPECT_EQ(noted(AudioSrecarCommonLshl, 1, 31), Noted(kMax32, 0));
    EXPECT_EQ(noted(AudioVqeVoiceShiftRightInt32, -5, 1), Noted(-3, 0));
    // Clamps to the minimum just as AnrShl64s does for the same shift, but without the flag.
    EXPECT_EQ(noted(AudioVqeVoiceShiftLeftInt64, -1, 64), Noted(INT64_MIN, 0));
    EXPECT_EQ(noted(AudioVqeVoiceShiftRightInt64, -5, 1), Noted(-3, 0));
}

TEST(BasicOps, ProductsRoundHalvesUp)
{
    EXPECT_EQ(noted(MultR, -32768, -32768), Noted(32767, 1));
    // The exact quotient is -32767, and the added half must not lift it.
    EXPECT_EQ(MultR(-32768, 32767), -32767);
    for (int a = -32768; a <= 32767; ++a) {
        const auto x = static_cast<int16_t>(a);
        // With 16384 the quotient is a / 2, so every odd a is a tie: 1 gives 1/2 and rounds to 1,
        // while -1 gives −1/2 and rounds to 0.
        for (const int16_t b : {int16_t{16384}, int16_t{-12345}, int16_t{1}}) {
            // Exact in 64 bits: floor(ab / 32768 + 1/2).
            const int64_t product = int64_t{a} * b + 16384;
            // Division in C++ truncates towards zero, so the non-negative remainder is taken off
            // first. For a product of -1 that remainder is 32767, and −32768 / 32768 gives the
            // wanted -1.
            const int64_t floored = (product - (((product % 32768) + 32768) % 32768)) / 32768;
            ASSERT_EQ(MultR(x, b), floored) << a << " * " << b;
            ASSERT_EQ(CarAudioVqeVoiceMultiInt16toInt16(x, b), floored);
            ASSERT_EQ(AudioVqeVoiceMultiInt16toInt16(x, b), floored);
        }
    }
}

TEST(BasicOps, ShiftsOfEvery16BitValue)
{
    for (int value = -32768; value <= 32767; ++value) {
        const auto x = static_cast<int16_t>(value);
        // Goes past 15 and 16 places on both sides, where the operators stop shifting and give a
        // limit or the bare sign.
        for (int count = -17; count <= 17; ++count) {
            // Multiplying in 64 bits keeps the left shift exact: 32768 · 2^17 is far from the
            // limit.
            const int64_t exact = count < 0 ? value >> std::min(-count, 31) : int64_t{value} * (1 << count);
            const int64_t clamped = std::clamp<int64_t>(exact, -32768, 32767);
            // From 15 places on every value but 0 counts as clamped.
            const int32_t flag = clamped != exact || (count >= 15 && value != 0) ? 1 : 0;
            const auto places = static_cast<int16_t>(count);
            ASSERT_EQ(noted(Shl, x, places), Noted(clamped, flag)) << value << " << " << count;
            // A shift to the right by the opposite count must agree in value and flag.
            ASSERT_EQ(noted(Shr, x, static_cast<int16_t>(-count)), Noted(clamped, flag)) << value << " >> " << -count;
        }
    }
}

TEST(BasicOps, WideShifts)
{
    EXPECT_EQ(noted(LShl, 1, 30), Noted(1 << 30, 0));
    EXPECT_EQ(noted(LShl, 1, 31), Noted(kMax32, 1));
    // −2^31 would just fit, yet the 32-bit shift counts it as clamped. The 64-bit shift of -1 by
    // 63 places further down does not.
    EXPECT_EQ(noted(LShl, -1, 31), Noted(kMin32, 1));
    EXPECT_EQ(noted(LShl, -8, -2), Noted(-2, 0));
    EXPECT_EQ(noted(LShr, -1, 40), Noted(-1, 0));
    EXPECT_EQ(noted(LShr, 0x40000000, -1), Noted(kMax32, 1));
    // The opposite of this count does not fit in 16 bits. Zero must pass through without the flag.
    EXPECT_EQ(noted(LShr, 0, -32768), Noted(0, 0));

    EXPECT_EQ(noted(AnrShl64s, 1, 62), Noted(int64_t{1} << 62, 0));
    EXPECT_EQ(noted(AnrShl64s, 1, 63), Noted(INT64_MAX, 1));
    EXPECT_EQ(noted(AnrShl64s, -1, 63), Noted(INT64_MIN, 0));
    EXPECT_EQ(noted(AnrShl64s, -1, 64), Noted(INT64_MIN, 1));
    EXPECT_EQ(noted(AnrShr64s, -5, 1), Noted(-3, 0));
    // Once all bits are shifted out only the sign remains, -1 here and 0 for positive values.
    EXPECT_EQ(noted(AnrShr64s, -5, 64), Noted(-1, 0));
    // A negative count turns the right shift into a left shift by 32768 places.
    EXPECT_EQ(noted(AnrShr64s, 5, -32768), Noted(INT64_MAX, 1));
    EXPECT_EQ(noted(AnrShl64s, 5, -32768), Noted(0, 0));
}

TEST(BasicOps, NormsOfEvery16BitValue)
{
    for (int value = -32768; value <= 32767; ++value) {
        int shifts = 0;
        // Doubles for as long as the result still fits in 16 bits, which gives 14 steps for 1 and
        // 15 for -1. The bound -16384 is included because its double, -32768, still fits.
        for (int x = value; x != 0 && x < 16384 && x >= -16384; x *= 2) {
            ++shifts;
        }
        ASSERT_EQ(NormS(static_cast<int16_t>(value)), shifts) << value;
        // The same value has 16 more places to spare in 32 bits, but 0 is defined as 0 in both
        // widths.
        ASSERT_EQ(NormL(value), value == 0 ? 0 : shifts + 16) << value;
    }
    EXPECT_EQ(NormL(-0x40000000), 1);
    // Here 0 counts as 31 free places, unlike in NormL.
    EXPECT_EQ(AudioVqeVoiceNorm(0), 31);
    EXPECT_EQ(AudioVqeVoiceNorm(-1), 31);
    EXPECT_EQ(AudioVqeVoiceNorm(1), 30);
}

TEST(BasicOps, DivisionsRoundTowardsZeroAndNeverTrap)
{
    struct Case {
        int32_t n, d, quotient, remainder;
    };
    // Covers the mixed signs, a divisor of 0 and the most negative value divided by -1, whose
    // quotient 2^31 wraps back to the most negative value.
    for (const Case& c : {Case{-7, 2, -3, -1},
                          {7, -2, -3, 1},
                          {-7, -2, 3, -1},
                          {kMin32, 1, kMin32, 0},
                          {kMin32, -1, kMin32, 0},
                          {5, kMin32, 0, 5},
                          {9, 0, 0, 9}}) {
        // The 77 is an answer to none of the cases, so a result that was not written would show.
        int32_t quotient = 77;
        int32_t remainder = 77;
        // Asking for one part at a time also checks that the other pointer may be null.
        AudioVqeVoiceDivisionint(c.n, c.d, &quotient, nullptr);
        AudioVqeVoiceDivisionint(c.n, c.d, nullptr, &remainder);
        EXPECT_EQ(quotient, c.quotient) << c.n << " / " << c.d;
        EXPECT_EQ(remainder, c.remainder) << c.n << " % " << c.d;
    }
    uint32_t quotient = 77;
    uint32_t remainder = 77;
    // Both operands have the top bit set. Read as signed numbers they would be -1 and −2^31, with
    // quotient 0 instead of 1.
    AudioVqeVoiceDivisionUint(0xFFFFFFFF, 0x80000000, &quotient, &remainder);
    EXPECT_EQ(quotient, 1u);
    EXPECT_EQ(remainder, 0x7FFFFFFFu);
    AudioVqeVoiceDivisionUint(3, 0, &quotient, &remainder);
    EXPECT_EQ(quotient, 0u);
    EXPECT_EQ(remainder, 3u);
}

}  // namespace

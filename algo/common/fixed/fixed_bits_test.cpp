// The fixed-point functions approximate, and thresholds were tuned on how they
// do it. Their errors are bounded beside each function; here is every bit.
#include <gtest/gtest.h>

#include "algo/common/fixed/fixed.h"
#include "algo/common/mmhf/mmhf.h"
#include "algo/common/test_tools.h"

namespace {

// Each function gets the same inputs in the same order, and a CRC-32 over its results must equal
// the stored one. A mismatch names the function but not the input, so it says that some bit moved,
// not where or by how much.
TEST(FixedMaths, KeepsItsBits)
{
    using Function = int32_t (*)(int32_t);
    // The table holds plain function pointers, so its lambdas can't capture anything. Functions of
    // another shape are wrapped until they take and return one int32_t.
    const struct {
        const char* name;
        Function function;
        uint32_t checksum;
    } cases[] = {
        {"quotient", [](int32_t x) { return AudioCommonLdivideQ(x, spread32(static_cast<uint32_t>(x)), 12); },
         837462579},
        {"root", [](int32_t x) { return AudioCommonSqrti32(x, 0); }, 1161986194},
        {"long root", [](int32_t x) { return AudioCommonSqrti64(int64_t{x} * 12345); }, 1541957903},
        {"magnitude",
         [](int32_t x) {
             const int32_t z[] = {x, spread32(static_cast<uint32_t>(x))};
             int32_t magnitude = 0;
             AudioCommonQuickAmplitude(z, 1, 0, &magnitude);
             return magnitude;
         },
         386527319},
        {"log2",
         [](int32_t x) {
             int16_t exponent = 0, fraction = 0;
             AudioCommonLlog2(x, &exponent, &fraction);
             // Whole part and Q15 fraction are joined into one Q15 number, so a change in either
             // reaches the checksum.
             return exponent * 32768 + fraction;
         },
         765430750},
        {"ln", AudioCommonLog, 2729719708},
        {"log10", [](int32_t x) { return int32_t{AudioCommonLlog10(x, 7)}; }, 3399778502},
        {"decibels", AudioCommon10log10, 4277347360},
        {"decibels of a square", [](int32_t x) { return AudioCommon10xlog10Sq(x, 3); }, 3305051245},
        {"fine log2", AudioCommonLog2Ns, 4217830362},
        {"2^x", [](int32_t x) { return int32_t{AudioCommonExp2s(static_cast<int16_t>(x & 0x7FFF))}; }, 3290530289},
        {"2^x, wide", [](int32_t x) { return AudioCommonFnExp2(static_cast<int16_t>(x)); }, 217353027},
        {"e^x", [](int32_t x) { return AudioCommonFnExp(static_cast<int16_t>(x)); }, 462810385},
        {"10^x", [](int32_t x) { return AudioCommonLexp10i(x & 0x3FFFF); }, 1131973130},
        {"10^x, Q24", [](int32_t x) { return AudioCommonExp10(x >> 5, 24); }, 1972066321},
        {"10^x, Q25", AudioCommonExp10W32, 1057664964},
        {"10^-x",
         [](int32_t x) {
             // The shift leaves 19 bits with the sign, so the negation can't overflow even for
             // INT32_MIN.
             const int32_t pair[] = {x >> 13, -(x >> 13)};
             int16_t power[2];
             Zelvo_MMHF_L_exp10_i_vec(pair, power, 2);
             return int32_t{power[0]};
         },
         817959277},
        {"sine", AudioCommonSin, 1093641582},
        {"cosine", AudioCommonCos, 3634992985},
        {"sine and cosine",
         [](int32_t x) {
             int32_t cosine = 0;
             const int32_t sine = AudioCommonSincos(static_cast<uint32_t>(x), &cosine);
             // The shift makes the two results unequal partners: without it, swapping sine and
             // cosine would give the same xor and the same checksum.
             return sine ^ (cosine >> 1);
         },
         924730699},
        {"angle", [](int32_t x) { return AudioCommonAtan2(x >> 2, spread32(static_cast<uint32_t>(x)) >> 2); },
         411263051},
    };
    for (const auto& test : cases) {
        // A new checksum for each case keeps the cases independent: one can be added or moved
        // without touching the other values. The inputs come from spread32, so a change there
        // would invalidate the whole table.
        Crc32 checksum;
        for (uint32_t i = 0; i < 20000; ++i) {
            checksum.add(test.function(spread32(i)));
        }
        EXPECT_EQ(checksum.value(), test.checksum) << test.name;
    }
}

}  // namespace

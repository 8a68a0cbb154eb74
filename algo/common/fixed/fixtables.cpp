// The constant tables of the fixed-point functions, built by the compiler.
#include <algorithm>

#include "algo/common/alias.h"
#include "algo/common/constmath.h"
#include "algo/common/fixed/fixed.h"

namespace {

// Calls the rule once for each index, passed as int64_t so that rules can shift and multiply
// without overflowing 32 bits. The tables are constexpr, so a rule has to be computable at compile
// time.
template <typename Entry, size_t kCount, typename Rule>
constexpr std::array<Entry, kCount> make_table(Rule rule)
{
    std::array<Entry, kCount> table{};
    for (size_t i = 0; i < kCount; ++i) {
        table[i] = rule(static_cast<int64_t>(i));
    }
    return table;
}

// Needed where a formula reaches 1.0: a sine of 1 gives 2147483648, one more than int32_t holds,
// and becomes 2147483647.
constexpr int32_t clamp_q31(int64_t x)
{
    return static_cast<int32_t>(std::clamp<int64_t>(x, INT32_MIN, INT32_MAX));
}

// Only the upper end is clamped, so a rule must not pass a negative value; it would wrap in the
// cast.
constexpr uint16_t clamp_q15(int64_t x)
{
    return static_cast<uint16_t>(std::min<int64_t>(x, INT16_MAX));
}

constexpr double kTwo31 = 2147483648.0;
constexpr double kTwo30 = 1073741824.0;

}  // namespace

// The divisor starts at 257, which keeps the quotient within int32_t: k = 0 gives 2139127680,
// while 256 would give 2^31. The last entry, for 511, is 1075843080, just above 2^30.
constexpr std::array<int32_t, 128> G_AUDIO_COMMON_TAB_INVQ30 =
    make_table<int32_t, 128>([](int64_t k) { return static_cast<int32_t>((int64_t{1} << 39) / (257 + 2 * k)); });

// Each entry belongs to the middle of an interval 1/128 wide. Below an argument of 1/4 the root is
// under 0.5 and half its reciprocal exceeds 1.0, so half_recip_q31 is clamped in the first 32
// entries.
constexpr std::array<SqrtEntry, 128> G_AUDIO_COMMON_SQRT_32_TAB = make_table<SqrtEntry, 128>([](int64_t k) {
    const double root = constmath::sqrt(static_cast<double>(2 * k + 1) / 256);
    return SqrtEntry{clamp_q31(constmath::round(root * kTwo31)), clamp_q31(constmath::round(kTwo30 / root))};
});

constexpr std::array<RecipEntry, 129> G_AUDIO_COMMON_RECIP_TABLE = make_table<RecipEntry, 129>([](int64_t k) {
    if (k == 0) {
        return RecipEntry{32767, 32690};  // the straight line's best fit, not the slope at the point
    }
    // For k = 64 this is 2/3, giving the value 21845 and the slope 14564. The slope is stored as a
    // positive number although the reciprocal falls.
    const double recip = 128.0 / static_cast<double>(128 + k);
    return RecipEntry{clamp_q15(constmath::round(32768 * recip)), clamp_q15(constmath::round(32768 * recip * recip))};
});
TALKWELL_ALIAS(G_AUDIO_COMMON_SWS_RECIP_TABLE, G_AUDIO_COMMON_RECIP_TABLE);

// 1.0 is 32767 here, so that the whole table scales with it.
constexpr std::array<uint16_t, 33> G_AUDIO_COMMON_WNR_LOG2_TABLE = make_table<uint16_t, 33>(
    [](int64_t i) { return clamp_q15(constmath::round(32767 * constmath::log2(1 + static_cast<double>(i) / 32))); });

// Subtracting 1 puts the logarithms between -1 and 0, and INT32_MAX stands for that 1. The slope 1
// / (m ln 2) reaches about 1.44 at the first entry, too much for Q31, hence Q30.
constexpr std::array<Log2Entry, 128> G_AUDIO_COMMON_LOG2_TABLE = make_table<Log2Entry, 128>([](int64_t k) {
    const double middle = 1 + (static_cast<double>(k) + 0.5) / 128;
    return Log2Entry{clamp_q31(constmath::round(constmath::log2(middle) * kTwo31) - INT32_MAX),
                     clamp_q31(constmath::round(kTwo30 / (middle * constmath::kLn2)))};
});
TALKWELL_ALIAS(G_AUDIO_COMMON_SWS_LOG2_TABLE, G_AUDIO_COMMON_LOG2_TABLE);

// Taking the middle of each 1/32 keeps the powers between about 1.01 and 1.98, which fits Q30 in
// int32_t.
constexpr std::array<int32_t, 32> G_AUDIO_COMMON_POW2_TAB = make_table<int32_t, 32>([](int64_t k) {
    return clamp_q31(constmath::round(constmath::exp2((static_cast<double>(k) + 0.5) / 32) * kTwo30));
});
TALKWELL_ALIAS(G_AUDIO_COMMON_SWS_POW2_TABLE, G_AUDIO_COMMON_POW2_TAB);
TALKWELL_ALIAS(ZELVO_MMHF_pow2_tab, G_AUDIO_COMMON_POW2_TAB);

// A full turn is 512 entries, and two more follow it. The quarter turn at k = 128 clamps to
// INT32_MAX, whereas three quarters at k = 384 reach INT32_MIN exactly.
constexpr std::array<int32_t, 514> G_AUDIO_COMMON_SINTAB32 = make_table<int32_t, 514>(
    [](int64_t k) { return clamp_q31(constmath::round(constmath::sin_turn(k, 512) * kTwo31)); });

constexpr std::array<int32_t, 32> G_AUDIO_COMMON_ATAN_TABLE = make_table<int32_t, 32>([](int64_t i) {
    // An eighth of a turn, one unit short, keeps the rotation inside its quadrant.
    return i == 0 ? (1 << 29) - 1
                  : static_cast<int32_t>(constmath::atan_small(1.0 / static_cast<double>(int64_t{1} << i)) * kTwo31 /
                                         constmath::kPi);
});

// Rounded to the nearest, unlike the table above, whose cast drops the fraction. The first entry
// is pi / 4 * 2^25 = 26353589.
constexpr std::array<int32_t, 25> G_AUDIO_COMMON_ATAN2TAB = make_table<int32_t, 25>([](int64_t i) {
    const double angle = i == 0 ? constmath::kPi / 4 : constmath::atan_small(1.0 / static_cast<double>(1 << i));
    return static_cast<int32_t>(constmath::round(angle * (1 << 25)));
});

// ---- For hosts: nothing in the library reads these ----

constexpr std::array<int32_t, 132> AUDIO_DRC_TAB_INVQ30 =
    make_table<int32_t, 132>([](int64_t k) { return k < 128 ? G_AUDIO_COMMON_TAB_INVQ30[static_cast<size_t>(k)] : 0; });

// Reads entry k + 1 as well, which is why the source table has 33 entries for these 32. At k = 0
// the value is 0 and the step -1455, whose low 16 bits are 64081, so the entry is 64081. A reader
// must sign-extend the lower half.
constexpr std::array<int32_t, 32> G_AUDIO_COMMON_LOG2TAB = make_table<int32_t, 32>([](int64_t i) {
    const auto k = static_cast<size_t>(i);
    const int32_t value = G_AUDIO_COMMON_WNR_LOG2_TABLE[k];
    const int32_t step = value - G_AUDIO_COMMON_WNR_LOG2_TABLE[k + 1];
    return value * 65536 + (step & 0xFFFF);
});
TALKWELL_ALIAS(AUDIO_DRC_LOG2_TAB, G_AUDIO_COMMON_LOG2TAB);

// Cores of fixcore.h and fixed.h for many values at once: the same bits, in loops that become vector code.
#pragma once

#include <cstdint>

#include "algo/common/fixed/fixmath.h"

namespace fix {

constexpr int32_t kBlockValues = 64;  // the most that one call takes

// make_recip's value and shift, for divisors that are not negative.
struct Recips {
    uint32_t value_q30[kBlockValues];
    int32_t shift[kBlockValues];
};
void make_recips(const int32_t* den, int32_t n, Recips& recips);

// AudioCommonAtan2 of n pairs (x, y).
void angles_of_q25(const int32_t* pairs, int32_t n, int32_t* angles_q25);

}  // namespace fix

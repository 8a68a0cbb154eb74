/*
 * Reduces a cross-spectrum to its phase, and places the peak of a correlation between lags, in
 * Q10.
 */
#include "algo/fixed_frame/delay.h"

#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

extern "C" {

void AudioCommonGccCxy(const int32_t* auto1, const int32_t* auto2, const int32_t* cross, int32_t* out_q16, int32_t bins,
                       int32_t* work)
{
    for (int32_t k = 0; k < bins; ++k) {
        // Both words of a bin share one divisor. The floor of 1 prevents a division by zero in a
        // bin without power.
        work[2 * k] = work[2 * k + 1] = std::max(sqrt64(int64_t{auto1[k]} * auto2[k]), 1);
    }
    AudioCommonVecvec2iLdivideQ(cross, work, 16, 2 * bins, out_q16);
}

int32_t AudioCommonGccInterpTde(const int32_t* correlation, int32_t peak_index, int32_t peak, int32_t half, int32_t n,
                                int32_t wrap)
{
    const int32_t place = peak_index >= half ? peak_index - half : wrap == 1 ? peak_index + half : peak_index;
    const int32_t whole_q10 = (place + 1) * 1024;
    if (place == 0 || place == n - 1) {
        return whole_q10;
    }
    const int32_t left = correlation[peak_index == 0 ? n - 1 : peak_index - 1];
    const int32_t right = correlation[peak_index == n - 1 ? 0 : peak_index + 1];
    const int32_t curvature = add32(sub32(left, peak), sub32(right, peak));
    // With neighbours 50 and 70 around a peak of 100, -20 / -80 is 256 in Q10, and half of it
    // moves the place 128 to the right.
    return whole_q10 + (divide_q(sub32(left, right), curvature, 10) >> 1);
}

}  // extern "C"

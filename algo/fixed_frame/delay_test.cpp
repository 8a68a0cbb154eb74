/*
 * Checks the phase normalisation and the peak refinement against values worked out by hand,
 * including bins without power and peaks at the ends of the range and of the buffer.
 */
#include "algo/fixed_frame/delay.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(Delay, OnlyThePhaseIsLeft)
{
    const int32_t auto1[] = {1000000, 2000000000, 0};
    const int32_t auto2[] = {4000000, 2000000000, 5};
    const int32_t cross[] = {1200000, -1600000, 2000000000, 0, 0, 0};
    // In the first bin sqrt(10^6 * 4 * 10^6) = 2 * 10^6, so 1.2 and -1.6 million become 0.6 and
    // -0.8. The last has no power in `auto1` and must give 0.
    const int32_t expected_q16[] = {39322, -52429, 65536, 0, 0, 0};
    int32_t out[6];
    int32_t work[6];
    AudioCommonGccCxy(auto1, auto2, cross, out, 3, work);
    for (int i = 0; i < 6; ++i) {
        EXPECT_NEAR(out[i], expected_q16[i], 2);
    }
}

TEST(Delay, PeakIsPlacedBetweenLags)
{
    const struct {
        int32_t index, left, right, half, n, wrap, place_q10;
    } cases[] = {
        {70, 50, 70, 128, 128, 0, 72832},
        {70, 70, 50, 128, 128, 0, 71 * 1024 - 128},
        {0, 50, 70, 128, 128, 0, 1024},  // the ends of the range aren't refined
        {127, 50, 70, 128, 128, 0, 128 * 1024},
        {0, 60, 60, 128, 256, 1, 132096},
        {0, -20, 60, 128, 256, 1, 129 * 1024 + 256},  // but those of the buffer have neighbours
        {255, 50, 70, 128, 256, 1, 128 * 1024 + 128},
    };
    for (const auto& [index, left, right, half, n, wrap, place_q10] : cases) {
        std::vector<int32_t> correlation(static_cast<size_t>(n));
        correlation[static_cast<size_t>(index)] = 100;
        // The neighbours wrap as in a circular correlation; adding n first keeps the index from
        // going negative at 0.
        correlation[static_cast<size_t>((index + n - 1) % n)] = left;
        correlation[static_cast<size_t>((index + 1) % n)] = right;
        EXPECT_NEAR(AudioCommonGccInterpTde(correlation.data(), index, 100, half, n, wrap), place_q10, 0) << index;
    }
}

}  // namespace

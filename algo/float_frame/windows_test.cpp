/*
 * Checks that the analysis and synthesis windows cancel out when frames overlap, and compares the
 * long analysis window with known points.
 */
#include "algo/float_frame/windows.h"

#include <gtest/gtest.h>

#include <span>

namespace {

TEST(Windows, ProductsOfOverlappingFramesAddUpToOne)
{
    const auto check = [](std::span<const float> analysis, std::span<const float> synthesis, size_t hop) {
        for (size_t n = 0; n < hop; ++n) {
            double sum = 0.0;
            // Sums the products that meet at one output sample: three at a hop of 160, four at
            // 256.
            for (size_t m = n; m < analysis.size(); m += hop) {
                sum += static_cast<double>(analysis[m]) * synthesis[m];
            }
            ASSERT_NEAR(sum, 1.0, 1e-6) << n;
        }
    };
    check(AUDIO_VQE_VOICE_WA_512, AUDIO_VQE_VOICE_WS_512, 160);
    check(AUDIO_VQE_VOICE_WA_1024, AUDIO_VQE_VOICE_WS_1024, 256);
}

TEST(Windows, LongAnalysisWindowHasItsShape)
{
    const struct {
        int n;
        float value;
    } points[] = {{0, 0.0f},          {1, 0.00047638f},   {8, 0.00421229f},   {64, 0.05901095f},
                  {128, 0.17156444f}, {192, 0.32507268f}, {256, 0.50070077f}, {320, 0.67623991f},
                  {384, 0.82949471f}, {448, 0.94166899f}, {480, 0.97813022f}, {511, 0.99976361f}};
    for (const auto& point : points) {
        EXPECT_NEAR(AUDIO_VQE_VOICE_WA_1024[point.n], point.value, 6e-8) << point.n;
        // Exact equality holds because the second half is a copy of the first. The tolerance above
        // is about one step of a float just below 1.
        EXPECT_EQ(AUDIO_VQE_VOICE_WA_1024[point.n], AUDIO_VQE_VOICE_WA_1024[1023 - point.n]);
    }
}

}  // namespace

/*
 * Drives each wind step with small hand-made spectra and compares the flags of all bins, so that
 * one stray flag fails a case. Stretches give a first bin and an end that is not included, and
 * become vectors that are 0 elsewhere. Only the burst and slope tests carry arrays from one call
 * to the next; the others start afresh for each case.
 */
#include "algo/nr_fixed/shared/wind_regions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

using Words = std::vector<int32_t>;
using Flags = std::vector<int16_t>;
using Stretches = std::vector<std::pair<int, int>>;  // first bin and end

namespace {

template <typename T>
std::vector<T> filled(size_t size, const Stretches& stretches, T value)
{
    std::vector<T> values(size);
    for (const auto& [first, end] : stretches) {
        std::fill(values.begin() + first, values.begin() + end, value);
    }
    return values;
}

Flags flags(const Stretches& stretches, size_t size = kWindBins)
{
    return filled<int16_t>(size, stretches, 1);
}

// view points into the vectors, so it is declared after them, and a copy of a History would still
// point at the original's levels.
struct History {
    explicit History(size_t bins) : oldest(bins), middle(bins), newest(bins) {}
    Words oldest, middle, newest;
    WindLevelHistory view = {oldest.data(), middle.data(), newest.data()};
};

TEST(WindRegions, ARegionGrowsFromTheBottomOverTheBinsThatRise)
{
    // A rise of 2 dB; smoothing takes it below 1 dB one bin beyond a stretch.
    const struct {
        const char* name;
        Stretches rising, last, harmonics;
        int8_t voiced;
        Stretches region;
    } cases[] = {
        {"stops at a gap", {{0, 20}, {30, 40}}, {}, {}, 0, {{0, 20}}},
        {"goes on where it was", {{0, 20}, {30, 40}}, {{30, 31}}, {}, 0, {{0, 20}, {30, 40}}},
        {"not on a harmonic", {{0, 5}, {10, 14}}, {{10, 11}}, {{10, 11}}, 1, {{0, 5}}},
        {"needs a root", {{30, 40}}, {{30, 40}}, {}, 0, {}},
        {"reaches the last bin", {{0, 129}}, {}, {}, 0, {{0, 129}}},
    };
    for (const auto& c : cases) {
        History history(129);
        // Starts at 1 so that flags the call fails to clear would show.
        Flags region(129, 1);
        WindDecisionWork work;
        AudioCommonWnRegionDecision(filled(129, c.rising, 2 * 32768).data(), &history.view, region.data(), 16, 256,
                                    flags(c.last).data(), flags(c.harmonics).data(), c.voiced, nullptr, 0, 40000, 1, 1,
                                    &work);
        EXPECT_EQ(region, flags(c.region, 129)) << c.name;
    }
}

TEST(WindRegions, BurstsAreRisesOverTwoFramesUpTo8Khz)
{
    History history(257);
    Flags region(129), burst(257);
    WindDecisionWork work;
    // The level stays at 20 dB, which is a rise over two frames in the first two calls and none in
    // the third. Smoothing leaves 15 dB at bin 200 and 5 dB at bin 199, either side of the 10 dB
    // limit.
    for (const Stretches& expected : {Stretches{{200, 257}}, {{200, 257}}, {}}) {
        AudioCommonWnRegionDecision(filled(257, {{200, 257}}, 20 * 32768).data(), &history.view, region.data(), 16, 256,
                                    flags({}).data(), flags({}).data(), 0, burst.data(), 10 * 32768, 0, 1, 1, &work);
        EXPECT_EQ(burst, flags(expected, 257));
    }
}

TEST(WindRegions, AdjustmentKeepsWhatIsLoudAndNoVoice)
{
    const struct {
        const char* name;
        int16_t type;
        int32_t magnitude, noise, other;
        int8_t voicing[3];
        Stretches region;
    } cases[] = {
        {"decision and last region", 0, 32000, 22000, 0, {0, 0, 0}, {{5, 10}, {20, 30}}},
        {"too weak for its type", 1, 63999, 0, 0, {0, 0, 0}, {}},
        {"too near the noise", 0, 32000, 23000, 0, {0, 0, 0}, {}},
        {"one-sided", 2, 9600, 50000, 9000, {0, 0, 0}, {{5, 10}, {20, 30}}},
        {"at both microphones", 2, 20000, 0, 16000, {0, 0, 0}, {}},
        {"false alarm", 9, 320000, 0, 0, {0, 1, 0}, {{5, 6}, {7, 10}, {40, 50}}},
        {"voiced without a root", 0, 32000, 0, 0, {0, 0, 1}, {}},
    };
    // In the false alarm, type 9 falls back to 320000, the stretch from 40 comes from before_last,
    // and of the harmonics at 5 and 6 only 6 is dropped. The last case has nothing in bins 0 to 4,
    // which clears the rest.
    for (const auto& c : cases) {
        const Flags decision = flags({{5, 10}});
        Flags last_decision(kWindBins), last = flags({{20, 30}}), before_last = flags({{40, 50}}), region(kWindBins);
        AudioCommonWnRegionAdjust(c.type, Words(kWindBins, c.noise).data(), Words(kWindBins, c.magnitude).data(),
                                  Words(kWindBins, c.other).data(), decision.data(), c.voicing, last_decision.data(),
                                  last.data(), before_last.data(), region.data(), flags({{5, 7}}).data(),
                                  c.voicing[kWindVoicedNow], nullptr);
        EXPECT_EQ(region, flags(c.region)) << c.name;
        EXPECT_EQ(last, region);
        EXPECT_EQ(before_last, flags({{20, 30}}));
        EXPECT_EQ(last_decision, decision);
    }
}

TEST(WindRegions, ARegionEndsAboveAGapOfCoherentBins)
{
    const struct {
        int gap;
        int8_t voiced;
        int16_t hold;
        int end;
    } cases[] = {{4, 0, 0, 60}, {5, 0, 0, 25}, {5, 0, 1, 60}, {5, 1, 1, 25}, {9, 0, 5, 60}, {10, 0, 5, 30}};
    // A coherence of 13107 is just enough to count as no wind. Five such bins end the region at 25
    // when hold is 0, or in a voiced frame with hold 1; in the other cases ten are needed, and end
    // it at 30.
    for (const auto& c : cases) {
        Flags first = flags({{0, 60}}), second = first, wind1(kWindBins), wind2(kWindBins);
        AudioCommonWnRegiondelete(wind1.data(), wind2.data(), first.data(), second.data(), c.voiced, c.hold,
                                  filled<int16_t>(kWindBins, {{20, 20 + c.gap}}, 13107).data(), kWindBins);
        EXPECT_EQ(wind1, flags({{0, 20}, {20 + c.gap, 60}}));
        EXPECT_EQ(first, flags({{0, c.end}})) << c.gap;
        EXPECT_EQ(second, first);
    }
}

TEST(WindRegions, ARaggedSpectrumIsNoWindAndItsFlanksPersist)
{
    const struct {
        int32_t peakDb;
        int16_t clearAll;
        int end;
    } cases[] = {{8, 0, 128}, {12, 0, 64}, {20, 0, 64}, {20, 1, 0}};
    for (const auto& c : cases) {
        History history(129);
        // Eight bins hold two gradients of +peak and two of -peak, so the mean is 0 and the
        // variance peak squared / 2: 32 for 8 dB, under the limit of 50, and 72 for 12 dB, above
        // it.
        for (size_t k = 0; k < 129; ++k) {
            history.oldest[k] = history.middle[k] = history.newest[k] = k % 8 < 3 ? c.peakDb * 32768 : 0;
        }
        const int8_t unvoiced[3] = {};
        Flags persistence(kWindBins, 3), region;
        std::vector<int8_t> last_steep(kWindGradientFlags), last_confirmed(kWindGradientFlags);
        WindDeltaYWork work;
        for (int32_t frames = 1; frames < 20; ++frames) {
            // Set again for each frame, because a ragged spectrum clears it.
            region = flags({{0, 128}});
            AudioCommonDeltaYcalc(unvoiced, persistence.data(), last_steep.data(), last_confirmed.data(), region.data(),
                                  &history.view, frames, &work, c.clearAll);
        }
        EXPECT_EQ(region, flags({{0, c.end}}));
        // Bins 16 and 17 are steep; they count from the fifth frame and stop at 10. Bin 33 of the
        // region puts top at 38, so the start value of 3 is cleared at bin 48.
        EXPECT_THAT((Flags{persistence[15], persistence[16], persistence[17], persistence[18], persistence[48]}),
                    testing::ElementsAre(0, 10, 10, 0, 0));
    }
}

}  // namespace

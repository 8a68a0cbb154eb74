/*
 * Tests the music vote in three steps: the decision on histories made by hand, the flag near its
 * thresholds, and the holding of music through quiet votes. The first needs no state; the other
 * two feed one MusicVotes vote by vote, so the order of their calls is part of the test.
 */
#include "algo/vqe/chain/music_vote.h"

#include <gtest/gtest.h>

namespace {

// `flags` needs nine entries, because the decision reads nine. One probability fills the whole
// history, so both means equal it.
int decide(std::initializer_list<int8_t> flags, int mode, int high, int low, float probability)
{
    int8_t highs[5] = {};
    int8_t lows[5] = {};
    std::fill_n(highs, high, int8_t{1});
    std::fill_n(lows, low, int8_t{1});
    float probabilities[11];
    std::fill_n(probabilities, 11, probability);
    return AudioVqeVoiceMusicDecision(flags.begin(), highs, lows, probabilities, mode);
}

TEST(MusicDecision, WeighsTheLastNinePeriods)
{
    const struct {
        std::initializer_list<int8_t> flags;
        int mode, high, low;
        float probability;
        int music;
    } cases[] = {
        {{0, 0, 0, 0, 0, 0, 1, 1, 1}, 0, 0, 0, 0.0f, 1},  // three in a row
        {{1, 1, 1, 1, 1, 0, 0, 1, 0}, 0, 0, 0, 0.0f, 1},  // most of them
        {{0, 0, 0, 0, 0, 1, 0, 1, 1}, 0, 0, 0, 0.0f, 0},
        {{1, 1, 1, 1, 1, 0, 0, 0, 0}, 0, 0, 0, 0.0f, 0},  // it has stopped
        {{1, 1, 1, 1, 1, 0, 0, 1, 0}, 1, 1, 0, 0.2f, 1},
        {{1, 1, 1, 1, 1, 0, 0, 0, 0}, 1, 1, 0, 0.2f, 0},
        {{1, 1, 1, 1, 1, 0, 0, 0, 0}, 1, 1, 0, 0.6f, 1},  // sure on average
        {{1, 1, 1, 1, 1, 0, 0, 1, 0}, 1, 0, 0, 0.6f, 0},  // never very sure
        {{1, 1, 1, 1, 1, 0, 0, 1, 0}, 1, 3, 3, 0.6f, 0},  // often surely not
    };
    for (const auto& test : cases) {
        EXPECT_EQ(decide(test.flags, test.mode, test.high, test.low, test.probability), test.music)
            << "case " << &test - cases;
    }
}

TEST(MusicVote, KeepsItsOpinionBetweenTheThresholds)
{
    MusicVotes votes{};
    const struct {
        int mode;
        float probability;
        int flag;
    } periods[] = {{0, 0.69f, 0}, {0, 0.7f, 1},  {0, 0.5f, 1},  {0, 0.49f, 0},
                   {1, 0.84f, 0}, {1, 0.85f, 1}, {1, 0.75f, 1}, {1, 0.74f, 0}};
    // Each period builds on the one before: 0.5 gives 1 only because 0.7 has just set the flag,
    // and 0.84 gives 0 because 0.49 has cleared it.
    for (const auto& period : periods) {
        vote_for_music(votes, period.probability, period.mode);
        EXPECT_EQ(votes.flags[8], period.flag) << period.probability;
    }
}

TEST(MusicVote, HoldsMusicThroughAShortPause)
{
    MusicVotes votes{};
    int music = 0;
    for (int period = 0; period < 8; ++period) {
        music += vote_for_music(votes, 0.8f, 0);
    }
    ASSERT_EQ(music, 6) << "three periods in a row start it";
    int held = 0;
    // Through three quiet votes a music flag remains among the last four; the fourth decides 0 and
    // holding begins. The tenth call resets the counters and ends the loop. The bound of 20 only
    // stops a vote that never lets go.
    while (vote_for_music(votes, 0.1f, 0) == 1 && held < 20) {
        ++held;
    }
    EXPECT_EQ(held, 3 + 6) << "the vote needs four quiet periods, six more are held";
    EXPECT_EQ(vote_for_music(votes, 0.95f, 1), 0) << "the other mode never reports music";
}

}  // namespace

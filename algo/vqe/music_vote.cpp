// Turns the music detector's probabilities into a steady decision.
#include "algo/vqe/music_vote.h"

#include <algorithm>
#include <numeric>

namespace {

// Drops the oldest value at index 0 and puts the newest last. Copying forwards is right here
// because the target lies before the source.
template <typename T, size_t N>
void push(T (&history)[N], T newest)
{
    std::copy(history + 1, history + N, history);
    history[N - 1] = newest;
}

// Takes the end of 11 values, so count must be 1 to 11; 9 reads indexes 2 to 10.
double mean_of_newest(const float* probabilities, int count)
{
    return std::accumulate(probabilities + 11 - count, probabilities + 11, 0.0f) / static_cast<double>(count);
}

}  // namespace

int32_t AudioVqeVoiceMusicDecision(const int8_t* flags, const int8_t* high, const int8_t* low,
                                   const float* probabilities, int32_t mode)
{
    const int periods = std::accumulate(flags, flags + 9, 0);
    const auto set = [flags](int i) { return flags[i] != 0 ? 1 : 0; };
    // Bit 0 is the newest flag, so 7 and 15 both mean that the newest three are set.
    const int recent = 8 * set(5) + 4 * set(6) + 2 * set(7) + set(8);
    if (mode != 1) {
        return recent != 0 && (periods >= 5 || recent == 7 || recent == 15) ? 1 : 0;
    }
    const int sure = std::accumulate(high, high + 5, 0);
    if (std::accumulate(low, low + 5, 0) > 2 || sure < 1 || periods < 5) {
        return 0;
    }
    // With five flags set, recent is 0 only if they are the oldest five; only then do the other
    // tests decide.
    return sure > 2 || mean_of_newest(probabilities, 9) >= 0.49 || mean_of_newest(probabilities, 11) >= 0.5 ||
                   recent != 0
               ? 1
               : 0;
}

uint8_t vote_for_music(MusicVotes& votes, float probability, int32_t mode)
{
    const float music_from = mode == 1 ? 0.85f : 0.7f;
    const float speech_below = mode == 1 ? 0.75f : 0.5f;
    // Between the thresholds the last flag is kept, so 0.6 changes nothing in a mode other than 1.
    const int8_t flag = probability >= music_from ? 1 : probability < speech_below ? 0 : votes.flags[8];
    push(votes.flags, flag);
    push(votes.high, static_cast<int8_t>(probability >= 0.9f));
    push(votes.low, static_cast<int8_t>(probability <= 0.15f));
    push(votes.probabilities, probability);

    const int32_t decision = AudioVqeVoiceMusicDecision(votes.flags, votes.high, votes.low, votes.probabilities, mode);
    int32_t music = decision;
    votes.music += decision;
    // Five positive decisions in a row are needed first, as a negative one before that clears the
    // count. Then six negative ones are bridged, not necessarily in a row, and the call after the
    // sixth restarts both counters.
    if (votes.music >= 5 && votes.held <= 5 && decision == 0) {
        music = 1;  // a short pause in the music
        ++votes.held;
    } else if (votes.held > 5) {
        votes.held = 0;
        votes.music = 0;
    } else if (votes.music <= 4 && decision == 0) {
        votes.music = 0;
    }
    // After noise reduction the vote only serves the noise reducers.
    votes.last = static_cast<uint8_t>(mode == 1 ? 0 : music);
    return votes.last;
}

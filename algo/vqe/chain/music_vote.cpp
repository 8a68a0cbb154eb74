/*
 * Turns a series of music probabilities into a steady yes or no. vote_for_music makes a flag of
 * each probability and pushes it, with two stricter flags, into short histories;
 * AudioVqeVoiceMusicDecision then judges these by the mode. Outside kMusicAfterNr the plain flags
 * decide alone. The counters in MusicVotes finally carry music over short pauses. The pushes must
 * precede the decision, which has to see the newest vote.
 */
#include "algo/vqe/chain/music_vote.h"

#include <algorithm>
#include <numeric>

#include "algo/nr_float/music/music_detection.h"

namespace {

// A vote is for music from one probability on, for speech below another; between them
// it repeats the last. After noise reduction, the detector is believed less.
constexpr float kMusicFrom = 0.7f;
constexpr float kSpeechBelow = 0.5f;
constexpr float kMusicFromAfterNr = 0.85f;
constexpr float kSpeechBelowAfterNr = 0.75f;
constexpr float kSurelyMusic = 0.9f;
constexpr float kSurelySpeech = 0.15f;
constexpr double kMusicMeanOfNine = 0.49;
constexpr double kMusicMeanOfEleven = 0.5;

// In votes.
constexpr int kMajority = 5;  // of nine
constexpr int kSettledMusic = 5;
constexpr int kLongestPause = 5;

template <typename T, size_t N>
void push(T (&history)[N], T newest)
{
    // Shifts towards the front, which std::copy allows for overlapping ranges; the oldest entry
    // drops out.
    std::copy(history + 1, history + N, history);
    history[N - 1] = newest;
}

double mean_of_newest(const float* probabilities, int count)
{
    // The newest stands last of eleven, so a count of 9 takes the entries 2 to 10.
    return std::accumulate(probabilities + 11 - count, probabilities + 11, 0.0f) / static_cast<double>(count);
}

}  // namespace

bool mostly_music(const int8_t* flags)
{
    const auto set = [](int8_t flag) { return flag != 0; };
    // One of the last four votes must be for music, whatever the sum: 1 1 1 1 1 0 0 0 0 has its
    // five votes and still fails.
    return std::any_of(flags + 5, flags + 9, set) &&
           (std::accumulate(flags, flags + 9, 0) >= kMajority || std::all_of(flags + 6, flags + 9, set));
}

int32_t AudioVqeVoiceMusicDecision(const int8_t* flags, const int8_t* high, const int8_t* low,
                                   const float* probabilities, int32_t mode)
{
    if (mode != kMusicAfterNr) {
        return mostly_music(flags) ? 1 : 0;
    }
    const int sure = std::accumulate(high, high + 5, 0);
    // Each of these is a veto: three surely-speech votes of five, no surely-music vote, or fewer
    // than five flags of nine.
    if (std::accumulate(low, low + 5, 0) > 2 || sure < 1 || std::accumulate(flags, flags + 9, 0) < kMajority) {
        return 0;
    }
    const bool lately = std::any_of(flags + 5, flags + 9, [](int8_t flag) { return flag != 0; });
    return lately || sure > 2 || mean_of_newest(probabilities, 9) >= kMusicMeanOfNine ||
                   mean_of_newest(probabilities, 11) >= kMusicMeanOfEleven
               ? 1
               : 0;
}

uint8_t vote_for_music(MusicVotes& votes, float probability, int32_t mode)
{
    const float music_from = mode == kMusicAfterNr ? kMusicFromAfterNr : kMusicFrom;
    const float speech_below = mode == kMusicAfterNr ? kSpeechBelowAfterNr : kSpeechBelow;
    // Read before the push, flags[8] is still the previous vote.
    const int8_t flag = probability >= music_from ? 1 : probability < speech_below ? 0 : votes.flags[8];
    push(votes.flags, flag);
    push(votes.high, static_cast<int8_t>(probability >= kSurelyMusic));
    push(votes.low, static_cast<int8_t>(probability <= kSurelySpeech));
    push(votes.probabilities, probability);

    const int32_t decision = AudioVqeVoiceMusicDecision(votes.flags, votes.high, votes.low, votes.probabilities, mode);
    int32_t music = decision;
    votes.music += decision;
    // Six decisions are held, while `held` goes from 0 to 6; the next call clears both counters.
    // Music that returns doesn't clear `held`, so several pauses share the six.
    if (votes.music >= kSettledMusic && votes.held <= kLongestPause && decision == 0) {
        music = 1;  // a short pause in the music
        ++votes.held;
    } else if (votes.held > kLongestPause) {
        votes.held = 0;
        votes.music = 0;
    } else if (votes.music < kSettledMusic && decision == 0) {
        votes.music = 0;
    }
    // After noise reduction the vote only serves the noise reducers.
    votes.last = static_cast<uint8_t>(mode == kMusicAfterNr ? 0 : music);
    return votes.last;
}

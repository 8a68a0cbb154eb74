// The uplink's test for music in the room: a loud, broad sound whose level keeps
// changing and that has no pitch like a voice's. The detectors take it for speech;
// this verdict lets the noise estimate rise to it all the same.
#include <algorithm>

#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Cepstral peaks, Q15: the raw one ("strength") and the smoothed one.
constexpr int kFaintStrengthQ15 = 9830;    // 0.3
constexpr int kFaintSmoothPeakQ15 = 4915;  // 0.15
constexpr int kVoicedStrengthQ15 = 11469;  // 0.35

constexpr int kLevelFrames = 60;
constexpr int kStandInShift = 4;             // the oldest 16 of them stand in for a voice
constexpr int32_t kLevelChangeQ16 = 603610;  // 8 dB in 0.6 s
constexpr int32_t kLeastLevelQ16 = 2263538;  // about -72 dBFS
constexpr int kMostLevelChange = 60;
constexpr int kLevelChangeCost[3] = {1, 15, 20};  // by how many of the two peaks say "voiced"

constexpr int kPitchFrames = 40;
constexpr int kRecentPitchFrames = 10;
// At most so many pitched frames among those raise the score, or lower it without ending the belief.
struct PitchedFrames {
    int of40;
    int of10;
};
constexpr PitchedFrames kHardlyPitched = {4, 2};
constexpr PitchedFrames kSeldomPitched = {6, 3};
constexpr int kMostScore = 100;

// Music has more than all of these.
constexpr int kMusicScore = 10;
constexpr int kMusicLevelChange = 30;
constexpr int32_t kLowPresenceQ15 = 1032192;  // 0.7 in the bands 3...47
constexpr int32_t kMidPresenceQ15 = 550503;   // and 48...71
constexpr int kFirstPresenceBand = 3;

void follow_level_changes(AudioAnrState& state)
{
    AnrMusicState& music = state.music;
    const AnrPitch& pitch = state.pitch;
    int32_t* const history = music.levelHistoryQ16;
    int32_t& newest = *std::shift_left(history, history + kLevelFrames, 1);
    // A voice must not count as a change: the level of half a second ago stands in for it.
    newest = state.level.currentQ16;
    if (pitch.strengthQ15 >= kFaintStrengthQ15) {
        newest = 0;
        for (int i = 0; i < 1 << kStandInShift; ++i) {
            newest += history[i] >> kStandInShift;
        }
    }
    if (state.frames <= kLevelFrames) {
        return;
    }
    const bool changed = abs32(sub32(newest, history[0])) > kLevelChangeQ16 && state.level.currentQ16 > kLeastLevelQ16;
    const int voicing = (pitch.strengthQ15 > kVoicedStrengthQ15) + (pitch.smoothPeakQ15 > kVoicedPeakQ15);
    music.levelChange = static_cast<int8_t>(
        std::clamp(music.levelChange + (changed ? 1 : -kLevelChangeCost[voicing]), 0, kMostLevelChange));
}

void count_pitched_frames(AnrMusicState& music, bool pitched)
{
    int8_t* const end = music.pitchedHistory + kPitchFrames;
    *std::shift_left(music.pitchedHistory, end, 1) = pitched ? 1 : 0;
    music.pitchedOf40 = static_cast<int8_t>(std::count(music.pitchedHistory, end, 1));
    music.pitchedOf10 = static_cast<int8_t>(std::count(end - kRecentPitchFrames, end, 1));
}

// Returns false for a frame that ends all belief in music.
bool move_score(AudioAnrState& state)
{
    AnrMusicState& music = state.music;
    const bool weak = state.pitch.strengthQ15 < kFaintStrengthQ15;
    const bool flat = state.pitch.smoothPeakQ15 < kFaintSmoothPeakQ15;
    const auto at_most = [&](PitchedFrames most) {
        return state.frames > kPitchFrames && music.pitchedOf40 <= most.of40 && music.pitchedOf10 <= most.of10;
    };
    if (weak && flat && at_most(kHardlyPitched)) {
        music.score = static_cast<int8_t>(std::min(music.score + 1, kMostScore));
    } else if (weak || (flat && at_most(kSeldomPitched))) {
        music.score = static_cast<int8_t>(std::max(music.score - 1, INT8_MIN));
    } else {
        music.score = 0;
        return false;
    }
    return true;
}

bool fills_the_bands(const int16_t* presence_q15)
{
    const auto sum = [presence_q15](int first, int end) {
        return Zelvo_ANR_vecSum32Int16(presence_q15 + first, end - first);
    };
    return sum(kFirstPresenceBand, kAnrFirstPairBand) > kLowPresenceQ15 &&
           sum(kAnrFirstPairBand, kAnrFirstQuadBand) > kMidPresenceQ15;
}

}  // namespace

void anr_listen_for_music(AudioAnrState& state)
{
    AnrMusicState& music = state.music;
    follow_level_changes(state);
    count_pitched_frames(music, state.pitch.strengthQ15 > kFaintStrengthQ15);
    const bool heard = move_score(state) && music.score > kMusicScore && music.levelChange > kMusicLevelChange &&
                       fills_the_bands(state.vad.presenceQ15);
    music.music = heard ? 1 : 0;
}

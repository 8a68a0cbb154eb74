// Which microphones are blocked or dead. Both judgements compare pairs of positions, and count
// the frames in which one is far quieter than the other.
#include <algorithm>

#include "algo/chain_fixed/mic/mic_state.h"
#include "algo/common/counters.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_mc;

namespace {

constexpr int kMouth = 0;  // positions
constexpr int kTop = 1;
constexpr int kBesideMouth = 3;

// ---- Blocked ----
constexpr int kReleaseFrames = 50;
constexpr int32_t kLeastQuietDbQ15 = db_q15(-80);  // how far the adaptive thresholds move
constexpr int32_t kMostQuietDbQ15 = db_q15(-50);
constexpr int32_t kLeastDifferenceDbQ15 = db_q15(6);
constexpr int32_t kMostDifferenceDbQ15 = db_q15(20);
constexpr int32_t kDeafToEchoDbQ15 = db_q15(-80);
constexpr int32_t kDeafToEchoDifferenceDbQ15 = db_q15(20);
constexpr int32_t kRubExcusesBlockedFrom = 4;

// ---- Dead ----
constexpr int32_t kVoicedQ15 = q15(0.5);
constexpr int32_t kVoicedWithFarEndQ15 = q15(0.3);
constexpr int kMostDisabledCount = 100;
// One healthy frame outweighs five suspect ones, so only a nearly unbroken run of suspect frames
// can reach the hold count.
constexpr int kHealthyFrameCounts = -5;
constexpr int kAliveAtCount = 4;
constexpr int32_t kRubExcusesDisabledFrom = 6;
constexpr int32_t kAsLoudWithinDbQ15 = db_q15(3);
constexpr int32_t kRumbleExcusesAbove = 2000000;

constexpr uint8_t kAnyBlockedJudgement = 0x0F;
constexpr uint8_t kAnyDisabledJudgement = 0xF0;

using Suspects = std::array<bool, kPositions>;

// Calls visit(a, b) for every two positions that have a microphone, a < b.
template <typename Visit>
void for_each_pair(const AudioMcState& state, Visit visit)
{
    // With microphones at 0, 1 and 3 the pairs are (0, 1), (0, 3) and (1, 3). A lone microphone
    // has no pair and so can't become a suspect through a comparison.
    for (int a = 0; a < kPositions; ++a) {
        for (int b = a + 1; b < kPositions; ++b) {
            if (is_mic(state.micAt[a]) && is_mic(state.micAt[b])) {
                visit(a, b);
            }
        }
    }
}

// ---- Blocked: a cover takes the high frequencies first ----

struct BlockedThresholds {
    int32_t quietDbQ15;
    int32_t alikeDbQ15;
    int32_t mouthDbQ15;
    int32_t topDbQ15;

    int32_t difference_db_q15(int quieter, int louder) const
    {
        const auto near_mouth = [](int position) { return position == kMouth || position == kBesideMouth; };
        // Two positions on the same side use the alike threshold; otherwise the side of the
        // quieter one decides. Quieter 3 against 0 takes alikeDbQ15, quieter 0 against 1 takes
        // mouthDbQ15, and quieter 1 against 0 takes topDbQ15.
        return near_mouth(quieter) == near_mouth(louder) ? alikeDbQ15 : near_mouth(quieter) ? mouthDbQ15 : topDbQ15;
    }
};

// Turns the parameters from whole dB into Q15. The limits apply only to adaptive thresholds; given
// ones are used as they are.
BlockedThresholds blocked_thresholds(const AudioMcParams& p)
{
    const BlockedThresholds given = {p.blockedQuietDb * kOneDbQ15, p.blockedAlikeDb * kOneDbQ15,
                                     p.blockedMouthDb * kOneDbQ15, p.blockedTopDb * kOneDbQ15};
    if (p.adaptiveThresholds == 0) {
        return given;
    }
    // The distance from the quiet threshold to the floor, weighted by a slope in Q7, moves the
    // thresholds. With a distance of 10 dB and a slope of 64, 64 * 10 / 128 adds 5 dB before the
    // limits apply.
    const int32_t distance_db_q15 = kFloorDbQ15 - given.quietDbQ15;
    const auto moved = [&](int32_t difference_db_q15) {
        return std::clamp(difference_db_q15 + (p.differenceSlopeQ7 * distance_db_q15 >> 7), kLeastDifferenceDbQ15,
                          kMostDifferenceDbQ15);
    };
    return {std::clamp(given.quietDbQ15 + (p.quietSlopeQ7 * distance_db_q15 >> 7), kLeastQuietDbQ15, kMostQuietDbQ15),
            moved(given.alikeDbQ15), moved(given.mouthDbQ15), moved(given.topDbQ15)};
}

// From 2 to 4 kHz.
int32_t mid_level_db_q15(const AudioMcState& state, int position)
{
    // The position must have a microphone, as micAt is used as an index without a test. Callers
    // make sure of it, either through for_each_pair or with is_mic.
    const Bands& bands = (state.farEndActive != 0 ? state.echoDbQ15 : state.nearDbQ15)[state.micAt[position]];
    return (bands[2] + bands[3]) >> 1;
}

bool judged_for_blocking(const AudioMcState& state, int position)
{
    return (state.params.enableBits & mc_judge_blocked(position)) != 0;
}

Suspects blocked_suspects(const AudioMcState& state, bool handset)
{
    const BlockedThresholds thresholds = blocked_thresholds(state.params);
    // Rubbing excuses the pair of mouth and top only while the top is not yet blocked. The pair is
    // then skipped in both directions, so the mouth can't be suspected from it either.
    const bool top_is_rubbed = handset && state.rubCount >= kRubExcusesBlockedFrom && state.blocked[kTop] == 0;
    Suspects suspects{};
    for_each_pair(state, [&](int a, int b) {
        // One judged position is enough to compare the pair. The other may become a suspect too,
        // but judge_blocked gives no verdict on it.
        const bool judged = judged_for_blocking(state, a) || judged_for_blocking(state, b);
        if (!judged || (top_is_rubbed && a == kMouth && b == kTop)) {
            return;
        }
        const auto [quieter, louder] =
            mid_level_db_q15(state, a) < mid_level_db_q15(state, b) ? std::pair{a, b} : std::pair{b, a};
        const int32_t quieter_db_q15 = mid_level_db_q15(state, quieter);
        // One pair is enough for a suspicion, and later pairs can't take it back. With thresholds
        // of -60 and 12 dB, -70 against -55 dB is suspect, while -70 against -60 dB is not.
        suspects[quieter] |=
            quieter_db_q15 < thresholds.quietDbQ15 &&
            mid_level_db_q15(state, louder) - quieter_db_q15 > thresholds.difference_db_q15(quieter, louder);
    });
    return suspects;
}

void count_blocked(AudioMcState& state, int position, bool suspect)
{
    int16_t& release = state.releaseFrames[position];
    // A healthy frame leaves this count alone and only feeds the release count. When suspect and
    // healthy frames alternate, this one climbs while the other gains and loses one in turn.
    state.suspectFrames[position] = add16(state.suspectFrames[position], suspect ? 1 : 0);
    count_by(release, suspect ? -1 : 1);
}

// The top microphone lies beside the earpiece, and should hear it.
void count_top_against_echo(AudioMcState& state)
{
    // A top microphone that is already blocked is not examined, so echo can bring the verdict but
    // never lift it. Lifting it takes voiced frames without far end.
    if (state.blocked[kTop] != 0 || !is_mic(state.micAt[kMouth]) || !is_mic(state.micAt[kTop])) {
        return;
    }
    const int32_t top_db_q15 = mid_level_db_q15(state, kTop);
    const bool deaf =
        top_db_q15 < kDeafToEchoDbQ15 && mid_level_db_q15(state, kMouth) - top_db_q15 > kDeafToEchoDifferenceDbQ15;
    count_blocked(state, kTop, deaf);
    if (!deaf) {
        // Unlike in the comparison of near speech, a healthy frame also takes back a suspect one
        // here.
        count_down(state.suspectFrames[kTop]);
    }
}

void judge_blocked(AudioMcState& state, int16_t device_mode)
{
    const bool handset = device_mode == kVoiceHandset;
    // Near speech is compared only in periodic frames without far end, and echo only in a handset.
    // In other frames the counts rest.
    if (state.farEndActive == 0 && state.periodic == 1) {
        const Suspects suspects = blocked_suspects(state, handset);
        for (int position = 0; position < kPositions; ++position) {
            count_blocked(state, position, suspects[position]);
        }
    } else if (state.farEndActive != 0 && handset) {
        count_top_against_echo(state);
    }
    // The count that gets there first decides, and both start again.
    for (int position = 0; position < kPositions; ++position) {
        const bool blocked = state.suspectFrames[position] > state.params.blockedHoldFrames;
        // Should both counts be over their limits, blocked wins. Without a verdict both go on
        // counting over later frames.
        if (judged_for_blocking(state, position) && (blocked || state.releaseFrames[position] > kReleaseFrames)) {
            state.blocked[position] = blocked ? 1 : 0;
            state.suspectFrames[position] = state.releaseFrames[position] = 0;
        }
    }
}

// ---- Dead: not even the low frequencies arrive ----

// Rubbing and breath make one of the first two loud in the lowest band alone.
bool excused(const AudioMcState& state, int quieter, int16_t device_mode)
{
    const bool rubbed = state.rubCount >= kRubExcusesDisabledFrom;
    if (device_mode == kVoiceHandset && quieter == kTop) {
        // Excused if the top hears the upper mid band nearly as well as the mouth does: with -50
        // dB at the mouth and -52 dB at the top, -50 is below -49.
        return rubbed || state.upperMidDbQ15[kMouth] < state.upperMidDbQ15[kTop] + kAsLoudWithinDbQ15;
    }
    return device_mode == kVoiceHandsFree && quieter == kMouth && (rubbed || state.rumble[1] > kRumbleExcusesAbove);
}

Suspects disabled_suspects(const AudioMcState& state, int16_t device_mode)
{
    const AudioMcParams& p = state.params;
    const int32_t* const low_db_q15 = state.lowDbQ15;
    Suspects suspects{};
    for_each_pair(state, [&](int a, int b) {
        const auto [quieter, louder] = low_db_q15[a] < low_db_q15[b] ? std::pair{a, b} : std::pair{b, a};
        // The louder one has to be loud enough to prove that there was something to hear; two
        // quiet microphones say nothing about each other.
        suspects[quieter] |= low_db_q15[quieter] < p.disabledQuietDb * kOneDbQ15 &&
                             low_db_q15[louder] > p.disabledLoudDb * kOneDbQ15 &&
                             low_db_q15[louder] - low_db_q15[quieter] > p.disabledDifferenceDb * kOneDbQ15 &&
                             !(a == kMouth && b == kTop && excused(state, quieter, device_mode));
    });
    return suspects;
}

void judge_disabled(AudioMcState& state, int16_t device_mode)
{
    const bool with_far_end = state.options.judgeDisabledWithFarEnd;
    // With the option set, far-end frames are judged too and 0.3 is enough in every frame, not
    // only in those. Frames that are turned away leave counts and flags unchanged.
    if ((state.farEndActive != 0 && !with_far_end) ||
        state.topPeriodicityQ15 < (with_far_end ? kVoicedWithFarEndQ15 : kVoicedQ15)) {
        return;
    }
    const bool all_quiet = std::ranges::max(state.lowDbQ15) <= state.params.disabledLoudDb * kOneDbQ15;
    const Suspects suspects = disabled_suspects(state, device_mode);
    for (int position = 0; position < kPositions; ++position) {
        const bool judged = (state.params.enableBits & mc_judge_disabled(position)) != 0;
        // When nobody hears anything, the count drifts down by 1 instead of 5, as silence is weak
        // proof of health. From 100, twenty healthy frames bring it down to 4 or less, silent ones
        // take 96.
        const int step = all_quiet ? -1 : judged && suspects[position] ? 1 : kHealthyFrameCounts;
        int16_t& count = state.disabledCount[position];
        count_by(count, step, kMostDisabledCount);
        // Between the two limits the flag keeps its value, so a count that hovers around the hold
        // limit doesn't make it flicker.
        if (judged && count > state.params.disabledHoldFrames) {
            state.disabled[position] = 1;
        } else if (judged && count <= kAliveAtCount && state.disabled[position] == 1) {
            state.disabled[position] = 0;
            count = 0;
        }
    }
}

}  // namespace

// Works on what AudioMcFeature left in the state. The low four enable bits admit the first
// judgement and the high four the second; neither reads the other's flags. A judgement that is
// switched off leaves its flags and counts as they were.
extern "C" void AudioMcProcess(AudioMcState* state, int32_t, const AudioCommonState* common)
{
    if ((state->params.enableBits & kAnyBlockedJudgement) != 0) {
        judge_blocked(*state, common->deviceMode);
    }
    if ((state->params.enableBits & kAnyDisabledJudgement) != 0) {
        judge_disabled(*state, common->deviceMode);
    }
}

// Which microphones are blocked or dead, judged on what mic_features.cpp measures.
#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "algo/common/checks.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/rules.h"
#include "algo/vqe/mic/mic_state.h"

namespace {

using State = AudioVqeMcState;

// Wind or a bang in the lowest band.
constexpr int32_t kWindOnSecondDb = q15_db(-30);
// The first microphone must be louder than the second for its own level alone to count as wind.
constexpr int32_t kWindOnFirstDb = q15_db(-18);

// Blocked microphones: how far the adaptive thresholds move, and when one is free again.
constexpr int32_t kLeastDeltaDb = q15_db(6);
// These limits apply to the adaptive thresholds only; fixed ones are used as set.
constexpr int32_t kMostDeltaDb = q15_db(20);
constexpr int32_t kLeastQuietDb = q15_db(-80);
constexpr int32_t kMostQuietDb = q15_db(-50);
// At 16 ms a frame the 51st net clean frame, after about 0.8 s, lifts a verdict.
constexpr int kReleaseFrames = 50;

// Dead microphones: a count that rises by 1 on a suspect frame.
constexpr int kMostDisabledCount = 100;
// One healthy frame undoes five suspect ones, so a few scattered bad frames don't add up to a
// verdict.
constexpr int kHealthyFrameCounts = -5;
constexpr int kReleasedAt = 4;
constexpr int32_t kVoicedQ15 = 16384;           // 0.5
constexpr int32_t kVoicedWithFarEndQ15 = 9830;  // 0.3

// AudioVqeMcInit writes these words. A changed one means that something wrote over the state, and
// AudioVqeMcApply then stops before it uses more of it.
bool guards_intact(const State& state)
{
    for (const uint32_t* const pair : {state.guard1, state.guard2, state.guard3}) {
        if (pair[0] != kGuardWord || pair[1] != kGuardWord) {
            return false;
        }
    }
    return true;
}

// Slots 0 and 1 are always watched, slot 2 with three microphones, slot 3 with
// four. A map that names no microphone leaves its slot empty.
void refresh_slots(State& state)
{
    const bool filled[kMcSlots] = {true, true, state.micCount == 3, state.micCount == 4};
    for (int slot = 0; slot < kMcSlots; ++slot) {
        // With a map of 0x210, slot 1 reads 0x210 >> 4 & 0xF = 1. A number at or above micCount
        // leaves the slot empty, so later code can use a filled slot as an index.
        const uint32_t mic = state.micMap >> (4 * slot) & 0xF;
        state.slots[slot] = filled[slot] && mic < state.micCount ? static_cast<int8_t>(mic) : kMcEmpty;
    }
}

// A quiet slot 0 is no fault where the lowest band shows wind or a near bang.
bool excused_by_low_band(const State& state)
{
    const int32_t* const low = state.lowBandLevels;
    // With a margin of 10 dB, levels of -35 and -20 dB excuse: -20 is above -30, and the gap of 15
    // is more than the margin. The low levels are measured only while the margin isn't 0, so it is
    // tested first.
    return state.lowBandMargin != 0 && low[1] > kWindOnSecondDb &&
           (low[0] > kWindOnFirstDb || low[1] - low[0] > state.lowBandMargin);
}

// How much quieter than another one a microphone must be to count as blocked.
// Slots 0 and 3 are alike, and so are 1 and 2.
struct BlockedThresholds {
    int32_t quiet;  // the most that a blocked microphone hears
    int32_t alike;  // between slots that are alike; otherwise by the quieter one:
    int32_t slot_0_or_3;
    int32_t slot_1_or_2;
};

BlockedThresholds blocked_thresholds(const State& state)
{
    const AudioVqeMcParams& params = state.params;
    const int32_t quiet = q15_db(params.blockedQuietDb);
    const uint8_t* const deltas = params.blockedDeltaDb;
    if (params.adaptive == 0) {
        return {quiet, q15_db(deltas[0]), q15_db(deltas[1]), q15_db(deltas[2])};
    }
    const int32_t rise = state.floorLevels[2] - quiet;
    // Slopes are in 1/128, so a slope of 64 and a rise of 10 dB shift by 5 dB, and a delta of 12
    // becomes 17. The product comes before the shift and fits int32: 128 times a rise of 100 dB is
    // 419,430,400.
    const int32_t shift = params.slopeB * rise >> 7;
    const auto moved = [shift](uint8_t delta) {
        // The limits hold even when the shift is 0, so with adaptive set a delta of 3 dB acts as 6
        // dB.
        return std::clamp(shift + q15_db(delta), kLeastDeltaDb, kMostDeltaDb);
    };
    return {std::clamp(quiet + (params.slopeA * rise >> 7), kLeastQuietDb, kMostQuietDb), moved(deltas[0]),
            moved(deltas[1]), moved(deltas[2])};
}

// The slot must hold a microphone, because its entry is used as an index without a check.
int32_t mid_level(const State& state, int slot)
{
    const int32_t* const levels = state.levels[state.slots[slot]];
    return (levels[2] + levels[3]) / 2;
}

// Counts the frames on which a slot is much quieter than another. Returns false
// when slots 0 and 1 are both too quiet to tell.
bool count_blocked(State& state, const BlockedThresholds& thresholds)
{
    // Within a pair the order matters: the test for slot 0 against slot 1 below relies on 0 being
    // x and 1 being y.
    constexpr struct {
        int x, y;
        bool alike;
    } kPairs[] = {{0, 2, false}, {0, 1, false}, {2, 3, false}, {1, 3, false}, {2, 1, true}, {0, 3, true}};
    bool suspect[kMcSlots] = {};
    bool first_against_second = false;
    bool second_seen = false;
    for (const auto& pair : kPairs) {
        // One watched slot is enough to compare a pair. The unwatched one can gather suspect
        // frames too, but judge_blocked gives it no verdict.
        if (state.slots[pair.x] == kMcEmpty || state.slots[pair.y] == kMcEmpty ||
            (state.blockedOn[pair.x] | state.blockedOn[pair.y]) == 0) {
            continue;
        }
        second_seen |= pair.x == 1 || pair.y == 1;
        const int32_t levels[2] = {mid_level(state, pair.x), mid_level(state, pair.y)};
        if (levels[0] == levels[1]) {
            continue;
        }
        const int quiet = levels[0] < levels[1] ? pair.x : pair.y;
        // The threshold depends on which slot is quieter, as the normal gap between unlike slots
        // isn't the same both ways.
        const int32_t threshold = pair.alike                 ? thresholds.alike
                                  : quiet == 0 || quiet == 3 ? thresholds.slot_0_or_3
                                                             : thresholds.slot_1_or_2;
        // With a quiet level of -60 dB and a threshold of 12 dB, -70 against -50 is suspect. -58
        // against -30 isn't, because the quieter one still hears enough.
        if (std::min(levels[0], levels[1]) < thresholds.quiet && std::abs(levels[0] - levels[1]) > threshold) {
            if (quiet == 0 && pair.y == 1) {
                // Kept apart from the other pairs because low band noise may excuse this one. Slot
                // 0 far below slot 2 or 3 is suspect without that excuse.
                first_against_second = true;
            } else {
                suspect[quiet] = true;
            }
        }
    }
    // second_seen proves that slot 1 is filled, so reading its level is valid; slot 0 needs its
    // own test. The return comes before the counters change, so such a frame speaks neither for
    // nor against a slot.
    if (second_seen && state.slots[0] != kMcEmpty && mid_level(state, 0) < thresholds.quiet &&
        mid_level(state, 1) < thresholds.quiet) {
        return false;
    }
    if (first_against_second && excused_by_low_band(state)) {
        // Another pair may still have marked slot 0. The loop below then adds the 1 back, and the
        // count ends as it was.
        state.suspectFrames[0] = static_cast<int16_t>(std::max(state.suspectFrames[0] - 1, 0));
    } else {
        suspect[0] |= first_against_second;
    }
    for (int slot = 0; slot < kMcSlots; ++slot) {
        int16_t& suspected = state.suspectFrames[slot];
        int16_t& released = state.releaseFrames[slot];
        // A clean frame leaves the suspect count as it is, so suspect frames needn't follow each
        // other. The count goes back to 0 with a verdict or after enough clean frames.
        suspected = fix::add16(suspected, suspect[slot] ? 1 : 0);
        released = suspect[slot] ? static_cast<int16_t>(std::max(released - 1, 0)) : fix::add16(released, 1);
    }
    return true;
}

void judge_blocked(State& state)
{
    // Frames are counted only with a quiet far end and a periodic voice. On other frames the call
    // is skipped and the old counts are judged again. If the call itself can't tell, the verdicts
    // wait as well.
    if (state.farActive == 0 && state.periodic == 1 && !count_blocked(state, blocked_thresholds(state))) {
        return;
    }
    for (int slot = 0; slot < kMcSlots; ++slot) {
        const bool raise = state.suspectFrames[slot] > state.params.blockedHold;
        // Too many suspect frames win over a release when both limits are passed. With a hold of
        // 20, the 21st suspect frame raises the verdict.
        if (state.blockedOn[slot] != 0 && (raise || state.releaseFrames[slot] > kReleaseFrames)) {
            state.blocked[slot] = raise ? 1 : 0;
            // Both counts restart after a verdict, so the next change needs a full run of new
            // evidence.
            state.suspectFrames[slot] = 0;
            state.releaseFrames[slot] = 0;
        }
    }
}

void count_disabled(State& state)
{
    const int32_t loud = q15_db(state.params.disabledLoudDb);
    const int32_t quiet = q15_db(state.params.disabledQuietDb);
    const int32_t* const levels = state.slotLevels;
    // Keeps each count between 0 and 100, so a long fault can't delay the release without end:
    // from 100, steps of 5 reach 0 in 20 frames.
    const auto change = [&state](int slot, int by) {
        state.disabledFrames[slot] =
            static_cast<int16_t>(std::clamp(state.disabledFrames[slot] + by, 0, kMostDisabledCount));
    };
    if (*std::max_element(levels, levels + kMcSlots) <= loud) {
        for (int slot = 0; slot < kMcSlots; ++slot) {
            change(slot, -1);
        }
        return;
    }
    bool suspect[kMcSlots] = {};
    for (int x = 0; x < kMcSlots; ++x) {
        for (int y = x + 1; y < kMcSlots; ++y) {
            if (state.slots[x] == kMcEmpty || state.slots[y] == kMcEmpty) {
                continue;
            }
            // On a tie this names y, which has no effect: a difference of 0 is never above the
            // delta.
            const int quieter = levels[x] < levels[y] ? x : y;
            // With loud at -40, quiet at -60 and a delta of 15 dB, levels of -70 and -35 make the
            // first one suspect. -50 and -30 don't, as -50 isn't below the quiet level.
            if (std::min(levels[x], levels[y]) < quiet && std::max(levels[x], levels[y]) > loud &&
                std::abs(levels[x] - levels[y]) > q15_db(state.params.disabledDeltaDb)) {
                if (quieter == 0 && y == 1 && excused_by_low_band(state)) {
                    // This comes on top of the step at the end. If no other pair marks slot 0, an
                    // excused frame takes 6 from its count, for example from 30 to 24.
                    change(0, -1);
                } else {
                    suspect[quieter] = true;
                }
            }
        }
    }
    for (int slot = 0; slot < kMcSlots; ++slot) {
        // The marks are gathered over all pairs first, so a slot that is suspect in two pairs
        // still rises by only 1 a frame.
        change(slot, suspect[slot] && state.disabledOn[slot] != 0 ? 1 : kHealthyFrameCounts);
    }
}

void judge_disabled(State& state)
{
    // Without the option, far end activity freezes the counts and verdicts instead of lowering
    // them.
    if (state.farActive != 0 && state.judgeWithFarEnd == 0) {
        return;
    }
    // The option lowers the limit on frames with a quiet far end too, not just while it talks.
    const int32_t least_periodicity = state.judgeWithFarEnd != 0 ? kVoicedWithFarEndQ15 : kVoicedQ15;
    // Uses the highest periodicity of this frame, not the smoothed one that the blocked judgement
    // depends on. force skips this voice test but not the far end test above.
    if (state.force == 0 && state.periodicity < least_periodicity) {
        return;
    }
    count_disabled(state);
    for (int slot = 0; slot < kMcSlots; ++slot) {
        if (state.disabledOn[slot] == 0) {
            continue;
        }
        // Between the two limits the verdict stays as it is, which keeps it from flickering. A
        // count of 30 that falls by 5 a frame passes 25, 20, 15, 10 and 5, and the sixth healthy
        // frame releases the slot.
        if (state.disabledFrames[slot] > state.params.disabledHold) {
            state.disabled[slot] = 1;
        } else if (state.disabledFrames[slot] <= kReleasedAt && state.disabled[slot] == 1) {
            state.disabledFrames[slot] = 0;
            state.disabled[slot] = 0;
        }
    }
}

int32_t check_params(const AudioVqeMcParams& params)
{
    // A switch needs two different microphones.
    const auto one_slot = [](uint8_t selector) {
        const int current = selector >> 1 & 3;
        return current == (selector >> 3 & 3) && current != 0;
    };
    return first_failure({{params.spare > 50, kVqeMcBadSpare},
                          {outside(params.disabledHold, 20, 250), kVqeMcBadHold},
                          {outside(params.disabledDeltaDb, 1, 60), kVqeMcBadDisabledDelta},
                          {outside(params.disabledLoudDb, -60, -20), kVqeMcBadDisabledLoud},
                          {outside(params.disabledQuietDb, -85, -45), kVqeMcBadDisabledQuiet},
                          {outside(params.blockedHold, 20, 250), kVqeMcBadHold},
                          {outside(params.blockedQuietDb, -90, -50), kVqeMcBadBlockedQuiet},
                          {outside(params.blockedDeltaDb[0], 1, 60), kVqeMcBadDeltaAlike},
                          {outside(params.blockedDeltaDb[1], 1, 60), kVqeMcBadDeltaSlot0Or3},
                          {outside(params.blockedDeltaDb[2], 1, 60), kVqeMcBadDeltaSlot1Or2},
                          {one_slot(params.quietSwitch), kVqeMcSwitchToItself},
                          {one_slot(params.echoSwitch), kVqeMcSwitchToItself}});
}

}  // namespace

extern "C" {

int32_t AudioMcGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return kVqeMcNullSize;
    }
    *size = kMcStateBytes;
    return 0;
}

int32_t AudioVqeMcInit(AudioVqeMcState* state, int32_t rate, int32_t mic_count, int32_t ref_count, int32_t fft_size,
                       uint32_t mic_map)
{
    // Clearing comes first, as it would wipe the guards and starting levels set below. It also
    // leaves the parameters and enable counts at 0, so neither judgement runs until
    // AudioVqeMcSetParams turns one on.
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    for (uint32_t* const guard : {state->guard1, state->guard2, state->guard3}) {
        std::fill_n(guard, 2, kGuardWord);
    }
    state->rate = rate;
    state->micCount = static_cast<uint8_t>(mic_count);
    state->refCount = static_cast<uint8_t>(ref_count);
    state->fftSize = fft_size;
    state->micMap = mic_map;
    state->farLevel = q15_db(-60);
    std::fill_n(state->slotLevels, 3, q15_db(-60));
    // Fills the whole table through its first row, which relies on the rows lying next to each
    // other.
    std::fill_n(state->slowLevels[0], kMcMostMics * kMcBands, kMcFloorDb);
    std::fill_n(state->floorLevels, kMcBands, kMcFloorDb);
    return 0;
}

int32_t AudioVqeMcSetParams(AudioVqeMcState* state, const AudioVqeMcParams* params, int32_t)
{
    if (state == nullptr) {
        return kVqeMcNullState;
    }
    if (params == nullptr) {
        return kVqeMcNullParams;
    }
    // Nothing is stored before the checks pass, so a refused set leaves the old parameters
    // working.
    if (const int32_t error = check_params(*params); error != 0) {
        return error;
    }
    state->params = *params;
    state->blockedOnCount = 0;
    state->disabledOnCount = 0;
    for (int slot = 0; slot < kMcSlots; ++slot) {
        // The inner assignment sets the flag, and its value is added to the count. An enable of
        // 0x13 turns on blocked judgement for slots 0 and 1 and disabled judgement for slot 0, so
        // the counts are 2 and 1.
        state->blockedOnCount += state->blockedOn[slot] = params->enable >> slot & 1;
        state->disabledOnCount += state->disabledOn[slot] = params->enable >> (4 + slot) & 1;
    }
    state->judgeWithFarEnd = (params->options & kMcJudgeWithFarEnd) != 0 ? 1 : 0;
    state->force = params->force;
    // The doubled value is kept in 8 bits, so the field should stay at 127 or below. A field of 3
    // gives a margin of 6 dB.
    state->lowBandMargin = q15_db(static_cast<uint8_t>(2 * params->lowBandMargin));
    return 0;
}

int32_t AudioVqeMcGetParams(const AudioVqeMcState* state, AudioVqeMcParams* params)
{
    if (state == nullptr) {
        return kVqeMcNullState;
    }
    if (params == nullptr) {
        return kVqeMcNullParams;
    }
    *params = state->params;
    return 0;
}

int32_t AudioVqeMcApply(AudioVqeMcState* state, const VqeFreqData* mics, const VqeFreqData* refs,
                        const int16_t* const* frames, VqeFrameStats* stats, void* scratch)
{
    // The counter stops at its largest value instead of wrapping, because small values mean the
    // start of a call to the smoothing in follow_near_end. Frames that return early below are
    // counted too.
    state->frameCounter += state->frameCounter == UINT32_MAX ? 0 : 1;
    state->frameLength = kMcFrame;
    if (!guards_intact(*state)) {
        return kVqeMcGuardBroken;
    }
    // One microphone has nothing to be compared with. The call succeeds, but the stats keep what
    // the caller put there.
    if (state->micCount < 2 || state->micCount > kMcMostMics) {
        return 0;
    }
    // The slots must be known before the features, which smooth a level for each filled slot. The
    // judgements then read those features, and the output reads the verdicts.
    refresh_slots(*state);
    AudioVqeVoiceMcFeature(state, mics, refs, frames, 0, state->micCount, 0, scratch);
    AudioVqeVoiceMcProcess(state, 0);
    AudioVqeMcFillOutput(state, stats);
    return 0;
}

void AudioVqeVoiceMcProcess(AudioVqeMcState* state, uint32_t)
{
    // The counts spare the work when no slot is enabled. The two judgements keep separate counters
    // and verdicts, so a slot can be both blocked and disabled.
    if (state->blockedOnCount != 0) {
        judge_blocked(*state);
    }
    if (state->disabledOnCount != 0) {
        judge_disabled(*state);
    }
}

void AudioVqeMcFillOutput(const AudioVqeMcState* state, VqeFrameStats* stats)
{
    stats->micBlocked = 0;
    stats->micDisabled = 0;
    for (int slot = 0; slot < kMcSlots; ++slot) {
        // Bit k stands for slot k, not for microphone k: slots 0 and 2 give 5.
        stats->micBlocked |= static_cast<uint16_t>(state->blocked[slot] << slot);
        stats->micDisabled |= static_cast<uint16_t>(state->disabled[slot] << slot);
    }
    // A frame of 256 samples at 16 kHz lasts 0.016 s.
    stats->mcTime = static_cast<float>(state->frameCounter) * 0.016f;
    stats->mcStatus[0] = state->periodic;
    stats->mcStatus[1] = state->farActive;
    stats->mcLevel[0] = static_cast<float>(state->slotLevels[0]) / 32768.0f;
    stats->mcLevel[1] = static_cast<float>(state->slotLevels[1]) / 32768.0f;
    stats->mcValue[0] = state->disabledFrames[1];
    stats->mcValue[1] = state->disabledFrames[0];
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

// The switch rules: counts of frames that speak for the other microphone.
constexpr int kMostSwitchCount = 50;
// The gap between the two limits holds the choice steady: it turns on at 11 and off at 4, and from
// 5 to 10 it stays as it was.
constexpr int kQuietSwitchAbove = 10;
constexpr int kQuietSwitchBackAt = 4;
constexpr int32_t kRisesMoreByDb = q15_db(1);
constexpr int32_t kAsLoudWithinDb = q15_db(2);
constexpr int32_t kEchoAboveDb = q15_db(-45);
constexpr int kEchoSwitchComingAt = 3;
constexpr int kEchoSwitchAt = 6;
constexpr int kEchoSwitchBackAt = 1;

// The lasting difference between two microphones, in calls.
constexpr float kDeltaAudibleDb = -70.0f;
constexpr float kDeltaTimeConstant = 1024.0f;
constexpr int kMostCalls = 32512;
constexpr int kLearning = 200;
constexpr int kMostDeltaCount = 100;
constexpr int kHold = 20;

}  // namespace

extern "C" {

// current and candidate are microphone numbers, not slots, and are used as indexes without a
// check.
void AudioVqeVoiceMcCheckNoEchoMicSwitch(AudioVqeMcState* state, int32_t current, int32_t candidate,
                                         int16_t threshold_db)
{
    const int32_t* const now = state->levels[current];
    const int32_t* const other = state->levels[candidate];
    int16_t& frames = state->quietSwitchFrames;
    // If both are at or below the floor, the count stays as it is, since such levels say nothing
    // about either microphone.
    if ((now[0] + now[1]) / 2 > kMcFloorDb || (other[0] + other[1]) / 2 > kMcFloorDb) {
        bool up = state->periodicities[candidate] > 0;
        bool down = state->periodicities[current] > 0;
        for (int band = 0; band < 2; ++band) {
            // Comparing rises above each slow level cancels a fixed difference in gain or noise.
            // If the candidate rises by 8 dB and the current one by 4, a threshold of 3 is passed;
            // the candidate must also be the louder one, in both bands.
            const int32_t rise_now = now[band] - state->slowLevels[current][band];
            const int32_t rise_other = other[band] - state->slowLevels[candidate][band];
            up = up && rise_other - rise_now > q15_db(threshold_db) && now[band] < other[band];
            down = down && rise_now - rise_other > kRisesMoreByDb && now[band] > other[band] - kAsLoudWithinDb;
        }
        frames = static_cast<int16_t>(std::clamp(frames + (up ? 1 : down ? -1 : 0), 0, kMostSwitchCount));
    }
    if (frames > kQuietSwitchAbove) {
        state->quietSwitch = 1;
    } else if (frames <= kQuietSwitchBackAt) {
        state->quietSwitch = 0;
    }
}

void AudioVqeVoiceMcCheckEchoSwitch(AudioVqeMcState* state, int32_t current, int32_t candidate, int16_t threshold_db)
{
    int16_t& frames = state->echoSwitchFrames;
    // Raw levels are used because the smoothed ones stand still during far end activity, which is
    // when this rule counts.
    const auto raw = [state](int32_t mic) { return (state->rawLevels[mic][0] + state->rawLevels[mic][1]) / 2; };
    if (state->farActive == 1) {
        if (state->farLevel <= kEchoAboveDb) {
            state->switchActive = 0;
        } else if (raw(current) - raw(candidate) > q15_db(threshold_db)) {
            frames = static_cast<int16_t>(std::min(frames + 1, kMostSwitchCount));
            // Counts from 3 to 5 announce a switch that may come; from 6 on it has happened, so
            // the announcement ends.
            state->switchActive = frames >= kEchoSwitchComingAt && frames < kEchoSwitchAt ? 1 : 0;
        } else {
            frames = static_cast<int16_t>(std::max(frames - 1, 0));
        }
    }
    if (frames >= kEchoSwitchAt) {
        // The pulse lasts for one call: on the next one echoSwitch is already 1, and the same line
        // gives 0.
        state->switchPulse = state->echoSwitch == 0 ? 1 : 0;
        state->echoSwitch = 1;
    } else if (state->echoSwitch == 1) {
        state->switchPulse = 0;
        // From 2 to 5 the switch stays on. From the highest count of 50, 49 calls that lower it
        // are needed to go back.
        if (frames <= kEchoSwitchBackAt) {
            state->echoSwitch = 0;
            state->switchActive = 0;
        }
    }
}

void AudioVqeVoiceMcGetMicDelta(AudioVqeMcState* state, int16_t threshold_db, int32_t, int16_t active, float level_a_db,
                                float level_b_db)
{
    float* const smooth = state->deltaSmooth;
    float* const previous = state->deltaPrevious;
    if (active == 1 && (level_a_db > kDeltaAudibleDb || level_b_db > kDeltaAudibleDb)) {
        for (int i = 0; i < 2; ++i) {
            // Takes in the levels of the previous call, as previous is renewed at the end. The
            // first counted call copies them whole; later ones move by 1/1024, so a step of 10 dB
            // shifts the mean by about 0.01 dB.
            smooth[i] =
                state->deltaCalls == 0 ? previous[i] : smooth[i] + (previous[i] - smooth[i]) / kDeltaTimeConstant;
        }
        state->deltaCalls = static_cast<int16_t>(std::min(state->deltaCalls + 1, kMostCalls));
        // The first 200 counted calls only train the means.
        if (state->deltaCalls > kLearning) {
            if (smooth[1] - smooth[0] >= threshold_db) {
                state->deltaFrames = static_cast<int16_t>(std::min(state->deltaFrames + 1, kMostDeltaCount));
                // The 21st net call over the threshold sets the flag, and further ones refill the
                // hold.
                if (state->deltaFrames > kHold) {
                    state->deltaFlag = 1;
                    state->deltaHold = kHold;
                }
            } else {
                state->deltaFrames = static_cast<int16_t>(std::max(state->deltaFrames - 1, 0));
                // The hold runs down only while the flag is set. After 20 calls under the
                // threshold without a refill the flag drops, and the cleared count means another
                // 21 calls to set it again.
                if (state->deltaFlag == 1 && --state->deltaHold <= 0) {
                    state->deltaFlag = 0;
                    state->deltaFrames = 0;
                }
            }
        }
    }
    // Stored on inactive calls too, so the next active call takes in the latest levels and not
    // those from before the pause.
    previous[0] = level_a_db;
    previous[1] = level_b_db;
}

int16_t AudioVqeVoiceMcAdd(int16_t a, int16_t b)
{
    return fix::add16(a, b);
}
int16_t AudioVqeVoiceMcSub(int16_t a, int16_t b)
{
    return fix::sub16(a, b);
}

int64_t AudioVqeVoiceMcCommonNeonShr64s(int64_t x, int16_t shift)
{
    // In C++ a shift by 64 or more is undefined for a 64-bit value, so the count is held within 63
    // either way.
    return fix::shr64(x, std::clamp<int>(shift, -63, 63));
}

}  // extern "C"

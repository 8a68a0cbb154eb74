// Hands-free: whether the second microphone should take over from the first, because it hears
// the talker far better, or because the first is the noisier one. Evidence is gathered only
// while the far end is silent. When it talks the first microphone comes back, as the echo
// canceller knows that one's echo, unless the reason for the change is a lasting one.
#include <algorithm>
#include <numeric>
#include <utility>

#include "algo/chain_fixed/mic/mic_state.h"
#include "algo/common/counters.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_mc;

namespace {

// These are microphone indices, not positions as in the judgements of blocked and dead
// microphones.
constexpr int kFirst = 0;
constexpr int kSecond = 1;

constexpr int16_t kFarEndHoldFrames = 20;
// Only with farEndPeakDb at exactly this value does farEndActive count as far-end talk as well;
// with other values the peak level decides alone.
constexpr int kReferenceCountsAtDb = -50;

// ---- Levels ----
constexpr int32_t kKeepLevelQ15 = q15(0.9);
constexpr int32_t kVoiceOverNoiseDbQ15 = db_q15(5);
constexpr uint32_t kUnsmoothedFrames = 4;

// ---- Evidence from noise ----
constexpr int32_t kMorePeriodicQ15 = q15(0.1);
constexpr int32_t kPitchlessBelowQ15 = q15(0.12);
constexpr int32_t kNoisyBelowQ15 = q15(0.3);
constexpr int32_t kAudibleSpeechDbQ15 = db_q15(-60);

// ---- Evidence from levels ----
constexpr int kLeadToFirstDb = 1;
constexpr int kLeadToSecondDb = 12;
constexpr int32_t kAsBrightWithinDbQ15 = db_q15(1);
constexpr int32_t kVoicedAboveQ15 = q15(0.35);
constexpr int32_t kClearlyVoicedAboveQ15 = q15(0.4);
constexpr int32_t kVoicelessBelowQ15 = 3276;  // 0.1
constexpr int32_t kClearSpeechDbQ15 = db_q15(-40);

// ---- Decisions; frames that must be exceeded ----
constexpr int16_t kClippedAbove = 32700;
constexpr int kForgetFrames = 20;
constexpr int kChangeFrames = 20;
constexpr int kBackFrames = 30;  // for the reason that made the change
constexpr int kBackFromNoiseByLevelFrames = 50;
constexpr int kBackFromLevelByNoiseFrames = 20;

// ---- The lasting difference of the levels ----
constexpr int kLeastDeltaMarginDb = 4;  // a smaller one switches the tracker off
constexpr int kDeltaShift = 5;
constexpr int kMostDeltaCalls = 32512;
constexpr int kDeltaLearningCalls = 200;
constexpr int kMostDeltaEvidence = 100;
constexpr int16_t kDeltaFrames = 20;

// ---- The second microphone's gain ----
constexpr int32_t kFreeLeadDbQ15 = db_q15(6);
constexpr int32_t kLeastGainQ10 = 555;  // -5.3 dB
constexpr int32_t kKeepGainQ15 = q15(0.95);

// The shift divides by the four bands. It is the mean of levels in dB, not the level of the summed
// energy.
int32_t mean_db_q15(const Bands& bands)
{
    return std::accumulate(bands.begin(), bands.end(), 0) >> 2;
}

// Slowly averages both levels and raises a flag when the second has led for long. The flag makes
// yield_to_far_end keep a change made for level.
void track_delta(LevelDelta& delta, int32_t threshold_db_q15)
{
    for (const int mic : {kFirst, kSecond}) {
        int32_t& smooth_db_q15 = delta.smoothDbQ15[mic];
        const int32_t previous_db_q15 = delta.previousDbQ15[mic];
        // Starts at the first level instead of creeping up from zero, then moves 1/32 of the
        // distance per call.
        smooth_db_q15 = delta.calls == 0 ? previous_db_q15
                                         : add32(smooth_db_q15, sub32(previous_db_q15, smooth_db_q15) >> kDeltaShift);
    }
    count_up(delta.calls, kMostDeltaCalls);
    // The first 200 calls only settle the averages. Evidence starts with call 201, so from an
    // evidence of 0 the flag can rise at call 221 at the earliest, when the count first exceeds
    // 20.
    if (delta.calls <= kDeltaLearningCalls) {
        return;
    }
    const bool second_leads = sub32(delta.smoothDbQ15[kSecond], delta.smoothDbQ15[kFirst]) >= threshold_db_q15;
    count_by(delta.evidence, second_leads ? 1 : -1, kMostDeltaEvidence);
    // Once the lead is lost, the flag lives on for the 20 calls in hold and falls with the next
    // one, together with the evidence. Hold is refilled only while the evidence is above 20.
    if (second_leads) {
        if (delta.evidence > kDeltaFrames) {
            delta.flag = 1;
            delta.hold = kDeltaFrames;
        }
    } else if (delta.flag == 1 && delta.hold > 0) {
        --delta.hold;
    } else if (delta.flag == 1) {
        delta.flag = delta.evidence = 0;
    }
}

// ---- Evidence ----

void follow_levels(AudioMcState& state, const int32_t (&frame_db_q15)[2])
{
    Contender* const mics = state.change.mics;
    // Both microphones must stand 5 dB above their noise, so that the two voice levels come from
    // the same frames and their difference can serve match_gain. The test is made before the noise
    // levels move below.
    const bool voice = frame_db_q15[kFirst] > mics[kFirst].noiseDbQ15 + kVoiceOverNoiseDbQ15 &&
                       frame_db_q15[kSecond] > mics[kSecond].noiseDbQ15 + kVoiceOverNoiseDbQ15;
    const bool audible = std::max(frame_db_q15[kFirst], frame_db_q15[kSecond]) > kFloorDbQ15;
    for (const int index : {kFirst, kSecond}) {
        Contender& mic = mics[index];
        if (voice) {
            mic.voiceDbQ15 = smooth_q15(mic.voiceDbQ15, frame_db_q15[index], kKeepLevelQ15);
        }
        // After the first four frames, old and new level count half each: -50 and -30 dB give -40
        // dB. Halving before adding keeps the sum from overflowing.
        if (audible) {
            mic.speechDbQ15 = state.frames <= kUnsmoothedFrames ? frame_db_q15[index]
                                                                : (mic.speechDbQ15 >> 1) + (frame_db_q15[index] >> 1);
        }
        mic.noiseDbQ15 = smooth_q15(mic.noiseDbQ15, mean_db_q15(state.noiseDbQ15[index]), kKeepLevelQ15);
    }
}

bool is_less_noisy(const AudioMcState& state, int mic, int other, int32_t voicing_q15)
{
    const AudioMcParams& p = state.params;
    const MainMicChange& change = state.change;
    // Asked if this microphone is clearly the more periodic one or, in a frame without pitch, if
    // the other one is in use. secondPreferred is 0 or 1 and so doubles as the index of the
    // microphone in use.
    const bool worth_asking = state.meanPeriodicityQ15[mic] - state.meanPeriodicityQ15[other] > kMorePeriodicQ15 ||
                              (voicing_q15 < kPitchlessBelowQ15 && change.secondPreferred == other);
    // A margin of 0 switches this kind of evidence off. The noise must differ now and the other's
    // smoothed noise must be above the bound, so a difference between two quiet microphones
    // doesn't count.
    return p.noiseMarginDb != 0 && worth_asking &&
           mean_db_q15(state.noiseDbQ15[other]) - mean_db_q15(state.noiseDbQ15[mic]) > p.noiseMarginDb * kOneDbQ15 &&
           change.mics[other].noiseDbQ15 > p.noiseBoundDb * kOneDbQ15 &&
           state.meanPeriodicityQ15[other] < kNoisyBelowQ15 && change.mics[mic].speechDbQ15 > kAudibleSpeechDbQ15;
}

bool leads_in_level(const AudioMcState& state, int mic, int other)
{
    const AudioMcOptions& options = state.options;
    const auto merit_db_q15 = [&](int m) {
        return state.change.mics[m].speechDbQ15 - (options.compareSnr ? state.change.mics[m].noiseDbQ15 : 0);
    };
    const auto bright_db_q15 = [&](int m) { return (state.rawDbQ15[m][2] + state.rawDbQ15[m][3]) >> 1; };
    const int lead_db =
        mic == kFirst ? kLeadToFirstDb + options.toFirstMarginDb : kLeadToSecondDb + options.toSecondMarginDb;
    // Level alone is not enough: the upper two bands may be at most 1 dB weaker than the other's,
    // so a microphone that is merely louder at the bottom doesn't win.
    return !options.ignoreLevelLead && merit_db_q15(mic) - merit_db_q15(other) > lead_db * kOneDbQ15 &&
           bright_db_q15(mic) > bright_db_q15(other) - kAsBrightWithinDbQ15 &&
           state.meanPeriodicityQ15[mic] > kVoicedAboveQ15;
}

// Covers the case in which the other microphone hears next to nothing. It asks for no margin
// between the two, and applies even when ignoreLevelLead is set.
bool alone_hears_a_voice(const AudioMcState& state, int mic, int other)
{
    const Contender* const mics = state.change.mics;
    return state.meanPeriodicityQ15[mic] > kClearlyVoicedAboveQ15 && mics[mic].speechDbQ15 > kClearSpeechDbQ15 &&
           state.meanPeriodicityQ15[other] < kVoicelessBelowQ15 && mics[other].speechDbQ15 < kFloorDbQ15 &&
           mics[other].noiseDbQ15 < kFloorDbQ15;
}

// Evidence of one kind belongs to one microphone at a time: each credit wipes out the loser's
// frames. The loser's missed count is left alone.
void credit(Evidence& winner, Evidence& loser)
{
    winner = {add16(winner.frames, 1), 0};
    loser.frames = 0;
}

// Called once in each direction per frame. Noise is asked first, so a frame gives a microphone at
// most one kind of credit. Only a frame without any counts as missed, and it does so for both
// kinds.
void gather_evidence(AudioMcState& state, int mic, int other, int32_t voicing_q15)
{
    Contender& own = state.change.mics[mic];
    Contender& rival = state.change.mics[other];
    if (is_less_noisy(state, mic, other, voicing_q15)) {
        credit(own.lessNoisy, rival.lessNoisy);
    } else if (leads_in_level(state, mic, other) || alone_hears_a_voice(state, mic, other)) {
        credit(own.louder, rival.louder);
    } else {
        count_up(own.louder.missed);
        count_up(own.lessNoisy.missed);
    }
}

// Such a frame is louder than it measures.
bool is_clipped(const int16_t* frame, int32_t length)
{
    return AudioCommonMaxAbs16Vec(frame, length) > kClippedAbove;
}

void forget_old_evidence(MainMicChange& change)
{
    for (Contender& mic : change.mics) {
        for (Evidence* const evidence : {&mic.louder, &mic.lessNoisy}) {
            // Evidence survives up to 20 missed frames, so pauses between words don't undo it.
            // Only a credit or a decision sets missed back.
            if (evidence->missed > kForgetFrames) {
                evidence->frames = 0;
            }
        }
    }
}

// ---- Decisions. Each answers whether a flag has changed. ----

bool decide(MainMicChange& change)
{
    auto& [first, second] = change.mics;
    // While a flag is set, only the first microphone's counts can turn it, and while it is clear,
    // only the second's. Going back needs 31 frames of the reason that made the change; changing
    // over needs 21.
    const bool turn_for_noise =
        change.forNoise == 1 ? first.lessNoisy.frames > kBackFrames || first.louder.frames > kBackFromNoiseByLevelFrames
                             : second.lessNoisy.frames > kChangeFrames;
    if (turn_for_noise) {
        change.forNoise ^= 1;
        first.lessNoisy.missed = second.lessNoisy.missed = 0;
        return true;
    }
    const bool turn_for_level =
        change.forLevel == 1 ? first.louder.frames > kBackFrames || first.lessNoisy.frames > kBackFromLevelByNoiseFrames
                             : second.louder.frames > kChangeFrames;
    // The level is not considered while the change for noise stands. If both flags are set, the
    // second microphone stays in use until forLevel has fallen too, in a later frame.
    if (change.forNoise == 0 && turn_for_level) {
        change.forLevel ^= 1;
        first.louder.missed = second.louder.missed = 0;
        return true;
    }
    return false;
}

bool yield_to_far_end(MainMicChange& change, int8_t hold_margin_quarter_db)
{
    auto& [first, second] = change.mics;
    if (change.forNoise == 1) {
        // The margin is in quarters of a dB: with 12, the second microphone stays while the first
        // is more than 3 dB noisier. With 0 the change for noise is given up at once.
        if (hold_margin_quarter_db != 0 &&
            first.noiseDbQ15 - second.noiseDbQ15 > hold_margin_quarter_db * (kOneDbQ15 / 4)) {
            return false;
        }
        change.forNoise = change.forLevel = 0;
        first.lessNoisy = second.lessNoisy = {};
        return true;
    }
    // A lasting lead of the second microphone keeps the change for level. It has no say in a
    // change for noise, which is dealt with above.
    if (change.delta.flag == 1) {
        return false;
    }
    // Evidence from levels starts afresh after every such far-end frame, whether or not there was
    // a change to undo.
    first.louder = second.louder = {};
    return std::exchange(change.forLevel, 0) == 1;
}

// Takes off what the second microphone's voice is louder by beyond 6 dB.
void match_gain(MainMicChange& change)
{
    const int32_t excess_db_q15 = change.mics[kSecond].voiceDbQ15 - change.mics[kFirst].voiceDbQ15 - kFreeLeadDbQ15;
    // Full gain returns at once, without smoothing; only a gain below unity is approached slowly.
    if (excess_db_q15 <= 0) {
        change.secondGainQ10 = kUnityQ10;
        return;
    }
    // The inverse of 10^(excess / 20). A voice 10 dB louder has an excess of 4 dB: 1 / 1.585 is
    // 0.631, or 646 in Q10. From there on 5% of the distance is covered per frame, so 1024 goes to
    // about 1005 first. An excess above 5.3 dB is held at 555.
    const int32_t wanted_q10 =
        std::clamp<int32_t>(divide_q(kOneQ15, exp10_q15(divide_q(excess_db_q15, 20, 0)), 10), kLeastGainQ10, kUnityQ10);
    change.secondGainQ10 = sat16(smooth_q15(change.secondGainQ10, wanted_q10, kKeepGainQ15));
}

}  // namespace

extern "C" {

void AudioMcGetMicDelta(AudioMcState* state, int16_t threshold_db, int32_t voicing_q15, int32_t first_db_q15,
                        int32_t second_db_q15, int16_t active)
{
    LevelDelta& delta = state->change.delta;
    if (voicing_q15 > kVoicedPeakQ15 && active == 1 && std::max(first_db_q15, second_db_q15) > kFloorDbQ15) {
        track_delta(delta, threshold_db * kOneDbQ15);
    }
    // Stored after the tracking and in every call, so the tracker works on the levels of the call
    // before, even if that one didn't pass the test itself.
    delta.previousDbQ15[kFirst] = first_db_q15;
    delta.previousDbQ15[kSecond] = second_db_q15;
}

int16_t AudioMcDetMicChg(AudioMcState* state, int16_t margin_db, int32_t voicing_q15, const int16_t* first_frame,
                         const int16_t* second_frame, int16_t near_end_only)
{
    MainMicChange& change = state->change;
    auto& [first, second] = change.mics;
    const int32_t frame_db_q15[2] = {mean_db_q15(state->rawDbQ15[kFirst]), mean_db_q15(state->rawDbQ15[kSecond])};

    if (margin_db >= kLeastDeltaMarginDb &&
        second.noiseDbQ15 - first.noiseDbQ15 < state->params.noiseDifferenceLimitDb * kOneDbQ15) {
        AudioMcGetMicDelta(state, margin_db, voicing_q15, frame_db_q15[kFirst], frame_db_q15[kSecond], near_end_only);
    } else {
        // Drops only the flag. The averages, the number of calls and the evidence stay, so the
        // learning time doesn't start again.
        change.delta.flag = 0;
    }

    bool changed = false;
    if (near_end_only == 1) {
        // The levels go first, as the evidence reads the speech and noise levels that are updated
        // here.
        follow_levels(*state, frame_db_q15);
        gather_evidence(*state, kFirst, kSecond, voicing_q15);
        gather_evidence(*state, kSecond, kFirst, voicing_q15);
        if (is_clipped(first_frame, state->frameLen) || is_clipped(second_frame, state->frameLen)) {
            // Loudness evidence is void, while evidence from noise is kept. The frame ends without
            // a decision, so secondPreferred stays and old evidence isn't forgotten.
            first.louder.frames = second.louder.frames = 0;
            return 0;
        }
        forget_old_evidence(change);
        changed = decide(change);
    } else {
        changed = yield_to_far_end(change, state->params.holdMarginQuarterDb);
    }
    change.secondPreferred = static_cast<int16_t>(change.forNoise | change.forLevel);
    return changed ? 1 : 0;
}

void AudioMcMicChange(AudioCommonState* common, AudioMcState* state, const int16_t* first_frame,
                      const int16_t* second_frame, uint8_t hfnr_enabled, const int16_t*)
{
    MainMicChange& change = state->change;
    const AudioMcOptions& options = state->options;
    // Cleared before the option is looked at, so that both are 0 when the function returns early.
    change.event = common->mcRefQuiet = 0;
    if (!options.changeMainMic) {
        change.forNoise = change.forLevel = change.delta.flag = change.secondPreferred = 0;
        return;
    }
    const bool far_end_talks = (state->farEndActive == 1 && options.farEndPeakDb == kReferenceCountsAtDb) ||
                               common->dnPeakLvl > options.farEndPeakDb * db_q10(1);
    // Far-end talk sets the hold to 20, and each silent frame takes one off, so the reference
    // counts as quiet from the 20th silent frame on. Until then the frames are treated as far-end
    // talk.
    change.farEndHold = far_end_talks ? kFarEndHoldFrames : sub16(change.farEndHold, 1);
    common->mcRefQuiet = change.farEndHold < 1 ? 1 : 0;
    // The beam needs each microphone in its place.
    if (hfnr_enabled == 0) {
        // The decision takes its level margin from aecBandMode and its voicing from smoothPeak.
        // While the beam is in use it isn't called, and the flags stay as they are.
        change.event = AudioMcDetMicChg(state, common->param.aecBandMode, common->upPitch.smoothPeak, first_frame,
                                        second_frame, common->mcRefQuiet);
    }
    // Runs with the beam too. The voice levels then stand still, but the gain goes on approaching
    // the value they ask for.
    match_gain(change);
}

}  // extern "C"

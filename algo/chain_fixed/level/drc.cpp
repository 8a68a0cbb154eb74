/*
 * Works out one gain for each frame from a curve in dB and moves the block to it sample by sample.
 * AudioDrcApply detects the level on this frame and the next with the makeup gain counted in,
 * takes the gain from the curve, ramps to it, and multiplies by the makeup gain last. Init and
 * then SetParams must come first: a state that is only initialised has factors of 0 and puts out
 * silence. Envelope, levels, gain and overlap carry over between frames, so a state serves one
 * stream and Apply runs once for each frame.
 */
#include "algo/chain_fixed/level/drc.h"

#include <algorithm>
#include <cstring>

#include "algo/chain_fixed/level/level_math.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

struct AudioDrcState {
    struct Point {
        int32_t inputDbQ10;
        int32_t outputDbQ10;
    };

    uint32_t headGuard;
    AudioDrcParams params;
    int32_t rateHz;
    int32_t frameLen;
    int32_t fftLen;
    int16_t direction;

    // An amplitude factor, 4096 for 0 dB. It is wider than 16 bits because 20 dB is already 40960.
    int32_t makeupQ12;
    Point points[kAudioDrcKnees + 1];  // the bottom, then the knees
    int32_t slopesQ8[kAudioDrcKnees];  // from each point to the next
    bool lifts;                        // somewhere the output lies above the input

    int32_t envelope;
    int32_t nextEnvelope;  // of the look-ahead
    int32_t averageDbQ10;
    int32_t heldDbQ10;
    int32_t targetGainQ15;
    int32_t gainQ15;
    int32_t overlap[kCommonMaxFrame];  // what the last block adds to this frame
    uint32_t tailGuard;
};
static_assert(sizeof(AudioDrcState) <= kAudioDrcStateBytes);

namespace {

constexpr int32_t kFirstHeldDbQ10 = db_q10(-80);
constexpr int kShortestMakeupRampFrames = 50;
constexpr int kMakeupRampUnitFrames = 10;

constexpr int32_t kOneDbQ10 = 1024;
constexpr int32_t kHalfDbQ10 = 512;
// A curve that lifts all levels alike ends above full scale. One that aims higher than this mostly
// lifts the noise behind a peak.
constexpr int kHighestOutputHalfDb = 40;
constexpr int16_t kDownlink = 1;

// Expects parameters that drc_check_params has passed: the inputs rise strictly, so no slope
// divides by 0.
void lay_curve(AudioDrcState& s)
{
    s.points[0] = {s.params.bottomDb * kOneDbQ10, s.params.bottomDb * kOneDbQ10};
    s.lifts = false;
    for (int i = 0; i < kAudioDrcKnees; ++i) {
        const AudioDrcState::Point& from = s.points[i];
        const int output_half_db = std::min<int>(s.params.outputHalfDb[i], kHighestOutputHalfDb);
        const AudioDrcState::Point to = {s.params.inputHalfDb[i] * kHalfDbQ10, output_half_db * kHalfDbQ10};
        // Dividing by kHalfDbQ10 gives back whole half dB without loss. From (-55, -55) to (-45,
        // -49) that is 12 / 20, a slope of 0.6 or about 154 in Q8.
        s.slopesQ8[i] = divide_q((to.outputDbQ10 - from.outputDbQ10) / kHalfDbQ10,
                                 (to.inputDbQ10 - from.inputDbQ10) / kHalfDbQ10, 8);
        s.points[i + 1] = to;
        s.lifts = s.lifts || to.outputDbQ10 > to.inputDbQ10;
    }
}

// The downlink's makeup gain for this frame, in equal steps from where it stood.
int32_t ramp_makeup_q12(const AudioDrcState& s, AudioCommonDrcWords& ramp)
{
    // A setting of 5 gives 100 frames; -5 gives 0, and the test for at least 1 below then skips
    // the ramp and its division. The ramp's position lies in the common state, so AudioDrcInit
    // doesn't restart it.
    const int ramp_frames = kShortestMakeupRampFrames + kMakeupRampUnitFrames * s.params.makeupRampTens;
    int32_t makeup_q12 = s.makeupQ12;
    if (ramp_frames >= 1 && ramp.frames <= ramp_frames && ramp.gainQ12 < makeup_q12) {
        // The step is fixed in the first frame. From 4096 to 12 dB, about 16300, over 100 frames
        // it is 122. A makeup gain changed later in the ramp is approached with the same step.
        if (ramp.frames == 0) {
            ramp.stepQ12 = sat16((makeup_q12 - ramp.gainQ12) / ramp_frames);
        }
        ++ramp.frames;
        makeup_q12 = add16(ramp.gainQ12, ramp.stepQ12);
    }
    // The word holds 32767 at most, about 18 dB. A larger makeup gain is cut only here; the global
    // and the result keep it whole once the ramp is over.
    ramp.gainQ12 = sat16(makeup_q12);
    g_audioDnDrcGain = makeup_q12;
    return makeup_q12;
}

// A curve that lifts would pump with a level that follows every frame.
int32_t held_level_db_q10(AudioDrcState& s, int32_t level_db_q10)
{
    const AudioDrcParams& p = s.params;
    if (!s.lifts || (p.levelAttackQ12 == 0 && p.levelReleaseQ12 == 0)) {
        return level_db_q10;
    }
    // Peaks at or below the bottom point leave the held level alone, so a pause doesn't pull it
    // down.
    if (level_db_q10 > s.points[0].inputDbQ10) {
        // The two weights mean opposite things: attack is the share of the held level, release
        // that of the new one. As bytes in Q12 both stay under 6.3%, so a rise is taken over
        // almost whole and a fall only gradually.
        const int64_t weight_q12 = level_db_q10 > s.heldDbQ10 ? 4096 - p.levelAttackQ12 : p.levelReleaseQ12;
        // The shift rounds down, so with a release weight above 0 a fall moves on by at least one
        // unit a frame and can't stall.
        s.heldDbQ10 = sat32((weight_q12 * level_db_q10 + (4096 - weight_q12) * s.heldDbQ10) >> 12);
    }
    return s.heldDbQ10;
}

int32_t curve_gain_db_q10(const AudioDrcState& s, int32_t level_db_q10)
{
    // Takes the segment that ends at the first knee above the level. With a segment from (-45,
    // -49) to (-35, -29), -40 dB comes out at -49 + 5 * 2 = -39, a gain of 1 dB. A level below the
    // bottom point continues the first segment's line; the caller sets 0 dB there by the average.
    for (int i = 0; i < kAudioDrcKnees; ++i) {
        if (level_db_q10 < s.points[i + 1].inputDbQ10) {
            const int64_t rise_db_q10 = ((int64_t{level_db_q10} - s.points[i].inputDbQ10) * s.slopesQ8[i]) >> 8;
            return sat32(s.points[i].outputDbQ10 + rise_db_q10 - level_db_q10);
        }
    }
    return 0;
}

}  // namespace

int32_t drc_check_params(const AudioDrcParams& p)
{
    // The bottom is in whole dB and the knees are in halves, hence the factor 2. An all-zero
    // record fails here, since its first knee isn't above its bottom.
    if (p.inputHalfDb[kAudioDrcKnees - 1] > 0 || p.inputHalfDb[0] <= 2 * p.bottomDb) {
        return kAudioDrcKneesOutOfOrder;
    }
    for (int i = 1; i < kAudioDrcKnees; ++i) {
        if (p.inputHalfDb[i - 1] >= p.inputHalfDb[i]) {
            return kAudioDrcKneesOutOfOrder;
        }
        if (p.outputHalfDb[i - 1] > p.outputHalfDb[i]) {
            return kAudioDrcOutputsOutOfOrder;
        }
    }
    return p.bottomDb > 0 ? kAudioDrcBottomAboveZero : kAudioDrcOk;
}

int32_t AudioDrcInit(AudioDrcState* state, uint16_t rate_index, int16_t direction)
{
    if (state == nullptr) {
        return kAudioDrcNoState;
    }
    if (rate_index > kRateIndex32k) {
        return kAudioDrcBadRate;
    }
    std::memset(state, 0, sizeof(*state));
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(rate_index);
    state->rateHz = geometry.rateHz;
    state->frameLen = geometry.frameLen;
    state->fftLen = geometry.fftLen;
    state->direction = direction;
    state->headGuard = state->tailGuard = kGuardWord;
    return kAudioDrcOk;
}

int32_t AudioDrcSetParams(AudioDrcState* state, const AudioDrcParams* params)
{
    if (state == nullptr) {
        return kAudioDrcNoState;
    }
    if (params == nullptr) {
        return kAudioDrcNoParams;
    }
    // Checked before anything is written, so a refused record leaves the old parameters and the
    // running gain in force.
    if (const int32_t code = drc_check_params(*params); code != kAudioDrcOk) {
        return code;
    }
    AudioDrcState& s = *state;
    s.params = *params;
    // Twentieths in Q10, read as Q12: that makes the unit a quarter of a dB.
    s.makeupQ12 = AudioCommonExp10(divide_q(params->makeupQuarterDb, 20, 10), 12);
    lay_curve(s);
    // New parameters restart the gain at 0 dB. The held level starts low, so that the first louder
    // peak counts as a rise and is taken over nearly at once.
    s.heldDbQ10 = kFirstHeldDbQ10;
    s.envelope = kFirstEnvelope;
    s.gainQ15 = s.targetGainQ15 = kOneQ15;
    return kAudioDrcOk;
}

int32_t AudioDrcGetParams(const AudioDrcState* state, AudioDrcParams* params)
{
    if (state == nullptr) {
        return kAudioDrcNoState;
    }
    if (params == nullptr) {
        return kAudioDrcNoParams;
    }
    // The caller's own byte survives the copy.
    const int8_t callers = params->unused;
    *params = state->params;
    params->unused = callers;
    return kAudioDrcOk;
}

int32_t AudioDrcCheckMem(const AudioDrcState* state)
{
    return state->headGuard == kGuardWord && state->tailGuard == kGuardWord ? kAudioDrcOk : kAudioDrcGuardBroken;
}

void AudioPureDrcGainBoostCalc(AudioDrcState* state, int32_t peak)
{
    AudioDrcState& s = *state;
    const int32_t peak_db_q10 = amplitude_db_q10(peak);
    // Starts at 0 dB after a reset and halves its distance each frame: peaks of -100 dB give -50,
    // then -75. One quiet frame thus rarely switches the curve off.
    s.averageDbQ10 = (s.averageDbQ10 + peak_db_q10) >> 1;
    const int32_t level_db_q10 = held_level_db_q10(s, peak_db_q10);
    const int32_t wanted_q15 =
        linear_gain_q15(s.averageDbQ10 < s.points[0].inputDbQ10 ? 0 : curve_gain_db_q10(s, level_db_q10));
    // The curve's gain decides, not the direction of the change: a return from a cut to 0 dB or
    // more uses the lift's weight.
    const uint8_t keep_q8 = wanted_q15 < kOneQ15 ? s.params.cutSmoothingQ8 : s.params.liftSmoothingQ8;
    s.targetGainQ15 = blend_q31(s.gainQ15, wanted_q15, keep_q8 * (1 << 23));
    // With the largest weights a rise's steps would round to nothing long before it is done.
    if (wanted_q15 - s.gainQ15 > 2 * s.frameLen && divide_q(s.targetGainQ15 - s.gainQ15, s.frameLen, 0) == 0) {
        // One unit for each sample is the smallest ramp that moves. With a weight of 255 and 160
        // samples, a distance of 20000 would give a target only 78 units away, and a step of 0.
        s.targetGainQ15 = s.gainQ15 + s.frameLen;
    }
}

void AudioPureDrcGainBoostApply(AudioDrcState* state, const int32_t* detected, int32_t* /*unused*/, int32_t next_peak)
{
    int32_t envelope = state->envelope;
    // Starting from the next frame's peak lets the gain fall before a louder frame arrives. That
    // peak stays out of the stored envelope.
    int32_t peak = next_peak;
    for (int i = 0; i < state->frameLen; ++i) {
        envelope = next_envelope(envelope, abs32(detected[i]), kEnvelopeAttackQ8, kEnvelopeReleaseQ8);
        peak = std::max(peak, envelope);
    }
    state->envelope = envelope;
    AudioPureDrcGainBoostCalc(state, peak);
}

// The steps are whole numbers, so a small change may take longer than the frame.
void AudioDrcWtimeGainCtrl(AudioDrcState* state, const int32_t* in, int32_t* out)
{
    const int block_len = state->fftLen;
    int32_t gain_q15 = state->gainQ15;
    const int32_t change_q15 = sub32(state->targetGainQ15, gain_q15);
    const int32_t step_q15 = divide_q(change_q15, state->frameLen, 0);
    // The step is meant for a frame, but the ramp may run on into the rest of the block: a change
    // of 120 over 80 samples gives steps of 1 for 120 samples. A step of 0 must not reach the
    // division.
    const int ramp_len = step_q15 == 0 ? 0 : std::clamp(divide_q(change_q15, step_q15, 0), 0, block_len);
    for (int i = 0; i < ramp_len; ++i) {
        gain_q15 = add32(gain_q15, step_q15);
        out[i] = scale_round_q15(in[i], gain_q15);
    }
    for (int i = ramp_len; i < block_len; ++i) {
        out[i] = scale_round_q15(in[i], gain_q15);
    }
    // Keeps the gain reached, not the target, so the next frame starts without a jump and makes up
    // what is left.
    state->gainQ15 = gain_q15;
}

int32_t AudioDrcApply(AudioDrcState* state, AudioCommonState* common, const int32_t* in, int32_t* out, void* scratch)
{
    if (state == nullptr) {
        return kAudioDrcNoState;
    }
    if (in == nullptr) {
        return kAudioDrcNoInput;
    }
    if (out == nullptr) {
        return kAudioDrcNoOutput;
    }
    if (const int32_t code = AudioDrcCheckMem(state); code != kAudioDrcOk) {
        return code;
    }
    AudioDrcState& s = *state;
    const int frame_len = s.frameLen;
    const int block_len = s.fftLen;
    int32_t* const work = aligned_work<int32_t>(scratch);

    int32_t next_peak = 0;
    AudioCommonNextFrmLvl(common, in + frame_len, 0, 0, s.direction, s.rateHz, &s.nextEnvelope, &next_peak, work, 0);
    const int32_t makeup_q12 = s.direction == kDownlink ? ramp_makeup_q12(s, common->drcWords) : s.makeupQ12;

    // Of the uplink's three overlapping blocks two are enough for a level.
    for (int i = 0; i < frame_len; ++i) {
        // Adds the last block's second part before it is replaced below. The makeup gain is
        // counted in so that the knees apply to the level that will be put out.
        work[i] = scale_q(add32(in[i], s.overlap[i]), makeup_q12, 12);
    }
    // Must come before the ramp, which overwrites `in` when both pointers are the same.
    std::copy_n(in + frame_len, frame_len, s.overlap);
    AudioPureDrcGainBoostApply(state, work, out, scale_q(next_peak, makeup_q12, 12));

    AudioDrcWtimeGainCtrl(state, in, out);
    for (int i = 0; i < block_len; ++i) {
        out[i] = scale_q(out[i], makeup_q12, 12);
    }
    return AudioDrcCheckMem(state);
}

// The hands-free beam's operations.
#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"
#include "algo/nr_fixed/handsfree/hfnr_state.h"

using namespace fix;
using namespace hfnr;

namespace {

constexpr uint32_t kGuard = 0xefefefef;
// The frame counter stops one step above this instead of wrapping to 0.
constexpr uint32_t kLastFrameCount = 0xEFFFFFFE;
// The switches fill the four lowest bits, so this is 15 and a plain comparison finds any unknown
// bit.
constexpr uint16_t kAllSwitches = kHfnrHighPass | kHfnrNoAngle | kHfnrBeam;
constexpr int16_t kFirstKeepQ15 = q15(0.7);
constexpr int kUpdatesBeforeGains = 5;

// The AGC measures its level behind the gains, unless they take most of a loud sound away.
constexpr int16_t kMostlyKeptQ15 = 13106;  // 0.4
constexpr int32_t kLoudSpeechDbQ15 = db_q15(76);

// Where several values are out of range the first in this list decides the code. The spacings may
// be 0.
int32_t check_params(const AudioHfnrParams& params)
{
    return first_failure({{params.switches > kAllSwitches, kHfnrSwitchesOutOfRange},
                          {params.angleDegrees >= 360, kHfnrAngleOutOfRange},
                          {params.unusedAngle > 180 * kDegreeQ5, kHfnrUnusedAngleOutOfRange},
                          {params.spacing13MetresQ15 > q15(0.3), kHfnrSpacingOutOfRange},
                          {params.spacing23MetresQ15 > q15(0.2), kHfnrSpacingOutOfRange},
                          {params.directionRatioQ14 > qn(1, 14), kHfnrDirectionRatioOutOfRange},
                          {params.unusedRatio > qn(1, 14), kHfnrUnusedRatioOutOfRange},
                          {std::abs(params.angleOffsetDegreesQ5) > 45 * kDegreeQ5, kHfnrAngleOffsetOutOfRange}});
}

// Init sets these words and the stages leave them alone, so a changed one shows that something
// wrote past its field or that the state was never initialised.
bool guards_intact(const AudioHfnrState& state)
{
    const uint32_t guards[] = {state.headGuards[0],   state.headGuards[1], state.historyGuard, state.guardBeforeGains,
                               state.guardAfterGains, state.workGuard,     state.tailGuard};
    return std::ranges::all_of(guards, [](uint32_t guard) { return guard == kGuard; });
}

// The order matters: the state is read only after it has proved to be there and aligned, and the
// guards come last. Nothing is changed, so a refused frame leaves the state as it was.
int32_t check_frame(const AudioHfnrState* state, const int16_t* const (&frames)[kMics], const int16_t* gains,
                    const void* scratch)
{
    if (state == nullptr) {
        return kHfnrNoState;
    }
    if (scratch == nullptr) {
        return kHfnrNoScratch;
    }
    if (std::ranges::count(frames, nullptr) > 0) {
        return kHfnrNoFrame;
    }
    if (gains == nullptr) {
        return kHfnrNoGains;
    }
    if (misaligned(state, 8)) {
        return kHfnrMisalignedState;
    }
    return guards_intact(*state) ? kHfnrOk : kHfnrGuardDamaged;
}

// The switch alone isn't enough: Init leaves kNoAngle, which is negative and so can't be mistaken
// for an angle that AudioHfnrSetParams has taken.
bool beam_runs(const AudioHfnrState& state)
{
    return (state.params.switches & kHfnrBeam) != 0 && state.steeringDegreesQ5 != kNoAngle;
}

// Transforms the whole 30 ms of each microphone, while the direction finder makes its own shorter
// spectra from the same windows.
void transform(const AudioHfnrState& state, Frame& frame)
{
    const int16_t* const window_q15 = fixed_frame::geometry(state.band).analysis30Q15;
    for (int mic = 0; mic < kMics; ++mic) {
        AudioCommonWindowPre(state.windows[mic], window_q15, state.windowLength, state.fftLength, frame.windowed);
        frame.spectra[mic].exponent = Zelvo_hfnr_FFT(state.fftLength, frame.windowed, frame.spectra[mic].words);
    }
}

}  // namespace

extern "C" {

// AudioHfnrInit calls this after it has cleared the memory, which would otherwise wipe the guards.
void zelvo_HFNR_InitMemDetect(AudioHfnrState* state)
{
    state->headGuards[0] = state->headGuards[1] = state->historyGuard = kGuard;
    state->guardBeforeGains = state->guardAfterGains = state->workGuard = state->tailGuard = kGuard;
}

int32_t AudioHfnrInit(AudioHfnrState* state, uint16_t band)
{
    if (state == nullptr) {
        return kHfnrNoState;
    }
    if (band > kRateIndex16k) {
        return kHfnrBadBandIndex;
    }
    // Clears the whole published size, not just sizeof the state, so the caller's block must
    // really be that large.
    std::memset(static_cast<void*>(state), 0, kAudioHfnrStateBytes);
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(band);
    state->band = band;
    state->windowLength = geometry.win30Len;
    state->frameLength = geometry.frameLen;
    state->fftLength = geometry.fftLen;
    state->shortFftLength = geometry.fftLen / 2;
    state->bins = static_cast<int16_t>(geometry.fftLen / 2 + 1);
    // The mean leaves out bin 0, so it is over 256 or 128 gains and a shift replaces the division.
    state->meanShift = band == kRateIndex16k ? 8 : 7;
    // The cleared 0 would be a valid angle, so the absence of one has to be written.
    state->steeringDegreesQ5 = kNoAngle;
    // The gains, their mean and the smoothing factor start from values that aren't 0; from 0 the
    // first frames would be almost silenced.
    std::ranges::fill(state->furtherGainsQ15, kMax16);
    state->meanGainQ15 = kMax16;
    state->keepQ15 = kFirstKeepQ15;
    zelvo_HFNR_InitMemDetect(state);
    return kHfnrOk;
}

// All checks come before the first write, so a refused block leaves the earlier parameters in
// force.
int32_t AudioHfnrSetParams(AudioHfnrState* state, const AudioHfnrParams* params)
{
    if (state == nullptr) {
        return kHfnrNoState;
    }
    if (params == nullptr) {
        return kHfnrNoParams;
    }
    if (state->band > kRateIndex16k) {
        return kHfnrBadBandIndex;
    }
    if (const int32_t code = check_params(*params); code != kHfnrOk) {
        return code;
    }
    state->params = *params;
    // Only both bits together hold the angle back; one alone still lets it through. When it is
    // held back the steering keeps its value, be that kNoAngle or an earlier angle.
    if ((params->switches & kHfnrNoAngle) != kHfnrNoAngle) {
        state->steeringDegreesQ5 = static_cast<int16_t>(params->angleDegrees * kDegreeQ5);
    }
    return kHfnrOk;
}

int32_t AudioHfnrGetParams(const AudioHfnrState* state, AudioHfnrParams* params)
{
    if (state == nullptr) {
        return kHfnrNoState;
    }
    if (params == nullptr) {
        return kHfnrNoParams;
    }
    // What is never read stays the caller's: another reducer may have its own there.
    AudioHfnrParams stored = state->params;
    stored.unread = params->unread;
    std::ranges::copy(params->unreadTail, stored.unreadTail);
    *params = stored;
    return kHfnrOk;
}

// On entry the gains hold what the noise reducer has applied, and on return the beam's share on
// top of it. The parameters have to be set first, or the beam stays off.
int32_t AudioHfnrApply(AudioHfnrState* state, const int16_t* mic1, const int16_t* mic2, const int16_t* mic3,
                       int16_t* gains, int16_t* mean_gain, void* scratch, AudioMaintainTrace* trace)
{
    const int16_t* const frames[kMics] = {mic1, mic2, mic3};
    if (const int32_t code = check_frame(state, frames, gains, scratch); code != kHfnrOk) {
        return code;
    }
    if (trace != nullptr) {
        AudioMaintainTraceInit(trace);
    }
    state->frameCount += state->frameCount < kLastFrameCount ? 1 : 0;

    // This and the level tracker run with the beam off too, so histories and levels are current
    // when it is switched on.
    Zelvo_Hfnr_PreProcess(state, frames);
    zelvo_ssl_snrJudge(&state->levels, state->frameEnergy);
    int16_t frame_mean_q15 = kMax16;
    if (beam_runs(*state)) {
        Frame& frame = *aligned_work<Frame>(scratch);
        transform(*state, frame);
        // Sets noiseFrame, noiseBins and the state's beam, from which find_gains works, so the two
        // can't change places.
        Zelvo_Hfnr_Mvdr(state, frame.spectra);
        frame_mean_q15 = find_gains(*state, frame, gains);
    }
    // The gains are overwritten only after the stages have run: their smoothing goes on while too
    // little noise has been learnt. Only the bins are filled, not the words behind them.
    if (!beam_runs(*state) || state->updateCount < kUpdatesBeforeGains) {
        std::fill_n(gains, state->bins, kMax16);
        state->meanGainQ15 = kMax16;
    }
    if (mean_gain != nullptr) {
        *mean_gain = state->meanGainQ15;
    }
    // The word is 0 only when the frame's mean gain is at most 0.4 and speech has reached 76 dB.
    // Without the beam the mean is still 1, which gives 1.
    gains[kHfnrWord] = frame_mean_q15 > kMostlyKeptQ15 || state->levels.speechDbQ15 < kLoudSpeechDbQ15 ? 1 : 0;
    return kHfnrOk;
}

}  // extern "C"

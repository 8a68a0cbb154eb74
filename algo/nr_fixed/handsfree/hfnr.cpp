// The hands-free beam's operations.
#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"
#include "algo/nr_fixed/handsfree/hfnr_state.h"

using namespace fix;
using namespace hfnr;

namespace {

constexpr uint32_t kGuard = 0xefefefef;
constexpr uint32_t kLastFrameCount = 0xEFFFFFFE;
constexpr int16_t kFirstKeepQ15 = q15(0.7);
constexpr int kUpdatesBeforeGains = 5;

// The AGC measures its level behind the gains, unless they take most of a loud sound away.
constexpr int16_t kMostlyKeptQ15 = 13106;  // 0.4
constexpr int32_t kLoudSpeechDbQ15 = db_q15(76);

int32_t check_params(const AudioHfnrParams& params)
{
    const struct {
        bool bad;
        AudioHfnrCode code;
    } rules[] = {{params.switches > 15, kHfnrBadSwitches},
                 {params.angleDegrees > 359, kHfnrBadAngle},
                 {params.unusedAngle > 180 * 32, kHfnrBadUnusedAngle},
                 {params.spacing13MetresQ15 > q15(0.3), kHfnrBadSpacing},
                 {params.spacing23MetresQ15 > q15(0.2), kHfnrBadSpacing},
                 {params.directionRatioQ14 > qn(1, 14), kHfnrBadDirectionRatio},
                 {params.unusedRatio > qn(1, 14), kHfnrBadUnusedRatio},
                 {std::abs(params.angleOffsetDegreesQ5) > 45 * 32, kHfnrBadAngleOffset}};
    for (const auto& rule : rules) {
        if (rule.bad) {
            return rule.code;
        }
    }
    return 0;
}

bool guards_intact(const AudioHfnrState& state)
{
    const uint32_t guards[] = {state.head_guards[0],     state.head_guards[1],    state.history_guard,
                               state.guard_before_gains, state.guard_after_gains, state.work_guard,
                               state.tail_guard};
    return std::ranges::all_of(guards, [](uint32_t guard) { return guard == kGuard; });
}

int32_t check_frame(const AudioHfnrState* state, const int16_t* const (&frames)[kMics], const int16_t* gains,
                    const void* scratch)
{
    if (state == nullptr) {
        return kHfnrNullState;
    }
    if (scratch == nullptr) {
        return kHfnrNullScratch;
    }
    if (std::ranges::count(frames, nullptr) > 0) {
        return kHfnrNullFrame;
    }
    if (gains == nullptr) {
        return kHfnrNullGains;
    }
    if (misaligned(state, 8)) {
        return kHfnrMisalignedState;
    }
    return guards_intact(*state) ? 0 : kHfnrGuardBroken;
}

bool beam_runs(const AudioHfnrState& state)
{
    return (state.params.switches & kHfnrBeam) != 0 && state.steering_degrees_q5 != kNoAngle;
}

void transform(const AudioHfnrState& state, Frame& frame)
{
    const int16_t* const window_q15 = fixed_frame::geometry(state.band).analysis30_q15;
    for (int mic = 0; mic < kMics; ++mic) {
        AudioCommonWindowPre(state.windows[mic], window_q15, state.window_length, state.fft_length, frame.windowed);
        frame.spectra[mic].exponent = Zelvo_hfnr_FFT(state.fft_length, frame.windowed, frame.spectra[mic].words);
    }
}

}  // namespace

extern "C" {

void zelvo_HFNR_InitMemDetect(AudioHfnrState* state)
{
    state->head_guards[0] = state->head_guards[1] = state->history_guard = kGuard;
    state->guard_before_gains = state->guard_after_gains = state->work_guard = state->tail_guard = kGuard;
}

int32_t AudioHfnrInit(AudioHfnrState* state, uint16_t band)
{
    if (state == nullptr) {
        return kHfnrNullState;
    }
    if (band > kRateIndex16k) {
        return kHfnrBadBand;
    }
    std::memset(static_cast<void*>(state), 0, kAudioHfnrStateBytes);
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(band);
    state->band = band;
    state->window_length = geometry.win30_len;
    state->frame_length = geometry.frame_len;
    state->fft_length = geometry.fft_len;
    state->short_fft_length = geometry.fft_len / 2;
    state->bins = static_cast<int16_t>(geometry.fft_len / 2 + 1);
    state->mean_shift = band == kRateIndex16k ? 8 : 7;
    state->steering_degrees_q5 = kNoAngle;
    std::ranges::fill(state->further_gains_q15, kMax16);
    state->mean_gain_q15 = kMax16;
    state->keep_q15 = kFirstKeepQ15;
    zelvo_HFNR_InitMemDetect(state);
    return 0;
}

int32_t AudioHfnrSetParams(AudioHfnrState* state, const AudioHfnrParams* params)
{
    if (state == nullptr) {
        return kHfnrNullState;
    }
    if (params == nullptr) {
        return kHfnrNullParams;
    }
    if (state->band > kRateIndex16k) {
        return kHfnrBadBand;
    }
    if (const int32_t code = check_params(*params); code != 0) {
        return code;
    }
    state->params = *params;
    if ((params->switches & kHfnrNoAngle) != kHfnrNoAngle) {
        state->steering_degrees_q5 = static_cast<int16_t>(params->angleDegrees * 32);
    }
    return 0;
}

int32_t AudioHfnrGetParams(const AudioHfnrState* state, AudioHfnrParams* params)
{
    if (state == nullptr) {
        return kHfnrNullState;
    }
    if (params == nullptr) {
        return kHfnrNullParams;
    }
    // What is never read stays the caller's: another reducer may have its own there.
    AudioHfnrParams stored = state->params;
    stored.unread = params->unread;
    std::ranges::copy(params->unreadTail, stored.unreadTail);
    *params = stored;
    return 0;
}

int32_t AudioHfnrApply(AudioHfnrState* state, const int16_t* mic1, const int16_t* mic2, const int16_t* mic3,
                       int16_t* gains, int16_t* mean_gain, void* scratch, AudioMaintainTrace* trace)
{
    const int16_t* const frames[kMics] = {mic1, mic2, mic3};
    if (const int32_t code = check_frame(state, frames, gains, scratch); code != 0) {
        return code;
    }
    if (trace != nullptr) {
        AudioMaintainTraceInit(trace);
    }
    state->frame_count += state->frame_count < kLastFrameCount ? 1 : 0;

    Zelvo_Hfnr_PreProcess(state, frames);
    zelvo_ssl_snrJudge(&state->levels, state->frame_energy);
    int16_t frame_mean_q15 = kMax16;
    if (beam_runs(*state)) {
        Frame& frame = *aligned_work<Frame>(scratch);
        transform(*state, frame);
        Zelvo_Hfnr_Mvdr(state, frame.spectra);
        frame_mean_q15 = find_gains(*state, frame, gains);
    }
    if (!beam_runs(*state) || state->update_count < kUpdatesBeforeGains) {
        std::fill_n(gains, state->bins, kMax16);
        state->mean_gain_q15 = kMax16;
    }
    if (mean_gain != nullptr) {
        *mean_gain = state->mean_gain_q15;
    }
    gains[kHfnrWord] = frame_mean_q15 > kMostlyKeptQ15 || state->levels.speech_db_q15 < kLoudSpeechDbQ15 ? 1 : 0;
    return 0;
}

}  // extern "C"

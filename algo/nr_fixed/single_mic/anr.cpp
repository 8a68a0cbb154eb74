// ANR's operations, its guards, and what the downlink keeps over a restart.
#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

AudioDnanrSwitch g_stAudioDnanrSwitch;

namespace {

constexpr int32_t kLastFrameCount = 0x7ffffffe;

constexpr int kDeepestMinGainIdx = 29;
constexpr int kHighestSpeechLevelThr = 81;
constexpr int kHighestNoiseFloor = 96;
constexpr int kAllTcsGainModes = 7;
constexpr int kHighestCepsParam = 80;
constexpr int kHighestPeriodDetectLevel = 4;

AnrCode check(const AnrTuning& tuning)
{
    const struct {
        bool failed;
        AnrCode code;
    } checks[] = {
        {tuning.minGainIdxNormal > kDeepestMinGainIdx, kAnrMinGainNormalOutOfRange},
        {tuning.minGainIdxQuiet > kDeepestMinGainIdx, kAnrMinGainQuietOutOfRange},
        {tuning.minGainIdxLoud > kDeepestMinGainIdx, kAnrMinGainLoudOutOfRange},
        {tuning.speechLevelThr > kHighestSpeechLevelThr, kAnrSpeechLevelThrOutOfRange},
        {tuning.noiseFloor > kHighestNoiseFloor, kAnrNoiseFloorOutOfRange},
        {tuning.tcsGainModes > kAllTcsGainModes, kAnrTcsGainModesOutOfRange},
        {tuning.cepsParam > kHighestCepsParam, kAnrCepsParamOutOfRange},
        {tuning.periodDetectLevel > kHighestPeriodDetectLevel, kAnrPeriodDetectLevelOutOfRange},
    };
    for (const auto& [failed, code] : checks) {
        if (failed) {
            return code;
        }
    }
    return kAnrOk;
}

template <typename State>
auto guards_of(State& s)
{
    return std::array{&s.head_guards[0],  &s.head_guards[1],       &s.vad.minima_guard, &s.vad.distances_guard,
                      &s.magnitude_guard, &s.gain_magnitude_guard, &s.snr_guard,        &s.prior_guard,
                      &s.tail_guards[0],  &s.tail_guards[1]};
}

// Calls visit(the state's, the record's, count) for all that a downlink keeps over a restart.
template <typename State, typename Visit>
void for_each_carried(State& s, AudioDnanrSwitch& r, Visit visit)
{
    visit(&s.mode.mode, &r.mode, 1);
    visit(&s.mode.confirmed, &r.confirmed_mode, 1);
    visit(&s.mode.quiet_frames, &r.quiet_frames, 1);
    visit(&s.mode.normal_frames, &r.normal_frames, 1);
    visit(&s.mode.noise_level_q16, &r.noise_level_q16, 1);
    visit(&s.mode.speech_level_q16, &r.speech_level_q16, 1);
    visit(&s.mode.loud_frames, &r.loud_frames, 1);
    visit(&s.mode.silent_frames, &r.silent_frames, 1);
    visit(&s.mode.speech_frames, &r.speech_frames, 1);
    visit(&s.mode.pause_frames, &r.pause_frames, 1);
    visit(s.delivered_noise, r.delivered_noise, s.band_count);
    visit(s.noise, r.noise, s.band_count);
    visit(s.pitch.voiced_ring, r.voiced_ring, kAnrVoicedRing);
    visit(s.snr_memory_q15, r.snr_memory_q15, s.band_count);
    visit(s.vad.background_db_q15, r.background_db_q15, 4);
    visit(&s.vad.steady.frames, &r.steady_frames, 1);
    visit(&s.vad.steady.previous_frames, &r.previous_steady_frames, 1);
    visit(&s.vad.steady.stalled_frames, &r.stalled_frames, 1);
    visit(s.vad.distances_q15, r.distances_q15, kAnrDistances);
    visit(s.vad.slow_minimum, r.slow_minimum, s.band_count);
}

void set_start_values(AudioAnrState& state)
{
    const bool wide = state.band_index == 1;
    state.tonal.threshold_q15 = state.tonal.reference_q15 = wide ? qn(48, 15) : qn(43, 15);
    state.tonal.highest_threshold_q15 = state.tonal.reference_q15 + qn(1, 15);
    state.tonal.lowest_threshold_q15 = state.tonal.reference_q15 - qn(3, 15);

    state.mode.low_weight_q15 = state.mode.high_weight_q15 = q15(0.685);
    state.mode.noise_level_q16 = anr_level_q16(20.0);
    state.mode.speech_level_q16 = anr_level_q16(60.0);
    std::ranges::fill(state.snr_memory_q15, qn(1, 15));
    std::ranges::fill(state.cepstrum_q15, qn(1, 15));
    state.vad.most_deviation = 2;
    state.vad.most_distance = 10;
    state.vad.tracked_keep_q15 = q15(0.88);
    state.pitch.low_band_count = 8;
    std::ranges::fill(state.noise_db_q15, db_q15(-80));
    state.post_gain.weight_q15 = kMax16;
}

// Returns 1 if the two microphones may be compared in this frame.
int16_t read_mic_management(AudioAnrState& state, const AudioCommonState& common, bool downlink)
{
    if (downlink || state.device_mode != kVoiceHandsFree || state.tuning.mcCouplingOn != 1 ||
        state.mode.confirmed == kAnrModeQuiet) {
        state.mic_changed = 0;  // an event lasts one frame, also the last one that was read
        return 1;
    }
    state.second_mic_chosen = common.mcState;
    state.mic_changed = common.mcEvent;
    return common.mcRefQuiet;
}

}  // namespace

void Zelvo_ANR_InitMemDetect(AudioAnrState* state)
{
    for (uint32_t* const guard : guards_of(*state)) {
        *guard = kGuardWord;
    }
}

int32_t Zelvo_ANR_MemErrDetect(const AudioAnrState* state)
{
    const auto intact = [](const uint32_t* guard) { return *guard == kGuardWord; };
    return std::ranges::all_of(guards_of(*state), intact) ? kAnrOk : kAnrGuardDamaged;
}

void zelvo_save_handle_to_global(const AudioAnrState* state)
{
    g_stAudioDnanrSwitch = {};
    for_each_carried(*state, g_stAudioDnanrSwitch, [](auto* own, auto* kept, int n) { std::copy_n(own, n, kept); });
    g_stAudioDnanrSwitch.saved = true;
}

void zelvo_load_global_to_handle(AudioAnrState* state)
{
    if (!g_stAudioDnanrSwitch.saved) {
        return;
    }
    for_each_carried(*state, g_stAudioDnanrSwitch, [](auto* own, auto* kept, int n) { std::copy_n(kept, n, own); });
    // The running window too: left at 0 it would pull the minimum down for 1.2 s.
    AnrVadState& vad = state->vad;
    std::ranges::copy(vad.slow_minimum, vad.window_minimum);
    for (auto& stored : vad.stored_minima) {
        std::ranges::copy(vad.slow_minimum, stored);
    }
    state->carried_over = 1;
}

int32_t AudioAnrInit(AudioAnrState* state, uint16_t band_index, int16_t downlink, int16_t device_mode)
{
    if (state == nullptr) {
        return kAnrNoState;
    }
    if (band_index > 1) {
        return kAnrBadBandIndex;
    }
    std::memset(state, 0, kAnrStateBytes);
    const bool wide = band_index == 1;
    state->band_index = static_cast<int16_t>(band_index);
    state->fft_length = wide ? 512 : 256;
    state->frame_length = wide ? 160 : 80;
    state->window_length = static_cast<int16_t>(state->frame_length * (downlink != 0 ? 2 : 3));
    state->band_count = wide ? kAnrMaxBands : kAnrNarrowBands;
    state->device_mode = device_mode;
    set_start_values(*state);
    Zelvo_ANR_InitMemDetect(state);
    return kAnrOk;
}

int32_t AudioAnrSetParams(AudioAnrState* state, const AudioAnrParams* params, int16_t downlink)
{
    if (state == nullptr || params == nullptr) {
        return state == nullptr ? kAnrNoState : kAnrNoArgument;
    }
    const AnrTuning tuning = anr_unpack_params(*params);
    if (const AnrCode code = check(tuning); code != kAnrOk) {
        return code;
    }
    state->tuning = tuning;
    if (downlink == 1 && g_audioHifiState == 1) {
        zelvo_load_global_to_handle(state);
    }
    return kAnrOk;
}

int32_t AudioAnrGetParams(const AudioAnrState* state, AudioAnrParams* params)
{
    if (state == nullptr || params == nullptr) {
        return state == nullptr ? kAnrNoState : kAnrNoArgument;
    }
    *params = anr_pack_params(state->tuning);
    return kAnrOk;
}

void AudioAnrSetEnTmnrNoiseGain(AudioAnrState* state, int16_t on)
{
    state->hand_over_on = on;
}

void anr_set_frame_switches(AudioAnrState* state, int8_t music, int8_t bypass)
{
    state->caller_plays_music = music;
    state->bypass = bypass;
}

void anr_set_tonal_peak_bin(AudioAnrState* state, int16_t bin)
{
    state->tonal_peak_bin = bin;
}

int32_t AudioAnrApply(AudioAnrState* state, AudioCommonState* common, int16_t* time_out, int32_t* spectrum_out,
                      int16_t* exponent_out, int16_t one, int8_t downlink, int16_t* hfnr_gains_q15, int8_t hfnr_on,
                      AudioMaintainTrace* trace, void* scratch)
{
    if (state == nullptr) {
        return kAnrNoState;
    }
    if (common == nullptr || spectrum_out == nullptr || exponent_out == nullptr || scratch == nullptr) {
        return kAnrNoArgument;
    }
    const bool uplink = downlink == 0;
    int16_t& mode_word = uplink ? common->eqWords.uplink : common->eqWords.downlink;
    mode_word = kAnrModeNormal;
    const int16_t couple_mics = read_mic_management(*state, *common, !uplink);
    state->frames = std::min(state->frames, kLastFrameCount - 1) + 1;
    state->downlink = downlink;
    if (Zelvo_ANR_MemErrDetect(state) != kAnrOk) {
        return kAnrGuardDamaged;
    }
    if (uplink && state->device_mode == kVoiceHeadset && common->windActive == 1 && state->tuning.windQuietClear == 1 &&
        state->mode.confirmed == kAnrModeQuiet) {
        common->windActive = 0;
    }

    Zelvo_ANR_Process(state, common, time_out, spectrum_out, exponent_out, one, downlink, couple_mics, &mode_word,
                      hfnr_gains_q15, hfnr_on, trace, scratch);

    if (!uplink) {
        zelvo_save_handle_to_global(state);
    } else if (state->device_mode == kVoiceHandsFree) {
        common->nrPower = state->noise_db_q15[0];
        common->nrPower2 = state->noise_db_q15[1];
    }
    return kAnrOk;
}

// ANR's operations, its guards, and what the downlink keeps over a restart.
#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

// One record for the whole process: each downlink frame that runs to its end replaces it, and a
// later state may start from it.
AudioDnanrSwitch g_stAudioDnanrSwitch;

namespace {

// The frame counter stops here and cannot overflow.
constexpr int32_t kLastFrameCount = 0x7ffffffe;

// Thresholds that live in the state. A tone's 64 correlations add up to more than this, by band index; the
// threshold moves between its two limits.
constexpr int32_t kTonalSumQ15[2] = {qn(43, 15), qn(48, 15)};
// The threshold starts at its reference and may rise by 1 or fall by 3: 40 to 44 around 43, 45 to
// 49 around 48.
constexpr int32_t kTonalSumRiseQ15 = qn(1, 15);
constexpr int32_t kTonalSumFallQ15 = qn(3, 15);
constexpr int16_t kMostShapeDeviation = 2;  // of a noise frame, for the second detector
constexpr int16_t kMostShapeDistance = 10;
constexpr int16_t kTrackedKeepQ15 = q15(0.88);  // of the magnitudes whose minima are sought

constexpr int kDeepestMinGainIdx = 29;
constexpr int kHighestSpeechLevelThr = 81;
constexpr int kHighestNoiseFloor = 96;
constexpr int kAllTcsGainModes = 7;
constexpr int kHighestCepsParam = 80;
constexpr int kHighestPeriodDetectLevel = 4;

// The limits themselves are allowed: a gain index of 29 passes, 30 does not. Nothing is written
// here, so a refused set leaves the state as it was.
int32_t check_params(const AnrTuning& tuning)
{
    return first_failure({
        {tuning.minGainIdxNormal > kDeepestMinGainIdx, kAnrMinGainNormalOutOfRange},
        {tuning.minGainIdxQuiet > kDeepestMinGainIdx, kAnrMinGainQuietOutOfRange},
        {tuning.minGainIdxLoud > kDeepestMinGainIdx, kAnrMinGainLoudOutOfRange},
        {tuning.speechLevelThr > kHighestSpeechLevelThr, kAnrSpeechLevelThrOutOfRange},
        {tuning.noiseFloor > kHighestNoiseFloor, kAnrNoiseFloorOutOfRange},
        {tuning.tcsGainModes > kAllTcsGainModes, kAnrTcsGainModesOutOfRange},
        {tuning.cepsParam > kHighestCepsParam, kAnrCepsParamOutOfRange},
        {tuning.periodDetectLevel > kHighestPeriodDetectLevel, kAnrPeriodDetectLevelOutOfRange},
    });
}

// A template so that one list serves both writing the guard words into a state and checking them
// in a const one.
template <typename State>
auto guards_of(State& s)
{
    return std::array{&s.headGuards[0],  &s.headGuards[1],      &s.vad.minimaGuard, &s.vad.distancesGuard,
                      &s.magnitudeGuard, &s.gainMagnitudeGuard, &s.snrGuard,        &s.priorGuard,
                      &s.tailGuards[0],  &s.tailGuards[1]};
}

// Calls visit(the state's, the record's, count) for all that a downlink keeps over a restart.
template <typename State, typename Visit>
void for_each_carried(State& s, AudioDnanrSwitch& r, Visit visit)
{
    // Both directions walk this one list, so what is saved and what is loaded cannot drift apart.
    // bandCount sets how much of a band array is copied and must be right before a load.
    visit(&s.mode.mode, &r.mode, 1);
    visit(&s.mode.confirmed, &r.confirmedMode, 1);
    visit(&s.mode.quietFrames, &r.quietFrames, 1);
    visit(&s.mode.normalFrames, &r.normalFrames, 1);
    visit(&s.mode.noiseLevelQ16, &r.noiseLevelQ16, 1);
    visit(&s.mode.speechLevelQ16, &r.speechLevelQ16, 1);
    visit(&s.mode.loudFrames, &r.loudFrames, 1);
    visit(&s.mode.silentFrames, &r.silentFrames, 1);
    visit(&s.mode.speechFrames, &r.speechFrames, 1);
    visit(&s.mode.pauseFrames, &r.pauseFrames, 1);
    visit(s.deliveredNoise, r.deliveredNoise, s.bandCount);
    visit(s.noise, r.noise, s.bandCount);
    visit(s.pitch.voicedRing, r.voicedRing, kAnrVoicedRing);
    visit(s.snrMemoryQ15, r.snrMemoryQ15, s.bandCount);
    visit(s.vad.backgroundDbQ15, r.backgroundDbQ15, anr::kOctaves);
    visit(&s.vad.steady.frames, &r.steadyFrames, 1);
    visit(&s.vad.steady.previousFrames, &r.previousSteadyFrames, 1);
    visit(&s.vad.steady.stalledFrames, &r.stalledFrames, 1);
    visit(s.vad.distancesQ15, r.distancesQ15, kAnrDistances);
    visit(s.vad.slowMinimum, r.slowMinimum, s.bandCount);
}

// Runs on a cleared state whose bandIndex is already set, since the tonal thresholds depend on it.
void set_start_values(AudioAnrState& state)
{
    state.tonal.thresholdQ15 = state.tonal.referenceQ15 = kTonalSumQ15[state.bandIndex];
    state.tonal.highestThresholdQ15 = state.tonal.referenceQ15 + kTonalSumRiseQ15;
    state.tonal.lowestThresholdQ15 = state.tonal.referenceQ15 - kTonalSumFallQ15;

    state.mode.lowWeightQ15 = state.mode.highWeightQ15 = q15(0.685);
    state.mode.noiseLevelQ16 = anr_level_q16(20.0);
    state.mode.speechLevelQ16 = anr_level_q16(60.0);
    std::ranges::fill(state.snrMemoryQ15, qn(1, 15));
    std::ranges::fill(state.cepstrumQ15, qn(1, 15));
    state.vad.mostDeviation = kMostShapeDeviation;
    state.vad.mostDistance = kMostShapeDistance;
    state.vad.trackedKeepQ15 = kTrackedKeepQ15;
    state.pitch.lowBandCount = 8;
    std::ranges::fill(state.noiseDbQ15, db_q15(-80));
    state.postGain.weightQ15 = kMax16;
}

// Returns 1 if the two microphones may be compared in this frame.
int16_t read_mic_management(AudioAnrState& state, const AudioCommonState& common, bool downlink)
{
    // In these cases the choice of the second microphone stays as it was and comparison is
    // allowed. Only a hands-free uplink with coupling on, and a confirmed mode other than quiet,
    // follows the common state.
    if (downlink || state.deviceMode != kVoiceHandsFree || state.tuning.mcCouplingOn != 1 ||
        state.mode.confirmed == kAnrModeQuiet) {
        state.micChanged = 0;  // an event lasts one frame, also the last one that was read
        return 1;
    }
    state.secondMicChosen = common.mcState;
    state.micChanged = common.mcEvent;
    return common.mcRefQuiet;
}

}  // namespace

void Zelvo_ANR_InitMemDetect(AudioAnrState* state)
{
    for (uint32_t* const guard : guards_of(*state)) {
        *guard = kGuardWord;
    }
}

// One changed word is enough to report damage; the code does not tell which one.
int32_t Zelvo_ANR_MemErrDetect(const AudioAnrState* state)
{
    const auto intact = [](const uint32_t* guard) { return *guard == kGuardWord; };
    return std::ranges::all_of(guards_of(*state), intact) ? kAnrOk : kAnrGuardDamaged;
}

void zelvo_save_handle_to_global(const AudioAnrState* state)
{
    // Cleared first, so that after a narrow-band save the upper entries hold 0 and not an older
    // wide-band state.
    g_stAudioDnanrSwitch = {};
    for_each_carried(*state, g_stAudioDnanrSwitch, [](auto* own, auto* kept, int n) { std::copy_n(own, n, kept); });
    g_stAudioDnanrSwitch.saved = true;
}

void zelvo_load_global_to_handle(AudioAnrState* state)
{
    // Before the first save the start values stay and carriedOver is not set.
    if (!g_stAudioDnanrSwitch.saved) {
        return;
    }
    for_each_carried(*state, g_stAudioDnanrSwitch, [](auto* own, auto* kept, int n) { std::copy_n(kept, n, own); });
    // The running window too: left at 0 it would pull the minimum down for 1.2 s.
    AnrVadState& vad = state->vad;
    std::ranges::copy(vad.slowMinimum, vad.windowMinimum);
    // Every stored window gets the carried minimum as well, so that no zeros from the init are
    // left among them.
    for (auto& stored : vad.storedMinima) {
        std::ranges::copy(vad.slowMinimum, stored);
    }
    state->carriedOver = 1;
}

int32_t AudioAnrInit(AudioAnrState* state, uint16_t band_index, int16_t downlink, int16_t device_mode)
{
    if (state == nullptr) {
        return kAnrNoState;
    }
    if (band_index > 1) {
        return kAnrBadBandIndex;
    }
    // Wipes the tuning and the guard words too, so parameters have to be set after this and the
    // guards are written at the end.
    std::memset(state, 0, kAnrStateBytes);
    const bool wide = band_index == 1;
    state->bandIndex = static_cast<int16_t>(band_index);
    state->fftLength = wide ? 512 : 256;
    state->frameLength = wide ? 160 : 80;
    // Two frames for the downlink and three for the uplink: 320 or 480 samples at 160 a frame,
    // both within the FFT length of 512; 160 or 240 at 80 a frame, within 256.
    state->windowLength = static_cast<int16_t>(state->frameLength * (downlink != 0 ? 2 : 3));
    state->bandCount = wide ? kAnrMaxBands : kAnrNarrowBands;
    state->deviceMode = device_mode;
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
    if (const int32_t code = check_params(tuning); code != kAnrOk) {
        return code;
    }
    state->tuning = tuning;
    // Needs the bandCount from AudioAnrInit. The load happens again at each accepted set in this
    // condition and replaces the running values with those last saved.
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
    // The caller must pass a state: this setter and the two below return no code.
    state->handOverOn = on;
}

void anr_set_frame_switches(AudioAnrState* state, int8_t music, int8_t bypass)
{
    state->callerPlaysMusic = music;
    state->bypass = bypass;
}

void anr_set_tonal_peak_bin(AudioAnrState* state, int16_t bin)
{
    state->tonalPeakBin = bin;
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
    // Set before the guards are tested, so a frame refused for damage still reports the normal
    // mode.
    mode_word = kAnrModeNormal;
    const int16_t couple_mics = read_mic_management(*state, *common, !uplink);
    // Clamped one below the last count before adding 1: 0x7ffffffd becomes 0x7ffffffe and stays
    // there.
    state->frames = std::min(state->frames, kLastFrameCount - 1) + 1;
    state->downlink = downlink;
    // Comes before the processing and the save below, so a state found damaged here does not reach
    // the record that a restart loads.
    if (Zelvo_ANR_MemErrDetect(state) != kAnrOk) {
        return kAnrGuardDamaged;
    }
    // Clears the flag in the common state itself, before the processing is given it.
    // mode.confirmed is still the value from before this frame.
    if (uplink && state->deviceMode == kVoiceHeadset && common->windActive == 1 && state->tuning.windQuietClear == 1 &&
        state->mode.confirmed == kAnrModeQuiet) {
        common->windActive = 0;
    }

    Zelvo_ANR_Process(state, common, time_out, spectrum_out, exponent_out, one, downlink, couple_mics, &mode_word,
                      hfnr_gains_q15, hfnr_on, trace, scratch);

    if (!uplink) {
        zelvo_save_handle_to_global(state);
    } else if (state->deviceMode == kVoiceHandsFree) {
        // Written for a hands-free uplink only; in other cases this function leaves both values as
        // they were.
        common->nrPower = state->noiseDbQ15[0];
        common->nrPower2 = state->noiseDbQ15[1];
    }
    return kAnrOk;
}

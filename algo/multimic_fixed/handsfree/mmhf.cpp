// The hands-free noise reducer's operations, its start values and its guards.
#include <cstddef>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

using State = AudioMmhfState;
// Init writes the guard words through this list and CheckMem compares them through it, so a guard
// added to the state must be added here too, or it is neither set nor checked.
constexpr uint32_t State::*kGuards[] = {
    &State::guard1,  &State::guard2,  &State::guard3,  &State::guard4,  &State::guard5,  &State::guard6,
    &State::guard7,  &State::guard8,  &State::guard9,  &State::guard10, &State::guard11, &State::guard12,
    &State::guard13, &State::guard14, &State::guard15, &State::guard16, &State::guard17, &State::guard18};

// Indexed by noiseSmoothIdx without a further test: CheckPara has to have accepted the block
// first.
constexpr int32_t kPresenceCapsQ31[] = {q31(0.995), q31(0.99), q31(0.98), q31(0.95)};
constexpr int kNoiseTiltDb = 30;  // of the allowed noise, from 0 Hz to the top
// In quarters of a dB, so 50 dB.
constexpr int kDeepestFloorQdb = 200;
constexpr int kMostLowCutGainDb = 6;
constexpr int kMostLowNoiseBoost = 8;

// Amplitude, not power: 20 dB give 0.1, or about 3277.
int32_t attenuation_q15(int db)
{
    return AudioCommonDb2Amp(static_cast<int16_t>(db), 1);
}

// Derives the stages' values from the block. It relies on lastBin, so Init has to set that first,
// and on ranges that SetParams has checked. What the reducer has learnt is not touched.
void store_params(AudioMmhfState& state, const AudioMmhfParams& params)
{
    state.params = params;
    state.params.unused = 0;

    Tuning& tuning = state.tuning;
    tuning.presenceCapQ31 = kPresenceCapsQ31[params.noiseSmoothIdx];
    // A step is 2^20 / 2^31 = 1/2048. The highest allowed, 204, gives 0.9996; 205 would pass 1.0
    // and no longer fit Q31.
    tuning.snrKeepQ31 = add32(q31(0.9), params.snrSmoothStep << 20);
    tuning.snrFloorQ15 = attenuation_q15(params.snrFloorHalfDb / 2);
    // The division drops the quarters: 83 counts as 20 dB, just as 80 does.
    tuning.firstPassFloorQ31 = shl32(attenuation_q15(params.preNrGainFloorQdb / 4), 16);
    // The first shift leaves whole units of Q15: 200 * 164 = 32800 gives 1, while 199 gives 32636
    // and so 0. The second shift brings that 1 to Q31.
    tuning.leastDiffuseWeightQ31 = (params.nrFloorSel * q15(0.005)) >> 15 << 16;
    tuning.pitchEmphasisQ15 = params.cepThreshPct * q15(0.01);
    // A floor of 0 dB is 32768 in Q15, one more than 16 bits hold, hence the saturation.
    tuning.gainFloorQ15 = sat16(attenuation_q15(params.mmGainFloorQdb / 4));
    tuning.mapDepthQ15 = sat16(attenuation_q15(params.gainMapFloorQdb / 4));
    tuning.levelRefDbQ8 = sat16(params.levelRefDb * 256);
    // Runs past the last bin to fill the vector kernels' padding; at 16 kHz the 260 entries are
    // just the array's length. With noiseRefDb at 60 the limit is 60 dB at bin 0, 45 dB halfway
    // and 30 dB at lastBin.
    for (int k = 0; k < state.lastBin + 4; ++k) {
        tuning.allowedNoiseDbQ8[k] = sat16(params.noiseRefDb * 256 - divide_q(kNoiseTiltDb * k, state.lastBin, 8));
    }
    const int16_t low_cut_db = params.lowCutGainDb;
    // Halving turns Q15 into Q14: 0 dB becomes 16384. A cut and a boost share the conversion, with
    // the sign passed separately.
    tuning.lowCutGainQ14 = AudioCommonDb2Amp(abs16(low_cut_db), low_cut_db <= 0) / 2;
}

// For whoever calls a stage before SetParams.
void store_default_params(AudioMmhfState& state)
{
    AudioMmhfParams params{};
    params.noiseSmoothIdx = 1;
    params.snrFloorHalfDb = 2 * 30;
    params.mmGainFloorQdb = 4 * 29;
    params.preNrGainFloorQdb = 4 * 20;
    params.gainMapFloorQdb = 4 * 25;
    params.levelRefDb = 100;
    params.noiseRefDb = 60;
    params.mmGainScale = 30;
    params.modeQuietNoiseDb = -60;
    params.modeLoudNoiseDb = -40;
    params.modeQuietSnrDb = 30;
    params.adjustNoiseCapDb = -65;
    params.adjustCepNoiseDb = -70;
    store_params(state, params);
    // These two come after store_params, which would overwrite them. They can't be had from the
    // block: 0.00625 is no whole percent, and 0.92 lies between two steps of 1/2048.
    state.tuning.snrKeepQ31 = q31(0.92);
    state.tuning.pitchEmphasisQ15 = q15(0.00625);
}

// Writes what must not start at 0; the rest relies on Init having cleared the state.
void set_start_values(AudioMmhfState& state)
{
    // The least value, as after a loud far end: six silent frames must pass before it reaches its
    // most.
    state.levels.echoFreeQ31 = state.levels.previousEchoFreeQ31 = q31(0.005);

    std::ranges::fill(state.noise.localSnrQ15, kOneQ15);
    std::ranges::fill(state.noise.globalSnrQ15, kOneQ15);
    std::ranges::fill(state.noise.presenceQ31, q31(0.75));

    // Every later score is a product with an earlier one, so one of them must not be 0.
    state.harmonics.unvoicedScoreQ31 = kMax32;
    state.harmonics.switchWeightQ31 = q31(1.0e-4);

    state.coherence.pauseTrackQ15 = state.coherence.fastTrackQ15 = kMax16;
    state.coherence.talkerShareQ31 = kMax32;

    std::ranges::fill(state.blockingFilter.varianceQ31, q31(0.1));
    std::ranges::fill(state.blockingFilter.processNoiseQ31, q31(0.0001));
    state.blocking.classifier.entropyVar = 40000;
    state.blocking.classifier.noiseTypeOut = state.blocking.noiseType = kNoiseUndecided;

    state.smoother.wideBand = is_wide(state);
    // Fills the whole array with the table's last value, then lays the table over its start, so
    // that quefrencies beyond the table keep that last value.
    std::ranges::fill(state.smoother.keepQ31, ZELVO_MMHF_CEP_fix.back());
    std::ranges::copy(ZELVO_MMHF_CEP_fix, state.smoother.keepQ31);

    state.floors.lowerDbQ15 = state.floors.upperDbQ15 = db_q15(-70);
    state.scene.noiseDbfsQ8 = db_q8(-40);
    state.scene.speechDbfsQ8 = db_q8(-30);
}

}  // namespace

// The level holds until the next call or the next Init, which clears it; SetParams leaves it
// alone.
void mmhf_set_reverb_level(AudioMmhfState* state, uint8_t level)
{
    state->reverbLevel = level;
}

extern "C" {

int32_t Zelvo_MMHF_CheckPara(const AudioMmhfParams* params)
{
    // Has to return first, since the whole list below is evaluated before first_failure is
    // entered.
    if (params == nullptr) {
        return kMmhfNoParams;
    }
    return first_failure({
        {params->abfEnable > 1, kMmhfAbfEnableOutOfRange},
        {outside(params->noiseSmoothIdx, 0, 3), kMmhfNoiseSmoothOutOfRange},
        {params->snrSmoothStep > 204, kMmhfSnrSmoothOutOfRange},
        {params->snrFloorHalfDb > 100, kMmhfSnrFloorOutOfRange},
        {params->mmGainFloorQdb > kDeepestFloorQdb, kMmhfGainFloorOutOfRange},
        {params->preNrGainFloorQdb > kDeepestFloorQdb, kMmhfPreNrFloorOutOfRange},
        {params->levelRefDb > 150, kMmhfLevelRefOutOfRange},
        {params->noiseRefDb > 100, kMmhfNoiseRefOutOfRange},
        {params->noiseRefDb >= params->levelRefDb, kMmhfNoiseRefNotBelowLevelRef},
        {params->nrFloorSel > 200, kMmhfFloorSelOutOfRange},
        {params->mmGainScale > 50, kMmhfGainScaleOutOfRange},
        {params->cepThreshPct > 200, kMmhfCepThreshOutOfRange},
        {params->gainMapFloorQdb > kDeepestFloorQdb, kMmhfGainMapFloorOutOfRange},
        {params->gainMapEnable > 1, kMmhfGainMapEnableOutOfRange},
    });
}

int32_t Zelvo_MMHF_CheckMem(const AudioMmhfState* state)
{
    if (state == nullptr) {
        return kMmhfNullPointer;
    }
    // One differing word is enough to fail. Memory that Init has not prepared fails as well, as
    // the words are not there yet.
    const auto intact = [state](uint32_t State::*guard) { return state->*guard == kGuardWord; };
    return std::ranges::all_of(kGuards, intact) ? kMmhfOk : kMmhfGuardDamaged;
}

int32_t AudioMmhfInit(AudioMmhfState* state, uint32_t band)
{
    if (const int32_t code = pointer_code(state, kMmhfNullPointer, kMmhfStateMisaligned); code != kMmhfOk) {
        return code;
    }
    // Tested before the state is cleared, so a refused call leaves an earlier state as it was. 32
    // kHz is refused too: its low band runs as band 1.
    if (band > kRateIndex16k) {
        return kMmhfUnknownBand;
    }
    // Clears the full size that callers reserve, which may be more than the record itself takes.
    std::memset(state, 0, kAudioMmhfStateBytes);
    state->frameLen = fixed_frame::geometry(static_cast<int32_t>(band)).frameLen;
    state->lastBin = band == kRateIndex16k ? kWideBins : kLowBins;
    set_start_values(*state);
    store_default_params(*state);
    for (uint32_t State::*const guard : kGuards) {
        state->*guard = kGuardWord;
    }
    state->tag = kInitialised;
    return kMmhfOk;
}

int32_t AudioMmhfSetParams(AudioMmhfState* state, const AudioMmhfParams* params)
{
    if (state == nullptr) {
        return kMmhfNullPointer;
    }
    // Either tag will do, so parameters can be changed between frames.
    if (state->tag != kInitialised && state->tag != kReady) {
        return kMmhfNotInitialised;
    }
    if (Zelvo_MMHF_CheckMem(state) != kMmhfOk) {
        return kMmhfGuardDamaged;
    }
    if (const int32_t code = Zelvo_MMHF_CheckPara(params); code != kMmhfOk) {
        return code;
    }
    // From here on the new values are in force. If one of the next two tests fails, the tag stays
    // as it was: after Init alone Apply keeps refusing, while a reducer that was ready goes on
    // with the new block.
    store_params(*state, *params);
    if (outside(params->lowCutGainDb, -kMostLowCutGainDb, kMostLowCutGainDb)) {
        return kMmhfLowCutGainOutOfRange;
    }
    if (params->lowNoiseBoost > kMostLowNoiseBoost) {
        return kMmhfLowNoiseBoostOutOfRange;
    }
    state->tag = kReady;
    return kMmhfOk;
}

int32_t AudioMmhfGetParams(const AudioMmhfState* state, AudioMmhfParams* params)
{
    if (state == nullptr || params == nullptr) {
        return state == nullptr ? kMmhfNullPointer : kMmhfNoParams;
    }
    if (Zelvo_MMHF_CheckMem(state) != kMmhfOk) {
        return kMmhfGuardDamaged;
    }
    if (state->tag != kReady) {
        return kMmhfParamsNotSet;
    }
    // Copies 26 of the 28 bytes. Whoever changes a block read here and passes it to SetParams must
    // fill in the other two.
    std::memcpy(params, &state->params, offsetof(AudioMmhfParams, lowCutLevelDb));
    return kMmhfOk;
}

int32_t AudioMmhfApply(AudioMmhfState* state, AudioCommonState* common, const int16_t* main_mic,
                       const int16_t* second_mic, const int16_t* reference, int16_t* out, void* scratch,
                       AudioMaintainTrace* trace)
{
    // Comes before the tests, so that a refused call also leaves an initialised trace.
    if (trace != nullptr) {
        AudioMaintainTraceInit(trace);
    }
    if (state == nullptr || common == nullptr || main_mic == nullptr || second_mic == nullptr || reference == nullptr ||
        out == nullptr) {
        return kMmhfNullPointer;
    }
    if (misaligned(state, 8)) {
        return kMmhfStateMisaligned;
    }
    if (scratch == nullptr || misaligned(scratch, 8)) {
        return kMmhfBadScratch;
    }
    // A refused call returns before the stages run, so it changes neither the state nor the shared
    // record.
    if (state->tag != kReady) {
        return kMmhfParamsNotSet;
    }
    if (Zelvo_MMHF_CheckMem(state) != kMmhfOk) {
        return kMmhfGuardDamaged;
    }
    Zelvo_MMHF_Process(state, common, main_mic, second_mic, reference, out, scratch, trace);
    // Taken over after the frame, so the first frame after Init works with 0.
    state->blocking.classifierThreshold = static_cast<uint8_t>(common->param.noiseTypeThr);
    common->nrPower = common->nrPower2 = state->floors.floorDbQ15;
    return kMmhfOk;
}

}  // extern "C"

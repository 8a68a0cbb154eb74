/*
 * Sets up, configures and checks the record that holds the fixed-point chain's common state. Init
 * zeroes the memory and fills in lengths, table pointers, start values and guard words; SetParam
 * then unpacks and checks a parameter block and derives gains, thresholds and filter coefficients
 * from it. GetParam packs the stored parameters again, and CheckMem looks for changed lengths and
 * guard words. Init must come first, since the rest builds on the rate index and start values it
 * stores.
 */
#include "algo/fixed_frame/common_state.h"

#include <algorithm>
#include <cstring>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

constexpr int16_t kUnityQ10 = 1024;
constexpr int32_t kStartLineNoiseDbQ11 = qn(-90, 11);
constexpr int16_t kStartPeakDbQ8 = qn(-10, 8);
constexpr int32_t kStartToneEnergy = 100000;
constexpr uint8_t kStartToneShareQ7 = qn(0.95, 7);
constexpr int32_t kStartEntropyVarQ23 = 40000;
constexpr uint8_t kNoScene = 10;
// Rounding moves a lower corner, and from 4 Hz down the crossover rings at full scale, as it does at half the rate.
constexpr int kLowestCrossoverHz = 20;
constexpr int kHighestCrossoverPercent = 49;  // of the rate
constexpr AudioCommonFrameLevel kNoPrediction = {.level = -1, .envelope = 16384};

// The downlink leaves an 8 kHz call at 16 kHz.
int32_t speaker_rate_hz(const AudioCommonState& state)
{
    return state.rateIndex == kRateIndex32k ? 32000 : 16000;
}

// Calls visit(guard) for each 32-bit guard that is checked.
template <typename State, typename Visit>
void for_each_guard(State& state, Visit visit)
{
    // Init writes and CheckMem compares through this one list, so a guard added here is covered by
    // both. State is a template parameter because the check has a const record.
    for (auto* guard : {&state.headGuard, &state.guardPair[0], &state.guardPair[1], &state.guard2, &state.guard5,
                        &state.guard3, &state.upPitch.guard, &state.dnPitch.guard, &state.dn.guard}) {
        visit(*guard);
    }
    for (auto& slot : state.mic) {
        visit(slot.guard);
    }
}

// A filter that is switched off keeps its rows.
void choose_high_passes(AudioCommonState& state, uint8_t uplink, uint8_t downlink)
{
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(state.rateIndex);
    state.hpfUpSel = uplink;
    if (uplink > 0) {
        state.hpfUpCoefA = (*geometry.highPassFeedbackQ20)[uplink - 1u].data();
        state.hpfUpCoefB = (*geometry.highPassNumeratorQ20)[uplink - 1u].data();
    }
    state.hpfDnSel = downlink;
    if (downlink > 0) {
        state.hpfDnCoefA = (*geometry.highPassFeedbackQ20)[downlink - 1u].data();
        state.hpfDnCoefB = (*geometry.highPassNumeratorQ20)[downlink - 1u].data();
    }
}

// ---- Init ----

void init_geometry(AudioCommonState& state)
{
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(state.rateIndex);
    state.frameLen = geometry.frameLen;
    state.fftLen = geometry.fftLen;
    state.win30Len = geometry.win30Len;
    state.win20Len = geometry.win20Len;
    state.analysisWin = geometry.analysis30Q15;
    state.synthesisWin = geometry.synthesis30Q15;
    state.sqrtHann20 = geometry.sqrtHann20Q15;
}

// enable and seed stay 0 from the memset: no noise is added before SetParam, and AudioCommonRand
// replaces the seed 0 by 1.
void init_comfort_noise(AudioCommonCnState& cn)
{
    cn.bandCount = kCommonCnCrossovers;
    std::ranges::fill(cn.bandGainQ10, kUnityQ10);
    cn.noisePow = kStartLineNoiseDbQ11;
    for (size_t k = 0; k < kCommonCnCrossovers; ++k) {
        cn.groups[k].feedbackQ20 = G_AUDIO_COMMON_CROSSOVER_FILTER_A_16K[k].data();
        cn.groups[k].highPassQ20 = G_AUDIO_COMMON_CROSSOVER_FILTER_B2H_16K[k].data();
        cn.groups[k].lowPassQ20 = G_AUDIO_COMMON_CROSSOVER_FILTER_B2L_16K[k].data();
    }
}

void init_measures(AudioCommonState& state)
{
    state.tone.energyThr = kStartToneEnergy;
    state.tone.ratioQ7 = kStartToneShareQ7;
    state.tone.enable = 1;
    state.tone.prevBin = state.tone.bin = -1;

    state.noiseTypeState.entropyVar = kStartEntropyVarQ23;
    state.noiseTypeState.unreadRatioQ15 = qn(1.3, 15);
    state.noiseTypeState.unreadWeightQ15 = q15(0.7);
    state.noiseTypeState.noiseTypeOut = kNoiseUndecided;

    // The powers start at the same number as the levels: as a power it is next to nothing.
    for (AudioCommonSubbandRmsState& levels : state.subbandRms) {
        std::ranges::fill(levels.bandDb, kSubbandStartDb);
        std::ranges::fill(levels.bandPow, kSubbandStartDb);
        levels.totalDb = levels.totalPow = levels.band3Db = levels.aDb = kSubbandStartDb;
    }
}

void init_words(AudioCommonState& state)
{
    state.mic2GainQ10 = state.mcRefQ10 = state.dnnWord = kUnityQ10;
    state.secondGainQ10 = kUnityQ10;
    state.nrClass = state.dnFlag = 1;
    state.dnnClass = kNoScene;
    state.dnPeakSmooth = kStartPeakDbQ8;
}

void init_biquads(AudioCommonState& state)
{
    for (AudioBiquadState* sections : {state.recvBq, state.recvBqNext, state.spkBq, state.spkBqNext}) {
        for (int k = 0; k < kCommonMaxBiquads; ++k) {
            // Needed even when no filter is set: the memset leaves b0 at 0, which would silence
            // the signal, while a fresh section has b0 = 1.
            AudioBiquadInit(&sections[k], speaker_rate_hz(state), 0);
        }
    }
}

// ---- SetParam ----

int16_t attenuation_q15(uint8_t steps_of_2_db)
{
    // Divides 1 by 10^(dB / 20), which keeps the exponent positive. Three steps are 6 dB: the
    // exponent is 0.3, the divisor about 1.995 and the result about 16423, half in Q15. Zero steps
    // would give 32768, which sat16 brings to 32767.
    return sat16(divide_q(32768, exp10_q15(divide_q(-2 * steps_of_2_db, -20, 15)), 15));
}

void set_tone_detector(AudioCommonToneState& tone, uint8_t config)
{
    // Config 0x53 gives strictness 5 and energy nibble 3: the share is 67 + (4915 >> 8) = 86, or
    // 0.67 in Q7, and the energy threshold 1 << 13 = 8192. Strictness 0 leaves the old share in
    // place.
    const int strictness = config >> 4;
    tone.enable = strictness != 0 ? 1 : 0;
    if (strictness != 0) {
        tone.ratioQ7 = static_cast<uint8_t>(67 + ((strictness * 983) >> 8));  // 0.52 + 0.03 for each step
    }
    tone.energyThr = 1 << ((config & 15) + 10);
}

void set_comfort_noise(AudioCommonCnState& cn, const AudioCommonParam& param, int16_t rate_index)
{
    cn.cnLevelDb = param.cnLevelDb;
    cn.cnLevelMax = param.cnLevelMax;
    cn.cnOffsetDb = param.cnOffsetDb;
    cn.cnStepIdx = param.cnStepIdx;
    cn.enable = param.cnLevelMax != 0 ? 1 : 0;
    for (int k = 0; k < kCommonCnCrossovers; ++k) {
        // 0x8421 picks entries 1, 2, 4 and 8, lowest band first. The mask also strips the sign
        // bits that the shift brings in from a negative value.
        cn.bandGainQ10[k] = G_AUDIO_COMMON_CN_GAINTAB[static_cast<size_t>(param.cnBandGainIdx >> (4 * k)) & 15];
    }
    // Four crossovers make five bands, but there are only four nibbles, so the top band borrows
    // the fourth gain. An 8 kHz call carries nothing above 4 kHz, so its top band gets 0.
    cn.bandGainQ10[kCommonCnCrossovers] =
        rate_index == kRateIndex8k ? int16_t{0} : cn.bandGainQ10[kCommonCnCrossovers - 1];
}

bool crossover_makes_sense(const AudioCommonParam& param)
{
    return param.xoverTypeMain <= kCrossoverLowPass && param.xoverTypeSecond <= kCrossoverLowPass &&
           (param.xoverTypeMain == kCrossoverNone || param.xoverTypeMain != param.xoverTypeSecond);
}

void set_second_speaker(AudioCommonState& state)
{
    const AudioCommonParam& param = state.param;
    state.secondGainQ10 = G_AUDIO_COMMON_GAINTAB[static_cast<size_t>(kGainTabZeroDb + param.secondGainIdx)];
    // xoverB1 serves the main speaker and xoverB2 the second. A type on the second alone decides
    // too: a high-pass there puts the low-pass in xoverB1.
    const bool main_is_low = param.xoverTypeMain == kCrossoverLowPass || param.xoverTypeSecond == kCrossoverHighPass;
    const int32_t rate_hz = speaker_rate_hz(state);
    // At 16 kHz the corner is held between 20 and 7840 Hz, at 32 kHz between 20 and 15680.
    const int32_t corner_hz =
        std::clamp<int32_t>(param.xoverFreq, kLowestCrossoverHz, rate_hz * kHighestCrossoverPercent / 100);
    AudioCommonCrossOverFilterCoefs(rate_hz, corner_hz, main_is_low ? state.xoverB1 : state.xoverB2,
                                    main_is_low ? state.xoverB2 : state.xoverB1, state.xoverA, 20);
}

}  // namespace

extern "C" {

// The caller's memory must hold at least audio_common_bytes(rate_index) bytes, as that many are
// zeroed.
int32_t AudioCommonInit(AudioCommonState* state, int16_t rate_index, int16_t device_mode)
{
    if (state == nullptr) {
        return kCommonNullState;
    }
    std::memset(static_cast<void*>(state), 0, audio_common_bytes(rate_index));
    // Stored before the helpers run: they read it to choose lengths, tables and the speaker rate.
    state->rateIndex = rate_index;
    state->deviceMode = device_mode;
    init_geometry(*state);
    // Gives the coefficient pointers a valid row, which they keep if SetParam later switches the
    // filters off.
    choose_high_passes(*state, 1, 1);
    init_comfort_noise(state->cn);
    init_measures(*state);
    init_words(*state);
    init_biquads(*state);

    for_each_guard(*state, [](uint32_t& guard) { guard = kGuardWord; });
    // Outside the shared list: CheckMem compares the two half words by hand and doesn't look at
    // guard4, guard6 and guard8.
    state->guard4 = state->guard6 = state->guard8 = kGuardWord;
    state->guard16 = state->guard7 = kGuardHalfWord;
    return kCommonOk;
}

int32_t AudioCommonSetParam(AudioCommonState* state, const AudioCommonPackedParam* packed)
{
    if (state == nullptr) {
        return kCommonNullState;
    }
    if (packed == nullptr) {
        return kCommonNullParams;
    }
    const AudioCommonParam param = unpack_common_param(*packed);
    // A refusal up to this point leaves the record as it was.
    if (const int32_t code = AudioCommonCheckParam(&param); code != kCommonOk) {
        return code;
    }
    state->param = param;
    if (param.stereoAttenEnable == 1) {
        state->mainAttenQ15 = attenuation_q15(param.mainAtten);
        state->secondAttenQ15 = attenuation_q15(param.secondAtten);
    }
    set_tone_detector(state->tone, param.toneCfg);
    choose_high_passes(*state, param.hpfUpSel, param.hpfDnSel);
    set_comfort_noise(state->cn, param, state->rateIndex);
    // Comes after the new parameters are stored and mostly applied. A refusal here spares only the
    // second speaker's gain and coefficients and the frame levels, which keep their old values.
    if (!crossover_makes_sense(param)) {
        return kCommonBadCrossover;
    }
    set_second_speaker(*state);
    state->upFrameLvl = state->dnFrameLvl = kNoPrediction;
    return kCommonOk;
}

// Comfort levels set by SetParam survive the round trip exactly, as unpacking yields only even
// ones.
int32_t AudioCommonGetParam(const AudioCommonState* state, AudioCommonPackedParam* packed)
{
    if (state == nullptr) {
        return kCommonNullState;
    }
    if (packed == nullptr) {
        return kCommonNullParams;
    }
    *packed = pack_common_param(state->param);
    return kCommonOk;
}

int32_t AudioCommonCheckMem(const AudioCommonState* state)
{
    if (state == nullptr) {
        return kCommonNullState;
    }
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(state->rateIndex);
    // The lengths are compared with those that belong to the stored rate, so an overwrite that
    // misses the guards but changes a length is still found.
    bool intact = state->rateIndex >= kRateIndex8k && state->rateIndex <= kRateIndex32k &&
                  state->frameLen == geometry.frameLen && state->fftLen == geometry.fftLen &&
                  state->win30Len == geometry.win30Len && state->win20Len == geometry.win20Len &&
                  state->guard16 == kGuardHalfWord && state->guard7 == kGuardHalfWord;
    for_each_guard(*state, [&](uint32_t guard) { intact = intact && guard == kGuardWord; });
    return intact ? kCommonOk : kCommonDamagedState;
}

}  // extern "C"

// TMNR's operations, the layout of its memory, and what it tells the rest of the chain.
#include <algorithm>
#include <cstring>

#include "algo/common/carver.h"
#include "algo/common/checks.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

// Init clears the caller's block, carves the per-bin vectors out of the space behind the state
// struct, sets start values and writes guard words between the groups. SetParams must then accept
// a parameter block before frames are run. For each frame Apply checks the guards, copies what the
// noise reducer needs from the shared record, runs it, and writes its levels and flags back to
// that record. The vectors are reached through pointers into the same block, so the state works
// only at the address where it was initialised.
const std::array<int32_t, 16> zelvo_tmnr_ild_ns_w = {32, 10, 13, 16, 19, 22, 26, 29, 32, 35, 38, 42, 45, 48, 51, 54};

namespace {

constexpr int kWeightBits = 5;
constexpr int32_t kLargestReportedRatioQ15 = qn(100, 15);
constexpr int16_t kLimiterModeBypassed = 2;

constexpr int32_t kFirstNoise = 25000;
constexpr uint32_t kFirstUncertaintyQ31 = q31(0.1);
constexpr int32_t kFirstSavedTapQ28 = qn(0.005, 28);
constexpr int16_t kFirstSpeechDifferenceQ15 = 26180;  // 19 dB

// Hands out vectors of one entry for each bin, or of several.
struct VectorCarver {
    // T is deduced from both the pointer and `first_value`, so a start value must have exactly the
    // vector's element type or the call won't compile.
    template <typename T>
    void take(T*& vector, size_t per_bin = 1, T first_value = 0)
    {
        vector = memory.take<T>(per_bin * entries * sizeof(T));
        std::fill_n(vector, per_bin * entries, first_value);
    }
    // Two values for each tap in each bin, then one uncertainty and one error power for each bin.
    // Every filter closes with a guard of its own, which uses up one slot of the guard list.
    void take(TmnrFilter& filter, size_t taps)
    {
        take(filter.tapsQ28, 2 * taps);
        take(filter.uncertaintyQ31, 1, kFirstUncertaintyQ31);
        take(filter.errorPower);
        guard();
    }
    // Slots fill in the order of the calls, with no bound check here: a further guard needs a
    // larger `kTmnrVectorGuards`, as the last slot is set apart from these.
    void guard() { *nextGuard++ = memory.take<uint32_t>(sizeof(uint32_t)); }

    Carver memory;
    size_t entries;
    uint32_t** nextGuard;
};

// 226 bytes for each bin, and less than 8 of padding for each of 33 vectors and each guard.
constexpr size_t vector_bytes(size_t bins)
{
    return 226 * (bins + 1) + 8 * (33 + kTmnrVectorGuards);
}
// A new vector must be added to the sum above as well, or these checks no longer prove that the
// carving fits.
static_assert(sizeof(AudioTmnrState) + vector_bytes(kTmnrNarrowBins) <= kAudioTmnrStateBytes[0]);
static_assert(sizeof(AudioTmnrState) + vector_bytes(kTmnrWideBins) <= kAudioTmnrStateBytes[1]);

void lay_out_vectors(AudioTmnrState& state, uint32_t state_bytes)
{
    TmnrVectors& v = state.perBin;
    // An FFT of 2 * bins points has bins + 1 distinct spectrum values, from DC up to and including
    // half the sampling rate.
    VectorCarver vectors = {carve(&state + 1, state_bytes - sizeof(state)), size_t(state.bins) + 1, v.guards};
    vectors.take(v.smoothedMain);
    vectors.take(v.smoothedSecond);
    vectors.take(v.differenceQ15);
    vectors.take(v.noiseDifferenceQ15);
    vectors.take(v.speechDifferenceQ15, 1, kFirstSpeechDifferenceQ15);
    vectors.guard();
    vectors.take(v.mainPower);
    vectors.take(v.secondPower);
    vectors.take(v.crossPower, 2);
    vectors.take(v.coherenceQ15);
    vectors.take(v.burst);
    vectors.guard();

    vectors.take(v.blocker, kTmnrTaps);
    vectors.take(v.canceller, kTmnrTaps);
    vectors.take(v.echoFilter, 1);
    vectors.take(v.savedBlockerTapsQ28, 2 * kTmnrTaps, kFirstSavedTapQ28);
    vectors.take(v.lastOutput, 2);
    vectors.take(v.lastReferences[0], 2);
    vectors.take(v.lastReferences[1], 2);
    vectors.take(v.outputMagnitude);
    vectors.take(v.referenceMagnitude);
    vectors.guard();

    vectors.take(v.slowNoise, 1, kFirstNoise);
    vectors.take(v.noise);
    vectors.take(v.presenceQ15);
    vectors.take(v.noiseKeepQ15);
    vectors.take(v.biasQ13, 1, qn(1, 13));
    vectors.guard();
    vectors.take(v.speech);
    vectors.take(v.residual);
    vectors.take(v.weightedSnrQ15, 1, qn(1, 15));
    vectors.guard();

    // The block's last word, where an overrun from the next block would come in.
    v.guards[kTmnrVectorGuards - 1] = reinterpret_cast<uint32_t*>(vectors.memory.end) - 1;
}

// Needs `bins` to be set and the block to be cleared, since whatever isn't named here starts at
// zero. The scene values hold only until SetParams replaces all settings.
void set_start_values(AudioTmnrState& state)
{
    state.settings.scene.gainFloorQ15 = 1034;  // -30 dB
    state.settings.scene.harmonicSmoothingQ15 = q15(0.5);
    for (auto& history : state.pitch.historyQ31) {
        std::ranges::fill(history, kHarmonicsFirstEvidence);
    }
    std::ranges::fill(state.filters.lowUncertaintyQ31, kFirstUncertaintyQ31);
    state.level.reliabilityQ15 = kMax16;
    state.judge.smoothedDbQ11 = qn(15, 11);
    state.gain.meanScaleQ31 = state.bins == kTmnrWideBins ? 4243968 : 8589824;  // 0.5 / 253, 0.5 / 125
    state.wind.leastBins = kTmnrFirstWindBins;
}

// A template so that Init gets writable pointers and CheckMem, from a const state, read-only ones.
template <typename State>
auto own_guards_of(State& s)
{
    return std::array{&s.headGuard, &s.settingsGuard, &s.pointersGuard, &s.tailGuards[0], &s.tailGuards[1]};
}

// Runs after the frame has been processed, as it reads that frame's results.
void publish_results(const AudioTmnrState& state, AudioCommonState& common)
{
    common.nrPower = common.nrPower2 = state.noise.levelDbQ15;
    common.nrClass = state.level.bypass != 0 ? kLimiterModeBypassed : int16_t{0};

    AudioCommonTmnrOut& out = common.tmnrOut;
    out.bypass = state.level.bypass;
    out.friction = state.friction.mainHoldFrames > 0 || state.friction.secondHoldFrames > 0 ? 1 : 0;
    // The table is in 1/32: weight 0 or 8 gives 32 / 32 = 1.0, weight 1 gives 10 / 32 = 0.31,
    // weight 15 gives 54 / 32 = 1.69. The index must stay within 0...15.
    out.gainSumQ15 = mul_shift(state.gain.sumQ15, zelvo_tmnr_ild_ns_w[state.settings.gainSumWeight], kWeightBits);
    // The limit comes before the weight, so a ratio of 250 counts as 100, and with weight 15 is
    // reported as 168.75.
    out.levelRatioQ15 = mul_shift(std::min(state.level.ratioQ15, kLargestReportedRatioQ15),
                                  zelvo_tmnr_ild_ns_w[state.settings.levelRatioWeight], kWeightBits);
}

}  // namespace

int32_t AudioTmnrInit(AudioTmnrState* state, int16_t rate_flag)
{
    if (state == nullptr) {
        return kTmnrNoArgument;
    }
    // Any flag but 1 gets the narrow layout, yet is stored as it came, so that SetParams can judge
    // it.
    const bool wide = rate_flag == 1;
    const uint32_t bytes = kAudioTmnrStateBytes[wide ? 1 : 0];
    std::memset(static_cast<void*>(state), 0, bytes);
    state->rateFlag = rate_flag;
    state->frameLength = wide ? 160 : 80;
    state->bins = wide ? kTmnrWideBins : kTmnrNarrowBins;
    state->fftLength = sat16(2 * state->bins);
    lay_out_vectors(*state, bytes);
    set_start_values(*state);

    // Written last, because the vector guards can be reached only once the layout has set their
    // pointers.
    const auto write = [](uint32_t* guard) { *guard = kGuardWord; };
    std::ranges::for_each(own_guards_of(*state), write);
    std::ranges::for_each(state->perBin.guards, write);
    return kTmnrOk;
}

// A pass means only that the guard words still hold their value; the data between them isn't
// examined.
int32_t AudioTmnrCheckMem(const AudioTmnrState* state)
{
    if (state == nullptr) {
        return kTmnrNoArgument;
    }
    // The pointers are followed only once the guards around them have been found whole.
    const auto intact = [](const uint32_t* guard) { return *guard == kGuardWord; };
    const bool whole =
        std::ranges::all_of(own_guards_of(*state), intact) && std::ranges::all_of(state->perBin.guards, intact);
    return whole ? kTmnrOk : kTmnrGuardDamaged;
}

int32_t AudioTmnrSetParams(AudioTmnrState* state, const AudioTmnrParams* params)
{
    if (state == nullptr) {
        return kTmnrNoArgument;
    }
    // Checked before anything is stored, so a refused block leaves the earlier parameters and
    // settings in force.
    if (const int32_t code = AudioTmnrCheckParams(params, state->rateFlag); code != kTmnrOk) {
        return code;
    }
    state->params = *params;
    // Replaces the settings as a whole, and with them any scene tuning set since the last call.
    state->settings = tmnr_settings_of(tmnr_unpack_params(*params));
    return kTmnrOk;
}

// Between Init and the first accepted SetParams this yields a block of zeros.
int32_t AudioTmnrGetParams(const AudioTmnrState* state, AudioTmnrParams* params)
{
    if (state == nullptr || params == nullptr) {
        return kTmnrNoArgument;
    }
    *params = state->params;
    return kTmnrOk;
}

AudioTmnrSceneTuning tmnr_scene_tuning(const AudioTmnrState* state)
{
    return state->settings.scene;
}

// Lasts until the next SetParams. The stored parameter block is left alone, so GetParams doesn't
// show the override.
void tmnr_set_scene_tuning(AudioTmnrState* state, const AudioTmnrSceneTuning& tuning)
{
    state->settings.scene = tuning;
}

int32_t AudioTmnrApply(AudioTmnrState* state, AudioCommonState* common, const int16_t* /*main_mic*/,
                       const int16_t* /*third_mic*/, const int16_t* /*second_mic*/, const int16_t* /*reference*/,
                       int16_t* /*out*/, AudioMaintainTrace* trace, void* scratch)
{
    // Done ahead of the checks, so that a refused frame doesn't leave the trace of an earlier one.
    if (trace != nullptr) {
        AudioMaintainTraceInit(trace);
    }
    if (common == nullptr || scratch == nullptr) {
        return kTmnrNoArgument;
    }
    // Also catches a null state. The check comes before the frame, so damage done while a frame is
    // processed is reported by the next call; on a refusal the shared record keeps its earlier
    // results.
    if (const int32_t code = AudioTmnrCheckMem(state); code != kTmnrOk) {
        return code;
    }
    // Both copies must be taken before the processing below, or it would work with the last
    // frame's echo state and scene class.
    state->echoState = common->aecState;
    state->sceneClass = common->dnnClass;
    state->frames = add32(state->frames, 1);
    TMNR_MMNR(state, common, trace, scratch);
    publish_results(*state, *common);
    return kTmnrOk;
}

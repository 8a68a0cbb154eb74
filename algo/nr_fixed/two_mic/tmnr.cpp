// TMNR's operations, the layout of its memory, and what it tells the rest of the chain.
#include <algorithm>
#include <cstring>

#include "algo/common/carver.h"
#include "algo/common/checks.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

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
    template <typename T>
    void take(T*& vector, size_t per_bin = 1, T first_value = 0)
    {
        vector = memory.take<T>(per_bin * entries * sizeof(T));
        std::fill_n(vector, per_bin * entries, first_value);
    }
    void take(TmnrFilter& filter, size_t taps)
    {
        take(filter.taps_q28, 2 * taps);
        take(filter.uncertainty_q31, 1, kFirstUncertaintyQ31);
        take(filter.error_power);
        guard();
    }
    void guard() { *next_guard++ = memory.take<uint32_t>(sizeof(uint32_t)); }

    Carver memory;
    size_t entries;
    uint32_t** next_guard;
};

// 226 bytes for each bin, and less than 8 of padding for each of 33 vectors and each guard.
constexpr size_t vector_bytes(size_t bins)
{
    return 226 * (bins + 1) + 8 * (33 + kTmnrVectorGuards);
}
static_assert(sizeof(AudioTmnrState) + vector_bytes(kTmnrNarrowBins) <= kAudioTmnrStateBytes[0]);
static_assert(sizeof(AudioTmnrState) + vector_bytes(kTmnrWideBins) <= kAudioTmnrStateBytes[1]);

void lay_out_vectors(AudioTmnrState& state, uint32_t state_bytes)
{
    TmnrVectors& v = state.v;
    VectorCarver vectors = {carve(&state + 1, state_bytes - sizeof(state)), size_t(state.bins) + 1, v.guards};
    vectors.take(v.smoothed_main);
    vectors.take(v.smoothed_second);
    vectors.take(v.difference_q15);
    vectors.take(v.noise_difference_q15);
    vectors.take(v.speech_difference_q15, 1, kFirstSpeechDifferenceQ15);
    vectors.guard();
    vectors.take(v.main_power);
    vectors.take(v.second_power);
    vectors.take(v.cross_power, 2);
    vectors.take(v.coherence_q15);
    vectors.take(v.burst);
    vectors.guard();

    vectors.take(v.blocker, kTmnrTaps);
    vectors.take(v.canceller, kTmnrTaps);
    vectors.take(v.echo_filter, 1);
    vectors.take(v.saved_blocker_taps_q28, 2 * kTmnrTaps, kFirstSavedTapQ28);
    vectors.take(v.last_output, 2);
    vectors.take(v.last_references[0], 2);
    vectors.take(v.last_references[1], 2);
    vectors.take(v.output_magnitude);
    vectors.take(v.reference_magnitude);
    vectors.guard();

    vectors.take(v.slow_noise, 1, kFirstNoise);
    vectors.take(v.noise);
    vectors.take(v.presence_q15);
    vectors.take(v.noise_keep_q15);
    vectors.take(v.bias_q13, 1, qn(1, 13));
    vectors.guard();
    vectors.take(v.speech);
    vectors.take(v.residual);
    vectors.take(v.weighted_snr_q15, 1, qn(1, 15));
    vectors.guard();

    // The block's last word, where an overrun from the next block would come in.
    v.guards[kTmnrVectorGuards - 1] = reinterpret_cast<uint32_t*>(vectors.memory.end) - 1;
}

void set_start_values(AudioTmnrState& state)
{
    state.settings.scene.gainFloorQ15 = 1034;  // -30 dB
    state.settings.scene.harmonicSmoothingQ15 = q15(0.5);
    for (auto& history : state.pitch.history_q31) {
        std::ranges::fill(history, kHarmonicsFirstEvidence);
    }
    std::ranges::fill(state.filters.low_uncertainty_q31, kFirstUncertaintyQ31);
    state.level.reliability_q15 = kMax16;
    state.judge.smoothed_db_q11 = qn(15, 11);
    state.gain.mean_scale_q31 = state.bins == kTmnrWideBins ? 4243968 : 8589824;  // 0.5 / 253, 0.5 / 125
    state.wind.least_bins = kTmnrFirstWindBins;
}

template <typename State>
auto own_guards_of(State& s)
{
    return std::array{&s.head_guard, &s.settings_guard, &s.pointers_guard, &s.tail_guards[0], &s.tail_guards[1]};
}

void publish_results(const AudioTmnrState& state, AudioCommonState& common)
{
    common.nrPower = common.nrPower2 = state.noise.level_db_q15;
    common.nrClass = state.level.bypass != 0 ? kLimiterModeBypassed : int16_t{0};

    AudioCommonTmnrOut& out = common.tmnrOut;
    out.bypass = state.level.bypass;
    out.friction = state.friction.main_hold_frames > 0 || state.friction.second_hold_frames > 0 ? 1 : 0;
    out.gainSum_q15 = mul_shift(state.gain.sum_q15, zelvo_tmnr_ild_ns_w[state.settings.gain_sum_weight], kWeightBits);
    out.levelRatio_q15 = mul_shift(std::min(state.level.ratio_q15, kLargestReportedRatioQ15),
                                   zelvo_tmnr_ild_ns_w[state.settings.level_ratio_weight], kWeightBits);
}

}  // namespace

int32_t AudioTmnrInit(AudioTmnrState* state, int16_t rate_flag)
{
    if (state == nullptr) {
        return kTmnrNoArgument;
    }
    const bool wide = rate_flag == 1;
    const uint32_t bytes = kAudioTmnrStateBytes[wide ? 1 : 0];
    std::memset(static_cast<void*>(state), 0, bytes);
    state->rate_flag = rate_flag;
    state->frame_length = wide ? 160 : 80;
    state->bins = wide ? kTmnrWideBins : kTmnrNarrowBins;
    state->fft_length = sat16(2 * state->bins);
    lay_out_vectors(*state, bytes);
    set_start_values(*state);

    const auto write = [](uint32_t* guard) { *guard = kGuardWord; };
    std::ranges::for_each(own_guards_of(*state), write);
    std::ranges::for_each(state->v.guards, write);
    return kTmnrOk;
}

int32_t AudioTmnrCheckMem(const AudioTmnrState* state)
{
    if (state == nullptr) {
        return kTmnrNoArgument;
    }
    // The pointers are followed only once the guards around them have been found whole.
    const auto intact = [](const uint32_t* guard) { return *guard == kGuardWord; };
    const bool whole =
        std::ranges::all_of(own_guards_of(*state), intact) && std::ranges::all_of(state->v.guards, intact);
    return whole ? kTmnrOk : kTmnrGuardDamaged;
}

int32_t AudioTmnrSetParams(AudioTmnrState* state, const AudioTmnrParams* params)
{
    if (state == nullptr) {
        return kTmnrNoArgument;
    }
    if (const int32_t code = AudioTmnrCheckParams(params, state->rate_flag); code != kTmnrOk) {
        return code;
    }
    state->params = *params;
    state->settings = tmnr_settings_of(tmnr_unpack_params(*params));
    return kTmnrOk;
}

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

void tmnr_set_scene_tuning(AudioTmnrState* state, const AudioTmnrSceneTuning& tuning)
{
    state->settings.scene = tuning;
}

int32_t AudioTmnrApply(AudioTmnrState* state, AudioCommonState* common, const int16_t* /*main_mic*/,
                       const int16_t* /*third_mic*/, const int16_t* /*second_mic*/, const int16_t* /*reference*/,
                       int16_t* /*out*/, AudioMaintainTrace* trace, void* scratch)
{
    if (trace != nullptr) {
        AudioMaintainTraceInit(trace);
    }
    if (common == nullptr || scratch == nullptr) {
        return kTmnrNoArgument;
    }
    if (const int32_t code = AudioTmnrCheckMem(state); code != kTmnrOk) {
        return code;
    }
    state->echo_state = common->aecState;
    state->scene_class = common->dnnClass;
    state->frames = add32(state->frames, 1);
    TMNR_MMNR(state, common, trace, scratch);
    publish_results(*state, *common);
    return kTmnrOk;
}

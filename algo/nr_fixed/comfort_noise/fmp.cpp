// FMP's operations, and which spectrum leaves it.
#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/comfort_noise/fmp_state.h"

namespace {

constexpr uint32_t kLastFrameCount = 0xFFFFFFEE;
constexpr int kHighestComfortLevel = 10;
constexpr int32_t kFirstComfortPower = fix::db_q15(-80);  // negative: the published level starts at its least

constexpr int kUpperBandStart = 512;  // words; bin 256 belongs to both halves, and the upper one has the last word
constexpr int kUpperBandWords = 514;

bool guards_intact(AudioFmpState& state)
{
    if (state.head_guards[0] != kGuardWord || state.head_guards[1] != kGuardWord ||
        state.middle_guard != kGuardHalfWord || state.second_middle_guard != kGuardHalfWord) {
        return false;
    }
    const uint32_t* const tail = fmp_tracks(state).tail_guards;
    if (tail[0] != kGuardWord || tail[1] != kGuardWord) {
        return false;
    }
    return state.band_index == 0 ||
           (fmp_wide_tracks(state).floor_guard == kGuardWord && fmp_wide_tracks(state).score_guard == kGuardWord);
}

void load_context(const AudioFmpState& state, const AudioCommonState& common, AudioFmpStruPara& para)
{
    auto& scratch = *static_cast<FmpScratch*>(para.scratch);
    para.comfort_level = scratch.comfort_level;
    para.aec_magnitude = scratch.aec_magnitude;
    para.reference_magnitude = scratch.reference_magnitude;
    para.nr_spectrum = scratch.nr_spectrum;
    para.aec_spectrum = scratch.aec_spectrum;
    para.nr_magnitude = scratch.nr_magnitude;
    para.fft_length = state.fft_length;
    para.scratch_base = para.scratch;
    std::copy_n(common.aecOut, state.fft_length + 2, para.aec_spectrum);
    std::copy_n(common.nrOut, state.fft_length + 2, para.nr_spectrum);
}

enum class Source { kCanceller, kReducer };

Source process_low_band(AudioFmpState& state, AudioCommonState& common, AudioFmpStruPara& para)
{
    if (para.aec_on == 0 || para.nr_on == 0) {
        return para.aec_on != 0 ? Source::kCanceller : Source::kReducer;
    }
    fmp_track_floor(state, common, para);
    if (state.skip_on != 0 && common.aecState == 1) {
        return Source::kCanceller;
    }
    if (state.skip_on == 0 || common.refQuiet != 1) {
        AudioFmpComfortNoise(&state, &common, &para);
    }
    return Source::kReducer;
}

void process_upper_band(AudioFmpState& state, const AudioCommonState& common, const AudioFmpStruPara& para,
                        int32_t* upper_out)
{
    const int32_t* const reduced = common.nrOut + kUpperBandStart;
    const int16_t out_exponent = common.fmpWords.outExp;
    if (para.aec_on == 0) {
        std::copy_n(reduced, kUpperBandWords, upper_out);
    } else if (para.nr_on == 0) {
        std::copy_n(common.aecOut + kUpperBandStart, kUpperBandWords, upper_out);
    } else if (common.aecWord == 1) {
        fmp_fill_upper_band(state, out_exponent, upper_out);
    } else {
        AudioCommonShr32Vec(reduced, kUpperBandWords, fix::sub16(common.nrOutExp, out_exponent), upper_out);
        fmp_track_upper_floor(state, reduced, common.nrOutExp, para);
    }
}

}  // namespace

int32_t AudioFmpInit(AudioFmpState* state, uint16_t band_index, int16_t device_mode)
{
    if (state == nullptr) {
        return kFmpNoArgument;
    }
    const bool wide = band_index != 0;
    std::memset(state, 0, fmp_state_bytes(band_index));
    state->band_index = wide ? 1 : 0;
    state->window_length = wide ? 320 : 160;
    state->frame_length = wide ? 160 : 80;
    state->fft_length = wide ? 512 : 256;
    state->band_count = wide ? kFmpWideBands : kFmpNarrowBands;
    state->band_edges = wide ? g_audioFmpBarkBandTab16K.data() : g_audioFmpBarkBandTab8K.data();
    state->device_mode = device_mode;

    std::fill_n(state->head_guards, 2, kGuardWord);
    state->middle_guard = state->second_middle_guard = kGuardHalfWord;
    std::fill_n(fmp_tracks(*state).tail_guards, 2, kGuardWord);
    if (wide) {
        fmp_wide_tracks(*state).floor_guard = fmp_wide_tracks(*state).score_guard = kGuardWord;
    }
    return kFmpOk;
}

int32_t AudioFmpSetParams(AudioFmpState* state, const AudioFmpParams* params)
{
    if (state == nullptr || params == nullptr) {
        return kFmpNoArgument;
    }
    if (params->comfort_noise_on > 1) {
        return kFmpSwitchOutOfRange;
    }
    if (params->comfort_level < 1 || params->comfort_level > kHighestComfortLevel) {
        return kFmpLevelOutOfRange;
    }
    if (params->pull_down < -1) {
        return kFmpPullDownOutOfRange;
    }
    state->comfort_noise_on = params->comfort_noise_on;
    state->comfort_level = params->comfort_level;
    state->skip_on = params->skip_on;
    state->pull_down = params->pull_down;
    state->speech_power = 0;
    state->comfort_power = kFirstComfortPower;
    return kFmpOk;
}

int32_t AudioFmpGetParams(const AudioFmpState* state, AudioFmpParams* params)
{
    if (state == nullptr || params == nullptr) {
        return kFmpNoArgument;
    }
    *params = {.comfort_noise_on = static_cast<uint8_t>(state->comfort_noise_on),
               .comfort_level = static_cast<uint8_t>(state->comfort_level),
               .skip_on = static_cast<int8_t>(state->skip_on),
               .pull_down = static_cast<int8_t>(state->pull_down)};
    return kFmpOk;
}

int32_t AudioFmpStruParaInit(AudioFmpStruPara* para, int8_t aec_on, int8_t nr_on, void* scratch,
                             AudioMaintainTrace* trace)
{
    if (para == nullptr) {
        return kFmpNoArgument;
    }
    *para = {};
    para->aec_on = aec_on;
    para->nr_on = nr_on;
    para->scratch = scratch;
    para->trace = trace;
    return kFmpOk;
}

void AudioFmpProcess(AudioFmpState* state, AudioCommonState* common, int32_t* out, AudioFmpStruPara* para)
{
    load_context(*state, *common, *para);
    const Source source = process_low_band(*state, *common, *para);
    if (out == nullptr) {
        return;
    }
    // Only now: `out` may be the microphone's spectrum, which the floor has been reading.
    std::copy_n(source == Source::kCanceller ? para->aec_spectrum : para->nr_spectrum, state->fft_length + 2, out);
    common->fmpWords.outExp = source == Source::kCanceller ? common->aecOutExp : common->nrOutExp;
    if (common->rateIndex == kRateIndex32k && state->band_index == 1) {
        process_upper_band(*state, *common, *para, out + kUpperBandStart);
    }
}

int32_t AudioFmpApply(AudioFmpState* state, AudioCommonState* common, int8_t anr_on, int32_t* out,
                      AudioFmpStruPara* para)
{
    if (state == nullptr || common == nullptr || para == nullptr || para->scratch == nullptr) {
        return kFmpNoArgument;
    }
    state->frames = std::min(state->frames, kLastFrameCount - 1) + 1;
    if (!guards_intact(*state)) {
        return kFmpGuardDamaged;
    }
    state->anr_on = anr_on == 1 ? 1 : 0;
    AudioFmpProcess(state, common, out, para);
    return kFmpOk;
}

// FMP's operations, and which spectrum leaves it.
#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/comfort_noise/fmp_state.h"

namespace {

// Frame counting stops here instead of wrapping to 0, because small counts select the start-up
// estimate in noise_floor.cpp and block the slow rise.
constexpr uint32_t kLastFrameCount = 0xFFFFFFEE;
constexpr int kHighestComfortLevel = 10;
constexpr int32_t kFirstComfortPower = fix::db_q15(-80);  // negative: the published level starts at its least

constexpr int kUpperBandStart = 512;  // words; bin 256 belongs to both halves, and the upper one has the last word
// 257 complex bins, 256 to 512, so the upper half ends at word 1026, the 32 kHz transform length
// plus 2.
constexpr int kUpperBandWords = 514;

bool guards_intact(AudioFmpState& state)
{
    if (state.headGuards[0] != kGuardWord || state.headGuards[1] != kGuardWord || state.middleGuard != kGuardHalfWord ||
        state.secondMiddleGuard != kGuardHalfWord) {
        return false;
    }
    const uint32_t* const tail = fmp_tracks(state).tailGuards;
    if (tail[0] != kGuardWord || tail[1] != kGuardWord) {
        return false;
    }
    // The narrow layout has no such guards. At 8 kHz these offsets hold weightedSpeech[3] and
    // quieterFrames[7], so the band index must be tested first.
    return state.bandIndex == 0 ||
           (fmp_wide_tracks(state).floorGuard == kGuardWord && fmp_wide_tracks(state).scoreGuard == kGuardWord);
}

// Points the context into the scratch memory and copies both low-band spectra there, so comfort
// noise can be written without touching `nrOut`. The copy is 258 or 514 words; at 32 kHz the upper
// half stays in the common state and is read from there.
void load_context(const AudioFmpState& state, const AudioCommonState& common, AudioFmpStruPara& para)
{
    auto& scratch = *static_cast<FmpScratch*>(para.scratch);
    para.comfortLevel = scratch.comfortLevel;
    para.aecMagnitude = scratch.aecMagnitude;
    para.referenceMagnitude = scratch.referenceMagnitude;
    para.nrSpectrum = scratch.nrSpectrum;
    para.aecSpectrum = scratch.aecSpectrum;
    para.nrMagnitude = scratch.nrMagnitude;
    para.fftLength = state.fftLength;
    para.scratchBase = para.scratch;
    std::copy_n(common.aecOut, state.fftLength + 2, para.aecSpectrum);
    std::copy_n(common.nrOut, state.fftLength + 2, para.nrSpectrum);
}

enum class Source { kCanceller, kReducer };

// Tells which spectrum leaves. The floor moves only when both stages are on; with both off the
// reducer's spectrum is handed on.
Source process_low_band(AudioFmpState& state, AudioCommonState& common, AudioFmpStruPara& para)
{
    if (para.aecOn == 0 || para.nrOn == 0) {
        return para.aecOn != 0 ? Source::kCanceller : Source::kReducer;
    }
    // Comes before the skip tests, so a skipped frame still moves the floor, publishes its levels
    // and decides the hold that the upper band reads.
    fmp_track_floor(state, common, para);
    if (state.skipOn != 0 && common.aecState == 1) {
        return Source::kCanceller;
    }
    if (state.skipOn == 0 || common.refQuiet != 1) {
        AudioFmpComfortNoise(&state, &common, &para);
    }
    return Source::kReducer;
}

// Needs `outExp` and, with both stages on, `para.hold` from the low band of the same frame. The
// two plain copies need no shift, since `outExp` is then the exponent of the very spectrum they
// copy.
void process_upper_band(AudioFmpState& state, const AudioCommonState& common, const AudioFmpStruPara& para,
                        int32_t* upper_out)
{
    const int32_t* const reduced = common.nrOut + kUpperBandStart;
    const int16_t out_exponent = common.fmpWords.outExp;
    if (para.aecOn == 0) {
        std::copy_n(reduced, kUpperBandWords, upper_out);
    } else if (para.nrOn == 0) {
        std::copy_n(common.aecOut + kUpperBandStart, kUpperBandWords, upper_out);
    } else if (common.aecWord == 1) {
        fmp_fill_upper_band(state, out_exponent, upper_out);
    } else {
        // The low band may have left with the canceller's exponent, and one exponent must serve
        // the whole output. With nrOutExp 4 and outExp 5 the shift is -1, and a word of 200
        // becomes 400.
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
    // Must be set before `fmp_tracks` is called below, which picks the narrow or wide layout by
    // it.
    state->bandIndex = wide ? 1 : 0;
    state->windowLength = wide ? 320 : 160;
    state->frameLength = wide ? 160 : 80;
    state->fftLength = wide ? 512 : 256;
    state->bandCount = wide ? kFmpWideBands : kFmpNarrowBands;
    state->bandEdges = wide ? g_audioFmpBarkBandTab16K.data() : g_audioFmpBarkBandTab8K.data();
    state->deviceMode = device_mode;

    std::fill_n(state->headGuards, 2, kGuardWord);
    state->middleGuard = state->secondMiddleGuard = kGuardHalfWord;
    std::fill_n(fmp_tracks(*state).tailGuards, 2, kGuardWord);
    if (wide) {
        fmp_wide_tracks(*state).floorGuard = fmp_wide_tracks(*state).scoreGuard = kGuardWord;
    }
    return kFmpOk;
}

int32_t AudioFmpSetParams(AudioFmpState* state, const AudioFmpParams* params)
{
    // All checks precede the first write, so a rejected set leaves the stored parameters whole.
    if (state == nullptr || params == nullptr) {
        return kFmpNoArgument;
    }
    if (params->comfortNoiseOn > 1) {
        return kFmpSwitchOutOfRange;
    }
    if (params->comfortLevel < 1 || params->comfortLevel > kHighestComfortLevel) {
        return kFmpLevelOutOfRange;
    }
    if (params->pullDown < -1) {
        return kFmpPullDownOutOfRange;
    }
    state->comfortNoiseOn = params->comfortNoiseOn;
    state->comfortLevel = params->comfortLevel;
    state->skipOn = params->skipOn;
    state->pullDown = params->pullDown;
    // Each accepted call restarts the smoothing of the published levels, but leaves the floor
    // itself as it is.
    state->speechPower = 0;
    state->comfortPower = kFirstComfortPower;
    return kFmpOk;
}

int32_t AudioFmpGetParams(const AudioFmpState* state, AudioFmpParams* params)
{
    if (state == nullptr || params == nullptr) {
        return kFmpNoArgument;
    }
    *params = {.comfortNoiseOn = static_cast<uint8_t>(state->comfortNoiseOn),
               .comfortLevel = static_cast<uint8_t>(state->comfortLevel),
               .skipOn = static_cast<int8_t>(state->skipOn),
               .pullDown = static_cast<int8_t>(state->pullDown)};
    return kFmpOk;
}

int32_t AudioFmpStruParaInit(AudioFmpStruPara* para, int8_t aec_on, int8_t nr_on, void* scratch,
                             AudioMaintainTrace* trace)
{
    if (para == nullptr) {
        return kFmpNoArgument;
    }
    *para = {};
    para->aecOn = aec_on;
    para->nrOn = nr_on;
    para->scratch = scratch;
    para->trace = trace;
    return kFmpOk;
}

void AudioFmpProcess(AudioFmpState* state, AudioCommonState* common, int32_t* out, AudioFmpStruPara* para)
{
    load_context(*state, *common, *para);
    const Source source = process_low_band(*state, *common, *para);
    // Without an output the floor has still moved, but `outExp` keeps its old value and the upper
    // band is not touched.
    if (out == nullptr) {
        return;
    }
    // Only now: `out` may be the microphone's spectrum, which the floor has been reading.
    std::copy_n(source == Source::kCanceller ? para->aecSpectrum : para->nrSpectrum, state->fftLength + 2, out);
    // Has to be stored before the upper band, which scales its words to it.
    common->fmpWords.outExp = source == Source::kCanceller ? common->aecOutExp : common->nrOutExp;
    if (common->rateIndex == kRateIndex32k && state->bandIndex == 1) {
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
    // The frame has been counted by now, but nothing else has changed: neither the floor nor `out`
    // is written after damage.
    if (!guards_intact(*state)) {
        return kFmpGuardDamaged;
    }
    state->anrOn = anr_on == 1 ? 1 : 0;
    AudioFmpProcess(state, common, out, para);
    return kFmpOk;
}

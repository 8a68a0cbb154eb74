// MMHES's operations, its memory and its start values.
#include <algorithm>
#include <cstring>

#include "algo/common/carver.h"
#include "algo/common/checks.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;

namespace {

constexpr int32_t kFirstEstimatorGainQ15 = 32727;  // nearly 1.0

// Calls visit(pointer, entries) for each vector behind the record.
template <typename Visit>
constexpr void for_each_vector(AudioMmhesState& s, size_t bins, Visit visit)
{
    // The pointers come in by reference, so that visit can set them as well as read their entry
    // type. The calls run in the order written, which is therefore the order of the vectors in
    // memory.
    const auto all = [&](size_t entries, auto*&... pointers) { (visit(pointers, entries), ...); };
    MmhesCalibration& c = s.calibration;
    MmhesReference& r = s.reference;
    MmhesEstimator& e = s.estimator;
    all(bins + 1, s.mainMagnitude);
    all(bins, c.main.floor, c.main.noise, c.second.floor, c.second.noise, c.gainsQ20, s.choice.noiseAtChange);
    all(bins, r.mainPower, r.leak.uncertaintyQ31, r.leak.errorPower, r.canceller.uncertaintyQ31, r.canceller.errorPower,
        r.mainNoise, r.magnitude, r.scaleQ25, r.leftNoise, r.scaledMagnitude, r.biasQ13);
    all(2 * bins, r.crossPower, r.transferQ15, r.earlier[0], r.earlier[1]);
    all(2 * bins * kMmhesTaps, r.tapsQ28);
    all(bins, e.smoothed, e.noise, e.posteriorQ15, e.presenceQ15, e.slowNoise, e.slowPosteriorQ15, e.gainQ15);
    all(bins, s.gains.noise, s.gains.previousNoise, s.gains.previousSpeech);
}

// Walks the same list as AudioMmhesInit, but over an empty record at compile time: the pointers
// are null and lend only their entry type to sizeof. Each vector is rounded up by itself, not just
// the sum.
consteval size_t bytes_needed(size_t bins)
{
    AudioMmhesState state{};
    size_t bytes = sizeof(state);
    for_each_vector(state, bins, [&](auto* vector, size_t entries) {
        bytes += align8(static_cast<uint32_t>(entries * sizeof(*vector)));
    });
    return bytes;
}
// Callers allocate by the two published sizes. A new or longer vector that no longer fits stops
// the build here, instead of running over the caller's block.
static_assert(bytes_needed(kMmhesMaxBins / 2) <= kAudioMmhesStateBytes[0]);
static_assert(bytes_needed(kMmhesMaxBins) <= kAudioMmhesStateBytes[1]);

// Needs bins to be set and the vectors to be carved, since it writes through their pointers. What
// it doesn't name starts at the zero that AudioMmhesInit's memset left.
void set_start_values(AudioMmhesState& state)
{
    const int bins = state.bins;
    std::ranges::fill(state.voice.evidenceQ31, kHarmonicsFirstEvidence);
    state.voice.slowLevelQ16 = qn(40, 16);

    std::copy_n(ZELVO_MMHES_MIC_CALIB_GAIN_OFF_LINE.begin(), bins, state.calibration.gainsQ20);
    state.calibration.disagreeingBandsQ8 = qn(5, 8);
    state.calibration.diffuseNoise = true;

    std::ranges::fill(state.wind.secondEvidenceQ31, kHarmonicsFirstEvidence);
    std::ranges::fill(state.wind.slowCoherenceQ15, kMax16);

    state.choice.method = kMmhesDual;
    state.choice.mainSpeechQ11 = qn(85, 11);
    state.choice.secondSpeechQ11 = qn(80, 11);

    std::fill_n(state.reference.leak.uncertaintyQ31, bins, q31(0.1));
    std::fill_n(state.reference.canceller.uncertaintyQ31, bins, q31(0.1));
    std::fill_n(state.reference.scaleQ25, bins, qn(1, 25));
    std::fill_n(state.reference.biasQ13, bins, int16_t{qn(1, 13)});

    // kMax16 stands for 1.0, which Q15 can't hold in 16 bits. The two values below start at 32727
    // / 32768, or 0.9987.
    std::fill_n(state.estimator.posteriorQ15, bins, kMax16);
    std::fill_n(state.estimator.slowPosteriorQ15, bins, kFirstEstimatorGainQ15);
    std::fill_n(state.estimator.gainQ15, bins, kFirstEstimatorGainQ15);

    state.modes.noiseDbQ16 = qn(20, 16);
    state.modes.speechDbQ16 = qn(60, 16);
}

bool guards_intact(const AudioMmhesState& state)
{
    return state.headGuards[0] == kGuardHalfWord && state.headGuards[1] == kGuardHalfWord &&
           state.tailGuards[0] == kGuardHalfWord && state.tailGuards[1] == kGuardHalfWord;
}

}  // namespace

// AudioMmhesInit clears 78120 bytes for rate flag 1 and 46600 for flag 0, so a block that is to
// get flag 1 has to be sized with 16000.
uint32_t AudioMmhesGetSize(int32_t rate_hz)
{
    return kAudioMmhesStateBytes[rate_hz == 16000 ? 1 : 0];
}

int32_t AudioMmhesInit(AudioMmhesState* state, uint16_t rate_flag, int16_t /*device_mode*/)
{
    if (const int32_t code = pointer_code(state, kMmhesNullPointer, kMmhesStateMisaligned); code != kMmhesOk) {
        return code;
    }
    if (rate_flag > 1) {
        return kMmhesBadRateFlag;
    }
    const uint32_t bytes = kAudioMmhesStateBytes[rate_flag];
    // Clears the vectors along with the record. Both tests come first, so that a refused call
    // leaves the block as it was.
    std::memset(state, 0, bytes);
    state->rateFlag = static_cast<int16_t>(rate_flag);
    state->bins = rate_flag == 1 ? kMmhesMaxBins : kMmhesMaxBins / 2;

    // The vectors begin right behind the record, and the record keeps their absolute addresses.
    // That is why a copy of the block elsewhere would still point into the old one.
    Carver memory = carve(state + 1, bytes - sizeof(*state));
    for_each_vector(*state, static_cast<size_t>(state->bins), [&]<typename Entry>(Entry*& vector, size_t entries) {
        vector = memory.take<Entry>(entries * sizeof(Entry));
    });
    set_start_values(*state);
    state->settings = mmhes::default_settings();
    state->initialised = 1;
    std::ranges::fill(state->headGuards, kGuardHalfWord);
    std::ranges::fill(state->tailGuards, kGuardHalfWord);
    return kMmhesOk;
}

int32_t AudioMmhesSetParams(AudioMmhesState* state, const AudioMmhesParams* params)
{
    if (state == nullptr || params == nullptr) {
        return state == nullptr ? kMmhesNullPointer : kMmhesNoParams;
    }
    // Tested before the guards, so that a block of zeros is reported as not initialised and not as
    // damaged.
    if (state->initialised != 1) {
        return kMmhesNotInitialised;
    }
    if (!guards_intact(*state)) {
        return kMmhesGuardDamaged;
    }
    if (state->rateFlag != 0 && state->rateFlag != 1) {
        return kMmhesBadRateFlag;
    }
    // The whole set is judged before any of it is used. Only the settings are replaced: estimates
    // and smoothed values carry on, so the parameters can change between two frames.
    const int32_t code = mmhes::check(*params);
    if (code == kMmhesOk) {
        state->settings = mmhes::settings_of(mmhes_unpack_params(*params));
    }
    return code;
}

int32_t AudioMmhesGetParams(const AudioMmhesState* state, AudioMmhesParams* params)
{
    if (state == nullptr || params == nullptr) {
        return state == nullptr ? kMmhesNullPointer : kMmhesNoParams;
    }
    if (!guards_intact(*state)) {
        return kMmhesGuardDamaged;
    }
    *params = mmhes_pack_params(mmhes::tuning_of(state->settings));
    return kMmhesOk;
}

int32_t AudioMmhesApply(AudioMmhesState* state, AudioCommonState* common, int16_t* out, AudioMaintainTrace* trace,
                        void* scratch)
{
    // Comes before the tests, so that a refused call doesn't leave the last frame's trace behind.
    if (trace != nullptr) {
        AudioMaintainTraceInit(trace);
    }
    if (state == nullptr || common == nullptr || out == nullptr) {
        return kMmhesNullPointer;
    }
    if (misaligned(state, 8)) {
        return kMmhesStateMisaligned;
    }
    if (scratch == nullptr || misaligned(scratch, 8)) {
        return kMmhesBadScratch;
    }
    // The last test before the frame's work: up to here neither the state nor the common block has
    // been changed.
    if (!guards_intact(*state)) {
        return kMmhesGuardDamaged;
    }
    AudioMmhesProcess(state, common, trace, scratch);
    return kMmhesOk;
}

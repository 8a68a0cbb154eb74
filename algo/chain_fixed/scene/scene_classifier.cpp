/*
 * Turns the two microphones' spectra into a window of band features, and the window into a scene
 * class. zelvo_dnn_getfeat_HiFi runs for every frame: it forgets the scene after enough quiet,
 * skips frames in which the talker leads, and otherwise appends 16 features. Once ten new frames
 * are in, the caller runs zelvo_dnn_apply, which normalises the window in place and takes the
 * class with the highest score. AudioDnnInit must come first, since it sets the guard words that
 * zelvo_dnn_apply checks. The tunings are only stored, checked and returned here.
 */
#include "algo/chain_fixed/scene/scene_classifier.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "algo/chain_fixed/scene/model.h"
#include "algo/common/bit_fields.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// Band b takes the bins from 3 + 4b to 6 + 4b: band 5 has 23 to 26. The two lowest bins and the
// one above them are left out.
constexpr int kFirstBin = 3;
constexpr int kBinsPerFeature = 4;
constexpr int kBins = kDnnFeatures * kBinsPerFeature;  // up to 2 kHz
constexpr int kAmplitudeBits = 13;
constexpr int32_t kFeatureQ = 15;

constexpr int32_t kQuietAmplitudeSum = 44800000;  // white noise of about -74 dBFS
constexpr int32_t kQuietFrames = 50;
// One step of dnnFeatCfg, against a sum over 64 bins in Q15. The highest setting, 255, gives
// 261120 or about 8, a mean lead of 0.12 a bin.
constexpr int32_t kTalkerThresholdUnit = 1024;
constexpr int32_t kTalkerHoldFrames = 50;

constexpr int kLowestHarmonicWeightStep = -10;  // no packed tuning is below 0
constexpr size_t kTuningsOfSetB = std::extent_v<decltype(AudioDnnSetB::tunings)>;

using Amplitudes = std::array<int32_t, kBins>;

AudioDnnTuning unpack(const AudioDnnPackedTuning& packed)
{
    // The widest field has 7 bits, so no value passes 127 and int8_t can't turn it negative. The
    // places must match those in pack_dnn_tuning.
    const auto field = [&](int first, int width) {
        return static_cast<int8_t>(bit_field::get(packed.reducerBits, first, width));
    };
    return {field(0, 7), field(7, 5), field(12, 4), packed.limiterThresholdDb, packed.limiterSmallGainDb, {}};
}

Amplitudes amplitudes_of(const AudioCommonMicSlot& mic)
{
    Amplitudes amplitudes;
    // The spectrum has two words a bin, hence 2 * kFirstBin. Taking the exponent off the shift
    // puts both microphones and successive frames on one scale, which the fixed quiet threshold
    // needs.
    AudioCommonQuickAmplitude(mic.spectrum + 2 * kFirstBin, kBins, kAmplitudeBits - mic.exponent, amplitudes.data());
    return amplitudes;
}

// The sum of (main - second) / (main + second) over the bins: large while somebody talks into the main microphone.
int32_t main_mic_lead_q15(const Amplitudes& main, const Amplitudes& second)
{
    Amplitudes sums;
    Amplitudes differences;
    std::ranges::transform(main, second, sums.begin(), add32);
    std::ranges::transform(main, second, differences.begin(), sub32);
    int16_t ratios_q15[kBins];
    // A ratio doesn't depend on loudness, so each bin counts alike. With the second microphone 12
    // dB lower it is about 0.75 / 1.25 = 0.6, some 38 over 64 bins; with 1 dB it is only about
    // 3.7.
    AudioCommonVecvec2sLdivideQ(differences.data(), sums.data(), 15, kBins, ratios_q15);
    return AudioCommonSum16Vec(ratios_q15, kBins);
}

// True each time that half a second of quiet is complete.
bool has_been_quiet(AudioDnnState& state, const Amplitudes& main, const Amplitudes& second)
{
    // The louder microphone decides, so both have to be quiet.
    const bool quiet = std::max(AudioCommonSum32Vec(main.data(), kBins), AudioCommonSum32Vec(second.data(), kBins)) <
                       kQuietAmplitudeSum;
    // A loud frame takes back two quiet ones, so a short noise delays the reset without starting
    // the count anew.
    state.quietFrames = quiet ? state.quietFrames + 1 : std::max(state.quietFrames - 2, 0);
    // The count has to pass 50: in unbroken quiet the 51st frame completes it, and the count
    // starts again from 0.
    if (state.quietFrames <= kQuietFrames) {
        return false;
    }
    state.quietFrames = 0;
    return true;
}

// The talker is no part of the scene.
bool waits_for_talker(AudioDnnState& state, int32_t lead_q15, int32_t threshold_q15)
{
    if (state.holding == 0) {
        // A single frame over the threshold starts the wait at its full length.
        if (lead_q15 > threshold_q15) {
            state.holding = 1;
            state.holdFrames = kTalkerHoldFrames;
        }
    } else {
        // From then on frames count up or down by one. After 20 frames below the threshold 30 are
        // left, and 5 above it make that 35 again. The wait ends at 0, and that frame already
        // counts as free of the talker.
        state.holdFrames = std::clamp(state.holdFrames + (lead_q15 >= threshold_q15 ? 1 : -1), 0, kTalkerHoldFrames);
        state.holding = state.holdFrames > 0 ? 1 : 0;
    }
    return state.holding != 0;
}

// The natural logarithm of each band's energy.
void append_features(AudioDnnState& state, const Amplitudes& amplitudes)
{
    for (int band = 0; band < kDnnFeatures; ++band) {
        const int32_t sum = AudioCommonSum32Vec(&amplitudes[band * kBinsPerFeature], kBinsPerFeature);
        // Twice the logarithm of an amplitude is that of its square, hence the energy. The lower
        // bound of 1 keeps a silent band from asking for the logarithm of 0.
        state.features[band] = 2 * AudioCommonLog(std::max(shl32(sum, 1), 1));
    }
    // shift_left drops the oldest 16 values and returns the end of those kept, which is
    // window[144], where the newest frame belongs.
    std::ranges::copy(state.features, std::shift_left(std::begin(state.window), std::end(state.window), kDnnFeatures));
    ++state.newFrames;
}

}  // namespace

AudioDnnPackedTuning pack_dnn_tuning(const AudioDnnTuning& tuning)
{
    using bit_field::put;
    return {static_cast<uint16_t>(put(tuning.gainFloorDb, 0, 7) | put(tuning.harmonicWeightStep, 7, 5) |
                                  put(tuning.harmonicSmoothingStep, 12, 4)),
            tuning.limiterThresholdDb, tuning.limiterSmallGainDb};
}

extern "C" {

int32_t AudioDnnInit(AudioDnnState* state)
{
    if (state == nullptr) {
        return kAudioDnnNoState;
    }
    // This also clears defaultsSaved, so the next retuning saves the limiter's values of that
    // moment as the defaults.
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    state->holdFrames = kTalkerHoldFrames;
    // Each guard lies right behind an array, so a write past the array's end changes it.
    state->windowGuard = state->cellGuard = state->outputGuard = kGuardWord;
    return kAudioDnnOk;
}

int32_t AudioDnnCheckParam(const AudioDnnState* state)
{
    const auto any = [&](auto broken) { return std::ranges::any_of(state->tunings, broken); };
    using Tuning = const AudioDnnTuning&;
    // The order matters when several rules are broken: the first one listed gives the code.
    return first_failure({
        {any([](Tuning t) { return t.limiterThresholdDb > 0; }), kAudioDnnThresholdAboveZero},
        {any([](Tuning t) { return t.limiterSmallGainDb > 0; }), kAudioDnnSmallGainAboveZero},
        {any([](Tuning t) { return t.harmonicWeightStep < kLowestHarmonicWeightStep; }), kAudioDnnBadHarmonicWeight},
        {any([](Tuning t) { return t.gainFloorDb < 0; }), kAudioDnnBadGainFloor},
    });
}

int32_t AudioDnnSetParams(AudioDnnState* state, const AudioDnnSetA* set_a, const AudioDnnSetB* set_b)
{
    for (size_t i = 0; i < kDnnTunings; ++i) {
        // Places 0 to 3 come from set B and 4 to 6 from set A, so set A's first tuning lands in
        // tunings[4]. kTuningOfClass in scene_tuning.cpp relies on this order.
        state->tunings[i] = unpack(i < kTuningsOfSetB ? set_b->tunings[i] : set_a->tunings[i - kTuningsOfSetB]);
    }
    return AudioDnnCheckParam(state);
}

int32_t AudioDnnGetParams(const AudioDnnState* state, AudioDnnSetA* set_a, AudioDnnSetB* set_b)
{
    for (size_t i = 0; i < kDnnTunings; ++i) {
        (i < kTuningsOfSetB ? set_b->tunings[i] : set_a->tunings[i - kTuningsOfSetB]) =
            pack_dnn_tuning(state->tunings[i]);
    }
    return kAudioDnnOk;
}

int32_t zelvo_dnn_getfeat_HiFi(AudioDnnState* state, AudioCommonState* common)
{
    if (state == nullptr || common == nullptr) {
        return kAudioDnnNoState;
    }
    const Amplitudes main = amplitudes_of(common->mic[0]);
    const Amplitudes second = amplitudes_of(common->mic[1]);
    // Quiet is counted before the talker is looked at, so the count goes on during a wait. The
    // LSTM's memory goes together with the class, or the old scene would colour the next answer.
    if (has_been_quiet(*state, main, second)) {
        std::ranges::fill(state->cell, 0);
        std::ranges::fill(state->output, 0);
        common->dnnClass = kDnnNoScene;
    }
    if (!waits_for_talker(*state, main_mic_lead_q15(main, second), common->param.dnnFeatCfg * kTalkerThresholdUnit)) {
        append_features(*state, main);
    }
    return kAudioDnnOk;
}

int32_t zelvo_dnn_apply(AudioDnnState* state, int32_t* features, uint8_t* scene_class, void* scratch)
{
    if (state == nullptr) {
        return kAudioDnnNoState;
    }
    if (state->windowGuard != kGuardWord || state->cellGuard != kGuardWord || state->outputGuard != kGuardWord) {
        return kAudioDnnGuardBroken;
    }
    // Cleared before the network runs, so even a failed run is followed by ten new frames before
    // the next.
    state->newFrames = 0;
    for (int frame = 0; frame < kDnnWindowFrames; ++frame) {
        // In the chain `features` is the window itself. It holds normalised values afterwards,
        // which is why no run may come before all ten frames have been replaced.
        zelvo_dnn_cmv_Hifi(features + frame * kDnnFeatures, kFeatureQ, iMean.data(), sInvvar.data(), kDnnFeatures);
    }
    int32_t scores[kDnnClasses] = {};
    const int32_t code =
        zelvo_dnn_forward(state, &zelvo_dnn_model, features, kFeatureQ, kDnnWindowFrames * kDnnFeatures, scores,
                          kDnnClasses, aligned_work<int32_t>(scratch));
    if (code == kAudioDnnOk) {
        *scene_class = static_cast<uint8_t>(std::ranges::max_element(scores) - scores);
    }
    return code;
}

}  // extern "C"

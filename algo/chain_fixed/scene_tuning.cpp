// Retunes the handset's two-microphone reducer and the uplink's limiter for the noise
// scene that the classifier names.
#include "algo/chain_fixed/chain.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"

namespace {

// The network answers once in ten frames of 10 ms, so a change takes at least 0.8 s.
constexpr int32_t kDisagreementsForAChange = 8;  // not necessarily in a row

// For each class its place among the classifier's tunings. Higher classes have none.
constexpr int kTuningOfClass[] = {6, 1, 2, 3, 0, 4, 4, 5};

// The steps of the reducer's own parameters.
constexpr int32_t kHarmonicWeightQ13 = 8192;
// 0.1 in Q13. The highest packed step, 31, would give 8192 + 25420 = 33612, more than 16 bits
// hold, so decode saturates it to 32767.
constexpr int32_t kHarmonicWeightStepQ13 = 820;
constexpr int32_t kLowestHarmonicWeightStep = -10;
// 0.06 in Q15: 15 steps make 29490, which fits in 16 bits without saturation.
constexpr int32_t kHarmonicSmoothingStepQ15 = 1966;

AudioDnnSavedTuning decode(const AudioDnnTuning& tuning)
{
    const int32_t weight_steps = std::max<int32_t>(tuning.harmonicWeightStep, kLowestHarmonicWeightStep);
    return {{fix::sat16(AudioCommonDb2Amp(tuning.gainFloorDb, 1)),
             fix::sat16(kHarmonicWeightQ13 + kHarmonicWeightStepQ13 * weight_steps),
             static_cast<int16_t>(kHarmonicSmoothingStepQ15 * tuning.harmonicSmoothingStep)},
            tuning.limiterThresholdDb,
            tuning.limiterSmallGainDb};
}

}  // namespace

// Runs once a frame. The tuning is set again even when no new class came, since quiet may have
// reset the class in zelvo_dnn_getfeat_HiFi. A failed run of the network returns early and leaves
// the tuning in force.
uint32_t follow_noise_scene(AudioVoiceState& state, void* scratch)
{
    AudioCommonState& common = *state.common;
    AudioDnnState& dnn = *state.dnn;
    zelvo_dnn_getfeat_HiFi(&dnn, &common);
    if (dnn.newFrames == kDnnWindowFrames) {
        // Must come before zelvo_dnn_apply overwrites dnnClass, or AudioDnnSm would have nothing
        // to compare with or go back to.
        common.dnnClassPrev = common.dnnClass;
        if (const int32_t code = zelvo_dnn_apply(&dnn, dnn.window, &common.dnnClass, scratch); code != 0) {
            return voice_code(kVoiceDnnBase, code);
        }
        AudioDnnSm(&common, &dnn);
    }
    // While TMNR is off its memory may be ANR's.
    AudioTmnrState* const tmnr = state.en.tmnr ? state.up.tmnr : nullptr;
    return voice_code(kVoiceDnnBase, AudioVoiceDnnSetTunerparam(&dnn, tmnr, state.limUp, common.dnnClass));
}

extern "C" {

void AudioDnnSm(AudioCommonState* common, AudioDnnState* dnn)
{
    if (common->dnnClass == common->dnnClassPrev) {
        return;
    }
    // Agreement doesn't clear the count, and the disagreeing answers needn't name the same class.
    // Seven are taken back; the eighth is accepted, whatever it is, and the count starts again.
    if (++dnn->disagreements < kDisagreementsForAChange) {
        common->dnnClass = common->dnnClassPrev;
    } else {
        dnn->disagreements = 0;
    }
}

int32_t AudioVoiceDnnSetTunerparam(AudioDnnState* dnn, AudioTmnrState* tmnr, AudioLimiterState* limiter,
                                   int32_t scene_class)
{
    // A bad tuning is found before anything is changed.
    if (const int32_t code = AudioDnnCheckParam(dnn); code != 0) {
        return code;
    }
    // Saved once, before the first override; later the limiter may already hold a class's values.
    if (dnn->defaultsSaved == 0) {
        dnn->defaults = {tmnr != nullptr ? tmnr_scene_tuning(tmnr) : AudioTmnrSceneTuning{}, limiter->thresholdDb,
                         limiter->smallGainDb};
        dnn->defaultsSaved = 1;
    }
    // Classes 8 to 10 have no tuning and bring the defaults back, so kDnnNoScene undoes an earlier
    // class. Classes 5 and 6 share tunings[4].
    const bool has_tuning = scene_class >= 0 && scene_class < std::ssize(kTuningOfClass);
    const AudioDnnSavedTuning tuning = has_tuning ? decode(dnn->tunings[kTuningOfClass[scene_class]]) : dnn->defaults;
    if (tmnr != nullptr) {
        tmnr_set_scene_tuning(tmnr, tuning.reducer);
    }
    limiter->thresholdDb = tuning.limiterThresholdDb;
    limiter->smallGainDb = tuning.limiterSmallGainDb;
    return 0;
}

}  // extern "C"

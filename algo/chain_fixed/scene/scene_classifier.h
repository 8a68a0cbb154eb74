// Names the noise around a handset, one of 11 classes, with a small network on ten frames
// of band energies. It changes no sound: the uplink retunes its two-microphone noise
// reducer and its limiter by the class. It doesn't listen while the talker is heard, and
// forgets the scene after half a second of quiet. The codes are in dnn.h.
//
// The network's weights are stand-ins that never name a scene: see stand_in_weights.cpp.
#pragma once

#include <cstdint>

#include "algo/chain_fixed/scene/dnn.h"
#include "algo/nr_fixed/two_mic/tmnr.h"
#include "talkwell/export.h"

struct AudioCommonState;

constexpr int kDnnWindowFrames = 10;
constexpr int kDnnFeatures = 16;
constexpr int kDnnTunings = 7;
constexpr int kDnnClasses = 11;
constexpr uint8_t kDnnNoScene = 10;

// What one group of classes changes.
struct AudioDnnTuning {
    int8_t gainFloorDb;            // 0 ... 127 below unity
    int8_t harmonicWeightStep;     // 0 ... 31
    int8_t harmonicSmoothingStep;  // 0 ... 15
    int8_t limiterThresholdDb;     // 0 at most
    int8_t limiterSmallGainDb;     // 0 at most
    uint8_t padding[3];
};

// The same as a parameter set holds it.
struct [[gnu::packed]] AudioDnnPackedTuning {
    uint16_t reducerBits;  // gainFloorDb (7), harmonicWeightStep (5), harmonicSmoothingStep (4)
    int8_t limiterThresholdDb;
    int8_t limiterSmallGainDb;
};
struct AudioDnnSetA {
    AudioDnnPackedTuning tunings[3];  // for the classes 5 and 6, 7, 0
};
struct AudioDnnSetB {
    AudioDnnPackedTuning tunings[4];  // for the classes 4, 1, 2, 3
};
static_assert(sizeof(AudioDnnSetA) == 12 && sizeof(AudioDnnSetB) == 16);

AudioDnnPackedTuning pack_dnn_tuning(const AudioDnnTuning& tuning);

// What the parameter set had said before a class overrode it.
struct AudioDnnSavedTuning {
    AudioTmnrSceneTuning reducer;
    int8_t limiterThresholdDb;
    int8_t limiterSmallGainDb;
};

// The chain reads `window`, `newFrames` and `tunings`; `defaultsSaved`, `disagreements` and `defaults` are its own.
struct AudioDnnState {
    int32_t window[kDnnWindowFrames * kDnnFeatures];  // oldest frame first
    uint32_t windowGuard;
    int32_t defaultsSaved;
    uint16_t newFrames;  // since the network last ran
    uint8_t holding;     // 1 while the talker is heard
    int32_t holdFrames;  // 0 ... 50
    int32_t cell[100];   // the LSTM's memory, as is `output`; Q15
    uint32_t cellGuard;
    int32_t output[100];
    uint32_t outputGuard;
    int32_t quietFrames;
    int32_t disagreements;  // with the class in force, since it was accepted
    int32_t features[kDnnFeatures];
    AudioDnnTuning tunings[kDnnTunings];  // set B, then set A
    AudioDnnSavedTuning defaults;
};
constexpr uint32_t kAudioDnnStateBytes = 1624;
static_assert(sizeof(AudioDnnState) <= kAudioDnnStateBytes);

extern "C" {

TALKWELL_API int32_t AudioDnnInit(AudioDnnState* state);
// Refused tunings are stored all the same.
TALKWELL_API int32_t AudioDnnSetParams(AudioDnnState* state, const AudioDnnSetA* set_a, const AudioDnnSetB* set_b);
TALKWELL_API int32_t AudioDnnGetParams(const AudioDnnState* state, AudioDnnSetA* set_a, AudioDnnSetB* set_b);
TALKWELL_API int32_t AudioDnnCheckParam(const AudioDnnState* state);
// Every frame: adds its features to the window.
TALKWELL_API int32_t zelvo_dnn_getfeat_HiFi(AudioDnnState* state, AudioCommonState* common);
// When the window is all new: classifies it, and overwrites `features`. scratch: kDnnScratchWords and 8 bytes.
TALKWELL_API int32_t zelvo_dnn_apply(AudioDnnState* state, int32_t* features, uint8_t* scene_class, void* scratch);

}  // extern "C"

// The neural residual-echo suppressor from the inside: its state and its steps.
#pragma once

#include <cstdint>

#include "algo/aec_float/neural/neural_residual_echo.h"
#include "algo/common/float/float.h"

namespace ai_res {

constexpr int kTopHz = 8000;  // of the highest gain
constexpr int kUnits = 64;    // of every hidden layer

enum GruLayer { kReferenceGru, kMicrophoneGru, kOutputGru, kGruLayers };
enum DenseLayer { kReferenceDense, kMicrophoneDense, kQueryDense, kJoinDense, kOutputDense, kDenseLayers };
constexpr int kLayers = int{kGruLayers} + kDenseLayers;
constexpr int kWeightArrays = 6 * kGruLayers + 2 * kDenseLayers;

}  // namespace ai_res

// Matrices have one row for each output.
struct AudioVqeAiResGruState {
    uint32_t reserved;
    int32_t activation;  // of the gates, as AudioVqeActivation takes it
    int32_t inputs;
    int32_t units;
    // Rows of the reset gate, then of the update gate; columns of the input, then of `hidden`.
    const float* gateWeights;
    const float* gateBias;
    const float* inputWeights;  // of the candidate
    const float* inputBias;
    const float* recurrentWeights;
    const float* recurrentBias;
    float hidden[ai_res::kUnits];
};

struct AudioVqeAiResNet {
    float gains[kAiResGains];  // 0 .. 1
    uint32_t guards[2];
    uint32_t frameCount;
    AudioVqeAiResGruState gru[ai_res::kGruLayers];
    AudioVqeVoiceFcLayer dense[ai_res::kDenseLayers];
};

struct AudioVqeAiResNlpState {
    int16_t fft;
    int16_t window;  // samples
    int16_t frame;   // samples
    int16_t frameMs;
    int16_t bins;
    int16_t gainOn;  // 1: this frame's gains are applied
    int16_t reserved[2];
    // The parameters; the factors without their fractions.
    int16_t nlpOn, forceGain, postGainOn, depthOn;
    uint16_t nlpLowHz, nlpHighHz;
    int16_t spareValue, spareSwitch;
    float factorA, factorB, depthFactor, reservedFactor, factorC, factorD;
    float refLevelDb;  // 250 to 3600 Hz
    float refLevelSmoothDb;
};

struct AudioVqeAiResState {
    AudioVqeAiResNet* net;  // points at `network`
    uint32_t guard;
    uint32_t tag;
    int32_t channels;
    int32_t fftSize;
    int32_t rate;  // Hz
    AudioVqeAiResNlpState nlp;
    AudioVqeAiResNet network;
};

// A vector on its way through the layers. Each reads `input`, writes `output` and
// swaps the two, so that its result is the next one's input.
struct AudioVqeAiResBuffer : AudioVqeVoiceFcBuffers {
    uint64_t reserved;
    float* concatenation;  // room for a GRU step
};

extern "C" {

// ---- Setting up (neural_residual_echo.cpp) ----

TALKWELL_API int32_t AudioVqeVoiceAiResGetSizeCheckInput(const uint32_t* size);
TALKWELL_API int32_t AudioVqeVoiceAiResSetParamsCheckInput(const AudioVqeAiResState* state,
                                                           const AudioVqeAiResParams* params, const float* weights);
TALKWELL_API int32_t AudioVqeAiResCheckParams(const AudioVqeAiResParams* params);     // the four switches
TALKWELL_API int32_t AudioVqeAiResNlpCheckParams(const AudioVqeAiResParams* params);  // the rest
TALKWELL_API void AudioVqeVoiceAiResInitHandleBuffer(AudioVqeAiResNet* net);          // gains of 1
TALKWELL_API void AudioVqeVoiceAiResInitNlp(AudioVqeAiResNlpState* nlp);
TALKWELL_API void AudioVqeVoiceAiResSetNlp(AudioVqeAiResNlpState* nlp, int32_t fft_size);
TALKWELL_API void AudioVqeVoiceAiResSetParamNlp(AudioVqeAiResNlpState* nlp, const AudioVqeAiResParams* params);

// ---- The network (network.cpp) ----

// For each layer, the GRUs first.
extern TALKWELL_API const int32_t AIRES_NETWOPK_PARAMS_INDIM[ai_res::kLayers],
    AIRES_NETWOPK_PARAMS_OUTDIM[ai_res::kLayers], AIRES_NETWOPK_PARAMS_ACTIVATION[ai_res::kLayers];
// The floats of each array in the weight file.
extern TALKWELL_API const int32_t AIRESPARA_BIN[ai_res::kWeightArrays];

TALKWELL_API void AudioVqeVoiceAiResInitHandleNetList(AudioVqeAiResNet* net);  // sizes, and an empty memory
TALKWELL_API void AudioVqeVoiceAiResSetHandleParams(AudioVqeAiResNet* net, const float* weights);

// The magnitudes of every stride-th bin, 1 for full scale, and never 0.
TALKWELL_API void AudioVqeVoiceAiResInputCal(uint32_t count, uint32_t stride, const float* spectrum, float* magnitudes);
TALKWELL_API void AudioVqeAiResLog(uint32_t count, const float* in, float* out);  // to the base 10

// From kAiResGains features of each signal to net->gains.
TALKWELL_API void AudioVqeVoiceAiResForward(AudioVqeAiResNet* net, const float* mic_features, const float* ref_features,
                                            float* work);
TALKWELL_API void AudioVqeVoiceAiResGraphFlow(AudioVqeAiResNet* net, AudioVqeAiResBuffer* ref_recurrent,
                                              AudioVqeAiResBuffer* ref_direct, AudioVqeAiResBuffer* mic_recurrent,
                                              AudioVqeAiResBuffer* mic_direct);
TALKWELL_API void AudioVqeAiResGruLayer(AudioVqeAiResGruState* gru, AudioVqeAiResBuffer* buffer);
//   joined      the input, followed by the hidden state
//   gates       room for 4 · kUnits floats
//   candidate   room for 2 · kUnits
TALKWELL_API void AudioVqeVoiceAiResDnnGruForward(AudioVqeAiResGruState* gru, float* out, const float* joined,
                                                  float* gates, float* candidate);
// Sum, product and softmax of `count` values; `out` may be one of the inputs.
TALKWELL_API void AudioVqeAiResAddLayer(const AudioVqeAiResBuffer* a, const AudioVqeAiResBuffer* b, uint32_t count,
                                        AudioVqeAiResBuffer* out);
TALKWELL_API decltype(AudioVqeAiResAddLayer) AudioVqeAiResGateLayer;
TALKWELL_API void AudioVqeAiResSoftmaxLayer(const AudioVqeAiResBuffer* in, uint32_t count, AudioVqeAiResBuffer* out,
                                            float scale);
TALKWELL_API void AudioVqeVoiceAiResDnnVecSoftmax(const float* in, uint32_t count, float* out, float scale);

// ---- Rules for the gains, and their use (gain_rules.cpp) ----

// Decides gainOn by the far end's level, then the post gain.
TALKWELL_API void AudioVqeVoiceAiResNlp(AudioVqeAiResNet* net, AudioVqeAiResNlpState* nlp,
                                        const VqeFreqData* unused_out, const float* ref_spectrum, float* work);
TALKWELL_API void AudioVqeResNlpPwr(const float* spectrum, float* power, int32_t count);
TALKWELL_API void AudioVqeAiResSwitch(AudioVqeAiResNlpState* nlp);
TALKWELL_API void AudioVqeAiResPostGain(float* gains, int32_t count);  // `count` gains span 8 kHz
// Weights the car canceller's coherences, and shuts the high band where the voice band is shut.
TALKWELL_API void AudioVqeAiresGainFMP(AudioVqeAiResNet* net, SreCarAecState* car);

// From set B to set A, with count + 1 gains. A channel without buffers is passed over.
TALKWELL_API void AudioVqeVoiceAiResGainApply(VqeFreqData* out, const float* gains, int32_t fft_size, int32_t count,
                                              int32_t channels);
TALKWELL_API void AudioVqeVoiceAiResGainApplyFor512Low(VqeFreqData* out, const float* gains, int32_t count,
                                                       int32_t channels);
TALKWELL_API decltype(AudioVqeVoiceAiResGainApplyFor512Low) AudioVqeVoiceAiResGainApplyFor512MidHigh,
    AudioVqeVoiceAiResGainApplyFor1024Low, AudioVqeVoiceAiResGainApplyFor1024MidHigh;

// ---- For hosts: nothing in the library calls these ----

// Takes depthFactor times as much away.
TALKWELL_API void AudioVqeAiResAdjGain(const AudioVqeAiResNlpState* nlp, float* gains, int32_t count);

}  // extern "C"

// The float maths by its exported names: approximations, vectors, network kernels.
// Leaf functions over the caller's memory; they never fail, allocate or keep state.
// Loops take the inline functions behind them:
//
//   floatmath.h    scalar approximations
//   lanes.h        four floats at a time
//
// A vector function with a count below 1 does nothing. Where one body has several
// names, the others stand below it as decltype(first name).
//
// Results are approximations that thresholds were tuned on: never replace a call
// by the maths library.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

// Lanes of the processor's vector registers. On Arm these are its native types.
using FloatX4 = float __attribute__((vector_size(16)));
using FloatX2 = float __attribute__((vector_size(8)));
using IntX4 = int32_t __attribute__((vector_size(16)));

extern "C" {

// ==== Approximations ====

TALKWELL_API float AudioVqeVoiceAbsFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceAbsFloat) SreCarAbsFloat, Zelvo_voipShf_fabsf_c, CarAudioVqeVoiceAbsFloat;
TALKWELL_API float AudioVqeVoiceSinFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceSinFloat) AudioSrecarCommonSinfc, CarAudioVqeVoiceSinFloat;
TALKWELL_API float AudioVqeVoiceCosFloat(float x);  // cos 0 is 0.9999992
TALKWELL_API decltype(AudioVqeVoiceCosFloat) AudioSrecarCommonCosfc, CarAudioVqeVoiceCosFloat;
TALKWELL_API float AudioVqeVoiceArcsinFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceArcsinFloat) CarAudioVqeVoiceArcsinFloat, AudioSrecarCommonAsinfc;
TALKWELL_API float AudioVqeVoiceArccosFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceArccosFloat) CarAudioVqeVoiceArccosFloat, AudioSrecarCommonAcosfc;
TALKWELL_API float AudioVqeVoiceArctanFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceArctanFloat) CarAudioVqeVoiceArctanFloat, AudioSrecarCommonAtanfc;
TALKWELL_API float AudioVqeVoiceArctanFloatOverFloat(float y, float x);  // y FIRST
TALKWELL_API decltype(AudioVqeVoiceArctanFloatOverFloat) AudioSrecarCommonAtan2fc;
TALKWELL_API float AudioVqeVoiceExpFloat(float x);  // -87 <= x <= 88
TALKWELL_API decltype(AudioVqeVoiceExpFloat) AecAudioVqeVoiceExpFloat;
TALKWELL_API float AudioVqeVoiceLogFloat(float x);  // ln 0 is -88.03
TALKWELL_API float AudioVqeVoiceLog10Float(float x);
TALKWELL_API float AudioVqeVoicePowFloat(float x, float y);
TALKWELL_API float AudioVqeVoiceFloorFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceFloorFloat) AudioSrecarCommonFloorfc;
TALKWELL_API float AudioVqeVoiceCeilFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceCeilFloat) Zelvo_voipShf_ceilf_c;
TALKWELL_API float AudioVqeVoiceModFloat(float x, float y);  // y > 0; fmod(7, 7) is 7
TALKWELL_API decltype(AudioVqeVoiceModFloat) Zelvo_voipShf_fmodf_c;
TALKWELL_API float AudioVqeVoiceIntegerDecimal(float x, int32_t* integer);  // returns the fraction
TALKWELL_API decltype(AudioVqeVoiceIntegerDecimal) Zelvo_voipShf_modf_c;
TALKWELL_API float AudioVqeVoiceSqrt(float x);  // 3.4e-20 for 0
TALKWELL_API decltype(AudioVqeVoiceSqrt) Zelvo_voipShf_sqrtf_c, AecnnRef_sqrtf_c, AudioQelSedFloatFftSqrtfC;
TALKWELL_API float AudioVqeVoiceRsqrt(float x);
TALKWELL_API decltype(AudioVqeVoiceRsqrt) Zelvo_voipShf_invsqrtf_c;

// By the processor's estimates, lane by lane.
TALKWELL_API float AudioVqeVoiceNeonRecpOne(float x);
TALKWELL_API decltype(AudioVqeVoiceNeonRecpOne) zelvo_voipShf_recp_f1;
TALKWELL_API FloatX2 AudioVqeVoiceNeonRecpTwo(FloatX2 x);
TALKWELL_API decltype(AudioVqeVoiceNeonRecpTwo) zelvo_voipShf_recp_f2;
TALKWELL_API FloatX4 AudioVqeVoiceNeonRecpFour(FloatX4 x);
TALKWELL_API decltype(AudioVqeVoiceNeonRecpFour) zelvo_voipShf_recp_f4;
TALKWELL_API float AudioVqeVoiceNeonSqrtOne(float x);
TALKWELL_API decltype(AudioVqeVoiceNeonSqrtOne) zelvo_voipShf_sqrt_f1;
TALKWELL_API FloatX2 AudioVqeVoiceNeonSqrtTwo(FloatX2 x);
TALKWELL_API decltype(AudioVqeVoiceNeonSqrtTwo) zelvo_voipShf_sqrt_f2;
TALKWELL_API FloatX4 AudioVqeVoiceNeonSqrtFour(FloatX4 x);
TALKWELL_API decltype(AudioVqeVoiceNeonSqrtFour) zelvo_voipShf_sqrt_f4;
TALKWELL_API FloatX2 AudioVqeVoiceNeonSqrtRecpTwo(FloatX2 x);
TALKWELL_API decltype(AudioVqeVoiceNeonSqrtRecpTwo) zelvo_voipShf_sqrt_recp_f2;
TALKWELL_API FloatX4 AudioVqeVoiceNeonSqrtRecpFour(FloatX4 x);
TALKWELL_API decltype(AudioVqeVoiceNeonSqrtRecpFour) zelvo_voipShf_sqrt_recp_f4;
TALKWELL_API FloatX4 AudioVqeVoiceNeonDivFour(FloatX4 a, FloatX4 b);  // a / b
TALKWELL_API decltype(AudioVqeVoiceNeonDivFour) zelvo_voipShf_div_f4;
TALKWELL_API FloatX4 AudioVqeVoiceNeonExpFour(FloatX4 x);
TALKWELL_API decltype(AudioVqeVoiceNeonExpFour) AEC_NeonExpFour, AudioNeonExpFour;

TALKWELL_API void LogVec(const float* src, float* dst, int32_t n);  // ln; `dst` may be `src`

// ==== Float and integer vectors ====
//
// Fills are (dst, n, value), copies (src, n, dst). Copies may overlap. Floats
// become integers by cutting off the fraction, then by clamping.

TALKWELL_API void AudioCommonVecSetInt8(void* dst, int32_t n, int32_t v);
TALKWELL_API decltype(AudioCommonVecSetInt8) AudioAecVecSetInt8, AudioVqeEqFirVecSetInt8,
    CarAudioVqeVoiceCommonVecSetInt8;
TALKWELL_API void AudioVqeVoiceCommonVecSetInt8(int8_t* dst, int32_t n, int8_t v);
TALKWELL_API void AudioVqeVoiceCommonVecSetInt16(int16_t* dst, int32_t n, int16_t v);
TALKWELL_API void AudioVqeVoiceCommonVecSetInt32(int32_t* dst, int32_t n, int32_t v);
TALKWELL_API void AudioVqeVoiceCommonVecSetFloat(float* dst, int32_t n, float v);
TALKWELL_API decltype(AudioVqeVoiceCommonVecSetFloat) Zelvo_QEL_TV_common_vecSetFloat;

TALKWELL_API void AudioVqeVoiceCommonVecCopyInt8toInt8(const int8_t* src, int32_t n, int8_t* dst);
TALKWELL_API void AudioVqeVoiceCommonVecCopyInt16toInt16(const int16_t* src, int32_t n, int16_t* dst);
TALKWELL_API void AudioVqeVoiceCommonVecCopyInt32toInt32(const int32_t* src, int32_t n, int32_t* dst);
TALKWELL_API void AudioVqeVoiceCommonVecCopyFloattoFloat(const float* src, int32_t n, float* dst);
TALKWELL_API decltype(AudioVqeVoiceCommonVecCopyFloattoFloat) CarAudioVqeVoiceCommonVecCopyFloattoFloat;
TALKWELL_API void AudioVqeVoiceCommonVecCopyInt16toFloat(const int16_t* src, int16_t n, float* dst);
TALKWELL_API void AudioVqeVoiceCommonVecCopyInt32toFloat(const int32_t* src, int32_t n, float* dst);
TALKWELL_API void AudioVqeVoiceCommonVecCopyInt32toInt16(const int32_t* src, int32_t n, int16_t* dst);
TALKWELL_API decltype(AudioVqeVoiceCommonVecCopyInt32toInt16) AudioSrecarCommonVecCopyInt32toInt16;
TALKWELL_API void AudioVqeVoiceCommonVecCopyFloattoInt16(const float* src, int32_t n, int16_t* dst);
TALKWELL_API void AudioVqeVoiceCommonVecCopyFloattoInt32(const float* src, int32_t n, int32_t* dst);
TALKWELL_API int16_t CommonFloattoInt16(float x);

TALKWELL_API void AudioVqeVoiceCommonDpgaOnFft(int16_t* x, uint32_t n, int16_t gain);  // 2 x gain, clamped
TALKWELL_API int16_t AudioVqeVoiceCommonCalcRMS(int32_t n, const int16_t* samples);    // dB re full scale

// ==== Network kernels ====

struct AudioVqeVoiceMatrix {
    float* data;  // row by row
    int32_t rows;
    int32_t cols;
};

struct AudioVqeVoiceGemmParams {
    const float* a;  // m rows of k values, stride lda
    const float* b;  // n rows of k weights, stride ldb: one row for each output
    float* c;        // m rows of n values, stride ldc; added to
    void* unused1;
    int8_t* aq;        // quantised input
    const int8_t* bq;  // quantised weights, stride ldb
    int32_t* acc;      // n integer sums
    void* unused2;
    int32_t m, k, lda, ldb;
    int32_t rows;
    int32_t n, ldc;
    float bscale;  // of the quantised weights
};

struct AudioVqeVoiceFcLayer {
    const float* weights;  // `out` rows of `in` values
    const float* bias;
    int32_t in;
    int32_t out;
    int32_t activation;
};

// Each layer step swaps the two.
struct AudioVqeVoiceFcBuffers {
    float* input;
    float* output;
};

// Y += X W', one row or all; W holds one row for each output.
TALKWELL_API void AudioVqeVoiceMatrixVecMultV2(int32_t row, const AudioVqeVoiceMatrix* x, const AudioVqeVoiceMatrix* w,
                                               AudioVqeVoiceMatrix* y);
TALKWELL_API void AudioVqeVoiceGemmNt(const AudioVqeVoiceMatrix* x, const AudioVqeVoiceMatrix* w,
                                      AudioVqeVoiceMatrix* y);
// Only trans_a = 0 with trans_b = 1 does anything.
TALKWELL_API void AudioVqeVoiceGemmB(int32_t trans_a, const AudioVqeVoiceMatrix* x, int32_t trans_b,
                                     const AudioVqeVoiceMatrix* w, AudioVqeVoiceMatrix* y);
TALKWELL_API void AudioVqeVoiceFcInitBias(float* dst, const float* bias, int32_t n, int32_t rows);
TALKWELL_API decltype(AudioVqeVoiceFcInitBias) AudioVqeDnnCopy;
TALKWELL_API void AudioVqeVoiceMatrixMul(AudioVqeVoiceGemmParams p);
TALKWELL_API void AudioVqDnrFloatAudioVqeVoiceMatrixVecMult(AudioVqeVoiceGemmParams p, int32_t row);
// Kinds: 0 sigmoid, 1 ReLU, 2 tanh, 3 leaky ReLU, 4 tanh by the fast sigmoid, else a copy.
TALKWELL_API void AudioVqeActivation(const float* src, int32_t kind, int32_t count, float* dst, float alpha);
TALKWELL_API void AudioVqeVoiceFcForward(AudioVqeVoiceGemmParams* work, const AudioVqeVoiceFcLayer* layer,
                                         AudioVqeVoiceFcBuffers* buffers, int32_t rows, float alpha);

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API float AudioVqeVoiceTanFloat(float x);   // 0 where the cosine vanishes
TALKWELL_API float AudioSrecarCommonTanfc(float x);  // divides whatever the cosine is
TALKWELL_API float AudioSrecarCommonExpfc(float x);  // x clamped to -20 ... 20
TALKWELL_API float AudioSrecarCommonLogfc(float x);
TALKWELL_API float AudioSrecarCommonLog10fc(float x);
TALKWELL_API float AudioSrecarCommonPowfc(float x, float y);

// Full convolution: nx + nh - 1 values, their number through ny.
TALKWELL_API void AudioVqeVoiceCommonVecConvFLOAT(const float* x, int32_t nx, const float* h, int32_t nh, float* y,
                                                  int32_t* ny);
// y = alpha y + (1 - alpha) x
TALKWELL_API void AudioVqeVoiceCommonVecTimeSmoothFLOAT(const float* x, int32_t n, float* y, float alpha);
// Each bin with its two neighbours; x and y are distinct.
TALKWELL_API void AudioVqeVoiceCommonVecFreqSmoothFLOAT(const float* x, int32_t n, float* y, float alpha);
TALKWELL_API void AudioVqeVoiceCommonVecQsort(float* x, int16_t n, int16_t* index, int32_t descending);

struct AudioVqeVoiceCol2imGeometry {
    int32_t row_stride, col_stride;
    int32_t in_cols, in_rows;
    int32_t row_dilation, col_dilation;
    int32_t row_padding, col_padding;
    int32_t kernel_rows, kernel_cols;
};

TALKWELL_API void AudioVqeVoiceCol2imInnerLoop(float** cursor, const AudioVqeVoiceCol2imGeometry* geometry, float* out,
                                               int32_t row0, int32_t col0);
TALKWELL_API IntX4 AudioVqeVoiceQuantGetRound(FloatX4 x);  // halves away from zero
TALKWELL_API float AudioVqeVoiceQuantGetScale(const float* x, int32_t n);
TALKWELL_API float AudioVqeVoiceDataQuant2Int8(const float* x, int8_t* q, int32_t n);  // returns the scale
TALKWELL_API void AudioVqeVoiceMatrixMulInt8Neon(AudioVqeVoiceGemmParams* p);
TALKWELL_API void AudioVqeVoiceMatrixMulQuantization(AudioVqeVoiceGemmParams* p, void* scratch);  // 4k + 4n bytes

}  // extern "C"

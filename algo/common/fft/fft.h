// The Fourier transforms by their exported names: the fixed-point real FFT, the
// float real FFT with its kernels, and the packed float transforms. All work in the
// caller's memory. The argument orders follow no single rule, and the compiler
// can't tell two pointers apart: look here before you call. Where one body has
// several names, the others stand below it as decltype(first name).
#pragma once

#include <cstdint>

#include "algo/common/fft/fft_tables.h"
#include "talkwell/export.h"

extern "C" {

// ==== Fixed-point real FFT of 128, 256, 512, 1024 points ====
//
// A spectrum is n/2 + 1 complex bins, n + 2 words. Buffers called `in` or `work`
// are overwritten; without `work` (null) the input serves.

TALKWELL_API int32_t AudioFftReal32x16(int32_t* out, int32_t* in, int32_t n);   // returns log2 n; out = DFT / n
TALKWELL_API int32_t AudioIfftReal32x16(int32_t* out, int32_t* in, int32_t n);  // returns log2 n; out = IDFT / 2n
// Both return s with out = DFT * 2^s. Mind the orders.
TALKWELL_API int32_t AudioCommonFft(int16_t n, int32_t* in, int32_t* out, int32_t* work);
TALKWELL_API int32_t AudioCommonFftPro(int32_t* in, int32_t* out, int16_t n, int32_t* work);
// Returns f with out = IDFT * 2^(f - log2 n - 1).
TALKWELL_API int16_t AudioCommonIfft(int16_t n, int32_t* in, int32_t* out, int32_t* work);
// For a spectrum with block exponent `exponent`: samples times 2^5.
TALKWELL_API int32_t AudioCommonIfftPro(int32_t* in, int32_t* out, int16_t n, int32_t exponent, int32_t* work);
// In place at the input's scale. `work` holds 2n + 4 words; clear the two words behind the n samples.
TALKWELL_API void AudioCommonRealfft(int32_t* buf, int32_t n, int32_t* work);
TALKWELL_API decltype(AudioCommonRealfft) TMNR_RealFFT;
TALKWELL_API void AudioCommonRealIfft(int32_t* buf, int32_t n, int32_t* work);
TALKWELL_API decltype(AudioCommonRealIfft) TMNR_RealIFFT;
TALKWELL_API int16_t AudioCommonFftNorm(const int32_t* x, int32_t n);  // left shifts that the largest value allows
TALKWELL_API void AudioFftVecShift32x32(int32_t* dst, const int32_t* src, int32_t shift_left, int32_t n);

// ==== Float real FFT of 256, 512, 1024, 2048 points ====
//
// OUTPUT FIRST, here and in the kernels. A spectrum is n/2 + 1 complex bins,
// n + 2 floats, unscaled; the inverse returns n times the samples. In place is fine.

struct AudioVqeVoiceFloatFftCfg {
    uint32_t n;
    const float* input;  // of the latest call
    float* output;       // of the latest call
    uint32_t factors[128];
    float* twiddles;
    float* super_twiddles;  // in the caller's table buffer
    float* work;            // of the latest call
};
static_assert(sizeof(AudioVqeVoiceFloatFftCfg) == 560);

// `buffer` holds the tables as long as the record is used: 6n + 128 bytes. Any
// other n leaves a record of length 0, on which the transforms do nothing.
TALKWELL_API void AudioVqeVoiceFloatFftInitFloat32(uint32_t n, AudioVqeVoiceFloatFftCfg* cfg, void* buffer);
TALKWELL_API void AudioVqeVoiceFloatFftR2cFloat32Neon(float* out, const float* in, AudioVqeVoiceFloatFftCfg* cfg,
                                                      float* work);  // `work` may be null
TALKWELL_API void CarAudioVqeVoiceFloatFftC2rFloat32Neon(float* out, const float* in, AudioVqeVoiceFloatFftCfg* cfg,
                                                         float* work);  // 4n + 64 bytes

TALKWELL_API void OpenfftGenerateSuperTwiddlesFloat32(float* table, int32_t n);

// ==== Packed float transforms, any power of two up to 2048 ====
//
// Lengths count floats, also where a complex value takes two: CommonCdft(n, ...)
// transforms n / 2 of them. With sign >= 0 the sums run over e^(+2 pi i j k / n). A
// packed real spectrum is R[0], R[n/2], then R[k], I[k], I being the imaginary part
// with the other sign than usual.
//
// The tables stay in the caller's `ip` (2 words used) and `w` (n / 4 floats for
// CommonCdft, n / 2 for CommonRdft); set ip[0] = ip[1] = 0 to have them built. They take
// the fast arctangent of 1, 0.7852316, for pi / 4.

TALKWELL_API void CommonCdft(int32_t n, int32_t sign, float* a, int32_t* ip, float* w);
TALKWELL_API decltype(CommonCdft) CommonRdft, CarCommonCdft, CarCommonRdft;
TALKWELL_API void CommonMakewt(int32_t nw, int32_t* ip, float* w);
TALKWELL_API decltype(CommonMakewt) CommonMakect, CarCommonMakewt, CarCommonMakect;
TALKWELL_API void CommonCftfSub(int32_t n, float* a, float* w);
TALKWELL_API decltype(CommonCftfSub) CommonCftbSub, CommonCft1st, CarCommonCftfSub, CarCommonCftbSub, CarCommonCft1st;
TALKWELL_API void CommonCftmdl(int32_t n, int32_t l, float* a, float* w);
TALKWELL_API decltype(CommonCftmdl) CarCommonCftmdl;
TALKWELL_API void CommonBitrv2(int32_t n, int32_t* ip, float* a);
TALKWELL_API decltype(CommonBitrv2) CommonBitrv2Conj, CarCommonBitrv2, CarCommonBitrv2Conj;
TALKWELL_API void CommonRftfSub(int32_t n, float* a, int32_t nc, float* c);
TALKWELL_API decltype(CommonRftfSub) CommonRftbSub, CarCommonRftfSub, CarCommonRftbSub;

// n/2 + 1 complex bins, n + 2 floats, as the real FFT above has them. Both return 0.
// Overwrites `data`, which may be `out`; the last argument is not used.
TALKWELL_API int32_t AudioVqeVoiceCommonFFTFloatQ0(int16_t n, float* data, float* out, float* work);
TALKWELL_API decltype(AudioVqeVoiceCommonFFTFloatQ0) CarAudioVqeVoiceCommonFFTFloatQ0;
// INPUT first, and scaled: returns the samples themselves. `work` holds n + 2 floats.
TALKWELL_API int32_t AudioVqeVoiceCommonIFFTFloat(const float* in, float* out, int32_t n, float* work);
TALKWELL_API decltype(AudioVqeVoiceCommonIFFTFloat) CarAudioVqeVoiceCommonIFFTFloat;

// ---- For hosts: nothing in the library calls these ----

// Steps of the float real FFT.
TALKWELL_API float* OpenfftGenerateTwiddlesFloat32(float* table, const uint32_t* factors, int32_t n);
TALKWELL_API void OpenfftR2cSplit1dFloat32(float* out, const float* in, const float* super_twiddles, int32_t n);
TALKWELL_API void OpenfftC2rSplit1dFloat32(float* out, const float* in, const float* super_twiddles, int32_t n);

// Complex transforms. `scratch` holds as many values as the transform.
TALKWELL_API void OpenfftC2cLen128Kernel1dForwardFloat32(float* dst, const float* src, const float* twiddles,
                                                         float* scratch);
TALKWELL_API decltype(OpenfftC2cLen128Kernel1dForwardFloat32) OpenfftC2cLen128Kernel1dBackwardFloat32,
    OpenfftC2cLen256Kernel1dForwardFloat32, OpenfftC2cLen256Kernel1dBackwardFloat32,
    OpenfftC2cLen512Kernel1dForwardFloat32, OpenfftC2cLen512Kernel1dBackwardFloat32,
    OpenfftC2cLen1024Kernel1dForwardFloat32, OpenfftC2cLen1024Kernel1dBackwardFloat32;
// Direction: 0 forward, 1 backward.
TALKWELL_API void OpenfftC2cLen512Kernel1dFloat32(float* dst, const float* src, const float* twiddles, float* scratch,
                                                  int32_t direction);
TALKWELL_API decltype(OpenfftC2cLen512Kernel1dFloat32) OpenfftC2cLen1024Kernel1dFloat32;

// Stages; `butterfly`, `area1` and `area2` are not used.
TALKWELL_API void OpenfftR16FirstStageKernelComputeFloat32(float* out, const float* in, int32_t stride, int32_t count,
                                                           const void* butterfly, void* area1, void* area2,
                                                           int32_t direction);
TALKWELL_API void OpenfftR8OtherStagesKernelComputeFloat32(float* out, const float* in, const float* twiddles,
                                                           int32_t in_stride, int32_t out_stride, int32_t count,
                                                           const void* butterfly, void* area1, void* area2,
                                                           int32_t direction);
TALKWELL_API decltype(OpenfftR8OtherStagesKernelComputeFloat32) OpenfftR16OtherStageKernelComputeFloat32;
TALKWELL_API void OpenfftR8KernelForwardFloat32(float* dst, const float* src);
TALKWELL_API decltype(OpenfftR8KernelForwardFloat32) OpenfftR8KernelBackwardFloat32, OpenfftR16KernelForwardFloat32,
    OpenfftR16KernelBackwardFloat32;

// Of the packed float transforms.
TALKWELL_API void CommonFFT(int16_t n, float* a);
TALKWELL_API decltype(CommonFFT) CommonIFFT, CarCommonFFT, CarCommonIFFT;
// AudioVqeVoiceCommonFFTFloatQ0 of in / 2^q. `work` holds n + 2 floats.
TALKWELL_API int32_t AudioVqeVoiceCommonFFTFloat(int16_t n, const float* in, float* out, int32_t q, float* work);
TALKWELL_API decltype(AudioVqeVoiceCommonFFTFloat) CarAudioVqeVoiceCommonFFTFloat;

// Cosine and sine transforms. `w` holds 5n / 4 floats for CommonDdft and CommonDdst, 5n / 8
// for CommonDfct and CommonDfst; `t` holds n / 2 + 1.
TALKWELL_API decltype(CommonCdft) CommonDdft, CommonDdst, CarCommonDdft, CarCommonDdst;
TALKWELL_API void CommonDfct(int32_t n, float* a, float* t, int32_t* ip, float* w);
TALKWELL_API decltype(CommonDfct) CommonDfst, CarCommonDfct, CarCommonDfst;
TALKWELL_API decltype(CommonRftfSub) CommonDctSub, CommonDstSub, CarCommonDctSub, CarCommonDstSub;

}  // extern "C"

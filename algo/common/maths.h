// The maths that every algorithm stands on, in one place: names, argument
// orders and number formats. Leaf functions over the caller's memory; they never
// fail, allocate or keep state.
//
// These are the exported names. Loops take the inline functions behind them:
//
//   fixmath.h      clamping sums, shifts and products      floatmath.h    scalar approximations
//   fixcore.h      fixed-point division, roots, log, exp   lanes.h        four floats at a time
//
// The orders follow no single rule, and the compiler can't tell two pointers
// apart: look here before you call. A value in Qn is an integer v that stands for
// v / 2^n. A vector function with a count below 1 does nothing. Where one body
// has several names, the others stand below it as decltype(first name).
//
// Results are approximations that thresholds were tuned on: never replace a call
// by the maths library or by a plain division.
#pragma once

#include <cstdint>

#include "algo/common/mathtables.h"
#include "talkwell/export.h"

// Gives a function or a constant of this source file one more exported name.
#ifdef __clang__
#define TALKWELL_ALIAS(name, target) extern "C" decltype(target) name __attribute__((alias(#target)))
#else
#define TALKWELL_ALIAS(name, target) extern "C" decltype(target) name __attribute__((copy(target), alias(#target)))
#endif

// Lanes of the processor's vector registers. On Arm these are its native types.
using FloatX4 = float __attribute__((vector_size(16)));
using FloatX2 = float __attribute__((vector_size(8)));
using IntX4 = int32_t __attribute__((vector_size(16)));

extern "C" {

// ==== Fixed point: basic operators ====
//
// The basic operators of fixed-point speech codecs: they clamp instead of wrapping.

// Set to 1 by the operators of the next two groups whenever they clamp; never read or cleared here.
extern TALKWELL_API int32_t giOverflow;

TALKWELL_API int16_t Add(int16_t a, int16_t b);
TALKWELL_API int16_t Sub(int16_t a, int16_t b);
TALKWELL_API int16_t Negate(int16_t x);
TALKWELL_API int16_t Saturate(int32_t x);
TALKWELL_API int16_t ExtractH(int32_t x);
TALKWELL_API int16_t ExtractL(int32_t x);
TALKWELL_API int32_t LDepositH(int16_t x);
TALKWELL_API int32_t LDepositL(int16_t x);
TALKWELL_API int32_t LAbs(int32_t x);
TALKWELL_API int32_t LNegate(int32_t x);
TALKWELL_API int32_t LAdd(int32_t a, int32_t b);
TALKWELL_API int32_t LSub(int32_t a, int32_t b);
TALKWELL_API int32_t LMult(int16_t a, int16_t b);              // 2ab: Q15 by Q15 gives Q31
TALKWELL_API int32_t LMsu(int32_t acc, int16_t a, int16_t b);  // acc - 2ab
TALKWELL_API int16_t Mult(int16_t a, int16_t b);               // Q15 product, rounded down
TALKWELL_API int16_t MultR(int16_t a, int16_t b);              // Q15 product, rounded, halves up
TALKWELL_API decltype(MultR) CarAudioVqeVoiceMultiInt16toInt16;
TALKWELL_API int16_t VadRound(int32_t x);  // upper half, rounded, halves up
TALKWELL_API decltype(VadRound) CarAudioVqeVoiceRound;
TALKWELL_API int16_t NormS(int16_t x);  // shifts that normalise x; 0 for 0
TALKWELL_API int16_t NormL(int32_t x);

// A negative count shifts the other way.
TALKWELL_API int16_t Shl(int16_t x, int16_t count);
TALKWELL_API int16_t Shr(int16_t x, int16_t count);
TALKWELL_API int32_t LShl(int32_t x, int16_t count);
TALKWELL_API int32_t LShr(int32_t x, int16_t count);
TALKWELL_API int64_t AnrShl64s(int64_t x, int16_t count);
TALKWELL_API int64_t AnrShr64s(int64_t x, int16_t count);

// The same without the flag.
TALKWELL_API int32_t AudioVqeVoiceAbsInt32(int32_t x);
TALKWELL_API decltype(AudioVqeVoiceAbsInt32) AudioSrecarCommonLabs;
TALKWELL_API int16_t AudioVqeVoiceAbsInt16(int16_t x);
TALKWELL_API decltype(AudioVqeVoiceAbsInt16) AudioSrecarCommonAbsS;
TALKWELL_API int16_t AudioVqeVoiceSaturate(int32_t x);
TALKWELL_API decltype(AudioVqeVoiceSaturate) AudioSrecarCommonSaturate;
TALKWELL_API int32_t AudioVqeVoiceShrinkInt64toInt32(int64_t x);
TALKWELL_API decltype(AudioVqeVoiceShrinkInt64toInt32) AudioSrecarVoipShrinkInt64toInt32;
TALKWELL_API int64_t AudioVqeVoiceAddInt64(int64_t a, int64_t b);
TALKWELL_API decltype(AudioVqeVoiceAddInt64) CarAudioVqeVoiceAddInt64;
TALKWELL_API int32_t AudioVqeVoiceAddInt32(int32_t a, int32_t b);
TALKWELL_API int32_t AudioVqeVoiceSubInt32(int32_t a, int32_t b);
TALKWELL_API int32_t AudioVqeVoiceMultiInt16toInt32(int16_t a, int16_t b);  // 2ab
TALKWELL_API decltype(AudioVqeVoiceMultiInt16toInt32) AudioSrecarCommonLMult;
TALKWELL_API int16_t AudioVqeVoiceMultiInt16toInt16(int16_t a, int16_t b);  // Q15 product, rounded
TALKWELL_API int16_t AudioVqeVoiceRound(int32_t x);
TALKWELL_API int32_t AudioVqeVoiceShiftLeftInt32(int32_t x, int16_t count);
TALKWELL_API decltype(AudioVqeVoiceShiftLeftInt32) AudioSrecarCommonLshl;
TALKWELL_API int32_t AudioVqeVoiceShiftRightInt32(int32_t x, int16_t count);
TALKWELL_API decltype(AudioVqeVoiceShiftRightInt32) AudioSrecarCommonLshr;
TALKWELL_API int64_t AudioVqeVoiceShiftLeftInt64(int64_t x, int16_t count);
TALKWELL_API int64_t AudioVqeVoiceShiftRightInt64(int64_t x, int16_t count);
TALKWELL_API int16_t AudioVqeVoiceNorm(int32_t x);  // 31 for 0, where NormL gives 0

// Either pointer may be null. A divisor of 0 gives quotient 0 and remainder n.
TALKWELL_API void AudioVqeVoiceDivisionUint(uint32_t n, uint32_t d, uint32_t* quotient, uint32_t* remainder);
TALKWELL_API void AudioVqeVoiceDivisionint(int32_t n, int32_t d, int32_t* quotient, int32_t* remainder);

// ==== Fixed point: division, roots, magnitude ====
//
// num * 2^q / den, clamped. 1000 / 1 in Q0 is 999, and a zero divisor gives about
// num * 2^(q - 30), not a limit.

TALKWELL_API int32_t AudioCommonLdivideQ(int32_t num, int32_t den, int16_t q);
TALKWELL_API void AudioCommonVecvec2iLdivideQ(const int32_t* num, const int32_t* den, int16_t q, int32_t n,
                                              int32_t* out);
TALKWELL_API void AudioCommonVecvec2sLdivideQ(const int32_t* num, const int32_t* den, int16_t q, int32_t n,
                                              int16_t* out);
TALKWELL_API void AudioCommonVecscl2iLdivideQ(const int32_t* num, int32_t den, int16_t q, int32_t n, int32_t* out);
TALKWELL_API void AudioCommonSclvec2iLdivideQ(int32_t num, const int32_t* den, int16_t q, int32_t n, int32_t* out);
// Returns e and stores a normalised mantissa: num / den = mantissa * 2^(e - 31).
TALKWELL_API int32_t AudioCommonDivide32(int32_t num, int32_t den, int32_t* mantissa);
TALKWELL_API decltype(AudioCommonDivide32) AudioDivide32;

TALKWELL_API int32_t AudioCommonSqrti32(int32_t x, int16_t ignored);  // Q0 in, Q16 out; Q30 in, Q31 out
TALKWELL_API void AudioCommonVecSqrti32(const int32_t* x, int32_t ignored, int16_t shift_right, int32_t n,
                                        int32_t* out);
TALKWELL_API int32_t AudioCommonSqrti64(int64_t x);  // Q2k in, Qk out
TALKWELL_API void AudioCommonVecSqrti64(const int64_t* x, int32_t n, int16_t shift_left, int32_t* out);
// About |z| * 2^q of n complex values (re, im).
TALKWELL_API void AudioCommonQuickAmplitude(const int32_t* z, uint32_t n, int32_t q, int32_t* out);

// ==== Fixed point: logarithms ====

TALKWELL_API void AudioCommonLlog2(int32_t x, int16_t* exponent, int16_t* fraction_q15);
TALKWELL_API int32_t AudioCommonLog2(int32_t x);                   // log2(x), Q15
TALKWELL_API int32_t AudioCommonLog(int32_t x);                    // ln(x / 2^15), Q15; 0 for x <= 1
TALKWELL_API int16_t AudioCommonLlog10(int32_t x, int16_t q);      // log10(x / 2^q), Q11
TALKWELL_API int32_t AudioCommon10xlog10Sq(int32_t x, int16_t q);  // 10 log10(x / 2^q), Q15
TALKWELL_API int32_t AudioCommon10log10(int32_t x);                // 10 log10(x / 2^15), Q15
TALKWELL_API int32_t AudioCommonLog2Ns(int32_t x);                 // log2(x / 2^15), Q25
TALKWELL_API decltype(AudioCommonLog2Ns) AudioTmnrLog2;

TALKWELL_API void AudioCommonVecLog(const int32_t* x, int32_t n, int32_t* out);
TALKWELL_API void AudioCommonVec10log10(int32_t* out, int32_t n, const int32_t* x);
TALKWELL_API void AudioCommonVec10log1032x32(int32_t* out, const int32_t* x, int32_t q, int32_t n);  // out in Qq
TALKWELL_API void AudioCommonVec20xlog10q64(int32_t* out, const int32_t* x, int32_t n);  // 20 log10(x >> 5), Q15
// ln(x / 2^q_in) in Qq_out in the low word of each 64-bit slot, 0 in the high one.
TALKWELL_API void AudioCommonVecLnoQ15(int64_t* out, const int32_t* x, int16_t q_in, int32_t n, int16_t q_out);
TALKWELL_API decltype(AudioCommonVecLnoQ15) AudioTmnrVecLnQ15;

// ==== Fixed point: exponentials ====

TALKWELL_API int16_t AudioCommonExp2s(int16_t f);             // 2^(f / 2^15), Q14, f >= 0
TALKWELL_API int32_t AudioCommonLexp10i(int32_t x);           // 10^(x / 2^15), Q15, x >= 0
TALKWELL_API int32_t AudioCommonFnExp2(int16_t x);            // 2^(x / 2^11), Q15
TALKWELL_API int32_t AudioCommonFnExp(int16_t x);             // e^(x / 2^11), Q15
TALKWELL_API int32_t AudioCommonExp10(int32_t x, int32_t q);  // 10^(x / 2^q), Qq, q up to 28
TALKWELL_API int32_t AudioCommonExp10W32(int32_t x);          // 10^(x / 2^25), Q15
TALKWELL_API void AudioCommonVecFnExp(const int16_t* x, int16_t n, int32_t* out, int16_t q_out);
// e^(v / 2^16) in Qq_out, v being the low 23 bits of each 64-bit slot, with sign.
TALKWELL_API void AudioCommonVecExpoQs(int32_t* out, const int64_t* x, int32_t n, int16_t q_out);

// ==== Fixed point: vector helpers and levels ====

TALKWELL_API int32_t AudioCommonMul(int32_t a, int32_t b, int32_t q);  // low 32 bits of ab >> q
TALKWELL_API int32_t AudioMpyLlr(int32_t a, int32_t b);                // Q31 product, rounded

TALKWELL_API void AudioCommonVecSetInt16(int16_t* dst, int32_t n, int16_t v);
TALKWELL_API void AudioCommonVecSetInt32(int32_t* dst, int32_t n, int32_t v);
TALKWELL_API void AudioCommonVecCopyInt8(const int8_t* src, int32_t n, int8_t* dst);
TALKWELL_API void AudioCommonVecCopyInt16(const int16_t* src, int32_t n, int16_t* dst);
TALKWELL_API void AudioCommonVecCopyInt32(const int32_t* src, int32_t n, int32_t* dst);

TALKWELL_API int16_t AudioCommonMaxAbs16Vec(const int16_t* x, int32_t n);  // always reads x[0]
TALKWELL_API int32_t AudioCommonMaxAbs32Vec(const int32_t* x, int32_t n);  // always reads x[0]
// Index of the first maximum of x[first] ... x[last], `last` included.
TALKWELL_API int16_t AudioCommonMaxId32Vec(const int32_t* x, int16_t first, int16_t last, int32_t* max);
// The MAXIMUM of x[first] ... x[end - 1], whatever the name says.
TALKWELL_API int32_t AudioCommonMin32Vec(const int32_t* x, int16_t first, int16_t end);
TALKWELL_API decltype(AudioCommonMin32Vec) AudioSrecarCommonMin32Vec;
TALKWELL_API void AudioCommonVecBiggerInt32(const int32_t* a, const int32_t* b, int32_t n, int32_t* out);
TALKWELL_API int32_t AudioCommonSum16Vec(const int16_t* x, int32_t n);
TALKWELL_API int32_t AudioCommonSum32Vec(const int32_t* x, int32_t n);
TALKWELL_API decltype(AudioCommonSum32Vec) TMNR_SumAmplitude;
TALKWELL_API void AudioCommonAdd16Vec(const int16_t* a, const int16_t* b, int16_t n, int16_t* out);
TALKWELL_API void AudioCommonMult16VecScl(const int16_t* x, int16_t gain_q15, int16_t n, int16_t* out);
TALKWELL_API void AudioCommonExtractHVec(const int32_t* x, int16_t* out, int16_t n);
TALKWELL_API void AudioCommonSaturate16Vec(const int32_t* x, int16_t* out, int16_t n);
TALKWELL_API void AudioCommonShr32Vec(const int32_t* x, int32_t n, int16_t shift_right, int32_t* out);
TALKWELL_API void AudioCommonVecMul(int32_t* out, const int32_t* x, int32_t gain, int32_t q, int32_t n);
// alpha a + (1 - alpha) b; `a` may be `out`.
TALKWELL_API void AudioCommonSmoothAmplitude(int32_t* out, const int32_t* a, const int32_t* b, int16_t alpha_q15,
                                             int32_t n);

// 10^(db / 20) in Q15 for db from 0 to 96, or 10^(-db / 20) when `invert` is 1. 0 dB is 32888.
TALKWELL_API int32_t AudioCommonDb2Amp(int16_t db, int16_t invert);
TALKWELL_API decltype(AudioCommonDb2Amp) Zelvo_HHMF_DB2Amp;
TALKWELL_API int16_t AudioCommonAmp2Db(int32_t x, int16_t q);                // whole dB
TALKWELL_API int32_t AudioCommonCalcRms(int32_t n, const int16_t* samples);  // dB re full scale, Q15
// Spectral gains in Q15 from a-priori (xi) and a-posteriori (gamma) ratios in Q15. `work` holds 4n words.
TALKWELL_API void AudioCommonMapGain(int16_t* gain, const int32_t* xi, const int32_t* gamma, int32_t n,
                                     int16_t alpha_q15, int16_t floor_q15, int32_t* work);

// ==== Fixed point: angles, biquad, crossover ====
//
// 2^32 is a full turn.

TALKWELL_API int32_t AudioCommonSin(int32_t angle);                       // Q31
TALKWELL_API int32_t AudioCommonCos(int32_t angle);                       // Q31
TALKWELL_API int32_t AudioCommonSincos(uint32_t angle, int32_t* cosine);  // returns the sine; `cosine` may be null
TALKWELL_API int32_t AudioCommonAtan2(int32_t x, int32_t y);              // x FIRST; radians in Q25

struct AudioCommonFilterFormat {
    int32_t bQ, aQ, inQ, outQ;
    int32_t mode;  // 0: bQ + inQ = aQ + outQ; 1: any formats; else: states kept in the output's format
};
// One second-order section, b = {b0, b1, b2}, a = {unread, a1, a2}. `state` is two words, zero for a fresh filter.
TALKWELL_API void AudioCommonFilter(const int32_t* b, const int32_t* a, const int32_t* in, int32_t* out, int64_t* state,
                                    int32_t ignored, const AudioCommonFilterFormat* format, int32_t ignored2,
                                    int32_t n);
// Low and high are {b0 = b2, b1}, den is {-a1, -a2}, all in Qq. Rates 8000, 16000, 32000 Hz.
TALKWELL_API void AudioCommonCrossOverFilterCoefs(int32_t rate, int32_t corner_hz, int32_t* low, int32_t* high,
                                                  int32_t* den, int16_t q);

// ==== Fixed point: real FFT of 128, 256, 512, 1024 points ====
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

// ==== Fixed point: kernels of the hands-free noise reducer ====
//
// Element-wise ones work on pairs: the last element of an odd count stays as it is.

TALKWELL_API void Zelvo_MMHF_Sigmoid_HIFI(int32_t* out_q31, const int32_t* x_q16, int32_t n);           // 1 / (1 + e^x)
TALKWELL_API void Zelvo_MMHF_10Log10_HIFI(const int64_t* x, int16_t q, int16_t* out_db_q8, int32_t n);  // all n
// Mean power of n bins, dB in Q8 relative to 2^14.
TALKWELL_API int16_t Zelvo_MMHF_Power_HIFI(const int32_t* bins, uint32_t n);
TALKWELL_API int16_t Zelvo_MMHF_Power_opt(const int64_t* powers, uint32_t n);
// e^x / noise * 2^(q + 15), x being the real parts of n complex values in Q16.
TALKWELL_API void Zelvo_MMHF_PrioriSNRCep_HIFI(const int32_t* x, int32_t n, int16_t q, const int64_t* noise,
                                               int32_t* out);
// {ln |bin|^2, 0} for each bin in Qq; returns the fraction bits of the results.
TALKWELL_API int32_t Zelvo_MMHF_VecPowLn_Q_HIFI(int32_t* out, const int32_t* bins, int16_t q, int32_t n);
TALKWELL_API void Zelvo_MMHF_L_exp10_i_vec(const int32_t* x_q15, int16_t* out_q15, int32_t n);  // 10^-|x|
TALKWELL_API void Zelvo_MMHF_L64_divide_vec(const int64_t* num, const int64_t* den, int32_t* out, int16_t q, int32_t n);
// In place; x holds n + 2 words, n up to 512.
TALKWELL_API void MMHF_Realfft(int32_t* x, int32_t n, int16_t q);
TALKWELL_API void MMHF_Realifft(int32_t* x, int32_t n, int16_t q);
TALKWELL_API int16_t MMHF_Realifft_opt(int32_t* x, int32_t n);  // returns the result's block exponent

// The smoothed levels that the hands-free noise reducer keeps between frames. It
// embeds this record in its state, sets the counts, flags and the microphone
// level before each call, and reads the levels after it.
struct MmhfLevels {
    int16_t frame_count;    // 1 in the first frame
    int16_t mic_level_q8;   // dB
    int16_t decisions[16];  // ring of mode decisions
    int16_t decision_pos;
    int16_t hold;  // keeps floor and long-term level
    int32_t floor_q15;
    int32_t long_term_q15;
    int16_t quiet_count;  // 0 ... 15
    int16_t quiet;
    int16_t gate_count;
    int32_t activity_count;
    int32_t tracker_switch;
    int32_t lower_q15;
    int32_t upper_q15;
};
TALKWELL_API void Zelvo_MMHF_CalcSpecDb(MmhfLevels* levels, const int64_t* powers);  // 128 bins

// ==== Float: approximations ====

TALKWELL_API float AudioVqeVoiceAbsFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceAbsFloat) SreCarAbsFloat, Zelvo_voipShf_fabsf_c, CarAudioVqeVoiceAbsFloat;
TALKWELL_API float AudioVqeVoiceSinFloat(float x);
TALKWELL_API decltype(AudioVqeVoiceSinFloat) AudioSrecarCommonSinfc, CarAudioVqeVoiceSinFloat;
TALKWELL_API float AudioVqeVoiceCosFloat(float x);  // cos 0 is 0.9999992
TALKWELL_API decltype(AudioVqeVoiceCosFloat) AudioSrecarCommonCosfc, CarAudioVqeVoiceCosFloat;
TALKWELL_API float AudioVqeVoiceTanFloat(float x);   // 0 where the cosine vanishes
TALKWELL_API float AudioSrecarCommonTanfc(float x);  // divides whatever the cosine is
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
TALKWELL_API float AudioSrecarCommonExpfc(float x);  // x clamped to -20 ... 20
TALKWELL_API float AudioVqeVoiceLogFloat(float x);   // ln 0 is -88.03
TALKWELL_API float AudioSrecarCommonLogfc(float x);
TALKWELL_API float AudioVqeVoiceLog10Float(float x);
TALKWELL_API float AudioSrecarCommonLog10fc(float x);
TALKWELL_API float AudioVqeVoicePowFloat(float x, float y);
TALKWELL_API float AudioSrecarCommonPowfc(float x, float y);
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

// Full convolution: nx + nh - 1 values, their number through ny.
TALKWELL_API void AudioVqeVoiceCommonVecConvFLOAT(const float* x, int32_t nx, const float* h, int32_t nh, float* y,
                                                  int32_t* ny);
// y = alpha y + (1 - alpha) x
TALKWELL_API void AudioVqeVoiceCommonVecTimeSmoothFLOAT(const float* x, int32_t n, float* y, float alpha);
// Each bin with its two neighbours; x and y are distinct.
TALKWELL_API void AudioVqeVoiceCommonVecFreqSmoothFLOAT(const float* x, int32_t n, float* y, float alpha);
TALKWELL_API void AudioVqeVoiceCommonVecQsort(float* x, int16_t n, int16_t* index, int32_t descending);
TALKWELL_API void AudioVqeVoiceCommonDpgaOnFft(int16_t* x, uint32_t n, int16_t gain);  // 2 x gain, clamped
TALKWELL_API int16_t AudioVqeVoiceCommonCalcRMS(int32_t n, const int16_t* samples);    // dB re full scale

// ==== Float: network kernels ====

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

struct AudioVqeVoiceCol2imGeometry {
    int32_t row_stride, col_stride;
    int32_t in_cols, in_rows;
    int32_t row_dilation, col_dilation;
    int32_t row_padding, col_padding;
    int32_t kernel_rows, kernel_cols;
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
TALKWELL_API void AudioVqeVoiceCol2imInnerLoop(float** cursor, const AudioVqeVoiceCol2imGeometry* geometry, float* out,
                                               int32_t row0, int32_t col0);
TALKWELL_API IntX4 AudioVqeVoiceQuantGetRound(FloatX4 x);  // halves away from zero
TALKWELL_API float AudioVqeVoiceQuantGetScale(const float* x, int32_t n);
TALKWELL_API float AudioVqeVoiceDataQuant2Int8(const float* x, int8_t* q, int32_t n);  // returns the scale
TALKWELL_API void AudioVqeVoiceMatrixMulInt8Neon(AudioVqeVoiceGemmParams* p);
TALKWELL_API void AudioVqeVoiceMatrixMulQuantization(AudioVqeVoiceGemmParams* p, void* scratch);  // 4k + 4n bytes

// ==== Float: real FFT of 256, 512, 1024, 2048 points ====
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

// ==== Float: packed transforms, any power of two up to 2048 ====
//
// Lengths count floats, also where a complex value takes two: CommonCdft(n, ...)
// transforms n / 2 of them. With sign >= 0 the sums run over e^(+2 pi i j k / n). A
// packed real spectrum is R[0], R[n/2], then R[k], I[k], I being the imaginary part
// with the other sign than usual.
//
// The tables stay in the caller's `ip` (2 words used) and `w` (n / 4 floats for
// CommonCdft, n / 2 for CommonRdft, 5n / 4 for CommonDdft and CommonDdst, 5n / 8 for
// CommonDfct and CommonDfst); set ip[0] = ip[1] = 0 to have them built. `t` holds
// n / 2 + 1 floats. The tables take the fast arctangent of 1, 0.7852316, for pi / 4.

TALKWELL_API void CommonCdft(int32_t n, int32_t sign, float* a, int32_t* ip, float* w);
TALKWELL_API decltype(CommonCdft) CommonRdft, CommonDdft, CommonDdst, CarCommonCdft, CarCommonRdft, CarCommonDdft,
    CarCommonDdst;
TALKWELL_API void CommonDfct(int32_t n, float* a, float* t, int32_t* ip, float* w);
TALKWELL_API decltype(CommonDfct) CommonDfst, CarCommonDfct, CarCommonDfst;
TALKWELL_API void CommonMakewt(int32_t nw, int32_t* ip, float* w);
TALKWELL_API decltype(CommonMakewt) CommonMakect, CarCommonMakewt, CarCommonMakect;
TALKWELL_API void CommonCftfSub(int32_t n, float* a, float* w);
TALKWELL_API decltype(CommonCftfSub) CommonCftbSub, CommonCft1st, CarCommonCftfSub, CarCommonCftbSub, CarCommonCft1st;
TALKWELL_API void CommonCftmdl(int32_t n, int32_t l, float* a, float* w);
TALKWELL_API decltype(CommonCftmdl) CarCommonCftmdl;
TALKWELL_API void CommonBitrv2(int32_t n, int32_t* ip, float* a);
TALKWELL_API decltype(CommonBitrv2) CommonBitrv2Conj, CarCommonBitrv2, CarCommonBitrv2Conj;
TALKWELL_API void CommonRftfSub(int32_t n, float* a, int32_t nc, float* c);
TALKWELL_API decltype(CommonRftfSub) CommonRftbSub, CommonDctSub, CommonDstSub, CarCommonRftfSub, CarCommonRftbSub,
    CarCommonDctSub, CarCommonDstSub;

TALKWELL_API void CommonFFT(int16_t n, float* a);
TALKWELL_API decltype(CommonFFT) CommonIFFT, CarCommonFFT, CarCommonIFFT;
// n/2 + 1 complex bins, n + 2 floats, as the real FFT above has them. All return 0.
TALKWELL_API int32_t AudioVqeVoiceCommonFFTFloat(int16_t n, const float* in, float* out, int32_t q, float* work);
TALKWELL_API decltype(AudioVqeVoiceCommonFFTFloat) CarAudioVqeVoiceCommonFFTFloat;
// Overwrites `data`, which may be `out`; the last argument is not used.
TALKWELL_API int32_t AudioVqeVoiceCommonFFTFloatQ0(int16_t n, float* data, float* out, float* work);
TALKWELL_API decltype(AudioVqeVoiceCommonFFTFloatQ0) CarAudioVqeVoiceCommonFFTFloatQ0;
// INPUT first, and scaled: returns the samples themselves. `work` holds n + 2 floats.
TALKWELL_API int32_t AudioVqeVoiceCommonIFFTFloat(const float* in, float* out, int32_t n, float* work);
TALKWELL_API decltype(AudioVqeVoiceCommonIFFTFloat) CarAudioVqeVoiceCommonIFFTFloat;

}  // extern "C"

// The fixed-point maths by its exported names: argument orders and number formats.
// Leaf functions over the caller's memory; they never fail, allocate or keep state.
// Loops take the inline functions behind them:
//
//   fixmath.h      clamping sums, shifts and products
//   fixcore.h      division, roots, logarithms, exponentials
//
// The orders follow no single rule, and the compiler can't tell two pointers
// apart: look here before you call. A value in Qn is an integer v that stands for
// v / 2^n. A vector function with a count below 1 does nothing. Where one body
// has several names, the others stand below it as decltype(first name).
//
// Results are approximations that thresholds were tuned on: never replace a call
// by the maths library, nor a table division by `/`.
#pragma once

#include <cstdint>

#include "algo/common/fixed/fixtables.h"
#include "talkwell/export.h"

extern "C" {

// ==== Division, roots, magnitude ====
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

// ==== Logarithms ====

TALKWELL_API int32_t AudioCommonLog2(int32_t x);                   // log2(x), Q15
TALKWELL_API int32_t AudioCommonLog(int32_t x);                    // ln(x / 2^15), Q15; 0 for x <= 1
TALKWELL_API int16_t AudioCommonLlog10(int32_t x, int16_t q);      // log10(x / 2^q), Q11
TALKWELL_API int32_t AudioCommon10xlog10Sq(int32_t x, int16_t q);  // 10 log10(x / 2^q), Q15
TALKWELL_API int32_t AudioCommon10log10(int32_t x);                // 10 log10(x / 2^15), Q15

TALKWELL_API void AudioCommonVecLog(const int32_t* x, int32_t n, int32_t* out);
TALKWELL_API void AudioCommonVec10log10(int32_t* out, int32_t n, const int32_t* x);
TALKWELL_API void AudioCommonVec10log1032x32(int32_t* out, const int32_t* x, int32_t q, int32_t n);  // out in Qq
TALKWELL_API void AudioCommonVec20xlog10q64(int32_t* out, const int32_t* x, int32_t n);  // 20 log10(x >> 5), Q15

// ==== Exponentials ====

TALKWELL_API int16_t AudioCommonExp2s(int16_t f);             // 2^(f / 2^15), Q14, f >= 0
TALKWELL_API int32_t AudioCommonLexp10i(int32_t x);           // 10^(x / 2^15), Q15, x >= 0
TALKWELL_API int32_t AudioCommonFnExp2(int16_t x);            // 2^(x / 2^11), Q15
TALKWELL_API int32_t AudioCommonFnExp(int16_t x);             // e^(x / 2^11), Q15
TALKWELL_API int32_t AudioCommonExp10(int32_t x, int32_t q);  // 10^(x / 2^q), Qq, q up to 28
TALKWELL_API int32_t AudioCommonExp10W32(int32_t x);          // 10^(x / 2^25), Q15
TALKWELL_API void AudioCommonVecFnExp(const int16_t* x, int16_t n, int32_t* out, int16_t q_out);
// e^(v / 2^16) in Qq_out, v being the low 23 bits of each 64-bit slot, with sign.
TALKWELL_API void AudioCommonVecExpoQs(int32_t* out, const int64_t* x, int32_t n, int16_t q_out);

// ==== Vector helpers and levels ====

TALKWELL_API void AudioCommonVecSetInt16(int16_t* dst, int32_t n, int16_t v);
TALKWELL_API void AudioCommonVecSetInt32(int32_t* dst, int32_t n, int32_t v);
TALKWELL_API void AudioCommonVecCopyInt8(const int8_t* src, int32_t n, int8_t* dst);
TALKWELL_API void AudioCommonVecCopyInt16(const int16_t* src, int32_t n, int16_t* dst);
TALKWELL_API void AudioCommonVecCopyInt32(const int32_t* src, int32_t n, int32_t* dst);

TALKWELL_API int16_t AudioCommonMaxAbs16Vec(const int16_t* x, int32_t n);  // always reads x[0]
TALKWELL_API int32_t AudioCommonMaxAbs32Vec(const int32_t* x, int32_t n);  // always reads x[0]
// Index of the first maximum of x[first] ... x[last], `last` included.
TALKWELL_API int16_t AudioCommonMaxId32Vec(const int32_t* x, int16_t first, int16_t last, int32_t* max);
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
TALKWELL_API int32_t AudioCommonCalcRms(int32_t n, const int16_t* samples);  // dB re full scale, Q15
// Spectral gains in Q15 from a-priori (xi) and a-posteriori (gamma) ratios in Q15. `work` holds 4n words.
TALKWELL_API void AudioCommonMapGain(int16_t* gain, const int32_t* xi, const int32_t* gamma, int32_t n,
                                     int16_t alpha_q15, int16_t floor_q15, int32_t* work);

// ==== Angles, biquad, crossover ====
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

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API void AudioCommonLlog2(int32_t x, int16_t* exponent, int16_t* fraction_q15);
TALKWELL_API int32_t AudioCommonLog2Ns(int32_t x);  // log2(x / 2^15), Q25
TALKWELL_API decltype(AudioCommonLog2Ns) AudioTmnrLog2;
// ln(x / 2^q_in) in Qq_out in the low word of each 64-bit slot, 0 in the high one.
TALKWELL_API void AudioCommonVecLnoQ15(int64_t* out, const int32_t* x, int16_t q_in, int32_t n, int16_t q_out);
TALKWELL_API decltype(AudioCommonVecLnoQ15) AudioTmnrVecLnQ15;
TALKWELL_API int16_t AudioCommonAmp2Db(int32_t x, int16_t q);  // whole dB
// The MAXIMUM of x[first] ... x[end - 1], whatever the name says.
TALKWELL_API int32_t AudioCommonMin32Vec(const int32_t* x, int16_t first, int16_t end);
TALKWELL_API decltype(AudioCommonMin32Vec) AudioSrecarCommonMin32Vec;
TALKWELL_API int32_t AudioCommonMul(int32_t a, int32_t b, int32_t q);  // low 32 bits of ab >> q
TALKWELL_API int32_t AudioMpyLlr(int32_t a, int32_t b);                // Q31 product, rounded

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

}  // extern "C"

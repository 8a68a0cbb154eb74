// The direction finder: the angle of the loudest source before 4 or 6 microphones in a
// line, in whole degrees. 0 lies beyond the last microphone, 90 is broadside.
//
// Pairs of microphones two and three places apart are correlated between 1 and 6 kHz with
// every bin at the same weight. A spline through the few lags that the array's length
// allows gives 50 points for each sample, and the angle whose delays collect most of all
// pairs' correlation wins.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

namespace mic_array {

constexpr int kMostMics = 6;
constexpr int kMostBins = 512;
constexpr int kMostPairs = 2 * kMostMics - 5;
constexpr int kMostLags = 20;
constexpr int kPointsPerLag = 50;
constexpr int kPoints = kMostLags * kPointsPerLag;
constexpr int kAngles = 180;  // 1 to 180 degrees

constexpr bool known_mic_count(int mics)
{
    return mics == 4 || mics == kMostMics;
}

}  // namespace mic_array

struct DoaState {
    uint16_t frame;  // 1 in the first frame, and never again
    int16_t bins;
    int16_t fftLength;
    int16_t micCount;
    int16_t mode;  // only recorded
    int16_t firstBin;
    int16_t endBin;
    int16_t pairCount;
    int16_t lagCount;    // lag 0 is entry lagCount / 2
    int16_t pointCount;  // of `points`
    float spectra[mic_array::kMostMics][2 * mic_array::kMostBins];
    float micWeight[mic_array::kMostMics];                        // in the level to which all are matched
    float magnitude[mic_array::kMostMics][mic_array::kMostBins];  // smoothed
    float lags[mic_array::kMostPairs][mic_array::kMostLags];      // the smoothed correlation
    // Point m lies m / 50 behind the first lag.
    int16_t pointOfAngle[mic_array::kMostPairs][mic_array::kAngles];
    int16_t points[mic_array::kPoints];  // all that an angle needs, ascending
    int16_t angle;
};

// Holds nothing between frames.
struct DoaWork {
    float correlation[2 * mic_array::kMostBins + 2];
    float fftWork[2 * mic_array::kMostBins + 2];
    float curves[mic_array::kMostPairs][mic_array::kPoints];  // valid at the state's `points`
};

extern "C" {

// Both answer 0 or kBeamformBadMicCount. fft_length: 512 or 1024; spectra: FFT / 2 bins each.
TALKWELL_API int32_t Zelvo_QEL_TV_DOA_Init(DoaState* state, int16_t mic_count, int16_t mode, int16_t fft_length,
                                           float spacing_m);
TALKWELL_API int32_t Zelvo_qel_tv_doa_Process(DoaState* state, const float* const* spectra, int16_t* angle,
                                              DoaWork* work);

// ---- Its stages, on the spectra in the state ----

TALKWELL_API void MicCalibration(DoaState* state, DoaWork* work);
TALKWELL_API int16_t zelvo_qel_tv_doa_EstiDOA(DoaState* state, DoaWork* work);
// Renew the lags: of all pairs, and of those that are `places` apart (2 or 3).
TALKWELL_API void getGCCFunction(DoaState* state, DoaWork* work);
TALKWELL_API void GetGccPHAT(DoaState* state, int32_t places, DoaWork* work);
TALKWELL_API int16_t zelvo_qel_tv_doa_Srp(const DoaState* state, DoaWork* work);
TALKWELL_API void My_spline(const DoaState* state, const float* lags, float* curve);
TALKWELL_API float zelvo_qel_tv_doa_FindSumGcc(const DoaState* state, const DoaWork* work, int32_t angle);
// 1 + the place of the first maximum.
TALKWELL_API int16_t findMaxSRP(const float* power, int32_t count);
// The not-a-knot spline through 2 to 20 values one apart: count - 1 cubic coefficients, then
// as many quadratic, linear and constant ones, each piece from its own left end.
TALKWELL_API void splinepp(const float* values, int32_t count, float* coefficients);

// ---- For hosts: nothing in the library calls these ----

// Cosines of whole degrees.
extern TALKWELL_API const std::array<float, 360> g_zelvoQelTVDoaCosAlpha;
// The `points` of six microphones 35 mm apart. Init finds those of the array it is given.
extern TALKWELL_API const std::array<int32_t, 281> g_zelvoGccSplineMask;
TALKWELL_API void zelvo_qel_tv_doa_GetMicDataMag(const DoaState* state, float* magnitude);  // of microphone 0

}  // extern "C"

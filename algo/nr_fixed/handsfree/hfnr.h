// The hands-free spatial noise reducer: steers a beam of three microphones at the talker
// and turns what it lets through into one gain for each bin, which the AGC applies.
//
//          90 degrees
//     2                    Microphone 3 is the corner of both pairs. A sound from the angle
//     |                    a counts as the talker's where ratio * sin a >= cos a, else as
//     3 ------- 1   0      noise: choose the ratio so that the talker is on the right side.
//
//     high-pass, window, FFT -> direction of the frame and of each bin -> covariance of the
//     noise -> MVDR beam -> gain = |beam| / |microphone|, lowered further in noise
//
// The gains stay at 1 until five frames of noise have been heard. The steering is computed
// in the first frame: a new angle or spacing needs a new Init.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

struct AudioHfnrState;
struct AudioMaintainTrace;

constexpr uint32_t kAudioHfnrStateBytes = 57840;

enum HfnrCode : int32_t {
    kHfnrNoState = -1,
    kHfnrNoParams = -2,
    kHfnrNoScratch = -3,
    kHfnrNoFrame = -4,
    kHfnrNoGains = -5,
    kHfnrBadBandIndex = -6,
    kHfnrMisalignedState = -7,
    kHfnrSpacingOutOfRange = -8,
    kHfnrSwitchesOutOfRange = -9,
    kHfnrAngleOutOfRange = -13,
    kHfnrUnusedAngleOutOfRange = -14,
    kHfnrDirectionRatioOutOfRange = -15,
    kHfnrUnusedRatioOutOfRange = -16,
    kHfnrGuardDamaged = -17,
    kHfnrAngleOffsetOutOfRange = -18,
};

enum AudioHfnrSwitch : uint16_t {
    kHfnrHighPass = 1 << 0,
    kHfnrNoAngle = 3 << 1,  // with both bits the angle is not taken, and the gains are 1
    kHfnrBeam = 1 << 3,
};

// The noise reducers' shared block as this one reads it.
struct [[gnu::packed]] AudioHfnrParams {
    uint16_t switches;  // AudioHfnrSwitch
    uint16_t unread;
    uint16_t spacing13MetresQ15;   // between microphones 1 and 3, 0.3 m at most
    uint16_t spacing23MetresQ15;   // 0.2 m at most
    uint16_t angleDegrees;         // of the talker, 0 ... 359
    uint16_t unusedAngle;          // only stored, 5760 at most
    uint16_t directionRatioQ14;    // 1.0 at most
    uint16_t unusedRatio;          // only stored, 16384 at most
    uint8_t floorDepthQ8;          // how much more than the beam is taken in noise; 0: nothing
    uint8_t gainFloorQ8;           // the least of that further gain
    int16_t angleOffsetDegreesQ5;  // of the pair 1 and 3, 45 degrees either way
    uint8_t unreadTail[8];
};
static_assert(sizeof(AudioHfnrParams) == 28);

extern "C" {

// band: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz.
TALKWELL_API int32_t AudioHfnrInit(AudioHfnrState* state, uint16_t band);
TALKWELL_API int32_t AudioHfnrSetParams(AudioHfnrState* state, const AudioHfnrParams* params);
TALKWELL_API int32_t AudioHfnrGetParams(const AudioHfnrState* state, AudioHfnrParams* params);
//   gains      the shared record's hfGain with the two words behind it
//   mean_gain  may be null
TALKWELL_API int32_t AudioHfnrApply(AudioHfnrState* state, const int16_t* mic1, const int16_t* mic2,
                                    const int16_t* mic3, int16_t* gains, int16_t* mean_gain, void* scratch,
                                    AudioMaintainTrace* trace);

// Pieces of the functions above.
TALKWELL_API void zelvo_HFNR_InitMemDetect(AudioHfnrState* state);
// The power of each bin as mantissa * 2^-exponent, of a spectrum * 2^-spectrum_exponent.
TALKWELL_API void zelvo_Hfnr_Complex_Conj_MultSelf(const int32_t* spectrum, int32_t bins, int32_t spectrum_exponent,
                                                   int32_t* mantissas, int8_t* exponents);
// The first of the largest values.
TALKWELL_API int32_t zelvo_Hfnr_VecMaxItemInt32(const int32_t* values, int32_t count, int32_t* index);
// cross / sqrt(a b) in Q16, of such mantissas and exponents. `work` holds two words for each bin.
TALKWELL_API void zelvo_Hfnr_Gcc_Cxy(const int32_t* auto_a, const int32_t* auto_b, const int32_t* cross,
                                     const int8_t* exponents_a, const int8_t* exponents_b,
                                     const int8_t* cross_exponents, int32_t* out_q16, int32_t bins, int32_t* work);
TALKWELL_API void Zelvo_HFNR_vecCopyINT16ToINT32(const int16_t* from, int32_t count, int32_t* to);

// The high-pass, Q20: A feedback with its sign, B numerator. It halves the signal.
extern TALKWELL_API const std::array<int32_t, 3> zelvo_hfnr_hpFilterCoefA_16k, zelvo_hfnr_hpFilterCoefB_16k,
    zelvo_hfnr_hpFilterCoefA_8k, zelvo_hfnr_hpFilterCoefB_8k;
// The direction finder's windows: sin^2(pi (n + 1) / (N + 1)), Q15.
extern TALKWELL_API const std::array<int16_t, 256> zelvo_hfnr_mvdrWinCoef_16k;
extern TALKWELL_API const std::array<int16_t, 128> zelvo_hfnr_mvdrWinCoef_8k;
// Each bin's radians to the metre at 344 m/s in Q7, and metres to the radian in Q14.
extern TALKWELL_API const std::array<int16_t, 257> zelvo_hfnr_phasic_diff, zelvo_hfnr_phasic_diff_reciprocal;

}  // extern "C"

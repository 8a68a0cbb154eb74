// The linear stage. In each bin the echo is a sum over the reference's last 3 to 5 spectra,
// and two filters learn its weights side by side: an NLMS filter, which follows a change
// quickly, and a Kalman filter, which settles deeper and holds still in double talk.
//
//   samples -> history -> window, FFT -> ring of 5 spectra -> weights -> error
#pragma once

#include <array>
#include <cstdint>

#include "algo/aec_fixed/arithmetic.h"
#include "talkwell/export.h"

struct AudioAecState;
struct AudioCommonState;

constexpr int kAecRingSlots = 5;
constexpr int16_t kAecLeastPartitions = 3;
constexpr int kAecHistoryFrames = 9;  // the longest delay and one window

// One reference with its filters. Weights are in Q28, a row of bins for each partition;
// partition p meets ring slot (ringSlot + p) mod 5.
struct AecFilterChannel {
    int16_t partCount;
    int16_t ringSlot;  // of the newest spectrum; counts down
    int32_t nlmsMu;    // Q31
    int32_t* farRing;  // null in a channel that doesn't exist
    int32_t* nlmsWeights;
    int16_t* farHistory;
    int64_t* farPower;    // smoothed
    int64_t* errPowSlow;  // of the NLMS filter's error
    int64_t* errPowFast;
    int32_t* kalmanWeights;
    uint32_t* kalmanCov;  // the weights' uncertainty, Q31
    int64_t* kalmanAux;   // the Kalman filter's smoothed error power
};

struct AecLinear {
    AecFilterChannel channel[2];
    int16_t refWritePos;  // where the newest frame begins in both histories
    int16_t peakSlot;     // the ring slot that meets the strongest partition
    int16_t partBinLo;    // the bins by which that is judged
    int16_t partBinHi;
    // For each ring slot, how alike neighbouring samples of its frame are, Q31: positive in voiced speech.
    int32_t farLag1Corr[kAecRingSlots];
    int64_t kalmanPower[aec_fixed::kMaxBins];  // of the Kalman filter's error, later of the filters' input
};

extern "C" {

// ---- The reference ----

// Appends a frame to each history and returns the first one's level. `second` may be null.
TALKWELL_API int16_t AecRefreshBuff(AudioAecState* state, const AudioCommonState* common, const int16_t* first,
                                    const int16_t* second);
// Puts the delayed window's spectrum into the next ring slot. Returns what AecTimeDomainProperties does.
TALKWELL_API int32_t AecAddWin(AudioAecState* state, void* work);
// Sets the slot's farLag1Corr and micZcr, and returns the latter.
TALKWELL_API int32_t AecTimeDomainProperties(AudioAecState* state, int16_t slot);
// Sets peakSlot.
TALKWELL_API void AecFilterDelayEstimate(AudioAecState* state);

// ---- The filters ----

// From the frame's `input` to its `error` and `weighted`. pass: 1 or 2, the reference's number.
TALKWELL_API void AecTwoAdaptiveFilter(AudioAecState* state, AudioCommonState* common, AecFilterChannel* channel,
                                       void* work, int16_t pass);
// error = input - the echo that the weights predict
TALKWELL_API void AecFilter(const AudioAecState* state, const AecFilterChannel* channel, const int32_t* input,
                            int32_t* error, const int32_t* weights_q28);
TALKWELL_API void AecFilterUpdateNlms(const AudioAecState* state, AecFilterChannel* channel, const int32_t* error,
                                      const int64_t* error_power);
// For each bin the factor, 1 at most, that keeps its update within what nlmsStepMode allows.
// A bin's update is its pair of words * 2^-exponent, in units of 1 / sample.
TALKWELL_API void AecNlmsAdjustStepCoef(const AudioAecState* state, const int32_t* updates, const int16_t* exponents,
                                        int32_t* factors_q31);

// 2^(i / 128) / 2 in Q15
extern TALKWELL_API const std::array<int16_t, 129> G_AUDIO_AEC_GASGAIN_2POW_0TO1_DIV2_Q15;

}  // extern "C"

namespace aec_fixed {

int32_t* ring_spectrum(const AudioAecState& state, const AecFilterChannel& channel, int slot);
// The ring's spectra, the newest first.
std::array<const int32_t*, kAecRingSlots> spectra_by_age(const AudioAecState& state, const AecFilterChannel& channel);

}  // namespace aec_fixed

// ---- For hosts: nothing in the library calls these ----

extern "C" {

// Bytes of one ring slot and of one partition.
TALKWELL_API void AecGetSubLen(const AudioAecState* state, int16_t* slot_bytes, int16_t* partition_bytes);

}  // extern "C"

// FMP's state and stages, for its own files. Magnitudes are |X| * 2^8.
#pragma once

#include <array>
#include <cstdint>

#include "algo/nr_fixed/comfort_noise/fmp.h"

constexpr int kFmpNarrowBands = 18;  // Bark bands at 8 kHz
constexpr int kFmpWideBands = 21;    // and at 16 kHz
constexpr int kFmpBinWords = 258;    // room for one value for each bin up to 8 kHz
constexpr int kFmpUpperGroups = 16;  // the upper half at 32 kHz, in groups of
constexpr int kFmpUpperGroupBins = 16;
constexpr int kFmpMagnitudeBits = 8;
constexpr int kFmpPhases = 650;

// The head of the state. An FmpNarrowTracks or an FmpWideTracks follows it.
struct AudioFmpState {
    uint32_t headGuards[2];
    int16_t bandIndex;
    int16_t windowLength;  // 20 ms in samples
    int16_t frameLength;
    int16_t fftLength;
    int16_t skipOn;
    uint32_t frames;  // 1 in the first
    int32_t bandCount;
    const int16_t* bandEdges;
    int32_t framesSinceHold;
    uint16_t middleGuard;
    uint16_t seed;
    int16_t deviceMode;
    int16_t comfortNoiseOn;
    int16_t comfortLevel;
    int16_t pullDown;
    int8_t riseFrames;  // frames since the last hold, up to 100
    int8_t anrOn;
    uint16_t secondMiddleGuard;
    int32_t speechPower;   // smoothed mean squares of the speech magnitude
    int32_t comfortPower;  // and of the comfort level
};

struct FmpNarrowTracks {
    int32_t floor[kFmpNarrowBands];
    int32_t weightedSpeech[kFmpBinWords];
    int32_t louderScore[kFmpNarrowBands];
    int32_t quieterFrames[kFmpNarrowBands];
    uint32_t tailGuards[2];
};

struct FmpWideTracks {
    int32_t floor[kFmpWideBands];
    uint32_t floorGuard;
    int32_t weightedSpeech[kFmpBinWords];
    int32_t louderScore[kFmpWideBands];
    uint32_t scoreGuard;
    int32_t quieterFrames[kFmpWideBands];
    int32_t upperFloor[kFmpUpperGroups];
    uint32_t tailGuards[2];
};

static_assert(sizeof(AudioFmpState) + sizeof(FmpNarrowTracks) <= fmp_state_bytes(0));
static_assert(sizeof(AudioFmpState) + sizeof(FmpWideTracks) <= fmp_state_bytes(1));

// What both kinds of tracks have.
struct FmpTracks {
    int32_t* floor;           // of each band
    int32_t* weightedSpeech;  // of each bin: the microphone's magnitude times the reducer's gain
    int32_t* louderScore;     // of each band: grows while it is well above its floor
    int32_t* quieterFrames;   // of each band: frames in a row below its floor
    uint32_t* tailGuards;
};

inline int fmp_bins(const AudioFmpState& state)
{
    return state.fftLength / 2 + 1;
}

inline FmpWideTracks& fmp_wide_tracks(AudioFmpState& state)
{
    return *reinterpret_cast<FmpWideTracks*>(&state + 1);
}

inline FmpTracks fmp_tracks(AudioFmpState& state)
{
    const auto view = [](auto& t) {
        return FmpTracks{t.floor, t.weightedSpeech, t.louderScore, t.quieterFrames, t.tailGuards};
    };
    return state.bandIndex == 0 ? view(*reinterpret_cast<FmpNarrowTracks*>(&state + 1)) : view(fmp_wide_tracks(state));
}

// Has the canceller left less than half of a bin's magnitude?
constexpr bool fmp_halved(int32_t aec_magnitude, int32_t reference_magnitude)
{
    return aec_magnitude < reference_magnitude - aec_magnitude;
}

struct FmpScratch {
    // The bins that the comfort noise brings down, gathered for one division.
    int32_t numerators[kFmpBinWords];
    int32_t denominators[kFmpBinWords];
    int16_t ratiosQ15[kFmpBinWords];
    int16_t bins[kFmpBinWords];

    int32_t referenceMagnitude[kFmpBinWords];
    int32_t aecSpectrum[514];
    int32_t nrSpectrum[514];
    int32_t aecMagnitude[kFmpBinWords];
    int32_t nrMagnitude[kFmpBinWords];
    int32_t comfortLevel[kFmpBinWords];
};
static_assert(sizeof(FmpScratch) <= kFmpScratchBytes);

extern "C" {

// Band i has the bins from edge i to before edge i + 1.
extern TALKWELL_API const std::array<int16_t, kFmpNarrowBands + 1> g_audioFmpBarkBandTab8K;
extern TALKWELL_API const std::array<int16_t, kFmpWideBands + 1> g_audioFmpBarkBandTab16K;
// Cosine and sine of pseudo-random phases, Q15.
extern TALKWELL_API const std::array<int16_t, kFmpPhases> G_AUDIO_COMMON_PHASEPOSITIONCOSTAB,
    G_AUDIO_COMMON_PHASEPOSITIONSINTAB;

// ---- fmp.cpp ----

TALKWELL_API void AudioFmpProcess(AudioFmpState* state, AudioCommonState* common, int32_t* out, AudioFmpStruPara* para);

// ---- noise_floor.cpp. `bands` are the band means of the reducer's magnitude. ----

TALKWELL_API void AudioFmpCalcEngAndMag(const int32_t* spectrum, const void* unused, int32_t* magnitudes,
                                        int16_t exponent, const AudioFmpStruPara* para);
TALKWELL_API void AudioFmpGetNrMag(int32_t count, const int16_t* gains_q15, const int32_t* magnitudes, int32_t* out);
TALKWELL_API void AudioFmpCalcBandMag(const AudioFmpState* state, const int32_t* magnitudes, int32_t band_count,
                                      int32_t* bands);
// 1 when the canceller has emptied or halved many bins.
TALKWELL_API int32_t AudioFmpJudgeEchoAera(const AudioFmpState* state, const int32_t* aec_magnitude,
                                           const int32_t* reference_magnitude);
// Sets the hold when the canceller took much from the bins below `end`. anr_on chooses what it is compared with.
TALKWELL_API void AudioFmpReviseFrameVad(const AudioFmpState* state, AudioFmpStruPara* para, int32_t end,
                                         int32_t anr_on);
TALKWELL_API void AudioFmpFirstEstimateNoise(AudioFmpState* state, const int32_t* bands, int32_t band_count);
TALKWELL_API void AudioFmpInitalNoise(AudioFmpState* state, const int32_t* nr_magnitude, int32_t band_count);
TALKWELL_API void AudioFmpCalcBandSpeechVad(AudioFmpState* state, const int32_t* bands);
TALKWELL_API void AudioFmpCalcBandNoiseVad(AudioFmpState* state, const int32_t* bands);
TALKWELL_API void AudioFmpSmoothFloorNoise(AudioFmpState* state, const int32_t* bands);
TALKWELL_API void AudioFmpSlowRiseFloorNoise(AudioFmpState* state, const int32_t* bands, int32_t hold);
TALKWELL_API void AudioFmpFastDescendFloorNoise(AudioFmpState* state, const int32_t* bands, int32_t hold);
// Pulls the floor down to the speech, spreads it over the bins and publishes both levels.
TALKWELL_API void AudioFmpInterpolateSpeechMag(AudioFmpState* state, AudioCommonState* common,
                                               const int32_t* speech_magnitude, int32_t* comfort_level);

// ---- synthesis.cpp ----

// Works on the context's copy of the reducer's spectrum.
TALKWELL_API void AudioFmpComfortNoise(AudioFmpState* state, const AudioCommonState* common, AudioFmpStruPara* para);

}  // extern "C"

// Fills the context's magnitudes, decisions and comfort level, and moves the floor.
void fmp_track_floor(AudioFmpState& state, AudioCommonState& common, AudioFmpStruPara& para);
// The upper half at 32 kHz; `upper` is its first bin.
void fmp_track_upper_floor(AudioFmpState& state, const int32_t* upper, int16_t exponent, const AudioFmpStruPara& para);
void fmp_fill_upper_band(AudioFmpState& state, int16_t exponent, int32_t* upper);

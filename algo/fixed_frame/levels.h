// The level measures that the fixed-point modules share: is the noise steady, how loud
// is each band, and how loud will the next frame be.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;

// ---- Noise type ----

enum AudioCommonNoiseType : int16_t { kNoiseStationary = 1, kNoiseUndecided = 2, kNoiseChanging = 3 };

constexpr int kNoiseTypeBins = 22;
constexpr int kNoiseTypeHistory = 15;

// In steady noise every bin spreads evenly over time, so all have the same entropy.
struct AudioCommonNoiseTypeState {
    int32_t smoothSpec[kNoiseTypeBins];               // amplitudes
    int32_t ring[kNoiseTypeHistory][kNoiseTypeBins];  // those of every second frame
    int32_t entropyVar;                               // squared deviations over the bins, summed, Q23
    int16_t ringIdx;                                  // the newest entry
    int16_t cnt200;                                   // frames since the votes were last halved
    int16_t phase;                                    // the bins are shared out over two frames
    int32_t entropyMean;                              // Q23
    int32_t varAcc;                                   // not used
    int16_t cntHigh;                                  // votes for changing noise
    int16_t cntLow;                                   // and for steady noise
    int32_t entropy[kNoiseTypeBins];                  // Q23
    int32_t unreadRatioQ15;                           // 1.3
    int16_t unreadWeightQ15;                          // 0.7
    int16_t noiseTypeOut;                             // the result, an AudioCommonNoiseType
    int16_t started;
    int16_t activeCnt;  // noise frames in a row, up to 8
    int16_t holdCnt;    // frames of speech that don't yet end the run
};

// ---- Band levels ----

constexpr int kSubbandRmsBands = 6;
constexpr int32_t kSubbandStartDb = -70;  // the near end before it has been heard

// One speaker's meeting place of near-end noise (from the uplink reducers), far-end
// speech (from the downlink EQ) and the gains that AVE derives from both. Levels are whole
// dB re full scale, powers mean squares in Q30.
struct AudioCommonSubbandRmsState {
    // Written by AVE; read by the downlink EQ, BWE and the statistics.
    int32_t bandCount;     // 4, 6 or 7
    int16_t bandEdges[8];  // upper bin of each band but the last
    int32_t bandGainDbQ15[kSubbandRmsBands + 1];
    int32_t active;  // 1: the EQ applies the gains
    int32_t voice;   // 1: the far end talks, and the EQ measures it

    int32_t bandDbA[kSubbandRmsBands];   // far end, spread over the neighbouring bands
    int32_t bandDb[kSubbandRmsBands];    // near end, likewise
    int32_t bandPowA[kSubbandRmsBands];  // far end
    int32_t bandPow[kSubbandRmsBands];   // near end
    int32_t aPow;                        // near end, A-weighted
    int32_t totalDbA;                    // far end
    int32_t totalPowA;
    int32_t totalDb;  // near end, as are the next four
    int32_t totalPow;
    int32_t band3Db;
    int32_t aDb;
    int32_t tiltQ20;                        // power of band 3 over band 0; 0 below -39 dB
    int32_t bandPowCopy[kSubbandRmsBands];  // of bandPowA
};

// What AudioCommonSubbandRms is given.
enum AudioCommonSubbandType : int32_t {
    kSubbandFarEndSpectrum = 0,   // complex bins of the downlink
    kSubbandNoiseBins = 1,        // one magnitude for each bin
    kSubbandNoiseBands = 2,       // one magnitude for each of ANR's bands
    kSubbandNoiseBinsRaised = 3,  // as 1, reported 5 dB higher
};

extern "C" {

// `noise_frame` is 1 where there is no speech. `amplitudes` holds at least 92 bins, scaled
// as `micAmplitude`. The result is `noiseTypeState.noiseTypeOut`; returns 0 or kCommonNullState.
TALKWELL_API int32_t AudioCommonCalcNoiseType(AudioCommonState* common, int32_t noise_frame, const int32_t* amplitudes,
                                              int32_t bins);

// `rate` is an index or in Hz; the values are 2^exponent times the true ones. Only type 0
// uses the scratch: one word for each bin.
TALKWELL_API void AudioCommonSubbandRms(const int32_t* values, int32_t rate, int32_t type, int32_t exponent,
                                        AudioCommonSubbandRmsState* state, void* scratch);
// The near-end half of it. At most 256 values; `edges` has the end of each band.
TALKWELL_API void AudioCommonCalcSubbandRms(AudioCommonSubbandRmsState* state, const int32_t* values, int32_t count,
                                            int32_t bands, int32_t exponent, int32_t alpha_q31, int32_t normaliser,
                                            const int16_t* edges, int32_t offset_db);
// Moves `*power` by alpha towards 2 sum(x^2) / normaliser / 4^exponent, at least 1, and returns it.
TALKWELL_API int32_t AudioCommonCalcRmsQ(const int32_t* x, int32_t n, int32_t normaliser, int32_t exponent,
                                         int32_t alpha_q31, int32_t* power);
// The same on at most 256 weighted bins.
TALKWELL_API int32_t AudioCommonAweightRms(const int32_t* x, int32_t n, int32_t normaliser, int32_t exponent,
                                           int32_t alpha_q31, int32_t* power);
// The rate index of an index or of a rate in Hz; -1 for anything else.
TALKWELL_API int32_t AudioCommonNormalizeSampleRate(int32_t rate);

// The peak that the next frame will have, from the part of a windowed block that already
// reaches into it.
//   tail          one frame of the block, `extension` samples before the next frame's start
//   shift         fraction bits of the block
//   downlink      1: the block has the 20 ms windows, else the 30 ms ones
//   envelope      state of a fast envelope whose peak is taken; null: the largest sample
//   work          one frame
//   compensated   1: the speaker's biquads will follow, so run their copies here
TALKWELL_API void AudioCommonNextFrmLvl(AudioCommonState* common, const int32_t* tail, int32_t shift, int32_t extension,
                                        int32_t downlink, int32_t rate_hz, int32_t* envelope, int32_t* level,
                                        int32_t* work, int32_t compensated);
// Its last step alone.
TALKWELL_API void AudioCommonSmoothFrmLvl(const int32_t* x, int32_t shift, int32_t n, int32_t* envelope,
                                          int32_t* level);

}  // extern "C"

// The downlink's comfort noise: where the far end's line is noisy, a little shaped noise
// is added, so that the pauses which the noise reducer emptied don't sound like a
// dropped call.
#pragma once

#include <cstdint>

#include "algo/fixed_frame/filters.h"
#include "talkwell/export.h"

struct AudioCommonState;

constexpr int kCommonCnCrossovers = 4;  // at 500, 1000, 2000 and 4000 Hz

struct AudioCommonCnState {
    AudioCommonCrossoverGroup groups[kCommonCnCrossovers];
    int8_t cnLevelDb;  // these four as in AudioCommonParam
    uint8_t cnLevelMax;
    int8_t cnOffsetDb;
    uint8_t cnStepIdx;
    int16_t seed;
    int16_t bandCount;  // crossovers in use
    int16_t active;     // 1: the filters hold something
    int16_t enable;
    int16_t bandGainQ10[kCommonCnCrossovers + 1];
    int32_t noisePow;  // the line's noise, dB in Q11; the downlink chain keeps it
    int16_t level;     // amplitude, Q8
    int64_t lowPassState[2];
};

extern "C" {

// `in` may be `out`. The scratch holds 5n + 8 samples.
TALKWELL_API void AudioCommonCN(const AudioCommonState* common, AudioCommonCnState* state, const int16_t* in,
                                int16_t* out, int32_t n, void* scratch);
// Uniform 16-bit values, each 16807 times the one before. Returns the last: the next seed.
TALKWELL_API int16_t AudioCommonRand(int16_t seed, int32_t n, int16_t* out);

}  // extern "C"

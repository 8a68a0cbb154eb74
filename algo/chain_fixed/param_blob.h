// A parameter set of the fixed-point chain: a stored format, little-endian. Each module's
// header explains its record. Only the records of the modules that are on are read, and
// always `common` and `calibration`.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "algo/aec_fixed/echo_canceller.h"
#include "algo/chain_fixed/enables.h"
#include "algo/chain_fixed/eq/eq_frame.h"
#include "algo/chain_fixed/level/agc.h"
#include "algo/chain_fixed/level/ave.h"
#include "algo/chain_fixed/level/bwe.h"
#include "algo/chain_fixed/level/dpga.h"
#include "algo/chain_fixed/level/drc.h"
#include "algo/chain_fixed/level/limiter.h"
#include "algo/chain_fixed/mic/mic_management.h"
#include "algo/chain_fixed/scene/scene_classifier.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/handsfree/mmhf.h"
#include "algo/multimic_fixed/headset/mmhes.h"
#include "algo/nr_fixed/comfort_noise/fmp.h"
#include "algo/nr_fixed/handsfree/hfnr.h"
#include "algo/nr_fixed/single_mic/anr.h"
#include "algo/nr_fixed/two_mic/tmnr.h"
#include "algo/nr_fixed/wind/wnr.h"

constexpr uint32_t kVoiceMinParamBytes = 512;  // without the second loudspeaker
constexpr uint32_t kVoiceMaxParamBytes = 1024;

// One block that five noise reducers each read in their own way.
union AudioVoiceReducerParams {
    AudioVoiceSharedNrParams shared;
    AudioTmnrParams tmnr;
    AudioHfnrParams hfnr;
    AudioWnrParams wnr;
    AudioMmhfParams mmhf;
    AudioMmhesParams mmhes;
};

// The second loudspeaker: hands-free, with `stereo` configured and `stereoEnable` set.
struct AudioVoiceSteroParams {
    uint16_t enables;  // AudioVoiceDownBit, from the equaliser on
    uint8_t mutes;     // AudioVoiceMuteBit
    uint8_t unread0;
    AudioEqFirParams eq;
    AudioAveParams ave;
    uint8_t unread1;
    AudioBweParams bwe;
    AudioLimiterParams limiter;
    AudioDeesserParams deesser;
    AudioDdrcParams ddrc;
    uint8_t unread2;
    int16_t stereoWord;  // only stored
};

struct AudioVoiceParams {
    AudioVoiceModuleEnBits enables;
    uint8_t unread0[4];

    AudioAnrParams anrDn;
    AudioDdrcParams ddrc;
    uint8_t unread1;
    AudioAgcParams agcDn;
    AudioDrcParams drcDn;
    AudioEqFirParams eqDn;
    // With `dnnEnable` the scene classifier takes these two places, and their modules are off.
    union {
        AudioDnnSetA dnnSetA;
        AudioAveParams ave;
    };
    union {
        AudioDnnSetB dnnSetB;
        AudioBweParams bwe;
    };
    AudioLimiterParams limiterDn;

    AudioDpgaParams2 dpga;
    uint8_t unread2[2];
    AudioAecParams aec;
    AudioVoiceReducerParams reducer;
    AudioAnrParams anrUp;
    uint8_t unread3[4];
    AudioFmpParams fmp;
    AudioAgcParams agcUp;
    AudioDrcParams drcUp;
    AudioEqFirParams eqUp;
    AudioLimiterParams limiterUp;
    AudioMcParams mc;

    AudioCommonPackedParam common;
    AudioDeesserParams deesser;
    AudioCalibrationParams calibration;
    uint8_t unread4[18];
    uint8_t zeroWhenRead[4];
    uint8_t unread5[2];
    uint16_t dmdWord;  // names the set in the diagnostic log

    AudioVoiceSteroParams second;
};
static_assert(offsetof(AudioVoiceParams, agcDn) == 34 && offsetof(AudioVoiceParams, ave) == 146 &&
              offsetof(AudioVoiceParams, limiterDn) == 174 && offsetof(AudioVoiceParams, aec) == 200 &&
              offsetof(AudioVoiceParams, reducer) == 226 && offsetof(AudioVoiceParams, fmp) == 280 &&
              offsetof(AudioVoiceParams, mc) == 410 && offsetof(AudioVoiceParams, common) == 432 &&
              offsetof(AudioVoiceParams, zeroWhenRead) == 504 && offsetof(AudioVoiceParams, second) == 512);
static_assert(sizeof(AudioVoiceParams) == 650);

// What a shorter blob lacks is 0.
inline AudioVoiceParams read_voice_params(const void* blob, uint32_t length)
{
    AudioVoiceParams params{};
    std::memcpy(&params, blob, std::min<size_t>(length, sizeof(params)));
    return params;
}

inline void write_voice_params(const AudioVoiceParams& params, void* blob, uint32_t length)
{
    std::memcpy(blob, &params, std::min<size_t>(length, sizeof(params)));
}

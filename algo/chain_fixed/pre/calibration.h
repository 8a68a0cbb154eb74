// Makes the second and third microphone sound like the main one above 2 kHz, where their
// ports and housings differ: a fixed curve for each, applied to its spectrum.
#pragma once

#include <array>
#include <cstdint>

#include "algo/fixed_frame/common_state.h"
#include "talkwell/export.h"

constexpr int kCalibrationBands = 9;

// AudioCalibrationParams holds two of these, for slots 1 and 2, in three little-endian words each.
struct AudioCalibrationCurve {
    uint8_t enable;  // 0, 1
    // -16 ... 15. The bands end at 2.5, 3, 3.5, 4, 5, 6, 7, 8 and 16 kHz.
    int8_t bandGainBy2Db[kCalibrationBands];
};
using AudioCalibrationCurves = std::array<AudioCalibrationCurve, 2>;

AudioCalibrationCurves unpack_calibration(const AudioCalibrationParams& packed);
AudioCalibrationParams pack_calibration(const AudioCalibrationCurves& curves);

extern "C" {

// 10^((j - 16) / 20) in Q24: the root of a band's gain
extern TALKWELL_API const std::array<int32_t, 32> G_AUDIO_COMMON_MICALIBLINEARGAIN_TABLE;
// Band b begins at the bin in entry b + 1.
extern TALKWELL_API const std::array<int16_t, 11> G_AUDIO_COMMON_MICCALIBSBIN_TAB;

// All answer an AudioCommonCode. The scratch holds 10,280 bytes.
TALKWELL_API int32_t AudioCalibrationInit(AudioCalibrationState* state, int16_t rate_index);
TALKWELL_API int32_t AudioCalibrationSetParams(AudioCalibrationState* state, const AudioCalibrationParams* params,
                                               void* scratch);
TALKWELL_API int32_t AudioCalibrationGetParams(const AudioCalibrationState* state, AudioCalibrationParams* params);
// `channel` is the slot, 1 or 2. The spectrum's exponent stays.
TALKWELL_API int32_t AudioCalibrationApply(const AudioCalibrationState* state, int16_t channel, int32_t* spectrum);

}  // extern "C"

// Tells which microphones are covered or dead: a near talker reaches them all, so one that
// stays far below another has a fault. Echo isn't as fair to them, and frames that may hold
// some don't count, unless kMcJudgeWithFarEnd is set. The sound is left as it is. Levels are
// Q15 dB re full scale.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "algo/vqe/vqe.h"
#include "talkwell/export.h"

constexpr uint8_t kMcJudgeWithFarEnd = 1 << 4;  // dead microphones are judged while the far end talks too

struct AudioVqeMcParams {
    uint8_t enable;       // bit k: blocked judgement of slot k, bit 4 + k: disabled judgement
    uint8_t spare;        // up to 50; no effect
    uint8_t quietSwitch;  // bits 1-2 a slot, 3-4 the one to take its place; only checked, as nothing is switched
    uint8_t echoSwitch;   // likewise
    uint8_t reserved4;
    uint8_t options;  // kMcJudgeWithFarEnd
    uint8_t reserved6[2];
    uint8_t disabledHold;       // frames until a microphone counts as dead, 20 .. 250
    uint8_t disabledDeltaDb;    // below another one, 1 .. 60
    int8_t disabledLoudDb;      // the other hears at least this, -60 .. -20
    int8_t disabledQuietDb;     // the dead one at most this, -85 .. -45
    uint8_t blockedHold;        // frames, 20 .. 250
    int8_t blockedQuietDb;      // -90 .. -50
    uint8_t blockedDeltaDb[3];  // 1 .. 60, by pair: slots alike, the quieter is 0 or 3, is 1 or 2
    uint8_t adaptive;           // not 0: the blocked thresholds follow the noise floor
    int8_t slopeA;              // of the quiet level, 1/128
    int8_t slopeB;              // of the deltas, 1/128
    uint8_t force;              // not 0: dead microphones are judged without a voice too
    uint8_t lowBandMargin;      // in steps of 2 dB; 0: wind excuses nothing
    uint8_t reserved22[2];
};
static_assert(sizeof(AudioVqeMcParams) == 24);

enum VqeMcCode : int32_t {
    // Arguments
    kVqeMcNullState = -1,
    kVqeMcNullParams = -2,
    kVqeMcGuardBroken = -7,
    kVqeMcNullSize = -15,
    // A field out of its range
    kVqeMcBadDisabledDelta = -3,
    kVqeMcBadDisabledLoud = -4,
    kVqeMcBadHold = -5,
    kVqeMcBadDisabledQuiet = -6,
    kVqeMcSwitchToItself = -8,
    kVqeMcBadSpare = -9,
    kVqeMcBadBlockedQuiet = -10,
    kVqeMcBadDeltaAlike = -11,
    kVqeMcBadDeltaSlot0Or3 = -12,
    kVqeMcBadDeltaSlot1Or2 = -13,
};

constexpr uint32_t kMcStateBytes = 25608;

struct AudioVqeMcState;

extern "C" {

TALKWELL_API int32_t AudioMcGetSize(uint32_t* size);
// mic_map: 4 bits for each watched microphone, lowest first.
TALKWELL_API int32_t AudioVqeMcInit(AudioVqeMcState* state, int32_t rate, int32_t mic_count, int32_t ref_count,
                                    int32_t fft_size, uint32_t mic_map);
TALKWELL_API int32_t AudioVqeMcSetParams(AudioVqeMcState* state, const AudioVqeMcParams* params, int32_t scene);
TALKWELL_API int32_t AudioVqeMcGetParams(const AudioVqeMcState* state, AudioVqeMcParams* params);
// mics: the spectra of all inputs; refs: the time frame of reference 0 in entry
// 0, at least 256 floats; frames: one int16 frame for each input, of which 256
// samples are read. Scratch: 4 * fft size + 2056 bytes.
TALKWELL_API int32_t AudioVqeMcApply(AudioVqeMcState* state, const VqeFreqData* mics, const VqeFreqData* refs,
                                     const int16_t* const* frames, VqeFrameStats* stats, void* scratch);

// The stages of the functions above.
TALKWELL_API int32_t AudioVqeVoiceMcFeature(AudioVqeMcState* state, const VqeFreqData* mics, const VqeFreqData* refs,
                                            const int16_t* const* frames, int32_t unused0, int32_t mic_count,
                                            int32_t unused1, void* scratch);
TALKWELL_API void AudioVqeVoiceMcProcess(AudioVqeMcState* state, uint32_t device);
TALKWELL_API void AudioVqeMcFillOutput(const AudioVqeMcState* state, VqeFrameStats* stats);
TALKWELL_API float AudioVqeMcCalcRMS(int32_t count, const float* values);
TALKWELL_API float AudioVqeMcCalcEnergy(int32_t count, const float* values);
TALKWELL_API float AudioVqeMcCalcCxx(const int16_t* history, int32_t frame_length, int32_t unused, int32_t* lag,
                                     int32_t energy_floor, int32_t template_switch, void* work);
TALKWELL_API int32_t AudioVqeVoiceMcCommonLDivideQ(int32_t a, int32_t b, int32_t q);

// ---- For hosts: nothing in the library calls these ----
TALKWELL_API void AudioVqeVoiceMcCheckNoEchoMicSwitch(AudioVqeMcState* state, int32_t current, int32_t candidate,
                                                      int16_t threshold_db);
TALKWELL_API void AudioVqeVoiceMcCheckEchoSwitch(AudioVqeMcState* state, int32_t current, int32_t candidate,
                                                 int16_t threshold_db);
TALKWELL_API void AudioVqeVoiceMcGetMicDelta(AudioVqeMcState* state, int16_t threshold_db, int32_t unused,
                                             int16_t active, float level_a_db, float level_b_db);
TALKWELL_API int16_t AudioVqeVoiceMcAdd(int16_t a, int16_t b);
TALKWELL_API int16_t AudioVqeVoiceMcSub(int16_t a, int16_t b);
TALKWELL_API int64_t AudioVqeVoiceMcCommonNeonShr64s(int64_t x, int16_t shift);

}  // extern "C"

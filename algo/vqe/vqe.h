// The one door between the framework and the algorithms.
//
// For each direction the framework asks for memory sizes, asks which layout a
// parameter blob needs, initialises the direction's memory with the blob and
// then hands over one algorithm frame at a time. The context that goes with
// every call chooses the stack: the float chains, or the fixed-point chain when
// its `fixedPath` is set. The caller owns all memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/vqe/codes.h"
#include "talkwell/export.h"

constexpr size_t kVqeParamBytes = 1024;
constexpr uint32_t kVqeScratchBytes = 1024000;
constexpr int32_t kVqeMinHandleBytes = 409600;

// The packed voice parameters of one parameter set, little-endian, 8-byte
// aligned. Each chain decodes them with a layout of its own.
struct VqeVoiceParams {
    uint8_t bytes[kVqeParamBytes];
};

// Parameter blobs that are loaded whole; a missing one is null.
struct VqeBinParams {
    void* musicDetection;
    void* steering;
    void* noiseReduction;
    void* residualEcho;
};
static_assert(sizeof(VqeBinParams) == 32);

// For a phone without these weights: switches off what needs them in one direction of a set of the float layout. False
// if nothing does.
bool switch_off_stages_with(void* VqeBinParams::*weights, bool is_uplink, VqeVoiceParams* params);

struct VqeMemSize {
    int32_t chanSize;     // bytes of handle memory
    int32_t upSize;       // bytes of the uplink instance in it
    int32_t downSize;     // bytes of both downlink instances in it
    int32_t scratchSize;  // bytes of scratch
};

struct VqeSysConfig {
    uint16_t channels[5];  // microphones, uplink outputs, references, downlink inputs, downlink outputs
    uint16_t msPerFrame;
    uint32_t rate;  // Hz
    uint8_t mainMicIndex;
    uint16_t micIndexMap;  // 4 bits for each microphone, lowest first
};
static_assert(sizeof(VqeSysConfig) == 20);

// One algorithm frame: 16-bit planes at the algorithm rate. Slots 0 to 9 are
// inputs (uplink: the references, then the microphones; downlink: the far end),
// 10 and 11 outputs. The entry layer never looks at 12 and 13.
struct VqeIoChannels {
    int16_t* slots[14];
};
constexpr int kVqeOutputSlot = 10;

// What the algorithms tell about the last frames of a direction. A field keeps
// its value until it is written again. Levels are dB re full scale, -110 for
// silence.
struct VqeFrameStats {
    uint8_t ulMusic;  // 1: music
    uint8_t dlMusic;
    uint16_t micBlocked;  // a bit for each microphone
    uint16_t micDisabled;
    uint16_t reserved0;
    int16_t micRms[6];
    int16_t refRms[4];
    int16_t outRms[2];
    int16_t dlInRms;
    int16_t dlOutRms;
    uint32_t reserved1;
    float mcTime;         // of the microphone management: seconds, if a frame has 16 ms
    uint8_t mcStatus[2];  // 1: there is a voice; 1: the far end talks
    float mcLevel[2];     // below 1 kHz, of its first two slots
    int16_t mcValue[2];   // frames of evidence that slot 1 is dead, and slot 0
    int32_t agcLevel[2];  // of the output: background and speech
};
static_assert(sizeof(VqeFrameStats) == 68);
static_assert(offsetof(VqeFrameStats, agcLevel) == 60);

// Belongs to one direction. The caller sets `fixedPath` and `algoRate`; the rest
// is filled by Init on the fixed-point path.
struct VqeAlgoContext {
    void* voiceState;
    void* handleMem;
    void* scratchMem;
    void* extBlock0;  // inside the scratch, holds module states between frames
    void* extBlock1;
    uint32_t fixedPath;  // not 0: the fixed-point chain
    uint32_t algoRate;   // 16000 or 48000 Hz
    uint32_t extBlock0Size;
    uint32_t extBlock1Size;
    void* isrcTable;
    void* traceRec;
    void* dynParamsRec;
    void* upExportRec;
};
static_assert(sizeof(VqeAlgoContext) == 88);

struct VqeVersion {
    char version[64];  // may fill the field without a terminator
    char releaseTime[64];
    int32_t number;
};

extern "C" {

extern TALKWELL_API const VqeVersion g_vqeVersion;

// All functions answer 0 or a code of codes.h.

TALKWELL_API int32_t AudioVqeVoiceUpGetUpSize(VqeMemSize* size);
TALKWELL_API int32_t AudioVqeVoiceDownGetDownSize(VqeMemSize* size);
TALKWELL_API int32_t AudioVqeVoiceGetSize(VqeMemSize* size);
TALKWELL_API int32_t AudioVqeVoiceGetVersion(const void** version);

TALKWELL_API int32_t AudioVqeVoiceGetSysConfig(const VqeVoiceParams* params, VqeSysConfig* config,
                                               VqeAlgoContext* context);
// Stores a MusicDetectionMode in a blob of the float layout.
TALKWELL_API int32_t AudioVqeVoiceSetSysConfig(VqeVoiceParams* params, uint32_t music_mode);

TALKWELL_API int32_t AudioVqeVoiceUpInitUp(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params,
                                           int16_t* scratch, uint32_t scratch_bytes, const VqeBinParams* bin,
                                           VqeAlgoContext* context);
TALKWELL_API int32_t AudioVqeVoiceDownInitDown(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params,
                                               int16_t* scratch, uint32_t scratch_bytes, const VqeBinParams* bin,
                                               VqeAlgoContext* context);
TALKWELL_API int32_t AudioVqeVoiceInit(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params,
                                       int16_t* scratch, uint32_t scratch_bytes, const VqeBinParams* bin,
                                       VqeAlgoContext* context);

TALKWELL_API int32_t AudioVqeVoiceUpSetUpParam(void* handle, const VqeVoiceParams* params, const VqeBinParams* bin,
                                               VqeAlgoContext* context);
TALKWELL_API int32_t AudioVqeVoiceDownSetDownParam(void* handle, const VqeVoiceParams* params, const VqeBinParams* bin,
                                                   VqeAlgoContext* context);
TALKWELL_API int32_t AudioVqeVoiceSetParam(void* handle, const VqeVoiceParams* params, const VqeBinParams* bin,
                                           VqeAlgoContext* context);

TALKWELL_API int32_t AudioVqeVoiceUpApply(void* handle, VqeIoChannels* io, int16_t* scratch, uint32_t scratch_bytes,
                                          VqeFrameStats* stats, VqeAlgoContext* context);
TALKWELL_API int32_t AudioVqeVoiceDownApply(void* handle, VqeIoChannels* io, int16_t* scratch, uint32_t scratch_bytes,
                                            VqeFrameStats* stats, VqeAlgoContext* context);

// For the voice-quality monitor: 16 bytes of levels, and eight levels in Q15 dB.
TALKWELL_API int32_t AudioVqeVoiceGetStatLog(VqeAlgoContext* context, uint8_t* out, VqeFrameStats* stats,
                                             int32_t length);
TALKWELL_API int32_t AudioVqeVoiceGetBsdEchoDet(VqeAlgoContext* context, int32_t* out, VqeFrameStats* stats,
                                                int32_t length);

TALKWELL_API int32_t AudioVqeVoiceUpGetParam(void* handle, VqeVoiceParams* params);
TALKWELL_API int32_t AudioVqeVoiceDownGetParam(void* handle, VqeVoiceParams* params);
TALKWELL_API int32_t AudioVqeVoiceGetParam(void* handle, VqeVoiceParams* params);

}  // extern "C"

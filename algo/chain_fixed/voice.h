// The fixed-point voice chain: one object for both directions of a call, in memory that its
// caller owns, on frames of 10 ms at 8, 16 or 32 kHz.
//
//   uplink    microphones - pre-gain - spectra - echo canceller - noise reducer - comfort noise -,
//             out - fade - gain - limiter - equaliser, overlap-add - DRC - AGC, back to time ----'
//
//   downlink  in - spectrum - noise reducer - AGC, back to time - DRC - equaliser, overlap-add --,
//             out - fade - volume - comfort noise - limiter - bells - to 16 kHz - adaptive volume '
//
// A direction in which every module is off passes its frames through. Otherwise the uplink is
// 20 ms late and the downlink 10 ms, and an enabled equaliser adds 1 and 2 to 4 ms.
//
//   Create --> Reset --> SetParams --> frames, which fade in
//                ^                       |
//                '-- at the bottom of ---'  Reset and SetParams of a running object only
//                    a fade of 200 ms       park their arguments; call them together
//
// One caller at a time. Functions answer 0 or a positive code (codes.h). Parameter sets are in
// param_blob.h, the loudspeaker's compensation in compensation.h, levels and logs in statistics.h.
#pragma once

#include <cstdint>

#include "algo/chain_fixed/codes.h"
#include "algo/chain_fixed/statistics.h"
#include "algo/fixed_frame/exchange.h"
#include "talkwell/export.h"

struct AudioVoiceState;

struct AudioVoiceSysConfig {
    uint16_t deviceMode;   // AudioDeviceMode, 0 ... 10
    uint16_t rateIndex;    // 0, 1, 2: 8, 16, 32 kHz
    uint16_t reserved[2];  // only compared
    uint16_t bitWidth;     // of the microphones: 16, or 24 at the top of 32
    uint16_t inRateIndex;  // of the microphones: the chain's, or 32 kHz
    int16_t secondMic;     // 0, 1: hands-free, HFNR may run
    int16_t stereo;        // 0, 1: hands-free, a second loudspeaker may play
    uint8_t unread[8];
};
static_assert(sizeof(AudioVoiceSysConfig) == 24);

struct AudioVoiceMemBlock {
    void* memory;
    uint32_t size;
};

// For the states of the uplink's and of the downlink's modules. They must stay untouched between
// frames. Where one is null or too small, those states lie in the object's memory.
struct AudioVoiceExtMem {
    AudioVoiceMemBlock blocks[2];
};

// What goes with every frame. The uplink may change the microphones' and the reference's samples.
struct AudioVoiceIo {
    AudioVoiceSysConfig* sysConfig;  // for soft updates only
    AudioVoiceState* state;
    int16_t* mic0;
    int16_t* mics;  // the further microphones, one frame after the other
    int16_t* spare[2];
    int16_t* ref;  // 16 bits at the chain's rate; a second reference follows the first
    AudioVoiceMemBlock* scratch;
};

// Requests that may change with any frame.
struct AudioVoiceDynParams {
    uint8_t unused0;
    int8_t bypassDownlinkNr;  // 1: it goes on learning, but lowers nothing
    uint8_t music;            // 1: the far end plays music; also turns the loudspeakers' attenuations on
    uint8_t windMode;         // counts as 1, unless it is 0 and the parameters allow that
    uint8_t unused1[2];
    uint8_t reverbLevel;  // of the room, for MMHF
    uint8_t unused2;
    uint8_t compensationOn;  // not 0: the loudspeaker's compensation may work
    uint8_t soundField;      // the AudioVoiceSoundField asked for
    uint8_t unread[22];
};
static_assert(sizeof(AudioVoiceDynParams) == 32);

// The sound-field scenes. Each has its own volume set and compensation: see AudioVoiceBakupParams.
enum AudioVoiceSoundField : uint8_t {
    kSoundFieldAlternative = 0,
    kSoundFieldUsual = 1,    // in force after a reset
    kSoundFieldVariant = 2,  // as kSoundFieldAlternative, but with `soundFieldMode` 1 it has a volume set of its own
};

// What an uplink frame tells a later stage outside the chain.
struct AudioVoiceUpExport {
    int16_t errorRatioQ15[258];  // what the echo canceller left of each bin
    uint16_t rateIndex;
    uint16_t noiseFlag;  // 1 in a frame of noise alone
    int32_t exportWord;  // 0
    int16_t mainAttenQ15;
    int16_t secondAttenQ15;
};
static_assert(sizeof(AudioVoiceUpExport) == 528);

constexpr uint32_t kVoiceMinScratchBytes = 14336;
// From here on the scratch also holds a frame's spectra; with less the object does.
constexpr uint32_t kVoiceLargeScratchBytes = 30720;

// Bytes, for a valid configuration. An external block needs 8 more than what it is to hold.
struct AudioVoiceMemoryNeeds {
    uint32_t record;    // always in the object's memory
    uint32_t uplink;    // or in external block 0
    uint32_t downlink;  // or in external block 1
};
// MMHF and HFNR can run together only where kAudioHfnrStateBytes are left over, behind the uplink's
// states or in the object's memory.
AudioVoiceMemoryNeeds voice_memory_needs(const AudioVoiceSysConfig& config, uint32_t min_scratch_bytes);

extern "C" {

// ---- The object's life ----

// `external` may be null. min_scratch_bytes: what every later call will bring at least.
TALKWELL_API uint32_t AudioVoiceCreate(AudioVoiceState** state, const AudioVoiceExtMem* external, uint32_t memory_bytes,
                                       uint32_t min_scratch_bytes, void* memory);
TALKWELL_API uint32_t AudioVoiceReset(const AudioVoiceSysConfig* config, AudioVoiceState* state);
// What Reset would refuse.
TALKWELL_API uint32_t AudioVoiceResetCheck(const AudioVoiceSysConfig* config, const AudioVoiceState* state);
// length: 512 to 1024 bytes. After a module's refusal frames are refused too, until a set is accepted.
TALKWELL_API uint32_t AudioVoiceSetParams(AudioVoiceState* state, const void* params, const AudioVoiceMemBlock* scratch,
                                          uint32_t length);
// Writes the blocks of the modules that are on, and leaves the others.
TALKWELL_API uint32_t AudioVoiceGetParams(const AudioVoiceState* state, void* params, uint32_t length);
// Both are 0; either may be null.
TALKWELL_API void AudioVoiceGetVersion(uint32_t* major, uint32_t* minor);

// ---- Frames ----

// `trace` and `exported` may be null.
TALKWELL_API uint32_t AudioVoiceApplyUp(AudioVoiceIo* io, int16_t* out, AudioMaintainTrace* trace,
                                        AudioVoiceDynParams* dynamic, AudioVoiceUpExport* exported);
// At 8 kHz `out` gets 16 kHz. A second loudspeaker's frame follows the first. `trace` may be null.
TALKWELL_API uint32_t AudioVoiceApplyDown(AudioVoiceIo* io, const int16_t* in, int16_t* out, AudioMaintainTrace* trace,
                                          AudioVoiceDynParams* dynamic);

// ---- A change to the downlink without a reset ----

// Takes the main loudspeaker's AGC, DRC, equaliser and limiter from the first 512 bytes of a set. The limiter
// keeps its filters, and that choice is written into `params`. A refused set changes nothing.
TALKWELL_API uint32_t AudioVoiceSoftSetVolumeParams(AudioVoiceState* state, void* params,
                                                    const AudioVoiceMemBlock* scratch);

// ---- For hosts: nothing in the library calls these ----

// 1: the last downlink frame held speech.
TALKWELL_API uint32_t AudioVoiceGetDownMsg(const AudioVoiceState* state, uint8_t* message);
// As AudioVoiceSoftSetVolumeParams, but takes all level modules and equalisers of a set. `io` names the
// running configuration. skip: only `dmdWord` is taken.
TALKWELL_API uint32_t AudioVoiceSoftSetParams(AudioVoiceIo* io, void* params, const AudioVoiceMemBlock* scratch,
                                              uint32_t length, int32_t skip);
TALKWELL_API uint32_t AudioVoiceSoftSetParamsCheck(const AudioVoiceSysConfig* config, const AudioVoiceState* state,
                                                   const void* params, const AudioVoiceMemBlock* scratch,
                                                   uint32_t length);
// Keeps what the sound-field scenes switch between, twelve blocks of `length` = 512 bytes:
//   0, 1, 2    volume sets: of scene 1; of scenes 0 and 2; of scene 2 with `soundFieldMode` 1
//   3          not read
//   4 ... 7    the four compensation tables of scene 1;   8 ... 11: of scenes 0 and 2
TALKWELL_API uint32_t AudioVoiceBakupParams(AudioVoiceState* state, const void* const* blocks, uint32_t length);
// From now on, for the whole process, the volume is the parameters' plus this, within -40 ... 0 dB.
TALKWELL_API void AudioVoiceDnGainControl(AudioVoiceIo* io, int8_t delta_db);

}  // extern "C"

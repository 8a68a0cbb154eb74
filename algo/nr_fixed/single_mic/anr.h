// ANR, the one-microphone noise reducer of the fixed-point chain: one instance
// behind the echo canceller in the uplink, one at the head of the downlink.
//
// It groups the bins of a 10 ms frame into 105 bands (81 at 8 kHz), learns each
// band's noise while three voice detectors hear no speech, and turns the bands down
// by a Wiener rule, to a depth that depends on the noise mode: normal, quiet or
// loud. Steady noise goes, babble mostly stays. In the first minute of a call the
// downlink also stands back from tones and music. At 32 kHz the upper half of the
// spectrum has a small reducer of its own.
//
// The caller owns the state and the scratch. Spectra come from and go to the shared
// record; the negative samples of the direction's time frame there are set to 0.
#pragma once

#include <cstdint>

#include "algo/nr_fixed/shared/band_rules.h"
#include "talkwell/export.h"

struct AudioAnrState;
struct AudioCommonState;
struct AudioMaintainTrace;

constexpr uint32_t kAnrStateBytes = 15224;    // at a multiple of 8
constexpr uint32_t kAnrScratchBytes = 12288;  // at a multiple of 4

enum AnrCode : int32_t {
    kAnrOk = 0,
    kAnrNoState = -1,
    kAnrNoArgument = -2,
    kAnrBadBandIndex = -3,
    kAnrGuardDamaged = -6,
    kAnrSpeechLevelThrOutOfRange = -13,
    kAnrTcsGainModesOutOfRange = -16,
    kAnrMinGainNormalOutOfRange = -22,
    kAnrMinGainQuietOutOfRange = -23,
    kAnrMinGainLoudOutOfRange = -24,
    kAnrNoiseFloorOutOfRange = -27,
    kAnrCepsParamOutOfRange = -30,
    kAnrPeriodDetectLevelOutOfRange = -33,
};

// The parameters as they are stored: bit fields, which anr_unpack_params names.
struct AudioAnrParams {
    uint8_t packed[22];
};

// The parameters by name. Each takes only the values "first...last by step".
//
// Levels are in level units, 5 ln(power): one is 0.87 dB, and a frame at -26 dBFS
// has about 87, one at -60 dBFS about 48. Band magnitudes are |X| * 2^9: white
// noise at -60 dBFS has about 250,000 in a band of one bin.
struct AnrTuning {
    // ---- How deep: the least gain is -(index + 1) dB; index 0 lets it follow each band's noise ----
    // Unless all three are 0, a floor of -20 dB in weak and -26 dB in loud noise holds as well.
    uint8_t minGainIdxNormal;  // 0...29; 3 less while the noise is below speechLevelThr
    uint8_t minGainIdxQuiet;   // 0...29; also while a tone or music plays
    uint8_t minGainIdxLoud;    // 0...29
    int16_t overEstIdx;        // 0...15; up to 11 the noise counts 1.6 dB more than it is, at 15 as it is
    int16_t normalSmoothCoef;  // speech presence that opens a band in normal mode, Q15, 3830...12018 by 4
    uint8_t lowBinsMuted;      // 0...3 bins from 0 Hz get no gain at all
    uint8_t gainModifyOn;      // 0, 1: levels the rest of the noise in pauses

    // ---- Noise mode ----
    uint8_t quietNoiseLevel;  // quiet below this, half level units, 0...60 by 4
    uint8_t loudNoiseLevel;   // loud above this if speech hardly stands out, half level units, 20...140 by 8
    uint8_t silCntIdx;        // 0...3: quiet after 20, 15, 10, 5 s; more counts as 3
    uint8_t speechLevelThr;   // noise that is worth the full depth: 25 (-65 dBFS)...81 (-17 dBFS) by 2

    // ---- Noise estimate ----
    int16_t noiseSmoothCoef;  // weight of the old estimate in a pause, Q15, 22938...31098 by 32
    uint8_t noiseFloor;       // least noise, band magnitude / 512, 0...96 by 8
    uint8_t noiseCeil;        // most noise while a tone plays, band magnitude / 32768, 0 (none)...120 by 8
    int8_t noiseCeil2;        // most noise at any time, band magnitude / 32768, 1...127; else none
    int16_t smoothMagCeil;    // most that quiet mode learns from, band magnitude, 0 (none)...3584 by 512
    uint8_t musicProtectOn;   // 0, 1: quiet mode learns in pauses only

    // ---- Detectors ----
    uint8_t vad1Param;          // frames at the background's level that make a pause, 2...62 by 4; fewer learn
                                // sooner, and from soft speech too
    uint8_t vad1Flag;           // 0, 1: 2 such frames are enough in noise class 3
    uint8_t vadOrOn;            // 0, 1: the published noise flag is set after 2 such frames
    int16_t vad3ThrA;           // rise of the minima above 1.5 kHz for each frame, Q15, 0...2032 by 16; more follows
                                // a rising noise sooner, and takes a long hiss for one
    int16_t vad3ThrB;           // the noise over its minimum, Q7, 127...1149 by 2; more takes more babble, and lets
                                // the estimate climb into the words
    uint8_t vad3Mode;           // 0...3, all alike
    uint8_t pitchMode;          // 0...3: how much more voicing noise class 3 asks for
    uint8_t periodDetectLevel;  // 0 (off), 1...4: second voicing test on the samples, 4 the most willing
    uint8_t specVarCheckOn;     // 0, 1: the downlink takes steep spectral lines for music

    // ---- Cepstral smoothing of the gains between words ----
    uint8_t tcsGainModes;  // 0...7; bit 0 in normal, bit 1 in quiet, bit 2 in loud mode
    uint8_t cepsParam;     // cepstral peaks above this / 128 are kept, 0...80 by 2; more is smoother and duller

    // ---- Extra depth at 220...780 Hz in noise class 3 ----
    uint8_t bandPostGainOn;  // 0, 1
    uint8_t mpcIdx;          // 0 (deepest)...7
    int16_t mpcWeight;       // what mpcIdx selects, Q15; not stored

    // ---- Uplink couplings ----
    uint8_t preShiftOn;      // 0, 1: judge the input as if it were louder,
    uint8_t preShift;        // by 0...6 times 6 dB; 7: by the AGC's gain
    uint8_t mcCouplingOn;    // 0, 1: hands-free, the estimate follows a change of microphone
    uint8_t windQuietClear;  // 0, 1: headset, there is no wind in quiet mode

    // ---- 32 kHz ----
    uint8_t hbParamA;        // more rise that the upper band's background follows, dB, 0...30 by 2; more takes
                             // more of a changing noise, and of a hiss
    int16_t hbParamB;        // added to the upper band's least gain of 0.05, Q15, 2022...38 by -64; less is deeper
    uint8_t hbFlagA;         // 0, 1: the upper band's minima move during voiced speech too, so it learns sooner
    uint8_t hbFlagB;         // 0, 1: the gains above 13 kHz stay below the mean of the others, which is duller
    int16_t hbOverEstIdx;    // 0 (noise counts 7 dB more)...15 (as it is)
    int16_t lowBandFlagThr;  // 0...15: hiss is 5...6 kHz above a band magnitude of 300000 + 100000 times this
    int16_t gainCapBin;      // downlink: first bin that is capped during hiss, 128 (none)...368 by 16
    uint16_t gainCap;        // the cap, Q15; from 32767 on none
};

AnrTuning anr_unpack_params(const AudioAnrParams& params);
// A value between two steps takes the one nearer to the first.
AudioAnrParams anr_pack_params(const AnrTuning& tuning);

constexpr int kAnrVoicedRing = 16;  // frames whose voicing is remembered
constexpr int kAnrDistances = 150;  // and whose distance from the noise's shape

// What the downlink has learnt, so that it goes on where it was after a change of
// device. Written after every downlink frame; see anr_state.h for the fields' units.
struct AudioDnanrSwitch {
    int16_t mode;
    int16_t confirmedMode;
    int16_t quietFrames;
    int16_t normalFrames;
    int32_t noiseLevelQ16;
    int32_t speechLevelQ16;
    int16_t loudFrames;
    int16_t silentFrames;
    int16_t speechFrames;
    int16_t pauseFrames;
    int32_t deliveredNoise[kAnrMaxBands];
    int32_t noise[kAnrMaxBands];
    int16_t voicedRing[kAnrVoicedRing];
    int32_t snrMemoryQ15[kAnrMaxBands];
    int32_t backgroundDbQ15[anr::kOctaves];
    int16_t steadyFrames;
    int16_t previousSteadyFrames;
    int16_t stalledFrames;
    int32_t distancesQ15[kAnrDistances];
    int32_t slowMinimum[kAnrMaxBands];
    bool saved;  // false until the process's first downlink frame
};

extern "C" {

// Process-wide: one downlink for each process.
extern TALKWELL_API AudioDnanrSwitch g_stAudioDnanrSwitch;

// band_index: 0 for 8 kHz, 1 for 16 and 32 kHz. Leaves all parameters 0.
TALKWELL_API int32_t AudioAnrInit(AudioAnrState* state, uint16_t band_index, int16_t downlink, int16_t device_mode);
// The downlink takes up g_stAudioDnanrSwitch here, once g_audioHifiState is 1.
TALKWELL_API int32_t AudioAnrSetParams(AudioAnrState* state, const AudioAnrParams* params, int16_t downlink);
TALKWELL_API int32_t AudioAnrGetParams(const AudioAnrState* state, AudioAnrParams* params);
// Non-zero: the uplink fades over from the gains that the two-microphone reducer left.
TALKWELL_API void AudioAnrSetEnTmnrNoiseGain(AudioAnrState* state, int16_t on);

// One frame. The uplink reads `aecOut`, the downlink the `dn` slot.
//   time_out, one, trace   not used
//   spectrum_out           FFT length + 2 words of the chain's rate; not the input's memory
//   hfnr_gains_q15         null, or where the uplink copies its bin gains when hfnr_on is 1
TALKWELL_API int32_t AudioAnrApply(AudioAnrState* state, AudioCommonState* common, int16_t* time_out,
                                   int32_t* spectrum_out, int16_t* exponent_out, int16_t one, int8_t downlink,
                                   int16_t* hfnr_gains_q15, int8_t hfnr_on, AudioMaintainTrace* trace, void* scratch);

}  // extern "C"

// The downlink chain's two switches for the next frame: 1 if the call plays music,
// 1 to pass the frame at full gain while the reducer goes on learning.
void anr_set_frame_switches(AudioAnrState* state, int8_t music, int8_t bypass);
// The downlink AGC's tonal peak bin. Kept for whoever looks at the state; no rule reads it.
void anr_set_tonal_peak_bin(AudioAnrState* state, int16_t bin);

// The parameters that belong to no single module of the fixed-point chain: microphone
// routing, gains, high-passes, the downlink's comfort noise, the second speaker.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

constexpr int kCommonMaxMics = 4;

// Codes of the frame record, its parameters, the pre-processing, the microphone
// calibration and the biquads. The chain adds 1200.
enum AudioCommonCode : int32_t {
    kCommonOk = 0,
    kCommonNullState = -1,
    kCommonNullParams = -2,
    kCommonDamagedState = -3,
    kCommonBadMicCount = -4,
    kCommonBadMicDelay = -5,
    kCommonBadMicGain = -6,  // slot 0; down to -9 for slot 3
    kCommonBadRefGain = -10,
    kCommonBadDownlinkInputGain = -11,
    kCommonBadSpeakerGain = -12,  // either speaker
    kCommonBadUplinkOutputGain = -13,
    kCommonBadUplinkHighPass = -14,
    kCommonBadDownlinkHighPass = -15,
    kCommonBadSlotOrder = -16,  // slot 0; down to -19 for slot 3
    kCommonBadAecBandMode = -22,
    kCommonBadSlotInput = -23,  // slot 0; down to -26 for slot 3
    kCommonBadBypassMic = -27,
    kCommonBadNoiseTypeThreshold = -28,
    kCommonBadCrossover = -31,
    kCommonBadChannelDelay = -32,
    kCalibrationBadChannel = -33,
    kCalibrationNullState = -34,
    kCalibrationNullParams = -35,
    kCalibrationNullScratch = -36,
    kBiquadNullPointer = -38,
};

// Values of `xoverTypeMain` and `xoverTypeSecond`.
enum AudioCommonCrossoverType : uint8_t { kCrossoverNone = 0, kCrossoverHighPass = 1, kCrossoverLowPass = 2 };

// Switches are 0 or 1.
struct AudioCommonParam {
    // ---- Uplink ----
    uint8_t micNum;                     // 1 ... 4
    uint8_t secondRefEnable;            // a second echo reference, hands-free only; the chain clears it without stereo
    uint8_t noiseTypeEnable;            // run the noise-type classifier
    uint8_t dynSwitchEnable;            // lets the caller's `windMode` 0 and its `music` count
    uint8_t bypassMic;                  // 0 process; k: pass slot k - 1 through
    uint8_t hpfUpSel;                   // 0 off; 1 ... 7: 30, 80, 120, 150, 200, 250, 300 Hz
    int8_t refGainIdx;                  // dB, -20 ... 20
    int8_t upOutGainIdx;                // dB, -20 ... 20
    uint8_t slotInput[kCommonMaxMics];  // the input that feeds each slot, below micNum
    uint8_t slotOrder[kCommonMaxMics];  // the position of each slot on the device, 0 ... 3
    int8_t micGainIdx[kCommonMaxMics];  // dB, -20 ... 20
    uint8_t aecBandMode;       // 0 ... 15; above 3 the hands-free canceller's band limits are restored every frame.
                               // Also the margin of the main-microphone change, dB.
    uint8_t aecBandOffset[3];  // 0 ... 7, added to those limits while the second microphone is the main one
    uint8_t micDelay[kCommonMaxMics];  // steps of 2 ms, 0 ... 10

    // ---- Downlink ----
    int8_t dnInGainIdx;     // dB, -20 ... 20
    int8_t dnOutGainIdx;    // dB, -20 ... 20
    uint8_t hpfDnSel;       // as hpfUpSel
    uint8_t toneCfg;        // low nibble n: a tone has an energy above 2^(n + 10); high nibble: 0 detector off,
                            // 1 ... 15 a tone holds 55 ... 97 % of the power
    int8_t cnLevelDb;       // comfort noise runs while the line's noise is above this; -92 ... -62, even
    uint8_t cnLevelMax;     // its largest amplitude, 0 ... 63; 0 off
    int8_t cnOffsetDb;      // its level over the line's noise, -16 ... 14, even; 0: always cnLevelMax
    uint8_t cnStepIdx;      // speed of its ramp, 0 ... 3
    int16_t cnBandGainIdx;  // four nibbles, lowest band first: indexes into G_AUDIO_COMMON_CN_GAINTAB

    uint8_t mmhfSwitch;   // ANR and MMHF may take over the handset reducer's gains
    int8_t noiseTypeThr;  // read without sign, 17 ... 131: higher calls more noises stationary

    // ---- Second speaker ----
    uint8_t stereoEnable;   // 0 ... 15; 1 plays it
    uint8_t xoverTypeMain;  // AudioCommonCrossoverType; the two may be equal only when both are none
    uint8_t xoverTypeSecond;
    int8_t secondGainIdx;    // dB, -20 ... 20
    uint16_t xoverFreq;      // Hz; below 20 counts as 20, above 0.49 of the speakers' rate as that
    uint8_t hfnrSwapEnable;  // uplink: the first two microphones change places for HFNR
    int8_t channelDelay;     // samples, -32 ... 32; below 0 the main speaker is delayed
    uint8_t stereoAttenEnable;
    uint8_t mainAtten;  // steps of 2 dB, 0 ... 7
    uint8_t secondAtten;

    // ---- Scenes ----
    uint8_t dnnEnable;   // the scene classifier runs; its sets take the place of AVE's and BWE's in the blob
    uint8_t dnnFeatCfg;  // it waits while the main microphone leads the second by more: 0 ... 255 for 0 ... 2.2 dB
    uint8_t soundFieldEnable;
    uint8_t soundFieldMode;

    // ---- Level tests for a blocked main microphone ----
    uint8_t hsBlockCount;       // handset: evidence needed, in steps of 15 frames, 0 ... 7; 0 off
    int8_t micLevelThrLow;      // dB: the main microphone is below this,
    int8_t micLevelThrHigh;     // the second above this,
    int16_t micBlockCount;      // for more than so many frames, read without sign; -32768 ... -1: never,
    int8_t micLevelDiffThr;     // and they are more than so many dB apart
    uint8_t hsBlockTestEnable;  // that test on the handset
    uint8_t hfBlockTestEnable;  // and hands-free
    uint8_t hsBlockMargin;      // dB added to the margin that hsBlockCount counts, 0 ... 3
};

// The same as it lies in the parameter blob; common_param.cpp has the bits.
struct AudioCommonPackedParam {
    uint8_t bytes[36];
};

AudioCommonParam unpack_common_param(const AudioCommonPackedParam& packed);
// Each field is cut to its width; bits that no field uses are 0.
AudioCommonPackedParam pack_common_param(const AudioCommonParam& param);

extern "C" TALKWELL_API int32_t AudioCommonCheckParam(const AudioCommonParam* param);

// The parameter blob as the float chains read it. A blob comes from a stored
// parameter set, so widths and places are fixed; it is copied once into this
// record, and everything else works on the copy.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/aec_car/car_echo_canceller.h"
#include "algo/aec_float/echo_canceller.h"
#include "algo/multimic_float/beamformer/beamformer.h"
#include "algo/multimic_float/reducer/multimic_nr.h"
#include "algo/nr_float/dereverb/wpe.h"
#include "algo/nr_float/music/music_detection.h"
#include "algo/nr_float/wiener/wiener_nr.h"
#include "algo/vqe/level/agc.h"
#include "algo/vqe/level/comfort_noise.h"
#include "algo/vqe/level/dpga.h"
#include "algo/vqe/level/drc.h"
#include "algo/vqe/level/eq.h"
#include "algo/vqe/level/limiter.h"
#include "algo/vqe/mic/mic_management.h"
#include "algo/vqe/vqe.h"

constexpr int kMaxMics = 6;
constexpr int kMaxRefs = 4;

enum UplinkEnable : uint16_t {
    kUpEchoCanceller = 1 << 0,
    kUpWienerNr = 1 << 1,
    kUpComfortNoise = 1 << 2,
    kUpAgc = 1 << 3,
    kUpDrc = 1 << 4,
    kUpEq = 1 << 5,
    kUpLimiter = 1 << 6,
    kUpDereverb = 1 << 7,
    kUpMusicDetection = 1 << 8,
    kUpBeamformer = 1 << 9,
    kUpDpga = 1 << 10,
    kUpNeuralNr = 1 << 11,
    kUpMultimicNr = 1 << 12,
    kUpMicManagement = 1 << 13,
    kUpNeuralResidualEcho = 1 << 14,
};

enum DownlinkEnable : uint16_t {
    kDownWienerNr = 1 << 0,
    kDownAgc = 1 << 1,
    kDownDrc = 1 << 2,
    kDownEq = 1 << 3,
    kDownLimiter = 1 << 4,
    kDownMusicDetection = 1 << 5,
};

struct DownlinkChannelBlob {
    VqeAgcParams agc;
    uint8_t reserved24[8];
    VqeEqParams eq;
    VqeDrcParams drc;
    VqeLimiterParams limiter;
    uint16_t gainSwitch;
    uint16_t gainPercent;
    uint8_t reserved156[60];
};
static_assert(sizeof(DownlinkChannelBlob) == 216);

struct alignas(8) ParamBlob {
    uint16_t uplinkEnable;
    uint16_t downlinkEnable[2];  // for each downlink channel
    uint16_t stereo;             // bit 0: a second downlink channel
    uint8_t micInputs;
    uint8_t micsUsed;
    uint8_t refInputs;
    uint8_t refsUsed;
    uint8_t aecChannels;
    uint8_t outputs;
    uint8_t reserved14;
    uint8_t scene;
    int32_t uplinkRate;  // Hz
    int32_t downlinkRate;
    uint16_t uplinkFft;
    uint16_t downlinkFft;
    uint8_t carMode;
    uint8_t referenceMode;  // of the car: 1 neural reference, 2 one reference for both
    uint8_t carNlpSelector;
    uint8_t reserved31;
    uint8_t micMapOn;
    uint8_t refMapOn;
    uint8_t reserved34[2];
    uint8_t outputGainPercent;
    uint8_t statsOn;
    uint8_t reserved38[2];
    uint32_t micMap;  // maps: 4 bits for each channel, lowest first
    uint32_t refMap;
    int32_t frameMs;
    uint32_t micManagementMap;
    CarAecNlpParams carNlp;
    uint8_t reserved92[12];
    AudioVqeAecParams aec;
    VqeFmpParams comfortNoise;
    VqeAgcParams agc;
    uint8_t reserved200[8];
    VqeEqParams eq;
    PmwfParams wienerNr;
    uint8_t reserved296[16];
    VqeDrcParams drc;
    VqeLimiterParams limiter;
    BeamformParams beamformer;
    uint8_t reserved385[7];
    MusicDetectionParams music;
    WpeDrbParams dereverb;
    uint8_t reserved404[4];
    VqeDpgaParams dpga;
    uint8_t reserved417[15];
    MmhfFloatParams multimicNr;
    uint8_t reserved460[4];
    AudioVqeMcParams micManagement;
    uint8_t reserved488[24];
    PmwfParams downlinkWienerNr;
    uint8_t reserved544[16];
    MusicDetectionParams downlinkMusic;
    uint8_t reserved568[24];
    DownlinkChannelBlob downlink[2];
};
static_assert(sizeof(ParamBlob) == kVqeParamBytes);
static_assert(offsetof(ParamBlob, frameMs) == 48);
static_assert(offsetof(ParamBlob, aec) == 104 && offsetof(ParamBlob, comfortNoise) == 168);
static_assert(offsetof(ParamBlob, agc) == 176 && offsetof(ParamBlob, eq) == 208);
static_assert(offsetof(ParamBlob, wienerNr) == 264 && offsetof(ParamBlob, drc) == 312);
static_assert(offsetof(ParamBlob, limiter) == 368 && offsetof(ParamBlob, beamformer) == 376);
static_assert(offsetof(ParamBlob, music) == 392 && offsetof(ParamBlob, dereverb) == 400);
static_assert(offsetof(ParamBlob, dpga) == 408 && offsetof(ParamBlob, multimicNr) == 432);
static_assert(offsetof(ParamBlob, micManagement) == 464 && offsetof(ParamBlob, downlinkWienerNr) == 512);
static_assert(offsetof(ParamBlob, downlinkMusic) == 560 && offsetof(ParamBlob, downlink) == 592);

constexpr uint32_t kStraightMap = 0x76543210;  // every channel in its own place

constexpr uint32_t map_nibble(uint32_t map, int channel)
{
    return map >> (4 * channel) & 0xF;
}

// `params` need not be checked for alignment before.
ParamBlob read_param_blob(const VqeVoiceParams* params);

// Answers 0 or the code of the first rule that the blob's header breaks.
int32_t check_uplink_header(const ParamBlob& blob);
int32_t check_downlink_header(const ParamBlob& blob, int channel);

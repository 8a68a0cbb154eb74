// The sets of the float chains: first a record for each module, then the devices.
#include <algorithm>

#include "phone/sets.h"

namespace example_phone {
namespace {

// ---- Echo ----

// Both ends can talk at once: it takes the a-priori errors, and suppresses little
// where the output no longer resembles the echo. The first stage is short and quick,
// the second long and steady.
AudioVqeAecParams echo_canceller()
{
    return {
        .nlpOn = 1,
        .stageCount = 2,
        .multiRefMode = 0,
        .refMixMode = 0,
        .refMixGainPct = 100,
        .refDelayMs = 0,
        .klmFactorFloorLoPct = {100, 50},  // the quick stage's doubts shall not turn the talker down
        .klmFactorFloorHiPct = {50, 50},
        .klmCovFloorLo = {30, 3},  // low, so that the near talker doesn't pull the filters away
        .klmCovFloorHi = {1, 1},
        .klmSplitHz = 5000,
        // A higher gain makes a stage steadier in double talk, and slower: with 300 in
        // the first, a moved loudspeaker is heard for 4 s instead of 2.3.
        .stageGainPct = {160, 2200},
        .dualOutput = {0, 0},  // the a-posteriori error lacks a part of the near talker
        .nlmsParts = {14, 0},  // a second NLMS filter costs time and gains nothing
        .klmParts = {4, 24},   // the direct sound first, then 0.4 s of the room
        .nlmsRef = {0, 0},
        .klmRef = {0, 0},
        .echoThrDb = 40,  // any audible far end
        .reverbMinLen = 7,
        .noiseBandLoHz = 100,
        .noiseBandHiHz = 180,
        .gateDb = 20,
        .pfSwitch = 1,
        .erlCoefA = 5,
        .erlCoefB = 5,
        .erlCoefC = 2,  // 30 takes 10 dB more echo out, and chops the near talker
        .partsPerRef = 12,
        .cepScaleTenths = 20,
        .resCoef = 10,  // low: a talker in noise is easily taken for neither
        .resSwitch = 1,
        .nlpSourceStage = 1,  // judge what both stages have left
        .reserved = 0,
    };
}

// The echo of an earpiece is short and weak, and its path doesn't move: shorter and steadier
// filters do as well, and the post filter can work harder before it harms the near talker.
AudioVqeAecParams earpiece_echo_canceller(int32_t rate)
{
    AudioVqeAecParams params = echo_canceller();
    params.stageGainPct[0] = 300;
    params.stageGainPct[1] = 3000;
    params.nlmsParts[0] = 12;
    params.klmParts[0] = 3;
    params.klmParts[1] = 16;
    params.klmFactorFloorLoPct[0] = 50;  // the quick stage may turn the echo down too
    params.klmSplitHz = 4000;
    params.resCoef = 50;
    params.erlCoefC = 30;  // 5 to 14 dB less echo
    if (rate == 48000) {
        // With 10 ms frames, all above 1750 Hz is turned down by as much as 4 to 8 kHz were.
        // Hard suppression up there would muffle the near talker in double talk.
        params.klmSplitHz = 8000;
        params.erlCoefC = 15;
    }
    return params;
}

// ---- Noise ----

// The reducer at 16 kHz: takes 9 to 16 dB of noise out, voices too, and leaves the talker
// as well understood as before. At 48 kHz it reaches only a faint hiss.
PmwfParams wiener_nr(int16_t microphones)
{
    PmwfParams params{};
    params.gainFloorQ15 = 3000;         // -21 dB
    params.priorSnrFloorQ15 = 1600;     // -13 dB: keeps weak speech above the gain floor
    params.harmonicRatioPercent = 100;  // every harmonic that stands out at all is kept sharp
    params.presenceFrameThreshold = 5;  // low, so that the filter doesn't learn soft speech as noise
    params.presenceTraceThreshold = 30;
    params.speechSnrDb = 3;           // likewise for the noise estimate
    params.snrSmoothing = 9500;       // slow: 1 dB more noise goes
    params.presenceSmoothing = 9000;  // slow: kinder to soft speech
    params.noiseSmoothing = 9950;     // 200 frames: faster estimates eat into the voice
    params.holdSmoothing = 9990;
    params.micsUsed = microphones;
    return params;
}

// The uplink's reducer at 48 kHz; a set may switch on only one of the two. Takes 12 to 13 dB
// of steady noise out, 4 dB of voices.
MmhfFloatParams multimic_nr(uint16_t microphones)
{
    MmhfFloatParams params{};
    params.micNum = microphones;
    params.adaptiveFilterMode = microphones == 2;
    // The gain is worked out with deep floors, which keep noise out of the estimate of the
    // speech, and then mapped to a mild depth. That depth trades noise against soft speech.
    params.snrFloorDb = 40;
    params.mmGainFloorDb = 40;
    params.gainMapEnable = 1;  // it also keeps every gain at or below 1
    params.gainMapDepthDb = 15;
    params.preNrGainFloorDb = 35;    // below 30 harmonics are missed in noise
    params.spectralSmoothQ4 = 5000;  // slower, and the first sounds of words are learnt as noise
    params.levelRefDb = 60;          // low, so that a soft talker still counts as near
    params.noiseRefDb = 15;
    return params;
}

// For a set that switches it on; see call().
VqeFmpParams comfort_noise()
{
    VqeFmpParams params{};
    params.addNoise = 1;
    params.levelFactor = 1;
    return params;
}

// ---- Level ----

// Talkers from -36 to -21 dBFS leave between -26 and -20. The stored gain stays at 0: it
// can only fall, so one bang would turn the rest of the call down. The extra gain lifts a
// soft talker, and the target holds a loud one.
VqeAgcParams agc()
{
    VqeAgcParams params{};
    params.targetQuarterDb = -9 * 4;  // peaks stand some 12 dB above the speech's level
    params.lowLevelDb = -14;          // between the two the voice keeps its own dynamics
    params.extraGainQuarterDb = 12 * 4;
    params.speechThresholdDb = -60;  // the softest talker counts
    params.gainStepCentiDb = 5;      // of the stored gain: any that is accepted
    params.slowLevelQ10 = 50;        // 20 frames to know that the talker is soft
    params.extraGainQ10 = 10;        // 100 frames: faster, it lifts the noise between the words
    return params;
}

// The far end's own phone has evened its level, and its noise is heard in every pause:
// less gain, more slowly.
VqeAgcParams downlink_agc(int32_t frame_ms)
{
    VqeAgcParams params = agc();
    params.extraGainQuarterDb = 10 * 4;
    params.slowLevelQ10 = frame_ms == 16 ? 20 : 12;  // 0.8 s
    params.extraGainQ10 = frame_ms == 16 ? 6 : 4;    // 2.6 s
    return params;
}

// Rumble and handling noise lie in the two lowest bands, and no voice.
VqeEqParams low_cut()
{
    VqeEqParams params{};
    params.gainsDb[0] = params.gainsDb[1] = -6;
    return params;
}

// Straight where speech is. The last 10 dB become 7; below -20 dB it expands by 4 to 3, which
// takes back most of what the AGC adds to noise and echo in the pauses.
VqeDrcParams soft_knee_and_expander()
{
    constexpr int16_t kInputDb[] = {0, -10, -20, -30, -40, -50};
    constexpr int16_t kOutputDb[] = {-3, -10, -20, -33, -47, -60};
    VqeDrcParams params{};
    params.release = 100;
    params.attack = params.gainFall = 20;
    params.gainRise = 10;  // within a frame, or the first sound of each word is lost
    for (int knee = 0; knee < 6; ++knee) {
        params.inputKnees[knee] = static_cast<int16_t>(16 * kInputDb[knee]);
        params.outputLevels[knee] = static_cast<int16_t>(16 * kOutputDb[knee]);
    }
    params.lowestInput = -70 * 16;
    params.lowestOutput = -84 * 16;
    return params;
}

// 1 dB of room for the codec's overshoots.
VqeLimiterParams limiter()
{
    VqeLimiterParams params{};
    params.ceilingHalfDb = -2;
    params.quietDb = -60;
    return params;
}

// ---- Microphones ----

// A microphone is dead 20 dB below the other, covered 15 dB below it, after 0.8 s.
AudioVqeMcParams microphone_watch()
{
    AudioVqeMcParams params{};
    params.enable = 0x33;  // both judgements of the first two
    params.disabledHold = params.blockedHold = 50;
    params.disabledDeltaDb = 20;
    params.disabledLoudDb = -50;
    params.disabledQuietDb = params.blockedQuietDb = -60;
    std::fill_n(params.blockedDeltaDb, 3, uint8_t{15});
    return params;
}

// ---- Bases ----

// One microphone, one reference, every module off.
ParamBlob plain(int32_t rate, int32_t frame_ms)
{
    ParamBlob set{};
    set.micInputs = set.micsUsed = set.aecChannels = set.outputs = 1;
    set.refInputs = set.refsUsed = 1;
    set.uplinkRate = set.downlinkRate = rate;
    set.frameMs = frame_ms;
    set.uplinkFft = set.downlinkFft = frame_ms == 16 ? 1024 : 512;
    set.outputGainPercent = 100;
    set.statsOn = 1;
    set.micMap = set.refMap = set.micManagementMap = kStraightMap;
    return set;
}

// What every call gets: echo and noise out, the level evened, in both directions.
// No comfort noise: with it the reducer judges the microphone instead of the canceller's
// output, takes echo for speech, and lets the noise through while the far end talks.
ParamBlob call(int32_t rate, int32_t frame_ms)
{
    ParamBlob set = plain(rate, frame_ms);
    // At 48 kHz the Wiener reducer takes nothing that is loud enough to be heard for noise.
    const UplinkEnable reducer = rate == 48000 ? kUpMultimicNr : kUpWienerNr;
    set.uplinkEnable = static_cast<uint16_t>(kUpEchoCanceller | reducer | kUpEq | kUpAgc | kUpDrc | kUpLimiter);
    set.aec = echo_canceller();
    set.wienerNr = wiener_nr(1);
    set.multimicNr = multimic_nr(1);
    set.comfortNoise = comfort_noise();
    set.eq = low_cut();
    set.agc = agc();
    set.drc = soft_knee_and_expander();
    set.limiter = limiter();

    set.downlinkEnable[0] = kDownEq | kDownAgc | kDownDrc | kDownLimiter;
    if (rate != 48000) {
        set.downlinkEnable[0] |= kDownWienerNr;  // the downlink has no other
    }
    set.downlinkWienerNr = wiener_nr(1);
    set.downlink[0].eq = low_cut();
    set.downlink[0].agc = downlink_agc(frame_ms);
    set.downlink[0].drc = soft_knee_and_expander();
    set.downlink[0].limiter = limiter();
    return set;
}

void use_two_microphones(ParamBlob& set)
{
    set.micInputs = set.micsUsed = set.aecChannels = 2;
    set.wienerNr = wiener_nr(2);
    set.multimicNr = multimic_nr(2);
}

}  // namespace

// ---- Devices ----

// Short frames: with so little echo, the delay matters more than the canceller's reach.
ParamBlob headset(int32_t rate)
{
    ParamBlob set = call(rate, 10);
    set.aec = earpiece_echo_canceller(rate);
    set.multimicNr.gainMapDepthDb = 20;  // the mouth is near: a deeper cut doesn't harm the voice
    // Levels differ less at the mouth than across a table. A fixed 3 dB behind the AGC has a
    // soft talker there from the first word; the AGC's levels count with it.
    set.drc.preGainQuarterDb = 3 * 4;
    set.agc.targetQuarterDb = -13 * 4;
    set.agc.lowLevelDb = -15;
    set.agc.extraGainQuarterDb = 6 * 4;
    set.agc.slowLevelQ10 = 30;  // 0.3 s, as with long frames
    return set;
}

ParamBlob loudspeaker(int32_t rate)
{
    ParamBlob set = call(rate, 16);
    use_two_microphones(set);
    set.uplinkEnable |= kUpMicManagement;
    set.micManagement = microphone_watch();
    return set;
}

// The second microphone alone; both are still watched, so that the first can come back.
ParamBlob loudspeaker_with_faulty_microphone(int32_t rate)
{
    ParamBlob set = loudspeaker(rate);
    set.micsUsed = set.aecChannels = 1;
    set.micMapOn = 1;
    set.micMap = 0x01;
    set.wienerNr = wiener_nr(1);
    set.multimicNr = multimic_nr(1);
    return set;
}

// For measurements.
ParamBlob loudspeaker_raw(int32_t rate)
{
    return plain(rate, 16);
}

// Left and right loudspeaker; a host with one channel leaves the second silent. For such a
// host, referenceMode 2 takes out 5 dB more echo and costs the near talker 2 dB of clarity
// in double talk. The neural residual-echo suppressor is off: without trained weights it
// changes nothing, takes time, and gets the set refused when its file is missing.
// At 48 kHz a deeper gainMapDepthDb takes the echo down with the road, and harms the voice.
ParamBlob car_kit(int32_t rate)
{
    ParamBlob set = call(rate, 16);
    use_two_microphones(set);
    set.carMode = 1;
    set.refInputs = set.refsUsed = 2;
    set.carNlpSelector = 0;  // at 48 kHz the microphones themselves would bring the echo back
    return set;
}

}  // namespace example_phone

// The sets of the float chains: first a record for each module, then the devices.
#include <algorithm>

#include "phone/sets.h"

namespace example_phone {
namespace {

// ---- Echo ----

// Both ends can talk at once: it takes the a-priori errors, and suppresses little
// where the output no longer resembles the echo. The first stage is short and quick,
// the second long and steady.
//
// Nothing tells the filters that the loudspeaker was moved. They follow as fast as their
// covariance floor over the square of their stage's gain lets them, and by just as much
// the near talker pulls them away in double talk.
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
        // The talker comes first: 400 in the first stage, with a partition more, leaves 2 dB less
        // echo after a move, and costs 0.004 of STOI in every double talk.
        .klmCovFloorLo = {100, 3},
        .klmCovFloorHi = {1, 1},
        .klmSplitHz = 8000,  // no split: above it the post filter is far harder, on the talker too
        // With 7000 the second stage is too slow for an echo that comes 120 ms late.
        .stageGainPct = {160, 2200},
        .dualOutput = {0, 0},  // the a-posteriori error lacks a part of the near talker
        // With 8 an echo 120 ms late leaves 18 dB louder; 14 cost time, and 0.004 of STOI in double
        // talk. A second NLMS filter costs time and gains nothing.
        .nlmsParts = {10, 0},
        // The early echo, then 0.4 s of the room. With 5 in the first stage a distorted echo 80 ms late
        // leaves 10 dB louder; with 10 the near talker loses 0.005 of STOI.
        .klmParts = {8, 24},
        .nlmsRef = {0, 0},
        .klmRef = {0, 0},
        .echoThrDb = 40,  // any audible far end
        .reverbMinLen = 7,
        .noiseBandLoHz = 100,
        .noiseBandHiHz = 180,
        .gateDb = 30,
        .pfSwitch = 1,
        .erlCoefA = 5,
        .erlCoefB = 5,
        // 2 takes 5 dB more echo out, for 0.01 of STOI in double talk, and chops a talker who is 20 dB
        // softer than the echo.
        .erlCoefC = 1,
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
    params.stageGainPct[0] = 800;
    params.stageGainPct[1] = 6000;
    params.klmCovFloorLo[0] = 30;
    params.nlmsParts[0] = 12;
    params.klmParts[0] = 3;
    params.klmParts[1] = 16;
    params.klmFactorFloorLoPct[0] = 50;  // the quick stage may turn the echo down too
    params.gateDb = 20;
    params.resCoef = 50;
    params.erlCoefC = 30;  // 10 to 20 dB less echo than with 1, for 0.01 of STOI
    if (rate == 48000) {
        // With 30 there is 1 dB less echo, and the noise comes back 3 dB louder after the far end
        // has talked; 8 leaves 3 dB more echo.
        params.erlCoefC = 16;
    }
    return params;
}

// ---- Noise ----

// The reducer at 16 kHz: takes 7 to 18 dB of noise out, voices too, and leaves the talker
// as well understood as before. At 48 kHz it removes practically nothing, under 0.5 dB.
PmwfParams wiener_nr(int16_t microphones, int32_t frame_ms)
{
    PmwfParams params{};
    params.gainFloorQ15 = 3300;  // -20 dB: more is hardly heard, and a talker taken for noise is gone
    // Keeps weak speech above the gain floor. One microphone tells it from noise less surely.
    params.priorSnrFloorQ15 = microphones == 2 ? 1800 : 4000;
    params.harmonicRatioPercent = 100;  // every harmonic that stands out at all is kept sharp
    params.presenceFrameThreshold = 3;  // low, so that the filter doesn't learn soft speech as noise
    params.presenceTraceThreshold = 60;
    params.speechSnrDb = 2;  // likewise for the noise estimate
    // 0.1 to 0.2 s: faster lets more voices through, slower takes more of who talks after a shout.
    params.snrSmoothing = 9200;
    // 0.6 and 0.8 s. This decides how soon noise is known that has risen or is back after a mute:
    // 6 s later 8 to 13 dB of it are gone, with 1 to 1.6 s only 2 to 5. Faster harms soft speech.
    params.presenceSmoothing = frame_ms == 16 ? 9750 : 9870;
    // 0.8 s and 1 s. Whatever sounds in the first half second is taken for noise: with 3 s, a
    // talker who begins at once is harmed twice as much in the quarter minute that follows.
    params.noiseSmoothing = frame_ms == 16 ? 9800 : 9900;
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
// The pauses get the whole extra gain, with their echo and noise.
VqeAgcParams agc()
{
    VqeAgcParams params{};
    params.targetQuarterDb = -9 * 4;  // peaks stand some 12 dB above the speech's level
    params.lowLevelDb = -12;          // high: the more the voice gets, the less the pauses stand out
    params.extraGainQuarterDb = 12 * 4;
    params.speechThresholdDb = -60;  // the softest talker counts
    params.gainStepCentiDb = 5;      // of the stored gain: any that is accepted
    params.slowLevelQ10 = 50;        // 20 frames to know that the talker is soft
    params.extraGainQ10 = 10;        // 100 frames: faster, it lifts the noise between the words
    return params;
}

// The far end's own phone has evened its level, and its noise is heard in every pause:
// gain for a soft talker alone, and more slowly.
VqeAgcParams downlink_agc(int32_t frame_ms)
{
    VqeAgcParams params = agc();
    params.lowLevelDb = -14;                         // between it and the target the voice keeps its own dynamics
    params.extraGainQuarterDb = 14 * 4;              // lifts a soft talker out of the expander's reach
    params.speechThresholdDb = -36;                  // a talker at -42 dBFS calls for gain, noise at -45 doesn't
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

// Levels in dBFS, from the loudest down.
struct CurvePoint {
    int16_t inputDb, outputDb;
};

VqeDrcParams level_curve(const CurvePoint (&points)[7])
{
    VqeDrcParams params{};
    params.release = 100;
    params.attack = params.gainFall = 20;
    params.gainRise = 10;  // within a frame, or the first sound of each word is lost
    for (int knee = 0; knee < 6; ++knee) {
        params.inputKnees[knee] = static_cast<int16_t>(16 * points[knee].inputDb);
        params.outputLevels[knee] = static_cast<int16_t>(16 * points[knee].outputDb);
    }
    params.lowestInput = static_cast<int16_t>(16 * points[6].inputDb);
    params.lowestOutput = static_cast<int16_t>(16 * points[6].outputDb);
    return params;
}

// Straight where speech is. The last 10 dB become 7; below -20 dB it expands by 4 to 3, which
// takes back most of what the AGC adds to noise and echo in the pauses.
VqeDrcParams soft_knee_and_expander()
{
    return level_curve({{0, -3}, {-10, -10}, {-20, -20}, {-30, -33}, {-40, -47}, {-50, -60}, {-70, -84}});
}

// The downlink's reducer is shallow, to spare tones, so the expander takes the noise down. What
// is left reaches the canceller as its reference: above some -55 dBFS it passes for echo, and the
// uplink's Wiener reducer stops learning. A far end with noise at -35 dBFS is on the verge of it.
// The price is paid by a far talker below -42 dBFS, whom the AGC doesn't lift: 0.03 of STOI. A
// steeper curve would cost more of them.
VqeDrcParams downlink_expander()
{
    return level_curve({{0, -3}, {-10, -10}, {-24, -24}, {-30, -38}, {-36, -54}, {-50, -72}, {-70, -90}});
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
    set.wienerNr = wiener_nr(1, frame_ms);
    set.multimicNr = multimic_nr(1);
    set.comfortNoise = comfort_noise();
    set.eq = low_cut();
    set.agc = agc();
    set.drc = soft_knee_and_expander();
    if (rate == 48000) {
        set.drc.preGainQuarterDb = 1;  // what the reducer takes from the voice
    }
    set.limiter = limiter();

    set.downlinkEnable[0] = kDownEq | kDownAgc | kDownDrc | kDownLimiter;
    if (rate != 48000) {
        set.downlinkEnable[0] |= kDownWienerNr;  // the downlink has no other
    }
    set.downlinkWienerNr = wiener_nr(1, frame_ms);
    // -7 dB. Whatever sounds first is taken for noise, and that is often a ring tone: with the
    // uplink's -20 dB nobody hears the first ring.
    set.downlinkWienerNr.gainFloorQ15 = 14000;
    set.downlink[0].eq = low_cut();
    set.downlink[0].agc = downlink_agc(frame_ms);
    set.downlink[0].drc = downlink_expander();
    set.downlink[0].limiter = limiter();
    return set;
}

void use_two_microphones(ParamBlob& set)
{
    set.micInputs = set.micsUsed = set.aecChannels = 2;
    set.wienerNr = wiener_nr(2, set.frameMs);
    set.multimicNr = multimic_nr(2);
}

}  // namespace

// ---- Devices ----

// Short frames: with so little echo, the delay matters more than the canceller's reach.
ParamBlob headset(int32_t rate)
{
    ParamBlob set = call(rate, 10);
    set.aec = earpiece_echo_canceller(rate);
    set.multimicNr.gainMapDepthDb = 18;  // the mouth is near: a deeper cut hardly harms the voice
    // Levels differ less at the mouth than across a table. A fixed 3 dB behind the AGC has a
    // soft talker there from the first word; the AGC's levels count with it.
    set.drc.preGainQuarterDb = 3 * 4;
    set.agc.targetQuarterDb = -13 * 4;
    set.agc.lowLevelDb = -14;
    set.agc.extraGainQuarterDb = 6 * 4;
    set.agc.speechThresholdDb = -34;  // what is left of echo and steady noise doesn't call for gain
    set.agc.slowLevelQ10 = 20;        // 0.5 s
    return set;
}

ParamBlob loudspeaker(int32_t rate)
{
    ParamBlob set = call(rate, 16);
    use_two_microphones(set);
    set.uplinkEnable |= kUpMicManagement;
    set.micManagement = microphone_watch();
    if (rate == 48000) {
        // This reducer leaves more of the echo.
        set.aec.erlCoefC = 2;
        set.aec.klmSplitHz = 5000;  // harder on the echo above it: 1 dB
    } else {
        // An AGC that waits for the talker (speechThresholdDb -34) would leave 7 to 13 dB less echo until
        // their first words, but those 4 dB softer, and a talker at -50 dBFS would never be lifted.
        set.agc.lowLevelDb = -13;  // at -12 some talkers leave above -20 dBFS
        // Loses less of a talker in noise, or after a shout, than 1800 does, for 2 dB more noise. With
        // 8000 it would be 5 to 7 dB more.
        set.wienerNr.priorSnrFloorQ15 = 3300;
    }
    return set;
}

// The second microphone alone; both are still watched, so that the first can come back. Inputs and frames stay
// the loudspeaker's: others would cost an Init, and the canceller what it has learnt.
ParamBlob loudspeaker_with_faulty_microphone(int32_t rate)
{
    ParamBlob set = loudspeaker(rate);
    set.micsUsed = set.aecChannels = 1;
    set.micMapOn = 1;
    set.micMap = 0x01;
    set.wienerNr = wiener_nr(1, set.frameMs);
    set.multimicNr = multimic_nr(1);
    return set;
}

// For measurements.
ParamBlob loudspeaker_raw(int32_t rate)
{
    return plain(rate, 16);
}

// For a host that gives one reference channel. One that gives left and right must set referenceMode
// to 0: with 2 the right one isn't listened to, and the echo falls by 6 dB instead of 25. With a
// single channel, though, 0 leaves 5 dB more echo, and 7 to 22 dB more for some seconds after a
// mute or a turn of the volume; 2 costs the near talker 2 dB of clarity in double talk.
// The neural residual-echo suppressor is off: without trained weights it changes nothing and takes
// time.
ParamBlob car_kit(int32_t rate)
{
    ParamBlob set = call(rate, 16);
    use_two_microphones(set);
    set.carMode = 1;
    set.refInputs = set.refsUsed = 2;
    set.referenceMode = 2;
    set.carNlpSelector = 0;               // at 48 kHz the microphones themselves would bring the echo back
    set.agc.extraGainQuarterDb = 10 * 4;  // a driver sits near: 2 dB less road and echo in the pauses
    // Fast: returns most of what the reference mode takes from the talker in double talk, and lets
    // more of the passengers' voices through.
    set.wienerNr.snrSmoothing = 7500;
    // Over the road the voice is fairly clean. Lower floors spare its weak parts, and let more
    // of the road through; a little more depth takes most of that back.
    set.multimicNr.gainMapDepthDb = 16;
    set.multimicNr.levelRefDb = 80;
    set.multimicNr.snrFloorDb = set.multimicNr.mmGainFloorDb = 50;
    return set;
}

}  // namespace example_phone

// The sets of the fixed-point chain. It runs at 16 kHz whatever the call's rate, so both rates share them.
#include <algorithm>
#include <utility>

#include "phone/sets.h"

namespace example_phone {
namespace {

AudioCommonParam handset_common()
{
    AudioCommonParam common{};
    // The main microphone is at the mouth, the second on top.
    common.micNum = 2;
    common.slotInput[1] = 1;
    for (uint8_t slot = 0; slot < kCommonMaxMics; ++slot) {
        common.slotOrder[slot] = slot;
    }
    common.hpfUpSel = 3;  // 120 Hz: half of the wind lies below, and a deep voice loses little
    common.hpfDnSel = 2;  // 80 Hz: an earpiece can't play less, and would only distort
    // The two-microphone reducer undoes what the echo has taught it only if the main microphone was the louder one
    // before. So the room's noise must read a little lower at the second: else a far end that speaks first costs the
    // near talker's first words. A real phone adds its microphones' mismatch; from -3 dB on the words suffer again.
    common.micGainIdx[1] = -1;
    // The canceller takes the far end for talking only above -30 dBFS, and a softer one cost a talker who
    // interrupts. From 3 to 9 dB is alike; at 16 the echo leaks.
    common.refGainIdx = 6;
    // Not in use, but checked.
    common.cnLevelDb = -92;
    common.noiseTypeThr = 64;
    common.xoverFreq = 1000;
    return common;
}

// ---- Microphones ----

// At the ear the main microphone hears the talker some 12 dB louder than the second, and a room's noise as loud.
// A fault is found after about a second of speech.
AudioMcParams microphone_watch()
{
    AudioMcParams mc{};
    // None is judged dead: that verdict stands for the rest of the call, and spoilt it after a dropout of two
    // seconds. One that stays dead is found as blocked.
    mc.enableBits = mc_judge_blocked(0) | mc_judge_blocked(1);
    // In noise, a lightly covered main microphone looks blocked and free by turns, and with 50 frames the sets
    // changed up to four times in ten seconds. With 80 a talker is gone for half a second longer.
    mc.blockedHoldFrames = 60;
    // At -52 even swapped microphones would be found, but a noise that hits only the second would make the main one
    // look blocked, and its talker would be lost in that noise.
    mc.blockedQuietDb = -60;
    // A finger that takes 18 dB from the main microphone leaves it 6 to 8 dB below the second. From 4 to 7 this is
    // found; with 8 not always, and the talker leaves 20 dB too soft.
    mc.blockedMouthDb = 6;
    mc.blockedTopDb = 30;    // healthy, it trails by less than 22 dB
    mc.blockedAlikeDb = 15;  // not in use, but checked
    // Not in use, but checked.
    mc.disabledHoldFrames = 50;
    mc.disabledDifferenceDb = 35;
    mc.disabledLoudDb = -45;
    mc.disabledQuietDb = -70;
    return mc;
}

// ---- Level, in both directions ----

// For the peaks of speech. Behind the uplink's higher high-pass a voice is peakier.
constexpr int kUplinkTargetDb = -10;
constexpr int kDownlinkTargetDb = -12;

// Talkers from -40 to -15 dBFS come out near -23. A call starts at the largest main gain, which would lift the
// noise before the first word: so the main gain only lowers, and all lifting is left to the boost, which waits
// for speech.
AudioAgcParams levelling_agc(int target_db)
{
    AudioAgcTuning agc{};
    agc.targetQuarterDb = static_cast<int8_t>(target_db * 4);
    agc.maxGainQuarterDb = 0;
    agc.gainStepCentiDb = 5;  // with more, the gain follows single words
    agc.quietTalkerDb =
        static_cast<int8_t>(target_db - 1);  // just below the target: a talker is either lowered or lifted
    agc.maxBoostQuarterDb = 18 * 4;
    agc.talkerLevelSmoothingQ10 = 10;
    agc.boostSmoothingQ10 = 20;   // half a second
    agc.speechThresholdDb = -45;  // a talker at -50 dBFS still counts
    agc.pitchLeniency = 1;        // at 3, steady noise passes for speech and gets the boost
    return pack_agc_params(agc);
}

// Straight up to peaks of -10 dB, so that levelled speech passes as it is; a shout's last 10 dB become 6.
AudioDrcParams soft_knee()
{
    constexpr int kInputDb[] = {-50, -30, -10, 0};
    constexpr int kOutputDb[] = {-50, -30, -10, -4};
    AudioDrcParams drc{};
    for (int knee = 0; knee < kAudioDrcKnees; ++knee) {
        drc.inputHalfDb[knee] = static_cast<int8_t>(2 * kInputDb[knee]);
        drc.outputHalfDb[knee] = static_cast<int8_t>(2 * kOutputDb[knee]);
    }
    drc.bottomDb = -60;
    drc.cutSmoothingQ8 = 64;    // down within two frames
    drc.liftSmoothingQ8 = 127;  // and up within four
    return drc;
}

// Here a real phone corrects its microphone and earpiece. The example has none, and the high-pass takes the rumble.
AudioEqFirParams flat_eq()
{
    AudioEqFirTuning eq{};
    eq.equaliseTones = 1;  // else a tone from the far end would switch the near end's response too
    return pack_eq_params(eq);
}

// 1 dB of room for the codec's overshoots; the pauses are left to the noise reducers.
AudioLimiterParams limiter()
{
    AudioLimiterParams limiter{};
    limiter.thresholdDb = -2;
    limiter.limitLevel = -2;
    return limiter;
}

// ---- Echo ----

AudioAecTuning echo_canceller()
{
    AudioAecTuning aec{};
    // 50 ms, from just before the earliest echo on: the filters spend none of their span on nothing.
    // An echo that comes sooner than this is cancelled far worse.
    aec.refDelayMs = 3;
    aec.partitionsExtra = 2;
    // The NLMS filter alone, with large steps. The Kalman filter beside it takes 2 dB more echo, but also from
    // a talker who interrupts.
    aec.nlmsStepMode = 2;
    // Noise makes error and microphone alike too, so that a talker adds little to their coherence: from 90 on,
    // one in a noisy room passes for echo. At 60, the echo just after double talk passes for a talker.
    aec.resLevel = 75;
    // The lower of both gains counts while the near end seems present: in loud noise up to 7 dB less echo.
    aec.hnlmFlagA = aec.postFlagF = 1;
    // A frame with mostly closed gains is muted if what is left is faint. With 45, half the words of a talker at
    // -45 dBFS were muted while the far end spoke. Each step down also leaves 1 dB more of a distorted echo,
    // and below 37 the talker gains next to nothing.
    aec.postA = 37;
    aec.postB = 52;
    aec.postStepA = aec.postStepD = 14;  // never: sparing the low bins lets echo through and gains nothing
    aec.dtdMicLevel = 4 * 50;
    return aec;
}

// The second microphone lies beside the earpiece and hears it some 18 dB louder than the talker. What the filters
// leave of that is as loud as the talker, so double talk stays poor: these values save what they can of it.
AudioAecTuning echo_canceller_at_earpiece()
{
    AudioAecTuning aec = echo_canceller();
    // Under so much echo the Kalman filter costs the talker little, and takes 2 to 4 dB more.
    aec.kalmanAlways = 1;
    aec.nlmsStepMode = 1;
    aec.resLevel = 20;    // else the talker is muted with the echo
    aec.postByteC = 128;  // while the near end is present, the milder gains count up to 4 kHz
    // The higher of both gains counts. Each step less of the exponent opens more bins, soon to the echo too.
    aec.postFlagF = 0;
    std::ranges::fill(aec.hnlmUpExp, 16);
    aec.postA = 30;  // the talker is fainter here
    aec.postB = 50;
    return aec;
}

// ---- Two-microphone noise reduction ----

TmnrTuning two_mic_reducer()
{
    TmnrTuning tmnr{};
    // The second microphone lies beside the earpiece: without the echo filter the far end counts as noise, and is
    // taken out of a talker who interrupts. The friction flag keeps the AGC from lifting gusts. The beam and the
    // wind branch would each cost a tenth more time, for less than 1 dB.
    // The full reference takes some 3 dB more noise from the pauses, and nothing from the words.
    tmnr.features =
        kTmnrReferenceEchoFilter | kTmnrFullReference | kTmnrEnhanceHarmonics | kTmnrFrameGain | kTmnrFriction;
    tmnr.gainFloorDb = 26;  // steady noise ends here, and with it the comfort noise
    // Filter 1 learns slowly, and only on a sure pitch whose harmonics stand out: else other voices and the
    // echo teach it. Slower still takes more babble, but what it has learnt wrongly then harms the talker for longer.
    tmnr.harmonicThresholdStep = 15;
    tmnr.harmonicFactorStep = 50;  // at 100 there is 1 dB less babble, but the talker loses as a noisy call goes on
    tmnr.uncertaintyResetStep = 2;
    // A quiet room is reduced like any other. With 15 it passed unchanged, and wind that began in one could be taken
    // for the talker: 3 dB less of it in place of 28. From 0 to 9 is alike.
    tmnr.quietLevelStep = 0;
    // The reference holds some of the talker and of the echo, so it counts at most 0.7 times. This spares the
    // words in double talk; with more, less noise stays.
    tmnr.biasCapStep = -39;
    // These three spare the words too,
    tmnr.speechAlphaStep = -30;
    tmnr.enhancementWeightStep = 3;
    tmnr.pitchKeepingStep = -15;
    tmnr.gainRuleWeightStep = -60;  // and the harder rule wins back some depth
    // Wind that misses the second microphone is left to the slow estimate: these raise it.
    tmnr.presenceSnrStep = -8;
    tmnr.secondFloorQ8 = 1100;  // with less, other noise passes for wind and the words lose
    tmnr.gainSumWeight = 15;    // in loud noise few bins stay open, and the AGC would miss a quiet talker
    return tmnr;
}

// ---- One-microphone noise reduction and comfort noise ----

AnrTuning one_mic_reducer()
{
    AnrTuning anr = anr_unpack_params({});
    anr.minGainIdxNormal = anr.minGainIdxLoud = 13;  // 14 dB: deeper takes more from the words than from the noise
    anr.minGainIdxQuiet = 9;
    anr.quietNoiseLevel = 40;  // about -80 dBFS
    anr.loudNoiseLevel = 124;
    anr.noiseSmoothCoef = 31098;  // the steadiest estimate
    anr.noiseFloor = 8;
    anr.vad1Param = 6;
    anr.vad3ThrA = 816;
    // A band counts as speech from 1.4 dB over its minimum on. With more, the estimate climbs into the words.
    anr.vad3ThrB = 151;
    // In noise the cepstrum misses many vowels, and those would be learnt as noise too.
    anr.periodDetectLevel = 4;
    anr.gainCap = 32767;
    return anr;
}

// For a faulty microphone. The uplink's rule for loud noise takes too much from the voice, so
// no noise is to count as that; this costs 3 dB of depth, which the index gives back.
AnrTuning one_mic_reducer_up()
{
    AnrTuning anr = one_mic_reducer();
    anr.speechLevelThr = 81;
    anr.minGainIdxNormal = 18;
    anr.overEstIdx = 11;  // keeps the quicker rule closed between words
    return anr;
}

AnrTuning one_mic_reducer_down()
{
    AnrTuning anr = one_mic_reducer();
    anr.overEstIdx = 15;  // the far end's voice has been through a reducer already
    // Ringing tones and waiting music pass from -55 dBFS on. Long vowels are taken for tones too,
    // so that verdict lasts only 0.3 s and keeps the depth.
    anr.noiseCeil = 120;
    anr.specVarCheckOn = 1;
    anr.minGainIdxQuiet = anr.minGainIdxNormal;
    return anr;
}

// The floor lies below the noise's mean, and frames of random phase add up to 5 dB less than
// their magnitudes say: twice the floor comes within 2 dB of a steady noise.
constexpr AudioFmpParams kComfortNoise = {.comfortNoiseOn = 1, .comfortLevel = 3, .skipOn = 0, .pullDown = -1};

}  // namespace

AudioVoiceParams handset(int32_t)
{
    AudioVoiceParams set{};
    set.common = pack_common_param(handset_common());

    set.enables.up = kVoiceUpMc | kVoiceUpAec | kVoiceUpTmnr | kVoiceUpAgc | kVoiceUpDrc | kVoiceUpEq | kVoiceUpLimiter;
    set.mc = microphone_watch();
    set.aec = aec_pack_params(echo_canceller());
    set.reducer.tmnr = tmnr_pack_params(two_mic_reducer());
    set.anrUp = anr_pack_params(one_mic_reducer_up());  // for whoever takes it in place of the two-microphone one
    set.fmp = kComfortNoise;
    set.agcUp = levelling_agc(kUplinkTargetDb);

    set.enables.down = kVoiceDnAnr | kVoiceDnAgc | kVoiceDnDrc | kVoiceDnEq | kVoiceDnLimiter;
    set.anrDn = anr_pack_params(one_mic_reducer_down());
    set.agcDn = levelling_agc(kDownlinkTargetDb);

    set.drcUp = set.drcDn = soft_knee();
    set.eqUp = set.eqDn = flat_eq();
    set.limiterUp = set.limiterDn = limiter();
    return set;
}

// The second microphone alone; both are still watched, so that the first can come back.
AudioVoiceParams handset_with_faulty_microphone(int32_t rate)
{
    AudioVoiceParams set = handset(rate);
    AudioCommonParam common = unpack_common_param(set.common);
    std::swap(common.slotInput[0], common.slotInput[1]);
    std::swap(common.slotOrder[0], common.slotOrder[1]);
    set.common = pack_common_param(common);

    set.enables.up ^= kVoiceUpTmnr | kVoiceUpAnr;
    set.aec = aec_pack_params(echo_canceller_at_earpiece());
    // It hears the talker some 12 dB weaker, and in noise too faintly for the AGC to lift them. So 10 dB are
    // added behind the AGC, which aims as much lower.
    constexpr int8_t kLiftDb = 10;
    set.agcUp = levelling_agc(kUplinkTargetDb - kLiftDb);
    set.drcUp.makeupQuarterDb = 4 * kLiftDb;
    return set;
}

}  // namespace example_phone

// The sets of the fixed-point chain. It runs at 16 kHz whatever the call's rate, so both rates share them.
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
    // Not in use, but checked.
    common.cnLevelDb = -92;
    common.noiseTypeThr = 64;
    common.xoverFreq = 1000;
    return common;
}

// ---- Microphones ----

// At the ear the main microphone hears the talker some 12 dB louder than the second, and a room's noise as loud.
// A fault is found within a second of speech.
AudioMcParams microphone_watch()
{
    AudioMcParams mc{};
    // Wind at the mouth would make the second look dead. One that is dead is found as blocked.
    mc.enableBits = mc_judge_blocked(0) | mc_judge_blocked(1) | mc_judge_disabled(0);
    mc.blockedHoldFrames = 50;
    // More lenient bounds would take the main microphone for blocked when noise hits only the second.
    mc.blockedQuietDb = -60;
    mc.blockedMouthDb = 12;
    mc.blockedTopDb = 30;    // healthy, it trails by less than 22 dB
    mc.blockedAlikeDb = 15;  // not in use, but checked
    // This verdict stands for the rest of the call, so it asks for much.
    mc.disabledHoldFrames = 50;
    mc.disabledDifferenceDb = 35;
    mc.disabledLoudDb = -45;
    mc.disabledQuietDb = -70;
    return mc;
}

// ---- Level, in both directions ----

// Talkers from -40 to -15 dBFS come out near -23. A call starts at the largest main gain, which would lift the
// noise before the first word: so the main gain only lowers, and all lifting is left to the boost, which waits
// for speech.
AudioAgcParams levelling_agc(int target_db)
{
    AudioAgcTuning agc{};
    agc.targetQuarterDb = static_cast<int8_t>(target_db * 4);  // the peaks of speech lie 10 dB above its level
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
    drc.liftSmoothingQ8 = 127;  // and up as slowly as it goes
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

AudioAecParams echo_canceller()
{
    AudioAecTuning aec{};
    // 50 ms, from just before the earliest echo on: the filters spend none of their span on nothing.
    // An echo that comes sooner than this is cancelled far worse.
    aec.refDelayMs = 3;
    aec.partitionsExtra = 2;
    aec.kalmanAlways = 1;  // 2 to 3 dB more from the filters
    aec.nlmsStepMode = 1;  // with 0 the NLMS filter learns too slowly, with 2 from the near talker too
    // With less, the echo of a word's end passes for a near talker; with more, a soft one for echo.
    aec.resLevel = 110;
    // While the near end is present, the filters' output passes as it is up to 4 kHz.
    aec.postByteC = 128;
    aec.hnlmFlagA = 1;
    aec.postStepA = aec.postStepD = 14;  // never: sparing the low bins lets echo through and gains nothing
    aec.dtdMicLevel = 4 * 50;
    return aec_pack_params(aec);
}

// ---- Two-microphone noise reduction ----

TmnrTuning two_mic_reducer()
{
    TmnrTuning tmnr{};
    // The friction flag keeps the AGC from lifting gusts. The second microphone hears the far end too, and without
    // the last two its echo would come back in through the noise reference.
    tmnr.features = kTmnrBeam | kTmnrWind | kTmnrFrameGain | kTmnrEnhanceHarmonics | kTmnrSnrJudge | kTmnrFriction |
                    kTmnrLimitInEcho | kTmnrReferenceEchoFilter;
    tmnr.gainFloorDb = 20;
    // Only clear harmonics from the mouth's side are the talker's. Else other voices teach the first filter to
    // take babble out of the reference.
    tmnr.halfMicDistanceMm = 76;
    tmnr.beamLowerStep = 9;  // 11 takes more babble, but mutes a talker who is equally far from both microphones
    tmnr.harmonicThresholdStep = 15;
    tmnr.harmonicFactorStep = 40;
    // These five spare the words, for about 2 dB of depth.
    tmnr.biasCapStep = -15;  // what leaks into the reference counts less
    tmnr.uncertaintyResetStep = 20;
    tmnr.speechAlphaStep = -40;
    tmnr.enhancementWeightStep = 5;
    tmnr.pitchKeepingStep = -5;
    // Wind that misses the second microphone is left to the slow estimate: these raise it.
    tmnr.presenceSnrStep = -8;
    tmnr.secondFloorQ8 = 3 * 256;
    tmnr.windRegionStep = -2;
    tmnr.gainSumWeight = 15;  // in loud noise few bins stay open, and the AGC would miss a quiet talker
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
// their magnitudes say: three times the floor comes within 3 dB of a vent and of traffic.
constexpr AudioFmpParams kComfortNoise = {.comfort_noise_on = 1, .comfort_level = 5, .skip_on = 0, .pull_down = -1};

}  // namespace

AudioVoiceParams handset(int32_t)
{
    AudioVoiceParams set{};
    set.enables.up = kVoiceUpAgc | kVoiceUpDrc | kVoiceUpEq | kVoiceUpLimiter;
    set.enables.down = kVoiceDnAgc | kVoiceDnDrc | kVoiceDnEq | kVoiceDnLimiter;
    set.agcUp = levelling_agc(-12);  // its higher high-pass leaves a voice 1 dB peakier
    set.agcDn = levelling_agc(-13);
    set.drcUp = set.drcDn = soft_knee();
    set.eqUp = set.eqDn = flat_eq();
    set.limiterUp = set.limiterDn = limiter();
    set.common = pack_common_param(handset_common());
    set.enables.up |= kVoiceUpMc;
    set.mc = microphone_watch();
    set.enables.up |= kVoiceUpAec | kVoiceUpTmnr;
    set.enables.down |= kVoiceDnAnr;
    set.aec = echo_canceller();
    set.reducer.tmnr = tmnr_pack_params(two_mic_reducer());
    set.anrUp = anr_pack_params(one_mic_reducer_up());
    set.anrDn = anr_pack_params(one_mic_reducer_down());
    set.fmp = kComfortNoise;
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
    // It hears the talker some 12 dB weaker, and in noise too faintly for the AGC to lift them. So 10 dB are
    // added behind the AGC, which aims as much lower.
    constexpr int8_t kLiftDb = 10;
    AudioAgcTuning agc = unpack_agc_params(set.agcUp);
    agc.targetQuarterDb -= 4 * kLiftDb;
    agc.quietTalkerDb -= kLiftDb;
    set.agcUp = pack_agc_params(agc);
    set.drcUp.makeupQuarterDb = 4 * kLiftDb;
    if ((set.enables.up & kVoiceUpTmnr) != 0) {
        set.enables.up ^= kVoiceUpTmnr | kVoiceUpAnr;
    }
    return set;
}

}  // namespace example_phone

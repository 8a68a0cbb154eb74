/*
 * Checks the fixed-point AGC and its loudness leveller from outside, mostly by playing synthetic
 * talkers, noise and tones through a Stages chain and comparing levels in dB. A typical case
 * builds a tuning, hands it to the chain with use(), plays a signal, then reads the gain, the
 * AGC's state or the words it publishes in the common state. The gain carries over from one signal
 * to the next within a Stages object, so the order of plays matters and independent cases build a
 * new one. The leveller tests drive its functions directly, with a small fixture that repeats one
 * frame of a tone.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/level/agc_state.h"
#include "algo/chain_fixed/level/test_stages.h"
#include "algo/chain_fixed/test_chain.h"

namespace {

using namespace level_test;
using namespace signals;

// A frame is 10 ms, so 160 samples at this rate, and a signal of 0.1 s runs ten frames.
constexpr int kRate = 16000;

// Aims at peaks of -12 dB, from a gain of 20 dB.
AudioAgcTuning levelling()
{
    // Fields not named here stay zero: there is no boost, no share for tones, and no limit follows
    // the noise.
    AudioAgcTuning tuning{};
    tuning.targetQuarterDb = -12 * 4;
    tuning.speechThresholdDb = -50;
    tuning.maxGainQuarterDb = 20 * 4;
    tuning.quietTalkerDb = -90;
    tuning.gainStepCentiDb = 8;
    tuning.pitchLeniency = 2;
    return tuning;
}

// A main gain that stays at 0 dB, and a boost of up to 12 dB towards -25 dB.
AudioAgcTuning boosting()
{
    // With a highest gain of 0 dB and no gain step, the gain that a test measures comes from the
    // boost alone.
    AudioAgcTuning tuning = levelling();
    tuning.maxGainQuarterDb = 0;
    tuning.gainStepCentiDb = 0;
    tuning.quietTalkerDb = -25;
    tuning.maxBoostQuarterDb = 12 * 4;
    tuning.talkerLevelSmoothingQ10 = 20;
    tuning.boostSmoothingQ10 = 50;
    return tuning;
}

double main_gain_db(Stages& stages)
{
    return agc_main_gain_db_q10(stages.agc.get()) / 1024.0;
}

TEST(FixedAgc, RefusesParametersAndKeepsTheOldOnes)
{
    // Each case breaks one rule of an otherwise good record, except the cleared record and the
    // last but one. A cleared record fails because its speech threshold of 0 dB lies above -20 dB;
    // two bad knees show that the lower one is reported first.
    const struct {
        void (*spoil)(AudioAgcTuning&);
        int32_t code;
    } cases[] = {
        {[](AudioAgcTuning& p) { p.targetQuarterDb = 121; }, kAudioAgcTargetOutOfRange},
        {[](AudioAgcTuning& p) { p.targetQuarterDb = -121; }, kAudioAgcTargetOutOfRange},
        {[](AudioAgcTuning& p) { p = {}; }, kAudioAgcSpeechThresholdTooHigh},
        {[](AudioAgcTuning& p) { p.maxGainQuarterDb = 241; }, kAudioAgcMaxGainTooHigh},
        {[](AudioAgcTuning& p) { p.lowerNoiseKneeDb = p.upperNoiseKneeDb = 1; }, kAudioAgcLowerKneeAboveZero},
        {[](AudioAgcTuning& p) { p.upperNoiseKneeDb = 1; }, kAudioAgcUpperKneeAboveZero},
    };
    // The first three bytes sit exactly on their bounds (30 dB, -20 dB, 60 dB) and must pass. The
    // bytes 0x83 and 0xE5 also set the unused fields, which the comparison of the stored bytes
    // covers.
    const std::array<uint8_t, 16> bytes = {120, 0xEC, 240, 0x83, 4, 5, 0x9A, 7, 8, 9, 0xC0, 0, 200, 255, 0xE5, 0x5B};
    const auto good = std::bit_cast<AudioAgcParams>(bytes);
    Stages stages(kUp);
    ASSERT_EQ(AudioAgcSetParams(stages.agc.get(), 0, &good), kAudioAgcOk);
    for (const auto& [spoil, code] : cases) {
        AudioAgcParams params = good;
        change_agc(params, spoil);
        EXPECT_EQ(AudioAgcSetParams(stages.agc.get(), 0, &params), code);
    }
    EXPECT_EQ(AudioAgcSetParams(stages.agc.get(), 0, nullptr), kAudioAgcNoParams);
    // After all the refusals the state must still give back the 16 bytes of the last accepted
    // record.
    AudioAgcParams stored{};
    AudioAgcGetParams(stages.agc.get(), &stored);
    EXPECT_EQ(bytes_of(stored), bytes);

    const AudioAgcTuning t = unpack_agc_params(good);
    EXPECT_EQ(
        std::tuple(t.targetQuarterDb, t.speechThresholdDb, t.maxGainQuarterDb, t.quietTalkerDb, t.maxBoostQuarterDb),
        std::tuple(120, -20, 240, 4, 5));
    EXPECT_EQ(std::tuple(t.toneShareQ7, t.toneCeilingDb, t.loudToneCeilingDb, t.lowerNoiseKneeDb, t.upperNoiseKneeDb,
                         t.talkerLevelSmoothingQ10, t.boostSmoothingQ10),
              std::tuple(7, 8, 9, -64, 0, 200, 255));
    EXPECT_EQ(std::tuple(t.gainStepCentiDb, t.cutDistortingTones, t.cutLoudTones, t.pitchLeniency),
              std::tuple(10, true, false, 2));
    EXPECT_EQ(std::tuple(t.fullGainWhenTwoMicBypassed, t.noiseFromPauses, t.maxGainFollowsNoise, t.boostFollowsNoise,
                         t.whisperEase, t.levellerGain),
              std::tuple(true, false, true, false, 2, true));
    EXPECT_EQ(std::tuple(t.volumeCompensation, t.compensationCeiling, t.compensationBelowDb), std::tuple(true, 5, 5));
}

TEST(FixedAgc, RefusesFramesThatItCannotRun)
{
    Stages stages(kUp);
    int32_t* const data = stages.block.data();
    const auto apply = [&](int32_t* spectrum, int32_t* out, uint16_t mode) {
        return AudioAgcApply(stages.agc.get(), &stages.common(), spectrum, 0, out, mode, 1, nullptr, nullptr,
                             stages.frames.scratch());
    };
    // The refused rate must leave the state usable, since the calls below go on with it.
    EXPECT_EQ(AudioAgcInit(stages.agc.get(), 3, 0, 0), kAudioAgcBadRate);
    EXPECT_EQ(apply(nullptr, data, 1), kAudioAgcNoSpectrum);
    EXPECT_EQ(apply(data, nullptr, 1), kAudioAgcNoOutput);
    EXPECT_EQ(apply(data, data, 5), kAudioAgcBadMode);
    EXPECT_EQ(apply(data, data, 0), kAudioAgcOk);
    // This has to come last, because the broken guard makes later frames fail before anything else
    // can be tested.
    stages.agc.get()->tailGuards[2] = 0;
    EXPECT_EQ(apply(data, data, 1), kAudioAgcGuardBroken);
}

TEST(FixedAgc, GivesTheSignalBackWhenOffOrAtZeroDb)
{
    for (const Direction direction : {kUp, kDown}) {
        for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
            for (const bool on : {false, true}) {
                Stages stages(direction, rate_index);
                if (on) {
                    stages.use(steady_agc(0));
                }
                const Signal in = noise(stages.rate, 0.2, 1, -20);
                // The chain delays the uplink by two frames and the downlink by one; without the
                // same delay here the difference would be as loud as the signal.
                const Signal late = delayed(in, stages.frames.frame_len() * (direction == kUp ? 2 : 1));
                Signal error = stages.play(in);
                // The error is output minus delayed input. A gain of 1.004 leaves 0.004 of the
                // signal, 48 dB below its -20 dB, so about -68 dB, which the looser bound of -55
                // lets through.
                std::ranges::transform(error, late, error.begin(), std::minus());
                // The downlink's windows add up to 1 only roughly, and the AGC's 0 dB is 1.004.
                EXPECT_LT(level_db(error), direction == kUp && !on ? -80 : -55) << direction << rate_index << on;
            }
        }
    }
}

TEST(FixedAgc, BringsTalkersToOneLevelAndHoldsItsGainInPauses)
{
    for (const Direction direction : {kUp, kDown}) {
        std::vector<double> levels;
        for (const double level : {-40.0, -15.0}) {
            Stages stages(direction);
            stages.use(levelling());
            const Signal talker = speech(kRate, 6, 3, level);
            const double speech_gain = stages.gain_db(talker);
            // Input level plus gain is the output level. The talkers start 25 dB apart and must
            // end within 3 dB of each other, which takes a gain of about 16 dB for one and -9 dB
            // for the other.
            levels.push_back(level + speech_gain);
            // The noise at -65 dB lies below the speech threshold of -50 dB, so it must not pull
            // the gain up as a quiet talker would.
            EXPECT_LT(stages.gain_db(noise(kRate, 2, 1, -65)), speech_gain + 1.5) << direction << level;
        }
        EXPECT_NEAR(levels[0], levels[1], 3) << direction;
        EXPECT_NEAR(levels[0], -24, 4) << direction;
    }
}

TEST(FixedAgc, RaisesItsGainOnlyForTheNearTalker)
{
    // A two-microphone result that passes for near speech. The cases after it spoil one value
    // each, so a failure points at one condition.
    const auto mouth = [](AudioCommonState& c) {
        c.tmnrRan = 1;
        c.tmnrOut.gainSumQ15 = 20 * 32768;
        c.tmnrOut.levelRatioQ15 = 2 * 32768;
    };
    const struct {
        const char* what;
        std::function<void(AudioCommonState&)> tell;
        bool rises;
    } cases[] = {
        {"one microphone", [](AudioCommonState&) {}, true},
        {"echo", [](AudioCommonState& c) { c.aecDt = 1; }, false},
        {"no pitch", [](AudioCommonState& c) { c.upPitch.rawPeak = 7865; }, false},
        {"near the floor", [](AudioCommonState& c) { c.fmpWords.speechToFloorQ11 = 6 * 2048; }, false},
        {"from the mouth", mouth, true},
        {"from afar", [&](AudioCommonState& c) { mouth(c), c.tmnrOut.levelRatioQ15 = 32768; }, false},
        {"friction", [&](AudioCommonState& c) { mouth(c), c.tmnrOut.friction = 1; }, false},
    };
    // The loud noise first drives the gain down from its 20 dB start to below 5 dB, which leaves
    // room for the rise under test.
    const Signal loud = noise(kRate, 0.6, 1, -15);
    const Signal quiet = followed_by(silence(kRate, 0.3), speech(kRate, 2.5, 3, -40));
    for (const auto& [what, tell, rises] : cases) {
        Stages stages(kUp);
        stages.use(levelling());
        stages.play(followed_by(loud, silence(kRate, 0.1)));
        const double before = main_gain_db(stages);
        ASSERT_LT(before, 5);
        // Set only after the loud part, so that the condition holds for the quiet talker alone.
        // std::ref is needed because std::bind stores copies, and the case would otherwise change
        // a copy of the common state.
        stages.beforeEachFrame = std::bind(tell, std::ref(stages.common()));
        stages.play(quiet);
        // Where no rise is allowed the gain must be exactly what it was, so a fall fails the case
        // too.
        EXPECT_TRUE(rises ? main_gain_db(stages) > before + 1 : main_gain_db(stages) == before)
            << what << ": " << before << " to " << main_gain_db(stages);
    }
}

TEST(FixedAgc, GivesUpALowStartGainAfterOneAndAHalfSeconds)
{
    Stages stages(kUp);
    AudioAgcTuning tuning = levelling();
    tuning.maxGainQuarterDb = 12 * 4;
    // Starts the gain at 0 dB, below the 12 dB that start_gain_db_q10 gives for this tuning,
    // min(12, 20). That difference is what the restore makes up.
    AudioAgcInit(stages.agc.get(), kRateIndex16k, 0, kUp);
    stages.use(tuning);
    stages.play(silence(kRate, 1.49));
    EXPECT_EQ(main_gain_db(stages), 0);
    // 1.49 s and 0.03 s make 152 frames, just past the 150 of the wait, and the gain has taken 3
    // dB of the way.
    stages.play(silence(kRate, 0.03));
    EXPECT_EQ(main_gain_db(stages), 3);

    // New parameters that keep the gain start no restore of their own.
    stages.use(tuning, true);
    stages.play(silence(kRate, 0.2));
    EXPECT_EQ(main_gain_db(stages), 3);

    AudioAgcInit(stages.agc.get(), kRateIndex16k, 0, kUp);
    stages.use(tuning);
    // Half a second after the wait the gain stands at 11 dB: the return to 12 dB is gradual, not
    // one jump.
    stages.play(silence(kRate, 2));
    EXPECT_EQ(main_gain_db(stages), 11);
}

TEST(FixedAgc, FixedGainIsCappedAndPublished)
{
    Stages stages(kUp);
    AudioAgcTuning tuning = levelling();
    tuning.maxGainQuarterDb = 25 * 4;
    stages.use(tuning);
    stages.agcMode = kAudioAgcFixedGain;
    // The tuning allows 25 dB, but the fixed gain comes out at the 20 dB cap of start_gain_db_q10,
    // and eqWord carries the same gain in Q10.
    EXPECT_NEAR(stages.tone_gain_db(700, -10), 20, 0.1);
    EXPECT_EQ(stages.common().eqWord, 20 * 1024);
    EXPECT_EQ(stages.common().dnnWord, 4);

    // With this flag the tone comes out at 0 dB, so the 20 dB above no longer apply.
    tuning.levellerGain = true;
    stages.use(tuning);
    EXPECT_NEAR(stages.tone_gain_db(700, -10), 0, 0.1);
}

TEST(FixedAgc, BoostsAQuietTalkerEvenAfterALongLoudOne)
{
    // The pairs weigh a new frame by 20, 50 or 255 parts of 1024, so slow and fast averages must
    // all pass the same three talkers.
    for (const auto& [talker_weight, boost_weight] : {std::pair(20, 50), {20, 255}, {255, 50}}) {
        Stages stages(kUp);
        AudioAgcTuning tuning = boosting();
        tuning.talkerLevelSmoothingQ10 = static_cast<uint8_t>(talker_weight);
        tuning.boostSmoothingQ10 = static_cast<uint8_t>(boost_weight);
        stages.use(tuning);
        EXPECT_NEAR(stages.gain_db(speech(kRate, 6, 3, -20)), 0, 0.4);
        EXPECT_EQ(stages.common().agcGainWord, kTalkerNormal);
        // The quiet talker lies 23 dB below the aim of -25 dB, more than the boost's 12 dB limit.
        // The bound of 8 dB leaves time for the boost to build up after six loud seconds.
        EXPECT_GT(stages.gain_db(speech(kRate, 5, 3, -48)), 8);
        EXPECT_NE(stages.common().agcGainWord, kTalkerNormal);
        EXPECT_NEAR(stages.gain_db(speech(kRate, 3, 3, -20)), 0, 0.4);
        EXPECT_EQ(stages.common().agcGainWord, kTalkerNormal);
    }
}

TEST(FixedAgc, KeepsTheTalkersLevelForFiveSecondsAfterAShortTestTone)
{
    // Only the middle length counts as a test tone: 0.2 s is too short and 0.7 s too long, and
    // after both the noise gets its boost.
    for (const auto& [seconds, boosts] : {std::pair(0.2, true), {0.4, false}, {0.7, true}}) {
        Stages stages(kUp);
        AudioAgcTuning tuning = boosting();
        tuning.toneShareQ7 = 90;
        stages.use(tuning);
        // This mode makes the steady noise below count as speech; otherwise it could not stand in
        // for a quiet talker.
        stages.agcMode = kAudioAgcAlwaysSpeech;
        stages.play(tone(kRate, seconds, 1000, -22));
        // The tone at -22 dB lies above the aim of -25 dB, so a talker level kept from it asks for
        // no boost. The 3.5 s measured here end within the five seconds of the hold.
        EXPECT_NEAR(stages.gain_db(noise(kRate, 3.5, 1, -55)), boosts ? 12 : 0, 0.5) << seconds;
    }
}

TEST(FixedAgc, TellsAWhisperFromASoftVoice)
{
    for (const bool whisper : {true, false}) {
        Stages stages(kUp);
        stages.use(boosting());
        stages.agcMode = kAudioAgcAlwaysSpeech;
        // Both signals are quiet and within 2 dB of each other, so level cannot tell them apart;
        // the noise has no pitch, as a whisper has none.
        stages.play(whisper ? noise(kRate, 3, 1, -50) : speech(kRate, 3, 3, -48));
        EXPECT_EQ(stages.common().agcGainWord, whisper ? kTalkerWhispers : kTalkerSoft);
    }
}

TEST(FixedAgc, LimitsFollowTheNoiseOnlyBetweenKneesInOrder)
{
    Stages stages(kUp);
    AudioAgcTuning tuning = levelling();
    // With noise midway between the knees, the two pulls on a boost limit m come to rest when (4 -
    // m) + (m/2 - m) = 0, which gives m = 8/3 dB.
    tuning.maxBoostQuarterDb = 8 * 4;
    tuning.maxGainFollowsNoise = tuning.boostFollowsNoise = true;
    tuning.lowerNoiseKneeDb = -70;
    tuning.upperNoiseKneeDb = -50;
    stages.beforeEachFrame = [&] { stages.common().nrPower = fix::db_q15(-60); };
    stages.use(tuning);
    stages.play(silence(kRate, 12));
    // The noise of -60 dB lies halfway from -70 to -50, so half of the 20 dB is left. Twelve
    // seconds are needed because the noise and the limit are both smoothed slowly.
    EXPECT_NEAR(main_gain_db(stages), 10, 0.5);
    // Two rules pull in turn: one to half of 8 dB, one to half of what is left.
    EXPECT_NEAR(stages.agc.get()->maxBoostDbQ10 / 1024.0, 8.0 / 3, 0.3);

    // Equal knees give no slope. The limits must then ignore the noise, and limit_boost must not
    // divide by the knees' distance of zero.
    tuning.upperNoiseKneeDb = -70;
    stages.use(tuning);
    stages.play(silence(kRate, 3));
    EXPECT_EQ(main_gain_db(stages), 20);
}

TEST(FixedAgc, HoldsItsGainForATonesSakeAndCutsTheLoudOnes)
{
    const struct {
        double hz;
        bool cutAll;
        double peakDb;
    } cases[] = {{500, false, -30}, {1500, false, -20}, {1500, true, -25}};
    // All three tones enter with peaks of -30 dB and a gain of 10 dB. The 500 Hz tone is cut to
    // its ceiling of -30; 1500 Hz keeps the whole gain and reaches -20, although the target is
    // -28; with cutLoudTones it stops at -25.
    for (const auto& [hz, cut_all, peak_db] : cases) {
        Stages stages(kDown);
        AudioAgcTuning tuning = levelling();
        tuning.targetQuarterDb = -28 * 4;
        tuning.maxGainQuarterDb = 10 * 4;
        tuning.toneShareQ7 = 64;
        tuning.cutDistortingTones = true;
        tuning.toneCeilingDb = -30;
        tuning.cutLoudTones = cut_all;
        tuning.loudToneCeilingDb = -25;
        stages.use(tuning);
        // Adding the gain to the input peak of -30 dB gives the output peak.
        EXPECT_NEAR(stages.tone_gain_db(hz, sine_with_peak(-30), 0.6) - 30, peak_db, 0.5) << hz;
        // A bin is 31.25 Hz wide, 16000 / 512, so the tones lie exactly on bins 16 and 48.
        EXPECT_EQ(stages.common().dnWords.toneBin, hz / 31.25);
    }
}

TEST(FixedAgc, MakesUpForALowVolumeOnTheDownlink)
{
    AudioAgcTuning tuning = steady_agc(0);
    tuning.volumeCompensation = true;
    tuning.compensationCeiling = 1;
    tuning.compensationBelowDb = 3;
    // In Q8 the peaks are about -19.5, -23.4 and -78.1 dB: the lower the smoothed peak, the more
    // gain, but even the lowest gets just 3 dB. agcByte is 1 in each case, even where the gain
    // stays 0.
    for (const auto& [peak_q8, gain_db] : {std::pair(-5000, 0), std::pair(-6000, 1), std::pair(-20000, 3)}) {
        Stages stages(kDown);
        stages.use(tuning);
        stages.common().dnPeakSmooth = static_cast<int16_t>(peak_q8);
        EXPECT_NEAR(stages.tone_gain_db(1000, -20), gain_db, 0.15);
        EXPECT_EQ(stages.common().agcByte, 1);
    }
}

TEST(FixedAgc, AppliesTheHandsFreeGainsWhereTheirWordSays)
{
    const struct {
        int16_t place;
        double gainDb, heardDb;
    } cases[] = {{0, -12, -20}, {1, -12, -32}, {2, 0, -20}};
    // A gain of 8192 in Q15 is a quarter, or -12 dB. At place 0 the output is lowered but the AGC
    // still hears -20; at place 1 it hears the lowered -32; at place 2 the gains are not applied.
    for (const auto& [place, gain_db, heard_db] : cases) {
        Stages stages(kUp);
        stages.use(steady_agc(0));
        std::vector<int16_t> gains(kHfGainWords, 8192);
        gains[kHfnrWord] = place;
        stages.hfnrGains = gains.data();
        EXPECT_NEAR(stages.tone_gain_db(1000, sine_with_peak(-20)), gain_db, 0.15);
        EXPECT_NEAR(stages.agc.get()->levelDbQ10 / 1024.0, heard_db, 0.2);
    }
}

TEST(FixedAgc, SoftensALoneClickInASilentLine)
{
    const auto peak_of_click = [](double background_dbfs) {
        Stages stages(kDown);
        stages.use(steady_agc(0));
        Signal in = noise(kRate, 0.5, 1, background_dbfs);
        // The click falls into frame 40, so more than the 20 quiet frames that find_click asks for
        // have passed.
        in[40 * 160 + 150] = 10000;
        return std::ranges::max(stages.play(in));
    };
    // Noise at -80 dB stays under the click floor of -60 dB, so the click is lowered. Noise at -50
    // dB lies above it, and the same click must pass almost whole.
    EXPECT_LT(peak_of_click(-80), 500);
    EXPECT_GT(peak_of_click(-50), 9500);
}

// ---- The leveller ----

struct Leveller {
    explicit Leveller(int rate_index) : rate(8000 << rate_index)
    {
        state.rateIndex = rate_index;
        ZelvoAgcVolEbuInit(&state);
        ZelvoAgcVolInit(&state);
    }
    // Half frames of it join without a step.
    void hear_tone(int frames, double level_dbfs)
    {
        // One frame holds ten whole periods of the 1 kHz tone, so playing it again and again makes
        // a continuous tone at each of the rates.
        const Signal one = tone(rate, 0.01, 1000, level_dbfs);
        const std::vector<int32_t> frame(one.begin(), one.end());
        std::vector<int32_t> scratch(frame.size());
        for (int i = 0; i < frames; ++i) {
            // ASSERT_EQ returns from the enclosing function on failure, which is why this helper
            // returns void.
            ASSERT_EQ(ZelvoAgcVolApply(&state, frame.data(), scratch.data()), kAudioAgcVolOk);
        }
    }
    // The meter's value is in Q25, and 33554432 is 2^25. Its zero lies at -23 LUFS, so a tone at
    // -33 reads -10 on the meter's own scale.
    double momentary_lufs() const { return state.momentaryDbQ25 / 33554432.0 - 23; }
    double short_term_lufs() const { return state.shortTermDbQ25 / 33554432.0 - 23; }

    int rate;
    AudioAgcVolState state{};
};

TEST(FixedAgcLeveller, MeasuresLoudnessAfterItsWarmUpAndLeavesTheGain)
{
    for (const int rate_index : {0, 1, 2}) {
        Leveller leveller(rate_index);
        const int32_t first_gain_db_q10 = leveller.state.gainDbQ10;
        leveller.hear_tone(4, -20);
        // Until enough frames have come in, the meter holds -50 on its own scale, which reads as
        // -73 here. The momentary value is ready by frame 24, the short-term value only by frame
        // 34.
        EXPECT_EQ(leveller.momentary_lufs(), -73);
        leveller.hear_tone(20, -20);
        EXPECT_NEAR(leveller.momentary_lufs(), -20, 0.3);
        EXPECT_EQ(leveller.short_term_lufs(), -73);
        leveller.hear_tone(10, -20);
        EXPECT_NEAR(leveller.short_term_lufs(), -20, 0.3);
        // Sliding sums that forget too little or too much would show here.
        leveller.hear_tone(33, -40);
        EXPECT_NEAR(leveller.momentary_lufs(), -40, 0.3);
        EXPECT_NEAR(leveller.short_term_lufs(), -40, 0.3);
        EXPECT_NEAR(leveller.state.gainDbQ10, -1, 1);
        EXPECT_EQ(leveller.state.gainDbQ10, first_gain_db_q10);  // the AGC needs no meter for it
    }
}

TEST(FixedAgcLeveller, ItsRuleLiftsAQuietTalkerAndLetsGoInSilence)
{
    Leveller leveller(kRateIndex16k);
    leveller.state.ruleEnabled = 1;
    // The tone reads -10 on the meter's scale, so a distance of 20 dB puts the target at +10.
    leveller.hear_tone(300, -33);
    EXPECT_NEAR(leveller.state.gainDbQ10 / 1024.0, 10, 0.3);  // half of the 20 dB to its target
    leveller.hear_tone(300, -200);
    EXPECT_NEAR(leveller.state.gainDbQ10 / 1024.0, 0, 0.1);

    leveller.state.guard[1] = 0;
    // The null pointers are never reached, because a broken guard is reported before the frame is
    // read.
    EXPECT_EQ(ZelvoAgcVolApply(&leveller.state, nullptr, nullptr), kAudioAgcVolGuardBroken);
}

TEST(FixedAgcLeveller, ItsParametersSetTheTargetAndBothLimits)
{
    // The record's Q24 is read as Q25, which halves it, and the limits are halved once more. The tone lies at -10 dB
    // on the meter's scale, and the gain settles at half its distance from the target.
    const struct {
        int targetDb, maxGainDbQ10, maxAttenuationDb;
        double gainDb;
    } cases[] = {{-6, 100, 100, 15}, {-6, 12, 100, 3}, {-126, 100, 24, -6}};
    // In the first case -6 + 46 = 40 is read as 20, which is 30 dB above the tone at -10, so 15
    // dB. In the second the limit of 12 becomes 6, then 3. In the third the target is -40, which
    // asks for -15, but the limit of 24 becomes 12, then 6.
    for (const auto& c : cases) {
        Leveller leveller(kRateIndex16k);
        AudioAgcVolParams params = {{}, c.targetDb << 24, c.maxGainDbQ10 << 24, c.maxAttenuationDb << 24};
        ASSERT_EQ(ZelvoAgcVolSetParams(&leveller.state, &params), kAudioAgcVolOk);
        // SetParams writes the shifted target back into the caller's record, so each case needs a
        // record of its own.
        EXPECT_EQ(params.targetDbQ24, (c.targetDb + 46) << 24);
        leveller.state.ruleEnabled = 1;
        leveller.hear_tone(300, -33);
        EXPECT_NEAR(leveller.state.gainDbQ10 / 1024.0, c.gainDb, 0.3) << &c - cases;
    }
}

TEST(FixedAgcLeveller, FindsTheLargestMagnitude)
{
    const int32_t values[] = {5, -9, 7, 11, 0, INT32_MIN};
    // An empty range gives 0, and the sign is ignored, so -9 beats 5. The magnitude of INT32_MIN
    // does not fit into 32 signed bits and must saturate to INT32_MAX.
    for (const auto& [count, largest] : {std::pair(0, 0), {2, 9}, {4, 11}, {6, INT32_MAX}}) {
        EXPECT_EQ(ZelvoAgcLookupMaxValue(values, count), largest);
    }
}

}  // namespace

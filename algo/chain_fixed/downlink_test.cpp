/*
 * Checks the received-voice path, from incoming samples to one or two loudspeakers, by playing
 * synthetic signals through a TestChain. A test builds a parameter set, usually adjusts a few of
 * its fields, starts a chain with it, and compares levels, samples or return codes with the
 * expected ones. Playing carries the chain's state on, so filters, ramps and learnt levels depend
 * on what the same chain played before, and later measurements in a test build on earlier ones.
 * The groups go from the plain path to stereo, compensation tables, updates made while sound is
 * running, and scenes. Refused input has to return its own code and leave the sound as it was.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"

namespace {

using signals::Signal;

// By how much a tone at -20 dB comes out louder, once the fade-in and the filters have settled.
double gain_db(TestChain& chain, double hz)
{
    // The tone lasts 0.4 s and only the last quarter is measured, so at 16 kHz the first 4800 of
    // 6400 samples are left to settle. Adding 20 turns the measured level into a gain: a level of
    // -23 dB reads as -3.
    const Signal played = chain.receive(signals::tone(chain.rate(), 0.4, hz, -20));
    return signals::level_db(played, played.size() * 3 / 4) + 20;
}

// Plays the tone again through gain_db and then reads what that run left in chain.second_speaker.
// The chain therefore moves on by another 0.4 s, and the main speaker's result is thrown away.
double second_gain_db(TestChain& chain, double hz)
{
    gain_db(chain, hz);
    return signals::level_db(chain.second_speaker, chain.second_speaker.size() * 3 / 4) + 20;
}

// Stereo is switched in two places: this flag in the system configuration and stereoEnable in the
// common parameters. The tests use this together with stereo_params so that both are set.
AudioVoiceSysConfig stereo_config(uint16_t rate_index = kRateIndex16k)
{
    AudioVoiceSysConfig config = voice_config(kVoiceHandsFree, rate_index);
    config.stereo = 1;
    return config;
}

// Builds a set with flat equalisers on both speakers. The second speaker has its own word of
// enables, so the equaliser bit is set twice. The caller's change runs after stereoEnable is set
// and so has the last word on the common block.
template <typename Change>
AudioVoiceParams stereo_params(Change change)
{
    AudioVoiceParams params = ready_voice_params(0, kVoiceDnEq);
    params.second.enables = kVoiceDnEq;
    change_common(params, [&](AudioCommonParam& common) {
        common.stereoEnable = 1;
        change(common);
    });
    return params;
}

// Both kinds of compensation are applied by the equalisers.
AudioVoiceParams compensating(AudioVoiceParams params)
{
    // The equaliser's tuning is stored packed, so the two flags are changed on an unpacked copy
    // that is packed again. The result goes to both speakers, which overwrites any separate tuning
    // in params.second.eq: call this before giving the second speaker gains of its own.
    AudioEqFirTuning eq = unpack_eq_params(params.eqDn);
    eq.compensationFir = eq.compensationBiquads = 1;
    params.eqDn = params.second.eq = pack_eq_params(eq);
    return params;
}

// The earpiece's tables lower everything and lift 1 kHz, the loudspeaker's do the opposite.
AudioVoiceCompensation example_compensation()
{
    // FIR gains count in half decibels, so -8 is -4 dB and 4 is +2 dB. The receiver bell adds 6 dB
    // at 1 kHz, which makes +2 dB there and leaves -4 dB at 5 kHz.
    AudioVoiceCompensation tables{};
    std::ranges::fill(tables.firReceiver.gainHalfDb, -8);
    std::ranges::fill(tables.firSpeaker.gainHalfDb, 4);
    tables.iirReceiver.count = 1;
    tables.iirReceiver.bells[0] = {1000, 6, 4};
    tables.iirSpeaker.count = 2;
    // With useFine set the gains come from the fine entries, in tenths of a decibel, and the zeros
    // in the bells don't count. The speaker thus gets 2 - 7.5 = -5.5 dB at 1 kHz. The bell at 20
    // kHz lies above half of either rate used here and must have no effect, although it asks for
    // 10 dB.
    tables.iirSpeaker.useFine = 1;
    tables.iirSpeaker.bells[0] = {20000, 0, 0};
    tables.iirSpeaker.fine[0] = {100, 10};
    tables.iirSpeaker.bells[1] = {1000, 0, 0};
    tables.iirSpeaker.fine[1] = {-75, 40};
    return tables;
}

TEST(VoiceDownlink, PassesThroughWhileOnlyTheEqualisersGuestsAreOn)
{
    const Signal input = signals::noise(16000, 0.05, 1, -20);
    // The de-esser and the compressor chosen here do nothing without kVoiceDnEq. The comparison is
    // sample by sample with no shift, so the path may add neither delay nor rounding.
    TestChain chain(ready_voice_params(kVoiceUpEq, kVoiceDnDeesser | kVoiceDnDdrc));
    EXPECT_EQ(signals::to_int16(chain.receive(input)), signals::to_int16(input));
}

TEST(VoiceDownlink, GivesTheInputBackThroughTheNeutralPath)
{
    for (const uint16_t rate_index : {kRateIndex16k, kRateIndex32k}) {
        for (const uint32_t scratch : {kVoiceMinScratchBytes, kVoiceLargeScratchBytes}) {
            TestChain chain(ready_voice_params(0, kVoiceDnEq), voice_config(kVoiceHandset, rate_index), scratch);
            const Signal input = signals::speech(chain.rate(), 1, 1, -20);
            // The equaliser's path delays the sound by 12 ms, which is 192 samples at 16 kHz and
            // 384 at 32 kHz. The input is shifted by as much before it is subtracted, or the
            // difference would be mostly delay.
            const Signal late = signals::delayed(input, signals::samples_in(0.012, chain.rate()));
            Signal error = chain.receive(input);
            std::ranges::transform(error, late, error.begin(), std::minus());
            // The start is left out because the fade-in would count as error. The limit is -65 dB,
            // 45 dB below the speech, which leaves 2 dB of room above the ripple of the windows.
            EXPECT_LT(signals::level_db(error, chain.rate(), 0.24, 1), -20 - 45) << "the windows ripple at -47 dB";
        }
    }
}

TEST(VoiceDownlink, Plays8kHzAt16kHzOnBothPaths)
{
    // The int casts give the braced list a single element type, without which the loop could not
    // deduce it from a plain 0 next to the named constants.
    for (const uint16_t modules : {0, int{kVoiceDnEq}, int{kVoiceDnLimiter}}) {
        TestChain chain(ready_voice_params(0, modules), voice_config(kVoiceHeadset, kRateIndex8k));
        const Signal played = chain.receive(signals::tone(8000, 0.5, 400, -20));
        // Half a second at 8 kHz is 4000 samples in, and twice as many have to come out. At 16 kHz
        // a period of 400 Hz takes 40 samples, so two samples 20 apart are equal with opposite
        // signs. A tone played at the wrong speed would fail this.
        ASSERT_EQ(played.size(), 8000u);
        EXPECT_NEAR(signals::level_db(played, 6000), -20, 0.2);
        EXPECT_NEAR(played[7000], -played[7020], 60) << "half a period";
    }
}

TEST(VoiceDownlink, VolumeComesFromTheSetUntilTheCallerTakesOver)
{
    for (const uint16_t modules : {0, int{kVoiceDnEq}}) {
        AudioVoiceParams params = ready_voice_params(0, modules);
        change_common(params, [](AudioCommonParam& common) {
            common.dnOutGainIdx = -3;
            common.hpfDnSel = 2;
        });
        TestChain chain(params);
        EXPECT_NEAR(gain_db(chain, 1000), -3, 0.1);
        // The level is kept in 1024ths of a decibel.
        EXPECT_NEAR(chain.common().dnPeakLvl / 1024.0, -20, 0.2);
        // The delta counts from the -3 dB in the set, not from the last volume, and the sum is
        // held between -40 and 0. So 5 gives 2, held at 0; -50 gives -53, held at -40; and -9
        // gives -12. If the deltas added up, the last one would stay at -40.
        for (const auto& [delta, volume] : {std::pair{5, 0}, {-50, -40}, {-9, -12}}) {
            AudioVoiceDnGainControl(&chain.io, static_cast<int8_t>(delta));
            EXPECT_NEAR(gain_db(chain, 1000), volume, 0.25);
        }
    }
}

TEST(VoiceDownlink, ATurnOfTheVolumeIsSpreadOverAFrame)
{
    TestChain chain(ready_voice_params(0, kVoiceDnEq));
    // A constant input makes the output show the gain itself, whatever the delay of the path. The
    // 4800 samples bring the chain to rest before the volume is turned.
    const Signal steady(4800, 10000);
    chain.receive(steady);
    AudioVoiceDnGainControl(&chain.io, -20);
    ASSERT_EQ(chain.frame_down(steady), kVoiceOk);
    // A volume of -20 dB is a factor of 0.1, so the output goes from 10000 to 1000 within the 160
    // samples of a frame. The middle is at 5500, which shows a ramp that is straight in amplitude;
    // one straight in decibels would pass 3162 there.
    EXPECT_NEAR(chain.out[0], 10000, 200);
    EXPECT_NEAR(chain.out[80], 5500, 200);
    EXPECT_NEAR(chain.out[159], 1000, 100);
}

TEST(VoiceDownlink, LearnsTheLinesNoiseInItsPausesAndSaysWhenSomebodySpeaks)
{
    AudioVoiceParams params = ready_voice_params(0, kVoiceDnAgc);
    TestChain chain(params);
    const Signal noise = signals::noise(16000, 8, 1, -50);
    chain.receive(Signal(noise.begin(), noise.begin() + 8000));
    // Half a second of noise must not move the estimate while dnVad has not been set. It stays at
    // -90 dB, kept in 2048ths of a decibel, and no speech is reported.
    EXPECT_EQ(chain.common().cn.noisePow, -90 * 2048);
    uint8_t speaking = 1;
    ASSERT_EQ(AudioVoiceGetDownMsg(chain.state, &speaking), kVoiceOk);
    EXPECT_EQ(speaking, 0);

    chain.common().dnVad = 1;  // as the noise reducer says in a pause
    chain.receive(noise);
    EXPECT_NEAR(chain.common().cn.noisePow / 2048.0, -50, 1);

    const Signal talker = signals::speech(16000, 2, 1, -20);
    int frames_with_speech = 0;
    // Steps through two seconds of speech by frames of 160 samples, 200 in all, because the
    // message is asked for after each one. Speech has pauses, so only more than 60 frames have to
    // be reported as speaking.
    for (size_t at = 0; at < talker.size(); at += 160) {
        ASSERT_EQ(chain.frame_down(talker, at), kVoiceOk);
        AudioVoiceGetDownMsg(chain.state, &speaking);
        frames_with_speech += speaking;
    }
    EXPECT_GT(frames_with_speech, 60);
}

// ---- Two loudspeakers ----

TEST(VoiceSpeakers, ShareTheBandsBetweenThem)
{
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        TestChain chain(stereo_params([](AudioCommonParam& common) {
                            common.xoverTypeMain = kCrossoverLowPass;
                            common.xoverTypeSecond = kCrossoverHighPass;
                            common.xoverFreq = 700;
                            common.secondGainIdx = -4;
                        }),
                        stereo_config(rate_index));
        // Well below the crossover the low-pass speaker plays everything and the other next to
        // nothing. At 700 Hz each is down 6 dB, half the amplitude, and secondGainIdx takes
        // another 4 dB from the second speaker, which makes -10.
        EXPECT_NEAR(gain_db(chain, 150), 0, 0.5);
        EXPECT_LT(second_gain_db(chain, 150), -30);
        EXPECT_NEAR(gain_db(chain, 700), -6, 0.5);
        EXPECT_NEAR(second_gain_db(chain, 700), -6 - 4, 0.5);
        EXPECT_LT(gain_db(chain, 2100), -35);
    }
}

TEST(VoiceSpeakers, EitherCanBeDelayedOrMuted)
{
    const Signal input = signals::noise(16000, 0.4, 1, -20);
    // The first 4000 samples, a quarter of a second, are dropped because the comparison that
    // follows is exact and the start is not yet steady.
    const auto settled = [](const Signal& signal) { return Signal(signal.begin() + 4000, signal.end()); };
    for (const int8_t delay : {-32, 0, 5}) {
        TestChain chain(stereo_params([&](AudioCommonParam& common) { common.channelDelay = delay; }), stereo_config());
        const Signal main = chain.receive(input);
        // A positive delay holds back the second speaker and a negative one the main speaker, in
        // samples. The test delays the speaker that is ahead: for 5 it shifts the main signal by
        // 5, for -32 the second by 32, and then both must be identical.
        EXPECT_EQ(settled(signals::delayed(main, std::max<int>(delay, 0))),
                  settled(signals::delayed(chain.second_speaker, std::max(-delay, 0))));
    }
    for (const uint16_t modules : {0, int{kVoiceDnEq}}) {
        for (const uint8_t mute : {kVoiceMuteMain, kVoiceMuteSecond}) {
            AudioVoiceParams params = stereo_params([](AudioCommonParam&) {});
            // Only the main word of enables is replaced; the second speaker keeps its equaliser
            // bit. Muting has to work with the main equaliser off as well as on.
            params.enables.down = modules;
            params.second.mutes = mute;
            TestChain chain(params, stereo_config());
            // A reading of -180 is a level of -200 dB. Even a single 16-bit step in the measured
            // stretch would be far louder, so a muted speaker must give nothing but zeros.
            EXPECT_NEAR(gain_db(chain, 1000), mute == kVoiceMuteMain ? -180 : 0, 0.1);
            EXPECT_NEAR(second_gain_db(chain, 1000), mute == kVoiceMuteSecond ? -180 : 0, 0.1);
        }
    }
}

TEST(VoiceSpeakers, AreTurnedDownForMusicAndComeBackAlongARamp)
{
    TestChain chain(stereo_params([](AudioCommonParam& common) {
                        common.stereoAttenEnable = 1;
                        common.mainAtten = 3;
                        common.secondAtten = 5;
                    }),
                    stereo_config());
    // The attenuation follows a per-frame switch, with no new parameter set. Its steps are 2 dB: 3
    // gives -6 dB and 5 gives -10 dB.
    chain.dynamic.music = 1;
    EXPECT_NEAR(gain_db(chain, 1000), -6, 0.1);
    EXPECT_NEAR(second_gain_db(chain, 1000), -10, 0.1);
    const Signal steady(800, 10000);
    chain.receive(steady);
    chain.dynamic.music = 0;
    ASSERT_EQ(chain.frame_down(steady), kVoiceOk);
    // At -6 dB the constant 10000 comes out at about 5012. When music ends the gain climbs in a
    // straight line over 80 samples, half a frame, so sample 39 is halfway at about 7506 and
    // sample 80 is back at 10000.
    EXPECT_NEAR(chain.out[0], 5060, 150);
    EXPECT_NEAR(chain.out[39], 7500, 150);
    EXPECT_NEAR(chain.out[80], 10000, 150);
}

// ---- Compensation ----

TEST(VoiceCompensation, EachSpeakerGetsItsOwnTables)
{
    const AudioVoiceCompensation tables = example_compensation();
    for (const uint16_t rate_index : {kRateIndex16k, kRateIndex32k}) {
        // A handset plays through the receiver tables alone, so the speaker tables must not show
        // here. Both rates give the same gains at the same frequencies.
        TestChain earpiece(compensating(ready_voice_params(0, kVoiceDnEq)), voice_config(kVoiceHandset, rate_index));
        ASSERT_EQ(set_voice_compensation(*earpiece.state, tables, &earpiece.scratch), kVoiceOk);
        EXPECT_NEAR(gain_db(earpiece, 1000), -4 + 6, 0.2);
        EXPECT_NEAR(gain_db(earpiece, 5000), -4, 0.2);
        // Clearing compensationOn takes the correction out at once for the frames that follow,
        // while the tables stay stored.
        earpiece.dynamic.compensationOn = 0;
        EXPECT_NEAR(gain_db(earpiece, 1000), 0, 0.2);
    }
    TestChain stereo(compensating(stereo_params([](AudioCommonParam&) {})), stereo_config());
    ASSERT_EQ(set_voice_compensation(*stereo.state, tables, &stereo.scratch), kVoiceOk);
    // In stereo the main speaker takes the speaker tables and the second speaker takes the
    // receiver tables, which is why the last line expects the earpiece's -4 + 6.
    EXPECT_NEAR(gain_db(stereo, 1000), 2 - 7.5, 0.2);
    EXPECT_NEAR(gain_db(stereo, 5000), 2, 0.2);
    EXPECT_NEAR(second_gain_db(stereo, 1000), -4 + 6, 0.2);
}

TEST(VoiceCompensation, RefusesTablesOutOfRange)
{
    using Tables = AudioVoiceCompensation;
    // FIR gains may run from -100 to 60 half decibels, and a count from 0 to 12. A count of 2 is
    // refused for the receiver because its second bell is still all zeros, though the speaker's
    // filled pair is accepted. Speaker tables are checked even though this chain plays through the
    // receiver's. The accepted cases stand last on purpose: all cases share one chain, and a
    // refused one expects 0 dB, which holds only until a table has been accepted.
    const struct {
        void (*change)(Tables&);
        uint32_t code;
    } cases[] = {
        {[](Tables& t) { t.firSpeaker.gainHalfDb[511] = 61; }, kVoiceBadCompensation},
        {[](Tables& t) { t.firReceiver.gainHalfDb[0] = -101; }, kVoiceBadCompensation},
        {[](Tables& t) { t.iirReceiver.count = 13; }, kVoiceBadCompensation},
        {[](Tables& t) { t.iirSpeaker.count = -1; }, kVoiceBadCompensation},
        {[](Tables& t) { t.iirReceiver.count = 2; }, kVoiceBadCompensation},
        {[](Tables& t) { t.iirSpeaker.bells[1].gainDb = -41; }, kVoiceBadCompensation},
        {[](Tables& t) {
             // A fine gain beyond the range is not refused, unlike the whole-decibel -41 in the
             // case before.
             t.iirSpeaker.bells[1].centreHz = 7950, t.iirSpeaker.fine[1] = {-401, 40};
         },
         kVoiceOk},
        {[](Tables& t) { t.firReceiver.gainHalfDb[0] = -100, t.firReceiver.gainHalfDb[9] = 60; }, kVoiceOk},
    };
    TestChain chain(compensating(ready_voice_params(0, kVoiceDnEq)));
    for (const auto& c : cases) {
        Tables tables = example_compensation();
        c.change(tables);
        EXPECT_EQ(set_voice_compensation(*chain.state, tables, &chain.scratch), c.code);
        EXPECT_NEAR(gain_db(chain, 1000), c.code == kVoiceOk ? 2 : 0, 0.2) << "a refused table changes nothing";
    }
    EXPECT_EQ(AudioVoiceSetCompensateEqParams(&chain.io, nullptr, nullptr, nullptr, nullptr), kVoiceNullTable);
    // The empty tables would do no harm; the missing scratch memory alone has to be reported.
    EXPECT_EQ(set_voice_compensation(*chain.state, {}, nullptr), kVoiceNullScratch);
}

TEST(VoiceCompensation, TakesTheNearestGainForAFineOneBeyond40dB)
{
    TestChain chain(compensating(ready_voice_params(0, kVoiceDnEq)));
    AudioVoiceCompensation tables{};
    tables.iirReceiver.count = 1;
    tables.iirReceiver.useFine = 1;
    tables.iirReceiver.bells[0] = {1000, 0, 0};
    // The FIR gains are all zero, so the measured gain is the bell's alone. -390 is within the
    // range and is taken as it is, while -401 and -900 both end at -40 dB.
    for (const auto& [gain_tenth_db, expected_db] : {std::pair<int16_t, double>{-390, -39}, {-401, -40}, {-900, -40}}) {
        tables.iirReceiver.fine[0] = {gain_tenth_db, 40};
        ASSERT_EQ(set_voice_compensation(*chain.state, tables, &chain.scratch), kVoiceOk);
        EXPECT_NEAR(gain_db(chain, 1000), expected_db, 0.2);
    }
}

TEST(VoiceCompensation, PassesOverABellThatWouldRingAndUsesTheOthers)
{
    using Bell = AudioVoiceBiquadTable::Bell;
    // At 16 kHz these are centres too close to zero or to 8 kHz, one of them with no gain at all,
    // and a bell whose third number is zero. The tables as a whole are still accepted; only the
    // bell is left out.
    for (const Bell& unusable : {Bell{19, 6, 1}, {7700, 6, 1}, {7950, -6, 4}, {19, 0, 1}, {1000, 6, 0}, {0, 6, 1}}) {
        TestChain chain(compensating(ready_voice_params(0, kVoiceDnEq)));
        AudioVoiceCompensation tables{};
        tables.iirReceiver.count = 1;
        // A good bell plays first, so its filter section is still ringing when the unusable one
        // takes its place.
        tables.iirReceiver.bells[0] = {1000, 6, 4};
        ASSERT_EQ(set_voice_compensation(*chain.state, tables, &chain.scratch), kVoiceOk);
        EXPECT_NEAR(gain_db(chain, 1000), 6, 0.2);
        tables.iirReceiver.bells[0] = unusable;  // takes over what rings in the section
        tables.iirReceiver.bells[1] = {3000, 6, 4};
        tables.iirReceiver.count = 2;
        ASSERT_EQ(set_voice_compensation(*chain.state, tables, &chain.scratch), kVoiceOk);
        // One second of silence is played and its second half measured. What was left ringing must
        // have died away and must not be sustained by the section that is passed over.
        EXPECT_LT(signals::level_db(chain.receive(signals::silence(16000, 1)), 8000), -90) << unusable.centreHz;
        // The first bell's 6 dB must be gone. The tolerance is wider than elsewhere because the
        // skirt of the 3 kHz bell reaches down to 1 kHz.
        EXPECT_NEAR(gain_db(chain, 1000), 0, 0.4);
        EXPECT_NEAR(gain_db(chain, 3000), 6, 0.2);
    }
}

TEST(VoiceCompensation, WaitsWithAParkedReset)
{
    const AudioVoiceParams params = compensating(ready_voice_params(0, kVoiceDnEq));
    TestChain chain(params);
    gain_db(chain, 5000);
    // The buffer starts as 0xFF so that any bytes write_voice_params leaves alone are not
    // conveniently zero.
    std::vector<uint8_t> longest_set(kVoiceMaxParamBytes, 0xFF);
    write_voice_params(params, longest_set.data(), kVoiceMaxParamBytes);
    // The order matters: the reset comes first, then the tables, then the new set. The tables are
    // accepted but not yet installed, so recvBqCount is still 0 although they hold one receiver
    // bell.
    ASSERT_EQ(AudioVoiceReset(&chain.config, chain.state), kVoiceOk);
    ASSERT_EQ(set_voice_compensation(*chain.state, example_compensation(), &chain.scratch), kVoiceOk);
    ASSERT_EQ(AudioVoiceSetParams(chain.state, longest_set.data(), &chain.scratch, kVoiceMaxParamBytes), kVoiceOk);
    EXPECT_EQ(chain.common().recvBqCount, 0);
    // This run lets the parked reset go through, and its result is ignored. Only the next one
    // measures the tables, -4 dB at 5 kHz.
    gain_db(chain, 5000);
    EXPECT_NEAR(gain_db(chain, 5000), -4, 0.2);
}

// ---- Soft updates ----

uint32_t soft_set(TestChain& chain, AudioVoiceParams& params, int32_t skip = 0)
{
    // The set is passed by a pointer that is not const because a successful update writes the
    // running limiter filterSel back into it. A non-zero skip leaves the modules alone but still
    // takes over dmdWord.
    return AudioVoiceSoftSetParams(&chain.io, &params, &chain.scratch, sizeof(params), skip);
}

TEST(VoiceSoftUpdate, ChangesBothSpeakersWithoutAFade)
{
    AudioVoiceParams params = stereo_params([](AudioCommonParam&) {});
    params.enables.down |= kVoiceDnLimiter;
    params.limiterDn.filterSel = 1;
    TestChain chain(params, stereo_config());
    gain_db(chain, 1000);

    std::ranges::fill(params.eqDn.gainsDb, -6);
    std::ranges::fill(params.second.eq.gainsDb, 3);
    params.limiterDn.filterSel = 6;
    params.enables = {kVoiceUpAgc, kVoiceDnAnr | kVoiceDnDrc | kVoiceDnEq | kVoiceDnLimiter | kVoiceDnDeesser};
    params.dmdWord = 7;
    ASSERT_EQ(soft_set(chain, params, 1), kVoiceOk);
    EXPECT_EQ(chain.state->dmdWord, 7);
    EXPECT_NEAR(gain_db(chain, 1000), 0, 0.2);

    ASSERT_EQ(soft_set(chain, params), kVoiceOk);
    // Only 0.1 s is played and measured from sample 480, 30 ms in. A fade would still weigh on the
    // level there. The tone at -20 dB must already be at -26 on the main speaker and -17 on the
    // second.
    const Signal played = chain.receive(signals::tone(16000, 0.1, 1000, -20));
    EXPECT_NEAR(signals::level_db(played, 480), -26, 0.3);
    EXPECT_NEAR(signals::level_db(chain.second_speaker, 480), -17, 0.3);
    // The set asked for filter 6, but the limiter keeps the one it runs with and reports it back.
    EXPECT_EQ(params.limiterDn.filterSel, 1);
    const AudioVoiceModuleEnChar& en = chain.state->en;
    // A soft update can start the compressor and the de-esser, but the request for the noise
    // reducer and for the uplink's gain control has no effect.
    EXPECT_TRUE(en.drcDn && en.speaker.deesser && !en.anrDn && !en.agcUp);

    std::ranges::fill(params.eqDn.gainsDb, 0);
    std::ranges::fill(params.second.eq.gainsDb, -3);
    ASSERT_EQ(AudioVoiceSoftDivSet(&params, chain.state, &chain.scratch, &chain.common(), sizeof(params)), kVoiceOk);
    EXPECT_NEAR(gain_db(chain, 1000), -6, 0.3) << "it is for the second speaker alone";
    EXPECT_NEAR(second_gain_db(chain, 1000), -3, 0.3);
}

TEST(VoiceSoftUpdate, KeepsTheAgcsGainAndLeavesARefusedModuleOff)
{
    AudioVoiceParams params = ready_voice_params(0, kVoiceDnEq);
    TestChain chain(params);
    params.enables.down |= kVoiceDnAgc;
    for (const uint8_t max_gain_db : {6, 12}) {
        change_agc(params.agcDn, [&](AudioAgcTuning& agc) { agc.maxGainQuarterDb = 4 * max_gain_db; });
        ASSERT_EQ(soft_set(chain, params), kVoiceOk);
        // The gain is in 1024ths of a decibel. The first update starts the control at its maximum
        // of 6 dB; the second raises the maximum to 12 but must not move the running gain, and no
        // sound is played between them that could.
        EXPECT_EQ(agc_main_gain_db_q10(chain.state->dn.agc), 6 * 1024);
    }
    params.enables.down = kVoiceDnEq | kVoiceDnDrc;
    // An all-zero compressor tuning is refused. The set would also have switched the gain control
    // off, so the 6 dB measured below show that no part of it was applied.
    params.drcDn = {};
    EXPECT_EQ(soft_set(chain, params), voice_code(kVoiceDrcDnBase, kAudioDrcKneesOutOfOrder));
    EXPECT_FALSE(chain.state->en.drcDn);
    EXPECT_NEAR(gain_db(chain, 1000), 6, 0.1);
}

TEST(VoiceSoftUpdate, ARefusedSetLeavesAllOfTheSoundAsItWas)
{
    using Params = AudioVoiceParams;
    // The first case spoils nothing and is the control: it proves that the update can be heard, so
    // that identical sound in the others means something. The rest break one block each, among
    // them the second speaker's, which reports the same limiter code as the main one. A range up
    // to 4001 Hz is too high because half of 8 kHz is 4000.
    const struct {
        void (*spoil)(Params&);
        uint32_t code;
    } cases[] = {
        {[](Params&) {}, kVoiceOk},
        {[](Params& p) { p.agcDn = {}; }, voice_code(kVoiceAgcDnBase, kAudioAgcSpeechThresholdTooHigh)},
        {[](Params& p) { p.drcDn = {}; }, voice_code(kVoiceDrcDnBase, kAudioDrcKneesOutOfOrder)},
        {[](Params& p) { p.eqDn.rangeHighHz = 4001; }, voice_code(kVoiceEqDnBase, kAudioEqBadRange)},
        {[](Params& p) { p.eqDn.dynamic.tapShift = 3; }, voice_code(kVoiceEqDnBase, kAudioEqTapShiftTooLarge)},
        {[](Params& p) { p.eqDn.level.modeBits = 1; }, voice_code(kVoiceEqDnBase, kAudioEqRegionEmpty)},
        {[](Params& p) { p.deesser.strengthDb = 31; }, voice_code(kVoiceDeesserBase, kAudioDeesserTooStrong)},
        {[](Params& p) { p.ave.packed[9] = 16; }, voice_code(kVoiceAveBase, kAudioAveBadDeviationLimit)},
        {[](Params& p) { p.bwe.cutoffBins = 97; }, voice_code(kVoiceBweBase, kAudioBweBadParams)},
        {[](Params& p) { p.limiterDn.thresholdDb = 1; },
         voice_code(kVoiceLimiterDnBase, kAudioLimiterThresholdAboveZero)},
        {[](Params& p) { p.limiterDn.modeBits = kAudioLimiterForbiddenBit; },
         voice_code(kVoiceLimiterDnBase, kAudioLimiterBadClassMask)},
        {[](Params& p) { p.second.ddrc.noiseCeilingDb = 1; },
         voice_code(kVoiceDdrcBase, kAudioDdrcNoiseCeilingOutOfRange)},
        {[](Params& p) { p.second.limiter.thresholdDb = 1; },
         voice_code(kVoiceLimiterDnBase, kAudioLimiterThresholdAboveZero)},
    };
    // Everything is on, and the update would change all of it.
    constexpr uint16_t kAll = kVoiceDnAgc | kVoiceDnDrc | kVoiceDnEq | kVoiceDnDeesser | kVoiceDnAve | kVoiceDnBwe |
                              kVoiceDnLimiter | kVoiceDnDdrc;
    Params params = stereo_params([](AudioCommonParam&) {});
    params.enables.down = params.second.enables = kAll;
    change_agc(params.agcDn, [](AudioAgcTuning& agc) { agc.maxGainQuarterDb = 4 * 6; });
    Params update = params;
    change_agc(update.agcDn, [](AudioAgcTuning& agc) { agc.maxGainQuarterDb = 0; });
    update.drcDn.makeupQuarterDb = -24;
    update.bwe.alwaysExtend = 1;
    update.bwe.cutoffBins = 96;
    update.limiterDn.thresholdDb = update.second.limiter.thresholdDb = -30;
    update.limiterDn.filterSel = update.second.limiter.filterSel = 1;  // the running choice is written back
    std::ranges::fill(update.eqDn.gainsDb, 19);
    update.second.eq = update.eqDn;

    const Signal talker = signals::speech(8000, 0.5, 1, -20);
    // Joins both speakers' output into one signal, so that one comparison covers both.
    const auto play_on = [&](TestChain& chain) {
        return signals::followed_by(chain.receive(talker), chain.second_speaker);
    };
    TestChain undisturbed(params, stereo_config(kRateIndex8k));
    play_on(undisturbed);
    // The reference is the second playing, because the chains in the loop also play the talker
    // once before they are updated.
    const Signal as_it_was = play_on(undisturbed);
    for (const auto& c : cases) {
        // A new chain for every case, so that all start from the same history and nothing of an
        // earlier update remains.
        TestChain chain(params, stereo_config(kRateIndex8k));
        play_on(chain);
        Params spoilt = update;
        c.spoil(spoilt);
        // The copy shows whether the caller's set was written to: only the accepted update may
        // change it, through filterSel.
        const Params given = spoilt;
        EXPECT_EQ(soft_set(chain, spoilt), c.code);
        EXPECT_EQ(std::memcmp(&spoilt, &given, sizeof(given)) == 0, c.code != kVoiceOk) << c.code;
        EXPECT_EQ(play_on(chain) == as_it_was, c.code != kVoiceOk) << c.code;
    }
}

TEST(VoiceSoftUpdate, TheAdaptiveVolumesBoostEndsWithIt)
{
    for (const bool soft : {true, false}) {
        AudioVoiceParams params = ready_voice_params(0, kVoiceDnEq | kVoiceDnAve);
        TestChain chain(params);
        gain_db(chain, 1000);
        // Writes a 6 dB boost in four bands straight into the running state, as the adaptive
        // volume would leave it, rather than playing noise until it builds up. The gains are in
        // 32768ths of a decibel.
        AudioCommonSubbandRmsState& boost = chain.common().subbandRms[0];
        boost.bandCount = 4;
        std::ranges::copy(std::array<int16_t, 4>{16, 32, 64, 128}, boost.bandEdges);
        std::ranges::fill(boost.bandGainDbQ15, 6 * 32768);
        boost.active = 1;

        params.enables.down = kVoiceDnEq;
        // Both ways of switching the module off must clear the boost. If active stayed set, the
        // equaliser would go on applying it and 1 kHz would read 6 dB.
        ASSERT_EQ(soft ? soft_set(chain, params) : chain.set(params), kVoiceOk);
        EXPECT_NEAR(gain_db(chain, 1000), 0, 0.2) << soft;
    }
}

TEST(VoiceSoftUpdate, WantsTheRunningConfiguration)
{
    using Config = AudioVoiceSysConfig;
    const struct {
        void (*change)(Config&);
        uint32_t code;
    } cases[] = {
        {[](Config&) {}, kVoiceOk},
        {[](Config& c) { c.deviceMode = 4; }, kVoiceBadDeviceMode},
        {[](Config& c) { c.inRateIndex = kRateIndex32k; }, kVoiceBadRate},
        {[](Config& c) { c.bitWidth = 24; }, kVoiceBadBitWidth},
        {[](Config& c) { c.reserved[0] = 1; }, kVoiceOtherReservedWord},
        {[](Config& c) { c.reserved[1] = 1; }, kVoiceOtherReservedWord + 1},
    };
    AudioVoiceParams params = ready_voice_params();
    TestChain chain(voice_config(8));
    // Before the first full set there is nothing to update, so a valid set is turned away.
    EXPECT_EQ(soft_set(chain, params), kVoiceNotRunning);
    ASSERT_EQ(chain.set(params), kVoiceOk);
    for (const auto& c : cases) {
        // The configuration is restored before every change, so that only one field differs from
        // the running one and the code names that field.
        chain.config = voice_config(8);
        c.change(chain.config);
        EXPECT_EQ(soft_set(chain, params), c.code);
    }
}

// As AudioVoiceBakupParams takes them.
std::array<const void*, 12> backup_blocks(const AudioVoiceParams (&volumes)[3], const AudioVoiceCompensation& scene_1,
                                          const AudioVoiceCompensation& others)
{
    // The order is fixed: three volumes, an empty place, then four tables for scene 1 and four for
    // the others. Only pointers are stored, so the arguments have to outlive the use of the array.
    return {&volumes[0],          &volumes[1],         &volumes[2],          nullptr,
            &scene_1.firReceiver, &scene_1.firSpeaker, &scene_1.iirReceiver, &scene_1.iirSpeaker,
            &others.firReceiver,  &others.firSpeaker,  &others.iirReceiver,  &others.iirSpeaker};
}

TEST(VoiceSoundField, EachSceneHasItsVolumeAndCompensation)
{
    for (const uint8_t mode : {0, 1}) {
        AudioVoiceParams params = compensating(ready_voice_params(0, kVoiceDnEq | kVoiceDnDrc));
        change_common(params, [&](AudioCommonParam& common) {
            common.soundFieldEnable = 1;
            common.soundFieldMode = mode;
        });
        TestChain chain(params);
        chain.dynamic.soundField = 0;
        ASSERT_EQ(chain.frame_down({}), kVoiceOk);
        // A scene is selected before any backup exists. The frame must still succeed and leave the
        // set's own modules on.
        EXPECT_TRUE(chain.state->en.drcDn) << "nothing is stored yet";

        AudioVoiceParams volumes[3] = {params, params, params};
        for (int i = 0; i < 3; ++i) {
            // Gives the three volumes gains of -1, -2 and -3 dB, so that the measured gain tells
            // which one is in use.
            std::ranges::fill(volumes[i].eqDn.gainsDb, -1 - i);
        }
        const AudioVoiceCompensation flat{}, shaped = example_compensation();
        auto blocks = backup_blocks(volumes, flat, shaped);
        ASSERT_EQ(AudioVoiceBakupParams(chain.state, blocks.data(), 512), kVoiceOk);
        // At 5 kHz the shaped tables take 4 dB and the flat ones nothing. Scene 0 uses the second
        // volume, -2 - 4 = -6, and scene 1 the first with flat tables, -1. Scene 3 sounds like
        // scene 1, which came before it. Scene 2 shares the second volume in mode 0, -6, and has
        // the third in mode 1, -7.
        for (const auto& [scene, gain] : {std::pair{0, -2 - 4}, {1, -1}, {3, -1}, {2, -2 - mode - 4}}) {
            chain.dynamic.soundField = static_cast<uint8_t>(scene);
            EXPECT_NEAR(gain_db(chain, 5000), gain, 0.3) << scene;
        }

        EXPECT_EQ(AudioVoiceBakupParams(chain.state, blocks.data(), 511), kVoiceBadBackupLength);
        blocks[11] = nullptr;
        // Table codes count from the first table, so block 11 is number 7. With block 2 missing as
        // well, the volume is reported, since volumes are checked before tables.
        EXPECT_EQ(AudioVoiceBakupParams(chain.state, blocks.data(), 512), kVoiceNullBackupCompensation + 7);
        blocks[2] = nullptr;
        EXPECT_EQ(AudioVoiceBakupParams(chain.state, blocks.data(), 512), kVoiceNullBackupVolume + 2);
    }
}

TEST(VoiceSoundField, ARefusedSceneKeepsTheSoundOfTheLast)
{
    AudioVoiceParams params = compensating(ready_voice_params(0, kVoiceDnEq));
    change_common(params, [](AudioCommonParam& common) { common.soundFieldEnable = 1; });
    AudioVoiceParams volumes[3] = {params, params, params};
    std::ranges::fill(volumes[1].eqDn.gainsDb, 19);
    AudioVoiceCompensation shaped = example_compensation();
    for (const bool bad_volume : {true, false}) {
        // One round spoils the volume, with a range above the 8000 Hz that 16 kHz allows, and the
        // other the tables, with 13 bells. Scene 0 uses volumes[1] and the second group of tables,
        // so it meets either fault.
        volumes[1].eqDn.rangeHighHz = bad_volume ? 8001 : 0;
        shaped.iirSpeaker.count = bad_volume ? 2 : 13;
        TestChain chain(params);
        const auto blocks = backup_blocks(volumes, shaped, shaped);
        // The backup is accepted with the bad contents in it. They are checked when a frame takes
        // up the scene, and that frame returns the code.
        ASSERT_EQ(AudioVoiceBakupParams(chain.state, blocks.data(), 512), kVoiceOk);
        chain.dynamic.soundField = 0;
        EXPECT_EQ(chain.frame_down({}),
                  bad_volume ? voice_code(kVoiceEqDnBase, kAudioEqBadRange) : uint32_t{kVoiceBadCompensation});
        // Had any of the scene been used, the equaliser's 19 dB or the tables' +2 dB at 1 kHz
        // would show.
        EXPECT_NEAR(gain_db(chain, 1000), 0, 0.2);
    }
}

TEST(VoiceDownlink, TellsTheAgcHowLoudTheVoiceLeavesWhenItAsks)
{
    for (const bool asks : {false, true}) {
        AudioVoiceParams params = ready_voice_params(0, kVoiceDnAgc);
        AudioAgcTuning agc = unpack_agc_params(params.agcDn);
        agc.volumeCompensation = asks;
        agc.compensationCeiling = 7;
        params.agcDn = pack_agc_params(agc);
        TestChain chain(params);
        const Signal played = chain.receive(signals::tone(16000, 2, 200, -36));
        const double level_db = signals::level_db(played, played.size() - 1600);
        // The peak is at -33 dB. 1 dB is added for each 4 dB that it leaves below -15 dB.
        EXPECT_NEAR(level_db, asks ? -33 : -36, 0.3);
        // The smoothed peak is in 256ths of a decibel, and a sine's peak lies 3 dB above its
        // level. Without the request the value stays at -10, far from the tone's peak, so it is
        // not being followed.
        EXPECT_NEAR(chain.common().dnPeakSmooth / 256.0, asks ? level_db + 3 : -10, 0.4);
    }
}

TEST(VoiceSoftUpdate, StartsTheBandwidthExtensionAndRetunesTheSecondSpeakersCompressor)
{
    AudioVoiceParams params = stereo_params([](AudioCommonParam&) {});
    params.second.enables |= kVoiceDnDdrc;
    TestChain chain(params, stereo_config(kRateIndex8k));
    gain_db(chain, 1000);

    params.enables.down |= kVoiceDnBwe;
    params.bwe.cutoffBins = 64;
    params.second.ddrc.gateDepthDb = 10;
    ASSERT_EQ(soft_set(chain, params), kVoiceOk);
    EXPECT_NEAR(gain_db(chain, 1000), 0, 0.5);
    // Starts out as zeros, so the 64 and the 10 can only come from the running state.
    AudioVoiceParams back{};
    ASSERT_EQ(AudioVoiceGetParams(chain.state, &back, sizeof(back)), kVoiceOk);
    EXPECT_EQ(back.bwe.cutoffBins, 64);
    EXPECT_EQ(back.second.ddrc.gateDepthDb, 10);
}

}  // namespace

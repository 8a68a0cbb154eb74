/*
 * Drives the equaliser through a chain of stages and checks it mostly by ear: tones, noise or
 * silence go in, and the level that comes out is compared in dB. A tuning is packed into parameter
 * bytes and set, then signals are played frame by frame, while a hook before each frame writes
 * what other parts of the chain would report. Where exact results are wanted, constant blocks go
 * straight into the frame function, or fields of the state are read. The stages keep their
 * histories between calls, so the order of steps within a test matters.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/eq/deesser_state.h"
#include "algo/chain_fixed/eq/eq_state.h"
#include "algo/chain_fixed/level/test_stages.h"

namespace {

using namespace level_test;
using namespace signals;

// Has to agree with the rate that Stages takes when no rate index is given.
constexpr int kRate = 16000;
constexpr int16_t kRateIndexes[] = {kRateIndex8k, kRateIndex16k, kRateIndex32k};

// Hands the code back, so that a test can expect a refusal.
int32_t set_params(Stages& stages, const AudioEqFirParams& params)
{
    return AudioEqFirSetParams(stages.eq.get(), &params, stages.direction, stages.frames.scratch());
}

// The frame that a block of equal samples gives.
std::vector<int32_t> frame_of_block(Stages& stages, int32_t sample)
{
    // Three frames are what the uplink reads; the downlink reads the first two. The same buffer
    // serves as output, where only the first frame is written, and the resize drops the rest.
    std::vector<int32_t> block(3 * stages.frames.frame_len(), sample);
    require_ok(AudioEqFirApply(stages.eq.get(), &stages.common(), nullptr, nullptr, block.data(), block.data(),
                               stages.eqOn, 0, -1, stages.direction, nullptr, stages.frames.scratch()));
    block.resize(stages.frames.frame_len());
    return block;
}

// ---- Parameters ----

TEST(FixedEq, RefusesParametersBeforeItStoresAny)
{
    using T = AudioEqFirTuning;
    // Each case alters an otherwise zero tuning. The first one sits on the limits and must pass;
    // those after it go past a limit, at 16 kHz often by a single unit: 2 * 8001 is more than
    // 16000, 2 * 8000 is not.
    const struct {
        void (*change)(T&);
        int32_t code;
    } cases[] = {
        {[](T& t) { t.gainsDb[0] = -50, t.gainsDb[27] = 20, t.rangeHighHz = 8000; }, kAudioEqOk},
        {[](T& t) { t.gainsDb[27] = 21; }, kAudioEqGainOutOfRange},
        {[](T& t) { t.gainsDb[0] = -51; }, kAudioEqGainOutOfRange},
        {[](T& t) { t.rangeGainDb = 21; }, kAudioEqGainOutOfRange},
        {[](T& t) { t.rangeHighHz = 8001; }, kAudioEqBadRange},
        {[](T& t) { t.rangeLowHz = 1; }, kAudioEqBadRange},
        {[](T& t) { t.dynamic.maxDeviationDb = 25; }, kAudioEqDeviationTooLarge},
        {[](T& t) { t.dynamic.tapShift = 3; }, kAudioEqTapShiftTooLarge},
        {[](T& t) { t.dynamic.deadZoneDb = 1; }, kAudioEqDeadZoneAboveLimit},
        {[](T& t) {
             // The first region starts at 0 Hz, so an upper edge of 0 leaves it nothing.
             t.level.regions[0].mode = 1, t.level.upperHz = {0, 500, 900};
         },
         kAudioEqRegionEmpty},
        {[](T& t) {
             // The second region would run from 500 to 500 Hz.
             t.level.regions[1].mode = 1, t.level.upperHz = {200, 500, 500};
         },
         kAudioEqRegionEmpty},
        {[](T& t) {
             // The third region ends above 8000 Hz, half of the rate, and is refused with the same
             // code as an empty one.
             t.level.regions[2].mode = 1, t.level.upperHz = {200, 500, 8100};
         },
         kAudioEqRegionEmpty},
        {[](T& t) { t.level.regions[3] = {2, 4, 21, 10, 0, 0, 0}; }, kAudioEqKneesOutOfOrder},
        {[](T& t) { t.level.regions[3] = {2, 4, 20, 10, 1, 0, 0}; }, kAudioEqKneesOutOfOrder},
        {[](T& t) { t.level.regions[3] = {2, 4, 10, 10, 1, 0, 0}; }, kAudioEqKneesOutOfOrder},
    };
    for (const auto& [change, code] : cases) {
        T tuning{};
        change(tuning);
        // New stages for each case, so that an accepted tuning can't influence the next one.
        Stages stages(kDown);
        const auto* const bytes = reinterpret_cast<const uint8_t*>(stages.eq.get());
        // The whole reserved size is compared, which includes the arrays behind the fields.
        const std::vector before(bytes, bytes + kAudioEqFirStateBytes[kRateIndex16k]);
        EXPECT_EQ(set_params(stages, pack_eq_params(tuning)), code) << &change - &cases[0].change;
        // Works in both directions: a refusal must leave every byte alone, and an accepted tuning
        // must change at least one.
        EXPECT_EQ(std::equal(before.begin(), before.end(), bytes), code != kAudioEqOk);
    }
}

TEST(FixedEq, ReadsEachFieldFromItsBytes)
{
    std::array<uint8_t, 80> bytes{};
    // Two signed steps in one byte, the lower nibble first: 8 reads as -8 and 7 as 7, the third
    // and fourth step expected below.
    bytes[29] = 0x78;
    bytes[34] = 1;
    bytes[38] = 0x21;
    bytes[41] = 0x45;
    bytes[53] = 0x63;
    bytes[54] = 0x08;  // region 1 from here on
    bytes[59] = 2;
    bytes[62] = 0x90;
    bytes[64] = 0xC0;
    bytes[65] = 0x07;
    bytes[67] = 0x80;
    bytes[68] = 0x02;
    bytes[70] = 0xE0;
    bytes[72] = 0x30;
    bytes[74] = 0xB0;
    const AudioEqFirTuning t = unpack_eq_params(std::bit_cast<AudioEqFirParams>(bytes));
    EXPECT_EQ(t.highGainSteps, (std::array<int8_t, 6>{0, 0, -8, 7, 0, 0}));
    EXPECT_EQ(std::tuple(t.rangeLowHz, t.compensationFir, t.compensationBiquads), std::tuple(256, 1, 2));
    EXPECT_EQ(std::tuple(t.whisper.tiltDb, t.whisper.cutLows, t.whisper.flatten), std::tuple(5, true, false));
    EXPECT_EQ(std::tuple(t.dynamic.deadZoneDb, t.dynamic.limitDb, t.level.upperHz[1]), std::tuple(3, 6, 512));
    EXPECT_EQ(bytes_of(t.level.regions[1]), bytes_of(AudioEqRegionTuning{2, 9, 31, 10, -2, 3, 11}));
    // Packing must restore the very same bytes. The other tests depend on it, since they write
    // their parameters as a tuning.
    EXPECT_EQ(bytes_of(pack_eq_params(t)), bytes);
}

TEST(FixedEq, GivesBackWhatTheRateUses)
{
    AudioEqFirTuning tuning{};
    tuning.gainsDb.fill(-3);
    tuning.highGainSteps = {-8, 7, 1, 0, -1, 2};
    tuning.equaliseTones = 1;
    // More than the equaliser grants, to see what it gives back.
    tuning.extraDelayMs = 9;
    tuning.rangeHighHz = 1000;
    tuning.compensationBiquads = 1;
    tuning.whisper = {1, 2, true, true};
    tuning.dynamic = {1, 2, {3, -4, 5, -6, 7, -8, 9}, 2, 24, 3, 15};
    tuning.level = {{{{1, 2, 3, 4, -5, 6, 7}}}, {100, 200, 300}, 1, 0xDEADBEEF};
    // One tuning for all rates: each must return the fields it uses and leave the others.
    for (const int16_t rate_index : kRateIndexes) {
        Stages stages(kDown, rate_index);
        stages.use(tuning);
        // Starts as zeros, so a field that AudioEqFirGetParams doesn't write shows up as zero in
        // the comparison.
        AudioEqFirParams stored{};
        AudioEqFirGetParams(stages.eq.get(), &stored, kDown);
        AudioEqFirTuning expected = tuning;
        // 2 + 9 ms are capped to 4, and 4 - 2 are returned.
        expected.extraDelayMs = 2;
        // The range is used but not given back, at any rate.
        expected.rangeHighHz = 0;
        if (rate_index == kRateIndex32k) {
            // At 32 kHz the parameters of the dynamic EQ are not read back, and this field travels
            // with them.
            expected.compensationBiquads = 0;
            expected.whisper = {};
            expected.dynamic = {};
        } else {
            // Below 32 kHz there are no high bands, so their steps stay unwritten.
            expected.highGainSteps = {};
        }
        EXPECT_EQ(bytes_of(stored), bytes_of(pack_eq_params(expected))) << rate_index;
        // The getter reads the state directly and therefore answers at 32 kHz as well, where the
        // parameters don't show the value.
        EXPECT_EQ(eq_compensation_biquads(stages.eq.get()), 1);
    }
}

// ---- The frame ----

TEST(FixedEq, AddsThreeBlocksUpAndNoticesABrokenGuard)
{
    Stages stages(kUp);
    // Without the equaliser the blocks are simply added: each output is this block plus the two
    // before it. The last one is 0 + 10000 + 1000 = 11000, when the first block has dropped out.
    for (const auto& [sample, sum] : {std::pair(100, 100), {1000, 1100}, {10000, 11100}, {0, 11000}}) {
        EXPECT_EQ(frame_of_block(stages, sample), std::vector(160, sum));
    }
    stages.eq.words.back() = 0;
    // The null buffers are never reached, because the guards are checked first.
    EXPECT_EQ(AudioEqFirApply(stages.eq.get(), &stages.common(), nullptr, nullptr, nullptr, nullptr, 0, 0, -1, kUp,
                              nullptr, nullptr),
              kAudioEqGuardBroken);
}

TEST(FixedEq, FlatBandsOnlyDelay)
{
    const struct {
        Direction direction;
        uint8_t extraMs;
        int delayMs;
    } cases[] = {{kUp, 2, 1}, {kDown, 0, 2}, {kDown, 2, 4}};
    // The uplink ignores the extra delay and stays at 1 ms. The downlink adds it to 2 ms; at 32
    // kHz its 4 ms are 128 samples, the longest extension allowed.
    for (const auto& [direction, extra_ms, delay_ms] : cases) {
        for (const int16_t rate_index : kRateIndexes) {
            // The same chain with the equaliser off is the reference, so whatever the other stages
            // do to the sound cancels out.
            Stages off(direction, rate_index);
            Stages on(direction, rate_index);
            AudioEqFirTuning tuning{};
            tuning.extraDelayMs = extra_ms;
            on.use(tuning);
            const Signal in = noise(on.rate, 0.2, 1, -20);
            Signal error = on.play(in);
            // What remains after subtracting the delayed reference is the equaliser's own error,
            // which must be at least 65 dB below the noise.
            std::ranges::transform(error, delayed(off.play(in), delay_ms * on.rate / 1000), error.begin(),
                                   std::minus());
            EXPECT_LT(level_db(error), -85) << direction << " " << on.rate;
        }
    }
}

TEST(FixedEq, PredictsTheNextFramesPeakForTheLimiter)
{
    for (const Direction direction : {kUp, kDown}) {
        for (const bool on : {false, true}) {
            Stages stages(direction);
            if (on) {
                stages.use(flat_eq());
            }
            // The burst lies at the very end of the input: two frames for the uplink, whose blocks
            // are longer, and one for the downlink.
            const Signal burst = tone(kRate, direction == kUp ? 0.02 : 0.01, 1000, sine_with_peak(-6.02));
            // Nothing of the burst has come out yet, so the level checked next can't have been
            // taken from the output.
            EXPECT_LT(level_db(stages.play(followed_by(silence(kRate, 0.05), burst))), -80);
            // A peak of -6.02 dB is half of full scale, 16384 of 32768.
            EXPECT_NEAR((direction == kUp ? stages.common().upFrameLvl : stages.common().dnFrameLvl).level, 16384, 400);
        }
    }
}

TEST(FixedEq, SwitchesOnAndOffWithoutABurstOrAHole)
{
    Stages steady(kUp);
    steady.use(AudioEqFirTuning{});
    // Constant blocks of 1000 add up to 3000. The switch falls between frames 5 and 6, and the sum
    // must hold through it; the first four frames are left out while the histories fill.
    for (int frame = 0; frame < 12; ++frame) {
        steady.eqOn = frame < 6;
        const auto [low, high] = std::ranges::minmax(frame_of_block(steady, 1000));
        EXPECT_TRUE(frame < 4 || (low >= 2900 && high <= 3100)) << frame << ": " << low << " " << high;
    }

    for (const Direction direction : {kUp, kDown}) {
        Stages stages(direction);
        stages.use(flat_eq());
        const Signal piece = tone(kRate, 0.05, 1000, -20);
        stages.play(piece);
        // The stages were playing with the equaliser on, so this sequence switches off, on and off
        // again. A piece holds 50 whole periods, which lets the tone continue smoothly from one to
        // the next.
        for (const bool on : {false, true, false}) {
            stages.eqOn = on;
            const Signal out = stages.play(piece);
            // 16 samples are one period of 1000 Hz, so each window should show the same level, and
            // a click or gap of 1 ms would stand out.
            for (size_t at = 0; at < out.size(); at += 16) {
                // The two delays differ, so for a moment the blocks overlap more or less than they should.
                ASSERT_NEAR(level_db(out, at, at + 16), -20, 3.5) << direction << " " << on << " " << at;
            }
        }
    }
}

TEST(FixedEq, ForgetsWhatRangBeforeItWasSwitchedOff)
{
    for (const Direction direction : {kUp, kDown}) {
        Stages stages(direction);
        AudioEqFirTuning tuning{};
        // One strong narrow boost, 800 to 1200 Hz, gives the response a long ring.
        tuning.gainsDb[8] = 20;
        stages.use(tuning);
        // Three loud frames with the equaliser on, then three silent ones with it off, enough for
        // the last loud block to leave the overlap.
        for (const int32_t sample : {20000, 20000, 20000, 0, 0, 0}) {
            stages.eqOn = sample != 0;
            frame_of_block(stages, sample);
        }
        stages.eqOn = true;
        for (int frame = 0; frame < 3; ++frame) {
            // Exactly zero: any remainder of the loud blocks kept in the histories would come out
            // now.
            EXPECT_EQ(frame_of_block(stages, 0), std::vector(160, 0)) << direction << " " << frame;
        }
    }
}

// ---- Static and compensation responses ----

TEST(FixedEq, MeetsTheBandsThatWereSet)
{
    AudioEqFirTuning tuning{};
    tuning.gainsDb = {-9, -9, -9, -9, -9, -9, -9, -3, 3, 6,  12,  6,   0,   0,
                      -6, -6, -6, -6, -6, -6, 0,  5,  0, -4, -12, -20, -30, -30};
    // The steps stand for -18, -6, 0, 4, 0 and -4 dB, which the tones above 8 kHz look for.
    tuning.highGainSteps = {-8, -3, 0, 2, 0, -2};
    tuning.equaliseTones = 1;
    // Frequencies inside the bands, away from the edges where two gains meet. For example 650 Hz
    // lies between 500 and 800 Hz, the eighth band, set to -3 dB.
    const std::pair<double, double> wanted[] = {
        {200, -9}, {650, -3},  {1000, 3},   {1400, 6},   {1800, 12},  {2200, 6},  {2600, 0},  {3400, -6}, {4250, 0},
        {4750, 5}, {5750, -4}, {6750, -20}, {7500, -30}, {8500, -18}, {9500, -6}, {11800, 4}, {15000, -4}};
    for (const Direction direction : {kUp, kDown}) {
        for (const int16_t rate_index : kRateIndexes) {
            Stages stages(direction, rate_index);
            stages.use(tuning);
            for (const auto& [hz, db] : wanted) {
                // A tone at or above half of the rate can't be played.
                if (2 * hz < stages.rate) {
                    EXPECT_NEAR(stages.tone_gain_db(hz, -20, 0.08), db, 1)
                        << direction << " " << stages.rate << " " << hz;
                }
            }
        }
    }
}

TEST(FixedEq, AddsTheRangeGainAndTheCompensationOnTheDownlink)
{
    AudioEqFirTuning tuning = flat_eq();
    tuning.rangeLowHz = 1000;
    tuning.rangeHighHz = 2000;
    tuning.rangeGainDb = -10;
    tuning.compensationFir = 1;
    Stages up(kUp);
    up.use(tuning);
    // 1500 Hz lies in the range, yet nothing happens: the uplink clears the range when it takes
    // its parameters.
    EXPECT_NEAR(up.tone_gain_db(1500, -20), 0, 0.1);

    Stages down(kDown);
    down.use(tuning);
    down.common().bqEnable = 1;
    // The compensation is switched on but not designed. If its zeros were applied, the tone would
    // vanish instead of losing 10 dB.
    EXPECT_NEAR(down.tone_gain_db(1500, -20), -10, 0.2);
    // 8192 with 12 fraction bits is a factor of 2, or 6 dB, in all 257 bins of the spectrum.
    std::fill_n(eq_compensation_response(down.eq.get()), 257, 8192);
    eq_set_compensation_q(down.eq.get(), 12);
    EXPECT_NEAR(down.tone_gain_db(3000, -20), 6, 0.2);
    // The switch in the common state suffices to take the compensation out; the designed response
    // stays.
    down.common().bqEnable = 0;
    EXPECT_NEAR(down.tone_gain_db(3000, -20), 0, 0.2);
}

TEST(FixedEq, LetsASignallingTonePass)
{
    // Below bin 7 the -10 dB of all bands apply; from bin 7 on the equaliser steps aside. The bin
    // is what the common state reports, not that of the tone played here.
    for (const auto& [bin, gain_db] : {std::pair(-1, -10), {6, -10}, {7, 0}}) {
        Stages stages(kUp);
        AudioEqFirTuning tuning{};
        tuning.gainsDb.fill(-10);
        stages.use(tuning);
        stages.common().tone.prevBin = static_cast<int16_t>(bin);
        EXPECT_NEAR(stages.tone_gain_db(1000, -20), gain_db, 0.1);
    }
}

TEST(FixedEq, JoinsTheVolumesBandsAndTheDeessers)
{
    Stages stages(kDown);
    stages.use(flat_eq());
    stages.common().dnGainWord = 1;
    AudioCommonSubbandRmsState& bands = stages.common().subbandRms[1];
    bands.active = bands.voice = 1;
    bands.bandCount = 7;
    for (int band = 0; band < 7; ++band) {
        // A bin is 31.25 Hz wide, so each band spans 32 bins or 1 kHz, and the gains fall from 9
        // dB in the first to -3 dB in the seventh.
        bands.bandEdges[band] = static_cast<int16_t>(32 * (band + 1));
        bands.bandGainDbQ15[band] = (9 - 2 * band) * 32768;
    }
    stages.deesserOn = true;
    // The de-esser updates its gain at the end of each frame, so the test has to put its own
    // values back before the next one.
    stages.beforeEachFrame = [&] {
        AudioDeesserState& deesser = *stages.deesser.get();
        deesser.gainDbQ15 = -8 * 32768;
        // Bins 112 to 176 are 3500 to 5500 Hz, which cuts through the bands on purpose.
        deesser.lowerBin = 112;
        deesser.upperBin = 176;
    };
    // Both gains add up in dB: 3750 Hz gets 3 - 8 = -5, while 3250 Hz in the same band keeps its
    // 3. In the same way 5250 Hz gets -1 - 8 = -9 and 5750 Hz just -1.
    for (const auto& [hz, db] :
         {std::pair(500, 9), {3250, 3}, {3750, -5}, {4500, -7}, {5250, -9}, {5750, -1}, {7000, -3}}) {
        EXPECT_NEAR(stages.tone_gain_db(hz, -20), db, 0.3) << hz;
    }
    EXPECT_GT(bands.totalPowA, 1000);  // the far end was measured for the next gains

    // A de-esser that is switched off leaves no attenuation behind.
    stages.deesserOn = false;
    // The hook still writes -8 dB, but the equaliser no longer looks at the de-esser, so the
    // band's own 1 dB is left.
    EXPECT_NEAR(stages.tone_gain_db(4500, -20), 1, 0.3);

    // An edge far beyond the 257 bins must be refused and not followed.
    bands.bandEdges[5] = 1025;
    int32_t exponent = 0;
    EXPECT_EQ(Zelvo_EQ_Gain_Apply(stages.block.data(), &exponent, stages.eq.get(), &bands, nullptr,
                                  static_cast<int32_t*>(stages.frames.scratch())),
              kAudioEqSegmentBeyondSpectrum);
}

// ---- Dynamic and whisper EQ ----

struct DynamicEqTest : testing::Test {
    DynamicEqTest()
    {
        AudioEqFirTuning tuning = flat_eq();
        // Anything but zero switches the dynamic EQ on.
        tuning.dynamic.smoothingQ9 = 50;
        tuning.dynamic.maxDeviationDb = 24;
        tuning.dynamic.deadZoneDb = 1;
        tuning.dynamic.limitDb = 4;
        stages.use(tuning);
        // Plays the part of the pitch detector: with a lag the frame counts as voiced, without one
        // as a pause.
        stages.beforeEachFrame = [this] {
            stages.common().dnPitch.smoothPeak = lag != 0 ? 10000 : 0;
            stages.common().dnPitch.smoothLag = lag;
        };
    }
    // One tone in each octave; `uneven_db` is added to the third and taken from the fifth.
    void talk(double seconds, int16_t pitch_lag, double uneven_db)
    {
        Signal voice;
        for (const auto& [hz, share] : {std::pair(150, 0), {530, 0}, {1100, 1}, {2100, 0}, {4300, -1}, {7000, 0}}) {
            voice = mix(voice, tone(kRate, seconds, hz, -40 + share * uneven_db));
        }
        // Set for this signal alone and cleared afterwards, so whatever a test plays next is taken
        // for a pause.
        lag = pitch_lag;
        stages.play(voice);
        lag = 0;
    }
    // The measuring tone itself runs without a pitch and so isn't learnt as speech.
    double gain_at(double hz) { return stages.tone_gain_db(hz, -30, 0.1); }

    Stages stages{kDown};
    int16_t lag = 0;
};

TEST_F(DynamicEqTest, CorrectsTheBalanceInPausesUpToItsLimit)
{
    talk(1.2, 80, 8);
    // Still flat right after the speech: the correction waits for a pause.
    EXPECT_NEAR(gain_at(1100), 0, 0.1);
    stages.play(silence(kRate, 0.3));
    EXPECT_NEAR(gain_at(1100), -3, 0.3);  // half of 8 dB, less the dead zone
    EXPECT_NEAR(gain_at(4300), 3, 0.3);
    EXPECT_NEAR(gain_at(2100), 0, 0.3);
    // More of the same voice pushes the correction on, until limitDb stops it at 4 dB.
    talk(1.2, 80, 8);
    stages.play(silence(kRate, 0.4));
    EXPECT_NEAR(gain_at(1100), -4, 0.3);
}

TEST_F(DynamicEqTest, StartsAgainForAnotherVoiceAndDisbelievesWhatIsFarOff)
{
    talk(1.2, 80, 8);
    stages.play(silence(kRate, 0.4));
    const fixed_eq::DynamicEq& state = stages.eq.get()->dynamic;
    // A lag of 80 samples at 16 kHz is 200 Hz, or 6.4 bins of 31.25 Hz.
    EXPECT_EQ(state.referencePitchBins, 6);
    Zelvo_DEQ_Dynanic_BandRange(stages.eq.get());
    // The lowest octave ends at 375 Hz, which is 12 bins. The highest starts at bin 183 and has
    // 74, which ends exactly at the 257 bins of the spectrum.
    EXPECT_EQ(std::tuple(state.binCounts[0], state.edgesHz[0], state.firstBins[5], state.binCounts[5]),
              std::tuple(12, 375, 183, 74));
    // A much higher voice, 500 Hz, for a tenth of a second. The 8 dB learnt before must be gone,
    // and so little speech can't bring them back; 2048 is 1 dB.
    talk(0.1, 32, 8);
    EXPECT_LT(state.levelsDbQ11[2], 1 * 2048);

    // 32 dB is more than the deviation of 24 dB that the tuning allows.
    talk(1.2, 32, 32);
    stages.play(silence(kRate, 0.4));
    // A lag of 32 samples is 500 Hz, 16 bins: the new voice has become the reference.
    EXPECT_NEAR(state.referencePitchBins, 16, 1);
    // The level settles just under maxDeviationDb and not at the 32 dB that were played.
    EXPECT_NEAR(state.levelsDbQ11[2] / 2048.0, 23.5, 0.5);
}

TEST(WhisperEq, TiltsWhileTheAgcHearsASoftTalker)
{
    for (const bool cut_lows : {true, false}) {
        Stages stages(kUp);
        AudioEqFirTuning tuning{};
        tuning.whisper.tiltDb = 3;
        tuning.whisper.cutLows = cut_lows;
        stages.use(tuning);
        // The tilt is set but the AGC reports no soft talker yet, so the response is flat.
        EXPECT_NEAR(stages.tone_gain_db(150, -40, 1), 0, 0.1);
        stages.common().agcGainWord = 2;
        // The tilt comes in gradually; the silence gives it time before it is measured.
        stages.play(silence(kRate, 5));
        // A tilt of 3 dB means 6 dB between lows and highs. cutLows decides where it is taken:
        // from the lows, or added to the highs.
        EXPECT_NEAR(stages.tone_gain_db(150, -40), cut_lows ? -6 : 0, 0.6);
        EXPECT_NEAR(stages.tone_gain_db(2000, -40), cut_lows ? 0 : 6, 0.7);
    }
}

TEST(WhisperEq, FlattensOnlyAWhisper)
{
    const Signal hum = noise(kRate, 1, 1, -40, 0.9);
    // 1 is a whisper and 2 a soft talker. The same noise has to come out flattened for the first
    // and untouched for the second.
    for (const auto& [talker, flattens] : {std::pair(1, true), {2, false}}) {
        Stages stages(kUp);
        AudioEqFirTuning tuning{};
        tuning.whisper.flatten = true;
        stages.use(tuning);
        stages.common().agcGainWord = talker;
        const double gain_db = stages.gain_db(hum);
        EXPECT_TRUE(flattens ? gain_db < -5 : std::abs(gain_db) < 0.5) << gain_db;
        // The shaped response must not linger once the AGC reports neither.
        stages.common().agcGainWord = 0;
        EXPECT_NEAR(stages.tone_gain_db(200, -40), 0, 0.1);
    }
}

// ---- Level-dependent EQ ----

AudioEqFirTuning with_second_region(const AudioEqRegionTuning& region)
{
    // The second region runs from 1000 to 2000 Hz. The others stay off, so a tone at 1500 Hz is
    // inside it and one at 2500 Hz is outside.
    AudioEqFirTuning tuning = flat_eq();
    tuning.level.upperHz = {1000, 2000, 3000};
    tuning.level.regions[1] = region;
    return tuning;
}

constexpr AudioEqRegionTuning kCurve = {kAudioEqRegionCurve, 8, 30, 20, 3, 0, 8};

TEST(LevelEq, FollowsItsCurveInItsRegion)
{
    // What the two windows leave of a tone's power.
    const double seen_db = 10 * std::log10(3.0 / 8);
    for (const int16_t rate_index : kRateIndexes) {
        Stages stages(kDown, rate_index);
        stages.use(with_second_region(kCurve));
        // The gain rises to its top of 6 dB at -30 dB and falls on both sides, below zero for loud
        // sound. Adding back the 4.3 dB that the windows take makes the equaliser see the level
        // named here.
        for (const auto& [level, gain] : {std::pair(-45, 0), {-35, 3}, {-30, 6}, {-25, 3}, {-12, -4}}) {
            EXPECT_NEAR(stages.tone_gain_db(1500, sine_with_peak(level - seen_db)), gain, 0.4) << level;
        }
        EXPECT_NEAR(stages.tone_gain_db(2500, sine_with_peak(-30 - seen_db)), 0, 0.2);
        const auto& regions = stages.eq.get()->level.regions;
        // 1000 Hz is bin 32 at all three rates, because the FFT grows with the rate and a bin
        // stays 31.25 Hz wide.
        EXPECT_EQ(std::tuple(regions[0].upperBin, regions[1].upperBin, regions[2].upperBin), std::tuple(32, 64, 96));
    }
}

TEST(LevelEq, CompressesLoudBinsAndCanWaitForActivity)
{
    AudioEqRegionTuning region{};
    region.mode = kAudioEqRegionLimitBins;
    region.upperKneeDbDown = 30;
    region.slopeQ4 = 4;
    AudioEqFirTuning tuning = with_second_region(region);
    Stages stages(kUp);
    stages.use(tuning);
    // The same region treats loud and soft sound differently: at -10 dB it takes more than 4 dB
    // away, at -45 dB nothing.
    EXPECT_LT(stages.tone_gain_db(1500, -10), -4);
    EXPECT_NEAR(stages.tone_gain_db(1500, -45), 0, 0.2);
    EXPECT_NEAR(stages.tone_gain_db(2500, -10), 0, 0.2);

    // The parameters are set again on a running state, now with the condition that the common
    // state reports activity.
    tuning.level.onlyWhileActive = 1;
    stages.use(tuning);
    EXPECT_NEAR(stages.tone_gain_db(1500, -10), 0, 0.1);
    // The equaliser copies this word into its state before each level-dependent stage, so the
    // compression returns without new parameters.
    stages.common().eqWords.uplink = 1;
    EXPECT_LT(stages.tone_gain_db(1500, -10), -4);
    EXPECT_EQ(std::tuple(Zelvo_AEQ_exp_r7[1], Zelvo_AEQ_exp_r7[15], Zelvo_AEQ_exp_r10[15]),
              std::tuple(10610843, 84285, 59669));

    EXPECT_EQ(Zelvo_AEQ_CheckParams(stages.eq.get()), kAudioEqOk);
    stages.eq.get()->level.regions[2].upperBin = 64;  // where the compressed one ends
    EXPECT_EQ(Zelvo_AEQ_CheckParams(stages.eq.get()), kAudioEqRegionEmpty);
}

TEST(LevelEq, StaysInsideTheSpectrumWithARegionFarAboveIt)
{
    AudioEqFirTuning tuning = flat_eq();
    // The edges of the three lower regions are out of order and far above the 4000 Hz that exist
    // at 8 kHz. Those regions are off; the one in use is the fourth, above them.
    tuning.level.upperHz = {65535, 60000, 1000};
    tuning.level.regions[3] = kCurve;
    Stages stages(kDown, kRateIndex8k);
    stages.use(tuning);
    auto* const beyond = static_cast<int32_t*>(stages.frames.scratch()) + 8216 / 4;  // the AGC uses more than the EQ
    // The mark is renewed before each frame, as the stages ahead of the equaliser write there too.
    stages.beforeEachFrame = [&] { std::fill_n(beyond, 1000, 7); };
    // The curve must still work at 1500 Hz, so the odd edges haven't just switched the stage off.
    EXPECT_GT(stages.tone_gain_db(1500, -29), 4);
    // After the last frame all 1000 words still hold the mark: the equaliser didn't write beyond
    // its share of the scratch memory.
    EXPECT_EQ(std::count(beyond, beyond + 1000, 7), 1000);
}

}  // namespace

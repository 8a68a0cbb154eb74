// The reducer as its callers see it: on spectra, and in a call of the example phone.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "algo/common/test_tools.h"
#include "algo/multimic_float/test_rigs.h"
#include "framework/settings/nv_store.h"
#include "phone/test_phone_call.h"

namespace {

using namespace multimic_rigs;
using namespace signals;
using P = MmhfFloatParams;

// Same record as the other tests use, but with the blocking filter on, for the tests that must
// also run that path.
const P kWithFilter = with(kPlainParams, &P::adaptiveFilterMode, 1);

// Three seconds of noise, then a talker in it. He reaches the second microphone two samples later.
struct Table {
    // The noise of the two microphones comes from different seeds while the talker is one signal
    // in both, and that difference is what the two-microphone stages judge by. The length must
    // exceed 3 seconds: 4.5 leaves 1.5 seconds of speech.
    Table(int rate, double seconds, double speech_dbfs, double noise_dbfs)
        : talker(followed_by(silence(rate, 3), speech(rate, seconds - 3, 7, speech_dbfs))),
          main(mix(talker, noise(rate, seconds, 1, noise_dbfs, 0.7))),
          second(mix(delayed(talker, 2), noise(rate, seconds, 2, noise_dbfs, 0.7)))
    {
    }
    // The talker must stay the first member, since members are initialised in the order of
    // declaration and both microphone signals are mixed from him.
    Signal talker, main, second;
};

TEST(MultimicNr, TakesOutNoiseAndKeepsTheTalkerInACall)
{
    // A limit of -1 in the last row only demands that the noise does not grow by more than 1 dB,
    // because a mask that calls everything speech leaves nothing to take out.
    const struct {
        int32_t rate, frame_ms;
        uint8_t mics;
        uint16_t before;
        double least_reduction_db;
    } cases[] = {
        {16000, 16, 2, 0, 8},
        {16000, 10, 2, 0, 8},
        {16000, 16, 1, 0, 8},
        {48000, 16, 2, 0, 8},
        {48000, 10, 1, 0, 8},
        {16000, 16, 2, kUpDereverb | kUpMusicDetection, 8},
        {48000, 10, 2, kUpDereverb | kUpMusicDetection, 8},
        {16000, 16, 2, kUpNeuralNr, -1},  // its neutral weights call everything speech
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.rate << " Hz, " << c.frame_ms << " ms, " << int{c.mics}
                                        << " microphones, behind " << c.before);
        ParamBlob set = example_phone::loudspeaker(c.rate);
        set.uplinkEnable = kUpMultimicNr | c.before;
        set.frameMs = c.frame_ms;
        // The transform length goes with the frame length: 1024 for 16 ms, 512 for 10 ms.
        set.uplinkFft = set.downlinkFft = c.frame_ms == 16 ? 1024 : 512;
        set.micsUsed = set.aecChannels = c.mics;
        set.multimicNr.micNum = c.mics;
        set.dereverb = {3, 4};
        set.music = {10, kMusicBeforeNr};
        example_phone::Call call;
        const auto& group = kNvGroups[0];
        // The record is replaced before dialling, so that the call starts with it. At 48 kHz the
        // index moves on by the distance between the group's first record and its first one for 48
        // kHz.
        call.replace(kNvidHandsfree + (c.rate == 48000 ? group.first_48k - group.first : 0), set);
        ASSERT_TRUE(call.dial(kDeviceHandsfree, c.rate));

        const Table table(c.rate, 4.5, -26, -44);
        const Signal sent = call.send({table.main, table.second});
        // The noise is measured from 2 to 3 seconds, when it has been learnt and the talker is
        // still silent. Both levels are in dB, so their difference is the reduction.
        EXPECT_GT(level_db(table.main, c.rate, 2, 3) - level_db(sent, c.rate, 2, 3), c.least_reduction_db);
        // The reference is the talker alone, not the noisy microphone, so that noise left under
        // the speech cannot pass for speech that was kept.
        EXPECT_NEAR(level_db(sent, c.rate, 3, 4.5), level_db(table.talker, c.rate, 3, 4.5), 2.5);
    }
}

TEST(MultimicNr, GivesTheKnownGainsInItsFirstFrameAndSparesTheNyquistBin)
{
    Reducer reducer;
    // A fresh reducer has learnt nothing, so these gains depend on its starting values and
    // parameters alone. An input of 1000 makes them easy to read: 719.5 at bin 5 is a gain of
    // 0.7195, and 100 is 20 dB of attenuation.
    ASSERT_EQ(reducer.apply(flat_spectrum(512, 1000), flat_spectrum(512, 1000)), 0);
    const std::pair<int, float> expected[] = {{0, 100.0f},   {4, 100.0f},   {5, 719.5f},   {64, 729.2f},
                                              {127, 719.5f}, {128, 726.8f}, {129, 721.9f}, {256, 1000.0f}};
    for (const auto& [bin, value] : expected) {
        // Real and imaginary parts alternate, so at FFT 512 the real part of bin 64 is float 128.
        // Bin 256 is the Nyquist bin, which has to come out as it went in.
        EXPECT_NEAR(reducer.spectra[0][0][2 * bin], value, 0.2) << bin;
    }
    // Both microphones got the same input, so equal output shows that one gain serves both.
    EXPECT_EQ(reducer.spectra[1][0], reducer.spectra[0][0]);
}

// The steady estimate takes seconds to learn a louder noise; the coherence shows it at once.
TEST(MultimicNr, TheSecondMicrophoneRevealsSuddenNoiseUnlessTheFarEndTalksOrItIsDead)
{
    // The burst starts at 5.5 seconds, after the talker has ended at 5, and has another seed for
    // each microphone, so it is unlike in the two.
    const auto burst = [](uint32_t seed) { return followed_by(silence(kRate, 5.5), noise(kRate, 0.5, seed, -25)); };
    const Table table(kRate, 5, -26, -50);
    const Frames main = frames_of(mix(table.main, burst(3)), 512);
    const Frames second = frames_of(mix(table.second, burst(4)), 512);
    const auto burst_gain_db = [&](const P& params, const Frames& other, float reference) {
        Reducer reducer(512, params);
        // The frame data holds only a pointer to these samples, so the vector has to live until
        // the run is over.
        std::vector<float> far_end(160, reference);
        reducer.data.referenceFrame = far_end.data();
        // Measuring starts 0.1 seconds after the onset and ends with the burst, too soon for the
        // steady estimate to have caught up.
        return gain_db(main, reducer.run(main, other), 5.6, 6);
    };
    // The result with one microphone is the yardstick. The second must bring at least 0.5 dB more
    // reduction, but with a far-end signal of 1000, or with only zeros in the second microphone,
    // the result must fall back to within 0.15 dB of it.
    const double one = burst_gain_db(with(kPlainParams, &P::micNum, 1), second, 0);
    EXPECT_LT(burst_gain_db(kPlainParams, second, 0), one - 0.5);
    EXPECT_NEAR(burst_gain_db(kPlainParams, second, 1000), one, 0.15);
    EXPECT_NEAR(burst_gain_db(kPlainParams, Frames(main.size(), flat_spectrum(512, 0)), 0), one, 0.15);
}

TEST(MultimicNr, TheGainMapSetsTheDepthOfTheReduction)
{
    const Table table(kRate, 4, -26, -44);
    const Frames main = frames_of(table.main, 1024);
    const Frames second = frames_of(table.second, 1024);
    // The extremes are taken over all frames and bins, so the input needs both plain noise and
    // clear speech to reach the two ends of the map. A depth of 12 dB, for example, asks for a
    // least gain of 0.251, while the largest must stay close to 1 without passing it.
    for (const int depth_db : {6, 12, 30}) {
        Reducer reducer(1024, with(with(kPlainParams, &P::gainMapEnable, 1), &P::gainMapDepthDb, depth_db));
        float least = 1;
        float most = 0;
        for (size_t frame = 0; frame < main.size(); ++frame) {
            ASSERT_EQ(reducer.apply(main[frame], second[frame]), 0);
            least = std::min(least, std::ranges::min(reducer.band().gain));
            most = std::max(most, std::ranges::max(reducer.band().gain));
        }
        EXPECT_NEAR(20 * std::log10(least), -depth_db, 0.01);
        EXPECT_THAT(most, testing::AllOf(testing::Gt(0.95f), testing::Le(1.0f)));
    }
}

TEST(MultimicNr, MarksSpeechBinsAndReducesTheUpperBands)
{
    const Table table(kRate, 4, -26, -50);
    const Frames main = frames_of(table.main, 1024);
    const Frames second = frames_of(table.second, 1024);
    for (const int index : {1, 2}) {
        Reducer reducer(1024, kPlainParams, 48000);
        const Frames out = reducer.run(main, second, index);
        EXPECT_LT(gain_db(main, out, 2, 2.9, 1000, 7000), -9);  // later windows reach into the talker
        EXPECT_GT(gain_db(main, out, 3, 4, 1000, 3000), -6);
    }
    Reducer reducer(1024);
    float marked[2] = {};
    for (size_t frame = 0; frame < main.size(); ++frame) {
        ASSERT_EQ(reducer.apply(main[frame], second[frame]), 0);
        // A frame advances by 256 samples, and integer division gives the whole second: at 16000
        // samples a second frame 125 is the first of second 2. The table must not grow beyond 4
        // seconds, or the index into the two sums would run past their end.
        const size_t second_of_call = frame * 256 / kRate;
        if (second_of_call >= 2) {
            // About 62 frames make a second, so the sum becomes the average share of bins marked
            // as speech: below 2 % in the second of noise, above 15 % in that of the talker.
            marked[second_of_call - 2] += AudioMmhVecMean(reducer.speechMask.data(), 8, 100) / 62;
        }
    }
    EXPECT_LT(marked[0], 0.02);
    EXPECT_GT(marked[1], 0.15);
}

TEST(MultimicNr, FollowsTheSharedArea)
{
    for (const int fft : {512, 1024}) {
        Reducer reducer(fft);
        ASSERT_EQ(reducer.set(with(kPlainParams, &P::nnMaskThreshPct, 50), 1), 0);
        // The default set gets 7 and set B 1000, while the dereverberated spectrum is 400, so each
        // value in the output tells where it came from.
        Spectrum set_b[2] = {flat_spectrum(fft, 1000), flat_spectrum(fft, 1000)};
        reducer.data.entries[kSetB][0] = set_b[0].data();
        reducer.data.entries[kSetB + 1][0] = set_b[1].data();
        reducer.shared.useSetB = reducer.shared.useDereverb = 1;
        std::ranges::fill(reducer.shared.dereverbSpectrum, 400.0f);
        // The mask of 0.25 lies below the threshold of 50 %, so it replaces the gain in this bin:
        // 400 * 0.25 = 100. Bin 101 keeps the reducer's own gain.
        reducer.shared.mask[100] = 0.25f;
        ASSERT_EQ(reducer.apply(flat_spectrum(fft, 7), flat_spectrum(fft, 7)), 0);

        // One gain covers one complex bin at FFT 512 and two at 1024. Gain 100 thus reaches floats
        // 200 to 201, or 400 to 403, and the checks look at both ends of that range and at the
        // float after it.
        const int floats_per_gain = fft / 256;
        EXPECT_EQ(set_b[0][100 * floats_per_gain], 100.0f);
        EXPECT_EQ(set_b[1][101 * floats_per_gain - 1], 100.0f);
        EXPECT_EQ(set_b[0][101 * floats_per_gain], 400 * reducer.band().gain[101]);
        EXPECT_EQ(reducer.spectra[0][0], flat_spectrum(fft, 7));
        EXPECT_EQ(reducer.shared.noHarmonics, 1u);
        EXPECT_EQ(reducer.shared.highGainMean, 1.0f);
    }
}

TEST(MultimicNr, HoldsForMusicOnceForEachReasonAndCountsDownAfterIt)
{
    // Each reason that holds adds 150 frames, and the same frame counts one down: 149 for one
    // reason, 299 for both. A probability of 0.95 is sure by itself, whereas 0.8 needs the
    // configured noise level. Amplitude 3000 has nine times the power of 1000 and so exceeds the
    // level of 200; 20000 is too loud even for sure music.
    P params = with(with(kPlainParams, &P::musicHoldFrames, 150), &P::musicProbPct, 60);
    const struct {
        int noise_level;
        float probability, amplitude;
        uint32_t hold;
    } cases[] = {{0, 0.95f, 1000, 149},   {0, 0.8f, 1000, 0},   {200, 0.8f, 1000, 149},
                 {200, 0.95f, 1000, 299}, {200, 0.8f, 3000, 0}, {0, 0.95f, 20000, 0}};
    for (const auto& c : cases) {
        Reducer reducer(512, with(params, &P::musicNoiseLevel, c.noise_level));
        reducer.shared.musicDetected = 1;
        reducer.shared.musicProbability = c.probability;
        // More than ten frames are needed, as the noise estimate returns early during its start-up
        // and does not look for music. After that each frame sets the hold anew, so its value does
        // not depend on how many follow.
        const Frames frames(20, flat_spectrum(512, c.amplitude));
        reducer.run(frames, frames);
        EXPECT_EQ(reducer.shared.musicHold, c.hold);

        const uint16_t smoothed_frames = reducer.band().smoother.frames;
        // The detector stays on, since the hold counts down only while it runs. Twenty frames
        // without music take 149 to 129, and the cepstral smoother must stand still for all of
        // them; without a hold it runs in every one.
        reducer.shared.musicProbability = 0;
        reducer.run(frames, frames);
        EXPECT_EQ(reducer.shared.musicHold, c.hold > 0 ? c.hold - 20 : 0);
        EXPECT_EQ(reducer.band().smoother.frames - smoothed_frames, c.hold > 0 ? 0 : 20);
    }
}

TEST(MultimicNr, StaysFiniteAndRecoversFromExtremeInputAndParameters)
{
    for (const int fft : {512, 1024}) {
        const Table table(kRate, 4, -26, -44);
        const Frames main = frames_of(table.main, fft);
        const Frames second = frames_of(table.second, fft);
        const Frames voice = frames_of(speech(kRate, 1.5, 3, -3), fft);
        const Frames zeros(300, flat_spectrum(fft, 0));
        // This is the largest sum that 512 samples of 16 bits can reach in one bin, put into every
        // bin at once.
        const Frames full(60, flat_spectrum(fft, 32768.0f * 512, -32768.0f * 512));
        Frames lines(60, flat_spectrum(fft, 0));  // a comb with nothing between its teeth, nor above 4 kHz
        for (Spectrum& bins : lines) {
            for (int k = 8; k < 128; k += 8) {
                bins[k * fft / 256] = 1e7f;
            }
        }
        // A floor of 10^(-32767 / 20) is too small for a float or a double, so the a-priori SNR
        // has practically no lower limit, and the gains hardly one either.
        const P harsh =
            with(with(with(kWithFilter, &P::snrFloorDb, 32767), &P::mmGainFloorDb, 32767), &P::preNrGainFloorDb, 32767);
        const P wrong_sign = with(with(kWithFilter, &P::mmGainFloorDb, -32768), &P::preNrGainFloorDb, -32768);
        for (const P& params :
             {kWithFilter, harsh, with(harsh, &P::gainMapEnable, 1), wrong_sign, with(kWithFilter, &P::micNum, 1)}) {
            Reducer reducer(fft, params, 48000);
            // One reducer goes through all trials in this order, so each starts from the state
            // that the one before has left. Voice against zeros stands for a dead second
            // microphone.
            const std::pair<const Frames&, const Frames&> trials[] = {{zeros, zeros}, {lines, lines}, {full, full},
                                                                      {voice, voice}, {voice, zeros}, {zeros, zeros}};
            for (const auto& [first, other] : trials) {
                const Frames out = reducer.run(first, other);
                ASSERT_TRUE(all_finite(out) && all_finite({reducer.spectra[0][1], reducer.spectra[0][2]}));
            }
            // Ordinary speech must pass within 3 dB after all that, which finite numbers alone
            // would not show: a stuck estimate could still mute the talker.
            EXPECT_NEAR(gain_db(main, reducer.run(main, second), 3, 4), 0, 3);
            // The filter's own state is checked too, since a bad weight there need not show in the
            // output.
            const mmhf_float::BlockingFilter& filter = reducer.band().blocking;
            EXPECT_TRUE(all_finite({{std::begin(filter.weights), std::end(filter.weights)},
                                    {filter.meanBlockingDb, filter.peakBlockingDb}}));
        }
    }
}

TEST(MultimicNr, GivesTheSameBitsOnEveryProcessor)
{
    const Table table(kRate, 6, -20, -35);
    Reducer reducer(512, with(kWithFilter, &P::gainMapEnable, 1), 48000);
    Crc32 crc;
    // Both rounds use the same reducer, so the second starts with what the first has learnt, and
    // their order belongs to the expected value.
    for (const int index : {0, 1}) {
        for (const Spectrum& bins : reducer.run(frames_of(table.main, 512), frames_of(table.second, 512), index)) {
            std::ranges::for_each(bins, [&](float x) { crc.add(x); });
        }
    }
    // The sum covers the bits of each output float, so even a reordered addition that rounds
    // differently changes it.
    EXPECT_EQ(crc.value(), 0x59F56DC0u);
}

TEST(MultimicNr, ChecksTheWholeRecordBeforeItStoresAny)
{
    // Each record breaks a single rule, so the code names the field. The range of noiseRefDb hangs
    // on levelRefDb, which is why 60 is refused here while 149 is accepted below, next to a level
    // of 150.
    const std::pair<P, int32_t> cases[] = {
        {with(kPlainParams, &P::snrFloorDb, 0), kMmhfFloatSnrFloorOutOfRange},
        {with(kPlainParams, &P::spectralSmoothQ4, 4999), kMmhfFloatSmoothingOutOfRange},
        {with(kPlainParams, &P::spectralSmoothQ4, 10001), kMmhfFloatSmoothingOutOfRange},
        {with(kPlainParams, &P::micNum, 3), kMmhfFloatMicCountOutOfRange},
        {with(kPlainParams, &P::adaptiveFilterMode, 2), kMmhfFloatSwitchOutOfRange},
        {with(kPlainParams, &P::gainMapEnable, 2), kMmhfFloatSwitchOutOfRange},
        {with(kPlainParams, &P::levelRefDb, 151), kMmhfFloatLevelRefOutOfRange},
        {with(kPlainParams, &P::noiseRefDb, 60), kMmhfFloatNoiseRefOutOfRange},
        {with(kPlainParams, &P::noiseRefDb, -1), kMmhfFloatNoiseRefOutOfRange},
        {with(kPlainParams, &P::gainMapDepthDb, 51), kMmhfFloatMapDepthOutOfRange},
        {with(kPlainParams, &P::nnMaskThreshPct, 101), kMmhfFloatMaskThresholdOutOfRange},
        {with(kPlainParams, &P::musicHoldFrames, 151), kMmhfFloatMusicHoldOutOfRange},
        {with(kPlainParams, &P::musicNoiseLevel, 99), kMmhfFloatMusicNoiseOutOfRange},
        {with(kPlainParams, &P::musicNoiseLevel, 8001), kMmhfFloatMusicNoiseOutOfRange},
        {with(kPlainParams, &P::musicProbPct, 101), kMmhfFloatMusicProbabilityOutOfRange},
    };
    // The values go by position and must follow the order of the fields. The two gain floors take
    // any value, hence -900 and 900.
    const P at_the_limits = {1, 150, 149, 1, 50, 100, 1, 10000, 1, -900, 900, 150, 8000, 100};
    Reducer reducer(512, at_the_limits);
    for (const auto& [params, code] : cases) {
        EXPECT_EQ(reducer.set(params), code);
    }
    alignas(8) P read{};
    ASSERT_EQ(AudioVoiceMmhfGetParams(reducer.state(), &read), 0);
    // Fourteen fields of two bytes fill the 28 bytes without padding, so comparing bytes compares
    // the fields. None of the refused records may have left a trace.
    EXPECT_EQ(std::memcmp(&read, &at_the_limits, sizeof(P)), 0);
}

TEST(MultimicNr, RefusesCallsOutOfOrderAndBadSetUps)
{
    Reducer reducer;
    MmhfFloatState* const state = reducer.state();
    alignas(8) P params = kPlainParams;
    // This wipes out what the constructor has set up, so the next calls meet memory that was never
    // initialised.
    std::ranges::fill(reducer.memory, 0);
    EXPECT_EQ(reducer.set(params), kMmhfFloatNotInitialised);
    EXPECT_EQ(AudioVoiceMmhfGetParams(state, &params), kMmhfFloatGetWithoutParams);
    EXPECT_EQ(AudioVoiceMmhfInit(nullptr, 2, 16000, 512, 480), kMmhfFloatInitNoState);
    EXPECT_EQ(AudioVoiceMmhfInit(shifted(state, 4), 2, 16000, 512, 480), kMmhfFloatInitStateMisaligned);
    // Three faults are put in and taken out one by one, which pins the order of the checks: rate,
    // then microphones, then transform length.
    EXPECT_EQ(AudioVoiceMmhfInit(state, 3, 32000, 256, 480), kMmhfFloatUnknownRate);
    EXPECT_EQ(AudioVoiceMmhfInit(state, 3, 48000, 256, 480), kMmhfFloatInitBadMicCount);
    EXPECT_EQ(AudioVoiceMmhfInit(state, 1, 48000, 256, 480), kMmhfFloatUnknownFftLength);
    ASSERT_EQ(AudioVoiceMmhfInit(state, 1, 48000, 512, 480), 0);
    EXPECT_EQ(reducer.apply(), kMmhfFloatApplyWithoutParams);
    EXPECT_EQ(AudioVoiceMmhfSetParams(state, nullptr, 0), kMmhfFloatSetNoParams);
    EXPECT_EQ(AudioVoiceMmhfSetParams(state, shifted(&params, 2), 0), kMmhfFloatSetParamsMisaligned);
    // At 48 kHz there are three bands, and a single one that is not ready must make the whole call
    // fail.
    reducer.band(2).tag = mmhf_float::kInitialising;
    EXPECT_EQ(reducer.set(params), kMmhfFloatBandNotInitialised);
    // No parameters have been accepted since the initialisation, yet the missing shared area is
    // what gets reported, so it is checked first.
    EXPECT_EQ(AudioVoiceMmhfApply(state, nullptr, &reducer.data, 2, reducer.scratch.data()), kMmhfFloatBadSharedArea);
}

TEST(MultimicNr, RefusesABadFrame)
{
    // Each row spoils one thing in a working set-up. A third channel needs its spectrum although
    // the reducer uses two microphones at most, and the second spectrum is demanded even when the
    // call has one channel.
    const struct {
        std::function<void(Reducer&)> spoil;
        int32_t code;
        uint16_t channels = 2;
    } cases[] = {
        {[](Reducer& r) { r.shared.useSetB = 2; }, kMmhfFloatBadSharedArea},
        {[](Reducer& r) { r.data.echoFlag = 2; }, kMmhfFloatBadEchoFlag},
        {[](Reducer& r) { r.data.bandMode = 2; }, kMmhfFloatBadBandMode},
        {[](Reducer& r) { r.data.bandMode = 1; }, kMmhfFloatApplyNoState},
        {[](Reducer& r) { r.data.gains[0] = nullptr; }, kMmhfFloatNoSpeechMask},
        {[](Reducer&) {}, kMmhfFloatBadChannelCount, 9},
        {[](Reducer&) {}, kMmhfFloatNoFurtherSpectrum, 3},
        {[](Reducer& r) { r.band().guard5 = 0; }, kMmhfFloatGuardBroken},
        {[](Reducer& r) { r.shared.useSetB = 1; }, kMmhfFloatNoMainSpectrum},
        {[](Reducer& r) { ++r.data.entries[0][0]; }, kMmhfFloatMainSpectrumMisaligned},
        {[](Reducer& r) { r.data.entries[1][0] = nullptr; }, kMmhfFloatNoSecondSpectrum, 1},
    };
    for (const auto& c : cases) {
        // A new reducer for each row keeps one fault from hiding the next.
        Reducer reducer;
        c.spoil(reducer);
        EXPECT_EQ(reducer.apply(c.channels), c.code);
    }
}

}  // namespace

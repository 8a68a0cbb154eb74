/*
 * Plays synthetic sources from known directions to the three microphones and checks what the beam
 * does to them, both inside the whole voice chain and alone. Directions are made from whole-sample
 * delays, so the expected cosines and gains follow from the geometry. The tests with a bare state
 * share a fixture that feeds it frame by frame and returns the level of the last gains. State
 * carries over from one play to the next, and several tests rely on this: noise has to be heard
 * before a talker shows whether the beam spares him. Others cover the limits of the parameters,
 * the error codes and the tables.
 */
#include "algo/nr_fixed/handsfree/hfnr.h"

#include <gtest/gtest.h>

#include <functional>

#include "algo/chain_fixed/test_chain.h"
#include "algo/common/test_tools.h"
#include "algo/nr_fixed/handsfree/hfnr_state.h"

namespace {

using namespace signals;

// At 16 kHz sound takes four samples from microphone 1 to 3, and two from 2 to 3.
constexpr AudioHfnrParams kParams = {kHfnrBeam | kHfnrHighPass, 0, 2818, 1409, 90, 0, 8192, 0, 128, 32, 0, {}};

// What microphones 1, 2 and 3 hear of a source on one of the axes, with a little noise of their own.
std::vector<Signal> from(int degrees, const Signal& source, int rate)
{
    // Samples at 16 kHz by which a microphone hears the source before microphone 3. Only the four
    // axes are known; any other angle gives no lead at all.
    const int lead1 = degrees == 0 ? 4 : degrees == 180 ? -4 : 0;
    const int lead2 = degrees == 90 ? 2 : degrees == 270 ? -2 : 0;
    std::vector<Signal> heard;
    for (const int lead : {lead1, lead2, 0}) {
        const double seconds = static_cast<double>(source.size()) / rate;
        // The common delay of four samples keeps every delay from going negative: a lead of 4
        // becomes 0 and one of -4 becomes 8. At 8 kHz they halve. Each microphone gets its own
        // seed, 10, 11 or 12, so that their noises are not alike.
        heard.push_back(mix(delayed(source, static_cast<size_t>((4 - lead) * rate / 16000)),
                            noise(rate, seconds, static_cast<uint32_t>(10 + heard.size()), -85)));
    }
    return heard;
}

// A state with its scratch and gains, set up and ready to play. The state points into the
// fixture's own memory, so a copy would go on working in the original's.
struct Beam {
    explicit Beam(const AudioHfnrParams& params = kParams, uint16_t band = 1) : frameLength(80u << band)
    {
        EXPECT_EQ(AudioHfnrInit(state, band), kHfnrOk);
        EXPECT_EQ(AudioHfnrSetParams(state, &params), kHfnrOk);
    }

    // Returns the mean gain of the last frame between 0.5 and 3.5 kHz, dB.
    double play(const std::vector<Signal>& heard, int16_t earlier_gain_q15 = 32767)
    {
        const std::vector<int16_t> mics[] = {to_int16(heard[0]), to_int16(heard[1]), to_int16(heard[2])};
        // A rest shorter than a frame is left out.
        for (size_t at = 0; at + frameLength <= mics[0].size(); at += frameLength) {
            // AudioHfnrApply replaces the gains, so the earlier reducer's have to be put back for
            // every frame. The words behind the bins are not touched, and a test can set kHfnrSwap
            // before it plays.
            std::fill_n(gains, kHfGainBins, earlier_gain_q15);
            EXPECT_EQ(
                AudioHfnrApply(state, &mics[0][at], &mics[1][at], &mics[2][at], gains, nullptr, &scratch, nullptr),
                kHfnrOk);
            // Takes in the words behind the bins as well, so a change of the AGC's flag also
            // changes the sum.
            for (const int16_t gain : gains) {
                checksum.add(int32_t{gain});
            }
        }
        // The bins are 31.25 Hz apart: 16 is 500 Hz and 111, the last one taken, 3469 Hz.
        return level_db(std::vector(gains + 16, gains + 112));
    }

    // Words of 64 bits give the state the alignment by 8 that AudioHfnrApply insists on.
    std::vector<uint64_t> memory = std::vector<uint64_t>(kAudioHfnrStateBytes / 8);
    AudioHfnrState* const state = reinterpret_cast<AudioHfnrState*>(memory.data());
    alignas(8) uint8_t scratch[kAudioHfnrScratchBytes];
    int16_t gains[kHfGainWords] = {};
    size_t frameLength;
    Crc32 checksum;
};

TEST(HandsFreeBeam, WeakensASourceOutsideAndKeepsTheTalkerAtEveryRate)
{
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        for (const int outside : {0, 270}) {
            AudioVoiceParams params = ready_voice_params(kVoiceUpHfnr | kVoiceUpEq);
            params.reducer.hfnr = kParams;
            change_common(params, [](AudioCommonParam& common) {
                common.micNum = 3;
                common.slotInput[2] = 2;
            });
            TestChain chain(params, voice_config(kVoiceHandsFree, rate_index));
            // The first chain has been built by now, so this changes only the second, which serves
            // as the measure: the difference of the two is the beam's doing.
            params.reducer.hfnr.switches = 0;  // at 32 kHz the upper band goes either way
            TestChain without(params, voice_config(kVoiceHandsFree, rate_index));
            const int rate = chain.rate();
            const auto change_db = [&](int degrees, uint32_t seed) {
                std::vector<Signal> heard = from(degrees, speech(rate, 2, seed, -26), rate);
                std::swap(heard[1], heard[2]);  // the chain's second input is the corner
                return level_db(chain.send(heard), rate, 1, 2) - level_db(without.send(heard), rate, 1, 2);
            };
            // This has to come before the talker: it is here that the chain learns the noise.
            // Without it the gains would still be held at 1 and the next check would prove
            // nothing.
            EXPECT_LT(change_db(outside, 1), -15) << rate << " Hz, from " << outside;
            EXPECT_NEAR(change_db(90, 2), 0, 1) << rate << " Hz, after " << outside;
        }
    }
}

TEST(HandsFreeBeam, FindsTheDirectionOfTheFrameAndOfEachBin)
{
    // The cosine is negative where the sound reaches microphone 1 or 2 before microphone 3, so 0
    // degrees gives -1 for the first pair and 90 degrees -1 for the second.
    for (const auto& [degrees, cos13, cos23] : {std::tuple{0, -1, 0}, {90, 0, -1}, {180, 1, 0}, {270, 0, 1}}) {
        Beam beam;
        beam.play(from(degrees, noise(16000, 0.1, 1, -30), 16000));
        // Works on the powers and cross-spectra that the last frame of the play has left in the
        // state.
        EXPECT_NEAR(Zelvo_Hfnr_Gcc_Angle(beam.state, 0, kParams.spacing13MetresQ15), cos13 * 32768, 700) << degrees;
        EXPECT_NEAR(Zelvo_Hfnr_Gcc_Angle(beam.state, 1, kParams.spacing23MetresQ15), cos23 * 32768, 700) << degrees;
        // Bin 200 is 6250 Hz, where the four samples between the microphones are 1.56 turns.
        // Without unwrapping the cosine would come out far too small.
        EXPECT_NEAR(beam.state->direction.cosinesQ15[0][200], cos13 * 32768, 1500) << "three turns unwrapped";
        // With a ratio of 0.5 noise is where cos13 < 0.5 * cos23. At 180 degrees that is 1 < 0, so
        // this direction passes as the talker's although it lies on the other side.
        EXPECT_EQ(beam.state->noiseFrame, degrees == 0 || degrees == 270);
    }
    // Bin 1 has a small positive phase of 0.01. A spacing of 511 makes 32767 * 512 / 511 = 32831,
    // one step too large for 16 bits; unless it is held at 32767 it would wrap to a negative
    // factor.
    const int32_t cross[] = {1000, 0, 1000, 10};
    int16_t cosines_q15[3];
    zelvo_Hfnr_PhaseUnwrapScale(cross, 2, 511, cosines_q15);
    EXPECT_GT(cosines_q15[2], 0) << "a spacing below 1.6 cm must not mirror the direction";
}

TEST(HandsFreeBeam, GivesUnityUntilItHasHeardNoiseAndWhenItIsOff)
{
    const std::vector<Signal> outside = from(0, noise(16000, 0.5, 1, -20), 16000);
    // Once the beam isn't asked for, and once it is but has no angle.
    for (const uint16_t switches : {0, kHfnrBeam | kHfnrNoAngle}) {
        AudioHfnrParams params = kParams;
        params.switches = switches;
        Beam off(params);
        // The earlier gain of 1000 must not come back: with the beam off the bins are set to 1
        // whatever they held.
        EXPECT_NEAR(off.play(outside, 1000), 0, 0.001);
        EXPECT_EQ(off.gains[kHfnrWord], 1);
    }
    Beam beam;
    // Twenty frames of the talker teach no noise, so the gains are still held at 1.
    EXPECT_NEAR(beam.play(from(90, noise(16000, 0.2, 1, -20), 16000)), 0, 0.001);
    // Four frames of noise, one fewer than it takes to let the gains go.
    EXPECT_NEAR(beam.play(from(0, noise(16000, 0.04, 1, -20), 16000)), 0, 0.001);
    EXPECT_LT(beam.play(outside), -30);
    EXPECT_EQ(beam.gains[kHfnrWord], 0) << "the AGC measures a loud noise before it is taken out";
    // Covers every frame of the three plays above, so it also changes when one of them is changed,
    // or when any step rounds differently.
    EXPECT_EQ(beam.checksum.value(), 786298646u) << "the same on every processor";
}

TEST(HandsFreeBeam, LowersOnlyWhatTheNoiseReducerLeftAndFollowsTheReference)
{
    std::vector<Signal> talker = from(90, noise(16000, 0.3, 2, -20), 16000);
    Beam beam;
    const std::vector<Signal> outside = from(0, noise(16000, 0.5, 1, -20), 16000);
    const double alone_db = beam.play(outside);
    // An earlier gain of 3277 is 0.1, or -20 dB. The beam's gain is lower than that, so it wins
    // and only its remainder is returned: g / 0.1, which is 20 dB higher.
    EXPECT_NEAR(beam.play(outside, 3277), alone_db + 20, 4);

    // Microphone 1 a little louder: against microphone 3 less of the beam seems lost.
    talker[0] = scaled(talker[0], 3);
    // The noise has been learnt above, so this measures the beam and not the gains' start at 1.
    const double against_first_db = beam.play(talker);
    beam.gains[kHfnrSwap] = 1;
    // The beam is now divided by the quieter microphone 3, so the quotient, and the gain with it,
    // is larger.
    EXPECT_GT(beam.play(talker), against_first_db + 1);
}

TEST(HandsFreeBeam, PassesTheTalkerAfterSilenceFullScaleAndFaultyMicrophones)
{
    const Signal loud = noise(16000, 0.5, 1, 10);
    const Signal none = silence(16000, 0.5);
    Beam beam;
    // Silence, overload from outside, the same sound in all three, a dead microphone 2, and sound
    // in microphone 2 alone. One beam goes through them all, so each starts from what the last has
    // left behind.
    for (const std::vector<Signal>& trouble : {std::vector{none, none, none},
                                               from(0, loud, 16000),
                                               {loud, loud, loud},
                                               {loud, none, delayed(loud, 4)},
                                               {none, loud, none}}) {
        beam.play(trouble);
        // Whatever the trouble has taught, the talker may lose no more than 1.5 dB.
        EXPECT_GT(beam.play(from(90, noise(16000, 0.3, 2, -26), 16000)), -1.5);
    }
    // A beam would put all its trust in the microphone that hears no noise.
    Beam two;
    // Microphone 2 is silent while the noise comes from the side of microphone 1, so its row of
    // the covariance holds next to nothing.
    two.play({loud, none, delayed(loud, 4)});
    // Now microphones 1 and 3 hear the sound at the same time, as they would the talker at 90
    // degrees.
    EXPECT_GT(two.play({loud, none, loud}), -1.5);
}

TEST(HandsFreeBeam, GivesGainsInRangeAtTheEndsOfEveryParameter)
{
    const Signal clipped = noise(16000, 0.1, 1, 30);
    // So faint that little more than the last bit of a sample moves, next to clipped noise and a
    // constant at the negative end.
    const Signal last_bit = noise(16000, 0.1, 2, -98);
    const Signal lowest(clipped.size(), -32768.0f);
    const std::vector<Signal> sounds[] = {from(0, clipped, 16000),
                                          from(180, clipped, 16000),
                                          {last_bit, clipped, lowest},
                                          {lowest, lowest, last_bit},
                                          {last_bit, last_bit, delayed(last_bit, 1)}};
    // The seed is fixed, so every run draws the same 24 records.
    Random random(1);
    const auto one_of = [&random](std::initializer_list<int> values) {
        return values.begin()[static_cast<size_t>(random.between(0, static_cast<double>(values.size())))];
    };
    int lowering_records = 0;
    for (int record = 0; record < 24; ++record) {
        AudioHfnrParams params{};
        params.switches = static_cast<uint16_t>(kHfnrBeam | one_of({0, kHfnrHighPass}));
        // Nothing, the least step, the spacing whose reciprocal just doesn't fit, and the largest
        // that is accepted.
        params.spacing13MetresQ15 = static_cast<uint16_t>(one_of({0, 1, 511, 9830}));
        params.spacing23MetresQ15 = static_cast<uint16_t>(one_of({0, 1, 511, 6554}));
        params.angleDegrees = static_cast<uint16_t>(one_of({0, 90, 180, 270, 359}));
        params.directionRatioQ14 = static_cast<uint16_t>(one_of({0, 16384}));
        params.floorDepthQ8 = static_cast<uint8_t>(one_of({0, 255}));
        params.gainFloorQ8 = static_cast<uint8_t>(one_of({0, 255}));
        params.angleOffsetDegreesQ5 = static_cast<int16_t>(one_of({-1440, 0, 1440}));
        // Even records run at 8 kHz, odd ones at 16 kHz. The sounds are the same samples, only cut
        // into frames of 80 instead of 160.
        Beam beam(params, static_cast<uint16_t>(record % 2));
        bool lowered = false;
        for (const std::vector<Signal>& sound : sounds) {
            // Unity stands twice in the list so that half of the draws leave the beam all the
            // room; an earlier gain of 0 or 1 leaves it next to none.
            lowered |= beam.play(sound, static_cast<int16_t>(one_of({0, 1, 32767, 32767}))) < -1;
            EXPECT_GE(std::ranges::min(beam.gains), 0) << "record " << record;
        }
        lowering_records += lowered ? 1 : 0;
    }
    // Gains of 1 throughout would pass the check of the range. More than 18 of the 24 records must
    // have been lowered by over 1 dB at least once.
    EXPECT_GT(lowering_records, 18) << "the beam has to have run";
}

TEST(HandsFreeBeam, PassesATalkerBetweenTheAxesAndHonoursTheOffset)
{
    // From 120 degrees: two samples late at microphone 1, and two early at a microphone 2 that is 5 cm away.
    const Signal source = noise(16000, 0.5, 2, -26);
    // Against microphone 3 that is two samples late and two early. Two samples are 0.043 m, which
    // is 0.086 * cos 60 and also 0.05 * sin 60.
    const std::vector<Signal> talker = {delayed(source, 4), source, delayed(source, 2)};
    const auto kept_db = [&](uint16_t spacing13_q15, int offset_degrees) {
        AudioHfnrParams params = kParams;
        params.spacing13MetresQ15 = spacing13_q15;
        params.spacing23MetresQ15 = 1627;
        params.angleDegrees = 120;
        params.angleOffsetDegreesQ5 = static_cast<int16_t>(32 * offset_degrees);
        Beam beam(params);
        // The beam has to have learnt the noise and left its start, or the talker would pass in
        // any case.
        EXPECT_LT(beam.play(from(0, noise(16000, 0.5, 1, -20), 16000)), -20);
        return beam.play(talker);
    };
    EXPECT_GT(kept_db(2818, 0), -0.3);
    // 1627 is 0.05 m. Turned by -30 degrees the pair sees the talker at 150 instead of 120, and
    // 0.05 * cos 30 is again 0.043 m.
    EXPECT_GT(kept_db(1627, -30), -0.3) << "a shorter pair that is turned sees the same delay";
    // Turned by +30 degrees the pair expects him at 90, without any delay, and he still comes two
    // samples late.
    EXPECT_LT(kept_db(1627, 30), -1) << "turned the other way it looks past the talker";
}

TEST(HandsFreeBeam, RefusesWhatIsOutOfRangeAndKeepsWhatItHad)
{
    using Params = AudioHfnrParams;
    // Each value is one step beyond its limit. The second case breaks two rules at once and must
    // report the angle, which is checked before the spacings.
    const std::pair<std::function<void(Params&)>, HfnrCode> cases[] = {
        {[](Params& p) { p.switches = 16; }, kHfnrSwitchesOutOfRange},
        {[](Params& p) { p.angleDegrees = 360, p.spacing13MetresQ15 = 9831; }, kHfnrAngleOutOfRange},
        {[](Params& p) { p.unusedAngle = 5761; }, kHfnrUnusedAngleOutOfRange},
        {[](Params& p) { p.spacing13MetresQ15 = 9831; }, kHfnrSpacingOutOfRange},
        {[](Params& p) { p.spacing23MetresQ15 = 6555; }, kHfnrSpacingOutOfRange},
        {[](Params& p) { p.directionRatioQ14 = 16385; }, kHfnrDirectionRatioOutOfRange},
        {[](Params& p) { p.unusedRatio = 16385; }, kHfnrUnusedRatioOutOfRange},
        {[](Params& p) { p.angleOffsetDegreesQ5 = -1441; }, kHfnrAngleOffsetOutOfRange}};
    Beam beam;
    for (const auto& [change, code] : cases) {
        Params params = kParams;
        change(params);
        EXPECT_EQ(AudioHfnrSetParams(beam.state, &params), code);
    }
    // A value in the unread field, which kParams has as 0, shows whether the call leaves it to the
    // caller.
    Params kept{};
    kept.unread = 7;
    ASSERT_EQ(AudioHfnrGetParams(beam.state, &kept), kHfnrOk);
    // Reads the byte and sets it to 0 in one go, so that the comparison of the whole block below
    // can succeed. It goes by way of bytes because a reference can't bind to a field of a packed
    // struct.
    EXPECT_EQ(std::exchange(reinterpret_cast<uint8_t*>(&kept)[offsetof(Params, unread)], 0), 7);
    // Shows as well that none of the refused blocks above was stored, not even in part.
    EXPECT_EQ(std::memcmp(&kept, &kParams, sizeof kept), 0);
    EXPECT_EQ(AudioHfnrInit(beam.state, 2), kHfnrBadBandIndex);

    const int16_t frame[160] = {};
    // Microphone 2 is missing too, but the scratch is checked first.
    EXPECT_EQ(AudioHfnrApply(beam.state, frame, nullptr, frame, beam.gains, nullptr, nullptr, nullptr), kHfnrNoScratch);
    EXPECT_EQ(AudioHfnrApply(beam.state, frame, nullptr, frame, beam.gains, nullptr, &beam.scratch, nullptr),
              kHfnrNoFrame);
    // Damages a guard by hand; the state is of no use to a later check that expects a frame to be
    // accepted.
    beam.state->workGuard = 0;
    EXPECT_EQ(AudioHfnrApply(beam.state, frame, frame, frame, beam.gains, nullptr, &beam.scratch, nullptr),
              kHfnrGuardDamaged);
    // Refused frames aren't counted, and the refused Init hasn't harmed the state.
    EXPECT_EQ(beam.state->frameCount, 0u);
}

TEST(HandsFreeBeam, PowersAndTablesHaveTheirValues)
{
    // The first bin has a small exact power, 9 + 16 = 25. The second is the largest a single word
    // can give, 2^62, which leaves no headroom.
    const int32_t spectrum[] = {3, -4, INT32_MIN, 0};
    int32_t mantissas[2];
    int8_t exponents[2];
    zelvo_Hfnr_Complex_Conj_MultSelf(spectrum, 2, 1, mantissas, exponents);
    // The exponent of 1 halves the spectrum and so quarters the power. Both results are exact, as
    // no bits are lost in the shift.
    EXPECT_EQ(std::ldexp(mantissas[0], -exponents[0]), 25.0 / 4);
    EXPECT_EQ(std::ldexp(mantissas[1], -exponents[1]), std::ldexp(1.0, 60));
    EXPECT_EQ(
        (std::vector<int>{zelvo_hfnr_mvdrWinCoef_16k[0], zelvo_hfnr_mvdrWinCoef_16k[128], zelvo_hfnr_phasic_diff[256]}),
        (std::vector{5, 32767, 18703}));
    const auto expect_hann = [](const auto& window_q15) {
        for (size_t n = 0; n < window_q15.size(); ++n) {
            // The window is counted from n + 1 over N + 1, so it has no zero at either end: the
            // first of 256 values is 5. One step of rounding is allowed.
            const double sine = std::sin(constmath::kPi * static_cast<double>(n + 1) / (window_q15.size() + 1));
            ASSERT_NEAR(window_q15[n], 32768 * sine * sine, 1) << n;
        }
    };
    expect_hann(zelvo_hfnr_mvdrWinCoef_16k);
    expect_hann(zelvo_hfnr_mvdrWinCoef_8k);
}

}  // namespace

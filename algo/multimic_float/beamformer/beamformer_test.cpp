// The beamformer and its direction finder before plane waves.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/common/test_tools.h"
#include "algo/multimic_float/test_rigs.h"

namespace {

using namespace multimic_rigs;
using namespace signals;

// Sends simulated plane waves through the whole module and checks what comes out: gains, angles,
// exact bits, error codes. heard_by_array turns sources with angles into one spectrum for each
// microphone and frame, and the Beamformer rig holds state, table, weights and spectra for the
// calls. Some tests reach into the state, for the angle of the last frame, a guard or the
// canceller's uncertainty, so they depend on its layout as well as on the interface.
int direction_of(const std::vector<Frames>& heard, int spacing_mm)
{
    const auto mics = static_cast<uint16_t>(heard[0].size());
    Beamformer beamformer(static_cast<int>(heard[0][0].size()), {mics, static_cast<uint16_t>(spacing_mm), 30, 30, 1});
    beamformer.run(heard);
    return beamformer.state()->direction.angle;
}

TEST(Beamformer, KeepsTheTalkerAndWeakensAnotherMoreWithTheCanceller)
{
    for (const auto& [mics, fft] : {std::pair<uint16_t, int>{4, 512}, {6, 512}, {6, 1024}}) {
        SCOPED_TRACE(testing::Message() << mics << " microphones, " << fft << " points");
        // They take turns, two seconds each.
        const auto turns = [](uint32_t seed) { return followed_by(speech(kRate, 2, seed, -26), silence(kRate, 2)); };
        // The talker speaks from 0 to 2 s and from 4 to 6 s, the other from 2 to 4 s and from 6 to
        // 8 s. Gains are measured in the second round, when the canceller has had 4 s to learn,
        // and from 0.1 s after each change of speaker.
        const Signal talker = followed_by(turns(1), turns(1));
        const Signal other = delayed(followed_by(turns(2), turns(3)), 2 * kRate);
        const Frames both = frames_of(mix(talker, other), fft);
        // The sector reaches from 60 to 120 degrees, so the talker at 90 lies inside and the other
        // at 30 outside.
        const auto heard = heard_by_array({{frames_of(talker, fft), 90}, {frames_of(other, fft), 30}}, mics, 0.035);

        const Frames fixed = Beamformer(fft, {mics, 35, 30, 30, 0}).run(heard);
        const Frames cancelled = Beamformer(fft, {mics, 35, 30, 30, 1}).run(heard);
        EXPECT_NEAR(gain_db(both, fixed, 4.1, 5.9), 0, 0.1);
        EXPECT_NEAR(gain_db(both, cancelled, 4.1, 5.9), 0, 0.5);
        // Below 1 kHz so short an array hears all directions nearly alike.
        const double fixed_db = gain_db(both, fixed, 6.1, 8, 1000, 7000);
        EXPECT_LT(fixed_db, -6);
        EXPECT_LT(gain_db(both, cancelled, 6.1, 8, 1000, 7000), fixed_db - 10);
    }
}

TEST(Beamformer, FindsTheDirectionOfATalkerInNoise)
{
    const struct {
        int mics, spacing_mm, fft;
    } arrays[] = {{4, 35, 512}, {6, 35, 512}, {6, 35, 1024}, {4, 70, 1024}, {6, 20, 512}};
    for (const auto& array : arrays) {
        const Frames talker = frames_of(speech(kRate, 0.25, 5, -20), array.fft);
        for (int degrees = 45; degrees <= 135; degrees += 15) {
            auto heard = heard_by_array({{talker, 1.0 * degrees}}, array.mics, array.spacing_mm / 1e3);
            // Seeded anew for each angle, so a failing case can be run alone with the same noise.
            // The draws go on from microphone to microphone, which makes the hiss differ between
            // them; equal hiss would act like a source at broadside.
            Random hiss(1);
            for (Frames& microphones : heard) {
                for (Spectrum& bins : microphones) {
                    std::ranges::for_each(bins, [&](float& x) { x += static_cast<float>(300 * hiss.normal()); });
                }
            }
            EXPECT_NEAR(direction_of(heard, array.spacing_mm), degrees, 5) << array.mics << " at " << array.spacing_mm;
        }
    }
}

TEST(Beamformer, FindsTheKnownAnglesInTheFirstFrame)
{
    // Microphones, true angle, angle found. The results are pinned exactly, including the degree
    // by which 45 and 135 are missed towards broadside.
    const int cases[][3] = {{6, 45, 46}, {6, 60, 60}, {6, 90, 90}, {6, 120, 120}, {4, 60, 60}, {4, 135, 134}};
    for (const auto& [mics, degrees, found] : cases) {
        EXPECT_EQ(direction_of(heard_by_array({{{flat_spectrum(512, 1000)}, 1.0 * degrees}}, mics, 0.035), 35), found);
    }
}

TEST(Beamformer, ItsSplineReproducesACubic)
{
    // Its second derivative isn't zero at the ends, so a spline with natural ends would fail here.
    // Four points are the fewest that fix a cubic.
    const auto cubic = [](float x) { return ((0.01f * x - 0.2f) * x + x) * x - 3; };
    for (const int count : {4, 6, 20}) {
        std::vector<float> values(count);
        std::vector<float> c(4 * (count - 1));
        std::ranges::generate(values, [&, x = 0.0f]() mutable { return cubic(x++); });
        splinepp(values.data(), count, c.data());
        for (int n = count - 1, i = 0; i < n; ++i) {
            // The coefficients lie by power, highest first, with n intervals in each group.
            // Halfway through an interval the powers of 0.5 are 1/8, 1/4 and 1/2.
            EXPECT_NEAR(c[i] / 8 + c[n + i] / 4 + c[2 * n + i] / 2 + c[3 * n + i], cubic(i + 0.5f), 1e-3);
        }
    }
}

TEST(Beamformer, MatchesLevelsToTheThirdMicrophoneAndWritesEachKindOfOutput)
{
    Frames microphones;
    for (const float level : {1.0f, 2.0f, 3.0f, 4.0f}) {
        microphones.push_back(flat_spectrum(512, 1000 * level, 500 * level));
    }
    // The beams' weights are 0.5, 0.25 and 0.25 j; odd bins belong to the longer transform alone.
    std::vector<float> table(2 * 3 * 4 * kSteeringBins, kNoNumber);
    // Real parts of the three beams, then imaginary parts. Filling every second entry leaves
    // kNoNumber in the odd bins, which a transform of 512 points must not read.
    const float of_rows[] = {0.5f, 0.25f, 0, 0, 0, 0.25f};
    for (size_t i = 0; i < table.size(); i += 2) {
        table[i] = of_rows[i / (4 * kSteeringBins)];
    }
    // Matched to the third microphone, all four hear 3000 + 1500j. The beams are then 4 * 0.5, 4 *
    // 0.25 and, conjugated, 4 * -0.25j times that: 6000 + 3000j, 3000 + 1500j and 1500 - 3000j.
    // Stereo averages the outer two with the middle one. Spectra that aren't outputs keep their
    // input, such as 2000 + 1000j at the second microphone.
    const std::pair<int32_t, std::vector<float>> cases[] = {{kBeamformCentre, {3000, 1500, 2000, 1000, 3000, 1500}},
                                                            {kBeamformStereo, {4500, 2250, 2250, -750, 3000, 1500}},
                                                            {kBeamformAllBeams, {6000, 3000, 3000, 1500, 1500, -3000}}};
    for (const auto& [output, expected] : cases) {
        Beamformer beamformer(512, {4, 35, 30, 30, 0});
        ASSERT_EQ(beamformer.set({4, 35, 30, 30, 0}, table), 0);
        ASSERT_EQ(beamformer.apply(microphones, output), 0);
        for (size_t i = 0; i < expected.size(); ++i) {
            // Looks at bin 255, the last of this transform, where a wrong stride or length would
            // show.
            EXPECT_NEAR(beamformer.spectra[i / 2][510 + i % 2], expected[i], 0.01) << output << ", " << i;
        }
    }
}

TEST(Beamformer, StaysFiniteWithAnyGeometryWeightAndInput)
{
    const Frames voice = frames_of(speech(kRate, 0.3, 1, -3), 512);
    for (const uint16_t spacing_mm : {0, 3, 43, 200}) {
        // At 0 the canceller may not learn, at 1 it may in full, so both ways through its
        // adaptation meet the extreme input.
        for (const float weight : {0.0f, 1.0f}) {
            Beamformer beamformer(512, {6, spacing_mm, 30, 30, 1});
            std::ranges::fill(beamformer.weights, weight);
            auto heard = heard_by_array({{voice, 20}}, 6, spacing_mm / 1e3);
            // Silence comes first, so that levels and powers start from zero before the voice sets
            // in; the loud frames follow it.
            heard.insert(heard.begin(), 5, Frames(6, flat_spectrum(512, 0)));
            heard.insert(heard.end(), 10, Frames(6, flat_spectrum(512, 1.6e7f)));
            // Microphone 0 falls silent, then microphone 2, the one to which the levels of the
            // others are matched.
            for (const int dead : {0, 2}) {
                heard.insert(heard.end(), 5, Frames(6, voice[10]));
                std::for_each(heard.end() - 5, heard.end(), [&](Frames& mics) { mics[dead] = flat_spectrum(512, 0); });
            }
            const Frames out = beamformer.run(heard);
            EXPECT_TRUE(all_finite(out)) << spacing_mm << " mm, weight " << weight;
            // Looks inside as well, since an uncertainty that has run away need not show in the
            // output yet.
            EXPECT_TRUE(std::isfinite(beamformer.state()->cancelling[0].uncertainty[10]));
        }
    }
}

TEST(Beamformer, GivesTheSameBitsOnEveryProcessor)
{
    const Frames talker = frames_of(speech(kRate, 2, 1, -20), 512);
    const Frames fan = frames_of(noise(kRate, 2, 2, -40), 512);
    Crc32 crc;
    // One source lies inside the sector of 60 to 120 degrees and one outside. The checksum covers
    // the exact floats, so even a sum taken in another order can change it.
    for (const auto& bins :
         Beamformer(512, {6, 35, 30, 30, 1}).run(heard_by_array({{talker, 80}, {fan, 150}}, 6, 0.035))) {
        std::ranges::for_each(bins, [&](float x) { crc.add(x); });
    }
    EXPECT_EQ(crc.value(), 0xDACD9D8Eu);
}

TEST(Beamformer, ReturnsItsParametersAndKeepsThemAfterARefusal)
{
    Beamformer beamformer(512, {4, 35, 30, 30, 0});
    const std::vector<float> table = steering_for(6, 0.035);
    alignas(8) BeamformParams read{};
    for (uint16_t spacing_mm = 0; spacing_mm <= 200; ++spacing_mm) {
        ASSERT_EQ(beamformer.set({6, spacing_mm, 90, 45, 1}, table), 0);
        ASSERT_EQ(AudioBeamformGetParams(beamformer.state(), &read), 0);
        // The plus makes a copy: a member of a packed struct can't be bound to the reference that
        // the macro takes.
        EXPECT_EQ(+read.spacingMm, spacing_mm);
    }
    // Most of these calls break two rules at once, which pins the order of the checks as well as
    // the codes.
    EXPECT_EQ(beamformer.set({5, 201, 30, 30, 0}, table), kBeamformBadMicCount);
    EXPECT_EQ(beamformer.set({4, 201, 91, 30, 0}, table), kBeamformSpacingOutOfRange);
    EXPECT_EQ(beamformer.set({4, 35, 0xFFFF, 91, 0}, table), kBeamformSectorBelowOutOfRange);
    EXPECT_EQ(beamformer.set({4, 35, 30, 91, 2}, table), kBeamformSectorAboveOutOfRange);
    EXPECT_EQ(beamformer.set({4, 35, 30, 30, 2}, table), kBeamformSwitchOutOfRange);
    EXPECT_EQ(beamformer.set({4, 35, 30, 30, 0}, {}), kBeamformNoSteering);
    // The parameters of the last accepted call, with 6 microphones, must have outlived the
    // refusals.
    ASSERT_EQ(AudioBeamformGetParams(beamformer.state(), &read), 0);
    EXPECT_THAT((std::array{+read.micCount, +read.sectorBelowDeg, +read.sectorAboveDeg}),
                testing::ElementsAre(6, 90, 45));
}

TEST(Beamformer, RefusesBadCalls)
{
    Beamformer beamformer(512, {4, 35, 30, 30, 1});
    BeamformState* const state = beamformer.state();
    const Frames four(4, flat_spectrum(512, 1));
    EXPECT_EQ(beamformer.apply(Frames(2, flat_spectrum(512, 1))), kBeamformNoSpectrum);
    EXPECT_EQ(beamformer.apply(four, 0), kBeamformUnknownOutput);
    EXPECT_EQ(beamformer.apply(four, 4), kBeamformUnknownOutput);
    // Three pointers are null, and the spectra are reported because they are checked first.
    EXPECT_EQ(AudioBeamformApply(state, nullptr, nullptr, 1, nullptr), kBeamformNoSpectra);
    state->guard4 = 0;
    EXPECT_EQ(beamformer.apply(four), kBeamformGuardBroken);

    EXPECT_EQ(AudioBeamformInit(nullptr, 512), kBeamformInitNoState);
    EXPECT_EQ(AudioBeamformInit(shifted(state, 4), 512), kBeamformInitStateMisaligned);
    EXPECT_EQ(AudioBeamformInit(state, 256), kBeamformUnknownFftLength);
    // Also repairs the broken guard. The state is back to initialised, so the parameters set
    // before are gone and both calls below are refused.
    ASSERT_EQ(AudioBeamformInit(state, 512), 0);
    alignas(8) BeamformParams read{};
    EXPECT_EQ(AudioBeamformGetParams(state, &read), kBeamformGetWithoutParams);
    EXPECT_EQ(beamformer.apply(four), kBeamformApplyWithoutParams);
    std::ranges::fill(beamformer.memory, 0);
    EXPECT_EQ(beamformer.set({4, 35, 30, 30, 0}, steering_for(4, 0.035)), kBeamformNotInitialised);
}

TEST(Beamformer, TellsTheMagnitudesAtTheMainMicrophone)
{
    Beamformer beamformer(512, {4, 35, 30, 30, 1});
    ASSERT_EQ(beamformer.apply(Frames(4, flat_spectrum(512, 3000, -4000))), 0);
    // The stored spectrum is calibrated to the weighted sum of all four, whose weights begin at 0.15.
    constexpr float kFirstFrameWeight = 4 * 0.9f * 0.15f + 0.1f;
    std::vector<float> magnitudes(512);
    zelvo_qel_tv_doa_GetMicDataMag(&beamformer.state()->direction, magnitudes.data());
    EXPECT_NEAR(magnitudes[1], kFirstFrameWeight * 5000, 1);
    EXPECT_NEAR(magnitudes[255], kFirstFrameWeight * 5000, 1);
    // A transform of 512 points has bins 0 to 255; beyond them the magnitudes are 0.
    EXPECT_EQ(magnitudes[260], 0);
}

}  // namespace

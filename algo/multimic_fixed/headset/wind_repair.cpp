// Wind seldom hits both microphones alike. A windy bin is taken from the other microphone, or
// turned down to its level; with wind at both, to what they have in common. Noise at the floor's
// level fills the holes. Harmonics are left alone.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/comfort_noise.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;
using namespace mmhes;

namespace {

// Repairs the spectra of both microphones by the regions, coherence and harmonics that the
// detection left in MmhesWind. AudioMmhesWnrPro first turns down the second microphone and
// measures it anew, so that the main one is compared with, and filled from, the lowered spectrum.
// The main spectrum is then repaired if the wind is incoherent, and both get comfort noise in
// proportion to what they lost. Spectra and magnitudes are separate arrays: the repairs change the
// spectra alone, and the magnitudes stay old until they are computed again.
constexpr int32_t kLeastRatioQ15 = q15(0.01);
constexpr int32_t kMostHarmonicRatioQ15 = qn(4, 15);
constexpr int32_t kCoherenceKeepQ15 = q15(0.96);
constexpr int32_t kLeastRepairGainQ15 = q15(0.1);  // as far as the comfort noise goes

// Can the second microphone stand in?
constexpr int kCalmBins = 10;           // with fewer windy bins it always can
constexpr int kNarrowWindBins = 32;     // up to here its wind counts as repaired
constexpr int64_t kDullMainRatio = 25;  // second over main from 2 to 4 kHz, where the main one is covered

// A storm at the main microphone alone.
constexpr int kStormBins = 96;
constexpr int32_t kStormDbQ15 = db_q15(-10);
constexpr int32_t kCalmDbQ15 = db_q15(-20);

// The second microphone replaces the lowest kHz for a while when it has the voice and the main one the wind.
constexpr int kSubstitutionWindyBins = 15;
constexpr int kSubstitutionHarmonicLead = 3;
constexpr int kSubstitutionEvidence = 6;  // frames
constexpr int kSubstitutionFall = -3;
constexpr int16_t kSubstitutionFrames = 99;

struct Work {
    int32_t secondBefore[kWindBins];
    int32_t mainAfter[kWindBins];
    int32_t gainsQ15[kWindBins];
    // Room for kWindBins phases of 16 bits, two to a word.
    int32_t comfort[kWindBins / 2];
};

// Points to the caller's arrays, so secondMagnitude shows the lowered values once AudioMmhesWnrPro
// has measured the second spectrum again. The two harmonic counts are taken once, when the frame
// is set up.
struct Frame {
    MmhesWind& wind;
    int32_t* main;
    int32_t* second;
    const int32_t* mainMagnitude;
    const int32_t* secondMagnitude;
    const int16_t* harmonics;
    int mainHarmonicBins;
    int secondHarmonicBins;

    bool harmonic(int k) const { return harmonics[k] != 0 || wind.secondHarmonics[k] != 0; }
    bool coherent(int k) const { return wind.coherenceQ15[k] > kMmhesMostIncoherentQ15; }
    int32_t main_over_second_q15(int k) const
    {
        return std::max(divide_q(mainMagnitude[k], secondMagnitude[k], 15), kLeastRatioQ15);
    }
    // The second microphone's bin, no louder than the main one's.
    void take_from_second(int k, int32_t* to) const
    {
        // With 500 at the main microphone and 2000 at the second, the gain is 0.25; with 3000 and
        // 2000 the bin is taken as it is. The least ratio of 0.01 is the exception to the limit: 1
        // against 1000 gives 10.
        scale(k, second, std::min(main_over_second_q15(k), kOneQ15), to);
    }

    static void scale(int k, const int32_t* from, int32_t gain_q15, int32_t* to)
    {
        to[2 * k] = scale_q15(from[2 * k], gain_q15);
        to[2 * k + 1] = scale_q15(from[2 * k + 1], gain_q15);
    }
};

void turn_down_second(const Frame& f)
{
    for (int k = 0; k < kWindBins; ++k) {
        if (f.wind.second.region[k] != 0 && !f.harmonic(k) && !f.coherent(k) &&
            f.secondMagnitude[k] > f.mainMagnitude[k]) {
            f.take_from_second(k, f.second);
        }
    }
}

// Compares the two over the second microphone's windy bins alone. Below ten such bins the sums
// don't matter; from ten up, equal sums count as not calmer.
bool second_is_calmer(const Frame& f)
{
    const bool narrow = f.wind.second.windyBins <= kNarrowWindBins;
    int32_t main_sum = 0;
    int32_t second_sum = 0;
    for (int k = 0; k < kWindBins; ++k) {
        if (f.wind.second.region[k] != 0) {
            const bool repaired = narrow && !f.harmonic(k) && !f.coherent(k);
            const int32_t second = repaired ? std::min(f.mainMagnitude[k], f.secondMagnitude[k]) : f.secondMagnitude[k];
            // Shifted down before the sum, which leaves room in 32 bits for many loud bins.
            main_sum = add32(main_sum, f.mainMagnitude[k] >> kMmhesExponent);
            second_sum = add32(second_sum, second >> kMmhesExponent);
        }
    }
    return f.wind.second.windyBins < kCalmBins || second_sum < main_sum;
}

bool main_is_dull(const Frame& f)
{
    int64_t sum_q15 = 0;
    for (int k = kBinAt2kHz; k < kWindBins; ++k) {
        sum_q15 += divide_q(f.secondMagnitude[k], f.mainMagnitude[k], 15);
    }
    // Tests the mean of the ratios without dividing: their sum against 25 times the number of
    // bins. Being a mean of ratios, it can be carried by a few bins where the main microphone has
    // almost nothing.
    return sum_q15 >= kDullMainRatio * (kWindBins - kBinAt2kHz) * kOneQ15;
}

bool storm_at_main_alone(const Frame& f)
{
    return f.wind.main.windyBins > kStormBins && f.wind.main.levelDbQ15 > kStormDbQ15 &&
           f.wind.second.levelDbQ15 < kCalmDbQ15 && f.mainHarmonicBins == 0 && f.secondHarmonicBins == 0;
}

void repair_main_from_second(const Frame& f)
{
    // In a storm at the main microphone alone, coherent bins are replaced too; otherwise they are
    // spared if enough bins below 2 kHz are coherent.
    const bool spare_coherent = !storm_at_main_alone(f) && hears_a_common_source(f.wind);
    for (int k = 0; k < kWindBins; ++k) {
        if (f.wind.main.region[k] == 0 || f.harmonics[k] != 0) {
            continue;
        }
        if (f.wind.secondHarmonics[k] != 0) {
            // The voice is weaker at the second microphone, so a harmonic may be raised.
            const int32_t ratio_q15 = f.main_over_second_q15(k);
            // A ratio of 3 raises the second's harmonic threefold, to the main one's level. At 4
            // or more the main bin is taken to be mostly wind, and the harmonic comes over at its
            // own level.
            Frame::scale(k, f.second, ratio_q15 < kMostHarmonicRatioQ15 ? ratio_q15 : kOneQ15, f.main);
        } else if (!(spare_coherent && f.coherent(k))) {
            f.take_from_second(k, f.main);
        }
    }
}

void turn_down_main(const Frame& f)
{
    for (int k = 0; k < kBinAt2kHz; ++k) {
        if (f.wind.main.region[k] != 0 && !f.harmonic(k)) {
            // The slow coherence is the gain: at 0.25 the bin drops by 12 dB. It must have been
            // brought up to date for this frame first.
            Frame::scale(k, f.main, f.wind.slowCoherenceQ15[k], f.main);
        }
    }
}

void substitute_lowest_bins(const Frame& f, bool dull_main)
{
    MmhesWind& wind = f.wind;
    // The lead must be more than three: 2 harmonic bins against 6 will do, 2 against 5 won't.
    const bool wanted = !dull_main && wind.main.windyBins > kSubstitutionWindyBins &&
                        wind.second.windyBins < kSubstitutionWindyBins &&
                        f.mainHarmonicBins + kSubstitutionHarmonicLead < f.secondHarmonicBins;
    count_by(wind.substitutionEvidence, wanted ? 1 : kSubstitutionFall);
    // From zero, six wanted frames in a row start the substitution, and an unwanted one costs
    // three. Once the evidence is gone, the frames run down from 99 by one each, even if the main
    // microphone turns dull meanwhile.
    count_by(wind.substitutionFrames, wind.substitutionEvidence >= kSubstitutionEvidence ? kSubstitutionFrames : -1,
             kSubstitutionFrames);
    if (wind.substitutionFrames > 0) {
        std::copy_n(f.second, 2 * kBinAt1kHz, f.main);
    }
}

void repair_main(const Frame& f)
{
    const bool dull_main = main_is_dull(f);
    if (second_is_calmer(f) && !dull_main) {
        repair_main_from_second(f);
    } else {
        turn_down_main(f);
    }
    substitute_lowest_bins(f, dull_main);
}

// `magnitude` gets the result's; it may be `before` or `after`.
void fill_holes(MmhesWind& wind, const int32_t* before, const int32_t* after, int32_t* spectrum, int32_t* magnitude,
                Work& work)
{
    // The gains must be ready before the last step here writes `magnitude`, which may overwrite
    // either of the two inputs.
    AudioCommonVecvec2iLdivideQ(after, before, 15, kWindBins, work.gainsQ15);
    for (int32_t& gain_q15 : work.gainsQ15) {
        gain_q15 = std::max(gain_q15, kLeastRepairGainQ15);
    }
    AudioMmhesWnrComfortNoise(&wind, spectrum, work.gainsQ15, work.comfort);
    AudioCommonQuickAmplitude(spectrum, kWindBins, 0, magnitude);
}

}  // namespace

void AudioMmhesWnrComfortNoise(MmhesWind* wind, int32_t* spectrum, const int32_t* gains_q15, int32_t* work)
{
    auto& phases = work_as<int16_t[kWindBins]>(work);
    // A phase is drawn for every bin, needed or not, so the random sequence doesn't depend on the
    // gains. The seed serves both microphones, main first.
    wind->seed = AudioCommonRand(wind->seed, kWindBins, phases);
    for (int k = 0; k < kWindBins; ++k) {
        const int32_t lost_q15 = kOneQ15 - scale_q15(gains_q15[k], gains_q15[k]);
        if (lost_q15 > 0) {
            // Fills up the lost power. A gain of 0.6 keeps 0.36 of it and loses 0.64, so noise at
            // 0.8 of the floor is added. The root of 2 * 20971 is about 204.8, which in Q16 and
            // shifted by 9 gives 26214, or 0.8 in Q15.
            const int32_t magnitude = scale_q15(wind->floor[k], sqrt32_q16(2 * lost_q15) >> 9);
            int32_t cosine_q31;
            // The shift spreads the 16-bit phase over a full turn of 32 bits; the sign bits of a
            // negative phase fall off at the top.
            const int32_t sine_q31 = AudioCommonSincos(static_cast<uint32_t>(phases[k]) << 16, &cosine_q31);
            spectrum[2 * k] = add32(spectrum[2 * k], mul_q31(magnitude, cosine_q31));
            spectrum[2 * k + 1] = add32(spectrum[2 * k + 1], mul_q31(magnitude, sine_q31));
        }
    }
}

void AudioMmhesWnrPro(AudioMmhesState* state, AudioCommonState* /*common*/, int32_t* main, int32_t* second,
                      int32_t* main_magnitude, int32_t* second_magnitude, const int16_t* harmonics, int16_t /*unused*/,
                      int32_t* work)
{
    MmhesWind& wind = state->wind;
    Work& own = work_as<Work>(work);
    const Frame frame = {wind,
                         main,
                         second,
                         main_magnitude,
                         second_magnitude,
                         harmonics,
                         count_flags(harmonics, 0, kWindBins),
                         count_flags(wind.secondHarmonics, 0, kWindBins)};

    // Kept because second_magnitude is overwritten two steps on, while fill_holes needs the level
    // before the loss.
    std::copy_n(second_magnitude, kWindBins, own.secondBefore);
    turn_down_second(frame);
    AudioCommonQuickAmplitude(second, state->bins + 1, 0, second_magnitude);

    for (int k = 0; k < kMmhesWindSmoothedBins; ++k) {
        wind.slowCoherenceQ15[k] =
            static_cast<int16_t>(per_bin::smoothed(wind.slowCoherenceQ15[k], wind.coherenceQ15[k], kCoherenceKeepQ15));
    }
    if (wind.incoherent) {
        repair_main(frame);
    }

    AudioCommonQuickAmplitude(main, kWindBins, 0, own.mainAfter);
    fill_holes(wind, main_magnitude, own.mainAfter, main, main_magnitude, own);
    fill_holes(wind, own.secondBefore, second_magnitude, second, second_magnitude, own);
}

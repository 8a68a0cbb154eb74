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

constexpr int kOneKhzBin = 32;
constexpr int kTwoKhzBin = 64;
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
constexpr int kSubstitutionEvidence = 6;
constexpr int16_t kSubstitutionFrames = 99;

struct Work {
    int32_t second_before[kWindBins];
    int32_t main_after[kWindBins];
    int32_t gains_q15[kWindBins];
    int32_t comfort[kWindBins / 2];
};

struct Frame {
    MmhesWind& wind;
    int32_t* main;
    int32_t* second;
    const int32_t* main_magnitude;
    const int32_t* second_magnitude;
    const int16_t* harmonics;
    int main_harmonic_bins;
    int second_harmonic_bins;

    bool harmonic(int k) const { return harmonics[k] != 0 || wind.second_harmonics[k] != 0; }
    bool coherent(int k) const { return wind.coherence_q15[k] > kMmhesMostIncoherentQ15; }
    int32_t main_over_second_q15(int k) const
    {
        return std::max(divide_q(main_magnitude[k], second_magnitude[k], 15), kLeastRatioQ15);
    }
    // The second microphone's bin, no louder than the main one's.
    void take_from_second(int k, int32_t* to) const
    {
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
            f.second_magnitude[k] > f.main_magnitude[k]) {
            f.take_from_second(k, f.second);
        }
    }
}

bool second_is_calmer(const Frame& f)
{
    const bool narrow = f.wind.second.windy_bins <= kNarrowWindBins;
    int32_t main_sum = 0;
    int32_t second_sum = 0;
    for (int k = 0; k < kWindBins; ++k) {
        if (f.wind.second.region[k] != 0) {
            const bool repaired = narrow && !f.harmonic(k) && !f.coherent(k);
            const int32_t second =
                repaired ? std::min(f.main_magnitude[k], f.second_magnitude[k]) : f.second_magnitude[k];
            main_sum = add32(main_sum, f.main_magnitude[k] >> kMmhesExponent);
            second_sum = add32(second_sum, second >> kMmhesExponent);
        }
    }
    return f.wind.second.windy_bins < kCalmBins || second_sum < main_sum;
}

bool main_is_dull(const Frame& f)
{
    int64_t sum_q15 = 0;
    for (int k = kTwoKhzBin; k < kWindBins; ++k) {
        sum_q15 += divide_q(f.second_magnitude[k], f.main_magnitude[k], 15);
    }
    return sum_q15 >= kDullMainRatio * (kWindBins - kTwoKhzBin) * kOneQ15;
}

bool storm_at_main_alone(const Frame& f)
{
    return f.wind.main.windy_bins > kStormBins && f.wind.main.level_db_q15 > kStormDbQ15 &&
           f.wind.second.level_db_q15 < kCalmDbQ15 && f.main_harmonic_bins == 0 && f.second_harmonic_bins == 0;
}

void repair_main_from_second(const Frame& f)
{
    const bool spare_coherent = !storm_at_main_alone(f) && hears_a_common_source(f.wind);
    for (int k = 0; k < kWindBins; ++k) {
        if (f.wind.main.region[k] == 0 || f.harmonics[k] != 0) {
            continue;
        }
        if (f.wind.second_harmonics[k] != 0) {
            // The voice is weaker at the second microphone, so a harmonic may be raised.
            const int32_t ratio_q15 = f.main_over_second_q15(k);
            Frame::scale(k, f.second, ratio_q15 < kMostHarmonicRatioQ15 ? ratio_q15 : kOneQ15, f.main);
        } else if (!(spare_coherent && f.coherent(k))) {
            f.take_from_second(k, f.main);
        }
    }
}

void turn_down_main(const Frame& f)
{
    for (int k = 0; k < kTwoKhzBin; ++k) {
        if (f.wind.main.region[k] != 0 && !f.harmonic(k)) {
            Frame::scale(k, f.main, f.wind.slow_coherence_q15[k], f.main);
        }
    }
}

void substitute_lowest_bins(const Frame& f, bool dull_main)
{
    MmhesWind& wind = f.wind;
    const bool wanted = !dull_main && wind.main.windy_bins > kSubstitutionWindyBins &&
                        wind.second.windy_bins < kSubstitutionWindyBins &&
                        f.main_harmonic_bins + kSubstitutionHarmonicLead < f.second_harmonic_bins;
    count_by(wind.substitution_evidence, wanted ? 1 : -3);
    count_by(wind.substitution_frames, wind.substitution_evidence >= kSubstitutionEvidence ? kSubstitutionFrames : -1,
             kSubstitutionFrames);
    if (wind.substitution_frames > 0) {
        std::copy_n(f.second, 2 * kOneKhzBin, f.main);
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
    AudioCommonVecvec2iLdivideQ(after, before, 15, kWindBins, work.gains_q15);
    for (int32_t& gain_q15 : work.gains_q15) {
        gain_q15 = std::max(gain_q15, kLeastRepairGainQ15);
    }
    AudioMmhesWnrComfortNoise(&wind, spectrum, work.gains_q15, work.comfort);
    AudioCommonQuickAmplitude(spectrum, kWindBins, 0, magnitude);
}

}  // namespace

void AudioMmhesWnrComfortNoise(MmhesWind* wind, int32_t* spectrum, const int32_t* gains_q15, int32_t* work)
{
    auto& phases = work_as<int16_t[kWindBins]>(work);
    wind->seed = AudioCommonRand(wind->seed, kWindBins, phases);
    for (int k = 0; k < kWindBins; ++k) {
        const int32_t lost_q15 = kOneQ15 - scale_q15(gains_q15[k], gains_q15[k]);
        if (lost_q15 > 0) {
            const int32_t magnitude = scale_q15(wind->floor[k], sqrt32_q16(2 * lost_q15) >> 9);
            int32_t cosine_q31;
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
                         flagged(harmonics, kWindBins),
                         flagged(wind.second_harmonics, kWindBins)};

    std::copy_n(second_magnitude, kWindBins, own.second_before);
    turn_down_second(frame);
    AudioCommonQuickAmplitude(second, state->bins + 1, 0, second_magnitude);

    for (int k = 0; k < kMmhesWindSmoothedBins; ++k) {
        wind.slow_coherence_q15[k] =
            static_cast<int16_t>(follow_q15(wind.slow_coherence_q15[k], wind.coherence_q15[k], kCoherenceKeepQ15));
    }
    if (wind.incoherent) {
        repair_main(frame);
    }

    AudioCommonQuickAmplitude(main, kWindBins, 0, own.main_after);
    fill_holes(wind, main_magnitude, own.main_after, main, main_magnitude, own);
    fill_holes(wind, own.second_before, second_magnitude, second, second_magnitude, own);
}

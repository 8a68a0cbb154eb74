// A wrong shift leaves a canceller that runs and does nothing. Here the stages are held
// against their formulas in double precision and in units of samples, all through a call.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <complex>
#include <numeric>
#include <valarray>

#include "algo/aec_fixed/measures.h"
#include "algo/aec_fixed/test_canceller.h"

namespace {

using Complex = std::complex<double>;
using Bins = std::valarray<Complex>;
using Reals = std::valarray<double>;

// std::norm is the squared magnitude, not the magnitude: 3 + 4i gives 25.
Reals power_of(const Bins& bins)
{
    Reals power(bins.size());
    std::transform(std::begin(bins), std::end(bins), std::begin(power), [](Complex z) { return std::norm(z); });
    return power;
}

// `keep` is the weight of the old value: with 0.9, an average of 100 and a fresh 200 give 110.
// Averages that start from zero approach their level only gradually.
void smooth(Reals& average, const Reals& fresh, double keep)
{
    average = keep * average + (1 - keep) * fresh;
}

// The transform of an even sequence, given and returned as its first n + 1 values.
Reals even_transform(const Reals& half)
{
    // The full sequence has 2n values, of which the second half mirrors the first. Transforming
    // twice gives the input times 2n, which callers divide out.
    const size_t n = half.size() - 1;
    Reals cosine(2 * n), out(n + 1);
    for (size_t i = 0; i < 2 * n; ++i) {
        cosine[i] = std::cos(constmath::kPi * static_cast<double>(i) / static_cast<double>(n));
    }
    for (size_t k = 0; k <= n; ++k) {
        for (size_t i = 0; i <= n; ++i) {
            // Values 0 and n occur once in the full sequence and the others twice. With n = 2, {1,
            // 2, 3} stands for 1, 2, 3, 2 and gives 1 + 4 + 3 = 8 at k = 0. The mask wraps the
            // angle to one period, so 2n must be a power of two.
            out[k] += (i % n == 0 ? 1 : 2) * half[i] * cosine[(i * k) & (2 * n - 1)];
        }
    }
    return out;
}

// Runs a whole call through the canceller at each rate. After each frame a test's callback repeats
// a stage in double precision from the same spectra and compares. The references start from zero
// with the call, so they must be updated in each frame that the stage sees, even when nothing is
// compared.
class FixedAecScales : public testing::TestWithParam<int16_t> {
protected:
    // The second states in the tests below use this tuning too, so that they agree with the
    // canceller whose spectra they take.
    static AudioAecTuning nlms_alone()
    {
        AudioAecTuning tuning = TestAec::plain_tuning();
        tuning.kalmanAlways = 0;
        tuning.nlmsStepMode = 1;  // so that the limit acts
        return tuning;
    }

    // The callbacks hold references to the test's locals, which have to outlive the run.
    void play(std::function<void()> after_frame)
    {
        const TestCall call(aec.rate());
        aec.after_frame = std::move(after_frame);
        aec.run(call.mic, call.far_end);
    }

    // The words alternate between real and imaginary parts, with `bits` fraction bits.
    Bins bins(const int32_t* words, int bits) const
    {
        Bins out(n);
        for (size_t k = 0; k < n; ++k) {
            out[k] = {std::ldexp(words[2 * k], -bits), std::ldexp(words[2 * k + 1], -bits)};
        }
        return out;
    }
    Bins bins(const int32_t* words) { return bins(words, aec->specExp); }
    // Squaring doubles the exponent. If specExp were 7, a word of 128 would be 1.0 and its power,
    // 16384, would also have to come out as 1.0.
    Reals powers(const int64_t* values)
    {
        Reals out(n);
        std::copy_n(values, n, std::begin(out));
        return out * std::ldexp(1, -2 * aec->specExp);
    }
    // Both ends are included, so 8 to 115 are 108 bins. The mean power is also divided by the
    // window's length, which makes it a level per sample.
    double level_db(const Reals& power, size_t first, size_t last)
    {
        const size_t count = last - first + 1;
        return 10 * std::log10(Reals(power[std::slice(first, count, 1)]).sum() / double(count) / aec->winLen);
    }
    Bins error() { return bins(aec->frame.mic) - bins(aec->frame.echo); }
    // The slow models look at some frames only.
    bool sampled_frame() { return aec->frameCount % 16 == 0 && aec->stats.farDb > fix::db_q8(40); }

    TestAec aec{nlms_alone(), kVoiceHandset, GetParam()};
    // Members are initialised in the order of their declaration, so this has to stay below `aec`.
    const size_t n = static_cast<size_t>(aec->binCount);
};
INSTANTIATE_TEST_SUITE_P(BothRates, FixedAecScales, testing::Values(kRateIndex8k, kRateIndex16k));

TEST_P(FixedAecScales, NlmsFilter)
{
    // One set of weights for each of the five far-end spectra, which come newest first: far[0] is
    // this frame's.
    std::vector<Bins> weights(5, Bins(n));
    Reals far_power(n), fast(n), slow(n);
    double echo_energy = 0, deviation = 0;
    play([&] {
        std::vector<Bins> far;
        Bins e = bins(aec->frame.mic);
        for (const int32_t* const spectrum : aec_fixed::spectra_by_age(*aec.state(), aec->linear.channel[0])) {
            far.push_back(bins(spectrum));
            // The spectrum has just been added, so size() - 1 is its age and picks the weights
            // that belong to it.
            e -= weights[far.size() - 1] * far.back();
        }
        smooth(far_power, power_of(far[0]), 0.9);
        smooth(fast, power_of(e), 0.85);
        smooth(slow, power_of(e), 0.98);
        const Bins mic = bins(aec->frame.mic);
        for (size_t k = 0; k < n; ++k) {
            // The tiny term keeps silent bins from dividing zero by zero.
            const double size = std::abs(e[k]) + 1e-30;
            // An error above its slow average is cut to it: with |e| = 10 and slow = 4, it counts
            // as 2. The divisor holds the far end's power once for each of the five spectra, and
            // the error's fast average.
            Complex g = e[k] * std::min(1.0, std::sqrt(slow[k]) / size) / (5 * far_power[k] + fast[k] + 1e-30);
            // The size is limited to 5e-6 before the step of 0.1 is applied, so the gain never
            // exceeds 5e-7.
            g *= 0.1 * std::min(1.0, 5e-6 / std::abs(g));
            for (size_t p = 0; p < 5; ++p) {
                weights[p][k] += g * std::conj(far[p][k]);
            }
            // The error may not be larger than the microphone's signal. This comes after the
            // update, which has to learn from the unlimited error.
            e[k] *= std::min(1.0, std::abs(mic[k]) / size);
        }
        echo_energy += power_of(mic - e).sum();
        deviation += power_of(e - error()).sum();
    });
    // Summed over the whole call, the deviation must stay below a millionth of the echo's energy.
    EXPECT_LT(10 * std::log10(deviation / echo_energy), -60);
}

TEST_P(FixedAecScales, LevelsAndCoherences)
{
    Reals far_power(n), mic_power(n), error_power(n);
    Bins far_mic(n), error_mic(n);
    const AecStatistics& s = aec->stats;
    play([&] {
        const Bins x = bins(aec->frame.far), d = bins(aec->frame.mic), e = error();
        const Bins d_conjugate = d.apply([](Complex z) { return std::conj(z); });
        smooth(far_power, power_of(x), 0.9);
        smooth(mic_power, power_of(d), 0.9);
        smooth(error_power, power_of(e), 0.9);
        far_mic = Complex(0.9) * far_mic + Complex(0.1) * x * d_conjugate;
        error_mic = Complex(0.9) * error_mic + Complex(0.1) * e * d_conjugate;
        // The averages above have to take in each frame; only the comparison is skipped.
        if (!sampled_frame()) {
            return;
        }
        // The squared magnitude of the cross spectrum over both powers, which is 1 where one
        // signal is a fixed multiple of the other.
        const Reals far_coherence = power_of(far_mic) / far_power / mic_power;
        const Reals error_coherence = power_of(error_mic) / error_power / mic_power;
        // A slice takes a start and a count: this is bins 10 to 77, and the next one 10 to 38.
        EXPECT_NEAR(s.cohFarMicMean / 32768.0, Reals(far_coherence[std::slice(10, 68, 1)]).sum() / 68, 0.001);
        EXPECT_NEAR(s.cohErrMicMean / 32768.0, Reals(error_coherence[std::slice(10, 29, 1)]).sum() / 29, 0.001);
        EXPECT_NEAR(s.farDb / 256.0, level_db(power_of(x), 8, 115), 0.06);
        EXPECT_NEAR(aec->nearDb / 256.0, level_db(power_of(d), 8, 115), 0.06);
        EXPECT_NEAR(s.errLowDb / 256.0, level_db(power_of(e), 3, 38), 0.06);
        // Where the error has more power than the microphone, the logarithm is of a negative
        // number and gives NaN. NaN > 0 is false, so such frames are skipped too.
        if (const double removed_db = level_db(mic_power - error_power, 8, 115); removed_db > 0) {
            EXPECT_NEAR(s.echoErrDiffDb / 256.0, removed_db - level_db(error_power, 8, 115), 0.06);
        }
    });
}

TEST(FixedAecMeasures, IdenticalSpectraAreFullyCoherentHoweverFaint)
{
    constexpr int kBins = 64;
    std::vector<int32_t> spectrum(2 * kBins);
    // The first bin is 3 + 4i with a power of 25, so its first average is only about 2.5 and
    // rounding weighs heavily.
    std::iota(spectrum.begin(), spectrum.end(), 3);
    std::vector<int64_t> power(kBins), average(kBins), cross(2 * kBins);
    std::vector<int16_t> coherence_q15(kBins);
    for (int frame = 0; frame < 20; ++frame) {
        AecAutoCorrelation(spectrum.data(), power.data(), average.data(), fix::q31(0.9), kBins);
        AecCrossCorrelation(spectrum.data(), spectrum.data(), cross.data(), fix::q31(0.9), kBins);
        AecCrossCoh2(coherence_q15.data(), cross.data(), average.data(), average.data(), kBins);
        // 32767 is the largest Q15 value. It is demanded from the first frame on, when the
        // averages hold only a tenth of the power.
        EXPECT_THAT(coherence_q15, testing::Each(32767)) << frame;
    }
}

TEST_P(FixedAecScales, NoiseEstimate)
{
    // A second state follows the microphone's power, with no rule to hold it.
    TestAec other(nlms_alone(), kVoiceHandset, GetParam());
    AecMcraRecord& record = other->stats.noise;
    AecMcra2Estimator(other.state(), &record, 2);
    Reals average(n), minimum(n), presence(n), noise(n);
    play([&] {
        int64_t power[aec_fixed::kMaxBins];
        for (size_t k = 0; k < n; ++k) {
            power[k] = aec_fixed::power_at(aec->frame.mic, static_cast<int>(k));
        }
        // The old average is copied before it is smoothed, since the minimum follows the change
        // between the two.
        const Reals now = powers(power), before = average;
        AecGetNoiseEstimate(other.state(), &record, power);
        smooth(average, now, 0.69967);
        // For the first 25 frames the noise follows half the power quickly, and the minimum starts
        // from there.
        if (aec->frameCount <= 25) {
            smooth(noise, now / 2.0, 0.04);
            minimum = noise;
            return;
        }
        for (size_t k = 0; k < n; ++k) {
            // With a steady average A this is 0.998 * minimum + 0.001998 * A, so the minimum
            // creeps upwards. Once the average is no longer above it, it drops there at once.
            const double risen = 0.998 * minimum[k] + (average[k] - 0.7992 * before[k]) * 0.001998 / 0.2008;
            minimum[k] = minimum[k] < average[k] ? risen : average[k];
            // Speech is assumed when the average exceeds twice the minimum, or five times above
            // bin 96. One such frame takes the presence from 0 to 0.81, which slows the noise's
            // step from 0.049 to about 0.009.
            presence[k] = 0.18888 * presence[k] + (average[k] > (k <= 96 ? 2 : 5) * minimum[k] ? 0.81112 : 0);
            noise[k] += 0.04877 * (1 - presence[k]) * (now[k] - noise[k]);
        }
        ASSERT_NEAR(aec_fixed::band_level(*other.state(), record.noisePow, {8, 115}) / 256.0, level_db(noise, 8, 115),
                    0.5);
    });
}

TEST_P(FixedAecScales, EchoPathGain)
{
    const int rate = aec.rate();
    const signals::Signal far_end = signals::followed_by(signals::silence(rate, 1), signals::noise(rate, 1, 1, -20));
    // -12.04 dB is a quarter of the amplitude and so a sixteenth of the power, which is what
    // erlGain measures.
    aec.run(signals::mix(signals::scaled(far_end, -12.04), signals::noise(rate, 2, 2, -70)), far_end);
    EXPECT_NEAR(std::ldexp(aec->erl.erlGain[50], -kAecErlBits), 1.0 / 16, 0.004);
}

TEST_P(FixedAecScales, ResidualEcho)
{
    int checked = 0;
    play([&] {
        if (!sampled_frame()) {
            return;
        }
        // One value more than there are bins, as even_transform needs; the last stays zero.
        Reals power(n + 1);
        power[std::slice(0, n, 1)] = power_of(bins(aec->frame.echo));
        // The transform of a power spectrum is its autocorrelation. Its negative values are
        // dropped, and transforming back spreads the power to other bins.
        const Reals rectified = even_transform(power).apply([](double r) { return std::max(r, 0.0); });
        const Reals spread = std::abs(even_transform(rectified)) / double(2 * n);

        // Once more, with all of the distortion and without a tail.
        int64_t estimate[aec_fixed::kMaxBins];
        int32_t work[aec_fixed::kSpectrumWords];
        aec->residual.resLimitA = fix::kMax32;
        aec->residual.resLimitC = 0;
        AecResEstimate2(aec.state(), work, nullptr, estimate);
        const Reals got = powers(estimate);
        for (size_t k = 0; k < n; ++k, ++checked) {
            // Below bin 14 nothing is spread. The tolerance follows the loudest bin, whose
            // rounding reaches the faint ones.
            ASSERT_NEAR(got[k], k < 14 ? power[k] : std::max(power[k], spread[k]), 2e-4 * power.max() + 0.01) << k;
        }
    });
    // Guards against a test that compares nothing: with 256 bins it takes at least 8 sampled
    // frames.
    EXPECT_GT(checked, 2000);
}

TEST_P(FixedAecScales, RatiosAndGainsOfThePostFilter)
{
    // A second state takes the same spectra through the post filter's steps alone.
    TestAec post(nlms_alone(), kVoiceHandset, GetParam());
    // Indexed by count / 256: the 128-bin analysis uses the first and the 256-bin one the second.
    std::vector<Reals> cepstra = {Reals(129), Reals(257)};
    const auto steadied_power = [&](const Reals& power, size_t count, double emphasis, bool remember) {
        Reals log_power(count + 1);
        log_power[std::slice(0, count, 1)] = std::log(Reals(power[std::slice(0, count, 1)]));
        log_power[count] = log_power[count - 1] - 4;
        Reals cepstrum = even_transform(log_power) / double(2 * count);
        // The first frame starts from its own cepstrum rather than from zero.
        Reals memory = post->frameCount == 1 ? cepstrum : cepstra[count / 256];
        for (size_t i = 0; i < count; ++i) {
            // With 256 bins, two neighbouring coefficients share a table entry; from entry 15 on,
            // the last one holds.
            const double keep = std::ldexp(G_AUDIO_AEC_CEP_FIX[std::min<size_t>(i * 128 / count, 15)], -31);
            const bool pitch = count == 128 && i >= 15 && cepstrum[i] > 0.36;
            // A strong pitch peak isn't averaged: its memory is cleared and the fresh value is
            // used, times the emphasis.
            memory[i] = pitch ? 0 : keep * memory[i] + (1 - keep) * cepstrum[i];
            cepstrum[i] = pitch ? emphasis * cepstrum[i] : memory[i];
        }
        cepstrum[count] = 0;
        if (remember) {
            cepstra[count / 256] = memory;
        }
        return Reals(std::exp(even_transform(cepstrum)));
    };
    const auto expect_ratio = [](int32_t got_q15, double wanted) {
        EXPECT_NEAR(got_q15, std::min(wanted * 32768, 2147483647.0), 0.02 * wanted * 32768 + 1);
    };

    play([&] {
        if (!sampled_frame()) {
            return;
        }
        // The second state's steps are called singly, so its frames are counted here. It counts
        // sampled frames only, and its memories run over those alone.
        ++post->frameCount;
        const int64_t* const res_echo = aec->residual.resEcho;
        const Reals power = power_of(bins(aec->frame.mic)), echo = powers(res_echo) + std::ldexp(1, -20);
        const Reals before = powers(aec->stats.errPowSmooth);
        int32_t direct[aec_fixed::kMaxBins], steadied[aec_fixed::kMaxBins], work[aec_fixed::kCepstrumWorkWords];
        int16_t gain[aec_fixed::kMaxBins];
        AecDecisionDirected2(post.state(), direct, aec->frame.mic, res_echo, aec->stats.errPowSmooth);
        AecGainCalculation2(post.state(), direct, gain);
        AecCepstralPrioriSnrOrsa2(post.state(), work, steadied, aec->frame.mic, res_echo);

        // Both analyses of 128 bins share one memory. Only the second stores it; otherwise it
        // would be smoothed twice in a frame.
        const Reals low = steadied_power(power, 128, 2, false), middle = steadied_power(power, 128, 1, true);
        const Reals high = n == 256 ? steadied_power(power, 256, 1, true) : Reals();
        for (size_t k = 0; k < n; ++k) {
            if (res_echo[k] > 1000) {
                // With a past ratio of 2 and a present power of 5 times the echo, this is 0.995 *
                // 2 + 0.005 * 4 = 2.01.
                const double xi = (0.995 * before[k] + 0.005 * std::max(power[k] - echo[k], 0.0)) / echo[k];
                expect_ratio(direct[k], std::max(xi, 0.001));
                // The gain is xi / (1 + xi) in Q15, so a ratio of 1 gives 16384. The floor of 1036
                // is about -30 dB.
                EXPECT_NEAR(gain[k], std::max(32768 * xi / (1 + xi), 1036.0), 20);
                // At the lower rate `high` is empty, but there k stays below 128.
                expect_ratio(steadied[k], (k < 64 ? low : k < 128 ? middle : high)[k] / echo[k]);
            }
        }
    });
    EXPECT_GT(post->frameCount, 10);
}

// Both halves of a sine have half its amplitude, and at the octave 2 / (3 pi) of it.
TEST_P(FixedAecScales, HarmonicsOfThePostFilter)
{
    int32_t speech[aec_fixed::kSpectrumWords] = {}, work[aec_fixed::kSpectrumWords];
    speech[2 * 8] = 1000000;
    const std::vector<int64_t> res_echo(n, 1000000000);
    std::vector<int32_t> xi_q15(n, 32768);
    AecHarmonicRestore2(aec.state(), work, xi_q15.data(), speech, res_echo.data());
    // The power is 1e12 against an echo of 1e9, a ratio of 1000. Half the amplitude leaves 250,
    // and 2 / (3 pi) leaves 45.03. A fifth of the old ratio of 1 is added; bin 12 has no harmonic
    // and keeps just that.
    EXPECT_NEAR(xi_q15[8] / 32768.0, 0.2 + 0.8 * 250, 0.5);
    EXPECT_NEAR(xi_q15[16] / 32768.0, 0.2 + 0.8 * 45.03, 1.5);
    EXPECT_NEAR(xi_q15[12] / 32768.0, 0.2, 0.01);
}

}  // namespace

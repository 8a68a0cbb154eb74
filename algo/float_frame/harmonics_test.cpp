/*
 * Runs the harmonic tracker on synthetic spectra and checks the lag, the peak and the mask that it
 * leaves in its state. Tracker owns that state and a scratch block for a whole test, so successive
 * calls see what earlier ones left. The first test goes through whole frames; the other two call
 * the pitch estimate and the mask selection directly.
 */
#include "algo/float_frame/harmonics.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

namespace {

struct Tracker {
    explicit Tracker(uint16_t fft_length) { AudioVoiceHarmInit(state.get(), fft_length); }

    void track(const std::vector<float>& power, int frames)
    {
        for (int frame = 0; frame < frames; ++frame) {
            AudioVoiceHarmonicsTrack(state.get(), power.data(), work.data(), 3.0f);
        }
    }
    int marked(int begin, int end) const
    {
        return static_cast<int>(std::count(state->harmonicMask + begin, state->harmonicMask + end, 1));
    }

    std::unique_ptr<AudioVoiceHarmState> state = std::make_unique<AudioVoiceHarmState>();
    // Filled with NaN so that a result computed from scratch that was never written is likely to
    // fail the checks.
    std::vector<float> work = std::vector<float>(kHarmWorkBytes / sizeof(float), NAN);
};

// Harmonics 26 dB above the valleys between them.
std::vector<float> voiced(int fft_length, double pitch_hz)
{
    std::vector<float> power(fft_length / 4);
    for (size_t k = 0; k < power.size(); ++k) {
        // Held at half the pitch from below, where the cosine is -1: the bins near 0 Hz form a
        // valley, not a harmonic.
        const double hz = std::max(16000.0 * static_cast<double>(k) / fft_length, pitch_hz / 2);
        power[k] = static_cast<float>(1e6 * std::exp(3 * std::cos(2 * M_PI * hz / pitch_hz)));
    }
    return power;
}

TEST(Harmonics, FollowsAPitchAndMarksItsHarmonics)
{
    for (const uint16_t fft : {512, 1024}) {
        Tracker tracker(fft);
        for (const double pitch_hz : {200.0, 250.0}) {
            tracker.track(voiced(fft, pitch_hz), 8);
            // The lag is one above the period at 8 kHz: 200 Hz gives 40 + 1 = 41, and 250 Hz gives
            // 33.
            EXPECT_EQ(tracker.state->lag, 8000 / pitch_hz + 1);
            EXPECT_GT(tracker.state->peak, 0.9f);
            for (int harmonic = 1; harmonic < 12; ++harmonic) {
                const double bins = pitch_hz * fft / 16000;
                EXPECT_EQ(tracker.state->harmonicMask[std::lround(harmonic * bins)], 1) << harmonic;
                EXPECT_EQ(tracker.state->harmonicMask[std::lround((harmonic + 0.5) * bins)], 0) << harmonic;
            }
            EXPECT_EQ(tracker.marked(fft / 4, fft / 2), fft / 4);
        }
        tracker.track(std::vector<float>(fft / 4, 1e6f), 8);
        EXPECT_LT(tracker.state->peak, 0.1f);
        EXPECT_EQ(tracker.marked(0, fft / 2), 0);
    }
}

TEST(Harmonics, RatesEachLagByTheQuefrencyBelowIt)
{
    Tracker tracker(512);
    std::vector<float> cepstrum(256), probability(kHarmLags);
    int16_t lag = 0;
    AudioVoiceHarmPitchEstimation(tracker.state.get(), cepstrum.data(), &lag, probability.data());
    EXPECT_EQ(lag, kHarmMinLag);  // the lowest of equals

    cepstrum[39] = 0.5f;
    AudioVoiceHarmPitchEstimation(tracker.state.get(), cepstrum.data(), &lag, probability.data());
    EXPECT_EQ(lag, 40);
    // Index 20 belongs to lag 40, so the table does not start at lag 0.
    EXPECT_EQ(probability[20], 0.77842152f);
    EXPECT_EQ(std::ranges::count(probability, 0.0040000002f), kHarmLags - 1);
}

TEST(Harmonics, AToothCountsOnlyBesideAnother)
{
    Tracker tracker(512);
    const auto marked = [&](int16_t lag, std::initializer_list<int> loud_bins) {
        std::vector<float> power(128, 1.0f);
        for (const int bin : loud_bins) {
            power[bin] = 100.0f;
        }
        AudioVoiceHarmonicsSelection(tracker.state.get(), lag, 128, 3.0f, power.data(), tracker.state->harmonicMask,
                                     tracker.work.data());
        return tracker.marked(0, 128);
    };
    // Lag 33: teeth of four bins, every eight bins.
    EXPECT_EQ(marked(33, {24}), 0);
    // The tooth at 32 between them is quiet, so neither has a loud neighbour.
    EXPECT_EQ(marked(33, {24, 40}), 0);
    EXPECT_EQ(marked(33, {24, 32}), 8);
    // The mask still holds eight marks from the call before, so this also shows that they are
    // cleared.
    EXPECT_EQ(marked(1, {24, 32}), 0);
}

}  // namespace

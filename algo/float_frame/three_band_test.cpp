/*
 * Runs impulses, tones, a constant and a scrambled signal through the filter bank and compares
 * delay, level and band separation with fixed numbers. Two tests cut a signal into frames and
 * check that the state carries it across the seam, for the whole bank and for the sparse filter
 * alone. The high pass is measured with tones, frame by frame and in place.
 */
#include "algo/float_frame/three_band.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "algo/common/test_signals.h"

namespace {

constexpr int kLength = 480;

struct Peak {
    float value;
    int place;
};

// Sends a single 1 through analysis and synthesis in one frame and finds the largest output. The
// impulse must come early enough for its answer, 46 samples later, to fall within the 480.
Peak response(int impulse_at)
{
    VqeThreeBandState state{};
    std::vector<float> in(kLength), bands(kLength), out(kLength);
    in[impulse_at] = 1.0f;
    AudioVqeVoiceThreeBandAnalysis(&state, in.data(), bands.data(), kLength);
    AudioVqeVoiceThreeBandSynthesis(&state, bands.data(), out.data(), kLength);
    const auto largest = std::max_element(out.begin(), out.end());
    return {*largest, static_cast<int>(largest - out.begin())};
}

TEST(ThreeBand, GivesAnImpulseBack46SamplesLater)
{
    // The two levels differ because the bank works on groups of three samples: its answer depends
    // on the impulse's place within a group.
    EXPECT_NEAR(response(0).value, 0.891873, 1e-6);
    EXPECT_EQ(response(0).place, 46);
    EXPECT_NEAR(response(2).value, 0.972627, 1e-6);
    EXPECT_EQ(response(2).place, 48);
}

TEST(ThreeBand, EachToneLandsInItsBand)
{
    for (int band = 0; band < 3; ++band) {
        const double hz[] = {3000, 12000, 20000};
        VqeThreeBandState state{};
        std::vector<float> in(kLength), out(kLength);
        double power[3] = {};
        for (int frame = 0; frame < 5; ++frame) {
            for (int i = 0; i < kLength; ++i) {
                // The sample count runs on over the frames, so the sine has no jump where they
                // meet.
                in[i] = static_cast<float>(std::sin(2 * std::numbers::pi * hz[band] * (frame * kLength + i) / 48000));
            }
            AudioVqeVoiceThreeBandAnalysis(&state, in.data(), out.data(), kLength);
            // The first frame is left out because its filters start from silence. Four frames of
            // 160 samples per band remain, which is the 640 that the sum is divided by.
            for (int i = 0; frame > 0 && i < kLength; ++i) {
                power[i / (kLength / 3)] += out[i] * out[i];
            }
        }
        for (int other = 0; other < 3; ++other) {
            const double rms = std::sqrt(power[other] / (4 * kLength / 3));
            // A sine of amplitude 1 has an rms of 0.71. The other bands must lie 50 dB below it, a
            // factor of 316.
            EXPECT_TRUE(other == band ? std::abs(rms - 0.71) < 0.02 : rms < 0.71 / 316) << band << ' ' << rms;
        }
    }
}

TEST(ThreeBand, ConstantStaysInTheLowestBand)
{
    VqeThreeBandState state{};
    const std::vector<float> in(kLength, 1.0f);
    std::vector<float> out(kLength);
    for (int frame = 0; frame < 3; ++frame) {
        AudioVqeVoiceThreeBandAnalysis(&state, in.data(), out.data(), kLength);
    }
    // Each index is sample 80 of its band, as a band has 160 samples here.
    EXPECT_NEAR(out[80], 0.967785, 1e-6);
    EXPECT_NEAR(out[240], 0.000852, 1e-6);
    EXPECT_NEAR(out[400], 0.000061, 1e-6);
}

TEST(ThreeBand, SparseFilterLooksBackIntoTheFrameBefore)
{
    const float taps[] = {1, 2, 3, 4};
    float history[16] = {};
    std::vector<float> in(16), out(16);
    in[14] = 1;
    AudioVqeVoiceSparseFIRFilter(in.data(), out.data(), taps, 4, 4, 3, history, 0, 16);
    EXPECT_EQ(out, std::vector<float>(16));
    in[14] = 0;
    AudioVqeVoiceSparseFIRFilter(in.data(), out.data(), taps, 4, 4, 3, history, 0, 16);
    // The impulse at 14 with an offset of 3 is due at 17, which is index 1 of the second frame.
    // The other taps follow 4 samples apart.
    EXPECT_EQ(out, (std::vector<float>{0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0}));
}

TEST(ThreeBand, FramesJoinWithoutASeam)
{
    std::vector<float> in(768), whole(768), halves(768), out(768), joined(768);
    for (int i = 0; i < 768; ++i) {
        in[i] = static_cast<float>(i * 7919 % 2001 - 1000);
    }
    VqeThreeBandState once{}, twice{};
    AudioVqeVoiceThreeBandAnalysis(&once, in.data(), whole.data(), 768);
    AudioVqeVoiceThreeBandSynthesis(&once, whole.data(), out.data(), 768);
    for (int half = 0; half < 2; ++half) {
        AudioVqeVoiceThreeBandAnalysis(&twice, in.data() + half * 384, halves.data(), 384);
        AudioVqeVoiceThreeBandSynthesis(&twice, halves.data(), joined.data() + half * 384, 384);
    }
    // The merged signals must match exactly, since each sample goes through the same operations
    // however the frames are cut. The band frames can't be compared directly: their bands start
    // every 256 samples in one and every 128 in the other.
    EXPECT_EQ(out, joined);
    EXPECT_EQ(0, std::memcmp(&once, &twice, sizeof(once)));
}

TEST(HighPassFilter, HasItsCornerAt150HzAcrossFrames)
{
    constexpr int kRate = 16000, kFrame = 160;
    for (const auto& [hz, gain_db] : {std::pair(50, -19.1), {100, -7.8}, {150, -3.0}, {2000, 0.0}}) {
        signals::Signal sound = signals::tone(kRate, 0.4, hz, -20);
        float state[2] = {};
        for (size_t at = 0; at < sound.size(); at += kFrame) {
            AudioVqeVoiceHighPassFilter(&sound[at], &sound[at], state, kFrame);
        }
        // Adding 20 takes out the level the tone was made with. The expected gains follow -10
        // log10(1 + (150 / hz)^4), which gives -19.1 dB at 50 Hz.
        EXPECT_NEAR(signals::level_db(sound, sound.size() / 2) + 20, gain_db, 0.15) << hz;
    }
}

}  // namespace

/*
 * Runs sound through resamplers made by create_resampler and checks frame counts, tone levels,
 * reset and refused arguments. The convert helper feeds 10 ms buffers one after another through a
 * single resampler, so that filter state carries over between them as in a stream, and tone_level
 * then measures how loud one frequency is in one channel of the result. A last test covers the
 * sample sizes of the PCM formats.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "platform/platform.h"

namespace {

// Sends interleaved sound through a resampler in buffers of 10 ms and expects
// every buffer to come out whole.
std::vector<int16_t> convert(const std::vector<int16_t>& in, uint32_t in_rate, uint32_t out_rate, uint32_t channels)
{
    resampler_itfe* resampler = nullptr;
    EXPECT_EQ(create_resampler(in_rate, out_rate, channels, 4, nullptr, &resampler), 0);
    const size_t in_lap = in_rate / 100, out_lap = out_rate / 100;
    std::vector<int16_t> out;
    std::vector<int16_t> buffer(4 * out_lap * channels);
    for (size_t at = 0; at + in_lap * channels <= in.size(); at += in_lap * channels) {
        size_t used = in_lap, made = 4 * out_lap;  // room for more than what is due
        EXPECT_EQ(resampler->resample(resampler, const_cast<int16_t*>(&in[at]), &used, buffer.data(), &made), 0);
        EXPECT_EQ(used, in_lap);
        EXPECT_EQ(made, out_lap);
        out.insert(out.end(), buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(made * channels));
    }
    release_resampler(resampler);
    return out;
}

TEST(Resampler, EveryBufferComesOutWhole)
{
    const uint32_t rates[] = {8000, 16000, 32000, 44100, 48000};
    for (const uint32_t in_rate : rates) {
        for (const uint32_t out_rate : rates) {
            SCOPED_TRACE(std::to_string(in_rate) + " to " + std::to_string(out_rate));
            // Half a second of silence in four channels, which makes 50 buffers; at 44100 Hz a
            // buffer is 441 frames.
            convert(std::vector<int16_t>(in_rate / 2 * 4), in_rate, out_rate, 4);
        }
    }
}

// The level of a tone in a stretch of sound, whatever its phase.
double tone_level(const std::vector<int16_t>& sound, size_t channel, size_t channels, double radians_per_frame)
{
    // The first 0.1 s at 48 kHz is left out because the filter is still filling. The 43200 frames
    // left of one second hold 900 whole periods of 1 kHz and 2700 of 3 kHz, so one tone adds
    // almost nothing to the other's sums.
    const size_t frames = sound.size() / channels, skipped = 4800;
    double sine = 0, cosine = 0;
    for (size_t i = skipped; i < frames; ++i) {
        const double sample = sound[i * channels + channel];
        sine += sample * std::sin(radians_per_frame * static_cast<double>(i));
        cosine += sample * std::cos(radians_per_frame * static_cast<double>(i));
    }
    // A tone of amplitude A that is in phase averages A/2 per frame, hence the factor 2; hypot
    // joins the sine and cosine parts, so the filter's delay doesn't matter.
    return 2 * std::hypot(sine, cosine) / static_cast<double>(frames - skipped);
}

TEST(Resampler, SoundSurvivesTheWayDownAndUp)
{
    // One second at 48 kHz: 1 kHz on the left, 3 kHz and a half as loud on the right.
    const double left = 2 * std::numbers::pi * 1000 / 48000, right = 3 * left;
    std::vector<int16_t> in(2 * 48000);
    for (size_t i = 0; i < 48000; ++i) {
        in[2 * i] = static_cast<int16_t>(std::lround(10000 * std::sin(left * static_cast<double>(i))));
        in[2 * i + 1] = static_cast<int16_t>(std::lround(5000 * std::sin(right * static_cast<double>(i))));
    }
    // Both tones lie below 8 kHz, the limit of what 16 kHz sound can carry, so they must come
    // back.
    const std::vector<int16_t> out = convert(convert(in, 48000, 16000, 2), 16000, 48000, 2);
    ASSERT_EQ(out.size(), in.size());
    EXPECT_NEAR(tone_level(out, 0, 2, left), 10000, 100);
    EXPECT_NEAR(tone_level(out, 1, 2, right), 5000, 50);
    // Each channel is searched for the other's tone, which would show up if channels were mixed.
    EXPECT_LT(tone_level(out, 0, 2, right), 10);
    EXPECT_LT(tone_level(out, 1, 2, left), 10);
}

TEST(Resampler, ResetForgetsTheSound)
{
    resampler_itfe* resampler = nullptr;
    ASSERT_EQ(create_resampler(16000, 48000, 1, 4, nullptr, &resampler), 0);
    std::vector<int16_t> loud(160, 20000), silence(160, 0), out(480);
    size_t used = 160, made = 480;
    resampler->resample(resampler, loud.data(), &used, out.data(), &made);
    resampler->reset(resampler);
    // The counts are still those that the first call wrote, 160 and 480 when it came out whole.
    // Without the reset, loud sound left in the filter would leak into this output.
    resampler->resample(resampler, silence.data(), &used, out.data(), &made);
    EXPECT_EQ(made, 480u);
    EXPECT_EQ(out, std::vector<int16_t>(480, 0));
    release_resampler(resampler);
}

TEST(Resampler, RefusesWhatItCannotDo)
{
    resampler_itfe* resampler = nullptr;
    EXPECT_LT(create_resampler(0, 16000, 1, 4, nullptr, &resampler), 0);
    EXPECT_LT(create_resampler(16000, 48000, 0, 4, nullptr, &resampler), 0);
    // Speex's highest quality is 10.
    EXPECT_LT(create_resampler(16000, 48000, 1, 11, nullptr, &resampler), 0);
    EXPECT_EQ(resampler, nullptr);
}

TEST(Pcm, BitsInMemory)
{
    EXPECT_EQ(alsa_pcm_format_to_bits(0), 16u);
    EXPECT_EQ(alsa_pcm_format_to_bits(1), 32u);
    EXPECT_EQ(alsa_pcm_format_to_bits(3), 32u);
}

}  // namespace

/*
 * Checks the voice rate converter between 8, 16 and 32 kHz: its delay, accuracy, stop band, steady
 * level, clamping and refusals. Signals stay in 16-bit units whatever the bit width. `convert`
 * picks the sample type from the config, and `convert_as` scales the signal, feeds it to one
 * converter state in 10 ms frames and strings the output frames together. The last two tests call
 * the converter directly, as they need exact words or error codes.
 */
#include "algo/chain_fixed/rate_converter.h"

#include <gtest/gtest.h>

#include "algo/common/test_signals.h"

namespace {

using signals::Signal;

// A config's rate indices point into this table, so its order matters.
constexpr int kRates[] = {8000, 16000, 32000};

template <typename Sample>
Signal convert_as(const AudioVoiceSrcConfig& config, const Signal& input)
{
    // 24-bit audio travels in 32-bit words at 65536 times the 16-bit value: 10000 goes in as
    // 655360000 and is divided back on the way out.
    constexpr float kScale = sizeof(Sample) == 4 ? 65536 : 1;
    AudioVoiceSrcState state;
    EXPECT_EQ(AudioVoiceSrcInit(&state, &config), 0);
    std::vector<Sample> in(kRates[config.inRateIndex] / 100), out(kRates[config.outRateIndex] / 100);
    Signal converted;
    // The input must be a whole number of frames, as the inner loop reads a full one: 320 samples
    // at 32 kHz, 80 at 8 kHz.
    for (size_t at = 0; at < input.size(); at += in.size()) {
        for (size_t i = 0; i < in.size(); ++i) {
            in[i] = static_cast<Sample>(std::lround(input[at + i] * kScale));
        }
        EXPECT_EQ(AudioVoiceSrcApply(&state, in.data(), out.data()), 0);
        for (const Sample sample : out) {
            converted.push_back(static_cast<float>(sample) / kScale);
        }
    }
    return converted;
}

Signal convert(const AudioVoiceSrcConfig& config, const Signal& input)
{
    return config.bitWidth == 24 ? convert_as<int32_t>(config, input) : convert_as<int16_t>(config, input);
}

const AudioVoiceSrcConfig kConversions[] = {{2, 1, 16}, {2, 1, 24}, {2, 0, 16}, {2, 0, 24},
                                            {0, 1, 16}, {1, 2, 16}, {0, 2, 16}};

TEST(VoiceRateConverter, GivesTheSameToneAtTheOtherRateAfterItsDelay)
{
    for (const AudioVoiceSrcConfig& config : kConversions) {
        const int from = kRates[config.inRateIndex];
        const int to = kRates[config.outRateIndex];
        const bool by_2 = std::max(from, to) == 2 * std::min(from, to);
        // The delay is 92 or 192 samples at the higher rate, converted here to output samples: 32
        // to 16 kHz gives 46, 32 to 8 kHz 48, 8 to 16 kHz 92.
        const size_t delay = (by_2 ? 92 : 192) * to / std::max(from, to);
        for (const double share : {0.1, 0.87}) {
            const double hz = share * std::min(from, to) / 2;
            Signal error = convert(config, signals::tone(from, 0.1, hz, -6));
            const Signal expected = signals::delayed(signals::tone(to, 0.1, hz, -6), delay);
            std::ranges::transform(error, expected, error.begin(), std::minus());
            // The first 30 ms are left out, since the delayed start isn't steady yet.
            EXPECT_LT(signals::level_db(error, to, 0.03, 0.1), -6 - (by_2 ? 75 : 58)) << from << " " << to << " " << hz;
        }
    }
}

TEST(VoiceRateConverter, KeepsOutWhatTheLowerRateCannotCarry)
{
    for (const int32_t to : {0, 1}) {
        // The sweep starts 20 Hz above half the output rate, at 4020 or 8020 Hz, where a tone that
        // got through would fold back into the band.
        for (double hz = kRates[to] / 2 + 20; hz < 16000; hz += 487) {
            const Signal left = convert({2, to, 24}, signals::tone(32000, 0.05, hz, -6));
            EXPECT_LT(signals::level_db(left, kRates[to], 0.02, 0.05), -6 - (to == 1 ? 78.5 : 63.5)) << hz;
        }
    }
}

TEST(VoiceRateConverter, HasItsKnownLevelAtEveryPlaceBetweenTwoSamples)
{
    const std::pair<AudioVoiceSrcConfig, Signal> cases[] = {{{2, 1, 16}, {10000}},
                                                            {{2, 0, 16}, {9994}},
                                                            {{0, 1, 16}, {10000, 10000}},
                                                            {{0, 2, 16}, {10011, 9988, 9988, 9988}}};
    for (const auto& [config, levels] : cases) {
        // 50 ms of a constant let the filter settle. When upsampling, each place between two
        // inputs has its own coefficients, hence its own level.
        const Signal out = convert(config, Signal(kRates[config.inRateIndex] / 20, 10000));
        EXPECT_EQ(Signal(out.end() - std::ssize(levels), out.end()), levels);
    }
}

TEST(VoiceRateConverter, ClampsTheLargestSum)
{
    std::vector<int32_t> in(320), out(160);
    in[100] = INT32_MAX;
    for (int k = 1; k <= 92; ++k) {
        // Giving each input the sign of its coefficient makes every product positive, the largest
        // sum the filter can reach.
        in[100 - k] = in[100 + k] = AUDIO_VOICE_SRC_UPSAMPLE_2_FIR[k - 1] > 0 ? INT32_MAX : INT32_MIN;
    }
    AudioVoiceSrcState state;
    const AudioVoiceSrcConfig config = {2, 1, 24};
    ASSERT_EQ(AudioVoiceSrcInit(&state, &config), 0);
    ASSERT_EQ(AudioVoiceSrcApply(&state, in.data(), out.data()), 0);
    // The sum centred on input 100 needs input 192 as its newest, so it comes out at 192 / 2 = 96.
    EXPECT_EQ(out[(100 + 92) / 2], INT32_MAX);
}

TEST(VoiceRateConverter, Refusals)
{
    AudioVoiceSrcState state{};
    int16_t frame[320] = {};
    const std::pair<AudioVoiceSrcConfig, int32_t> cases[] = {{{1, 0, 16}, kSrcUnsupportedRates},
                                                             {{1, 1, 16}, kSrcUnsupportedRates},
                                                             {{0, 2, 24}, kSrcBadBitWidth},
                                                             {{2, 1, 32}, kSrcBadBitWidth}};
    for (const auto& [config, code] : cases) {
        EXPECT_EQ(AudioVoiceSrcInit(&state, &config), code);
    }
    EXPECT_EQ(AudioVoiceSrcInit(nullptr, kConversions), kSrcNullState);
    EXPECT_EQ(AudioVoiceSrcInit(&state, nullptr), kSrcNullConfig);
    // Null buffers are reported before the state is looked at, which no call has initialised.
    EXPECT_EQ(AudioVoiceSrcApply(&state, nullptr, frame), kSrcNullInput);
    EXPECT_EQ(AudioVoiceSrcApply(&state, frame, nullptr), kSrcNullOutput);
    EXPECT_EQ(AudioVoiceSrcApply(&state, frame, frame), kSrcNotInitialised);
}

}  // namespace

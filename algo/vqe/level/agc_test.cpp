/*
 * Runs the gain control on one 16 kHz channel in frames of 256 samples and checks both the sound
 * it returns and the levels it keeps. A fixture owns the state's memory, the buffers and the FFT
 * tables; its constructor initialises the state and then stores a mild parameter set. For a frame,
 * samples are filled in, a spectrum is taken from them, and the gain control reads both and
 * changes the samples in place. The channel remembers earlier frames, so cases that must not
 * influence each other get a new fixture.
 */
#include "algo/vqe/level/agc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/vqe/level/level_call.h"

namespace {

constexpr int kFrame = 256;
constexpr int kFft = 1024;

// Up to 6 dB, towards peaks of -6 dB.
VqeAgcParams gentle()
{
    // Zero is in range for the fields left unset, but not for the speech threshold or the gain
    // step. In quarter dB, -24 is -6 dB and 24 is 6 dB; 102 of 1024 gives each new value a share
    // of about 0.1.
    VqeAgcParams params{};
    params.targetQuarterDb = -24;
    params.speechThresholdDb = -50;
    params.maxGainQuarterDb = 24;
    params.minGainQuarterDb = -24;
    params.gainStepCentiDb = 5;
    params.lowLevelDb = -60;
    params.slowLevelQ10 = params.extraGainQ10 = 102;
    return params;
}

struct Agc {
    // State and channel take 80 + 14256 bytes, which is 1792 words, and 64-bit words also align
    // them. A real FFT of 1024 samples yields 513 complex values, hence the 2 extra floats.
    Agc() : memory((sizeof(VqeAgcState) + sizeof(VqeAgcChannel)) / 8), samples(kFrame), spectrum(kFft + 2)
    {
        EXPECT_EQ(AudioVqeAgcInit(state(), 16000, kFrame, 1), 0);
        params = gentle();
        EXPECT_EQ(AudioVqeAgcSetParams(state(), &params, 0), 0);
        // These are bare pointers into the vectors: resizing a vector or copying the fixture would
        // leave them pointing at the wrong memory.
        data.entries[kTimeFrames][0] = samples.data();
        data.entries[kSetA][0] = spectrum.data();
    }

    VqeAgcState* state() { return reinterpret_cast<VqeAgcState*>(memory.data()); }
    const VqeAgcChannel& channel() { return *state()->channels[0]; }

    // Takes the spectrum from the samples, over and over, under a window.
    void apply(int length)
    {
        // The FFT runs in place, so the previous frame's spectrum is still here. With a length of
        // 512 the part behind it stays zero.
        std::fill(spectrum.begin(), spectrum.end(), 0.0f);
        for (int i = 0; i < length; ++i) {
            const float place = static_cast<float>(i) / static_cast<float>(length);
            // The window is a parabola: 0 at the start, 0.75 at a quarter, 1 in the middle. A
            // length of 1024 holds the frame four times, 512 twice.
            spectrum[i] = samples[i % kFrame] * 4 * place * (1 - place);
        }
        AudioVqeVoiceFloatFftInitFloat32(length, &fft, tables.data());
        AudioVqeVoiceFloatFftR2cFloat32Neon(spectrum.data(), spectrum.data(), &fft, nullptr);
        // One channel needs 530 + 256 floats and 1720 bytes, together the room of 1216 floats.
        std::vector<float> scratch(4096);
        EXPECT_EQ(AudioVqeVoiceAgcApply(state(), &data, length, scratch.data()), 0);
    }

    // One frame of a tone; returns the gain at its end in dB.
    double apply_tone(double peak_db)
    {
        const double amplitude = 32768 * std::pow(10, peak_db / 20);
        for (int i = 0; i < kFrame; ++i) {
            samples[i] = static_cast<float>(amplitude * std::sin(2 * std::numbers::pi * 12.25 * i / kFrame));
        }
        // The gain glides within a frame, so the last sample shows where it ends. It must be read
        // before the call overwrites it; at 12.25 cycles it lies near a crest, well away from a
        // division by zero.
        const float before = samples[kFrame - 1];
        apply(kFft);
        return 20 * std::log10(samples[kFrame - 1] / before);
    }

    std::vector<uint64_t> memory;
    std::vector<float> samples;
    std::vector<float> spectrum;
    std::vector<uint64_t> tables = std::vector<uint64_t>(1024);
    AudioVqeVoiceFloatFftCfg fft;
    VqeFreqData data{};
    // The struct holds only bytes and could otherwise sit at any address, while SetParams has an
    // error code for misaligned parameters.
    alignas(8) VqeAgcParams params;
};

TEST(Agc, RaisesQuietSpeechButNotAboveItsTarget)
{
    // The first two rows stop at the 6 dB maximum. The other two expect the peaks to settle at -12
    // dB: -15 + 3 and -12 + 0.
    for (const auto& [peak_db, gain_db] : {std::pair{-40.0, 6.0}, {-20.0, 6.0}, {-15.0, 3.0}, {-12.0, 0.0}}) {
        Agc agc;
        double gain = 0;
        for (int frame = 0; frame < 60; ++frame) {
            gain = agc.apply_tone(peak_db);
        }
        EXPECT_NEAR(gain, gain_db, 0.5) << peak_db;
        // The gain starts at its maximum, so a row of 6 dB could pass without any speech found;
        // this rules that out.
        EXPECT_EQ(agc.channel().speechActive, 1);
    }
}

TEST(Agc, OneBangAmongQuietFramesIsNoSpeech)
{
    Agc agc;
    for (int frame = 0; frame < 40; ++frame) {
        agc.apply_tone(-40);
    }
    const float level = agc.channel().speechLevelDb;
    agc.apply_tone(-3);
    // A quiet frame follows, so that a late effect of the bang on the level would show too.
    agc.apply_tone(-40);
    EXPECT_NEAR(agc.channel().speechLevelDb, level, 0.1);
}

TEST(Agc, SilenceHasALevel)
{
    Agc agc;
    for (int frame = 0; frame < 30; ++frame) {
        std::fill(agc.samples.begin(), agc.samples.end(), 0.0f);
        std::fill(agc.spectrum.begin(), agc.spectrum.end(), 0.0f);
        std::vector<float> scratch(4096);
        ASSERT_EQ(AudioVqeVoiceAgcApply(agc.state(), &agc.data, kFft, scratch.data()), 0);
    }
    // A plain logarithm of zero would be minus infinity; silence must give exactly -100 instead.
    EXPECT_EQ(agc.channel().meanHalfDb, -100);
    EXPECT_EQ(agc.channel().peakDb, -100);
    EXPECT_EQ(agc.channel().snrDb, 0);
    EXPECT_TRUE(std::isfinite(agc.channel().gainDb));
}

// Raises little, raises quiet talkers more, and in a car leaves its own gain out.
TEST(Agc, KeepsItsBits)
{
    const struct {
        int8_t target, speech_threshold, extra_gain;
        uint8_t max_gain, ignore_peak, level_mode;
        int fft, car_mode;
        uint32_t checksum;
    } cases[] = {
        {-24, -50, 0, 24, 0, 0, 1024, 0, 4111456429},
        {-40, -60, 40, 120, 1, 0, 512, 0, 211717504},
        {-16, -40, 20, 60, 0, 1, 1024, 1, 3137948687},
    };
    for (const auto& test : cases) {
        Agc agc;
        agc.params.targetQuarterDb = test.target;
        agc.params.speechThresholdDb = test.speech_threshold;
        agc.params.extraGainQuarterDb = test.extra_gain;
        agc.params.maxGainQuarterDb = test.max_gain;
        agc.params.ignorePeak = test.ignore_peak;
        agc.params.levelMode = test.level_mode;
        // Well above the fixture's -60, so the extra gain of the second and third case comes in
        // for louder sound as well.
        agc.params.lowLevelDb = -30;
        ASSERT_EQ(AudioVqeAgcSetParams(agc.state(), &agc.params, test.car_mode), 0);
        // Made anew for each case, so all three hear the same call from its beginning.
        LevelCall call(1);
        Crc32 checksum;
        for (int frame = 0; frame < 640; ++frame) {
            const std::vector<int32_t> samples = call.next(kFrame);
            std::copy(samples.begin(), samples.end(), agc.samples.begin());
            agc.apply(test.fft);
            for (const float sample : agc.samples) {
                checksum.add(sample);
            }
            checksum.add(agc.channel().backgroundDb);
            checksum.add(agc.channel().speechLevelDb);
        }
        // The index comes from the element's address, so the loop must bind by reference, not
        // copy.
        EXPECT_EQ(checksum.value(), test.checksum) << "case " << &test - cases;
    }
}

TEST(Agc, ChecksParametersBeforeItStoresThem)
{
    Agc agc;
    const struct {
        size_t byte;
        int value, result;
    } cases[] = {{offsetof(VqeAgcParams, targetQuarterDb), 121, kVqeAgcBadTarget},
                 {offsetof(VqeAgcParams, targetQuarterDb), -121, kVqeAgcBadTarget},
                 {offsetof(VqeAgcParams, speechThresholdDb), -19, kVqeAgcBadSpeechThreshold},
                 {offsetof(VqeAgcParams, maxGainQuarterDb), 241, kVqeAgcBadMaxGain},
                 {offsetof(VqeAgcParams, minGainQuarterDb), -121, kVqeAgcBadMinGain},
                 {offsetof(VqeAgcParams, minGainQuarterDb), 1, kVqeAgcBadMinGain},
                 {offsetof(VqeAgcParams, gainStepCentiDb), 0, kVqeAgcBadGainStep},
                 {offsetof(VqeAgcParams, gainStepCentiDb), 11, kVqeAgcBadGainStep},
                 {offsetof(VqeAgcParams, lowLevelDb), -81, kVqeAgcBadLowLevel},
                 {offsetof(VqeAgcParams, lowLevelDb), 1, kVqeAgcBadLowLevel},
                 {offsetof(VqeAgcParams, spareSwitch), 2, kVqeAgcBadSpareSwitch},
                 {offsetof(VqeAgcParams, spareCount), -1, kVqeAgcBadSpareCount},
                 {offsetof(VqeAgcParams, spareLevelA), 1, kVqeAgcBadSpareLevelA},
                 {offsetof(VqeAgcParams, spareLevelB), 1, kVqeAgcBadSpareLevelB},
                 {offsetof(VqeAgcParams, snrMode), 3, kVqeAgcBadSnrMode},
                 {offsetof(VqeAgcParams, snrAmountA), 17, kVqeAgcBadSnrAmountA},
                 {offsetof(VqeAgcParams, snrAmountB), 49, kVqeAgcBadSnrAmountB},
                 {offsetof(VqeAgcParams, spareAmount), -1, kVqeAgcBadSpareAmount},
                 {offsetof(VqeAgcParams, slowLevelQ10), -1, kVqeAgcBadSlowLevelCoef},
                 {offsetof(VqeAgcParams, extraGainQ10), -1, kVqeAgcBadExtraGainCoef},
                 {offsetof(VqeAgcParams, ignorePeak), 2, kVqeAgcBadIgnorePeak},
                 {offsetof(VqeAgcParams, targetQuarterDb), 120, 0},
                 {offsetof(VqeAgcParams, maxGainQuarterDb), 240, 0},
                 {offsetof(VqeAgcParams, minGainQuarterDb), -120, 0},
                 {offsetof(VqeAgcParams, snrAmountA), 16, 0},
                 {offsetof(VqeAgcParams, snrAmountB), 48, 0},
                 {offsetof(VqeAgcParams, slowLevelQ10), 0, 0},
                 {offsetof(VqeAgcParams, extraGainQ10), 0, 0}};
    for (const auto& test : cases) {
        agc.params = gentle();
        // Each field is one byte, so one write sets it: -121 is stored as 135 and reads back as
        // -121 in a signed field. Starting from the mild set leaves just this field in doubt.
        reinterpret_cast<uint8_t*>(&agc.params)[test.byte] = static_cast<uint8_t>(test.value);
        EXPECT_EQ(AudioVqeAgcSetParams(agc.state(), &agc.params, 0), test.result) << test.byte << ": " << test.value;
    }
    agc.params = gentle();
    EXPECT_EQ(AudioVqeAgcSetParams(agc.state(), &agc.params, 0), 0);
    agc.params = {};
    // Threshold and gain step are both out of range here, and the threshold is reported. The
    // target must still be -24 / 4 = -6, not the refused set's 0.
    EXPECT_EQ(AudioVqeAgcSetParams(agc.state(), &agc.params, 0), kVqeAgcBadSpeechThreshold);
    EXPECT_EQ(agc.channel().targetDb, -6);
    agc.state()->channelCount = 9;
    // The parameters are still the refused ones, so this also shows that the channel count is
    // checked before the fields.
    EXPECT_EQ(AudioVqeAgcSetParams(agc.state(), &agc.params, 0), kVqeAgcSetBadChannels);
}

TEST(Agc, SumsSamples)
{
    const int16_t values[] = {-32768, -32768, 5, 100};
    // The sum, -65536 + 5, does not fit in 16 bits, and the fourth value must stay out of it.
    EXPECT_EQ(AudioVqeAgcGetSumInt16(values, 3), -65531);
    EXPECT_EQ(AudioVqeAgcGetSumInt16(values, -1), 0);
}

TEST(Agc, CorrelationFadesByAFifth)
{
    VqeAgcChannel channel{};
    channel.correlation = 0.5f;
    AudioVqeAgcGetXcorrCoe(&channel);
    EXPECT_FLOAT_EQ(channel.correlation, 0.4f);
}

}  // namespace

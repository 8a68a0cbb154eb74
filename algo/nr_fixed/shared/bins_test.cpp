// The blocks that work bin by bin: harmonics, gain stage and coherence.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>
#include <span>

#include "algo/common/fixed/fixed.h"
#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"
#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/shared/gain_stage.h"
#include "algo/nr_fixed/shared/harmonics.h"

using namespace signals;
using testing::Each;
using testing::ElementsAre;
using Words = std::vector<int32_t>;
using Flags = std::vector<int16_t>;

namespace {

// Runs the harmonic tracker, the gain stage and the coherence on synthetic sound or on hand-made
// spectra. Real signals pass through a fixed-point frame analysis, whose record each test reads in
// a callback; the other tests fill plain vectors with round numbers, so that results can be worked
// out by hand. Small fixtures hold the state that a block keeps between frames, and repeated calls
// on one fixture therefore continue the same history.
constexpr int kRate = 16000;

// Calls `look` with the record of each frame.
template <typename Look>
void for_each_frame(const Signal& first, const Signal& second, Look look)
{
    // The analysis starts afresh on each call, so a test that calls this twice keeps only the
    // history it holds itself. The callback gets the record by reference and may change it, as the
    // coherence test does.
    fixed_frame::TestFrames frames;
    frames.run_uplink({to_int16(first), to_int16(second)}, {}, [&] {
        look(*frames.common());
        return frames.main_mic();
    });
}

Signal vowel(double hz)
{
    // The faint noise keeps the bins between harmonics from being empty. The delays, for example
    // 49 % 41 = 8 samples for the seventh harmonic, spread the phases so that the tones do not all
    // peak together.
    Signal sound = noise(kRate, 0.3, 1, -55);
    for (int harmonic = 1; harmonic * hz < 3900; ++harmonic) {
        sound =
            mix(sound, delayed(tone(kRate, 0.3, harmonic * hz, -35), static_cast<size_t>(harmonic * harmonic % 41)));
    }
    return sound;
}

std::vector<int> flagged(const Flags& flags, int end)
{
    std::vector<int> bins;
    for (int k = 0; k < end; ++k) {
        if (flags[k] != 0) {
            bins.push_back(k);
        }
    }
    return bins;
}

// Keeps everything the tracker remembers, so that a second sound is heard after the first. The
// scratch begins filled with 77 so that a test can see which words were touched.
struct Tracker {
    void hear(const Signal& sound, int16_t update_level = 1)
    {
        for_each_frame(sound, {}, [&](AudioCommonState& common) {
            const int16_t extend = 1;
            pitch = AudioCommonHarmonicsTracking(256, 512, &voicingQ15, &peakQ15, 14746, 362, &upperFlagged, &extend,
                                                 history.data(), nullptr, common.micAmplitude, flags.data(),
                                                 update_level, scratch.data());
        });
    }
    Words history = Words(kHarmonicsHistoryWords, kHarmonicsFirstEvidence);
    Words scratch = Words(512 + kHarmonicsScratchWords, 77);
    Flags flags = Flags(256);
    int32_t voicingQ15 = 0;
    int16_t peakQ15 = 0;
    int16_t upperFlagged = 0;
    int16_t pitch = 0;
};

TEST(Harmonics, TablesComeFromTheSharedMeasurements)
{
    // The entries rise steeply and the last one tested is already at full scale.
    for (const auto& [entry, value] : {std::pair{0, 4313643}, {35, 227492048}, {40, 992021104}, {70, INT32_MAX}}) {
        EXPECT_NEAR(G_AUDIO_COMMON_B_TABLE[entry], value, 16);
    }
}

TEST(Harmonics, TracksAVowelAndFlagsItsHarmonics)
{
    // Periods in samples at 8 kHz: 250, 178 and 125 Hz. The reported pitch is one more than the
    // period.
    for (const int period : {32, 45, 64}) {
        Tracker tracker;
        tracker.hear(vowel(8000.0 / period));
        EXPECT_EQ(tracker.pitch, period + 1);
        EXPECT_GT(tracker.voicingQ15, fix::q15(0.18));
        EXPECT_EQ(tracker.upperFlagged, 1);
        // A harmonic lies every 256 / period bins, which is 8 bins for a period of 32. Its
        // twentieth is then at bin 160, or 5 kHz, where the vowel has no tone: the flags must be
        // continued upwards. Halfway between two harmonics no bin may be flagged.
        for (const double harmonic : {2, 5, 9, 20}) {
            EXPECT_EQ(tracker.flags[std::lround(harmonic * 256 / period)], 1) << period << " " << harmonic;
            EXPECT_EQ(tracker.flags[std::lround((harmonic + 0.5) * 256 / period)], 0);
        }
        // The work area begins 512 words into the scratch, and the words before it belong to the
        // caller.
        EXPECT_THAT(std::span(tracker.scratch).first(512), Each(77));

        const int32_t voicing_q15 = tracker.voicingQ15;
        // With an update level of 0 the flags are cleared, but voicing and the upper mark keep
        // their values from the vowel.
        tracker.hear(noise(kRate, 0.2, 2, -40), 0);
        EXPECT_THAT(tracker.flags, Each(0));
        EXPECT_EQ(tracker.voicingQ15, voicing_q15);
        EXPECT_EQ(tracker.upperFlagged, 1);

        // With updates on, noise and silence both pull the voicing from above 0.18 to below 0.12
        // within 0.2 s, and the upper mark goes with it.
        for (const Signal& no_voice : {noise(kRate, 0.2, 3, -40), silence(kRate, 0.2)}) {
            tracker.hear(no_voice);
            EXPECT_LT(tracker.voicingQ15, fix::q15(0.12));
            EXPECT_EQ(tracker.upperFlagged, 0);
        }
    }
}

TEST(Harmonics, ARunStaysOnlyIfItAndANeighbourStandOut)
{
    // All flags start set on a flat spectrum, in which the given peaks stand out tenfold. One
    // extra flag lies at `end`, so the result also shows whether that one is cleared.
    const auto selected = [](int16_t pitch, const std::vector<int>& peaks, int16_t end) {
        Words magnitudes(end, 64000);
        for (const int k : peaks) {
            magnitudes[k] = 640000;
        }
        Flags flags(end + 1, 1);
        Words scratch(kHarmSelectionScratchWords);
        AudioCommonHarmSelection(pitch, magnitudes.data(), 512, flags.data(), end, scratch.data());
        return flagged(flags, end + 1);
    };
    // A pitch of 33 means a harmonic every 8 bins. The runs around 8 and 16 support each other,
    // but 32 falls because neither 24 nor 40 stands out. In the next case the run around 32 is cut
    // at the end of the range. A lone peak, or a range too short for any harmonic, leaves nothing.
    EXPECT_THAT(selected(33, {8, 16, 32}, 44), ElementsAre(7, 8, 9, 15, 16, 17));
    EXPECT_THAT(selected(33, {24, 32}, 33), ElementsAre(23, 24, 25, 31, 32));
    EXPECT_THAT(selected(33, {8}, 12), testing::IsEmpty());
    EXPECT_THAT(selected(20, {}, 6), testing::IsEmpty());
    // A period of 128 puts a harmonic on every second bin, so the runs are one bin wide and the
    // scratch must hold the greatest number of them.
    EXPECT_THAT(selected(129, {2, 4}, 256), ElementsAre(2, 4)) << "as many runs as there can be";
}

// Holds the smoothing memories over several runs with a noise level of 10000 and a posterior ratio
// of 1.0 in every bin. The gains are refilled before each run, since the call replaces them with
// its result.
struct Smoother {
    // Leaves the new gains in `gainsQ15`.
    void run(const Words& magnitudes, int16_t gain_q15, int16_t snr_class = 0)
    {
        gainsQ15.assign(256, gain_q15);
        // The temporary vectors live until the call returns, so their pointers are valid for its
        // whole length.
        AudioCommonTcs(frames.common(), 256, 512, 8000, 1, snr_class, residual.data(), &noiseType, low.data(),
                       full.data(), 0, 500, magnitudes.data(), Words(256, 10000).data(), priorQ15.data(),
                       Words(256, 32768).data(), gainsQ15.data(), scratch.data(), 0);
    }
    // Turns the prior ratio, which is the square of speech over noise, back into the smoothed
    // speech magnitude.
    double magnitude(int k) const { return 10000 * std::sqrt(priorQ15[k] / 32768.0); }

    fixed_frame::TestFrames frames;
    Words low = Words(kTcsLowBandWords), full = Words(kTcsFullBandWords), scratch = Words(512 + kTcsScratchWords);
    Words residual = Words(257), priorQ15 = Words(256);
    Flags gainsQ15;
    int16_t noiseType = 0;
};

TEST(CepstralSmoothing, KeepsEnvelopeAndPitchAndTakesLonePeaks)
{
    // Half of 80000 is 40000, four times the noise, so the prior is 16 and the gain 16 / 17.
    // Smoothing a flat spectrum must not change it.
    Smoother smoother;
    Words magnitudes(257, 80000);
    smoother.run(magnitudes, 16384);
    for (const int k : {2, 30, 90, 128, 200}) {
        EXPECT_NEAR(smoother.magnitude(k) / 40000, 1, 0.03) << k;
        EXPECT_NEAR(smoother.gainsQ15[k] / 32768.0, 16.0 / 17, 0.005) << k;
    }
    // The lowest two bins are treated as free of speech, so they get the floor of 500 whatever
    // their input.
    EXPECT_EQ(smoother.gainsQ15[1], 500);
    EXPECT_THAT(smoother.residual, Each(40000));
    EXPECT_EQ(smoother.noiseType, kNoiseUndecided);

    // Two single bins at ten times the level would give 400000. They spread thinly over the
    // cepstrum, where no value passes as a pitch peak, so the slow memory keeps them near the old
    // 40000.
    magnitudes[40] = magnitudes[180] = 800000;
    smoother.run(magnitudes, 16384);
    EXPECT_LT(std::max(smoother.magnitude(40), smoother.magnitude(180)), 50000);

    for (size_t k = 0; k < magnitudes.size(); ++k) {
        // A ripple in the logarithm that repeats every 8 bins gathers in a single cepstral peak,
        // like that of a voice. It must pass at once in both halves of the spectrum, at crests
        // such as bin 8 and at troughs such as bin 12, although the memory still holds the flat
        // spectrum.
        magnitudes[k] = static_cast<int32_t>(80000 * std::exp(std::cos(constmath::kPi * static_cast<double>(k) / 4)));
    }
    for (const int16_t snr_class : {0, 1}) {
        smoother.run(magnitudes, 16384, snr_class);
        for (const int k : {8, 12, 40, 44, 160, 164}) {
            EXPECT_NEAR(smoother.magnitude(k) / (magnitudes[k] / 2.0), 1, 0.1) << k;
        }
    }
}

TEST(CepstralSmoothing, EmptyBinsNeitherOpenTheGainsNorSpoilLaterFrames)
{
    // A wholly empty spectrum must end at the floor and not at some gain made from the logarithm
    // of zero. The second part empties two bins of a loud frame: if that left a very low logarithm
    // in the slow memory, bin 60 would still be far down ten frames later.
    Smoother smoother;
    smoother.run(Words(257, 0), 16384, 1);
    EXPECT_THAT(smoother.gainsQ15, Each(500));
    Words magnitudes(257, 80000);
    magnitudes[0] = magnitudes[60] = 0;
    smoother.run(magnitudes, 16384, 1);
    for (int frame = 0; frame < 10; ++frame) {
        smoother.run(Words(257, 80000), 16384, 1);
    }
    EXPECT_NEAR(smoother.magnitude(60) / 40000, 1, 0.2);
}

TEST(NrSpectrum, AppliesGainsOrTheirComplementAndCapsTheTopAt32k)
{
    // All gains are 0.5 but one, which lies below the lower limit of 8192 and is therefore used as
    // 0.25. From bin 224, which is 7 kHz, the spectrum is four times as strong.
    Flags gains_q15(256, 16384);
    gains_q15[3] = 100;
    const Words magnitudes(256, 1000), posterior_q15(256, 65536);
    Words spectrum, residual, speech_estimate(256), weighted_q15(256);
    int32_t reference = 0;
    const auto run = [&](uint16_t features, int32_t voicing_q15, int16_t rate_index, int16_t plain) {
        spectrum.assign(514, 64000);
        std::fill(spectrum.begin() + 2 * 224, spectrum.end(), 256000);
        // Filled with -1 so that a run which does not write the residual can be told from one that
        // does.
        residual.assign(256, -1);
        return AudioCommonCalcNrSpec(8192, residual.data(), features, voicing_q15, &reference, spectrum.data(),
                                     spectrum.data(), magnitudes.data(), speech_estimate.data(), posterior_q15.data(),
                                     weighted_q15.data(), gains_q15.data(), 256, rate_index, plain);
    };
    // Bin 3 with 0.25 gives 16000 of 64000, an estimate of 250 and a residual of 750. Bin 256 has
    // no gain of its own and takes 0.5 from the bin below.
    EXPECT_EQ(run(0, 3931, kRateIndex16k, 0), 0);
    EXPECT_THAT((Words{spectrum[4], spectrum[7], spectrum[513], speech_estimate[3], residual[3], weighted_q15[3]}),
                ElementsAre(32000, 16000, 128000, 250, 750, 16384));
    // The complement leaves 0.75 of bin 3, a little less than 48000 because full scale is 32767.
    // The speech estimate still uses the gain itself, and the residual is not written.
    run(kNrSpecComplementBit, 3932, kRateIndex16k, 0);
    EXPECT_THAT((Words{spectrum[7], speech_estimate[3], residual[3]}), ElementsAre(47998, 250, -1));
    // In the plain form the gain applies directly again, and the topmost bin is cleared.
    run(kNrSpecComplementBit, 0, kRateIndex16k, 1);
    EXPECT_THAT((Words{spectrum[7], spectrum[513]}), ElementsAre(16000, 0));

    // Only the 32 kHz rate returns a power here; the reference becomes its square root, about
    // 11314.
    EXPECT_EQ(run(0, 0, kRateIndex32k, 0), 32 * 4 * 1000 * 1000);
    EXPECT_NEAR(spectrum[2 * 230], 64000, 10) << "a quarter, as 7 kHz had four times the level of 5 kHz";
    EXPECT_NEAR(reference, std::sqrt(128e6), 2);
}

TEST(SpectralLevel, FollowsTheNoiseAtOnceOrSlowly)
{
    int32_t frames = 0;
    int32_t now_db_q15 = 0;
    int32_t slow_db_q15 = 0;
    // The slow level has 36 frames for a step of 20 dB and covers about half of it, while the fast
    // one has arrived. Both lie 30 dB above the level in dBFS.
    for_each_frame(followed_by(noise(kRate, 4, 1, -60), noise(kRate, 0.36, 2, -40)), {}, [&](AudioCommonState& common) {
        ++frames;
        AudioCommonCalcSpecDb(&now_db_q15, frames, common.micAmplitude, 0);
        AudioCommonCalcSpecDb(&slow_db_q15, frames, common.micAmplitude, 1);
    });
    EXPECT_NEAR(now_db_q15 / 32768.0, -40 + 30, 1.5);
    EXPECT_NEAR(slow_db_q15 / 32768.0, -50 + 30, 1);
}

TEST(PauseDetector, NeedsAQuarterSecondLastsForEverAndEndsAtOnce)
{
    // The smoothed values and counters carry over between the calls below, so their order is part
    // of the test.
    Words smoothed(kSppBins), held(kSppBins), scratch(kSppScratchWords);
    int16_t counters[2];
    const Words noise_estimate(kSppBins, 1000), loud(kSppBins, 3000);
    int32_t frames = 0;
    const auto pauses = [&](const Words& magnitudes, int calls) {
        int count = 0;
        for (int i = 0; i < calls; ++i) {
            count += AudioCommonSpp(smoothed.data(), held.data(), counters, ++frames, magnitudes.data(),
                                    noise_estimate.data(), scratch.data());
        }
        return count;
    };
    EXPECT_EQ(pauses(noise_estimate, 13), 0);
    // 40000 calls are more than a 16-bit counter can hold, so the counters must stop and not wrap,
    // or the pause would break off.
    EXPECT_EQ(pauses(noise_estimate, 40000), 40000);
    // One loud frame ends the pause, and then the wait starts again: 26 quiet frames are not
    // enough, 36 are.
    EXPECT_EQ(pauses(loud, 1), 0);
    EXPECT_EQ(pauses(noise_estimate, 26), 0);
    EXPECT_GT(pauses(noise_estimate, 10), 0);
}

TEST(Coherence, FollowsItsFormulaAtEveryLevel)
{
    // The two levels show that the result does not depend on loudness, although the inputs are
    // scaled integers.
    for (const double level_dbfs : {-70, -10}) {
        const Signal first = noise(kRate, 0.5, 1, level_dbfs);
        // A delayed and weaker copy is fully coherent. Independent noise does not reach 0, because
        // the averages cover a limited time. Against silence the result must be 0, not a division
        // by zero.
        const std::pair<Signal, double> cases[] = {
            {scaled(delayed(first, 2), -6), 1}, {noise(kRate, 0.5, 2, level_dbfs), 0.12}, {silence(kRate, 0.5), 0}};
        for (const auto& [second, expected] : cases) {
            std::vector<int64_t> power1(256), power2(256), cross(512);
            Flags coherence_q15(256);
            for_each_frame(first, second, [&](AudioCommonState& common) {
                for (AudioCommonMicSlot& mic : std::span(common.mic, 2)) {
                    // Each microphone has its own exponent, so both spectra are first brought to
                    // the same one, in place. Otherwise the averages would mix frames of different
                    // scales.
                    AudioCommonShr32Vec(mic.spectrum, 514, static_cast<int16_t>(mic.exponent - 6), mic.spectrum);
                }
                AudioTmnrCalcCoherence(common.mic[0].spectrum, common.mic[1].spectrum, power1.data(), power2.data(),
                                       cross.data(), coherence_q15.data(), 256);
            });
            EXPECT_NEAR(std::accumulate(coherence_q15.begin(), coherence_q15.end(), 0.0) / 256 / 32768, expected, 0.04);
            // Recomputes bin 20 from the averages themselves; its cross term is the pair at words
            // 40 and 41. The lower limit of 1.0 covers the silent case.
            const double exact = std::pow(std::hypot(cross[40], cross[41]), 2) /
                                 std::max(static_cast<double>(power1[20]) * static_cast<double>(power2[20]), 1.0);
            EXPECT_NEAR(coherence_q15[20], 32768 * exact, 2);
        }
    }
}

TEST(Coherence, SumsAndQuotientsOf64Bits)
{
    // The quotient is cut, not rounded: 32768 / 3 gives 10922. Whole results come out one step
    // low, as 3.0 does with 98303. A divisor of zero or below is treated like 1, so that 5 gives
    // 163839.
    EXPECT_EQ(AudioTmnrDiv64BitQ15(1, 3), 10922);
    EXPECT_EQ(AudioTmnrDiv64BitQ15(3, 1), 98303);
    EXPECT_EQ(AudioTmnrDiv64BitQ15(5, 0), 163839);
    EXPECT_EQ(AudioTmnrDiv64BitQ15(5, -7), 163839);

    // Each pair gives (3 + 4i)(1 - 2i) = 11 - 2i, and three blocks add up to 33 and -6.
    Words x(2 * kCoherenceBlocks * kCoherenceBlockBins), y(x.size());
    for (size_t i = 0; i < x.size(); i += 2) {
        x[i] = 3, x[i + 1] = 4, y[i] = 1, y[i + 1] = 2;
    }
    // For the bin with INT32_MIN the imaginary sum is 2^31 - 4, which fits, although its first
    // term alone does not. The sums must therefore be wide and clamp only at the end, as the real
    // part does.
    x[2] = x[3] = INT32_MIN;
    int32_t cross[4];
    int32_t power[2];
    TMNR_Complex_Conj_Mult(x.data(), y.data(), 1, cross);
    TMNR_Complex_Conj_MultSelf(x.data(), 3, power);
    EXPECT_THAT(cross, ElementsAre(33, -6, INT32_MIN, 2147483644));
    EXPECT_THAT(power, ElementsAre(75, INT32_MAX));
    EXPECT_EQ(AudioTmnrSumPower64BitFp(x.data(), 1, 1), 10);
    // The squares of two INT32_MIN parts already add up to 2^63, one more than 64 bits can hold,
    // so the sum clamps.
    EXPECT_EQ(AudioTmnrSumPower64BitFp(x.data(), 0, 3), INT64_MAX);
}

}  // namespace

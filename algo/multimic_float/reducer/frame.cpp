// One frame of one band. In the lowest:
//
//   main ──┬─► noise estimate ──┬─► first Wiener pass ──► harmonics ─┐ steer all
//          │                    │                                    ┘ that learns
//          │                    ▼
//          ├─► coherence ──► fusion of steady and diffuse noise ──► Wiener pass
//   second ┤                    ▲                                        │
//          └─► blocking filter ─┘ in loud noise               cepstral smoothing
//                                                                        ▼
//              levels of speech and noise ──► floor ───────────────► final gain
//
// What learns from two microphones rests while the far end talks: its echo is as
// coherent as the talker.
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

constexpr float kFullScaleDb = 107.96211f;  // as mean bin power
constexpr float kMicDifferenceMemory = 0.8f;

// Mean squares of the reference's samples.
constexpr float kSilentReference = 500.0f;
constexpr float kLoudReference = 2000.0f;
// What a frame of each kind multiplies the echo-free weight by.
constexpr float kStepInSilence = 2.0f;
// A mean square of exactly 500 or 2000 still falls here, as both limits are compared strictly.
constexpr float kStepInEcho = 0.5f;
constexpr float kStepInLoudEcho = 0.25f;

constexpr int kVadTurningCount = 2;  // from here one frame against it clears the counter

constexpr float kHarmonicNoiseWeight = 0.1f;  // of the noise under a harmonic
constexpr float kSpeechMaskSnr = 4.0f;        // 6 dB
constexpr int kFirstTopBin = 224;             // 7 kHz

// The lowest band works on 257 bins: of a longer transform, on every second one.
void take_bins(const MmhfFloatBandState& band, const float* spectrum, float* bins, float* power)
{
    if (band.fftLength == 1024) {
        for (int k = 0; k < kBins; ++k) {
            // Bin k comes from bin 2k, so bin 256 reads floats 1024 and 1025, the last pair of a
            // 1024-point transform.
            bins[2 * k] = spectrum[4 * k];
            bins[2 * k + 1] = spectrum[4 * k + 1];
        }
    } else {
        std::copy_n(spectrum, 2 * kBins, bins);
    }
    AudioMmhfCalPow(bins, power, kBins);
}

float level_db(const float* power)
{
    // The lower limit of 1 puts digital silence at 0 dB instead of taking the logarithm of zero.
    return decibels(at_least(sum(power, kBins) / (kBins - 1), 1.0f));
}

// Returns the pitch period, or kNoPitch.
int32_t estimate_noise(MmhfFloatBandState& band, VqeSharedFloatArea& shared, FrameWork& work)
{
    const int32_t pitch = AudioMmhfNoiseEstimate(&band, &shared, nullptr, work.mainPower, work.noise, work.stage);
    // The weight goes on before the first Wiener pass, so the later stages see it too; under a low
    // harmonic it multiplies with the weight from spare_harmonics.
    for (int k = 0; k < kRumbleBins; ++k) {
        work.noise[k] *= kRumbleWeight;
    }
    return pitch;
}

void find_harmonics(MmhfFloatBandState& band, const VqeSharedFloatArea& shared, FrameWork& work)
{
    // The mask is only read here, so it must already be filled when this runs.
    if (band.tuning.neuralNr) {
        band.harmonics.pitchLag =
            AudioMmhfPreNnNr(&band, shared.mask, work.noise, work.mainPower, work.main, work.stage);
        AudioMmhfNnNoiseMdf(&band, shared.mask, work.noise, nullptr, work.mainPower);
    } else {
        band.harmonics.pitchLag = AudioMmhfPreNr(&band, &shared, work.noise, work.mainPower, work.main, work.stage);
    }
}

void detect_activity(MmhfFloatBandState& band, const VqeSharedFloatArea& shared, const FrameWork& work, int32_t pitch)
{
    // Called on its own line rather than inside the final condition, so that its counter advances
    // in each frame, even when music or a pitch already decides.
    const bool above_noise = AudioMmhffSimpleVad(&band.vad, work.mainPower, work.noise) == 1;
    const bool music = shared.musicHold >= 1 && shared.musicDetected == 1;
    band.levels.active = music || above_noise || pitch != kNoPitch;
}

// Noise of 1000 under a harmonic goes on as 100. The limits computed from it then allow a higher
// floor in that bin, which protects the harmonic.
void spare_harmonics(const MmhfFloatBandState& band, float* __restrict noise)
{
    const uint8_t* const flags = band.tuning.neuralNr ? band.harmonics.maskedFlags : band.harmonics.flags;
    for (int k = 0; k < kLowBins; ++k) {
        noise[k] *= flags[k] != 0 ? kHarmonicNoiseWeight : 1.0f;
    }
}

void measure_coherence(Coherence& smoothed, FrameWork& work)
{
    constexpr int kNyquist = kBins - 1;
    // The two power spectra and the cross spectrum are updated first, because the coherence is
    // formed from them.
    AudioMmhfAutoCorrelationA(work.main, work.main, smoothed.mainPower, kNyquist);
    AudioMmhfAutoCorrelationA(work.second, work.second, smoothed.secondPower, kNyquist);
    AudioMmhfCalcCoh(work.main, work.second, smoothed.crossPower, kNyquist);
    AudioMmhfCalcCohx(smoothed.crossPower, smoothed.mainPower, smoothed.secondPower, kNyquist, work.coherence);
    // The calls above stop short of the last bin, so it is set by hand; its squared coherence is
    // therefore 0 and not a leftover of the work buffer.
    work.coherence[2 * kNyquist] = work.coherence[2 * kNyquist + 1] = 0.0f;
    for (int k = 0; k < kBins; ++k) {
        work.squaredCoherence[k] = bin_power(work.coherence, k);
    }
}

// Where the network is sure of noise, its mask has the last word.
void deliver_gain(const MmhfFloatBandState& band, const VqeSharedFloatArea& shared, float* __restrict gain)
{
    std::copy_n(band.gain, kBins, gain);
    if (band.tuning.neuralNr) {
        for (int k = 0; k < kBins; ++k) {
            // The mask replaces the gain in both directions. With a threshold of 0.2, a mask of
            // 0.1 turns a gain of 0.3 into 0.1, but also a gain of 0.05 into 0.1. It may go below
            // the bin's floor, and band.gain keeps its own value.
            gain[k] = shared.mask[k] < band.tuning.maskThreshold ? shared.mask[k] : gain[k];
        }
    }
}

void tell_later_modules(const MmhfFloatBandState& band, const float* gain, VqeSharedFloatArea& shared,
                        float* __restrict speech_mask)
{
    std::fill_n(shared.multimicWork, kBins, 0.0f);
    shared.noHarmonics = band.harmonics.countBelow2kHz == 0;
    shared.highGainMean = AudioMmhVecMean(band.tuning.neuralNr ? shared.mask : gain, kFirstTopBin, kBins);
    // The last bin of speech_mask is not written. The speech power is what AudioMmhfNr stored,
    // taken before any gain map; over a noise power of 100 it must exceed 400 to give 1.
    for (int k = 0; k < kBins - 1; ++k) {
        speech_mask[k] = band.finalPass.speech[k] > kSpeechMaskSnr * band.noise.power[k] ? 1.0f : 0.0f;
    }
}

void reduce_lowest_band(MmhfFloatBandState& band, VqeSharedFloatArea& shared, float* gain, float* speech_mask,
                        FrameWork& work)
{
    take_bins(band, band.mainSpectrum, work.main, work.mainPower);
    // With one microphone the main spectrum stands in for the second, so the level difference
    // between the two is 0.
    take_bins(band, band.micCount == 2 ? band.secondSpectrum : band.mainSpectrum, work.second, work.secondPower);
    // This must run once per frame and before AudioMmhfNrAdjust, which reads the frame's level and
    // its drop from the previous one.
    AudioMmhfMicDifLevel(&band, work.mainPower, work.secondPower);
    AudioMmhfEchoDetect(&band, band.levels.reference);

    const int32_t pitch = estimate_noise(band, shared, work);
    find_harmonics(band, shared, work);
    // This must come before spare_harmonics: noise already lowered under the harmonics would make
    // the frame look further above the noise than it is.
    detect_activity(band, shared, work, pitch);
    spare_harmonics(band, work.noise);
    AudioMmhfSpPowerAftPreNr(&band, work.mainPower);

    measure_coherence(band.coherence, work);
    AudioMmhfUpdateCohc(&band, work.squaredCoherence, band.harmonics.flags);
    AudioMmhfNsEst(&band, work.coherence, work.squaredCoherence, work.mainPower, work.stage);
    AudioMmhfMultMicPara(&band, work.noise, work.mainPower, work.stage);
    // This has to follow AudioMmhfMultMicPara, which writes the floors and the trust afresh; in
    // the other order the loosening done here would be lost.
    AudioMmhfNrAdjust(&band, work.noise);
    AudioMmhfFilterModify(&band, work.main, work.second, work.stage);

    // The stages share work.stage as scratch: AudioMmhfMultMicPara puts its lowest floors there,
    // and this call lays its own arrays over them. What must outlast a stage belongs elsewhere.
    AudioMmhfNr(&band, &shared, work.noise, work.main, work.mainPower, work.stage);
    deliver_gain(band, shared, gain);
    tell_later_modules(band, gain, shared, speech_mask);
    // The gain and the speech mask are already written, so whatever this changes in the band can
    // act only from the next frame on.
    AudioMmhfModeAdapt(&band, pitch);
}

void reduce_upper_band(MmhfFloatBandState& band, const VqeSharedFloatArea& shared, float* gain, FrameWork& work)
{
    // A transform of fftLength points has fftLength / 2 + 1 complex bins, hence fftLength + 2
    // floats, which must fit into work.main. The rest is cleared of older contents.
    float* const end = std::copy_n(band.mainSpectrum, band.fftLength + 2, work.main);
    std::fill(end, std::end(work.main), 0.0f);
    AudioMmhfNoiseReduceHighBand(&band, work.main, &shared, gain, work.stage);
}

}  // namespace

extern "C" {

void AudioMmhfMicDifLevel(MmhfFloatBandState* band, const float* main_power, const float* second_power)
{
    Levels& levels = band->levels;
    const float main_db = level_db(main_power);
    const float difference_db = approx::abs(main_db - level_db(second_power));
    levels.micDifferenceDb = smooth(levels.micDifferenceDb, difference_db, kMicDifferenceMemory);
    // The old level has to be saved before the next line overwrites it. A second call in the same
    // frame would make both equal and hide a drop.
    levels.previousFrameDbfs = levels.frameDbfs;
    levels.frameDbfs = main_db - kFullScaleDb;
}

void AudioMmhfEchoDetect(MmhfFloatBandState* band, const float* reference)
{
    FloatX4 squares = splat4(0.0f);
    // Four samples are read at a time, so kReferenceSamples must be a multiple of four.
    for (int i = 0; i < kReferenceSamples; i += 4) {
        squares += load4(reference + i) * load4(reference + i);
    }
    const float power = sum_lanes(squares) / kReferenceSamples;
    const float step = power < kSilentReference ? kStepInSilence
                       : power > kLoudReference ? kStepInLoudEcho
                                                : kStepInEcho;
    Levels& levels = band->levels;
    levels.previousEchoFreeWeight = levels.echoFreeWeight;
    // The weight falls faster than it recovers: one loud frame quarters it, and two silent ones
    // are needed to double it back. The lower limit must stay above zero, since doubling could
    // never leave zero.
    levels.echoFreeWeight = within(step * levels.echoFreeWeight, kLeastEchoFreeWeight, kFullEchoFreeWeight);
}

// The decision turns after four frames that speak against it.
int16_t AudioMmhffSimpleVad(MmhfSimpleVad* vad, const float* power, const float* noise)
{
    const int bins = vad->lastBin - vad->firstBin + 1;
    int counter = vad->counter;
    // Comparing with a product avoids dividing by the noise, which may be zero. Equality counts
    // against speech, so an all-zero frame does too.
    if (sum(power + vad->firstBin, bins) > vad->powerRatio * sum(noise + vad->firstBin, bins)) {
        // With a lowerLimit of 2 and the counter at 5, frames of noise give 0, -1, -2 and -3; only
        // the last passes the limit, clears the decision and is pinned to -2. Between the limits
        // the old decision stands.
        counter = counter <= -kVadTurningCount ? 0 : counter + 1;
    } else {
        counter = counter >= kVadTurningCount ? 0 : counter - 1;
    }
    if (counter > vad->upperLimit) {
        counter = vad->upperLimit;
        vad->decision = 1;
    } else if (counter < -vad->lowerLimit) {
        counter = -vad->lowerLimit;
        vad->decision = 0;
    }
    vad->counter = static_cast<int16_t>(counter);
    return vad->decision;
}

int32_t AudioVoiceMmhfFnrApply(MmhfFloatBandState* band, VqeSharedFloatArea* shared, float* gain, float* speech_mask,
                               float* work)
{
    // The caller's buffer must be large enough and suitably aligned for a whole FrameWork.
    FrameWork& arrays = *reinterpret_cast<FrameWork*>(work);
    if (band->index == 0) {
        reduce_lowest_band(*band, *shared, gain, speech_mask, arrays);
    } else {
        // In the upper bands speech_mask is left untouched.
        reduce_upper_band(*band, *shared, gain, arrays);
    }
    return 0;
}

}  // extern "C"

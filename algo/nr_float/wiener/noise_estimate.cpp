// The noise power of microphone 0. It follows the input wherever speech is unlikely:
// by the SNR around each bin, by a pitch in this frame, by harmonics in the last 20.
// The minimum of 20 frames pulls up an estimate that louder noise has left behind.
#include <algorithm>

#include "algo/nr_float/wiener/wiener_band.h"

using namespace pmwf;

namespace {

// Averages the input into `noisePsd` during the start, and afterwards steers that average by a
// speech presence found anew in each frame. The input is divided by the previous noise estimate,
// smoothed over a short and a long window of bins, and turned into two probabilities whose product
// is the presence. That array is then refined in place and sets how far each bin may move towards
// the input. Minimum tracking runs before the final smoothing, because both the release of stuck
// bins and the hurried update compare the estimate with this frame's `minPow`.
constexpr int kStartFrames = 31;
constexpr float kStartSmoothing = 0.967741966f;  // 30/31
constexpr float kStartShare = 0.5f;              // of the input's power is taken for noise

constexpr int kFirstPitchQuefrency = 31;  // 516 Hz
constexpr int kLastPitchQuefrency = 227;  // 70 Hz
constexpr float kPitchPeak = 0.36f;       // cepstral value
constexpr int kHarmonicBinsOfVoice = 4;

constexpr float kMostPostSnr = 32768.0f;  // 45 dB
// The likelihood ratio of one bin, raised to a weight for the bins that were averaged.
// At FFT 1024 the bins below 500 Hz have weights of their own.
constexpr int kLowBinsAt1024 = 32;
constexpr float kLocalWeightAtStart = 20.64f;
constexpr float kLocalWeightSlope = 37.97333f;  // over FFT bins
constexpr float kLocalWeightLow = 8.0f;
constexpr float kGlobalWeight = 2.0f;
constexpr float kGlobalWeightLow = 25.7f;
// Keeps the odds finite: exp(20) times 4 is about 2e9, well within a float. An overflow to
// infinity would make odds / (1 + odds) a NaN, which would then stay in the noise estimate.
constexpr float kMostLogLikelihood = 20.0f;
// Equals a presence of 0.8 when the likelihood ratio is 1 and the frame says nothing either way.
constexpr float kSpeechOdds = 4.0f;        // before the frame is seen
constexpr float kMostPresence = 0.99f;     // keeps the noise estimates from standing still for good
constexpr float kVoicedPresence = 0.999f;  // of every bin, with a pitch or with echo

constexpr int kMinimumAgeFrames = 19;
constexpr float kStuckPresence = 0.4f;
constexpr int kStuckFrames = 100;
constexpr float kLagBehindMinimum = 2.0f;  // power ratio from which the estimate hurries
constexpr float kHurriedPresence = 0.8f;   // at most
constexpr float kHurriedSmoothing = 0.5f;

// At 48 kHz the minimum is the noise, unless it is too loud to be. Powers.
constexpr float kMostNoise48k = 20000.0f;
constexpr float kUsualNoise48k = 5000.0f;

constexpr int kLongestHalfWindow = 16;

// The pitch search works in the memory right behind this struct, so the caller's buffer must be
// larger than the struct itself.
struct NoiseWork {
    float paddedSnr[kLongestHalfWindow + kBinRoom + kLongestHalfWindow];
    float presence[kBinRoom];
};

float share(int16_t per_10000)
{
    return per_10000 / 10000.0f;
}

// Speech presence from a smoothed posterior SNR, for speech of a fixed SNR.
struct PresenceModel {
    explicit PresenceModel(const PmwfBandState& band) : lowBins(band.fftLength == 1024 ? kLowBinsAt1024 : 0)
    {
        const float snr = approx::pow(10.0f, band.params.speechSnrDb / 20.0f);
        // With `speechSnrDb` at 20, snr is 10, the offset -2.40 and the slope 0.91, so a bin
        // speaks for speech from a posterior SNR of about 2.6. At a posterior SNR of 1 and a
        // weight of 2, the logarithm is -2.98, the odds are 0.20 and the presence is 0.17.
        offset = approx::log(1.0f / (1.0f + snr));
        slope = snr / (1.0f + snr);
    }

    FloatX4 log_likelihood(FloatX4 weight, FloatX4 post_snr) const
    {
        return min4(weight * (offset + slope * post_snr), splat4(kMostLogLikelihood));
    }

    int lowBins;
    float offset;
    float slope;
};

// In place, for bins 0 to `last_bin`.
void log_likelihood_to_presence(float* values, int last_bin)
{
    // Blocks of four starting at `last_bin` itself reach up to three values beyond it, so the
    // arrays need that room.
    for (int k = 0; k <= last_bin; k += 4) {
        store4(values + k, kSpeechOdds * pmwf::exp(load4(values + k)));
    }
    for (int k = 0; k <= last_bin; k += 4) {
        const FloatX4 odds = load4(values + k);
        store4(values + k, divide4(odds, 1.0f + odds));
    }
}

// The noise that this frame suggests, smoothed into the estimate.
inline float next_noise(float noise, float power, float presence, float smoothing)
{
    // Presence 1 leaves the noise as it is, and presence 0 lets smoothing alone set the pace. For
    // noise 100, power 200 and both factors at 0.9, the suggestion is 110 and the new noise 101.
    const float suggested = power + presence * (noise - power);
    return suggested + smoothing * (noise - suggested);
}

void learn_first_noise(PmwfBandState& band, const float* power)
{
    for (int k = 0; k <= band.bins(); ++k) {
        const float target = kStartShare * power[k];
        band.noisePsd[k] = kStartSmoothing * (band.noisePsd[k] - target) + target;
    }
}

int harmonic_frames_of(const PmwfBandState& band)
{
    return static_cast<int>(
        std::ranges::count_if(band.harmHistory, [](int32_t bins) { return bins >= kHarmonicBinsOfVoice; }));
}

void take_minimum_for_noise(PmwfBandState& band)
{
    for (int k = 0; k < band.bins(); ++k) {
        // A minimum above the limit is replaced, not clipped: 18000 is kept, but 25000 becomes
        // 5000.
        band.noisePsd[k] = band.minPow[k] > kMostNoise48k ? kUsualNoise48k : band.minPow[k];
    }
}

}  // namespace

extern "C" {

void AudioVoicePmwfDSANoiseEstimate(PmwfBandState* band, const float* power, void* work)
{
    // The start returns before any tracking, so the minima, counters and presence memories are
    // left untouched until it is over.
    if (band->frameCount <= kStartFrames) {
        learn_first_noise(*band, power);
        return;
    }
    auto& own = *static_cast<NoiseWork*>(work);
    const int32_t pitch = AudioVoicePmwfPitchJudge(band, power, &own + 1);
    // Written behind a gap of `longHalf` values, which the smoothing fills with padding.
    AudioVoicePostSNRCal(band, power, own.paddedSnr + band->longHalf);
    AudioVoiceSNRpostSmooth(band, own.paddedSnr, nullptr);
    AudioVoiceDSAspeechProbLocalCalculate(band, own.presence);
    AudioVoiceDSAspeechProbGlobalMultiply(band, own.presence);
    AudioVoiceSpeechProbSmooth(band, own.presence);
    // During a hold the minima and the counters of stuck bins stand still, so the held frames do
    // not enter the power history.
    if (band->noiseHold == 0) {
        AudioVqePmwfSigalPwrMinTrack(band, power);
        ZelvoDsaNoiseTrackAcceleration(band, own.presence);
    }
    AudioVoiceDSAnoiseEstiSmooth(band, power, own.presence, pitch, harmonic_frames_of(*band));
    if (band->sampleRate == 48000) {
        take_minimum_for_noise(*band);
    }
}

int32_t AudioVoicePmwfPitchJudge(PmwfBandState* band, const float* power, void* work)
{
    float* const cepstrum = static_cast<float*>(work);
    real_cepstrum(power, kTinyPower, cepstrum, band->fft, cepstrum + band->fftLength + 2);
    // One quefrency above the threshold is enough to call the whole frame voiced. The last one is
    // included, hence the + 1.
    const auto peaks = std::count_if(cepstrum + kFirstPitchQuefrency, cepstrum + kLastPitchQuefrency + 1,
                                     [](float value) { return value > kPitchPeak; });
    return peaks > 0 ? kVoiced : kUnvoiced;
}

void AudioVoicePostSNRCal(const PmwfBandState* band, const float* power, float* post_snr)
{
    const int bins = band->bins();
    for (int k = 0; k <= bins; ++k) {
        // The floor under the noise prevents a division by zero, and the cap keeps one extreme bin
        // from dominating the window means around it.
        post_snr[k] = std::min(power[k] / std::max(band->noisePsd[k], kTinyPower), kMostPostSnr);
    }
}

void AudioVoiceSNRpostSmooth(PmwfBandState* band, float* padded_snr, void*)
{
    const int count = band->bins() + 1;
    float* const snr = padded_snr + band->longHalf;
    // Repeating the outermost bins lets the windows run past both ends without pulling the means
    // there towards zero.
    std::fill_n(padded_snr, band->longHalf, snr[0]);
    std::fill_n(snr + count, band->longHalf, snr[count - 1]);
    const float smoothing = share(band->params.snrSmoothing);
    // The filter sums forward from its start, so starting half a window early centres the mean on
    // each bin.
    ZELVO_PMWF_DSA_MeanFilter(snr - band->shortHalf, band->snrLocal, band->shortWindow, count, smoothing);
    ZELVO_PMWF_DSA_MeanFilter(snr - band->longHalf, band->snrGlobal, band->longWindow, count, smoothing);
}

void ZELVO_PMWF_DSA_MeanFilter(const float* values, float* smoothed, int32_t window, int32_t count, float factor)
{
    // Joins the average over the window and the share of the new value in one factor. For a window
    // of 3 and a factor of 0.8, a sum of 6 and an old value of 1 give 0.8 + 0.4 = 1.2.
    const float weight = (factor > 1.0f ? 0.0f : 1.0f - factor) * (1.0f / static_cast<float>(window));
    int k = 0;
    for (; k + 4 * kSumGroups <= count; k += 4 * kSumGroups) {
        const auto sums = window_sums(values + k, window);
        for (int g = 0; g < kSumGroups; ++g) {
            store4(smoothed + k + 4 * g, factor * load4(smoothed + k + 4 * g) + weight * sums[g]);
        }
    }
    // Takes what the blocks leave over. The count is `bins() + 1`, so the topmost bin ends up here
    // when `bins()` is a multiple of the block size.
    for (; k < count; ++k) {
        float sum = 0.0f;
        for (int j = 0; j < window; ++j) {
            sum += values[k + j];
        }
        smoothed[k] = factor * smoothed[k] + weight * sum;
    }
}

void AudioVoiceDSAspeechProbLocalCalculate(const PmwfBandState* band, float* presence)
{
    const PresenceModel model(*band);
    const float weight_per_bin = kLocalWeightSlope / band->fftLength;
    for (int k = 0; k <= band->bins(); k += 4) {
        // The falling weight is counted from the end of the low bins. At FFT 512 it goes from
        // 20.64 at bin 0 to about 1.65 at bin 256; at 1024 it starts at bin 32 and ends near 2.84.
        // As 32 is a multiple of four, no block straddles the border.
        const FloatX4 place = to_float4(IntX4{0, 1, 2, 3} + (k - model.lowBins));
        const FloatX4 weight =
            k < model.lowBins ? splat4(kLocalWeightLow) : kLocalWeightAtStart - weight_per_bin * place;
        store4(presence + k, model.log_likelihood(weight, load4(band->snrLocal + k)));
    }
    log_likelihood_to_presence(presence, band->bins());
}

void AudioVoiceDSAspeechProbGlobalMultiply(const PmwfBandState* band, float* presence)
{
    const PresenceModel model(*band);
    const int bins = band->bins();
    float global[kBinRoom];
    for (int k = 0; k <= bins; k += 4) {
        const FloatX4 weight = splat4(k < model.lowBins ? kGlobalWeightLow : kGlobalWeight);
        store4(global + k, model.log_likelihood(weight, load4(band->snrGlobal + k)));
    }
    log_likelihood_to_presence(global, bins);
    for (int k = 0; k <= bins; k += 4) {
        // Both views must agree: a lone peak with quiet surroundings gets a low global value,
        // which pulls the product down.
        store4(presence + k, load4(presence + k) * load4(global + k));
    }
}

void AudioVoiceSpeechProbSmooth(PmwfBandState* band, float* presence)
{
    const float smoothing = share(band->params.presenceSmoothing);
    float* const slot = band->sppRingDsa[band->frameSlot];
    for (int k = 0; k <= band->bins(); k += 4) {
        const FloatX4 now = load4(presence + k);
        const FloatX4 capped = min4(now, splat4(kMostPresence));
        const FloatX4 smoothed = smoothing * load4(band->sppSmooth + k) + (1.0f - smoothing) * now;
        store4(slot + k, capped);
        store4(band->sppSmooth + k, smoothed);
        // The cap applies once presence has been high for long, so short speech can still stop the
        // update fully. With a smoothing of 0.9, a steady presence of 1 passes 0.99 after 44
        // frames, and from then on 1 % of the input gets through.
        store4(presence + k, select4(smoothed > kMostPresence, capped, now));
    }
}

void AudioVqePmwfSigalPwrMinTrack(PmwfBandState* band, const float* power)
{
    const int bins = band->bins();
    std::copy_n(power, bins, band->powHistory[band->powHistorySlot]);
    band->powHistorySlot = (band->powHistorySlot + 1) % kHistoryFrames;
    for (int k = 0; k < bins; ++k) {
        const float minimum = band->minPow[k];
        const bool above = power[k] > minimum;
        // Counts the frames since the minimum was set or last searched. A lower power takes over
        // at once, whereas a rise shows up only in the search at 19. The count cannot run past
        // that value, because the search resets it.
        band->minCount[k] = static_cast<int16_t>((band->minCount[k] + 1) * (above ? 1 : 0));
        band->minPow[k] = above ? minimum : power[k];
    }
    for (int k = 0; k < bins; ++k) {
        if (band->minCount[k] == kMinimumAgeFrames) {
            ZelvoDsaNoiseMinUpdate(band, k);
        }
    }
}

void ZelvoDsaNoiseMinUpdate(PmwfBandState* band, int32_t bin)
{
    if (band->minCount[bin] != kMinimumAgeFrames) {
        return;
    }
    // The current frame is already in the history, so the new minimum never exceeds the present
    // power.
    float minimum = band->powHistory[0][bin];
    for (const auto& frame : band->powHistory) {
        minimum = std::min(minimum, frame[bin]);
    }
    band->minCount[bin] = 0;
    band->minPow[bin] = minimum;
}

void ZelvoDsaNoiseTrackAcceleration(PmwfBandState* band, const float* presence)
{
    const int bins = band->bins();
    for (int k = 0; k < bins; ++k) {
        // Louder noise looks like speech and so blocks its own update. After 100 frames in a row
        // above 0.4, the estimate is lifted to the minimum: 50 becomes 300 if that is the minimum,
        // while 400 would stay. One frame at or below 0.4 starts the count again.
        const int frames = (band->accelCount[k] + 1) * (presence[k] > kStuckPresence ? 1 : 0);
        const bool stuck = frames >= kStuckFrames;
        const float noise = band->noisePsd[k];
        const float released = std::max(noise, band->minPow[k]);
        band->noisePsd[k] = stuck ? released : noise;
        band->accelCount[k] = static_cast<int16_t>(stuck ? 0 : frames);
    }
}

void AudioVoiceDSAnoiseEstiSmooth(PmwfBandState* band, const float* power, const float* presence, int32_t pitch,
                                  int32_t harmonic_frames)
{
    const int bins = band->bins();
    float* const noise = band->noisePsd;
    const float smoothing = share(band->noiseHold == 1 ? band->params.holdSmoothing : band->params.noiseSmoothing);
    if (band->noiseHold == 1 || pitch == kVoiced) {
        for (int k = 0; k < bins; ++k) {
            // The presence of the single bins is ignored here, since weak harmonics could be
            // missed and leak into the noise.
            noise[k] = next_noise(noise[k], power[k], kVoicedPresence, smoothing);
        }
    } else if (harmonic_frames >= 1) {
        for (int k = 0; k < bins; ++k) {
            noise[k] = next_noise(noise[k], power[k], presence[k], smoothing);
        }
    } else {
        for (int k = 0; k <= bins; ++k) {
            // Moves at least a tenth of the way to the input, however sure speech seems. For noise
            // 100, minimum 300, power 400 and presence 0.99, the result is 130; the usual update
            // with a smoothing of 0.9 would give 100.3. Recent harmonics rule this path out, as
            // the minimum may then contain voice.
            const float hurried =
                next_noise(noise[k], power[k], std::min(presence[k], kHurriedPresence), kHurriedSmoothing);
            const float usual = next_noise(noise[k], power[k], presence[k], smoothing);
            noise[k] = kLagBehindMinimum * noise[k] < band->minPow[k] ? hurried : usual;
        }
    }
}

}  // extern "C"

// What two microphones tell. A talker near the device is coherent between them; the
// noise of a room comes from all sides and has the coherence of a diffuse field. From
// that follows the diffuse share of each bin, and whether a talker is heard at all.
#include <cmath>

#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

constexpr float kSpectrumMemory = 0.75f;

constexpr int kStartUpFrames = 99;
constexpr int kEarlySpeechFrames = 100;
constexpr int kMostSpeechFrames = 32766;
constexpr float kEarlySpeechRate = 0.5f;  // per frame
constexpr float kSpeechRate = 0.01f;
constexpr float kNoiseRate = 0.005f;
constexpr float kRisingSpeechFactor = 2.0f;  // on the rate, where the coherence is higher than usual
constexpr int kFirstLowBin = 2;
constexpr int kFirstMidBin = kBinAt500Hz;
constexpr int kMidBins = 100;

// The diffuse share is faded in from kEchoFree to this echo-free weight.
constexpr float kFullyEchoFree = 0.45f;

constexpr float kMostMicDifferenceDb = 20.0f;  // beyond it one microphone is covered or dead
constexpr float kHarmonicDiffuseWeight = 0.1f;

// The window of the talker's detection, in bins.
constexpr int kWindowSearchStart = 60;
constexpr int kWindowWidth = 32;
constexpr int kWideWindowWidth = 56;
constexpr float kIncoherentNoise = 0.5f;  // squared coherence below which noise is incoherent
constexpr int kTellingBins = 3;           // in a row, in which it is
constexpr float kClearContrast = 0.3f;    // between two squared coherences
constexpr int kPauseFrames = 10;
constexpr float kTrackMemory = 0.98f;  // per frame
constexpr float kRisingPauseMemory = 0.995f;
constexpr float kTalkerShareMemory = 0.9f;
// Where a talker begins, in squared coherence.
constexpr float kMarginAbovePauses = 0.1f;
constexpr float kLeastTalker = 0.4f;
constexpr float kWayFromNoiseToSpeech = 0.333f;

// In lanes: g++ 12 fuses a complex product of interleaved floats, whatever it is told.
ComplexX4 smooth_product(ComplexX4 before, ComplexX4 x, ComplexX4 y)
{
    return {kSpectrumMemory * before.re + (1.0f - kSpectrumMemory) * (x.re * y.re + x.im * y.im),
            kSpectrumMemory * before.im + (1.0f - kSpectrumMemory) * (x.im * y.re - x.re * y.im)};
}

void learn_usual_coherence(MmhfFloatBandState& band, const float* __restrict squared, const uint8_t* __restrict flags)
{
    Coherence& coherence = band.coherence;
    if (band.harmonics.count > 0) {
        count_up(coherence.speechFrames, kMostSpeechFrames);
    }
    float speech_rate = kSpeechRate;
    if (band.tuning.blockingFilter) {
        const bool early = coherence.speechFrames < kEarlySpeechFrames;
        speech_rate = coherence.talkerShare * (early ? kEarlySpeechRate : kSpeechRate);
    }
    for (int k = 0; k < kBins; ++k) {
        const float rate = squared[k] > coherence.ofSpeech[k] ? kRisingSpeechFactor * speech_rate : speech_rate;
        const float for_speech = flags[k] != 0 ? rate : 0.0f;
        const float for_noise = flags[k] != 0 ? 0.0f : kNoiseRate;
        coherence.ofSpeech[k] = (1.0f - for_speech) * coherence.ofSpeech[k] + for_speech * squared[k];
        coherence.ofNoise[k] = (1.0f - for_noise) * coherence.ofNoise[k] + for_noise * squared[k];
    }
}

double above(double x, double low)
{
    return x > low ? x : low;
}

// The coherence c + jd lies on the line from that of the diffuse field, b, to a point
// of the unit circle, the talker's, whose real part is e. Its distance from the talker,
// over the whole line, is the diffuse share. In the low bins the line is so short that
// single precision leaves nothing of it.
float diffuse_share(double b, double c, double d)
{
    const double along = c - b;
    const double e = (b * d * d + std::abs(along) * std::sqrt(d * d * (1 - b * b) + along * along)) /
                     above(d * d + along * along, kTiny);
    const double line = 1 - 2 * b * e + b * b;
    const double share =
        (1 - b * e - std::sqrt(above(b * b * (e * e - 1) + (c * c + d * d) * line, 0))) / above(line, kTiny);
    return at_most(static_cast<float>(share * share), 1.0f);
}

// The same from experience: where this frame lies between usual speech (0) and usual noise (1).
float learnt_share(float squared, float of_speech, float of_noise, float otherwise)
{
    const float between = (of_speech - squared) / at_least(of_speech - of_noise, kTiny);
    const bool telling = (of_speech > of_noise) & (squared != of_speech) & (squared != of_noise);
    return telling ? within(between, 0.0f, 1.0f) : otherwise;
}

void estimate_diffuse_shares(Coherence& __restrict usual, const float* __restrict coherence,
                             const float* __restrict squared, float* __restrict share)
{
    for (int k = 1; k < kBins; ++k) {
        share[k] = diffuse_share(g_AUDIO_MMHF_CNN_WB[k - 1], coherence[2 * k], coherence[2 * k + 1]);
    }
    usual.lowDiffuseShare = AudioMmhVecMean(share, kFirstLowBin, kFirstMidBin);
    for (int k = 0; k < kLowBins; ++k) {
        share[k] = std::sqrt(share[k] * learnt_share(squared[k], usual.ofSpeech[k], usual.ofNoise[k], share[k]));
    }
}

// The lowest bin, up to start + 1, that begins a run of incoherent noise; else -1.
int first_telling_bin(const float* of_noise, int start)
{
    int found = -1;
    int in_a_row = 0;
    for (int k = start + 1; k >= 0; --k) {
        in_a_row = of_noise[k] < kIncoherentNoise ? in_a_row + 1 : 0;
        found = in_a_row >= kTellingBins ? k : found;
    }
    return found;
}

bool talker_is_absent(const Coherence& coherence, float now, float of_noise)
{
    const float of_speech = coherence.windowMean;
    const auto stays_below = [&](float limit) { return now < limit && coherence.fastTrack < limit; };
    const float above_pauses = coherence.pauseTrack + kMarginAbovePauses;
    const float above_noise =
        at_most(at_least(above_pauses, kLeastTalker), of_noise + kWayFromNoiseToSpeech * (of_speech - of_noise));
    if (of_noise + kClearContrast < of_speech && stays_below(above_noise)) {
        return true;
    }
    return of_speech > of_noise && coherence.pauseTrack + kClearContrast < of_speech && stays_below(above_pauses);
}

}  // namespace

extern "C" {

void AudioMmhfAutoCorrelationA(const float* x, const float* y, float* __restrict smoothed, int32_t bins)
{
    for (int k = 0; k < bins; ++k) {
        const float product = x[2 * k] * y[2 * k] + x[2 * k + 1] * y[2 * k + 1];
        smoothed[k] = kSpectrumMemory * smoothed[k] + (1.0f - kSpectrumMemory) * product;
    }
}

void AudioMmhfCalcCoh(const float* x, const float* y, float* __restrict smoothed, int32_t bins)
{
    int i = 0;
    for (; i + 8 <= 2 * bins; i += 8) {
        store_complex4(smoothed + i,
                       smooth_product(load_complex4(smoothed + i), load_complex4(x + i), load_complex4(y + i)));
    }
    for (; i < 2 * bins; i += 2) {
        const auto one = [i](const float* bin) { return ComplexX4{splat4(bin[i]), splat4(bin[i + 1])}; };
        const ComplexX4 result = smooth_product(one(smoothed), one(x), one(y));
        smoothed[i] = result.re[0];
        smoothed[i + 1] = result.im[0];
    }
}

void AudioMmhfCalcCohx(const float* cross, const float* x_power, const float* y_power, int32_t bins,
                       float* __restrict coherence)
{
    for (int k = 0; k < bins; ++k) {
        const float scale = approx::reciprocal_root(at_least(x_power[k] * y_power[k], kTiny));
        coherence[2 * k] = scale * cross[2 * k];
        coherence[2 * k + 1] = scale * cross[2 * k + 1];
    }
}

void AudioMmhfUpdateCohc(MmhfFloatBandState* band, const float* squared, const uint8_t* flags)
{
    Coherence& coherence = band->coherence;
    if (band->frame <= kStartUpFrames) {
        std::copy_n(squared, kBins, coherence.ofSpeech);
        std::copy_n(squared, kBins, coherence.ofNoise);
    } else if (band->levels.echoFreeWeight > kEchoFree) {
        learn_usual_coherence(*band, squared, flags);
    }
    coherence.midMaximum = *std::max_element(squared + kFirstMidBin, squared + kFirstMidBin + kMidBins);
    coherence.midMean = mean(squared + kFirstMidBin, kMidBins);
}

void AudioMmhfNsEst(MmhfFloatBandState* band, const float* coherence, const float* squared,
                    const float* __restrict power, float* __restrict share)
{
    Coherence& state = band->coherence;
    std::fill_n(share, kBins + 1, 0.0f);
    state.lowDiffuseShare = 0.0f;
    if (band->levels.micDifferenceDb <= kMostMicDifferenceDb) {
        estimate_diffuse_shares(state, coherence, squared, share);
    }
    for (int k = 0; k < kLowBins; ++k) {
        share[k] *= band->harmonics.flags[k] != 0 ? kHarmonicDiffuseWeight : 1.0f;
    }
    const float fade = within((band->levels.echoFreeWeight - kEchoFree) / (kFullyEchoFree - kEchoFree), 0.0f, 1.0f);
    for (int k = 0; k < kBins; ++k) {
        state.halfDiffuseShare[k] = 0.5f * share[k];
        share[k] *= fade;
        state.diffusePower[k] = share[k] * power[k];
    }
    AudioVoiceMmhfCohVad(band, squared);
}

int32_t AudioVoiceMmhfCohRange(MmhfFloatBandState* band, int32_t start, int32_t* width)
{
    Coherence& coherence = band->coherence;
    int lowest = first_telling_bin(coherence.ofNoise, start);
    if (lowest < 0) {
        lowest = std::max(start, 0);
        *width = kWideWindowWidth;
    }
    float total = sum(coherence.ofSpeech + lowest, *width);
    float best_total = total;
    int best = lowest;
    for (int first = lowest + 1; first + *width <= kLowBins; ++first) {
        total += coherence.ofSpeech[first + *width - 1] - coherence.ofSpeech[first - 1];
        if (total > best_total) {
            best_total = total;
            best = first;
        }
    }
    // Once the talker is known, the window only leaps for a clearly better place.
    const float best_mean = best_total / static_cast<float>(*width);
    const bool stays = std::abs(best - coherence.windowStart) >= *width &&
                       coherence.speechFrames > kEarlySpeechFrames && lowest < coherence.windowStart &&
                       coherence.windowMean + kClearContrast > best_mean;
    if (!stays) {
        coherence.windowStart = best;
        coherence.windowMean = best_mean;
    }
    return coherence.windowStart;
}

void AudioVoiceMmhfCohVad(MmhfFloatBandState* band, const float* squared)
{
    Coherence& coherence = band->coherence;
    int32_t width = kWindowWidth;
    const int32_t first = AudioVoiceMmhfCohRange(band, kWindowSearchStart, &width);
    const float now = mean(squared + first, width);
    if (band->harmonics.framesSince > kPauseFrames) {
        coherence.pauseTrack =
            smooth(coherence.pauseTrack, now, now > coherence.pauseTrack ? kRisingPauseMemory : kTrackMemory);
    }
    coherence.fastTrack = smooth(coherence.fastTrack, now, kTrackMemory);

    coherence.talker = !talker_is_absent(coherence, now, mean(coherence.ofNoise + first, width));
    const bool onset = coherence.talker == 1 && coherence.talkerShare < kTalkerPresent;
    coherence.talkerShare = onset ? 1.0f : smooth(coherence.talkerShare, coherence.talker, kTalkerShareMemory);
}

// ---- For hosts: nothing in the library calls these ----

void AudioMmhfCalcCohc(const float* cross, const float* x_power, const float* y_power, int32_t bins, float* squared)
{
    for (int k = 0; k < bins; ++k) {
        squared[k] = bin_power(cross, k) / at_least(x_power[k] * y_power[k], kTiny);
    }
}

}  // extern "C"

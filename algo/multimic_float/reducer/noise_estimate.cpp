// The steady noise of the main microphone. Each bin follows its power as far as speech
// is unlikely in it, which is judged by the SNR of its close and of its wide
// neighbourhood; frames with a pitch hardly count. With the neural reducer, its mask
// has a say as well.
#include "algo/common/rules.h"
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

constexpr int kStartUpFrames = 10;  // taken for noise
constexpr float kStartUpMemory = 0.9f;
constexpr float kNoiseMemory = 0.8825f;
constexpr float kVoicedPresence = 0.9989f;
constexpr float kPresenceMemory = 0.9394f;

constexpr float kLargestSnr = 32768.0f;
constexpr int kLocalReach = 1;  // bins to each side
constexpr int kGlobalReach = 8;

// The log-likelihood ratio of speech is a line over the SNR.
struct Likelihood {
    float slope, offset;
};
constexpr int kFirstTabledBin = 14;
constexpr Likelihood kGlobalLow = {19.5255f, -36.6498f};  // below 500 Hz
constexpr Likelihood kGlobalHigh = {1.0029f, -1.8824f};
constexpr float kLargestLogRatio = 10.0f;
constexpr float kSpeechOdds = 3.0f;  // before anything is heard

// A voiced frame marks the bins whose diffuse trust is below this. A mark counts one up,
// and a frame without it two down.
constexpr float kSuppressedTrust = 0.1f;
constexpr int kUnmarkedStep = -2;
constexpr int kMostSuppressedFrames = 12;
constexpr int kLongestOnsetCount = 9;  // from 1 to here that count is an onset
// A marked bin is kept out of the noise in these frames of an onset.
constexpr int kFirstProtectedFrame = 3;
constexpr int kLastProtectedFrame = 14;
constexpr int kMostOnsetFrames = 30;
constexpr float kProtectedPresence = 0.999f;

// Noise levels of music, as mean bin power / 10000.
constexpr float kMusicNoiseScale = 1.0e-4f;
constexpr float kLoudestMusicNoise = 8000.0f;
constexpr float kSureMusicNoise = 5000.0f;
constexpr float kSureMusicProbability = 0.9f;

constexpr float kMaskedNoiseMemory = 0.88f;
constexpr float kMaskedVoicedPresence = 0.998f;
constexpr float kLongFrameMaskThreshold = 0.25f;  // at most, at FFT 1024

struct EstimatorArrays {
    float cepstrum[512];
    float fftWork[514];
    float snr[kBins + 2 * kGlobalReach];
    float presence[kBins];
};

float presence_at(float snr, Likelihood line)
{
    const float odds = kSpeechOdds * bounded_exp(at_most(line.slope * snr + line.offset, kLargestLogRatio));
    return odds / (odds + 1.0f);
}

void judge_presence(MmhfFloatBandState& band, const float* power, float* snr, float* __restrict presence)
{
    NoiseTracker& noise = band.noise;
    const float memory = band.tuning.snrMemory;
    AudioMmhfCalSnrPost(power, noise.power, snr);
    AudioMmhfMeanFilter(noise.localSnr, snr + kGlobalReach - kLocalReach, kBins, 2 * kLocalReach + 1, memory);
    AudioMmhfMeanFilter(noise.globalSnr, snr, kBins, 2 * kGlobalReach + 1, memory);

    AudioMmhfCalLoclPh1(noise.localSnr, presence);
    // In little noise a single harmonic is believed without its neighbourhood.
    if (band.scene.lowNoise != 1 || band.harmonics.countBelow2kHz <= 1) {
        AudioMmhfCalPh(noise.globalSnr, presence, 1);
        AudioMmhfCalPh(noise.globalSnr, presence, 0);
    }
    const float cap = g_AUDIO_MMHF_SPEECH_PROB[1];
    for (int k = 0; k < kBins; ++k) {
        noise.presence[k] = smooth(noise.presence[k], presence[k], kPresenceMemory);
        presence[k] = at_most(presence[k], cap);
    }
}

float follow(float noise, float power, float presence, float memory)
{
    return memory * noise + (1.0f - memory) * (presence * noise + (1.0f - presence) * power);
}

// Music is only believed in little noise, and then outlasts its detection.
void hold_music(const Tuning& tuning, const float* noise, VqeSharedFloatArea& shared)
{
    shared.noiseLevel = at_most(kMusicNoiseScale * AudioMmhVecMean(noise, kBinAt500Hz, kBins), kLoudestMusicNoise);
    const bool sure = shared.noiseLevel < kSureMusicNoise && shared.musicProbability > kSureMusicProbability;
    const bool likely = shared.noiseLevel < tuning.musicNoiseLevel && shared.musicProbability > tuning.musicProbability;
    int32_t hold = sure || likely ? (sure + likely) * tuning.musicHoldFrames : static_cast<int32_t>(shared.musicHold);
    count_down(hold);
    shared.musicHold = static_cast<uint32_t>(hold);
}

}  // namespace

extern "C" {

void AudioMmhfCalSnrPost(const float* __restrict power, const float* __restrict noise, float* __restrict snr)
{
    float* const bins = snr + kGlobalReach;
    for (int k = 0; k < kBins; ++k) {
        bins[k] = at_most(power[k] / at_least(noise[k], kTiny), kLargestSnr);
    }
    std::fill_n(snr, kGlobalReach, bins[0]);
    std::fill_n(bins + kBins, kGlobalReach, bins[kBins - 1]);
}

void AudioMmhfCalLoclPh1(const float* __restrict local_snr, float* __restrict presence)
{
    const float* const slope = g_AUDIO_MMHF_GLREXPLOCAL_512.data();
    const float* const offset = g_AUDIO_MMHF_LOGGLRFACTLOCAL_512.data();
    for (int k = 0; k < kFirstTabledBin; ++k) {
        presence[k] = presence_at(local_snr[k], {slope[0], offset[0]});
    }
    for (int k = kFirstTabledBin; k < kBins; ++k) {
        presence[k] = presence_at(local_snr[k], {slope[k - kFirstTabledBin], offset[k - kFirstTabledBin]});
    }
}

void AudioMmhfCalPh(const float* __restrict global_snr, float* __restrict presence, int32_t low_bins)
{
    const Likelihood line = low_bins != 0 ? kGlobalLow : kGlobalHigh;
    const int end = low_bins != 0 ? kBinAt500Hz : kBins;
    for (int k = low_bins != 0 ? 0 : kBinAt500Hz; k < end; ++k) {
        presence[k] *= presence_at(global_snr[k], line);
    }
}

// Keeps the onset of a vowel out of the noise in the low bins. A bin that stays in
// that state for long is noise after all.
void AudioMmhfNoiseRecede(MmhfFloatBandState* band, float* presence)
{
    const bool voiced = band->harmonics.countBelow2kHz >= kClearlyVoicedBins;
    for (int k = 0; k < kProtectedBins; ++k) {
        int16_t& suppressed = band->noise.suppressedFrames[k];
        int16_t& onset = band->noise.onsetFrames[k];
        const bool marked = voiced && band->limits.diffuseTrust[k] < kSuppressedTrust;
        const int counted = suppressed + (marked ? 1 : kUnmarkedStep);
        suppressed = static_cast<int16_t>(std::clamp(counted, kUnmarkedStep, kMostSuppressedFrames));
        if (outside(suppressed, 1, kLongestOnsetCount)) {
            onset = 0;
            continue;
        }
        count_up(onset, kMostOnsetFrames);
        if (marked && onset >= kFirstProtectedFrame && onset <= kLastProtectedFrame) {
            presence[k] = kProtectedPresence;
        }
    }
}

void AudioMmhfCalNoise(MmhfFloatBandState* band, float* noise, const float* __restrict power,
                       float* __restrict presence, int32_t pitch)
{
    if (band->scene.lowNoise == 1) {
        AudioMmhfNoiseRecede(band, presence);
    }
    float* const tracked = band->noise.power;
    if (pitch == kNoPitch) {
        for (int k = 0; k < kBins; ++k) {
            tracked[k] = at_least(follow(tracked[k], power[k], presence[k], kNoiseMemory), kTiny);
        }
    } else {
        for (int k = 0; k < kBins; ++k) {
            tracked[k] = follow(tracked[k], power[k], kVoicedPresence, kNoiseMemory);
        }
    }
    std::copy_n(tracked, kBins, noise);
}

int32_t AudioMmhfNoiseEstimate(MmhfFloatBandState* band, VqeSharedFloatArea* shared, const void*, const float* power,
                               float* noise, float* work)
{
    auto& arrays = arrays_in<EstimatorArrays, kEstimatorWorkFloats>(work);
    const int32_t pitch = AudioMmhfSearchPicth(arrays.cepstrum, power, arrays.fftWork);
    if (band->frame <= kStartUpFrames) {
        AudioMmhfVecSmooth(noise, band->noise.power, power, kBins, kStartUpMemory);
        std::copy_n(noise, kBins, band->noise.power);
        return pitch;
    }
    judge_presence(*band, power, arrays.snr, arrays.presence);
    AudioMmhfCalNoise(band, noise, power, arrays.presence, pitch);
    if (shared->bandIndex == 0 && shared->musicDetected == 1) {
        hold_music(band->tuning, noise, *shared);
    }
    return pitch;
}

void AudioMmhfNnNoiseMdf(MmhfFloatBandState* band, const float* mask, float* noise, const void*, const float* power)
{
    const float threshold = at_most(band->tuning.maskThreshold, band->fftLength == 1024 ? kLongFrameMaskThreshold : 1);
    const bool voiced = band->harmonics.countBelow2kHz > 0;
    for (int k = 0; k < kBins; ++k) {
        float& masked = band->noise.maskedPower[k];
        masked = voiced ? follow(masked, power[k], kMaskedVoicedPresence, kMaskedNoiseMemory)
                        : at_least(smooth(masked, power[k] * (1.0f - mask[k]), kMaskedNoiseMemory), kTiny);
        const bool is_noise = voiced && k <= kLowBins ? band->harmonics.maskedFlags[k] == 0 : mask[k] < threshold;
        if (is_noise && threshold > 0) {  // at 0 the mask leaves the estimate alone
            band->noise.power[k] = masked;
            noise[k] = k < kRumbleBins ? kRumbleWeight * masked : masked;
        }
    }
}

}  // extern "C"

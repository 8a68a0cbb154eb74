// A Kalman filter in each bin learns, on the talker's harmonics, to predict the main
// microphone from the second. What it cannot predict is the noise without the talker.
// In loud noise, and when it blocks the talker well, that residual replaces the
// diffuse power.
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

constexpr int kFilterBins = kBins - 1;

// Of a bin's weight: the larger, the faster it adapts.
constexpr float kLeastVariance = 0.01f;
constexpr float kMostVariance = 0.99f;
constexpr float kRelearningVariance = 0.5f;
constexpr float kResidualMemory = 0.85f;
constexpr float kProcessNoiseMemory = 0.98f;

// Attenuations of the talker.
constexpr float kPoorBlockingDb = 5.0f;
constexpr float kGoodBlockingDb = 10.0f;
constexpr float kVeryGoodBlockingDb = 12.0f;
constexpr float kMeanBlockingMemory = 0.9f;
// The peak hardly follows a frame that lies far below it, and never one without any blocking.
constexpr float kRisingPeakMemory = 0.98f;
constexpr float kCloseToPeakDb = 2.0f;
constexpr float kClosePeakMemory = 0.99f;
constexpr float kFallingPeakMemory = 0.999f;

constexpr float kLongPauseShare = 0.01f;  // of recent frames with the talker

// Of so many pauses, more than one in four with harmonics speak for babble, fewer than one in eight against it.
constexpr int kBabbleJudgedFrames = 200;
constexpr int kBabbleOneIn = 4;
constexpr int kNoBabbleOneIn = 8;
constexpr int kLongCountdownFrames = 100;
constexpr int kShortCountdownFrames = 10;
constexpr float kCoherentSpeech = 0.7f;
constexpr float kLoudBabbleDbfs = -31.0f;
// The long countdown wants the talker 12 dB above the noise. No talker is measured for
// this: his level stays at a bin power of 1.
constexpr float kAssumedTalkerDbfs = -107.96094f;
constexpr float kLongCountdownSnrDb = 12.0f;

// How much of the residual's power counts as noise. Below 1 kHz the microphones hear nearly
// the same noise, and the residual says less about it.
constexpr float kLowResidualWeight = 0.5f;
constexpr float kUnsureResidualWeight = 0.75f;  // when only the better frames block well

void adapt_bin(BlockingFilter& filter, int k, const float* second, const float* residual)
{
    const float x_re = second[2 * k];
    const float x_im = second[2 * k + 1];
    const float e_re = residual[2 * k];
    const float e_im = residual[2 * k + 1];
    filter.residualPower[k] = smooth(filter.residualPower[k], bin_power(residual, k), kResidualMemory);
    const float doubt = filter.variance[k] * bin_power(second, k);
    const float gain = filter.variance[k] / at_least(doubt + filter.residualPower[k], kTiny);
    const float step_re = gain * (e_re * x_re + e_im * x_im);
    const float step_im = gain * (e_im * x_re - e_re * x_im);
    filter.weights[2 * k] += step_re;
    filter.weights[2 * k + 1] += step_im;
    filter.variance[k] = filter.variance[k] - gain * doubt + filter.processNoise[k];
    filter.processNoise[k] = smooth(filter.processNoise[k], step_re * step_re + step_im * step_im, kProcessNoiseMemory);
}

float peak_memory(float now_db, float peak_db)
{
    if (now_db > peak_db - kCloseToPeakDb) {
        return now_db > peak_db ? kRisingPeakMemory : kClosePeakMemory;
    }
    return now_db > 0.0f ? kFallingPeakMemory : 1.0f;
}

void take_residual(MmhfFloatBandState& band, int first, int end, float weight)
{
    for (int k = first; k < end; ++k) {
        band.coherence.diffusePower[k] = weight * bin_power(band.blocking.residual, k);
    }
}

bool talker_stands_out_of_loud_noise(const MmhfFloatBandState& band)
{
    return band.blocking.peakBlockingDb > kVeryGoodBlockingDb && band.coherence.windowMean > kCoherentSpeech &&
           kAssumedTalkerDbfs - band.floors.lowerDbfs > kLongCountdownSnrDb && band.floors.upperDbfs > kLoudBabbleDbfs;
}

// Returns whether the residual was good enough.
bool replace_diffuse_power(MmhfFloatBandState& band)
{
    const BlockingFilter& filter = band.blocking;
    if (filter.lastBlockingDb <= 0.0f || band.levels.echoFreeWeight <= kEchoFree) {
        return false;
    }
    const bool babble = filter.babbleCountdown > 0;
    const bool pause = band.coherence.talkerShare < kTalkerPresent;
    if (babble && band.coherence.talkerShare <= kLongPauseShare) {
        take_residual(band, 0, kBinAt500Hz, kLowResidualWeight);
    }
    if (babble || (pause && filter.meanBlockingDb > kGoodBlockingDb)) {
        take_residual(band, kBinAt500Hz, kBinAt1kHz, kLowResidualWeight);
        take_residual(band, kBinAt1kHz, kBins, 1.0f);
        return true;
    }
    if (pause && filter.peakBlockingDb > kGoodBlockingDb) {
        take_residual(band, kBinAt1kHz, kBins, kUnsureResidualWeight);
        return true;
    }
    return false;
}

}  // namespace

extern "C" {

void AudioMmhfFilterKalmanAbf(MmhfFloatBandState* band, const float* __restrict main, const float* __restrict second,
                              float* residual, int32_t adapt)
{
    BlockingFilter& filter = band->blocking;
    for (int k = 0; k < kFilterBins; k += 4) {
        const FloatX4 variance = load4(filter.variance + k);
        store4(filter.variance + k, min4(max4(variance, splat4(kLeastVariance)), splat4(kMostVariance)));
        const ComplexX4 w = load_complex4(filter.weights + 2 * k);
        const ComplexX4 x = load_complex4(second + 2 * k);
        const ComplexX4 d = load_complex4(main + 2 * k);
        store_complex4(residual + 2 * k, {d.re - (w.re * x.re - w.im * x.im), d.im - (w.re * x.im + w.im * x.re)});
    }
    if (adapt != 1) {
        return;
    }
    for (int k = 0; k < kFilterBins; ++k) {
        if (band->harmonics.flags[k] != 0) {
            adapt_bin(filter, k, second, residual);
        }
    }
}

void AudioMmhfFilterCheck(MmhfFloatBandState* band, const float* main)
{
    BlockingFilter& filter = band->blocking;
    const uint8_t* const flags = band->harmonics.flags;
    filter.frameBlockingDb = 0.0f;
    if (band->coherence.talker != 1 || AudioMmhfHarmIsCludeZero(flags, 0, kLowBins) == 1) {
        return;
    }
    float heard = 0.0f;
    float left = 0.0f;
    for (int k = 0; k < kLowBins; ++k) {
        if (flags[k] != 0) {
            heard += bin_power(main, k);
            left += bin_power(filter.residual, k);
        }
    }
    const float blocking_db = decibels(heard / at_least(left, kTiny));
    filter.lastBlockingDb = filter.frameBlockingDb = blocking_db;
    if (blocking_db > 0.0f) {
        filter.meanBlockingDb = smooth(filter.meanBlockingDb, blocking_db, kMeanBlockingMemory);
        if (blocking_db < kPoorBlockingDb) {
            AudioMmhfMaxCommonValue(filter.variance, kFilterBins, kRelearningVariance);
        }
    }
}

void AudioMmhfFilterLinear(MmhfFloatBandState* band)
{
    const float now = band->blocking.frameBlockingDb;
    float& peak = band->blocking.peakBlockingDb;
    peak = smooth(peak, now, peak_memory(now, peak));
}

void AudioMmhfFilter(MmhfFloatBandState* band, const float* main, const float* second)
{
    const int32_t adapt = band->levels.echoFreeWeight > kLittleEcho ? band->coherence.talker : 0;
    AudioMmhfFilterKalmanAbf(band, main, second, band->blocking.residual, adapt);
    AudioMmhfFilterCheck(band, main);
    AudioMmhfFilterLinear(band);
}

// Babble is changing noise that has harmonics while the talker is silent.
void AudioMmhfBabbleDet(MmhfFloatBandState* band)
{
    BlockingFilter& filter = band->blocking;
    if (band->coherence.talker == 0 && band->levels.echoFreeWeight > kLittleEcho &&
        band->features.type != kStationary) {
        ++filter.pauses;
        filter.harmonicPauses += band->harmonics.count >= kClearlyVoicedBins;
    }
    if (filter.pauses > kBabbleJudgedFrames) {
        if (filter.harmonicPauses > filter.pauses / kBabbleOneIn) {
            count_up(filter.babbleScore);
        } else if (filter.harmonicPauses < filter.pauses / kNoBabbleOneIn) {
            count_down(filter.babbleScore);
        }
        filter.pauses = filter.harmonicPauses = 0;
    }
}

void AudioMmhfFilterUseDet(MmhfFloatBandState* band)
{
    BlockingFilter& filter = band->blocking;
    const bool babble = filter.babbleScore > 0;
    if (babble && talker_stands_out_of_loud_noise(*band)) {
        filter.babbleCountdown = kLongCountdownFrames;
    } else if (babble && filter.meanBlockingDb > kGoodBlockingDb) {
        filter.babbleCountdown = std::max(filter.babbleCountdown - 1, kShortCountdownFrames);
    } else {
        count_down(filter.babbleCountdown);
    }
}

void AudioMmhfNoiseMagMdf(MmhfFloatBandState* band)
{
    if (band->floors.lowerDbfs <= kLoudNoiseDbfs || band->floors.upperDbfs <= kLoudNoiseDbfs) {
        band->blocking.active = 1.0f;
        return;
    }
    if (band->coherence.talker == 0) {
        std::ranges::fill(band->limits.diffuseTrust, 1.0f);
    }
    band->blocking.active = replace_diffuse_power(*band) ? 1.0f : 0.0f;
}

void AudioMmhfSr(MmhfFloatBandState* band)
{
    AudioMmhfBabbleDet(band);
    AudioMmhfFilterUseDet(band);
    AudioMmhfNoiseMagMdf(band);
}

void AudioMmhfFilterModify(MmhfFloatBandState* band, const float* main, const float* second, float* magnitudes)
{
    if (!band->tuning.blockingFilter) {
        band->blocking.active = 0.0f;
        band->coherence.talkerShare = 1.0f;
        return;
    }
    AudioMmhfFilter(band, main, second);
    AudioMmhfQuickAmp(band->blocking.residual, kBins, magnitudes);
    AudioMmhfNoiseType(band, magnitudes, kBins);
    AudioMmhfSr(band);
}

}  // extern "C"

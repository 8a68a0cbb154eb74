// The reducer of the bands above 8 kHz: one microphone, nine sub-bands of 64 bins, and a
// gain that runs in straight lines between them. It learns noise only while the lowest
// band has no harmonics.
#include <cmath>

#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// Eight sub-bands have this width; the ninth is a single bin, at the bottom or the top depending
// on the band.
constexpr int kSubBandBins = 64;

constexpr int kVadStartUpFrames = 10;
constexpr float kLeastMagnitude = 4.0f;
// Sums over the sub-bands: of their magnitudes, and of their rise above the reference.
constexpr float kFaintTotal = 4000.0f;
constexpr float kWeakTotal = 8000.0f;
constexpr float kSteadyRiseDb = 8.0f;
constexpr float kOnsetRiseDb = 20.0f;
constexpr float kReferenceMemory = 0.8f;       // per frame
constexpr float kPauseReferenceMemory = 0.9f;  // once more, in a weak frame without harmonics

constexpr int kNoiseStartUpFrames = 30;
constexpr float kStartUpNoiseMemory = 0.7f;
constexpr float kNoiseMemory = 0.006f;
constexpr float kMagnitudeMemory = 0.125f;

constexpr float kLeastSnr = 0.0032f;  // -25 dB
constexpr float kLeastMagnitudeRatio = 0.0056f;
// The prior SNR is half this frame's and half what the frame before left, and then smoothed.
constexpr float kNewSnrShare = 0.3f;
constexpr float kOldSnrShare = 0.7f;
constexpr float kAbsentSnrDb = -10.0f;
constexpr float kPresentSnrDb = -5.0f;
constexpr float kLikelyPresence = 0.5f;  // below it the presence itself is the gain
// Applied to the magnitude, not the noise: the gain becomes 1 - noise / (0.95 * magnitude), which
// takes off about 5% more than the estimate.
constexpr float kSubtractionWeight = 0.95f;
constexpr float kGainFloor = 0.15f;
constexpr float kInnerGainFloor = 0.2f;  // of all sub-bands but the outer two
// A sub-band that is all but silent has a floor that is up to 0.055 higher. Powers.
constexpr float kFaintPower = 500.0f;
constexpr float kSilentPower = 50.0f;
constexpr float kPowerPerGain = 8192.0f;

struct GainArrays {
    float overNoise[kSubBands];  // magnitude over that of the noise
    float priorSnr[kSubBands];
    float floor[kSubBands];
    float speechGain[kSubBands];
    float gain[kSubBands];
};

// The stage floats serve the noise estimate first and then the gain arrays, so nothing in them
// outlasts a stage. subBandGain has one entry more than there are sub-bands, the end point of the
// last bin.
struct HighBandArrays {
    float subBandGain[kSubBands + 1];
    float power[kHighBins];
    float stage[sizeof(GainArrays) / sizeof(float)];
};

}  // namespace

extern "C" {

// Bin 0 stands alone and sub-band 1 takes bins 1 to 64, sub-band 8 bins 449 to 512. A magnitude is
// the root of the summed power, not of its mean, so it grows with the width.
void AudioMmhfHighBin2Band(const float* power, float* magnitude, int32_t sub_bands)
{
    magnitude[0] = std::sqrt(power[0]);
    for (int b = 1; b < sub_bands; ++b) {
        magnitude[b] = std::sqrt(sum(power + kSubBandBins * (b - 1) + 1, kSubBandBins));
    }
}

// The mirrored division: sub-band 0 takes bins 0 to 63, sub-band 7 bins 448 to 511, and bin 512
// stands alone.
void AudioMmhfHighBin2BandHi(const float* power, float* magnitude, int32_t sub_bands)
{
    const int last = sub_bands - 1;
    for (int b = 0; b < last; ++b) {
        magnitude[b] = std::sqrt(sum(power + kSubBandBins * b, kSubBandBins));
    }
    magnitude[last] = std::sqrt(power[kSubBandBins * last]);
}

// Returns 1 for a frame to learn noise from: no harmonics, and either faint or close to the
// reference in sum. Rises and falls of different sub-bands cancel in that sum. It is taken before
// the reference moves, so the frame is judged against the past.
int32_t AudioMmhfHighFrameVad(MmhfHighBandState* high, uint32_t no_harmonics)
{
    // The limit is one above the start-up length so that the counter can leave the start-up.
    count_up(high->vadFrames, kVadStartUpFrames + 1);
    const bool starting = high->vadFrames <= kVadStartUpFrames;
    float level_db[kSubBands];
    float rise_db = 0.0f;
    for (int b = 0; b < kSubBands; ++b) {
        level_db[b] = 2.0f * decibels(at_least(high->magnitude[b], kLeastMagnitude));
        // During start-up the reference is the frame itself and the rise is 0, so the harmonics
        // alone decide.
        high->referenceDb[b] = starting ? level_db[b] : high->referenceDb[b];
        rise_db += level_db[b] - high->referenceDb[b];
    }
    const float total = sum(high->magnitude, kSubBands);
    // A rise of 20 dB in sum, about 2.2 dB a sub-band, holds the reference as an onset, unless the
    // frame is faint.
    if ((rise_db < kOnsetRiseDb && !starting) || total < kFaintTotal) {
        AudioMmhfVecSmooth(high->referenceDb, high->referenceDb, level_db, kSubBands, kReferenceMemory);
    }
    if (no_harmonics == 1 && total < kWeakTotal) {
        AudioMmhfVecSmooth(high->referenceDb, high->referenceDb, level_db, kSubBands, kPauseReferenceMemory);
    }
    return no_harmonics == 1 && (total < kFaintTotal || approx::abs(rise_db) < kSteadyRiseDb);
}

// Must follow AudioMmhfHighFrameVad, whose verdict it takes. Frames 2 to 29 are learnt whatever
// that verdict; from frame 30 on the noise moves in noise frames alone.
void AudioMmhfHighNoiseLevelEst(MmhfHighBandState* high, int32_t frame, int32_t noise_frame, float* work)
{
    if (frame < 2) {
        std::ranges::copy(high->magnitude, high->smoothed);
    } else {
        AudioMmhfSmoothAmplitude(work, high->smoothed, high->magnitude, kSubBands, kMagnitudeMemory);
        AudioMmhfSmoothMagSpec(work, high->smoothed, kSubBands);
    }
    const bool starting = frame >= 2 && frame < kNoiseStartUpFrames;
    if (starting || noise_frame == 1) {
        AudioMmhfVecSmooth(high->noise, high->noise, high->smoothed, kSubBands,
                           starting ? kStartUpNoiseMemory : kNoiseMemory);
    }
}

// In a first frame of twice the noise magnitude, now is 4 - 1 = 3; with the initial 1 in
// previousSnr directed is 2, and the prior SNR rises from 0 to 0.3 * 2 = 0.6.
void AudioMmhfCalXiPostSnr(MmhfHighBandState* high, float* over_noise)
{
    for (int b = 0; b < kSubBands; ++b) {
        over_noise[b] = high->magnitude[b] / at_least(high->noise[b], 1.0f);
        const float now = at_least(over_noise[b] * over_noise[b] - 1.0f, 0.0f);
        // The lower limit keeps the prior SNR above zero, as its decibels are taken later.
        const float directed = at_least(0.5f * now + 0.5f * high->previousSnr[b], kLeastSnr);
        high->priorSnr[b] = kNewSnrShare * directed + kOldSnrShare * high->priorSnr[b];
    }
}

void AudioMmhfCalcMinGain(const MmhfHighBandState* high, float* floor)
{
    for (int b = 0; b < kSubBands; ++b) {
        // A magnitude of 10 has the power 100 and the floor 0.15 + 400 / 8192, about 0.199; from a
        // power of 500 up the floor is 0.15.
        const float power = within(high->magnitude[b] * high->magnitude[b], kSilentPower, kFaintPower);
        floor[b] = kGainFloor + (kFaintPower - power) / kPowerPerGain;
    }
}

// Subtraction of magnitudes.
void AudioMmhfCalcGh1(const float* over_noise, float* speech_gain)
{
    for (int b = 0; b < kSubBands; ++b) {
        const float ratio = kSubtractionWeight * over_noise[b];
        // Twice the noise gives 0.9 / 1.9, about 0.47; up to about 1.05 times the noise the gain
        // is 0. The limit in the divisor covers a magnitude of zero.
        speech_gain[b] = at_least(ratio - 1.0f, 0.0f) / at_least(ratio, kLeastMagnitudeRatio);
    }
}

// Leaves its result for the next frame's AudioMmhfCalXiPostSnr, so it must run after that function
// in this frame.
void AudioMmhfCalEterm(MmhfHighBandState* high, const float* over_noise, const float* speech_gain)
{
    for (int b = 0; b < kSubBands; ++b) {
        high->previousSnr[b] = speech_gain[b] * speech_gain[b] * (kSubtractionWeight * over_noise[b]);
    }
}

void AudioMmhfHighCalGain(const MmhfFloatBandState*, MmhfHighBandState* high, float* gain, float* work)
{
    auto& arrays = arrays_in<GainArrays>(work);
    AudioMmhfCalXiPostSnr(high, arrays.overNoise);
    // Smooths into a copy; the stored prior SNR goes on unsmoothed into the next frame's
    // recursion.
    AudioMmhfSmoothMagSpec(high->priorSnr, arrays.priorSnr, kSubBands);
    AudioMmhfCalcMinGain(high, arrays.floor);
    AudioMmhfCalcGh1(arrays.overNoise, arrays.speechGain);
    AudioMmhfCalEterm(high, arrays.overNoise, arrays.speechGain);
    for (int b = 0; b < kSubBands; ++b) {
        const float presence = AudioMmhfCalcSnrDbProb(decibels(arrays.priorSnr[b]), kAbsentSnrDb, kPresentSnrDb);
        const float above_floor = presence >= kLikelyPresence ? arrays.speechGain[b] : presence;
        // With a speech gain of 0.4 over a floor of 0.15, a presence of 0.6 gives 0.4 and one of
        // 0.3 gives 0.3. The floor is compared with the speech gain, not with the presence.
        arrays.gain[b] = arrays.speechGain[b] <= arrays.floor[b] ? arrays.floor[b] : above_floor;
    }
    AudioMmhfThreePointSmooth(arrays.gain, gain, kSubBands, kInnerGainFloor);
}

void AudioMmhfBand2HighBin(const float* __restrict sub_band_gain, float* __restrict gain)
{
    for (int b = 0; b < kSubBands - 1; ++b) {
        // Each line starts at its own sub-band's gain and heads for the next: from 0.2 to 1.0 the
        // step is 0.0125, and bin 32 has 0.6.
        const float step = (sub_band_gain[b + 1] - sub_band_gain[b]) / kSubBandBins;
        for (int i = 0; i < kSubBandBins; ++i) {
            gain[kSubBandBins * b + i] = sub_band_gain[b] + step * static_cast<float>(i);
        }
    }
    gain[kHighBins - 1] = sub_band_gain[kSubBands];
}

void AudioMmhfNoiseReduceHighBand(MmhfFloatBandState* band, const float* spectrum, const VqeSharedFloatArea* shared,
                                  float* gain, float* work)
{
    auto& arrays = arrays_in<HighBandArrays>(work);
    MmhfHighBandState* const high = &band->high;
    AudioMmhfCalPowHighBand(spectrum, arrays.power, kHighBins);
    if (band->index == 1) {
        AudioMmhfHighBin2Band(arrays.power, high->magnitude, kSubBands);
    } else {
        AudioMmhfHighBin2BandHi(arrays.power, high->magnitude, kSubBands);
    }
    const int32_t noise_frame = AudioMmhfHighFrameVad(high, shared->noHarmonics);
    AudioMmhfHighNoiseLevelEst(high, band->frame, noise_frame, arrays.stage);
    AudioMmhfHighCalGain(band, high, arrays.subBandGain, arrays.stage);
    // Becomes the gain of the last bin, which is thereby silenced.
    arrays.subBandGain[kSubBands] = 0.0f;
    AudioMmhfBand2HighBin(arrays.subBandGain, gain);
}

// ---- For hosts: nothing in the library calls these ----

void AudioMmhfHighGainAjust(float* gain, const float* spectrum, float limit)
{
    for (int i = 2 * kSubBandBins; i < kHighBins - 1; ++i) {
        // The limit is applied last and can undercut the floor: a value ten times the limit gets a
        // gain of about 0.1.
        gain[i] = at_most(at_least(gain[i], kGainFloor), limit / (at_least(limit, approx::abs(spectrum[i])) + kTiny));
    }
}

}  // extern "C"

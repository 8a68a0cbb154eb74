/*
 * Levels speech towards a target by a gain that is worked out once per frame and channel. The time
 * samples give a mean and a peak, the spectrum gives the noise and the decision on speech, and
 * both lead to a speech level from which the gain follows; the samples are then scaled in place.
 * The caller asks for the size, runs init on that memory, sets the parameters and then applies
 * frame after frame. State lives in one record per channel, laid out behind the common state and
 * held between guard words.
 */
#include "algo/vqe/level/agc.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>

#include "algo/common/checks.h"
#include "algo/common/float/float.h"
#include "algo/common/float/lanes.h"
#include "algo/common/rules.h"

namespace {

constexpr int kBins = 256;
constexpr float kFullScale = 32768.0f;
constexpr float kSilenceDb = -100.0f;

// Smoothing: the share of the old value that a frame keeps, and that of the new one.
constexpr float kKept = 0.7f;
constexpr float kTaken = 0.3f;
// Upper limit for the old value's share in average(); the steadiness and the distance from the
// noise lower it further.
constexpr float kSlowestAverageKept = 0.96f;
constexpr float kBackgroundKept = 0.95f;

// The noise, as magnitudes of sub-bands.
constexpr float kLeastSteadiness = 0.7f;
// Keeps the noise above zero, because average() divides by a sum that contains its square.
constexpr float kLeastMagnitude = 0.0005f;
constexpr float kLeastNoiseFloor = 0.001f;
constexpr float kFirstMagnitude = 0.01f;
// Twelve windows of 10 frames: a minimum counts towards the floor for 120 frames.
constexpr int kWindowFrames = 10;  // the floor is the minimum of kWindows such windows
constexpr int kWindows = 12;

// Speech: so many sub-bands stand above their floor, by a factor and by a share of the mean floor.
constexpr int kSpeechBands = 21;
// Both must hold. With a mean floor of 1, a band whose floor is 0.1 has to exceed 0.3, because the
// share of the mean asks for more than the factor; a band whose floor is 1 has to exceed 2.
constexpr float kSpeechOverFloor = 2.0f;
constexpr float kSpeechMarginShare = 0.2f;
constexpr float kBackgroundBelowSnrDb = 2.0f;
constexpr float kFirstBackgroundDb = -40.0f;

// The peak rises by at most so many times the mean's rise; without one, by half of a jump.
constexpr float kPeakRiseOverMeanRise = 15.0f;
constexpr float kPeakJumpDb = 1.0f;

// The stored gain falls, by more steps the further the speech lies above the target.
constexpr float kMostFirstGainDb = 20.0f;
constexpr float kAtTargetWithinDb = 0.5f;
constexpr float kMostLevelDb = 15.0f;
constexpr float kFarAboveDb = 3.0f;
constexpr float kFarAboveSteps = 5.0f;
constexpr float kAboveDb = 2.0f;
constexpr float kAboveSteps = 3.0f;
constexpr float kNoisyBelowSnrDb = 3.0f;

float db_to_gain(float db)
{
    // A gain of 20 dB multiplies the samples by 10, and 0 dB leaves them as they are.
    return AudioVqeVoicePowFloat(10.0f, db / 20.0f);
}

// 256 magnitudes become 108 sub-bands: single bins, then pairs, then fours.
void to_sub_bands(const float* magnitudes, float* bands)
{
    // Bins 0 to 47 stay single, 48 to 79 make 16 pairs and 80 to 255 make 44 fours. The values are
    // means, not sums, so a flat spectrum stays flat.
    constexpr int kSingles = 48;
    constexpr int kPairs = 16;
    constexpr int kFours = kAgcSubBands - kSingles - kPairs;
    std::copy_n(magnitudes, kSingles, bands);
    const float* bin = magnitudes + kSingles;
    float* band = bands + kSingles;
    for (int i = 0; i < kPairs; ++i) {
        band[i] = (bin[2 * i] + bin[2 * i + 1]) / 2.0f;
    }
    bin += 2 * kPairs;
    band += kPairs;
    for (int i = 0; i < kFours; ++i) {
        band[i] = (bin[4 * i] + bin[4 * i + 1] + bin[4 * i + 2] + bin[4 * i + 3]) / 4.0f;
    }
}

// Follows the smoothed magnitudes; slowly where they look like noise.
void average(VqeAgcChannel& channel, const float* bands, const float* smoothed)
{
    const float total = AudioVqeAgcGetSumFloat(bands, kAgcSubBands);
    float steadiness = 1.0f;
    if (total > 0.0f) {
        // Compares the running average with this frame. If the average adds up to twice the frame,
        // change is 1 and the result of 0.5 is raised to 0.7. A silent frame skips the division
        // and counts as steady.
        const float change = AudioVqeAgcGetSumFloat(channel.average, kAgcSubBands) / total - 1.0f;
        steadiness = std::clamp(1.0f / (1.0f + change * change), kLeastSteadiness, 1.0f);
    }
    channel.smoothCorrection = kKept * channel.smoothCorrection + kTaken * steadiness;
    const float slowest = kSlowestAverageKept * channel.smoothCorrection;
    for (int b = 0; b < kAgcSubBands; ++b) {
        const float noise = channel.noise[b];
        const float distance = channel.previousMagnitude[b] - noise;
        // Uses the noise and the magnitude of the previous frame, as estimate_noise() runs later.
        // A magnitude equal to the noise keeps the full share; one of three times the noise keeps
        // a fifth of it, so the average follows loud bands quickly.
        const float kept = slowest * (noise * noise / (noise * noise + distance * distance));
        const float now = kept * channel.average[b] + (1.0f - kept) * smoothed[b];
        channel.average[b] = now > 0.0f ? now : kLeastMagnitude;
        channel.previousMagnitude[b] = smoothed[b];
    }
}

// Finds the floor without a history of every frame. The smallest average of the current window is
// collected per band; when the window closes, it replaces the oldest of the 12 stored minima, and
// the floor becomes the smallest of them. A floor can therefore drop at the next window's end,
// while a rise has to wait until the low minima have been replaced.
void track_minimum(VqeAgcChannel& channel)
{
    for (int b = 0; b < kAgcSubBands; ++b) {
        channel.windowMinimum[b] =
            channel.windowFrame == 0 ? channel.average[b] : std::min(channel.windowMinimum[b], channel.average[b]);
    }
    if (++channel.windowFrame < kWindowFrames) {
        return;
    }
    channel.windowFrame = 0;
    for (int b = 0; b < kAgcSubBands; ++b) {
        float* const history = channel.minimumHistory[b];
        history[channel.windowColumn] = channel.windowMinimum[b];
        // The stored minima start at 1, so the floor can't exceed 1 until all 12 have been
        // replaced.
        channel.noiseFloor[b] = std::max(*std::min_element(history, history + kWindows), kLeastNoiseFloor);
    }
    channel.windowColumn = static_cast<uint16_t>((channel.windowColumn + 1) % kWindows);
}

// Marks the bands that hold speech, derives the frame's decision from their number, and updates
// the noise and the signal-to-noise ratio. Until the first window closes the floors are 0, so all
// bands count as speech and the noise sits at its least value.
void estimate_noise(VqeAgcChannel& channel, const float* smoothed, float power)
{
    const float* const floor = channel.noiseFloor;
    const float margin = kSpeechMarginShare * AudioVqeAgcGetMeanFloat(floor, kAgcSubBands);
    bool speech[kAgcSubBands];
    int count = 0;
    for (int b = 0; b < kAgcSubBands; ++b) {
        speech[b] = channel.average[b] > kSpeechOverFloor * floor[b] && channel.average[b] > floor[b] + margin;
        count += speech[b] ? 1 : 0;
    }
    channel.speechFrame = count >= kSpeechBands ? 1 : 0;
    if (channel.speechFrame == 1) {
        const float floors = AudioVqeAgcGetSumFloat(floor, kAgcSubBands);
        // The noise here is still the previous frame's. The check avoids a division by zero while
        // the floors are 0.
        const float ratio = floors > 0.0f ? AudioVqeAgcGetSumFloat(channel.noise, kAgcSubBands) / floors : 0.0f;
        channel.noiseBias = kKept * channel.noiseBias + kTaken * ratio;
    }
    float noise_power = 0.0f;
    for (int b = 0; b < kAgcSubBands; ++b) {
        // Under speech the noise can't be seen, so it is taken from the floor. The bias makes up
        // for a minimum lying below the typical noise. A band without speech shows its noise
        // directly.
        channel.noise[b] = std::max(speech[b] ? channel.noiseBias * floor[b] : smoothed[b], kLeastMagnitude);
        noise_power += channel.noise[b] * channel.noise[b];
    }
    channel.snrDb = std::max(0.0f, AudioVqeAgcNoisePowerTranslate(power) - AudioVqeAgcNoisePowerTranslate(noise_power));
}

// The third largest of the last 20 peaks: a single bang is no speech.
float loud_peak(const VqeAgcChannel& channel)
{
    // Sorted with the largest first, so a new peak has to beat the last entry and takes its place.
    // Peaks of -5, -20, -22 and lower give -22.
    float largest[3] = {kSilenceDb, kSilenceDb, kSilenceDb};
    for (const float peak : channel.peakHistoryDb) {
        if (peak > largest[2]) {
            largest[2] = peak;
            std::sort(std::begin(largest), std::end(largest), std::greater<>());
        }
    }
    return largest[2];
}

// Turns the recent peaks into the speech level that the gain follows, then decides whether speech
// is active. It reads speechFrame and snrDb, so estimate_noise() has to run before it.
void track_speech(VqeAgcChannel& channel)
{
    float* const history = channel.peakHistoryDb;
    std::copy(history + 1, history + 20, history);
    history[19] = channel.peakDb;
    float level = loud_peak(channel);
    // Adds the gain, so that the level is that of the output and can be compared with the target.
    if (channel.modeFlag == 0 || channel.levelMode == 0) {
        level += channel.gainDb;
    }
    // A level of exactly 0 means that none has been set yet; the frame's peak then serves as the
    // old value.
    const float before = channel.speechLevelDb == 0.0f ? channel.peakDb : channel.speechLevelDb;
    // Rises at once and falls slowly: from -20, a level of -10 is taken over, while -30 gives -23.
    channel.speechLevelDb = level < before ? kKept * before + kTaken * level : level;
    // An older loud peak may hold the level above the target although this frame, with its gain,
    // is not. The level is then cut to the target, which keeps the steps for speech above the
    // target from being taken.
    if (channel.speechLevelDb > channel.targetDb && channel.peakDb + channel.gainDb <= channel.targetDb) {
        channel.speechLevelDb = channel.targetDb;
    }

    const float threshold = channel.speechThresholdDb;
    const bool speech = channel.speechFrame == 1 && channel.speechLevelDb >= threshold &&
                        (channel.ignorePeak != 0 || channel.peakDb >= threshold);
    uint8_t* const decisions = channel.speechHistory;
    decisions[0] = decisions[1];
    decisions[1] = decisions[2];
    decisions[2] = speech ? 1 : 0;
    // One decision for speech holds for the two frames after it as well, which bridges short gaps.
    channel.speechActive = decisions[0] | decisions[1] | decisions[2];
    // The background is followed only in frames that are neither speech nor clearly above the
    // noise, and includes the gain.
    if (channel.speechActive == 0 && channel.snrDb < kBackgroundBelowSnrDb) {
        channel.backgroundDb =
            kBackgroundKept * channel.backgroundDb + (1.0f - kBackgroundKept) * (channel.peakDb + channel.gainDb);
    }
}

// The order matters. The peak must be known before the speech level is tracked, and the level
// before the gain is chosen; the samples change last, so the level is measured on the input.
void process(VqeAgcChannel& channel, float* samples, const float* spectrum)
{
    AudioVqeAgcPreProc(&channel, samples);
    if (channel.fftLength == 512) {
        AudioVqeAgcVoiceParaCalc(&channel, spectrum);
    } else {
        // Every second float of a longer spectrum, read as if it were a short one.
        float halved[2 * kBins];
        for (int i = 0; i < 2 * kBins; ++i) {
            halved[i] = spectrum[2 * i];
        }
        AudioVqeAgcVoiceParaCalc(&channel, halved);
    }
    AudioVqeAgcGainCalc(&channel);
    AudioVqeAgcTimeGainControl(&channel, samples);
}

}  // namespace

extern "C" {

int32_t AudioVqeAgcGetSize(int32_t channels, uint32_t* size)
{
    if (bad_channel_count(channels)) {
        return kVqeAgcSizeBadChannels;
    }
    if (const int32_t error = pointer_code(size, kVqeAgcNullSize, kVqeAgcMisalignedSize, 4); error != 0) {
        return error;
    }
    *size = static_cast<uint32_t>(channels * sizeof(VqeAgcChannel) + sizeof(VqeAgcState));
    return 0;
}

int32_t AudioVqeAgcInitCheck(const VqeAgcState* state, int32_t rate, int32_t channels)
{
    return first_failure({{state == nullptr, kVqeAgcInitNullState},
                          {misaligned(state, 8), kVqeAgcInitMisalignedState},
                          {!known_rate(rate), kVqeAgcBadRate},
                          {bad_channel_count(channels), kVqeAgcInitBadChannels}});
}

// Sets just the starts that differ from zero, so the record has to be cleared before. With
// previousGain at 1, the first frame sets out from unchanged samples.
void AudioVqeAgcInitSetParams(VqeAgcChannel* channel)
{
    channel->guard1 = channel->guard2 = channel->guard3 = kGuardWord;
    channel->guard4 = channel->guard5 = channel->guard6 = kGuardWord;
    channel->bins = kBins;
    channel->subBands = kAgcSubBands;
    channel->backgroundDb = kFirstBackgroundDb;
    channel->previousGain = 1.0f;
    channel->noiseBias = 1.0f;
    std::fill_n(channel->average, kAgcSubBands, kFirstMagnitude);
    std::fill_n(channel->noise, kAgcSubBands, kFirstMagnitude);
    // Fills the whole table through its first row, as the rows lie behind one another.
    std::fill_n(channel->minimumHistory[0], kAgcSubBands * kWindows, 1.0f);
}

int32_t AudioVqeAgcInit(VqeAgcState* state, int32_t rate, int32_t frame_length, int32_t channels)
{
    if (const int32_t error = AudioVqeAgcInitCheck(state, rate, channels); error != 0) {
        return error;
    }
    *state = {};
    state->channelCount = static_cast<int16_t>(channels);
    auto* const records = reinterpret_cast<VqeAgcChannel*>(state + 1);
    // The records lie directly behind the state, in line with the size that AudioVqeAgcGetSize()
    // reports. Memory smaller than that would be overrun.
    for (int i = 0; i < channels; ++i) {
        state->channels[i] = &records[i];
        std::memset(static_cast<void*>(&records[i]), 0, sizeof(records[i]));
        records[i].rate = static_cast<uint16_t>(rate);
        records[i].frameLength = static_cast<int16_t>(frame_length);
        AudioVqeAgcInitSetParams(&records[i]);
    }
    return 0;
}

int32_t AudioVqeAgcSetParamsCheckNull(const VqeAgcState* state, const VqeAgcParams* params)
{
    const int32_t error = pointer_code(state, kVqeAgcSetNullState, kVqeAgcSetMisalignedState);
    return error != 0 ? error : pointer_code(params, kVqeAgcNullParams, kVqeAgcMisalignedParams);
}

int32_t AudioVqeAgcCheckParamsParts(const VqeAgcParams* params)
{
    // Gains and the target come in quarters of a dB: 120 is 30 dB and 240 is 60 dB. The step comes
    // in hundredths, so 10 is 0.1 dB per frame.
    return first_failure({{outside(params->targetQuarterDb, -120, 120), kVqeAgcBadTarget},
                          {params->speechThresholdDb > -20, kVqeAgcBadSpeechThreshold},
                          {params->maxGainQuarterDb > 240, kVqeAgcBadMaxGain},
                          {outside(params->minGainQuarterDb, -120, 0), kVqeAgcBadMinGain},
                          {outside(params->gainStepCentiDb, 1, 10), kVqeAgcBadGainStep},
                          {outside(params->lowLevelDb, -80, 0), kVqeAgcBadLowLevel}});
}

int32_t AudioVqeAgcCheckParams(const VqeAgcParams* params)
{
    if (const int32_t error = AudioVqeAgcCheckParamsParts(params); error != 0) {
        return error;
    }
    return first_failure({{params->spareSwitch > 1, kVqeAgcBadSpareSwitch},
                          {params->spareCount < 0, kVqeAgcBadSpareCount},
                          {params->spareLevelA > 0, kVqeAgcBadSpareLevelA},
                          {params->spareLevelB > 0, kVqeAgcBadSpareLevelB},
                          {params->snrMode > 2, kVqeAgcBadSnrMode},
                          {params->snrAmountA > 16, kVqeAgcBadSnrAmountA},
                          {params->snrAmountB > 48, kVqeAgcBadSnrAmountB},
                          {params->spareAmount < 0, kVqeAgcBadSpareAmount},
                          {params->slowLevelQ10 < 0, kVqeAgcBadSlowLevelCoef},
                          {params->extraGainQ10 < 0, kVqeAgcBadExtraGainCoef},
                          {params->ignorePeak > 1, kVqeAgcBadIgnorePeak}});
}

void AudioVqeAgcSetParamsValue(VqeAgcChannel* channel, const VqeAgcParams* params)
{
    channel->targetDb = static_cast<float>(params->targetQuarterDb) * 0.25f;
    channel->speechThresholdDb = params->speechThresholdDb;
    channel->maxGainQuarterDb = params->maxGainQuarterDb;
    channel->minGainQuarterDb = params->minGainQuarterDb;
    channel->gainStepDb = static_cast<float>(params->gainStepCentiDb) * 0.01f;
    channel->lowLevelDb = params->lowLevelDb;
    channel->extraGainQuarterDb = params->extraGainQuarterDb;
    // Q10 shares: 512 becomes 0.5 and 1024 becomes 1. They are the new value's share, unlike the
    // kept shares among the constants above.
    channel->slowLevelCoef = static_cast<float>(params->slowLevelQ10) / 1024.0f;
    channel->extraGainCoef = static_cast<float>(params->extraGainQ10) / 1024.0f;
    channel->ignorePeak = params->ignorePeak;
    channel->levelMode = params->levelMode;
}

void AudioVqeAgcSetParamsImproveSnr(VqeAgcChannel* channel, const VqeAgcParams* params)
{
    channel->snrImprovementDb = static_cast<float>(3 * params->snrMode);
    channel->maxGainDb = static_cast<float>(params->maxGainQuarterDb) * 0.25f;
    // The gain starts high, as AudioVqeAgcGainCalc() lowers it but has no step that raises it
    // towards the target. A maximum of 10 dB starts at 10, one of 30 dB at 20.
    channel->gainDb = std::min(channel->maxGainDb, kMostFirstGainDb);
    channel->extraGainDb = 0.0f;
    channel->slowLevelDb = 0.0f;
}

// Checks the parameters before the first channel is touched, so a refused set changes nothing. An
// accepted one puts the stored gain back to its start, but previousGain stays and the next speech
// frame glides over from it.
int32_t AudioVqeAgcSetParams(VqeAgcState* state, const VqeAgcParams* params, int32_t mode_flag)
{
    if (const int32_t error = AudioVqeAgcSetParamsCheckNull(state, params); error != 0) {
        return error;
    }
    if (bad_channel_count(state->channelCount)) {
        return kVqeAgcSetBadChannels;
    }
    if (const int32_t error = AudioVqeAgcCheckParams(params); error != 0) {
        return error;
    }
    for (int i = 0; i < state->channelCount; ++i) {
        VqeAgcChannel* const channel = state->channels[i];
        if (const int32_t error = pointer_code(channel, kVqeAgcSetNullChannel, kVqeAgcSetMisalignedChannel);
            error != 0) {
            return error;
        }
        AudioVqeAgcSetParamsValue(channel, params);
        AudioVqeAgcSetParamsImproveSnr(channel, params);
        channel->modeFlag = static_cast<uint8_t>(mode_flag);
    }
    return 0;
}

int32_t AudioVqeVoiceAgcApplyCheck(const VqeAgcState* state, const VqeFreqData* data, int32_t fft_length,
                                   const float* scratch)
{
    if (const int32_t error = pointer_code(state, kVqeAgcApplyNullState, kVqeAgcApplyMisalignedState); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(data, kVqeAgcNullData, kVqeAgcMisalignedData); error != 0) {
        return error;
    }
    if (!known_fft_length(fft_length)) {
        return kVqeAgcBadFftLength;
    }
    if (const int32_t error = pointer_code(scratch, kVqeAgcNullScratch, kVqeAgcMisalignedScratch); error != 0) {
        return error;
    }
    // The count is read last, once the state is known to be present and aligned.
    return bad_channel_count(state->channelCount) ? kVqeAgcApplyBadChannels : 0;
}

int32_t AudioVqeVoiceAgcApplyCheckNull(const VqeAgcChannel* channel)
{
    return pointer_code(channel, kVqeAgcApplyNullChannel, kVqeAgcApplyMisalignedChannel);
}

void AudioVqeAgcApplySetParams(VqeAgcChannel* channel, int32_t fft_length, const VqeFreqData*)
{
    channel->fftLength = static_cast<int16_t>(fft_length);
}

// The guards were written at init. A changed one means that something wrote past a field of the
// record, and its values can't be relied on.
int32_t AudioVqeAgcCheckMem(const VqeAgcChannel* channel)
{
    const bool intact = channel->guard1 == kGuardWord && channel->guard2 == kGuardWord &&
                        channel->guard3 == kGuardWord && channel->guard4 == kGuardWord &&
                        channel->guard5 == kGuardWord && channel->guard6 == kGuardWord;
    return intact ? 0 : kVqeAgcGuardBroken;
}

// Processes the channels one after the other. The time samples are changed in place, the spectrum
// is only read. An error at one channel ends the call, and the channels before it have already
// been scaled by then.
int32_t AudioVqeVoiceAgcApply(VqeAgcState* state, VqeFreqData* data, int32_t fft_length, float* scratch)
{
    if (const int32_t error = AudioVqeVoiceAgcApplyCheck(state, data, fft_length, scratch); error != 0) {
        return error;
    }
    int32_t result = 0;
    for (int i = 0; i < state->channelCount; ++i) {
        VqeAgcChannel* const channel = state->channels[i];
        if (const int32_t error = AudioVqeVoiceAgcApplyCheckNull(channel); error != 0) {
            return error;
        }
        if (const int32_t error = AudioVqeAgcCheckMem(channel); error != 0) {
            return error;
        }
        AudioVqeAgcApplySetParams(channel, fft_length, data);
        process(*channel, data->entries[kTimeFrames + i][0], data->entries[kSetA + i][0]);
        result = AudioVqeAgcCheckMem(channel);
    }
    return result;
}

// The frame's level, measured on the half of the samples, positive or negative,
// that is the louder one.
void AudioVqeAgcPreProc(VqeAgcChannel* channel, const float* samples)
{
    constexpr FloatX4 kSigns = {1.0f, -1.0f, 0.0f, 0.0f};  // lane 0 measures the positive half, lane 1 the other
    const int length = channel->frameLength;
    FloatX4 sums = {};
    FloatX4 peaks = {};
    for (int i = 0; i < length; ++i) {
        const FloatX4 size = max4(splat4(0.0f), samples[i] * kSigns);
        sums += size;
        peaks = max4(size, peaks);
    }
    // Zeros count with the positive half. For 100, 300, 0 and -50 the means are 400 / 3 and 50 /
    // 1, so about 133 is taken. A half without samples gives 0 instead of a division by zero.
    const auto negatives = std::count_if(samples, samples + length, [](float sample) { return sample < 0.0f; });
    const auto mean = [](float sum, auto count) { return count == 0 ? 0.0f : sum / static_cast<float>(count); };
    const float mean_db =
        AudioVqeVoiceAgcAvgLevelDb(std::max(mean(sums[0], length - negatives), mean(sums[1], negatives)));
    const float peak_db = AudioVqeVoiceAgcMaxLevelDb(std::max(peaks[0], peaks[1]));
    // Needs the previous frame's mean and peak, so meanHalfDb may be replaced only afterwards.
    AudioVqeVoiceAgcChange(channel, mean_db - channel->meanHalfDb, peak_db - channel->peakDb, peak_db);
    channel->meanHalfDb = mean_db;
}

// spectrum: 256 complex values.
void AudioVqeAgcVoiceParaCalc(VqeAgcChannel* channel, const float* spectrum)
{
    alignas(16) float magnitudes[kBins];
    FloatX4 powers = {};
    for (int k = 0; k < kBins; k += 4) {
        const ComplexX4 x = load_complex4(spectrum + 2 * k);
        const FloatX4 power = x.re * x.re + x.im * x.im;
        powers += power;
        store4(magnitudes + k, root4(power));
    }
    // The fourth weight belongs to the value two places ahead and is 0, which leaves a symmetric
    // smoothing over three bands.
    constexpr float kKernel[4] = {0.3f, 0.4f, 0.3f, 0.0f};
    float bands[kAgcSubBands];
    float smoothed[kAgcSubBands];
    to_sub_bands(magnitudes, bands);
    AudioVqeAgcSlideSmooth(bands, smoothed, kAgcSubBands, kKernel);
    // These four build on one another: the minimum needs the new average, the noise needs the new
    // floor, and the speech decision needs the noise.
    average(*channel, bands, smoothed);
    track_minimum(*channel);
    estimate_noise(*channel, smoothed, sum_lanes(powers));
    track_speech(*channel);
}

// Updates the stored gain and the extra gain for quiet speech. The stored gain moves down in small
// steps or stays, within its limits. A speech level below the target leads to no step.
void AudioVqeAgcGainCalc(VqeAgcChannel* channel)
{
    const float level = channel->speechLevelDb;
    const float target = channel->targetDb;
    const float step = channel->gainStepDb;
    // Pauses don't pull the slow level down, since it is updated in speech alone.
    if (channel->speechActive != 0) {
        channel->slowLevelDb = channel->slowLevelCoef * level + (1.0f - channel->slowLevelCoef) * channel->slowLevelDb;
    }
    float extra = 0.0f;
    if (level <= channel->lowLevelDb && channel->slowLevelDb <= channel->lowLevelDb) {
        // Fills the gap up to the low level at most: with a low level of -40, a speech level of
        // -46 and 16 quarters allowed, the smaller of 4 and 6 dB applies.
        extra = std::min(static_cast<float>(channel->extraGainQuarterDb) * 0.25f, channel->lowLevelDb - level);
    }
    channel->extraGainDb = channel->extraGainCoef * extra + (1.0f - channel->extraGainCoef) * channel->extraGainDb;

    float& gain = channel->gainDb;
    if (level >= target - kAtTargetWithinDb) {
        if (level > kMostLevelDb) {
            // Takes the whole excess off at once: a gain of 10 at a level of 18 becomes 7.
            gain = gain - level + kMostLevelDb;
        } else if (level > target + kFarAboveDb) {
            // With a target of -20 and a step of 0.05, a level of -16 takes off 0.25 dB, one of
            // -17.5 takes off 0.15, and one of -19 takes off 0.05 if the gain is positive and the
            // frame noisy.
            gain -= kFarAboveSteps * step;
        } else if (level > target + kAboveDb) {
            gain -= kAboveSteps * step;
        } else if (gain > 0.0f && channel->snrDb < kNoisyBelowSnrDb && level > target) {
            gain -= step;
        }
    }
    gain = std::min(gain, channel->maxGainDb);
    // Applied last, so the minimum wins if the two limits contradict each other.
    gain = std::max(gain, static_cast<float>(channel->minGainQuarterDb) * 0.25f);
}

// Without speech the last frame's gain stays for this one.
void AudioVqeAgcTimeGainControl(VqeAgcChannel* channel, float* samples)
{
    float gain_db = channel->gainDb + channel->extraGainDb;
    // Limits this frame's gain without changing the stored one. With a level of -23, a target of
    // -18 and a gain of 10, 5 dB are applied.
    if (channel->speechLevelDb + gain_db > channel->targetDb) {
        gain_db = channel->targetDb - channel->speechLevelDb;
    }
    const float gain = db_to_gain(gain_db);
    const float from = channel->previousGain;
    const float change = channel->speechActive != 0 ? gain - from : 0.0f;
    const auto length = static_cast<float>(channel->frameLength);
    for (int i = 0; i < channel->frameLength; ++i) {
        // Moves in a straight line from the old gain towards the new one, which the next frame
        // starts with. A step at the border would be audible as a click.
        samples[i] *= from + change * static_cast<float>(i) / length;
    }
    channel->previousGain = gain;
}

// Reads four values at a time, so a count that isn't a multiple of 4 also takes in the values
// behind it. The 108 sub-bands are 27 such groups.
float AudioVqeAgcGetSumFloat(const float* values, int32_t count)
{
    FloatX4 sums = {};
    for (int32_t i = 0; i < count; i += 4) {
        sums += load4(values + i);
    }
    return sum_lanes(sums);
}

float AudioVqeAgcGetMeanFloat(const float* values, int32_t count)
{
    return count <= 0 ? 0.0f : AudioVqeAgcGetSumFloat(values, count) / static_cast<float>(count);
}

// The kernel reaches one value back and two ahead, so the loop stops before the last two places;
// the first of them drops the missing term, and both ends are copied. It needs at least three
// values and a target other than the source, whose old values are still read.
void AudioVqeAgcSlideSmooth(const float* src, float* dst, int32_t count, const float* kernel)
{
    const int32_t last = count - 1;
    dst[0] = src[0];
    for (int32_t i = 1; i < last - 1; ++i) {
        dst[i] = kernel[0] * src[i - 1] + kernel[1] * src[i] + kernel[2] * src[i + 1] + kernel[3] * src[i + 2];
    }
    dst[last - 1] = kernel[0] * src[last - 2] + kernel[1] * src[last - 1] + kernel[2] * src[last];
    dst[last] = src[last];
}

// Full scale is 0 dB, a tenth of it -20 dB. Silence has no logarithm and gets -100.
float AudioVqeVoiceAgcMaxLevelDb(float amplitude)
{
    return amplitude > 0.0f ? 20.0f * AudioVqeVoiceLog10Float(amplitude / kFullScale) : kSilenceDb;
}

float AudioVqeVoiceAgcAvgLevelDb(float amplitude)
{
    return AudioVqeVoiceAgcMaxLevelDb(amplitude);
}

// A peak may not rise faster than the mean allows.
void AudioVqeVoiceAgcChange(VqeAgcChannel* channel, float mean_change_db, float peak_change_db, float peak_db)
{
    // If the mean rises by 0.5 dB and the peak by 12, the peak may rise by 7.5. If the mean
    // doesn't rise, a jump of 6 dB counts as 3. Falling peaks are taken over unchanged.
    if (mean_change_db > 0.0f && peak_change_db > kPeakRiseOverMeanRise * mean_change_db) {
        peak_db = channel->peakDb + kPeakRiseOverMeanRise * mean_change_db;
    } else if (mean_change_db <= 0.0f && peak_change_db > kPeakJumpDb) {
        peak_db = channel->peakDb + peak_change_db / 2.0f;
    }
    channel->peakDb = peak_db;
}

float AudioVqeAgcNoisePowerTranslate(float power)
{
    // Has no full-scale reference, which cancels out when two results are subtracted for the
    // signal-to-noise ratio.
    return power > 0.0f ? 10.0f * AudioVqeVoiceLog10Float(power) : kSilenceDb;
}

// ---- For hosts: nothing in the library calls these ----

constinit const std::array<int16_t, 4> AGC_SUBBAND_FREQ_POINT = {48, 80, 128, 256};
// Sub-bands in the zones that end at the bins above: 48 singles, 16 pairs, then 12 and 32 fours,
// 108 together.
constinit const std::array<int16_t, 4> AGC_SUBBAND_NUM_IN_ZONE = {48, 16, 12, 32};

int32_t AudioVqeAgcGetSumInt16(const int16_t* values, int32_t count)
{
    // Unsigned, so a sum beyond 32 bits wraps around instead of being undefined.
    uint32_t sum = 0;
    for (int32_t i = 0; i < count; ++i) {
        sum += static_cast<uint32_t>(values[i]);
    }
    return static_cast<int32_t>(sum);
}

void AudioVqeAgcGetXcorrCoe(VqeAgcChannel* channel)
{
    constexpr float kCorrelationKept = 0.8f;
    // A value of 1 becomes 0.8 after one call and 0.64 after two.
    channel->correlation *= kCorrelationKept;
}

}  // extern "C"

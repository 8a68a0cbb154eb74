/*
 * Finds the pitch of a voice in the cepstrum of its power spectrum and marks the bins on its
 * harmonics. AudioVoiceHarmonicsTrack first renews the lag: the cepstrum is rated into a
 * probability for each lag, which is averaged with the presence remembered in lagState. Then it
 * lays a comb for the previous frame's lag on the spectrum and compares teeth with valleys to fill
 * harmonicMask. Both halves use the same work area in turn, and the stages of the comb test pass
 * their results on in it, so their order is fixed.
 */
#include "algo/float_frame/harmonics.h"

#include <algorithm>
#include <cstring>

#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/harmonic_tables.h"

namespace {

constexpr float kTopBinDrop = 4.0f;         // natural log: the missing top bin lies 17 dB below its neighbour
constexpr float kNeighbourShare = 0.5f;     // of a lag's presence passes to the next lag
constexpr float kLosingLagDecay = 0.1f;     // each frame, for all lags but the best
constexpr double kPlausiblePresence = 0.1;  // that a pitch must pass to keep its harmonics
constexpr int kFirstPlausibleBin = 2;

constexpr int kProbabilitySteps = static_cast<int>(harmonic_tables::kPitchProbability.size());

// Lags 20 to 120 make 101, the length of kCepstrumSpread. A wider range would read past that
// table.
int lag_count(const AudioVoiceHarmState& state)
{
    return state.maxLag - state.minLag + 1;
}

// The table's steps are fifths of the spread that a cepstral value has in noise, from four
// spreads below 0 upwards.
void rate_lags(const AudioVoiceHarmState& state, const float* cepstrum, float* probability)
{
    const float* const values = cepstrum + state.minLag - 1;
    const int lags = lag_count(state);
    for (int j = 0; j < lags; ++j) {
        // A cepstral value of 0 gives step 21, and one ten spreads above 0 gives step 71, the
        // last. Values beyond either end take the entry at that end.
        const float step = (values[j] / harmonic_tables::kCepstrumSpread[j] * 0.5f + 2.0f) / 0.1f + 1.0f;
        const int entry = std::clamp(fix::to_int32(step + 0.5f), 1, kProbabilitySteps);
        probability[j] = harmonic_tables::kPitchProbability[entry - 1];
    }
}

bool any_marked(const int8_t* mask, int begin, int end)
{
    int8_t any = 0;
    for (int k = begin; k < end; ++k) {
        any |= mask[k];
    }
    return any != 0;
}

// A voice has a steady pitch and a harmonic among the lowest bins.
bool is_plausible_voice(const AudioVoiceHarmState& state, int index)
{
    // With minLag 20 this searches bins 2 to 18. The index must come from the same frame's update,
    // which leaves only the winning lag its full presence.
    return any_marked(state.harmonicMask, kFirstPlausibleBin, state.minLag - 1) &&
           state.lagState[index] > kPlausiblePresence;
}

}  // namespace

// At FFT 512 the transform has 256 points: 128 logarithms and the added top bin make 129 complex
// bins, hence 258 floats. Each power plus offset must be above 0 for the logarithm.
void real_cepstrum(const float* power, float offset, float* cepstrum, AudioVqeVoiceFloatFftCfg& fft, float* fft_work)
{
    const int points = static_cast<int>(fft.n);
    for (int k = 0; k < points / 2; ++k) {
        cepstrum[2 * k] = approx::log(power[k] + offset);
        cepstrum[2 * k + 1] = 0.0f;
    }
    cepstrum[points] = cepstrum[points - 2] - kTopBinDrop;
    cepstrum[points + 1] = 0.0f;
    CarAudioVqeVoiceFloatFftC2rFloat32Neon(cepstrum, cepstrum, &fft, fft_work);
    const float scale = 1.0f / static_cast<float>(points);
    for (int q = 0; q < points; ++q) {
        cepstrum[q] *= scale;
    }
}

extern "C" {

const std::array<float, 101> g_AUDIO_VOICE_HARM_CEP_STD = harmonic_tables::kCepstrumSpread;
const std::array<float, 71> g_AUDIO_VOICE_HARM_PROB = harmonic_tables::kPitchProbability;

void AudioVoiceHarmInit(AudioVoiceHarmState* state, uint16_t fft_length)
{
    state->fftLength = fft_length;
    state->minLag = kHarmMinLag;
    state->maxLag = kHarmMaxLag;
    state->upperFillBin = static_cast<int16_t>(fft_length / 4);
    state->analysedBins = state->upperFillBin;
    std::ranges::fill(state->lagState, 1.0f);
    AudioVqeVoiceFloatFftInitFloat32(fft_length / 2, &state->fft, state->fftTables);
}

void AudioVoiceHarmonicsTrack(AudioVoiceHarmState* state, const float* power, void* work, float threshold)
{
    // The update overwrites state->lag, and the comb still needs the old one.
    const int16_t lag_before = state->lag;
    int16_t index = 0;
    AudioVoiceHarmonicPitchEstiUpdate(state, power, &index, work);

    int8_t* const mask = state->harmonicMask;
    AudioVoiceHarmonicsSelection(state, lag_before, state->analysedBins, threshold, power, mask, work);
    if (!is_plausible_voice(*state, index)) {
        std::fill_n(mask, state->analysedBins, 0);
    }
    // Comes after the clearing, so that a rejected frame is 0 in the upper bins too. At FFT 512
    // this fills bins 128 to 255.
    std::fill_n(mask + state->upperFillBin, state->fftLength / 2 - state->upperFillBin,
                any_marked(mask, 0, state->upperFillBin) ? 1 : 0);
}

void AudioVoiceHarmonicPitchEstiUpdate(AudioVoiceHarmState* state, const float* power, int16_t* index, void* work)
{
    // The work area holds the cepstrum, the probabilities, the spread presences and the
    // transform's scratch. At FFT 512 they start at floats 0, 514, 648 and 782 of the 3354 in
    // kHarmWorkBytes.
    float* const cepstrum = static_cast<float*>(work);
    float* const probability = cepstrum + state->fftLength + 2;
    float* const spread = probability + kHarmLagRoom;
    std::fill_n(probability, 2 * kHarmLagRoom, 0.0f);
    real_cepstrum(power, 0.0f, cepstrum, state->fft, spread + kHarmLagRoom);
    rate_lags(*state, cepstrum, probability);
    *index = 0;
    AudioVoiceHarmPitchFirstOrderupdate(state, spread, probability, index);
}

void AudioVoiceHarmPitchEstimation(const AudioVoiceHarmState* state, const float* cepstrum, int16_t* lag,
                                   float* probability)
{
    rate_lags(*state, cepstrum, probability);
    const float* const best = std::max_element(probability, probability + std::max(lag_count(*state), 0));
    *lag = static_cast<int16_t>(state->minLag + (best - probability));
}

void AudioVoiceHarmPitchFirstOrderupdate(AudioVoiceHarmState* state, float* spread, const float* probability,
                                         int16_t* index)
{
    const int last = lag_count(*state) - 1;
    float best = 0.0f;
    int best_index = 0;
    for (int j = 0; j <= last; ++j) {
        // The lag below is judged already, so presence moves upwards only.
        const float before = state->lagState[j];
        // If this lag had 0.8 and the next one 0.1, the next is lifted to 0.4; with a probability
        // of 0.6 its presence becomes 0.5. At either end the clamped neighbour is the lag itself,
        // which half its own value can't raise.
        float& below = spread[std::max(j - 1, 0)];
        float& above = spread[std::min(j + 1, last)];
        below = std::max(below, kNeighbourShare * before);
        spread[j] = std::max(spread[j], before);
        above = std::max(above, kNeighbourShare * before);

        const float presence = 0.5f * (spread[j] + probability[j]);
        if (presence > best) {
            best = presence;
            best_index = j;
        }
        state->lagState[j] = kLosingLagDecay * presence;
    }
    // The loop has decayed the best lag too, so its full presence is put back. When no lag has
    // any, lag becomes minLag and peak 0.
    state->lagState[best_index] = best;
    state->lag = static_cast<int16_t>(state->minLag + best_index);
    state->peak = best;
    if (best > 0.0f) {
        *index = static_cast<int16_t>(best_index);
    }
}

void AudioVoiceHarmonicsSelection(const AudioVoiceHarmState* state, int16_t lag, int16_t count, float threshold,
                                  const float* power, int8_t* mask, void* work)
{
    const int16_t bins = std::max<int16_t>(count, 1);
    // AudioVoiceHarmonicSumpuvCal may read a rise place that it has not written and needs a 0
    // there, while the area can still hold the cepstrum of the pitch update.
    std::memset(work, 0, kHarmWorkBytes);
    AudioVoiceHarmonicsCalDiff(state, lag, bins, work);
    AudioVoiceHarmonicSumpuvCal(power, work, bins);
    AudioVoiceHarmonicsBinCheck(work, bins, mask, threshold);
}

void AudioVoiceHarmonicsCalDiff(const AudioVoiceHarmState* state, int16_t lag, int16_t count, void* work)
{
    auto& test = *static_cast<AudioVoiceHarmWork*>(work);
    if (count < 1) {
        return;
    }
    if (lag == 1) {  // quefrency 0 has no harmonics
        std::fill_n(test.comb, count, 0);
    } else {
        // Half harmonics are counted along the bins; every second one is a tooth.
        const auto quefrency = static_cast<float>(lag - 1);
        const float halves_per_bin = quefrency / state->analysedBins;
        const float bins_per_half = state->analysedBins / quefrency;
        const int first_bin = fix::to_int32(bins_per_half + std::copysign(0.5f, bins_per_half));
        for (int k = 0; k < count; ++k) {
            // The conversion drops the fraction. For lag 41 and 128 analysed bins, a bin is 0.3125
            // halves: bins 3 to 7 give 0 and bins 12 to 14 give 2, both even and so teeth, while
            // bins 8 to 11 give 1. Bin 2 would give 0 as well, from -0.875, and only first_bin
            // keeps it out.
            const int32_t half = fix::to_int32(static_cast<float>(k) * halves_per_bin - 1.5f);
            test.comb[k] = static_cast<int8_t>(~half & (k >= first_bin ? 1 : 0));
        }
    }
    for (int k = 0; k + 1 < count; ++k) {
        test.edges[k] = static_cast<int8_t>(test.comb[k + 1] - test.comb[k]);
    }
    // Closes a tooth that reaches the last bin, so that it has a fall too.
    test.edges[count - 1] = static_cast<int8_t>(-test.comb[count - 1]);
}

// A tooth that begins in bin 1 (lags from 87 on at FFT 512) has no rise. Teeth and
// valleys then change places, and the last tooth rises at the cleared place 0.
void AudioVoiceHarmonicSumpuvCal(const float* power, void* work, int16_t count)
{
    auto& test = *static_cast<AudioVoiceHarmWork*>(work);
    int rises = 0;
    int falls = 0;
    float sum = power[0];
    test.runningSum[0] = sum;
    for (int16_t k = 1; k < count; ++k) {
        sum += power[k];
        test.runningSum[k] = sum;
        if (test.edges[k] > 0) {
            test.risePosition[rises] = k;
            test.riseSum[rises++] = sum;
        } else if (test.edges[k] < 0) {
            test.fallPosition[falls] = k;
            test.fallSum[falls++] = sum;
        }
    }
    test.runningSum[count] = sum;

    // Must run before the closing rise is stored below, which would overwrite the cleared place
    // that the last tooth may need. A rise at 2 and a fall at 7 give the mean of bins 3 to 7.
    for (int t = 0; t < falls; ++t) {
        test.toothMean[t] =
            (test.fallSum[t] - test.riseSum[t]) / static_cast<float>(test.fallPosition[t] - test.risePosition[t]);
    }
    test.risePosition[rises] = count;
    test.riseSum[rises++] = sum;
    // Bin 0 is left out: a first rise at 2 averages bins 1 and 2.
    test.valleyMean[0] = (test.riseSum[0] - power[0]) / test.risePosition[0];
    for (int v = 1; v < rises; ++v) {
        test.valleyMean[v] = (test.riseSum[v] - test.fallSum[v - 1]) /
                             static_cast<float>(test.risePosition[v] - test.fallPosition[v - 1]);
    }
    test.valleyCount = static_cast<int16_t>(rises);
    test.toothCount = static_cast<int16_t>(falls);
}

void AudioVoiceHarmonicsBinCheck(const void* work, int16_t count, int8_t* mask, float threshold)
{
    const auto& test = *static_cast<const AudioVoiceHarmWork*>(work);
    // Teeth are counted from 1 here, so that the first and the last have neighbours.
    int8_t stands_out[516] = {};
    int8_t confirmed[516] = {};
    for (int t = 0; t < test.toothCount; ++t) {
        const float valley = t + 1 < test.valleyCount ? std::max(test.valleyMean[t], test.valleyMean[t + 1]) : 0.0f;
        stands_out[t + 1] = test.toothMean[t] > threshold * valley ? 1 : 0;
    }
    for (int t = 1; t <= test.toothCount; ++t) {
        // The places before the first and after the last tooth stay 0, so a lone tooth is never
        // confirmed.
        confirmed[t] = stands_out[t] & (stands_out[t - 1] | stands_out[t + 1]);
    }
    int tooth = 0;
    for (int k = 0; k < count; ++k) {
        // A rise lies one bin before its tooth, where the comb is still 0, so counting it early
        // marks nothing.
        tooth += test.edges[k] > 0 ? 1 : 0;
        mask[k] = test.comb[k] & confirmed[std::max(tooth, 1)];
    }
}

}  // extern "C"

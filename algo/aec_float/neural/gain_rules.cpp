// What happens to the network's gains: whether they are used at all, two rules that
// deepen them where the voice band is shut, and their way onto the spectra.
#include <algorithm>

#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_car/shared_routines.h"
#include "algo/aec_float/bins.h"
#include "algo/aec_float/neural/suppressor_state.h"

using namespace aec_float;
using namespace ai_res;

namespace {

// ---- The far end's level ----
constexpr int kLevelFromHz = 250;
constexpr int kLevelToHz = 3600;
constexpr float kJumpDb = 15.0f;
constexpr Pace kLevelPace = {0.6f, 0.99f};
constexpr float kAudibleDb = 30.0f;

// ---- The post gain ----
constexpr int kVoiceFromHz = 300;
constexpr int kVoiceToHz = 1200;
constexpr double kLowGain = 0.2;
constexpr int kMostLowGains = 10;

// ---- The car canceller's arrays ----
constexpr int kCarBands = 8;
// The factor for a bin is found by dividing its index by this width.
constexpr int kCarBandBins = car_aec::kBins / kCarBands;

// The array of factors holds kCarBands entries for the error coherence, followed by as many for
// the microphone's.
void weigh_coherences(SreCarAecSuppressionGains& car, int bins)
{
    for (int k = 0; k < std::max(bins, (kCarBands - 1) * kCarBandBins); ++k) {
        const int band = k / kCarBandBins;
        // The cap at 1 keeps the differences in the combined gain from going negative. An error
        // coherence of 0.6 with factor 1.5 becomes 0.9; with a microphone coherence of 0.5 the
        // combined gain is 0.1 · 0.5 = 0.05.
        car.errorCoherence[k] = std::min(car.errorCoherence[k] * car.factors[band], 1.0f);
        car.micCoherence[k] = std::min(car.micCoherence[k] * car.factors[kCarBands + band], 1.0f);
    }
    for (int k = 0; k < bins; ++k) {
        car.combinedGain[k] = (1.0f - car.errorCoherence[k]) * (1.0f - car.micCoherence[k]);
    }
}

// Calls apply(second output, main output) for the bands first_band to last_band.
template <typename Apply>
void for_each_spectrum(VqeFreqData& out, int32_t channels, int first_band, int last_band, Apply apply)
{
    // The limit keeps the main output's index from running on into the entries that belong to the
    // second output.
    for (int channel = 0; channel < std::min(channels, kSetB - kSetA); ++channel) {
        for (int band = first_band; band <= last_band; ++band) {
            const float* const second = out.entries[kSetB + channel][band];
            float* const main = out.entries[kSetA + channel][band];
            // A channel or band without both spectra is skipped, and the others still get their
            // gains.
            if (second != nullptr && main != nullptr) {
                apply(second, main);
            }
        }
    }
}

}  // namespace

void AudioVqeResNlpPwr(const float* spectrum, float* power, int32_t count)
{
    for (int k = 0; k < count; ++k) {
        power[k] = power_of(bin_at(spectrum, k));
    }
}

// A rise of more than 15 dB starts the tracking from the new level, so that a far end that begins
// to speak is noticed at once. From a smoothed 10 dB, a level of 40 dB starts at 40, while 20 dB
// starts at 10. A fall has no such shortcut.
void AudioVqeAiResSwitch(AudioVqeAiResNlpState* nlp)
{
    const float level = nlp->refLevelDb;
    const float smooth = level - nlp->refLevelSmoothDb > kJumpDb ? level : nlp->refLevelSmoothDb;
    nlp->refLevelSmoothDb = tracked(smooth, level, kLevelPace);
    nlp->gainOn = nlp->refLevelSmoothDb >= kAudibleDb;
}

void AudioVqeAiResPostGain(float* gains, int32_t count)
{
    // The bin at the lower edge is left out and the one at the upper edge is counted.
    const auto low = std::count_if(gains + count * kVoiceFromHz / kTopHz + 1, gains + count * kVoiceToHz / kTopHz + 1,
                                   [](float gain) { return gain < kLowGain; });
    if (low > kMostLowGains) {
        // All gains are squared, not just those of the voice band. Gains of 0 and 1 stay as they
        // are, while 0.5 becomes 0.25. Exactly ten low gains are not yet enough.
        std::transform(gains, gains + count, gains, [](float gain) { return gain * gain; });
    }
}

void AudioVqeVoiceAiResNlp(AudioVqeAiResNet* net, AudioVqeAiResNlpState* nlp, const VqeFreqData*,
                           const float* ref_spectrum, float* work)
{
    // A forced gain skips the measurement, so the smoothed level stands still and tracking resumes
    // from the old value later.
    if (nlp->forceGain != 0) {
        nlp->gainOn = 1;
    } else {
        AudioVqeResNlpPwr(ref_spectrum, work, nlp->bins);
        nlp->refLevelDb =
            AecPow2dB(work, nlp->bins * kLevelFromHz / kTopHz, nlp->bins * kLevelToHz / kTopHz, nlp->window);
        AudioVqeAiResSwitch(nlp);
    }
    if (nlp->postGainOn != 0) {
        // Runs whether or not gainOn is set, and leaves the last gain as the network gave it.
        AudioVqeAiResPostGain(net->gains, kAiResGains - 1);
    }
}

void AudioVqeAiresGainFMP(AudioVqeAiResNet* net, SreCarAecState* car)
{
    // Outside a car the canceller's state has never been set up.
    const bool counted = car != nullptr && car->binCount >= 1 && car->binCount <= car_aec::kBins;
    // The bin count of the state is used only if it lies within the arrays' range. The
    // high-frequency step below runs in either case, even without a car state.
    const int bins = counted ? car->binCount : car_aec::kBins;
    if (car != nullptr && car->suppression.nlpOn == 1) {
        weigh_coherences(car->suppression, bins);
    }
    AudioVqeAiresHighFreqProc(net->gains, bins);
}

void AudioVqeVoiceAiResGainApplyFor512Low(VqeFreqData* out, const float* gains, int32_t count, int32_t channels)
{
    // count leaves out the last bin, so count + 1 gains are read and as many bins written.
    for_each_spectrum(*out, channels, 0, 0,
                      [=](const float* second, float* main) { apply_gains(second, gains, main, count + 1); });
}

void AudioVqeVoiceAiResGainApplyFor512MidHigh(VqeFreqData* out, const float* gains, int32_t count, int32_t channels)
{
    for_each_spectrum(*out, channels, 1, 2,
                      [=](const float* second, float* main) { apply_gains(second, gains, main, count + 1); });
}

void AudioVqeVoiceAiResGainApplyFor1024Low(VqeFreqData* out, const float* gains, int32_t count, int32_t channels)
{
    for_each_spectrum(*out, channels, 0, 0, [=](const float* second, float* main) {
        for (int k = 0; k < count; ++k) {
            // The transform has twice as many bins as there are gains, so each gain serves two:
            // gain 3 goes to bins 6 and 7.
            set_bin(main, 2 * k, gains[k] * bin_at(second, 2 * k));
            set_bin(main, 2 * k + 1, gains[k] * bin_at(second, 2 * k + 1));
        }
    });
}

void AudioVqeVoiceAiResGainApplyFor1024MidHigh(VqeFreqData* out, const float* gains, int32_t count, int32_t channels)
{
    for_each_spectrum(*out, channels, 1, 2, [=](const float* second, float* main) {
        for (int k = 0; k < count; ++k) {
            set_bin(main, 2 * k, gains[k] * bin_at(second, 2 * k));
            // Odd bins take the mean of the gains on either side: 0.4 and 0.8 give 0.6 between
            // them. For the last k this reads gains[count], so the array needs count + 1 entries.
            set_bin(main, 2 * k + 1, (gains[k] + gains[k + 1]) * 0.5f * bin_at(second, 2 * k + 1));
        }
    });
}

// Band mode 1 covers the upper bands as well, and modes above 1 leave the output untouched, as do
// transform sizes other than 512 and 1024.
void AudioVqeVoiceAiResGainApply(VqeFreqData* out, const float* gains, int32_t fft_size, int32_t count,
                                 int32_t channels)
{
    if (out->bandMode > 1) {
        return;
    }
    // Zero channels make the loop over the upper bands do nothing.
    const int32_t channels_with_upper_bands = out->bandMode == 1 ? channels : 0;
    if (fft_size == 512) {
        AudioVqeVoiceAiResGainApplyFor512Low(out, gains, count, channels);
        AudioVqeVoiceAiResGainApplyFor512MidHigh(out, gains, count, channels_with_upper_bands);
    } else if (fft_size == 1024) {
        AudioVqeVoiceAiResGainApplyFor1024Low(out, gains, count, channels);
        AudioVqeVoiceAiResGainApplyFor1024MidHigh(out, gains, count, channels_with_upper_bands);
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioVqeAiResAdjGain(const AudioVqeAiResNlpState* nlp, float* gains, int32_t count)
{
    for (int k = 0; k < count; ++k) {
        // Stretches the distance from 1: a depth of 2 turns 0.7 into 0.4, and a depth of 0.5 turns
        // it into 0.85. Without the floor, 0.4 at depth 2 would give −0.2 and flip the sign of the
        // spectrum.
        gains[k] = std::max(0.0f, 1.0f - nlp->depthFactor * (1.0f - gains[k]));
    }
}

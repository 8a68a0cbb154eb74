// The decision-directed Wiener gain, which runs twice in a frame. The first pass is
// never heard: it only cleans the spectrum in which harmonics are looked for.
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// A float literal widened to double: written without the f it would be a slightly different
// number.
constexpr double kPriorSnrMemory = 0.92002f;

// Laid over the caller's scratch, which must be at least this large. Nothing in it lasts beyond
// the call, and `tracker` is used afresh by each harmonic search.
struct FirstPassArrays {
    float priorSnr[kBins];
    float posteriorSnr[kBins];
    float enhanced[2 * kBins];
    float maskedPower[kLowBins];
    float tracker[kTrackerWorkFloats];
};

// Only reads the memory of the frame before; updating it is left to the caller. The output rows
// must not overlap the inputs, as __restrict promises the compiler.
template <WienerPass kPass>
void weigh_bins(const MmhfFloatBandState& __restrict band, const float* __restrict noise, const float* __restrict power,
                const float* __restrict spectrum, float* __restrict prior_snr, float* __restrict posterior_snr,
                float* __restrict enhanced)
{
    const WienerMemory& before = kPass == kFinalPass ? band.finalPass : band.firstPass;
    for (int k = 0; k < kBins; ++k) {
        posterior_snr[k] = power[k] / at_least(noise[k], kTiny);
        const float previous = before.speech[k] / at_least(before.noise[k], kTiny);
        // The power holds speech and noise, so 1 is taken off the posterior SNR, and a bin weaker
        // than the noise counts as 0. With a previous ratio of 4 and a posterior SNR of 3, the
        // blend is 0.92002 * 4 + 0.07998 * 2 = 3.84, and the gain below becomes 1 - 1 / 4.84 =
        // 0.793.
        const double blend = kPriorSnrMemory * previous + (1 - kPriorSnrMemory) * at_least(posterior_snr[k] - 1, 0);
        const float prior = at_least(static_cast<float>(blend), band.tuning.snrFloor);
        const float floor = kPass == kFinalPass ? band.limits.floor[k] : band.tuning.firstPassFloor;
        const float gain = at_least(1.0f - 1.0f / (prior + 1.0f), floor);
        // The two passes report different things: the final one the blended and floored value that
        // made the gain, the first one the bare ratio of the frame before.
        prior_snr[k] = kPass == kFinalPass ? prior : previous;
        enhanced[2 * k] = gain * spectrum[2 * k];
        enhanced[2 * k + 1] = gain * spectrum[2 * k + 1];
    }
}

int16_t track_behind_first_pass(MmhfFloatBandState& band, const float* noise, const float* power, const float* spectrum,
                                uint8_t* flags, FirstPassArrays& arrays)
{
    // AudioMmhfNrGain chooses its pass by this field, which stays at kFirstPass afterwards. The
    // final pass needs it set again.
    band.pass = kFirstPass;
    AudioMmhfNrGain(&band, noise, power, spectrum, arrays.priorSnr, arrays.posteriorSnr, arrays.enhanced);
    int16_t lag = 0;
    // Searches the speech power that the call above has just stored, so the two cannot change
    // places.
    AudioMmhfHarmonicsTrack(&band.wienerTracker, band.firstPass.speech, &lag, flags, arrays.tracker);
    return lag;
}

void count_low_harmonics(Harmonics& harmonics)
{
    // Harmonics::count is not brought up to date here.
    harmonics.countBelow2kHz = static_cast<int32_t>(AudioVoiceMmhfHarmVecSumInt8(harmonics.flags, 0, kBinAt2kHz));
}

}  // namespace

extern "C" {

void AudioMmhfNrGain(MmhfFloatBandState* band, const float* noise, const float* power, const float* spectrum,
                     float* prior_snr, float* posterior_snr, float* enhanced)
{
    if (band->pass == kFinalPass) {
        weigh_bins<kFinalPass>(*band, noise, power, spectrum, prior_snr, posterior_snr, enhanced);
        return;
    }
    weigh_bins<kFirstPass>(*band, noise, power, spectrum, prior_snr, posterior_snr, enhanced);
    // Stored only after the bins are weighed, because weigh_bins still needs the values of the
    // frame before. Speech and noise then belong to the same frame when the next one divides them.
    std::copy_n(noise, kBins, band->firstPass.noise);
    for (int k = 0; k < kBins; ++k) {
        band->firstPass.speech[k] = bin_power(enhanced, k);
    }
}

int16_t AudioMmhfPreNr(MmhfFloatBandState* band, const VqeSharedFloatArea*, const float* noise, const float* power,
                       const float* spectrum, float* work)
{
    const int16_t lag =
        track_behind_first_pass(*band, noise, power, spectrum, band->harmonics.flags, arrays_in<FirstPassArrays>(work));
    count_low_harmonics(band->harmonics);
    return lag;
}

int16_t AudioMmhfPreNnNr(MmhfFloatBandState* band, const float* mask, const float* noise, const float* power,
                         const float* spectrum, float* work)
{
    auto& arrays = arrays_in<FirstPassArrays>(work);
    Harmonics& harmonics = band->harmonics;
    const int16_t wiener_lag = track_behind_first_pass(*band, noise, power, spectrum, harmonics.wienerFlags, arrays);

    for (int k = 0; k < kLowBins; ++k) {
        // The mask scales amplitudes, so it is squared for a power: a mask of 0.5 leaves a
        // quarter.
        arrays.maskedPower[k] = mask[k] * mask[k] * bin_power(spectrum, k);
    }
    int16_t masked_lag = 0;
    AudioMmhfHarmonicsTrack(&band->maskedTracker, arrays.maskedPower, &masked_lag, harmonics.maskedFlags,
                            arrays.tracker);

    for (int k = 0; k < kBins; ++k) {
        // One search is enough to mark a bin, so a harmonic that the other has missed still
        // counts.
        harmonics.flags[k] = harmonics.wienerFlags[k] | harmonics.maskedFlags[k];
    }
    count_low_harmonics(harmonics);
    // The shorter lag is the higher pitch: of 40 and 80 samples, 40 is returned.
    return std::min(wiener_lag, masked_lag);
}

}  // extern "C"

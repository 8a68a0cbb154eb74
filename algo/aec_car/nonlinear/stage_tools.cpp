/*
 * Turns spectra into levels in decibels, log powers and cepstra, gives a spectrum harmonics by
 * clipping its waveform, and keeps running margins for events, with kTiny added or used as a floor
 * so that silence does not reach a logarithm as zero.
 */
#include "algo/aec_car/nonlinear/stage_tools.h"

#include "algo/common/float/floatmath.h"

namespace {

constexpr float kNyquistLogDrop = 4.0f;  // the Nyquist bin is made up: 17 dB below its neighbour

}  // namespace

namespace car_aec {

float power_to_db(float power)
{
    return 10.0f * approx::log10(std::max(power, kTiny));
}

void log_power_of(const float* spectrum, float* log_power)
{
    for (int k = 0; k < kBins; ++k) {
        log_power[k] = approx::log(power_of(bin_at(spectrum, k)) + kTiny);
    }
}

void cepstrum_of(const float* log_power, int n, float* cepstrum, SreCarAecCommon* common)
{
    for (int k = 0; k < n / 2; ++k) {
        set_bin(cepstrum, k, {log_power[k], 0.0f});
    }
    // The inverse transform needs n / 2 + 1 bins while log_power supplies n / 2, so the last one
    // is derived from its neighbour.
    set_bin(cepstrum, n / 2, {log_power[n / 2 - 1] - kNyquistLogDrop, 0.0f});
    float work[kFftWorkFloats];
    CarCommonIfftPro(cepstrum, cepstrum, n, common, work);
}

void rectify(float* spectrum, int n, SreCarAecCommon* common)
{
    float work[kFftWorkFloats];
    set_bin(spectrum, n / 2, {});
    CarCommonIfftPro(spectrum, spectrum, n, common, work);
    for (int i = 0; i < n; ++i) {
        spectrum[i] = std::max(spectrum[i], 0.0f);
    }
    AudioCommonFftProFloat(n, spectrum, spectrum, 0, common, work);
}

void note_event(MarginEvent& event, Margins margins)
{
    UsualMargins& usual = event.usual;
    event.now = true;
    count_up(usual.frames);
    usual.average = {next_usual_margin(usual.average.farDb, margins.farDb),
                     next_usual_margin(usual.average.removedDb, margins.removedDb)};
}

}  // namespace car_aec

extern "C" float CarAecPow2dB(const float* power, int32_t first, int32_t last, int32_t window)
{
    // An empty band has last = first - 1 and so scale 0; it gets the level of kTiny instead of a
    // division by zero. Bins 16 to 230 are 215 and give 107.5 times the window.
    const float scale = static_cast<float>(last - first + 1) * 0.5f * static_cast<float>(window);
    return car_aec::power_to_db(scale > 0.0f ? car_aec::band_sum(power, {first, last}) / scale : 0.0f);
}

// The way from magnitudes into the cepstrum, as the harmonics tracker and the cepstral
// smoothing both take it. Logarithms and cepstra are natural ones of the magnitude, Q16.
#pragma once

#include <cstdint>

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/bin_math.h"

namespace cepstrum {

constexpr int kBins = 128;              // of 31.25 Hz: quefrencies are samples at 8 kHz
constexpr int kWords = 2 * kBins + 2;   // of a spectrum or a cepstrum
constexpr int kWorkWords = 2 * kWords;  // of a transform

// Gives a spectrum of `bins` logarithms its last bin: 17 dB below the one before.
inline void close_log_spectrum(int32_t* log_spectrum_q16, int bins)
{
    log_spectrum_q16[2 * bins] = fix::sub32(log_spectrum_q16[2 * bins - 2], fix::qn(2.0, 16));
    log_spectrum_q16[2 * bins + 1] = 0;
}

// ln(magnitude / 2^fraction_bits) of kBins values as a complex spectrum. A zero has the
// logarithm table's most negative value, which stands for 2^-49.
inline void log_spectrum(const int32_t* magnitudes, int fraction_bits, int32_t* log_spectrum_q16)
{
    constexpr int32_t kLn2Q15 = 22713;
    int32_t log2_q25[kBins];
    for (int k = 0; k < kBins; ++k) {
        log2_q25[k] = magnitudes[k] > 0 ? fix::log2_q25(magnitudes[k]) : fix::kMin32;
    }
    for (int k = 0; k < kBins; ++k) {
        const int32_t log2_q15 = (log2_q25[k] >> 10) + (15 - fraction_bits) * fix::kOneQ15;
        per_bin::Bin{2 * per_bin::times_gain(log2_q15, kLn2Q15), 0}.store(log_spectrum_q16, k);
    }
    close_log_spectrum(log_spectrum_q16, kBins);
}

}  // namespace cepstrum

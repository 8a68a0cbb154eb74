// The two-microphone front of the Wiener reducer. For each bin it keeps the 2x2
// covariance Φy of the last eight frames and that of the noise in them, and from these
// the filter that estimates the speech at microphone 0.
//
// Φy is loaded with 1 on its diagonal, against powers of up to 1e14. Single precision
// would lose that, and with it all speech that reaches both microphones alike. So
// what is kept from frame to frame is float, and the matrices are worked in double.
#pragma once

#include <cstdint>
#include <cstring>

#include "algo/nr_float/double_lanes.h"
#include "algo/nr_float/wiener/wiener_band.h"

namespace pmwf {

// The Hermitian matrices of four bins.
struct MatrixX4 {
    DoubleX4 m00, m01Re, m01Im, m11;
};

// The same as they are kept, by Term.
struct TermsX4 {
    FloatX4 terms[kTerms];
};

struct SpectraX4 {
    DoubleX4 x0Re, x0Im, x1Re, x1Im;
};

// Φy of all bins.
struct Covariance {
    double terms[kTerms][kMaxBins];
};

struct NoiseCovariance {
    float terms[kTerms][kBinRoom];
};

// One pass of the speech presence. N is the noise's covariance.
struct Presence {
    const float* mic0;
    const float* mic1;
    const float (*noise)[kBinRoom];  // N, by Term
    float absence[kMaxBins];         // q: how likely no speech is, before this frame is weighed
    float frameSnr[kMaxBins];        // ψ = xᴴ N⁻¹ x
    float trace[kMaxBins];           // of N⁻¹ Φy; 2 in noise
    float exponent[kMaxBins];        // β
    float priorSnr[kMaxBins];        // ξ
    float probability[kMaxBins];     // the result
};

struct AbsenceConfig {
    int32_t bins;
    int32_t mics;
    float frameThreshold;
    float traceThreshold;
    int16_t fftLength;
};

inline MatrixX4 load_matrix(const float (*terms)[kBinRoom], int bin)
{
    return {widen(load4(terms[k00] + bin)), widen(load4(terms[k01Re] + bin)), widen(load4(terms[k01Im] + bin)),
            widen(load4(terms[k11] + bin))};
}

inline MatrixX4 load_matrix(const Covariance& covariance, int bin)
{
    const auto load = [&](Term term) {
        DoubleX4 v;
        std::memcpy(&v, covariance.terms[term] + bin, sizeof(v));
        return v;
    };
    return {load(k00), load(k01Re), load(k01Im), load(k11)};
}

inline SpectraX4 load_spectra(const float* mic0, const float* mic1, int bin)
{
    const ComplexX4 x0 = load_complex4(mic0 + 2 * bin);
    const ComplexX4 x1 = load_complex4(mic1 + 2 * bin);
    return {widen(x0.re), widen(x0.im), widen(x1.re), widen(x1.im)};
}

// 1 / det, with the determinant held at 1 or more.
inline DoubleX4 inverse_determinant(const MatrixX4& m)
{
    const DoubleX4 one = {1.0, 1.0, 1.0, 1.0};
    const DoubleX4 determinant = m.m00 * m.m11 - (m.m01Re * m.m01Re + m.m01Im * m.m01Im);
    return one / (determinant > one ? determinant : one);
}

}  // namespace pmwf

// Functions with a `first_bin` work on four bins. They are inlined into the loops of their files.
extern "C" {

// ---- Covariances and filter (two_mic_filter.cpp) ----

// Microphone 0, turned down to the magnitude that the filter gives; with one
// microphone, as it is. `out` is FFT floats.
TALKWELL_API void AudioVoicePmwfDualMicProcess(PmwfBandState* band, const float* mic0, const float* mic1, float* out,
                                               void* scratch);
// The filter's own output.
TALKWELL_API void AudioVoicePmwfWFNRprocess(PmwfBandState* band, const float* mic0, const float* mic1, float* out,
                                            void* scratch);

// Takes the frame into covRing, makes Φy and renews noiseCov.
TALKWELL_API void ZelvoNoiseYcovarianceEstimator(PmwfBandState* band, const float* mic0, const float* mic1,
                                                 pmwf::Covariance* noisy);
TALKWELL_API void ZelvoNoiseYcovCal(PmwfBandState* band, const float* mic0, const float* mic1);
// The sums of covRing, weighted by the absence of speech in sppRingDsa, and plain.
TALKWELL_API void ZelvoNoiseCovCal(const PmwfBandState* band, int32_t first_bin, pmwf::TermsX4* weighted,
                                   pmwf::TermsX4* plain, FloatX4* weight_sum);
TALKWELL_API void ZelvoNoiseYCovarianceCal(pmwf::Covariance* noisy, int32_t first_bin, const pmwf::TermsX4* plain);
TALKWELL_API void ZelvoNoiceCovSmoothcal(PmwfBandState* band, int32_t first_bin, const pmwf::TermsX4* weighted,
                                         FloatX4 weight_sum);

// Renews wfNoiseCov and wfFilter.
TALKWELL_API void ZelvoPmwfWienerfilterEstimator(PmwfBandState* band, const pmwf::Covariance* noisy);
// The sums of covRing, weighted by the absence of speech in sppRingWf.
TALKWELL_API void ZelvoPmwfWFUpdateCovNoiseCal(const PmwfBandState* band, int32_t first_bin, pmwf::TermsX4* weighted);
TALKWELL_API void ZelvoPmwfWFNoiseMatrixSmooth(PmwfBandState* band, int32_t first_bin, const pmwf::TermsX4* weighted);
TALKWELL_API void ZelvoPmwfWFUpdateCal(PmwfBandState* band, int32_t first_bin, const pmwf::Covariance* noisy);

// ---- Speech presence (speech_presence.cpp) ----

// Writes this frame's slot of sppRingWf.
TALKWELL_API void AudioVoicePmwfMCSPPEstimator(PmwfBandState* band, const pmwf::Covariance* noisy, const float* mic0,
                                               const float* mic1, void* scratch);
// noiseCov with as much of this frame as the first pass takes for noise.
TALKWELL_API void AudioVoicePmwfMCSPPNoiseMatrixSmooth(const PmwfBandState* band, pmwf::NoiseCovariance* noise,
                                                       const pmwf::Presence* first_pass);
// Removes presence that has none around it, in time and frequency.
TALKWELL_API void AudioVoicePmwfMCSPPClean(PmwfBandState* band);

TALKWELL_API void ZelvoSppEstimatorProcess(const PmwfBandState* band, const pmwf::Covariance* noisy,
                                           pmwf::Presence* pass);
TALKWELL_API void ZelvoSppEstimatorParaCal(const pmwf::Covariance* noisy, pmwf::Presence* pass, int32_t first_bin);
TALKWELL_API void ZelvoSppEstimatorInvDet(const pmwf::MatrixX4* noise, pmwf::MatrixX4* inverse);
TALKWELL_API FloatX4 ZelvoSppEstimatorSmoothPhiCal(const pmwf::MatrixX4* inverse,
                                                   const pmwf::MatrixX4* noisy);                            // trace
TALKWELL_API FloatX4 ZelvoSppEstimatorTempPhiCal(const pmwf::MatrixX4* inverse, const pmwf::SpectraX4* x);  // ψ
TALKWELL_API FloatX4 ZelvoSppEstimatorBetaCal(const pmwf::MatrixX4* inverse, const pmwf::MatrixX4* speech,
                                              const pmwf::SpectraX4* x);
TALKWELL_API void ZelvoSapEstimator(const float* frame_snr, const float* trace, float* absence,
                                    const pmwf::AbsenceConfig* config);

// ---- For hosts: nothing in the library calls these ----

// The sum of `bins` values of one slot of sppRingWf.
TALKWELL_API float AudioVoicePmwfmcSPPSum(const PmwfBandState* band, int32_t first_bin, int32_t bins, int32_t slot);
// The last step of ZelvoSppEstimatorProcess: the probability.
TALKWELL_API void ZelvoSppCal(pmwf::Presence* pass, int32_t first_bin);

}  // extern "C"

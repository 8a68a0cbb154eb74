// What the car's echo canceller remembers: the far end's past, the filters of
// every microphone, and at its end the coherences that it shares with the neural
// residual-echo suppressor.
//
// Spectra are interleaved (re, im) and keep the 16-bit scale of the samples; powers
// are their squares. The state points into itself: it can't be copied or moved.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/aec_car/geometry.h"
#include "algo/aec_car/nonlinear/nonlinear_state.h"

// The echo path from one reference to one microphone, learnt twice: by a careful
// NLMS filter and by a quick Kalman filter. Partition j belongs to the reference
// spectrum of j frames ago.
struct SreCarAecFilterBlock {
    uint16_t step_value;   // 0 .. 1024; only reported back
    float covariance_min;  // bounds of kalman_covariance
    float covariance_max;
    float nlms_step;     // mu
    int16_t partitions;  // 0 .. 12
    const int16_t* reference_ring;
    const float (*reference_history)[car_aec::kSpectrumFloats];
    const float* reference_power;

    float nlms_weights[car_aec::kPartitions][2 * car_aec::kBins];
    float slow_error_power[car_aec::kBins];  // of the NLMS error, over 400 ms
    float fast_error_power[car_aec::kBins];  // and over 50 ms

    float kalman_error_power[car_aec::kBins];
    float kalman_weights[car_aec::kPartitions][2 * car_aec::kBins];
    float kalman_covariance[car_aec::kPartitions][car_aec::kBins];     // how unsure each weight is
    float kalman_process_noise[car_aec::kPartitions][car_aec::kBins];  // how much it moved of late
};

// One microphone's averages over 8 frames. The reference is reference 0, delayed
// as its echo is.
struct SreCarAecCoherenceStats {
    float error_power[car_aec::kBins + 2];
    float mic_power[car_aec::kBins + 2];
    float reference_power[car_aec::kBins + 2];
    float reference_by_mic[car_aec::kSpectrumFloats];  // X conj(M)
    float reference_by_error[car_aec::kSpectrumFloats];
};

// The neural residual-echo suppressor rewrites the three arrays in place, later in
// the same frame.
struct SreCarAecSuppressionGains {
    // With the delayed reference, 0 .. 1, of the last microphone.
    float error_coherence[car_aec::kBins];
    float mic_coherence[car_aec::kBins];
    float combined_gain[car_aec::kBins];  // (1 - mic) (1 - error); the suppressor's own
    uint8_t nlp_on;                       // 1: the suppressor works on the arrays
    uint8_t selector;                     // outputs 2 and 3: 0 the linear errors, else the microphones
    // One for each 32 bins: 0 .. 7 for error_coherence, 8 .. 15 for mic_coherence.
    float factors[16];
};

struct SreCarAecState {
    // Switches: 1 is on.
    int16_t two_references;
    int16_t kalman_on;
    int16_t coherence_on;
    int16_t delay_partitions;  // how many the delay estimate searches
    int16_t reserved_level;    // always 0
    int32_t frame_count;       // 1 during the first frame; stops short of the largest value

    int16_t rate_hz;
    int16_t mic_count;  // how many have prepared filter blocks
    int16_t fft_length;
    int16_t hop;            // samples of a frame; follows the common block
    int16_t window_length;  // of the references, samples
    int16_t hop_log2;       // rounded down; these two are not read
    int16_t fft_log2;
    int16_t bin_count;        // 256: all but the Nyquist bin
    float pitch_threshold;    // of the nonlinear stage: a cepstral value above it is a pitch
    int16_t reserved_config;  // 4; not read

    int16_t reference_ring[car_aec::kReferences][car_aec::kRingSamples];
    // Slot (newest_slot + j) mod 12 holds the spectrum of j frames ago.
    float reference_history[car_aec::kReferences][car_aec::kPartitions][car_aec::kSpectrumFloats];
    float reference_power[car_aec::kReferences][car_aec::kBins];  // smoothed over 10 frames
    int16_t newest_slot;
    int16_t ring_write_offset;  // always 0
    int16_t ring_position;      // where the newest frame begins
    int16_t delay_slot;         // the history slot that lines up with the strongest echo
    int16_t delay_first_bin;    // the bins that the delay estimate weighs, both included
    int16_t delay_last_bin;

    // Microphone m has block 2m for reference 0 and 2m + 1 for reference 1.
    SreCarAecFilterBlock filters[car_aec::kFilterBlocks];
    SreCarAecCoherenceStats coherence[car_aec::kMaxMicrophones];

    int16_t reserved_gains_q15[1792];  // 32767; not read

    int16_t keep_low_bands;   // 0: the references exchange their bins below 400 Hz
    int16_t recompute_error;  // 1: the error is taken again after the weights have changed
    int16_t output_gain_on;   // not 0: the filters' second output passes the bin gains

    CarAecNonlinearState nonlinear;
    uint8_t spare[58596 - sizeof(CarAecNonlinearState)];  // hosts size their memory for the whole

    SreCarAecSuppressionGains suppression;
};
static_assert(sizeof(SreCarAecState) == 1995720);
static_assert(sizeof(SreCarAecState) - offsetof(SreCarAecState, suppression) - sizeof(SreCarAecSuppressionGains) < 8);

// What the nonlinear stage remembers. Frames have 16 ms. A level is a band's mean power
// per sample in dB, on the 16-bit scale: full scale is 90 dB. Counts stop at their
// largest value.
#pragma once

#include <cstdint>

#include "algo/aec_car/geometry.h"

// Tells activity by how far a level stands above its own slow floor.
struct CarAecVadState {
    float slow_db;
    float fast_db;
    float onset_threshold_db;  // of the fast level over the slow one
    float level_threshold_db;  // of the frame's level over the slow one
    int16_t inactive_frames;   // in a row, as are the next
    int16_t active_frames;
    int16_t hang_frames;  // the length of a long silence, until activity is certain again
};

// Averages the power wherever it stays near its own tracked minimum.
struct CarAecNoiseEstimator {
    float power_keep;  // what each average keeps of itself in a frame
    float minimum_keep;
    float minimum_lookback;  // weight of the last frame's power in the minimum's rise
    float presence_keep;
    float noise_keep;
    float spare;
    float speech_ratio[car_aec::kBins + 1];  // power over minimum from which a bin is speech
    int16_t window_frames;                   // 0 until the constants are set
    int16_t warm_up_frames;                  // still to come
    float power[car_aec::kBins];
    float minimum[car_aec::kBins];
    float presence[car_aec::kBins];  // of speech, 0 .. 1
    float estimate[car_aec::kBins];
};

namespace car_aec {

struct NonlinearSettings {
    float far_active_db;   // below it the far end is taken for silent
    float far_present_db;  // below it there is no echo to learn from
    float strong_echo_db;
    uint8_t over_noise_margin_db;
    float overestimate_low;   // factors on the residual: up to 1.75 kHz,
    float overestimate_high;  // above,
    float overestimate_held;  // and while the output is coherent with the echo
    int16_t noise_first_bin;  // the band in which output and noise are compared
    int16_t noise_last_bin;
    int16_t min_decay_frames;   // of a reverberant tail
    uint8_t decision_directed;  // 1: the post filter begins with a decision-directed gain
};

// Averages over 10 frames.
struct NonlinearSpectra {
    float mic[kBins];
    float reference[kBins];
    float second[kBins];
    float out[kBins];
    float echo[kBins];
    float mic_by_reference[2 * kBins];
    float out_by_echo[2 * kBins];
    float mic_by_second[2 * kBins];
    float out_echo_coherence[kBins];  // 0 .. 1
    float residual_weight[kBins];     // the share of the echo estimate still in the output
};

// How far the output lies below the far end, and below what the filters took out.
// Both are large while the echo is alone and fall when somebody talks.
struct Margins {
    float far_db;
    float removed_db;
};

// Of the microphone with the reference: the best and the worst stretch of 1.2 kHz.
struct CoherenceRange {
    float max;
    float min;
};

// This frame's measurements, 500 Hz to 7.2 kHz unless they say otherwise.
struct FrameMeasures {
    float mic_db;
    float far_db;
    float smoothed_far_db;
    float out_low_db;  // 200 Hz to 2.4 kHz
    float erle_db;
    float limited_out_db;  // these two in the settings' band
    float noise_db;
    Margins margins;
    CoherenceRange coherence;
    float low_coherence;       // 600 to 1200 Hz
    float out_echo_coherence;  // the best stretch of 1.6 kHz
    int16_t pitch_lag;         // samples + 1; 0 without a pitch
};

struct LastFrame {
    float mic_db;
    float out_low_db;
    Margins margins;
    CoherenceRange coherence;
    int16_t pitch_lag;
};

struct LevelTracks {
    float far_db;  // while it is active
    float far_floor_db;
    float mic_floor_db;
    float second_low_floor_db;
    float second_low_average_db;
    float near_speech_db;
    int32_t near_speech_frames;
};

struct Activity {
    CarAecVadState far_detector;
    CarAecVadState mic_detector;
    bool far_detected;
    bool mic_detected;
    bool far_active;           // detected for 11 frames
    bool out_far_above_noise;  // by 24 dB: a strong near end
    bool out_above_noise;      // by 5 dB, until it is below
    bool out_audible;          // by the settings' margin
    int16_t far_quiet_frames;
    int16_t onset_hold_frames;     // after the far end has begun
    int16_t coherent_hold_frames;  // after the output was coherent with the echo estimate
};

// What a frame held.
enum Verdict : int16_t { kUndecided = 0, kEchoAlone = 1, kNearEnd = 2 };
enum NearEndState : int16_t { kNoNearEnd = 0, kNearEndLingers = 1, kNearEndTalks = 2 };

// The margins that are usual in frames of one kind.
struct MarginEvent {
    bool now;
    int32_t frames;
    Margins average;
};

// Three judges of whether the echo is alone or both ends talk.
struct DoubleTalk {
    float coherence_envelope;
    int32_t coherence_envelope_frames;
    int32_t coherent_frames;  // in a row
    float coherence_gap;      // the last change that such a frame showed

    bool short_term;      // echo alone, by the coherence
    Verdict level_case;   // by the post filter's last frame and the margins' course
    bool long_term;       // echo alone, by the usual margins
    bool any;             // one of the three says echo alone
    bool combined;        // the same, held while nothing speaks against it
    bool learn_path;      // sure enough to learn the echo path
    bool learn_low_path;  // and below 800 Hz too

    MarginEvent echo_event;
    MarginEvent near_event;
    Margins margin_envelope;
    int32_t margin_envelope_frames;
    float out_low_envelope_db;  // what the echo alone leaves
    int32_t out_low_envelope_frames;
    NearEndState near_end;

    Verdict suppression;  // what the post filter's last output looked like
    int32_t suppressed_frames;
    float out_power_average;
};

enum DecayPhase : int16_t { kDecayIdle = 0, kEchoSounds = 1, kEchoDecays = -1, kDecayOver = -2 };

// The microphone's fall after the far end has stopped.
struct Decay {
    int16_t steady_frames;
    int16_t run_frames;
    int16_t flat_frames;
    int16_t pitch_frames;
    int16_t longest_run_frames;
    float first_smoothed_db;
    float first_mic_db;
    float last_smoothed_db;
    float last_mic_db;
};

struct Reverberation {
    DecayPhase phase;
    float smoothed_mic_db;
    Decay decay;
    int16_t long_runs;
    int16_t short_runs;
    int16_t degree;  // 0 dry, 1 reverberant, 2 strongly so
};

enum SceneKind : int16_t { kSceneUnknown = 0, kSceneRestless = 1, kSceneSteady = 2 };
constexpr int kSceneRingFrames = 100;

// How evenly the echo's coherence runs: a steady path allows a short residual hold.
struct Scene {
    bool tracing;  // the coherence is near its envelope
    int16_t jump_frames;
    float ring[kSceneRingFrames];  // from `newest` upwards, older and older
    int16_t newest;
    int32_t frames;  // in this stretch
    int32_t last_frames;
    float running_max;
    float running_min;
    float largest_range;
    float last_largest_range;
    int16_t restless_stretches;
    bool doubted;  // one stretch since was neither restless nor steady
    SceneKind kind;
};

struct Holds {
    int32_t strong_echo_frames;
    bool strong_echo;
    int16_t dry_frames;          // of a short residual hold
    int16_t reverberant_frames;  // of a long one
    float residual_keep;         // of the residual's peak hold, 0.6 .. 0.9
};

constexpr int kUpperBands = 4;

struct EchoPath {
    float gain[kBins];            // power, from the reference to the microphone
    float residual_ratio[kBins];  // what is left over what was estimated to be left
    int32_t updates;
    float band_factor[kUpperBands];
    float band_level_db[kUpperBands];
    int16_t excess_frames;  // in which the residual exceeded the path's mismatch
    float smoothed_residual[kBins];
    float held_residual[kBins];
};

struct PostFilter {
    float last_speech_power[kBins];
    float low_cepstrum[kBins / 2];
    float full_cepstrum[kBins];
    float mean_gain;
};

}  // namespace car_aec

struct CarAecNonlinearState {
    car_aec::NonlinearSettings settings;
    bool joining;  // this is the stage's first frame
    car_aec::NonlinearSpectra spectra;
    car_aec::FrameMeasures now;
    car_aec::LastFrame last;
    car_aec::LevelTracks tracks;
    car_aec::Activity activity;
    CarAecNoiseEstimator noise;
    car_aec::DoubleTalk talk;
    car_aec::Reverberation reverberation;
    car_aec::Scene scene;
    car_aec::Holds holds;
    car_aec::EchoPath path;
    car_aec::PostFilter post;
    float gain_limit[car_aec::kBins];  // from the linear stage: 1 with its Kalman filters, else 0
};

// What the hands-free noise reducer remembers. The stages talk to each other only through
// this record, in which each has its own group; what a later stage writes, an earlier one
// reads a frame late.
//
// Spectra have the exponent 7. A power is 2 (re^2 + im^2) of such a bin: the true power in Q15.
#pragma once

#include <cstdint>

#include "algo/common/mmhf/mmhf.h"
#include "algo/common/mmhf/mmhf_tables.h"
#include "algo/fixed_frame/levels.h"
#include "algo/multimic_fixed/handsfree/mmhf.h"
#include "algo/nr_fixed/shared/high_band.h"

namespace mmhf_fixed {

constexpr int kExponent = 7;
constexpr int kPowerBits = 15;
constexpr int kMagnitudeBits = 6;  // of the magnitudes in the shared record

constexpr int kLowBins = 128;  // below 4 kHz, where harmonics are looked for
constexpr int kWideBins = 256;
constexpr int kBinRoom = 260;  // of every array of bins: the vector kernels work on pairs
constexpr int kBinAt500Hz = 16;
constexpr int kBinAt1kHz = 32;
constexpr int kBinAt2kHz = 64;

constexpr int kVoicingFrames = 16;
constexpr int kReverbTaps = 5;
constexpr int kReverbBins = 192;  // up to 6 kHz
constexpr int16_t kNoPitch = -1;
using mmhf_tables::kPitchStates;

// Read as bytes: "ICEA", "PCEA".
enum Tag : uint32_t { kInitialised = 0x41454349, kReady = 0x41454350 };

enum Scene : int16_t { kNormal = 0, kQuiet = 1, kLoud = 2 };

// The parameters that the stages want in another form.
struct Tuning {
    int32_t presence_cap_q31;
    int32_t snr_keep_q31;
    int32_t snr_floor_q15;
    int32_t first_pass_floor_q31;
    int32_t least_diffuse_weight_q31;
    int32_t pitch_emphasis_q15;
    int32_t low_cut_gain_q14;
    int16_t gain_floor_q15;
    int16_t map_depth_q15;
    int16_t level_ref_db_q8;
    int16_t allowed_noise_db_q8[kBinRoom];  // with the talker at level_ref_db_q8
};

struct Levels {
    int32_t echo_free_q31;  // 0.005 while the far end talks ... 0.25 while it is silent
    int32_t previous_echo_free_q31;
    int16_t frame_dbfs_q8;  // of the main microphone
    int16_t previous_frame_dbfs_q8;
    int16_t mic_difference_db_q8;  // smoothed, without sign
    int16_t snr_votes;             // -2 ... 2: the latest frames stood out from the noise, or didn't
    int16_t above_noise;           // what they have decided
    int16_t active;                // 1: the frame stands out, or has a pitch
    int16_t replaced_frames;       // left in which a replaced microphone is not trusted
};

struct NoiseTracker {
    int64_t power[kBinRoom];
    int32_t local_snr_q15[kBinRoom];        // smoothed over time and 3 bins
    int32_t global_snr_q15[kBinRoom];       // over time and 17 bins
    int32_t presence_q31[kBinRoom];         // of speech, smoothed
    int32_t voiced[5];                      // newest first: 1 for a frame with a pitch
    int16_t suppressed_frames[kBinAt2kHz];  // -2 ... 12: voiced frames in which the bin's diffuse power had no weight
    int16_t onset_frames[kBinAt2kHz];       // 0 ... 30: for how long that count has been at 1 ... 9
};

// What the decision-directed SNR keeps of the frame before.
struct WienerMemory {
    int32_t snr_q15[kBinRoom];  // the power behind the gain over the noise
};

struct HarmonicTracker {
    int32_t switch_weight_q31;        // of a step between voiced and unvoiced
    int32_t score_q31[kPitchStates];  // of the best path into each state; the best of all has 1.0
    int32_t unvoiced_score_q31;
    int32_t flagged_frames;        // in a row
    int64_t background[kLowBins];  // re^2 + im^2 between the harmonics
};

struct Speech {
    int16_t harmonics_below_2khz;  // flagged bins
    int32_t harmonics;             // below 4 kHz
    int32_t frames_since;          // the last frame with any
    int16_t frame_db_q8;           // mean power of the harmonics, when last measured
    int16_t level_db_q8;           // that, smoothed
    int16_t frames;                // that went into it, up to 400
};

struct Coherence {
    int64_t main_power[kBinRoom];  // these three are undoubled products, smoothed over a few frames
    int64_t second_power[kBinRoom];
    int64_t cross_power[2 * kBinRoom];
    int16_t of_speech_q15[kBinRoom];  // squared coherence, as it usually is on harmonics
    int16_t of_noise_q15[kBinRoom];   // and between them
    int16_t mid_maximum_q15;          // of this frame, 0.5 to 3.6 kHz
    int16_t mid_mean_q15;
    int32_t speech_frames;

    int32_t half_diffuse_share_q31[kBinRoom];
    int32_t low_diffuse_share_q31;  // mean of 60 to 470 Hz

    int32_t window_start;      // the bins in which speech is most coherent
    int16_t window_mean_q15;   // of `of_speech_q15` there
    int16_t pause_track_q15;   // the window's coherence between the words
    int16_t fast_track_q15;    // and at all times
    int16_t talker;            // 1: a coherent talker is heard
    int32_t talker_share_q31;  // that, smoothed
};

struct GainLimits {
    int16_t noise_db_q8[kBinRoom];  // smoothed
    int16_t floor_q15[kBinRoom];    // of the final gain
    int16_t active_dbfs_q8;         // level of the active frames
    int16_t active_frames;
    int16_t jump_frames;     // in a row, far above that level and not voiced
    int16_t after_drop;      // 1 ... 100: frames since the level fell to the noise; -1: it is falling
    int32_t diffuse_frames;  // with far more diffuse power than steady noise
    int32_t hold_frames;     // left after either, 0 ... 50
    int16_t smoothing_allowed;
    int16_t incoherent_frames;
    int16_t coherent_frames;   // in a row
    int64_t incoherent_noise;  // mean bin power
    int64_t noise_cap;
};

struct BlockingFilter {
    int32_t weights_q28[2 * kBinRoom];  // complex: the talker's way from the second to the main microphone
    int32_t variance_q31[kBinRoom];
    int32_t process_noise_q31[kBinRoom];
    int64_t residual_power[kBinRoom];  // re^2 + im^2
};

// How well the filter blocks the talker, and what is left then.
struct Blocking {
    int16_t last_db_q8;        // attenuation of the harmonics, when last measured
    int16_t peak_db_q8;        // follows the better frames
    int16_t mean_db_q8;        // follows all in which it blocks
    int16_t talker_db_q8;      // level of the harmonics while the talker is heard
    int16_t active_q15;        // 0 or 1.0
    int16_t babble_score;      // above 0: the noise is other people's voices
    int32_t harmonic_pauses;   // frames without the talker that had harmonics all the same
    int32_t pauses;            // of so many
    int32_t babble_countdown;  // frames for which the residual stands for that noise

    AudioCommonNoiseTypeState classifier;
    uint8_t classifier_threshold;  // the shared record's, a frame late
    int16_t classifier_rest;       // frames for which it is left alone
    int16_t noise_type;            // an AudioCommonNoiseType: its verdict, but slow to become undecided
    int16_t undecided_frames;
};

// Spectra lie one behind the other, each as long as the band that is filtered.
struct ReverbFilter {
    int32_t weights_q28[kReverbTaps][2 * kReverbBins];
    int32_t variance_q31[kReverbBins];
    int32_t history[kReverbTaps * 2 * kReverbBins];     // 5 to 9 frames ago, newest first
    int32_t delay_line[kReverbTaps * 2 * kReverbBins];  // the last 5 frames, oldest first
};

struct CepstralSmoother {
    uint16_t frames;             // in which it ran; it starts anew when this wraps
    int16_t wide_band;           // 1: there are bins above 4 kHz
    int16_t split_bin;           // below it the pitch is emphasised
    int32_t keep_q31[kLowBins];  // for each quefrency
    int32_t low_q24[kLowBins];   // smoothed cepstrum of 0 to 4 kHz
    int32_t low_peak_q24[kLowBins];
    int32_t wide_q24[kWideBins];  // smoothed cepstrum of 0 to 8 kHz
};

struct SceneTracker {
    int16_t noise_dbfs_q8;
    int16_t speech_dbfs_q8;
    int16_t voicing[kVoicingFrames];  // ring: 1 for a frame with a pitch
    int16_t oldest;                   // its place
    int16_t voiced_count;             // among the newest eight
    int16_t silent_frames;            // in a row
    int16_t speech_frames;            // that went into speech_dbfs_q8
    int16_t quiet_frames;
    int16_t normal_frames;
    int16_t loud_frames;
    Scene scene;
    int16_t low_noise;  // 1: little noise, and the reducer is careful with the low bins
};

struct UpperBand {
    AnrHighBandState bands;
    AnrSplitterState splitter;
    int32_t allowed_magnitude;  // of a kHz: that of the quieter of the low band's last two
};

}  // namespace mmhf_fixed

struct AudioMmhfState {
    uint32_t guard1;
    mmhf_fixed::Tag tag;
    int16_t frame_length;
    int16_t last_bin;  // 128 or 256: half the transform's length
    int16_t frame;     // 1 in the first frame; stops counting at 32760
    mmhf_fixed::Levels levels;
    uint32_t guard2;
    mmhf_fixed::Coherence coherence;
    uint32_t guard3;
    mmhf_fixed::WienerMemory final_pass;
    uint32_t guard4;
    mmhf_fixed::WienerMemory first_pass;
    uint32_t guard5;
    mmhf_fixed::HarmonicTracker harmonics;
    uint32_t guard6;
    mmhf_fixed::Speech speech;
    uint32_t guard7;
    mmhf_fixed::GainLimits limits;
    uint32_t guard8;
    mmhf_fixed::Tuning tuning;
    uint32_t guard9;
    int32_t diffuse_weight_q31[mmhf_fixed::kBinRoom];  // of the diffuse power in the final noise
    uint32_t guard10;
    mmhf_fixed::SceneTracker scene;
    uint32_t guard11;
    mmhf_fixed::NoiseTracker noise;
    uint32_t guard12;
    mmhf_fixed::CepstralSmoother smoother;
    uint32_t guard13;
    AudioMmhfParams params;
    uint8_t reverb_level;
    uint32_t guard14;
    MmhfLevels floors;  // of the noise
    uint32_t guard15;
    int64_t power[mmhf_fixed::kBinRoom];  // of the main microphone, in this frame
    uint32_t guard16;
    int16_t gain_q15[mmhf_fixed::kBinRoom];
    mmhf_fixed::UpperBand upper_band;
    uint32_t guard17;
    mmhf_fixed::BlockingFilter blocking_filter;
    mmhf_fixed::Blocking blocking;
    mmhf_fixed::ReverbFilter reverb;
    uint32_t guard18;

    int bins() const { return last_bin + 1; }
    int paired_bins() const { return last_bin + 2; }  // for the vector kernels; the last means nothing
};
static_assert(sizeof(AudioMmhfState) <= kAudioMmhfStateBytes);

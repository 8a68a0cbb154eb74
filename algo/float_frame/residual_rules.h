// What the post filters of both echo cancellers have in common behind the question of who
// talks (talk_rules.h): how long the residual echo lasts, how much of it is expected, and
// how the gains are shaped.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace float_frame {

// ---- How long it lasts ----

enum Reverberation : int16_t { kDry = 0, kReverberant = 1, kVeryReverberant = 2 };

// What the residual's tail keeps of itself in a frame. The value is also a state.
constexpr float kDryRoomMemory = 0.6f;
constexpr float kLeavingDryRoomMemory = 0.7f;
constexpr float kUsualRoomMemory = 0.8f;
constexpr float kLiveRoomMemory = 0.9f;

constexpr int16_t kRoomHoldFrames = 18000;  // a finding about the room stands for minutes

// By the finding whose hold still runs; with none or both, the way leads back to the usual.
// Counts both holds down.
float next_room_memory(float memory, int16_t& dry_frames, int16_t& live_frames);

// ---- How much is expected ----

constexpr float kResemblingBin = 0.4f;  // coherence of output and echo estimate

// The more the output resembles the echo estimate, the longer that is remembered.
//   best_window   mean coherence of the window of bins in which it is highest
//   bins          how many are above kResemblingBin
int resemblance_hold_frames(float best_window, int bins);

// Levels of the two ratios that make up the echo return loss: the microphone's echo over the
// far end, and the echo that the filters leave over its estimate. As learnt, and in this frame.
struct RatioLevels {
    float learntMicDb, micDb;
    float learntOutDb, outDb;
};

// Memories with which the ratios are learnt.
constexpr float kFrozenRatioMemory = 1.0f;
constexpr float kQuickRatioMemory = 0.6f;

constexpr float kLeastRatio = 1e-5f;    // of powers
constexpr int kRatiosKnownFrames = 21;  // from here on they are used

// A near talker could only add to the microphone.
bool too_quiet_for_near_talk(const RatioLevels& levels, int32_t learnt_frames);

// For a frame that is taken for echo alone, but may hide a near talker.
float wary_ratio_memory(const RatioLevels& levels, int32_t learnt_frames);

// From 1 up: the louder the echo that a band is used to leave, the more its estimate is raised.
float band_factor(float usual_echo_db);

// From 1 up: more while the filters do badly, or have yet to meet the far end's new word.
float factor_for_echo_alone(float erle_db, int onset_hold_frames);

// ---- The gains ----

// Of the decision-directed ratio of near talker to echo.
constexpr float kDecisionMemory = 0.995f;
constexpr float kLeastDecidedSnr = 0.001f;  // -30 dB

constexpr float kLeastWienerGain = 0.031622775f;  // -30 dB, before the gain is squared
constexpr float kPitchPeak = 0.36f;               // a cepstral value above it

// The memory of each quefrency of a cepstrum of 0 to 4 kHz: the envelope follows at once, the
// fine structure slowly. The last value holds from there on, where the pitch lies.
constexpr std::array<float, 16> kCepstrumMemories = {0.0f, 0.0f, 0.0f, 0.0f,  0.0f, 0.0f,  0.1f,  0.4f,
                                                     0.6f, 0.8f, 0.8f, 0.85f, 0.9f, 0.95f, 0.95f, 0.997f};
constexpr int kFirstPitchQuefrency = kCepstrumMemories.size() - 1;

inline float cepstrum_memory(int quefrency)
{
    return kCepstrumMemories[std::min(quefrency, kFirstPitchQuefrency)];
}

// Where most of the voice band (bins first to last) is shut, and a quarter of it in one piece,
// nobody talks: what the gains let pass above it is echo too, and they become 0.
void cut_above_shut_voice(float* gains, int first, int last, int bins);

}  // namespace float_frame

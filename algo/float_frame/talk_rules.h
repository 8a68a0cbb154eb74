// Is the microphone all echo, or does the near end talk too? The rules by which the post
// filters of both echo cancellers judge that, frame by frame. They hear three opinions:
//
//   coherence   the microphone follows the far end closely
//   trend       the output keeps its distance from the far end and from the removed echo;
//               both margins shrink as soon as the near talker enters it
//   margins     they are where they have usually been with echo alone
//
// Each canceller measures for itself, in bands of its own, and keeps the results.
#pragma once

#include <cstdint>

namespace float_frame {

// Of far end and microphone, 0 .. 1: in the best and in the worst window of bins.
struct CoherenceRange {
    float max;
    float min;
};

// How far the output lies below the far end, and below what the filters took out.
struct Margins {
    float farDb;
    float removedDb;
};

// All four are large while the echo is alone.
struct EchoSigns {
    CoherenceRange coherence;
    Margins margins;
};

// ---- Coherence ----

// A slow upper envelope of the best window's coherence, for frames with a far end.
float next_coherence_envelope(float envelope, float coherence);

//   sure   so high that nothing else is asked; below it the filters must cancel well
bool coherence_is_high(CoherenceRange now, CoherenceRange sure, float envelope, int32_t envelope_frames, float erle_db);

// Counts coherent frames in a row; true once they are enough to say echo alone. Such a run
// survives a coherence that drops no faster than it last moved.
//   step   that last move
//   drop   of the best window's coherence since the previous frame
bool count_coherent_frames(int32_t& run_frames, float& step, bool high, float drop);

// ---- Trend ----

// Which way the echo's share of the microphone is moving.
enum Trend : int16_t { kNoTrend = 0, kTowardsEcho = 1, kTowardsNearTalk = 2 };

// What the post filter's own output looked like.
enum OutputVerdict : int16_t { kOutputUnclear = 0, kOutputSuppressed = 1, kOutputIsNearTalk = 2 };

bool echo_holds_or_grows(const EchoSigns& now, const EchoSigns& before);

// The previous frame's output starts a trend, or ends one that runs against it.
Trend next_trend(Trend trend, OutputVerdict output, const EchoSigns& now, const EchoSigns& before);

// Too little to suppress on, but enough to learn from.
inline bool hints_at_echo(int32_t coherent_frames, Trend trend)
{
    return coherent_frames >= 1 || trend == kTowardsEcho;
}

// ---- Margins ----

// Over the frames of one kind.
struct UsualMargins {
    int32_t frames;
    Margins average;
};

// An average that is still 0 begins at its first value.
float next_usual_margin(float average_db, float margin_db);

// A slow upper envelope of one margin.
float next_margin_envelope(float envelope_db, float margin_db, int32_t coherent_frames, Trend trend);

//   telling_gap   the two averages must lie so far apart to tell anything
bool margins_are_those_of_echo(Margins now, Margins envelope, const UsualMargins& with_echo,
                               const UsualMargins& with_near_talk, Margins telling_gap);

// ---- How long the near talker stays ----

enum OutputDuration : int16_t { kOutputIsEcho = 0, kNearTalkLasts = 1, kNearTalkBegins = 2 };

// Levels of the linear output in the band of a voice's lowest harmonics.
struct LowBand {
    float nowDb;
    float beforeDb;      // in the previous frame
    float floorDb;       // while nobody talks
    float echoDb;        // while the echo is alone
    int32_t echoFrames;  // that went into echoDb
};

// For a frame with echo alone: the next echoDb.
float next_echo_level_db(float echo_db, float now_db);

// Lags are in samples; 0: no pitch.
bool pitch_is_steady(int lag, int lag_before);

//   recent_echo   an opinion says echo alone, or did and nothing has dropped since
//   voice_heard   by its steady pitch, or by its level above the noise
OutputDuration next_output_duration(OutputDuration duration, Trend trend, bool recent_echo, const LowBand& levels,
                                    bool voice_heard);

}  // namespace float_frame

// Whether a direction hears music. The detector's probability changes quickly;
// every 31st frame it becomes one vote, and the last votes decide.
#pragma once

#include <cstdint>

constexpr uint32_t kMusicVotePeriod = 31;  // frames

// The last votes, oldest first, and what became of them.
struct MusicVotes {
    int8_t flags[9];
    int8_t high[5];
    int8_t low[5];
    float probabilities[11];
    uint8_t last;
    uint32_t frames;  // on which the detector ran
    uint32_t held;    // decisions held at music
    uint32_t music;   // decisions for music
    float probability;
};

// Takes the newest probability into the history and returns the decision, 1 for
// music. mode: a MusicDetectionMode.
uint8_t vote_for_music(MusicVotes& votes, float probability, int32_t mode);

// What nine votes say without any history: most of them, or the last three.
bool mostly_music(const int8_t* flags);

extern "C" int32_t AudioVqeVoiceMusicDecision(const int8_t* flags, const int8_t* high, const int8_t* low,
                                              const float* probabilities, int32_t mode);

// Whether the microphones hear music, decided every 31st frame.
#pragma once

#include "algo/vqe/uplink.h"

// Takes the newest probability into the history and returns the decision, 1 for
// music. mode: which spectrum the detector heard.
uint8_t vote_for_music(MusicVotes& votes, float probability, int32_t mode);

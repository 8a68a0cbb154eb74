// How loud a call's first channel is while only one side talks, or nobody.
#pragma once

#include <optional>
#include <vector>

#include "host/audio_file.h"

// For each buffer of a call, whether it counts.
using Moments = std::vector<bool>;

// Where a clean voice is heard, with the short pauses between its words.
Moments talking(const Sound& voice);
// Where it has been silent for long enough that room and library are done with it.
Moments silent(const Sound& voice);
Moments both(Moments a, const Moments& b);
Moments after(double seconds, Moments moments);
// Of the half seconds that these moments add up to, the one whose change of level is the median. A mean
// would tell only of the loudest: of those in which the other side talks, too.
Moments median_half_second(const Sound& before, const Sound& after, const Moments& moments);

// dB re full scale; none without such moments.
std::optional<double> level_db(const Sound& sound, const Moments& moments);

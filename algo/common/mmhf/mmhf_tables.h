// How the tables of the hands-free noise reducers are made. The float reducer and
// its fixed-point twin each round these values to their own number format.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "algo/common/harmonic_tables.h"

namespace mmhf_tables {

// A table whose entry i is rule(i).
template <typename T, size_t kCount, typename Rule>
constexpr std::array<T, kCount> tabulate(Rule rule)
{
    std::array<T, kCount> table{};
    for (size_t i = 0; i < kCount; ++i) {
        table[i] = static_cast<T>(rule(static_cast<int>(i)));
    }
    return table;
}

// ---- Speech presence: the log-likelihood ratio of a bin is slope * SNR + offset ----
//
// Entry 0 belongs to bin 14 and the last one to the highest bin: 243 entries at
// 16 kHz, 115 at 8 kHz. Speech is expected to stand out less towards the top, so from
// entry 2 on both terms shrink along a line, to the same share of their first value.

constexpr double likelihood_line(double first_q28, int entry, int entries)
{
    constexpr double kLastShare = 0.1375969;
    return first_q28 * (1 - (1 - kLastShare) * std::max(entry - 2, 0) / (entries - 3)) / (1 << 28);
}

constexpr double likelihood_slope(int entry, int entries)
{
    return likelihood_line(1052345945, entry, entries);  // 3.9203 to 0.5394
}

constexpr double likelihood_offset(int entry, int entries)
{
    return likelihood_line(-1975277520, entry, entries);  // -7.3585 to -1.0125
}

// ---- The harmonic tracker: state i is a pitch period of 19 + i samples at 8 kHz ----

constexpr int kPitchStates = 101;
constexpr int kShortestPeriod = 19;
constexpr int kPitchTableEntries = 104;  // the states, filled up to whole vectors

// The cepstral value at which a state is as likely as not.
constexpr double pitch_peak_centre(int state)
{
    constexpr double kFirst[] = {0.33786, 0.29712, 0.31137};
    return state < 3 ? kFirst[state] : 0.32;
}

// How steeply its likelihood rises there.
constexpr double pitch_peak_steepness(int state)
{
    const double spread =
        state == 0 ? harmonic_tables::kFirstCepstrumSpread
                   : harmonic_tables::kCepstrumSpread[static_cast<size_t>(std::min(state, kPitchStates - 1))];
    return 3.3 / spread;
}

// The states from which `state` can be reached within a frame: a period changes by
// about 4 %.
constexpr int first_predecessor(int state)
{
    return state - (state >= 1) - (state >= 22) - (state >= 42) - (state >= 63) - (state >= 83);
}

constexpr int last_predecessor(int state)
{
    return std::min(state + 1 + (state >= 20) + (state >= 39) + (state >= 59) + (state >= 78), kPitchStates - 1);
}

// Whether a bin of 31.25 Hz lies within a quarter of the pitch from a multiple of it.
constexpr bool near_multiple_of_pitch(int bin, int period)
{
    const int phase = bin * period % 256;
    return phase < 64 || phase > 192;
}

// One bit for each of the bins 0 to 127, the highest bit of a word first: 1 on the
// harmonics of the state's pitch.
using HarmonicRow = std::array<uint64_t, 2>;

constexpr HarmonicRow harmonic_row(int state)
{
    const int period = kShortestPeriod + state;
    HarmonicRow row{};
    for (int bin = 0; bin < 128; ++bin) {
        if (near_multiple_of_pitch(bin, period) && bin * period >= 128) {
            row[static_cast<size_t>(bin / 64)] |= uint64_t{1} << (63 - bin % 64);
        }
    }
    return row;
}

constexpr bool on_harmonic(const HarmonicRow& row, int bin)
{
    return (row[static_cast<size_t>(bin / 64)] >> (63 - bin % 64) & 1) != 0;
}

}  // namespace mmhf_tables

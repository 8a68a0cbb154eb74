// The comb that the hands-free noise reducers lay over a voiced spectrum: a tooth is a
// run of bins around one multiple of the pitch. Both reducers flag the bins of a tooth
// that stand out of the noise.
#pragma once

#include <algorithm>
#include <cstdint>

// One harmonic alone is no voice: a flagged tooth between two unflagged ones loses its flags.
// That it stands alone shows at the tooth after it.
inline void clear_lone_teeth(uint8_t* flags, const uint8_t* teeth, int bins)
{
    int flagged_in_a_row = 0;
    int last_first = 0;
    int last_end = 0;
    for (int k = 0; k < bins; ++k) {
        if (teeth[k] == 0) {
            continue;
        }
        const int first = k;
        uint8_t flagged = 0;
        for (; k < bins && teeth[k] != 0; ++k) {
            flagged |= flags[k];
        }
        if (flagged == 0 && flagged_in_a_row == 1) {
            std::fill(flags + last_first, flags + last_end, uint8_t{0});
        }
        flagged_in_a_row = flagged != 0 ? flagged_in_a_row + 1 : 0;
        last_first = first;
        last_end = k;
    }
    if (flagged_in_a_row == 1) {
        std::fill(flags + last_first, flags + last_end, uint8_t{0});
    }
}

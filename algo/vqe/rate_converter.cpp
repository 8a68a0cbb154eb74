// Drops and repeats samples until the converter stands.
#include "algo/vqe/rate_converter.h"

extern "C" {

int32_t Zelvo_ISRC_Apply(void* state, const int16_t* in, int16_t* out, int32_t mode)
{
    if (state == nullptr) {
        return -1;
    }
    if (in == nullptr) {
        return -16;
    }
    if (out == nullptr) {
        return -17;
    }
    if (mode == kIsrc48To16) {
        for (int i = 0; i < 160; ++i) {
            out[i] = in[3 * i];
        }
    } else if (mode == kIsrc16To48) {
        // Runs backwards so that in and out may be one buffer: out[479] takes in[159], and later
        // steps read only samples not yet overwritten.
        for (int i = 479; i >= 0; --i) {
            out[i] = in[i / 3];
        }
    }
    return 0;
}

}  // extern "C"

// Copies the spectrum until the dereverberation stands.
#include "algo/nr_float/dereverb.h"

#include <algorithm>

namespace {

// GetSize answers this one figure for one microphone and for two alike.
constexpr uint32_t kStateBytes = 555080;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

int32_t AudioVqeWpeDrbGetSize(uint32_t* size, int32_t mic_count)
{
    if (size == nullptr) {
        return -4;
    }
    if (mic_count < 1 || mic_count > 2) {
        return -6;
    }
    *size = kStateBytes;
    return 0;
}

int32_t AudioVqeWpeDrbInit(WpeDrbState* state, int32_t mic_count, int32_t, int32_t)
{
    if (state == nullptr) {
        return -7;
    }
    // The other two arguments are not looked at, and nothing is written into the state.
    return mic_count < 1 || mic_count > 2 ? -9 : 0;
}

int32_t AudioVqeWpeDrbSetParams(WpeDrbState* state, const WpeDrbParams* params, int32_t mic_count)
{
    if (state == nullptr) {
        return -40;
    }
    if (params == nullptr) {
        return -42;
    }
    // Both fields are unsigned, so only the upper bounds need a check; 0 passes for either.
    if (params->predictionDelay > 6) {
        return -47;
    }
    if (params->predictionOrder > 20) {
        return -48;
    }
    return mic_count < 1 || mic_count > 2 ? -67 : 0;
}

int32_t AudioVqeVoiceWpeDrbApply(WpeDrbState*, const VqeFreqData* data, int32_t, uint32_t spectrum_set, float* out,
                                 int32_t bins, float*)
{
    // A bin is a real and an imaginary float, so 257 bins copy 514 floats. The caller's count is
    // taken as it comes: source and `out` must both hold that many. Any set but 0 reads B.
    std::copy_n(data->entries[spectrum_set == 0 ? kSetA : kSetB][0], 2 * bins, out);
    return 0;
}

}  // extern "C"

/*
 * Computes the window tables at compile time, in analysis and synthesis pairs whose overlapping
 * products add up to 1. The short pair is a half sine and its scaled copy; the long synthesis
 * window is derived from its analysis window.
 */
#include "algo/float_frame/windows.h"

#include "algo/common/alias.h"
#include "algo/common/constmath.h"

namespace {

constexpr std::array<float, 480> half_sine(double scale)
{
    std::array<float, 480> window{};
    for (int n = 1; n < 480; ++n) {
        window[n] = static_cast<float>(scale * constmath::sin_turn(n, 960));
    }
    return window;
}

constexpr std::array<float, 1024> analysis_window()
{
    std::array<float, 1024> window{};
    for (int n = 1; n < 512; ++n) {
        // Index 0 stays zero, as the formula gives 0.62 - 0.24 - 0.38 there. Copying to 1023 - n
        // makes both halves equal to the last bit.
        window[n] = static_cast<float>(0.62 - 0.48 * (0.5 - n / 1023.0) - 0.38 * constmath::cos_turn(n, 1023));
        window[1023 - n] = window[n];
    }
    return window;
}

constexpr std::array<float, 1024> synthesis_window(const std::array<float, 1024>& analysis)
{
    std::array<float, 1024> window{};
    for (int n = 0; n < 1024; ++n) {
        double squares = 0.0;
        // Visits the four places that overlap at n, a hop of 256 apart. Their sum can't be zero:
        // where n % 256 is 0, only the first of the four is.
        for (int m = n % 256; m < 1024; m += 256) {
            squares += static_cast<double>(analysis[m]) * analysis[m];
        }
        window[n] = static_cast<float>(analysis[n] / squares);
    }
    return window;
}

constexpr std::array<float, 1024> kAnalysis = analysis_window();
constexpr std::array<float, 1024> kSynthesis = synthesis_window(kAnalysis);

}  // namespace

extern "C" {

constinit const std::array<float, 480> AUDIO_VQE_VOICE_WA_512 = half_sine(1.0);
constinit const std::array<float, 480> AUDIO_VQE_VOICE_WS_512 = half_sine(2.0 / 3.0);
constinit const std::array<float, 1024> AUDIO_VQE_VOICE_WA_1024 = kAnalysis;
constinit const std::array<float, 1024> AUDIO_VQE_VOICE_WS_1024 = kSynthesis;
constinit const std::array<float, 1024> AUDIO_VQE_VOICE_Wa16K = kAnalysis;
constinit const std::array<float, 1024> AUDIO_VQE_VOICE_Ws16K = kSynthesis;

}  // extern "C"

TALKWELL_ALIAS(AUDIO_VQE_AEC_AF_WA16K_480, AUDIO_VQE_VOICE_WA_512);
TALKWELL_ALIAS(AUDIO_VQE_AEC_AF_WA16K_1024, AUDIO_VQE_VOICE_WA_1024);

// The reducer's tables, built by the compiler.
#include "algo/common/constmath.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_tables;

namespace {

constexpr int kLikelihoodEntries = 243;

// Of a diffuse field at two microphones 16 cm apart: sin x / x.
constexpr double diffuse_coherence(int entry)
{
    constexpr double kRadiansPerBin = 0.09222;
    constexpr int64_t kTurn = int64_t{1} << 40;
    const double x = kRadiansPerBin * entry;
    return entry == 0 ? 1 : constmath::sin_turn(constmath::round(x / (2 * constmath::kPi) * kTurn), kTurn) / x;
}

}  // namespace

extern "C" {

constexpr std::array<float, 104> g_MMHF_HARM_CENTER_FLOAT = tabulate<float, kPitchTableEntries>(pitch_peak_centre);
constexpr std::array<float, 104> g_MMHF_HARM_CEP_VAR_SQRT_DIS_FLOAT =
    tabulate<float, kPitchTableEntries>(pitch_peak_steepness);
constexpr std::array<uint8_t, 101> g_MMHF_PITCH_INDEX_START = tabulate<uint8_t, kPitchStates>(first_predecessor);
constexpr std::array<uint8_t, 101> g_MMHF_PITCH_INDEX_END = tabulate<uint8_t, kPitchStates>(last_predecessor);
constexpr std::array<HarmonicRow, 101> g_MMHF_HARM_HARMONICS_TRACKING_MASK_K128 =
    tabulate<HarmonicRow, kPitchStates>(harmonic_row);

constexpr std::array<float, 243> g_AUDIO_MMHF_GLREXPLOCAL_512 =
    tabulate<float, kLikelihoodEntries>([](int entry) { return likelihood_slope(entry, kLikelihoodEntries); });
constexpr std::array<float, 243> g_AUDIO_MMHF_LOGGLRFACTLOCAL_512 =
    tabulate<float, kLikelihoodEntries>([](int entry) { return likelihood_offset(entry, kLikelihoodEntries); });

// Caps on the speech presence; the noise estimator takes the second.
constexpr std::array<float, 4> g_AUDIO_MMHF_SPEECH_PROB = {0.995f, 0.99f, 0.98f, 0.95f};

// Entry j serves bin j + 1.
constexpr std::array<float, 256> g_AUDIO_MMHF_CNN_WB = tabulate<float, 256>(diffuse_coherence);

// The bins that tell the noise type, counted from 500 Hz.
constexpr std::array<int16_t, 22> g_AUDIO_MMHF_SSPECIND =
    tabulate<int16_t, 22>([](int i) { return i < 16 ? 3 * i : 45 + 5 * (i - 15); });

// ln(i / 334), for the entropy.
constexpr std::array<float, 101> g_AUDIO_MMHF_SLOGSPECH =
    tabulate<float, 101>([](int i) { return constmath::log(i == 0 ? 1e-4 : i / 334.0); });

// The memory of the first quefrencies: the spectral envelope follows at once, the fine
// structure hardly at all.
constexpr std::array<float, 16> g_AUDIO_MMHF_CEP = {0.0f, 0.0f, 0.0f, 0.0f,  0.0f, 0.0f,  0.1f,  0.4f,
                                                    0.6f, 0.8f, 0.8f, 0.85f, 0.9f, 0.95f, 0.95f, 0.997f};

}  // extern "C"

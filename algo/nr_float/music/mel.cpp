// The Mel filter bank, which the compiler builds, and the features made with it.
#include <algorithm>

#include "algo/common/constmath.h"
#include "algo/common/float/floatmath.h"
#include "algo/nr_float/music/music_state.h"

namespace {

constexpr double kBinHz = 16000.0 / 1024;
constexpr double kTopHz = 8000;
constexpr double kKneeHz = 1000;
constexpr double kKneeMel = 15;
constexpr double kMelPerOctave = 27 / (2 + constmath::log2(6.4 / 4));  // 27 to a factor of 6.4
constexpr double kTopMel = kKneeMel + 3 * kMelPerOctave;
constexpr double kLeastEnergy = 1.4e-38;  // just a normal float; its logarithm is -87.16

// Band i rises from edge i to edge i + 1 and falls to edge i + 2.
constexpr std::array<double, kMusicMelBands + 2> kEdgesHz = [] {
    std::array<double, kMusicMelBands + 2> edges = {};
    for (size_t i = 0; i + 1 < edges.size(); ++i) {
        const double mel = kTopMel * static_cast<double>(i) / (kMusicMelBands + 1);
        if (mel < kKneeMel) {
            edges[i] = kKneeHz * mel / kKneeMel;
        } else {
            const double octaves = (mel - kKneeMel) / kMelPerOctave;
            const int whole = static_cast<int>(octaves);
            edges[i] = kKneeHz * (1 << whole) * constmath::exp2(octaves - whole);
        }
    }
    edges.back() = kTopHz;
    return edges;
}();

constexpr MusicMelBand bins_of(size_t band)
{
    const auto top = static_cast<int32_t>(kEdgesHz[band + 2] / kBinHz);
    return {static_cast<int32_t>(kEdgesHz[band] / kBinHz) + 1, top * kBinHz < kEdgesHz[band + 2] ? top : top - 1};
}

// Rounded to float before and after the scaling, as in the bank that weights are trained with.
constexpr double weight_of(size_t band, int32_t bin)
{
    const double low = kEdgesHz[band];
    const double peak = kEdgesHz[band + 1];
    const double high = kEdgesHz[band + 2];
    const double hz = bin * kBinHz;
    const auto triangle = static_cast<float>(std::min((hz - low) / (peak - low), (high - hz) / (high - peak)));
    return static_cast<float>(triangle * (2 / (high - low)));
}

}  // namespace

extern "C" {

constexpr std::array<MusicMelBand, kMusicMelBands> AUDIOVQE_MUSICDETECTION_MEL_IDX = [] {
    std::array<MusicMelBand, kMusicMelBands> bands = {};
    for (size_t band = 0; band < bands.size(); ++band) {
        bands[band] = bins_of(band);
    }
    return bands;
}();

constexpr std::array<double, 1001> AUDIOVQE_MUSICDETECTION_MEL_BASIS = [] {
    std::array<double, 1001> weights = {};
    size_t count = 0;
    for (size_t band = 0; band < kMusicMelBands; ++band) {
        const MusicMelBand bins = bins_of(band);
        for (int32_t bin = bins.firstBin; bin <= bins.lastBin; ++bin) {
            weights[count++] = weight_of(band, bin);
        }
    }
    return weights;
}();

void AudioVqeMusicDetectionLogMel(const MusicDetectionState* state, const float* power, float* out, int32_t bands)
{
    const double* weight = state->melBasis;
    for (int band = 0; band < std::min(bands, kMusicMelBands); ++band) {
        float energy = 0.0f;
        for (int bin = state->melIdx[band].firstBin; bin <= state->melIdx[band].lastBin; ++bin) {
            energy = static_cast<float>(energy + power[bin] * *weight++);
        }
        out[band] = approx::log(static_cast<float>(energy + kLeastEnergy));
    }
}

}  // extern "C"

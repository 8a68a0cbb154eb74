/*
 * Splits a frame into three bands at a third of its rate and merges them again through two tables
 * built at compile time. Analysis deals the input out to three phases, filters each at four delays
 * and adds the results to all three bands. Synthesis goes the other way: it mixes the bands for
 * each row, filters the mixture and interleaves the phases. Each filter row finds its earlier
 * inputs in the caller's state, so frames must come in order. The sparse filter and the high pass
 * at the end stand apart from the bank and keep their memory with the caller too.
 */
#include "algo/float_frame/three_band.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int kBands = 3;
constexpr int kDelays = 4;
constexpr int kTaps = 4;
constexpr int kHistory = 16;
constexpr int kLongestBand = 256;

// Tap r + 12m of the prototype stands in row r, column m. It is symmetric, so
// half the rows make the other half.
constexpr std::array<std::array<float, kTaps>, 12> make_filter()
{
    std::array<std::array<float, kTaps>, 12> filter = {{
        {-0.00047749f, -0.00496888f, 0.16547118f, 0.00425496f},
        {-0.00173287f, -0.01585778f, 0.14989004f, 0.00994113f},
        {-0.00304815f, -0.02536082f, 0.12154542f, 0.01157993f},
        {-0.00383509f, -0.02982767f, 0.08543175f, 0.00983212f},
        {-0.00346946f, -0.02587886f, 0.04760441f, 0.00607594f},
        {-0.00154717f, -0.01136076f, 0.01387458f, 0.00186353f},
    }};
    // Symmetry means that tap t equals tap 47 - t. Row 0, column 2 is tap 24, so its value also
    // goes to row 11, column 1, which is tap 23. Until this loop has run, rows 6 to 11 hold zeros.
    for (int row = 0; row < 6; ++row) {
        for (int column = 0; column < kTaps; ++column) {
            filter[11 - row][column] = filter[row][kTaps - 1 - column];
        }
    }
    return filter;
}

// 2 cos(2 pi r (2b + 1) / 12)
constexpr std::array<std::array<float, kBands>, 12> make_modulation()
{
    constexpr float kRoot3 = 1.73205078f;
    constexpr float kTwiceCosine[12] = {2, kRoot3, 1, 0, -1, -kRoot3, -2, -kRoot3, -1, 0, 1, kRoot3};
    std::array<std::array<float, kBands>, 12> modulation{};
    for (int row = 0; row < 12; ++row) {
        for (int band = 0; band < kBands; ++band) {
            // The cosine repeats after 12 steps, so the angle is reduced to a table index: row 5
            // in band 2 gives 5 * 5 = 25, and 25 % 12 = 1 picks the root of 3.
            modulation[row][band] = kTwiceCosine[row * (2 * band + 1) % 12];
        }
    }
    return modulation;
}

// Rows 3 and 9 stand on the cosine's zeros in every band: nothing comes through them.
constexpr bool is_silent(int row)
{
    return row % 6 == 3;
}

// A frame behind the 16 samples that came before it.
struct Extended {
    // The longest look back is a delay of 3 plus 12 for the last tap, 15 samples in all, so 16 are
    // enough for the first output of a frame.
    float samples[kHistory + kLongestBand];

    float* frame() { return samples + kHistory; }

    void begin(const float* history) { std::copy_n(history, kHistory, samples); }
    // Copies the 16 newest samples, counted across the seam: after a frame of 10 these are 6 old
    // history samples and then the 10 new ones.
    void end(int length, float* history) const { std::copy_n(samples + length, kHistory, history); }
};

// One output of a sparse sub-filter; x points to the sample that its delay names.
inline float taps(const float* c, const float* x)
{
    return c[0] * x[0] + c[1] * x[-4] + c[2] * x[-8] + c[3] * x[-12];
}

}  // namespace

extern "C" {

constinit const std::array<std::array<float, 4>, 12> AUDIO_VQE_BAND_FILTER = make_filter();
constinit const std::array<std::array<float, 3>, 12> AUDIO_VQE_BAND_DCT_MODULATION = make_modulation();

void AudioVqeVoiceThreeBandInit(VqeThreeBandState* state)
{
    // Zeros in both halves make the time before the first frame count as silence.
    if (state != nullptr) {
        *state = {};
    }
}

void AudioVqeVoiceThreeBandAnalysis(VqeThreeBandState* state, const float* in, float* out, int32_t length)
{
    const int samples = length / kBands;
    // The bands are sums over the rows and must start at zero. This happens before in is read, so
    // a shared buffer would lose its input.
    std::fill_n(out, length, 0.0f);
    Extended phase;
    for (int i = 0; i < kBands; ++i) {
        for (int k = 0; k < samples; ++k) {
            // Phase 0 takes the newest sample of each three: in[2], in[5] and so on.
            phase.frame()[k] = in[kBands * k + kBands - 1 - i];
        }
        for (int j = 0; j < kDelays; ++j) {
            const int row = i + kBands * j;
            const float* const coefficients = AUDIO_VQE_BAND_FILTER[row].data();
            const auto [low, middle, high] = AUDIO_VQE_BAND_DCT_MODULATION[row];
            // The four rows of a phase share the frame part of the buffer; only the 16 samples
            // before it are exchanged.
            phase.begin(state->analysis[row]);
            const float* const delayed = phase.frame() - j;
            // Silent rows skip the filtering but still store their history. Synthesis skips them
            // altogether and leaves theirs as it was.
            for (int k = 0; k < samples && !is_silent(row); ++k) {
                const float filtered = taps(coefficients, delayed + k);
                out[k] += low * filtered;
                out[samples + k] += middle * filtered;
                out[2 * samples + k] += high * filtered;
            }
            phase.end(samples, state->analysis[row]);
        }
    }
}

void AudioVqeVoiceThreeBandSynthesis(VqeThreeBandState* state, const float* in, float* out, int32_t length)
{
    constexpr float kDecimation = 3.0f;  // gives back the level that it took
    const int samples = length / kBands;
    Extended mixed;
    float sums[kBands][kLongestBand] = {};
    for (int i = 0; i < kBands; ++i) {
        float* const sum = sums[i];
        for (int j = 0; j < kDelays; ++j) {
            const int row = i + kBands * j;
            if (is_silent(row)) {
                continue;
            }
            const float* const coefficients = AUDIO_VQE_BAND_FILTER[row].data();
            const auto [low, middle, high] = AUDIO_VQE_BAND_DCT_MODULATION[row];
            for (int k = 0; k < samples; ++k) {
                mixed.frame()[k] = low * in[k] + middle * in[samples + k] + high * in[2 * samples + k];
            }
            mixed.begin(state->synthesis[row]);
            const float* const delayed = mixed.frame() - j;
            for (int k = 0; k < samples; ++k) {
                sum[k] += kDecimation * taps(coefficients, delayed + k);
            }
            mixed.end(samples, state->synthesis[row]);
        }
    }
    for (int k = 0; k < samples; ++k) {
        for (int i = 0; i < kBands; ++i) {
            out[kBands * k + i] = sums[i][k];
        }
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioVqeVoiceSparseFIRFilter(const float* in, float* out, const float* coefficients, int32_t, int32_t,
                                  int32_t offset, float* history, int32_t, int16_t length)
{
    // Four taps at a spacing of 4 are built in, so the arguments for both are ignored. The buffer
    // allows offsets from 0 to 4 and at most 256 samples.
    Extended input;
    input.begin(history);
    std::copy_n(in, length, input.frame());
    for (int k = 0; k < length; ++k) {
        out[k] = taps(coefficients, input.frame() - offset + k);
    }
    input.end(length, history);
}

void AudioVqeVoiceHighPassFilter(const float* in, float* out, float* state, int32_t count)
{
    constexpr float kB0 = 0.9592031f;
    constexpr float kB1 = -1.9184062f;
    constexpr float kA1 = -1.9167413f;
    constexpr float kA2 = 0.9200714f;
    for (int32_t i = 0; i < count; ++i) {
        const float x = in[i];
        const float y = kB0 * x + state[1];
        // state[1] needs the old state[0], so it must be updated first. x is read before out[i] is
        // written, which lets the filter work in place.
        state[1] = state[0] + kB1 * x - kA1 * y;
        state[0] = kB0 * x - kA2 * y;
        out[i] = y;
    }
}

}  // extern "C"

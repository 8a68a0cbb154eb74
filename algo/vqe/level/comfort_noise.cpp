#include "algo/vqe/level/comfort_noise.h"

#include <algorithm>

#include "algo/common/constmath.h"
#include "algo/common/fixmath.h"
#include "algo/common/floatmath.h"

namespace {

constexpr uint32_t kGuardWord = 0x5a5a5a5a;
constexpr int kMostBins = 513;
using BandEdges = std::array<int16_t, kFmpBands + 1>;

constexpr BandEdges kEdges1024 = {0,  6,   12,  18,  24,  32,  40,  48,  58,  68,  80,
                                  94, 110, 128, 148, 172, 200, 236, 280, 338, 408, 513};
constexpr BandEdges kEdges512 = {0,  3,  6,  9,  12, 16,  20,  24,  29,  34,  40,
                                 47, 55, 64, 74, 86, 100, 118, 140, 169, 204, 257};

// Phasors of pseudo-random angles, 32767 long. The first ones are given.
constexpr std::array<int16_t, 650> phasors(bool cosines)
{
    constexpr int16_t kFirst[4][2] = {{-25931, 20032}, {-22015, 24270}, {32666, -2575}, {31851, 7693}};
    std::array<int16_t, 650> table{};
    uint32_t seed = 1;
    for (size_t i = 0; i < table.size(); ++i) {
        seed = seed * 1664525 + 1013904223;
        const auto angle = static_cast<int64_t>(seed >> 16);
        const double value = cosines ? constmath::cos_turn(angle, 65536) : constmath::sin_turn(angle, 65536);
        table[i] = i < 4 ? kFirst[i][cosines ? 0 : 1] : static_cast<int16_t>(constmath::round(32767 * value));
    }
    return table;
}

// The spectrum in work (A), the one it came from (B), and what follows from both.
struct Frame {
    float* a;
    const float* b;
    int bins;  // with the Nyquist bin, which A leaves out
    float power_a[kMostBins];
    float power_b[kMostBins];
    float magnitude_a[kMostBins];
    float magnitude_b[kMostBins];
    float floor[kMostBins];
};

void mark(VqeMaintainTrace* trace, uint32_t step)
{
    if (trace != nullptr) {
        AudioVqeMaintainTrace(trace, step);
    }
}

void measure(Frame& frame)
{
    const int nyquist = frame.bins - 1;
    const auto power = [](const float* spectrum, int bin) {
        return spectrum[2 * bin] * spectrum[2 * bin] + spectrum[2 * bin + 1] * spectrum[2 * bin + 1];
    };
    for (int bin = 0; bin < nyquist; ++bin) {
        frame.power_a[bin] = power(frame.a, bin);
    }
    frame.power_a[nyquist] = 0.0f;
    for (int bin = 0; bin < frame.bins; ++bin) {
        frame.power_b[bin] = power(frame.b, bin);
    }
    for (int bin = 0; bin < frame.bins; ++bin) {
        frame.magnitude_a[bin] = approx::root(frame.power_a[bin]);
        frame.magnitude_b[bin] = approx::root(frame.power_b[bin]);
    }
}

void band_means(const Frame& frame, const BandEdges& edges, float* means)
{
    for (int band = 0; band < kFmpBands; ++band) {
        float sum = 0.0f;
        for (int bin = edges[band]; bin < edges[band + 1]; ++bin) {
            sum += frame.magnitude_b[bin];
        }
        means[band] = sum / static_cast<float>(edges[band + 1] - edges[band]);
    }
}

// Speech when more than four bands rise above their slow trackers.
bool hears_speech(VqeFmpState& state, const float* levels)
{
    constexpr float kLeastLevel = 0.0390625f;
    if (state.frameCounter < 2) {
        std::copy_n(levels, kFmpBands, state.slow);
        std::copy_n(levels, kFmpBands, state.fast);
        return false;
    }
    float mean = 0.0f;
    for (int band = 0; band < kFmpBands; ++band) {
        float& slow = state.slow[band];
        float& fast = state.fast[band];
        slow = levels[band] < slow ? levels[band] : 0.994f * slow + 0.006f * levels[band];
        fast = levels[band] >= fast ? levels[band] : 0.5f * fast + 0.5f * levels[band];
        mean += slow;
    }
    mean /= kFmpBands;
    int loud = 0;
    for (int band = 0; band < kFmpBands; ++band) {
        const float factor = band < 8 ? 2.8f : band < 17 ? 3.5f : 5.0f;
        const float slow = state.slow[band];
        const float fast = state.fast[band];
        loud += fast > factor * slow || (fast > slow + factor * mean && fast >= kLeastLevel) ? 1 : 0;
    }
    return loud > 4;
}

// True when more than one bin is empty or quieter than it was before.
bool has_lost_bins(const Frame& frame)
{
    constexpr float kEmpty = 0.01f;
    int lost = 0;
    for (int bin = 0; bin < frame.bins; ++bin) {
        lost += frame.power_a[bin] < kEmpty || frame.power_a[bin] < frame.power_b[bin] ? 1 : 0;
    }
    return lost > 1;
}

bool is_quieter(const Frame& frame)
{
    constexpr int kFirstBin = 8;
    float sum_a = 0.0f;
    float sum_b = 0.0f;
    for (int bin = kFirstBin; bin < frame.bins; ++bin) {
        sum_a += frame.magnitude_a[bin];
        sum_b += frame.magnitude_b[bin];
    }
    return sum_a < sum_b;
}

template <typename Condition>
void follow(VqeFmpState& state, const float* levels, float kept, float taken, Condition moves)
{
    for (int band = 0; band < kFmpBands; ++band) {
        if (moves(band)) {
            state.floor[band] = kept * state.floor[band] + taken * levels[band];
        }
    }
}

void track_floor(VqeFmpState& state, const float* levels, bool speech, VqeMaintainTrace* trace)
{
    constexpr int kFirstFrames = 9;
    constexpr int kSlowRiseFrom = 250;
    constexpr int kMostCount = 32767;
    if (state.frameCounter <= kFirstFrames) {
        follow(state, levels, 0.5f, 0.5f, [](int) { return true; });
    }
    mark(trace, 11);
    for (int band = 0; band < kFmpBands; ++band) {
        int32_t& louder = state.speechCounters[band];
        louder = 2.0f * state.floor[band] <= levels[band] ? std::min(louder + 5, kMostCount) : 0;
    }
    mark(trace, 12);
    for (int band = 0; band < kFmpBands; ++band) {
        int32_t& quieter = state.noiseCounters[band];
        quieter = levels[band] < state.floor[band] ? quieter + 1 : 0;
    }
    mark(trace, 13);
    follow(state, levels, 0.5f, 0.5f, [&](int band) { return state.noiseCounters[band] > 8; });
    mark(trace, 14);
    if (!speech && state.frameCounter > kSlowRiseFrom) {
        follow(state, levels, 0.99f, 0.01f,
               [&](int band) { return state.speechCounters[band] == 0 || state.speechCounters[band] > 20; });
    }
    state.framesSinceSpeech = speech ? 0 : fix::add32(state.framesSinceSpeech, 1);
    mark(trace, 15);
    if (!speech && state.framesSinceSpeech <= 3) {
        follow(state, levels, 0.7f, 0.3f, [&](int band) { return state.noiseCounters[band] > 1; });
    }
    mark(trace, 16);
}

void spread_floor(const VqeFmpState& state, const BandEdges& edges, Frame& frame)
{
    for (int band = 0; band < kFmpBands; ++band) {
        for (int bin = edges[band]; bin < edges[band + 1]; ++bin) {
            frame.floor[bin] = std::min(state.floor[band], frame.magnitude_b[bin]);
        }
    }
}

void fill_up(VqeFmpState& state, Frame& frame, bool single)
{
    state.seed = static_cast<uint16_t>(state.seed * 31821u + 13849u);
    if (single) {
        return;
    }
    const int first = state.seed % 128;
    for (int bin = 0; bin < frame.bins - 1; ++bin) {
        const float now = frame.magnitude_a[bin];
        const float before = frame.magnitude_b[bin];
        float* const value = frame.a + 2 * bin;
        if (now >= before) {
            const float gain = before / std::max(now, 1e-9f);
            value[0] *= gain;
            value[1] *= gain;
        } else if (state.addNoise == 1) {
            const float floor = frame.floor[bin];
            const float missing = 1.0f - now / std::max({floor, now, 1e-30f});
            const float amplitude = static_cast<float>(state.levelFactor) * floor * missing / 32768.0f;
            value[0] += amplitude * AUDIO_VQE_COMMON_PHASE_POSITION_COS_TAB[first + bin];
            value[1] += amplitude * AUDIO_VQE_COMMON_PHASE_POSITION_SIN_TAB[first + bin];
        }
    }
}

void process(VqeFmpState& state, float* processed, const float* before, bool aec_on, bool nr_on,
             VqeMaintainTrace* trace, bool single)
{
    Frame frame;
    frame.a = processed;
    frame.b = before;
    frame.bins = state.fftLength / 2 + 1;
    const auto take_before = [&] { std::copy_n(before, state.fftLength, processed); };
    if (!aec_on) {
        take_before();
        return;
    }
    if (!nr_on) {
        return;
    }
    const BandEdges& edges = state.fftLength == 1024 ? kEdges1024 : kEdges512;
    float levels[kFmpBands];
    measure(frame);
    band_means(frame, edges, levels);
    bool speech = hears_speech(state, levels);
    const bool lost = has_lost_bins(frame);
    mark(trace, 9);
    speech = speech || lost || is_quieter(frame);
    mark(trace, 10);
    track_floor(state, levels, speech, trace);
    spread_floor(state, edges, frame);
    mark(trace, 17);
    if (state.mode == 0) {
        fill_up(state, frame, single);
        mark(trace, 18);
        return;
    }
    mark(trace, 18);
    if (!single) {
        lost ? fill_up(state, frame, single) : take_before();
    }
}

int32_t check_guards(const VqeFmpState& state)
{
    for (const uint32_t guard : {state.guard1, state.guard2, state.guard3, state.guard4, state.guard5, state.guard6,
                                 state.guard7, state.guard8, state.guard9, state.guard10}) {
        if (guard != kGuardWord) {
            return -13;
        }
    }
    return 0;
}

}  // namespace

extern "C" {

constinit const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K_1024POINT = kEdges1024;
constinit const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K = kEdges1024;
constinit const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K_512POINT = kEdges512;
constinit const std::array<int16_t, 650> AUDIO_VQE_COMMON_PHASE_POSITION_COS_TAB = phasors(true);
constinit const std::array<int16_t, 650> AUDIO_VQE_COMMON_PHASE_POSITION_SIN_TAB = phasors(false);

int32_t AudioVqeFmpGetSize(uint32_t* size, int32_t instances)
{
    if (size == nullptr) {
        return -17;
    }
    if (instances != 1) {
        return -8;
    }
    *size = sizeof(VqeFmpState);
    return 0;
}

int32_t AudioVqeFmpInit(VqeFmpState* state, int32_t rate, int32_t one, int32_t fft_length)
{
    *state = {};
    state->guard1 = state->guard2 = state->guard3 = state->guard4 = state->guard5 = kGuardWord;
    state->guard6 = state->guard7 = state->guard8 = state->guard9 = state->guard10 = kGuardWord;
    state->rate = static_cast<uint16_t>(rate);
    state->frameLengths[0] = 320;
    state->frameLengths[1] = 160;
    state->fftLength = static_cast<int16_t>(fft_length);
    state->bandCount = kFmpBands;
    state->one = static_cast<int16_t>(one);
    return 0;
}

int32_t AudioVqeFmpSetParams(VqeFmpState* state, const VqeFmpParams* params)
{
    if (params->addNoise > 1) {
        return -14;
    }
    if (params->levelFactor < 1 || params->levelFactor > 10) {
        return -15;
    }
    if (params->mode > 2) {
        return -16;
    }
    state->addNoise = params->addNoise;
    state->levelFactor = params->levelFactor;
    state->mode = params->mode;
    return 0;
}

int32_t AudioVqeFmpGetParams(const VqeFmpState* state, VqeFmpParams* params)
{
    params->addNoise = static_cast<uint8_t>(state->addNoise);
    params->levelFactor = static_cast<uint8_t>(state->levelFactor);
    params->mode = static_cast<uint8_t>(state->mode);
    params->reserved[0] = 0;
    return 0;
}

int32_t AudioVqeVoiceFmpApply(VqeFmpState* const* states, VqeFreqData* data, int32_t channels, int32_t aec_on,
                              int32_t nr_on, VqeMaintainTrace* trace, float*, int32_t single, int32_t)
{
    const int bands = data->bandMode == 1 ? kMaxBands : 1;
    for (int i = 0; i < bands * channels; ++i) {
        // After a year of frames the counter has gone round; it must not start anew.
        int32_t& frames = states[i]->frameCounter;
        frames = fix::wrap_add32(frames, 1);
        if (frames >= -18 && frames <= -1) {
            frames = -18;
        }
        if (const int32_t error = check_guards(*states[i]); error != 0) {
            return error;
        }
    }
    for (int channel = 0; channel < channels; ++channel) {
        for (int band = 0; band < bands; ++band) {
            process(*states[bands * channel + band], data->entries[kSetA + channel][band],
                    data->entries[kSetB + channel][band], aec_on != 0, nr_on != 0, trace, single == 1);
        }
    }
    return 0;
}

void AudioVqeMaintainTraceInit(VqeMaintainTrace* trace)
{
    trace->markCount = 0;
    trace->position = 0;
    std::fill(std::begin(trace->marks), std::end(trace->marks), 0);
}

void AudioVqeMaintainTrace(VqeMaintainTrace* trace, uint32_t step)
{
    trace->position %= std::size(trace->marks);
    trace->marks[trace->position++] = trace->base + step;
    ++trace->markCount;
}

}  // extern "C"

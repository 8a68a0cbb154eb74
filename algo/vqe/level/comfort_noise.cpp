/*
 * Refills spectrum bins that processing has weakened, using noise no louder than a tracked
 * background floor allows. AudioVqeVoiceFmpApply counts the frame and checks the guards of all
 * states, then runs AudioVqeFmpProcess for each channel and band. That one takes band levels from
 * the spectrum before processing, decides on speech, moves the floor and finally rewrites the
 * processed spectrum in place. The floor, its trackers and its counters live in VqeFmpState from
 * frame to frame, so AudioVqeFmpInit has to come first and the steps within a frame have to keep
 * their order.
 */
#include "algo/vqe/level/comfort_noise.h"

#include <algorithm>

#include "algo/common/checks.h"
#include "algo/common/constmath.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/floatmath.h"

namespace {

// Smoothing of a band's level: the shares of the old and of the new value.
struct Smoothing {
    // The two shares add up to one, so a steady level is a resting point. With kFloorRise a floor
    // of 100 under a level of 200 becomes 99 + 2 = 101; with kFloorFall a floor of 100 over a
    // level of 50 becomes 70 + 15 = 85.
    float kept, taken;
};
constexpr Smoothing kHalfway = {0.5f, 0.5f};
constexpr Smoothing kSlowTrackerRise = {0.994f, 0.006f};
constexpr Smoothing kFloorRise = {0.99f, 0.01f};
constexpr Smoothing kFloorFall = {0.7f, 0.3f};

// Speech: more than kSpeechBands bands stand above their slow trackers by their factor.
constexpr int kSpeechBands = 4;
// Applies only to the second loudness test in AudioVqeFmpFrameVadJudge; the plain ratio test works
// without it.
constexpr float kLeastLevel = 0.0390625f;  // magnitude
constexpr float speech_factor(int band)
{
    return band < 8 ? 2.8f : band < 17 ? 3.5f : 5.0f;
}

// When the floor moves, in frames.
constexpr int kFirstFrames = 9;
constexpr int kSlowRiseFrom = 250;
constexpr int kFallAfterSpeech = 3;
constexpr int kQuieterForFall = 1;
constexpr int kQuieterForHalfway = 8;
// A band is louder from this factor over its floor on; the floor follows after four such frames.
constexpr float kLouderFactor = 2.0f;
constexpr int kLouderStep = 5;
constexpr int kLouderForRise = 20;

// The bins of a 1024-point transform, 1024 / 2 + 1. It sizes the stack arrays in
// AudioVqeFmpProcess, so a longer transform needs a larger value here.
constexpr int kMostBins = 513;
using BandEdges = std::array<int16_t, kFmpBands + 1>;

// Band b runs from edge b up to, but not including, edge b + 1. The last edge is the number of
// bins, so the Nyquist bin belongs to the last band. The 512-point edges are half of these, with
// 513 rounded up to 257.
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
        // The arithmetic wraps at 32 bits by design of the generator. Both tables start from the
        // same seed, so entry i of the cosines and entry i of the sines belong to one angle.
        seed = seed * 1664525 + 1013904223;
        // The upper 16 bits are the angle in 65536ths of a turn; 16384 would be a quarter turn.
        const auto angle = static_cast<int64_t>(seed >> 16);
        const double value = cosines ? constmath::cos_turn(angle, 65536) : constmath::sin_turn(angle, 65536);
        // The seed moves on for the four given entries too, so the entries from the fifth on don't
        // depend on them.
        table[i] = i < 4 ? kFirst[i][cosines ? 0 : 1] : static_cast<int16_t>(constmath::round(32767 * value));
    }
    return table;
}

const BandEdges& edges_of(const VqeFmpState& state)
{
    // Any length other than 1024 gets the 512-point edges.
    return state.fftLength == 1024 ? kEdges1024 : kEdges512;
}

void mark(VqeMaintainTrace* trace, uint32_t step)
{
    if (trace != nullptr) {
        AudioVqeMaintainTrace(trace, step);
    }
}

// Moves the floor of those bands towards their level for which `moves` holds.
template <typename Condition>
void follow(VqeFmpState& state, const float* levels, Smoothing smoothing, Condition moves)
{
    for (int band = 0; band < kFmpBands; ++band) {
        if (moves(band)) {
            state.floor[band] = smoothing.kept * state.floor[band] + smoothing.taken * levels[band];
        }
    }
}

// The order matters: the early estimate moves the floor before the counters compare the levels
// with it, and the smoothing, rise and descent then read those counters. Speech holds back only
// the slow rise and the fast descent, not the other moves.
void track_floor(VqeFmpState& state, const float* levels, bool speech, VqeMaintainTrace* trace)
{
    // Halving the distance nine times brings a floor from 0 to about 99.8 under a steady level of
    // 100.
    if (state.frameCounter <= kFirstFrames) {
        AudioVqeFmpFirstEstimateNoise(&state, levels);
    }
    mark(trace, 11);
    AudioVqeFmpCalcBandSpeechVad(&state, levels);
    mark(trace, 12);
    AudioVqeFmpCalcBandNoiseVad(&state, levels);
    mark(trace, 13);
    AudioVqeFmpSmoothFloorNoise(&state, levels);
    mark(trace, 14);
    if (!speech && state.frameCounter > kSlowRiseFrom) {
        AudioVqeFmpSlowRiseFloorNoise(&state, levels);
    }
    state.framesSinceSpeech = speech ? 0 : fix::add32(state.framesSinceSpeech, 1);
    mark(trace, 15);
    // The count has just been raised, so the descent runs in the first, second and third frame
    // after speech and then stops until speech comes again.
    if (!speech && state.framesSinceSpeech <= kFallAfterSpeech) {
        AudioVqeFmpFastDescendFloorNoise(&state, levels);
    }
    mark(trace, 16);
}

int32_t check_guards(const VqeFmpState& state)
{
    for (const uint32_t guard : {state.guard1, state.guard2, state.guard3, state.guard4, state.guard5, state.guard6,
                                 state.guard7, state.guard8, state.guard9, state.guard10}) {
        if (guard != kGuardWord) {
            return kVqeFmpGuardBroken;
        }
    }
    return 0;
}

}  // namespace

extern "C" {

constinit const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K_1024POINT = kEdges1024;
// Holds the same edges as the table whose name ends in 1024POINT, so a change to kEdges1024
// reaches both names.
constinit const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K = kEdges1024;
constinit const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K_512POINT = kEdges512;
constinit const std::array<int16_t, 650> AUDIO_VQE_COMMON_PHASE_POSITION_COS_TAB = phasors(true);
constinit const std::array<int16_t, 650> AUDIO_VQE_COMMON_PHASE_POSITION_SIN_TAB = phasors(false);

int32_t AudioVqeFmpGetSize(uint32_t* size, int32_t instances)
{
    if (size == nullptr) {
        return kVqeFmpNullSize;
    }
    // The size written is that of a single state, so only one instance per call is accepted.
    if (instances != 1) {
        return kVqeFmpBadInstances;
    }
    *size = sizeof(VqeFmpState);
    return 0;
}

int32_t AudioVqeFmpInit(VqeFmpState* state, int32_t rate, int32_t one, int32_t fft_length)
{
    *state = {};
    state->guard1 = state->guard2 = state->guard3 = state->guard4 = state->guard5 = kGuardWord;
    state->guard6 = state->guard7 = state->guard8 = state->guard9 = state->guard10 = kGuardWord;
    // Kept unsigned because 48000 wouldn't fit into a signed 16-bit value.
    state->rate = static_cast<uint16_t>(rate);
    state->frameLengths[0] = 320;
    state->frameLengths[1] = 160;
    state->fftLength = static_cast<int16_t>(fft_length);
    state->bandCount = kFmpBands;
    state->one = static_cast<int16_t>(one);
    return 0;
}

// Checks all values before it stores the first one, so a refused call leaves the earlier settings
// whole.
int32_t AudioVqeFmpSetParams(VqeFmpState* state, const VqeFmpParams* params)
{
    if (params->addNoise > 1) {
        return kVqeFmpBadAddNoise;
    }
    if (params->levelFactor < 1 || params->levelFactor > 10) {
        return kVqeFmpBadLevelFactor;
    }
    if (params->mode > 2) {
        return kVqeFmpBadMode;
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
    // A separate pass ahead of the processing: if a guard is broken in any state, the call ends
    // before any spectrum has been changed, though the counters up to that state have already
    // moved on.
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
            // The states lie channel by channel: with two bands, channel 1 and band 0 use
            // states[2]. The set A entry is rewritten in place, while set B is only read.
            AudioVqeFmpProcess(states[bands * channel + band], data->entries[kSetA + channel][band],
                               data->entries[kSetB + channel][band], aec_on, nr_on, trace, single);
        }
    }
    return 0;
}

// Without aec_on the earlier spectrum replaces the processed one; with aec_on but without nr_on
// the processed one stays as it is. Both ways leave before the trackers and the floor are touched,
// although Apply has already counted the frame.
void AudioVqeFmpProcess(VqeFmpState* state, float* processed, const float* before, int32_t aec_on, int32_t nr_on,
                        VqeMaintainTrace* trace, int32_t single)
{
    // Copies fftLength floats, which are fftLength / 2 pairs. The pair of the Nyquist bin stays as
    // it was.
    const auto take_before = [&] { std::copy_n(before, state->fftLength, processed); };
    if (aec_on == 0) {
        take_before();
        return;
    }
    if (nr_on == 0) {
        return;
    }
    const int bins = state->fftLength / 2 + 1;
    float powers[kMostBins];
    float powers_before[kMostBins];
    float magnitudes[kMostBins];
    float magnitudes_before[kMostBins];
    float floor[kMostBins];
    float levels[kFmpBands];
    // The processed spectrum's Nyquist bin counts as empty.
    AudioVqeFmpCalcEngAndMag(processed, bins - 1, powers, magnitudes);
    powers[bins - 1] = 0.0f;
    magnitudes[bins - 1] = approx::root(0.0f);
    AudioVqeFmpCalcEngAndMag(before, bins, powers_before, magnitudes_before);
    // The levels come from the spectrum before processing, because bins weakened since then would
    // pull the floor down.
    AudioVqeFmpCalcBandMag(state, magnitudes_before, levels);

    int32_t speech = AudioVqeFmpFrameVadJudge(state, levels);
    const int32_t lost = AudioVqeFmpJudgeEchoAera(powers, powers_before, bins);
    mark(trace, 9);
    speech = AudioVqeFmpReviseFrameVad(magnitudes, magnitudes_before, bins, speech, lost);
    mark(trace, 10);
    track_floor(*state, levels, speech == 1, trace);
    AudioVqeFmpInterpolateSpeechMag(state, magnitudes_before, floor);
    mark(trace, 17);
    // Mode 0 always takes the filling path. In the other modes filling needs lost bins and single
    // other than 1; without lost bins the earlier spectrum is restored. If single is 1, the
    // spectrum stays unchanged in every mode, and in mode 0 only the seed moves.
    if (state->mode == 0 || (lost == 1 && single != 1)) {
        AudioVqeFmpComfortNoise(state, processed, magnitudes, magnitudes_before, floor, single);
    } else if (single != 1) {
        take_before();
    }
    mark(trace, 18);
}

void AudioVqeFmpCalcEngAndMag(const float* spectrum, int32_t bins, float* powers, float* magnitudes)
{
    for (int32_t bin = 0; bin < bins; ++bin) {
        powers[bin] = spectrum[2 * bin] * spectrum[2 * bin] + spectrum[2 * bin + 1] * spectrum[2 * bin + 1];
        magnitudes[bin] = approx::root(powers[bin]);
    }
}

void AudioVqeFmpCalcBandMag(const VqeFmpState* state, const float* magnitudes, float* levels)
{
    const BandEdges& edges = edges_of(*state);
    for (int band = 0; band < kFmpBands; ++band) {
        float sum = 0.0f;
        for (int bin = edges[band]; bin < edges[band + 1]; ++bin) {
            sum += magnitudes[bin];
        }
        // The mean keeps wide and narrow bands comparable: the first band of a 512-point spectrum
        // sums bins 0 to 2 and divides by 3.
        levels[band] = sum / static_cast<float>(edges[band + 1] - edges[band]);
    }
}

int32_t AudioVqeFmpFrameVadJudge(VqeFmpState* state, const float* levels)
{
    // The first frame has nothing to compare with, so both trackers start at its levels and it
    // counts as no speech.
    if (state->frameCounter < 2) {
        std::copy_n(levels, kFmpBands, state->slow);
        std::copy_n(levels, kFmpBands, state->fast);
        return 0;
    }
    float mean = 0.0f;
    for (int band = 0; band < kFmpBands; ++band) {
        float& slow = state->slow[band];
        float& fast = state->fast[band];
        // The slow tracker falls at once and creeps upwards, while the fast one jumps up and falls
        // by halves, so a sudden sound drives them apart. If both stand at 10 and the level
        // becomes 100, slow is 10.54 and fast is 100, well over 2.8 * 10.54.
        slow =
            levels[band] < slow ? levels[band] : kSlowTrackerRise.kept * slow + kSlowTrackerRise.taken * levels[band];
        fast = levels[band] >= fast ? levels[band] : kHalfway.kept * fast + kHalfway.taken * levels[band];
        mean += slow;
    }
    // The mean needs the updated slow trackers of all bands, which is why the comparison has a
    // loop of its own.
    mean /= kFmpBands;
    int loud = 0;
    for (int band = 0; band < kFmpBands; ++band) {
        const float factor = speech_factor(band);
        const float slow = state->slow[band];
        const float fast = state->fast[band];
        // The conditional takes the whole || expression, so a band counts once even if both tests
        // hold. The second test helps bands that stand far above the mean: with slow 10, mean 2
        // and factor 2.8 the first asks for more than 28, the second for more than 15.6.
        loud += fast > factor * slow || (fast > slow + factor * mean && fast >= kLeastLevel) ? 1 : 0;
    }
    return loud > kSpeechBands ? 1 : 0;
}

// 1 when more than one bin is empty or quieter than it was before.
int32_t AudioVqeFmpJudgeEchoAera(const float* powers, const float* powers_before, int32_t bins)
{
    constexpr float kEmpty = 0.01f;
    int lost = 0;
    for (int32_t bin = 0; bin < bins; ++bin) {
        // Not ||, whose branch would keep it from becoming vector code.
        lost += static_cast<int>(powers[bin] < kEmpty) | static_cast<int>(powers[bin] < powers_before[bin]);
    }
    // AudioVqeFmpProcess passes a zero power for the Nyquist bin, which already counts as one, so
    // it takes at least one more bin to give 1. A bin that meets both conditions still counts
    // once.
    return lost > 1 ? 1 : 0;
}

int32_t AudioVqeFmpReviseFrameVad(const float* magnitudes, const float* magnitudes_before, int32_t bins, int32_t speech,
                                  int32_t has_lost_bins)
{
    constexpr int kFirstBin = 8;
    // Lost bins make the frame count as speech, which keeps track_floor from its slow rise and its
    // fast descent.
    if (has_lost_bins == 1) {
        return 1;
    }
    float sum = 0.0f;
    float sum_before = 0.0f;
    for (int32_t bin = kFirstBin; bin < bins; ++bin) {
        sum += magnitudes[bin];
        sum_before += magnitudes_before[bin];
    }
    // An overall loss of magnitude from kFirstBin upwards also counts as speech; otherwise the
    // earlier decision stands.
    return sum < sum_before ? 1 : speech;
}

void AudioVqeFmpFirstEstimateNoise(VqeFmpState* state, const float* levels)
{
    follow(*state, levels, kHalfway, [](int) { return true; });
}

void AudioVqeFmpCalcBandSpeechVad(VqeFmpState* state, const float* levels)
{
    constexpr int kMostCount = 32767;
    for (int band = 0; band < kFmpBands; ++band) {
        int32_t& louder = state->speechCounters[band];
        // One frame below twice the floor clears the count. The cap keeps a long loud stretch from
        // overflowing it, and a floor and level of zero count as louder because the comparison
        // includes equality.
        louder = kLouderFactor * state->floor[band] <= levels[band] ? std::min(louder + kLouderStep, kMostCount) : 0;
    }
}

void AudioVqeFmpCalcBandNoiseVad(VqeFmpState* state, const float* levels)
{
    for (int band = 0; band < kFmpBands; ++band) {
        int32_t& quieter = state->noiseCounters[band];
        // A level equal to the floor clears the count as well, so only an unbroken run of quieter
        // frames adds up.
        quieter = levels[band] < state->floor[band] ? fix::add32(quieter, 1) : 0;
    }
}

void AudioVqeFmpSmoothFloorNoise(VqeFmpState* state, const float* levels)
{
    // Takes effect from the ninth quieter frame in a row, during speech too.
    follow(*state, levels, kHalfway, [state](int band) { return state->noiseCounters[band] > kQuieterForHalfway; });
}

void AudioVqeFmpSlowRiseFloorNoise(VqeFmpState* state, const float* levels)
{
    // A count of 0 lets the floor follow ordinary changes. After a jump the count goes 5, 10, 15,
    // 20 and the floor holds still; the fifth loud frame brings 25 and the rise sets in, so a
    // lasting new background is learnt but a short sound isn't.
    const int32_t* const louder = state->speechCounters;
    follow(*state, levels, kFloorRise,
           [louder](int band) { return louder[band] == 0 || louder[band] > kLouderForRise; });
}

void AudioVqeFmpFastDescendFloorNoise(VqeFmpState* state, const float* levels)
{
    follow(*state, levels, kFloorFall, [state](int band) { return state->noiseCounters[band] > kQuieterForFall; });
}

void AudioVqeFmpInterpolateSpeechMag(const VqeFmpState* state, const float* magnitudes_before, float* floor)
{
    const BandEdges& edges = edges_of(*state);
    for (int band = 0; band < kFmpBands; ++band) {
        const float of_band = state->floor[band];
        for (int bin = edges[band]; bin < edges[band + 1]; ++bin) {
            const float before = magnitudes_before[bin];
            // The smaller value wins: with a band floor of 50, a bin that had 20 before is filled
            // towards 20, not 50.
            floor[bin] = std::min(of_band, before);
        }
    }
}

void AudioVqeFmpComfortNoise(VqeFmpState* state, float* processed, const float* magnitudes,
                             const float* magnitudes_before, const float* floor, int32_t single)
{
    // Moves on even when single is 1, so the place in the phasor tables advances with each call.
    // The cast keeps the lower 16 bits.
    state->seed = static_cast<uint16_t>(state->seed * 31821u + 13849u);
    if (single == 1) {
        return;
    }
    // The start is at most 127 and the last bin at most 511, so the highest index is 638, within
    // the 650 entries. Both tables need the same offset, or cosine and sine would belong to
    // different angles.
    const int16_t* const cosines = AUDIO_VQE_COMMON_PHASE_POSITION_COS_TAB.data() + state->seed % 128;
    const int16_t* const sines = AUDIO_VQE_COMMON_PHASE_POSITION_SIN_TAB.data() + state->seed % 128;
    const auto level = static_cast<float>(state->levelFactor);
    const bool add_noise = state->addNoise == 1;
    const int bins = state->fftLength / 2;
    for (int bin = 0; bin < bins; ++bin) {
        // Which bins were lost changes from one to the next: both ways are computed.
        const float re = processed[2 * bin];
        const float im = processed[2 * bin + 1];
        const float now = magnitudes[bin];
        const float before = magnitudes_before[bin];
        const float wanted = floor[bin];
        // The share of the floor that the bin lacks: wanted 100 and now 25 give 0.75, and a bin at
        // or above the floor gives 0. The tiny bound avoids dividing zero by zero.
        const float missing = 1.0f - now / std::max(std::max(wanted, now), 1e-30f);
        const float amplitude = level * wanted * missing / 32768.0f;
        // Used only where the bin is at least as strong as before, so it never amplifies: now 80
        // and before 40 give 0.5, which restores the old magnitude and keeps the processed phase.
        // Two zeros give 0.
        const float gain = before / std::max(now, 1e-9f);
        const float filled_re = add_noise ? re + amplitude * cosines[bin] : re;
        const float filled_im = add_noise ? im + amplitude * sines[bin] : im;
        processed[2 * bin] = now >= before ? re * gain : filled_re;
        processed[2 * bin + 1] = now >= before ? im * gain : filled_im;
    }
}

void AudioVqeMaintainTraceInit(VqeMaintainTrace* trace)
{
    // The base is left alone, and AudioVqeMaintainTrace adds it to each step, so it has to be set
    // separately.
    trace->markCount = 0;
    trace->position = 0;
    std::fill(std::begin(trace->marks), std::end(trace->marks), 0);
}

void AudioVqeMaintainTrace(VqeMaintainTrace* trace, uint32_t step)
{
    // Wraps before the write, so the marks form a ring in which new ones overwrite the oldest.
    // markCount keeps counting past the ring's size.
    trace->position %= std::size(trace->marks);
    trace->marks[trace->position++] = trace->base + step;
    ++trace->markCount;
}

}  // extern "C"

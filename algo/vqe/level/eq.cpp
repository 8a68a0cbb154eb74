/*
 * Designs the filters once and after that only multiplies. AudioVqeEqFirInit clears the state and
 * builds the FFT tables, AudioVqeEqFirSetParams turns the dB gains into windowed responses and
 * stores their magnitudes in state->gains, and AudioVqeVoiceEqApply scales the spectra by them in
 * place. They must run in that order, Apply then once for each frame. Everything is kept in the
 * caller's block, whose guard words Apply tests before and after each multiplication.
 */
#include "algo/vqe/level/eq.h"

#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/constmath.h"
#include "algo/common/fft/fft.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/rules.h"

namespace {

constexpr int kBandEnds[] = {30, 40, 50};  // of the three 16 kHz bands
// Enough for the first band, the longest, when no two neighbouring gains are equal.
constexpr int kMaxSegments = 30;
constexpr int kMirroredBand = 1;  // the middle band of a 48 kHz frame runs backwards in frequency

template <int kLength>
constexpr std::array<float, kLength> kaiser_window()
{
    std::array<float, kLength> window{};
    for (int n = 0; n < kLength / 2; ++n) {
        const double place = 2.0 * n / (kLength - 1) - 1;
        window[n] = window[kLength - 1 - n] = static_cast<float>(constmath::kaiser(15.0, place));
    }
    return window;
}

// The magnitudes of a response's bins below the Nyquist bin; they lie in `work`.
float* magnitudes(VqeEqState& state, const float* response, float* work)
{
    std::copy_n(response, state.fftLength, work);
    AudioVqeVoiceFloatFftR2cFloat32Neon(work, work, &state.fft, nullptr);
    // The transform leaves halfFft + 1 complex bins in fftLength + 2 floats. The magnitudes go
    // behind them, so `work` needs fftLength + 2 + halfFft floats, 1538 for an FFT of 1024.
    float* const result = work + state.spectrumLength;
    for (int k = 0; k < state.halfFft; ++k) {
        result[k] = approx::root(work[2 * k] * work[2 * k] + work[2 * k + 1] * work[2 * k + 1]);
    }
    return result;
}

// Keeps a response's magnitudes for the frames: they change only with the response.
void keep_gains(VqeEqState& state, int band)
{
    float work[2 * 1024 + 2];
    float* const gains = magnitudes(state, state.responses[band], work);
    if (band == kMirroredBand) {
        // Once reversed, entry k holds the gain of bin halfFft - 1 - k, and Apply can treat all
        // bands alike.
        std::reverse(gains, gains + state.halfFft);
    }
    std::copy_n(gains, state.halfFft, state.gains[band]);
}

// One real factor for both parts of a bin changes its size but not its phase. The Nyquist bin, at
// spectrum[2 * bins], is left alone.
void multiply(float* spectrum, const float* gains, int bins)
{
    for (int k = 0; k < bins; ++k) {
        spectrum[2 * k] *= gains[k];
        spectrum[2 * k + 1] *= gains[k];
    }
}

}  // namespace

extern "C" {

constinit const std::array<int32_t, 50> AUDIO_EQ_FIR_BAND = kVqeEqBandEnds;
constinit const std::array<float, 512> AUDIO_EQ_FIR_SWIN_512 = kaiser_window<512>();
constinit const std::array<float, 1024> AUDIO_EQ_FIR_SWIN_1024 = kaiser_window<1024>();

int32_t AudioVqeEqGetSize(uint32_t* size)
{
    if (const int32_t error = pointer_code(size, kVqeEqNullSize, kVqeEqMisalignedSize, 4); error != 0) {
        return error;
    }
    *size = kEqStateBytes;
    return 0;
}

int32_t AudioVqeEqFirInit(VqeEqState* state, int32_t fft_length, int32_t frame_length, int32_t rate, int32_t channels)
{
    if (const int32_t error = pointer_code(state, kVqeEqInitNullState, kVqeEqInitMisalignedState); error != 0) {
        return error;
    }
    if (!known_rate(rate)) {
        return kVqeEqInitBadRate;
    }
    if (!known_fft_length(fft_length)) {
        return kVqeEqBadFftLength;
    }
    if (bad_channel_count(channels)) {
        return kVqeEqInitBadChannels;
    }
    // Comes after the checks, so a refused call leaves a running state intact, and before the FFT
    // tables are built, since they lie inside the state. The zeroed gains cause the silence before
    // SetParams.
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    state->rate = rate;
    state->frameLength = frame_length;
    state->halfFft = fft_length / 2;
    state->fftLength = fft_length;
    state->spectrumLength = fft_length + 2;
    state->bandCount = rate == 48000 ? 50 : 30;
    state->channelCount = static_cast<int8_t>(channels);
    AudioVqeVoiceFloatFftInitFloat32(static_cast<uint32_t>(fft_length), &state->fft, state->fftTables);
    state->guard1 = state->guard2 = state->guard3 = kGuardWord;
    return 0;
}

int32_t AudioVqeEqFirSetParams(VqeEqState* state, const VqeEqParams* params)
{
    constexpr int kLowestDb = -50;
    constexpr int kHighestDb = 20;
    if (const int32_t error = pointer_code(state, kVqeEqSetNullState, kVqeEqSetMisalignedState); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kVqeEqNullParams, kVqeEqMisalignedParams); error != 0) {
        return error;
    }
    const int8_t* const gains_db = params->gainsDb;
    if (std::any_of(gains_db, gains_db + state->bandCount,
                    [](int gain_db) { return gain_db < kLowestDb || gain_db > kHighestDb; })) {
        return kVqeEqBadGain;
    }
    std::copy_n(gains_db, state->bandCount, state->gainsDb);
    state->offsetDb = params->offsetDb;
    AudioVqeEqFirInitCoe(state);
    return 0;
}

void AudioVqeEqFirInitCoe(VqeEqState* state)
{
    // At 48 kHz the ranges are 0 .. 29, 30 .. 39 and 40 .. 49. Otherwise `first` is 30 after one
    // pass, which equals bandCount and ends the loop.
    for (int band = 0, first = 0; first < state->bandCount; first = kBandEnds[band++]) {
        AudioVqeEqFirCalculateImpulseResponse(state, first, kBandEnds[band], state->responses[band]);
        keep_gains(*state, band);
    }
}

void AudioVqeEqFirCalculateImpulseResponse(const VqeEqState* state, int32_t first, int32_t end, float* response)
{
    int32_t ends_hz[kMaxSegments] = {};
    float amplitudes[kMaxSegments] = {};
    int32_t count = 0;
    for (int32_t band = first; band < end; ++band) {
        // Neighbours with the same gain merge into one segment. With gains 14 and 15 at -12 dB and
        // the rest at 0, the first band has three segments, ending at 2800, 3400 and 8000 Hz. The
        // last gain of the range is never skipped, so count is at least 1.
        if (band + 1 < end && state->gainsDb[band + 1] == state->gainsDb[band]) {
            continue;
        }
        const auto gain_db = static_cast<float>(state->gainsDb[band] + state->offsetDb);
        ends_hz[count] = AUDIO_EQ_FIR_BAND[band];
        amplitudes[count] = AudioVqeVoicePowFloat(10.0f, gain_db / 20.0f);
        ++count;
    }
    // Must come before the design, which expects ends of 0 .. 8000 Hz at a sample rate of 16 kHz.
    AudioVqeEqCalculateFreq(ends_hz, count);
    AudioVqeEqCalculateBandNumHn(state, ends_hz, amplitudes, count, response);
    const float* const window = state->fftLength == 512 ? AUDIO_EQ_FIR_SWIN_512.data() : AUDIO_EQ_FIR_SWIN_1024.data();
    for (int n = 0; n < state->fftLength; ++n) {
        response[n] *= window[n];
    }
}

void AudioVqeEqCalculateBandNumHn(const VqeEqState* state, const int32_t* ends_hz, const float* amplitudes,
                                  int32_t count, float* response)
{
    constexpr float kPi = 3.1415926535897f;
    std::fill_n(response, state->fftLength, 0.0f);
    float low = 0.0f;
    for (int32_t segment = 0; segment < count; ++segment) {
        const float high = 2.0f * kPi * static_cast<float>(ends_hz[segment]) / 16000.0f;
        const float amplitude = amplitudes[segment];
        // Adds a band pass from low to high, the difference of two low passes sin(w d) / (pi d).
        // At distance 0 that would be 0 / 0, so the limit is used. A single segment to 8000 Hz
        // with amplitude 1 has high = pi: 1 in the middle and about 0 elsewhere, a flat spectrum.
        for (int n = 0; n < state->fftLength; ++n) {
            const auto distance = static_cast<float>(n - state->halfFft);
            response[n] +=
                n == state->halfFft
                    ? amplitude * (high - low) / kPi
                    : amplitude * (approx::sin(high * distance) - approx::sin(low * distance)) / (distance * kPi);
        }
        low = high;
    }
}

int32_t AudioVqeEqApplyCheckInput(const VqeEqState* state, const VqeFreqData* data, const float* scratch)
{
    return first_failure({{state == nullptr, kVqeEqApplyNullState},
                          {misaligned(state, 8), kVqeEqApplyMisalignedState},
                          {data == nullptr, kVqeEqNullData},
                          {misaligned(data, 8), kVqeEqMisalignedData},
                          {scratch == nullptr, kVqeEqNullScratch},
                          {misaligned(scratch, 8), kVqeEqMisalignedScratch}});
}

int32_t AudioVqeEqApplyCheckOutnumSamplate(const VqeEqState* state)
{
    if (bad_channel_count(state->channelCount)) {
        return kVqeEqApplyBadChannels;
    }
    return !known_rate(state->rate) ? kVqeEqApplyBadRate : 0;
}

// guard1 opens the state and guard2 follows the responses directly, so a write past their end
// changes guard2 first.
int32_t AudioVqeEqFirCheckMem(const VqeEqState* state)
{
    return state->guard1 == kGuardWord && state->guard2 == kGuardWord && state->guard3 == kGuardWord
               ? 0
               : kVqeEqGuardBroken;
}

int32_t AudioVqeVoiceEqApply(VqeEqState* state, VqeFreqData* data, float* scratch)
{
    if (const int32_t error = AudioVqeEqApplyCheckInput(state, data, scratch); error != 0) {
        return error;
    }
    if (const int32_t error = AudioVqeEqApplyCheckOutnumSamplate(state); error != 0) {
        return error;
    }
    const int bands = state->rate == 48000 ? 3 : 1;
    int32_t result = 0;
    for (int channel = 0; channel < state->channelCount; ++channel) {
        for (int band = 0; band < bands; ++band) {
            int32_t error = AudioVqeEqFirCheckMem(state);
            if (error == 0) {
                multiply(data->entries[kSetA + channel][band], state->gains[band], state->halfFft);
                error = AudioVqeEqFirCheckMem(state);
            }
            // A broken guard leaves the spectrum as it was. With one band the last channel's code
            // is returned; with three the codes add up, so one channel gives 3 * -16 = -48.
            // Callers should test for anything but 0.
            result = bands == 1 ? error : result + error;
        }
    }
    return result;
}

void AudioVqeEqCalculateFreq(int32_t* ends_hz, int32_t count)
{
    // The lowest end tells which 16 kHz band this is. The comparisons are strict because a band of
    // equal gains has only its top as an end: 16000 must become 8000, and 8000 must stay.
    const int32_t shift = ends_hz[0] > 16000 ? 16000 : ends_hz[0] > 8000 ? 8000 : 0;
    for (int32_t i = 0; i < count; ++i) {
        ends_hz[i] -= shift;
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioVqeEqFirFreqProcess(VqeEqState* state, const float* response, float* spectrum, float* work)
{
    multiply(spectrum, magnitudes(*state, response, work), state->halfFft);
}

void AudioVqeEqFirMidFreqProcess(VqeEqState* state, const float* response, float* spectrum, float* work)
{
    float* const gains = magnitudes(*state, response, work);
    std::reverse(gains, gains + state->halfFft);
    multiply(spectrum, gains, state->halfFft);
}

int32_t AudioVqeEqCalculateTruBandNum(int32_t band)
{
    // Only 31 and 41 are told apart from the rest; a number inside a range, such as 35, gives 30.
    switch (band) {
        case 31:
            return 40;
        case 41:
            return 50;
        default:
            return 30;
    }
}

}  // extern "C"

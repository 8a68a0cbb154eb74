// Where a frame comes from. The delay between the microphones is the peak of their
// whitened cross-correlation at 8 kHz; over their distance it is the sine of the angle of
// arrival, positive when the main microphone hears the sound first.
#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixblocks.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/analysis.h"
#include "algo/fixed_frame/delay.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/shared/hann_window.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

// Three blocks that overlap by half, over the last 30 ms.
constexpr int kFrame = 80;
constexpr int kHistory = 160;
constexpr int kBlock = 128;
constexpr int kHop = kBlock / 2;
constexpr int kBlockWords = 2 * kTmnrDelayBins;
constexpr int kWindowShift = 10;
constexpr int16_t kCorrelationShift = 2;  // room for the interpolation's sums
constexpr int kBitsOfBin = 14;            // so that six squares fit into a word

constexpr int32_t kPiQ25 = 105414355;
constexpr int32_t kPhasePerBinAndMmQ25 = 19152;  // half of 2 pi 62.5 Hz / (344 m/s)
constexpr int32_t kLagPerMetreQ10 = 23814;       // 8000 Hz / (344 m/s)
constexpr int32_t kMetresPerLag = 1409;          // its reciprocal, Q15

constexpr int16_t kReliableQ15 = q15(0.8);
constexpr int32_t kHighSnrDbQ11 = qn(15, 11);
constexpr int32_t kSceneBeamStepQ15 = 2184;  // 1 / 15
constexpr int kFirstSteeredBin = 10;         // below it the phase is too small to tell

struct Work {
    int32_t blocks[2][kCoherenceBlocks * kBlockWords];  // for each microphone
    int32_t cross[kBlockWords];
    int32_t power[2][kTmnrDelayBins];
    int32_t correlation[kBlockWords];
    int32_t transform[2 * kBlockWords];
};
static_assert(sizeof(Work) <= kTmnrScratchBytes && kTmnrDelayBins == kCoherenceBlockBins);

void analyse_blocks(AudioTmnrState& state, const AudioCommonState& common, int mic, Work& work)
{
    const int16_t* frame = fixed_frame::low_band(common, common.mic[mic]);
    int16_t decimated[kFrame];
    if (state.rateFlag == 1) {
        AudioCommonDownSample16To8(frame, decimated, state.direction.decimator[mic], 2 * kFrame);
        frame = decimated;
    }
    int16_t samples[2 * kBlock] = {};
    AudioCommonFrame(frame, state.direction.history[mic], kHistory, kFrame, samples);

    for (int b = 0; b < kCoherenceBlocks; ++b) {
        int32_t* const block = work.blocks[mic] + b * kBlockWords;
        for (int i = 0; i < kBlock; ++i) {
            block[i] = (samples[b * kHop + i] * HAN128[i]) >> (kWindowShift - 1);
        }
        block[kBlock] = block[kBlock + 1] = 0;
        AudioCommonRealfft(block, kBlock, work.transform);
    }
}

// From about -55 dBFS on a bin's products would be clamped, and its phase be lost.
// Only ratios within a bin count, so each may have a scale of its own.
void make_room_for_products(int32_t* blocks)
{
    for (int k = 0; k < kTmnrDelayBins; ++k) {
        int32_t largest = 0;
        for (int b = 0; b < kCoherenceBlocks; ++b) {
            const int32_t* const bin = blocks + b * kBlockWords + 2 * k;
            largest = std::max({largest, abs32(bin[0]), abs32(bin[1])});
        }
        const int shift = std::max(31 - headroom32(largest) - kBitsOfBin, 0);
        for (int b = 0; b < kCoherenceBlocks; ++b) {
            int32_t* const bin = blocks + b * kBlockWords + 2 * k;
            bin[0] >>= shift;
            bin[1] >>= shift;
        }
    }
}

void sines_of_bins(const int32_t* cross, int32_t distance_mm, int16_t* sines_q15)
{
    int32_t phases_q25[kTmnrDelayBins];
    for (int first = 0; first < kTmnrDelayBins; first += kBlockValues) {
        angles_of_q25(cross + 2 * first, std::min(kTmnrDelayBins - first, kBlockValues), phases_q25 + first);
    }
    int32_t last_q25 = 0;
    int32_t turns_q25 = 0;
    for (int k = 0; k < kTmnrDelayBins; ++k) {
        const int32_t phase_q25 = phases_q25[k];
        const int32_t step_q25 = phase_q25 - last_q25;
        if (k > 0 && abs32(step_q25) > kPiQ25) {
            turns_q25 = add32(turns_q25, step_q25 > 0 ? -2 * kPiQ25 : 2 * kPiQ25);
        }
        last_q25 = phase_q25;
        sines_q15[k] = sat16(divide_q(add32(phase_q25, turns_q25), (k + 1) * distance_mm * kPhasePerBinAndMmQ25, 15));
    }
}

// As AudioCommonGccInterpTde counts it, with lag 0 in the middle.
int32_t place_of_peak_q10(Work& work)
{
    int32_t* const correlation = work.correlation;
    AudioCommonGccCxy(work.power[0], work.power[1], work.cross, correlation, kTmnrDelayBins, work.transform);
    AudioCommonRealIfft(correlation, kBlock, work.transform);
    std::swap_ranges(correlation, correlation + kHop, correlation + kHop);
    AudioCommonShr32Vec(correlation, kBlock, kCorrelationShift, correlation);
    int32_t peak = 0;
    const int32_t index = AudioCommonMaxId32Vec(correlation, 0, kBlock - 1, &peak);
    return AudioCommonGccInterpTde(correlation, index, peak, kBlock, kBlock, 0);
}

struct Beam {
    bool holds(int16_t sine_q15) const { return sine_q15 >= lowerQ15 && sine_q15 <= upperQ15; }

    int16_t lowerQ15;
    int16_t upperQ15;
};

// A weak level difference means that the handset is held askew, and the mouth may be anywhere.
Beam beam_of(const AudioTmnrState& state, bool reliable)
{
    const TmnrSettings& settings = state.settings;
    const auto moved_down = [&](int32_t by_q15) {
        return Beam{sat16(settings.beamLowerQ15 - by_q15), sat16(settings.beamUpperQ15 - by_q15)};
    };
    if ((state.sceneClass == kTmnrClass1 || state.sceneClass == kTmnrClass2) && settings.sceneBeamMode > 0) {
        return moved_down((settings.sceneBeamMode - 1) * kSceneBeamStepQ15);
    }
    if (reliable) {
        return moved_down(0);
    }
    return state.judge.smoothedDbQ11 > kHighSnrDbQ11 ? moved_down(settings.beamNarrowingQ15) : Beam{kMin16, kMax16};
}

}  // namespace

constexpr std::array<int16_t, 128> HAN128 = hann_window<kBlock>();

int16_t TMNR_CalITD(AudioTmnrState* state, const AudioCommonState* common, int16_t* bin_sines_q15, int32_t* work)
{
    Work& w = *reinterpret_cast<Work*>(work);
    for (int mic = 0; mic < 2; ++mic) {
        analyse_blocks(*state, *common, mic, w);
        make_room_for_products(w.blocks[mic]);
        TMNR_Complex_Conj_MultSelf(w.blocks[mic], kBlockWords, w.power[mic]);
    }
    TMNR_Complex_Conj_Mult(w.blocks[0], w.blocks[1], kTmnrDelayBins - 1, w.cross);
    sines_of_bins(w.cross, state->settings.micDistanceMm, bin_sines_q15);
    return TMNR_SoundAngleConstrain2(place_of_peak_q10(w), kHop, state->settings.micDistanceMm);
}

int16_t TMNR_SoundAngleConstrain2(int32_t place_q10, int32_t half, int16_t distance_mm)
{
    const int32_t lag_q10 = sub32(shl32(add32(half, 1), 10), place_q10);
    const int32_t metres_q15 = divide_q(distance_mm, 1000, 15);
    if (abs32(lag_q10) > scale_q15(kLagPerMetreQ10, metres_q15)) {
        return lag_q10 < 1 ? kMin16 : kMax16;
    }
    return sat16(divide_q(mul_shift(lag_q10, kMetresPerLag, 10), metres_q15, 15));
}

int16_t TMNR_BFVad(const AudioTmnrState* state, const void*, const void*, int16_t sine_q15, int16_t* in_beam)
{
    const bool reliable = state->level.reliabilityQ15 >= kReliableQ15;
    const Beam beam = beam_of(*state, reliable);
    const int16_t frame_in_beam = beam.holds(sine_q15) ? 1 : 0;
    std::fill_n(in_beam, kTmnrNarrowBins + 1, frame_in_beam);
    if (frame_in_beam != 0 && reliable) {
        for (int k = kFirstSteeredBin; k < kTmnrDelayBins; ++k) {
            in_beam[k] = beam.holds(state->direction.binSinesQ15[k]) ? 1 : 0;
        }
    }
    return frame_in_beam;
}

void TMNR_VADCombine(const AudioTmnrState* state, const AudioCommonState* common, int16_t* harmonics,
                     const int16_t* in_beam, const int16_t* difference_q15, const int16_t* near, int16_t frame_in_beam)
{
    // Loud noise blurs the direction. It is still asked where that noise may be other voices.
    const int16_t snr_class = state->judge.snrClass;
    if (tmnr_has(*state, kTmnrSnrJudge) && snr_class > kTmnrSnrHigh &&
        (common->noiseTypeState.noiseTypeOut != kNoiseChanging || snr_class > kTmnrSnrMiddle)) {
        return;
    }
    if (state->sceneClass == kTmnrClass2) {
        for (int k = 0; k < state->bins; ++k) {
            harmonics[k] = harmonics[k] != 0 && difference_q15[k] > kTmnrNearQ15 && near[k] != 0 ? 1 : 0;
        }
    }
    for (int k = 0; k < state->bins; ++k) {
        harmonics[k] &= k < kTmnrNarrowBins ? in_beam[k] : frame_in_beam;
    }
}

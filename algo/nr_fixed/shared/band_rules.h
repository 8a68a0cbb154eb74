// The rules that ANR applies to its bands and that every reducer applies to the nine
// bands above 8 kHz: minimum tracking, speech presence, and the decision-directed
// Wiener gain.
//
// A band magnitude is the root of the band's power, on the scale |X| * 2^9, X being
// the DFT of the windowed 16-bit samples. SNRs are ratios of powers in Q15.
#pragma once

#include <array>
#include <cstdint>

#include "algo/common/fixed/fixmath.h"
#include "talkwell/export.h"

constexpr int kAnrMaxBands = 105;
constexpr int kAnrMagnitudeBits = 9;
constexpr int kAnrStoredMinima = 8;

// How noisy the surroundings have been for some seconds.
enum AnrNoiseMode : int16_t { kAnrModeNormal = 0, kAnrModeQuiet = 1, kAnrModeLoud = 2 };

// Frame levels are in level units, 5 ln(sum of |X|^2 / 2^12), Q16.
consteval int32_t anr_level_q16(double units)
{
    return static_cast<int32_t>(units * 65536);
}

// A frame below this is digital silence. Its first 20 frames teach the noise estimate
// nothing, so that a dropout doesn't empty it.
constexpr int32_t kAnrSilenceLevelQ16 = anr_level_q16(1.0);
constexpr int kAnrIgnoredSilentFrames = 20;

extern "C" {

extern TALKWELL_API const std::array<int16_t, 33> zelvo_anr_pow2table;  // 2^(k / 32), Q14
// The speech-presence rule's factor and offset for each `vad3Mode`, Q15.
extern TALKWELL_API const std::array<int32_t, 3> zelvo_anr_glRexp, zelvo_anr_logXi;

// e^x, Q15 in and out; 1.0 for x <= 0.
TALKWELL_API int32_t zelvo_anr_powe(int32_t x_q15);
// May work in place.
TALKWELL_API void zelvo_anr_vec_powe(const int32_t* x_q15, int32_t n, int32_t* out_q15);

// The powers of n bins, scaled so that the largest is just below 2^30. With
// anr::power_exponent_of's e it returns the even p for which power = |X|^2 * 2^(p - 12).
// Needs no scratch.
TALKWELL_API int16_t zelvo_anr_CalcNoisyPow(const int32_t* spectrum, int32_t* power, int32_t n, int16_t e,
                                            void* scratch);
// The band magnitude of n such powers.
TALKWELL_API int32_t Zelvo_ANR_sumEnergy_Mag(const int32_t* power, int32_t n, int16_t power_exponent);
// out = gain * spectrum for length / 2 + 1 bins. May work in place.
TALKWELL_API void zelvo_anr_GetNrSpec(int32_t length, const int16_t* gains_q15, const int32_t* spectrum, int32_t* out);

// ---- The gain rule's steps, for at most kAnrMaxBands bands ----

// posterior = (magnitude / noise)^2. Moves `smoothed_prior` towards a first a-priori
// SNR, which is made of the posterior and of `memory`, last frame's SNR after the gain.
TALKWELL_API void ANR_Calc_Xi_postSnr(const int32_t* magnitude, const int32_t* noise, const int32_t* memory_q15,
                                      int32_t n, int32_t* posterior_q15, int32_t* smoothed_prior_q15);
// 10 log10 of SNRs; -100 dB for 0. May work in place.
TALKWELL_API void ANR_CalcSnrDb(const int32_t* snr_q15, int32_t n, int32_t* levels_db_q15);
// Speech presence: 0 up to `low`, 1.0 from `high` on, a ramp between them. May work in place.
TALKWELL_API void ANR_CalcSnrDbProb(int32_t* presence_q15, int32_t n, int32_t low_db_q15, int32_t high_db_q15,
                                    const int32_t* levels_db_q15);
// The least gain: `offset` in loud noise, up to 0.055 more in weak noise.
TALKWELL_API void ANR_CalcMinGain(const int32_t* noise, int16_t* floor_q15, int32_t n, int32_t offset_q15);
// The Wiener gain if there is speech. Weights the posterior in place, and leaves 1 + the a-priori SNR in `memory`.
TALKWELL_API void ANR_Calc_GH1(int32_t* posterior_q15, const int16_t* weights_q15, int16_t keep_q15, int32_t n,
                               int32_t* memory_q15, int16_t* wiener_q15);
// The gain: the Wiener gain where the presence exceeds the threshold, never below the floor. Renews `memory`.
TALKWELL_API void ANR_CalcEterm(const int16_t* wiener_q15, const int32_t* posterior_q15, const int32_t* presence_q15,
                                int16_t threshold_q15, const int16_t* floor_q15, int32_t n, int32_t* memory_q15,
                                int16_t* gains_q15);
// xi / (1 + xi), for any number of values.
TALKWELL_API void Zelvo_ANR_Wiener_Gain(const int32_t* prior_q15, int32_t n, int16_t* gains_q15);
// Two values at once: state = fresh + keep (state - fresh).
TALKWELL_API void ANR_Smooth_AEint32(int32_t* state, const int32_t* fresh, int16_t keep_q15);

}  // extern "C"

namespace anr {

// ---- Magnitudes ----

// What zelvo_anr_CalcNoisyPow takes as `e`.
constexpr int16_t power_exponent_of(int spectrum_exponent)
{
    return fix::sat16(2 * spectrum_exponent + 12);
}
// The band magnitude of a sum of powers.
void magnitudes_of_powers(const int32_t* sums, int n, int power_exponent, int32_t* magnitudes);
// memory moves towards `fresh` by take_q15, and is then smoothed across the bands.
void smooth_over_time_and_bands(int32_t* memory, const int32_t* fresh, int n, int32_t take_q15);

// ---- The first detector, which watches the levels of four octaves ----

// Counts frames at the background's level. Any other frame leaves the count alone, but six in a row restart it.
struct SteadyCount {
    int16_t frames;
    int16_t previousFrames;
    int16_t stalledFrames;
};
void restart_if_stalled(SteadyCount& count);

constexpr int kOctaves = 4;
constexpr int32_t kBackgroundStartFrames = 10;

struct OctaveLevels {
    int32_t eachDbQ15[kOctaves];
    int32_t sumDbQ15;
    int32_t riseDbQ15;  // of the sum over the background's
    bool silentBass;
};
// In the first frames the background is the frame itself.
OctaveLevels measure_octaves(const int32_t* energies, int32_t frames, int32_t* background_db_q15, SteadyCount& count);
// Follows the four levels by a fifth of the way, but not below -25 dB.
void follow_background(int32_t* background_db_q15, const int32_t* levels_db_q15);

// ---- Minimum tracking over eight windows of 15 frames ----

// A view of its owner's vectors.
struct Minima {
    int bands;
    int32_t* smoothed;  // the magnitudes whose minima are sought
    int32_t* slow;      // the minimum of 1.2 s
    int32_t* window;    // of the running window
    int32_t* stored;    // of the last eight windows, a row for each
    int rowWords;
    int16_t* windowFrames;
    int16_t* slot;
};

constexpr int32_t kMinimaStartFrames = 2;

void smooth_for_minima(const Minima& minima, const int32_t* magnitude, int32_t frames, int32_t keep_q15);
// Does this frame start the trackers? A downlink that has run for longer has taken them over instead.
constexpr bool minima_start(int32_t frames, bool downlink, int32_t downlink_frames)
{
    return frames <= kMinimaStartFrames && !(downlink && downlink_frames > kMinimaStartFrames);
}
// A tone must not be taken for the floor, so with one they start low.
void start_minima(const Minima& minima, bool tonal);
// The bands from `first_rising` on also creep up towards a larger magnitude.
void track_minima(const Minima& minima, int first_rising, int32_t rise_q15);
void advance_window(const Minima& minima);

// ---- Speech presence in each band, Q15 ----

// So few voiced frames among the last ones are chance.
constexpr int kMostChanceVoicedFrames = 2;
constexpr bool presence_by_ramp(int voiced_count, bool voiced, int mode)
{
    return voiced_count > kMostChanceVoicedFrames || voiced || mode != kAnrModeNormal;
}
// From how far the magnitude stands over bias times its minimum.
void ramp_presence(const Minima& minima, const int32_t* magnitude, int32_t bias_q7, int16_t* presence_q15);
// From the likelihood of the magnitude in Gaussian noise: about 0.46 in noise alone.
void gaussian_presence(const Minima& minima, const int32_t* magnitude, const int32_t* noise, int table_index,
                       int16_t* presence_q15);

// The weight of the old noise estimate: 0.7 without speech, 1.0 with it.
constexpr int16_t kFastNoiseKeepQ15 = 22938;
constexpr int16_t noise_keep_q15(int16_t presence_q15)
{
    return fix::sat16(kFastNoiseKeepQ15 + (((32768 - kFastNoiseKeepQ15) * presence_q15) >> 15));
}

// ---- The gain rule's constants ----

constexpr int32_t kLeastGainQ15 = 1638;  // -26 dB
// Presence from an a-priori SNR that was smoothed across bands: 0 at -10 dB, 1.0 at -5 dB. In place.
void presence_of_prior(int32_t* prior_then_presence_q15, int n);
// The weight of last frame's SNR: 0.95, which keeps the rest of the noise smooth, or
// 0.5 where there is little noise and onsets matter more.
constexpr int16_t prior_keep_q15(bool noisy, int mode)
{
    return noisy || mode != kAnrModeNormal ? 31129 : 16384;
}

}  // namespace anr

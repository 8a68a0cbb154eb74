// Finds the bins that wind has hit at each microphone, and the floor of the noise beneath it.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/table_tools.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;
using namespace mmhes;

namespace {

// The floor.
constexpr int kFirstFloorFrames = 10;
// Keeps the rising ramp alive in whole numbers: at bin 0 the factor is 16389 / 16384, which adds
// about 1.95 to a floor of 6400, while a floor of a few hundred would gain less than 1 a frame.
constexpr int32_t kLeastFloor = 6400;  // white noise at about -74 dBFS
constexpr int32_t kSmoothedKeepQ31 = q31(0.9);
constexpr int32_t kFallKeepQ31 = q31(0.3);
constexpr int32_t kUndershootKeepQ31 = q31(0.8);

// The regions.
constexpr int kLeastVoicedBins = 6;
constexpr int16_t kHarmonicTopBin = 16;
constexpr int kRumbleBins = 10;  // wind that is not in these is none
constexpr int kFullRumbleBins = 6;
constexpr int32_t kFaintDbQ15 = db_q15(-30);
constexpr int16_t kHoldAfterWind = 0;  // frames in which a region would be cut less readily
constexpr int kLeastIncoherentBins = 6;

// A voice in the wind, whose pitch the tracker can't find.
constexpr int kLeastWindyBins = 11;
constexpr int kMostWindyBins = 100;
constexpr int16_t kCoherentQ15 = q15(0.4);  // above it
constexpr int kLeastCoherentBins = 3;
constexpr int32_t kSecondHearsDbQ15 = db_q15(-40);
constexpr int kFirstVoiceBin = 6;
constexpr int kLastingSlopeFrames = 3;

// One stage after the other.
union Work {
    struct {
        int32_t scratch[kHarmonicsScratchWords];
        // The second microphone's flags. The region stage uses the same memory, so
        // AudioMmhesWnrDet copies the first kWindBins of them to the state before it goes on.
        int16_t harmonics[kMmhesMaxBins];
    } tracker;
    struct {
        int32_t levelsDbQ15[kWindBins + 1];
        int16_t decision[kWindBins + 1];
        WindDecisionWork scratch;
    } region;
    // Shares its memory with `slope`, so nothing may read it once AudioCommonDeltaYcalc has been
    // given its work space.
    int16_t confirmed[2][kWindBins];
    WindDeltaYWork slope;
};

WindLevelHistory history_of(MmhesMicWind& mic)
{
    return {mic.levelsDbQ15[0], mic.levelsDbQ15[1], mic.levelsDbQ15[2]};
}

// Must run once a frame, after secondHarmonics is up to date and before the regions are sought,
// since find_region reads the newest entry of the history that is shifted here.
bool note_voicing(AudioMmhesState& state, const int16_t* harmonics)
{
    MmhesWind& wind = state.wind;
    int harmonic_bins = 0;
    for (int k = 0; k < kWindBins; ++k) {
        // A bin that both microphones flag counts once: flags at 5, 6, 7 and at 6, 7, 8, 9 make
        // five bins, one short of kLeastVoicedBins.
        harmonic_bins += (harmonics[k] | wind.secondHarmonics[k]) != 0;
    }
    const bool voiced = state.voice.voicingQ15 > kMmhesVoicedQ15 || harmonic_bins >= kLeastVoicedBins;
    std::shift_left(std::begin(wind.voiced), std::end(wind.voiced), 1);
    wind.voiced[kWindVoicedNow] = voiced ? 1 : 0;
    return voiced;
}

// Runs once for each microphone with the magnitudes in swapped roles. Besides the region it leaves
// levelDbQ15, so both runs must be over before drop_regions_without_rumble and
// a_voice_may_hide_in_the_wind compare levels.
void find_region(const AudioMmhesState& state, MmhesMicWind& mic, const int32_t* magnitude,
                 const int32_t* other_magnitude, const int16_t* harmonics, Work& work)
{
    auto& [levels_db_q15, decision, scratch] = work.region;
    const int8_t voiced = state.wind.voiced[kWindVoicedNow];
    const WindLevelHistory history = history_of(mic);
    AudioCommonVec20xlog10q64(levels_db_q15, magnitude, kWindBins + 1);
    AudioCommonWnRegionDecision(levels_db_q15, &history, decision, kHarmonicTopBin, state.bins, mic.lastRegion,
                                harmonics, voiced, nullptr, /*burst_db_q15=*/0, state.settings.windRiseDbQ15,
                                /*burst_on=*/0, state.rateFlag, &scratch);
    AudioCommonWnRegionAdjust(state.settings.windLoudnessType, state.gains.noise, magnitude, other_magnitude, decision,
                              state.wind.voiced, mic.lastDecision, mic.lastRegion, mic.regionBeforeLast, mic.region,
                              harmonics, voiced, nullptr);
    AudioCommonCalcSpecDb(&mic.levelDbQ15, state.frames, magnitude, 0);
}

// Here a bin stays windy for three frames: the length of the analysis window.
void find_main_region(AudioMmhesState& state, const int32_t* magnitude, const int32_t* other_magnitude,
                      const int16_t* harmonics, Work& work)
{
    MmhesMicWind& mic = state.wind.main;
    int16_t oldest[kWindBins];
    // Saved before find_region gets hold of the history. Afterwards this copy, regionBeforeLast
    // and the new region stand for three different frames, and a bin set in one of them is windy.
    std::copy_n(mic.regionBeforeLast, kWindBins, oldest);
    find_region(state, mic, magnitude, other_magnitude, harmonics, work);
    for (int k = 0; k < kWindBins; ++k) {
        mic.region[k] |= mic.regionBeforeLast[k] | oldest[k];
    }
}

// The main microphone is judged more strictly. Four rumble bins at -35 dB clear its whole region,
// but the same four at -20 dB keep it; at the second microphone a single rumble bin is enough at
// either level.
void drop_regions_without_rumble(MmhesWind& wind)
{
    const int main_bins = count_flags(wind.main.region, 0, kRumbleBins);
    if (main_bins == 0 || (main_bins < kFullRumbleBins && wind.main.levelDbQ15 < kFaintDbQ15)) {
        std::ranges::fill(wind.main.region, 0);
    }
    if (count_flags(wind.second.region, 0, kRumbleBins) == 0) {
        std::ranges::fill(wind.second.region, 0);
    }
}

void trim_regions(MmhesWind& wind, bool voiced, int32_t frames, Work& work)
{
    AudioCommonWnRegiondelete(work.confirmed[0], work.confirmed[1], wind.main.region, wind.second.region, voiced,
                              kHoldAfterWind, wind.coherenceQ15, kWindBins);
    const WindLevelHistory history = history_of(wind.main);
    AudioCommonDeltaYcalc(wind.voiced, wind.slopeFrames, wind.lastSteep, wind.lastConfirmed, wind.main.region, &history,
                          frames, &work.slope, /*clear_all=*/1);
    // Counted after the last cut, because the tests for a hidden voice and the repair that follows
    // both go by these numbers.
    wind.main.windyBins = count_flags(wind.main.region, 0, kWindBins);
    wind.second.windyBins = count_flags(wind.second.region, 0, kWindBins);
}

// Needs coherence below 2 kHz as well as a second microphone that hears something. With 40 windy
// bins at the main one and the second at -50 dB, it still holds if the second has 11 windy bins of
// its own.
bool a_voice_may_hide_in_the_wind(const MmhesWind& wind)
{
    return wind.main.windyBins >= kLeastWindyBins && wind.main.windyBins <= kMostWindyBins &&
           hears_a_common_source(wind) &&
           (wind.second.levelDbQ15 > kSecondHearsDbQ15 || wind.second.windyBins >= kLeastWindyBins);
}

// Wind falls with frequency; a rising slope that lasts is the flank of a harmonic.
void flag_lasting_slopes(const MmhesWind& wind, int16_t* harmonics)
{
    // Flags are added and none is cleared. Bins below kFirstVoiceBin keep what the tracker said,
    // however long their slope has lasted.
    for (int k = kFirstVoiceBin; k < kWindBins; ++k) {
        harmonics[k] = wind.slopeFrames[k] >= kLastingSlopeFrames ? int16_t{1} : harmonics[k];
    }
}

// A bin counts if it is windy at the main microphone and also incoherent. Six of them, adjacent or
// not, let AudioMmhesWnrPro change the main spectrum by more than comfort noise.
bool wind_is_incoherent(const MmhesWind& wind)
{
    int bins = 0;
    for (int k = 0; k < kWindBins; ++k) {
        bins += (wind.main.region[k] != 0) & (wind.coherenceQ15[k] <= kMmhesMostIncoherentQ15);
    }
    return bins >= kLeastIncoherentBins;
}

}  // namespace

bool mmhes::hears_a_common_source(const MmhesWind& wind)
{
    const auto coherent = [](int16_t coherence_q15) { return coherence_q15 > kCoherentQ15; };
    return std::count_if(wind.coherenceQ15, wind.coherenceQ15 + kBinAt2kHz, coherent) >= kLeastCoherentBins;
}

// From 0.3 dB a second at 0 Hz to 3 dB at 4 kHz.
constexpr std::array<int16_t, kWindBins> ZELVO_MMHES_WNR_RAMP = fixed_frame::rounded_table<int16_t, kWindBins>(
    [](int k) { return (1.0003 + 0.003 * k / (kWindBins - 1)) * 0x1p14; });

void AudioMmhesTraceNoise(AudioMmhesState* state, const int32_t* main_magnitude, int32_t* /*work*/)
{
    MmhesWind& wind = state->wind;
    const bool starting = state->frames <= kFirstFloorFrames;
    for (int k = 0; k < kWindBins; ++k) {
        const int32_t level = wind.smoothed[k] = follow_q31(wind.smoothed[k], main_magnitude[k], kSmoothedKeepQ31);
        // The minimum makes this a fall or nothing: with the level above the floor, the floor
        // follows itself. Rising is left to the ramp in the next step.
        int32_t floor = follow_q31(wind.floor[k], std::min(wind.floor[k], level), kFallKeepQ31);
        floor = scale_q(floor, ZELVO_MMHES_WNR_RAMP[k], 14);
        if (level < floor) {  // it ends a little below the level
            // With a level of 8000 and a floor still at 10000, the lack is -2000 and the new floor
            // -2000 + 0.8 * 12000 = 7600.
            const int32_t lack = level - floor;
            floor = add32(lack, times_share(sub32(floor, lack), kUndershootKeepQ31));
        }
        // In the first frames the level itself becomes the floor, as the slow ramp would take long
        // to climb from a low start.
        wind.floor[k] = std::max(starting ? level : floor, kLeastFloor);
    }
}

void AudioMmhesWnrDet(AudioMmhesState* state, AudioCommonState* /*common*/, const int32_t* /*main*/,
                      const int32_t* /*second*/, const int32_t* main_magnitude, const int32_t* second_magnitude,
                      int16_t* harmonics, int16_t* pitch, int16_t /*unused*/, int32_t* work)
{
    MmhesWind& wind = state->wind;
    Work& own = work_as<Work>(work);
    AudioMmhesTraceNoise(state, main_magnitude, work);

    *pitch = track_harmonics(*state, /*main=*/true, main_magnitude, harmonics, own.tracker.scratch);
    track_harmonics(*state, /*main=*/false, second_magnitude, own.tracker.harmonics, own.tracker.scratch);
    // Has to come before note_voicing, which counts these flags, and before find_main_region,
    // which overwrites the work space they lie in.
    std::copy_n(own.tracker.harmonics, kWindBins, wind.secondHarmonics);
    const bool voiced = note_voicing(*state, harmonics);

    find_main_region(*state, main_magnitude, second_magnitude, harmonics, own);
    find_region(*state, wind.second, second_magnitude, main_magnitude, wind.secondHarmonics, own);
    drop_regions_without_rumble(wind);
    trim_regions(wind, voiced, state->frames, own);

    // Comes last because it needs the final windyBins and slopeFrames. The added flags therefore
    // protect bins in the repair, but have no say in this frame's voicing or regions.
    if (a_voice_may_hide_in_the_wind(wind)) {
        flag_lasting_slopes(wind, harmonics);
    }
    wind.incoherent = wind_is_incoherent(wind);
}

// Wind seldom hits both microphones alike. Where the main one has more of it, its bins are
// replaced by the second one's; when it has wind nearly everywhere, its whole spectrum is.
//
// Levels are AudioCommonCalcSpecDb's, 30 dB above the dBFS of a white noise.
#include <algorithm>

#include "algo/common/counters.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

constexpr TmnrBins kAllBins = {0, kWindBins - 1};
constexpr int16_t kHarmonicTopBin = 16;
constexpr int kVoicedHarmonics = 6;
constexpr int kSumShift = 6;

// A region has its root below 310 Hz, and a weak one must fill that.
constexpr TmnrBins kRootBins = {0, 9};
constexpr int kFullRootBins = 6;
constexpr int32_t kWeakDbQ15 = db_q15(-30);

// Sizes of regions, in bins.
constexpr int kRegionBins = 11;
constexpr int kWideRegionBins = 33;
constexpr int kComparedRegionBins = 10;
constexpr int kFullRegionBins = 100;
constexpr int kOneSidedRegionBins = 97;
constexpr int kLeastWindBins = 6;

constexpr int32_t kDeadDbQ15 = db_q15(-50);
constexpr int32_t kShelteredDbQ15 = db_q15(-40);
constexpr int32_t kStrongDbQ15 = db_q15(-20);
constexpr int32_t kStormDbQ15 = db_q15(-6);

// A bin that has been on a steep flank for so many frames belongs to a harmonic.
constexpr int kFirstFlankBin = 6;
constexpr int16_t kFlankFrames = 3;

// The gain of a bin that stands in.
constexpr int32_t kLeastStandInQ15 = q15(0.01);
constexpr int32_t kMostStandInQ15 = qn(1, 15);
constexpr int32_t kMostHarmonicStandInQ15 = qn(4, 15);

// The longer the second microphone has stood in, the less wind keeps it there.
constexpr int16_t kHoldFrames = 5;
constexpr int16_t kRecentHoldFrames = 3;
constexpr int16_t kSettledFrames = 10;
constexpr int kLowestLeastBins = 50;

struct Work {
    int32_t levelsDbQ15[kTmnrBinWords];
    int16_t decision[kWindBins + 1];
    int16_t mainWind[kWindBins];
    int16_t secondWind[kWindBins];
    WindDecisionWork rise;
    WindDeltaYWork slope;
};
static_assert(sizeof(Work) <= kTmnrScratchBytes);

struct Microphone {
    TmnrWindRegion& region;
    const int32_t* magnitudes;
    int16_t* harmonics;

    int region_bins() const { return tmnr_sum(region.bins, kAllBins); }
    int harmonic_bins() const { return tmnr_sum(harmonics, kAllBins); }
    WindLevelHistory history() const { return {region.levelsDbQ15[0], region.levelsDbQ15[1], region.levelsDbQ15[2]}; }
};

struct Gust {
    AudioTmnrState& state;
    Microphone main;
    Microphone second;
    Work& work;

    int8_t voiced() const { return state.wind.voicing[kWindVoicedNow]; }
    bool incoherent(int k) const { return state.perBin.coherenceQ15[k] < kLeastCoherentQ15; }
    bool windy(int k) const { return main.region.bins[k] != 0 && incoherent(k); }
};

// ---- Where is wind? ----

void note_voicing(Gust& g)
{
    int flagged = 0;
    for (int k = 0; k < kWindBins; ++k) {
        flagged += g.main.harmonics[k] | g.second.harmonics[k];
    }
    int8_t* const voicing = g.state.wind.voicing;
    voicing[kWindVoicedBeforeLast] = voicing[kWindVoicedLast];
    voicing[kWindVoicedLast] = voicing[kWindVoicedNow];
    voicing[kWindVoicedNow] = g.state.pitch.voicingQ15 > kTmnrVoicedQ15 || flagged >= kVoicedHarmonics ? 1 : 0;
}

// `burst` may be null.
void find_region(Gust& g, const Microphone& mic, const Microphone& other, int16_t* burst)
{
    const AudioTmnrState& state = g.state;
    const TmnrSettings& settings = state.settings;
    const bool with_burst = burst != nullptr && tmnr_has(state, kTmnrBurst);
    TmnrWindRegion& region = mic.region;
    const WindLevelHistory history = mic.history();
    AudioCommonVec20xlog10q64(g.work.levelsDbQ15, mic.magnitudes, (with_burst ? state.bins : kWindBins) + 1);
    AudioCommonWnRegionDecision(g.work.levelsDbQ15, &history, g.work.decision, kHarmonicTopBin, state.bins, region.last,
                                mic.harmonics, g.voiced(), burst, settings.burstRiseDbQ15, settings.windRiseDbQ15,
                                with_burst, state.rateFlag, &g.work.rise);
    AudioCommonWnRegionAdjust(settings.windRegionType, state.perBin.noise, mic.magnitudes, other.magnitudes,
                              g.work.decision, state.wind.voicing, region.lastDecision, region.last, region.beforeLast,
                              region.bins, mic.harmonics, g.voiced(), nullptr);
    AudioCommonCalcSpecDb(&region.levelDbQ15, state.frames, mic.magnitudes, 0);
}

void find_burst(Gust& g, const AudioCommonState& common, int16_t* burst)
{
    AudioTmnrState& state = g.state;
    int16_t* samples = nullptr;
    if (common.rateIndex != kRateIndex32k) {
        const int n = state.frameLength;
        samples = state.burst.samples;
        std::copy(samples + n, samples + 3 * n, samples);
        std::copy_n(common.mic[0].frame, n, samples + 2 * n);
    }
    TMNR_BurstNoiseDetect(&state, burst, samples, g.main.magnitudes, state.wind.voicing);
}

void prune_regions(Gust& g)
{
    TmnrWindState& wind = g.state.wind;
    const int root_bins = tmnr_sum(wind.main.bins, kRootBins);
    if (root_bins == 0 || (root_bins < kFullRootBins && wind.main.levelDbQ15 < kWeakDbQ15)) {
        std::ranges::fill(wind.main.bins, int16_t{0});
    }
    if (tmnr_sum(wind.second.bins, kRootBins) == 0) {
        std::ranges::fill(wind.second.bins, int16_t{0});
    }
    wind.holdFrames = wind.active == 1 ? kHoldFrames : sat16(std::max(wind.holdFrames - 1, 0));
    AudioCommonWnRegiondelete(g.work.mainWind, g.work.secondWind, wind.main.bins, wind.second.bins, g.voiced(),
                              wind.holdFrames, g.state.perBin.coherenceQ15, kWindBins);
    const WindLevelHistory history = g.main.history();
    AudioCommonDeltaYcalc(wind.voicing, wind.persistence, wind.lastSteep, wind.lastConfirmed, wind.main.bins, &history,
                          g.state.frames, &g.work.slope, 0);
}

// ---- Which microphone is the better one? ----

// Wind hides the pitch, but not the harmonics' flanks. Returns false where there is too little
// wind for that, or only wind.
bool flag_flanks(Gust& g)
{
    const int main_bins = g.main.region_bins();
    const bool only_wind = main_bins >= kFullRegionBins && g.second.region.levelDbQ15 <= kShelteredDbQ15 &&
                           g.second.region_bins() < kRegionBins;
    if (main_bins < kRegionBins || only_wind) {
        return false;
    }
    for (int k = kFirstFlankBin; k < kWindBins; ++k) {
        g.main.harmonics[k] |= g.state.wind.persistence[k] >= kFlankFrames ? 1 : 0;
    }
    return true;
}

// Compares the two in the second one's region. Unless both have much wind, its bins of
// nothing but wind count for no more than the main one's.
bool second_is_as_windy(Gust& g, bool both_windy)
{
    int64_t main_sum = 0;
    int64_t second_sum = 0;
    for (int k = 0; k < kWindBins; ++k) {
        if (g.second.region.bins[k] == 0) {
            continue;
        }
        const bool in_full = both_windy || g.main.harmonics[k] != 0 || g.second.harmonics[k] != 0 || !g.incoherent(k);
        const int32_t second = g.second.magnitudes[k];
        main_sum += g.main.magnitudes[k] >> kSumShift;
        second_sum += (in_full ? second : std::min(g.main.magnitudes[k], second)) >> kSumShift;
    }
    return second_sum >= main_sum && g.second.region_bins() >= kComparedRegionBins;
}

// ---- Standing in ----

void replace_bins(const Gust& g, int32_t* main, const int32_t* second, int16_t* replaced)
{
    const bool one_sided = g.second.region.levelDbQ15 < kShelteredDbQ15 && g.main.region.levelDbQ15 > kStrongDbQ15 &&
                           g.main.region_bins() >= kOneSidedRegionBins && g.main.harmonic_bins() == 0 &&
                           g.second.harmonic_bins() == 0;
    for (int k = 0; k < kWindBins; ++k) {
        const bool hidden_harmonic = g.second.harmonics[k] != 0;
        if (g.main.region.bins[k] == 0 || g.main.harmonics[k] != 0 ||
            !(one_sided || hidden_harmonic || g.incoherent(k))) {
            continue;
        }
        // The second microphone hears the talker more weakly, so its harmonics may be raised.
        const int32_t gain_q15 =
            std::clamp(divide_q(g.main.magnitudes[k], g.second.magnitudes[k], 15), kLeastStandInQ15,
                       hidden_harmonic ? kMostHarmonicStandInQ15 : kMostStandInQ15);
        main[2 * k] = scale_q15(second[2 * k], gain_q15);
        main[2 * k + 1] = scale_q15(second[2 * k + 1], gain_q15);
        replaced[k] = 1;
    }
}

int windy_bins(const Gust& g)
{
    int count = 0;
    for (int k = 0; k < kWindBins; ++k) {
        count += g.windy(k) ? 1 : 0;
    }
    return count;
}

// A voice keeps the main microphone, unless the second has only just stood in.
bool main_is_lost(const Gust& g)
{
    const TmnrWindState& wind = g.state.wind;
    const bool voice = g.voiced() == 1 || (g.main.harmonic_bins() > 0 && wind.main.levelDbQ15 <= kStormDbQ15);
    return g.main.region_bins() > std::max<int>(wind.leastBins, g.second.region_bins()) &&
           !(voice && wind.holdFrames < kRecentHoldFrames);
}

void stand_in(Gust& g, int32_t* main, const int32_t* second)
{
    TmnrWindState& wind = g.state.wind;
    wind.active = 1;
    count_up(wind.activeFrames);
    if (wind.activeFrames > kSettledFrames) {
        wind.leastBins = sat16(std::max({kLowestLeastBins, wind.leastBins - 1, g.second.region_bins()}));
    }
    std::copy_n(second, g.state.fftLength + 1, main);
}

void stand_down(TmnrWindState& wind)
{
    wind.active = wind.activeFrames = 0;
    wind.leastBins = kTmnrFirstWindBins;
}

}  // namespace

void TMNR_WNR_Process(AudioTmnrState* state, const AudioCommonState* common, int32_t* main, const int32_t* second,
                      const int32_t* main_magnitudes, const int32_t* second_magnitudes, int16_t* harmonics,
                      int16_t* pitch, int16_t* replaced, int16_t* burst, int16_t* second_harmonics, int32_t* work)
{
    std::fill_n(replaced, kWindBins, int16_t{0});
    *pitch = tmnr_track_pitch(*state, 0, main_magnitudes, harmonics, work);
    tmnr_track_pitch(*state, 1, second_magnitudes, second_harmonics, work);

    Gust g = {*state,
              {state->wind.main, main_magnitudes, harmonics},
              {state->wind.second, second_magnitudes, second_harmonics},
              *reinterpret_cast<Work*>(work)};
    note_voicing(g);
    find_region(g, g.main, g.second, burst);
    find_region(g, g.second, g.main, nullptr);
    if (tmnr_has(*state, kTmnrBurst)) {
        find_burst(g, *common, burst);
    }
    prune_regions(g);

    const bool both_windy = flag_flanks(g) && g.second.region_bins() >= kWideRegionBins;
    const bool second_helps = !second_is_as_windy(g, both_windy) && g.second.region.levelDbQ15 > kDeadDbQ15;
    if (second_helps && windy_bins(g) >= kLeastWindBins) {
        replace_bins(g, main, second, replaced);
    }
    if (second_helps && main_is_lost(g)) {
        stand_in(g, main, second);
    } else {
        stand_down(state->wind);
    }
}

// Handsets are tested for double talk with a comb of tones that is switched on and off
// every 390 ms. When the microphone has had that rhythm for over two seconds while the far
// end was quiet, its spectral lines are counted for a second; if they are the comb's, the
// post filter stands back once the far end begins.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// Frames.
constexpr int kLongestPause = 20;
constexpr int kLongestPulse = 35;
constexpr int kShortestCycle = 37;
constexpr int kLongestCycle = 41;
constexpr int kSteadyCadence = 230;
constexpr int kPeakWindow = 100;
constexpr int kPersistent = 80;

constexpr int64_t kLeastPeakPower = 1000000000;
constexpr int kUsualLeastLines = 13;
constexpr int kMostLines = 21;

void count_peaks(AecCadence& cadence, const int32_t* mic)
{
    for (int k = 1; k < kAecToneBins; ++k) {
        if (power_at(mic, k) > std::max({kLeastPeakPower, power_at(mic, k - 1), power_at(mic, k + 1)})) {
            count_up(cadence.peakCounts[k]);
        }
    }
}

void judge_peaks(AudioAecState& state)
{
    AecCadence& cadence = state.cadence;
    const auto lines = std::ranges::count_if(cadence.peakCounts, [](int16_t frames) { return frames > kPersistent; });
    const int least = state.tuning.dtdPeakMin != 0 ? state.tuning.dtdPeakMin : kUsualLeastLines;
    if (lines > least && lines <= kMostLines) {
        state.post.dtWindowOn = 1;
    }
    std::ranges::fill(cadence.peakCounts, 0);
    cadence.peakWindowFlag = kAecPeaksIdle;
}

}  // namespace

void AecDtdtcForMode(AudioAecState* state)
{
    AecCadence& c = state->cadence;
    const int far_threshold_db = state->thresholds.toneFarEndDbQ8 >> (hands_free(*state) ? 0 : 1);
    c.farActiveRun = state->refFrameDb > far_threshold_db ? add16(c.farActiveRun, 1) : int16_t{0};

    count_up(state->micFrameDb > state->thresholds.tonePulseDbQ8 ? c.micActiveRun : c.micQuietRun);
    if (c.micActiveRun == 1) {
        c.lastQuietLen = c.micQuietRun;
        c.micQuietRun = 0;
        c.cycleLen = add16(c.lastQuietLen, c.lastActiveLen);
    }
}

void AecDtdtcForNum(AudioAecState* state)
{
    AecCadence& c = state->cadence;
    if (std::max(c.micQuietRun, c.lastQuietLen) > kLongestPause ||
        std::max(c.micActiveRun, c.lastActiveLen) > kLongestPulse) {
        c.cycleLen = 0;
    }
    if (c.micQuietRun == 1) {
        c.lastActiveLen = c.micActiveRun;
        c.micActiveRun = 0;
    }
    const bool in_rhythm = c.cycleLen >= kShortestCycle && c.cycleLen <= kLongestCycle && c.farActiveRun == 0;
    c.cadenceCount = in_rhythm ? add16(c.cadenceCount, 1) : int16_t{0};

    if (c.cadenceCount > kSteadyCadence && c.micActiveRun > 1 && c.peakWindowStart == 0) {
        c.peakWindowFlag = kAecPeaksCollecting;
        c.peakWindowStart = state->frameCount;
    }
    if (c.peakWindowFlag == kAecPeaksCollecting && state->frameCount > add32(c.peakWindowStart, kPeakWindow)) {
        c.peakWindowFlag = kAecPeaksComplete;
        c.peakWindowStart = 0;
    }
}

void AecDtdtc(AudioAecState* state, const int32_t* mic)
{
    AecDtdtcForMode(state);
    AecDtdtcForNum(state);
    if (state->cadence.peakWindowFlag == kAecPeaksCollecting) {
        count_peaks(state->cadence, mic);
    } else if (state->cadence.peakWindowFlag == kAecPeaksComplete) {
        judge_peaks(*state);
    }
}

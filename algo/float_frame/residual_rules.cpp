/*
 * Turns measured levels, coherences and frame counts into memories, hold times and factors for the
 * residual echo estimate, and zeroes gains above a voice band that is shut. The functions keep no
 * state: the caller passes in counters and earlier values and stores what comes back.
 */
#include "algo/float_frame/residual_rules.h"

#include "algo/common/counters.h"

namespace float_frame {
namespace {

struct Resemblance {
    float bestWindow;  // the best window's coherence is above this,
    int bins;          // or more than so many bins resemble the echo
    int holdFrames;
};
// Strictest grade first, since the first match wins: a window of 0.22 with 10 bins misses the
// first row and holds for 20 frames.
constexpr Resemblance kResemblances[] = {{0.25f, 40, 30}, {0.2f, 30, 20}, {0.15f, 20, 10}};

// ---- Learning the ratios ----
constexpr int kYoungRatioFrames = 10;
constexpr float kSurelyEchoDb = -30.0f;  // stands in for learntMicDb while that is young
constexpr float kCautiousMemory = 0.98f;
constexpr float kUsualMemory = 0.9f;
constexpr float kSuspectRiseDb = 3.0f;  // of outDb: may be the near talker
constexpr float kNearTalkRiseDb = 5.0f;

// ---- Factors ----
constexpr float kHarmlessEchoDb = 35.0f;
constexpr float kFactorPerEchoDb = 0.2f;
constexpr float kGoodErleDb = 10.0f;
constexpr float kFactorAtNoErle = 5.0f;
constexpr float kFactorPerErleDb = 0.4f;
constexpr float kOnsetFactor = 2.0f;
constexpr int kLeastOnsetFrames = 2;

constexpr float kShutGain = 0.05f;

}  // namespace

float next_room_memory(float memory, int16_t& dry_frames, int16_t& live_frames)
{
    // Read before the countdown, so a hold of 1 still counts in this frame.
    const bool dry = dry_frames > 0;
    const bool live = live_frames > 0;
    count_down(dry_frames);
    count_down(live_frames);
    if (dry != live) {
        return dry ? kDryRoomMemory : kLiveRoomMemory;
    }
    // The exact comparison works because the caller hands back one of these constants unchanged. A
    // dry room thus returns by 0.6, 0.7, 0.8, a live one straight from 0.9 to 0.8.
    return memory == kDryRoomMemory ? kLeavingDryRoomMemory : kUsualRoomMemory;
}

int resemblance_hold_frames(float best_window, int bins)
{
    for (const Resemblance& grade : kResemblances) {
        if (best_window > grade.bestWindow || bins > grade.bins) {
            return grade.holdFrames;
        }
    }
    return 0;
}

bool too_quiet_for_near_talk(const RatioLevels& levels, int32_t learnt_frames)
{
    return levels.micDb < (learnt_frames >= kYoungRatioFrames ? levels.learntMicDb : kSurelyEchoDb);
}

float wary_ratio_memory(const RatioLevels& levels, int32_t learnt_frames)
{
    if (learnt_frames <= kYoungRatioFrames) {
        // A memory of 0 lets the first frame replace whatever the ratio held.
        return learnt_frames == 0 ? 0.0f : kUsualMemory;
    }
    if (levels.micDb < levels.learntMicDb) {
        return kQuickRatioMemory;
    }
    const float rise_db = levels.outDb - levels.learntOutDb;
    return rise_db > kNearTalkRiseDb ? kFrozenRatioMemory : rise_db > kSuspectRiseDb ? kCautiousMemory : kUsualMemory;
}

float band_factor(float usual_echo_db)
{
    // Exceeds 1 only above 40 dB; 45 dB gives 0.2 * 10 = 2.
    return std::max(kFactorPerEchoDb * (usual_echo_db - kHarmlessEchoDb), 1.0f);
}

float factor_for_echo_alone(float erle_db, int onset_hold_frames)
{
    if (erle_db < kGoodErleDb) {
        // Falls to 1 just at 10 dB, so there is no jump there; 5 dB gives 5 - 2 = 3.
        return std::max(kFactorAtNoErle - kFactorPerErleDb * erle_db, 1.0f);
    }
    return onset_hold_frames >= kLeastOnsetFrames ? kOnsetFactor : 1.0f;
}

void cut_above_shut_voice(float* gains, int first, int last, int bins)
{
    // A quarter of the band, rounded to the nearest bin: 40 bins give 42 / 4 = 10.
    const int long_run = (last - first + 1 + 2) / 4;
    int shut = 0;
    int run = 0;
    int cut = bins - 1;
    for (int k = first; k <= last && k < bins; ++k) {
        if (gains[k] < kShutGain) {
            ++shut;
            ++run;
        } else if (run < long_run) {
            run = 0;
        } else {
            // The run is not reset here, so each later open bin moves the cut up to itself. With
            // bins 4 to 43, shut but for 34, the cut is 34 and everything from there on becomes 0.
            cut = k;
        }
    }
    if (shut > last / 2 && run > long_run) {
        std::fill(gains + std::min(cut, last), gains + bins, 0.0f);
    }
}

}  // namespace float_frame

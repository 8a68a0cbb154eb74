// What holds the AGC back: the noise that its gain would lift, and clicks in a silent line.
#include "algo/chain_fixed/level/agc_state.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace fixed_agc {
namespace {

// Weights of a new frame.
constexpr int kPauseSmoothingQ10 = 51;
// At 5/1024 a frame, the smoothed noise needs about 205 frames to cover 63% of a step; the limit,
// at 11/1024, needs about 93.
constexpr int kNoiseSmoothingQ10 = 5;
constexpr int kLimitSmoothingQ10 = 11;

constexpr int32_t kClickFloor = 33;  // the amplitude of -60 dB
constexpr int kQuietFramesBeforeClick = 20;

// The sum keeps ten extra fraction bits for the caller to shift out. 64 bits hold the product of a
// 32-bit level and 1024.
int64_t mixed_q10(int64_t old, int64_t fresh, int weight_q10)
{
    return (1024 - weight_q10) * old + weight_q10 * fresh;
}

// Rounds down, so a fall reaches its goal but a rise stops just short: at weight 5, a remaining
// rise of 204 gives 1020 >> 10 = 0, and the value rests 0.2 dB low.
int32_t smoothed(int32_t old, int32_t fresh, int weight_q10)
{
    return sat32(mixed_q10(old, fresh, weight_q10) >> 10);
}

void measure_pause(AudioAgcState& s)
{
    const auto follow = [](int32_t old, int32_t fresh) {
        return sat32(shr_round64(mixed_q10(old, fresh, kPauseSmoothingQ10), 10));
    };
    const int32_t output_db_q10 = add32(s.levelDbQ10, s.mainGainDbQ10);
    s.pauseOutputDbQ10 = follow(s.pauseOutputDbQ10, output_db_q10);
    s.boostedPauseOutputDbQ10 = follow(s.boostedPauseOutputDbQ10, add32(output_db_q10, s.boostDbQ10));
}

// Takes a frame's noise into the line, and reads off the limit: `quiet_db_q10` up to the lower knee, nothing
// from the upper one.
int32_t limit_in_noise(NoiseLine& line, int32_t noise_db_q10, int32_t slope_db_q10, int32_t quiet_db_q10,
                       const AudioAgcTuning& tuning)
{
    // Each call takes the noise in once more, so the boost's line, read twice a frame, follows
    // about twice as fast as the main gain's.
    line.noiseDbQ10 = smoothed(line.noiseDbQ10, noise_db_q10, kNoiseSmoothingQ10);
    if (line.noiseDbQ10 > tuning.upperNoiseKneeDb * kOneDbQ10) {
        return 0;
    }
    if (line.noiseDbQ10 > tuning.lowerNoiseKneeDb * kOneDbQ10) {
        // This is slope * (noise - upper knee). With a slope of -410, an upper knee of -50 dB and
        // noise at -60 dB (-61440), it gives 24600 - 20500 = 4100, about 4 dB.
        return sat32(((int64_t{slope_db_q10} * line.noiseDbQ10) >> 10) -
                     int64_t{slope_db_q10} * tuning.upperNoiseKneeDb);
    }
    return quiet_db_q10;
}

void limit_main_gain(AudioAgcState& s, int32_t noise_db_q10)
{
    NoiseLine& line = s.maxGainLine;
    if (s.tuning.maxGainFollowsNoise && line.slopeDbQ10 < 0) {
        const int32_t whole_db_q10 = s.tuning.maxGainQuarterDb * kQuarterDbQ10;
        const int32_t limit_db_q10 = limit_in_noise(line, noise_db_q10, line.slopeDbQ10, whole_db_q10, s.tuning);
        s.maxGainDbQ10 = smoothed(s.maxGainDbQ10, limit_db_q10, kLimitSmoothingQ10);
    }
}

// Twice in each frame: along the line of the parameters, then along one from the limit so far, which a
// whisper lifts to its whole value.
void limit_boost(AudioAgcState& s, int32_t noise_db_q10, bool soft_talker)
{
    const AudioAgcTuning& tuning = s.tuning;
    NoiseLine& line = s.maxBoostLine;
    const int32_t whole_db_q10 = tuning.maxBoostQuarterDb * kQuarterDbQ10;
    const bool follows_noise = tuning.boostFollowsNoise && line.slopeDbQ10 < 0;
    if (follows_noise) {
        const int32_t limit_db_q10 = limit_in_noise(line, noise_db_q10, line.slopeDbQ10, whole_db_q10, tuning);
        s.maxBoostDbQ10 = smoothed(s.maxBoostDbQ10, limit_db_q10, kLimitSmoothingQ10);
    }
    int32_t top_db_q10 = tuning.whisperEase != 0 && soft_talker ? whole_db_q10 : s.maxBoostDbQ10;
    if (follows_noise) {
        // Runs only with a negative slope in the line, which needs the lower knee below the upper
        // one, so the divisor is not zero.
        const int32_t slope_db_q10 = divide_q(top_db_q10, tuning.lowerNoiseKneeDb - tuning.upperNoiseKneeDb, 0);
        top_db_q10 = limit_in_noise(line, noise_db_q10, slope_db_q10, whole_db_q10, tuning);
    }
    // Without noise following or a whisper, the top is the old limit itself, and this leaves it
    // unchanged.
    s.maxBoostDbQ10 = smoothed(s.maxBoostDbQ10, top_db_q10, kLimitSmoothingQ10);
}

}  // namespace

void follow_noise(AudioAgcState& s, const AudioCommonState& common)
{
    if (!s.voice) {
        measure_pause(s);
    }
    if (s.downlink) {
        return;
    }
    // Here the main gain's limit jumps to its whole value without smoothing, while the boost's
    // limit and both noise lines stand still.
    if (common.tmnrOut.bypass != 0 && s.tuning.fullGainWhenTwoMicBypassed) {
        s.maxGainDbQ10 = s.tuning.maxGainQuarterDb * kQuarterDbQ10;
        return;
    }
    const int32_t reducer_noise_db_q10 = common.nrPower >> 5;  // from Q15
    const bool own = s.tuning.noiseFromPauses;
    // The pause levels already contain the gains, so a gain that lifts the noise towards the upper
    // knee lowers its own limit.
    limit_main_gain(s, own ? s.pauseOutputDbQ10 : reducer_noise_db_q10);
    limit_boost(s, own ? s.boostedPauseOutputDbQ10 : reducer_noise_db_q10, talker_kind(common) != kTalkerNormal);
}

void find_click(Clicks& clicks)
{
    clicks.factorQ15 = kOneQ15;
    clicks.active = false;
    const bool amid_silence =
        clicks.nextPeak < kClickFloor && clicks.lastPeak < kClickFloor && clicks.quietFrames >= kQuietFramesBeforeClick;
    if (!amid_silence) {
        // One frame at or above the floor starts the count again. In the branch below the count
        // stays as it is, so a click does not reset it.
        clicks.quietFrames = clicks.peak >= kClickFloor ? 0 : add32(clicks.quietFrames, 1);
        return;
    }
    const int32_t around = (clicks.nextPeak + clicks.lastPeak) / 2;
    if (clicks.peak > around) {
        // Neighbours of 10 and 20 give 15; a peak of 960 then gets 15/960, which is 512 in Q15.
        // The peak exceeds a mean of amplitudes, so the divisor is above zero.
        clicks.factorQ15 = divide_q(around, clicks.peak, 15);
        clicks.active = true;
    }
}

}  // namespace fixed_agc

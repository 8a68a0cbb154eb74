// What holds the AGC back: the noise that its gain would lift, and clicks in a silent line.
#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/voice/level/agc_state.h"

using namespace fix;

namespace fixed_agc {
namespace {

// Weights of a new frame.
constexpr int kPauseSmoothingQ10 = 51;
constexpr int kNoiseSmoothingQ10 = 5;
constexpr int kLimitSmoothingQ10 = 11;

constexpr int32_t kClickFloor = 33;  // the amplitude of -60 dB
constexpr int kQuietFramesBeforeClick = 20;

int64_t mixed_q10(int64_t old, int64_t fresh, int weight_q10)
{
    return (1024 - weight_q10) * old + weight_q10 * fresh;
}

int32_t smoothed(int32_t old, int32_t fresh, int weight_q10)
{
    return sat32(mixed_q10(old, fresh, weight_q10) >> 10);
}

void measure_pause(AudioAgcState& s)
{
    const auto follow = [](int32_t old, int32_t fresh) {
        return sat32(shr_round64(mixed_q10(old, fresh, kPauseSmoothingQ10), 10));
    };
    const int32_t output_db = add32(s.levelDb, s.mainGainDb);
    s.pauseOutputDb = follow(s.pauseOutputDb, output_db);
    s.boostedPauseOutputDb = follow(s.boostedPauseOutputDb, add32(output_db, s.boostDb));
}

// Takes a frame's noise into the line, and reads off the limit: `quiet_db` up to the lower knee, nothing
// from the upper one.
int32_t limit_in_noise(NoiseLine& line, int32_t noise_db, int32_t slope_db, int32_t quiet_db,
                       const AudioAgcTuning& tuning)
{
    line.noiseDb = smoothed(line.noiseDb, noise_db, kNoiseSmoothingQ10);
    if (line.noiseDb > tuning.upperNoiseKneeDb * kOneDb) {
        return 0;
    }
    if (line.noiseDb > tuning.lowerNoiseKneeDb * kOneDb) {
        return sat32(((int64_t{slope_db} * line.noiseDb) >> 10) - int64_t{slope_db} * tuning.upperNoiseKneeDb);
    }
    return quiet_db;
}

void limit_main_gain(AudioAgcState& s, int32_t noise_db)
{
    NoiseLine& line = s.maxGainLine;
    if (s.tuning.maxGainFollowsNoise && line.slopeDb < 0) {
        const int32_t whole_db = s.tuning.maxGainQuarterDb * kQuarterDb;
        const int32_t limit_db = limit_in_noise(line, noise_db, line.slopeDb, whole_db, s.tuning);
        s.maxGainDb = smoothed(s.maxGainDb, limit_db, kLimitSmoothingQ10);
    }
}

// Twice in each frame: along the line of the parameters, then along one from the limit so far, which a
// whisper lifts to its whole value.
void limit_boost(AudioAgcState& s, int32_t noise_db, bool soft_talker)
{
    const AudioAgcTuning& tuning = s.tuning;
    NoiseLine& line = s.maxBoostLine;
    const int32_t whole_db = tuning.maxBoostQuarterDb * kQuarterDb;
    const bool follows_noise = tuning.boostFollowsNoise && line.slopeDb < 0;
    if (follows_noise) {
        const int32_t limit_db = limit_in_noise(line, noise_db, line.slopeDb, whole_db, tuning);
        s.maxBoostDb = smoothed(s.maxBoostDb, limit_db, kLimitSmoothingQ10);
    }
    int32_t top_db = tuning.whisperEase != 0 && soft_talker ? whole_db : s.maxBoostDb;
    if (follows_noise) {
        const int32_t slope_db = divide_q(top_db, tuning.lowerNoiseKneeDb - tuning.upperNoiseKneeDb, 0);
        top_db = limit_in_noise(line, noise_db, slope_db, whole_db, tuning);
    }
    s.maxBoostDb = smoothed(s.maxBoostDb, top_db, kLimitSmoothingQ10);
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
    if (common.tmnrOut.bypass != 0 && s.tuning.fullGainWhenTwoMicBypassed) {
        s.maxGainDb = s.tuning.maxGainQuarterDb * kQuarterDb;
        return;
    }
    const int32_t reducer_noise_db = common.nrPower >> 5;
    const bool own = s.tuning.noiseFromPauses;
    limit_main_gain(s, own ? s.pauseOutputDb : reducer_noise_db);
    limit_boost(s, own ? s.boostedPauseOutputDb : reducer_noise_db, whisper_of(common) != kNormalSpeech);
}

void find_click(Clicks& clicks)
{
    clicks.factor_q15 = 32768;
    clicks.active = false;
    const bool amid_silence =
        clicks.nextPeak < kClickFloor && clicks.lastPeak < kClickFloor && clicks.quietFrames >= kQuietFramesBeforeClick;
    if (!amid_silence) {
        clicks.quietFrames = clicks.peak >= kClickFloor ? 0 : add32(clicks.quietFrames, 1);
        return;
    }
    const int32_t around = (clicks.nextPeak + clicks.lastPeak) / 2;
    if (clicks.peak > around) {
        clicks.factor_q15 = divide_q(around, clicks.peak, 15);
        clicks.active = true;
    }
}

}  // namespace fixed_agc

// A look at what the post filter has let through, for the next frame's judgement.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// Measures the speech-band power of the post filter's output, at once and smoothed, and from it
// calls the output quiet, near speech or unclear. That verdict and the post filter's average gain
// then feed the tracks for echo alone and double talk. Last of all the frame's statistics are
// stored as the previous frame, against which other stages measure their changes.
constexpr int32_t kOutputKeepQ31 = q31(0.7);
constexpr int16_t kClosedGainQ15 = q15(0.1);
constexpr int16_t kOpenGainQ15 = q15(0.2);
constexpr int kQuietFrames = 5;
constexpr int16_t kBelowNearSpeechDbQ8 = db_q8(8);
constexpr int16_t kAudibleDbQ8 = db_q8(20);

int64_t mean_power(const int32_t* spectrum)
{
    constexpr int kSumShift = 6;
    const int64_t sum = band_sum(kSpeechBand, kSumShift, [spectrum](int k) { return power_at(spectrum, k); });
    return ratio64(sum, kSpeechBand.count(), kSumShift);
}

// With a near talker at 60 dB the output must exceed 52 dB, and the noise must lie below both
// levels, or loud noise would pass for speech.
bool sounds_like_the_near_talker(const AudioAecState& state, int16_t output_db)
{
    const AecStatistics& s = state.stats;
    return output_db > s.nearSpeechDb - kBelowNearSpeechDbQ8 && near_level_is_known(s) &&
           band_level(state, s.noise.noisePow, kSpeechBand) < std::min(s.nearSpeechDb, output_db);
}

}  // namespace

void AecUpdateCldd(AudioAecState* state, int16_t smoothed_output_db)
{
    AecOutputJudge& output = state->output;
    // Both must hold in more than five frames running, so the sixth is the first to count as
    // quiet; one other frame starts the count again.
    const bool quiet = smoothed_output_db < 0 && state->post.postGainAvg < kClosedGainQ15;
    output.quietOutCount = quiet ? add16(output.quietOutCount, 1) : int16_t{0};
    output.quietOutState = output.quietOutCount > kQuietFrames ? kAecOutputQuiet : kAecOutputUnclear;
}

void AecSrAutoAfter2(AudioAecState* state, const int32_t* spectrum)
{
    AecOutputJudge& output = state->output;
    const int64_t power = mean_power(spectrum);
    const int16_t output_db = power_level(*state, power);
    output.outPowSmooth = blended(output.outPowSmooth, power, kOutputKeepQ31);
    AecUpdateCldd(state, power_level(*state, output.outPowSmooth));
    // Must follow AecUpdateCldd, which rewrites quietOutState in each call. The instantaneous
    // level decides here, so speech shows before the smoothed power has risen.
    if (sounds_like_the_near_talker(*state, output_db)) {
        output.quietOutState = kAecOutputIsSpeech;
    }

    const bool let_through = (state->post.postGainAvg > kOpenGainQ15 && output_db < 0) || output_db > kAudibleDbQ8;
    // A track whose flag is already on has counted this frame, and isn't fed a second time.
    AecSrlTrack2(state, output.quietOutState == kAecOutputQuiet && state->talk.stTrack.on == 0,
                 let_through && state->talk.dtTrack.on == 0);

    const AecStatistics& s = state->stats;
    // Comes last: whatever compares with the previous frame must have run by now, or it would find
    // no change.
    state->previous = {.prevCohFarMicMax = s.cohFarMicMax,
                       .prevCohFarMicMin = s.cohFarMicMin,
                       .prevFarErrDiffDb = s.farErrDiffDb,
                       .prevEchoErrDiffDb = s.echoErrDiffDb,
                       .prevErrLowDb = s.errLowDb,
                       .prevPitchLag = state->pitchLag,
                       .prevNearDb = state->nearDb};
}

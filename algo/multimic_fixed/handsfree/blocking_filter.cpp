// In loud noise the coherence tells little. A Kalman filter then learns, on the harmonics, how
// the talker reaches the main microphone from the second, and takes the talker out. What is
// left is noise as it is in this very frame, and stands in for the diffuse power.
#include "algo/fixed_frame/noise_type.h"
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

// Every bin is clamped to these limits in each frame. At a variance of 0 the gain would be 0 as
// well, and the bin would stop learning.
constexpr int32_t kLeastVarianceQ31 = q31(0.01);
constexpr int32_t kMostVarianceQ31 = q31(0.99);
constexpr int32_t kKeepResidualQ31 = q31(0.85);
constexpr int32_t kKeepProcessNoiseQ31 = q31(0.98);

// With less blocking the talker has moved, and the filter is made quick again.
constexpr int16_t kPoorBlockingDbQ8 = db_q8(5);
constexpr int32_t kRestartVarianceQ31 = q31(0.5);
constexpr int16_t kGoodBlockingDbQ8 = db_q8(10);
constexpr int32_t kKeepMeanBlockingQ31 = q31(0.9);
constexpr int32_t kKeepTalkerLevelQ31 = q31(127.0 / 128);

// The peak of the blocking follows a better frame, one a little worse, and any in which it blocks at all.
constexpr int32_t kKeepPeakIfBetterQ31 = q31(0.98);
constexpr int32_t kKeepPeakIfNearQ31 = q31(0.99);
constexpr int32_t kKeepPeakIfWorseQ31 = q31(0.999);
constexpr int16_t kNearPeakDbQ8 = db_q8(2);

constexpr int16_t kClassifierRestFrames = 40;

constexpr int kBabbleHarmonics = 5;  // bins
constexpr int kBabbleVoteFrames = 200;
constexpr int kPausesPerHarmonicInBabble = 4;  // at most
constexpr int kPausesPerHarmonicWithout = 8;   // at least
// For the residual to stand for babble: a talker who is well blocked, coherent and clearly louder.
constexpr int16_t kBabbleBlockingDbQ8 = db_q8(12);
constexpr int16_t kBabbleCoherenceQ15 = q15(0.7);
constexpr int32_t kBabbleSnrDbQ15 = db_q15(12);
constexpr int32_t kBabbleNoiseDbfsQ15 = db_q15(-31);
constexpr int kBabbleFrames = 100;
constexpr int kLingeringBabbleFrames = 10;

constexpr int32_t kTalkerLongGoneQ31 = q31(0.01);

void adapt_bin(BlockingFilter& filter, int k, const int32_t* second, const int32_t* residual)
{
    int32_t& variance_q31 = filter.varianceQ31[k];
    int64_t& residual_power = filter.residualPower[k];
    residual_power = smooth64(residual_power, power64(residual[0], residual[1]), kKeepResidualQ31);
    const int64_t uncertain_power = scale64(power64(second[0], second[1]), variance_q31);
    const Reciprocal gain(variance_q31, add64(uncertain_power, residual_power));

    const Complex64 gradient = product_with_conjugate(residual, second);
    const int32_t step_re = gain.times(gradient.re, kWeightBits);
    const int32_t step_im = gain.times(gradient.im, kWeightBits);
    filter.weightsQ28[2 * k] = add32(filter.weightsQ28[2 * k], step_re);
    filter.weightsQ28[2 * k + 1] = add32(filter.weightsQ28[2 * k + 1], step_im);

    int32_t& process_noise_q31 = filter.processNoiseQ31[k];
    variance_q31 = add32(variance_q31 - gain.times(uncertain_power, 31), process_noise_q31);
    // The weight steps are in Q28, so their power is in Q56, and a shift by 25 brings it to Q31.
    // It is blended in after the variance update, so a large step raises the variance only from
    // the next adaptation on.
    const int32_t step_power_q31 = sat32(power64(step_re, step_im) >> (2 * kWeightBits - 31));
    process_noise_q31 = blend_q31(process_noise_q31, step_power_q31, kKeepProcessNoiseQ31);
}

// The mean level of the harmonics below 2 kHz.
int16_t harmonics_db_q8(const int32_t* spectrum, const uint8_t* flags, int harmonics)
{
    // The caller passes the number of flags set below 2 kHz, which must not be 0 because the sum
    // is divided by it.
    int64_t sum = 0;
    for (int k = 0; k < kBinAt2kHz; ++k) {
        sum = add64(sum, flags[k] != 0 ? bin_power(spectrum, k) : 0);
    }
    return power_db_q8(sum / harmonics);
}

// Called only for frames with a talker and harmonics. The last value is stored whatever its sign,
// but the mean learns from positive ones alone: a mean of 10 dB and a frame of 20 dB give 11 dB.
void note_blocking(AudioMmhfState& state, int16_t frame_db_q8)
{
    Blocking& blocking = state.blocking;
    blocking.lastDbQ8 = frame_db_q8;
    if (frame_db_q8 <= 0) {
        return;
    }
    blocking.meanDbQ8 = smooth16(blocking.meanDbQ8, frame_db_q8, kKeepMeanBlockingQ31);
    if (frame_db_q8 < kPoorBlockingDbQ8) {
        // All bins are raised, not just the harmonics of this frame; a variance already above 0.5
        // stays as it is.
        for (int32_t& variance_q31 : state.blockingFilter.varianceQ31) {
            variance_q31 = std::max(variance_q31, kRestartVarianceQ31);
        }
    }
}

void follow_peak_blocking(int16_t& peak_db_q8, int16_t frame_db_q8)
{
    // The first condition that holds decides. With a peak of 12 dB, a frame of 20 dB gives 12.16,
    // one of 11 dB gives 11.99, one of 5 dB gives 11.993, and one of -1 dB changes nothing. A
    // frame without a talker arrives as 0 dB; it leaves the peak alone unless that is below 2 dB,
    // where the second case applies.
    const int32_t keep_q31 = frame_db_q8 > peak_db_q8                   ? kKeepPeakIfBetterQ31
                             : frame_db_q8 > peak_db_q8 - kNearPeakDbQ8 ? kKeepPeakIfNearQ31
                             : frame_db_q8 > 0                          ? kKeepPeakIfWorseQ31
                                                                        : kMax32;
    peak_db_q8 = smooth16(peak_db_q8, frame_db_q8, keep_q31);
}

void follow_talker_level(AudioMmhfState& state)
{
    int16_t& talker_db_q8 = state.blocking.talkerDbQ8;
    // The first frame sets the level whatever it holds, so the slow smoother doesn't have to climb
    // from its initial value. Later frames count only with a talker, harmonics and no echo.
    if (state.frames == 1) {
        talker_db_q8 = state.speech.frameDbQ8;
    } else if (state.coherence.talker == 1 && echo_free(state) && state.speech.harmonics > 0) {
        talker_db_q8 = smooth16(talker_db_q8, state.speech.frameDbQ8, kKeepTalkerLevelQ31);
    }
}

// Harmonics while the talker is silent are somebody else's.
void listen_for_babble(AudioMmhfState& state)
{
    Blocking& blocking = state.blocking;
    if (state.coherence.talker == 0 && echo_free(state) && blocking.classifier.noiseTypeOut != kNoiseStationary) {
        ++blocking.pauses;
        blocking.harmonicPauses += state.speech.harmonics >= kBabbleHarmonics ? 1 : 0;
    }
    // The vote falls at 201 pauses. More than 50 with harmonics raise the score, fewer than 25
    // lower it, and anything between leaves it alone. Both counts then start again.
    if (blocking.pauses <= kBabbleVoteFrames) {
        return;
    }
    if (blocking.harmonicPauses > blocking.pauses / kPausesPerHarmonicInBabble) {
        count_up(blocking.babbleScore);
    } else if (blocking.harmonicPauses < blocking.pauses / kPausesPerHarmonicWithout) {
        count_down(blocking.babbleScore);
    }
    blocking.pauses = blocking.harmonicPauses = 0;
}

bool talker_stands_clear_of_loud_noise(const AudioMmhfState& state)
{
    // The talker's level is in Q8 and the floors are in Q15, hence the factor of 128. A wide-band
    // level of 90 dB becomes 90 - 107.96 = -17.96 dBFS.
    const int32_t talker_dbfs_q15 = (state.blocking.talkerDbQ8 - full_scale_db_q8(is_wide(state))) * 128;
    return state.blocking.peakDbQ8 > kBabbleBlockingDbQ8 && state.coherence.windowMeanQ15 >= kBabbleCoherenceQ15 &&
           talker_dbfs_q15 - state.floors.lowerDbQ15 > kBabbleSnrDbQ15 && state.floors.upperDbQ15 > kBabbleNoiseDbfsQ15;
}

void count_babble_down(AudioMmhfState& state)
{
    Blocking& blocking = state.blocking;
    const bool babble = blocking.babbleScore > 0;
    // One frame that meets both conditions refills the counter. As take_residual_for_noise() asks
    // only whether it is above zero, the verdict outlasts frames in which the talker stands out
    // less.
    if (babble && talker_stands_clear_of_loud_noise(state)) {
        blocking.babbleFrames = kBabbleFrames;
    } else {
        count_down(blocking.babbleFrames, babble && blocking.meanDbQ8 > kGoodBlockingDbQ8 ? kLingeringBabbleFrames : 0);
    }
}

// The better the talker is blocked, the further down the residual is believed. Returns whether it is at all.
bool take_residual_for_noise(const AudioMmhfState& state, const int32_t* residual, int64_t* diffuse_power)
{
    const auto take = [&](int first, int end, int quarters) {
        for (int k = first; k < end; ++k) {
            // Takes two, three or four quarters of the residual's power. Dividing first keeps the
            // product from overflowing. Bins outside the range keep the diffuse power they came
            // with.
            diffuse_power[k] = bin_power(residual, k) / 4 * quarters;
        }
    };
    const Blocking& blocking = state.blocking;
    const int32_t talker_q31 = state.coherence.talkerShareQ31;
    const bool babble = blocking.babbleFrames > 0;
    // Without babble, a talker who holds more than half the share rules the residual out, however
    // good the blocking is.
    if (!babble && talker_q31 > kTalkerPresentQ31) {
        return false;
    }
    if (babble || blocking.meanDbQ8 > kGoodBlockingDbQ8) {
        // Half the power is taken below 1 kHz and all of it above. The range starts at 500 Hz, or
        // at bin 0 when there is babble and the talker's share is down to 0.01.
        take(babble && talker_q31 <= kTalkerLongGoneQ31 ? 0 : kBinAt500Hz, kBinAt1kHz, 2);
        take(kBinAt1kHz, state.bins(), 4);
        return true;
    }
    // Here only the peak speaks for the filter, not the mean, so the residual counts for three
    // quarters and from 1 kHz up.
    if (blocking.peakDbQ8 > kGoodBlockingDbQ8) {
        take(kBinAt1kHz, state.bins(), 3);
        return true;
    }
    return false;
}

}  // namespace

extern "C" {

void Zelvo_MMHF_FilterKalmanABF(const AudioMmhfState* state, BlockingFilter* filter, const int32_t* main,
                                const int32_t* second, const uint8_t* flags, int32_t adapt, int32_t* residual)
{
    const int last_bin = state->lastBin;
    for (int k = 0; k < last_bin; ++k) {
        filter->varianceQ31[k] = std::clamp(filter->varianceQ31[k], kLeastVarianceQ31, kMostVarianceQ31);
        // The residual uses the weights as the last frame left them. adapt_bin() then learns from
        // it, so a step first shows in the next frame's residual.
        const Complex64 talker = product(filter->weightsQ28 + 2 * k, second + 2 * k);
        residual[2 * k] = sat32(main[2 * k] - (talker.re >> kWeightBits));
        residual[2 * k + 1] = sat32(main[2 * k + 1] - (talker.im >> kWeightBits));
        if (adapt == 1 && flags[k] != 0) {
            adapt_bin(*filter, k, second + 2 * k, residual + 2 * k);
        }
    }
    residual[2 * last_bin] = residual[2 * last_bin + 1] = 0;
}

void Zelvo_MMHF_Filter(AudioMmhfState* state, const int32_t* main, const int32_t* second, const uint8_t* flags,
                       int32_t* residual)
{
    const bool talker = state->coherence.talker == 1;
    Zelvo_MMHF_FilterKalmanABF(state, &state->blockingFilter, main, second, flags, talker && echo_free(*state),
                               residual);
    const int harmonics = count_flags(flags, 0, kBinAt2kHz);
    // Zero stands for a frame in which blocking can't be measured. note_blocking() is then
    // skipped, so lastDbQ8 still holds the value of the last frame that could be.
    int16_t blocking_db_q8 = 0;
    if (talker && harmonics > 0) {
        blocking_db_q8 = sub16(harmonics_db_q8(main, flags, harmonics), harmonics_db_q8(residual, flags, harmonics));
        note_blocking(*state, blocking_db_q8);
    }
    follow_peak_blocking(state->blocking.peakDbQ8, blocking_db_q8);
}

void Zelvo_MMHF_CalcNoiseType(AudioMmhfState* state, int32_t run, const int32_t* magnitudes, int32_t bins)
{
    Blocking& blocking = state->blocking;
    // Each call without run starts the rest period anew, and the classifier judges again only once
    // it has been counted down to zero.
    if (run == 0) {
        blocking.classifierRestFrames = kClassifierRestFrames;
        return;
    }
    count_down(blocking.classifierRestFrames);
    if (blocking.classifierRestFrames == 0) {
        fixed_frame::judge_noise_type(blocking.classifier, magnitudes, bins, blocking.classifierThreshold);
    }
}

// Needs the residual and the blocking values that Zelvo_MMHF_Filter() leaves. The three followers
// come before the test for loud noise, so levels and babble votes go on in quiet frames too, while
// trust and diffuse power stay untouched there.
void Zelvo_MMHF_SR(AudioMmhfState* state, int16_t* trust_q15, const int32_t* residual, int64_t* diffuse_power)
{
    follow_talker_level(*state);
    listen_for_babble(*state);
    count_babble_down(*state);

    Blocking& blocking = state->blocking;
    if (!noise_is_loud(*state)) {
        blocking.activeQ15 = kMax16;
        return;
    }
    // With the talker gone, every bin gets full trust, whether or not the residual is taken below.
    if (state->coherence.talker == 0) {
        std::fill_n(trust_q15, state->bins(), kMax16);
    }
    // The order matters: take_residual_for_noise() overwrites the diffuse power, so it may run
    // only after blocking and echo have passed.
    const bool taken =
        blocking.lastDbQ8 > 0 && echo_free(*state) && take_residual_for_noise(*state, residual, diffuse_power);
    blocking.activeQ15 = taken ? kMax16 : 0;
}

}  // extern "C"

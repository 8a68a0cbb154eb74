// Follows the noise that the reducer leaves. The floor of each Bark band is quick to
// fall and slow to rise, and stands still during speech and echo.
#include <algorithm>
#include <span>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/comfort_noise/fmp_state.h"
#include "algo/nr_fixed/shared/bin_math.h"

using namespace fix;
using namespace per_bin;

// Edges are bin numbers. Bins are 31.25 Hz wide at both rates (8000 / 256 and 16000 / 512), so the
// first 18 edges agree. The last edge is the number of bins, 129 or 257, and so each bin belongs
// to exactly one band.
const std::array<int16_t, kFmpNarrowBands + 1> g_audioFmpBarkBandTab8K = {0,  3,  6,  9,  12, 16, 20,  24,  29, 34,
                                                                          40, 47, 55, 64, 74, 86, 100, 118, 129};
const std::array<int16_t, kFmpWideBands + 1> g_audioFmpBarkBandTab16K = {
    0, 3, 6, 9, 12, 16, 20, 24, 29, 34, 40, 47, 55, 64, 74, 86, 100, 118, 140, 169, 204, 257};

namespace {

// Echo: more bins than this are empty or halved; [behind ANR][band index].
constexpr int kMostEchoBins[2][2] = {{12, 25}, {19, 33}};
// On the 2^8 scale, so a bin is empty when |X| is below about 0.78.
constexpr int32_t kEmptyMagnitude = 200;
// The bins over which the canceller's loss is summed.
constexpr int kFirstComparedBin = 8;
constexpr int kTopBinsLeftOutBehindAnr = 15;

// The start, in frames.
constexpr uint32_t kAveragedFrames = 4;
constexpr uint32_t kGuessedFrames = 9;
constexpr int kFirstGuessBin = 10;
// Stretches start at bins 10, 60, 110 and 160. The narrow state uses the first two, which end at
// bin 108 of its 129.
constexpr int kGuessStretchBins = 50;  // the last of each doesn't count
constexpr int32_t kLeastGuess = 1000;  // magnitudes
constexpr int32_t kMostGuess = 8000;

// Rising. A band twice its floor is taken for speech until it has stayed there for 40 frames.
constexpr uint32_t kRiseAfterFrame = 250;
constexpr int kPauseFramesForRise = 3;
constexpr int kMostRiseFrames = 100;
constexpr int32_t kLouderStep = 5;
constexpr int32_t kLouderScoreOfNoise = 200;
constexpr int32_t kRiseKeepQ31 = q15(0.95) << 16;
constexpr int32_t kRiseTakeQ31 = q15(0.05) << 16;
// Room to rise for a floor that has reached 0; four times 0 alone would hold it there for good.
constexpr int32_t kRiseFromZero = 1024;

// Falling, after so many frames below the floor.
constexpr int32_t kQuieterFramesForHalving = 8;
constexpr int32_t kQuieterFramesForDescent = 1;
constexpr int32_t kDescentFramesAfterHold = 3;
constexpr int32_t kDescentKeepQ31 = q15(0.7) << 16;
constexpr int32_t kDescentTakeQ31 = q15(0.3) << 16;

constexpr int kUpperRiseShift = 5;  // 1/32 of the way each frame

// The published levels.
constexpr int32_t kLevelTakeQ31 = 0x3eb88000;  // 0.49
constexpr int kLevelFractionBits = 7;
constexpr int32_t kDb32768Q15 = 1479623;  // 10 log10(32768)

// Rounds each half; ANR rounds once.
int32_t halfway(int32_t a, int32_t b)
{
    // Halving before the addition keeps the sum in 32 bits. Two odd inputs both round up: 3 and 5
    // give 2 + 3 = 5, not 4.
    return add32(shr_round32(a, 1), shr_round32(b, 1));
}

// Brings all spectra to one scale, whatever their exponents. Behind ANR the microphone's spectrum
// is the reference and also gives the weighted speech; otherwise `weightedSpeech` is left as it
// was and must not be read.
void measure_magnitudes(AudioFmpState& state, const AudioCommonState& common, AudioFmpStruPara& para)
{
    AudioFmpCalcEngAndMag(para.aecSpectrum, nullptr, para.aecMagnitude, common.aecOutExp, &para);
    AudioFmpCalcEngAndMag(para.nrSpectrum, nullptr, para.nrMagnitude, common.nrOutExp, &para);
    if (state.anrOn != 0) {
        AudioFmpCalcEngAndMag(common.mic[0].spectrum, nullptr, para.referenceMagnitude, common.mic[0].exponent, &para);
        AudioFmpGetNrMag(fmp_bins(state), common.fmpWork.nrGainQ15, para.referenceMagnitude,
                         fmp_tracks(state).weightedSpeech);
    } else {
        std::copy_n(para.nrMagnitude, fmp_bins(state), para.referenceMagnitude);
    }
}

// The order is the precedence. The reducer's noise flag comes first, then echo and a large loss in
// the canceller may add a hold. ANR's `anrWord` may lift any of these, and a voiced frame sets the
// hold again, whatever came before.
void decide_hold(const AudioFmpState& state, const AudioCommonState& common, AudioFmpStruPara& para)
{
    const bool behind_anr = state.anrOn != 0;
    para.hold = common.exchangeWords.noiseFlag == 0 ? 1 : 0;
    // Must precede the next call, which turns `para.echo` into a hold.
    para.echo = AudioFmpJudgeEchoAera(&state, para.aecMagnitude, para.referenceMagnitude);
    AudioFmpReviseFrameVad(&state, &para, state.fftLength / 2 - (behind_anr ? kTopBinsLeftOutBehindAnr : 0),
                           state.anrOn);
    if (behind_anr && common.exchangeWords.noiseFlag == 1 && common.anrWord == 1) {
        // Lifts only the hold. `para.echo` stays 1 and still clears the band counters later in the
        // frame.
        para.hold = 0;
    }
    if (behind_anr && common.exchangeWords.voicedCount >= 1) {
        para.hold = 1;
    }
}

// In frames 1 to 4 without echo each floor goes halfway to its band. From 0, a steady band of 1600
// gives 800, 1200, 1400 and 1500. Frames 5 to 9, and earlier ones with echo, put one flat guess in
// all bands instead. After that only the rise and fall rules move the floor.
void start_floor(AudioFmpState& state, const AudioFmpStruPara& para, const int32_t* bands)
{
    if (para.echo == 0 && state.frames <= kAveragedFrames) {
        AudioFmpFirstEstimateNoise(&state, bands, state.bandCount);
    } else if (state.frames <= kGuessedFrames) {
        AudioFmpInitalNoise(&state, para.nrMagnitude, state.bandCount);
    }
}

void compare_bands_with_floor(AudioFmpState& state, const AudioFmpStruPara& para, const int32_t* bands)
{
    // Behind ANR an echo frame says nothing about the noise, so the runs start again. Without a
    // run of quieter frames neither the halving nor the descent can act.
    if (state.anrOn != 0 && para.echo != 0) {
        const FmpTracks tracks = fmp_tracks(state);
        std::fill_n(tracks.louderScore, state.bandCount, 0);
        std::fill_n(tracks.quieterFrames, state.bandCount, 0);
        return;
    }
    AudioFmpCalcBandSpeechVad(&state, bands);
    AudioFmpCalcBandNoiseVad(&state, bands);
    AudioFmpSmoothFloorNoise(&state, bands);
}

// Moves the floor only downwards, and only in bands where speech is weaker. With a pull-down of 31
// the speech weighs 32 / 128, so a floor of 9000 over speech of 1000 becomes 7000. The products
// are 64-bit because 128 times a large magnitude would not fit in 32.
void pull_floor_down(AudioFmpState& state, const int32_t* speech_magnitude)
{
    int32_t speech[kFmpWideBands];
    AudioFmpCalcBandMag(&state, speech_magnitude, state.bandCount, speech);
    int32_t* const floor = fmp_tracks(state).floor;
    const int64_t pull_q7 = state.pullDown + 1;
    for (int band = 0; band < state.bandCount; ++band) {
        if (speech[band] < floor[band]) {
            floor[band] = static_cast<int32_t>(((128 - pull_q7) * floor[band] + pull_q7 * speech[band]) >> 7);
        }
    }
}

// `power` holds the smoothed value of the frames before and takes the new one, so it must be kept
// in the state and passed once a frame. The last bin, at half the sampling rate, is left out.
int32_t smoothed_level_db_q15(const AudioFmpState& state, const int32_t* magnitudes, int32_t* power)
{
    const int bins = state.fftLength / 2;
    AudioCommonCalcRmsQ(magnitudes, bins, bins * state.windowLength, kLevelFractionBits, kLevelTakeQ31, power);
    return AudioCommon10log10(*power) - kDb32768Q15;
}

}  // namespace

// The shift of 8 - exponent makes spectra comparable: a word of 3000 with exponent 5 counts as
// 24000, and 200 with exponent 4 as 3200.
void AudioFmpCalcEngAndMag(const int32_t* spectrum, const void* /*unused*/, int32_t* magnitudes, int16_t exponent,
                           const AudioFmpStruPara* para)
{
    AudioCommonQuickAmplitude(spectrum, static_cast<uint32_t>(para->fftLength / 2 + 1), kFmpMagnitudeBits - exponent,
                              magnitudes);
}

void AudioFmpGetNrMag(int32_t count, const int16_t* gains_q15, const int32_t* magnitudes, int32_t* out)
{
    for (int32_t k = 0; k < count; ++k) {
        out[k] = times_gain(magnitudes[k], gains_q15[k]);
    }
}

void AudioFmpCalcBandMag(const AudioFmpState* state, const int32_t* magnitudes, int32_t band_count, int32_t* bands)
{
    int32_t sums[kFmpWideBands] = {};
    int32_t widths_q15[kFmpWideBands] = {};
    // The smaller count keeps both the edge table and the local arrays within their bounds.
    const int count = std::min(band_count, state->bandCount);
    for (int band = 0; band < count; ++band) {
        const int width = state->bandEdges[band + 1] - state->bandEdges[band];
        sums[band] = sum32(magnitudes, state->bandEdges[band], state->bandEdges[band + 1]);
        // The 15 extra bits in the divisor cancel the 15 fraction bits asked of the quotient, so
        // the means keep the scale of the magnitudes.
        widths_q15[band] = width << 15;
    }
    AudioCommonVecvec2iLdivideQ(sums, widths_q15, 15, count, bands);
}

int32_t AudioFmpJudgeEchoAera(const AudioFmpState* state, const int32_t* aec_magnitude,
                              const int32_t* reference_magnitude)
{
    int echo_bins = 0;
    for (int k = 0; k < fmp_bins(*state); ++k) {
        // A bin that is both empty and halved counts once. 300 left of 601 is halved, 300 of 600
        // is not. The first test looks only at the canceller's output, so bins that were quiet
        // from the start count too.
        echo_bins += (aec_magnitude[k] < kEmptyMagnitude) | fmp_halved(aec_magnitude[k], reference_magnitude[k]);
    }
    // The limit itself is not yet echo: behind ANR at 16 kHz, 33 of the 257 bins pass and 34
    // don't.
    return echo_bins > kMostEchoBins[state->anrOn != 0][state->bandIndex] ? 1 : 0;
}

// Can set the hold but never clears it. Behind ANR the microphone must exceed twice what the
// canceller left, so 2100 against 1000 holds and 2000 doesn't. With another reducer it is enough
// that the reducer's sum is above the canceller's.
void AudioFmpReviseFrameVad(const AudioFmpState* /*state*/, AudioFmpStruPara* para, int32_t end, int32_t anr_on)
{
    const auto sum_of = [end](const int32_t* magnitudes) { return sum32(magnitudes, kFirstComparedBin, end); };
    const int32_t cancelled = sum_of(para->aecMagnitude);
    const bool much_taken =
        anr_on != 0 ? sum_of(para->referenceMagnitude) > shl32(cancelled, 1) : sum_of(para->nrMagnitude) > cancelled;
    if (much_taken || para->echo != 0) {
        para->hold = 1;
    }
}

void AudioFmpFirstEstimateNoise(AudioFmpState* state, const int32_t* bands, int32_t band_count)
{
    int32_t* const floor = fmp_tracks(*state).floor;
    for (int band = 0; band < band_count; ++band) {
        floor[band] = halfway(floor[band], bands[band]);
    }
}

// One flat guess for all bands: half the mean of the peaks of 1.5 kHz stretches.
void AudioFmpInitalNoise(AudioFmpState* state, const int32_t* nr_magnitude, int32_t band_count)
{
    const int stretches = state->bandIndex == 0 ? 2 : 4;
    int32_t peaks = 0;
    for (int i = 0; i < stretches; ++i) {
        peaks = add32(peaks, std::ranges::max(std::span(nr_magnitude + kFirstGuessBin + i * kGuessStretchBins,
                                                        kGuessStretchBins - 1)));
    }
    int32_t* const floor = fmp_tracks(*state).floor;
    // The guess is also averaged with band 0's present floor. Four peaks of 8000 give 32000 / 8 =
    // 4000, and with a floor of 2000 the result is 3000. The clamp below then makes even silence
    // start at 1000.
    const int32_t guess = add32(peaks / (2 * stretches), floor[0]) >> 1;
    std::fill_n(floor, band_count, std::clamp(guess, kLeastGuess, kMostGuess));
}

void AudioFmpCalcBandSpeechVad(AudioFmpState* state, const int32_t* bands)
{
    const FmpTracks tracks = fmp_tracks(*state);
    for (int band = 0; band < state->bandCount; ++band) {
        int32_t& score = tracks.louderScore[band];
        // One frame below twice the floor clears the score, so only an unbroken run can reach the
        // level at which a loud band is taken for noise.
        score = bands[band] < shl32(tracks.floor[band], 1) ? 0 : add32(score, kLouderStep);
    }
}

void AudioFmpCalcBandNoiseVad(AudioFmpState* state, const int32_t* bands)
{
    const FmpTracks tracks = fmp_tracks(*state);
    for (int band = 0; band < state->bandCount; ++band) {
        int32_t& frames = tracks.quieterFrames[band];
        // A band equal to its floor also ends the run.
        frames = bands[band] < tracks.floor[band] ? add32(frames, 1) : 0;
    }
}

// Acts from the ninth quieter frame in a row and again in each one after it. It doesn't look at
// the hold, so a floor that is clearly too high still sinks while rising is barred.
void AudioFmpSmoothFloorNoise(AudioFmpState* state, const int32_t* bands)
{
    const FmpTracks tracks = fmp_tracks(*state);
    for (int band = 0; band < state->bandCount; ++band) {
        if (tracks.quieterFrames[band] > kQuieterFramesForHalving) {
            tracks.floor[band] = halfway(tracks.floor[band], bands[band]);
        }
    }
}

void AudioFmpSlowRiseFloorNoise(AudioFmpState* state, const int32_t* bands, int32_t hold)
{
    // Counted before the early return, so the pause is measured from the first frame on. Rising
    // needs three frames in a row without a hold, and a frame number above 250.
    state->riseFrames = static_cast<int8_t>(hold != 0 ? 0 : std::min(state->riseFrames + 1, kMostRiseFrames));
    if (state->riseFrames < kPauseFramesForRise || state->frames <= kRiseAfterFrame) {
        return;
    }
    const FmpTracks tracks = fmp_tracks(*state);
    for (int band = 0; band < state->bandCount; ++band) {
        // Scores of 5 to 200 mean that the band may still be speech, and its floor waits. At 0 the
        // band is near its floor; above 200 it has been loud for more than 40 frames.
        if (tracks.louderScore[band] == 0 || tracks.louderScore[band] > kLouderScoreOfNoise) {
            int32_t& floor = tracks.floor[band];
            // Limits what one loud frame can do. With a floor of 1000 and a band of 20000 the
            // target is 5024, and the new floor about 950 + 251 = 1201.
            const int32_t target = std::min(bands[band], add32(shl32(floor, 2), kRiseFromZero));
            floor = add32(mul_round_q31(floor, kRiseKeepQ31), mul_round_q31(target, kRiseTakeQ31));
        }
    }
}

// Works only in the first three frames after a hold, for bands at least two frames below their
// floor, so that a floor left too high comes down quickly. From 5000 towards a band of 1000 one
// step gives 3500 + 300 = 3800.
void AudioFmpFastDescendFloorNoise(AudioFmpState* state, const int32_t* bands, int32_t hold)
{
    if (hold != 0 || state->framesSinceHold > kDescentFramesAfterHold) {
        return;
    }
    const FmpTracks tracks = fmp_tracks(*state);
    for (int band = 0; band < state->bandCount; ++band) {
        if (tracks.quieterFrames[band] > kQuieterFramesForDescent) {
            int32_t& floor = tracks.floor[band];
            floor = add32(mul_round_q31(floor, kDescentKeepQ31), mul_round_q31(bands[band], kDescentTakeQ31));
        }
    }
}

void AudioFmpInterpolateSpeechMag(AudioFmpState* state, AudioCommonState* common, const int32_t* speech_magnitude,
                                  int32_t* comfort_level)
{
    pull_floor_down(*state, speech_magnitude);

    const int32_t* const floor = fmp_tracks(*state).floor;
    for (int band = 0; band < state->bandCount; ++band) {
        for (int k = state->bandEdges[band]; k < state->bandEdges[band + 1]; ++k) {
            // The floor is flat within a band, but no bin's comfort level may exceed the speech
            // magnitude of that bin.
            comfort_level[k] = std::min(floor[band], speech_magnitude[k]);
        }
    }

    const int32_t comfort_db_q15 = smoothed_level_db_q15(*state, comfort_level, &state->comfortPower);
    const int32_t speech_db_q15 = smoothed_level_db_q15(*state, speech_magnitude, &state->speechPower);
    common->fmpWords.comfortDbQ15 = comfort_db_q15;
    // The shift takes the difference from Q15 to Q11, so 30 dB is published as 61440.
    common->fmpWords.speechToFloorQ11 = (speech_db_q15 - comfort_db_q15) >> 4;
}

// The hold must be known before any step that obeys it, and the band counters must be current
// before the rise and the descent read them. The levels come last because they use the floor of
// this frame.
void fmp_track_floor(AudioFmpState& state, AudioCommonState& common, AudioFmpStruPara& para)
{
    measure_magnitudes(state, common, para);
    int32_t bands[kFmpWideBands];
    AudioFmpCalcBandMag(&state, para.nrMagnitude, state.bandCount, bands);
    decide_hold(state, common, para);

    start_floor(state, para, bands);
    compare_bands_with_floor(state, para, bands);
    AudioFmpSlowRiseFloorNoise(&state, bands, para.hold);
    // Updated between rise and descent: the first free frame counts as 1, so the descent gets
    // exactly frames 1 to 3. Counting afterwards would give it a fourth.
    state.framesSinceHold = para.hold != 0 ? 0 : add32(state.framesSinceHold, 1);
    AudioFmpFastDescendFloorNoise(&state, bands, para.hold);

    const int32_t* const speech = state.anrOn != 0 ? fmp_tracks(state).weightedSpeech : para.referenceMagnitude;
    AudioFmpInterpolateSpeechMag(&state, &common, speech, para.comfortLevel);
}

// Obeys the hold that the low band decided in the same frame, as the upper half has no speech
// decision of its own. The 16 groups cover 256 bins, which leaves out bin 512.
void fmp_track_upper_floor(AudioFmpState& state, const int32_t* upper, int16_t exponent, const AudioFmpStruPara& para)
{
    if (para.hold != 0) {
        return;
    }
    int32_t* const magnitudes = para.nrMagnitude;  // the low band is done with them
    AudioFmpCalcEngAndMag(upper, nullptr, magnitudes, exponent, &para);
    for (int group = 0; group < kFmpUpperGroups; ++group) {
        const int32_t sum = sum32(magnitudes + group * kFmpUpperGroupBins, 0, kFmpUpperGroupBins);
        // At least 1, so that a silent group cannot bring its floor to 0.
        const int32_t mean = std::max(sum / kFmpUpperGroupBins, 1);
        int32_t& floor = fmp_wide_tracks(state).upperFloor[group];
        // Falls to a weaker mean at once but rises slowly: from 1000 towards 4200 one frame adds
        // 3200 / 32 = 100. The shift drops fractions, so a floor less than 32 below the mean stays
        // where it is.
        floor = mean > floor ? floor + ((mean - floor) >> kUpperRiseShift) : mean;
    }
}

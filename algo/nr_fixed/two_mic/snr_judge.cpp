// The call's SNR over some seconds, as one of three classes. A class for more noise takes
// a second of evidence; the one for little noise is taken at once.
#include <algorithm>

#include "algo/common/counters.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

constexpr TmnrBins kLevelBins = {0, 63};       // up to 2 kHz
constexpr TmnrBins kHarmonicBins = {12, 123};  // 375 Hz...3.8 kHz
constexpr int kMostChanceHarmonics = 5;
// A mean difference of 0.05 over the 64 bins.
constexpr int32_t kNearSumQ15 = qn(0.05 * 64, 15);
constexpr int16_t kMostSpeechFrames = 32766;

constexpr int32_t kSpeechKeepQ31 = q31(0.99);
constexpr int32_t kNoiseKeepQ31 = q31(0.995);
constexpr int32_t kSnrKeepQ31 = q31(0.875);

constexpr int32_t kLowBelowDbQ11 = qn(5, 11);
constexpr int32_t kMiddleBelowDbQ11 = qn(10, 11);
constexpr int32_t kHighAboveDbQ11 = qn(11, 11);
constexpr int16_t kCandidateFrames = 100;
constexpr int16_t kNoisyFrames = 150;

// A frame counts as speech if it has both a pitch and a voicing. Among other voices it must also
// be louder at the main microphone; a voiced frame that fails this leaves speechFrame as it was.
void track_speech_level(AudioTmnrState& state, bool other_voices, const int32_t* magnitudes, const int16_t* harmonics,
                        const int16_t* difference_q15)
{
    TmnrJudge& judge = state.judge;
    const bool pitched = tmnr_sum(harmonics, kHarmonicBins) > kMostChanceHarmonics ||
                         (state.pitch.upperFlagged == 1 && state.rateFlag == 1);
    if (!pitched || state.pitch.voicingQ15 <= kTmnrUnvoicedQ15) {
        judge.speechFrame = 0;
    } else if (!other_voices || tmnr_sum(difference_q15, kLevelBins) > kNearSumQ15) {
        const int32_t level = tmnr_sum(magnitudes, kLevelBins);
        judge.speechLevel = judge.speechFrames == 0 ? level : blend_q31(judge.speechLevel, level, kSpeechKeepQ31);
        judge.speechFrames = std::min(add16(judge.speechFrames, 1), kMostSpeechFrames);
        judge.speechFrame = 1;
    }
}

void track_snr(AudioTmnrState& state, const int32_t* residual)
{
    TmnrJudge& judge = state.judge;
    const int32_t level = tmnr_sum(residual, kLevelBins);
    // Until a second speech frame comes, the noise level is that of the latest frame. From then on
    // it moves in unvoiced frames alone, by 0.5 % of the way.
    if (judge.speechFrames == 1) {
        judge.noiseLevel = level;
    }
    if (state.pitch.voicingQ15 < kTmnrUnvoicedQ15) {
        judge.noiseLevel = blend_q31(judge.noiseLevel, level, kNoiseKeepQ31);
    }
    // Q11 in 16 bits ends just below 16 dB, so 20 dB reads as 16 and a very high SNR can't delay a
    // later fall for long.
    judge.snrDbQ11 = sat16(20 * AudioCommonLlog10(divide_q(judge.speechLevel, judge.noiseLevel, 15), 15));
    judge.smoothedDbQ11 = blend_q31(judge.smoothedDbQ11, judge.snrDbQ11, kSnrKeepQ31);
}

// candidateFrames restarts when the candidate changes and noisyFrames doesn't, so evidence that
// swings between the two classes still adds up: 60 frames of low and then 91 of middle make 151
// and bring the middle class.
void count_evidence(TmnrJudge& judge, TmnrSnrClass candidate)
{
    judge.candidateFrames = add16(judge.candidate == candidate ? judge.candidateFrames : int16_t{0}, 1);
    count_up(judge.noisyFrames);
    judge.candidate = candidate;
}

void take_class(TmnrJudge& judge, TmnrSnrClass snr_class)
{
    judge.snrClass = snr_class;
    judge.speechFrame = 0;
}

// The smoothed SNR picks the range and this frame's SNR has to agree. From 10 to 11 dB the class
// stays but the noisy count is cleared. A class for more noise needs 101 agreeing frames, or 151
// noisy ones for the middle; the low class also waits for a speech frame.
void classify(TmnrJudge& judge)
{
    if (judge.smoothedDbQ11 >= kMiddleBelowDbQ11) {
        judge.noisyFrames = judge.candidate = judge.speechFrame = 0;
        if (judge.smoothedDbQ11 > kHighAboveDbQ11 && judge.snrDbQ11 > kHighAboveDbQ11) {
            take_class(judge, kTmnrSnrHigh);
        }
    } else if (judge.smoothedDbQ11 >= kLowBelowDbQ11) {
        if (judge.snrDbQ11 < kMiddleBelowDbQ11) {
            count_evidence(judge, kTmnrSnrMiddle);
            if (judge.candidateFrames > kCandidateFrames || judge.noisyFrames > kNoisyFrames) {
                take_class(judge, kTmnrSnrMiddle);
            }
        }
    } else if (judge.snrDbQ11 < kLowBelowDbQ11) {
        count_evidence(judge, kTmnrSnrLow);
        if (judge.candidateFrames > kCandidateFrames && judge.speechFrame == 1) {
            take_class(judge, kTmnrSnrLow);
        }
    }
}

}  // namespace

// The speech level comes first, as track_snr starts the noise level when it sees a count of 1.
// Until the first speech frame the SNR keeps its old value.
int32_t TMNR_SNRJudge(AudioTmnrState* state, const AudioCommonState* common, const int32_t* magnitudes,
                      const int32_t* residual, const int16_t* harmonics, const int16_t* difference_q15)
{
    track_speech_level(*state, common->noiseTypeState.noiseTypeOut == kNoiseChanging, magnitudes, harmonics,
                       difference_q15);
    if (state->judge.speechFrames > 0) {
        track_snr(*state, residual);
    }
    classify(state->judge);
    return state->judge.smoothedDbQ11;
}

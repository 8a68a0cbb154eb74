// Tells steady noise from changing noise. For 22 bins between 500 and 2850 Hz it takes the
// entropy of the amplitude over the last 300 ms of noise; where the entropies differ from
// bin to bin, the noise changes. Frames vote, and old votes fade.
#include "algo/fixed_frame/noise_type.h"

#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// Bins are 31.25 Hz apart, so this is 500 Hz. The offsets in the bin table count from here.
constexpr int kFirstBin = 16;
constexpr int16_t kSteadyRunFrames = 8;  // after so many noise frames
constexpr int16_t kForgivenFrames = 6;   // the run survives so many others
constexpr int32_t kWaitFrames = 20;      // after speech, for its reverberation to die
constexpr int32_t kQuietestSum = 15001;  // of the amplitudes; below it there is nothing to judge
constexpr int16_t kKeepSpectrumQ15 = q15(0.9);
constexpr int kBinsOfFirstPhase = 12;
constexpr int16_t kHalveVotesAfter = 200;  // frames
// Halving 200 votes leaves at least 99, so once this many are in, the total doesn't fall below it
// again.
constexpr int kFewestVotes = 50;
constexpr int kChangingMajority = 3;  // votes to one

constexpr int32_t kOneQ24 = 1 << 24;
constexpr int32_t kLogTableEndQ24 = qn(0.3, 24);

// Whether this frame lies far enough inside a stretch of noise.
bool in_settled_noise(AudioCommonNoiseTypeState& state, int32_t& frames_to_wait, bool noise_frame)
{
    if (!noise_frame) {
        // The hold is filled only from the ninth noise frame in a row, so the first other frame
        // ends a shorter run. Further frames of speech set the wait back to its full length.
        if (state.holdCnt <= 0 || --state.holdCnt == 0) {
            state.activeCnt = 0;
            state.holdCnt = 0;
            frames_to_wait = kWaitFrames;
        }
        return false;
    }
    // The cap leaves the count at 8 through a forgiven gap, so the next noise frame fills the hold
    // again at once.
    if (++state.activeCnt > kSteadyRunFrames) {
        state.activeCnt = kSteadyRunFrames;
        state.holdCnt = kForgivenFrames;
    }
    // Only noise frames shorten the wait. A wait of 20 skips 19 of them, and the twentieth is
    // judged.
    return frames_to_wait == 0 || --frames_to_wait == 0;
}

bool loud_enough(const int32_t* amplitudes, int32_t bins)
{
    int64_t sum = 0;
    for (int32_t k = 0; k < bins; ++k) {
        sum += amplitudes[k] >> 6;
    }
    return sum >= kQuietestSum;
}

// ln(share): a table up to 0.3, from there a straight line to ln(1).
int32_t log_of_share_q11(int32_t share_q24)
{
    // The table has a step of 1/334, so shares below 0.3 reach index 100 at most.
    if (share_q24 < kLogTableEndQ24) {
        return G_AUDIO_COMMON_SLOGSPECH[static_cast<size_t>((share_q24 * 167) >> 23)];
    }
    // At 0.3 the line gives -2464, which is -1.203 in Q11 and close to ln(0.3) = -1.204; at 1 it
    // gives 0.
    return (110 * (share_q24 - kOneQ24)) >> 19;
}

int32_t entropy_q23(const AudioCommonNoiseTypeState& state, int bin)
{
    // Dropping four bits from each amplitude keeps the sum of 15 within 32 bits. The shift by 12
    // below allows for it: 32 - 12 + 4 = 24.
    int32_t sixteenths = 0;
    for (const auto& spectrum : state.ring) {
        sixteenths += spectrum[bin] >> 4;
    }
    const int32_t reciprocal_q32 = divide_q(1 << 30, sixteenths + 1, 2);

    int32_t entropy = 0;
    for (const auto& spectrum : state.ring) {
        // The shortened sum can make a share come out slightly above 1, hence the clamp.
        const int64_t share_q24 = std::clamp<int64_t>((int64_t{spectrum[bin]} * reciprocal_q32) >> 12, 0, kOneQ24);
        // Q24 times Q11 is Q35, and 12 bits less make Q23. Fifteen equal amplitudes give the most,
        // about ln(15) = 2.71; a single peak gives nearly 0.
        entropy -= static_cast<int32_t>((share_q24 * log_of_share_q11(static_cast<int32_t>(share_q24))) >> 12);
    }
    return entropy;
}

void add_entropies(AudioCommonNoiseTypeState& state, int first, int end)
{
    for (int bin = first; bin < end; ++bin) {
        state.entropy[bin] = entropy_q23(state, bin);
        // Holds a plain sum until `finish_measuring` divides it, so between the two phases it
        // isn't a mean.
        state.entropyMean = add32(state.entropyMean, state.entropy[bin]);
    }
}

void begin_measuring(AudioCommonNoiseTypeState& state)
{
    // The ring runs backwards, from 0 to 14, so the new spectrum replaces the oldest. It changes
    // only in this phase; both halves of the bins therefore see the same 15 spectra.
    state.ringIdx = static_cast<int16_t>(state.ringIdx > 0 ? state.ringIdx - 1 : kNoiseTypeHistory - 1);
    std::copy_n(state.smoothSpec, kNoiseTypeBins, state.ring[state.ringIdx]);
    state.entropyMean = 0;
    add_entropies(state, 0, kBinsOfFirstPhase);
}

void finish_measuring(AudioCommonNoiseTypeState& state)
{
    add_entropies(state, kBinsOfFirstPhase, kNoiseTypeBins);
    state.entropyMean /= kNoiseTypeBins;
    int64_t sum_q23 = 0;
    for (const int32_t entropy : state.entropy) {
        const int64_t deviation = entropy - state.entropyMean;
        sum_q23 += (deviation * deviation) >> 23;
    }
    state.entropyVar = sat32(sum_q23);
}

void vote(AudioCommonNoiseTypeState& state, uint8_t threshold)
{
    // The limit is `threshold` * 32 in Q23 for each bin, times the number of bins because the
    // deviations are summed, not averaged.
    ++(state.entropyVar >= threshold * 32 * kNoiseTypeBins ? state.cntHigh : state.cntLow);
    if (++state.cnt200 == kHalveVotesAfter) {
        state.cnt200 = 0;
        // Halving both sides keeps their ratio: 160 to 40 becomes 80 to 20.
        state.cntHigh /= 2;
        state.cntLow /= 2;
    }
}

AudioCommonNoiseType verdict(const AudioCommonNoiseTypeState& state)
{
    if (state.cntHigh + state.cntLow < kFewestVotes) {
        return kNoiseUndecided;
    }
    if (state.cntHigh > kChangingMajority * state.cntLow) {
        return kNoiseChanging;
    }
    // 40 to 20 is a majority but not three to one, so undecided; a tie counts as steady.
    return state.cntHigh > state.cntLow ? kNoiseUndecided : kNoiseStationary;
}

}  // namespace

void fixed_frame::judge_noise_type(AudioCommonNoiseTypeState& state, const int32_t* amplitudes, int32_t bins,
                                   uint8_t threshold)
{
    // A quiet frame changes nothing, not even the phase, so a measurement begun before it is
    // finished by the next loud one.
    if (!loud_enough(amplitudes, bins)) {
        return;
    }
    for (size_t i = 0; i < kNoiseTypeBins; ++i) {
        const int32_t amplitude = amplitudes[kFirstBin + G_AUDIO_COMMON_SSPECIND[i]];
        state.smoothSpec[i] = smooth_q15(state.smoothSpec[i], amplitude, kKeepSpectrumQ15);
    }
    // The first judged frame only sets the phase. After that the work alternates, and a frame that
    // begins a measurement votes with the variance of the previous one.
    if (state.phase == 1) {
        begin_measuring(state);
    } else if (state.started == 1) {
        finish_measuring(state);
    }
    state.phase = state.phase == 1 ? 0 : 1;
    state.started = 1;
    vote(state, threshold);
    state.noiseTypeOut = verdict(state);
}

extern "C" int32_t AudioCommonCalcNoiseType(AudioCommonState* common, int32_t noise_frame, const int32_t* amplitudes,
                                            int32_t bins)
{
    if (common == nullptr) {
        return kCommonNullState;
    }
    AudioCommonNoiseTypeState& state = common->noiseTypeState;
    // The countdown of the wait is kept in `common->noiseType`; it isn't a noise type. Values of
    // `noise_frame` other than 1 count as speech.
    if (in_settled_noise(state, common->noiseType, noise_frame == 1)) {
        fixed_frame::judge_noise_type(state, amplitudes, bins, static_cast<uint8_t>(common->param.noiseTypeThr));
    }
    return kCommonOk;
}

// Is the frame voiced, and in which band lies its fundamental?
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

// What the second voicing test asks of the periodicity and of the smoothed cepstral peak, by periodDetectLevel - 1.
extern "C" TALKWELL_API const std::array<int16_t, 4> zelvo_anr_period_XcorrThr, zelvo_anr_period_MaxSmCepsThr;
// Both fall as the level rises, so level 4 finds pitch most readily. The level minus 1 is the
// index, so level 0 has no entry and must be caught before the lookup.
const std::array<int16_t, 4> zelvo_anr_period_XcorrThr = {q15(0.6), q15(0.5), q15(0.5), q15(0.4)};
const std::array<int16_t, 4> zelvo_anr_period_MaxSmCepsThr = {q15(0.16), q15(0.14), q15(0.12), q15(0.1)};

namespace {

// A voiced frame has more than one of these: 0.35 and 0.18, in class 3 up to 0.4 and 0.22 by pitchMode.
struct Voicing {
    int16_t strengthQ15;
    int16_t smoothPeakQ15;
};
// Class 3 picks its row by pitchMode, which is not range-checked and has to lie within 0 to 3.
// Every other class takes row 0.
constexpr Voicing kVoicing[4] = {{11469, 5898}, {11960, 6225}, {12452, 6553}, {13107, 7209}};
constexpr int32_t kQuietestVoiceQ16 = anr_level_q16(45.0);
constexpr int kCountedFrames = 8;

// Fundamentals that are believed: up to 340 Hz.
constexpr int kHighestPitchBand = 11;
// With rounding, a distance of 1 gives 0.3 and no step, while a distance of 2 gives 0.6 and a step
// of 1. The smoothed band therefore rests once it is within one bin.
constexpr int32_t kPitchBandTakeQ15 = q15(0.3);

// With the half bin that is added first, fundamentals up to 3.5 bins (109 Hz) leave the count
// alone, and from 8.5 bins (266 Hz) on they all count as 9.
constexpr int32_t kLeastLowBandCountQ15 = qn(4.0, 15);
constexpr int32_t kMostLowBandCountQ15 = qn(9.0, 15);
constexpr int32_t kLowBandCountKeepQ15 = q15(0.9);

constexpr int16_t kPeriodicityEnergyFloor = 80;

// The score of frames without pitch, and what takes from it.
constexpr int kMostUnpitchedScore = 30;
// From 0, it takes 11 faint frames in a row to pass this. From the top, two frames with clearer
// voicing end it: 30, 20, 10.
constexpr int kUnpitchedAbove = 10;
constexpr Voicing kFaintVoicing = {9999, 4999};
constexpr int kFaintVoicingCost = 10;
constexpr int kClass1PeriodicQ15 = q15(0.35);
constexpr int kClass1PeriodicCost = 25;
constexpr int kClass2PeriodicQ15 = q15(0.45);
constexpr int kClass2PeriodicCost = 3;

// One of the two measures is enough, and equality is not.
bool exceeds(int strength_q15, int smooth_peak_q15, const Voicing& voicing)
{
    return strength_q15 > voicing.strengthQ15 || smooth_peak_q15 > voicing.smoothPeakQ15;
}

// The mean of the last believable fundamentals, or this frame's where it confirms them.
int16_t pitch_band_of(const AnrPitch& pitch)
{
    // The ring already holds this frame's bin, which is 0 if the frame was unvoiced. The caller
    // has to store it first.
    const int16_t bin = pitch.binRing[pitch.binIndex];
    int sum = 0;
    int count = 0;
    for (const int16_t earlier : pitch.binRing) {
        if (earlier >= kAnrLowestPitchBand && earlier <= kHighestPitchBand) {
            sum += earlier;
            ++count;
        }
    }
    // An unvoiced frame has no band, whatever the earlier ones were. A voiced one whose bin is out
    // of range still gets the mean of those in the ring that are within it.
    if (bin <= 0 || count == 0) {
        return 0;
    }
    // Rounds to the nearest, halves upwards: bins 7 and 8 give (30 + 2) / 4 = 8.
    const int mean = (2 * sum + count) / (2 * count);
    // Adding the ring's length less 1 steps back one place without a negative index when binIndex
    // is 0.
    const bool repeated = bin == pitch.binRing[(pitch.binIndex + kAnrPitchRing - 1) % kAnrPitchRing];
    return repeated && std::abs(bin - mean) <= 1 ? bin : static_cast<int16_t>(mean);
}

void smooth_pitch_band(AnrPitch& pitch)
{
    // At most one bin a frame. While frames are unvoiced, the band is 0 and the smoothed one sinks
    // towards the lowest pitch band, where the next line stops it.
    const int step = std::clamp(scale_round_q15(pitch.band - pitch.smoothedBand, kPitchBandTakeQ15), -1, 1);
    pitch.smoothedBand = static_cast<int16_t>(std::max(pitch.smoothedBand + step, kAnrLowestPitchBand));
}

void follow_low_band_count(AnrPitch& pitch, int32_t fundamental_bin_q15)
{
    const int32_t count_q15 = std::min(add32(fundamental_bin_q15, q15(0.5)), kMostLowBandCountQ15);
    if (count_q15 > kLeastLowBandCountQ15) {
        // The old count is brought to Q15 first, so that rounding happens once, after the
        // smoothing.
        pitch.lowBandCount =
            sat16(shr_round32(smooth_q15(pitch.lowBandCount * 32768, count_q15, kLowBandCountKeepQ15), 15));
    }
}

}  // namespace

void Zelvo_ANR_DetectPitch(AudioAnrState* state, const AudioCommonPitchState* record, int16_t* strength_q15,
                           int16_t* smooth_peak_q15, int16_t noise_class, const int32_t* /*unused_power*/)
{
    // Judges the frame from the cepstral record and then updates the pitch state in a fixed order:
    // rings first, then the band drawn from them, then its smoothed form.
    AnrPitch& pitch = state->pitch;
    *strength_q15 = sat16(record->rawPeak);
    *smooth_peak_q15 = sat16(record->smoothPeak);
    const Voicing& voicing = kVoicing[noise_class == kAnrClass3 ? state->tuning.pitchMode : 0];
    const bool voiced =
        exceeds(*strength_q15, *smooth_peak_q15, voicing) && state->level.currentQ16 > kQuietestVoiceQ16;
    // The period is in samples at 8 kHz, where 256 of them make one bin.
    const int32_t fundamental_bin_q15 = divide_q(256, record->smoothLag, 15);

    // Has to precede the count below, which begins with the frame 0 frames ago. The count is made
    // afresh each time, so it can't drift from the ring.
    pitch.voicedRing[pitch.voicedIndex] = voiced ? 1 : 0;
    pitch.voicedCount = 0;
    for (int ago = 0; ago < kCountedFrames; ++ago) {
        pitch.voicedCount = add16(pitch.voicedCount, anr_voiced(*state, ago));
    }
    // A lag of 40 samples is 200 Hz: 256 / 40 = 6.4, stored as bin 6. Neither ring index moves
    // here.
    pitch.binRing[pitch.binIndex] = voiced ? sat16(shr_round32(fundamental_bin_q15, 15)) : int16_t{0};
    pitch.band = pitch_band_of(pitch);
    smooth_pitch_band(pitch);
    if (state->downlink == 0) {
        follow_low_band_count(pitch, fundamental_bin_q15);
    }
}

int16_t Zelvo_ANR_TimePitchPro(AudioAnrState* state, AudioCommonState* common, int8_t downlink,
                               const AudioCommonMicSlot* channel, int16_t* work, int16_t smooth_peak_q15,
                               void* /*work2*/)
{
    // The bandwidth extension needs the periodicity even where the second voicing test is off. If
    // neither wants it, the return below also leaves the history as it was.
    const bool for_bandwidth_extension = downlink != 0 && state->bandIndex == 0;
    const size_t level = state->tuning.periodDetectLevel;
    if (!for_bandwidth_extension && level == 0) {
        return 0;
    }
    AnrPitch& pitch = state->pitch;
    const int n = state->frameLength;
    // The history is two frames long, older first. The last frame has to move down before the new
    // one takes its place.
    std::copy_n(pitch.history + n, n, pitch.history);
    std::copy_n(common->rateIndex == kRateIndex32k ? channel->lowBand : channel->frame, n, pitch.history + n);
    int32_t lag = 0;
    const int16_t periodicity_q15 = sat16(Mc_CalcCxx(pitch.history, n, 2 * n, &lag, kPeriodicityEnergyFloor, 1, work));

    if (for_bandwidth_extension) {
        for (AudioCommonBweWords& words : common->bweWords) {
            words.periodicityQ15 = periodicity_q15;
        }
    }
    // Can only add voiced frames, and asks for both measures, unlike the first test. At level 4
    // that is a periodicity above 0.4 and a smoothed peak above 0.1.
    if (level > 0 && !anr_voiced(*state) && periodicity_q15 > zelvo_anr_period_XcorrThr[level - 1] &&
        smooth_peak_q15 > zelvo_anr_period_MaxSmCepsThr[level - 1]) {
        // Overrides the flag that Zelvo_ANR_DetectPitch wrote for this frame, so it must run after
        // it. As an unvoiced frame got band 0, the smoothed band stands in; voicedCount and
        // binRing stay as they were.
        pitch.voicedRing[pitch.voicedIndex] = 1;
        pitch.band = pitch.smoothedBand;
    }
    return periodicity_q15;
}

bool anr_count_unpitched(AudioAnrState& state, int noise_class)
{
    AnrPitch& pitch = state.pitch;
    // Rises by 1 but falls by 10, so a little pitch undoes many frames without it.
    int score = exceeds(pitch.strengthQ15, pitch.smoothPeakQ15, kFaintVoicing)
                    ? pitch.unpitchedScore - kFaintVoicingCost
                    : std::min(pitch.unpitchedScore + 1, kMostUnpitchedScore);
    // With the second voicing test off, class 1 never counts as unpitched. With it on, periodicity
    // decides: in class 1 a score of 30 falls to 5 on one periodic frame, below the limit at once.
    if (state.tuning.periodDetectLevel == 0) {
        score = noise_class == kAnrClass1 ? 0 : score;
    } else if (noise_class == kAnrClass1 && pitch.periodicityQ15 > kClass1PeriodicQ15) {
        score -= kClass1PeriodicCost;
    } else if (noise_class == kAnrClass2 && pitch.periodicityQ15 > kClass2PeriodicQ15) {
        score -= kClass2PeriodicCost;
    }
    pitch.unpitchedScore = static_cast<int16_t>(std::max(score, 0));
    return score > kUnpitchedAbove;
}

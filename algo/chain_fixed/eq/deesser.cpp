// The de-esser's operations: from the spectrum to its sharpness, and from that to a band and a gain.
#include <algorithm>

#include "algo/chain_fixed/eq/deesser_state.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;
using namespace fixed_deesser;

namespace {

constexpr int kLargestStrengthDb = 30;
constexpr int kLargestHalfWidthBins = 32;
constexpr int kLowestDeciBark = 128;
constexpr int32_t kLowestBin = 64;  // 2 kHz

constexpr int32_t kFirstThresholdQ15 = 39296;  // 1.2 acum
constexpr int32_t kHysteresisQ15 = q15(0.3);   // acum
constexpr int32_t kFirstInputGainQ15 = 2960;
constexpr int32_t kEnergyToLevelDbQ11 = 0x2efd6 - 0x5000;  // 83.98: full scale counts as 87 dB at the ear

constexpr int32_t kSharpnessKeepQ31 = q31(0.1);  // weight of the old value
constexpr int32_t kBandFollowQ31 = q31(0.1);     // weight of the new gain and edges
constexpr int32_t kGainDecayQ15 = q15(0.9);      // for each frame after the sound

struct AtRate {
    int thirdOctaves;
    int energyShift;  // brings a band's energy to Q62
    int highestStep;  // of the band's centre
    int32_t topBin;
};
// One row for each rate index. With bins of 31.25 Hz, topBin is half the rate: 128 * 31.25 = 4000
// Hz at 8 kHz.
constexpr AtRate kAtRate[] = {{22, 20, 172, 128}, {25, 18, 210, 256}, {kThirdOctaves, 16, kBarkSteps - 1, 512}};

std::array<int32_t, kThirdOctaves> third_octave_levels_db(const AudioDeesserState& s, const int32_t* spectrum,
                                                          int32_t exponent, int32_t* magnitudes)
{
    const AtRate& rate = kAtRate[s.rateIndex];
    const int bins = zelvo_deesser_indexBandsFreq[rate.thirdOctaves] + 1;
    AudioCommonQuickAmplitude(spectrum, static_cast<uint32_t>(bins), neg32(exponent), magnitudes);
    AudioCommonVecMul(magnitudes, magnitudes, s.inputGainQ15, 15, bins);

    // Bands above the rate's own count stay at 0 dB.
    std::array<int32_t, kThirdOctaves> levels_db{};
    for (int band = 0; band < rate.thirdOctaves; ++band) {
        const int first = zelvo_deesser_indexBandsFreq[band];
        // The + 1 takes in the first bin of the next band, so neighbours share the bin at their
        // edge.
        const int64_t energy = energy2_64(magnitudes + first, zelvo_deesser_indexBandsFreq[band + 1] - first + 1);
        const int32_t energy_q30 = high32(shl64(energy, rate.energyShift));
        // The upper half of Q62 is Q30. An energy of 1 has the logarithm 0 and gives 83.98, which
        // the shift cuts to 83 dB.
        levels_db[band] = (10 * AudioCommonLlog10(energy_q30, 30) + kEnergyToLevelDbQ11) >> 11;
    }
    return levels_db;
}

// The pattern's centre of gravity, the high Barks counting more. `shares_q15` gets what each step adds to it.
int32_t sharpness_q15(const int32_t* pattern_q15, int32_t loudness_q15, int32_t* shares_q15)
{
    // Silence has no loudness to divide by. The shares are cleared as well, because the smoothed
    // sharpness may still hold the sound, and centre_bin then reads them.
    if (loudness_q15 <= 0) {
        std::fill_n(shares_q15, kBarkSteps, 0);
        return 0;
    }
    for (int step = 0; step < kBarkSteps; ++step) {
        shares_q15[step] = mul_shift(pattern_q15[step], zelvo_deesser_sharpCoe[step], 14);
    }
    // Relative to the loudness, a pattern twice as high with twice the loudness is just as sharp.
    AudioCommonVecscl2iLdivideQ(shares_q15, loudness_q15, 15, kBarkSteps, shares_q15);
    return AudioCommonSum32Vec(shares_q15, kBarkSteps);
}

int32_t centre_bin(const AudioDeesserState& s, const int32_t* shares_q15)
{
    // The lowest of equal steps wins, so cleared shares give step 0 and leave the choice to
    // lowestDeciBark.
    const auto sharpest = static_cast<int>(std::max_element(shares_q15, shares_q15 + kBarkSteps) - shares_q15);
    int highest = s.params.highestDeciBark;
    if (s.rateIndex == kRateIndex32k) {
        // A parameter of 148 becomes 128 + 7 * 20 / 2 = 198.
        highest = kLowestDeciBark + 7 * std::max(highest - kLowestDeciBark, 0) / 2;  // the parameter is stretched
    }
    const int step = std::max<int>(sharpest, s.params.lowestDeciBark);
    // The upper limits are applied last and so win: at 8 kHz a lowestDeciBark of 200 still ends at
    // step 172.
    return zelvo_deesser_bark2Hz[std::min({step, highest, kAtRate[s.rateIndex].highestStep})];
}

void place_band(AudioDeesserState& s, int32_t centre)
{
    const int32_t lower = std::max(centre - s.params.halfWidthBins, kLowestBin);
    const int32_t upper = std::min(centre + s.params.halfWidthBins, kAtRate[s.rateIndex].topBin);
    // s.sibilant is still that of the last frame. A new sound gets its band at once, while a
    // lasting one moves it by a tenth of the way: from bin 100 towards 120 gives 102.
    s.lowerBin = s.sibilant ? blend_q31(lower, s.lowerBin, kBandFollowQ31) : lower;
    s.upperBin = s.sibilant ? blend_q31(upper, s.upperBin, kBandFollowQ31) : upper;
}

void set_gain(AudioDeesserState& s, int32_t threshold_q15)
{
    // The excess is a share of the threshold: a sharpness of 1.8 over 1.2 is 0.5, so a strength of
    // 10 dB wants -5 dB. Twice the threshold earns the full strength, and a sharper sound more
    // than that.
    const int32_t excess_q15 = divide_q(sub32(s.sharpnessQ15, threshold_q15), threshold_q15, 15);
    const int32_t wanted_db_q15 = sat32(-int64_t{excess_q15} * s.params.strengthDb);
    // lastGainDbQ15 is 0 after a frame without the sound, so a later sound that wants -10 dB
    // starts with -1 dB. The very first frame has no past to blend with.
    s.gainDbQ15 = s.firstFrame ? wanted_db_q15 : blend_q31(wanted_db_q15, s.lastGainDbQ15, kBandFollowQ31);
    s.lastGainDbQ15 = s.gainDbQ15;
}

void decide(AudioDeesserState& s, const int32_t* shares_q15)
{
    // With a threshold of 1.2 a sound begins above 1.2 and lasts while it is at least 0.9, so
    // small swings don't switch it.
    const int32_t release_q15 = s.thresholdQ15 - kHysteresisQ15;
    const bool sharp = s.sharpnessQ15 > s.thresholdQ15;
    const bool sibilant = sharp || (s.sibilant && s.sharpnessQ15 >= release_q15);
    if (sibilant) {
        place_band(s, centre_bin(s, shares_q15));
        // Between the two thresholds the excess counts from the lower one. From the upper one it
        // would be negative, and the gain would turn into a boost.
        set_gain(s, sharp ? s.thresholdQ15 : release_q15);
    } else {
        // Rounded towards 0 dB, so that it gets there and the equaliser can rest.
        s.gainDbQ15 = -scale_q15(neg32(s.gainDbQ15), kGainDecayQ15);
        s.lastGainDbQ15 = 0;
    }
    // Stored last, since place_band and the hysteresis need the old value.
    s.sibilant = sibilant;
}

}  // namespace

int32_t deesser_check_params(const AudioDeesserParams& params)
{
    return first_failure({
        {params.strengthDb > kLargestStrengthDb, kAudioDeesserTooStrong},
        {params.halfWidthBins > kLargestHalfWidthBins, kAudioDeesserTooWide},
        {params.lowestDeciBark < kLowestDeciBark, kAudioDeesserLowestBarkTooLow},
        {params.highestDeciBark < params.lowestDeciBark, kAudioDeesserBarksOutOfOrder},
    });
}

int32_t AudioDeesserInit(AudioDeesserState* state, uint16_t rate_index)
{
    if (state == nullptr) {
        return kAudioDeesserNoState;
    }
    *state = {};
    // This index picks the row of kAtRate, so it must be in range. The state has been reset by now
    // even if the rate is refused.
    if (rate_index > kRateIndex32k) {
        return kAudioDeesserBadRate;
    }
    state->rateIndex = rate_index;
    state->thresholdQ15 = kFirstThresholdQ15;
    state->inputGainQ15 = kFirstInputGainQ15;
    state->firstFrame = true;
    return kAudioDeesserOk;
}

int32_t AudioDeesserSetParams(AudioDeesserState* state, const AudioDeesserParams* params)
{
    if (state == nullptr) {
        return kAudioDeesserNoState;
    }
    if (params == nullptr) {
        return kAudioDeesserNoParams;
    }
    // Checked before anything is written, so a refused record leaves the old settings in force.
    if (const int32_t code = deesser_check_params(*params); code != kAudioDeesserOk) {
        return code;
    }
    state->params = *params;
    state->inputGainQ15 = params->inputGainQ8 << 7;
    // Adds the 1 in Q7 and goes on to Q15: a parameter of 26 gives 154 * 256 = 39424, or 1.203
    // acum.
    state->thresholdQ15 = (128 + params->sharpnessAboveOneQ7) << 8;
    return kAudioDeesserOk;
}

int32_t AudioDeesserGetParams(const AudioDeesserState* state, AudioDeesserParams* params)
{
    if (state == nullptr) {
        return kAudioDeesserNoState;
    }
    if (params == nullptr) {
        return kAudioDeesserNoParams;
    }
    *params = state->params;
    return kAudioDeesserOk;
}

// Leaves the spectrum alone: the results are the band's edges and the gain in the state, for
// another stage to apply.
int32_t Zelvo_DEESSER_Apply(const int32_t* spectrum, const int32_t* exponent, AudioDeesserState* state, int32_t* work)
{
    if (spectrum == nullptr) {
        return kAudioDeesserNoSpectrum;
    }
    if (state == nullptr) {
        return kAudioDeesserNoState;
    }
    if (work == nullptr) {
        return kAudioDeesserNoWork;
    }
    AudioDeesserState& s = *state;
    // `work` is split into two runs of kBarkSteps words, followed by one magnitude for each bin up
    // to the highest band edge.
    int32_t* const pattern_q15 = work;
    int32_t* const shares_q15 = work + kBarkSteps;
    int32_t* const magnitudes = work + 2 * kBarkSteps;

    const int32_t loudness_q15 =
        loudness_pattern(third_octave_levels_db(s, spectrum, *exponent, magnitudes), pattern_q15);
    const int32_t now_q15 = sharpness_q15(pattern_q15, loudness_q15, shares_q15);
    // The small weight belongs to the old value, so the sharpness follows quickly: a fall from 2.0
    // to 1.0 gives 1.1 at once.
    s.sharpnessQ15 = s.firstFrame ? now_q15 : blend_q31(s.sharpnessQ15, now_q15, kSharpnessKeepQ31);
    decide(s, shares_q15);
    // Cleared only after decide, because set_gain still reads it.
    s.firstFrame = false;
    return kAudioDeesserOk;
}

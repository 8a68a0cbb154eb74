// What two microphones tell. A talker near the device is coherent between them; the noise of
// a room comes from all sides and has the coherence of a diffuse field. From that follows the
// diffuse share of each bin, and whether a talker is heard at all.
#include <cstdlib>

#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int kStartUpFrames = 99;
constexpr int kEarlySpeechFrames = 100;
constexpr int32_t kEarlySpeechRateQ31 = q31(0.5);  // per frame
constexpr int32_t kSpeechRateQ31 = q31(0.01);
constexpr int32_t kKeepNoiseQ31 = q31(0.995);
constexpr int kMidBins = 100;  // from 500 Hz on

constexpr int16_t kMostMicDifferenceDbQ8 = db_q8(10);  // beyond it one microphone is covered or dead
constexpr int kEchoFadeSteepness = 40;                 // the diffuse share is faded in within 1/40 of the weight

// The window of the talker's detection, in bins.
constexpr int kWindowSearchStart = 60;
constexpr int kWindowWidth = 32;
constexpr int kWideWindowWidth = 56;
constexpr int16_t kIncoherentNoiseQ15 = q15(0.5);
constexpr int kIncoherentBinsInARow = 3;
constexpr int16_t kClearContrastQ15 = q15(0.3);  // between two squared coherences
constexpr int16_t kPauseMarginQ15 = q15(0.1);
constexpr int16_t kLeastTalkerCoherenceQ15 = q15(0.4);
constexpr int kPauseFrames = 10;
constexpr int32_t kKeepRisingPauseQ31 = q31(0.995);
constexpr int32_t kKeepTrackQ31 = q31(0.98);
constexpr int32_t kKeepTalkerQ31 = q31(0.9);

void smooth_spectra(Coherence& coherence, const int32_t* main, const int32_t* second, int bins)
{
    for (int k = 0; k < bins; ++k) {
        const int32_t* const x = main + 2 * k;
        const int32_t* const y = second + 2 * k;
        const Complex64 cross = product_with_conjugate(x, y);
        take_quarter(coherence.mainPower[k], power64(x[0], x[1]));
        take_quarter(coherence.secondPower[k], power64(y[0], y[1]));
        take_quarter(coherence.crossPower[2 * k], cross.re);
        take_quarter(coherence.crossPower[2 * k + 1], cross.im);
    }
}

// Roots first, then quotients: the processor overlaps the long steps of neighbouring bins.
constexpr int kBinsAtOnce = 32;

// root * 2^octaves
struct GeometricMean {
    int32_t root;
    int octaves;
};

GeometricMean geometric_mean(int64_t a, int64_t b)
{
    const Normalised x = normalise(std::max<int64_t>(a, 1));
    const Normalised y = normalise(std::max<int64_t>(b, 1));
    const int odd = (x.norm + y.norm) & 1;
    return {sqrt64((int64_t{x.mantissa} * y.mantissa) >> odd), (64 - x.norm - y.norm + odd) / 2};
}

// At 8 kHz the talker's window can reach beyond the last bin, and finds 0 there.
void square_coherence(CoherenceWork& work, int bins)
{
    std::ranges::fill(work.squaredQ15, 0);
    for (int k = 0; k < bins; ++k) {
        work.squaredQ15[k] = sat16(power64(work.coherenceQ15[2 * k], work.coherenceQ15[2 * k + 1]) >> 15);
    }
}

void learn_usual_coherence(AudioMmhfState& state, const int16_t* squared_q15, const uint8_t* flags)
{
    Coherence& usual = state.coherence;
    if (state.speech.harmonics > 0) {
        count_up(usual.speechFrames);
    }
    int32_t rate_q31 = kSpeechRateQ31;
    if (state.params.abfEnable == 1) {
        const bool early = usual.speechFrames < kEarlySpeechFrames;
        rate_q31 = mul_round_q31(usual.talkerShareQ31, early ? kEarlySpeechRateQ31 : kSpeechRateQ31);
    }
    const int32_t rising_rate_q31 = shl32(rate_q31, 1);
    for (int k = 0; k < state.lastBin; ++k) {
        if (flags[k] != 0) {
            int16_t& of_speech = usual.ofSpeechQ15[k];
            of_speech = smooth16(squared_q15[k], of_speech, of_speech < squared_q15[k] ? rising_rate_q31 : rate_q31);
        } else {
            usual.ofNoiseQ15[k] = smooth16(usual.ofNoiseQ15[k], squared_q15[k], kKeepNoiseQ31);
        }
    }
}

struct Fraction {
    int64_t num, den;
};

// The coherence c + jd lies on the line from that of the diffuse field, b, to the talker's on
// the unit circle. Its distance from the talker, over the whole line, is the root of the
// diffuse share. With u = c - b and h = sqrt(u^2 + d^2 (1 - b^2)) that is
//
//   (h - |b u + u^2 + d^2|) / (h - b |u|)
//
// in which, unlike in the textbook's form, nothing is lost where the line is short.
Fraction root_of_diffuse_share(int32_t field_q31, int16_t re_q15, int16_t im_q15)
{
    constexpr int kBits = 29;
    if (field_q31 == kMax32) {  // noise is as coherent as the talker: there is no line
        return {0, 1};
    }
    const int64_t b = field_q31 >> (31 - kBits);
    const int64_t u = re_q15 * (1 << (kBits - 15)) - b;
    const int64_t d = im_q15 * (1 << (kBits - 15));
    const int64_t bd = (b * d) >> kBits;
    const int64_t h = sqrt64(u * u + d * d - bd * bd);
    const int64_t from_talker = h - (std::abs(b * u + u * u + d * d) >> kBits);
    return {std::abs(from_talker), h - ((b * std::abs(u)) >> kBits)};
}

// The same from experience: where this frame lies between usual speech (0) and usual noise (1).
int32_t learnt_share_q31(int16_t squared, int16_t of_speech, int16_t of_noise, int32_t otherwise_q31)
{
    if (of_noise >= of_speech || squared == of_speech || squared == of_noise) {
        return otherwise_q31;
    }
    return squared > of_speech  ? 0
           : squared < of_noise ? kMax32
                                : divide_q(of_speech - squared, of_speech - of_noise, 31);
}

void estimate_diffuse_shares(AudioMmhfState& state, CoherenceWork& work)
{
    constexpr int kFirstLowBin = 2;
    Coherence& usual = state.coherence;
    int32_t* const share_q31 = work.shareQ31;
    std::ranges::fill(work.shareQ31, 0);
    usual.lowDiffuseShareQ31 = 0;
    if (state.levels.micDifferenceDbQ8 > kMostMicDifferenceDbQ8) {
        return;
    }
    Zelvo_MMHF_CalcNoiseProb_HIFI(work.coherenceQ15 + 2, state.lastBin, share_q31 + 1);
    int64_t low_sum_q31 = 0;
    for (int k = kFirstLowBin; k < kBinAt500Hz; ++k) {
        low_sum_q31 += share_q31[k];
    }
    usual.lowDiffuseShareQ31 = static_cast<int32_t>(low_sum_q31 / (kBinAt500Hz - kFirstLowBin));
    for (int k = 0; k < kLowBins; ++k) {
        const int32_t learnt_q31 =
            learnt_share_q31(work.squaredQ15[k], usual.ofSpeechQ15[k], usual.ofNoiseQ15[k], share_q31[k]);
        share_q31[k] = sqrt64(int64_t{share_q31[k]} * learnt_q31);
    }
}

void deliver_diffuse_power(AudioMmhfState& state, const int32_t* share_q31, const uint8_t* flags, const int64_t* power,
                           int64_t* diffuse_power)
{
    const int32_t fade_q31 = sat32(int64_t{kEchoFadeSteepness} * std::max(state.levels.echoFreeQ31 - kEchoFreeQ31, 0));
    for (int k = 0; k < state.bins(); ++k) {
        const bool spared = k < kBinAt1kHz && flags[k] != 0;
        const int32_t faded_q31 = mul_round_q31(spared ? sat32(tenth(share_q31[k])) : share_q31[k], fade_q31);
        diffuse_power[k] = scale64(power[k], faded_q31);
        state.coherence.halfDiffuseShareQ31[k] = faded_q31 / 2;
    }
}

// The lowest bin, up to start + 1, that begins a row in which noise is incoherent; else -1.
int first_telling_bin(const int16_t* of_noise_q15, int start)
{
    int found = -1;
    int in_a_row = 0;
    for (int k = start + 1; k >= 0; --k) {
        in_a_row = of_noise_q15[k] < kIncoherentNoiseQ15 ? in_a_row + 1 : 0;
        found = in_a_row >= kIncoherentBinsInARow ? k : found;
    }
    return found;
}

int16_t window_mean(const int16_t* values, int first, int width)
{
    return Zelvo_MMHF_AvgFunction(values, first, first + width - 1, /*invert=*/0);
}

bool talker_is_absent(const Coherence& coherence, int now, int of_noise)
{
    const int of_speech = coherence.windowMeanQ15;
    const auto stays_below = [&](int limit) { return now < limit && coherence.fastTrackQ15 < limit; };
    const int above_pauses = add16(coherence.pauseTrackQ15, kPauseMarginQ15);
    const int above_noise =
        std::min(of_noise + (of_speech - of_noise) / 3, std::max<int>(above_pauses, kLeastTalkerCoherenceQ15));
    if (of_noise + kClearContrastQ15 < of_speech && stays_below(above_noise)) {
        return true;
    }
    return of_noise < of_speech && coherence.pauseTrackQ15 + kClearContrastQ15 < of_speech && stays_below(above_pauses);
}

}  // namespace

extern "C" {

void Zelvo_MMHF_Calc_Cohx_HIFI(const int64_t* cross, const int64_t* main_power, const int64_t* second_power,
                               int32_t bins, int16_t* coherence_q15)
{
    for (int first = 0; first < bins; first += kBinsAtOnce) {
        const int count = std::min(bins - first, kBinsAtOnce);
        GeometricMean means[kBinsAtOnce];
        for (int k = 0; k < count; ++k) {
            means[k] = geometric_mean(main_power[first + k], second_power[first + k]);
        }
        for (int k = 0; k < count; ++k) {
            const int shift = headroom32(means[k].root);
            const int64_t reciprocal_q30 = recip_q30(means[k].root << shift);
            for (int i = 2 * (first + k); i < 2 * (first + k + 1); ++i) {
                const int32_t scaled = sat32(shr64(cross[i], means[k].octaves));
                coherence_q15[i] = sat16((((scaled * reciprocal_q30) >> (61 - 16 - shift)) + 1) >> 1);
            }
        }
    }
}

void Zelvo_MMHF_UpDateCohc_HIFI(AudioMmhfState* state, const int16_t* squared_q15, const uint8_t* flags)
{
    Coherence& coherence = state->coherence;
    if (state->frames <= kStartUpFrames) {
        std::copy_n(squared_q15, state->bins(), coherence.ofSpeechQ15);
        std::copy_n(squared_q15, state->bins(), coherence.ofNoiseQ15);
    } else if (echo_free(*state)) {
        learn_usual_coherence(*state, squared_q15, flags);
    }
    const int16_t* const mid = squared_q15 + kBinAt500Hz;
    coherence.midMaximumQ15 = *std::max_element(mid, mid + kMidBins - 1);
    coherence.midMeanQ15 = sat16(AudioCommonSum16Vec(mid, kMidBins) / kMidBins);
}

void Zelvo_MMHF_CalcNoiseProb_HIFI(const int16_t* coherence_q15, int32_t bins, int32_t* share_q31)
{
    const int32_t* const field_q31 = bins > kLowBins ? Zelvo_MMHF_Cnn_WB_fix.data() : Zelvo_MMHF_Cnn_NB_fix.data();
    for (int first = 0; first < bins; first += kBinsAtOnce) {
        const int end = std::min(first + kBinsAtOnce, bins);
        Fraction roots[kBinsAtOnce];
        for (int k = first; k < end; ++k) {
            roots[k - first] = root_of_diffuse_share(field_q31[k], coherence_q15[2 * k], coherence_q15[2 * k + 1]);
        }
        for (int k = first; k < end; ++k) {
            const int32_t root_q31 = ratio(roots[k - first].num, roots[k - first].den, 31);
            share_q31[k] = mul_round_q31(root_q31, root_q31);
        }
    }
}

int32_t Zelvo_MMHF_COHRange(AudioMmhfState* state, int32_t start, int32_t* width)
{
    Coherence& coherence = state->coherence;
    const int16_t* const of_speech = coherence.ofSpeechQ15;
    int lowest = first_telling_bin(coherence.ofNoiseQ15, start);
    if (lowest < 0) {
        lowest = start;
        *width = kWideWindowWidth;
    }
    int32_t total = AudioCommonSum16Vec(of_speech + lowest, *width);
    int32_t best_total = total;
    int best = lowest;
    for (int first = lowest + 1; first + *width <= kLowBins; ++first) {
        total += of_speech[first + *width - 1] - of_speech[first - 1];
        if (total > best_total) {
            best_total = total;
            best = first;
        }
    }
    // Once the talker is known, the window only leaps for a clearly better place.
    const int16_t best_mean_q15 = window_mean(of_speech, best, *width);
    const bool stays = std::abs(best - coherence.windowStartBin) > *width / 2 &&
                       coherence.speechFrames > kEarlySpeechFrames && lowest < coherence.windowStartBin &&
                       best_mean_q15 < coherence.windowMeanQ15 + kClearContrastQ15;
    if (!stays) {
        coherence.windowStartBin = best;
        coherence.windowMeanQ15 = best_mean_q15;
    }
    return coherence.windowStartBin;
}

void Zelvo_MMHF_COHVAD(AudioMmhfState* state, const int16_t* squared_q15)
{
    Coherence& coherence = state->coherence;
    int32_t width = kWindowWidth;
    const int32_t first = Zelvo_MMHF_COHRange(state, kWindowSearchStart, &width);
    const int16_t now_q15 = window_mean(squared_q15, first, width);
    if (state->speech.framesSinceHarmonics > kPauseFrames) {
        int16_t& pause_q15 = coherence.pauseTrackQ15;
        pause_q15 = smooth16(pause_q15, now_q15, pause_q15 < now_q15 ? kKeepRisingPauseQ31 : kKeepTrackQ31);
    }
    coherence.fastTrackQ15 = smooth16(coherence.fastTrackQ15, now_q15, kKeepTrackQ31);

    const bool talker = !talker_is_absent(coherence, now_q15, window_mean(coherence.ofNoiseQ15, first, width));
    const bool onset = talker && coherence.talkerShareQ31 < kTalkerPresentQ31;
    coherence.talker = talker;
    coherence.talkerShareQ31 =
        onset ? kMax32 : blend_q31(coherence.talkerShareQ31, talker ? kMax32 : 0, kKeepTalkerQ31);
}

void Zelvo_MMHF_CohNR_HIFI(AudioMmhfState* state, const int32_t* main, const int32_t* second, const uint8_t* flags,
                           const int64_t* power, int64_t* diffuse_power, CoherenceWork* work)
{
    Coherence& coherence = state->coherence;
    smooth_spectra(coherence, main, second, state->bins());
    Zelvo_MMHF_Calc_Cohx_HIFI(coherence.crossPower, coherence.mainPower, coherence.secondPower, state->bins(),
                              work->coherenceQ15);
    square_coherence(*work, state->bins());
    Zelvo_MMHF_UpDateCohc_HIFI(state, work->squaredQ15, flags);
    estimate_diffuse_shares(*state, *work);
    deliver_diffuse_power(*state, work->shareQ31, flags, power, diffuse_power);
    Zelvo_MMHF_COHVAD(state, work->squaredQ15);
}

}  // extern "C"

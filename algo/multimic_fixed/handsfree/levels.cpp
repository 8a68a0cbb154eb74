// How loud the far end, the two microphones and the talker's harmonics are.
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

// Mean squares of the reference's samples.
constexpr int64_t kSilentReference = 500;
constexpr int64_t kLoudReference = 2000;
// Above 0 because the value moves by doubling and halving: from 0 it could not grow again.
constexpr int32_t kLeastEchoFreeQ31 = q31(0.005);
constexpr int32_t kMostEchoFreeQ31 = q31(0.25);

constexpr int32_t kKeepDifferenceQ31 = q31(0.8);

constexpr int kFewestHarmonics = 5;  // bins, for a level to be measured
constexpr int32_t kKeepSpeechQ31 = q31(127.0 / 128);
constexpr int32_t kKeepEarlySpeechQ31 = q31(0.875);
constexpr int kEarlySpeechFrames = 19;
constexpr int kMostSpeechFrames = 400;
constexpr int16_t kMostWeakerDbQ8 = db_q8(10);  // than the usual harmonics, for a weight of 0.1

// One over the decibels by which a harmonic is weaker than the talker's usual ones.
int16_t harmonic_weight_q15(int16_t usual_db_q8, int64_t power)
{
    // A harmonic as loud as usual, or louder, is held at 1 dB and gets full weight; one 4 dB
    // weaker gets 1/4, or 8192. The lower bound also keeps the divisor above 0.
    const int32_t weaker_db_q8 = std::clamp(sub16(usual_db_q8, power_db_q8(power)), db_q8(1), kMostWeakerDbQ8);
    return sat16(divide_q(db_q8(1), weaker_db_q8, 15));
}

// In the first 19 frames a second, faster smoothing follows the slow one, so the level keeps
// 127/128 * 0.875 = 0.868 of its old value per frame. About 7% of the start value is left after
// them; from then on a frame counts for 1/128.
void follow_speech_level(Speech& speech, int16_t frame_db_q8)
{
    count_up(speech.frames, kMostSpeechFrames);
    speech.frameDbQ8 = frame_db_q8;
    speech.levelDbQ8 = smooth16(speech.levelDbQ8, frame_db_q8, kKeepSpeechQ31);
    if (speech.frames <= kEarlySpeechFrames) {
        speech.levelDbQ8 = smooth16(speech.levelDbQ8, frame_db_q8, kKeepEarlySpeechQ31);
    }
}

}  // namespace

extern "C" {

void Zelvo_MMHF_EchoDetect_HIFI(AudioMmhfState* state, const int16_t* reference)
{
    int64_t energy = 0;
    for (int i = 0; i < state->frameLen; ++i) {
        energy += reference[i] * reference[i];
    }
    const int64_t mean_square = energy / state->frameLen;
    // Silence doubles the value, a loud far end quarters it, and the range between, both limits
    // included, halves it. From 0.005 six silent frames lead to 0.25, but three loud ones lead
    // back: 0.0625, 0.0156, 0.005.
    const int octaves = mean_square < kSilentReference ? 1 : mean_square > kLoudReference ? -2 : -1;
    Levels& levels = state->levels;
    levels.previousEchoFreeQ31 = levels.echoFreeQ31;
    levels.echoFreeQ31 = std::clamp(shl32(levels.echoFreeQ31, octaves), kLeastEchoFreeQ31, kMostEchoFreeQ31);
}

int16_t Zelvo_MMHF_MicDifLevel_HIFI(AudioMmhfState* state, const int32_t* main, const int32_t* second)
{
    const auto bins = static_cast<uint32_t>(state->bins());
    const int16_t main_db_q8 = Zelvo_MMHF_Power_HIFI(main, bins);
    const int16_t second_db_q8 = Zelvo_MMHF_Power_HIFI(second, bins);
    Levels& levels = state->levels;
    levels.micDifferenceDbQ8 =
        smooth16(levels.micDifferenceDbQ8, abs16(sub16(main_db_q8, second_db_q8)), kKeepDifferenceQ31);
    // The old level has to be saved before the next line replaces it.
    levels.previousFrameDbfsQ8 = levels.frameDbfsQ8;
    levels.frameDbfsQ8 = sub16(main_db_q8, full_scale_db_q8(is_wide(*state)));
    return second_db_q8;
}

void Zelvo_MMHF_TraceSpPowerAftPreNR_HIFI(AudioMmhfState* state, uint8_t* flags, const int64_t* power,
                                          int16_t* weight_q15)
{
    Speech& speech = state->speech;
    speech.harmonics = count_flags(flags, 0, kLowBins);
    if (speech.harmonics > 0) {
        // Harmonics are counted below 4 kHz alone, so a single one there flags the bins above as
        // well.
        std::fill(flags + kLowBins, flags + kWideBins + 1, uint8_t{1});
        speech.framesSinceHarmonics = 0;
    } else {
        count_up(speech.framesSinceHarmonics);
    }
    std::fill_n(weight_q15, kWideBins + 2, kMax16);
    // With too few harmonics, or with echo about, the weights stay at their maximum and the
    // talker's level is left alone.
    if (speech.harmonics < kFewestHarmonics || !echo_free(*state)) {
        return;
    }
    int64_t sum = 0;
    for (int k = 0; k < kLowBins; ++k) {
        if (flags[k] != 0) {
            sum = add64(sum, power[k]);
            // Weighed against the level of earlier frames; this one joins it after the loop.
            weight_q15[k] = harmonic_weight_q15(speech.levelDbQ8, power[k]);
        }
    }
    follow_speech_level(speech, power_db_q8(sum / speech.harmonics));
}

int16_t Zelvo_MMHF_AvgFunction(const int16_t* values, int32_t first, int32_t last, int32_t invert)
{
    if (last < first) {
        return 0;
    }
    const int32_t count = last - first + 1;
    // The 16 extra bits let the shift round to the nearest: 1, 2, 2 give 5/3 and so 2, or 32765
    // inverted.
    const int16_t mean = sat16(shr_round32(divide_q(AudioCommonSum16Vec(values + first, count), count, 16), 16));
    return invert == 1 ? sub16(kMax16, mean) : mean;
}

}  // extern "C"

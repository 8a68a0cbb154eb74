// The last touches to the loudspeakers' finished frames: which band each plays, how loud, and when.
#include "algo/chain_fixed/chain.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"

namespace {

// The ramp writes this many samples whatever the frame length, so a frame must hold at least 80.
constexpr int kRampSamples = 80;  // at every rate

// Two sections make a fourth-order filter, whose low and high outputs add up to an all-pass.
void cross_over(const int32_t* feedback_q20, const int32_t* numerator_q20, int64_t (&history)[2][2], int16_t* samples,
                int n)
{
    // The frame is filtered in place, so the second section takes the first one's output. Each
    // section keeps its own history between frames.
    for (auto& section : history) {
        AudioCommonFilt16Order2(samples, samples, feedback_q20, numerator_q20, &section[kHistoryIn],
                                &section[kHistoryOut], n);
    }
}

// From `gain_q15` back to 1.
void AudioVoiceDnGainRamp(int16_t* samples, int16_t gain_q15)
{
    // One eightieth of what the gain lacks to 1: from 16384, a half, the step is about 205.
    const int16_t step_q15 = fix::sat16(AudioCommonLdivideQ(fix::kOneQ15 - gain_q15, kRampSamples * fix::kOneQ15, 15));
    for (int i = 0; i < kRampSamples; ++i) {
        gain_q15 = fix::add16(gain_q15, step_q15);
        samples[i] = fix::mul_q15(samples[i], gain_q15);
    }
}

// While the far end plays music.
void attenuate(const AudioVoiceState& state, uint8_t steps, int16_t gain_q15, int16_t& attenuated, int16_t* samples,
               int n)
{
    if (state.common->param.stereoAttenEnable != 1 || steps == 0) {
        return;
    }
    if (state.dyn.music == 1) {
        attenuated = 1;
        AudioCommonGain(samples, samples, gain_q15, 15, n);
    } else if (attenuated != 0) {
        // Clearing the flag makes the ramp run once, on the first frame after the music.
        attenuated = 0;
        AudioVoiceDnGainRamp(samples, gain_q15);
    }
}

// Puts the previous frame's last `count` samples in front and holds back this frame's, so `count`
// must not exceed n. With a, b held and a frame 1 2 3 4 5, the frame becomes a b 1 2 3 and 4, 5
// are held.
void delay(int16_t* held, int count, int16_t* samples, int n)
{
    std::rotate(samples, samples + n - count, samples + n);
    std::swap_ranges(samples, samples + count, held);
}

}  // namespace

void mute_speakers(const AudioVoiceState& state, int16_t* main, int16_t* second, int n)
{
    if ((state.mutes & kVoiceMuteMain) != 0) {
        std::fill_n(main, n, 0);
    }
    if ((state.mutes & kVoiceMuteSecond) != 0) {
        std::fill_n(second, n, 0);
    }
}

void attenuate_main_speaker(AudioVoiceState& state, int16_t* main, int n)
{
    AudioCommonState& common = *state.common;
    attenuate(state, common.param.mainAtten, common.mainAttenQ15, common.attenWords.main, main, n);
}

void finish_two_speakers(AudioVoiceState& state, int16_t* main, int16_t* second, int n)
{
    AudioCommonState& common = *state.common;
    const AudioCommonParam& param = common.param;
    if (param.xoverTypeMain != kCrossoverNone) {
        cross_over(common.xoverA, common.xoverB1, common.xoverState[0], main, n);
    }
    if (param.xoverTypeSecond != kCrossoverNone) {
        cross_over(common.xoverA, common.xoverB2, common.xoverState[1], second, n);
    }
    // Muting after the filters keeps their histories running; muting before the delay lets samples
    // already held still play.
    mute_speakers(state, main, second, n);
    attenuate_main_speaker(state, main, n);
    attenuate(state, param.secondAtten, common.secondAttenQ15, common.attenWords.second, second, n);
    // A channelDelay of -3 holds main back by 3 samples, 3 holds second back, and 0 changes
    // nothing.
    delay(common.chDelayBuf, std::abs(param.channelDelay), param.channelDelay < 0 ? main : second, n);
}

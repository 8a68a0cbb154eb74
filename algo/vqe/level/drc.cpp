/*
 * Compresses 32-bit frames along a curve of levels. For each channel a copy of the frame gets the
 * pre-gain and is followed by an envelope, whose peak is turned into a level; the curve and a
 * smoothing over frames make a gain of it. That gain then goes onto the untouched frame, faded in
 * from the previous frame's end gain, followed by the pre-gain and by dips around samples beyond
 * 16 bits. Init comes first, then SetParams, then Apply for each frame. One scratch buffer serves
 * the channels in turn.
 */
#include "algo/vqe/level/drc.h"

#include <algorithm>

#include "algo/common/checks.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/rules.h"
#include "algo/vqe/level/drc_math.h"

namespace {

constexpr int32_t kUnityQ15 = 32768;
// Full scale in the units of the level: 20 * log10(32768) is 90.31 dB, and 16 times that is 1445.
// Subtracting it makes levels relative to full scale.
constexpr int32_t kFullScaleDbQ4 = 1445;
// The fade is not limited by the frame length, so a frame needs at least this many samples.
constexpr int kCrossfade = 64;  // samples

// a * b / 2^shift, to the nearest.
inline int32_t scaled(int64_t a, int64_t b, int shift)
{
    // Half a unit is added before the shift, so shift must be at least 1. Ties go upwards: with a
    // shift of 1, 3 becomes 2 and -3 becomes -1.
    return fix::sat32((a * b + (int64_t{1} << (shift - 1))) >> shift);
}

void multiply(const int32_t* in, int32_t* out, int32_t length, int32_t gain_q15)
{
    for (int32_t i = 0; i < length; ++i) {
        out[i] = scaled(in[i], gain_q15, 15);
    }
}

// The share of the way to go in one step is 10 / time: 10 goes all the way at once and 20 goes
// half. The range check on the times keeps the share at 1 or less and the divisor away from 0.
int32_t smoothing_q20(uint8_t time)
{
    return AudioVqeVoiceDrcLDivideQ2(10, time, 20);
}

constexpr bool is_level(int16_t db_q4)
{
    // From -90 dB to 0 dB, in sixteenths of a dB.
    return db_q4 >= -1440 && db_q4 <= 0;
}

// Where the lowest point lies above the last knee in one of its two levels alone, noise
// would leave the louder the softer it is. Below that knee its own gain goes on instead.
void straighten_falling_end(VqeDrcParams& params)
{
    const int32_t output = params.outputLevels[5] - params.lowestOutput;
    const int32_t input = params.inputKnees[5] - params.lowestInput;
    // With the last knee at -960 for both levels and the lowest point at input -1280, output -800,
    // the differences are 320 and -160. Their product is negative, so the point moves onto the
    // knee, and find_slopes then gives that stretch a slope of 1.
    if (input == 0 ? output < 0 : output * input < 0) {
        params.lowestInput = params.inputKnees[5];
        params.lowestOutput = params.outputLevels[5];
    }
}

// The curve's slopes from one point to the next, Q15. Two points at the same
// input have none between them; the gain then stays as it is.
void find_slopes(const VqeDrcParams& params, int32_t* slopes)
{
    for (int j = 0; j < 6; ++j) {
        const int32_t output = params.outputLevels[j] - (j < 5 ? params.outputLevels[j + 1] : params.lowestOutput);
        const int32_t input = params.inputKnees[j] - (j < 5 ? params.inputKnees[j + 1] : params.lowestInput);
        // A slope of 16384 lets the output rise by half a dB for each dB of input. Equal inputs
        // must not get to the division.
        slopes[j] = input == 0 ? kUnityQ15 : AudioVqeVoiceDrcLDivideQ2(output, input, 15);
    }
}

int32_t linear_gain_q15(int32_t gain_db_q4)
{
    constexpr int32_t kMostDbQ4 = 1536;
    // The limit of 96 dB is a factor of about 63096, which in Q15 still fits into 32 bits.
    const int32_t size = std::min(fix::abs32(gain_db_q4), kMostDbQ4);
    // 320 is 20 dB in Q4, so the quotient is the exponent of ten. The power is taken of the size
    // alone and inverted for a negative gain: 96, or 6 dB, gives about 65381, and -96 about 16423.
    const int32_t gain = AudioVqeVoiceDrcLExp10i(AudioVqeVoiceDrcLDivideQ2(size, 320, 15));
    return gain_db_q4 < 0 ? AudioVqeVoiceDrcLDivideQ2(kUnityQ15, gain, 15) : gain;
}

// The gain dip around a sample that passes full scale: `gain` in the middle,
// near unity at kHalf samples from it.
inline int32_t dipped(int32_t sample, int32_t gain_q15)
{
    // The doubling comes before the shift, so this is sample * gain / 32768 in 64 bits, rounded
    // down and not to the nearest as in scaled().
    return fix::sat32(2 * (int64_t{sample} * gain_q15) >> 16);
}

template <int kHalf, int kDirection>
void dip_half(int32_t* centre, int32_t gain_q15, int32_t step_q15)
{
    for (int k = 1; k <= kHalf; ++k) {
        // The step comes before the product, as the centre has already had the gain itself:
        // neighbour k gets gain + k * step.
        gain_q15 = fix::add32(gain_q15, step_q15);
        centre[kDirection * k] = dipped(centre[kDirection * k], gain_q15);
    }
}

template <int kHalf>
void remove_overshoots(int32_t* frame, int32_t length)
{
    constexpr int32_t kTarget = 32760;
    // Stays kHalf samples away from both ends, so that a dip never reaches outside the frame.
    for (int32_t i = kHalf; i < length - kHalf; ++i) {
        // Samples are judged as they are now. One that an earlier dip has already brought into
        // range gets no dip of its own.
        if (frame[i] == fix::sat16(frame[i])) {
            continue;
        }
        const int32_t gain = AudioVqeVoiceDrcLDivideQ2(kTarget, fix::abs32(frame[i]), 15);
        // Divided by kHalf + 1, so that the gain would be back at unity one sample beyond the dip.
        // A sample of 65520 gets a gain of 16384; with kHalf at 8 the step is 1820 and the
        // outermost neighbour gets 30944.
        const int32_t step = AudioVqeVoiceDrcLDivideQ2(kUnityQ15 - gain, kHalf + 1, 0);
        frame[i] = dipped(frame[i], gain);
        dip_half<kHalf, 1>(frame + i, gain, step);
        dip_half<kHalf, -1>(frame + i, gain, step);
    }
}

int32_t apply(VqeDrcChannel& channel, int32_t* frame, int32_t* work)
{
    constexpr int32_t kCounterEnd = 1 << 28;
    constexpr int32_t kCounterRestart = 10000;
    const int32_t length = channel.frameLength;
    // The counter restarts at 10000 and not at 0, because values below 2 mark the first frame,
    // which skips both the gain's smoothing and the fade.
    channel.frameCounter = channel.frameCounter + 1 >= kCounterEnd ? kCounterRestart : channel.frameCounter + 1;

    const VqeDrcRamp ramp = AudioVqeDrcGainApply(&channel, frame, work);
    AudioVqeDrcMultGain(&channel, ramp, frame, work);
    // Set after AudioVqeDrcMultGain, which still needs the previous frame's end gain for its fade.
    // The ramp is counted in whole groups of four samples, and a step of 0 leaves the gain as it
    // is.
    channel.endGainQ15 = fix::sat32(ramp.gain_q15 - int64_t{4} * ramp.step_q15 * (length / 4));
    // The guards are looked at last, so the frame has already been changed when a broken one is
    // reported.
    return AudioVqeVoiceDrcCheckMem(&channel);
}

}  // namespace

extern "C" {

// The size covers the state and, directly behind it, one record for each channel, which is how
// Init lays them out.
int32_t AudioVqeDrcGetSize(int32_t channels, uint32_t* size)
{
    if (bad_channel_count(channels)) {
        return kVqeDrcSizeBadChannels;
    }
    if (const int32_t error = pointer_code(size, kVqeDrcNullSize, kVqeDrcMisalignedSize, 4); error != 0) {
        return error;
    }
    *size = static_cast<uint32_t>(channels * sizeof(VqeDrcChannel) + sizeof(VqeDrcState));
    return 0;
}

int32_t AudioVqeDrcInit(VqeDrcState* state, int32_t rate, int32_t channels, int32_t frame_length)
{
    // 1 dB. It has no effect while frameCounter is below 2, as the gain then jumps to its target.
    constexpr int32_t kFirstGainDbQ4 = 16;
    if (const int32_t error = pointer_code(state, kVqeDrcInitNullState, kVqeDrcInitMisalignedState); error != 0) {
        return error;
    }
    if (!known_rate(rate)) {
        return kVqeDrcBadRate;
    }
    if (bad_channel_count(channels)) {
        return kVqeDrcInitBadChannels;
    }
    *state = {};
    state->channelCount = static_cast<int16_t>(channels);
    auto* const records = reinterpret_cast<VqeDrcChannel*>(state + 1);
    for (int i = 0; i < channels; ++i) {
        // The state points into its own block of memory, so a block that was copied or moved needs
        // a new Init.
        state->channels[i] = &records[i];
        records[i].guard1 = records[i].guard2 = kGuardWord;
        records[i].frameLength = frame_length;
        records[i].gainDbQ4 = kFirstGainDbQ4;
        records[i].channelCount = static_cast<int16_t>(channels);
    }
    return 0;
}

int32_t AudioVqeDrcTimeCheck(const VqeDrcParams* params)
{
    const auto bad = [](uint8_t time) { return outside(time, 10, 126); };
    return first_failure({{bad(params->release), kVqeDrcBadRelease},
                          {bad(params->attack), kVqeDrcBadAttack},
                          {bad(params->gainFall), kVqeDrcBadGainFall},
                          {bad(params->gainRise), kVqeDrcBadGainRise}});
}

int32_t AudioVqeVoiceDrcSetParamsLevelOldCheck(const VqeDrcParams* params)
{
    const int16_t* const outputs = params->outputLevels;
    const int16_t* const inputs = params->inputKnees;
    // Both lists must fall or stay level from one entry to the next, which the curve's search from
    // the loudest knee downwards relies on. Entry 5 is compared with entry 4 here; its range is
    // checked by the next function.
    for (int k = 0; k < 5; ++k) {
        if (!is_level(outputs[k])) {
            return kVqeDrcBadOutputLevel;
        }
        if (!is_level(inputs[k])) {
            return kVqeDrcBadInputKnee;
        }
        if (outputs[k + 1] > outputs[k]) {
            return kVqeDrcBadOutputLevel;
        }
        if (inputs[k + 1] > inputs[k]) {
            return kVqeDrcBadInputKnee;
        }
    }
    return 0;
}

int32_t AudioVqeVoiceDrcSetParamsLevelDbCheck(const VqeDrcParams* params)
{
    if (!is_level(params->outputLevels[5])) {
        return kVqeDrcBadOutputLevel;
    }
    return is_level(params->inputKnees[5]) ? 0 : kVqeDrcBadInputKnee;
}

int32_t AudioVqeVoiceDrcSetParamsLevelReverseCheck(const VqeDrcParams* params)
{
    // Checks the range alone. Where the point lies in relation to the last knee is settled by
    // straighten_falling_end.
    return is_level(params->lowestInput) && is_level(params->lowestOutput) ? 0 : kVqeDrcBadLowestPoint;
}

int32_t AudioVqeVoiceDrcSetParamsCheck(const VqeDrcParams* params)
{
    // From -10 dB to 30 dB.
    if (params->preGainQuarterDb < -40 || params->preGainQuarterDb > 120) {
        return kVqeDrcBadPreGain;
    }
    for (const auto check : {AudioVqeDrcTimeCheck, AudioVqeVoiceDrcSetParamsLevelOldCheck,
                             AudioVqeVoiceDrcSetParamsLevelDbCheck, AudioVqeVoiceDrcSetParamsLevelReverseCheck}) {
        if (const int32_t error = check(params); error != 0) {
            return error;
        }
    }
    return 0;
}

int32_t AudioVqeDrcSetParams(VqeDrcState* state, const VqeDrcParams* params)
{
    if (const int32_t error = pointer_code(state, kVqeDrcSetNullState, kVqeDrcSetMisalignedState); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kVqeDrcNullParams, kVqeDrcMisalignedParams); error != 0) {
        return error;
    }
    if (bad_channel_count(state->channelCount)) {
        return kVqeDrcSetBadChannels;
    }
    for (int i = 0; i < state->channelCount; ++i) {
        VqeDrcChannel* const channel = state->channels[i];
        if (const int32_t error = pointer_code(channel, kVqeDrcSetNullChannel, kVqeDrcSetMisalignedChannel);
            error != 0) {
            return error;
        }
        // The same parameters are checked for each channel, so bad ones are refused at the first,
        // before anything is stored. A bad channel pointer further on leaves the earlier channels
        // with the new set.
        if (const int32_t error = AudioVqeVoiceDrcSetParamsCheck(params); error != 0) {
            return error;
        }
        channel->params = *params;
        // Changes the channel's own copy; the caller's parameters stay as they are.
        straighten_falling_end(channel->params);
    }
    return 0;
}

int32_t AudioVqeVoiceDrcApplyInputCheck(const VqeDrcState* state, int32_t* const* frames, const int32_t* scratch)
{
    return first_failure({{state == nullptr, kVqeDrcApplyNullState},
                          {misaligned(state, 8), kVqeDrcApplyMisalignedState},
                          {frames == nullptr, kVqeDrcNullFrames},
                          {scratch == nullptr, kVqeDrcNullScratch},
                          {misaligned(scratch, 8), kVqeDrcMisalignedScratch}});
}

int32_t AudioVqeVoiceDrcCheckMem(const VqeDrcChannel* channel)
{
    return channel->guard1 == kGuardWord && channel->guard2 == kGuardWord ? 0 : kVqeDrcGuardBroken;
}

int32_t AudioVqeVoiceDrcApply(VqeDrcState* state, int32_t* const* frames, int32_t* scratch)
{
    if (const int32_t error = AudioVqeVoiceDrcApplyInputCheck(state, frames, scratch); error != 0) {
        return error;
    }
    if (bad_channel_count(state->channelCount)) {
        return kVqeDrcApplyBadChannels;
    }
    // An error ends the loop at its channel; the channels before it have already been processed.
    for (int i = 0; i < state->channelCount; ++i) {
        VqeDrcChannel* const channel = state->channels[i];
        if (const int32_t error = pointer_code(channel, kVqeDrcApplyNullChannel, kVqeDrcApplyMisalignedChannel);
            error != 0) {
            return error;
        }
        if (misaligned(frames[i], 8)) {
            return kVqeDrcMisalignedFrame;
        }
        if (const int32_t error = apply(*channel, frames[i], scratch); error != 0) {
            return error;
        }
    }
    return 0;
}

// The level that the curve makes of an input level, dB Q4.
int32_t AudioVqeVoiceDrcGainApplyDbGainTransform(const VqeDrcChannel* channel, const int32_t* slopes,
                                                 int32_t level_db_q4)
{
    const VqeDrcParams& params = channel->params;
    // Takes the first knee at or below the level. Knee 0 is not asked for, so the first slope goes
    // on above it. With knee 1 at -320, its output at -240 and a slope of 16384, a level of -160
    // gives -240 + 80 = -160.
    for (int k = 1; k < 6; ++k) {
        if (level_db_q4 >= params.inputKnees[k]) {
            return params.outputLevels[k] + scaled(slopes[k - 1], level_db_q4 - params.inputKnees[k], 15);
        }
    }
    // Counted from the lowest point, so the last slope also goes on below it.
    return params.lowestOutput + scaled(slopes[5], level_db_q4 - params.lowestInput, 15);
}

// Measures the pre-gained frame and finds its gain.
VqeDrcRamp AudioVqeDrcGainApply(VqeDrcChannel* channel, const int32_t* frame, int32_t* work)
{
    const int32_t length = channel->frameLength;
    // The pre-gain and the envelope go onto a copy, because AudioVqeDrcMultGain still needs the
    // frame as it came.
    std::copy_n(frame, length, work);
    AudioVqeDrcGainApplyPassGain(channel, AudioVqeVoiceDrcGainApplyAllpassGain(channel), work);
    AudioVqeDrcGainApplySmoothSampleAlpha(channel, work, work, smoothing_q20(channel->params.attack),
                                          smoothing_q20(channel->params.release));
    // At least 1, as silence would otherwise lead to a division by 0 and to the logarithm of 0.
    const int32_t peak = std::max(*std::max_element(work, work + length), 1);
    // The gain that takes the envelope's peak to 32768: a peak of 16384 gives 65536, a factor of
    // 2.
    const int32_t full_scale_gain = AudioVqeVoiceDrcLDivideQ2(kUnityQ15, peak, 15);

    int32_t slopes[6];
    int32_t level = 0;
    find_slopes(channel->params, slopes);
    const int32_t gain = AudioVqeDrcGainApplyDbToMulti(peak, channel, slopes, &level);
    if (full_scale_gain >= gain) {
        return {gain, 0};
    }
    // The frame ends at full scale, and the next one starts from there.
    channel->gainDbQ4 = -level;
    // The fall for each sample: from 65536 to 49152 over 160 samples it is about 102.
    return {gain, AudioVqeVoiceDrcLDivideQ2(gain - full_scale_gain, length * kUnityQ15, 15)};
}

void AudioVqeDrcMultGain(const VqeDrcChannel* channel, VqeDrcRamp ramp, int32_t* frame, int32_t* work)
{
    // The order matters: the gain is written to work, the fade reads the original frame once more,
    // and the last step overwrites the frame with the result.
    AudioVqeDrcMultGainLastCal(channel, frame, work, ramp.gain_q15, ramp.step_q15);
    if (channel->frameCounter >= 2) {
        AudioVqeDrcMultGainLast(channel, frame, work);
    }
    // The measurement put the pre-gain on its own copy, so the output needs it here as well.
    AudioVqeDrcMutiAllpassionGain(channel, work);
    AudioVqeDrcMultGainPreventcClippingProcess(channel, work, frame, nullptr);
}

int32_t AudioVqeVoiceDrcGainApplyAllpassGain(const VqeDrcChannel* channel)
{
    const int32_t quarter_db = channel->params.preGainQuarterDb;
    // 80 quarter dB are 20 dB, so the quotient is the exponent of ten: 24, or 6 dB, gives 0.3 and
    // a factor of about 2.
    const int32_t gain = AudioVqeVoiceDrcLExp10i(AudioVqeVoiceDrcLDivideQ2(std::abs(quarter_db), 80, 15));
    return quarter_db < 0 ? AudioVqeVoiceDrcLDivideQ2(kUnityQ15, gain, 15) : gain;
}

int32_t AudioVqeVoiceDrcGainApplyGainControl(const VqeDrcChannel* channel, int32_t, int32_t, int32_t target_db_q4)
{
    const int32_t gain = channel->gainDbQ4;
    // The first frame has no earlier gain to move on from, so it takes the target at once.
    if (channel->frameCounter < 2) {
        return target_db_q4;
    }
    const uint8_t time = gain < target_db_q4 ? channel->params.gainRise : channel->params.gainFall;
    // From 0 towards -96 with a time of 20 the gain goes to -48. Rounding to whole sixteenths lets
    // it rest short of the target: with a time of 126 a distance of 6 gives 0.48, which rounds to
    // no step.
    return fix::add32(gain, scaled(smoothing_q20(time), fix::sub32(target_db_q4, gain), 20));
}

int32_t AudioVqeDrcGainApplySmoothSampleAlpha(VqeDrcChannel* channel, const int32_t* in, int32_t* out,
                                              int32_t attack_q20, int32_t release_q20)
{
    const int32_t length = channel->frameLength;
    // Added to the attack share under the mask, this gives the release share when the level falls;
    // a mask of 0 leaves the attack share. Each sample is read before its place is written, so in
    // and out may be the same buffer.
    const int32_t difference_q20 = fix::wrap_sub32(release_q20, attack_q20);
    int32_t envelope = channel->envelope;
    for (int32_t i = 0; i < length; ++i) {
        // No step needs a clamp: it leads part of the way from one level to another. The
        // sign as a mask spares a branch that no processor can foresee.
        const int32_t distance = fix::wrap_sub32(fix::abs32(in[i]), envelope);
        const int32_t share_q20 = fix::wrap_add32(attack_q20, difference_q20 & (distance >> 31));
        envelope = fix::wrap_add32(envelope, static_cast<int32_t>((int64_t{share_q20} * distance + (1 << 19)) >> 20));
        out[i] = envelope;
    }
    channel->envelope = envelope;
    return envelope;
}

int32_t AudioVqeDrcGainApplyGain(int32_t log2_q15)
{
    constexpr int64_t kDbOfOctave = 197263;  // about 16 * 20 log10(2), Q11
    // Q15 times Q12 gives Q27. A peak of 32768 has a logarithm of 15, or 491520 in Q15, and comes
    // out as 1445, which the caller's subtraction turns into level 0.
    return scaled(log2_q15, 2 * kDbOfOctave, 27);
}

int32_t AudioVqeDrcGainApplyDbToMulti(int32_t peak, VqeDrcChannel* channel, const int32_t* slopes, int32_t* level_db_q4)
{
    const int32_t level = AudioVqeDrcGainApplyGain(AudioVqeDrcLog2(peak)) - kFullScaleDbQ4;
    // The curve gives an output level; its distance from the input level is the gain to aim for.
    const int32_t target = AudioVqeVoiceDrcGainApplyDbGainTransform(channel, slopes, level) - level;
    channel->gainDbQ4 = AudioVqeVoiceDrcGainApplyGainControl(channel, 0, 0, target);
    *level_db_q4 = level;
    return linear_gain_q15(channel->gainDbQ4);
}

void AudioVqeDrcGainApplyPassGain(const VqeDrcChannel* channel, int32_t gain_q15, int32_t* frame)
{
    multiply(frame, frame, channel->frameLength, gain_q15);
}

void AudioVqeDrcMutiAllpassionGain(const VqeDrcChannel* channel, int32_t* frame)
{
    if (channel->params.preGainQuarterDb != 0) {
        AudioVqeDrcGainApplyPassGain(channel, AudioVqeVoiceDrcGainApplyAllpassGain(channel), frame);
    }
}

void AudioVqeDrcMultGainLastCal(const VqeDrcChannel* channel, const int32_t* in, int32_t* out, int32_t gain_q15,
                                int32_t step_q15)
{
    const int32_t length = channel->frameLength;
    if (step_q15 == 0) {  // nearly always
        multiply(in, out, length, gain_q15);
        return;
    }
    for (int32_t i = 0; i < length; ++i) {
        // Lowered before it is used, so the last sample gets the gain minus length times the step,
        // the value that the ramp was planned to end at.
        gain_q15 = fix::sub32(gain_q15, step_q15);
        out[i] = scaled(in[i], gain_q15, 15);
    }
}

void AudioVqeDrcMultGainLast(const VqeDrcChannel* channel, const int32_t* in, int32_t* out)
{
    const int32_t end_gain_q15 = channel->endGainQ15;
    for (int i = 0; i < kCrossfade; ++i) {
        const int64_t before = scaled(in[i], end_gain_q15, 15);
        // The weights add up to 64, hence the shift by 6. They go from 63 parts old and 1 new to
        // the new gain alone at the last sample. With a sample of 100, an old gain of 2 and a new
        // one of 1, i = 31 gives (200 * 32 + 100 * 32) / 64 = 150.
        out[i] = scaled(before * (kCrossfade - 1 - i) + int64_t{out[i]} * (i + 1), 1, 6);
    }
}

void AudioVqeDrcMultGainPreventcClippingProcessSeventeenPoint(int32_t* frame, int32_t length)
{
    remove_overshoots<8>(frame, length);
}
void AudioVqeDrcMultGainPreventClippingProcessNinePoint(int32_t* frame, int32_t length)
{
    remove_overshoots<4>(frame, length);
}
void AudioVqeDrcMultGainPreventClippingProcessFivePoint(int32_t* frame, int32_t length)
{
    remove_overshoots<2>(frame, length);
}

void AudioVqeDrcMultGainPreventcClippingProcess(const VqeDrcChannel* channel, int32_t* frame, int32_t* out, int32_t*)
{
    const int32_t length = channel->frameLength;
    int32_t low = 0;
    int32_t high = 0;
    for (int32_t i = 0; i < length; ++i) {
        low = std::min(low, frame[i]);
        high = std::max(high, frame[i]);
    }
    // The wide dips come first, being the gentlest, and the narrower ones then reach closer to the
    // frame's ends: of 160 samples the passes look at 8 to 151, 4 to 155 and 2 to 157. A frame
    // within 16 bits is copied unchanged.
    if (low < fix::kMin16 || high > fix::kMax16) {
        AudioVqeDrcMultGainPreventcClippingProcessSeventeenPoint(frame, length);
        AudioVqeDrcMultGainPreventClippingProcessNinePoint(frame, length);
        AudioVqeDrcMultGainPreventClippingProcessFivePoint(frame, length);
    }
    std::copy_n(frame, length, out);
}

// ---- For hosts: nothing in the library calls these ----

int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainOne(int32_t delta, const int32_t* slopes)
{
    // The share of one stretch of the curve alone: delta is the distance from a point in dB Q4,
    // and the caller has to add that point's output level. The five functions below do the same
    // with the other slopes.
    return scaled(delta, slopes[0], 15);
}
int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainSecond(int32_t delta, const int32_t* slopes)
{
    return scaled(delta, slopes[1], 15);
}
int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainThird(int32_t delta, const int32_t* slopes)
{
    return scaled(delta, slopes[2], 15);
}
int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainFour(int32_t delta, const int32_t* slopes)
{
    return scaled(delta, slopes[3], 15);
}
int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainFive(int32_t delta, const int32_t* slopes)
{
    return scaled(delta, slopes[4], 15);
}
int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainSix(int32_t delta, const int32_t* slopes)
{
    return scaled(delta, slopes[5], 15);
}

void AudioVqeDrcSevGain(int32_t* centre, int32_t gain_q15, int32_t step_q15)
{
    // Despite the names, this one and the next each change eight samples, this one those after the
    // centre and the next those before it. The centre itself is left alone.
    dip_half<8, 1>(centre, gain_q15, step_q15);
}
void AudioVqeDrcSevenStepGain(int32_t* centre, int32_t gain_q15, int32_t step_q15)
{
    dip_half<8, -1>(centre, gain_q15, step_q15);
}
void AudioVqeDrcMultGainNineStepGain(int32_t* centre, int32_t gain_q15, int32_t step_q15)
{
    // Four samples after the centre; the next function takes the four before it.
    dip_half<4, 1>(centre, gain_q15, step_q15);
}
void AudioVqeDrcMultGainNineGain(int32_t* centre, int32_t gain_q15, int32_t step_q15)
{
    dip_half<4, -1>(centre, gain_q15, step_q15);
}
void AudioVqeDrcMultGainPreventClippingProcessFivePointGain(int32_t* centre, int32_t gain_q15, int32_t step_q15)
{
    *centre = dipped(*centre, gain_q15);
    // Of the five points this changes the centre and the two after it. The centre gets the gain
    // itself, before the first step is added.
    dip_half<2, 1>(centre, gain_q15, step_q15);
}

void AudioVqeDrcMultGainLastPartVs(const VqeDrcChannel* channel, const int32_t* in, int32_t* out)
{
    AudioVqeDrcMultGainLast(channel, in, out);
}

}  // extern "C"

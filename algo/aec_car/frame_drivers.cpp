// From samples to samples: analysis, the linear stage and synthesis, for each frame
// length and rate that a host may have.
#include <algorithm>
#include <cstring>

#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_car/car_echo_canceller.h"
#include "algo/aec_car/framing.h"
#include "algo/aec_car/linear/linear_stage.h"
#include "algo/aec_car/tables.h"
#include "algo/aec_car/vectors.h"
#include "algo/common/float/lanes.h"

using namespace car_aec;

namespace {

// The 8 ms canceller path works on two microphones; outputs 2 and 3 are then filled from these
// same two.
constexpr int kMicrophones8ms = 2;
constexpr int kHop48k = 3 * kHop8ms;

struct Inputs {
    const int16_t* mics[kOutputs];
    const int16_t* references[kReferences];
};

// The analysis is over before anything else uses the scratch.
CarAecWork* work_area(void* scratch)
{
    // The canceller's work lies at the very end, so the scratch must hold kCarAecScratchBytes in
    // full, not just what the analysis takes. The inverse transform borrows the same bytes, which
    // works because the canceller has returned by then.
    return reinterpret_cast<CarAecWork*>(static_cast<uint8_t*>(scratch) + kCarAecScratchBytes - kCarAecWorkBytes);
}

int usable_channels(int32_t channels)
{
    // Keeps a host's count within the four outputs that exist: -1 gives 0 and 9 gives 4.
    return std::clamp(channels, 0, kOutputs);
}

const int16_t* from_sample(const int16_t* samples, int first)
{
    // An absent input must stay null in the second half too. Null plus an offset would no longer
    // compare equal to null, and the analysis would read from it.
    return samples == nullptr ? nullptr : samples + first;
}

void copy_spectrum(const float* from, float* to)
{
    std::copy_n(from, kSpectrumFloats, to);
}

void choose_8ms_frames(SreCarAecCommon& common)
{
    // These lengths stay in the block after the call. TKV_AEC_Process sets none of its own, so a
    // block that has been through here has lost its 10 ms setting until AudioSrecarCommonInit runs
    // again.
    common.hop = kHop8ms;
    common.windowLen = kWindow8ms;
}

void analyse(SreCarAecCommon& common, const Inputs& inputs, int channels, void* scratch)
{
    // The pointers are kept because cancel_echo later hands the references' samples, not their
    // spectra, to the canceller. They point into the caller's buffers and are replaced with the
    // next frame.
    std::ranges::copy(inputs.mics, common.micInputs);
    std::ranges::copy(inputs.references, common.referenceInputs);
    AudioSrecarVoipCommonPreProc(&common, scratch, common.micInputs, channels, common.gainDb, common.referenceInputs);
}

void analyse_8ms(SreCarAecCommon& common, const int16_t* mic0, const int16_t* mic1, const int16_t* ref0,
                 const int16_t* ref1, void* scratch)
{
    choose_8ms_frames(common);
    // Four pointers are recorded but only two channels are transformed. Copying the finished
    // channel blocks, history and spectrum included, gives places 2 and 3 the same result without
    // two more transforms.
    analyse(common, {{mic0, mic1, mic0, mic1}, {ref0, ref1}}, kMicrophones8ms, scratch);
    // The extra channels hear the same microphones.
    std::copy_n(common.channels, kMicrophones8ms, common.channels + kMicrophones8ms);
}

int32_t judge_far_end(SreCarAecCommon& common)
{
    return AudioSrecarCommonFrqEchojudge(&common, common.channels[kReferenceChannel].spectrum);
}

void pass_microphones(SreCarAecCommon& common, int microphones)
{
    // Leaves the block as if no echo had been subtracted. The microphone becomes the linear error
    // as well as the output, so fill_extra_channels has this frame's data to copy even when the
    // canceller has failed.
    for (int mic = 0; mic < microphones; ++mic) {
        copy_spectrum(common.channels[mic].spectrum, common.outputSpectrum[mic]);
        copy_spectrum(common.channels[mic].spectrum, common.linearError[mic]);
        common.highBandRatio[mic] = 1.0f;
    }
}

void cancel_echo(SreCarAecState& state, SreCarAecCommon& common, int microphones, void* scratch)
{
    const int32_t result = ZelvoSreCarAECApply(&state, &common, work_area(scratch), common.referenceInputs[0],
                                               common.referenceInputs[1], microphones, 0.0f);
    // A failure does not reach the host as an error: this frame carries the plain microphones and
    // the driver still returns kCarAecOk.
    if (result != kCarAecOk) {
        pass_microphones(common, microphones);
    }
}

void fill_extra_channels(const SreCarAecState& state, SreCarAecCommon& common)
{
    for (int mic = 0; mic < kMicrophones8ms; ++mic) {
        // Output 2 goes with microphone 0 and output 3 with microphone 1. A nonzero selector gives
        // them the plain microphone, zero the linear error, so this step has to follow
        // cancel_echo.
        const int extra = kMicrophones8ms + mic;
        copy_spectrum(state.suppression.selector != 0 ? common.channels[extra].spectrum : common.linearError[mic],
                      common.outputSpectrum[extra]);
    }
}

SreCarAecOutput& windowed_frame(SreCarAecCommon& common, int channel, const float* window, int length, void* scratch)
{
    SreCarAecOutput& output = common.outputs[channel];
    // The samples come back on the 16-bit scale, because the analysis took its six fraction bits
    // off again and the inverse transform divides by its length.
    CarCommonIfftPro(common.outputSpectrum[channel], output.frame, kFftLength, &common,
                     reinterpret_cast<float*>(work_area(scratch)));
    // Works on four values at a time, so the length must be a multiple of four. If the window is
    // shorter than the transform, the rest of the frame goes unused.
    for (int i = 0; i < length; i += 4) {
        const IntX4 whole = truncate4(load4(output.frame + i) * load4(window + i));
        std::memcpy(output.windowed + i, &whole, sizeof(whole));
    }
    return output;
}

void synthesise_8ms(SreCarAecCommon& common, int channels, void* scratch, int16_t* out)
{
    // Channels lie one after another in `out`: with a hop of 128, channel 3 starts at out[384].
    // The overlapped sum can exceed 16 bits, so it stays in 32 until the last step.
    for (int channel = 0; channel < channels; ++channel) {
        SreCarAecOutput& output = windowed_frame(common, channel, testfilter1.data(), kWindow8ms, scratch);
        AudioSrecarCommonOverlapOut(output.windowed, output.sum, &common, channel);
        AudioSrecarCommonSaturate16Vec(output.sum, out + channel * kHop8ms, kHop8ms);
    }
}

// Runs process(first sample, out) on both halves of a frame and joins them channel
// by channel.
template <int kHop, typename Process>
int32_t in_two_halves(int16_t* out, int32_t channels, Process process)
{
    int16_t halves[2][kOutputs * kHop];
    // The halves must run in time order, since sample histories, overlap sums and the canceller's
    // state pass from the first to the second.
    process(0, halves[0]);
    process(kHop, halves[1]);
    for (int channel = 0; channel < usable_channels(channels); ++channel) {
        // With a hop of 128, channel 1 fills out[256] to out[511], first from halves[0][128] on,
        // then from halves[1][128] on. The halves start uninitialised, so `process` must have
        // written each channel that is copied here.
        for (const int16_t* const half : halves) {
            out = std::copy_n(half + channel * kHop, kHop, out);
        }
    }
    return kCarAecOk;
}

// ---- 48 kHz ----

// 8 ms as three bands of 16 kHz sampling rate, the lowest first.
using Bands = int16_t[kHop48k];

// Returns the lowest band; null for an input that is null.
const int16_t* split_bands(VqeThreeBandState& filter, const int16_t* samples, Bands& bands, float* work)
{
    // A missing reference stays missing for the low-band canceller, and its filter does not move
    // on.
    if (samples == nullptr) {
        return nullptr;
    }
    // The work area holds twice 384 floats, the input first and the three bands of 128 behind it.
    // The result moves to `bands` because the 8 ms driver uses the same scratch next.
    AudioVqeVoiceCommonVecCopyInt16toFloat(samples, kHop48k, work);
    AudioVqeVoiceThreeBandAnalysis(&filter, work, work + kHop48k, kHop48k);
    AudioVqeVoiceCommonVecCopyFloattoInt16(work + kHop48k, kHop48k, bands);
    return bands;
}

// The low band takes three frames through the canceller; the others must take as long.
void delay_upper_bands(SreCarAecCommon& common, Bands* mics)
{
    for (int mic = 0; mic < kMicrophones8ms; ++mic) {
        // One swap stores this frame's 256 upper samples and fetches the oldest ones. With three
        // slots, frame 0 goes into slot 0 and comes out at frame 3; the first three frames get the
        // zeros that Init left.
        std::swap_ranges(mics[mic] + kHop8ms, mics[mic] + kHop48k, common.upperBands[common.oldestUpperBands][mic]);
    }
    common.oldestUpperBands = (common.oldestUpperBands + 1) % kDelayFrames;
}

void merge_bands(VqeThreeBandState& filter, const int16_t* low, const Bands& upper, int16_t* out, float* work)
{
    // The synthesis wants the bands in a row, lowest first. The first third of `upper` is the
    // microphone's own low band, which the canceller's output replaces.
    AudioVqeVoiceCommonVecCopyInt16toFloat(low, kHop8ms, work);
    AudioVqeVoiceCommonVecCopyInt16toFloat(upper + kHop8ms, 2 * kHop8ms, work + kHop8ms);
    AudioVqeVoiceThreeBandSynthesis(&filter, work, work + kHop48k, kHop48k);
    AudioVqeVoiceCommonVecCopyFloattoInt16(work + kHop48k, kHop48k, out);
}

}  // namespace

extern "C" {

int32_t TKV_AEC_Process8ms(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1,
                           const int16_t* ref0, const int16_t* ref1, void* scratch, int16_t* out, int32_t channels)
{
    // The order matters: the far-end verdict must be in the block before the canceller receives
    // it, and the extra channels need the canceller's result. `channels` limits only the
    // synthesis; both microphones are processed whatever its value.
    analyse_8ms(*common, mic0, mic1, ref0, ref1, scratch);
    common->farEndActive = static_cast<int16_t>(judge_far_end(*common));
    cancel_echo(*state, *common, kMicrophones8ms, scratch);
    fill_extra_channels(*state, *common);
    synthesise_8ms(*common, usable_channels(channels), scratch, out);
    return kCarAecOk;
}

int32_t TKV_AEC_Process_16ms(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1,
                             const int16_t* ref0, const int16_t* ref1, void* scratch, int16_t* out, int32_t channels)
{
    return in_two_halves<kHop8ms>(out, channels, [&](int first, int16_t* half) {
        // The microphones must be present, so they are offset directly; either reference may be
        // null.
        TKV_AEC_Process8ms(state, common, mic0 + first, mic1 + first, from_sample(ref0, first),
                           from_sample(ref1, first), scratch, half, channels);
    });
}

int32_t TKV_AEC_Process_16ms_48k(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                 const int16_t* mic1, const int16_t* ref0, const int16_t* ref1, void* scratch,
                                 int16_t* out, int32_t)
{
    const int16_t* const inputs[] = {mic0, mic1, ref0, ref1};
    // This is the start of the scratch that the 8 ms driver also uses, so nothing may be left here
    // across that call. The splitting is done before it and the merging after it.
    float* const work = static_cast<float*>(scratch);
    // The host's channel count is ignored: `out` must have room for four channels of 768 samples,
    // 3072 in all.
    return in_two_halves<kHop48k>(out, kOutputs, [&](int first, int16_t* half) {
        Bands bands[std::size(inputs)];
        const int16_t* low[std::size(inputs)];
        for (size_t i = 0; i < std::size(inputs); ++i) {
            low[i] = split_bands(common->threeBand[i], from_sample(inputs[i], first), bands[i], work);
        }
        int16_t cleaned[kOutputs * kHop8ms];
        TKV_AEC_Process8ms(state, common, low[0], low[1], low[2], low[3], scratch, cleaned, kOutputs);
        delay_upper_bands(*common, bands);
        for (int channel = 0; channel < kOutputs; ++channel) {
            // Filter 2 splits reference 0 and also merges output 2. Outputs 2 and 3 reuse the
            // upper bands of microphones 0 and 1, and these bands are delayed but not
            // echo-cancelled.
            merge_bands(common->threeBand[channel], cleaned + channel * kHop8ms, bands[channel % kMicrophones8ms],
                        half + channel * kHop48k, work);
        }
    });
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

void synthesise_10ms(SreCarAecCommon& common, int channels, void* scratch, int16_t* out)
{
    for (int channel = 0; channel < channels; ++channel) {
        SreCarAecOutput& output = windowed_frame(common, channel, common.synthesisWindow, kWindow10ms, scratch);
        auto& past = common.pastFrames[channel];
        // This path keeps its past in pastFrames and leaves the running sums in `overlap` alone. A
        // shift of 0 puts the sum out unscaled; the overlap call itself moves the three frames on.
        const SreCarAecOverlapFrames frames = {0, kHop10ms, kWindow10ms, {past[0], past[1], past[2]}};
        AudioSrecarCommonOverlap3Frame(output.windowed, output.sum, &frames);
        AudioSrecarCommonSaturate16Vec(output.sum, out + channel * kHop10ms, kHop10ms);
    }
}

}  // namespace

extern "C" {

int32_t TKV_AEC_HIGH_Process8ms(SreCarAecState*, SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1,
                                const int16_t* ref0, const int16_t* ref1, void* scratch, int16_t* out, int32_t channels)
{
    // Neither the canceller nor its fallback runs here: the synthesis takes outputSpectrum as the
    // block holds it on entry.
    analyse_8ms(*common, mic0, mic1, ref0, ref1, scratch);
    synthesise_8ms(*common, usable_channels(channels), scratch, out);
    return kCarAecOk;
}

int32_t TKV_AEC_Process(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1,
                        const int16_t* mic2, const int16_t* mic3, const int16_t* ref0, const int16_t* ref1,
                        void* scratch, int16_t* out, int32_t channels)
{
    // Here the count sets the microphones that are analysed, cancelled and put out, so that many
    // pointers must not be null. Hop and window are taken from the block as they stand.
    const int microphones = usable_channels(channels);
    analyse(*common, {{mic0, mic1, mic2, mic3}, {ref0, ref1}}, microphones, scratch);
    judge_far_end(*common);
    cancel_echo(*state, *common, microphones, scratch);
    synthesise_10ms(*common, microphones, scratch, out);
    return kCarAecOk;
}

int32_t TKV_AEC_Process_20ms(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1,
                             const int16_t* mic2, const int16_t* mic3, const int16_t* ref0, const int16_t* ref1,
                             void* scratch, int16_t* out, int32_t channels)
{
    return in_two_halves<kHop10ms>(out, channels, [&](int first, int16_t* half) {
        TKV_AEC_Process(state, common, from_sample(mic0, first), from_sample(mic1, first), from_sample(mic2, first),
                        from_sample(mic3, first), from_sample(ref0, first), from_sample(ref1, first), scratch, half,
                        channels);
    });
}

int32_t TKV_Mic_Process8ms(SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1, const int16_t* mic2,
                           const int16_t* mic3, void* scratch, int16_t* out, int32_t channels)
{
    const int microphones = usable_channels(channels);
    choose_8ms_frames(*common);
    // The empty list makes both references null, so their analysis is skipped. The microphones
    // then go straight to the output spectra, with the framing and delay of the 8 ms canceller
    // path.
    analyse(*common, {{mic0, mic1, mic2, mic3}, {}}, microphones, scratch);
    pass_microphones(*common, microphones);
    synthesise_8ms(*common, microphones, scratch, out);
    return kCarAecOk;
}

int32_t TKV_Mic_Process_16ms(SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1, const int16_t* mic2,
                             const int16_t* mic3, void* scratch, int16_t* out, int32_t channels)
{
    return in_two_halves<kHop8ms>(out, channels, [&](int first, int16_t* half) {
        TKV_Mic_Process8ms(common, from_sample(mic0, first), from_sample(mic1, first), from_sample(mic2, first),
                           from_sample(mic3, first), scratch, half, channels);
    });
}

}  // extern "C"

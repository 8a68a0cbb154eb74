/*
 * Takes 10 ms of samples per channel through gain, high-pass, delay and, at 32 kHz, a band split,
 * then through window and FFT into a spectrum with its own exponent. Filter, delay and pitch
 * histories live in the common record and carry over from frame to frame, so each step runs once
 * per frame. `analyse_microphones` has to come before `measure_main_microphone`, because it sets
 * the `micAmplitude` pointer and fills the spectrum that the latter reads. Likewise
 * `prepare_references` fills the `refFrame` that `track_reference_level` measures. The scratch
 * memory is shared by all steps and holds nothing from one to the next.
 */
#include "algo/fixed_frame/analysis.h"

#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// The delay lines hold two frames of 10 ms, so this is their whole length.
constexpr int kLongestDelayMs = 20;
constexpr int kWindowedBits = 16;  // windowing leaves the samples in Q16
constexpr int kAmplitudeBits = 6;  // of `micAmplitude`
constexpr int kToneHeadroom = 6;   // bits, for the sum over all bins

// The echo reference's level.
constexpr int32_t kHighPassLossDbQ15 = db_q15(6);
// Weight of the old level; each new frame counts for 0.2.
constexpr int16_t kKeepReferenceQ15 = q15(0.8);
constexpr int32_t kReferenceActiveDbQ15 = db_q15(-40);
// The quiet limits lie below the active one, which leaves a range where the reference is neither:
// a smoothed level of -44 dB after a silent frame sets no flag.
constexpr int32_t kReferenceQuietDbQ15 = db_q15(-45);
constexpr int32_t kReferenceLongQuietDbQ15 = db_q15(-50);

// This struct and the next two are views of the same scratch memory, so only one of them can be in
// use at a time.
struct ChannelWork {
    int16_t frame[kCommonMaxFrame];
    int16_t highBand[kCommonBandFrame];
    int32_t split[kQmfWorkWords];
};

struct TransformWork {
    int16_t samples[3 * kCommonMaxFrame];
    int32_t windowed[kCommonSpectrumWords];
};

// 513 is the number of bins, 1024 / 2 + 1, of a real transform of length 1024.
struct PowerWork {
    int64_t exact[513];
    int32_t reduced[513];
};

// The 7 bytes are the most that rounding the caller's pointer up to a multiple of 8 can use up.
static_assert(std::max({sizeof(ChannelWork), sizeof(TransformWork), sizeof(PowerWork)}) + 7 <= kAnalysisScratchBytes);
static_assert(kPitchWorkBytes <= kAnalysisScratchBytes);

void apply_gain_db(const int16_t* in, int16_t* out, int32_t gain_db, int32_t n)
{
    // The gain is in whole decibels counted from the table's 0 dB entry, so it has to stay within
    // the table on both sides.
    AudioCommonGain(in, out, G_AUDIO_COMMON_GAINTAB[static_cast<size_t>(kGainTabZeroDb + gain_db)], 10, n);
}

// For less than a frame: the line ends with the latest frame, and the output is a window on it.
void delay_briefly(int16_t* frame, int32_t n, int32_t delay, int16_t* line)
{
    // The tail of the previous frame has to be moved before the new frame overwrites it. With n =
    // 80 and a delay of 16, samples 144 to 159 go to 64 to 79, the frame fills 80 to 159, and the
    // output is 64 to 143.
    std::copy_n(line + 2 * n - delay, delay, line + n - delay);
    std::copy_n(frame, n, line + n);
    std::copy_n(line + n - delay, n, frame);
}

// For one to two frames: the line is a queue of `delay` samples.
void delay_by_queue(int16_t* frame, int32_t n, int32_t delay, int16_t* line)
{
    // The swap hands out the oldest n samples and leaves the newest in their place; the rotation
    // then brings these to the end of the queue. With delay = n the rotation changes nothing, and
    // the swap alone delays by a frame.
    std::swap_ranges(frame, frame + n, line);
    std::rotate(line, line + n, line + delay);
}

void transform(const AudioCommonState& common, AudioCommonMicSlot& slot, const int16_t* window_q15, int32_t window_len,
               void* scratch)
{
    TransformWork& work = *aligned_work<TransformWork>(scratch);
    AudioCommonFrame(slot.frame, slot.winHistory, window_len - common.frameLen, common.frameLen, work.samples);
    AudioCommonWindowPre(work.samples, window_q15, window_len, common.fftLen + 2, work.windowed);
    // The exponent joins the FFT's scaling and the window's 16 bits, so that a spectrum value
    // divided by 2^exponent is in units of the input samples.
    slot.exponent =
        static_cast<int16_t>(AudioCommonFft(common.fftLen, work.windowed, slot.spectrum, nullptr) + kWindowedBits);
}

void track_pitch(const AudioCommonState& common, const AudioCommonMicSlot& slot, AudioCommonPitchState& pitch,
                 int16_t* decimator, int32_t downlink, void* scratch)
{
    // At 32 kHz this is the low band at 16 kHz, which is why the rate flag below only tells 8 kHz
    // from the rest.
    pitch.input = fixed_frame::low_band(common, slot);
    pitch.decimState = decimator;
    AudioCommonPitch40ms(&pitch, common.rateIndex == kRateIndex8k ? 0 : 1, downlink, scratch);
}

// The record's variable part follows it in the same block: first the delay lines, two frames for
// each possible microphone, then the amplitudes. The caller's block must have room for both. The
// offsets depend on `frameLen`, which must be set before.
void point_behind_record(AudioCommonState& common)
{
    common.delayLines = common.delayBase =
        reinterpret_cast<int16_t*>(reinterpret_cast<uint8_t*>(&common) + kCommonFixedBytes);
    common.micAmplitude = reinterpret_cast<int32_t*>(common.delayLines + kCommonMaxMics * 2 * common.frameLen);
}

// The same filter as the microphones have, so that the canceller needn't model it.
void high_pass_reference(AudioCommonState& common, const int16_t* in, int reference)
{
    const int32_t n = fixed_frame::low_band_len(common);
    if (common.hpfUpSel == 0) {
        std::copy_n(in, n, common.refFrame[reference]);
        return;
    }
    // The microphones are filtered before their band split, the references after it. At 32 kHz the
    // reference therefore needs the 16 kHz coefficients for the same selection.
    const bool split = common.rateIndex == kRateIndex32k;
    // Selection 0 means no filter and has returned above; the rows start with selection 1.
    const size_t row = common.hpfUpSel - 1u;
    int64_t* const state = common.refHpfState[reference];
    AudioCommonFilt16Order2(in, common.refFrame[reference],
                            split ? G_AUDIO_COMMON_HPFILTERCOEFA_16K[row].data() : common.hpfUpCoefA,
                            split ? G_AUDIO_COMMON_HPFILTERCOEFB_16K[row].data() : common.hpfUpCoefB,
                            &state[kHistoryIn], &state[kHistoryOut], n);
}

}  // namespace

extern "C" void AudioCommonPreProcChannel(const AudioCommonState* common, const int16_t* in, AudioCommonMicSlot* slot,
                                          int32_t gain_db, int32_t delay_ms, int32_t downlink, int16_t* delay_line,
                                          void* scratch)
{
    const int32_t n = common->frameLen;
    apply_gain_db(in, slot->frame, gain_db, n);

    if ((downlink == 0 ? common->hpfUpSel : common->hpfDnSel) > 0) {
        // The input as it came, before gain and filter. Without a high-pass `rawFrame` isn't
        // written.
        std::copy_n(in, n, slot->rawFrame);
        AudioCommonFilt16Order2(slot->frame, slot->frame, downlink == 0 ? common->hpfUpCoefA : common->hpfDnCoefA,
                                downlink == 0 ? common->hpfUpCoefB : common->hpfDnCoefB, &slot->hpfState[kHistoryIn],
                                &slot->hpfState[kHistoryOut], n);
    }
    // Delays out of range leave the frame undelayed, as does a missing line.
    if (delay_line != nullptr && delay_ms >= 1 && delay_ms <= kLongestDelayMs) {
        // n samples are 10 ms: at 8 kHz, 14 ms give 14 * 80 / 10 = 112 samples, more than a frame,
        // and go through the queue.
        const int32_t delay = delay_ms * n / 10;
        (delay < n ? delay_briefly : delay_by_queue)(slot->frame, n, delay, delay_line);
    }
    // The split comes last, so that the low band has the gain, filter and delay too.
    if (common->rateIndex == kRateIndex32k) {
        AudioCommonAnalysisQmf(slot->frame, n, slot->lowBand, slot->highBand, &slot->qmfState[0], &slot->qmfState[1],
                               aligned_work<ChannelWork>(scratch)->split);
    }
}

namespace fixed_frame {

void analyse_microphones(AudioCommonState& common, const int16_t* const (&inputs)[kCommonMaxMics], void* scratch)
{
    point_behind_record(common);
    const AudioCommonParam& param = common.param;
    for (int k = 0; k < param.micNum; ++k) {
        // `micDelay` counts steps of 2 ms, so 10 steps are the longest delay.
        AudioCommonPreProcChannel(&common, inputs[k], &common.mic[k], param.micGainIdx[k], 2 * param.micDelay[k], 0,
                                  common.delayLines + k * 2 * common.frameLen, scratch);
        transform(common, common.mic[k], common.analysisWin, common.win30Len, scratch);
    }
}

void prepare_references(AudioCommonState& common, int16_t* references, void* scratch)
{
    ChannelWork& work = *aligned_work<ChannelWork>(scratch);
    // Without the second reference `refFrame[1]` keeps what it had.
    const int count = common.deviceMode == kVoiceHandsFree && common.param.secondRefEnable != 0 ? 2 : 1;
    for (int r = 0; r < count; ++r) {
        int16_t* frame = references + r * common.frameLen;
        if (common.param.refGainIdx != 0) {
            // The amplified copy goes to scratch, and the caller's samples stay as they are; the
            // split below then works on the copy.
            apply_gain_db(frame, work.frame, common.param.refGainIdx, common.frameLen);
            frame = work.frame;
        }
        if (common.rateIndex == kRateIndex32k) {
            AudioCommonAnalysisQmf(frame, common.frameLen, frame, work.highBand, &common.refQmfState[r][0],
                                   &common.refQmfState[r][1], work.split);
        }
        high_pass_reference(common, frame, r);
    }
}

void track_reference_level(AudioCommonState& common)
{
    // Only the first reference is measured. The high-pass takes 6 dB off it, which are added back
    // so that the limits hold with and without the filter.
    const int32_t level_q15 =
        AudioCommonCalcRms(low_band_len(common), common.refFrame[0]) + (common.hpfUpSel != 0 ? kHighPassLossDbQ15 : 0);
    common.refLvlSmooth = smooth_q15(common.refLvlSmooth, level_q15, kKeepReferenceQ15);
    // The larger of the two levels makes the flag rise at once with a loud frame but fall only
    // after the smoothed level has sunk too.
    common.refActive = std::max(level_q15, common.refLvlSmooth) > kReferenceActiveDbQ15 ? kMax16 : int16_t{0};
    common.refQuiet = level_q15 <= kReferenceQuietDbQ15 && common.refLvlSmooth <= kReferenceLongQuietDbQ15 ? 1 : 0;
}

void measure_main_microphone(AudioCommonState& common, void* scratch)
{
    const AudioCommonMicSlot& main = common.mic[0];
    // The shift takes the values from the spectrum's exponent to 6 fractional bits, whatever the
    // exponent of this frame is.
    AudioCommonQuickAmplitude(main.spectrum, static_cast<uint32_t>(common.fftLen / 2 + 1),
                              kAmplitudeBits - main.exponent, common.micAmplitude);
    track_pitch(common, main, common.upPitch, common.upDecimState, 0, scratch);
}

void analyse_downlink(AudioCommonState& common, const int16_t* in, void* scratch)
{
    AudioCommonMicSlot& slot = common.dn;
    AudioCommonPreProcChannel(&common, in, &slot, common.param.dnInGainIdx, 0, 1, nullptr, scratch);
    transform(common, slot, common.sqrtHann20, common.win20Len, scratch);
    // The pitch has to be tracked before the tone detection below, which takes this frame's
    // `smoothPeak`.
    track_pitch(common, slot, common.dnPitch, common.dnDecimState, 1, scratch);

    PowerWork& work = *aligned_work<PowerWork>(scratch);
    common.dnPowerExp = static_cast<int16_t>(
        AudioCommonFreqPow32(slot.spectrum, slot.exponent, common.dnPower, common.fftLen, work.exact));
    if (common.tone.enable == 1) {
        const int32_t bins = common.fftLen / 2 + 1;
        AudioCommonShr32Vec(common.dnPower, bins, kToneHeadroom, work.reduced);
        AudioCommonToneDet(&common.tone, work.reduced, AudioCommonSpeechEner(slot.frame, common.frameLen), bins,
                           common.dnPitch.smoothPeak);
    }
}

}  // namespace fixed_frame

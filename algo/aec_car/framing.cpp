/*
 * Turns hops of 16-bit samples into spectra and spectra back into overlapped samples, with the
 * shared block carrying all memory from frame to frame. AudioSrecarCommonInit must run first,
 * since it clears that memory and sets the lengths, window tables and transforms that the rest
 * reads. On the way in, each hop is joined to its history, windowed in fixed point, given its gain
 * and transformed in floating point. On the way out, the caller windows the result of the inverse
 * transform before one of the two overlap routines adds it to earlier frames.
 */
#include "algo/aec_car/framing.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "algo/aec_car/car_echo_canceller.h"
#include "algo/aec_car/tables.h"
#include "algo/aec_car/vectors.h"
#include "algo/common/fixed/fixmath.h"

using namespace car_aec;

namespace {

// On the 16-bit scale this is a magnitude of about 65, from 32768 * 10^(-54/20).
constexpr int8_t kActivityThresholdDb = -54;
constexpr int kMinGainDb = -20;
constexpr int kMaxGainDb = 30;
constexpr int kWindowedFractionBits = 6;                  // that the samples keep up to the transform
// A sample of 1000 under a window value of 32760 gives 65,520,000 in Q16. Dropping ten bits leaves
// about 63,984, which is 999.75 in Q6.
constexpr int kDroppedBits = 16 - kWindowedFractionBits;  // of the window's Q16 products
constexpr int kGainFractionBits = 10;

// The transform's work has 1046 floats: 514 for the scaled input and 532 for the transform itself.
// Callers provide the scratch by its size in bytes, so a change here changes what they must
// allocate.
struct AnalysisScratch {
    int16_t frame[kWindow8ms];
    int32_t windowed[kSpectrumFloats];
    float fftWork[2 * kFftLength + 22];
};
static_assert(sizeof(AnalysisScratch) == 7264);

AudioVqeVoiceFloatFftCfg* fft_of_length(SreCarAecCommon& common, int32_t n)
{
    switch (n) {
        case 256:
            return &common.fft256;
        case 512:
            return &common.fft512;
        case 1024:
            return &common.fft1024;
        default:
            return nullptr;
    }
}

template <typename Value>
int32_t scaled_fft(int32_t n, const Value* in, float* spectrum, int32_t shift, SreCarAecCommon* common, float* work,
                   int32_t input_room)
{
    // The length is checked before any pointer is used, so a refused call touches neither input
    // nor output.
    if (fft_of_length(*common, n) == nullptr) {
        return kCarAecUnknownFftLength;
    }
    const float scale = std::ldexp(1.0f, -shift);
    // Copies n + 2 values, so the input must be that long although the transform has n points.
    // Since the copy comes first, the spectrum may overwrite the input.
    for (int i = 0; i < n + 2; ++i) {
        work[i] = static_cast<float>(in[i]) * scale;
    }
    return CarAudioCommonFftPro(n, spectrum, work, common, work + input_room);
}

// From Q16 to Q6.
void apply_gain(int32_t* windowed, int count, int32_t gain_db)
{
    // At 0 dB a plain shift does the job; the table's entry for it is 1024, which would only
    // multiply by one in Q10.
    if (gain_db == 0) {
        AudioSrecarCommonShr32Vec(windowed, count, kDroppedBits, windowed);
        return;
    }
    // The table starts at -20 dB: 6 dB reads entry 26, and 99 dB is held at entry 50. Even a
    // full-scale value at 30 dB ends near 66 million, well within 32 bits.
    const int32_t gain_q10 = Zelvo_srecar_common_gainTab[std::clamp(gain_db, kMinGainDb, kMaxGainDb) - kMinGainDb];
    for (int i = 0; i < count; ++i) {
        windowed[i] = fix::mul_shift(windowed[i], gain_q10, kDroppedBits + kGainFractionBits);
    }
}

}  // namespace

extern "C" {

int32_t AudioSrecarCommonInit(SreCarAecCommon* common, int32_t rate)
{
    if (common == nullptr) {
        return kCarAecNoBlock;
    }
    // Clearing everything also empties the histories, overlap sums and delayed bands, so a second
    // call restarts the stream. quickThresholdDb stays at 0 until the caller sets it.
    std::memset(common, 0, sizeof(*common));
    common->rateHz = static_cast<uint16_t>(rate);
    common->bandCount = rate / kRateHz;
    common->hop = kHop10ms;
    common->fftLen = kFftLength;
    common->windowLen = kWindow10ms;
    common->binCount = kBins + 1;
    common->analysisWindowQ15 = Zelvo_srecar_common_addWinTab30ms_16K.data();
    common->synthesisWindowQ15 = Zelvo_srecar_common_delWinTab30ms_16K.data();
    common->synthesisWindow = Zelvo_srecar_common_delWinTab30ms_float_16k.data();
    std::ranges::fill(common->highPassA, Zelvo_srecar_common_hpFilterCoefA_16k.data());
    std::ranges::fill(common->highPassB, Zelvo_srecar_common_hpFilterCoefB_16k.data());
    common->activityThresholdDb = kActivityThresholdDb;
    for (VqeThreeBandState& bands : common->threeBand) {
        AudioVqeVoiceThreeBandInit(&bands);
    }
    AudioVqeVoiceFloatFftInitFloat32(512, &common->fft512, common->fft512Tables);
    AudioVqeVoiceFloatFftInitFloat32(256, &common->fft256, common->fft256Tables);
    AudioVqeVoiceFloatFftInitFloat32(1024, &common->fft1024, common->fft1024Tables);
    return kCarAecOk;
}

int32_t AudioSrecarVoipCommonPreProc(SreCarAecCommon* common, void* scratch, const int16_t* const* mics,
                                     int32_t channels, int16_t gain_db, const int16_t* const* references)
{
    // At most ten microphones are read, and each pointer below the count must be valid. The gain
    // goes to the microphones alone; the reference keeps the one in its channel, 0 after Init.
    for (int i = 0; i < std::min(channels, kMicChannels); ++i) {
        SreCarAecChannel& channel = common->channels[i];
        std::copy_n(mics[i], common->hop, channel.samples);
        channel.gainDb = gain_db;
        AudioSrecarCommonPreProcFft(common, &channel, i, scratch);
    }
    // Without reference 0 its channel is left alone, so the spectrum there is still that of the
    // last frame that had one.
    if (references != nullptr && references[0] != nullptr) {
        SreCarAecChannel& channel = common->channels[kReferenceChannel];
        std::copy_n(references[0], common->hop, channel.samples);
        AudioSrecarCommonPreProcFft(common, &channel, kReferenceChannel, scratch);
    }
    return kCarAecOk;
}

int32_t AudioSrecarCommonPreProcFft(SreCarAecCommon* common, SreCarAecChannel* channel, int32_t, void* scratch)
{
    AnalysisScratch& work = *static_cast<AnalysisScratch*>(scratch);
    const int length = common->windowLen;
    const int n = common->fftLen;
    AudioSrecarCommonFramed(channel->samples, channel->history, length - common->hop, common->hop, work.frame);
    // The zeros must reach n + 2 values, because the transform's copying loop reads that many.
    AudioSrecarCommonWindowPre(work.frame, common->analysisWindowQ15, length, n + 2, work.windowed);
    apply_gain(work.windowed, n + 2, channel->gainDb);
    channel->fftResult = static_cast<int16_t>(
        AudioCommonFftProInt2float(n, work.windowed, channel->spectrum, kWindowedFractionBits, common, work.fftWork));
    return channel->fftResult;
}

void AudioSrecarCommonFramed(const int16_t* samples, int16_t* history, int32_t history_length, int32_t hop,
                             int16_t* frame)
{
    std::copy_n(history, history_length, frame);
    std::copy_n(samples, hop, frame + history_length);
    // With a hop of 128 and a history of 384, frame[128] to frame[511] become the next history.
    // The frame must be complete first, as it also holds the new samples.
    std::copy_n(frame + hop, history_length, history);
}

void AudioSrecarCommonWindowPre(const int16_t* samples, const int16_t* window_q15, int32_t count, int32_t total,
                                int32_t* out)
{
    for (int i = 0; i < count; ++i) {
        // As fix::mul2_16, but within 32 bits, which makes vector code of the loop.
        const int32_t product = samples[i] * window_q15[i];
        // Only -32768 times -32768 gives 2^30, and doubling that would wrap to a negative number,
        // so it takes the largest value instead.
        out[i] = product == 1 << 30 ? fix::kMax32 : fix::wrap_add32(product, product);
    }
    std::fill_n(out + count, total - count, 0);
}

int32_t CarAudioCommonFftPro(int32_t n, float* spectrum, const float* in, SreCarAecCommon* common, float* work)
{
    AudioVqeVoiceFloatFftCfg* const fft = fft_of_length(*common, n);
    if (fft == nullptr) {
        return kCarAecUnknownFftLength;
    }
    AudioVqeVoiceFloatFftR2cFloat32Neon(spectrum, in, fft, work);
    return kCarAecOk;
}

int32_t AudioCommonFftProFloat(int32_t n, const float* in, float* spectrum, int32_t shift, SreCarAecCommon* common,
                               float* work)
{
    return scaled_fft(n, in, spectrum, shift, common, work, AudioQelSedAlign32Num(n + 2));
}

int32_t AudioCommonFftProInt2float(int32_t n, const int32_t* in, float* spectrum, int32_t shift,
                                   SreCarAecCommon* common, float* work)
{
    return scaled_fft(n, in, spectrum, shift, common, work, n + 2);
}

int32_t CarCommonIfftPro(const float* spectrum, float* out, int32_t n, SreCarAecCommon* common, float* work)
{
    AudioVqeVoiceFloatFftCfg* const fft = fft_of_length(*common, n);
    if (fft == nullptr) {
        return kCarAecUnknownFftLength;
    }
    CarAudioVqeVoiceFloatFftC2rFloat32Neon(out, spectrum, fft, work);
    // The forward transform is unscaled, so a round trip would otherwise return n times the
    // samples.
    const float scale = 1.0f / static_cast<float>(n);
    for (int i = 0; i < n; ++i) {
        out[i] *= scale;
    }
    return kCarAecOk;
}

void AudioSrecarCommonOverlapOut(const int32_t* frame, int32_t* out, SreCarAecCommon* common, int32_t channel)
{
    int32_t* const sum = common->overlap[channel];
    const int hop = common->hop;
    const int shared = common->windowLen - hop;
    // Drops the hop that was put out last time. With a hop of 128 and a window of 512, 384 sums
    // move to the front and take this frame's first 384 values.
    std::copy_n(sum + hop, shared, sum);
    for (int i = 0; i < shared; ++i) {
        sum[i] = fix::wrap_add32(frame[i], sum[i]);
    }
    // No earlier frame reaches the last hop, so it is assigned, not added; this also replaces what
    // the move left behind.
    std::copy_n(frame + shared, hop, sum + shared);
    std::copy_n(sum, hop, out);
}

// ---- For hosts: nothing in the library calls these ----

void AudioSrecarCommonOverlap3Frame(const int32_t* frame, int32_t* out, const SreCarAecOverlapFrames* frames)
{
    for (int i = 0; i < frames->hop; ++i) {
        int32_t sum = frame[i];
        int place = i;
        for (const int32_t* const older : frames->history) {
            // For a hop of 160 and frames of 480, the newest past frame is read from 160 and the
            // next from 320. The third would start at 480, beyond its end, and adds 0.
            place += frames->hop;
            sum = fix::wrap_add32(sum, place < frames->frameLen ? older[place] : 0);
        }
        out[i] = fix::shr32(sum, frames->shift);
    }
    // The oldest frame is overwritten first; in the opposite order, one frame would end up in all
    // three places.
    std::copy_n(frames->history[1], frames->frameLen, frames->history[2]);
    std::copy_n(frames->history[0], frames->frameLen, frames->history[1]);
    std::copy_n(frame, frames->frameLen, frames->history[0]);
}

}  // extern "C"

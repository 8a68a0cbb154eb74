/*
 * Converts 10 ms frames between rates with symmetric low-pass filters that run at the higher rate.
 * Each conversion lines up the stored past with the new frame, stores the end of that line as the
 * next past, and only then filters, which is why the output may overwrite the input. Going down,
 * the filter is evaluated just at the samples that are kept; going up, just with the taps that
 * meet an input sample. Init must come before Apply, as it clears the past and stores the
 * configuration by which Apply picks the conversion.
 */
#include "algo/chain_fixed/rate_converter.h"

#include <algorithm>
#include <array>

#include "algo/common/fixed/fixmath.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

namespace {

constexpr uint32_t kMagic = 0x49534349;  // "ICSI"
constexpr int kFrame8k = 80;
constexpr int kFrame16k = 160;
constexpr int kFrame32k = 320;

// A symmetric low pass at the higher rate.
struct LowPass {
    int ratio;
    int side;  // taps on each side of the middle one
    int32_t middleQ30;
    const int32_t* sideQ30;
    int sumQ;  // the taps add up to 2^sumQ
};
constexpr LowPass kBy2 = {2, 92, 1015140646, AUDIO_VOICE_SRC_UPSAMPLE_2_FIR, 31};
constexpr LowPass kBy4 = {4, 192, 258367892, AUDIO_VOICE_SRC_UPSAMPLE_4_FIR, 30};

// The history followed by the new frame. The end of it is the next history.
template <int kHistory, int kFrame, typename Sample>
std::array<Sample, kHistory + kFrame> append_frame(Sample* history, const Sample* in)
{
    std::array<Sample, kHistory + kFrame> line;
    // The history is read before it is overwritten. It may be longer than the frame: from 32 to 8
    // kHz it has 384 samples, so the last 64 old ones stay and 320 new ones follow.
    std::copy_n(history, kHistory, line.begin());
    std::copy_n(in, kFrame, line.begin() + kHistory);
    std::copy_n(line.begin() + kFrame, kHistory, history);
    return line;
}

template <const LowPass& kFilter>
int16_t low_pass_at(const int16_t* x)
{
    int64_t sum = int64_t{kFilter.middleQ30} * x[0];
    for (int k = 1; k <= kFilter.side; ++k) {
        sum += int64_t{kFilter.sideQ30[k - 1]} * (x[-k] + x[k]);
    }
    return fix::sat16(fix::shr_round64(sum, kFilter.sumQ));
}

// Full-scale 32-bit samples with the signs of the taps would pass 2^63.
template <const LowPass& kFilter>
int32_t low_pass_at(const int32_t* x)
{
    int64_t sum = int64_t{kFilter.middleQ30} * x[0];
    for (int k = 1; k <= kFilter.side; ++k) {
        // Two 32-bit samples can need 33 bits, hence their sum in 64.
        sum = fix::add64(sum, kFilter.sideQ30[k - 1] * (int64_t{x[-k]} + x[k]));
    }
    return fix::sat32(fix::shr_round64(sum, kFilter.sumQ));
}

template <const LowPass& kFilter, typename Sample>
void decimate_32k(Sample* history, const Sample* in, Sample* out)
{
    // Centres start `side` samples into the line while the new frame starts at twice that, which
    // makes the delay: 92 samples at 32 kHz for a ratio of 2.
    const auto line = append_frame<2 * kFilter.side, kFrame32k>(history, in);
    for (int i = 0; i < kFrame32k / kFilter.ratio; ++i) {
        out[i] = low_pass_at<kFilter>(line.data() + kFilter.side + kFilter.ratio * i);
    }
}

// The output that lies phase / ratio of a sample after x[0], times 2^sumQ / ratio.
template <const LowPass& kFilter>
int64_t interpolate_at(const int16_t* x, int phase)
{
    constexpr int kBranch = kFilter.side / kFilter.ratio;
    const auto tap = [](int k) { return int64_t{kFilter.sideQ30[k - 1]}; };
    int64_t sum = 0;
    if (phase == 0) {
        sum = int64_t{kFilter.middleQ30} * x[0];
        for (int m = 1; m <= kBranch; ++m) {
            sum += tap(kFilter.ratio * m) * (x[-m] + x[m]);
        }
        return sum;
    }
    // Between input samples the higher rate has zeros, so every ratio-th tap is enough. For ratio
    // 4 and phase 1, x[0] lies one step away and x[1] three, which picks taps 1 and 3, then 5 and
    // 7 for x[-1] and x[2].
    for (int m = 1; m <= kBranch; ++m) {
        sum += tap(kFilter.ratio * (m - 1) + phase) * x[1 - m] + tap(kFilter.ratio * m - phase) * x[m];
    }
    return sum;
}

template <int kFrame>
void double_rate(AudioVoiceSrcState& state, const int16_t* in, int16_t* out)
{
    const auto line = append_frame<kBy2.side, kFrame>(state.history16, in);
    // A branch reaches 46 samples to either side, so the first centre is line[46] and the last
    // sample read is the newest.
    AudioVoiceSrcUpsampleBy2(line.data() + kBy2.side / 2, out, kFrame);
}

constexpr bool converts(const AudioVoiceSrcConfig& config, AudioRateIndex from, AudioRateIndex to)
{
    return config.inRateIndex == from && config.outRateIndex == to;
}

}  // namespace

extern "C" {

void AudioVoiceSrcUpsampleBy2(const int16_t* centre, int16_t* out, int32_t count)
{
    for (int i = 0; i < count; ++i) {
        // Each phase takes about half of the taps' sum of 2^31, so shifting by 30 gives unity
        // gain. `out` must not overlap samples still to be read.
        out[2 * i] = fix::sat16(fix::shr_round64(interpolate_at<kBy2>(centre + i, 0), 30));
        out[2 * i + 1] = fix::sat16(fix::shr_round64(interpolate_at<kBy2>(centre + i, 1), 30));
    }
}

void AudioVoiceSrcProc32KTo16K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out)
{
    decimate_32k<kBy2>(state->history16, in, out);
}

void AudioVoiceSrcProc32KTo16KBit32(AudioVoiceSrcState* state, const int32_t* in, int32_t* out)
{
    decimate_32k<kBy2>(state->history32, in, out);
}

void AudioVoiceSrcProc32KTo8K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out)
{
    decimate_32k<kBy4>(state->history16, in, out);
}

void AudioVoiceSrcProc32KTo8KBit32(AudioVoiceSrcState* state, const int32_t* in, int32_t* out)
{
    decimate_32k<kBy4>(state->history32, in, out);
}

void AudioVoiceSrcProc8KTo16K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out)
{
    double_rate<kFrame8k>(*state, in, out);
}

void AudioVoiceSrcProc16KTo32K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out)
{
    double_rate<kFrame16k>(*state, in, out);
}

void AudioVoiceSrcProc8KTo32K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out)
{
    constexpr int kBranch = kBy4.side / 4;
    const auto line = append_frame<2 * kBranch, kFrame8k>(state->history16, in);
    for (int i = 0; i < kFrame32k; ++i) {
        // A quarter of the taps' sum of 2^30 is 2^28. For i = 5 the centre is line[49] with phase
        // 1.
        out[i] = fix::sat16(interpolate_at<kBy4>(line.data() + kBranch + i / 4, i % 4) >> 28);
    }
}

int32_t AudioVoiceSrcInit(AudioVoiceSrcState* state, const AudioVoiceSrcConfig* config)
{
    if (state == nullptr) {
        return kSrcNullState;
    }
    if (config == nullptr) {
        return kSrcNullConfig;
    }
    const bool up_to_32k =
        converts(*config, kRateIndex8k, kRateIndex32k) || converts(*config, kRateIndex16k, kRateIndex32k);
    const bool down_from_32k =
        converts(*config, kRateIndex32k, kRateIndex8k) || converts(*config, kRateIndex32k, kRateIndex16k);
    if (!up_to_32k && !down_from_32k && !converts(*config, kRateIndex8k, kRateIndex16k)) {
        return kSrcUnsupportedRates;
    }
    // 24 bits are refused on the way up to 32 kHz. From 8 to 16 kHz they pass, but Apply still
    // reads and writes int16_t there.
    if (config->bitWidth != 16 && (config->bitWidth != 24 || up_to_32k)) {
        return kSrcBadBitWidth;
    }
    *state = {kMagic, sizeof(*state), *config, {}, {}, {}};
    return 0;
}

int32_t AudioVoiceSrcApply(AudioVoiceSrcState* state, const void* in, void* out)
{
    if (state == nullptr) {
        return kSrcNullState;
    }
    if (in == nullptr) {
        return kSrcNullInput;
    }
    if (out == nullptr) {
        return kSrcNullOutput;
    }
    if (state->magic != kMagic) {
        return kSrcNotInitialised;
    }
    // Sample follows from the converter's signature, so the buffers are cast to the type it works
    // on.
    const auto run = [&]<typename Sample>(void (*convert)(AudioVoiceSrcState*, const Sample*, Sample*)) {
        convert(state, static_cast<const Sample*>(in), static_cast<Sample*>(out));
        return 0;
    };
    const AudioVoiceSrcConfig& config = state->config;
    const bool wide = config.bitWidth == 24;
    if (converts(config, kRateIndex32k, kRateIndex16k)) {
        return wide ? run(AudioVoiceSrcProc32KTo16KBit32) : run(AudioVoiceSrcProc32KTo16K);
    }
    if (converts(config, kRateIndex32k, kRateIndex8k)) {
        return wide ? run(AudioVoiceSrcProc32KTo8KBit32) : run(AudioVoiceSrcProc32KTo8K);
    }
    if (converts(config, kRateIndex8k, kRateIndex16k)) {
        return run(AudioVoiceSrcProc8KTo16K);
    }
    if (converts(config, kRateIndex16k, kRateIndex32k)) {
        return run(AudioVoiceSrcProc16KTo32K);
    }
    if (converts(config, kRateIndex8k, kRateIndex32k)) {
        return run(AudioVoiceSrcProc8KTo32K);
    }
    // Init lets only the five pairs above through, so this is reached only if the configuration
    // has changed since.
    return kSrcUnsupportedRates;
}

}  // extern "C"

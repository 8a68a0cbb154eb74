// From the microphones' frames to their spectra, and the level of microphone 1.
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"
#include "algo/nr_fixed/handsfree/hfnr_state.h"

using namespace fix;
using namespace hfnr;

namespace {

// Makes an analysis window from each microphone's frame, high-passed if the switch asks for it,
// and takes the frame energy from the window of microphone 1. Thin wrappers around the transforms
// pass on their scaling, and the magnitudes are brought to the scale the caller asks for. A frame
// energy handed in drives two level trackers, speech and noise, which share one rule in opposite
// directions. Filters, histories and levels carry over between calls, so frames must come in
// order.
constexpr int32_t kEnergyToLevelDbQ15 = 2170113;  // 66.2 dB

// A level jumps half of the way in its own direction and drifts in the other, faster after 4 s.
constexpr int32_t kDriftQ15 = q15(0.005);
constexpr int32_t kFastDriftQ15 = 327;  // 0.01
constexpr int32_t kFastDriftAfterFrames = 400;

// The feedback coefficients have their signs turned already, so all five products are added;
// a_q20[0], the -1.0, is not read. Any band but 16k takes the 8k set.
void high_pass(HighPass& filter, uint16_t band, const int16_t* in, int length, int16_t* out)
{
    const auto& a_q20 = band == kRateIndex16k ? zelvo_hfnr_hpFilterCoefA_16k : zelvo_hfnr_hpFilterCoefA_8k;
    const auto& b_q20 = band == kRateIndex16k ? zelvo_hfnr_hpFilterCoefB_16k : zelvo_hfnr_hpFilterCoefB_8k;
    for (int i = 0; i < length; ++i) {
        const int32_t x_q30 = in[i] * 32768;
        const int64_t y_q50 = int64_t{b_q20[0]} * x_q30 + int64_t{b_q20[1]} * filter.x1Q30 +
                              int64_t{b_q20[2]} * filter.x2Q30 + int64_t{a_q20[1]} * filter.y1Q30 +
                              int64_t{a_q20[2]} * filter.y2Q30;
        // Oldest value first, in the order of the struct's fields. The output below is rounded
        // from the full sum, not from this stored word.
        filter = {filter.x1Q30, x_q30, filter.y1Q30, sat32(y_q50 >> 20)};
        out[i] = sat16(shr_round64(y_q50, 35));
    }
}

int32_t energy_of(const int16_t* samples, int length)
{
    int64_t sum = 0;
    for (int i = 0; i < length; ++i) {
        sum += mul2_16(samples[i], samples[i]) >> 8;
    }
    return sat32(sum);
}

// With direction +1 at 40 dB, a frame of 60 dB leads to 50; a following one of 40 dB only to
// 49.95. A step in its own direction, or none, restarts the count.
void follow(int32_t& tracked_db_q15, int32_t& drifting_frames, int32_t level_db_q15, int direction)
{
    const int32_t distance = sub32(level_db_q15, tracked_db_q15);
    const int64_t towards_own = int64_t{distance} * direction;
    drifting_frames = towards_own < 0 ? add32(drifting_frames, 1) : 0;
    const int32_t drift_q15 = drifting_frames > kFastDriftAfterFrames ? kFastDriftQ15 : kDriftQ15;
    tracked_db_q15 = add32(tracked_db_q15, towards_own > 0 ? distance >> 1 : scale_round_q15(distance, drift_q15));
}

}  // namespace

extern "C" {

// At the highest frequency the gain is 2028470 / 4056836, a half, so filtered frames come out some
// 6 dB lower.
constinit const std::array<int32_t, 3> zelvo_hfnr_hpFilterCoefA_16k = {-1048576, 2027317, -980943};
constinit const std::array<int32_t, 3> zelvo_hfnr_hpFilterCoefB_16k = {507091, -1014288, 507091};
constinit const std::array<int32_t, 3> zelvo_hfnr_hpFilterCoefA_8k = {-1048576, 2027316, -980942};
constinit const std::array<int32_t, 3> zelvo_hfnr_hpFilterCoefB_8k = {507091, -1014287, 507091};

void Zelvo_Hfnr_PreProcess(AudioHfnrState* state, const int16_t* const* frames)
{
    const int length = state->frameLength;
    for (int mic = 0; mic < kMics; ++mic) {
        int16_t filtered[kMaxFrame];
        const int16_t* frame = frames[mic];
        if ((state->params.switches & kHfnrHighPass) != 0) {
            high_pass(state->highPasses[mic], state->band, frame, length, filtered);
            frame = filtered;
        }
        AudioCommonFrame(frame, state->histories[mic], 2 * length, length, state->windows[mic]);
    }
    // Must follow the loop: it reads the last third of the window, after the filter.
    state->frameEnergy = energy_of(state->windows[kMic1] + 2 * length, length);
}

int32_t Zelvo_hfnr_FFT(int32_t length, int32_t* samples_q16, int32_t* spectrum)
{
    return 16 + AudioCommonFft(static_cast<int16_t>(length), samples_q16, spectrum, nullptr);
}

int32_t Zelvo_hfnr_IFFT(int32_t length, int32_t* spectrum, int32_t* samples)
{
    return AudioCommonIfft(static_cast<int16_t>(length), spectrum, samples, nullptr);
}

void Zelvo_Hfnr_CalcSpec(const Spectrum* spectrum, int32_t bins, int32_t fraction_bits, int32_t* magnitudes)
{
    for (int bin = 0; bin < bins; ++bin) {
        const Complex32 x = (*spectrum)[bin];
        // The root has the spectrum's exponent again: from exponent 12 to 15 fraction bits it
        // moves 3 to the left.
        magnitudes[bin] = shl32(sqrt64(power64(x.re, x.im)), fraction_bits - spectrum->exponent);
    }
}

void zelvo_ssl_snrJudge(LevelTracker* levels, int32_t frame_energy)
{
    // Both halves are taken before the sum, which therefore cannot overflow.
    levels->energy = (levels->energy >> 1) + (frame_energy >> 1);
    const int32_t level_db_q15 = add32(AudioCommon10log10(levels->energy), kEnergyToLevelDbQ15);
    follow(levels->speechDbQ15, levels->framesBelowSpeech, level_db_q15, +1);
    follow(levels->noiseDbQ15, levels->framesAboveNoise, level_db_q15, -1);
}

}  // extern "C"

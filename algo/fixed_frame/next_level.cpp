// Gives the limiter a frame of look-ahead for free: a windowed block already holds the
// next frame, only faded. Undoing the windows shows about how loud it will be.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// The envelope's weights on its old value, for each sample.
constexpr int32_t kKeepRisingQ31 = q31(0.2);
constexpr int32_t kKeepFallingQ31 = q31(0.7);
constexpr int kBiquadFractionBits = 10;

void undo_windows(const int32_t* tail, int32_t extension, const int16_t* reciprocal_q7, int32_t n, int32_t* out)
{
    // The windows are symmetric about the frame's start, or nearly so.
    for (int32_t i = 0; i < extension; ++i) {
        out[i] = sat32((int64_t{tail[i]} * reciprocal_q7[extension - 1 - i]) >> 7);
    }
    for (int32_t i = extension; i < n; ++i) {
        out[i] = sat32(shr_round64(int64_t{tail[i]} * reciprocal_q7[i - extension], 7));
    }
}

void run_sections(AudioBiquadState* sections, const int16_t* skip, int32_t count, int32_t* samples, int32_t n)
{
    for (int32_t k = 0; k < std::min(count, kCommonMaxBiquads); ++k) {
        if (skip[k] != 1) {
            AudioBiquadProcess(&sections[k], samples, n);
        }
    }
}

void compensate(AudioCommonState& common, int32_t* samples, int32_t shift, int32_t n)
{
    const bool hands_free = common.deviceMode == kVoiceHandsFree;
    AudioCommonShr32Vec(samples, n, static_cast<int16_t>(shift - kBiquadFractionBits), samples);
    if (hands_free && common.bqSet == 1) {
        run_sections(common.spkBqNext, common.spkBqSkip, common.spkBqCount, samples, n);
    } else if (common.deviceMode == kVoiceHandset || (hands_free && common.bqSet == 2)) {
        run_sections(common.recvBqNext, common.recvBqSkip, common.recvBqCount, samples, n);
    }
    AudioCommonShr32Vec(samples, n, static_cast<int16_t>(kBiquadFractionBits - shift), samples);
}

}  // namespace

extern "C" {

void AudioCommonNextFrmLvl(AudioCommonState* common, const int32_t* tail, int32_t shift, int32_t extension,
                           int32_t downlink, int32_t rate_hz, int32_t* envelope, int32_t* level, int32_t* work,
                           int32_t compensated)
{
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(rate_hz == 8000    ? kRateIndex8k
                                                                  : rate_hz == 16000 ? kRateIndex16k
                                                                                     : kRateIndex32k);
    const int32_t n = geometry.frameLen;
    undo_windows(tail, std::clamp(extension, 0, n), downlink == 1 ? geometry.reciprocal20Q7 : geometry.reciprocal30Q7,
                 n, work);
    if (downlink == 1 && compensated == 1 && common->bqFlag == 1 && common->bqEnable != 0) {
        compensate(*common, work, shift, n);
    }
    // The last tenth of a 20 ms block has faded too far to be restored.
    AudioCommonSmoothFrmLvl(work, shift, downlink == 1 ? n - n / 10 : n, envelope, level);
}

void AudioCommonSmoothFrmLvl(const int32_t* x, int32_t shift, int32_t n, int32_t* envelope, int32_t* level)
{
    if (envelope == nullptr) {
        *level = n > 0 ? shr32(AudioCommonMaxAbs32Vec(x, n), shift) : 0;
        return;
    }
    int32_t current = *envelope;
    int32_t peak = 0;
    for (int32_t i = 0; i < n; ++i) {
        const int32_t magnitude = shr32(abs32(x[i]), shift);
        current = blend_q31(current, magnitude, magnitude > current ? kKeepRisingQ31 : kKeepFallingQ31);
        peak = std::max(peak, current);
    }
    *envelope = current;
    *level = peak;
}

}  // extern "C"

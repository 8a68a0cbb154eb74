// A voice's harmonics make a ripple in the logarithm of its spectrum, and the ripple a
// peak in the cepstrum at the pitch period.
#include "algo/aec_fixed/state.h"
#include "algo/common/mmhf/mmhf.h"

using namespace aec_fixed;

namespace {

constexpr int32_t kLeastPeakQ31 = q31(0.36);

}  // namespace

int16_t AecSearchPicth(const AudioAecState* state, void* work, const int32_t* spectrum, int32_t shortest,
                       int32_t longest)
{
    auto* const cepstrum = static_cast<int32_t*>(work);
    const int32_t bits = Zelvo_MMHF_VecPowLn_Q_HIFI(cepstrum, spectrum, state->specExp, state->binCount);
    add_top_bin(cepstrum, state->binCount, bits);
    AecRealifft(cepstrum, state->fftLen, sat16(31 - bits), nullptr);
    for (int32_t lag = std::max(shortest - 1, 0); lag < std::min<int32_t>(longest, state->fftLen); ++lag) {
        if (cepstrum[lag] > kLeastPeakQ31) {
            return static_cast<int16_t>(lag);
        }
    }
    return -1;
}

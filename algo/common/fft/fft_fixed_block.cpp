// The fixed-point FFT with its input shifted up to the full 32 bits first, so that
// quiet frames keep their detail.
#include "algo/common/alias.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"

using namespace fix;

namespace {

// Where a transform finds its shifted input.
int32_t* shifted_input(int32_t* work, int32_t* in, int32_t shift_left, int32_t n)
{
    int32_t* to = work != nullptr ? work : in;
    AudioFftVecShift32x32(to, in, shift_left, n);
    return to;
}

// One bit less than the norm: the way back joins two values before it shifts.
int32_t inverse_norm(const int32_t* spectrum, int32_t n)
{
    const bool silent = std::all_of(spectrum, spectrum + std::max(n + 2, 0), [](int32_t x) { return x == 0; });
    return silent ? 0 : AudioCommonFftNorm(spectrum, n + 2) - 1;
}

}  // namespace

int16_t AudioCommonFftNorm(const int32_t* x, int32_t n)
{
    int32_t largest = 0;
    for (int32_t i = 0; i < n; ++i) {
        largest = std::max(largest, abs32(x[i]));
    }
    return static_cast<int16_t>(norm32(largest));
}

void AudioFftVecShift32x32(int32_t* dst, const int32_t* src, int32_t shift_left, int32_t n)
{
    AudioCommonShr32Vec(src, n, neg16(sat16(shift_left)), dst);
}

int32_t AudioCommonFft(int16_t n, int32_t* in, int32_t* out, int32_t* work)
{
    const int32_t norm = AudioCommonFftNorm(in, n);
    return norm - AudioFftReal32x16(out, shifted_input(work, in, norm, n), n);
}

int32_t AudioCommonFftPro(int32_t* in, int32_t* out, int16_t n, int32_t* work)
{
    return AudioCommonFft(n, in, out, work);
}

int16_t AudioCommonIfft(int16_t n, int32_t* in, int32_t* out, int32_t* work)
{
    const int32_t norm = inverse_norm(in, n);
    AudioIfftReal32x16(out, shifted_input(work, in, norm, n + 2), n);
    return static_cast<int16_t>(norm);
}

int32_t AudioCommonIfftPro(int32_t* in, int32_t* out, int16_t n, int32_t exponent, int32_t* work)
{
    const int32_t result = exponent + AudioCommonIfft(n, in, out, work) - 6;
    AudioFftVecShift32x32(out, out, -result, n);
    return result;
}

void AudioCommonRealfft(int32_t* buf, int32_t n, int32_t* work)
{
    const int32_t shift = AudioCommonFftNorm(buf, n + 2) - 1;
    int32_t* spectrum = work + n + 2;
    AudioFftVecShift32x32(work, buf, shift, n + 2);
    const int32_t exponent = AudioFftReal32x16(spectrum, work, n);
    if (exponent == 0) {  // no such size
        return;
    }
    AudioFftVecShift32x32(buf, spectrum, exponent - shift, n + 2);
}
TALKWELL_ALIAS(TMNR_RealFFT, AudioCommonRealfft);

void AudioCommonRealIfft(int32_t* buf, int32_t n, int32_t* work)
{
    const int32_t shift = AudioCommonFftNorm(buf, n + 2) - 1;
    int32_t* samples = work + n + 2;
    AudioFftVecShift32x32(work, buf, shift, n + 2);
    // The transform divides by 2n, its exponent being log2(n): one place is left.
    if (AudioIfftReal32x16(samples, work, n) == 0) {
        return;
    }
    AudioFftVecShift32x32(buf, samples, 1 - shift, n);
    buf[n] = buf[n + 1] = 0;
}
TALKWELL_ALIAS(TMNR_RealIFFT, AudioCommonRealIfft);

// What the files of both dereverberation modules share: checks, the ring of past
// frames, and complex lanes.
#pragma once

#include <cstdint>

#include "algo/common/checks.h"
#include "algo/common/float/lanes.h"
#include "algo/common/rules.h"
#include "algo/float_frame/freq_data.h"
#include "algo/nr_float/dereverb/dereverb_codes.h"

namespace dereverb {

// Enough for 1024 points. The loops step by four bins, so a bin count has to be a multiple of
// four.
constexpr int kMaxBins = 512;  // without bin FFT/2
// mark_initialised writes it at both ends of a core and check_running_core compares it, so a write
// that ran over either end stops the processing.
constexpr uint32_t kGuard = 0x5a5a;

// ---- Checks. Each operation has codes of its own for the same faults. ----

inline int32_t check_size(const uint32_t* size, int32_t mics, int most_mics)
{
    // The size is a 32-bit number, hence the alignment of 4 given here in place of the default.
    const int32_t code = pointer_code(size, kDereverbNoSize, kDereverbSizeMisaligned, 4);
    return code != 0 ? code : outside(mics, 1, most_mics) ? kDereverbSizeMicsOutOfRange : 0;
}

// The order decides the answer when several things are wrong: pointer, then microphones, then FFT
// length.
inline int32_t check_init(const void* state, int32_t mics, int most_mics, int32_t fft_length)
{
    if (const int32_t code = pointer_code(state, kDereverbInitNoState, kDereverbInitStateMisaligned); code != 0) {
        return code;
    }
    if (outside(mics, 1, most_mics)) {
        return kDereverbInitMicsOutOfRange;
    }
    return known_fft_length(fft_length) ? 0 : kDereverbUnknownFftLength;
}

// Works for any parameter struct with predDelay and predOrder. The pointers come first because the
// fields are read through them; the limits themselves are still allowed.
template <typename Params>
int32_t check_set(const void* state, const Params* params, int most_delay, int most_order)
{
    if (const int32_t code = pointer_code(state, kDereverbSetNoState, kDereverbSetStateMisaligned); code != 0) {
        return code;
    }
    if (const int32_t code = pointer_code(params, kDereverbSetNoParams, kDereverbSetParamsMisaligned); code != 0) {
        return code;
    }
    if (params->predDelay > most_delay) {
        return kDereverbDelayOutOfRange;
    }
    return params->predOrder > most_order ? kDereverbOrderOutOfRange : 0;
}

inline int32_t check_get(const void* state, const void* params)
{
    const int32_t code = pointer_code(state, kDereverbGetNoState, kDereverbGetStateMisaligned);
    return code != 0 ? code : pointer_code(params, kDereverbGetNoParams, kDereverbGetParamsMisaligned);
}

// bandMode is read through `data`, so its check has to stay behind that of the pointer. A bad set
// or scratch is reported before a bad frame.
inline int32_t check_frame(const VqeFreqData* data, uint32_t spectrum_set, const void* scratch)
{
    if (spectrum_set > 1) {
        return kDereverbUnknownSpectrumSet;
    }
    if (const int32_t code = pointer_code(scratch, kDereverbNoScratch, kDereverbScratchMisaligned); code != 0) {
        return code;
    }
    if (const int32_t code = pointer_code(data, kDereverbNoFrame, kDereverbFrameMisaligned); code != 0) {
        return code;
    }
    return data->bandMode > 1 ? kDereverbBandModeOutOfRange : 0;
}

// Fetches the lowest band of each microphone.
inline int32_t take_spectra(const VqeFreqData& data, uint32_t spectrum_set, int mics, float** spectra)
{
    // `spectra` needs room for `mics` pointers. At the first bad one the loop stops, with the
    // earlier entries already filled in.
    for (int mic = 0; mic < mics; ++mic) {
        spectra[mic] = data.spectrum(spectrum_set, mic, 0);
        if (const int32_t code = pointer_code(spectra[mic], kDereverbNoSpectrum, kDereverbSpectrumMisaligned);
            code != 0) {
            return code;
        }
    }
    return 0;
}

// Lets check_core serve several operations while each still answers with its own numbers.
struct CoreCodes {
    DereverbCode null;
    DereverbCode misaligned;
    DereverbCode notInitialised;
};
constexpr CoreCodes kSetCodes = {kDereverbSetNoCore, kDereverbSetCoreMisaligned, kDereverbSetNotInitialised};
constexpr CoreCodes kGetCodes = {kDereverbGetNoCore, kDereverbGetCoreMisaligned, kDereverbGetNotInitialised};

// The flag is read only once the pointer has passed, and only exactly 1 counts as initialised.
template <typename Core>
int32_t check_core(const Core* core, const CoreCodes& codes)
{
    const int32_t code = pointer_code(core, codes.null, codes.misaligned);
    return code != 0 ? code : core->readyFlag != 1 ? codes.notInitialised : 0;
}

// What Apply asks for beyond check_core: all four guards must still hold their value.
template <typename Core>
int32_t check_running_core(const Core* core)
{
    if (const int32_t code = check_core(core, {kDereverbNoCore, kDereverbCoreMisaligned, kDereverbNotInitialised});
        code != 0) {
        return code;
    }
    const bool whole = core->frontGuards[0] == kGuard && core->frontGuards[1] == kGuard &&
                       core->backGuards[0] == kGuard && core->backGuards[1] == kGuard;
    return whole ? 0 : kDereverbGuardBroken;
}

// Init calls this after the defaults are in place, since the flag is what the later checks go by.
// For 1024 points halfFft becomes 512, the number of bins processed.
template <typename Core>
void mark_initialised(Core& core, int32_t fft_length)
{
    core.frontGuards[0] = core.frontGuards[1] = core.backGuards[0] = core.backGuards[1] = kGuard;
    core.halfFft = static_cast<uint16_t>(fft_length / 2);
    core.fftLen = static_cast<uint16_t>(fft_length);
    core.readyFlag = 1;
}

// ---- Complex values, four bins at a time ----

// As they are kept: four real parts, then four imaginary ones.
struct Quad {
    // Bin k lies in Quad k / 4, lane k % 4: bin 77 is lane 1 of Quad 19.
    float re[4];
    float im[4];

    ComplexX4 load() const { return {load4(re), load4(im)}; }
    void store(ComplexX4 v)
    {
        store4(re, v.re);
        store4(im, v.im);
    }
};

// The squared magnitude, without a root; comparisons and variances here all work on powers.
inline FloatX4 power(ComplexX4 v)
{
    return fma4(v.re, v.re, v.im * v.im);
}

// For example (1 + 2i)(3 + 4i): the real part is 1·3 − 2·4 = −5, the imaginary one 1·4 + 2·3 = 10.
inline ComplexX4 times(ComplexX4 a, ComplexX4 b)
{
    return {fnma4(a.im, b.im, a.re * b.re), fma4(a.re, b.im, a.im * b.re)};
}

// from − a·b
inline ComplexX4 less_product(ComplexX4 from, ComplexX4 a, ComplexX4 b)
{
    const ComplexX4 product = times(a, b);
    return {from.re - product.re, from.im - product.im};
}

// The last kLength spectra of one microphone, without bin FFT/2.
template <uint32_t kLength>
struct History {
    Quad frames[kLength][kMaxBins / 4];
    // Index of the frame pushed last. Older ones lie below it and wrap round at the start.
    uint32_t newest;

    // Overwrites the oldest frame. The spectrum comes as real and imaginary parts in turn, hence
    // the 2 * k. From zeroed memory the first push lands in slot 1, which does no harm because
    // reading is relative to `newest`.
    void push(const float* spectrum, int bins)
    {
        newest = (newest + 1) % kLength;
        for (int k = 0; k < bins; k += 4) {
            frames[newest][k / 4].store(load_complex4(spectrum + 2 * k));
        }
    }
    // Age 0 is the frame just pushed, and ages up to kLength − 1 are distinct. Adding kLength
    // first keeps the unsigned difference from wrapping below zero: with 40 frames, newest 3 and
    // age 15, the slot is 28.
    const Quad* before(uint32_t age) const { return frames[(newest + kLength - age) % kLength]; }
};

}  // namespace dereverb

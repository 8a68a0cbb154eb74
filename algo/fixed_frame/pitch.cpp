/*
 * Finds the pitch period of speech in two independent ways. AudioCommonPitch40ms brings a frame to
 * 8 kHz, joins it to the stored history and turns the 40 ms block into amplitudes;
 * AudioCommonPitch then takes their cepstrum and looks for its peak, and can also be called with
 * amplitudes made elsewhere. Mc_CalcCxx stays in the time domain and correlates 10 ms stretches of
 * its input, keeping no state. The cepstral way carries the history and the decimator's memory
 * from frame to frame, so it has to see the frames in order.
 */
#include "algo/fixed_frame/pitch.h"

#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;

namespace {

constexpr int kFrame8k = 80;
constexpr int kFrame16k = 160;
constexpr int kWindow = 320;  // 40 ms at 8 kHz
constexpr int kFftLen = 512;
constexpr int kBins = kFftLen / 2 + 1;
constexpr int kAmplitudeShift = 7;  // from the windowed samples' Q16 to Q9

struct LagRange {
    int16_t first, last;
};
constexpr LagRange kShortLags = {16, 129};  // 500 ... 62 Hz at 8 kHz
constexpr LagRange kLongLags = {33, 261};   // the same at 16 kHz

// The centre and one side of the decimator's low-pass.
constexpr int kDecimatorReach = kDecimatorHistory / 2;
constexpr int32_t kDecimatorQ31[kDecimatorReach + 1] = {
    980541056, 675813120, 91482800, -204869936, -86328840, 99857992,  77953656, -48747880,
    -67001488, 17394618,  54116588, 3221226,    -38869456, -16750372, 19756850, 20186346};

// `transforms` serves twice: first for the windowed block and its spectrum, then for the cepstrum
// and its smoothed copy. The amplitudes need a place of their own, as they are read while those
// are written.
struct PitchWork {
    int16_t decimated[kFrame8k];
    int16_t samples[kWindow];
    int32_t amplitudes[kBins];
    int32_t transforms[2 * (kFftLen + 2)];
};
// The 7 bytes leave room for moving the start of the scratch up to an aligned address.
static_assert(sizeof(PitchWork) + 7 <= kPitchWorkBytes);

// ---- Periodicity in the time domain: 20 ms at 8 kHz ----

constexpr int kPeriodicityShift = 6;  // keeps all sums within 32 bits
// 20 samples are 400 Hz at 8 kHz. Thirty places, two apart, end at 78 samples or about 103 Hz.
constexpr int kShortestPeriod = 20;   // samples
constexpr int kPeriodsTried = 30;     // every second one

// 2 sum(a b) over 10 ms.
int32_t correlate(const int16_t* a, const int16_t* b)
{
    int32_t sum = 0;
    for (int k = 0; k < kFrame8k; ++k) {
        sum += a[k] * b[k];
    }
    return 2 * sum;
}

}  // namespace

extern "C" {

int16_t AudioCommonPitch40ms(AudioCommonPitchState* state, int32_t wide_band, int32_t, void* scratch)
{
    PitchWork& work = *aligned_work<PitchWork>(scratch);
    const int16_t* frame = state->input;
    if (wide_band == 1) {
        AudioCommonDownSample16To8(frame, work.decimated, state->decimState, kFrame16k);
        frame = work.decimated;
    }
    // 240 samples of history and 80 new ones make up the block, so successive blocks overlap by 30
    // ms.
    AudioCommonFrame(frame, state->history, kWindow - kFrame8k, kFrame8k, work.samples);

    int32_t* const windowed = work.transforms;
    int32_t* const spectrum = work.transforms + kFftLen + 2;
    // The table is named for 20 ms at 16 kHz, but it fits by its length: 40 ms at 8 kHz are 320
    // samples too.
    AudioCommonWindowPre(work.samples, G_AUDIO_COMMON_SQRTHANTAB20MS_16K.data(), kWindow, kFftLen + 2, windowed);
    const int32_t exponent = AudioCommonFft(kFftLen, windowed, spectrum, nullptr);
    // The exponent of the FFT can differ between frames; taking it out here gives the amplitudes a
    // fixed scale.
    AudioCommonQuickAmplitude(spectrum, kBins, -(exponent + kAmplitudeShift), work.amplitudes);
    // The short lags are right for wide band too, as the signal is at 8 kHz by now.
    return AudioCommonPitch(state, 0, work.amplitudes, kFftLen, work.transforms);
}

int16_t AudioCommonPitch(AudioCommonPitchState* state, int32_t long_lags, const int32_t* amplitudes, int32_t n,
                         int32_t* work)
{
    // `work` needs 2 * (n + 2) words. The second half is scratch for the cepstrum before it
    // receives the smoothed copy.
    int32_t* const cepstrum = work;
    int32_t* const smoothed = work + n + 2;
    AudioCommonCalcCeps(amplitudes, cepstrum, n, smoothed);

    const LagRange range = long_lags == 1 ? kLongLags : kShortLags;
    // Only n / 2 + 1 values of the cepstrum are usable, so a short transform cuts the range.
    const auto last = static_cast<int16_t>(std::min<int32_t>(range.last, n / 2));
    // Two values beyond the last lag are included because the smoother copies its ends unchanged.
    // With 129 as the last lag it gets 132 values and still smooths number 129.
    AudioCommonVecSmooth5Point(cepstrum, std::min(last + 2, n / 2) + 1, smoothed);
    state->rawLag = AudioCommonMaxId32Vec(cepstrum, range.first, last, &state->rawPeak);
    state->smoothLag = AudioCommonMaxId32Vec(smoothed, range.first, last, &state->smoothPeak);
    return state->smoothLag;
}

void AudioCommonCalcCeps(const int32_t* amplitudes, int32_t* cepstrum, int32_t n, int32_t* work)
{
    const int32_t bins = n / 2 + 1;
    AudioCommonVecLog(amplitudes, bins, cepstrum);
    for (int32_t k = 0; k < bins; ++k) {
        work[2 * k] = 2 * cepstrum[k];  // the logarithm of the power; far from overflow
        // With no imaginary part the spectrum is real and even, so the inverse transform is real.
        work[2 * k + 1] = 0;
    }
    const int16_t exponent = AudioCommonIfft(static_cast<int16_t>(n), work, cepstrum, nullptr);
    // Only the first n / 2 + 1 values are brought to the fixed scale; those behind them are left
    // as the transform wrote them.
    AudioFftVecShift32x32(cepstrum, cepstrum, 1 - exponent, bins);
}

void AudioCommonVecSmooth5Point(const int32_t* in, int32_t n, int32_t* out)
{
    for (int32_t k = 0; k < std::min(n, 2); ++k) {
        out[k] = in[k];
        out[n - 1 - k] = in[n - 1 - k];
    }
    // Neighbours already passed are read again, so `in` and `out` must not be the same array.
    for (int32_t k = 2; k < n - 2; ++k) {
        const int64_t sum_q15 = 2730 * int64_t{in[k - 2]} + 8192 * int64_t{in[k - 1]} + 10922 * int64_t{in[k]} +
                                8192 * int64_t{in[k + 1]} + 2731 * int64_t{in[k + 2]};
        out[k] = static_cast<int32_t>((sum_q15 + 0x4000) >> 15);  // the weights add up to less than 1
    }
}

void AudioCommonDownSample16To8(const int16_t* in, int16_t* out, int16_t* state, int32_t n)
{
    int16_t line[kDecimatorHistory + kFrame16k];
    // Pieces of at most 160 samples keep the buffer on the stack small; `state` carries the
    // filter's memory from one piece to the next.
    for (int32_t done = 0; done < n; done += kFrame16k) {
        const int32_t count = std::min(n - done, kFrame16k);
        AudioCommonFrame(in + done, state, kDecimatorHistory, count, line);
        // The filter is centred `kDecimatorReach` samples into the line, so it has its full reach
        // on both sides and the output lags the input by as much.
        AudioCommonHalfSample(line + kDecimatorReach, out + done / 2, count / 2);
    }
}

void AudioCommonHalfSample(const int16_t* centre, int16_t* out, int32_t count)
{
    for (int32_t j = 0; j < count; ++j, centre += 2) {
        int64_t sum_q31 = int64_t{kDecimatorQ31[0]} * centre[0];
        for (int k = 1; k <= kDecimatorReach; ++k) {
            sum_q31 += int64_t{kDecimatorQ31[k]} * (centre[-k] + centre[k]);
        }
        // Weights of both signs can lift a loud signal beyond 16 bits, hence the saturation.
        out[j] = sat16(shr_round64(sum_q31, 31));
    }
}

int32_t Mc_CalcCxx(const int16_t* history, int32_t frame_len, int32_t, int32_t* lag, int16_t energy_floor,
                   int32_t follow_onset, int16_t* work)
{
    // Takes 160 samples at 8 kHz by skipping, without a filter: `history` must hold 640, 320 or
    // 160 samples.
    const int stride = frame_len == 320 ? 4 : frame_len == 160 ? 2 : 1;
    for (int j = 0; j < 2 * kFrame8k; ++j) {
        work[j] = static_cast<int16_t>(history[j * stride] >> kPeriodicityShift);
    }
    const int32_t older_energy = correlate(work, work);
    const int32_t newer_energy = correlate(work + kFrame8k, work + kFrame8k);
    // When the newer 10 ms have more than twice the energy of the older, speech is just setting
    // in. The newer half then becomes the pattern and is sought further back; otherwise the older
    // half is sought further on.
    const bool onset = follow_onset == 1 && 2 * older_energy < newer_energy;
    const int pattern = onset ? kFrame8k : 0;
    const int first = onset ? 1 : kShortestPeriod;

    // Starting at 1 means that only a positive correlation can win; without one, `match` stays at
    // the first place.
    int32_t best = 1;
    int match = first;
    for (int place = first; place < first + 2 * kPeriodsTried; place += 2) {
        const int32_t correlation = correlate(work + pattern, work + place);
        if (correlation > best) {
            best = correlation;
            match = place;
        }
    }

    const int32_t pattern_energy = onset ? newer_energy : older_energy;
    const int32_t match_energy = correlate(work + match, work + match);
    // Too little energy in either stretch gives no usable ratio: the lag is then 1 and the result
    // 0.
    if (pattern_energy <= energy_floor || match_energy <= energy_floor) {
        *lag = 1;
        return 0;
    }
    *lag = onset ? pattern - match : match;
    // The square of the normalised correlation, as a product of two quotients in Q7. If the match
    // repeats the pattern exactly, each quotient is 1, or 128.
    return sat16(mul2_16(sat16(divide_q(best, pattern_energy, 7)), sat16(divide_q(best, match_energy, 7))));
}

}  // extern "C"

/*
 * Changes the sample rate with symmetric FIR filters whose taps are worked out at compile time.
 * Apply picks the direction; the Proc stage puts the saved history in front of the new frame, lets
 * the filter run over both and saves the newest samples for the next frame. The filters read on
 * both sides of each sample, so they need that margin and add a fixed delay. The half and double
 * filters at the end keep no history and leave the margins to their caller.
 */
#include "algo/vqe/fixed_path/rate_converter.h"

#include <algorithm>
#include <array>
#include <type_traits>

#include "algo/common/constmath.h"
#include "algo/common/fixed/fixmath.h"

namespace {

constexpr int kFrame16 = 160;
constexpr int kFrame48 = 480;
constexpr int kSideBy3 = 138;              // taps on each side of the middle one
constexpr int kBranch = 46;                // of the interpolators, on each side
constexpr int32_t kCentreBy3 = 676758579;  // Q31

constexpr double sine(double x)
{
    // Takes off the nearest multiple of pi, so that the rest lies within a quarter turn and the
    // series up to the 23rd power is enough. An odd number of half turns flips the sign.
    const auto half_turns = constmath::round(x / constmath::kPi);
    const double rest = x - static_cast<double>(half_turns) * constmath::kPi;
    double term = rest;
    double sum = rest;
    for (int n = 3; n <= 23; n += 2) {
        term *= -rest * rest / (n * (n - 1));
        sum += term;
    }
    return half_turns % 2 == 0 ? sum : -sum;
}

// One side of a low pass: sinc(cutoff k) under a Kaiser window of beta 7.85726,
// scaled to a gain of 1 at 0 Hz. Tap k + 1 in entry k, Q31.
template <int kSide>
constexpr std::array<int32_t, kSide> low_pass(double cutoff)
{
    std::array<double, kSide> taps{};
    // Starts at 1 for the middle tap; the other taps count twice, once for each side. Dividing by
    // the sum gives the gain of 1.
    double sum = 1.0;
    for (int k = 1; k <= kSide; ++k) {
        const double angle = constmath::kPi * cutoff * k;
        taps[k - 1] = sine(angle) / angle * constmath::kaiser(7.85726, static_cast<double>(k) / kSide);
        sum += 2 * taps[k - 1];
    }
    std::array<int32_t, kSide> side{};
    for (int k = 0; k < kSide; ++k) {
        side[k] = static_cast<int32_t>(constmath::round(2147483648.0 * taps[k] / sum));
    }
    return side;
}

// The converter was tuned with these ends of the table, a few units off the formula.
constexpr std::array<int32_t, kSideBy3> side_by_3()
{
    // The cutoff is a share of half the rate: 0.3151 of 24 kHz is about 7.56 kHz.
    std::array<int32_t, kSideBy3> side = low_pass<kSideBy3>(0.315139433216);
    constexpr int32_t kFirst[] = {571384642, 313312811, 38812646, -124395365, -132227131, -38044891};
    constexpr int32_t kLast[] = {23837, 8611, -8568, -13228};
    std::copy(std::begin(kFirst), std::end(kFirst), side.begin());
    std::copy(std::begin(kLast), std::end(kLast), side.end() - 4);
    return side;
}

constexpr std::array<int32_t, kSideBy3> kBy3 = side_by_3();

constexpr int64_t round_shift(int64_t sum, int shift)
{
    // Adds half a unit first, so halves go up: with a shift of 1, 3 becomes 2 and -3 becomes -1.
    return (sum + (int64_t{1} << (shift - 1))) >> shift;
}

constexpr VqeIsrcVersion kVersion = {"VC", "talkwell 1.0 ISRC", __TIME__ " " __DATE__};

}  // namespace

extern "C" {

// Filters at the kept samples only, which is every third one. It reads from in[-138] to in[615],
// as the last output is centred on in[477]. Equal taps on both sides let two samples share a
// multiplication.
void Zelvo_ISRC_DownReSampleBy3(const int16_t* in, int16_t* out)
{
    for (int i = 0; i < kFrame16; ++i) {
        const int16_t* const x = in + 3 * i;
        int64_t sum = int64_t{kCentreBy3} * x[0];
        for (int k = 1; k <= kSideBy3; ++k) {
            sum += int64_t{kBy3[k - 1]} * (x[-k] + x[k]);
        }
        out[i] = fix::sat16(round_shift(sum, 31));
    }
}

// Acts as if two zeros stood between the input samples, and skips the products with them. It reads
// from in[-46] to in[205].
void Zelvo_ISRC_UpReSampleBy3(const int16_t* in, int16_t* out)
{
    for (int i = 0; i < kFrame16; ++i) {
        const int16_t* const x = in + i;
        int64_t at = int64_t{kCentreBy3} * x[0];
        int64_t third = 0;
        int64_t two_thirds = 0;
        for (int k = 1; k <= kBranch; ++k) {
            // For k = 1 these are the taps at distances 1, 2 and 3. The point a third behind x[0]
            // is 1 away from x[0] and 2 away from x[1]; at two thirds the distances swap.
            const int32_t* const taps = kBy3.data() + 3 * k - 3;
            at += int64_t{taps[2]} * (x[-k] + x[k]);
            third += int64_t{taps[0]} * x[1 - k] + int64_t{taps[1]} * x[k];
            two_thirds += int64_t{taps[1]} * x[1 - k] + int64_t{taps[0]} * x[k];
        }
        // The taps of one branch add up to about a third, hence the factor 3. It comes after the
        // rounding, so unclamped results are multiples of 3.
        out[3 * i] = fix::sat16(3 * round_shift(at, 31));
        out[3 * i + 1] = fix::sat16(3 * round_shift(third, 31));
        out[3 * i + 2] = fix::sat16(3 * round_shift(two_thirds, 31));
    }
}

void Zelvo_ISRC_Proc_48TO16(VqeIsrcDownState* state, const int16_t* in, int16_t* out)
{
    constexpr int kHistory = std::extent_v<decltype(state->history)>;
    std::copy_n(state->history, kHistory, state->work);
    std::copy_n(in, kFrame48, state->work + kHistory);
    // The first output is centred 138 samples into the 276 old ones, which delays the stream by
    // 138 samples at 48 kHz, or 46 at 16 kHz.
    Zelvo_ISRC_DownReSampleBy3(state->work + kSideBy3, state->out);
    std::copy_n(state->work + kFrame48, kHistory, state->history);
    // The input was copied to work before this, so in and out may share a buffer.
    std::copy_n(state->out, kFrame16, out);
}

void Zelvo_ISRC_Proc_16TO48(VqeIsrcUpState* state, const int16_t* in, int16_t* out)
{
    constexpr int kHistory = std::extent_v<decltype(state->history)>;
    std::copy_n(state->history, kHistory, state->work);
    std::copy_n(in, kFrame16, state->work + kHistory);
    // The delay is 46 input samples. Together with the way down, a 16 kHz signal comes back 92
    // samples late.
    Zelvo_ISRC_UpReSampleBy3(state->work + kBranch, state->out);
    std::copy_n(state->work + kFrame16, kHistory, state->history);
    std::copy_n(state->out, kFrame48, out);
}

int32_t Zelvo_ISRC_Apply(void* state, const int16_t* in, int16_t* out, int32_t mode)
{
    if (state == nullptr) {
        return kIsrcNullState;
    }
    if (in == nullptr) {
        return kIsrcNullInput;
    }
    if (out == nullptr) {
        return kIsrcNullOutput;
    }
    // The low 16 bits of the mode decide. With another mode nothing is written and the result is
    // still 0.
    if (static_cast<int16_t>(mode) == kIsrc48To16) {
        auto* const down = static_cast<VqeIsrcDownState*>(state);
        down->size = sizeof(*down);
        Zelvo_ISRC_Proc_48TO16(down, in, out);
    } else if (static_cast<int16_t>(mode) == kIsrc16To48) {
        auto* const up = static_cast<VqeIsrcUpState*>(state);
        up->size = sizeof(*up);
        Zelvo_ISRC_Proc_16TO48(up, in, out);
    }
    return 0;
}

int32_t Zelvo_ISRC_GetVersion(const VqeIsrcVersion** version)
{
    if (version == nullptr) {
        return kIsrcNullVersion;
    }
    *version = &kVersion;
    return 0;
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

constexpr int kSideBy2 = 92;
constexpr int32_t kCentreBy2 = 1015140646;

// Its first taps lie a few units off the formula too.
constexpr std::array<int32_t, kSideBy2> side_by_2()
{
    // The cutoff of 0.4727 is about 3.78 kHz at a rate of 16 kHz.
    std::array<int32_t, kSideBy2> side = low_pass<kSideBy2>(0.472709130396);
    constexpr int32_t kFirst[] = {680762839, 58219141, -219502249, -57067488};
    std::copy(std::begin(kFirst), std::end(kFirst), side.begin());
    return side;
}

constexpr std::array<int32_t, kSideBy2> kBy2 = side_by_2();

}  // namespace

extern "C" {

// Reads from in[-92] to in[250], so the caller must provide 92 samples on either side of those it
// wants centred.
void Zelvo_ISRC_HalfSample(const int16_t* in, int16_t* out)
{
    for (int i = 0; i < kFrame16 / 2; ++i) {
        const int16_t* const x = in + 2 * i;
        int64_t sum = int64_t{kCentreBy2} * x[0];
        for (int k = 1; k <= kSideBy2; ++k) {
            sum += int64_t{kBy2[k - 1]} * (x[-k] + x[k]);
        }
        out[i] = fix::sat16(round_shift(sum, 31));
    }
}

// Reads from in[-46] to in[125]. Even distances serve the points on an input sample, odd ones
// those in between.
void Zelvo_ISRC_DoubleSample(const int16_t* in, int16_t* out)
{
    for (int i = 0; i < kFrame16 / 2; ++i) {
        const int16_t* const x = in + i;
        int64_t at = int64_t{kCentreBy2} * x[0];
        int64_t between = 0;
        for (int k = 1; k <= kBranch; ++k) {
            at += int64_t{kBy2[2 * k - 1]} * (x[-k] + x[k]);
            between += int64_t{kBy2[2 * k - 2]} * (x[1 - k] + x[k]);
        }
        // A shift of 30 instead of 31 doubles the result, which makes up for the zero assumed
        // between two input samples.
        out[2 * i] = fix::sat16(round_shift(at, 30));
        out[2 * i + 1] = fix::sat16(round_shift(between, 30));
    }
}

// A count of zero or less copies nothing.
void Zelvo_ISRC_Memcopy(int16_t* destination, const int16_t* source, int32_t count)
{
    for (int32_t i = 0; i < count; ++i) {
        destination[i] = source[i];
    }
}

int64_t Mpy_16X32_64(int16_t sample, int32_t coefficient)
{
    // Widened before the product, which can need more than 32 bits.
    return int64_t{sample} * coefficient;
}

}  // extern "C"

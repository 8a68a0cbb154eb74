// The twiddles of the complex float FFTs of 128 to 1024 points, and for hosts the FFTs
// with their stages and butterflies. Data and twiddles are interleaved; natural order
// on both ends.
//
//   128 = 16 * 8      256 = 16 * 16      512 = 8 * 8 * 8      1024 = 16 * 8 * 8
#include "algo/common/constmath.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fft/fft_float_stages.h"

namespace {

// Builds the factor tables at compile time and wraps the shared stage templates for callers with
// plain float pointers. A whole transform runs a first stage without factors and then one or two
// later stages, which read their rows from one table, front to back. The single-stage calls split
// their butterflies into whole vectors and a scalar rest. A direction given at run time picks one
// of two instantiations: 0 is forward, any other value backward. It doesn't pick the table, so the
// caller has to pass the one of the same direction.
enum Direction { kForward, kBackward };

// A later stage of radix r that joins sub-transforms of `bins` bins.
struct Stage {
    // `bins` is the product of all radices before this stage: after a first stage of 16, the next
    // one is {16, 8} and a third {128, 8}.
    int bins, radix;
};

// For each stage r - 1 rows, m = 1 ..., of exp(-+ 2 pi i t m / (r * bins)), t < bins.
template <size_t kSize>
constexpr std::array<float, kSize> twiddles(Direction direction, std::initializer_list<Stage> stages)
{
    // kSize must be the sum of 2 * bins * (radix - 1) over the stages. For {16, 8} that is 2 * 16
    // * 7 = 224, for {8, 8}, {64, 8} it is 112 + 896 = 1008. Too small a size doesn't compile; too
    // large a one leaves zeros behind.
    std::array<float, kSize> table{};
    size_t i = 0;
    for (const auto& [bins, radix] : stages) {
        // Row 0 would hold nothing but ones and is left out, so row m starts at (m - 1) * bins
        // pairs into its stage.
        for (int m = 1; m < radix; ++m) {
            for (int t = 0; t < bins; ++t) {
                // The direction changes only the sign of the angle, so the two tables are
                // conjugates. For {16, 8}, m = 2 and t = 1 is 2/128 of a turn.
                const int steps = direction == kForward ? -t * m : t * m;
                table[i++] = static_cast<float>(constmath::cos_turn(steps, radix * bins));
                table[i++] = static_cast<float>(constmath::sin_turn(steps, radix * bins));
            }
        }
    }
    return table;
}

}  // namespace

constexpr std::array<float, 224> R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32 = twiddles<224>(kForward, {{16, 8}});
constexpr std::array<float, 224> R16X8_LEN_128_BACKWARD_TWIDDLES_FLOAT32 = twiddles<224>(kBackward, {{16, 8}});
constexpr std::array<float, 480> RADIX16_LEN256_FORWARD_TWIDDLES_FLOAT32 = twiddles<480>(kForward, {{16, 16}});
constexpr std::array<float, 480> RADIX16_LEN256_BACKWARD_TWIDDLES_FLOAT32 = twiddles<480>(kBackward, {{16, 16}});
// Two stages share the table: the 8-bin rows fill the first 112 floats and the 64-bin rows follow.
// The stages find them through a single pointer, so the order of the list has to be the order of
// execution.
constexpr std::array<float, 1008> RADIX8_LEN512_FORWARD_TWIDDLES_FLOAT32 = twiddles<1008>(kForward, {{8, 8}, {64, 8}});
constexpr std::array<float, 1008> RADIX8_LEN512_BACKWARD_TWIDDLES_FLOAT32 =
    twiddles<1008>(kBackward, {{8, 8}, {64, 8}});
// The first stage has radix 16 here, so the rows start with 16 bins and 224 floats, and those of
// 128 bins follow.
constexpr std::array<float, 2016> RADIX8_LEN1024_FORWARD_TWIDDLES_FLOAT32 =
    twiddles<2016>(kForward, {{16, 8}, {128, 8}});
constexpr std::array<float, 2016> RADIX8_LEN1024_BACKWARD_TWIDDLES_FLOAT32 =
    twiddles<2016>(kBackward, {{16, 8}, {128, 8}});

// ---- For hosts: nothing in the library calls these ----
//
// The real transform takes the stages from fft_float_stages.h.

constexpr std::array<float, 224> RADIX16_LEN128_FORWARD_TWIDDLES_FLOAT32 = R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32;

namespace {

using Source = fft::Interleaved<const float>;
using Target = fft::Interleaved<float>;

// The call inside needs its fft:: prefix, since this wrapper has the same name. The template
// arguments fix both radices and the direction; src, scratch and dst are all interleaved.
template <int kFirstRadix, int kRadix, Direction kDirection>
void two_stages(float* dst, const float* src, const float* table, float* scratch)
{
    fft::two_stages<kFirstRadix, kRadix, kDirection>(Target{dst}, Source{src}, Target{scratch}, Source{table});
}

// Three stages need two places between them. dst is the second, so the caller brings only one
// scratch area, which must differ from src and dst.
template <int kFirstRadix, Direction kDirection>
void three_stages(float* dst, const float* src, const float* table, float* scratch)
{
    fft::three_stages<kFirstRadix, kDirection>(Target{dst}, Source{src}, Target{scratch}, Target{dst}, Source{table});
}

// Rounds down to full vectors: with 4 lanes, 10 butterflies give 8, and a count below the lane
// number gives 0.
constexpr int whole_vectors(int count)
{
    return count - count % fft::kLanes<fft::Wide>;
}

template <int kRadix, Direction kDirection>
void first_stage(float* out, const float* in, int stride, int count)
{
    // Both calls use the same stride and number the butterflies alike, so the scalar one continues
    // at `whole` and its results land where a single loop would have put them. If one range is
    // empty, the other does all the work.
    const int whole = whole_vectors(count);
    fft::first_stage<kRadix, kDirection, fft::Wide>(Target{out}, Source{in}, stride, 0, whole);
    fft::first_stage<kRadix, kDirection, float>(Target{out}, Source{in}, stride, whole, count);
}

template <int kRadix, Direction kDirection>
void later_stage(float* out, const float* in, const float* table, int in_stride, int out_stride, int count)
{
    // The split is that of first_stage. Both parts get the start of the table, because its rows
    // are indexed by butterfly; a pointer moved on by `whole` would read the wrong factors.
    const int whole = whole_vectors(count);
    fft::later_stage<kRadix, kDirection, fft::Wide>(Target{out}, Source{in}, Source{table}, in_stride, out_stride, 0,
                                                    whole);
    fft::later_stage<kRadix, kDirection, float>(Target{out}, Source{in}, Source{table}, in_stride, out_stride, whole,
                                                count);
}

}  // namespace

// 16 * 8 points in two stages. The table needs the 224 floats of the forward direction: the
// template argument turns only the butterflies, and the factors carry their own sign.
void OpenfftC2cLen128Kernel1dForwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    two_stages<16, 8, kForward>(dst, src, table, scratch);
}

void OpenfftC2cLen128Kernel1dBackwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    two_stages<16, 8, kBackward>(dst, src, table, scratch);
}

// Both stages have radix 16, so the table has 15 rows of 16 pairs, 480 floats.
void OpenfftC2cLen256Kernel1dForwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    two_stages<16, 16, kForward>(dst, src, table, scratch);
}

void OpenfftC2cLen256Kernel1dBackwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    two_stages<16, 16, kBackward>(dst, src, table, scratch);
}

// Radix 8 three times. The direction is tested once here, outside all loops, as the stages take it
// as a template argument.
void OpenfftC2cLen512Kernel1dFloat32(float* dst, const float* src, const float* table, float* scratch,
                                     int32_t direction)
{
    direction == kForward ? three_stages<8, kForward>(dst, src, table, scratch)
                          : three_stages<8, kBackward>(dst, src, table, scratch);
}

// Only the first radix differs from 512 points: 16 and then 8 * 8. The table is another one too,
// because the bins per stage double.
void OpenfftC2cLen1024Kernel1dFloat32(float* dst, const float* src, const float* table, float* scratch,
                                      int32_t direction)
{
    direction == kForward ? three_stages<16, kForward>(dst, src, table, scratch)
                          : three_stages<16, kBackward>(dst, src, table, scratch);
}

// The four calls from here on fix the direction and pass the rest through, so they share their
// code with the calls that take it at run time.
void OpenfftC2cLen512Kernel1dForwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    OpenfftC2cLen512Kernel1dFloat32(dst, src, table, scratch, kForward);
}

void OpenfftC2cLen512Kernel1dBackwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    OpenfftC2cLen512Kernel1dFloat32(dst, src, table, scratch, kBackward);
}

void OpenfftC2cLen1024Kernel1dForwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    OpenfftC2cLen1024Kernel1dFloat32(dst, src, table, scratch, kForward);
}

void OpenfftC2cLen1024Kernel1dBackwardFloat32(float* dst, const float* src, const float* table, float* scratch)
{
    OpenfftC2cLen1024Kernel1dFloat32(dst, src, table, scratch, kBackward);
}

// A single first stage of `count` butterflies, for callers who plan the stages themselves. It
// needs no factors, and the unnamed pointers are accepted but not read.
void OpenfftR16FirstStageKernelComputeFloat32(float* out, const float* in, int32_t stride, int32_t count, const void*,
                                              void*, void*, int32_t direction)
{
    direction == kForward ? first_stage<16, kForward>(out, in, stride, count)
                          : first_stage<16, kBackward>(out, in, stride, count);
}

// One later stage with 7 rows of factors. `table` must point to the rows of this very stage, which
// in a table of two stages isn't the start for the second.
void OpenfftR8OtherStagesKernelComputeFloat32(float* out, const float* in, const float* table, int32_t in_stride,
                                              int32_t out_stride, int32_t count, const void*, void*, void*,
                                              int32_t direction)
{
    direction == kForward ? later_stage<8, kForward>(out, in, table, in_stride, out_stride, count)
                          : later_stage<8, kBackward>(out, in, table, in_stride, out_stride, count);
}

// As with radix 8, but with 15 rows of factors for each stage.
void OpenfftR16OtherStageKernelComputeFloat32(float* out, const float* in, const float* table, int32_t in_stride,
                                              int32_t out_stride, int32_t count, const void*, void*, void*,
                                              int32_t direction)
{
    direction == kForward ? later_stage<16, kForward>(out, in, table, in_stride, out_stride, count)
                          : later_stage<16, kBackward>(out, in, table, in_stride, out_stride, count);
}

// One butterfly with its inputs side by side is a whole transform of 8 points, so no factors are
// needed.
void OpenfftR8KernelForwardFloat32(float* dst, const float* src)
{
    first_stage<8, kForward>(dst, src, 1, 1);
}

void OpenfftR8KernelBackwardFloat32(float* dst, const float* src)
{
    first_stage<8, kBackward>(dst, src, 1, 1);
}

// The same with 16 points: one butterfly of the first stage is the complete transform.
void OpenfftR16KernelForwardFloat32(float* dst, const float* src)
{
    first_stage<16, kForward>(dst, src, 1, 1);
}

void OpenfftR16KernelBackwardFloat32(float* dst, const float* src)
{
    first_stage<16, kBackward>(dst, src, 1, 1);
}

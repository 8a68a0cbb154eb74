/*
 * Computes the canceller's windows and gain table at compile time, so that no start-up order
 * matters. One function gives a window's value at an index in double, and a template runs it over
 * the table, converting to float or Q15 last.
 */
#include "algo/aec_car/tables.h"

#include <cstddef>

#include "algo/aec_car/geometry.h"
#include "algo/common/constmath.h"

using namespace car_aec;

namespace {

// At i = 0 the terms 0.62 - 0.24 - 0.38 cancel. The peak, 0.99976 at i = 256, is 32760 in Q15 and
// still fits an int16_t.
constexpr double analysis_value(int i)
{
    const double x = 2.0 * i / 1023 - 0.5;
    return 0.62 - 0.48 * (x < 0 ? -x : x) - 0.38 * constmath::cos_turn(2 * i, 1023);
}

// The division makes analysis times synthesis add up to 1 over the four frames that cover a
// sample. Indices a whole number of hops apart share one sum, hence the start at i % kHop8ms.
constexpr double synthesis_value_8ms(int i)
{
    double squares = 0;
    for (int j = i % kHop8ms; j < kWindow8ms; j += kHop8ms) {
        squares += analysis_value(j) * analysis_value(j);
    }
    return analysis_value(i) / squares;
}

// Three squared sines a third of the window apart add up to 3/2, which 2/3 cancels if the analysis
// used the same sine.
constexpr double synthesis_value_10ms(int i)
{
    return 2.0 / 3.0 * constmath::sin_turn(i, 2 * kWindow10ms);
}

template <size_t kLength>
constexpr std::array<float, kLength> float_window(double (*value)(int))
{
    std::array<float, kLength> window{};
    for (size_t i = 1; i < kLength; ++i) {
        window[i] = static_cast<float>(value(static_cast<int>(i)));
    }
    return window;
}

template <size_t kLength>
constexpr std::array<int16_t, kLength> q15_window(double (*value)(int))
{
    std::array<int16_t, kLength> window{};
    for (size_t i = 1; i < kLength; ++i) {
        window[i] = static_cast<int16_t>(constmath::round(32768 * value(static_cast<int>(i))));
    }
    return window;
}

// The formula has 16 at the end; the canceller was tuned with 1.
constexpr std::array<int16_t, kWindow8ms> analysis_window_q15()
{
    std::array<int16_t, kWindow8ms> window = q15_window<kWindow8ms>(analysis_value);
    window.back() = 1;
    return window;
}

constexpr std::array<int16_t, 51> gains_q10()
{
    // log2(10) is 3 + log2(1.25), so this is 10^(1/20).
    const double one_db = constmath::exp2((3 + constmath::log2(1.25)) / 20);
    std::array<int16_t, 51> gains{};
    double gain = 102.4;
    for (int16_t& entry : gains) {
        // Without the 1e-6, a product that drifted just below 1024 at index 20 would be cut to
        // 1023.
        entry = static_cast<int16_t>(gain + 1e-6);  // 0 and 20 dB are whole numbers
        gain *= one_db;
    }
    return gains;
}

}  // namespace

extern "C" {

constinit const std::array<int16_t, 512> Zelvo_srecar_common_addWinTab30ms_16K = analysis_window_q15();
constinit const std::array<float, 512> testfilter1 = float_window<512>(synthesis_value_8ms);
constinit const std::array<float, 480> Zelvo_srecar_common_delWinTab30ms_float_16k =
    float_window<480>(synthesis_value_10ms);
constinit const std::array<int16_t, 480> Zelvo_srecar_common_delWinTab30ms_16K = q15_window<480>(synthesis_value_10ms);
constinit const std::array<int16_t, 51> Zelvo_srecar_common_gainTab = gains_q10();
constinit const std::array<int16_t, 28> Zelvo_srecar_common_hpFilterCoefA_16k = {};
constinit const std::array<int16_t, 28> Zelvo_srecar_common_hpFilterCoefB_16k = {};

}  // extern "C"

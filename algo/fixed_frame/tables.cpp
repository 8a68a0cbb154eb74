/*
 * Defines the constants behind the fixed-point chain's windows, filters, gains and level measures,
 * and picks the set that belongs to a sampling rate. Windows and several curves are computed from
 * formulas through rounded_table; filter coefficients and a few others are literals. The
 * reciprocal windows are derived from the windows after rounding, so those must be defined first.
 * All of it is constexpr, so nothing depends on start-up order. The header has to be included
 * before the definitions: its extern declarations give external linkage to tables that constexpr
 * alone would keep local. geometry() then hands out pointers into these tables.
 */
#include "algo/fixed_frame/tables.h"

#include "algo/fixed_frame/table_tools.h"

namespace {

using constmath::sin_turn;
using fixed_frame::rounded_table;

// Half a sine wave: entry 0 is zero and entry kLength / 2 is `peak`. A peak of 32768 does not fit
// 16 bits and relies on the cap in rounded_table, which makes it 32767.
template <size_t kLength>
constexpr std::array<int16_t, kLength> sine_window(double peak)
{
    return rounded_table<int16_t, kLength>([=](int n) { return peak * sin_turn(n, 2 * kLength); });
}

// The first half of a sine that is `span_tenths` / 10 samples from zero to zero, and its mirror image.
template <size_t kLength>
constexpr std::array<int16_t, kLength> mirrored_sine_window(int span_tenths)
{
    // Counting from the nearer edge gives n and kLength - 1 - n the same value. The factor 5 is
    // half a turn times the ten of the tenths: with 1620, entry 0 is sin(pi / 162), or 635. At 8
    // kHz, entries n and n + 80 use 1 + n and 80 - n, together half of 162, so their squares add
    // up to 1 before rounding; at the other rates nearly so.
    return rounded_table<int16_t, kLength>([=](int n) {
        const int from_edge = std::min(n + 1, static_cast<int>(kLength) - n);
        return 32768 * sin_turn(5 * from_edge, span_tenths);
    });
}

// The result is Q7, hence 128. A zero in the second frame of either window would divide by zero
// and stop compilation; the zero at entry 0 of sine_window lies in the first frame.
template <size_t kFrame, size_t kLength>
constexpr std::array<int16_t, kFrame> reciprocal_window(const std::array<int16_t, kLength>& analysis,
                                                        const std::array<int16_t, kLength>& synthesis)
{
    return rounded_table<int16_t, kFrame>([&](int j) {
        const size_t n = kFrame + static_cast<size_t>(j);
        return 128 / (analysis[n] / 32768.0 * (synthesis[n] / 32768.0));
    });
}

// The amplitude of the A-weighting, but for a constant factor.
constexpr double a_weighting(double hz)
{
    // Works on squared frequencies. The two middle poles count once and so stand under the root,
    // the outer ones twice.
    const auto pole = [=](double pole_hz) { return hz * hz + pole_hz * pole_hz; };
    return hz * hz * hz * hz / (pole(20.6) * constmath::sqrt(pole(107.7) * pole(737.9)) * pole(12194));
}

}  // namespace

// ---- Windows ----

constexpr std::array<int16_t, 240> G_AUDIO_COMMON_ADDWINTAB30MS_8K = sine_window<240>(32768);
constexpr std::array<int16_t, 480> G_AUDIO_COMMON_ADDWINTAB30MS_16K = sine_window<480>(32768);
constexpr std::array<int16_t, 960> G_AUDIO_COMMON_ADDWINTAB30MS_32K = sine_window<960>(32768);
// The peak is 2 / 3 in Q15. Blocks start a third of a window apart: entries 40, 120 and 200 have
// squared sines 0.25, 1 and 0.25, whose sum 1.5 times 2 / 3 is 1.
constexpr std::array<int16_t, 240> G_AUDIO_COMMON_DELWINTAB30MS_8K = sine_window<240>(65536.0 / 3);
constexpr std::array<int16_t, 480> G_AUDIO_COMMON_DELWINTAB30MS_16K = sine_window<480>(65536.0 / 3);
constexpr std::array<int16_t, 960> G_AUDIO_COMMON_DELWINTAB30MS_32K = sine_window<960>(65536.0 / 3);
constexpr std::array<int16_t, 160> G_AUDIO_COMMON_SQRTHANTAB20MS_8K = mirrored_sine_window<160>(1620);
constexpr std::array<int16_t, 320> G_AUDIO_COMMON_SQRTHANTAB20MS_16K = mirrored_sine_window<320>(3207);
constexpr std::array<int16_t, 640> G_AUDIO_COMMON_SQRTHANTAB20MS_32K = mirrored_sine_window<640>(6410);

// Runs from 256 (2.0) at the frame's start, where the product is 0.5, to 192 (1.5) at its middle,
// where it is 2 / 3.
constexpr std::array<int16_t, 80> G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_8K =
    reciprocal_window<80>(G_AUDIO_COMMON_ADDWINTAB30MS_8K, G_AUDIO_COMMON_DELWINTAB30MS_8K);
constexpr std::array<int16_t, 160> G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_16K =
    reciprocal_window<160>(G_AUDIO_COMMON_ADDWINTAB30MS_16K, G_AUDIO_COMMON_DELWINTAB30MS_16K);
constexpr std::array<int16_t, 320> G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_32K =
    reciprocal_window<320>(G_AUDIO_COMMON_ADDWINTAB30MS_32K, G_AUDIO_COMMON_DELWINTAB30MS_32K);
// The window serves both ways, so it is passed twice. It falls towards zero here, and the cap
// takes effect where the product is below about 1 / 256: at 8 kHz in the last three entries.
constexpr std::array<int16_t, 80> G_AUDIO_COMMON_RECIP_HANTAB20MS_8K =
    reciprocal_window<80>(G_AUDIO_COMMON_SQRTHANTAB20MS_8K, G_AUDIO_COMMON_SQRTHANTAB20MS_8K);
constexpr std::array<int16_t, 160> G_AUDIO_COMMON_RECIP_HANTAB20MS_16K =
    reciprocal_window<160>(G_AUDIO_COMMON_SQRTHANTAB20MS_16K, G_AUDIO_COMMON_SQRTHANTAB20MS_16K);
constexpr std::array<int16_t, 320> G_AUDIO_COMMON_RECIP_HANTAB20MS_32K =
    reciprocal_window<320>(G_AUDIO_COMMON_SQRTHANTAB20MS_32K, G_AUDIO_COMMON_SQRTHANTAB20MS_32K);

// ---- Filters ----

constexpr AudioCommonHighPassTable G_AUDIO_COMMON_HPFILTERCOEFA_8K = {{{2062215, -1014211},
                                                                       {2004035, -959422},
                                                                       {1957578, -917729},
                                                                       {1922808, -887653},
                                                                       {1865031, -839702},
                                                                       {1807510, -794346},
                                                                       {1750286, -751445}}};
// Rows hold the first two numerator terms; a second-order high-pass repeats the first as the
// third. At half the sampling rate the 30 Hz row gives (2 * 515625 + 1031251) / (1048576 + 2062215
// + 1014211) = 0.5, the halving that the chain makes up for.
constexpr AudioCommonHighPassTable G_AUDIO_COMMON_HPFILTERCOEFB_8K = {{{515625, -1031251},
                                                                       {501504, -1003008},
                                                                       {490485, -980971},
                                                                       {482380, -964759},
                                                                       {469164, -938327},
                                                                       {456304, -912608},
                                                                       {443788, -887577}}};
// Only the ratio of corner to rate matters, so 300 Hz here equals the row for 150 Hz at 8 kHz.
// Recomputed tables should keep such matches.
constexpr AudioCommonHighPassTable G_AUDIO_COMMON_HPFILTERCOEFA_16K = {{{2079682, -1031251},
                                                                        {2050572, -1003009},
                                                                        {2027296, -980973},
                                                                        {2009849, -964765},
                                                                        {1980795, -938344},
                                                                        {1951779, -912646},
                                                                        {1922808, -887653}}};
constexpr AudioCommonHighPassTable G_AUDIO_COMMON_HPFILTERCOEFB_16K = {{{519939, -1039877},
                                                                        {512770, -1025539},
                                                                        {507106, -1014211},
                                                                        {502899, -1005797},
                                                                        {495964, -991929},
                                                                        {489125, -978250},
                                                                        {482380, -964759}}};
constexpr AudioCommonHighPassTable G_AUDIO_COMMON_HPFILTERCOEFA_32K = {{{2088417, -1039877},
                                                                        {2073859, -1025539},
                                                                        {2062215, -1014211},
                                                                        {2053483, -1005798},
                                                                        {2038933, -991930},
                                                                        {2024388, -978253},
                                                                        {2009849, -964765}}};
constexpr AudioCommonHighPassTable G_AUDIO_COMMON_HPFILTERCOEFB_32K = {{{522109, -1044218},
                                                                        {518497, -1036994},
                                                                        {515625, -1031251},
                                                                        {513482, -1026964},
                                                                        {509930, -1019860},
                                                                        {506402, -1012804},
                                                                        {502899, -1005797}}};

// Both halves of a crossover share this feedback. The first term of the last row is 0 because 4000
// Hz is a quarter of the rate.
constexpr std::array<std::array<int32_t, 2>, 4> G_AUDIO_COMMON_CROSSOVER_FILTER_A_16K = {
    {{1807510, -794346}, {1524885, -601948}, {988607, -349525}, {0, -179907}}};
// Full gain, unlike the high-passes above: the first row is twice the numerator for 250 Hz at 8
// kHz. Each row adds up to exactly 0, so a constant is removed.
constexpr std::array<std::array<int32_t, 4>, 4> G_AUDIO_COMMON_CROSSOVER_FILTER_B2H_16K = {
    {{912608, -1825216, 912608, 0},
     {793852, -1587704, 793852, 0},
     {596677, -1193354, 596677, 0},
     {307121, -614242, 307121, 0}}};
// A constant passes unchanged: in the first row the numerator's sum, 35412, equals 1048576 -
// 1807510 + 794346.
constexpr std::array<std::array<int32_t, 4>, 4> G_AUDIO_COMMON_CROSSOVER_FILTER_B2L_16K = {
    {{8853, 17706, 8853, 0}, {31410, 62819, 31410, 0}, {102374, 204747, 102374, 0}, {307121, 614242, 307121, 0}}};

// With the first numerator term repeated as the third, the gain for a constant is 967797 / 967796,
// so there is no halving to undo.
constexpr std::array<int32_t, 2> G_AUDIO_COMMON_CNNOISE_LPFCOEFA_16K = {82397, -1617};
constexpr std::array<int32_t, 2> G_AUDIO_COMMON_CNNOISE_LPFCOEFB_16K = {241949, 483899};

// ---- Gains ----

constexpr std::array<int16_t, 41> G_AUDIO_COMMON_GAINTAB =
    rounded_table<int16_t, 41>([](int i) { return 1024 * fixed_frame::amplitude_of_db(i - kGainTabZeroDb); });
// The index is not proportional to dB beyond entry 10. The last entries are coarse: 3 / 1024 is
// -50.7 dB.
constexpr std::array<int16_t, 16> G_AUDIO_COMMON_CN_GAINTAB = {1024, 813, 646, 513, 408, 324, 257, 204,
                                                               162,  129, 102, 58,  32,  18,  10,  3};

// ---- Level measures ----

constexpr std::array<int16_t, 22> G_AUDIO_COMMON_SSPECIND =
    rounded_table<int16_t, 22>([](int i) { return i <= 15 ? 3 * i : 45 + 5 * (i - 15); });
// The logarithm of 0 does not exist, hence the substitute for entry 0. It gives about -18863,
// which fits 16 bits; that matters because rounded_table caps only upwards.
constexpr std::array<int16_t, 101> G_AUDIO_COMMON_SLOGSPECH =
    rounded_table<int16_t, 101>([](int i) { return 2048 * constmath::log(i == 0 ? 0.0001 : 0.003 * i); });
// Each row adds up to 32768 within 4, so it forms a weighted mean: equal levels in all bands come
// out practically unchanged. Keep that when altering a weight.
constexpr std::array<std::array<int32_t, 6>, 6> G_AUDIO_COMMON_SUBBANDRMSCOEF = {{
    {17259, 6596, 4083, 2864, 1311, 655},
    {2687, 10931, 11666, 4866, 1638, 983},
    {1121, 3349, 14271, 11406, 1638, 983},
    {547, 1648, 5954, 22984, 1311, 328},
    {328, 547, 1648, 5954, 22984, 1311},
    {327, 547, 1311, 1648, 5954, 22984},
}};
// Dividing by the value at 1000 Hz cancels the missing constant factor and makes entry 31 exactly
// 4096.
constexpr std::array<int16_t, 256> G_AUDIO_COMMON_AWEIGHTSQRTCOEF = rounded_table<int16_t, 256>(
    [](int i) { return 4096 * constmath::sqrt(a_weighting(31.25 * (i + 1)) / a_weighting(1000)); });

// A double has too few bits for these.
constexpr std::array<int64_t, 128> G_AUDIO_COMMON_TAB_INVQ62 = [] {
    std::array<int64_t, 128> table{};
    for (size_t i = 0; i < table.size(); ++i) {
        // 1 / (0.5 + (2i + 1) / 512) is 512 / (257 + 2i), and 512 in Q62 is 2^71, too wide for 64
        // bits. The quotient fits: the largest, at i = 0, is 1.992 * 2^62, just under 2^63. The
        // division rounds down.
        table[i] = static_cast<int64_t>((static_cast<__int128>(1) << 71) / (257 + 2 * i));
    }
    return table;
}();

const fixed_frame::Geometry& fixed_frame::geometry(int32_t rate_index)
{
    // Rows stand in the order of AudioRateIndex and values in that of Geometry's fields. Being
    // static, they outlive the call, so callers may keep the reference.
    static constexpr Geometry kGeometries[] = {
        {8000, 80, 256, 240, 160, G_AUDIO_COMMON_ADDWINTAB30MS_8K.data(), G_AUDIO_COMMON_DELWINTAB30MS_8K.data(),
         G_AUDIO_COMMON_SQRTHANTAB20MS_8K.data(), G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_8K.data(),
         G_AUDIO_COMMON_RECIP_HANTAB20MS_8K.data(), &G_AUDIO_COMMON_HPFILTERCOEFA_8K, &G_AUDIO_COMMON_HPFILTERCOEFB_8K},
        {16000, 160, 512, 480, 320, G_AUDIO_COMMON_ADDWINTAB30MS_16K.data(), G_AUDIO_COMMON_DELWINTAB30MS_16K.data(),
         G_AUDIO_COMMON_SQRTHANTAB20MS_16K.data(), G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_16K.data(),
         G_AUDIO_COMMON_RECIP_HANTAB20MS_16K.data(), &G_AUDIO_COMMON_HPFILTERCOEFA_16K,
         &G_AUDIO_COMMON_HPFILTERCOEFB_16K},
        {32000, 320, 1024, 960, 640, G_AUDIO_COMMON_ADDWINTAB30MS_32K.data(), G_AUDIO_COMMON_DELWINTAB30MS_32K.data(),
         G_AUDIO_COMMON_SQRTHANTAB20MS_32K.data(), G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_32K.data(),
         G_AUDIO_COMMON_RECIP_HANTAB20MS_32K.data(), &G_AUDIO_COMMON_HPFILTERCOEFA_32K,
         &G_AUDIO_COMMON_HPFILTERCOEFB_32K},
    };
    // The index is compared before it is used, so -1 or 3 selects the last row and does not read
    // outside the array.
    return kGeometries[rate_index == kRateIndex8k || rate_index == kRateIndex16k ? rate_index : kRateIndex32k];
}

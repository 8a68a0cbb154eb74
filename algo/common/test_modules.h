// What the tests of the algorithm modules share, beside their signals: what a module
// did to a sound, random weights, pointers that it must refuse, and codes that must be 0.
#pragma once

#include <stdexcept>
#include <string>

#include "algo/common/test_signals.h"

namespace signals {

// By how much `out` is weaker than `in`.
template <typename In, typename Out>
double drop_db(const In& in, const Out& out, int rate, double from_s, double to_s)
{
    return level_db(in, rate, from_s, to_s) - level_db(out, rate, from_s, to_s);
}

// All that is in `out` beside the wanted sound.
template <typename Out>
Signal difference(const Out& out, const Signal& wanted)
{
    Signal rest(out.begin(), out.end());
    for (size_t i = 0; i < rest.size(); ++i) {
        rest[i] -= wanted.at(i);
    }
    return rest;
}

// The talker over all else in the output.
template <typename Out>
double talker_over_rest_db(const Signal& talker, const Out& out, int rate, double from_s, double to_s)
{
    return drop_db(talker, difference(out, talker), rate, from_s, to_s);
}

}  // namespace signals

// Spread evenly between -limit and limit.
inline std::vector<float> random_floats(size_t count, uint32_t seed, double limit)
{
    signals::Random random(seed);
    std::vector<float> values(count);
    std::ranges::generate(values, [&] { return static_cast<float>(random.between(-limit, limit)); });
    return values;
}

template <typename T>
T* shifted(T* pointer, int bytes)
{
    return reinterpret_cast<T*>(reinterpret_cast<uintptr_t>(pointer) + bytes);
}

// For fixtures that benchmarks use too, and that therefore can't assert.
inline void require_ok(int64_t code)
{
    if (code != 0) {
        throw std::runtime_error("the module answered " + std::to_string(code));
    }
}

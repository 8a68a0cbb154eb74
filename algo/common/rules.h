// Checks of arguments and parameter records, written as a table of faults and their codes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

constexpr bool outside(int value, int lowest, int highest)
{
    return value < lowest || value > highest;
}

struct Rule {
    bool broken;
    int32_t code;
};

// The code of the first rule that is broken, or 0. All are worked out, so none may
// read through a pointer that an earlier one checks.
constexpr int32_t first_failure(std::initializer_list<Rule> rules)
{
    const Rule* const found = std::ranges::find(rules, true, &Rule::broken);
    return found != rules.end() ? found->code : 0;
}

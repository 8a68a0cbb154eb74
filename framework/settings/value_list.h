// The lists of 16-bit values that tuning tools write into XML files:
// "[0x0001, 2, , FFFF]".
//
// The first character opens the list, whatever it is. Values are hexadecimal,
// with or without "0x", and end at "," or "]"; an empty place is 0. "]" ends the
// list. A "}" as the text's very last character ends the value before it too.
// Other characters mean nothing.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr size_t kValueDigitsMax = 7;

struct value_list_t {
    const char* next;
    size_t digits_max;  // longest value that is allowed, "0x" included; at most kValueDigitsMax
};

enum class ListItem { kValue, kTooLong, kEnd };

value_list_t open_value_list(const char* text, size_t digits_max);

// The list's next value, which may lie above 0xFFFF: its low 16 bits count. Nothing more
// is read after kTooLong and kEnd.
ListItem next_value(value_list_t& list, uint32_t* value);

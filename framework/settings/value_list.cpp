/*
 * Reads a list value by value: open_value_list steps over the first character, and each next_value
 * call moves the list's pointer on, so the text must outlive the list. *value is written for
 * kValue alone.
 */
#include "framework/settings/value_list.h"

#include <cstdlib>
#include <cstring>

namespace {

bool is_value_digit(char c)
{
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F') || c == 'x' || c == 'X';
}

}  // namespace

value_list_t open_value_list(const char* text, size_t digits_max)
{
    return {*text == '\0' ? text : text + 1, digits_max};
}

ListItem next_value(value_list_t& list, uint32_t* value)
{
    char digits[kValueDigitsMax + 1] = {};
    size_t count = 0;
    while (*list.next != '\0') {
        const char c = *list.next++;
        // An empty place before a final "}" is no value: "{1,}" gives 1, then kEnd.
        const bool closes_text = c == '}' && *list.next == '\0' && count != 0;
        if (is_value_digit(c)) {
            // Stopping at digits_max keeps a terminating 0 in digits for strtoul.
            if (count == list.digits_max) {
                return ListItem::kTooLong;
            }
            digits[count++] = c;
        } else if (c == ',' || c == ']' || closes_text) {
            // Jumping to the terminator makes the next call return kEnd.
            if (c == ']') {
                list.next += std::strlen(list.next);
            }
            *value = static_cast<uint32_t>(std::strtoul(digits, nullptr, 16));
            return ListItem::kValue;
        }
    }
    return ListItem::kEnd;
}

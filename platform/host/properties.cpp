// System properties: a text file under the root folder, read anew at every
// call, so that a test or a user changes them while a call is running.
#include <algorithm>
#include <cstring>
#include <fstream>

#include "platform/host/phone_hooks.h"

namespace {

std::string trimmed(const std::string& text)
{
    const char* const blanks = " \t\r";
    const size_t begin = text.find_first_not_of(blanks);
    return begin == std::string::npos ? "" : text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

std::string read_property(const std::string& key)
{
    std::ifstream file(phone::host_path(phone::kPropertyFile));
    std::string line, value;
    while (std::getline(file, line)) {
        const size_t equals = line.find('=');
        if (equals != std::string::npos && trimmed(line.substr(0, equals)) == key) {
            value = trimmed(line.substr(equals + 1));
        }
    }
    return value;
}

}  // namespace

extern "C" int property_get(const char* key, char* value, const char* default_value)
{
    std::string found = read_property(key);
    if (found.empty() && default_value != nullptr) {
        found = default_value;
    }
    const size_t length = std::min(found.size(), kPhonePropertySize - 1);
    std::memcpy(value, found.data(), length);
    value[length] = '\0';
    return static_cast<int>(length);
}

// Prints arbitrary formats into buffers of exactly their capacity, so that the
// address sanitizer sees every byte written past it or read past the format.
#include <fuzzer/FuzzedDataProvider.h>
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <string>
#include <tuple>
#include <vector>

#include "boundscheck/bounded.h"

namespace {

// The engine takes whatever its format asks for, so each argument has to pass
// for a text, a wide text and a number at once: an address that is a small int,
// with text behind it that ends for both kinds.
constexpr uintptr_t kTextAddress = 0x20000;
constexpr size_t kTextSize = 0x10000;

constexpr size_t kWords = 24;
constexpr size_t kReals = 8;

struct Arguments {
    std::array<uintptr_t, kWords> word;
    std::array<double, kReals> real;
};

template <typename Print, typename Char>
int call(Print print, Char* destination, size_t capacity, const Char* format, const Arguments& arguments)
{
    const auto with_values = [&](auto... values) { return print(destination, capacity, format, values...); };
    return std::apply(with_values, std::tuple_cat(arguments.real, arguments.word));
}

void require(bool condition)
{
    if (!condition) {
        std::abort();
    }
}

// Whether there are arguments enough for the format (a long double takes two
// words), and no long numbers: those only cost time.
bool is_within_reach(const std::string& format)
{
    size_t digits = 0;
    size_t directives = 0;
    size_t words = 0;
    for (const char c : format) {
        digits = c >= '0' && c <= '9' ? digits + 1 : 0;
        directives += c == '%';
        words += c == '%' ? 2 : c == '*';
        if (digits > 3) {
            return false;
        }
    }
    return directives <= kReals && words <= kWords - 2;
}

// A format of sound directives, whose widths lie around the capacities: random
// bytes seldom make one that prints anything.
std::string random_directives(FuzzedDataProvider& input)
{
    static constexpr const char* kFlags[] = {"", "-", "0", "+", " ", "#"};
    static constexpr const char* kSizes[] = {"", "", "", "hh", "h", "l", "ll", "I64"};
    std::string format;
    for (size_t left = input.ConsumeIntegralInRange<size_t>(1, kReals); left != 0; --left) {
        format += input.ConsumeBool() ? "x%" : "%";
        format += input.PickValueInArray(kFlags);
        if (input.ConsumeBool()) {
            format += std::to_string(input.ConsumeIntegralInRange<int>(1, 600));
        }
        if (input.ConsumeBool()) {
            format += '.' + std::to_string(input.ConsumeIntegralInRange<int>(0, 600));
        }
        format += input.PickValueInArray(kSizes);
        format += "diouxXpcCsSeEfFgG"[input.ConsumeIntegralInRange<size_t>(0, 16)];
    }
    return format;
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***)
{
    std::setlocale(LC_ALL, "C.UTF-8");
    void* const text = mmap(reinterpret_cast<void*>(kTextAddress), kTextSize, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
    require(text == reinterpret_cast<void*>(kTextAddress));
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    FuzzedDataProvider input(data, size);
    const size_t capacity = input.ConsumeIntegralInRange<size_t>(1, 600);
    const size_t count = input.ConsumeIntegralInRange<size_t>(0, 700);
    // The format comes before its arguments: short inputs have no bytes for both.
    const bool is_sound = input.ConsumeBool();
    const std::string format = is_sound ? random_directives(input) : input.ConsumeRandomLengthString(200);
    const std::string text = input.ConsumeRandomLengthString(64);
    Arguments arguments;
    for (double& real : arguments.real) {
        real = input.ConsumeFloatingPoint<double>();
    }
    const int number = input.ConsumeIntegral<int>();
    const bool takes_text = format.find_first_of("sS") != std::string::npos;
    const bool takes_width = format.find('*') != std::string::npos;
    const bool takes_real = format.find_first_of("eEfFgG") != std::string::npos;
    // The address as a precision is slow.
    if (!is_sound && (!is_within_reach(format) || (takes_text && takes_width && takes_real))) {
        return 0;
    }

    char* const place = reinterpret_cast<char*>(kTextAddress);
    std::memset(place, 0, 128);
    std::memcpy(place, text.data(), text.size());
    for (uintptr_t& word : arguments.word) {
        word = takes_text ? kTextAddress : static_cast<uintptr_t>(takes_width ? number % 1000 : number);
    }

    const std::vector<char> narrow(format.c_str(), format.c_str() + std::strlen(format.c_str()) + 1);
    std::vector<char> whole(20'000);
    std::vector<char> exact(capacity);
    const int length = call(sprintf_s, whole.data(), whole.size(), narrow.data(), arguments);
    const int cut = call(snprintf_truncated_s, exact.data(), capacity, narrow.data(), arguments);
    if (length >= 0) {
        require(whole[static_cast<size_t>(length)] == 0);
        const int expected = std::min(length, static_cast<int>(capacity) - 1);
        require(cut == expected && exact[static_cast<size_t>(cut)] == 0);
        require(std::equal(exact.begin(), exact.begin() + cut, whole.begin()));
    }
    const auto print_counted = [count](char* to, size_t room, const char* how, auto... values) {
        return snprintf_s(to, room, count, how, values...);
    };
    const int counted = call(print_counted, exact.data(), capacity, narrow.data(), arguments);
    require(counted < static_cast<int>(capacity) && counted <= static_cast<int>(count));
    require(std::find(exact.begin(), exact.end(), 0) != exact.end());

    const std::vector<wchar_t> wide(narrow.begin(), narrow.end());
    std::vector<wchar_t> wide_exact(capacity);
    const int wide_length = call(swprintf_s, wide_exact.data(), capacity, wide.data(), arguments);
    require(wide_length < static_cast<int>(capacity) && wide_exact[wide_length < 0 ? 0 : wide_length] == 0);
    return 0;
}

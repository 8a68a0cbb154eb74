// Scans arbitrary inputs into destinations of exactly their size, so that the
// address sanitizer sees every byte written past them, and compares what the same
// input gives as a text and as a file.
#include <fuzzer/FuzzedDataProvider.h>
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "boundscheck/bounded.h"

namespace {

// A format that nobody has checked may take any argument for a pointer or for a
// size. This address is both: as many wide characters as it says lie behind it.
constexpr uintptr_t kAnything = 0x10000;
constexpr size_t kAnythingBytes = kAnything * sizeof(wchar_t);

constexpr size_t kWords = 16;

struct Destination {
    std::unique_ptr<char[]> bytes;
    size_t size;
};

struct Call {
    std::string format;
    std::array<uintptr_t, kWords> words;
    size_t used = 0;
    std::vector<Destination> destinations;
};

void require(bool condition)
{
    if (!condition) {
        std::abort();
    }
}

void add_destination(Call& call, size_t size)
{
    call.destinations.push_back({std::make_unique<char[]>(size), size});
    call.words[call.used++] = reinterpret_cast<uintptr_t>(call.destinations.back().bytes.get());
}

struct Size {
    const char* letters;
    size_t integer_bytes;
    size_t float_bytes;
    int is_wide;  // -1 no, 1 yes, 0 as the conversion letter says
};

constexpr Size kSizes[] = {{"", 4, 4, 0},  {"hh", 1, 4, -1}, {"h", 2, 4, -1},  {"l", 8, 8, 1}, {"ll", 8, 8, 0},
                           {"L", 8, 8, 0}, {"j", 8, 8, 0},   {"q", 8, 8, 0},   {"t", 8, 8, 0}, {"z", 8, 8, 0},
                           {"w", 4, 4, 1}, {"I32", 4, 4, 0}, {"I64", 8, 4, 0}, {"N", 4, 4, 0}};

// A set ends at its first ]: what follows must not begin a directive of its own,
// and a set without members would go on to the next one.
std::string random_members(FuzzedDataProvider& input)
{
    std::string members = input.ConsumeRandomLengthString(12);
    std::replace(members.begin(), members.end(), '%', '-');
    return members.empty() || members == "^" ? members + 'x' : members;
}

// One directive, with a destination that has exactly the room it may use.
void add_directive(Call& call, FuzzedDataProvider& input)
{
    const bool is_suppressed = input.ConsumeBool();
    const Size& size = kSizes[input.ConsumeIntegralInRange<size_t>(0, std::size(kSizes) - 1)];
    const char letter = "diouxXpeEfgGcCsS[n"[input.ConsumeIntegralInRange<size_t>(0, 17)];
    call.format += is_suppressed ? "%*" : "%";
    if (input.ConsumeBool()) {
        call.format += std::to_string(input.ConsumeIntegralInRange<int>(0, 40));
    }
    call.format += size.letters;
    call.format += letter;
    if (letter == '[') {
        call.format += random_members(input) + ']';
    }
    if (is_suppressed) {
        return;
    }
    if (std::strchr("cCsS[", letter) != nullptr) {
        const bool is_wide = size.is_wide > 0 || (size.is_wide == 0 && (letter == 'C' || letter == 'S'));
        const size_t places = input.ConsumeIntegralInRange<size_t>(0, 40);
        add_destination(call, places * (is_wide ? sizeof(wchar_t) : 1));
        call.words[call.used++] = places;
    } else if (std::strchr("eEfgG", letter) != nullptr) {
        add_destination(call, size.float_bytes);
    } else if (letter == 'n') {
        add_destination(call, size.float_bytes == 8 ? 8 : size.integer_bytes == 8 ? 4 : size.integer_bytes);
    } else {
        add_destination(call, letter == 'p' ? 8 : size.integer_bytes);
    }
}

template <typename Scan>
int scan_with(Scan scan, const Call& call)
{
    return std::apply(scan, call.words);
}

std::string stored(const Call& call)
{
    std::string all;
    for (const Destination& destination : call.destinations) {
        all.append(destination.bytes.get(), destination.size);
    }
    return all;
}

void clear(Call& call)
{
    for (Destination& destination : call.destinations) {
        std::memset(destination.bytes.get(), 0, destination.size);
    }
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***)
{
    std::setlocale(LC_ALL, "C.UTF-8");
    void* const place = mmap(reinterpret_cast<void*>(kAnything), kAnythingBytes, PROT_READ | PROT_WRITE,
                             MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
    require(place == reinterpret_cast<void*>(kAnything));
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    FuzzedDataProvider input(data, size);
    Call call;
    call.words.fill(kAnything);
    if (input.ConsumeBool()) {
        const size_t directives = input.ConsumeIntegralInRange<size_t>(1, kWords / 2);
        for (size_t i = 0; i < directives; ++i) {
            add_directive(call, input);
            call.format += std::string(input.ConsumeIntegralInRange<size_t>(0, 1), ' ');
        }
    } else {
        call.format = input.ConsumeRandomLengthString(60);
        if (std::count(call.format.begin(), call.format.end(), '%') > static_cast<long>(kWords / 2)) {
            return 0;
        }
    }
    const std::string rest = input.ConsumeRemainingBytesAsString();

    // Exactly sized as well: reading behind a text is as wrong as writing there.
    const std::vector<char> format(call.format.c_str(), call.format.c_str() + std::strlen(call.format.c_str()) + 1);
    const std::vector<char> text(rest.c_str(), rest.c_str() + std::strlen(rest.c_str()) + 1);
    const int from_text =
        scan_with([&](auto... words) { return sscanf_s(text.data(), format.data(), words...); }, call);
    require(from_text >= -1 && from_text <= static_cast<int>(kWords / 2));
    const std::string result = stored(call);

    const size_t length = text.size() - 1;
    if (length != 0 && std::strncmp(text.data(), "\xEF\xBB\xBF", 3) != 0) {
        clear(call);
        FILE* const file = fmemopen(const_cast<char*>(text.data()), length, "r");
        const int from_file = scan_with([&](auto... words) { return fscanf_s(file, format.data(), words...); }, call);
        require(from_file == from_text && stored(call) == result);
        require(std::ftell(file) <= static_cast<long>(length));
        std::fclose(file);
    }

    std::vector<wchar_t> wide_format(format.size());
    std::vector<wchar_t> wide_text(text.size());
    for (size_t i = 0; i < format.size(); ++i) {
        wide_format[i] = static_cast<uint8_t>(format[i]);
    }
    for (size_t i = 0; i < text.size(); ++i) {
        wide_text[i] = static_cast<uint8_t>(text[i]);
    }
    scan_with([&](auto... words) { return swscanf_s(wide_text.data(), wide_format.data(), words...); }, call);
    return 0;
}

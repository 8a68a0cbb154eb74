// Numbers of the scan engines: digits, limits, and the text of a floating-point number.
#include <new>

#include "boundscheck/bounded.h"
#include "boundscheck/scan_engine.h"

namespace {

constexpr uint64_t kSignBit = uint64_t{1} << 63;

// Grown texts stay below this many bytes.
constexpr size_t kMaxFloatBytes = 214'748'360;

int grow(SecFloatText& text, size_t character_size)
{
    if (2 * text.capacity * character_size >= kMaxFloatBytes) {
        return -1;
    }
    const size_t capacity = 2 * text.capacity + 1;
    std::unique_ptr<char[]> larger(new (std::nothrow) char[capacity]);
    if (larger == nullptr) {
        return -1;
    }
    memcpy_s(larger.get(), capacity, text.characters, text.length);
    memset_s(text.characters, text.capacity, 0, text.capacity);
    text.large = std::move(larger);
    text.characters = text.large.get();
    text.capacity = capacity;
    return 0;
}

// Adds a character and keeps a terminator behind it.
template <typename Char>
int append(SecFloatText& text, int character)
{
    if (text.length + 1 == text.capacity &&
        (sizeof(Char) == 1 ? SecGrowFloatBuffer(&text) : SecGrowFloatBufferW(&text)) != 0) {
        return -1;
    }
    text.characters[text.length++] = static_cast<char>(character);
    text.characters[text.length] = 0;
    return 0;
}

template <typename Char>
int read_sign(SecScanSource& source, SecScanState& state, SecFloatText& text)
{
    const bool has_sign = accept<Char>(source, state, [](int c) { return c == '+' || c == '-'; });
    return has_sign && state.character == '-' ? append<Char>(text, '-') : 0;
}

template <typename Char>
int read_digits(SecScanSource& source, SecScanState& state, SecFloatText& text)
{
    while (accept<Char>(source, state, [](int c) { return c >= '0' && c <= '9'; })) {
        state.has_digit = true;
        if (append<Char>(text, state.character) != 0) {
            return -1;
        }
    }
    return 0;
}

bool is_signed(const SecScanState& state)
{
    return state.letter == 'd' || state.letter == 'i';
}

// Of the digits alone, without the sign.
uint64_t largest_value(const SecScanState& state)
{
    return !is_signed(state) ? UINT64_MAX : state.is_negative ? kSignBit : kSignBit - 1;
}

}  // namespace

void SecAddHexDigit(SecScanState* state)
{
    const int character = state->character;
    const int digit = character <= '9' ? character - '0' : (character | 0x20) - 'a' + 10;
    state->has_overflow |= state->value > UINT64_MAX >> 4;
    state->value = state->value << 4 | static_cast<uint64_t>(digit);
}

void SecAddOctalDigit(SecScanState* state)
{
    state->has_overflow |= state->value > UINT64_MAX >> 3;
    state->value = state->value << 3 | static_cast<uint64_t>(state->character - '0');
}

void SecAddDecimalDigit(SecScanState* state)
{
    const uint64_t digit = static_cast<uint64_t>(state->character - '0');
    state->has_overflow |= state->value > UINT64_MAX / 10 || state->value * 10 > UINT64_MAX - digit;
    state->value = state->value * 10 + digit;
}

void SecAddHexDigit64(SecScanState* state)
{
    SecAddHexDigit(state);
}

void SecAddOctalDigit64(SecScanState* state)
{
    SecAddOctalDigit(state);
}

void SecAddDecimalDigit64(SecScanState* state)
{
    SecAddDecimalDigit(state);
}

void SecFinishScanNumber64(SecScanState* state)
{
    const uint64_t limit = largest_value(*state);
    if (state->has_overflow || state->value > limit) {
        state->value = limit;
    } else if (state->is_negative) {
        state->value = 0 - state->value;
    }
}

// Only the low bytes are stored. So a number beyond 64 bits gives an int of -1,
// or 0 when it is negative; and one beyond the int's own range loses its upper bits.
void SecFinishScanNumber(SecScanState* state)
{
    const uint64_t value = state->value;
    const bool is_int = state->size_class == 1;
    const bool is_beyond = state->has_overflow || (is_int && value > largest_value(*state));
    SecFinishScanNumber64(state);
    if (state->size_class > 1) {
        return;
    }
    if (is_beyond && is_signed(*state)) {
        state->value = state->is_negative ? 0 : UINT64_MAX;
    } else if (is_beyond && is_int) {
        state->value = state->is_negative ? UINT64_MAX : UINT32_MAX;
    } else if (is_int && state->is_negative) {
        const bool is_too_negative = !is_signed(*state) && value > uint64_t{1} << 32;
        state->value = is_too_negative ? UINT32_MAX : static_cast<uint32_t>(0 - value);
    }
}

int SecReadFloatSign(SecScanSource* source, SecScanState* state, SecFloatText* text)
{
    return read_sign<char>(*source, *state, *text);
}

int SecReadFloatSignW(SecScanSource* source, SecScanState* state, SecFloatText* text)
{
    return read_sign<wchar_t>(*source, *state, *text);
}

int SecReadFloatDigits(SecScanSource* source, SecScanState* state, SecFloatText* text)
{
    return read_digits<char>(*source, *state, *text);
}

int SecReadFloatDigitsW(SecScanSource* source, SecScanState* state, SecFloatText* text)
{
    return read_digits<wchar_t>(*source, *state, *text);
}

template <typename Char>
int read_float_text(SecScanSource& source, SecScanState& state, SecFloatText& text)
{
    const auto read_sign = sizeof(Char) == 1 ? SecReadFloatSign : SecReadFloatSignW;
    const auto read_digits = sizeof(Char) == 1 ? SecReadFloatDigits : SecReadFloatDigitsW;
    text.length = 0;
    if (read_sign(&source, &state, &text) != 0 || read_digits(&source, &state, &text) != 0) {
        return -1;
    }
    if (accept<Char>(source, state, [](int c) { return c == '.'; }) &&
        (append<Char>(text, '.') != 0 || read_digits(&source, &state, &text) != 0)) {
        return -1;
    }
    if (state.has_digit && accept<Char>(source, state, [](int c) { return c == 'e' || c == 'E'; }) &&
        (append<Char>(text, 'e') != 0 || read_sign(&source, &state, &text) != 0 ||
         read_digits(&source, &state, &text) != 0)) {
        return -1;
    }
    return 0;
}

template int read_float_text<char>(SecScanSource& source, SecScanState& state, SecFloatText& text);
template int read_float_text<wchar_t>(SecScanSource& source, SecScanState& state, SecFloatText& text);

int SecGrowFloatBuffer(SecFloatText* text)
{
    return grow(*text, sizeof(char));
}

int SecGrowFloatBufferW(SecFloatText* text)
{
    return grow(*text, sizeof(wchar_t));
}

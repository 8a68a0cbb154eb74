#include "boundscheck/scan_source.h"

#include <cstring>
#include <cwchar>
#include <new>

namespace {

constexpr size_t kBlockSize = 1024;
constexpr size_t kMaxMark = 4;  // bytes that are looked at for a byte-order mark

// How many of the first `size` bytes of a file are a byte-order mark.
size_t mark_length(const char* bytes, size_t size, size_t character_size)
{
    const auto starts_with = [&](const char* mark, size_t length) {
        return size >= length && std::memcmp(bytes, mark, length) == 0;
    };
    if (character_size == 1) {
        return starts_with("\xEF\xBB\xBF", 3) ? 3 : 0;
    }
    if (starts_with("\xFF\xFE\0\0", 4)) {
        return 4;
    }
    return starts_with("\xFE\xFF", 2) || starts_with("\xFF\xFE", 2) ? 2 : 0;
}

// Prepares the first read of a file. False when there is no memory; a stream
// that has no position, such as a pipe, becomes a plain one.
bool open_buffer(SecScanSource& source, size_t character_size)
{
    source.start = std::ftell(source.stream);
    if (source.start < 0) {
        source.kind = kScanStream;
        return true;
    }
    source.buffer = std::unique_ptr<char[]>(new (std::nothrow) char[kMaxMark + kBlockSize]);
    if (source.buffer == nullptr) {
        return false;
    }
    source.at = source.buffer.get();
    if (source.start == 0) {
        const size_t size = std::fread(source.buffer.get(), 1, character_size == 1 ? 3 : 4, source.stream);
        const size_t dropped = mark_length(source.buffer.get(), size, character_size);
        source.start = static_cast<long>(dropped);
        source.at += dropped;
        source.remaining = size - dropped;
    }
    source.kind |= kScanFilled;
    return true;
}

// Makes sure that a whole character stands in the buffer; false at the end of the file.
bool fill_buffer(SecScanSource& source, size_t character_size)
{
    std::memmove(source.buffer.get(), source.at, source.remaining);
    source.at = source.buffer.get();
    source.remaining += std::fread(source.buffer.get() + source.remaining, 1, kBlockSize, source.stream);
    return source.remaining >= character_size;
}

template <typename Char>
int get_char(SecScanSource& source)
{
    if (source.kind == kScanFile && !open_buffer(source, sizeof(Char))) {
        return kScanEnd;
    }
    if (source.kind == kScanStream) {
        return sizeof(Char) == 1 ? std::fgetc(source.stream) : static_cast<int>(std::fgetwc(source.stream));
    }
    if (source.remaining < sizeof(Char) && (source.kind == kScanString || !fill_buffer(source, sizeof(Char)))) {
        return kScanEnd;
    }

    int character;
    if (sizeof(Char) == 1) {
        character = static_cast<uint8_t>(*source.at);
    } else {
        std::memcpy(&character, source.at, sizeof(character));  // may lie at any address
    }
    if (character == kScanEnd) {
        return kScanEnd;
    }
    source.at += sizeof(Char);
    source.remaining -= sizeof(Char);
    source.consumed += sizeof(Char);
    return character;
}

}  // namespace

int SecGetInputChar(SecScanSource* source, int* count)
{
    ++*count;
    return get_char<char>(*source);
}

int SecGetInputCharW(SecScanSource* source, int* count)
{
    ++*count;
    return get_char<wchar_t>(*source);
}

template <typename Char>
void unread_input(SecScanSource& source, int character, int& count)
{
    --count;
    if (character == kScanEnd) {
        return;
    }
    if (source.kind == kScanStream) {
        if (sizeof(Char) == 1) {
            std::ungetc(character, source.stream);
        } else {
            std::ungetwc(static_cast<wint_t>(character), source.stream);
        }
        return;
    }
    source.at -= sizeof(Char);
    source.remaining += sizeof(Char);
    source.consumed -= sizeof(Char);
}

template void unread_input<char>(SecScanSource& source, int character, int& count);
template void unread_input<wchar_t>(SecScanSource& source, int character, int& count);

void close_input(SecScanSource& source)
{
    if (source.buffer == nullptr) {
        return;
    }
    if (source.remaining != 0 || !std::feof(source.stream)) {
        std::fseek(source.stream, source.start, SEEK_SET);
        if (source.consumed != 0) {
            std::fseek(source.stream, source.consumed, SEEK_CUR);
        }
    }
    source.buffer.reset();
}

// The value lists of the parameter sets: the first byte is the sets' length, the
// rest is the text of two sets.
#include <cstdlib>
#include <cstring>
#include <string>

#include "framework/settings/nv_store.h"

namespace {

// The state behind the four callbacks below, which take the place of an XML document: the parser
// meets two sets that share one length and one text.
struct {
    int length;
    std::string text;
    int next_id;
} file;

int find(audio_utils_doc_t*, const char*)
{
    file.next_id = 0;
    return 0;
}

int next(audio_utils_doc_t*, const char*)
{
    // Gives ids 1 and 2, then ends the list with -1. find sets the count back to 0 for every
    // search.
    return ++file.next_id <= 2 ? 0 : -1;
}

int get_int(audio_utils_doc_t*, const char* name, int* value)
{
    *value = name[0] == 'V' ? file.length : file.next_id;
    return 0;
}

int get_text(audio_utils_doc_t*, const char*, char** value, int* length)
{
    *value = strdup(file.text.c_str());
    *length = static_cast<int>(file.text.size());
    return 0;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0) {
        return 0;
    }
    file.length = data[0];
    file.text.assign(reinterpret_cast<const char*>(data + 1), size - 1);
    audio_utils_lib_t lib = {};
    lib.find = find;
    lib.next = next;
    lib.get_int = get_int;
    lib.get_text = get_text;
    audio_utils_doc_t doc = {};
    // No text may make the parser fail or lose a set: bad values must stay within their own set.
    if (parse_nv_parameters(&lib, &doc, &param_info) != 0 || param_info.count != 2) {
        std::abort();
    }
    for (uint32_t nvid = 1; nvid <= 2; nvid++) {
        size_t bytes = 0;
        const uint16_t* values = get_voip_nv_parameters(nvid, &bytes);
        // A set may be absent, but one that is returned has two bytes for each word: a length of
        // 255 means 510 bytes.
        if (values != nullptr && bytes != 2 * static_cast<size_t>(file.length)) {
            std::abort();
        }
    }
    voip_nv_parameters_deinit();
    return 0;
}

// The operation table of the phone's XML parser library, which is opened at run
// time for every file that is read.
//
// A query is "-T" followed by an element name, for example "-TVOIPSCENE".
#pragma once

#include <cstdint>

// What the parser keeps about an open file. The caller zeroes it before `open`.
struct audio_utils_doc_t {
    uint8_t opaque[48];
};

// 44 pointer-sized slots, zeroed by the caller and filled by the library's entry.
struct audio_utils_lib_t {
    void* handle;  // of the library itself, written by the caller
    void (*deinit)(audio_utils_lib_t* lib);
    void* slots_2_4[3];
    // Negative when the file can't be parsed.
    int (*open)(const char* path, audio_utils_doc_t* doc);
    void (*close)(audio_utils_doc_t* doc);
    void* slot_7;
    // Looks from the start of the document. 0: the first such element is current and the next `next` delivers it.
    int (*find)(audio_utils_doc_t* doc, const char* query);
    void* slots_9_11[3];
    // 0 while a further element of that tag follows; it becomes current.
    int (*next)(audio_utils_doc_t* doc, const char* query);
    // As `next`, but only inside the element that `find` found last.
    int (*next_item)(audio_utils_doc_t* doc, const char* query);
    void* slots_14_17[4];
    // The attributes of the current element; negative when missing. Texts and lists are released with free().
    int (*get_text)(audio_utils_doc_t* doc, const char* name, char** value, int* length);
    void* slots_19_23[5];
    int (*get_int_list)(audio_utils_doc_t* doc, const char* name, int** values, int* count);
    void* slots_25_37[13];
    int (*get_int)(audio_utils_doc_t* doc, const char* name, int* value);
    void* slots_39_43[5];
};
static_assert(sizeof(audio_utils_lib_t) == 44 * sizeof(void*));
static_assert(sizeof(audio_utils_doc_t) == 48);

// The library's entry: 0 when the table is filled.
extern "C" int open_audio_utils_lib(audio_utils_lib_t* lib);

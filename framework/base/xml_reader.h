// Readers of what the phone maker configures: XML files, through the phone's own
// parser library, and the flags in the device tree.
#pragma once

#include <cstdint>

#include "platform/xml_parser.h"
#include "talkwell/export.h"

extern "C" {

// Fills the zeroed operation table from the phone's parser library; false when
// that fails. The table is given back with unload_xml_library.
bool load_xml_library(audio_utils_lib_t* lib);
void unload_xml_library(audio_utils_lib_t* lib);

// Reads an open file. A walk over elements is one `find`, then `next` before
// each element, the first one included.
using xml_callback_t = int (*)(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void* context);

// The callback's result (0 without a callback); -22 when the file or the parser
// library can't be opened, -2 when there is no such file. The parser library is
// loaded for this one file only.
TALKWELL_API int parse_xml(const char* path, xml_callback_t callback, void* context);

// On only when the file holds exactly "true", without a newline: device-tree
// texts end with a NUL byte.
TALKWELL_API void parse_dtsi_to_bool(const char* path, bool* flag);

// The file's first line, at most size - 1 characters, newline included; 0 or -8.
TALKWELL_API int get_config_value(const char* path, char* buffer, int size);

}  // extern "C"

// Finds the configuration file that fits this phone. Files exist in variants for
// a product, for certification, for a customer or a sales region, and may lie on
// any of four partitions. Nothing is kept: each call asks the phone anew.
#pragma once

#include <cstddef>

#include "talkwell/config_files.h"

extern "C" {

// The parameter file of a type ("voip"), as an absolute path; empty when there is none.
TALKWELL_API void get_algo_param_name(char* filename, size_t size, const char* type);

// The first partition's file of this name below its "etc" folder, or an empty text.
TALKWELL_API void get_para_config_file(const char* suffix, char* out, size_t size);

}  // extern "C"

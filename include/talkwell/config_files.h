// Where the audio layer finds the configuration of the audio DSP's algorithms.
#pragma once

#include <stddef.h>

#include "talkwell/export.h"

#ifdef __cplusplus
extern "C" {
#endif

// Writes the path of the file for this product: the first of the partitions
// /chip_prod, /product, /vendor and /system that has one, or the relative
// default "chip_prod/etc/audio/algorithm/algorithm_normal.xml".
TALKWELL_API void get_configuration_filename(char* filename, size_t size);

#ifdef __cplusplus
}
#endif

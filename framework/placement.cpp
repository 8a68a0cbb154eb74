// Where each algorithm rate is processed as shipped: both on the audio DSP.
#include "talkwell/module.h"

extern "C" {

uint8_t g_algo_place_by_rate[2] = {1, 1};

}  // extern "C"

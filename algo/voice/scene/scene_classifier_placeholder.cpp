// Stands in for the noise-scene classifier: it never names a scene.
#include "algo/voice/scene/scene_classifier.h"

extern "C" {

int32_t AudioDnnInit(AudioDnnState* state)
{
    *state = {};
    return 0;
}

int32_t AudioDnnSetParams(AudioDnnState*, const AudioDnnSetA*, const AudioDnnSetB*)
{
    return 0;
}

int32_t AudioDnnGetParams(const AudioDnnState*, AudioDnnSetA*, AudioDnnSetB*)
{
    return 0;
}

int32_t AudioDnnCheckParam(const AudioDnnState*)
{
    return 0;
}

int32_t zelvo_dnn_getfeat_HiFi(AudioDnnState*, AudioCommonState*)
{
    return 0;
}

int32_t zelvo_dnn_apply(AudioDnnState*, int32_t*, uint8_t*, void*)
{
    return 0;
}

}  // extern "C"

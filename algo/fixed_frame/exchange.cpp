/*
 * Defines the process-wide variables with their starting values and clears a trace's position,
 * handing a null trace back as null.
 */
#include "algo/fixed_frame/exchange.h"

extern "C" {

AudioNrGain g_stAudioNrGain = {
    .gainsQ15 = {}, .previousMode = -1, .currentMode = -1, .countdown = 0, .stepQ15 = 256, .downlinkFrames = 0};
int32_t g_audioHifiState = 0;
int32_t g_audioDnDrcGain = 4096;

AudioMaintainTrace* AudioMaintainTraceInit(AudioMaintainTrace* trace)
{
    if (trace != nullptr) {
        trace->position = 0;
    }
    return trace;
}

}  // extern "C"

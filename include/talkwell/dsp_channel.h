// Settings for the algorithms that run on the audio DSP: voice, karaoke and the
// multi-band compressor. Each setting is a text, addressed by a path, a name and
// a key, and goes to the DSP as one message.
//
// Nothing here takes a lock. "Enable" keys and the AI voice's settings are remembered
// between calls, so only one thread at a time may set them.
#pragma once

#include "talkwell/export.h"

#ifdef __cplusplus
extern "C" {
#endif

// Paths are "VOICE", "PLAY" and "RECORD" (accepted, nothing is sent). 0 or a
// negative errno value; whether the DSP obeys isn't known.
TALKWELL_API int set_parameter_to_dsp(const char* path, const char* name, const char* key, const char* value);
TALKWELL_API int set_parameter_to_voice_algo(const char* name, const char* key, const char* value);
TALKWELL_API int set_parameter_to_playalgo(const char* name, const char* key, const char* value);
TALKWELL_API int set_parameter_to_record_algo(const char* name, const char* key, const char* value);

// "true" or "false" for the key "Enable" of LVM, BWE, DHF and WNR, as last set;
// otherwise null. The caller frees the answer.
TALKWELL_API char* get_parameter_from_dsp(const char* path, const char* name, const char* key);

// Kept for callers that still ask for a dump; the DSP has none to give.
TALKWELL_API void dump_dsp_audio_algo(int type);

#ifdef __cplusplus
}
#endif

// What the host tells about a call, as short texts: "VOIP_APPSCENE=call",
// "VOICE_BT_Nrec=on". A path, a name and a key (which may be missing) are joined
// by "_"; the value follows the first "=".
//
// Values are kept in g_resident_info, whether or not a handle lives, and a live
// handle selects its parameter set anew.
#pragma once

#include <cstddef>

#include "talkwell/module.h"

extern "C" {

// The module operations. They take the global lock where they need it.
TALKWELL_API int voip_setParameter(void* handle, const char* text);
TALKWELL_API char* voip_getParameter(void* handle, const char* text);
TALKWELL_API int voip_register_para_callback(voip_para_callback_t callback);

// Splits the text in place; the path is the text itself. A missing key is null.
// -22 without "=" or without a "_" before it.
TALKWELL_API int parse_path_name_value_key(char* text, char** value, char** name, char** key);
// Turns a text with "bt_headset_nrec=on" or "=off" in it into "VOICE_BT_Nrec=on" or "=off".
TALKWELL_API void check_btnrc_command(char* text, size_t size);

TALKWELL_API int voip_set_parameters(const char* path, const char* name, const char* key, const char* value);
TALKWELL_API char* voip_get_parameters(const char* path, const char* name, const char* key);

// The rest is called with the global lock held.

// The call scene for a list of application scenes ("call,video"); 0 when none fits.
TALKWELL_API int voip_pickup_scene(const char* app_scenes);

TALKWELL_API int set_voip_scene_to_ap(int scene);
TALKWELL_API int set_voip_bt_nrec_to_ap(bool on);
TALKWELL_API int set_voip_hac_to_ap(bool on);
TALKWELL_API int set_voip_md_mode_to_ap(int mode);
TALKWELL_API void set_voip_uplink_bypass_to_ap(bool on);

}  // extern "C"

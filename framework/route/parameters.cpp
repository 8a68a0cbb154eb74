/*
 * Turns text of the form PATH_NAME_KEY=value into settings of the call, and answers the question
 * for the algorithms' rates. A command is copied, split in place and matched against a table of
 * setters. These take the lock, store the value in g_resident_info or a global and, for most
 * settings, have the parameter set chosen anew on g_handle. The set_voip_..._to_ap functions take
 * no lock themselves, so their caller must hold it. Scenes take a path of their own and go to the
 * DSP as well.
 */
#include "framework/route/parameters.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "boundscheck/bounded.h"
#include "framework/base/log.h"
#include "framework/base/malloc_ptr.h"
#include "framework/dsp/dsp_channel.h"
#include "framework/handle.h"
#include "framework/monitor/monitor_bridge.h"
#include "framework/route/device_route.h"
#include "framework/settings/shared_config.h"

namespace {

constexpr const char* kTag = "talkwell";
constexpr const char* kMiscTag = "voip_process_misc";
constexpr const char* kBtCommand = "bt_headset_nrec";

// Also the fallback for a mode name that isn't in the table.
constexpr int kMdModeAsTuned = -1;
constexpr size_t kCallbackBytes = 256;

// `a` may be null and then equals nothing, which lets a missing key be compared directly. `b` must
// be a real string.
bool equal(const char* a, const char* b)
{
    return a != nullptr && std::strcmp(a, b) == 0;
}

// Null comes back both for a null text and for lack of memory, so the callers treat the two alike.
malloc_ptr<char> copy_text(const char* text)
{
    return malloc_ptr<char>(text == nullptr ? nullptr : strdup(text));
}

// Cuts the text at its first "_" and returns what follows, or null.
char* cut_at_underscore(char* text)
{
    // "VOICE_BT_Nrec" becomes "VOICE" and "BT_Nrec" is returned. The result points into the same
    // text and lives only as long as that does.
    char* end = text == nullptr ? nullptr : std::strchr(text, '_');
    if (end == nullptr) {
        return nullptr;
    }
    *end = '\0';
    return end + 1;
}

// Before there is a device, the value waits for it.
int reselect_nv(bool reinit, bool force)
{
    // update_nv_params moves buffers, so the caller must hold the lock. Without a handle or device
    // this counts as success.
    return g_handle == nullptr || g_handle->device == 0 ? 0 : update_nv_params(g_handle, reinit, force);
}

// The first create of a call reads the configuration anew, maybe right now.
bool algo_enabled()
{
    // Released on return, before the setters take it themselves. The answer can therefore be out
    // of date by the time a setter runs.
    const VoipLock lock;
    return g_ap_algo_enable;
}

int set_bypass(const char* value)
{
    const VoipLock lock;
    if (ignore_app_bypass()) {
        return 0;
    }
    LOG_INFO(kMiscTag, "value: %{public}s", value);
    // Any value but "open" ends the bypass.
    set_voip_uplink_bypass_to_ap(equal(value, "open"));
    return 0;
}

int set_bt_nrec(const char* value)
{
    const VoipLock lock;
    const int result = set_voip_bt_nrec_to_ap(equal(value, "on"));
    if (result < 0) {
        LOG_ERROR(kMiscTag, "set_voip_bt_nrec_to_ap error! ret: %{public}d", result);
        return result;
    }
    return 0;
}

int set_hac(const char* value)
{
    const bool on = equal(value, "true");
    // Unlike the Bluetooth setting, where all but "on" means off, an unknown word is an error here
    // and leaves the current state alone.
    if (!on && !equal(value, "false")) {
        LOG_ERROR(kMiscTag, "unknwn HAC switch value: %{public}s", value);
        return -EINVAL;
    }
    const VoipLock lock;
    const int result = set_voip_hac_to_ap(on);
    if (result < 0) {
        LOG_ERROR(kMiscTag, "set_voip_hac_to_ap error! ret: %{public}d", result);
        return result;
    }
    return 0;
}

int set_package(const char* value)
{
    const VoipLock lock;
    // Clearing first means that the former name is gone even if the new one doesn't fit. That case
    // is logged but still returns 0.
    std::memset(g_cur_pkg_name, 0, sizeof(g_cur_pkg_name));
    LOG_DEBUG(kMiscTag, "current pkg name: '%{public}s'", value);
    if (strcpy_s(g_cur_pkg_name, sizeof(g_cur_pkg_name), value) != SEC_OK) {
        LOG_ERROR(kMiscTag, "strcpy_s for '%{public}s' error", value);
    }
    return 0;
}

int set_md_mode(const char* value)
{
    constexpr struct {
        const char* name;
        int mode;
    } kModes[] = {{"HIGH", 0}, {"LOW", 1}, {"MID", 2}, {"CLOSE", 9}, {"ORIGINAL", kMdModeAsTuned}};

    LOG_DEBUG(kMiscTag, "value: %{public}s", value);
    const auto* chosen = std::find_if(std::begin(kModes), std::end(kModes),
                                      [value](const auto& mode) { return equal(value, mode.name); });
    // The comparison minds upper and lower case. "low" is unknown, is logged and sets -1, so it
    // replaces the current mode instead of being ignored.
    const bool known = chosen != std::end(kModes);
    if (!known) {
        LOG_ERROR(kMiscTag, "invalid md mode: %{public}s", value);
    }
    const VoipLock lock;
    const int result = set_voip_md_mode_to_ap(known ? chosen->mode : kMdModeAsTuned);
    if (result < 0) {
        LOG_ERROR(kMiscTag, "set_voip_md_mode_to_ap error: %{public}d", result);
        return result;
    }
    return 0;
}

// What only a phone understands that processes calls in this library. Without a
// key here any key fits.
constexpr struct {
    const char* name;
    const char* key;
    // Runs without the lock and has to take it. The value is not null, as voip_set_parameters has
    // checked it.
    int (*set)(const char* value);
} kSettings[] = {
    {"VOIPALGOBYPASS", "STATUS", set_bypass}, {"BT", "Nrec", set_bt_nrec}, {"HAC", "Enable", set_hac},
    {"PKGNAME", nullptr, set_package},        {"MD", "MODE", set_md_mode},
};

int set_app_scene(const char* app_scenes)
{
    int scene = 0;
    {
        // The block ends the lock before the DSP is told, so that call doesn't hold up the frames.
        // The result for the AP is dropped; the caller gets that of the DSP.
        const VoipLock lock;
        scene = voip_pickup_scene(app_scenes);
        if (g_ap_algo_enable) {
            set_voip_scene_to_ap(scene);
        }
    }
    return set_voip_scene_to_dsp(scene);
}

// Whether "{call,video}" has this item as a whole.
bool has_item(const char* list, const char* item)
{
    const size_t length = std::strlen(item);
    // Goes on after a hit inside a longer word. In "{videocall,call}" the first "call" follows an
    // "o" and is passed over; the second stands between "," and "}" and counts. The item must not
    // be empty, or the search wouldn't advance; strtok_s yields no empty ones.
    for (const char* found = std::strstr(list, item); found != nullptr; found = std::strstr(found + length, item)) {
        const bool begins = found == list || std::strchr("{, ", found[-1]) != nullptr;
        const bool ends = std::strchr("}, ", found[length]) != nullptr;  // the text's end too
        if (begins && ends) {
            return true;
        }
    }
    return false;
}

const voip_appscene_mapping_t* find_scene(const char* app_scene)
{
    // The first entry that lists the scene wins, whatever priority a later one has.
    for (const voip_appscene_mapping_t& mapping : g_voip_appscene_mappings) {
        if (mapping.app_scenes != nullptr && has_item(mapping.app_scenes, app_scene)) {
            return &mapping;
        }
    }
    return nullptr;
}

}  // namespace

extern "C" {

int parse_path_name_value_key(char* text, char** value, char** name, char** key)
{
    // Cutting at "=" first keeps underscores in the value out of the split: "VOIP_PKGNAME=my_app"
    // gives the name PKGNAME and the value "my_app". Without a second underscore the key is null.
    // All results point into `text`.
    char* equals = std::strchr(text, '=');
    if (equals == nullptr) {
        return -EINVAL;
    }
    *equals = '\0';
    char* rest = cut_at_underscore(text);
    if (rest == nullptr) {
        return -EINVAL;
    }
    *value = equals + 1;
    *name = rest;
    *key = cut_at_underscore(rest);
    return 0;
}

void check_btnrc_command(char* text, size_t size)
{
    const malloc_ptr<char> copy = copy_text(text);
    if (copy == nullptr) {
        LOG_BARE(kPhoneLogError, nullptr, "%{public}s: memset_s 1 failed", __func__);
        return;
    }
    // The command may stand anywhere in the text. Text without it, or with a value that begins
    // with neither "on" nor "off", stays as it is.
    const char* command = std::strstr(copy.get(), kBtCommand);
    if (command == nullptr) {
        return;
    }
    LOG_BARE(kPhoneLogDebug, nullptr, "find bt nrec command : %{public}s", command);
    const char* equals = std::strchr(command, '=');
    if (equals == nullptr) {
        LOG_BARE(kPhoneLogDebug, nullptr, "bt nrec command format Invalid : {public}%{public}s", command);
        return;
    }
    const bool on = std::strncmp(equals + 1, "on", 2) == 0;
    if (!on && std::strncmp(equals + 1, "off", 3) != 0) {
        return;
    }
    // The whole text is replaced, not only the command. The new one fits: "VOICE_BT_Nrec=off"
    // needs 18 bytes, while the shortest text that gets here with "off" has 20.
    std::memset(text, 0, size);
    if (sprintf_s(text, size, "VOICE_BT_Nrec=%s", on ? "on" : "off") < 0) {
        LOG_BARE(kPhoneLogError, nullptr, on ? "%{public}s: sprintf_s 1 failed" : "%{public}s: sprintf_s 2 failed",
                 __func__);
    }
}

int voip_setParameter(void*, const char* text)
{
    const malloc_ptr<char> copy = copy_text(text);
    if (copy == nullptr) {
        LOG_BARE(kPhoneLogError, kTag, "%{public}s: path is null", __func__);
        return -ENOMEM;
    }
    char* path = copy.get();
    // Must run before the split, which cuts the text at its first "=". The rewritten command then
    // parses as VOICE, BT and Nrec like any other.
    check_btnrc_command(path, std::strlen(path) + 1);
    char *value = nullptr, *name = nullptr, *key = nullptr;
    const int result = parse_path_name_value_key(path, &value, &name, &key);
    if (result < 0) {
        return result;
    }
    // Other paths are passed over without an error. The outcome of the setting isn't reported
    // either; only text that can't be split or copied fails.
    if (equal(path, "VOIP") || equal(path, "VOICE")) {
        voip_set_parameters(path, name, key, value);
    }
    return 0;
}

char* voip_getParameter(void*, const char* text)
{
    const malloc_ptr<char> path = copy_text(text);
    if (path == nullptr) {
        LOG_BARE(kPhoneLogError, kTag, "%{public}s:path is null", __func__);
        return nullptr;
    }
    char* name = cut_at_underscore(path.get());
    if (name == nullptr || !equal(path.get(), "VOIP")) {
        return nullptr;
    }
    const char* key = cut_at_underscore(name);
    // The three arguments lie in the local copy and end with it. The answer is a string of its own
    // from strdup, which the caller has to free.
    return voip_get_parameters(path.get(), name, key);
}

int voip_register_para_callback(voip_para_callback_t callback)
{
    if (callback == nullptr) {
        return 0;
    }
    char value[kCallbackBytes] = {};
    constexpr const char* kQuestions[][2] = {{"VOIP_APPSCENE", "APPSCENE"}, {"VOIP_PKGNAME", "PKGNAME"}};
    for (const auto& [key, name] : kQuestions) {
        if (callback(key, value, sizeof(value)) == 0) {
            // The callback need not terminate what it writes; at most 255 characters count.
            value[sizeof(value) - 1] = '\0';
            voip_set_parameters("VOIP", name, nullptr, value);
        }
    }
    return 0;
}

int voip_set_parameters(const char* path, const char* name, const char* key, const char* value)
{
    if (path == nullptr || name == nullptr || value == nullptr) {
        LOG_ERROR(kMiscTag, "path(%{public}s), name(%{public}s) or value(%{public}s) is null.", path, name, value);
        return -EINVAL;
    }
    if (algo_enabled()) {
        for (const auto& setting : kSettings) {
            if (equal(name, setting.name) && (setting.key == nullptr || equal(key, setting.key))) {
                return setting.set(value);
            }
        }
    }
    // "VOICE" commands reach the table above but not the scenes. A name that nobody knows returns
    // 0.
    if (!equal(path, "VOIP")) {
        return 0;
    }
    LOG_INFO(kMiscTag, "%{public}s_%{public}s_%{public}s=%{public}s", path, name, key, value);
    return equal(name, "APPSCENE") ? set_app_scene(value) : 0;
}

char* voip_get_parameters(const char*, const char* name, const char* key)
{
    if (name == nullptr) {
        LOG_ERROR(kMiscTag, "name is null");
        return nullptr;
    }
    if (!equal(name, "ALGO") || !equal(key, "RATE")) {
        return nullptr;
    }
    const VoipLock lock;
    if (!g_ap_algo_enable) {
        LOG_INFO(kMiscTag, "get algo rate '16000'");
        return strdup("16000");
    }
    const uint16_t both = kAlgoRate16k | kAlgoRate48k;
    const uint16_t known = get_ap_algo_support_rates() & both;
    // If neither rate is known as supported, both are offered, so `rates` isn't empty and the text
    // below has at least one entry.
    const uint16_t rates = known == 0 ? both : known;
    char text[16] = {};
    if ((rates & kAlgoRate16k) != 0 && strcat_s(text, sizeof(text), "16000,") != SEC_OK) {
        LOG_ERROR(kMiscTag, "strcat_s for 16k error");
    }
    if ((rates & kAlgoRate48k) != 0 && strcat_s(text, sizeof(text), "48000,") != SEC_OK) {
        LOG_ERROR(kMiscTag, "strcat_s for 48k error");
    }
    LOG_INFO(kMiscTag, "get algo rate '%{public}s'", text);
    // Drops the last comma: "16000,48000," becomes "16000,48000". The longer form takes 13 of the
    // 16 bytes with its terminator.
    text[std::strlen(text) - 1] = '\0';
    return strdup(text);
}

int voip_pickup_scene(const char* app_scenes)
{
    if (!g_voip_scene_support) {
        LOG_INFO(kMiscTag, "voip scene is not supported");
        return 0;
    }
    if (app_scenes == nullptr) {
        LOG_ERROR(kMiscTag, "in_appscenes is NULL");
        return 0;
    }
    const malloc_ptr<char> copy = copy_text(app_scenes);
    if (copy == nullptr) {
        LOG_ERROR(kMiscTag, "strdup error, appscenes is NULL");
        return 0;
    }
    int best_scene = 0;
    uint32_t best_priority = UINT32_MAX;  // what an entry without a priority has
    char* context = nullptr;
    for (char* scene = strtok_s(copy.get(), ",", &context); scene != nullptr;
         scene = strtok_s(nullptr, ",", &context)) {
        const voip_appscene_mapping_t* mapping = find_scene(scene);
        // The smaller number wins, and on a tie the scene named earlier in the list stays. A
        // priority of -1 becomes UINT32_MAX, which isn't below the start value, so such an entry
        // can't be picked.
        if (mapping != nullptr && static_cast<uint32_t>(mapping->priority) < best_priority) {
            best_scene = mapping->id;
            best_priority = static_cast<uint32_t>(mapping->priority);
        }
    }
    LOG_INFO(kMiscTag, "appscenes = '%{public}s', pickuped voip scene id = %{public}d", copy.get(), best_scene);
    return best_scene;
}

int set_voip_scene_to_ap(int scene)
{
    LOG_INFO(kTag, "scene: %{public}d", scene);
    // Stored before the selection, which reads it from there, and kept even when no handle exists
    // yet.
    g_resident_info.scene = scene;
    return reselect_nv(true, false);
}

int set_voip_bt_nrec_to_ap(bool on)
{
    LOG_INFO(kTag, "algo nrec: %{public}s", on ? "ON" : "OFF");
    g_resident_info.bt_nrec = on ? 0 : 1;
    return reselect_nv(true, false);
}

int set_voip_hac_to_ap(bool on)
{
    LOG_INFO(kTag, "HAC: %{public}s", on ? "ON" : "OFF");
    g_resident_info.hac = on ? 1 : 0;
    return reselect_nv(true, false);
}

int set_voip_md_mode_to_ap(int mode)
{
    LOG_INFO(kTag, "MD mode: %{public}d", mode);
    g_resident_info.md_mode = mode;
    // The mode is written into the parameters by hand_over and doesn't enter get_nvid directly.
    // Without `force` an unchanged id would end the update before that. Leaving `reinit` off
    // avoids an Init that the geometry doesn't need.
    return reselect_nv(false, true);
}

void set_voip_uplink_bypass_to_ap(bool on)
{
    g_resident_info.ul_bypass = on ? 1 : 0;  // every uplink looks there before each buffer
    // Decides only what is logged. The flag is already stored, and no parameter set depends on it
    // here.
    if (g_handle == nullptr && g_uplink_handle == nullptr) {
        LOG_INFO(kMiscTag, "algo handle is NULL");
        return;
    }
    LOG_INFO(kMiscTag, "[%{public}s] bypass: %{public}d", direction_name(kUplink), int{on});
}

}  // extern "C"

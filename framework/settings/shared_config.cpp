/*
 * Loads the settings both call directions share into global variables and answers questions about
 * them. voip_init reads two capability flags first, and each decides what follows: the scene flag
 * opens the scene map, the algorithm flag the parameter store, its set 0 and the package lists. If
 * the store can't be loaded, the algorithm flag is cleared again and the DSP is told that no
 * device is supported. voip_deinit frees the texts, the lists and the store, and must run before
 * the next voip_init, because the parsers expect empty entries.
 */
#include "framework/settings/shared_config.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "framework/base/log.h"
#include "framework/base/malloc_ptr.h"
#include "framework/base/xml_reader.h"
#include "framework/dsp/dsp_channel.h"
#include "framework/settings/nv_store.h"

namespace {

constexpr const char* kTag = "voip_process_misc";
constexpr const char* kParamsTag = "voip_process_params";
constexpr const char* kSceneFlag = "/proc/device-tree/audio_hw_config/audio_capability/voip_scene_support";
constexpr const char* kAlgoFlag = "/proc/device-tree/audio_hw_config/audio_capability/voip_ap_algo_enable";
constexpr const char* kSceneFile = "/chip_prod/etc/audio/voip/voip_appscene_mapping.xml";
constexpr const char* kPackageFile = "/chip_prod/etc/audio/voip/voip_pkg_list.xml";

constexpr int kNoScenes = -39;
// Marks an unused entry. An id of 0 would not do, since 0 is a valid scene.
constexpr voip_appscene_mapping_t kFreeMapping = {-1, -1, nullptr, nullptr};
// Far above any real list: a mistyped number must not take all of the phone's memory.
constexpr int kMaxPackages = 1 << 16;

// An attribute that holds a list of numbers, of which only the first counts.
bool read_first_number(audio_utils_lib_t* lib, audio_utils_doc_t* doc, const char* name, int* value)
{
    int* values = nullptr;
    int count = 0;
    if (lib->get_int_list(doc, name, &values, &count) < 0) {
        return false;
    }
    // Takes the array over before the checks, so it is freed on each way out from here. On failure
    // `value` keeps what it held.
    const malloc_ptr<int> owner(values);
    if (values == nullptr || count < 1) {
        return false;
    }
    *value = values[0];
    return true;
}

// The text is the caller's to free; null when it is missing.
char* read_text(audio_utils_lib_t* lib, audio_utils_doc_t* doc, const char* name)
{
    char* text = nullptr;
    int length = 0;
    return lib->get_text(doc, name, &text, &length) < 0 ? nullptr : text;
}

void parse_scene(audio_utils_lib_t* lib, audio_utils_doc_t* doc)
{
    if (lib == nullptr || doc == nullptr) {
        LOG_ERROR(kTag, "utils or handle is NULL");
        return;
    }
    int id = 0;
    if (!read_first_number(lib, doc, "ID", &id)) {
        LOG_WARN(kTag, "missing ID filed in current scene");
        return;
    }
    // Ids index the mapping table, so only 0 to 2 pass. A negative id shows up in the log as a
    // huge number, -1 as 4294967295.
    if (id < 0 || id >= kVoipSceneCount) {
        LOG_WARN(kTag, "invalid voip scene id: %{public}u. Ignore this node", static_cast<unsigned>(id));
        return;
    }
    voip_appscene_mapping_t& mapping = g_voip_appscene_mappings[id];
    // The first node with an id wins. Overwriting the entry would also lose the texts it owns.
    if (mapping.id != kFreeMapping.id) {
        LOG_WARN(kTag, "voip scene id(%{public}u) has been parsed. Ignore this node", static_cast<unsigned>(id));
        return;
    }
    mapping.id = id;
    // A missing text doesn't drop the scene: the entry stays taken with a null pointer, which
    // readers of the table have to expect.
    mapping.name = read_text(lib, doc, "NAME");
    if (mapping.name == nullptr) {
        LOG_INFO(kTag, "missing NAME filed in current scene");
    }
    mapping.app_scenes = read_text(lib, doc, "APPSCENE_ID");
    if (mapping.app_scenes == nullptr) {
        LOG_WARN(kTag, "missing APPSCENE_ID filed in current scene");
    }
    if (!read_first_number(lib, doc, "PRIORITY", &mapping.priority)) {
        LOG_INFO(kTag, "missing PRIORITY filed in current scene");
        mapping.priority = kFreeMapping.priority;
    }
    LOG_INFO(kTag, "id: %{public}u, name: %{public}s, app scenes: %{public}s, priority: %{public}u",
             static_cast<unsigned>(id), mapping.name, mapping.app_scenes, static_cast<unsigned>(mapping.priority));
}

// The list must be empty on entry, because the new array replaces the old pointer without freeing
// it. On an early return the list stays empty.
void parse_one_list(audio_utils_lib_t* lib, audio_utils_doc_t* doc, const char* query, pkg_name_list_t* list)
{
    LOG_DEBUG(kTag, "parsing '%{public}s'", query);
    if (lib->find(doc, query) != 0) {
        LOG_DEBUG(kTag, "No node of '%{public}s'", query);
        return;
    }
    int count = 0;
    if (lib->get_int(doc, "NUM", &count) < 0) {
        LOG_ERROR(kTag, "the node of '%{public}s' has no item 'NUM'", query);
        return;
    }
    if (count < 0) {
        LOG_ERROR(kTag, "invalid list num(%{public}d)", count);
        return;
    }
    LOG_DEBUG(kTag, "'%{public}s' number: %{public}d", query, count);
    if (count == 0) {
        return;
    }
    // A count above the limit skips the allocation, so `names` stays null and the check below
    // reports it like a failed calloc. The zeroed slots matter, as the file may hold fewer names
    // than NUM says.
    if (count <= kMaxPackages) {
        list->names = static_cast<char**>(std::calloc(static_cast<size_t>(count), sizeof(char*)));
    }
    if (list->names == nullptr) {
        LOG_ERROR(kTag, "malloc for '%{public}s' error", query);
        return;
    }
    // This is the NUM of the file, not the number of names found. With NUM 3 and two names, slot 2
    // stays null.
    list->count = count;
    // The index moves on only after a name was stored, so a node without NAME uses up no slot:
    // with NUM 2 and three nodes, the first of them nameless, the other two fill slots 0 and 1.
    for (int index = 0; lib->next_item(doc, "-TPKG") == 0;) {
        // Checked before the name is read, so no text is allocated that would have no slot to own
        // it.
        if (index == count) {
            LOG_WARN(kTag, "node num(%{public}d) > specified pkg num(%{public}d)", index + 1, count);
            break;
        }
        char* name = read_text(lib, doc, "NAME");
        if (name == nullptr) {
            LOG_ERROR(kTag, "this PKG node[%{public}d] has no NAME", index);
            continue;
        }
        list->names[index] = name;
        LOG_DEBUG(kTag, "[%{public}d-%{public}d]: '%{public}s'", count, index, name);
        index++;
    }
}

bool contains(const pkg_name_list_t& list, const char* name)
{
    // Unfilled slots are null and must be skipped before strcmp. Names have to match exactly,
    // including case.
    return std::any_of(list.names, list.names + list.count,
                       [name](const char* entry) { return entry != nullptr && std::strcmp(entry, name) == 0; });
}

}  // namespace

extern "C" {

bool g_voip_scene_support;
bool g_ap_algo_enable;
// Each entry needs its own initializer. One left out would be zeroed, and its id 0 would make
// parse_scene take it for already parsed, so a larger kVoipSceneCount needs more of them here.
voip_appscene_mapping_t g_voip_appscene_mappings[kVoipSceneCount] = {kFreeMapping, kFreeMapping, kFreeMapping};
pkg_name_list_t g_pkg_name_lists[2];
char g_cur_pkg_name[kPkgNameBytes];
voip_misc_nv_t g_voip_misc_nv;

int parse_voip_appscene_mapping_xml(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void*)
{
    if (lib->find(doc, "-TVOIPSCENE") != 0) {
        LOG_ERROR(kTag, "VOIPSCENE not existed");
        return kNoScenes;
    }
    while (lib->next(doc, "-TVOIPSCENE") == 0) {
        parse_scene(lib, doc);
    }
    // Nodes that parse_scene ignored don't count as a failure.
    return 0;
}

int parse_pkg_name_list(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void* context)
{
    auto* lists = static_cast<pkg_name_list_t*>(context);
    if (lists == nullptr) {
        LOG_ERROR(kTag, "list is NULL");
        return -EINVAL;
    }
    // A list that is missing or bad just stays empty and doesn't change the result. The order is
    // fixed: voip_pkg_is_allow_48k_algo expects the block list at index 0.
    parse_one_list(lib, doc, "-TBLOCK_LIST", &lists[0]);
    parse_one_list(lib, doc, "-TWHITE_LIST", &lists[1]);
    return 0;
}

void voip_init()
{
    // Clears what an earlier session left, so the getters give zeros if set 0 isn't read this
    // time.
    g_voip_misc_nv = {};
    parse_dtsi_to_bool(kSceneFlag, &g_voip_scene_support);
    if (g_voip_scene_support && parse_xml(kSceneFile, parse_voip_appscene_mapping_xml, nullptr) < 0) {
        LOG_ERROR(kTag, "parse '%{public}s' failed", kSceneFile);
    }
    parse_dtsi_to_bool(kAlgoFlag, &g_ap_algo_enable);
    if (g_ap_algo_enable) {
        if (voip_nv_parameters_init() != 0) {
            g_ap_algo_enable = false;
            clear_ap_spt_dev_to_dsp();
        } else {
            parse_voip_misc_nv();
        }
        if (parse_xml(kPackageFile, parse_pkg_name_list, g_pkg_name_lists) < 0) {
            LOG_WARN(kTag, "parse '%{public}s' error", kPackageFile);
        }
    }
    LOG_DEBUG(kTag, "support of voip scene: %{public}d, ap algo: %{public}d", int{g_voip_scene_support},
              int{g_ap_algo_enable});
}

void voip_deinit()
{
    for (voip_appscene_mapping_t& mapping : g_voip_appscene_mappings) {
        std::free(mapping.name);
        std::free(mapping.app_scenes);
        // Without this reset the next voip_init would find the ids taken and ignore every scene,
        // and a second voip_deinit would free the texts twice.
        mapping = kFreeMapping;
    }
    for (pkg_name_list_t& list : g_pkg_name_lists) {
        // Runs over all slots up to NUM. The unfilled ones are null, which free accepts.
        for (int i = 0; i < list.count; i++) {
            std::free(list.names[i]);
        }
        std::free(list.names);
        list = {};
    }
    voip_nv_parameters_deinit();
}

bool voip_pkg_is_allow_48k_algo()
{
    const pkg_name_list_t& block = g_pkg_name_lists[0];
    const pkg_name_list_t& white = g_pkg_name_lists[1];
    bool allowed = true;
    // A block list decides alone, and the white list counts only when there is none. With "a"
    // blocked and "b" on the white list, package "c" is allowed. Without either list everything is
    // allowed.
    if (block.count != 0) {
        allowed = !contains(block, g_cur_pkg_name);
    } else if (white.count != 0) {
        allowed = contains(white, g_cur_pkg_name);
    }
    LOG_INFO(kTag, "PKG '%{public}s' is %{public}s allowed to use 48k algo", g_cur_pkg_name, allowed ? "" : "not");
    return allowed;
}

int parse_voip_misc_nv()
{
    size_t bytes = 0;
    const uint16_t* values = get_voip_nv_parameters(NVID_MISC, &bytes);
    if (values == nullptr) {
        LOG_ERROR(kParamsTag, "no NVID_MISC in nv");
        return -EINVAL;
    }
    g_voip_misc_nv = {};
    // Copies no more than the set holds, and the rest stays zero. A set of 14 values has 28 bytes
    // and ends just before `supported`, so it names no devices. A 32-bit field there takes two
    // neighbouring values, the low half first on a little-endian processor.
    std::memcpy(&g_voip_misc_nv, values, std::min(bytes, sizeof(g_voip_misc_nv)));
    voip_supported_devices_t& supported = g_voip_misc_nv.supported;
    // Has to come before the record goes to the DSP and before the loop below, which would read
    // past the 12 slots with a count of 13.
    if (supported.count > kMaxSupportedDevices) {
        LOG_WARN(kParamsTag, "dev number(%{public}u) in xml > %{public}d", supported.count,
                 static_cast<int>(kMaxSupportedDevices));
        supported.count = kMaxSupportedDevices;
    }
    set_voip_ap_supported_devices_to_dsp(&supported, sizeof(supported));
    for (uint32_t i = 0; i < supported.count; i++) {
        LOG_DEBUG(kParamsTag, "ap algo supported devices[%{public}u]: 0x%{public}x", i, supported.devices[i]);
    }
    return 0;
}

void clear_ap_spt_dev_to_dsp()
{
    constexpr voip_supported_devices_t kNone = {};
    set_voip_ap_supported_devices_to_dsp(&kNone, sizeof(kNone));
}

void get_ap_algo_bypass_gain(int16_t* gains, int capacity)
{
    if (gains == nullptr) {
        LOG_ERROR(kParamsTag, "gains is null");
        return;
    }
    // Both gains are written or neither: with room for one value the array stays untouched.
    if (capacity < 2) {
        LOG_ERROR(kParamsTag, "memcpy_s error");
        return;
    }
    gains[0] = g_voip_misc_nv.ul_bypass_gain_db;
    gains[1] = g_voip_misc_nv.dl_bypass_gain_db;
}

const uint32_t* get_ap_algo_supported_devices(uint32_t* count)
{
    if (count == nullptr) {
        LOG_ERROR(kParamsTag, "rdev_num is null");
        return nullptr;
    }
    *count = g_voip_misc_nv.supported.count;
    // Points into the global settings, not to a copy, so the contents change with the next
    // voip_init. It isn't null even when the count is 0.
    return g_voip_misc_nv.supported.devices;
}

// This getter and those below return the stored values unchecked, and zero or false as long as set
// 0 hasn't been read. A zero here doesn't forbid both rates but allows them.
uint16_t get_ap_algo_support_rates()
{
    return g_voip_misc_nv.support_rates;
}
uint16_t get_md_fade_params()
{
    return g_voip_misc_nv.md_fade_params;
}
uint16_t get_rms_print_interval()
{
    return g_voip_misc_nv.rms_print_interval;
}
uint16_t get_algo_type_config()
{
    return g_voip_misc_nv.algo_type_config;
}
bool is_mic_check_enabled()
{
    return g_voip_misc_nv.mic_check_enable != 0;
}
bool ignore_app_bypass()
{
    return g_voip_misc_nv.ignore_app_bypass != 0;
}

}  // extern "C"

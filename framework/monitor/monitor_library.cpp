// Loading the monitor's library, and the calls into it.
#include <dlfcn.h>

#include <cerrno>

#include "framework/base/log.h"
#include "framework/monitor/monitor_bridge.h"

namespace {

constexpr const char* kTag = "vqm_algo";
constexpr const char* kLibraryPath = "/vendor/lib64/soundfx/libaudio_vqm_arm.so";

// Stores what dlsym finds even when that is null, so a failed search leaves a null entry behind
// and the caller must drop the table.
template <typename Entry>
bool find_entry(void* library, const char* name, Entry& entry)
{
    entry = reinterpret_cast<Entry>(dlsym(library, name));
    return entry != nullptr;
}

bool kyr_sym_for_other(vqm_lib_info_t& info)
{
    void* library = info.lib_handle;
    // The first missing name ends the chain and leaves later entries null. Some names are also
    // those of the wrappers below; searching by handle looks in the library and its dependencies,
    // not in the whole program.
    return find_entry(library, "qcom_mvm_cmd_proc", info.qcom_mvm_cmd_proc) &&
           find_entry(library, "adsp_voice_dfx_set_callback", info.adsp_voice_dfx_set_callback) &&
           find_entry(library, "adsp_vqm_common_set_param", info.adsp_vqm_common_set_param) &&
           find_entry(library, "set_timer_for_bigdata", info.set_timer_for_bigdata) &&
           find_entry(library, "get_timer_for_bigdata", info.get_timer_for_bigdata) &&
           find_entry(library, "set_voip_handle", info.set_voip_handle) &&
           find_entry(library, "get_voip_handle", info.get_voip_handle);
}

}  // namespace

extern "C" {

// All null while no library is loaded. The wrappers below test their own entry here before each
// call.
vqm_lib_info_t g_vqminfo;

// The record given to voice_vqm_first_init: it brings the two getters, gets the command entry, and
// its uplink_frames is counted up by apply_uplink.
vqm_init_t g_vqm_init = {nullptr, AudioVqeVoiceGetBsdEchoDet, AudioVqeVoiceGetStatLog, 0};

int kyr_openlibrary(const char* path)
{
    // An open library stays whatever path is asked for, and the call counts as a success.
    if (g_vqminfo.lib_handle != nullptr) {
        LOG_BARE(kPhoneLogInfo, kTag, "%s: g_vqmLibInfo.libHandle is already opened", __func__);
        return 0;
    }
    // Filled on the side and copied to g_vqminfo once every entry is found, so the wrappers never
    // see a half-filled table.
    vqm_lib_info_t info = {};
    info.lib_handle = phone_dlopen(path, RTLD_LAZY);
    // Taken at once, because the logging that follows may change errno.
    const int error = errno;
    LOG_BARE(kPhoneLogInfo, kTag, "filename: %s", path);
    if (info.lib_handle == nullptr) {
        LOG_BARE(kPhoneLogError, kTag, "%s: g_vqmLibInfo.liobHandle is NULL %s, %d", __func__, dlerror(), error);
        return -1;
    }
    if (!kyr_sym_for_other(info)) {
        LOG_BARE(kPhoneLogError, kTag, "%s, %s is failed", "kyr_sym_for_other", "qcom_mvm_cmd_proc");
        LOG_BARE(kPhoneLogError, kTag, "%s is failed", __func__);
        dlclose(info.lib_handle);
        return -1;
    }
    g_vqminfo = info;
    return 0;
}

void kyr_closelibrary()
{
    if (g_vqminfo.lib_handle == nullptr) {
        return;
    }
    // The other direction may go on calling: what the library installed goes before its code does.
    g_vqm_callbacks = {};
    // The handle is kept aside so that the table can be cleared before dlclose; from then on the
    // wrappers find null entries, not addresses in unmapped code.
    void* library = g_vqminfo.lib_handle;
    g_vqminfo = {};
    dlclose(library);
    LOG_BARE(kPhoneLogInfo, kTag, "%s: vqm_close_library success", __func__);
}

int voice_vqm_first_init(vqm_init_t* record, int size)
{
    kyr_openlibrary(kLibraryPath);
    // Without a library the wrapper answers -1, and closing then does nothing. The init goes on in
    // both cases and can still return 0: the monitor is optional.
    if (adsp_vqm_common_set_param() != 0) {
        kyr_closelibrary();
    }
    // The cast keeps the comparison signed; against a plain sizeof a negative size would turn into
    // a huge one and pass.
    if (record == nullptr || size < static_cast<int>(sizeof(*record))) {
        return -1;
    }
    record->uplink_frames = 0;
    adsp_voice_dfx_set_callback(voice_dfx_cmd_proc);
    record->command_entry = voice_dfx_cmd_proc;
    // The getters are registered after the possible kyr_closelibrary above, which would wipe them
    // along with the other callbacks.
    echodet_set_algo_echodet_func(record->get_echodet, sizeof(record->get_echodet));
    voice_bigdata_set_voip_getstatlog_func(record->get_statlog, sizeof(record->get_statlog));
    return 0;
}

int voice_vqm_deinit(vqm_init_t* record, int size)
{
    if (record == nullptr || size < static_cast<int>(sizeof(*record))) {
        return -1;
    }
    kyr_closelibrary();
    return 0;
}

void qcom_mvm_cmd_proc(int direction, int command)
{
    if (g_vqminfo.qcom_mvm_cmd_proc != nullptr) {
        g_vqminfo.qcom_mvm_cmd_proc(direction, command);
    }
}

void adsp_voice_dfx_set_callback(vqm_command_entry_t entry)
{
    if (g_vqminfo.adsp_voice_dfx_set_callback != nullptr) {
        g_vqminfo.adsp_voice_dfx_set_callback(entry);
    }
}

int adsp_vqm_common_set_param()
{
    // -1 stands for a missing library, so that voice_vqm_first_init treats it like a library that
    // refuses.
    return g_vqminfo.adsp_vqm_common_set_param != nullptr ? g_vqminfo.adsp_vqm_common_set_param() : -1;
}

intptr_t set_timer_for_bigdata(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e, intptr_t f)
{
    return g_vqminfo.set_timer_for_bigdata != nullptr ? g_vqminfo.set_timer_for_bigdata(a, b, c, d, e, f) : 0;
}

intptr_t get_timer_for_bigdata(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e, intptr_t f)
{
    return g_vqminfo.get_timer_for_bigdata != nullptr ? g_vqminfo.get_timer_for_bigdata(a, b, c, d, e, f) : 0;
}

void set_voip_handle(void* handle)
{
    if (g_vqminfo.set_voip_handle != nullptr) {
        g_vqminfo.set_voip_handle(handle);
    }
}

void* get_voip_handle()
{
    return g_vqminfo.get_voip_handle != nullptr ? g_vqminfo.get_voip_handle() : nullptr;
}

}  // extern "C"

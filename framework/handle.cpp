// Create and release. The first handle reads the shared configuration, the last
// one gives it back; a second create on the same host variable only counts.
#include "framework/handle.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "framework/base/log.h"
#include "framework/settings/nv_store.h"
#include "framework/settings/shared_config.h"

namespace {

// Makes and frees the handles that carry one or both directions of a call. The exported create and
// release functions take the lock and pass on to the internal ones, which keep two kinds of count:
// use_count per direction inside a handle, and g_voip_handle_count for live handles. A create
// joins the handle found in the host's variable or builds a new one, undoing earlier steps when
// one fails. A release ends its direction when that count reaches zero and frees the handle once
// both are zero.
constexpr const char* kTag = "talkwell";

constexpr int32_t kMaxAlgoBytes = 20 * 1024 * 1024;
constexpr size_t kDefaultNvBytes = kVqeParamBytes;

// A field of the version record as text: it may be full and have no terminator.
struct VersionText {
    char text[sizeof VqeVersion::version + 1];
    explicit VersionText(const char (&field)[sizeof VqeVersion::version])
    {
        std::memcpy(text, field, sizeof field);
        text[sizeof field] = '\0';
    }
};

// A failed query is reported but doesn't stop the create: handle.version keeps the null it got
// from calloc, so readers must expect null.
void algo_get_version(algo_handle_t& handle)
{
    const void* version = nullptr;
    const int32_t ret = AudioVqeVoiceGetVersion(&version);
    if (ret != 0 || version == nullptr) {
        voice_3a_report_dmd(1, kFaultVersion, 0, static_cast<uint32_t>(ret), __LINE__);
        LOG_ERROR(kTag, "VOIP_VoiceGetVersion error: %{public}d", ret);
        return;
    }
    handle.version = static_cast<const VqeVersion*>(version);
    LOG_INFO(kTag, "Verion: %{public}s, release time: %{public}s", VersionText(handle.version->version).text,
             VersionText(handle.version->releaseTime).text);
}

// Has to run before the sizes reach calloc, where a negative int32_t cast to size_t would ask for
// a huge block. Accepted are 1 to 20971520 bytes; upSize and downSize aren't checked, as they are
// just logged.
bool algo_mem_size_invalid(const VqeMemSize& size)
{
    const auto valid = [](int32_t bytes) { return bytes >= 1 && bytes <= kMaxAlgoBytes; };
    if (valid(size.chanSize) && valid(size.scratchSize)) {
        return false;
    }
    LOG_ERROR(kTag, "Invalid mem size chanSize: %{public}d, scratchSize: %{public}d", size.chanSize, size.scratchSize);
    return true;
}

// Clears the host's variable too, because the next create reads it to decide whether there is a
// handle to join.
void discard_handle(void** handle_ptr)
{
    std::free(*handle_ptr);
    *handle_ptr = nullptr;
}

void start_monitor(algo_handle_t* handle, uint32_t direction)
{
    voice_vqm_first_init(&g_vqm_init, sizeof g_vqm_init);
    if (direction == kUplink) {
        set_voip_handle(handle);
        qcom_mvm_cmd_proc(kUplink, 0);
        init_micblk_param();
        vqm_tx_mic_init(nullptr);
        vqm_tx_codecin_init(nullptr);
    } else {
        qcom_mvm_cmd_proc(kDownlink, 0);
        vqm_rx_codecout_init(nullptr);
        vqm_rx_spkout_init(nullptr);
    }
}

void stop_monitor(uint32_t direction)
{
    adsp_voice_dfx_set_callback(g_vqm_init.command_entry);
    qcom_mvm_cmd_proc(static_cast<int>(direction), 1);
    adsp_voice_dfx_set_callback(nullptr);
    if (direction == kUplink) {
        vqm_tx_mic_deinit(nullptr);
        vqm_tx_codecin_deinit(nullptr);
    } else {
        vqm_rx_codecout_deinit(nullptr);
        vqm_rx_spkout_deinit(nullptr);
    }
    // The size says that this isn't the whole record, so the library stays loaded: the other direction may still
    // use it. The uplink's last release closes it.
    voice_vqm_deinit(&g_vqm_init, 8);
}

// `function` is the operation in whose name the lines are logged.
int32_t create_or_share(void** handle_ptr, uint32_t direction, const char* function)
{
    const int32_t refused = algo_create_pre_check(handle_ptr, direction);
    if (refused != 0) {
        return refused;
    }
    // The variable must hold null or a handle made here, since its state is read at once. Joining
    // raises the count of one direction and leaves g_voip_handle_count alone: an uplink handle
    // joined by a downlink stands at 1/1 and is freed after both releases.
    if (auto* handle = static_cast<algo_handle_t*>(*handle_ptr); handle != nullptr) {
        if (handle->state >= kStateCreated) {
            ++handle->use_count[direction];
            if (direction == kUplink) {
                g_uplink_handle = handle;
            }
            md_fade_init(&handle->md_fade[direction]);
            LOG_LINE(kPhoneLogInfo, nullptr, function,
                     "handle created yet. use count ul/dl: %{public}d/%{public}d, dir: %{public}s",
                     handle->use_count[kUplink], handle->use_count[kDownlink], direction_name(direction));
            return 0;
        }
        discard_handle(handle_ptr);
    }

    int32_t ret = create_handle(handle_ptr);
    if (ret != 0) {
        return ret;
    }
    auto* handle = static_cast<algo_handle_t*>(*handle_ptr);
    // Set before algo_init, which uses it to choose between the uplink's and the downlink's size
    // query.
    handle->is_uplink = direction == kUplink;
    ret = algo_init(handle);
    if (ret != 0) {
        discard_handle(handle_ptr);
        return ret;
    }
    ret = alloc_buffer_for_nv(handle);
    if (ret != 0) {
        // From here on the handle owns the algorithm buffers, so they go before the struct that
        // points to them.
        algo_init_buf_free(handle);
        discard_handle(handle_ptr);
        return ret;
    }
    algo_create_last_init(handle, direction);

    // The global pointers are set after the last step that can fail, so a failed create never
    // leaves one of them pointing at freed memory.
    g_handle = handle;
    (direction == kUplink ? g_uplink_handle : g_handle1) = handle;
    ++g_voip_handle_count;
    LOG_LINE(kPhoneLogInfo, nullptr, function, "use count ul/dl: %{public}d/%{public}d, dir: %{public}s -",
             handle->use_count[kUplink], handle->use_count[kDownlink], direction_name(direction));
    start_monitor(handle, direction);
    return 0;
}

int32_t create(void** handle_ptr, uint32_t direction, const char* function)
{
    // The shared settings must be there first: the pre-check asks them for the supported devices.
    if (g_voip_handle_count == 0) {
        voip_init();
    }
    const int32_t ret = create_or_share(handle_ptr, direction, function);
    // After a failed first create there is no handle whose release could give the settings back.
    // With another handle alive the count is at least 1 and they stay.
    if (ret != 0 && g_voip_handle_count == 0) {
        voip_deinit();
    }
    return ret;
}

// Runs when the last user of a direction leaves, while the other direction may go on with the same
// handle. It therefore resets just this direction's streams, resampler, adaptor and frame counts.
void end_direction(algo_handle_t* handle, uint32_t direction)
{
    const bool is_uplink = direction == kUplink;
    md_fade_deinit(&handle->md_fade[direction]);
    clear_pcm_config(handle, is_uplink);
    voip_release_resampler(handle, is_uplink);
    destroy_adaptor(handle, direction);
    handle->last_frames[direction] = 0;
    if (is_uplink) {
        handle->last_ref_frames = 0;
        mc_show_mic_err_info(handle);
    } else {
        LOG_DEBUG(nullptr, "clear md mode");
        g_resident_info.md_mode = -1;
    }
}

// Nobody may find the handle any more once it is freed, whichever direction made or used it.
void forget_handle(const algo_handle_t* handle, uint32_t direction)
{
    // The released direction's pointer is cleared whatever it names, the others when they name
    // this handle. Freeing a downlink handle that was created last also leaves g_handle null, even
    // while an uplink handle lives.
    if (direction == kUplink || g_handle == handle) {
        g_handle = nullptr;
    }
    if (direction == kDownlink || g_handle1 == handle) {
        g_handle1 = nullptr;
    }
    if (g_uplink_handle == handle) {
        g_uplink_handle = nullptr;
    }
    if (direction == kUplink || get_voip_handle() == handle) {
        set_voip_handle(nullptr);
    }
}

void free_handle(algo_handle_t* handle, uint32_t direction)
{
    // The monitor stops and the global pointers go before any memory is freed, so neither is left
    // with a dead handle.
    stop_monitor(direction);
    forget_handle(handle, direction);
    tuner_info_deinit(handle);
    statis_info_deinit(handle);
    dump_deinit(handle);
    // One handle may have served both directions.
    for (const uint32_t d : {kUplink, kDownlink}) {
        voip_release_resampler(handle, d == kUplink);
        // The released direction has been through end_direction already; destroy_adaptor passes
        // over the null that this left.
        destroy_adaptor(handle, d);
        md_fade_deinit(&handle->md_fade[d]);
    }
    std::free(handle->nv_params);
    algo_init_buf_free(handle);
    transform_info_free(handle);
    std::free(handle);
    if (direction == kUplink) {
        kyr_closelibrary();
    }
}

// Returns 0 in all cases, also for a null handle or a direction without users; these two are
// logged and change nothing.
int32_t release(void* vhandle, uint32_t direction, const char* function)
{
    if (vhandle == nullptr) {
        LOG_LINE(kPhoneLogError, nullptr, function, "handle is nullptr");
        return 0;
    }
    auto* handle = static_cast<algo_handle_t*>(vhandle);
    // Keeps the count from going below zero, where a later create would bring it to 0 rather than
    // 1.
    if (handle->use_count[direction] <= 0) {
        LOG_LINE(kPhoneLogError, nullptr, function, "no user of the direction. use count ul/dl: %{public}d/%{public}d",
                 handle->use_count[kUplink], handle->use_count[kDownlink]);
        return 0;
    }
    --handle->use_count[direction];
    LOG_LINE(kPhoneLogInfo, nullptr, function, "voip algo use count ul/dl: %{public}d/%{public}d, dir: %{public}s",
             handle->use_count[kUplink], handle->use_count[kDownlink], direction_name(direction));
    if (handle->use_count[direction] == 0) {
        end_direction(handle, direction);
    }
    // Must come before free_handle, since the statistics lie inside the handle.
    statis_info_print(&handle->statis, direction);
    if (handle->use_count[kUplink] > 0 || handle->use_count[kDownlink] > 0) {
        return 0;
    }
    free_handle(handle, direction);
    LOG_LINE(kPhoneLogInfo, nullptr, function, "Released voip algo handle");
    if (--g_voip_handle_count == 0) {
        voip_deinit();
    }
    return 0;
}

}  // namespace

// A std::mutex can't be taken twice by one thread, so code that runs under it must not call the
// exported create or release functions.
std::mutex g_voip_lock;

extern "C" {

// These start as null and the count as 0, which makes the very first create read the shared
// settings.
algo_handle_t* g_handle;
algo_handle_t* g_handle1;
algo_handle_t* g_uplink_handle;
uint32_t g_voip_handle_count;

void voip_lock()
{
    g_voip_lock.lock();
}

void voip_unlock()
{
    g_voip_lock.unlock();
}

int32_t voip_algo_uplink_create(void** handle)
{
    const VoipLock lock;
    return create(handle, kUplink, __func__);
}

int32_t voip_algo_downlink_create(void** handle)
{
    // One line before the lock and one after it: a "+" without its "++" in the log means that the
    // call is still waiting.
    LOG_INFO(nullptr, "+");
    const VoipLock lock;
    LOG_INFO(nullptr, "++");
    return create(handle, kDownlink, __func__);
}

int32_t voip_algo_uplink_release(void* handle)
{
    const VoipLock lock;
    return release(handle, kUplink, __func__);
}

int32_t voip_algo_downlink_release(void* handle)
{
    LOG_INFO(nullptr, "-");
    const VoipLock lock;
    LOG_INFO(nullptr, "--");
    return release(handle, kDownlink, __func__);
}

int32_t algo_create_pre_check(void** handle, uint32_t direction)
{
    if (handle == nullptr) {
        LOG_ERROR(kTag, "rvhandle is nullptr");
        return -EINVAL;
    }
    // Callers index use_count and md_fade with the direction right after this check.
    if (direction >= kDirections) {
        LOG_ERROR(kTag, "invalid voip direction: %{public}d", direction);
        return -EINVAL;
    }
    uint32_t device_count = 0;
    get_ap_algo_supported_devices(&device_count);
    if (device_count == 0) {
        LOG_INFO(kTag, "none device supported by voip algo in AP");
        return -EOPNOTSUPP;
    }
    return 0;
}

// The zeros matter: state starts as kStateNone, the counts at 0 and the buffers as null, which the
// clean-up functions can pass to free.
int32_t create_handle(void** handle)
{
    *handle = std::calloc(1, sizeof(algo_handle_t));
    if (*handle == nullptr) {
        LOG_ERROR(kTag, "malloc for algo_handle_t error: %{public}d", errno);
        return -ENOMEM;
    }
    return 0;
}

int32_t algo_init(algo_handle_t* handle)
{
    algo_get_version(*handle);

    VqeMemSize size = {};
    const int32_t ret = handle->is_uplink ? AudioVqeVoiceUpGetUpSize(&size) : AudioVqeVoiceDownGetDownSize(&size);
    if (ret != 0) {
        voice_3a_report_dmd(1, kFaultMemSize, 0, static_cast<uint32_t>(ret), __LINE__);
        LOG_ERROR(kTag, "AudioVqeVoiceGetSize error: ret: %{public}d", ret);
        return ret;
    }
    if (algo_mem_size_invalid(size)) {
        return -EINVAL;
    }
    handle->mem_size = size;

    handle->algo_mem = std::calloc(1, static_cast<size_t>(size.chanSize));
    if (handle->algo_mem == nullptr) {
        // errno is saved first, because the report and the log call may overwrite it.
        const int error = errno;
        voice_3a_report_dmd(1, kFaultMalloc, 0, static_cast<uint32_t>(error), __LINE__);
        LOG_ERROR(kTag, "malloc for handle error: %{public}d", error);
        return -ENOMEM;
    }
    LOG_DEBUG(kTag,
              "chanSize: %{public}d, upSize: %{public}d, downSize:%{public}d, "
              "scratchSize: %{public}d",
              size.chanSize, size.upSize, size.downSize, size.scratchSize);

    handle->scratch = std::calloc(1, static_cast<size_t>(size.scratchSize));
    if (handle->scratch == nullptr) {
        const int error = errno;
        voice_3a_report_dmd(1, kFaultMalloc, 0, static_cast<uint32_t>(error), __LINE__);
        LOG_ERROR(kTag, "malloc for scratch error: %{public}d", error);
        // When algo_init fails, the caller discards just the struct, so the block taken above must
        // be given back here.
        std::free(handle->algo_mem);
        handle->algo_mem = nullptr;
        return -ENOMEM;
    }
    // Comes last, as nothing after it can fail here; later on algo_init_buf_free gives the
    // parameters back.
    get_voip_bin_params(&handle->bin_params);
    return 0;
}

int32_t alloc_buffer_for_nv(algo_handle_t* handle)
{
    size_t bytes = get_voip_one_nv_bytes();
    if (bytes > kDefaultNvBytes) {
        LOG_ERROR(kTag, "get invalid nv bytes(%{public}zu)! Use the defualt bytes(%{public}d)", bytes,
                  static_cast<int>(kDefaultNvBytes));
    } else {
        bytes = kDefaultNvBytes;
    }
    handle->nv_params = std::calloc(1, bytes);
    if (handle->nv_params == nullptr) {
        LOG_ERROR(kTag, "malloc for nv failed");
        return -ENOMEM;
    }
    // Stored once the buffer exists, so nv_bytes never names a size without memory behind it.
    handle->nv_bytes = bytes;
    return 0;
}

void algo_init_buf_free(algo_handle_t* handle)
{
    // Buffers not yet allocated are null, which free ignores, and clearing each pointer makes a
    // second call harmless.
    for (void** buffer : {&handle->algo_buf_head, &handle->scratch, &handle->algo_mem}) {
        std::free(*buffer);
        *buffer = nullptr;
    }
    free_voip_bin_params(&handle->bin_params);
}

void algo_create_last_init(algo_handle_t* handle, uint32_t direction)
{
    handle->debug_mask = get_voip_algo_debug_prop();
    LOG_DEBUG(kTag, "debug mask: 0x%{public}llx", static_cast<unsigned long long>(handle->debug_mask));
    dump_init(handle);
    statis_info_init(handle);
    tuner_info_init(handle);

    int16_t gains_db[kDirections] = {};
    get_ap_algo_bypass_gain(gains_db, kDirections);
    const bool wanted[kDirections] = {g_resident_info.ul_bypass != 0, g_resident_info.dl_bypass != 0};
    // Both directions are filled in, although one is being created, because a later create that
    // joins this handle doesn't come through here. With ul_bypass 1 and dl_bypass 0, the uplink
    // starts with kBypassRequested and the downlink with 0, each with its own gain.
    for (const uint32_t d : {kUplink, kDownlink}) {
        handle->bypass[d] = {wanted[d] ? static_cast<uint32_t>(kBypassRequested) : 0, gains_db[d]};
    }

    mc_init(&handle->mic_check);
    md_fade_init(&handle->md_fade[direction]);
    ++handle->use_count[direction];
    // From this state on, a create that finds the handle in the host's variable joins it instead
    // of discarding it.
    handle->state = kStateCreated;
    handle->device = 0;
    handle->resident = &g_resident_info;
}

void clear_pcm_config(algo_handle_t* handle, bool is_uplink)
{
    const StreamRange types = stream_range(is_uplink);
    // types.end is one past the last stream of this direction, so the other direction's formats
    // stay.
    for (int type = types.first; type < types.end; ++type) {
        handle->pcm_config[type] = {};
    }
}

void destroy_adaptor(algo_handle_t* handle, uint32_t direction)
{
    if (handle->adaptor[direction] != nullptr) {
        algo_adaptor_destroy(handle->adaptor[direction], direction == kUplink);
        // Cleared because the release of a handle can come here twice for one direction.
        handle->adaptor[direction] = nullptr;
    }
}

}  // extern "C"

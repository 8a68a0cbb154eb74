// The recordings: their names, their files, and the budget that they share with
// those of earlier calls.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <span>

#include "boundscheck/bounded.h"
#include "framework/base/clock.h"
#include "framework/base/log.h"
#include "framework/diagnostics/diagnostics.h"
#include "framework/handle.h"

namespace {

constexpr const char* kTag = "talkwell_assist";
constexpr const char* kFolder = "/data/vendor/log/audio_logs/audio_hook/voip";
constexpr size_t kPathBytes = sizeof(dump_hist_t::path);
constexpr size_t kTimeBytes = 16;

constexpr uint32_t kHeaderMagic = 0xBEAF;

// Leads the recordings of the algorithm side.
struct DumpHeader {
    uint32_t magic;
    uint32_t rate;
    uint32_t channels;
    uint32_t format;  // PcmFormat
    uint32_t ms_per_frame;
};
static_assert(sizeof(DumpHeader) == 20);

bool is_headed(uint32_t point)
{
    return point >= kDumpAlgoUplinkIn;
}

uint64_t read_number_property(const char* key, const char* default_value)
{
    char value[kPhonePropertySize] = {};
    property_get(key, value, default_value);
    return std::strtoull(value, nullptr, 0);
}

// Byte counts stop at their highest value.
uint32_t limited(uint64_t bytes)
{
    return static_cast<uint32_t>(std::min<uint64_t>(bytes, UINT32_MAX));
}

int dump_file_filter(const struct dirent* entry)
{
    return entry->d_type == DT_REG && std::strstr(entry->d_name, "voip_") != nullptr ? 1 : 0;
}

// The names of earlier recordings, as scandir gives them.
struct Listing {
    Listing() = default;
    Listing(const Listing&) = delete;
    Listing& operator=(const Listing&) = delete;
    ~Listing()
    {
        for (int i = 0; i < count; ++i) {
            std::free(entries[i]);
        }
        std::free(entries);
    }
    std::span<dirent*> all() const { return {entries, static_cast<size_t>(std::max(count, 0))}; }

    dirent** entries = nullptr;
    int count = 0;
};

// Whether the other direction is writing this recording. It is neither old nor in the way then.
bool is_in_use(const char* path)
{
    struct stat status = {};
    if (phone_stat(path, &status) != 0) {
        return false;
    }
    for (const algo_handle_t* handle : {g_uplink_handle, g_handle1}) {
        for (uint32_t point = 0; handle != nullptr && point < kDumpPoints; ++point) {
            struct stat open = {};
            FILE* file = handle->dump.fps[point];
            if (file != nullptr && fstat(fileno(file), &open) == 0 && open.st_dev == status.st_dev &&
                open.st_ino == status.st_ino) {
                return true;
            }
        }
    }
    return false;
}

bool build_path(char (&path)[kPathBytes], const char* name)
{
    if (sprintf_s(path, sizeof(path), "%s/%s", kFolder, name) < 0) {
        LOG_LINE(kPhoneLogError, kTag, "dump_init", "sprintf_s for '%{public}s' error", name);
        return false;
    }
    return true;
}

void remove_earlier_files(const Listing& files)
{
    for (const dirent* file : files.all()) {
        char path[kPathBytes];
        if (build_path(path, file->d_name) && !is_in_use(path)) {
            phone_remove(path);
        }
    }
}

void count_earlier_files(dump_state_t& dump, const Listing& files)
{
    if (files.count == 0) {
        return;
    }
    dump.hist_name_bytes = static_cast<dump_hist_t*>(std::calloc(files.all().size(), sizeof(dump_hist_t)));
    if (dump.hist_name_bytes == nullptr) {
        LOG_LINE(kPhoneLogError, kTag, "dump_init", "malloc for dfi->hist_name_bytes error");
        return;
    }
    for (const dirent* file : files.all()) {
        dump_hist_t& entry = dump.hist_name_bytes[dump.hist_num];
        struct stat status = {};
        const bool has_path = build_path(entry.path, file->d_name);
        if (has_path && is_in_use(entry.path)) {
            continue;
        }
        ++dump.hist_num;
        if (!has_path) {
            continue;
        }
        if (phone_stat(entry.path, &status) != 0) {
            LOG_LINE(kPhoneLogError, kTag, "dump_init", "stat '%{public}s' error: %{public}d", entry.path, errno);
            continue;
        }
        entry.bytes = limited(static_cast<uint64_t>(status.st_size));
        dump.dump_bytes_total = limited(uint64_t{dump.dump_bytes_total} + entry.bytes);
    }
}

void open_file(dump_state_t& dump, const char* path, uint32_t point, const char* function)
{
    dump.fps[point] = phone_fopen(path, "wb");
    if (dump.fps[point] == nullptr) {
        const int error = errno;
        LOG_LINE(kPhoneLogError, kTag, function,
                 "fopen for '%{public}s' failed! errno: %{public}d. dump type: %{public}u", path, error, point);
        return;
    }
    LOG_LINE(kPhoneLogDebug, kTag, function, "open '%{public}s' success. dump type: %{public}u", path, point);
}

// Earlier recordings make room, the oldest first; returns what the rest comes to.
uint64_t remove_history(dump_state_t& dump, uint64_t total)
{
    while (total > dump.dump_threshold && dump.hist_index < dump.hist_num) {
        const dump_hist_t& file = dump.hist_name_bytes[dump.hist_index];
        LOG_LINE(kPhoneLogDebug, kTag, "dump_data",
                 "i: %{public}d, exceed threshold, gap: %{public}u, removing %{public}u bytes, '%{public}s'",
                 static_cast<int>(dump.hist_index), limited(total - dump.dump_threshold), file.bytes, file.path);
        // The other direction counts the same earlier recordings and may have removed this one.
        if (phone_remove(file.path) == 0 || errno == ENOENT) {
            total -= std::min<uint64_t>(total, file.bytes);
        } else {
            LOG_LINE(kPhoneLogWarn, kTag, "dump_data", "remove '%{public}s' failed, bytes: %{public}u", file.path,
                     file.bytes);
            dump.dump_bytes_reserved = limited(uint64_t{dump.dump_bytes_reserved} + file.bytes);
        }
        ++dump.hist_index;
    }
    return total;
}

// The open recordings are written over from their start.
void rewind_files(dump_state_t& dump)
{
    for (uint32_t point = 0; point < kDumpPoints; ++point) {
        if (dump.fps[point] != nullptr) {
            std::fseek(dump.fps[point], is_headed(point) ? sizeof(DumpHeader) : 0, SEEK_SET);
        }
    }
}

void keep_budget(dump_state_t& dump, size_t bytes)
{
    uint64_t total = uint64_t{dump.dump_bytes_total} + bytes;
    if (total > dump.dump_threshold) {
        LOG_LINE(kPhoneLogDebug, kTag, "dump_data",
                 "exceed gap: %{public}d, threshold/remain/new %{public}u/%{public}u/%{public}zu",
                 static_cast<int>(limited(total - dump.dump_threshold)), dump.dump_threshold, dump.dump_bytes_reserved,
                 bytes);
        total = remove_history(dump, total);
    }
    if (total > dump.dump_threshold) {
        LOG_LINE(kPhoneLogDebug, kTag, "dump_data",
                 "No history dump and overrun, write at the start. gap/remain: %u/%u",
                 limited(total - dump.dump_threshold), dump.dump_bytes_reserved);
        rewind_files(dump);
        total = uint64_t{dump.dump_bytes_reserved} + bytes;
    }
    dump.dump_bytes_total = limited(total);
}

}  // namespace

extern "C" {

const char* const g_dump_name[kDumpPoints] = {"voip_nca_ui", "voip_nca_uo", "voip_nca_ur", "voip_nca_di",
                                              "voip_nca_do", "voip_cta_ui", "voip_cta_uo", "voip_cta_ur",
                                              "voip_cta_di", "voip_cta_do"};

uint64_t get_voip_algo_debug_prop(void)
{
    return read_number_property("voip.algo.debug", "0");
}

void dump_init(algo_handle_t* handle)
{
    if (handle == nullptr) {
        return;
    }
    dump_state_t& dump = handle->dump;
    dump.dump_mask = static_cast<uint32_t>(handle->debug_mask);
    const uint64_t threshold = read_number_property("voip.dump.threshold", "0x40000000");
    dump.dump_threshold = static_cast<uint32_t>(threshold);
    dump.dump_single = (threshold >> 32) & 1;

    if (phone_access(kFolder, F_OK) != 0 && phone_mkdir(kFolder, 0775) != 0) {
        LOG_ERROR(kTag, "mkdir '%{public}s' error: %{public}d", kFolder, errno);
        return;
    }
    Listing files;
    files.count = phone_scandir(kFolder, &files.entries, dump_file_filter, alphasort);
    if (files.count < 0) {
        LOG_ERROR(kTag, "scandir '%{public}s' error: %{public}d", kFolder, errno);
        return;
    }
    if (dump.dump_single != 0) {
        remove_earlier_files(files);
    } else {
        count_earlier_files(dump, files);
    }
    LOG_DEBUG(kTag,
              "file num: %{public}d, bytes total/threshold: %{public}u/%{public}u,         dump_single: %{public}u",
              static_cast<int>(dump.hist_num), dump.dump_bytes_total, dump.dump_threshold,
              static_cast<uint32_t>(dump.dump_single));
}

void open_nca_dump_files_direct(algo_handle_t* handle, bool is_uplink)
{
    dump_state_t& dump = handle->dump;
    const StreamRange types = stream_range(is_uplink);
    for (int type = types.first; type < types.end; ++type) {
        const auto point = static_cast<uint32_t>(type);
        if ((dump.dump_mask >> point & 1) == 0 || dump.fps[point] != nullptr) {
            continue;
        }
        const pcm_config_t& pcm = handle->pcm_config[type];
        char time[kTimeBytes] = {};
        char path[kPathBytes];
        str_localtime(time, sizeof(time));
        if (sprintf_s(path, sizeof(path), "%s/%s_%u_%s_%u.%uch.%ubit.pcm", kFolder, time, point, g_dump_name[point],
                      pcm.rate, pcm.channels, alsa_pcm_format_to_bits(pcm.format)) < 0) {
            LOG_ERROR(kTag, "sprintf_s for '%{public}s' error", g_dump_name[point]);
            continue;
        }
        open_file(dump, path, point, __func__);
    }
}

void open_cta_dump_files(algo_handle_t* handle, const VqeSysConfig* config)
{
    if (std::equal(std::begin(config->channels), std::end(config->channels), handle->algo_config.channels)) {
        return;
    }
    dump_state_t& dump = handle->dump;
    for (uint32_t point = kDumpAlgoUplinkIn; point < kDumpPoints; ++point) {
        if ((dump.dump_mask >> point & 1) == 0) {
            continue;
        }
        char time[kTimeBytes] = {};
        char path[kPathBytes];
        str_localtime(time, sizeof(time));
        const int ret = sprintf_s(path, sizeof(path), "%s/%s_%u_%s_0x%x.bin", kFolder, time, point, g_dump_name[point],
                                  handle->device);
        if (ret < 0) {
            LOG_ERROR(kTag, "sprintf_s for '%{public}s' error: %{public}d", g_dump_name[point], ret);
            continue;
        }
        if (dump.fps[point] != nullptr) {
            std::fclose(dump.fps[point]);
            dump.fps[point] = nullptr;
        }
        // The other direction's handle may have begun a file of this name within the same second. What it records
        // must stay; a file of this handle's own sound replaces one that can only be empty.
        const uint32_t direction = point < kDumpAlgoDownlinkIn ? kUplink : kDownlink;
        if (handle->use_count[direction] == 0 && is_in_use(path)) {
            continue;
        }
        open_file(dump, path, point, __func__);
        if (dump.fps[point] == nullptr) {
            continue;
        }
        const DumpHeader header = {kHeaderMagic, config->rate, config->channels[point - kDumpAlgoUplinkIn], kPcm16,
                                   config->msPerFrame};
        const size_t written = std::fwrite(&header, 1, sizeof(header), dump.fps[point]);
        std::fflush(dump.fps[point]);  // not later, over a header of the other handle
        if (written != sizeof(header)) {
            LOG_ERROR(kTag, "write cta dump %{public}d error: %{public}d, ret/bytes: %{public}zu/%{public}zu",
                      static_cast<int>(point), errno, written, sizeof(header));
        }
        dump.dump_bytes_reserved = limited(uint64_t{dump.dump_bytes_reserved} + sizeof(header));
    }
}

void dump_data(algo_handle_t* handle, const byte_buffer_t* buffer, size_t bytes, uint32_t point)
{
    if (handle == nullptr || buffer == nullptr || buffer->data == nullptr || point >= kDumpPoints ||
        bytes > buffer->bytes) {
        LOG_ERROR(kTag, "invalid input");
        return;
    }
    dump_state_t& dump = handle->dump;
    if ((dump.dump_mask >> point & 1) == 0) {
        return;
    }
    keep_budget(dump, bytes);
    if (dump.fps[point] == nullptr) {
        return;
    }
    const size_t written = std::fwrite(buffer->data, 1, bytes, dump.fps[point]);
    if (written != bytes) {
        LOG_ERROR(kTag, "write error: %{public}d, ret/bytes: %{public}zu/%{public}zu. type: %{public}d", errno, written,
                  bytes, static_cast<int>(point));
    }
}

void close_dump_files(algo_handle_t* handle)
{
    for (uint32_t point = 0; point < kDumpPoints; ++point) {
        FILE*& file = handle->dump.fps[point];
        if (file != nullptr) {
            LOG_DEBUG(kTag, "fps[%u]: not null", point);
            std::fclose(file);
            file = nullptr;
        }
    }
}

void dump_deinit(algo_handle_t* handle)
{
    close_dump_files(handle);
    std::free(handle->dump.hist_name_bytes);
    handle->dump.hist_name_bytes = nullptr;
    handle->dump.hist_index = handle->dump.hist_num = 0;
}

}  // extern "C"

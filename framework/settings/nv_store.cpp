/*
 * Keeps the phone's tuning sets in memory and hands them out by id, and loads the weight files
 * that some processing stages need. voip_nv_parameters_init parses the XML into the global
 * param_info, one flat buffer of equally long sets plus a map from id to position. Lookups return
 * pointers into that buffer, so they hold until voip_nv_parameters_deinit frees it. Weights live
 * apart, in a struct of the caller's; where one could not be loaded, drop_stages_without_weights
 * adapts a parameter set to do without it.
 */
#include "framework/settings/nv_store.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "framework/base/log.h"
#include "framework/base/malloc_ptr.h"
#include "framework/base/xml_reader.h"
#include "framework/settings/config_files.h"
#include "framework/settings/value_list.h"

namespace {

constexpr const char* kTag = "voip_process_params";
constexpr const char* kDefaultFile = "/chip_prod/etc/audio/voip/voip_default.xml";
constexpr size_t kPathBytes = 256;

constexpr int kDefaultSetValues = 512;
constexpr size_t kIdValues = 2;  // in front of a set's parameters
// Stands in a set's first value in place of its id, so that get_voip_nv_parameters finds no match
// and refuses the set.
constexpr uint16_t kBadSet = 0xFFFF;
constexpr size_t kSetValueDigits = 6;  // "0xFFFF"
// A set may end early: with its record, or with its last value that isn't 0. One that
// lacks no more than this has lost them in somebody's editor.
constexpr size_t kLostValuesMax = 8;
// Far above any tuned store: a mistyped length must not take all of the phone's memory.
constexpr size_t kMaxStoreBytes = size_t{64} << 20;

// One row ties a member of VqeBinParams to its file and the size it must have. Loading, freeing
// and dropping stages all walk this table, so a new weight file needs a row here and nothing in
// those loops.
constexpr struct WeightFile {
    void* VqeBinParams::*weights;
    const char* name;
    const char* path;
    size_t bytes;
} kWeightFiles[] = {
    {&VqeBinParams::musicDetection, "MD", "/chip_prod/etc/audio/voip/voip_md.prm", 673'412},
    {&VqeBinParams::residualEcho, "AIRES", "/chip_prod/etc/audio/voip/voip_aires.prm", 843'012},
    {&VqeBinParams::noiseReduction, "NNNR", "/chip_prod/etc/audio/voip/voip_nnnr.prm", 2'035'064},
};

// The distance between two sets, in values: 512 parameters make 514, which is 1028 bytes.
size_t set_stride(const nv_param_info_t& info)
{
    return info.n + kIdValues;
}

// Decodes one set's text. False when the set can't be used.
bool read_set(const char* text, int nvid, size_t n, uint16_t* parameters)
{
    value_list_t list = open_value_list(text, kSetValueDigits);
    for (size_t count = 0;; count++) {
        uint32_t value = 0;
        switch (next_value(list, &value)) {
            case ListItem::kEnd:
                // With 512 expected, 505 values lack 7 and bring the warning; 500 lack 12 and pass
                // as a set that ends early. Either way the rest stays 0 from the cleared buffer.
                if (count < n && n - count <= kLostValuesMax) {
                    LOG_WARN(kTag,
                             "nvid(%{public}d) has %{public}zu of %{public}zu values: those behind a missing one are "
                             "in the wrong place",
                             nvid, count, n);
                }
                return true;
            case ListItem::kTooLong:
                // Counts from the start of the stored set, so the two id values in front are
                // added.
                LOG_ERROR(kTag, "voip algo value of index(%{public}zu) is over 0xFFFF", count + kIdValues);
                return false;
            case ListItem::kValue:
                // Comes before the store, because one value more would overwrite the id of the
                // next set.
                if (count == n) {
                    LOG_ERROR(kTag, "parameters count of nvid(%{public}d) is greater than %{public}zu", nvid,
                              n + kIdValues);
                    return false;
                }
                // Too large a value doesn't spoil the set: 12345 is stored as 2345, with a
                // warning.
                if (value > 0xFFFF) {
                    LOG_WARN(kTag,
                             "nvid(%{public}d) has the value %{public}X, which counts as %{public}04X: values are "
                             "hexadecimal, up to FFFF",
                             nvid, value, value & 0xFFFF);
                }
                parameters[count] = static_cast<uint16_t>(value);
        }
    }
}

// Walks the file's sets: counts them, or stores them when `store` is given.
int nv_param_parse_core(audio_utils_lib_t* lib, audio_utils_doc_t* doc, nv_param_info_t* store, uint16_t* count)
{
    uint16_t index = 0;
    while (lib->next(doc, "-TNV") == 0) {
        int nvid = 0;
        if (lib->get_int(doc, "ID", &nvid) < 0) {
            LOG_ERROR(kTag, "the node has no id");
            return -EINVAL;
        }
        // The cast turns negative ids into very large numbers, so one comparison covers both ends
        // of the range.
        if (static_cast<uint32_t>(nvid) >= NVID_MAX) {
            LOG_ERROR(kTag, "the nvid id(%{public}d) is invalid", nvid);
            return -EINVAL;
        }
        char* text = nullptr;
        int length = 0;
        if (lib->get_text(doc, "PARAM_VALUE", &text, &length) < 0 || text == nullptr) {
            LOG_ERROR(kTag, "the node has no value");
            return -EINVAL;
        }
        const malloc_ptr<char> owner(text);
        // The buffer was sized by the counting pass; the comparison keeps the second pass inside
        // it even if it should meet more sets.
        if (store != nullptr && index < store->count) {
            uint16_t* set = store->buffer + index * set_stride(*store);
            const bool good = read_set(text, nvid, store->n, set + kIdValues);
            // A set that could not be read keeps its place and its map entry, so the positions of
            // the others don't shift. A lookup then finds the entry but sees the mark and returns
            // null.
            set[0] = set[1] = good ? static_cast<uint16_t>(nvid) : kBadSet;
            store->ni_map[index] = {static_cast<uint32_t>(nvid), index};
        }
        // Reaching NVID_MAX is already an error, so a file may hold at most NVID_MAX - 1 sets.
        if (++index == NVID_MAX) {
            LOG_ERROR(kTag, "parsed nv_num(%{public}u) >= NVID_MAX(%{public}u)", unsigned{index}, NVID_MAX);
            return -EINVAL;
        }
    }
    if (count != nullptr) {
        *count = index;
    }
    return 0;
}

// Falls back to 512 when the node or its value is missing or negative. 0 is accepted as it stands.
size_t read_set_length(audio_utils_lib_t* lib, audio_utils_doc_t* doc)
{
    int length = 0;
    if (lib->find(doc, "-TNV_LENGTH") != 0) {
        LOG_WARN(kTag, "No node of NV_LENGTH, use the default length(%{public}d)", kDefaultSetValues);
        return kDefaultSetValues;
    }
    if (lib->get_int(doc, "VALUE", &length) < 0) {
        LOG_ERROR(kTag, "the node of NV_LENGTH has no item VALUE, use the default length(%{public}d)",
                  kDefaultSetValues);
        return kDefaultSetValues;
    }
    if (length < 0) {
        LOG_ERROR(kTag, "invalid nv parameters length(%{public}d). Use the default length(%{public}d)", length,
                  kDefaultSetValues);
        return kDefaultSetValues;
    }
    LOG_INFO(kTag, "one nv parameter length: %{public}d", length);
    return static_cast<size_t>(length);
}

// The file as a whole, or null unless it has exactly the size that its reader expects.
void* load_weights(const WeightFile& wanted)
{
    const auto& [slot, name, path, bytes] = wanted;
    // Owned from the start, so the early returns and an incomplete read free the memory.
    malloc_ptr<void> weights(std::malloc(bytes));
    if (weights == nullptr) {
        LOG_ERROR(kTag, "malloc for '%{public}s' params error", name);
        return nullptr;
    }
    FILE* file = phone_fopen(path, "rb");
    if (file == nullptr) {
        LOG_WARN(kTag, "open param file(%{public}s) error(%{public}d)", path, errno);
        return nullptr;
    }
    std::fseek(file, 0, SEEK_END);
    // ftell gives -1 on failure; raised to 0, it is handled as a file that is too small.
    const size_t file_bytes = static_cast<size_t>(std::max(std::ftell(file), 0L));
    bool complete = false;
    if (file_bytes < bytes) {
        LOG_ERROR(kTag, "'%{public}s' size error f_bytes/param_bytes: %{public}zu/%{public}zu", name, file_bytes,
                  bytes);
    } else {
        std::fseek(file, 0, SEEK_SET);
        // Cleared so that the log line below shows an error of this read, not one left from
        // earlier.
        errno = 0;
        const size_t read = std::fread(weights.get(), 1, bytes, file);
        // At most the expected bytes are read, so a larger file fails here: 100 read of 120 is not
        // complete.
        complete = read == file_bytes;
        if (!complete) {
            LOG_ERROR(kTag, "read '%{public}s' param error(%{public}d), r_bytes/f_bytes: %{public}zu/%{public}zu", name,
                      errno, read, file_bytes);
        }
    }
    std::fclose(file);
    // Ownership passes to the caller, and free_voip_bin_params gives the memory back with free.
    return complete ? weights.release() : nullptr;
}

}  // namespace

extern "C" {

nv_param_info_t param_info;

// Walks the file twice: first to count the sets, then to fill a buffer of exactly that size.
// Buffer, count and map pass to the caller's struct after both walks have succeeded; until then
// local owners free them on an error. Pointers already in the struct are overwritten without being
// freed, so an earlier store must be released first.
int parse_nv_parameters(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void* context)
{
    auto* info = static_cast<nv_param_info_t*>(context);
    if (info == nullptr) {
        LOG_ERROR(kTag, "param_info is NULL");
        return -EINVAL;
    }
    info->n = read_set_length(lib, doc);

    uint16_t count = 0;
    int result = nv_param_parse_core(lib, doc, nullptr, &count);
    if (result < 0) {
        return result;
    }
    const size_t stride = set_stride(*info);
    // For example 100 sets of 512 parameters: 100 * 514 * 2 = 102800 bytes.
    const size_t bytes = count * stride * sizeof(uint16_t);
    // An empty store is a store too: at least one byte is asked for.
    malloc_ptr<uint16_t> buffer;
    // Above the limit the buffer stays null and takes the same way out as a failed allocation.
    if (bytes <= kMaxStoreBytes) {
        buffer.reset(static_cast<uint16_t*>(std::calloc(std::max<size_t>(bytes, 1), 1)));
    }
    if (buffer == nullptr) {
        LOG_ERROR(kTag, "malloc for param_info->buffer failed");
        return -ENOMEM;
    }
    // The cleared buffer would make an unfilled set look like one with id 0, so all of them start
    // out marked as unusable.
    for (size_t i = 0; i < count; i++) {
        buffer.get()[i * stride] = kBadSet;
    }
    LOG_DEBUG(kTag, "nv item number: %{public}u, total store size: %{public}zu", unsigned{count}, bytes);
    // Room for at least one entry, because a null map means failure here and a missing store in
    // the lookup.
    malloc_ptr<nv_index_t> map(static_cast<nv_index_t*>(std::calloc(std::max<size_t>(count, 1), sizeof(nv_index_t))));
    if (map == nullptr) {
        LOG_ERROR(kTag, "malloc for nvid-index map failed");
        return -ENOMEM;
    }

    nv_param_info_t store = {buffer.get(), info->n, count, map.get()};
    lib->find(doc, "-TNV_LENGTH");  // starts the walk anew
    result = nv_param_parse_core(lib, doc, &store, nullptr);
    if (result < 0) {
        return result;
    }
    *info = store;
    // The struct owns both blocks now; without the releases they would be freed on return while
    // the struct still points to them.
    buffer.release();
    map.release();
    return 0;
}

// Tries the file chosen for this phone, then the fixed default. When no file was found the path is
// empty, and the failed parse leads to the default as well.
int voip_nv_parameters_init()
{
    char path[kPathBytes] = {};
    get_algo_param_name(path, sizeof(path), "voip");
    LOG_DEBUG(kTag, "xml_file:%{public}s", path);
    int result = parse_xml(path, parse_nv_parameters, &param_info);
    if (result >= 0) {
        return 0;
    }
    LOG_ERROR(kTag, "parse '%{public}s' failed! Try the default xml", path);
    result = parse_xml(kDefaultFile, parse_nv_parameters, &param_info);
    if (result < 0) {
        LOG_ERROR(kTag, "parse default '%{public}s' failed! ret: %{public}d", kDefaultFile, result);
        return result;
    }
    return 0;
}

void voip_nv_parameters_deinit()
{
    std::free(param_info.buffer);
    std::free(param_info.ni_map);
    // Cleared pointers make later lookups return null and a second call harmless. The set length
    // stays, so get_voip_one_nv_bytes still answers with it.
    param_info.buffer = nullptr;
    param_info.ni_map = nullptr;
}

// Returns the parameters behind the two id values. The memory belongs to the store and must not be
// freed by the caller. On failure the result is null and the byte count isn't written.
const uint16_t* get_voip_nv_parameters(uint32_t nvid, size_t* bytes)
{
    if (nvid >= NVID_MAX) {
        LOG_ERROR(kTag, "invalid nvid(%{public}d)", static_cast<int>(nvid));
        return nullptr;
    }
    if (param_info.buffer == nullptr || param_info.ni_map == nullptr) {
        LOG_ERROR(kTag, "param_info buffer or ni_map is NULL");
        return nullptr;
    }
    const nv_index_t* begin = param_info.ni_map;
    const nv_index_t* end = begin + param_info.count;
    // If an id occurs twice in the file, its first set wins.
    const nv_index_t* entry = std::find_if(begin, end, [nvid](const nv_index_t& e) { return e.nvid == nvid; });
    if (entry == end) {
        LOG_ERROR(kTag, "nvid(%{public}d) is not in the xml", static_cast<int>(nvid));
        return nullptr;
    }
    const uint16_t* set = param_info.buffer + entry->index * set_stride(param_info);
    if (set[0] != nvid) {
        return nullptr;
    }
    if (bytes != nullptr) {
        *bytes = param_info.n * sizeof(uint16_t);
    }
    return set + kIdValues;
}

// The size of one set's parameters without the id values: 512 of them are 1024 bytes. Before a
// store is loaded the length is 0, and the default size is given.
size_t get_voip_one_nv_bytes()
{
    if (param_info.n == 0) {
        constexpr size_t kDefaultBytes = kDefaultSetValues * sizeof(uint16_t);
        LOG_ERROR(kTag, "get nv size 0! Use the default bytes: %{public}zu", kDefaultBytes);
        return kDefaultBytes;
    }
    return param_info.n * sizeof(uint16_t);
}

int get_voip_48k_nvid(const uint8_t music[2], int nvid)
{
    if (music == nullptr) {
        LOG_ERROR(kTag, "vdi is null");
        return nvid;
    }
    // The two flags form a number from 0 to 3, which picks one of the consecutive runs of sets in
    // the 48k range. With a group of first 10, count 4 and first_48k 100, nvid 12 and just the
    // second flag give 100 + 2 + 4 * 2 = 110.
    const int type = (music[0] != 0 ? 1 : 0) + (music[1] != 0 ? 2 : 0);
    for (const NvGroup& group : kNvGroups) {
        if (nvid >= group.first && nvid < group.first + group.count) {
            LOG_DEBUG(kTag, "md type: %{public}d, start nvid: %{public}d, set num: %{public}u", type, group.first_48k,
                      static_cast<unsigned>(group.count));
            return group.first_48k + (nvid - group.first) + group.count * type;
        }
    }
    LOG_ERROR(kTag, "unknown scene, nvid: %{public}d", nvid);
    return nvid;
}

int to_non_md_nvid(int nvid)
{
    for (const NvGroup& group : kNvGroups) {
        if (nvid >= group.first_48k && nvid < group.end()) {
            // Removes the run chosen by the flags and keeps the place within it: with first_48k
            // 100 and count 4, 110 becomes 100 + 10 % 4 = 102. Ids outside the 48k ranges come
            // back unchanged.
            return group.first_48k + (nvid - group.first_48k) % group.count;
        }
    }
    return nvid;
}

// Writes every slot of the table, with null for a file that could not be used. Earlier weights
// aren't freed here, so free_voip_bin_params has to come first when a struct is filled again.
void get_voip_bin_params(VqeBinParams* bin)
{
    for (const WeightFile& file : kWeightFiles) {
        bin->*file.weights = load_weights(file);
    }
}

void free_voip_bin_params(VqeBinParams* bin)
{
    for (const WeightFile& file : kWeightFiles) {
        std::free(bin->*file.weights);
        // The null allows a second call and marks the weights as missing for
        // drop_stages_without_weights.
        bin->*file.weights = nullptr;
    }
}

void drop_stages_without_weights(VqeVoiceParams* params, const VqeBinParams* bin, bool is_uplink)
{
    for (const WeightFile& file : kWeightFiles) {
        // Stages are touched just where the weights are missing, and the warning appears only if
        // switch_off_stages_with returns true.
        if (bin->*file.weights == nullptr && switch_off_stages_with(file.weights, is_uplink, params)) {
            LOG_WARN(kTag, "the set goes on without what needs '%{public}s', which is missing or has another size",
                     file.path);
        }
    }
}

}  // extern "C"

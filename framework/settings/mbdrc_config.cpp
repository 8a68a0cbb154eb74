/*
 * Loads a compressor configuration into a fixed table of eight blocks, from a plain binary file or
 * from XML. read_mbdrc_config clears the table, checks the name, builds the path and picks the
 * reader by the ending. Both readers fill the values in place and set the byte count that tells
 * how much of the table is in use. After a failure the table may hold part of a file, so the
 * result has to be checked before the values are used.
 */
#include "framework/settings/mbdrc_config.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "boundscheck/bounded.h"
#include "framework/base/malloc_ptr.h"
#include "framework/base/xml_reader.h"
#include "framework/dsp/dsp_channel.h"
#include "framework/settings/value_list.h"

namespace {

constexpr const char* kFolder = "/data/data/com.zentrix.mbdrc/files/";
constexpr size_t kPathBytes = 256;
// Block ids run from 30170 to 30177, one for each of the eight blocks.
constexpr int kFirstBlockId = 30170;
constexpr size_t kBlockBytes = kMbdrcBlockValues * sizeof(uint16_t);

// Lines about the file as a whole carry the name of the setting's handler.
#define LOG_FILE(level, format, ...) \
    LOG_BARE(level, kDspLogTag, "%{public}s: " format, "set_mbdrc_cfg_file" __VA_OPT__(, ) __VA_ARGS__)

// The name comes from outside: ".." would lead to any file of the phone.
bool leaves_folder(std::string_view name)
{
    while (!name.empty()) {
        // Goes part by part: "a/../b" is refused, while "a..b/c" passes because no part is exactly
        // "..".
        const size_t end = name.find('/');
        if (name.substr(0, end) == "..") {
            return true;
        }
        // Without a further "/" the position is npos, and npos + 1 would be 0: nothing would be
        // removed and the loop would not end.
        name.remove_prefix(end == name.npos ? name.size() : end + 1);
    }
    return false;
}

int read_plain_file(const char* path, mbdrc_config_t* config)
{
    FILE* file = phone_fopen(path, "rb");
    if (file == nullptr) {
        LOG_FILE(kPhoneLogError, "%{public}s file open failed", path);
        return -ENOSYS;
    }
    const size_t bytes = std::fread(config->values, 1, sizeof(config->values), file);
    std::fclose(file);
    // A plain file must supply all 8 * 256 * 2 = 4096 bytes. A shorter one is refused; what a
    // longer one has behind them isn't read.
    if (bytes != sizeof(config->values)) {
        LOG_FILE(kPhoneLogError, "%{public}s file fread failed", path);
        return -ENOSYS;
    }
    config->bytes = bytes;
    return 0;
}

// One block's values. False when the list doesn't fit.
bool save_para_value(const char* text, uint16_t* block)
{
    // Values that the list doesn't give stay 0, since the table was cleared before.
    value_list_t list = open_value_list(text, kValueDigitsMax);
    for (size_t count = 0;; count++) {
        uint32_t value = 0;
        const ListItem item = next_value(list, &value);
        if (item == ListItem::kEnd) {
            return true;
        }
        // Tested before the store: a 257th value would land in the next block, or behind the table
        // for the last one.
        if (item == ListItem::kTooLong || count == kMbdrcBlockValues) {
            LOG_DSP(kPhoneLogError, "value %{public}zu is too long or too many", count);
            return false;
        }
        block[count] = static_cast<uint16_t>(value);
    }
}

int parse_para_data(audio_utils_lib_t* lib, audio_utils_doc_t* doc, mbdrc_config_t* config)
{
    // A file without any node is valid and leaves the byte count at 0.
    if (lib->find(doc, "-TNV") != 0) {
        return 0;
    }
    while (lib->next(doc, "-TNV") == 0) {
        int id = 0;
        if (lib->get_int(doc, "ID", &id) < 0) {
            LOG_DSP(kPhoneLogError, "the node has no id");
            return -ENOSYS;
        }
        // Calculated in 64 bits, because subtracting from a very negative id would overflow an
        // int.
        const int64_t block = int64_t{id} - kFirstBlockId;
        if (block < 0 || block >= int64_t{kMbdrcBlocks}) {
            LOG_DSP(kPhoneLogError, "the index is wrongful,value is %{public}d", static_cast<int>(block));
            return -ENOSYS;
        }
        char* text = nullptr;
        int length = 0;
        if (lib->get_text(doc, "PARAM_VALUE", &text, &length) < 0) {
            LOG_DSP(kPhoneLogError, "the node has no value");
            return -ENOSYS;
        }
        // Takes ownership at once, so the text is freed on each way out of this round, the
        // "continue" included.
        const malloc_ptr<char> owner(text);
        if (text == nullptr) {
            LOG_BARE(kPhoneLogError, kDspLogTag, "%{public}s: input args wrong", "save_para_value");
            continue;
        }
        if (!save_para_value(text, config->values + block * kMbdrcBlockValues)) {
            return -ENOSYS;
        }
        // Counts from the start of the table: id 30172 is block 2 and gives 3 * 512 = 1536 bytes.
        // Blocks before it that have no node are included as zeros.
        config->bytes = (block + 1) * kBlockBytes;
    }
    return 0;
}

int read_config_from_xml_file(const char* path, mbdrc_config_t* config)
{
    audio_utils_lib_t lib = {};
    if (!load_xml_library(&lib)) {
        LOG_DSP(kPhoneLogError, "utils_lib init fail");
        return -ENOSYS;
    }
    audio_utils_doc_t doc = {};
    int result = -ENOSYS;
    if (lib.open(path, &doc) < 0) {
        LOG_DSP(kPhoneLogError, "open file fail");
    } else {
        result = parse_para_data(&lib, &doc, config);
        // The document is closed through the library's own function, so this must happen before
        // the library is unloaded.
        lib.close(&doc);
    }
    unload_xml_library(&lib);
    if (result != 0) {
        LOG_DSP(kPhoneLogError, "could not parse file %{public}s\n", path);
    }
    return result;
}

}  // namespace

int read_mbdrc_config(const char* name, mbdrc_config_t* config)
{
    *config = {};
    if (leaves_folder(name)) {
        LOG_FILE(kPhoneLogError, "refused, the name leads out of the folder");
        return -ENOSYS;
    }
    char path[kPathBytes] = {};
    // A cut path would name another file, so it is refused rather than opened.
    if (snprintf_s(path, sizeof(path), sizeof(path) - 1, "%s%s", kFolder, name) < 0) {
        LOG_FILE(kPhoneLogError, "snprintfs failed");
        return -ENOSYS;
    }
    LOG_FILE(kPhoneLogInfo, "parse MBDRC configuratuion file: %{public}s", path);
    // The last dot decides: "a.cfg.xml" is read as XML.
    const char* format = std::strrchr(name, '.');
    if (format != nullptr && std::strncmp(format, ".cfg", 4) == 0) {
        return read_plain_file(path, config);
    }
    if (format != nullptr && std::strncmp(format, ".xml", 4) == 0) {
        return read_config_from_xml_file(path, config);
    }
    LOG_FILE(kPhoneLogError, "wrong config file for MBDRC");
    return -ENOSYS;
}

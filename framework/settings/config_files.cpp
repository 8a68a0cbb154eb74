/*
 * Builds file names from device-tree entries and system properties, then looks for them on four
 * partitions in a fixed order. Parameter files go through get_algo_param_name, which picks a
 * variant, lets get_para_config_file search for it and may search once more for the normal
 * variant. An empty result is the signal between those two that nothing was found. The DSP's
 * configuration takes a separate way in get_configuration_filename, with the uncut product text
 * and a fixed name as its last resort.
 */
#include "framework/settings/config_files.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "boundscheck/bounded.h"
#include "framework/base/log.h"

// "function: text", the form of most lines here.
#define LOG_STEP(level, format, ...) LOG_BARE(level, kTag, "%{public}s: " format, __func__ __VA_OPT__(, ) __VA_ARGS__)

namespace {

constexpr const char* kTag = "GET_CONFIGURATION_FILE_NAME";
constexpr const char* kProductFile = "/proc/device-tree/audio_hw_config/product_name";
constexpr const char* kRegionFile = "/proc/device-tree/audio_hw_config/audio_capability/voice_region_enable";
// The order is the precedence: a file on /chip_prod hides one of the same name on the partitions
// behind it.
constexpr const char* kRoots[] = {"/chip_prod", "/product", "/vendor", "/system"};
constexpr const char* kDefaultProduct = "default";
constexpr int kReadFailed = -8;
constexpr size_t kPathBytes = 256;
constexpr size_t kVariantBytes = 20;

// The first line of a device-tree file, a text without newline. The function of this
// name in xml_reader.h logs less.
int get_config_value(const char* path, char (&buffer)[kPathBytes])
{
    if (path == nullptr) {
        LOG_STEP(kPhoneLogError, "name_path is NULl");
        return kReadFailed;
    }
    FILE* file = phone_fopen(path, "r");
    if (file == nullptr) {
        LOG_STEP(kPhoneLogError, "open dts file failed!");
        return kReadFailed;
    }
    // An empty file yields null here and counts as a failed read. A newline would stay in the
    // buffer, and "true" with a newline would no longer equal "true" for the region check.
    const bool read = std::fgets(buffer, sizeof(buffer), file) != nullptr;
    std::fclose(file);
    if (!read) {
        LOG_STEP(kPhoneLogError, "get value fail");
        return kReadFailed;
    }
    return 0;
}

// The product's name up to the first "_": what follows tells its board.
void get_product(char (&product)[kPathBytes])
{
    // Starts out empty, so a failed read gives length 0 below and ends at the default product.
    char text[kPathBytes] = {};
    if (get_config_value(kProductFile, text) != 0) {
        LOG_STEP(kPhoneLogError, "get_config_value of '%{public}s' error. use the default one.", kProductFile);
    }
    // "abc_def" gives 3 and the product "abc"; a text that starts with "_" gives 0 and thus the
    // default.
    const size_t length = std::strcspn(text, "_");
    if (length != 0) {
        if (strncpy_s(product, sizeof(product), text, length) == SEC_OK) {
            return;
        }
        LOG_STEP(kPhoneLogError, "strncpy_s error with product: '%{public}s'.", text);
    }
    LOG_BARE(kPhoneLogError, kTag, "use the default product");
    strcpy_s(product, sizeof(product), kDefaultProduct);
}

// "ce" for phones with European certification, otherwise "normal".
void get_ce_normal_para(char (&variant)[kVariantBytes])
{
    char value[kPhonePropertySize] = {};
    const int length = property_get("ro.config.ce_authenticate", value, nullptr);
    if (length <= 0) {
        LOG_STEP(kPhoneLogWarn, "property_get failed, len: %{public}d", length);
    }
    // The whole value is compared: "10" is not certified. An unset property has length 0 and means
    // "normal".
    const bool certified = length > 0 && std::strcmp(value, "1") == 0;
    if (strcpy_s(variant, sizeof(variant), certified ? "ce" : "normal") != SEC_OK) {
        LOG_STEP(kPhoneLogError, "strcpy_s error.");
    }
    LOG_STEP(kPhoneLogInfo, "ce_normal_para = %{public}s", variant);
}

// Type "voip", product "abc" and variant "eu" give "audio/voip/voip_abc_eu.xml", relative to a
// partition's "etc" folder. False when the name doesn't fit.
bool build_name(char (&name)[kPathBytes], const char* type, const char* product, const char* variant)
{
    return snprintf_s(name, sizeof(name), sizeof(name) - 1, "audio/%s/%s_%s_%s.xml", type, type, product, variant) >= 0;
}

// Names the sales region's file. False where the phone has no regions; the name stays as it is then.
bool get_filename_suffix_by_voice_region(char (&name)[kPathBytes], const char* type, const char* product)
{
    constexpr const char* kRegionProperty = "ro.config.voice_cfg";
    char enabled[kPathBytes] = {};
    char region[kPhonePropertySize] = {};
    // The device-tree entry must be exactly "true" before the property is asked at all, and an
    // empty region counts as none.
    if (get_config_value(kRegionFile, enabled) != 0 || std::strcmp(enabled, "true") != 0 ||
        property_get(kRegionProperty, region, nullptr) <= 0) {
        return false;
    }
    LOG_BARE(kPhoneLogInfo, kTag, "%{public}s value:%{public}s", kRegionProperty, region);
    if (!build_name(name, type, product, region)) {
        LOG_STEP(kPhoneLogError, "snprintf_s for area '%{public}s' error", region);
    }
    return true;
}

}  // namespace

extern "C" {

void get_para_config_file(const char* suffix, char* out, size_t size)
{
    // A null suffix leaves the output untouched, unlike a search without a hit, which empties it.
    if (suffix == nullptr) {
        LOG_BARE(kPhoneLogError, kTag, "path_suffix is null.");
        return;
    }
    for (const char* root : kRoots) {
        char path[kPathBytes] = {};
        // A path that was cut is another path.
        if (snprintf_s(path, sizeof(path), sizeof(path) - 1, "%s/etc/%s", root, suffix) < 0) {
            LOG_STEP(kPhoneLogError, "snprintf_s error.");
            continue;
        }
        if (phone_access(path, F_OK) == 0) {
            if (strcpy_s(out, size, path) != SEC_OK) {
                LOG_STEP(kPhoneLogError, "strcpy_s for buf '%{public}s' error.", path);
            }
            // The search ends at the first file that exists, even if its path could not be copied.
            return;
        }
    }
    LOG_STEP(kPhoneLogError, "get no path for file suffix: '%{public}s'", suffix);
    // get_algo_param_name tests the first character for its second attempt, so a miss has to leave
    // an empty text.
    strcpy_s(out, size, "");
}

// Chooses one variant by rank: the default product's single file, then the customer's, then "ce",
// then the sales region's, then "normal". A higher rank shuts out the lower ones: with a customer
// path set, neither certification nor region is asked.
void get_algo_param_name(char* filename, size_t size, const char* type)
{
    if (filename == nullptr || type == nullptr) {
        LOG_STEP(kPhoneLogError, "filename: %{public}s or type: %{public}s is null.", filename, type);
        return;
    }
    char product[kPathBytes] = {};
    get_product(product);

    char name[kPathBytes] = {};
    char custom[kPhonePropertySize] = {};
    bool retry = false;
    // Compares over the product's own length, so a beginning of "default" such as "def" takes the
    // default file as well. The product is never empty here, since get_product falls back to
    // "default".
    if (std::strncmp(product, kDefaultProduct, std::strlen(product)) == 0) {
        if (snprintf_s(name, sizeof(name), sizeof(name) - 1, "audio/%s/%s_default.xml", type, type) < 0) {
            LOG_STEP(kPhoneLogError, "snprintf_s for default product error");
            strcpy_s(filename, size, "");
            return;
        }
    } else if (property_get("vendor.audio.cust_extra_path", custom, nullptr) > 0) {
        LOG_STEP(kPhoneLogInfo, "use cust_extra_path %{public}s and retry normal", custom);
        if (!build_name(name, type, product, custom)) {
            LOG_STEP(kPhoneLogError, "snprintf_s cust_extra_path error");
        }
        retry = true;
    } else {
        char variant[kVariantBytes] = {};
        get_ce_normal_para(variant);
        if (!build_name(name, type, product, variant)) {
            LOG_STEP(kPhoneLogError, "snprintf_s for non-default product error");
        }
        // For "ce" the region isn't asked, so it can't replace the name. Otherwise the name
        // already holds the normal variant, and a second search makes sense only if a region has
        // overwritten it.
        retry = std::strcmp(variant, "ce") == 0 || get_filename_suffix_by_voice_region(name, type, product);
    }

    get_para_config_file(name, filename, size);
    // The second search relies on the first having emptied the filename.
    if (retry && filename[0] == '\0') {
        LOG_STEP(kPhoneLogInfo, "'%{public}s' doesn't exist, try the normal one", name);
        if (!build_name(name, type, product, "normal")) {
            LOG_STEP(kPhoneLogError, "snprintf_s for normal retry error");
        }
        get_para_config_file(name, filename, size);
        if (filename[0] == '\0') {
            LOG_STEP(kPhoneLogError, "get '%{public}s' failed", name);
        }
    }
    LOG_STEP(kPhoneLogInfo, "filename is '%{public}s'.", filename);
}

void get_configuration_filename(char* filename, size_t size)
{
    constexpr const char* kBuildFailed = "get_configuration_filename : snprintf_s failed";
    char product[kPathBytes] = {};
    char name[kPathBytes] = {};
    const bool known = get_config_value(kProductFile, product) == 0;
    const int length =
        known ? snprintf_s(name, sizeof(name), sizeof(name) - 1, "audio/algorithm/algorithm_%s_normal.xml", product)
              : snprintf_s(name, sizeof(name), sizeof(name) - 1, "audio/algorithm/algorithm_normal.xml");
    if (length < 0) {
        LOG_BARE(kPhoneLogError, kTag, kBuildFailed);
    }
    // Has to come before the loop: with size 0 the "size - 1" below would wrap around to a huge
    // count.
    if (size == 0 || filename == nullptr) {
        LOG_STEP(kPhoneLogError, "invalid size, size is 0");
        return;
    }
    for (const char* root : kRoots) {
        // A cut path counts as an error and isn't looked up, because its beginning may exist as a
        // folder.
        if (snprintf_s(filename, size, size - 1, "%s/etc/%s", root, name) < 0) {
            LOG_BARE(kPhoneLogError, kTag, kBuildFailed);
        } else if (phone_access(filename, F_OK) == 0) {
            return;
        }
        // Removes the path that failed, whole or cut, before the next partition is tried.
        if (memset_s(filename, size, 0, size) != SEC_OK) {
            LOG_STEP(kPhoneLogError, "memset_s failed");
            return;
        }
    }
    // Written without looking whether the file exists, so the caller gets a name even on a phone
    // that has none of these files.
    if (snprintf_s(filename, size, size - 1, "%s", "chip_prod/etc/audio/algorithm/algorithm_normal.xml") < 0) {
        LOG_BARE(kPhoneLogError, kTag, kBuildFailed);
    }
}

}  // extern "C"

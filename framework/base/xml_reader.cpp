#include "framework/base/xml_reader.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

#include "framework/base/log.h"

namespace {

constexpr const char* kTag = "algo_utils";
constexpr const char* kParserLibrary = "libaudio_xml_parser.so";
constexpr int kReadFailed = -8;
constexpr size_t kFlagBytes = 4096;

struct CloseFile {
    void operator()(FILE* file) const { std::fclose(file); }
};

}  // namespace

extern "C" {

bool load_xml_library(audio_utils_lib_t* lib)
{
    void* library = phone_dlopen(kParserLibrary, RTLD_NOW);
    if (library == nullptr) {
        return false;
    }
    const auto fill_table = reinterpret_cast<decltype(&open_audio_utils_lib)>(dlsym(library, "open_audio_utils_lib"));
    if (fill_table == nullptr || fill_table(lib) != 0) {
        dlclose(library);
        return false;
    }
    lib->handle = library;
    return true;
}

void unload_xml_library(audio_utils_lib_t* lib)
{
    if (lib->handle != nullptr && lib->deinit != nullptr) {
        void* library = lib->handle;
        lib->deinit(lib);
        dlclose(library);
    }
}

int parse_xml(const char* path, xml_callback_t callback, void* context)
{
    if (path == nullptr) {
        LOG_ERROR(kTag, "file_name is null");
        return -EINVAL;
    }
    if (phone_access(path, F_OK) != 0) {
        LOG_INFO(kTag, "file '%{public}s' doesn't exist", path);
        return -ENOENT;
    }
    audio_utils_lib_t lib = {};
    if (!load_xml_library(&lib)) {
        LOG_ERROR(kTag, "utils_lib init fail");
        return -EINVAL;
    }
    audio_utils_doc_t doc = {};
    if (lib.open(path, &doc) < 0) {
        unload_xml_library(&lib);
        LOG_ERROR(kTag, "open file failed");
        return -EINVAL;
    }
    int result = 0;
    if (callback != nullptr) {
        result = callback(&lib, &doc, context);
        LOG_INFO(kTag, "parsed '%{public}s'  ret %{public}d", path, result);
    }
    lib.close(&doc);
    unload_xml_library(&lib);
    return result;
}

int get_config_value(const char* path, char* buffer, int size)
{
    const std::unique_ptr<FILE, CloseFile> file(phone_fopen(path, "r"));
    if (file == nullptr) {
        return kReadFailed;
    }
    if (std::fgets(buffer, size, file.get()) == nullptr) {
        LOG_ERROR(kTag, "get value fail");
        return kReadFailed;
    }
    return 0;
}

void parse_dtsi_to_bool(const char* path, bool* flag)
{
    char text[kFlagBytes] = {};
    *flag = get_config_value(path, text, sizeof(text)) == 0 && std::strcmp(text, "true") == 0;
}

}  // extern "C"

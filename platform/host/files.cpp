// The phone's files and run-time libraries, under the root folder.
#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "platform/host/phone_hooks.h"

extern "C" {

int phone_open(const char* path, int flags, mode_t mode)
{
    return open(phone::host_path(path).c_str(), flags, mode);
}

FILE* phone_fopen(const char* path, const char* mode)
{
    return std::fopen(phone::host_path(path).c_str(), mode);
}

int phone_access(const char* path, int mode)
{
    return access(phone::host_path(path).c_str(), mode);
}

int phone_stat(const char* path, struct stat* status)
{
    return stat(phone::host_path(path).c_str(), status);
}

int phone_mkdir(const char* path, mode_t mode)
{
    return mkdir(phone::host_path(path).c_str(), mode);
}

int phone_remove(const char* path)
{
    return std::remove(phone::host_path(path).c_str());
}

int phone_scandir(const char* path, struct dirent*** entries, int (*filter)(const struct dirent*),
                  int (*compare)(const struct dirent**, const struct dirent**))
{
    return scandir(phone::host_path(path).c_str(), entries, filter, compare);
}

void* phone_dlopen(const char* name, int flags)
{
    // A bare name gets its full path: the loader's own search depends on who
    // asks, and under the address sanitizer that is never this library.
    if (name != nullptr && std::strchr(name, '/') == nullptr) {
        return dlopen((phone::library_folder() + "/" + name).c_str(), flags);
    }
    return dlopen(name != nullptr ? phone::host_path(name).c_str() : nullptr, flags);
}

}  // extern "C"

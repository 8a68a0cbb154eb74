// Where the phone's files lie on this machine.
#include <dlfcn.h>

#include <cstdlib>
#include <mutex>

#include "platform/host/phone_hooks.h"

namespace {

struct Root {
    std::mutex lock;
    std::string folder;
};

// Never destroyed: threads may still open files while the process ends.
Root& the_root()
{
    // The environment is read once, at the first use; set_root replaces the folder later.
    static Root& root = *[] {
        auto* made = new Root;
        if (const char* folder = std::getenv("TALKWELL_PHONE_ROOT")) {
            made->folder = folder;
        }
        return made;
    }();
    return root;
}

}  // namespace

namespace phone {

void set_root(const std::string& folder)
{
    Root& root = the_root();
    const std::lock_guard guard(root.lock);
    root.folder = folder;
}

std::string root()
{
    Root& root = the_root();
    const std::lock_guard guard(root.lock);
    // The copy is made while the lock is held, so a set_root in another thread can't change it
    // midway.
    return root.folder;
}

std::string host_path(const std::string& phone_path)
{
    // With the root /tmp/p, /dev/x becomes /tmp/p/dev/x; an empty root leaves it as it is.
    return phone_path.starts_with('/') ? root() + phone_path : phone_path;
}

std::string library_folder()
{
    Dl_info info = {};
    // dladdr names the library that holds the_root, which is this one; cut at its last slash,
    // /a/libphone.so gives /a.
    if (dladdr(reinterpret_cast<const void*>(&the_root), &info) == 0 || info.dli_fname == nullptr) {
        return ".";
    }
    const std::string file = info.dli_fname;
    const size_t slash = file.rfind('/');
    return slash == std::string::npos ? "." : file.substr(0, slash);
}

}  // namespace phone

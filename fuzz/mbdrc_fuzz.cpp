// Files of the multi-band compressor: the text up to the first newline is the
// name that is asked for, the rest lies in the folder as f.cfg and f.xml.
#include <dlfcn.h>

#include "framework/settings/mbdrc_config.h"
#include "platform/host/test_phone.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr const char* kFolder = "/data/data/com.zentrix.mbdrc/files/";
    static const phone::TestPhone& phone = *[] {
        setenv("TMPDIR", "/dev/shm", 0);  // a disk is far slower than the readers
        auto* made = new phone::TestPhone;
        phone::set_log_hook(nullptr);
        phone_dlopen("libaudio_xml_parser.so", RTLD_NOW);  // stays loaded: the fuzzer counts in it
        made->write(std::string(kFolder) + "f.xml", "");
        std::filesystem::create_symlink("f.xml", made->path(kFolder) + "f.cfg");
        std::atexit([] { std::filesystem::remove_all(phone::root()); });
        return made;
    }();
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    const size_t end = std::min(input.find('\n'), size);
    phone.write(std::string(kFolder) + "f.xml", input.substr(end));
    const std::string asked(input.substr(0, end));
    for (const char* name : {asked.c_str(), "f.cfg", "f.xml"}) {
        mbdrc_config_t config;
        if (read_mbdrc_config(name, &config) == 0 && config.bytes > sizeof(config.values)) {
            std::abort();
        }
    }
    return 0;
}

// One text as all three of the phone's XML files.
#include "framework/shared_config.h"
#include "platform/host/test_phone.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr const char* kFiles = "/chip_prod/etc/audio/voip/";
    static const phone::TestPhone& phone = *[] {
        auto* made = new phone::TestPhone;
        phone::set_log_hook(nullptr);
        made->add_dsp();
        for (const char* flag : {"voip_scene_support", "voip_ap_algo_enable"}) {
            made->write(std::string("/proc/device-tree/audio_hw_config/audio_capability/") + flag, "true");
        }
        made->write(std::string(kFiles) + "voip_default.xml", "");
        for (const char* name : {"voip_appscene_mapping.xml", "voip_pkg_list.xml"}) {
            std::filesystem::create_symlink("voip_default.xml", made->path(kFiles) + name);
        }
        std::atexit([] { std::filesystem::remove_all(phone::root()); });
        return made;
    }();
    phone.write(std::string(kFiles) + "voip_default.xml", {reinterpret_cast<const char*>(data), size});
    voip_init();
    voip_pkg_is_allow_48k_algo();
    voip_deinit();
    phone::clear_records();
    return 0;
}

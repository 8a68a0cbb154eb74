// Parameter texts, as the host sends them and as queries.
#include "framework/route/parameters.h"

#include <cstring>

#include "framework/monitor/monitor_bridge.h"
#include "framework/settings/shared_config.h"
#include "platform/host/test_phone.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // Built for the first input and kept for the whole run; only the folder is removed at exit.
    static const phone::TestPhone& phone = *[] {
        auto* made = new phone::TestPhone;
        phone::set_log_hook(nullptr);
        made->add_dsp();
        std::atexit([] { std::filesystem::remove_all(phone::root()); });
        // Static, because the mappings keep pointers to these texts after the lambda has returned.
        static char calls[] = "{call,video call,c}", games[] = "game, c";
        g_voip_appscene_mappings[0] = {0, 5, nullptr, calls};
        g_voip_appscene_mappings[2] = {2, 1, nullptr, games};
        g_voip_scene_support = g_ap_algo_enable = true;
        return made;
    }();
    static_cast<void>(phone);
    const std::string text(reinterpret_cast<const char*>(data), size);
    voip_setParameter(nullptr, text.c_str());
    // The caller owns the answer to a query and has to free it.
    std::free(voip_getParameter(nullptr, text.c_str()));
    // Whatever the text said, the package name must end inside its buffer and the scene must stay
    // a valid index.
    if (std::strlen(g_cur_pkg_name) >= kPkgNameBytes || g_resident_info.scene < 0 ||
        g_resident_info.scene >= kVoipSceneCount) {
        std::abort();
    }
    phone::clear_records();
    return 0;
}

// One text as all three of the phone's XML files. An input that begins with "<"
// is that text. Otherwise each line becomes an element, so that most inputs get
// past the parser: its first letter chooses the element, and what follows are
// the attributes' texts, separated by "|".
#include <dlfcn.h>

#include "framework/settings/shared_config.h"
#include "platform/host/test_phone.h"

namespace {

constexpr const char* kFiles = "/chip_prod/etc/audio/voip/";

constexpr struct {
    const char* name;
    const char* attributes[4];
    bool is_list;
} kElements[] = {
    {"NV", {"ID", "PARAM_VALUE"}, false},
    {"VOIPSCENE", {"ID", "APPSCENE_ID", "PRIORITY", "NAME"}, false},
    {"PKG", {"NAME"}, false},
    {"BLOCK_LIST", {"NUM"}, true},
    {"WHITE_LIST", {"NUM"}, true},
    {"NV_LENGTH", {"VALUE"}, false},
};

std::string element(std::string_view line, std::string& open_list)
{
    const auto& kind = kElements[static_cast<uint8_t>(line[0]) % std::size(kElements)];
    line.remove_prefix(1);
    std::string text = kind.is_list ? open_list + "<" : "<";
    text += kind.name;
    for (const char* attribute : kind.attributes) {
        if (attribute == nullptr || line.empty()) {
            break;
        }
        const std::string_view value = line.substr(0, line.find('|'));
        line.remove_prefix(std::min(value.size() + 1, line.size()));
        text += std::string(" ") + attribute + "=\"";
        for (const char c : value) {
            text += c == '"' || c == '<' || c == '&' || c == '\0' ? '_' : c;
        }
        text += '"';
    }
    if (kind.is_list) {
        open_list = std::string("</") + kind.name + ">";
        return text + ">";
    }
    return text + "/>";
}

std::string to_xml(std::string_view input)
{
    if (input.starts_with('<')) {
        return std::string(input);
    }
    std::string text = "<R>", open_list;
    while (!input.empty()) {
        const std::string_view line = input.substr(0, input.find('\n'));
        input.remove_prefix(std::min(line.size() + 1, input.size()));
        if (!line.empty()) {
            text += element(line, open_list);
        }
    }
    return text + open_list + "</R>";
}

const phone::TestPhone& make_phone()
{
    setenv("TMPDIR", "/dev/shm", 0);  // a disk is far slower than the parsers
    const auto& made = *new phone::TestPhone;
    std::atexit([] { std::filesystem::remove_all(phone::root()); });
    phone::set_log_hook(nullptr);
    phone_dlopen("libaudio_xml_parser.so", RTLD_NOW);  // stays loaded: the fuzzer counts in it
    for (const char* flag : {"voip_scene_support", "voip_ap_algo_enable"}) {
        made.write(std::string("/proc/device-tree/audio_hw_config/audio_capability/") + flag, "true");
    }
    made.write(std::string(kFiles) + "voip_default.xml", "");
    for (const char* name : {"voip_appscene_mapping.xml", "voip_pkg_list.xml"}) {
        std::filesystem::create_symlink("voip_default.xml", made.path(kFiles) + name);
    }
    return made;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const phone::TestPhone& phone = make_phone();
    phone.write(std::string(kFiles) + "voip_default.xml", to_xml({reinterpret_cast<const char*>(data), size}));
    voip_init();
    voip_pkg_is_allow_48k_algo();
    voip_deinit();
    return 0;
}

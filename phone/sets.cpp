// Which set has which id, and the file that holds them.
#include "phone/sets.h"

#include <cstdio>

#include "framework/settings/nv_store.h"
#include "framework/settings/shared_config.h"
#include "talkwell/module.h"

namespace example_phone {
namespace {

// Both numbers also index `kNvGroups`, so its order has to agree with the scene ids.
constexpr int kCallScene = 0;  // as in voip_appscene_mapping.xml
constexpr int kRawScene = 1;

// What doesn't depend on the device.
voip_misc_nv_t common_settings()
{
    voip_misc_nv_t settings{};
    settings.support_rates = kAlgoRate16k | kAlgoRate48k;
    settings.mic_check_enable = 1;
    // The leading 4 counts the devices after it and has to change with the list. Each of them has
    // sets in `all_sets`.
    settings.supported = {4, {kDeviceHandset, kDeviceHandsfree, kDeviceHeadset, kDeviceBluetoothScoCar}};
    return settings;
}

// `set` is a function from a rate to a record; `as_params` brings either chain's record into the
// common form.
template <typename Set>
void add_both_rates(std::vector<ParameterSet>& sets, int scene, BaseNvid base, const std::string& name, Set set)
{
    // A device has the same place in each group. The loudspeaker's 4 is three above the handset's
    // 1, and at 48 kHz its 22 is three above 19. `base` is an id of the call scene, so that
    // scene's start is subtracted even for the raw one; subtracting the raw scene's own start
    // would just give `base` back.
    const int32_t place = base - kNvGroups[kCallScene].first;
    sets.push_back({kNvGroups[scene].first + place, name + ", 16 kHz", as_params(set(16000))});
    sets.push_back({kNvGroups[scene].first_48k + place, name + ", 48 kHz", as_params(set(48000))});
}

}  // namespace

std::vector<ParameterSet> all_sets()
{
    std::vector<ParameterSet> sets = {{NVID_MISC, "common settings", as_params(common_settings())}};
    add_both_rates(sets, kCallScene, kNvidHandset, "handset", handset);
    add_both_rates(sets, kCallScene, kNvidHeadset, "wired headset", headset);
    add_both_rates(sets, kCallScene, kNvidHandsfree, "loudspeaker", loudspeaker);
    add_both_rates(sets, kCallScene, kNvidBluetoothCar, "car kit", car_kit);
    add_both_rates(sets, kCallScene, kNvidHandsetMicError, "handset, faulty main microphone",
                   handset_with_faulty_microphone);
    add_both_rates(sets, kCallScene, kNvidHandsfreeMicError, "loudspeaker, faulty main microphone",
                   loudspeaker_with_faulty_microphone);
    add_both_rates(sets, kRawScene, kNvidHandsfree, "loudspeaker in the scene \"raw\"", loudspeaker_raw);
    return sets;
}

std::string parameter_file(const std::vector<ParameterSet>& sets)
{
    // Each set is written at full length, including the zeros that `as_params` puts behind a
    // shorter record.
    constexpr size_t kValues = kVqeParamBytes / 2;
    std::string text =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
        "<!-- Written by the build from phone/*_sets.cpp. Values are hexadecimal: value n, from 0,\n"
        "     holds the bytes 2n (lower half) and 2n + 1 of the set's record.\n"
        "       set 0            voip_misc_nv_t    framework/settings/shared_config.h\n"
        "       handset sets     AudioVoiceParams  algo/chain_fixed/param_blob.h\n"
        "       all other sets   ParamBlob         algo/vqe/chain/param_blob.h -->\n"
        "<VOIP>\n"
        " <NV_LENGTH VALUE=\"" +
        std::to_string(kValues) + "\"/>\n";
    for (const ParameterSet& set : sets) {
        // The name goes into an XML comment as it is, so it must not contain two hyphens in a row.
        text += "\n <!-- " + set.name + " -->\n <NV ID=\"" + std::to_string(set.id) + "\" PARAM_VALUE=\"[";
        for (size_t i = 0; i < kValues; ++i) {
            char value[8];
            // The second byte becomes the upper half: 16000, stored as the bytes 80 3E 00 00, is
            // written as 3E80,0. The largest value, FFFF, leaves room in the buffer for the
            // terminator.
            std::snprintf(value, sizeof value, "%X", set.params.bytes[2 * i] | set.params.bytes[2 * i + 1] << 8);
            text += i > 0 ? "," : "";
            text += value;
        }
        text += "]\"/>\n";
    }
    return text + "</VOIP>\n";
}

}  // namespace example_phone

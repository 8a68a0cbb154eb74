/*
 * Checks which parameter set the framework chooses and what it does when the set can't be used.
 * Device, scene, hearing aid, Bluetooth, covered microphones, music and rate lead to a set's
 * number; the tests change these inputs, mostly behind the framework's back, and then call
 * update_nv_params or set_device. A special set that fails gives way to the device's own, and if
 * that fails, too, the handle goes into bypass. The fake's counters tell a set that was really
 * handed over from one that was skipped as unchanged, and its planted errors play the refusals.
 */
#include <cerrno>

#include "framework/fake_algorithms/fake_algorithms.h"
#include "framework/route/device_route.h"
#include "framework/settings/nv_store.h"
#include "framework/test_call.h"

namespace {

// The devices that set 0 names as supported. 0x80 is among them although no set belongs to it, and
// the last one has the highest bit set, which marks an input device.
const std::vector<uint32_t> kDevices = {kDeviceHandset,
                                        kDeviceHandsfree,
                                        kDeviceHandset | kDeviceHandsfree,
                                        kDeviceHeadset,
                                        kDeviceHeadphones,
                                        kDeviceBluetoothScoHeadset,
                                        kDeviceBluetoothScoCar,
                                        kDeviceUsbHeadset,
                                        0x80,
                                        0x80000100};

class NvUpdate : public TestCall {
protected:
    NvUpdate() { fake = {}; }

    // The default is the loudspeaker at 16 kHz, whose own set is number 4.
    void start(const std::map<int, NvValues>& sets, uint32_t device = kDeviceHandsfree, uint32_t rate = 16000)
    {
        write_sets(sets);
        ASSERT_EQ(tx.create(&uplink), 0);
        const voip_stream_format_t format = format_of(rate);
        ASSERT_EQ(tx.set_config(uplink, &format, 0, device), 0);
    }

    algo_handle_t& handle() { return *at(uplink); }
};

TEST_F(NvUpdate, DeviceSceneAndHeadsetChooseTheSet)
{
    std::map<int, NvValues> sets = {{0, misc_values(kDevices)}};
    sets[0][0] = 6;  // dB
    // Each number that the cases expect exists, so no fallback can hide a wrong choice.
    for (int id = 1; id < 194; ++id) {
        sets[id] = {};
    }
    start(sets);

    // What the monitor calls the device stands behind the set.
    const struct {
        uint32_t device;
        int32_t scene;
        uint8_t bt_nrec, hac;
        int32_t nvid;
        uint32_t monitor_type;
    } cases[] = {
        {kDeviceHandset, 0, 0, 0, 1, 0},
        {kDeviceHandsfree, 0, 0, 0, 4, 1},
        {kDeviceHandset | kDeviceHandsfree, 0, 0, 0, 9, 0},
        {kDeviceHeadset, 0, 0, 0, 2, 3},
        {kDeviceHeadphones, 0, 0, 0, 3, 6},
        {kDeviceBluetoothScoHeadset, 0, 0, 0, 6, 4},
        {kDeviceBluetoothScoCar, 0, 0, 0, 7, 2},
        {kDeviceUsbHeadset, 0, 0, 0, 5, 7},
        {0x777, 0, 0, 0, 6, 4},
        {kDeviceHandset, 0, 0, 1, 18, 0},
        {kDeviceHandset, 1, 0, 1, 18, 0},
        {kDeviceHandset, 2, 0, 1, 193, 0},
        {kDeviceHandsfree, 1, 0, 0, 94, 1},
        {kDeviceHandsfree, 2, 0, 0, 179, 1},
        {kDeviceBluetoothScoCar, 0, 1, 0, 8, 2},
        {0x777, 0, 1, 0, 8, 4},
    };
    for (const auto& c : cases) {
        // Read before the case is applied, so it speaks for the one before. Only the last case, an
        // unlisted device with bt_nrec set, takes the gain away, and that is checked after the
        // loop.
        EXPECT_EQ(handle().bypass[kUplink].gain_db, 6);
        g_resident_info.scene = c.scene;
        g_resident_info.bt_nrec = c.bt_nrec;
        g_resident_info.hac = c.hac;
        handle().device = 0;  // every set_device is a change
        EXPECT_EQ(tx.set_device(uplink, 0, c.device), 0);
        EXPECT_EQ(handle().nvid, c.nvid) << std::hex << c.device << " in scene " << c.scene;
        EXPECT_EQ(handle().state, kStateReady);
        // Only the handset alone takes the fixed path; together with the loudspeaker it doesn't.
        EXPECT_EQ(handle().ctx.fixedPath, c.device == kDeviceHandset ? 1u : 0u);
        EXPECT_EQ(get_dev_type_for_dfx(), c.monitor_type) << std::hex << c.device;
    }
    EXPECT_EQ(handle().bypass[kUplink].gain_db, 0) << "a Bluetooth headset that leaves the echo to the phone";
    EXPECT_TRUE(voip_algo_is_device_supported(0x100)) << "listed as an input device";
    EXPECT_FALSE(voip_algo_is_device_supported(0));

    const int updates = fake.params;
    // The unlisted 0x777 is turned into 0x10, as the log shows. The comparison uses the turned
    // value, so the same device again costs no SetParam.
    EXPECT_EQ(tx.set_device(uplink, 0, 0x777), 0);
    EXPECT_EQ(fake.params, updates);
    EXPECT_TRUE(phone.logged("set the same device: 0x10-0x0"));
}

TEST_F(NvUpdate, MusicChoosesAmongTheSetsFor48k)
{
    NvValues misc = misc_values(kDevices);
    misc[2] = kAlgoRate48k;
    start({{0, misc}, {22, {}}, {40, {}}}, kDeviceHandsfree, 48000);
    EXPECT_EQ(handle().nvid, 22);
    EXPECT_EQ(fake.music_modes, 1);

    // Set directly instead of through a frame, so that only the choice is tested.
    handle().last_music[kUplink] = 1;
    EXPECT_EQ(update_nv_params(&handle(), false, false), 0);
    EXPECT_EQ(handle().nvid, 40);
    handle().last_music[kDownlink] = 1;  // set 76 is missing, its voice variant serves
    EXPECT_EQ(update_nv_params(&handle(), false, false), 0);
    EXPECT_EQ(handle().nvid, 22);
    EXPECT_TRUE(phone.logged("get nv for md nvid(76) failed. Try the non-md nvid(22)"));

    // In a set of the fixed-point chain the mode's bytes mean something else.
    const int modes = fake.music_modes;
    handle().device = kDeviceHandset;
    write_sets({});
    handle().last_music[kUplink] = handle().last_music[kDownlink] = 0;
    // The result doesn't matter here, only that no further call for the music mode is made.
    update_nv_params(&handle(), true, true);
    EXPECT_EQ(fake.music_modes, modes);
}

TEST_F(NvUpdate, AMissingSetOfAnotherSceneFallsBack)
{
    // Only the normal scene's sets exist, so scenes 1 and 2 have to end at 1 for the handset and
    // at 4 for the loudspeaker.
    start({{0, misc_values(kDevices)}, {1, {}}, {4, {}}});
    for (const int32_t scene : {1, 2}) {
        g_resident_info.scene = scene;
        for (const auto& [device, nvid] : {std::pair{kDeviceHandset, 1}, std::pair{kDeviceHandsfree, 4}}) {
            tx.set_device(uplink, 0, static_cast<uint32_t>(device));
            EXPECT_EQ(handle().nvid, nvid);
        }
    }
    EXPECT_TRUE(phone.logged("nvid(94) failed. Try the default scene nvid(4)"));
}

// Whatever is wrong with a special set, the call keeps the device's own, and tries the special one once.
TEST_F(NvUpdate, ASpecialSetThatCantBeUsedGivesWay)
{
    // The answers lie in the faulty set itself rather than in the fake's results, so the device's
    // own set is accepted right afterwards. A result in the fake would refuse both.
    const std::pair<const char*, NvValues> kFaults[] = {
        {"missing", {}},
        {"too many channels", {{0, 7}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 10}, {6, 16}}},
        {"refused by Init, at another rate",
         {{0, 3}, {1, 1}, {2, 2}, {3, 1}, {4, 1}, {5, 16}, {6, 48}, {kInitAnswer, -46}}},
        {"refused by SetParam", {{kParamAnswer, 1196}}},
    };
    const struct {
        uint32_t device, rate;
        int32_t scene;
        uint8_t bt_nrec, hac, covered, music;
        int32_t own, special;
    } kCases[] = {
        {kDeviceHandset, 16000, 0, 0, 0, 1, 0, 1, 11},
        {kDeviceHandset, 48000, 0, 0, 0, 1, 0, 19, 29},
        {kDeviceHandsfree, 16000, 0, 0, 0, 1, 0, 4, 12},
        {kDeviceHandsfree, 48000, 0, 0, 0, 1, 0, 22, 30},
        {kDeviceHandset | kDeviceHandsfree, 16000, 0, 0, 0, 1, 0, 9, 10},
        {kDeviceHandsfree, 48000, 0, 0, 0, 0, 1, 22, 40},
        {kDeviceHandset, 16000, 0, 0, 1, 0, 0, 1, 18},
        {kDeviceHandset, 48000, 0, 0, 1, 0, 0, 19, 36},
        {kDeviceBluetoothScoCar, 16000, 0, 1, 0, 0, 0, 7, 8},
        {kDeviceBluetoothScoHeadset, 48000, 0, 1, 0, 0, 0, 24, 26},
        {kDeviceHeadset, 16000, 1, 0, 0, 0, 0, 2, 92},
        {kDeviceHeadset, 48000, 2, 0, 0, 0, 0, 20, 195},
    };
    for (const auto& [fault, values] : kFaults) {
        for (const auto& c : kCases) {
            SCOPED_TRACE(std::string(fault) + ": " + std::to_string(c.special));
            NvValues misc = misc_values(kDevices);
            // Both rates are allowed, so a call at 48 kHz gets a set of its own, such as 22
            // instead of 4.
            misc[2] = kAlgoRate16k | kAlgoRate48k;
            std::map<int, NvValues> sets = {{0, misc}, {c.own, {}}, {c.special, values}};
            // An empty entry would still be written as a set with the default layout, so a missing
            // one has to be erased.
            if (values.empty()) {
                sets.erase(c.special);
            }
            start(sets, c.device, c.rate);
            int params = fake.params;

            // The causes come only after start: the call first runs under its own set, and the
            // update then has something to lose.
            g_resident_info.scene = c.scene;
            g_resident_info.bt_nrec = c.bt_nrec;
            g_resident_info.hac = c.hac;
            handle().mic_check.mic_err_nv[kMcHandset] = handle().mic_check.mic_err_nv[kMcHandsfree] = c.covered;
            handle().last_music[kUplink] = c.music;
            phone.clear_log();
            // Giving way counts as success, since a usable set is in force in the end.
            EXPECT_EQ(update_nv_params(&handle(), false, false), 0);
            EXPECT_TRUE(phone.logged("nvid(" + std::to_string(c.special) + ")"));
            EXPECT_EQ(fake.params == params, values.empty()) << "a missing set leaves what runs alone";

            // Another update finds that nothing has changed.
            params = fake.params;
            EXPECT_EQ(update_nv_params(&handle(), true, false), 0);
            EXPECT_EQ(fake.params, params);
            EXPECT_EQ(handle().nvid, c.own);
            EXPECT_EQ(handle().state, kStateReady);
            EXPECT_EQ(handle().bypass[kUplink].bits, 0u);
            // One faulty set asks for 48 kHz even in calls at 16 kHz. The rate has to be taken
            // back along with the set.
            EXPECT_EQ(handle().algo_config.rate, c.rate);
            const std::vector<int16_t> sent = talk(c.rate);
            EXPECT_EQ(sent, first_mic_everywhere());

            hang_up(uplink, kUplink);
            // These globals outlive the handle. Left as they are, the next start would meet the
            // special set at once.
            g_resident_info.scene = g_resident_info.bt_nrec = g_resident_info.hac = 0;
        }
    }
}

TEST_F(NvUpdate, OfSeveralCausesTheNearestSetWins)
{
    // Covered in scene 1: 102 is for both, 12 for the covered microphone, 94 for the scene.
    const std::pair<std::vector<int>, int32_t> kCases[] = {{{102, 12, 94}, 102}, {{12, 94}, 12}, {{94}, 94}, {{}, 4}};
    for (const auto& [specials, expected] : kCases) {
        std::map<int, NvValues> sets = {{0, misc_values(kDevices)}, {4, {}}};
        for (const int nvid : specials) {
            sets[nvid] = {};
        }
        // The scene is known before start, the covered microphone only after it, so the update has
        // to weigh both.
        g_resident_info.scene = 1;
        start(sets);
        handle().mic_check.mic_err_nv[kMcHandsfree] = 1;
        EXPECT_EQ(update_nv_params(&handle(), false, false), 0);
        EXPECT_EQ(handle().nvid, expected);
        hang_up(uplink, kUplink);
    }
}

TEST_F(NvUpdate, AShortSetLeavesNothingOfTheLastOne)
{
    // Value 511 is the last of 512, and its low byte lies at 2 * 511 = 1022.
    start({{0, misc_values(kDevices)}, {1, {{511, 7}}}, {4, {}}}, kDeviceHandset);
    const auto* params = static_cast<const uint8_t*>(handle().nv_params);
    EXPECT_EQ(params[1022], 7);
    EXPECT_EQ(tx.set_device(uplink, 0, kDeviceHandsfree), 0);
    // The same pointer is read again: a new set overwrites the handle's memory in place, and the
    // values that it doesn't state have to become 0.
    EXPECT_EQ(params[1022], 0);
}

TEST_F(NvUpdate, WhatCantBeUsedSwitchesToBypass)
{
    const NvValues seven_mics = {{0, 7}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 10}, {6, 16}};
    const NvValues long_frame = {{0, 2}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 41}, {6, 16}};
    const NvValues no_rate = {{0, 2}, {1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 10}, {6, 0}};
    start({{0, misc_values(kDevices)}, {4, {}}, {9, seven_mics}, {2, long_frame}, {3, no_rate}});

    const struct {
        uint32_t device;
        int32_t state;
        const char* text;
    } cases[] = {
        {kDeviceHandset | kDeviceHandsfree, kStateNvRead, "channels[0](7) > max_channels[0](6)"},
        {kDeviceHeadset, kStateNvRead, "invalid msPerFrame: 41"},
        {kDeviceHeadphones, kStateNvRead, "invalid rate: 0"},
        {kDeviceBluetoothScoCar, kStateReady, "nvid(7) is not in the xml"},
        {0x80, kStateReady, "get an invalid nvid by device: 0x80"},
    };
    for (const auto& c : cases) {
        // Back to a good set between the cases, which also shows that a success clears the error
        // bits of the last case.
        EXPECT_EQ(tx.set_device(uplink, 0, kDeviceHandsfree), 0);
        EXPECT_EQ(handle().state, kStateReady);
        EXPECT_EQ(handle().bypass[kUplink].bits, 0u);
        EXPECT_EQ(tx.set_device(uplink, 0, c.device), 0);
        EXPECT_EQ(handle().state, c.state) << c.text;
        EXPECT_EQ(handle().bypass[kUplink].bits, kBypassError);
        EXPECT_EQ(handle().bypass[kDownlink].bits, kBypassError);
        EXPECT_TRUE(phone.logged(c.text)) << c.text;
    }
}

// The frame path has no room for more channels, and needs at least these.
TEST_F(NvUpdate, LayoutsHaveLimits)
{
    start({{0, misc_values(kDevices)}, {4, {}}});
    // Points into the stored set, so each layout can be written in place without a new file or
    // handle.
    auto* const set = const_cast<uint16_t*>(get_voip_nv_parameters(4, nullptr));
    const struct {
        int least, most;
    } kLimits[] = {{1, 6}, {0, 4}, {1, 2}, {1, 1}, {1, 2}, {1, 40}};  // the five streams' channels; ms
    for (int value = 0; value < 6; ++value) {
        const auto [least, most] = kLimits[value];
        // For the microphones this gives 0, 1, 6 and 7, of which 1 and 6 have to be accepted.
        for (const int count : {least - 1, least, most, most + 1}) {
            // Less than 0 can't be written into an unsigned value, and the fake takes 0
            // microphones for a set without a layout.
            if (count < (value == 0 ? 1 : 0)) {
                continue;
            }
            const uint16_t layout[] = {2, 1, 1, 1, 1, 10, 16};
            // Starts from a good layout each time, so that only one value is ever out of range.
            std::copy(std::begin(layout), std::end(layout), set);
            set[value] = static_cast<uint16_t>(count);
            const bool fits = count >= least && count <= most;
            EXPECT_EQ(update_nv_params(&handle(), true, true), fits ? 0 : -EINVAL) << count << " for " << value;
        }
    }
}

TEST_F(NvUpdate, ARefusalOfTheAlgorithmsIsAFailureWhateverItsSign)
{
    start({{0, misc_values(kDevices)}, {4, {}}});
    for (const int32_t code : {-19, 4}) {
        for (int32_t* result : {&fake.init_result, &fake.param_result}) {
            *result = code;
            // Negative codes are passed on, while a positive one such as 4 becomes -EINVAL.
            // Otherwise a caller that looks for negative results would miss it.
            EXPECT_EQ(update_nv_params(&handle(), true, true), code < 0 ? code : -EINVAL);
            EXPECT_EQ(handle().state, kStateNvRead);
            // No set counts as being in force. If number 4 were kept, the next update would find
            // nothing changed and skip the set.
            EXPECT_EQ(handle().nvid, -1);
            *result = 0;
            EXPECT_EQ(update_nv_params(&handle(), false, false), 0);
            EXPECT_EQ(handle().state, kStateReady);
        }
    }
    EXPECT_TRUE(phone.logged("[update_nv_params_by_nvid:"));
    // Each line that names a function of the algorithms has to carry the same prefix, whichever of
    // the two calls failed.
    for (const auto& line : phone.log()) {
        if (line.text.find("AudioVqeVoice") != std::string::npos) {
            EXPECT_TRUE(line.text.starts_with("[update_nv_params_by_nvid:")) << line.text;
        }
    }
}

// New parameters alone don't change the frame that the algorithms work with.
TEST_F(NvUpdate, AnotherLayoutNeedsAnotherInit)
{
    start({{0, misc_values(kDevices)},
           {4, {}},
           {94, {}},
           {179, {{0, 3}, {1, 1}, {2, 2}, {3, 1}, {4, 1}, {5, 16}, {6, 16}}}});
    const int inits = fake.inits;
    g_resident_info.scene = 1;
    EXPECT_EQ(update_nv_params(&handle(), false, false), 0);
    // Sets 4 and 94 both have the default layout, so SetParam alone is enough.
    EXPECT_EQ(fake.inits, inits);
    g_resident_info.scene = 2;
    EXPECT_EQ(update_nv_params(&handle(), false, false), 0);
    EXPECT_EQ(fake.inits, inits + 1);
    // 16 ms at 16 kHz are 256 samples. The new length has to reach the handle along with the Init.
    EXPECT_EQ(handle().algo_config.frame_lap, 256u);
}

// Works on numbers alone and needs no call, so it does without the fixture.
TEST(Scenes, MapSetsBothWays)
{
    const struct {
        int32_t nvid, from, to, expected;
    } cases[] = {{18, 0, 1, 18}, {5, 0, 2, 180}, {180, 2, 0, 5}, {200, 0, 1, 200}, {4, 0, 3, 4}, {4, 0, -1, 4}};
    for (const auto& c : cases) {
        EXPECT_EQ(get_nvid_by_scene(c.nvid, c.from, c.to), c.expected) << c.nvid;
    }
}

}  // namespace

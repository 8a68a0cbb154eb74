// Parameter texts while a call runs.
#include "framework/fake_algorithms/fake_algorithms.h"
#include "framework/test_call.h"

// Checks that parameter texts sent during a call make the uplink change its parameter set, and
// that the opposite text changes it again. Sets and scene mapping are written before create, and
// nvid is compared right after each setParameter.
TEST_F(TestCall, ParameterTextsChooseTheRunningSet)
{
    fake = {};
    phone.write("/proc/device-tree/audio_hw_config/audio_capability/voip_scene_support", "true");
    phone.write("/chip_prod/etc/audio/voip/voip_appscene_mapping.xml",
                R"(<S><VOIPSCENE ID="1" APPSCENE_ID="{game}" PRIORITY="2"/></S>)");
    write_sets(
        {{0, misc_values({kDeviceHandset, kDeviceBluetoothScoCar})}, {1, {}}, {18, {}}, {7, {}}, {8, {}}, {91, {}}});
    ASSERT_EQ(tx.create(&uplink), 0);
    const voip_stream_format_t format = format_of(16000);
    ASSERT_EQ(tx.set_config(uplink, &format, 0, kDeviceHandset), 0);
    EXPECT_EQ(at(uplink)->nvid, 1);

    const struct {
        const char* text;
        uint32_t device;
        int32_t nvid;
    } kSteps[] = {
        {"VOIP_APPSCENE=game", kDeviceHandset, 91},         {"VOIP_APPSCENE=other", kDeviceHandset, 1},
        {"VOICE_HAC_Enable=true", kDeviceHandset, 18},      {"VOICE_HAC_Enable=false", kDeviceHandset, 1},
        {"bt_headset_nrec=off", kDeviceBluetoothScoCar, 8}, {"bt_headset_nrec=on", kDeviceBluetoothScoCar, 7},
    };
    for (const auto& step : kSteps) {
        // The device goes first because the text is judged with it: the nrec texts expect 8 and 7
        // on the car device.
        tx.set_device(uplink, 0, step.device);
        EXPECT_EQ(tx.setParameter(uplink, step.text), 0);
        EXPECT_EQ(at(uplink)->nvid, step.nvid) << step.text;
    }

    ASSERT_EQ(rx.create(&downlink), 0);  // from now on the last handle is the downlink's
    tx.setParameter(uplink, "VOIP_VOIPALGOBYPASS_STATUS=open");
    // The request is checked after frames have run, on the uplink's handle, although g_handle now
    // names the downlink's.
    talk(16000);
    EXPECT_EQ(at(uplink)->bypass[kUplink].bits & kBypassRequested, kBypassRequested);
}

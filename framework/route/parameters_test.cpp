/*
 * Drives the parameter calls against a simulated phone and looks at what they leave behind: fields
 * of g_resident_info, the package name, messages to the DSP and log lines. No test here opens a
 * handle, so settings are checked as kept values rather than as effects on a running call. The
 * fixture writes the configuration files first and then runs voip_init, because a changed file
 * counts only after another voip_deinit and voip_init. State is global and outlives a test, so the
 * fixture sets it at the start and clears it at the end.
 */
#include "framework/route/parameters.h"

#include <gtest/gtest.h>

#include <cstring>

#include "framework/handle.h"
#include "framework/settings/shared_config.h"
#include "platform/host/test_phone.h"

using phone::TestPhone;

namespace {

class Parameters : public testing::Test {
protected:
    Parameters()
    {
        phone_.add_dsp();
        g_resident_info = {0, 0, 0, 0, 0, -1, 4, 4, 1};
        configure("[0,0,0]");
    }
    // The body runs before phone_ is destroyed, so voip_deinit still finds the simulated phone.
    ~Parameters() override
    {
        voip_deinit();
        std::memset(g_cur_pkg_name, 0, sizeof(g_cur_pkg_name));
        g_ap_algo_enable = g_voip_scene_support = false;
    }

    // A phone with three call scenes, and this text as its miscellaneous settings; none: calls aren't processed here.
    void configure(const std::string& misc)
    {
        const std::string flags = "/proc/device-tree/audio_hw_config/audio_capability/";
        const std::string files = "/chip_prod/etc/audio/voip/";
        phone_.write(flags + "voip_scene_support", "true");
        phone_.write(flags + "voip_ap_algo_enable", misc.empty() ? "false" : "true");
        // No product name is written, so the search for a parameter file ends at voip_default.xml.
        // The text becomes the set with ID 0.
        phone_.write(files + "voip_default.xml", "<V><NV ID=\"0\" PARAM_VALUE=\"" + misc + "\"/></V>");
        phone_.write(files + "voip_appscene_mapping.xml",
                     R"(<S><VOIPSCENE ID="0" APPSCENE_ID="{a,b}" PRIORITY="5"/><VOIPSCENE ID="2" APPSCENE_ID="xd,d"/>
                        <VOIPSCENE ID="1" APPSCENE_ID="{cc,c e}" PRIORITY="2"/></S>)");
        // Tests call this again after the constructor did; the earlier state has to go before the
        // new files are read.
        voip_deinit();
        voip_init();
        phone::clear_records();
    }

    std::string query(const char* text)
    {
        // The answer belongs to the caller and is released with free, which also accepts null.
        char* answer = voip_getParameter(nullptr, text);
        const std::string result = answer == nullptr ? "(null)" : answer;
        std::free(answer);
        return result;
    }

    TestPhone phone_;
};

}  // namespace

TEST_F(Parameters, SettingsAreKeptForTheNextHandle)
{
    const auto& info = g_resident_info;
    const auto set = [](const char* text) { EXPECT_EQ(voip_setParameter(nullptr, text), 0) << text; };
    set("VOICE_BT_Nrec=off");
    // The field is the inverse of the text: "off" stores 1 and "on" stores 0.
    EXPECT_EQ(info.bt_nrec, 1);
    set("VOIP_BT_Nrec=on");
    EXPECT_EQ(info.bt_nrec, 0);
    set("a=1;bt_headset_nrec=off");
    EXPECT_EQ(info.bt_nrec, 1);
    set("VOIP_BT=on");
    // Without a key the text is accepted with 0, but the value from the step before stays.
    EXPECT_EQ(info.bt_nrec, 1);

    set("VOIP_HAC_Enable=true");
    set("VOIP_HAC_Enable=yes");
    EXPECT_EQ(info.hac, 1);

    set("VOIP_MD_MODE=CLOSE");
    EXPECT_EQ(info.md_mode, 9);
    set("VOIP_MD_MODE=FAST");
    // An unknown mode still returns 0; it replaces the 9 with -1 and leaves a log line.
    EXPECT_EQ(info.md_mode, -1);
    EXPECT_TRUE(phone_.logged("invalid md mode: FAST"));

    set("VOIP_VOIPALGOBYPASS_STATUS=open");
    EXPECT_EQ(info.ul_bypass, 1);

    set("VOIP_PKGNAME=com.example=1");
    EXPECT_STREQ(g_cur_pkg_name, "com.example=1");
    set(("VOIP_PKGNAME=" + std::string(128, 'x')).c_str());
    // A name of 128 characters is not cut to fit: the field ends up empty, and the former name is
    // gone too.
    EXPECT_STREQ(g_cur_pkg_name, "");
}

TEST_F(Parameters, TextsThatCannotBeSplitAreRefused)
{
    EXPECT_EQ(voip_setParameter(nullptr, "VOIP_HAC_Enable"), -22);
    // The "_" stands behind the "=", so it doesn't separate a path from a name.
    EXPECT_EQ(voip_setParameter(nullptr, "VOIP=x_y"), -22);
    EXPECT_EQ(voip_setParameter(nullptr, nullptr), -12);
    EXPECT_EQ(voip_setParameter(nullptr, "OTHER_HAC_Enable=true"), 0);
    EXPECT_EQ(g_resident_info.hac, 0);
}

TEST_F(Parameters, ScenesGoByPriorityToHandleAndDsp)
{
    // The lower priority number wins: "b,cc" fits scene 0 with 5 and scene 1 with 2, and gives 1.
    // "ab" is no entry of the list and falls back to 0.
    const struct {
        const char* app_scenes;
        int scene;
    } kCases[] = {{"b,cc", 1}, {"c", 1}, {"e", 1}, {"b", 0}, {"ab", 0}, {"d", 0}, {",,cc", 1}, {"", 0}};
    for (const auto& c : kCases) {
        phone::clear_records();
        voip_setParameter(nullptr, (std::string("VOIP_APPSCENE=") + c.app_scenes).c_str());
        EXPECT_EQ(g_resident_info.scene, c.scene) << c.app_scenes;
        const auto messages = phone::dsp_messages();
        ASSERT_EQ(messages.size(), 1u);
        EXPECT_EQ(messages[0][16], 1);
        EXPECT_EQ(messages[0][20], c.scene) << c.app_scenes;
    }
    // A scene without priority is known, but never chosen.
    EXPECT_EQ(g_voip_appscene_mappings[2].priority, -1);
    // With one it is: "d" is found behind "xd", even as the list's last character.
    g_voip_appscene_mappings[2].priority = 1;
    EXPECT_EQ(voip_pickup_scene("d"), 2);
    // "x" is merely the beginning of "xd", and a partial match doesn't count.
    EXPECT_EQ(voip_pickup_scene("x"), 0);
    g_voip_scene_support = false;
    EXPECT_EQ(voip_pickup_scene("d"), 0);
}

TEST_F(Parameters, PhoneThatProcessesElsewhereTakesOnlyTheScene)
{
    configure("");
    voip_setParameter(nullptr, "VOIP_PKGNAME=x");
    voip_setParameter(nullptr, "VOIP_HAC_Enable=true");
    voip_setParameter(nullptr, "VOIP_APPSCENE=cc");
    EXPECT_STREQ(g_cur_pkg_name, "");
    EXPECT_EQ(g_resident_info.hac, 0);
    // The scene goes to the DSP as 1 but isn't kept here, where the field stays 0.
    EXPECT_EQ(g_resident_info.scene, 0);
    ASSERT_EQ(phone::dsp_messages().size(), 1u);
    EXPECT_EQ(phone::dsp_messages()[0][20], 1);
    EXPECT_EQ(query("VOIP_ALGO_RATE"), "16000");
}

TEST_F(Parameters, AnswersTheSupportedRates)
{
    const struct {
        const char* misc;
        const char* rates;
    } kCases[] = {{"[0,0,0]", "16000,48000"}, {"[0,0,1]", "16000"}, {"[0,0,2]", "48000"}, {"[0,0,3]", "16000,48000"}};
    for (const auto& c : kCases) {
        configure(c.misc);
        EXPECT_EQ(query("VOIP_ALGO_RATE"), c.rates) << c.misc;
    }
    EXPECT_EQ(query("VOICE_ALGO_RATE"), "(null)");
    EXPECT_EQ(query("VOIP_ALGO"), "(null)");
    EXPECT_EQ(query("VOIP"), "(null)");
    EXPECT_EQ(voip_getParameter(nullptr, nullptr), nullptr);
}

TEST_F(Parameters, APhoneMayIgnoreTheWishToBypass)
{
    voip_setParameter(nullptr, "VOIP_VOIPALGOBYPASS_STATUS=open");
    EXPECT_EQ(g_resident_info.ul_bypass, 1);
    voip_setParameter(nullptr, "VOIP_VOIPALGOBYPASS_STATUS=close");
    // Back to 0, so that the last check below can show that "open" changed nothing.
    EXPECT_EQ(g_resident_info.ul_bypass, 0);

    configure("[0,0,0,0,1]");  // applications have no say
    voip_setParameter(nullptr, "VOIP_VOIPALGOBYPASS_STATUS=open");
    EXPECT_EQ(g_resident_info.ul_bypass, 0);
}

TEST_F(Parameters, AsksTheHostWhenItRegisters)
{
    const auto answer = [](const char* key, char* value, size_t size) {
        std::memset(value, 'x', size);  // without a terminator
        if (std::strcmp(key, "VOIP_APPSCENE") == 0) {
            std::strcpy(value, "cc");
        }
        // Success is reported for every key, so the unterminated texts reach the code that stores
        // them.
        return 0;
    };
    EXPECT_EQ(voip_register_para_callback(answer), 0);
    EXPECT_EQ(g_resident_info.scene, 1);
    EXPECT_STREQ(g_cur_pkg_name, "");
    EXPECT_TRUE(phone_.logged("strcpy_s for 'xxx"));
    EXPECT_EQ(voip_register_para_callback(nullptr), 0);
}

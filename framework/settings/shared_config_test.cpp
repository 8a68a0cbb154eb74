/*
 * Runs the settings reader on a simulated phone: each test writes XML files under its root, has
 * them read by voip_deinit and voip_init, then checks getters, global tables, log lines and the
 * messages that reached the DSP. Since the settings live in globals, what one test loads would
 * still be there for the next without the deinit in the fixture. Files have to be written before
 * read_again, which is the step that loads them.
 */
#include "framework/settings/shared_config.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "platform/host/test_phone.h"

using phone::TestPhone;

namespace {

constexpr const char* kFlags = "/proc/device-tree/audio_hw_config/audio_capability/";
constexpr const char* kFiles = "/chip_prod/etc/audio/voip/";

class SharedConfig : public testing::Test {
protected:
    // The flags are written here but voip_init is left to read_again, so a test can add its XML
    // files first.
    SharedConfig()
    {
        phone_.add_dsp();
        phone_.write(std::string(kFlags) + "voip_scene_support", "true");
        phone_.write(std::string(kFlags) + "voip_ap_algo_enable", "true");
    }
    // The body runs before phone_ is destroyed, so voip_deinit still finds the simulated phone in
    // place.
    ~SharedConfig() override { voip_deinit(); }

    void read_again()
    {
        // Log and records are cleared between deinit and init, so what a test finds there comes
        // from the new init alone.
        voip_deinit();
        phone_.clear_log();
        phone::clear_records();
        voip_init();
    }

    bool allowed(const char* package)
    {
        // At most size - 1 bytes are copied, so a long name gets no terminator from strncpy. The
        // memset below leaves the last byte 0 for the next call, and keeps the name from leaking
        // into later checks.
        std::strncpy(g_cur_pkg_name, package, sizeof(g_cur_pkg_name) - 1);
        const bool result = voip_pkg_is_allow_48k_algo();
        std::memset(g_cur_pkg_name, 0, sizeof(g_cur_pkg_name));
        return result;
    }

    TestPhone phone_;
};

}  // namespace

TEST_F(SharedConfig, MiscellaneousSetReachesGettersAndDsp)
{
    // Values are hexadecimal: FFFA is -6 as a signed 16-bit gain, 64 is 100. The tail "2,0,
    // 1,0,2,0" holds 32-bit numbers with the low half first: two devices, 1 and 2.
    phone_.write(std::string(kFiles) + "voip_default.xml",
                 R"(<V><NV ID="0" PARAM_VALUE="[FFFA,3,1,1,1,203,64,5, 0,0,0,0, 0,0,2,0, 1,0,2,0]"/></V>)");
    read_again();
    int16_t gains[2] = {};
    // Room for one gain isn't enough: the array keeps its 0. With room for two, both values
    // arrive.
    get_ap_algo_bypass_gain(gains, 1);
    EXPECT_EQ(gains[0], 0);
    get_ap_algo_bypass_gain(gains, 2);
    EXPECT_THAT(gains, testing::ElementsAre(-6, 3));
    EXPECT_EQ(get_ap_algo_support_rates(), kAlgoRate16k);
    EXPECT_EQ(get_md_fade_params(), 0x203);
    EXPECT_EQ(get_rms_print_interval(), 100);
    EXPECT_EQ(get_algo_type_config(), 5);
    EXPECT_TRUE(is_mic_check_enabled());
    EXPECT_TRUE(ignore_app_bypass());
    uint32_t count = 0;
    const uint32_t* devices = get_ap_algo_supported_devices(&count);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(devices[1], 2u);

    // 16 bytes come first, and the 0xc8 at offset 12 is 200, the 216 bytes less those 16. The
    // device count is at offset 24, the devices 1 and 2 at 28 and 32; the rest is zero.
    std::vector<uint8_t> message = {0x92, 0xdd, 0, 0, 2, 0, 0, 0, 7, 0, 0, 0, 0xc8, 0, 0, 0, 2, 0,
                                    0,    0,    0, 0, 0, 0, 2, 0, 0, 0, 1, 0, 0,    0, 2, 0, 0, 0};
    message.resize(216);
    EXPECT_THAT(phone::dsp_messages(), testing::ElementsAre(message));

    // Once the file is gone, nothing of it is left, and the DSP knows.
    std::filesystem::remove(phone_.path(std::string(kFiles) + "voip_default.xml"));
    read_again();
    EXPECT_FALSE(g_ap_algo_enable);
    // count still holds 2 from above, so the 0 shows that the getter writes it for an empty list
    // too.
    get_ap_algo_supported_devices(&count);
    EXPECT_EQ(count, 0u);
    ASSERT_EQ(phone::dsp_messages().size(), 1u);
    // Offset 24 is the low byte of the device count, which was 2 in the first message.
    EXPECT_EQ(phone::dsp_messages()[0][24], 0);
}

TEST_F(SharedConfig, TooManyDevicesAreCut)
{
    // Empty places read as 0 and move D, which is 13, to where the test above has its device count
    // of 2.
    phone_.write(std::string(kFiles) + "voip_default.xml", R"(<V><NV ID="0" PARAM_VALUE="[,,,,,,,,,,,,,,D,]"/></V>)");
    read_again();
    uint32_t count = 0;
    get_ap_algo_supported_devices(&count);
    EXPECT_EQ(count, 12u);
    EXPECT_TRUE(phone_.logged("dev number(13) in xml > 12"));
}

TEST_F(SharedConfig, FirstSceneOfAnIdWins)
{
    phone_.write(std::string(kFiles) + "voip_appscene_mapping.xml",
                 R"(<S><VOIPSCENE ID="0" NAME="call" APPSCENE_ID="{a,b}" PRIORITY="5"/><VOIPSCENE NAME="none"/>
                    <VOIPSCENE ID="0" NAME="late"/><VOIPSCENE ID="3" NAME="far"/><VOIPSCENE ID="2"/></S>)");
    // The second round starts from tables that were filled and then released, and must end with
    // the same contents and the same log lines.
    for (int life = 0; life < 2; life++) {
        read_again();
        EXPECT_STREQ(g_voip_appscene_mappings[0].name, "call");
        EXPECT_STREQ(g_voip_appscene_mappings[0].app_scenes, "{a,b}");
        EXPECT_EQ(g_voip_appscene_mappings[0].priority, 5);
        // The ID is the index of the entry. No scene has ID 1, so that entry keeps the id -1;
        // attributes missing from scene 2 likewise leave -1 and nullptr.
        EXPECT_EQ(g_voip_appscene_mappings[1].id, -1);
        EXPECT_EQ(g_voip_appscene_mappings[2].id, 2);
        EXPECT_EQ(g_voip_appscene_mappings[2].priority, -1);
        EXPECT_EQ(g_voip_appscene_mappings[2].name, nullptr);
        EXPECT_TRUE(phone_.logged("voip scene id(0) has been parsed. Ignore this node"));
        EXPECT_TRUE(phone_.logged("invalid voip scene id: 3. Ignore this node"));
    }
}

TEST_F(SharedConfig, PackageListsDecideOn48k)
{
    const struct {
        const char *block, *white;
        // Expected answers for the packages a, b and c. The strings end inside a tag, because the
        // loop below appends the closing ">".
        bool a, b, c;
    } kCases[] = {
        {R"(NUM="1"><PKG NAME="a"/)", R"(NUM="1"><PKG NAME="b"/)", false, true, true},
        {R"(NUM="0")", R"(NUM="1"><PKG NAME="b"/)", false, true, false},
        {R"(NUM="0")", R"(NUM="0")", true, true, true},
        {R"(NUM="-1")", R"(N="1")", true, true, true},
        {R"(NUM="0")", R"(NUM="3"><PKG NAME="a"/><PKG/><PKG NAME="b"/)", true, true, false},
        {R"(NUM="0")", R"(NUM="1"><PKG NAME="a"/><PKG NAME="b"/)", true, false, false},
    };
    for (const auto& c : kCases) {
        phone_.write(
            std::string(kFiles) + "voip_pkg_list.xml",
            std::string("<L><BLOCK_LIST ") + c.block + "></BLOCK_LIST><WHITE_LIST " + c.white + "></WHITE_LIST></L>");
        read_again();
        EXPECT_EQ(allowed("a"), c.a) << c.block << c.white;
        EXPECT_EQ(allowed("b"), c.b) << c.block << c.white;
        EXPECT_EQ(allowed("c"), c.c) << c.block << c.white;
    }
    // The log is cleared in each round, so this line stems from the last case.
    EXPECT_TRUE(phone_.logged("node num(2) > specified pkg num(1)"));
}

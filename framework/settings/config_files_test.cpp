/*
 * Checks which file name comes out for a simulated phone with given device-tree entries,
 * properties and files. The parameter file and the DSP configuration are asked through two small
 * helpers that return the name as a string. Files are added step by step within a test, so the
 * same question gets a better answer each time one appears.
 */
#include "framework/settings/config_files.h"

#include <gtest/gtest.h>

#include "platform/host/test_phone.h"

using phone::TestPhone;

namespace {

constexpr const char* kProduct = "/proc/device-tree/audio_hw_config/product_name";
constexpr const char* kRegion = "/proc/device-tree/audio_hw_config/audio_capability/voice_region_enable";

// The buffer starts out empty, so an empty string means that no file was found.
std::string voip_file()
{
    char name[256] = {};
    get_algo_param_name(name, sizeof(name), "voip");
    return name;
}

std::string dsp_file()
{
    char name[256] = {};
    get_configuration_filename(name, sizeof(name));
    return name;
}

}  // namespace

// Each row's phone has the files of all variants; the best one wins. Without it
// the normal one is taken, where a second look is allowed.
TEST(ConfigFiles, PicksTheVariantOfThePhone)
{
    // The rows show the rank: "x" from the customer wins over certification and region, "ce" wins
    // over the region, and a region counts only with "true" in the device tree. A certification
    // value of "10" is not "1".
    const struct {
        const char *product, *custom, *certified, *region_enabled, *region;
        const char* expected;
        bool retries;
    } kCases[] = {
        {"abc_def", "", "", "", "eu", "normal", false}, {"abc_def", "", "1", "true", "eu", "ce", true},
        {"abc_def", "", "10", "", "", "normal", false}, {"abc_def", "x", "1", "true", "eu", "x", true},
        {"abc_def", "", "", "true", "eu", "eu", true},  {"abc_def", "", "", "false", "eu", "normal", false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.expected);
        TestPhone phone;
        phone.write(kProduct, c.product);
        phone.write(kRegion, c.region_enabled);
        phone.set_property("vendor.audio.cust_extra_path", c.custom);
        phone.set_property("ro.config.ce_authenticate", c.certified);
        phone.set_property("ro.config.voice_cfg", c.region);
        // Lies on /vendor, which is searched before /system, so in the "normal" rows it also wins
        // over the file written below.
        const std::string best = std::string("/vendor/etc/audio/voip/voip_abc_") + c.expected + ".xml";
        EXPECT_EQ(voip_file(), "");
        EXPECT_EQ(phone.logged("doesn't exist, try the normal one"), c.retries);
        phone.write("/system/etc/audio/voip/voip_abc_normal.xml", "");
        EXPECT_EQ(voip_file(), "/system/etc/audio/voip/voip_abc_normal.xml");
        phone.write(best, "");
        EXPECT_EQ(voip_file(), best);
    }
}

TEST(ConfigFiles, PhoneWithoutProductNameTakesTheDefault)
{
    TestPhone phone;
    phone.write("/product/etc/audio/voip/voip_default.xml", "");
    EXPECT_EQ(voip_file(), "/product/etc/audio/voip/voip_default.xml");
    // "def" is a beginning of "default" and is therefore treated as the default product.
    phone.write(kProduct, "def");
    EXPECT_EQ(voip_file(), "/product/etc/audio/voip/voip_default.xml");
}

TEST(ConfigFiles, DspConfigurationIsNamedAfterTheWholeProductText)
{
    TestPhone phone;
    phone.write(kProduct, "abc_def");
    EXPECT_EQ(dsp_file(), "chip_prod/etc/audio/algorithm/algorithm_normal.xml");
    phone.write("/product/etc/audio/algorithm/algorithm_abc_def_normal.xml", "");
    EXPECT_EQ(dsp_file(), "/product/etc/audio/algorithm/algorithm_abc_def_normal.xml");

    // With size 0 not even a terminator may be written.
    char untouched = 'x';
    get_configuration_filename(&untouched, 0);
    EXPECT_EQ(untouched, 'x');
    EXPECT_TRUE(phone.logged("invalid size"));
}

// "/product/etc/" exists but is no configuration file; what is left is the start of the default.
TEST(ConfigFiles, CutPathIsNoResult)
{
    TestPhone phone;
    phone.write("/product/etc/x", "");
    // Room for 13 characters, exactly the length of "/product/etc/": the cut path would pass a
    // test for existence.
    char name[14] = {};
    get_configuration_filename(name, sizeof(name));
    EXPECT_STREQ(name, "chip_prod/etc");
}

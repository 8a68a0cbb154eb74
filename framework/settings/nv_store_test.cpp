/*
 * Runs the parameter store against files of a simulated phone and checks what comes out of it. The
 * parsing tests write an XML file, load the store and look sets up by id, with the log showing why
 * a value or a set was refused. Other tests cover the fallback from a product's file to the
 * default one, the arithmetic between base sets and 48 kHz variants, and the size check on weight
 * files. The store is global, so a test has to empty it before it loads another file.
 */
#include "framework/settings/nv_store.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/host/test_phone.h"

using phone::TestPhone;

namespace {

constexpr const char* kDefaultFile = "/chip_prod/etc/audio/voip/voip_default.xml";
constexpr const char* kProduct = "/proc/device-tree/audio_hw_config/product_name";

class NvStore : public testing::Test {
protected:
    // Runs before phone_ is destroyed, so the store is emptied while the simulated phone still
    // exists, and no set reaches the next test.
    ~NvStore() override { voip_nv_parameters_deinit(); }

    // One file with set 7, whose text is the given one.
    std::vector<int> values_of(int length, const std::string& text)
    {
        phone_.write(kDefaultFile, "<V><NV_LENGTH VALUE=\"" + std::to_string(length) +
                                       "\"/><NV ID=\"7\" PARAM_VALUE=\"" + text + "\"/></V>");
        // Drops the sets of the previous case, as the table tests call this once for each row.
        voip_nv_parameters_deinit();
        EXPECT_EQ(voip_nv_parameters_init(), 0);
        size_t bytes = 0;
        const uint16_t* values = get_voip_nv_parameters(7, &bytes);
        return values == nullptr ? std::vector<int>{-1} : std::vector<int>(values, values + bytes / 2);
    }

    TestPhone phone_;
};

// Every set has the same id, so only the number of entries can make the store refuse the file.
std::string many_sets(int count)
{
    std::string text = "<V>";
    for (int i = 0; i < count; i++) {
        text += "<NV ID=\"1\" PARAM_VALUE=\"[1]\"/>";
    }
    return text + "</V>";
}

}  // namespace

TEST_F(NvStore, ReadsTheValueLists)
{
    // Values are hexadecimal with or without 0x, and unreadable or absent ones count as 0. The
    // last value needs a closing bracket as the very last character: "[1,2,3" and "{1,2,3} " both
    // lose the 3. Five digits after 0x refuse the set, while a bare fffff is cut to 65535.
    const struct {
        int length;
        const char* text;
        std::vector<int> values;  // -1: the set can't be used
    } kCases[] = {
        {3, "[0x0001, 0x0002,\n 0xFFFF]", {1, 2, 0xFFFF}},
        {3, "[10,,x]", {16, 0, 0}},
        {5, "[fffff,1]", {65535, 1, 0, 0, 0}},
        {5, "[1,2,3", {1, 2, 0, 0, 0}},
        {3, "{1,2,3}", {1, 2, 3}},
        {3, "{1,2,3} ", {1, 2, 0}},
        {3, "{1}2,3]9,", {0x12, 3, 0}},
        {2, "", {0, 0}},
        {4, "[1,2,3,4,5]", {-1}},
        {4, "[0x12345]", {-1}},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(values_of(c.length, c.text), c.values) << c.text;
    }
    // The counts in the log include the two ids ahead of the parameters: length 4 gives room for
    // 6, and index 2 is the first parameter.
    EXPECT_TRUE(phone_.logged("parameters count of nvid(7) is greater than 6"));
    EXPECT_TRUE(phone_.logged("voip algo value of index(2) is over 0xFFFF"));
}

// A slip of whoever edits the file counts as it stands, and the log names the set.
TEST_F(NvStore, WarnsOfValuesThatAreTooLargeOrLost)
{
    // The first value plus `others` gives the total: 511 others fill all 512 places, while 510
    // leave the last one at 0 and bring a warning. A list of 256 is also short, yet it passes
    // silently.
    const struct {
        const char* first;
        int others;
        const char* warning;  // null: none
    } kCases[] = {
        {"[1", 511, nullptr},
        {"[1", 255, nullptr},  // ends with its record
        {"[1", 510, "nvid(7) has 511 of 512 values"},
        {"[10362", 511, "nvid(7) has the value 10362, which counts as 0362"},
    };
    for (const auto& c : kCases) {
        std::string text = c.first;
        for (int i = 0; i < c.others; i++) {
            text += ",FFFF";
        }
        phone_.clear_log();
        EXPECT_EQ(values_of(512, text + "]").back(), c.others == 511 ? 0xFFFF : 0);
        const std::vector<phone::LogLine> log = phone_.log();
        EXPECT_EQ(std::ranges::count(log, kPhoneLogWarn, &phone::LogLine::level), c.warning == nullptr ? 0 : 1);
        // A null warning never gets streamed, because the check can't fail then.
        EXPECT_TRUE(c.warning == nullptr || phone_.logged(c.warning)) << c.warning;
    }
}

TEST_F(NvStore, FindsSetsByIdTheFirstOneFirst)
{
    // Without a usable length a set has 512 values, hence the 1024 bytes.
    for (const char* no_length : {"<NV_LENGTH/>", "<NV_LENGTH VALUE=\"-1\"/>", ""}) {
        phone_.write(
            kDefaultFile,
            std::string("<V>") + no_length +
                R"(<NV ID="3" PARAM_VALUE="[5]"/><NV ID="265" PARAM_VALUE="[6]"/><NV ID="3" PARAM_VALUE="[7]"/></V>)");
        voip_nv_parameters_deinit();
        ASSERT_EQ(voip_nv_parameters_init(), 0);
        size_t bytes = 0;
        ASSERT_NE(get_voip_nv_parameters(3, &bytes), nullptr);
        EXPECT_EQ(bytes, 1024u);
        EXPECT_EQ(get_voip_one_nv_bytes(), 1024u);
    }
    // These look at the store the last round left loaded. Id 3 occurs twice, and the 5 of the
    // first entry wins over the 7.
    EXPECT_EQ(*get_voip_nv_parameters(3, nullptr), 5);
    EXPECT_EQ(*get_voip_nv_parameters(265, nullptr), 6);
    EXPECT_EQ(get_voip_nv_parameters(4, nullptr), nullptr);
    EXPECT_EQ(get_voip_nv_parameters(266, nullptr), nullptr);
}

// A product's file that can't be used as a whole gives way to the default one.
TEST_F(NvStore, BrokenProductFileGivesWayToTheDefault)
{
    phone_.write(kProduct, "abc");
    phone_.write(kDefaultFile, R"(<V><NV ID="9" PARAM_VALUE="[1]"/></V>)");
    // An id past 265, a missing id, a missing value list and one entry too many each spoil the
    // whole file. Only the default file has set 9, so finding it proves the switch.
    for (const std::string& broken :
         {std::string(R"(<V><NV ID="266" PARAM_VALUE="[1]"/></V>)"), std::string(R"(<V><NV PARAM_VALUE="[1]"/></V>)"),
          std::string(R"(<V><NV ID="1"/></V>)"), many_sets(266)}) {
        phone_.write("/chip_prod/etc/audio/voip/voip_abc_normal.xml", broken);
        EXPECT_EQ(voip_nv_parameters_init(), 0);
        EXPECT_NE(get_voip_nv_parameters(9, nullptr), nullptr) << broken.substr(0, 50);
        voip_nv_parameters_deinit();
    }
    // 265 entries are still accepted. Set 1 isn't in the default file, so it must come from the
    // product's.
    phone_.write("/chip_prod/etc/audio/voip/voip_abc_normal.xml", many_sets(265));
    EXPECT_EQ(voip_nv_parameters_init(), 0);
    EXPECT_NE(get_voip_nv_parameters(1, nullptr), nullptr);
    voip_nv_parameters_deinit();

    // More sets than a 16-bit count can tell.
    phone_.write(kDefaultFile, many_sets(65541));
    phone_.write("/chip_prod/etc/audio/voip/voip_abc_normal.xml", "");
    EXPECT_EQ(voip_nv_parameters_init(), -22);
    EXPECT_EQ(get_voip_nv_parameters(1, nullptr), nullptr);
}

TEST(NvIds, MapBetweenBaseSetsAnd48kVariants)
{
    // A variant is first_48k + block * count + offset. Base 107 with uplink music has offset 16 in
    // its group, so 108 + 1 * 17 + 16 = 141, and 124 without music. Id 50 is a variant already and
    // stays as it is.
    const struct {
        uint8_t music[2];
        int base, variant, without_music;
    } kCases[] = {
        {{0, 0}, 1, 19, 19},     {{1, 1}, 18, 90, 36},    {{0, 0}, 91, 108, 108},  {{1, 0}, 107, 141, 124},
        {{0, 1}, 176, 230, 194}, {{1, 1}, 100, 168, 117}, {{1, 1}, 193, 265, 211}, {{1, 1}, 50, 50, 32},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(get_voip_48k_nvid(c.music, c.base), c.variant);
        EXPECT_EQ(to_non_md_nvid(c.variant), c.without_music);
    }
    EXPECT_EQ(to_non_md_nvid(219), 201);
    EXPECT_EQ(to_non_md_nvid(127), 110);
    EXPECT_EQ(to_non_md_nvid(5), 5);
}

TEST(Weights, OnlyFilesOfTheExactSizeAreTaken)
{
    TestPhone phone;
    phone.write("/chip_prod/etc/audio/voip/voip_md.prm", std::string(673'412, 'm'));
    phone.write("/chip_prod/etc/audio/voip/voip_nnnr.prm", std::string(2'035'064, 'n'));
    // One byte short of the expected size, so this slot must stay null while the others are
    // filled.
    phone.write("/chip_prod/etc/audio/voip/voip_aires.prm", std::string(843'011, 'a'));
    VqeBinParams bin = {};
    get_voip_bin_params(&bin);
    ASSERT_NE(bin.musicDetection, nullptr);
    ASSERT_NE(bin.noiseReduction, nullptr);
    EXPECT_EQ(static_cast<char*>(bin.noiseReduction)[2'035'063], 'n');
    EXPECT_EQ(bin.residualEcho, nullptr);
    EXPECT_TRUE(phone.logged("'AIRES' size error f_bytes/param_bytes: 843011/843012"));
    free_voip_bin_params(&bin);
    EXPECT_EQ(bin.musicDetection, nullptr);

    // One byte too many is refused just like one too few.
    phone.write("/chip_prod/etc/audio/voip/voip_nnnr.prm", std::string(2'035'065, 'n'));
    get_voip_bin_params(&bin);
    EXPECT_EQ(bin.noiseReduction, nullptr);
    free_voip_bin_params(&bin);
}

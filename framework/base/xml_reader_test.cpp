#include "framework/base/xml_reader.h"

#include <gtest/gtest.h>

#include "platform/host/test_phone.h"

using phone::TestPhone;

namespace {

int count_items(audio_utils_lib_t* lib, audio_utils_doc_t* doc, void* sum)
{
    int count = 0;
    if (lib->find(doc, "-TITEM") == 0) {
        while (lib->next(doc, "-TITEM") == 0) {
            int value = 0;
            if (lib->get_int(doc, "V", &value) == 0) {
                *static_cast<int*>(sum) += value;
            }
            count++;
        }
    }
    return count;
}

}  // namespace

TEST(XmlReader, CallsBackForEachReadableFile)
{
    TestPhone phone;
    phone.write("/etc/good.xml", R"(<L><ITEM V="3"/><ITEMS V="100"/><ITEM V="4"/><ITEM/></L>)");
    phone.write("/etc/bad.xml", "<L><ITEM");
    int sum = 0;
    EXPECT_EQ(parse_xml("/etc/good.xml", count_items, &sum), 3);
    EXPECT_EQ(sum, 7);
    EXPECT_TRUE(phone.logged("parsed '/etc/good.xml'  ret 3"));
    EXPECT_EQ(parse_xml("/etc/good.xml", nullptr, nullptr), 0);
    EXPECT_EQ(parse_xml("/etc/bad.xml", count_items, &sum), -22);
    EXPECT_TRUE(phone.logged("open file failed"));
    EXPECT_EQ(parse_xml("/etc/none.xml", count_items, &sum), -2);
    EXPECT_EQ(parse_xml(nullptr, count_items, &sum), -22);
}

TEST(XmlReader, FlagIsOnOnlyForExactlyTrue)
{
    TestPhone phone;
    const struct {
        std::string text;
        bool on;
    } kCases[] = {{"true", true}, {std::string("true\0", 5), true}, {"true\n", false}, {"false", false}, {"", false}};
    for (const auto& c : kCases) {
        phone.write("/proc/flag", c.text);
        bool flag = !c.on;
        parse_dtsi_to_bool("/proc/flag", &flag);
        EXPECT_EQ(flag, c.on) << '"' << c.text << '"';
    }
    bool flag = true;
    parse_dtsi_to_bool("/proc/none", &flag);
    EXPECT_FALSE(flag);
}

/*
 * Tests the XML parser library through its function table, the way a caller uses it at run time.
 * Each test writes a document to the test phone, opens it through a wrapper that ties library,
 * table and document to one scope, then moves between elements and reads attributes of the current
 * one. Position is state inside the document, so the order of the find and next calls decides what
 * each check sees. The last tests cover refused input and unloading.
 */
#include "platform/xml_parser.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

#include "platform/host/test_phone.h"

namespace {

// One file, opened as the library does it: the parser is loaded for it and goes with it.
struct OpenFile {
    audio_utils_lib_t lib = {};
    audio_utils_doc_t doc = {};
    int result = -1;

    explicit OpenFile(const char* path)
    {
        lib.handle = phone_dlopen("libaudio_xml_parser.so", RTLD_NOW);
        if (lib.handle == nullptr) {
            throw std::runtime_error(dlerror());
        }
        // `decltype` only takes the entry's type from the header, so the test needs no link to the
        // library; the address comes from `dlsym`.
        auto* fill = reinterpret_cast<decltype(&open_audio_utils_lib)>(dlsym(lib.handle, "open_audio_utils_lib"));
        if (fill == nullptr || fill(&lib) != 0) {
            throw std::runtime_error("the parser has no table");
        }
        result = lib.open(path, &doc);
    }

    ~OpenFile()
    {
        // A document that failed to open is not closed, but the table and the library are released
        // either way. `dlclose` comes last because the table's functions lie in the library's
        // code.
        if (result == 0) {
            lib.close(&doc);
        }
        lib.deinit(&lib);
        dlclose(lib.handle);
    }

    // Keeps a missing attribute (`nullopt`) apart from an empty one (""). The parser's buffer is
    // copied and freed here.
    std::optional<std::string> text(const char* name)
    {
        char* value = nullptr;
        int length = 0;
        if (lib.get_text(&doc, name, &value, &length) < 0) {
            return std::nullopt;
        }
        const std::string copy = value;
        EXPECT_EQ(copy.size(), static_cast<size_t>(length));
        std::free(value);
        return copy;
    }
};

constexpr char kPath[] = "/chip_prod/etc/test.xml";

TEST(XmlParser, DeliversEveryElementOnceInOrder)
{
    phone::TestPhone phone;
    phone.write(kPath, R"(<?xml version="1.0"?>
        <VOIP><!-- NV --><NV_LENGTH VALUE="512"/><SET><NV ID="0"/>text</SET><NV ID="1"/><NV ID="2"><NV ID="3"/></NV></VOIP>)");
    OpenFile file(kPath);
    ASSERT_EQ(file.result, 0);

    for (int round = 0; round < 2; ++round) {  // `find` begins at the start each time
        ASSERT_EQ(file.lib.find(&file.doc, "-TNV"), 0);
        EXPECT_EQ(file.text("ID"), "0");
        std::string order;
        // The first `next` delivers the element that `find` already made current, so 0 is read
        // again. Element 3 lies inside 2 and follows it in document order. NV_LENGTH is passed
        // over, as a tag must match whole.
        while (file.lib.next(&file.doc, "-TNV") == 0) {
            order += file.text("ID").value();
        }
        EXPECT_EQ(order, "0123");
    }

    // A further element of another tag follows the found one.
    ASSERT_EQ(file.lib.find(&file.doc, "-TNV_LENGTH"), 0);
    EXPECT_EQ(file.lib.next(&file.doc, "-TNV"), 0);
    EXPECT_EQ(file.text("ID"), "0");

    // After a vain search everything begins anew.
    EXPECT_LT(file.lib.find(&file.doc, "-TMISSING"), 0);
    EXPECT_EQ(file.text("ID"), std::nullopt);
    // With no element found there is no list to walk, while `next` starts from the top and reaches
    // ID 0.
    EXPECT_LT(file.lib.next_item(&file.doc, "-TNV"), 0);
    EXPECT_EQ(file.lib.next(&file.doc, "-TNV"), 0);
    EXPECT_EQ(file.text("ID"), "0");
    EXPECT_LT(file.lib.find(&file.doc, "NV"), 0);
}

TEST(XmlParser, ItemsEndWithTheirList)
{
    phone::TestPhone phone;
    phone.write(kPath, R"(<L><BLOCK_LIST NUM="2"><PKG NAME="a"/><PKG NAME="b"/></BLOCK_LIST>
        <WHITE_LIST NUM="1"><PKG NAME="c"/></WHITE_LIST><EMPTY_LIST/><PKG NAME="d"/></L>)");
    OpenFile file(kPath);
    ASSERT_EQ(file.result, 0);
    const struct {
        // PKG "d" stands outside the lists and must appear in none, not even after the empty one.
        const char *query, *names;
    } lists[] = {{"-TBLOCK_LIST", "ab"}, {"-TWHITE_LIST", "c"}, {"-TEMPTY_LIST", ""}};
    for (const auto& list : lists) {
        ASSERT_EQ(file.lib.find(&file.doc, list.query), 0);
        std::string names;
        while (file.lib.next_item(&file.doc, "-TPKG") == 0) {
            names += file.text("NAME").value();
        }
        EXPECT_EQ(names, list.names);
    }
    ASSERT_EQ(file.lib.find(&file.doc, "-TBLOCK_LIST"), 0);
    ASSERT_EQ(file.lib.next(&file.doc, "-TWHITE_LIST"), 0);
    // `next` has moved on from BLOCK_LIST, so its items are no longer delivered.
    EXPECT_LT(file.lib.next_item(&file.doc, "-TPKG"), 0);
}

TEST(XmlParser, Attributes)
{
    phone::TestPhone phone;
    phone.write(
        kPath,
        R"(<A TEXT="a &lt;b&gt;" NONE="" GOOD=" -12 " HEX="0x10" LONG="99999999999" LIST="7, 8,-9" GAP="1,,2"/>)");
    OpenFile file(kPath);
    ASSERT_EQ(file.result, 0);
    ASSERT_EQ(file.lib.find(&file.doc, "-TA"), 0);
    EXPECT_EQ(file.text("TEXT"), "a <b>");
    EXPECT_EQ(file.text("NONE"), "");
    EXPECT_EQ(file.text("text"), std::nullopt);

    // The 5 must survive every failed call. LONG exceeds an int, and LIST has text after its first
    // number.
    int value = 5;
    for (const char* bad : {"HEX", "LONG", "LIST", "NONE", "MISSING"}) {
        EXPECT_LT(file.lib.get_int(&file.doc, bad, &value), 0) << bad;
    }
    EXPECT_EQ(value, 5);
    EXPECT_EQ(file.lib.get_int(&file.doc, "GOOD", &value), 0);
    EXPECT_EQ(value, -12);

    int* values = nullptr;
    int count = 0;
    // One empty item, as in "1,,2", refuses the whole list.
    for (const char* bad : {"GAP", "TEXT", "NONE", "MISSING"}) {
        EXPECT_LT(file.lib.get_int_list(&file.doc, bad, &values, &count), 0) << bad;
    }
    ASSERT_EQ(file.lib.get_int_list(&file.doc, "LIST", &values, &count), 0);
    EXPECT_EQ(std::vector<int>(values, values + count), (std::vector<int>{7, 8, -9}));
    std::free(values);
}

TEST(XmlParser, RefusesWhatIsNoXml)
{
    phone::TestPhone phone;
    for (const char* content : {"", "text", "<A><B></A>", "<A"}) {
        phone.write(kPath, content);
        EXPECT_LT(OpenFile(kPath).result, 0) << content;
    }
    EXPECT_LT(OpenFile("/missing.xml").result, 0);
}

TEST(XmlParser, LeavesTheProcessEveryTime)
{
    phone::TestPhone phone;
    phone.write(kPath, "<A/>");
    const std::string library = phone::library_folder() + "/libaudio_xml_parser.so";
    for (int i = 0; i < 20; ++i) {
        ASSERT_EQ(OpenFile(kPath).result, 0);
        // RTLD_NOLOAD yields a handle only if the library is still loaded, so null proves that the
        // temporary's destructor dropped the last reference.
        ASSERT_EQ(dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
    }
}

}  // namespace

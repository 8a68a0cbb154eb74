/*
 * Sends settings through the DSP interface on a simulated phone and compares the messages that
 * reach its DSP, down to single payload words. The fixture adds the DSP device; one helper makes a
 * setting and decodes the message it caused, another asks for a remembered switch. The switches
 * and the neural network's conditions live in globals that outlast a test, so the constructor
 * resets them. Tests of that remembered state depend on the order of their calls. The last test
 * works without the DSP and so without the fixture.
 */
#include "framework/dsp/dsp_channel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <tuple>

#include "framework/settings/mbdrc_config.h"
#include "platform/host/test_phone.h"

using phone::TestPhone;

namespace {

// A wrong size fails the test but doesn't stop it, so the copy takes the smaller of both sizes.
// What a short message lacks stays 0.
dsp_param_msg_t decode(const std::vector<uint8_t>& bytes)
{
    dsp_param_msg_t message = {};
    EXPECT_EQ(bytes.size(), sizeof(message));
    std::memcpy(&message, bytes.data(), std::min(bytes.size(), sizeof(message)));
    return message;
}

// The payload is made of bytes, so memcpy reads the word without asking for alignment. In a plain
// setting word 0 is the parameter id and word 1 the value; the caller keeps the index below 50.
int32_t word(const dsp_param_msg_t& message, size_t index)
{
    int32_t value = 0;
    std::memcpy(&value, message.payload + index * sizeof(value), sizeof(value));
    return value;
}

class DspChannel : public testing::Test {
protected:
    DspChannel()
    {
        phone_.add_dsp();
        std::fill(std::begin(g_ai_voice_state), std::end(g_ai_voice_state), kAiVoiceOn);
        g_dsp_lvm_enable = g_dsp_dhf_enable = g_dsp_bwe_enable = 0;
    }
    // Compares the next free descriptor with the one noted at the start: a device or file that a
    // call left open would still hold a number and shift it.
    ~DspChannel() override { EXPECT_EQ(TestPhone::next_descriptor(), descriptor_) << "a device or file is still open"; }

    // Module, parameter id and value of the one message that a setting makes.
    std::vector<int> sent(const char* path, const char* name, const char* key, const char* value)
    {
        phone::clear_records();
        const int result = set_parameter_to_dsp(path, name, key, value);
        const auto messages = phone::dsp_messages();
        // A single number means that nothing went out, so expecting {-38} checks both the refusal
        // and the silence.
        if (messages.empty()) {
            return {result};
        }
        EXPECT_EQ(result, 0);
        EXPECT_EQ(messages.size(), 1u);
        const dsp_param_msg_t message = decode(messages[0]);
        return {static_cast<int>(message.uw_module_id), word(message, 0), word(message, 1)};
    }

    std::string enabled(const char* name)
    {
        char* answer = get_parameter_from_dsp("VOICE", name, "Enable");
        const std::string text = answer == nullptr ? "(null)" : answer;
        std::free(answer);
        return text;
    }

    TestPhone phone_;
    const int descriptor_ = TestPhone::next_descriptor();
};

}  // namespace

// Four little-endian words lead the message; the third is the module, 7, and the fourth the
// payload's size, 200. Then come id 15 and 0x1002, which is 2 for off with AiVoice's bit 0x1000.
// Resizing to 16 + 200 bytes adds zeros, so the unused payload must be zero too.
TEST_F(DspChannel, MessageHasItsFixedForm)
{
    ASSERT_EQ(set_parameter_to_dsp("VOICE", "AiVoice", "Enable", "0"), 0);
    std::vector<uint8_t> expected = {0x92, 0xdd, 0, 0, 0,    0, 0, 0, 7, 0,    0,    0,
                                     0xc8, 0,    0, 0, 0x0f, 0, 0, 0, 2, 0x10, 0x00, 0x00};
    expected.resize(216);
    EXPECT_THAT(phone::dsp_messages(), testing::ElementsAre(expected));
}

TEST_F(DspChannel, VoiceAndPlaybackSettings)
{
    // Unknown input ends in different ways. An unknown text for a known setting still goes out, as
    // 0 ("TRUE" for BWE, "no" for HAC) or as -2 for a preset ("Cave"). An unknown key sends an
    // empty message for LVM and karaoke, but is refused with -38, which is -ENOSYS, for DHF, BWE
    // and AiVoice. RECORD is accepted without a message, and the path's case counts.
    const struct {
        const char *path, *name, *key, *value;
        std::vector<int> sent;  // {module, id, value}, or {result} when nothing goes out
    } kCases[] = {
        {"RECORD", "x", "y", "z", {0}},
        {"record", "x", "y", "z", {-38}},
        {"VOICE", "ALGO", "DeviceChange", "false", {0}},
        {"VOICE", "ALGO", "DeviceChange", "true", {7, 10, 1}},
        {"VOICE", "LVM", "Enable", "true", {7, 2, 1}},
        {"VOICE", "LVM", "Mode", "true", {7, 0, 0}},
        {"VOICE", "DHF", "Enable", "true", {7, 8, 1}},
        {"VOICE", "DHF", "Mode", "true", {-38}},
        {"VOICE", "BWE", "Enable", "TRUE", {7, 1, 0}},
        {"VOICE", "BWE", "Mode", "true", {-38}},
        {"VOICE", "BT", "Nrec", "on", {7, 3, 1}},
        {"VOICE", "PHONE", "STATUS", "HANGUP", {7, 11, 2}},
        {"VOICE", "PHONE", "STATUS", "PICKUP", {7, 11, 1}},
        {"VOICE", "ALGORESET", "Enable", "true", {7, 4, 1}},
        {"VOICE", "VOICEALGOMCPS", "Enable", "true", {7, 5, 1}},
        {"VOICE", "VOICEALGOBYPASS", "Bypass", "true", {7, 6, 1}},
        {"VOICE", "HAC", "Enable", "true", {7, 12, 1}},
        {"VOICE", "HAC", "Enable", "false", {7, 12, 2}},
        {"VOICE", "HAC", "Enable", "no", {7, 12, 0}},
        {"VOICE", "SLIDE", "STATUS", "open", {7, 13, 1}},
        {"VOICE", "SLIDE", "STATUS", "close", {7, 13, 0}},
        {"VOICE", "VOIPALGOBYPASS", "STATUS", "open", {7, 14, 1}},
        {"VOICE", "VOIPALGOBYPASS", "STATUS", "close", {7, 14, 2}},
        {"VOICE", "AiVoice", "Mode", "0", {-38}},
        {"PLAY", "KARAOKE", "ReverbPreset", "Cave", {4, 1, -2}},
        {"PLAY", "KARAOKE", "PitchShift", "-3", {4, 13, -3}},
        {"PLAY", "KARAOKE", "Echo", "1", {0, 0, 0}},
        {"PLAY", "KARAOKE", "EQ", ",,", {-38}},
        {"PLAY", "MBDRC", "Enable", "true", {3, 0, 1}},
        {"PLAY", "MBDRC", "TunningMode", "true", {3, 2, 1}},
        {"PLAY", "MBDRC", "PrintMcps", "true", {3, 3, 1}},
        {"PLAY", "OTHER", "Enable", "true", {-38}},
        {nullptr, "LVM", "Enable", "true", {-38}},
        {"VOICE", nullptr, "Enable", "true", {-38}},
        {"VOICE", "LVM", nullptr, "true", {-38}},
        {"VOICE", "LVM", "Enable", nullptr, {-38}},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(sent(c.path, c.name, c.key, c.value), c.sent) << &c - kCases;
    }
}

// Recording has no settings, and the DSP no dump: both calls only check what they get.
TEST_F(DspChannel, RecordingSettingsAndDumpsStayHere)
{
    EXPECT_EQ(set_parameter_to_record_algo("AGC", "Enable", "true"), 0);
    dump_dsp_audio_algo(0);
    EXPECT_TRUE(phone_.log().empty());
    const char* const kMissing[][3] = {
        {nullptr, "Enable", "true"}, {"AGC", nullptr, "true"}, {"AGC", "Enable", nullptr}};
    for (const auto& [name, key, value] : kMissing) {
        EXPECT_EQ(set_parameter_to_record_algo(name, key, value), -38);
    }
    EXPECT_TRUE(phone_.logged("set_parameter_to_record_algo: input args wrong"));
    dump_dsp_audio_algo(-1);
    EXPECT_TRUE(phone_.logged("dump_dsp_audio_algo: input args wrong"));
    EXPECT_TRUE(phone::dsp_messages().empty());
}

// The DSP knows karaoke's settings and presets by their places in these lists.
TEST_F(DspChannel, KaraokeSettingsAndPresets)
{
    const std::pair<const char*, const char*> kSettings[] = {
        {"Enable", "true"},           {"ReverbPreset", "Theater"}, {"EQPreset", "Full"},      {"VocalVolume", "1"},
        {"ReverbEnable", "true"},     {"EQEnable", "true"},        {"ExciterEnable", "true"}, {"HowlingEnable", "true"},
        {"ExciterGainMode", "1"},     {"ExciterHarmMode", "1"},    {"Reverb", "1"},           {"EQ", "1"},
        {"PitchShiftEnable", "true"}, {"PitchShift", "1"},         {"DebugMode", "1"},        {"PrintMcps", "true"},
    };
    // The index is the expected id. The values are chosen to give 1, except for id 2: "Full" is
    // second among the equaliser presets, and counting from -1 makes it 0.
    for (int id = 0; id < 16; ++id) {
        const auto& [key, value] = kSettings[id];
        EXPECT_EQ(sent("PLAY", "KARAOKE", key, value), (std::vector<int>{4, id, id == 2 ? 0 : 1})) << key;
    }
    const char* const kReverbs[] = {"Null", "Ktv", "Theater", "Hall", "Concert", "Valley"};
    const char* const kEqualisers[] = {"Null", "Full", "Bright", "ForMan", "ForWoman"};
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(sent("PLAY", "KARAOKE", "ReverbPreset", kReverbs[i]), (std::vector<int>{4, 1, i - 1}));
        if (i < 5) {
            EXPECT_EQ(sent("PLAY", "KARAOKE", "EQPreset", kEqualisers[i]), (std::vector<int>{4, 2, i - 1}));
        }
    }
}

TEST_F(DspChannel, AiVoiceTellsAllConditionsThatForbidIt)
{
    // The states add up over the calls. AiVoice "0" gives 2 | 0x1000, LowPower "1" adds 0x100, and
    // AiVoice "1" takes 0x1000 away, which leaves 0x102. After LowPower "0" nothing forbids the
    // network, and the word is plain 1.
    EXPECT_EQ(sent("VOICE", "AiVoice", "Enable", "0"), (std::vector<int>{7, 15, 0x1002}));
    EXPECT_EQ(sent("VOICE", "LowPower", "Mode", "1"), (std::vector<int>{7, 15, 0x1102}));
    EXPECT_EQ(sent("VOICE", "AiVoice", "Enable", "1"), (std::vector<int>{7, 15, 0x102}));
    EXPECT_EQ(sent("VOICE", "LowPower", "Mode", "0"), (std::vector<int>{7, 15, 1}));
}

TEST_F(DspChannel, RemembersEnableSettingsUntilTheNextCall)
{
    // Leaves all three switches on. BWE isn't set again below, so the "true" expected for it there
    // dates from here.
    for (const char* name : {"LVM", "DHF", "BWE"}) {
        EXPECT_EQ(enabled(name), "false");
        set_parameter_to_dsp("VOICE", name, "Enable", "true");
        EXPECT_EQ(enabled(name), "true");
    }
    for (const auto& [name, key, value] :
         {std::tuple{"PHONE", "STATUS", "PICKUP"}, std::tuple{"ALGO", "DeviceChange", "true"}}) {
        set_parameter_to_dsp("VOICE", "LVM", "Enable", "true");
        set_parameter_to_dsp("VOICE", "DHF", "Enable", "true");
        set_parameter_to_dsp("VOICE", name, key, value);
        EXPECT_EQ(enabled("LVM"), "false") << name;
        EXPECT_EQ(enabled("DHF"), "false") << name;
        EXPECT_EQ(enabled("BWE"), "true") << name;
    }
    EXPECT_EQ(enabled("WNR"), "false");
    EXPECT_EQ(enabled("ALGO"), "(null)");
}

TEST_F(DspChannel, ListsFillOneMessageAndNoMore)
{
    std::string list;
    // The payload holds 50 words and the id takes the first, so 49 values just fit. The trailing
    // comma adds no value, but appending "50" does, and then the whole list is refused.
    for (int i = 1; i <= 49; i++) {
        list += std::to_string(i) + ",";
    }
    ASSERT_EQ(set_parameter_to_dsp("PLAY", "KARAOKE", "Reverb", list.c_str()), 0);
    const dsp_param_msg_t message = decode(phone::dsp_messages().at(0));
    EXPECT_EQ(word(message, 0), 10);
    EXPECT_EQ(word(message, 1), 1);
    EXPECT_EQ(word(message, 49), 49);
    EXPECT_EQ(set_parameter_to_dsp("PLAY", "KARAOKE", "Reverb", (list + "50").c_str()), -38);
    EXPECT_EQ(phone::dsp_messages().size(), 1u);
}

TEST_F(DspChannel, CompressorFileGoesOutInChunks)
{
    const std::string folder = "/data/data/com.zentrix.mbdrc/files/";
    phone_.write(folder + "sub/second.xml", R"(<M><NV ID="30171" PARAM_VALUE="[1,2,,FFFF]"/></M>)");
    ASSERT_EQ(set_parameter_to_dsp("PLAY", "MBDRC", "CFGName", "sub/second.xml"), 0);
    const auto messages = phone::dsp_messages();
    // Eight pieces of 128 bytes make 1024. The values 1 and 2 begin at byte 512, the first of
    // piece 4, and as 16-bit little-endian numbers they read as the word 0x00020001. Word 3 is the
    // first one behind the piece's head.
    ASSERT_EQ(messages.size(), 8u);
    for (int i = 0; i < 8; i++) {
        const dsp_param_msg_t message = decode(messages[i]);
        EXPECT_EQ(message.uw_module_id, 3u);
        EXPECT_EQ(word(message, 0), 1);
        EXPECT_EQ(word(message, 1), i);
        EXPECT_EQ(word(message, 2), 128);
        EXPECT_EQ(word(message, 3), i == 4 ? 0x00020001 : 0);
    }
}

TEST_F(DspChannel, UnusableCompressorFilesAreRefused)
{
    const std::string folder = "/data/data/com.zentrix.mbdrc/files/";
    std::string blocks(4097, 'x');  // one byte too many doesn't count
    // The last byte that counts: 4096 bytes are 2048 values, and byte 4095 is the high half of
    // values[2047].
    blocks[4095] = 'y';
    phone_.write(folder + "whole.cfg", blocks);
    mbdrc_config_t whole = {};
    EXPECT_EQ(read_mbdrc_config("whole.cfg", &whole), 0);
    EXPECT_EQ(whole.bytes, 4096u);
    EXPECT_EQ(whole.values[2047], 'x' | 'y' << 8);

    // 256 empty places come before the 1, which makes it value 257 of the list.
    std::string long_list = "[";
    long_list.append(256, ',').append("1]");
    phone_.write(folder + "short.cfg", std::string(4095, 'x'));
    phone_.write(folder + "text.txt", std::string(4096, 'x'));
    // This file exists with a usable size and ending, so its place outside the folder is what gets
    // it refused.
    phone_.write("/data/data/com.zentrix.mbdrc/secret.cfg", std::string(4096, 'x'));
    phone_.write(folder + "low.xml", R"(<M><NV ID="30169" PARAM_VALUE="[1]"/></M>)");
    phone_.write(folder + "high.xml", R"(<M><NV ID="30178" PARAM_VALUE="[1]"/></M>)");
    phone_.write(folder + "many.xml", R"(<M><NV ID="30177" PARAM_VALUE=")" + long_list + R"("/></M>)");
    phone_.write(folder + "digits.xml", R"(<M><NV ID="30170" PARAM_VALUE="[12345678]"/></M>)");
    for (const char* name : {"short.cfg", "text.txt", "none.cfg", "../secret.cfg", "a/../../secret.cfg", "low.xml",
                             "high.xml", "many.xml", "digits.xml"}) {
        EXPECT_EQ(sent("PLAY", "MBDRC", "CFGName", name), std::vector<int>{-38}) << name;
    }
    // Readable but without values: the call succeeds and nothing goes out.
    phone_.write(folder + "empty.xml", "<M/>");
    EXPECT_EQ(sent("PLAY", "MBDRC", "CFGName", "empty.xml"), std::vector<int>{0});
}

TEST_F(DspChannel, VoipPayloadHasRoomFor200Bytes)
{
    const uint8_t bytes[201] = {};
    EXPECT_EQ(set_parameter_to_dsp_voip(bytes, 200), 0);
    EXPECT_EQ(set_parameter_to_dsp_voip(bytes, 201), -22);
    // The device list is refused at 193 bytes already, where a bare payload takes 200.
    EXPECT_EQ(set_voip_ap_supported_devices_to_dsp(bytes, 193), -22);
    EXPECT_EQ(phone::dsp_messages().size(), 1u);
}

TEST(DspChannelWithoutDsp, MissingDeviceIsReported)
{
    // Without add_dsp() there is no device to open, so the calls hand back -2, which is -ENOENT.
    TestPhone phone;
    EXPECT_EQ(set_parameter_to_dsp("VOICE", "LVM", "Enable", "true"), -2);
    EXPECT_EQ(set_voip_scene_to_dsp(1), -2);
    EXPECT_TRUE(phone.logged("Can't open /dev/hifi_misc!: fd = -1 reason:No such file or directory"));
}

// A phone with parameter sets of the test's own, and the two directions of a
// call on it, driven as a host does.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "framework/handle.h"
#include "framework/settings/shared_config.h"
#include "platform/host/test_phone.h"
#include "talkwell/module.h"

// The values of one parameter set by their position; the others are 0.
using NvValues = std::map<int, int>;

// The miscellaneous set for a phone that leaves these devices to the library, at 16000 Hz only.
inline NvValues misc_values(const std::vector<uint32_t>& devices)
{
    NvValues values = {{2, kAlgoRate16k}, {14, static_cast<int>(devices.size())}};
    for (size_t i = 0; i < devices.size(); ++i) {
        values[16 + 2 * static_cast<int>(i)] = static_cast<int>(devices[i] & 0xFFFF);
        values[17 + 2 * static_cast<int>(i)] = static_cast<int>(devices[i] >> 16);
    }
    return values;
}

inline std::string parameter_file(const std::map<int, NvValues>& sets)
{
    std::string text = "<VOIP><NV_LENGTH VALUE=\"512\"/>";
    for (const auto& [id, values] : sets) {
        text += "<NV ID=\"" + std::to_string(id) + "\" PARAM_VALUE=\"[";
        for (int i = 0; i <= (values.empty() ? 0 : values.rbegin()->first); ++i) {
            char value[8] = "";
            if (const auto found = values.find(i); found != values.end()) {
                std::snprintf(value, sizeof value, "%x", static_cast<unsigned>(found->second) & 0xFFFF);
            }
            text += i > 0 ? "," : "";
            text += value;
        }
        text += "]\"/>";
    }
    return text + "</VOIP>";
}

class TestCall : public testing::Test {
protected:
    TestCall()
    {
        phone.add_dsp();
        phone.write("/proc/device-tree/audio_hw_config/audio_capability/voip_ap_algo_enable", "true");
        g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 0;
        g_resident_info = {0, 0, 0, 0, 0, -1, 4, 4, 1};
    }

    ~TestCall() override
    {
        hang_up(uplink, kUplink);
        hang_up(downlink, kDownlink);
        EXPECT_EQ(phone.next_descriptor(), descriptor_) << "a file is still open";
        g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 1;
    }

    void write_sets(const std::map<int, NvValues>& sets) const
    {
        phone.write("/chip_prod/etc/audio/voip/voip_default.xml", parameter_file(sets));
    }

    void hang_up(void*& handle, uint32_t direction)
    {
        for (int left = handle != nullptr ? at(handle)->use_count[direction] : 0; left > 0; --left) {
            (direction == kUplink ? tx : rx).release(handle);
        }
        handle = nullptr;
    }

    static algo_handle_t* at(void* handle) { return static_cast<algo_handle_t*>(handle); }

    static voip_stream_format_t format_of(uint32_t rate, int16_t references = 1)
    {
        voip_stream_format_t format = {};
        format.sample_rate = format.ref_sample_rate = format.out_sample_rate = rate;
        format.ref_channels = references;
        return format;
    }

    // One uplink buffer of 20 ms whose samples go on counting, with guard samples behind the output.
    // Returns the output, without the guards.
    std::vector<int16_t> talk(uint32_t rate, int32_t expected = 0)
    {
        constexpr int16_t kGuard = 0x5A5A;
        constexpr size_t kGuards = 8192;
        const voip_stream_format_t format = format_of(rate);
        const size_t frames = rate / 50;
        mics.resize(frames * 4);
        for (int16_t& sample : mics) {
            sample = static_cast<int16_t>(next_sample_++ % 30011);
        }
        std::vector<int16_t> reference(frames), out(frames * 4 + kGuards, kGuard);
        void* in_streams[] = {mics.data(), reference.data()};
        void* out_streams[] = {out.data()};
        EXPECT_EQ(tx.process(uplink, &format, in_streams, out_streams), expected);
        EXPECT_EQ(std::count(out.end() - kGuards, out.end(), kGuard), static_cast<ptrdiff_t>(kGuards));
        out.resize(frames * 4);
        return out;
    }

    // The first microphone of the last buffer in all four channels.
    std::vector<int16_t> first_mic_everywhere() const
    {
        std::vector<int16_t> expected(mics.size());
        for (size_t i = 0; i < expected.size(); ++i) {
            expected[i] = mics[i / 4 * 4];
        }
        return expected;
    }

    phone::TestPhone phone;
    const voip_module_ops_t& tx = *module_voip_tx.ops;
    const voip_module_ops_t& rx = *module_voip_rx.ops;
    void* uplink = nullptr;
    void* downlink = nullptr;
    std::vector<int16_t> mics;

private:
    int next_sample_ = 0;
    const int descriptor_ = phone::TestPhone::next_descriptor();
};

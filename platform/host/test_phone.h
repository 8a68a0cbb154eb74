// A phone of its own for one test: an empty root folder that is gone when the
// test ends, and the log lines written since it began.
//
//     phone::TestPhone phone;
//     phone.write("/chip_prod/etc/audio/voip/voip_default.xml", "<VOIP/>");
//     phone.add_dsp();
//     ...
//     EXPECT_TRUE(phone.logged("file '/x' doesn't exist"));
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "platform/host/ai_client_hooks.h"
#include "platform/host/monitor_hooks.h"
#include "platform/host/phone_hooks.h"

namespace phone {

struct TestPhone {
    TestPhone() : root_before_(root())
    {
        std::string made = std::filesystem::temp_directory_path() / "talkwell-phone-XXXXXX";
        if (mkdtemp(made.data()) == nullptr) {
            throw std::runtime_error("no temporary folder for the phone: " + made);
        }
        folder_ = made;
        set_root(folder_);
        clear_records();
        set_log_hook([this](const LogLine& line) {
            const std::lock_guard guard(log_lock_);
            log_.push_back(line);
        });
    }

    ~TestPhone()
    {
        set_log_hook(nullptr);
        set_root(root_before_);
        std::error_code ignored;
        std::filesystem::remove_all(folder_, ignored);
    }

    TestPhone(const TestPhone&) = delete;
    TestPhone& operator=(const TestPhone&) = delete;

    // The path on this machine of a path on the phone, with or without its first '/'.
    std::string path(const std::string& on_phone) const
    {
        return folder_ + (on_phone.starts_with('/') ? "" : "/") + on_phone;
    }

    // Writes a file anew; its folders are made as needed.
    void write(const std::string& on_phone, std::string_view content) const
    {
        std::filesystem::create_directories(std::filesystem::path(path(on_phone)).parent_path());
        std::ofstream file(path(on_phone), std::ios::binary | std::ios::trunc);
        if (!file.write(content.data(), static_cast<std::streamsize>(content.size())).flush()) {
            throw std::runtime_error("can't write " + path(on_phone));
        }
    }

    // Empty when there is no such file.
    std::string read(const std::string& on_phone) const
    {
        std::ifstream file(path(on_phone), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    bool exists(const std::string& on_phone) const { return std::filesystem::exists(path(on_phone)); }

    void set_property(const std::string& key, const std::string& value) const
    {
        write(kPropertyFile, read(kPropertyFile) + key + "=" + value + "\n");
    }

    // The device through which the audio DSP gets its messages.
    void add_dsp() const { write("/dev/hifi_misc", ""); }

    // Makes a library that lies beside libphone.so appear under a path on the
    // phone, by default that of the path's file name. A link: a copy would be a
    // second library with state of its own.
    void link_library(const std::string& on_phone, const std::string& library = "") const
    {
        const std::filesystem::path link = path(on_phone);
        const std::filesystem::path file = library.empty() ? link.filename() : std::filesystem::path(library);
        std::filesystem::create_directories(link.parent_path());
        std::filesystem::create_symlink(std::filesystem::absolute(library_folder()) / file, link);
    }

    // The voice-quality monitor, as monitor_hooks.h describes it. Another library
    // in its place has none of the entry points.
    void add_monitor(const std::string& library = "") const
    {
        reset_monitor();
        link_library("/vendor/lib64/soundfx/libaudio_vqm_arm.so", library);
    }

    // The NPU, as ai_client_hooks.h describes it, and the device through which its
    // users ask for memory bandwidth. Another library in the client's place has none
    // of the entry points.
    void add_npu(const std::string& library = "") const
    {
        reset_npu();
        link_library("/vendor/lib64/libai_client.so", library);
        write("/dev/memory_throughput", "");
    }

    std::vector<LogLine> log() const
    {
        const std::lock_guard guard(log_lock_);
        return log_;
    }

    // Whether a log line holds this text.
    bool logged(std::string_view text) const
    {
        const std::lock_guard guard(log_lock_);
        for (const LogLine& line : log_) {
            if (line.text.find(text) != std::string::npos) {
                return true;
            }
        }
        return false;
    }

    // What the next opened file will be called: as before, unless something was left open.
    static int next_descriptor()
    {
        const int next = dup(STDERR_FILENO);
        close(next);
        return next;
    }

    void clear_log()
    {
        const std::lock_guard guard(log_lock_);
        log_.clear();
    }

private:
    std::string root_before_, folder_;
    mutable std::mutex log_lock_;
    std::vector<LogLine> log_;
};

}  // namespace phone

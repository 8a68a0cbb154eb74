// What tests, the host program and the stand-in libraries can set and read on
// the phone that libphone.so plays. Every call may come from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/platform.h"

namespace phone {

// The folder that stands for the phone's "/". Empty: the machine's own. Begins
// as the environment variable TALKWELL_PHONE_ROOT.
PHONE_API void set_root(const std::string& folder);
PHONE_API std::string root();

// The path on this machine of a path on the phone.
PHONE_API std::string host_path(const std::string& phone_path);

struct LogLine {
    PhoneLogLevel level;
    uint32_t domain;
    std::string tag;  // empty when the line has none
    std::string text;
};

// Sees every log line, whatever its level; null removes it. Lines go to standard
// error from this level up (begins as the environment variable
// TALKWELL_LOG_LEVEL: debug, info, warn, error or off; warn when it isn't set).
PHONE_API void set_log_hook(std::function<void(const LogLine&)> hook);
PHONE_API void set_log_level(int lowest);

struct Event {
    std::string domain, name;
    PhoneEventType type;
    struct Param {
        std::string name;
        PhoneParamType type;
        int64_t value;
    };
    std::vector<Param> params;
};

// The last system event; an empty name when there was none.
PHONE_API Event last_event();

// The 216-byte messages that the audio DSP got since the last clear.
PHONE_API std::vector<std::vector<uint8_t>> dsp_messages();
PHONE_API void clear_records();

}  // namespace phone

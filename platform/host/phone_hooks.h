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

// Where libphone.so lies, and beside it the libraries that are opened by a bare
// name.
PHONE_API std::string library_folder();

// The phone's system properties: lines of key=value, of which the last one with
// a key counts. The file is read anew at every call of property_get.
inline constexpr char kPropertyFile[] = "/vendor/build.prop";

// All messages that the audio DSP ever got through /dev/hifi_misc, one after the
// other, 216 bytes each. The device itself is any file that can be opened.
// Without a root folder nothing is written.
inline constexpr char kDspMessageFile[] = "/dev/hifi_misc.messages";

struct LogLine {
    PhoneLogLevel level;
    uint32_t domain;
    std::string tag;  // empty when the line has none
    std::string text;
};

// Sees every log line, whatever its level, one at a time; null removes it, and
// after that it isn't running any more.
PHONE_API void set_log_hook(std::function<void(const LogLine&)> hook);

// Lines go to standard error from this level up. Begins as the environment
// variable TALKWELL_LOG_LEVEL: debug, info, warn, error or off; warn when it
// isn't set.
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
PHONE_API void clear_last_event();

// The 216-byte messages that the audio DSP got since the last clear.
PHONE_API std::vector<std::vector<uint8_t>> dsp_messages();

// Forgets the messages, the last event and the voice-quality monitor's calls;
// files stay.
PHONE_API void clear_records();

}  // namespace phone

// The phone's log on a development machine: standard error and the tests' hook.
#include <strings.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <memory>
#include <mutex>

#include "platform/host/phone_hooks.h"

namespace {

// A line passes two independent gates: the lowest level decides what goes to standard error, while
// the hook gets lines of every level. phone_log looks at both before it formats anything, so an
// unwanted line costs two atomic reads. Otherwise the privacy marks are taken out, the text is
// printed once, and the same LogLine goes to both places.
constexpr int kLogOff = kPhoneLogError + 1;

// Upper and lower case are the same here. An unset or unknown word means warn, and "off" is one
// above error, so no level reaches it.
int level_from_environment()
{
    const char* wanted = std::getenv("TALKWELL_LOG_LEVEL");
    const struct {
        const char* name;
        int level;
    } levels[] = {{"debug", kPhoneLogDebug},
                  {"info", kPhoneLogInfo},
                  {"warn", kPhoneLogWarn},
                  {"error", kPhoneLogError},
                  {"off", kLogOff}};
    for (const auto& entry : levels) {
        if (wanted != nullptr && strcasecmp(wanted, entry.name) == 0) {
            return entry.level;
        }
    }
    return kPhoneLogWarn;
}

struct Log {
    std::atomic<int> lowest = level_from_environment();
    // Lets phone_log skip the lock while there is no hook.
    std::atomic<bool> hooked = false;
    // Held while the hook runs, so that a removed hook is never still running.
    // Recursive, because a hook may log.
    std::recursive_mutex lock;
    // Shared, because a running hook may replace itself through the recursive lock; phone_log's
    // own copy keeps it alive until it returns.
    std::shared_ptr<const std::function<void(const phone::LogLine&)>> hook;
};

// Never destroyed: threads may still log while the process ends.
Log& the_log()
{
    static Log& log = *new Log;
    return log;
}

// The phone's format without its privacy marks: "%{public}5d" becomes "%5d".
std::string plain_format(const char* format)
{
    std::string plain;
    for (const char* c = format; *c != '\0'; ++c) {
        plain += *c;
        if (*c != '%') {
            continue;
        }
        // Takes both signs at once, so that the second doesn't start a mark: "%%{a}" stays as it
        // is.
        if (c[1] == '%') {
            plain += *++c;
        } else if (c[1] == '{') {
            const char* mark_end = c + 1;
            while (*mark_end != '\0' && *mark_end != '}') {
                ++mark_end;
            }
            if (*mark_end == '}') {
                c = mark_end;
            }
        }
    }
    return plain;
}

std::string print(const std::string& format, va_list arguments)
{
    va_list again;
    // The first vsnprintf uses up its argument list, so a second pass needs its own.
    va_copy(again, arguments);
    char line[512];
    const int length = std::vsnprintf(line, sizeof line, format.c_str(), arguments);
    std::string text;
    if (length >= 0 && static_cast<size_t>(length) < sizeof line) {
        text.assign(line, static_cast<size_t>(length));
    } else if (length >= 0) {
        // A text of 600 characters doesn't fit into the 512 bytes: it gets a string of 600 and is
        // printed again with room for 601, the last being the string's own terminator. A text of
        // 511 still fits the first time.
        text.resize(static_cast<size_t>(length));
        std::vsnprintf(text.data(), text.size() + 1, format.c_str(), again);
    }
    va_end(again);
    return text;
}

void write_to_stderr(const phone::LogLine& line)
{
    const char letter = line.level <= kPhoneLogDebug  ? 'D'
                        : line.level == kPhoneLogInfo ? 'I'
                        : line.level == kPhoneLogWarn ? 'W'
                                                      : 'E';
    std::string out = {letter, ' '};
    if (!line.tag.empty()) {
        out += line.tag + ": ";
    }
    out += line.text;
    if (!out.ends_with('\n')) {
        out += '\n';
    }
    std::fwrite(out.data(), 1, out.size(), stderr);  // one call, so that lines of several threads stay whole
}

}  // namespace

extern "C" void phone_log(PhoneLogLevel level, uint32_t domain, const char* tag, const char* format, ...)
{
    Log& log = the_log();
    const bool shown = level >= log.lowest;
    if (!shown && !log.hooked) {
        return;
    }

    const int error = errno;  // callers log first and read errno afterwards
    va_list arguments;
    va_start(arguments, format);
    const phone::LogLine line = {level, domain, tag != nullptr ? tag : "", print(plain_format(format), arguments)};
    va_end(arguments);
    if (shown) {
        write_to_stderr(line);
    }
    if (log.hooked) {
        const std::lock_guard guard(log.lock);
        if (const auto hook = log.hook) {
            (*hook)(line);
        }
    }
    errno = error;
}

namespace phone {

void set_log_hook(std::function<void(const LogLine&)> hook)
{
    Log& log = the_log();
    const std::lock_guard guard(log.lock);
    // Has to come before the move below, which may leave the parameter empty.
    log.hooked = hook != nullptr;
    log.hook = hook ? std::make_shared<const std::function<void(const LogLine&)>>(std::move(hook)) : nullptr;
}

void set_log_level(int lowest)
{
    the_log().lowest = lowest;
}

}  // namespace phone

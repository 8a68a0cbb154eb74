// The audio DSP's end of /dev/hifi_misc: takes its messages and keeps them.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <mutex>

#include "platform/host/monitor_hooks.h"
#include "platform/host/phone_hooks.h"

namespace {

// Stands in for ioctl: phone_ioctl handles one request itself and passes the others to the system
// unchanged. A handled request points to a small record, which in turn gives the address and size
// of the message. The message is checked, appended to the message file and then kept in memory for
// dsp_messages. One lock covers both steps, so file and memory have the same order.
constexpr unsigned long kSendMessage = 0xC00C4170;
constexpr size_t kMessageSize = 216;

// What the request points to: where the message lies, in two halves, and its size.
struct MessageRecord {
    uint32_t address_low, address_high, size;
};
static_assert(sizeof(MessageRecord) == 12);

struct Messages {
    std::mutex lock;
    std::vector<std::vector<uint8_t>> taken;
};

Messages& the_messages()
{
    static Messages& messages = *new Messages;
    return messages;
}

int fail(int error)
{
    errno = error;
    return -1;
}

// Without a root folder the machine's own /dev would get the file: then the
// messages are only kept in memory.
bool append_to_file(const std::vector<uint8_t>& message)
{
    if (phone::root().empty()) {
        return true;
    }
    const int file =
        open(phone::host_path(phone::kDspMessageFile).c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
    if (file < 0) {
        return false;
    }
    // A short write counts as a failure, and the file is closed either way.
    const bool whole = write(file, message.data(), message.size()) == static_cast<ssize_t>(message.size());
    return close(file) == 0 && whole;
}

int take_message(const void* argument)
{
    if (argument == nullptr) {
        return fail(EFAULT);
    }
    MessageRecord record;
    std::memcpy(&record, argument, sizeof record);
    // Widened before the shift, because shifting a 32-bit value by 32 is undefined. High 0x7f and
    // low 0x10 give 0x7f00000010.
    const uint64_t address = static_cast<uint64_t>(record.address_high) << 32 | record.address_low;
    if (address == 0) {
        return fail(EFAULT);
    }
    if (record.size != kMessageSize) {
        return fail(EINVAL);
    }

    const auto* bytes = reinterpret_cast<const uint8_t*>(static_cast<uintptr_t>(address));
    std::vector<uint8_t> message(bytes, bytes + kMessageSize);
    Messages& messages = the_messages();
    const std::lock_guard guard(messages.lock);
    // A message that can't be written to the file isn't kept in memory either, so dsp_messages
    // shows none whose request failed.
    if (!append_to_file(message)) {
        return fail(EIO);
    }
    messages.taken.push_back(std::move(message));
    return 0;
}

}  // namespace

extern "C" int phone_ioctl(int descriptor, unsigned long request, void* argument)
{
    if (request != kSendMessage) {
        return ioctl(descriptor, request, argument);
    }
    // On a closed descriptor fcntl has already set errno to EBADF.
    if (fcntl(descriptor, F_GETFD) < 0) {
        return -1;
    }
    return take_message(argument);
}

namespace phone {

std::vector<std::vector<uint8_t>> dsp_messages()
{
    Messages& messages = the_messages();
    const std::lock_guard guard(messages.lock);
    return messages.taken;
}

// The message file stays as it is. The three locks are taken one after another, never two at once.
void clear_records()
{
    clear_last_event();
    clear_monitor_calls();
    Messages& messages = the_messages();
    const std::lock_guard guard(messages.lock);
    messages.taken.clear();
}

}  // namespace phone

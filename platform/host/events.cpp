// Keeps the last system event for tests.
#include <mutex>

#include "platform/host/phone_hooks.h"

namespace {

// Holds one event: a newly written one replaces the one before it, and clearing puts an empty one
// in its place. The event is put together before the lock is taken, so writers block readers just
// for the move.
struct LastEvent {
    std::mutex lock;
    phone::Event event;
};

LastEvent& the_last()
{
    static LastEvent& last = *new LastEvent;
    return last;
}

}  // namespace

extern "C" int phone_write_event(const char* domain, const char* name, PhoneEventType type,
                                 const PhoneEventParam* params, size_t count)
{
    phone::Event event = {domain, name, type, {}};
    // With a count of 0, params isn't read and may be null.
    for (size_t i = 0; i < count; ++i) {
        event.params.push_back({params[i].name, params[i].type, params[i].value});
    }
    LastEvent& last = the_last();
    const std::lock_guard guard(last.lock);
    last.event = std::move(event);
    return 0;
}

namespace phone {

Event last_event()
{
    LastEvent& last = the_last();
    const std::lock_guard guard(last.lock);
    return last.event;
}

void clear_last_event()
{
    LastEvent& last = the_last();
    const std::lock_guard guard(last.lock);
    last.event = {};
}

}  // namespace phone

// What tests know about the voice-quality monitor. It is kept here, because the
// monitor's library comes and goes.
#include "platform/host/monitor_hooks.h"

#include <map>
#include <mutex>
#include <set>
#include <stdexcept>
#include <utility>

#include "platform/host/phone_hooks.h"

namespace {

// One record behind one lock holds the calls, their counts, the answers, the command entry and the
// install switch. The monitor's library writes through monitor_called and exchange_monitor_entry,
// tests use the other functions, and both sides meet by the names of the calls. Once the list of
// calls is full, further ones are still counted and answered.
constexpr size_t kMostCalls = 10000;

struct Monitor {
    std::mutex lock;
    std::vector<phone::MonitorCall> calls;
    std::map<std::string, int> counts, answers;
    // Changed by exchange_monitor_entry alone; neither clearing nor resetting touches it.
    phone::MonitorEntry entry = nullptr;
    bool installs = true;
};

Monitor& the_monitor()
{
    // Never destroyed: the library's destructor function still exchanges the entry when the
    // process ends.
    static Monitor& monitor = *new Monitor;
    return monitor;
}

// These must match the names that the library passes to monitor_called, or the call throws there.
// 24 single names and 4 taps with 5 calls make 44.
std::set<std::string> all_names()
{
    std::set<std::string> names = {"qcom_mvm_cmd_proc",
                                   "adsp_voice_dfx_set_callback",
                                   "adsp_vqm_common_set_param",
                                   "set_voip_handle",
                                   "get_voip_handle",
                                   "set_timer_for_bigdata",
                                   "get_timer_for_bigdata",
                                   "echo report",
                                   "micstem init",
                                   "micstem frame count",
                                   "micstem nv change",
                                   "quality device used",
                                   "quality set device",
                                   "quality volume",
                                   "quality 3a info",
                                   "quality tx frame",
                                   "quality rx frame",
                                   "quality 3a feature",
                                   "quality complexity",
                                   "bigdata time count",
                                   "bigdata device change",
                                   "bigdata hang-up",
                                   "dmd reset",
                                   "dmd report"};
    for (const char* tap : {"tx micin ", "tx codecin ", "rx codecout ", "rx spkout "}) {
        for (const char* call : {"set_param", "get_param", "process", "init", "deinit"}) {
            names.insert(std::string(tap) + call);
        }
    }
    return names;
}

// A misspelt name would otherwise count nothing for ever.
const std::string& known(const std::string& name)
{
    static const std::set<std::string>& names = *new std::set<std::string>(all_names());
    if (!names.contains(name)) {
        throw std::invalid_argument("the monitor has no call named '" + name + "'");
    }
    return name;
}

}  // namespace

namespace phone {

std::vector<MonitorCall> monitor_calls()
{
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    return monitor.calls;
}

int monitor_count(const std::string& name)
{
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    // A known name that was never called gives 0; an unknown one throws, and the guard releases
    // the lock.
    const auto found = monitor.counts.find(known(name));
    return found == monitor.counts.end() ? 0 : found->second;
}

void set_monitor_answer(const std::string& name, int answer)
{
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    monitor.answers[known(name)] = answer;
}

void set_monitor_installs(bool installs)
{
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    monitor.installs = installs;
}

int send_monitor_command(void* data, uint32_t length, int module, int command)
{
    Monitor& monitor = the_monitor();
    MonitorEntry entry;
    {
        const std::lock_guard guard(monitor.lock);
        // Copied under the lock but called without it: the entry may run callbacks that end in
        // monitor_called, which would wait for ever on this lock.
        entry = monitor.entry;
    }
    return entry != nullptr ? entry(data, length, module, command) : -1;
}

void clear_monitor_calls()
{
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    monitor.calls.clear();
    monitor.counts.clear();
}

void reset_monitor()
{
    // Before the guard, because it takes the same lock, which isn't recursive.
    clear_monitor_calls();
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    monitor.answers.clear();
    monitor.installs = true;
}

int monitor_called(const std::string& name, std::vector<int64_t> arguments, const void* data, size_t size)
{
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    // The name is checked before anything changes, so a refused call leaves no trace.
    ++monitor.counts[known(name)];
    if (monitor.calls.size() < kMostCalls) {
        const auto* bytes = static_cast<const uint8_t*>(data);
        // Null data gives an empty list of bytes, whatever the size says.
        monitor.calls.push_back({name, std::move(arguments), {bytes, bytes + (data != nullptr ? size : 0)}});
    }
    const auto found = monitor.answers.find(name);
    return found == monitor.answers.end() ? 0 : found->second;
}

MonitorEntry exchange_monitor_entry(MonitorEntry entry, bool& installs)
{
    Monitor& monitor = the_monitor();
    const std::lock_guard guard(monitor.lock);
    installs = monitor.installs;
    // Storing the new entry and fetching the old one is a single step under the lock, so two
    // callers never get the same old entry from one setting.
    return std::exchange(monitor.entry, entry);
}

}  // namespace phone

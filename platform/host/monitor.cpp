// libaudio_vqm_arm.so: a voice-quality monitor that only counts what it is told.
// monitor_hooks.h says what tests can see and change.
#include <atomic>
#include <string>

#include "platform/host/monitor_hooks.h"

namespace {

using phone::monitor_called;

// The callbacks and exported functions turn what they are given into numbers and bytes and pass
// them to monitor_called, which counts the call and supplies the answer. When a command entry
// arrives, change_entry hands it the callback tables module by module; when null arrives, the
// previous entry is told to remove them. The entry itself is kept by the hooks, outside this
// library, so closing the library has to clear it there. What lives here is the tables and the
// last voice handle.
int64_t number(const void* pointer)
{
    return static_cast<int64_t>(reinterpret_cast<intptr_t>(pointer));
}

// ---- The callbacks, in the records that carry them to their module ------------

struct EchoCallbacks {
    int32_t id;
    uint32_t unused;
    void (*report)(int32_t id, const void* report, uint32_t length);
};
// 4 + 4 + 8 bytes, with 64-bit pointers. The size goes out with the install command and the
// receiver finds the functions by their offsets, so a changed layout has to fail here.
static_assert(sizeof(EchoCallbacks) == 16);

EchoCallbacks g_echo = {
    0, 0, [](int32_t id, const void* report, uint32_t length) { monitor_called("echo report", {id}, report, length); }};

struct MicstemCallbacks {
    int (*init)();
    int (*frame_count)(int8_t state, uint32_t disabled, uint32_t device_type);
    int (*nv_change)(uint32_t device_type, const void* record, uint32_t length);
};
static_assert(sizeof(MicstemCallbacks) == 24);

MicstemCallbacks g_micstem = {[] { return monitor_called("micstem init"); },
                              [](int8_t state, uint32_t disabled, uint32_t device_type) {
                                  return monitor_called("micstem frame count", {state, disabled, device_type});
                              },
                              [](uint32_t device_type, const void* record, uint32_t length) {
                                  return monitor_called("micstem nv change", {device_type}, record, length);
                              }};

// The order of the members is the layout the receiver sees: complexity is the eighth pointer and
// so lies at 7 * 8 = 56.
struct QualityCallbacks {
    int (*device_used)(uint32_t device_type);
    void* (*set_device)(void* device_type, uint32_t second);
    void* (*volume)(void* info, uint32_t value);
    void* (*info_3a)(void* info);
    void (*tx_frame)();
    void (*rx_frame)();
    int (*feature_3a)(uint32_t feature, uint32_t device_type, ...);
    int (*complexity)(uint32_t code, uint32_t microseconds);
};
static_assert(sizeof(QualityCallbacks) == 64);

// What follows the device type is not read or recorded.
int count_feature(uint32_t feature, uint32_t device_type, ...)
{
    return monitor_called("quality 3a feature", {feature, device_type});
}

// The callbacks that return a pointer give back their first argument and drop the answer of
// monitor_called, so set_monitor_answer has no effect on them. The ones that return int pass the
// answer on.
QualityCallbacks g_quality = {[](uint32_t device_type) { return monitor_called("quality device used", {device_type}); },
                              [](void* device_type, uint32_t second) {
                                  monitor_called("quality set device", {number(device_type), second});
                                  return device_type;
                              },
                              [](void* info, uint32_t value) {
                                  monitor_called("quality volume", {number(info), value});
                                  return info;
                              },
                              [](void* info) {
                                  monitor_called("quality 3a info", {number(info)});
                                  return info;
                              },
                              [] { monitor_called("quality tx frame"); },
                              [] { monitor_called("quality rx frame"); },
                              count_feature,
                              [](uint32_t code, uint32_t microseconds) {
                                  return monitor_called("quality complexity", {code, microseconds});
                              }};

// The big data callbacks get no length, so this many bytes are read from any record that isn't
// null; the caller must provide them.
constexpr size_t kCallRecordSize = 16;

struct BigDataCallbacks {
    void (*time_count)();
    void (*device_change)(uint32_t device_type, const uint8_t* record);
    void (*hang_up)(const uint8_t* record);
};
static_assert(sizeof(BigDataCallbacks) == 24);

BigDataCallbacks g_bigdata = {
    [] { monitor_called("bigdata time count"); },
    [](uint32_t device_type, const uint8_t* record) {
        monitor_called("bigdata device change", {device_type}, record, kCallRecordSize);
    },
    [](const uint8_t* record) { monitor_called("bigdata hang-up", {}, record, kCallRecordSize); }};

struct DmdCallbacks {
    void (*reset)();
    int (*report)(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t);
};
static_assert(sizeof(DmdCallbacks) == 16);

DmdCallbacks g_dmd = {[] { monitor_called("dmd reset"); },
                      [](uint32_t a, uint32_t b, uint32_t c, uint32_t d, uint32_t e) {
                          return monitor_called("dmd report", {a, b, c, d, e});
                      }};

struct TapCallbacks {
    int (*set_param)(const void* param, uint32_t length);
    int (*get_param)(void* param, uint32_t length);
    int (*process)(void* context, const void* data, uint32_t samples);
    int (*init)(void* context);
    int (*deinit)(void* context);
};
static_assert(sizeof(TapCallbacks) == 40);

// The space at the end belongs to the name: "tx codecin " and "process" make "tx codecin process".
// The order is that of modules 7 to 10.
constexpr const char* kTaps[] = {"tx micin ", "tx codecin ", "rx codecout ", "rx spkout "};

// The tap is a template parameter because plain function pointers can't carry captured values:
// this way each tap has functions of its own that know its name.
template <int tap>
TapCallbacks g_tap = {
    [](const void* param, uint32_t length) {
        return monitor_called(std::string(kTaps[tap]) + "set_param", {}, param, length);
    },
    [](void*, uint32_t length) { return monitor_called(std::string(kTaps[tap]) + "get_param", {length}); },
    [](void*, const void*, uint32_t samples) { return monitor_called(std::string(kTaps[tap]) + "process", {samples}); },
    [](void*) { return monitor_called(std::string(kTaps[tap]) + "init"); },
    [](void*) { return monitor_called(std::string(kTaps[tap]) + "deinit"); }};

// ---- Modules -------------------------------------------------------------------

struct Module {
    int number;
    void* callbacks;
    uint32_t size;
};

// Tap 0 is module 7 and tap 3 is module 10; the numbers 5 and 6 are not used. The same list serves
// for installing and removing.
const Module kModules[] = {
    {0, &g_echo, sizeof g_echo},       {1, &g_micstem, sizeof g_micstem}, {2, &g_quality, sizeof g_quality},
    {3, &g_bigdata, sizeof g_bigdata}, {4, &g_dmd, sizeof g_dmd},         {7, &g_tap<0>, sizeof g_tap<0>},
    {8, &g_tap<1>, sizeof g_tap<1>},   {9, &g_tap<2>, sizeof g_tap<2>},   {10, &g_tap<3>, sizeof g_tap<3>}};

constexpr int kInstall = 0, kRemove = 1;

// The exchange comes first and has released the hooks' lock when the entry is called, so the entry
// may itself make calls that are counted. A first entry gets nine install commands, and null after
// it sends nine removals to that entry. A second null finds no entry and sends nothing. An entry
// that replaces another gets the installs, while the old one hears nothing.
void change_entry(phone::MonitorEntry entry)
{
    bool installs = false;
    const phone::MonitorEntry before = phone::exchange_monitor_entry(entry, installs);
    const phone::MonitorEntry addressed = entry != nullptr ? entry : before;
    if (!installs || addressed == nullptr) {
        return;
    }
    for (const Module& module : kModules) {
        if (entry != nullptr) {
            addressed(module.callbacks, module.size, module.number, kInstall);
        } else {
            addressed(nullptr, 0, module.number, kRemove);
        }
    }
}

// A closed library sends no commands.
__attribute__((destructor)) void forget_entry()
{
    // Filled by the exchange, but of no interest here: no removals are sent on closing.
    bool installs = false;
    phone::exchange_monitor_entry(nullptr, installs);
}

// Null again whenever the library is loaded afresh.
std::atomic<void*> g_voip_handle;

}  // namespace

// The library that opens this one has functions of the same names: nothing here
// may call them by name.
extern "C" {

PHONE_API void qcom_mvm_cmd_proc(int direction, int command)
{
    monitor_called("qcom_mvm_cmd_proc", {direction, command});
}

PHONE_API void adsp_voice_dfx_set_callback(phone::MonitorEntry entry)
{
    // Counted before the tables go out, and also when installing is switched off. The argument is
    // 1 for an entry and 0 for null.
    monitor_called("adsp_voice_dfx_set_callback", {entry != nullptr});
    change_entry(entry);
}

PHONE_API int adsp_vqm_common_set_param()
{
    return monitor_called("adsp_vqm_common_set_param");
}

// The answer is an int and is widened with its sign, so -5 stays -5.
PHONE_API intptr_t set_timer_for_bigdata(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e, intptr_t f)
{
    return monitor_called("set_timer_for_bigdata", {a, b, c, d, e, f});
}

PHONE_API intptr_t get_timer_for_bigdata(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e, intptr_t f)
{
    return monitor_called("get_timer_for_bigdata", {a, b, c, d, e, f});
}

PHONE_API void set_voip_handle(void* handle)
{
    monitor_called("set_voip_handle", {number(handle)});
    g_voip_handle = handle;
}

// Returns the handle last set; an answer set for this name is ignored.
PHONE_API void* get_voip_handle()
{
    monitor_called("get_voip_handle");
    return g_voip_handle;
}

}  // extern "C"

// The NPU itself. It is kept here, because its client library comes and goes.
#include "platform/host/ai_client_hooks.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <stdexcept>
#include <utility>

namespace {

// Keeps one process-wide record of the simulated NPU, which tests set up and inspect while the
// client library reports its calls, handles and runs to it. A single mutex guards the record, and
// one condition variable serves both tests that wait for runs to begin and runs that are held
// back. Scripted answers are used up by npu_called, while the handle registry collects misuse and
// leftovers as text. The networks themselves run outside the lock. A reset between tests returns
// everything to its starting state.
constexpr size_t kRunsKept = 64, kCallsKept = 10000;

// The answer is given once, after the next "skip" calls of that entry have gone through normally.
struct Script {
    int32_t answer;
    int skip;
};

struct Npu {
    std::mutex lock;
    std::condition_variable changed;
    std::map<std::string, phone::NpuNetwork> networks;
    std::map<std::string, phone::NpuShape> shapes;
    std::map<std::string, Script> scripts;
    std::map<std::string, int> counts;
    std::vector<phone::NpuCall> calls;
    std::deque<phone::NpuRun> runs;
    std::map<const void*, std::string> handles;
    std::string misuse;
    int runs_begun = 0;
    bool hold = false;
};

Npu& the_npu()
{
    // Created on first use and not destroyed at exit, so calls made late in the shutdown still
    // find it.
    static Npu& npu = *new Npu;
    return npu;
}

// Turns a misspelt name into an exception, where a script or count would otherwise silently
// concern no call. It returns its own argument, so the result is good for as long as that string
// lives.
const std::string& known(const std::string& entry)
{
    static const std::set<std::string>& names =
        *new std::set<std::string>{"NEXA_ModelManager_create",
                                   "NEXA_ModelManager_loadFromModelDescriptions",
                                   "NEXA_ModelManager_getModelTensorInfo",
                                   "NEXA_TensorBuffer_create",
                                   "NEXA_TensorBuffer_getRawBuffer",
                                   "NEXA_TensorBuffer_getBufferSize",
                                   "NEXA_ModelManager_runModel",
                                   "NEXA_TensorBuffer_destroy",
                                   "NEXA_ModelManager_unloadModel",
                                   "NEXA_ModelManager_destroy",
                                   "NEXA_ModelManager_setModelPriority",
                                   "NEXA_ModelManager_releaseModelTensorInfo",
                                   "NEXA_TensorBuffer_SetCacheStatus"};
    if (!names.contains(entry)) {
        throw std::invalid_argument("the NPU's client library has no call named '" + entry + "'");
    }
    return entry;
}

// The real networks: what the frame brings, then 64 bytes for each state but one.
phone::NpuShape preset_shape(const std::string& model)
{
    const auto with_states = [](std::vector<int32_t> frame, size_t states) {
        // Appends states of 16 floats, which are 64 bytes each. For "anr.omc", two frame tensors
        // and four states make six.
        frame.resize(frame.size() + states, 16);
        return frame;
    };
    if (model == "aidsp.omc") {
        return {with_states({1, 1028, 1028, 2056, 1028}, 15), with_states({1, 1028, 1028, 1028}, 15)};
    }
    if (model == "anr.omc") {
        return {with_states({1, 3084}, 4), with_states({1, 3084}, 4)};
    }
    if (model == "reg.omc") {
        return {{7680, 24672}, {128, 1, 1}};
    }
    if (model == "aipnr.omc") {
        phone::NpuShape shape = {with_states({1, 340, 128, 4, 3084, 208}, 50), with_states({1, 520, 1028, 520}, 50)};
        // The odd state is number 45 from zero on both sides: six frame inputs put it at 51, four
        // frame outputs at 49.
        shape.inputs[51] = shape.outputs[49] = 257;
        return shape;
    }
    throw std::invalid_argument("the NPU has no network named '" + model + "'");
}

}  // namespace

namespace phone {

void set_npu_network(const std::string& model, NpuNetwork network)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    npu.networks[model] = std::move(network);
}

NpuShape npu_shape(const std::string& model)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    const auto found = npu.shapes.find(model);
    // A shape set by a test wins over the preset. A model with neither throws.
    return found != npu.shapes.end() ? found->second : preset_shape(model);
}

void set_npu_shape(const std::string& model, const NpuShape& shape)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    npu.shapes[model] = shape;
}

void script_npu(const std::string& entry, int32_t answer, int skip)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    // An entry holds one script at a time, so a new one replaces whatever is still pending.
    npu.scripts[known(entry)] = {answer, skip};
}

void hold_npu_runs(bool hold)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    npu.hold = hold;
    npu.changed.notify_all();
}

bool wait_for_npu_runs(int count)
{
    Npu& npu = the_npu();
    std::unique_lock guard(npu.lock);
    // Counts runs since the last reset, including those still held. After ten seconds it gives up
    // and returns false.
    return npu.changed.wait_for(guard, std::chrono::seconds(10), [&] { return npu.runs_begun >= count; });
}

std::vector<NpuRun> npu_runs()
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    return {npu.runs.begin(), npu.runs.end()};
}

std::vector<NpuCall> npu_calls()
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    return npu.calls;
}

int npu_count(const std::string& entry)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    // An entry that hasn't been called yields 0, as the map creates the missing count.
    return npu.counts[known(entry)];
}

std::string npu_leftovers()
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    std::map<std::string, int> left;
    for (const auto& [handle, kind] : npu.handles) {
        ++left[kind];
    }
    // Misuse comes first, then a line for each kind still registered, such as "2 tensor not
    // released". An empty text means neither was found.
    std::string text = npu.misuse;
    for (const auto& [kind, count] : left) {
        text += std::to_string(count) + " " + kind + " not released\n";
    }
    return text;
}

void reset_npu()
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    npu.networks.clear();
    npu.shapes.clear();
    npu.scripts.clear();
    npu.counts.clear();
    npu.calls.clear();
    npu.runs.clear();
    // This forgets the handles without freeing their objects. Release them before a reset, or
    // their later release counts as misuse.
    npu.handles.clear();
    npu.misuse.clear();
    npu.runs_begun = 0;
    npu.hold = false;
}

std::optional<int32_t> npu_called(const std::string& entry, int32_t argument)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    ++npu.counts[known(entry)];
    // Past the limit calls are no longer listed, but their counts go on.
    if (npu.calls.size() < kCallsKept) {
        npu.calls.push_back({entry, argument});
    }
    const auto script = npu.scripts.find(entry);
    // With a skip of 2, the first two calls find 2 and 1 and pass; the third finds 0 and takes the
    // answer. The script is then erased, so the fourth passes again.
    if (script == npu.scripts.end() || script->second.skip-- > 0) {
        return std::nullopt;
    }
    const int32_t answer = script->second.answer;
    npu.scripts.erase(script);
    return answer;
}

void add_npu_handle(const void* handle, const char* kind)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    npu.handles[handle] = kind;
}

bool has_npu_handle(const void* handle, const char* kind)
{
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    const auto found = npu.handles.find(handle);
    // The kind must match too: a manager passed as a tensor is misuse, though its address is
    // known.
    if (found != npu.handles.end() && found->second == kind) {
        return true;
    }
    npu.misuse += std::string("a ") + kind + " was used that isn't there\n";
    return false;
}

bool remove_npu_handle(const void* handle, const char* kind)
{
    // The check takes the lock itself, and the mutex isn't recursive, so it must come before the
    // guard below.
    if (!has_npu_handle(handle, kind)) {
        return false;
    }
    Npu& npu = the_npu();
    const std::lock_guard guard(npu.lock);
    // If two threads pass the check with the same handle, the erase succeeds for one of them, and
    // so one alone frees the object.
    return npu.handles.erase(handle) == 1;
}

void run_npu_network(const std::string& model, const NpuTensors& inputs, const NpuTensors& outputs)
{
    Npu& npu = the_npu();
    NpuNetwork network;
    {
        std::unique_lock guard(npu.lock);
        NpuRun& run = npu.runs.emplace_back();
        run.model = model;
        for (const std::span<float> input : inputs) {
            // Copied before the network runs, so the record shows what came in even if the network
            // changes its inputs.
            run.inputs.emplace_back(input.begin(), input.end());
        }
        if (npu.runs.size() > kRunsKept) {
            npu.runs.pop_front();
        }
        ++npu.runs_begun;
        // Announced before the hold, so a test can wait until a run has begun and then act while
        // it is held.
        npu.changed.notify_all();
        // Waiting gives up the lock, which lets other threads use the hooks and lift the hold.
        npu.changed.wait(guard, [&] { return !npu.hold; });
        // Looked up after the hold, so a network set in the meantime is the one that runs.
        network = npu.networks[model];
    }
    // Runs without the lock, so a network may call the hooks itself. With none set, the outputs
    // keep what they held, which in new tensors is not-a-number.
    if (network) {
        network(inputs, outputs);
    }
}

}  // namespace phone

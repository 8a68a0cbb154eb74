// What tests set and read on the stand-in of the NPU and its client library
// (TestPhone::add_npu puts it on the phone). It knows the shapes of the four
// networks of the offload services; what they compute is the test's choice.
//
//     phone.add_npu();
//     phone::set_npu_network("aidsp.omc", [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
//         out[1][0] = in[1][0];
//     });
//     phone::script_npu("NEXA_ModelManager_runModel", -5);  // the next run fails
//     phone::hold_npu_runs(true);                           // runs begin, but don't end
//     ...
//     EXPECT_EQ(phone::npu_leftovers(), "");                // everything released, nothing twice
//
// Entry points go by their exported names; any other name is refused with
// std::invalid_argument.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/platform.h"

namespace phone {

using NpuTensors = std::vector<std::span<float>>;

// What a network does with its tensors in one run. Until a test sets one, a run
// changes nothing. It is called on the thread that runs the model.
using NpuNetwork = std::function<void(const NpuTensors& inputs, const NpuTensors& outputs)>;
PHONE_API void set_npu_network(const std::string& model, NpuNetwork network);

// The number of floats in each tensor. A new shape counts from the next load on.
struct NpuShape {
    std::vector<int32_t> inputs, outputs;
};
PHONE_API NpuShape npu_shape(const std::string& model);
PHONE_API void set_npu_shape(const std::string& model, const NpuShape& shape);

// The call of an entry point after `skip` more answers this instead of doing its
// work; entry points that return pointers answer null, those that return nothing
// go on as ever. One script for an entry point at a time.
PHONE_API void script_npu(const std::string& entry, int32_t answer, int skip = 0);

// While runs are held, they begin and wait.
PHONE_API void hold_npu_runs(bool hold);
// Waits until so many runs in all have begun; false after 10 seconds.
PHONE_API bool wait_for_npu_runs(int count);

struct NpuRun {
    std::string model;
    std::vector<std::vector<float>> inputs;
};
// What the last 64 runs got, in their order. Runs with a scripted answer don't count.
PHONE_API std::vector<NpuRun> npu_runs();

struct NpuCall {
    std::string entry;
    int32_t argument;  // the priority or the cache status, otherwise 0
};
// The first 10,000 calls in their order, and how often an entry point was called,
// scripted answers included.
PHONE_API std::vector<NpuCall> npu_calls();
PHONE_API int npu_count(const std::string& entry);

// What isn't released yet, and what was released twice or used without being
// there, one a line; empty when all is well.
PHONE_API std::string npu_leftovers();

// Everything as in a new process. Only while no model is loaded.
PHONE_API void reset_npu();

// ---- For the client library itself -----------------------------------------------

// Counts a call; the scripted answer, if there is one.
PHONE_API std::optional<int32_t> npu_called(const std::string& entry, int32_t argument = 0);

// Handles that are in use; `kind` is "manager", "tensor" or "tensor info". The
// last two note a handle that isn't, and answer false.
PHONE_API void add_npu_handle(const void* handle, const char* kind);
PHONE_API bool has_npu_handle(const void* handle, const char* kind);
PHONE_API bool remove_npu_handle(const void* handle, const char* kind);

PHONE_API void run_npu_network(const std::string& model, const NpuTensors& inputs, const NpuTensors& outputs);

}  // namespace phone

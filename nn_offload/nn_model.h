// One network on the NPU: loading, runs and release, the same for every model of
// the offload services. A model brings its layout and its texts.
//
// Inputs come in two kinds. The first few carry the frame and are written before
// every run. The others are the network's memory: after a run the tensors of the
// new states change places with those of the old ones, so that states never
// leave the NPU. Only the first run after a load takes them from the host.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>

#include "nn_offload/nn_client.h"

struct NnModelLayout {
    const char* name;
    const char* path;
    // Bytes of the tensors that carry the frame and its results; states follow them.
    std::span<const int32_t> frame_inputs, results;
    // State input k belongs to state output k, for every state input (or output).
    bool pairs_by_outputs;
    // The service has the host buffers ready; loading and unloading the model leave them alone.
    bool lasting_buffers = false;
};

// A text that a model doesn't have is null: nothing is logged then.
struct NnModelTexts {
    NnLog log;

    const char* enter;
    NnClientTexts client;
    const char* manager_exists;
    const char* create_manager;
    const char* manager_failed;

    const char* model;        // path, name
    const char* load_failed;  // result
    const char* loaded;       // result
    const char* create_buffers;
    const char* no_tensor_info;
    const char* bad_counts;  // inputs, outputs
    const char* counts;      // inputs, outputs
    const char* create_sizes;
    const char* sizes_failed;
    const char* tensors_failed;
    const char* input_failed;   // index
    const char* output_failed;  // index
    const char* input_size;     // index, bytes
    const char* output_size;    // index, bytes
    const char* buffers_created;
    const char* tensors_created;
    const char* priority_failed;

    const char* no_infos;
    const char* no_input_buffer;
    const char* no_output_buffer;
    const char* no_input_tensor;  // index
    const char* no_input_raw;
    const char* no_input_host;     // index
    const char* wrong_input_size;  // index, tensor's bytes, host's bytes
    const char* set_input_failed;
    const char* run_failed;  // result
    const char* run_time;    // milliseconds

    const char* no_output_infos;
    const char* no_output_raw;
    const char* wrong_output_size;  // index (if so marked), tensor's bytes, host's bytes
    bool wrong_output_size_has_index;
    const char* get_output_failed;

    const char* release_no_input_tensors;
    const char* release_no_output_tensors;
    const char* release_no_input_buffer;
    const char* release_no_output_buffer;
    const char* release_no_input_infos;
    const char* release_no_output_infos;
    const char* release_no_input_sizes;
    const char* release_no_output_sizes;
    const char* released;
    const char* unload_failed;
    const char* library_closed;  // before the unload could
    const char* unloaded;
};

// What an NPU client with callbacks would call. This one runs models while the
// caller waits and gets no listener; the record tells what is registered.
struct NnListener {
    void (*run_done)(void* context, int task_stamp);
    void (*unload_done)(void* context, int task_stamp);
    void (*time_out)(void* context, int task_stamp);
    void (*error)(void* context, int task_stamp, int error);
    void (*service_died)(void* context);
};

// The inputs or the outputs of a model.
struct NnTensors {
    int32_t count = 0;                    // stays after a release
    std::unique_ptr<int32_t[]> sizes;     // bytes
    std::unique_ptr<void*[]> tensors;     // handles
    std::unique_ptr<TensorInfo[]> infos;  // host buffers, from calloc
};

struct NnModel {
    NnModel(const NnModelLayout& its_layout, const NnModelTexts& its_texts) : layout(its_layout), texts(its_texts) {}

    const NnModelLayout& layout;
    const NnModelTexts& texts;
    NnClient client;
    void* manager = nullptr;  // there while the model is loaded
    NnTensors inputs, outputs;
    bool states_primed = false;  // the states on the NPU are those of the last run

    NnListener listener = {};
    std::mutex load_lock;
    std::condition_variable load_done, unload_done;
};

// The host's side of tensors with these sizes, zeroed. Null buffers: no memory.
std::unique_ptr<TensorInfo[]> create_nn_infos(std::span<const int32_t> sizes);
void release_nn_infos(std::unique_ptr<TensorInfo[]>& infos, size_t count, const NnLog& log, const char* no_buffer,
                      const char* no_infos);

// ---- Loading ---------------------------------------------------------------------

// Opens the library, creates the manager and lets `steps` do the rest.
// 0: loaded, now or before. 1: failed, and `unload` has released what there was.
int32_t load_nn_model(NnModel& model, const NnListener& listener, const std::function<bool()>& steps,
                      int32_t (*unload)());

bool load_nn_file(NnModel& model);
void set_nn_priority(NnModel& model, int32_t priority);
// The tensors, and zeroed host buffers of their sizes where there are none yet.
// Fails, too, when the model isn't the one that the layout describes.
bool create_nn_tensors(NnModel& model);
// The second half of the above: the host buffers alone, for tensors that are there.
bool create_nn_buffers(NnModel& model);

// ---- A run ---------------------------------------------------------------------

void set_nn_cache(NnModel& model, const NnTensors& tensors, size_t count, int32_t status);

// Whether all infos and their buffers are there.
bool check_nn_infos(const NnModel& model, std::span<const TensorInfo> inputs, std::span<const TensorInfo> outputs);

// Copies the host buffers `first` to `end` - 1 to the NPU. `wrong_size` stands in for the text of that name.
bool write_nn_inputs(NnModel& model, const TensorInfo* infos, int32_t first, int32_t end,
                     const char* wrong_size = nullptr);

// How often a service logs the time of a run.
inline constexpr uint64_t kRunsPerTimeLog = 100;

// The client library's answer; negative is failure. `log_time` is asked after the
// run: the host's thread goes on counting frames meanwhile.
int32_t run_nn_model(NnModel& model, bool (*log_time)());

// Copies the results to their host buffers. One that can't be read ends the copy;
// it and those behind it keep the values of the run before. False: no model is loaded.
bool read_nn_results(NnModel& model);

void swap_nn_states(NnModel& model);

// ---- Release ---------------------------------------------------------------------

// Takes the model off the NPU. Its answer; negative is failure.
int32_t unload_nn_file(NnModel& model);
void release_nn_tensors(NnModel& model);
// Host buffers, and the sizes of the tensors.
void release_nn_buffers(NnModel& model);
// The manager and the library. Returns what the whole unload answers: a negative
// `unload_result` as it is, 1 when the library was closed already, otherwise 0.
int32_t close_nn_model(NnModel& model, int32_t unload_result);

/*
 * Carries a model through its life on the NPU: load, tensors, runs, unload. load_nn_model() opens
 * the client and creates the manager, then leaves the rest to the service's steps, which build on
 * load_nn_file() and create_nn_tensors(). For a frame, inputs are copied from host buffers to
 * tensors, the model runs, results are copied back and the state tensors change places. Failures
 * leave partly filled NnTensors behind, which the release functions accept. Tensors and manager
 * have to be released while the client library is still open, so close_nn_model() comes last.
 */
#include "nn_offload/nn_model.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace {

// Value-initialised, so entries not reached yet read as null or 0, and null instead of an
// exception when memory runs out. The release functions count on those nulls.
template <typename Value>
std::unique_ptr<Value[]> zeroed(size_t count)
{
    return std::unique_ptr<Value[]>(new (std::nothrow) Value[count]());
}

bool has_buffer(const TensorInfo& info)
{
    return info.buffer != nullptr;
}

// The states that change places after a run: their number, and the first of each side.
struct StatePairs {
    int32_t count, first_input, first_output;
};

// States follow the frame's own tensors on both sides. With 20 inputs, 5 of them for the frame,
// and 4 results, 15 pairs start at input 5 and output 4. The layout says which side sets the
// number; the other may have more.
StatePairs state_pairs(const NnModel& model)
{
    const auto first_input = static_cast<int32_t>(model.layout.frame_inputs.size());
    const auto first_output = static_cast<int32_t>(model.layout.results.size());
    const int32_t count =
        model.layout.pairs_by_outputs ? model.outputs.count - first_output : model.inputs.count - first_input;
    return {count, first_input, first_output};
}

// Copies, swaps and results count on these sizes, and the model comes from a file.
bool fits_layout(const NnModel& model)
{
    // The count is compared first, because std::equal reads as many sizes as the layout names.
    const auto begins_with = [](const NnTensors& tensors, std::span<const int32_t> sizes) {
        return tensors.count >= static_cast<int32_t>(sizes.size()) &&
               std::equal(sizes.begin(), sizes.end(), tensors.sizes.get());
    };
    if (!begins_with(model.inputs, model.layout.frame_inputs) || !begins_with(model.outputs, model.layout.results)) {
        return false;
    }
    const StatePairs pairs = state_pairs(model);
    // The ranges are checked before the sizes are read. 15 states with 18 outputs, for instance,
    // would need 4 + 15 = 19 and are refused.
    return pairs.first_input + pairs.count <= model.inputs.count &&
           pairs.first_output + pairs.count <= model.outputs.count &&
           std::equal(&model.inputs.sizes[pairs.first_input], &model.inputs.sizes[pairs.first_input] + pairs.count,
                      &model.outputs.sizes[pairs.first_output]);
}

struct SideTexts {
    const char* failed;
    const char* size;
};

// Stops at the first tensor that can't be created. Those before it stay in the array with null
// behind them, ready for release_side_tensors().
bool create_side(NnModel& model, NnTensors& side, const NpuTensorShape* shapes, const SideTexts& texts)
{
    for (int32_t i = 0; i < side.count; ++i) {
        const int32_t* d = shapes[i].dimensions;
        side.tensors[i] = model.client.TensorBuffer_create(d[0], d[1], d[2], d[3]);
        if (side.tensors[i] == nullptr) {
            model.texts.log.error(texts.failed, i);
            return false;
        }
        side.sizes[i] = model.client.TensorBuffer_getBufferSize(side.tensors[i]);
        model.texts.log.info(texts.size, i, side.sizes[i]);
    }
    return true;
}

// Keeps buffers that exist already, so a repeated call allocates nothing. An entry without memory
// makes the whole side fail.
bool create_buffers(NnTensors& side)
{
    const auto count = static_cast<size_t>(side.count);
    if (side.infos == nullptr) {
        side.infos = create_nn_infos({side.sizes.get(), count});
    }
    return side.infos != nullptr && std::all_of(side.infos.get(), side.infos.get() + count, has_buffer);
}

// Relies on the count still being the one the array was created with. Resetting the array means
// that a second call destroys nothing and just logs.
void release_side_tensors(NnModel& model, NnTensors& side, const char* missing)
{
    if (side.tensors == nullptr) {
        model.texts.log.error(missing);
        return;
    }
    for (int32_t i = 0; i < side.count; ++i) {
        if (side.tensors[i] != nullptr) {
            model.client.TensorBuffer_destroy(side.tensors[i]);
        }
    }
    side.tensors.reset();
}

void release_sizes(const NnLog& log, NnTensors& side, const char* missing)
{
    if (side.sizes == nullptr) {
        log.error(missing);
    }
    side.sizes.reset();
}

}  // namespace

// A null array means that there was no memory for the list itself. A negative size or a failed
// allocation shows as a null buffer in its entry, so callers have to check both.
std::unique_ptr<TensorInfo[]> create_nn_infos(std::span<const int32_t> sizes)
{
    auto infos = zeroed<TensorInfo>(sizes.size());
    for (size_t i = 0; i < sizes.size() && infos != nullptr; ++i) {
        if (sizes[i] >= 0) {
            // A size of 0 still gets one byte, since calloc may answer null for none and that
            // would look like a failure. The recorded size remains 0.
            infos[i] = {std::calloc(static_cast<size_t>(std::max(sizes[i], 1)), 1), static_cast<uint64_t>(sizes[i])};
        }
    }
    return infos;
}

// The count must be that of the creation. Entries without a buffer are logged, and free() takes
// their null.
void release_nn_infos(std::unique_ptr<TensorInfo[]>& infos, size_t count, const NnLog& log, const char* no_buffer,
                      const char* no_infos)
{
    if (infos == nullptr) {
        log.error(no_infos);
        return;
    }
    for (size_t i = 0; i < count; ++i) {
        if (!has_buffer(infos[i])) {
            log.error(no_buffer);
        }
        std::free(infos[i].buffer);
    }
    infos.reset();
}

// Returns 0 at once if a manager exists, without touching its listener. If the manager can't be
// created or a step fails, the service's unload cleans up, so it has to cope with any stage, even
// a null manager. Its answer is dropped: a file that fails with -7 still makes the load return 1.
int32_t load_nn_model(NnModel& model, const NnListener& listener, const std::function<bool()>& steps,
                      int32_t (*unload)())
{
    const NnModelTexts& texts = model.texts;
    texts.log.info(texts.enter);
    if (!open_nn_client(model.client, texts.log, texts.client)) {
        return 1;
    }
    if (model.manager != nullptr) {
        texts.log.info(texts.manager_exists);
        return 0;
    }
    texts.log.info(texts.create_manager);
    model.listener = listener;
    // The library itself gets no listener; the record in the model is for other callers.
    model.manager = model.client.ModelManager_create(nullptr);
    if (model.manager == nullptr) {
        texts.log.error(texts.manager_failed);
    } else if (steps()) {
        return 0;
    }
    unload();
    return 1;
}

// Only negative answers are failures; a positive one is logged as loaded too.
bool load_nn_file(NnModel& model)
{
    const NnModelTexts& texts = model.texts;
    const char *name = model.layout.name, *path = model.layout.path;
    texts.log.info(texts.model, path, name);
    const NpuModelDescription description = {name, path, 0, "", "", 0, "", {1, 1, 1}, 0};
    const int32_t result = model.client.ModelManager_loadFromModelDescriptions(model.manager, &description, 1);
    if (result < 0) {
        texts.log.error(texts.load_failed, result);
    } else {
        texts.log.info(texts.loaded, result);
    }
    return result >= 0;
}

// A refusal is logged and the load goes on.
void set_nn_priority(NnModel& model, int32_t priority)
{
    if (model.client.ModelManager_setModelPriority(model.manager, model.layout.name, priority) != 0) {
        model.texts.log.error(model.texts.priority_failed);
    }
}

// What was created before a failure stays in the model, for the unload that load_nn_model() then
// calls. Sizes are known only once the tensors exist, so the layout is checked after both sides
// are complete and before anything is copied.
bool create_nn_tensors(NnModel& model)
{
    const NnModelTexts& texts = model.texts;
    const NnLog& log = texts.log;
    NnTensors &inputs = model.inputs, &outputs = model.outputs;

    log.info(texts.create_buffers);
    // Gives the library's record back on each way out. It calls through the client, so the library
    // must stay open until this function returns.
    const auto release = [&model](NpuModelTensors* info) { model.client.ModelManager_releaseModelTensorInfo(info); };
    std::unique_ptr<NpuModelTensors, decltype(release)> info(
        model.client.ModelManager_getModelTensorInfo(model.manager, model.layout.name), release);
    if (info == nullptr) {
        log.error(texts.no_tensor_info);
        return false;
    }
    inputs.count = info->input_count;
    outputs.count = info->output_count;
    if (inputs.count < 1 || outputs.count < 1) {
        log.error(texts.bad_counts, inputs.count, outputs.count);
        return false;
    }
    log.info(texts.counts, inputs.count, outputs.count);

    log.info(texts.create_sizes);
    const auto input_count = static_cast<size_t>(inputs.count), output_count = static_cast<size_t>(outputs.count);
    inputs.sizes = zeroed<int32_t>(input_count);
    outputs.sizes = zeroed<int32_t>(output_count);
    if (inputs.sizes == nullptr || outputs.sizes == nullptr) {
        log.error(texts.sizes_failed);
        return false;
    }
    inputs.tensors = zeroed<void*>(input_count);
    outputs.tensors = zeroed<void*>(output_count);
    if (inputs.tensors == nullptr || outputs.tensors == nullptr) {
        log.error(texts.tensors_failed);
        return false;
    }
    if (!create_side(model, inputs, info->inputs, {texts.input_failed, texts.input_size}) ||
        !create_side(model, outputs, info->outputs, {texts.output_failed, texts.output_size})) {
        return false;
    }
    if (!fits_layout(model)) {
        log.error("the tensors of %{public}s have other sizes than the DSP's blocks", model.layout.name);
        return false;
    }
    // With lasting buffers the host's side isn't made here, and the service has to call
    // create_nn_buffers() itself.
    if (!model.layout.lasting_buffers && !create_nn_buffers(model)) {
        return false;
    }
    info.reset();
    log.info(texts.tensors_created);
    return true;
}

bool create_nn_buffers(NnModel& model)
{
    if (!create_buffers(model.inputs) || !create_buffers(model.outputs)) {
        model.texts.log.error("no memory for the host's side of the tensors");
        return false;
    }
    model.texts.log.info(model.texts.buffers_created);
    return true;
}

// The count must not exceed the tensors that exist. Marks set on frame inputs and results stay in
// place, because swap_nn_states() moves only the tensors behind them.
void set_nn_cache(NnModel& model, const NnTensors& tensors, size_t count, int32_t status)
{
    for (size_t i = 0; i < count; ++i) {
        model.client.TensorBuffer_SetCacheStatus(tensors.tensors[i], status);
    }
}

// Tells of the first fault found, in the order lists, input buffers, output buffers.
bool check_nn_infos(const NnModel& model, std::span<const TensorInfo> inputs, std::span<const TensorInfo> outputs)
{
    const NnModelTexts& texts = model.texts;
    if (inputs.data() == nullptr || outputs.data() == nullptr) {
        texts.log.error(texts.no_infos);
    } else if (!std::all_of(inputs.begin(), inputs.end(), has_buffer)) {
        texts.log.error(texts.no_input_buffer);
    } else if (!std::all_of(outputs.begin(), outputs.end(), has_buffer)) {
        texts.log.error(texts.no_output_buffer);
    } else {
        return true;
    }
    return false;
}

// Copies the inputs from first up to, but not including, end; infos is indexed like the tensors,
// not from first. Inputs copied before a failure keep their new contents, so the caller must not
// run the model after false.
bool write_nn_inputs(NnModel& model, const TensorInfo* infos, int32_t first, int32_t end, const char* wrong_size)
{
    const NnModelTexts& texts = model.texts;
    const NnLog& log = texts.log;
    const auto write = [&](int32_t i) {
        void* tensor = model.inputs.tensors != nullptr ? model.inputs.tensors[i] : nullptr;
        // Without a text for this case, a missing tensor is reported as missing memory below.
        if (tensor == nullptr && texts.no_input_tensor != nullptr) {
            log.error(texts.no_input_tensor, i);
            return false;
        }
        void* raw = tensor != nullptr ? model.client.TensorBuffer_getRawBuffer(tensor) : nullptr;
        if (raw == nullptr) {
            log.error(texts.no_input_raw);
            return false;
        }
        if (infos[i].buffer == nullptr) {
            log.error(texts.no_input_host, i);
            return false;
        }
        const int32_t size = model.client.TensorBuffer_getBufferSize(tensor);
        // The sign is tested first, as -1 would turn into a huge unsigned number. Demanding equal
        // sizes keeps the copy within both buffers.
        if (size < 0 || static_cast<uint64_t>(size) != infos[i].size) {
            log.error(wrong_size != nullptr ? wrong_size : texts.wrong_input_size, i, size,
                      static_cast<int>(infos[i].size));
            return false;
        }
        std::memcpy(raw, infos[i].buffer, infos[i].size);
        return true;
    };
    for (int32_t i = first; i < end; ++i) {
        if (!write(i)) {
            log.error(texts.set_input_failed);
            return false;
        }
    }
    return true;
}

// log_time is asked only after a run that succeeded, and only once it has ended, so it sees frames
// that arrived meanwhile. A negative result is handed back for the caller to deal with.
int32_t run_nn_model(NnModel& model, bool (*log_time)())
{
    const auto start = std::chrono::steady_clock::now();
    const int32_t result = model.client.ModelManager_runModel(model.manager, model.inputs.tensors.get(),
                                                              model.inputs.count, model.outputs.tensors.get(),
                                                              model.outputs.count, kNpuRunTimeout, model.layout.name);
    const std::chrono::duration<double, std::milli> spent = std::chrono::steady_clock::now() - start;
    if (result < 0) {
        model.texts.log.error(model.texts.run_failed, result);
    } else if (log_time()) {
        model.texts.log.info(model.texts.run_time, spent.count());
    }
    return result;
}

// False means that tensors or host buffers are missing altogether. A single result that can't be
// read ends the copying but still gives true: it and those after it keep the values of an earlier
// frame, so the DSP can be answered. States aren't copied.
bool read_nn_results(NnModel& model)
{
    const NnModelTexts& texts = model.texts;
    const NnLog& log = texts.log;
    const NnTensors& outputs = model.outputs;
    if (outputs.infos == nullptr || outputs.tensors == nullptr) {
        log.error(texts.no_output_infos);
        log.error(texts.get_output_failed);
        return false;
    }
    for (size_t i = 0; i < model.layout.results.size(); ++i) {
        const TensorInfo& host = outputs.infos[i];
        const void* raw = model.client.TensorBuffer_getRawBuffer(outputs.tensors[i]);
        // A missing buffer counts as size 0, and a result of 0 bytes is refused like a wrong size.
        const int32_t size = raw != nullptr ? model.client.TensorBuffer_getBufferSize(outputs.tensors[i]) : 0;
        if (raw != nullptr && size >= 1 && static_cast<uint64_t>(size) == host.size) {
            std::memcpy(host.buffer, raw, host.size);
            continue;
        }
        if (raw == nullptr) {
            log.error(texts.no_output_raw);
        } else if (texts.wrong_output_size_has_index) {
            log.error(texts.wrong_output_size, static_cast<int>(i), size, static_cast<int>(host.size));
        } else {
            log.error(texts.wrong_output_size, size, static_cast<int>(host.size));
        }
        log.error(texts.get_output_failed);
        break;
    }
    return true;
}

// Exchanges handles instead of copying memory: what the run wrote to output 4 becomes input 5 of
// the next, and the old input is overwritten then. This needs the equal sizes that fits_layout()
// checked. After a failed run it must be left out, so that the next run starts from the last good
// states.
void swap_nn_states(NnModel& model)
{
    const StatePairs pairs = state_pairs(model);
    std::swap_ranges(&model.inputs.tensors[pairs.first_input], &model.inputs.tensors[pairs.first_input] + pairs.count,
                     &model.outputs.tensors[pairs.first_output]);
}

// The caller passes this result on to close_nn_model(), which reports it after cleaning up.
int32_t unload_nn_file(NnModel& model)
{
    const int32_t result = model.client.ModelManager_unloadModel(model.manager);
    if (result < 0) {
        model.texts.log.error(model.texts.unload_failed);
    }
    return result;
}

// Calls into the client library, so it belongs before close_nn_model().
void release_nn_tensors(NnModel& model)
{
    release_side_tensors(model, model.inputs, model.texts.release_no_input_tensors);
    release_side_tensors(model, model.outputs, model.texts.release_no_output_tensors);
}

// Frees the host's side only. The counts are read here, so they must still be those of the load.
void release_nn_buffers(NnModel& model)
{
    const NnModelTexts& texts = model.texts;
    NnTensors &inputs = model.inputs, &outputs = model.outputs;
    release_nn_infos(inputs.infos, static_cast<size_t>(inputs.count), texts.log, texts.release_no_input_buffer,
                     texts.release_no_input_infos);
    release_nn_infos(outputs.infos, static_cast<size_t>(outputs.count), texts.log, texts.release_no_output_buffer,
                     texts.release_no_output_infos);
    release_sizes(texts.log, inputs, texts.release_no_input_sizes);
    release_sizes(texts.log, outputs, texts.release_no_output_sizes);
    texts.log.info(texts.released);
}

// Destroys the manager while its code is still loaded, then closes the library, whatever the
// unload said. A negative unload result takes precedence: with -9 the caller gets -9, though
// nothing stays open. The cleared manager lets the next load start from the beginning.
int32_t close_nn_model(NnModel& model, int32_t unload_result)
{
    const NnModelTexts& texts = model.texts;
    model.client.ModelManager_destroy(model.manager);
    model.manager = nullptr;
    const bool was_open = close_nn_client(model.client);
    if (unload_result < 0) {
        return unload_result;
    }
    if (!was_open) {
        texts.log.error(texts.library_closed);
        return 1;
    }
    texts.log.info(texts.unloaded);
    return 0;
}

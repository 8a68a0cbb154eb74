// libai_client.so: an NPU whose networks are functions of the test.
// ai_client_hooks.h says what tests can see and change.
#include <cmath>
#include <string>

#include "platform/host/ai_client_hooks.h"

namespace {

using phone::npu_called;

// Answers the client library's calls on the host: handles are heap objects, registered by kind
// with the hooks, which also hold the networks, shapes and scripted answers. A working call first
// reports to npu_called, where a test may have placed an answer that replaces the work. Handles
// are then checked against the registry before they are cast, so a stale or foreign one gives a
// failure result and a note of misuse. A caller creates a manager, loads one model, reads its
// tensor sizes, creates tensors and runs, naming the loaded model each time.
struct Manager {
    std::string model;
};

struct Tensor {
    std::vector<float> floats;
};

struct Shape {
    int32_t dimensions[4];
};

struct ModelTensors {
    int32_t input_count, output_count;
    const Shape* inputs;
    const Shape* outputs;
};

// The base's pointers lead into these vectors, so a plain copy would still point at the shapes of
// the original.
struct ModelTensorsWithShapes : ModelTensors {
    std::vector<Shape> input_shapes, output_shapes;
};

// The numbers in the field names are byte offsets, given 8-byte pointers: four 32-bit fields from
// 56 on end the record at 72.
struct ModelDescription {
    const char* name;
    const char* path;
    uint64_t zero_16;
    const char *empty_24, *empty_32;
    uint64_t zero_40;
    const char* empty_48;
    int32_t one_56, one_60, one_64, zero_68;

    // What else stands in the record, as the real library wants it.
    bool is_sound() const
    {
        // The three text pointers are read through, so they must not be null.
        return zero_16 == 0 && *empty_24 == 0 && *empty_32 == 0 && zero_40 == 0 && *empty_48 == 0 && one_56 == 1 &&
               one_60 == 1 && one_64 == 1 && zero_68 == 0;
    }
};
static_assert(sizeof(ModelDescription) == 72);

Tensor* tensor_of(void* handle)
{
    return phone::has_npu_handle(handle, "tensor") ? static_cast<Tensor*>(handle) : nullptr;
}

Manager* manager_of(void* handle)
{
    return phone::has_npu_handle(handle, "manager") ? static_cast<Manager*>(handle) : nullptr;
}

// Gathers views of the tensors' own memory, not copies: what a network writes to an output lands
// in the buffer the caller reads. After a bad handle the list is left partly filled, and the
// caller must drop it.
bool collect(void** handles, int32_t count, phone::NpuTensors& tensors)
{
    for (int32_t i = 0; i < count; ++i) {
        Tensor* tensor = tensor_of(handles[i]);
        if (tensor == nullptr) {
            return false;
        }
        tensors.emplace_back(tensor->floats);
    }
    return true;
}

std::vector<Shape> shapes_of(const std::vector<int32_t>& sizes)
{
    std::vector<Shape> shapes;
    for (const int32_t size : sizes) {
        // A size becomes the last of four dimensions: 257 gives {1, 1, 1, 257}, so a tensor
        // created with these holds 257 floats.
        shapes.push_back({{1, 1, 1, size}});
    }
    return shapes;
}

}  // namespace

extern "C" {

PHONE_API void* NEXA_ModelManager_create(void*)
{
    // As the result is a pointer, a scripted answer of any value means failure here.
    if (npu_called("NEXA_ModelManager_create")) {
        return nullptr;
    }
    auto* manager = new Manager;
    phone::add_npu_handle(manager, "manager");
    return manager;
}

PHONE_API int32_t NEXA_ModelManager_loadFromModelDescriptions(void* handle, const ModelDescription* models,
                                                              int32_t count)
{
    if (const auto answer = npu_called("NEXA_ModelManager_loadFromModelDescriptions")) {
        return *answer;
    }
    Manager* manager = manager_of(handle);
    if (manager == nullptr || models == nullptr || count != 1 || models->path == nullptr || !models->is_sound()) {
        return -1;
    }
    manager->model = models->name;
    // The path must end in a slash and the name: for "anr.omc", "/data/anr.omc" passes and
    // "/data/my_anr.omc" doesn't.
    return std::string(models->path).ends_with("/" + manager->model) ? 0 : -1;
}

PHONE_API ModelTensors* NEXA_ModelManager_getModelTensorInfo(void* handle, const char* model)
{
    if (npu_called("NEXA_ModelManager_getModelTensorInfo")) {
        return nullptr;
    }
    const Manager* manager = manager_of(handle);
    if (manager == nullptr || manager->model != model) {
        return nullptr;
    }
    const phone::NpuShape shape = phone::npu_shape(model);
    auto* tensors = new ModelTensorsWithShapes;
    tensors->input_shapes = shapes_of(shape.inputs);
    tensors->output_shapes = shapes_of(shape.outputs);
    tensors->input_count = static_cast<int32_t>(shape.inputs.size());
    tensors->output_count = static_cast<int32_t>(shape.outputs.size());
    // Taken once the vectors are complete, since growing them could move their memory.
    tensors->inputs = tensors->input_shapes.data();
    tensors->outputs = tensors->output_shapes.data();
    phone::add_npu_handle(tensors, "tensor info");
    return tensors;
}

PHONE_API void NEXA_ModelManager_releaseModelTensorInfo(ModelTensors* tensors)
{
    npu_called("NEXA_ModelManager_releaseModelTensorInfo");
    if (phone::remove_npu_handle(tensors, "tensor info")) {
        // The base has no virtual destructor, so the delete must go through the type that was
        // created.
        delete static_cast<ModelTensorsWithShapes*>(tensors);
    }
}

PHONE_API void* NEXA_TensorBuffer_create(int32_t n, int32_t c, int32_t h, int32_t w)
{
    if (npu_called("NEXA_TensorBuffer_create")) {
        return nullptr;
    }
    // New memory holds anything: not-a-number shows in every result that it reaches.
    auto* tensor = new Tensor{std::vector<float>(static_cast<size_t>(n) * c * h * w, std::nanf(""))};
    phone::add_npu_handle(tensor, "tensor");
    return tensor;
}

PHONE_API void* NEXA_TensorBuffer_getRawBuffer(void* handle)
{
    if (npu_called("NEXA_TensorBuffer_getRawBuffer")) {
        return nullptr;
    }
    Tensor* tensor = tensor_of(handle);
    // Stays valid until the tensor is destroyed, because its vector isn't resized after creation.
    return tensor != nullptr ? tensor->floats.data() : nullptr;
}

PHONE_API int32_t NEXA_TensorBuffer_getBufferSize(void* handle)
{
    if (const auto answer = npu_called("NEXA_TensorBuffer_getBufferSize")) {
        return *answer;
    }
    const Tensor* tensor = tensor_of(handle);
    // In bytes, not elements: 257 floats give 1028. A bad handle gives 0.
    return tensor != nullptr ? static_cast<int32_t>(tensor->floats.size() * sizeof(float)) : 0;
}

PHONE_API void NEXA_TensorBuffer_SetCacheStatus(void* handle, int32_t status)
{
    npu_called("NEXA_TensorBuffer_SetCacheStatus", status);
    // Called for its side effect: an unknown handle is noted as misuse.
    tensor_of(handle);
}

PHONE_API void NEXA_TensorBuffer_destroy(void* handle)
{
    npu_called("NEXA_TensorBuffer_destroy");
    // The handle leaves the registry before its memory is freed. The other way round, a new object
    // could get the same address and lose its entry. A second destroy finds no entry and frees
    // nothing.
    if (phone::remove_npu_handle(handle, "tensor")) {
        delete static_cast<Tensor*>(handle);
    }
}

PHONE_API int32_t NEXA_ModelManager_runModel(void* handle, void** inputs, int32_t input_count, void** outputs,
                                             int32_t output_count, int32_t, const char* model)
{
    // A scripted answer returns before the network is reached, so the call is counted but adds no
    // entry to the recorded runs.
    if (const auto answer = npu_called("NEXA_ModelManager_runModel")) {
        return *answer;
    }
    const Manager* manager = manager_of(handle);
    phone::NpuTensors in, out;
    if (manager == nullptr || manager->model != model || !collect(inputs, input_count, in) ||
        !collect(outputs, output_count, out)) {
        return -1;
    }
    phone::run_npu_network(model, in, out);
    return 0;
}

PHONE_API int32_t NEXA_ModelManager_unloadModel(void* handle)
{
    if (const auto answer = npu_called("NEXA_ModelManager_unloadModel")) {
        return *answer;
    }
    Manager* manager = manager_of(handle);
    if (manager == nullptr) {
        return -1;
    }
    // The manager itself stays registered. With the name gone, a run under the old name fails
    // until a model is loaded again.
    manager->model.clear();
    return 0;
}

PHONE_API void NEXA_ModelManager_destroy(void* handle)
{
    npu_called("NEXA_ModelManager_destroy");
    if (phone::remove_npu_handle(handle, "manager")) {
        delete static_cast<Manager*>(handle);
    }
}

PHONE_API int32_t NEXA_ModelManager_setModelPriority(void* handle, const char* model, int32_t priority)
{
    // The priority is kept in the record of calls for tests to read and changes nothing about how
    // the model runs.
    if (const auto answer = npu_called("NEXA_ModelManager_setModelPriority", priority)) {
        return *answer;
    }
    const Manager* manager = manager_of(handle);
    return manager != nullptr && manager->model == model ? 0 : -1;
}

// Nobody calls these, but a client library has them.
PHONE_API void* NEXA_ModelBuffer_create_from_buffer()
{
    return nullptr;
}

PHONE_API void* NEXA_ModelBuffer_create_from_file()
{
    return nullptr;
}

PHONE_API int32_t NEXA_ModelManager_loadFromModelBuffers()
{
    return -1;
}

PHONE_API void NEXA_ModelBuffer_destroy() {}

}  // extern "C"

// The client library of the phone's NPU, opened at run time, and the phone's
// memory bandwidth, which has to be asked for before some networks run.
#pragma once

#include <cstddef>
#include <cstdint>

#include "nn_offload/log.h"
#include "talkwell/nn_offload.h"

// ---- The client library's records ------------------------------------------------

struct NpuModelDescription {
    const char* name;
    const char* path;
    uint64_t unused_16;
    const char* empty_24;
    const char* empty_32;
    uint64_t unused_40;
    const char* empty_48;
    int32_t one_56[3];
    int32_t zero_68;
};
static_assert(offsetof(NpuModelDescription, empty_48) == 48);
static_assert(sizeof(NpuModelDescription) == 72);

struct NpuTensorShape {
    int32_t dimensions[4];
};

struct NpuModelTensors {
    int32_t input_count, output_count;
    const NpuTensorShape* inputs;
    const NpuTensorShape* outputs;
};
static_assert(sizeof(NpuModelTensors) == 24);

inline constexpr int32_t kNpuRunTimeout = 1000;
// What a tensor's cache has to know: the processor wrote it, or reads it next.
inline constexpr int32_t kNpuCacheWritten = 1, kNpuCacheRead = 3;

// ---- Binding ------------------------------------------------------------------

// Each model has a binding of its own. Handles are managers and tensors.
struct NnClient {
    void* library = nullptr;
    int32_t load_errors = 0;  // entry points that the last attempt didn't find

    void* (*ModelManager_create)(void* listener);
    int32_t (*ModelManager_loadFromModelDescriptions)(void* manager, const NpuModelDescription* models, int32_t count);
    NpuModelTensors* (*ModelManager_getModelTensorInfo)(void* manager, const char* model);
    void* (*TensorBuffer_create)(int32_t n, int32_t c, int32_t h, int32_t w);
    void* (*TensorBuffer_getRawBuffer)(void* tensor);
    int32_t (*TensorBuffer_getBufferSize)(void* tensor);
    int32_t (*ModelManager_runModel)(void* manager, void** inputs, int32_t input_count, void** outputs,
                                     int32_t output_count, int32_t timeout, const char* model);
    void (*TensorBuffer_destroy)(void* tensor);
    int32_t (*ModelManager_unloadModel)(void* manager);
    void (*ModelManager_destroy)(void* manager);
    int32_t (*ModelManager_setModelPriority)(void* manager, const char* model, int32_t priority);
    void (*ModelManager_releaseModelTensorInfo)(NpuModelTensors* tensors);
    void (*TensorBuffer_SetCacheStatus)(void* tensor, int32_t status);
};

struct NnClientTexts {
    const char* library_open;    // it was open before
    const char* open_failed;     // loader's text
    const char* library_failed;  // after either failure
    const char* opened;
    const char* entry_missing;    // loader's text
    const char* missing_entries;  // number
    const char* not_bound;
    const char* bound;
};

// Opens the library and finds its entry points, unless that was done before.
// After a failure nothing stays open.
bool open_nn_client(NnClient& client, const NnLog& log, const NnClientTexts& texts);

// False when the library wasn't open.
bool close_nn_client(NnClient& client);

// ---- Memory bandwidth -----------------------------------------------------------

// A request lasts as long as its descriptor is open.
struct BandwidthRequest {
    int descriptor = -1;
};

struct BandwidthTexts {
    const char* open_already;
    const char* open_failed;  // descriptor, errno
};

void request_bandwidth(BandwidthRequest& request, int32_t amount, const NnLog& log, const BandwidthTexts& texts);
void end_bandwidth_request(BandwidthRequest& request);

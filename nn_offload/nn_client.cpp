/*
 * Binds the NPU's client library at run time and holds the request for memory bandwidth. Opening
 * either finds the full set of entry points or closes the library again, so a non-null library
 * means that the pointers in NnClient can be called. Closing leaves those pointers as they are,
 * which makes the library handle the one thing to check. The bandwidth request works alike, with
 * its descriptor as the mark.
 */
#include "nn_offload/nn_client.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace {

constexpr char kClientLibrary[] = "/vendor/lib64/libai_client.so";
constexpr char kBandwidthDevice[] = "/dev/memory_throughput";

// dlerror() gives null when there is nothing to report, and the log's text needs a string. Reading
// also clears the error, so call this once for each failure.
const char* loader_error()
{
    const char* error = dlerror();
    return error != nullptr ? error : "";
}

}  // namespace

bool open_nn_client(NnClient& client, const NnLog& log, const NnClientTexts& texts)
{
    if (client.library != nullptr) {
        log.info(texts.library_open);
        return true;
    }
    client.library = phone_dlopen(kClientLibrary, RTLD_LAZY);
    if (client.library == nullptr) {
        log.error(texts.open_failed, loader_error());
        log.error(texts.library_failed);
        return false;
    }
    log.info(texts.opened);

    client.load_errors = 0;
    // Goes on after a miss, so that the log tells of each one and the count is complete: 17 for a
    // library that has none of them. The pointer's type is taken from the field it is stored in.
    const auto find = [&]<typename Entry>(const char* name, Entry& entry) {
        void* found = dlsym(client.library, name);
        if (found == nullptr) {
            log.error(texts.entry_missing, loader_error());
            ++client.load_errors;
        }
        entry = reinterpret_cast<Entry>(found);
    };
    void* never_called;  // but a library without these is another one
    find("NEXA_ModelManager_create", client.ModelManager_create);
    find("NEXA_ModelManager_loadFromModelDescriptions", client.ModelManager_loadFromModelDescriptions);
    find("NEXA_ModelBuffer_create_from_buffer", never_called);
    find("NEXA_ModelManager_loadFromModelBuffers", never_called);
    find("NEXA_ModelManager_getModelTensorInfo", client.ModelManager_getModelTensorInfo);
    find("NEXA_TensorBuffer_create", client.TensorBuffer_create);
    find("NEXA_TensorBuffer_getRawBuffer", client.TensorBuffer_getRawBuffer);
    find("NEXA_TensorBuffer_getBufferSize", client.TensorBuffer_getBufferSize);
    find("NEXA_ModelManager_runModel", client.ModelManager_runModel);
    find("NEXA_TensorBuffer_destroy", client.TensorBuffer_destroy);
    find("NEXA_ModelManager_unloadModel", client.ModelManager_unloadModel);
    find("NEXA_ModelManager_destroy", client.ModelManager_destroy);
    find("NEXA_ModelBuffer_destroy", never_called);
    find("NEXA_ModelBuffer_create_from_file", never_called);
    find("NEXA_ModelManager_setModelPriority", client.ModelManager_setModelPriority);
    find("NEXA_ModelManager_releaseModelTensorInfo", client.ModelManager_releaseModelTensorInfo);
    find("NEXA_TensorBuffer_SetCacheStatus", client.TensorBuffer_SetCacheStatus);

    log.info(texts.missing_entries, client.load_errors);
    if (client.load_errors != 0) {
        log.info(texts.not_bound);
        close_nn_client(client);
        log.error(texts.library_failed);
        return false;
    }
    log.info(texts.bound);
    return true;
}

// Clearing the handle lets a later open start afresh and makes a second close harmless.
bool close_nn_client(NnClient& client)
{
    if (client.library == nullptr) {
        return false;
    }
    dlclose(client.library);
    client.library = nullptr;
    return true;
}

// The descriptor stays open after the write, because closing it would end the request.
void request_bandwidth(BandwidthRequest& request, int32_t amount, const NnLog& log, const BandwidthTexts& texts)
{
    if (request.descriptor >= 0) {
        log.info(texts.open_already);
        return;
    }
    request.descriptor = phone_open(kBandwidthDevice, O_RDWR);
    if (request.descriptor < 0) {
        log.info(texts.open_failed, request.descriptor, errno);
    } else if (write(request.descriptor, &amount, sizeof amount) != sizeof amount) {
        log.error("the memory bandwidth wasn't granted, errno:%{public}d", errno);
    }
}

// May be called without a request; -1 then simply stays.
void end_bandwidth_request(BandwidthRequest& request)
{
    if (request.descriptor >= 0) {
        close(request.descriptor);
    }
    request.descriptor = -1;
}

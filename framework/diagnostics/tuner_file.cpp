// The file that tells a tuner's tool which versions and which parameter set are
// at work.
#include <unistd.h>

#include <cerrno>

#include "framework/base/log.h"
#include "framework/diagnostics/diagnostics.h"
#include "framework/handle.h"
#include "framework/monitor/monitor_bridge.h"

namespace {

constexpr const char* kTag = "talkwell_assist";
constexpr const char* kPath = "/data/vendor/log/audio_logs/log_tuner_info";

}  // namespace

extern "C" {

void tuner_info_init(algo_handle_t* handle)
{
    if ((handle->debug_mask & kDebugTunerFile) == 0) {
        return;
    }
    LOG_DEBUG(kTag, "fopen '%{public}s'", kPath);
    handle->tuner.file = phone_fopen(kPath, "w");
    if (handle->tuner.file == nullptr) {
        const int error = errno;
        voice_3a_report_dmd(1, kFaultTunerFile, 0, static_cast<uint32_t>(error), __LINE__);
        LOG_ERROR(kTag, "fopen '%{public}s' error(%{public}d)", kPath, error);
    }
}

void tuner_info_store(algo_handle_t* handle, int32_t ul_err, int32_t dl_err)
{
    tuner_state_t& tuner = handle->tuner;
    if (tuner.file == nullptr) {
        return;
    }
    tuner.ul_err = ul_err != 0 ? ul_err : tuner.ul_err;
    tuner.dl_err = dl_err != 0 ? dl_err : tuner.dl_err;

    static constexpr VqeVersion kUnknown = {};
    const VqeVersion& version = handle->version != nullptr ? *handle->version : kUnknown;
    std::rewind(tuner.file);
    // The version's texts may fill their fields without a terminator.
    const int length = std::fprintf(tuner.file, "version: %.64s, release time: %.64s, nvid: %d, ul/dl err: %d/%d.\n",
                                    version.version, version.releaseTime, handle->nvid, tuner.ul_err, tuner.dl_err);
    if (length < 0) {
        LOG_ERROR(kTag, "fprintf error(%{public}d, %{public}d)", errno, length);
    }
    // The line before may have been longer.
    if (std::fflush(tuner.file) == 0 && length >= 0 && ftruncate(fileno(tuner.file), length) != 0) {
        LOG_ERROR(kTag, "ftruncate error(%{public}d)", errno);
    }
}

void tuner_info_deinit(algo_handle_t* handle)
{
    if (handle->tuner.file != nullptr) {
        std::fclose(handle->tuner.file);
        handle->tuner.file = nullptr;
    }
    phone_remove(kPath);
}

}  // extern "C"

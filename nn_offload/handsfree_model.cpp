// The hands-free network: its model, loading and unloading.
#include <algorithm>

#include "nn_offload/handsfree.h"

namespace handsfree {

namespace {

constexpr int32_t kInputBytes[kFrameInputs] = {4, 4112, 4112, 8224, 4112};
constexpr int32_t kResultBytes[kResults] = {4, 4112, 4112, 4112};
constexpr NnModelLayout kLayout = {
    .name = "aidsp.omc",
    .path = "/chip_prod/etc/audio/voip/aidsp.omc",
    .frame_inputs = kInputBytes,
    .results = kResultBytes,
    .pairs_by_outputs = false,
};

constexpr NnModelTexts kTexts = {
    .log = kHandsfreeLog,
    .enter = "dsp load model enter",
    .client =
        {
            .library_open = "dsp Npu lib has loaded",
            .open_failed = "dsp Npu lib open failed: %{public}s",
            .library_failed = "dsp load nexa library failed",
            .opened = "dsp dlopen success",
            .entry_missing = "dsp Npu load function failed: %{public}s",
            .missing_entries = "dsp g_dspNexaImpl.loadErrCount = %{public}d",
            .not_bound = "dsp dlsym failed",
            .bound = "dsp Npu library load success",
        },
    .manager_exists = "dsp npu modelmanager has created",
    .create_manager = "dsp register async api and create",
    .manager_failed = "dsp npu modelmanager create fail",
    .model = "dsp modelPath: %{public}s, modelName: %{public}s",
    .load_failed = "dsp npu load model failed, ret: %{public}d",
    .loaded = "dsp Npu load model for desc sucess ret = %{public}d",
    .create_buffers = nullptr,
    .no_tensor_info = "dsp npu get model tensor info failed",
    .bad_counts = "dsp get model number failed, inputnum = %{public}d \t outputnum = %{public}d",
    .counts = "dsp inputnum = %{public}d \t outputnum = %{public}d",
    .create_sizes = "dsp handfree create buffer size array",
    .sizes_failed = "dsp handfree npu create buffer size array failed",
    .tensors_failed = "dsp handfree npu create input/output tensors failed",
    .input_failed = "dsp NEXA create input tensor %{public}d failed",
    .output_failed = "dsp NEXA create out tensor %{public}d failed",
    .input_size = "dsp g_dspInputSizeArr i = %{public}d, size = %{public}d",
    .output_size = "dsp g_dspOutputSizeArr i = %{public}d, size = %{public}d",
    .buffers_created = "dsp init IO tensor buffer success",
    .tensors_created = "dsp Create buffer sucessfully",
    .priority_failed = "dsp SetModelPriority higt priority failed",
    .no_infos = "dsp input tensor info or output tensor info is nullptr",
    .no_input_buffer = "dsp [PHONE_VOIP_ASYNC] inputsTensorInfo[i].buffer is null.",
    .no_output_buffer = "dsp [PHONE_VOIP_ASYNC] outputsTensorInfo[i].buffer is null.",
    .no_input_tensor = "dsp NEXA get input buffer failed , tensors[%d] is null",
    .no_input_raw = "dsp NEXA get input buffer failed",
    .no_input_host = "dsp Input buffer[%{public}d] is null",
    .wrong_input_size =
        "dsp NEXA check input tensor i = %{public}d buffer failed,                 tensor size: %{public}d, parmSize: "
        "%{public}d",
    .set_input_failed = "dsp SetInputTensor failed",
    .run_failed = "dsp runmodel failed ret = %{public}d",
    .run_time = "process [PHONE_VOIP_SYNC] time is %{public}f",
    .no_output_infos = "dsp GetOutput params check failed",
    .no_output_raw = "dsp NEXA get output buffer failed",
    .wrong_output_size =
        "dsp NEXA check output i = %{public}d tensor buffer failed,                 tensor size: %{public}d output "
        "size: %{public}d",
    .wrong_output_size_has_index = true,
    .get_output_failed = "dsp get output tensor buffer failed",
    .release_no_input_tensors = "dsp g_dspInputTensors is null",
    .release_no_output_tensors = "dsp g_dspOutputTensors is null",
    .release_no_input_buffer = "dsp input buffer is null",
    .release_no_output_buffer = "dsp output buffer is null",
    .release_no_input_infos = "dsp g_inputsTensot buffer is null",
    .release_no_output_infos = "dsp g_dspOutputTensorInfo buffer is null",
    .release_no_input_sizes = "dsp g_dspInputSizeArr is null",
    .release_no_output_sizes = "dsp g_dspOutputSizeArr is null",
    .released = "dsp deinit IO tensor buffer success",
    .unload_failed = "dsp npu unload model failed",
    .library_closed = "dsp g_dspNexaImpl.libHandle is already nullptr",
    .unloaded = "dsp Npu unload success",
};

constexpr int32_t kPriority = 4;

constexpr NnListener kListener = {DSPOnRunDone, DSPOnUnloadDone, DSPOnTimeOut, DSPOnError, DSPOnServiceDied};

// All other states start at zero.
constexpr struct {
    int32_t input;
    float value;
} kFirstStates[] = {{16, 1e-4f}, {17, -60.0f}};

void fill_first_states(const NnTensors& inputs)
{
    for (const auto& [input, value] : kFirstStates) {
        if (input < inputs.count) {
            std::fill_n(static_cast<float*>(inputs.infos[input].buffer), inputs.infos[input].size / sizeof(float),
                        value);
        }
    }
}

void forget_runs()
{
    g_task_counter = 0;
    g_dspNexaImpl.states_primed = false;
}

bool load_steps()
{
    if (!load_nn_file(g_dspNexaImpl) || !create_nn_tensors(g_dspNexaImpl)) {
        return false;
    }
    fill_first_states(g_dspNexaImpl.inputs);
    set_nn_priority(g_dspNexaImpl, kPriority);
    set_nn_cache(g_dspNexaImpl, g_dspNexaImpl.outputs, kResults, kNpuCacheRead);
    if (g_taskInstance == nullptr || !g_taskInstance->Start()) {
        kLog.error("dsp has no worker to run the model");
        return false;
    }
    kLog.info("dsp Npu load success");
    return true;
}

}  // namespace

NnModel g_dspNexaImpl(kLayout, kTexts);
std::atomic<uint64_t> g_task_counter = 0;
std::unique_ptr<thread_audio::TaskThreadPool> g_taskInstance;  // the last one here: it ends before what its tasks use

}  // namespace handsfree

using namespace handsfree;

void DSPInitTaskInstance()
{
    if (g_taskInstance == nullptr) {
        g_taskInstance = std::make_unique<thread_audio::TaskThreadPool>(1);
    }
}

void DSPDeinitTaskInstance()
{
    g_taskInstance.reset();
}

int32_t DSPLoadModel()
{
    return load_nn_model(g_dspNexaImpl, kListener, load_steps, DSPUnLoadModelAsync);
}

int32_t DSPUnLoadModelAsync()
{
    kLog.info("dsp DSPUnLoadModelAsync enter");
    if (g_dspNexaImpl.manager == nullptr) {
        forget_runs();
        kLog.warn("Npu model is not created");
        return 1;
    }
    if (g_taskInstance != nullptr) {
        g_taskInstance->Stop();
    }
    forget_runs();

    const int32_t result = unload_nn_file(g_dspNexaImpl);
    FreeTensorBuffer();
    return close_nn_model(g_dspNexaImpl, result);
}

void FreeTensorBuffer()
{
    release_nn_tensors(g_dspNexaImpl);
    CsNNTensorInfoDeInit();
}

void CsNNTensorInfoDeInit()
{
    release_nn_buffers(g_dspNexaImpl);
}

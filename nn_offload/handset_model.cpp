// The handset's networks: the ANR model, and what the service keeps from load to unload.
#include "nn_offload/handset.h"

namespace handset {

namespace {

// One float, and 6 * 514 floats of 4 bytes each: the two members of AnrFrame, which run_anr copies
// with just these sizes.
constexpr int32_t kInputBytes[] = {4, 12336};
// The same sizes serve for the results, since the network gives back a scalar and six arrays too;
// write_anr_result reads them in this order.
constexpr NnModelLayout kLayout = {
    .name = "anr.omc",
    .path = "/chip_prod/etc/audio/voip/anr.omc",
    .frame_inputs = kInputBytes,
    .results = kInputBytes,
    .pairs_by_outputs = true,
};

// The placeholders of a text must fit the arguments of the shared code that logs it.
// wrong_output_size takes two numbers and no index, which the flag after it tells that code.
constexpr NnModelTexts kTexts = {
    .log = kHandsetLog,
    .enter = "dsp handset load model enter",
    .client = kClientTexts,
    .manager_exists = "dsp handset npu modelmanager has created",
    .create_manager = "dsp handset register async api and create",
    .manager_failed = "dsp handset npu modelmanager create fail",
    .model = "dsp handset modelPath: %{public}s, modelName: %{public}s",
    .load_failed = "dsp handset npu load model failed, ret: %{public}d",
    .loaded = "dsp handset Npu load model for desc sucess ret = %{public}d",
    .create_buffers = "dsp handset create buffer",
    .no_tensor_info = "dsp handset npu get model tensor info failed",
    .bad_counts = "dsp handset get model number failed,inputnum = %{public}d \t outputnum = %{public}d",
    .counts = "dsp handset inputnum = %{public}d \t outputnum = %{public}d",
    .create_sizes = "dsp handset create buffer size array",
    .sizes_failed = "dsp handset npu create buffer size array failed",
    .tensors_failed = "dsp handset npu create input/output tensors failed",
    .input_failed = "dsp handset NEXA create input tensor %d failed",
    .output_failed = "dsp handset NEXA create out tensor %{public}d failed",
    .input_size = "dsp handset g_dspInputSizeArr i = %{public}d, size = %{public}d",
    .output_size = "dsp handset g_dspOutputSizeArr i = %{public}d, size = %{public}d",
    .buffers_created = "dsp handset init IO tensor buffer success",
    .tensors_created = "dsp handset Create buffer sucessfully",
    .priority_failed = "dsp handset SetModelPriority higt priority failed",
    .no_infos = "dsp handset input tensor info or output tensor info is nullptr",
    .no_input_buffer = "dsp [PHONE_HANDSET_VOIP_ASYNC] inputsTensorInfo[i].buffer is null.",
    .no_output_buffer = "dsp [PHONE_HANDSET_VOIP_ASYNC] outputsTensorInfo[i].buffer is null.",
    .no_input_tensor = nullptr,
    .no_input_raw = "dsp handset NEXA get input buffer failed",
    .no_input_host = "dsp handset Input buffer[%{public}d] is null",
    .wrong_input_size =
        "dsp handset NEXA check input tensor buffer failed,                 i:%{public}d, tensor size: %{public}d, "
        "parmSize: %{public}d",
    .set_input_failed = "dsp handset SetInputTensor failed",
    .run_failed = "dsp handset runmodel failed ret = %d",
    .run_time = "handset process [PHONE_VOIP_SYNC] time is %{public}f",
    .no_output_infos = "dsp handset GetOutput params check failed",
    .no_output_raw = "dsp handset NEXA get output buffer failed",
    .wrong_output_size =
        "dsp handset NEXA check output tensor buffer failed,                     tensor size: %{public}d output size: "
        "%{public}d",
    .wrong_output_size_has_index = false,
    .get_output_failed = "dsp handset get output tensor buffer failed",
    .release_no_input_tensors = "dsp g_dspInputTensors is null",
    .release_no_output_tensors = "dsp g_dspOutputTensors is null",
    .release_no_input_buffer = "dsp handset input buffer is null",
    .release_no_output_buffer = "dsp handset output buffer is null",
    .release_no_input_infos = "dsp handset g_inputsTensot buffer is null",
    .release_no_output_infos = "dsp handset g_dspOutputTensorInfo buffer is null",
    .release_no_input_sizes = "dsp g_dspInputSizeArr is null",
    .release_no_output_sizes = "dsp g_dspOutputSizeArr is null",
    .released = "dsp handset deinit IO tensor buffer success",
    .unload_failed = "dsp handset npu unload model failed",
    .library_closed = "dsp handset g_dspNexaImpl.libHandle is already nullptr",
    .unloaded = "dsp handset Npu unload success",
};

constexpr int32_t kPriority = 4;

// States belong to one load of the model. With states_primed false, the first run after the next
// load writes every input, not just the two of the frame.
void forget_runs()
{
    g_task_counter = 0;
    g_dspNexaImpl.states_primed = false;
}

// The first worker is a must. The second one is missing when PNR support was set
// after the workers had been made; its tasks are refused then, and ANR goes on.
bool start_workers()
{
    // Without an earlier DSPHandsetInitTaskInstance there is no pool, and the load fails here.
    if (g_handSetTaskInstance == nullptr || !g_handSetTaskInstance->Start()) {
        return false;
    }
    if (!g_isSupportPNR) {
        return true;
    }
    kLog.info("Is support PNR: %{public}d", 1);
    // Done during the load, so that the buffers exist before process_reg hands over its first
    // frame.
    InitREGBuffer();
    // A second worker that is missing is accepted, but one that exists and won't start makes the
    // whole load fail.
    if (g_handSetTaskInstanceForPNR != nullptr && !g_handSetTaskInstanceForPNR->Start()) {
        return false;
    }
    // With both flags down, the first REG or PNR frame queues the load of its own model. The two
    // host fields below make the first window begin at frame 0.
    g_reg_loaded = g_pnr_loaded = false;
    forget_reg_result();
    g_host.reg_mode = false;
    g_host.reg_frames = 0;
    return true;
}

bool load_steps()
{
    if (!load_nn_file(g_dspNexaImpl)) {
        return false;
    }
    // The outcome isn't looked at: the load goes on without the priority.
    set_nn_priority(g_dspNexaImpl, kPriority);
    if (!create_nn_tensors(g_dspNexaImpl)) {
        return false;
    }
    set_nn_cache(g_dspNexaImpl, g_dspNexaImpl.outputs, kLayout.results.size(), kNpuCacheRead);
    // The blocks are cleared and the workers started last, when the tensors that their tasks use
    // are in place.
    clear_blocks();
    if (!start_workers()) {
        kLog.error("dsp handset has no worker to run the model");
        return false;
    }
    kLog.info("dsp handset Npu load success");
    return true;
}

// Both workers must have stopped before this, because their tasks use the same models, flags and
// buffers. The models go first, the REG buffers last.
void unload_reg_and_pnr()
{
    UnLoadREGModel();
    UnLoadPNRModel();
    g_reg_loaded = g_pnr_loaded = false;
    forget_reg_result();
    g_host.second_tasks = 0;
    DeInitREGBuffer();
}

void FreeHandsetTensorBuffer()
{
    // The tensors are released before the buffers and infos that CsNNHandsetTensorInfoDeInit
    // frees.
    release_nn_tensors(g_dspNexaImpl);
    CsNNHandsetTensorInfoDeInit();
}

}  // namespace

NnModel g_dspNexaImpl(kLayout, kTexts);
NnModel g_reg_model(kRegLayout, kRegTexts), g_pnr_model(kPnrLayout, kPnrTexts);
std::atomic<bool> g_isSupportPNR = false;
std::atomic<uint64_t> g_task_counter = 0;
std::atomic<uint32_t> g_generation = 0;
BandwidthRequest g_anr_bandwidth;
std::atomic<bool> g_reg_loaded = false, g_pnr_loaded = false;
HostState g_host;
// The last ones here: they end before what their tasks use.
std::unique_ptr<thread_audio::TaskThreadPool> g_handSetTaskInstance, g_handSetTaskInstanceForPNR;

}  // namespace handset

using namespace handset;

void SetPNRSupportFlag(bool supported)
{
    // DSPHandsetNNProcess reads the flag anew for each block, so clearing it sends the following
    // frames to ANR. Setting it makes no worker; that is left to DSPHandsetInitTaskInstance.
    g_isSupportPNR = supported;
    kLog.info("dsp handset g_isSupportPNR : %{public}d", static_cast<int>(supported));
}

void DSPHandsetInitTaskInstance()
{
    // A repeated call keeps the pools that exist and adds the second one if support has been set
    // since. They are started by the load, not here.
    if (g_handSetTaskInstance == nullptr) {
        g_handSetTaskInstance = std::make_unique<thread_audio::TaskThreadPool>(1);
    }
    if (g_isSupportPNR && g_handSetTaskInstanceForPNR == nullptr) {
        g_handSetTaskInstanceForPNR = std::make_unique<thread_audio::TaskThreadPool>(1);
    }
}

void DSPHandsetDeinitTaskInstance()
{
    // Raised before the pools go, so that tasks still queued do nothing if a pool gets to them
    // while it ends. The model itself stays loaded; frames that need ANR are answered with
    // kNnSomethingMissing until there is a worker again.
    ++g_generation;
    g_handSetTaskInstance.reset();
    g_handSetTaskInstanceForPNR.reset();
}

int32_t DSPHandsetLoadModel()
{
    return load_nn_model(g_dspNexaImpl, kListener, load_steps, DSPHandsetUnLoadModelAsync);
}

int32_t DSPHandsetUnLoadModelAsync()
{
    kLog.info("dsp handset DSPHandsetUnLoadModelAsync enter");
    // No manager means that there is no model to unload. The bandwidth request and the run state
    // are reset all the same; the workers and the generation are left as they are.
    if (g_dspNexaImpl.manager == nullptr) {
        end_bandwidth_request(g_anr_bandwidth);
        forget_runs();
        kLog.warn("Npu handset model is not created");
        return 1;
    }
    ++g_generation;
    // Both workers have to stop before the model and its tensors are released below, since a
    // running task still uses them. The generation is raised first, so the second worker doesn't
    // begin old tasks while the first is being stopped.
    for (const auto& pool : {g_handSetTaskInstance.get(), g_handSetTaskInstanceForPNR.get()}) {
        if (pool != nullptr) {
            pool->Stop();
        }
    }
    // A failed run leaves its request open for the next one. After an unload there is no next one,
    // so it ends here, where the first worker can no longer touch it.
    end_bandwidth_request(g_anr_bandwidth);
    forget_runs();

    // A failure is kept, not returned at once, so that everything below is still released.
    // close_nn_model gets it for the final answer.
    const int32_t result = unload_nn_file(g_dspNexaImpl);
    // PNR support may have been switched off since the load. The infos of REG then still show that
    // there is something to release.
    if (g_isSupportPNR || g_reg_model.inputs.infos != nullptr) {  // the load made room for them
        unload_reg_and_pnr();
    }
    FreeHandsetTensorBuffer();
    return close_nn_model(g_dspNexaImpl, result);
}

void CsNNHandsetTensorInfoDeInit()
{
    release_nn_buffers(g_dspNexaImpl);
}

// ---- For hosts: nothing in the library calls this ----

void CsNNHandsetTensorInfoInit()
{
    // Both size arrays must be there, as they are what the buffers are made from; otherwise the
    // call does nothing.
    if (g_dspNexaImpl.inputs.sizes != nullptr && g_dspNexaImpl.outputs.sizes != nullptr) {
        create_nn_buffers(g_dspNexaImpl);
    }
}

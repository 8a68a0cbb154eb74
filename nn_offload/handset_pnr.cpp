// The PNR network runs in place of ANR while the DSP asks for it. It starts from
// memory of its own, and looks further back with every one of its first runs.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>

#include "boundscheck/bounded.h"
#include "nn_offload/handset.h"
#include "nn_offload/nn_convert.h"

namespace handset {

namespace {

// Code inside this unnamed namespace finds this name for its log. The functions after it spell out
// kPnrLog or kHandsetLog instead.
constexpr const NnLog& kLog = kPnrLog;

constexpr int32_t kInputs = 56, kOutputs = 54;
// Inputs 0 to 4 come from the frame, 5 is the mask, and 6 to 55 are states, with the ramp among
// them at 51. Outputs 0 to 3 are results, and 4 to 53 are the 50 states that match inputs 6 to 55.
constexpr int32_t kFrameInputs = 5, kMaskInput = 5, kFirstState = 6, kRampInput = 51;
constexpr int32_t kPriority = 4;
constexpr int32_t kPnrBandwidth = 12000;
constexpr BandwidthTexts kBandwidthTexts = {
    .open_already = "dont need StartUpDdrBandwith",
    .open_failed = "StartUpDdrBandwith open failed, fd :%{public}d, errno:%{public}d",
};

// A closed column of the mask; an open one is 0.
constexpr float kClosed = -10000.0f;
constexpr size_t kMaskRows = 8, kMaskColumns = 26, kColumnsPerRun = 2;

// In floats: 1, 340, 128, 4, 6 arrays of 514, and the mask's 8 * 26 = 208. The order is that of
// the tensors; PnrFrame keeps its last two arrays the other way round, see SetInputDataPNR.
constexpr int32_t kInputBytes[kFirstState] = {4, 1360, 512, 16, 12336, kMaskRows* kMaskColumns * sizeof(float)};
// In floats: the scalar, 2 * 260, 4 * 257 and 2 * 260. The offsets in write_pnr_result rest on
// these sizes.
constexpr int32_t kResultBytes[] = {4, 2080, 4112, 2080};
constexpr const char* kWrongStateSize =
    "dsp handset NEXA check input tensor buffer failed,                     i:%{public}d, tensor size: %{public}d, "
    "parmSize: %{public}d";

// All this is the second worker's, and the unload's when that has stopped.
struct PnrRuns {
    // Chooses the mask columns in open_mask. It grows after the results have been read, so a run
    // that failed is followed by one with the same columns open.
    uint32_t completed;  // since the load
    uint64_t begun;      // those that failed don't count
    int32_t scalar;
    PnrResult result;
    BandwidthRequest bandwidth;
};
PnrRuns g_runs;

// Null when the tensor has no memory.
float* tensor_floats(int32_t input)
{
    void* raw = g_pnr_model.client.TensorBuffer_getRawBuffer(g_pnr_model.inputs.tensors[input]);
    if (raw == nullptr) {
        kLog.error(g_pnr_model.texts.no_input_raw);
    }
    return static_cast<float*>(raw);
}

// The ramp falls from 0.001 to 0.0001 over 257 floats, each rounded to five digits.
// In units of 1e-8:
//     100000 - 90000 i / 256
float ramp_value(int32_t i)
{
    // Adding 128, half the divisor, rounds to the nearest unit. For i = 1 that is 25510128 / 256 =
    // 99648, or 0.00099648; i = 0 gives 100000 and i = 256 gives 10000. The largest product,
    // 25600000, fits an int32_t.
    const int32_t units = (100000 * 256 - 90000 * i + 128) / 256;
    return static_cast<float>(units / 1e8);
}

// Writes straight into the tensors' memory, not into the host buffers, so it needs the tensors to
// exist. load_steps calls it once for each load.
bool write_first_states()
{
    float *ramp = tensor_floats(kRampInput), *mask = tensor_floats(kMaskInput);
    if (ramp == nullptr || mask == nullptr) {
        return false;
    }
    // A ramp tensor shorter than 257 floats is filled just as far as it reaches.
    const int32_t floats = std::min<int32_t>(257, g_pnr_model.inputs.sizes[kRampInput] / sizeof(float));
    for (int32_t i = 0; i < floats; ++i) {
        ramp[i] = ramp_value(i);
    }
    std::fill_n(mask, kMaskRows * kMaskColumns, kClosed);
    return true;
}

// Two columns with each run, from the end, until all are open.
bool open_mask()
{
    // 26 / 2 = 13 runs open everything. From then on the mask tensor is left as it is.
    if (g_runs.completed >= kMaskColumns / kColumnsPerRun) {
        return true;
    }
    float* mask = tensor_floats(kMaskInput);
    if (mask == nullptr) {
        return false;
    }
    // With completed at 0 this points at column 24, with 12 at column 0. Columns opened by earlier
    // runs stay open because the tensor keeps its contents between runs.
    float* column = mask + kMaskColumns - kColumnsPerRun * (g_runs.completed + 1);
    for (size_t row = 0; row < kMaskRows; ++row) {
        std::fill_n(column + row * kMaskColumns, kColumnsPerRun, 0.0f);
    }
    return true;
}

// Brings the tensors up to date before a run. Once a run has succeeded, the states come from
// swap_nn_states, and just the frame and the mask are written here.
bool write_inputs()
{
    const TensorInfo* inputs = g_pnr_model.inputs.infos.get();
    // The flag is set when a run's results have been read, so if the first run fails, the next one
    // writes the host's states again.
    if (!g_pnr_model.states_primed) {
        kLog.info("INIt !!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!");
        // The ramp lies in its tensor since the load.
        if (!write_nn_inputs(g_pnr_model, inputs, kFirstState, kRampInput, kWrongStateSize) ||
            !write_nn_inputs(g_pnr_model, inputs, kRampInput + 1, kInputs, kWrongStateSize)) {
            return false;
        }
        // The set_nn_cache call below covers tensors 0 to 5, and the ramp was written by the CPU
        // too, so tensor 51 needs a call of its own.
        g_pnr_model.client.TensorBuffer_SetCacheStatus(g_pnr_model.inputs.tensors[kRampInput], kNpuCacheWritten);
    }
    // Stops before input 5: the mask is kept in its tensor alone, and a copy from the host buffer
    // would overwrite the opened columns.
    if (!write_nn_inputs(g_pnr_model, inputs, 0, kFrameInputs)) {
        return false;
    }
    if (!open_mask()) {
        kLog.error(g_pnr_model.texts.set_input_failed);
        return false;
    }
    set_nn_cache(g_pnr_model, g_pnr_model.inputs, kFirstState, kNpuCacheWritten);
    return true;
}

void DeInitPNRBuffer()
{
    release_nn_tensors(g_pnr_model);
    release_nn_buffers(g_pnr_model);
}

// The steps build on one another: tensors need the loaded file, and the first states need the
// tensors. A false return releases nothing here; LoadPNRModel hands load_nn_model the unload
// function along with these steps.
bool load_steps(std::chrono::steady_clock::time_point start)
{
    if (!load_nn_file(g_pnr_model)) {
        return false;
    }
    kLog.info("[TIME DEBUG] load model time is %{public}f", milliseconds_since(start));
    if (!create_nn_tensors(g_pnr_model)) {
        return false;
    }
    // The rest of the code uses the fixed counts, for instance when write_inputs goes up to input
    // 55, so a network with other counts must not get past this point.
    if (g_pnr_model.inputs.count != kInputs || g_pnr_model.outputs.count != kOutputs) {
        kLog.error("the PNR network has another number of states");
        return false;
    }
    kLog.info("[TIME DEBUG] load model create buffer time is %{public}f", milliseconds_since(start));
    if (!write_first_states()) {
        return false;
    }
    kLog.info("[TIME DEBUG] load model InitBuffer() time is %{public}f", milliseconds_since(start));
    set_nn_priority(g_pnr_model, kPriority);
    // The CPU reads the four results after a run. The state outputs aren't included, as they go
    // back into the network.
    set_nn_cache(g_pnr_model, g_pnr_model.outputs, std::size(kResultBytes), kNpuCacheRead);
    kLog.info("dsp handset Npu load success");
    // A new load starts from the first states and a closed mask, so the counter and the flag that
    // follow them must go back together.
    g_pnr_model.states_primed = false;
    g_runs.completed = 0;
    g_runs.scalar = 0;
    return true;
}

}  // namespace

// frame_inputs has six sizes, the mask's among them, although write_inputs copies just the first
// five from the host with every run.
constexpr NnModelLayout kPnrLayout = {
    .name = "aipnr.omc",
    .path = "/vendor/etc/audio/aipnr.omc",
    .frame_inputs = kInputBytes,
    .results = kResultBytes,
    .pairs_by_outputs = false,
};

// wrong_output_size_has_index is false because that text has places for two numbers, the sizes.
// Writes of states pass kWrongStateSize, which differs from wrong_input_size in its spacing.
constexpr NnModelTexts kPnrTexts = {
    .log = kPnrLog,
    .enter = "dsp handset load model enter",
    .client = kClientTexts,
    .manager_exists = "dsp handset npu modelmanager has created",
    .create_manager = "dsp handset register async api and create",
    .manager_failed = "dsp handset npu modelmanager create fail",
    .model = "dsp handset modelPath: %{public}s, modelName: %{public}s",
    .load_failed = "dsp handset npu load model failed, ret: %{public}d",
    .loaded = "dsp handset Npu load model for desc sucess ret = %{public}d",
    .create_buffers = nullptr,
    .no_tensor_info = "dsp handset npu get model tensor info failed",
    .bad_counts = nullptr,
    .counts = "dsp handset inputnum = %{public}d \t outputnum = %{public}d",
    .create_sizes = nullptr,
    .sizes_failed = nullptr,
    .tensors_failed = nullptr,
    .input_failed = "dsp handset NEXA create input tensor %{public}d failed",
    .output_failed = "dsp handset NEXA create out tensor %{public}d failed",
    .input_size = "tensor index: %{public}d, inputSize: %{public}d",
    .output_size = "tensor index: %{public}d, inputSize: %{public}d",
    .buffers_created = nullptr,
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
    .run_failed = "dsp handset runmodel failed ret = %{public}d",
    .run_time = "handset process [PHONE_VOIP_SYNC] time is %{public}f",
    .no_output_infos = "dsp handset GetOutput params check failed",
    .no_output_raw = "dsp handset NEXA get output buffer failed",
    .wrong_output_size = "check output tensor buffer failed, tensor size: %{public}d output size: %{public}d",
    .wrong_output_size_has_index = false,
    .get_output_failed = "dsp handset get output tensor buffer failed",
    .release_no_input_tensors = nullptr,
    .release_no_output_tensors = nullptr,
    .release_no_input_buffer = "dsp handset input buffer is null",
    .release_no_output_buffer = "dsp handset output buffer is null",
    .release_no_input_infos = "dsp handset g_inputsTensot buffer is null",
    .release_no_output_infos = "dsp handset g_dspOutputsTensor buffer is null",
    .release_no_input_sizes = nullptr,
    .release_no_output_sizes = nullptr,
    .released = "dsp handset deinit IO tensor buffer success",
    .unload_failed = "dsp handset npu unload model failed",
    .library_closed = "dsp handset g_dspNexaImpl.libHandle is already nullptr",
    .unloaded = "dsp handset Npu unload success",
};

void read_pnr_frame(const NnDspInputBlock& block, PnrFrame& frame)
{
    read_features(block, frame.r);
    for (size_t i = 0; i < std::size(frame.p); ++i) {
        // With kDspUnit at 1/32768, a value of 32768 becomes 0.125.
        frame.p[i] = static_cast<float>(block.p[i]) * kDspUnit * 0.125f;
    }
    read_spectra(block, frame.a);
    for (size_t i = 0; i < std::size(block.q); ++i) {
        frame.q[i] = static_cast<float>(block.q[i]);
    }
    // From 1 upwards the network gets the reciprocal: 4 becomes 0.25. Zero and negative values
    // pass unchanged, so nothing is divided by zero and -4 stays -4.
    if (block.q[0] >= 1) {
        frame.q[0] = 1 / frame.q[0];
    }
    // The block has three of these values and the tensor takes four.
    frame.q[3] = 0;
}

void write_pnr_result(const TensorInfo* results, PnrResult& result)
{
    // The length comes from the destination array, 257 or 260 values, so the offsets below are all
    // that has to fit the tensor.
    const auto copy = [results](size_t output, size_t first, std::span<int16_t> values) {
        q15_from_floats({static_cast<const float*>(results[output].buffer) + first, values.size()}, values.data());
    };
    // The two middle quarters change places: the DSP's second array starts at float 514 and its
    // third at 257.
    copy(2, 0, result.output_2[0]);
    copy(2, 514, result.output_2[1]);
    copy(2, 257, result.output_2[2]);
    copy(2, 771, result.output_2[3]);
    copy(1, 0, result.output_1[0]);
    copy(1, 260, result.output_1[1]);
    copy(3, 0, result.output_3[0]);
    copy(3, 260, result.output_3[1]);
}

// REG has to go before PNR loads, so that the two aren't on the NPU together. A failed load leaves
// g_pnr_loaded false, and the next call tries again.
void LoadPNRModelTask()
{
    if (g_reg_loaded) {
        if (UnLoadREGModel() != 0) {
            kHandsetLog.error("UnLoadREGModel fail");
        }
        g_reg_loaded = false;  // after a failure, too: nothing of it is left
    }
    if (!g_pnr_loaded) {
        if (LoadPNRModel() == 0) {
            g_pnr_loaded = true;
        } else {
            kHandsetLog.error("LoadPNRModel fail");
        }
    }
}

// The DSP waits for an answer to every frame, even if the model has gone meanwhile.
void RunPNRModelTask(const PnrFrame& frame, int32_t scalar)
{
    // The frame goes into the host buffers first, because RunPNRModel takes its inputs from there.
    // Without a model the answer carries whatever g_runs still holds.
    SetInputDataPNR(reinterpret_cast<const float*>(&frame), sizeof frame, scalar);
    if (g_pnr_loaded) {
        RunPNRModel();
    }
    PNRModelRunDone();
}

}  // namespace handset

using namespace handset;

int32_t SetInputDataPNR(const float* frame, size_t size, int32_t scalar)
{
    const TensorInfo* inputs = g_pnr_model.inputs.infos.get();
    if (inputs == nullptr) {
        kPnrLog.error("dsp g_dspInputsTensor is null");
        return kNnSomethingMissing;
    }
    // A missing or short frame is logged but still returns 0; the buffers keep the frame before.
    if (frame == nullptr || size < sizeof(PnrFrame)) {
        kPnrLog.error("SetInputDataPNR memcpy fail ret: %{public}d", EINVAL);
        return 0;
    }
    *static_cast<float*>(inputs[0].buffer) = static_cast<float>(scalar);
    const auto* from = reinterpret_cast<const uint8_t*>(frame);
    // PnrFrame has its 12336 byte array ahead of the 16 byte one, while the tensors have them as 4
    // and 3. Copying in numerical order would shift both.
    for (const int32_t i : {1, 2, 4, 3}) {
        std::memcpy(inputs[i].buffer, from, inputs[i].size);
        from += inputs[i].size;
    }
    return 0;
}

int32_t GetOutputDataPNR(NnDspOutputBlock* block)
{
    // A null block becomes a null destination, which memcpy_s answers with an error. The scalar is
    // written after a successful copy, so block isn't dereferenced then.
    if (const int error = memcpy_s(block != nullptr ? &block->pnr : nullptr, sizeof g_runs.result, &g_runs.result,
                                   sizeof g_runs.result);
        error != 0) {
        kPnrLog.error("GetOutputDataPNR memcpy fail ret: %{public}d", error);
    } else {
        block->scalar = g_runs.scalar;
    }
    return 0;
}

int32_t LoadPNRModel()
{
    // Captured by value in the steps, so the times they log all count from here and not from the
    // step before.
    const auto start = std::chrono::steady_clock::now();
    return load_nn_model(
        g_pnr_model, kListener, [start] { return load_steps(start); }, UnLoadPNRModel);
}

int32_t RunPNRModel()
{
    // A failed run doesn't end this request. It stays open for the next run, until one succeeds or
    // the model is unloaded.
    request_bandwidth(g_runs.bandwidth, kPnrBandwidth, kPnrLog, kBandwidthTexts);
    if (!check_nn_infos(g_pnr_model, {g_pnr_model.inputs.infos.get(), kInputs},
                        {g_pnr_model.outputs.infos.get(), kOutputs})) {
        return kNnSomethingMissing;
    }
    if (!write_inputs()) {
        return 1;
    }
    const int32_t result = run_nn_model(g_pnr_model, [] { return g_runs.begun % kRunsPerTimeLog == 0; });
    if (result < 0) {
        // Generic, as the arrays have different lengths. The scalar isn't touched and keeps the
        // value of the last good run.
        const auto fill = [](auto& arrays) {
            for (auto& array : arrays) {
                std::fill(std::begin(array), std::end(array), kNoResult);
            }
        };
        fill(g_runs.result.output_2);
        fill(g_runs.result.output_1);
        fill(g_runs.result.output_3);
        return result;
    }
    ++g_runs.begun;
    // The run has finished when run_nn_model returns, so the completion function is called
    // directly; it ignores both arguments.
    DSPHandsetPNROnRunDone(nullptr, 0);
    return result;
}

void DSPHandsetPNROnRunDone(void*, int)
{
    end_bandwidth_request(g_runs.bandwidth);
    // If the results can't be read, the states aren't swapped and completed doesn't grow, so the
    // next run starts from the same states and mask.
    if (!read_nn_results(g_pnr_model)) {
        return;
    }
    g_pnr_model.states_primed = true;
    swap_nn_states(g_pnr_model);
    const TensorInfo* results = g_pnr_model.outputs.infos.get();
    write_pnr_result(results, g_runs.result);
    g_runs.scalar = int32_from_float(*static_cast<const float*>(results[0].buffer));
    ++g_runs.completed;
}

void PNRModelRunDone()
{
    send_result([](NnDspOutputBlock& block) {
        block.kind = kResultPnr;
        GetOutputDataPNR(&block);
    });
}

int32_t UnLoadPNRModel()
{
    kPnrLog.info("dsp handset PNR UnLoadPNRModel enter");
    // Comes before the check for a manager, so that a request left by a failed run is given back
    // in any case.
    end_bandwidth_request(g_runs.bandwidth);
    g_runs.begun = 0;
    g_pnr_model.states_primed = false;
    if (g_pnr_model.manager == nullptr) {
        kPnrLog.warn("Npu handset model is not created");
        return 1;
    }
    // A failure here doesn't stop the release. The result is passed through close_nn_model, and
    // the caller learns of it after everything is gone.
    const int32_t result = unload_nn_file(g_pnr_model);
    DeInitPNRBuffer();
    return close_nn_model(g_pnr_model, result);
}

// The REG network looks at 24 frames at once. Their features gather in a window on
// the host; every 24th frame sends the whole window to the NPU.
#include <cerrno>
#include <cstring>
#include <iterator>
#include <mutex>

#include "boundscheck/bounded.h"
#include "nn_offload/handset.h"
#include "nn_offload/nn_convert.h"

namespace handset {

namespace {

// A frame brings 340 features, of which 20 to 339 enter the window: 320 floats per frame.
constexpr size_t kFirstFeature = 20;  // those below aren't used
constexpr int32_t kInputs = 2, kOutputs = 3;
constexpr int32_t kPriority = 6;

// What a frame leaves in the window: floats of input 0 and of input 1.
constexpr size_t kFeatures = std::size(RegWindow{}.features[0]), kValues = std::size(RegWindow{}.values[0]);
// With 24 frames that makes 24 * 320 * 4 = 30720 bytes for input 0 and 24 * 1028 * 4 = 98688 for
// input 1.
constexpr int32_t kInputBytes[kInputs] = {sizeof(RegWindow::features), sizeof(RegWindow::values)};
// Output 0 has 128 floats, one for each element of RegResult::words. The other two are single
// floats and fill extra.
constexpr int32_t kOutputBytes[kOutputs] = {512, 4, 4};

// The values outlive their delivery: taking or forgetting a result clears pending and leaves the
// numbers, which is why a failed run can send them again.
struct RegResult {
    int32_t words[128];
    int32_t extra[2];
    bool pending;  // the DSP hasn't got it yet
};

// Not recursive. copy_reg_result expects its caller to hold it, while run_reg must be called
// without it, because DSPHandsetOnRunDoneRegister takes it at the end of a run.
std::mutex g_reg_lock;  // the window and the result
RegResult g_reg_result;

// The argument is the address of the output block's anr member, not of the block. The offsets of
// reg and reg_extra are therefore counted from anr.
void copy_reg_result(void* arrays)
{
    const auto copy = [arrays](size_t offset_in_block, const auto& from) {
        auto* to = static_cast<uint8_t*>(arrays);
        // A null pointer must stay null, so that memcpy_s sees it and reports the error; with an
        // offset added it would look like an address.
        if (to != nullptr) {
            to += offset_in_block - offsetof(NnDspOutputBlock, anr);
        }
        if (const int error = memcpy_s(to, sizeof from, &from, sizeof from); error != 0) {
            kLog.error("GetOutDataREGModel memcpy fail ret: %{public}d", error);
        }
    };
    copy(offsetof(NnDspOutputBlock, reg), g_reg_result.words);
    copy(offsetof(NnDspOutputBlock, reg_extra), g_reg_result.extra);
}

bool load_steps()
{
    if (!load_nn_file(g_reg_model) || !create_nn_tensors(g_reg_model)) {
        return false;
    }
    // run_reg fills two inputs, and the completion function reads three outputs. Any other count
    // is refused before a run can use it.
    if (g_reg_model.inputs.count != kInputs || g_reg_model.outputs.count != kOutputs) {
        kLog.error("the REG network has more tensors than a frame fills");
        return false;
    }
    set_nn_priority(g_reg_model, kPriority);
    // All three outputs are results that the CPU reads; unlike PNR, this network has no states to
    // leave out.
    set_nn_cache(g_reg_model, g_reg_model.outputs, kOutputs, kNpuCacheRead);
    kLog.info("dsp handset Npu load success");
    return true;
}

// Runs the network on the given window and waits for it. A negative result leaves g_reg_result as
// it was; otherwise the completion function has tried to read the new one.
int32_t run_reg(const RegWindow& window)
{
    if (!check_nn_infos(g_reg_model, {g_reg_model.inputs.infos.get(), kInputs},
                        {g_reg_model.outputs.infos.get(), kOutputs})) {
        return kNnSomethingMissing;
    }
    // Copies of the two entries, so that their buffers can point at the caller's window. The
    // model's own entries keep pointing at the host buffers, where new frames may arrive during
    // the run.
    TensorInfo inputs[kInputs] = {g_reg_model.inputs.infos[0], g_reg_model.inputs.infos[1]};
    // The cast is needed because TensorInfo has a pointer to non-const; for an input the buffer is
    // the source of the copy.
    inputs[0].buffer = const_cast<float*>(window.features[0]);
    inputs[1].buffer = const_cast<float*>(window.values[0]);
    if (!write_nn_inputs(g_reg_model, inputs, 0, kInputs)) {
        return 1;
    }
    set_nn_cache(g_reg_model, g_reg_model.inputs, kInputs, kNpuCacheWritten);
    const int32_t result = run_nn_model(g_reg_model, [] { return true; });
    if (result >= 0) {
        DSPHandsetOnRunDoneRegister(nullptr, 0);
    }
    return result;
}

}  // namespace

// lasting_buffers goes with UnLoadREGModel, which releases the tensors but not the host buffers.
// InitREGBuffer and DeInitREGBuffer look after those, so frames can gather while no REG model is
// loaded.
constexpr NnModelLayout kRegLayout = {
    .name = "reg.omc",
    .path = "/vendor/etc/audio/reg.omc",
    .frame_inputs = kInputBytes,
    .results = kOutputBytes,
    .pairs_by_outputs = true,
    .lasting_buffers = true,
};

// The release texts are null because DeInitREGBuffer passes its own to release_nn_infos. As with
// PNR, wrong_output_size takes two numbers and no index.
constexpr NnModelTexts kRegTexts = {
    .log = kHandsetLog,
    .enter = "dsp handset load model enter",
    .client = kClientTexts,
    .manager_exists = "dsp handset npu modelmanager has created",
    .create_manager = "dsp handset register async api and create",
    .manager_failed = "dsp handset npu modelmanager register create fail",
    .model = "dsp handset modelPath: %{public}s, modelName: %{public}s",
    .load_failed = "dsp handset npu load model register failed, ret: %{public}d",
    .loaded = "dsp handset Npu load model for desc sucess ret = %{public}d",
    .create_buffers = nullptr,
    .no_tensor_info = "[register] dsp handset npu get model tensor info failed",
    .bad_counts = nullptr,
    .counts = "[register] dsp handset inputnum = %{public}d \t outputnum = %{public}d",
    .create_sizes = nullptr,
    .sizes_failed = nullptr,
    .tensors_failed = nullptr,
    .input_failed = "[register] dsp handset NEXA create input tensor %{public}d failed",
    .output_failed = "[register] dsp handset NEXA create out tensor %{public}d failed",
    .input_size = nullptr,
    .output_size = nullptr,
    .buffers_created = nullptr,
    .tensors_created = "[register] dsp handset Create buffer register sucessfully",
    .priority_failed = "[register] dsp handset SetModelPriority higt priority failed",
    .no_infos = "[register] dsp handset input tensor info or output tensor info is nullptr",
    .no_input_buffer = "[register] dsp [PHONE_HANDSET_VOIP_ASYNC] inputsTensorInfo[i].buffer is null.",
    .no_output_buffer = "[register] dsp [PHONE_HANDSET_VOIP_ASYNC] outputsTensorInfo[i].buffer is null.",
    .no_input_tensor = nullptr,
    .no_input_raw = "[register] dsp handset NEXA get input buffer failed",
    .no_input_host = "[register] dsp handset Input buffer[%{public}d]  is null",
    .wrong_input_size =
        "[register]check input tensor register buffer failed,                i:%{public}d, tensor size: %{public}d, "
        "parmSize: %{public}d",
    .set_input_failed = "[register] dsp handset SetInputTensor failed",
    .run_failed = "[register] run model failed",
    .run_time = "[REGISTER] handset process [PHONE_VOIP_SYNC] time is %{public}f",
    .no_output_infos = "dsp handset GetOutput params check failed",
    .no_output_raw = "dsp handset NEXA get output buffer failed",
    .wrong_output_size = "check output tensor buffer failed, tensor size: %d output size: %d",
    .wrong_output_size_has_index = false,
    .get_output_failed = "dsp handset get output tensor buffer failed",
    .release_no_input_tensors = nullptr,
    .release_no_output_tensors = nullptr,
    .release_no_input_buffer = nullptr,
    .release_no_output_buffer = nullptr,
    .release_no_input_infos = nullptr,
    .release_no_output_infos = nullptr,
    .release_no_input_sizes = nullptr,
    .release_no_output_sizes = nullptr,
    .released = nullptr,
    .unload_failed = "[register] dsp handset npu unload model failed",
    .library_closed = "dsp handset g_dspNexaImpl.libHandle is already nullptr",
    .unloaded = "dsp handset Npu unload success",
};

void read_features(const NnDspInputBlock& block, float (&features)[340])
{
    for (size_t i = 0; i < std::size(features); ++i) {
        // Unsigned multiplication wraps round where a signed one would be undefined. 21474837 *
        // 100 = 2147483700 comes back as -2147483596, about -65536 after scaling; 32768 becomes
        // 100.
        const uint32_t wrapped = static_cast<uint32_t>(block.r[i]) * 100;
        features[i] = static_cast<float>(static_cast<int32_t>(wrapped)) * kDspUnit;
    }
}

// Takes the last two of the block's arrays, each with an exponent of its own. A positive exponent
// makes the value smaller: 65536 with exponent 1 is 1, and 32768 with exponent -1 is 2.
void read_reg_frame(const NnDspInputBlock& block, RegFrame& frame)
{
    floats_from_dsp<float>(block.a[4], block.exponent_reg_a4, frame.a[0]);
    floats_from_dsp<float>(block.a[5], block.exponent_reg_a5, frame.a[1]);
    read_features(block, frame.features);
}

// Gives a run a window of its own: a task may wait in the queue while later frames overwrite the
// shared one. Without host buffers the returned window keeps its initial values.
std::shared_ptr<const RegWindow> copy_reg_window()
{
    // Allocated before the lock is taken, so that a thread bringing in a frame isn't held up by
    // it.
    const auto window = std::make_shared<RegWindow>();
    const std::lock_guard guard(g_reg_lock);
    const TensorInfo* const inputs = g_reg_model.inputs.infos.get();
    if (inputs != nullptr && inputs[0].buffer != nullptr && inputs[1].buffer != nullptr) {
        std::memcpy(window->features, inputs[0].buffer, sizeof window->features);
        std::memcpy(window->values, inputs[1].buffer, sizeof window->values);
    }
    return window;
}

// Checks, copies and clears under one lock, so a result is handed out once for each time
// RunREGModelTask sets pending. When it returns false, the block is untouched.
bool take_reg_result(NnDspOutputBlock& block)
{
    const std::lock_guard guard(g_reg_lock);
    if (!g_reg_result.pending) {
        return false;
    }
    copy_reg_result(block.anr);
    g_reg_result.pending = false;
    return true;
}

void forget_reg_result()
{
    const std::lock_guard guard(g_reg_lock);
    g_reg_result.pending = false;
}

// The counterpart of LoadPNRModelTask: PNR goes first, then REG loads unless it is there already.
// A failed load leaves the flag false for another attempt.
void LoadREGModelTask()
{
    if (g_pnr_loaded) {
        if (UnLoadPNRModel() != 0) {
            kLog.error("UnLoadPNRModel fail");
        }
        g_pnr_loaded = false;  // after a failure, too: nothing of it is left
    }
    if (!g_reg_loaded) {
        if (LoadREGModel() == 0) {
            g_reg_loaded = true;
        } else {
            kLog.error("LoadREGModel fail");
        }
    }
}

// After a failed run the DSP gets the result before once more.
void RunREGModelTask(const RegWindow& window)
{
    if (!g_reg_loaded) {
        return;
    }
    // Must stay ahead of the guard: the completion function locks the same mutex on this thread
    // and would otherwise deadlock.
    run_reg(window);
    const std::lock_guard guard(g_reg_lock);
    g_reg_result.pending = true;
}

}  // namespace handset

using namespace handset;

// Creates just the side that is missing, so a second call keeps the frames that have gathered.
void InitREGBuffer()
{
    if (g_reg_model.inputs.infos == nullptr) {
        g_reg_model.inputs.infos = create_nn_infos(kInputBytes);
    }
    if (g_reg_model.outputs.infos == nullptr) {
        g_reg_model.outputs.infos = create_nn_infos(kOutputBytes);
    }
    kLog.info("dsp handset init IO tensor buffer success");
}

void DeInitREGBuffer()
{
    release_nn_infos(g_reg_model.inputs.infos, kInputs, kLog, "dsp handset input buffer is null",
                     "dsp handset g_inputsTensot buffer is null");
    release_nn_infos(g_reg_model.outputs.infos, kOutputs, kLog, "dsp handset output buffer is null",
                     "dsp handset g_registerOutputBuffer is null");
    kLog.info("dsp handset deinit IO tensor buffer success");
}

int32_t SetInputDataREGModel(const float* frame, size_t size, uint32_t frame_counter)
{
    const std::lock_guard guard(g_reg_lock);
    const TensorInfo* window = g_reg_model.inputs.infos.get();
    // Frames are dropped with a log entry and a return value of 0, so the caller can't tell from
    // the result whether the window took one.
    if (frame == nullptr || size < sizeof(RegFrame) || window == nullptr || window[0].buffer == nullptr ||
        window[1].buffer == nullptr) {
        kLog.error("SetInputDataREGModel memcpy fail ret: %{public}d", EINVAL);
        return 0;
    }
    // The counter chooses the row: 23 and 47 both give slot 23, and 24 starts over at slot 0,
    // writing over the oldest frame.
    const size_t slot = frame_counter % kRegWindowFrames;
    std::memcpy(static_cast<float*>(window[1].buffer) + slot * kValues, frame, kValues * sizeof(float));
    // In RegFrame the features follow the 1028 values. The source starts at float 1028 + 20 and
    // ends at 1368, the end of the frame.
    std::memcpy(static_cast<float*>(window[0].buffer) + slot * kFeatures, frame + kValues + kFirstFeature,
                kFeatures * sizeof(float));
    return 0;
}

// Reads the result without looking at pending or clearing it; take_reg_result is the one that
// hands it over once.
int32_t GetOutDataREGModel(void* arrays)
{
    const std::lock_guard guard(g_reg_lock);
    copy_reg_result(arrays);
    return 0;
}

int32_t LoadREGModel()
{
    return load_nn_model(g_reg_model, kListener, load_steps, UnLoadREGModel);
}

// Runs on the caller's thread with a copy of the window as it is now, full or not. It doesn't set
// pending, so take_reg_result won't offer the outcome.
int32_t RunREGModel()
{
    return run_reg(*copy_reg_window());
}

void DSPHandsetOnRunDoneRegister(void*, int)
{
    // Read before the lock is taken, so others wait just for the conversion. If it fails, the
    // earlier result remains.
    if (!read_nn_results(g_reg_model)) {
        return;
    }
    const TensorInfo* outputs = g_reg_model.outputs.infos.get();
    const auto* floats = static_cast<const float*>(outputs[0].buffer);
    const std::lock_guard guard(g_reg_lock);
    for (size_t k = 0; k < std::size(g_reg_result.words); ++k) {
        // 1.5 / 384 * 32767 * 512 gives 65534, and -2.7 gives -117961, cut towards zero. Values
        // beyond the range end at its limit, as 1e9 does.
        g_reg_result.words[k] = int32_from_float(floats[k] / 384 * 32767 * 512);
    }
    for (size_t k = 0; k < std::size(g_reg_result.extra); ++k) {
        // Outputs 1 and 2 go to extra[0] and extra[1]; 0.25 becomes 256.
        g_reg_result.extra[k] = int32_from_float(*static_cast<const float*>(outputs[1 + k].buffer) * 1024);
    }
}

int32_t UnLoadREGModel()
{
    const auto start = std::chrono::steady_clock::now();
    kLog.info("dsp handset UnLoadREGModel enter");
    if (g_reg_model.manager == nullptr) {
        kLog.warn("Npu handset model register is not created");
        return 1;
    }
    kLog.info("[TIME DEBUG] unload register model stop time is %{public}f", milliseconds_since(start));
    // The result is kept while the release goes on, so a failed unload still gives up the tensors.
    // They are released before close_nn_model finishes with the model.
    const int32_t result = unload_nn_file(g_reg_model);
    if (result >= 0) {
        kLog.info("[TIME DEBUG] unload pnr register model time is %{public}f", milliseconds_since(start));
    }
    release_nn_tensors(g_reg_model);
    kLog.info("[register] dsp handset deinit IO tensor buffer success");
    const int32_t answer = close_nn_model(g_reg_model, result);
    if (answer == 0) {
        kLog.info("[TIME DEBUG] other time is %{public}f", milliseconds_since(start));
    }
    return answer;
}

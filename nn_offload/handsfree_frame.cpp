// The hands-free network: a frame's way from the DSP's block through the NPU and back.
#include <algorithm>
#include <array>
#include <cstring>

#include "nn_offload/handsfree.h"
#include "nn_offload/nn_convert.h"

namespace handsfree {

namespace {

std::atomic<NnWriteFunction> g_dspCallback = nullptr;
NnDspInputBlock g_input_block;    // the host's thread
NnDspOutputBlock g_output_block;  // the worker

bool write_to_dsp(void* data, size_t size)
{
    const NnWriteFunction write = g_dspCallback;
    if (write == nullptr) {
        kLog.error("dsp g_dspCallback is null write data to dsp failed");
        return false;
    }
    write(data, size);
    return true;
}

// On the worker. The frame comes along with its task, so that a later frame that
// finds the queue full changes nothing here.
void DSPRunModelTask(const Frame& frame)
{
    const NnTensors &inputs = g_dspNexaImpl.inputs, &outputs = g_dspNexaImpl.outputs;
    const auto* from = reinterpret_cast<const uint8_t*>(&frame);
    for (size_t i = 0; i < kFrameInputs; ++i) {
        std::memcpy(inputs.infos[i].buffer, from, inputs.infos[i].size);
        from += inputs.infos[i].size;
    }
    if (DSPRunModelAsync(inputs.infos.get(), static_cast<unsigned long>(inputs.count), outputs.infos.get(),
                         static_cast<unsigned long>(outputs.count)) == 0) {
        DSPOnRunDone(nullptr, 0);
    } else {
        kLog.error("run model task failed");
    }
}

}  // namespace

void read_block(const NnDspInputBlock& block, Frame& frame)
{
    frame.scalar = static_cast<float>(block.scalar);
    floats_from_dsp<double>(block.a[0], block.exponent_a01, frame.a[0]);
    floats_from_dsp<double>(block.a[1], block.exponent_a01, frame.a[1]);
    floats_from_dsp<double>(block.a[2], block.exponent_a23, frame.a[2]);
    floats_from_dsp<double>(block.a[3], block.exponent_a23, frame.a[3]);
    floats_from_dsp<double>(block.b[0], block.exponent_b, frame.b[0]);
    floats_from_dsp<double>(block.b[1], block.exponent_b, frame.b[1]);
    floats_from_dsp<double>(block.c[0], block.exponent_c0, frame.c[0]);
    floats_from_dsp<double>(block.c[1], block.exponent_c1, frame.c[1]);
}

void write_block(const TensorInfo* results, NnDspOutputBlock& block)
{
    constexpr size_t kValues = sizeof block.arrays[0] / sizeof(int16_t);
    block.scalar = int32_from_float(*static_cast<const float*>(results[0].buffer));
    for (size_t i = 0; i < std::size(block.arrays); ++i) {
        const auto* floats = static_cast<const float*>(results[1 + i / 2].buffer) + i % 2 * kValues;
        q15_from_floats({floats, kValues}, block.arrays[i]);
    }
}

}  // namespace handsfree

using namespace handsfree;

int32_t DSPNNProcess(NnReadFunction read, NnWriteFunction write)
{
    if (read == nullptr || write == nullptr) {
        kLog.error("dsp callback is null");
        return kNnSomethingMissing;
    }
    NnWriteFunction none = nullptr;
    g_dspCallback.compare_exchange_strong(none, write);
    if (read(&g_input_block, sizeof g_input_block) != static_cast<int32_t>(sizeof g_input_block)) {
        return kNnShortBlock;
    }
    if (g_dspNexaImpl.inputs.infos == nullptr) {
        kLog.error("dsp g_dspInputTensorInfo is null");
        return kNnSomethingMissing;
    }
    if (g_taskInstance == nullptr) {
        kLog.error("dsp has no worker to run the model");
        return kNnSomethingMissing;
    }
    const auto frame = std::make_shared<Frame>();
    read_block(g_input_block, *frame);
    const auto id = static_cast<unsigned>(g_task_counter++);
    g_taskInstance->AddTask(id, [frame] { DSPRunModelTask(*frame); });
    return 0;
}

int32_t DSPRunModelAsync(TensorInfo* inputs, unsigned long input_count, TensorInfo* outputs, unsigned long output_count)
{
    if (!check_nn_infos(g_dspNexaImpl, {inputs, input_count}, {outputs, output_count})) {
        return kNnSomethingMissing;
    }
    const int32_t model_inputs = g_dspNexaImpl.inputs.count;
    if (g_dspNexaImpl.manager == nullptr || input_count != static_cast<unsigned long>(model_inputs)) {
        kLog.error("dsp AcceptInput params check failed");
        kLog.error("dsp SetInputTensor failed");
        return 1;
    }
    if (!write_nn_inputs(g_dspNexaImpl, inputs, 0, g_dspNexaImpl.states_primed ? kFrameInputs : model_inputs)) {
        return 1;
    }
    set_nn_cache(g_dspNexaImpl, g_dspNexaImpl.inputs, kFrameInputs, kNpuCacheWritten);
    const int32_t result = run_nn_model(g_dspNexaImpl, [] { return g_task_counter % kRunsPerTimeLog == 0; });
    if (result < 0) {
        for (auto& array : g_output_block.arrays) {
            std::fill(std::begin(array), std::end(array), kNoResult);
        }
        write_to_dsp(&g_output_block, sizeof g_output_block);
    }
    return result;
}

void DSPOnRunDone(void*, int)
{
    if (!read_nn_results(g_dspNexaImpl)) {
        return;
    }
    g_dspNexaImpl.states_primed = true;
    swap_nn_states(g_dspNexaImpl);
    write_block(g_dspNexaImpl.outputs.infos.get(), g_output_block);
    write_to_dsp(&g_output_block, sizeof g_output_block);
}

// ---- For an NPU client with callbacks: nothing in the library calls these ----

void DSPOnLoadDone(void*, int task_id)
{
    {
        const std::lock_guard guard(g_dspNexaImpl.load_lock);
        g_dspNexaImpl.load_done.notify_all();
    }
    kLog.info("dsp async DSPOnLoadDone enter, task id = %{public}d", task_id);
}

void DSPOnUnloadDone(void*, int task_stamp)
{
    kLog.info("dsp async DSPOnUnloadDone enter taskStamp = %{public}d", task_stamp);
    const std::lock_guard guard(g_dspNexaImpl.load_lock);
    g_dspNexaImpl.listener = {};
    g_dspNexaImpl.unload_done.notify_all();
}

void DSPOnTimeOut(void*, int task_stamp)
{
    kLog.info("dsp async DSPOnTimeOut enter utaskStamp = %{public}d", task_stamp);
}

void DSPOnError(void*, int task_stamp, int error)
{
    kLog.info("dsp async DSPOnError enter taskStamp = %{public}d errCode = %{public}d", task_stamp, error);
    const std::lock_guard guard(g_dspNexaImpl.load_lock);
    g_dspNexaImpl.load_done.notify_all();
    g_dspNexaImpl.unload_done.notify_all();
}

void DSPOnServiceDied(void*)
{
    kLog.info("dsp async DSPOnServiceDied enter");
    std::array<int16_t, offsetof(NnDspOutputBlock, unused_6176) / sizeof(int16_t)> mask;
    mask.fill(kNoResult);
    if (write_to_dsp(mask.data(), sizeof mask)) {
        kLog.info("dsp async DSPOnServiceDied write mask succ");
    }
}

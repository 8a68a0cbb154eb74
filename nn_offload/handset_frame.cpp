// The handset's frames: from the DSP's block to the network that its mode asks for,
// the ANR network, and all that is sent back.
#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

#include "nn_offload/handset.h"
#include "nn_offload/nn_convert.h"

namespace handset {

namespace {

// The scalar and the spectra, inputs 0 and 1 of the model, are new in every frame. The inputs from
// index 2 on carry the network's states.
constexpr int32_t kFrameInputs = 2;
constexpr int32_t kAnrBandwidth = 10500;
constexpr BandwidthTexts kBandwidthTexts = {
    .open_already = "dont need start_up_ddr_bandwith",
    .open_failed = "start_up_ddr_bandwith open failed, fd :%{public}d, errno:%{public}d",
};

// Atomic because the host's thread sets it while a worker may be sending.
std::atomic<NnWriteFunction> g_dspCallback = nullptr;
// The next call overwrites it, so whatever a worker needs must be copied out before the task is
// queued.
NnDspInputBlock g_input_block;  // the host's thread
// Guards g_output_block, which both workers change through send_result.
std::mutex g_output_lock;
NnDspOutputBlock g_output_block;

bool write_to_dsp(void* data, size_t size)
{
    // Read once, so that the test and the call see the same pointer.
    const NnWriteFunction write = g_dspCallback;
    if (write != nullptr) {
        write(data, size);
    }
    return write != nullptr;
}

// ---- On the first worker ------------------------------------------------------------

// The network's answer; 1: the inputs don't fit it; kNnSomethingMissing: infos or buffers.
int32_t run_anr(const AnrFrame& frame)
{
    NnModel& model = g_dspNexaImpl;
    const TensorInfo* inputs = model.inputs.infos.get();
    // Has to come before the two copies below, which go through the infos to the buffers.
    if (!check_nn_infos(model, {inputs, static_cast<size_t>(model.inputs.count)},
                        {model.outputs.infos.get(), static_cast<size_t>(model.outputs.count)})) {
        return kNnSomethingMissing;
    }
    std::memcpy(inputs[0].buffer, &frame.scalar, sizeof frame.scalar);
    std::memcpy(inputs[1].buffer, frame.a, sizeof frame.a);
    // Until a run has succeeded, the states are written as well. Afterwards two inputs are enough,
    // because DSPHandsetOnRunDone has swapped the last run's states in. With five inputs, the
    // first run writes five and later ones write two.
    if (!write_nn_inputs(model, inputs, 0, model.states_primed ? kFrameInputs : model.inputs.count)) {
        return 1;
    }
    set_nn_cache(model, model.inputs, kFrameInputs, kNpuCacheWritten);
    const int32_t result = run_nn_model(model, [] { return g_task_counter % kRunsPerTimeLog == 0; });
    // A negative answer is the NPU's own, and the DSP hears of it through the masked arrays. The
    // positive codes above return without sending. A REG result that is waiting stays for the next
    // good frame, as take_reg_result isn't called here.
    if (result < 0) {
        send_result([](NnDspOutputBlock& block) {
            block.kind = kResultAnr;
            for (auto& array : block.anr) {
                std::fill(std::begin(array), std::end(array), kNoResult);
            }
        });
    }
    return result;
}

// The frame comes along with its task, so that a later frame that finds the queue
// full changes nothing here. A failed run leaves its request for bandwidth to the next.
void DSPHandsetRunModelTask(const AnrFrame& frame)
{
    request_bandwidth(g_anr_bandwidth, kAnrBandwidth, kLog, kBandwidthTexts);
    // The run has ended when run_anr returns, so the callback is called directly, on this worker,
    // to fetch and send the results.
    if (run_anr(frame) == 0) {
        DSPHandsetOnRunDone(nullptr, 0);
    } else {
        kLog.error("hadnset run model task failed");
    }
}

// ---- On the host's thread -------------------------------------------------------------

using Task = thread_audio::TaskThreadPool::Task;

Task unless_stale(const Task& task)
{
    // The generation is noted on the host's thread when the task is made and compared on the
    // worker just before it runs. A task made in generation 3 does nothing once an unload has
    // raised the number to 4.
    return [task, queued_in = g_generation.load()] {
        if (queued_in == g_generation) {
            task();
        }
    };
}

int32_t DSPHandsetANRProcess(const NnDspInputBlock& block)
{
    if (g_dspNexaImpl.inputs.infos == nullptr) {
        kLog.error("dsp g_dspInputsTensor is null");
        return kNnSomethingMissing;
    }
    if (g_handSetTaskInstance == nullptr) {
        kLog.error("dsp handset has no worker to run the model");
        return kNnSomethingMissing;
    }
    // unless_stale copies the task; with a shared pointer the copies share one frame instead of
    // duplicating its 12340 bytes.
    const auto frame = std::make_shared<AnrFrame>();
    frame->scalar = static_cast<float>(block.scalar);
    read_spectra(block, frame->a);
    const auto id = static_cast<unsigned>(g_task_counter++);
    // A refused frame still answers 0, so process_reg goes on to collect its features and
    // process_pnr still asks for its model.
    if (!g_handSetTaskInstance->AddTask(id, unless_stale([frame] { DSPHandsetRunModelTask(*frame); }))) {
        kLog.info("[HANDSET] the queue is full or stop");
    }
    return 0;
}

void add_second_task(const Task& task, const char* refused)
{
    const auto id = static_cast<unsigned>(g_host.second_tasks++);
    if (g_handSetTaskInstanceForPNR == nullptr || !g_handSetTaskInstanceForPNR->AddTask(id, unless_stale(task))) {
        kLog.info(refused);
    }
}

int32_t process_reg(const NnDspInputBlock& block)
{
    // A window must hold 24 frames in a row. If 10 REG frames are followed by one of another mode,
    // the next run of REG comes after 24 more frames, not after 14.
    if (!g_host.reg_mode) {
        g_host.reg_frames = 0;
    }
    g_host.reg_mode = true;
    // When ANR can't take the frame, it ends here, before it is counted for the window.
    if (const int32_t result = DSPHandsetANRProcess(block); result != 0) {
        return result;
    }

    RegFrame frame;
    read_reg_frame(block, frame);
    // Gets the count before the increment: the first frame is 0, the 24th is 23, and the check
    // below then sees 24 and queues a run.
    SetInputDataREGModel(reinterpret_cast<const float*>(&frame), sizeof frame, g_host.reg_frames++);
    // Asked again with each REG frame until the second worker has set the flag, so a refused load
    // is made up for later.
    if (!g_reg_loaded) {
        add_second_task(LoadREGModelTask,
                        "[HANDSET] g_handSetTaskInstanceForPNR load REG model the queue is full or stop");
    }
    if (g_host.reg_frames % kRegWindowFrames == 0) {
        add_second_task([window = copy_reg_window()] { RunREGModelTask(*window); },
                        "[HANDSET] g_handSetTaskInstanceForPNR run REG model the queue is full or stop");
    }
    return 0;
}

int32_t process_pnr(const NnDspInputBlock& block)
{
    // ANR answers this frame; its r, p and q are not kept for PNR. The load is requested again
    // with each such frame until the flag is set.
    if (!g_pnr_loaded) {
        if (const int32_t result = DSPHandsetANRProcess(block); result != 0) {
            return result;
        }
        add_second_task(LoadPNRModelTask,
                        "[HANDSET] g_handSetTaskInstanceForPNR load PNR model the queue is full or stop");
        return 0;
    }
    const auto frame = std::make_shared<PnrFrame>();
    read_pnr_frame(block, *frame);
    // The scalar travels beside the frame because PnrFrame has no field for it.
    add_second_task([frame, scalar = block.scalar] { RunPNRModelTask(*frame, scalar); },
                    "[HANDSET] g_handSetTaskInstanceForPNR run PNR model the queue is full or stop");
    return 0;
}

}  // namespace

void read_spectra(const NnDspInputBlock& block, float (&spectra)[6][514])
{
    // Neighbouring arrays share an exponent: 0 and 1, 2 and 3, 4 and 5.
    floats_from_dsp<float>(block.a[0], block.exponent_a01, spectra[0]);
    floats_from_dsp<float>(block.a[1], block.exponent_a01, spectra[1]);
    floats_from_dsp<float>(block.a[2], block.exponent_a23, spectra[2]);
    floats_from_dsp<float>(block.a[3], block.exponent_a23, spectra[3]);
    floats_from_dsp<float>(block.a[4], block.exponent_a45, spectra[4]);
    floats_from_dsp<float>(block.a[5], block.exponent_a45, spectra[5]);
}

void write_anr_result(const TensorInfo* results, NnDspOutputBlock& block)
{
    // 1028 bytes of int16_t make 514 values. The second result is one stretch of 6 * 514 = 3084
    // floats, so array 2 begins at float 1028.
    constexpr size_t kValues = sizeof block.anr[0] / sizeof(int16_t);
    block.scalar = int32_from_float(*static_cast<const float*>(results[0].buffer));
    const auto* floats = static_cast<const float*>(results[1].buffer);
    for (auto& array : block.anr) {
        q15_from_floats({floats, kValues}, array);
        floats += kValues;
    }
}

void send_result(const std::function<void(NnDspOutputBlock&)>& change)
{
    NnDspOutputBlock block;
    {
        // `change` runs under the lock and must not call send_result itself, or it would wait for
        // itself forever. The copy lets the host's write function run after the lock is gone, so a
        // slow write doesn't hold up the other worker's change.
        const std::lock_guard guard(g_output_lock);
        change(g_output_block);
        block = g_output_block;
    }
    if (!write_to_dsp(&block, sizeof block)) {
        kLog.error("dsp handset g_dspCallback is null write data to dsp failed");
    }
}

void clear_blocks()
{
    g_input_block = {};
    const std::lock_guard guard(g_output_lock);
    // send_result carries old values over from block to block; without this, those of the previous
    // load would go out with the first new result.
    g_output_block = {};
}

}  // namespace handset

using namespace handset;

int32_t DSPHandsetNNProcess(NnReadFunction read, NnWriteFunction write)
{
    if (read == nullptr || write == nullptr) {
        kLog.error("dsp handset callback is null");
        return kNnSomethingMissing;
    }
    NnWriteFunction none = nullptr;
    g_dspCallback.compare_exchange_strong(none, write);
    // A short read leaves reg_mode and the frame count alone, so the REG window continues with the
    // next complete block.
    if (read(&g_input_block, sizeof g_input_block) != static_cast<int32_t>(sizeof g_input_block)) {
        return kNnShortBlock;
    }

    // Without PNR support the block's mode field is not consulted, and every frame is one for ANR.
    const int32_t mode = g_isSupportPNR ? g_input_block.mode : kModeAnr;
    if (mode == kModeReg) {
        return process_reg(g_input_block);
    }
    g_host.reg_mode = false;
    return mode == kModePnr ? process_pnr(g_input_block) : DSPHandsetANRProcess(g_input_block);
}

void DSPHandsetOnRunDone(void*, int)
{
    end_bandwidth_request(g_anr_bandwidth);
    // If the results can't be read, nothing is sent and the states are not swapped. After a first
    // run the states also stay unprimed, so the next run writes all inputs again.
    if (!read_nn_results(g_dspNexaImpl)) {
        return;
    }
    g_dspNexaImpl.states_primed = true;
    swap_nn_states(g_dspNexaImpl);
    send_result([](NnDspOutputBlock& block) {
        write_anr_result(g_dspNexaImpl.outputs.infos.get(), block);
        // The arrays and a new REG result leave in the same block. Kind 2 marks REG values that
        // are new; with kind 1 the REG fields may still hold older ones.
        block.kind = g_isSupportPNR && take_reg_result(block) ? kResultAnrWithReg : kResultAnr;
    });
}

// ---- For an NPU client with callbacks: nothing in the library calls these ----

void DSPHandsetOnLoadDone(void*, int task_id)
{
    {
        const std::lock_guard guard(g_dspNexaImpl.load_lock);
        g_dspNexaImpl.load_done.notify_all();
    }
    kLog.info("dsp async DSPHandsetOnLoadDone enter, task id = %{public}d", task_id);
}

void DSPHandsetOnUnloadDone(void*, int task_stamp)
{
    kLog.info("dsp handset async DSPHandsetOnUnloadDone enter taskStamp = %{public}d", task_stamp);
    const std::lock_guard guard(g_dspNexaImpl.load_lock);
    g_dspNexaImpl.listener = {};
    g_dspNexaImpl.unload_done.notify_all();
}

void DSPHandsetOnTimeOut(void*, int task_stamp)
{
    kLog.info("dsp handset async DSPHandsetOnTimeOut enter taskStamp = %{public}d", task_stamp);
}

void DSPHandsetOnError(void*, int task_stamp, int error)
{
    kLog.info("dsp async DSPHandsetOnError enter taskStamp = %{public}d errCode = %{public}d", task_stamp, error);
    const std::lock_guard guard(g_dspNexaImpl.load_lock);
    // The error doesn't say whether a load or an unload was under way, so waiters of both kinds
    // are woken.
    g_dspNexaImpl.load_done.notify_all();
    g_dspNexaImpl.unload_done.notify_all();
}

void DSPHandsetOnServiceDied(void*)
{
    kLog.info("dsp async DSPHandsetOnServiceDied enter");
    // 6176 / 2 = 3088 values: the scalar and the kind take 4, the six arrays 3084. The mask
    // bypasses g_output_block, so the next result is not built on top of it.
    std::array<int16_t, offsetof(NnDspOutputBlock, reg) / sizeof(int16_t)> mask;
    mask.fill(kNoResult);
    if (write_to_dsp(mask.data(), sizeof mask)) {
        kLog.info("dsp async DSPHandsetOnServiceDied write succ");
    } else {
        kLog.error("dsp g_dspCallback is null write data to dsp failed");
    }
}

// The networks of handset calls. talkwell/nn_offload.h has the calls and the DSP's
// blocks; this is what the service's files share.
//
//     host's thread   fetch a block, convert it, queue what its mode asks for
//     first worker    ANR, in every frame but those of PNR
//     second worker   REG, over the features of 24 frames, or PNR; their loads and unloads
//
// The NPU has room for one of REG and PNR: loading one unloads the other. ANR
// stands in for PNR while that one loads. What REG finds out goes to the DSP
// together with the next ANR result.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

#include "nn_offload/nn_model.h"
#include "nn_offload/task_pool.h"

namespace handset {

inline constexpr const NnLog& kLog = kHandsetLog;
inline constexpr uint32_t kRegWindowFrames = 24;
inline constexpr NnListener kListener = {DSPHandsetOnRunDone, DSPHandsetOnUnloadDone, DSPHandsetOnTimeOut,
                                         DSPHandsetOnError, DSPHandsetOnServiceDied};

// ---- State ---------------------------------------------------------------------

extern NnModel g_dspNexaImpl;  // ANR
extern NnModel g_reg_model, g_pnr_model;
extern const NnModelLayout kRegLayout, kPnrLayout;
extern const NnModelTexts kRegTexts, kPnrTexts;

extern std::atomic<bool> g_isSupportPNR;
extern std::atomic<uint64_t> g_task_counter;  // ANR frames offered to the first worker since the load
extern BandwidthRequest g_anr_bandwidth;      // the first worker's, and the unload's when that has stopped

// Rises at every unload and Deinit. A task that was queued before is dropped, whichever
// worker is stopped first.
extern std::atomic<uint32_t> g_generation;

// Written by the second worker.
extern std::atomic<bool> g_reg_loaded, g_pnr_loaded;

// What only the host's thread knows.
struct HostState {
    bool reg_mode;  // the last frame was one for REG
    uint32_t reg_frames;
    uint64_t second_tasks;
};
extern HostState g_host;

extern std::unique_ptr<thread_audio::TaskThreadPool> g_handSetTaskInstance, g_handSetTaskInstanceForPNR;

// ---- Frames: what a block holds, as the networks want it ------------------------------

struct AnrFrame {
    float scalar;
    float a[6][514];
};
static_assert(sizeof(AnrFrame) == 4 + 12336);

struct RegFrame {
    float a[2][514];
    float features[340];
};
static_assert(sizeof(RegFrame) == 1368 * sizeof(float));

// What REG looks at: the last frames' shares of its two inputs.
struct RegWindow {
    float features[kRegWindowFrames][320];
    float values[kRegWindowFrames][1028];
};

struct PnrFrame {
    float r[340];
    float p[128];
    float a[6][514];
    float q[4];
};
static_assert(sizeof(PnrFrame) == 3556 * sizeof(float));

void read_spectra(const NnDspInputBlock& block, float (&spectra)[6][514]);
void read_features(const NnDspInputBlock& block, float (&features)[340]);
void read_reg_frame(const NnDspInputBlock& block, RegFrame& frame);
void read_pnr_frame(const NnDspInputBlock& block, PnrFrame& frame);
void write_anr_result(const TensorInfo* results, NnDspOutputBlock& block);
void write_pnr_result(const TensorInfo* results, PnrResult& result);

// ---- To the DSP ------------------------------------------------------------------

// Changes the output block and sends it. What `change` leaves alone goes out as in
// the block before, whichever worker sent that.
void send_result(const std::function<void(NnDspOutputBlock&)>& change);
void clear_blocks();

// ---- REG and PNR -------------------------------------------------------------------

// The second worker's tasks.
void LoadREGModelTask();
void RunREGModelTask(const RegWindow& window);
void LoadPNRModelTask();
void RunPNRModelTask(const PnrFrame& frame, int32_t scalar);

// The window as it is now, for a run that may begin after the next frames have come.
std::shared_ptr<const RegWindow> copy_reg_window();

// Puts REG's last result into the block, if it is a new one.
bool take_reg_result(NnDspOutputBlock& block);
void forget_reg_result();

inline double milliseconds_since(std::chrono::steady_clock::time_point start)
{
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// ---- Texts of all three models -------------------------------------------------------

inline constexpr NnClientTexts kClientTexts = {
    .library_open = "dsp handset Npu lib has loaded",
    .open_failed = "dsp handset Npu lib open failed: %{public}s",
    .library_failed = "dsp handset load nexa library failed",
    .opened = "dsp handset dlopen success",
    .entry_missing = "dsp handset mode Npu load function failed: %{public}s",
    .missing_entries = "dsp handset g_dspNexaImpl.loadErrCount = %{public}d",
    .not_bound = "dsp handset dlsym failed",
    .bound = "dsp handset Npu library load success",
};

}  // namespace handset

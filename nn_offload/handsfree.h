// The network of hands-free calls. talkwell/nn_offload.h has the calls and the
// DSP's blocks; this is what the service's two halves share.
//
//     host's thread   fetch a block, convert it, queue a run
//     worker          frame to the NPU, run, results into a block, block to the DSP
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "nn_offload/nn_model.h"
#include "nn_offload/task_pool.h"

namespace handsfree {

inline constexpr const NnLog& kLog = kHandsfreeLog;
inline constexpr int32_t kFrameInputs = 5, kResults = 4;

extern NnModel g_dspNexaImpl;
extern std::atomic<uint64_t> g_task_counter;  // frames offered to the worker since the load
extern std::unique_ptr<thread_audio::TaskThreadPool> g_taskInstance;

// A converted block, laid out as the network's first five inputs.
struct Frame {
    float scalar;
    float a[4][514];
    float b[2][1028];
    float c[2][514];
};
static_assert(sizeof(Frame) == 20564);

void read_block(const NnDspInputBlock& block, Frame& frame);
void write_block(const TensorInfo* results, NnDspOutputBlock& block);

}  // namespace handsfree

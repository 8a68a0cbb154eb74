// Runs the neural networks of the audio DSP on the phone's NPU.
//
// The host ferries the blocks: for every network frame it calls ...NNProcess with
// a function that reads one block from the DSP and one that writes a result block
// back. Results come later, on a thread of the service; a frame that finds the
// NPU two frames behind is dropped, and the call still answers 0.
//
//     hands-free                 handset
//                                SetPNRSupportFlag
//     DSPInitTaskInstance        DSPHandsetInitTaskInstance
//     DSPLoadModel               DSPHandsetLoadModel
//     DSPNNProcess ...           DSPHandsetNNProcess ...
//     DSPUnLoadModelAsync        DSPHandsetUnLoadModelAsync
//     DSPDeinitTaskInstance      DSPHandsetDeinitTaskInstance
//
// Load and unload may repeat. The two services share nothing; the calls of one
// service take turns.
#pragma once

#include <cstddef>
#include <cstdint>

#include "talkwell/export.h"

// Reads one block from the DSP and returns the bytes it placed.
using NnReadFunction = int32_t (*)(void* buffer, size_t size);
// Writes to the DSP. The first one that a service gets stays for the life of the process.
using NnWriteFunction = void (*)(void* buffer, size_t size);

// The host's copy of one tensor.
struct TensorInfo {
    void* buffer;
    uint64_t size;  // bytes
};
static_assert(sizeof(TensorInfo) == 16);

namespace handsfree {

// What the DSP hands over, little-endian. An array value v with the exponent e
// stands for v / 2^(e + 15).
struct NnDspInputBlock {
    int32_t scalar;
    int32_t unused_4;
    int32_t exponent_a01, exponent_a23, exponent_b, exponent_c0, exponent_c1;
    int32_t unused_28;
    int32_t a[4][514];
    int32_t b[2][1028];
    int32_t c[2][514];
    uint8_t unused_20592[4064];
};
static_assert(offsetof(NnDspInputBlock, a) == 32);
static_assert(offsetof(NnDspInputBlock, b) == 8256);
static_assert(offsetof(NnDspInputBlock, c) == 16480);
static_assert(sizeof(NnDspInputBlock) == 24656);

// What the DSP gets back. 32767 is 1.0; all arrays 0x7FFF: the network failed.
struct NnDspOutputBlock {
    int32_t scalar;
    int32_t unused_4;
    int16_t arrays[6][514];
    uint8_t unused_6176[1544];
};
static_assert(offsetof(NnDspOutputBlock, arrays) == 8);
static_assert(sizeof(NnDspOutputBlock) == 7720);

}  // namespace handsfree

namespace handset {

// The modes of an input block; every other value means kModeAnr, too.
inline constexpr int32_t kModeAnr = 1, kModeReg = 2, kModePnr = 3;

struct NnDspInputBlock {
    int32_t scalar;
    int32_t mode;
    int32_t exponent_a01, exponent_a23, exponent_a45;
    int32_t unused_20;
    int32_t a[6][514];
    int32_t exponent_reg_a4, exponent_reg_a5;  // in blocks of the REG mode
    int32_t r[340];
    int32_t p[128];
    uint8_t unused_14240[1024];
    int16_t q[3];
    uint8_t unused_15270[9386];
};
static_assert(offsetof(NnDspInputBlock, a) == 24);
static_assert(offsetof(NnDspInputBlock, exponent_reg_a4) == 12360);
static_assert(offsetof(NnDspInputBlock, r) == 12368);
static_assert(offsetof(NnDspInputBlock, p) == 13728);
static_assert(offsetof(NnDspInputBlock, q) == 15264);
static_assert(sizeof(NnDspInputBlock) == 24656);

inline constexpr int32_t kResultAnr = 1, kResultAnrWithReg = 2, kResultPnr = 3;

struct PnrResult {
    int16_t output_2[4][257];  // floats from 0, 514, 257 and 771
    int16_t output_1[2][260];
    int16_t output_3[2][260];
    int16_t unused[4];
};
static_assert(sizeof(PnrResult) == 4144);

struct NnDspOutputBlock {
    int32_t scalar;
    int32_t kind;
    union {
        int16_t anr[6][514];
        PnrResult pnr;
    };
    int32_t reg[128];  // 9 fraction bits
    int32_t reg_extra[2];
    uint8_t unused_6696[1024];
};
static_assert(offsetof(NnDspOutputBlock, anr) == 8);
static_assert(offsetof(NnDspOutputBlock, reg) == 6176);
static_assert(offsetof(NnDspOutputBlock, reg_extra) == 6688);
static_assert(sizeof(NnDspOutputBlock) == 7720);

}  // namespace handset

// Why a frame was not taken.
enum NnFrameCode : int32_t {
    kNnSomethingMissing = 2,  // a function of the host, a loaded model or its worker
    kNnShortBlock = 3,        // the read function gave fewer bytes than a block has
};

extern "C" {

// ---- Hands-free --------------------------------------------------------------

TALKWELL_API void DSPInitTaskInstance();
TALKWELL_API void DSPDeinitTaskInstance();
// 0: loaded, now or before. 1: failed.
TALKWELL_API int32_t DSPLoadModel();
// 0: unloaded. 1: there was nothing to unload. Negative: the NPU's own answer;
// everything is released all the same.
TALKWELL_API int32_t DSPUnLoadModelAsync();
// 0: the frame was taken or dropped. Otherwise an NnFrameCode.
TALKWELL_API int32_t DSPNNProcess(NnReadFunction read, NnWriteFunction write);

// ---- Handset: the answers are the same -----------------------------------------

// Whether blocks say which network they are for. Before DSPHandsetInitTaskInstance.
TALKWELL_API void SetPNRSupportFlag(bool supported);
TALKWELL_API void DSPHandsetInitTaskInstance();
TALKWELL_API void DSPHandsetDeinitTaskInstance();
TALKWELL_API int32_t DSPHandsetLoadModel();
TALKWELL_API int32_t DSPHandsetUnLoadModelAsync();
TALKWELL_API int32_t DSPHandsetNNProcess(NnReadFunction read, NnWriteFunction write);

// The REG and PNR networks. The service calls these itself, on its second worker.
TALKWELL_API int32_t LoadREGModel();
TALKWELL_API int32_t RunREGModel();
TALKWELL_API int32_t UnLoadREGModel();
TALKWELL_API void InitREGBuffer();
TALKWELL_API void DeInitREGBuffer();
TALKWELL_API int32_t SetInputDataREGModel(const float* frame, size_t size, uint32_t frame_counter);
TALKWELL_API int32_t GetOutDataREGModel(void* arrays);  // the address of the output block's arrays
TALKWELL_API int32_t LoadPNRModel();
TALKWELL_API int32_t RunPNRModel();
TALKWELL_API int32_t UnLoadPNRModel();
TALKWELL_API int32_t SetInputDataPNR(const float* frame, size_t size, int32_t scalar);
TALKWELL_API int32_t GetOutputDataPNR(handset::NnDspOutputBlock* block);

}  // extern "C"

// ---- The steps of a run, and what an NPU client would call ---------------------

// The run's result; 1: the inputs don't fit the model; kNnSomethingMissing: infos or buffers.
TALKWELL_API int32_t DSPRunModelAsync(TensorInfo* inputs, unsigned long input_count, TensorInfo* outputs,
                                      unsigned long output_count);
TALKWELL_API void DSPOnLoadDone(void* context, int task_id);
TALKWELL_API void DSPOnRunDone(void* context, int task_stamp);
TALKWELL_API void DSPOnUnloadDone(void* context, int task_stamp);
TALKWELL_API void DSPOnTimeOut(void* context, int task_stamp);
TALKWELL_API void DSPOnError(void* context, int task_stamp, int error);
TALKWELL_API void DSPOnServiceDied(void* context);
TALKWELL_API void FreeTensorBuffer();
TALKWELL_API void CsNNTensorInfoDeInit();

TALKWELL_API void DSPHandsetOnLoadDone(void* context, int task_id);
TALKWELL_API void DSPHandsetOnRunDone(void* context, int task_stamp);
TALKWELL_API void DSPHandsetOnUnloadDone(void* context, int task_stamp);
TALKWELL_API void DSPHandsetOnTimeOut(void* context, int task_stamp);
TALKWELL_API void DSPHandsetOnError(void* context, int task_stamp, int error);
TALKWELL_API void DSPHandsetOnServiceDied(void* context);
TALKWELL_API void CsNNHandsetTensorInfoInit();
TALKWELL_API void CsNNHandsetTensorInfoDeInit();
TALKWELL_API void DSPHandsetOnRunDoneRegister(void* context, int task_stamp);
TALKWELL_API void DSPHandsetPNROnRunDone(void* context, int task_stamp);
TALKWELL_API void PNRModelRunDone();

// The entry layer over the fixed-point chain, which always runs as a handset at
// 16 kHz in 10 ms frames. 48 kHz frames are converted on the way in and out.
#pragma once

#include <cstdint>

#include "algo/vqe/vqe.h"

int32_t fixed_path_init(void* handle, uint32_t handle_bytes, const VqeVoiceParams* params, void* scratch,
                        VqeAlgoContext& context);
int32_t fixed_path_set_params(const VqeVoiceParams* params, VqeAlgoContext& context);
int32_t fixed_path_apply_up(VqeIoChannels& io, VqeFrameStats& stats, VqeAlgoContext& context);
int32_t fixed_path_apply_down(VqeIoChannels& io, VqeFrameStats& stats, VqeAlgoContext& context);
int32_t fixed_path_stat_log(VqeAlgoContext& context, uint8_t* out, int32_t length);
int32_t fixed_path_echo_levels(VqeAlgoContext& context, int32_t* out, int32_t length);

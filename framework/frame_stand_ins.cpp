// Answers for the stream sizes and the device routing, until those are here.
#include "framework/device_route.h"
#include "framework/handle.h"

#define STAND_IN __attribute__((weak))

extern "C" {

STAND_IN uint32_t get_frame_lap_by_rate(const algo_handle_t* handle, uint32_t rate)
{
    return static_cast<uint32_t>(handle->algo_config.time_lap * rate / 1000);
}
STAND_IN size_t get_byte_lap(const algo_handle_t* handle, uint32_t rate, uint32_t bytes_per_sample, uint32_t channels)
{
    return size_t{get_frame_lap_by_rate(handle, rate)} * bytes_per_sample * channels;
}
STAND_IN VqeAlgoContext* get_algo_instance_for_dfx()
{
    return nullptr;
}
STAND_IN VqeFrameStats* get_algo_info_for_dfx()
{
    return nullptr;
}
STAND_IN uint32_t get_dev_type_for_dfx()
{
    return 0;
}

}  // extern "C"

// What the host finds by name: a descriptor and an operation table for each direction.
#include "talkwell/module.h"

#include "framework/handle.h"
#include "framework/path/frame_path.h"
#include "framework/route/device_route.h"
#include "framework/route/parameters.h"
#include "framework/stream.h"

namespace {

constexpr voip_module_ops_t kUplinkOps = {
    .create = voip_algo_uplink_create,
    .release = voip_algo_uplink_release,
    .set_config = voip_algo_uplink_set_config,
    .slots_3_4 = {},
    .set_device = voip_algo_set_device,
    .slot_6 = nullptr,
    .setParameter = voip_setParameter,
    .getParameter = voip_getParameter,
    .process = voip_algo_uplink_process,
    .process_again = voip_algo_uplink_process,
    .slots_11_12 = {},
    .register_para_callback = voip_register_para_callback,
    .slots_14_15 = {},
};

constexpr voip_module_ops_t kDownlinkOps = {
    .create = voip_algo_downlink_create,
    .release = voip_algo_downlink_release,
    .set_config = voip_algo_downlink_set_config,
    .slots_3_4 = {},
    .set_device = voip_algo_set_device,
    .slot_6 = nullptr,
    .setParameter = voip_setParameter,
    .getParameter = voip_getParameter,
    .process = voip_algo_downlink_process,
    .process_again = voip_algo_downlink_process,
    .slots_11_12 = {},
    .register_para_callback = voip_register_para_callback,
    .slots_14_15 = {},
};

}  // namespace

extern "C" {

const voip_module_t module_voip_tx = {{1.0f, 1.0f}, 0, 0x00010002, 0, &kUplinkOps};
const voip_module_t module_voip_rx = {{1.0f, 1.0f}, 0, 0x00010003, 0, &kDownlinkOps};

// Runs when the library is unloaded. Nothing is left to do then.
TALKWELL_API __attribute__((destructor)) void library_unload_hook() {}

}  // extern "C"

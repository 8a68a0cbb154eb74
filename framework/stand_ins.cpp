// Answers for parts of the framework that aren't here yet, so that the library
// links. Each gives way to the real one as soon as that exists.
#include "framework/device_route.h"
#include "framework/handle.h"

#define STAND_IN __attribute__((weak))

STAND_IN std::mutex g_voip_lock;

extern "C" {

STAND_IN algo_handle_t* g_handle;
STAND_IN algo_handle_t* g_uplink_handle;
STAND_IN resident_info_t g_resident_info = {0, 0, 0, 0, 0, -1, 4, 4, 1};
STAND_IN int32_t update_nv_params(algo_handle_t*, bool, bool)
{
    return 0;
}

}  // extern "C"

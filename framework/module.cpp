// The module descriptors. For now the operations copy each stream through.
#include "talkwell/module.h"

#include <cerrno>
#include <cstring>

namespace {

constexpr uint32_t kHostBufferMs = 20;
constexpr size_t kUplinkChannels = 4;

int live_handle;

int32_t create(void** handle)
{
    if (handle == nullptr) {
        return -EINVAL;
    }
    *handle = &live_handle;
    return 0;
}

int32_t release(void*) { return 0; }
int32_t set_config(void*, const voip_stream_format_t*, uint32_t, uint32_t) { return 0; }
int32_t set_device(void*, uint32_t, uint32_t) { return 0; }
int set_parameter(void*, const char*) { return 0; }
char* get_parameter(void*, const char*) { return nullptr; }
int register_para_callback(voip_para_callback_t) { return 0; }

int32_t copy_uplink(void*, const voip_stream_format_t* format, void** in, void** out)
{
    std::memcpy(out[0], in[0], format->sample_rate * kHostBufferMs / 1000 * kUplinkChannels * sizeof(int16_t));
    return 0;
}

int32_t copy_downlink(void*, const voip_stream_format_t* format, void** in, void** out)
{
    std::memcpy(out[0], in[0], format->sample_rate * kHostBufferMs / 1000 * sizeof(int16_t));
    return 0;
}

constexpr voip_module_ops_t make_ops(decltype(voip_module_ops_t::process) process)
{
    return {create, release,       set_config,    {},      set_device, nullptr, set_parameter,
            get_parameter, process, process, {}, register_para_callback, {}};
}

constexpr voip_module_ops_t kUplinkOps = make_ops(copy_uplink);
constexpr voip_module_ops_t kDownlinkOps = make_ops(copy_downlink);

}  // namespace

extern "C" {

const voip_module_t module_voip_tx = {{1.0f, 1.0f}, 0, 0x00010002, 0, &kUplinkOps};
const voip_module_t module_voip_rx = {{1.0f, 1.0f}, 0, 0x00010003, 0, &kDownlinkOps};

}  // extern "C"

/*
 * Loads the library with dlopen and drives one of its modules through the table of operations
 * found by name. A Direction keeps a reference into the loaded library, so the VoiceLibrary has to
 * outlive it. Results other than 0 from create, set_config, set_device and process become
 * exceptions in check.
 */
#include "host/voice_module.h"

#include <dlfcn.h>

#include <stdexcept>

namespace {

constexpr int32_t kLeftToTheDsp = -95;
// Only an application that the phone lists gets the sets for 48 kHz.
constexpr char kApplication[] = "VOIP_PKGNAME=com.example.call";

void* find(void* library, const char* name)
{
    void* symbol = dlsym(library, name);
    if (symbol == nullptr) {
        throw std::runtime_error(std::string("the library has no ") + name);
    }
    return symbol;
}

void check(int32_t result, const char* direction, const char* operation)
{
    if (result != 0) {
        const std::string reason = result == kLeftToTheDsp ? "this phone leaves the device to its audio DSP"
                                                           : "result " + std::to_string(result);
        throw std::runtime_error(std::string(direction) + ": " + operation + " failed: " + reason);
    }
}

}  // namespace

void VoiceLibrary::Close::operator()(void* library) const
{
    dlclose(library);
}

VoiceLibrary::VoiceLibrary(const std::string& path) : library_(dlopen(path.c_str(), RTLD_NOW))
{
    if (!library_) {
        throw std::runtime_error(dlerror());
    }
    // decltype only takes the type of the declared array; the address comes from dlsym, so the
    // program needn't link the library. Both entries start at 1, the audio DSP, and have to be 0
    // before set_config runs.
    auto& place_by_rate = *static_cast<decltype(&g_algo_place_by_rate)>(find(library_.get(), "g_algo_place_by_rate"));
    place_by_rate[0] = place_by_rate[1] = 0;
}

const voip_module_t& VoiceLibrary::module(const char* name) const
{
    return *static_cast<const voip_module_t*>(find(library_.get(), name));
}

Direction::Direction(const VoiceLibrary& library, const char* name, int rate, uint32_t device, size_t references)
    : name_(name), ops_(*library.module(name).ops)
{
    format_.sample_rate = format_.ref_sample_rate = format_.out_sample_rate = rate;
    format_.ref_channels = static_cast<int16_t>(references);
    check(ops_.create(&handle_), name, "create");
    try {
        ops_.setParameter(handle_, kApplication);
        check(ops_.set_config(handle_, &format_, 0, device), name, "set_config");
        check(ops_.set_device(handle_, 0, device), name, "set_device");
    } catch (...) {
        // A constructor that throws gets no destructor call, so the handle has to be released
        // here.
        ops_.release(handle_);
        throw;
    }
}

Direction::~Direction()
{
    ops_.release(handle_);
}

void Direction::process(int16_t* first_in, int16_t* second_in, int16_t* out)
{
    // The downlink has only one input, so its callers pass null for the second.
    void* in_buffers[] = {first_in, second_in};
    void* out_buffers[] = {out};
    check(ops_.process(handle_, &format_, in_buffers, out_buffers), name_, "process");
}

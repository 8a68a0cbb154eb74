// What the uplink and the downlink chain have in common.
#pragma once

#include <cstdint>
#include <cstring>

constexpr uint32_t kInstanceMagic = 0x49825349;
constexpr int kSpectrumFloats = 1026;  // of the longest FFT; every spectrum buffer has them

// A failing module's code less its offset tells module and cause in one number.
enum ModuleOffset : int32_t {
    kEchoCancellerOffset = 200,  // the car's modules too
    kComfortNoiseOffset = 300,
    kAgcOffset = 350,
    kWienerNrOffset = 450,
    kDownlinkWienerNrOffset = 550,
    kEqOffset = 620,
    kDrcOffset = 650,
    kDereverbOffset = 700,
    kLimiterOffset = 800,
    kMusicOffset = 850,
    kBeamformerOffset = 900,
    kDpgaOffset = 950,
    kNeuralNrOffset = 1000,
    kMultimicNrOffset = 1200,
    kDownlinkMusicOffset = 1300,
    kMicManagementOffset = 1400,
    kNeuralResidualEchoOffset = 1500,
};

// Runs steps until the first one fails:
//     Steps steps;
//     steps.run(a(), kAgcOffset) && steps.run(b(), kDrcOffset);
//     return steps.error;
struct Steps {
    int32_t error = 0;

    bool run(int32_t result, ModuleOffset offset)
    {
        error = result == 0 ? 0 : result - offset;
        return result == 0;
    }
};

constexpr uint32_t align8(uint32_t bytes)
{
    return (bytes + 7) & ~7u;
}

// Hands out pieces of a memory area, each at a multiple of 8 bytes.
struct Carver {
    uint8_t* next;

    template <typename T>
    T* zeroed(uint32_t count)
    {
        T* piece = take<T>(count * sizeof(T));
        std::memset(static_cast<void*>(piece), 0, count * sizeof(T));
        return piece;
    }

    template <typename T>
    T* take(uint32_t bytes)
    {
        auto* piece = reinterpret_cast<T*>(next);
        next += align8(bytes);
        return piece;
    }
};

inline Carver scratch_memory(void* scratch)
{
    const uintptr_t address = reinterpret_cast<uintptr_t>(scratch);
    return {static_cast<uint8_t*>(scratch) + (8 - address % 8) % 8};
}

// Scales a finished frame by `percent`, towards zero; what passes full scale is
// held there.
void apply_output_gain(int16_t* samples, uint32_t count, uint32_t percent);

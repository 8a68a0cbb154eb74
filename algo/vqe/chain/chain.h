// What the uplink and the downlink chain have in common.
#pragma once

#include <cstdint>

#include "algo/common/carver.h"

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

constexpr int32_t chain_code(int32_t module_code, ModuleOffset offset)
{
    return module_code == 0 ? 0 : module_code - offset;
}

// Runs the steps of a chain, one for each module, up to the first that fails:
//     Steps steps;
//     steps.run(kAgcOffset, [&] { return a(); });
//     steps.run_if(on.drc, kDrcOffset, [&] { return b(); });
//     return steps.error;
struct Steps {
    int32_t error = 0;

    template <typename Step>
    void run(ModuleOffset offset, Step step)
    {
        if (error == 0) {
            error = chain_code(step(), offset);
        }
    }

    template <typename Step>
    void run_if(uint32_t on, ModuleOffset offset, Step step)
    {
        if (on != 0) {
            run(offset, step);
        }
    }
};

// Scales a finished frame by `percent`, towards zero; what passes full scale is
// held there.
void apply_output_gain(int16_t* samples, uint32_t count, uint32_t percent);

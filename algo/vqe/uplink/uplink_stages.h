// The stages that the uplink's frame variants share, and the record they share
// during a frame. Everything in it lies in scratch.
#pragma once

#include "algo/vqe/chain/chain.h"
#include "algo/vqe/uplink/uplink.h"

struct UplinkFrame {
    VqeUpInstance& up;
    VqeIoChannels& io;
    VqeFrameStats& stats;
    Carver& memory;  // what is left of the scratch; `work` lies at its start
    VqeFreqData* mics;
    VqeFreqData* refs;
    VqeFreqData* out;
    float* neuralRe;  // inputs of the neural noise reducer
    float* neuralIm;
    float* dereverbed;    // a spectrum
    int32_t* samples[2];  // the outputs' time frames
    int16_t* micFrames[kMaxMics];
    float* musicInput;  // a spectrum
    int32_t musicMode;  // a MusicDetectionMode
    float* work;        // the modules' scratch
};

// True when the car's echo canceller runs; it then brings two more channels,
// which stand behind the microphone inputs.
inline bool has_car_channels(const VqeUpInstance& up)
{
    return up.carMode == 1 && up.stages.echoCanceller == 1;
}

UplinkFrame plan_frame(VqeUpInstance& up, VqeIoChannels& io, VqeFrameStats& stats, Carver& memory);

void measure_inputs(UplinkFrame& frame);
int32_t apply_dpga(UplinkFrame& frame);
void transform_inputs(UplinkFrame& frame);
int32_t watch_microphones(UplinkFrame& frame);
void choose_music_mode(UplinkFrame& frame);
void copy_spectra(const UplinkFrame& frame, const VqeFreqData& from, int first_from, int first_to);
void keep_music_input(UplinkFrame& frame, int entry);
int32_t dereverberate(UplinkFrame& frame);
int32_t reduce_stationary_noise(UplinkFrame& frame);
void run_neural_nr(UplinkFrame& frame);

// From the multi-microphone noise reducer to the output slots. probability: the
// variant's own, what its music detector heard last.
int32_t finish_frame(UplinkFrame& frame, float* probability);

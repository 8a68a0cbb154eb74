// What the dereverberation of the chain remembers.
#pragma once

#include "algo/nr_float/dereverb/dereverb_shared.h"
#include "algo/nr_float/dereverb/wpe.h"

namespace dereverb {

constexpr int kWpeMaxMics = 2;
constexpr int kWpeMaxDelay = 6;
constexpr int kWpeMaxOrder = 20;

}  // namespace dereverb

struct WpeDrbCore {
    uint32_t frontGuards[2];
    int32_t sampleRate;  // Hz; stored only
    uint16_t halfFft;
    uint16_t fftLen;
    uint16_t predDelay;
    uint16_t predOrder;
    // [bins][microphone predicted][past value]: the frames of microphone 0, then those of 1
    dereverb::Quad predFilter[dereverb::kMaxBins / 4][dereverb::kWpeMaxMics]
                             [dereverb::kWpeMaxMics * dereverb::kWpeMaxOrder];
    float varPost[dereverb::kMaxBins];         // the filter's variance after the last frame
    float varProc[dereverb::kMaxBins];         // and what it grows by until the next
    float derevPowSmooth[dereverb::kMaxBins];  // the result's power, summed over the microphones
    dereverb::History<dereverb::kWpeMaxDelay + dereverb::kWpeMaxOrder> history[dereverb::kWpeMaxMics];
    uint32_t readyFlag;  // 1 after Init
    uint32_t backGuards[2];
};

constexpr uint32_t kWpeStateBytes = 555080;

struct WpeDrbState {
    WpeDrbCore* core;  // to `ownCore`
    int32_t channels;
    alignas(8) WpeDrbCore ownCore;
    uint8_t reserved[kWpeStateBytes - 16 - sizeof(WpeDrbCore)];
};
static_assert(sizeof(WpeDrbState) == kWpeStateBytes);

// What the multichannel dereverberation remembers.
#pragma once

#include "algo/nr_float/dereverb/dereverb_shared.h"
#include "algo/nr_float/dereverb/multichannel.h"

namespace dereverb {

constexpr int kMaxChannels = 8;
constexpr int kMaxDelay = 30;
constexpr int kMaxOrder = 10;

}  // namespace dereverb

struct DereverbChannel {
    uint32_t frontGuards[2];
    uint16_t halfFft;
    uint16_t fftLen;
    uint16_t predDelay;
    uint16_t predOrder;
    dereverb::Quad tapFilter[dereverb::kMaxOrder][dereverb::kMaxBins / 4];
    float tapVar[dereverb::kMaxOrder][dereverb::kMaxBins];    // of each coefficient
    float tapNoise[dereverb::kMaxOrder][dereverb::kMaxBins];  // the power of its steps, by which the variance grows
    dereverb::History<dereverb::kMaxDelay + dereverb::kMaxOrder> history;
    uint32_t readyFlag;   // 1 after Init
    int32_t warmupCount;  // frames until the history is that of after the restart
    uint8_t reserved[660];
    uint32_t backGuards[2];
};
static_assert(sizeof(DereverbChannel) == 246456);

// The channels' records follow it.
struct DereverbState {
    DereverbChannel* records[dereverb::kMaxChannels];
    int32_t channels;
    uint8_t reserved[12];
};
static_assert(sizeof(DereverbState) == 80);

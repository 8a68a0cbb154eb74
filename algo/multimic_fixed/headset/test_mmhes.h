// MMHES in a frame record of its own, and a talker with a headset, for tests and benchmarks.
#pragma once

#include <vector>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

namespace mmhes_test {

using signals::Signal;
using Microphones = std::vector<Signal>;

// State and scratch are heap blocks of exactly their size.
class Reducer {
public:
    explicit Reducer(int16_t rate_index = kRateIndex16k)
        : frames(rate_index, kVoiceHeadset),
          memory_(kAudioMmhesStateBytes[rate_index != kRateIndex8k] / sizeof(int64_t), -1),
          scratch_(kAudioMmhesScratchBytes / sizeof(int64_t), -1)
    {
        AudioMmhesInit(state(), rate_index != kRateIndex8k, kVoiceHeadset);
    }

    AudioMmhesState* state() { return reinterpret_cast<AudioMmhesState*>(memory_.data()); }
    int32_t* scratch() { return reinterpret_cast<int32_t*>(scratch_.data()); }

    int32_t set(const AudioMmhesParams& params) { return AudioMmhesSetParams(state(), &params); }
    int32_t set(const MmhesTuning& tuning) { return set(mmhes_pack_params(tuning)); }
    int32_t apply() { return AudioMmhesApply(state(), frames.common(), &unused_, frames.trace(), scratch()); }

    // `each_frame` has to call apply().
    template <typename EachFrame>
    fixed_frame::Samples run(const Microphones& mics, EachFrame each_frame)
    {
        return frames.run_uplink({signals::to_int16(mics[0]), signals::to_int16(mics[1])}, {}, [&] {
            each_frame();
            return frames.nr_out();
        });
    }

    fixed_frame::TestFrames frames;

private:
    std::vector<int64_t> memory_, scratch_;
    int16_t unused_ = 0;
};

// The second microphone hears the talker 10 dB weaker and a little later.
inline Microphones with_talker(const Signal& talker, const Microphones& noise, int rate)
{
    return {signals::mix(talker, noise[0]),
            signals::mix(signals::scaled(signals::delayed(talker, rate / 4000), -10), noise[1])};
}

// From all sides: the microphones have only its level in common.
inline Microphones diffuse_noise(int rate, double seconds, double level_dbfs, double memory = 0.7)
{
    return {signals::noise(rate, seconds, 2, level_dbfs, memory), signals::noise(rate, seconds, 3, level_dbfs, memory)};
}

}  // namespace mmhes_test

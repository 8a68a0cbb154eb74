// A TMNR between the chain's analysis and synthesis, and what a handset's microphones
// hear, for tests and benchmarks.
#pragma once

#include <functional>
#include <stdexcept>
#include <vector>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

struct TwoMics {
    signals::Signal main;
    signals::Signal second;
};

inline TwoMics operator+(const TwoMics& a, const TwoMics& b)
{
    return {signals::mix(a.main, b.main), signals::mix(a.second, b.second)};
}

// The second microphone hears it 12 dB weaker and 3 / 8 ms later: a sine of 0.92 at 14 cm.
inline TwoMics from_the_mouth(const signals::Signal& sound, int rate)
{
    return {sound, signals::delayed(signals::scaled(sound, -12), static_cast<size_t>(3 * rate / 8000))};
}

class TestTmnr {
public:
    static constexpr uint16_t kUsualFeatures =
        kTmnrBeam | kTmnrWind | kTmnrFrameGain | kTmnrEnhanceHarmonics | kTmnrSnrJudge | kTmnrTunedBiasKeep;

    // 15 dB deep, every step at its default.
    static TmnrTuning plain_tuning(uint16_t features = kUsualFeatures)
    {
        TmnrTuning tuning{};
        tuning.features = features;
        tuning.halfMicDistanceMm = 70;
        tuning.gainFloorDb = 15;
        return tuning;
    }

    explicit TestTmnr(const TmnrTuning& tuning = plain_tuning(), int16_t rate_index = kRateIndex16k, int mics = 2)
        : frames(rate_index, kVoiceHandset, fixed_frame::plain_param(mics)),
          memory(kAudioTmnrStateBytes[rate_index != kRateIndex8k] / sizeof(uint32_t))
    {
        const AudioTmnrParams params = tmnr_pack_params(tuning);
        if (AudioTmnrInit(&state(), rate_index != kRateIndex8k) != kTmnrOk ||
            AudioTmnrSetParams(&state(), &params) != kTmnrOk) {
            throw std::invalid_argument("the tuning was refused");
        }
    }

    AudioTmnrState& state() { return *reinterpret_cast<AudioTmnrState*>(memory.data()); }
    AudioCommonState& common() { return *frames.common(); }
    int32_t* work() { return scratch_.data(); }
    int rate() { return 100 * common().frameLen; }

    // The frame that the record holds.
    int32_t apply()
    {
        return AudioTmnrApply(&state(), &common(), nullptr, nullptr, nullptr, nullptr, nullptr, frames.trace(), work());
    }

    // The output is in step with the input.
    fixed_frame::Samples run(const TwoMics& in, const signals::Signal& third_mic = {})
    {
        using signals::to_int16;
        return frames.run_uplink({to_int16(in.main), to_int16(in.second), to_int16(third_mic)}, {}, [this] {
            frames.skip_echo_canceller();
            before_frame();
            if (apply() != kTmnrOk) {
                throw std::runtime_error("the frame was refused");
            }
            after_frame();
            return frames.nr_out();
        });
    }

    // The share of the frames of `in` after which `holds` is true.
    double share_of_frames(const TwoMics& in, const std::function<bool()>& holds)
    {
        int count = 0;
        after_frame = [&] { count += holds() ? 1 : 0; };
        run(in);
        after_frame = [] {};
        return count / static_cast<double>(in.main.size() / frames.frame_len());
    }

    fixed_frame::TestFrames frames;
    std::vector<uint32_t> memory;  // the state's
    std::function<void()> before_frame = [] {};
    std::function<void()> after_frame = [] {};

private:
    std::vector<int32_t> scratch_ = std::vector<int32_t>(kTmnrScratchBytes / sizeof(int32_t));
};

// The hands-free noise reducer between the chain's analysis and synthesis, its parameter sets
// and the rooms in which it is heard: for tests and benchmarks.
#pragma once

#include <stdexcept>
#include <vector>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"
#include "algo/multimic_fixed/handsfree/stages.h"

namespace mmhf_test {

using signals::Signal;

// Takes noise down by up to 29 dB, with no extra switched on.
inline AudioMmhfParams plain_params()
{
    AudioMmhfParams params{};
    params.noiseSmoothIdx = 1;
    params.snrSmoothStep = 41;
    params.snrFloorHalfDb = 2 * 30;
    params.mmGainFloorQdb = 4 * 29;
    params.preNrGainFloorQdb = 4 * 20;
    params.levelRefDb = 100;
    params.noiseRefDb = 60;
    params.mmGainScale = 30;
    params.noiseTypeLevelDb = -40;
    params.cepThreshPct = 160;
    params.gainMapFloorQdb = 4 * 25;
    params.highBandVadDb = 10;
    params.modeQuietNoiseDb = -60;
    params.modeLoudNoiseDb = -40;
    params.modeQuietSnrDb = 30;
    params.adjustNoiseCapDb = -65;
    params.adjustCepNoiseDb = -70;
    params.lowNoiseDb = -75;
    return params;
}

// For calls: the gain is worked out with deep floors, which keep noise out of the estimate of
// the speech, and then mapped to 15 dB. Deeper costs soft speech.
inline AudioMmhfParams call_params()
{
    AudioMmhfParams params = plain_params();
    params.abfEnable = 1;
    params.snrFloorHalfDb = 2 * 40;
    params.mmGainFloorQdb = 4 * 34;
    params.preNrGainFloorQdb = 4 * 35;
    params.gainMapEnable = 1;
    params.gainMapFloorQdb = 4 * 15;
    params.levelRefDb = 60;  // low, so that a soft talker still counts as near
    params.noiseRefDb = 15;
    return params;
}

struct Microphones {
    Signal main, second;
};

inline Microphones operator+(const Microphones& a, const Microphones& b)
{
    return {signals::mix(a.main, b.main), signals::mix(a.second, b.second)};
}

// Close to the device, and a little closer to the main microphone.
inline Microphones near(const Signal& source)
{
    return {source, signals::scaled(signals::delayed(source, 1), -1)};
}

inline Microphones steady_noise(int rate, double seconds, double level_dbfs, double memory = 0.7)
{
    return {signals::noise(rate, seconds, 11, level_dbfs, memory),
            signals::noise(rate, seconds, 12, level_dbfs, memory)};
}

// Talkers far away, of whom each microphone hears other reflections.
inline Microphones babble(int rate, double seconds, double level_dbfs)
{
    Microphones heard;
    for (uint32_t talker = 20; talker < 26; ++talker) {
        const Signal voice = signals::speech(rate, seconds, talker, -30);
        heard = heard + Microphones{signals::heard_in({talker, 5, 0.5}, voice, rate),
                                    signals::heard_in({talker + 50, 5.0 + talker % 3 * 0.2, 0.5}, voice, rate)};
    }
    return {signals::at_level(heard.main, level_dbfs), signals::at_level(heard.second, level_dbfs)};
}

class Reducer {
public:
    explicit Reducer(const AudioMmhfParams& params = plain_params(), int16_t rate_index = kRateIndex16k)
        : frames(rate_index, kVoiceHandsFree)
    {
        g_stAudioNrGain = {};
        if (AudioMmhfInit(state(), rate_index != kRateIndex8k) + AudioMmhfSetParams(state(), &params) != kMmhfOk) {
            throw std::invalid_argument("the reducer's parameters were refused");
        }
    }

    AudioMmhfState* state() { return reinterpret_cast<AudioMmhfState*>(memory_.data()); }
    AudioCommonState& common() { return *frames.common(); }

    // On the spectra that the shared record holds.
    int32_t apply()
    {
        int16_t unused[1];
        std::fill_n(static_cast<uint8_t*>(frames.scratch()), kAudioMmhfScratchBytes, spoilt);
        return AudioMmhfApply(state(), &common(), unused, unused, common().refFrame[0], unused, frames.scratch(),
                              frames.trace());
    }

    // Both microphones have `value` + 0j in every bin.
    int32_t apply_flat(int32_t value)
    {
        for (AudioCommonMicSlot* const slot : {&common().mic[0], &common().mic[1]}) {
            for (int i = 0; i < common().fftLen + 2; ++i) {
                slot->spectrum[i] = i % 2 == 0 ? value : 0;
            }
            slot->exponent = mmhf_fixed::kExponent;
        }
        frames.skip_echo_canceller();
        return apply();
    }

    // In step with the input. `after` runs behind each frame.
    template <typename After = void (*)()>
    fixed_frame::Samples run(
        const Microphones& mics, const Signal& far_end = {}, After after = [] {})
    {
        const auto stage = [&] {
            frames.skip_echo_canceller();
            if (apply() != kMmhfOk) {
                throw std::runtime_error("the reducer refused a frame");
            }
            after();
            return frames.nr_out();
        };
        return frames.run_uplink({signals::to_int16(mics.main), signals::to_int16(mics.second)},
                                 signals::to_int16(far_end), stage);
    }

    fixed_frame::TestFrames frames;
    uint8_t spoilt = 0xA5;  // what the scratch holds before each frame

private:
    std::vector<int64_t> memory_ = std::vector<int64_t>(kAudioMmhfStateBytes / sizeof(int64_t));
};

}  // namespace mmhf_test

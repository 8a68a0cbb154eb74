// AGC, DRC and equaliser of one direction, in the chain's order behind the real pre-processing, for their
// tests and benchmarks. A module is switched on by giving it parameters.
#pragma once

#include <array>
#include <bit>
#include <functional>
#include <vector>

#include "algo/chain_fixed/eq/eq_frame.h"
#include "algo/chain_fixed/level/agc.h"
#include "algo/chain_fixed/level/drc.h"
#include "algo/common/test_modules.h"
#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

namespace level_test {

enum Direction : int16_t { kUp = 0, kDown = 1 };

// On the heap and no larger than in the chain, for the address sanitizer to watch.
template <typename State>
struct Memory {
    explicit Memory(size_t bytes) : words(bytes / sizeof(int64_t)) {}
    State* get() { return reinterpret_cast<State*>(words.data()); }
    std::vector<int64_t> words;
};

struct Stages {
    explicit Stages(Direction way, int16_t rate_index = kRateIndex16k)
        : direction(way),
          rate(fixed_frame::geometry(rate_index).rateHz),
          frames(rate_index, kVoiceHandset, fixed_frame::plain_param(1)),
          agc(kAudioAgcStateBytes[rate_index]),
          eq(kAudioEqFirStateBytes[rate_index])
    {
        require_ok(AudioAgcInit(agc.get(), rate_index, kAudioAgcNoStartGain, direction));
        require_ok(AudioDrcInit(drc.get(), rate_index, direction));
        require_ok(AudioEqFirInit(eq.get(), rate_index));
        require_ok(AudioDdrcInit(ddrc.get(), rate_index));
        require_ok(AudioDeesserInit(deesser.get(), rate_index));
        common().drcWords.gainQ12 = 4096;
    }

    AudioCommonState& common() { return *frames.common(); }

    void use(const AudioAgcTuning& tuning, bool keep_gain = false)
    {
        const AudioAgcParams params = pack_agc_params(tuning);
        require_ok(AudioAgcSetParams(agc.get(), keep_gain, &params));
        agcOn = true;
    }
    void use(const AudioDrcParams& params)
    {
        require_ok(AudioDrcSetParams(drc.get(), &params));
        drcOn = true;
    }
    void use(const AudioEqFirTuning& tuning)
    {
        const AudioEqFirParams params = pack_eq_params(tuning);
        require_ok(AudioEqFirSetParams(eq.get(), &params, direction, frames.scratch()));
        eqOn = true;
    }
    void use(const AudioDdrcParams& params)
    {
        require_ok(AudioDdrcSetParams(ddrc.get(), &params));
        ddrcOn = true;
    }
    void use(const AudioDeesserParams& params)
    {
        require_ok(AudioDeesserSetParams(deesser.get(), &params));
        deesserOn = true;
    }

    // The pre-processing of one frame.
    fixed_frame::Spectrum analyse(const int16_t* frame)
    {
        if (direction == kUp) {
            frames.analyse_up({frame});
            return frames.main_mic();
        }
        frames.analyse_down(frame);
        return frames.downlink();
    }

    // Leaves the finished frame at the start of `block`.
    void finish(fixed_frame::Spectrum spectrum)
    {
        std::copy_n(spectrum.bins, common().fftLen + 2, block.data());
        int32_t* const data = block.data();
        require_ok(AudioAgcApply(agc.get(), &common(), data, static_cast<int16_t>(spectrum.exponent), data, agcMode,
                                 agcOn, hfnrGains, frames.trace(), frames.scratch()));
        if (drcOn) {
            require_ok(AudioDrcApply(drc.get(), &common(), data, data, frames.scratch()));
        }
        require_ok(AudioEqFirApply(eq.get(), &common(), direction == kDown ? deesser.get() : nullptr,
                                   ddrcOn ? ddrc.get() : nullptr, data, data, eqOn, deesserOn, -1, direction,
                                   frames.trace(), frames.scratch()));
    }

    // What comes out isn't clamped to 16 bits, and is two frames late on the uplink, one on the downlink.
    signals::Signal play(const signals::Signal& signal)
    {
        const std::vector<int16_t> samples = signals::to_int16(signal);
        const size_t length = frames.frame_len();
        signals::Signal out;
        for (size_t at = 0; at + length <= samples.size(); at += length) {
            const fixed_frame::Spectrum spectrum = analyse(&samples[at]);
            beforeEachFrame();
            finish(spectrum);
            out.insert(out.end(), block.begin(), block.begin() + static_cast<ptrdiff_t>(length));
        }
        return out;
    }

    // Over the last quarter.
    double gain_db(const signals::Signal& signal)
    {
        const size_t first = signal.size() * 3 / 4;
        return signals::level_db(play(signal), first) - signals::level_db(signal, first);
    }
    double tone_gain_db(double hz, double level_dbfs, double seconds = 0.2)
    {
        return gain_db(signals::tone(rate, seconds, hz, level_dbfs));
    }

    Direction direction;
    int rate;
    fixed_frame::TestFrames frames;
    Memory<AudioAgcState> agc;
    Memory<AudioDrcState> drc{kAudioDrcStateBytes};
    Memory<AudioEqFirState> eq;
    Memory<AudioDdrcState> ddrc{kAudioDdrcStateBytes};
    Memory<AudioDeesserState> deesser{kAudioDeesserStateBytes};
    std::vector<int32_t> block = std::vector<int32_t>(kCommonSpectrumWords);

    bool agcOn = false;
    bool drcOn = false;
    bool eqOn = false;
    bool ddrcOn = false;
    bool deesserOn = false;
    uint16_t agcMode = kAudioAgcAdaptive;
    const int16_t* hfnrGains = nullptr;
    // Stands in for the modules between the pre-processing and the AGC.
    std::function<void()> beforeEachFrame = [] {};
};

// One that takes test tones like any other sound.
inline AudioEqFirTuning flat_eq()
{
    AudioEqFirTuning tuning{};
    tuning.equaliseTones = 1;
    return tuning;
}

// One whose gain never moves.
inline AudioAgcTuning steady_agc(int gain_db)
{
    AudioAgcTuning tuning{};
    tuning.speechThresholdDb = -20;
    tuning.maxGainQuarterDb = static_cast<uint8_t>(4 * gain_db);
    return tuning;
}

// A sine of this level has peaks at `peak_dbfs`.
constexpr double sine_with_peak(double peak_dbfs)
{
    return peak_dbfs - 3.0103;
}

// Of one frequency, a multiple of 10 Hz, over the signal's last 100 ms.
inline double level_of_tone_db(const signals::Signal& signal, int rate, double hz)
{
    const size_t length = signals::samples_in(0.1, rate);
    double re = 0;
    double im = 0;
    for (size_t i = signal.size() - length; i < signal.size(); ++i) {
        const double turns = hz * static_cast<double>(i) / rate;
        re += signal[i] * signals::sine(turns + 0.25);
        im += signal[i] * signals::sine(turns);
    }
    return 20 * std::log10(std::sqrt(2 * (re * re + im * im)) / (static_cast<double>(length) * signals::kFullScale));
}

// A record filled with chance bytes.
template <typename Record>
Record random_record(signals::Random& random)
{
    std::array<uint8_t, sizeof(Record)> bytes{};
    for (uint8_t& byte : bytes) {
        byte = static_cast<uint8_t>(random.between(0, 256));
    }
    return std::bit_cast<Record>(bytes);
}

template <typename Record>
auto bytes_of(const Record& record)
{
    return std::bit_cast<std::array<uint8_t, sizeof(Record)>>(record);
}

}  // namespace level_test

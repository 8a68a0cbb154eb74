// The canceller by direct calls, behind the chain's real pre-processing: for tests and benchmarks.
#pragma once

#include <functional>

#include "algo/aec_fixed/state.h"
#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

// Owns the canceller's memory and scratch, and the frames that feed it. run sends whole signals
// through apply, one frame at a time; the state lives on between runs, so a second run continues
// where the first ended.
class TestAec {
public:
    // Both filters at their full length, no mutes and no band shaping.
    static AudioAecTuning plain_tuning()
    {
        // The braces set every field to zero, so whatever isn't named below stays at 0.
        AudioAecTuning tuning{};
        tuning.partitionsExtra = 2;
        tuning.kalmanAlways = 1;
        tuning.nlmsStepMode = 2;
        tuning.resLevel = 100;
        tuning.resEstLevel = 16384;
        tuning.erlThA = tuning.erlThB = tuning.erlThC = tuning.erlThD = 35;
        tuning.postByteC = 128;
        tuning.postStepA = tuning.postStepD = 14;
        tuning.postC = 63;
        tuning.dtdMicLevel = 200;
        return tuning;
    }

    // dual: the state has room for a second reference.
    explicit TestAec(const AudioAecTuning& tuning = plain_tuning(), int16_t device_mode = kVoiceHandset,
                     int16_t rate_index = kRateIndex16k, bool dual = false)
        : frames(rate_index, device_mode, common_param(dual))
    {
        // Only 8 kHz is the narrow band; 16 and 32 kHz both give 1.
        const int16_t band = rate_index != kRateIndex8k;
        // Filled with -1 and not 0, so a field that AudioAecInit forgot to set would show up in
        // the tests. Words of 64 bits also give the block the alignment it needs.
        memory.resize(static_cast<size_t>(AecGetSize(band, device_mode, dual)) / sizeof(int64_t), -1);
        const AudioAecParams params = aec_pack_params(tuning);
        if (AudioAecInit(state(), band, device_mode, dual) != kAecOk || AudioAecSetParams(state(), &params) != kAecOk) {
            throw std::invalid_argument("the canceller's parameters were refused");
        }
        frames.analyse_up({});  // so that there is a frame to apply it to
    }

    // Static, because the constructor calls it while building frames, the first member.
    static AudioCommonParam common_param(bool two_references)
    {
        AudioCommonParam param = fixed_frame::plain_param(1);
        param.secondRefEnable = two_references;
        return param;
    }

    AudioAecState* state() { return reinterpret_cast<AudioAecState*>(memory.data()); }
    AudioAecState* operator->() { return state(); }
    AudioCommonState& common() { return *frames.common(); }
    int rate() { return fixed_frame::geometry(common().rateIndex).rateHz; }

    int32_t apply()
    {
        // Puts 0xA5 into each byte before every frame, so a stage that reads scratch it hasn't
        // written gets rubbish and not the leftovers of the frame before.
        std::ranges::fill(scratch_, -0x5A5A5A5A5A5A5A5B);
        before_frame();
        const int32_t code = AudioAecApply(state(), &common(), scratch_.data(), nullptr, common().refFrame[0]);
        // Runs even when the frame was refused; the code is judged by the caller, and run throws
        // on it.
        after_frame();
        return code;
    }

    // The output, in step with the microphone.
    signals::Signal run(const signals::Signal& mic, const signals::Signal& far_end,
                        const signals::Signal& second_far_end = {})
    {
        const auto stage = [this] {
            if (apply() != kAecOk) {
                throw std::runtime_error("the canceller refused a frame");
            }
            return frames.aec_out();
        };
        const fixed_frame::Samples out = frames.run_uplink({signals::to_int16(mic)}, signals::to_int16(far_end), stage,
                                                           signals::to_int16(second_far_end));
        return {out.begin(), out.end()};
    }

    fixed_frame::TestFrames frames;
    std::vector<int64_t> memory;
    // Empty functions by default, since calling a std::function without a target throws.
    std::function<void()> before_frame = [] {};
    std::function<void()> after_frame = [] {};

private:
    std::vector<int64_t> scratch_ = std::vector<int64_t>(kAudioAecScratchBytes / sizeof(int64_t));
};

// The far end talks alone, then the near end, then both.
struct TestCall {
    static constexpr double kNearFrom = 4, kBothFrom = 6, kEnd = 8;  // seconds

    explicit TestCall(int rate, signals::Room room = {.seed = 1, .delay_ms = 4, .rt60_s = 0.04, .gain_db = -12})
    {
        using namespace signals;
        // 3.7 s of speech and 2.3 s of silence add up to kBothFrom, so the two lengths must change
        // together. The near end starts at 4 s, which leaves a pause of 0.3 s after the far end.
        far_end = followed_by(followed_by(speech(rate, kNearFrom - 0.3, 2, -20), silence(rate, 2.3)),
                              speech(rate, kEnd - kBothFrom, 5, -20));
        near_end = followed_by(silence(rate, kNearFrom), speech(rate, kEnd - kNearFrom, 1, -26));
        // Kept apart from the microphone's mix, so that a test can also use the echo by itself.
        echo = heard_in(room, far_end, rate);
        mic = mix(mix(near_end, echo), noise(rate, kEnd, 3, -75, 0.5));
    }

    signals::Signal far_end, near_end, echo, mic;
};

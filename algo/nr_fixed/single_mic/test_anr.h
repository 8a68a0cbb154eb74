// An ANR between the chain's analysis and synthesis, for tests and benchmarks.
#pragma once

#include <functional>
#include <stdexcept>
#include <vector>

#include "algo/common/counters.h"
#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

// Feeds signals through the real analysis, one ANR and the real synthesis, frame by frame. The
// constructor resets the process-wide words and then restarts the ANR with a tuning. After that,
// run() hands TestFrames a stage that calls before_frame, apply() and after_frame for each frame.
// Tests look into state() and common() from those hooks or between runs. A refused tuning or frame
// throws, so a test can't go on with stale output.
class TestAnr {
public:
    enum Direction : int8_t { kUp = 0, kDown = 1 };

    // 15 dB deep in every mode and at every noise level, with no extra switched on.
    static AnrTuning plain_tuning()
    {
        // Fields that aren't set below keep what anr_unpack_params makes of an empty argument.
        AnrTuning tuning = anr_unpack_params({});
        tuning.minGainIdxNormal = tuning.minGainIdxQuiet = tuning.minGainIdxLoud = 14;
        tuning.overEstIdx = tuning.hbOverEstIdx = 11;
        tuning.quietNoiseLevel = 20;
        tuning.loudNoiseLevel = 124;
        tuning.noiseSmoothCoef = 29338;
        tuning.noiseFloor = 8;
        tuning.vad1Param = 6;
        tuning.vad3ThrA = 816;
        tuning.vad3ThrB = 151;
        // The largest Q15 gain, so a cap at this value lowers nothing.
        tuning.gainCap = 32767;
        return tuning;
    }

    // Starts as in a new process.
    explicit TestAnr(Direction direction = kUp, const AnrTuning& tuning = plain_tuning(),
                     int16_t rate_index = kRateIndex16k, int16_t device_mode = kVoiceHandset)
        : frames(rate_index, device_mode), direction_(direction)
    {
        // These words are shared by the whole process, so building a second TestAnr also resets
        // them for the first.
        g_stAudioDnanrSwitch = {};
        g_stAudioNrGain = {};
        g_audioHifiState = 0;
        restart(tuning);
    }

    void restart(const AnrTuning& tuning = plain_tuning())
    {
        // The tuning goes through the packed form, so a test also depends on packing and
        // unpacking. Initialisation has to succeed before the parameters are set.
        const AudioAnrParams params = anr_pack_params(tuning);
        if (AudioAnrInit(&state(), common().rateIndex != kRateIndex8k, direction_, common().deviceMode) != kAnrOk ||
            AudioAnrSetParams(&state(), &params, direction_) != kAnrOk) {
            throw std::invalid_argument("the tuning was refused");
        }
    }

    // The state lives in plain zeroed memory and no constructor runs for it; AudioAnrInit makes it
    // usable. The int64_t elements give it 8-byte alignment.
    AudioAnrState& state() { return *reinterpret_cast<AudioAnrState*>(memory_.data()); }
    AudioCommonState& common() { return *frames.common(); }
    int rate() { return 100 * common().frameLen; }

    // The frame that the record holds, into `nrOut`.
    int32_t apply()
    {
        // Works in place: nrOut and its exponent are both the input and the result.
        return AudioAnrApply(&state(), &common(), nullptr, common().nrOut, &common().nrOutExp, 1, direction_,
                             common().hfGain, hfnr_on, frames.trace(), scratch_.data());
    }

    // The output is in step with the input.
    fixed_frame::Samples run(const signals::Signal& in, const signals::Signal& second_mic = {})
    {
        // On the downlink, no earlier stage runs, so the frame counter is advanced here by hand.
        // The second microphone is used on the uplink only.
        const auto stage = [this] {
            if (direction_ == kUp) {
                frames.skip_echo_canceller();
            } else {
                count_up(g_stAudioNrGain.downlinkFrames);
            }
            before_frame();
            if (apply() != kAnrOk) {
                throw std::runtime_error("the frame was refused");
            }
            after_frame();
            return frames.nr_out();
        };
        const fixed_frame::Samples samples = signals::to_int16(in);
        return direction_ == kUp ? frames.run_uplink({samples, signals::to_int16(second_mic)}, {}, stage)
                                 : frames.run_downlink(samples, stage);
    }

    // The share of the frames of `in` after which `holds` is true.
    double share_of_frames(const signals::Signal& in, const std::function<bool()>& holds)
    {
        int count = 0;
        // Takes over after_frame, so a hook that the caller had set is gone afterwards.
        after_frame = [&] { count += holds() ? 1 : 0; };
        run(in);
        after_frame = [] {};
        // The integer division counts whole frames: 16000 samples in frames of 160 are 100. The
        // signal must hold at least one.
        return count / static_cast<double>(in.size() / frames.frame_len());
    }

    fixed_frame::TestFrames frames;
    std::function<void()> before_frame = [] {};
    std::function<void()> after_frame = [] {};
    int8_t hfnr_on = 0;

private:
    Direction direction_;
    std::vector<int64_t> memory_ = std::vector<int64_t>(kAnrStateBytes / sizeof(int64_t));
    std::vector<int32_t> scratch_ = std::vector<int32_t>(kAnrScratchBytes / sizeof(int32_t));
};

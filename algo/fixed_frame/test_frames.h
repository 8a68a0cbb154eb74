// The fixed-point chain around one module, for that module's tests and benchmarks: it
// fills the frame record from 16-bit signals by the real pre-processing (without
// calibration and microphone management), and turns spectra back into samples.
//
//   TestFrames frames(kRateIndex16k, kVoiceHandset);
//   const Samples out = frames.run_uplink({main, second}, far_end, [&] {
//       frames.skip_echo_canceller();
//       ModuleApply(&state, frames.common(), frames.scratch());
//       return frames.nr_out();
//   });
#pragma once

#include <algorithm>
#include <cstdint>
#include <stdexcept>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/fixed_frame/analysis.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

namespace fixed_frame {

using Samples = std::vector<int16_t>;

struct Spectrum {
    const int32_t* bins;
    int32_t exponent;
};

// No gains, filters or delays; input k feeds slot k.
inline AudioCommonParam plain_param(int mics = 2)
{
    AudioCommonParam param = {};
    param.micNum = static_cast<uint8_t>(mics);
    for (uint8_t k = 0; k < kCommonMaxMics; ++k) {
        param.slotOrder[k] = k;
        param.slotInput[k] = k < mics ? k : 0;
    }
    param.cnLevelDb = -92;
    param.noiseTypeThr = 64;
    param.xoverFreq = 1000;
    return param;
}

class TestFrames {
public:
    // What the chain leaves to a module in its smallest set-up.
    static constexpr size_t kScratchBytes = 14264;

    explicit TestFrames(int16_t rate_index = kRateIndex16k, int16_t device_mode = kVoiceHandset,
                        const AudioCommonParam& param = plain_param())
        : memory_(audio_common_bytes(rate_index) / sizeof(int64_t))
    {
        AudioCommonInit(common(), rate_index, device_mode);
        set_param(param);
        AudioCommonState& record = *common();
        for (size_t k = 0; k < kCommonMaxMics; ++k) {
            record.mic[k].spectrum = &spectra_[k * kCommonSpectrumWords];
        }
        record.nrOut = record.mic[2].spectrum;
        record.aecOut = record.mic[3].spectrum;
        record.dn.spectrum = downlink_spectrum_.data();
    }
    TestFrames(const TestFrames&) = delete;

    void set_param(const AudioCommonParam& param)
    {
        const AudioCommonPackedParam packed = pack_common_param(param);
        if (AudioCommonSetParam(common(), &packed) != kCommonOk) {
            throw std::invalid_argument("the common parameters were refused");
        }
        std::ranges::fill(common()->micOfOrder, -1);
        for (int8_t slot = 0; slot < param.micNum; ++slot) {
            common()->micOfOrder[param.slotOrder[slot]] = slot;
        }
    }

    AudioCommonState* common() { return reinterpret_cast<AudioCommonState*>(memory_.data()); }
    AudioMaintainTrace* trace() { return &trace_; }
    void* scratch() { return scratch_.data(); }
    size_t frame_len() { return static_cast<size_t>(common()->frameLen); }

    // ---- Frame by frame ----

    // One frame of each; what is missing or null is silent.
    void analyse_up(const std::vector<const int16_t*>& mics, const int16_t* reference = nullptr,
                    const int16_t* second_reference = nullptr)
    {
        const int16_t* inputs[kCommonMaxMics];
        for (size_t k = 0; k < kCommonMaxMics; ++k) {
            inputs[k] = or_silence(k < mics.size() ? mics[k] : nullptr);
        }
        int16_t references[2 * kCommonMaxFrame];
        std::copy_n(or_silence(reference), frame_len(), references);
        std::copy_n(or_silence(second_reference), frame_len(), references + frame_len());

        AudioCommonState& record = *common();
        analyse_microphones(record, inputs, scratch());
        if (record.deviceMode == kVoiceHandsFree) {
            std::copy_n(low_band(record, record.mic[0]), low_band_len(record), record.hfnrMic1);
            std::copy_n(low_band(record, record.mic[1]), low_band_len(record), record.hfnrMic2);
        }
        prepare_references(record, references, scratch());
        track_reference_level(record);
        std::fill_n(record.hfGain, kHfGainBins, fix::kMax16);
        measure_main_microphone(record, scratch());
        reset_uplink_results(record);
    }

    void analyse_down(const int16_t* frame) { analyse_downlink(*common(), frame, scratch()); }

    // As the chain does when the module is switched off.
    void skip_echo_canceller()
    {
        std::copy_n(common()->mic[0].spectrum, kCommonSpectrumWords, common()->aecOut);
        common()->aecOutExp = common()->mic[0].exponent;
    }
    void skip_reducer()
    {
        std::copy_n(common()->mic[0].spectrum, kCommonSpectrumWords, common()->nrOut);
        common()->nrOutExp = common()->mic[0].exponent;
    }

    Spectrum main_mic() { return {common()->mic[0].spectrum, common()->mic[0].exponent}; }
    Spectrum aec_out() { return {common()->aecOut, common()->aecOutExp}; }
    Spectrum nr_out() { return {common()->nrOut, common()->nrOutExp}; }
    Spectrum downlink() { return {common()->dn.spectrum, common()->dn.exponent}; }

    // Each appends a frame to `out`, with the high-pass's loss made up: the uplink's is two
    // frames late, the downlink's one.
    void synthesise_up(Spectrum spectrum, Samples& out)
    {
        synthesise(spectrum, common()->hpfUpSel, common()->synthesisWin, common()->win30Len, uplink_overlap_, out);
    }
    void synthesise_down(Spectrum spectrum, Samples& out)
    {
        synthesise(spectrum, common()->hpfDnSel, common()->sqrtHann20, common()->win20Len, downlink_overlap_, out);
    }

    // ---- Whole signals ----
    //
    // `stage` runs after each frame's analysis and returns the Spectrum to be heard. The
    // result is as long as the first signal and in step with it; its last frames are incomplete.
    // A signal that ends early goes on as silence.

    template <typename Stage>
    Samples run_uplink(const std::vector<Samples>& mics, const Samples& reference, Stage stage,
                       const Samples& second_reference = {})
    {
        Samples out;
        for (size_t at = 0; at + frame_len() <= mics[0].size(); at += frame_len()) {
            std::vector<const int16_t*> frames;
            for (const Samples& mic : mics) {
                frames.push_back(frame_at(mic, at));
            }
            analyse_up(frames, frame_at(reference, at), frame_at(second_reference, at));
            synthesise_up(stage(), out);
        }
        return advanced(std::move(out), 2 * frame_len(), mics[0].size());
    }

    template <typename Stage>
    Samples run_downlink(const Samples& signal, Stage stage)
    {
        Samples out;
        for (size_t at = 0; at + frame_len() <= signal.size(); at += frame_len()) {
            analyse_down(&signal[at]);
            synthesise_down(stage(), out);
        }
        return advanced(std::move(out), frame_len(), signal.size());
    }

private:
    static const int16_t* or_silence(const int16_t* frame)
    {
        static constexpr int16_t kSilence[kCommonMaxFrame] = {};
        return frame != nullptr ? frame : kSilence;
    }

    const int16_t* frame_at(const Samples& signal, size_t at)
    {
        return at + frame_len() <= signal.size() ? &signal[at] : nullptr;
    }

    static Samples advanced(Samples signal, size_t by, size_t length)
    {
        signal.erase(signal.begin(), signal.begin() + static_cast<ptrdiff_t>(std::min(by, signal.size())));
        signal.resize(length);
        return signal;
    }

    static void reset_uplink_results(AudioCommonState& record)
    {
        constexpr int32_t kNoNoiseQ15 = fix::db_q15(-100);
        record.tmnrOut = {};
        record.aecBsdWord = 1;
        record.nrPower = record.nrPower2 = kNoNoiseQ15;
        record.aecState = record.aecDt = record.tmnrRan = 0;
        record.fmpWords = {.outExp = 0, .comfortDbQ15 = kNoNoiseQ15, .speechToFloorQ11 = 1 << 30};
    }

    void synthesise(Spectrum spectrum, uint8_t high_pass, const int16_t* window_q15, int32_t window_len,
                    std::vector<int64_t>& overlap_q20, Samples& out)
    {
        const int16_t n = common()->fftLen;
        std::vector<int32_t> bins(spectrum.bins, spectrum.bins + n + 2);
        std::vector<int32_t> block_q5(bins.size());
        AudioCommonIfftPro(bins.data(), block_q5.data(), n, spectrum.exponent - (high_pass > 0 ? 1 : 0), nullptr);
        overlap_q20.resize(static_cast<size_t>(window_len));
        for (size_t i = 0; i < overlap_q20.size(); ++i) {
            overlap_q20[i] += int64_t{block_q5[i]} * window_q15[i];
        }
        for (size_t i = 0; i < frame_len(); ++i) {
            out.push_back(fix::sat16(fix::shr_round64(overlap_q20[i], 20)));
        }
        overlap_q20.erase(overlap_q20.begin(), overlap_q20.begin() + static_cast<ptrdiff_t>(frame_len()));
    }

    // Each on the heap and no larger than in the chain, for the address sanitizer to watch.
    std::vector<int64_t> memory_;
    std::vector<int64_t> scratch_ = std::vector<int64_t>(kScratchBytes / sizeof(int64_t));
    std::vector<int32_t> spectra_ = std::vector<int32_t>(kCommonMaxMics * kCommonSpectrumWords);
    std::vector<int32_t> downlink_spectrum_ = std::vector<int32_t>(kCommonSpectrumWords);
    std::vector<int64_t> uplink_overlap_;
    std::vector<int64_t> downlink_overlap_;
    AudioMaintainTrace trace_ = {};
};

}  // namespace fixed_frame

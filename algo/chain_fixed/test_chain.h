// The fixed-point chain driven by direct calls, for tests, benchmarks and fuzzing.
//
//     AudioVoiceParams params = ready_voice_params(kVoiceUpAec | kVoiceUpAnr, kVoiceDnAgc);
//     change_common(params, [](AudioCommonParam& common) { common.hpfUpSel = 2; });
//     TestChain chain(params, voice_config(kVoiceHeadset, kRateIndex8k));
//     const signals::Signal sent = chain.send({main_microphone, second_microphone}, {far_end});
//
// Every block of memory is a heap block of exactly the smallest size, so that the address
// sanitizer sees a byte too many, and the scratch is spoilt before every frame.
#pragma once

#include <vector>

#include "algo/chain_fixed/chain.h"
#include "algo/common/test_modules.h"
#include "algo/common/test_signals.h"
#include "algo/fixed_frame/idioms.h"

// The first frames of a processed direction: one silent, the others fading in.
constexpr int kVoiceFadeInFrames = 20;

constexpr AudioVoiceSysConfig voice_config(uint16_t device_mode = kVoiceHandset, uint16_t rate_index = kRateIndex16k)
{
    return {device_mode, rate_index, {}, 16, rate_index, device_mode == kVoiceHandsFree, 0, {}};
}

template <typename Change>
void change_common(AudioVoiceParams& params, Change change)
{
    AudioCommonParam common = unpack_common_param(params.common);
    change(common);
    params.common = pack_common_param(common);
}

template <typename Change>
void change_agc(AudioAgcParams& params, Change change)
{
    AudioAgcTuning agc = unpack_agc_params(params);
    change(agc);
    params = pack_agc_params(agc);
}

// A block that the first of these uplink modules accepts. MMHF's suits HFNR too.
inline AudioVoiceReducerParams ready_reducer_params(uint16_t uplink_bits)
{
    AudioVoiceReducerParams block{};
    if ((uplink_bits & kVoiceUpMmhf) != 0) {
        block.mmhf = {};
        block.mmhf.snrSmoothStep = 41;
        block.mmhf.snrFloorHalfDb = 2 * 30;
        block.mmhf.mmGainFloorQdb = 4 * 29;
        block.mmhf.preNrGainFloorQdb = 4 * 5;
        block.mmhf.levelRefDb = 100;
        block.mmhf.noiseRefDb = 20;
        block.mmhf.cepThreshPct = 1;
        block.mmhf.gainMapFloorQdb = 4 * 25;
        block.mmhf.gainMapEnable = 1;
    } else if ((uplink_bits & kVoiceUpMmhes) != 0) {
        block.mmhes = mmhes_pack_params({});
    } else if ((uplink_bits & kVoiceUpHfnr) != 0) {
        block.hfnr = {};
        block.hfnr.switches = kHfnrHighPass | kHfnrBeam;
        block.hfnr.spacing13MetresQ15 = fix::q15(0.125);
        block.hfnr.spacing23MetresQ15 = fix::q15(0.0625);
        block.hfnr.angleDegrees = 90;
        block.hfnr.directionRatioQ14 = fix::qn(0.5, 14);
        block.hfnr.floorDepthQ8 = fix::qn(0.25, 8);
        block.hfnr.gainFloorQ8 = fix::qn(0.125, 8);
    } else if ((uplink_bits & kVoiceUpWnr) != 0) {
        block.wnr = {};
        block.wnr.threshold = 10;
        block.wnr.holdLimit = 10;
    }
    return block;
}

// Two microphones, and every module's record at the mildest values that it accepts.
inline AudioVoiceParams ready_voice_params(uint16_t uplink_bits = 0, uint16_t downlink_bits = 0)
{
    AudioVoiceParams params{};
    params.enables = {uplink_bits, downlink_bits};
    change_common(params, [](AudioCommonParam& common) {
        common.micNum = 2;
        common.slotInput[1] = 1;
        for (uint8_t slot = 0; slot < kCommonMaxMics; ++slot) {
            common.slotOrder[slot] = slot;
        }
        common.noiseTypeThr = 64;
        common.xoverFreq = 1000;
    });
    change_agc(params.agcUp, [](AudioAgcTuning& agc) { agc.speechThresholdDb = -60; });
    params.agcDn = params.agcUp;
    constexpr int8_t kKneesHalfDb[kAudioDrcKnees] = {-100, -60, -20, 0};
    std::ranges::copy(kKneesHalfDb, params.drcUp.inputHalfDb);
    std::ranges::copy(kKneesHalfDb, params.drcUp.outputHalfDb);
    params.drcUp.bottomDb = -90;
    params.drcDn = params.drcUp;
    params.eqUp.equaliseTones = params.eqDn.equaliseTones = params.second.eq.equaliseTones = 1;
    params.dpga.limitDb = 12;
    params.dpga.rampFrames = 1;
    params.dpga.chanMask = kAudioDpgaIndependent;
    params.reducer = ready_reducer_params(uplink_bits);
    params.fmp.comfortLevel = 1;
    params.fmp.pullDown = -1;
    params.deesser.lowestDeciBark = 128;
    params.deesser.highestDeciBark = 255;
    params.second.deesser = params.deesser;
    params.mc.disabledHoldFrames = 100;
    params.mc.disabledDifferenceDb = 10;
    params.mc.disabledLoudDb = -30;
    params.mc.disabledQuietDb = -60;
    params.mc.blockedHoldFrames = 100;
    params.mc.blockedQuietDb = -70;
    params.mc.blockedAlikeDb = 10;
    params.mc.blockedMouthDb = 10;
    params.mc.blockedTopDb = 10;
    return params;
}

// As if no call had been made in this process.
inline void forget_earlier_calls()
{
    g_audioKeepDataSection = 0;
    g_audioHifiState = g_audioUpAgcGainBufPos = 0;
    g_volume_gainset_en = g_volume_spkout_gain = 0;
    g_stAudioDnanrSwitch = {};
    g_ddrcHasRun = false;
}

class TestChain {
public:
    // Created and reset. spare_bytes: room for MMHF beside HFNR, or for a larger configuration.
    explicit TestChain(const AudioVoiceSysConfig& first_config, uint32_t scratch_bytes = kVoiceMinScratchBytes,
                       uint32_t spare_bytes = 0)
        : config(first_config), scratch_(scratch_bytes)
    {
        forget_earlier_calls();
        const AudioVoiceMemoryNeeds needs = voice_memory_needs(config, scratch_bytes);
        object_.resize(needs.record);
        uplink_.resize(needs.uplink + spare_bytes + kAlignmentBytes, kSpoilt);
        downlink_.resize(needs.downlink + spare_bytes + kAlignmentBytes, kSpoilt);
        const AudioVoiceExtMem external = {{block_of(uplink_), block_of(downlink_)}};
        require_ok(AudioVoiceCreate(&state, &external, needs.record, scratch_bytes, object_.data()));
        require_ok(AudioVoiceReset(&config, state));
        scratch = block_of(scratch_);
        io.sysConfig = &config;
        io.state = state;
        io.scratch = &scratch;
        dynamic.compensationOn = dynamic.soundField = 1;
    }

    // Ready for frames.
    explicit TestChain(const AudioVoiceParams& params, const AudioVoiceSysConfig& first_config = voice_config(),
                       uint32_t scratch_bytes = kVoiceMinScratchBytes, uint32_t spare_bytes = 0)
        : TestChain(first_config, scratch_bytes, spare_bytes)
    {
        require_ok(set(params));
    }
    TestChain(const TestChain&) = delete;

    uint32_t set(const AudioVoiceParams& params)
    {
        return AudioVoiceSetParams(state, &params, &scratch, sizeof(params));
    }

    // With `config`, as the entry layer does it: behind a fade when frames are running.
    uint32_t reset_and_set(const AudioVoiceParams& params)
    {
        const uint32_t code = AudioVoiceReset(&config, state);
        return code != kVoiceOk ? code : set(params);
    }

    // ---- One frame. The inputs begin at sample `at`; what they lack is silence. ----

    uint32_t frame_up(const std::vector<signals::Signal>& microphones, const std::vector<signals::Signal>& references,
                      size_t at = 0)
    {
        const AudioCommonParam& param = common().param;
        const size_t length = frame_length();
        const size_t mic_length = fixed_frame::geometry(state->inRateIndex).frameLen;
        const size_t mic_at = at / length * mic_length;
        const bool wide = state->bitWidth == 24;
        std::vector<int16_t> main = frames_of(microphones, 0, 1, mic_at, mic_length, wide);
        std::vector<int16_t> further =
            frames_of(microphones, 1, std::max(param.micNum - 1, 1), mic_at, mic_length, wide);
        std::vector<int16_t> reference = frames_of(references, 0, 1 + param.secondRefEnable, at, length, false);
        io.mic0 = main.data();
        io.mics = further.data();
        io.ref = reference.data();
        out = std::vector<int16_t>(length);
        std::ranges::fill(scratch_, kSpoilt);
        return AudioVoiceApplyUp(&io, out.data(), &trace, &dynamic, &exported);
    }

    uint32_t frame_down(const signals::Signal& far_end, size_t at = 0)
    {
        const std::vector<int16_t> in = frames_of({&far_end, 1}, 0, 1, at, frame_length(), false);
        out = std::vector<int16_t>(speakers() * played_length());
        std::ranges::fill(scratch_, kSpoilt);
        return AudioVoiceApplyDown(&io, in.data(), out.data(), &trace, &dynamic);
    }

    // ---- Whole signals, in whole frames. They throw a frame's code. ----

    // The microphones are at the input's rate, the references and the result at the chain's.
    signals::Signal send(const std::vector<signals::Signal>& microphones,
                         const std::vector<signals::Signal>& references = {})
    {
        signals::Signal sent;
        const size_t frames = microphones[0].size() / fixed_frame::geometry(state->inRateIndex).frameLen;
        for (size_t frame = 0; frame < frames; ++frame) {
            require_ok(frame_up(microphones, references, sent.size()));
            sent.insert(sent.end(), out.begin(), out.end());
        }
        return sent;
    }

    // What the main loudspeaker plays; a second one's sound is left in `second_speaker`.
    signals::Signal receive(const signals::Signal& far_end)
    {
        signals::Signal played;
        second_speaker.clear();
        for (size_t at = 0; at + frame_length() <= far_end.size(); at += frame_length()) {
            require_ok(frame_down(far_end, at));
            const auto second = out.begin() + static_cast<ptrdiff_t>(std::min(played_length(), out.size()));
            played.insert(played.end(), out.begin(), second);
            second_speaker.insert(second_speaker.end(), second, out.end());
        }
        return played;
    }

    AudioCommonState& common() const { return *state->common; }
    int rate() const { return fixed_frame::geometry(state->rateIndex).rateHz; }
    size_t frame_length() const { return fixed_frame::geometry(state->rateIndex).frameLen; }
    size_t played_length() const { return std::max<size_t>(frame_length(), 160); }
    size_t speakers() const { return common().param.stereoEnable == 1 ? 2 : 1; }

    AudioVoiceSysConfig config;
    AudioVoiceState* state = nullptr;
    AudioVoiceMemBlock scratch{};
    AudioVoiceIo io{};
    AudioVoiceDynParams dynamic{};
    AudioMaintainTrace trace{};
    AudioVoiceUpExport exported{};
    std::vector<int16_t> out;  // of the last frame
    signals::Signal second_speaker;

private:
    static constexpr uint8_t kSpoilt = 0xA5;
    static constexpr uint32_t kAlignmentBytes = 8;

    static AudioVoiceMemBlock block_of(std::vector<uint8_t>& bytes)
    {
        return {bytes.data(), static_cast<uint32_t>(bytes.size())};
    }

    // One frame of each of `count` signals. wide: each sample in the upper half of 32 bits.
    static std::vector<int16_t> frames_of(std::span<const signals::Signal> all, size_t first, size_t count, size_t at,
                                          size_t length, bool wide)
    {
        const size_t halves = wide ? 2 : 1;
        std::vector<int16_t> frames(count * length * halves);
        for (size_t k = 0; k < count && first + k < all.size(); ++k) {
            const signals::Signal& signal = all[first + k];
            for (size_t i = 0; i < length && at + i < signal.size(); ++i) {
                frames[(k * length + i + 1) * halves - 1] =
                    static_cast<int16_t>(constmath::round(std::clamp(signal[at + i], -32768.0f, 32767.0f)));
            }
        }
        return frames;
    }

    std::vector<uint8_t> object_, uplink_, downlink_, scratch_;
};

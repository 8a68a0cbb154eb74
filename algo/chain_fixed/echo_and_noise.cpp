// The middle of the uplink, from the microphones' spectra to one clean spectrum:
//
//   handset      echo canceller - TMNR or ANR ------------ comfort noise
//   hands-free   echo canceller - MMHF or ANR - HFNR ----- comfort noise
//   headset      echo canceller - WNR - ANR or MMHES ----- comfort noise
//
// TMNR and MMHES take the microphones' spectra, not the canceller's; the last stage joins the two results.
#include "algo/chain_fixed/chain.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/nr_fixed/shared/high_band.h"

namespace {

constexpr uint8_t kHighestFreeBandMode = 3;  // up to here the canceller's band limits are left alone

// What the steps of one frame share, built on the stack by each entry point. It holds references
// and bare pointers into the caller's state, trace and scratch, so it must not outlive the call.
// The enables are read through a reference too, not copied.
struct SubChain {
    SubChain(AudioVoiceState* voice, AudioMaintainTrace* frame_trace, void* frame_scratch)
        : state(*voice), common(*voice->common), en(voice->en), trace(frame_trace), scratch(frame_scratch)
    {
    }
    const int16_t* mic(int slot) const { return state.frameSlot[slot]; }
    const int16_t* reference() const { return state.frameSlot[kVoiceReferenceSlot]; }

    AudioVoiceState& state;
    AudioCommonState& common;
    const AudioVoiceModuleEnChar& en;
    AudioMaintainTrace* trace;
    void* scratch;
    int16_t unusedFrame[kCommonBandFrame];  // the reducers ask for a place for samples, and write none
};

void copy_main_spectrum(const AudioCommonState& common, int32_t* spectrum, int16_t& exponent)
{
    // A spectrum of fftLen real samples has fftLen / 2 + 1 complex bins of two words each: 256
    // gives 129 bins, 258 words. The exponent must go along, as the words have no scale without
    // it.
    std::copy_n(common.mic[0].spectrum, common.fftLen + 2, spectrum);
    exponent = common.mic[0].exponent;
}

uint32_t cancel_echo(SubChain& chain)
{
    // With the canceller off, the main microphone's spectrum stands in for its result, so aecOut
    // and its exponent still get this frame's values and none are left over from an earlier one.
    if (!chain.en.aec) {
        copy_main_spectrum(chain.common, chain.common.aecOut, chain.common.aecOutExp);
        return kVoiceOk;
    }
    return voice_code(kVoiceAecBase,
                      AudioAecApply(chain.state.up.aec, &chain.common, chain.scratch, chain.mic(0), chain.reference()));
}

// Every device's choice when its two-microphone reducer is off.
uint32_t reduce_noise_with_one_microphone(SubChain& chain, int16_t* hfnr_gains_q15)
{
    AudioCommonState& common = chain.common;
    // nrOut receives the microphone's own spectrum here, not aecOut; the comfort noise stage gets
    // both through common.
    if (!chain.en.anrUp) {
        copy_main_spectrum(common, common.nrOut, common.nrOutExp);
        return kVoiceOk;
    }
    // The gains pointer is null for the handset and the headset; hands-free passes common.hfGain,
    // the array steer_beam writes afterwards.
    return voice_code(kVoiceAnrUpBase, AudioAnrApply(chain.state.up.anr, &common, chain.unusedFrame, common.nrOut,
                                                     &common.nrOutExp, /*one=*/1, kVoiceUplink, hfnr_gains_q15,
                                                     chain.en.hfnr, chain.trace, chain.scratch));
}

// The two flags differ: TMNR, WNR and MMHES count as having run but not as having left gains,
// while ANR and MMHF count as both. The entry points draw them from the enables, not from the
// reducers' codes.
uint32_t add_comfort_noise(SubChain& chain, bool reducer_ran, bool reducer_left_gains, int32_t* spectrum)
{
    AudioFmpStruPara call{};
    AudioFmpStruParaInit(&call, chain.en.aec, reducer_ran, chain.scratch, chain.trace);
    return voice_code(kVoiceFmpBase,
                      AudioFmpApply(chain.state.up.fmp, &chain.common, reducer_left_gains, spectrum, &call));
}

// ---- Handset ----

uint32_t run_tmnr(SubChain& chain)
{
    const int32_t code = AudioTmnrApply(chain.state.up.tmnr, &chain.common, chain.mic(0), chain.mic(2), chain.mic(1),
                                        chain.reference(), chain.unusedFrame, chain.trace, chain.scratch);
    // Set when TMNR returned 0 and cleared otherwise, so a failed frame does not pass for a
    // reduced one.
    chain.common.tmnrRan = code == 0;
    return voice_code(kVoiceTmnrBase, code);
}

// ---- Hands-free ----

bool second_microphone_leads(const AudioCommonState& common)
{
    // State 1 is needed in both cases; then mcDeltaFlag is enough alone, while mcFlagX counts only
    // together with mcRefQuiet.
    return common.mcState == 1 && (common.mcDeltaFlag == 1 || (common.mcFlagX == 1 && common.mcRefQuiet == 1));
}

// The canceller's band limits are those of its parameters, raised while the other microphone is the main one.
void set_band_limits(const SubChain& chain)
{
    const AudioCommonState& common = chain.common;
    // Both conditions must hold to leave the limits alone: a band mode of 3 or less, and switching
    // off. Mode 4 has them rewritten in every frame, and so has a lower one with switching on.
    if (common.param.aecBandMode <= kHighestFreeBandMode && common.mcSwitchEnable != 1) {
        return;
    }
    const std::span<int16_t, 3> limits = aec_band_limits(chain.state.up.aec);
    for (size_t band = 0; band < limits.size(); ++band) {
        // Each frame starts from aecBandBase, so the offsets do not add up, and they vanish as
        // soon as the second microphone stops leading. The sum is made in int and capped before
        // the cast: 32000 + 1000 would wrap in 16 bits.
        const int offset = second_microphone_leads(common) ? common.param.aecBandOffset[band] : 0;
        limits[band] = static_cast<int16_t>(std::min<int>(common.aecBandBase[band] + offset, kAudioAecMaxBandLimit));
    }
}

uint32_t run_mmhf(SubChain& chain)
{
    mmhf_set_reverb_level(chain.state.mmhf, chain.state.dyn.reverbLevel);
    return voice_code(kVoiceMmhfBase, AudioMmhfApply(chain.state.mmhf, &chain.common, chain.mic(0), chain.mic(1),
                                                     chain.reference(), chain.unusedFrame, chain.scratch, chain.trace));
}

bool a_microphone_is_blocked(const AudioCommonState& common)
{
    for (int slot = 0; slot < common.param.micNum; ++slot) {
        if (common.micBlockedA[slot] != 0 || common.micBlockedB[slot] != 0) {
            return true;
        }
    }
    return false;
}

// Leaves one gain for each bin, which the AGC applies.
uint32_t steer_beam(SubChain& chain)
{
    AudioCommonState& common = chain.common;
    if (chain.en.hfnr) {
        const int32_t code = AudioHfnrApply(chain.state.hfnr, common.hfnrMic1, chain.mic(2), common.hfnrMic2,
                                            common.hfGain, nullptr, chain.scratch, chain.trace);
        if (code != 0) {
            return voice_code(kVoiceHfnrBase, code);
        }
        if (common.rateIndex == kRateIndex32k) {  // the beam has no gains for it
            std::fill(common.nrOut + kHighBandFirstWord, common.nrOut + common.fftLen + 2, 0);
        }
    }
    // Full gain, 32767 in Q15 or just under 1, takes the place of the beam's gains when it is off
    // or a microphone is blocked. In the blocked case the beam has still run, and its gains are
    // overwritten.
    if (!chain.en.hfnr || a_microphone_is_blocked(common)) {
        std::fill_n(common.hfGain, kHfGainBins, fix::kMax16);
    }
    return kVoiceOk;
}

// ---- Headset ----

uint32_t detect_wind(SubChain& chain)
{
    constexpr int32_t kFramesInWindow = 3;
    AudioCommonState& common = chain.common;
    if (!chain.en.wnr) {
        // Clears the last wind values, or later stages could go on seeing wind from before WNR was
        // turned off.
        std::ranges::fill(common.windMag, 0);
        common.windActive = common.windMode = 0;
        return kVoiceOk;
    }
    // WNR receives common, so its flags are set first; slot 0 then fills both microphone
    // arguments.
    common.windActive = 1;
    common.windMode = static_cast<int8_t>(chain.state.dyn.windMode);
    return voice_code(kVoiceWnrBase, AudioWnrApply(chain.state.up.wnr, &common, chain.mic(0), chain.mic(0),
                                                   kFramesInWindow, chain.trace, chain.scratch));
}

uint32_t run_mmhes(SubChain& chain)
{
    return voice_code(kVoiceMmhesBase,
                      AudioMmhesApply(chain.state.mmhes, &chain.common, chain.unusedFrame, chain.trace, chain.scratch));
}

}  // namespace

extern "C" {

uint32_t AudioVoiceMicinEcnrHandset(AudioVoiceState* state, int32_t* spectrum, int32_t, AudioMaintainTrace* trace,
                                    void* scratch)
{
    SubChain chain(state, trace, scratch);
    const AudioVoiceModuleEnChar& en = state->en;
    VoiceSteps steps{cancel_echo(chain)};
    steps.run([&] { return en.tmnr ? run_tmnr(chain) : reduce_noise_with_one_microphone(chain, nullptr); });
    steps.run([&] { return add_comfort_noise(chain, en.anrUp || en.tmnr, en.anrUp, spectrum); });
    return steps.code;
}

uint32_t AudioVoiceMicinEcnrHandfree(AudioVoiceState* state, int32_t* spectrum, int32_t, AudioMaintainTrace* trace,
                                     void* scratch)
{
    SubChain chain(state, trace, scratch);
    const AudioVoiceModuleEnChar& en = state->en;
    // Before the canceller, so that the new limits hold for this very frame.
    set_band_limits(chain);
    VoiceSteps steps{cancel_echo(chain)};
    // The reducer is given hfGain before steer_beam has written it for this frame. With the beam
    // off, steer_beam then replaces whatever the array holds by full gain, so the order of the two
    // steps matters.
    steps.run([&] { return en.mmhf ? run_mmhf(chain) : reduce_noise_with_one_microphone(chain, chain.common.hfGain); });
    steps.run([&] { return steer_beam(chain); });
    steps.run([&] { return add_comfort_noise(chain, en.anrUp || en.mmhf, en.anrUp || en.mmhf, spectrum); });
    return steps.code;
}

uint32_t AudioVoiceMicinEcnrHeadset(AudioVoiceState* state, int32_t* spectrum, int32_t, AudioMaintainTrace* trace,
                                    void* scratch)
{
    SubChain chain(state, trace, scratch);
    const AudioVoiceModuleEnChar& en = state->en;
    VoiceSteps steps{cancel_echo(chain)};
    // Wind is measured before either reducer, so both find this frame's values in common.
    steps.run([&] { return detect_wind(chain); });
    steps.run([&] { return en.mmhes ? run_mmhes(chain) : reduce_noise_with_one_microphone(chain, nullptr); });
    steps.run([&] { return add_comfort_noise(chain, en.anrUp || en.wnr || en.mmhes, en.anrUp, spectrum); });
    return steps.code;
}

}  // extern "C"

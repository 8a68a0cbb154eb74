// One uplink frame outside the car.
#include <algorithm>
#include <cstring>

#include "algo/vqe/uplink/uplink_stages.h"

namespace {

// What this variant's music detector heard last, whichever instance ran it.
float g_music_probability = 0.0f;

// The rate at which the newest samples of the first microphone change their sign.
float zero_crossing_rate(const VqeUpInstance& up)
{
    const float* const history = up.history[0][0];
    const uint32_t count = hop(up);
    uint32_t crossings = 0;
    for (uint32_t i = up.windowLength - count; i < up.windowLength; ++i) {
        crossings += history[i] * history[i - 1] < 0.0f ? 1 : 0;
    }
    return static_cast<float>(crossings) / static_cast<float>(count);
}

int32_t cancel_echo(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (up.stages.echoCanceller != 1) {
        copy_spectra(frame, *frame.mics, 0, kSetA);
        return 0;
    }
    aec_set_zero_crossing_rate(up.aec, zero_crossing_rate(up));
    return chain_code(AudioVqeAecApply(up.aec, frame.mics, frame.refs, frame.out, frame.work), kEchoCancellerOffset);
}

int32_t reduce_noise(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (const int32_t error = dereverberate(frame); error != 0) {
        return error;
    }
    run_neural_nr(frame);
    if (const int32_t error = reduce_stationary_noise(frame); error != 0) {
        return error;
    }
    std::copy_n(frame.dereverbed, up.fftSize + 2, up.shared->dereverbSpectrum);
    up.shared->useDereverb = up.stages.dereverb;
    up.shared->useSetB = up.stages.comfortNoise;
    return 0;
}

}  // namespace

void AudioVqeVoiceCopySpectrumByMap(const VqeUpInstance* up, VqeFreqData* mics, void* work)
{
    auto* const sources = static_cast<VqeFreqData*>(work);
    std::memcpy(sources, mics, sizeof(*mics));
    for (int mic = 0; mic < up->micsUsed; ++mic) {
        const uint32_t input = map_nibble(up->micMap, mic);
        for (int band = 0; band < band_count(*up); ++band) {
            const float* const source = sources->entries[input][band];
            if (source != mics->entries[mic][band]) {
                std::copy_n(source, up->fftSize + 2, mics->entries[mic][band]);
            }
        }
    }
}

extern "C" {

int32_t AudioVqeVoiceApplyOnlyUp(VqeUpInstance* up, VqeIoChannels* io, void* scratch, uint32_t scratch_bytes,
                                 VqeFrameStats* stats, VqeAlgoContext*)
{
    if (const int32_t error = AudioVqeVoiceApplyCheck(up, io, scratch, scratch_bytes); error != 0) {
        return error;
    }
    FencedScratch fenced(scratch, scratch_bytes);
    UplinkFrame frame = plan_frame(*up, *io, *stats, fenced.memory);
    measure_inputs(frame);
    if (const int32_t error = apply_dpga(frame); error != 0) {
        return error;
    }
    transform_inputs(frame);
    if (const int32_t error = watch_microphones(frame); error != 0) {
        return error;
    }
    choose_music_mode(frame);
    if (const int32_t error = cancel_echo(frame); error != 0) {
        return error;
    }
    if (frame.musicMode == kMusicBeforeNr) {
        keep_music_input(frame, up->stages.echoCanceller == 1 ? kSetB : kSetA);
    }
    // Set B is the unprocessed sound from here on.
    copy_spectra(frame, *frame.mics, 0, kSetB);
    if (const int32_t error = reduce_noise(frame); error != 0) {
        return error;
    }
    return finish_frame(frame, &g_music_probability);
}

}  // extern "C"

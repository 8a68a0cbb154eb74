// One uplink frame in the car: a canceller of its own takes the echo out of two
// microphones before anything is transformed. It knows frames of 16 ms only; a car
// kit that cancels its echo itself may have others.
#include <algorithm>
#include <cmath>

#include "algo/common/float/float.h"
#include "algo/vqe/uplink/uplink_stages.h"

namespace {

// What each variant's music detector heard last, whichever instance ran it.
float g_music_probability_16k = 0.0f;
float g_music_probability_48k = 0.0f;

constexpr int kCarChannels = 4;
constexpr int kCancelledMics = 2;  // the first of them

// How much of their high bands the used microphones keep, and behind them the two
// extra channels. Only the cancelled microphones get a value above 0.
using Ratios = float[kCarChannels + 2];

// The two far-end frames for the car's canceller. What the inputs don't have is
// silence.
struct ReferencePair {
    int16_t* frames[2];
};

ReferencePair prepare_references(const UplinkFrame& frame, Carver& memory)
{
    const VqeUpInstance& up = frame.up;
    const ReferencePair pair = {{memory.zeroed<int16_t>(up.frameLength), memory.zeroed<int16_t>(up.frameLength)}};
    int16_t* const* const inputs = frame.io.slots;
    if (up.referenceMode == 1 && up.frameLength == kNeuralReferenceFrame) {  // the network knows 16 kHz only
        const uint32_t first = map_nibble(up.refMap, 0);
        const uint32_t second = map_nibble(up.refMap, 1);
        if (first < up.refInputs) {
            AudioAecNNRefApply(inputs[first], pair.frames[0], up.neuralReference, memory.rest<void>());
        }
        if (second < up.refInputs) {
            std::copy_n(inputs[second], kNeuralReferenceFrame, pair.frames[1]);
        }
        return pair;
    }
    if (up.referenceMode == 2 && up.refInputs >= 2) {
        std::copy_n(inputs[0], up.frameLength, inputs[1]);
    }
    for (int ref = 0; ref < std::min<int>(up.refInputs, 2); ++ref) {
        std::copy_n(inputs[ref], up.frameLength, pair.frames[ref]);
    }
    return pair;
}

// Rewrites the two microphones and leaves two more channels for the analysis.
int32_t cancel_car_echo(UplinkFrame& frame, Ratios& ratios)
{
    VqeUpInstance& up = frame.up;
    Carver& memory = frame.memory;
    const ReferencePair refs = prepare_references(frame, memory);
    int32_t status = 0;
    if (has_car_channels(up)) {
        int16_t* const out = memory.zeroed<int16_t>(kCarChannels * up.frameLength);
        int16_t* const mics[] = {frame.io.slots[up.refInputs + map_nibble(up.micMap, 0)],
                                 frame.io.slots[up.refInputs + map_nibble(up.micMap, 1)]};
        const bool wide = up.rate == 48000;
        // At 16 kHz the cancelled microphones are the extra channels too, and nobody hears the others.
        const int first_extra = wide ? kCancelledMics : 0;
        status = (wide ? TKV_AEC_Process_16ms_48k : TKV_AEC_Process_16ms)(
            up.carAec, up.carCommon, mics[0], mics[1], refs.frames[0], refs.frames[1], memory.rest<void>(), out,
            first_extra + kCancelledMics);
        for (int i = 0; i < kCancelledMics; ++i) {
            std::copy_n(out + i * up.frameLength, up.frameLength, mics[i]);
            up.carExtra[i] = out + (first_extra + i) * up.frameLength;
            ratios[i] = wide ? car_high_band_ratio(up.carCommon, i) : 0.0f;
        }
    }
    frame.work = memory.rest<float>();
    return status;
}

int32_t raise_levels(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    const int32_t error = apply_dpga(frame);
    if (error == 0 && has_car_channels(up)) {
        const auto gain = static_cast<int16_t>(std::pow(10.0, up.dpga->gainDb / 20.0));
        for (int16_t* const extra : up.carExtra) {
            AudioVqeVoiceCommonDpgaOnFft(extra, up.frameLength, gain);
        }
    }
    return error;
}

bool has_extra_channel(const VqeUpInstance& up, int mic)
{
    return has_car_channels(up) && mic < kCancelledMics;
}

// Set B takes a microphone's extra channel where it has one, else its own spectrum.
void copy_second_spectra(const UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    for (int mic = 0; mic < up.micsUsed; ++mic) {
        const int slot = has_extra_channel(up, mic) ? up.micInputs + mic : mic;
        for (int band = 0; band < band_count(up); ++band) {
            std::copy_n(frame.mics->entries[slot][band], up.fftSize + 2, frame.out->entries[kSetB + mic][band]);
        }
    }
}

void scale(float* spectrum, uint32_t from, uint32_t to, double gain)
{
    for (uint32_t i = from; i < to; ++i) {
        spectrum[i] = static_cast<float>(spectrum[i] * gain);
    }
}

// The canceller works below 8 kHz only; the upper bands, and the edges where
// they meet, follow what it left of the highest frequencies there. The extra
// channels serve the analysis, and at least the shares below are kept of them.
void shape_upper_bands(UplinkFrame& frame, const Ratios& ratios)
{
    const VqeUpInstance& up = frame.up;
    const uint32_t all = up.fftSize + 2;
    const uint32_t top = 3 * up.fftSize / 4;
    const uint32_t bottom = up.fftSize / 8;
    const auto squared = [&ratios](int channel) { return ratios[channel] * ratios[channel]; };
    for (int mic = 0; mic < up.micsUsed; ++mic) {
        for (int band = 1; band < kMaxBands; ++band) {
            scale(frame.mics->entries[mic][band], 0, all, squared(mic));
            if (mic < kCancelledMics) {
                scale(frame.mics->entries[up.micInputs + mic][band], 0, all, squared(mic));
            }
        }
    }
    for (int mic = 0; mic < up.micsUsed; ++mic) {
        float* const* const bands = frame.mics->entries[mic];
        const double edge = std::max<double>(squared(mic), 0.01);
        scale(bands[0], top, all, edge);
        scale(bands[1], top, all, edge);
        scale(bands[1], 0, bottom, edge);
        scale(bands[2], 0, bottom, edge);
    }
    for (int extra = 0; extra < 2; ++extra) {
        float* const* const bands = frame.mics->entries[up.micInputs + extra];
        const double kept = squared(up.micsUsed + extra);
        scale(bands[0], top, all, std::max(kept, 0.35));
        scale(bands[1], top, all, std::max(kept, 0.45));
        scale(bands[1], 0, up.fftSize, std::max(kept, 0.25));
        scale(bands[2], 0, up.fftSize, std::max(kept, 0.35));
    }
}

// In the car the network runs on long frames only.
void run_neural_nr_on_long_frames(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (up.stages.neuralNr != 1 || up.fftSize == 1024) {
        run_neural_nr(frame);
        return;
    }
    std::ranges::fill(up.shared->mask, 1.0f);
    std::ranges::fill(up.shared->maskRe, 1.0f);
    std::ranges::fill(up.shared->maskIm, 0.0f);
}

int32_t reduce_noise(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (const int32_t error = dereverberate(frame); error != 0) {
        return error;
    }
    if (const int32_t error = reduce_stationary_noise(frame); error != 0) {
        return error;
    }
    run_neural_nr_on_long_frames(frame);
    std::copy_n(frame.dereverbed, up.fftSize + 2, up.shared->dereverbSpectrum);
    up.shared->useDereverb = 0;
    up.shared->useSetB = up.stages.comfortNoise;
    return 0;
}

int32_t apply(VqeUpInstance* up, VqeIoChannels* io, void* scratch, uint32_t scratch_bytes, VqeFrameStats* stats,
              float* music_probability)
{
    if (const int32_t error = AudioVqeVoiceApplyCheck(up, io, scratch, scratch_bytes); error != 0) {
        return error;
    }
    FencedScratch fenced(scratch, scratch_bytes);
    UplinkFrame frame = plan_frame(*up, *io, *stats, fenced.memory);
    measure_inputs(frame);
    Ratios ratios = {};
    int32_t pending = cancel_car_echo(frame, ratios);
    if (up->stages.dpga == 1) {
        if (const int32_t error = raise_levels(frame); error != 0) {
            return error;
        }
        pending = 0;
    }
    transform_inputs(frame);
    if (up->stages.micManagement == 1) {
        if (const int32_t error = watch_microphones(frame); error != 0) {
            return error;
        }
        pending = 0;
    }
    choose_music_mode(frame);
    AudioVqeAecRefAddWinApply(up->aec, frame.mics, frame.refs, frame.out, frame.work);
    if (pending != 0) {
        return pending - kEchoCancellerOffset;
    }
    if (up->rate == 48000 && has_car_channels(*up)) {
        shape_upper_bands(frame, ratios);
    }
    copy_spectra(frame, *frame.mics, 0, kSetB);
    copy_spectra(frame, *frame.mics, 0, kSetA);
    Steps steps;
    steps.run_if(up->stages.neuralResidualEcho, kNeuralResidualEchoOffset, [&] {
        return AudioVqeVoiceAiResApply(up->neuralResidualEcho, up->carAec, frame.refs, frame.out, frame.work);
    });
    if (steps.error != 0) {
        return steps.error;
    }
    if (frame.musicMode == kMusicBeforeNr) {
        keep_music_input(frame, up->stages.echoCanceller == 1 ? kSetB : kSetA);
    }
    copy_second_spectra(frame);
    if (const int32_t error = reduce_noise(frame); error != 0) {
        return error;
    }
    return finish_frame(frame, music_probability);
}

}  // namespace

extern "C" {

int32_t AudioVqeVoiceApplyOnlyUp16k(VqeUpInstance* up, VqeIoChannels* io, void* scratch, uint32_t scratch_bytes,
                                    VqeFrameStats* stats, VqeAlgoContext*)
{
    return apply(up, io, scratch, scratch_bytes, stats, &g_music_probability_16k);
}

int32_t AudioVqeVoiceApplyOnlyUp48kSHF(VqeUpInstance* up, VqeIoChannels* io, void* scratch, uint32_t scratch_bytes,
                                       VqeFrameStats* stats, VqeAlgoContext*)
{
    return apply(up, io, scratch, scratch_bytes, stats, &g_music_probability_48k);
}

}  // extern "C"

// The uplink's way into spectra and back.
#include <algorithm>

#include "algo/vqe/chain/short_time.h"
#include "algo/vqe/uplink/uplink.h"

namespace {

FrameShape shape_of(const VqeUpInstance& up)
{
    return {up.windowLength, hop(up), up.fftSize};
}

// The microphone slots that a frame fills: those in use, with microphone
// management all, and behind the inputs the car's two.
struct SlotList {
    uint8_t slots[kMaxMics + 2];
    int count = 0;

    const uint8_t* begin() const { return slots; }
    const uint8_t* end() const { return slots + count; }
};

SlotList filled_slots(const VqeUpInstance& up)
{
    SlotList list;
    const int mics = up.stages.micManagement == 1 ? up.micInputs : up.micsUsed;
    for (int slot = 0; slot < mics; ++slot) {
        list.slots[list.count++] = static_cast<uint8_t>(slot);
    }
    if (up.carMode == 1 && up.stages.echoCanceller == 1) {
        list.slots[list.count++] = up.micInputs;
        list.slots[list.count++] = static_cast<uint8_t>(up.micInputs + 1);
    }
    return list;
}

void emit_band(const VqeUpInstance& up, float* overlap, float* out)
{
    const FrameShape shape = shape_of(up);
    std::copy_n(overlap, shape.hop, out);
    shift_overlap(shape, overlap);
}

}  // namespace

extern "C" {

void AudioVqeVoiceRefreshStore(VqeUpInstance* up, const VqeIoChannels* io)
{
    const auto copy = [&](int slot, const int16_t* frame) {
        std::copy_n(frame, up->frameLength, up->store->slots[slot]);
    };
    const int16_t* const* mics = io->slots + up->refInputs;
    if (up->stages.micManagement == 1) {
        for (int mic = 0; mic < up->micInputs; ++mic) {
            copy(mic, mics[mic]);
        }
    } else {
        for (int mic = 0; mic < up->micsUsed; ++mic) {
            const uint32_t input = up->micMapOn == 1 ? map_nibble(up->micMap, mic) : mic;
            if (input < up->micInputs) {
                copy(mic, mics[input]);
            }
        }
    }
    if (up->carMode == 1 && up->stages.echoCanceller == 1) {
        copy(up->micInputs, up->carExtra[0]);
        copy(up->micInputs + 1, up->carExtra[1]);
    }
    for (int ref = 0; ref < up->refsUsed; ++ref) {
        const uint32_t input = up->refMapOn == 1 ? map_nibble(up->refMap, ref) : ref;
        if (input < up->refInputs) {
            copy(kFirstRefSlot + ref, io->slots[input]);
        }
    }
    for (const int slot : filled_slots(*up)) {
        for (int band = 0; band < band_count(*up); ++band) {
            shift_history(shape_of(*up), up->history[slot][band]);
        }
    }
}

void AudioVqeVoicePreProcess(VqeUpInstance* up, const VqeIoChannels* io, VqeFreqData* mics, VqeFreqData* out,
                             VqeFreqData* refs, float* scratch)
{
    AudioVqeVoiceRefreshStore(up, io);
    const FrameShape shape = shape_of(*up);
    const int bands = band_count(*up);
    const uint32_t newest = shape.window - shape.hop;
    mics->bandMode = out->bandMode = bands == kMaxBands ? 1 : 0;

    float* const frame = scratch;
    float* const split = bands == 1 ? frame : scratch + up->frameLength;
    const auto split_slot = [&](int slot) {
        std::copy_n(up->store->slots[slot], up->frameLength, frame);
        if (bands == kMaxBands) {
            AudioVqeVoiceThreeBandAnalysis(&up->bands[slot], frame, split, static_cast<int32_t>(up->frameLength));
        }
    };
    for (const int slot : filled_slots(*up)) {
        split_slot(slot);
        for (int band = 0; band < bands; ++band) {
            std::copy_n(split + band * shape.hop, shape.hop, up->history[slot][band] + newest);
        }
    }
    for (int ref = 0; ref < up->refsUsed; ++ref) {
        split_slot(kFirstRefSlot + ref);
        for (int band = 0; band < bands; ++band) {
            std::copy_n(split + band * shape.hop, shape.hop, refs->entries[ref][band]);
        }
    }
}

void AudioVqeVoiceAddWin(VqeUpInstance* up, float* const* spectra, int32_t band)
{
    for (const int slot : filled_slots(*up)) {
        if (spectra[slot] != nullptr) {
            analyse_frame(shape_of(*up), up->history[slot][band], &up->fft, spectra[slot]);
        }
    }
}

void AudioVqeVoiceFreqToTime(VqeUpInstance* up, VqeFreqData* out, float* scratch)
{
    const FrameShape shape = shape_of(*up);
    const int bands = band_count(*up);
    float* const work = scratch + bands * (shape.fft + 2);
    for (int band = 0; band < bands; ++band) {
        float* const copy = scratch + band * (shape.fft + 2);
        std::copy_n(out->entries[kSetA][band], shape.fft + 2, copy);
        inverse_transform(shape, &up->fft, copy, work);
        overlap_add(shape, copy, up->overlap[0][band]);
        emit_band(*up, up->overlap[0][band], out->entries[kTimeFrames][band]);
    }
}

void AudioVqeVoiceMultipleOut(VqeUpInstance* up, VqeFreqData* out, float* scratch)
{
    const FrameShape shape = shape_of(*up);
    float* const work = scratch + shape.fft + 2;
    for (int channel = 1; channel < up->outputs; ++channel) {
        for (int band = 0; band < band_count(*up); ++band) {
            std::copy_n(out->entries[kSetA + channel][band], shape.fft, scratch);
            scratch[shape.fft] = scratch[shape.fft + 1] = 0.0f;  // the Nyquist bin stays out
            AudioVqeVoiceCommonIFFTFloat(scratch, scratch, static_cast<int32_t>(shape.fft), work);
            overlap_add(shape, scratch, up->overlap[channel][band]);
            emit_band(*up, up->overlap[channel][band], out->entries[kTimeFrames + channel][band]);
        }
    }
}

void AudioVqeVoicePostProcess(VqeUpInstance* up, uint8_t outputs, VqeFreqData* out, float* scratch)
{
    if (band_count(*up) != kMaxBands) {
        return;
    }
    const uint32_t samples = hop(*up);
    float* const merged = scratch + up->frameLength;
    for (int channel = 0; channel < outputs; ++channel) {
        float* const* frames = out->entries[kTimeFrames + channel];
        for (int band = 0; band < kMaxBands; ++band) {
            std::copy_n(frames[band], samples, scratch + band * samples);
        }
        AudioVqeVoiceThreeBandSynthesis(&up->bands[channel], scratch, merged, static_cast<int32_t>(up->frameLength));
        std::copy_n(merged, up->frameLength, frames[0]);
    }
}

}  // extern "C"

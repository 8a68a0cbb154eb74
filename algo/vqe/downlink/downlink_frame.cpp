// The downlink's way into spectra and back.
#include <algorithm>

#include "algo/vqe/chain/short_time.h"
#include "algo/vqe/downlink/downlink.h"

namespace {

// At 48 kHz with 10 ms frames, 480 samples split into 3 bands give a hop of 160 under a window of
// 480, so each spectrum reuses 320 older samples of its band.
FrameShape shape_of(const VqeDownInstance& down)
{
    return {down.windowLength, hop(down), down.fftSize};
}

}  // namespace

extern "C" {

void AudioVqeVoiceDownRefreshStore(VqeDownInstance* down)
{
    for (float* history : down->history) {
        shift_history(shape_of(*down), history);
    }
}

// The shift must come first: it frees the last `hop` places of each history, which the new samples
// then fill. At 48 kHz the scratch holds the full-band frame, followed by the split bands.
void AudioVqeVoiceDownPreProcess(VqeDownInstance* down, const VqeIoChannels* io, VqeFreqData* in, VqeFreqData* out,
                                 float* scratch)
{
    AudioVqeVoiceDownRefreshStore(down);
    const FrameShape shape = shape_of(*down);
    const int bands = band_count(*down);
    in->bandMode = out->bandMode = bands == kMaxBands ? 1 : 0;

    const float* split = scratch;
    std::copy_n(io->slots[0], down->frameLength, scratch);
    if (bands == kMaxBands) {
        float* const bank = scratch + down->frameLength;
        AudioVqeVoiceThreeBandAnalysis(&down->bands, scratch, bank, static_cast<int32_t>(down->frameLength));
        split = bank;
    }
    // The bands lie one after another, `hop` samples each; with a single band, `split` is the
    // frame itself.
    for (int band = 0; band < bands; ++band) {
        std::copy_n(split + band * shape.hop, shape.hop, down->history[band] + shape.window - shape.hop);
    }
}

void AudioVqeVoiceDownAddWin(VqeDownInstance* down, float* spectrum, int32_t band)
{
    analyse_frame(shape_of(*down), down->history[band], &down->fft, spectrum);
}

// The scratch is laid out as frame, merged frame, spectrum copy and transform work. The inverse
// transform overwrites its input, so it gets the copy and the spectra in `out` survive.
void AudioVqeVoiceDownPostProcess(VqeDownInstance* down, VqeFreqData* out, float* scratch)
{
    const FrameShape shape = shape_of(*down);
    const int bands = band_count(*down);
    float* const frame = scratch;
    float* const merged = frame + down->frameLength;
    float* const copy = merged + down->frameLength;
    float* const work = copy + down->spectrumLength;
    for (int band = 0; band < bands; ++band) {
        std::copy_n(out->entries[kSetA][band], down->spectrumLength, copy);
        inverse_transform(shape, &down->fft, copy, work);
        overlap_add(shape, copy, down->overlap[band]);
        // Overlapping windows can add up beyond the 16-bit range, so the finished samples are
        // clamped. The unfinished part of the overlap stays as it is.
        std::transform(down->overlap[band], down->overlap[band] + shape.hop, frame + band * shape.hop,
                       [](float sample) { return std::clamp(sample, -32768.0f, 32767.0f); });
        // Only now, since the shift drops the samples just read.
        shift_overlap(shape, down->overlap[band]);
    }
    const float* result = frame;
    if (bands == kMaxBands) {
        AudioVqeVoiceThreeBandSynthesis(&down->bands, frame, merged, static_cast<int32_t>(down->frameLength));
        result = merged;
    }
    // The full-band frame goes to band 0's buffer, where the AGC and the integer conversion expect
    // it.
    std::copy_n(result, down->frameLength, out->entries[kTimeFrames][0]);
}

}  // extern "C"

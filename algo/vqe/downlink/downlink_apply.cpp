// One downlink frame, for the first and for the second loudspeaker channel.
#include <algorithm>

#include "algo/common/float/float.h"
#include "algo/vqe/chain/chain.h"
#include "algo/vqe/chain/music_vote.h"
#include "algo/vqe/downlink/downlink.h"

namespace {

// Between these probabilities the last vote is repeated.
constexpr float kMusicAbove = 0.7f;
constexpr float kVoiceBelow = 0.5f;

// What the music detector heard last, whichever instance ran it.
float g_music_probability = 0.0f;

// What the first channel leaves at the start of the scratch for the second.
struct Handover {
    float* gains[kMaxBands];
    float* spectra[kMaxBands];  // after noise reduction
};

// Both channels must call this first on a fresh carver: the second finds the first one's data only
// because the same sizes are taken in the same order. The blocks are taken, not zeroed, since
// clearing them would wipe what the first channel left. With an FFT of 512 a band has 256 gains
// and 514 spectrum floats.
Handover take_handover(const VqeDownInstance& down, Carver& memory)
{
    Handover handover{};
    for (int band = 0; band < band_count(down); ++band) {
        handover.gains[band] = memory.take<float>(down.fftSize / 2 * sizeof(float));
    }
    for (int band = 0; band < band_count(down); ++band) {
        handover.spectra[band] = memory.take<float>(down.spectrumLength * sizeof(float));
    }
    return handover;
}

// Each band gets room for a whole frame, not just a hop, because synthesis puts the merged
// full-band frame into band 0's buffer.
void take_time_frames(const VqeDownInstance& down, VqeFreqData& out, Carver& memory)
{
    for (int band = 0; band < band_count(down); ++band) {
        out.entries[kTimeFrames][band] = memory.zeroed<float>(down.frameLength);
    }
}

void vote_for_music(VqeDownInstance& down, VqeFrameStats& stats)
{
    int8_t* const flags = down.musicFlags;
    std::copy(flags + 1, flags + 9, flags);
    if (g_music_probability > kMusicAbove) {
        flags[8] = 1;
    } else if (g_music_probability < kVoiceBelow) {
        flags[8] = 0;
    }
    down.lastMusic = stats.dlMusic = mostly_music(flags) ? 1 : 0;
}

// Copies `fftSize` floats, so the last bin's two floats are left out and the rest of the input
// stays 0. The detector runs on every call, but a vote is cast only when the frame count is a
// multiple of kMusicVotePeriod; in between, `lastMusic` and the caller's `dlMusic` aren't written.
int32_t detect_music(VqeDownInstance& down, const float* spectrum, VqeFrameStats& stats, Carver& memory)
{
    float* const input = memory.zeroed<float>(kSpectrumFloats);
    std::copy_n(spectrum, down.fftSize, input);
    ++down.musicFrames;
    const int16_t result = AudioVqeMusicDetectionProcess(down.music, input, &g_music_probability);
    if (down.musicFrames % kMusicVotePeriod == 0) {
        vote_for_music(down, stats);
    }
    return result;
}

// EQ, synthesis and the level stages: from the spectra in `out` to the output slot.
int32_t shape_and_emit(VqeDownInstance& down, VqeFreqData& out, VqeIoChannels& io, Carver memory)
{
    // The carver came by value, so what is taken here doesn't move the caller's position.
    auto* const samples = memory.zeroed<int32_t>(down.frameLength);
    auto* const work = memory.rest<float>();
    auto* const int_work = memory.rest<int32_t>();
    int16_t* const result = io.slots[kVqeOutputSlot];
    const DownlinkStages& on = down.stages;
    const auto fft = static_cast<int32_t>(down.fftSize);
    const auto frame = static_cast<int32_t>(down.frameLength);

    Steps steps;
    // The EQ still works on spectra, so it has to come before synthesis.
    steps.run_if(on.eq, kEqOffset, [&] { return AudioVqeVoiceEqApply(down.eq, &out, work); });
    // Synthesis reports no code and isn't run through `steps`, so an EQ error must be caught here,
    // before the overlap buffers advance.
    if (steps.error != 0) {
        return steps.error;
    }
    AudioVqeVoiceDownPostProcess(&down, &out, work);
    steps.run_if(on.agc, kAgcOffset, [&] { return AudioVqeVoiceAgcApply(down.agc, &out, fft, work); });
    // The AGC works on float samples, the DRC and the limiter on 32-bit integers, so the frame
    // changes type between them.
    AudioVqeVoiceCommonVecCopyFloattoInt32(out.entries[kTimeFrames][0], frame, samples);
    steps.run_if(on.drc, kDrcOffset, [&] { return AudioVqeVoiceDrcApply(down.drc, &samples, int_work); });
    steps.run_if(on.limiter, kLimiterOffset,
                 [&] { return AudioVqeVoiceLimiterApply(down.limiter, &samples, &result, int_work); });
    if (steps.error != 0) {
        return steps.error;
    }
    // The limiter writes the 16-bit output itself. Without it nothing has reached the output slot
    // yet, and the samples are converted here.
    if (on.limiter == 0) {
        AudioVqeVoiceCommonVecCopyInt32toInt16(samples, frame, result);
    }
    // The gain works on the finished 16-bit samples, after the limiter or the plain conversion.
    if (down.gainSwitch == 1) {
        apply_output_gain(result, down.frameLength, down.gainPercent);
    }
    return 0;
}

}  // namespace

extern "C" {

// Runs the whole chain for the first channel and fills the handover on the way. `stats` must point
// to a record when statistics or music detection are on, as both write to it.
int32_t AudioVqeVoiceApplyOnlyDown(VqeDownInstance* down, VqeIoChannels* io, void* scratch, uint32_t scratch_bytes,
                                   VqeFrameStats* stats)
{
    if (const int32_t error = AudioVqeVoiceDownApplyCheck(down, io, scratch, scratch_bytes); error != 0) {
        return error;
    }
    FencedScratch fenced(scratch, scratch_bytes);
    Carver& memory = fenced.memory;
    const Handover handover = take_handover(*down, memory);
    auto& in = *memory.zeroed<VqeFreqData>(1);
    auto& out = *memory.zeroed<VqeFreqData>(1);
    const int bands = band_count(*down);
    for (int band = 0; band < bands; ++band) {
        // Gains of 1 are neutral, so the second channel gets defined values even when noise
        // reduction is off.
        std::fill_n(handover.gains[band], down->fftSize / 2, 1.0f);
        out.gains[band] = handover.gains[band];
        in.entries[0][band] = memory.zeroed<float>(kSpectrumFloats);
        out.entries[kSetA][band] = memory.zeroed<float>(kSpectrumFloats);
    }
    take_time_frames(*down, out, memory);

    AudioVqeVoiceDownPreProcess(down, io, &in, &out, memory.rest<float>());
    const auto frame = static_cast<int32_t>(down->frameLength);
    if (down->statsOn != 0) {
        stats->dlInRms = AudioVqeVoiceCommonCalcRMS(frame, io->slots[0]);
    }
    // The history already holds the new samples, so each band can be transformed now. The later
    // stages work on the copy in `out`.
    for (int band = 0; band < bands; ++band) {
        AudioVqeVoiceDownAddWin(down, in.entries[0][band], band);
        std::copy_n(in.entries[0][band], down->spectrumLength, out.entries[kSetA][band]);
    }
    Steps steps;
    // Detection comes before noise reduction and so hears the untouched spectrum, of band 0 only.
    steps.run_if(down->musicDetection, kDownlinkMusicOffset,
                 [&] { return detect_music(*down, out.entries[kSetA][0], *stats, memory); });
    steps.run_if(down->stages.wienerNr, kDownlinkWienerNrOffset,
                 [&] { return AudioVoicePmwfApply(down->wienerNr, nullptr, &out, 1, 0, memory.rest<void>()); });
    if (steps.error != 0) {
        return steps.error;
    }
    // Saved before the EQ, because the second channel applies its own EQ, level stages and gain to
    // these spectra.
    for (int band = 0; band < bands; ++band) {
        std::copy_n(out.entries[kSetA][band], down->spectrumLength, handover.spectra[band]);
    }
    if (const int32_t error = shape_and_emit(*down, out, *io, memory); error != 0) {
        return error;
    }
    if (down->statsOn != 0) {
        stats->dlOutRms = AudioVqeVoiceCommonCalcRMS(frame, io->slots[kVqeOutputSlot]);
    }
    return 0;
}

// Skips analysis, music detection and noise reduction and goes on from the handover with this
// instance's own EQ, overlap and level states. Its FFT size and band count must equal the first
// channel's, or the handover would be cut up differently. `io->slots[0]` is checked but its
// samples aren't read.
int32_t AudioVqeVoiceApplyOnlyDownStereo(VqeDownInstance* down, VqeIoChannels* io, void* scratch,
                                         uint32_t scratch_bytes, VqeFrameStats*)
{
    if (const int32_t error = AudioVqeVoiceDownApplyCheck(down, io, scratch, scratch_bytes); error != 0) {
        return error;
    }
    FencedScratch fenced(scratch, scratch_bytes);
    Carver& memory = fenced.memory;
    const Handover handover = take_handover(*down, memory);
    auto& out = *memory.zeroed<VqeFreqData>(1);
    // AudioVqeVoiceDownPreProcess sets this for the first channel; it isn't called here.
    out.bandMode = band_count(*down) == kMaxBands ? 1 : 0;
    for (int band = 0; band < band_count(*down); ++band) {
        out.gains[band] = handover.gains[band];
        out.entries[kSetA][band] = handover.spectra[band];
    }
    take_time_frames(*down, out, memory);
    return shape_and_emit(*down, out, *io, memory);
}

}  // extern "C"

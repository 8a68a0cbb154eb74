// One downlink frame, for the first and for the second loudspeaker channel.
#include <algorithm>

#include "algo/common/float/float.h"
#include "algo/vqe/chain/chain.h"
#include "algo/vqe/chain/music_vote.h"
#include "algo/vqe/downlink/downlink.h"

namespace {

// What the music detector heard last, whichever instance ran it.
float g_music_probability = 0.0f;

// What the first channel leaves at the start of the scratch for the second.
struct Handover {
    float* gains[kMaxBands];
    float* spectra[kMaxBands];  // after noise reduction
};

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
    if (g_music_probability > 0.7f) {
        flags[8] = 1;
    } else if (g_music_probability < 0.5f) {
        flags[8] = 0;
    }
    down.lastMusic = stats.dlMusic = mostly_music(flags) ? 1 : 0;
}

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
    auto* const samples = memory.zeroed<int32_t>(down.frameLength);
    auto* const work = reinterpret_cast<float*>(memory.next);
    auto* const int_work = reinterpret_cast<int32_t*>(memory.next);
    int16_t* const result = io.slots[kVqeOutputSlot];
    const DownlinkStages& on = down.stages;

    Steps steps;
    if (!steps.run(on.eq == 0 ? 0 : AudioVqeVoiceEqApply(down.eq, &out, work), kEqOffset)) {
        return steps.error;
    }
    AudioVqeVoiceDownPostProcess(&down, &out, work);
    const auto fft = static_cast<int32_t>(down.fftSize);
    if (!steps.run(on.agc == 0 ? 0 : AudioVqeVoiceAgcApply(down.agc, &out, fft, work), kAgcOffset)) {
        return steps.error;
    }
    AudioVqeVoiceCommonVecCopyFloattoInt32(out.entries[kTimeFrames][0], static_cast<int32_t>(down.frameLength),
                                           samples);
    if (!steps.run(on.drc == 0 ? 0 : AudioVqeVoiceDrcApply(down.drc, &samples, int_work), kDrcOffset)) {
        return steps.error;
    }
    if (on.limiter == 0) {
        AudioVqeVoiceCommonVecCopyInt32toInt16(samples, static_cast<int32_t>(down.frameLength), result);
    } else if (!steps.run(AudioVqeVoiceLimiterApply(down.limiter, &samples, &result, int_work), kLimiterOffset)) {
        return steps.error;
    }
    if (down.gainSwitch == 1) {
        apply_output_gain(result, down.frameLength, down.gainPercent);
    }
    return 0;
}

}  // namespace

extern "C" {

int32_t AudioVqeVoiceApplyOnlyDown(VqeDownInstance* down, VqeIoChannels* io, void* scratch, uint32_t scratch_bytes,
                                   VqeFrameStats* stats)
{
    if (const int32_t error = AudioVqeVoiceDownApplyCheck(down, io, scratch, scratch_bytes); error != 0) {
        return error;
    }
    Carver memory = scratch_memory(scratch);
    const Handover handover = take_handover(*down, memory);
    auto& in = *memory.zeroed<VqeFreqData>(1);
    auto& out = *memory.zeroed<VqeFreqData>(1);
    const int bands = band_count(*down);
    for (int band = 0; band < bands; ++band) {
        std::fill_n(handover.gains[band], down->fftSize / 2, 1.0f);
        out.gains[band] = handover.gains[band];
        in.entries[0][band] = memory.zeroed<float>(kSpectrumFloats);
        out.entries[kSetA][band] = memory.zeroed<float>(kSpectrumFloats);
    }
    take_time_frames(*down, out, memory);

    AudioVqeVoiceDownPreProcess(down, io, &in, &out, reinterpret_cast<float*>(memory.next));
    const auto frame = static_cast<int32_t>(down->frameLength);
    if (down->statsOn != 0) {
        stats->dlInRms = AudioVqeVoiceCommonCalcRMS(frame, io->slots[0]);
    }
    for (int band = 0; band < bands; ++band) {
        AudioVqeVoiceDownAddWin(down, in.entries[0][band], band);
        std::copy_n(in.entries[0][band], down->spectrumLength, out.entries[kSetA][band]);
    }
    Steps steps;
    if (down->musicDetection == 1 &&
        !steps.run(detect_music(*down, out.entries[kSetA][0], *stats, memory), kDownlinkMusicOffset)) {
        return steps.error;
    }
    if (down->stages.wienerNr == 1 &&
        !steps.run(AudioVoicePmwfApply(down->wienerNr, nullptr, &out, 1, 0, memory.next), kDownlinkWienerNrOffset)) {
        return steps.error;
    }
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

int32_t AudioVqeVoiceApplyOnlyDownStereo(VqeDownInstance* down, VqeIoChannels* io, void* scratch,
                                         uint32_t scratch_bytes, VqeFrameStats*)
{
    if (const int32_t error = AudioVqeVoiceDownApplyCheck(down, io, scratch, scratch_bytes); error != 0) {
        return error;
    }
    Carver memory = scratch_memory(scratch);
    const Handover handover = take_handover(*down, memory);
    auto& out = *memory.zeroed<VqeFreqData>(1);
    out.bandMode = band_count(*down) == kMaxBands ? 1 : 0;
    for (int band = 0; band < band_count(*down); ++band) {
        out.gains[band] = handover.gains[band];
        out.entries[kSetA][band] = handover.spectra[band];
    }
    take_time_frames(*down, out, memory);
    return shape_and_emit(*down, out, *io, memory);
}

}  // extern "C"

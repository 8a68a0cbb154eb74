/*
 * Carries one uplink frame from the input slots to the 16-bit output slots. plan_frame must come
 * first: it carves the frame's buffers out of scratch, and the other stages then fill and rework
 * the spectra in the UplinkFrame record. Work that must outlast a stage lies in the frame's own
 * buffers or in up.shared, while `work` is lent to one module after another. run_neural_nr has to
 * follow dereverberate, whose spectrum it may read, and precede finish_frame, which applies its
 * masks. Stages that can fail return 0 or a code, and finish_frame stops at the first failure.
 */
#include "algo/vqe/uplink/uplink_stages.h"

#include <algorithm>

#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/float.h"
#include "algo/vqe/chain/music_vote.h"

namespace {

// The microphone management reads 256 samples of each frame, also of shorter ones.
constexpr uint32_t kLeastReferenceFrame = 256;
constexpr uint32_t kNeuralInputs = 514;  // 513 bins, and one to make it even

// The array comes by reference so that the buffers land in the caller's table. Bands from count
// upwards keep what they held, which is null in a table fresh from plan_frame.
void take_spectra(Carver& memory, float* (&bands)[kMaxBands], int count)
{
    for (int band = 0; band < count; ++band) {
        bands[band] = memory.zeroed<float>(kSpectrumFloats);
    }
}

}  // namespace

UplinkFrame plan_frame(VqeUpInstance& up, VqeIoChannels& io, VqeFrameStats& stats, Carver& memory)
{
    // The three tables start zeroed, so an entry that gets no buffer below stays a null pointer.
    UplinkFrame frame = {.up = up,
                         .io = io,
                         .stats = stats,
                         .memory = memory,
                         .mics = memory.zeroed<VqeFreqData>(1),
                         .refs = memory.zeroed<VqeFreqData>(1),
                         .out = memory.zeroed<VqeFreqData>(1),
                         .neuralRe = memory.zeroed<float>(kNeuralInputs),
                         .neuralIm = memory.zeroed<float>(kNeuralInputs),
                         .dereverbed = memory.zeroed<float>(kSpectrumFloats),
                         .samples = {},
                         .micFrames = {},
                         .musicInput = nullptr,
                         .musicMode = kMusicOff,
                         .work = nullptr};
    const int bands = band_count(up);
    // samples has two places, so up.outputs must not exceed 2.
    for (int output = 0; output < up.outputs; ++output) {
        frame.samples[output] = memory.zeroed<int32_t>(up.frameLength);
    }
    for (int mic = 0; mic < up.micInputs; ++mic) {
        frame.micFrames[mic] = memory.zeroed<int16_t>(2 * up.frameLength);
    }

    // With microphone management on, the microphones to use are picked only after the transform,
    // so each input needs spectra. Otherwise the used ones do: with 4 inputs and 2 used, that is 4
    // sets against 2.
    const int mics = up.stages.micManagement == 1 ? up.micInputs : up.micsUsed;
    for (int mic = 0; mic < mics; ++mic) {
        take_spectra(memory, frame.mics->entries[mic], bands);
    }
    // The two car channels stand right behind the inputs, at entries 4 and 5 for 4 microphones,
    // even when fewer spectra were planned above and the entries between stay null.
    if (has_car_channels(up)) {
        take_spectra(memory, frame.mics->entries[up.micInputs], bands);
        take_spectra(memory, frame.mics->entries[up.micInputs + 1], bands);
    }
    for (int output = 0; output < up.outputs; ++output) {
        for (int band = 0; band < bands; ++band) {
            frame.out->entries[kTimeFrames + output][band] = memory.zeroed<float>(up.frameLength);
        }
    }
    // Each used microphone has a place in both sets, since apply_beamformer reads one or the other
    // depending on the comfort noise stage.
    for (int mic = 0; mic < up.micsUsed; ++mic) {
        take_spectra(memory, frame.out->entries[kSetA + mic], bands);
        take_spectra(memory, frame.out->entries[kSetB + mic], bands);
    }
    // A gain of 1 leaves a bin as it is, so a band that no stage writes to passes unchanged. take
    // counts bytes, where zeroed counts elements.
    for (int band = 0; band < bands; ++band) {
        frame.out->gains[band] = memory.take<float>(kSpectrumFloats * sizeof(float));
        std::fill_n(frame.out->gains[band], kSpectrumFloats, 1.0f);
    }
    // A frame of 160 samples still gets 256 floats here, and the 96 behind it are zeros until
    // something writes there.
    const uint32_t reference_frame = std::max(up.frameLength, kLeastReferenceFrame);
    frame.out->referenceFrame = memory.zeroed<float>(reference_frame);
    for (int ref = 0; ref < up.refInputs; ++ref) {
        for (int band = 0; band < bands; ++band) {
            frame.refs->entries[ref][band] = memory.zeroed<float>(reference_frame);
        }
        take_spectra(memory, frame.refs->entries[kReferenceSpectra + ref], bands);
    }
    frame.musicInput = memory.zeroed<float>(kSpectrumFloats);
    // Must stay last: work begins where the remaining scratch begins, so a buffer carved from
    // frame.memory afterwards would overlap it.
    frame.work = memory.rest<float>();
    return frame;
}

void measure_inputs(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (up.statsOn == 0) {
        return;
    }
    const auto length = static_cast<int32_t>(up.frameLength);
    for (int mic = 0; mic < up.micInputs; ++mic) {
        // The references come first in the slots and the microphones behind them: with 2
        // references, microphone 0 is in slot 2.
        frame.stats.micRms[mic] = AudioVqeVoiceCommonCalcRMS(length, frame.io.slots[up.refInputs + mic]);
    }
    for (int ref = 0; ref < up.refInputs; ++ref) {
        frame.stats.refRms[ref] = AudioVqeVoiceCommonCalcRMS(length, frame.io.slots[ref]);
    }
}

int32_t apply_dpga(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (up.stages.dpga != 1) {
        return 0;
    }
    // While management still has to choose, all inputs are treated, in their plain order. Without
    // it only the used microphones are, found through the configured map.
    const bool all = up.stages.micManagement == 1;
    return chain_code(AudioDpgaApply(up.dpga, frame.io.slots, all ? up.micInputs : up.micsUsed, up.refInputs,
                                     all ? kStraightMap : up.micMap),
                      kDpgaOffset);
}

void transform_inputs(UplinkFrame& frame)
{
    VqeUpInstance& up = frame.up;
    AudioVqeVoicePreProcess(&up, &frame.io, frame.mics, frame.out, frame.refs, frame.work);
    // Without references this entry has no buffer, and the copy would read through null;
    // referenceFrame then keeps its zeros.
    if (up.refInputs > 0) {
        std::copy_n(frame.refs->entries[0][0], hop(up), frame.out->referenceFrame);
    }
    for (int band = 0; band < band_count(up); ++band) {
        // The window wants one band of all slots side by side, while the table is ordered by slot
        // first. The two extra places are for the car channels, and slots without a buffer are
        // handed over as null.
        float* spectra[kMaxMics + 2];
        for (int slot = 0; slot < kMaxMics + 2; ++slot) {
            spectra[slot] = frame.mics->entries[slot][band];
        }
        AudioVqeVoiceAddWin(&up, spectra, band);
    }
}

int32_t watch_microphones(UplinkFrame& frame)
{
    VqeUpInstance& up = frame.up;
    if (up.stages.micManagement != 1) {
        return 0;
    }
    // The management gets 16-bit time frames beside the spectra. Only the first frameLength
    // samples of each buffer are filled here, half of what plan_frame carved.
    for (int mic = 0; mic < up.micInputs; ++mic) {
        std::copy_n(up.store->slots[mic], up.frameLength, frame.micFrames[mic]);
    }
    const int32_t code =
        AudioVqeMcApply(up.micManagement, frame.mics, frame.refs, frame.micFrames, &frame.stats, frame.work);
    // The spectra are rearranged by the map only after the management succeeded; on failure they
    // stay where they were and the code goes up with this stage's offset.
    if (code == 0) {
        AudioVqeVoiceCopySpectrumByMap(&up, frame.mics, frame.work);
    }
    return chain_code(code, kMicManagementOffset);
}

void choose_music_mode(UplinkFrame& frame)
{
    // A reference into the instance, not a copy: switching the stage off below lasts beyond this
    // frame, until something sets it again. It also makes shape_spectra skip the detector.
    uint32_t& on = frame.up.stages.musicDetection;
    frame.musicMode = on == 1 ? music_detection_mode(frame.up.music) : kMusicOff;
    if (frame.musicMode != kMusicBeforeNr && frame.musicMode != kMusicAfterNr) {
        on = 0;
        frame.musicMode = kMusicOff;
    }
}

// Copies fftSize + 2 floats per band, which are fftSize / 2 + 1 complex bins: 1026 floats or 513
// bins for 1024 points. The source may be frame.out itself, as long as the two ranges of entries
// don't overlap.
void copy_spectra(const UplinkFrame& frame, const VqeFreqData& from, int first_from, int first_to)
{
    for (int mic = 0; mic < frame.up.micsUsed; ++mic) {
        for (int band = 0; band < band_count(frame.up); ++band) {
            std::copy_n(from.entries[first_from + mic][band], frame.up.fftSize + 2,
                        frame.out->entries[first_to + mic][band]);
        }
    }
}

// Takes a copy of band 0, because the detector runs only late in shape_spectra, when the spectrum
// in frame.out may have been changed by the stages between.
void keep_music_input(UplinkFrame& frame, int entry)
{
    std::copy_n(frame.out->entries[entry][0], frame.up.fftSize + 2, frame.musicInput);
}

int32_t dereverberate(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (up.stages.dereverb != 1) {
        return 0;
    }
    return chain_code(AudioVqeVoiceWpeDrbApply(up.dereverb, frame.out, up.micsUsed, up.stages.comfortNoise,
                                               frame.dereverbed, static_cast<int32_t>(up.fftSize / 2 + 1), frame.work),
                      kDereverbOffset);
}

int32_t reduce_stationary_noise(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    if (up.stages.wienerNr != 1) {
        return 0;
    }
    return chain_code(AudioVoicePmwfApply(up.wienerNr, nullptr, frame.out, up.micsUsed,
                                          static_cast<uint16_t>(up.stages.comfortNoise), frame.work),
                      kWienerNrOffset);
}

void run_neural_nr(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    VqeSharedFloatArea& shared = *up.shared;
    const uint32_t half = up.fftSize / 2;
    // Ones in the mask mean no attenuation to whoever reads it. maskRe and maskIm are left alone,
    // since shape_spectra applies them only with this stage on.
    if (up.stages.neuralNr != 1) {
        std::fill_n(shared.mask, half + 1, 1.0f);
        return;
    }
    // The network knows the 513 bins of a 1024-point frame; a bin of a shorter
    // one takes the places of two.
    const float* spectrum = up.stages.dereverb == 1 ? frame.dereverbed : frame.mics->entries[0][0];
    // For 1024 points half is 512 and each bin takes one place. For 512 points half is 256 and
    // places is 2, so bin 3 fills places 6 and 7. half must divide 512, or places at the end stay
    // unfilled.
    const uint32_t places = 512 / half;
    for (uint32_t bin = 0; bin < half; ++bin) {
        std::fill_n(frame.neuralRe + places * bin, places, spectrum[2 * bin]);
        std::fill_n(frame.neuralIm + places * bin, places, spectrum[2 * bin + 1]);
    }
    // The last bin has no pair to spread over and goes to place 512 for each frame size. Place 513
    // keeps the zero from plan_frame.
    frame.neuralRe[512] = spectrum[2 * half];
    frame.neuralIm[512] = spectrum[2 * half + 1];
    AudioVqeVoiceAiNrV2Apply(up.neuralNr, frame.neuralRe, frame.neuralIm, shared.maskRe, shared.maskIm, shared.mask,
                             frame.work);
}

namespace {

int32_t apply_beamformer(UplinkFrame& frame)
{
    // It asks for as many microphones as its steering table has, and refuses null.
    float* inputs[8] = {};
    // Only band 0 is steered, from set B with comfort noise on and from set A without. inputs has
    // eight places, which bounds micsUsed.
    const int set = frame.up.stages.comfortNoise == 1 ? kSetB : kSetA;
    for (int mic = 0; mic < frame.up.micsUsed; ++mic) {
        inputs[mic] = frame.out->entries[set + mic][0];
    }
    return AudioBeamformApply(frame.up.beamformer, inputs, frame.out->gains[0], frame.up.outputs, frame.work);
}

int32_t apply_comfort_noise(UplinkFrame& frame)
{
    // The comfort noise is told that noise reduction is on if either reducer is: 1 | 0 gives 1.
    const UplinkStages& on = frame.up.stages;
    return AudioVqeVoiceFmpApply(frame.up.comfortNoise, frame.out, frame.up.outputs,
                                 static_cast<int32_t>(on.echoCanceller),
                                 static_cast<int32_t>(on.wienerNr | on.multimicNr), nullptr, frame.work, 0, 1);
}

int32_t detect_music(UplinkFrame& frame, float* probability)
{
    MusicVotes& votes = frame.up.votes;
    ++votes.frames;
    const int16_t result = AudioVqeMusicDetectionProcess(frame.up.music, frame.musicInput, probability);
    votes.probability = *probability;
    // The detector runs on each call, but the vote is taken only when the count reaches a multiple
    // of the period. In between, stats.ulMusic isn't written here.
    if (votes.frames % kMusicVotePeriod == 0) {
        frame.stats.ulMusic = vote_for_music(votes, votes.probability, frame.musicMode);
    }
    return result;
}

int32_t shape_spectra(UplinkFrame& frame, float* probability)
{
    VqeUpInstance& up = frame.up;
    const UplinkStages& on = up.stages;
    Steps steps;
    steps.run_if(on.multimicNr, kMultimicNrOffset,
                 [&] { return AudioVoiceMmhfApply(up.multimicNr, up.shared, frame.out, up.micsUsed, frame.work); });
    steps.run_if(on.beamformer, kBeamformerOffset, [&] { return apply_beamformer(frame); });
    steps.run_if(on.comfortNoise, kComfortNoiseOffset, [&] { return apply_comfort_noise(frame); });
    // Plain statements follow that run_if doesn't guard, so an error has to leave here.
    if (steps.error != 0) {
        return steps.error;
    }
    // In this mode the detector hears the first microphone of set A as the stages above left it;
    // in the other mode it hears what keep_music_input stored earlier.
    if (frame.musicMode == kMusicAfterNr) {
        keep_music_input(frame, kSetA);
    }
    steps.run_if(on.musicDetection, kMusicOffset, [&] { return detect_music(frame, probability); });
    if (steps.error != 0) {
        return steps.error;
    }
    // With the detector off, the probability is that of its last run. musicDetected carries the
    // stage's switch and not a verdict, so a reader needs it to know whether the probability is
    // current.
    up.shared->musicProbability = up.votes.probability;
    up.shared->musicDetected = on.musicDetection;
    if (on.neuralNr == 1) {
        AudioVqeVoiceAiNrV2GainApply(static_cast<int32_t>(up.fftSize), frame.out, up.shared->maskRe, up.shared->maskIm);
    }
    steps.run_if(on.eq, kEqOffset, [&] { return AudioVqeVoiceEqApply(up.eq, frame.out, frame.work); });
    return steps.error;
}

void synthesise(UplinkFrame& frame)
{
    // The calls build on each other's results in frame.out, and control_levels then expects
    // finished samples in band 0 of the time frames.
    VqeUpInstance& up = frame.up;
    AudioVqeVoiceFreqToTime(&up, frame.out, frame.work);
    AudioVqeVoiceMultipleOut(&up, frame.out, frame.work);
    AudioVqeVoicePostProcess(&up, up.outputs, frame.out, frame.work);
}

int32_t control_levels(UplinkFrame& frame)
{
    const VqeUpInstance& up = frame.up;
    const UplinkStages& on = up.stages;
    const auto length = static_cast<int32_t>(up.frameLength);
    // The same scratch seen as integers: the gain control works on floats, the two stages after it
    // on 32-bit samples.
    auto* const work = reinterpret_cast<int32_t*>(frame.work);
    const auto fft = static_cast<int32_t>(up.fftSize);
    Steps steps;
    steps.run_if(on.agc, kAgcOffset, [&] { return AudioVqeVoiceAgcApply(up.agc, frame.out, fft, frame.work); });
    int16_t* const* const results = frame.io.slots + kVqeOutputSlot;
    for (int output = 0; output < up.outputs; ++output) {
        AudioVqeVoiceCommonVecCopyFloattoInt32(frame.out->entries[kTimeFrames + output][0], length,
                                               frame.samples[output]);
    }
    steps.run_if(on.drc, kDrcOffset, [&] { return AudioVqeVoiceDrcApply(up.drc, frame.samples, work); });
    steps.run_if(on.limiter, kLimiterOffset,
                 [&] { return AudioVqeVoiceLimiterApply(up.limiter, frame.samples, results, work); });
    // The limiter was given the output slots and fills them itself. Copying the samples after it
    // would overwrite its result.
    if (steps.error != 0 || on.limiter == 1) {
        return steps.error;
    }
    for (int output = 0; output < up.outputs; ++output) {
        AudioVqeVoiceCommonVecCopyInt32toInt16(frame.samples[output], length, results[output]);
    }
    return 0;
}

}  // namespace

int32_t finish_frame(UplinkFrame& frame, float* probability)
{
    VqeUpInstance& up = frame.up;
    if (const int32_t error = shape_spectra(frame, probability); error != 0) {
        return error;
    }
    synthesise(frame);
    if (const int32_t error = control_levels(frame); error != 0) {
        return error;
    }
    for (int output = 0; output < up.outputs; ++output) {
        int16_t* const result = frame.io.slots[kVqeOutputSlot + output];
        // The gain comes before the measurement, so outRms tells the level that is really
        // delivered.
        apply_output_gain(result, up.frameLength, up.outputGainPercent);
        if (up.statsOn != 0) {
            frame.stats.outRms[output] = AudioVqeVoiceCommonCalcRMS(static_cast<int32_t>(up.frameLength), result);
        }
    }
    // These levels are read whether or not the gain control ran in this frame, so statistics need
    // up.agc to be in place.
    if (up.statsOn != 0) {
        frame.stats.agcLevel[0] = fix::to_int32(up.agc->channels[0]->backgroundDb);
        frame.stats.agcLevel[1] = fix::to_int32(up.agc->channels[0]->speechLevelDb);
    }
    // Counts completed frames only, since an error above returns before it.
    ++up.frameCounter;
    return 0;
}

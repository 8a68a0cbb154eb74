/*
 * Replaces dereverberation, the neural and Wiener noise reducers and music detection. Set-up and
 * apply calls go into the shared record and return the planted results. Spectra are lowered by the
 * Wiener reducer in place and by the dereverberation in its own output, while the neural one
 * leaves its mark in the mask.
 */
#include <algorithm>

#include "algo/nr_float/dereverb/wpe.h"
#include "algo/nr_float/music/music_detection.h"
#include "algo/nr_float/neural/neural_nr.h"
#include "algo/nr_float/wiener/wiener_nr.h"
#include "algo/vqe/fake_modules/fake_modules.h"

// Lives in the memory handed to the create call, so it must fit in the 64 bytes that the size
// function asks for.
struct MusicDetectionState {
    int32_t mode;
};

extern "C" {

int32_t AudioVqeWpeDrbGetSize(uint32_t* size, int32_t)
{
    return take_size(size);
}
int32_t AudioVqeWpeDrbInit(WpeDrbState*, int32_t, int32_t, int32_t)
{
    return 0;
}
int32_t AudioVqeWpeDrbSetParams(WpeDrbState*, const WpeDrbParams*, int32_t)
{
    return answer("set dereverberation");
}
int32_t AudioVqeVoiceWpeDrbApply(WpeDrbState*, const VqeFreqData* data, int32_t mics, uint32_t set, float* out,
                                 int32_t bins, float*)
{
    // Only the first microphone is put out. halve() touches 1026 floats whatever `bins` is, so
    // `out` must have room for 513 bins.
    std::copy_n(data->entries[set == 0 ? kSetA : kSetB][0], 2 * bins, out);
    halve(out);
    return answer("dereverberation", hear(data->entries + (set == 0 ? kSetA : kSetB), mics));
}

int32_t AudioVqeVoiceAiNrV2GetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVqeVoiceAiNrV2Init(AiNrV2State*)
{
    return 0;
}
int32_t AudioVqeVoiceAiNrV2SetParam(AiNrV2State*, const float*)
{
    return answer("set neural noise reducer");
}
int32_t AudioVqeVoiceAiNrV2Apply(AiNrV2State*, const float* re, const float* im, float*, float*, float* mask, float*)
{
    std::vector<std::complex<double>> bins;
    // Reads 513 bins for short frames too, so both arrays must be filled to that length.
    for (int bin = 0; bin <= 512; ++bin) {
        bins.emplace_back(re[bin], im[bin]);
    }
    // A mark that the multi-microphone noise reducer's record shows again.
    mask[0] = 0.25f;
    return answer("neural noise reducer", hear(bins));
}
int32_t AudioVqeVoiceAiNrV2GainApply(int32_t, VqeFreqData* data, float*, float*)
{
    return answer("neural gains", hear(data->entries[kSetA][0]));
}

int32_t AudioVoicePmwfGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVoicePmwfInit(PmwfState*, uint8_t, uint32_t, int16_t)
{
    return 0;
}
int32_t AudioVoicePmwfSetParams(PmwfState*, const PmwfParams*)
{
    return answer("set noise reducer");
}
int32_t AudioVoicePmwfApply(PmwfState*, const void*, VqeFreqData* data, uint16_t mics, uint16_t set, void*)
{
    // Called before the halving, so a test sees the spectra as the chain passed them.
    if (fake.on_wiener_nr) {
        fake.on_wiener_nr(*data);
    }
    // Without a second set, only the first is described, as hear() would otherwise add "nothing"
    // for each microphone.
    const bool uplink = data->entries[kSetB][0] != nullptr;
    const std::string heard =
        text(hear(data->entries, mics), uplink ? text(" / ", hear(data->entries + kSetB, mics)) : "", ", set ", set,
             data->bandMode == 1 ? ", three bands" : "");
    halve_set_a(data, mics);
    return answer("noise reducer", heard);
}

uint32_t AudioVqeMusicDetectionSize()
{
    return kFakeStateBytes;
}
int32_t AudioVqeMusicDetectionCreate(MusicDetectionState** handle, void* memory, uint32_t)
{
    *handle = static_cast<MusicDetectionState*>(memory);
    return 0;
}
int16_t AudioVqeMusicDetectionCheck(const MusicDetectionParams*)
{
    // Reads the planted result directly and not through answer(), so this check can fail but does
    // not appear among the calls.
    return static_cast<int16_t>(fake.results["check music detection"]);
}
int16_t AudioVqeMusicDetectionInit(MusicDetectionState*)
{
    return 0;
}
int16_t AudioVqeMusicDetectionSetParams(MusicDetectionState* state, const MusicDetectionParams* params, const float*)
{
    // Kept because music_detection_mode() reads it back from the state.
    state->mode = params->mode;
    return static_cast<int16_t>(answer("set music detection"));
}
int16_t AudioVqeMusicDetectionProcess(MusicDetectionState*, const float* spectrum, float* probability)
{
    *probability = fake.music_probability;
    return static_cast<int16_t>(answer("music detection", hear(spectrum)));
}

}  // extern "C"

int32_t music_detection_mode(const MusicDetectionState* state)
{
    return state->mode;
}

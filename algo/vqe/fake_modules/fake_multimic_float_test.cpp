/*
 * Replaces the beamformer and the multi-microphone noise reducer. Both record the spectra they are
 * given, but only the noise reducer lowers them, so a module that runs after it hears 6 dB less
 * while the beamformer leaves no trace in the levels.
 */
#include <algorithm>

#include "algo/multimic_float/beamformer/beamformer.h"
#include "algo/multimic_float/reducer/multimic_nr.h"
#include "algo/vqe/fake_modules/fake_modules.h"

extern "C" {

int32_t AudioBeamformGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioBeamformInit(BeamformState*, int32_t)
{
    return 0;
}
int32_t AudioBeamformSetParams(BeamformState*, const BeamformParams*, const float*)
{
    return answer("set beamformer");
}
int32_t AudioBeamformApply(BeamformState*, float* const* spectra, float*, int32_t, float*)
{
    return answer("beamformer", hear(spectra[0]), " ", hear(spectra[1]));
}

int32_t AudioVoiceMmhfGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVoiceMmhfInit(MmhfFloatState*, uint8_t, int32_t, int32_t, uint16_t)
{
    return 0;
}
int32_t AudioVoiceMmhfSetParams(MmhfFloatState*, const MmhfFloatParams*, uint32_t)
{
    return answer("set multi-microphone noise reducer");
}
int32_t AudioVoiceMmhfApply(MmhfFloatState*, VqeSharedFloatArea* shared, VqeFreqData* data, uint16_t mics, float*)
{
    // The text must be built before set A is halved. It also shows the shared area, through which
    // the dereverberated spectrum and the mask of other modules arrive.
    const std::string heard =
        text(hear(data->entries, mics), ", dereverberated ", hear(shared->dereverbSpectrum),
             shared->useDereverb == 1 ? " wanted" : "", ", set ", shared->useSetB, ", mask ", shared->mask[0]);
    halve_set_a(data, mics);
    return answer("multi-microphone noise reducer", heard);
}

}  // extern "C"

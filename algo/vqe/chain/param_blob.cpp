/*
 * Reads, edits and checks the parameter blob of the chains. The caller's struct and ParamBlob are
 * two views of the same bytes, so fields are copied out, and copied back after a change. The two
 * header checks only read; they return the code of the first failure, or 0. Their order matters,
 * since later tests build on ranges that earlier ones have established.
 */
#include "algo/vqe/chain/param_blob.h"

#include <cstring>

#include "algo/common/checks.h"
#include "algo/vqe/chain/chain.h"

namespace {

// Ties each network to the stages that can't run without it. A 0 means that the direction has no
// such stage, so switching off there changes nothing and reports nothing.
constexpr struct {
    void* VqeBinParams::*weights;
    uint16_t uplink, downlink;  // the bits that enable what needs them
} kNetworks[] = {{&VqeBinParams::musicDetection, kUpMusicDetection, kDownMusicDetection},
                 {&VqeBinParams::noiseReduction, kUpNeuralNr, 0},
                 {&VqeBinParams::residualEcho, kUpNeuralResidualEcho, 0}};

// Each channel's nibble names the input it takes. With two inputs, 0 and 1 pass and 2 fails. Two
// channels may name the same input, and nibbles beyond `channels` are not looked at.
bool map_names_inputs(uint32_t map, int channels, int inputs, uint32_t highest)
{
    for (int channel = 0; channel < channels; ++channel) {
        const uint32_t input = map_nibble(map, channel);
        if (input > highest || input >= static_cast<uint32_t>(inputs)) {
            return false;
        }
    }
    return true;
}

// Scene 0 goes with any number of outputs, the other known scenes with one only.
bool scene_fits(int scene, int outputs)
{
    switch (scene) {
        case 0:
            return true;
        case 1:
        case 2:
        case 3:
        case 7:
            return outputs == 1;
        default:
            return false;
    }
}

}  // namespace

// Copying the bytes avoids reading the caller's struct through a pointer to another type.
ParamBlob read_param_blob(const VqeVoiceParams* params)
{
    ParamBlob blob;
    std::memcpy(&blob, params, sizeof(blob));
    return blob;
}

// Answers true only if a bit was really on, so a second call with the same network answers false.
bool switch_off_stages_with(void* VqeBinParams::*weights, bool is_uplink, VqeVoiceParams* params)
{
    ParamBlob blob = read_param_blob(params);
    uint16_t were_on = 0;
    const auto switch_off = [&were_on](uint16_t& enable, uint16_t bits) {
        // Must come before the clearing, which would lose the answer. With 0110 enabled and 0100
        // to go, were_on gets 0100 and 0010 stays enabled.
        were_on |= enable & bits;
        enable &= ~bits;
    };
    for (const auto& network : kNetworks) {
        if (network.weights == weights && is_uplink) {
            switch_off(blob.uplinkEnable, network.uplink);
        } else if (network.weights == weights) {
            switch_off(blob.downlinkEnable[0], network.downlink);
            switch_off(blob.downlinkEnable[1], network.downlink);
        }
    }
    std::memcpy(params, &blob, sizeof(blob));
    return were_on != 0;
}

int32_t check_uplink_header(const ParamBlob& blob)
{
    // The first link of a chain of limits: the microphones in use are held to the inputs, and the
    // outputs and echo channels to the microphones in use.
    if (blob.micInputs < 1 || blob.micInputs > kMaxMics) {
        return kVqeBadMicInputs;
    }
    if (blob.micsUsed < 1 || blob.micsUsed > blob.micInputs) {
        return kVqeBadMicsUsed;
    }
    // No references at all is allowed here; only the echo canceller, further down, insists on one.
    if (blob.refInputs > kMaxRefs) {
        return kVqeBadRefInputs;
    }
    if (blob.refsUsed > blob.refInputs) {
        return kVqeBadRefsUsed;
    }
    if (blob.aecChannels > blob.micsUsed) {
        return kVqeBadAecChannels;
    }
    if (blob.outputs < 1 || blob.outputs > 2 || blob.outputs > blob.micsUsed) {
        return kVqeBadOutputs;
    }
    if (!known_rate(blob.uplinkRate)) {
        return kVqeBadRate;
    }
    if (!scene_fits(blob.scene, blob.outputs)) {
        return kVqeBadScene;
    }
    if ((blob.uplinkEnable & kUpEchoCanceller) != 0) {
        if (blob.refsUsed == 0) {
            return kVqeAecWithoutReference;
        }
        if (blob.aecChannels == 0) {
            return kVqeAecWithoutChannel;
        }
    }
    // A stage's settings are tested only while its bit is on, so a stage that is off may carry any
    // values.
    if ((blob.uplinkEnable & kUpWienerNr) != 0 && blob.wienerNr.micsUsed > blob.micsUsed) {
        return kVqeNoiseReducerWantsMoreMics;
    }
    if ((blob.uplinkEnable & kUpMultimicNr) != 0 && blob.multimicNr.micNum > blob.micsUsed) {
        return kVqeNoiseReducerWantsMoreMics;
    }
    if ((blob.uplinkEnable & kUpMusicDetection) != 0) {
        if (const int16_t result = AudioVqeMusicDetectionCheck(&blob.music); result != 0) {
            // The offset keeps the modules' codes apart: a -1 from the detector would become -851.
            return result - kMusicOffset;
        }
    }
    // With microphone management on, all inputs count, not just those in use. With four inputs and
    // two in use, that is 4 instead of 2.
    const int levelled = (blob.uplinkEnable & kUpMicManagement) != 0 ? blob.micInputs : blob.micsUsed;
    if ((blob.uplinkEnable & kUpDpga) != 0 && levelled > kDpgaChannels) {
        return chain_code(kVqeDpgaBadChannels, kDpgaOffset);
    }
    if (blob.micMapOn > 1) {
        return kVqeBadMicMapSwitch;
    }
    if (blob.refMapOn > 1) {
        return kVqeBadRefMapSwitch;
    }
    // A map is looked at only when switched on, and by now its counts are known to be in range.
    if (blob.micMapOn == 1 && !map_names_inputs(blob.micMap, blob.micsUsed, blob.micInputs, kMaxMics - 1)) {
        return kVqeBadMicMap;
    }
    if (blob.refMapOn == 1 && !map_names_inputs(blob.refMap, blob.refsUsed, blob.refInputs, kMaxRefs - 1)) {
        return kVqeBadRefMap;
    }
    return 0;
}

// `channel` indexes downlinkEnable, so it must be 0 or 1. It matters only for music detection; the
// other tests are the same for both channels.
int32_t check_downlink_header(const ParamBlob& blob, int channel)
{
    if (!known_rate(blob.downlinkRate)) {
        return kVqeDownBadRateOrFrame;
    }
    // Comes before the test of the frame length, which takes any length but 512 to mean 16 ms.
    if (!known_fft_length(blob.downlinkFft)) {
        return kVqeDownBadFftOrOtherRate;
    }
    // The caller sizes its frames by the other description of the frame.
    if (blob.frameMs != (blob.downlinkFft == 512 ? 10 : 16)) {
        return kVqeDownBadRateOrFrame;
    }
    if (blob.uplinkRate != blob.downlinkRate) {
        return kVqeDownBadFftOrOtherRate;
    }
    // The second channel takes the first one's spectra, whatever its own bit says.
    if ((blob.downlinkEnable[0] & kDownWienerNr) != 0 && blob.downlinkWienerNr.micsUsed > 1) {
        return kVqeNoiseReducerWantsMoreMics;
    }
    // Here the channel's own bit decides, unlike for the noise reducer above.
    if ((blob.downlinkEnable[channel] & kDownMusicDetection) != 0) {
        if (const int16_t result = AudioVqeMusicDetectionCheck(&blob.downlinkMusic); result != 0) {
            return result - kDownlinkMusicOffset;
        }
    }
    return 0;
}

#include "algo/vqe/chain/param_blob.h"

#include <cstring>

#include "algo/common/checks.h"
#include "algo/vqe/chain/chain.h"

namespace {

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

ParamBlob read_param_blob(const VqeVoiceParams* params)
{
    ParamBlob blob;
    std::memcpy(&blob, params, sizeof(blob));
    return blob;
}

int32_t check_uplink_header(const ParamBlob& blob)
{
    if (blob.micInputs < 1 || blob.micInputs > kMaxMics) {
        return -22;
    }
    if (blob.micsUsed < 1 || blob.micsUsed > blob.micInputs) {
        return -23;
    }
    if (blob.refInputs > kMaxRefs) {
        return -24;
    }
    if (blob.refsUsed > blob.refInputs) {
        return -25;
    }
    if (blob.aecChannels > blob.micsUsed) {
        return -26;
    }
    if (blob.outputs < 1 || blob.outputs > 2 || blob.outputs > blob.micsUsed) {
        return -27;
    }
    if (!known_rate(blob.uplinkRate)) {
        return -29;
    }
    if (!scene_fits(blob.scene, blob.outputs)) {
        return -28;
    }
    if ((blob.uplinkEnable & kUpEchoCanceller) != 0) {
        if (blob.refsUsed == 0) {
            return -44;
        }
        if (blob.aecChannels == 0) {
            return -45;
        }
    }
    constexpr int kWienerNrMics = 12;  // the word that counts the microphones
    if ((blob.uplinkEnable & kUpWienerNr) != 0 && blob.wienerNr.words[kWienerNrMics] > blob.micsUsed) {
        return -46;
    }
    if ((blob.uplinkEnable & kUpMusicDetection) != 0) {
        if (const int16_t result = AudioVqeMusicDetectionCheck(&blob.music); result != 0) {
            return result - kMusicOffset;
        }
    }
    if (blob.micMapOn > 1) {
        return -30;
    }
    if (blob.refMapOn > 1) {
        return -31;
    }
    if (blob.micMapOn == 1 && !map_names_inputs(blob.micMap, blob.micsUsed, blob.micInputs, kMaxMics - 1)) {
        return -32;
    }
    if (blob.refMapOn == 1 && !map_names_inputs(blob.refMap, blob.refsUsed, blob.refInputs, kMaxRefs - 1)) {
        return -33;
    }
    return 0;
}

int32_t check_downlink_header(const ParamBlob& blob, int channel)
{
    if (!known_rate(blob.downlinkRate)) {
        return -83;
    }
    if (blob.downlinkFft != 512 && blob.downlinkFft != 1024) {
        return -84;
    }
    // The caller sizes its frames by the other description of the frame.
    if (blob.frameMs != (blob.downlinkFft == 512 ? 10 : 16)) {
        return -83;
    }
    if (blob.uplinkRate != blob.downlinkRate) {
        return -84;
    }
    if ((blob.downlinkEnable[channel] & kDownMusicDetection) != 0) {
        if (const int16_t result = AudioVqeMusicDetectionCheck(&blob.downlinkMusic); result != 0) {
            return result - kDownlinkMusicOffset;
        }
    }
    return 0;
}

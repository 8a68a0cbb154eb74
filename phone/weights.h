// Stand-ins for the weights of the networks, which a real phone brings trained.
// They have the true layouts and leave the sound as it is.
#pragma once

#include <vector>

namespace example_phone {

// voip_nnnr.prm: the mask is 1 everywhere. All zeros would mute the uplink.
std::vector<float> neutral_noise_reduction_weights();

// voip_md.prm: the same answer whatever is heard, voice (0.007) or music (0.993).
std::vector<float> music_detection_weights(bool always_music = false);

// voip_aires.prm: the network asks for no suppression.
std::vector<float> neutral_residual_echo_weights();

}  // namespace example_phone

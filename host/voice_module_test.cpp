/*
 * Plays a short call twice on a temporary copy of the example phone and expects the library to be
 * gone from the process each time.
 */
#include "host/voice_module.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <vector>

namespace {

// Built without libphone.so, as a phone's audio layer is: what the library
// leaves behind would otherwise hide in there.
TEST(VoiceLibrary, LeavesTheProcessAfterACall)
{
    const std::filesystem::path root = testing::TempDir() + "talkwell-host-test";
    std::filesystem::copy(EXAMPLE_PHONE, root,
                          std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
    setenv("TALKWELL_PHONE_ROOT", root.c_str(), 1);
    for (int call = 0; call < 2; ++call) {
        {
            // The block ends the directions first and the library last, in reverse order of their
            // construction, before the check below.
            const VoiceLibrary library(LIBRARY);
            Direction uplink(library, "module_voip_tx", 16000, kDeviceHandsfree);
            Direction downlink(library, "module_voip_rx", 16000, kDeviceHandsfree);
            // 20 ms at 16000 Hz are 320 frames; the uplink's microphones and output have four
            // channels.
            std::vector<int16_t> far_end(320), loudspeaker(320), microphones(4 * 320), sent(4 * 320);
            far_end[0] = 10000;  // a click in every buffer
            for (int i = 0; i < 50; ++i) {
                downlink.process(far_end.data(), nullptr, loudspeaker.data());
                uplink.process(microphones.data(), loudspeaker.data(), sent.data());
            }
            EXPECT_NE(loudspeaker, std::vector<int16_t>(320));
        }
        // RTLD_NOLOAD loads nothing and answers null unless the library is still in the process.
        EXPECT_EQ(dlopen(LIBRARY, RTLD_NOW | RTLD_NOLOAD), nullptr);
    }
    std::filesystem::remove_all(root);
}

}  // namespace

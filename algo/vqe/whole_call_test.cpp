// A fixed call through the float chains gives the same bits on every processor.
// A checksum changes only with the sound: when that is meant, take the new one.
#include <gtest/gtest.h>

#include "algo/common/test_tools.h"
#include "algo/vqe/call_fixture.h"

namespace {

// Folds one block of samples into a running hash by xor and multiply, a whole 16-bit sample at a
// time. The caller passes the last result back in as `sum`, so the order of samples and blocks
// counts as well as their values. The multiplication wraps modulo 2^32.
uint32_t checksum(uint32_t sum, const std::vector<int16_t>& samples)
{
    for (const int16_t sample : samples) {
        // The cast stops sign extension: -1 enters as 0x0000FFFF, not as 0xFFFFFFFF.
        sum = (sum ^ static_cast<uint16_t>(sample)) * 16777619;
    }
    return sum;
}

uint32_t run_call(const Blob& blob, bool up)
{
    const ParamBlob fields = read_param_blob(&blob.params);
    // Samples per frame: 16000 Hz and 16 ms give 16000 / 1000 * 16 = 256. The downlink uses the
    // uplink's rate too.
    const auto frame = static_cast<size_t>(fields.uplinkRate / 1000 * fields.frameMs);
    const int inputs = up ? fields.refInputs + fields.micInputs : 1;
    const int outputs = up ? fields.outputs : 1 + fields.stereo;
    Direction direction = up ? Direction::uplink() : Direction::downlink();
    EXPECT_EQ(up ? direction.init_up(blob) : direction.init_down(blob), 0);
    std::vector<Talker> talkers;
    // All twelve slots get a buffer before the first frame, though only the first `inputs` of them
    // are filled with speech.
    for (int slot = 0; slot < 12; ++slot) {
        direction.frame(slot, frame);
        talkers.emplace_back(slot + 1);
    }
    uint32_t sum = 2166136261;
    for (int i = 0; i < 200; ++i) {
        for (int slot = 0; slot < inputs; ++slot) {
            talkers[slot].speak(direction.frames[slot], fields.uplinkRate);
        }
        EXPECT_EQ(up ? direction.apply_up() : direction.apply_down(), 0);
        // Outputs are folded in frame by frame, so two outputs that changed places would also
        // change the sum.
        for (int output = 0; output < outputs; ++output) {
            sum = checksum(sum, direction.frames[kVqeOutputSlot + output]);
        }
    }
    return sum;
}

TEST(WholeCall, GivesTheSameBitsEverywhere)
{
    constexpr uint16_t kLevels = kUpDpga | kUpEq | kUpAgc | kUpDrc | kUpLimiter;
    // Two microphones, changed over, and two loudspeakers that are not set alike.
    const auto two_of_each = [](int32_t rate) {
        Blob blob = shaping_blob(rate)
                        .set(&ParamBlob::uplinkEnable, uint16_t{kLevels | kUpMicManagement})
                        .set(&ParamBlob::stereo, uint16_t{1});
        blob.set(&ParamBlob::micInputs, 2).set(&ParamBlob::micsUsed, 2).set(&ParamBlob::outputs, 2);
        // Only the second loudspeaker's equaliser is altered, so its path has to differ from the
        // first one's.
        blob.fields.downlink[1].eq.gainsDb[7] = -9;
        return blob.set(&ParamBlob::micMapOn, 1).set(&ParamBlob::micMap, 0x01);
    };
    const struct {
        const char* name;
        Blob blob;
        uint32_t up;
        uint32_t down;
    } calls[] = {
        {"plain, 16 ms", plain_blob(), 2339284187, 1195585675},
        {"plain, 10 ms", plain_blob(16000, 10), 89313034, 1947681124},
        {"plain, 48 kHz", plain_blob(48000), 2800463771, 729963272},
        {"levels, 16 kHz", shaping_blob().set(&ParamBlob::uplinkEnable, kLevels), 2284533510, 2453212114},
        {"levels, 48 kHz", shaping_blob(48000).set(&ParamBlob::uplinkEnable, kLevels), 2177194898, 633111930},
        {"two of each, 16 kHz", two_of_each(16000), 678839390, 228424356},
        {"two of each, 48 kHz", two_of_each(48000), 742796754, 1031628216},
    };
    for (const auto& call : calls) {
        // Each direction runs from a fresh `Direction`, so the uplink leaves nothing behind for
        // the downlink.
        EXPECT_EQ(run_call(call.blob, true), call.up) << call.name;
        EXPECT_EQ(run_call(call.blob, false), call.down) << call.name;
    }
}

}  // namespace

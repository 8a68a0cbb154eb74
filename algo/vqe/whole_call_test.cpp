// A fixed call through the float chains gives the same bits on every processor.
// A checksum changes only with the sound: when that is meant, take the new one.
#include <gtest/gtest.h>

#include "algo/common/test_tools.h"
#include "algo/vqe/call_fixture.h"

namespace {

uint32_t checksum(uint32_t sum, const std::vector<int16_t>& samples)
{
    for (const int16_t sample : samples) {
        sum = (sum ^ static_cast<uint16_t>(sample)) * 16777619;
    }
    return sum;
}

uint32_t run_call(const Blob& blob, bool up)
{
    const ParamBlob fields = read_param_blob(&blob.params);
    const auto frame = static_cast<size_t>(fields.uplinkRate / 1000 * fields.frameMs);
    Direction direction = up ? Direction::uplink() : Direction::downlink();
    EXPECT_EQ(up ? direction.init_up(blob) : direction.init_down(blob), 0);
    for (const int slot : {0, 1, kVqeOutputSlot}) {
        direction.frame(slot, frame);
    }
    Talker far(1);
    Talker near(2);
    uint32_t sum = 2166136261;
    for (int i = 0; i < 200; ++i) {
        far.speak(direction.frames[0], fields.uplinkRate);
        near.speak(direction.frames[1], fields.uplinkRate);
        EXPECT_EQ(up ? direction.apply_up() : direction.apply_down(), 0);
        sum = checksum(sum, direction.frames[kVqeOutputSlot]);
    }
    return sum;
}

TEST(WholeCall, GivesTheSameBitsEverywhere)
{
    constexpr uint16_t kLevels = kUpDpga | kUpEq | kUpAgc | kUpDrc | kUpLimiter;
    const struct {
        const char* name;
        Blob blob;
        uint32_t up;
        uint32_t down;
    } calls[] = {
        {"plain, 16 ms", plain_blob(), 2339284187, 1195585675},
        {"plain, 10 ms", plain_blob(16000, 10), 89313034, 1947681124},
        {"plain, 48 kHz", plain_blob(48000), 2800463771, 729963272},
        {"levels, 16 kHz", shaping_blob().set(0, kLevels), 2284533510, 2845183705},
        {"levels, 48 kHz", shaping_blob(48000).set(0, kLevels), 2177194898, 1795339645},
    };
    for (const auto& call : calls) {
        EXPECT_EQ(run_call(call.blob, true), call.up) << call.name;
        EXPECT_EQ(run_call(call.blob, false), call.down) << call.name;
    }
}

}  // namespace

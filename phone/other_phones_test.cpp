// Sets as other phones have them, and phones that lack a file: the call is enhanced all the same.
#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "algo/chain_fixed/test_chain.h"
#include "phone/test_phone_call.h"
#include "phone/test_scene.h"

namespace {

using example_phone::Call, example_phone::Device, example_phone::kDevices, example_phone::Scene;

// The positions follow the order of `kDevices`; if that order changes, these have to change with
// it, or the table below tests other devices than it says.
const Device &kHandset = kDevices[0], &kLoudspeaker = kDevices[2], &kCar = kDevices[3];

// Starts from the ordinary handset set at 16 kHz and changes only the microphones. All four
// entries of `inputs` are copied, even for a count of three, so `slotInput` needs room for four.
void use_microphones(Call& call, uint8_t count, std::array<uint8_t, 4> inputs)
{
    AudioVoiceParams set = example_phone::handset(16000);
    change_common(set, [&](AudioCommonParam& common) {
        common.micNum = count;
        std::ranges::copy(inputs, common.slotInput);
    });
    call.replace(kNvidHandset, set);
}

// Switches modules on in addition to those of `set`, then overwrites their weights file with 100
// zeros. The file is thus still there, but its content is not what the constructor of `Call`
// wrote, and the test expects the log to say that the call goes on without it.
void need_weights(Call& call, BaseNvid id, ParamBlob set, uint16_t uplink, uint16_t downlink, const char* file)
{
    set.uplinkEnable |= uplink;
    set.downlinkEnable[0] |= downlink;
    set.music = set.downlinkMusic = {31, kMusicBeforeNr};
    call.replace(id, set);
    call.write_weights(file, std::vector<float>(100));
}

// It cancels its echo itself.
void use_car_kit(Call& call, uint8_t microphones, int32_t frame_ms)
{
    // Only 16 selects the car kit's set; another value, such as 10, takes the wired headset's.
    // `frame_ms` itself is not stored, and either set goes under the car kit's id.
    ParamBlob set = frame_ms == 16 ? example_phone::car_kit(16000) : example_phone::headset(16000);
    set.carMode = 1;
    // Clears this one bit and keeps the other uplink modules. It is why these phones are asked for
    // no more than an echo reduction above 0 dB.
    set.uplinkEnable &= ~kUpEchoCanceller;
    set.micInputs = microphones;
    // However many microphones `micInputs` announces, a single one is used, here and in the noise
    // reducer below.
    set.micsUsed = set.aecChannels = 1;
    set.wienerNr.micsUsed = 1;
    call.replace(kNvidBluetoothCar, set);
}

// Each row names a device, a change to make before dialling, the least reductions in dB and the
// weights file that the log has to mention, or null for none.
TEST(OtherPhones, AreEnhancedAsFarAsTheyCanBe)
{
    const struct {
        const char* what;
        const Device& device;
        std::function<void(Call&)> change;
        double least_echo_reduction_db, least_noise_reduction_db;
        const char* missing;
    } phones[] = {
        {"three microphones", kHandset,
         [](Call& c) {
             use_microphones(c, 3, {0, 1, 2, 0});
         },
         40, 25, nullptr},
        {"four, in another order", kHandset,
         [](Call& c) {
             use_microphones(c, 4, {0, 3, 2, 1});
         },
         40, 25, nullptr},
        {"no weights for the noise reducer", kLoudspeaker,
         [](Call& c) {
             need_weights(c, kNvidHandsfree, example_phone::loudspeaker(16000), kUpNeuralNr, 0, "voip_nnnr.prm");
         },
         40, 10, "voip_nnnr.prm"},
        {"none for the music detector", kLoudspeaker,
         [](Call& c) {
             need_weights(c, kNvidHandsfree, example_phone::loudspeaker(16000), kUpMusicDetection, kDownMusicDetection,
                          "voip_md.prm");
         },
         40, 10, "voip_md.prm"},
        {"none for the car's residual echo", kCar,
         [](Call& c) {
             need_weights(c, kNvidBluetoothCar, example_phone::car_kit(16000), kUpNeuralResidualEcho, 0,
                          "voip_aires.prm");
         },
         38, 18, "voip_aires.prm"},
        {"a car kit with one microphone", kCar, [](Call& c) { use_car_kit(c, 1, 16); }, 0, 10, nullptr},
        {"with five", kCar, [](Call& c) { use_car_kit(c, 5, 16); }, 0, 10, nullptr},
        {"with six", kCar, [](Call& c) { use_car_kit(c, 6, 16); }, 0, 10, nullptr},
        {"with short frames", kCar, [](Call& c) { use_car_kit(c, 2, 10); }, 0, 5, nullptr},
    };
    for (const auto& phone : phones) {
        SCOPED_TRACE(phone.what);
        const Scene scene(phone.device, 16000);
        // A new call for each row, so that one row's sets and files don't reach the next.
        Call call;
        phone.change(call);
        // Dialling has to succeed even with unusable weights: the set stays in force without the
        // module that needs them.
        ASSERT_TRUE(call.dial(phone.device.code, 16000));
        const signals::Signal played = call.receive(scene.far_end);
        const signals::Signal sent = call.send(scene.microphones, {scene.far_end});
        EXPECT_GT(scene.reduction_db(sent, Scene::kEcho), phone.least_echo_reduction_db);
        EXPECT_GT(scene.reduction_db(sent, Scene::kNoise), phone.least_noise_reduction_db);
        EXPECT_NEAR(scene.level_db(sent, Scene::kTalker), -25, 6);
        EXPECT_NEAR(scene.level_db(played, Scene::kEcho), -24, 5);
        // The null check must come first, as a null pointer can't be appended to a string. The
        // folder has to match `Call::kFolder`.
        EXPECT_TRUE(
            phone.missing == nullptr ||
            call.files.logged(std::string("goes on without what needs '/chip_prod/etc/audio/voip/") + phone.missing));
    }
}

}  // namespace

// Parameter blobs come from files. Whatever they say, the chains refuse them or
// run inside the memory that the caller sized by them.
//
// Byte 0 chooses the direction and the blob to start from, every three bytes
// after it change one byte of the blob. The first half of the changes comes with
// Init, the rest with SetParam. One byte left over switches more modules on, two
// also make the call longer.
//
// Slow: a run takes one input in 20.
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "algo/nr_float/neural/test_weights.h"
#include "algo/vqe/call_fixture.h"
#include "phone/sets.h"

namespace {

constexpr int kFrames = 3;
constexpr int kLongFrames = 17;  // passes the start-up of both noise reducers

void fill(std::vector<int16_t>& frame, uint32_t& seed)
{
    for (int16_t& sample : frame) {
        seed = seed * 1664525 + 1013904223;
        sample = static_cast<int16_t>(seed >> 16);
    }
}

void run_frames(Direction& direction, const VqeSysConfig& config, bool up, int frames)
{
    const size_t frame = config.msPerFrame * config.rate / 1000;
    const int inputs = up ? config.channels[0] + config.channels[2] : config.channels[3];
    const int outputs = up ? config.channels[1] : config.channels[4];
    uint32_t seed = 1;
    for (int slot = 0; slot < inputs; ++slot) {
        direction.frame(slot, frame);
    }
    for (int output = 0; output < outputs; ++output) {
        direction.frame(kVqeOutputSlot + output, frame);
    }
    for (int i = 0; i < frames; ++i) {
        for (int slot = 0; slot < inputs; ++slot) {
            fill(direction.frames[slot], seed);
        }
        up ? direction.apply_up() : direction.apply_down();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0) {
        return 0;
    }
    const bool up = (data[0] & 1) != 0;
    const int32_t rate = (data[0] & 2) != 0 ? 48000 : 16000;
    Blob blob = (data[0] & 4) != 0 ? shaping_blob(rate) : plain_blob(rate, (data[0] & 8) != 0 ? 16 : 10);
    if ((data[0] & 16) != 0) {
        ParamBlob& fields = blob.fields;
        fields.micInputs = fields.micsUsed = fields.aecChannels = fields.refInputs = fields.refsUsed = 2;
        fields.uplinkEnable |= (data[0] & 32) != 0 ? kUpDpga | kUpMicManagement : kUpDpga;
        fields.carMode = data[0] >> 6 & 1;
    }
    if (blob.fields.carMode == 1) {
        blob.fields.uplinkEnable |= kUpNeuralResidualEcho;
    } else if ((data[0] & 12) == 12) {  // the modules with short frames
        blob.fields.frameMs = 10;
        blob.fields.uplinkFft = blob.fields.downlinkFft = 512;
    }
    if ((data[0] & 128) != 0) {  // the multi-microphone reducer in the place of the Wiener filter
        ParamBlob& fields = blob.fields;
        fields.uplinkEnable = static_cast<uint16_t>((fields.uplinkEnable & ~kUpWienerNr) | kUpMultimicNr);
        fields.multimicNr = example_phone::loudspeaker(rate).multimicNr;
        fields.multimicNr.micNum = fields.micsUsed;
    }
    const size_t bytes_over = (size - 1) % 3;
    const int frames = bytes_over == 2 ? kLongFrames : kFrames;
    if (bytes_over != 0) {  // with dereverberation and the networks against noise and for music
        blob.fields.uplinkEnable |= kUpDereverb | kUpNeuralNr | kUpMusicDetection;
        blob.fields.downlinkEnable[0] |= kDownMusicDetection;
        blob.fields.dereverb = {1, 10};
        blob.fields.music = blob.fields.downlinkMusic = AUDIOVQE_MUSICDETECTION_PARAMS_TAB;
    }
    static Direction directions[] = {Direction::downlink(), Direction::uplink()};
    Direction& direction = directions[up];
    // Parameter files of their full sizes, so that the stages that want one run too.
    static std::vector<uint64_t> steering(73'728 / 8), echo(843'016 / 8);
    static std::vector<float> music = random_floats(kMusicWeightCount, 1, 0.2);
    static std::vector<float> noise = float_test::random_noise_reduction_weights();
    direction.bin = {music.data(), steering.data(), noise.data(), echo.data()};

    const size_t changes = (size - 1) / 3;
    const auto change = [&](size_t i) {
        const uint8_t* const edit = data + 1 + 3 * i;
        blob.params.bytes[(edit[0] | edit[1] << 8) % kVqeParamBytes] = edit[2];
    };
    for (size_t i = 0; i < changes / 2; ++i) {
        change(i);
    }
    VqeSysConfig config{};
    if (AudioVqeVoiceGetSysConfig(&blob.params, &config, &direction.context) != 0 ||
        (up ? direction.init_up(blob) : direction.init_down(blob)) != 0) {
        return 0;
    }
    run_frames(direction, config, up, frames);
    for (size_t i = changes / 2; i < changes; ++i) {
        change(i);
    }
    // A refused set may have got half of the way. Frames may fail then, but nothing worse.
    up ? direction.set_up(blob) : direction.set_down(blob);
    run_frames(direction, config, up, frames);
    return 0;
}

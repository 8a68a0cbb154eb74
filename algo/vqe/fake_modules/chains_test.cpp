// The way of a frame through the chains: which module runs, when, and on what.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <utility>

#include "algo/vqe/call_fixture.h"
#include "algo/vqe/chain/chain.h"
#include "algo/vqe/fake_modules/fake_modules.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::Field;
using Calls = std::vector<std::string>;

// Reads the typed fields out of a blob's raw parameter bytes. A test edits the copy, and Uplink
// writes it back over the raw bytes of a new blob.
ParamBlob fields_of(const Blob& blob)
{
    return read_param_blob(&blob.params);
}

// Sets up an uplink direction while it is constructed and keeps what the modules were told in
// `set_up`. The constructor empties only `fake.calls`, so failures planted in `fake.results`
// beforehand take effect during set-up as well as in later frames. Check `result` before running
// frames, as run() overwrites it.
struct Uplink {
    explicit Uplink(const ParamBlob& fields, bool fixed_path = false) : direction(Direction::uplink()), layout(fields)
    {
        Blob blob;
        std::memcpy(&blob.params, &fields, sizeof(fields));
        // hear() picks its window by this size, so it must match the chain's transform or each
        // spectrum's level would be named wrongly.
        fake.fft = fields.uplinkFft;
        direction.context.fixedPath = fixed_path ? 1 : 0;
        direction.context.algoRate = static_cast<uint32_t>(fields.uplinkRate);
        fake.calls.clear();
        result = direction.init_up(blob);
        // The exchange leaves `fake.calls` empty, so set-up calls cannot mix with those of the
        // first frame.
        set_up = std::exchange(fake.calls, {});
        for (int slot = 0; slot < 12; ++slot) {
            // Samples per frame: 16000 / 1000 * 10 gives 160 for a 10 ms frame.
            direction.frame(slot, static_cast<size_t>(fields.uplinkRate / 1000 * fields.frameMs));
        }
    }

    // Every input plays its tone; returns what the last frame called.
    Calls run(int frames, int32_t (Direction::*apply)() = &Direction::apply_up)
    {
        for (int frame = 0; frame < frames; ++frame) {
            // References take the first slots and microphones follow. With two references, slot 0
            // plays tone 6 (3500 Hz, "ref0") and slot 2 plays tone 0 (500 Hz, "mic0").
            for (int slot = 0; slot < layout.refInputs + layout.micInputs; ++slot) {
                const int tone = slot < layout.refInputs ? kFirstReference + slot : slot - layout.refInputs;
                const double step = 2 * std::numbers::pi * tone_hz(tone) / layout.uplinkRate;
                // Restarting the phase at each frame leaves no jump, because the tones are
                // multiples of 500 Hz and fit whole cycles: 500 Hz makes 8 in 16 ms and 5 in 10
                // ms. Starting at 0.1 keeps the samples of the 500 Hz tone off its zero crossings
                // at 16 kHz.
                double phase = 0.1;
                for (int16_t& sample : direction.frames[slot]) {
                    sample = static_cast<int16_t>(std::lrint(kToneLevel * std::sin(phase)));
                    phase += step;
                }
            }
            // Cleared before each frame, so that only the last one is returned; the earlier frames
            // serve to fill the chain's history.
            fake.calls.clear();
            result = (direction.*apply)();
        }
        return fake.calls;
    }

    Direction direction;
    ParamBlob layout;
    Calls set_up;
    int32_t result;
};

// The level factor is set because set-up refuses comfort noise with a factor of 0, as
// FailuresTellTheirModule checks.
ParamBlob two_microphones(uint16_t enable, const Blob& base = plain_blob())
{
    ParamBlob fields = fields_of(base);
    fields.uplinkEnable = enable;
    fields.micInputs = fields.micsUsed = fields.aecChannels = 2;
    fields.refInputs = fields.refsUsed = 2;
    fields.comfortNoise.levelFactor = 1;
    return fields;
}

// Does not include the multi-microphone noise reducer, the microphone management or the pre-gain;
// tests add those themselves.
constexpr uint16_t kEverything = kUpEchoCanceller | kUpDereverb | kUpNeuralNr | kUpWienerNr | kUpBeamformer |
                                 kUpComfortNoise | kUpMusicDetection | kUpNeuralResidualEcho;

class Chains : public testing::Test {
protected:
    // `fake` is one global shared by all tests, so planted results, hooks and calls would
    // otherwise leak into the next one.
    void SetUp() override { fake = {}; }
};

TEST_F(Chains, UplinkRunsItsModulesInOrder)
{
    Uplink all(two_microphones(kEverything));
    EXPECT_THAT(all.set_up, ElementsAre("set echo canceller", "echo canceller's channels: 1 2 2", "set dereverberation",
                                        "set music detection", "set beamformer", "set noise reducer",
                                        "set neural noise reducer", "set residual echo"));
    // Levels are rounded decibels: a half reads -6, a quarter -12, an eighth -18. The 16 zero
    // crossings are those of mic0, whose 500 Hz make 8 cycles in 256 samples at 16 kHz, with two
    // crossings each.
    EXPECT_THAT(all.run(8), ElementsAre("zero crossings: 16", "echo canceller: mic0 mic1 against ref0",
                                        "dereverberation: mic0 mic1", "neural noise reducer: mic0-6",
                                        "noise reducer: mic0-6 mic1-6 / mic0 mic1, set 1", "beamformer: mic0 mic1",
                                        "music detection: mic0-18", "neural gains: mic0-12"));

    // Mapped the other way round; music detection listens after the noise reduction.
    ParamBlob mapped = two_microphones(kUpEchoCanceller | kUpWienerNr | kUpMusicDetection);
    mapped.micMapOn = mapped.refMapOn = 1;
    // One hexadecimal digit per channel, lowest first: 0x01 puts input 1 first and input 0 second.
    // So the frame starts with mic1, whose 1000 Hz double the zero crossings to 32.
    mapped.micMap = mapped.refMap = 0x01;
    mapped.music.mode = 1;
    EXPECT_THAT(Uplink(mapped).run(8),
                ElementsAre("zero crossings: 32", "echo canceller: mic1 mic0 against ref1",
                            "noise reducer: mic1-6 mic0-6 / mic1 mic0, set 0", "music detection: mic1-12"));

    // Comfort noise and residual echo wait for the echo canceller. Short frames fill
    // the neural noise reducer's places too.
    const Blob short_frames = plain_blob(16000, 10);
    Uplink multimic(two_microphones(
        kUpMultimicNr | kUpDereverb | kUpNeuralNr | kUpBeamformer | kUpComfortNoise | kUpNeuralResidualEcho,
        short_frames));
    EXPECT_THAT(multimic.run(8),
                ElementsAre("dereverberation: mic0 mic1", "neural noise reducer: mic0-6",
                            "multi-microphone noise reducer: mic0 mic1, dereverberated mic0-6 wanted, set 0, mask 0.25",
                            "beamformer: mic0-6 mic1-6", "neural gains: mic0-6"));

    // The microphone management hears all inputs, the others the chosen ones.
    ParamBlob watched = two_microphones(kUpWienerNr | kUpMicManagement, shaping_blob());
    watched.micInputs = 3;
    watched.micMapOn = 1;
    // Digits from the lowest: input 2, then input 1. Input 0 is not chosen, so the noise reducer
    // must not name mic0.
    watched.micMap = 0x12;
    EXPECT_THAT(Uplink(watched).run(8), ElementsAre("noise reducer: mic2 mic1 / mic2 mic1, set 0"));
}

TEST_F(Chains, CarModeCancelsEchoBeforeTheSpectra)
{
    ParamBlob car = two_microphones(kEverything);
    car.carMode = 1;
    const Calls frame = Uplink(car).run(8);
    // Each step that lowers the first set shows in the next one's record: the car echo canceller
    // leaves -6, the residual echo makes it -12 and the noise reducer -18, which the neural gains
    // hear.
    EXPECT_THAT(frame,
                ElementsAre("car echo canceller: mic0 mic1 against ref0 ref1", "reference windows: ref0",
                            "residual echo: mic0-6 mic1-6", "dereverberation: mic0-6 mic1-6",
                            "noise reducer: mic0-12 mic1-12 / mic0-6 mic1-6, set 1", "neural noise reducer: mic0-12",
                            "beamformer: mic0-6 mic1-6", "music detection: mic0-6", "neural gains: mic0-18"));
    car.referenceMode = 1;
    EXPECT_EQ(Uplink(car).run(8)[0], "car echo canceller: mic0 mic1 against ref0-6 ref1");
    // In this mode the first reference is handed over twice and ref1 is not used.
    car.referenceMode = 2;
    EXPECT_EQ(Uplink(car).run(8)[0], "car echo canceller: mic0 mic1 against ref0 ref0");

    // At 48 kHz the extra channels follow the first two. The pre-gain raises them by
    // twice its whole factor, 2 here.
    ParamBlob wide = two_microphones(kUpEchoCanceller | kUpWienerNr | kUpDpga, shaping_blob(48000));
    wide.carMode = 1;
    wide.dpga = {0, 1, 32768, 32768, 32768, 7};
    fake.results["car echo canceller"] = -3;  // what the pre-gain's success hides
    Uplink raised(wide);
    EXPECT_EQ(raised.run(8).back(), "noise reducer: mic0+1 mic1+1 / mic0 mic1, set 0, three bands");
    EXPECT_EQ(raised.result, 0);
}

TEST_F(Chains, CarModeAt48KhzTakesWholeReferencesAndExtraChannelsThatExist)
{
    ParamBlob car = two_microphones(kUpEchoCanceller | kUpWienerNr, shaping_blob(48000));
    car.carMode = 1;
    car.referenceMode = 1;  // the neural reference is for 16 kHz only
    EXPECT_EQ(Uplink(car).run(8)[0], "car echo canceller: mic0 mic1 against ref0 ref1");

    // However many microphones are used, the extra channels are the driver's third and fourth.
    car.micInputs = car.micsUsed = 4;
    // The car echo canceller takes two microphones, so mic2 and mic3 arrive at full level while
    // the first two carry its halves and quarters.
    EXPECT_EQ(Uplink(car).run(8).back(),
              "noise reducer: mic0-6 mic1-6 mic2 mic3 / mic0-12 mic1-12 mic2 mic3, set 0, three bands");
}

// The canceller says how much of their high band two channels kept: 1/2 and 1/16.
TEST_F(Chains, CarModeShapesTheUpperBands)
{
    using Spectra = std::vector<float>;
    const auto capture = [](Spectra& spectra) {
        fake.on_wiener_nr = [&spectra](const VqeFreqData& data) {
            spectra.clear();
            for (const int entry : {kSetA, kSetA + 1, kSetB}) {
                for (const float* band : data.entries[entry]) {
                    spectra.insert(spectra.end(), band, band + 1026);
                }
            }
        };
        ParamBlob car = two_microphones(kUpEchoCanceller | kUpWienerNr, shaping_blob(48000));
        car.carMode = 1;
        Uplink uplink(car);
        // A fixed seed gives both captures the same samples, so a quotient of their spectra shows
        // the shaping alone. Noise is used because a tone would leave most bins nearly empty.
        uint32_t seed = 1;
        for (int frame = 0; frame < 4; ++frame) {
            for (int16_t& sample : uplink.direction.frames[2]) {
                seed = seed * 1664525 + 1013904223;
                // The signed shift keeps the top 14 bits, which gives samples from -8192 to 8191.
                sample = static_cast<int16_t>(static_cast<int32_t>(seed) >> 18);
            }
            // Both microphones hear the same, so the extra channel can be compared with the first
            // one bin by bin.
            uplink.direction.frames[3] = uplink.direction.frames[2];
            EXPECT_EQ(uplink.direction.apply_up(), 0);
        }
    };
    Spectra whole, shaped;
    capture(whole);
    fake.high_band_ratios[0] = 0.5f;
    fake.high_band_ratios[1] = 0.0625f;
    capture(shaped);

    // The squares of the two ratios: 0.5 gives 0.25 and 0.0625 gives 0.00390625. Where a place has
    // a second factor, the numbers fit the same square held at 0.01 or above: the first
    // microphone's 0.25 stays, the second's 0.0039 becomes 0.01.
    constexpr double kFirst = 0.25;
    constexpr double kSecond = 0.00390625;
    const struct {
        int band, bin;
        double first, second;  // microphones, against what they were
        double extra;          // the first extra channel, half as loud, against its microphone
    } places[] = {
        {0, 100, 1, 1, 0.5},
        {0, 400, kFirst, 0.01, 0.5 * 0.35},
        {1, 20, kFirst * kFirst, kSecond * 0.01, 0.5 * 0.25},
        {1, 100, kFirst, kSecond, 0.5 * 0.25},
        {1, 400, kFirst * kFirst, kSecond * 0.01, 0.5 * 0.25 * 0.45},
        {2, 20, kFirst * kFirst, kSecond * 0.01, 0.5 * 0.35},
        {2, 400, kFirst, kSecond, 0.5 * 0.35},
    };
    for (const auto& place : places) {
        // A bin is a real and an imaginary float, so band 1, bin 100 lies at 1026 + 200 = 1226.
        // Comparing real parts is enough, as a real gain scales both parts alike. Adding 3 * 1026
        // moves to the second microphone, 6 * 1026 to the extra channel.
        const int at = 1026 * place.band + 2 * place.bin;
        // The tolerance is relative, since the smallest expected value is about 0.00004 and a
        // fixed margin would accept almost anything there.
        EXPECT_NEAR(shaped[at] / whole[at], place.first, 1e-3 * place.first) << place.band << ' ' << place.bin;
        EXPECT_NEAR(shaped[3 * 1026 + at] / whole[3 * 1026 + at], place.second, 1e-3 * place.second) << place.band;
        EXPECT_NEAR(whole[6 * 1026 + at] / whole[at], place.extra, 0.02 * place.extra)
            << place.band << ' ' << place.bin;
    }
}

// Plants -1 in one call at a time and expects it moved by the offset of its module: the echo
// canceller's -1 becomes -201. The rows with 0 are failures that do not reach the caller. A name
// must match the text passed to answer() exactly, or nothing fails.
TEST_F(Chains, FailuresTellTheirModule)
{
    constexpr uint16_t kMultimic = (kEverything & ~kUpWienerNr) | kUpMultimicNr;
    const struct {
        const char* call;
        uint16_t enable;
        int car_mode;
        int32_t result;
    } cases[] = {
        {"echo canceller", kEverything, 0, -201},
        {"dereverberation", kEverything, 0, -701},
        {"neural noise reducer", kEverything, 0, 0},
        {"noise reducer", kEverything, 0, -451},
        {"multi-microphone noise reducer", kMultimic, 0, -1201},
        {"beamformer", kEverything, 0, -901},
        {"music detection", kEverything, 0, -851},
        {"neural gains", kEverything, 0, 0},
        {"car echo canceller", kEverything, 1, -201},
        {"car echo canceller", kEverything | kUpMicManagement, 1, 0},  // forgotten when the next module succeeds
        {"residual echo", kEverything, 1, -1501},
        {"set echo canceller", kEverything, 0, -201},
        {"set dereverberation", kEverything, 0, -701},
        {"check music detection", kEverything, 0, -851},
        {"set music detection", kEverything, 0, -851},
        {"set beamformer", kEverything, 0, -901},
        {"set noise reducer", kEverything, 0, -451},
        {"set multi-microphone noise reducer", kMultimic, 0, -1201},
        {"set neural noise reducer", kEverything, 0, -1001},
        {"set residual echo", kEverything, 0, -1501},
    };
    for (const auto& test : cases) {
        fake = {};
        fake.results[test.call] = -1;
        ParamBlob blob = two_microphones(test.enable, shaping_blob());
        blob.carMode = static_cast<uint8_t>(test.car_mode);
        Uplink uplink(blob);
        // A frame runs only after a good set-up, because run() would overwrite the set-up's error.
        if (uplink.result == 0) {
            uplink.run(1);
        }
        EXPECT_EQ(uplink.result, test.result) << test.call;
    }
    ParamBlob no_level = two_microphones(kEverything);
    no_level.comfortNoise.levelFactor = 0;
    EXPECT_EQ(Uplink(no_level).result, chain_code(kVqeFmpBadLevelFactor, kComfortNoiseOffset));
}

// Holds the probability for 31 frames at a time and checks the flag after each period. Music is
// reported from the third period at 0.8, stays through 0.6 and two more at 0.1, and falls at the
// fourth 0.1. After that a single period can turn it, so the answer depends on more than the
// latest probability.
TEST_F(Chains, DownlinkVotesForMusicEvery31Frames)
{
    Direction down = Direction::downlink();
    Blob blob = plain_blob();
    blob.fields.downlinkEnable[0] = kDownMusicDetection | kDownWienerNr;
    ASSERT_EQ(down.init_down(blob), 0);
    down.frame(0, 256);
    down.frame(10, 256);
    const std::pair<float, int> periods[] = {{0.8f, 0}, {0.8f, 0}, {0.8f, 1}, {0.6f, 1}, {0.6f, 1}, {0.1f, 1},
                                             {0.1f, 1}, {0.1f, 1}, {0.1f, 0}, {0.8f, 1}, {0.1f, 0}, {0.8f, 0}};
    for (const auto& [probability, music] : periods) {
        fake.music_probability = probability;
        for (int frame = 0; frame < 31; ++frame) {
            ASSERT_EQ(down.apply_down(), 0);
        }
        EXPECT_EQ(down.stats.dlMusic, music) << "period " << &music - &periods[0].second;
    }
    fake.calls.clear();
    fake.results["music detection"] = -1;
    // The same module fails with -851 in the uplink; the downlink has offsets of its own.
    EXPECT_EQ(down.apply_down(), -1301);
    // Assigning the whole map also removes the planted music failure, which would otherwise still
    // be there.
    fake.results = {{"noise reducer", -1}};
    EXPECT_EQ(down.apply_down(), -551);
}

TEST_F(Chains, FixedPointChainGetsItsFramesAt16kHz)
{
    // Both rates must give the same records, with frames of 10 ms.
    for (const int32_t rate : {16000, 48000}) {
        ParamBlob fields = fields_of(plain_blob(rate));
        fields.frameMs = 10;
        fields.micInputs = 2;
        Uplink uplink(fields, true);
        EXPECT_THAT(uplink.set_up, ElementsAre("create: 61440", "reset: device 0, rates 1 1, 16 bits", "set: 512"));
        // The low digit comes out as the blocked microphones, 2, and the high digit as the
        // disabled ones, 4.
        fake.mic_status = 0x42;
        EXPECT_THAT(uplink.run(8), ElementsAre("up: mic0 mic1 against ref0, 10"));
        EXPECT_EQ(uplink.direction.stats.micBlocked, 2);
        EXPECT_EQ(uplink.direction.stats.micDisabled, 4);
        EXPECT_EQ(uplink.direction.stats.refRms[0], -16);
        EXPECT_EQ(uplink.direction.stats.micRms[1], -16);
        EXPECT_THAT(uplink.run(8, &Direction::apply_down), ElementsAre("down: ref0, 1 in scene 1"));

        // The chain's own memory, in the handle and in the scratch, is never used for a frame.
        const auto* const object = reinterpret_cast<const uint8_t*>(uplink.direction.handle.data());
        const auto* const states = reinterpret_cast<const uint8_t*>(uplink.direction.scratch.data()) + 61440;
        // 122880 bytes are twice the 61440 given to create, and must still hold 0x77 after sixteen
        // frames. In the scratch the first 61440 bytes are left out of the check.
        EXPECT_THAT(std::vector<uint8_t>(object, object + 122880), Each(0x77));
        EXPECT_THAT(std::vector<uint8_t>(states, states + 300000), Each(0x77));

        for (const char* call : {"create", "reset", "set"}) {
            fake.results = {{call, 7}};
            // The fixed-point chain's code comes back unchanged, without the offset that the float
            // modules get.
            EXPECT_EQ(Uplink(fields, true).result, 7) << call;
        }
        // Uplink does not reset the results, so the last planted failure would break the set-up at
        // the next rate.
        fake.results.clear();
    }
}

}  // namespace

// The entry layer and the float chains, as the framework drives them.
#include "algo/vqe/vqe.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>
#include <numbers>

#include "algo/chain_fixed/test_chain.h"
#include "algo/nr_float/neural/test_weights.h"
#include "algo/vqe/call_fixture.h"
#include "algo/vqe/chain/chain.h"
#include "algo/vqe/handle.h"
#include "algo/vqe/uplink/uplink.h"
#include "phone/sets.h"

namespace {

// The sine is rounded to the nearest integer, so its peak has to stay within 16 bits. At 1000 Hz
// and 16000 samples a second a period takes 16 samples, and sample 4 is the full amplitude.
std::vector<int16_t> tone(double hz, double amplitude, int rate, size_t count, double phase = 0.0)
{
    std::vector<int16_t> samples(count);
    for (size_t i = 0; i < count; ++i) {
        samples[i] = static_cast<int16_t>(
            std::lrint(amplitude * std::sin(phase + 2 * std::numbers::pi * hz * static_cast<double>(i) / rate)));
    }
    return samples;
}

// Feeds `input` frame by frame into one slot and returns what comes out.
std::vector<int16_t> run(Direction& direction, const std::vector<int16_t>& input, int slot, size_t frame, bool up)
{
    std::vector<int16_t> output;
    // A remainder shorter than a frame is dropped. An input of whole frames therefore gives an
    // output of the same length, which the comparisons by index rely on.
    for (size_t at = 0; at + frame <= input.size(); at += frame) {
        // The plane must have been set up with `frame(slot, frame)` before, because the copy
        // writes into it without making room.
        std::copy_n(input.begin() + static_cast<ptrdiff_t>(at), frame, direction.frames[slot].begin());
        // A failed call is reported but does not end the loop, so the result keeps its length and
        // the caller's checks still run.
        EXPECT_EQ(up ? direction.apply_up() : direction.apply_down(), 0);
        // This takes the whole plane of the first output. A second output is not collected; after
        // the run its last frame can be read from `frames[11]`.
        output.insert(output.end(), direction.frames[kVqeOutputSlot].begin(), direction.frames[kVqeOutputSlot].end());
    }
    return output;
}

// The start is left out: the chains drop the Nyquist bin, and a tone that sets in
// has something there.
int largest_difference(const std::vector<int16_t>& input, const std::vector<int16_t>& output, size_t delay)
{
    // Returns 0 when the output is no longer than `delay + 1024` samples, so a caller needs a
    // signal well beyond that for the comparison to mean anything.
    int largest = 0;
    for (size_t i = delay + 1024; i < output.size(); ++i) {
        // The output is late by `delay`, so output sample 1792 is held against input sample 1024
        // when the delay is 768.
        largest = std::max(largest, std::abs(output[i] - input[i - delay]));
    }
    return largest;
}

// The peak from sample `from` onwards, or 0 if nothing is left there. The samples are widened to
// int before `abs`, so -32768 gives 32768, one more than the largest positive sample.
int amplitude(const std::vector<int16_t>& samples, size_t from)
{
    int largest = 0;
    for (size_t i = from; i < samples.size(); ++i) {
        largest = std::max(largest, std::abs(samples[i]));
    }
    return largest;
}

// In all three answers the handle is 12704 bytes larger than the instances in it. For both
// directions that is 9950044 - 7636844 - 2300496 = 12704, so the shared part is counted once, not
// once per direction.
TEST(VqeSizes, TellWhatEachDirectionNeeds)
{
    const auto values = [](int32_t (*get)(VqeMemSize*)) {
        VqeMemSize size{};
        EXPECT_EQ(get(&size), 0);
        return std::vector<int32_t>{size.chanSize, size.upSize, size.downSize, size.scratchSize};
    };
    EXPECT_EQ(values(AudioVqeVoiceUpGetUpSize), (std::vector<int32_t>{7649548, 7636844, 0, 1024000}));
    EXPECT_EQ(values(AudioVqeVoiceDownGetDownSize), (std::vector<int32_t>{2313200, 0, 2300496, 1024000}));
    EXPECT_EQ(values(AudioVqeVoiceGetSize), (std::vector<int32_t>{9950044, 7636844, 2300496, 1024000}));
    EXPECT_EQ(AudioVqeVoiceGetSize(nullptr), kVqeNullSize);
}

// Each row changes a good blob and names the code Init must answer. Where a row breaks two rules,
// as the one without a microphone at 44100 Hz does, it also fixes which check comes first.
TEST(VqeInit, RefusesWhatABlobMayNotSay)
{
    const struct {
        const char* change;
        std::function<void(Blob&)> apply;
        // 0 if the blob is accepted. A refusal by a stage's own record is written as `chain_code`
        // of the module's cause and that stage's offset.
        int32_t result;
    } cases[] = {
        {"nothing", [](Blob&) {}, 0},
        {"no microphone, odd rate", [](Blob& b) { b.set(&ParamBlob::micInputs, 0).set(&ParamBlob::uplinkRate, 44100); },
         kVqeBadMicInputs},
        {"more used than there are", [](Blob& b) { b.set(&ParamBlob::micsUsed, 2); }, kVqeBadMicsUsed},
        {"no output", [](Blob& b) { b.set(&ParamBlob::outputs, 0); }, kVqeBadOutputs},
        {"unknown scene", [](Blob& b) { b.set(&ParamBlob::scene, 4); }, kVqeBadScene},
        {"scene 7", [](Blob& b) { b.set(&ParamBlob::scene, 7); }, 0},
        {"three microphones used", [](Blob& b) { b.set(&ParamBlob::micInputs, 4).set(&ParamBlob::micsUsed, 3); },
         kDereverbSizeMicsOutOfRange},
        {"map beyond the inputs", [](Blob& b) { b.set(&ParamBlob::micMapOn, 1).set(&ParamBlob::micMap, 1); },
         kVqeBadMicMap},
        {"map within them", [](Blob& b) { b.set(&ParamBlob::micMapOn, 1).set(&ParamBlob::micMap, 0); }, 0},
        {"long FFT for short frames", [](Blob& b) { b.set(&ParamBlob::frameMs, 10); }, kVqeFrameAndFftDiffer},
        {"short FFT for long frames", [](Blob& b) { b.set(&ParamBlob::uplinkFft, 512); }, kVqeFrameAndFftDiffer},
        {"frames longer than the buffers",
         [](Blob& b) { b.set(&ParamBlob::frameMs, 20).set(&ParamBlob::uplinkFft, 4096); }, kVqeFrameAndFftDiffer},
        {"the car's canceller with one microphone",
         [](Blob& b) { b.set(&ParamBlob::carMode, 1).set(&ParamBlob::uplinkEnable, kUpEchoCanceller); },
         kVqeLayoutUnfitForCar},
        {"echo canceller without a reference",
         [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpEchoCanceller).set(&ParamBlob::refsUsed, 0); },
         kVqeAecWithoutReference},
        {"comfort noise alone", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpComfortNoise); }, 0},
        {"both noise reducers", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpWienerNr | kUpMultimicNr); },
         kVqeTwoNoiseReducers},
        {"a reducer for two microphones",
         [](Blob& b) {
             // The reducer's record comes from a complete set, so the record is not what is
             // refused. The plain blob has one microphone, and that is what the reducer objects
             // to.
             b.set(&ParamBlob::uplinkEnable, kUpMultimicNr)
                 .set(&ParamBlob::multimicNr, example_phone::loudspeaker(48000).multimicNr);
         },
         kVqeNoiseReducerWantsMoreMics},
        {"echo canceller's block empty", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpEchoCanceller); },
         chain_code(kVqeAecBadCepScale, kEchoCancellerOffset)},
        {"AGC's", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpAgc); },
         chain_code(kVqeAgcBadSpeechThreshold, kAgcOffset)},
        {"DRC's", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpDrc); }, chain_code(kVqeDrcBadRelease, kDrcOffset)},
        {"DPGA's", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpDpga); }, chain_code(kVqeDpgaBadRamp, kDpgaOffset)},
        {"EQ's and limiter's, which may be", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpEq | kUpLimiter); }, 0},
        {"music detection without a window", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpMusicDetection); },
         chain_code(kMusicWindowOutOfRange, kMusicOffset)},
        {"and without weights",
         [](Blob& b) {
             // With a window of 31 the record passes the check that stopped the row before, so
             // Init gets as far as the missing weights.
             b.set(&ParamBlob::uplinkEnable, kUpMusicDetection).set(&ParamBlob::music, {31, kMusicBeforeNr});
         },
         chain_code(kMusicNoWeights, kMusicOffset)},
        {"beamformer without a table", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpBeamformer); },
         chain_code(kBeamformNoSteering, kBeamformerOffset)},
        {"neural noise reducer without weights", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpNeuralNr); },
         chain_code(kAiNrNoWeights, kNeuralNrOffset)},
        {"microphone management's", [](Blob& b) { b.set(&ParamBlob::uplinkEnable, kUpMicManagement); },
         chain_code(kVqeMcBadHold, kMicManagementOffset)},
        {"a pre-gain for five microphones",
         [](Blob& b) {
             // This starts from the blob with filled stage records, because an empty pre-gain
             // record would be refused for its ramp before the channel count showed.
             b = shaping_blob().set(&ParamBlob::uplinkEnable, kUpDpga | kUpMicManagement).set(&ParamBlob::micInputs, 5);
         },
         chain_code(kVqeDpgaBadChannels, kDpgaOffset)},
        {"residual echo without weights",
         [](Blob& b) { b = shaping_blob().set(&ParamBlob::uplinkEnable, kUpEchoCanceller | kUpNeuralResidualEcho); },
         chain_code(kAiResNoWeights, kNeuralResidualEchoOffset)},
    };
    // One handle serves the whole table, so a refused Init must not keep a later one on the same
    // memory from succeeding.
    Direction up = Direction::uplink();
    for (const auto& test : cases) {
        // A fresh blob for each row keeps the changes from adding up.
        Blob blob = plain_blob();
        test.apply(blob);
        EXPECT_EQ(up.init_up(blob), test.result) << test.change;
    }
}

// The downlink also checks fields of the uplink: in the last of these refusals just `uplinkRate`
// differs from the plain blob.
TEST(VqeInit, DownlinkWantsOneDescriptionOfItsFrame)
{
    Direction down = Direction::downlink();
    EXPECT_EQ(down.init_down(plain_blob()), 0);
    EXPECT_EQ(down.init_down(plain_blob().set(&ParamBlob::downlinkRate, 44100)), kVqeDownBadRateOrFrame);
    EXPECT_EQ(down.init_down(plain_blob().set(&ParamBlob::downlinkFft, 256)), kVqeDownBadFftOrOtherRate);
    // The uplink answers the same change with `kVqeFrameAndFftDiffer`. The two directions have
    // checks and codes of their own.
    EXPECT_EQ(down.init_down(plain_blob().set(&ParamBlob::frameMs, 10)), kVqeDownBadRateOrFrame);
    EXPECT_EQ(down.init_down(plain_blob().set(&ParamBlob::uplinkRate, 48000)), kVqeDownBadFftOrOtherRate);

    // A bit for each stage, whose empty (or broken) block it refuses.
    const struct {
        uint16_t enable;
        int32_t result;
    } stages[] = {{kDownWienerNr, chain_code(kPmwfPriorSnrFloorOutOfRange, kDownlinkWienerNrOffset)},
                  {kDownAgc, chain_code(kVqeAgcBadSpeechThreshold, kAgcOffset)},
                  {kDownDrc, chain_code(kVqeDrcBadRelease, kDrcOffset)},
                  {kDownEq, chain_code(kVqeEqBadGain, kEqOffset)},
                  {kDownLimiter, chain_code(kVqeLimiterBadCeiling, kLimiterOffset)},
                  {kDownMusicDetection, chain_code(kMusicWindowOutOfRange, kDownlinkMusicOffset)}};
    for (const auto& stage : stages) {
        Blob blob = plain_blob();
        // Element 0 belongs to the first loudspeaker. With a single bit set, the code can come
        // from no other stage.
        blob.fields.downlinkEnable[0] = stage.enable;
        // The EQ and the limiter accept empty records, as the uplink table shows, so both get a
        // value out of range here. The other rows are not disturbed, since a record is not checked
        // while its stage is off.
        blob.fields.downlink[0].eq.gainsDb[0] = blob.fields.downlink[0].limiter.ceilingHalfDb = 21;
        EXPECT_EQ(down.init_down(blob), stage.result) << stage.enable;
    }
}

// Init fixes how many channels the handle has state for. A later set may change the tuning but
// must fit those channels, even if it is consistent in itself.
TEST(VqeSetParam, KeepsToTheChannelsThatInitPrepared)
{
    Direction up = Direction::uplink();
    ASSERT_EQ(up.init_up(plain_blob()), 0);
    EXPECT_EQ(up.set_up(plain_blob()), 0);
    // Two inputs with two used would be fine for Init. It is refused here because the handle was
    // prepared for one microphone.
    EXPECT_EQ(up.set_up(plain_blob().set(&ParamBlob::micInputs, 2).set(&ParamBlob::micsUsed, 2)), kVqeBadMicsUsed);
    EXPECT_EQ(up.set_up(plain_blob().set(&ParamBlob::refInputs, 2).set(&ParamBlob::refsUsed, 2)), kVqeBadRefsUsed);
    // Two inputs would make this map good; the handle has one.
    EXPECT_EQ(
        up.set_up(plain_blob().set(&ParamBlob::micInputs, 2).set(&ParamBlob::micMapOn, 1).set(&ParamBlob::micMap, 1)),
        kVqeBadMicMap);
    // Two microphones were prepared, but the new set uses one.
    Blob two = {example_phone::as_params(example_phone::loudspeaker(48000))};
    // Init runs again on the same handle, now for two microphones, so the next refusal is not
    // about missing channels.
    ASSERT_EQ(up.init_up(two), 0);
    EXPECT_EQ(up.set_up(two.set(&ParamBlob::micsUsed, 1).set(&ParamBlob::aecChannels, 1)),
              kVqeNoiseReducerWantsMoreMics);
    const Blob plain = plain_blob();
    // The handle and the blob are good here; the missing context alone is enough for the refusal.
    EXPECT_EQ(AudioVqeVoiceUpSetUpParam(up.handle.data(), &plain.params, &up.bin, nullptr), kVqeNullHandleOrContext);

    // The car's canceller takes long frames only, and no more than four inputs.
    for (const auto& [frame_ms, inputs, result] : {std::tuple{16, 4, 0}, {16, 5, -35}, {10, 4, -35}}) {
        Blob blob = plain_blob(16000, frame_ms).set(&ParamBlob::micInputs, static_cast<uint8_t>(inputs));
        // Init accepts every one of these layouts in car mode because the canceller is still off.
        // The limits on frame length and inputs apply once a set switches it on.
        ASSERT_EQ(up.init_up(blob.set(&ParamBlob::carMode, 1)), 0);
        // The canceller's record is copied from the shaping blob, because an empty one would be
        // refused on its own account and hide the check of the layout.
        blob.set(&ParamBlob::uplinkEnable, kUpEchoCanceller).set(&ParamBlob::aec, shaping_blob().fields.aec);
        EXPECT_EQ(up.set_up(blob), result) << frame_ms << " ms, " << inputs;
    }

    Direction down = Direction::downlink();
    ASSERT_EQ(down.init_down(plain_blob()), 0);
    // The direction was initialised for one loudspeaker, and a set cannot add the second; that
    // takes a new Init with `stereo` on.
    EXPECT_EQ(down.set_down(plain_blob().set(&ParamBlob::stereo, 1)), -76) << "no second channel was prepared";
    two = shaping_blob();
    ASSERT_EQ(down.set_down(two), 0);
    // The reducer's record has a microphone count of its own, which is checked against the single
    // far-end channel both by the set call and by Init.
    two.fields.downlinkWienerNr.micsUsed = 2;
    constexpr int32_t refusal = kVqeNoiseReducerWantsMoreMics;
    EXPECT_EQ(down.set_down(two), refusal) << "the far end has one channel";
    EXPECT_EQ(down.init_down(two), refusal);
    // Switching the stage off for the first loudspeaker is enough to get the same record accepted,
    // even with the second loudspeaker on.
    two.fields.downlinkEnable[0] &= ~kDownWienerNr;
    EXPECT_EQ(down.init_down(two.set(&ParamBlob::stereo, 1)), 0) << "the second speaker has no reducer";
    // A handle initialised for the downlink has no uplink instance in it, so the uplink call finds
    // null.
    EXPECT_EQ(down.set_up(plain_blob()), kVqeNullInstance);
}

// A refusal halfway through Init must leave the direction marked as not initialised, since some
// modules may have been prepared and others not.
TEST(VqeInit, ARefusedSetLeavesNothingThatCouldRun)
{
    // The header is good, so Init gets as far as the modules' records.
    Blob refused = shaping_blob();
    // A gain step of 0 is what the AGC refuses. It is set in the uplink's record and in that of
    // the first loudspeaker.
    refused.fields.agc.gainStepCentiDb = refused.fields.downlink[0].agc.gainStepCentiDb = 0;
    Direction up = Direction::uplink(), down = Direction::downlink();
    // The planes are supplied so that the later Apply calls cannot fail for want of one and must
    // report the missing Init.
    for (const int slot : {0, 1, kVqeOutputSlot}) {
        up.frame(slot, 256);
        down.frame(slot, 256);
    }

    // This asks for a code beyond the AGC's offset and leaves the exact cause open.
    ASSERT_LT(up.init_up(refused), -kAgcOffset);
    // A good set does not revive the direction; a successful Init has to come first.
    EXPECT_EQ(up.set_up(plain_blob()), kVqeNotInitialised);
    EXPECT_EQ(up.apply_up(), kVqeUpApplyNotInitialised);
    ASSERT_LT(down.init_down(refused), -kAgcOffset);
    EXPECT_EQ(down.set_down(plain_blob()), kVqeDownNotInitialised);
    EXPECT_EQ(down.apply_down(), kVqeDownApplyNotInitialised);
}

// The combined calls work on one handle of the combined size, with one scratch and one context for
// both directions.
TEST(VqeInit, OneHandleHoldsBothDirections)
{
    VqeMemSize size{};
    AudioVqeVoiceGetSize(&size);
    Direction both(size);
    // Stereo makes Init prepare the second downlink instance as well, which the size for both
    // directions has room for.
    const Blob blob = plain_blob().set(&ParamBlob::stereo, 1);
    ASSERT_EQ(AudioVqeVoiceInit(both.handle.data(), both.handle_bytes(), &blob.params, both.scratch_memory(),
                                both.scratch_bytes(), &both.bin, &both.context),
              0);
    EXPECT_EQ(AudioVqeVoiceSetParam(both.handle.data(), &blob.params, &both.bin, &both.context), 0);
    // The downlink's handle has 2313200 bytes, far short of the 7649548 the uplink asks for, so
    // the size check must stop Init.
    EXPECT_EQ(Direction::downlink().init_up(blob), kVqeHandleTooSmall);
}

struct Format {
    int32_t rate;
    int32_t frame_ms;
    // Whole frames in both rows: 768 samples are three frames of 256, and 320 are two frames of
    // 160.
    size_t delay;   // samples
    int tolerance;  // of a plain blob's output
};

class VqeFormats : public testing::TestWithParam<Format> {};

// Without any stage the chains must return the input sample by sample, apart from the delay and
// rounding.
TEST_P(VqeFormats, BothDirectionsGiveTheSoundBack)
{
    const Format& format = GetParam();
    // At 16000 Hz and 16 ms this is 16 * 16 = 256 samples. The division comes first and is exact
    // for rates in whole kilohertz.
    const size_t frame = static_cast<size_t>(format.rate / 1000 * format.frame_ms);
    std::vector<int16_t> input = tone(440, 9000, format.rate, 30 * frame);
    const std::vector<int16_t> second = tone(3100, 5000, format.rate, input.size());
    // The second tone is added in place. The peaks add up to at most 9000 + 5000 = 14000, so the
    // sum fits 16 bits.
    std::transform(input.begin(), input.end(), second.begin(), input.begin(), std::plus<>());

    Direction up = Direction::uplink();
    ASSERT_EQ(up.init_up(plain_blob(format.rate, format.frame_ms)), 0);
    for (const int slot : {0, 1, 10}) {
        up.frame(slot, frame);
    }
    EXPECT_LE(largest_difference(input, run(up, input, 1, frame, true), format.delay), format.tolerance);
    // Slot 0 holds the reference and is never filled here, so its level is the one for silence.
    EXPECT_EQ(up.stats.refRms[0], -110);
    // The output of a frame is older than its input by the delay, so the two levels may round to
    // neighbouring values.
    EXPECT_NEAR(up.stats.outRms[0], up.stats.micRms[0], 1);

    Direction down = Direction::downlink();
    ASSERT_EQ(down.init_down(plain_blob(format.rate, format.frame_ms)), 0);
    down.frame(0, frame);
    down.frame(10, frame);
    EXPECT_LE(largest_difference(input, run(down, input, 0, frame, false), format.delay), format.tolerance);
    // Both directions were fed the same samples, so the level of the last far-end frame equals
    // that of the last microphone frame exactly.
    EXPECT_EQ(down.stats.dlInRms, up.stats.micRms[0]);
    EXPECT_NEAR(down.stats.dlOutRms, down.stats.dlInRms, 1);
}

INSTANTIATE_TEST_SUITE_P(Frames, VqeFormats, testing::Values(Format{16000, 16, 768, 1}, Format{16000, 10, 320, 2}));

// At 48000 Hz the peak is compared instead of the samples, at one low, one middle and one high
// frequency.
TEST(VqePassThrough, FullBandToneKeepsItsLevelInEveryBand)
{
    constexpr size_t kFrame = 768;
    for (const double hz : {1000.0, 12000.0, 20000.0}) {
        const std::vector<int16_t> input = tone(hz, 9000, 48000, 16 * kFrame);
        Direction up = Direction::uplink();
        Direction down = Direction::downlink();
        ASSERT_EQ(up.init_up(plain_blob(48000)), 0);
        ASSERT_EQ(down.init_down(plain_blob(48000)), 0);
        // Slot 1 is the uplink's microphone. The downlink reads its far end from slot 0.
        for (const int slot : {0, 1, 10}) {
            up.frame(slot, kFrame);
            down.frame(slot, kFrame);
        }
        // The first 6 of 16 frames are left out for the delay and the onset. A margin of 500 on
        // 9000 is about half a dB either way.
        EXPECT_NEAR(amplitude(run(up, input, 1, kFrame, true), 6 * kFrame), 9000, 500) << hz;
        EXPECT_NEAR(amplitude(run(down, input, 0, kFrame, false), 6 * kFrame), 9000, 500) << hz;
    }
}

TEST(VqePassThrough, SecondOutputCarriesTheSecondMicrophone)
{
    constexpr size_t kFrame = 256;
    Direction up = Direction::uplink();
    const Blob blob =
        plain_blob().set(&ParamBlob::micInputs, 2).set(&ParamBlob::micsUsed, 2).set(&ParamBlob::outputs, 2);
    ASSERT_EQ(up.init_up(blob), 0);
    // References come before microphones, so with one reference the microphones are in slots 1 and
    // 2. Slots 10 and 11 take the two outputs.
    for (const int slot : {0, 1, 2, 10, 11}) {
        up.frame(slot, kFrame);
    }
    // The tones differ in frequency and level, so swapped or mixed channels could not pass.
    const std::vector<int16_t> first = tone(500, 3000, 16000, 12 * kFrame);
    const std::vector<int16_t> second = tone(1500, 7000, 16000, 12 * kFrame);
    // The loop is written out because `run` fills a single slot and two are needed at the same
    // time.
    for (size_t at = 0; at < first.size(); at += kFrame) {
        std::copy_n(first.begin() + static_cast<ptrdiff_t>(at), kFrame, up.frames[1].begin());
        std::copy_n(second.begin() + static_cast<ptrdiff_t>(at), kFrame, up.frames[2].begin());
        ASSERT_EQ(up.apply_up(), 0);
    }
    for (size_t i = 0; i < kFrame; ++i) {
        // The last output frame matches input that is 768 samples older. Of 3072 samples that is
        // 3072 - 256 - 768 = 2048 onwards, the ninth frame of twelve.
        ASSERT_NEAR(up.frames[10][i], first[first.size() - kFrame - 768 + i], 1) << i;
        ASSERT_NEAR(up.frames[11][i], second[first.size() - kFrame - 768 + i], 2) << i;
    }
}

TEST(VqeApply, ScalesTheOutputAndHoldsItAtFullScale)
{
    constexpr size_t kFrame = 256;
    const std::vector<int16_t> input = tone(500, 20000, 16000, 12 * kFrame);
    Direction up = Direction::uplink();
    for (const int slot : {0, 1, 10}) {
        up.frame(slot, kFrame);
    }
    ASSERT_EQ(up.init_up(plain_blob().set(&ParamBlob::outputGainPercent, 50)), 0);
    // 50 percent of 20000 is 10000. The first 1024 samples are skipped, which covers the delay of
    // 768 and one more frame.
    EXPECT_NEAR(amplitude(run(up, input, 1, kFrame, true), 1024), 10000, 2);
    // A second Init on the same handle is allowed and puts the new gain in force.
    ASSERT_EQ(up.init_up(plain_blob().set(&ParamBlob::outputGainPercent, 200)), 0);
    // 200 percent would be 40000, beyond 16 bits. The output stops at full scale, and its negative
    // end of -32768 gives the peak of 32768.
    EXPECT_EQ(amplitude(run(up, input, 1, kFrame, true), 1024), 32768);
}

TEST(VqeApply, LevelStagesWorkTogether)
{
    constexpr size_t kFrame = 256;
    Direction up = Direction::uplink();
    ASSERT_EQ(up.init_up(shaping_blob().set(&ParamBlob::uplinkEnable, kUpDpga | kUpDrc | kUpEq | kUpLimiter)), 0);
    for (const int slot : {0, 1, 10}) {
        up.frame(slot, kFrame);
    }
    // The AGC is off, so the pre-gain's 3 dB and the ceiling's 1 dB remain: 1000 raised by 2 dB is
    // about 1259, inside the margin of 6. The last 4 of 64 frames are measured, when the stages
    // have settled.
    EXPECT_NEAR(amplitude(run(up, tone(1000, 1000, 16000, 64 * kFrame), 1, kFrame, true), 60 * kFrame), 1263, 6);
}

TEST(VqeApply, ComfortNoiseAndAgcRunOnFullBand)
{
    for (const int32_t rate : {16000, 48000}) {
        // 256 samples at 16000 Hz and 768 at 48000 Hz, both 16 ms.
        const size_t frame = static_cast<size_t>(rate) / 1000 * 16;
        Direction up = Direction::uplink();
        Direction down = Direction::downlink();
        Blob blob = shaping_blob(rate);
        // The noise reducers would take a steady tone for noise.
        blob.fields.wienerNr.gainFloorQ15 = blob.fields.downlinkWienerNr.gainFloorQ15 = 32767;
        ASSERT_EQ(up.init_up(blob), 0);
        ASSERT_EQ(down.init_down(blob), 0);
        for (const int slot : {0, 1, 10}) {
            up.frame(slot, frame);
            down.frame(slot, frame);
        }
        // Quiet speech gains the pre-gain's 3 dB, the AGC's 6 dB and loses the ceiling's 1 dB.
        const std::vector<int16_t> input = tone(1000, 500, rate, 64 * frame);
        // 3 + 6 - 1 = 8 dB, which takes the peak from 500 to about 1256.
        EXPECT_NEAR(20 * std::log10(amplitude(run(up, input, 1, frame, true), 60 * frame) / 500.0), 8, 1) << rate;
        // The downlink has no pre-gain, so 6 - 1 = 5 dB are left.
        EXPECT_NEAR(20 * std::log10(amplitude(run(down, input, 0, frame, false), 60 * frame) / 500.0), 5, 1) << rate;
        EXPECT_LT(up.stats.agcLevel[1], -20);
    }
}

// Planes are added one at a time, so each call gets past the check before it and stops at the
// next: first the input, then the output, then its alignment.
TEST(VqeApply, ChecksWhatItIsGiven)
{
    Direction up = Direction::uplink();
    ASSERT_EQ(up.init_up(plain_blob()), 0);
    up.frame(0, 256);
    EXPECT_EQ(up.apply_up(), kVqeUpApplyNullInput);
    up.frame(1, 256);
    EXPECT_EQ(up.apply_up(), kVqeUpApplyNullOutput);
    // One sample more than a frame, so that the pointer moved on by one sample still has 256
    // samples behind it.
    up.frame(10, 257);
    ++up.io.slots[10];
    EXPECT_EQ(up.apply_up(), kVqeUpApplyMisalignedOutput);
    --up.io.slots[10];
    EXPECT_EQ(up.apply_up(), 0);
    // The handle was initialised for the uplink alone, so there is no downlink instance to run.
    EXPECT_EQ(up.apply_down(), kVqeDownApplyNullInstance);
    // Scratch and context are both missing here, and the scratch is reported first. With good
    // scratch the next call gets the code for the context.
    EXPECT_EQ(AudioVqeVoiceUpApply(up.handle.data(), &up.io, nullptr, 0, &up.stats, nullptr), kVqeNullScratch);
    EXPECT_EQ(
        AudioVqeVoiceUpApply(up.handle.data(), &up.io, up.scratch_memory(), up.scratch_bytes(), &up.stats, nullptr),
        -4);
    // Flipping one bit is sure to change the guard word of the uplink instance. Apply and the set
    // call both look at it before they work on the instance, and each has its own code.
    reinterpret_cast<VqeVoiceHandle*>(up.handle.data())->up->guard1 ^= 1;
    EXPECT_EQ(up.apply_up(), kVqeUpApplyGuardBroken);
    EXPECT_EQ(up.set_up(plain_blob()), kVqeGuardBroken);
}

TEST(VqeApply, SecondLoudspeakerSharesTheFirstOnesAnalysis)
{
    constexpr size_t kFrame = 256;
    const std::vector<int16_t> input = tone(800, 8000, 16000, 12 * kFrame);
    Direction down = Direction::downlink();
    // The second channel plays at half the level.
    Blob blob = plain_blob().set(&ParamBlob::stereo, 1);
    // The percentage goes with its switch, and both are set in the second loudspeaker's record;
    // the first one's stays as it was.
    blob.fields.downlink[1].gainSwitch = 1;
    blob.fields.downlink[1].gainPercent = 50;
    ASSERT_EQ(down.init_down(blob), 0);
    down.frame(0, kFrame);
    down.frame(10, kFrame);
    // With stereo on, both output planes are required, so a missing slot 11 is an error.
    EXPECT_EQ(down.apply_down(), kVqeDownApplyNullOutput);
    down.frame(11, kFrame);
    // The returned samples are not needed. The checks below read the last frame of each output
    // from the planes.
    run(down, input, 0, kFrame, false);
    // The slots are crossed in stereo: the first loudspeaker comes out in slot 11 and the second,
    // at 50 percent, in slot 10. Anyone who changes the routing has to keep this.
    EXPECT_NEAR(amplitude(down.frames[11], 0), 8000, 30);
    EXPECT_NEAR(amplitude(down.frames[10], 0), 4000, 15);

    // Without the bit only one output is left.
    ASSERT_EQ(down.set_down(plain_blob()), 0);
    // After a set without stereo, slot 11 may be null again, although Init had prepared two
    // loudspeakers.
    down.io.slots[11] = nullptr;
    EXPECT_EQ(down.apply_down(), 0);
}

// In car mode the canceller writes its result back into the microphone planes, so after Apply a
// caller no longer finds the original samples there.
TEST(VqeCarMode, RewritesTwoMicrophonesAndSparesThemWithoutASecondReference)
{
    for (const int32_t rate : {16000, 48000}) {
        const size_t frame = static_cast<size_t>(rate) / 1000 * 16;
        Blob blob = shaping_blob(rate)
                        .set(&ParamBlob::uplinkEnable, kUpEchoCanceller)
                        .set(&ParamBlob::carMode, 1)
                        .set(&ParamBlob::referenceMode, 2);
        blob.set(&ParamBlob::micInputs, 2).set(&ParamBlob::micsUsed, 2).set(&ParamBlob::aecChannels, 2);
        Direction up = Direction::uplink();
        ASSERT_EQ(up.init_up(blob), 0);
        for (const int slot : {0, 1, 2, 10}) {
            up.frame(slot, frame);
        }
        const std::vector<int16_t> talker = tone(700, 6000, rate, 12 * frame);
        // The reference holds a constant value throughout, since `run` refills slot 1 alone.
        // Anything that leaked in would shift the microphone signal.
        std::fill(up.frames[0].begin(), up.frames[0].end(), int16_t{1234});
        const std::vector<int16_t> output = run(up, talker, 1, frame, true);
        EXPECT_NEAR(amplitude(output, output.size() / 2), 6000, rate == 16000 ? 2 : 600);
        // At 48000 Hz the canceller's 384 samples count three times, and the band split adds 46:
        // 1198 samples together.
        const size_t delay = rate == 16000 ? 384 : 3 * 384 + 46;  // the canceller's, and the band split's
        // This reads an input slot after the run. At 16000 Hz, sample 128 of the last frame was
        // input sample 2944 and must now hold sample 2944 - 384 = 2560 of the talker.
        EXPECT_NEAR(up.frames[1][frame / 2], talker[talker.size() - frame / 2 - delay], rate == 16000 ? 100 : 600)
            << "the far end must not get in";
    }
}

TEST(VqeCarMode, AKitThatCancelsItsOwnEchoKeepsEveryBand)
{
    constexpr size_t kFrame = 768;
    Direction up = Direction::uplink();
    // The echo canceller stays off, so car mode accepts the single microphone that it would refuse
    // with the canceller on.
    ASSERT_EQ(up.init_up(plain_blob(48000, 16).set(&ParamBlob::carMode, 1)), 0);
    for (const int slot : {0, 1, 10}) {
        up.frame(slot, kFrame);
    }
    for (const double hz : {1000, 7000, 9500, 12000, 15000, 18000}) {
        // The direction is not initialised again between the tones, so the first 20 of 40 frames
        // also give the previous tone time to die away. The margin is a tenth of the level.
        EXPECT_NEAR(amplitude(run(up, tone(hz, 6000, 48000, 40 * kFrame), 1, kFrame, true), 20 * kFrame), 6000, 600)
            << hz;
    }
}

// In the car it works on long frames only; elsewhere on short ones, too.
TEST(VqeCarMode, TheNeuralReducerRestsOnShortFrames)
{
    // Random weights will do, because the test asks whether the reducer changes the signal, not
    // how well it works.
    const std::vector<float> weights = float_test::random_noise_reduction_weights();
    const signals::Signal talker = signals::speech(16000, 1, 1, -20);
    const auto sent_with = [&](int32_t frame_ms, uint8_t car_mode, uint16_t enable) {
        const size_t frame = static_cast<size_t>(16 * frame_ms);
        // A new direction for every run, so that two outputs differ through the settings alone and
        // not through state left behind.
        Direction up = Direction::uplink();
        // The blob's pointers are not const, hence the cast. The weights live in the test body and
        // so outlast the direction that uses them.
        up.bin.noiseReduction = const_cast<float*>(weights.data());
        EXPECT_EQ(
            up.init_up(
                plain_blob(16000, frame_ms).set(&ParamBlob::carMode, car_mode).set(&ParamBlob::uplinkEnable, enable)),
            0);
        for (const int slot : {0, 1, 10}) {
            up.frame(slot, frame);
        }
        return run(up, signals::to_int16(talker), 1, frame, true);
    };
    for (const auto& [frame_ms, car_mode, rests] : {std::tuple{10, 1, true}, {16, 1, false}, {10, 0, false}}) {
        const auto mode = static_cast<uint8_t>(car_mode);
        // Outputs that agree in every sample mean that the reducer had no effect, compared with a
        // run in which its bit is off.
        EXPECT_EQ(sent_with(frame_ms, mode, kUpNeuralNr) == sent_with(frame_ms, mode, 0), rests)
            << frame_ms << " " << car_mode;
    }
}

TEST(VqeFixedPath, ConvertsFullBandFramesAroundTheChain)
{
    for (const uint32_t rate : {16000u, 48000u}) {
        // The fixed-point chain gets 10 ms frames: 160 samples at 16000 Hz and 480 at 48000 Hz.
        const size_t frame = rate / 100;
        Blob blob = {example_phone::as_params(ready_voice_params())};
        Direction up = Direction::uplink();
        // The path and the rate must be in the context before the first call, since they decide
        // how the blob is read and what Init prepares.
        up.context.fixedPath = 1;
        up.context.algoRate = rate;
        VqeSysConfig config{};
        ASSERT_EQ(AudioVqeVoiceGetSysConfig(&blob.params, &config, &up.context), 0);
        EXPECT_EQ(std::vector<int>(config.channels, config.channels + 5), (std::vector<int>{2, 1, 1, 1, 1}));
        EXPECT_EQ(config.msPerFrame, 10);
        // The same blob serves both rates, so the reported rate follows the context.
        EXPECT_EQ(config.rate, rate);
        ASSERT_EQ(up.init_up(blob), 0);
        for (const int slot : {0, 1, 2, 10}) {
            up.frame(slot, frame);
        }
        const std::vector<int16_t> input = tone(1000, 8000, static_cast<int>(rate), 40 * frame);
        EXPECT_NEAR(amplitude(run(up, input, 1, frame, true), 30 * frame), 8000, 20);
        EXPECT_EQ(up.stats.micRms[0], up.stats.outRms[0]);
        // The second microphone has a plane but no sound, so it reports the level for silence.
        EXPECT_EQ(up.stats.micRms[1], -110);
        // On this path the uplink's Init also makes the downlink usable, whereas a float uplink
        // handle refuses it. The far end goes into slot 0.
        EXPECT_NEAR(amplitude(run(up, input, 0, frame, false), 30 * frame), 8000, 20);
        EXPECT_EQ(up.stats.dlInRms, up.stats.dlOutRms);
        EXPECT_EQ(up.set_up(blob), 0);

        // Init fills this pointer and Apply checks it before each use. It is required at 16000 Hz
        // too, as the loop covers both rates.
        up.context.isrcTable = nullptr;
        EXPECT_EQ(up.apply_up(), kVqeConvertersDamaged);
    }
}

// The handset brings two, in slots 1 and 2 behind the reference.
TEST(VqeFixedPath, TakesSetsForMoreMicrophones)
{
    constexpr size_t kFrame = 160;
    const struct {
        uint8_t microphones, bypassed;
        std::array<uint8_t, 3> inputs;
        // The slot the test tone has to go into to be heard at the output. It depends on the
        // bypassed microphone as well as on the order of the inputs.
        int heard_slot;
        // 0 for a set that is accepted; otherwise it is added to `kVoiceCommonBase` to give the
        // code Init must answer.
        int32_t cause;  // of a refusal
    } cases[] = {{3, 0, {0, 1, 2}, 1, 0},
                 {4, 0, {3, 0, 1}, 2, 0},
                 {3, 1, {0, 1, 2}, 1, 0},
                 {3, 3, {0, 1, 2}, 2, 0},
                 {4, 4, {1, 2, 3}, 1, 0},
                 {5, 0, {0, 1, 2}, 0, kCommonBadMicCount},
                 {3, 5, {0, 1, 2}, 0, kCommonBadBypassMic}};
    for (const auto& c : cases) {
        AudioVoiceParams set = ready_voice_params();
        change_common(set, [&](AudioCommonParam& common) {
            common.micNum = c.microphones;
            common.bypassMic = c.bypassed;
            std::ranges::copy(c.inputs, common.slotInput);
        });
        Direction up = Direction::uplink();
        up.context.fixedPath = 1;
        up.context.algoRate = 16000;
        ASSERT_EQ(up.init_up({example_phone::as_params(set)}), c.cause != 0 ? kVoiceCommonBase + c.cause : 0);
        // A refused set has prepared nothing, so there are no frames to run.
        if (c.cause != 0) {
            continue;
        }
        for (const int slot : {0, 1, 2, 10}) {
            up.frame(slot, kFrame);
        }
        const std::vector<int16_t> input = tone(1000, 8000, 16000, 40 * kFrame);
        // The tone is played into one slot while the other microphone stays silent, so the full
        // level shows that the right slot was picked.
        EXPECT_NEAR(amplitude(run(up, input, c.heard_slot, kFrame, true), 30 * kFrame), 8000, 20) << int{c.bypassed};
    }
}

TEST(VqeFixedPath, RefusesAShortHandleBeforeItWritesAnything)
{
    const Blob blob = {example_phone::as_params(ready_voice_params())};
    Direction up = Direction::uplink();
    up.context.fixedPath = 1;
    up.context.algoRate = 16000;
    // A copy of the whole handle, to prove that the refused Init did not change a single word.
    const std::vector<uint64_t> untouched = up.handle;
    // Calls the entry point directly, because the stated size has to differ from the memory that
    // is really there.
    const auto init = [&](uint32_t handle_bytes) {
        return AudioVqeVoiceUpInitUp(up.handle.data(), handle_bytes, &blob.params, up.scratch_memory(),
                                     up.scratch_bytes(), &up.bin, &up.context);
    };
    // The exact limit: one byte less is refused and this size is accepted.
    constexpr uint32_t kNeededBytes = 263480;
    EXPECT_EQ(init(kNeededBytes - 1), kVqeHandleTooSmall);
    EXPECT_TRUE(up.handle == untouched);
    // The context must stay as it was too, or a later call could take the direction for
    // initialised.
    EXPECT_EQ(up.context.voiceState, nullptr);
    EXPECT_EQ(init(kNeededBytes), 0);
}

TEST(VqeConfig, ReadsTheLayoutAndStoresTheMusicMode)
{
    Blob blob = plain_blob().set(&ParamBlob::stereo, 2).set(&ParamBlob::micMap, 0x76543213);
    VqeAlgoContext context{};
    VqeSysConfig config{};
    ASSERT_EQ(AudioVqeVoiceGetSysConfig(&blob.params, &config, &context), 0);
    EXPECT_EQ(std::vector<int>(config.channels, config.channels + 5), (std::vector<int>{1, 1, 1, 1, 2}));
    EXPECT_EQ(config.msPerFrame, 16);
    EXPECT_EQ(config.rate, 16000u);
    EXPECT_EQ(config.mainMicIndex, 3);
    // Read from the lowest four bits upwards, this names the microphones 0, 1, 2 and 3.
    EXPECT_EQ(config.micIndexMap, 0x3210);

    EXPECT_EQ(AudioVqeVoiceSetSysConfig(&blob.params, 9), 0);
    EXPECT_EQ(AudioVqeVoiceSetSysConfig(&blob.params, 2), kVqeUnknownMusicMode);
    // The refused mode 2 must leave the blob alone, so the 9 stored before it is still there.
    EXPECT_EQ(read_param_blob(&blob.params).music.mode, 9);
}

TEST(VqeMonitor, ReportsLevelsOfTheFloatChains)
{
    // A context of zeros has `fixedPath` at 0, which selects the levels of the float chains.
    VqeAlgoContext context{};
    VqeFrameStats stats{};
    stats.agcLevel[0] = -30;
    stats.agcLevel[1] = 5;
    stats.micDisabled = 4;
    stats.dlInRms = -31;
    uint8_t log[16];
    ASSERT_EQ(AudioVqeVoiceGetStatLog(&context, log, &stats, 16), 0);
    // The first two bytes are the AGC's levels plus 90, held between 0 and 90: -30 becomes 60, and
    // 5 would become 95 but stops at 90.
    EXPECT_EQ(std::vector<int>(log, log + 4), (std::vector<int>{60, 90, 1, 0}));
    stats.agcLevel[0] = -100;
    AudioVqeVoiceGetStatLog(&context, log, &stats, 16);
    // -100 + 90 is below zero, so the byte stops at 0 and does not wrap round.
    EXPECT_EQ(log[0], 0);
    stats.dlOutRms = -2;
    std::copy_n(std::to_array<int16_t>({-3, -4, -5}).data(), 3, stats.micRms);
    stats.refRms[0] = -6;
    stats.mcStatus[1] = 1;
    stats.outRms[0] = -7;
    int32_t levels[8];
    ASSERT_EQ(AudioVqeVoiceGetBsdEchoDet(&context, levels, &stats, 8), 0);
    // The order of the eight values: far end in and out, three microphones, the reference, the
    // far-end talk flag and the output.
    const int expected_db[] = {-31, -2, -3, -4, -5, -6, 1, -7};
    for (int i = 0; i < 8; ++i) {
        // Q15 means times 32768, so -31 dB is -1015808. The flag is scaled in the same way and
        // reads 32768, not 1.
        EXPECT_EQ(levels[i], expected_db[i] * 32768) << i;
    }
}

TEST(VqeCarMode, CancelsEchoAgainstTheNeuralReference)
{
    constexpr size_t kFrame = 256;
    const signals::Signal far = signals::speech(16000, 3, 1, -20);
    // The echo is the far end 80 samples later, 5 ms at 16000 Hz, and 6 dB quieter.
    const signals::Signal echo = signals::scaled(signals::delayed(far, 80), -6);
    const std::vector<int16_t> played = signals::to_int16(far), heard = signals::to_int16(echo);
    const auto sent_with = [&](uint8_t reference_mode) {
        Blob blob = shaping_blob()
                        .set(&ParamBlob::uplinkEnable, kUpEchoCanceller)
                        .set(&ParamBlob::carMode, 1)
                        .set(&ParamBlob::referenceMode, reference_mode);
        blob.set(&ParamBlob::micInputs, 2).set(&ParamBlob::micsUsed, 2).set(&ParamBlob::aecChannels, 2);
        Direction up = Direction::uplink();
        EXPECT_EQ(up.init_up(blob), 0);
        const std::vector<int16_t>& out = up.frame(kVqeOutputSlot, kFrame);
        signals::Signal sent;
        for (size_t at = 0; at + kFrame <= played.size(); at += kFrame) {
            for (const int slot : {0, 1, 2}) {
                // Both microphones hear the echo and no talker, so whatever is sent is residue.
                // The planes are refilled before every call, which the canceller's rewriting of
                // them makes necessary.
                std::copy_n(&(slot == 0 ? played : heard)[at], kFrame, up.frame(slot, kFrame).begin());
            }
            EXPECT_EQ(up.apply_up(), 0);
            sent.insert(sent.end(), out.begin(), out.end());
        }
        return sent;
    };
    const signals::Signal neural = sent_with(1);
    // The first half gives the canceller time to adapt and is not measured.
    const size_t half = neural.size() / 2;
    EXPECT_GT(signals::level_db(echo, half) - signals::level_db(neural, half), 18);
    // The other reference mode must give a different output, or the switch would have no effect.
    EXPECT_FALSE(neural == sent_with(0));
}

// The chain uses two microphones at most, and the smallest array has four.
TEST(VqeBeamformer, RefusesFramesThatLackMicrophonesOfItsArray)
{
    // The table is all zeros. Its contents do not matter, because the frame is refused before
    // anything could be heard.
    std::vector<float> steering(2 * 3 * 4 * kSteeringBins);
    Direction up = Direction::uplink();
    up.bin.steering = steering.data();
    Blob blob = plain_blob().set(&ParamBlob::uplinkEnable, kUpBeamformer).set(&ParamBlob::micInputs, 4);
    blob.set(&ParamBlob::micsUsed, 2).set(&ParamBlob::beamformer, {4, 35, 30, 30, 1});
    // Init accepts this set; the missing microphones come to light when a frame is run.
    ASSERT_EQ(up.init_up(blob), 0);
    // All four microphones have planes, so the refusal cannot be due to a null input.
    for (const int slot : {0, 1, 2, 3, 4, 10}) {
        up.frame(slot, 256);
    }
    EXPECT_EQ(up.apply_up(), chain_code(kBeamformNoSpectrum, kBeamformerOffset));
}

TEST(VqeFixedPath, HandsOnTheChainsStatistics)
{
    Direction up = Direction::uplink();
    up.context.fixedPath = 1;
    up.context.algoRate = 16000;
    ASSERT_EQ(up.init_up({example_phone::as_params(ready_voice_params())}), 0);
    AudioVoiceStatLog log{};
    // A mark that no chain has written, which shows whether the call touched the record.
    log.whispers = 9;
    const auto read = [&](int32_t length) {
        return AudioVqeVoiceGetStatLog(&up.context, reinterpret_cast<uint8_t*>(&log), &up.stats, length);
    };
    // One byte too few is refused and the mark survives, so nothing is written in part.
    EXPECT_NE(read(sizeof(log) - 1), 0);
    EXPECT_EQ(log.whispers, 9);
    EXPECT_EQ(read(sizeof(log)), 0);
    // No frame has run yet, so the chain's own count of 0 replaces the mark.
    EXPECT_EQ(log.whispers, 0);
}

}  // namespace

// The level, equaliser and microphone modules of the fixed-point chain at 16 kHz, as a share of real time on
// one core: the way back to time alone, then with one module at a time, then with all. The aim for all of them
// in both directions together is 0.6 %. The bandwidth extension exists at 8 kHz only, and is timed there.
#include <benchmark/benchmark.h>

#include <span>

#include "algo/chain_fixed/level/ave.h"
#include "algo/chain_fixed/level/bwe.h"
#include "algo/chain_fixed/level/test_stages.h"
#include "algo/chain_fixed/mic/mic_state.h"
#include "algo/chain_fixed/scene/scene_classifier.h"
#include "bench/real_time.h"
#include "phone/sets.h"

namespace {

using namespace level_test;

// Each bit asks for one module, and a set of bits describes one benchmark. register_all registers
// run for each direction and each set that fits it. The function run configures the stages through
// switch_on, analyses the whole signal in advance and then replays the stored frames in the timed
// loop. There Watchers does the work that comes before the AGC, stages.finish goes back to time
// with the configured modules, and NoiseAids treats the resulting block in place. All three share
// the common state inside Stages, so their order within a frame matters.
enum Module {
    kAgc = 1 << 0,
    kDrc = 1 << 1,
    kEq = 1 << 2,
    kDynamicEq = 1 << 3,
    kLevelEq = 1 << 4,
    kMics = 1 << 5,
    kScenes = 1 << 6,
    kCompressor = 1 << 7,
    kDeesser = 1 << 8,
    kVolume = 1 << 9,
    kExtension = 1 << 10,
};
// 1024 - 1 = 1023 sets bits 0 to 9. This works only while the extension has the highest bit; a
// module added above it would be left out.
constexpr int kAll = kExtension - 1;  // that run at 16 kHz
// Indexed by Direction, so the entries must stand in the order of that enum's values.
constexpr int kNotInDirection[] = {kCompressor | kDeesser | kVolume | kExtension, kMics | kScenes};

// Passes a tuning on for each requested module that Stages runs itself. The bits for microphones,
// scenes, volume and extension have no effect here; Watchers and NoiseAids look at those.
void switch_on(Stages& stages, int modules)
{
    if ((modules & kAgc) != 0) {
        AudioAgcTuning agc = steady_agc(20);
        // The field counts quarters of a decibel: -12 dB is stored as -48.
        agc.targetQuarterDb = -12 * 4;
        agc.speechThresholdDb = -50;
        agc.gainStepCentiDb = 8;
        agc.toneShareQ7 = 90;
        stages.use(agc);
    }
    if ((modules & kDrc) != 0) {
        stages.use(AudioDrcParams{{-90, -60, -24, 0}, {-90, -56, -24, -12}, -55, 4, 20, 100, 0, 0, 0, 0});
    }
    // The dynamic and level-dependent parts are fields of the equaliser's tuning, so their bits do
    // nothing unless kEq is set as well.
    if ((modules & kEq) != 0) {
        AudioEqFirTuning eq = flat_eq();
        eq.gainsDb[10] = 3;
        if ((modules & kDynamicEq) != 0) {
            eq.dynamic = {5, 0, {}, 0, 24, 1, 4};
        }
        if ((modules & kLevelEq) != 0) {
            eq.level.upperHz = {500, 2000, 4000};
            eq.level.regions[0] = {kAudioEqRegionLimitBins, 0, 0, 24, 0, 0, 8};
            eq.level.regions[2] = {kAudioEqRegionCurve, 12, 45, 20, 2, 0, 8};
        }
        stages.use(eq);
    }
    if (stages.direction == kDown && (modules & kCompressor) != 0) {
        stages.use(AudioDdrcParams{6, 10, -45});
    }
    if (stages.direction == kDown && (modules & kDeesser) != 0) {
        stages.use(AudioDeesserParams{96, 160, 210, 10, 32, 128});
    }
}

// The pre-processing is done beforehand.
struct Analysed {
    std::vector<int32_t> bins;
    int32_t exponent;
    // A copy of the pitch state as it was right after this frame's analysis; run puts it back
    // before the frame is replayed.
    AudioCommonPitchState pitch;
    // Points into the signal held by run, which must outlive the stored frames.
    const int16_t* samples;
};

// The modules in front of the AGC. Both microphones hear the same.
struct Watchers {
    explicit Watchers(Stages& its_stages) : stages(its_stages)
    {
        const AudioMcParams params = example_phone::handset(stages.rate).mc;
        AudioMcInit(&mc, 0);
        require_ok(AudioMcSetParams(&mc, &params));
        AudioDnnInit(&dnn);
        // Watchers is built after run has analysed the signal, so these parameters apply to the
        // replay only.
        stages.frames.set_param(fixed_frame::plain_param(2));
    }

    void watch(Analysed& frame, int modules)
    {
        AudioCommonState& common = stages.common();
        for (AudioCommonMicSlot& mic : std::span(common.mic, 2)) {
            std::copy_n(frame.samples, common.frameLen, mic.frame);
            // The slot only points at the stored bins, whereas the samples above are copied; the
            // frame must therefore stay alive while the common state is in use.
            mic.spectrum = frame.bins.data();
            mic.exponent = static_cast<int16_t>(frame.exponent);
        }
        if ((modules & kMics) != 0) {
            require_ok(AudioMcApply(&mc, &common, 0, nullptr, kVoiceHandset, nullptr, stages.frames.scratch()));
        }
        if ((modules & kScenes) != 0) {
            zelvo_dnn_getfeat_HiFi(&dnn, &common);
        }
        // The network runs only when a full window of new frames has come together, not for every
        // frame, so its cost enters the result as an average.
        if (dnn.newFrames == kDnnWindowFrames) {
            require_ok(zelvo_dnn_apply(&dnn, dnn.window, &common.dnnClass, stages.frames.scratch()));
        }
    }

    Stages& stages;
    AudioMcState mc;
    AudioDnnState dnn;
};

// The modules behind the equaliser, with a noisy near end.
struct NoiseAids {
    // Sets up both modules whichever bits are asked for; follow decides which of them run. This is
    // outside the timed loop and so costs the result nothing.
    explicit NoiseAids(Stages& its_stages) : stages(its_stages)
    {
        const AudioAveParams volume =
            pack_ave_params({20, 9, {10, 10, 10, 10, 10, 10}, 1, 4, 30, 15, 31, true, {{18, 12}, {18, 6}}, 4, 0});
        require_ok(AudioAveInit(ave.get(), stages.common().rateIndex, 1));
        require_ok(AudioAveSetParams(ave.get(), &volume));
        const AudioBweParams extension = {96, 4, 48, 2, 48, {}, 1, 10, 0, 0, 0};
        require_ok(AudioBweInit(bwe.get()));
        require_ok(AudioBweSetParams(bwe.get(), &extension));
        // Set by hand after the signal has been analysed, so that analysis can't overwrite it.
        stages.common().subbandRms[0].aDb = stages.common().subbandRms[0].totalDb = -30;
    }

    // Works in place on the block that stages.finish has just left. The volume comes first, so an
    // extension in the same set would get its result as input.
    void follow(int modules)
    {
        int32_t* const frame = stages.block.data();
        if ((modules & kVolume) != 0) {
            require_ok(AudioAveApply(ave.get(), &stages.common(), frame, clamped, nullptr, nullptr));
        }
        if ((modules & kExtension) != 0) {
            // Reads the scratch memory of the frames as it stands now, so nothing may reuse that
            // memory between stages.finish and this call.
            const auto* const block = static_cast<const int32_t*>(stages.frames.scratch());
            require_ok(AudioBweApply(bwe.get(), &stages.common(), frame, block, frame, 1, scratch.get()));
        }
    }

    Stages& stages;
    Memory<AudioAveState> ave{kAudioAveStateBytes};
    Memory<AudioBweState> bwe{kAudioBweStateBytes};
    // Kept apart from the scratch memory of the frames, which is an input of the same call.
    Memory<void> scratch{kAudioBweScratchBytes};
    int16_t clamped[kCommonMaxFrame];
};

void run(benchmark::State& state, Direction direction, int modules)
{
    // The extension bit alone decides the rate of the whole run, analysis included.
    Stages stages(direction, (modules & kExtension) != 0 ? kRateIndex8k : kRateIndex16k);
    switch_on(stages, modules);
    // A reference, not a copy: assigning to it in the loop changes the common state that the
    // modules read.
    AudioCommonPitchState& pitch = direction == kUp ? stages.common().upPitch : stages.common().dnPitch;
    const std::vector<int16_t> talk = signals::to_int16(signals::followed_by(
        signals::mix(signals::speech(stages.rate, 4, 3, -26), signals::noise(stages.rate, 4.5, 1, -60)),
        signals::silence(stages.rate, 0.5)));
    std::vector<Analysed> frames;
    for (size_t at = 0; at < talk.size(); at += stages.frames.frame_len()) {
        const fixed_frame::Spectrum spectrum = stages.analyse(&talk[at]);
        // The bins are copied, fftLen + 2 values for the real and imaginary parts of fftLen / 2 +
        // 1 bins, so each stored frame owns its spectrum.
        frames.push_back(
            {{spectrum.bins, spectrum.bins + stages.common().fftLen + 2}, spectrum.exponent, pitch, &talk[at]});
    }
    Watchers watchers(stages);
    NoiseAids aids(stages);

    size_t next = 0;
    const double start = cpu_seconds();
    for (auto _ : state) {
        Analysed& frame = frames[next++ % frames.size()];
        // Without this, all frames would be replayed with the pitch of the last one analysed.
        pitch = frame.pitch;
        if ((modules & (kMics | kScenes)) != 0) {
            watchers.watch(frame, modules);
        }
        stages.finish({frame.bins.data(), frame.exponent});
        aids.follow(modules);
    }
    // Each iteration handles one frame of 10 ms, hence 0.01 seconds of audio.
    report_share_of_real_time(state, cpu_seconds() - start, 0.01);
}

// The return value has no meaning of its own; it lets the initialiser of a constant make the call
// before main starts.
bool register_all()
{
    const std::pair<const char*, int> sets[] = {{"all off", 0},
                                                {"AGC", kAgc},
                                                {"DRC", kDrc},
                                                {"EQ", kEq},
                                                {"EQ, dynamic", kEq | kDynamicEq},
                                                {"EQ, level-dependent", kEq | kLevelEq},
                                                {"EQ, compressor", kEq | kCompressor},
                                                {"EQ, de-esser", kEq | kDeesser},
                                                {"EQ, adaptive volume", kEq | kVolume},
                                                {"EQ, extension (8 kHz)", kEq | kExtension},
                                                {"microphone management", kMics},
                                                {"scene classifier", kScenes},
                                                {"AGC, DRC, EQ", kAgc | kDrc | kEq},
                                                {"all on", kAll}};
    for (const Direction direction : {kUp, kDown}) {
        for (const auto& [name, modules] : sets) {
            // A set with a module foreign to the direction is skipped, except kAll, which is
            // trimmed below instead: 1023 becomes 127 for the uplink and 927 for the downlink.
            if (modules == kAll || (modules & kNotInDirection[direction]) == 0) {
                const std::string title =
                    std::string(direction == kUp ? "fixed level up/" : "fixed level down/") + name;
                benchmark::RegisterBenchmark(title.c_str(), run, direction, modules & ~kNotInDirection[direction]);
            }
        }
    }
    return true;
}

const bool kRegistered = register_all();

}  // namespace

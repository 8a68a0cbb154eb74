// Parameter blobs come from files. Whatever they say, the float chains refuse them or run inside
// the memory that the caller sized by them. What they accept never fails a frame, and when the
// call falls silent, so do they.
//
// Byte 0 chooses the direction and one of the example phone's sets, byte 1 what else is switched
// on. Every four bytes after them change a field: the first half of them comes with Init, the rest
// in the call. A change that is refused is taken back, so that every input ends with a whole call.
//
// Slow: a run takes one input in 12.
#include <array>
#include <span>

#include "algo/nr_float/neural/test_weights.h"
#include "algo/vqe/call_fixture.h"
#include "fuzz/call_fuzz.h"
#include "phone/sets.h"

namespace {

using signals::Signal;

constexpr double kTalkSeconds = 0.3;  // passes the start-up of both noise reducers
constexpr size_t kFewFrames = 3;

// A byte or a word of a module's record.
struct Change {
    uint8_t record;
    uint8_t place;  // its highest bit: a word
    uint8_t value;
    uint8_t high;  // with an odd one the value chooses one of kTelling
};
// Most fields are small numbers, and break at their ends.
constexpr int16_t kTelling[] = {0, 1, 2, 3, 10, 100, 127, 128, 255, -1, -2, 1000, 10000, 16384, 32767, -32768};

Blob starting_set(uint8_t choice, uint8_t additions)
{
    const int32_t rate = (choice & 2) != 0 ? 48000 : 16000;
    const ParamBlob shaping = shaping_blob(rate).fields;
    const ParamBlob sets[] = {example_phone::headset(rate), example_phone::loudspeaker(rate),
                              example_phone::car_kit(rate), example_phone::loudspeaker_with_faulty_microphone(rate)};
    Blob blob;
    ParamBlob& set = blob.fields = sets[choice >> 2 & 3];
    if ((choice & 16) != 0 && set.carMode == 0) {
        set.frameMs = 10;
        set.uplinkFft = set.downlinkFft = 512;
    }
    if ((additions & 1) != 0) {
        set.uplinkEnable ^= kUpWienerNr | kUpMultimicNr;  // the other of the two
    }
    if ((additions & 2) != 0) {
        set.uplinkEnable |= kUpDpga | kUpComfortNoise;
        set.dpga = shaping.dpga;
        set.comfortNoise = shaping.comfortNoise;
    }
    if ((additions & 4) != 0) {
        set.uplinkEnable |= kUpMicManagement;
        set.micManagement = shaping.micManagement;
    }
    if ((additions & 8) != 0) {
        set.stereo = 1;
        set.downlinkEnable[1] = set.downlinkEnable[0];
        set.downlink[1] = set.downlink[0];
    }
    if ((additions & 0x70) == 0x70) {  // these take long
        set.uplinkEnable |= kUpDereverb | kUpNeuralNr | kUpMusicDetection | kUpNeuralResidualEcho;
        set.downlinkEnable[0] |= kDownMusicDetection;
        set.dereverb = {1, 10};
        set.music = set.downlinkMusic = AUDIOVQE_MUSICDETECTION_PARAMS_TAB;
    }
    return blob;
}

template <typename... Records>
void change_one_of(const Change& change, Records&... records)
{
    const std::span<uint8_t> all[] = {std::span(reinterpret_cast<uint8_t*>(&records), sizeof(records))...};
    const std::span<uint8_t> record = all[change.record % std::size(all)];
    const bool word = change.place >= 128;
    const size_t place = change.place % 128 % record.size() & ~size_t{word};
    const int value =
        change.high % 2 == 1 ? kTelling[change.value % std::size(kTelling)] : change.high * 256 + change.value;
    record[place] = static_cast<uint8_t>(value);
    if (word && place + 1 < record.size()) {
        record[place + 1] = static_cast<uint8_t>(value >> 8);
    }
}

void apply(const Change& change, ParamBlob& set, bool up)
{
    DownlinkChannelBlob& down = set.downlink[0];
    auto& header = reinterpret_cast<std::array<uint8_t, offsetof(ParamBlob, carNlp)>&>(set);
    if (up) {
        change_one_of(change, header, set.carNlp, set.aec, set.comfortNoise, set.agc, set.eq, set.wienerNr, set.drc,
                      set.limiter, set.beamformer, set.dereverb, set.dpga, set.multimicNr, set.micManagement);
    } else {
        change_one_of(change, header, set.downlinkWienerNr, down.agc, down.eq, down.drc, down.limiter, down.gainSwitch,
                      down.gainPercent);
    }
}

using Samples = std::vector<int16_t>;

struct Sounds {
    Samples far_end, microphone;
};

enum Scene { kDoubleTalk, kBlast, kSilence };

const Sounds& sounds(Scene scene, uint32_t rate)
{
    static const auto all_at = [](int at_rate) {
        using namespace signals;
        const Signal far_end = speech(at_rate, kTalkSeconds, 1, -20);
        const Signal near_end = mix(speech(at_rate, kTalkSeconds, 2, -26), noise(at_rate, kTalkSeconds, 3, -50, 0.9));
        const Samples none(samples_in(kSilenceSeconds, at_rate));
        return std::array<Sounds, 3>{
            {{to_int16(far_end), to_int16(mix(near_end, heard_in({.gain_db = -6}, far_end, at_rate)))},
             {to_int16(noise(at_rate, kTalkSeconds, 4, 0)), to_int16(noise(at_rate, kTalkSeconds, 5, 0))},
             {none, none}}};
    };
    static const auto at_16_khz = all_at(16000), at_48_khz = all_at(48000);
    return (rate == 16000 ? at_16_khz : at_48_khz)[scene];
}

struct Call {
    Direction& direction;
    const bool up;
    VqeSysConfig config{};

    int32_t init(const Blob& blob)
    {
        const int32_t error = AudioVqeVoiceGetSysConfig(&blob.params, &config, &direction.context);
        return error != 0 ? error : up ? direction.init_up(blob) : direction.init_down(blob);
    }
    int32_t set(const Blob& blob) { return up ? direction.set_up(blob) : direction.set_down(blob); }

    int32_t frame(const Sounds& sounds, size_t at)
    {
        const size_t length = frame_length();
        const int references = up ? config.channels[2] : config.channels[3];
        const int inputs = references + (up ? config.channels[0] : 0);
        for (int slot = 0; slot < inputs; ++slot) {
            const Samples& sound = slot < references ? sounds.far_end : sounds.microphone;
            std::copy_n(&sound[at], length, direction.frame(slot, length).begin());
        }
        for (int output = 0; output < outputs(); ++output) {
            direction.frame(kVqeOutputSlot + output, length);
        }
        return up ? direction.apply_up() : direction.apply_down();
    }

    // The set in force was accepted. Returns what leaves, the frames of all outputs in turn.
    Signal play(const Sounds& sounds, size_t frames = SIZE_MAX)
    {
        Signal out;
        const size_t end = std::min(frames, sounds.far_end.size() / frame_length()) * frame_length();
        for (size_t at = 0; at < end; at += frame_length()) {
            if (const int32_t error = frame(sounds, at); error != 0) {
                std::fprintf(stderr, "a frame answers %d\n", error);
                std::abort();
            }
            for (const Samples& sent : std::span(direction.frames).subspan(kVqeOutputSlot, outputs())) {
                out.insert(out.end(), sent.begin(), sent.end());
            }
        }
        return out;
    }

    int outputs() const { return up ? config.channels[1] : config.channels[4]; }
    size_t frame_length() const { return config.msPerFrame * config.rate / 1000; }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size < 2) {
        return 0;
    }
    const bool up = (data[0] & 1) != 0;
    const Scene scene = (data[0] & 32) != 0 ? kBlast : kDoubleTalk;
    Blob blob = starting_set(data[0], data[1]);
    std::vector<Change> changes;
    for (size_t at = 2; at + sizeof(Change) <= size; at += sizeof(Change)) {
        changes.push_back({data[at], data[at + 1], data[at + 2], data[at + 3]});
    }

    static Direction directions[] = {Direction::downlink(), Direction::uplink()};
    // Parameter files of their full sizes, so that the stages that want one run too.
    static std::vector<uint64_t> steering(73'728 / 8), echo(843'016 / 8);
    static std::vector<float> music = random_floats(kMusicWeightCount, 1, 0.2);
    static std::vector<float> noise = float_test::random_noise_reduction_weights();
    Call call{directions[up], up};
    call.direction.bin = {music.data(), steering.data(), noise.data(), echo.data()};

    size_t next = 0;
    for (; next < changes.size() / 2; ++next) {
        const Blob before = blob;
        apply(changes[next], blob.fields, up);
        if (call.init(blob) != 0) {
            blob = before;
        }
    }
    if (call.init(blob) != 0) {
        std::abort();  // a start that is no longer accepted would leave nothing to look at
    }
    const Sounds& sound = sounds(scene, call.config.rate);
    const bool silent_end = falls_silent(data, size);
    const size_t frames = silent_end ? SIZE_MAX : kFewFrames;
    call.play(sound, frames);
    for (; next < changes.size(); ++next) {
        const Blob before = blob;
        apply(changes[next], blob.fields, up);
        if (call.set(blob) != 0) {
            // It may have got half of the way. A frame may fail then, but nothing worse.
            call.frame(sound, 0);
            blob = before;
        }
    }
    if (call.set(blob) != 0) {
        std::abort();
    }
    call.play(sound, frames);
    if (silent_end) {
        expect_near_silence(call.play(sounds(kSilence, call.config.rate)), up ? "uplink" : "downlink");
    }
    return 0;
}

// Whatever a caller asks of the fixed-point chain, it is refused or runs inside the smallest
// memory, and a set that was accepted never fails a frame. When the call falls silent, so does it.
//
// Bytes 0 and 1 choose a valid set with every module of one device on, and the configuration.
// The rest is a list of requests, each a byte and its arguments. The most frequent one
// scrambles a module's record as far as the chain accepts it. At the end the set is applied and
// played, so that five bytes already bring a strange record to its module's frame.
//
// Slow: a run takes one input in 25.
#include "algo/chain_fixed/test_chain.h"
#include "fuzz/call_fuzz.h"
#include "phone/sets.h"

namespace {

using signals::Signal;

constexpr int kMostFrames = 64;  // of each direction: a fade out and in, and some more
constexpr int kLastFrames = 4;
constexpr int kTalkFrames = 30;  // just before a silence
// Each scramble makes up to 8 tries and one input 48 in all, so six scrambles use them up and
// later ones only apply the set again.
constexpr int kTriesPerRecord = 8;
constexpr int kMostTries = 48;

class Input {
public:
    Input(const uint8_t* data, size_t size) : rest_(data, size) {}

    bool empty() const { return rest_.empty(); }
    // An input that has run out goes on giving zeros, so a request that is cut short still gets
    // its arguments.
    uint8_t byte()
    {
        if (empty()) {
            return 0;
        }
        const uint8_t first = rest_[0];
        rest_ = rest_.subspan(1);
        return first;
    }

    // One byte of a record.
    template <typename Record>
    void change(Record& record)
    {
        const size_t low = byte();
        // Only a record of more than 256 bytes spends a second byte on the position. The bytes
        // 0x10 and 0x01 mean 0x110, which is 272, before the remainder brings it inside the
        // record.
        const size_t at = (sizeof(record) > 256 ? low | size_t{byte()} << 8 : low) % sizeof(record);
        reinterpret_cast<uint8_t*>(&record)[at] = byte();
    }

private:
    std::span<const uint8_t> rest_;
};

// Eight rows, chosen by the low three bits of the first byte. The reducers are added to the uplink
// modules that every device has on, and scenes becomes dnnEnable.
const struct Device {
    uint16_t mode;
    uint16_t reducers;
    bool scenes;
} kDevices[] = {
    {kVoiceHandset, kVoiceUpTmnr, false},
    {kVoiceHandset, kVoiceUpTmnr, true},
    {kVoiceHandset, kVoiceUpAnr, false},
    {kVoiceHandsFree, kVoiceUpAnr | kVoiceUpHfnr, false},
    {kVoiceHandsFree, kVoiceUpMmhf, false},
    {kVoiceHandsFree, kVoiceUpMmhf | kVoiceUpHfnr, false},
    {kVoiceHeadset, kVoiceUpAnr | kVoiceUpWnr, false},
    {kVoiceHeadset, kVoiceUpMmhes, false},
};

// tuned: with the example phone's records for the modules that it has on.
AudioVoiceParams starting_set(const Device& device, bool tuned, bool stereo)
{
    constexpr uint16_t kUpOnEveryDevice =
        kVoiceUpAec | kVoiceUpAgc | kVoiceUpDrc | kVoiceUpEq | kVoiceUpLimiter | kVoiceUpMc | kVoiceUpDpga;
    constexpr uint16_t kAllDown = 0x1FF;
    AudioVoiceParams set = ready_voice_params(kUpOnEveryDevice | device.reducers, kAllDown);
    if (tuned) {
        const AudioVoiceParams phone = example_phone::handset(16000);
        // Copies a record of the phone only if the phone has its module on; otherwise the one from
        // ready_voice_params stays.
        const auto take = [&](auto record, int on) { set.*record = on != 0 ? phone.*record : set.*record; };
        const auto [up, down] = phone.enables;
        take(&AudioVoiceParams::aec, up & kVoiceUpAec);
        // Needs the bit in the phone and in the device: a device with another reducer keeps the
        // record that was made ready for it.
        take(&AudioVoiceParams::reducer, up & device.reducers & kVoiceUpTmnr);
        take(&AudioVoiceParams::anrUp, up & (kVoiceUpAnr | kVoiceUpTmnr));
        // This record has no bit among the enables, so a comfort level other than 0 counts as on.
        take(&AudioVoiceParams::fmp, phone.fmp.comfortLevel);
        take(&AudioVoiceParams::agcUp, up & kVoiceUpAgc);
        take(&AudioVoiceParams::drcUp, up & kVoiceUpDrc);
        take(&AudioVoiceParams::eqUp, up & kVoiceUpEq);
        take(&AudioVoiceParams::limiterUp, up & kVoiceUpLimiter);
        take(&AudioVoiceParams::mc, up & kVoiceUpMc);
        take(&AudioVoiceParams::anrDn, down & kVoiceDnAnr);
        take(&AudioVoiceParams::agcDn, down & kVoiceDnAgc);
        take(&AudioVoiceParams::drcDn, down & kVoiceDnDrc);
        take(&AudioVoiceParams::limiterDn, down & kVoiceDnLimiter);
    }
    set.eqDn.compensationBits = set.second.eq.compensationBits = 1 << 4;  // the bells run
    set.second.enables = kAllDown;
    change_common(set, [&](AudioCommonParam& common) {
        common.micNum = (device.reducers & kVoiceUpHfnr) != 0 ? 3 : 2;
        // The last microphone's index: 2 of three microphones with kVoiceUpHfnr, otherwise 1 of
        // two.
        common.slotInput[2] = common.micNum - 1;
        common.dnnEnable = device.scenes;
        common.stereoEnable = common.secondRefEnable = stereo;
        common.xoverTypeMain = stereo ? kCrossoverHighPass : kCrossoverNone;
        common.noiseTypeEnable = common.soundFieldEnable = common.hpfUpSel = tuned;
    });
    return set;
}

AudioVoiceSysConfig config_of(uint16_t mode, uint8_t choice)
{
    // The low two bits give 0, 1 or 2, and a 3 becomes 1, which therefore comes up twice as often.
    // Bits 2 to 4 choose the input rate, the width and stereo.
    AudioVoiceSysConfig config = voice_config(mode, (choice & 3) == 3 ? 1 : choice & 3);
    config.inRateIndex = (choice & 4) != 0 ? uint16_t{kRateIndex32k} : config.rateIndex;
    config.bitWidth = (choice & 8) != 0 ? 24 : 16;
    config.stereo = (choice & 16) != 0;
    return config;
}

const std::vector<Signal>& sounds()
{
    constexpr int kRate = 32000;  // played slower at the other rates
    // 64 + 4 + 30 frames of 10 ms are 0.98 s, as much as one call can play. Raise any of the three
    // counts and the sounds grow along with it.
    constexpr double kSeconds = (kMostFrames + kLastFrames + kTalkFrames) * 0.01;
    // Play picks from these with three bits, so there have to be eight.
    static const std::vector<Signal> all = {
        signals::speech(kRate, kSeconds, 1, -20), signals::silence(kRate, kSeconds),
        signals::noise(kRate, kSeconds, 2, 6),    signals::noise(kRate, kSeconds, 3, -86),
        signals::tone(kRate, kSeconds, 1000, -3), signals::tone(kRate, kSeconds, 15990, 20),
        signals::speech(kRate, kSeconds, 4, 0),   Signal(signals::samples_in(kSeconds, kRate), -32768),
    };
    return all;
}

auto records_of(AudioVoiceParams& set)
{
    // The spans point into the set itself, so writing to one changes the set, and they are valid
    // only as long as it lives. Some overlap: the dynamic and level stages also lie inside their
    // equaliser.
    const auto bytes_of = [](auto&... records) {
        return std::array{std::span(reinterpret_cast<uint8_t*>(&records), sizeof(records))...};
    };
    // The equalisers' many band gains would crowd out their other stages.
    return bytes_of(set.common, set.calibration, set.dpga, set.mc, set.aec, set.reducer, set.anrUp, set.fmp, set.agcUp,
                    set.drcUp, set.eqUp, set.eqUp.dynamic, set.eqUp.level, set.limiterUp, set.anrDn, set.agcDn,
                    set.drcDn, set.ddrc, set.eqDn, set.eqDn.dynamic, set.eqDn.level, set.deesser, set.dnnSetA,
                    set.dnnSetB, set.limiterDn, set.second);
}

// The chain under test and the set that is to be applied next. The two may differ: some requests
// change the set without giving it to the chain, so it can be one that the chain would refuse.
struct Call {
    TestChain chain;
    AudioVoiceParams set;
    const bool only_talk;  // for three seconds, the comfort noise remembers a blast
    AudioVoiceCompensation compensation{};
    int frames = 0;
    int tries = 0;

    // Parked and stored sets haven't been checked yet.
    template <typename Frame>
    void expect_success(Frame frame) const
    {
        // The state is judged before the frame runs, since the frame may itself end a fade or take
        // over a set and so hide why it was allowed to fail.
        const AudioVoiceState& state = *chain.state;
        const bool may_fail = state.magic != kVoiceRunning || is_fading_out(state.upFade) ||
                              is_fading_out(state.dnFade) || state.backup.stored;
        if (frame() != kVoiceOk && !may_fail) {
            std::abort();
        }
    }

    // choice: three bits for each of the main microphone and the far end, and two for the directions that rest.
    void play(int count, uint8_t choice)
    {
        choice = only_talk ? 0 : choice;
        // A choice of 26 is 011 010 in bits: the far end plays sound 3, the talker sound 2 and the
        // second microphone sound 2 ^ 3 = 1.
        const Signal& far_end = sounds()[choice >> 3 & 7];
        const Signal& talker = sounds()[choice & 7];
        const std::vector<Signal> references = {far_end, talker};
        const std::vector<Signal> microphones = {talker, sounds()[(choice ^ choice >> 3) & 7], far_end, talker};
        // The count lives in the call, so each play goes on in the sounds where the last one
        // stopped. It also advances for a direction that rests.
        for (const int end = frames + count; frames < end; ++frames) {
            if ((choice & 64) == 0) {
                expect_success([&] { return chain.frame_up(microphones, references, frames * chain.frame_length()); });
            }
            if ((choice & 128) == 0) {
                expect_success([&] { return chain.frame_down(far_end, frames * chain.frame_length()); });
            }
        }
    }

    void fall_silent()
    {
        // Two seconds in frames of 10 ms: 200 of them.
        constexpr int kFrames = static_cast<int>(kSilenceSeconds * 100);
        play(kTalkFrames, 0);
        Signal sent, played;
        for (int frame = 0; frame < kFrames; ++frame) {
            expect_success([&] { return chain.frame_up({}, {}); });
            // Both directions write to the same output buffer, so the uplink's samples must be
            // kept before the downlink's frame runs.
            sent.insert(sent.end(), chain.out.begin(), chain.out.end());
            expect_success([&] { return chain.frame_down({}); });
            played.insert(played.end(), chain.out.begin(), chain.out.end());
        }
        // Only the last eighth is measured, a quarter of a second, so filters and gains have 1.75
        // s to settle.
        expect_near_silence(sent, "uplink");
        expect_near_silence(played, "downlink");
    }

    // The record must be a part of the set, as it is the whole set that the chain accepts or
    // refuses. The tries so far go into the seed, so the same byte later in an input brings other
    // changes.
    void scramble(std::span<uint8_t> record, uint8_t seed)
    {
        constexpr uint8_t kEnds[] = {0, 1, 127, 128, 255};
        signals::Random random(seed + 256 * static_cast<uint32_t>(tries));
        const auto below = [&](size_t end) { return static_cast<size_t>(random.between(0, static_cast<double>(end))); };
        for (const int end = std::min(tries + kTriesPerRecord, kMostTries); tries < end; ++tries) {
            const AudioVoiceParams before = set;
            // Changes at least one byte and at most about an eighth of the record. The values are
            // either random or at the ends of a signed or unsigned byte, where limits are likely
            // to lie.
            for (size_t changes = 1 + below(1 + record.size() / 8); changes > 0; --changes) {
                const size_t value = below(2) == 0 ? below(256) : kEnds[below(std::size(kEnds))];
                record[below(record.size())] = static_cast<uint8_t>(value);
            }
            if (chain.set(set) != kVoiceOk) {
                // Without this, one refused change would spoil all the tries after it. So changes
                // add up only as far as they are accepted.
                set = before;
            }
        }
        // The last try may have been refused, or no tries were left and the loop did nothing:
        // either way the chain is given the set that was kept.
        chain.set(set);
    }

    void change_compensation(Input& input)
    {
        const AudioVoiceCompensation before = compensation;
        AudioVoiceBiquadTable& bells = compensation.iirSpeaker;
        signals::Random random(input.byte());
        // The first value is drawn on a logarithmic scale, so low ones come up as readily as high
        // ones. The next line may then break any byte of the table, its count included.
        bells.bells[0] = {static_cast<uint16_t>(16000 * signals::amplitude_of(random.between(-80, 0))),
                          static_cast<int8_t>(random.between(-40, 40)), static_cast<uint8_t>(random.between(0, 12))};
        input.change(bells);
        compensation.iirReceiver = bells;
        input.change(compensation.firSpeaker);
        if (set_voice_compensation(*chain.state, compensation, &chain.scratch) != kVoiceOk) {
            // Back to the tables from before, so that store_scenes and the next change don't build
            // on refused ones.
            compensation = before;
        }
    }

    void store_scenes()
    {
        const AudioVoiceCompensation& c = compensation;
        // The set goes in as it is, even if the chain has never checked it, which is why frames
        // may fail once something is stored. Speaker and receiver tables change places between the
        // scenes.
        const void* const blocks[] = {&set,           &set,           &set,           nullptr,
                                      &c.firSpeaker,  &c.firReceiver, &c.iirSpeaker,  &c.iirReceiver,
                                      &c.firReceiver, &c.firSpeaker,  &c.iirReceiver, &c.iirSpeaker};
        AudioVoiceBakupParams(chain.state, blocks, kVoiceTableBytes);
    }

    void read_everything() const
    {
        AudioVoiceParams back{};
        AudioVoiceGetParams(chain.state, &back, sizeof(back));
        for (const auto getter : {AudioVoiceGetStatLog, AudioVoiceGetBsdEchoDet, AudioVoiceGetBsdLog,
                                  AudioVoiceGetDmdLog, AudioVoiceGetMcps}) {
            getter(chain.state, &back, sizeof(back));
        }
    }

    void serve(Input& input)
    {
        // Of the 32 values, 14 to 31 scramble a record, 11 to 13 change a byte anywhere in the
        // set, 8 and 9 play, and the others have one request each.
        switch (input.byte() % 32) {
            case 0:
                chain.set(set);
                break;
            case 1:
                chain.reset_and_set(set);
                break;
            case 2:
                // The configuration may be one that the reset refuses. Frames may then fail for as
                // long as the chain isn't running.
                input.change(chain.config);
                AudioVoiceReset(&chain.config, chain.state);
                break;
            case 3:
                AudioVoiceSoftSetParams(&chain.io, &set, &chain.scratch, sizeof(set), 0);
                break;
            case 4:
                change_compensation(input);
                break;
            case 5:
                store_scenes();
                break;
            case 6:
                input.change(chain.dynamic);
                break;
            case 7:
                AudioVoiceDnGainControl(&chain.io, static_cast<int8_t>(input.byte()));
                break;
            case 8:
            case 9: {
                // At most 23 frames, and no more than are left of the 64. The two bytes are read
                // in separate statements because the order in which arguments are evaluated isn't
                // fixed.
                const int count = std::min(input.byte() % 24, kMostFrames - frames);
                play(count, input.byte());
                break;
            }
            case 10:
                input.change(set.enables);
                break;
            case 11:
            case 12:
            case 13:
                // Neither checked nor applied here: a later request or the end of the input hands
                // the set over.
                input.change(set);
                break;
            default: {
                const auto records = records_of(set);
                const std::span<uint8_t> record = records[input.byte() % records.size()];
                scramble(record, input.byte());
            }
        }
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    Input input(data, size);
    const uint8_t start = input.byte();
    const uint8_t setup = input.byte();
    const Device& device = kDevices[start % 8];
    const AudioVoiceSysConfig config = config_of(device.mode, setup);
    const AudioVoiceParams set = starting_set(device, (start & 8) != 0, config.stereo != 0);
    // Bit 5 of the second byte chooses the larger scratch memory; without it the chain has to
    // manage with the minimum.
    const uint32_t scratch_bytes = (setup & 32) != 0 ? kVoiceLargeScratchBytes : kVoiceMinScratchBytes;
    const uint32_t spare_bytes = device.reducers == (kVoiceUpMmhf | kVoiceUpHfnr) ? kAudioHfnrStateBytes : 0;

    // Throws if a module no longer accepts its starting record.
    const bool silent_end = falls_silent(data, size);
    // Whether the call ends in silence must be known from the start, as it limits what play may
    // use before.
    Call call{TestChain(set, config, scratch_bytes, spare_bytes), set, silent_end};
    // A request fills only the first bell, so each table begins with a count of one.
    call.compensation.iirReceiver.count = call.compensation.iirSpeaker.count = 1;
    call.compensation.iirReceiver.bells[0] = call.compensation.iirSpeaker.bells[0] = {1000, 6, 2};
    while (!input.empty()) {
        call.serve(input);
    }
    // The set may have been changed since it was last checked. If it is refused here, the frames
    // still run, but silence isn't judged.
    const bool accepted = call.chain.set(call.set) == kVoiceOk;
    // The upper four bits of the first byte and the upper two of the second make a choice below
    // 64, so neither direction rests. 0xA8 and 0x40 give 10 + 16 = 26.
    call.play(kLastFrames, static_cast<uint8_t>(start >> 4 | setup >> 6 << 4));
    if (accepted && silent_end) {
        call.fall_silent();
    }
    call.read_everything();
    return 0;
}

// Parameter blobs and a direction's memory, for tests, benchmarks and fuzzing.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <vector>

#include "algo/vqe/chain/param_blob.h"
#include "algo/vqe/vqe.h"

// A blob as bytes and by its fields.
union Blob {
    // Being the member with an initialiser, this one is active at first and starts from zeros.
    VqeVoiceParams params{};
    ParamBlob fields;

    // T is deduced from the field alone, since type_identity_t keeps the value out of it. A plain
    // 1 therefore converts to the field's type instead of clashing with it. Returning the blob
    // lets calls be chained.
    template <typename T>
    Blob& set(T ParamBlob::*field, std::type_identity_t<T> value)
    {
        fields.*field = value;
        return *this;
    }
};

// Everything off: the sound passes. One reference, one microphone, one output.
inline Blob plain_blob(int32_t rate = 16000, int32_t frame_ms = 16)
{
    Blob blob;
    // Zeros switch off each stage and map that isn't named below.
    ParamBlob fields{};
    // check_uplink_header refuses a blob without a microphone, and one with more outputs than
    // microphones in use.
    fields.micInputs = fields.micsUsed = 1;
    fields.refInputs = fields.refsUsed = 1;
    fields.aecChannels = 1;
    fields.outputs = 1;
    // Both directions get one rate, because check_downlink_header refuses a blob whose rates
    // differ.
    fields.uplinkRate = fields.downlinkRate = rate;
    // The FFT length must suit frameMs: 1024 goes with 16 ms and 512 with 10 ms. A frame_ms of 20
    // would give 512 and be refused with kVqeDownBadRateOrFrame.
    fields.uplinkFft = fields.downlinkFft = frame_ms == 16 ? 1024 : 512;
    fields.outputGainPercent = 100;
    fields.statsOn = 1;
    fields.micMap = fields.refMap = fields.micManagementMap = kStraightMap;
    fields.frameMs = frame_ms;
    std::memcpy(&blob.params, &fields, sizeof(fields));
    return blob;
}

// Echo canceller, noise reducer and all level modules, gently set.
inline Blob shaping_blob(int32_t rate = 16000)
{
    Blob blob = plain_blob(rate);
    // A copy; nothing changed in it counts until the memcpy at the end.
    ParamBlob fields = read_param_blob(&blob.params);
    fields.uplinkEnable =
        kUpEchoCanceller | kUpWienerNr | kUpComfortNoise | kUpAgc | kUpDrc | kUpEq | kUpLimiter | kUpDpga;
    fields.aec = AUDIO_VQE_AEC_CFG_TAB;
    // Has to follow the copy of the table, which would otherwise bring its own values back.
    fields.aec.nlmsRef[1] = fields.aec.klmRef[1] = 0;
    fields.comfortNoise = {1, 1, 0, {}};
    fields.agc = {};
    fields.agc.targetQuarterDb = -24;
    fields.agc.speechThresholdDb = -50;
    fields.agc.maxGainQuarterDb = 24;
    fields.agc.minGainQuarterDb = -24;
    fields.agc.gainStepCentiDb = 5;
    fields.agc.lowLevelDb = -60;
    // In Q10, 102 stands for 102 / 1024, about 0.1.
    fields.agc.slowLevelQ10 = fields.agc.extraGainQ10 = 102;
    fields.eq.gainsDb[0] = fields.eq.gainsDb[1] = -6;
    // These lists go by position, so a field added to the struct or moved within it shifts the
    // values behind it.
    fields.wienerNr = {16384, 1036, 15, 300, 0, 10, 20, 15, 7000, 7000, 9000, 9900, 1, 0, 1000, 0};
    fields.drc = {0,    100,  20, 20, 100, {}, {0, -160, -320, -480, -640, -800}, {-48, -176, -320, -480, -640, -800},
                  -960, -960, {}};
    fields.limiter = {-2, 0, -60, 0, {}};
    fields.dpga = {-1, 8, 3277, 16384, 32768, 3};
    AudioVqeMcParams& watch = fields.micManagement;
    watch.enable = 0xFF;
    watch.disabledHold = watch.blockedHold = 50;
    watch.disabledDeltaDb = 20;
    watch.disabledLoudDb = -50;
    watch.disabledQuietDb = -60;
    watch.blockedQuietDb = -60;
    std::fill_n(watch.blockedDeltaDb, 3, uint8_t{15});

    fields.downlinkEnable[0] = fields.downlinkEnable[1] = kDownWienerNr | kDownAgc | kDownDrc | kDownEq | kDownLimiter;
    // The downlink copies the uplink's settings, so this part must stay below the lines that fill
    // them.
    fields.downlinkWienerNr = fields.wienerNr;
    for (DownlinkChannelBlob& channel : fields.downlink) {
        channel.agc = fields.agc;
        channel.eq = fields.eq;
        channel.drc = fields.drc;
        channel.limiter = fields.limiter;
    }
    std::memcpy(&blob.params, &fields, sizeof(fields));
    return blob;
}

// One direction's memory, as the framework keeps it.
struct Direction {
    // Sizes come in bytes and the vectors count words of eight, which aligns the memory for 64-bit
    // values. The vectors start zeroed.
    explicit Direction(VqeMemSize size) : handle(size.chanSize / 8), scratch(size.scratchSize / 8) {}

    static Direction uplink()
    {
        VqeMemSize size{};
        AudioVqeVoiceUpGetUpSize(&size);
        return Direction(size);
    }
    static Direction downlink()
    {
        VqeMemSize size{};
        AudioVqeVoiceDownGetDownSize(&size);
        return Direction(size);
    }

    // Comes before set_up and apply_up, which work on the handle that it fills.
    int32_t init_up(const Blob& blob)
    {
        return AudioVqeVoiceUpInitUp(handle.data(), handle_bytes(), &blob.params, scratch_memory(), scratch_bytes(),
                                     &bin, &context);
    }
    int32_t init_down(const Blob& blob)
    {
        return AudioVqeVoiceDownInitDown(handle.data(), handle_bytes(), &blob.params, scratch_memory(), scratch_bytes(),
                                         &bin, &context);
    }
    int32_t set_up(const Blob& blob) { return AudioVqeVoiceUpSetUpParam(handle.data(), &blob.params, &bin, &context); }
    int32_t set_down(const Blob& blob)
    {
        return AudioVqeVoiceDownSetDownParam(handle.data(), &blob.params, &bin, &context);
    }
    int32_t apply_up()
    {
        return AudioVqeVoiceUpApply(handle.data(), &io, scratch_memory(), scratch_bytes(), &stats, &context);
    }
    int32_t apply_down()
    {
        return AudioVqeVoiceDownApply(handle.data(), &io, scratch_memory(), scratch_bytes(), &stats, &context);
    }

    // Gives a slot a frame of its own.
    std::vector<int16_t>& frame(int slot, size_t samples)
    {
        // Assigning may move the samples, so the slot takes the address afterwards. A second call
        // for the same slot silences its frame.
        frames[slot].assign(samples, 0);
        io.slots[slot] = frames[slot].data();
        return frames[slot];
    }

    uint32_t handle_bytes() const { return static_cast<uint32_t>(handle.size() * 8); }
    uint32_t scratch_bytes() const { return static_cast<uint32_t>(scratch.size() * 8); }
    int16_t* scratch_memory() { return reinterpret_cast<int16_t*>(scratch.data()); }

    std::vector<uint64_t> handle;
    std::vector<uint64_t> scratch;
    // Holds null for each network until a test puts weights in.
    VqeBinParams bin{};
    VqeAlgoContext context{};
    VqeFrameStats stats{};
    VqeIoChannels io{};
    // The slots in io point into these vectors. Copy a Direction before frame() is called, since a
    // later copy's slots would still point at the original's samples.
    std::vector<int16_t> frames[12];
};

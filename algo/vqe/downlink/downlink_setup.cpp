// Sizes, builds and configures a downlink instance.
#include <algorithm>

#include "algo/common/checks.h"
#include "algo/common/fft/fft.h"
#include "algo/vqe/chain/chain.h"
#include "algo/vqe/downlink/downlink.h"
#include "algo/vqe/handle.h"

namespace {

struct DownlinkSizes {
    uint32_t wienerNr = 0;
    uint32_t agc = 0;
    uint32_t drc = 0;
    uint32_t eq = 0;
    uint32_t limiter = 0;
    int32_t error = 0;  // the sum of the modules' codes
};

DownlinkSizes module_sizes()
{
    DownlinkSizes sizes;
    sizes.error = AudioVoicePmwfGetSize(&sizes.wienerNr) + AudioVqeAgcGetSize(1, &sizes.agc) +
                  AudioVqeDrcGetSize(1, &sizes.drc) + AudioVqeEqGetSize(&sizes.eq) +
                  AudioVqeLimiterGetSize(1, &sizes.limiter);
    return sizes;
}

// The order is fixed, so that an instance always lies the same way in memory.
void carve_modules(VqeDownInstance& down, const DownlinkSizes& sizes)
{
    Carver memory{reinterpret_cast<uint8_t*>(&down) + align8(sizeof(VqeDownInstance))};
    down.wienerNr = memory.take<PmwfState>(sizes.wienerNr);
    down.music = memory.take<MusicDetectionState>(AudioVqeMusicDetectionSize());
    down.agc = memory.take<VqeAgcState>(sizes.agc);
    down.drc = memory.take<VqeDrcState>(sizes.drc);
    down.eq = memory.take<VqeEqState>(sizes.eq);
    down.limiter = memory.take<VqeLimiterState>(sizes.limiter);
}

int32_t init_modules(VqeDownInstance& down)
{
    const auto rate = static_cast<int32_t>(down.rate);
    const auto frame = static_cast<int32_t>(down.frameLength);
    const auto fft = static_cast<int16_t>(down.fftSize);
    Steps steps;
    steps.run(AudioVoicePmwfInit(down.wienerNr, 1, down.rate, fft), kDownlinkWienerNrOffset) &&
        steps.run(AudioVqeAgcInit(down.agc, rate, frame, 1), kAgcOffset) &&
        steps.run(AudioVqeMusicDetectionCreate(&down.music, down.music, AudioVqeMusicDetectionSize()),
                  kDownlinkMusicOffset) &&
        steps.run(AudioVqeMusicDetectionInit(down.music), kDownlinkMusicOffset) &&
        steps.run(AudioVqeDrcInit(down.drc, rate, 1, frame), kDrcOffset) &&
        steps.run(AudioVqeEqFirInit(down.eq, fft, frame, rate, 1), kEqOffset) &&
        steps.run(AudioVqeLimiterInit(down.limiter, rate, 1, frame), kLimiterOffset);
    return steps.error;
}

bool guards_intact(const VqeDownInstance& down)
{
    return down.guard1 == kGuardWord && down.guard2 == kGuardWord && down.guard3 == kGuardWord &&
           down.guard4 == kGuardWord && down.guard5 == kGuardWord;
}

int32_t set_up(VqeDownInstance& down, const ParamBlob& blob, int channel, const VqeBinParams& bin)
{
    if (!guards_intact(down)) {
        return -77;
    }
    const DownlinkChannelBlob& block = blob.downlink[channel];
    const uint16_t enable = blob.downlinkEnable[channel];
    const auto on = [enable](uint16_t bit) -> uint32_t { return (enable & bit) != 0 ? 1 : 0; };
    down.stages = {on(kDownWienerNr), on(kDownAgc), on(kDownDrc), on(kDownEq), on(kDownLimiter)};
    down.musicDetection = on(kDownMusicDetection);
    down.gainSwitch = block.gainSwitch;
    down.gainPercent = block.gainSwitch != 0 ? block.gainPercent : 100;

    const DownlinkStages& stages = down.stages;
    Steps steps;
    steps.run(stages.agc == 0 ? 0 : AudioVqeAgcSetParams(down.agc, &block.agc, blob.carMode), kAgcOffset) &&
        steps.run(stages.drc == 0 ? 0 : AudioVqeDrcSetParams(down.drc, &block.drc), kDrcOffset) &&
        steps.run(down.musicDetection == 0
                      ? 0
                      : AudioVqeMusicDetectionSetParams(down.music, &blob.downlinkMusic,
                                                        static_cast<const float*>(bin.musicDetection)),
                  kDownlinkMusicOffset) &&
        steps.run(stages.wienerNr == 0 ? 0 : AudioVoicePmwfSetParams(down.wienerNr, &blob.downlinkWienerNr),
                  kDownlinkWienerNrOffset) &&
        steps.run(stages.eq == 0 ? 0 : AudioVqeEqFirSetParams(down.eq, &block.eq), kEqOffset) &&
        steps.run(stages.limiter == 0 ? 0 : AudioVqeLimiterSetParams(down.limiter, &block.limiter), kLimiterOffset);
    return steps.error;
}

}  // namespace

extern "C" {

int32_t AudioVqeVoiceDownGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -63;
    }
    const DownlinkSizes sizes = module_sizes();
    *size = sizes.wienerNr + AudioVqeMusicDetectionSize() + sizes.agc + sizes.drc + sizes.eq + sizes.limiter +
            kDownlinkRecordBytes;
    return sizes.error;
}

int32_t AudioVqeVoiceDownInit(void* handle, const VqeVoiceParams* params, void* scratch, uint32_t scratch_bytes,
                              int32_t channel)
{
    if (handle == nullptr) {
        return -65;
    }
    if (params == nullptr) {
        return -69;
    }
    if (misaligned(params, 8)) {
        return -70;
    }
    if (scratch == nullptr) {
        return -71;
    }
    if (scratch_bytes < kVqeScratchBytes) {
        return -72;
    }
    const ParamBlob blob = read_param_blob(params);
    if (const int32_t error = check_downlink_header(blob, channel); error != 0) {
        return error;
    }

    const auto* header = static_cast<const VqeVoiceHandle*>(handle);
    VqeDownInstance& down = *header->down[channel];
    const bool long_frames = blob.downlinkFft == 1024;
    down.statsOn = blob.statsOn;
    down.fftSize = blob.downlinkFft;
    down.windowLength = long_frames ? 1024 : 480;
    down.rate = static_cast<uint32_t>(blob.downlinkRate);
    down.frameLength = (long_frames ? 16 : 10) * down.rate / 1000;
    down.spectrumLength = down.fftSize + 2;
    std::fill_n(down.musicFlags, 9, int8_t{0});
    down.lastMusic = 0;

    const DownlinkSizes sizes = module_sizes();
    if (sizes.error != 0) {
        return sizes.error;
    }
    carve_modules(down, sizes);
    AudioVqeVoiceFloatFftInitFloat32(down.fftSize, &down.fft, down.fftTables);
    if (const int32_t error = init_modules(down); error != 0) {
        return error;
    }
    AudioVqeVoiceThreeBandInit(&down.bands);
    down.guard1 = down.guard2 = down.guard3 = down.guard4 = down.guard5 = kGuardWord;
    down.magic = kInstanceMagic;
    return AudioVqeVoiceDownSetParamCore(&down, params, channel, &header->bin);
}

int32_t AudioVqeVoiceDownSetParam(VqeDownInstance* down, const VqeVoiceParams* params, int32_t channel,
                                  const VqeBinParams* bin)
{
    if (down == nullptr) {
        return -73;
    }
    if (params == nullptr) {
        return -74;
    }
    if (misaligned(params, 8)) {
        return -75;
    }
    if (down->magic != kInstanceMagic) {
        return -76;
    }
    if (const int32_t error = check_downlink_header(read_param_blob(params), channel); error != 0) {
        return error;
    }
    return AudioVqeVoiceDownSetParamCore(down, params, channel, bin);
}

int32_t AudioVqeVoiceDownSetParamCore(VqeDownInstance* down, const VqeVoiceParams* params, int32_t channel,
                                      const VqeBinParams* bin)
{
    return set_up(*down, read_param_blob(params), channel, *bin);
}

int32_t AudioVqeVoiceDownApplyCheck(const VqeDownInstance* down, const VqeIoChannels* io, const void* scratch,
                                    uint32_t scratch_bytes)
{
    if (down == nullptr) {
        return -90;
    }
    if (io == nullptr) {
        return -94;
    }
    if (misaligned(io, 4)) {
        return -95;
    }
    if (down->magic != kInstanceMagic) {
        return -92;
    }
    if (!guards_intact(*down)) {
        return -93;
    }
    const int16_t* const in = io->slots[0];
    const int16_t* const out = io->slots[kVqeOutputSlot];
    if (in == nullptr) {
        return -98;
    }
    if (misaligned(in, 8)) {
        return -99;
    }
    if (out == nullptr) {
        return -100;
    }
    if (misaligned(out, 8)) {
        return -101;
    }
    if (scratch_bytes < kVqeScratchBytes) {
        return -102;
    }
    return scratch == nullptr ? -103 : 0;
}

}  // extern "C"

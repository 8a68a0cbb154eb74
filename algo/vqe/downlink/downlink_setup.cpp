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

// Both AudioVqeVoiceDownGetSize and AudioVqeVoiceDownInit get their sizes here, so the memory
// asked for and the memory carved agree.
DownlinkSizes module_sizes()
{
    DownlinkSizes sizes;
    sizes.error = AudioVoicePmwfGetSize(&sizes.wienerNr) + AudioVqeAgcGetSize(1, &sizes.agc) +
                  AudioVqeDrcGetSize(1, &sizes.drc) + AudioVqeEqGetSize(&sizes.eq) +
                  AudioVqeLimiterGetSize(1, &sizes.limiter);
    return sizes;
}

// kDownlinkRecordBytes is larger than the record itself: the static_assert beside it keeps at
// least 64 bytes spare.
uint32_t instance_bytes(const DownlinkSizes& sizes)
{
    return sizes.wienerNr + AudioVqeMusicDetectionSize() + sizes.agc + sizes.drc + sizes.eq + sizes.limiter +
           kDownlinkRecordBytes;
}

// The order is fixed, so that an instance always lies the same way in memory.
bool carve_modules(VqeDownInstance& down, const DownlinkSizes& sizes)
{
    // The modules begin right behind the record. Taking off only sizeof(down) leaves the spare
    // bytes of kDownlinkRecordBytes to them as well.
    Carver memory = carve(&down + 1, instance_bytes(sizes) - sizeof(down));
    down.wienerNr = memory.take<PmwfState>(sizes.wienerNr);
    down.music = memory.take<MusicDetectionState>(AudioVqeMusicDetectionSize());
    down.agc = memory.take<VqeAgcState>(sizes.agc);
    down.drc = memory.take<VqeDrcState>(sizes.drc);
    down.eq = memory.take<VqeEqState>(sizes.eq);
    down.limiter = memory.take<VqeLimiterState>(sizes.limiter);
    return !memory.exhausted;
}

// Every module is initialised, whether its stage is enabled or not, so a later
// AudioVqeVoiceDownSetParam can switch a stage on without a new Init. The music detector must be
// created in its memory before it is initialised.
int32_t init_modules(VqeDownInstance& down)
{
    const auto rate = static_cast<int32_t>(down.rate);
    const auto frame = static_cast<int32_t>(down.frameLength);
    const auto fft = static_cast<int16_t>(down.fftSize);
    Steps steps;
    steps.run(kDownlinkWienerNrOffset, [&] { return AudioVoicePmwfInit(down.wienerNr, 1, down.rate, fft); });
    steps.run(kAgcOffset, [&] { return AudioVqeAgcInit(down.agc, rate, frame, 1); });
    steps.run(kDownlinkMusicOffset,
              [&] { return AudioVqeMusicDetectionCreate(&down.music, down.music, AudioVqeMusicDetectionSize()); });
    steps.run(kDownlinkMusicOffset, [&] { return AudioVqeMusicDetectionInit(down.music); });
    steps.run(kDrcOffset, [&] { return AudioVqeDrcInit(down.drc, rate, 1, frame); });
    steps.run(kEqOffset, [&] { return AudioVqeEqFirInit(down.eq, fft, frame, rate, 1); });
    steps.run(kLimiterOffset, [&] { return AudioVqeLimiterInit(down.limiter, rate, 1, frame); });
    return steps.error;
}

// The guard words lie between groups of fields, guard4 behind the FFT tables and guard5 behind the
// sample buffers, so a write running past one of these is likely to change a guard.
bool guards_intact(const VqeDownInstance& down)
{
    return down.guard1 == kGuardWord && down.guard2 == kGuardWord && down.guard3 == kGuardWord &&
           down.guard4 == kGuardWord && down.guard5 == kGuardWord;
}

// Shared by Init and SetParam. The guards are checked before anything is written. Only enabled
// stages receive their parameters; a disabled one keeps what it had. `channel` picks the enable
// bits and the level block, while the noise reducer and the music detector read one block common
// to both channels.
int32_t set_up(VqeDownInstance& down, const ParamBlob& blob, int channel, const VqeBinParams& bin)
{
    if (!guards_intact(down)) {
        return kVqeDownGuardBroken;
    }
    const DownlinkChannelBlob& block = blob.downlink[channel];
    const uint16_t enable = blob.downlinkEnable[channel];
    // Turns a mask bit into exactly 0 or 1. An enable word of 0x0A, for instance, switches on the
    // AGC (bit 1) and the EQ (bit 3) and nothing else.
    const auto on = [enable](uint16_t bit) -> uint32_t { return (enable & bit) != 0 ? 1 : 0; };
    down.stages = {on(kDownWienerNr), on(kDownAgc), on(kDownDrc), on(kDownEq), on(kDownLimiter)};
    down.musicDetection = on(kDownMusicDetection);
    down.gainSwitch = block.gainSwitch;
    // With the switch off the stored percentage is ignored and 100 is kept.
    down.gainPercent = block.gainSwitch != 0 ? block.gainPercent : 100;

    const DownlinkStages& stages = down.stages;
    const auto* const music_weights = static_cast<const float*>(bin.musicDetection);
    Steps steps;
    steps.run_if(stages.agc, kAgcOffset, [&] { return AudioVqeAgcSetParams(down.agc, &block.agc, blob.carMode); });
    steps.run_if(stages.drc, kDrcOffset, [&] { return AudioVqeDrcSetParams(down.drc, &block.drc); });
    steps.run_if(down.musicDetection, kDownlinkMusicOffset,
                 [&] { return AudioVqeMusicDetectionSetParams(down.music, &blob.downlinkMusic, music_weights); });
    steps.run_if(stages.wienerNr, kDownlinkWienerNrOffset,
                 [&] { return AudioVoicePmwfSetParams(down.wienerNr, &blob.downlinkWienerNr); });
    steps.run_if(stages.eq, kEqOffset, [&] { return AudioVqeEqFirSetParams(down.eq, &block.eq); });
    steps.run_if(stages.limiter, kLimiterOffset,
                 [&] { return AudioVqeLimiterSetParams(down.limiter, &block.limiter); });
    return steps.error;
}

}  // namespace

extern "C" {

// The size is written even when a module reports an error, so the return code must be looked at
// before the size is used.
int32_t AudioVqeVoiceDownGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return kVqeDownNullSize;
    }
    const DownlinkSizes sizes = module_sizes();
    *size = instance_bytes(sizes);
    return sizes.error;
}

// Needs the entry layer's handle, with `down[channel]` already pointing at memory of the size
// AudioVqeVoiceDownGetSize reports. The order is fixed: check the arguments, derive the frame
// layout, carve and initialise the modules, set the guards, then apply the parameters.
int32_t AudioVqeVoiceDownInit(void* handle, const VqeVoiceParams* params, void* scratch, uint32_t scratch_bytes,
                              int32_t channel)
{
    if (handle == nullptr) {
        return kVqeDownNullHandle;
    }
    if (const int32_t error = pointer_code(params, kVqeDownInitNullParams, kVqeDownInitMisalignedParams); error != 0) {
        return error;
    }
    if (scratch == nullptr) {
        return kVqeDownNullScratch;
    }
    if (scratch_bytes < kVqeScratchBytes) {
        return kVqeDownScratchTooSmall;
    }
    const ParamBlob blob = read_param_blob(params);
    // Must pass before `channel` is used to index the handle.
    if (const int32_t error = check_downlink_header(blob, channel); error != 0) {
        return error;
    }

    const auto* header = static_cast<const VqeVoiceHandle*>(handle);
    VqeDownInstance& down = *header->down[channel];
    const bool long_frames = blob.downlinkFft == 1024;
    down.statsOn = blob.statsOn;
    down.fftSize = blob.downlinkFft;
    // The FFT size decides the frame: 1024 means 16 ms and a full window, otherwise it is 10 ms
    // with 480 samples padded to the FFT size.
    down.windowLength = long_frames ? 1024 : 480;
    down.rate = static_cast<uint32_t>(blob.downlinkRate);
    // Multiplying before dividing keeps the result whole: at 48 kHz 16 * 48000 / 1000 = 768
    // samples, or 480 for 10 ms; at 16 kHz it is 256 or 160.
    down.frameLength = (long_frames ? 16 : 10) * down.rate / 1000;
    // A real transform gives fft / 2 + 1 complex bins, so 512 points need 514 floats.
    down.spectrumLength = down.fftSize + 2;
    std::fill_n(down.musicFlags, 9, int8_t{0});
    down.lastMusic = 0;

    const DownlinkSizes sizes = module_sizes();
    if (sizes.error != 0) {
        return sizes.error;
    }
    // Must come before init_modules, which works through the pointers set here.
    if (!carve_modules(down, sizes)) {
        return kVqeHandleTooSmall;
    }
    AudioVqeVoiceFloatFftInitFloat32(down.fftSize, &down.fft, down.fftTables);
    if (const int32_t error = init_modules(down); error != 0) {
        return error;
    }
    AudioVqeVoiceThreeBandInit(&down.bands);
    // set_up refuses an instance with broken guards, so they have to be in place before the
    // parameters are applied. The Core call is used because the public one also demands the magic
    // word, which is only written afterwards.
    down.guard1 = down.guard2 = down.guard3 = down.guard4 = down.guard5 = kGuardWord;
    const int32_t error = AudioVqeVoiceDownSetParamCore(&down, params, channel, &header->bin);
    down.magic = error == 0 ? kInstanceMagic : 0;  // the entry layer completes only an instance that was accepted
    return error;
}

// Changes stages, gain and module parameters of a running instance. Rate, FFT size and frame
// length stay as Init set them, whatever the new blob says. `bin` must not be null, as it is
// dereferenced further down.
int32_t AudioVqeVoiceDownSetParam(VqeDownInstance* down, const VqeVoiceParams* params, int32_t channel,
                                  const VqeBinParams* bin)
{
    if (down == nullptr) {
        return kVqeDownNullInstance;
    }
    if (const int32_t error = pointer_code(params, kVqeDownNullParams, kVqeDownMisalignedParams); error != 0) {
        return error;
    }
    if (down->magic != kInstanceMagic) {
        return kVqeDownNotInitialised;
    }
    if (const int32_t error = check_downlink_header(read_param_blob(params), channel); error != 0) {
        return error;
    }
    return AudioVqeVoiceDownSetParamCore(down, params, channel, bin);
}

// Does no pointer, magic or header checks; the callers here have done them or, in Init, have just
// built the instance. The blob is read again from `params`.
int32_t AudioVqeVoiceDownSetParamCore(VqeDownInstance* down, const VqeVoiceParams* params, int32_t channel,
                                      const VqeBinParams* bin)
{
    return set_up(*down, read_param_blob(params), channel, *bin);
}

// Changes nothing, and both apply calls run it before they touch the scratch. The magic word is
// tested before the guards, so an instance that was never accepted is reported as not initialised
// rather than damaged.
int32_t AudioVqeVoiceDownApplyCheck(const VqeDownInstance* down, const VqeIoChannels* io, const void* scratch,
                                    uint32_t scratch_bytes)
{
    if (down == nullptr) {
        return kVqeDownApplyNullInstance;
    }
    if (const int32_t error = pointer_code(io, kVqeDownApplyNullIo, kVqeDownApplyMisalignedIo, 4); error != 0) {
        return error;
    }
    if (down->magic != kInstanceMagic) {
        return kVqeDownApplyNotInitialised;
    }
    if (!guards_intact(*down)) {
        return kVqeDownApplyGuardBroken;
    }
    const int16_t* const in = io->slots[0];
    const int16_t* const out = io->slots[kVqeOutputSlot];
    if (const int32_t error = pointer_code(in, kVqeDownApplyNullInput, kVqeDownApplyMisalignedInput); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(out, kVqeDownApplyNullOutput, kVqeDownApplyMisalignedOutput); error != 0) {
        return error;
    }
    // The size is tested before the pointer: a null scratch of 0 bytes answers
    // kVqeDownApplyScratchTooSmall, and kVqeDownApplyNullScratch needs a sufficient size.
    if (scratch_bytes < kVqeScratchBytes) {
        return kVqeDownApplyScratchTooSmall;
    }
    return scratch == nullptr ? kVqeDownApplyNullScratch : 0;
}

}  // extern "C"

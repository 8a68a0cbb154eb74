// Sizes, builds and configures an uplink instance.
#include "algo/common/checks.h"
#include "algo/common/fft/fft.h"
#include "algo/vqe/chain/chain.h"
#include "algo/vqe/handle.h"
#include "algo/vqe/uplink/uplink.h"

namespace {

// The state sizes of all modules, for so many microphones and outputs.
struct UplinkSizes {
    uint32_t dereverb = 0;
    uint32_t micManagement = 0;
    uint32_t wienerNr = 0;
    uint32_t multimicNr = 0;
    uint32_t beamformer = 0;
    uint32_t comfortNoise = 0;
    uint32_t agc = 0;
    uint32_t drc = 0;
    uint32_t eq = 0;
    uint32_t limiter = 0;
    uint32_t dpga = 0;
    uint32_t neuralResidualEcho = 0;
    uint32_t neuralNr = 0;
    int32_t error = 0;  // the sum of the modules' codes
};

UplinkSizes module_sizes(int mics, int outputs)
{
    UplinkSizes sizes;
    sizes.error = AudioVqeWpeDrbGetSize(&sizes.dereverb, mics) + AudioMcGetSize(&sizes.micManagement) +
                  AudioVoicePmwfGetSize(&sizes.wienerNr) + AudioVoiceMmhfGetSize(&sizes.multimicNr) +
                  AudioBeamformGetSize(&sizes.beamformer) + AudioVqeFmpGetSize(&sizes.comfortNoise, 1) +
                  AudioVqeAgcGetSize(outputs, &sizes.agc) + AudioVqeDrcGetSize(outputs, &sizes.drc) +
                  AudioVqeEqGetSize(&sizes.eq) + AudioVqeLimiterGetSize(outputs, &sizes.limiter) +
                  AudioGpgaGetSize(&sizes.dpga) + AudioVqeVoiceAiResGetSize(&sizes.neuralResidualEcho) +
                  AudioVqeVoiceAiNrV2GetSize(&sizes.neuralNr);
    return sizes;
}

int comfort_noise_states(const VqeUpInstance& up)
{
    return up.outputs * band_count(up);
}

// The order is fixed, so that an instance always lies the same way in memory.
void carve_modules(VqeUpInstance& up, const UplinkSizes& sizes)
{
    Carver memory{reinterpret_cast<uint8_t*>(&up) + align8(sizeof(VqeUpInstance))};
    up.carAec = memory.take<SreCarAecState>(ZelvoSreCarAECGetSize());
    up.carCommon = memory.take<SreCarAecCommon>(ZelvoSreCarAECCommonGetSize());
    up.neuralReference = memory.take<AudioAecNNRefState>(AudioAecNNRefGetSize());
    up.aec = memory.take<AudioVqeAecState>(AudioVqeAecGetSize());
    up.store = memory.take<UplinkFrameStore>(sizeof(UplinkFrameStore));
    up.dereverb = memory.take<WpeDrbState>(sizes.dereverb);
    up.micManagement = memory.take<AudioVqeMcState>(sizes.micManagement);
    up.music = memory.take<MusicDetectionState>(AudioVqeMusicDetectionSize());
    up.wienerNr = memory.take<PmwfState>(sizes.wienerNr);
    up.multimicNr = memory.take<MmhfFloatState>(sizes.multimicNr);
    up.beamformer = memory.take<BeamformState>(sizes.beamformer);
    for (int i = 0; i < comfort_noise_states(up); ++i) {
        up.comfortNoise[i] = memory.take<VqeFmpState>(sizes.comfortNoise);
    }
    up.agc = memory.take<VqeAgcState>(sizes.agc);
    up.drc = memory.take<VqeDrcState>(sizes.drc);
    up.eq = memory.take<VqeEqState>(sizes.eq);
    up.limiter = memory.take<VqeLimiterState>(sizes.limiter);
    up.dpga = memory.take<VqeDpgaState>(sizes.dpga);
    up.neuralResidualEcho = memory.take<AudioVqeAiResState>(sizes.neuralResidualEcho);
    up.neuralNr = memory.take<AiNrV2State>(sizes.neuralNr);
}

int32_t init_comfort_noise(VqeUpInstance& up)
{
    int32_t error = 0;
    for (int i = 0; i < comfort_noise_states(up) && error == 0; ++i) {
        error = AudioVqeFmpInit(up.comfortNoise[i], static_cast<int32_t>(up.rate), 1, static_cast<int32_t>(up.fftSize));
    }
    return error;
}

int32_t init_modules(VqeUpInstance& up, const ParamBlob& blob)
{
    const auto rate = static_cast<int32_t>(up.rate);
    const auto frame = static_cast<int32_t>(up.frameLength);
    const auto fft = static_cast<int16_t>(up.fftSize);
    const uint32_t mic_map = blob.micManagementMap != 0 ? blob.micManagementMap : kStraightMap;

    AudioAecNNRefInit(up.neuralReference);
    Steps steps;
    steps.run(ZelvoSreCarAECInit(up.carAec), kEchoCancellerOffset) &&
        steps.run(AudioSrecarCommonInit(up.carCommon, rate), kEchoCancellerOffset) &&
        steps.run(
            AudioVqeAecInit(up.aec, up.refsUsed, up.micsUsed, up.outputs, fft, static_cast<int16_t>(blob.frameMs * 16)),
            kEchoCancellerOffset) &&
        steps.run(AudioVqeMcInit(up.micManagement, rate, up.micInputs, up.refInputs, fft, mic_map),
                  kMicManagementOffset) &&
        steps.run(AudioVqeWpeDrbInit(up.dereverb, up.micsUsed, fft, rate), kDereverbOffset) &&
        steps.run(AudioVqeMusicDetectionCreate(&up.music, up.music, AudioVqeMusicDetectionSize()), kMusicOffset) &&
        steps.run(AudioVqeMusicDetectionInit(up.music), kMusicOffset) &&
        steps.run(AudioVoicePmwfInit(up.wienerNr, 2, up.rate, fft), kWienerNrOffset) &&
        steps.run(AudioVoiceMmhfInit(up.multimicNr, 2, rate, fft, static_cast<uint16_t>(up.windowLength)),
                  kMultimicNrOffset) &&
        steps.run(AudioBeamformInit(up.beamformer, fft), kBeamformerOffset) &&
        steps.run(init_comfort_noise(up), kComfortNoiseOffset) &&
        steps.run(AudioVqeAgcInit(up.agc, rate, frame, up.outputs), kAgcOffset) &&
        steps.run(AudioVqeDrcInit(up.drc, rate, up.outputs, frame), kDrcOffset) &&
        steps.run(AudioVqeEqFirInit(up.eq, fft, frame, rate, up.outputs), kEqOffset) &&
        steps.run(AudioVqeLimiterInit(up.limiter, rate, up.outputs, frame), kLimiterOffset);
    if (steps.error != 0) {
        return steps.error;
    }
    for (VqeThreeBandState& bands : up.bands) {
        AudioVqeVoiceThreeBandInit(&bands);
    }
    steps.run(AudioDpgaInit(up.dpga, rate, frame), kDpgaOffset) &&
        steps.run(AudioVqeVoiceAiResInit(up.neuralResidualEcho, up.outputs, fft, rate), kNeuralResidualEchoOffset) &&
        steps.run(AudioVqeVoiceAiNrV2Init(up.neuralNr), kNeuralNrOffset);
    return steps.error;
}

// Frames must be 10 ms with 512 points or 16 ms with 1024: buffers and windows
// are made for nothing else.
int32_t check_frame(const ParamBlob& blob)
{
    const bool fits = (blob.frameMs == 10 && blob.uplinkFft == 512) || (blob.frameMs == 16 && blob.uplinkFft == 1024);
    return fits ? 0 : -34;
}

// The car's echo canceller takes 16 ms frames of two microphones, and its two
// extra channels need places behind the inputs.
int32_t check_car_mode(const ParamBlob& blob, bool long_frames, int mic_inputs)
{
    if (blob.carMode != 1) {
        return 0;
    }
    const uint32_t map = blob.micMapOn == 1 ? blob.micMap : kStraightMap;
    const auto inputs = static_cast<uint32_t>(mic_inputs);
    const bool fits =
        long_frames && inputs >= 2 && inputs <= 4 && map_nibble(map, 0) < inputs && map_nibble(map, 1) < inputs;
    return fits ? 0 : -35;
}

// A new blob can't use more channels than Init prepared, whatever it says about
// the inputs.
int32_t check_against_instance(const VqeUpInstance& up, ParamBlob blob)
{
    if (blob.micsUsed > up.micsPrepared || blob.micsUsed > up.micInputs) {
        return -23;
    }
    if (blob.refsUsed > up.refsPrepared || blob.refsUsed > up.refInputs) {
        return -25;
    }
    if (blob.aecChannels > up.micsPrepared) {
        return -26;
    }
    if (up.outputs > blob.micsUsed) {
        return -27;
    }
    blob.micInputs = up.micInputs;
    blob.refInputs = up.refInputs;
    if (const int32_t error = check_uplink_header(blob); error != 0) {
        return error;
    }
    return check_car_mode(blob, up.windowLength == 1024, up.micInputs);
}

bool guards_intact(const VqeUpInstance& up)
{
    return up.guard1 == kGuardWord && up.guard2 == kGuardWord && up.guard3 == kGuardWord && up.guard4 == kGuardWord &&
           up.guard5 == kGuardWord;
}

// Answers -58 when both noise reducers are wanted; some stages have changed then.
int32_t decode_stages(UplinkStages& stages, uint16_t enable)
{
    const auto on = [enable](uint16_t bit) -> uint32_t { return (enable & bit) != 0 ? 1 : 0; };
    stages.musicDetection = on(kUpMusicDetection);
    stages.echoCanceller = on(kUpEchoCanceller);
    stages.multimicNr = on(kUpMultimicNr);
    stages.neuralResidualEcho = on(kUpNeuralResidualEcho) & stages.echoCanceller;
    stages.wienerNr = on(kUpWienerNr);
    stages.dereverb = on(kUpDereverb);
    stages.dpga = on(kUpDpga);
    stages.neuralNr = on(kUpNeuralNr);
    if (stages.multimicNr == 1 && stages.wienerNr == 1) {
        return -58;
    }
    // Comfort noise fills what echo canceller and noise reduction left.
    stages.comfortNoise = on(kUpComfortNoise) & stages.echoCanceller & (stages.wienerNr | stages.multimicNr);
    stages.beamformer = on(kUpBeamformer);
    stages.agc = on(kUpAgc);
    stages.drc = on(kUpDrc);
    stages.eq = on(kUpEq);
    stages.limiter = on(kUpLimiter);
    stages.micManagement = on(kUpMicManagement);
    return 0;
}

int32_t set_comfort_noise(VqeUpInstance& up, const ParamBlob& blob)
{
    int32_t error = 0;
    for (int i = 0; i < comfort_noise_states(up) && error == 0; ++i) {
        error = AudioVqeFmpSetParams(up.comfortNoise[i], &blob.comfortNoise);
    }
    return error;
}

int32_t set_eq(VqeUpInstance& up, const ParamBlob& blob)
{
    int32_t error = 0;
    for (int output = 0; output < up.outputs && error == 0; ++output) {
        error = AudioVqeEqFirSetParams(up.eq, &blob.eq);
    }
    return error;
}

int32_t set_echo_canceller(VqeUpInstance& up, const ParamBlob& blob)
{
    const int32_t error = AudioVqeAecSetParams(up.aec, &blob.aec);
    if (error == 0) {
        aec_set_counts(up.aec, up.outputs, up.aecChannels, up.refsUsed);
    }
    return error;
}

int32_t set_up(VqeUpInstance& up, const ParamBlob& blob, const VqeBinParams& bin)
{
    if (!guards_intact(up)) {
        return -13;
    }
    if (const int32_t error = decode_stages(up.stages, blob.uplinkEnable); error != 0) {
        return error;
    }
    up.outputGainPercent = blob.outputGainPercent;
    up.scene = blob.scene;
    up.micMapOn = blob.micMapOn;
    up.refMapOn = blob.refMapOn;
    up.micMap = blob.micMapOn == 1 ? blob.micMap : kStraightMap;
    up.refMap = blob.refMapOn == 1 ? blob.refMap : kStraightMap;
    up.aecChannels = blob.aecChannels;
    up.micsUsed = blob.micsUsed;
    up.refsUsed = blob.refsUsed;
    up.carMode = blob.carMode;

    const UplinkStages& on = up.stages;
    const auto fft = static_cast<int32_t>(up.fftSize);
    const auto rate = static_cast<int32_t>(up.rate);
    Steps steps;
    steps.run(CarAecNLPSetParams(up.carAec, &blob.carNlp, blob.carNlpSelector), kEchoCancellerOffset) &&
        steps.run(on.echoCanceller == 0 ? 0 : set_echo_canceller(up, blob), kEchoCancellerOffset) &&
        steps.run(on.dereverb == 0 ? 0 : AudioVqeWpeDrbSetParams(up.dereverb, &blob.dereverb, up.micsUsed),
                  kDereverbOffset) &&
        steps.run(on.comfortNoise == 0 ? 0 : set_comfort_noise(up, blob), kComfortNoiseOffset) &&
        steps.run(on.agc == 0 ? 0 : AudioVqeAgcSetParams(up.agc, &blob.agc, blob.carMode), kAgcOffset) &&
        steps.run(on.drc == 0 ? 0 : AudioVqeDrcSetParams(up.drc, &blob.drc), kDrcOffset) &&
        steps.run(on.musicDetection == 0 ? 0
                                         : AudioVqeMusicDetectionSetParams(
                                               up.music, &blob.music, static_cast<const float*>(bin.musicDetection)),
                  kMusicOffset) &&
        steps.run(on.beamformer == 0 ? 0
                                     : AudioBeamformSetParams(up.beamformer, &blob.beamformer,
                                                              static_cast<const float*>(bin.steering)),
                  kBeamformerOffset) &&
        steps.run(on.wienerNr == 0 ? 0 : AudioVoicePmwfSetParams(up.wienerNr, &blob.wienerNr), kWienerNrOffset) &&
        steps.run(on.multimicNr == 0 ? 0 : AudioVoiceMmhfSetParams(up.multimicNr, &blob.multimicNr, on.neuralNr),
                  kMultimicNrOffset) &&
        steps.run(on.eq == 0 ? 0 : set_eq(up, blob), kEqOffset) &&
        steps.run(on.limiter == 0 ? 0 : AudioVqeLimiterSetParams(up.limiter, &blob.limiter), kLimiterOffset) &&
        steps.run(on.dpga == 0 ? 0 : AudioDpgaSetParams(up.dpga, &blob.dpga), kDpgaOffset) &&
        steps.run(on.neuralNr == 0
                      ? 0
                      : AudioVqeVoiceAiNrV2SetParam(up.neuralNr, static_cast<const float*>(bin.noiseReduction)),
                  kNeuralNrOffset) &&
        steps.run(on.neuralResidualEcho == 0
                      ? 0
                      : AudioVqeVoiceAiResSetParams(up.neuralResidualEcho, &AUDIO_VQE_AIRES_CFG_TAB,
                                                    static_cast<const float*>(bin.residualEcho), fft, rate),
                  kNeuralResidualEchoOffset) &&
        steps.run(on.micManagement == 0 ? 0 : AudioVqeMcSetParams(up.micManagement, &blob.micManagement, blob.scene),
                  kMicManagementOffset);
    return steps.error;
}

}  // namespace

int32_t AudioVqeVoiceUpCheckParams(const VqeVoiceParams* params)
{
    return check_uplink_header(read_param_blob(params));
}

int32_t AudioVqeVoiceUpSetParamCore(VqeUpInstance* up, const VqeVoiceParams* params, const VqeBinParams* bin)
{
    return set_up(*up, read_param_blob(params), *bin);
}

extern "C" {

int32_t AudioVqeVoiceUpGetSize(int32_t* size)
{
    if (size == nullptr) {
        return -1;
    }
    const UplinkSizes sizes = module_sizes(2, 2);
    *size = static_cast<int32_t>(ZelvoSreCarAECCommonGetSize() + ZelvoSreCarAECGetSize() + AudioAecNNRefGetSize() +
                                 AudioVqeAecGetSize() + sizes.dereverb + AudioVqeMusicDetectionSize() + sizes.wienerNr +
                                 sizes.multimicNr + sizes.beamformer + sizes.agc + sizes.drc + sizes.eq +
                                 sizes.limiter + sizes.dpga + sizes.neuralNr + sizes.micManagement +
                                 sizes.neuralResidualEcho + kUplinkRecordBytes);
    return sizes.error;
}

int32_t AudioVqeVoiceUpInit(void* handle, const VqeVoiceParams* params, void* scratch, uint32_t scratch_bytes)
{
    if (handle == nullptr) {
        return -4;
    }
    if (params == nullptr) {
        return -5;
    }
    if (misaligned(params, 8)) {
        return -6;
    }
    if (scratch == nullptr) {
        return -7;
    }
    if (scratch_bytes < kVqeScratchBytes) {
        return -8;
    }
    const ParamBlob blob = read_param_blob(params);
    for (const int32_t error : {AudioVqeVoiceUpCheckParams(params), check_frame(blob),
                                check_car_mode(blob, blob.frameMs == 16, blob.micInputs)}) {
        if (error != 0) {
            return error;
        }
    }
    int32_t size = 0;
    if (const int32_t error = AudioVqeVoiceUpGetSize(&size); error != 0) {
        return error;
    }

    const auto* header = static_cast<const VqeVoiceHandle*>(handle);
    VqeUpInstance& up = *header->up;
    up.fftSize = blob.uplinkFft;
    up.micInputs = blob.micInputs;
    up.refInputs = blob.refInputs;
    up.outputs = blob.outputs;
    up.micsUsed = up.micsPrepared = blob.micsUsed;
    up.refsUsed = up.refsPrepared = blob.refsUsed;
    up.rate = static_cast<uint32_t>(blob.uplinkRate);
    up.windowLength = blob.frameMs == 16 ? 1024 : 480;
    up.statsOn = blob.statsOn;
    up.carMode = blob.carMode;
    up.frameLength = static_cast<uint32_t>(blob.frameMs) * up.rate / 1000;
    up.referenceMode = blob.referenceMode;
    up.votes = {};

    const UplinkSizes sizes = module_sizes(up.micsUsed, up.outputs);
    if (sizes.error != 0) {
        return sizes.error;
    }
    carve_modules(up, sizes);
    AudioVqeVoiceFloatFftInitFloat32(up.fftSize, &up.fft, up.fftTables);
    if (const int32_t error = init_modules(up, blob); error != 0) {
        return error;
    }
    up.guard1 = up.guard2 = up.guard3 = up.guard4 = up.guard5 = kGuardWord;
    up.magic = kInstanceMagic;
    return AudioVqeVoiceUpSetParamCore(&up, params, &header->bin);
}

int32_t AudioVqeVoiceUpSetParam(VqeUpInstance* up, const VqeVoiceParams* params, const VqeBinParams* bin)
{
    if (up == nullptr) {
        return -9;
    }
    if (params == nullptr) {
        return -10;
    }
    if (misaligned(params, 8)) {
        return -11;
    }
    if (up->magic != kInstanceMagic) {
        return -12;
    }
    if (const int32_t error = AudioVqeVoiceUpCheckParams(params); error != 0) {
        return error;
    }
    if (const int32_t error = check_against_instance(*up, read_param_blob(params)); error != 0) {
        return error;
    }
    return AudioVqeVoiceUpSetParamCore(up, params, bin);
}

int32_t AudioVqeVoiceApplyCheck(const VqeUpInstance* up, const VqeIoChannels* io, const void* scratch,
                                uint32_t scratch_bytes)
{
    if (up == nullptr) {
        return -47;
    }
    if (io == nullptr) {
        return -50;
    }
    if (misaligned(io, 4)) {
        return -51;
    }
    if (up->magic != kInstanceMagic) {
        return -48;
    }
    if (!guards_intact(*up)) {
        return -49;
    }
    for (int slot = 0; slot < up->micInputs + up->refInputs; ++slot) {
        if (io->slots[slot] == nullptr) {
            return -52;
        }
        if (misaligned(io->slots[slot], 8)) {
            return -53;
        }
    }
    for (int output = 0; output < up->outputs; ++output) {
        if (io->slots[kVqeOutputSlot + output] == nullptr) {
            return -54;
        }
        if (misaligned(io->slots[kVqeOutputSlot + output], 8)) {
            return -55;
        }
    }
    if (scratch_bytes < kVqeScratchBytes) {
        return -56;
    }
    return scratch == nullptr ? -57 : 0;
}

}  // extern "C"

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
bool carve_modules(VqeUpInstance& up, int32_t instance_bytes, const UplinkSizes& sizes)
{
    Carver memory = carve(&up + 1, static_cast<uint32_t>(instance_bytes) - sizeof(up));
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
    return !memory.exhausted;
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
    const auto band_frame = static_cast<int16_t>(hop(up));
    const uint32_t mic_map = blob.micManagementMap != 0 ? blob.micManagementMap : kStraightMap;

    AudioAecNNRefInit(up.neuralReference);
    for (VqeThreeBandState& bands : up.bands) {
        AudioVqeVoiceThreeBandInit(&bands);
    }
    Steps steps;
    steps.run(kEchoCancellerOffset, [&] { return ZelvoSreCarAECInit(up.carAec); });
    steps.run(kEchoCancellerOffset, [&] { return AudioSrecarCommonInit(up.carCommon, rate); });
    steps.run(kEchoCancellerOffset,
              [&] { return AudioVqeAecInit(up.aec, up.refsUsed, up.micsUsed, up.outputs, fft, band_frame); });
    steps.run(kMicManagementOffset,
              [&] { return AudioVqeMcInit(up.micManagement, rate, up.micInputs, up.refInputs, fft, mic_map); });
    steps.run(kDereverbOffset, [&] { return AudioVqeWpeDrbInit(up.dereverb, up.micsUsed, fft, rate); });
    steps.run(kMusicOffset,
              [&] { return AudioVqeMusicDetectionCreate(&up.music, up.music, AudioVqeMusicDetectionSize()); });
    steps.run(kMusicOffset, [&] { return AudioVqeMusicDetectionInit(up.music); });
    steps.run(kWienerNrOffset, [&] { return AudioVoicePmwfInit(up.wienerNr, 2, up.rate, fft); });
    steps.run(kMultimicNrOffset,
              [&] { return AudioVoiceMmhfInit(up.multimicNr, 2, rate, fft, static_cast<uint16_t>(up.windowLength)); });
    steps.run(kBeamformerOffset, [&] { return AudioBeamformInit(up.beamformer, fft); });
    steps.run(kComfortNoiseOffset, [&] { return init_comfort_noise(up); });
    steps.run(kAgcOffset, [&] { return AudioVqeAgcInit(up.agc, rate, frame, up.outputs); });
    steps.run(kDrcOffset, [&] { return AudioVqeDrcInit(up.drc, rate, up.outputs, frame); });
    steps.run(kEqOffset, [&] { return AudioVqeEqFirInit(up.eq, fft, frame, rate, up.outputs); });
    steps.run(kLimiterOffset, [&] { return AudioVqeLimiterInit(up.limiter, rate, up.outputs, frame); });
    steps.run(kDpgaOffset, [&] { return AudioDpgaInit(up.dpga, rate, frame); });
    steps.run(kNeuralResidualEchoOffset,
              [&] { return AudioVqeVoiceAiResInit(up.neuralResidualEcho, up.outputs, fft, rate); });
    steps.run(kNeuralNrOffset, [&] { return AudioVqeVoiceAiNrV2Init(up.neuralNr); });
    return steps.error;
}

// Frames must be 10 ms with 512 points or 16 ms with 1024: buffers and windows
// are made for nothing else.
int32_t check_frame(const ParamBlob& blob)
{
    const bool fits = (blob.frameMs == 10 && blob.uplinkFft == 512) || (blob.frameMs == 16 && blob.uplinkFft == 1024);
    return fits ? 0 : kVqeFrameAndFftDiffer;
}

// The car's echo canceller takes 16 ms frames of two microphones, and its two
// extra channels need places behind the inputs.
int32_t check_car_mode(const ParamBlob& blob, bool long_frames, int mic_inputs)
{
    if (blob.carMode != 1 || (blob.uplinkEnable & kUpEchoCanceller) == 0) {
        return 0;
    }
    const uint32_t map = blob.micMapOn == 1 ? blob.micMap : kStraightMap;
    const auto inputs = static_cast<uint32_t>(mic_inputs);
    const bool fits =
        long_frames && inputs >= 2 && inputs <= 4 && map_nibble(map, 0) < inputs && map_nibble(map, 1) < inputs;
    return fits ? 0 : kVqeLayoutUnfitForCar;
}

// A new blob can't use more channels than Init prepared, whatever it says about
// the inputs.
int32_t check_against_instance(const VqeUpInstance& up, ParamBlob blob)
{
    if (blob.micsUsed > up.micsPrepared || blob.micsUsed > up.micInputs) {
        return kVqeBadMicsUsed;
    }
    if (blob.refsUsed > up.refsPrepared || blob.refsUsed > up.refInputs) {
        return kVqeBadRefsUsed;
    }
    if (blob.aecChannels > up.micsPrepared) {
        return kVqeBadAecChannels;
    }
    if (up.outputs > blob.micsUsed) {
        return kVqeBadOutputs;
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

// Refuses two noise reducers; some stages have changed by then.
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
        return kVqeTwoNoiseReducers;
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

int32_t set_modules(VqeUpInstance& up, const ParamBlob& blob, const VqeBinParams& bin)
{
    const UplinkStages& on = up.stages;
    const auto fft = static_cast<int32_t>(up.fftSize);
    const auto rate = static_cast<int32_t>(up.rate);
    const auto* const music_weights = static_cast<const float*>(bin.musicDetection);
    const auto* const steering = static_cast<const float*>(bin.steering);
    const auto* const noise_weights = static_cast<const float*>(bin.noiseReduction);
    const auto* const echo_weights = static_cast<const float*>(bin.residualEcho);

    Steps steps;
    steps.run(kEchoCancellerOffset, [&] { return CarAecNLPSetParams(up.carAec, &blob.carNlp, blob.carNlpSelector); });
    steps.run_if(on.echoCanceller, kEchoCancellerOffset, [&] { return set_echo_canceller(up, blob); });
    steps.run_if(on.dereverb, kDereverbOffset,
                 [&] { return AudioVqeWpeDrbSetParams(up.dereverb, &blob.dereverb, up.micsUsed); });
    steps.run_if(on.comfortNoise, kComfortNoiseOffset, [&] { return set_comfort_noise(up, blob); });
    steps.run_if(on.agc, kAgcOffset, [&] { return AudioVqeAgcSetParams(up.agc, &blob.agc, blob.carMode); });
    steps.run_if(on.drc, kDrcOffset, [&] { return AudioVqeDrcSetParams(up.drc, &blob.drc); });
    steps.run_if(on.musicDetection, kMusicOffset,
                 [&] { return AudioVqeMusicDetectionSetParams(up.music, &blob.music, music_weights); });
    steps.run_if(on.beamformer, kBeamformerOffset,
                 [&] { return AudioBeamformSetParams(up.beamformer, &blob.beamformer, steering); });
    steps.run_if(on.wienerNr, kWienerNrOffset, [&] { return AudioVoicePmwfSetParams(up.wienerNr, &blob.wienerNr); });
    steps.run_if(on.multimicNr, kMultimicNrOffset,
                 [&] { return AudioVoiceMmhfSetParams(up.multimicNr, &blob.multimicNr, on.neuralNr); });
    steps.run_if(on.eq, kEqOffset, [&] { return set_eq(up, blob); });
    steps.run_if(on.limiter, kLimiterOffset, [&] { return AudioVqeLimiterSetParams(up.limiter, &blob.limiter); });
    steps.run_if(on.dpga, kDpgaOffset, [&] { return AudioDpgaSetParams(up.dpga, &blob.dpga); });
    steps.run_if(on.neuralNr, kNeuralNrOffset, [&] { return AudioVqeVoiceAiNrV2SetParam(up.neuralNr, noise_weights); });
    steps.run_if(on.neuralResidualEcho, kNeuralResidualEchoOffset, [&] {
        return AudioVqeVoiceAiResSetParams(up.neuralResidualEcho, &AUDIO_VQE_AIRES_CFG_TAB, echo_weights, fft, rate);
    });
    steps.run_if(on.micManagement, kMicManagementOffset,
                 [&] { return AudioVqeMcSetParams(up.micManagement, &blob.micManagement, blob.scene); });
    return steps.error;
}

int32_t set_up(VqeUpInstance& up, const ParamBlob& blob, const VqeBinParams& bin)
{
    if (!guards_intact(up)) {
        return kVqeGuardBroken;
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
    return set_modules(up, blob, bin);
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
        return kVqeNullSize;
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
        return kVqeNullHandleOrContext;
    }
    if (const int32_t error = pointer_code(params, kVqeInitNullParams, kVqeInitMisalignedParams); error != 0) {
        return error;
    }
    if (scratch == nullptr) {
        return kVqeNullScratch;
    }
    if (scratch_bytes < kVqeScratchBytes) {
        return kVqeScratchTooSmall;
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
    if (!carve_modules(up, size, sizes)) {
        return kVqeHandleTooSmall;
    }
    AudioVqeVoiceFloatFftInitFloat32(up.fftSize, &up.fft, up.fftTables);
    if (const int32_t error = init_modules(up, blob); error != 0) {
        return error;
    }
    up.guard1 = up.guard2 = up.guard3 = up.guard4 = up.guard5 = kGuardWord;
    const int32_t error = AudioVqeVoiceUpSetParamCore(&up, params, &header->bin);
    up.magic = error == 0 ? kInstanceMagic : 0;  // the entry layer completes only an instance that was accepted
    return error;
}

int32_t AudioVqeVoiceUpSetParam(VqeUpInstance* up, const VqeVoiceParams* params, const VqeBinParams* bin)
{
    if (up == nullptr) {
        return kVqeNullInstance;
    }
    if (const int32_t error = pointer_code(params, kVqeNullParams, kVqeMisalignedParams); error != 0) {
        return error;
    }
    if (up->magic != kInstanceMagic) {
        return kVqeNotInitialised;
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
        return kVqeUpApplyNullInstance;
    }
    if (const int32_t error = pointer_code(io, kVqeNullIo, kVqeUpApplyMisalignedIo, 4); error != 0) {
        return error;
    }
    if (up->magic != kInstanceMagic) {
        return kVqeUpApplyNotInitialised;
    }
    if (!guards_intact(*up)) {
        return kVqeUpApplyGuardBroken;
    }
    for (int slot = 0; slot < up->micInputs + up->refInputs; ++slot) {
        const int16_t* const in = io->slots[slot];
        if (const int32_t error = pointer_code(in, kVqeUpApplyNullInput, kVqeUpApplyMisalignedInput); error != 0) {
            return error;
        }
    }
    for (int output = 0; output < up->outputs; ++output) {
        const int16_t* const out = io->slots[kVqeOutputSlot + output];
        if (const int32_t error = pointer_code(out, kVqeUpApplyNullOutput, kVqeUpApplyMisalignedOutput); error != 0) {
            return error;
        }
    }
    if (scratch_bytes < kVqeScratchBytes) {
        return kVqeUpApplyScratchTooSmall;
    }
    return scratch == nullptr ? kVqeUpApplyNullScratch : 0;
}

}  // extern "C"

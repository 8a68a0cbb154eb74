// The suppressor's operations: their checks, and one frame.
#include "algo/aec_float/neural/neural_residual_echo.h"

#include <algorithm>
#include <cstring>

#include "algo/aec_float/neural/suppressor_state.h"
#include "algo/common/checks.h"
#include "algo/common/rules.h"

using namespace ai_res;

namespace {

constexpr uint32_t kStateBytes = 4616;  // callers lay out their memory by it
// Init clears all 4616 bytes and not just the struct, so the block a caller hands over must have
// the full size.
static_assert(sizeof(AudioVqeAiResState) <= kStateBytes);

// Init writes the first tag and SetParams the second. Apply accepts only the second, so no frame
// runs before the network has its weights.
constexpr uint32_t kInitialisedTag = 0x41474349;
constexpr uint32_t kParamsSetTag = 0x41474351;

constexpr int kLargestFactor = 10000;
constexpr int kLargestFactorD = 30000;

// The scratch, in floats.
constexpr int kMicFeaturesAt = 0;
// Each of the four feature and magnitude areas is 1028 floats apart, four times the 257 values
// asked for. What follows 4112 belongs to the network and the rules: 10682 - 4112 = 6570 floats.
constexpr int kMicMagnitudesAt = 1028;
constexpr int kRefFeaturesAt = 2056;
constexpr int kRefMagnitudesAt = 3084;
constexpr int kWorkAt = 4112;

// Two lists are needed because a braced list evaluates all its conditions before first_failure
// sees them. The second one reads through `state`, `refs` and `out`, so it may only be built once
// the first has found these pointers usable.
int32_t check_frame(const AudioVqeAiResState* state, const VqeFreqData* refs, const VqeFreqData* out,
                    const float* scratch)
{
    const int32_t error = first_failure({
        {state == nullptr, kAiResApplyNoState},
        {misaligned(state, 8), kAiResApplyStateMisaligned},
        {refs == nullptr || out == nullptr, kAiResNoRecord},
        {misaligned(refs, 8) || misaligned(out, 8), kAiResRecordMisaligned},
        {scratch == nullptr, kAiResNoScratch},
        {misaligned(scratch, 8), kAiResScratchMisaligned},
    });
    if (error != 0) {
        return error;
    }
    const float* const reference = refs->entries[kReferenceSpectra][0];
    // The order decides which code is reported: a state of nothing but zeros fails by its rate,
    // one that was only initialised by its tag.
    return first_failure({
        {!known_rate(state->rate), kAiResBadRate},
        {state->guard != kGuardWord, kAiResGuardOverwritten},
        {state->tag != kParamsSetTag, kAiResParamsNotSet},
        {reference == nullptr, kAiResNoReferenceSpectrum},
        {misaligned(reference, 8), kAiResReferenceSpectrumMisaligned},
        {state->net == nullptr, kAiResNoNetwork},
        {misaligned(state->net, 8), kAiResNetworkMisaligned},
        {out->entries[kSetB][0] == nullptr, kAiResNoRecord},
    });
}

// A stride of 2 at 1024 takes bins 0, 2, .. 512, and a stride of 1 at 512 takes bins 0 .. 256.
// Either way 257 values cover the same range, and one set of weights serves both lengths.
void extract_features(const float* spectrum, int32_t fft_size, float* magnitudes, float* features)
{
    AudioVqeVoiceAiResInputCal(kAiResGains, fft_size == 1024 ? 2 : 1, spectrum, magnitudes);
    AudioVqeAiResLog(kAiResGains, magnitudes, features);
}

}  // namespace

constinit const AudioVqeAiResParams AUDIO_VQE_AIRES_CFG_TAB = {
    .nlpOn = 1,
    .forceGain = 0,
    .postGainOn = 1,
    .depthOn = 0,
    .reservedSwitches = {},
    .nlpLowHz = 300,
    .nlpHighHz = 800,
    .spareValue = 15,
    .spareSwitch = 1,
    .factorA = 1000,
    .factorB = 1000,
    .depthFactor = 200,
    .factorC = 1000,
    .factorD = 1000,
    .reserved = {},
};

int32_t AudioVqeVoiceAiResGetSizeCheckInput(const uint32_t* size)
{
    return first_failure({{size == nullptr, kAiResNoSize}});
}

int32_t AudioVqeVoiceAiResGetSize(uint32_t* size)
{
    if (const int32_t error = AudioVqeVoiceAiResGetSizeCheckInput(size); error != 0) {
        return error;
    }
    *size = kStateBytes;
    return 0;
}

void AudioVqeVoiceAiResInitHandleBuffer(AudioVqeAiResNet* net)
{
    std::ranges::fill(net->gains, 1.0f);
}

void AudioVqeVoiceAiResInitNlp(AudioVqeAiResNlpState* nlp)
{
    // With nlpOn at 0 from the start, Apply skips AudioVqeVoiceAiResNlp, which decides gainOn. The
    // 1 set here then stays and the gains are applied in each frame.
    nlp->refLevelDb = nlp->refLevelSmoothDb = 0.0f;
    nlp->gainOn = 1;
}

void AudioVqeVoiceAiResSetNlp(AudioVqeAiResNlpState* nlp, int32_t fft_size)
{
    // Any other length leaves the earlier sizes in place; straight after Init's clearing these are
    // zeros.
    if (!known_fft_length(fft_size)) {
        return;
    }
    const bool short_frames = fft_size == 512;
    nlp->fft = static_cast<int16_t>(fft_size);
    nlp->bins = static_cast<int16_t>(fft_size / 2);
    // The samples are counted at 16 kHz: 160 / 16 = 10 ms and 256 / 16 = 16 ms.
    nlp->window = short_frames ? 480 : 1024;
    nlp->frame = short_frames ? 160 : 256;
    nlp->frameMs = short_frames ? 10 : 16;
}

void AudioVqeVoiceAiResSetParamNlp(AudioVqeAiResNlpState* nlp, const AudioVqeAiResParams* params)
{
    // The division is between integers and drops the fraction before the conversion: 1999
    // thousandths become 1, 999 become 0, and the table's depthFactor of 200 hundredths becomes 2.
    const auto whole = [](int value, int unit) { return static_cast<float>(value / unit); };
    nlp->nlpOn = params->nlpOn;
    nlp->forceGain = params->forceGain;
    nlp->postGainOn = params->postGainOn;
    nlp->depthOn = params->depthOn;
    nlp->nlpLowHz = params->nlpLowHz;
    nlp->nlpHighHz = params->nlpHighHz;
    nlp->spareValue = params->spareValue;
    nlp->spareSwitch = params->spareSwitch;
    nlp->factorA = whole(params->factorA, 1000);
    nlp->factorB = whole(params->factorB, 1000);
    nlp->depthFactor = whole(params->depthFactor, 100);
    nlp->factorC = whole(params->factorC, 1000);
    nlp->factorD = whole(params->factorD, 1000);
}

int32_t AudioVqeVoiceAiResInit(AudioVqeAiResState* state, int32_t channels, int32_t fft_size, int32_t rate)
{
    if (const int32_t error = pointer_code(state, kAiResInitNoState, kAiResInitStateMisaligned); error != 0) {
        return error;
    }
    // The clearing comes first, since all later steps write into the cleared block, and `net` must
    // point at `network` before the two calls that fill it.
    std::memset(static_cast<void*>(state), 0, kStateBytes);
    state->net = &state->network;
    state->guard = kGuardWord;
    state->tag = kInitialisedTag;
    state->channels = channels;
    state->fftSize = fft_size;
    state->rate = rate;
    AudioVqeVoiceAiResInitHandleNetList(state->net);
    AudioVqeVoiceAiResInitHandleBuffer(state->net);
    AudioVqeVoiceAiResInitNlp(&state->nlp);
    AudioVqeVoiceAiResSetNlp(&state->nlp, fft_size);
    // The default parameters are loaded here, yet the tag still says initialised: Apply goes on
    // refusing until SetParams has brought weights.
    AudioVqeVoiceAiResSetParamNlp(&state->nlp, &AUDIO_VQE_AIRES_CFG_TAB);
    return 0;
}

int32_t AudioVqeVoiceAiResSetParamsCheckInput(const AudioVqeAiResState* state, const AudioVqeAiResParams* params,
                                              const float* weights)
{
    return first_failure({
        {state == nullptr, kAiResSetNoState},
        {misaligned(state, 8), kAiResSetStateMisaligned},
        {params == nullptr, kAiResNoParams},
        {weights == nullptr, kAiResNoWeights},
        {misaligned(weights, 8), kAiResWeightsMisaligned},
    });
}

int32_t AudioVqeAiResCheckParams(const AudioVqeAiResParams* params)
{
    // The fields are unsigned, so an upper bound is enough to hold a switch to 0 or 1.
    return first_failure({
        {params->nlpOn > 1, kAiResBadNlpOn},
        {params->forceGain > 1, kAiResBadForceGain},
        {params->postGainOn > 1, kAiResBadPostGainOn},
        {params->depthOn != 0, kAiResBadDepthOn},
    });
}

int32_t AudioVqeAiResNlpCheckParams(const AudioVqeAiResParams* params)
{
    // As the lower edge may not exceed the upper one, the single test against kTopHz bounds both.
    // Equal edges pass; 8002 with 8001 is reported as reversed, not as too high.
    return first_failure({
        {params->nlpLowHz > params->nlpHighHz, kAiResBandReversed},
        {params->nlpHighHz > kTopHz, kAiResBandTooHigh},
        {params->spareSwitch > 1, kAiResBadSpareSwitch},
        {outside(params->factorA, 1, kLargestFactor), kAiResBadFactorA},
        {outside(params->factorB, 1, kLargestFactor), kAiResBadFactorB},
        {outside(params->depthFactor, 1, kLargestFactor), kAiResBadDepthFactor},
        {outside(params->factorC, 1, kLargestFactor), kAiResBadFactorC},
        {outside(params->factorD, 1, kLargestFactorD), kAiResBadFactorD},
    });
}

int32_t AudioVqeVoiceAiResSetParams(AudioVqeAiResState* state, const AudioVqeAiResParams* params, const float* weights,
                                    int32_t fft_size, int32_t rate)
{
    // Each check runs only if those before it passed, because the later two read through `params`.
    // The state is written after all of them, so a refused call leaves the previous parameters and
    // weights in force.
    int32_t error = AudioVqeVoiceAiResSetParamsCheckInput(state, params, weights);
    error = error != 0 ? error : AudioVqeAiResCheckParams(params);
    error = error != 0 ? error : AudioVqeAiResNlpCheckParams(params);
    if (error != 0) {
        return error;
    }
    // The net takes pointers into `weights`, not a copy, so the array has to outlive the state's
    // use of it.
    AudioVqeVoiceAiResSetHandleParams(&state->network, weights);
    AudioVqeVoiceAiResSetNlp(&state->nlp, fft_size);
    AudioVqeVoiceAiResSetParamNlp(&state->nlp, params);
    state->fftSize = fft_size;
    state->rate = rate;
    state->tag = kParamsSetTag;
    return 0;
}

int32_t AudioVqeVoiceAiResApply(AudioVqeAiResState* state, SreCarAecState* car, const VqeFreqData* refs,
                                VqeFreqData* out, float* scratch)
{
    if (const int32_t error = check_frame(state, refs, out, scratch); error != 0) {
        return error;
    }
    AudioVqeAiResNet* const net = state->net;
    const float* const reference = refs->entries[kReferenceSpectra][0];
    // Only microphone 0 feeds the network, and its gains serve all channels. Set B is read here
    // and again when the gains are applied, so it must stay unchanged in between.
    extract_features(out->entries[kSetB][0], state->fftSize, scratch + kMicMagnitudesAt, scratch + kMicFeaturesAt);
    extract_features(reference, state->fftSize, scratch + kRefMagnitudesAt, scratch + kRefFeaturesAt);
    // This runs also in frames whose gains are not used later, so the recurrent layers keep
    // following the signals while the far end is quiet.
    AudioVqeVoiceAiResForward(net, scratch + kMicFeaturesAt, scratch + kRefFeaturesAt, scratch + kWorkAt);
    if (state->nlp.nlpOn == 1) {
        // The work area is free again once the forward pass has left its result in net->gains, so
        // the rules may overwrite it.
        AudioVqeVoiceAiResNlp(net, &state->nlp, out, reference, scratch + kWorkAt);
    }
    // It stands after the post gain and before the use of the gains, so that what it shuts in the
    // high band reaches the output of this same frame.
    AudioVqeAiresGainFMP(net, car);
    if (state->nlp.gainOn == 1) {
        // The function takes count + 1 gains, hence 256 for the 257. With gainOn at 0 nothing is
        // written, and set A keeps what the caller put there.
        AudioVqeVoiceAiResGainApply(out, net->gains, state->fftSize, kAiResGains - 1, state->channels);
    }
    ++net->frameCount;
    return 0;
}

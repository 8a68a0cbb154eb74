// One frame of the canceller. Its steps meet in the state, and several read what a
// later one left there a frame ago: their order is part of the sound.
#include <algorithm>
#include <functional>

#include "algo/aec_float/state.h"
#include "algo/common/carver.h"
#include "algo/common/float/floatmath.h"

using namespace aec_float;

namespace {

constexpr int32_t kLastFrameCount = 1 << 30;
constexpr int kSharedScratchSpectra = 5;  // beside one for each microphone
constexpr float kRefPowerMemory = 0.9f;

// The output above the noise by so much is the near talker ...
constexpr float kSurelyAboveGateDb = 5.0f;  // ... whatever else holds, counted from gateDb
constexpr float kLastingTalkDb = 24.0f;     // ... if it has been so for a while

struct Frame {
    const float* const* mics;
    float* const* main;
    float* const* second;

    float* stageInput[kMaxMicrophones];
    // Of microphone 0, as stage nlpSourceStage left them; 0 if there is no such stage.
    float* sourcePriori;
    float* sourceMain;
    float* nlmsEcho;
    float* echo;           // the estimate that the post filter works with
    float* linearPower;    // of main[0] as the last stage left it
    float* residualPower;  // of the echo that is still in it
};

void carve_scratch(const AudioVqeAecState& state, float* scratch, Frame& frame)
{
    const auto floats = static_cast<size_t>(spectrum_floats(state));
    Carver memory = carve(scratch, (state.micCount + kSharedScratchSpectra) * floats * sizeof(float));
    for (int mic = 0; mic < state.micCount; ++mic) {
        frame.stageInput[mic] = memory.zeroed<float>(floats);
    }
    for (float** spectrum : {&frame.sourcePriori, &frame.sourceMain, &frame.nlmsEcho, &frame.echo}) {
        *spectrum = memory.zeroed<float>(floats);
    }
    frame.linearPower = memory.zeroed<float>(state.binCount);
    frame.residualPower = memory.zeroed<float>(state.binCount);
}

void take_references(AudioVqeAecState& state, const float* const* ref_frames, float* const* ref_spectra)
{
    AudioVqeAecAddWin(&state, ref_frames, nullptr, ref_spectra);
    AudioVqeAecChangeSignal(&state, ref_spectra);
    for (int reference = 0; reference < state.refCount; ++reference) {
        AudioVqeAecCorrelation(ref_spectra[reference], state.refPower[reference].data(), state.binCount,
                               kRefPowerMemory);
    }
}

void keep_for_post_filter(const AudioVqeAecState& state, int stage, Frame& frame)
{
    const int floats = spectrum_floats(state);
    std::copy_n(frame.second[0], floats, frame.sourcePriori);
    std::copy_n(frame.main[0], floats, frame.sourceMain);
    if (stage == 0) {
        std::copy_n(frame.nlmsEcho, floats, frame.echo);
    } else {
        std::transform(frame.mics[0], frame.mics[0] + floats, frame.second[0], frame.echo, std::minus());
    }
}

void run_linear_stages(AudioVqeAecState& state, int mic, Frame& frame)
{
    // The stages never write the top bin, but each hands it to the next.
    set_bin(frame.main[mic], state.binCount, {0.0f, 0.0f});
    set_bin(frame.second[mic], state.binCount, {0.0f, 0.0f});
    const float* input = frame.mics[mic];
    for (int stage = 0; stage < state.params.stageCount; ++stage) {
        std::copy_n(input, spectrum_floats(state), frame.stageInput[mic]);
        AudioVqeAecTwoAdaptiveFilter(&state, &state.stageBlocks[mic][stage], frame.stageInput[mic], frame.second[mic],
                                     frame.main[mic], frame.nlmsEcho);
        if (mic == 0 && stage == state.params.nlpSourceStage) {
            keep_for_post_filter(state, stage, frame);
        }
        input = state.params.dualOutput[stage] == 1 ? frame.main[mic] : frame.second[mic];
    }
}

// No bin leaves louder than it came.
void restrict_divergence(const AudioVqeAecState& state, Frame& frame)
{
    PerBin mic_power;
    AudioVqeAecPowerFloat(frame.mics[0], mic_power.data(), state.binCount);
    AudioVqeAecPowerFloat(frame.main[0], frame.linearPower, state.binCount);
    AudioVqeAecDivergeRistrict(frame.main[0], frame.linearPower, mic_power.data(), state.binCount, 1.0f);
}

// The echo is at least what the filters took away.
void raise_echo_estimate(int bins, Frame& frame)
{
    for (int k = 0; k < bins; ++k) {
        const Bin removed = bin_at(frame.mics[0], k) - bin_at(frame.sourcePriori, k);
        const Bin estimate = bin_at(frame.echo, k);
        const bool larger = power_of(removed) > power_of(estimate);
        set_bin(frame.echo, k, {larger ? removed.re : estimate.re, larger ? removed.im : estimate.im});
    }
}

float residual_memory(const AudioVqeAecState& state)
{
    const float memory = state.verdicts.resGainFactor;
    return memory < kUsualRoomMemory && state.talk.dtRecentFlag == 1 ? kUsualRoomMemory : memory;
}

bool output_is_above_noise(const AudioVqeAecState& state)
{
    const float above_db = state.features.outScaledDb - state.features.noiseDb;
    const float gate_db = state.params.gateDb;
    return (above_db > gate_db && state.features.cohEYHang == 0) ||
           (above_db > kLastingTalkDb && state.talk.outDurState != kOutputIsEcho) ||
           above_db > gate_db + kSurelyAboveGateDb;
}

// The second microphone has no post filter: it gets the gain that the first one got.
void follow_first_output(int bins, Frame& frame)
{
    for (int k = 0; k < bins; ++k) {
        const float gain = approx::root(power_of(bin_at(frame.main[0], k)) / (frame.linearPower[k] + kTiny));
        set_bin(frame.main[1], k, gain * bin_at(frame.main[1], k));
    }
}

void suppress_residual_echo(AudioVqeAecState& state, Frame& frame)
{
    const int16_t bins = state.binCount;
    float* const out = frame.main[0];
    const float* const far_end = past_spectrum(state, 0, 0);

    raise_echo_estimate(bins, frame);
    AecSearchPitch(&state, out);
    AecSrAutoBefor(&state, frame.mics[0], far_end, past_spectrum(state, 1, 0), frame.sourcePriori, out, frame.echo);
    AecResEstimate(&state, frame.echo, frame.residualPower, bins, state.verdicts.resGainFactor, kUsualRoomMemory,
                   residual_memory(state));
    state.verdicts.outAboveNoise = output_is_above_noise(state);
    AecErlEst(&state, far_end, frame.echo, frame.residualPower, bins);
    AecPostFilter(&state, frame.residualPower, frame.sourceMain, out, bins);
    AecSrAutoAfter(&state, out);
    if (state.outCount == 2) {
        follow_first_output(bins, frame);
    }
}

// The echo path may change unheard while the far end is silent.
void doubt_echo_path(AudioVqeAecState& state)
{
    for (int mic = 0; mic < state.micCount; ++mic) {
        for (int stage = 0; stage < state.params.stageCount; ++stage) {
            AudioVqeAecKalmanReset(&state, &state.klmRecords[mic][stage]);
        }
    }
}

}  // namespace

void AudioVqeAecProcess(AudioVqeAecState* state, const float* const* mics, const float* const* ref_frames,
                        float* const* ref_spectra, float* const* main_outputs, float* const* second_outputs,
                        float* scratch)
{
    count_up(state->frameCount, kLastFrameCount);
    Frame frame = {};
    frame.mics = mics;
    frame.main = main_outputs;
    frame.second = second_outputs;
    carve_scratch(*state, scratch, frame);

    take_references(*state, ref_frames, ref_spectra);
    for (int mic = 0; mic < state->micCount; ++mic) {
        run_linear_stages(*state, mic, frame);
    }
    restrict_divergence(*state, frame);
    if (state->params.nlpOn == 1) {
        suppress_residual_echo(*state, frame);
    } else if (post_filter_begins(*state)) {
        ++state->firstNlpFrame;
    }
    if (state->delayedRefDb < state->covResetDb) {
        doubt_echo_path(*state);
    }
    AudioVqeAecRefreshBuff(state);
}

// One frame of the canceller: the order of its stages, and the spectra that pass between them.
#include "algo/aec_fixed/state.h"
#include "algo/common/fixed/fixed.h"

using namespace aec_fixed;

namespace {

// Takes one frame from the common record to the cancelled spectrum in aecOut. The linear filters
// subtract the echo they predict from the microphone, and what they removed becomes the echo
// estimate. Pitch, the aligned far end and the residual echo are then worked out for the post
// filter, and the weighted error is handed over. The stages find their spectra through pointers in
// state.frame that lead into the caller's scratch, so these are set anew for each frame. Stages
// share one work area, so nothing in it may be expected to outlast a stage.
constexpr int kHighestPitchHz = 410;
constexpr int kLowestPitchLag16k = 227;  // 70 Hz

struct Scratch {
    int32_t error[kSpectrumWords];
    int32_t weighted[kSpectrumWords];
    int32_t mic[kSpectrumWords];
    int32_t echo[kSpectrumWords];
    int64_t work[kWorkBytes / sizeof(int64_t)];
};
// The 8 extra bytes leave room to move an unaligned scratch pointer up to the alignment of
// int64_t.
static_assert(sizeof(Scratch) + 8 == kAudioAecScratchBytes);

void take_microphone(AudioAecState& state, const AudioCommonState& common, int32_t* spectrum)
{
    const AudioCommonMicSlot& mic = common.mic[0];
    // Brings the words to the state's own exponent: from 10 to 7 is a shift right by 3.
    AudioCommonShr32Vec(mic.spectrum, state.fftLen, sub16(mic.exponent, state.specExp), spectrum);
    // Slot 0 keeps the last sample of the previous frame, so this has to come before the copy that
    // overwrites it.
    state.micWindow[0] = state.micWindow[state.frameLen];
    std::copy_n(common.rateIndex == kRateIndex32k ? mic.lowBand : mic.frame, state.frameLen, state.micWindow + 1);
    state.micFrameDb = AecGetFrameDb(state.micWindow + 1, state.frameLen);
}

void take_references(AudioAecState& state, const AudioCommonState& common, void* work)
{
    const int16_t* first = state.frame.reference;
    const int16_t* second = state.frame.secondReference;
    // Without the null check a swap would leave the first reference empty, and that one is
    // required.
    if (state.tuning.refSwap == 1 && second != nullptr) {
        std::swap(first, second);
    }
    AecRefreshBuff(&state, &common, first, second);
    AecAddWin(&state, work);
}

// The second reference's filters work on what the first one's have left.
void cancel_linearly(AudioAecState& state, AudioCommonState& common, Scratch& s)
{
    state.frame.input = s.mic;
    AecTwoAdaptiveFilter(&state, &common, &state.linear.channel[0], s.work, 1);
    if (state.secondRefOn == 1) {
        state.frame.input = s.weighted;
        AecTwoAdaptiveFilter(&state, &common, &state.linear.channel[1], s.work, 2);
    }
    // Taken from the final error, so the echo covers both passes and whichever filter won each
    // bin.
    std::transform(s.mic, s.mic + state.fftLen + 2, s.error, s.echo, sub32);
}

void find_pitch(AudioAecState& state, Scratch& s)
{
    if (state.devMode != kVoiceHandset) {
        const int32_t longest = state.band == 1 ? kLowestPitchLag16k : kLowestPitchLag16k / 2;
        // Lags are in samples: at 16000 a second the search runs from 16000 / 410 = 39 to 227, at
        // 8000 from 19 to 113.
        const int16_t lag = AecSearchPicth(&state, s.work, s.weighted, state.sampleRate / kHighestPitchHz, longest);
        state.pitchLag = std::max<int16_t>(lag, 0);
    }
}

void align_far_end(AudioAecState& state, AudioCommonState& common)
{
    AecFilterDelayEstimate(&state);
    const AecLinear& linear = state.linear;
    state.frame.far = ring_spectrum(state, linear.channel[0], linear.peakSlot);
    // With no second reference the index is 0 and far2 equals far, which avoids the null ring of
    // the absent channel.
    state.frame.far2 = ring_spectrum(state, linear.channel[state.secondRefOn], linear.peakSlot);
    std::copy_n(state.frame.far, state.fftLen + 2, common.farSpec);
}

void estimate_residual_echo(AudioAecState& state, Scratch& s)
{
    AecResidual& residual = state.residual;
    AecResData(&state, &residual.resLimitA, &residual.resLimitB, &residual.resLimitC);
    AecResEstimate2(&state, s.work, nullptr, residual.resEcho);
    AecErlEst2(&state, s.work, state.frame.far, s.echo, residual.resEcho);
}

void hand_over(const AudioAecState& state, AudioCommonState& common, const int32_t* output)
{
    std::copy_n(output, state.fftLen, common.aecOut);
    // Clears the top bin and whatever a longer spectrum may have left behind it.
    std::fill(common.aecOut + state.fftLen, common.aecOut + kOutputWords, 0);
    common.aecOutExp = state.specExp;
}

}  // namespace

void AecProcess(AudioAecState* state, AudioCommonState* common, void* scratch)
{
    Scratch& s = *aligned_work<Scratch>(scratch);
    // The echo is not in the list: cancel_linearly writes it whole, and its top bin comes out as 0
    // - 0.
    for (int32_t* const spectrum : {s.error, s.weighted, s.mic}) {
        spectrum[state->fftLen] = spectrum[state->fftLen + 1] = 0;  // no stage works on the top bin
    }
    state->frame.mic = s.mic;
    state->frame.error = s.error;
    state->frame.echo = s.echo;
    state->frame.weighted = s.weighted;
    state->commonPostFlag = common->mcPulse;
    state->nrNoiseFlag = common->micBlockedA[0] != 0 || common->micBlockedB[0] != 0;
    state->frameCount = add32(state->frameCount, 1);

    take_microphone(*state, *common, s.mic);
    take_references(*state, *common, s.work);
    cancel_linearly(*state, *common, s);
    AecDtdtc(state, s.mic);
    find_pitch(*state, s);
    align_far_end(*state, *common);
    AecSrAutoBefor2(state, s.work, s.echo);
    estimate_residual_echo(*state, s);
    AecPostFilter2(state, s.work, state->residual.resEcho, state->pitchLag);
    AecSrAutoAfter2(state, s.weighted);
    hand_over(*state, *common, s.weighted);
}

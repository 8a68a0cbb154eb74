// The echo return loss, learnt while the far end talks alone: how much of the far end
// reaches the microphone (erlMic), and how the echo that the filters really leave
// compares with its estimate (erlOut). Both are ratios of powers for each bin.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

// Learns from frames that hold echo alone. AecErlUpdate blends the fresh ratios of each bin into
// the learnt ones, at a speed chosen from the evidence, and may set dtMain to 1, the value
// AecErlTh demands before it adapts. AecErlTh then turns the echo above the noise into one factor
// for each of four bands through AecErlThAfla. Both read the spectra and levels in features, which
// must already be those of the current frame.
constexpr float kFirstBandFactors[kErlBands] = {1.0f, 1.0f, 2.0f, 3.0f};
constexpr float kFarBelowSpeechDb = 10.0f;
constexpr Pace kBandPace = {0.9f, 0.99f};

void measure_ratio(const PerBin& power, const PerBin& noise, const PerBin& cause, int bins, PerBin& ratio)
{
    for (int k = 0; k < bins; ++k) {
        // The floor of 1 under the cause prevents a division by zero, and kLeastRatio catches bins
        // at or below the noise. Power 500 over noise 100 with cause 800 gives 0.5; power 50 would
        // give a negative ratio and takes the floor.
        ratio[k] = at_least((power[k] - noise[k]) / at_least(cause[k], 1.0f), kLeastRatio);
    }
}

bool microphone_is_all_echo(const AudioVqeAecState& state, const RatioLevels& levels)
{
    const Features& f = state.features;
    const bool strong_talker = f.highSnr != 0 && f.nearVad != 0;
    return too_quiet_for_near_talk(levels, state.residual.erlCount) && !strong_talker && far_end_is_audible(f);
}

float choose_memory(const AudioVqeAecState& state, const RatioLevels& levels)
{
    const Features& f = state.features;
    if (f.snrState == 0) {
        return kFrozenRatioMemory;
    }
    // Tested before dtMain, so clear evidence of echo allows quick learning even when dtMain is 0.
    if (state.talk.outDurState == kOutputIsEcho && far_end_is_audible(f) && f.farOnsetHang == 0) {
        return kQuickRatioMemory;
    }
    if (state.verdicts.dtMain == 0 || !far_end_at_speech_level(f)) {
        return kFrozenRatioMemory;
    }
    return wary_ratio_memory(levels, state.residual.erlCount);
}

bool far_end_talks_alone_and_loudly(const AudioVqeAecState& state)
{
    const Features& f = state.features;
    // With a speech level of 60 dB and an active threshold of 45 dB, the far end must exceed 50
    // dB.
    return state.verdicts.dtMain == 1 && state.talk.outDurState == kOutputIsEcho && f.farOnsetHang == 0 &&
           f.farDb > std::max(f.farActiveThr, f.farSpeechLevel - kFarBelowSpeechDb);
}

}  // namespace

void AecErlUpdate(AudioVqeAecState* state)
{
    const Features& f = state->features;
    const FreqDict& hz = state->freqDict;
    Residual& r = state->residual;
    const int bins = state->binCount;
    PerBin mic_ratio;
    PerBin out_ratio;
    measure_ratio(f.psdD, f.noiseMcra.noisePsd, f.psdX, bins, mic_ratio);
    measure_ratio(f.psdE1, f.noiseMcra.noisePsd, r.resEchoSmooth, bins, out_ratio);
    const auto db = [&](const PerBin& ratio) { return level_db(*state, ratio, hz.bin400, hz.bin2000); };
    const RatioLevels levels = {db(r.erlMic), db(mic_ratio), db(r.erlOut), db(out_ratio)};

    // Must precede choose_memory, which reads the dtMain set here.
    if (microphone_is_all_echo(*state, levels)) {
        state->verdicts.dtMain = 1;
    }
    const float memory = choose_memory(*state, levels);
    // The exact comparison works because choose_memory hands back this very constant. A frozen
    // frame does not count towards erlCount either.
    if (memory == kFrozenRatioMemory) {
        return;
    }
    count_up(r.erlCount);
    // The lowest bins, where a voice is strongest, learn only on good evidence.
    for (int k = state->verdicts.dtStrict != 0 ? 0 : hz.bin400 + 1; k < bins; ++k) {
        r.erlMic[k] = blended(r.erlMic[k], mic_ratio[k], memory);
        r.erlOut[k] = blended(r.erlOut[k], out_ratio[k], memory);
    }
}

void AecErlThAfla(AudioVqeAecState* state, const float* echo_power, const float* far_power, int16_t band)
{
    const FreqDict& hz = state->freqDict;
    const int last_bins[kErlBands] = {hz.bin2400, hz.bin3000, hz.bin3600, hz.bin6800};
    // Bands adjoin without overlap: each begins one bin after the last bin of the band below.
    const int first = band == 0 ? hz.bin1200 : last_bins[band - 1] + 1;
    float& tracker = state->residual.erlThrTrack[band];
    if (AecPow2dB(far_power, first, last_bins[band], state->winLen) > state->features.farActiveThr) {
        tracker = tracked(tracker, AecPow2dB(echo_power, first, last_bins[band], state->winLen), kBandPace);
    }
    // Recomputed even when the far end is too quiet in this band; the tracker then keeps its old
    // value.
    state->residual.erlThr[band] = band_factor(tracker);
}

void AecErlTh(AudioVqeAecState* state, const float* far_power)
{
    const Features& f = state->features;
    const FreqDict& hz = state->freqDict;
    if (post_filter_begins(*state)) {
        // Set before the test below, so the factors are valid even if the first frame returns
        // early.
        std::ranges::copy(kFirstBandFactors, state->residual.erlThr);
    }
    if (!far_end_talks_alone_and_loudly(*state)) {
        return;
    }
    PerBin echo_power;
    for (int k = hz.bin1200; k <= hz.bin6800; ++k) {
        const float above_noise = f.psdE1[k] - f.noiseMcra.noisePsd[k];
        // Up to 3600 Hz a bin below the noise counts as 0, but above that the difference stays
        // negative: power 80 over noise 100 gives 0 at 3 kHz and -20 at 5 kHz.
        echo_power[k] = k <= hz.bin3600 ? at_least(above_noise, 0.0f) : above_noise;
    }
    for (int16_t band = 0; band < kErlBands; ++band) {
        AecErlThAfla(state, echo_power.data(), far_power, band);
    }
}

// From the spectra of a frame to the few numbers on which the post filter's decisions
// rest: levels, who is audible, the noise, and how alike the signals are.
#include <algorithm>
#include <functional>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

// Condenses the spectra of one frame into the levels, flags and coherences in state.features.
// AecCoefficient runs the steps in a fixed order, since each builds on fields the earlier ones
// wrote: smoothed powers give levels, levels give voice decisions, and these steer the level
// trackers and the noise estimate. The coherences come last and reuse the smoothed powers.
// Trackers, hold counters and some flags live on in the state, so the function has to see the
// frames in sequence.
constexpr float kSpectrumMemory = 0.9f;

// Level trackers.
constexpr Pace kNearSpeechPace = {0.9f, 0.995f};
constexpr Pace kFarSpeechPace = {0.9f, 0.98f};
constexpr Pace kNearNoisePace = {0.99f, 0.9f};
constexpr Pace kFarNoisePace = {0.999f, 0.9f};
constexpr float kSpeechJumpDb = 15.0f;  // a tracker so far below jumps
constexpr float kFloorJumpDb = 5.0f;    // and a floor so far above

constexpr int kFarActiveFrames = 11;
constexpr int kPauseBeforeOnsetFrames = 11;
constexpr int16_t kOnsetFrames = 20;

constexpr float kFarNearItsNoiseDb = 5.0f;
constexpr float kNearItsFloorDb = 15.0f;
constexpr int kKnownNearTalkerFrames = 21;
constexpr float kOutputAtNoiseDb = 2.0f;
constexpr float kHighSnrDb = 24.0f;
constexpr float kAboveNoiseDb = 5.0f;

float tracked_speech(float tracker, float level, Pace pace)
{
    // A tracker at 40 dB jumps straight to a level of 56 dB, but approaches 55 dB only at the
    // given pace, because the difference must exceed 15.
    return level - tracker > kSpeechJumpDb ? level : tracked(tracker, level, pace);
}

struct WindowMeans {
    float lowest;
    float highest;
};

// Over all windows of `width` bins that begin at first_start to last_start. The car canceller
// slides a single-precision sum instead, which rounds differently.
WindowMeans window_means(const PerBin& values, int first_start, int last_start, int width)
{
    // Double precision keeps the rounding errors of the repeated adding and subtracting small.
    double sum = 0;
    for (int k = first_start; k < first_start + width; ++k) {
        sum += values[k];
    }
    double lowest = sum;
    double highest = sum;
    for (int leaving = first_start; leaving < last_start; ++leaving) {
        // Each step adds the bin that enters and removes the one that leaves. Starts 3 to 5 with
        // width 2 cover bins 3-4, 4-5 and 5-6, so values must reach last_start + width - 1.
        sum += static_cast<double>(values[leaving + width]) - values[leaving];
        lowest = std::min(lowest, sum);
        highest = std::max(highest, sum);
    }
    return {static_cast<float>(lowest / width), static_cast<float>(highest / width)};
}

void measure_levels(AudioVqeAecState& state, const float* mic, const float* far_end, const float* out)
{
    Features& f = state.features;
    const FreqDict& hz = state.freqDict;
    const auto voice_db = [&](const PerBin& power) { return level_db(state, power, hz.bin250, hz.bin3600); };
    // Scratch that each correlation call overwrites with the power of its own signal, so a level
    // must be taken before the next call.
    PerBin power;

    AudioAecAutoCorrelation(far_end, power.data(), f.psdX.data(), state.binCount, kSpectrumMemory);
    f.farDb = voice_db(power);
    AudioAecAutoCorrelation(mic, power.data(), f.psdD.data(), state.binCount, kSpectrumMemory);
    f.nearDb = voice_db(power);
    AudioAecAutoCorrelation(out, power.data(), f.psdE.data(), state.binCount, kSpectrumMemory);
    f.erleDb = f.nearDb - voice_db(power);
    // Still the output's power; the subtraction further down overwrites it.
    f.outDbLow = level_db(state, power, hz.bin100, hz.bin1200);

    const float smooth_out_db = voice_db(f.psdE);
    f.farSmoothDb = voice_db(f.psdX);
    f.farToOutDb = f.farSmoothDb - smooth_out_db;
    // The end pointer lies one past bin3600, so that this bin is included. Only the bins that
    // voice_db reads are refreshed.
    std::transform(&f.psdD[hz.bin250], &f.psdD[hz.bin3600 + 1], &f.psdE[hz.bin250], &power[hz.bin250], std::minus());
    f.echoToOutDb = voice_db(power) - smooth_out_db;
}

void detect_voices(AudioVqeAecState& state)
{
    Features& f = state.features;
    f.farVad = AecVad(&state, &f.farVadState, f.farDb);
    f.nearVad = AecVad(&state, &f.nearVadState, f.nearDb);
    // Speech must have run for at least 11 frames, so a short burst does not count as an active
    // far end.
    f.farActive = f.farVad == 1 && f.farVadState.speechRun >= kFarActiveFrames && far_end_is_audible(f);
}

// The near end can only be measured while no echo lies on it.
void track_levels(AudioVqeAecState& state, float a_priori_db)
{
    Features& f = state.features;
    if (f.farDb < f.farSilenceThr) {
        if (f.nearVad == 1) {
            count_up(f.nearSpeechCount);
            f.nearSpeechLevel = tracked_speech(f.nearSpeechLevel, f.nearDb, kNearSpeechPace);
        } else if (!post_filter_begins(state) && f.highSnr == 0) {
            // A level of 0 means none has been learnt yet, and tracking then starts from the
            // current frame.
            f.nearNoiseLevel =
                tracked(f.nearNoiseLevel == 0.0f ? f.nearDb : f.nearNoiseLevel, f.nearDb, kNearNoisePace);
            // With the floor at 40 dB, a level of 34 dB is taken over at once, while 36 dB only
            // pulls the floor down gradually.
            f.e1NoiseFloor = f.e1NoiseFloor - a_priori_db > kFloorJumpDb
                                 ? a_priori_db
                                 : tracked(f.e1NoiseFloor, a_priori_db, kNearNoisePace);
        }
        // Runs in every frame with a silent far end, whether or not the near end speaks.
        f.farNoiseLevel = tracked(f.farNoiseLevel, f.farDb, kFarNoisePace);
    }
    if (f.farActive == 1) {
        f.farSpeechLevel = tracked_speech(f.farSpeechLevel, f.farDb, kFarSpeechPace);
    }
}

float scaled_output_db(const AudioVqeAecState& state)
{
    const Features& f = state.features;
    // Begins as pure factors. Only the bins of the noise band are turned into powers, and only
    // those are read below.
    PerBin power = posterior_factors(state);
    for (int k = f.noiseBandLo; k <= f.noiseBandHi; ++k) {
        power[k] *= f.psdE[k];
    }
    return level_db(state, power, f.noiseBandLo, f.noiseBandHi);
}

bool only_noise_is_heard(const Features& f, float a_priori_db)
{
    // The floor is not demanded until 21 frames of near speech have been counted.
    const bool near_end_pauses =
        f.nearVad == 0 && f.pitchLag == 0 &&
        (a_priori_db < f.e1NoiseFloor + kNearItsFloorDb || f.nearSpeechCount < kKnownNearTalkerFrames);
    // A quiet far end is required in either case. With noise at 30 dB, a scaled output of 31 dB
    // passes the last test, but 32 dB does not.
    return f.farDb < f.farNoiseLevel + kFarNearItsNoiseDb &&
           (near_end_pauses || f.noiseDb > f.outScaledDb - kOutputAtNoiseDb);
}

void estimate_noise(AudioVqeAecState& state, const PerBin& a_priori_power, float a_priori_db)
{
    Features& f = state.features;
    // The first frame is fed to the tracker unconditionally, so that a noise spectrum exists
    // before its level is read.
    if (post_filter_begins(state)) {
        AudioAecMcra2Estimator(&state, &f.noiseMcra, kSlowNoisePace);
        AudioAecMcra2GetNoiseEstimate(&state, &f.noiseMcra, a_priori_power.data());
    }
    // Taken before this frame's update, so that update reaches noiseDb only in the next frame.
    f.noiseDb = level_db(state, f.noiseMcra.noisePsd, f.noiseBandLo, f.noiseBandHi);
    if (!post_filter_begins(state) && only_noise_is_heard(f, a_priori_db)) {
        AudioAecMcra2GetNoiseEstimate(&state, &f.noiseMcra, a_priori_power.data());
    }
}

void compare_output_with_noise(Features& f)
{
    f.highSnr = f.noiseDb + kHighSnrDb < f.outScaledDb;
    // Between the two limits snrState keeps its value, which stops it from flickering. With noise
    // at 30 dB, 29 gives 0, 36 gives 1, and 33 changes nothing.
    if (f.noiseDb > f.outScaledDb) {
        f.snrState = 0;
    } else if (f.outScaledDb > f.noiseDb + kAboveNoiseDb) {
        f.snrState = 1;
    }
}

// In windows 600 Hz wide that begin at 300 to 1500 Hz.
void compare_far_end_with_microphone(AudioVqeAecState& state, const float* far_end, const float* mic)
{
    Features& f = state.features;
    const FreqDict& hz = state.freqDict;
    PerBin coherence;
    // The same memory as for psdX and psdD, which measure_levels has already updated, so all three
    // averages span the same frames.
    AudioAecCrossCorrelation(far_end, mic, f.crossXD.data(), state.binCount, kSpectrumMemory);
    AecCrossCoh(coherence.data(), f.crossXD.data(), f.psdX.data(), f.psdD.data(), state.binCount);
    const WindowMeans means = window_means(coherence, hz.bin300, hz.bin1500, hz.bin600);
    f.cohXdMax = means.highest;
    f.cohXdMin = means.lowest;
    f.cohXdLowMean = band_mean(coherence.data(), hz.bin300, hz.bin600);
}

void watch_far_onset(Features& f)
{
    // Counts before a new hold is set, so the onset frame itself leaves with the full 20.
    count_down(f.farOnsetHang);
    if (f.farDb < f.farSilenceThr) {
        count_up(f.farSilenceRun);
        return;
    }
    // The first louder frame after at least 11 silent ones is an onset. Shorter pauses only reset
    // the run.
    if (f.farSilenceRun >= kPauseBeforeOnsetFrames) {
        f.farOnsetHang = kOnsetFrames;
    }
    f.farSilenceRun = 0;
}

void compare_output_with_echo(AudioVqeAecState& state, const float* mic, const float* a_priori, const float* out,
                              const float* echo)
{
    Features& f = state.features;
    const int16_t bins = state.binCount;
    AudioAecAutoCorrelationD(echo, f.psdY.data(), bins, kSpectrumMemory);
    AudioAecCrossCorrelation(out, echo, f.crossEY.data(), bins, kSpectrumMemory);
    AudioAecCrossCorrelation(a_priori, mic, f.crossE1D.data(), bins, kSpectrumMemory);
    // Coherence of the a priori output with the microphone: near 1 where the filters removed
    // little.
    PerBin unchanged;
    AecCrossCoh(f.cohEY.data(), f.crossEY.data(), f.psdE.data(), f.psdY.data(), bins);
    AecCrossCoh(unchanged.data(), f.crossE1D.data(), f.psdE1.data(), f.psdD.data(), bins);
    for (int k = 0; k < bins; ++k) {
        f.cohEY[k] = at_most(f.cohEY[k], 1.0f);
        // High only where the filters changed the signal and the output still resembles the echo:
        // 0.2 unchanged and 0.9 coherence give 0.72. Limiting both to 1 keeps the product from
        // turning negative.
        f.echoPresence[k] = (1.0f - at_most(unchanged[k], 1.0f)) * f.cohEY[k];
    }
}

// In windows 800 Hz wide that begin at 300 to 3800 Hz.
void hold_resemblance(Features& f, const FreqDict& hz)
{
    const float best = window_means(f.cohEY, hz.bin300, hz.bin3800, hz.bin800).highest;
    const auto bins = std::count_if(&f.cohEY[hz.bin100], &f.cohEY[hz.bin3800],
                                    [](float coherence) { return coherence > kResemblingBin; });
    count_down(f.cohEYHang);
    // A new hold can lengthen the running one but not cut it short: 10 counts down to 9, then 6
    // leaves 9 and 12 replaces it.
    f.cohEYHang = std::max(f.cohEYHang, static_cast<uint16_t>(resemblance_hold_frames(best, static_cast<int>(bins))));
}

}  // namespace

PerBin aec_float::posterior_factors(const AudioVqeAecState& state)
{
    PerBin product;
    // Ones are neutral, so stages beyond stageCount have no effect. Factors 0.5 and 0.8 give 0.4.
    product.fill(1.0f);
    for (int stage = 0; stage < state.params.stageCount; ++stage) {
        const PerBinWithTop& factors = state.klmRecords[0][stage].posteriorFactor;
        for (int k = 0; k < state.binCount; ++k) {
            product[k] *= factors[k];
        }
    }
    return product;
}

void AecCoefficient(AudioVqeAecState* state, const float* mic, const float* far_end, const float*,
                    const float* a_priori, const float* out, const float* echo)
{
    Features& f = state->features;
    PerBin a_priori_power;
    AudioAecAutoCorrelation(a_priori, a_priori_power.data(), f.psdE1.data(), state->binCount, kSpectrumMemory);
    const float a_priori_db = level_db(*state, a_priori_power, state->freqDict.bin100, state->freqDict.bin1200);

    measure_levels(*state, mic, far_end, out);
    detect_voices(*state);
    // Reads highSnr as the previous frame left it, because compare_output_with_noise runs only
    // later.
    track_levels(*state, a_priori_db);
    f.outScaledDb = scaled_output_db(*state);
    estimate_noise(*state, a_priori_power, a_priori_db);
    compare_output_with_noise(f);
    compare_far_end_with_microphone(*state, far_end, mic);
    watch_far_onset(f);
    compare_output_with_echo(*state, mic, a_priori, out, echo);
    // Needs the cohEY that the call above has just computed and limited to 1.
    hold_resemblance(f, state->freqDict);
}

// What a frame measures before anything is decided: levels and their tracks, activity at
// both ends, the noise, and the coherences.
#include "algo/aec_car/linear/spectrum_math.h"
#include "algo/aec_car/nonlinear/stage_tools.h"

using namespace car_aec;

namespace {

// The powers and the cross spectra have to share this memory, or their coherence would compare
// averages over different spans.
constexpr float kSpectrumMemory = 0.9f;

constexpr int kFarActiveFrames = 11;

// ---- Tracks ----
constexpr float kSecondAverageMemory = 0.7f;
constexpr float kFloorDropDb = 5.0f;
constexpr Pace kNearSpeechPace = {0.9f, 0.995f};
constexpr Pace kFarFloorPace = {0.999f, 0.9f};
constexpr Pace kFarLevelPace = {0.9f, 0.98f};

// ---- Noise ----
constexpr float kFarSilenceRangeDb = 5.0f;    // above the far end's floor
constexpr float kNearSilenceRangeDb = 15.0f;  // above the low band's
constexpr int32_t kNearSpeechKnownFrames = 20;
constexpr float kNoiseTooHighDb = 2.0f;  // below the output
constexpr float kFarAboveNoiseDb = 24.0f;
constexpr float kAboveNoiseDb = 5.0f;

constexpr int kOnsetQuietFrames = 10;
constexpr int16_t kOnsetHoldFrames = 20;

// ---- Coherences ----
constexpr Band kMicCoherenceBand = {19, 133};         // 600 Hz to 4.2 kHz
constexpr int kMicCoherenceWidth = 38;                // bins
constexpr Band kLowCoherenceBand = {19, 38};          // 600 to 1200 Hz
constexpr Band kEchoCoherenceBand = {19, kBins - 1};  // from 600 Hz
constexpr int kEchoCoherenceWidth = 51;               // bins
constexpr Band kCountedBand = {6, 242};               // 200 Hz to 7.6 kHz

void smooth_power(const float* spectrum, float* power, float* average)
{
    ZelvoSreCarAecAutoCorrelation(kSpectrumMemory, spectrum, power, average, kBins);
}

void smooth_cross(const float* a, const float* b, float* average)
{
    ZelvoSreCarAecCrossCorrelationA(1.0f - kSpectrumMemory, a, b, average, kBins);
}

// The squared magnitude of the averaged cross spectrum over the product of both averaged powers.
// The floor kTiny keeps silence from dividing by zero. The result is not capped here;
// weigh_residual does that itself.
float coherence_at(int k, const float* cross_spectrum, const float* power_a, const float* power_b)
{
    return power_of(bin_at(cross_spectrum, k)) / std::max(power_a[k] * power_b[k], kTiny);
}

// The largest and the smallest mean of `width` neighbours within the band.
CoherenceRange range_of_means(const float* values, Band band, int width)
{
    // The sum slides: each step adds the bin that enters and takes off the one that leaves. Bins
    // 19 to 133 with width 38 give 78 means, the last from 96 to 133. The band has to hold at
    // least as many bins as the width.
    float sum = band_sum(values, {band.first, band.first + width - 1});
    CoherenceRange sums = {sum, sum};
    for (int k = band.first + width; k <= band.last; ++k) {
        sum += values[k] - values[k - width];
        sums = {std::max(sums.max, sum), std::min(sums.min, sum)};
    }
    return {sums.max / static_cast<float>(width), sums.min / static_cast<float>(width)};
}

// One scratch buffer serves all the signals: smooth_power overwrites it with the frame's own power
// and updates the average in spectra. Each level therefore has to be read before the next call,
// and micDb has to be set before erleDb subtracts the output from it.
void measure_levels(SreCarAecState& state, const float* mic, const float* reference, const float* out)
{
    NonlinearSpectra& spectra = state.nonlinear.spectra;
    FrameMeasures& now = state.nonlinear.now;
    float power[kBins];
    smooth_power(reference, power, spectra.reference);
    now.farDb = band_level_db(state, power, kWideBand);
    now.smoothedFarDb = band_level_db(state, spectra.reference, kWideBand);
    smooth_power(mic, power, spectra.mic);
    now.micDb = band_level_db(state, power, kWideBand);
    smooth_power(out, power, spectra.out);
    now.erleDb = now.micDb - band_level_db(state, power, kWideBand);
    now.outLowDb = band_level_db(state, power, kLowBand);

    for (int k = 0; k < kBins; ++k) {
        // Single bins may go negative where the output exceeds the microphone; should the sum do
        // so too, power_to_db raises it to kTiny.
        power[k] = spectra.mic[k] - spectra.out[k];
    }
    const float smoothed_out_db = band_level_db(state, spectra.out, kWideBand);
    now.margins = {now.smoothedFarDb - smoothed_out_db, band_level_db(state, power, kWideBand) - smoothed_out_db};
}

// Takes both detectors one step with the levels just measured, and has to precede track_levels,
// which sorts the frame by its answers.
void detect_activity(SreCarAecState& state)
{
    CarAecNonlinearState& stage = state.nonlinear;
    Activity& activity = stage.activity;
    activity.farDetected = CarAecVad(&state, &activity.farDetector, stage.now.farDb) != 0;
    activity.micDetected = CarAecVad(&state, &activity.micDetector, stage.now.micDb) != 0;
    activity.farActive =
        activity.farDetected && activity.farDetector.speechRun >= kFarActiveFrames && far_end_is_present(stage);
}

// Called only while the far end is below farActiveDb, so that loud echo does not enter the
// near-end tracks. A frame feeds either the speech track or the floors. The flag outFarAboveNoise
// still comes from the previous frame, and output far above the noise leaves the floors unchanged.
void track_near_end(SreCarAecState& state, float second_low_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    LevelTracks& tracks = stage.tracks;
    if (stage.activity.micDetected) {
        jump_up_to(tracks.nearSpeechDb, stage.now.micDb);
        tracks.nearSpeechDb = tracked(tracks.nearSpeechDb, stage.now.micDb, kNearSpeechPace);
        count_up(tracks.nearSpeechFrames);
    } else if (state.frameCount > 1 && !stage.activity.outFarAboveNoise) {
        begin_at(tracks.micFloorDb, stage.now.micDb);
        tracks.micFloorDb = tracked(tracks.micFloorDb, stage.now.micDb, kFloorPace);
        // A drop of more than 5 dB is taken over at once: with the floor at -40, a level of -50
        // sets it to -50, while -44 is approached at kFloorPace.
        if (tracks.secondLowFloorDb - second_low_db > kFloorDropDb) {
            tracks.secondLowFloorDb = second_low_db;
        }
        tracks.secondLowFloorDb = tracked(tracks.secondLowFloorDb, second_low_db, kFloorPace);
    }
}

void track_levels(SreCarAecState& state, float second_low_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    LevelTracks& tracks = stage.tracks;
    tracks.secondLowAverageDb = blended(tracks.secondLowAverageDb, second_low_db, kSecondAverageMemory);
    if (stage.now.farDb < stage.settings.farActiveDb) {
        track_near_end(state, second_low_db);
        tracks.farFloorDb = tracked(tracks.farFloorDb, stage.now.farDb, kFarFloorPace);
    }
    if (stage.activity.farActive) {
        jump_up_to(tracks.farDb, stage.now.farDb);
        tracks.farDb = tracked(tracks.farDb, stage.now.farDb, kFarLevelPace);
    }
}

float noise_band_level_db(const SreCarAecState& state, const float* power)
{
    const NonlinearSettings& settings = state.nonlinear.settings;
    return band_level_db(state, power, {settings.noiseFirstBin, settings.noiseLastBin});
}

void measure_limited_output(SreCarAecState& state)
{
    CarAecNonlinearState& stage = state.nonlinear;
    float power[kBins];
    for (int k = 0; k < kBins; ++k) {
        // Gains act on amplitude, so power takes their square: a limit of 0.5 leaves a quarter, 6
        // dB less.
        power[k] = stage.spectra.out[k] * stage.gainLimit[k] * stage.gainLimit[k];
    }
    stage.now.limitedOutDb = noise_band_level_db(state, power);
}

// The far end has to be within 5 dB of its floor in either case. An estimate less than 2 dB below
// the output, or above it, may be corrected even while the near end is active: noise at -61
// against output at -60 is such a case. Until more than 20 speech frames are known, the low band
// counts as quiet.
bool frame_shows_noise(const CarAecNonlinearState& stage, float second_low_db)
{
    const LevelTracks& tracks = stage.tracks;
    const bool low_band_is_quiet = second_low_db < tracks.secondLowFloorDb + kNearSilenceRangeDb ||
                                   tracks.nearSpeechFrames <= kNearSpeechKnownFrames;
    const bool near_end_is_quiet = !stage.activity.micDetected && low_band_is_quiet && !stage.activity.outFarAboveNoise;
    const bool estimate_is_too_high = stage.now.noiseDb > stage.now.limitedOutDb - kNoiseTooHighDb;
    return stage.now.farDb < tracks.farFloorDb + kFarSilenceRangeDb && (near_end_is_quiet || estimate_is_too_high);
}

void estimate_noise(SreCarAecState& state, const float* second_power, float second_low_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    if (is_first_frame(state)) {
        CarAudioAecMcra2Estimator(&state, &stage.noise, kSlowNoisePace);
    }
    // Measured before the decision because frame_shows_noise compares it, and again after an
    // update so that later steps see the new estimate.
    stage.now.noiseDb = noise_band_level_db(state, stage.noise.noisePsd.data());
    if (is_first_frame(state) || frame_shows_noise(stage, second_low_db)) {
        CarAudioAecMcra2GetNoiseEstimate(&state, &stage.noise, second_power);
        stage.now.noiseDb = noise_band_level_db(state, stage.noise.noisePsd.data());
    }
}

void compare_output_with_noise(CarAecNonlinearState& stage)
{
    const float over_db = stage.now.limitedOutDb - stage.now.noiseDb;
    stage.activity.outFarAboveNoise = over_db > kFarAboveNoiseDb;
    // Switches on above 5 dB and off only below 0: the differences 6, 3, -1, 3 give on, on, off,
    // off.
    stage.activity.outAboveNoise = over_db > kAboveNoiseDb || (stage.activity.outAboveNoise && over_db >= 0.0f);
}

void measure_mic_coherence(CarAecNonlinearState& stage, const float* mic, const float* reference)
{
    NonlinearSpectra& spectra = stage.spectra;
    smooth_cross(mic, reference, spectra.micByReference);
    float coherence[kBins];
    for (int k = 0; k < kBins; ++k) {
        coherence[k] = coherence_at(k, spectra.micByReference, spectra.mic, spectra.reference);
    }
    stage.now.coherence = range_of_means(coherence, kMicCoherenceBand, kMicCoherenceWidth);
    stage.now.lowCoherence =
        band_sum(coherence, kLowCoherenceBand) / (kLowCoherenceBand.last - kLowCoherenceBand.first + 1);
}

void hold_after_far_onset(CarAecNonlinearState& stage)
{
    Activity& activity = stage.activity;
    // Counting down comes first, so a new onset starts with its full 20 frames. A pause of exactly
    // 10 quiet frames is not enough to start one.
    count_down(activity.onsetHoldFrames);
    if (stage.now.farDb < stage.settings.farActiveDb) {
        count_up(activity.farQuietFrames);
        return;
    }
    if (activity.farQuietFrames > kOnsetQuietFrames) {
        activity.onsetHoldFrames = kOnsetHoldFrames;
    }
    activity.farQuietFrames = 0;
}

// Echo is left where the filters changed the microphone and the output still resembles
// their estimate.
void weigh_residual(NonlinearSpectra& spectra, const float* mic, const float* second, const float* out,
                    const float* echo)
{
    float echo_power[kBins];
    smooth_power(echo, echo_power, spectra.echo);
    smooth_cross(out, echo, spectra.outByEcho);
    smooth_cross(mic, second, spectra.micBySecond);
    for (int k = 0; k < kBins; ++k) {
        // Both values are capped at 1 so that the weight stays between 0 and 1: like_echo 0.8 and
        // unchanged 0.3 give 0.7 * 0.8 = 0.56.
        const float like_echo = std::min(coherence_at(k, spectra.outByEcho, spectra.echo, spectra.out), 1.0f);
        const float unchanged = std::min(coherence_at(k, spectra.micBySecond, spectra.mic, spectra.second), 1.0f);
        spectra.outEchoCoherence[k] = like_echo;
        spectra.residualWeight[k] = (1.0f - unchanged) * like_echo;
    }
}

void hold_while_coherent(CarAecNonlinearState& stage)
{
    const float* const coherence = stage.spectra.outEchoCoherence;
    stage.now.outEchoCoherence = range_of_means(coherence, kEchoCoherenceBand, kEchoCoherenceWidth).max;
    // The end is one past the band because its last bin is included while std::count_if stops
    // before its end.
    const auto coherent_bins = std::count_if(coherence + kCountedBand.first, coherence + kCountedBand.last + 1,
                                             [](float value) { return value > kResemblingBin; });
    int16_t& hold_frames = stage.activity.coherentHoldFrames;
    count_down(hold_frames);
    const int least_frames = resemblance_hold_frames(stage.now.outEchoCoherence, static_cast<int>(coherent_bins));
    // A weaker frame cannot shorten a hold: 12 left becomes 11 and a demand for 5 leaves it there,
    // while a demand for 20 raises it.
    hold_frames = std::max(hold_frames, static_cast<int16_t>(least_frames));
}

}  // namespace

extern "C" {

int32_t CarAecVad(const SreCarAecState* state, AecVadState* detector, float level_db)
{
    return detect_voice(*detector, level_db, state->frameCount);
}

// The steps depend on their order: the levels feed the detectors, the detectors sort the tracks,
// the tracks gate the noise, and the limited output is then compared with the noise just settled.
// The average of the second signal is updated first and read again by weigh_residual, which also
// needs the averages from measure_levels.
void CarAecCoefficient(SreCarAecState* state, const float* mic, const float* reference, const float* second,
                       const float* out, const float* echo)
{
    CarAecNonlinearState& stage = state->nonlinear;
    // The linear stage counts two frames in 16 ms, so this one may never see frame 1.
    stage.joining = stage.noise.initFrames == 0;

    float second_power[kBins];
    smooth_power(second, second_power, stage.spectra.second);
    const float second_low_db = band_level_db(*state, second_power, kLowBand);
    measure_levels(*state, mic, reference, out);
    detect_activity(*state);
    track_levels(*state, second_low_db);
    measure_limited_output(*state);
    estimate_noise(*state, second_power, second_low_db);
    compare_output_with_noise(stage);
    measure_mic_coherence(stage, mic, reference);
    hold_after_far_onset(stage);
    weigh_residual(stage.spectra, mic, second, out, echo);
    hold_while_coherent(stage);
}

}  // extern "C"

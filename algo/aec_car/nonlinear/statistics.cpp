// What a frame measures before anything is decided: levels and their tracks, activity at
// both ends, the noise, and the coherences.
#include "algo/aec_car/linear/spectrum_math.h"
#include "algo/aec_car/nonlinear/stage_tools.h"

using namespace car_aec;

namespace {

constexpr float kSpectrumKeep = 0.9f;

// ---- The detector ----
constexpr int32_t kSettlingFrames = 50;
constexpr float kSettlingRate = 0.5f;  // at which the slow level rises
constexpr float kSettledRate = 5e-4f;
constexpr int kLongActivityFrames = 128;     // from here the rate doubles every 64 frames,
constexpr int kEndlessActivityFrames = 320;  // up to here
constexpr float kSlowDeadBandDb = 1.0f;
constexpr float kSlowFallKeep = 0.1f;
constexpr float kFastRiseKeep = 0.3f;
constexpr float kFastDeadBandDb = 4.0f;
constexpr float kFastFallKeep = 0.5f;
constexpr int kCertainActivityFrames = 6;
constexpr int kLongSilenceFrames = 150;
constexpr int kFarActiveFrames = 11;

// ---- Tracks ----
constexpr float kSecondAverageKeep = 0.7f;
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
constexpr Band kMicCoherenceBand = {19, 133};  // 600 Hz to 4.2 kHz
constexpr int kMicCoherenceWidth = 38;
constexpr Band kLowCoherenceBand = {19, 38};
constexpr Band kEchoCoherenceBand = {19, kBins - 1};
constexpr int kEchoCoherenceWidth = 51;
constexpr Band kCountedBand = {6, 242};
constexpr float kCoherentBin = 0.4f;
constexpr struct {
    float coherence;
    int bins;
    int16_t hold_frames;
} kCoherentHolds[] = {{0.25f, 40, 30}, {0.2f, 30, 20}, {0.15f, 20, 10}};

float slow_rise_rate(int32_t frame_count, int active_frames)
{
    if (active_frames > kLongActivityFrames) {
        return 1.0f / static_cast<float>(2048 >> (std::min(active_frames, kEndlessActivityFrames) / 64));
    }
    return frame_count <= kSettlingFrames ? kSettlingRate : kSettledRate;
}

void smooth_power(const float* spectrum, float* power, float* average)
{
    ZelvoSreCarAecAutoCorrelation(kSpectrumKeep, spectrum, power, average, kBins);
}

void smooth_cross(const float* a, const float* b, float* average)
{
    ZelvoSreCarAecCrossCorrelationA(1.0f - kSpectrumKeep, a, b, average, kBins);
}

float coherence_at(int k, const float* cross_spectrum, const float* power_a, const float* power_b)
{
    return power_of(bin_at(cross_spectrum, k)) / std::max(power_a[k] * power_b[k], kEpsilon);
}

// The largest and the smallest mean of `width` neighbours within the band.
CoherenceRange range_of_means(const float* values, Band band, int width)
{
    float sum = band_sum(values, {band.first, band.first + width - 1});
    CoherenceRange sums = {sum, sum};
    for (int k = band.first + width; k <= band.last; ++k) {
        sum += values[k] - values[k - width];
        sums = {std::max(sums.max, sum), std::min(sums.min, sum)};
    }
    return {sums.max / static_cast<float>(width), sums.min / static_cast<float>(width)};
}

void measure_levels(SreCarAecState& state, const float* mic, const float* reference, const float* out)
{
    NonlinearSpectra& spectra = state.nonlinear.spectra;
    FrameMeasures& now = state.nonlinear.now;
    float power[kBins];
    smooth_power(reference, power, spectra.reference);
    now.far_db = band_level_db(state, power, kWideBand);
    now.smoothed_far_db = band_level_db(state, spectra.reference, kWideBand);
    smooth_power(mic, power, spectra.mic);
    now.mic_db = band_level_db(state, power, kWideBand);
    smooth_power(out, power, spectra.out);
    now.erle_db = now.mic_db - band_level_db(state, power, kWideBand);
    now.out_low_db = band_level_db(state, power, kLowBand);

    for (int k = 0; k < kBins; ++k) {
        power[k] = spectra.mic[k] - spectra.out[k];
    }
    const float smoothed_out_db = band_level_db(state, spectra.out, kWideBand);
    now.margins = {now.smoothed_far_db - smoothed_out_db, band_level_db(state, power, kWideBand) - smoothed_out_db};
}

void detect_activity(SreCarAecState& state)
{
    CarAecNonlinearState& stage = state.nonlinear;
    Activity& activity = stage.activity;
    activity.far_detected = CarAecVad(&state, &activity.far_detector, stage.now.far_db) != 0;
    activity.mic_detected = CarAecVad(&state, &activity.mic_detector, stage.now.mic_db) != 0;
    activity.far_active =
        activity.far_detected && activity.far_detector.active_frames >= kFarActiveFrames && far_end_is_present(stage);
}

void track_near_end(SreCarAecState& state, float second_low_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    LevelTracks& tracks = stage.tracks;
    if (stage.activity.mic_detected) {
        jump_up_to(tracks.near_speech_db, stage.now.mic_db);
        tracks.near_speech_db = tracked(tracks.near_speech_db, stage.now.mic_db, kNearSpeechPace);
        count_up(tracks.near_speech_frames);
    } else if (state.frame_count > 1 && !stage.activity.out_far_above_noise) {
        begin_at(tracks.mic_floor_db, stage.now.mic_db);
        tracks.mic_floor_db = tracked(tracks.mic_floor_db, stage.now.mic_db, kFloorPace);
        if (tracks.second_low_floor_db - second_low_db > kFloorDropDb) {
            tracks.second_low_floor_db = second_low_db;
        }
        tracks.second_low_floor_db = tracked(tracks.second_low_floor_db, second_low_db, kFloorPace);
    }
}

void track_levels(SreCarAecState& state, float second_low_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    LevelTracks& tracks = stage.tracks;
    tracks.second_low_average_db = blended(tracks.second_low_average_db, second_low_db, kSecondAverageKeep);
    if (stage.now.far_db < stage.settings.far_active_db) {
        track_near_end(state, second_low_db);
        tracks.far_floor_db = tracked(tracks.far_floor_db, stage.now.far_db, kFarFloorPace);
    }
    if (stage.activity.far_active) {
        jump_up_to(tracks.far_db, stage.now.far_db);
        tracks.far_db = tracked(tracks.far_db, stage.now.far_db, kFarLevelPace);
    }
}

float noise_band_level_db(const SreCarAecState& state, const float* power)
{
    const NonlinearSettings& settings = state.nonlinear.settings;
    return band_level_db(state, power, {settings.noise_first_bin, settings.noise_last_bin});
}

void measure_limited_output(SreCarAecState& state)
{
    CarAecNonlinearState& stage = state.nonlinear;
    float power[kBins];
    for (int k = 0; k < kBins; ++k) {
        power[k] = stage.spectra.out[k] * stage.gain_limit[k] * stage.gain_limit[k];
    }
    stage.now.limited_out_db = noise_band_level_db(state, power);
}

bool frame_shows_noise(const CarAecNonlinearState& stage, float second_low_db)
{
    const LevelTracks& tracks = stage.tracks;
    const bool low_band_is_quiet = second_low_db < tracks.second_low_floor_db + kNearSilenceRangeDb ||
                                   tracks.near_speech_frames <= kNearSpeechKnownFrames;
    const bool near_end_is_quiet =
        !stage.activity.mic_detected && low_band_is_quiet && !stage.activity.out_far_above_noise;
    const bool estimate_is_too_high = stage.now.noise_db > stage.now.limited_out_db - kNoiseTooHighDb;
    return stage.now.far_db < tracks.far_floor_db + kFarSilenceRangeDb && (near_end_is_quiet || estimate_is_too_high);
}

void estimate_noise(SreCarAecState& state, const float* second_power, float second_low_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    if (is_first_frame(state)) {
        CarAudioAecMcra2Estimator(&state, &stage.noise, kCarAecNoiseSlow);
    }
    stage.now.noise_db = noise_band_level_db(state, stage.noise.estimate);
    if (is_first_frame(state) || frame_shows_noise(stage, second_low_db)) {
        CarAudioAecMcra2GetNoiseEstimate(&state, &stage.noise, second_power);
        stage.now.noise_db = noise_band_level_db(state, stage.noise.estimate);
    }
}

void compare_output_with_noise(CarAecNonlinearState& stage)
{
    const float over_db = stage.now.limited_out_db - stage.now.noise_db;
    stage.activity.out_far_above_noise = over_db > kFarAboveNoiseDb;
    stage.activity.out_above_noise = over_db > kAboveNoiseDb || (stage.activity.out_above_noise && over_db >= 0.0f);
}

void measure_mic_coherence(CarAecNonlinearState& stage, const float* mic, const float* reference)
{
    NonlinearSpectra& spectra = stage.spectra;
    smooth_cross(mic, reference, spectra.mic_by_reference);
    float coherence[kBins];
    for (int k = 0; k < kBins; ++k) {
        coherence[k] = coherence_at(k, spectra.mic_by_reference, spectra.mic, spectra.reference);
    }
    stage.now.coherence = range_of_means(coherence, kMicCoherenceBand, kMicCoherenceWidth);
    stage.now.low_coherence =
        band_sum(coherence, kLowCoherenceBand) / (kLowCoherenceBand.last - kLowCoherenceBand.first + 1);
}

void hold_after_far_onset(CarAecNonlinearState& stage)
{
    Activity& activity = stage.activity;
    count_down(activity.onset_hold_frames);
    if (stage.now.far_db < stage.settings.far_active_db) {
        count_up(activity.far_quiet_frames);
        return;
    }
    if (activity.far_quiet_frames > kOnsetQuietFrames) {
        activity.onset_hold_frames = kOnsetHoldFrames;
    }
    activity.far_quiet_frames = 0;
}

// Echo is left where the filters changed the microphone and the output still resembles
// their estimate.
void weigh_residual(NonlinearSpectra& spectra, const float* mic, const float* second, const float* out,
                    const float* echo)
{
    float echo_power[kBins];
    smooth_power(echo, echo_power, spectra.echo);
    smooth_cross(out, echo, spectra.out_by_echo);
    smooth_cross(mic, second, spectra.mic_by_second);
    for (int k = 0; k < kBins; ++k) {
        const float like_echo = std::min(coherence_at(k, spectra.out_by_echo, spectra.echo, spectra.out), 1.0f);
        const float unchanged = std::min(coherence_at(k, spectra.mic_by_second, spectra.mic, spectra.second), 1.0f);
        spectra.out_echo_coherence[k] = like_echo;
        spectra.residual_weight[k] = (1.0f - unchanged) * like_echo;
    }
}

void hold_while_coherent(CarAecNonlinearState& stage)
{
    const float* const coherence = stage.spectra.out_echo_coherence;
    stage.now.out_echo_coherence = range_of_means(coherence, kEchoCoherenceBand, kEchoCoherenceWidth).max;
    const auto coherent_bins = std::count_if(coherence + kCountedBand.first, coherence + kCountedBand.last + 1,
                                             [](float value) { return value > kCoherentBin; });
    int16_t& hold_frames = stage.activity.coherent_hold_frames;
    count_down(hold_frames);
    for (const auto& rule : kCoherentHolds) {
        if (stage.now.out_echo_coherence > rule.coherence || coherent_bins > rule.bins) {
            hold_frames = std::max(hold_frames, rule.hold_frames);
        }
    }
}

}  // namespace

extern "C" {

int32_t CarAecVad(const SreCarAecState* state, CarAecVadState* detector, float level_db)
{
    if (level_db > detector->slow_db + kSlowDeadBandDb) {
        const float rate = slow_rise_rate(state->frame_count, detector->active_frames);
        detector->slow_db = (1.0f - rate) * detector->slow_db + rate * level_db;
    } else if (level_db < detector->slow_db) {
        detector->slow_db = blended(detector->slow_db, level_db, kSlowFallKeep);
    }
    if (level_db > detector->fast_db) {
        detector->fast_db = blended(detector->fast_db, level_db, kFastRiseKeep);
    } else if (level_db < detector->fast_db - kFastDeadBandDb) {
        detector->fast_db = blended(detector->fast_db, level_db, kFastFallKeep);
    }

    if (detector->fast_db - detector->slow_db > detector->onset_threshold_db &&
        level_db - detector->slow_db > detector->level_threshold_db) {
        detector->inactive_frames = 0;
        count_up(detector->active_frames);
        if (detector->active_frames > kCertainActivityFrames) {
            detector->hang_frames = 0;
        }
        return 1;
    }
    detector->active_frames = 0;
    count_up(detector->inactive_frames);
    if (detector->inactive_frames > kLongSilenceFrames) {
        detector->hang_frames = detector->inactive_frames;
    }
    return 0;
}

void CarAecCoefficient(SreCarAecState* state, const float* mic, const float* reference, const float* second,
                       const float* out, const float* echo)
{
    CarAecNonlinearState& stage = state->nonlinear;
    // The linear stage counts two frames in 16 ms, so this one may never see frame 1.
    stage.joining = stage.noise.window_frames == 0;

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

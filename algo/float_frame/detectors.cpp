/*
 * Decides from a frame's level whether somebody speaks, and supplies the constants for the
 * header's noise tracker. Each detector keeps a floor and a speech level in its AecVadState;
 * detect_voice moves both by the new level first and compares afterwards. The run counters it
 * updates last steer floor_rise in the next frame, so frames must come in order. The noise
 * functions keep no state: their profile and grid are what start_noise_tracker takes.
 */
#include "algo/float_frame/detectors.h"

#include <algorithm>

#include "algo/common/counters.h"

namespace float_frame {
namespace {

// ---- Voice ----

constexpr float kSpeechGapDb = 3.0f;
constexpr float kFarLevelGapDb = 12.0f;
constexpr float kNearLevelGapDb = 10.0f;
constexpr int kSettlingFrames = 50;
constexpr float kSettlingRise = 0.5f;  // share of the distance that the floor rises in a frame
constexpr float kSlowRise = 0.0005f;
constexpr int kLongestWordFrames = 128;  // what lasts longer is probably new noise
constexpr float kFloorRisesAboveDb = 1.0f;
constexpr float kFloorFallMemory = 0.1f;
constexpr float kSpeechRiseMemory = 0.3f;
constexpr float kSpeechFallsBelowDb = 4.0f;
constexpr float kSpeechFallMemory = 0.5f;
constexpr int kLastingSpeechFrames = 7;
constexpr int kLongSilenceFrames = 151;

// Beyond the longest word it doubles every 64 frames, from 1/512 to 1/64.
float floor_rise(int32_t frame_count, int speech_run)
{
    if (frame_count <= kSettlingFrames) {
        return kSettlingRise;
    }
    if (speech_run <= kLongestWordFrames) {
        return kSlowRise;
    }
    return 1.0f / static_cast<float>(1 << std::max(6, 11 - speech_run / 64));
}

// ---- Noise ----

constexpr NoiseProfile kUsualProfile = {50, 1000, 300, 25, 250, 1.0f, 1.5f, 2.0f};
constexpr NoiseProfile kQuickProfile = {20, 500, 200, 5, 200, 1.1f, 1.2f, 1.5f};
constexpr NoiseProfile kSlowProfile = {28, 5000, 1000, 6, 200, 2.0f, 2.0f, 5.0f};
constexpr int kRateHz = 16000;
constexpr int kLowBandHz = 1000;
constexpr int kMiddleBandHz = 3000;
constexpr int kStartUpMs = 250;

// Adding half the divisor rounds to the nearest number, halves upwards: 250 ms in frames of 20 ms
// give 520 / 40 = 13. The divisor must not be 0, and neither argument may be negative.
int rounded_quotient(int dividend, int divisor)
{
    return (2 * dividend + divisor) / (2 * divisor);
}

}  // namespace

void start_detectors(AecVadState& far_end, AecVadState& near_end)
{
    far_end.speechGapDb = near_end.speechGapDb = kSpeechGapDb;
    far_end.levelGapDb = kFarLevelGapDb;
    near_end.levelGapDb = kNearLevelGapDb;
}

bool detect_voice(AecVadState& vad, float level_db, int32_t frame_count)
{
    if (level_db - vad.floorDb > kFloorRisesAboveDb) {
        const float rise = floor_rise(frame_count, vad.speechRun);
        vad.floorDb = rise * level_db + (1.0f - rise) * vad.floorDb;
    } else if (level_db < vad.floorDb) {
        vad.floorDb = blended(vad.floorDb, level_db, kFloorFallMemory);
    }
    if (level_db > vad.speechDb) {
        vad.speechDb = blended(vad.speechDb, level_db, kSpeechRiseMemory);
    } else if (level_db < vad.speechDb - kSpeechFallsBelowDb) {
        vad.speechDb = blended(vad.speechDb, level_db, kSpeechFallMemory);
    }

    // The floor has moved already and may close the gap within the frame. During settling, a
    // near-end floor of 30 and a level of 50 make the floor 40; a gap of 10 does not exceed
    // levelGapDb, so this is no voice.
    if (vad.speechDb - vad.floorDb > vad.speechGapDb && level_db - vad.floorDb > vad.levelGapDb) {
        count_up(vad.speechRun);
        vad.silenceRun = 0;
        if (vad.speechRun >= kLastingSpeechFrames) {
            vad.longSilence = 0;
        }
        return true;
    }
    // A single frame without voice ends the run: the floor's rise starts slowly again, and
    // clearing longSilence takes seven new voiced frames in a row.
    vad.speechRun = 0;
    count_up(vad.silenceRun);
    if (vad.silenceRun >= kLongSilenceFrames) {
        vad.longSilence = vad.silenceRun;
    }
    return false;
}

const NoiseProfile& noise_profile(int32_t pace)
{
    return pace == kSlowNoisePace ? kSlowProfile : pace == kQuickNoisePace ? kQuickProfile : kUsualProfile;
}

NoiseGrid noise_grid(int fft_length, int bins, int frame_ms)
{
    return {.bins = bins,
            .lastLowBin = rounded_quotient(kLowBandHz * fft_length, kRateHz),
            .lastMiddleBin = rounded_quotient(kMiddleBandHz * fft_length, kRateHz),
            .startUpFrames = static_cast<int16_t>(rounded_quotient(kStartUpMs, frame_ms))};
}

}  // namespace float_frame

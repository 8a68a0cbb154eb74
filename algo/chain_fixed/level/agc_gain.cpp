// The AGC's gain law: the main gain, the boost for quiet talkers and the cut for loud tones.
#include <algorithm>
#include <cstdlib>

#include "algo/chain_fixed/level/agc_state.h"
#include "algo/common/counters.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_agc;

constexpr std::array<int16_t, 5> g_ZelvoAgcDistortionFreq = {10, 13, 16, 26, 33};

namespace {

// A test tone near 1 kHz that lasts 0.3 to 0.5 s keeps the talker's level as it is for 5 s.
constexpr int kTestToneFirstBin = 30;
constexpr int kTestToneLastBin = 35;
constexpr int kTestToneMinFrames = 29;
constexpr int kTestToneMaxFrames = 49;
constexpr int16_t kTestToneHoldFrames = 499;

// A low level counts as the talker's after 0.4 s of it in or just after speech.
constexpr int kLowLevelFramesToCount = 40;
constexpr int kLowLevelFramesAtMost = 61;
constexpr int kHangFramesForVoice = 40;
constexpr int kHangFramesTopUpBelow = 140;

constexpr int kTalkerFastFrames = 100;
constexpr int32_t kTalkerFastSmoothingQ31 = 107374182;  // 0.05
constexpr int32_t kClearlyNotQuietDbQ10 = db_q10(3);    // above the quiet talker's level
constexpr int32_t kWhisperEaseDbQ10 = db_q10(3);
constexpr int32_t kWhisperCorrelationQ15 = 14746;    // 0.45
constexpr int32_t kSoftVoiceCorrelationQ15 = 18021;  // 0.55

constexpr int32_t kMinGainDbQ10 = db_q10(-15);
constexpr int32_t kCloseEnoughDbQ10 = db_q10(0.5);  // below the target
constexpr int32_t kTooLoudDbQ10 = db_q10(2);        // above it
constexpr int32_t kMuchTooLoudDbQ10 = db_q10(3);
constexpr int kTooLoudSteps = 3;  // down, for each frame
constexpr int kMuchTooLoudSteps = 5;
constexpr int32_t kOverloadDbQ10 = db_q10(15);  // above full scale: taken back at once
// Less is noise, and more is too steady for a voice.
constexpr int32_t kLowestSpeechCorrelationQ15 = 16385;   // 0.5
constexpr int32_t kHighestSpeechCorrelationQ15 = 27852;  // 0.85
constexpr int32_t kClearSpeechToFloorDbQ11 = 6 * 2048;
constexpr int32_t kPoorSpeechToFloorDbQ11 = 3 * 2048;

int32_t quiet_talker_db_q10(const AudioAgcState& s)
{
    return s.tuning.quietTalkerDb * kOneDbQ10;
}

int32_t smoothing_q31(uint8_t weight_q10)
{
    return weight_q10 * (1 << 21);
}

// Unlike count_down it leaves kNoRestore as it is.
void run_timer(int16_t& frames)
{
    if (frames > 0) {
        --frames;
    }
}

void watch_for_test_tone(AudioAgcState& s)
{
    const bool tone = s.voice && s.toneBin >= kTestToneFirstBin && s.toneBin <= kTestToneLastBin;
    if (tone && s.toneFrames >= kTestToneMinFrames) {
        s.toneHoldFrames = s.toneFrames <= kTestToneMaxFrames ? kTestToneHoldFrames : 0;
    } else {
        count_down(s.toneHoldFrames);
    }
    s.toneFrames = tone ? add16(s.toneFrames, 1) : 0;
}

// The long-term level of the talker's peaks, from which the boost is set.
void follow_talker(AudioAgcState& s)
{
    const int32_t quiet_db_q10 = quiet_talker_db_q10(s);
    const bool low = s.outputDbQ10 < quiet_db_q10;
    if (low && s.speechHangFrames != 0) {
        count_up(s.lowLevelFrames, kLowLevelFramesAtMost);
    } else {
        count_down(s.lowLevelFrames);
    }
    if (s.firstSpeech == kHeard) {
        s.firstSpeech = kUsed;
        s.talkerDbQ10 = std::max(s.talkerDbQ10, s.outputDbQ10);
    }
    if (!s.voice) {
        count_down(s.speechHangFrames);
        return;
    }
    if (s.speechHangFrames < kHangFramesTopUpBelow) {
        s.speechHangFrames += kHangFramesForVoice;
    }
    if ((!low || s.lowLevelFrames >= kLowLevelFramesToCount) && s.toneHoldFrames <= 0) {
        // The first second of a quiet talker is followed quickly.
        const bool fast =
            s.talkerDbQ10 <= quiet_db_q10 + kClearlyNotQuietDbQ10 && s.talkerFastFrames < kTalkerFastFrames;
        s.talkerFastFrames += fast ? 1 : 0;
        s.talkerDbQ10 = blend_q31(s.outputDbQ10, s.talkerDbQ10,
                                  fast ? kTalkerFastSmoothingQ31 : smoothing_q31(s.tuning.talkerLevelSmoothingQ10));
    }
    if (s.talkerDbQ10 > quiet_db_q10) {
        s.talkerFastFrames = 0;
    }
}

void update_boost(AudioAgcState& s, int32_t talker)
{
    int32_t wanted_db_q10 = 0;
    if (s.talkerDbQ10 <= quiet_talker_db_q10(s)) {
        const int32_t aim_db_q10 =
            s.boostAimDbQ10 - (talker == kTalkerWhispers ? s.tuning.whisperEase * kWhisperEaseDbQ10 : 0);
        wanted_db_q10 = std::max(
            std::min({sub32(aim_db_q10, s.talkerDbQ10), s.maxBoostDbQ10, sub32(target_db_q10(s), s.outputDbQ10)}), 0);
    }
    s.boostDbQ10 = blend_q31(wanted_db_q10, s.boostDbQ10, smoothing_q31(s.tuning.boostSmoothingQ10));
}

// A whisper has no harmonics, so its spectra are less alike.
int32_t judge_whisper(const AudioAgcState& s, int32_t so_far)
{
    if (s.talkerDbQ10 > quiet_talker_db_q10(s)) {
        return s.talkerDbQ10 > quiet_talker_db_q10(s) + kClearlyNotQuietDbQ10 ? kTalkerNormal : so_far;
    }
    if (s.longTermCorrelationQ15 > kSoftVoiceCorrelationQ15) {
        return kTalkerSoft;
    }
    return s.longTermCorrelationQ15 < kWhisperCorrelationQ15 || so_far == kTalkerNormal ? kTalkerWhispers : so_far;
}

bool is_clear_speech(const AudioAgcState& s)
{
    return s.voice && s.correlationQ15 >= kLowestSpeechCorrelationQ15 &&
           s.correlationQ15 <= kHighestSpeechCorrelationQ15 && s.speechToFloorDbQ11 > kClearSpeechToFloorDbQ11;
}

int32_t main_gain_change_db_q10(const AudioAgcState& s)
{
    const int32_t step_db_q10 = s.tuning.gainStepCentiDb * 41 / 4;  // 0.01 dB is 10.25
    if (step_db_q10 == 0 || s.toneBin != kNoTone) {
        return 0;
    }
    const int32_t excess_db_q10 = sub32(s.outputDbQ10, target_db_q10(s));
    if (excess_db_q10 < -kCloseEnoughDbQ10) {
        return is_clear_speech(s) ? step_db_q10 : 0;
    }
    if (s.outputDbQ10 > kOverloadDbQ10) {
        return kOverloadDbQ10 - s.outputDbQ10;
    }
    if (excess_db_q10 > kTooLoudDbQ10) {
        return -(excess_db_q10 > kMuchTooLoudDbQ10 ? kMuchTooLoudSteps : kTooLoudSteps) * step_db_q10;
    }
    const bool lifts_noise = s.speechToFloorDbQ11 < kPoorSpeechToFloorDbQ11 && s.mainGainDbQ10 > 0;
    return lifts_noise && excess_db_q10 > 0 ? -step_db_q10 : 0;
}

// A low gain taken over from before a reset is given up, unless the output reaches the target first.
void restore_start_gain(AudioAgcState& s)
{
    run_timer(s.restoreFrames);
    if (s.outputDbQ10 >= target_db_q10(s)) {
        s.restoreFrames = kNoRestore;
    }
    if (s.restoreFrames == 0) {
        if (s.mainGainDbQ10 < start_gain_db_q10(s.tuning) - kOneDbQ10) {
            s.mainGainDbQ10 += kOneDbQ10;
        } else {
            s.restoreFrames = kNoRestore;
        }
    }
}

int32_t tone_cut_db_q10(const AudioAgcState& s)
{
    if (s.toneBin < 1) {
        return 0;
    }
    const auto above = [&s](int8_t ceiling_db) { return std::max(sub32(s.outputDbQ10, ceiling_db * kOneDbQ10), 0); };
    const auto near_tone = [&s](int16_t bin) { return std::abs(bin - s.toneBin) <= 1; };
    if (s.tuning.cutDistortingTones && above(s.tuning.toneCeilingDb) > 0 &&
        std::ranges::any_of(g_ZelvoAgcDistortionFreq, near_tone)) {
        return -above(s.tuning.toneCeilingDb);
    }
    return s.tuning.cutLoudTones ? -above(s.tuning.loudToneCeilingDb) : 0;
}

}  // namespace

void Zelvo_AGC_GainCalc(AudioAgcState* state, AudioCommonState* common)
{
    AudioAgcState& s = *state;
    if (s.mode == kAudioAgcFixedGain) {
        run_timer(s.restoreFrames);
        s.mainGainDbQ10 = start_gain_db_q10(s.tuning);
        return;
    }
    watch_for_test_tone(s);
    follow_talker(s);
    update_boost(s, talker_kind(*common));
    if (!s.downlink) {
        common->agcGainWord = judge_whisper(s, talker_kind(*common));
    }

    s.mainGainDbQ10 = add32(s.mainGainDbQ10, main_gain_change_db_q10(s));
    restore_start_gain(s);
    s.mainGainDbQ10 = std::max(std::min(s.mainGainDbQ10, s.maxGainDbQ10), kMinGainDbQ10);
    s.toneCutDbQ10 = tone_cut_db_q10(s);
}

/*
 * Measures the levels of each uplink and downlink frame, gathers them into one-second summaries
 * and call totals, and counts conditions that go on for long. Everything is kept in the state's
 * `bsd`, which the per-frame steps write and the log getters only read. On the uplink
 * AudioVoiceGetBsdMicRms has to run before AudioVoiceUpBsd, which adds the microphone level it
 * left to the running second. Each getter patches a copy of the caller's record, so fields it
 * doesn't set keep the caller's bytes.
 */
#include "algo/chain_fixed/statistics.h"

#include "algo/chain_fixed/chain.h"
#include "algo/common/counters.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/fixed_frame/idioms.h"

namespace {

// `frames` runs from 0 to 99; the frame that finds 99 closes the second.
constexpr uint16_t kLastFrameOfSecond = 99;
constexpr uint32_t kFramesBeforeMeans = 1000;

// An event, in frames: from when a gap is forgiven, how long a gap, and when it has lasted.
constexpr int16_t kEventSettledFrames = 100;
// Each frame of a gap takes one off, so a gap of 19 frames is bridged and the twentieth ends the
// event.
constexpr int16_t kEventHoldFrames = 20;
constexpr int16_t kEventLastingFrames = 1000;
// This must stay above kEventLastingFrames. The count rests here, and if it rested at 1000 the
// equality test in follow() would count the same event again on every frame.
constexpr int16_t kEventMostFrames = 2000;

// ---- Seconds ----

int32_t gain_db_q15(bool agc_on, const AudioAgcState* agc)
{
    // Doubling turns 10 log10 into the 20 log10 that an amplitude gain needs. With the AGC off the
    // gain is 0 dB and `agc` isn't used.
    return agc_on ? 2 * AudioCommon10xlog10Sq(agc_applied_gain_q10(agc), 10) : 0;
}

// Takes whole dB and multiplies by a Q15 reciprocal instead of dividing, so the mean can be
// slightly off. No frames means no division, and the second reads as silence.
int8_t mean_db(int32_t sum_db, uint16_t frames)
{
    if (frames == 0) {
        return kVoiceSilenceDb;
    }
    return static_cast<int8_t>(fix::sat16(fix::scale_q15(sum_db, AudioCommonLdivideQ(1, frames, 15))));
}

void close_second(AudioVoiceSeconds& seconds, int32_t gain_now_db_q15)
{
    // The sums are Q15 and mean_db takes whole dB. A hundred frames at -90 dB add up to about -295
    // million, well inside int32_t.
    seconds.inDb[seconds.next] = mean_db(fix::shr_round32(seconds.inSumDbQ15, 15), seconds.speechFrames);
    seconds.outDb[seconds.next] = mean_db(fix::shr_round32(seconds.outSumDbQ15, 15), seconds.speechFrames);
    // The shift rounds down: 6.5 dB is stored as 6, and -0.5 dB as -1.
    seconds.gainDb[seconds.next] = static_cast<int8_t>(seconds.gainDbQ15 >> 15);
    // After the step `next` points at the oldest entry, which is the one to be overwritten next
    // and the one the logs start from.
    seconds.next = (seconds.next + 1) % kVoiceSeconds;
    seconds.frames = seconds.speechFrames = 0;
    seconds.inSumDbQ15 = seconds.outSumDbQ15 = 0;
    // The new second's smoothing starts from the current gain, not from the old second's value.
    seconds.gainDbQ15 = gain_now_db_q15;
}

void count_frame(AudioVoiceSeconds& seconds, bool speech, int32_t in_db_q15, int32_t out_db_q15,
                 int32_t gain_now_db_q15)
{
    // The closing frame isn't part of the second it closes: its speech is added below to the new
    // one. Counting from zero, the first second therefore covers 99 frames and each later one 100.
    if (seconds.frames == kLastFrameOfSecond) {
        close_second(seconds, gain_now_db_q15);
    } else {
        ++seconds.frames;
        // Half old, half new: 4 dB followed by 6 dB gives 5 dB. Halving each term before adding
        // keeps the sum from overflowing.
        seconds.gainDbQ15 = (seconds.gainDbQ15 >> 1) + (gain_now_db_q15 >> 1);
    }
    if (speech) {
        seconds.inSumDbQ15 = fix::add32(seconds.inSumDbQ15, in_db_q15);
        seconds.outSumDbQ15 = fix::add32(seconds.outSumDbQ15, out_db_q15);
        ++seconds.speechFrames;
    }
}

// What the uplink keeps beyond the downlink, before its second is closed.
void close_uplink_extras(AudioVoiceStatistics& bsd)
{
    AudioVoiceStatistics::Recent& recent = bsd.recent;
    const AudioVoiceSeconds& up = recent.up;
    // This sum is already in whole dB, so it isn't shifted as the Q15 sums are.
    recent.subbandRingDb[up.next] = mean_db(static_cast<int16_t>(recent.subbandSumDb), up.speechFrames);
    // At most 100 frames fall between two closings, so the count fits int8_t.
    recent.farEndRing[up.next] = static_cast<int8_t>(recent.farEndFrames);
    // Seconds without speech stay out of the call's totals; their -90 dB would pull the means
    // down.
    if (up.speechFrames > 0) {
        count_up(bsd.speechSeconds);
        bsd.micTotalDb = fix::add32(bsd.micTotalDb, mean_db(fix::shr_round32(up.inSumDbQ15, 15), up.speechFrames));
        bsd.subbandTotalDb = fix::add32(bsd.subbandTotalDb, recent.subbandRingDb[up.next]);
    }
    recent.subbandSumDb = recent.farEndFrames = 0;
}

// ---- Events ----

void follow(AudioVoiceEvent& event, bool happening)
{
    if (!happening) {
        count_down(event.holdFrames);
        // A run of 100 frames or fewer has no hold yet, so its first gap frame ends it. During a
        // bridged gap `frames` stands still and goes on from there afterwards.
        if (event.holdFrames == 0) {
            event.frames = event.lasting = 0;
        }
        return;
    }
    count_up(event.frames, kEventMostFrames);
    if (event.frames > kEventSettledFrames) {
        event.holdFrames = kEventHoldFrames;
    }
    // Equality, not "at least", counts a run once, on its thousandth frame, however long it lasts.
    if (event.frames == kEventLastingFrames) {
        event.lasting = 1;
        count_up(event.events);
    }
}

// ---- Logs ----

// Changes the record that the caller's bytes hold.
template <typename Log, typename Fill>
uint32_t write_log(const AudioVoiceState* state, void* out, uint32_t length, Fill fill)
{
    // The checks come before any access, so a refused call leaves the caller's bytes alone. A
    // longer buffer is accepted, and only its first sizeof(Log) bytes change.
    if (state == nullptr) {
        return kVoiceNullState;
    }
    if (out == nullptr) {
        return kVoiceNullLog;
    }
    if (length < sizeof(Log)) {
        return kVoiceLogTooSmall;
    }
    Log log;
    // Copying in first preserves the fields that `fill` doesn't set. Copying also means `out`
    // needs no particular alignment.
    std::memcpy(&log, out, sizeof(log));
    fill(log);
    std::memcpy(out, &log, sizeof(log));
    return kVoiceOk;
}

// `seconds` must not be 0. A mean of -31 dB gives 59 and -90 gives 0; a mean outside -90 to -1
// gives 90.
uint8_t monitor_level(int32_t total_db, int32_t seconds)
{
    const auto mean = static_cast<int8_t>(total_db / seconds);
    return static_cast<uint8_t>(mean >= kVoiceSilenceDb && mean < 0 ? mean - kVoiceSilenceDb : -kVoiceSilenceDb);
}

uint8_t monitor_count(const AudioVoiceEvent& event)
{
    return static_cast<uint8_t>(std::min<int>(event.events, UINT8_MAX));
}

}  // namespace

extern "C" {

void AudioVoiceGetBsdMicRms(AudioVoiceState* state, const int16_t* mic0, const int16_t* mic1, const int16_t* mic2,
                            int32_t n)
{
    const AudioCommonParam& param = state->common->param;
    const int16_t* const frames[] = {mic0, mic1, mic2};
    for (int k = 0; k < std::ssize(frames); ++k) {
        const int32_t gain_db = voice_pre_gain_db(*state) + param.micGainIdx[k];
        // Only the chosen branch is evaluated, so the pointer of a microphone beyond micNum may be
        // null. The gains are added in dB: -30 measured with a pre-gain of 6 and its own 2 gives
        // -22.
        state->bsd.recent.levels.micDbQ15[k] = k < param.micNum
                                                   ? AudioCommonCalcRms(n, frames[k]) + gain_db * fix::db_q15(1)
                                                   : fix::db_q15(kVoiceSilenceDb);
    }
}

void AudioVoiceGetBsdParamsUp(AudioVoiceState* state, const int16_t* reference, const int16_t* out, int32_t n)
{
    const AudioCommonState& common = *state->common;
    AudioVoiceStatistics::Recent& recent = state->bsd.recent;
    AudioVoiceEchoDet& levels = recent.levels;
    levels.uplinkOutDbQ15 = AudioCommonCalcRms(n, out);
    levels.referenceDbQ15 = AudioCommonCalcRms(std::min(n, kCommonBandFrame), reference);
    levels.farEndTalks = common.aecDt;

    // This has to precede count_frame, which closes the same second: that clears speechFrames and
    // the sums and moves `next`, all of which are read here.
    if (recent.up.frames == kLastFrameOfSecond) {
        close_uplink_extras(state->bsd);
    }
    const bool speech = common.aecBsdWord == 1;
    count_frame(recent.up, speech, levels.micDbQ15[0], levels.uplinkOutDbQ15,
                gain_db_q15(state->en.agcUp, state->up.agc));
    // Added after the closing, so that this frame falls into the new second, as its speech does in
    // count_frame.
    recent.farEndFrames += common.aecDt == 1 ? 1 : 0;
    if (speech) {
        recent.subbandSumDb = fix::add32(recent.subbandSumDb, common.subbandRms[0].totalDb);
    }
}

void AudioVoiceGetBsdParamsDn(AudioVoiceState* state, const int16_t* in, const int16_t* out, int16_t speech, int32_t n)
{
    AudioVoiceEchoDet& levels = state->bsd.recent.levels;
    levels.downlinkInDbQ15 = AudioCommonCalcRms(std::min<int32_t>(n, state->common->frameLen), in);  // shorter at 8 kHz
    levels.downlinkOutDbQ15 = AudioCommonCalcRms(n, out);
    count_frame(state->bsd.recent.down, speech == 1, levels.downlinkInDbQ15, levels.downlinkOutDbQ15,
                gain_db_q15(state->en.agcDn, state->dn.agc));
}

void AudioVoiceUpBsd(AudioVoiceState* state, const AudioCommonState* common, const int16_t* out, int32_t n,
                     const int16_t* reference)
{
    AudioVoiceGetBsdParamsUp(state, reference, out, n);
    // Only the low 16 bits of the word decide.
    follow(state->bsd.whisper, static_cast<int16_t>(common->agcGainWord) != 0);
    // Set once and not cleared here, so a single burst stays on record.
    if (common->tmnrBurstFlag == 1) {
        state->bsd.burstHeard = 1;
    }
}

void AudioVoiceDnBsd(AudioVoiceState* state, const int16_t* in, const int16_t* out, int32_t n,
                     const AudioCommonState* common)
{
    // The second is counted first, then the two events; each event has its own counters, so one
    // doesn't disturb the other.
    AudioVoiceGetBsdParamsDn(state, in, out, common->dnWords.speech, n);
    follow(state->bsd.volumeBoost, common->subbandRms[0].active == 1);
    follow(state->bsd.bandwidthExtension, common->bweWords[0].extended == 1);
}

uint32_t AudioVoiceGetStatLog(const AudioVoiceState* state, void* out, uint32_t length)
{
    return write_log<AudioVoiceStatLog>(state, out, length, [&](AudioVoiceStatLog& log) {
        const AudioVoiceStatistics& bsd = state->bsd;
        // The second condition also keeps monitor_level from dividing by zero when nobody has
        // spoken.
        const bool has_means = state->upFrames > kFramesBeforeMeans && bsd.speechSeconds > 0;
        log.subbandLevel = has_means ? monitor_level(bsd.subbandTotalDb, bsd.speechSeconds) : 0;
        log.micLevel = has_means ? monitor_level(bsd.micTotalDb, bsd.speechSeconds) : 0;
        log.zero = 0;
        log.whispers = monitor_count(bsd.whisper);
        log.volumeBoosts = monitor_count(bsd.volumeBoost);
        log.bandwidthExtensions = monitor_count(bsd.bandwidthExtension);
        log.burstHeard = bsd.burstHeard;
    });
}

uint32_t AudioVoiceGetBsdEchoDet(const AudioVoiceState* state, void* out, uint32_t size)
{
    return write_log<AudioVoiceEchoDet>(state, out, size,
                                        [&](AudioVoiceEchoDet& log) { log = state->bsd.recent.levels; });
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

// With `oldest` at 3 the row is entries 3 to 9, then 0 to 2, so the last place holds the second
// closed most recently.
void oldest_first(const int8_t (&ring)[kVoiceSeconds], uint16_t oldest, int8_t (&row)[kVoiceSeconds])
{
    std::ranges::rotate_copy(ring, ring + oldest, row);
}

// The words of the stage times that depend on the device mode, and the one that no stage has.
enum StageTime { kTmnrTime = 4, kHfnrTime = 5, kWnrTime = 6, kOtherReducerTime = 7, kNoStage = 24, kStageTimes = 32 };

// Words without a case of their own belong to every mode, except kNoStage. Hands-free, for
// instance, has words 5 and 7 but not 4 and 6.
bool mode_has_stage(uint16_t mode, int word)
{
    switch (word) {
        case kTmnrTime:
            return mode == kVoiceHandset;
        case kHfnrTime:
            return mode == kVoiceHandsFree;
        case kWnrTime:
            return mode != kVoiceHandset && mode != kVoiceHandsFree;
        case kOtherReducerTime:
            return mode != kVoiceHandset;
        default:
            return word != kNoStage;
    }
}

}  // namespace

extern "C" {

uint32_t AudioVoiceGetBsdLog(const AudioVoiceState* state, void* out, uint32_t length)
{
    return write_log<AudioVoiceBsdLog>(state, out, length, [&](AudioVoiceBsdLog& log) {
        const AudioVoiceStatistics::Recent& recent = state->bsd.recent;
        oldest_first(recent.up.inDb, recent.up.next, log.micDb);
        oldest_first(recent.up.outDb, recent.up.next, log.uplinkOutDb);
        oldest_first(recent.up.gainDb, recent.up.next, log.uplinkGainDb);
        // These two rings have no index of their own; they were filled at the uplink's `next` and
        // must be turned by it.
        oldest_first(recent.farEndRing, recent.up.next, log.farEndFrames);
        oldest_first(recent.subbandRingDb, recent.up.next, log.subbandDb);
        oldest_first(recent.down.inDb, recent.down.next, log.downlinkInDb);
        oldest_first(recent.down.outDb, recent.down.next, log.downlinkOutDb);
        oldest_first(recent.down.gainDb, recent.down.next, log.downlinkGainDb);
    });
}

uint32_t AudioVoiceGetDmdLog(const AudioVoiceState* state, void* out, uint32_t length)
{
    return write_log<AudioVoiceDmdLog>(state, out, length, [&](AudioVoiceDmdLog& log) {
        // The enables are packed into one word for each direction before they are copied to the
        // record.
        AudioVoiceModuleEnBits on{};
        AudioVoiceModuleEnChar2Bits(&state->en, &on.up, &on.down);
        log.rateIndex = static_cast<uint8_t>(state->rateIndex);
        log.deviceMode = static_cast<uint8_t>(state->deviceMode);
        log.upEnables = on.up;
        log.downEnables = on.down;
        log.version = G_AUDIO_VOICE_VERSION;
        log.dmdWord = state->dmdWord;
    });
}

uint32_t AudioVoiceGetMcps(const AudioVoiceState* state, void* out, uint32_t size)
{
    using StageTimes = std::array<int32_t, kStageTimes>;
    return write_log<StageTimes>(state, out, size, [&](StageTimes& times) {
        for (int word = 0; word < kStageTimes; ++word) {
            // A word of another mode's stage is assigned its own value, which write_log copied in
            // from the caller.
            times[word] = mode_has_stage(state->deviceMode, word) ? 0 : times[word];
        }
    });
}

}  // extern "C"

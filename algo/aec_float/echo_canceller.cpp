// The canceller's operations: their checks, and the way from the chain's records to a frame.
#include "algo/aec_float/echo_canceller.h"

#include <algorithm>
#include <cstring>

#include "algo/aec_float/state.h"
#include "algo/common/checks.h"
#include "algo/common/rules.h"

using namespace aec_float;

namespace {

constexpr uint32_t kStateBytes = 2568184;  // callers lay out their memory by it
// The state may be smaller than the promised size but not larger, so a new field either fits into
// the spare room or stops the build.
static_assert(sizeof(AudioVqeAecState) <= kStateBytes && alignof(AudioVqeAecState) == 8);

constexpr uint32_t kInitialisedTag = 0x4a4a4a4a;
// Pointers to members, so that Init writes and Apply tests the same list. A guard word added to
// the state must also be added here, or it is neither set nor looked at.
constexpr uint32_t AudioVqeAecState::*kGuards[] = {&AudioVqeAecState::guardBehindTag,
                                                   &AudioVqeAecState::guardBehindHistory,
                                                   &AudioVqeAecState::guardBehindRing,
                                                   &AudioVqeAecState::guardBehindPools,
                                                   &AudioVqeAecState::guardBehindTransforms,
                                                   &AudioVqeAecState::guardBehindFeatures,
                                                   &AudioVqeAecState::guardAtEnd};

constexpr int kSamplesPerMs = kRateHz / 1000;
constexpr int kShortFrame = 160;          // samples
constexpr int kShortWindow = 480;         // all other frames have a window of kMaxFftLength
constexpr float kSilentFarEndDb = 50.0f;  // energy of a whole spectrum: noise of about one unit
constexpr float kEchoCoherence = 0.7f;    // of far end and microphone

int16_t window_length(int frame_length)
{
    return frame_length == kShortFrame ? kShortWindow : kMaxFftLength;
}

// A window must fit into the transform. 512 points hold the 480 samples that go with frames of
// 160, but not the 1024 that go with a frame of 256. A length of 2048 would be long enough and is
// still refused, because only two lengths are known.
bool holds_window(int fft_length, int frame_length)
{
    const bool known = fft_length == kMaxFftLength || fft_length == kMaxFftLength / 2;
    return known && fft_length >= window_length(frame_length);
}

// The fields at the top come first because the helpers that size the ring take the state itself.
void set_geometry(AudioVqeAecState& state, int16_t fft_length, int16_t frame_length)
{
    state.sampleRate = kRateHz;
    state.fftLen = fft_length;
    state.binCount = static_cast<int16_t>(fft_length / 2);
    state.frameLen = frame_length;
    // Whole milliseconds: 160 samples give 10 and 256 give 16. Init refuses frames below one
    // millisecond, so this is at least 1.
    state.frameMs = static_cast<int16_t>(frame_length / kSamplesPerMs);
    state.winLen = window_length(frame_length);
    // A filter of N partitions reaches N - 1 frames further back than its first one, and that is
    // added to the longest delay.
    state.ringLen = frames_of_longest_delay(state) + kMaxStagePartitions - 1;
    // The ring's storage is a fixed number of floats, so longer spectra leave room for fewer of
    // them. Where the wanted length doesn't fit, the slots are fewer than ringLen.
    state.ringSlots = std::min(state.ringLen, kRingFloats / spectrum_floats(state));
    AudioVqeVoiceFloatFftInitFloat32(static_cast<uint32_t>(fft_length), &state.fft.cfg, state.fft.tables);
    AudioVqeVoiceFloatFftInitFloat32(static_cast<uint32_t>(fft_length / 2), &state.halfFft.cfg, state.halfFft.tables);
}

struct Counts {
    int16_t outputs;
    int16_t microphones;
    int16_t references;
};

// Pulls counts into range instead of refusing them. Microphones are settled first, because they
// bound the outputs: 3 outputs with 1 microphone become 1 output, and 0 microphones become 1.
Counts held_in_range(int outputs, int microphones, int references)
{
    const int mics = std::clamp(microphones, 1, kMaxMicrophones);
    return {static_cast<int16_t>(std::clamp(outputs, 0, mics)), static_cast<int16_t>(mics),
            static_cast<int16_t>(std::clamp(references, 0, kMaxReferences))};
}

// Looks for null among the first `bands` pointers of each entry. With no channels the loop doesn't
// run and the answer is true, so a canceller without references needs no reference buffers.
bool has_buffers(const VqeFreqData& record, int first_entry, int channels, int bands)
{
    for (int entry = first_entry; entry < first_entry + channels; ++entry) {
        if (std::count(record.entries[entry], record.entries[entry] + bands, nullptr) > 0) {
            return false;
        }
    }
    return true;
}

// It runs before the tag is looked at, and so trusts no count.
int32_t check_buffers(const AudioVqeAecState& state, const VqeFreqData& mics, const VqeFreqData& refs,
                      const VqeFreqData& out)
{
    // For a state that Init has set up this changes nothing, as aec_set_counts has already stored
    // counts in range. For other memory it keeps the loops below within the records' entries.
    const Counts counts = held_in_range(state.outCount, state.micCount, state.refCount);
    const int bands = mics.bandMode == 1 ? kMaxBands : 1;
    if (!has_buffers(mics, 0, counts.microphones, bands)) {
        return kVqeAecNoMicrophoneSpectrum;
    }
    for (const int set : {kSetA, kSetB}) {
        // Each microphone needs a lowest band in both sets, even one that has no output, since its
        // cancelled spectrum is written there. The upper bands are filled for outputs only, so
        // only those must have them.
        if (!has_buffers(out, set, counts.microphones, 1) || !has_buffers(out, set, counts.outputs, bands)) {
            return kVqeAecNoOutputSpectrum;
        }
    }
    if (!has_buffers(refs, 0, counts.references, bands) ||
        !has_buffers(refs, kReferenceSpectra, counts.references, 1)) {
        return kVqeAecNoReferenceBuffer;
    }
    return 0;
}

// Checks a frame's arguments, and hands the band mode on as soon as there are records.
int32_t open_frame(const AudioVqeAecState* state, const VqeFreqData* mics, const VqeFreqData* refs, VqeFreqData* out,
                   const float* scratch)
{
    // The order decides which code a caller sees when several things are wrong: state, records,
    // scratch, buffers, and last the tag.
    if (const int32_t error = pointer_code(state, kVqeAecApplyNoState, kVqeAecApplyStateMisaligned); error != 0) {
        return error;
    }
    if (mics == nullptr) {
        return kVqeAecNoMicrophoneRecord;
    }
    if (refs == nullptr) {
        return kVqeAecNoReferenceRecord;
    }
    if (out == nullptr) {
        return kVqeAecNoOutputRecord;
    }
    if (const int32_t error = pointer_code(scratch, kVqeAecNoScratch, kVqeAecScratchMisaligned); error != 0) {
        return error;
    }
    // Written before the buffers are checked, so `out` carries the band mode even when the frame
    // is then refused.
    out->bandMode = mics->bandMode;
    if (const int32_t error = check_buffers(*state, *mics, *refs, *out); error != 0) {
        return error;
    }
    return state->tag == kInitialisedTag ? 0 : kVqeAecNotInitialised;
}

bool guards_intact(const AudioVqeAecState& state)
{
    return std::ranges::all_of(kGuards, [&](auto guard) { return state.*guard == kGuardWord; });
}

// Takes two pointers whatever the counts are. The second may be null where only one channel is in
// use, so whoever gets them must go by the state's counts.
std::array<float*, 2> lowest_bands(const VqeFreqData& record, int first_entry)
{
    return {record.entries[first_entry][0], record.entries[first_entry + 1][0]};
}

bool frame_has_echo(const Features& features)
{
    // Either sign is enough: a far end louder than its silence threshold, or a coherence above 0.7
    // even when the far end is below that threshold.
    return features.farDb > features.farSilenceThr || features.cohXdMax > kEchoCoherence;
}

}  // namespace

constinit const AudioVqeAecVersion AUDIO_VQE_ST_AEC_VERSION_TAB = {"Talkwell AEC", "Jan  1 2026 00:00:00", 40};

// The fixed size, not sizeof: callers may count on it while the state's fields change within it.
uint32_t AudioVqeAecGetSize()
{
    return kStateBytes;
}

int32_t AudioVqeAecGetVersion(const AudioVqeAecVersion** version)
{
    if (version == nullptr) {
        return kVqeAecVersionNoPointer;
    }
    *version = &AUDIO_VQE_ST_AEC_VERSION_TAB;
    return 0;
}

int32_t AudioVqeAecInit(AudioVqeAecState* state, uint16_t ref_count, uint16_t mic_count, uint8_t out_count,
                        int16_t fft_length, int16_t frame_length)
{
    if (const int32_t error = pointer_code(state, kVqeAecInitNoState, kVqeAecInitStateMisaligned); error != 0) {
        return error;
    }
    // All conditions are worked out when the list is built, so each must be harmless for any
    // arguments. A frame has at least 16 samples, one millisecond, and is no longer than its
    // window.
    const int32_t error = first_failure({
        {ref_count > kMaxReferences, kVqeAecTooManyReferences},
        {outside(mic_count, 1, kMaxMicrophones), kVqeAecBadMicrophoneCount},
        {out_count > mic_count, kVqeAecTooManyOutputs},
        {outside(frame_length, kSamplesPerMs, window_length(frame_length)), kVqeAecBadFrameLength},
        {!holds_window(fft_length, frame_length), kVqeAecBadFftLength},
    });
    if (error != 0) {
        return error;
    }
    // Must come after the checks, so that a refused call leaves a running canceller as it was, and
    // before everything below, which it would wipe out.
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    state->tag = kInitialisedTag;
    for (const auto guard : kGuards) {
        state->*guard = kGuardWord;
    }
    aec_set_counts(state, out_count, mic_count, ref_count);
    // Must precede the first parameters: they turn frequencies into bins, and a bin depends on the
    // transform's length.
    set_geometry(*state, fft_length, frame_length);
    state->covResetDb = kSilentFarEndDb;
    start_post_filter(*state);
    take_first_params(*state);
    return 0;
}

int32_t AudioVqeAecSetParams(AudioVqeAecState* state, const AudioVqeAecParams* params)
{
    if (const int32_t error = pointer_code(state, kVqeAecSetNoState, kVqeAecSetStateMisaligned); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kVqeAecSetNoParams, kVqeAecSetParamsMisaligned); error != 0) {
        return error;
    }
    // Tested before refCount is read, which means nothing without Init.
    if (state->tag != kInitialisedTag) {
        return kVqeAecNotInitialised;
    }
    // The verdict depends on the number of references, so parameters that are valid with two can
    // be refused with one. Nothing is stored until they pass.
    if (const int32_t error = AudioVqeAecCheck(params, state->refCount); error != 0) {
        return error;
    }
    take_params(*state, *params);
    return 0;
}

int32_t AudioVqeAecGetParams(const AudioVqeAecState* state, AudioVqeAecParams* params)
{
    if (const int32_t error = pointer_code(state, kVqeAecGetNoState, kVqeAecGetStateMisaligned); error != 0) {
        return error;
    }
    if (const int32_t error = pointer_code(params, kVqeAecGetNoParams, kVqeAecGetParamsMisaligned); error != 0) {
        return error;
    }
    if (state->tag != kInitialisedTag) {
        return kVqeAecNotInitialised;
    }
    // Stops before the last byte, so 63 of 64 are copied and the caller's `reserved` stays. The
    // values are those in force, which can differ from those handed in.
    std::memcpy(params, &state->params, offsetof(AudioVqeAecParams, reserved));
    return 0;
}

int32_t AudioVqeAecApply(AudioVqeAecState* state, VqeFreqData* mics, VqeFreqData* refs, VqeFreqData* out,
                         float* scratch)
{
    if (const int32_t error = open_frame(state, mics, refs, out, scratch); error != 0) {
        return error;
    }
    if (!guards_intact(*state)) {
        return kVqeAecGuardOverwritten;
    }
    // The lists of pointers are temporaries that live only until this call returns, so the callee
    // may use them but must not keep them.
    AudioVqeAecProcess(state, lowest_bands(*mics, 0).data(), lowest_bands(*refs, 0).data(),
                       lowest_bands(*refs, kReferenceSpectra).data(), lowest_bands(*out, kSetA).data(),
                       lowest_bands(*out, kSetB).data(), scratch);
    out->echoFlag = frame_has_echo(state->features);
    if (mics->bandMode == 1) {
        // Output n belongs to microphone n, which exists because outputs never outnumber
        // microphones. Each set is handled by itself, after the call above has filled its lowest
        // band.
        for (int output = 0; output < state->outCount; ++output) {
            follow_in_upper_bands(*state, mics->entries[output], out->entries[kSetA + output]);
            follow_in_upper_bands(*state, mics->entries[output], out->entries[kSetB + output]);
        }
    }
    return 0;
}

int32_t AudioVqeAecRefAddWinApply(AudioVqeAecState* state, VqeFreqData* mics, VqeFreqData* refs, VqeFreqData* out,
                                  float* scratch)
{
    // Asks for the same records, buffers and scratch as Apply, though only the references are
    // used. The guard words are not looked at here.
    if (const int32_t error = open_frame(state, mics, refs, out, scratch); error != 0) {
        return error;
    }
    AudioVqeAecAddWin(state, lowest_bands(*refs, 0).data(), nullptr, lowest_bands(*refs, kReferenceSpectra).data());
    AudioVqeAecRefreshBuff(state);
    return 0;
}

// Counts out of range are changed without a word to the caller. Neither pointer nor tag is
// checked, so the state must have been through Init.
void aec_set_counts(AudioVqeAecState* state, int outputs, int microphones, int references)
{
    const Counts counts = held_in_range(outputs, microphones, references);
    state->outCount = counts.outputs;
    state->micCount = counts.microphones;
    state->refCount = counts.references;
}

void aec_set_zero_crossing_rate(AudioVqeAecState* state, float rate)
{
    state->zeroCrossRate = rate;
}

/*
 * Takes the music detector through its life in memory that the caller provides, from Create, Init
 * and SetParams to a probability for each spectrum, and at last Delete. The tag in the state
 * records how far it has come, and the checked calls that take a state refuse one whose tag
 * doesn't fit. Process checks and hands over to MainProcess, which makes Mel features from the
 * spectrum and feeds them to the network. Until SetParams has supplied weights, frames are only
 * counted.
 */
#include "algo/nr_float/music/music_detection.h"

#include <algorithm>
#include <cstring>

#include "algo/common/checks.h"
#include "algo/common/counters.h"
#include "algo/float_frame/idioms.h"
#include "algo/nr_float/music/music_state.h"

namespace {

// The Mel bank is built for bins of 16000 / 1024 = 15.625 Hz, so size and rate can't change here
// alone.
constexpr int32_t kFftSize = 1024;
constexpr int32_t kRateHz = 16000;
constexpr int32_t kLastFrameCount = 2147483600;

int16_t pointer_fault(const void* pointer, MusicDetectionCode if_null, MusicDetectionCode if_misaligned)
{
    return static_cast<int16_t>(pointer_code(pointer, if_null, if_misaligned));
}

bool is_initialised(const MusicDetectionState& state)
{
    // A ready state counts too, so SetParams can be called again to change weights or window.
    return state.tag == kMusicInitialised || state.tag == kMusicReady;
}

bool is_created(const MusicDetectionState& state)
{
    return state.tag == kMusicCreated || is_initialised(state);
}

bool guards_whole(const MusicDetectionState& state)
{
    return std::ranges::all_of(state.guards, [](uint32_t guard) { return guard == kGuardWord; });
}

int16_t window_fault(int32_t window)
{
    return window == 0 || window > kMusicWindowFrames ? int16_t{kMusicWindowOutOfRange} : int16_t{0};
}

}  // namespace

extern "C" {

alignas(8) const MusicDetectionParams AUDIOVQE_MUSICDETECTION_PARAMS_TAB = {kMusicWindowFrames, kMusicBeforeNr};
const MusicDetectionVersion AUDIOVQE_MUSICDETECTION_VERSION_TAB = {"Talkwell music detection 1.0", "MD 1.0", "C++20"};

uint32_t AudioVqeMusicDetectionSize()
{
    return sizeof(MusicDetectionState);
}

// Allocates nothing: the handle is the caller's memory itself. Only the tag is written there, so
// Init must follow before anything else in the state is read. A refused call leaves the handle as
// it was.
int32_t AudioVqeMusicDetectionCreate(MusicDetectionState** handle, void* memory, uint32_t size)
{
    if (handle == nullptr) {
        return kMusicNoHandle;
    }
    if (const int16_t code = pointer_fault(memory, kMusicNoMemory, kMusicMemoryMisaligned); code != 0) {
        return code;
    }
    if (size < sizeof(MusicDetectionState)) {
        return kMusicMemoryTooSmall;
    }
    *handle = static_cast<MusicDetectionState*>(memory);
    (*handle)->tag = kMusicCreated;
    return 0;
}

int16_t AudioVqeMusicDetectionCheck(const MusicDetectionParams* params)
{
    const int16_t code = pointer_fault(params, kMusicCheckNoParams, kMusicCheckParamsMisaligned);
    return code != 0 ? code : window_fault(params->window);
}

int16_t AudioVqeMusicDetectionInit(MusicDetectionState* state)
{
    if (const int16_t code = pointer_fault(state, kMusicInitNoState, kMusicInitStateMisaligned); code != 0) {
        return code;
    }
    // An initialised or ready state is accepted as well and starts afresh. A deleted one has to go
    // through Create again.
    if (!is_created(*state)) {
        return kMusicInitNotCreated;
    }
    // This wipes the tag and the network too, so after a second Init the weights are gone and
    // SetParams has to be called again.
    std::memset(state, 0, sizeof(*state));
    std::ranges::fill(state->guards, kGuardWord);
    state->fftSize = kFftSize;
    state->rate = kRateHz;
    state->melBands = kMusicMelBands;
    state->window = kMusicWindowFrames;
    // The bands and weights are constant tables shared by all detectors; the state only points to
    // them.
    state->melIdx = AUDIOVQE_MUSICDETECTION_MEL_IDX.data();
    state->melBasis = AUDIOVQE_MUSICDETECTION_MEL_BASIS.data();
    state->tag = kMusicInitialised;
    return 0;
}

int16_t AudioVqeMusicDetectionSetParams(MusicDetectionState* state, const MusicDetectionParams* params,
                                        const float* weights)
{
    // All three pointers are judged before any is followed, and the first fault in the order of
    // the arguments is answered.
    for (const int16_t code : {pointer_fault(state, kMusicSetNoState, kMusicSetStateMisaligned),
                               pointer_fault(params, kMusicSetNoParams, kMusicSetParamsMisaligned),
                               pointer_fault(weights, kMusicNoWeights, kMusicWeightsMisaligned)}) {
        if (code != 0) {
            return code;
        }
    }
    if (!is_initialised(*state)) {
        return kMusicSetNotInitialised;
    }
    if (!guards_whole(*state)) {
        return kMusicSetGuardBroken;
    }
    if (const int16_t code = window_fault(params->window); code != 0) {
        return code;
    }
    state->window = params->window;
    state->mode = params->mode;
    AudioVqeDnnForwardInit(&state->net, weights);
    // Set only once the network has its weights, since MainProcess runs the network on the
    // strength of this tag.
    state->tag = kMusicReady;
    return 0;
}

int16_t AudioVqeMusicDetectionGetParams(const MusicDetectionState* state, MusicDetectionParams* params)
{
    for (const int16_t code : {pointer_fault(state, kMusicGetNoState, kMusicGetStateMisaligned),
                               pointer_fault(params, kMusicGetNoParams, kMusicGetParamsMisaligned)}) {
        if (code != 0) {
            return code;
        }
    }
    if (!is_initialised(*state)) {
        return kMusicGetNotInitialised;
    }
    if (!guards_whole(*state)) {
        return kMusicGetGuardBroken;
    }
    *params = {state->window, state->mode};
    // The settings have been handed out by now, even if this answers that the window is out of
    // range.
    return window_fault(state->window);
}

int16_t AudioVqeMusicDetectionProcess(MusicDetectionState* state, const float* spectrum, float* probability)
{
    if (const int16_t code = pointer_fault(state, kMusicNoState, kMusicStateMisaligned); code != 0) {
        return code;
    }
    // The guards are looked at before the tag, the other way round from SetParams, so a state with
    // both faults answers kMusicGuardBroken.
    if (!guards_whole(*state)) {
        return kMusicGuardBroken;
    }
    if (!is_initialised(*state)) {
        return kMusicNotInitialised;
    }
    if (spectrum == nullptr) {
        return kMusicNoSpectrum;
    }
    if (probability == nullptr) {
        return kMusicNoProbability;
    }
    AudioVqeMusicDetectionMainProcess(state, spectrum, probability);
    return 0;
}

void AudioVqeMusicDetectionMainProcess(MusicDetectionState* state, const float* spectrum, float* probability)
{
    count_up(state->frameCount, kLastFrameCount);
    // Follows the frame count, but never goes above kMusicWindowFrames.
    state->warmUp = std::min(state->frameCount, kMusicWindowFrames);
    if (state->tag != kMusicReady) {  // the network has no weights
        // The place in the window moves on round the ring even without a network. `probability`
        // isn't written on this path, although Process answers 0, so the caller should set it
        // beforehand.
        state->net.windowCount = (state->net.windowCount + 1) % kMusicWindowFrames;
        return;
    }
    float power[kFftSize / 2 + 1];
    // Both ends count, so 1024 points give 513 bins, and the spectrum must hold that many complex
    // values.
    for (int k = 0; k <= kFftSize / 2; ++k) {
        power[k] = float_frame::bin_power(spectrum, k);
    }
    float features[kMusicMelBands];
    AudioVqeMusicDetectionLogMel(state, power, features, kMusicMelBands);
    AudioVqeDnnForward(&state->net, features, probability, 1);
}

int16_t AudioVqeMusicDetectionDelete(MusicDetectionState** handle)
{
    if (handle == nullptr) {
        return kMusicDeleteNoHandle;
    }
    MusicDetectionState* const state = *handle;
    if (state == nullptr) {
        return kMusicDeleteNoState;
    }
    if (!is_created(*state)) {
        return kMusicDeleteNotCreated;
    }
    // The frame count outlives the wipe and can still be read from the memory, which stays with
    // the caller; nothing is freed.
    const int32_t frames = state->frameCount;
    std::memset(state, 0, sizeof(*state));
    state->frameCount = frames;
    // This tag isn't one that is_created accepts, so another Delete or an Init through a kept
    // pointer is refused.
    state->tag = kMusicDeleted;
    *handle = nullptr;
    return 0;
}

MusicDetectionVersion AudioVqeMusicDetectionVersion()
{
    return AUDIOVQE_MUSICDETECTION_VERSION_TAB;
}

}  // extern "C"

// Looks at neither pointer nor tag, so the state must exist. After Init the mode is 0 until
// SetParams stores another.
int32_t music_detection_mode(const MusicDetectionState* state)
{
    return state->mode;
}

// The noise-adaptive volume's parameters and operations; ave_gains.cpp has its rules.
#include <cstring>

#include "algo/chain_fixed/level/ave_state.h"
#include "algo/chain_fixed/voice_state.h"
#include "algo/common/bit_fields.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using bit_field::SteppedPlace;

namespace {

constexpr uint32_t kAveGuard = 0x6aaaaaaa;
constexpr int kLeastTiltCutDb[2] = {4, 0};
constexpr int kLargestDeviationLimitDb = 15;
constexpr int kLowestFixedLeadDb = -30;
constexpr int kHighestFixedLeadDb = 40;
constexpr uint32_t kFramesAfterOverflow = 1000;  // past the ramp-in

// The record's layout, for both directions: calls visit(field, place) for each field.
template <typename Tuning, typename Visit>
void for_each_field(Tuning& t, Visit visit)
{
    // A place is a byte, its first bit and a width, then the step and the least value where these
    // aren't 1 and 0. Packing and unpacking share this one list, so they can't drift apart. A
    // first byte of 0xC5 means a wanted lead of 5 * 2 = 10 dB and a largest boost of 12 dB.
    visit(t.wantedLeadDb, {{0, 0, 4}, 2});
    visit(t.maxBoostDb, {{0, 4, 4}});
    for (int band = 0; band < kAudioAveBands; ++band) {
        visit(t.wantedBandLeadDb[band], {{1, 4 * band, 4}, 2});
    }
    visit(t.lowerClass, {{4, 0, 4}});
    visit(t.upperClass, {{4, 4, 4}});
    visit(t.bandStep, {{5, 0, 4}, 2});
    visit(t.pauseStep, {{5, 4, 4}});
    visit(t.voiceStep, {{6, 0, 5}});
    visit(t.tiltOn, {{6, 5, 1}});
    for (int band = 0; band < 2; ++band) {
        visit(t.tilt[band].fullClass, {{7 + band, 0, 5}});
        visit(t.tilt[band].cutDb, {{7 + band, 5, 3}, 2, kLeastTiltCutDb[band]});
    }
    visit(t.deviationLimitDb, {{9, 0, 8}});
    visit(t.fixedLeadDb, {{10, 0, 8}});
}

// The voice step's five bits and the tilt switch leave these two at the top of byte 6. A record
// that sets one, such as 64 in that byte, is refused.
constexpr bit_field::Place kSpareBits = {6, 6, 2};

}  // namespace

AudioAveParams pack_ave_params(const AudioAveTuning& tuning)
{
    // A cut that was left at 0 gets the least one that its band has.
    AudioAveTuning storable = tuning;
    storable.tilt[0].cutDb = std::max<uint8_t>(tuning.tilt[0].cutDb, kLeastTiltCutDb[0]);
    // Starting from zeros keeps the spare bits clear, which the check demands.
    AudioAveParams params{};
    for_each_field(storable,
                   [&](int field, SteppedPlace place) { bit_field::write_steps(params.packed, place, field); });
    return params;
}

AudioAveTuning unpack_ave_params(const AudioAveParams& params)
{
    AudioAveTuning tuning{};
    // The field's own type goes to the reader, so the same eight bits give an unsigned deviation
    // limit but a signed fixed lead: 226 is read as -30.
    for_each_field(tuning, [&]<typename Field>(Field& field, SteppedPlace place) {
        field = bit_field::read_steps<Field>(params.packed, place);
    });
    return tuning;
}

// Only fields whose bits can hold more than their range need a test here: a tilt class has five
// bits, hence up to 31, but there are 24 classes. The other fields can't leave their ranges. With
// several faults the first in the list decides the code.
int32_t ave_check_params(const AudioAveParams& params)
{
    const AudioAveTuning tuning = unpack_ave_params(params);
    return first_failure({
        {bit_field::read<uint8_t>(params.packed, kSpareBits) != 0, kAudioAveSpareBitsSet},
        {std::max(tuning.tilt[0].fullClass, tuning.tilt[1].fullClass) >= kAudioAveClasses, kAudioAveBadTiltClass},
        {tuning.deviationLimitDb > kLargestDeviationLimitDb, kAudioAveBadDeviationLimit},
        {outside(tuning.fixedLeadDb, kLowestFixedLeadDb, kHighestFixedLeadDb), kAudioAveBadFixedLead},
    });
}

extern "C" {

void Zelvo_AVE_InitMemDetect(AudioAveState* state)
{
    state->headGuard = state->middleGuard = state->tailGuard[0] = state->tailGuard[1] = kAveGuard;
}

int32_t Zelvo_AVE_MemErrDetect(const AudioAveState* state)
{
    // The guards lie at the head, the middle and the tail of the state, so a write that runs over
    // its fields from either side is likely to change one of them.
    const bool intact = state->headGuard == kAveGuard && state->middleGuard == kAveGuard &&
                        state->tailGuard[0] == kAveGuard && state->tailGuard[1] == kAveGuard;
    return intact ? kAudioAveOk : kAudioAveGuardBroken;
}

// The arguments are checked before anything is written, so a refused call leaves a running state
// as it was. The band is checked but not kept.
int32_t AudioAveInit(AudioAveState* state, uint16_t rate_index, uint16_t band)
{
    if (state == nullptr) {
        return kAudioAveNoState;
    }
    if (rate_index > kRateIndex32k || band > 1) {
        return kAudioAveBadRate;
    }
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    state->rateIndex = static_cast<int16_t>(rate_index);
    state->frameLen = fixed_frame::geometry(rate_index).frameLen;
    // This has to follow the clearing, which would wipe the guards and make each Apply fail.
    Zelvo_AVE_InitMemDetect(state);
    return kAudioAveOk;
}

int32_t AudioAveSetParams(AudioAveState* state, const AudioAveParams* params)
{
    if (state == nullptr) {
        return kAudioAveNoState;
    }
    if (params == nullptr) {
        return kAudioAveNoParams;
    }
    // A refused record leaves the old tuning in force. An accepted one doesn't touch the boost or
    // the bands' gains, so these move on from where they are at the new steps.
    if (const int32_t code = ave_check_params(*params); code != kAudioAveOk) {
        return code;
    }

    const AudioAveTuning tuning = unpack_ave_params(*params);
    state->tuning = tuning;
    // The slope is the cut divided by the class that reaches it in full: 12 dB at class 18 makes
    // two thirds of a dB for each class, hence 6 dB at class 9.
    for (int band = 0; band < 2; ++band) {
        // With class 0 the slope is never used, and this division doesn't trap.
        state->tiltSlopeDbQ15[band] =
            fix::divide_q(tuning.tilt[band].cutDb * fix::kOneQ15, tuning.tilt[band].fullClass, 0);
    }
    return kAudioAveOk;
}

int32_t AudioAveGetParams(const AudioAveState* state, AudioAveParams* params)
{
    if (state == nullptr) {
        return kAudioAveNoState;
    }
    if (params == nullptr) {
        return kAudioAveNoParams;
    }
    *params = pack_ave_params(state->tuning);
    return kAudioAveOk;
}

int32_t AudioAveApply(AudioAveState* state, AudioCommonState* common, const int32_t* in, int16_t* out,
                      AudioMaintainTrace*, void*)
{
    if (state == nullptr) {
        return kAudioAveNoState;
    }
    if (in == nullptr) {
        return kAudioAveNoInput;
    }
    if (out == nullptr) {
        return kAudioAveNoOutput;
    }
    // The count never wraps to 0, which would bring back the unmeasured first frames and the
    // ramp-in and so drop the boost in the middle of a call.
    state->frames = state->frames < UINT32_MAX - 1 ? state->frames + 1 : kFramesAfterOverflow;
    // With a broken guard the frame isn't processed and the output stays unwritten, so the caller
    // has to look at the code.
    const int32_t code = Zelvo_AVE_MemErrDetect(state);
    if (code == kAudioAveOk) {
        Zelvo_AVE_Process(state, common, in, out);
    }
    return code;
}

// ---- For hosts: nothing in the library calls these ----

int32_t AudioAveGetRate(const AudioVoiceState* voice)
{
    return voice->rateIndex == kRateIndex32k ? int32_t{kRateIndex16k} : voice->rateIndex;
}

}  // extern "C"

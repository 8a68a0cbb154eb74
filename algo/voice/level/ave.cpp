// The noise-adaptive volume's parameters and operations; ave_gains.cpp has its rules.
#include <cstring>

#include "algo/common/bit_fields.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/voice/level/ave_state.h"
#include "algo/voice/voice_state.h"

namespace {

// Since it isn't zero, a state whose memory was merely cleared fails the guard test until
// AudioAveInit has run.
constexpr uint32_t kAveGuard = 0x6aaaaaaa;
// The smallest cut each tilt band can express. With a depth field of three bits in steps of 2 dB,
// band 0 covers 4 to 18 dB and band 1 covers 0 to 14 dB.
constexpr int kLeastTiltCutDb[2] = {4, 0};
constexpr uint32_t kFramesAfterOverflow = 1000;  // past the ramp-in

// Needs both forms: stray bits in riseBits show only in the packed one, while the other limits are
// easier to test on unpacked values.
int32_t check(const AudioAveParams& params, const AudioAveTuning& tuning)
{
    // The voice step takes bits 0 to 4 and the tilt switch bit 5, so 64 or more means that a bit
    // outside both fields is set.
    if (params.riseBits >= 64) {
        return kAudioAveBadRiseBits;
    }
    // The field has five bits and can hold up to 31, so its width alone doesn't keep the class
    // below kAudioAveClasses.
    if (std::max(tuning.tilt[0].fullClass, tuning.tilt[1].fullClass) >= kAudioAveClasses) {
        return kAudioAveBadTiltClass;
    }
    if (tuning.deviationLimitDb > 15) {
        return kAudioAveBadDeviationLimit;
    }
    return tuning.fixedLeadDb < -30 || tuning.fixedLeadDb > 40 ? kAudioAveBadFixedLead : kAudioAveOk;
}

uint8_t doubled(uint8_t value)
{
    return static_cast<uint8_t>(2 * value);
}

}  // namespace

// Fields in steps of 2 are halved and lose an odd unit: a wanted lead of 7 dB is stored as 3 and
// comes back as 6.
AudioAveParams pack_ave_params(const AudioAveTuning& tuning)
{
    using namespace bit_field;
    AudioAveParams params{};
    params.boostBits = nibbles(tuning.wantedLeadDb / 2, tuning.maxBoostDb);
    for (int pair = 0; pair < kAudioAveBands / 2; ++pair) {
        params.bandLeadBits[pair] =
            nibbles(tuning.wantedBandLeadDb[2 * pair] / 2, tuning.wantedBandLeadDb[2 * pair + 1] / 2);
    }
    params.classBits = nibbles(tuning.lowerClass, tuning.upperClass);
    params.stepBits = nibbles(tuning.bandStep / 2, tuning.pauseStep);
    params.riseBits = static_cast<uint8_t>(put(tuning.voiceStep, 0, 5) | put(tuning.tiltOn, 5, 1));
    for (int band = 0; band < 2; ++band) {
        const AudioAveTilt& tilt = tuning.tilt[band];
        // In band 0 a cut of 10 dB is stored as (10 - 4) / 2 = 3 and unpacks to 4 + 2 * 3 = 10. A
        // cut below the band's least is raised to it, since max keeps the field from going
        // negative.
        params.tiltBits[band] = static_cast<uint8_t>(put(tilt.fullClass, 0, 5) |
                                                     put(std::max(tilt.cutDb - kLeastTiltCutDb[band], 0) / 2, 5, 3));
    }
    params.deviationLimitDb = tuning.deviationLimitDb;
    params.fixedLeadDb = tuning.fixedLeadDb;
    return params;
}

AudioAveTuning unpack_ave_params(const AudioAveParams& params)
{
    using namespace bit_field;
    AudioAveTuning tuning{};
    tuning.wantedLeadDb = doubled(get(params.boostBits, 0, 4));
    tuning.maxBoostDb = get(params.boostBits, 4, 4);
    for (int band = 0; band < kAudioAveBands; ++band) {
        // Two bands share a byte, the even one in the low half: band 3 is in byte 1, from bit 4
        // up.
        tuning.wantedBandLeadDb[band] = doubled(get(params.bandLeadBits[band / 2], 4 * (band % 2), 4));
    }
    tuning.lowerClass = get(params.classBits, 0, 4);
    tuning.upperClass = get(params.classBits, 4, 4);
    tuning.bandStep = doubled(get(params.stepBits, 0, 4));
    tuning.pauseStep = get(params.stepBits, 4, 4);
    tuning.voiceStep = get(params.riseBits, 0, 5);
    tuning.tiltOn = flag(params.riseBits, 5);
    for (int band = 0; band < 2; ++band) {
        const uint8_t bits = params.tiltBits[band];
        tuning.tilt[band] = {get(bits, 0, 5), static_cast<uint8_t>(kLeastTiltCutDb[band] + 2 * get(bits, 5, 3))};
    }
    tuning.deviationLimitDb = params.deviationLimitDb;
    tuning.fixedLeadDb = params.fixedLeadDb;
    return tuning;
}

extern "C" {

void Zelvo_AVE_InitMemDetect(AudioAveState* state)
{
    state->headGuard = state->middleGuard = state->tailGuard[0] = state->tailGuard[1] = kAveGuard;
}

// Compares the four words that Zelvo_AVE_InitMemDetect wrote. One code covers them all, so the
// caller doesn't learn which one changed.
int32_t Zelvo_AVE_MemErrDetect(const AudioAveState* state)
{
    const bool intact = state->headGuard == kAveGuard && state->middleGuard == kAveGuard &&
                        state->tailGuard[0] == kAveGuard && state->tailGuard[1] == kAveGuard;
    return intact ? kAudioAveOk : kAudioAveGuardBroken;
}

// Clears the parameters as well, so AudioAveSetParams has to come after it. The band is only
// checked for its range, not stored.
int32_t AudioAveInit(AudioAveState* state, uint16_t rate_index, uint16_t band)
{
    if (state == nullptr) {
        return kAudioAveNoState;
    }
    if (rate_index > kRateIndex32k || band > 1) {
        return kAudioAveBadRate;
    }
    // Must come before the assignments below, or it would wipe the rate, the frame length and the
    // guards.
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    state->rateIndex = static_cast<int16_t>(rate_index);
    state->frameLen = fixed_frame::geometry(rate_index).frameLen;
    Zelvo_AVE_InitMemDetect(state);
    return kAudioAveOk;
}

// Everything is checked before the first write, so a refused set leaves the running parameters as
// they were.
int32_t AudioAveSetParams(AudioAveState* state, const AudioAveParams* params)
{
    if (state == nullptr) {
        return kAudioAveNoState;
    }
    if (params == nullptr) {
        return kAudioAveNoParams;
    }
    const AudioAveTuning tuning = unpack_ave_params(*params);
    if (const int32_t code = check(*params, tuning); code != kAudioAveOk) {
        return code;
    }
    // The packed set is kept beside the unpacked one so that AudioAveGetParams returns exactly the
    // bytes that were set.
    state->params = *params;
    state->tuning = tuning;
    // The slope is the cut per class in Q15: a cut of 10 dB complete at class 5 gives 10 * 32768 /
    // 5 = 65536, which is 2 dB for each class.
    for (int band = 0; band < 2; ++band) {
        // With class 0 the slope is never used, and this division doesn't trap.
        state->tiltSlopeDbQ15[band] = fix::divide_q(tuning.tilt[band].cutDb * 32768, tuning.tilt[band].fullClass, 0);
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
    *params = state->params;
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
    // The count never wraps to 0, which would start the ramp-in again in the middle of a call.
    // After UINT32_MAX - 1 it goes on from 1000.
    state->frames = state->frames < UINT32_MAX - 1 ? state->frames + 1 : kFramesAfterOverflow;
    const int32_t code = Zelvo_AVE_MemErrDetect(state);
    // With a broken guard the frame isn't processed, and this function leaves `out` unwritten; the
    // caller must look at the code.
    if (code == kAudioAveOk) {
        Zelvo_AVE_Process(state, common, in, out);
    }
    return code;
}

int32_t AudioAveGetRate(const AudioVoiceState* voice)
{
    return voice->rateIndex == kRateIndex32k ? int32_t{kRateIndex16k} : voice->rateIndex;
}

}  // extern "C"

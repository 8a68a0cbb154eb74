// A cheek or a finger that rubs over one microphone: a rumble that falls steeply with
// frequency, has no pitch, and that the other microphone doesn't hear. The sound is left
// alone; the AGC is told, so that it doesn't take the rumble for the talker.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

// Decides in each frame whether something rubs over one of the two microphones, and keeps the
// verdicts in two hold counters of the state. The microphones must first look incoherent in this
// frame. Then the suspected one has to carry more of the lowest rumble than the other and fall
// steeply with frequency, and its bins, scaled to their peak, have to lie near the table below.
// The counters outlast the frames that set them, until a run of voiced frames without far-end
// activity clears both.
const std::array<int16_t, 28> Zelvo_TMNR_asRubTab = {32767, 27341, 23733, 22396, 20332, 17513, 15391, 13825,
                                                     12110, 10762, 10440, 10521, 9921,  9337,  8642,  7942};

namespace {

constexpr int kFirstProfileBin = 4;
constexpr int kProfileBins = 16;
constexpr int kLastPeakBin = 31;
constexpr int32_t kFarthestProfileQ15 = 42597;  // 1.3, a sum of squares
constexpr int32_t kMostProfileRiseQ15 = q15(0.05);

constexpr TmnrBins kRumbleBins = {0, 2};  // up to 60 Hz
constexpr int32_t kEqualRumbleQ15 = qn(1.3, 15);
constexpr TmnrBins kLowTiltBins = {3, 15};    // 90...470 Hz
constexpr TmnrBins kHighTiltBins = {32, 63};  // 1...2 kHz
constexpr int kTiltShift = 12;
constexpr int32_t kFlatTiltQ15 = qn(2, 15);
constexpr TmnrBins kCoherenceBins = {15, 47};  // 0.5...1.5 kHz
constexpr int32_t kCoherentSumQ15 = qn(15, 15);
constexpr TmnrBins kPitchBins = {2, kLastPeakBin};
constexpr int32_t kMostVoicingQ15 = 4586;  // 0.14

constexpr int32_t kHoldFrames = 200;
constexpr int32_t kVoicedFramesOfTalker = 4;

using Profile = std::array<int16_t, kProfileBins>;

Profile profile_of(const int32_t* magnitudes, int first_peak_bin)
{
    const int32_t peak = *std::max_element(magnitudes + first_peak_bin, magnitudes + kLastPeakBin + 1);
    Profile profile_q15;
    for (int i = 0; i < kProfileBins; ++i) {
        profile_q15[i] = sat16(divide_q(magnitudes[kFirstProfileBin + i], peak, 15));
    }
    return profile_q15;
}

bool looks_like_friction(const Profile& profile_q15)
{
    int32_t distance_q15 = 0;
    for (int i = 0; i < kProfileBins; ++i) {
        const int16_t off_q15 = sub16(profile_q15[i], Zelvo_TMNR_asRubTab[i]);
        distance_q15 += mul_q15(off_q15, off_q15);
    }
    // Sixteen bins that are each off by 0.28 add up to 1.25 and pass; at 0.29 each they add up to
    // 1.35 and fail.
    return distance_q15 <= kFarthestProfileQ15;
}

bool never_rises(const Profile& profile_q15)
{
    const auto rises = [](int16_t here, int16_t next) { return next - here > kMostProfileRiseQ15; };
    return std::ranges::adjacent_find(profile_q15, rises) == profile_q15.end();
}

bool falls_steeply(const int32_t* magnitudes)
{
    // In a quiet room the upper sum may be next to nothing.
    const int32_t high = std::max(tmnr_sum(magnitudes, kHighTiltBins, kTiltShift), 1);
    return divide_q(tmnr_sum(magnitudes, kLowTiltBins, kTiltShift), high, 15) > kFlatTiltQ15;
}

bool rumbles_more(const int32_t* magnitudes, const int32_t* other)
{
    return divide_q(tmnr_sum(magnitudes, kRumbleBins), tmnr_sum(other, kRumbleBins), 15) > kEqualRumbleQ15;
}

bool rubs_main(const int32_t* main, const int32_t* second)
{
    // The peak search starts one bin below the profile here, so a strong bin 3 shrinks the whole
    // profile. With bins shaped just like the table, a bin 3 twice as strong as bin 4 gives a
    // distance of 1.13 and passes; three times as strong gives 2.0 and fails.
    return rumbles_more(main, second) && falls_steeply(main) &&
           looks_like_friction(profile_of(main, kFirstProfileBin - 1));
}

bool rubs_second(const int32_t* main, const int32_t* second)
{
    if (!rumbles_more(second, main) || !falls_steeply(second)) {
        return false;
    }
    const Profile profile_q15 = profile_of(second, kFirstProfileBin);
    return looks_like_friction(profile_q15) && never_rises(profile_q15);
}

void hold(int32_t& frames, bool found)
{
    // One hit lasts 200 frames, its own included, and a new hit starts the count afresh.
    frames = found ? kHoldFrames : std::max(frames - 1, 0);
}

}  // namespace

void TMNR_DetMicFriction(AudioTmnrState* state, const int32_t* main, const int32_t* second, const int16_t* harmonics,
                         int16_t far_end_active)
{
    TmnrFriction& friction = state->friction;
    const int32_t voicing_q15 = state->pitch.voicingQ15;
    const bool incoherent = tmnr_sum(state->perBin.coherenceQ15, kCoherenceBins) < kCoherentSumQ15;
    // Asked only for the main microphone: a near talker is louder there too, so the level alone
    // can't tell a voice from a rub.
    const bool unpitched = voicing_q15 <= kMostVoicingQ15 && tmnr_sum(harmonics, kPitchBins) == 0;
    hold(friction.mainHoldFrames, incoherent && unpitched && rubs_main(main, second));
    hold(friction.secondHoldFrames, incoherent && rubs_second(main, second));

    friction.voicedFrames = voicing_q15 > kTmnrVoicedQ15 ? add32(friction.voicedFrames, 1) : 0;
    // From the fifth voiced frame in a row. This comes after both holds, so it also wipes a hit of
    // the same frame.
    if (far_end_active == 0 && friction.voicedFrames > kVoicedFramesOfTalker) {
        friction.mainHoldFrames = friction.secondHoldFrames = 0;
    }
}

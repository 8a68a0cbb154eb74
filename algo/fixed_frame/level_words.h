// What the stages from the AGC to the limiter tell each other through the frame record.
#pragma once

#include <cstdint>

#include "algo/fixed_frame/common_state.h"

// That the way from a spectrum back to time adds to a block's samples.
constexpr int kBlockFractionBits = 5;

// What the uplink's AGC makes of the talker.
enum AudioTalkerKind : int32_t { kTalkerNormal = 0, kTalkerWhispers = 1, kTalkerSoft = 2 };

inline int32_t talker_kind(const AudioCommonState& common)
{
    return static_cast<int16_t>(common.agcGainWord);
}

// ---- The loudspeaker whose turn it is ----

// 0 for the main one, 1 for the second.
inline int speaker_of(const AudioCommonState& common)
{
    return common.dnGainWord != 0 ? 1 : 0;
}

// The peak that its limiter is to expect in the next frame.
inline AudioCommonFrameLevel& speakers_next_level(AudioCommonState& common)
{
    return speaker_of(common) == 0 ? common.dnFrameLvl : common.limWords.secondFrameLvl;
}

// Not 0: its limiter wants that peak taken from an envelope.
inline int32_t& speakers_peak_detect(AudioCommonState& common)
{
    return speaker_of(common) == 0 ? common.limWords.dnPeakDetect : common.limWords.secondPeakDetect;
}

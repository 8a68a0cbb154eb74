// The equaliser's state and stages, for its own files.
#pragma once

#include <array>
#include <cstdint>

#include "algo/chain_fixed/eq/bins.h"
#include "algo/chain_fixed/eq/eq_frame.h"
#include "algo/fixed_frame/common_state.h"

namespace fixed_eq {

constexpr int kOctaves = 6;
constexpr int kWhisperBins = 260;

struct DynamicEq {
    AudioDynamicEqTuning tuning;
    int16_t octaves;
    int16_t correctionsDbQ11[kOctaves];
    int32_t levelsDbQ11[kAudioEqTargets];  // re the mean of the octaves

    bool voiced;
    bool redesign;
    int32_t pitchBinsQ5;  // mean distance of the harmonics
    int32_t referencePitchBins;
    int32_t voicedFrames;
    int32_t unvoicedFrames;
    int32_t otherPitchFrames;

    // Octaves moved with the pitch; nothing reads them.
    int16_t firstBins[kOctaves];
    int16_t binCounts[kOctaves];
    int32_t edgesHz[kOctaves];
};

struct WhisperEq {
    AudioWhisperEqTuning tuning;
    int32_t tiltQ12;
    int32_t designedTiltQ12;  // the response holds this tilt and nothing else; 0 when it doesn't
    int16_t flatteningQ12[kWhisperBins];
};

// out = slope * level + intercept, from `above` up. Levels are quarters of a dB.
struct CurveSegment {
    int32_t above;
    int32_t slopeQ12;
    int32_t interceptQ12;
};

struct Region {
    AudioEqRegionTuning tuning;
    uint16_t upperBin;  // may lie beyond the spectrum
    int32_t threshold;  // magnitude from which a bin is compressed
    CurveSegment segments[3];
};

using Regions = std::array<Region, kAudioEqRegions>;

struct LevelEq {
    AudioLevelEqParams params;
    Regions regions;
    int32_t holdFrames;
    int16_t activity;  // the noise reducer's word of this frame
    int32_t gainsQ24[kMaxBins];
};

}  // namespace fixed_eq

// What grows with the rate lies behind this record: see Arrays.
struct AudioEqFirState {
    uint32_t headGuard;
    int32_t rateIndex;
    int32_t rateHz;
    int32_t frameLen;
    int32_t fftLen;
    int32_t bins;
    int32_t bands;
    int32_t blockLen;  // samples of a block that aren't 0

    int8_t gainsDb[kAudioEqBands + kAudioEqHighBands];
    int8_t extensionMs;  // how far the response may ring before and after a block
    int32_t extension;   // the same in samples
    bool tonesPass;
    int32_t rangeLowHz;
    int32_t rangeHighHz;
    int8_t rangeGainDb;
    uint8_t compensationFir;
    uint8_t compensationBiquads;
    int32_t staticQ;
    int32_t compensationQ;

    // How the overlap histories were written.
    int32_t historyFractionBits;
    int32_t historyExtension;

    fixed_eq::DynamicEq dynamic;
    fixed_eq::WhisperEq whisper;
    fixed_eq::LevelEq level;
    uint32_t guard;
};

namespace fixed_eq {

// The arrays behind the record.
struct Arrays {
    int16_t* staticResponse;
    int16_t* adaptiveResponseQ13;  // of the dynamic or the whisper EQ
    int16_t* compensationResponse;
    // What the blocks before this one still add, from this frame's start on. With a frame L and the
    // uplink's extension G they hold 2L + 2G, L + 2G and 2G words, one after the other.
    int32_t* history1;
    int32_t* history2;
    int32_t* history3;
};

constexpr int samples_in_ms(int frame_len)
{
    return frame_len / 10;
}

// With one entry that pads it to whole words.
constexpr int response_entries(int bins)
{
    return bins + 1;
}

constexpr int history_words(int frame_len)
{
    return 3 * frame_len + 6 * samples_in_ms(frame_len);
}

constexpr bool fits(int rate_index)
{
    const int bins = (128 << rate_index) + 1;
    return sizeof(AudioEqFirState) + 3 * response_entries(bins) * sizeof(int16_t) +
               history_words(80 << rate_index) * sizeof(int32_t) + sizeof(kGuardWord) <=
           kAudioEqFirStateBytes[rate_index];
}
static_assert(fits(kRateIndex8k) && fits(kRateIndex16k) && fits(kRateIndex32k));

inline Arrays arrays_of(AudioEqFirState& s)
{
    const int entries = response_entries(s.bins);
    const int edges = 2 * samples_in_ms(s.frameLen);
    auto* const responses = reinterpret_cast<int16_t*>(&s + 1);
    auto* const history1 = reinterpret_cast<int32_t*>(responses + 3 * entries);
    int32_t* const history2 = history1 + 2 * s.frameLen + edges;
    return {responses, responses + entries, responses + 2 * entries, history1, history2, history2 + s.frameLen + edges};
}

// What the two stages refuse of a record. The level-dependent EQ's regions depend on the rate.
int32_t check_dynamic_eq(const AudioDynamicEqTuning& tuning);
int32_t check_level_eq(const AudioLevelEqTuning& tuning, const AudioEqFirState& s);

// Brings the histories to the form of the block that is about to be added.
void adapt_histories(AudioEqFirState& s, int fraction_bits, int extension, bool downlink);

inline bool whisper_eq_is_on(const WhisperEq& whisper)
{
    return whisper.tuning.tiltDb != 0 || whisper.tuning.flatten;
}

}  // namespace fixed_eq

// A stage keeps `*exponent` true to what it does to the spectrum. `work` holds 2N + 262 words.
extern "C" {

// Upper edges in Hz, first bins and bin counts of the dynamic EQ's octaves.
extern TALKWELL_API const std::array<int32_t, 5> Zelvo_DEQ_BAND_Freq_8K;
extern TALKWELL_API const std::array<int16_t, 5> Zelvo_DEQ_BAND_START_8k, Zelvo_DEQ_BAND_LEN_8K;
extern TALKWELL_API const std::array<int32_t, 6> Zelvo_DEQ_BAND_Freq_16K;
extern TALKWELL_API const std::array<int16_t, 6> Zelvo_DEQ_BAND_START_16K, Zelvo_DEQ_BAND_LEN_16K;
// Magnitudes in steps of 3 dB, from which the bins of the uplink and of the downlink are compressed.
extern TALKWELL_API const std::array<int32_t, 16> Zelvo_AEQ_exp_r7, Zelvo_AEQ_exp_r10;

// Designs the static response, and makes the adaptive one flat.
TALKWELL_API int32_t Zelvo_EQ_FIR_Init_Coe(AudioEqFirState* state, int32_t* work);
// The gains that the noise-adaptive volume and the de-esser (may be null) asked for in the last frame.
TALKWELL_API int32_t Zelvo_EQ_Gain_Apply(int32_t* spectrum, int32_t* exponent, AudioEqFirState* state,
                                         const AudioCommonSubbandRmsState* subbands, const AudioDeesserState* deesser,
                                         int32_t* work);
// The uplink's overlap-add, `extension` samples late.
TALKWELL_API void Zelvo_EQ_FIR_Win_3Frame(const int32_t* block, int32_t* out, int32_t fraction_bits, int32_t extension,
                                          AudioEqFirState* state);

// The dynamic and the whisper EQ. GetParams also writes the compensation switches.
TALKWELL_API int32_t Zelvo_DEQ_SetParams(AudioEqFirState* state, const AudioEqFirParams* params);
TALKWELL_API int32_t Zelvo_DEQ_GetParams(const AudioEqFirState* state, AudioEqFirParams* params);
TALKWELL_API int32_t Zelvo_DEQ_Apply(int32_t* spectrum, int32_t* exponent, AudioEqFirState* state,
                                     const AudioCommonState* common, int32_t* work);
TALKWELL_API void Zelvo_DEQwisper_Apply(int32_t* spectrum, int32_t* exponent, AudioEqFirState* state,
                                        const AudioCommonState* common, int32_t* work);
TALKWELL_API int32_t Zelvo_DEQ_Pitch_Trace(AudioEqFirState* state, const AudioCommonState* common);

// The level-dependent EQ.
TALKWELL_API int32_t Zelvo_AEQ_SetParams(AudioEqFirState* state, int32_t direction, const AudioEqFirParams* params);
TALKWELL_API int32_t Zelvo_AEQ_GetParams(const AudioEqFirState* state, AudioEqFirParams* params);
TALKWELL_API int32_t Zelvo_AEQ_Apply(int32_t* spectrum, const int32_t* exponent, AudioEqFirState* state, int32_t* work);
// The root of a region's gain, Q24. Sets `*active` to 1 when the level lies above the curve's floor.
TALKWELL_API int32_t Zelvo_AEQ_Gain_Calc_LogDomain(int32_t level_quarter_db, int32_t region, int32_t* active,
                                                   const AudioEqFirState* state);

// ---- For hosts: nothing in the library calls these ----

// Moves the dynamic EQ's octaves so that the second one begins at the second harmonic.
TALKWELL_API int32_t Zelvo_DEQ_Dynanic_BandRange(AudioEqFirState* state);
// What SetParams would refuse of the level-dependent EQ's regions that the state holds.
TALKWELL_API int32_t Zelvo_AEQ_CheckParams(const AudioEqFirState* state);

}  // extern "C"

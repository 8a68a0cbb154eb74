// TMNR's parameter block: its bits, its checks, and what its steps stand for.
#include <algorithm>

#include "algo/common/bit_fields.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/rules.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

// The record's layout, for both directions: calls visit(field, place) for each field.
template <typename Tuning, typename Visit>
void for_each_field(Tuning& t, Visit visit)
{
    // A place is the byte, the lowest bit in it and the number of bits. Two fields may share a
    // byte: 0xB6 in byte 5 gives 110 to the first and 10110 to the second. Places must not
    // overlap, or packing would overwrite a neighbour.
    visit(t.features, {0, 0, 16});
    visit(t.halfMicDistanceMm, {2, 0, 8});
    visit(t.gainFloorDb, {3, 0, 8});
    visit(t.harmonicFactorStep, {4, 0, 8});
    visit(t.frameGainTargetStep, {5, 0, 3});
    visit(t.enhancementWeightStep, {5, 3, 5});
    visit(t.presenceSnrStep, {6, 0, 4});
    visit(t.harmonicThresholdStep, {6, 4, 4});
    visit(t.pitchKeepingStep, {7, 0, 8});
    visit(t.noiseKeepStep, {8, 0, 8});
    visit(t.biasKeepStep, {9, 0, 8});
    visit(t.speechAlphaStep, {10, 0, 8});
    visit(t.pauseAlphaStep, {11, 0, 8});
    visit(t.gainRuleWeightStep, {12, 0, 8});
    visit(t.beamLowerStep, {13, 0, 4});
    visit(t.beamUpperStep, {13, 4, 4});
    visit(t.biasCapStep, {14, 0, 8});
    visit(t.uncertaintyResetStep, {15, 0, 8});
    visit(t.highBandWeightAddend, {16, 0, 4});
    visit(t.highBandRiseStep, {16, 4, 4});
    visit(t.highBandFloorStep, {17, 0, 8});
    visit(t.quietLevelStep, {18, 0, 4});
    visit(t.enhancementKeep, {18, 4, 4});
    visit(t.spare, {19, 0, 8});
    // Bits 4 to 7 of this byte, and of byte 26, belong to no field, so unpacking and packing again
    // clears them.
    visit(t.burstRiseDb, {20, 0, 4});
    visit(t.windRegionStep, {21, 0, 4});
    visit(t.windRiseStep, {21, 4, 4});
    // Sixteen bits with the low byte first: 0x34, 0x12 reads as 0x1234.
    visit(t.secondFloorQ8, {22, 0, 16});
    visit(t.bypassHoldFrames, {24, 0, 8});
    visit(t.gainSumWeight, {25, 0, 4});
    visit(t.levelRatioWeight, {25, 4, 4});
    visit(t.beamNarrowing, {26, 0, 4});
    visit(t.sceneReferenceStep, {27, 0, 4});
    visit(t.sceneNoiseInputStep, {27, 4, 2});
    visit(t.sceneBeamMode, {27, 6, 2});
}

// The beam's edges as sines in Q15. They stay in 32 bits so that the checks can compare an edge
// minus the narrowing with kMin16 before anything is clamped.
struct Beam {
    int32_t lowerQ15;
    int32_t upperQ15;
    int32_t narrowingQ15;
};

// Shared by the checks and the settings, so that both judge the same edges. Each step moves an
// edge inwards from the full range: lower step 3 gives -32768 + 9828 = -22940, upper step 2 gives
// 32767 - 6552 = 26215.
Beam beam_of(const TmnrTuning& tuning)
{
    constexpr int32_t kTenthQ15 = 3276;
    // Rounded down, so that 15 steps make 32760 and still fit into 16 bits.
    constexpr int32_t kFifteenthQ15 = 2184;
    return {kMin16 + tuning.beamLowerStep * kTenthQ15, kMax16 - tuning.beamUpperStep * kTenthQ15,
            tuning.beamNarrowing * kFifteenthQ15};
}

}  // namespace

TmnrTuning tmnr_unpack_params(const AudioTmnrParams& params)
{
    TmnrTuning tuning{};
    // The field's own type goes to the reader, because the place does not tell signed from
    // unsigned: the nibble 0xC becomes -4 for windRiseStep, while 0xF stays 15 for quietLevelStep.
    for_each_field(tuning, [&]<typename Field>(Field& field, bit_field::Place place) {
        field = bit_field::read<Field>(params.packed, place);
    });
    return tuning;
}

AudioTmnrParams tmnr_pack_params(const TmnrTuning& tuning)
{
    // Starts from zero, so bits outside the layout come out as 0.
    AudioTmnrParams params{};
    for_each_field(tuning, [&](int field, bit_field::Place place) { bit_field::write(params.packed, place, field); });
    return params;
}

// Expects steps that AudioTmnrCheckParams accepts. The 32-bit sums are not clamped:
// speechAlphaStep 8 gives 2144799293, and 9 would already pass the largest int32_t.
TmnrSettings tmnr_settings_of(const TmnrTuning& t)
{
    const Beam beam = beam_of(t);
    // Most values are a base, which step 0 stands for, plus a fixed amount for each step:
    // noiseKeepStep -64 gives 21299 - 20992 = 307.
    return {
        .features = t.features,
        .micDistanceMm = sat16(2 * t.halfMicDistanceMm),
        .scene = {.gainFloorQ15 = sat16(AudioCommonDb2Amp(t.gainFloorDb, 1)),
                  .harmonicWeightQ13 = sat16(8192 + 820 * t.enhancementWeightStep),
                  .harmonicSmoothingQ15 = sat16(1966 * t.enhancementKeep)},
        .harmonicFactorQ8 = sat16(362 + 4 * t.harmonicFactorStep),
        .frameGainTargetQ15 = sat16(10000 + 1638 * t.frameGainTargetStep),
        .harmonicThresholdQ15 = sat16(14746 + 164 * t.harmonicThresholdStep),
        .presence = presence_prior(15 + t.presenceSnrStep),
        .pitchPeakQ16 = sat16(11796 + 328 * t.pitchKeepingStep),
        .noiseKeepQ15 = sat16(21299 + 328 * t.noiseKeepStep),
        .biasKeepQ15 = sat16(29491 + 256 * t.biasKeepStep),
        .speechAlphaQ31 = 2018634629 + 15770583 * t.speechAlphaStep,
        .pauseAlphaQ31 = 2136746230 + 8346665 * t.pauseAlphaStep,
        .ruleWeightQ15 = sat16(16384 + 128 * t.gainRuleWeightStep),
        .beamUpperQ15 = sat16(beam.upperQ15),
        .beamLowerQ15 = sat16(beam.lowerQ15),
        .biasCapQ13 = 18318 + 320 * t.biasCapStep,
        .uncertaintyResetQ31 = 107374182 + 21474836 * t.uncertaintyResetStep,
        .highBandWeightAddendQ15 = t.highBandWeightAddend,
        .highBandRiseDb = static_cast<int8_t>(2 * t.highBandRiseStep),
        .highBandFloorOffsetQ15 = sat16(2022 - 64 * t.highBandFloorStep),
        .quietLevel = AudioCommonDb2Amp(sat16(42 + 2 * t.quietLevelStep), 0) >> 7,
        .burstRiseDbQ15 = t.burstRiseDb * db_q15(1),
        .windRegionType = sat16(4 + t.windRegionStep),
        .windRiseDbQ15 = (5 + t.windRiseStep) * db_q15(1),
        .secondFloorQ8 = t.secondFloorQ8,
        .bypassHoldFrames = t.bypassHoldFrames,
        .gainSumWeight = t.gainSumWeight,
        .levelRatioWeight = t.levelRatioWeight,
        .beamNarrowingQ15 = sat16(beam.narrowingQ15),
        .sceneBeamMode = t.sceneBeamMode,
        .sceneNoiseInputQ15 = sat16(kMax16 - 1638 * t.sceneNoiseInputStep),
        .sceneReferenceQ15 = sat16(kMax16 - 1638 * t.sceneReferenceStep),
    };
}

// Checks the steps themselves, before any of them is turned into a setting, and changes nothing.
int32_t AudioTmnrCheckParams(const AudioTmnrParams* params, int16_t rate_flag)
{
    if (params == nullptr) {
        return kTmnrNoArgument;
    }
    const TmnrTuning t = tmnr_unpack_params(*params);
    const Beam beam = beam_of(t);
    // The order counts: with several faults the topmost one is reported. Several limits keep the
    // derived setting in range. uncertaintyResetStep -5 leaves 2 and 95 gives 2147483602, just
    // below the int32_t limit; noiseKeepStep 34 gives 32451, while 35 would pass 32767. The
    // narrowing must fit twice, between the edges and between the lower edge and kMin16, so with
    // beamLowerStep 0 only a narrowing of 0 passes.
    return first_failure({
        {outside(rate_flag, 0, 1), kTmnrBadRateFlag},
        {t.harmonicFactorStep < -53, kTmnrHarmonicFactorOutOfRange},
        {t.enhancementWeightStep < -10, kTmnrEnhancementWeightOutOfRange},
        {outside(t.noiseKeepStep, -64, 34), kTmnrNoiseKeepOutOfRange},
        {outside(t.biasKeepStep, -90, 10), kTmnrBiasKeepOutOfRange},
        {t.pauseAlphaStep > 1, kTmnrPauseAlphaOutOfRange},
        {outside(t.speechAlphaStep, -127, 8), kTmnrSpeechAlphaOutOfRange},
        {outside(t.pitchKeepingStep, -35, 62), kTmnrPitchKeepingOutOfRange},
        {beam.upperQ15 <= beam.lowerQ15, kTmnrBeamClosed},
        {beam.upperQ15 - beam.narrowingQ15 < beam.lowerQ15 || beam.lowerQ15 - beam.narrowingQ15 < kMin16,
         kTmnrBeamNarrowingOutOfRange},
        {t.biasCapStep < -57, kTmnrBiasCapOutOfRange},
        {outside(t.uncertaintyResetStep, -5, 95) || outside(t.spare, -19, 79), kTmnrUncertaintyOrSpareOutOfRange},
        {t.highBandFloorStep > 31, kTmnrHighBandFloorOutOfRange},
        {t.windRiseStep < -4 || t.windRegionStep < -4, kTmnrWindOutOfRange},
    });
}

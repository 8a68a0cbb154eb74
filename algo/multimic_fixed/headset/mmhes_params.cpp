// MMHES's parameters in their three forms: packed, by name, and as the stages use them.
#include "algo/common/bit_fields.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/rules.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;

namespace {

// A setting that is `first` at step 0.
template <typename Setting>
struct Steps {
    int32_t first;
    int32_t step;

    // Linear in the index: speechKeepStep -37 gives 2136746230 - 37 * 8346665 = 1827919625, which
    // is 0.8512 in Q31. The sum is made in 32 bits and then narrowed to the setting's type, so the
    // index must be checked beforehand.
    constexpr Setting at(int index) const { return static_cast<Setting>(first + step * index); }
    template <typename Index>
    constexpr void find(Setting setting, Index& index) const
    {
        // The inverse of at(), exact for values that at() made. The division drops the fraction,
        // so a value between two steps goes to the one nearer to first: 0.85 lies at -37.3 and is
        // read back as -37.
        index = static_cast<Index>((setting - first) / step);
    }
};

// Step 1 gives 2145092895, just below the 2147483647 that 32 bits hold, and step 2 would overflow.
// Hence the upper limit of 1 in check() for the three settings that use this scale.
constexpr Steps<int32_t> kKeepQ31 = {2136746230, 8346665};         // 0.995, 0.003887
// The ends of the checked range fit closely: step -5 gives 2, just above zero, and step 95 gives
// 2147483602, just below the greatest int32_t.
constexpr Steps<int32_t> kUncertaintyQ31 = {107374182, 21474836};  // 0.05, 0.01
// The step is negative, so a higher step means a lower floor: step 6 gives 1638, or 0.05. Step 31
// still gives 38, but 32 would fall below zero, which is where check() stops upperFloorStep.
constexpr Steps<int16_t> kFloorQ15 = {2022, -64};
constexpr Steps<int16_t> kLoudNoiseDbQ1 = {20, 8};

constexpr int kUsualPresenceSnrDb = 15;
constexpr int kLevelSpanDb = 16;
constexpr int kModeByte = 27;
constexpr uint8_t kReservedModeBit = 0x80;

// The record's layout, for both directions: calls visit(field, place) for each field.
template <typename Tuning, typename Visit>
void for_each_field(Tuning& t, Visit visit)
{
    // A place is the byte, the lowest bit in it and the number of bits. Packing and unpacking both
    // use this list, so a changed place gives a new meaning to blocks that callers have already
    // packed.
    visit(t.thirdSlotOn, {0, 0, 1});
    visit(t.windOn, {0, 1, 1});
    visit(t.calibrationOn, {0, 2, 1});
    visit(t.gainFloorDb, {1, 0, 8});
    visit(t.harmonicContrastStep, {2, 0, 8});
    visit(t.presenceSnrStep, {3, 0, 4});
    visit(t.voicingStep, {3, 4, 4});
    visit(t.spare, {4, 0, 8});
    visit(t.windLoudnessStep, {5, 0, 4});
    visit(t.windRiseStep, {5, 4, 4});
    visit(t.mostBandRatioQ4, {6, 0, 8});
    visit(t.leastBandRatioQ8, {7, 0, 8});
    visit(t.disagreeingBands, {8, 0, 4});
    visit(t.oddBands, {8, 4, 4});
    visit(t.mostUpperRatio, {9, 0, 8});
    visit(t.leastMagnitudeSum, {10, 0, 8});
    visit(t.oddFramesBy32, {11, 0, 8});
    visit(t.calibrationScaleQ6, {12, 0, 8});
    visit(t.singleMargin, {13, 0, 8});
    visit(t.singleFrames, {14, 0, 8});
    visit(t.uncertaintyStep, {15, 0, 8});
    visit(t.referenceKeepStep, {16, 0, 8});
    visit(t.quietNoiseBy4Db, {17, 0, 4});
    visit(t.loudNoiseStep, {17, 4, 4});
    visit(t.upperWeightAddend, {18, 0, 4});
    visit(t.upperRiseBy2Db, {18, 4, 4});
    visit(t.halfNoiseLevelDb, {19, 0, 8});
    visit(t.fullNoiseLevelDb, {20, 0, 8});
    visit(t.speechKeepStep, {21, 0, 8});
    visit(t.pauseKeepStep, {22, 0, 8});
    visit(t.ruleWeightStep, {23, 0, 8});
    visit(t.priorFloorStep, {24, 0, 8});
    visit(t.pitchPeakStep, {25, 0, 8});
    visit(t.upperFloorStep, {26, 0, 8});
    // Five bits hold 0 to 31, more than the 5 to 25 allowed, so check() has to test the range. The
    // wait takes the next two bits, and the top bit belongs to no field.
    visit(t.quietSnrDb, {kModeByte, 0, 5});
    visit(t.quietWait, {kModeByte, 5, 2});
}

// Calls visit(field, setting, steps) for all but the gain floor and the presence SNR, which are in dB.
template <typename Tuning, typename Settings, typename Visit>
void for_each_setting(Tuning& t, Settings& s, Visit visit)
{
    using Short = Steps<int16_t>;
    using Long = Steps<int32_t>;
    constexpr Steps<bool> kSwitch = {0, 1};
    constexpr Short kSame = {0, 1};
    visit(t.speechKeepStep, s.speechKeepQ31, kKeepQ31);
    visit(t.pauseKeepStep, s.pauseKeepQ31, kKeepQ31);
    visit(t.priorFloorStep, s.priorFloorQ15, kFloorQ15);
    // The whole range of an int8_t fits: -128 gives 0, and 127 gives 32640, just below 1.0.
    visit(t.ruleWeightStep, s.ruleWeightQ15, Short{q15(0.5), 128});
    // Q16 in 16 bits ends just below 0.5. The checked steps, -35 to 62, stay between about 0.005
    // and 0.49.
    visit(t.pitchPeakStep, s.pitchPeakQ16, Short{qn(0.18, 16), qn(0.005, 16)});
    // Kept as half the number given: 72 becomes 36 in Q16, and 88 becomes 44.
    visit(t.halfNoiseLevelDb, s.halfNoiseLevelQ16, Long{0, qn(0.5, 16)});
    visit(t.fullNoiseLevelDb, s.fullNoiseLevelQ16, Long{0, qn(0.5, 16)});
    visit(t.harmonicContrastStep, s.harmonicContrastQ8, Short{qn(1.414, 8), 4});
    visit(t.voicingStep, s.voicingThresholdQ15, Short{q15(0.45), q15(0.005)});
    visit(t.uncertaintyStep, s.uncertaintyQ31, kUncertaintyQ31);
    visit(t.referenceKeepStep, s.referenceKeepQ31, kKeepQ31);
    visit(t.singleMargin, s.singleMarginQ11, Long{0, qn(1, 11)});
    visit(t.singleFrames, s.singleFrames, kSame);
    visit(t.thirdSlotOn, s.thirdSlotOn, kSwitch);
    visit(t.calibrationOn, s.calibrationOn, kSwitch);
    visit(t.calibrationScaleQ6, s.calibrationScaleQ6, kSame);
    visit(t.leastBandRatioQ8, s.leastBandRatioQ8, kSame);
    visit(t.mostBandRatioQ4, s.mostBandRatioQ4, kSame);
    visit(t.oddBands, s.oddBands, kSame);
    visit(t.oddFramesBy32, s.oddFrames, Short{0, 32});
    visit(t.disagreeingBands, s.disagreeingBands, kSame);
    visit(t.mostUpperRatio, s.mostUpperRatioQ6, Short{0, qn(1, 6)});
    visit(t.leastMagnitudeSum, s.leastMagnitudeSum, Long{0, 2048});
    visit(t.quietNoiseBy4Db, s.quietNoiseDbQ1, Short{0, qn(4, 1)});
    visit(t.quietSnrDb, s.quietSnrDbQ1, Short{0, qn(1, 1)});
    visit(t.quietWait, s.quietWait, kSame);
    visit(t.loudNoiseStep, s.loudNoiseDbQ1, kLoudNoiseDbQ1);
    visit(t.windOn, s.windOn, kSwitch);
    // The lowest step that check() lets through, -4, still leaves a rise of 1 dB.
    visit(t.windRiseStep, s.windRiseDbQ15, Long{db_q15(5), db_q15(1)});
    // Step -4 gives type 0, so the check keeps the type from becoming negative.
    visit(t.windLoudnessStep, s.windLoudnessType, Short{4, 1});
    visit(t.upperFloorStep, s.upperFloorOffsetQ15, kFloorQ15);
    visit(t.upperWeightAddend, s.upperWeightAddendQ15, kSame);
    visit(t.upperRiseBy2Db, s.upperRiseDb, Steps<int8_t>{0, 2});
    visit(t.spare, s.spare, Steps<uint8_t>{0, 1});
}

int presence_snr_db(const MmhesSettings& settings)
{
    const int32_t share_q15 = settings.presence.shareQ31 >> 16;
    return shr_round32(AudioCommon10log10(divide_q(share_q15, kOneQ15 - share_q15, 15)), 15);
}

}  // namespace

AudioMmhesParams mmhes_pack_params(const MmhesTuning& tuning)
{
    AudioMmhesParams params{};
    // The block starts as zeros, so bits without a field, the reserved one among them, stay 0.
    for_each_field(tuning, [&](int field, bit_field::Place place) { bit_field::write(params.packed, place, field); });
    return params;
}

MmhesTuning mmhes_unpack_params(const AudioMmhesParams& params)
{
    MmhesTuning tuning;
    // The field's own type is handed to the reader, as signed and unsigned fields share this list.
    for_each_field(tuning, [&]<typename Field>(Field& field, bit_field::Place place) {
        field = bit_field::read<Field>(params.packed, place);
    });
    return tuning;
}

namespace mmhes {

int32_t check(const AudioMmhesParams& params)
{
    // Most tests look at the unpacked values, but the reserved bit has no field and is taken from
    // the raw byte. Fields of four bits need no test at an end that their width already sets: a
    // wind step can't exceed 7.
    const MmhesTuning t = mmhes_unpack_params(params);
    return first_failure({
        {t.harmonicContrastStep < -53, kMmhesHarmonicContrastOutOfRange},
        {t.pauseKeepStep > 1, kMmhesPauseKeepOutOfRange},
        {t.speechKeepStep > 1, kMmhesSpeechKeepOutOfRange},
        {t.referenceKeepStep > 1, kMmhesReferenceKeepOutOfRange},
        {outside(t.pitchPeakStep, -35, 62), kMmhesPitchPeakOutOfRange},
        {outside(t.uncertaintyStep, -5, 95), kMmhesUncertaintyOutOfRange},
        {t.upperFloorStep > 31, kMmhesUpperFloorOutOfRange},
        {t.windRiseStep < -4 || t.windLoudnessStep < -4, kMmhesWindStepOutOfRange},
        {t.fullNoiseLevelDb - t.halfNoiseLevelDb != kLevelSpanDb, kMmhesLevelsNot16DbApart},
        {t.calibrationScaleQ6 > 128, kMmhesCalibrationScaleOutOfRange},
        {outside(t.quietSnrDb, 5, 25) || (params.packed[kModeByte] & kReservedModeBit) != 0, kMmhesQuietSnrOutOfRange},
    });
}

MmhesSettings settings_of(const MmhesTuning& tuning)
{
    MmhesSettings settings{};
    for_each_setting(tuning, settings, [](int field, auto& setting, auto steps) { setting = steps.at(field); });
    // A floor of 0 dB is 1.0, one more than Q15 holds in 16 bits, so it is saturated.
    settings.gainFloorQ15 = sat16(AudioCommonDb2Amp(tuning.gainFloorDb, 1));
    settings.presence = presence_prior(kUsualPresenceSnrDb + tuning.presenceSnrStep);
    // The last two steps wrap: any noise is loud then.
    settings.loudNoiseDbQ1 = static_cast<int8_t>(settings.loudNoiseDbQ1);
    return settings;
}

// Undoes settings_of. Settings that lie between steps, as some of default_settings do, come back
// as a neighbouring step, so reading the parameters after AudioMmhesInit and setting them again
// shifts these slightly.
MmhesTuning tuning_of(const MmhesSettings& settings)
{
    MmhesTuning tuning;
    for_each_setting(tuning, settings, [](auto& field, auto setting, auto steps) { steps.find(setting, field); });
    tuning.gainFloorDb = static_cast<uint8_t>(-AudioCommonAmp2Db(settings.gainFloorQ15, 15));
    tuning.presenceSnrStep = static_cast<int8_t>(presence_snr_db(settings) - kUsualPresenceSnrDb);
    // Has to follow the walk, which misreads a wrapped value. Step 14 gives 20 + 14 * 8 = 132,
    // stored as -124; seen as unsigned it is 132 again, and (132 - 20) / 8 is 14.
    kLoudNoiseDbQ1.find(static_cast<uint8_t>(settings.loudNoiseDbQ1), tuning.loudNoiseStep);
    return tuning;
}

// MmhesTuning's, without a floor, and with the round values that lie between its steps.
MmhesSettings default_settings()
{
    MmhesSettings settings = settings_of({});
    // With a floor of 0 the floor sets no lower limit to the gains until parameters are set.
    settings.gainFloorQ15 = 0;
    settings.speechKeepQ31 = q31(0.85);
    settings.pauseKeepQ31 = q31(0.94);
    // Lies at step -3.86 and is therefore read back as -3, although MmhesTuning starts with -4.
    settings.referenceKeepQ31 = q31(0.98);
    // Falls between 97 and 98 times 2048, and is read back as 97.
    settings.leastMagnitudeSum = 200000;
    // 30 dB is 60 in half dB. One step is 8 of these, so it is read back as step 7, or 28 dB.
    settings.quietNoiseDbQ1 = qn(30, 1);
    return settings;
}

}  // namespace mmhes

// MMHES's parameters in their three forms: packed, by name, and as the stages use them.

#include "algo/common/bit_fields.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;

namespace {

// A setting that is `first` at step 0.
template <typename Setting>
struct Steps {
    int32_t first;
    int32_t step;

    constexpr Setting at(int index) const { return static_cast<Setting>(first + step * index); }
    template <typename Index>
    constexpr void find(Setting setting, Index& index) const
    {
        index = static_cast<Index>((setting - first) / step);
    }
};

constexpr Steps<int32_t> kKeepQ31 = {2136746230, 8346665};         // 0.995, 0.003887
constexpr Steps<int32_t> kUncertaintyQ31 = {107374182, 21474836};  // 0.05, 0.01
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
    visit(t.speechKeepStep, s.speech_keep_q31, kKeepQ31);
    visit(t.pauseKeepStep, s.pause_keep_q31, kKeepQ31);
    visit(t.priorFloorStep, s.prior_floor_q15, kFloorQ15);
    visit(t.ruleWeightStep, s.rule_weight_q15, Short{q15(0.5), 128});
    visit(t.pitchPeakStep, s.pitch_peak_q16, Short{qn(0.18, 16), qn(0.005, 16)});
    visit(t.halfNoiseLevelDb, s.half_noise_level_q16, Long{0, qn(0.5, 16)});
    visit(t.fullNoiseLevelDb, s.full_noise_level_q16, Long{0, qn(0.5, 16)});
    visit(t.harmonicContrastStep, s.harmonic_contrast_q8, Short{qn(1.414, 8), 4});
    visit(t.voicingStep, s.voicing_threshold_q15, Short{q15(0.45), q15(0.005)});
    visit(t.uncertaintyStep, s.uncertainty_q31, kUncertaintyQ31);
    visit(t.referenceKeepStep, s.reference_keep_q31, kKeepQ31);
    visit(t.singleMargin, s.single_margin_q11, Long{0, qn(1, 11)});
    visit(t.singleFrames, s.single_frames, kSame);
    visit(t.thirdSlotOn, s.third_slot_on, kSwitch);
    visit(t.calibrationOn, s.calibration_on, kSwitch);
    visit(t.calibrationScaleQ6, s.calibration_scale_q6, kSame);
    visit(t.leastBandRatioQ8, s.least_band_ratio_q8, kSame);
    visit(t.mostBandRatioQ4, s.most_band_ratio_q4, kSame);
    visit(t.oddBands, s.odd_bands, kSame);
    visit(t.oddFramesBy32, s.odd_frames, Short{0, 32});
    visit(t.disagreeingBands, s.disagreeing_bands, kSame);
    visit(t.mostUpperRatio, s.most_upper_ratio_q6, Short{0, qn(1, 6)});
    visit(t.leastMagnitudeSum, s.least_magnitude_sum, Long{0, 2048});
    visit(t.quietNoiseBy4Db, s.quiet_noise_db_q1, Short{0, qn(4, 1)});
    visit(t.quietSnrDb, s.quiet_snr_db_q1, Short{0, qn(1, 1)});
    visit(t.quietWait, s.quiet_wait, kSame);
    visit(t.loudNoiseStep, s.loud_noise_db_q1, kLoudNoiseDbQ1);
    visit(t.windOn, s.wind_on, kSwitch);
    visit(t.windRiseStep, s.wind_rise_db_q15, Long{db_q15(5), db_q15(1)});
    visit(t.windLoudnessStep, s.wind_loudness_type, Short{4, 1});
    visit(t.upperFloorStep, s.upper_floor_offset_q15, kFloorQ15);
    visit(t.upperWeightAddend, s.upper_weight_addend_q15, kSame);
    visit(t.upperRiseBy2Db, s.upper_rise_db, Steps<int8_t>{0, 2});
    visit(t.spare, s.spare, Steps<uint8_t>{0, 1});
}

void set_presence_snr(MmhesSettings& settings, int snr_db)
{
    const int32_t snr_q15 = AudioCommonLexp10i(snr_db * q15(0.1));
    settings.presence_share_q31 = divide_q(snr_q15, snr_q15 + kOneQ15, 31);
    settings.presence_log_q15 = AudioCommonLog((kMax32 - settings.presence_share_q31) >> 16);
}

int presence_snr_db(const MmhesSettings& settings)
{
    const int32_t share_q15 = settings.presence_share_q31 >> 16;
    return shr_round32(AudioCommon10log10(divide_q(share_q15, kOneQ15 - share_q15, 15)), 15);
}

}  // namespace

AudioMmhesParams mmhes_pack_params(const MmhesTuning& tuning)
{
    AudioMmhesParams params{};
    for_each_field(tuning, [&](int field, bit_field::Place place) { bit_field::write(params.packed, place, field); });
    return params;
}

MmhesTuning mmhes_unpack_params(const AudioMmhesParams& params)
{
    MmhesTuning tuning;
    for_each_field(tuning, [&]<typename Field>(Field& field, bit_field::Place place) {
        field = bit_field::read<Field>(params.packed, place);
    });
    return tuning;
}

namespace mmhes {

MmhesCode check(const AudioMmhesParams& params)
{
    const MmhesTuning t = mmhes_unpack_params(params);
    const struct {
        bool failed;
        MmhesCode code;
    } checks[] = {
        {t.harmonicContrastStep < -53, kMmhesHarmonicContrastOutOfRange},
        {t.pauseKeepStep > 1, kMmhesPauseKeepOutOfRange},
        {t.speechKeepStep > 1, kMmhesSpeechKeepOutOfRange},
        {t.referenceKeepStep > 1, kMmhesReferenceKeepOutOfRange},
        {t.pitchPeakStep < -35 || t.pitchPeakStep > 62, kMmhesPitchPeakOutOfRange},
        {t.uncertaintyStep < -5 || t.uncertaintyStep > 95, kMmhesUncertaintyOutOfRange},
        {t.upperFloorStep > 31, kMmhesUpperFloorOutOfRange},
        {t.windRiseStep < -4 || t.windLoudnessStep < -4, kMmhesWindStepOutOfRange},
        {t.fullNoiseLevelDb - t.halfNoiseLevelDb != kLevelSpanDb, kMmhesLevelsNot16DbApart},
        {t.calibrationScaleQ6 > 128, kMmhesCalibrationScaleOutOfRange},
        {t.quietSnrDb < 5 || t.quietSnrDb > 25 || (params.packed[kModeByte] & kReservedModeBit) != 0,
         kMmhesQuietSnrOutOfRange},
    };
    for (const auto& [failed, code] : checks) {
        if (failed) {
            return code;
        }
    }
    return kMmhesOk;
}

MmhesSettings settings_of(const MmhesTuning& tuning)
{
    MmhesSettings settings{};
    for_each_setting(tuning, settings, [](int field, auto& setting, auto steps) { setting = steps.at(field); });
    settings.gain_floor_q15 = sat16(AudioCommonDb2Amp(tuning.gainFloorDb, 1));
    set_presence_snr(settings, kUsualPresenceSnrDb + tuning.presenceSnrStep);
    // The last two steps wrap: any noise is loud then.
    settings.loud_noise_db_q1 = static_cast<int8_t>(settings.loud_noise_db_q1);
    return settings;
}

MmhesTuning tuning_of(const MmhesSettings& settings)
{
    MmhesTuning tuning;
    for_each_setting(tuning, settings, [](auto& field, auto setting, auto steps) { steps.find(setting, field); });
    tuning.gainFloorDb = static_cast<uint8_t>(-AudioCommonAmp2Db(settings.gain_floor_q15, 15));
    tuning.presenceSnrStep = static_cast<int8_t>(presence_snr_db(settings) - kUsualPresenceSnrDb);
    kLoudNoiseDbQ1.find(static_cast<uint8_t>(settings.loud_noise_db_q1), tuning.loudNoiseStep);
    return tuning;
}

// MmhesTuning's, without a floor, and with the round values that lie between its steps.
MmhesSettings default_settings()
{
    MmhesSettings settings = settings_of({});
    settings.gain_floor_q15 = 0;
    settings.speech_keep_q31 = q31(0.85);
    settings.pause_keep_q31 = q31(0.94);
    settings.reference_keep_q31 = q31(0.98);
    settings.least_magnitude_sum = 200000;
    settings.quiet_noise_db_q1 = qn(30, 1);
    return settings;
}

}  // namespace mmhes

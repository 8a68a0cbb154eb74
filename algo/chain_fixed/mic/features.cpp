// What the microphone management measures in each frame.
#include <algorithm>
#include <numeric>

#include "algo/chain_fixed/mic/mic_state.h"
#include "algo/common/counters.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/analysis.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_mc;

namespace {

// Weights of the old value in a frame.
constexpr int32_t kKeepRisingQ15 = q15(0.6);
constexpr int32_t kKeepFallingQ15 = q15(0.9);
constexpr int32_t kKeepBandsQ15 = 19660;  // 0.6
constexpr int kPeriodicityShift = 2;
constexpr int kNoiseShift = 3;

// Three levels for one signal: -60 is the lowest value the smoothed far end may take, above -50 a
// frame counts as talking, and above -40 refActive is raised as well.
constexpr int32_t kFarEndSilentDbQ15 = db_q15(-60);
constexpr int32_t kFarEndTalksDbQ15 = db_q15(-50);
constexpr int32_t kFarEndLoudDbQ15 = db_q15(-40);
constexpr int kFarEndHangFrames = 15;

constexpr int kBandWords = 64;  // 32 bins
constexpr int kBandExponent = 6;
constexpr int kEnergyShift = 11;
constexpr int32_t kEnergyNormaliser = 15360;  // the bins times the window's length
constexpr int32_t kSilenceDbQ15 = db_q15(-90);
constexpr int32_t kHighPassLossDbQ15 = db_q15(6);

constexpr int16_t kLeastPeriodicEnergy = 200;  // -53 dBFS
constexpr int32_t kVoicedQ15 = q15(0.25);
constexpr int32_t kUnvoicedQ15 = 6553;  // 0.2

// Rubbing: the second microphone's lowest bins are loud, and far louder than the first one's.
// Difference and loudness are mean magnitudes in Q8.
constexpr int kRumbleBins = 5;
constexpr int kRumbleExponent = 8;
constexpr int64_t kRubRatio = 6;
constexpr int32_t kRubDifference = 2000000;
constexpr int32_t kRubLoud = 7000000;
constexpr int32_t kMostRubCount = 10;

// Laid over the caller's buffer, so it may not outgrow kAudioMcScratchBytes. The spectrum part
// serves twice: for the scaled bands of one microphone after the other, then as work space for the
// rubbing test.
struct Scratch {
    int32_t spectrum[kBands * kBandWords];
    int16_t decimated[kLongestFrame];
};
static_assert(sizeof(Scratch) <= kAudioMcScratchBytes);

// Rises faster than it falls. From -60 dB a fresh -40 dB gives 0.6 * -60 + 0.4 * -40 = -52 dB;
// from -40 dB a fresh -60 dB gives only -42 dB.
void follow_peaks(int32_t& level, int32_t fresh)
{
    level = smooth_q15(level, fresh, fresh > level ? kKeepRisingQ15 : kKeepFallingQ15);
}

void listen_to_far_end(AudioMcState& state, AudioCommonState& common, const int16_t* far_end)
{
    // The 6 dB are added here when hpfUpSel is set and taken off in measure_bands when it is not,
    // so far end and microphones keep the same offset to each other in both settings.
    const int32_t frame_db_q15 = AudioCommonCalcRms(fixed_frame::low_band_len(common), far_end) +
                                 (common.hpfUpSel != 0 ? kHighPassLossDbQ15 : 0);
    follow_peaks(state.farEndDbQ15, frame_db_q15);
    state.farEndDbQ15 = std::max(state.farEndDbQ15, kFarEndSilentDbQ15);

    // The louder of the two lets an onset count in its first frame, while the smoothed level
    // carries the decision through short gaps.
    const int32_t louder_db_q15 = std::max(frame_db_q15, state.farEndDbQ15);
    count_by(state.farEndFrames, louder_db_q15 > kFarEndTalksDbQ15 ? 1 : -1, kFarEndHangFrames);
    common.refActive = louder_db_q15 > kFarEndLoudDbQ15 ? kMax16 : int16_t{0};
}

void measure_bands(const AudioCommonState& common, const AudioCommonMicSlot& mic, Bands& levels_db_q15, int32_t* scaled)
{
    // Brings the spectrum from its own exponent to the common one of 6, without which levels of
    // different frames and microphones could not be compared.
    AudioCommonShr32Vec(mic.spectrum, kBands * kBandWords, sub16(mic.exponent, kBandExponent), scaled);
    for (int band = 0; band < kBands; ++band) {
        levels_db_q15[band] =
            AudioMcCalcEnergy(kBandWords, scaled + band * kBandWords) - (common.hpfUpSel != 0 ? 0 : kHighPassLossDbQ15);
    }
}

int16_t measure_periodicity(int16_t* history, const int16_t* frame, int frame_len, int16_t* work)
{
    // The history holds two frames: the newer half moves to the front and the fresh frame fills
    // the back, so the periodicity is searched over 2 * frame_len samples. The lag found is not
    // used.
    std::copy_n(history + frame_len, frame_len, history);
    std::copy_n(frame, frame_len, history + frame_len);
    int32_t lag = 0;
    return static_cast<int16_t>(Mc_CalcCxx(history, frame_len, 2 * frame_len, &lag, kLeastPeriodicEnergy, 0, work));
}

void follow_positions(AudioMcState& state)
{
    for (int position = 0; position < kPositions; ++position) {
        // A position without a microphone keeps its old levels, which judge_disabled still reads
        // when it takes the loudest position.
        if (const int mic = state.micAt[position]; is_mic(mic)) {
            follow_peaks(state.lowDbQ15[position], state.rawDbQ15[mic][0]);
            follow_peaks(state.upperMidDbQ15[position], state.rawDbQ15[mic][2]);
        }
    }
}

void smooth_bands(Bands* smooth_db_q15, const Bands* raw_db_q15)
{
    for (int mic = 0; mic < kMics; ++mic) {
        for (int band = 0; band < kBands; ++band) {
            smooth_db_q15[mic][band] = smooth_q15(smooth_db_q15[mic][band], raw_db_q15[mic][band], kKeepBandsQ15);
        }
    }
}

bool something_rubs(AudioMcState& state, const AudioCommonState& common, int32_t* work)
{
    // The judge must stay first in this condition, as it also updates the rumble levels; behind
    // the device test they would stand still in other modes.
    return AudioMcMicRubJudge(&state, &common, work) == 1 && state.rumble[1] > kRubLoud &&
           (common.deviceMode == kVoiceHandset || common.deviceMode == kVoiceHandsFree);
}

int16_t mean_periodicity(AudioMcState& state, int mic)
{
    auto& history = state.periodicityHistoryQ15[mic];
    std::shift_left(std::begin(history), std::end(history), 1);
    history[kPeriodicityFrames - 1] = state.periodicityQ15[mic];
    const int32_t sum = std::accumulate(std::begin(history), std::end(history), 0);
    // In the first frames the sum is divided by the frames seen so far. Four values of 8000 among
    // empty slots then give 8000, where the shift by 4 would give 2000.
    return sat16(state.frames < kPeriodicityFrames ? divide_q(sum, static_cast<int32_t>(state.frames), 0) : sum >> 4);
}

}  // namespace

extern "C" {

int32_t AudioMcCalcEnergy(int32_t n, const int32_t* values)
{
    // Only whole groups of four words are summed: with n = 66 the last two are left out. An energy
    // that the shift brings to zero has no logarithm and is reported as -90 dB.
    const int64_t energy = energy2_64(values, n / 4 * 4) >> kEnergyShift;
    if (energy == 0) {
        return kSilenceDbQ15;
    }
    // The root halves the logarithm, and the factor 2 restores it.
    return 2 * AudioCommon10xlog10Sq(sqrt64(energy), 0) - AudioCommon10xlog10Sq(kEnergyNormaliser, 0) -
           kLargestSampleDbQ15;
}

int32_t AudioMcMicRubJudge(AudioMcState* state, const AudioCommonState* common, int32_t* work)
{
    int32_t* const rumble = state->rumble;
    for (int mic = 0; mic < 2; ++mic) {
        const AudioCommonMicSlot& slot = common->mic[mic];
        AudioCommonQuickAmplitude(slot.spectrum, kRumbleBins, kRumbleExponent - slot.exponent, work);
        follow_peaks(rumble[mic], sat32(std::accumulate(work, work + kRumbleBins, int64_t{0}) / kRumbleBins));
    }
    // Either test is enough. Means of 500000 and 2600000 fail the ratio, as 6 * 500000 is more,
    // but pass by their difference of 2100000. The ratio is 64 bits wide so that the product
    // cannot overflow.
    return kRubRatio * rumble[0] < rumble[1] || rumble[1] - rumble[0] > kRubDifference ? 1 : 0;
}

int32_t AudioMcFeatureSmooth(AudioMcState* state, const Bands* levels_db_q15, int32_t mic_count)
{
    int16_t& smooth = state->smoothPeriodicityQ15;
    smooth = state->frames < 2 ? state->topPeriodicityQ15
                               : add16(smooth, shr16(sub16(state->topPeriodicityQ15, smooth), kPeriodicityShift));
    for (int mic = 0; mic < mic_count; ++mic) {
        state->meanPeriodicityQ15[mic] = mean_periodicity(*state, mic);
        if (state->meanPeriodicityQ15[mic] > kUnvoicedQ15) {
            continue;
        }
        for (int band = 0; band < kBands; ++band) {
            int32_t& noise_db_q15 = state->noiseDbQ15[mic][band];
            // Moves an eighth of the way, and only for a microphone whose mean periodicity is at
            // most 0.2, so that voiced speech is not learnt as noise: -70 dB with a level of -62
            // dB becomes -69 dB.
            noise_db_q15 = add32(noise_db_q15, sub32(levels_db_q15[mic][band], noise_db_q15) >> kNoiseShift);
        }
    }
    return smooth > kVoicedQ15 ? 1 : 0;
}

int32_t AudioMcFeature(AudioMcState* state, AudioCommonState* common, const int16_t* const* frames,
                       const int16_t* far_end, int32_t, int32_t mic_count, void* scratch)
{
    Scratch& work = *static_cast<Scratch*>(scratch);
    listen_to_far_end(*state, *common, far_end);
    state->topPeriodicityQ15 = kMin16;
    for (int mic = 0; mic < mic_count; ++mic) {
        measure_bands(*common, common->mic[mic], state->rawDbQ15[mic], work.spectrum);
        state->periodicityQ15[mic] =
            measure_periodicity(state->history[mic], frames[mic], state->frameLen, work.decimated);
        state->topPeriodicityQ15 = std::max(state->topPeriodicityQ15, state->periodicityQ15[mic]);
    }
    follow_positions(*state);

    state->farEndActive = state->farEndFrames > 0 ? 1 : 0;
    // Each frame moves one of the two sets and leaves the other as it was. The noise estimate
    // below reads the near set alone, so echo does not enter it.
    smooth_bands(state->farEndActive != 0 ? state->echoDbQ15 : state->nearDbQ15, state->rawDbQ15);
    state->periodic = static_cast<uint8_t>(AudioMcFeatureSmooth(state, state->nearDbQ15, mic_count));
    const bool rubbing = state->farEndActive == 0 && something_rubs(*state, *common, work.spectrum);
    // Frames with an active far end count as free of rubbing. A full count of 10 is gone after
    // five such frames, as it falls twice as fast as it rises.
    state->rubCount = std::clamp(state->rubCount + (rubbing ? 1 : -2), 0, kMostRubCount);
    return kAudioMcOk;
}

}  // extern "C"

// The canceller's start values, and one frame as the chain sees it.
#include "algo/aec_fixed/state.h"
#include "algo/common/fixed/fixed.h"

using namespace aec_fixed;

namespace {

constexpr int32_t kNlmsStepQ31 = q31(0.1);
constexpr Band kDelayBand = {3, 109};  // whose weights tell the echo's delay
// In Q8 this is 58.6 dB.
constexpr int16_t kFirstToneFarLevelDbQ8 = 15000;
constexpr int64_t kFirstAdaptivePower = 23593;

// ---- Who talks ----
constexpr int16_t kFarEndSilentDbQ8 = db_q8(35);
constexpr int16_t kFarEndTalksDbQ8 = db_q8(60);
// These three are plain numbers, not Q8 like the two levels above, where 35 dB is stored as 8960.
constexpr int16_t kPeakOverFloorDb = 3;
constexpr int16_t kFarEndOverFloorDb = 12;
constexpr int16_t kNearEndOverFloorDb = 10;

// ---- The post filter; AecPostFilterState says what each is for ----
constexpr int32_t kLastOutputWeightQ31 = q31(0.995);
constexpr int32_t kLeastRatioQ15 = q15(0.001);
constexpr int16_t kLeastGainQ15 = 1036;  // -30 dB
constexpr int16_t kEnvelopeQuefrencies = 15;
constexpr int32_t kPitchPeakQ16 = qn(0.36, 16);
constexpr int32_t kPitchEmphasisBits = 1;

// At 32 kHz the band above 8 kHz passes while the top kHz below it has more than this gain.
constexpr int16_t kUpperBandGainQ15 = 26213;  // 0.8
// Two words make a bin, so this is bin 256, at 8 kHz with bins 31.25 Hz apart.
constexpr int kUpperBandWord = 512;
constexpr int kFirstPassedWord = 500;  // the low band's filter has already cut into bins 250 ... 255

void set_geometry(AudioAecState& state, bool wide_band)
{
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(wide_band ? kRateIndex16k : kRateIndex8k);
    state.band = wide_band;
    state.sampleRate = static_cast<int16_t>(geometry.rateHz);
    state.frameMs = 10;
    state.frameLen = geometry.frameLen;
    state.winLen = geometry.win30Len;
    state.fftLen = geometry.fftLen;
    // Has to remain the base-2 logarithm of fftLen: 512 points at 16 kHz and 256 at 8 kHz both put
    // bins 31.25 Hz apart.
    state.fftOrder = wide_band ? 9 : 8;
    state.binCount = geometry.fftLen / 2;
    // The window at 16 kHz sums twice as many samples, so one octave less keeps the words of both
    // rates at the same size.
    state.specExp = wide_band ? 7 : 8;  // a full-scale constant just fits a word
}

void start_filters(AudioAecState& state)
{
    state.linear.partBinLo = kDelayBand.first;
    state.linear.partBinHi = kDelayBand.last;
    for (AecFilterChannel& channel : state.linear.channel) {
        channel.partCount = kAecLeastPartitions;
        channel.nlmsMu = kNlmsStepQ31;
        // A channel may have no covariance array. Where there is one, the largest value marks the
        // starting weights as wholly uncertain, so that the Kalman filter learns fastest at first.
        if (channel.kalmanCov != nullptr) {
            std::fill_n(channel.kalmanCov, state.binCount, kMax32);
        }
    }
}

void start_scene(AudioAecState& state)
{
    AecStatistics& stats = state.stats;
    stats.farQuietDb = stats.farFloorDb = kFarEndSilentDbQ8;
    stats.farActiveDb = kFarEndTalksDbQ8;
    stats.farDetector.spreadMinDb = stats.nearDetector.spreadMinDb = kPeakOverFloorDb;
    stats.farDetector.aboveFloorMinDb = kFarEndOverFloorDb;
    stats.nearDetector.aboveFloorMinDb = kNearEndOverFloorDb;
    // A floor starts at the top of the Q15 range, so the first coherence measured can't lie above
    // it.
    stats.cohErrMicFloor = kMax16;
    // All four start equal and above zero, so a ratio of any two begins at 1 and has no zero
    // divisor.
    for (int64_t* const power : {stats.farPowAdapt, stats.errPowAdapt, stats.echoPowAdapt, stats.micPowAdapt}) {
        std::fill_n(power, state.binCount, kFirstAdaptivePower);
    }
    state.reverb.residualFactor = kAecUsualRoomQ31;
    state.room.sceneCohMinRun = kMax16;
    state.thresholds.toneFarEndDbQ8 = kFirstToneFarLevelDbQ8;
}

void start_suppression(AudioAecState& state)
{
    // The + 0 makes kMax16 an int like the products beside it, since std::array deduces its
    // element type only from arguments of one type. 3 * kMax16 is 98301, too large for 16 bits.
    std::ranges::copy(std::array{kMax16 + 0, kMax16 + 0, 2 * kMax16, 3 * kMax16}, state.erl.erlBandThr);
    AecPostFilterState& post = state.post;
    post.ddAlpha = kLastOutputWeightQ31;
    post.xiMin = kLeastRatioQ15;
    post.postGainMin = kLeastGainQ15;
    post.cepLowCount = kEnvelopeQuefrencies;
    post.cepPeakThresh = kPitchPeakQ16;
    post.cepPeakShift = kPitchEmphasisBits;
}

// Relies on this frame's mean gain and on a finished aecOut. A mean of exactly kUpperBandGainQ15
// still mutes.
void pass_or_mute_upper_band(const AudioAecState& state, AudioCommonState& common)
{
    const bool passes = state.post.meanPostGain > kUpperBandGainQ15;
    common.aecWord = passes ? 0 : 1;
    if (passes) {
        // The microphone's words have their own exponent, and the shift by the difference brings
        // them to the output's: from 9 to 7 they move right by 2. The copy also replaces the
        // canceller's bins 250 to 255, which the muting branch leaves alone.
        AudioCommonShr32Vec(common.mic[0].spectrum + kFirstPassedWord, kOutputWords - kFirstPassedWord,
                            sub16(common.mic[0].exponent, common.aecOutExp), common.aecOut + kFirstPassedWord);
    } else {
        std::fill(common.aecOut + kUpperBandWord, common.aecOut + kOutputWords, 0);
    }
}

}  // namespace

// The span points into the state, so a write changes the tuning directly, and it must not outlive
// the state.
std::span<int16_t, 3> aec_band_limits(AudioAecState* state)
{
    return std::span(state->tuning.hnlmUpExp).first<3>();
}

int32_t AudioAecInit(AudioAecState* state, int16_t band, int16_t device_mode, int16_t dual)
{
    if (state == nullptr || !AecCheck8Align(state)) {
        return kAecBadPointer;
    }
    // The layout comes first because the start functions fill arrays through the state's pointers,
    // and set_geometry must precede them because it supplies binCount. Only a hands-free state
    // with dual set to 1 is laid out for two references.
    lay_out(state, band == 1, device_mode == kVoiceHandsFree && dual == 1);
    // This tag isn't enough for AudioAecApply, which answers kAecNotConfigured until the tag is
    // kAecTagConfigured.
    state->tag = kAecTagInitialised;
    state->devMode = device_mode;
    set_geometry(*state, band == 1);
    start_filters(*state);
    start_scene(*state);
    start_suppression(*state);
    return kAecOk;
}

int32_t AecApplyCheck(const AudioAecState* state)
{
    // The pointer is tested before anything is read through it, and the guard words only once the
    // tag shows a configured state.
    if (state == nullptr || !AecCheck8Align(state)) {
        return kAecBadPointer;
    }
    if (state->tag != kAecTagConfigured) {
        return kAecNotConfigured;
    }
    return AudioAecCheckMem(state) ? kAecOk : kAecGuardDamaged;
}

int32_t AudioAecApply(AudioAecState* state, AudioCommonState* common, void* scratch, const int16_t*,
                      const int16_t* reference)
{
    // A failed check returns before anything in the state or the shared record has changed.
    if (const int32_t code = AecApplyCheck(state); code != kAecOk) {
        return code;
    }
    if (common == nullptr || scratch == nullptr || reference == nullptr) {
        return kAecBadPointer;
    }
    // The record can ask for a second reference although the state was laid out for one; the
    // missing ring then keeps it off.
    state->secondRefOn = common->deviceMode == kVoiceHandsFree && common->param.secondRefEnable == 1 &&
                         state->linear.channel[1].farRing != nullptr;
    // Only the pointers are stored, so the samples must stay valid while AecProcess runs.
    state->frame.reference = reference;
    state->frame.secondReference = state->secondRefOn == 1 ? common->refFrame[1] : nullptr;

    AecProcess(state, common, scratch);

    // Published after AecProcess, so that the record carries this frame's decisions and not those
    // of the frame before.
    common->aecState = state->post.dtFlag;
    common->aecDt = state->farActiveOut;
    if (common->rateIndex == kRateIndex32k) {
        pass_or_mute_upper_band(*state, *common);
    }
    return kAecOk;
}

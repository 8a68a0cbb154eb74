// The equaliser's operations, and the order of its stages.
#include <algorithm>
#include <cstring>
#include <numeric>

#include "algo/chain_fixed/eq/eq_state.h"
#include "algo/chain_fixed/eq/fir_design.h"
#include "algo/common/bit_fields.h"
#include "algo/common/fft/fft.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/level_words.h"

using namespace fix;
using namespace fixed_eq;

// The table's ends match kBandsAtRate: the first 20 edges stop at 4000 Hz, the first 28 at 8000
// and all 34 at 16000, half of the rate in each case. An edge that is added or removed has to move
// those counts too.
constexpr std::array<int32_t, kAudioEqBands + kAudioEqHighBands> Zelvo_EQ_FIR_Band = {
    60,   100,  150,  200,  250,  350,  500,  800,  1200, 1600, 2000, 2400, 2500,  2800,  3100,  3400,  3600,
    3800, 3900, 4000, 4500, 5000, 5500, 6000, 6500, 7000, 7500, 8000, 9000, 10000, 11000, 12500, 14000, 16000};
// Steps run from -8 to 7, so step -8 is -18 dB, step 0 is index 8 and 0 dB, and step 7 is 15 dB.
// The values must stay distinct, because high_gain_step searches them to get back from dB to the
// step.
constexpr std::array<int8_t, 16> Zelvo_EQ_FIR_32K_GAIN = {-18, -15, -12, -10, -8, -6, -4, -2,
                                                          0,   2,   4,   6,   8,  10, 12, 15};

namespace {

constexpr int kBandsAtRate[] = {20, kAudioEqBands, kAudioEqBands + kAudioEqHighBands};
constexpr int kLowestGainDb = -50;
constexpr int kHighestGainDb = 20;
constexpr int kHighGainZeroStep = 8;

constexpr int kUplinkExtensionMs = 1;
constexpr int kShortestDownlinkExtensionMs = 2;
constexpr int kLongestDownlinkExtensionMs = 4;
// Just what 4 ms take at 32 kHz, 4 * 32 samples, so the longest downlink extension still passes
// finish_downlink.
constexpr int kLongestExtension = 128;  // samples

constexpr int kLowestToneBin = 7;  // 219 Hz; below it a tone is hum

// The last word of the state.
uint32_t tail_guard_offset(const AudioEqFirState& s)
{
    // rateIndex is used as an index here without a check. Callers have to know that it is valid
    // first, as Zelvo_EQ_FIR_CheckMem makes sure.
    return kAudioEqFirStateBytes[s.rateIndex] - sizeof(kGuardWord);
}

void set_downlink_fields(AudioEqFirState& s, const AudioEqFirTuning& tuning)
{
    // The cap makes larger requests harmless: 1 ms extra gives 3 ms, while 9 ms extra gives 4, not
    // 11.
    s.extensionMs =
        static_cast<int8_t>(std::min(kShortestDownlinkExtensionMs + tuning.extraDelayMs, kLongestDownlinkExtensionMs));
    s.blockLen = 2 * s.frameLen;
    s.rangeLowHz = tuning.rangeLowHz;
    s.rangeHighHz = tuning.rangeHighHz;
    s.rangeGainDb = tuning.rangeGainDb;
    s.compensationFir = tuning.compensationFir;
    s.compensationBiquads = tuning.compensationBiquads;
}

void set_uplink_fields(AudioEqFirState& s)
{
    s.extensionMs = kUplinkExtensionMs;
    s.blockLen = 3 * s.frameLen;
    // The response design reads the range in both directions, so the uplink empties it here
    // instead of leaving the caller's values out of sight.
    s.rangeLowHz = s.rangeHighHz = 0;
    s.rangeGainDb = 0;
}

// A gain that the table doesn't have counts as 0 dB.
int high_gain_step(int8_t gain_db)
{
    // For example 12 dB stands at index 14 and gives step 6; 5 dB isn't found and gives step 0.
    const auto* entry = std::ranges::find(Zelvo_EQ_FIR_32K_GAIN, gain_db);
    return entry == Zelvo_EQ_FIR_32K_GAIN.end()
               ? 0
               : static_cast<int>(entry - Zelvo_EQ_FIR_32K_GAIN.begin()) - kHighGainZeroStep;
}

// One frame on its way through the stages.
struct Frame {
    // The frame owns nothing: state and common are the caller's, and both buffers lie in the
    // scratch memory of AudioEqFirApply.
    AudioEqFirState& s;
    AudioCommonState& common;
    bool downlink;
    int32_t* block;  // samples, then their spectrum, then samples again
    int32_t* work;
    // The scale of the block while it is a spectrum. The forward transform sets it, the stages
    // adjust it along with the bins, and the inverse transform needs the final value to bring the
    // samples back to their level.
    int32_t exponent = 0;
};

// Runs whenever the caller passes a compressor; the direction merely selects whose pitch and whose
// AGC gain it is told.
void compress(Frame& f, AudioDdrcState* ddrc)
{
    constexpr int32_t kNoOffsets[kAudioDdrcOffsets] = {};
    const bool voiced = (f.downlink ? f.common.dnPitch : f.common.upPitch).smoothPeak > kVoicedPeakQ15;
    const int32_t agc_gain = f.downlink ? f.common.eqBweWords.agcGainDbQ10 : f.common.eqWord;
    Zelvo_D_DRC_Apply(ddrc, f.block, f.exponent, voiced, kNoOffsets, agc_gain, f.work);
}

void apply_fixed_responses(Frame& f)
{
    const Arrays arrays = arrays_of(f.s);
    Zelvo_DEQ_FIR_Filter(f.block, arrays.staticResponse, f.s.bins);
    // The filter isn't told the format of the response, so the exponent makes up for it: a staticQ
    // of 12 lowers it by 3. The compensation below hands its format to the filter and leaves the
    // exponent alone.
    f.exponent += f.s.staticQ - 15;

    // A response that was never designed is all zeros.
    const int16_t* compensation = arrays.compensationResponse;
    // Three things must agree: the parameter, the switch in the common state, and a response with
    // something in it. Without the sum, a missing design would multiply the whole spectrum by
    // zero. The sum can't overflow: 513 bins of 32767 stay below 17 million.
    if (f.s.compensationFir != 0 && f.common.bqEnable != 0 &&
        std::accumulate(compensation, compensation + f.s.bins, 0) > 0) {
        Zelvo_DEQ_FIR_Filter_Q(f.block, compensation, f.s.compensationQ, f.s.bins);
    }
}

// At most one of the two adaptive equalisers runs in a frame. On the uplink the whisper EQ takes
// precedence; the dynamic EQ runs otherwise, if its smoothing isn't zero. At 32 kHz there is
// neither, in keeping with AudioEqFirSetParams, which doesn't set their parameters there.
int32_t apply_adaptive_response(Frame& f)
{
    if (f.s.rateIndex == kRateIndex32k) {
        return kAudioEqOk;
    }
    if (!f.downlink && whisper_eq_is_on(f.s.whisper)) {
        Zelvo_DEQwisper_Apply(f.block, &f.exponent, &f.s, &f.common, f.work);
        return kAudioEqOk;
    }
    return f.s.dynamic.tuning.smoothingQ9 != 0 ? Zelvo_DEQ_Apply(f.block, &f.exponent, &f.s, &f.common, f.work)
                                               : kAudioEqOk;
}

int32_t apply_band_gains(Frame& f, const AudioDeesserState* deesser)
{
    AudioCommonSubbandRmsState& subbands = f.common.subbandRms[speaker_of(f.common)];
    // Measured before the gains below are applied, so the far end's levels don't contain the
    // sub-band gains that are derived from them.
    if (subbands.active != 0 && subbands.voice == 1) {
        AudioCommonSubbandRms(f.block, f.s.rateHz, kSubbandFarEndSpectrum, f.exponent, &subbands, f.work);
    }
    return Zelvo_EQ_Gain_Apply(f.block, &f.exponent, &f.s, &subbands, deesser, f.work);
}

// deesser: null unless it is switched on.
int32_t equalise(Frame& f, AudioDeesserState* deesser)
{
    apply_fixed_responses(f);
    int32_t code = apply_adaptive_response(f);
    if (code == kAudioEqOk && f.downlink) {
        code = apply_band_gains(f, deesser);
    }
    if (code == kAudioEqOk && f.s.level.params.modeBits != 0) {
        // Refreshed in each frame before the call, because the level-dependent EQ may be set to
        // work only during activity.
        f.s.level.activity = f.downlink ? f.common.eqWords.downlink : f.common.eqWords.uplink;
        code = Zelvo_AEQ_Apply(f.block, &f.exponent, &f.s, f.work);
    }
    // Comes last, after the gains of this frame were applied: the attenuation found here is the
    // one that apply_band_gains uses in the next frame.
    if (code == kAudioEqOk && f.downlink && deesser != nullptr) {
        Zelvo_DEESSER_Apply(f.block, &f.exponent, deesser, f.work);
    }
    return code;
}

// Takes the block into its spectrum and back, in place. After a failure the block is still a
// spectrum, so the caller must not overlap-add it.
int32_t shape_block(Frame& f, AudioDeesserState* deesser, AudioDdrcState* ddrc)
{
    const auto fft_len = static_cast<int16_t>(f.s.fftLen);
    f.exponent = AudioCommonFftPro(f.block, f.block, fft_len, f.work);
    if (ddrc != nullptr) {
        compress(f, ddrc);
    }
    // The bypass comes after the compressor: a signalling tone skips the equaliser's stages but is
    // still compressed. Bin 6 is equalised, bin 7 passes.
    const bool tone_passes = f.s.tonesPass && f.common.tone.prevBin >= kLowestToneBin;
    if (const int32_t code = tone_passes ? kAudioEqOk : equalise(f, deesser); code != kAudioEqOk) {
        return code;
    }
    AudioCommonIfftPro(f.block, f.block, fft_len, f.exponent, f.work);
    return kAudioEqOk;
}

void predict_peak(Frame& f, int fraction_bits, int extension, AudioCommonFrameLevel& level, int32_t with_envelope)
{
    // The next frame starts one frame into the block, less the delay of the extension: with 160
    // samples and 2 ms at 16 kHz that is sample 128. Switched off, the extension is 0 and it is
    // sample 160.
    AudioCommonNextFrmLvl(&f.common, f.block + f.s.frameLen - extension, fraction_bits, extension, f.downlink,
                          f.s.rateHz, with_envelope != 0 ? &level.envelope : nullptr, &level.level, f.work, f.downlink);
}

void finish_uplink(Frame& f, int fraction_bits, int extension, int32_t* out)
{
    // The histories were left by the previous frame, which may have had another format and
    // extension if the equaliser was switched in between. They are adapted before the new block is
    // added to them.
    adapt_histories(f.s, fraction_bits, extension, f.downlink);
    Zelvo_EQ_FIR_Win_3Frame(f.block, out, fraction_bits, extension, &f.s);
    predict_peak(f, fraction_bits, extension, f.common.upFrameLvl, f.common.limWords.upPeakDetect);
}

int32_t finish_downlink(Frame& f, int fraction_bits, int extension, int32_t* out)
{
    AudioCommonState& common = f.common;
    // Both checks stand before the first write to the common state, the histories or the output.
    if (extension > kLongestExtension) {
        return kAudioEqExtensionTooLong;
    }
    if (f.s.frameLen != 80 && f.s.frameLen != 160 && f.s.frameLen != 320) {
        return kAudioEqBadFrameLength;
    }
    // Describes the block that stays in scratch, for the bandwidth extension that reads it there.
    // It is set with the equaliser off as well, when both are 0.
    common.eqBweWords.fractionBits = fraction_bits;
    common.eqBweWords.extension = extension;
    adapt_histories(f.s, fraction_bits, extension, f.downlink);
    const Arrays arrays = arrays_of(f.s);
    const AudioCommonOverlapContext overlap = {fraction_bits, extension,       f.s.frameLen,
                                               f.s.fftLen,    arrays.history1, arrays.history2};
    AudioCommonOverlap2frame(f.block, out, &overlap);

    // At 8 kHz the limiter stands behind the bandwidth extension, which predicts for it.
    if (f.s.rateIndex != kRateIndex8k) {
        predict_peak(f, fraction_bits, extension, speakers_next_level(common), speakers_peak_detect(common));
    }
    return kAudioEqOk;
}

}  // namespace

uint8_t eq_compensation_biquads(const AudioEqFirState* state)
{
    return state->compensationBiquads;
}

// Points into the state and has s.bins entries. As soon as their sum is positive,
// apply_fixed_responses may use them, so the format must be set along with them.
int16_t* eq_compensation_response(AudioEqFirState* state)
{
    return arrays_of(*state).compensationResponse;
}

void eq_set_compensation_q(AudioEqFirState* state, int32_t q)
{
    state->compensationQ = q;
}

int32_t eq_check_params(const AudioEqFirState* state, const AudioEqFirParams& params, int32_t direction)
{
    const AudioEqFirState& s = *state;
    const AudioEqFirTuning t = unpack_eq_params(params);
    const bool downlink = direction != 0;
    // Gains of bands above the rate are not looked at: 20 are checked at 8 kHz and 28 at the other
    // rates. The six highest come as steps into a table and need no check.
    const auto gains_end = t.gainsDb.begin() + std::min(s.bands, kAudioEqBands);
    const auto refused = [](int8_t gain_db) { return outside(gain_db, kLowestGainDb, kHighestGainDb); };
    int32_t code = first_failure({
        {std::any_of(t.gainsDb.begin(), gains_end, refused), kAudioEqGainOutOfRange},
        {downlink && (2 * t.rangeHighHz > s.rateHz || t.rangeLowHz > t.rangeHighHz), kAudioEqBadRange},
        {downlink && t.rangeGainDb > kHighestGainDb, kAudioEqGainOutOfRange},
    });
    if (code == kAudioEqOk && s.rateIndex != kRateIndex32k) {
        code = check_dynamic_eq(t.dynamic);
    }
    return code == kAudioEqOk ? check_level_eq(t.level, s) : code;
}

int32_t AudioEqFirInit(AudioEqFirState* state, uint16_t rate_index)
{
    // A larger index counts as 32 kHz, so the state must have room for that size in such a case.
    const int index = std::min<int>(rate_index, kRateIndex32k);
    // Clears the reserved bytes and not just the struct, since the response and history arrays lie
    // in the same memory. The static response is zero from here on, so AudioEqFirSetParams must
    // come before the equaliser is switched on.
    std::memset(static_cast<void*>(state), 0, kAudioEqFirStateBytes[index]);
    AudioEqFirState& s = *state;
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(index);
    s.rateIndex = index;
    s.rateHz = geometry.rateHz;
    s.frameLen = geometry.frameLen;
    s.fftLen = geometry.fftLen;
    // The bins from 0 Hz up to and including half of the rate: 257 for an FFT of 512.
    s.bins = s.fftLen / 2 + 1;
    s.bands = kBandsAtRate[index];
    // These are factors, so the zeros of the memset would mute instead of leaving the level alone.
    std::ranges::fill(s.level.gainsQ24, kUnityQ24);
    s.headGuard = s.guard = kGuardWord;
    std::memcpy(reinterpret_cast<uint8_t*>(state) + tail_guard_offset(s), &kGuardWord, sizeof(kGuardWord));
    return kAudioEqOk;
}

int32_t Zelvo_EQ_FIR_CheckMem(const AudioEqFirState* state)
{
    // The rate index is tested before the tail guard is looked up, because it decides where that
    // guard lies. A damaged index would send the read outside the state.
    if (state->headGuard != kGuardWord || state->guard != kGuardWord || state->rateIndex < kRateIndex8k ||
        state->rateIndex > kRateIndex32k) {
        return kAudioEqGuardBroken;
    }
    uint32_t tail_guard = 0;
    std::memcpy(&tail_guard, reinterpret_cast<const uint8_t*>(state) + tail_guard_offset(*state), sizeof(tail_guard));
    return tail_guard == kGuardWord ? kAudioEqOk : kAudioEqGuardBroken;
}

// Reads the gains, the range and staticQ from the state, so those have to be set before.
int32_t Zelvo_EQ_FIR_Init_Coe(AudioEqFirState* state, int32_t* work)
{
    AudioEqFirState& s = *state;
    const Arrays arrays = arrays_of(s);
    Zelvo_DEQ_FreqPnt_Gain_Sqrt(work, s.gainsDb, Zelvo_EQ_FIR_Band.data(), s.bands, s.rangeLowHz, s.rangeHighHz,
                                s.rangeGainDb);
    // work carries the wanted curve in and is handed over as workspace too, so the curve can't be
    // relied on afterwards.
    Zelvo_DEQ_Init_Coe_FFT_common(arrays.staticResponse, work, s.rateHz, s.staticQ, 0, work);
    // New parameters drop what the dynamic or whisper EQ had shaped. The tilt is reset with it, so
    // that the record agrees with the flat response.
    std::fill_n(arrays.adaptiveResponseQ13, s.bins, kFlatQ13);
    s.whisper.designedTiltQ12 = 0;
    return kAudioEqOk;
}

int32_t AudioEqFirSetParams(AudioEqFirState* state, const AudioEqFirParams* params, int32_t direction, void* scratch)
{
    // The responses in force are read by fields that are set here: nothing may change before all of it is accepted.
    if (const int32_t code = eq_check_params(state, *params, direction); code != kAudioEqOk) {
        return code;
    }
    AudioEqFirState& s = *state;
    const AudioEqFirTuning tuning = unpack_eq_params(*params);
    std::ranges::copy(tuning.gainsDb, s.gainsDb);
    // Runs at 32 kHz alone; the lower rates have no bands beyond kAudioEqBands. Steps of -8 to 7
    // give the indices 0 to 15.
    for (int band = kAudioEqBands; band < s.bands; ++band) {
        s.gainsDb[band] = Zelvo_EQ_FIR_32K_GAIN[kHighGainZeroStep + tuning.highGainSteps[band - kAudioEqBands]];
    }
    s.tonesPass = tuning.equaliseTones == 0;
    // The format follows the largest gain, and if all bands are cut it is chosen as for 0 dB.
    s.staticQ = Zelvo_EQ_GetQ_Coe(std::max<int>(std::ranges::max(s.gainsDb), 0));

    if (direction == 0) {
        set_uplink_fields(s);
    } else {
        set_downlink_fields(s, tuning);
    }
    // For example 2 ms at 16 kHz are 2 * 16 = 32 samples.
    s.extension = s.extensionMs * samples_in_ms(s.frameLen);

    if (s.rateIndex != kRateIndex32k) {
        Zelvo_DEQ_SetParams(state, params);
    }
    Zelvo_AEQ_SetParams(state, direction, params);
    // Last, because the design reads the fields set above.
    return Zelvo_EQ_FIR_Init_Coe(state, aligned_work<int32_t>(scratch));
}

int32_t AudioEqFirGetParams(const AudioEqFirState* state, AudioEqFirParams* params, int32_t direction)
{
    const AudioEqFirState& s = *state;
    std::copy_n(s.gainsDb, kAudioEqBands, params->gainsDb);
    // Two steps share a byte, the lower band in the lower nibble. Reading band + 1 is fine as long
    // as the number of high bands stays even.
    for (int band = kAudioEqBands; band < s.bands; band += 2) {
        params->highGainBits[(band - kAudioEqBands) / 2] =
            bit_field::nibbles(high_gain_step(s.gainsDb[band]), high_gain_step(s.gainsDb[band + 1]));
    }
    // Gives back the delay in force, not the one asked for: 9 ms extra were capped to an extension
    // of 4 and come back as 2.
    params->extraDelayMs = static_cast<uint8_t>(direction != 0 ? s.extensionMs - kShortestDownlinkExtensionMs : 0);
    params->equaliseTones = s.tonesPass ? 0 : 1;
    if (s.rateIndex != kRateIndex32k) {
        Zelvo_DEQ_GetParams(state, params);
    }
    return Zelvo_AEQ_GetParams(state, params);
}

int32_t AudioEqFirApply(AudioEqFirState* state, AudioCommonState* common, AudioDeesserState* deesser,
                        AudioDdrcState* ddrc, const int32_t* in, int32_t* out, int32_t eq_on, int32_t deesser_on,
                        int16_t /*ignored*/, int32_t direction, AudioMaintainTrace* /*trace*/, void* scratch)
{
    // Comes before any other pointer is used, so a broken state is reported without touching the
    // buffers.
    if (const int32_t code = Zelvo_EQ_FIR_CheckMem(state); code != kAudioEqOk) {
        return code;
    }
    AudioEqFirState& s = *state;
    const bool downlink = direction != 0;
    // Derived from the direction and not from s.blockLen, which is still 0 if no parameters were
    // ever set; a switched-off equaliser works without them.
    const int block_len = (downlink ? 2 : 3) * s.frameLen;
    if (block_len > s.fftLen) {
        return kAudioEqBlockTooLong;
    }
    if (s.fftLen != 256 && s.fftLen != 512 && s.fftLen != 1024) {
        return kAudioEqBadFftLength;
    }
    int32_t* const block = aligned_work<int32_t>(scratch);
    // The spectrum needs more words than the samples: fftLen / 2 + 1 bins of two words make 514
    // for an FFT of 512, and 516 are set aside before the workspace begins.
    Frame f{.s = s, .common = *common, .downlink = downlink, .block = block, .work = block + s.fftLen + 4};
    // All work is done on this copy, which is why in and out may be the same buffer.
    std::memmove(block, in, block_len * sizeof(int32_t));
    // The transform reads fftLen samples. At 16 kHz a downlink block leaves 192 of them to clear,
    // an uplink block 32.
    std::fill(block + block_len, block + s.fftLen, 0);

    // A de-esser that is off has no say: its last attenuation would stay for ever.
    int32_t code = eq_on != 0 ? shape_block(f, deesser_on != 0 ? deesser : nullptr, ddrc) : kAudioEqOk;
    // Returns before the overlap-add: neither the histories nor the output have been changed.
    if (code != kAudioEqOk) {
        return code;
    }
    // A block that skipped the spectrum is still in plain samples, without fraction bits and
    // without delay. The overlap-add has to be told so.
    const int fraction_bits = eq_on != 0 ? kBlockFractionBits : 0;
    const int extension = eq_on != 0 ? s.extension : 0;
    if (downlink) {
        code = finish_downlink(f, fraction_bits, extension, out);
    } else {
        // The uplink's histories have no room for what a downlink's parameters may ask for.
        finish_uplink(f, fraction_bits, std::min(extension, samples_in_ms(s.frameLen)), out);
    }
    // Checked again to notice a stage that wrote past its arrays in this frame. The output has
    // been written by then.
    return code != kAudioEqOk ? code : Zelvo_EQ_FIR_CheckMem(state);
}

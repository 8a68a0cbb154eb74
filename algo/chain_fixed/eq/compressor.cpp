// The multi-band compressor: its presets, its operations and the steps of a frame.
#include <algorithm>
#include <cstring>
#include <span>

#include "algo/chain_fixed/eq/bins.h"
#include "algo/chain_fixed/eq/compressor_state.h"
#include "algo/chain_fixed/eq/fir_design.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;
using namespace fixed_eq;

namespace {

constexpr int kDbQ = 19;
constexpr int kPowerQ = 27;
constexpr int32_t kOneDbQ19 = 1 << kDbQ;
constexpr int32_t kUnityQ26 = 1 << 26;

constexpr DdrcKnee knee(int level_db, int gain_db)
{
    return {level_db * kOneDbQ19, gain_db * kOneDbQ19};
}

constexpr DdrcPreset kGatePreset = {.strengthPercent = 100, .adaptiveGate = 1, .quietRiseQ31 = q31(0.8)};
// The closing 0 ends the list, because an edge must lie above the one before it. Five edges make
// up to six bands, with one curve for each below.
constexpr int32_t kGateEdgesHz[] = {400, 800, 1650, 2516, 5516, 0};
constexpr DdrcCurve kGateCurves[] = {
    {knee(-55, -6), knee(-45, 0), knee(-5, 0), knee(0, -4)},
    {knee(-55, -6), knee(-45, 0), knee(-5, 0), knee(0, -4)},
    {knee(-61, -6), knee(-46, 8), knee(-12, 4), knee(0, -4)},
    {knee(-63, -6), knee(-48, 14), knee(-18, 10), knee(0, -4)},
    {knee(-65, -6), knee(-50, 23), knee(-26, 12), knee(0, -14)},
    {knee(-70, -6), knee(-55, 24), knee(-26, 13), knee(0, -13)},
};

// At 5 percent the closed gate's -6 dB shrinks to -0.3 dB. What lies above 0 dB is still taken off
// in full, since that part of the gain comes from the level and not from the curve.
constexpr DdrcPreset kCeilingPreset = {.strengthPercent = 5, .adaptiveGate = 0, .quietRiseQ31 = q31(0.9)};
constexpr int32_t kCeilingEdgesHz[] = {300, 1800, 0};
constexpr DdrcCurve kCeilingCurves[] = {
    {knee(-55, -6), knee(-45, 0), knee(-3, 0), knee(0, 0)},
    {knee(-58, -6), knee(-48, 0), knee(-3, 0), knee(0, 0)},
    {knee(-61, -6), knee(-51, 0), knee(-3, 0), knee(0, 0)},
};

// Indices into a curve, whose levels must rise in this order for the search in
// Zelvo_D_DRC_drc_gain to work.
enum Knee { kGateClosed, kGateOpen, kLoud, kFullScale };

// ---- Bands ----
constexpr int kEdgeBins = 4;  // beyond a boundary, that may count for the band
constexpr int kNarrowestBandBins = 2 * kEdgeBins;
constexpr int kLowestMeasuredBin = 2;
constexpr int32_t kEdgeFallsAwayQ31 = q31(0.7);
constexpr int32_t kCoreShareOfEdgeQ31 = q31(0.01);
constexpr int32_t kFullScaleSineQ26 = 0x11147ae1;  // 4.27: brings such a block's energy to 1

// ---- Weights of the old value; the lowest band is the slower one ----
constexpr int32_t kPowerAttackQ31 = 0;
constexpr int32_t kPowerReleaseQ31[] = {q31(0.5), q31(0.4)};
constexpr int32_t kPowerDropQ31 = q31(0.1);  // a fall to this share is followed at once
constexpr int32_t kLoudRiseQ31 = q31(0.8);
constexpr int32_t kQuietFallQ31[] = {q31(0.7), q31(0.6)};
constexpr int32_t kQuietDbQ19 = -30 * kOneDbQ19;

// ---- Noise ----
constexpr int16_t kFirstHangoverFrames = 20;
constexpr int16_t kHangoverFrames = 3;
constexpr int32_t kFirstNoiseDbQ19 = -55 * kOneDbQ19;
constexpr int32_t kFirstNoiseSlopeDbQ19 = -5 * kOneDbQ19;  // for each band above the second
constexpr int32_t kLowestNoiseDbQ19 = -70 * kOneDbQ19;
constexpr int kLowestNoiseCeilingDb = -55;
constexpr int32_t kNoiseFallQ31 = q31(0.01);
constexpr int32_t kLargestNoiseStepDbQ19 = 4 * kOneDbQ19;
constexpr int32_t kSilenceDbQ19 = -80 * kOneDbQ19;
constexpr int32_t kSilenceFallDbQ19 = qn(0.7, kDbQ);  // for each frame

// ---- Gate ----
constexpr int32_t kFirstGateDepthDbQ19 = 6 * kOneDbQ19;
constexpr int32_t kOpenAboveNoiseDbQ19[] = {10 * kOneDbQ19, 10 * kOneDbQ19,
                                            15 * kOneDbQ19};  // the last for all higher bands
constexpr int32_t kOpenBelowLoudKneeDbQ19 = 5 * kOneDbQ19;
constexpr int32_t kHighestOpenDbQ19 = -10 * kOneDbQ19;

int32_t for_band(std::span<const int32_t> values, int band)
{
    return values[std::min<size_t>(band, values.size() - 1)];
}

std::span<DdrcBand> bands_of(DdrcCompressor& compressor)
{
    return {compressor.bands, static_cast<size_t>(compressor.bandCount)};
}

// Two thirds of the way from the closed gate up.
int32_t rise_ratio_q31(const DdrcCurve& curve)
{
    const int32_t way_db_q19 =
        std::max(sub32(std::max(curve[kLoud].gainDbQ19, 0), curve[kGateClosed].gainDbQ19), kOneDbQ19);
    // From -6 dB closed to 0 dB loud the way is 6 dB; two thirds are 4 dB, so the ratio is
    // 10^(-4/20), about 0.63.
    return zelvo_common_db2decimal(-mul_round_q31(way_db_q19, q31(2.0 / 3)), 20, kDbQ, 31);
}

void keep_only_gate(DdrcCompressor& c)
{
    for (DdrcBand& band : bands_of(c)) {
        // Works on the curve, not the preset, which must stay whole: the next frame's curve is
        // copied from it.
        band.curve[kGateOpen].gainDbQ19 = band.curve[kLoud].gainDbQ19 = band.curve[kFullScale].gainDbQ19 = 0;
    }
    // The ratios follow a new depth, one band in each frame.
    c.refreshedBand = c.refreshedBand >= c.bandCount ? 1 : c.refreshedBand + 1;
    // refreshedBand counts from 1 and is 0 after the set-up, hence the - 1. With six bands a new
    // depth has reached all the ratios after six frames.
    DdrcBand& band = c.bands[c.refreshedBand - 1];
    band.riseRatioQ31 = rise_ratio_q31(band.preset);
}

struct Spectrum {
    const int32_t* bins;
    int topBin;
    int shift;

    int32_t energy(int first_bin, int last_bin) const
    {
        // Bin 0 never counts. A range outside the spectrum comes out as no bins: the lowest one
        // asked for, bins -3 to 0 beside a boundary at bin 4, gives a count of 0.
        first_bin = std::clamp(first_bin, 1, topBin + 1);
        const int count = std::min(last_bin, topBin) - first_bin + 1;
        return high32(shl64(energy2_64(bins + 2 * first_bin, 2 * count), shift));
    }
};

// The bins just beyond a boundary count for the band too, unless they are the foot of a much louder neighbour.
int32_t with_edge(int32_t core, int32_t edge, int32_t beyond_edge)
{
    // Core 5, edge 1000 and beyond 900 leave the edge out: 900 is not below 700, nor 5 above 10.
    // With 600 beyond, the energy falls away past the edge, and the edge is added.
    const bool belongs =
        beyond_edge < mul_round_q31(edge, kEdgeFallsAwayQ31) || core > mul_round_q31(edge, kCoreShareOfEdgeQ31);
    return belongs ? add32(core, edge) : core;
}

int32_t band_energy(const Spectrum& spectrum, int first_bin, int last_bin)
{
    int32_t sum = spectrum.energy(std::max(first_bin, kLowestMeasuredBin), last_bin);
    if (first_bin > 0) {
        sum = with_edge(sum, spectrum.energy(first_bin - kEdgeBins, first_bin - 1),
                        spectrum.energy(first_bin - 2 * kEdgeBins, first_bin - kEdgeBins - 1));
    }
    if (last_bin < spectrum.topBin) {
        sum = with_edge(sum, spectrum.energy(last_bin + 1, last_bin + kEdgeBins),
                        spectrum.energy(last_bin + kEdgeBins + 1, last_bin + 2 * kEdgeBins));
    }
    return sat32((int64_t{sum} * kFullScaleSineQ26) >> 26);
}

}  // namespace

bool g_ddrcHasRun = false;

// ---- Set-up ----

void Zelvo_D_DRC_calc_bins(DdrcCompressor* compressor, const int32_t* edges_hz, int32_t fft_length)
{
    const int top_bin = fft_length / 2;
    int count = 0;
    int64_t lowest_bin = kEdgeBins;
    for (int32_t last_hz = 0; count + 1 < kDdrcMaxBands && edges_hz[count] > last_hz; last_hz = edges_hz[count++]) {
        // 400 Hz: 400 * 2097 >> 16 is 12, plus 1 is bin 13. The next boundary is then at bin 21 or
        // above.
        const int64_t bin = std::max(((int64_t{edges_hz[count]} * 2097) >> 16) + 1, lowest_bin);  // 31.25 Hz each
        // With 256 points the top bin is 128 and 5516 Hz falls on bin 177, so the gate has five
        // bands there and the last one reaches to the top.
        if (bin > top_bin - (kEdgeBins - 1)) {
            break;
        }
        compressor->bands[count].lastBin = static_cast<int32_t>(bin);
        lowest_bin = bin + kNarrowestBandBins;
    }
    compressor->bands[count].lastBin = top_bin;
    compressor->bandCount = count + 1;
}

void Zelvo_D_DRC_compressor_init(DdrcCompressor* compressor, const DdrcPreset* preset, const DdrcCurve* curves,
                                 const int32_t* edges_hz, int32_t first_noise_db_q19, int32_t fft_length)
{
    DdrcCompressor& c = *compressor;
    c = {};
    c.enabled = preset->strengthPercent > 0;
    c.adaptiveGate = preset->adaptiveGate;
    c.quietRiseQ31 = preset->quietRiseQ31;
    // After the reset, which would wipe the edges, and before the loop, which needs bandCount. The
    // curves must hold an entry for each band found.
    Zelvo_D_DRC_calc_bins(compressor, edges_hz, fft_length);
    const int32_t strength_q19 = divide_q(preset->strengthPercent, 100, kDbQ);
    for (int i = 0; i < c.bandCount; ++i) {
        DdrcBand& band = c.bands[i];
        band.preset = curves[i];
        for (DdrcKnee& point : band.preset) {
            point.gainDbQ19 = mul_shift(point.gainDbQ19, strength_q19, kDbQ);
        }
        band.curve = band.preset;
        // dB of gain for each dB of level between the open gate and the loud knee: from 8 dB at
        // -46 to 4 dB at -12 it is -4 / 34, about -0.12. The adaptive gate moves the open knee
        // along this line.
        band.slopeQ26 = divide_q(sub32(band.preset[kLoud].gainDbQ19, band.preset[kGateOpen].gainDbQ19),
                                 sub32(band.preset[kLoud].levelDbQ19, band.preset[kGateOpen].levelDbQ19), 26);
        band.riseRatioQ31 = rise_ratio_q31(band.preset);
        band.gainQ26 = kUnityQ26;
        band.noiseDbQ19 = add32(first_noise_db_q19, std::max(i - 1, 0) * kFirstNoiseSlopeDbQ19);
    }
}

int32_t ddrc_check_params(const AudioDdrcParams& params)
{
    return outside(params.noiseCeilingDb, kLowestNoiseCeilingDb, 0) ? kAudioDdrcNoiseCeilingOutOfRange : kAudioDdrcOk;
}

int32_t AudioDdrcInit(AudioDdrcState* state, uint16_t rate_index)
{
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    // The rise and the ceiling stay 0 from the memset, so until parameters come the estimate can
    // fall but has no rise of its own.
    state->settings.gateDepthDbQ19 = kFirstGateDepthDbQ19;
    state->settings.noiseFallQ31 = kNoiseFallQ31;
    state->hangoverFrames = kFirstHangoverFrames;
    state->fftLen = fixed_frame::geometry(rate_index).fftLen;
    Zelvo_D_DRC_compressor_init(&state->gate, &kGatePreset, kGateCurves, kGateEdgesHz, kFirstNoiseDbQ19, state->fftLen);
    Zelvo_D_DRC_compressor_init(&state->ceiling, &kCeilingPreset, kCeilingCurves, kCeilingEdgesHz, kFirstNoiseDbQ19,
                                state->fftLen);
    return kAudioDdrcOk;
}

int32_t AudioDdrcSetParams(AudioDdrcState* state, const AudioDdrcParams* params)
{
    if (const int32_t code = ddrc_check_params(*params); code != kAudioDdrcOk) {
        return code;
    }
    state->settings.gateDepthDbQ19 = params->gateDepthDb * kOneDbQ19;
    state->settings.noiseRiseQ31 = params->noiseRiseQ10 << 21;
    state->settings.noiseCeilingDbQ19 = params->noiseCeilingDb * kOneDbQ19;
    return kAudioDdrcOk;
}

int32_t AudioDdrcGetParams(const AudioDdrcState* state, AudioDdrcParams* params)
{
    params->gateDepthDb = static_cast<uint8_t>(state->settings.gateDepthDbQ19 / kOneDbQ19);
    params->noiseRiseQ10 = static_cast<uint8_t>(state->settings.noiseRiseQ31 >> 21);
    params->noiseCeilingDb = static_cast<int8_t>(state->settings.noiseCeilingDbQ19 / kOneDbQ19);
    return kAudioDdrcOk;
}

// ---- One band ----

int32_t Zelvo_D_DRC_drc_gain(int32_t level_db_q19, const DdrcKnee* knees)
{
    // Each dB above full scale is taken off again: with -4 dB at the last knee, a level of 3 dB
    // gets -7 dB and comes out at -4.
    if (level_db_q19 > 0) {
        return sub32(knees[kFullScale].gainDbQ19, level_db_q19);
    }
    if (level_db_q19 <= knees[kGateClosed].levelDbQ19) {
        return knees[kGateClosed].gainDbQ19;
    }
    for (int i = 1; i < kDdrcKnees; ++i) {
        const DdrcKnee& from = knees[i - 1];
        const DdrcKnee& to = knees[i];
        if (level_db_q19 <= to.levelDbQ19) {
            // A straight line in dB: at -50 dB, between -6 dB at -55 and 0 dB at -45, the share is
            // one half and the gain -3 dB.
            const int32_t share_q30 =
                divide_q(sub32(level_db_q19, from.levelDbQ19), sub32(to.levelDbQ19, from.levelDbQ19), 30);
            return add32(from.gainDbQ19, mul_shift(sub32(to.gainDbQ19, from.gainDbQ19), share_q30, 30));
        }
    }
    return knees[kFullScale].gainDbQ19;
}

int32_t Zelvo_D_DRC_at_re_update_gain(int32_t wanted_q26, int32_t old_q26, int32_t rise_q31, int32_t fall_q31,
                                      int32_t rise_ratio_q31)
{
    // A gate that has far to go opens at once: the start of a word must not be lost.
    const bool far_below = mul_round_q31(wanted_q26, rise_ratio_q31) > old_q26;
    // This is the weight of the old gain. For a wanted gain of 1 and a ratio of 0.63, an old gain
    // of 0.5 jumps to 1, while 0.7 with a rise weight of 0.8 moves to 0.76. A fall is settled
    // first, whatever the ratio.
    const int32_t keep_q31 = old_q26 > wanted_q26 ? fall_q31 : far_below ? 0 : rise_q31;
    return add32(wanted_q26, mul_round_q31(sub32(old_q26, wanted_q26), keep_q31));
}

int32_t Zelvo_D_DRC_pow_at_re_update(int32_t energy, int32_t power, int32_t attack_q31, int32_t release_q31,
                                     int32_t drop_q31)
{
    // Old power 1000: an energy of 50 is below a tenth and gives 51, one of 200 with a release
    // weight of 0.5 gives 601. The added 1 keeps the power above zero, which has no value in dB.
    const bool dropped = energy < mul_round_q31(power, drop_q31);
    const int32_t keep_q31 = dropped ? 0 : power <= energy ? attack_q31 : release_q31;
    return sat32(int64_t{energy} + mul_round_q31(sub32(power, energy), keep_q31) + 1);
}

// ---- A frame ----

void Zelvo_D_DRC_agc_noise_gate_adj(DdrcCompressor* compressor, int32_t depth_db_q19, const int32_t* offsets,
                                    int32_t* last_offsets, int32_t level, int32_t* last_level)
{
    for (int i = 0; i < compressor->bandCount; ++i) {
        DdrcBand& band = compressor->bands[i];
        const int32_t offset = i < kAudioDdrcOffsets ? offsets[i] : 0;
        // Goes into the preset, since the curve is copied from it afterwards in each frame.
        band.preset[kGateClosed].gainDbQ19 = neg32(depth_db_q19);
        // Offsets and level move the noise by their change, not by their value, so a steady offset
        // is counted once: going from 3 to 5 dB adds 2 dB.
        band.noiseDbQ19 = std::max(add32(band.noiseDbQ19, sub32(offset, last_offsets[i])), kLowestNoiseDbQ19);
        band.noiseDbQ19 = add32(band.noiseDbQ19, sub32(level, *last_level));
        last_offsets[i] = offset;
    }
    *last_level = level;
}

void Zelvo_D_DRC_noise_estimate(DdrcCompressor* compressor, int32_t rise_q31, int32_t fall_q31, int32_t hangover_frames,
                                int32_t ceiling_db_q19)
{
    // While the hangover runs the estimate stands still, so that the tail of a voiced stretch is
    // not learnt as noise.
    if (hangover_frames != 0 || compressor->adaptiveGate == 0) {
        return;
    }
    for (DdrcBand& band : bands_of(*compressor)) {
        const int32_t level_db_q19 = zelvo_common_power2dB(band.energy, kPowerQ, kDbQ);
        // Only a rise is capped. At 1 percent, a band 20 dB above its noise raises it by 0.04 dB,
        // while one 20 dB below lowers it by 0.2 dB.
        const int32_t distance_db_q19 = std::min(sub32(level_db_q19, band.noiseDbQ19), kLargestNoiseStepDbQ19);
        const int32_t step_db_q19 = level_db_q19 <= kSilenceDbQ19
                                        ? -kSilenceFallDbQ19
                                        : mul_round_q31(distance_db_q19, distance_db_q19 >= 0 ? rise_q31 : fall_q31);
        band.noiseDbQ19 = std::min(add32(band.noiseDbQ19, step_db_q19), ceiling_db_q19);
    }
}

void Zelvo_D_DRC_adaptive_noise_gate(DdrcCompressor* compressor)
{
    for (int i = 0; i < compressor->bandCount; ++i) {
        DdrcBand& band = compressor->bands[i];
        // Copied anew in each frame, so the shifts below never add up.
        DdrcCurve& curve = band.curve = band.preset;
        // Noise at -40 dB in the gate's third band asks for -25 dB, below the other two limits of
        // -17 and -10. The preset opens at -46, so both gate knees move up by 21 dB, and the open
        // gain falls from 8 to about 5.5 dB. A quiet background leaves the preset as it is.
        const int32_t open_db_q19 =
            std::min({add32(band.noiseDbQ19, for_band(kOpenAboveNoiseDbQ19, i)),
                      sub32(curve[kLoud].levelDbQ19, kOpenBelowLoudKneeDbQ19), kHighestOpenDbQ19});
        const int32_t shift_db_q19 = sub32(open_db_q19, curve[kGateOpen].levelDbQ19);
        if (compressor->adaptiveGate != 0 && shift_db_q19 > 0) {
            curve[kGateClosed].levelDbQ19 += shift_db_q19;
            curve[kGateOpen].levelDbQ19 = open_db_q19;
            curve[kGateOpen].gainDbQ19 = add32(curve[kGateOpen].gainDbQ19, mul_shift(shift_db_q19, band.slopeQ26, 26));
        }
    }
}

void Zelvo_D_DRC_band_pow_update(DdrcCompressor* compressor, const int32_t* spectrum, int32_t exponent,
                                 int32_t fft_length, int32_t* /*work*/)
{
    if (fft_length != 128 && fft_length != 256 && fft_length != 512 && fft_length != 1024) {
        return;
    }
    // A tone's energy in the bins grows with the square of the length.
    const int length_bits = std::countr_zero(static_cast<uint32_t>(fft_length));
    // Energies are squares, so the exponent and the length count twice: 256 points at exponent 0
    // shift by 14, 512 by 12, which cancels the fourfold energy. The sum is made in 64 bits and
    // saturated, so an extreme exponent cannot wrap.
    const Spectrum bins = {spectrum, fft_length / 2, sat16(30 - 2 * (length_bits + int64_t{exponent}))};
    int first_bin = 0;
    for (int i = 0; i < compressor->bandCount; ++i) {
        DdrcBand& band = compressor->bands[i];
        band.energy = band_energy(bins, first_bin, band.lastBin);
        band.power = Zelvo_D_DRC_pow_at_re_update(band.energy, band.power, kPowerAttackQ31,
                                                  for_band(kPowerReleaseQ31, i), kPowerDropQ31);
        band.levelDbQ19 = zelvo_common_power2dB(band.power, kPowerQ, kDbQ);
        first_bin = band.lastBin + 1;
    }
}

void Zelvo_D_DRC_calc_gains(DdrcCompressor* compressor)
{
    for (int i = 0; i < compressor->bandCount; ++i) {
        DdrcBand& band = compressor->bands[i];
        const int32_t wanted_db_q19 = Zelvo_D_DRC_drc_gain(band.levelDbQ19, band.curve.data());
        // Above -30 dB a fall gives the old gain no weight, so a loud sound is turned down at
        // once; quiet bands glide down.
        const bool quiet = band.levelDbQ19 <= kQuietDbQ19;
        band.gainQ26 = Zelvo_D_DRC_at_re_update_gain(zelvo_common_db2decimal(wanted_db_q19, 20, kDbQ, 26), band.gainQ26,
                                                     quiet ? compressor->quietRiseQ31 : kLoudRiseQ31,
                                                     quiet ? for_band(kQuietFallQ31, i) : 0, band.riseRatioQ31);
        // The conversion is for powers, 10 log10, and the gain is an amplitude, so it is doubled:
        // 0.5 gives -3 dB, then -6 dB.
        band.gainDbQ19 = 2 * zelvo_common_power2dB(band.gainQ26, 26, kDbQ);
    }
}

void Zelvo_D_DRC_compressor_pre(const int32_t* spectrum, int32_t exponent, DdrcCompressor* compressor,
                                int32_t /*voiced*/, int32_t scale_q26, const DdrcSettings* settings,
                                int32_t hangover_frames, int32_t fft_length, int32_t* work)
{
    if (compressor->enabled == 0) {
        return;
    }
    // The estimate reads band.energy before it is measured anew below, so it works on the frame
    // before. The curve must be rebuilt before keep_only_gate, or its boosts would come back, and
    // the levels must be measured before the gains.
    Zelvo_D_DRC_noise_estimate(compressor, settings->noiseRiseQ31, settings->noiseFallQ31, hangover_frames,
                               settings->noiseCeilingDbQ19);
    Zelvo_D_DRC_adaptive_noise_gate(compressor);
    if (scale_q26 == 0) {
        keep_only_gate(*compressor);
    }
    Zelvo_D_DRC_band_pow_update(compressor, spectrum, exponent, fft_length, work);
    Zelvo_D_DRC_calc_gains(compressor);
}

void Zelvo_D_DRC_compressor_post_fliter(int32_t* spectrum, const DdrcCompressor* compressor, int32_t fft_length,
                                        int32_t* work)
{
    if (compressor->enabled == 0) {
        return;
    }
    int first_bin = 0;
    for (int i = 0; i < compressor->bandCount; ++i) {
        const DdrcBand& band = compressor->bands[i];
        first_bin = lay_step(work, first_bin, band.lastBin, Zelvo_EQ_FIR_get_gain(band.gainDbQ19, kDbQ));
    }
    auto* const response_q13 = reinterpret_cast<int16_t*>(work + kGainWords);
    // The rate follows from the length: 256 points mean 8000 Hz, 512 mean 16000. The gains lie at
    // the start of work and the design gets what follows them.
    Zelvo_DEQ_Init_Coe_FFT_common(response_q13, work, fft_length * 8000 / 256, kAdaptiveQ, 0, work + kGainWords);
    Zelvo_DEQ_FIR_Filter_Q(spectrum, response_q13, kAdaptiveQ, fft_length / 2 + 1);
}

int32_t Zelvo_D_DRC_Apply(AudioDdrcState* state, int32_t* spectrum, int32_t exponent, int32_t voiced,
                          const int32_t* offsets, int32_t level, int32_t* work)
{
    if (state == nullptr) {
        return kAudioDdrcOk;
    }
    AudioDdrcState& s = *state;
    if (!g_ddrcHasRun) {
        g_ddrcHasRun = true;
        s.lastLevel = level;
    }
    // A voiced frame sets 3, and the count falls before it is used: the next two unvoiced frames
    // hold the noise estimate, the third updates it.
    s.hangoverFrames = voiced != 0 ? kHangoverFrames : std::max<int16_t>(s.hangoverFrames - 1, 0);
    Zelvo_D_DRC_agc_noise_gate_adj(&s.gate, s.settings.gateDepthDbQ19, offsets, s.lastOffsets, level, &s.lastLevel);

    // Both measure the spectrum as it came.
    Zelvo_D_DRC_compressor_pre(spectrum, exponent, &s.gate, voiced, 0, &s.settings, s.hangoverFrames, s.fftLen, work);
    // A scale other than 0 keeps the whole curve, where the 0 passed for the gate strips its
    // boosts.
    Zelvo_D_DRC_compressor_pre(spectrum, exponent, &s.ceiling, voiced, kUnityQ26, &s.settings, s.hangoverFrames,
                               s.fftLen, work);
    // One after the other in the same work area; the second filters what the first has left, so
    // the gains multiply.
    Zelvo_D_DRC_compressor_post_fliter(spectrum, &s.gate, s.fftLen, work);
    Zelvo_D_DRC_compressor_post_fliter(spectrum, &s.ceiling, s.fftLen, work);
    return kAudioDdrcOk;
}

/*
 * Turns packed band gains into two frequency responses and multiplies microphone spectra by them.
 * AudioCalibrationInit has to run first, because the rate it stores decides both how the responses
 * are designed and how many bins are filtered. Setting parameters unpacks the record, designs a
 * response for each slot in the scratch and keeps the results in the state. Applying a response
 * doesn't look at the slot's switch, so the caller must.
 */
#include "algo/chain_fixed/pre/calibration.h"

#include <algorithm>

#include "algo/chain_fixed/eq/fir_design.h"
#include "algo/common/bit_fields.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/table_tools.h"

namespace {

// A gain g is found at entry 16 + g, so the range -16 ... 15 uses exactly the entries 0 ... 31.
constexpr int kZeroDb = 16;  // its index in the table of gains
constexpr int kResponseBits = 9;

// A curve's six bytes: bit 0 is the switch, then come three gains of five bits in each 16-bit word.
constexpr int kCurveBytes = 6;
// The step from 26 to 32 leaves bit 31 empty, so that no gain straddles two words.
constexpr int kGainPlaces[kCalibrationBands] = {1, 6, 11, 16, 21, 26, 32, 37, 42};

// The record's layout, for both directions: calls visit(field, place) for each field.
template <typename Curves, typename Visit>
void for_each_field(Curves& curves, Visit visit)
{
    int first_byte = 0;
    for (auto& curve : curves) {
        visit(curve.enable, {first_byte, 0, 1});
        for (int band = 0; band < kCalibrationBands; ++band) {
            // The place is byte, bit and width: the gain at bit 26 lies in byte 3 from bit 2. The
            // one at bit 6 runs on into the next byte.
            visit(curve.bandGainBy2Db[band], {first_byte + kGainPlaces[band] / 8, kGainPlaces[band] % 8, 5});
        }
        first_byte += kCurveBytes;
    }
}

// Takes 10,272 bytes, which leaves 8 of the promised 10,280 for aligning its start.
struct DesignWork {
    int32_t rootsQ24[516];
    int32_t transforms[2 * 1024 + 4];
};

int32_t bins_at(int32_t rate)
{
    // Half the transform length plus one; a rate other than 8000 or 16000 gets 513.
    return rate == 8000 ? 129 : rate == 16000 ? 257 : 513;
}

void design(int16_t* response, const AudioCalibrationCurve& curve, int32_t rate, DesignWork& work)
{
    const auto& edges = G_AUDIO_COMMON_MICCALIBSBIN_TAB;
    // Bins 0 ... 63 stay at 0 dB, since the bands begin at bin 64.
    std::fill_n(work.rootsQ24, edges[1], G_AUDIO_COMMON_MICALIBLINEARGAIN_TABLE[kZeroDb]);
    for (size_t band = 0; band < kCalibrationBands; ++band) {
        // All 513 bins are filled whatever the rate. A gain of -6 in band 0 puts entry 10, about
        // 0.501 in Q24, into bins 64 ... 79.
        std::fill(work.rootsQ24 + edges[band + 1], work.rootsQ24 + edges[band + 2],
                  G_AUDIO_COMMON_MICALIBLINEARGAIN_TABLE[static_cast<size_t>(kZeroDb + curve.bandGainBy2Db[band])]);
    }
    Zelvo_DEQ_Init_Coe_FFT_common(response, work.rootsQ24, rate, kResponseBits, 0, work.transforms);
}

}  // namespace

constexpr std::array<int32_t, 32> G_AUDIO_COMMON_MICALIBLINEARGAIN_TABLE = fixed_frame::rounded_table<int32_t, 32>(
    [](int j) { return (1 << 24) * fixed_frame::amplitude_of_db(j - kZeroDb); });

// Bins are 31.25 Hz apart, so 64 is 2 kHz and 80 is 2.5 kHz.
constexpr std::array<int16_t, 11> G_AUDIO_COMMON_MICCALIBSBIN_TAB = {0, 64, 80, 96, 112, 129, 160, 192, 224, 257, 513};

AudioCalibrationCurves unpack_calibration(const AudioCalibrationParams& packed)
{
    AudioCalibrationCurves curves = {};
    for_each_field(curves, [&]<typename Field>(Field& field, bit_field::Place place) {
        field = bit_field::read<Field>(packed.bytes, place);
    });
    return curves;
}

AudioCalibrationParams pack_calibration(const AudioCalibrationCurves& curves)
{
    AudioCalibrationParams packed = {};
    for_each_field(curves, [&](int field, bit_field::Place place) { bit_field::write(packed.bytes, place, field); });
    return packed;
}

extern "C" {

int32_t AudioCalibrationInit(AudioCalibrationState* state, int16_t rate_index)
{
    if (state == nullptr) {
        return kCalibrationNullState;
    }
    state->rate = fixed_frame::geometry(rate_index).rateHz;
    return kCommonOk;
}

int32_t AudioCalibrationSetParams(AudioCalibrationState* state, const AudioCalibrationParams* params, void* scratch)
{
    if (state == nullptr) {
        return kCalibrationNullState;
    }
    if (params == nullptr) {
        return kCalibrationNullParams;
    }
    if (scratch == nullptr) {
        return kCalibrationNullScratch;
    }
    // Kept packed, so reading the parameters gives back the record as it came.
    state->params = *params;
    const AudioCalibrationCurves curves = unpack_calibration(*params);
    state->enable1 = curves[0].enable;
    state->enable2 = curves[1].enable;
    DesignWork& work = *fix::aligned_work<DesignWork>(scratch);
    // Both are designed even when switched off, one after the other in the same work area.
    design(state->response1, curves[0], state->rate, work);
    design(state->response2, curves[1], state->rate, work);
    return kCommonOk;
}

int32_t AudioCalibrationGetParams(const AudioCalibrationState* state, AudioCalibrationParams* params)
{
    if (state == nullptr) {
        return kCalibrationNullState;
    }
    if (params == nullptr) {
        return kCalibrationNullParams;
    }
    *params = state->params;
    return kCommonOk;
}

int32_t AudioCalibrationApply(const AudioCalibrationState* state, int16_t channel, int32_t* spectrum)
{
    if (channel != 1 && channel != 2) {
        return kCalibrationBadChannel;
    }
    if (state == nullptr) {
        return kCalibrationNullState;
    }
    Zelvo_DEQ_FIR_Filter_Q(spectrum, channel == 1 ? state->response1 : state->response2, kResponseBits,
                           bins_at(state->rate));
    return kCommonOk;
}

}  // extern "C"

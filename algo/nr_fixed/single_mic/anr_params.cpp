// Between the stored parameter record and its fields by name.
#include <array>

#include "algo/common/bit_fields.h"
#include "algo/nr_fixed/single_mic/anr.h"

// Translates between the 22-byte parameter record and the named tuning values. One table of places
// serves both directions, so a field read from some bits is written back to the same bits.
// Unpacking walks the table, then looks up the weight that mpcIdx selects; packing walks it over a
// const tuning and leaves that weight out.
extern "C" TALKWELL_API const std::array<int16_t, 8> zelvo_anr_mpc_param;
const std::array<int16_t, 8> zelvo_anr_mpc_param = {
    22938, 24576, 26214, 27853, 29491, 31130, 31949, 32767,  // 0.7 ... 0.95 by 0.05, 0.975, 1
};

namespace {

// The record's layout, for both directions: calls visit(field, place) for each field.
template <typename Tuning, typename Visit>
void for_each_field(Tuning& t, Visit visit)
{
    // A place is {byte, first bit, width}, then the step and the value of raw 0, which default to
    // 1 and 0.
    visit(t.minGainIdxNormal, {{0, 0, 5}});
    visit(t.minGainIdxQuiet, {{0, 5, 5}});
    visit(t.minGainIdxLoud, {{0, 10, 5}});
    visit(t.tcsGainModes, {{2, 0, 4}});
    visit(t.gainModifyOn, {{2, 4, 1}});
    visit(t.mcCouplingOn, {{2, 5, 1}});
    visit(t.preShiftOn, {{2, 6, 1}});
    visit(t.musicProtectOn, {{2, 7, 1}});
    visit(t.specVarCheckOn, {{2, 8, 1}});
    visit(t.windQuietClear, {{2, 9, 1}});
    visit(t.hbFlagA, {{2, 14, 1}});
    visit(t.hbFlagB, {{2, 15, 1}});
    visit(t.quietNoiseLevel, {{4, 0, 4}, 4});
    // Raw 3 means 20 + 3 * 8 = 44, and the largest raw value, 15, means 140.
    visit(t.loudNoiseLevel, {{4, 4, 4}, 8, 20});
    visit(t.overEstIdx, {{5, 0, 4}});
    visit(t.hbOverEstIdx, {{5, 4, 4}});
    visit(t.noiseFloor, {{6, 0, 4}, 8});
    visit(t.noiseCeil, {{6, 4, 4}, 8});
    visit(t.vad1Param, {{7, 0, 4}, 4, 2});
    visit(t.hbParamA, {{7, 4, 4}, 2});
    visit(t.noiseSmoothCoef, {{8, 0, 8}, 32, 22938});
    visit(t.preShift, {{9, 0, 3}});
    visit(t.periodDetectLevel, {{9, 3, 3}});
    visit(t.lowBinsMuted, {{9, 6, 2}});
    visit(t.speechLevelThr, {{10, 0, 5}, 2, 25});
    visit(t.smoothMagCeil, {{10, 5, 3}, 512});
    visit(t.cepsParam, {{11, 0, 6}, 2});
    visit(t.vad3Mode, {{11, 6, 2}});
    visit(t.vad3ThrA, {{12, 0, 7}, 16});
    visit(t.vad3ThrB, {{12, 7, 9}, 2, 127});
    visit(t.normalSmoothCoef, {{14, 0, 11}, 4, 3830});
    // The step is negative: raw 0 gives 2022, raw 31 gives 2022 - 31 * 64 = 38.
    visit(t.hbParamB, {{14, 11, 5}, -64, 2022});
    visit(t.mpcIdx, {{16, 0, 3}});
    visit(t.pitchMode, {{16, 3, 2}});
    visit(t.vad1Flag, {{16, 5, 1}});
    visit(t.vadOrOn, {{16, 6, 1}});
    visit(t.bandPostGainOn, {{16, 7, 1}});
    visit(t.silCntIdx, {{17, 0, 8}});
    visit(t.noiseCeil2, {{18, 0, 8}});
    visit(t.lowBandFlagThr, {{19, 0, 4}});
    visit(t.gainCapBin, {{19, 4, 4}, 16, 128});
    visit(t.gainCap, {{20, 0, 16}});
}

}  // namespace

AnrTuning anr_unpack_params(const AudioAnrParams& params)
{
    AnrTuning tuning{};
    for_each_field(tuning, [&params]<typename Field>(Field& field, bit_field::SteppedPlace place) {
        field = bit_field::read_steps<Field>(params.packed, place);
    });
    // Must follow the loop, which fills mpcIdx; its three bits cannot index past the eight
    // weights.
    tuning.mpcWeight = zelvo_anr_mpc_param[tuning.mpcIdx];
    return tuning;
}

AudioAnrParams anr_pack_params(const AnrTuning& tuning)
{
    // Bits that no field owns, such as bit 15 of the first word, start as 0, so unpacking and
    // packing a record doesn't carry them over.
    AudioAnrParams params{};
    for_each_field(tuning, [&params](int value, bit_field::SteppedPlace place) {
        bit_field::write_steps(params.packed, place, value);
    });
    return params;
}

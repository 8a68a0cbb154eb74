/*
 * Checks the compensation tables and turns them into what the downlink applies: a response for
 * each bin in the equaliser's own record, and a bank of bells in the shared record. Right after a
 * parked reset the tables are stored with it and nothing is designed. Otherwise state, scratch and
 * values are checked first, and then the bells and the responses are designed. The checks come
 * before the first write, so a refused set leaves the compensation in force as it was.
 */
#include "algo/chain_fixed/compensation.h"

#include <cstdlib>

#include "algo/chain_fixed/chain.h"
#include "algo/chain_fixed/eq/fir_design.h"
#include "algo/common/carver.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/idioms.h"

namespace {

constexpr int kLowestBinGainHalfDb = -100;
constexpr int kHighestBinGainHalfDb = 60;
constexpr int kLargestBellGainDb = 40;
// A tenth in Q15 is 3276.8, rounded up here, so 400 tenths of a dB come to 1310800 instead of
// 1310720, about 40.002 dB.
constexpr int32_t kTenthQ15 = 3277;
static_assert(kVoiceMaxBells == kCommonMaxBiquads);

// ---- Bells ----

// The places of the earpiece's or the loudspeaker's bells in the shared record.
struct BellBank {
    AudioBiquadState* sections;
    AudioBiquadState* ahead;  // copies for the level prediction
    int32_t (*paramsQ15)[kBiquadParamCount];
    int16_t* skip;
};

using BellParams = std::array<int32_t, kBiquadParamCount>;  // all of them in Q15

// Brings the coarse and the fine form of a bell to one. The centre comes from `bells` in either
// case, and even 65535 Hz fits 32 bits as 2147450880. A fine gain of 55 tenths becomes 180235,
// about 5.5 dB.
BellParams bell_params(const AudioVoiceBiquadTable& table, int k)
{
    const AudioVoiceBiquadTable::Bell bell = table.bells[k];
    const AudioVoiceBiquadTable::FineBell fine = table.fine[k];
    const bool use_fine = table.useFine == 1;
    BellParams params{};
    params[kBiquadCentreHz] = bell.centreHz * fix::kOneQ15;
    // A fine gain beyond the limit is pulled back to 40 dB, whereas bells_are_usable refuses a
    // coarse one.
    const int fine_gain = std::clamp<int>(fine.gainTenthDb, -10 * kLargestBellGainDb, 10 * kLargestBellGainDb);
    params[kBiquadGainDb] = use_fine ? fine_gain * kTenthQ15 : bell.gainDb * fix::kOneQ15;
    params[kBiquadQuality] = use_fine ? fine.qualityTenths * kTenthQ15 : bell.quality * fix::kOneQ15;
    return params;
}

// A bell that would ring for ever changes nothing, and neither does one without a centre or a width, with which tables
// are filled up.
void design_bell(AudioBiquadState& section, const BellParams& params)
{
    // Stability is judged on the finished coefficients, so the section is designed first and, if
    // need be, initialised again with its own rate and type.
    AudioBiquadSetparam(&section, params.data());
    if (!biquad_is_stable(section)) {
        AudioBiquadInit(&section, section.rate, section.type);
    }
}

bool bells_are_usable(const AudioVoiceBiquadTable& table)
{
    if (outside(table.count, 0, kVoiceMaxBells)) {
        return false;
    }
    for (int k = 0; k < table.count; ++k) {
        // Within the count, a bell whose centre, gain and quality are all 0 is refused, so a count
        // of 3 with two bells filled in fails. The coarse gain is tested even if the fine one will
        // be used.
        if (bell_params(table, k) == BellParams{} || std::abs(table.bells[k].gainDb) > kLargestBellGainDb) {
            return false;
        }
    }
    return true;
}

void design_bells(const AudioVoiceBiquadTable& table, const BellBank& bank)
{
    for (int k = 0; k < table.count; ++k) {
        // At 16 kHz a centre of 8000 Hz is skipped and one of 7999 Hz runs. A skipped place keeps
        // its earlier section and still belongs to the count, so whoever runs the bells has to
        // look at the mark.
        if (table.bells[k].centreHz >= bank.sections[k].rate / 2) {
            bank.skip[k] = 1;
            continue;
        }
        const BellParams params = bell_params(table, k);
        std::ranges::copy(params, bank.paramsQ15[k]);
        design_bell(bank.sections[k], params);
        // Copied whole and after the design, so that the prediction starts from the same section
        // as the sound.
        bank.ahead[k] = bank.sections[k];
    }
}

// ---- The response for each bin ----

bool in_range(const AudioVoiceFirTable& table)
{
    // All 512 entries must hold, even those beyond the last bin of a low rate.
    return std::ranges::all_of(
        table.gainHalfDb, [](int8_t gain) { return gain >= kLowestBinGainHalfDb && gain <= kHighestBinGainHalfDb; });
}

// Only an enabled equaliser would apply them.
bool responses_are_usable(const AudioVoiceState& state, const AudioVoiceFirTable& receiver,
                          const AudioVoiceFirTable& speaker)
{
    // With the main equaliser on, both tables must hold, though the device mode picks one of them.
    // With it off, the second loudspeaker's equaliser needs the earpiece's alone.
    if (state.en.speaker.eq) {
        return in_range(receiver) && in_range(speaker);
    }
    return state.stereo == 0 || !state.en2.eq || in_range(receiver);
}

void design_response(AudioEqFirState* eq, const AudioVoiceFirTable& table, uint16_t rate_index,
                     const AudioVoiceMemBlock& scratch)
{
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(rate_index);
    const int bins = geometry.fftLen / 2 + 1;
    Carver memory = carve(scratch.memory, scratch.size);
    auto* const roots_q24 = memory.take<int32_t>(bins * sizeof(int32_t));

    // Starting from 0 keeps the common Q fit for unity gain even if the table holds nothing but
    // cuts.
    int32_t largest = 0;
    for (int bin = 0; bin < bins; ++bin) {
        // The table may end before the bins do: of the 513 bins of a 1024-point transform, the
        // last takes entry 511 again.
        const int8_t gain_half_db = table.gainHalfDb[std::min<int>(bin, kVoiceTableBytes - 1)];
        largest = std::max<int32_t>(largest, gain_half_db);
        roots_q24[bin] = Zelvo_EQ_FIR_get_gain(gain_half_db, 1);
    }
    const int32_t q = Zelvo_EQ_GetQ_Coe(largest);
    // The equaliser has to know the Q in which the response is written, so both get the same
    // value.
    eq_set_compensation_q(eq, q);
    Zelvo_DEQ_Init_Coe_FFT_common(eq_compensation_response(eq), roots_q24, geometry.rateHz, q, 0,
                                  memory.rest<int32_t>());
}

}  // namespace

uint32_t check_voice_compensation(const AudioVoiceState& state, const AudioVoiceCompensation& tables)
{
    return bells_are_usable(tables.iirReceiver) && bells_are_usable(tables.iirSpeaker) &&
                   responses_are_usable(state, tables.firReceiver, tables.firSpeaker)
               ? kVoiceOk
               : kVoiceBadCompensation;
}

uint32_t set_voice_compensation(AudioVoiceState& state, const AudioVoiceCompensation& tables,
                                AudioVoiceMemBlock* scratch)
{
    AudioVoiceIo io{};
    io.state = &state;
    io.scratch = scratch;
    return AudioVoiceSetCompensateEqParams(&io, &tables.firReceiver, &tables.firSpeaker, &tables.iirReceiver,
                                           &tables.iirSpeaker);
}

extern "C" {

uint32_t AudioVoiceCalcBqParams(AudioCommonState* common, const AudioVoiceBiquadTable* iir_receiver,
                                const AudioVoiceBiquadTable* iir_speaker)
{
    if (!bells_are_usable(*iir_receiver) || !bells_are_usable(*iir_speaker)) {
        return kVoiceBadCompensation;
    }
    common->recvBqCount = iir_receiver->count;
    common->spkBqCount = iir_speaker->count;
    design_bells(*iir_receiver, {common->recvBq, common->recvBqNext, common->recvBqParam, common->recvBqSkip});
    design_bells(*iir_speaker, {common->spkBq, common->spkBqNext, common->spkBqParam, common->spkBqSkip});
    return kVoiceOk;
}

uint32_t AudioVoiceSetCompensateEqParams(AudioVoiceIo* io, const AudioVoiceFirTable* fir_receiver,
                                         const AudioVoiceFirTable* fir_speaker,
                                         const AudioVoiceBiquadTable* iir_receiver,
                                         const AudioVoiceBiquadTable* iir_speaker)
{
    if (io == nullptr) {
        return kVoiceNullIo;
    }
    if (const uint32_t code = check_voice_state(io->state); code != kVoiceOk) {
        return code;
    }
    if (fir_receiver == nullptr || fir_speaker == nullptr || iir_receiver == nullptr || iir_speaker == nullptr) {
        return kVoiceNullTable;
    }
    AudioVoiceState& state = *io->state;
    fade_in_if_fresh(state);
    // Parking comes before the checks of scratch and values, so kVoiceOk says no more here than
    // that the tables were stored. They are copied, and the caller's need not outlive the call.
    if (reset_was_just_parked(state)) {
        AudioVoiceCompensation& parked = state.parked.compensation;
        parked.firReceiver = *fir_receiver;
        parked.firSpeaker = *fir_speaker;
        parked.iirReceiver = *iir_receiver;
        parked.iirSpeaker = *iir_speaker;
        return kVoiceOk;
    }
    VoiceSteps steps{check_voice_scratch(state, io->scratch)};
    steps.run([&] { return has_been_reset(state) ? kVoiceOk : kVoiceNotReady; });
    // Ahead of the bells, because AudioVoiceCalcBqParams writes to the shared record as soon as
    // its own check has passed.
    steps.run(
        [&] { return responses_are_usable(state, *fir_receiver, *fir_speaker) ? kVoiceOk : kVoiceBadCompensation; });
    steps.run([&] { return AudioVoiceCalcBqParams(state.common, iir_receiver, iir_speaker); });
    if (steps.code != kVoiceOk) {
        return steps.code;
    }
    design_response(state.dn.eq, state.deviceMode == kVoiceHandsFree ? *fir_speaker : *fir_receiver, state.rateIndex,
                    *io->scratch);
    // Asks for `stereo` alone, not for the mode and parameter that has_second_speaker wants too,
    // so this response is designed whether or not the second loudspeaker is in use.
    if (state.stereo != 0) {
        design_response(state.second.eq, *fir_receiver, state.rateIndex, *io->scratch);
    }
    return kVoiceOk;
}

}  // extern "C"

// Where the modules' states lie.
//
//   uplink block    AEC | FMP | AGC | DPGA | DRC | EQ | limiter | downlink ANR | reducers' region
//   downlink block  shared record | AGC | DRC | DDRC | EQ | de-esser | limiter | AVE | BWE | scenes
//                   and the second loudspeaker's modules
//
// TMNR, MMHF, MMHES and the uplink's ANR exclude each other and all begin at the region's start.
// WNR and HFNR run beside ANR and lie behind it.
#include "algo/chain_fixed/chain.h"
#include "algo/common/carver.h"

namespace {

constexpr uint32_t kReducerRegionBytes = 79752;
// Only the larger of HFNR and WNR is added to ANR, because the two share one place. The index 1
// picks the sizes for the rates above 8 kHz.
static_assert(kAudioMmhfStateBytes <= kReducerRegionBytes && kAudioTmnrStateBytes[1] <= kReducerRegionBytes &&
              kAudioMmhesStateBytes[1] <= kReducerRegionBytes &&
              kAnrStateBytes + std::max(kAudioHfnrStateBytes, kAudioWnrStateBytes[1]) <= kReducerRegionBytes);
// Carving starts right behind the record, so its length must keep the eight-byte alignment.
static_assert(kVoiceRecordBytes % 8 == 0);

// The states whose size depends on the configuration.
struct StateBytes {
    // A size of zero means that the configuration has no such state.
    uint32_t aec, fmp, agc, eq, common, bwe, work;
};

// Sizes with two variants go by band, where 16 and 32 kHz share the second; the AGC, the equaliser
// and the common record go by the rate itself. BWE exists only at 8 kHz, and the work buffer only
// when the scratch memory is smaller than kVoiceLargeScratchBytes.
StateBytes state_bytes(const AudioVoiceSysConfig& config, uint32_t min_scratch_bytes)
{
    const int band = config.rateIndex == kRateIndex8k ? 0 : 1;
    return {
        .aec = config.stereo != 0 ? kAudioAecDualStateBytes[band] : kAudioAecStateBytes[band],
        .fmp = fmp_state_bytes(band),
        .agc = kAudioAgcStateBytes[config.rateIndex],
        .eq = kAudioEqFirStateBytes[config.rateIndex],
        .common = audio_common_bytes(config.rateIndex),
        .bwe = config.rateIndex == kRateIndex8k ? kAudioBweStateBytes : 0,
        .work = min_scratch_bytes < kVoiceLargeScratchBytes ? kVoiceWorkBytes : 0,
    };
}

bool holds(const AudioVoiceMemBlock& block, uint32_t bytes)
{
    return block.memory != nullptr && block.size >= bytes;
}

// Null for no bytes.
template <typename State>
void place(State*& state, Carver& memory, uint32_t bytes = sizeof(State))
{
    // The pointer is written in both cases, so one from an earlier configuration can't linger.
    state = bytes != 0 ? memory.take<State>(bytes) : nullptr;
}

// The pointers are set for all the modules, though they overlap. Whichever is switched on has to
// be initialised first, since the bytes may hold another's state.
void carve_reducers(AudioVoiceState& state, Carver& memory)
{
    auto* const region = memory.take<uint8_t>(kReducerRegionBytes);
    state.up.anr = reinterpret_cast<AudioAnrState*>(region);
    state.up.tmnr = reinterpret_cast<AudioTmnrState*>(region);
    state.mmhf = reinterpret_cast<AudioMmhfState*>(region);
    state.mmhes = reinterpret_cast<AudioMmhesState*>(region);
    // WNR and HFNR get the same address, so they can't run together either unless HFNR is moved
    // later.
    state.up.wnr = reinterpret_cast<AudioWnrState*>(region + kAnrStateBytes);
    state.hfnr = reinterpret_cast<AudioHfnrState*>(region + kAnrStateBytes);
}

// The calls fix the order in memory. Their sizes are added up separately in voice_memory_needs, so
// a state added here must be added there too.
void carve_uplink(AudioVoiceState& state, const StateBytes& bytes, Carver& memory)
{
    place(state.up.aec, memory, bytes.aec);
    place(state.up.fmp, memory, bytes.fmp);
    place(state.up.agc, memory, bytes.agc);
    place(state.dpga, memory);
    place(state.up.drc, memory, kAudioDrcStateBytes);
    place(state.up.eq, memory, bytes.eq);
    place(state.limUp, memory);
    place(state.dn.anr, memory, kAnrStateBytes);
    carve_reducers(state, memory);
}

void carve_downlink(AudioVoiceState& state, const StateBytes& bytes, Carver& memory)
{
    place(state.common, memory, bytes.common);
    place(state.dn.agc, memory, bytes.agc);
    place(state.dn.drc, memory, kAudioDrcStateBytes);
    place(state.ddrc, memory, kAudioDdrcStateBytes);
    place(state.dn.eq, memory, bytes.eq);
    place(state.deesser, memory, kAudioDeesserStateBytes);
    place(state.limDn, memory);
    place(state.dn.ave, memory, kAudioAveStateBytes);
    place(state.bwe, memory, bytes.bwe);
    place(state.dnn, memory, kAudioDnnStateBytes);
}

// These are the six states that voice_memory_needs sums as one speaker. They follow the first
// speaker's in the downlink memory.
void carve_second_speaker(AudioVoiceSpeaker& speaker, const StateBytes& bytes, Carver& memory)
{
    place(speaker.eq, memory, bytes.eq);
    place(speaker.deesser, memory, kAudioDeesserStateBytes);
    place(speaker.ave, memory, kAudioAveStateBytes);
    place(speaker.bwe, memory, bytes.bwe);
    place(speaker.limiter, memory);
    place(speaker.ddrc, memory, kAudioDdrcStateBytes);
}

// MMHF fills the whole region, so HFNR can only run beside it from somewhere else.
void move_hfnr_to_spare_memory(AudioVoiceState& state, Carver& first_choice, Carver& second_choice)
{
    Carver& memory = first_choice.bytes_left() >= kAudioHfnrStateBytes ? first_choice : second_choice;
    // If neither place has room, HFNR keeps its address inside the region, and hfnr_overlaps_mmhf
    // reports that.
    if (memory.bytes_left() >= kAudioHfnrStateBytes) {
        place(state.hfnr, memory, kAudioHfnrStateBytes);
    }
}

}  // namespace

// HFNR's spare place isn't counted, as it is optional. With two loudspeakers the downlink doubles
// only the per-speaker part; the common record, AGC, DRC and DNN are counted once.
AudioVoiceMemoryNeeds voice_memory_needs(const AudioVoiceSysConfig& config, uint32_t min_scratch_bytes)
{
    constexpr uint32_t kLimiterBytes = sizeof(AudioLimiterState);
    constexpr uint32_t kDpgaBytes = sizeof(AudioDpgaState2);
    const StateBytes bytes = state_bytes(config, min_scratch_bytes);
    const uint32_t speaker =
        kAudioDdrcStateBytes + bytes.eq + kAudioDeesserStateBytes + kLimiterBytes + kAudioAveStateBytes + bytes.bwe;
    return {
        .record = kVoiceRecordBytes,
        .uplink = bytes.aec + bytes.fmp + bytes.agc + kDpgaBytes + kAudioDrcStateBytes + bytes.eq + kLimiterBytes +
                  kAnrStateBytes + kReducerRegionBytes + bytes.work,
        .downlink = bytes.common + bytes.agc + kAudioDrcStateBytes + kAudioDnnStateBytes +
                    (config.stereo != 0 ? 2 : 1) * speaker,
    };
}

// An external block that is large enough takes its share off the object. With only the uplink
// block fitting, memLen must cover the record and the downlink; a block that is too small saves
// nothing.
bool voice_memory_suffices(const AudioVoiceState& state, const AudioVoiceSysConfig& config)
{
    const AudioVoiceMemoryNeeds needs = voice_memory_needs(config, state.minScratch);
    return state.memLen >= needs.record + (holds(state.ext.blocks[0], needs.uplink) ? 0 : needs.uplink) +
                               (holds(state.ext.blocks[1], needs.downlink) ? 0 : needs.downlink);
}

// Call this only after voice_memory_suffices has returned true for the same configuration, because
// the sizes aren't checked again here.
void carve_voice_memory(AudioVoiceState& state, const AudioVoiceSysConfig& config)
{
    const AudioVoiceMemoryNeeds needs = voice_memory_needs(config, state.minScratch);
    auto& [uplink_block, downlink_block] = state.ext.blocks;
    // The blocks are references into the state, so one that is too small is forgotten there as
    // well, not just passed over here.
    uplink_block = holds(uplink_block, needs.uplink) ? uplink_block : AudioVoiceMemBlock{};
    downlink_block = holds(downlink_block, needs.downlink) ? downlink_block : AudioVoiceMemBlock{};

    // The object's own memory begins with the record, so only what lies behind it may be carved.
    Carver object = carve(reinterpret_cast<uint8_t*>(&state) + needs.record, state.memLen - needs.record);
    Carver external[] = {carve(uplink_block.memory, uplink_block.size),
                         carve(downlink_block.memory, downlink_block.size)};
    // Without external blocks both names mean the same carver, and the downlink then follows the
    // uplink.
    Carver& uplink = uplink_block.memory != nullptr ? external[0] : object;
    Carver& downlink = downlink_block.memory != nullptr ? external[1] : object;

    const StateBytes bytes = state_bytes(config, state.minScratch);
    carve_uplink(state, bytes, uplink);
    carve_downlink(state, bytes, downlink);
    // Clears the second speaker's pointers from an earlier stereo configuration.
    state.second = {};
    if (config.stereo != 0) {
        carve_second_speaker(state.second, bytes, downlink);
    }
    // Counted in the uplink's needs, so it has to come from the same carver.
    place(state.workBuf, uplink, bytes.work);
    // This must stay last: it may use only what the required states have left over.
    if (config.deviceMode == kVoiceHandsFree && config.secondMic != 0) {
        move_hfnr_to_spare_memory(state, uplink, object);
    }
}

// WNR is never moved out of the region, so its address marks the place where HFNR started.
bool hfnr_overlaps_mmhf(const AudioVoiceState& state)
{
    return static_cast<const void*>(state.hfnr) == state.up.wnr;
}

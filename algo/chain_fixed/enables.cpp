/*
 * Turns the enable words into a record of one byte for each module and back, and decides which set
 * comes into force. Both conversions go through a byte array as large as the record, so the order
 * of its fields must be that of the bits. The check refuses modules that exclude each other, drops
 * what the device mode has no use for, and stores the set last, so a refused one leaves the state
 * unchanged.
 */
#include "algo/chain_fixed/enables.h"

#include <bit>

#include "algo/chain_fixed/chain.h"

namespace {

// Bit k of a word is byte k of its half of the record.
constexpr int kUpModules = 14;
constexpr int kDownModules = 9;
// Fourteen uplink bytes and two unused ones come first; the nine downlink bits are three single
// modules and the loudspeaker's six.
constexpr int kDownFirstByte = 16;
using EnableBytes = std::array<uint8_t, sizeof(AudioVoiceModuleEnChar)>;

bool mode_excludes_a_module(uint16_t mode, const AudioVoiceModuleEnChar& en)
{
    const bool hands_free = mode == kVoiceHandsFree || mode == kVoiceHandsFreeOrHeadset;
    return (en.tmnr && mode != kVoiceHandset) || ((en.mmhf || en.hfnr) && !hands_free) ||
           (en.mmhes && mode != kVoiceHeadset);
}

bool two_reducers_want_one_memory(const AudioVoiceModuleEnChar& en)
{
    return en.anrUp && (en.tmnr || en.mmhf || en.mmhes);
}

}  // namespace

AudioVoiceSpeakerEnables speaker_enables(uint16_t down_bits)
{
    AudioVoiceModuleEnChar en{};
    AudioVoiceModuleEnBits2Char(0, down_bits, &en);
    return en.speaker;
}

uint16_t speaker_bits(const AudioVoiceSpeakerEnables& enables)
{
    AudioVoiceModuleEnChar en{};
    en.speaker = enables;
    AudioVoiceModuleEnBits bits{};
    AudioVoiceModuleEnChar2Bits(&en, &bits.up, &bits.down);
    return bits.down;
}

extern "C" {

void AudioVoiceModuleEnBits2Char(uint16_t up, uint16_t down, AudioVoiceModuleEnChar* enables)
{
    EnableBytes bytes{};
    for (int k = 0; k < kUpModules; ++k) {
        bytes[k] = (up >> k) & 1;
    }
    for (int k = 0; k < kDownModules; ++k) {
        bytes[kDownFirstByte + k] = (down >> k) & 1;
    }
    *enables = std::bit_cast<AudioVoiceModuleEnChar>(bytes);
}

void AudioVoiceModuleEnChar2Bits(const AudioVoiceModuleEnChar* enables, uint16_t* up, uint16_t* down)
{
    const auto bytes = std::bit_cast<EnableBytes>(*enables);
    const auto pack = [&](int first, int count) {
        unsigned bits = 0;
        for (int k = 0; k < count; ++k) {
            bits |= (bytes[first + k] & 1u) << k;
        }
        return static_cast<uint16_t>(bits);
    };
    *up = pack(0, kUpModules);
    *down = pack(kDownFirstByte, kDownModules);
}

uint32_t AudioVoiceEnableCheck(AudioVoiceState* state, AudioVoiceModuleEnChar* enables)
{
    AudioVoiceModuleEnChar& en = *enables;
    const uint16_t mode = state->deviceMode;
    if (mode_excludes_a_module(mode, en) || two_reducers_want_one_memory(en)) {
        return kVoiceModulesExcludeEachOther;
    }
    // Dropped without an error, and in the caller's record too. HFNR passes the check above in
    // both hands-free modes but stays on in kVoiceHandsFree alone, and needs a second microphone.
    en.hfnr = en.hfnr && mode == kVoiceHandsFree && state->secondMic != 0;
    en.wnr = en.wnr && mode == kVoiceHeadset && !en.mmhes;
    // Tested after the drop, so a beam that is off anyway cannot cause a refusal.
    if (en.hfnr && en.mmhf && hfnr_overlaps_mmhf(*state)) {
        return kVoiceModulesExcludeEachOther;
    }
    state->en = en;
    // Set in the state alone; the caller's fmp byte keeps what was asked for.
    state->en.fmp = en.aec && (en.anrUp || en.tmnr || en.wnr || en.mmhf || en.mmhes);
    return kVoiceOk;
}

}  // extern "C"

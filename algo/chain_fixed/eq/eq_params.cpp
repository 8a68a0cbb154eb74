// The equaliser's parameters between their packed and their named form.
#include "algo/chain_fixed/eq/eq_params.h"

#include <algorithm>

#include "algo/common/bit_fields.h"

using bit_field::flag;
using bit_field::get;
using bit_field::get_signed;
using bit_field::nibbles;
using bit_field::put;

namespace {

// Where the three groups of the knees' word begin.
constexpr int kLowerKneesBit = 0;
// Four lower knees of 6 bits take bits 0 to 23.
constexpr int kUpperKneesBit = 24;
// Eight knees of 6 bits end here, and four gains of 4 bits fill the 64-bit word to its top, so a
// wider field or a fifth region would not fit.
constexpr int kLowerGainsBit = 48;

// Takes both tunings because the whisper EQ's byte lies inside the dynamic EQ's packed record.
AudioDynamicEqParams pack_dynamic(const AudioDynamicEqTuning& dynamic, const AudioWhisperEqTuning& whisper)
{
    AudioDynamicEqParams p{};
    // A tilt of 3 with cutLows alone gives 3 + 64 = 0x43. The unused bits are carried along so
    // that they survive a round trip.
    p.whisperBits = static_cast<uint8_t>(put(whisper.tiltDb, 0, 3) | put(whisper.unusedBits, 3, 3) |
                                         put(whisper.cutLows, 6, 1) | put(whisper.flatten, 7, 1));
    p.smoothingQ9 = dynamic.smoothingQ9;
    p.unused = dynamic.unused;
    std::ranges::copy(dynamic.targetsEighthDb, p.targetsEighthDb);
    p.tapShift = dynamic.tapShift;
    p.maxDeviationDb = dynamic.maxDeviationDb;
    // The first argument lands in the low nibble: a dead zone of 2 and a limit of 6 give 0x62.
    p.limitBits = nibbles(dynamic.deadZoneDb, dynamic.limitDb);
    return p;
}

// Leaves whisperBits out; unpack_eq_params hands that byte to unpack_whisper.
AudioDynamicEqTuning unpack_dynamic(const AudioDynamicEqParams& p)
{
    return {
        .smoothingQ9 = p.smoothingQ9,
        .unused = p.unused,
        .targetsEighthDb = std::to_array(p.targetsEighthDb),
        .tapShift = p.tapShift,
        .maxDeviationDb = p.maxDeviationDb,
        .deadZoneDb = get(p.limitBits, 0, 4),
        .limitDb = get(p.limitBits, 4, 4),
    };
}

// Positions and widths mirror those in pack_dynamic, so the two must change together.
AudioWhisperEqTuning unpack_whisper(uint8_t bits)
{
    return {
        .tiltDb = get(bits, 0, 3), .unusedBits = get(bits, 3, 3), .cutLows = flag(bits, 6), .flatten = flag(bits, 7)};
}

AudioLevelEqParams pack_level(const AudioLevelEqTuning& level)
{
    // The loop ORs its fields in, so every word has to start at 0.
    AudioLevelEqParams p{};
    for (int r = 0; r < kAudioEqRegions; ++r) {
        const AudioEqRegionTuning& region = level.regions[r];
        // Modes 0, 1, 2, 0 for regions 0 to 3 give 1 << 2 | 2 << 4 = 0x24. With all regions flat
        // the byte is 0, which is also the off switch.
        p.modeBits |= put(region.mode, 2 * r, 2);
        p.floorBits |= put(region.floorFiveDbDown, 4 * r, 4);
        // Region 2, for example, has its lower knee at bit 12, its upper knee at bit 36 and its
        // gain at bit 56.
        p.kneeBits |= put(region.lowerKneeDbDown, kLowerKneesBit + 6 * r, 6) |
                      put(region.upperKneeDbDown, kUpperKneesBit + 6 * r, 6) |
                      put(region.lowerKneeGainTwoDb, kLowerGainsBit + 4 * r, 4);
        p.upperKneeGainBits |= put(region.upperKneeGainTwoDb, 4 * r, 4);
        p.slopeBits |= put(region.slopeQ4, 4 * r, 4);
    }
    for (int r = 0; r < kAudioEqRegions - 1; ++r) {
        // Copied by index: the packed record has alignment 1, so a uint16_t pointer into it, as a
        // range copy would use, might be misaligned.
        p.upperHz[r] = level.upperHz[r];
    }
    p.onlyWhileActive = level.onlyWhileActive;
    p.unused = level.unused;
    return p;
}

AudioLevelEqTuning unpack_level(const AudioLevelEqParams& p)
{
    AudioLevelEqTuning level{};
    for (int r = 0; r < kAudioEqRegions; ++r) {
        // The two gains are the signed fields here; read without their sign, -1 would come back as
        // 15.
        level.regions[r] = {
            .mode = get(p.modeBits, 2 * r, 2),
            .floorFiveDbDown = get(p.floorBits, 4 * r, 4),
            .lowerKneeDbDown = get(p.kneeBits, kLowerKneesBit + 6 * r, 6),
            .upperKneeDbDown = get(p.kneeBits, kUpperKneesBit + 6 * r, 6),
            .lowerKneeGainTwoDb = get_signed(p.kneeBits, kLowerGainsBit + 4 * r, 4),
            .upperKneeGainTwoDb = get_signed(p.upperKneeGainBits, 4 * r, 4),
            .slopeQ4 = get(p.slopeBits, 4 * r, 4),
        };
    }
    for (int r = 0; r < kAudioEqRegions - 1; ++r) {
        level.upperHz[r] = p.upperHz[r];
    }
    level.onlyWhileActive = p.onlyWhileActive;
    level.unused = p.unused;
    return level;
}

}  // namespace

AudioEqFirParams pack_eq_params(const AudioEqFirTuning& t)
{
    // Zeroing also settles the record's two spare bytes, which have no named counterpart:
    // unpacking drops them and packing writes 0.
    AudioEqFirParams p{};
    std::ranges::copy(t.gainsDb, p.gainsDb);
    for (int i = 0; i < kAudioEqHighBands / 2; ++i) {
        // Bands 0 and 1 share byte 0, bands 4 and 5 share byte 2, the even band in the low nibble.
        p.highGainBits[i] = nibbles(t.highGainSteps[2 * i], t.highGainSteps[2 * i + 1]);
    }
    p.equaliseTones = t.equaliseTones;
    p.extraDelayMs = t.extraDelayMs;
    p.rangeLowHz = t.rangeLowHz;
    p.rangeHighHz = t.rangeHighHz;
    p.rangeGainDb = t.rangeGainDb;
    p.compensationBits = nibbles(t.compensationFir, t.compensationBiquads);
    p.dynamic = pack_dynamic(t.dynamic, t.whisper);
    p.level = pack_level(t.level);
    return p;
}

AudioEqFirTuning unpack_eq_params(const AudioEqFirParams& p)
{
    AudioEqFirTuning t{};
    t.gainsDb = std::to_array(p.gainsDb);
    for (int band = 0; band < kAudioEqHighBands; ++band) {
        // Band 5 is read from byte 5 / 2 = 2 at bit 4.
        t.highGainSteps[band] = get_signed(p.highGainBits[band / 2], 4 * (band % 2), 4);
    }
    t.equaliseTones = p.equaliseTones;
    t.extraDelayMs = p.extraDelayMs;
    t.rangeLowHz = p.rangeLowHz;
    t.rangeHighHz = p.rangeHighHz;
    t.rangeGainDb = p.rangeGainDb;
    t.compensationFir = get(p.compensationBits, 0, 4);
    t.compensationBiquads = get(p.compensationBits, 4, 4);
    t.whisper = unpack_whisper(p.dynamic.whisperBits);
    t.dynamic = unpack_dynamic(p.dynamic);
    t.level = unpack_level(p.level);
    return t;
}

// Whatever bytes a parameter set holds, accepted or refused, the frames after it must be safe to run. The
// sanitizers are the judges; the checksum shows that every processor computes the same.
#include <gtest/gtest.h>

#include "algo/chain_fixed/level/test_stages.h"
#include "algo/common/test_tools.h"

namespace {

using namespace level_test;
using namespace signals;

// Chance bytes, moved just inside the limits.
void use_random_sets(Stages& stages, Random& random)
{
    // Every stage gets a fresh set here, and the limits are pulled in only as far as a set needs
    // to be accepted; within them the bytes stay random.
    auto agc = unpack_agc_params(random_record<AudioAgcParams>(random));
    agc.targetQuarterDb = std::clamp<int8_t>(agc.targetQuarterDb, -120, 120);
    agc.speechThresholdDb = std::min<int8_t>(agc.speechThresholdDb, -20);
    agc.maxGainQuarterDb = std::min<uint8_t>(agc.maxGainQuarterDb, 240);
    agc.lowerNoiseKneeDb = std::min<int8_t>(agc.lowerNoiseKneeDb, 0);
    agc.upperNoiseKneeDb = std::min<int8_t>(agc.upperNoiseKneeDb, 0);
    stages.use(agc);

    auto drc = random_record<AudioDrcParams>(random);
    // This makes the input knees ascend without ties. Masking with 31 gives 0 to 31 even for a
    // negative byte, so knee i falls in its own stretch from 32i - 127 to 32i - 96: knee 0 in -127
    // to -96, knee 1 in -95 to -64.
    for (int i = 0; i < kAudioDrcKnees; ++i) {
        drc.inputHalfDb[i] = static_cast<int8_t>(32 * i - 127 + (drc.inputHalfDb[i] & 31));
    }
    std::ranges::sort(drc.outputHalfDb);
    drc.bottomDb = std::min<int8_t>(drc.bottomDb, -64);
    stages.use(drc);

    auto eq = unpack_eq_params(random_record<AudioEqFirParams>(random));
    for (int8_t& gain : eq.gainsDb) {
        gain = std::clamp<int8_t>(gain, -50, 20);
    }
    // The upper end comes first because it bounds the lower one. The added 1 lets the two be equal
    // and keeps the divisor from being 0 when the upper end is 0.
    eq.rangeHighHz %= 4001;
    eq.rangeLowHz %= eq.rangeHighHz + 1;
    eq.rangeGainDb = std::min<int8_t>(eq.rangeGainDb, 20);
    eq.dynamic.tapShift %= 3;
    eq.dynamic.maxDeviationDb %= 25;
    eq.dynamic.deadZoneDb %= eq.dynamic.limitDb + 1;
    // Each border has a stretch of its own, 100 to 999 Hz for the first and 1100 to 1999 for the
    // second, so they ascend whatever was drawn.
    for (int r = 0; r < kAudioEqRegions - 1; ++r) {
        eq.level.upperHz[r] = static_cast<uint16_t>(1000 * r + 100 + eq.level.upperHz[r] % 900);
    }
    for (AudioEqRegionTuning& region : eq.level.regions) {
        region.floorFiveDbDown |= 8;
        // The lower knee lands at 20 to 39 dB down and the upper one at 0 to 19, so they can't
        // meet or cross.
        region.lowerKneeDbDown = static_cast<uint8_t>(20 + region.lowerKneeDbDown % 20);
        region.upperKneeDbDown %= 20;
    }
    stages.use(eq);

    if (stages.direction == kDown) {
        auto ddrc = random_record<AudioDdrcParams>(random);
        ddrc.noiseCeilingDb = std::clamp<int8_t>(ddrc.noiseCeilingDb, -55, 0);
        stages.use(ddrc);
        auto deesser = random_record<AudioDeesserParams>(random);
        // The lowest edge is settled before the highest is raised to it, so the range can't be
        // inverted.
        deesser.lowestDeciBark |= 128;
        deesser.highestDeciBark = std::max(deesser.highestDeciBark, deesser.lowestDeciBark);
        deesser.strengthDb %= 31;
        deesser.halfWidthBins %= 33;
        stages.use(deesser);
    }
}

TEST(FixedLevelStages, RunOnAnyParameters)
{
    // The first frame of a process is special to the compressor.
    Stages first(kDown);
    first.use(AudioEqFirTuning{});
    first.use(AudioDdrcParams{});
    first.play(silence(first.rate, 0.01));

    // One generator feeds all rates, directions and rounds, so the order of the draws is part of
    // the checksum: one draw more changes all the sets after it.
    Random random(1);
    Crc32 crc;
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const int rate = 8000 << rate_index;
        const Signal signal = followed_by(followed_by(speech(rate, 0.3, 3, -30), noise(rate, 0.05, 1, 10)),
                                          followed_by(silence(rate, 0.05), tone(rate, 0.05, 1000, 0)));
        for (const Direction direction : {kUp, kDown}) {
            Stages stages(direction, rate_index);
            // The stages live through all the rounds, so each new set meets the memory that the
            // sets before it left.
            for (int round = 0; round < 12; ++round) {
                use_random_sets(stages, random);
                for (const float sample : stages.play(signal)) {
                    crc.add(sample);
                }
            }
        }
    }
    // This gain is a global and outlives the test, so it is written here before other tests in the
    // process run.
    g_audioDnDrcGain = 4096;
    EXPECT_EQ(crc.value(), 576369562u);
}

}  // namespace

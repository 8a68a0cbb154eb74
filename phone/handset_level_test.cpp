// What the handset's AGC, DRC, equaliser and limiter do to a call, through the fixed-point chain.
#include <gtest/gtest.h>

#include "algo/chain_fixed/level/test_stages.h"
#include "algo/chain_fixed/test_chain.h"
#include "phone/sets.h"

namespace {

using namespace signals;

// Sample counts in the last test rest on this rate: 16 samples are 1 ms, 480 are 30 ms.
constexpr int kRate = 16000;

// The second microphone hears the mouth 12 dB lower, and a noise of its own.
Signal play(TestChain& chain, bool up, const Signal& sound, double noise_dbfs = -200)
{
    // Separate seeds give the two microphones unrelated noise. At the default of -200 dBFS it
    // vanishes beside any sound used here.
    const auto with_noise = [&](const Signal& signal, uint32_t seed) {
        return mix(signal, noise(kRate, static_cast<double>(sound.size()) / kRate, seed, noise_dbfs, 0.8));
    };
    // The talker is scaled before the noise is mixed in, so the second microphone gets a weaker
    // voice in equally loud noise.
    return up ? chain.send({with_noise(sound, 1), with_noise(scaled(sound, -12), 2)})
              : chain.receive(with_noise(sound, 1));
}

AudioVoiceParams handset_with_only(uint16_t up, uint16_t down)
{
    AudioVoiceParams set = example_phone::handset(kRate);
    // Replaces all the switches but keeps the handset's tuning, so a test sees the real curve
    // without the AGC moving the level in front of it.
    set.enables = {up, down};
    return set;
}

TEST(HandsetLevel, QuietAndLoudTalkersComeOutAlikeAndPausesAreLiftedNoMore)
{
    // Speech runs from second 1 to 8, then come two seconds of pause. Measuring from second 4
    // gives the AGC three seconds to settle.
    const Signal talk = followed_by(followed_by(silence(kRate, 1), speech(kRate, 7, 3, 0)), silence(kRate, 2));
    for (const bool up : {true, false}) {
        std::vector<double> levels;
        for (const double level : {-40.0, -15.0}) {
            TestChain chain(example_phone::handset(kRate));
            const Signal in = scaled(talk, level);
            const Signal out = play(chain, up, in, level - 30);
            const double speech_gain = level_db(out, kRate, 4, 8) - level_db(in, kRate, 4, 8);
            levels.push_back(level + speech_gain);
            // The noise goes in 30 dB below the talker. A talker at -40 dBFS who gains 17 dB has
            // noise at -70, which may leave no louder than -51.5.
            EXPECT_LT(level_db(out, kRate, 8.5, 10) - (level - 30), speech_gain + 1.5) << up << " " << level;
        }
        EXPECT_NEAR(levels[0], levels[1], 4) << up;
        // With the check above, this also holds the quiet talker, within 8 dB of -23.
        EXPECT_NEAR(levels[1], -23, 4) << up;
    }
}

TEST(HandsetLevel, PeaksFollowTheKneeAndNeverReachFullScale)
{
    for (const bool up : {true, false}) {
        TestChain chain(handset_with_only(kVoiceUpDrc | kVoiceUpEq, kVoiceDnDrc | kVoiceDnEq));
        // Peak levels, on the set's curve from -10/-10 to 0/-4: an input of -5 gives -10 + 5 * 0.6
        // = -7.
        for (const auto& [in_db, out_db] : {std::pair(-30.0, -30.0), {-10.0, -10.0}, {-5.0, -7.0}, {-1.0, -4.6}}) {
            // A sine's RMS lies 3 dB below its peak, hence the 3 taken off going in and added
            // coming out. Only the last 0.1 s counts, once the gain has settled.
            EXPECT_NEAR(level_db(play(chain, up, tone(kRate, 0.4, 500, in_db - 3)), kRate, 0.3, 0.4) + 3, out_db, 0.5);
        }

        // A shout while the AGC is boosting.
        TestChain whole(example_phone::handset(kRate));
        const Signal out = play(whole, up, followed_by(speech(kRate, 3, 3, -42), speech(kRate, 1, 3, -12)));
        // Looks at both polarities, as a peak may be negative.
        EXPECT_LT(std::max(std::ranges::max(out), -std::ranges::min(out)), kFullScale * amplitude_of(-0.5)) << up;
    }
}

TEST(HandsetLevel, EqualiserCompressorAndDeesserActOnTheirBandsOnly)
{
    AudioVoiceParams set = handset_with_only(kVoiceUpEq, kVoiceDnEq | kVoiceDnDdrc | kVoiceDnDeesser);
    set.eqUp.gainsDb[9] = set.eqDn.gainsDb[9] = 6;  // 1200 to 1600 Hz
    set.ddrc = {.gateDepthDb = 12, .noiseRiseQ10 = 0, .noiseCeilingDb = -55};
    set.deesser = {128, 180, 200, 10, 32, 128};
    // A tone is measured beside a louder one, which decides whether the sound is sharp.
    const struct {
        // The uplink runs the equaliser alone, so only the 1400 Hz tone changes there. On the
        // downlink the faint tone at -72 also loses the 12 dB of gate depth, and 5000 Hz falls
        // only beside the loud 5200 Hz tone.
        double hz, level, beside_hz, up_db, down_db;
    } cases[] = {{1400, -40, 600, 6, 6}, {2200, -40, 600, 0, 0},  {2200, -72, 600, 0, -12},
                 {5000, -40, 600, 0, 0}, {2200, -45, 5200, 0, 0}, {5000, -40, 5200, 0, -10}};
    for (const auto& c : cases) {
        for (const bool up : {true, false}) {
            TestChain chain(set);
            const Signal out =
                play(chain, up, mix(tone(kRate, 0.8, c.hz, c.level), tone(kRate, 0.8, c.beside_hz, -22)));
            EXPECT_NEAR(level_test::level_of_tone_db(out, kRate, c.hz) - c.level, up ? c.up_db : c.down_db, 1)
                << c.hz << " " << up;
        }
    }
}

TEST(HandsetLevel, SwitchingAModuleInACallGivesNoBurst)
{
    // A 0 means that the uplink has no such module: its set then stays the same through all three
    // steps.
    const std::pair<uint16_t, uint16_t> modules[] = {{kVoiceUpAgc, kVoiceDnAgc},
                                                     {kVoiceUpDrc, kVoiceDnDrc},
                                                     {kVoiceUpEq, kVoiceDnEq},
                                                     {0, kVoiceDnDdrc},
                                                     {0, kVoiceDnDeesser}};
    // One period is 16 samples, so each window below holds exactly one and its level doesn't
    // depend on phase. A piece is 100 whole periods, so pieces join without a jump.
    const Signal piece = tone(kRate, 0.1, 1000, -20);
    for (const auto& [up_bit, down_bit] : modules) {
        // The limiter keeps the chain from passing the sound by when the last of the others goes off.
        AudioVoiceParams on =
            ready_voice_params(kVoiceUpLimiter | kVoiceUpEq | up_bit, kVoiceDnLimiter | kVoiceDnEq | down_bit);
        AudioVoiceParams off = on;
        // The bit is set in the full set, so the XOR clears it.
        off.enables.up ^= up_bit;
        off.enables.down ^= down_bit;
        for (const bool up : {true, false}) {
            TestChain chain(off);
            play(chain, up, tone(kRate, 0.3, 1000, -20));
            // The chain starts with the module off, so each step is a real switch, with the state
            // of the earlier ones kept.
            for (const AudioVoiceParams& set : {on, off, on}) {
                ASSERT_EQ(chain.set(set), kVoiceOk);
                const Signal out = play(chain, up, piece);
                for (size_t at = 0; at < out.size(); at += 16) {
                    // The equaliser's delay comes and goes with it: for a moment two blocks overlap more, or less.
                    const double margin_db = down_bit == kVoiceDnEq && at < 480 ? 3.5 : 0.3;
                    ASSERT_NEAR(level_db(out, at, at + 16), -20, margin_db) << down_bit << " " << up << " " << at;
                }
            }
        }
    }
}

}  // namespace

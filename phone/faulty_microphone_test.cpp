// A hand over the main microphone in the middle of a call, through the module operations.
#include <gtest/gtest.h>

#include "framework/route/device_route.h"
#include "framework/settings/nv_store.h"
#include "phone/test_phone_call.h"

namespace {

using namespace signals;

// A device and rate to test, with the numbers of the parameter sets expected in use while the main
// microphone is free and while it is covered.
struct Route {
    uint32_t device;
    int rate;
    double second_db;  // the talker at the second microphone
    int32_t normal_set, fault_set;
};

// The distance from a set's number to that of its 48 kHz counterpart, measured on the first group
// and added to both handset numbers below.
constexpr int32_t kTo48k = kNvGroups[0].first_48k - kNvGroups[0].first;
// Tests pick entries by index: 0 is the handset at 16 kHz, 2 the loudspeaker. Keep the order.
constexpr Route kRoutes[] = {{kDeviceHandset, 16000, -12, kNvidHandset, kNvidHandsetMicError},
                             {kDeviceHandset, 48000, -12, kNvidHandset + kTo48k, kNvidHandsetMicError + kTo48k},
                             {kDeviceHandsfree, 16000, -1, kNvidHandsfree, kNvidHandsfreeMicError}};

// What the phone has for a faulty microphone.
enum class FaultSet { kTuned, kMissing, kEmpty, kOtherFrames, kMoreMicrophones, kWithoutWatch };

// A call whose parameter sets are put in place before it is dialled. A test then sends stretches
// of kSeconds through the same call, one after the other, so that each starts from the state that
// the last one left.
struct Talk : example_phone::Call {
    static constexpr double kSeconds = 4;

    explicit Talk(const Route& its_route, FaultSet fault_set = FaultSet::kTuned, int32_t scene = 0)
        : route(its_route), voice(speech(route.rate, kSeconds, 1, -26))
    {
        // The numbers in `route` change first, so that the sets are stored under the scene's
        // numbers and the tests compare with these, too.
        if (scene != 0) {  // with sets of its own for the loudspeaker
            app_scene = "measurement";
            route.normal_set = get_nvid_by_scene(route.normal_set, 0, scene);
            route.fault_set = get_nvid_by_scene(route.fault_set, 0, scene);
            replace(route.normal_set, example_phone::loudspeaker(route.rate));
            replace(route.fault_set, example_phone::loudspeaker_with_faulty_microphone(route.rate));
        }
        if (fault_set == FaultSet::kMissing) {
            remove(route.fault_set);
        } else if (fault_set == FaultSet::kEmpty) {
            // Unlike a missing set, this one is there under its number, but with nothing filled
            // in.
            replace(route.fault_set, VqeVoiceParams{});
        } else if (fault_set == FaultSet::kOtherFrames) {
            // 10 ms are 160 samples at this route's 16 kHz. Only the framing differs from the
            // tuned replacement.
            ParamBlob set = example_phone::loudspeaker_with_faulty_microphone(route.rate);
            set.frameMs = 10;
            set.uplinkFft = set.downlinkFft = 512;
            replace(route.fault_set, set);
        } else if (fault_set == FaultSet::kMoreMicrophones) {
            // The two kinds of set change roles: the one made for a faulty microphone serves as
            // the normal set, and the ordinary loudspeaker set as its replacement.
            ParamBlob normal = example_phone::loudspeaker_with_faulty_microphone(route.rate);
            normal.micMap = 0x10;
            replace(route.normal_set, normal);
            ParamBlob both = example_phone::loudspeaker(route.rate);
            both.micMapOn = 1;
            both.micMap = 0x01;
            replace(route.fault_set, both);
        } else if (fault_set == FaultSet::kWithoutWatch && route.device == kDeviceHandset) {
            // Takes out the one enable bit and leaves the rest of the tuning. The handset's sets
            // have another type than the loudspeaker's, hence two branches.
            AudioVoiceParams set = example_phone::handset_with_faulty_microphone(route.rate);
            set.enables.up &= ~kVoiceUpMc;
            replace(route.fault_set, set);
        } else if (fault_set == FaultSet::kWithoutWatch) {
            ParamBlob set = example_phone::loudspeaker_with_faulty_microphone(route.rate);
            set.uplinkEnable &= ~kUpMicManagement;
            replace(route.fault_set, set);
        }
        // Comes last, so that the call starts with the sets chosen above. A constructor can't use
        // ASSERT_TRUE, which returns from the function.
        EXPECT_TRUE(dial(route.device, static_cast<uint32_t>(route.rate)));
    }

    // What is sent, with the talker so loud at the main microphone.
    Signal with_main_at(double main_db)
    {
        // With the main microphone at 0 dB it is 12 dB above the second on the handset and 1 dB
        // above it on the loudspeaker. At -35 dB it is 23 or 34 dB below. Each microphone has a
        // noise of its own, so that one isn't a copy of the other.
        return send({mix(scaled(voice, main_db), noise(route.rate, kSeconds, 2, -84)),
                     mix(scaled(voice, route.second_db), noise(route.rate, kSeconds, 3, -84))});
    }
    // What is sent of an echo, against the loudest that the main microphone heard of it.
    double echo_db()
    {
        // Nobody talks here: both microphones hear the same echo, and the far end's speech isn't
        // the talker's. The result is a difference in dB, and lower means that less echo is sent.
        const Signal far_end = speech(route.rate, kSeconds, 4, -22);
        const Signal echo = heard_in({.gain_db = -10}, far_end, route.rate);
        return last_second_db(send({echo, echo}, {far_end})) - last_second_db(echo);
    }
    // Measures from second 3 to 4, which leaves three seconds for a change of sets to settle.
    double last_second_db(const Signal& sent) const { return level_db(sent, route.rate, kSeconds - 1, kSeconds); }

    // A copy, because a scene changes its numbers. It must stay ahead of `voice`, whose
    // initializer reads the rate from it.
    Route route;
    Signal voice;
};

TEST(FaultyMicrophone, ACoveredOneIsReplacedUntilItIsFree)
{
    for (const Route& route : kRoutes) {
        SCOPED_TRACE(route.fault_set);
        Talk call(route);
        const double healthy_db = call.last_second_db(call.with_main_at(0));
        // A healthy stretch mustn't count a single frame as blocked or disabled, or the later
        // counts would mean nothing.
        EXPECT_EQ(call.up().mic_check.stat.blocked_frames + call.up().mic_check.stat.disabled_frames, 0u);

        // The covered microphone passed on as it is would be some 35 dB lower, far outside these 5
        // dB.
        EXPECT_NEAR(call.last_second_db(call.with_main_at(-35)), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, route.fault_set);

        const Signal freed = call.with_main_at(0);
        EXPECT_NEAR(call.last_second_db(freed), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, route.normal_set);
        // One switch to the replacement and one back, counted under the device in use.
        EXPECT_EQ(call.up().mic_check.stat.blocked_switches[route.device == kDeviceHandset ? kMcHandset : kMcHandsfree],
                  2u);
        // Looks at the whole stretch, with the moment at which the main microphone gets 35 dB
        // louder, and not just at its settled end.
        EXPECT_LT(std::ranges::max(freed), 0.9 * kFullScale);
    }
}

// Without a set that works for it, the call goes on with the device's own, under a hand and after it.
TEST(FaultyMicrophone, ACoveredOneNeverCostsTheCallItsEnhancement)
{
    for (const Route& route : kRoutes) {
        for (const FaultSet fault_set : {FaultSet::kMissing, FaultSet::kEmpty}) {
            SCOPED_TRACE(std::to_string(route.fault_set) +
                         (fault_set == FaultSet::kEmpty ? " is empty" : " is missing"));
            Talk call(route, fault_set);
            const double healthy_db = call.last_second_db(call.with_main_at(0));
            const double healthy_echo_db = call.echo_db();
            // The level under the hand isn't checked, since no usable set makes up for it here.
            call.with_main_at(-35);
            EXPECT_EQ(call.up().nvid, route.normal_set);
            EXPECT_TRUE(call.files.logged("nvid(" + std::to_string(route.fault_set) + ")"));
            EXPECT_NEAR(call.last_second_db(call.with_main_at(0)), healthy_db, 5);
            // The echo is measured again after the hand and may be at most 6 dB worse than before
            // it.
            EXPECT_LT(call.echo_db(), healthy_echo_db + 6);
            const mic_err_stat_t& stat = call.up().mic_check.stat;
            // Covering and freeing are both counted, although the normal set's number stayed in
            // place under the hand. The sum spares a choice by device.
            EXPECT_EQ(stat.blocked_switches[kMcHandset] + stat.blocked_switches[kMcHandsfree], 2u);
        }
    }
}

TEST(FaultyMicrophone, ACoveredOneIsForgottenWithAChangeOfDevice)
{
    for (const int32_t scene : {0, 1}) {
        SCOPED_TRACE(scene);
        Talk call(kRoutes[2], FaultSet::kTuned, scene);
        const double healthy_db = call.last_second_db(call.with_main_at(0));
        call.with_main_at(-35);
        // Leaves the loudspeaker and comes back to it while the last verdict was "covered". The
        // set is checked before any new sound arrives, and again after a stretch.
        EXPECT_TRUE(call.route_to(kDeviceHeadset) && call.route_to(kDeviceHandsfree));
        EXPECT_EQ(call.up().nvid, call.route.normal_set);
        EXPECT_NEAR(call.last_second_db(call.with_main_at(0)), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, call.route.normal_set);
        EXPECT_FALSE(call.files.logged("err_bypass"));
    }
}

// The change to such a set costs an Init, in which the algorithms forget the hand.
TEST(FaultyMicrophone, AReplacementWithOtherFramesStaysWhileTheHandDoes)
{
    Talk call(kRoutes[2], FaultSet::kOtherFrames);
    const double healthy_db = call.last_second_db(call.with_main_at(0));
    // Holds the change itself, so its level isn't compared. The four stretches that follow are 16
    // seconds under the hand.
    call.with_main_at(-35);
    for (int i = 0; i < 4; ++i) {
        EXPECT_NEAR(call.last_second_db(call.with_main_at(-35)), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, call.route.fault_set);
    }
    // A call that went back to the normal set and found the hand again would have counted more
    // than one.
    EXPECT_EQ(call.up().mic_check.stat.blocked_switches[kMcHandsfree], 1u);
    EXPECT_NEAR(call.last_second_db(call.with_main_at(0)), healthy_db, 5);
    EXPECT_EQ(call.up().nvid, call.route.normal_set);
}

// The normal set listens to the main microphone alone, its replacement to both.
TEST(FaultyMicrophone, AReplacementMayNeedMoreMicrophones)
{
    Talk call(kRoutes[2], FaultSet::kMoreMicrophones);
    const double healthy_db = call.last_second_db(call.with_main_at(0));
    // The second round shows that the way back to fewer microphones doesn't spoil the next change
    // to more.
    for (int hand = 0; hand < 2; ++hand) {
        EXPECT_NEAR(call.last_second_db(call.with_main_at(-35)), healthy_db, 8);
        EXPECT_EQ(call.up().nvid, call.route.fault_set);
        EXPECT_NEAR(call.last_second_db(call.with_main_at(0)), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, call.route.normal_set);
    }
}

// Nobody can tell then when the hand is gone.
TEST(FaultyMicrophone, AReplacementThatDoesntWatchStaysUntilTheDeviceChanges)
{
    for (const Route& route : kRoutes) {
        SCOPED_TRACE(route.fault_set);
        Talk call(route, FaultSet::kWithoutWatch);
        const double healthy_db = call.last_second_db(call.with_main_at(0));
        // In the second round the hand is gone, yet the replacement stays. The level still fits,
        // as the second microphone hears the talker throughout.
        for (const double main_db : {-35, 0}) {
            EXPECT_NEAR(call.last_second_db(call.with_main_at(main_db)), healthy_db, 5);
            EXPECT_EQ(call.up().nvid, route.fault_set);
        }
        EXPECT_TRUE(call.route_to(kDeviceHeadset) && call.route_to(route.device));
        EXPECT_NEAR(call.last_second_db(call.with_main_at(0)), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, route.normal_set);
    }
}

// The loudspeaker's verdict stands for the rest of the call, the handset's until the microphone is heard again.
TEST(FaultyMicrophone, ADeadOneIsLeft)
{
    for (const Route& route : {kRoutes[0], kRoutes[2]}) {
        SCOPED_TRACE(route.fault_set);
        Talk call(route);
        // At -200 dB practically nothing but noise is left at the main microphone. It is dead from
        // the start, so there is no healthy stretch to compare with, and the talker's own level
        // serves instead.
        EXPECT_NEAR(call.last_second_db(call.with_main_at(-200)), call.last_second_db(call.voice), 6);
        EXPECT_EQ(call.up().nvid, route.fault_set);
        call.with_main_at(0);
        EXPECT_EQ(call.up().nvid, route.device == kDeviceHandset ? route.normal_set : route.fault_set);
    }
}

}  // namespace

/*
 * Sends whole buffers through the framework and checks what comes out, which parameter set is in
 * force afterwards and how often the algorithms were initialised or given parameters. A test
 * writes its sets, creates and configures a handle, and then plants verdicts or failures through
 * the global fake between calls of talk. Because the fake copies its first microphone, the output
 * has to equal the input, shifted only where an adaptor fits buffers to frames of another length.
 * The sets' numbers tell the choice: with the hands-free device, for instance, 4 is the normal set
 * at 16 kHz and 12 the one for a covered microphone.
 */
#include <cerrno>

#include "framework/fake_algorithms/fake_algorithms.h"
#include "framework/route/device_route.h"
#include "framework/settings/nv_store.h"
#include "framework/test_call.h"

namespace {

// The keys are positions in the set, the same seven that the fake reads back. Output and the last
// two streams get one channel each, so only the microphones, the references and the frame differ
// between tests.
NvValues layout(int mics, int references, int frame_ms, int rate_khz)
{
    return {{0, mics}, {1, 1}, {2, references}, {3, 1}, {4, 1}, {5, frame_ms}, {6, rate_khz}};
}

class FramePath : public TestCall {
protected:
    // The fake is a global and outlives each test, so its counters, results and callback have to
    // be reset here.
    FramePath() { fake = {}; }

    // The sets have to be written before create reads them. An ASSERT that fails in here leaves
    // only this function, not the test that called it.
    void start(const std::map<int, NvValues>& sets, uint32_t rate)
    {
        write_sets(sets);
        ASSERT_EQ(tx.create(&uplink), 0);
        configure(rate);
    }

    // Succeeds even if the set for the new rate is then refused, because the call goes on in
    // bypass. Tests rely on that after planting an error.
    void configure(uint32_t rate)
    {
        const voip_stream_format_t format = format_of(rate);
        ASSERT_EQ(tx.set_config(uplink, &format, 0, kDeviceHandsfree), 0);
    }

    // Everything that was said and heard since the last call of this function has to be the same, `delay` samples
    // later.
    void talk_and_compare(uint32_t rate, int calls, size_t delay)
    {
        std::vector<int16_t> said, heard;
        for (int i = 0; i < calls; ++i) {
            const std::vector<int16_t> out = talk(rate);
            const std::vector<int16_t> in = first_mic_everywhere();
            said.insert(said.end(), in.begin(), in.end());
            heard.insert(heard.end(), out.begin(), out.end());
        }
        // The buffers hold four interleaved values per sample, so a delay of 192 samples is 768
        // values. The last 768 values that were said are still in the adaptor and stay uncompared.
        const auto shift = static_cast<ptrdiff_t>(delay * 4);
        EXPECT_TRUE(std::equal(heard.begin() + shift, heard.end(), said.begin()));
    }

    // Looks at uplink anew each time, so after a swap of two handles it means the other one.
    algo_handle_t& handle() { return *at(uplink); }
};

// The set for a covered microphone has more channels and longer frames. Both frames of the buffer in which the
// fault shows still need the old blocks.
TEST_F(FramePath, ANewSetWaitsForTheEndOfTheBuffer)
{
    NvValues misc = misc_values({kDeviceHandsfree});
    misc[3] = 1;  // microphone check on
    phone.add_monitor();
    start({{0, misc}, {4, layout(1, 1, 10, 16)}, {12, layout(6, 2, 16, 16)}}, 16000);
    talk_and_compare(16000, 2, 0);

    std::vector<size_t> blocks;
    // Runs once for each frame. It notes the block size in force at that moment, which shows
    // whether the set was changed between the two frames of one buffer.
    fake.on_apply = [&](VqeFrameStats& stats) {
        stats.micBlocked = 1 << 2;  // the main one
        stats.micRms[0] = -30;
        stats.micRms[1] = -31;
        blocks.push_back(handle().algo_buf_bytes);
    };
    talk_and_compare(16000, 1, 0);
    // Two equal entries: 20 ms are two frames of 10 ms, and both ran with the old layout. Had no
    // frame run, at() would throw instead of reading past the end.
    EXPECT_EQ(blocks, std::vector<size_t>(2, blocks.at(0)));
    EXPECT_EQ(handle().nvid, 12);
    EXPECT_EQ(fake.layout.msPerFrame, 16);
    for (const phone::MonitorCall& call : phone::monitor_calls()) {
        if (call.name == "micstem nv change") {
            // Signed 16-bit levels with the low byte first: -30 is 0xFFE2 and -31 is 0xFFE1.
            EXPECT_EQ(call.data, (std::vector<uint8_t>{0xE2, 0xFF, 0xE1, 0xFF})) << "-30 and -31 dB";
        }
    }
    EXPECT_EQ(phone::monitor_count("micstem nv change"), 1);
    // Each buffer brings 320 samples and a frame takes 256, so 64, 128, 192 and then 0 samples are
    // left over. The output has to lag by the largest rest, 192, or a buffer would come up short.
    talk_and_compare(16000, 12, 256 - 64);  // 20 ms are no whole number of frames any more

    // The way back begins in the middle of the adaptor's work.
    fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 0; };
    talk(16000);
    EXPECT_EQ(handle().nvid, 4);
    // Frames of 160 samples divide the buffer again, so nothing of the adaptor's delay may remain.
    talk_and_compare(16000, 2, 0);
}

// The algorithms take the set for a covered microphone, but none of its frames. Were it tried under each new hand, the
// echo could be back for a while each time.
TEST_F(FramePath, ASpecialSetWhoseFramesAreRefusedGivesWay)
{
    NvValues misc = misc_values({kDeviceHandsfree, kDeviceHeadset});
    misc[3] = 1;  // microphone check on
    // With the same layout the special set costs only a SetParam, with the other one an Init as
    // well. Giving way has to work from both.
    for (const bool other_layout : {false, true}) {
        SCOPED_TRACE(other_layout);
        NvValues refused = other_layout ? layout(6, 2, 16, 48) : layout(1, 1, 10, 16);
        // Init and SetParam accept this set, and only its frames fail, with a positive code. The
        // error therefore shows one buffer later than the change of sets.
        refused[kFrameAnswer] = 1196;
        start({{0, misc}, {2, layout(2, 1, 10, 16)}, {4, layout(1, 1, 10, 16)}, {12, refused}}, 16000);
        phone.clear_log();
        for (int hand = 0; hand < 3; ++hand) {
            const int inits = fake.inits, params = fake.params;
            fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 1 << 2; };
            // The verdict comes with this buffer's frames, which still run under set 4, so the
            // sound is intact and undelayed.
            talk_and_compare(16000, 1, 0);
            const bool is_tried = hand == 0;
            EXPECT_EQ(handle().nvid, is_tried ? 12 : 4);
            // On the first hand this buffer runs into the refused frames, after which the device's
            // own set returns. On later hands set 4 simply stays.
            talk(16000);
            EXPECT_EQ(handle().nvid, 4);
            // The log is cleared once for each layout, so for the second and third hand the line
            // of the first one still counts.
            EXPECT_TRUE(phone.logged("nvid(12) can't be used, error(1196)"));

            talk(16000);
            talk_and_compare(16000, 20, 0);
            fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 0; };
            talk_and_compare(16000, 2, 0);
            EXPECT_EQ(handle().nvid, 4);
            EXPECT_EQ(fake.params - params, is_tried ? 2 : 0) << "there and back, and no more";
            // One Init to reach the other layout and one to return. Later hands must cost none.
            EXPECT_EQ(fake.inits - inits, is_tried && other_layout ? 2 : 0);
        }
        fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 1 << 2; };
        talk(16000);
        talk(16000);
        // Set 12 belongs to the loudspeaker. With the hand still there, the headset has to get its
        // own set 2 and clean sound at once.
        tx.set_device(uplink, 0, kDeviceHeadset);
        talk_and_compare(16000, 2, 0);
        EXPECT_EQ(handle().nvid, 2);
        // Ends the call, so that the next round's start creates a new handle from the new sets.
        hang_up(uplink, kUplink);
    }
}

// The set for music costs an Init, in which the algorithms forget the music. The last verdict stands for some frames
// after it.
TEST_F(FramePath, MusicCostsOneInit)
{
    NvValues misc = misc_values({kDeviceHandsfree});
    misc[2] = kAlgoRate48k;
    // The two sets differ in microphones and references, so a change between them can't do without
    // an Init.
    start({{0, misc}, {22, layout(2, 1, 10, 48)}, {40, layout(1, 2, 10, 48)}}, 48000);
    const int before = fake.inits;
    int inits = before, frames = 0;
    fake.on_apply = [&](VqeFrameStats& stats) {
        // Plays algorithms that forget: the count starts again at 0 with the first frame after an
        // Init.
        frames = fake.inits == inits ? frames + 1 : 0;
        inits = fake.inits;
        // Frame 10 says no music and frame 200 says music; other frames leave the verdict as it
        // is. If the framework believed frame 10 after an Init, it would go back to set 22 and
        // swing between the sets for ever.
        if (frames == 10 || frames == 200) {
            stats.ulMusic = frames == 200;
        }
    };
    // 1000 buffers of two frames each, so the cycle of 200 frames would have time to repeat
    // several times.
    for (int i = 0; i < 1000; ++i) {
        talk(48000);
    }
    EXPECT_EQ(handle().nvid, 40);
    EXPECT_EQ(fake.inits, before + 1);

    // So long after the Init there is nothing to wait for, and a single buffer brings the voice
    // set back.
    fake.on_apply = [](VqeFrameStats& stats) { stats.ulMusic = 0; };
    talk(48000);
    EXPECT_EQ(handle().nvid, 22);
}

// The set for a covered microphone costs an Init, in which the algorithms forget the hand. Back from another device,
// the normal one is in force at once.
TEST_F(FramePath, AChangeOfDeviceEndsTheWaitForANewVerdictOnTheMicrophones)
{
    NvValues misc = misc_values({kDeviceHandsfree, kDeviceHeadset});
    misc[3] = 1;  // microphone check on
    start({{0, misc}, {2, {}}, {4, layout(1, 1, 10, 16)}, {12, layout(2, 1, 16, 16)}}, 16000);
    fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 1 << 2; };
    talk(16000);
    fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 0; };
    talk(16000);
    // The free microphone is not believed yet, because the Init for set 12 was only a buffer ago.
    EXPECT_EQ(handle().nvid, 12);
    const int inits = fake.inits;
    tx.set_device(uplink, 0, kDeviceHeadset);
    tx.set_device(uplink, 0, kDeviceHandsfree);
    talk(16000);
    EXPECT_EQ(handle().nvid, 4);
    // One Init from set 12 to 2 and one from 2 to 4, as all three layouts differ. Had set 12 come
    // back first, there would be a third.
    EXPECT_EQ(fake.inits, inits + 2);
}

// The handset's algorithms don't say whether the far end talks.
TEST_F(FramePath, AFarEndOnTheLoudspeakerDoesntKeepTheHandsetFromBelievingAFreeMicrophone)
{
    NvValues misc = misc_values({kDeviceHandsfree, kDeviceHandset});
    misc[3] = 1;  // microphone check on
    start({{0, misc}, {1, {}}, {4, {}}, {11, {}}}, 16000);
    // Reports a talking far end while the loudspeaker is in use. The callbacks for the handset
    // below never touch mcStatus, so this state must not count for them.
    fake.on_apply = [](VqeFrameStats& stats) { stats.mcStatus[1] = 1; };
    talk(16000);
    tx.set_device(uplink, 0, kDeviceHandset);
    fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 1 << 2; };
    talk(16000);
    EXPECT_EQ(handle().nvid, 11);
    EXPECT_EQ(update_nv_params(&handle(), true, true), 0);  // as with another scene
    fake.on_apply = [](VqeFrameStats& stats) { stats.micBlocked = 0; };
    // 5 seconds of a free microphone, enough for the wait after the forced update to end. If the
    // old far-end state still counted, set 11 would stay.
    for (int i = 0; i < 250; ++i) {
        talk(16000);
    }
    EXPECT_EQ(handle().nvid, 1);
}

TEST_F(FramePath, AStreamMayGetShorterWhileTheAdaptorWorks)
{
    const NvValues misc = misc_values({kDeviceHandsfree});
    start({{0, misc}, {4, layout(2, 1, 16, 16)}}, 48000);
    for (int i = 0; i < 6; ++i) {
        talk(48000);
    }
    EXPECT_NE(handle().adaptor[kUplink], nullptr);
    configure(16000);
    // Buffers shrink from 960 to 320 samples, and the delay is again the one of a fresh start:
    // nothing of the longer stream may come out first.
    talk_and_compare(16000, 10, 256 - 64);

    // Buffers of 16 ms fit again, and of a rate that nobody announced.
    for (const uint32_t rate : {12800u, 48000u, 8000u, 16000u}) {
        talk(rate);
    }
}

// 161 samples are neither whole frames nor a whole number of milliseconds.
TEST_F(FramePath, ARefusedBufferSpoilsNothingForTheNext)
{
    start({{0, misc_values({kDeviceHandsfree})}, {4, layout(2, 1, 10, 16)}}, 16000);
    talk(16000);
    // 240 samples are one and a half frames of 160, so the adaptor has to step in.
    talk(12000);
    EXPECT_NE(handle().adaptor[kUplink], nullptr);
    talk(8050, -EINVAL);
    // The refusal drops the adaptor with the rest that it held; the next odd buffer has to build a
    // new one.
    EXPECT_EQ(handle().adaptor[kUplink], nullptr);
    talk(12000);
    talk(16000);
}

TEST_F(FramePath, TwoUplinksMayRunAtDifferentRates)
{
    start({{0, misc_values({kDeviceHandsfree, kDeviceHeadset})}, {4, layout(2, 1, 10, 16)}, {2, layout(2, 1, 10, 48)}},
          48000);
    void* other = nullptr;
    ASSERT_EQ(tx.create(&other), 0);
    const voip_stream_format_t format = format_of(48000);
    ASSERT_EQ(tx.set_config(other, &format, 0, kDeviceHeadset), 0);
    for (int i = 0; i < 4; ++i) {
        const int before = fake.applies;
        talk(48000);
        // 20 ms make two frames of 10 ms for either handle. If one took over the other's frame
        // size, the count would be wrong.
        EXPECT_EQ(fake.applies - before, 2);
        // talk works on uplink, so the swap lets the two handles take turns. After four rounds
        // both are back in place.
        std::swap(uplink, other);
    }
    hang_up(other, kUplink);
}

TEST_F(FramePath, TheHostHearsItselfWhileNoSetFits)
{
    NvValues misc = misc_values({kDeviceHandsfree});
    start({{0, misc}, {4, layout(2, 1, 10, 16)}}, 48000);
    talk(48000);

    // A new rate, and the set for it can't be used: the old byte counts must not be.
    fake.init_result = -19;
    configure(16000);
    const int before = fake.applies;
    talk_and_compare(16000, 3, 0);
    // Equal sound alone proves little, as the fake copies, too. The counter shows that no frame
    // reached the algorithms.
    EXPECT_EQ(fake.applies, before);
    EXPECT_EQ(handle().state, kStateNvRead);
    // Changes the stored set itself through the pointer; position 5 is the frame's length, and 40
    // is the longest that is accepted.
    const_cast<uint16_t*>(get_voip_nv_parameters(4, nullptr))[5] = 41;  // ms: no such frames
    configure(48000);
    EXPECT_EQ(talk(48000), mics);

    hang_up(uplink, kUplink);
    misc[0] = -6;  // dB
    // No set but number 0 exists now, so the call can only run in bypass, with the gain of -6 dB
    // that set 0 holds for the uplink.
    start({{0, misc}}, 16000);
    const std::vector<int16_t> out = talk(16000);
    for (size_t i = 0; i < out.size(); ++i) {
        // -6 dB are 10^(-6/20) = 0.5012, and the cast cuts off the fraction: 10000 would become
        // 5011.
        ASSERT_EQ(out[i], static_cast<int16_t>(mics[i] * 0.50118723362727224)) << i;
    }
}

TEST_F(FramePath, TriesToGetReadyOnceIn512Calls)
{
    // Bypass by request on top of the missing set. Both reasons have to show in the bits, and the
    // request must not stop the tries.
    g_resident_info.ul_bypass = 1;
    start({{0, misc_values({kDeviceHandsfree})}}, 16000);
    phone.clear_log();
    // One more than 2 * 512: tries fall on calls 1, 513 and 1025. With 1024 calls the third would
    // be missing.
    for (int i = 0; i < 1025; ++i) {
        talk(16000);
    }
    int tries = 0;
    for (const auto& line : phone.log()) {
        tries += line.text.find("is not SET_PARAM when do a process") != std::string::npos;
    }
    EXPECT_EQ(tries, 3);
    EXPECT_EQ(handle().bypass[kUplink].bits, kBypassError | kBypassRequested);
}

// Through the adaptor, the 512th refused buffer brings the next try with it.
TEST_F(FramePath, ARefusedSetIsTriedAgainWhileTheAdaptorWorks)
{
    start({{0, misc_values({kDeviceHandsfree})}, {4, layout(2, 1, 16, 16)}}, 16000);
    // Init still succeeds and only SetParam refuses, so the handle stays at the state in which the
    // parameters are merely read.
    fake.param_result = -19;
    configure(16000);
    for (int i = 1; i < 512; ++i) {
        talk(16000);
    }
    // Buffers of 20 ms against frames of 16 ms need the adaptor, even while the set is refused.
    ASSERT_NE(handle().adaptor[kUplink], nullptr);
    EXPECT_EQ(handle().state, kStateNvRead);
    // Lifted only before the 512th buffer, so the state can turn ready only if a try falls on
    // exactly this one.
    fake.param_result = 0;
    const int inits = fake.inits;
    talk(16000);
    EXPECT_EQ(handle().state, kStateReady);
    EXPECT_EQ(fake.inits, inits + 1);
}

TEST_F(FramePath, AFailingFrameLeavesAsItCame)
{
    start({{0, misc_values({kDeviceHandsfree})}, {4, {}}}, 16000);
    fake.apply_result = -110;
    // The microphones come back unchanged on all channels, not as copies of the first as after a
    // frame that worked.
    EXPECT_EQ(talk(16000), mics);
    EXPECT_TRUE(phone.logged("[UL NORMAL] uplink_process_with_dynamic_info error: -110"));
    EXPECT_EQ(handle().process_count[kUplink], 0u);
}

TEST_F(FramePath, PassesByOnRequest)
{
    phone.set_property("voip.algo.debug", "0x10000");
    NvValues misc = misc_values({kDeviceHandsfree});
    misc[1] = -6;  // dB, for the downlink
    // Two outputs, where the other layouts here have one: the bypass must give the same sound
    // whatever the set's layout says.
    NvValues two_outputs = layout(1, 1, 10, 16);
    two_outputs[1] = 2;
    start({{0, misc}, {4, two_outputs}}, 16000);
    talk_and_compare(16000, 2, 0);
    EXPECT_EQ(handle().bypass[kUplink].bits, kBypassDebug);

    phone.set_property("voip.algo.debug", "0x20000");
    ASSERT_EQ(rx.create(&downlink), 0);
    const voip_stream_format_t format = format_of(16000);
    ASSERT_EQ(rx.set_config(downlink, &format, 0, kDeviceHandsfree), 0);
    std::vector<int16_t> in(320, 10000), out(320);
    void* streams[] = {in.data(), out.data()};
    EXPECT_EQ(rx.process(downlink, &format, streams, streams + 1), 0);
    // The downlink has its own gain in position 1 of set 0: 10000 * 0.5012, cut off, is 5011. The
    // uplink above had none.
    EXPECT_EQ(out, std::vector<int16_t>(320, 5011));
    EXPECT_EQ(fake.applies, 0);
}

// Two uplinks, one made before the application asked and one after.
TEST_F(FramePath, AWishToBypassCountsForEveryUplink)
{
    start({{0, misc_values({kDeviceHandsfree})}, {4, {}}}, 16000);
    void* other = nullptr;
    for (const bool bypass : {true, false}) {
        // In the second round uplink is the handle that was created later, so the wish is ended
        // through another handle than it was made with.
        tx.setParameter(uplink, bypass ? "VOIP_VOIPALGOBYPASS_STATUS=open" : "VOIP_VOIPALGOBYPASS_STATUS=close");
        if (other == nullptr) {
            ASSERT_EQ(tx.create(&other), 0);
            // Makes the new handle the one that configure and talk work on.
            std::swap(uplink, other);
            configure(16000);
        }
        for (int i = 0; i < 2; ++i) {
            const int before = fake.applies;
            talk(16000);
            EXPECT_EQ(fake.applies == before, bypass);
            std::swap(uplink, other);
        }
    }
    hang_up(other, kUplink);
}

// What was refused must not come to light with the next device.
TEST_F(FramePath, ARefusedConfigurationChangesNothing)
{
    start({{0, misc_values({kDeviceHandsfree, kDeviceHeadset})}, {4, {}}, {2, {}}}, 16000);
    ASSERT_EQ(rx.create(&downlink), 0);
    const voip_stream_format_t good = format_of(16000), no_rate = format_of(0), no_reference = format_of(16000, 0);
    ASSERT_EQ(rx.set_config(downlink, &good, 0, kDeviceHandsfree), 0);
    EXPECT_EQ(tx.set_config(uplink, &no_reference, 0, kDeviceHandsfree), -EINVAL);
    EXPECT_EQ(tx.set_config(uplink, &no_rate, 0, kDeviceHandsfree), -EINVAL);
    EXPECT_EQ(rx.set_config(downlink, &no_rate, 0, kDeviceHandsfree), -EINVAL);
    voip_stream_format_t other_output = format_of(48000);
    // Input and output of the loudspeaker at different rates are not supported, which is another
    // error than a format without a rate.
    other_output.out_sample_rate = 16000;
    EXPECT_EQ(rx.set_config(downlink, &other_output, 0, kDeviceHandsfree), -EOPNOTSUPP);
    for (const uint32_t device : {kDeviceHandsfree, kDeviceHeadset}) {
        // The handle picks the new device's set with the format that it kept, so a refused one
        // that had been stored would show here.
        tx.set_device(uplink, 0, device);
        rx.set_device(downlink, 0, device);
        const int before = fake.applies;
        talk_and_compare(16000, 2, 0);
        std::vector<int16_t> in(320, 10000), out(320);
        void* streams[] = {in.data(), out.data()};
        EXPECT_EQ(rx.process(downlink, &good, streams, streams + 1), 0);
        EXPECT_EQ(out, in);
        // Two uplink buffers and one downlink buffer, each of two frames.
        EXPECT_EQ(fake.applies - before, 6);
    }
}

TEST_F(FramePath, RefusesBuffersThatItCantUse)
{
    start({{0, misc_values({kDeviceHandsfree})}, {4, {}}}, 16000);
    ASSERT_EQ(rx.create(&downlink), 0);
    voip_stream_format_t format = format_of(16000);
    ASSERT_EQ(rx.set_config(downlink, &format, 0, kDeviceHandsfree), 0);

    // Room for 20 ms at 48 kHz with four channels, the largest buffer used below. Input and output
    // may share it, since only the result codes and the count of losses matter.
    std::vector<int16_t> samples(960 * 4);
    void* full[] = {samples.data(), samples.data()};
    const voip_stream_format_t empty = format_of(0);
    EXPECT_EQ(tx.process(uplink, &empty, full, full), -EINVAL);
    EXPECT_EQ(rx.process(downlink, &empty, full, full), -EINVAL);
    void* half[] = {samples.data(), nullptr};
    void* none[] = {nullptr, nullptr};
    EXPECT_EQ(tx.process(nullptr, &format, full, full), -1);
    EXPECT_EQ(rx.process(nullptr, &format, full, full), -1);
    for (const auto& [module, handle] : {std::pair{&tx, uplink}, std::pair{&rx, downlink}}) {
        EXPECT_EQ(module->process(handle, nullptr, full, full), -EINVAL);
        EXPECT_EQ(module->process(handle, &format, nullptr, full), -EINVAL);
        EXPECT_EQ(module->process(handle, &format, full, nullptr), -EINVAL);
        EXPECT_EQ(module->process(handle, &format, none, full), -EINVAL);
        EXPECT_EQ(module->process(handle, &format, full, none), -EINVAL);
    }
    // The uplink needs its second stream, too, which carries the reference.
    EXPECT_EQ(tx.process(uplink, &format, half, full), -EINVAL);
    format.ref_sample_rate = 48000;
    EXPECT_EQ(tx.process(uplink, &format, full, full), -EINVAL);

    // The loudspeaker's buffer has to hold what comes in.
    format.sample_rate = 48000;
    EXPECT_EQ(rx.process(downlink, &format, full, full), -EINVAL);
    format.out_sample_rate = 0;  // not stated
    EXPECT_EQ(rx.process(downlink, &format, full, full), 0);
    format.sample_rate = 12800;  // no whole frames: through the adaptor
    EXPECT_EQ(rx.process(downlink, &format, full, full), 0);
    // Counted in samples, not frames: two refused buffers of 320 and the one of 960 at 48 kHz.
    EXPECT_EQ(at(downlink)->statis.lost_frames[kDownlink], 320u * 2 + 960u);
}

TEST_F(FramePath, MusicInTheDownlinkSelectsItsSet)
{
    NvValues misc = misc_values({kDeviceHandsfree});
    misc[2] = kAlgoRate48k;
    misc[5] = 0x0203;  // the new set fades in
    write_sets({{0, misc}, {22, {}}, {58, {}}});
    ASSERT_EQ(rx.create(&downlink), 0);
    const voip_stream_format_t format = format_of(48000);
    ASSERT_EQ(rx.set_config(downlink, &format, 0, kDeviceHandsfree), 0);
    fake.on_apply = [](VqeFrameStats& stats) { stats.dlMusic = 1; };
    std::vector<int16_t> in(960, 10000), out(960);
    void* streams[] = {in.data(), out.data()};
    EXPECT_EQ(rx.process(downlink, &format, streams, streams + 1), 0);
    EXPECT_EQ(at(downlink)->nvid, 58);
    // The buffer that brings the change already fades in, so its first sample is far below the
    // 10000 that went in.
    EXPECT_EQ(out[0], 1761);
    EXPECT_TRUE(phone.logged("[DL-MUSIC] detected"));

    fake.apply_result = -90;  // under the set for music; its frames pass by once
    EXPECT_EQ(rx.process(downlink, &format, streams, streams + 1), 0);
    // A failing frame is enough to give up the special set for music, although the last verdict
    // still says music.
    EXPECT_EQ(at(downlink)->nvid, 22);
    EXPECT_EQ(rx.process(downlink, &format, streams, streams + 1), 0);
    EXPECT_EQ(at(downlink)->nvid, 22) << "the device's own set stays, whatever happens to its frames";
    // Failing frames pass the input on without any fade.
    EXPECT_EQ(out, in);
}

}  // namespace

/*
 * Checks how handles are created, shared and released, and what global state follows them. The
 * first handle brings the shared configuration in param_info and the last one to go frees it,
 * whichever direction it serves. Creating on a pointer that already holds a handle only adds a
 * use, counted separately for uplink and downlink. The tests watch the count of handles, the
 * global pointers and the use counts after each step.
 */
#include <cerrno>

#include "framework/fake_algorithms/fake_algorithms.h"
#include "framework/route/device_route.h"
#include "framework/settings/nv_store.h"
#include "framework/test_call.h"

namespace {

class Handles : public TestCall {
protected:
    Handles()
    {
        fake = {};
        NvValues misc = misc_values({kDeviceHandset, kDeviceHandsfree});
        misc[5] = 0x0203;  // a music fade, whose history each direction owns
        write_sets({{0, misc}, {1, {}}, {4, {}}});
    }
};

TEST_F(Handles, ACreateThatFailsLeavesNothingBehind)
{
    EXPECT_EQ(tx.create(nullptr), -EINVAL);
    EXPECT_TRUE(phone.logged("rvhandle is nullptr"));

    const struct {
        VqeMemSize size;
        int32_t size_result;
        int32_t expected;
    } cases[] = {
        {{0, 0, 0, 1024000}, 0, -EINVAL},
        {{409600, 0, 0, 20 * 1024 * 1024 + 1}, 0, -EINVAL},
        {{409600, 0, 0, 1024000}, -2, -2},
    };
    for (const auto& c : cases) {
        fake.size = c.size;
        fake.size_result = c.size_result;
        EXPECT_EQ(tx.create(&uplink), c.expected);
        EXPECT_EQ(uplink, nullptr);
        EXPECT_EQ(g_voip_handle_count, 0u);
        EXPECT_EQ(param_info.buffer, nullptr) << "the shared configuration has to be given back";
    }
    fake = {};
    ASSERT_EQ(rx.create(&downlink), 0);
    fake.size_result = -2;
    EXPECT_EQ(tx.create(&uplink), -2);
    EXPECT_NE(param_info.buffer, nullptr) << "the other direction still needs it";
    hang_up(downlink, kDownlink);

    fake = {};
    // Set 0 lists no device here, so there is nothing that the downlink could serve.
    write_sets({{0, misc_values({})}, {1, {}}});
    EXPECT_EQ(rx.create(&downlink), -EOPNOTSUPP);
    EXPECT_EQ(downlink, nullptr);
}

TEST_F(Handles, TheLastReleaseOfEitherDirectionFreesTheSharedConfiguration)
{
    for (const bool uplink_first : {true, false}) {
        ASSERT_EQ(tx.create(&uplink), 0);
        ASSERT_EQ(rx.create(&downlink), 0);
        // The global pointers follow the handle that was created last.
        EXPECT_EQ(g_handle, downlink);
        EXPECT_EQ(g_handle1, downlink);
        EXPECT_EQ(get_algo_instance_for_dfx(), &at(downlink)->ctx);
        EXPECT_EQ(get_algo_info_for_dfx(), &at(downlink)->frame_stats);
        hang_up(uplink_first ? uplink : downlink, uplink_first ? kUplink : kDownlink);
        EXPECT_EQ(g_voip_handle_count, 1u);
        EXPECT_NE(param_info.buffer, nullptr);
        hang_up(uplink_first ? downlink : uplink, uplink_first ? kDownlink : kUplink);
        EXPECT_EQ(g_voip_handle_count, 0u);
        EXPECT_EQ(param_info.buffer, nullptr);
        EXPECT_EQ(g_handle, nullptr);
        EXPECT_EQ(g_handle1, nullptr);
    }
}

TEST_F(Handles, AHandleIsFreedByItsLastUserInWhateverDirection)
{
    ASSERT_EQ(tx.create(&uplink), 0);
    void* const first = uplink;
    const voip_stream_format_t format = format_of(16000);
    ASSERT_EQ(tx.set_config(uplink, &format, 0, kDeviceHandset), 0);
    ASSERT_EQ(tx.create(&uplink), 0);
    // Adds a downlink use to the uplink's handle instead of making a second one.
    ASSERT_EQ(rx.create(&uplink), 0);
    EXPECT_EQ(uplink, first);
    EXPECT_EQ(g_voip_handle_count, 1u);
    EXPECT_TRUE(phone.logged("handle created yet. use count ul/dl: 2/0, dir: UL"));

    g_resident_info.md_mode = 1;
    EXPECT_EQ(rx.release(uplink), 0);
    EXPECT_EQ(g_resident_info.md_mode, -1) << "chosen for one call";
    EXPECT_EQ(rx.release(uplink), 0);  // one too many changes nothing
    EXPECT_EQ(at(uplink)->use_count[kDownlink], 0);
    EXPECT_EQ(tx.release(uplink), 0);
    // One of two uplink uses is left, so the handle stays and must still work, as the next call
    // shows.
    EXPECT_EQ(g_handle, first);
    talk(16000);
    EXPECT_EQ(tx.release(uplink), 0);
    // Cleared by hand, because create takes a pointer that isn't null for a handle in use.
    uplink = nullptr;
    EXPECT_EQ(g_voip_handle_count, 0u);
    EXPECT_EQ(g_handle, nullptr);
    EXPECT_EQ(get_algo_instance_for_dfx(), nullptr);

    phone.add_monitor();  // it holds a handle, too
    ASSERT_EQ(tx.create(&uplink), 0);
    ASSERT_EQ(rx.create(&uplink), 0);
    EXPECT_EQ(get_voip_handle(), uplink);
    tx.release(uplink);
    rx.release(uplink);
    uplink = nullptr;
    EXPECT_EQ(get_voip_handle(), nullptr);

    EXPECT_EQ(tx.release(nullptr), 0);
    EXPECT_TRUE(phone.logged("handle is nullptr"));
}

// The algorithms read 1024 bytes, however short the phone's sets are.
TEST_F(Handles, ParameterSetsOfAnyLengthGetTheirRoom)
{
    // 600 values of two bytes are 1200; 100 would be 200 and are raised to 1024.
    for (const auto& [values, bytes] : {std::pair{"600", 1200u}, std::pair{"100", 1024u}}) {
        std::string file = parameter_file({{0, misc_values({kDeviceHandset})}, {1, {}}});
        // Rewrites the stated number of values in the file's text. Without a "512" in it, replace
        // would throw.
        file.replace(file.find("512"), 3, values);
        phone.write("/chip_prod/etc/audio/voip/voip_default.xml", file);
        ASSERT_EQ(tx.create(&uplink), 0);
        EXPECT_EQ(at(uplink)->nv_bytes, bytes);
        hang_up(uplink, kUplink);
    }
    // Only a complaint in the log: create succeeded with that length.
    EXPECT_TRUE(phone.logged("get invalid nv bytes(1200)"));
}

}  // namespace

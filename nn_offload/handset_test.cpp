/*
 * Drives the handset networks from the DSP's block to the answer, on a host with a simulated
 * phone, NPU and DSP. A test gives a network a small function in place of its model, sends frames
 * with process or answer, and compares the recorded inputs and written blocks with exact values.
 * The workers run on threads of their own, so tests wait with soon or for a numbered block.
 * Models, workers and flags are global: the fixtures set them up in a fixed order, take them down
 * again, and check that nothing of the NPU remains. Failures come from script_npu, which makes a
 * named client call return an error.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <cmath>
#include <future>
#include <limits>
#include <random>
#include <thread>

#include "nn_offload/handset.h"
#include "nn_offload/test_dsp.h"
#include "platform/host/test_phone.h"

namespace {

using handset::kModeAnr, handset::kModeReg, handset::kModePnr;
using testing::Each, testing::ElementsAre;
using Dsp = TestDsp<handset::NnDspInputBlock, handset::NnDspOutputBlock>;

// Polls for up to ten seconds, then returns false without failing the test itself; callers wrap it
// in an assertion. The condition runs many times, so it must bear repetition.
template <typename Condition>
bool soon(Condition condition)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) {
            return false;
        }
        std::this_thread::yield();
    }
    return true;
}

// Base for the tests without PNR support. The constructor makes the workers but loads no model, so
// a test can also look at what happens before a load.
class Handset : public testing::Test {
protected:
    explicit Handset(bool pnr_support = false)
    {
        phone_.add_npu();
        Dsp::reset();
        // Has to come before the workers are made; GoesOnWithAnrWhenPnrSupportCameTooLate shows
        // that setting it afterwards changes nothing.
        SetPNRSupportFlag(pnr_support);
        DSPHandsetInitTaskInstance();
    }

    ~Handset() override
    {
        // A test that ended early may have left runs held, and a worker stuck in one would block
        // the unload and the end of the workers.
        phone::hold_npu_runs(false);
        DSPHandsetUnLoadModelAsync();
        DSPHandsetDeinitTaskInstance();
        EXPECT_EQ(npu_remains(), "");
    }

    static int32_t process(int32_t mode = kModeAnr)
    {
        Dsp::block.mode = mode;
        return DSPHandsetNNProcess(Dsp::read, Dsp::write);
    }

    // Sends a frame and waits for the block that answers it.
    static handset::NnDspOutputBlock answer(int32_t mode = kModeAnr)
    {
        // Taken before the frame is sent, as the index that its answer will have. This holds when
        // no earlier frame is still waiting for an answer.
        const size_t number = Dsp::written().size();
        EXPECT_EQ(process(mode), 0);
        return Dsp::result(number);
    }

    // The inputs of the last run of a network.
    static std::vector<std::vector<float>> last_inputs(const std::string& model)
    {
        // Stays empty while the network hasn't run, which several tests use to wait for a first
        // REG run.
        std::vector<std::vector<float>> inputs;
        for (const phone::NpuRun& run : phone::npu_runs()) {
            if (run.model == model) {
                inputs = run.inputs;
            }
        }
        return inputs;
    }

    // Built before the constructor's body and destroyed after the destructor's, so the simulated
    // phone is there for the whole setup and teardown.
    phone::TestPhone phone_;
};

class HandsetWithPnr : public Handset {
protected:
    HandsetWithPnr() : Handset(true) {}

    // The first REG frame is answered while the model loads on the second worker, hence the wait
    // for the flag.
    static void load_reg()
    {
        answer(kModeReg);
        ASSERT_TRUE(soon([] { return handset::g_reg_loaded.load(); }));
        answer(kModeAnr);  // the window begins anew with the next REG frame
    }

    // The frame that asks for PNR first starts the load and is itself answered by ANR. Tests that
    // need a PNR answer must call this before.
    static void load_pnr()
    {
        EXPECT_EQ(answer(kModePnr).kind, handset::kResultAnr) << "ANR stands in";
        ASSERT_TRUE(soon([] { return handset::g_pnr_loaded.load(); }));
    }
};

TEST_F(Handset, RunsAnrOnTheBlocksArrays)
{
    // Output 1 is six arrays of 514 floats in a row: 513 ends the first, 2569 = 4 * 514 + 513 ends
    // the fifth, and 3083 ends the sixth.
    phone::set_npu_network("anr.omc", [](const phone::NpuTensors&, const phone::NpuTensors& out) {
        out[0][0] = -7.9f;
        out[1][0] = 1.5f;
        out[1][513] = 1.0f;
        out[1][514] = 2.0f;
        out[1][2569] = -1.0f;
        out[1][2570] = std::nanf("");
        out[1][3083] = 70000.0f;
    });
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    handset::NnDspInputBlock& block = Dsp::block;
    block.scalar = 123;
    // One exponent serves two arrays. With 1, 32768 becomes 0.5 and -65536 becomes -1. The two
    // limits must give infinity and zero, and a zero sample must stay zero even with an infinite
    // scale.
    block.exponent_a01 = 1;
    block.exponent_a23 = std::numeric_limits<int32_t>::min();
    block.exponent_a45 = std::numeric_limits<int32_t>::max();
    block.a[0][0] = 32768;
    block.a[1][513] = -65536;
    block.a[2][0] = 1;
    block.a[4][0] = 1 << 30;
    const handset::NnDspOutputBlock result = answer(kModePnr);  // without PNR support the mode isn't read
    EXPECT_THAT(npu_arguments("NEXA_ModelManager_setModelPriority"), ElementsAre(4));
    // The two results are marked for reading once at the load, then the two frame inputs as
    // written with the run.
    EXPECT_THAT(npu_arguments("NEXA_TensorBuffer_SetCacheStatus"), ElementsAre(3, 3, 1, 1));

    const auto in = last_inputs("anr.omc");
    ASSERT_EQ(in.size(), 6u);
    EXPECT_EQ(in[0][0], 123.0f);
    EXPECT_EQ(in[1][0], 0.5f);
    EXPECT_EQ(in[1][1027], -1.0f);
    EXPECT_EQ(in[1][1028], std::numeric_limits<float>::infinity());
    EXPECT_EQ(in[1][1029], 0.0f);
    EXPECT_EQ(in[1][2056], 0.0f);

    EXPECT_EQ(result.scalar, -7);
    EXPECT_EQ(result.kind, handset::kResultAnr);
    // Samples wrap in 16 bits: 1.5 * 32767 is cut to 49150, and 49150 - 65536 = -16386. For 70000
    // the product first stops at the int32_t maximum, whose low 16 bits are -1. NaN gives 0.
    EXPECT_EQ(result.anr[0][0], -16386);
    EXPECT_EQ(result.anr[0][513], 32767);
    EXPECT_EQ(result.anr[1][0], -2);
    EXPECT_EQ(result.anr[4][513], -32767);
    EXPECT_EQ(result.anr[5][0], 0);
    EXPECT_EQ(result.anr[5][513], -1);
}

TEST_F(Handset, AsksForBandwidthOnceUntilARunSucceeds)
{
    phone::set_npu_network("anr.omc", [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
        for (size_t k = 0; k < 4; ++k) {
            // Each state grows by its own number, so a mix-up of states would show: after one good
            // run the fourth one, input 5, is 4.
            out[2 + k][0] = in[2 + k][0] + static_cast<float>(k + 1);
        }
    });
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    // Makes one run fail. Its answer must still come, with all the arrays filled with 0x7FFF, and
    // the bandwidth request must stay open.
    phone::script_npu("NEXA_ModelManager_runModel", -5);
    const handset::NnDspOutputBlock failed = answer();
    EXPECT_EQ(failed.kind, handset::kResultAnr);
    for (const auto& array : failed.anr) {
        EXPECT_THAT(array, Each(0x7FFF));
    }
    EXPECT_EQ(failed.reg[0], 0);
    EXPECT_FALSE(phone_.logged("dont need start_up_ddr_bandwith"));
    EXPECT_GE(handset::g_anr_bandwidth.descriptor, 0);

    answer();
    EXPECT_TRUE(phone_.logged("dont need start_up_ddr_bandwith"));
    EXPECT_EQ(handset::g_anr_bandwidth.descriptor, -1);
    const std::string written = phone_.read("/dev/memory_throughput");
    // 0x2904 is 10500, low byte first. Four bytes and no more show that the second frame used the
    // open request and didn't write again.
    EXPECT_EQ(written, std::string("\x04\x29\0\0", 4)) << "10500, once";

    answer();
    EXPECT_EQ(last_inputs("anr.omc")[5][0], 4.0f) << "the states of the good run";
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), 0);
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    answer();
    // Zero after a reload: the states that the good runs built up must not reach the new model.
    EXPECT_EQ(last_inputs("anr.omc")[5][0], 0.0f);

    phone::script_npu("NEXA_ModelManager_runModel", -5);
    answer();
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), 0);
    EXPECT_EQ(handset::g_anr_bandwidth.descriptor, -1) << "no run is left to give it back";
}

TEST_F(Handset, DropsFramesThatFindTheNpuTwoBehind)
{
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    phone::hold_npu_runs(true);
    for (int frame = 1; frame <= 3; ++frame) {
        Dsp::block.scalar = frame;
        EXPECT_EQ(process(), 0);
        // Makes sure that the first frame has left the queue and is held on the NPU. The second
        // then waits in the queue, and the third finds no room, though process still returns 0.
        ASSERT_TRUE(phone::wait_for_npu_runs(1));
    }
    EXPECT_TRUE(phone_.logged("[HANDSET] the queue is full or stop"));
    phone::hold_npu_runs(false);
    // Waits for the second answer, index 1. The last input must be 2, since frame 3 was dropped.
    Dsp::result(1);
    ASSERT_EQ(phone::npu_runs().size(), 2u);
    EXPECT_EQ(last_inputs("anr.omc")[0][0], 2.0f);
}

TEST_F(Handset, TellsTheHostWhyAFrameIsNotTaken)
{
    EXPECT_EQ(DSPHandsetNNProcess(nullptr, Dsp::write), kNnSomethingMissing);
    EXPECT_EQ(DSPHandsetNNProcess(Dsp::read, nullptr), kNnSomethingMissing);
    EXPECT_EQ(process(), kNnSomethingMissing);
    EXPECT_TRUE(phone_.logged("dsp g_dspInputsTensor is null"));
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), 1);
    EXPECT_EQ(UnLoadREGModel(), 1);
    EXPECT_EQ(UnLoadPNRModel(), 1);
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    // Loading a loaded model succeeds and does nothing more: the manager is created once.
    EXPECT_EQ(DSPHandsetLoadModel(), 0);
    EXPECT_EQ(phone::npu_count("NEXA_ModelManager_create"), 1);
    Dsp::missing_bytes = 1;
    EXPECT_EQ(process(), kNnShortBlock);

    DSPHandsetOnServiceDied(nullptr);
    const auto mask = Dsp::written().back();
    EXPECT_EQ(mask.size(), 6176u);
    for (size_t i = 0; i < mask.size(); ++i) {
        // 3088 samples of 0x7FFF, low byte first, so the DSP can tell that there is no result.
        ASSERT_EQ(mask[i], i % 2 == 0 ? 0xFF : 0x7F);
    }

    DSPHandsetDeinitTaskInstance();
    Dsp::missing_bytes = 0;
    EXPECT_EQ(process(), kNnSomethingMissing);
    // The model outlives the workers, so it can still be unloaded, whereas a load without a worker
    // is refused.
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), 0);
    EXPECT_EQ(DSPHandsetLoadModel(), 1) << "without a worker";
}

TEST_F(Handset, HostBuffersCanBeMadeAnewForALoadedModel)
{
    phone::set_npu_network("anr.omc",
                           [](const phone::NpuTensors& in, const phone::NpuTensors& out) { out[0][0] = in[0][0]; });
    CsNNHandsetTensorInfoInit();
    EXPECT_EQ(process(), kNnSomethingMissing) << "there is no model yet";
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    // Takes the host buffers away from under a loaded model. After CsNNHandsetTensorInfoInit has
    // made them again, the scalar must travel from block to network and back.
    for (NnTensors* side : {&handset::g_dspNexaImpl.inputs, &handset::g_dspNexaImpl.outputs}) {
        release_nn_infos(side->infos, static_cast<size_t>(side->count), handset::kLog, "", "");
    }
    CsNNHandsetTensorInfoInit();
    Dsp::block.scalar = 5;
    EXPECT_EQ(answer().scalar, 5);
}

// The base fixture has made its workers without PNR support. PNR, REG and an unknown mode must all
// be answered by ANR then.
TEST_F(Handset, GoesOnWithAnrWhenPnrSupportCameTooLate)
{
    SetPNRSupportFlag(true);
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    for (const int32_t mode : {kModePnr, kModeReg, 7}) {
        EXPECT_EQ(answer(mode).kind, handset::kResultAnr);
    }
}

TEST_F(HandsetWithPnr, SendsWhatRegFindsWithTheNextAnrResult)
{
    phone::set_npu_network("reg.omc", [](const phone::NpuTensors&, const phone::NpuTensors& out) {
        out[0][0] = 1.5f;
        out[0][1] = -2.7f;
        out[0][127] = 1e9f;
        out[1][0] = 0.25f;
        out[2][0] = -0.75f;
    });
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    load_reg();
    EXPECT_THAT(npu_arguments("NEXA_ModelManager_setModelPriority"), ElementsAre(4, 6));

    // Five frames, another mode, and then a window from its start.
    handset::NnDspInputBlock& block = Dsp::block;
    handset::NnDspOutputBlock result = {};
    // Five REG frames, then frame 0 follows another mode. If the window didn't begin anew, the run
    // would start at frame 18, and the slots below wouldn't hold 0 to 23.
    for (int frame = -5; frame < 24; ++frame) {
        if (frame == 0) {
            answer(7);
        }
        block.exponent_reg_a4 = 1;
        block.exponent_reg_a5 = -1;
        // The exponents 1 and -1 turn these into frame and 2 * frame. The 1 in r[19] lies just
        // below the first feature used and must not appear in the window.
        block.a[4][0] = frame * 65536;
        block.a[5][513] = frame * 32768;
        block.r[19] = 1;
        block.r[20] = frame * 32768;
        block.r[339] = 21474837;  // times 100 wraps round
        result = answer(kModeReg);
        EXPECT_TRUE(result.kind == handset::kResultAnr || frame == 23) << "frame " << frame;
    }
    // REG runs on the second worker, so its inputs may be recorded some time after the answer to
    // frame 23.
    ASSERT_TRUE(soon([] { return !last_inputs("reg.omc").empty(); }));
    const auto window = last_inputs("reg.omc");
    for (size_t slot = 0; slot < 24; ++slot) {
        const auto frame = static_cast<float>(slot);
        EXPECT_EQ(window[1][1028 * slot], frame);
        EXPECT_EQ(window[1][1028 * slot + 1027], 2 * frame);
        EXPECT_EQ(window[0][320 * slot], 100 * frame);
        EXPECT_EQ(window[0][320 * slot + 319], -65536.0f);
    }

    // A fast REG run can be ready for the answer to its own last frame.
    EXPECT_TRUE(result.kind == handset::kResultAnrWithReg ||
                soon([&] { return (result = answer()).kind == handset::kResultAnrWithReg; }));
    // 1.5 / 384 * 32767 * 512 = 65534. The next line checks that fractions are cut towards zero,
    // and the one after it that 1e9 stops at the maximum.
    EXPECT_EQ(result.reg[0], 65534);
    EXPECT_EQ(result.reg[1], -117961);
    EXPECT_EQ(result.reg[127], std::numeric_limits<int32_t>::max());
    EXPECT_EQ(result.reg_extra[0], 256);
    EXPECT_EQ(result.reg_extra[1], -768);
    // One REG run is sent once; the answer after it is a plain ANR one again.
    EXPECT_EQ(answer().kind, handset::kResultAnr);

    // What the last call didn't fetch isn't for the next one.
    handset::RunREGModelTask(*handset::copy_reg_window());
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), 0);
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    EXPECT_EQ(answer().kind, handset::kResultAnr);
}

TEST_F(HandsetWithPnr, ARegRunThatWaitsKeepsItsWindow)
{
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    load_reg();
    std::promise<void> busy, free;
    ASSERT_TRUE(soon([&] {
        // Blocks the second worker until free is set. AddTask may find the queue full, so it is
        // tried again.
        return handset::g_handSetTaskInstanceForPNR->AddTask(0, [&] {
            busy.set_value();
            free.get_future().wait();
        });
    }));
    // Without this wait the blocking task might still be in the queue when the frames arrive.
    busy.get_future().wait();
    // Frame 24 completes the window and queues a run. Frames 25 to 30 then write over slots 0 to 5
    // while it waits; reading the shared window would give 2500 in place of 100.
    for (int frame = 1; frame <= 30; ++frame) {
        Dsp::block.r[20] = frame * 32768;
        answer(kModeReg);
    }
    free.set_value();
    ASSERT_TRUE(soon([] { return !last_inputs("reg.omc").empty(); }));
    EXPECT_EQ(last_inputs("reg.omc")[0][0], 100.0f) << "frame 1, not 25";
}

// The steps that the second worker takes for every 24th frame.
TEST_F(HandsetWithPnr, RegRunsStepByStep)
{
    phone::set_npu_network("reg.omc", [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
        out[0][127] = in[0][320 * 23];
        out[1][0] = in[1][1028 * 23];
        out[2][0] = in[1][1028 * 23 + 1027];
    });
    // Before any load there are no host buffers. The ANR load provides them, but no REG tensors,
    // so the second call gets further and fails with 1.
    EXPECT_EQ(RunREGModel(), kNnSomethingMissing) << "no buffers";
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    EXPECT_EQ(RunREGModel(), 1) << "no tensors";
    ASSERT_EQ(LoadREGModel(), 0);

    handset::RegFrame frame = {};
    frame.features[20] = 1.5f;
    frame.a[0][0] = 0.25f;
    frame.a[1][513] = -0.75f;
    // 47 % 24 = 23, the last slot, which the network above reads at 320 * 23 and 1028 * 23.
    // Feature 20 is the first that is kept, so it lands at the slot's start.
    EXPECT_EQ(SetInputDataREGModel(frame.a[0], sizeof frame, 47), 0);
    EXPECT_EQ(RunREGModel(), 0);
    phone::script_npu("NEXA_ModelManager_runModel", -5);
    EXPECT_EQ(RunREGModel(), -5);  // the result stays

    handset::NnDspOutputBlock block = {};
    EXPECT_EQ(GetOutDataREGModel(block.anr), 0);
    EXPECT_EQ(block.reg[127], 65534);
    EXPECT_THAT(block.reg_extra, ElementsAre(256, -768));
    // The null pointer is reported in the log, with EINVAL's value 22, while the return value
    // stays 0.
    EXPECT_EQ(GetOutDataREGModel(nullptr), 0);
    EXPECT_TRUE(phone_.logged("GetOutDataREGModel memcpy fail ret: 22"));
}

TEST_F(HandsetWithPnr, DropsWhatWaitsForOneWorkerWhileTheOtherIsStopped)
{
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    load_pnr();
    // The first worker stays busy until the second has had every chance to run its frame.
    const uint32_t generation = handset::g_generation;
    std::atomic<int> busy = 0;
    const auto occupy = [&](thread_audio::TaskThreadPool& pool, int linger_ms) {
        ASSERT_TRUE(soon([&] {
            // linger_ms is copied because the task outlives the call to occupy. busy and
            // generation belong to the test, which stays until the workers have been stopped, so
            // references will do.
            return pool.AddTask(0, [&, linger_ms] {
                ++busy;
                soon([&] { return handset::g_generation != generation; });
                std::this_thread::sleep_for(std::chrono::milliseconds(linger_ms));
            });
        }));
    };
    occupy(*handset::g_handSetTaskInstance, 100);
    occupy(*handset::g_handSetTaskInstanceForPNR, 0);
    // Both workers must be inside their tasks before the frame is sent, or it could run at once
    // and the count would change.
    ASSERT_TRUE(soon([&] { return busy == 2; }));
    const size_t runs = phone::npu_runs().size();
    EXPECT_EQ(process(kModePnr), 0);
    // Changes the generation, which lets both tasks end. The first worker lingers 100 ms more,
    // time in which the second could pick up the PNR frame; the run count shows that it is
    // dropped.
    DSPHandsetDeinitTaskInstance();
    EXPECT_EQ(phone::npu_runs().size(), runs);
}

TEST_F(Handset, AFrameFromBeforeAReloadNeverRuns)
{
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    // New workers, so that the next frame can be queued before its worker has started to take
    // tasks.
    DSPHandsetDeinitTaskInstance();
    DSPHandsetInitTaskInstance();
    Dsp::block.scalar = 1;
    EXPECT_EQ(process(), 0) << "for a worker that hasn't begun";
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), 0);
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    Dsp::block.scalar = 2;
    answer();
    // The first recorded run must carry 2: the frame with 1 was sent for the model that was then
    // unloaded.
    EXPECT_EQ(phone::npu_runs()[0].inputs[0][0], 2.0f);
}

TEST_F(HandsetWithPnr, GivesPnrItsFrameItsMaskAndItsMemory)
{
    phone::set_npu_network("aipnr.omc", [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
        // Output 4 returns as input 6 and counts the runs. Output 49 returns as input 51, so the
        // ramp's last float doubles with each run.
        out[4][0] = in[6][0] + 1;
        out[49][256] = in[51][256] * 2;
    });
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    load_pnr();
    handset::NnDspInputBlock& block = Dsp::block;
    block.scalar = -3;
    block.r[339] = 32768;
    block.p[127] = 32768;
    for (int i = 0; i < 6; ++i) {
        block.a[i][513] = 32768 * (i + 1);
    }
    block.q[0] = 4;
    block.q[1] = -5;
    block.q[2] = 6;
    // Thirteen runs open the mask; two more check that it stays open and that nothing is written
    // beyond its start.
    for (int run = 0; run < 15; ++run) {
        if (run == 1) {
            // A negative value must arrive as it is, unlike the 4 before it, which arrives as
            // 0.25.
            block.q[0] = -4;
        }
        EXPECT_EQ(answer(kModePnr).kind, handset::kResultPnr);
        const auto in = last_inputs("aipnr.omc");
        ASSERT_EQ(in.size(), 56u);
        for (size_t row = 0; row < 8; ++row) {
            for (int column = 0; column < 26; ++column) {
                // Run 0 has columns 24 and 25 open, run 12 all of them; for runs 13 and 14 the
                // bound is negative.
                ASSERT_EQ(in[5][row * 26 + static_cast<size_t>(column)], column >= 24 - 2 * run ? 0.0f : -10000.0f)
                    << "run " << run;
            }
        }
        EXPECT_EQ(in[6][0], static_cast<float>(run));
        // The bit pattern is 0.0001f, the ramp's last value. ldexp doubles it exactly, so equality
        // holds for every run.
        EXPECT_EQ(in[51][256], std::ldexp(std::bit_cast<float>(0x38D1B717), run));
        EXPECT_EQ(in[3][0], run == 0 ? 0.25f : -4.0f);
        if (run != 0) {
            continue;
        }
        EXPECT_EQ(in[0][0], -3.0f);
        EXPECT_EQ(in[1][339], 100.0f);
        EXPECT_EQ(in[2][127], 0.125f);
        EXPECT_THAT(in[3], testing::ElementsAre(0.25f, -5.0f, 6.0f, 0.0f));
        for (size_t i = 0; i < 6; ++i) {
            EXPECT_EQ(in[4][514 * i + 513], static_cast<float>(i + 1));
        }
        // Compares bits, as the ramp must match to the last one. Entries 0, 1, 64 and 128 are
        // 0.001, 0.00099648, 0.000775 and 0.00055.
        EXPECT_EQ(std::bit_cast<uint32_t>(in[51][0]), 0x3A83126Fu);
        EXPECT_EQ(std::bit_cast<uint32_t>(in[51][1]), 0x3A829C52u);
        EXPECT_EQ(std::bit_cast<uint32_t>(in[51][64]), 0x3A4B295Fu);
        EXPECT_EQ(std::bit_cast<uint32_t>(in[51][128]), 0x3A102DE0u);
    }
    EXPECT_EQ(phone_.read("/dev/memory_throughput"), std::string("\xE0\x2E\0\0", 4)) << "12000";
}

TEST_F(HandsetWithPnr, AnswersWithPnrsResults)
{
    phone::set_npu_network("aipnr.omc", [](const phone::NpuTensors&, const phone::NpuTensors& out) {
        out[0][0] = 9.9f;
        out[2][0] = 0.25f;
        out[2][514] = 1.0f;
        out[2][257] = -1.0f;
        out[2][1027] = 0.5f;
        out[1][0] = -0.5f;
        out[1][260] = 1.0f;
        out[3][0] = -0.25f;
        out[3][260] = 0.5f;
    });
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    load_pnr();
    // Reads the raw bytes sent to the DSP, so the offsets below fix the layout of the block and
    // not just its member names. memcpy avoids any demand on alignment.
    const auto value_at = [](size_t offset) {
        int16_t value;
        std::memcpy(&value, Dsp::written().back().data() + offset, sizeof value);
        return value;
    };
    EXPECT_EQ(answer(kModePnr).scalar, 9);
    EXPECT_THAT(npu_arguments("NEXA_ModelManager_setModelPriority"), ElementsAre(4, 4));
    const auto cache = npu_arguments("NEXA_TensorBuffer_SetCacheStatus");
    EXPECT_EQ(std::count(cache.begin(), cache.end(), 3), 2 + 4) << "results of both networks";
    EXPECT_EQ(std::count(cache.begin(), cache.end(), 1), 2 + 7) << "frames, and the PNR network's mask and ramp";
    EXPECT_EQ(value_at(4), 3);
    EXPECT_EQ(value_at(8), 8191);
    // Byte 522 = 8 + 2 * 257 is the second array, filled from float 514; byte 1036 is the third,
    // from float 257. This pins the exchange in write_pnr_result.
    EXPECT_EQ(value_at(522), 32767);
    EXPECT_EQ(value_at(1036), -32767);
    EXPECT_EQ(value_at(2062), 16383);
    EXPECT_EQ(value_at(2064), -16383);
    EXPECT_EQ(value_at(2584), 32767);
    EXPECT_EQ(value_at(3104), -8191);
    EXPECT_EQ(value_at(3624), 16383);

    phone::script_npu("NEXA_ModelManager_runModel", -5);
    EXPECT_EQ(answer(kModePnr).scalar, 9);
    EXPECT_EQ(value_at(8), 0x7FFF);
    // The PNR part has 4136 bytes: four arrays of 257 samples and four of 260. Its last sample is
    // filled, and the one after it is still 0.
    EXPECT_EQ(value_at(8 + 4134), 0x7FFF);
    EXPECT_EQ(value_at(8 + 4136), 0);
}

TEST_F(HandsetWithPnr, LetsRegAndPnrTakeTurnsOnTheNpu)
{
    phone::set_npu_network("aipnr.omc", [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
        // The scalar tells how many runs the states have behind them, so 1 means that they are
        // fresh.
        out[0][0] = out[4][0] = in[6][0] + 1;
    });
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    for (int turn = 0; turn < 3; ++turn) {
        load_reg();
        EXPECT_FALSE(handset::g_pnr_loaded);
        // Makes the next unload fail, which is REG's, as load_pnr pushes it out. The one set at
        // the end of the turn meets PNR in the same way.
        phone::script_npu("NEXA_ModelManager_unloadModel", -9);  // all is released, so PNR can load
        load_pnr();
        EXPECT_TRUE(phone_.logged("UnLoadREGModel fail"));
        EXPECT_FALSE(handset::g_reg_loaded);
        EXPECT_EQ(answer(kModePnr).scalar, 1) << "from fresh states";
        EXPECT_EQ(last_inputs("aipnr.omc")[5][25], 0.0f) << "the mask opens anew";
        EXPECT_EQ(answer(kModePnr).scalar, 2);
        phone::script_npu("NEXA_ModelManager_unloadModel", -9);
    }
    EXPECT_TRUE(phone_.logged("UnLoadPNRModel fail"));

    // The script is the ANR model's now; PNR goes with it.
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), -9);
    EXPECT_EQ(phone::npu_leftovers(), "");
    ASSERT_EQ(DSPHandsetLoadModel(), 0);
    load_pnr();
    EXPECT_EQ(answer(kModePnr).scalar, 1);
}

TEST_F(HandsetWithPnr, RefusesModelsWithOtherTensors)
{
    phone::NpuShape anr = phone::npu_shape("anr.omc");
    const phone::NpuShape good = anr;
    anr.inputs[5] = 17;
    phone::set_npu_shape("anr.omc", anr);
    EXPECT_EQ(DSPHandsetLoadModel(), 1);
    EXPECT_EQ(phone::npu_leftovers(), "");
    phone::set_npu_shape("anr.omc", good);
    ASSERT_EQ(DSPHandsetLoadModel(), 0);

    const phone::NpuShape reg = phone::npu_shape("reg.omc"), pnr = phone::npu_shape("aipnr.omc");
    phone::NpuShape more_reg = reg, small_mask = pnr, more_states = pnr;
    // One input and one output more, so the two counts still go together, and just the comparison
    // with the fixed numbers can refuse the network.
    more_reg.inputs.push_back(16);
    more_reg.outputs.push_back(16);
    // One float short of the 8 * 26 = 208 that the mask needs.
    small_mask.inputs[5] = 207;
    more_states.inputs.push_back(16);
    more_states.outputs.push_back(16);
    phone::set_npu_shape("reg.omc", more_reg);
    EXPECT_EQ(LoadREGModel(), 1);
    for (const phone::NpuShape& shape : {small_mask, more_states}) {
        phone::set_npu_shape("aipnr.omc", shape);
        EXPECT_EQ(LoadPNRModel(), 1);
    }
    EXPECT_EQ(DSPHandsetUnLoadModelAsync(), 0);
    EXPECT_EQ(phone::npu_leftovers(), "");
}

// Every call of the client library fails now and then, in any mode, and nothing
// is lost, released twice or used after its release.
TEST_F(HandsetWithPnr, StaysWholeOverThousandsOfFramesWithFailures)
{
    const char* const calls[] = {"NEXA_ModelManager_create",
                                 "NEXA_ModelManager_loadFromModelDescriptions",
                                 "NEXA_ModelManager_getModelTensorInfo",
                                 "NEXA_TensorBuffer_create",
                                 "NEXA_TensorBuffer_getRawBuffer",
                                 "NEXA_TensorBuffer_getBufferSize",
                                 "NEXA_ModelManager_runModel",
                                 "NEXA_ModelManager_unloadModel",
                                 "NEXA_ModelManager_setModelPriority"};
    const char* const models[] = {"anr.omc", "reg.omc", "aipnr.omc"};
    // Atomic, since the networks run on the workers' threads while the test looks on.
    std::atomic<int> runs[std::size(models)] = {};
    for (size_t i = 0; i < std::size(models); ++i) {
        phone::set_npu_network(models[i], [&, i](const phone::NpuTensors&, const phone::NpuTensors&) { ++runs[i]; });
    }
    // A fixed seed repeats the choice of modes and failures; how the threads interleave still
    // varies.
    std::minstd_rand random(7);
    for (int load = 0; load < 90; ++load) {
        const char* call = calls[static_cast<size_t>(load) % std::size(calls)];
        // Ninety loads take each of the nine calls ten times. The last argument is 0 for every
        // third load and at most 118 otherwise.
        phone::script_npu(call, -1, static_cast<int>(random() % 60) * (load % 3));
        // A load may meet the scripted failure. It must then leave nothing on the NPU, and a later
        // attempt has to succeed within the limit.
        for (size_t failures = 0; DSPHandsetLoadModel() != 0; ++failures) {
            ASSERT_LT(failures, std::size(calls));
            ASSERT_EQ(phone::npu_leftovers(), "") << call;
        }
        // Nine loads in a row begin with the same mode, so each mode meets all nine calls. Within
        // a load the mode then changes about once in 40 frames.
        int32_t mode = 1 + load / 9 % 3;
        for (int frame = 0; frame < 60; ++frame) {
            if (random() % 40 == 0) {
                mode = 1 + static_cast<int32_t>(random() % 3);
            }
            ASSERT_EQ(process(mode), 0);
            // Pausing after about half the frames lets the queue be full at times and drained at
            // others.
            if (random() % 2 == 0) {
                std::this_thread::sleep_for(std::chrono::microseconds(50));
            }
        }
        DSPHandsetUnLoadModelAsync();
        ASSERT_EQ(phone::npu_leftovers(), "") << call;
        for (const auto& block : Dsp::written()) {
            ASSERT_EQ(block.size(), sizeof(handset::NnDspOutputBlock));
        }
        // After the unload, so that the next load starts from an empty list of answers.
        Dsp::reset();
    }
    for (size_t i = 0; i < std::size(models); ++i) {
        // Guards the test itself: with a network that never ran, the checks above would prove
        // little.
        EXPECT_GT(runs[i], 0) << models[i];
    }
}

}  // namespace

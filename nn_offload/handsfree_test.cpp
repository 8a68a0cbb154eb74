/*
 * Runs the hands-free NPU service against a simulated phone, from load to unload. The fixture sets
 * up the phone and the worker, and each test loads the model, hands in frames through process()
 * and picks up the answers by number with Dsp::result(). Since runs happen on a worker thread, a
 * return value of process() says nothing about the answer, and tests that need a certain overlap
 * hold the NPU's runs. Scripted NPU answers and replaced networks or shapes bring about the
 * failures. The numbers of results and runs go on across loads within a test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <thread>

#include "nn_offload/test_dsp.h"
#include "platform/host/test_phone.h"

namespace {

using testing::Each, testing::ElementsAre;
using Dsp = TestDsp<handsfree::NnDspInputBlock, handsfree::NnDspOutputBlock>;

constexpr char kModel[] = "aidsp.omc";

class Handsfree : public testing::Test {
protected:
    Handsfree()
    {
        phone_.add_npu();
        Dsp::reset();
        DSPInitTaskInstance();
    }

    // Runs are let go first, because an ASSERT may have ended the test while one was held, and a
    // held run can't end. The unload's answer is ignored: it is 1 when the test has no model
    // loaded. phone_ is destroyed after this body, so the simulated NPU outlives the unload.
    ~Handsfree() override
    {
        phone::hold_npu_runs(false);
        DSPUnLoadModelAsync();
        DSPDeinitTaskInstance();
        EXPECT_EQ(npu_remains(), "");
    }

    // Changes just the scalar of the shared block, so arrays that a test has filled stay for its
    // later frames. A return of 0 also covers a frame that is dropped because the NPU is behind.
    static int32_t process(int32_t scalar = 0)
    {
        Dsp::block.scalar = scalar;
        return DSPNNProcess(Dsp::read, Dsp::write);
    }

    phone::TestPhone phone_;
};

TEST_F(Handsfree, GivesTheNetworkTheBlocksArraysAsFloats)
{
    ASSERT_EQ(DSPLoadModel(), 0);
    handsfree::NnDspInputBlock& block = Dsp::block;
    // An exponent e divides its arrays by 2^e before the common factor 2^-15. So 32768 gives 1.0
    // with e = 0, 0.5 with e = 1 and 2.0 with e = -1.
    block.exponent_a01 = 0;
    block.exponent_a23 = 1;
    block.exponent_b = -1;
    block.exponent_c0 = 2;
    // The smallest exponent is clamped to -1000 before it is negated, which would overflow
    // otherwise. The scale 2^1000 is still finite as a double, so -5 becomes minus infinity as a
    // float while the zeros beside it stay 0 and don't turn into not-a-number.
    block.exponent_c1 = std::numeric_limits<int32_t>::min();
    block.a[0][0] = 32768;
    block.a[1][513] = -1;
    block.a[2][513] = 32768;
    block.a[3][0] = 65536;
    block.b[0][1027] = 32768;
    block.b[1][0] = std::numeric_limits<int32_t>::min();
    block.c[0][513] = 65536;
    block.c[1][0] = -5;
    ASSERT_EQ(process(-70000), 0);
    Dsp::result(0);
    EXPECT_THAT(npu_arguments("NEXA_ModelManager_setModelPriority"), ElementsAre(4));
    // The four results are marked as read by the processor, then the five frame inputs as written
    // by it. The state tensors get no mark.
    EXPECT_THAT(npu_arguments("NEXA_TensorBuffer_SetCacheStatus"), ElementsAre(3, 3, 3, 3, 1, 1, 1, 1, 1));

    const auto runs = phone::npu_runs();
    ASSERT_EQ(runs.size(), 1u);
    const auto& in = runs[0].inputs;
    EXPECT_EQ(in[0][0], -70000.0f);
    EXPECT_EQ(in[1][0], 1.0f);
    // Two arrays of 514 values lie one behind the other in this input, so a[1][513] arrives at 514
    // + 513 = 1027.
    EXPECT_EQ(in[1][1027], -1.0f / 32768);
    EXPECT_EQ(in[2][513], 0.5f);
    EXPECT_EQ(in[2][514], 1.0f);
    EXPECT_EQ(in[3][1027], 2.0f);
    EXPECT_EQ(in[3][1028], -131072.0f);
    EXPECT_EQ(in[4][513], 0.5f);
    EXPECT_EQ(in[4][514], -std::numeric_limits<float>::infinity());
    EXPECT_EQ(in[4][515], 0.0f);
}

TEST_F(Handsfree, AnswersTheDspWithTheNetworksResults)
{
    phone::set_npu_network(kModel, [](const phone::NpuTensors&, const phone::NpuTensors& out) {
        // Beyond the range of int32_t, so the scalar arrives as the largest value. The arrays are
        // cut to 16 bits instead: 1.5 * 32767 = 49150.5 is truncated to 49150, and 49150 - 65536 =
        // -16386.
        out[0][0] = 3e9f;
        out[1][0] = 1.5f;
        out[1][513] = 1.0f;
        out[1][514] = -1.0f;
        // 70000 * 32767 is more than an int32_t holds and becomes 0x7FFFFFFF first, whose low 16
        // bits are -1.
        out[2][0] = 70000.0f;
        out[2][1] = std::nanf("");
        out[2][1027] = 2.0f;
        // Times 32767 this is just above -1, and truncation toward zero makes it 0, where rounding
        // would give -1.
        out[3][513] = -0.99999f / 32767;
        out[3][1027] = 0.5f;
    });
    ASSERT_EQ(DSPLoadModel(), 0);
    ASSERT_EQ(process(), 0);
    const handsfree::NnDspOutputBlock result = Dsp::result(0);
    EXPECT_EQ(result.scalar, std::numeric_limits<int32_t>::max());
    EXPECT_EQ(result.unused_4, 0);
    EXPECT_EQ(result.arrays[0][0], -16386);
    EXPECT_EQ(result.arrays[0][513], 32767);
    EXPECT_EQ(result.arrays[1][0], -32767);
    EXPECT_EQ(result.arrays[2][0], -1);
    EXPECT_EQ(result.arrays[2][1], 0);
    EXPECT_EQ(result.arrays[3][513], -2);
    EXPECT_EQ(result.arrays[4][513], 0);
    EXPECT_EQ(result.arrays[5][513], 16383);
}

TEST_F(Handsfree, KeepsTheNetworksMemoryUntilItIsUnloaded)
{
    phone::set_npu_network(kModel, [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
        // Output 4 + k feeds input 5 + k of the next run. Each of the 15 states grows by a step of
        // its own, so a state that reached the wrong input would show a wrong sum.
        for (size_t k = 0; k < 15; ++k) {
            out[4 + k][0] = in[5 + k][0] + static_cast<float>(k + 1);
        }
    });
    size_t results = 0;
    for (int load = 0; load < 2; ++load) {
        ASSERT_EQ(DSPLoadModel(), 0);
        for (int run = 0; run < 3; ++run) {
            ASSERT_EQ(process(), 0);
            Dsp::result(results++);
        }
        const auto runs = phone::npu_runs();
        // The list of runs keeps those of the earlier load, so the three of this load are counted
        // from its end.
        const auto& first = runs[runs.size() - 3].inputs;
        const auto& third = runs[runs.size() - 1].inputs;
        EXPECT_THAT(first[15], Each(0.0f));
        EXPECT_THAT(first[16], Each(std::bit_cast<float>(0x38D1B717)));
        EXPECT_THAT(first[17], Each(-60.0f));
        EXPECT_EQ(third[5][0], 2.0f);
        // Input 17 is state k = 12 and grows by 13 a run; the third run has seen two such steps:
        // -60 + 26 = -34. The second load must give the same, which shows that states start
        // afresh.
        EXPECT_EQ(third[17][0], -60.0f + 2 * 13);
        EXPECT_EQ(third[19][0], 30.0f);
        EXPECT_EQ(DSPUnLoadModelAsync(), 0);
    }
}

TEST_F(Handsfree, DropsFramesThatFindTheNpuTwoBehind)
{
    ASSERT_EQ(DSPLoadModel(), 0);
    phone::hold_npu_runs(true);
    EXPECT_EQ(process(1), 0);
    // Makes sure that frame 1 is running before more come. Frame 2 then waits behind it, and frame
    // 3 finds two unfinished and is dropped, though the host still gets 0.
    ASSERT_TRUE(phone::wait_for_npu_runs(1));
    EXPECT_EQ(process(2), 0);
    EXPECT_EQ(process(3), 0);
    phone::hold_npu_runs(false);
    Dsp::result(1);
    const auto runs = phone::npu_runs();
    ASSERT_EQ(runs.size(), 2u);
    EXPECT_EQ(runs[0].inputs[0][0], 1.0f);
    EXPECT_EQ(runs[1].inputs[0][0], 2.0f);

    EXPECT_EQ(process(4), 0);
    Dsp::result(2);
    EXPECT_EQ(phone::npu_runs().back().inputs[0][0], 4.0f);
}

TEST_F(Handsfree, LogsTheTimeOfRunsThatEndAtAHundredFrames)
{
    ASSERT_EQ(DSPLoadModel(), 0);
    // Leaves the count of frames at 98, so that the next two can overlap at the hundred.
    for (size_t frame = 0; frame < 98; ++frame) {
        ASSERT_EQ(process(), 0);
        Dsp::result(frame);
    }
    phone::hold_npu_runs(true);
    ASSERT_EQ(process(), 0);
    ASSERT_TRUE(phone::wait_for_npu_runs(99));
    ASSERT_EQ(process(), 0);  // the hundredth comes while that one runs
    phone::hold_npu_runs(false);
    // The count is looked at when a run ends, and it goes by frames taken. Runs 99 and 100 both
    // end with it at 100, hence two lines.
    Dsp::result(99);
    const auto log = phone_.log();
    EXPECT_EQ(
        std::count_if(log.begin(), log.end(),
                      [](const auto& line) { return line.text.starts_with("process [PHONE_VOIP_SYNC] time is"); }),
        2);
}

TEST_F(Handsfree, TellsTheHostWhyAFrameIsNotTaken)
{
    EXPECT_EQ(DSPNNProcess(nullptr, Dsp::write), kNnSomethingMissing);
    EXPECT_EQ(DSPNNProcess(Dsp::read, nullptr), kNnSomethingMissing);
    EXPECT_TRUE(phone_.logged("dsp callback is null"));
    phone_.clear_log();
    // No model is loaded yet, so this answer also shows that the block's length is checked before
    // the model is looked for.
    Dsp::missing_bytes = 1;
    EXPECT_EQ(process(), kNnShortBlock);
    EXPECT_TRUE(phone_.log().empty());
    Dsp::missing_bytes = 0;
    EXPECT_EQ(process(), kNnSomethingMissing);
    EXPECT_TRUE(phone_.logged("dsp g_dspInputTensorInfo is null"));
    EXPECT_EQ(DSPUnLoadModelAsync(), 1);
    EXPECT_TRUE(phone_.logged("Npu model is not created"));

    ASSERT_EQ(DSPLoadModel(), 0);
    EXPECT_EQ(DSPLoadModel(), 0);
    EXPECT_TRUE(phone_.logged("dsp npu modelmanager has created"));
    EXPECT_EQ(phone::npu_count("NEXA_ModelManager_create"), 1);
}

TEST_F(Handsfree, AnswersThroughTheFirstFunctionForEver)
{
    // The call fails for want of a model, but its functions are kept all the same.
    process();  // in a process of its own, this test's functions are the first
    ASSERT_EQ(DSPLoadModel(), 0);
    EXPECT_EQ(DSPNNProcess(Dsp::read, [](void*, size_t) { ADD_FAILURE() << "a later function got the result"; }), 0);
    EXPECT_EQ(Dsp::result(0).unused_4, 0);
    EXPECT_EQ(Dsp::written().size(), 1u);

    DSPOnServiceDied(nullptr);
    const auto mask = Dsp::written().back();
    EXPECT_EQ(mask.size(), 6176u);
    for (size_t i = 0; i < mask.size(); ++i) {
        // The bytes FF 7F are 0x7FFF in little-endian order, here over the whole 6176 bytes,
        // scalar included.
        ASSERT_EQ(mask[i], i % 2 == 0 ? 0xFF : 0x7F);
    }
}

TEST_F(Handsfree, SendsTheMaskAfterAFailedRunAndGoesOnWithTheOldMemory)
{
    phone::set_npu_network(kModel, [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
        out[0][0] = 9;
        out[4][0] = in[5][0] + 1;
    });
    ASSERT_EQ(DSPLoadModel(), 0);
    for (int frame = 0; frame < 5; ++frame) {
        // Frames 0 and 3 fail. The network leaves the arrays at 0 in the good frames, so 0x7FFF
        // can come from the mask alone.
        if (frame == 0 || frame == 3) {
            phone::script_npu("NEXA_ModelManager_runModel", -5);
        }
        ASSERT_EQ(process(), 0);
        const handsfree::NnDspOutputBlock result = Dsp::result(static_cast<size_t>(frame));
        const int16_t expected = frame == 0 || frame == 3 ? 0x7FFF : 0;
        for (const auto& array : result.arrays) {
            EXPECT_THAT(array, Each(expected)) << "frame " << frame;
        }
        EXPECT_EQ(result.unused_6176[0], 0);
    }
    const auto runs = phone::npu_runs();
    // Failed runs aren't recorded, so these are frames 1, 2 and 4. The state goes 0, 1, 2 over
    // them: frame 3 neither advanced nor cleared it.
    ASSERT_EQ(runs.size(), 3u);
    EXPECT_EQ(runs[0].inputs[17][0], -60.0f) << "the first good run brings the first states";
    EXPECT_EQ(runs[2].inputs[5][0], 2.0f);

    // A result that can't be read keeps its old value, and the memory goes on.
    phone::script_npu("NEXA_TensorBuffer_getRawBuffer", 0, 5);
    ASSERT_EQ(process(), 0);
    EXPECT_EQ(Dsp::result(5).scalar, 9);
    EXPECT_TRUE(phone_.logged("dsp NEXA get output buffer failed"));
    // An input that can't be written ends the run without an answer.
    phone::script_npu("NEXA_TensorBuffer_getBufferSize", 12, 1);
    phone_.clear_log();
    ASSERT_EQ(process(), 0);
    while (!phone_.logged("run model task failed")) {
        std::this_thread::yield();
    }
    EXPECT_EQ(Dsp::written().size(), 6u);
}

TEST_F(Handsfree, ReleasesEverythingWhenALoadFails)
{
    // skip is the number of calls that go through before the scripted answer. With 20 inputs, 38
    // reaches output 18. 4108 bytes are 1027 floats, one too few for the second input, and the -1
    // hits the first state, whose size then differs from its partner's.
    const struct {
        const char* entry;
        int32_t answer;
        int skip;
        const char* log;
    } failures[] = {
        {"NEXA_ModelManager_create", 0, 0, "dsp npu modelmanager create fail"},
        {"NEXA_ModelManager_loadFromModelDescriptions", -7, 0, "dsp npu load model failed, ret: -7"},
        {"NEXA_ModelManager_getModelTensorInfo", 0, 0, "dsp npu get model tensor info failed"},
        {"NEXA_TensorBuffer_create", 0, 7, "dsp NEXA create input tensor 7 failed"},
        {"NEXA_TensorBuffer_create", 0, 38, "dsp NEXA create out tensor 18 failed"},
        {"NEXA_TensorBuffer_getBufferSize", 4108, 1, "other sizes"},
        {"NEXA_TensorBuffer_getBufferSize", -1, 5, "other sizes"},
    };
    for (const auto& [entry, answer, skip, log] : failures) {
        phone::script_npu(entry, answer, skip);
        EXPECT_EQ(DSPLoadModel(), 1) << entry;
        EXPECT_TRUE(phone_.logged(log)) << log;
        EXPECT_EQ(phone::npu_leftovers(), "") << entry;
    }

    phone::script_npu("NEXA_ModelManager_setModelPriority", -1);  // only logged
    EXPECT_EQ(DSPLoadModel(), 0);
    EXPECT_TRUE(phone_.logged("dsp SetModelPriority higt priority failed"));
    // The library's error is handed on, but the tensors and the manager must be gone regardless.
    phone::script_npu("NEXA_ModelManager_unloadModel", -9);
    EXPECT_EQ(DSPUnLoadModelAsync(), -9);
    EXPECT_EQ(phone::npu_leftovers(), "");
}

TEST_F(Handsfree, RefusesAModelWithOtherTensors)
{
    const phone::NpuShape good = phone::npu_shape(kModel);
    // In turn: no outputs, fewer inputs than a frame fills, a result one float short, a state
    // input without an output, and a pair of unequal sizes.
    phone::NpuShape none = good, few = good, small = good, unpaired = good, uneven = good;
    none.outputs.clear();
    few.inputs.resize(4);
    small.outputs[3] = 1027;
    unpaired.outputs.pop_back();
    uneven.inputs[19] = 17;
    for (const phone::NpuShape& shape : {none, few, small, unpaired, uneven}) {
        phone::set_npu_shape(kModel, shape);
        EXPECT_EQ(DSPLoadModel(), 1);
        EXPECT_EQ(phone::npu_leftovers(), "");
    }
    phone::NpuShape fewer_states = good;  // without those that don't start at zero
    // Five states remain for 15 state outputs. Pairs are counted by the inputs here, so surplus
    // outputs do no harm.
    fewer_states.inputs.resize(10);
    phone::set_npu_shape(kModel, fewer_states);
    EXPECT_EQ(DSPLoadModel(), 0);
}

TEST(HandsfreeClient, LoadsAgainAfterALibraryThatWasMissingOrAnotherOne)
{
    DSPInitTaskInstance();
    {
        phone::TestPhone phone;
        EXPECT_EQ(DSPLoadModel(), 1);
        EXPECT_TRUE(phone.logged("dsp Npu lib open failed: "));
        // This library opens but has none of the 17 entry points. It must be closed again, or the
        // load on the next phone would take it for the open client.
        phone.add_npu("libaudio_xml_parser.so");
        EXPECT_EQ(DSPLoadModel(), 1);
        EXPECT_TRUE(phone.logged("dsp g_dspNexaImpl.loadErrCount = 17"));
    }
    phone::TestPhone phone;
    phone.add_npu();
    EXPECT_EQ(DSPLoadModel(), 0);
    EXPECT_EQ(DSPUnLoadModelAsync(), 0);
    DSPDeinitTaskInstance();
}

TEST_F(Handsfree, NeedsAWorker)
{
    DSPDeinitTaskInstance();
    EXPECT_EQ(DSPLoadModel(), 1);
    EXPECT_EQ(phone::npu_leftovers(), "");

    // With a stack of this size no thread can begin.
    DSPInitTaskInstance();
    pthread_attr_t normal, enormous;
    pthread_getattr_default_np(&normal);
    pthread_attr_init(&enormous);
    pthread_attr_setstacksize(&enormous, size_t{1} << 62);
    // The default applies to the whole process, so it is put back right after the load, before
    // another thread is started.
    pthread_setattr_default_np(&enormous);
    EXPECT_EQ(DSPLoadModel(), 1);
    pthread_setattr_default_np(&normal);
    EXPECT_TRUE(phone_.logged("Start task thread[0] failed."));
    EXPECT_EQ(phone::npu_leftovers(), "");

    ASSERT_EQ(DSPLoadModel(), 0);
    DSPInitTaskInstance();  // keeps the worker
    ASSERT_EQ(process(), 0);
    Dsp::result(0);
    DSPDeinitTaskInstance();
    EXPECT_EQ(process(), kNnSomethingMissing);
    EXPECT_EQ(DSPUnLoadModelAsync(), 0);
}

TEST_F(Handsfree, StaysWholeOverThousandsOfFramesAndManyLoads)
{
    // Each run counts on in a state, and tells the count to the DSP.
    phone::set_npu_network(kModel, [](const phone::NpuTensors& in, const phone::NpuTensors& out) {
        out[0][0] = out[4][0] = in[5][0] + 1;
        // The half keeps rounding from pushing the product below the whole number: frame 7 gives
        // about 7.5 and is truncated to 7.
        out[3][1027] = (in[0][0] + 0.5f) / 32767;
    });
    size_t results = 0;
    for (int load = 0; load < 30; ++load) {
        ASSERT_EQ(DSPLoadModel(), 0);
        const bool paced = load % 2 == 0;  // otherwise most frames are dropped, and the unload meets a run
        for (size_t frame = 0; frame < 100; ++frame) {
            ASSERT_EQ(process(static_cast<int32_t>(frame)), 0);
            if (paced) {
                ASSERT_EQ(Dsp::result(results + frame).arrays[5][513], static_cast<int16_t>(frame));
            }
        }
        ASSERT_EQ(DSPUnLoadModelAsync(), 0);

        const auto written = Dsp::written();
        int32_t count = 0;
        for (; results < written.size(); ++results) {
            // Dropped frames don't reach the network, so the count must rise by one from result to
            // result, starting at 1 after each load. A gap or a repeat would mean a lost answer or
            // a state used twice.
            ASSERT_EQ(Dsp::result(results).scalar, ++count) << "load " << load;
        }
        ASSERT_EQ(phone::npu_leftovers(), "");
    }
}

}  // namespace

// What the framework itself costs for one uplink buffer of 20 ms: 4 microphones
// and a reference at the host's rate, 16000 Hz inside. A requested bypass takes
// the place of the algorithms; it only copies.
#include <benchmark/benchmark.h>

#include <memory>
#include <stdexcept>
#include <vector>

#include "bench/real_time.h"
#include "framework/handle.h"
#include "framework/stream.h"
#include "phone/sets.h"
#include "platform/host/test_phone.h"
#include "talkwell/module.h"

namespace {

// Two benchmarks that can be set against each other. framework_uplink sends 20 ms buffers through
// the module's public operations on a simulated phone that Uplink sets up and tears down;
// resamplers_of_uplink runs only the rate conversions which that path needs at a host rate of
// 48000 Hz. Both report the CPU time of the loop as a share of the 20 ms of audio that one
// iteration stands for.
constexpr double kBufferSeconds = 0.02;
constexpr uint32_t kAlgoRate = 16000;

// Checked in addition to the return codes, so that no time is reported for a handle that isn't
// ready or runs at another inner rate.
bool runs_as_meant(const algo_handle_t& handle)
{
    return handle.state >= kStateReady && handle.algo_config.rate == kAlgoRate;
}

struct Uplink {
    explicit Uplink(uint32_t rate)
    {
        phone::set_log_hook(nullptr);
        phone.add_dsp();
        // The files have to be in place before the handle is created and configured below.
        phone.write("/proc/device-tree/audio_hw_config/audio_capability/voip_ap_algo_enable", "true");
        phone.write("/chip_prod/etc/audio/voip/voip_default.xml",
                    example_phone::parameter_file(example_phone::all_sets()));
        // Only listed applications get 48000 Hz inside, and this caller names none.
        phone.write("/chip_prod/etc/audio/voip/voip_pkg_list.xml",
                    R"(<VOIP_PKG><WHITE_LIST NUM="1"><PKG NAME="com.example.call"/></WHITE_LIST></VOIP_PKG>)");
        format.sample_rate = format.ref_sample_rate = rate;
        format.ref_channels = 1;
        g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 0;
        // The order matters: each step runs only if the one before succeeded, and the handle is
        // looked into last, when it has been created and configured.
        if (ops.create(&handle) != 0 || ops.set_config(handle, &format, 0, kDeviceHandset) != 0 ||
            !runs_as_meant(*static_cast<const algo_handle_t*>(handle))) {
            throw std::runtime_error("the benchmark's uplink can't be set up");
        }
        ops.setParameter(handle, "VOIP_VOIPALGOBYPASS_STATUS=open");
    }

    ~Uplink()
    {
        // Has to come before the release, after which the handle can't be used.
        ops.setParameter(handle, "VOIP_VOIPALGOBYPASS_STATUS=close");
        ops.release(handle);
    }

    // Declared first and so destroyed last; the phone is still there while the destructor releases
    // the handle.
    phone::TestPhone phone;
    const voip_module_ops_t& ops = *module_voip_tx.ops;
    voip_stream_format_t format = {};
    void* handle = nullptr;
};

void framework_uplink(benchmark::State& state)
{
    const auto rate = static_cast<uint32_t>(state.range(0));
    Uplink uplink(rate);
    // A fiftieth of a second is 20 ms: 960 frames at 48000 Hz or 320 at 16000 Hz, times four for
    // the interleaved microphones.
    std::vector<int16_t> mics(rate / 50 * 4, 1000), reference(rate / 50, 1000), out(rate / 50 * 4);
    // Microphones first, reference second.
    void* in_streams[] = {mics.data(), reference.data()};
    void* out_streams[] = {out.data()};
    const double start = cpu_seconds();
    for (auto _ : state) {
        if (uplink.ops.process(uplink.handle, &uplink.format, in_streams, out_streams) != 0) {
            state.SkipWithError("process failed");
        }
    }
    report_share_of_real_time(state, cpu_seconds() - start, kBufferSeconds);
}

// The part of the above that belongs to the phone's resampler: microphones and
// reference down, result up, 10 ms at a time.
void resamplers_of_uplink(benchmark::State& state)
{
    // 10 ms at 48000 Hz and at 16000 Hz.
    constexpr size_t kHostFrames = 480, kAlgoFrames = 160;
    const struct {
        uint32_t in_rate, out_rate, channels;
        size_t in_frames, out_frames;
    } streams[] = {{48000, kAlgoRate, 4, kHostFrames, kAlgoFrames},
                   {48000, kAlgoRate, 1, kHostFrames, kAlgoFrames},
                   {kAlgoRate, 48000, 4, kAlgoFrames, kHostFrames}};
    using Resampler = std::unique_ptr<resampler_itfe, decltype(&release_resampler)>;
    std::vector<Resampler> resamplers;
    for (const auto& stream : streams) {
        resampler_itfe* made = nullptr;
        create_resampler(stream.in_rate, stream.out_rate, stream.channels, 4, nullptr, &made);
        resamplers.emplace_back(made, release_resampler);
    }
    // Shared by all three streams, so sized for the largest: 480 frames of 4 channels, 1920
    // samples.
    std::vector<int16_t> in(kHostFrames * 4, 1000), out(kHostFrames * 4);
    const double start = cpu_seconds();
    for (auto _ : state) {
        // Two rounds of 10 ms make up the 20 ms that the report below counts per iteration.
        for (int half = 0; half < 2; ++half) {
            for (size_t i = 0; i < resamplers.size(); ++i) {
                // Set anew for every call, because the resampler gets pointers to both counts and
                // may change them.
                size_t in_frames = streams[i].in_frames, out_frames = streams[i].out_frames;
                resamplers[i]->resample(resamplers[i].get(), in.data(), &in_frames, out.data(), &out_frames);
            }
        }
    }
    report_share_of_real_time(state, cpu_seconds() - start, kBufferSeconds);
}

BENCHMARK(framework_uplink)->ArgName("host_rate")->Arg(48000)->Arg(16000);
BENCHMARK(resamplers_of_uplink);

}  // namespace

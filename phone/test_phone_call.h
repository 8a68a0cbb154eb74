// A call on the example phone through the module operations, for tests and benchmarks.
#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "algo/common/test_signals.h"
#include "framework/handle.h"
#include "phone/sets.h"
#include "phone/weights.h"
#include "platform/host/test_phone.h"
#include "talkwell/module.h"

namespace example_phone {

// Change the phone or the kind of call first (`replace`, `remove`, `files`, `app_scene`), then `dial`, then play.
class Call {
public:
    // Lays out the phone's files, with usable weights for each module that needs them. It also
    // changes globals that the destructor sets again, so two calls must not exist at the same
    // time.
    Call()
    {
        files.add_dsp();
        files.write("/proc/device-tree/audio_hw_config/audio_capability/voip_ap_algo_enable", "true");
        // `dial` announces this same package name; the two have to agree.
        files.write(kFolder + "voip_pkg_list.xml",
                    R"(<VOIP_PKG><WHITE_LIST NUM="1"><PKG NAME="com.example.call"/></WHITE_LIST></VOIP_PKG>)");
        files.write("/proc/device-tree/audio_hw_config/audio_capability/voip_scene_support", "true");
        // `app_scene` chooses between these: "voice_call" leads to scene 0, "measurement" to scene
        // 1, which has sets for the loudspeaker only.
        files.write(kFolder + "voip_appscene_mapping.xml",
                    R"(<VOIP_SCENES><VOIPSCENE ID="0" NAME="call" APPSCENE_ID="{voice_call}" PRIORITY="5"/>)"
                    R"(<VOIPSCENE ID="1" NAME="raw" APPSCENE_ID="{measurement}" PRIORITY="2"/></VOIP_SCENES>)");
        write_weights("voip_nnnr.prm", neutral_noise_reduction_weights());
        write_weights("voip_md.prm", music_detection_weights());
        write_weights("voip_aires.prm", neutral_residual_echo_weights());
        g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 0;
    }
    Call(const Call&) = delete;
    ~Call()
    {
        // The handles go first, while the files still exist and before the globals change. Both
        // places then become 1, whatever they were before the call.
        hang_up();
        g_algo_place_by_rate[0] = g_algo_place_by_rate[1] = 1;
        g_resident_info = resident_at_start_;
    }

    // Puts another record in the place of a set, or adds it.
    template <typename Record>
    void replace(int32_t id, const Record& record)
    {
        // Removing first keeps the id unique in the file. The new record counts from the next
        // `dial`.
        remove(id);
        sets_.push_back({id, "changed", as_params(record)});
    }

    // Nothing happens when no set has this id.
    void remove(int32_t id)
    {
        std::erase_if(sets_, [id](const ParameterSet& set) { return set.id == id; });
    }

    void write_weights(const std::string& name, const std::vector<float>& weights) const
    {
        // The length is passed along because the raw floats contain zero bytes, which would
        // otherwise end the text.
        files.write(kFolder + name, {reinterpret_cast<const char*>(weights.data()), weights.size() * sizeof(float)});
    }

    // Opens both directions. False when one of them has no set in force and passes the sound by.
    [[nodiscard]] bool dial(uint32_t device, uint32_t rate, int16_t references = 1)
    {
        // The sets reach the phone only here, so changes made after dialling don't show in this
        // file.
        files.write(kFolder + "voip_default.xml", parameter_file(sets_));
        format_.sample_rate = format_.ref_sample_rate = format_.out_sample_rate = rate;
        format_.ref_channels = references;
        // The downlink is created last, and the test of the music mode relies on this order.
        if (tx.create(&uplink) != 0 || rx.create(&downlink) != 0) {
            throw std::runtime_error("create failed");
        }
        tx.setParameter(uplink, "VOIP_PKGNAME=com.example.call");
        tx.setParameter(uplink, ("VOIP_APPSCENE=" + app_scene).c_str());
        // Stops at the first direction that refuses, leaving the other without a configuration.
        // The answers alone aren't enough, so `ready` also looks at the states.
        return tx.set_config(uplink, &format_, 0, device) == 0 && rx.set_config(downlink, &format_, 0, device) == 0 &&
               ready();
    }

    // Moves the open call without creating handles again. It needs an earlier `dial`, though that
    // may have returned false.
    [[nodiscard]] bool route_to(uint32_t device)
    {
        return tx.set_device(uplink, 0, device) == 0 && rx.set_device(downlink, 0, device) == 0 && ready();
    }

    void hang_up()
    {
        // A second call does nothing, so the destructor may follow an explicit hang-up.
        if (uplink != nullptr) {
            tx.release(uplink);
            rx.release(downlink);
        }
        uplink = downlink = nullptr;
    }

    // Reads through both handles, so it may only be called between `dial` and `hang_up`.
    bool ready() const { return up().state >= kStateReady && down().state >= kStateReady; }
    const voip_stream_format_t& format() const { return format_; }
    const algo_handle_t& up() const { return *static_cast<const algo_handle_t*>(uplink); }
    const algo_handle_t& down() const { return *static_cast<const algo_handle_t*>(downlink); }

    // What the far end gets, in whole buffers of 20 ms. Missing channels and samples are silent.
    signals::Signal send(const std::vector<signals::Signal>& microphones,
                         const std::vector<signals::Signal>& references = {})
    {
        constexpr size_t kChannels = 4;
        const size_t frames = buffer_frames();
        // The first microphone sets the length, rounded down: 16100 samples at 16000 Hz give 50
        // buffers of 320, and the last 100 are dropped. There must be at least one microphone and
        // at most four.
        const size_t length = microphones[0].size() / frames * frames;
        const auto reference_count = static_cast<size_t>(format_.ref_channels);
        std::vector<int16_t> in = interleaved(microphones, kChannels, length);
        std::vector<int16_t> reference = interleaved(references, reference_count, length);
        std::vector<int16_t> out(frames * kChannels);
        signals::Signal sent(length);
        for (size_t at = 0; at < length; at += frames) {
            // With no reference channels the vector is empty; `data()` still gives a valid
            // argument where indexing would not.
            void* ins[] = {&in[at * kChannels], reference.data() + at * reference_count};
            void* outs[] = {out.data()};
            require(tx.process(uplink, &format_, ins, outs));
            for (size_t i = 0; i < frames; ++i) {
                // Only the first of the four output channels is kept, in 16-bit units without
                // scaling.
                sent[at + i] = out[i * kChannels];
            }
        }
        return sent;
    }

    // What the loudspeaker plays, in whole buffers of 20 ms.
    signals::Signal receive(const signals::Signal& far_end)
    {
        const size_t frames = buffer_frames();
        std::vector<int16_t> in = signals::to_int16(far_end);
        std::vector<int16_t> out(in.size() / frames * frames);
        for (size_t at = 0; at < out.size(); at += frames) {
            // The downlink gets no reference, hence the null.
            void* ins[] = {&in[at], nullptr};
            void* outs[] = {&out[at]};
            require(rx.process(downlink, &format_, ins, outs));
        }
        return {out.begin(), out.end()};
    }

    static inline const std::string kFolder = "/chip_prod/etc/audio/voip/";

    phone::TestPhone files;
    const voip_module_ops_t& tx = *module_voip_tx.ops;
    const voip_module_ops_t& rx = *module_voip_rx.ops;
    void* uplink = nullptr;
    void* downlink = nullptr;
    std::string app_scene = "voice_call";

private:
    // 320 samples at 16000 Hz, 960 at 48000. Before `dial` the rate is 0, and `send` and `receive`
    // would divide by zero.
    size_t buffer_frames() const { return format_.sample_rate / 50; }

    static void require(int32_t result)
    {
        if (result != 0) {
            throw std::runtime_error("process answered " + std::to_string(result));
        }
    }

    static std::vector<int16_t> interleaved(const std::vector<signals::Signal>& planes, size_t channels, size_t length)
    {
        // Starts as zeros, so channels and samples that aren't given stay silent. There may be no
        // more planes than channels: with four, sample 3 of channel 1 lands at 13, and a fifth
        // plane would spill into the next frame.
        std::vector<int16_t> all(channels * length);
        for (size_t channel = 0; channel < planes.size(); ++channel) {
            const std::vector<int16_t> samples = signals::to_int16(planes[channel]);
            for (size_t i = 0; i < std::min(length, samples.size()); ++i) {
                all[i * channels + channel] = samples[i];
            }
        }
        return all;
    }

    std::vector<ParameterSet> sets_ = all_sets();
    voip_stream_format_t format_ = {};
    // Copied before the constructor's body runs, so the destructor can put back the state from
    // before this call.
    const decltype(g_resident_info) resident_at_start_ = g_resident_info;
};

}  // namespace example_phone

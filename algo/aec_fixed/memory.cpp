// The caller's block, and the guard words in it:
//
//   AudioAecState | arrays of the band ... last guard | the second reference's arrays
#include <cstring>

#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

template <int kBins>
struct ChannelArrays {
    uint32_t head_guard;
    int16_t far_history[kAecHistoryFrames * kBins * 5 / 8];
    uint32_t history_guard;
    int32_t far_ring[kAecRingSlots * (2 * kBins + 2)];
    int32_t nlms_weights[kAecRingSlots * 2 * kBins];
    int64_t far_power[kBins], error_slow[kBins], error_fast[kBins];
    uint32_t nlms_guard;
    int32_t kalman_weights[kAecRingSlots * 2 * kBins];
    uint32_t kalman_uncertainty[kBins];
    int64_t kalman_error[kBins];
    uint32_t tail_guard;
};

template <int kBins>
struct Core {
    ChannelArrays<kBins> channel;
    int64_t mic_smooth[kBins], far_smooth[kBins], error_smooth[kBins], echo_smooth[kBins];
    uint32_t powers_guard;
    int64_t far_mic[2 * kBins], far2_mic[2 * kBins];
    uint32_t far_cross_guard;
    int64_t error_echo[2 * kBins], error_mic[2 * kBins];
    uint32_t error_cross_guard;
    int64_t far_adapt[kBins], error_adapt[kBins], echo_adapt[kBins], mic_adapt[kBins];
    uint32_t adaptive_guard;
    int16_t residual_coherence[kBins];
    uint32_t coherence_guard;
    int16_t presence[kBins];
    int64_t noise_smooth[kBins], noise_minimum[kBins], noise[kBins];
    uint32_t noise_guard;
    int64_t residual_tail[kBins];
    uint32_t residual_guard;
    int64_t residual_smooth[kBins];
    int32_t hands_free_erl[kBins];
    uint32_t erl_guard;
    int64_t previous_output[kBins];
    int16_t hnlm_gain[kBins];
    uint32_t post_filter_guard;
};

using NarrowCore = Core<128>;
struct WideCore : Core<256> {
    int32_t cepstrum[256];
    uint32_t cepstrum_guard;
};

static_assert(sizeof(AudioAecState) + sizeof(NarrowCore) + sizeof(uint32_t) <= kAudioAecStateBytes[0]);
static_assert(sizeof(AudioAecState) + sizeof(WideCore) + sizeof(uint32_t) <= kAudioAecStateBytes[1]);
static_assert(kAudioAecStateBytes[0] + sizeof(ChannelArrays<128>) <= kAudioAecDualStateBytes[0]);
static_assert(kAudioAecStateBytes[1] + sizeof(ChannelArrays<256>) <= kAudioAecDualStateBytes[1]);

// By their place in the block: the state's pointers may be what was overwritten.
template <typename Piece, typename State>
auto& piece_at(State* state, size_t offset)
{
    using Byte = std::conditional_t<std::is_const_v<State>, const uint8_t, uint8_t>;
    using Result = std::conditional_t<std::is_const_v<State>, const Piece, Piece>;
    return *reinterpret_cast<Result*>(reinterpret_cast<Byte*>(state) + offset);
}

auto header_guards(auto& s)
{
    return std::array{&s.headGuard, &s.paramsGuard, &s.frameGuard, &s.linearGuard, &s.sceneGuard, &s.tailGuard};
}

auto channel_guards(auto& c)
{
    return std::array{&c.head_guard, &c.history_guard, &c.nlms_guard, &c.tail_guard};
}

auto core_guards(auto* state, auto& c, int band)
{
    return std::array{&c.powers_guard,      &c.far_cross_guard,
                      &c.error_cross_guard, &c.adaptive_guard,
                      &c.coherence_guard,   &c.noise_guard,
                      &c.residual_guard,    &c.erl_guard,
                      &c.post_filter_guard, &piece_at<uint32_t>(state, kAudioAecStateBytes[band] - sizeof(uint32_t))};
}

void set_guards(const auto& guards)
{
    for (uint32_t* const guard : guards) {
        *guard = kGuardWord;
    }
}

bool intact(const auto& guards)
{
    return std::ranges::all_of(guards, [](const uint32_t* guard) { return *guard == kGuardWord; });
}

template <int kBins>
void point_at(AecFilterChannel& channel, ChannelArrays<kBins>& arrays)
{
    set_guards(channel_guards(arrays));
    channel.farHistory = arrays.far_history;
    channel.farRing = arrays.far_ring;
    channel.nlmsWeights = arrays.nlms_weights;
    channel.farPower = arrays.far_power;
    channel.errPowSlow = arrays.error_slow;
    channel.errPowFast = arrays.error_fast;
    channel.kalmanWeights = arrays.kalman_weights;
    channel.kalmanCov = arrays.kalman_uncertainty;
    channel.kalmanAux = arrays.kalman_error;
}

template <int kBins>
void point_at(AudioAecState* state, Core<kBins>& core, int band, bool second_channel)
{
    set_guards(core_guards(state, core, band));
    point_at(state->linear.channel[0], core.channel);
    if (second_channel) {
        point_at(state->linear.channel[1], piece_at<ChannelArrays<kBins>>(state, kAudioAecStateBytes[band]));
    }
    AecStatistics& stats = state->stats;
    stats.micPowSmooth = core.mic_smooth;
    stats.farPowSmooth = core.far_smooth;
    stats.errPowSmooth = core.error_smooth;
    stats.echoPowSmooth = core.echo_smooth;
    stats.farMicCross = core.far_mic;
    stats.far2MicCross = core.far2_mic;
    stats.errEchoCross = core.error_echo;
    stats.errMicCross = core.error_mic;
    stats.farPowAdapt = core.far_adapt;
    stats.errPowAdapt = core.error_adapt;
    stats.echoPowAdapt = core.echo_adapt;
    stats.micPowAdapt = core.mic_adapt;
    stats.residualCoherence = core.residual_coherence;
    stats.noise.presence = core.presence;
    stats.noise.smoothPow = core.noise_smooth;
    stats.noise.minPow = core.noise_minimum;
    stats.noise.noisePow = core.noise;
    state->residual.resSmooth = core.residual_tail;
    state->erl.resEchoSmooth = core.residual_smooth;
    state->erl.hfErlGain = core.hands_free_erl;
    state->post.ddPrevPow = core.previous_output;
    state->post.hnlmGain = core.hnlm_gain;
}

}  // namespace

void aec_fixed::lay_out(AudioAecState* state, bool wide_band, bool second_channel)
{
    std::memset(state, 0, (second_channel ? kAudioAecDualStateBytes : kAudioAecStateBytes)[wide_band]);
    set_guards(header_guards(*state));
    if (wide_band) {
        WideCore& core = piece_at<WideCore>(state, sizeof(AudioAecState));
        point_at(state, core, 1, second_channel);
        state->post.cepSmoothWb = core.cepstrum;
        core.cepstrum_guard = kGuardWord;
    } else {
        point_at(state, piece_at<NarrowCore>(state, sizeof(AudioAecState)), 0, second_channel);
    }
}

int32_t AecGetSize(int16_t band, int16_t device_mode, int16_t dual)
{
    const bool second_channel = dual == 1 && device_mode == kVoiceHandsFree;
    return static_cast<int32_t>((second_channel ? kAudioAecDualStateBytes : kAudioAecStateBytes)[band == 1]);
}

bool AecCheck8Align(const void* address)
{
    return !misaligned(address, 8);
}

bool AecCheckInt(const AudioAecState* state)
{
    return intact(header_guards(*state));
}

bool AecCheckNb(const AudioAecState* state)
{
    const NarrowCore& core = piece_at<NarrowCore>(state, sizeof(AudioAecState));
    return intact(channel_guards(core.channel)) && intact(core_guards(state, core, 0));
}

bool AecCheckWb(const AudioAecState* state)
{
    const WideCore& core = piece_at<WideCore>(state, sizeof(AudioAecState));
    return intact(channel_guards(core.channel)) && intact(core_guards(state, core, 1)) &&
           core.cepstrum_guard == kGuardWord;
}

bool AudioAecCheckMem(const AudioAecState* state)
{
    return AecCheckInt(state) && (state->band != 0 ? AecCheckWb(state) : AecCheckNb(state));
}

// The caller's block, and the guard words in it:
//
//   AudioAecState | arrays of the band ... last guard | the second reference's arrays
#include <cstring>

#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// What one far-end channel needs. The sizes have to match the strides used elsewhere: a ring slot
// is fftLen + 2 words, a partition of weights fftLen words, and a frame kBins * 5 / 8 samples, 80
// for 128 bins and 160 for 256. The guards stand between groups of arrays, so a write past the end
// of a group changes one of them.
template <int kBins>
struct ChannelArrays {
    uint32_t headGuard;
    int16_t farHistory[kAecHistoryFrames * kBins * 5 / 8];
    uint32_t historyGuard;
    int32_t far_ring[kAecRingSlots * (2 * kBins + 2)];
    int32_t nlmsWeights[kAecRingSlots * 2 * kBins];
    int64_t farPower[kBins], errorSlow[kBins], errorFast[kBins];
    uint32_t nlmsGuard;
    int32_t kalmanWeights[kAecRingSlots * 2 * kBins];
    uint32_t kalmanUncertainty[kBins];
    int64_t kalmanError[kBins];
    uint32_t tailGuard;
};

// The arrays that exist once for each instance, with the first channel at the front. An array
// added here also needs its pointer set in point_at, and a new guard needs a place in core_guards,
// which serves both setting and checking.
template <int kBins>
struct Core {
    ChannelArrays<kBins> channel;
    int64_t micSmooth[kBins], farSmooth[kBins], errorSmooth[kBins], echoSmooth[kBins];
    uint32_t powersGuard;
    int64_t farMic[2 * kBins], far2Mic[2 * kBins];
    uint32_t farCrossGuard;
    int64_t errorEcho[2 * kBins], errorMic[2 * kBins];
    uint32_t errorCrossGuard;
    int64_t farAdapt[kBins], errorAdapt[kBins], echoAdapt[kBins], micAdapt[kBins];
    uint32_t adaptiveGuard;
    int16_t residualCoherence[kBins];
    uint32_t coherenceGuard;
    int16_t presence[kBins];
    int64_t noiseSmooth[kBins], noiseMinimum[kBins], noise[kBins];
    uint32_t noiseGuard;
    int64_t residualTail[kBins];
    uint32_t residualGuard;
    int64_t residualSmooth[kBins];
    int32_t handsFreeErl[kBins];
    uint32_t erlGuard;
    int64_t previousOutput[kBins];
    int16_t hnlmGain[kBins];
    uint32_t postFilterGuard;
};

using NarrowCore = Core<128>;
// Extends the core at its end, so that the shared part can still be handled as Core<256>.
struct WideCore : Core<256> {
    int32_t cepstrum[256];
    uint32_t cepstrumGuard;
};

// The extra uint32_t is the last guard, which sits in the final four bytes of the block whatever
// the size of the core.
static_assert(sizeof(AudioAecState) + sizeof(NarrowCore) + sizeof(uint32_t) <= kAudioAecStateBytes[0]);
static_assert(sizeof(AudioAecState) + sizeof(WideCore) + sizeof(uint32_t) <= kAudioAecStateBytes[1]);
// The second channel starts right where the single-reference block ends, so the larger block must
// hold both.
static_assert(kAudioAecStateBytes[0] + sizeof(ChannelArrays<128>) <= kAudioAecDualStateBytes[0]);
static_assert(kAudioAecStateBytes[1] + sizeof(ChannelArrays<256>) <= kAudioAecDualStateBytes[1]);

// By their place in the block: the state's pointers may be what was overwritten.
template <typename Piece, typename State>
auto& piece_at(State* state, size_t offset)
{
    using Byte = std::conditional_t<std::is_const_v<State>, const uint8_t, uint8_t>;
    using Result = std::conditional_t<std::is_const_v<State>, const Piece, Piece>;
    // The offset has to suit the alignment of Piece, so sizeof(AudioAecState) and
    // kAudioAecStateBytes must stay multiples of what the int64_t arrays need.
    return *reinterpret_cast<Result*>(reinterpret_cast<Byte*>(state) + offset);
}

// One list of guards serves both lay_out and the checks: auto& takes a mutable state for writing
// and a const one for reading.
auto header_guards(auto& s)
{
    return std::array{&s.headGuard, &s.paramsGuard, &s.frameGuard, &s.linearGuard, &s.sceneGuard, &s.tailGuard};
}

auto channel_guards(auto& c)
{
    return std::array{&c.headGuard, &c.historyGuard, &c.nlmsGuard, &c.tailGuard};
}

// The last entry lies outside the core and is found from the block size of the band, so band must
// agree with the core's type.
auto core_guards(auto* state, auto& c, int band)
{
    return std::array{&c.powersGuard,     &c.farCrossGuard,
                      &c.errorCrossGuard, &c.adaptiveGuard,
                      &c.coherenceGuard,  &c.noiseGuard,
                      &c.residualGuard,   &c.erlGuard,
                      &c.postFilterGuard, &piece_at<uint32_t>(state, kAudioAecStateBytes[band] - sizeof(uint32_t))};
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
    // Guards are written after the block has been cleared; a later memset would wipe them out.
    set_guards(channel_guards(arrays));
    channel.farHistory = arrays.farHistory;
    channel.farRing = arrays.far_ring;
    channel.nlmsWeights = arrays.nlmsWeights;
    channel.farPower = arrays.farPower;
    channel.errPowSlow = arrays.errorSlow;
    channel.errPowFast = arrays.errorFast;
    channel.kalmanWeights = arrays.kalmanWeights;
    channel.kalmanCov = arrays.kalmanUncertainty;
    channel.kalmanAux = arrays.kalmanError;
}

template <int kBins>
void point_at(AudioAecState* state, Core<kBins>& core, int band, bool second_channel)
{
    set_guards(core_guards(state, core, band));
    point_at(state->linear.channel[0], core.channel);
    if (second_channel) {
        // Only a block of the dual size has room here. Otherwise the pointers of channel 1 stay
        // null from the memset.
        point_at(state->linear.channel[1], piece_at<ChannelArrays<kBins>>(state, kAudioAecStateBytes[band]));
    }
    AecStatistics& stats = state->stats;
    stats.micPowSmooth = core.micSmooth;
    stats.farPowSmooth = core.farSmooth;
    stats.errPowSmooth = core.errorSmooth;
    stats.echoPowSmooth = core.echoSmooth;
    stats.farMicCross = core.farMic;
    stats.far2MicCross = core.far2Mic;
    stats.errEchoCross = core.errorEcho;
    stats.errMicCross = core.errorMic;
    stats.farPowAdapt = core.farAdapt;
    stats.errPowAdapt = core.errorAdapt;
    stats.echoPowAdapt = core.echoAdapt;
    stats.micPowAdapt = core.micAdapt;
    stats.residualCoherence = core.residualCoherence;
    stats.noise.presence = core.presence;
    stats.noise.smoothPow = core.noiseSmooth;
    stats.noise.minPow = core.noiseMinimum;
    stats.noise.noisePow = core.noise;
    state->residual.resSmooth = core.residualTail;
    state->erl.resEchoSmooth = core.residualSmooth;
    state->erl.hfErlGain = core.handsFreeErl;
    state->post.ddPrevPow = core.previousOutput;
    state->post.hnlmGain = core.hnlmGain;
}

}  // namespace

// Clears the block, writes the guards and sets every pointer to its array. second_channel must
// follow the rule in AecGetSize, because the memset covers the whole size chosen here. The
// pointers lead into this same block, so a state copied to another address would still use the old
// arrays.
void aec_fixed::lay_out(AudioAecState* state, bool wide_band, bool second_channel)
{
    std::memset(state, 0, (second_channel ? kAudioAecDualStateBytes : kAudioAecStateBytes)[wide_band]);
    set_guards(header_guards(*state));
    if (wide_band) {
        WideCore& core = piece_at<WideCore>(state, sizeof(AudioAecState));
        point_at(state, core, 1, second_channel);
        // Only the wide band has this array; in the narrow band the pointer stays null.
        state->post.cepSmoothWb = core.cepstrum;
        // Set apart from core_guards, which lists only what both bands have. AecCheckWb tests it
        // separately too.
        core.cepstrumGuard = kGuardWord;
    } else {
        point_at(state, piece_at<NarrowCore>(state, sizeof(AudioAecState)), 0, second_channel);
    }
}

int32_t AecGetSize(int16_t band, int16_t device_mode, int16_t dual)
{
    // A second reference takes space only in hands-free mode; in other modes dual has no effect on
    // the size.
    const bool second_channel = dual == 1 && device_mode == kVoiceHandsFree;
    // Each band value other than 1 gets the narrow size.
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
           core.cepstrumGuard == kGuardWord;
}

bool AudioAecCheckMem(const AudioAecState* state)
{
    // The order matters: band is read only once the guards of the state have proved intact, as it
    // decides where the other guards are looked for.
    return AecCheckInt(state) && (state->band != 0 ? AecCheckWb(state) : AecCheckNb(state));
}

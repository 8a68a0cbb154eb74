// The far end's way from samples to the ring of spectra, and the echo's place in that ring.
#include <functional>

#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// Weight of the old value in farPower, so each frame enters the average with 0.1.
constexpr int32_t kFarPowerKeepQ31 = q31(0.9);
constexpr int kWindowBits = 15;

// `count` samples that end with the delayed frame's last one.
void read_delayed(const AudioAecState& state, const AecFilterChannel& channel, int count, int16_t* samples)
{
    // refWritePos is the start of the newest frame. That frame ends frameLen later, and refDelay
    // and count go back from there; the added length keeps the left side of % from going negative.
    // With frameLen 80, refWritePos 0, no delay and count 240, first is length - 160: 160 samples
    // come from the end of the history and 80 from its start. refDelay + count must not exceed
    // length.
    const int length = kAecHistoryFrames * state.frameLen;
    const int first = (state.linear.refWritePos + state.frameLen - state.refDelay - count + length) % length;
    const int before_end = std::min(count, length - first);
    std::copy_n(channel.farHistory + first, before_end, samples);
    std::copy_n(channel.farHistory, count - before_end, samples + before_end);
}

void transform_into_ring(const AudioAecState& state, AecFilterChannel& channel, void* work)
{
    // The slot moves down, so a spectrum that is a frames old lies a slots above ringSlot, modulo
    // the ring. spectra_by_age and AecFilterDelayEstimate count on this direction.
    channel.ringSlot = static_cast<int16_t>(channel.ringSlot > 0 ? channel.ringSlot - 1 : kAecRingSlots - 1);
    int32_t* const spectrum = ring_spectrum(state, channel, channel.ringSlot);

    int16_t samples[3 * kCommonBandFrame];
    read_delayed(state, channel, state.winLen, samples);
    const int16_t* const window_q15 = fixed_frame::geometry(state.band).analysis30Q15;
    std::transform(samples, samples + state.winLen, window_q15, spectrum, std::multiplies());
    std::fill(spectrum + state.winLen, spectrum + state.fftLen + 2, 0);
    // Each product carries 15 fraction bits from the Q15 window; the lower exponent takes them out
    // again.
    AecRealfft(spectrum, state.fftLen, sub16(state.specExp, kWindowBits), work);
    // The transform leaves work alone, so it can hold this frame's power here, one int64_t for
    // each bin.
    AecAutoCorrelation(spectrum, static_cast<int64_t*>(work), channel.farPower, kFarPowerKeepQ31, state.binCount);
}

// Both of n + 1 samples.
int32_t neighbour_correlation_q31(const int16_t* x, int n)
{
    int64_t products = 0;
    int64_t energy = 0;
    for (int i = 0; i < n; ++i) {
        products += x[i] * x[i + 1];
        energy += x[i] * x[i];
    }
    // Moves the energy one sample on without a second loop. For samples 1, 2, 3 and n = 2, 5
    // becomes 5 - 1 + 9 = 13, which is 4 + 9.
    const int64_t later_energy = energy - x[0] * x[0] + x[n] * x[n];
    const int32_t size_q31 =
        ratio32(2 * std::abs(products), int64_t{sqrt64(2 * energy)} * sqrt64(2 * later_energy), 31);
    return products < 0 ? -size_q31 : size_q31;
}

int32_t zero_crossing_rate_q31(const int16_t* x, int n)
{
    int32_t crossings = 0;
    for (int i = 0; i < n; ++i) {
        // Only a strict change of sign counts: 5, -5 is a crossing, but 5, 0, -5 has none.
        crossings += x[i] * x[i + 1] < 0 ? 1 : 0;
    }
    return divide_q(crossings, n, 31);
}

}  // namespace

int32_t* aec_fixed::ring_spectrum(const AudioAecState& state, const AecFilterChannel& channel, int slot)
{
    return channel.farRing + slot * (state.fftLen + 2);
}

std::array<const int32_t*, kAecRingSlots> aec_fixed::spectra_by_age(const AudioAecState& state,
                                                                    const AecFilterChannel& channel)
{
    std::array<const int32_t*, kAecRingSlots> spectra;
    for (int age = 0; age < kAecRingSlots; ++age) {
        spectra[age] = ring_spectrum(state, channel, (channel.ringSlot + age) % kAecRingSlots);
    }
    return spectra;
}

int16_t AecRefreshBuff(AudioAecState* state, const AudioCommonState*, const int16_t* first, const int16_t* second)
{
    AecLinear& linear = state->linear;
    const int n = state->frameLen;
    // Moved before the copy, so that refWritePos marks the newest frame when read_delayed runs.
    // Both channels share the position, and AecAddWin has to come after this call.
    linear.refWritePos = static_cast<int16_t>((linear.refWritePos + n) % (kAecHistoryFrames * n));
    std::copy_n(first, n, linear.channel[0].farHistory + linear.refWritePos);
    if (state->secondRefOn == 1 && second != nullptr) {
        std::copy_n(second, n, linear.channel[1].farHistory + linear.refWritePos);
    }
    return state->refFrameDb = AecGetFrameDb(first, n);
}

int32_t AecAddWin(AudioAecState* state, void* work)
{
    // secondRefOn serves as the index of the last channel, so it must be 0 or 1.
    for (int c = 0; c <= state->secondRefOn; ++c) {
        transform_into_ring(*state, state->linear.channel[c], work);
    }
    return AecTimeDomainProperties(state, state->linear.channel[0].ringSlot);
}

int32_t AecTimeDomainProperties(AudioAecState* state, int16_t slot)
{
    int16_t far[1 + kCommonBandFrame];
    // One sample before the frame is read too, which gives frameLen pairs of neighbours.
    read_delayed(*state, state->linear.channel[0], 1 + state->frameLen, far);
    state->linear.farLag1Corr[slot] = neighbour_correlation_q31(far, state->frameLen);
    return state->micZcr = zero_crossing_rate_q31(state->micWindow, state->frameLen);
}

void AecFilterDelayEstimate(AudioAecState* state)
{
    AecLinear& linear = state->linear;
    const AecFilterChannel& channel = linear.channel[0];
    int strongest = 0;
    int64_t most = 0;
    for (int p = 0; p < kAecRingSlots; ++p) {
        const int32_t* const weights = channel.nlmsWeights + p * state->fftLen;
        int64_t energy = 0;  // the shift leaves room for all bins
        for (int k = linear.partBinLo; k <= linear.partBinHi; ++k) {
            energy += power_at(weights, k) >> (state->fftOrder - 1);
        }
        // With >= a tie goes to the later partition, so weights that are all 0 select the last
        // one.
        if (energy >= most) {
            most = energy;
            strongest = p;
        }
    }
    // Partition p filters the spectrum that is p frames old, so its age becomes a slot just as in
    // spectra_by_age.
    linear.peakSlot = static_cast<int16_t>((channel.ringSlot + strongest) % kAecRingSlots);
}

// ---- For hosts: nothing in the library calls these ----

void AecGetSubLen(const AudioAecState* state, int16_t* slot_bytes, int16_t* partition_bytes)
{
    *slot_bytes = static_cast<int16_t>((state->fftLen + 2) * sizeof(int32_t));
    *partition_bytes = static_cast<int16_t>(state->fftLen * sizeof(int32_t));
}

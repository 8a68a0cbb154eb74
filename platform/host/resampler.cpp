// PCM formats and the stream resampler.
#include <speex/speex_resampler.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <limits>
#include <new>

#include "platform/platform.h"

namespace {

// Pairs the call table that callers see with the Speex state behind it.
struct Resampler {
    resampler_itfe calls;  // first: callers hold its address
    SpeexResamplerState* state;
};
// state_of and release_resampler turn the address of calls back into that of the whole record,
// which works only at offset 0.
static_assert(offsetof(Resampler, calls) == 0);

SpeexResamplerState* state_of(resampler_itfe* resampler)
{
    return reinterpret_cast<Resampler*>(resampler)->state;
}

void reset(resampler_itfe* resampler)
{
    speex_resampler_reset_mem(state_of(resampler));
}

int resample(resampler_itfe* resampler, int16_t* in, size_t* in_frames, int16_t* out, size_t* out_frames)
{
    constexpr size_t most = std::numeric_limits<spx_uint32_t>::max();
    // Speex counts frames in 32 bits. A larger count is capped, not wrapped, and the caller learns
    // from the counts written back how much was really done.
    auto used = static_cast<spx_uint32_t>(std::min(*in_frames, most));
    auto made = static_cast<spx_uint32_t>(std::min(*out_frames, most));
    const int result = speex_resampler_process_interleaved_int(state_of(resampler), in, &used, out, &made);
    *in_frames = used;
    *out_frames = made;
    return result == RESAMPLER_ERR_SUCCESS ? 0 : -EINVAL;
}

}  // namespace

extern "C" {

unsigned int alsa_pcm_format_to_bits(unsigned int format)
{
    // Every format number but 1 and 3 counts as 16 bits, unknown ones too.
    return format == 1 || format == 3 ? 32 : 16;
}

int create_resampler(uint32_t in_rate, uint32_t out_rate, uint32_t channels, uint32_t quality, void* provider,
                     resampler_itfe** resampler)
{
    if (resampler == nullptr) {
        return -EINVAL;
    }
    *resampler = nullptr;
    // Checked while still unsigned: a huge quality could turn negative in the cast to int below.
    // Zero rates or channels are left for speex_resampler_init to refuse.
    if (provider != nullptr || quality > SPEEX_RESAMPLER_QUALITY_MAX) {
        return -EINVAL;
    }

    int error = RESAMPLER_ERR_SUCCESS;
    // The filter's delay stays in the stream: with it skipped, the first buffers would come out short.
    SpeexResamplerState* state = speex_resampler_init(channels, in_rate, out_rate, static_cast<int>(quality), &error);
    if (state == nullptr) {
        return error == RESAMPLER_ERR_ALLOC_FAILED ? -ENOMEM : -EINVAL;
    }
    // The second entry of the table stays null, so callers can't call it.
    auto* made = new (std::nothrow) Resampler{{reset, nullptr, resample}, state};
    if (made == nullptr) {
        speex_resampler_destroy(state);
        return -ENOMEM;
    }
    *resampler = &made->calls;
    return 0;
}

void release_resampler(resampler_itfe* resampler)
{
    if (resampler == nullptr) {
        return;
    }
    // The pointer to the state lies in the record, so the state has to go first.
    speex_resampler_destroy(state_of(resampler));
    delete reinterpret_cast<Resampler*>(resampler);
}

}  // extern "C"

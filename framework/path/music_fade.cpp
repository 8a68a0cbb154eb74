/*
 * Scales the first output frames after a change to music so that the level climbs in steps from
 * near the loudness before it. Each processed frame leaves its power, after any gain, in a ring
 * buffer; when the frame path sets `start`, the mean of that ring picks the first coefficient.
 * From there the index rises by one after a set number of frames until it reaches the idle value.
 * Without a ring buffer, which md_fade_init allocates, the frames pass unchanged.
 */
#include "framework/path/music_fade.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "framework/base/log.h"
#include "framework/handle.h"
#include "framework/monitor/monitor_bridge.h"
#include "framework/settings/shared_config.h"

namespace {

constexpr const char* kTag = "talkwell_assist";

constexpr uint32_t kFadeRate = 48000;
constexpr uint32_t kFadeIn = 1;
constexpr uint32_t kNoFade = 2;

// Common logarithms of 1.5, 2, 3, ... 10. They are the gains of a fade and also decide where it starts.
constexpr float kCoefficients[] = {0.1761f, 0.301f,  0.4771f, 0.6021f, 0.6989f,
                                   0.7782f, 0.8451f, 0.9031f, 0.9542f, 1.0f};
// Index of the last coefficient, 1.0. A fade ends on reaching it, so that gain is never multiplied
// in.
constexpr uint32_t kIdle = 9;  // full level

uint64_t frame_power(const int16_t* samples, size_t count)
{
    uint64_t power = 0;
    for (size_t i = 0; i < count; ++i) {
        // The largest square, 32768 * 32768 = 2^30, fits 32 bits; the sum over a frame needs 64.
        power += static_cast<uint32_t>(int32_t{samples[i]} * samples[i]);
    }
    return power;
}

// The louder the frame is against the ones before it, the lower the fade starts.
void start_fade(md_fade_state_t& fade, uint64_t power, bool is_music, uint32_t direction)
{
    fade.start = 0;
    // Also ends a fade still running, so voice and silent frames play at full level at once.
    fade.coef_index = kIdle;
    if (!is_music) {
        fade.fade_type = kNoFade;
        LOG_LINE(kPhoneLogDebug, kTag, "md_fade_data", "no fade-out");
        return;
    }
    fade.fade_type = kFadeIn;
    fade.frame_count = 0;
    // power_num can't be 0 here, as there would be no history. Slots not yet written hold 0 and
    // pull the mean down, which makes an early fade start lower.
    const uint64_t mean =
        std::accumulate(fade.power_history, fade.power_history + fade.power_num, uint64_t{0}) / fade.power_num;
    float ratio = -1;
    if (power != 0) {
        ratio = static_cast<float>(std::sqrt(static_cast<double>(mean) / static_cast<double>(power)));
        // Picks the first coefficient above the amplitude ratio: a mean of 480000000 against a
        // power of 7683840480 gives 0.25, hence index 1 (0.301). From 0.9542 up the result is
        // kIdle and nothing fades.
        const auto above = std::upper_bound(kCoefficients, kCoefficients + kIdle, ratio);
        fade.coef_index = static_cast<uint32_t>(above - kCoefficients);
    }
    LOG_LINE(kPhoneLogInfo, kTag, "md_fade_data",
             "[%{public}s-%{public}s] START index: %{public}u, mean: %{public}llu,             power: %{public}llu, "
             "time: %{public}f, type: %{public}d",
             direction_name(direction), "FADEIN", fade.coef_index, static_cast<unsigned long long>(mean),
             static_cast<unsigned long long>(power), static_cast<double>(ratio), static_cast<int>(fade.fade_type));
}

// Returns the frame's power after the gain.
uint64_t fade_frame(md_fade_state_t& fade, uint64_t power, VqeIoChannels& io, const algo_config_t& config,
                    uint32_t direction)
{
    const float gain = kCoefficients[fade.coef_index];
    const size_t channels = config.channels[direction == kUplink ? kUplinkOut : kDownlinkOut];
    for (size_t c = 0; c < channels; ++c) {
        int16_t* samples = io.slots[kVqeOutputSlot + c];
        for (size_t i = 0; i < config.frame_lap; ++i) {
            samples[i] = static_cast<int16_t>(gain * samples[i]);
        }
    }
    ++fade.frame_count;
    // Power goes with the square of the gain, which saves a second pass over the samples.
    const auto faded = static_cast<uint64_t>(gain * gain * static_cast<float>(power));
    // With 2 frames per coefficient the index moves after frames 2, 4, 6 and so on. With 0 it
    // stays where it started until the next start.
    if (fade.frames_per_coef != 0 && fade.frame_count % fade.frames_per_coef == 0) {
        LOG_LINE(kPhoneLogDebug, kTag, "md_fade_data",
                 "[%{public}s-%{public}s] index: %{public}u, cnt: %{public}u,                 power: %{public}llu => "
                 "%{public}llu, coef: %{public}f, type: %{public}d",
                 direction_name(direction), "FADEIN", fade.coef_index, fade.frame_count,
                 static_cast<unsigned long long>(power), static_cast<unsigned long long>(faded),
                 static_cast<double>(gain), static_cast<int>(fade.fade_type));
        ++fade.coef_index;
    }
    return faded;
}

}  // namespace

extern "C" {

void md_fade_init(md_fade_state_t* fade)
{
    if (fade->power_history != nullptr) {
        return;
    }
    // The low byte is the length of the history, the high byte the frames per coefficient: 0x0203
    // means 3 and 2.
    const uint16_t params = get_md_fade_params();
    fade->power_num = params & 0xFF;
    fade->frames_per_coef = params >> 8;
    fade->fade_type = 0;
    fade->coef_index = kIdle;
    if (fade->power_num != 0) {
        fade->power_history = static_cast<uint64_t*>(std::calloc(fade->power_num, sizeof(uint64_t)));
        if (fade->power_history == nullptr) {
            voice_3a_report_dmd(1, kFaultFadeMalloc, 0, static_cast<uint32_t>(errno), __LINE__);
            LOG_ERROR(kTag, "malloc for power buf error");
        }
    }
    LOG_DEBUG(kTag, "power num: %{public}u, frame_num_per_coeff: %{public}u", uint32_t{fade->power_num},
              uint32_t{fade->frames_per_coef});
}

void md_fade_deinit(md_fade_state_t* fade)
{
    std::free(fade->power_history);
    // The null pointer turns fading off and lets md_fade_init allocate again.
    fade->power_history = nullptr;
}

void md_fade_data(algo_handle_t* handle, const VqeFrameStats* stats, VqeIoChannels* io, uint32_t direction)
{
    md_fade_state_t& fade = handle->md_fade[direction];
    // A request in `start` isn't used up here; it waits for the first frame that can be handled.
    if (fade.power_history == nullptr || handle->algo_config.rate != kFadeRate ||
        io->slots[kVqeOutputSlot] == nullptr) {
        return;
    }
    uint64_t power = frame_power(io->slots[kVqeOutputSlot], handle->algo_config.frame_lap);
    // Must come before this frame enters the history, or the frame would be compared with itself.
    if (fade.start != 0) {
        start_fade(fade, power, (direction == kUplink ? stats->ulMusic : stats->dlMusic) != 0, direction);
    }
    if (fade.coef_index < kIdle) {
        power = fade_frame(fade, power, *io, handle->algo_config, direction);
    }
    // The modulo also brings an index left from a longer history back into range.
    const uint32_t slot = fade.write_index % fade.power_num;
    fade.power_history[slot] = power;
    fade.write_index = slot + 1;
}

}  // extern "C"

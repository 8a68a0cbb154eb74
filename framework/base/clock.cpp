#include "framework/base/clock.h"

#include <ctime>
#include <iterator>

#include "boundscheck/bounded.h"
#include "framework/base/log.h"

extern "C" {

int64_t systemTime(int clock)
{
    constexpr clockid_t kClocks[] = {CLOCK_REALTIME, CLOCK_MONOTONIC, CLOCK_PROCESS_CPUTIME_ID, CLOCK_THREAD_CPUTIME_ID,
                                     CLOCK_BOOTTIME};
    clockid_t id = CLOCK_MONOTONIC;
    if (static_cast<unsigned>(clock) < std::size(kClocks)) {
        id = kClocks[clock];
    } else {
        LOG_BARE(kPhoneLogError, "OS_HAL_AUDIO_TIME", "use type CLOCK_MONOTONIC");
    }
    timespec time = {};
    clock_gettime(id, &time);
    return int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
}

void str_localtime(char* text, size_t size)
{
    const std::time_t now = std::time(nullptr);
    std::tm local = {};
    localtime_r(&now, &local);
    if (sprintf_s(text, size, "%04d%02d%02d-%02d%02d%02d", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
                  local.tm_hour, local.tm_min, local.tm_sec) < 0) {
        LOG_ERROR("algo_utils", "sprintf_s error");
    }
}

}  // extern "C"

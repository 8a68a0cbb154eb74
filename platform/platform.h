// The phone as the library sees it. On a phone these calls belong to the
// system's own libraries; on a development machine libphone.so stands in for
// them (platform/host).
//
// Absolute paths are always the phone's own ("/chip_prod/...", "/dev/...").
// The stand-in puts its root folder in front of them inside the calls below,
// never in a path that is stored, returned or logged. Descriptors and streams
// that these calls return are read, written and closed with the C library.
#pragma once

#include <dirent.h>
#include <sys/stat.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <cstdio>

#define PHONE_API __attribute__((visibility("default")))

extern "C" {

// ---- Log -------------------------------------------------------------------

enum PhoneLogLevel : int { kPhoneLogDebug = 3, kPhoneLogInfo = 4, kPhoneLogWarn = 5, kPhoneLogError = 6 };

constexpr uint32_t kPhoneLogDomain = 0xD002560;

// One line of the platform log, type core. `tag` may be null. In `format` the
// marks %{public}s, %{public}d and so on show which arguments may be printed.
PHONE_API void phone_log(PhoneLogLevel level, uint32_t domain, const char* tag, const char* format, ...);

// ---- System events ---------------------------------------------------------

enum PhoneEventType : int { kPhoneEventFault = 1, kPhoneEventStatistic = 2 };

enum PhoneParamType : int { kPhoneInt16, kPhoneUint16, kPhoneInt32, kPhoneUint32 };

struct PhoneEventParam {
    const char* name;
    PhoneParamType type;
    int64_t value;
};

// 0 when the event was taken.
PHONE_API int phone_write_event(const char* domain, const char* name, PhoneEventType type,
                                const PhoneEventParam* params, size_t count);

// ---- System properties -----------------------------------------------------

constexpr size_t kPhonePropertySize = 256;

// Copies the property's value (at most 255 characters and the terminator) or,
// when it isn't set or empty, the default; a null default stands for an empty text.
// Returns the length of what was written.
PHONE_API int property_get(const char* key, char* value, const char* default_value);

// ---- PCM -------------------------------------------------------------------

// Bits that a sample of the format takes in memory: format 0 is 16, 1 and 3
// are 32.
PHONE_API unsigned int alsa_pcm_format_to_bits(unsigned int format);

// Takes a stream of interleaved 16-bit samples to another rate. The counts tell
// `resample` how many frames `in` holds and `out` has room for, and the caller
// how many of them were read and written.
struct resampler_itfe {
    void (*reset)(resampler_itfe* resampler);
    void* unused;
    int (*resample)(resampler_itfe* resampler, int16_t* in, size_t* in_frames, int16_t* out, size_t* out_frames);
};

// 0 on success, otherwise negative. The provider is null: the caller hands in
// the samples itself.
PHONE_API int create_resampler(uint32_t in_rate, uint32_t out_rate, uint32_t channels, uint32_t quality, void* provider,
                               resampler_itfe** resampler);
PHONE_API void release_resampler(resampler_itfe* resampler);

// ---- Files, devices and run-time libraries ---------------------------------

PHONE_API int phone_open(const char* path, int flags, mode_t mode = 0);
PHONE_API FILE* phone_fopen(const char* path, const char* mode);
PHONE_API int phone_access(const char* path, int mode);
PHONE_API int phone_stat(const char* path, struct stat* status);
PHONE_API int phone_mkdir(const char* path, mode_t mode);
PHONE_API int phone_remove(const char* path);
PHONE_API int phone_scandir(const char* path, struct dirent*** entries, int (*filter)(const struct dirent*),
                            int (*compare)(const struct dirent**, const struct dirent**));

// For devices of the audio DSP; `argument` is what the request expects.
PHONE_API int phone_ioctl(int descriptor, unsigned long request, void* argument);

// As dlopen. A bare name is found on the phone's library path. The handle is
// used with dlsym and dlclose.
PHONE_API void* phone_dlopen(const char* name, int flags);

}  // extern "C"

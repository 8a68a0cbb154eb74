// Lines of the phone's log. A tag names the part of the framework that speaks;
// null for the module operations and the conversions of the frame path, which
// speak without one.
//
// Values appear in the log only through the marks %{public}s, %{public}d and so
// on; the format is a literal. The arguments must have exactly the type that the
// mark names.
#pragma once

#include "platform/platform.h"

// "[function:line]: text", the usual form.
#define LOG_DEBUG(tag, format, ...) LOG_LINE(kPhoneLogDebug, tag, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define LOG_INFO(tag, format, ...) LOG_LINE(kPhoneLogInfo, tag, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define LOG_WARN(tag, format, ...) LOG_LINE(kPhoneLogWarn, tag, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define LOG_ERROR(tag, format, ...) LOG_LINE(kPhoneLogError, tag, __func__, format __VA_OPT__(, ) __VA_ARGS__)

// The same under another function's name.
#define LOG_LINE(level, tag, function, format, ...) \
    phone_log(level, kPhoneLogDomain, tag, "[%s:%d]: " format, function, __LINE__ __VA_OPT__(, ) __VA_ARGS__)

// The text alone.
#define LOG_BARE(level, tag, format, ...) phone_log(level, kPhoneLogDomain, tag, format __VA_OPT__(, ) __VA_ARGS__)

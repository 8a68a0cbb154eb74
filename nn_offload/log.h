// The offload services' lines in the phone's log: the text alone, under the tag
// of the service. The arguments must have exactly the types that the text's
// marks name. Null stands for a text that a model doesn't have: no line.
#pragma once

#include "platform/platform.h"

struct NnLog {
    const char* tag;

    template <typename... Arguments>
    void info(const char* text, Arguments... arguments) const
    {
        if (text != nullptr) {
            phone_log(kPhoneLogInfo, kPhoneLogDomain, tag, text, arguments...);
        }
    }

    template <typename... Arguments>
    void warn(const char* text, Arguments... arguments) const
    {
        if (text != nullptr) {
            phone_log(kPhoneLogWarn, kPhoneLogDomain, tag, text, arguments...);
        }
    }

    template <typename... Arguments>
    void error(const char* text, Arguments... arguments) const
    {
        if (text != nullptr) {
            phone_log(kPhoneLogError, kPhoneLogDomain, tag, text, arguments...);
        }
    }
};

inline constexpr NnLog kHandsfreeLog{"phoneCS_async"};
inline constexpr NnLog kHandsetLog{"phoneCS_handset_async"};
inline constexpr NnLog kPnrLog{"phoneCS_pnr_async"};

#include "platform/platform.h"

extern "C" void phone_log(PhoneLogLevel, uint32_t, const char*, const char*, ...) {}

// What tests set and read on the stand-in of the voice-quality monitor
// (TestPhone::add_monitor puts it on the phone). The stand-in installs a counting
// callback in every module as soon as it gets the command entry, and takes them
// all out again when it gets null. What is set here holds before the library is
// opened, and what it counted stays when it's closed.
//
// Calls go by these names; any other name is refused with std::invalid_argument:
//   entry points   qcom_mvm_cmd_proc (direction, command)
//                  adsp_voice_dfx_set_callback (1: an entry, 0: null)
//                  adsp_vqm_common_set_param, set_voip_handle (handle), get_voip_handle
//                  set_timer_for_bigdata, get_timer_for_bigdata (six arguments)
//   echo           echo report (id) with the report's 32 bytes
//   micstem        micstem init, micstem frame count (state, disabled, device),
//                  micstem nv change (device) with its record
//   quality        quality device used (device), quality set device (device, second),
//                  quality volume (info, value), quality 3a info (info), quality tx frame,
//                  quality rx frame, quality 3a feature (feature, device),
//                  quality complexity (code, microseconds)
//   big data       bigdata time count, bigdata device change (device) and bigdata hang-up,
//                  both with their 16 bytes
//   faults         dmd reset, dmd report (five numbers)
//   taps           "tx micin", "tx codecin", "rx codecout" or "rx spkout" and then
//                  set_param with the parameter's bytes, get_param (length),
//                  process (samples), init or deinit
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/platform.h"

namespace phone {

struct MonitorCall {
    std::string name;
    std::vector<int64_t> arguments;  // those in brackets above
    std::vector<uint8_t> data;       // what the call pointed to, where it says so above
};

// The calls in their order, of which the first 10,000 are kept, and how often
// there was one of a name. clear_records() forgets both, too.
PHONE_API std::vector<MonitorCall> monitor_calls();
PHONE_API int monitor_count(const std::string& name);
PHONE_API void clear_monitor_calls();

// What calls of a name answer from now on, where they answer a number: 0 unless set.
PHONE_API void set_monitor_answer(const std::string& name, int answer);

// false: the stand-in installs nothing by itself, from the next entry on.
PHONE_API void set_monitor_installs(bool installs);

// Has the monitor send a command of the test's own, for example with callbacks
// that look at the samples. The result is the entry's, or -1 while the monitor
// has none.
PHONE_API int send_monitor_command(void* data, uint32_t length, int module, int command);

// Everything as in a new process.
PHONE_API void reset_monitor();

// ---- For the stand-in library itself -----------------------------------------

using MonitorEntry = int (*)(void* data, uint32_t length, int module, int command, ...);

// Counts a call and returns its answer.
PHONE_API int monitor_called(const std::string& name, std::vector<int64_t> arguments = {}, const void* data = nullptr,
                             size_t size = 0);

// Keeps the entry and returns the one before it; `installs` tells what the test wants.
PHONE_API MonitorEntry exchange_monitor_entry(MonitorEntry entry, bool& installs);

}  // namespace phone

/*
 * Puts one error line per case into the log and expects LogWatch::check to throw an error that
 * names the module behind the code in it.
 */
#include "host/log_watch.h"

#include <gtest/gtest.h>

#include "platform/platform.h"

namespace {

// The same number has two meanings: the line tells which.
TEST(LogWatch, NamesTheModuleBehindACode)
{
    const struct {
        const char* line;
        const char* who;
    } cases[] = {
        {"AudioVqeVoiceInit error: 2193", "the downlink's equaliser with 2193 (its own code -7)"},
        {"AudioVqeVoiceSetParam error: -396", "the AGC with -396 (its own code -46)"},
        {"[call] uplink_process_with_dynamic_info error: 2193",
         "the microphone management with 2193 (its own code -7)"},
        {"[call] uplink_process_with_dynamic_info error: 192", "the echo canceller with 192 (its own code -8)"},
        {"[call] downlink_process_with_dynamic_info error: 2192",
         "the downlink's equaliser with 2192 (its own code -8)"},
    };
    for (const auto& [line, who] : cases) {
        // A new watch for each case: a LogWatch keeps the first problem it finds, so a shared one
        // would go on answering for an earlier line.
        const LogWatch log;
        phone_log(kPhoneLogError, kPhoneLogDomain, nullptr, "[some_function:1]: %s", line);
        try {
            log.check();
            ADD_FAILURE() << line;
        } catch (const std::runtime_error& problem) {
            // Only the end is compared, so the words ahead of it may vary.
            EXPECT_TRUE(std::string(problem.what()).ends_with(who)) << problem.what();
        }
    }
}

}  // namespace

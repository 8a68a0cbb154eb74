// Tables of the canceller's decisions, each judged by itself, so that a failure names the one that broke.
#pragma once

#include <gtest/gtest.h>

#include <span>

#include "algo/aec_fixed/test_canceller.h"

// In what its frame differs from the `usual` one, and the verdict.
struct AecDecision {
    const char* says;
    AudioDeviceMode device;
    void (*given)(AudioAecState&);
    int64_t (*verdict)(AudioAecState&);
    int64_t expected;
};

inline void expect_decisions(void (*usual)(AudioAecState&), std::span<const AecDecision> decisions)
{
    for (const AecDecision& decision : decisions) {
        TestAec aec(TestAec::plain_tuning(), decision.device);
        usual(*aec.state());
        decision.given(*aec.state());
        EXPECT_EQ(decision.verdict(*aec.state()), decision.expected) << decision.says;
    }
}

// Calls that are refused memory.
#pragma once

#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"

namespace zelk::test {

// Runs `call`, which answers with a status, with its first allocation refused, then with its second, and so on until it
// answers 0. Before that it must answer `no_memory`, and it never leaves anything behind. Returns the number of runs.
template <class Call> int refuse_in_turn(int32_t no_memory, const Call &call) {
  const int64_t live = zelk_core_live_blocks();
  for (int successes = 0;; ++successes) {
    zelk_core_fail_allocation(successes);
    const int32_t status = call();
    zelk_core_fail_allocation(-1);
    EXPECT_TRUE(status == 0 || status == no_memory) << status << " after " << successes;
    EXPECT_EQ(zelk_core_live_blocks(), live) << "after " << successes;
    EXPECT_LT(successes, 1000);
    if (!status || testing::Test::HasFailure()) return successes + 1;
  }
}

} // namespace zelk::test

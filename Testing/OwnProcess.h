// Runs a part of a test in a child process, for code whose state lasts as long as the process.
//
// The child reports failed expectations and then exits normally, so whatever runs at exit is tested too. The calling
// process must have no other threads.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <iostream>

namespace NmTesting {

inline void InOwnProcess(const std::function<void()>& body) {
    const auto run = [&] {
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        const int inherited = result.total_part_count();
        body();
        for (int i = inherited; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
        std::exit(result.total_part_count() == inherited ? EXIT_SUCCESS : EXIT_FAILURE);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

}  // namespace NmTesting

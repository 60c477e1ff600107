#include "Primitives/Process/Process.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>

using namespace NmProcess;

TEST(Process, KnowsTheFileThatHoldsThisCode) {
    const NmFile::CmFile module = CmProcess::CurrentModule();
    EXPECT_EQ(module.GetName(), "Process_test");
    EXPECT_EQ(module.GetState(), 1);
}

TEST(Process, SetsTheLimitOfOpenFiles) {
    const int old = CmProcess::GetUpperFileHandlesLimit();
    CmProcess::SetUpperFileHandlesLimit(old - 1);
    EXPECT_EQ(CmProcess::GetUpperFileHandlesLimit(), old - 1);
    CmProcess::SetUpperFileHandlesLimit(old);
    try {
        CmProcess::SetUpperFileHandlesLimit(-5);
        FAIL();
    } catch (const CmProcessError& error) {
        EXPECT_EQ(error.GetErrorCode(), 5u);
        EXPECT_STREQ(error.what(), "Failed to set upper file handle limit (-5) of process!");
    }
    EXPECT_EQ(CmProcess::GetUpperFileHandlesLimit(), old);
}

TEST(ProcessDeathTest, AbortsPastTheHandlersOfTheHost) {
    const auto hostHandler = +[](int) { ::_exit(0); };
    EXPECT_EXIT((std::signal(SIGABRT, hostHandler), InstallAbortHandlers(), std::abort()),
                testing::KilledBySignal(SIGABRT), "");
    EXPECT_EXIT((std::signal(SIGABRT, hostHandler), RaiseFailFast()), testing::KilledBySignal(SIGABRT), "");
}

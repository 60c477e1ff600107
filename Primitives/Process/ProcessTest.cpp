/*
 * Checks the module path, the open file limit and the abort handling against the running system.
 * The limit belongs to the whole process, so its test restores the old value. The abort cases run
 * in child processes, where a host handler that still ran would exit with 0 instead of dying by
 * SIGABRT.
 */
#include "Primitives/Process/Process.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>

using namespace NmProcess;

TEST(Process, KnowsTheFileThatHoldsThisCode) {
    const NmFile::CmFile module = CmProcess::CurrentModule();
    EXPECT_EQ(module.GetName(), "Process_test");
    EXPECT_EQ(module.GetState(), 1);
}

TEST(Process, FindsItsLibraryAfterTheHostChangedTheWorkingFolder) {
    const std::filesystem::path start = std::filesystem::current_path();
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    std::filesystem::current_path(folder);
    void* const library = ::dlopen("./" MODULE, RTLD_NOW);
    // The loader keeps the relative name, so leaving the folder before the call proves that the
    // library resolves it against the folder at load time.
    std::filesystem::current_path("/");
    ASSERT_NE(library, nullptr) << ::dlerror();
    std::string path;
    reinterpret_cast<void (*)(std::string&)>(::dlsym(library, "GetModulePath"))(path);
    EXPECT_EQ(path, folder / MODULE);
    std::filesystem::current_path(start);
}

TEST(Process, SetsTheLimitOfOpenFiles) {
    const int old = CmProcess::GetUpperFileHandlesLimit();
    CmProcess::SetUpperFileHandlesLimit(old - 1);
    EXPECT_EQ(CmProcess::GetUpperFileHandlesLimit(), old - 1);
    CmProcess::SetUpperFileHandlesLimit(old);
    try {
        // A negative limit is refused before setrlimit runs, so the old limit stays in force.
        CmProcess::SetUpperFileHandlesLimit(-5);
        FAIL();
    } catch (const CmProcessError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmProcessError::SetFileLimit);
        EXPECT_STREQ(error.what(), "Failed to set upper file handle limit (-5) of process!");
    }
    EXPECT_EQ(CmProcess::GetUpperFileHandlesLimit(), old);
}

// Calls the pure virtual function while no derived class exists yet.
class CmUnfinishedBase {
public:
    CmUnfinishedBase() { Call(); }
    virtual ~CmUnfinishedBase() = default;

private:
    // Called directly in the constructor, Missing could be bound at compile time and fail to link,
    // as it has no definition. A separate function keeps the call virtual.
    [[gnu::noinline]] void Call() { Missing(); }
    virtual void Missing() = 0;
};
class CmUnfinished : public CmUnfinishedBase {
    void Missing() override {}
};

TEST(ProcessDeathTest, AbortsPastTheHandlersOfTheHost) {
    const auto hostHandler = +[](int) { ::_exit(0); };
    EXPECT_EXIT((std::signal(SIGABRT, hostHandler), InstallAbortHandlers(), std::abort()),
                testing::KilledBySignal(SIGABRT), "");
    EXPECT_EXIT((std::signal(SIGABRT, hostHandler), RaiseFailFast()), testing::KilledBySignal(SIGABRT), "");
    EXPECT_EXIT((std::set_terminate([] { ::_exit(0); }), InstallAbortHandlers(), CmUnfinished()),
                testing::KilledBySignal(SIGABRT), "");
}

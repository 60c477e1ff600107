#include <dirent.h>
#include <dlfcn.h>
#include <link.h>
#include <sys/resource.h>

#include <atomic>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <memory>

#include "Primitives/Process/Process.h"

namespace NmProcess {
namespace {

// The working folder at the time when this library was loaded. The host may have loaded it by a relative path, and the
// loader stores the path unchanged.
const std::filesystem::path& GetFolderAtLoad() {
    static const auto* const folder = [] {
        std::error_code error;
        return new std::filesystem::path(std::filesystem::current_path(error));
    }();
    return *folder;
}
[[maybe_unused]] const std::filesystem::path& askedWhileLoading = GetFolderAtLoad();

}  // namespace

NmFile::CmFile CmProcess::CurrentModule() {
    Dl_info info;
    link_map* module = nullptr;
    if (::dladdr1(reinterpret_cast<void*>(&CmProcess::CurrentModule), &info, reinterpret_cast<void**>(&module),
                  RTLD_DL_LINKMAP) == 0 ||
        module == nullptr)
        NM_THROW(CmProcessError, "Failed to get parent module handle!", CmProcessError::GetModuleFileName);
    // In the loader's list, the name of the program itself is empty.
    const std::filesystem::path name = *module->l_name != '\0' ? module->l_name : "/proc/self/exe";
    const std::unique_ptr<char, decltype(&::free)> path(::realpath((GetFolderAtLoad() / name).c_str(), nullptr),
                                                        &::free);
    if (!path)
        NM_THROW(CmProcessError, "Failed to get retrieve an un-truncated module name! 0 characters received.",
                 CmProcessError::GetModuleFileName);
    return NmFile::CmFile(std::string(path.get()));
}

int CmProcess::GetUpperFileHandlesLimit() {
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return limit.rlim_cur > INT_MAX ? INT_MAX : static_cast<int>(limit.rlim_cur);
}

int CmProcess::GetOpenFileHandlesCount() {
    DIR* const descriptors = ::opendir("/proc/self/fd");
    if (descriptors == nullptr) return GetUpperFileHandlesLimit();
    int count = -1;  // The listing itself has one open.
    while (const dirent* const each = ::readdir(descriptors)) count += each->d_name[0] != '.';
    ::closedir(descriptors);
    return count;
}

int CmProcess::GetHardFileHandlesLimit() {
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    return limit.rlim_max > INT_MAX ? INT_MAX : static_cast<int>(limit.rlim_max);
}

void CmProcess::SetUpperFileHandlesLimit(int limit) {
    rlimit limits{};
    const bool known = ::getrlimit(RLIMIT_NOFILE, &limits) == 0;
    limits.rlim_cur = static_cast<rlim_t>(limit);
    if (!known || limit < 0 || limits.rlim_cur > limits.rlim_max || ::setrlimit(RLIMIT_NOFILE, &limits) != 0)
        NM_THROW(CmProcessError, "Failed to set upper file handle limit (" + std::to_string(limit) + ") of process!",
                 CmProcessError::SetFileLimit);
}

}  // namespace NmProcess

static constinit std::atomic<bool> abortsAtOnce{false};

void InstallAbortHandlers() {
    abortsAtOnce = true;
    std::signal(SIGABRT, SIG_DFL);
}

// Called when this library calls a pure virtual function. The standard library's version would always call the host's
// terminate handler.
extern "C" void __cxa_pure_virtual() {
    if (abortsAtOnce) RaiseFailFast();
    std::terminate();
}

void RaiseFailFast() {
    InstallAbortHandlers();
    std::abort();
}

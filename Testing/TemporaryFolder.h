// A unique temporary folder for a test. The destructor removes it with its contents. If the process is killed first, a
// later test that creates a folder in the same place removes it.
#pragma once

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <system_error>

namespace NmTesting {

class CmTemporaryFolder {
public:
    explicit CmTemporaryFolder(const std::filesystem::path& parent = std::filesystem::temp_directory_path())
        : mPath((parent / ("ostrakit-test-" + std::to_string(::getpid()) + "-XXXXXX")).string()) {
        RemoveAbandoned(parent);
        if (::mkdtemp(mPath.data()) == nullptr) throw std::filesystem::filesystem_error("mkdtemp", mPath, {});
    }
    ~CmTemporaryFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(mPath, ignored);
    }
    CmTemporaryFolder(const CmTemporaryFolder&) = delete;
    CmTemporaryFolder& operator=(const CmTemporaryFolder&) = delete;

    const std::string& GetPath() const { return mPath; }
    std::string operator/(const std::string& name) const { return mPath + "/" + name; }

private:
    // Removes the folders of processes that no longer exist. Recent folders are kept, because their processes may run
    // in a container that shares the parent folder but not the process ids.
    static void RemoveAbandoned(const std::filesystem::path& parent) {
        const auto recent = std::filesystem::file_time_type::clock::now() - std::chrono::minutes(15);
        std::error_code ignored;
        for (const auto& entry : std::filesystem::directory_iterator(parent, ignored)) {
            int process = 0;
            if (std::sscanf(entry.path().filename().c_str(), "ostrakit-test-%d-", &process) == 1 && process > 0 &&
                ::kill(process, 0) != 0 && errno == ESRCH && entry.last_write_time(ignored) < recent)
                std::filesystem::remove_all(entry.path(), ignored);
        }
    }

    std::string mPath;
};

inline void WriteText(const std::string& path, const std::string& text) {
    std::ofstream(path, std::ios_base::binary) << text;
}

inline std::string ReadText(const std::string& path) {
    std::ifstream file(path, std::ios_base::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

}  // namespace NmTesting

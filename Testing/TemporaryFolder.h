// A unique temporary folder for a test. The destructor removes it with its contents.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace NmTesting {

class CmTemporaryFolder {
public:
    explicit CmTemporaryFolder(const std::filesystem::path& parent = std::filesystem::temp_directory_path())
        : mPath((parent / "test-XXXXXX").string()) {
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

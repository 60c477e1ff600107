// What the file streams and the directory class stand on: open files by their descriptor, and walks over directories.
//
// Paths beside a descriptor serve the error messages alone.
//
// Threads: any; nothing keeps state. Failures: CmFileError over the system call that failed.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>

#include "Primitives/File/FileError.h"

namespace NmFile {

// The path as the system takes it: its bytes with every backslash turned into a slash. A text with a zero inside names
// nothing, so that no check of its end can be slipped past.
std::string SystemPath(const std::string& path);
// The same without separators at its end, for calls that must act on a link itself.
std::string SystemPathOfEntry(const std::string& path);

// Owns the descriptor of one open file.
class CmFileHandle {
public:
    static constexpr int None = -1;

    explicit CmFileHandle(int file = None) : mFile(file) {}
    CmFileHandle(CmFileHandle&& other) noexcept : mFile(other.Release()) {}
    CmFileHandle& operator=(CmFileHandle&& other) noexcept {
        Reset(other.Release());
        return *this;
    }
    ~CmFileHandle() { Close(); }

    int Get() const { return mFile; }
    explicit operator bool() const { return mFile != None; }
    void Close() { Reset(None); }
    void Reset(int file);
    [[nodiscard]] int Release() { return std::exchange(mFile, None); }

private:
    int mFile;
};

class CmFileHelpersOS {
public:
    // The caller owns the descriptor. Flags 1 goes past the system's cache.
    [[nodiscard]] static int Open(const std::string& path, std::uint32_t openMode, std::uint32_t access,
                                  std::uint32_t flags);
    static void Seek(int file, const std::string& path, std::int64_t offset, std::uint32_t origin);
    static std::uint64_t GetPosition(int file, const std::string& path);
    static std::uint64_t GetSize(int file, const std::string& path);
    // Reserves room on the disk for what is added, so that a full disk shows here. Leaves the position at the size.
    static void SetSize(int file, const std::string& path, std::uint64_t size);
    static void Flush(int file, const std::string& path);
    // Files here are always on line.
    static bool IsOffline(int file, const std::string& path);
    // Whether the path itself is a link, wherever it leads. Never throws.
    static bool IsLink(const std::string& path);

    // Calls back for every entry, a directory before what it holds; false from the callback ends the walk and is the
    // result. Links to directories are reported and not followed.
    using CmCallback = std::function<bool(const std::string& directory, const std::string& name, std::uint64_t size,
                                          bool isDirectory)>;
    static bool Enumerate(const std::string& directory, bool recursive, const CmCallback& callback);
    // The rules are those of CmDirectory::CopyTo.
    using CmCopyCallback = std::function<bool(bool isDirectory)>;
    static bool CopyDirectory(const std::string& source, const std::string& target, const CmCopyCallback& callback);
    static void CreateFolder(const std::string& path, bool recursive);
    // Makes it with its parents unless it is there, also when another thread or process makes it at the same time.
    static void EnsureFolder(const std::string& path);
    static void DeleteDirectory(const std::string& path);
    static void FileCopy(const std::string& sourceDirectory, const std::string& targetDirectory,
                         const std::string& name, bool overwrite);
};

}  // namespace NmFile

// The low-level operations behind the file streams and CmDirectory: access to open files by descriptor, and directory
// walks.
//
// A path that is passed along with a descriptor is used only in error messages.
//
// Thread-safe. Failures: CmFileError, with the failed system call as its cause.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>

#include "Primitives/File/FileError.h"

namespace NmFile {

// Converts a path for system calls by replacing backslashes with slashes. A path with an embedded NUL becomes empty, so
// that it cannot be used to bypass a check of its suffix.
std::string SystemPath(const std::string& path);
// Like SystemPath, but also removes trailing separators, for calls that must act on a link rather than on its target.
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
    // Returns a descriptor that the caller owns. If flags is 1, the file is opened with O_DIRECT.
    [[nodiscard]] static int Open(const std::string& path, std::uint32_t openMode, std::uint32_t access,
                                  std::uint32_t flags);
    static void Seek(int file, const std::string& path, std::int64_t offset, std::uint32_t origin);
    static std::uint64_t GetPosition(int file, const std::string& path);
    static std::uint64_t GetSize(int file, const std::string& path);
    // Allocates disk space for added bytes, so a full disk fails here. Moves the position to the new end.
    static void SetSize(int file, const std::string& path, std::uint64_t size);
    static void Flush(int file, const std::string& path);
    // Always returns false, because Linux has no offline files.
    static bool IsOffline(int file, const std::string& path);
    // Returns whether the path itself is a symbolic link. Never throws.
    static bool IsLink(const std::string& path);

    // Calls the callback for every entry, visiting a directory before its contents. If the callback returns false, the
    // walk stops and returns false. Links to directories are reported but not followed.
    using CmCallback = std::function<bool(const std::string& directory, const std::string& name, std::uint64_t size,
                                          bool isDirectory)>;
    static bool Enumerate(const std::string& directory, bool recursive, const CmCallback& callback);
    // See CmDirectory::CopyTo.
    using CmCopyCallback = std::function<bool(bool isDirectory)>;
    static bool CopyDirectory(const std::string& source, const std::string& target, const CmCopyCallback& callback);
    static void CreateFolder(const std::string& path, bool recursive);
    // Creates the directory and its parents unless they exist. It is not an error if another thread or process creates
    // them at the same time.
    static void EnsureFolder(const std::string& path);
    static void DeleteDirectory(const std::string& path);
    static void FileCopy(const std::string& sourceDirectory, const std::string& targetDirectory,
                         const std::string& name, bool overwrite);
};

}  // namespace NmFile

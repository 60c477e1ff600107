// The file that a log is currently writing. Each entry is appended with a single system call.
//
// Not thread-safe. The class never throws.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/File/File.h"
#include "Primitives/File/FileHelpersOS.h"

namespace NmLog {

// Creates the folder for its owner alone if it is missing. Throws CmError if that fails.
void EnsureLogFolder(const std::string& path);

class CmLogFile {
public:
    // Creates the file if it is missing. Call IsOpen to see whether this succeeded. A new file gives the group what the
    // folder gives it, whatever the umask, so that several services can share a log. Others get no access.
    void Open(const NmFile::CmFile& file);
    void Close() { mFile.Close(); }
    bool IsOpen() const { return static_cast<bool>(mFile); }
    bool IsOpenOn(const NmFile::CmFile& file) const { return IsOpen() && mPath == file.GetPath(); }
    // Checks for changes by other processes, and closes the file if it has been removed.
    void Check();
    std::uint64_t GetSize() const { return mSize; }
    // A failed write is not reported.
    void Write(const std::string& bytes);

private:
    std::string mPath;
    NmFile::CmFileHandle mFile;
    std::uint64_t mSize = 0;
};

}  // namespace NmLog

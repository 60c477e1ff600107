// The one file that a log writes to. Every entry reaches the system in one call, behind all that is there already.
//
// Threads: one at a time. Failures: none are thrown.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/File/File.h"
#include "Primitives/File/FileHelpersOS.h"

namespace NmLog {

class CmLogFile {
public:
    // Creates it when missing. IsOpen tells whether that worked.
    void Open(const NmFile::CmFile& file);
    void Close() { mFile.Close(); }
    bool IsOpen() const { return static_cast<bool>(mFile); }
    bool IsOpenOn(const NmFile::CmFile& file) const { return IsOpen() && mPath == file.GetPath(); }
    // Follows what others did to the file: closes it when it was removed.
    void Check();
    std::uint64_t GetSize() const { return mSize; }
    // A write that fails shows in nothing but the file.
    void Write(const std::string& bytes);

private:
    std::string mPath;
    NmFile::CmFileHandle mFile;
    std::uint64_t mSize = 0;
};

}  // namespace NmLog

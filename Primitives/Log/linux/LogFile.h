// The one file that a log writes to. Every entry reaches the system in one call, behind all that is there already.
//
// Threads: one at a time. Failures: none are thrown; Write answers false.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Primitives/File/File.h"
#include "Primitives/File/FileHelpersOS.h"

namespace NmLog {

class CmLogFile {
public:
    // Creates it when missing.
    bool Open(const NmFile::CmFile& file);
    void Close() { mFile.Close(); }
    bool IsOpen() const { return static_cast<bool>(mFile); }
    bool IsOpenOn(const NmFile::CmFile& file) const { return IsOpen() && mPath == file.GetPath(); }
    // None when somebody removed the file.
    std::optional<std::uint64_t> GetSize() const;
    bool Write(const std::string& bytes);

private:
    std::string mPath;
    NmFile::CmFileHandle mFile;
};

std::uint32_t GetThreadId();

}  // namespace NmLog

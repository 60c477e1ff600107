// The file of a Matroska export. The constructor creates its directory if necessary, and creates or empties the file.
// It fails while another object of this process has the same file, because two exports would make it unreadable.
//
// Not thread-safe. Failures: ImFileError from the constructor.
#pragma once

#include <optional>
#include <string>

#include "Primitives/File/File.h"

namespace NmToolkit {

class CmOutputFile {
public:
    explicit CmOutputFile(const std::string& path);

    NmFile::ImOutputFileStream* GetStream() const { return mStream.Get(); }
    // Throws NmFile::CmFileError if the system reports a failure.
    void Close();
    // Returns false if somebody has deleted the file, which Linux allows while it is written.
    bool Exists() const { return mFile.GetState() != NmFile::SmFileState::Missing; }
    // Closes and deletes the file. Throws NmFile::CmFileError if it cannot be deleted.
    void Delete();

private:
    // Keeps other objects away from the file until it is destroyed.
    class CmClaim {
    public:
        explicit CmClaim(const std::string& path);
        CmClaim(const CmClaim&) = delete;
        CmClaim& operator=(const CmClaim&) = delete;
        ~CmClaim();

    private:
        std::string mPath;  // Empty for devices and pipes, which may have several writers.
    };

    const NmFile::CmFile mFile;
    std::optional<CmClaim> mClaim;
    NmCountedPtr::CmCountedPtrTSFast<NmFile::ImOutputFileStream> mStream;
};

}  // namespace NmToolkit

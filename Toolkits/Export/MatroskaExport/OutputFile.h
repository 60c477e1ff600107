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
    // Returns when the closed file is on the disk, so that a stick can be pulled out. Devices and pipes are left alone.
    // Throws NmFile::CmFileError if a write has failed late, or if somebody has deleted the file meanwhile.
    void Sync() const;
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

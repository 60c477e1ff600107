// The file of a Matroska export. The constructor creates its directory if necessary, and creates or empties the file.
//
// Not thread-safe. Failures: ImFileError from the constructor.
#pragma once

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
    const NmFile::CmFile mFile;
    NmCountedPtr::CmCountedPtrTSFast<NmFile::ImOutputFileStream> mStream;
};

}  // namespace NmToolkit

// Images as files.
//
// Threads: any. Failures: NmFile::CmFileError, code 10 when the file can't be opened, 15 when it can't be written.
#pragma once

#include <string>

namespace NmMediaProcessing {

class CmImage;

class CmImageFileHelpers {
public:
    CmImageFileHelpers() = delete;

    // An uncompressed bitmap of 24 bits a pixel, whatever the image's format. An existing file is replaced.
    static void SaveAsWindowsBitmap(const std::string& path, const CmImage& image);
};

}  // namespace NmMediaProcessing

// Saves images to files.
//
// Thread-safe. Failures: NmFile::CmFileError, with TruncateFile if the file cannot be opened and WriteFile if it cannot
// be written.
#pragma once

#include <string>

namespace NmMediaProcessing {

class CmImage;

class CmImageFileHelpers {
public:
    CmImageFileHelpers() = delete;

    // Writes an uncompressed 24-bit bitmap, whatever the image's format is. An existing file is replaced.
    static void SaveAsWindowsBitmap(const std::string& path, const CmImage& image);
};

}  // namespace NmMediaProcessing

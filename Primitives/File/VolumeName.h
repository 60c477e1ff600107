// Which file system holds a path. Throws CmSystemError.
#pragma once

#include <string>

namespace NmFile {

class VolNameFind {
public:
    // A text that is equal exactly for paths on one file system, wherever it is mounted.
    static std::wstring GetVolumeName(const std::wstring& path);
    // The mount point above the path, or the path itself.
    static std::wstring WrapGetVolumePathName(const std::wstring& path);
};

}  // namespace NmFile

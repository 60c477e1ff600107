// Finds the file system that holds a path. Failures: CmSystemError.
#pragma once

#include <cstdint>
#include <string>

namespace NmFile {

class VolNameFind {
public:
    // Returns a string that is equal for two paths if and only if they are on the same file system, wherever it is
    // mounted.
    static std::wstring GetVolumeName(const std::wstring& path);
    // Returns the mount point that contains the path, which may be the path itself.
    static std::wstring WrapGetVolumePathName(const std::wstring& path);
    // Returns the source of the mount, such as "/dev/sda1" or "server:/store".
    static std::wstring WrapQueryDosDevice(const std::wstring& mountPoint);
    // Returns 0 and sets volumeName on success. Returns 3 if the path does not exist and 4390 if it is not a mount
    // point. Never throws.
    static std::uint32_t WrapGetVolumeNameForVolumeMountPoint(const std::wstring& mountPoint, std::wstring& volumeName);
};

}  // namespace NmFile

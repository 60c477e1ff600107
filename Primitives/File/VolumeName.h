// Which file system holds a path. Throws CmSystemError.
#pragma once

#include <cstdint>
#include <string>

namespace NmFile {

class VolNameFind {
public:
    // A text that is equal exactly for paths on one file system, wherever it is mounted.
    static std::wstring GetVolumeName(const std::wstring& path);
    // The mount point above the path, or the path itself.
    static std::wstring WrapGetVolumePathName(const std::wstring& path);
    // What is mounted there, such as "/dev/sda1" or "server:/store".
    static std::wstring WrapQueryDosDevice(const std::wstring& mountPoint);
    // Never throws: answers 0 and the name, 3 when nothing is at the path, 4390 when it is no mount point.
    static std::uint32_t WrapGetVolumeNameForVolumeMountPoint(const std::wstring& mountPoint, std::wstring& volumeName);
};

}  // namespace NmFile

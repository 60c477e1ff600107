// What is mounted where, as the system lists it (/proc/self/mountinfo).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace NmFile {

// Drive kinds as the bits of CmDirectory::GetRoots.
struct SmMountKind {
    enum : std::uint32_t { None = 0, Fixed = 0x1, CdRom = 0x2, Removable = 0x4, Memory = 0x8, Remote = 0x10 };
};

struct SmMount {
    std::uint64_t id = 0;
    std::string device;  // "major:minor", equal for all mounts of one file system
    std::string point;
    std::string type;
    std::string source;
};

std::vector<SmMount> ParseMounts(const std::string& text);
// None for what holds no files of its own: process lists, control groups and the like. Whether a fixed disk is a
// removable one only the system knows.
std::uint32_t KindOfMount(const SmMount& mount);

}  // namespace NmFile

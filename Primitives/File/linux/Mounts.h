// The system's mount table, from /proc/self/mountinfo.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace NmFile {

// The kinds of drives, as bits for CmDirectory::GetRoots.
struct SmMountKind {
    enum : std::uint32_t { None = 0, Fixed = 0x1, CdRom = 0x2, Removable = 0x4, Memory = 0x8, Remote = 0x10 };
};

struct SmMount {
    std::uint64_t id = 0;
    std::string device;  // "major:minor"; the same for all mounts of one file system.
    std::string point;
    std::string type;
    std::string source;
};

std::vector<SmMount> ParseMounts(const std::string& text);
// Returns None for pseudo file systems such as proc and cgroup. Never returns Removable, because the mount table does
// not show that.
std::uint32_t KindOfMount(const SmMount& mount);

}  // namespace NmFile

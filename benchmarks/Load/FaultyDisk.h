// Makes the disk below one folder fail for the whole process, the shared library included.
//
// The program defines some functions of the C library itself, and the library's calls arrive here. All other files are
// read and written as usual. Thread-safe, but a process can have only one such folder.
#pragma once

#include <filesystem>

namespace NmLoad {

enum class SmDiskFault {
    None,
    Full,       // Nothing can be written until a hundred writes have failed.
    BadSectors  // A part of each larger block file cannot be read.
};

void SetDiskFault(const std::filesystem::path& folder, SmDiskFault fault);
SmDiskFault GetDiskFault();

}  // namespace NmLoad

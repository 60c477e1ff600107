// Gives a fuzzer's input a path, for the readers that take files.
#pragma once

#include <string>

#include "Testing/TemporaryFolder.h"

namespace NmTesting {

// Each call overwrites the file of the previous one.
inline std::string WriteFuzzedFile(const std::string& content) {
    static const CmTemporaryFolder folder;
    const std::string path = folder / "input.xml";
    std::filesystem::remove(path);  // Some file systems write a file out when it is truncated and filled again.
    WriteText(path, content);
    return path;
}

}  // namespace NmTesting

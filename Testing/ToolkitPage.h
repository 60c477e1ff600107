// Reads the example descriptions from a toolkit's page in doc/toolkits. A test that creates its toolkit from them keeps
// the page from going stale. Failures: std::runtime_error if the page or the example is missing.
#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>

#include "Testing/TemporaryFolder.h"

namespace NmTesting {

// Returns the content of a code block marked "xml", counted from 0. The page is a file name such as "image-folder.md".
inline std::string ReadDescriptionFromPage(const std::string& page, int index = 0) {
    // The build folder, which is somewhere above the test program, has a link to doc.
    std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    while (folder.has_relative_path() && !std::filesystem::exists(folder / "doc/toolkits"))
        folder = folder.parent_path();
    const std::string text = ReadText(folder / "doc/toolkits" / page), opening = "```xml\n";
    std::size_t begin = 0;
    for (int i = 0; i <= index; ++i) {
        begin = text.find(opening, begin);
        if (begin == std::string::npos) throw std::runtime_error("Too few XML examples in doc/toolkits/" + page);
        begin += opening.size();
    }
    return text.substr(begin, text.find("```", begin) - begin);
}

}  // namespace NmTesting

// Reads the example descriptions from a toolkit's page in doc/toolkits. A test that creates its toolkit from them keeps
// the page from going stale. Failures: std::runtime_error if the page or the example is missing.
#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include "Testing/TemporaryFolder.h"

namespace NmTesting {

// Returns the folder doc. The build folder, which is somewhere above the test program, has a link to it.
inline std::filesystem::path FindDocumentation() {
    std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    while (folder.has_relative_path() && !std::filesystem::exists(folder / "doc/toolkits"))
        folder = folder.parent_path();
    return folder / "doc";
}

// Returns the content of each code block marked "xml".
inline std::vector<std::string> FindXmlExamples(const std::string& text) {
    const std::string opening = "```xml\n";
    std::vector<std::string> examples;
    for (std::size_t at = text.find(opening); at != std::string::npos; at = text.find(opening, at)) {
        at += opening.size();
        examples.push_back(text.substr(at, text.find("```", at) - at));
    }
    return examples;
}

// Returns one example, counted from 0. The page is a file name such as "image-folder.md".
inline std::string ReadDescriptionFromPage(const std::string& page, std::size_t index = 0) {
    const std::vector<std::string> examples = FindXmlExamples(ReadText(FindDocumentation() / "toolkits" / page));
    if (index >= examples.size()) throw std::runtime_error("Too few XML examples in doc/toolkits/" + page);
    return examples[index];
}

}  // namespace NmTesting

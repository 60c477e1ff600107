// How paths are taken apart and joined, for files and directories alike. Backslash and slash both separate, on every
// path, so that no check of a path can be slipped past with the other one.
#pragma once

#include <string>

namespace NmFile {

inline constexpr char Separators[] = "\\/";

inline bool EndsWithSeparator(const std::string& path) {
    return !path.empty() && (path.back() == '\\' || path.back() == '/');
}

// Puts a backslash between them when the first part is written with backslashes only, else a slash.
inline std::string JoinPath(const std::string& directory, const std::string& name) {
    if (directory.empty()) return name;
    if (name.empty() || EndsWithSeparator(directory)) return directory + name;
    const bool backslashes = directory.find('/') == std::string::npos && directory.find('\\') != std::string::npos;
    std::string path;
    path.reserve(directory.size() + 1 + name.size());
    return path.append(directory).append(1, backslashes ? '\\' : '/').append(name);
}

inline std::string LastComponent(const std::string& path) {
    return path.substr(path.find_last_of(Separators) + 1);  // npos + 1 is 0: the whole path
}

}  // namespace NmFile

// Splits and joins paths. Both slash and backslash are separators in every path, so neither can be used to bypass a
// check that looks for the other.
#pragma once

#include <string>

namespace NmFile {

inline constexpr char Separators[] = "\\/";

inline bool EndsWithSeparator(const std::string& path) {
    return !path.empty() && (path.back() == '\\' || path.back() == '/');
}

// Joins with a backslash if the directory uses only backslashes, and with a slash otherwise.
inline std::string JoinPath(const std::string& directory, const std::string& name) {
    if (directory.empty()) return name;
    if (name.empty() || EndsWithSeparator(directory)) return directory + name;
    const bool backslashes = directory.find('/') == std::string::npos && directory.find('\\') != std::string::npos;
    std::string path;
    path.reserve(directory.size() + 1 + name.size());
    return path.append(directory).append(1, backslashes ? '\\' : '/').append(name);
}

inline std::string LastComponent(const std::string& path) {
    return path.substr(path.find_last_of(Separators) + 1);  // npos + 1 is 0, which gives the whole path.
}

}  // namespace NmFile

// A method call as the stand-in image server received it. It is read with Expat, independently of the client's code.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace NmTesting {

struct SmServerRequest {
    std::size_t connection = 0;  // Connections are numbered from 0 in the order in which they were accepted.
    std::string id;
    std::string method;
    // The elements below "methodcall" in document order, as path and text: {"transcode/allframes", "yes"}. An
    // attribute follows its element as "attributes/@framerate".
    std::vector<std::pair<std::string, std::string>> elements;
    std::string text;  // as received, without the terminator

    // Returns the text of the first element with this path.
    std::optional<std::string> Find(const std::string& path) const;
};

// Returns nothing unless the text is a well-formed "methodcall" document.
std::optional<SmServerRequest> ParseServerRequest(const std::string& text);

}  // namespace NmTesting

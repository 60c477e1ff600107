// Writes the messages of an image server by hand (doc/image-server-protocol.md). Tests use these functions to build
// what a script sends in place of the stand-in's own answer.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Testing/ImageServer/Recordings.h"

namespace NmTesting {

struct SmImageMessage {
    std::string requestId = "1";
    std::int64_t previous = 0, current = 0, next = 0;
    std::string headers = {};  // further lines, each with its CR LF
    std::vector<ServedPacket> packets = {};
    std::string signatures = {};
};

// The body is multipart if there are signatures or several packets.
std::string WriteImageResponse(const SmImageMessage& message);
// `content` is XML that follows the request id and the method name.
std::string WriteMethodResponse(const std::string& requestId, const std::string& method,
                                const std::string& content = {});
// Reports that the camera's stream has started and is being recorded.
std::string WriteLiveStatus(std::int64_t time);
std::string EncodeBase64(const std::string& bytes);
std::string EscapeXml(const std::string& text);

}  // namespace NmTesting

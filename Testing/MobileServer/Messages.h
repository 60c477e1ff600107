// Writes the answers of a mobile server by hand (doc/mobile-server-protocol.md). Tests also use these functions to
// build what a script sends in place of the stand-in's own answer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace NmTesting {

using MobileParams = std::vector<std::pair<std::string, std::string>>;

struct SmMobileAnswer {
    std::string name;
    MobileParams params = {};
    std::uint32_t errorCode = 0;  // The result is ERROR unless this is 0.
    std::string errorString = {};
    std::string type = "Response";
    std::string connectionId = {}, sequenceId = "1";
};
std::string WriteCommandAnswer(const SmMobileAnswer& answer);

struct SmMobileMask {
    enum SmWireFlags : std::uint32_t { Unchanged = 0, Changed = 1, Removed = 2 };
    std::uint32_t flags;
    std::string text = {};
};

struct SmMobilePicture {
    std::int64_t time = 0;
    std::string payload = {};
    std::optional<std::uint32_t> events = {};
    std::optional<std::pair<std::int64_t, std::int64_t>> previousAndNext = {};
    std::optional<std::pair<std::int64_t, bool>> sequenceAndMotion = {};
    std::optional<SmMobileMask> mask = {};
    std::optional<std::string> signature = {};
    std::size_t padding = 0;  // Unknown bytes at the end of the native block and of the header area.
};
std::string WriteMediaResponse(const SmMobilePicture& picture);

struct SmMobileFraming {
    bool isChunked = false;
    std::size_t chunkSize = 0;  // Media is cut after every so many bytes, or after each response if this is 0.
    bool hasInterim = false;    // Filler and "Processing" chunks precede a chunked command answer.
    bool closes = false;        // Every answer says "Connection: close".
    std::string reasonPhrase = "OK";
};

std::string WriteChunk(const std::string& bytes);
// Returns a whole HTTP answer. Each piece is a chunk unless the framing has a chunk size.
std::string WriteHTTPAnswer(const std::vector<std::string>& pieces, const SmMobileFraming& framing = {});
// Returns the start of an endless body.
std::string WritePushAnswer(const std::vector<std::string>& pieces, const SmMobileFraming& framing = {});
// Returns the text of a mask of `size` by `size` cells in which the cells of one row are black.
std::string MakeMaskText(int size, int maskedRow);

}  // namespace NmTesting

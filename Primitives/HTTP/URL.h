// URLs after RFC 3986: their parts, and percent-encoding.
//
// Threads: any. Failures: ParseURL answers false; nothing throws.
#pragma once

#include <cstdint>
#include <string>

namespace NmHTTP {

// All texts keep their percent-encoding.
struct SmURL {
    enum SmHostKind : std::uint32_t { NotSet = 0, IPv4 = 1, IPv6 = 2, IPvFuture = 3, Name = 4 };

    std::string scheme;          // without ":"
    std::string user, password;  // written only when the URL has both
    std::string host;            // without brackets
    std::uint32_t hostKind = NotSet;
    std::string hostData;    // the 4 or 16 octets of an address; the text of an IPvFuture address
    std::uint16_t port = 0;  // 0 when there is none, or none that fits
    std::string path;
    std::string query, fragment;  // without "?" and "#"
    bool absolutePath = false;    // there is no host and the path begins with "/"
};

// Trimmed, and with "http://" in front unless there is "://" anywhere.
std::string AddDefaultScheme(const std::string& url);

// False leaves the record as it was.
[[nodiscard]] bool ParseURL(const std::string& text, SmURL& url);

// A space becomes "+" and back.
std::string EscapeURLComponent(const std::string& text);
std::string UnescapeURLComponent(const std::string& text);

// With normalizeBreaks each line end becomes "%0D%0A".
std::string EscapeText(const std::string& text, bool spaceToPlus, bool normalizeBreaks);
// Line ends that were escaped become LF for 0 and 3, CR LF for 1 and 4, CR for 2 and 5; any other value keeps them.
std::string UnescapeText(const std::string& text, bool plusToSpace, int lineBreaks);

}  // namespace NmHTTP

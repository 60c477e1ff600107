// Parses URLs (RFC 3986) and handles percent-encoding.
//
// Thread-safe. ParseURL returns false on invalid input; nothing throws.
#pragma once

#include <cstdint>
#include <string>

namespace NmHTTP {

// All strings keep their percent-encoding.
struct SmURL {
    enum SmHostKind : std::uint32_t { NotSet = 0, IPv4 = 1, IPv6 = 2, IPvFuture = 3, Name = 4 };

    std::string scheme;          // Without the ":".
    std::string user, password;  // Set only if the URL has both.
    std::string host;            // Without brackets.
    std::uint32_t hostKind = NotSet;
    std::string hostData;    // The 4 or 16 bytes of an address, or the string of an IPvFuture address.
    std::uint16_t port = 0;  // 0 if the port is missing or out of range.
    std::string path;
    std::string query, fragment;  // Without the "?" and "#".
    bool absolutePath = false;    // True if there is no host and the path begins with "/".
};

// Trims the URL and prepends "http://" unless it contains "://".
std::string AddDefaultScheme(const std::string& url);

// Returns false and leaves url unchanged if the string is not a valid URL.
[[nodiscard]] bool ParseURL(const std::string& text, SmURL& url);

// Returns the text without what may be secret, which is the user name, the password and the query, also if it is not a
// valid URL. Use it in messages.
std::string RemoveSecrets(const std::string& url);

// Escaping turns a space into "+", and unescaping reverses that.
std::string EscapeURLComponent(const std::string& text);
std::string UnescapeURLComponent(const std::string& text);

// If normalizeBreaks is true, each line break becomes "%0D%0A".
std::string EscapeText(const std::string& text, bool spaceToPlus, bool normalizeBreaks);
// What UnescapeText makes of escaped line breaks. The values 3 to 5 mean the same as 0 to 2, and any other value is
// Keep.
struct SmLineBreaks {
    enum : int { ToLF = 0, ToCRLF = 1, ToCR = 2, Keep = 6 };
};
std::string UnescapeText(const std::string& text, bool plusToSpace, int lineBreaks);

}  // namespace NmHTTP

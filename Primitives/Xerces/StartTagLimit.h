// Rejects start tags with more than 1,000 attributes before the parser sees them. The parser compares all names in a
// tag with each other before any callback runs, so a few megabytes of crafted names could occupy it for hours.
//
// The check works on bytes and skips zero bytes, so it also covers the wide encodings. It can be evaded with characters
// whose encoding contains the byte '<', and with encodings in which markup is not ASCII.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "Primitives/Xerces/Xerces.h"

namespace NmXerces {

class CmStartTagLimit {
public:
    CmStartTagLimit(std::string source, std::uint32_t errorCode) : mSource(std::move(source)), mErrorCode(errorCode) {}

    // Checks a whole document. Only long runs between two '<' can have that many attributes.
    void ReadAll(std::string_view text) {
        for (std::size_t at = 0, next; at < text.size(); at = next) {
            next = std::min(text.find('<', at + 1), text.size());
            if (next - at > Most) Read(text.data() + at, next - at);
        }
    }
    // Checks the next piece of a document. Throws CmXmlError with the code that the constructor was given.
    void Read(const char* bytes, std::size_t count) {
        for (const char* const end = bytes + count; bytes != end; ++bytes) {
            if (*bytes == 0) continue;
            if (*bytes == '<') {
                mPlace = SmPlace::Opening;
            } else if (mPlace == SmPlace::Opening) {
                const bool isStartTag = *bytes != '/' && *bytes != '!' && *bytes != '?';
                mPlace = isStartTag ? SmPlace::Tag : SmPlace::Outside;
                mAttributes = 0;
            } else if (mPlace == SmPlace::Tag) {
                if (*bytes == '>') mPlace = SmPlace::Outside;
                if (*bytes == '"' || *bytes == '\'') {
                    mPlace = SmPlace::Value;
                    mQuote = *bytes;
                }
                if (*bytes == '=' && ++mAttributes > Most)
                    NM_THROW(
                        CmXmlError,
                        "Fatal parse error in '" + mSource + "', message: a start tag has more than 1000 attributes",
                        mErrorCode);
            } else if (mPlace == SmPlace::Value && *bytes == mQuote) {
                mPlace = SmPlace::Tag;
            }
        }
    }

private:
    enum class SmPlace { Outside, Opening, Tag, Value };

    static constexpr int Most = 1000;

    const std::string mSource;
    const std::uint32_t mErrorCode;
    SmPlace mPlace = SmPlace::Outside;
    char mQuote = 0;
    int mAttributes = 0;
};

}  // namespace NmXerces

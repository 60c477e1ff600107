// What the tests and fuzz targets of this module share: streams over texts, and errors as texts.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <utility>

#include "Primitives/Common/Streams.h"
#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

// What a peer sends, in pieces of at most the given length; at its end nothing comes.
class CmTextInput : public NmCommon::ImInputStream {
public:
    explicit CmTextInput(std::string text, std::size_t longestPiece = SIZE_MAX)
        : mText(std::move(text)), mLongestPiece(longestPiece) {}

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t = OwnMode) override {
        const std::size_t read = std::min({count, mLongestPiece, mText.size() - mPosition});
        std::memcpy(buffer, mText.data() + mPosition, read);
        mPosition += read;
        return read;
    }
    std::string GetRest() const { return mText.substr(mPosition); }

private:
    const std::string mText;
    const std::size_t mLongestPiece;
    std::size_t mPosition = 0;
};

// However a text arrives, the same must come out: the ways to read it.
struct SmCut {
    std::size_t readAhead, longestPiece;
};
constexpr SmCut Cuts[] = {{1000, SIZE_MAX}, {0, SIZE_MAX}, {1000, 1}, {3, 2}};

// Takes at most the given number of octets at a time. Every other call in its own mode takes none, as if it were full.
class CmTextOutput : public NmCommon::ImOutputStream {
public:
    explicit CmTextOutput(std::size_t longestPiece = SIZE_MAX) : mLongestPiece(longestPiece) {}

    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override {
        mIsFull = mode == OwnMode && mLongestPiece != SIZE_MAX && !mIsFull;
        if (mIsFull) return 0;
        const std::size_t written = std::min(count, mLongestPiece);
        text.append(static_cast<const char*>(data), written);
        return written;
    }
    void Flush() override { text += "<flush>"; }

    std::string text;

private:
    const std::size_t mLongestPiece;
    bool mIsFull = false;
};

// "none", or the codes of the error and of its causes, the outermost first, and what the last one says.
template <class Work>
std::string ErrorOf(Work&& work) {
    try {
        work();
        return "none";
    } catch (const NmError::CmError& error) {
        std::string text;
        for (const NmError::CmError* each = &error; each != nullptr; each = each->GetNestedError()) {
            if (const auto* http = dynamic_cast<const CmHTTPError*>(each))
                text += std::to_string(http->GetErrorCode()) + " ";
            else if (const auto* integrity = dynamic_cast<const NmError::CmIntegrityError*>(each))
                text += "integrity " + std::to_string(integrity->GetErrorCode()) + " ";
            if (each->GetNestedError() == nullptr) text += each->GetMessage();
        }
        return text;
    }
}

}  // namespace NmHTTP

// Helpers for this module's tests and fuzz targets: streams over strings, and errors described as strings.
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

// Delivers a string in pieces of at most the given length, and then returns 0.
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

// The ways to split the input. All of them must give the same result.
struct SmCut {
    std::size_t readAhead, longestPiece;
};
constexpr SmCut Cuts[] = {{1000, SIZE_MAX}, {0, SIZE_MAX}, {1000, 1}, {3, 2}};

// Accepts at most the given number of octets in each call. In OwnMode, every second call accepts none, as if it were
// full.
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

inline std::string GetName(CmHTTPError::SmCode code) {
    switch (code) {
        case CmHTTPError::Parse:
            return "Parse";
        case CmHTTPError::SendRequestLine:
            return "SendRequestLine";
        case CmHTTPError::ReceiveRequestLine:
            return "ReceiveRequestLine";
        case CmHTTPError::SendStatusLine:
            return "SendStatusLine";
        case CmHTTPError::ReceiveStatusLine:
            return "ReceiveStatusLine";
        case CmHTTPError::SendHeaders:
            return "SendHeaders";
        case CmHTTPError::ReceiveHeaders:
            return "ReceiveHeaders";
        case CmHTTPError::SendBody:
            return "SendBody";
        case CmHTTPError::ReceiveBody:
            return "ReceiveBody";
        case CmHTTPError::SendChunk:
            return "SendChunk";
        case CmHTTPError::ReceiveChunk:
            return "ReceiveChunk";
        case CmHTTPError::ReceiveChunkedBody:
            return "ReceiveChunkedBody";
        case CmHTTPError::NextBodyPart:
            return "NextBodyPart";
        case CmHTTPError::ReceiveBodyPart:
            return "ReceiveBodyPart";
    }
    return "unknown";
}

inline std::string GetName(const NmError::CmIntegrityError& error) {
    constexpr const char* names[] = {"Unexpected", "InvalidState", "OutOfRange", "InvalidInput"};
    return names[error.GetErrorCode()];
}

// Returns "none", or the names of the codes of the error chain, outermost first, followed by the innermost message:
// "ReceiveHeaders: Parse: Error parsing input: line is too long!".
template <class Work>
std::string ErrorOf(Work&& work) {
    try {
        work();
        return "none";
    } catch (const NmError::CmError& error) {
        std::string text;
        for (const NmError::CmError* each = &error; each != nullptr; each = each->GetNestedError()) {
            if (const auto* http = dynamic_cast<const CmHTTPError*>(each))
                text += GetName(CmHTTPError::SmCode{http->GetErrorCode()}) + ": ";
            else if (const auto* integrity = dynamic_cast<const NmError::CmIntegrityError*>(each))
                text += GetName(*integrity) + ": ";
            if (each->GetNestedError() == nullptr) text += each->GetMessage();
        }
        return text;
    }
}

}  // namespace NmHTTP

/*
 * Walks a multipart body as a forward-only sequence of parts, trusting the length in a part's
 * headers rather than searching for the boundary. GetNextBodyPart drives the work: it discards
 * what is left of the old part, matches a delimiter, and fills the part with the next headers. In
 * between, the caller takes data through the part's Receive or Skip, which count mRemaining down.
 * That count must agree with the parser's position, so the same part object has to go into the
 * next call.
 */
#include "Primitives/HTTP/HTTPMultipartBody.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "Primitives/Common/Strings.h"
#include "Primitives/HTTP/HTTPMessageBody.h"
#include "Primitives/HTTP/HTTPMessageHeaders.h"

namespace NmHTTP {
namespace {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

constexpr std::size_t LongestBoundary = 70;  // RFC 2046, section 5.1.1.
constexpr std::uint64_t LongestSkip = 16384;

// Reads the digits up to the first other character. A "+" may precede them.
std::uint64_t ReadContentLength(const std::string& value) {
    const std::string text = NmCommon::TrimCopy(value);
    // The "+" is stepped over because from_chars does not accept one. For an unsigned type it
    // takes no minus sign either, so "-1" fails just like "abc" or empty text.
    const char* const begin = text.data() + (text.starts_with('+') ? 1 : 0);
    std::uint64_t length = 0;
    const auto [end, error] = std::from_chars(begin, text.data() + text.size(), length);
    if (error != std::errc() || length > static_cast<std::uint64_t>(std::numeric_limits<std::int64_t>::max()))
        NM_THROW(CmHTTPError, "Invalid content-length numerical parsed!", CmHTTPError::ReceiveHeaders);
    return length;
}

void MatchDashBoundary(CmHTTPParser& parser, const std::string& boundary) {
    if (!CmHTTPMultipartBody::IsValidBoundary(boundary))
        NM_THROW(CmIntegrityError, "Invalid length of multipart boundary (undefined or too long)!",
                 CmIntegrityErrorCode::OutOfRange);
    try {
        for (const char octet : "--" + boundary) parser.MatchOCTET(static_cast<std::uint8_t>(octet));
    } catch (const NmError::CmError& error) {
        NM_THROW(CmHTTPError, "Error parsing 'dash-boundary' using given boundary!", CmHTTPError::Parse, error);
    }
}

// Reads what follows the closing delimiter: either spaces and a line end, or the end of the stream.
void MatchClosingLine(CmHTTPParser& parser) {
    // Looking at the next octet can hit the end of the stream, which is a valid end of the body
    // here. An octet that is neither a space nor a CR is looked at but not matched.
    try {
        while (parser.IsSP()) parser.MatchSP();
        if (!parser.IsCR()) return;
    } catch (const NmError::CmError&) {
        return;
    }
    // After a CR the line feed is mandatory. A failure here lies outside the try block and reaches
    // GetNextBodyPart.
    parser.MatchCR();
    parser.MatchLF();
}

// Removes the quotes around a value. Returns false if there is a quote at one end only.
bool Unquote(std::string& value) {
    if (value.size() < 2 || (!value.starts_with('"') && !value.ends_with('"'))) return true;
    if (!value.starts_with('"') || !value.ends_with('"')) return false;
    value = value.substr(1, value.size() - 2);
    return true;
}

}  // namespace

void CmHTTPMultipartBodyDataPart::Receive(CmHTTPParser& parser, std::uint8_t* buffer, std::uint64_t length) {
    if (length > mRemaining)
        NM_THROW(CmIntegrityError, "Invalid length of buffer for receiving the multipart body-part data!",
                 CmIntegrityErrorCode::OutOfRange);
    // With nothing remaining, length can only be 0 here, so a null buffer is accepted.
    if (mRemaining == 0) return;
    if (buffer == nullptr)
        NM_THROW(CmIntegrityError, "Invalid buffer for receiving the multipart body-part data!",
                 CmIntegrityErrorCode::InvalidInput);
    try {
        CmHTTPMessageBody body;
        body.SetData(0, length, buffer, false);
        body.Receive(parser, length);
        mRemaining -= length;
    } catch (const NmError::CmError& error) {
        // The read may have stopped anywhere in the data, so the old count no longer fits the
        // stream. With 0, a later Skip reads nothing.
        mRemaining = 0;
        NM_THROW(CmHTTPError, "Error receiving multipart body-part data!", CmHTTPError::ReceiveBodyPart, error);
    }
}

void CmHTTPMultipartBodyDataPart::Skip(CmHTTPParser& parser) {
    try {
        std::uint8_t buffer[LongestSkip];
        CmHTTPMessageBody scratch;
        scratch.SetData(0, sizeof(buffer), buffer, false);
        // Going in rounds keeps the memory use independent of the part's length. If the rounds are
        // filled, 39999 remaining octets are taken as 16384, 16384 and 7231.
        for (; mRemaining > 0; mRemaining -= scratch.GetLength())
            scratch.Receive(parser, std::min(mRemaining, LongestSkip));
    } catch (const NmError::CmError& error) {
        mRemaining = 0;
        NM_THROW(CmHTTPError, "Error skipping multipart body-part data!", CmHTTPError::ReceiveBodyPart, error);
    }
}

CmHTTPMultipartBody::CmHTTPMultipartBody(const std::string& boundary, const std::string& type)
    : mBoundary(boundary), mType(type) {
    if (!IsValidBoundary(boundary))
        NM_THROW(CmIntegrityError, "Invalid length of multipart boundary or invalid chars used!",
                 CmIntegrityErrorCode::OutOfRange);
}

bool CmHTTPMultipartBody::GetNextBodyPart(CmHTTPParser& parser, CmHTTPMultipartBodyDataPart& part) {
    try {
        // The first delimiter has no line end before it, so the body must start directly with the
        // dashes.
        if (!mIsFinished && !mIsFirstPart) {
            part.Skip(parser);
            // The line end before a delimiter is part of the delimiter.
            parser.MatchCR();
            parser.MatchLF();
        }
        // This must come after Skip, which needs the old count. It also runs once the body is
        // finished, so the caller's part is empty whenever false is returned.
        part = CmHTTPMultipartBodyDataPart();
        if (mIsFinished || !MatchDelimiter(parser)) return false;
        ReceivePartHeaders(parser, part);
        mIsFirstPart = false;
        return true;
    } catch (const NmError::CmError& error) {
        // The position in the stream is unknown after a failure, so later calls return false
        // without touching the parser.
        mIsFinished = true;
        part = CmHTTPMultipartBodyDataPart();
        NM_THROW(CmHTTPError, "Error receiving next multipart body part!", CmHTTPError::NextBodyPart, error);
    }
}

bool CmHTTPMultipartBody::MatchDelimiter(CmHTTPParser& parser) {
    MatchDashBoundary(parser, mBoundary);
    // The closing form is accepted only after a part. A body that starts with "--frame--"
    // therefore fails at the CR below.
    if (!mIsFirstPart && parser.IsOctet('-')) {
        parser.MatchOCTET('-');
        parser.MatchOCTET('-');
        mIsFinished = true;
        MatchClosingLine(parser);
        return false;
    }
    while (parser.IsSP()) parser.MatchSP();
    parser.MatchCR();
    parser.MatchLF();
    return true;
}

void CmHTTPMultipartBody::ReceivePartHeaders(CmHTTPParser& parser, CmHTTPMultipartBodyDataPart& part) {
    CmHTTPMessageHeaders headers;
    headers.Receive(parser);
    if (const std::string* type = headers.Find("Content-Type"))
        SplitContentType(*type, part.mType, part.mSubtype, part.mParameters);
    // Without this header the count stays 0, and the next call expects a line end and a delimiter
    // right after the headers.
    if (const std::string* length = headers.Find("Content-Length")) part.mRemaining = ReadContentLength(*length);
}

void CmHTTPMultipartBody::SplitContentType(const std::string& value, std::string& type, std::string& subtype,
                                           std::string& parameters) {
    const std::string text = value;  // A copy, because one of the results may be the same string.
    type.clear();
    subtype.clear();
    parameters.clear();
    const std::size_t slash = text.find('/');
    if (slash == std::string::npos) return;
    // The search starts at the slash, so an earlier semicolon stays in the type: "text;a/b;c"
    // gives "text;a", "b" and "c". If no semicolon follows, npos is reduced to the size of the
    // text.
    const std::size_t semicolon = std::min(text.find(';', slash), text.size());
    type = NmCommon::TrimLeftCopy(text.substr(0, slash));
    subtype = NmCommon::TrimCopy(text.substr(slash + 1, semicolon - slash - 1));
    if (semicolon < text.size()) parameters = NmCommon::TrimRightCopy(text.substr(semicolon + 1));
}

void CmHTTPMultipartBody::ParseContentType(const std::string& parameters, std::string& boundary, std::string& type) {
    const std::string text = parameters;  // A copy, because one of the results may be the same string.
    boundary.clear();
    type.clear();
    // Each round takes one pair up to the next semicolon after the "=". In "x; type=a" the first
    // "=" comes after "type", so the name is "x; type" and matches nothing.
    for (std::size_t begin = 0, equals; (equals = text.find('=', begin)) != std::string::npos;) {
        const std::size_t end = std::min(text.find(';', equals), text.size());
        const std::string name = NmCommon::TrimLeftCopy(text.substr(begin, equals - begin));
        std::string value = NmCommon::TrimRightCopy(text.substr(equals + 1, end - equals - 1));
        if (Unquote(value) && !value.empty()) {
            if (NmCommon::EqualsNoCase(name, "boundary")) boundary = value;
            if (NmCommon::EqualsNoCase(name, "type")) type = value;
        }
        // Until both results are found, a repeated name overwrites the earlier value.
        if (end == text.size() || (!boundary.empty() && !type.empty())) return;
        begin = end + 1;
    }
}

bool CmHTTPMultipartBody::IsValidBoundary(const std::string& boundary) {
    return !boundary.empty() && boundary.size() <= LongestBoundary;
}

}  // namespace NmHTTP

// Reads a multipart body (RFC 2046) part by part. Each part must tell its length: its data is read by count and may
// hold the boundary.
//
//     CmHTTPMultipartBody body(boundary, type);
//     for (CmHTTPMultipartBodyDataPart part; body.GetNextBodyPart(parser, part);) part.Receive(parser, buffer, n);
//
// Threads: one at a time for a body, its parser and its part. Failures: CmHTTPError codes 18 (next part) and 20 (data),
// integrity errors for wrong arguments.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

class CmHTTPMultipartBodyDataPart {
public:
    // As "Content-Type" has them, empty without one.
    std::string GetType() const { return mType; }
    std::string GetSubtype() const { return mSubtype; }
    std::string GetParameters() const { return mParameters; }
    // Octets of data that have not been read yet.
    std::uint64_t GetRemainingLength() const { return mRemaining; }
    std::uint64_t GetLength() const { return mRemaining; }

    // The next length octets of the data. A failure leaves nothing remaining.
    void Receive(CmHTTPParser& parser, std::uint8_t* buffer, std::uint64_t length);
    // The rest of the data.
    void Skip(CmHTTPParser& parser);

private:
    friend class CmHTTPMultipartBody;

    std::string mType, mSubtype, mParameters;
    std::uint64_t mRemaining = 0;
};

class CmHTTPMultipartBody {
public:
    // Both as ParseContentType finds them.
    CmHTTPMultipartBody(const std::string& boundary, const std::string& type);
    virtual ~CmHTTPMultipartBody() = default;
    std::string GetType() const { return mType; }

    // Skips what was not read of the last part, which is the one given, and reads the headers of the next into it.
    // False once the body has ended, and after a failure.
    [[nodiscard]] bool GetNextBodyPart(CmHTTPParser& parser, CmHTTPMultipartBodyDataPart& part);

    // "type/subtype; parameters". All are empty for a text without "/".
    static void SplitContentType(const std::string& value, std::string& type, std::string& subtype,
                                 std::string& parameters);
    // Finds the two parameters; one that is not there becomes empty.
    static void ParseContentType(const std::string& parameters, std::string& boundary, std::string& type);
    static bool IsValidBoundary(const std::string& boundary);

private:
    // False for the closing one.
    bool MatchDelimiter(CmHTTPParser& parser);
    static void ReceivePartHeaders(CmHTTPParser& parser, CmHTTPMultipartBodyDataPart& part);

    std::string mBoundary, mType;
    bool mIsFinished = false;
    bool mIsFirstPart = true;
};

}  // namespace NmHTTP

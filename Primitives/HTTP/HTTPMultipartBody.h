// Reads a multipart body (RFC 2046) part by part. Each part must state its length, because its data is read by count
// and may contain the boundary.
//
//     CmHTTPMultipartBody body(boundary, type);
//     for (CmHTTPMultipartBodyDataPart part; body.GetNextBodyPart(parser, part);) part.Receive(parser, buffer, n);
//
// Threads: use a body, its parser and its part from one thread at a time. Failures: CmHTTPError (NextBodyPart,
// ReceiveBodyPart), and CmIntegrityError for invalid arguments.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

class CmHTTPMultipartBodyDataPart {
public:
    // These come from "Content-Type", and are empty if the part has none.
    std::string GetType() const { return mType; }
    std::string GetSubtype() const { return mSubtype; }
    std::string GetParameters() const { return mParameters; }
    // Returns the number of data bytes that have not been read yet.
    std::uint64_t GetRemainingLength() const { return mRemaining; }
    std::uint64_t GetLength() const { return mRemaining; }

    // Reads the next length bytes of the data. After a failure, the remaining length is 0.
    void Receive(CmHTTPParser& parser, std::uint8_t* buffer, std::uint64_t length);
    // Skips the rest of the data.
    void Skip(CmHTTPParser& parser);

private:
    friend class CmHTTPMultipartBody;

    std::string mType, mSubtype, mParameters;
    std::uint64_t mRemaining = 0;
};

class CmHTTPMultipartBody {
public:
    // The arguments are the results of ParseContentType.
    CmHTTPMultipartBody(const std::string& boundary, const std::string& type);
    virtual ~CmHTTPMultipartBody() = default;
    std::string GetType() const { return mType; }

    // Skips the unread data of the given part, and then reads the headers of the next part into it. Returns false at
    // the end of the body and after an earlier failure.
    [[nodiscard]] bool GetNextBodyPart(CmHTTPParser& parser, CmHTTPMultipartBodyDataPart& part);

    // Splits "type/subtype; parameters". All results are empty if the value has no "/".
    static void SplitContentType(const std::string& value, std::string& type, std::string& subtype,
                                 std::string& parameters);
    // Extracts the two parameters. A missing one becomes an empty string.
    static void ParseContentType(const std::string& parameters, std::string& boundary, std::string& type);
    static bool IsValidBoundary(const std::string& boundary);

private:
    // Returns false for the closing delimiter.
    bool MatchDelimiter(CmHTTPParser& parser);
    static void ReceivePartHeaders(CmHTTPParser& parser, CmHTTPMultipartBodyDataPart& part);

    std::string mBoundary, mType;
    bool mIsFinished = false;
    bool mIsFirstPart = true;
};

}  // namespace NmHTTP

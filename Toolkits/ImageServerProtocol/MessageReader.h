// Cuts the byte stream of an image server into messages and turns them into responses
// (doc/image-server-protocol.md). It also keeps the privacy mask and the signatures that are in force.
//
// Blocks that it does not recognize are skipped, and after a damaged image response it finds the next message.
// Not thread-safe.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>

#include "Primitives/Thread/Deadline.h"
#include "Toolkits/ImageServerProtocol/ImageResponseHeader.h"
#include "Toolkits/ImageServerProtocol/ReceiveBuffer.h"
#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmHTTP {
class CmHTTPMultipartBodyDataPart;
class CmHTTPParser;
}  // namespace NmHTTP

namespace NmImageServer {

struct SmReaderSettings {
    bool privacyMasks = false;
    bool multipartData = false;
    bool signatures = false;  // This also allows multipart bodies.
    SmTimeouts timeouts = {};
};

// One message from the server. At most one of the pointers is set.
struct SmMessage {
    std::unique_ptr<CmMediaResponse> image = {};
    std::unique_ptr<CmLiveStatusInfoResponse> liveStatus = {};
    std::unique_ptr<CmResponseBase> methodResponse = {};
    // Set for an image response that was damaged and has been dropped.
    std::optional<std::uint32_t> ignoredRequestId = {};
};

// The server sent something after which the connection cannot be used.
class CmProtocolError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

class CmMessageReader {
public:
    CmMessageReader(ImTimedInputStream& source, const SmReaderSettings& settings);

    // Waits without limit for the next message. The mask version is the one from the connect response. Throws the
    // stream's errors, and CmProtocolError for an unreadable method response or a response that is too large.
    SmMessage ReadMessage(std::int32_t privacyMaskVersion);

private:
    struct SmBodyType {
        bool isMultipart = false;
        std::string boundary = {}, multipartType = {};
    };

    SmMessage ReadImageResponse(const SmImageResponseHeader& header, std::int32_t privacyMaskVersion);
    // Prints each line once a minute at most, because a server may send thousands of bad responses in a second.
    void ReportIgnored(const std::string& line);
    // Applies the header. Returns the key of the first value that cannot be used, or null.
    const char* FindBadValue(const SmImageResponseHeader& header, std::int32_t privacyMaskVersion);
    bool CheckContentType(std::string_view contentType);
    bool ReceiveSingleBody(std::int64_t contentLength, CmMediaResponse& response);
    bool ReceiveMultipartBody(CmMediaResponse& response);
    bool ReceiveSignatures(NmHTTP::CmHTTPParser& parser, NmHTTP::CmHTTPMultipartBodyDataPart& part);

    const SmReaderSettings mSettings;
    CmReceiveBuffer mInput;
    CmPrivacyMaskState mPrivacyMask;
    CmSignaturesState mSignatures;
    // The values that were accepted last. Servers repeat them with every image, and they are only parsed on a change.
    std::string mMaskValue;
    std::string mContentType;
    SmBodyType mBodyType;
    std::map<std::string, NmThread::CmDeadline> mPrintedLines;  // Each may be printed again at its time.
};

}  // namespace NmImageServer

/*
 * Reads messages from a timed stream and sorts them by the marker in their header block into image
 * responses, method responses and live status. For an image, FindBadValue first checks the header
 * and updates the reader's state, then the body is received as one piece or as multipart. The body
 * type, privacy mask and signatures carry over from one image to the next, so messages have to be
 * read in stream order. A bad image is reported and ignored, whereas an unreadable method response
 * throws.
 */
#include "Toolkits/ImageServerProtocol/MessageReader.h"

#include <algorithm>

#include "Primitives/Error/Print.h"
#include "Primitives/HTTP/HTTPMultipartBody.h"
#include "Primitives/HTTP/HTTPParser.h"
#include "Toolkits/ImageServerProtocol/CommandResponseParser.h"

namespace NmImageServer {
namespace {

using NmHTTP::CmHTTPMultipartBody;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;
using NmToolkit::CmMediaDataByteBufferFactory;

constexpr NmHTTP::SmHTTPLimits PartLimits = {
    .line = MaxBlockSize, .headerBlock = MaxBlockSize, .headerCount = 100, .body = MaxResponseSize};

// The limits are computed once, on the first call.
bool IsTimeStamp(std::int64_t milliseconds) {
    static const std::int64_t earliest = CmTimeStamp(SmStampKind::Minimum).GetAsMilliseconds();
    static const std::int64_t latest = CmTimeStamp(SmStampKind::Maximum).GetAsMilliseconds();
    return milliseconds >= earliest && milliseconds <= latest;
}

// Used for limits on size and part count, which end the reading with an exception instead of an
// ignored response.
[[noreturn]] void ThrowTooLarge() { throw CmProtocolError("The image response is too large."); }

// The buffer is not initialized, so its pages are only touched as the bytes arrive.
std::uint8_t* AddPacket(CmMediaResponse& response, std::uint64_t size) {
    // The response owns the buffer; the caller only fills it through the returned pointer.
    return response.packets.emplace_back(CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(size))->GetData();
}

}  // namespace

CmMessageReader::CmMessageReader(ImTimedInputStream& source, const SmReaderSettings& settings)
    : mSettings(settings), mInput(source, settings.timeouts.body) {
    // Images that arrive before the first mask value then carry an empty mask.
    if (settings.privacyMasks) mPrivacyMask.SetEmpty(CmTimeStamp(SmStampKind::Minimum));
}

SmMessage CmMessageReader::ReadMessage(std::int32_t privacyMaskVersion) {
    for (;;) {
        const std::string_view block = mInput.ReadBlock();
        // The image marker is looked for first and so wins over the others. Text in front of it is
        // cut off, which keeps it out of the key search.
        if (const std::size_t begin = block.find(ImageResponseMarker); begin != std::string_view::npos) {
            SmMessage message = ReadImageResponse(ParseImageResponseHeader(block.substr(begin)), privacyMaskVersion);
            // An ignored response with NoRequestId cannot be matched to a request, so it is
            // dropped and the loop reads on. Blocks without a marker are passed over in the same
            // way.
            if (message.ignoredRequestId != NoRequestId) return message;
        } else if (block.find(MethodResponseMarker) != std::string_view::npos) {
            auto response = CmCommandResponseParser::Parse(block);
            if (!response) throw CmProtocolError("The method response cannot be read.");
            return {.methodResponse = std::move(response)};
        } else if (const std::size_t status = block.find(LiveStatusMarker); status != std::string_view::npos) {
            // The text is copied into a string because the block is only a view of the reader's
            // input.
            return {.liveStatus = std::make_unique<CmLiveStatusInfoResponse>(
                        UnrequestedId, SmLiveStatusContent{std::string(block.substr(status))})};
        }
    }
}

SmMessage CmMessageReader::ReadImageResponse(const SmImageResponseHeader& header, std::int32_t privacyMaskVersion) {
    // This has to come first: besides checking, it sets the body type, mask and signatures that
    // the code below relies on. On failure the body stays unread, so its bytes are what the next
    // ReadBlock meets.
    if (const char* const key = FindBadValue(header, privacyMaskVersion)) {
        ReportIgnored(std::string("** ReadThread: IMAGE response header parse failed. Response ignored. Key: ") + key);
        return {.ignoredRequestId = header.requestId};
    }
    auto response = std::make_unique<CmMediaResponse>(header.requestId);
    response->previousTime = header.previousTime;
    response->currentTime = header.currentTime;
    response->nextTime = header.nextTime;
    response->motionLevel = header.motionLevel;
    response->sequenceId = header.sequenceId;
    response->motionFlags = header.motionFlags;
    response->privacyMask = mPrivacyMask;

    // Reading the body invalidates the header's strings.
    if (mBodyType.isMultipart ? ReceiveMultipartBody(*response) : ReceiveSingleBody(header.contentLength, *response))
        return {.image = std::move(response)};
    // Asked before reporting, so that a failed stream surfaces as an exception and only a
    // malformed body counts as ignored.
    mInput.ThrowIfStreamFailed();
    ReportIgnored("** ReadThread: Failed to retrieve IMAGE data. Response ignored. ");
    return {.ignoredRequestId = header.requestId};
}

void CmMessageReader::ReportIgnored(const std::string& line) {
    const auto [printed, isNew] = mPrintedLines.try_emplace(line, CmDeadline::Never());
    if (!isNew && !printed->second.IsOver()) return;
    NmError::PrintToError(line);
    printed->second = CmDeadline::After(NmTimeStamp::CmTimeSpan::FromMinutes(1));
}

const char* CmMessageReader::FindBadValue(const SmImageResponseHeader& header, std::int32_t privacyMaskVersion) {
    // Must precede the length check, which depends on the body type set here.
    if (!CheckContentType(header.contentType)) return "Content-type";
    if (header.requestId == NoRequestId) return "RequestId";
    if (!IsTimeStamp(header.currentTime)) return "Current";
    // Multipart bodies state a length for each part, so only a single body needs this value.
    if (!mBodyType.isMultipart && header.contentLength == -1) return "Content-length";
    // A mask is only processed when its text differs from the last accepted one, and an empty
    // value keeps the current mask. The text is remembered after success only, so a refused value
    // is tried again if it is repeated.
    if (mSettings.privacyMasks && !header.privacyMask.empty() && header.privacyMask != mMaskValue) {
        std::string value(header.privacyMask);
        if (!UpdatePrivacyMask(value, mPrivacyMask, CmTimeStamp(header.currentTime), privacyMaskVersion))
            return "PrivacyMask";
        mMaskValue = std::move(value);
    }
    // Otherwise the signatures of earlier images stay in force for later multipart images.
    if (header.signatures == "none") mSignatures.Clear();
    return nullptr;
}

bool CmMessageReader::CheckContentType(std::string_view contentType) {
    // A repeated type keeps the body type found before, including its boundary. The remembered
    // type starts out empty, hence the extra test.
    if (contentType == mContentType) return !contentType.empty();
    std::string type, subtype, parameters;
    CmHTTPMultipartBody::SplitContentType(std::string(contentType), type, subtype, parameters);
    const SmContentKind kind = GetContentKind(type, subtype);
    if (kind == SmContentKind::Unknown || kind == SmContentKind::Signature) return false;

    SmBodyType body{.isMultipart = kind == SmContentKind::Multipart};
    if (body.isMultipart) {
        // Multipart is only acceptable if the settings ask for multipart data or signatures.
        if (!mSettings.multipartData && !mSettings.signatures) return false;
        CmHTTPMultipartBody::ParseContentType(parameters, body.boundary, body.multipartType);
        if (!CmHTTPMultipartBody::IsValidBoundary(body.boundary)) return false;
    }
    // Both members change only after every check has passed, so a refused type leaves the earlier
    // pair consistent.
    mContentType = contentType;
    mBodyType = std::move(body);
    return true;
}

bool CmMessageReader::ReceiveSingleBody(std::int64_t contentLength, CmMediaResponse& response) {
    // A negative length is treated as an empty body, which gets no packet but must still be
    // followed by the terminator.
    const auto size = static_cast<std::size_t>(std::max<std::int64_t>(contentLength, 0));
    if (size > MaxResponseSize) ThrowTooLarge();
    // A single body brings no signatures, and those of an earlier image must not be passed on to
    // later ones.
    mSignatures.Clear();

    char* const body = size > 0 ? reinterpret_cast<char*>(AddPacket(response, size)) : nullptr;
    const std::string_view bodyRead(body, size > 0 ? mInput.Read(body, size) : 0);
    char trailer[Terminator.size()];
    const std::string_view trailerRead(trailer, mInput.Read(trailer, sizeof trailer));
    if (trailerRead == Terminator) return true;
    // If the body was shorter than announced, the next message has begun among these bytes.
    mInput.PutBack(bodyRead, trailerRead);
    return false;
}

// Errors raised while parsing become false here, and the caller then finds out whether the stream
// itself failed.
bool CmMessageReader::ReceiveMultipartBody(CmMediaResponse& response) try {
    NmHTTP::CmHTTPParser parser;
    parser.SetLimits(PartLimits);
    parser.AttachStream(&mInput, 0);  // Without read-ahead the parser takes nothing of the next message.
    CmHTTPMultipartBody body(mBodyType.boundary, mBodyType.multipartType);
    bool hasData = false, hasSignatures = false;
    std::uint64_t totalSize = 0;
    std::size_t partCount = 0;
    for (NmHTTP::CmHTTPMultipartBodyDataPart part; body.GetNextBodyPart(parser, part);) {
        const std::uint64_t size = part.GetLength();
        // The total never exceeds the maximum, so this subtraction cannot wrap, whereas adding a
        // huge size to the total could.
        if (size > MaxResponseSize - totalSize || ++partCount > MaxPartCount) ThrowTooLarge();
        totalSize += size;
        const SmContentKind kind = GetContentKind(part.GetType(), part.GetSubtype());
        if (kind == SmContentKind::GenericByteData || kind == SmContentKind::Jpeg) {
            // A JPEG part must come first, and an empty part must be the only one.
            if (hasData && (kind == SmContentKind::Jpeg || size == 0 || response.packets.empty())) return false;
            if (size > 0) part.Receive(parser, AddPacket(response, size), size);
            hasData = true;
        } else if (kind == SmContentKind::Signature && !hasSignatures) {
            if (mSettings.signatures && !ReceiveSignatures(parser, part)) return false;
            hasSignatures = true;
        } else {
            // Other kinds of part, and a second signature part, make the whole body fail.
            return false;
        }
    }
    // Takes the line end after the body, so that it is not left in front of the next message.
    parser.MatchCR();
    parser.MatchLF();
    // Copied even if this body had no signature part, in which case the image gets those still in
    // force.
    response.signatures = mSignatures;
    return hasData || hasSignatures;
} catch (const NmError::CmError&) {
    return false;
}

bool CmMessageReader::ReceiveSignatures(NmHTTP::CmHTTPParser& parser, NmHTTP::CmHTTPMultipartBodyDataPart& part) {
    constexpr std::uint64_t Step = 64 * 1024;  // The vector grows only as fast as bytes arrive.
    // Cleared first, so a failure halfway leaves no outdated signatures behind.
    mSignatures.Clear();
    CmSignaturesState::Bytes bytes;
    // Ends when nothing remains: 150000 bytes arrive in steps of 65536, 65536 and 18928.
    while (const std::uint64_t count = std::min(part.GetRemainingLength(), Step)) {
        bytes.resize(bytes.size() + count);
        // The address is worked out after each resize, since growing may move the bytes.
        part.Receive(parser, bytes.data() + bytes.size() - count, count);
    }
    mSignatures.Set(std::move(bytes));
    // Data that yields no signatures makes the caller reject the body.
    return !mSignatures.IsEmpty();
}

}  // namespace NmImageServer

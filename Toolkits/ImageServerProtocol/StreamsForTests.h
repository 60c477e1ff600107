// Runs a CmMessageReader over bytes in memory, for the tests and the fuzz target.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

#include "Primitives/Error/Error.h"
#include "Toolkits/ImageServerProtocol/MessageReader.h"

namespace NmImageServer {

// Delivers its bytes in pieces of one size, and then ends like a closed socket.
class CmPiecewiseStream final : public ImTimedInputStream {
public:
    CmPiecewiseStream(std::string_view bytes, std::size_t pieceSize) : mRest(bytes), mPieceSize(pieceSize) {}

    std::size_t Read(void* buffer, std::size_t count, const NmThread::CmDeadline&) override {
        if (mRest.empty()) NM_THROW(NmError::CmError, "The stream has ended!");
        const std::size_t size = mRest.copy(static_cast<char*>(buffer), std::min(count, mPieceSize));
        mRest.remove_prefix(size);
        return size;
    }

private:
    std::string_view mRest;
    const std::size_t mPieceSize;
};

inline std::string DescribeMessage(const SmMessage& message) {
    if (message.ignoredRequestId) return "ignored " + std::to_string(*message.ignoredRequestId);
    if (message.liveStatus) return "status " + message.liveStatus->statusXml;
    if (message.methodResponse) return "method " + std::to_string(message.methodResponse->GetRequestId());
    const CmMediaResponse& image = *message.image;
    std::string text = "image " + std::to_string(image.GetRequestId());
    for (const auto& packet : image.packets)
        text.append(" ").append(reinterpret_cast<const char*>(packet->GetData()), packet->GetSize());
    if (const auto bytes = image.signatures.GetSignatures(); !bytes.empty())
        text.append(" signed ").append(bytes.begin(), bytes.end());
    if (!image.privacyMask.IsEmpty())
        text += " mask " + std::to_string(image.privacyMask.GetGridDefinition()->GetSize().first);
    return text;
}

// Returns one line for each message, and "lost" if the reader gave up before the end.
inline std::vector<std::string> DescribeStream(std::string_view bytes, std::size_t pieceSize,
                                               const SmReaderSettings& settings, std::int32_t maskVersion) {
    CmPiecewiseStream stream(bytes, pieceSize);
    CmMessageReader reader(stream, settings);
    std::vector<std::string> lines;
    try {
        for (;;) lines.push_back(DescribeMessage(reader.ReadMessage(maskVersion)));
    } catch (const CmProtocolError&) {
        lines.emplace_back("lost");
    } catch (const NmError::CmError&) {
    }
    return lines;
}

}  // namespace NmImageServer

// Reads a server's bytes as the client does, and describes the outcome as a string that tests and fuzz targets compare.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/MobileServerProtocol/CommandXml.h"
#include "Toolkits/MobileServerProtocol/MediaResponseParser.h"

namespace NmMobileServerCommunication {

// Delivers at most `step` bytes for each read, and throws at the end like a closed socket.
class CmCutStream : public NmCommon::ImInputStream {
public:
    // The stream keeps only a view, so the bytes must outlive it. The step must be at least 1:
    // with 0, a read returns nothing and the end is never reached.
    CmCutStream(std::string_view bytes, std::size_t step) : mBytes(bytes), mStep(step) {}
    // With the bytes "abcdef" and a step of 4, a read of 10 returns "abcd", the next returns "ef",
    // and the third throws.
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t = OwnMode) override {
        if (mBytes.empty()) NM_THROW(NmError::CmError, "closed");
        count = mBytes.copy(static_cast<char*>(buffer), std::min(count, mStep));
        mBytes.remove_prefix(count);
        return count;
    }
    std::string_view GetRest() const { return mBytes; }

private:
    std::string_view mBytes;
    std::size_t mStep;
};

// Follows the nested errors down to the deepest one and drops the outer messages. An XML error on
// the way ends the search and is reported by its code alone.
inline std::string GetInnermostMessage(const NmError::CmError& error) {
    // The message of an XML error contains a random name for the document.
    if (const auto* xml = dynamic_cast<const NmXerces::CmXmlError*>(&error))
        return "XML error " + std::to_string(xml->GetErrorCode());
    return error.GetNestedError() ? GetInnermostMessage(*error.GetNestedError()) : error.GetMessage();
}

// Joins the values with spaces, starting with the command name. A stream answer with video "v1",
// width 640, port 8080 and channels "a" and "b" becomes "RequestStream v1 640 8080 a b". An error
// is added after the name, and the values of the class still follow it.
inline std::string Describe(const CmCommandResponse& response) {
    std::string text = response.GetCommandName();
    const auto add = [&](const std::string& value) { text.append(" ").append(value); };
    if (response.GetResult() == SmResult::Error)
        add("error " + std::to_string(response.GetErrorCode()) + " " + response.GetErrorString());
    if (response.GetCommandType() == SmCommandType::Status) add("processing");
    if (const auto* connect = dynamic_cast<const CmConnectResponse*>(&response)) {
        const SmConnectionInfo info = connect->GetConnectionInfo();
        add(info.ConnectionId + " " + std::to_string(info.Timeout.GetSeconds()) + " " + connect->GetPublicKey());
    } else if (const auto* login = dynamic_cast<const CmLoginResponse*>(&response)) {
        // Two digits without a space: "10" means available but not required.
        add(std::to_string(login->GetNativeStreamingAvailable()) + std::to_string(login->GetNativeStreamingRequired()));
    } else if (const auto* live = dynamic_cast<const CmLiveMessageResponse*>(&response)) {
        add(std::to_string(live->GetTimeout().GetSeconds()));
    } else if (const auto* stream = dynamic_cast<const CmRequestStreamResponse*>(&response)) {
        add(stream->GetVideoId() + " " + std::to_string(stream->GetSrcWidth()) + " " +
            std::to_string(stream->GetPort()));
        for (const std::string& channel : stream->GetVideoChannels()) add(channel);
    }
    return text;
}

// A composite is described part by part through recursion. Two parts that have only times of 1000
// and 1040 milliseconds give "group[1000][1040]". Optional headers add their text only when they
// are present.
inline std::string Describe(const CmMediaResponse& response) {
    std::string text;
    if (const auto* composite = dynamic_cast<const CmCompositeMediaResponse*>(&response)) {
        for (const auto& part : composite->GetResponses()) text += Describe(*part);
        return "group" + text;
    }
    text = "[" + std::to_string(response.GetMainHeader()->TimeStamp.GetAsMilliseconds());
    if (const auto* sizes = response.GetSizesHeader()) text += " sizes " + std::to_string(sizes->Values[7]);
    if (const auto* events = response.GetLiveEventsHeader()) text += " events " + std::to_string(events->Flags1);
    if (const auto* playback = response.GetNativePlayback()) text += " seq " + std::to_string(playback->SequenceNumber);
    // Shows the full length but at most 64 characters of the mask, which keeps the strings short.
    if (const auto& mask = response.GetPrivacyMask())
        text += " mask " + std::to_string(mask->Length) + ":" + mask->Mask.substr(0, 64);
    if (const auto* signature = response.GetSignature())
        text.append(" signed ").append(signature->Data.begin(), signature->Data.end());
    // The size is passed explicitly, because media data may contain zero bytes.
    if (const auto& data = response.GetMediaData())
        text.append(" ").append(reinterpret_cast<const char*>(data->GetData()), data->GetSize());
    return text + "]";
}

// Ends with "|" and the unread bytes, or with "!" and the innermost error. A pushed body always ends with an error.
inline std::string DescribeAnswer(std::string_view bytes, SmAnswerKind kind, std::size_t step) {
    CmCutStream stream(bytes, step);
    // One parser serves all responses of a pushed body, so that what it remembers from one
    // response is there for the next.
    CmStatefulMediaResponseParser parser;
    // Declared outside the try block, so that the responses described before an error stay in the
    // result.
    std::string text;
    try {
        // Inside the try block, so a failure while the answer is being set up is described too.
        CmHTTPAnswer answer(stream, kind);
        while (kind == SmAnswerKind::Push) text += Describe(*parser.ParseMediaResponse(answer));
        text = kind == SmAnswerKind::Pull ? Describe(*parser.ParsePulledBody(answer))
                                          : Describe(*ReadCommandResponse(answer));
        // The rest shows how far the reader went: "|abc" at the end means that three bytes were
        // left in the stream.
        return text + "|" + std::string(stream.GetRest());
    } catch (const NmError::CmError& error) {
        return text + "!" + GetInnermostMessage(error);
    }
}

}  // namespace NmMobileServerCommunication

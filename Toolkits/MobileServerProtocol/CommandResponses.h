// The server's answers to commands. Each class reads its values from the answer's output parameters. If a name occurs
// twice, the later value applies; a value that is missing or unreadable is zero or empty.
//
// A response never changes after construction. Failures: NmError::CmError from the factory.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "Primitives/GUID/GUID.h"
#include "Primitives/TimeStamp/TimeSpan.h"
#include "Toolkits/MobileServerProtocol/CommandRequests.h"
#include "Toolkits/MobileServerProtocol/Response.h"

namespace NmMobileServerCommunication {

enum class SmResult : std::uint32_t { Ok = 0, Error = 1 };
enum class SmCommandType : std::uint32_t {
    Connect = 0,
    Login = 1,
    LiveMessage = 2,
    Disconnect = 3,
    RequestStream = 4,
    ChangeStream = 5,
    Status = 6,  // An interim "Processing" answer.
};

struct SmCommandResponseHeader {
    NmGUID::CmGUID ConnectionId;
    std::uint32_t SequenceId = 0;
    std::string CommandName;
    SmResult Result = SmResult::Ok;
    std::uint32_t ErrorCode = 0;
    std::string ErrorString;
};

struct SmConnectionInfo {
    std::string ConnectionId;
    NmTimeStamp::CmTimeSpan Timeout;  // The session ends if the server hears nothing for this long.
    std::string ProtocolVersion;
};

class CmCommandResponse : public ImResponse {
public:
    CmCommandResponse(SmCommandResponseHeader header, CmParameterList outputParams)
        : mHeader(std::move(header)), mOutputParams(std::move(outputParams)) {}

    SmResponseType GetResponseType() const override { return SmResponseType::Command; }
    virtual SmCommandType GetCommandType() const = 0;
    const NmGUID::CmGUID& GetConnectionId() const { return mHeader.ConnectionId; }
    std::uint32_t GetSequenceId() const { return mHeader.SequenceId; }
    const std::string& GetCommandName() const { return mHeader.CommandName; }
    SmResult GetResult() const { return mHeader.Result; }
    std::uint32_t GetErrorCode() const { return mHeader.ErrorCode; }
    const std::string& GetErrorString() const { return mHeader.ErrorString; }
    // Returns the server's reason for an ERROR answer. Without a text, that is the error code.
    std::string GetReason() const {
        return mHeader.ErrorString.empty() ? "Error code " + std::to_string(mHeader.ErrorCode) : mHeader.ErrorString;
    }
    const CmParameterList& GetOutputParams() const { return mOutputParams; }

protected:
    std::string GetText(const char* name) const;
    std::int64_t GetNumber(const char* name) const;

private:
    SmCommandResponseHeader mHeader;
    CmParameterList mOutputParams;
};

template <SmCommandType Type>
class CmTypedResponse : public CmCommandResponse {
public:
    using CmCommandResponse::CmCommandResponse;
    SmCommandType GetCommandType() const override { return Type; }
};

using CmDisconnectResponse = CmTypedResponse<SmCommandType::Disconnect>;
using CmChangeStreamResponse = CmTypedResponse<SmCommandType::ChangeStream>;
using CmStatusResponse = CmTypedResponse<SmCommandType::Status>;

class CmConnectResponse : public CmTypedResponse<SmCommandType::Connect> {
public:
    using CmTypedResponse::CmTypedResponse;
    SmConnectionInfo GetConnectionInfo() const;
    std::string GetPublicKey() const { return GetText("PublicKey"); }
};

class CmLoginResponse : public CmTypedResponse<SmCommandType::Login> {
public:
    using CmTypedResponse::CmTypedResponse;
    bool GetNativeStreamingAvailable() const { return GetText("NativeStreamingAvailable") == "Yes"; }
    bool GetNativeStreamingRequired() const { return GetText("NativeStreamingRequired") == "Yes"; }
};

class CmLiveMessageResponse : public CmTypedResponse<SmCommandType::LiveMessage> {
public:
    using CmTypedResponse::CmTypedResponse;
    // Returns zero unless "Timeout" is the first parameter.
    NmTimeStamp::CmTimeSpan GetTimeout() const;
};

class CmRequestStreamResponse : public CmTypedResponse<SmCommandType::RequestStream> {
public:
    using CmTypedResponse::CmTypedResponse;
    std::string GetVideoId() const { return GetText("VideoId"); }
    std::string GetStreamType() const { return GetText("StreamType"); }
    std::string GetProtocol() const { return GetText("Protocol"); }
    std::string GetAddress() const { return GetText("Address"); }
    std::string GetHostname() const { return GetText("Hostname"); }
    // These keep the low bits of a number that is too large.
    std::uint32_t GetSrcWidth() const { return static_cast<std::uint32_t>(GetNumber("SrcWidth")); }
    std::uint32_t GetSrcHeight() const { return static_cast<std::uint32_t>(GetNumber("SrcHeight")); }
    std::uint16_t GetPort() const { return static_cast<std::uint16_t>(GetNumber("Port")); }
    // Returns the other places that offer the video, in the order of their numbers.
    std::vector<std::string> GetVideoChannels() const;
};

class CmResponseFactory {
public:
    // Chooses the class by the command name, ignoring case. Throws if there is none for that name.
    static std::unique_ptr<CmCommandResponse> BuildCommandResponse(SmCommandResponseHeader header,
                                                                   CmParameterList outputParams);
};

}  // namespace NmMobileServerCommunication

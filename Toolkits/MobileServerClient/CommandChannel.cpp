#include "Toolkits/MobileServerClient/Channels.h"
#include "Toolkits/MobileServerClient/Exchange.h"
#include "Toolkits/MobileServerProtocol/CommandXml.h"
#include "Toolkits/MobileServerProtocol/HTTPMessages.h"
#include "Toolkits/MobileServerProtocol/ProtocolFormat.h"

namespace NmMobileServerCommunication {
namespace {

using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;

class CmCommandChannel final : public ImCommandChannel {
public:
    CmCommandChannel(ImBaseCommunicationChannel& socket, CmTimeSpan idle) : mSocket(socket), mIdle(idle) {}

    void SetRequestUri(const std::string& uri) override {
        if (!uri.empty()) mUri = uri;
    }

    void SendCommandRequest(const CmCommandRequest& request, const CmDeadline& deadline) override {
        RunOrClose(mSocket, NM_LOCATION, "Error sending command request!", CmMobileServerChannelError::Send, [&] {
            const std::string xml = CmCommandXmlRequestSerializer::SerializeRequest(request);
            mSocket.SendRequest(ComposeRequest("POST", mUri, mSocket.GetRemoteAddress(), xml), deadline);
        });
    }

    std::unique_ptr<CmCommandResponse> ReceiveResponse(const CmDeadline& deadline) override {
        return RunOrClose(mSocket, NM_LOCATION, "Unable to receive response!", CmMobileServerChannelError::Receive,
                          [&] {
                              mSocket.SetReadLimits(deadline, NoTimeout);
                              mSocket.Wait();
                              mSocket.SetReadLimits(deadline, mIdle);
                              CmHTTPAnswer answer(mSocket, SmAnswerKind::Command);
                              auto response = ReadCommandResponse(answer);
                              if (answer.ClosesConnection()) mSocket.CloseConnection();
                              return response;
                          });
    }

private:
    ImBaseCommunicationChannel& mSocket;
    const CmTimeSpan mIdle;
    std::string mUri = DefaultCommunicationUri;
};

}  // namespace

std::unique_ptr<ImCommandChannel> CmChannelFactory::CreateCommandChannel(ImBaseCommunicationChannel& socket,
                                                                         CmTimeSpan idle) {
    return std::make_unique<CmCommandChannel>(socket, idle);
}

}  // namespace NmMobileServerCommunication

#include "Toolkits/ImageServerConnection/CameraConnectThread.h"

#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

namespace NmImageServer {

void CmCameraConnectThread::Work() {
    // For each address of the host, and for the TLS handshake. After a restart, a server may have to shake hands with
    // hundreds of clients. If the host's own timeout is shorter, Stop ends the attempt.
    constexpr auto Limit = NmTimeStamp::CmTimeSpan::FromMinutes(1);
    NmSocket::CmStreamSocketConnection* socket = nullptr;
    std::string failure = "The server did not answer.";
    try {
        socket = mClient.Connect(mPort, mHost, Limit, &mCancel);
        if (socket != nullptr) {
            socket->SetPeerTimeout(mPeerTimeout, NmSocket::SmPeerMust::Read);
            socket->SetLingerValue(false, {});
            socket->SetTCPNoDelay(true);
        }
    } catch (const NmSocket::CmSocketError& error) {
        failure = NmSocket::GetSummary(error);
        // A socket that is open is handed over even if an option failed.
    }
    mConnection.OnSocketConnected(socket, failure);
}

}  // namespace NmImageServer

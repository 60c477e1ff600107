#include "Toolkits/ImageServerConnection/CameraConnectThread.h"

#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

namespace NmImageServer {

void CmCameraConnectThread::Work() {
    constexpr auto NoLimit = NmTimeStamp::CmTimeSpan::FromSeconds(-1);
    NmSocket::CmStreamSocketConnection* socket = nullptr;
    try {
        socket = mClient.Connect(mPort, mHost, NoLimit, &mCancel);
        if (socket != nullptr) {
            socket->SetLingerValue(false, {});
            socket->SetTCPNoDelay(true);
        }
    } catch (const NmSocket::CmSocketError&) {
        // A socket that is open is handed over even if an option failed.
    }
    mConnection.OnSocketConnected(socket);
}

}  // namespace NmImageServer

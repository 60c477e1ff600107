/*
 * Opens a socket, sets its options and passes the socket, or null with a failure text, to the
 * connection.
 */
#include "Toolkits/ImageServerConnection/CameraConnectThread.h"

#include <algorithm>

#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

namespace NmImageServer {

void CmCameraConnectThread::Work() {
    NmSocket::CmStreamSocketConnection* socket = nullptr;
    std::string failure = "The server did not answer.";
    try {
        // The attempt ends at the target's deadline or after the connect timeout, whichever comes
        // first.
        socket = mClient.Connect(mPort, mHost, std::min(mDeadline, NmThread::CmDeadline::After(mTimeouts.connect)),
                                 &mCancel);
        if (socket != nullptr) {
            socket->SetPeerTimeout(mTimeouts.peer, NmSocket::SmPeerMust::Read);
            socket->SetLingerValue(false, {});
            socket->SetTCPNoDelay(true);
        }
    } catch (const NmSocket::CmSocketError& error) {
        failure = NmSocket::GetSummary(error);
        // A socket that is open is handed over even if an option failed.
    }
    // The socket is null if Connect returned null, which reports the default text, or threw.
    mConnection.OnSocketConnected(socket, failure);
}

}  // namespace NmImageServer

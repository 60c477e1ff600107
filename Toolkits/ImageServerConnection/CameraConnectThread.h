// Makes one attempt to open the TCP connection, including the TLS handshake, so that the connection's owner never
// blocks on it. It reports the outcome exactly once, also after Stop.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Socket/SocketCancelObject.h"
#include "Primitives/Socket/SocketClient.h"
#include "Toolkits/ImageServerConnection/ImageServerConnection.h"
#include "Toolkits/ImageServerConnection/StopableThread.h"

namespace NmImageServer {

class CmCameraConnectThread final : public CmStopableThread {
public:
    CmCameraConnectThread(const SmConnectTarget& target, const SmTimeouts& timeouts,
                          NmSocket::CmStreamSocketClient& client, CmImageServerConnection& connection)
        : CmStopableThread(connection, "is connect"),
          mPort(target.port),
          mHost(target.host),
          mDeadline(target.deadline),
          mTimeouts(timeouts),
          mClient(client) {}

    void Stop() override { mCancel.Cancel(/*throwOnCancel=*/false); }

private:
    void Work() override;

    const std::uint16_t mPort;
    const std::string mHost;
    const NmThread::CmDeadline mDeadline;
    const SmTimeouts mTimeouts;
    NmSocket::CmStreamSocketClient& mClient;
    NmSocket::CmSocketCancelObject mCancel;
};

}  // namespace NmImageServer

// Reads the messages of a TCP connection and hands each one to the connection. While the server is silent, the thread
// sleeps without a timeout.
#pragma once

#include <atomic>

#include "Primitives/Socket/SocketConnection.h"
#include "Toolkits/ImageServerConnection/StopableThread.h"
#include "Toolkits/ImageServerProtocol/MessageReader.h"

namespace NmImageServer {

class CmCameraReadThread final : public CmStopableThread, private ImTimedInputStream {
public:
    CmCameraReadThread(NmSocket::CmStreamSocketConnection& socket, const SmReaderSettings& settings,
                       CmImageServerConnection& connection)
        : CmStopableThread(connection, "is read"), mSocket(socket), mSettings(settings) {}

    void Stop() override { mIsStopped = true; }

private:
    void Work() override;
    std::size_t Read(void* buffer, std::size_t count, const NmThread::CmDeadline& deadline) override;

    NmSocket::CmStreamSocketConnection& mSocket;
    const SmReaderSettings mSettings;
    std::atomic<bool> mIsStopped{false};
};

}  // namespace NmImageServer

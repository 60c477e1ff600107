/*
 * Runs a loop in which a message reader pulls bytes through this class's own Read, and the parts
 * of each message are passed to the connection.
 */
#include "Toolkits/ImageServerConnection/CameraReadThread.h"

#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

namespace NmImageServer {

void CmCameraReadThread::Work() {
    CmMessageReader reader(*this, mSettings);
    while (!mIsStopped) {
        SmMessage message = reader.ReadMessage(mConnection.GetPrivacyMaskVersion());
        // These are separate tests, not alternatives, so a message with several parts has them
        // delivered in this order.
        if (message.image) mConnection.OnMediaResponse(std::move(message.image));
        if (message.liveStatus) mConnection.OnLiveStatus(std::move(message.liveStatus));
        if (message.methodResponse) mConnection.OnMethodResponse(std::move(message.methodResponse));
        if (message.ignoredRequestId) mConnection.OnResponseIgnored(*message.ignoredRequestId);
    }
}

std::size_t CmCameraReadThread::Read(void* buffer, std::size_t count, const NmThread::CmDeadline& deadline) {
    // A socket that has been shut down still delivers the megabytes that it has already received.
    if (mIsStopped) NM_THROW(NmError::CmError, "The read thread was stopped!");
    if (deadline.IsNever()) return mSocket.Read(buffer, count, NmCommon::ImStreamTypes::Blocking);
    // Reading comes before the deadline test, so data that is already there is returned even when
    // time is up. A result of 0 means that the deadline passed or Wait returned false.
    for (;;) {
        if (const std::size_t received = mSocket.Read(buffer, count, NmCommon::ImStreamTypes::NonBlocking))
            return received;
        bool read = true, write = false, exception = false;
        if (deadline.IsOver() || !mSocket.Wait(read, write, exception, deadline.GetRemaining())) return 0;
    }
}

}  // namespace NmImageServer

#include "Toolkits/ImageServerConnection/StopableThread.h"

#include "Primitives/Socket/Socket.h"
#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

namespace NmImageServer {

bool CmStopableThread::ThreadFunction(void*) {
    try {
        SetThreadName(mName);
        Work();
    } catch (const NmSocket::CmSocketError& error) {
        mConnection.OnConnectionLost(NmSocket::GetSummary(error));
    } catch (const std::exception& error) {
        mConnection.OnConnectionLost(error.what());
    } catch (...) {
        mConnection.OnConnectionLost({});
    }
    return true;
}

}  // namespace NmImageServer

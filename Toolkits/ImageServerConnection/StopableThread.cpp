#include "Toolkits/ImageServerConnection/StopableThread.h"

#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

namespace NmImageServer {

bool CmStopableThread::ThreadFunction(void*) {
    try {
        SetThreadName(mName);
        Work();
    } catch (...) {
        mConnection.OnConnectionLost();
    }
    return true;
}

}  // namespace NmImageServer

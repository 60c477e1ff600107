// The base of the threads of an image-server connection.
#pragma once

#include "Primitives/Thread/Thread.h"

namespace NmImageServer {

class CmImageServerConnection;

// The owner calls Stop and Join before it destroys the thread.
class CmStopableThread : public NmThread::CmThread {
public:
    // Asks the thread to end and returns at once. A thread that blocks on the TCP socket ends when the owner has also
    // shut the socket down.
    virtual void Stop() = 0;

protected:
    CmStopableThread(CmImageServerConnection& connection, const char* name) : mConnection(connection), mName(name) {}

    // The body of the thread. Any exception that leaves it is reported as a lost connection.
    virtual void Work() = 0;

    CmImageServerConnection& mConnection;

private:
    bool ThreadFunction(void*) final;

    const char* const mName;
};

}  // namespace NmImageServer
